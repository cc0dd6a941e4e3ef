// The dialogs of printing. They belong to the main window.
#pragma once

#include "zqkrnl/base.h"

// Asks for position, length and visibility of each field of the print group.
ZQ_API void PrtOpenCustomStdReportDlgV();
// Asks for the printer of the next jobs, and its properties.
ZQ_API void PrtOpenSetupDlgV();

// Asks for a font in which the page has at least that size, and for the options. Returns the number of
// copies. Unless that is 0, the font is the print font (prtprinter.h), selected and for the caller to
// release. `face` has room for kPrtFaceLength characters and a terminator.
ZQ_API uint32_t PrtOpenPrintDlgU(void* context, const char16_t* printer, uint32_t least_columns,
                                 uint32_t least_lines, uint32_t* draft, uint32_t* preview, void** font,
                                 char16_t* face, uint32_t* points);

// ---- Stopping a job

enum _PrtAbortStateE : uint32_t {
  kPrtPrinting = 0,
  kPrtCancelled = 1,
  kPrtStopped = 2,  // the printer knows, or has failed
};
// Opens the dialog with which the user can cancel the job, and disables the main window. The state is then
// kPrtPrinting. The context may be null.
ZQ_API void PrtOpenAbortDlgV(void* context);
ZQ_API void PrtCloseAbortDlgV();
ZQ_API void PrtUserAbortV();  // as if the user had cancelled
// Handles the waiting messages while the dialog shows. Any other answer than kPrtPrinting means to stop, and
// stays so until the next job. A message to quit cancels, too, and is posted again.
ZQ_API uint32_t PrtIsAbortedB();
ZQ_API bool PrtAbortProcB(void* context, int32_t error);  // what the printer asks; true: go on

// ---- The procedures of the four dialogs

ZQ_API int64_t PrtProcessSelectColDlgMsgB(WindowHandle dialog, uint32_t message, uint64_t wparam,
                                          int64_t lparam);
ZQ_API int64_t PrtSetupDlgBoxProcB(WindowHandle dialog, uint32_t message, uint64_t wparam, int64_t lparam);
ZQ_API int64_t PrtPrintDlgBoxProcB(WindowHandle dialog, uint32_t message, uint64_t wparam, int64_t lparam);
ZQ_API int64_t PrtAbortDlgBoxProcB(WindowHandle dialog, uint32_t message, uint64_t wparam, int64_t lparam);
