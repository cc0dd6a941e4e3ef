// Functions that ask controls by message.
#pragma once

#include <string>

#include "platform/desktop/desktop.h"
#include "platform/text.h"

namespace printing {

// Sends questions to controls and turns the answers into strings, asking for a row's length before
// its text.
inline int64_t Send(platform::Handle control, uint32_t message, int64_t wparam = 0,
                    const void* lparam = nullptr) {
  return platform::SendMessageW(control, message, static_cast<uint64_t>(wparam),
                                reinterpret_cast<int64_t>(lparam));
}

// Returns the text of a row; empty for one that does not exist.
inline std::u16string RowText(platform::Handle control, int64_t row, uint32_t get_length, uint32_t get_text) {
  // Without a selection CB_GETCURSEL answers -1, which ends as an empty text here, as does a
  // negative length.
  const int64_t length = row < 0 ? 0 : Send(control, get_length, row);
  if (length <= 0) return {};
  // The control's terminator lands on the string's own, behind its last character.
  std::u16string text(static_cast<size_t>(length), 0);
  Send(control, get_text, row, text.data());
  return text;
}
inline std::u16string ListRow(platform::Handle list, int64_t row) {
  return RowText(list, row, LB_GETTEXTLEN, LB_GETTEXT);
}
inline std::u16string SelectedComboRow(platform::Handle combo) {
  return RowText(combo, Send(combo, CB_GETCURSEL), CB_GETLBTEXTLEN, CB_GETLBTEXT);
}

inline std::u16string Decimal(uint32_t number) {
  // The largest number, 4294967295, takes 10 characters and a terminator.
  char16_t text[12];
  platform::FormatText(text, std::size(text), u"%u", number);
  return text;
}

inline void ToggleCheckBox(platform::Handle dialog, int32_t id) {
  // A box in the third state counts as checked and becomes unchecked.
  platform::CheckDlgButton(dialog, id, !platform::IsDlgButtonChecked(dialog, id));
}

}  // namespace printing
