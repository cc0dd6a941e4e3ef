// Numeric masks: numbers shown in the user's locale, and read back.
//
//   char16_t shown[15];
//   MaskCnvNumToExtF(u"-1234567.891", shown, u"#,###,###.##$", 14);  // "-1,234,567.89$"
//   char16_t number[21];
//   MaskCnvNumToIntExF(shown, number, 20, false);                    // "-1234567.89", padded with blanks
//
// An *internal* number is an optional "-", digits, and optionally "." and decimals. The currency symbol and
// the separators of a *shown* number are those of the current data instance.
//
//   #      a digit                         .      the decimal separator
//   ,      thousands separators            *      asterisks instead of the blanks in front
//   $  %   currency symbol, percent sign   $$ %%  the same at the left edge of the field
//   -      "-" for negative numbers        +      "+" or "-"
//   (      negative numbers in parentheses; ")" means the same
//   _x     the literal x                   blank  nothing
//
// "$", "%", "-" and "+" are shown in front of the number when they stand before the first "#", else after
// it. A mask has at most one point, one sign (by default a leading "-") and one currency or percent item.
// Literals are for showing only: one that is a digit, "-" or "(" changes the number that is read back.
//
// An output of a given width needs room for width + 1 characters; it may be the input's own buffer. Returns
// kBadParameter for a missing text or output.
#pragma once

#include "zqkrnl/base.h"

// ---- Masks

ZQ_API ResultCode MaskValidNumMaskF(const char16_t* mask);  // kBadParameter for an invalid or missing mask
// Returns the display size, which is the width of the longest number with its sign, or 0 for an invalid mask.
ZQ_API uint32_t MaskComputeNumMaxSizeU(const char16_t* mask);
ZQ_API ResultCode MaskGetAllSizeInfoF(const char16_t* mask, uint32_t* display_size, uint32_t* decimals);

// ---- Showing

// Shows a number, rounded half away from zero and aligned right. A number with a blank and nothing else in
// front gives back the place of the sign: its text has width - 1 characters. Without a mask, and for a blank
// mask or number, the number is only given the decimal separator and padded. Returns kBadParameter for an
// invalid mask, kValueTooShort for a width below its display size, kInvalidCharacter for a number that can't
// be read; kValueTruncated, and a blank output, for more integer digits than the mask has (the 0 of 0.5 is
// one) or more than 32 digits in all.
ZQ_API ResultCode MaskCnvNumToExtF(const char16_t* number, char16_t* shown, const char16_t* mask,
                                   uint32_t width);

// ---- Reading. Digits for which the width has no room are left out. A second decimal separator gives
// kInvalidCharacter.

// Reads a shown number: digits, the decimal separator, and "-" or "(" anywhere as the sign. It skips all
// else. The number loses the zeros that end its decimals and is padded. With `point` the separator is "."
// instead of the locale's.
ZQ_API ResultCode MaskCnvNumToIntExF(const char16_t* shown, char16_t* number, uint32_t width, bool point);
ZQ_API ResultCode MaskCnvNumToIntF(const char16_t* shown, char16_t* number, uint32_t width);  // with `point`
// Reads a shown number by the locale's separator, but returns kInvalidCharacter, without output, for a
// character other than digits, separators, the currency symbol, blanks and ()%$.,+-
ZQ_API ResultCode MaskValidValueF(const char16_t* shown, char16_t* number, uint32_t width);
// Reads a shown number strictly: returns kInvalidCharacter without a digit, and for a character that does not
// belong. With a mask its own characters belong, separators, the currency symbol, blanks and ()%.,- too; the
// output is like that of MaskCnvNumToIntExF. Without one (null or blank) only "-" and blanks do, zeros stay
// and nothing is padded; `point` then lets "." count beside the locale's decimal separator.
ZQ_API ResultCode MaskExCnvNumToIntF(const char16_t* shown, char16_t* number, uint32_t width,
                                     const char16_t* mask, bool point);
