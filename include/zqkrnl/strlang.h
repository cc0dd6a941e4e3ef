// Comparing texts in the order that the program has chosen, and replacing words from a list.
//
// Texts are given with their length, or kToTerminator. Comparisons return -1, 0 or 1.
#pragma once

#include "zqkrnl/base.h"

// What `flags` of the comparisons hold: a method, and a bit.
enum : uint32_t {
  kCompareMethodMask = 3,
  kCompareByDefault = 0,  // as the program says
  kCompareByCode = 1,
  kCompareByLanguage = 2,    // in the program's language order
  kCompareIgnoreCase = 128,  // counts in code order only
};

enum _SortOrderE : uint32_t {
  kSortDescending = 1,
  kSortIgnoreCase = 2,
  kSortByCode = 4,      // wins over the next one
  kSortByLanguage = 8,  // neither: the program's default sort method
};

// Compares in code order: by the bytes as they are stored, low byte first, so U+0100 comes before "A".
ZQ_API int32_t StrLangAsciiCompareStrI(const char16_t* a, uint32_t a_length, const char16_t* b,
                                       uint32_t b_length, uint32_t ignore_case);
// Compares in the French order of the standard CSA Z243.4.1. With `equivalence` accents, case and punctuation
// do not count.
ZQ_API int32_t StrLangCSAz243_4_1_CompareStrI(const char16_t* a, uint32_t a_length, const char16_t* b,
                                              uint32_t b_length, uint32_t equivalence);

// These compare under a sort method.
ZQ_API int32_t StrLangCmpStrI(const char16_t* a, uint32_t a_length, const char16_t* b, uint32_t b_length,
                              uint32_t flags);
ZQ_API int32_t StrLangCmpStrUsingSortOrderI(const char16_t* a, uint32_t a_length, const char16_t* b,
                                            uint32_t b_length, uint32_t sort_order);
// Returns whether one text is found when the other is looked for, under a find method.
ZQ_API bool StrLangIsStrEqvB(const char16_t* a, uint32_t a_length, const char16_t* b, uint32_t b_length,
                             uint32_t flags);

// Writes the source with each word of the list `from` replaced by the word of the same place in `to`. Case is
// ignored, the first fitting word of the list wins, and a capital in the source makes the new word begin with
// one. Returns kDestinationFull when the destination is full (it then holds what fitted), kBadParameter for
// an empty word in `from`.
ZQ_API ResultCode StrReplaceFromListF(const char16_t* source, char16_t* destination, uint32_t size,
                                      const char16_t* const* from, const char16_t* const* to, uint32_t count);
// Writes the same into a new kernel block, which the caller frees. Returns null for an empty word in `from`.
// Without memory it throws like a StringBuilder.
ZQ_API char16_t* StrReplaceFromListPsz(const char16_t* source, const char16_t* const* from,
                                       const char16_t* const* to, uint32_t count);
