// Texts with structure: arguments between separators, keywords outside quotes, patterns, wrapped lines.
//
// A quoted part reaches from a quote to the next one, or to the end of the text. Positions count from 0.
#pragma once

#include "zqkrnl/base.h"

// ---- Arguments, separated outside double quotes

// Finds a character. Returns null when there is none. The double quote itself is found where it closes the
// first quoted part.
ZQ_API const char16_t* StrDquoteFindChrPsz(const char16_t* text, char16_t character);
ZQ_API int32_t StrDquoteFindSubStrPosI(const char16_t* text, const char16_t* separator);  // -1: none
// Returns the number of separators, which is one less than there are arguments.
ZQ_API uint32_t StrDquoteGetNbOfSubStrU(const char16_t* text, const char16_t* separator);
// Copies argument `number`, counted from 0, into a buffer with room for length + 1 characters. Returns -1
// when the text has fewer arguments.
ZQ_API int32_t StrDquoteExtractNArgF(const char16_t* text, const char16_t* separator, uint32_t number,
                                     char16_t* buffer, uint32_t length);
// Takes the position after an opening parenthesis, and returns the one after the parenthesis that closes
// it, or the length of the text when nothing does. Single-quoted parts are passed over.
ZQ_API uint32_t StrSQuoteFindMatchCloseParPosU(const char16_t* text, uint32_t position);

// ---- Keywords

enum : uint32_t {
  kKeywordIgnoreCase = 1,
  kSkipDoubleQuoted = 2,
  kSkipSingleQuoted = 4,
  kSkipParentheses = 8,
  kAfterWhiteSpace = 16,   // blank, tab, CR or LF; never true at the start of the text
  kBeforeWhiteSpace = 32,  // never true at its end
};

// Returns where the keyword begins or, with `want_end`, the place after it; null when it is absent.
ZQ_API const char16_t* StrFindKeywordPsz(const char16_t* text, uint32_t want_end, const char16_t* keyword,
                                         uint32_t flags);
// Does the same for the keyword that comes first in the text, of `count` that follow, each with its flags.
// `index` may be null; it receives the number of the keyword, or count - 1 when there is none.
ZQ_API const char16_t* StrFindFirstOfMultiKeywordPsz(const char16_t* text, uint32_t want_end, uint32_t count,
                                                     uint32_t* index, ...);

// ---- Words, patterns, lists

// Returns the next place of the pattern from the selection [from, to) on, forward or backward, without the
// selection itself; -1 when there is none. Whole words end at a blank, tab, comma, point or CR.
ZQ_API int32_t StrFindStringI(const char16_t* text, uint32_t from, uint32_t to, const char16_t* pattern,
                              uint32_t forward, uint32_t case_sensitive, uint32_t whole_word);
// Returns whether the whole text fits a pattern in which "*" stands for any characters, or none.
ZQ_API bool StrFindWildCharStringB(const char16_t* text, const char16_t* pattern);
// Splits a text into `count` parts. The array and its texts are one block, which the caller frees. With
// `doubled_is_literal` two separators in a row are one character of a part.
ZQ_API char16_t** StrSplitWithChrPpsz(const char16_t* text, char16_t separator, uint32_t doubled_is_literal,
                                      uint32_t* count);

// ---- Text in a rectangle of `width` characters, broken at blanks where there are some

// Returns the number of lines. `size` gets the size that the formatted text needs.
ZQ_API uint32_t StrGetTxtRectHeightU(const char16_t* text, uint32_t width, uint32_t* size);
// Writes the lines with a CR between them.
ZQ_API void StrFormatTxtRectV(const char16_t* text, char16_t* destination, uint32_t width, uint32_t size);
