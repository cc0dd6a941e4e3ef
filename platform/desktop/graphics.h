// Drawing: device contexts, the objects that are selected into them, shapes, text and bitmaps.
//
// A device context draws on a window, a bitmap or a printed page; that of the screen only measures. It
// belongs to the thread that made it. Coordinates are pixels unless SetMapMode says otherwise; right and
// bottom edges lie outside. Colours are 0x00BBGGRR. Handles of objects are never used again; a null, stale or
// foreign one gives the call's failure value.
#pragma once

#include <map>
#include <span>
#include <string>
#include <vector>

#include "platform/desktop/desktop.h"

namespace platform {

constexpr uint32_t RGB(uint32_t red, uint32_t green, uint32_t blue) { return red | green << 8 | blue << 16; }

// ---- Device contexts. GetDC and BeginPaint (desktop.h) give those of windows and of the screen.

Handle CreateCompatibleDC(Handle context);  // draws on the bitmap that is selected into it
bool DeleteDC(Handle context);
bool SaveDC(Handle context);
bool RestoreDC(Handle context, int32_t level);  // -1: as it was at the last SaveDC not yet restored

inline constexpr int32_t HORZRES = 8, VERTRES = 10, TEXTCAPS = 34, RASTERCAPS = 38, LOGPIXELSX = 88,
                         LOGPIXELSY = 90;
inline constexpr int32_t TC_SF_X_YINDEP = 0x20, TC_SA_CONTIN = 0x100, RC_STRETCHDIB = 0x2000;
int32_t GetDeviceCaps(Handle context, int32_t index);

// With MM_ANISOTROPIC a device unit is origin + logical unit x viewport extent / window extent, rounded.
// Fonts grow alike. The functions that set these values give the old ones in `former`, which may be null.
inline constexpr int32_t MM_TEXT = 1, MM_ANISOTROPIC = 8;
int32_t SetMapMode(Handle context, int32_t mode);  // returns the former mode
bool SetWindowExtEx(Handle context, int32_t x, int32_t y, Point* former);
bool SetViewportExtEx(Handle context, int32_t x, int32_t y, Point* former);
bool SetViewportOrgEx(Handle context, int32_t x, int32_t y, Point* former);

// Sets the context's own clipping, and null takes it away. The region is copied and counts in device units.
bool SelectClipRgn(Handle context, Handle region);
bool ExcludeClipRect(Handle context, int32_t left, int32_t top, int32_t right, int32_t bottom);
bool IntersectClipRect(Handle context, int32_t left, int32_t top, int32_t right, int32_t bottom);

// ---- Objects

// Returns the former object of that kind. A selected object that is deleted lives on until it is replaced.
Handle SelectObject(Handle context, Handle object);
bool DeleteObject(Handle object);  // stock objects stay, which is no failure

inline constexpr int32_t WHITE_BRUSH = 0, LTGRAY_BRUSH = 1, GRAY_BRUSH = 2, BLACK_BRUSH = 4, NULL_BRUSH = 5,
                         BLACK_PEN = 7, NULL_PEN = 8, SYSTEM_FONT = 13, SYSTEM_FIXED_FONT = 16;
Handle GetStockObject(int32_t index);

Handle CreateSolidBrush(uint32_t color);
inline constexpr int32_t HS_BDIAGONAL = 3, HS_DIAGCROSS = 5;
Handle CreateHatchBrush(int32_t kind, uint32_t color);
Handle CreateRectRgn(int32_t left, int32_t top, int32_t right, int32_t bottom);

inline constexpr int32_t COLOR_BACKGROUND = 1, COLOR_ACTIVECAPTION = 2, COLOR_INACTIVECAPTION = 3,
                         COLOR_MENU = 4, COLOR_WINDOW = 5, COLOR_WINDOWFRAME = 6, COLOR_MENUTEXT = 7,
                         COLOR_WINDOWTEXT = 8, COLOR_CAPTIONTEXT = 9, COLOR_HIGHLIGHT = 13,
                         COLOR_HIGHLIGHTTEXT = 14, COLOR_BTNFACE = 15, COLOR_BTNSHADOW = 16,
                         COLOR_GRAYTEXT = 17, COLOR_BTNTEXT = 18, COLOR_INACTIVECAPTIONTEXT = 19,
                         COLOR_BTNHIGHLIGHT = 20;
inline constexpr int32_t kSystemColors = 31;
uint32_t GetSysColor(int32_t index);
// Returns a brush that belongs to the system and follows its colour. Calls that take a brush also take the
// number of the colour + 1, as classes do.
Handle GetSysColorBrush(int32_t index);

// ---- Shapes. The pen draws one pixel (one logical unit) wide.

bool FillRect(Handle context, const Rect& rectangle, Handle brush);
bool FrameRect(Handle context, const Rect& rectangle, Handle brush);
bool InvertRect(Handle context, const Rect& rectangle);
bool DrawFocusRect(Handle context, const Rect& rectangle);  // a second call removes it

// These draw the outline with the pen and the inside with the brush. With the null pen a shape is one pixel
// less wide and high.
bool Rectangle(Handle context, int32_t left, int32_t top, int32_t right, int32_t bottom);
bool RoundRect(Handle context, int32_t left, int32_t top, int32_t right, int32_t bottom, int32_t corner_width,
               int32_t corner_height);
bool Ellipse(Handle context, int32_t left, int32_t top, int32_t right, int32_t bottom);
bool MoveToEx(Handle context, int32_t x, int32_t y, Point* former);
bool LineTo(Handle context, int32_t x, int32_t y);  // without the last point

inline constexpr uint32_t PATCOPY = 0xF00021, SRCCOPY = 0xCC0020, SRCAND = 0x8800C6;
bool PatBlt(Handle context, int32_t x, int32_t y, int32_t width, int32_t height, uint32_t code);
bool BitBlt(Handle context, int32_t x, int32_t y, int32_t width, int32_t height, Handle source,
            int32_t source_x, int32_t source_y, uint32_t code);
bool StretchBlt(Handle context, int32_t x, int32_t y, int32_t width, int32_t height, Handle source,
                int32_t source_x, int32_t source_y, int32_t source_width, int32_t source_height,
                uint32_t code);
bool DrawIcon(Handle context, int32_t x, int32_t y, Handle icon);

// ---- Fonts

struct LogFont {
  int32_t height = 0;  // below 0: of the characters, above: of the cell, 0: as the system font
  int32_t width = 0;   // average; 0: as the face has it
  int32_t escapement = 0, orientation = 0;
  int32_t weight = 0;
  uint8_t italic = 0, underline = 0, strike_out = 0;
  uint8_t character_set = 0, output_precision = 0, clip_precision = 0, quality = 0;
  uint8_t pitch_and_family = 0;
  char16_t face[32] = {};
  bool operator==(const LogFont&) const = default;
};
static_assert(sizeof(LogFont) == 92);

inline constexpr uint8_t DEFAULT_PITCH = 0, FIXED_PITCH = 1, VARIABLE_PITCH = 2;
inline constexpr uint8_t ANSI_CHARSET = 0, DEFAULT_CHARSET = 1, SYMBOL_CHARSET = 2;
inline constexpr uint8_t CLIP_CHARACTER_PRECIS = 1, CLIP_STROKE_PRECIS = 2, CLIP_MASK = 0xF,
                         CLIP_LH_ANGLES = 0x10, CLIP_EMBEDDED = 0x80;
inline constexpr uint8_t DRAFT_QUALITY = 1, PROOF_QUALITY = 2;
inline constexpr int32_t FW_NORMAL = 400, FW_BOLD = 700;

Handle CreateFontIndirectW(const LogFont& description);
Handle CreateFontW(int32_t height, int32_t width, int32_t escapement, int32_t orientation, int32_t weight,
                   bool italic, bool underline, bool strike_out, uint32_t character_set,
                   uint32_t output_precision, uint32_t clip_precision, uint32_t quality,
                   uint32_t pitch_and_family, const char16_t* face);

struct TextMetrics {
  int32_t height, ascent, descent;  // height = ascent + descent
  int32_t internal_leading, external_leading;
  int32_t average_width, maximum_width;
  int32_t weight;
  bool italic, underlined, struck_out;
  uint8_t pitch_and_family;  // TMPF_ bits, family in the high nibble
  uint8_t character_set;
};
inline constexpr uint8_t TMPF_FIXED_PITCH = 1, TMPF_TRUETYPE = 4;  // the first is set for *variable* pitch
bool GetTextMetricsW(Handle context, TextMetrics& metrics);
int32_t GetTextFaceW(Handle context, int32_t size, char16_t* buffer);  // returns the length copied

// EnumFontFamiliesExW calls this for each font. When it returns 0 the enumeration ends, and returns 0, too.
using FontCallback = int32_t (*)(const LogFont& description, const TextMetrics& metrics, uint32_t type,
                                 int64_t value);
inline constexpr uint32_t RASTER_FONTTYPE = 1, DEVICE_FONTTYPE = 2, TRUETYPE_FONTTYPE = 4;
// Lists one font of every family, or with a face all its styles and sizes.
int32_t EnumFontFamiliesExW(Handle context, const LogFont& description, FontCallback callback, int64_t value,
                            uint32_t flags);

// ---- Text

uint32_t SetTextColor(Handle context, uint32_t color);  // these three return the former value
uint32_t SetBkColor(Handle context, uint32_t color);
inline constexpr int32_t TRANSPARENT = 1, OPAQUE = 2;
int32_t SetBkMode(Handle context, int32_t mode);
uint32_t GetBkColor(Handle context);
inline constexpr uint32_t kNoColor = ~0u;
uint32_t GetNearestColor(Handle context, uint32_t color);

bool GetTextExtentPoint32W(Handle context, const char16_t* text, int32_t length, Point& size);
// `x` and `y` are the top left corner of the first cell.
bool TextOutW(Handle context, int32_t x, int32_t y, const char16_t* text, int32_t length);
inline constexpr uint32_t ETO_OPAQUE = 2;  // fills the rectangle with the background colour first
bool ExtTextOutW(Handle context, int32_t x, int32_t y, uint32_t options, const Rect* rectangle,
                 const char16_t* text, int32_t length, std::nullptr_t);

inline constexpr uint32_t DT_LEFT = 0, DT_CENTER = 1, DT_RIGHT = 2, DT_VCENTER = 4, DT_BOTTOM = 8,
                          DT_WORDBREAK = 0x10, DT_SINGLELINE = 0x20, DT_EXPANDTABS = 0x40, DT_TABSTOP = 0x80,
                          DT_CALCRECT = 0x400, DT_NOPREFIX = 0x800;
// Returns the height of the text. The length -1 stands for all up to the terminator. With DT_TABSTOP, bits 8
// to 15 hold the distance of the tabs in average characters and are no flags. DT_CALCRECT draws nothing and
// gives the rectangle the text's size.
int32_t DrawTextW(Handle context, const char16_t* text, int32_t length, Rect& rectangle, uint32_t flags);

// ---- Bitmaps

Handle CreateCompatibleBitmap(Handle context, int32_t width, int32_t height);  // white at first

struct BitmapInfo {
  int32_t width, height, bits_per_pixel;
};
bool GetObjectW(Handle bitmap, BitmapInfo& info);
bool GetObjectW(Handle font, LogFont& description);  // as it was created

struct Picture {
  int32_t width = 0, height = 0;
  std::vector<uint32_t> pixels = {};  // 0xAARRGGBB in rows from the top
};
// Reads a PNG or BMP file in memory, or a device-independent bitmap without file header (as on the
// clipboard). The picture is empty when the bytes are none of these.
Picture ReadPicture(std::span<const uint8_t> bytes);
std::vector<uint8_t> WritePng(const Picture& picture);
std::vector<uint8_t> WriteDib(const Picture& picture);  // without file header

Handle CreateBitmapFromPicture(const Picture& picture);  // null for an empty one
Picture GetBitmapPicture(Handle bitmap);
Handle CreateIconFromPicture(Picture picture);  // alpha decides what shows; lives as long as the process

}  // namespace platform
