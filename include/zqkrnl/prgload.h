// Loading a program's definitions, and the dates that tell when they have changed.
#pragma once

#include "zqkrnl/base.h"

ZQ_API ResultCode PrgReadPrgLastModifDateF(const char16_t* system, const char16_t* program, bool show_errors,
                                           _DatePacketS* date);
