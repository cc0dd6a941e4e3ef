// Classic fields, which are drawn as characters in the virtual screen of a form: editing the current one, and
// finding one by its place. Columns and lines of a screen count from 1.
#pragma once

#include "zqkrnl/fldtypes.h"

// ---- Editing. Without a form, or with a current field that is not classic, nothing happens.

// Handles one key, by the codes of the forms module. What the field refuses beeps and leaves the value alone.
ZQ_API void FldProcessCFldChrV(void* form, uint32_t key_code);
// Types the clipboard's text, up to its first control character. Returns kInUse when the clipboard cannot be
// opened, kNotFound without a text, kValueTruncated when a character was refused.
ZQ_API ResultCode FldPasteToCFldF(void* form);
ZQ_API uint32_t FldGetInsertModeU();  // of the data instance: 1 (at first) inserts, 0 overwrites

enum _FldFormModeE : uint32_t { kFormModeRecord = 0, kFormModeNoMouse = 1, kFormModeList = 2 };
// Handles the messages of a form's window for keys, mouse, focus and clipboard. Returns 0 when it has handled
// the message, else 1.
ZQ_API uint32_t FldProcessCFldMsgF(void* form, const char16_t* group, _VsScrnS* heading_screen,
                                   _VsScrnS* screen, WindowHandle window, uint32_t message, uint64_t wparam,
                                   int64_t lparam, uint32_t form_mode);

// ---- The caret. The screen's cursor follows it.

// Moves the caret. Where a coordinate is 0 nothing happens; ~0 keeps one as it is.
ZQ_API ResultCode FldSetCFldCaretPosF(void* form, uint32_t column, uint32_t line, uint32_t flag);
ZQ_API ResultCode FldResetCFldCaretPosF(void* form);           // to where the form has it
ZQ_API ResultCode FldResetCFldCaretPosToFldYPosF(void* form);  // to the line of the current field's value
ZQ_API ResultCode FldResetCFldCaretPosToFldPosF(void* form);   // to the start of that value
ZQ_API void FldSetSelRegionV(void* form);                      // the same, and the value is selected

// ---- The screen that a group needs for its visible classic fields and its controls

// When no field of a group has a place, each gets a line, with its prompt in column 1 and its value in this
// one.
inline constexpr uint32_t kUnplacedValueColumn = 40;
enum : uint32_t { kOneFieldPerLine = 0, kLaidOutByPositions = 1 };
// Gives the size of the screen that a group needs. Returns kOneFieldPerLine or kLaidOutByPositions, or
// kNotFound for an unknown group.
ZQ_API uint32_t FldGrpComputeVsSizeF(const char16_t* group, uint32_t* columns, uint32_t* lines);

// ---- Finding a field by its place. These return the first visible classic field of a form at a cell, or
// null. Here cells count from 0 at the viewport's origin. `offset` (may be null) gets the position in the
// value.

inline constexpr uint32_t kAnyLine = 0xFFFFFFFF;
ZQ_API _FldS* FldGrpFindFldByPromptVsPosH(void* form, uint32_t column, uint32_t line);
ZQ_API _FldS* FldGrpFindFldByValVsPosH(void* form, uint32_t column, uint32_t line, uint32_t* offset);
// Does the same as FldGrpFindFldByValVsPosH, but takes a value to be one cell wider than its display size,
// whatever the form says.
ZQ_API _FldS* FldGrpFindFldByValVsPosFEVersionH(void* form, uint32_t column, uint32_t line, uint32_t* offset);

// ---- The neighbours of a field. The search goes on from the other end, and gives the field itself when it
// has no neighbour. These return kBadHandle for what is no field.

// These find selectable fields, by the places of their values. At the end of a line they take the nearest
// column of another one. Lines beyond 257 are out of reach for right and below.
ZQ_API ResultCode FldGrpFindRightFldF(_FldS* field, _FldS** found);
ZQ_API ResultCode FldGrpFindLeftFldF(_FldS* field, _FldS** found);
ZQ_API ResultCode FldGrpFindAboveFldF(_FldS* field, _FldS** found);
ZQ_API ResultCode FldGrpFindBelowFldF(_FldS* field, _FldS** found);
// These find any field, in the order of the group.
ZQ_API ResultCode FldGrpFindNextFldF(_FldS* field, _FldS** found);
ZQ_API ResultCode FldGrpGetPrevFldH(_FldS* field, _FldS** found);
