// Macro-commands: searches and statements that users add to the menus.
#pragma once

#include "zqkrnl/base.h"

struct _BufFileS;

ZQ_API uint32_t MacroGetNbOfUnsavedMacroU();
ZQ_API ResultCode MacroReadAllFromVltF(const char16_t* system, const char16_t* program);
ZQ_API ResultCode MacroReadAllFromFileF(_BufFileS* file);
ZQ_API ResultCode MacroWriteAllToFileF(_BufFileS* file);
