// Texts of a fixed size: cut, trimmed or padded with blanks. Whatever cuts a text to the size of a buffer
// does it by CopyCut.
#pragma once

#include <algorithm>
#include <string_view>

#include "platform/text.h"
#include "zqkrnl/base.h"

inline constexpr char16_t kBlank = u' ';

// Returns whether the character may stand between the words of a statement.
inline bool IsWhiteSpace(char16_t c) { return c == kBlank || c == u'\t' || c == u'\r' || c == u'\n'; }

using platform::TextOrEmpty;
using platform::TrimLeft;
using platform::TrimmedLength;
using platform::TrimRight;

// Writes blanks up to `end`. Nothing happens when that does not come after the start.
void FillWithBlanks(char16_t* from, char16_t* end);

// Views a text that callers give with its length, or with kToTerminator.
inline std::u16string_view ViewOf(const char16_t* text, uint32_t length) {
  return length == kToTerminator ? TextOrEmpty(text) : std::u16string_view(text, length);
}

using platform::CopyCut;

// Gives each letter of the text the case of the pattern's character at the same position, as far as the
// pattern goes.
void StrApplyCasePatternV(char16_t* text, const char16_t* pattern);
