// How the statement of a macro-command in SQL is put together.
#pragma once

#include <optional>
#include <string>

#include "zqkrnl/macrosql.h"

namespace macros {

// Returns the fixed start of the statement for a type. There is none without a selection, and, after an
// internal error, for a type that has none.
std::optional<std::u16string> PrefixOf(uint32_t type, const std::u16string& table);
// Puts the typed text after the prefix. A typed WHERE narrows a selection that has one already.
std::u16string StatementOf(uint32_t type, const std::u16string& prefix, std::u16string_view text);

}  // namespace macros
