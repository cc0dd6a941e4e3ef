// What tests see of the desktop and change in it, until ResetAll (tests/support/reset_all.h). Nobody else
// does.
//
// tests/support/desktop_driver.h has a user's input, the clock and pictures; witness.h tells tests what
// happens.
#pragma once

#include <map>
#include <span>
#include <string>
#include <vector>

#include "platform/desktop/printing.h"

namespace platform {

// ---- Drawing

// Text is measured by cells instead of fonts, and drawn as patterns made of the characters' codes. Every
// picture is then the same on every machine.
void UseFixedMetrics(bool use);
struct FontCell {
  int32_t width, height, ascent;
  int32_t internal_leading = 0, external_leading = 0;
};
// Sets the cell for a face (empty: every face) and a height as asked for in its description (0: every
// height).
void SetFontCell(std::u16string_view face, int32_t height, const FontCell& cell);

// What GetDeviceCaps and EnumFontFamiliesExW give instead of what the device has.
struct DeviceTraits {
  std::map<int32_t, int32_t> caps = {};
  struct Font {
    LogFont description;
    uint32_t type = TRUETYPE_FONTTYPE;
  };
  std::vector<Font> fonts = {};
};
void SetScreenTraits(DeviceTraits traits);
void SetNearestColor(uint32_t color, uint32_t available);  // the screen has another instead
void SetSysColor(int32_t index, uint32_t color);

struct DrawingCall {
  enum Kind { kText, kFill, kFrame, kLine, kCopy, kInvert } kind;
  Handle target;               // window, bitmap, or device context of a page
  Rect place;                  // in pixels of the target; for a text its cells
  uint32_t color, background;  // kNoColor for none
  std::u16string text;
  LogFont font;
};
void RecordDrawing(bool record);                       // on: forgets what was recorded
std::vector<DrawingCall> DrawingCalls(Handle target);  // null: all

// ---- Printing

struct Printer {  // as the settings describe one
  std::u16string name;
  std::string folder = {};  // on the host
  std::u16string port = u"PDF", driver = u"PDF", comment = {};
  int32_t dots_per_inch = 300;
  int16_t paper_size = DMPAPER_A4;
  int32_t margin = 50;  // tenths of a millimetre
  bool is_default = false, is_ready = true;
  DeviceTraits traits = {};
};
void SetPrinters(std::vector<Printer> printers);

struct PrintJob {
  enum State { kOpen, kFinished, kAborted };
  std::u16string name, printer;
  DeviceMode mode;
  std::vector<std::vector<DrawingCall>> pages;
  State state;
  std::string file;  // on the host
};
std::vector<PrintJob> PrintJobs();  // begun since RecordDrawing(true)

namespace driver {

// ---- The screen

void SetMetric(int32_t index, int32_t value);  // SM_ numbers
void SetDialogBaseUnits(int32_t horizontal, int32_t vertical);
std::u16string StatusText(Handle status_bar, uint32_t part);

// ---- The clipboard, as another program uses it. The bytes of CF_BITMAP are those of CF_DIB.

void SetClipboard(uint32_t format, std::span<const uint8_t> bytes);  // in the place of all that is there
std::vector<uint8_t> ReadClipboard(uint32_t format);                 // empty when there is none
void SetClipboardText(std::u16string_view text);
std::u16string ClipboardText();
void HoldClipboard(bool hold);  // open, so that nobody else can open it

}  // namespace driver

// ---- Steps of ResetAll that need what a file keeps to itself. Some name what was left open.

void ResetDrawing(std::vector<std::string>& left_open);
void ResetMenus(std::vector<std::string>& left_open);
void ResetPrinting(std::vector<std::string>& left_open);
void ResetFonts();
void ResetMetrics();
void ResetDevices();
void ResetClipboard();

}  // namespace platform
