// What keys, mouse and messages do to the text, the caret and the selection of a masked edit. The parent is
// told nothing here: that is left to the table of messages.
#include "foundation/text/fixed_text.h"
#include "ui/masked_edits/masked_edit.h"
#include "zqkrnl/wutwindow.h"

using namespace platform;

namespace {

constexpr size_t kLengthWithoutText = 256;
constexpr uint32_t kDragPeriod = 100;  // milliseconds

bool RefuseWithBeep() {
  WutBeepV();
  return false;
}

}  // namespace

_FmtCtlS::_FmtCtlS(Handle own_window, std::u16string_view first_text)
    : window(own_window),
      content(first_text.empty() ? std::u16string(kLengthWithoutText, kBlank) : std::u16string(first_text)),
      always_shows_selection_(HasStyle(ES_NOHIDESEL)) {
  SetFont(nullptr);
}

// ---- Caret and selection

void _FmtCtlS::Select(int32_t new_anchor, int32_t new_end) {
  if (new_anchor != kNoAnchor && new_anchor == anchor) {
    Invalidate(std::min(end, new_end), std::max(end, new_end));
  } else {
    if (HasSelection()) Invalidate(SelectionStart(), SelectionEnd());
    if (new_anchor != kNoAnchor) Invalidate(std::min(new_anchor, new_end), std::max(new_anchor, new_end));
  }
  anchor = new_anchor;
  end = new_end;
}

void _FmtCtlS::MoveCaret(int32_t position) {
  caret = std::clamp(position, 0, content.length());
  ShowCaretPosition();
}

void _FmtCtlS::MoveCaretAndSelect(int32_t position, bool extends) {
  const int32_t from = anchor == kNoAnchor ? caret : anchor;
  MoveCaret(position);
  extends ? Select(from, caret) : Deselect();
}

void _FmtCtlS::Rewind() {
  Deselect();
  first_visible_ = 0;
  Redraw();
  MoveCaret(content.FirstEditable());
}

void _FmtCtlS::SelectThrough(int32_t start, int32_t last) {
  Deselect();
  if (start == kNoAnchor) return;
  if (start == 0 && last == -1) last = INT32_MAX;
  if (last == start - 1) return MoveCaret(content.NextEditable(start));
  if (start > last) std::swap(start, last);
  if (start > content.LastEditable()) return MoveCaret(content.LastFilled() + 1);
  start = std::max(start, content.FirstEditable());
  Select(start, std::max(start, std::min(last, content.LastEditable()) + 1));
  MoveCaret(end);
}

// ---- Setting

void _FmtCtlS::SetText(std::u16string_view text) {
  content.SetText(text);
  if (text.empty() && content.has_mask()) Rewind();
}

void _FmtCtlS::SetValue(std::u16string_view value) {
  Deselect();
  content.SetValue(value);
  modified = true;
  first_visible_ = 0;
}

void _FmtCtlS::SetMask(const char16_t* mask) {
  Deselect();
  content.SetMask(mask);
  Rewind();
}

void _FmtCtlS::SetLength(int32_t length) {
  content.SetLength(length);
  for (int32_t* position : {&caret, &anchor, &end, &first_visible_}) *position = std::min(*position, length);
  modified = false;
}

// ---- Keys

bool _FmtCtlS::Type(char16_t character) {
  if (character == VK_BACK) return Backspace();
  if (character == VK_RETURN) return false;
  const int32_t target = content.NextEditable(HasSelection() ? SelectionStart() : caret);
  if (character < kBlank || !content.Accepts(target, character))
    return content.IsLiteralBefore(target, character) || RefuseWithBeep();
  if (HasSelection()) content.Blank(SelectionStart(), SelectionEnd());
  content.Overwrite(target, {&character, 1});
  modified = true;
  MoveCaretAndSelect(content.NextEditable(target + 1), false);
  return true;
}

bool _FmtCtlS::Type(std::u16string_view text) {
  return std::ranges::all_of(text, [this](char16_t character) { return Type(character); });
}

bool _FmtCtlS::Paste(std::u16string_view text) {
  text = text.substr(0, text.find_first_of(u"\r\n"));
  const int32_t start = HasSelection() ? SelectionStart() : caret;
  MaskedText pasted = content;
  if (HasSelection()) pasted.Blank(SelectionStart(), SelectionEnd());
  const int32_t behind = pasted.Paste(pasted.NextEditable(start), TrimLeft(TrimRight(text)));
  if (behind < 0) return RefuseWithBeep();
  content = std::move(pasted);
  modified = true;
  MoveCaretAndSelect(behind, false);
  return true;
}

bool _FmtCtlS::Backspace() {
  if (!HasSelection()) {
    const int32_t previous = content.PreviousEditable(caret);
    if (previous < 0) return RefuseWithBeep();
    caret = previous;
  }
  Delete();
  return true;
}

void _FmtCtlS::Delete() {
  const int32_t start = HasSelection() ? SelectionStart() : caret;
  if (start >= content.length()) return;
  content.Blank(start, HasSelection() ? SelectionEnd() : start + 1);
  modified = true;
  MoveCaretAndSelect(start, false);
}

void _FmtCtlS::MoveByKey(uint32_t key, bool with_shift, bool with_control) {
  int32_t position = content.FirstEditable();
  if (key == VK_RIGHT) {
    if (caret > content.LastEditable()) return WutBeepV();
    position = with_control ? content.NextWord(caret) : content.NextEditable(caret + 1);
  } else if (key == VK_LEFT) {
    if (caret <= content.FirstEditable()) return WutBeepV();
    position = with_control ? content.PreviousWord(caret) : content.PreviousEditable(caret);
  } else if (key == VK_END) {
    position = content.LastFilled() + 1;
  } else if (first_visible_ > 0) {
    first_visible_ = 0;
    Redraw();
  }
  MoveCaretAndSelect(position, with_shift);
}

// ---- Mouse

int32_t _FmtCtlS::ClickedPosition(int32_t x) const {
  return std::max(std::min(PositionAt(x), content.LastFilled() + 1), content.FirstEditable());
}

void _FmtCtlS::Press(int32_t x, bool with_shift) {
  SetCapture(window);
  is_button_down_ = true;
  const int32_t position = ClickedPosition(x);
  const int32_t from = anchor == kNoAnchor ? caret : anchor;
  Select(with_shift ? from : position, position);
  MoveCaret(position);
}

void _FmtCtlS::SetDragDirection(Direction direction) {
  if (direction == Direction::kNone) {
    KillTimer(window, kDragTimer);
  } else if (drag_direction_ == Direction::kNone) {
    SetTimer(window, kDragTimer, kDragPeriod);
  }
  drag_direction_ = direction;
}

void _FmtCtlS::Drag(int32_t x) {
  if (!is_button_down_) return;
  Rect client;
  GetClientRect(window, client);
  Direction direction = Direction::kNone;
  if (x < 0 && Scroll(Direction::kLeft) && first_visible_ > 0) direction = Direction::kLeft;
  if (x > client.right && Scroll(Direction::kRight)) direction = Direction::kRight;
  const int32_t position = ClickedPosition(x);
  Select(anchor == kNoAnchor ? position : anchor, position);
  MoveCaret(position);
  SetDragDirection(direction);
}

void _FmtCtlS::DragOn() { Drag(drag_direction_ == Direction::kLeft ? INT16_MIN : INT16_MAX); }

void _FmtCtlS::Release(int32_t x) {
  if (!is_button_down_) return;
  Drag(x);
  SetDragDirection(Direction::kNone);
  is_button_down_ = false;
  ReleaseCapture();
  if (anchor == end) Deselect();
}

// Selects the word under the mouse. Literals belong to it here, and so does the blank that ends it.
void _FmtCtlS::SelectWord(int32_t x) {
  Deselect();
  const int32_t first = content.FirstEditable(), last = content.LastEditable(), filled = content.LastFilled();
  if (filled < 0) {
    caret = first;
  } else if (PositionAt(x) > filled) {
    caret = filled;
  }
  const std::u16string& text = content.text();
  int32_t start = std::max(std::min(caret, last), first);
  int32_t behind = start;
  while (start > first && text[start - 1] != kBlank) --start;
  while (behind <= last && text[behind] != kBlank) ++behind;
  if (behind <= last) ++behind;
  if (behind > start) Select(start, behind);
  MoveCaret(behind);
}
