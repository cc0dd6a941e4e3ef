// Numbers as people write them.
#pragma once

#include "fields/masks/number_locale.h"

// The sign between integer part and decimals: the locale's, and "." and "," where it has no other use for
// them.
bool IsDecimalSign(char16_t c, const NumberLocale& locale);
// Between thousands: the locale's, and blanks.
bool IsThousandsSign(char16_t c, const NumberLocale& locale);

// A sign in front, digits, and at most one decimal sign: what no reader can take for another number.
bool IsPlainNumber(std::u16string_view text, char16_t decimal_sign);

// In program form, without the zeros that end its decimals; "12." keeps its point. Empty for any other text.
//
// In front and behind may stand a sign, the currency or "%", and blanks; or parentheses for a negative
// number. A thousands separator may be meant as a decimal sign: three digits must follow, unless decimals
// tell what it is.
std::u16string ReadNumberAsWritten(std::u16string_view text, const NumberLocale& locale);
