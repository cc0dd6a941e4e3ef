// Atoms: named texts of the application.
#pragma once

#include "zqkrnl/base.h"

enum _AtomTypeE : uint32_t { kAtomSqlCommand = 1, kAtomMessage = 2, kAtomGlobalText = 3 };

struct _ModuleS;

// The text is copied. Bit 0 of `flags` is the bank. 31 when there is such an atom, 12 for a missing text.
ZQ_API ResultCode AtomAddAtomF(_ModuleS* module, const char16_t* name, uint32_t flags, const char16_t* text,
                               uint32_t type, uint32_t language);

// The text stays owned by the atom. 30 when there is none of that name, bank and type, 12 for a type above 5.
ZQ_API ResultCode AtomGetTxtF(const char16_t* name, uint32_t bank, const char16_t** text, uint32_t type);
ZQ_API ResultCode AtomGetSqlCmdF(const char16_t* name, const char16_t** text);
ZQ_API ResultCode AtomGetGTxtF(const char16_t* name, const char16_t** text);
