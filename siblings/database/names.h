// The names of tables and columns in statements.
#pragma once

#include <string>
#include <string_view>

namespace siblings {

// For a statement that the kernel makes: a word of SQL gets its quotes, ORDER becomes "ORDER". Anything else
// stays as it is written, also a name that has its quotes or its schema. Blanks behind it go.
std::u16string SqlName(std::u16string_view name);

// As the engine knows it.
std::u16string NameWithoutQuotes(std::u16string_view name);
std::u16string NameWithoutSchema(std::u16string_view name);  // nor quotes: of main."Part" it is Part
std::u16string QuotedName(std::u16string_view name);         // whatever it holds; it may have its quotes

}  // namespace siblings
