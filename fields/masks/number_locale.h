// How the user writes numbers. Read it once for a call, not for each character.
#pragma once

#include <string_view>

#include "environment/settings.h"
#include "fields/definitions/slot.h"
#include "foundation/errors/internal_error.h"
#include "foundation/text/fixed_text.h"
#include "zqkrnl/env.h"

struct NumberLocale {
  // Reads the settings of the current data instance.
  static NumberLocale Current() {
    const _EnvBlockS& settings = CurrentSettings();
    return {+settings.currency, settings.decimal_separator, settings.thousands_separator};
  }

  // Returns whether the text starts with the currency symbol. It doesn't when that is empty.
  bool StartsWithCurrency(std::u16string_view text) const {
    return !currency.empty() && text.starts_with(currency);
  }

  std::u16string_view currency;  // borrowed from the environment block
  char16_t decimal_separator = u'.';
  char16_t thousands_separator = u',';  // 0: none
};

// Returns the decimal separator, for callers who need nothing else.
inline char16_t DecimalSeparator(uint32_t place) {
  char16_t separator = u'.';
  Expect(EnvGetEntryValF(nullptr, kEnvDecimalSeparator, &separator), place);
  return separator;
}

// Puts the separator in the place of a number's ".", which others would skip, unless the text holds the
// separator already. Returns whether it has changed the text.
inline bool LocalizePoint(const Slot& number, char16_t separator) {
  const std::u16string_view text = number.Text();
  const size_t point = text.rfind(u'.');
  if (point == text.npos || text.find(separator) != text.npos) return false;
  number.Characters()[point] = separator;
  return true;
}
