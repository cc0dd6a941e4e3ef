// What the standard reports share with the printing of single rows.
#pragma once

#include <string>
#include <vector>

#include "fields/definitions/field.h"

namespace printing {

// Handlers run while a row is printed, and may delete fields.
std::vector<FieldRef> VisibleFields(const char16_t* group);

// As it may be seen: a password is blanks.
std::u16string PrintedValue(_FldS& field);

}  // namespace printing
