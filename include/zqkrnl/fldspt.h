// Fields as scripts and automation hosts use them. These services find the form that shows a field by
// themselves, reach any line of any group instance, and speak program form (fldtypes.h).
//
// A null `instance` is the active one of the field's group; where there is none, the field's own value is
// meant. Lines count from 1, and 0 is the current one: the field's own value while there is none. A vertical
// instance has the one line 1.
//
// A handle that is foreign or deleted returns kBadHandle; an instance of another group and a missing text
// give kBadParameter. Places to fill may be null, but for those of a value.
#pragma once

#include "zqkrnl/fldtypes.h"

// Tells where the field is shown. `group_name` has room for 31 characters. The form is that of the active
// instance; when that has none and `active_instance` is null, it is the first form of any instance. What is
// not there is empty, null or 0.
ZQ_API void FldSptGetFldContextV(_FldS* field, char16_t* group_name, _GrpInstS** active_instance, void** form,
                                 _VsScrnS** screen, uint32_t* instance_type);

// ---- Values. The active instance and the current lines stay as they were.

// Returns the screen form of a value. For the line that the field holds this is the field's own buffer. Any
// other line's is read into `buffer` (may be null) when `size` exceeds the field's value size, else into a
// kernel block that the caller frees, and `allocated` is set. A line that can't be read is an internal error
// and counts as cleared. Returns null for a line past the last, a bad argument, and without memory.
ZQ_API char16_t* FldSptGetLineValP(_GrpInstS* instance, _FldS* field, uint32_t line, char16_t* buffer,
                                   uint32_t size, bool* allocated);
// Gives the program form of a value, or with `raw` its screen form, without trailing blanks. It comes in
// `buffer` (may be null) when it fits, else in a kernel block, and `caller_frees` is set. Raw data, with
// `raw`, comes as from FldSptGetLineValP. Returns kBadParameter for a line past the last, kOutOfMemory
// without memory.
ZQ_API ResultCode FldSptGetPrgValueF(_GrpInstS* instance, _FldS* field, uint32_t line, bool raw,
                                     char16_t* buffer, uint32_t size, char16_t** value, bool* caller_frees);
// Sets a value. Returns what FldChgValExF does, and kOutOfBound for a line past the last. When a line can't
// be selected, that is an internal error, its code is returned, and nothing is changed.
ZQ_API ResultCode FldSptSetPrgValueF(_GrpInstS* instance, _FldS* field, uint32_t line, const char16_t* value,
                                     bool changed, uint32_t reason, bool raw);

// ---- The current line of a group. These return kNotFound for a group without fields, and when its active
// instance has no line.

ZQ_API ResultCode FldSptGrpCopyFldF(KXGrp* source, KXGrp* destination, uint32_t options);  // _FldCopyOptionE
ZQ_API ResultCode FldSptGrpResetAnsF(KXGrp* group);  // to the default answers
// Validates as FldGrpValidAllValF does, but returns 0 also when a value fails. `code` is then kInvalidValue,
// whatever the failure was, and the form and the instance's views are told.
ZQ_API ResultCode FldSptGrpValidAnsF(KXGrp* group, bool stop, bool clear_errors, _FldS** failed_field,
                                     ResultCode* code, uint32_t* made_visible);

// ---- A field on its form. What the operation returns goes to `code` or `answer`; these functions return 0.

// Validates as FldExValidValF does. A field that fails gets the focus.
ZQ_API ResultCode FldSptValidateFldF(_FldS* field, ResultCode* code, char16_t* error_text, uint32_t size);
// Selects a field. Mode 0 gives it the focus; 1 and 2 are the form's two other ways. Returns kBadParameter
// for a mode or an option above 2, kBadMode when no form shows the field.
ZQ_API ResultCode FldSptSelFldF(_FldS* field, uint32_t mode, uint32_t option, uint32_t* answer);
// Opens the field's choice list as FldOpenChoiceListDlgWithTitleF does. The title may be null.
ZQ_API ResultCode FldSptPopupChoiceListF(WindowHandle parent, _FldS* field, const char16_t* title,
                                         uint32_t* answer);

// ---- Making and deleting

// Makes a field as FldExAddFldF does, in the private module and for an edit control. Returns kBadParameter
// for a blank name; the types kFldText12 and kFldText15; both ways of reading choices at once; a key outside
// the main table or out of line; a size above 32,767 or below the least size or the decimals.
ZQ_API ResultCode FldSptAddFldF(KXGrp* group, const char16_t* name, uint32_t position, const char16_t* table,
                                const char16_t* column, uint32_t type, uint32_t attributes,
                                uint32_t least_size, uint32_t size, uint32_t decimals, Bcd* minimum,
                                Bcd* maximum, const char16_t* join_atom, const char16_t* choice_atom,
                                _FldS** field);
// Deletes a field. Returns kNotFound when it has no group, kInUse while that has instances.
ZQ_API ResultCode FldSptDelFldF(_FldS* field);
// Deletes a group with its fields. Returns kInUse while it has instances or belongs to a card.
ZQ_API ResultCode FldSptGrpDelGrpF(KXGrp* group);
