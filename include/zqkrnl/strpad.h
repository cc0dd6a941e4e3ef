// Blank-padded text and characters.
//
// A padded field of width w holds w characters, its value and then blanks; a terminator may follow. The
// logical length is the length without trailing blanks. Only U+0020 is a blank.
// The source stands before the destination. A missing text is reported as an internal error and changes
// nothing.
#pragma once

#include "zqkrnl/base.h"

// ---- Characters and case. They follow Unicode, whatever the locale.

ZQ_API bool StrIsDigitB(char16_t character);  // "0" to "9" only
ZQ_API bool StrIsLetterB(char16_t character);
ZQ_API char16_t StrUpperChrC(char16_t character);
ZQ_API char16_t StrLowerChrC(char16_t character);
ZQ_API void StrUpperStrV(char16_t* text);
ZQ_API void StrLowerStrV(char16_t* text);
// "jean-paul DUPONT" becomes "Jean-Paul Dupont".
ZQ_API void StrCnvToNameCaseV(char16_t* text);
// Makes an upper-cased copy of at most size - 1 characters. Returns 0, or -1 when it was cut.
ZQ_API int32_t StrNCopyToUpperF(const char16_t* source, char16_t* destination, uint32_t size);
// Does the same, and returns the destination.
ZQ_API char16_t* StrCnvToUpperPsz(const char16_t* source, char16_t* destination, uint32_t size);
// Replaces a character everywhere, and returns how many were replaced.
ZQ_API uint32_t StrReplaceAllChrU(char16_t* text, char16_t from, char16_t to);

// ---- Lengths and trimming, in place

ZQ_API uint32_t StrPadGetSizeU(const char16_t* text);  // logical length; 0 for a missing text
// Returns the logical length of a field that needs no terminator.
ZQ_API uint32_t StrPadFastGetSizeU(const char16_t* field, uint32_t width);
ZQ_API uint32_t StrTrimStrRightU(char16_t* text);  // returns the new length
ZQ_API uint32_t StrTrimToOneSpcU(char16_t* text);  // the same, but "   " becomes " "
ZQ_API void StrTrimStrV(char16_t* text);           // leading blanks, too
// Cuts every trailing CR and LF, and returns the new length.
ZQ_API uint32_t StrRemoveTrailingCrLfV(char16_t* text);

// ---- Copies. At most size - 1 characters are written, then the terminator.

ZQ_API int32_t StrNCopyF(const char16_t* source, char16_t* destination, uint32_t size);  // -1: cut
// These copy without trailing blanks; the U form returns the number of characters copied.
ZQ_API void StrNCopyRTrimV(const char16_t* source, char16_t* destination, uint32_t size);
ZQ_API uint32_t StrNCopyRTrimU(const char16_t* source, char16_t* destination, uint32_t size);
// Does the same without a limit, for a destination as large as the source.
ZQ_API uint32_t StrCopyRTrimV(const char16_t* source, char16_t* destination);
// Makes a padded field of width size - 1. Returns -1 when the source is empty, else 0, also when it was cut.
ZQ_API int32_t StrPadCopyStrF(const char16_t* source, char16_t* destination, uint32_t size);
// Does the same without the underscores among the first size - 1 characters of the source. An empty source
// leaves the destination alone.
ZQ_API int32_t StrPadCopyStrLessF(const char16_t* source, char16_t* destination, uint32_t size);
// Compares two texts. Returns 0 when they are equal but for trailing blanks, -1 when the logical lengths
// differ, else the sign of the first difference.
ZQ_API int32_t StrCmpStrRTrimF(const char16_t* a, const char16_t* b);
// Appends to the text in a destination of the given size. Returns true when something did not fit.
ZQ_API bool StrConcatToStrB(const char16_t* source, char16_t* destination, uint32_t size);

// ---- Editing inside a padded field, whose width stays. The buffer must hold `length` characters.

enum : uint32_t { kJustifyLeft = 1, kJustifyRight = 2, kJustifyCentre = 3 };

// Moves the text within the field's length up to its terminator.
ZQ_API void StrJustifyStrV(char16_t* field, uint32_t mode);
ZQ_API void StrPadRemoveOneChrV(char16_t* field, uint32_t length, uint32_t position);
ZQ_API void StrPadRemoveAllBlankV(char16_t* field, uint32_t length);  // "1 2  3  " becomes "123     "
// Inserts a character. The field's last one is lost.
ZQ_API void StrPadInsOneChrV(char16_t* field, uint32_t length, uint32_t position, char16_t character);
ZQ_API void StrPadBlankToEolV(char16_t* field, uint32_t length, uint32_t position);
// Does the same, writes a terminator at `length`, and returns the length.
ZQ_API uint32_t StrFillSubStrWithBlankV(char16_t* text, uint32_t length, uint32_t position);
// Makes a terminated text a padded field of width `length`; a longer one is cut.
ZQ_API void StrPadRightV(char16_t* text, uint32_t length);

// ---- Line ends

// Makes every CR and LF a blank, and returns the text.
ZQ_API char16_t* StrCnvStrCrLfToBlankPsz(char16_t* text);
// Gives a new kernel block with the text, trimmed, and an LF after every CR. Returns kNotFound, without a
// block, when there is no CR.
ZQ_API ResultCode StrCnvStrCrToCrLfF(const char16_t* text, char16_t** converted);

// ---- Byte texts between ANSI and EBCDIC (code page 037). The destination is as large as the source.

ZQ_API void StrCnvStrAnsiToEbcdicV(const char* source, char* destination);
ZQ_API void StrCnvStrEbcdicToAnsiV(const char* source, char* destination);
