// The right to run a program, and what the entries of the chain menu do beside PrgChainPrgF.
#pragma once

#include "zqkrnl/prot.h"

// For whoever has logged in. A program is found by any spelling of its name, and rights only by the stored
// one: it is asked for by that, or a user could run what is forbidden by typing "orders".
ResultCode LoadUserProfile(const char16_t* system, const char16_t* program, _ProfileS** profile);

// Puts another menu in the chain menu's place. `target` is "~SYSTEM,MENU"; answers as PrgChainPrgF.
ResultCode ChainToMenu(const char16_t* target, uint32_t access_category);
