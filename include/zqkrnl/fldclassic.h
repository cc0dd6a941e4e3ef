// Editing classic fields, which are drawn as characters in the virtual screen of a form.
#pragma once

#include "zqkrnl/fldtypes.h"

// Keys, mouse, focus and clipboard of a form's window. 0 when it has handled the message, else 1. `form_mode`
// is 2 for lists, else 0.
ZQ_API uint32_t FldProcessCFldMsgF(void* form, const char16_t* group, _VsScrnS* heading_screen,
                                   _VsScrnS* screen, WindowHandle window, uint32_t message, uint64_t wparam,
                                   int64_t lparam, uint32_t form_mode);
ZQ_API ResultCode FldResetCFldCaretPosToFldPosF(void* form);  // to the start of its current field's value

// Hands a key to the current field of a form, which is a classic one.
ZQ_API void FldProcessCFldChrV(void* form, uint32_t key_code);
