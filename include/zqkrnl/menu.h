// Menus of the application.
#pragma once

#include "zqkrnl/base.h"

ZQ_API void MenuSetCurLangV(uint32_t language);  // of the menus that are built from now on
// Fires the action whose accelerator is that short key, at once with `send`. kNotFound when there is none.
ZQ_API ResultCode MenuProcessAccKeyF(uint32_t key, bool send);
