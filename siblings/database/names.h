// The names of tables and columns in statements.
#pragma once

#include <string>
#include <string_view>

namespace siblings {

// Returns the name as it stands in a statement that the kernel makes: a word of SQL gets its quotes, ORDER
// becomes "ORDER". Any other name stays as it is written, also one that has its quotes or its schema. Blanks
// at its end are cut.
std::u16string SqlName(std::u16string_view name);

// Returns the name as the engine knows it.
std::u16string NameWithoutQuotes(std::u16string_view name);
std::u16string NameWithoutSchema(std::u16string_view name);  // also without quotes: main."Part" gives Part
std::u16string QuotedName(std::u16string_view name);         // whatever it holds; it may have quotes already

}  // namespace siblings
