// Fields: making, deleting and finding them.
//
// A field is a named, typed value of a field group (kxgrp.h) with its sizes, masks, bounds and texts. It
// belongs to a module and lives until it is deleted or its data instance ends. A handle that is null, foreign
// or deleted returns kBadHandle, or null, 0 or false. Names are cut to 30 characters, lose their trailing
// blanks and are compared without regard to case.
#pragma once

#include "zqkrnl/fldtypes.h"
#include "zqkrnl/list.h"
#include "zqkrnl/wrp.h"

// ---- Making and deleting

// Makes a field in a group of a module. Texts are copied; null stands for an empty one. The field owns the
// two bounds (null: none) from then on. After a failure they are still the caller's.
//
//   position       the field stands before the first one of the group whose position is not lower
//   column         empty: the field is not part of the group's main table
//   size           characters of the db form. The screen form gets the room that its mask or date needs
//   display_size   0: that of the screen form
//   input_mask     a format mask for a formatted string, else a regular expression
//   display_mask   a numeric mask
//
// Returns kBadHandle for a bad module or group, kAlreadyExists when the group has a field of that name in the
// module, kOutOfMemory without memory. `field` may be null.
ZQ_API ResultCode FldAllocFldF(
    _ModuleS* module, KXGrp* group, const char16_t* name, uint32_t position, const char16_t* table,
    const char16_t* column, const char16_t* join_atom, uint32_t type, uint32_t attributes, uint32_t prompt_x,
    uint32_t prompt_y, uint32_t value_x, uint32_t value_y, uint32_t prompt_colour, uint32_t value_colour,
    uint32_t least_size, uint32_t size, uint32_t display_size, Bcd* minimum, Bcd* maximum, uint32_t decimals,
    uint32_t display_flags, const char16_t* choices, const char16_t* choice_atom, const char16_t* input_mask,
    const char16_t* display_mask, const char16_t* check_digit_formula, const char16_t* prompt,
    const char16_t* title_1, const char16_t* title_2, uint32_t control_type, const char16_t* default_text,
    const char16_t* property_name, const char16_t* help, _FldS** field);
// These two do the same with fewer arguments.
ZQ_API ResultCode FldExAddFldF(_ModuleS* module, KXGrp* group, const char16_t* name, uint32_t position,
                               const char16_t* table, const char16_t* column, const char16_t* join_atom,
                               uint32_t type, uint32_t attributes, uint32_t prompt_x, uint32_t prompt_y,
                               uint32_t value_x, uint32_t value_y, uint32_t prompt_colour,
                               uint32_t value_colour, uint32_t least_size, uint32_t size,
                               uint32_t display_size, Bcd* minimum, Bcd* maximum, uint32_t decimals,
                               uint32_t display_flags, const char16_t* choices, const char16_t* choice_atom,
                               const char16_t* input_mask, const char16_t* display_mask,
                               const char16_t* check_digit_formula, const char16_t* prompt,
                               const char16_t* title_1, const char16_t* title_2, uint32_t control_type,
                               const char16_t* default_text, const char16_t* property_name);
ZQ_API ResultCode FldAddFldF(_ModuleS* module, KXGrp* group, const char16_t* name, uint32_t position,
                             const char16_t* table, const char16_t* column, const char16_t* join_atom,
                             uint32_t type, uint32_t attributes, uint32_t prompt_x, uint32_t prompt_y,
                             uint32_t value_x, uint32_t value_y, uint32_t prompt_colour,
                             uint32_t value_colour, uint32_t least_size, uint32_t size, uint32_t display_size,
                             Bcd* minimum, Bcd* maximum, uint32_t decimals, uint32_t display_flags,
                             const char16_t* choices, const char16_t* choice_atom, const char16_t* input_mask,
                             const char16_t* display_mask, const char16_t* check_digit_formula,
                             const char16_t* prompt, const char16_t* title_1, const char16_t* title_2);

inline constexpr uint32_t kAsInOriginal = 0xFFFFFFFF;

// Makes a field with the same definition and a blank value. A null group, a null or empty text and
// kAsInOriginal stand for what the original has. The attribute list is copied only when `clone` is not null.
ZQ_API ResultCode FldCloneFldF(_FldS* field, KXGrp* group, const char16_t* name, const char16_t* table,
                               const char16_t* column, uint32_t attributes, uint32_t position, _FldS** clone);
// Makes a copy, without help text and attribute list, in the named group. When there is no such group, the
// module gets one. `copy` may be null.
ZQ_API ResultCode FldCopyFldToGrpF(_FldS* field, _ModuleS* module, const char16_t* group, _FldS** copy);

ZQ_API ResultCode FldDelFldF(_FldS* field);                   // with its controls
ZQ_API ResultCode FldGrpDelAllFldF(const char16_t* group);    // kNotFound for an unknown or empty group
ZQ_API ResultCode FldGrpDelAllFldExF(const char16_t* group);  // their script variables first
ZQ_API void FldModDelAllFldV(_ModuleS* module);
ZQ_API ResultCode FldDelAllFldF();  // of the data instance; kNotFound when it has none

ZQ_API _FldS* FldValidHndH(const void* handle);  // the handle when it is a living field, else null
ZQ_API uint32_t FldGetUniqueIdU(_FldS* field);   // from 1; never given twice in a data instance

// ---- Order

// Moves a field to another position in its group. Returns kInUse while the group has instances.
ZQ_API ResultCode FldChgFldLogPosF(_FldS* field, uint32_t position);
// Gives the fields the positions 10, 20, 30 ... Returns kNotFound for an unknown or empty group.
ZQ_API ResultCode FldGrpRenumAllFldLogPosF(const char16_t* group);
// Returns false when a comes after b, by group name and then by position.
ZQ_API bool FldCmpFldf(const void* a, const void* b);
ZQ_API void FldInitModFldListV(_ListHeaderS* list);  // for whoever makes a module

// ---- Finding in a group. Fields count from 1, and 0 gives the first, too.

ZQ_API KXGrp* FldGetGrpH(_FldS* field);  // null when the group has been deleted
ZQ_API KXGrp* FldGrpFindGrpH(const char16_t* group);
ZQ_API _FldS* FldGrpFindFldH(const char16_t* group, const char16_t* name);
ZQ_API _FldS* FldGrpFindFldByColNameH(const char16_t* group, const char16_t* column);  // main table first
ZQ_API _FldS* FldGrpFindFldByPropNameH(const char16_t* group, const char16_t* property);
ZQ_API _FldS* FldGrpFindNFldH(const char16_t* group, uint32_t n);
ZQ_API _FldS* FldGrpGetFirstFldH(KXGrp* group);
ZQ_API _FldS* FldGrpGetNextFldH(_FldS* field);
ZQ_API _FldS* FldGrpGetNPrimKeyFldH(const char16_t* group, uint32_t n);
ZQ_API _FldS* FldGrpGetNextPrimKeyFldH(_FldS* field);
ZQ_API uint32_t FldGrpGetNbOfFldU(const char16_t* group);
ZQ_API uint32_t FldGrpGetNbOfFldPartOfMainTblU(const char16_t* group);
ZQ_API uint32_t FldGrpGetNbOfPrimKeyFldU(const char16_t* group);
// These are for callers that don't know the types.
ZQ_API void* FldGrpFindFldExP(const char16_t* group, const char16_t* name);
ZQ_API void* FldGrpExFindFldP(const char16_t* group, const char16_t* name);
ZQ_API void* FldGrpGetNextFldExP(void* field);

// ---- Finding in a module

ZQ_API _FldS* FldModFindFirstFldH(_ModuleS* module);
ZQ_API _FldS* FldModFindNextFldH(_FldS* field);
ZQ_API _FldS* FldFindDupFldH(_ModuleS* module, const char16_t* group, const char16_t* name);

// ---- Finding among all fields of the data instance, which stand in the order of FldCmpFldf

ZQ_API uint32_t FldGetNbOfFldU();
ZQ_API _FldS* FldGetFirstH();
ZQ_API _FldS* FldGetNextH(_FldS* field);  // null gives the first
ZQ_API _FldS* FldFindNFldH(uint32_t n);   // from 1; null for 0
ZQ_API _FldS* FldFindFldH(const char16_t* name);
ZQ_API _FldS* FldFindFldByColNameH(const char16_t* column);
// These leave out the groups of macro-commands, whose names are "$" and a digit. The search by column also
// leaves out those whose names begin with "$LST ".
ZQ_API _FldS* FldFindFldNotInMacroGrpH(const char16_t* name);
ZQ_API _FldS* FldFindFldNotInMacroGrpByColNameH(const char16_t* column);

// Writes "GROUP.FIELD", as scripts and SQL texts name the field, into room for 62 characters.
ZQ_API ResultCode FldBuildVarNameF(_FldS* field, char16_t* buffer);

// ---- Notifications. Handlers belong to the data instance; null removes one.

using FldDisplayHandler = void (*)(_FldS* field, uint32_t display_code);
using FldErrorHandler = void (*)(_FldS* field, ResultCode code, const char16_t* text);

ZQ_API FldDisplayHandler FldSetEventHandlerP(FldDisplayHandler handler);  // returns the former one
ZQ_API void FldSetErrHandlerV(FldErrorHandler handler);
ZQ_API FldErrorHandler FldGetErrHandlerP();
// Each of these calls its handler, where there is one, and raises its event.
ZQ_API void FldTriggerErrV(_FldS* field, ResultCode code);
ZQ_API void FldTriggerDispChgV(_FldS* field, uint32_t display_code);
ZQ_API void FldTriggerPropChgV(_FldS* field, uint32_t property_code);

// These serve the objects that stand for fields in scripts and automation (wrp.h).
ZQ_API void FldRegisterWrapperV(uint32_t kind, WrapperCreateFunc create, WrapperFunc detach,
                                WrapperFunc add_reference, WrapperFunc release);
ZQ_API void* FldGetWrapperObjP(_FldS* field, uint32_t kind);
