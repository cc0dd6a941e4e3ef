// What the entries of the chain menu do beside PrgChainPrgF.
#pragma once

#include "zqkrnl/base.h"

// Puts another menu in the chain menu's place. `target` is "~SYSTEM,MENU"; answers as PrgChainPrgF.
ResultCode ChainToMenu(const char16_t* target, uint32_t access_category);
