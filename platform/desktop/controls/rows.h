// What list boxes and list views have in common: rows of one height that scroll and are selected by mouse and
// keys. The derived control keeps the texts and draws them.
//
// Rows stand on lines, and scrolling counts in lines: a line is one row, or in a list of several columns one
// column. The caret is the row that the keys move from; it need not be selected.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "platform/desktop/windows/window.h"

namespace platform {

#pragma GCC visibility push(hidden)

class RowControl : public Control {
 public:
  explicit RowControl(Handle window) : Control(window), record_(*FindOwnWindow(window)) {}
  int64_t Receive(uint32_t message, uint64_t wparam, int64_t lparam) override;

  int32_t Count() const { return static_cast<int32_t>(marks_.size()); }
  bool IsRow(int64_t row) const { return row >= 0 && row < Count(); }
  bool IsSelected(int32_t row) const { return IsRow(row) && marks_[row]; }
  int32_t Current() const;  // the selected row, of several the caret's or the first; -1: none
  int32_t RowHeight() const { return row_height_; }
  Rect RowPlace(int32_t row) const;  // works also for rows that are out of view or do not exist
  void Reveal(int32_t row);
  virtual std::u16string_view CellText(int32_t row, int32_t column) const = 0;
  virtual int32_t Columns() const { return 1; }

 protected:
  enum class Choice { kNone, kOne, kMany };  // how many rows the user may select
  enum class Event { kSelected, kDoubleClick, kGotFocus, kLostFocus };

  virtual Choice Choices() const { return Choice::kOne; }
  virtual bool Tell(Event) { return true; }  // false when the control is gone afterwards
  virtual void DrawRow(Handle context, int32_t row, const Rect& place) const = 0;
  virtual bool IsLit(int32_t row) const { return IsSelected(row); }
  virtual bool IsDimmed() const { return GetFocus() != window_; }  // whether selected rows are pale
  virtual bool FillsColumns() const { return false; }

  virtual Rect RowsArea() const { return client_; }
  virtual Handle AskBackground(Handle context) const;
  virtual void TakeFocus() { SetFocus(window_); }
  virtual void LayOut();  // called after a change of size or font

  // Reads the style without the lock.
  uint32_t Style() const { return record_.style.load(std::memory_order_relaxed); }
  void RowInserted(int32_t row);
  void RowDeleted(int32_t row);
  void RowsCleared();
  void RowsReordered(const std::vector<int32_t>& former_places);
  void SelectOnly(int32_t row);  // -1: none
  void Mark(int32_t first, int32_t last, bool selected);
  virtual void MoveCaret(int32_t row);
  void ScrollTo(int64_t top_row);
  int32_t RowAt(Point place) const;  // may lie before the first or after the last
  int32_t LinesInView() const;

  Rect client_;
  int32_t top_ = 0, caret_ = 0, character_width_ = 1;

 private:
  int32_t RowsPerLine() const;
  int32_t ColumnWidth() const { return 15 * character_width_; }
  void MeasureFont();
  void UpdateScrollBar();
  void RowsChangedFrom(int32_t row);
  void Paint(Handle context) override;
  void Press(Point place, uint64_t keys, bool is_double);
  void Drag(Point place, uint64_t keys);
  void EndDrag();
  void PressKey(uint64_t key);
  int32_t FindRow(int32_t start, std::u16string_view typed) const;
  void FindTyped(char16_t character);
  bool ChooseRow(int32_t row, bool extends, bool toggles);

  Window& record_;
  std::vector<uint8_t> marks_;  // for each row, whether it is selected
  int32_t anchor_ = 0;          // where a range begins
  int32_t row_height_ = 1;
  bool is_dragging_ = false;
  std::u16string typed_;  // what is being looked for
  uint32_t typed_at_ = 0;
  uint32_t scroll_styles_ = 0;  // as created; the bar shows only while there is something to scroll
};

#pragma GCC visibility pop

}  // namespace platform
