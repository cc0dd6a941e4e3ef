// Group instances: the lines of values of a field group. The current line of a group's active instance lies
// in the fields themselves.
#pragma once

#include "zqkrnl/fldtypes.h"
#include "zqkrnl/list.h"

struct _CardGrpS;

enum _GrpInstTypeE : uint32_t { kVerticalInstance = 1, kHorizontalInstance = 2 };

ZQ_API uint32_t GinstGetTypeU(_GrpInstS* instance);       // 0 for a bad handle
ZQ_API _CardGrpS* GinstGetCardGrpH(_GrpInstS* instance);  // null outside a card
ZQ_API void GinstInitGrpInstListV(_ListHeaderS* list);
ZQ_API _FldInstS* GinstFindFldInstH(_GrpInstS* instance, _FldS* field);
// Makes it the active instance of its group. 12 for a bad handle.
ZQ_API ResultCode GinstExSelGInstF(_GrpInstS* instance, bool with_children, uint32_t option);

// Tells that a value of the current line has changed. Null instance: the active one of the field's group.
ZQ_API void GinstTriggerLineChangedV(_GrpInstS* instance, _FldS* field);
// Such notices are held back between the two, which nest. -1 for a bad handle.
ZQ_API int32_t GinstFreezeLineEventI(_GrpInstS* instance, uint32_t level);
ZQ_API int32_t GinstUnfreezeLineEventI(_GrpInstS* instance, uint32_t level, bool deliver);
