// How a database holds the values of each field type. fields/definitions/field_types.h tells what else
// differs between the types.
#pragma once

#include "zqkrnl/fldtypes.h"

namespace siblings {

inline constexpr uint32_t kLastFieldType = kFldDateTime;

enum class ValueClass : uint8_t { kNumber = 1, kMoment = 2, kText = 3 };  // as DbTypeClassU tells it

constexpr ValueClass ClassOf(uint32_t type) {
  switch (type) {
    case kFldNumber:
    case kFldDecimal:
    case kFldPercentage:
    case kFldDecimalPercentage:
    case kFldCurrency:
    case kFldNumericChoice:
    case kFldLogical:
    case kFldNumericMultipleChoice:
      return ValueClass::kNumber;
    case kFldDate:
    case kFldTime:
    case kFldDateTime:
      return ValueClass::kMoment;
    default:
      return ValueClass::kText;
  }
}

}  // namespace siblings
