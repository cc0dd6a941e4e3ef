// The right to run a program, and what the entries of the chain menu do beside PrgChainPrgF.
#pragma once

#include "zqkrnl/prot.h"

// Loads the rights that the user who has logged in has to a program. A program is found by any spelling of
// its name, but rights only by the stored one, so that is used: else a user could run what is forbidden by
// typing "orders".
ResultCode LoadUserProfile(const char16_t* system, const char16_t* program, _ProfileS** profile);

// Puts another menu in the chain menu's place. `target` is "~SYSTEM,MENU"; returns what PrgChainPrgF returns.
ResultCode ChainToMenu(const char16_t* target, uint32_t access_category);
