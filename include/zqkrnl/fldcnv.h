// Conversions between the screen form, the db form and the program form of values (fldtypes.h); copying and
// stamping.
//
// A null, foreign or deleted handle gives kBadHandle; a missing text or buffer gives kBadParameter. Buffers
// are the caller's and must not overlap. One given with a `width` holds that many units and one more, which
// ends it: characters, or bytes of raw data. A date packet takes its 12 bytes only.
#pragma once

#include "zqkrnl/fldtypes.h"

// ---- Without a field. The list and the masks may be null.

// Converts a screen form to db form. A blank text gives a blank db value, or "0" for a numeric multiple
// choice that is `required`. Texts are padded, but for a formatted string with `trim`. Returns kInvalidValue
// for a text that is no value of the type and for a number whose integer part does not fit; kBadParameter for
// a choice without a list, and for a date or a time with a width below 12.
ZQ_API ResultCode FldCnvExtToDbF(const char16_t* screen_value, void* db_value, uint32_t width, uint32_t type,
                                 const char16_t* choices, const char16_t* input_mask, uint32_t display_flags,
                                 bool required, bool trim);
// Does the same, with `required` and `trim` set.
ZQ_API ResultCode FldCnvSourceToDbDestF(const char16_t* screen_value, void* db_value, uint32_t width,
                                        uint32_t type, const char16_t* choices, const char16_t* input_mask,
                                        uint32_t display_flags);
// Converts a db form to screen form. Returns kInvalidFieldDate for an invalid date, 0xFFFFFFFF for a value
// that the choice list lacks; the output is blank then.
ZQ_API ResultCode FldCnvDbToExtF(const void* db_value, char16_t* screen_value, uint32_t width, uint32_t type,
                                 const char16_t* choices, const char16_t* input_mask,
                                 const char16_t* display_mask, uint32_t display_flags);

// ---- From a field's screen form to its db form, which counts as valid afterwards, even after a failure
//
// A value keeps the db form that was loaded, whatever its screen form rounds or leaves out, until it is
// changed, cleared or set again.

// Converts a field's value. With `show_failure` the user gets message 2 for a failure, and it returns 0.
ZQ_API ResultCode FldExCnvValToDbValF(_FldS* field, bool with_event, bool show_failure);
// These two show a failure. The first raises kEventFldValueToDb when a script handles it.
ZQ_API ResultCode FldCnvValToDbValF(_FldS* field);
ZQ_API ResultCode FldCnvValToDbDestF(_FldS* field, void* db_value);  // of the field's db size; no event
// Gives the value as a packet and leaves the field as it is. Returns kBadParameter unless it is a date, a
// time or both.
ZQ_API ResultCode FldCnvValToDatePacketF(_FldS* field, _DatePacketS* packet);

// ---- From the db form to a field's screen form. A failure is shown (message 24 or 27) and returned.

// Tells a field that its db form has just been fetched. It is called for all fields of a row before the first
// one is converted. From then on the db form is valid, and no conversion to db form touches it until the
// field is converted or gets another value: SQL that a handler runs meanwhile reads the row's values, and
// does not put the old ones back.
ZQ_API void FldSetDbValFetchedV(_FldS* field);

// The events that a conversion raises.
enum : uint32_t {
  kRaiseFldDbToValue = 1,
  kRaiseFldAnswerChanged = 2,
  kRaiseGrpBeforeDbToValue = 4,
  kRaiseGrpAfterDbToValue = 8,
  kRaiseGrpBeforeValueToDb = 16,
  kRaiseGrpAfterValueToDb = 32,
};

// Converts a field's db form. One that is not valid makes the value blank and leaves its state.
ZQ_API ResultCode FldExCnvDbValToValF(_FldS* field, bool unchanged, uint32_t events);
ZQ_API ResultCode FldCnvDbValToValF(_FldS* field, bool unchanged);  // with both events of a field
// Converts the caller's db value, and marks the field as unchanged. The field's own db form stays.
ZQ_API ResultCode FldCnvDbSourceToValF(const void* db_value, _FldS* field);

// ---- All fields of a group that are in line. These return kNotFound when the group is unknown or has no
// such field.

// Converts to screen form, and marks the fields as unchanged. kEventFldDbToValue is never raised. Failures
// are shown, and it returns 0.
ZQ_API ResultCode FldGrpExCnvAllDbValToValF(const char16_t* group, uint32_t events);
ZQ_API ResultCode FldGrpCnvAllDbValToValF(const char16_t* group);  // with all its events
// Converts to db form. Failures are shown, and it returns 0; with `silent` the first one ends it and is
// returned.
ZQ_API ResultCode FldGrpExCnvAllValToDbValF(const char16_t* group, uint32_t events, bool silent);
ZQ_API ResultCode FldGrpCnvAllValToDbValF(const char16_t* group);  // with both events, not silent

// ---- Between program form and screen form, by a field's definition. The field's own value is not touched.

// These convert a text by the rules of the field's type. For what can't be converted they give an empty text,
// and return 0. `size` counts bytes for raw data.
ZQ_API ResultCode FldCnvValFromProgToExtWithFldF(const char16_t* program_value, char16_t* buffer,
                                                 uint32_t size, _FldS* field);
// Pads numbers and choices to the size. Returns kBadHandle for a size below 2.
ZQ_API ResultCode FldCnvValFromExtToProgWithFldF(const char16_t* screen_value, char16_t* buffer,
                                                 uint32_t size, _FldS* field);
// Gives scripts the program form, which is never padded nor cut. It comes in the buffer (may be null) when it
// fits, else in a new kernel block, and `caller_frees` is set. Returns kOutOfMemory without memory. Raw data
// of 4 or 8 bytes gives the text of a handle, any other kBadParameter.
ZQ_API ResultCode FldCnvTxtToPrgValF(_FldS* field, const char16_t* screen_value, char16_t* buffer,
                                     uint32_t size, char16_t** program_value, bool* caller_frees);

// ---- Copying screen forms

enum _FldCopyOptionE : uint32_t {
  kCopyAsValid = 1,
  kCopyAsUnchanged = 2,
  kCopyToDbForm = 4,       // too
  kCopyWithState = 8,      // that of the source; wins over 16, 1 and 2
  kCopyMergingState = 16,  // changed when either was, valid when both were; wins over 1 and 2
  kCopyByColumn = 32,      // groups: fields are paired by their columns, not by their names
  kCopyOnlyKeys = 64,      // groups: on both sides
};

// Copies a value. The destination raises kEventFldAnswerChanged and is drawn; what the drawing returns is
// returned.
ZQ_API ResultCode FldCopyFldToFldF(_VsScrnS* screen, _FldS* source, _FldS* destination, uint32_t options);
// Copies the values of a group, also of fields that are out of line, up to the first failure. Returns
// kNotFound for an unknown group.
ZQ_API ResultCode FldGrpCopyAllFldToFldF(_VsScrnS* screen, const char16_t* source,
                                         const char16_t* destination, uint32_t options);

// ---- Stamping

enum : uint32_t { kStampForUpdate = 1, kStampForInsert = 2 };

// Puts the present moment into both forms of the fields that ask for it, in line or not. For one that is no
// date or time the user gets message 68. Returns kNotFound for an unknown or empty group.
ZQ_API ResultCode FldGrpStampAllStampableFldF(const char16_t* group, uint32_t occasions);
