// Modules of an application: the owners of fields and groups. A bad handle answers null.
#pragma once

#include "zqkrnl/list.h"

struct _ModuleS;

enum _ModListKindE : uint32_t { kModuleFields = 3, kModuleTypeNames = 6 };

// An empty module, which belongs to the data instance. `changed` and `memory` may be null, `unique_id` 0.
ZQ_API _ModuleS* ModCreateModuleH(const char16_t* system, const char16_t* section, const char16_t* name,
                                  uint32_t type, const _DatePacketS* changed, uint32_t unique_id,
                                  void* memory);
ZQ_API _ModuleS* ModFindPrivateModuleH();  // the module of what is made at run time
ZQ_API const char16_t* ModGetSysNamePsz(_ModuleS* module);
ZQ_API const char16_t* ModGetNamePsz(_ModuleS* module);
ZQ_API _ListHeaderS* ModGetListHeaderPt(_ModuleS* module, uint32_t kind);
