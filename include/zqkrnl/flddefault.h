// Default answers: what a field holds in a new line. It comes from the first of these that the field has:
//
//   SQL             with kAttrDefaultBySql, the command that its join atom names
//   default text    the application's, in screen form; a number is written with "."
//   method          the user's: a constant, or the value of another field of the group, one step further
//
// Fields with kAttrNoDefault and raw data take neither text nor method. A field that is null, foreign or
// deleted, also by a handler on the way, returns kBadHandle; a missing buffer gives kBadParameter.
#pragma once

#include "zqkrnl/fldtypes.h"

// ---- The method. Every field is made with one: a blank constant.

// Where the method takes the value from. A field with kAttrEchoOff gives its value only to another field with
// that attribute; for all others it counts as missing.
enum _FldDefValMethodE : uint32_t { kDefaultConstant = 1, kDefaultFromField = 2 };

// The step that the method takes from the value that it starts with. A number changes by the number in the
// step text and stays within its bounds. A text changes by one, whatever the step text says, unless that is
// blank. Dates, times and hexadecimal numbers take no step.
enum _FldDefValStepE : uint32_t { kStepNone = 0, kStepAdd = 1, kStepSubtract = 2 };
// Which characters of a text the step changes. For dates the same numbers say day, month or year, for times
// second, minute or hour, and change nothing.
enum _FldDefValUnitE : uint32_t {
  kUnitNone = 0,
  kUnitDigits = 1,
  kUnitLetters = 2,
  kUnitLettersAndDigits = 3
};

// Gives the field a method. Texts are copied and may be null; the constant is cut and padded to the field's
// size. `user_settings` are those of _FldUserSettingE. Returns kAlreadyExists when the field has a method,
// kOutOfMemory without memory.
ZQ_API ResultCode FldCreateDefValMethodF(_FldS* field, uint32_t method, const char16_t* constant,
                                         const char16_t* source_field, uint32_t step_operation,
                                         uint32_t step_unit, const char16_t* step_text,
                                         uint32_t user_settings);
// Replaces the field's method, which stays after a failure. Returns kNotFound when it has none.
ZQ_API ResultCode FldChgDefValMethodF(_FldS* field, uint32_t method, const char16_t* constant,
                                      const char16_t* source_field, uint32_t step_operation,
                                      uint32_t step_unit, const char16_t* step_text, uint32_t user_settings);
ZQ_API ResultCode FldDelDefValMethodF(_FldS* field);  // kNotFound when it has none
// Describes the field's method. The texts stay the field's until its method changes; a constant or step text
// that is missing is " ". Each place to fill may be null. Returns kNotFound when there is no method.
ZQ_API ResultCode FldGetDefValMethodF(_FldS* field, uint32_t* method, const char16_t** constant,
                                      const char16_t** source_field, uint32_t* step_operation,
                                      uint32_t* step_unit, const char16_t** step_text,
                                      uint32_t* user_settings);

// Sets the default text, of which the field keeps a copy; null removes it. Numbers, dates and times in
// program form are shown as the locale has them. Returns kOutOfMemory, after a message, without memory.
ZQ_API ResultCode FldSetDefValF(_FldS* field, const char16_t* text);

// ---- Into a buffer, padded with blanks. The field stays as it is.

// Writes what the method gives, 80 characters at most. The buffer must hold a text; when that is the same
// already, it returns kNotFound.
ZQ_API ResultCode FldComputeDefValF(_FldS* field, char16_t* buffer, uint32_t size);
// These two need room for the field's size and a terminator. The first gives the default text, or without one
// does what FldComputeDefValF does. The second gives the default answer wherever it comes from, and blanks
// when there is none.
ZQ_API ResultCode FldGetDefValTxtF(_FldS* field, char16_t* buffer);
ZQ_API ResultCode FldGetDefValF(_VsScrnS* screen, _FldS* field, char16_t* buffer);

// ---- Into the field

// The argument of kEventFldDefaultAnswer. The handler may write another default into the value.
struct _FldDefAnsInfoS {
  static constexpr uint32_t kTag = 285;

  uint32_t tag;  // gone when the event returns
  char16_t* value;
  uint32_t value_size;
};

// Gives the field its default answer. Also without one it raises kEventFldDefaultAnswer, marks the field as
// set and draws it. With one the field is changed and not valid, raises kEventFldAnswerChanged and, with
// `notice`, tells the group's active instance. Returns the failure of the SQL.
ZQ_API ResultCode FldApplyDefValF(_VsScrnS* screen, _FldS* field, bool notice);
ZQ_API ResultCode FldChgValToDefValF(_VsScrnS* screen, _FldS* field);  // with notice
// These do the same for all fields of a group that are in line, up to the first failure. They return
// kNotFound for an unknown group.
ZQ_API ResultCode FldGrpApplyAllDefValF(const char16_t* group, _VsScrnS* screen, bool notice);
ZQ_API ResultCode FldGrpChgAllValToDefValF(const char16_t* group, _VsScrnS* screen);  // with notice

// ---- The user's dialogs, both modal

// This message is sent to `notify_window` (may be null) when the user has switched "Invisible Field".
inline constexpr uint32_t FLDM_VISIBILITYCHANGED = 1025;

// Lists the fields of a group, from which the user opens the editor. Its owner is the main window.
ZQ_API void FldOpenDefValFldListDlgV(const char16_t* group, WindowHandle notify_window);
// Opens the editor of a field's method, unless the field has kAttrNoDefault. Saving keeps no user setting but
// the two that it shows.
ZQ_API void FldOpenDefValDlgV(WindowHandle parent, WindowHandle notify_window, _FldS* field);
// These are the procedures of the dialogs. They return whether the message was handled.
ZQ_API int64_t FldProcessDefValFldListDlgB(WindowHandle dialog, uint32_t message, uint64_t wparam,
                                           int64_t lparam);
ZQ_API int64_t FldProcessDefValDlgB(WindowHandle dialog, uint32_t message, uint64_t wparam, int64_t lparam);
