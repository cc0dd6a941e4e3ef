// Reads what a numeric mask has written. The readers of masknum.h would take its literals for digits, points
// and signs.
#pragma once

#include <string>

// Returns the number in db form, with the zeros that end its decimals. The result is empty unless the mask
// has literals, and writes just this text for the number, but for the blanks around it.
std::u16string ReadWrittenNumber(std::u16string_view shown, const char16_t* mask);
