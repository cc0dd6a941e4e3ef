// The record of a masked edit's window.
//
//   masked_edit.cpp     the table of messages, the clipboard and the context menu
//   editing.cpp         what keys, mouse and messages do to text, caret and selection
//   painting.cpp        measuring, scrolling and drawing
//
// The parent may destroy the window inside any notification. Whoever works on a record therefore holds a
// share of it; calls on the dead window then do nothing.
#pragma once

#include <memory>

#include "platform/desktop/graphics.h"
#include "ui/masked_edits/masked_text.h"

// Attaches a shared record to a window, at one of the window's own values.
template <class Record, int32_t kOffset>
struct WindowRecord {
  using Share = std::shared_ptr<Record>;

  static Share Of(platform::Handle window) { return Held(window) ? *Held(window) : nullptr; }
  static void Attach(platform::Handle window, Share record) {
    Detach(window);
    platform::SetWindowLongPtrW(window, kOffset, reinterpret_cast<int64_t>(new Share(std::move(record))));
  }
  static void Detach(platform::Handle window) {
    delete reinterpret_cast<Share*>(platform::SetWindowLongPtrW(window, kOffset, 0));
  }

 private:
  static Share* Held(platform::Handle window) {
    return reinterpret_cast<Share*>(platform::GetWindowLongPtrW(window, kOffset));
  }
};

class _FmtCtlS : public WindowRecord<_FmtCtlS, 0> {
 public:
  static constexpr int32_t kNoAnchor = -1;
  static constexpr uint64_t kDragTimer = 3;

  _FmtCtlS(platform::Handle window, std::u16string_view first_text);

  bool HasStyle(uint32_t bits) const { return platform::GetWindowLongW(window, platform::GWL_STYLE) & bits; }
  bool HasFocus() const { return platform::GetFocus() == window; }
  void Notify(uint32_t code) const;
  void Redraw() const;

  // ---- Editing

  bool HasSelection() const { return anchor != kNoAnchor && anchor != end; }
  int32_t SelectionStart() const { return std::min(anchor, end); }
  int32_t SelectionEnd() const { return std::max(anchor, end); }
  void SelectThrough(int32_t start, int32_t last);

  void SetText(std::u16string_view text);
  void SetValue(std::u16string_view value);
  void SetMask(const char16_t* mask);
  void SetLength(int32_t length);

  // These enter text at the caret, and return false when a character is refused. A typed text ends there, and
  // of a pasted one nothing is taken.
  bool Type(char16_t character);
  bool Type(std::u16string_view text);
  bool Paste(std::u16string_view text);
  void Delete();  // the selection, else the character at the caret
  void MoveByKey(uint32_t key, bool with_shift, bool with_control);

  void Press(int32_t x, bool with_shift);
  void Drag(int32_t x);
  void DragOn();  // goes on with the drag at a tick of the timer
  void Release(int32_t x);
  void SelectWord(int32_t x);

  // ---- Painting

  void SetFont(platform::Handle new_font);
  void TakeFocus();
  void LoseFocus();
  platform::Rect TextArea() const;
  void Paint();

  const platform::Handle window;
  MaskedText content;
  int32_t caret = 0;                    // up to the length; with the focus it rests on no literal
  int32_t anchor = kNoAnchor, end = 0;  // the selection lies between them, in either order
  uint32_t modified = 0;
  platform::Handle font = nullptr;  // borrowed; null: the system font

 private:
  class Ruler;
  enum class Direction { kNone, kLeft, kRight };

  void Select(int32_t new_anchor, int32_t new_end);
  void Deselect() { Select(kNoAnchor, end); }
  void MoveCaret(int32_t position);
  void MoveCaretAndSelect(int32_t position, bool extends);
  void Rewind();
  bool Backspace();
  int32_t ClickedPosition(int32_t x) const;
  void SetDragDirection(Direction direction);

  void MakeCaret();
  void DropCaret();
  void ShowCaretPosition();
  bool Scroll(Direction direction);
  bool Scroll(Direction direction, const Ruler& ruler);
  int32_t PositionAt(int32_t x) const;
  int32_t UsableWidth() const;
  platform::Rect AreaOf(int32_t start, int32_t behind, const Ruler& ruler) const;
  void Invalidate(int32_t start, int32_t behind) const;
  void Draw(platform::Handle context, const platform::Rect& dirty) const;

  int32_t first_visible_ = 0;
  int32_t top_margin_ = 0, bottom_margin_ = 0;
  platform::TextMetrics metrics_ = {};
  const bool always_shows_selection_;
  bool has_caret_ = false, is_button_down_ = false;
  Direction drag_direction_ = Direction::kNone;  // the timer runs while there is one
};
