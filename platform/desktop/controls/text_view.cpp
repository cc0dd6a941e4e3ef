/*
 * Turns window messages into edits, selections and scrolling of one laid-out text, and paints the
 * rows in view. Each message enters through Receive, which brings client size, options and row
 * layout up to date before Answer acts on them. Edits pass through Insert or Remove into text_ and
 * end in Changed, which scrolls and then tells the derived class. Caret moves go through
 * MoveCaret, which also brings the caret into view. ScrollTo alone writes top_row_ and
 * scrolled_x_, and painting, caret and mouse all derive their coordinates from these two through
 * RowLeft and FirstRowTop.
 */
#include "platform/desktop/controls/text_view.h"

#include "platform/clock.h"
#include "platform/desktop/controls/edit_menu.h"
#include "platform/desktop/controls/look.h"
#include "platform/desktop/windows/scroll_bar.h"
#include "platform/desktop/windows/window.h"
#include "platform/text.h"

namespace platform {
namespace {

// WM_TIMER compares against this id, so a derived control must not use it for a timer of its own.
constexpr uint64_t kDragTimer = ~uint64_t{0} - 2;
constexpr uint32_t kDragPeriod = 50;
constexpr int32_t kRowsPerNotch = 3, kNotch = 120;
constexpr int32_t kMostAboveRows = 2;

// GetKeyState sets the highest bit of its 16-bit result while a key is down, which makes the
// result negative.
bool IsDown(uint32_t key) { return GetKeyState(key) < 0; }

// Reads a number of a message in which -1 stands for "none" or "all", whether it came in 32 bits or in 64.
int32_t Signed(uint64_t parameter) { return static_cast<int32_t>(parameter); }

}  // namespace

TextView::TextView(Handle window, size_t undo_steps) : Control(window), text_(undo_steps) {
  // RowHeight reads sized_font_ without a test, so a font must be there before the first message.
  SetFont(nullptr);
}

// ---- Geometry and scrolling

void TextView::SetFont(Handle font) {
  LogFont description;
  // A null or invalid font is measured as the system font. PaintRows falls back to the same font,
  // so that places and drawn text agree.
  if (!GetObjectW(font, description)) GetObjectW(GetStockObject(SYSTEM_FONT), description);
  font_ = font;
  sized_font_ = FindSizedFont(description, {});
}

Rect TextView::TextArea() const {
  // Margins wider than the window give an area of width 0, never a negative one.
  return {left_margin_, 0, std::max(left_margin_, client_.right - right_margin_), client_.bottom};
}

size_t TextView::RowsPerPage() const {
  // Only whole rows count, but at least one: a height of 50 with rows of 16 gives 3. Callers rely
  // on the result not being 0.
  return options_.line_end.empty() ? 1 : static_cast<size_t>(std::max(1, client_.bottom / RowHeight()));
}

// Returns how far below the top the first row begins. A lone row stands in the middle, so that fields of one
// line and of many look alike side by side.
int32_t TextView::FirstRowTop() const {
  // With rows of 16, a lone row in a height of 24 starts at 4, while three rows in a height of 60
  // leave 12 spare and start at 2. In a window lower than its row the result is negative, which
  // cuts the row at both ends.
  const int32_t spare = client_.bottom - static_cast<int32_t>(RowsPerPage()) * RowHeight();
  return RowsPerPage() == 1 ? spare / 2 : std::min(spare, kMostAboveRows);
}

int32_t TextView::RowLeft(size_t row) const {
  // Rows are aligned within the area or the widest row, whichever is wider, so long text can be
  // scrolled and stay aligned. A centred row of 60 in an area of 200 is shifted by 70.
  const int32_t spare = std::max(TextArea().Width(), text_.Width()) - text_.Rows()[row].width;
  const int32_t shift = options_.alignment & ES_CENTER  ? spare / 2
                        : options_.alignment & ES_RIGHT ? spare
                                                        : 0;
  return left_margin_ + shift - scrolled_x_;
}

void TextView::Arrange() {
  const Rect former = client_;
  GetClientRect(window_, client_);
  options_ = CurrentOptions();
  // A window without a width is yet to be given its size.
  const EditText::Format format{sized_font_, options_.line_end, options_.wraps ? TextArea().Width() : 0,
                                options_.mask};
  // The client size is compared as well, since a new height leaves the format alone but changes
  // the page and the limits of scrolling.
  if (format == text_.CurrentFormat() && client_ == former) return;
  // Remembers the top row by its first unit, because wrapping anew renumbers the rows. If row 10
  // began at offset 400 and that offset now lies in row 7, row 7 becomes the top.
  const size_t top = text_.Rows()[std::min(top_row_, text_.Rows().size() - 1)].start;
  text_.SetFormat(format);
  ScrollToRow(static_cast<int64_t>(text_.RowOf(top)));
}

void TextView::Refresh() {
  Arrange();
  // Arrange returns early when neither format nor client size differs, as for new margins around
  // unwrapped text. Scrolling to the same row still renews limits, scroll bars and caret.
  ScrollToRow(static_cast<int64_t>(top_row_));
  Repaint();
}

void TextView::ScrollTo(int64_t row, int64_t x) {
  const int64_t rows = std::ssize(text_.Rows()), page = static_cast<int64_t>(RowsPerPage());
  const int32_t width = TextArea().Width();
  // The last page stays full: 100 rows with a page of 30 allow a top row of 70 at most. When all
  // rows fit, it is 0.
  const auto top_row = static_cast<size_t>(std::clamp<int64_t>(row, 0, std::max<int64_t>(0, rows - page)));
  const auto scrolled_x = static_cast<int32_t>(std::clamp<int64_t>(x, 0, std::max(0, text_.Width() - width)));
  if (top_row != top_row_ || scrolled_x != scrolled_x_) Repaint();
  top_row_ = top_row;
  scrolled_x_ = scrolled_x;
  // Scroll bars and caret are renewed even when the position stays, since the number of rows, the
  // page or the width may have changed.
  SetScrollLines(window_, SB_VERT, static_cast<int32_t>(rows), static_cast<int32_t>(page),
                 static_cast<int32_t>(top_row_));
  SetScrollLines(window_, SB_HORZ, text_.Width(), width, scrolled_x_);
  PlaceCaret();
}

// Scrolls until the caret is in view. Sideways the text jumps a little further, so that the next characters
// are seen, too.
void TextView::ScrollToCaret() {
  const auto row = static_cast<int64_t>(text_.CaretRow());
  const Rect area = TextArea();
  // RowLeft already has scrolled_x_ taken off, so x is where the caret stands in the window now.
  // In an area from 2 to 202, a caret at 210 scrolls by 8 and another 50.
  const int32_t x = RowLeft(text_.CaretRow()) + text_.PlaceOf(text_.CaretRow(), text_.Caret());
  const int32_t beyond = x < area.left    ? x - area.left - area.Width() / 4
                         : x > area.right ? x - area.right + area.Width() / 4
                                          : 0;
  // Moves no further than needed: with a page of 20 and the caret in row 50, top rows 31 to 50
  // will do, so 0 becomes 31 and 40 stays.
  ScrollTo(std::clamp(static_cast<int64_t>(top_row_), row + 1 - static_cast<int64_t>(RowsPerPage()), row),
           int64_t{scrolled_x_} + beyond);
}

void TextView::PlaceCaret() {
  if (!has_focus_ || GetFocus() != window_) return;
  const size_t row = text_.CaretRow();
  const int32_t place = std::min(text_.PlaceOf(row, text_.Caret()), text_.Rows()[row].width);
  int32_t x = RowLeft(row) + place;
  // A caret exactly at the right edge would lie outside the client area, so it steps back by one
  // pixel.
  if (x == client_.right) --x;
  // The caret's row may be far from the top row, so the distance is computed in 64 bits and
  // bounded only when it is handed on.
  const int64_t y =
      FirstRowTop() + (static_cast<int64_t>(row) - static_cast<int64_t>(top_row_)) * RowHeight();
  // A new caret starts out hidden, so one whose row is out of view stays hidden unless ShowCaret
  // is reached below.
  CreateCaret(window_, nullptr, overwrites_ ? sized_font_->Metrics().average_width : 1, RowHeight());
  SetCaretPos(x, Bounded(y));
  if (row >= top_row_ && row < top_row_ + RowsPerPage()) ShowCaret(window_);
}

// ---- Painting

void TextView::PaintRows() {
  PaintRecord paint;
  const Handle context = BeginPaint(window_, paint);
  if (!context) return;
  const Handle ground = PrepareColors(context);
  // SetTextColor returns the colour it replaces, here the one that PrepareColors has set. DrawRow
  // sets the colours again for each run.
  const Colors plain{SetTextColor(context, 0), GetBkColor(context)};
  const Colors selected = has_focus_ ? Colors{GetSysColor(COLOR_HIGHLIGHTTEXT), GetSysColor(COLOR_HIGHLIGHT)}
                                     : Colors{GetSysColor(COLOR_WINDOWTEXT), look::IdleSelection()};
  if (!SelectObject(context, font_)) SelectObject(context, GetStockObject(SYSTEM_FONT));
  SetBkMode(context, TRANSPARENT);
  FillRect(context, client_, ground);
  const std::vector<TextSpan> spans =
      has_focus_ || options_.always_shows_selection ? text_.SelectedSpans() : std::vector<TextSpan>();

  for (size_t shown = 0; shown < RowsPerPage() && top_row_ + shown < text_.Rows().size(); ++shown) {
    const size_t row = top_row_ + shown;
    const int32_t top = FirstRowTop() + static_cast<int32_t>(shown) * RowHeight();
    if (top >= paint.area.bottom || top + RowHeight() <= paint.area.top) continue;
    std::vector<Colors> colors = ColorsOfRow(row, plain);
    // ColorsOfRow runs code of the derived class, so the window and the row are tested before the
    // rows are read again. Leaving by break still reaches EndPaint.
    if (!IsWindow(window_) || row >= text_.Rows().size()) break;
    // The row gets one colour more than it has units, for its line end, which shows when it is selected.
    const TextSpan units = text_.Rows()[row];
    colors.resize(units.Length() + 1, plain);
    // A gap before the next row means that a line end stands there. In "ab\r\ncd" row 0 ends at 2
    // and row 1 starts at 4, so offset 2 can be coloured; a wrapped row is followed without a gap
    // and has no line end to show.
    const size_t end =
        row + 1 < text_.Rows().size() && text_.Rows()[row + 1].start > units.end ? units.end + 1 : units.end;
    for (const TextSpan& span : spans)
      for (size_t offset = std::max(span.start, units.start); offset < std::min(span.end, end); ++offset)
        colors[offset - units.start] = selected;
    DrawMargin(context, row, {0, top, left_margin_, top + RowHeight()});
    DrawRow(context, row, {RowLeft(row), top}, colors, plain);
  }
  EndPaint(window_, paint);
}

// Draws a row in runs of one colour, and only what can be seen: a line may be very long.
void TextView::DrawRow(Handle context, size_t row, Point origin, const std::vector<Colors>& colors,
                       Colors plain) {
  const Rect area = TextArea();
  const size_t start = text_.Rows()[row].start;
  const std::u16string_view units = text_.Text(text_.Rows()[row]);
  std::vector<int32_t> places = text_.Places(row);
  // Adds the right edge of the line end's cell, half an average character wide. For two characters
  // of width 8 the places 0, 8, 16 become 0, 8, 16, 20.
  places.push_back(places.back() + sized_font_->Metrics().average_width / 2);
  const auto is_written = [&](size_t i) { return i < units.size() && (options_.mask || units[i] != u'\t'); };
  const auto is_left_of_end = [&](size_t i) { return origin.x + places[i] < area.right; };
  const auto next = [&](size_t i) { return i < units.size() ? text_.Next(start + i) - start : i + 1; };

  SaveDC(context);
  IntersectClipRect(context, area.left, area.top, area.right, area.bottom);
  size_t from = 0;
  while (from < units.size() && origin.x + places[next(from)] <= area.left) from = next(from);
  // The bound includes units.size(), which stands for the line end. Tabs and the line end form
  // runs of their own, so "ab\tc" is drawn as "ab", the tab, "c" and the line end.
  for (size_t to; from <= units.size() && is_left_of_end(from); from = to) {
    size_t characters = 1;
    for (to = next(from);
         is_written(from) && is_written(to) && colors[to] == colors[from] && is_left_of_end(to);
         to = next(to))
      ++characters;
    const Rect cells{origin.x + places[from], origin.y, origin.x + places[to], origin.y + RowHeight()};
    std::u16string run;
    if (is_written(from))
      run =
          options_.mask ? std::u16string(characters, options_.mask) : std::u16string(units, from, to - from);
    SetTextColor(context, colors[from].text);
    SetBkColor(context, colors[from].background);
    // A tab or line end in the plain background draws nothing, and a selected one is filled
    // through its cell.
    const bool has_ground = !run.empty() || colors[from].background != plain.background;
    ExtTextOutW(context, cells.left, cells.top, has_ground ? ETO_OPAQUE : 0, &cells, run.data(),
                static_cast<int32_t>(run.size()), nullptr);
  }
  // Drops the clipping, without which the next row's margin could not be drawn.
  RestoreDC(context, -1);
}

// ---- Moving

void TextView::MoveCaret(size_t offset, bool extends, bool ends_row) {
  // Asked before Select, because a selection that is about to vanish has to be painted over.
  if (extends || text_.HasSelection()) Repaint();
  // Where a line wraps, one offset is both the end of a row and the start of the next; ends_row
  // chooses the first.
  text_.Select(extends ? text_.Anchor() : offset, offset, ends_row);
  if (text_.HasSelection() && !HidesText()) PutSelectedText(text_.SelectedText());
  wanted_place_ = -1;
  ScrollToCaret();
}

void TextView::Select(TextSpan span) {
  // The anchor is left at the start and the caret at the end, so the end is what is scrolled into
  // view last.
  MoveCaret(span.start);
  MoveCaret(span.end, true);
}

void TextView::MoveByRows(int64_t rows, bool extends) {
  const size_t from = text_.CaretRow();
  const int32_t place =
      wanted_place_ >= 0 ? wanted_place_ : RowLeft(from) + scrolled_x_ + text_.PlaceOf(from, text_.Caret());
  const auto row = static_cast<size_t>(
      std::clamp<int64_t>(static_cast<int64_t>(from) + rows, 0, std::ssize(text_.Rows()) - 1));
  const size_t offset = text_.OffsetAt(row, place - RowLeft(row) - scrolled_x_);
  MoveCaret(offset, extends, offset == text_.Rows()[row].end);
  // Must follow MoveCaret, which resets the wanted place.
  wanted_place_ = place;
}

void TextView::MoveCaretTo(Point point, bool extends) {
  const int32_t y = point.y - FirstRowTop();
  // Division rounds towards zero, so 5 pixels above the first row would give row 0; taking off 1
  // gives -1.
  int64_t shown = y >= 0 ? y / RowHeight() : y / RowHeight() - 1;
  // Within the window the spare strips above and below the rows count as the nearest visible row,
  // so a click there does not scroll. Outside, the row may lie beyond the page, which is how
  // dragging scrolls.
  if (client_.Contains(point)) shown = std::clamp<int64_t>(shown, 0, static_cast<int64_t>(RowsPerPage()) - 1);
  const auto row = static_cast<size_t>(
      std::clamp<int64_t>(static_cast<int64_t>(top_row_) + shown, 0, std::ssize(text_.Rows()) - 1));
  const size_t offset = text_.OffsetAt(row, point.x - RowLeft(row));
  MoveCaret(offset, extends, offset == text_.Rows()[row].end);
}

// ---- The mouse

// Handles a press of the left button. One that soon follows a double click selects the whole line.
void TextView::PressButton(Point point, bool extends, bool selects_word) {
  SetFocus(window_);
  if (GetFocus() != window_) return;  // refused, or the window is gone
  MoveCaretTo(point, extends);
  const uint32_t now = GetTickCount();
  const auto former =
      std::exchange(double_click_, selects_word ? std::optional(Press{now, point}) : std::nullopt);
  // The unsigned difference stays right when the tick count wraps around to 0.
  if (!selects_word && former && now - former->time <= kDoubleClickTime && IsSameSpot(former->place, point))
    return Select(text_.LineAt(text_.Caret()));
  if (selects_word) {
    // This takes the word under the pointer, even when the nearest place for a caret lies after it.
    const size_t row = text_.CaretRow(), caret = text_.Caret();
    const bool is_behind =
        caret > text_.Rows()[row].start && RowLeft(row) + text_.PlaceOf(row, caret) > point.x;
    return Select(text_.WordAt(is_behind ? text_.Previous(caret) : caret));
  }
  // Reached only by a single press that selected neither word nor line, so these selections are
  // not changed by a following mouse move.
  is_dragging_ = true;
  pointer_ = point;
  SetCapture(window_);
}

void TextView::PasteSelection(Point point) {
  SetFocus(window_);
  if (GetFocus() != window_ || IsReadOnly()) return;
  const std::u16string text = SelectedText();
  // Placing the caret drops the selection, so the text goes in at the pointer and replaces
  // nothing.
  MoveCaretTo(point, false);
  InsertForeign(text);
}

// Lets the selection follow the mouse. Outside the window the text goes on scrolling while the mouse stands
// still.
void TextView::Drag(Point point) {
  if (!is_dragging_) return;
  if (CurrentThread().capture != window_) return EndDrag();
  pointer_ = point;
  const size_t caret = text_.Caret();
  MoveCaretTo(point, true);
  // The timer runs only while the pointer is outside and the caret still moves. At the end of the
  // text the caret stays put and the timer stops, until another mouse move shifts the caret.
  if (client_.Contains(point) || caret == text_.Caret()) {
    KillTimer(window_, kDragTimer);
  } else {
    SetTimer(window_, kDragTimer, kDragPeriod);
  }
}

void TextView::EndDrag() {
  // The flag falls before the capture is released, so a call that comes in meanwhile finds nothing
  // left to end.
  if (!std::exchange(is_dragging_, false)) return;
  KillTimer(window_, kDragTimer);
  if (CurrentThread().capture == window_) ReleaseCapture();
}

// ---- Keys

// Returns false for a key that means nothing here.
bool TextView::PressKey(uint32_t key) {
  const bool shift = IsDown(VK_SHIFT), control = IsDown(VK_CONTROL);
  // A plain arrow key leaves a selection at its edge instead of taking a step: from 3 to 7, Left
  // goes to 3 and Right to 7. With Ctrl the move starts at the caret.
  const bool collapses = text_.HasSelection() && !shift && !control;
  const size_t caret = text_.Caret();
  const TextSpan row = text_.Rows()[text_.CaretRow()];
  const auto page = static_cast<int64_t>(RowsPerPage());
  switch (key) {
    case VK_LEFT:
      MoveCaret(collapses ? text_.Selection().start
                : control ? text_.PreviousWord(caret)
                          : text_.Previous(caret),
                shift);
      return true;
    case VK_RIGHT:
      MoveCaret(collapses ? text_.Selection().end
                : control ? text_.NextWord(caret)
                          : text_.Next(caret),
                shift);
      return true;
    case VK_HOME:
      MoveCaret(control ? 0 : row.start, shift);
      return true;
    case VK_END:
      // The last argument keeps the caret on a wrapped row; else End would show it at the start of
      // the next.
      MoveCaret(control ? text_.Text().size() : row.end, shift, true);
      return true;
    case VK_UP:
    case VK_DOWN:
    case VK_PRIOR:
    case VK_NEXT: {
      // A single line leaves these keys unused, and Answer reports that with 1.
      if (options_.line_end.empty()) return false;
      const int64_t rows = key == VK_UP ? -1 : key == VK_DOWN ? 1 : key == VK_PRIOR ? -page : page;
      // Scrolling by the same number of rows as the caret moves keeps the caret at its height in
      // the window, except near the ends of the text.
      if (key == VK_PRIOR || key == VK_NEXT) ScrollToRow(static_cast<int64_t>(top_row_) + rows);
      MoveByRows(rows, shift);
      return true;
    }
    case VK_INSERT:
      // Shift pastes and Ctrl copies; with both or neither the key is unused. Sending a message
      // lets the derived class's Answer take part.
      if (shift != control) SendMessageW(window_, shift ? WM_PASTE : WM_COPY, 0, 0);
      return shift != control;
    case VK_DELETE:
      if (shift && text_.HasSelection()) {
        SendMessageW(window_, WM_CUT, 0, 0);
      } else {
        Remove({caret, control ? text_.NextWord(caret) : text_.Next(caret)});
      }
      return true;
    default:
      return false;
  }
}

void TextView::Type(char16_t character) {
  static constexpr std::pair<char16_t, uint32_t> kShortcuts[] = {
      {'C' - '@', WM_COPY}, {'X' - '@', WM_CUT}, {'V' - '@', WM_PASTE}, {'Z' - '@', WM_UNDO}};
  for (const auto& [shortcut, message] : kShortcuts)
    if (character == shortcut) return static_cast<void>(SendMessageW(window_, message, 0, 0));
  const size_t caret = text_.Caret();
  if (character == 'A' - '@') return Select({0, text_.Text().size()});
  if (character == VK_BACK) return Remove({text_.Previous(caret), caret});
  if (character == 127) return Remove({text_.PreviousWord(caret), caret});  // Ctrl+Backspace

  // A character beyond 16 bits comes as two messages: D83D is kept, and DE00 then inserts both at
  // once. Any other character in between discards the kept half, and a second half alone is
  // dropped.
  const char16_t first_half = std::exchange(first_half_, IsFirstHalf(character) ? character : u'\0');
  if (IsReadOnly() || first_half_) return;
  const bool has_lines = !options_.line_end.empty();
  if (has_lines && (character == u'\r' || character == u'\n')) return Insert(options_.line_end);
  if (character < u' ' && !(has_lines && character == u'\t')) return;
  std::u16string typed{character};
  if (IsSecondHalf(character)) {
    if (!first_half) return;
    typed.insert(0, 1, first_half);
  }
  if (overwrites_ && !text_.HasSelection() && caret < text_.LineAt(caret).end)
    text_.Select(text_.Next(caret), caret);
  Insert(typed, true);
}

// ---- Changes

void TextView::SetText(const char16_t* text) {
  // The limit is not asked here, so a text that is set may exceed it.
  text_.SetText(Adopted(text ? text : u""));
  is_modified_ = false;
  wanted_place_ = -1;
  Repaint();
  ScrollTo(0, 0);
}

// Returns whether the limit allows a change. A text that is over it already may still be changed as long as
// it does not grow.
bool TextView::HasRoomFor(size_t added, size_t removed) const {
  // With a limit of 10 and a text of 12, replacing 3 units by 2 is allowed, but 2 by 3 would give
  // 13 and is not.
  return limit_ == 0 || added <= removed || text_.Text().size() - removed + added <= limit_;
}

void TextView::Insert(std::u16string_view wanted, bool is_typed) {
  std::u16string text = Adopted(wanted);
  size_t removed = 0;
  for (const TextSpan& span : text_.SelectedSpans()) removed += span.Length();
  const size_t kept = text_.Text().size() - removed;
  // With a limit of 10 and 8 units kept there is room for 2. The min keeps the unsigned difference
  // at 0 when the kept text already exceeds the limit.
  const size_t room = limit_ == 0 ? text.size() : limit_ - std::min(limit_, kept);
  const bool is_cut = text.size() > room;
  if (is_cut) {
    const bool would_split =
        room > 0 && (IsSecondHalf(text[room]) || text.compare(room - 1, 2, u"\r\n") == 0);
    text.resize(room - would_split);
  }
  // An empty text deletes the selection only if it was empty from the start; when the limit left
  // nothing of it, the selection stays.
  if (!text.empty() || (removed > 0 && !is_cut)) {
    text_.ReplaceSelection(text, is_typed);
    Changed();
  }
  // Changed has called out, so the window may be gone by now.
  if (is_cut && IsWindow(window_)) TellFull();
}

// Removes the selection when there is one, else the span.
void TextView::Remove(TextSpan span) {
  if (IsReadOnly()) return;
  if (text_.HasSelection()) return Insert({});
  if (span.Length() == 0) return;
  text_.Replace(span, {});
  Changed();
}

void TextView::Changed() {
  is_modified_ = true;
  wanted_place_ = -1;
  Repaint();
  // Comes before ScrollToCaret because a shorter or narrower text lowers the limits of scrolling,
  // and the caret's place is measured from the scrolled position.
  ScrollToRow(static_cast<int64_t>(top_row_));
  ScrollToCaret();
  TellChanged();
}

// Copies the selection to the clipboard, with CR LF at the ends of its lines: other programs expect that.
bool TextView::Copy() {
  if (!text_.HasSelection() || HidesText()) return false;
  std::u16string text;
  for (char16_t c : text_.SelectedText()) {
    text += c;
    if (c == u'\r' && options_.line_end == u"\r") text += u'\n';
  }
  return PutClipboardText(window_, text);
}

void TextView::InsertForeign(const std::optional<std::u16string>& pasted) {
  if (!pasted) return;
  std::u16string text;
  for (size_t i = 0; i < pasted->size(); ++i) {
    const char16_t c = (*pasted)[i];
    if (c != u'\r' && c != u'\n') {
      text += c;
    } else if (options_.line_end.empty()) {
      // A single line takes a pasted text only up to its first line end.
      break;
    } else if (pasted->compare(i, 2, u"\r\n") != 0) {
      text += options_.line_end;
    }
  }
  // Inserting an empty text would delete the selection.
  if (!text.empty()) Insert(text);
}

// ---- Messages

int64_t TextView::Receive(uint32_t message, uint64_t wparam, int64_t lparam) {
  // Has to come first: Answer and all it calls read options_, client_ and the rows as they are
  // stored.
  Arrange();
  return Answer(message, wparam, lparam);
}

// Answers the messages about lines. They mean rows, so those that wrapping has made count, too.
int64_t TextView::AnswerAboutLines(uint32_t message, uint64_t wparam, int64_t lparam) {
  const std::vector<EditText::Row>& rows = text_.Rows();
  // A negative number stands for the current position: the start of the selection for
  // EM_LINEFROMCHAR, the caret's row for EM_LINELENGTH and EM_LINEINDEX.
  const bool is_current = Signed(wparam) < 0;
  const auto number = static_cast<uint32_t>(wparam);
  switch (message) {
    case EM_GETLINECOUNT:
      return std::ssize(rows);
    case EM_GETFIRSTVISIBLELINE:
      return static_cast<int64_t>(top_row_);
    case EM_LINEFROMCHAR:
      return static_cast<int64_t>(text_.RowOf(is_current ? text_.Selection().start : number));
    case EM_LINELENGTH:
      return static_cast<int64_t>(rows[is_current ? text_.CaretRow() : text_.RowOf(number)].Length());
    case EM_LINEINDEX:
      if (!is_current && number >= rows.size()) return -1;
      return static_cast<int64_t>(rows[is_current ? text_.CaretRow() : number].start);
    default: {  // EM_GETLINE: the buffer begins with its size and gets no terminator
      const auto buffer = reinterpret_cast<char16_t*>(lparam);
      if (!buffer || number >= rows.size()) return 0;
      // The size is read as an argument before the copy overwrites it. A size of 3 and the row
      // "hello" give "hel" and 3.
      return static_cast<int64_t>(text_.Text(rows[number]).copy(buffer, buffer[0]));
    }
  }
}

int64_t TextView::Answer(uint32_t message, uint64_t wparam, int64_t lparam) {
  switch (message) {
    case WM_NCCREATE:
      SetText(lparam ? reinterpret_cast<const CreateRecord*>(lparam)->text : nullptr);
      // A result of 0 would make the creation of the window fail.
      return 1;
    case WM_SETTEXT:
      SetText(reinterpret_cast<const char16_t*>(lparam));
      TellChanged();
      return 1;
    case WM_GETTEXT:
      return lparam ? CopyCut(reinterpret_cast<char16_t*>(lparam), wparam, text_.Text()) : 0;
    case WM_GETTEXTLENGTH:
      return std::ssize(text_.Text());
    case WM_SETFONT:
      SetFont(AsHandle(wparam));
      // Receive arranged the text with the former font, so it has to be done again.
      Refresh();
      return 0;

    case WM_SIZE:
      Repaint();
      return 0;
    case WM_ERASEBKGND:
      // Claims the background as erased, since PaintRows fills it just before drawing; erasing
      // here would flicker.
      return 1;
    case WM_PAINT:
      PaintRows();
      return 0;
    case WM_SETFOCUS:
      // PlaceCaret does nothing until the flag is set. The repaint is needed because the
      // selection's colours depend on the focus.
      has_focus_ = true;
      PlaceCaret();
      Repaint();
      return 0;
    case WM_KILLFOCUS:
      has_focus_ = false;
      EndDrag();
      // A thread has one caret, and another window may already have made its own.
      if (CurrentThread().caret.window == window_) DestroyCaret();
      Repaint();
      return 0;

    case WM_KEYDOWN:
      return !PressKey(static_cast<uint32_t>(wparam));
    case WM_CHAR:
      Type(static_cast<char16_t>(wparam));
      return 0;
    case WM_LBUTTONDOWN:
    case WM_LBUTTONDBLCLK:
      PressButton(PointOf(lparam), wparam & MK_SHIFT, message == WM_LBUTTONDBLCLK);
      return 0;
    case WM_MBUTTONDOWN:
      PasteSelection(PointOf(lparam));
      return 0;
    case WM_RBUTTONDOWN:
      SetFocus(window_);
      return 0;
    case WM_CONTEXTMENU: {
      const bool has_selection = text_.HasSelection();
      OpenEditMenu(window_, PointOf(lparam), {!IsReadOnly(), has_selection && !HidesText(), has_selection});
      return 0;
    }
    case WM_COMMAND:
      ObeyEditMenu(window_, wparam);
      return 0;
    case WM_MOUSEMOVE:
      Drag(PointOf(lparam));
      return 0;
    case WM_TIMER:
      if (wparam == kDragTimer) Drag(pointer_);
      return 0;
    case WM_LBUTTONUP:
      EndDrag();
      return 0;
    case WM_MOUSEWHEEL:
      // With Shift, or when all rows fit, the wheel is left to ReceiveUsual.
      if (wparam & MK_SHIFT || text_.Rows().size() <= RowsPerPage()) break;
      // Multiplying first keeps parts of a notch: 120 scrolls 3 rows and 40 scrolls 1, while 30
      // rounds to 0.
      ScrollToRow(static_cast<int64_t>(top_row_) - SignedHighWord(wparam) * kRowsPerNotch / kNotch);
      return 0;
    case WM_HSCROLL:
      ScrollTo(static_cast<int64_t>(top_row_),
               ScrolledPosition(window_, message, wparam, sized_font_->Metrics().average_width));
      return 0;
    case WM_VSCROLL:
      ScrollToRow(ScrolledPosition(window_, message, wparam, 1));
      return 0;

    case WM_COPY:
      Copy();
      return 0;
    case WM_CUT:
      // Nothing is removed unless the copy succeeded, so hidden text cannot be cut.
      if (!IsReadOnly() && Copy()) Remove({});
      return 0;
    case WM_CLEAR:
      Remove({});
      return 0;
    case WM_PASTE:
      Paste();
      return 0;
    case WM_UNDO:
    case EM_UNDO:
      if (IsReadOnly() || !text_.Undo()) return false;
      Changed();
      return true;
    case EM_CANUNDO:
      return text_.CanUndo();
    case EM_EMPTYUNDOBUFFER:
      text_.ForgetSteps();
      return 0;
    case EM_REPLACESEL:
      // Unlike pasting or undoing, this does not ask IsReadOnly, so a program can change a text
      // that its user cannot.
      Insert(lparam ? reinterpret_cast<const char16_t*>(lparam) : u"");
      return 0;

    case EM_GETSEL: {
      const TextSpan selection = text_.Selection();
      if (wparam) *reinterpret_cast<uint32_t*>(wparam) = static_cast<uint32_t>(selection.start);
      if (lparam) *reinterpret_cast<uint32_t*>(lparam) = static_cast<uint32_t>(selection.end);
      // The result has 16 bits for each offset, so an end above 65535 is reported only through the
      // pointers.
      if (selection.end > 0xFFFF) return -1;
      return MakeLong(static_cast<int64_t>(selection.start), static_cast<int64_t>(selection.end));
    }
    case EM_SETSEL:
      if (Signed(wparam) < 0) {
        text_.Select(text_.Caret(), text_.Caret());
      } else {
        // An end of -1 becomes 4294967295, whether it came in 32 bits or in 64.
        text_.Select(static_cast<uint32_t>(wparam), static_cast<uint32_t>(lparam));
      }
      wanted_place_ = -1;
      Repaint();
      // Places the caret without scrolling to it; EM_SCROLLCARET does that.
      PlaceCaret();
      return 1;
    case EM_SCROLLCARET:
      ScrollToCaret();
      return 1;
    case EM_LINESCROLL:
      ScrollTo(static_cast<int64_t>(top_row_) + Signed(lparam),
               scrolled_x_ + int64_t{Signed(wparam)} * sized_font_->Metrics().average_width);
      return !options_.line_end.empty();
    case EM_GETMODIFY:
      return is_modified_;
    case EM_SETMODIFY:
      is_modified_ = wparam != 0;
      return 0;
    case EM_LIMITTEXT:
      limit_ = static_cast<uint32_t>(wparam);
      return 0;
    case EM_SETREADONLY: {
      const int64_t style = GetWindowLongPtrW(window_, GWL_STYLE);
      // The style is the only record of this state, and IsReadOnly reads it each time.
      SetWindowLongPtrW(window_, GWL_STYLE, wparam ? style | ES_READONLY : style & ~int64_t{ES_READONLY});
      Repaint();
      return 1;
    }
    case EM_GETLINECOUNT:
    case EM_GETFIRSTVISIBLELINE:
    case EM_LINEFROMCHAR:
    case EM_LINELENGTH:
    case EM_LINEINDEX:
    case EM_GETLINE:
      return AnswerAboutLines(message, wparam, lparam);
    default:
      break;
  }
  return ReceiveUsual(message, wparam, lparam);
}

}  // namespace platform
