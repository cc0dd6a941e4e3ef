// How the user writes numbers. Read it once for a call, not for each character.
#pragma once

#include <string_view>

#include "foundation/fixed_text.h"
#include "foundation/internal_error.h"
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
