// The printer of a data instance's next jobs, its settings, and the print font. Device contexts and fonts are
// handles of the desktop.
#pragma once

#include "zqkrnl/base.h"

inline constexpr uint32_t kPrinterNameSize = 225, kPrinterOutputSize = 128;  // with the terminator
inline constexpr uint32_t kPrtFaceLength = 32;                               // without

// ---- Printers

struct _PrinterInfoS {
  const char16_t *name, *port, *driver, *comment;
};
// Lists the printers. `*printers` must be null at first, else this returns kBadParameter; it gets one block,
// texts included, that the caller frees with MemFreeF. Returns kNotFound without a printer, kOutOfMemory,
// kProtectionViolation when they cannot be listed.
ZQ_API ResultCode PrtEnumPrintersF(_PrinterInfoS** printers, uint32_t* count);
// Gives the name in kPrinterNameSize characters. Returns kNotFound without a printer, kBadParameter when it
// cannot be asked for.
ZQ_API ResultCode PrtGetDefaultPrinterF(char16_t* name);
ZQ_API ResultCode PrtGetCurPrinterNameF(char16_t* name);  // the default one until another is selected
// Selects a printer by its name, without regard to case; `output` may be null. Returns kNotFound,
// kOutOfMemory.
ZQ_API ResultCode PrtSelectPrinterF(const char16_t* name, const char16_t* output);

// ---- Settings. They last as long as the data instance.

struct _PrtSettingsS {
  char16_t printer[kPrinterNameSize];
  char16_t output[kPrinterOutputSize];
  void* device_mode;
  _PrtSettingsS* next;
};
// Adds settings. A device mode that is given is kept, not copied; null takes the printer's own. Returns null
// when it fails.
ZQ_API _PrtSettingsS* PrtAddPrinterSettingsP(const char16_t* name, const char16_t* output, void* device_mode);
// Returns the newest settings with exactly that name and, unless it is null, that output.
ZQ_API _PrtSettingsS* PrtFindPrinterSettingsP(const char16_t* name, const char16_t* output);

enum _PrtOptionE : uint32_t {
  kPrtAskUser = 0,      // the printer's own dialog
  kPrtOrientation = 1,  // 1 portrait, 2 landscape
  kPrtPaperSize = 2,    // 1 Letter, 5 Legal, 8 A3, 9 A4, 11 A5
  kPrtPaperLength = 4,  // in tenths of a millimetre, like the width; both instead of a size
  kPrtPaperWidth = 8,
  kPrtScale = 16,
  kPrtCopies = 256,
  kPrtPaperSource = 512,
  kPrtQuality = 1024,
  kPrtColour = 2048,
  kPrtDuplex = 4096,
  kPrtYResolution = 8192,
  kPrtTrueType = 16384,
};
// Sets one option of that printer; without a name, of the current one. Returns kNotFound, kOutOfMemory,
// kNotSupported also for more than one copy, another scale than 100 and other papers: copies are up to the
// caller.
ZQ_API ResultCode PrtSetupPrinterF(WindowHandle owner, const char16_t* name, uint32_t option, int32_t value);

// ---- Fonts

// Makes the print font and selects it; the former one is released. Returns null when it fails.
ZQ_API void* PrtCreatePrintFontH(void* context, const char16_t* face, uint32_t points);
ZQ_API void PrtReleasePrintFontV(void* context);  // deletes it, and selects the font that it replaced
ZQ_API void PrtReselectPrintFontV(void* context);
// The fonts of these two are not selected, and the caller deletes them. The style is that of prt.h.
ZQ_API void* PrtCreateDrawFontH(void* context, const char16_t* face, uint32_t points, int32_t width,
                                uint32_t style);
ZQ_API void* PrtCreateCompatibleSysFontH(bool fixed_pitch);  // like the screen's system font

// ---- Pixels and characters, from 0, of the font that is selected. Each place to fill may be null.

ZQ_API void PrtGetVPPSizeV(void* context, uint32_t* columns, uint32_t* lines);  // of the printable area
ZQ_API void PrtCnvPixToChrV(void* context, int32_t x, int32_t y, uint32_t* column, uint32_t* line);
ZQ_API int32_t PrtCnvChrToPixV(void* context, uint32_t column, uint32_t line, int32_t* x, int32_t* y);  // x
