// How the user writes numbers. Read it once for a call, not for each character.
#pragma once

#include <string_view>

#include "fields/definitions/slot.h"
#include "foundation/errors/internal_error.h"
#include "foundation/text/fixed_text.h"
#include "zqkrnl/env.h"

struct NumberLocale {
  // Of the current data instance. An entry that can't be read is reported at the place and keeps its default.
  static NumberLocale Current(uint32_t place) {
    NumberLocale locale;
    const char16_t* symbol = nullptr;
    Expect(EnvGetEntryValF(nullptr, kEnvCurrency, &symbol), place);
    Expect(EnvGetEntryValF(nullptr, kEnvDecimalSeparator, &locale.decimal_separator), place);
    Expect(EnvGetEntryValF(nullptr, kEnvThousandsSeparator, &locale.thousands_separator), place);
    locale.currency = TextOrEmpty(symbol);
    return locale;
  }

  // An empty symbol stands nowhere.
  bool StartsWithCurrency(std::u16string_view text) const {
    return !currency.empty() && text.starts_with(currency);
  }

  std::u16string_view currency;  // borrowed from the environment block
  char16_t decimal_separator = u'.';
  char16_t thousands_separator = u',';  // 0: none
};

// For those who need no more of it.
inline char16_t DecimalSeparator(uint32_t place) {
  char16_t separator = u'.';
  Expect(EnvGetEntryValF(nullptr, kEnvDecimalSeparator, &separator), place);
  return separator;
}

// Puts the separator in the place of a number's ".", which others would skip, unless the text holds the
// separator already. True when it has changed.
inline bool LocalizePoint(const Slot& number, char16_t separator) {
  const std::u16string_view text = number.Text();
  const size_t point = text.rfind(u'.');
  if (point == text.npos || text.find(separator) != text.npos) return false;
  number.Characters()[point] = separator;
  return true;
}
