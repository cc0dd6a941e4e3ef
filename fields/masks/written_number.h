// What a numeric mask has written. The readers of masknum.h take its literals for digits, points and signs.
#pragma once

#include <string>

// The number in db form, not shaved. Empty unless the mask has literals and writes just that text for it, but
// for the blanks around.
std::u16string ReadWrittenNumber(std::u16string_view shown, const char16_t* mask);
