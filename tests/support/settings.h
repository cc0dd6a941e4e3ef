// Settings of the running data instance that tests change. Start the instance first.
#pragma once

#include "environment/settings.h"
#include "platform/text.h"

inline void UseLanguage(uint32_t language) { CurrentSettings().language = language; }
inline void UseCompatibility(uint32_t bits) { CurrentSettings().compatibility = bits; }

inline void UseNumberLocale(const char16_t* currency, char16_t decimal, char16_t thousands) {
  _EnvBlockS& block = CurrentSettings();
  platform::CopyCut(block.currency, currency);
  block.decimal_separator = decimal;
  block.thousands_separator = thousands;
}

// `order` is 1 for year-month-day, 2 for day-month-year, 3 for month-day-year.
inline void UseDateLocale(uint32_t order, char16_t date_separator, char16_t time_separator) {
  _EnvBlockS& block = CurrentSettings();
  block.date_order = static_cast<uint8_t>(order);
  block.date_separator = date_separator;
  block.time_separator = time_separator;
}

// Writes a key into the settings file, for settings that are read from there when they are needed. Those in
// the block stay as they are.
inline void UseSetting(const char16_t* section, const char16_t* key, const char16_t* value) {
  IniWritePrivateProfileStrI(section, key, value);
}
