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

struct _FVSqlS;
class KXGrp;

ZQ_API KXGrp* FldGetGrpH(_FldS* field);     // null for a bad handle
ZQ_API uint32_t FldGetTypeU(_FldS* field);  // 0 for a bad handle
// The field's own text, null when it has none.
ZQ_API ResultCode FldGetChoiceListF(_FldS* field, const char16_t** list);
// The field keeps a copy; null removes its list.
ZQ_API ResultCode FldChgChoiceListF(_FldS* field, const char16_t* list);
// Binds the statement's input variables to fields of the named groups; answers the number of failures.
ZQ_API uint32_t FldBindFVSqlVarOldWayU(_FVSqlS* statement, const char16_t* groups, uint32_t search_mode,
                                       uint32_t show_messages);
