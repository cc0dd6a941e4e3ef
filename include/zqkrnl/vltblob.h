// Repository blobs: the pictures and other data that modules define under a name.
#pragma once

#include "zqkrnl/list.h"

struct _BufFileS;
struct _ModuleS;
struct _VltBlobS;

ZQ_API ResultCode VltBlobDelBlobF(_VltBlobS* blob);  // with its data

// ---- For the loader of modules

ZQ_API void VltBlobInitModListV(_ListHeaderS* list);
// Null names stand for the module's own. Bit 0 of `flags` is the bank.
ZQ_API ResultCode VltBlobModLoadAllFromVltF(_ModuleS* module, const char16_t* system,
                                            const char16_t* module_name, uint32_t language, uint32_t flags);
// Bank 0 in a local file, round its compression.
ZQ_API ResultCode VltBlobModSaveToUVltF(_ModuleS* module, _BufFileS* file);
ZQ_API ResultCode VltBlobModLoadFromUVltF(_ModuleS* module, _BufFileS* file);
