// What the standard reports share with the printing of single rows.
#pragma once

#include <string>
#include <vector>

#include "fields/definitions/field.h"

namespace printing {

// The least number of lines of a page for a report that is no form.
inline constexpr uint32_t kLeastLines = 6;

// Returns the fields that are printed. Handlers run meanwhile, and may delete some.
std::vector<FieldRef> VisibleFields(const char16_t* group);

struct GroupLayout {
  uint32_t kind = 0;  // kPrtColumnLayout, kPrtFormLayout, or kNotFound for an unknown group
  uint32_t columns = 0, lines = 0;
};
// Returns the layout of a group's rows. For columns, it gives the fields their places.
GroupLayout LayOut(const char16_t* group);

inline constexpr uint32_t kMostInRow = 256;
// Returns a field's value as it may be seen: a password is blanks.
std::u16string PrintedValue(_FldS& field, uint32_t most = kMostInRow);

}  // namespace printing
