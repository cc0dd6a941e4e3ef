// Field instances: a field inside one group instance, which need not be the active one.
//
// Every group instance owns an array with one entry for each field that its group had when the instance was
// made; the entries are the handles of these functions. One that is null, foreign or freed returns kBadHandle
// or null, and so does one whose field has been deleted wherever the field is needed. Lines count as in
// fldspt.h.
#pragma once

#include "zqkrnl/fldtypes.h"
#include "zqkrnl/wrp.h"

struct _FldInstArrayS;

// ---- The array, for whoever makes a group instance. Its memory is the caller's, aligned for pointers.

ZQ_API uint32_t FldInstComputeArraySizeU(KXGrp* group);  // bytes, with room for one entry at least
// Fills the array. The instance must know its group already, whose fields have not changed since the size was
// computed.
ZQ_API void FldInstInitArrayV(_GrpInstS* instance, _FldInstArrayS* array);
ZQ_API ResultCode FldInstFreeArrayF(_FldInstArrayS* array);  // detaches the wrappers; its handles are dead

ZQ_API _FldInstS* FldInstGetNFldInstH(_FldInstArrayS* array, uint32_t index);  // from 0, in the fields' order
ZQ_API _FldInstS* FldInstFindFldInstH(_FldInstArrayS* array, _FldS* field);    // null for one added later

// ---- An entry

ZQ_API bool FldInstIsHndValidB(const void* entry);
ZQ_API _FldS* FldInstGetFldH(_FldInstS* entry);
ZQ_API _GrpInstS* FldInstGetGInstH(_FldInstS* entry);

// These serve the objects that stand for entries in scripts and automation (wrp.h).
ZQ_API void FldInstRegisterWrapperV(uint32_t kind, WrapperCreateFunc create, WrapperFunc detach,
                                    WrapperFunc add_reference, WrapperFunc release);
ZQ_API void* FldInstGetWrapperObjP(_FldInstS* entry, uint32_t kind);

// Fills the object of a field's event and returns its entry: that in `instance`, else with `use_active` that
// in the active instance of the field's group, else null. Without a field both members are null.
ZQ_API _FldInstS* FldInstFillStructV(_FldEventInfoS* pair, _GrpInstS* instance, _FldS* field,
                                     bool use_active);

// ---- Its values. The active instance and the current lines stay as they were.

// Gives a value as FldSptGetPrgValueF does.
ZQ_API ResultCode FldInstGetValueF(_FldInstS* entry, uint32_t line, bool raw, char16_t* buffer, uint32_t size,
                                   char16_t** value, bool* caller_frees);
// Sets a value as FldSptSetPrgValueF does with kReasonCaller, but returns kBadParameter for a horizontal
// instance without lines.
ZQ_API ResultCode FldInstSetValueF(_FldInstS* entry, uint32_t line, const char16_t* value, bool changed,
                                   bool raw);
ZQ_API bool FldInstIsValNullB(_FldInstS* entry, uint32_t line);  // also when there is no such value
// Copies a value as FldCopyFldToFldF does. The line of a vertical instance is 0 here, never 1. Returns
// kBadParameter for a line that does not exist. When a line can't be selected or read, that is an internal
// error, its code is returned, and nothing is copied.
ZQ_API ResultCode FldInstCopyValueF(_FldInstS* source, uint32_t source_line, _FldInstS* destination,
                                    uint32_t destination_line, uint32_t options);
