// Persistence: the saved states of tools and controls.
#pragma once

#include "zqkrnl/base.h"

struct _BufFileS;
struct _PersItemS;

enum _PersCatE : uint32_t { kPersForms = 1 };

// From `start` itself on, or from the first item. Without user data any will do.
ZQ_API _PersItemS* PersFindPersistenceH(_PersItemS* start, uint32_t type, const void* tag, uint32_t tag_size,
                                        const void* user_data, uint32_t user_data_size);
ZQ_API _PersItemS* PersFindNextPersistenceH(_PersItemS* item);  // null gives the first
ZQ_API ResultCode PersDelPersistenceF(_PersItemS* item);

ZQ_API ResultCode PersGetCatF(_PersItemS* item, uint32_t* category);
ZQ_API ResultCode PersGetTypeF(_PersItemS* item, uint32_t* type);
ZQ_API ResultCode PersGetTagF(_PersItemS* item, const void** tag, uint32_t* size);  // stays the item's

// A section of a local file, round its compression.
ZQ_API ResultCode PersSaveCatToUVltF(_BufFileS* file, uint32_t category, const void* user_data,
                                     uint32_t user_data_size);
ZQ_API ResultCode PersLoadCatFromUVltF(_BufFileS* file, uint32_t category);

// Without a group: all of the module.
ZQ_API ResultCode PersLoadFormPersistenceFromVltF(const char16_t* system, const char16_t* module,
                                                  const char16_t* group, uint32_t language,
                                                  const char16_t* key_group);

ZQ_API ResultCode PersLoadToolFormatFromVltF(const char16_t* system, const char16_t* program,
                                             uint32_t language, int32_t category, int32_t level,
                                             const char16_t* name);
