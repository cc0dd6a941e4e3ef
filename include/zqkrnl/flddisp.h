// Showing fields: a classic field as characters at its places in a virtual screen, any other through its
// controls. Returns kBadHandle for anything that is no field.
#pragma once

#include "zqkrnl/fldtypes.h"

// Writes the text that shows a value, given in screen form. It is as long as the field's values may be, but
// at most `length`, filled up with blanks, and without control characters. A simple choice has its
// description one blank after the display size, and ends with that. A password is all blanks. The buffer has
// room for length + 1 characters.
ZQ_API ResultCode FldFmtValTxtF(_FldS* field, const char16_t* value, char16_t* buffer, uint32_t length);
ZQ_API ResultCode FldGetFormattedValF(_FldS* field, char16_t* buffer, uint32_t length);  // of its own value

// The functions below keep the screen's cursor and colours, and return kBadPosition for a place outside it.
// Those for a group stop at the first failure. An unknown group is no failure.

// Shows the field's prompt. Returns kFieldInvisible for a field that is hidden, or whose prompt has no place.
ZQ_API ResultCode FldDispPromptF(_VsScrnS* screen, _FldS* field);
ZQ_API ResultCode FldGrpDispAllPromptF(const char16_t* group, _VsScrnS* screen);  // clears the screen first

enum : uint32_t {
  kDrawWithNotice = 1,  // kEventFldDisplayChanged
  kDrawOnForm = 2,      // a list form draws it again
};
// Shows the field's value. With a null screen a classic field is not drawn.
ZQ_API ResultCode FldDispValExF(_VsScrnS* screen, _FldS* field, uint32_t flags);
ZQ_API ResultCode FldDispValF(_VsScrnS* screen, _FldS* field);  // these two with both flags
ZQ_API ResultCode FldGrpDispAllValF(const char16_t* group, _VsScrnS* screen);
