// A field's value as it is written into the condition of a simple selection.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

struct _FldS;

namespace macros {

// Returns how long a literal of the field may get, without its quotes.
uint32_t LiteralSize(const _FldS& field);

// Returns the field's present value as a literal, or none for a value that could be read as more than a
// value.
std::optional<std::u16string> LiteralOf(const _FldS& field);
// Returns the end of the span that the value stands for (search.h); empty when it has no end.
std::u16string LiteralOfEnd(const _FldS& field);

}  // namespace macros
