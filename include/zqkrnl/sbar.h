// The status bar of the main window. The window is the host's; the kernel keeps a main text for it.
//
// Where the host redirects the program's output (prg.h), the main text and that of zone 1 go to its functions
// instead of the window. A data instance has a status bar when it was started with kStartStatusBar or has
// been given a window, and never under kBatchNoInterface. Without one these functions do nothing, except that
// SbarSetMainTextV and SbarDispTxtInZone1V still serve the redirection.
#pragma once

#include "zqkrnl/fldtypes.h"

ZQ_API void SbarSetSBarWndV(WindowHandle window);

// Sets the main text, of which the window shows at most 132 characters. Null empties the text, and is not
// passed to a redirection.
ZQ_API void SbarSetMainTextV(const char16_t* text);
ZQ_API void SbarDispTxtV(const char16_t* text);
ZQ_API void SbarDispErrV(const char16_t* text);  // with a beep
ZQ_API void SbarCancelErrV();                    // the main text becomes ""
// Makes the global text of that name the main text. A missing atom is an internal error.
ZQ_API void SbarDispMsgWithAtomV(const char16_t* atom);
// Shows the application's text for a failed validation and beeps, unless kEventErrorMessage returns
// kProgrammerRefused.
ZQ_API void SbarDispFldErrByNoF(ResultCode code, _FldS* field);
// Takes the text of a failed validation away if it is still there, except under kBatchKeepStatusErrors. Forms
// do so at the next check.
ZQ_API void SbarCancelFldErrV();

// Covers the main text in the window; null uncovers it. Help is never redirected.
ZQ_API void SbarDispHelpV(const char16_t* text);
ZQ_API void SbarDispTxtInZone1V(const char16_t* text);  // the part to the right of the main text
