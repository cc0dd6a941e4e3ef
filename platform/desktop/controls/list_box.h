// The list box. A combo box uses one as its list.
#pragma once

#include "platform/desktop/controls/rows.h"

namespace platform {

#pragma GCC visibility push(hidden)

// Holds the texts and leaves caret, selection and scrolling to RowControl, which knows rows only
// by number. So each insertion, deletion or clearing changes `texts_` first and then tells the
// base class, or the two would disagree about the rows.
class ListBox : public RowControl {
 public:
  using RowControl::RowControl;
  int64_t Receive(uint32_t message, uint64_t wparam, int64_t lparam) override;
  // The result points into `texts_` and holds only until the list changes. The row has to exist.
  std::u16string_view CellText(int32_t row, int32_t) const override { return texts_[row]; }
  void DrawRow(Handle context, int32_t row, const Rect& place) const override;

 protected:
  Choice Choices() const override;
  bool Tell(Event event) override;
  bool FillsColumns() const override { return Style() & LBS_MULTICOLUMN; }

 private:
  int64_t Insert(int32_t row, std::u16string_view text);
  int32_t SortedPlace(std::u16string_view text) const;
  int64_t Delete(int32_t row);
  int64_t Find(int32_t after, std::u16string_view text, bool whole) const;
  int64_t SetSelected(int32_t row, bool selected);
  bool SetTabStops(uint64_t count, const int32_t* stops);
  int32_t TabStop(size_t number) const;

  std::vector<std::u16string> texts_;
  std::vector<int32_t> tab_stops_;  // dialog units
};

Handle ListOfComboBox(Handle window);  // null for any other window

#pragma GCC visibility pop

}  // namespace platform
