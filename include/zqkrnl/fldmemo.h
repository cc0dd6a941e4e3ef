// Editing the long text of a field. It may grow to the size of the field's values, whatever room the form has
// for it; a longer one is never cut. A password is not shown.
#pragma once

#include "zqkrnl/vsw.h"

// Opens the modal memo window over the top-level window of `window` (null: the father window). What the user
// saves becomes the value and is shown on the screen, which may be null. Returns kSuccess whether the user
// has saved or not, kBadHandle for a bad field and without a window, kBadParameter for a field of bytes.
ZQ_API ResultCode FldOpenMemoEdtF(WindowHandle window, _VsScrnS* screen, _FldS* field);
ZQ_API int64_t FldProcessMemoMsgL(WindowHandle window, uint32_t message, uint64_t wparam, int64_t lparam);

// ---- In an editor window over a virtual screen. A data instance has one at a time.

// Opens the window on a new screen, which is deleted with it; a former window is closed first. A changed text
// becomes the value when the window closes, and is shown on `form_screen`; that and `editor` may be null.
// The user can go on working beside it, and it closes before he leaves the row. A program that goes to
// another row by itself calls FldCloseMemoF first. Returns kProgrammerRefused when the former window stays,
// kBadHandle, kBadParameter for a field of bytes, kOutOfMemory.
ZQ_API ResultCode FldOpenMemoInVsF(WindowHandle parent, _VsScrnS* form_screen, _FldS* field, uint32_t columns,
                                   uint32_t lines, _VsEdtS** editor);
ZQ_API ResultCode FldCloseMemoF();  // kProgrammerRefused when it stays
// These are the callbacks of that window.
ZQ_API uint32_t FldFetchLinef(_VsEdtS* editor);
ZQ_API uint32_t FldAskForTerminatef(_VsEdtS* editor);  // refuses a text that is too long, with a message
ZQ_API void FldTerminateEditv(_VsEdtS* editor);        // stores a changed text and deletes the memo's screen
