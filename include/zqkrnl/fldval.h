// The value of a field: reading, changing and clearing it, and its state (fldtypes.h shows its three forms).
//
// A null, foreign or deleted handle gives kBadHandle (0 where a number is returned); a null text or output
// pointer gives kBadParameter. `screen` is the virtual screen that shows the field; with null its controls
// draw it. Operations on a group pass over the fields that are out of line.
#pragma once

#include "zqkrnl/fldtypes.h"

// ---- Reading. The buffers are the field's own, and not to be written: who gives a value by FldChgRawValF
// ends the one that was loaded, and a text written there would never be stored. Texts are padded with blanks
// and terminated.

ZQ_API ResultCode FldGetValF(_FldS* field, char16_t** value);
// As it was last made, for a statement or by FldCnvValToDbValF: NOT WHAT WAS TYPED SINCE. To look at a value,
// take FldSptGetPrgValueF.
ZQ_API ResultCode FldGetDbValF(_FldS* field, char16_t** db_value);

// The screen form as a number.
ZQ_API int32_t FldCnvValToLongL(_FldS* field);
ZQ_API double FldCnvValToDoubleD(_FldS* field);

// The entry of the choice list whose code the field holds: kNoChoice when there is none, 0 without a list.
ZQ_API uint32_t FldCnvValToChoiceIndexU(_FldS* field);
// The value of the chosen entries; empty, or 0, when a code has none. Nothing is written without a list.
ZQ_API ResultCode FldCnvValToChoiceValF(_FldS* field, char16_t* buffer, uint32_t size);
ZQ_API uint32_t FldCnvValToChoiceValU(_FldS* field);
ZQ_API int32_t FldCnvValToChoiceValL(_FldS* field);

// ---- Changing. Raw data is given as the bytes of a whole value.

// Takes a text in program form, then does FldAfterValChgV (not for kReasonNone) and tells the group's active
// instance. Both happen after a failure, too: kBadParameter for a text that the type can't take,
// kValueTruncated for one that was cut.
ZQ_API ResultCode FldChgValByTypeF(_VsScrnS* screen, _FldS* field, const char16_t* text, bool changed,
                                   uint32_t reason);
ZQ_API ResultCode FldChgValF(_VsScrnS* screen, _FldS* field, const char16_t* text,
                             bool changed);  // kReasonCaller
// The same for a text in screen form.
ZQ_API ResultCode FldChgRawValF(_VsScrnS* screen, _FldS* field, const char16_t* text, bool changed,
                                uint32_t reason);
// The one or the other.
ZQ_API ResultCode FldChgValExF(_VsScrnS* screen, _FldS* field, const char16_t* text, bool changed,
                               uint32_t reason, bool raw);
// Gives the value the case and justification of its display flags and draws it. With `changed` it counts as
// entered, and kEventFldAnswerChanged is raised before the drawing.
ZQ_API void FldAfterValChgV(_VsScrnS* screen, _FldS* field, bool changed, uint32_t reason);

// Writes the db form alone and leaves the state. A text is terminated, not padded (kValueTruncated: cut); in
// the place of a packet an empty text stands for the blank one.
ZQ_API ResultCode FldChgDbValF(_FldS* field, const void* db_value);

// A cleared value is blank, but for the literals of a format mask; it counts as changed and not set.
ZQ_API ResultCode FldClearValF(_FldS* field);
ZQ_API ResultCode FldGrpExClearAllValF(const char16_t* group, bool with_events, bool mark_set);  // always 0
ZQ_API ResultCode FldGrpClearAllValF(const char16_t* group);  // with events, not set

// Lets the user choose from the field's list. 0 whether or not something was chosen.
ZQ_API ResultCode FldOpenChoiceListDlgWithTitleF(WindowHandle parent, _VsScrnS* screen,
                                                 WindowHandle form_window, _FldS* field,
                                                 const char16_t* title);
ZQ_API ResultCode FldOpenChoiceListDlgF(WindowHandle parent, _VsScrnS* screen, WindowHandle form_window,
                                        _FldS* field);

// Runs the join of every field of the data instance that has kAttrSqlBeforeInsert. kBadParameter for any
// other mode.
inline constexpr uint32_t kSqlBeforeInsert = 1;
ZQ_API ResultCode FldTriggerSqlCmdOfAllFldF(uint32_t mode);

// ---- The state. kNotFound for an unknown group.

// Changed: as if it had been entered. So says who has written into the buffer that FldGetValF hands out.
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
// On in the fields of the first key field's table, off in all others, in line or not. Message 5 without a
// key.
ZQ_API ResultCode FldGrpSetFlagOfAllPrimTableFldF(const char16_t* group, uint32_t user_flag);
