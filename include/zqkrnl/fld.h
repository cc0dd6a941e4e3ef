// Fields of a module.
#pragma once

#include "zqkrnl/base.h"

struct _FldS;

enum _FldTypeE : uint32_t {
  kFldNumber = 1,
  kFldDecimal = 2,
  kFldPercentage = 3,
  kFldDecimalPercentage = 4,
  kFldCurrency = 5,
  kFldDate = 6,
  kFldTime = 7,
  kFldNumericChoice = 8,
  kFldAlphanumeric = 9,
  kFldUpperAlphanumeric = 10,
  kFldAlphanumericChoice = 11,
  kFldText12 = 12,
  kFldFormattedString = 13,
  kFldLogical = 14,
  kFldText15 = 15,
  kFldRaw = 16,
  kFldMultipleChoice = 17,
  kFldHexadecimal = 18,
  kFldNumericMultipleChoice = 19,
  kFldMemo = 20,
  kFldDateTime = 21,
};

ZQ_API ResultCode FldGetNameF(_FldS* field, const char16_t** name);  // 44 for a bad handle
ZQ_API ResultCode FldGetGrpNameF(_FldS* field, const char16_t** name);
