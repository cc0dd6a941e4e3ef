// Loading a program's definitions, and the dates that tell when they have changed.
#pragma once

#include "zqkrnl/base.h"

struct _DbConnectS;

ZQ_API ResultCode PrgReadPrgLastModifDateF(const char16_t* system, const char16_t* program, bool show_errors,
                                           _DatePacketS* date);

// Whether the user may run that program: 1 yes, 0 no, -1 when it cannot be told. Null: the running one.
ZQ_API int32_t PrgChkExecRightF(uint32_t access_category, const char16_t* system, const char16_t* program);
// Renews the date of programs and of their own modules: of all without names, of those whose section is LIKE
// the path without a program, else of that one. Then with `sections_too` the section's date, and with both
// flags or without that one the system's. Null connection: the repository's; null date: now. kSqlParseError
// without a cursor, and for names that select nothing.
ZQ_API ResultCode PrgChgPrgLastModifDateExF(_DbConnectS* connection, const char16_t* system,
                                            const char16_t* section, const char16_t* program, bool system_too,
                                            bool sections_too, const _DatePacketS* date);

// ---- The progress window

ZQ_API void PrgSetPMonitorRangeV(uint32_t steps);
// Advances the bar and, unless `step` is -1, shows text 2002 + step with the two names. kAlreadyShown once
// the user has cancelled.
ZQ_API ResultCode PrgUpdatePMonitorF(int32_t step, const char16_t* first, const char16_t* second);
