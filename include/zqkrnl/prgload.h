// Loading a program's definitions, and the dates that tell when they have changed.
#pragma once

#include "zqkrnl/base.h"

ZQ_API ResultCode PrgReadPrgLastModifDateF(const char16_t* system, const char16_t* program, bool show_errors,
                                           _DatePacketS* date);

// Whether the user may run that program: 1 yes, 0 no, -1 when it cannot be told. Null: the running one.
ZQ_API int32_t PrgChkExecRightF(uint32_t access_category, const char16_t* system, const char16_t* program);
