// Printing. It goes through one *print page* for each data instance: a grid of characters, as large as a
// sheet in the fixed-pitch print font. A full page is sent to its destination, and a header starts the next
// one.
//
//   if (PrtDirectOpenF(u"Letter", u"Courier New", 10) == kSuccess) {
//     PrtPrintStrV(u"Dear customer,\r");
//     PrtCloseVPPF(kPrtFinish);
//   }
//
// Without an open page, writing does nothing. The events of printing stand in prgevent.h. Standard reports:
// prtreport.h. Printers, fonts and dialogs: prtprinter.h, prtdialog.h. Pictures of controls: prtdraw.h.
#pragma once

#include "zqkrnl/base.h"

// ---- Opening and closing. An open returns kAlreadyOpened, kDeviceNotReady, kNotFound without a printer,
// kOutOfMemory, or kProgrammerRefused when kEventBeforePrinting refuses.

// Opens a page for which the user chooses font, copies and preview, or cancels (kUserRefused). Printing the
// copies is up to the caller.
ZQ_API ResultCode PrtOpenVPPViaUsrF(const char16_t* document, uint32_t least_columns, uint32_t least_lines,
                                    uint32_t* copies);
// Opens a page on the current printer, without asking. A preview shows each page in a window instead of
// printing it.
ZQ_API ResultCode PrtOpenVPPF(const char16_t* document, const char16_t* face, uint32_t points, bool preview,
                              bool draft);
ZQ_API ResultCode PrtDirectOpenF(const char16_t* document, const char16_t* face, uint32_t points);
// Opens a page in any of these ways. While output is redirected (prgoutput.h) nobody is asked. `copies` may
// be null.
ZQ_API ResultCode PrtOpenVPPExF(const char16_t* document, bool ask, uint32_t least_columns,
                                uint32_t least_lines, const char16_t* face, uint32_t points, bool preview,
                                bool draft, uint32_t* copies);
// Opens a page on the raw device "PRN": a byte for each character, "?" for those above 255.
ZQ_API ResultCode PrtOpenVPPForPRNF();

// Any code but kPrtFinish aborts the job; kPrtAbortSilently raises no event.
inline constexpr uint32_t kPrtFinish = 0, kPrtAbort = 1, kPrtAbortSilently = 255;
// Closes the page and ends its job. Returns kNotFound when nothing is open, kAlreadyShown when the printer
// did not take all of the job.
ZQ_API ResultCode PrtCloseVPPF(uint32_t abort_code);

// ---- Writing. A carriage return starts a new line, a backspace goes back, a line feed is ignored.

ZQ_API void PrtPrintChrV(char16_t character);
ZQ_API void PrtPrintStrV(const char16_t* text);
ZQ_API void PrtNPrintV(const char16_t* text, uint32_t most);
ZQ_API void PrtSkipLineV();
// Ends the page. Its footer and the header of the next one are written before this returns. Where the last
// line has filled the page and ended it, the new page only gets another header.
ZQ_API void PrtSkipPageV();
ZQ_API void PrtPrintDashLineV();
// These print the standard header at the cursor; a null title is the report's. The first returns 1 when it
// was not printed, else 0.
ZQ_API uint32_t PrtPrintStdHeaderF(const char16_t* title);
ZQ_API void PrtPrintStdHeaderV(const char16_t* title);
ZQ_API void PrtClearVPPV();
ZQ_API void PrtSetVPPDirtyV();  // the last page is printed although no character was written on it

// ---- The page's state. Columns, lines and pages count from 1; each place to fill may be null.

ZQ_API void PrtGetCurPosV(uint32_t* column, uint32_t* line);
// Moves the cursor; 0 keeps that part of its place. A place outside the page is told in a message, and the
// cursor goes home.
ZQ_API void PrtSetCurPosV(uint32_t column, uint32_t line);
ZQ_API void PrtGetPageSizeV(uint32_t* columns, uint32_t* lines);
ZQ_API int32_t PrtGetPageNoI();
ZQ_API void PrtSetPageNoV(uint32_t number);  // a page that holds only its header gets a new one

enum _PrtStyleE : uint8_t {
  kPrtBold = 1,
  kPrtItalic = 2,
  kPrtUnderline = 4,
  kPrtInverse = 8,  // white characters, on black with kPrtOpaque
  kPrtOpaque = 16,
};
ZQ_API uint8_t PrtSetStyleC(uint8_t style);  // returns the former one
ZQ_API uint8_t PrtGetStyleC();

// The footer is the last lines of each page, which the handler of kEventPageFlushed fills. One line is left
// for the text. Before the job is open, setting its size does nothing: kEventBeforePrinting is the first
// place for it.
ZQ_API void PrtSetFooterSizeV(uint32_t lines);
ZQ_API uint32_t PrtGetFooterSizeU();
// Sets the report's title, which is copied and holds for later jobs, too. Null stands for the program's full
// name.
ZQ_API void PrtSetReportTitleV(const char16_t* title);
ZQ_API const char16_t* PrtGetReportTitlePsz();
ZQ_API bool PrtIsBeginOfVPPB();  // no character was written since the page was cleared
// Returns the printer's device context, or null for a preview and the raw device. Pictures are drawn on it in
// the handler of kEventBeforePageDrawn, behind the text, or of kEventBeforePageEnd, over it.
ZQ_API void* PrtGetDCH();
// With `on`, headers end with the column titles of the print group instead of a dash line, until the job
// ends.
ZQ_API void PrtSetColHeaderModeV(bool on);

// ---- "PRINTER.TBL" of the current folder: page size and control sequences of the raw device

ZQ_API void PrtReadXlateTblV();
ZQ_API void PrtDelXlateTblV();
inline constexpr uint32_t kPrtControlSequences = 2;  // the only table
// Returns the sequence 0, 1 or 2: at most 16 bytes, not always terminated, which stay the kernel's.
ZQ_API const char* PrtCnvChrPsz(uint32_t table, uint32_t code, uint32_t* length);
