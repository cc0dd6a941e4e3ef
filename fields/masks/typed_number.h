// Numbers as people write them.
#pragma once

#include "fields/masks/number_locale.h"

// Returns whether the character may stand before decimals: the locale's separator may, and "." and "," where
// the locale has no other use for them.
bool IsDecimalSign(char16_t c, const NumberLocale& locale);
// Returns whether the character may stand between thousands: the locale's separator and blanks may.
bool IsThousandsSign(char16_t c, const NumberLocale& locale);

// Returns whether the text is only digits, with a sign in front or none and at most one decimal sign. No
// reader can take that for another number.
bool IsPlainNumber(std::u16string_view text, char16_t decimal_sign);

// Returns the number in program form, without the zeros that end its decimals; "12." keeps its point. The
// result is empty for any other text.
//
// A sign, the currency or "%", and blanks may stand before and after the number, and parentheses around a
// negative one. A thousands separator may be meant as a decimal sign: three digits must follow, unless
// decimals tell what it is.
std::u16string ReadNumberAsWritten(std::u16string_view text, const NumberLocale& locale);
