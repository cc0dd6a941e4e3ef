// Printing: printers, their settings, documents. Pages are drawn with the calls of graphics.h; a document
// becomes one PDF file in the folder of its printer.
#pragma once

#include "platform/desktop/graphics.h"
#include "platform/desktop/resource.h"

namespace platform {

// ---- Settings of a printer. Only members whose bit is set in `fields` count.

inline constexpr uint32_t DM_ORIENTATION = 1, DM_PAPERSIZE = 2, DM_PAPERLENGTH = 4, DM_PAPERWIDTH = 8,
                          DM_SCALE = 0x10, DM_COPIES = 0x100, DM_DEFAULTSOURCE = 0x200,
                          DM_PRINTQUALITY = 0x400, DM_COLOR = 0x800, DM_DUPLEX = 0x1000,
                          DM_YRESOLUTION = 0x2000, DM_TTOPTION = 0x4000;
inline constexpr int16_t DMORIENT_PORTRAIT = 1, DMORIENT_LANDSCAPE = 2;
inline constexpr int16_t DMPAPER_LETTER = 1, DMPAPER_LEGAL = 5, DMPAPER_A3 = 8, DMPAPER_A4 = 9,
                         DMPAPER_A5 = 11;

struct DeviceMode {
  char16_t device_name[32] = {};
  uint16_t versions[2] = {};
  uint16_t size = 220, more_size = 0;
  uint32_t fields = 0;
  int16_t orientation = 0, paper_size = 0;
  int16_t paper_length = 0, paper_width = 0;      // tenths of a millimetre, instead of a paper size
  int16_t scale = 0, copies = 0;                  // only 100 and 1
  int16_t default_source = 0, print_quality = 0;  // these are kept, not obeyed
  int16_t color = 0, duplex = 0, y_resolution = 0, truetype_option = 0;
  uint8_t not_used[120] = {};
};
static_assert(sizeof(DeviceMode) == 220);

// ---- Printers

struct PrinterInfo {  // its texts stand in the same buffer, after the records
  const char16_t *name, *port, *driver, *comment;
};
inline constexpr uint32_t PRINTER_ENUM_LOCAL = 2, PRINTER_ENUM_CONNECTIONS = 4;
// Fills a buffer with PrinterInfo records; only level 2 is known. Returns false when it fails, also for a
// buffer smaller than `needed`. When no bytes are needed there is no printer.
bool EnumPrintersW(uint32_t flags, std::nullptr_t, uint32_t level, void* buffer, uint32_t size,
                   uint32_t& needed, uint32_t& count);

bool OpenPrinterW(const char16_t* name, Handle& printer, std::nullptr_t);  // the name without regard to case
bool ClosePrinter(Handle printer);

inline constexpr uint32_t DM_OUT_BUFFER = 2, DM_IN_PROMPT = 4, DM_IN_BUFFER = 8;
// Mode 0 returns the size of a device mode, DM_OUT_BUFFER fills one with the printer's settings, all three
// together show its properties and write the user's choice back. Without DM_IN_PROMPT the mode that comes in
// goes out as far as the printer can obey it. Returns IDOK or IDCANCEL, or a number below 0 for a failure.
int32_t DocumentPropertiesW(Handle owner, Handle printer, const char16_t* name, DeviceMode* out,
                            const DeviceMode* in, uint32_t mode, Language language = Language::kEnglish);

struct DeviceNames {  // places of the texts in the block, in units
  uint16_t driver = 0, device = 0, output = 0, is_default = 0;
};
inline constexpr uint32_t PD_RETURNDEFAULT = 0x400;
struct PrintDialog {
  Handle owner = nullptr;
  uint32_t flags = 0;
  Handle device_mode = nullptr, device_names = nullptr;  // global memory for the caller to free
};
// Gives the default printer's settings and names, and shows nothing. Returns true with null handles when
// there is no printer.
bool PrintDlgW(PrintDialog& dialog);

// ---- Documents

// `device` names the printer. Returns null for an unknown one and for one that is not ready.
Handle CreateDCW(const char16_t* driver, const char16_t* device, const char16_t* output,
                 const DeviceMode* mode);

struct DocumentInfo {
  const char16_t *name, *output, *data_type;  // only the name counts
};
// These return a number above 0 when they succeed. What is drawn outside a page is lost. A new page begins
// with the font and the colours of a fresh context; all else stays.
int32_t StartDocW(Handle context, const DocumentInfo& info);
int32_t StartPage(Handle context);
int32_t EndPage(Handle context);
int32_t EndDoc(Handle context);
std::u16string FinishedDocument(Handle context);  // the path of the last one that EndDoc has finished
int32_t AbortDoc(Handle context);                 // leaves no file, as does DeleteDC before EndDoc

// The abort procedure is called at the end of every page and of the document, with a code below 0 after a
// failure. It cancels the document by returning false.
inline constexpr int32_t SP_ERROR = -1, SP_OUTOFDISK = -4;
using AbortProcedure = bool (*)(Handle context, int32_t code);
int32_t SetAbortProc(Handle context, AbortProcedure procedure);

}  // namespace platform
