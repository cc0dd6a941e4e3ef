// A window in which a text is read and edited: painting, caret, scrolling, mouse, keys, the clipboard, and
// the messages about text, selection and lines. The edit control and the editor's windows are made of it;
// each says how its text is laid out and whom it tells about changes.
//
// Whatever changes the text ends with Changed, which calls out: nothing of the window is touched after it.
#pragma once

#include "platform/desktop/controls/control.h"
#include "platform/desktop/controls/edit_text.h"
#include "platform/desktop/windows/clipboard.h"

namespace platform {

#pragma GCC visibility push(hidden)

class TextView : public Control {
 public:
  int64_t Receive(uint32_t message, uint64_t wparam, int64_t lparam) final;

 protected:
  struct Options {                      // asked for before each message, since styles are live
    std::u16string_view line_end = {};  // empty: a single line
    bool wraps = false;
    char16_t mask = 0;
    uint32_t alignment = ES_LEFT;
    bool always_shows_selection = false;
  };
  struct Colors {
    uint32_t text, background;
    bool operator==(const Colors&) const = default;
  };

  TextView(Handle window, size_t undo_steps);

  // A derived control deals with its own messages here. It hands the others to TextView::Answer, which
  // returns 1 for a key that it has no use for.
  virtual int64_t Answer(uint32_t message, uint64_t wparam, int64_t lparam);
  virtual Options CurrentOptions() const = 0;
  // Returns what becomes of a text that is set, typed or pasted.
  virtual std::u16string Adopted(std::u16string_view text) const = 0;
  virtual void TellChanged() {}
  virtual void TellFull() = 0;  // the limit kept something out
  // Sets the colours of plain text on the context and returns the brush for the background.
  virtual Handle PrepareColors(Handle context) = 0;
  // Returns the colours of each unit of a row that is about to be drawn. Units without any are plain.
  virtual std::vector<Colors> ColorsOfRow(size_t, Colors /*plain*/) { return {}; }
  virtual void DrawMargin(Handle /*context*/, size_t /*row*/, const Rect& /*margin*/) {}

  bool IsReadOnly() const { return HasStyle(ES_READONLY); }
  int32_t RowHeight() const { return sized_font_->Metrics().height; }
  Rect TextArea() const;  // the client area between the margins
  size_t RowsPerPage() const;

  void SetFont(Handle font);  // borrowed
  void Refresh();             // called after a change of the options or margins
  void MoveCaret(size_t offset, bool extends = false, bool ends_row = false);
  void Select(TextSpan span);  // and shows it
  void ScrollToRow(int64_t row) { ScrollTo(row, scrolled_x_); }
  void SetText(const char16_t* text);  // tells nobody
  // Puts a text in the place of the selection, as much of it as the limit has room for.
  void Insert(std::u16string_view text, bool is_typed = false);
  void Remove(TextSpan span);
  bool HasRoomFor(size_t added, size_t removed) const;
  void Changed();
  int32_t FirstRowTop() const;

  EditText text_;
  int32_t left_margin_ = 2, right_margin_ = 2;
  bool overwrites_ = false;

 private:
  void Arrange();
  int32_t RowLeft(size_t row) const;
  void ScrollTo(int64_t row, int64_t x);
  void ScrollToCaret();
  void PlaceCaret();

  void PaintRows();  // only those that are invalid
  void DrawRow(Handle context, size_t row, Point origin, const std::vector<Colors>& colors, Colors plain);

  void MoveByRows(int64_t rows, bool extends);
  bool PressKey(uint32_t key);
  void Type(char16_t character);
  void MoveCaretTo(Point point, bool extends);
  void PressButton(Point point, bool extends, bool selects_word);
  void PasteSelection(Point point);
  void Drag(Point point);
  void EndDrag();

  bool Copy();
  void Paste() { InsertForeign(IsReadOnly() ? std::nullopt : GetClipboardText(window_)); }
  // Inserts a text from outside, with its line ends changed to those that are used here.
  void InsertForeign(const std::optional<std::u16string>& text);
  int64_t AnswerAboutLines(uint32_t message, uint64_t wparam, int64_t lparam);

  std::shared_ptr<const SizedFont> sized_font_;
  Options options_;
  Rect client_;
  size_t top_row_ = 0;
  int32_t scrolled_x_ = 0;
  size_t limit_ = 0;  // 0: none
  bool is_modified_ = false, has_focus_ = false, is_dragging_ = false;
  int32_t wanted_place_ = -1;  // the place that the caret keeps while it moves up and down
  char16_t first_half_ = 0;    // the first half of a pair that is being typed
  Point pointer_;              // while dragging
  struct Press {
    uint32_t time;
    Point place;
  };
  std::optional<Press> double_click_;  // unless another press has followed
};

#pragma GCC visibility pop

}  // namespace platform
