// A list box or a combo box whose rows are the entries of a choice list.
#pragma once

#include "ui/controls/control.h"

namespace controls {

class ListWindow {
 public:
  static constexpr int64_t kNoRow = -1;

  ListWindow(platform::Handle window, bool is_combo_box);

  void Fill(const char16_t* list, const char16_t* selected) const;

  // Returns whether the window sorts its rows, which are then not in the order of the entries.
  bool IsSorted() const;
  int64_t SelectedRow() const;
  void Select(int64_t row) const;
  int64_t Count() const;
  int64_t FindCode(std::u16string_view code) const;
  std::u16string CodeOf(int64_t row) const;  // empty for no row

 private:
  struct Messages;
  static const Messages& MessagesOf(bool is_combo_box);
  int64_t Send(uint32_t message, int64_t wparam = 0, const void* lparam = nullptr) const;

  const platform::Handle window_;
  const bool is_combo_box_;
  const Messages& messages_;
};

bool HoldsCode(const char16_t* value, std::u16string_view code);  // whether a screen value has it
std::u16string WindowText(platform::Handle window);
std::u16string ComboBoxText(platform::Handle combo_box);  // up to the first tab

}  // namespace controls
