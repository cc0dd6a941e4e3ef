// The value of a field: reading, changing and clearing it, and its state (fldtypes.h shows its three forms).
//
// A null, foreign or deleted handle gives kBadHandle (0 where a number is returned); a null text or output
// pointer gives kBadParameter. `screen` is the virtual screen that shows the field; with null its controls
// draw it. Operations on a group pass over the fields that are out of line.
#pragma once

#include "zqkrnl/fldtypes.h"

// ---- Reading. The buffers are the field's own. Nobody writes into them: the field would not notice, and a
// save would not store the new text. FldChgRawValF gives it a value. Texts are padded with blanks and
// terminated.

ZQ_API ResultCode FldGetValF(_FldS* field, char16_t** value);
// Gives the db form as it was last made, for a statement or by FldCnvValToDbValF: NOT WHAT WAS TYPED SINCE.
// To look at a value, take FldSptGetPrgValueF.
ZQ_API ResultCode FldGetDbValF(_FldS* field, char16_t** db_value);

// These return the screen form as a number.
ZQ_API int32_t FldCnvValToLongL(_FldS* field);
ZQ_API double FldCnvValToDoubleD(_FldS* field);

// Returns the index of the choice whose code the field holds, kNoChoice when the list has no such code, and 0
// without a list.
ZQ_API uint32_t FldCnvValToChoiceIndexU(_FldS* field);
// These give the value of the chosen entries. It is empty, or 0, when a code has none. Without a list nothing
// is written.
ZQ_API ResultCode FldCnvValToChoiceValF(_FldS* field, char16_t* buffer, uint32_t size);
ZQ_API uint32_t FldCnvValToChoiceValU(_FldS* field);
ZQ_API int32_t FldCnvValToChoiceValL(_FldS* field);

// ---- Changing. Raw data is given as the bytes of a whole value.

// Gives the field a text in program form, then does what FldAfterValChgV does (not for kReasonNone) and tells
// the group's active instance. Both happen after a failure, too: kBadParameter for a text that the type can't
// take, kValueTruncated for one that was cut.
ZQ_API ResultCode FldChgValByTypeF(_VsScrnS* screen, _FldS* field, const char16_t* text, bool changed,
                                   uint32_t reason);
// Does the same with kReasonCaller.
ZQ_API ResultCode FldChgValF(_VsScrnS* screen, _FldS* field, const char16_t* text, bool changed);
// Does the same as FldChgValByTypeF for a text in screen form.
ZQ_API ResultCode FldChgRawValF(_VsScrnS* screen, _FldS* field, const char16_t* text, bool changed,
                                uint32_t reason);
// Does the same as FldChgRawValF with `raw`, and else as FldChgValByTypeF.
ZQ_API ResultCode FldChgValExF(_VsScrnS* screen, _FldS* field, const char16_t* text, bool changed,
                               uint32_t reason, bool raw);
// Gives the value the case and justification of its display flags and draws it. With `changed` it counts as
// entered, and kEventFldAnswerChanged is raised before the drawing.
ZQ_API void FldAfterValChgV(_VsScrnS* screen, _FldS* field, bool changed, uint32_t reason);

// Writes the db form alone and leaves the state. A text is terminated, not padded; one that was cut returns
// kValueTruncated. In the place of a packet an empty text stands for the blank one.
ZQ_API ResultCode FldChgDbValF(_FldS* field, const void* db_value);

// These clear values: they are blank then, but for the literals of a format mask, and count as changed and
// not set.
ZQ_API ResultCode FldClearValF(_FldS* field);
ZQ_API ResultCode FldGrpExClearAllValF(const char16_t* group, bool with_events, bool mark_set);  // always 0
ZQ_API ResultCode FldGrpClearAllValF(const char16_t* group);  // with events, not set

// These let the user choose from the field's list. They return 0 whether or not something was chosen.
ZQ_API ResultCode FldOpenChoiceListDlgWithTitleF(WindowHandle parent, _VsScrnS* screen,
                                                 WindowHandle form_window, _FldS* field,
                                                 const char16_t* title);
ZQ_API ResultCode FldOpenChoiceListDlgF(WindowHandle parent, _VsScrnS* screen, WindowHandle form_window,
                                        _FldS* field);

inline constexpr uint32_t kSqlBeforeInsert = 1;
// Runs the join of every field of the data instance that has kAttrSqlBeforeInsert. Returns kBadParameter for
// any other mode than kSqlBeforeInsert.
ZQ_API ResultCode FldTriggerSqlCmdOfAllFldF(uint32_t mode);

// ---- The state. Returns kNotFound for an unknown group.

// These mark values as changed, as if they had been entered, or as unchanged. Whoever has written into the
// buffer of FldGetValF tells the field of it here.
ZQ_API ResultCode FldSetValChgStateF(_FldS* field, bool changed);
ZQ_API ResultCode FldGrpSetAllValChgStateF(const char16_t* group, bool changed);
ZQ_API ResultCode FldSetValidFlagF(_FldS* field, bool valid);
ZQ_API ResultCode FldGrpSetAllValidFlagF(const char16_t* group, bool valid);
ZQ_API ResultCode FldSetDbValValidStateF(_FldS* field);
ZQ_API ResultCode FldGrpSetAllDbValValidStateF(const char16_t* group, bool valid);
ZQ_API void FldGrpSetAllStateToOldStateV(const char16_t* group);  // that of a line just read

// ---- User flags, numbered 1 to 9; kBadPosition for any other number. An unknown group is no error.

ZQ_API ResultCode FldSetFlagF(_FldS* field, uint32_t user_flag, bool on);
ZQ_API ResultCode FldGrpSetFlagOfAllFldF(const char16_t* group, uint32_t user_flag, bool on);
// Sets the flag in the fields of the first key field's table and clears it in all others, in line or not.
// Without a key the user gets message 5.
ZQ_API ResultCode FldGrpSetFlagOfAllPrimTableFldF(const char16_t* group, uint32_t user_flag);
