// How the statement of a macro-command in SQL is put together.
#pragma once

#include <optional>
#include <string>

#include "zqkrnl/macrosql.h"

namespace macros {

// Returns the fixed start of the statement for a type of macro-command. Returns nothing for a selection when
// the program has no SELECT for its selection buffer, and, after an internal error, for an unknown type.
std::optional<std::u16string> PrefixOf(uint32_t type, const std::u16string& table);
// Puts the typed text after the prefix. A typed WHERE narrows a selection that has one already.
std::u16string StatementOf(uint32_t type, const std::u16string& prefix, std::u16string_view text);

}  // namespace macros
