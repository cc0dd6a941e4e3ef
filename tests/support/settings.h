// Settings of the running data instance that tests change. Start the instance first.
#pragma once

#include "foundation/pending.h"

inline void UseLanguage(uint32_t language) { Pending().language = language; }
inline void UseCompatibility(uint32_t bits) { Pending().compatibility = bits; }

inline void UseNumberLocale(const char16_t* currency, char16_t decimal, char16_t thousands) {
  Pending().currency = currency;
  Pending().decimal_separator = decimal;
  Pending().thousands_separator = thousands;
}

// Order: 1 year-month-day, 2 day-month-year, 3 month-day-year.
inline void UseDateLocale(uint32_t order, char16_t date_separator, char16_t time_separator) {
  Pending().date_order = order;
  Pending().date_separator = date_separator;
  Pending().time_separator = time_separator;
}
