// A field's value as it is written into the condition of a simple selection.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

struct _FldS;

namespace macros {

// What a condition must reckon with for a value of the field, without quotes.
uint32_t LiteralSize(const _FldS& field);

// Of both forms of the value as they are now. None for a value that could be read as more than a value.
std::optional<std::u16string> LiteralOf(const _FldS& field);
// Where the span ends that the value stands for (search.h). Empty when it has no end.
std::u16string LiteralOfEnd(const _FldS& field);

}  // namespace macros
