// The standard actions of a program.
#pragma once

#include "zqkrnl/base.h"

struct _FldS;

enum _StdActionE : uint32_t {
  kActInsertRecord = 401,
  kActUpdateRecord = 402,
  kActDeleteRecord = 403,
  kActDirectSearch = 503,
  kActFirstMacro = 31000,
};

// Before a changed record is left: 0 go on, kAlreadyShown stay. The field may be null.
ZQ_API ResultCode PrgChkBeforeCardChgF(_FldS* field);
