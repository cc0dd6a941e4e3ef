// Actions: the named, numbered commands of a program.
#pragma once

#include "zqkrnl/base.h"

struct _ActionS;

// The first effective action of the bank with that command id, or null. The kernel's own are in bank 0.
ZQ_API _ActionS* ActFindActionByIdH(uint32_t bank, uint32_t id);
ZQ_API const char16_t* ActGetToolTipTextPsz(const _ActionS* action);  // the action's own text; null for none

enum _ActionCatE : uint32_t { kActCategoryCommit = 7 };
ZQ_API void ActCatEnableAllActionV(uint32_t category);
