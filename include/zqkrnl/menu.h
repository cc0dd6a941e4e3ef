// Menus of the application.
#pragma once

#include "zqkrnl/base.h"

ZQ_API void MenuSetCurLangV(uint32_t language);  // of the menus that are built from now on
