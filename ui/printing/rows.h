// What the standard reports share with the printing of single rows.
#pragma once

#include <string>
#include <vector>

#include "fields/definitions/field.h"

namespace printing {

inline constexpr uint32_t kLeastLines = 6;  // of the page of a report that is no form

// Handlers run while a row is printed, and may delete fields.
std::vector<FieldRef> VisibleFields(const char16_t* group);

struct GroupLayout {
  uint32_t kind = 0;  // kPrtColumnLayout, kPrtFormLayout, or kNotFound for an unknown group
  uint32_t columns = 0, lines = 0;
};
// For columns, the fields are given their places.
GroupLayout LayOut(const char16_t* group);

// As it may be seen: a password is blanks.
inline constexpr uint32_t kMostInRow = 256;
std::u16string PrintedValue(_FldS& field, uint32_t most = kMostInRow);

}  // namespace printing
