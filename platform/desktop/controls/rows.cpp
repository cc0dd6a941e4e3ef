/*
 * Scrolls, selects and paints rows of equal height. marks_ has one entry per row and so is also
 * the row count, which is why a derived control has to report every insertion, deletion and
 * reordering. Receive() hands messages on; mouse and keys choose rows through ChooseRow(), and
 * Tell() comes last, because the control may be gone after it. top_ is the first row in view, and
 * ScrollTo() keeps it at the start of a line.
 */
#include "platform/desktop/controls/rows.h"

#include "platform/clock.h"
#include "platform/desktop/controls/look.h"
#include "platform/desktop/measure.h"
#include "platform/desktop/windows/scroll_bar.h"
#include "platform/text.h"

namespace platform {
namespace {

constexpr int32_t kWheelLines = 3, kColumnGap = 6, kRowPadding = 4;

// Rounds towards minus infinity, where plain division rounds towards zero. With rows of 20 pixels,
// -1 gives -1 and -21 gives -2, so a point just above the first row does not count as in it. The
// divisor must be positive.
int32_t DivideDown(int32_t value, int32_t by) { return value >= 0 ? value / by : -((by - 1 - value) / by); }

}  // namespace

// ---- Places

int32_t RowControl::RowsPerLine() const {
  return FillsColumns() ? std::max(1, RowsArea().Height() / row_height_) : 1;
}

// Counts whole lines only, but at least one. Code that needs the partly visible line as well adds
// 1.
int32_t RowControl::LinesInView() const {
  const Rect area = RowsArea();
  return std::max(1, FillsColumns() ? area.Width() / ColumnWidth() : area.Height() / row_height_);
}

Rect RowControl::RowPlace(int32_t row) const {
  const Rect area = RowsArea();
  const int32_t per_line = RowsPerLine();
  const int64_t line = row / per_line - top_ / per_line;
  if (FillsColumns())
    return Rect{0, 0, ColumnWidth(), row_height_}.MovedBy(Bounded(line * ColumnWidth()),
                                                          row % per_line * row_height_);
  const int32_t top = Bounded(area.top + line * row_height_);
  return {area.left, top, area.right, top + row_height_};
}

int32_t RowControl::RowAt(Point place) const {
  const int32_t down = DivideDown(place.y - RowsArea().top, row_height_);
  if (!FillsColumns()) return top_ + down;
  const int32_t per_line = RowsPerLine();
  // The row within a column is clamped, so that a point below the last one does not slip into the
  // next column. With 10 rows per line and top_ 20, a point in the second column and 12 rows down
  // gives 20 + 10 + 9 = 39.
  return top_ + DivideDown(place.x, ColumnWidth()) * per_line + std::clamp(down, 0, per_line - 1);
}

void RowControl::MeasureFont() {
  const TextMetrics metrics = TextMeasure(font_).Metrics();
  // Height and width are at least 1 because other methods divide by them.
  row_height_ = std::max(1, metrics.height + kRowPadding);
  character_width_ = std::max(1, metrics.average_width);
}

// The client area must be read first, as the lines in view follow from it. ScrollTo() fits top_ to
// the new line length but returns early when it stays the same, so the bar and the picture are
// renewed here in any case.
void RowControl::LayOut() {
  GetClientRect(window_, client_);
  ScrollTo(top_);
  UpdateScrollBar();
  Repaint();
}

// ---- Scrolling

void RowControl::UpdateScrollBar() {
  // Lines are rounded up: 25 rows at 10 per line make 3 lines.
  const int32_t per_line = RowsPerLine();
  SetScrollLines(window_, FillsColumns() ? SB_HORZ : SB_VERT, (Count() + per_line - 1) / per_line,
                 LinesInView(), top_ / per_line);
  const bool scrolls = Count() > LinesInView();
  // Showing or hiding the bar changes the client area and can lead back here through WM_SIZE and
  // LayOut(). The comparison with the present style ends that circle.
  if (scroll_styles_ & WS_VSCROLL && !FillsColumns() && scrolls != ((Style() & WS_VSCROLL) != 0))
    ShowScrollBar(window_, SB_VERT, scrolls);
}

void RowControl::ScrollTo(int64_t top_row) {
  const int32_t per_line = RowsPerLine();
  const int32_t last = std::max(0, (Count() + per_line - 1) / per_line - LinesInView());
  // Rounds down to a whole line and stops where the last line is still at the end of the view.
  // With 95 rows, 10 per line and 3 lines in view, the last top line is 10 - 3 = 7, so row 84
  // gives top_ 70.
  const auto top = static_cast<int32_t>(std::clamp<int64_t>(top_row / per_line, 0, last)) * per_line;
  if (std::exchange(top_, top) == top) return;
  UpdateScrollBar();
  Repaint();
}

void RowControl::Reveal(int32_t row) {
  const int32_t per_line = RowsPerLine();
  // Moves no further than needed. With one row per line, 10 in view and top_ 0, row 12 gives top_
  // 3 and becomes the last in view; a row already in view changes nothing.
  ScrollTo(std::clamp(top_ / per_line, row / per_line - LinesInView() + 1, row / per_line) * per_line);
}

// ---- Rows come and go

void RowControl::RowsChangedFrom(int32_t row) {
  UpdateScrollBar();
  // Rows past the view need no painting; the extra line is the partly visible one.
  if (row < top_ + (LinesInView() + 1) * RowsPerLine()) Repaint();
}

void RowControl::RowInserted(int32_t row) {
  if (row == Count()) {
    marks_.push_back(false);
  } else {
    marks_.insert(marks_.begin() + row, false);
    for (int32_t* place : {&caret_, &anchor_})
      if (*place > row || (*place == row && marks_[row + 1])) ++*place;
  }
  RowsChangedFrom(row);
}

void RowControl::RowDeleted(int32_t row) {
  marks_.erase(marks_.begin() + row);
  for (int32_t* place : {&caret_, &anchor_})
    if (*place > 0 && (*place > row || *place == Count())) --*place;
  // Fewer rows may leave top_ too far down.
  ScrollTo(top_);
  RowsChangedFrom(row);
}

void RowControl::RowsCleared() {
  // A fresh vector gives the memory back, which clear() would not.
  marks_ = std::vector<uint8_t>();
  top_ = caret_ = anchor_ = 0;
  RowsChangedFrom(0);
}

// former_places[row] is where the row now at `row` stood before: with {2, 0, 1}, a caret on 0
// moves to 1. Marks and caret are copied first, since the loop overwrites both.
void RowControl::RowsReordered(const std::vector<int32_t>& former_places) {
  const std::vector<uint8_t> former_marks = marks_;
  const int32_t former_caret = caret_;
  for (int32_t row = 0; row < Count(); ++row) {
    marks_[row] = former_marks[former_places[row]];
    if (former_places[row] == former_caret) caret_ = anchor_ = row;
  }
  Repaint();
}

// ---- Selection

int32_t RowControl::Current() const {
  if (IsSelected(caret_)) return caret_;
  const auto first = std::find(marks_.begin(), marks_.end(), true);
  return first == marks_.end() ? -1 : static_cast<int32_t>(first - marks_.begin());
}

// Includes `last`. In an empty list, 0 to Count() - 1 is the range 0 to -1, which fills nothing.
void RowControl::Mark(int32_t first, int32_t last, bool selected) {
  std::fill(marks_.begin() + first, marks_.begin() + (last + 1), selected);
  Repaint();
}

void RowControl::MoveCaret(int32_t row) {
  caret_ = row;
  Reveal(row);
  Repaint();
}

void RowControl::SelectOnly(int32_t row) {
  Mark(0, Count() - 1, false);
  // Without a row the caret returns to 0, so it never becomes negative.
  caret_ = anchor_ = std::max(row, 0);
  if (row < 0) return;
  marks_[row] = true;
  Reveal(row);
}

// Does to a row what a press or a key does. Returns true when the selection has changed.
bool RowControl::ChooseRow(int32_t row, bool extends, bool toggles) {
  const std::vector<uint8_t> former = marks_;
  if (Choices() == Choice::kNone) {
    MoveCaret(row);
  } else if (Choices() == Choice::kOne || !(extends || toggles)) {
    SelectOnly(row);
  } else if (extends) {
    if (!toggles) Mark(0, Count() - 1, false);
    // The anchor stays, so a later Shift press measures from the same row: from anchor 2, row 5
    // marks 2 to 5 and then row 3 only 2 to 3. With Ctrl as well, other marks stay and the range
    // takes the anchor's former state.
    Mark(std::min(row, anchor_), std::max(row, anchor_), !toggles || former[anchor_]);
    MoveCaret(row);
  } else {
    Mark(row, row, !marks_[row]);
    MoveCaret(anchor_ = row);
  }
  return marks_ != former;
}

// ---- Mouse

void RowControl::Press(Point place, uint64_t keys, bool is_double) {
  // Has to precede the drag, because WM_SETFOCUS calls EndDrag().
  TakeFocus();
  const int32_t row = RowAt(place);
  // A point outside the area can still give an existing row, such as one scrolled out above, so
  // both are tested.
  if (!IsWindow(window_) || !IsRow(row) || !RowsArea().Contains(place)) return;
  const bool selects = Choices() != Choice::kNone;
  // With Ctrl, the second click of a pair is a press like the first, so each toggles the row.
  if (is_double && selects && IsSelected(row) && !(keys & MK_CONTROL)) {
    Tell(Event::kDoubleClick);
    return;
  }
  ChooseRow(row, keys & MK_SHIFT, keys & MK_CONTROL);
  if (!selects) return;
  is_dragging_ = true;
  SetCapture(window_);
  Tell(Event::kSelected);
}

void RowControl::Drag(Point place, uint64_t keys) {
  if (!(keys & MK_LBUTTON) || record_.thread->capture != window_ || Count() == 0) return EndDrag();
  // Past the ends of the list the nearest row counts. A row out of view is scrolled in by
  // ChooseRow(), so dragging beyond the edge scrolls.
  const int32_t row = std::clamp(RowAt(place), 0, Count() - 1);
  if (row != caret_ && ChooseRow(row, true, keys & MK_CONTROL)) Tell(Event::kSelected);
}

void RowControl::EndDrag() {
  // The flag is cleared before the capture is released, so messages caused by that find the drag
  // over. A capture that has gone to another window is left alone.
  if (std::exchange(is_dragging_, false) && record_.thread->capture == window_) ReleaseCapture();
}

// ---- Keys

void RowControl::PressKey(uint64_t key) {
  if (Count() == 0) return;
  const bool shift = GetKeyState(VK_SHIFT) < 0, control = GetKeyState(VK_CONTROL) < 0;
  // Paging through single rows keeps one row of the former page in view.
  const int32_t page = FillsColumns() ? LinesInView() * RowsPerLine() : std::max(1, LinesInView() - 1);
  const std::pair<uint32_t, int32_t> steps[] = {
      {VK_UP, -1},       {VK_DOWN, 1},    {VK_LEFT, -RowsPerLine()}, {VK_RIGHT, RowsPerLine()}, {VK_SPACE, 0},
      {VK_PRIOR, -page}, {VK_NEXT, page}, {VK_HOME, -Count()},       {VK_END, Count()}};
  const auto step = std::ranges::find(steps, key, &std::pair<uint32_t, int32_t>::first);
  if (step == std::end(steps)) return;
  // When nothing is selected, a step of one chooses the caret's own row first: in a new list, Down
  // selects row 0 and not row 1.
  const bool begins = std::abs(step->second) == 1 && !IsLit(caret_) && Current() < 0 && !control;
  const int32_t row = begins ? caret_ : std::clamp(caret_ + step->second, 0, Count() - 1);
  // Ctrl alone moves the caret and keeps the selection. Ctrl with Space goes on to ChooseRow() and
  // toggles the row.
  if (Choices() == Choice::kMany && control && !shift && key != VK_SPACE) return MoveCaret(row);
  if (ChooseRow(row, shift, control)) Tell(Event::kSelected);
}

// Returns the next row, from `start` on, that begins with the typed text. When there is none, the text may
// follow a tab, where rows with a code show the name. Returns -1 without any.
int32_t RowControl::FindRow(int32_t start, std::u16string_view typed) const {
  const auto has_found = [&](std::u16string_view text) {
    return EqualNoCase(text.substr(0, typed.size()), typed);
  };
  int32_t named = -1;
  for (int32_t passed = 0; passed < Count(); ++passed) {
    // The remainder wraps the search round to the rows before `start`, and lets `start` be
    // Count().
    const int32_t row = (start + passed) % Count();
    const std::u16string_view text = CellText(row, 0);
    if (has_found(text)) return row;
    const size_t tab = text.find(u'\t');
    // Only remembered, as a later row that begins with the text still goes first.
    if (named < 0 && tab != text.npos && has_found(text.substr(tab + 1))) named = row;
  }
  return named;
}

// Selects the next row that begins with what the user types. Characters that follow each other quickly are
// looked for as one text; when no row begins with that, only the last one counts.
void RowControl::FindTyped(char16_t character) {
  constexpr uint32_t kLongestPause = 1000;
  const uint32_t now = GetTickCount();
  // The unsigned difference stays right when the tick count wraps round to 0.
  if (now - std::exchange(typed_at_, now) > kLongestPause) typed_.clear();
  if (character < u' ' || (character == u' ' && typed_.empty()) || Count() == 0) return;
  typed_ += character;
  // A longer text may still fit the caret's row, so the search begins there. A single character
  // begins after a lit row, so repeating it walks on: with Berlin and Bonn, a second "b" finds no
  // "bb" and goes from Berlin to Bonn.
  int32_t row = typed_.size() > 1 ? FindRow(caret_, typed_) : -1;
  if (row < 0) {
    typed_ = character;
    row = FindRow(IsLit(caret_) ? caret_ + 1 : caret_, typed_);
  }
  if (row >= 0 && ChooseRow(row, false, false)) Tell(Event::kSelected);
}

// ---- Painting

Handle RowControl::AskBackground(Handle context) const {
  return look::AskBackground(window_, context, WM_CTLCOLORLISTBOX);
}

void RowControl::Paint(Handle context) {
  FillRect(context, client_, AskBackground(context));
  SetBkMode(context, TRANSPARENT);
  const bool is_enabled = IsEnabled(), is_dimmed = !is_enabled || IsDimmed();
  // Setting a colour is the way to learn the one that AskBackground() left in the context.
  const uint32_t given = SetTextColor(context, 0);
  const uint32_t plain = is_enabled ? given : GetSysColor(COLOR_GRAYTEXT);
  const int32_t end = std::min(Count(), top_ + (LinesInView() + 1) * RowsPerLine());
  for (int32_t row = top_; row < end; ++row) {
    const Rect place = RowPlace(row);
    const bool is_lit = IsLit(row);
    if (is_lit) look::Fill(context, place, is_dimmed ? look::IdleSelection() : GetSysColor(COLOR_HIGHLIGHT));
    SetTextColor(context, is_lit && !is_dimmed ? GetSysColor(COLOR_HIGHLIGHTTEXT) : plain);
    // Undoes the clipping and whatever DrawRow() sets, before the next row.
    SaveDC(context);
    IntersectClipRect(context, place.left, place.top, place.right - (FillsColumns() ? kColumnGap : 0),
                      place.bottom);
    DrawRow(context, row, place);
    RestoreDC(context, -1);
  }
  // In a list with a single choice, a lit caret row already shows where the keys act.
  if (GetFocus() == window_ && (Choices() != Choice::kOne || !IsLit(caret_)))
    look::FocusMark(context, RowPlace(caret_));
}

int64_t RowControl::Receive(uint32_t message, uint64_t wparam, int64_t lparam) {
  switch (message) {
    case WM_CREATE:
      // Must be kept before LayOut() runs, since hiding the bar changes the style.
      scroll_styles_ = Style() & WS_VSCROLL;
      [[fallthrough]];
    case WM_SETFONT:
      if (message == WM_SETFONT) font_ = AsHandle(wparam);
      MeasureFont();
      [[fallthrough]];
    case WM_SIZE:
      LayOut();
      return 0;
    case WM_GETDLGCODE:
      return DLGC_WANTARROWS | DLGC_WANTCHARS;
    case WM_ERASEBKGND:
      // Paint() fills the whole client area, so erasing first would only flicker.
      return 1;
    case WM_SETFOCUS:
    case WM_KILLFOCUS:
      EndDrag();
      Repaint();
      Tell(message == WM_SETFOCUS ? Event::kGotFocus : Event::kLostFocus);
      return 0;
    case WM_LBUTTONDOWN:
    case WM_LBUTTONDBLCLK:
      Press(PointOf(lparam), wparam, message == WM_LBUTTONDBLCLK);
      return 0;
    case WM_MOUSEMOVE:
      if (is_dragging_) Drag(PointOf(lparam), wparam);
      return 0;
    case WM_LBUTTONUP:
      EndDrag();
      return 0;
    case WM_MOUSEWHEEL:
      // One notch is 120 and positive away from the user: -120 moves 3 rows down, or one column
      // on.
      ScrollTo(top_ - SignedHighWord(wparam) * (FillsColumns() ? RowsPerLine() : kWheelLines) / 120);
      return 0;
    case WM_VSCROLL:
    case WM_HSCROLL:
      // Only the bar along the scrolling direction counts. Its positions are lines, hence the
      // product.
      if ((message == WM_HSCROLL) == FillsColumns())
        ScrollTo(ScrolledPosition(window_, message, wparam, 1) * RowsPerLine());
      return 0;
    case WM_KEYDOWN:
      PressKey(wparam);
      return 0;
    case WM_CHAR:
      FindTyped(static_cast<char16_t>(wparam));
      return 0;
    default:
      return ReceiveUsual(message, wparam, lparam);
  }
}

}  // namespace platform
