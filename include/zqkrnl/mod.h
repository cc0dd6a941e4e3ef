// Modules of an application: the owners of fields and groups. A bad handle answers null.
#pragma once

#include "zqkrnl/list.h"

struct _ModuleS;

enum _ModListKindE : uint32_t { kModuleFields = 3, kModuleTypeNames = 6 };

ZQ_API _ModuleS* ModFindPrivateModuleH();  // the module of what is made at run time
ZQ_API const char16_t* ModGetSysNamePsz(_ModuleS* module);
ZQ_API const char16_t* ModGetNamePsz(_ModuleS* module);
ZQ_API _ListHeaderS* ModGetListHeaderPt(_ModuleS* module, uint32_t kind);
