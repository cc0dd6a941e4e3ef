// Group instances: the lines of values of a field group. The current line of a group's active instance lies
// in the fields themselves.
#pragma once

#include "zqkrnl/fldtypes.h"
#include "zqkrnl/list.h"

struct _CardGrpS;

enum _GrpInstTypeE : uint32_t { kVerticalInstance = 1, kHorizontalInstance = 2 };

ZQ_API uint32_t GinstGetTypeU(_GrpInstS* instance);       // 0 for a bad handle
ZQ_API _CardGrpS* GinstGetCardGrpH(_GrpInstS* instance);  // null outside a card
ZQ_API KXGrp* GinstGetGrpH(_GrpInstS* instance);
ZQ_API _GrpInstS* GinstGetNextGInstH(_GrpInstS* instance);           // of its group
ZQ_API _GrpInstS* GinstGetActiveGInstOfGInstH(_GrpInstS* instance);  // likewise
ZQ_API void GinstInitGrpInstListV(_ListHeaderS* list);
ZQ_API _FldInstS* GinstFindFldInstH(_GrpInstS* instance, _FldS* field);
// Makes it the active instance of its group. 12 for a bad handle.
ZQ_API ResultCode GinstExSelGInstF(_GrpInstS* instance, bool with_children, uint32_t option);

// ---- Lines, from 1

ZQ_API uint32_t GinstGetNbOfLineU(_GrpInstS* instance);  // 0 for a vertical one
ZQ_API uint32_t GinstGetCurLineU(_GrpInstS* instance);   // 1 for a vertical one, 0 without lines
inline constexpr uint32_t kSelectQuietly = 2;  // the line that is left is converted without messages
ZQ_API ResultCode GinstExSelLineF(_GrpInstS* instance, uint32_t line, uint32_t options, uint32_t events);
// A stack of 32 current lines. Both answer 79 at its ends and 12 for a vertical instance.
ZQ_API ResultCode GinstSaveLinePosF(_GrpInstS* instance);
ZQ_API ResultCode GinstRestoreLinePosF(_GrpInstS* instance, bool with_children);
// Screen forms of a line (0 in a vertical instance), which is not selected for that. `states` may be null.
ZQ_API ResultCode GinstLoadFldValF(_GrpInstS* instance, _FldS* field, uint32_t line, char16_t* value);
ZQ_API ResultCode GinstExLoadFldValF(_GrpInstS* instance, uint32_t line, uint32_t count, _FldS* const* fields,
                                     char16_t* const* values, uint32_t* states);

// ---- Notices

inline constexpr uint32_t kViewAnswerValidated = 2;  // the field that failed; whether it was made visible
// Calls the instance's views up to the first that answers anything but 0.
ZQ_API ResultCode GinstNotifyViewSinksF(_GrpInstS* instance, uint32_t notice, void* object,
                                        uint64_t argument);

// Tells that a value of the current line has changed. Null instance: the active one of the field's group.
ZQ_API void GinstTriggerLineChangedV(_GrpInstS* instance, _FldS* field);
// Such notices are held back between the two, which nest. -1 for a bad handle.
ZQ_API int32_t GinstFreezeLineEventI(_GrpInstS* instance, uint32_t level);
ZQ_API int32_t GinstUnfreezeLineEventI(_GrpInstS* instance, uint32_t level, bool deliver);
