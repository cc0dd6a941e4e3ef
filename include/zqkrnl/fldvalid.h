// Validation: of each character as it is typed, and of the whole value when the user leaves a field or saves.
//
//   kInvalidCharacter   a character that the type, the format mask or the regular expression refuses
//   kInvalidRange       a number out of bounds, or with too many digits
//   kInvalidFieldDate   no date
//   kInvalidFieldTime   no time
//   kInvalidChoice      a code that is not in the choice list
//   kValueTooShort      shorter than the least size
//   kValueRequired      blank, but required
//   kInvalidCheckDigit  the check digit is wrong
//   kValueTruncated     a number too wide for its mask, or chosen values too long for the db form
//   kNotFound           a join that must match has found nothing
//   kProgrammerRefused  a handler refuses, and nobody is told
//
// To *report* a code is to add the application's text for it (err.h) to the program's error list, to show it
// in the status bar, to call the error handler and to raise kEventFldError; the keys that wait for the window
// are dropped. `screen` and `window` are those of the field's form, or null.
//
// A field that is null, foreign or deleted, also by a handler on the way, returns kBadHandle; a missing text
// gives kBadParameter.
#pragma once

#include "zqkrnl/fldtypes.h"

// ---- Characters

// The argument of kEventFldCharacterCheck. A handler that returns anything but 0 refuses the character.
struct _FldChrCheckInfoS {
  static constexpr uint16_t kTag = 286;

  uint16_t tag;  // gone when the event returns
  WindowHandle window;
  char16_t character;
  uint32_t caller_word;  // 1 for a typed key, 0 inside the check of a whole value
};

inline constexpr uint32_t kNoMaskPosition = 0xFFFFFFFF;

// Checks whether the field takes the character, which gets the case that the type or the mask asks for. With
// `point` the decimal separator is "." instead of the locale's.
ZQ_API ResultCode FldCheckChrByTypeF(WindowHandle window, _FldS* field, char16_t* character,
                                     uint32_t caller_word, uint32_t mask_position, bool point, bool report,
                                     bool with_event);
// Does the same for a typed key: empties the error list, raises the event and reports.
ZQ_API ResultCode FldValidChrF(WindowHandle window, _FldS* field, char16_t* character, uint32_t caller_word,
                               uint32_t mask_position);

// ---- Checking a value. Nothing is reported, and the field does not become valid.

enum _FldCheckOptionE : uint32_t {
  kCheckNoCharacterEvent = 1,
  kCheckQuietly = 2,  // a value that is reformatted is not drawn, marked changed or announced
  // The value may be blank, and its limits don't count: bounds, least size, expression, check digit.
  kCheckTypeOnly = 4,
  kCheckRequiredNoLimits = 8,
};

// Checks a text in screen form, in a buffer like the field's own, and reformats it there: a number by the
// display mask, "@" as the present date or time, case and justification. The field then counts as changed and
// raises kEventFldAnswerChanged, also when the check fails afterwards. Raw data always passes.
ZQ_API ResultCode FldCheckValF(_VsScrnS* screen, WindowHandle window, _FldS* field, char16_t* text,
                               uint32_t options);
// Checks the field's own value in this way.
ZQ_API ResultCode FldCheckCurValF(_VsScrnS* screen, WindowHandle window, _FldS* field);

enum _FldCheckModeE : uint32_t { kModeFull = 0, kModeTypeOnly = 1, kModeRequiredNoLimits = 2 };

// Checks a copy of the text, cut to the field's size, without events. The error list is emptied, and gets a
// failure. `truncated` may be null. Returns kOutOfMemory without memory.
ZQ_API ResultCode FldIsThisValValidF(_VsScrnS* screen, WindowHandle window, _FldS* field, uint32_t mode,
                                     const char16_t* text, bool* truncated);

// ---- Validating a field. One that is valid stays so until it changes, and is not checked again.
//
//   the default answer, when it has no value > kEventFldBeforeValid > the check > kEventFldValid > its join

inline constexpr uint32_t kFormatOnly = kCheckNoCharacterEvent;  // as an option: nothing but the check

// Validates a field and reports a failure. `error_text` (may be null; room for `size` characters with the
// terminator) gets what the user reads of a failure, else an empty text.
ZQ_API ResultCode FldValidAndFormatValF(_VsScrnS* screen, WindowHandle window, _FldS* field, uint32_t options,
                                        char16_t* error_text, uint32_t size);
// These two do the same, but empty the error list first.
ZQ_API ResultCode FldValidValF(_VsScrnS* screen, WindowHandle window, _FldS* field);
ZQ_API ResultCode FldExValidValF(_VsScrnS* screen, WindowHandle window, _FldS* field, char16_t* error_text,
                                 uint32_t size);
ZQ_API ResultCode FldFormatValF(_VsScrnS* screen, WindowHandle window, _FldS* field);  // with kFormatOnly

// ---- Validating a group

enum _FldValidClassE : uint32_t {
  kClassEntered = 0,
  kClassFilledOnInsert = 1,  // by a stamp or by SQL
  kClassAll = 2,
  kClassNone = 3,
};

// Validates the fields of the class that are in line, with `stop` up to the first that fails. Returns the
// code of the first failure, whose field goes to `failed_field`; 0 also for an unknown group. A field that
// fails where the user can't reach it is made visible and selectable with a message (not in Tavrix mode), and
// `made_visible` becomes ~0. Both places to fill may be null.
ZQ_API ResultCode FldGrpExValidAllValF(const char16_t* group, uint32_t field_class, bool stop,
                                       bool clear_errors, _VsScrnS* screen, WindowHandle window,
                                       _FldS** failed_field, uint32_t* made_visible);
ZQ_API ResultCode FldGrpValidAllValF(const char16_t* group, bool stop, bool clear_errors, _VsScrnS* screen,
                                     WindowHandle window, _FldS** failed_field, uint32_t* made_visible);
