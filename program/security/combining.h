// What comes out when two values of one entry meet.
#pragma once

#include <string>

#include "program/security/lists.h"

namespace security {

// Combines `value` with `other` by the entry's type and rule. For a type or rule that does not exist, which
// is reported, `value` stays.
void Combine(const Entry& entry, std::u16string& value, const std::u16string& other);

}  // namespace security
