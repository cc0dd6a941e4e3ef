// The kernel's own edit controls: the masked edit, and the date edit that is built on it. Both classes are
// registered when a data instance starts.
//
// A masked edit holds one line of fixed length, padded with blanks, with or without a format mask
// (maskstr.h). Typing overwrites, nothing ever shifts, and the caret passes over literals. The *internal
// form* of its text is that of the editable positions alone. The control handles the messages of a plain
// edit, with these differences:
//
//   WM_GETTEXT        the text with its literals, or "" while no editable position is filled
//   WM_GETTEXTLENGTH  the number of positions, filled or not
//   EM_LIMITTEXT      sets the number of positions; those after the mask take any character
//   EM_SETSEL         only with the focus; lparam is the last position selected, not the one after it. One
//                     less than wparam only moves the caret
//   EM_GETSEL         the anchor (-1: none) and the moving end, in whichever order they lie
//   EN_CHANGE         also follows the messages that set text, value, mask or length
//   EN_MAXTEXT        tells of every refused character
//
// It has neither lines nor undo. Messages that set, cut, paste and clear also act under ES_READONLY.
#pragma once

#include "zqkrnl/base.h"

inline constexpr char16_t kMaskedEditClass[] = u"FMTCTL", kDateEditClass[] = u"FMTDATE";

enum _FmtMessageE : uint32_t {
  // lparam: the mask, which gives the number of positions. The value under a former mask is kept. Null or a
  // bad mask leaves the text as it is, without a mask.
  kFmtSetMask = 2024,
  kFmtSetValue = 2025,        // lparam: the internal form
  kFmtGetValue = 2026,        // wparam: size of the buffer, lparam: the buffer. Returns the length written
  kFmtGetValueLength = 2027,  // of the whole internal form
  kFmtGetCaret = 2028,

  // For the date edit only: completes the text as when the focus goes.
  kFmtCompleteZone = 2033,

  // These are for the date edit only. Setting one makes a new mask.
  kFmtSetDateSeparator = 2034,  // wparam: the character
  kFmtGetDateSeparator = 2035,
  kFmtSetTimeSeparator = 2036,
  kFmtGetTimeSeparator = 2037,
  kFmtSetTimeText = 2038,  // wparam: a _FmtTimeTextE, lparam: the text, cut to kFmtMostTimeText
  kFmtGetTimeText = 2039,  // lparam: room for kFmtMostTimeText + 1 characters
};

// ---- The date edit
//
// It makes its mask from its style. Its internal form is YYYYMMDDhhmmss with hours from 0 to 23: zeros for
// what it does not show, blanks for what is not filled in. A text of another length is ignored. A typed
// separator leads to the next zone (year, month ...). A zone that the caret leaves is padded with zeros, and
// two digits of a year are completed, unless the setting DateAutoCorrection is other than 1. Whether there is
// such a day is not checked.
//
// It copies its text as it shows it, and pastes a moment as people write it, or its internal form.

inline constexpr uint32_t kFmtDateLength = 14, kFmtMostTimeText = 8;
inline constexpr uint32_t kFmtZoneCorrected = 0x1000;  // a notification; no EN_CHANGE comes with it

// These bits of the window style are read when the window is made.
enum _FmtDateStyleE : uint32_t {
  kFmtShortYear = 0x8,  // stands for 1980 to 2079, unless its digits are still those of the value last set
  kFmtMonthFirst = 0x10,
  kFmtDayFirst = 0x40,     // goes before kFmtMonthFirst; with neither the year is first
  kFmtTwelveHours = 0x80,  // from the moment when both designators are set
  kFmtNoSeconds = 0x200,
  kFmtWithDate = 0x4000,
  kFmtWithTime = 0x8000,  // neither of the two: both
};

enum _FmtTimeTextE : uint32_t {
  kFmtBeforeNoon = 0,  // the designators of a clock of twelve hours
  kFmtAfterNoon = 1,
  kFmtTimeSuffix = 2,  // after the time on a clock of 24 hours
};

// ---- Functions

ZQ_API int64_t CtlFmtWndProcL(WindowHandle window, uint32_t message, uint64_t wparam, int64_t lparam);
ZQ_API int64_t CtlDateWndProcL(WindowHandle window, uint32_t message, uint64_t wparam, int64_t lparam);
ZQ_API void CtlRegisterFmtDateClassV(ModuleHandle module);  // a step of CtlRegisterFmtCtlClassV (tasks.h)

// Returns a new menu in the current language, which the caller destroys. Its one sub-menu is the context menu
// of edits, with the commands WM_CUT, WM_COPY, WM_PASTE, WM_CLEAR and EM_SETSEL (select all).
ZQ_API void* CtlGetPopupContextMenuH();
