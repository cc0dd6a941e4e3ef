// Numbers and counters in text. "." is the decimal point and "-" the sign, whatever the user's locale.
// A missing text is reported as an internal error and changes nothing.
#pragma once

#include "zqkrnl/base.h"

// ---- Numbers to text and back

// These write the last `width` digits, with zeros in front: (42, 5) gives "00042". At most 9 decimal digits.
ZQ_API void StrCnvNumToHexaZeroLPadV(uint32_t value, uint32_t width, char16_t* output);
ZQ_API void StrCnvNumToStrZeroLPadV(uint32_t value, uint32_t width, char16_t* output);

// Writes a plain decimal text, rounded half up to `decimals` places, without trailing zeros; at most `length`
// characters and the terminator are written. With `significant` 17 significant digits take the place of
// `decimals`. A value that is no number gives an empty text.
ZQ_API void StrCnvDblToAsciiV(double value, char16_t* output, uint32_t decimals, uint32_t length,
                              bool significant);
// Reads a number. Leading white space is skipped, and reading stops at the first character that does not fit.
ZQ_API double StrCnvAsciiToDblD(const char16_t* text);

// ---- Number texts

// Returns whether the text holds digits after an optional "-", and then blanks only. An empty text is an
// integer, too.
ZQ_API bool StrIsIntegerB(const char16_t* text);
// "12.500" becomes "12.5", "12.000" becomes "12", "1.50 kg" becomes "1.5".
ZQ_API void StrShaveTrailingZeroV(char16_t* text);
// Does the same, removes the blanks around the number, and puts a digit before the point: " .500" becomes
// "0.5". The buffer holds size + 1 characters.
ZQ_API void StrNormalizeNumV(char16_t* text, uint32_t size);

// ---- Counters: the next or the previous code of a series. Other characters and the length stay, a last
// carry is lost: "A0099" becomes "A0100", "999" becomes "000".

ZQ_API void StrIncDigitValV(char16_t* text);
ZQ_API void StrDecAllDigitsV(char16_t* text);
ZQ_API void StrIncLetterValV(char16_t* text);  // letters that are stepped become capitals
ZQ_API void StrDecAllLettersV(char16_t* text);
ZQ_API void StrIncAlphaValV(char16_t* text);  // "9" comes before "A"
ZQ_API void StrDecAllLettersDigitsV(char16_t* text);
