// Fields of a module.
#pragma once

#include "zqkrnl/base.h"

struct _FldS;

ZQ_API ResultCode FldGetNameF(_FldS* field, const char16_t** name);  // 44 for a bad handle
ZQ_API ResultCode FldGetGrpNameF(_FldS* field, const char16_t** name);
