// Measuring, scrolling and drawing a masked edit. Only WM_PAINT draws; all else marks what has changed.
#include <utility>

#include "ui/masked_edits/masked_edit.h"
#include "zqkrnl/ctlinst.h"
#include "zqkrnl/wutwindow.h"

using namespace platform;

namespace {

// Converts between text positions and pixels by measuring the shown string in the edit's font, and
// draws from these measures. All horizontal places count from first_visible_, the scroll position,
// which ShowCaretPosition adjusts until the caret is in view. SetFont supplies the metrics and
// margins that the caret, the areas and the scroll steps depend on, so it has to run before them.
// Paint brings the caret into view first and then draws the text, with the selection as a second
// layer on top.
constexpr int32_t kSideMargin = 3, kCaretWidth = 2;

}  // namespace

// The text as it shows, in a device context with the edit's font. Of a password it holds the asterisks only.
class _FmtCtlS::Ruler {
 public:
  // The ruler views the edit's text without copying it, so it must not be used after the text
  // changes. Both arms of the last choice are strings of the same const type, so no temporary
  // arises that the view would outlive.
  explicit Ruler(const _FmtCtlS& edit)
      : context_(GetDC(nullptr)),
        concealed_(edit.HasStyle(ES_PASSWORD) ? edit.content.Concealed() : u""),
        shown_(edit.HasStyle(ES_PASSWORD) ? concealed_ : edit.content.text()) {
    SelectObject(context_, edit.font);
  }
  // A copy would release the context twice, and its view could point into the other ruler's
  // asterisks.
  Ruler(const Ruler&) = delete;
  ~Ruler() { ReleaseDC(nullptr, context_); }

  Handle context() const { return context_; }
  std::u16string_view Run(int32_t start, int32_t behind) const {
    // substr throws when it starts beyond the end, so such a run is answered as empty here.
    return start < behind && start < std::ssize(shown_) ? shown_.substr(start, behind - start) : u"";
  }
  int32_t Width(int32_t start, int32_t behind) const {
    const std::u16string_view run = Run(start, behind);
    Point size;
    if (!run.empty()) GetTextExtentPoint32W(context_, run.data(), static_cast<int32_t>(run.size()), size);
    return size.x;
  }
  // Returns the first position from `start` on that no longer fits into the width.
  int32_t EndOfFit(int32_t start, int32_t width) const {
    for (; start < std::ssize(shown_); ++start) {
      // A character that fills the width exactly still fits. With characters of 10 pixels and a
      // width of 25, the rest goes 15, 5, -5, and the result is start + 2.
      width -= Width(start, start + 1);
      if (width < 0) break;
    }
    return start;
  }

 private:
  const Handle context_;
  const std::u16string concealed_;
  const std::u16string_view shown_;
};

// ---- Places

void _FmtCtlS::SetFont(Handle new_font) {
  new_font = new_font == GetStockObject(SYSTEM_FONT) ? nullptr : new_font;
  // The height tells the first call apart: font is null from the beginning, but nothing has been
  // measured yet.
  if (new_font == font && metrics_.height > 0) return;  // the caret stays
  font = new_font;
  const Ruler ruler(*this);
  GetTextMetricsW(ruler.context(), metrics_);
  const int32_t extra = WutGetExtraSpaceHeightX(ruler.context(), font ? font : GetStockObject(SYSTEM_FONT));
  // An odd pixel goes to the top: 5 extra pixels give 2 below and 3 above.
  bottom_margin_ = extra / 2;
  top_margin_ = extra - bottom_margin_;
  // The caret's height follows the font, so an existing one is made anew.
  if (has_caret_) MakeCaret();
  Rewind();
}

Rect _FmtCtlS::TextArea() const {
  Rect client;
  GetClientRect(window, client);
  return {kSideMargin, top_margin_, client.right - kSideMargin, client.bottom - bottom_margin_};
}

int32_t _FmtCtlS::UsableWidth() const {
  Rect client;
  GetClientRect(window, client);
  return std::max(client.right - 2 * kSideMargin, 0);
}

// The text begins at 3, so x - 1 grants two pixels more than lie left of x. A first character 10
// pixels wide covers 3 to 12, and a click at 11 or 12 already counts as behind it.
int32_t _FmtCtlS::PositionAt(int32_t x) const { return Ruler(*this).EndOfFit(first_visible_, x - 1); }

Rect _FmtCtlS::AreaOf(int32_t start, int32_t behind, const Ruler& ruler) const {
  const Rect area = TextArea();
  // A position before first_visible_ measures as an empty run, so the area then begins at the left
  // margin.
  return {area.left + ruler.Width(first_visible_, start), area.top,
          area.left + ruler.Width(first_visible_, behind),
          std::min(area.top + metrics_.height, area.bottom) + 1};
}

void _FmtCtlS::Invalidate(int32_t start, int32_t behind) const {
  if (start >= behind) return;
  // Slanted letters reach into their neighbours.
  const Rect area = AreaOf(start, behind, Ruler(*this)).Shrunk(-metrics_.average_width, 0);
  InvalidateRect(window, &area, false);
}

void _FmtCtlS::Redraw() const {
  RedrawWindow(window, nullptr, nullptr, RDW_INVALIDATE | RDW_ERASE | RDW_FRAME);
}

// ---- Scrolling, by about the widest character at a time

bool _FmtCtlS::Scroll(Direction direction) { return Scroll(direction, Ruler(*this)); }

bool _FmtCtlS::Scroll(Direction direction, const Ruler& ruler) {
  if (direction == Direction::kLeft) {
    if (first_visible_ == 0) return false;
    // Goes back one position in any case, then on until the revealed part is at least as wide as
    // the widest character.
    const int32_t from = first_visible_--;
    while (first_visible_ > 0 && ruler.Width(first_visible_, from) < metrics_.maximum_width) --first_visible_;
  } else {
    if (ruler.EndOfFit(first_visible_, UsableWidth()) >= content.length()) return false;
    // The max guarantees a step even when not one character fits, since ShowCaretPosition loops
    // until the caret shows or the scroll is refused.
    first_visible_ = std::max(ruler.EndOfFit(first_visible_, metrics_.maximum_width), first_visible_ + 1);
  }
  InvalidateRect(window, nullptr, false);
  return true;
}

// ---- The caret

void _FmtCtlS::ShowCaretPosition() {
  if (HasFocus()) caret = content.NextEditable(caret);
  const Ruler ruler(*this);
  const int32_t width = UsableWidth(), former = first_visible_;
  if (width == 0) return;  // the window has not got its size yet
  // A far jump begins near its goal: no more characters show than there are pixels.
  first_visible_ = std::clamp(first_visible_, caret - width - 1, caret + 1);
  while (caret < first_visible_) Scroll(Direction::kLeft, ruler);
  while (ruler.Width(first_visible_, caret) > width && Scroll(Direction::kRight, ruler)) continue;
  // A step to the right may jump past the caret, as it can cover several narrow characters.
  first_visible_ = std::min(first_visible_, caret);
  // The clamp and the min move first_visible_ without marking anything, unlike Scroll.
  if (first_visible_ != former) InvalidateRect(window, nullptr, false);
  if (!has_caret_) return;
  SetCaretPos(ruler.Width(first_visible_, caret) + kSideMargin, top_margin_);
}

void _FmtCtlS::MakeCaret() {
  DropCaret();
  has_caret_ = CreateCaret(window, nullptr, kCaretWidth, metrics_.height + 1);
  ShowCaret(window);
}

void _FmtCtlS::DropCaret() {
  // The flag is cleared along with the caret, so a second call does nothing.
  if (std::exchange(has_caret_, false)) DestroyCaret();
}

void _FmtCtlS::TakeFocus() {
  const bool is_being_designed = CtlGetWndModeU(window) != 0;
  if (!is_being_designed) MakeCaret();
  ShowCaretPosition();
  // Draw may show the selection with the focus alone, so a change of focus has to repaint it.
  if (HasSelection()) Invalidate(SelectionStart(), SelectionEnd());
}

void _FmtCtlS::LoseFocus() {
  DropCaret();
  if (HasSelection()) Invalidate(SelectionStart(), SelectionEnd());
}

// ---- Drawing

void _FmtCtlS::Draw(Handle context, const Rect& dirty) const {
  // The parent may set colours in the context while it answers, so it is asked before the
  // read-only colours replace them.
  Handle brush = AsHandle(SendMessageW(GetParent(window), WM_CTLCOLOREDIT, AsNumber(context),
                                       static_cast<int64_t>(AsNumber(window))));
  if (HasStyle(ES_READONLY)) {
    brush = GetSysColorBrush(COLOR_BTNFACE);
    SetTextColor(context, GetSysColor(COLOR_GRAYTEXT));
  }
  FillRect(context, dirty, brush ? brush : GetStockObject(WHITE_BRUSH));
  SelectObject(context, font ? font : GetStockObject(SYSTEM_FONT));
  SetBkMode(context, TRANSPARENT);

  constexpr uint32_t kFlags = DT_SINGLELINE | DT_NOPREFIX;
  const Ruler ruler(*this);
  const int32_t behind = ruler.EndOfFit(first_visible_, UsableWidth());
  const std::u16string_view visible = ruler.Run(first_visible_, behind);
  Rect area = TextArea();
  DrawTextW(context, visible.data(), static_cast<int32_t>(visible.size()), area, kFlags);

  if (!HasSelection() || !(HasFocus() || always_shows_selection_)) return;
  // Cut to the visible part; a selection scrolled out of view leaves start at or behind stop.
  const int32_t start = std::max(SelectionStart(), first_visible_), stop = std::min(SelectionEnd(), behind);
  if (start >= stop) return;
  const std::u16string_view selected = ruler.Run(start, stop);
  area = AreaOf(start, stop, ruler);
  FillRect(context, area, GetSysColorBrush(COLOR_HIGHLIGHT));
  SetTextColor(context, GetSysColor(COLOR_HIGHLIGHTTEXT));
  DrawTextW(context, selected.data(), static_cast<int32_t>(selected.size()), area, kFlags);
}

void _FmtCtlS::Paint() {
  // This may scroll and mark the whole window, so it comes before BeginPaint, which takes up the
  // marked area.
  ShowCaretPosition();
  PaintRecord paint;
  const Handle context = BeginPaint(window, paint);
  if (!context) return;
  Draw(context, paint.area);
  EndPaint(window, paint);
}
