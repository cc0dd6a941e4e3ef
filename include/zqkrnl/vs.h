// Virtual screens: grids of character cells with a cursor, colours, a viewport and a selection. Output only
// marks what has changed; VsCommitChgF has the screen's window repaint it.
//
// Columns and lines count from 1. A screen belongs to its data instance. For anything that is no screen,
// functions return kBadHandle, null or false. Places to fill may be null.
#pragma once

#include "zqkrnl/fldtypes.h"

namespace platform {
struct PaintRecord;
}

// The mode tells what happens when the cursor passes the last line.
enum _VsModeE : uint32_t {
  kVsWraps = 0,    // it goes back to line 1
  kVsScrolls = 1,  // the top line is lost
  // The screen shows a part of a text of any length, whose other lines lie in a temporary file. The number of
  // lines above the screen is its *overflow position*. Whatever moves such lines may return
  // kTemporaryFileError, and has then lost none.
  kVsOverflows = 2,
};

enum _VsColorE : uint32_t {
  kVsBlack,
  kVsWhite,
  kVsBlue,
  kVsRed,
  kVsMagenta,
  kVsGreen,
  kVsCyan,
  kVsYellow,
  kVsDarkGrey,
  kVsNearBlack,
  kVsNavy,
  kVsMaroon,
  kVsPurple,
  kVsDarkGreen,
  kVsTeal,
  kVsOlive,
};

struct _VsCellS {
  char16_t character;
  uint8_t attribute;  // foreground colour in the high nibble, background in the low one
  uint8_t spare;      // carried along
};
inline constexpr uint32_t kVsMostCells = 120000;

// ---- Life

// Makes a blank screen, black on white, in the default font, with the main window as its window. Returns null
// after an internal error: no cells, more than kVsMostCells, no memory, no temporary file.
ZQ_API _VsScrnS* VsCreateScrnH(uint32_t columns, uint32_t lines, uint32_t mode);
ZQ_API _VsScrnS* VsCreateNewInstH(_VsScrnS* screen);  // a blank one of the same size and mode
ZQ_API ResultCode VsDelScrnF(_VsScrnS* screen);
ZQ_API _VsScrnS* VsValidVsHndH(void* screen);
ZQ_API ResultCode VsGetVsSizeF(_VsScrnS* screen, uint32_t* columns, uint32_t* lines);
ZQ_API uint32_t VsGetChrIntSizeU();  // the size of a _VsCellS
// Sets the mode to `flags & kVsOverflows`. No temporary file is made here.
ZQ_API ResultCode VsSetFlagF(_VsScrnS* screen, uint32_t flags);
// The style is a number that is kept for the caller. One above 15 gives kBadParameter.
ZQ_API ResultCode VsGetStyleF(_VsScrnS* screen, uint32_t* style);
ZQ_API ResultCode VsSetStyleF(_VsScrnS* screen, uint32_t style);

// ---- Window, font, viewport

ZQ_API ResultCode VsGetWndF(_VsScrnS* screen, WindowHandle* window);
ZQ_API ResultCode VsSetWndF(_VsScrnS* screen, WindowHandle window);        // measures the font again
ZQ_API ResultCode VsFindVsByWndF(WindowHandle window, _VsScrnS** screen);  // the newest; or kNotFound
ZQ_API void* VsGetFontH(_VsScrnS* screen);
// Sets the font, which stays the caller's. Null stands for that of the settings DefaultQhFontName and
// DefaultQhFontSize.
ZQ_API ResultCode VsSetFontF(_VsScrnS* screen, void* font);

// The viewport's origin is the cell at the window's top left.
ZQ_API ResultCode VsGetViewPortOrgF(_VsScrnS* screen, uint32_t* column, uint32_t* line);
// Moves the origin and marks everything as changed. Returns kBadHandle for a place outside the screen.
ZQ_API ResultCode VsSetViewPortOrgF(_VsScrnS* screen, uint32_t column, uint32_t line);
// Moves the origin and scrolls the window's content. Returns kBadPosition for a place outside the screen.
ZQ_API ResultCode VsScrollVwpOrgF(_VsScrnS* screen, uint32_t column, uint32_t line);
// Gives the size of the window, in pixels.
ZQ_API ResultCode VsGetVwpSizeF(_VsScrnS* screen, int32_t* width, int32_t* height);

// These convert between client pixels and cells, which count from 0 at the viewport's origin. Line 0 begins
// below the font's leading. A null screen stands for one in the default font.
ZQ_API ResultCode VsCnvChrPosToPixF(_VsScrnS* screen, int32_t column, int32_t line, int32_t* x, int32_t* y);
ZQ_API ResultCode VsCnvPixToChrPosF(_VsScrnS* screen, int32_t x, int32_t y, int32_t* column, int32_t* line);

// ---- Cursor and colours

ZQ_API ResultCode VsGetCursPosF(_VsScrnS* screen, uint32_t* column, uint32_t* line);
ZQ_API ResultCode VsSetCursPosF(_VsScrnS* screen, uint32_t column, uint32_t line);  // kBadPosition outside
ZQ_API ResultCode VsAdvanceCursPosF(_VsScrnS* screen);  // after the last column: a new line
ZQ_API ResultCode VsNewLineF(_VsScrnS* screen);
// The colours hold for what is written from now on. What is no _VsColorE gives kBadParameter.
ZQ_API ResultCode VsGetFGndColorF(_VsScrnS* screen, uint32_t* color);
ZQ_API ResultCode VsSetFGndColorF(_VsScrnS* screen, uint32_t color);
ZQ_API ResultCode VsGetBGndColorF(_VsScrnS* screen, uint32_t* color);
ZQ_API ResultCode VsSetBGndColorF(_VsScrnS* screen, uint32_t color);

// ---- Writing at the cursor

// Writes a character. A tab writes blanks up to column 9, 17, 25 ... CR and LF each begin a new line, except
// right after the cursor has gone to a new line by itself.
ZQ_API ResultCode VsPrintChrF(_VsScrnS* screen, char16_t character);
// Does the same, but after the last column it goes on at the start of the same line.
ZQ_API ResultCode VsPrintChrWithLineWrapF(_VsScrnS* screen, char16_t character);
ZQ_API ResultCode VsPrintStrF(_VsScrnS* screen, const char16_t* text);
// Writes a text. It breaks before words that would pass the width, and ends with a new line. Returns the
// number of lines; a null screen only counts them.
ZQ_API uint32_t VsPrintStrWordWrapU(_VsScrnS* screen, const char16_t* text, uint32_t width);

// These leave the cursor where it is.
ZQ_API ResultCode VsGetChrF(_VsScrnS* screen, char16_t* character);
ZQ_API ResultCode VsInsChrF(_VsScrnS* screen, char16_t character);  // the line's last cell is lost
ZQ_API ResultCode VsDelOneChrF(_VsScrnS* screen);
ZQ_API ResultCode VsEmptyToEolF(_VsScrnS* screen);  // to the end of the line
ZQ_API ResultCode VsEmptyToEosF(_VsScrnS* screen);  // to the end of the screen

ZQ_API ResultCode VsClsF(_VsScrnS* screen);  // black on white whatever the colours are; the cursor goes home

// These copy cells of one line. They return kBadParameter when they lie outside the screen or reach its last
// column.
ZQ_API ResultCode VsCopyVsToBufF(_VsScrnS* screen, uint32_t column, uint32_t line, void* cells,
                                 uint32_t bytes);
ZQ_API ResultCode VsCopyBufToVsF(_VsScrnS* screen, uint32_t column, uint32_t line, const void* cells,
                                 uint32_t bytes);

// ---- Lines

// These move the lines of the screen. What leaves it is lost, in every mode. Moving them by the screen's
// height or more changes no cell.
ZQ_API ResultCode VsScrollUpNLineF(_VsScrnS* screen, uint32_t count);
ZQ_API ResultCode VsScrollDownNLineF(_VsScrnS* screen, uint32_t count);
ZQ_API ResultCode VsScrollUpF(_VsScrnS* screen);
ZQ_API ResultCode VsScrollDownF(_VsScrnS* screen);

ZQ_API ResultCode VsInsLineF(_VsScrnS* screen);  // a blank one at the cursor
ZQ_API ResultCode VsDelOneLineF(_VsScrnS* screen);
// Makes the rest of the cursor's line a line of its own, to whose start the cursor goes. Returns
// kBadParameter on the last line in mode kVsWraps.
ZQ_API ResultCode VsSplitLineF(_VsScrnS* screen);
// Appends the cursor's line to the one *above*; what does not fit is lost. The cursor goes to the seam.
ZQ_API ResultCode VsJoinLineWithNextF(_VsScrnS* screen);

// Gives the length of a line without trailing blanks. A line outside the screen stands for the cursor's.
ZQ_API ResultCode VsGetLineSizeF(_VsScrnS* screen, uint32_t line, uint32_t* length);
ZQ_API ResultCode VsGetOvlPosF(_VsScrnS* screen, uint32_t* lines_above);

// ---- The whole text. Reading leaves the screen where it shows the line that was read last.

ZQ_API ResultCode VsGetNbOfLineF(_VsScrnS* screen, uint32_t* count);  // without the empty ones after its end
// Gives the length of the text, in which empty lines *on* the screen count nothing. So it is not the room
// that VsGetVsTxtF needs.
ZQ_API ResultCode VsComputeTxtSizeF(_VsScrnS* screen, uint32_t line_end_length, uint32_t* length);
// Copies a line without trailing blanks; the buffer has room for columns + 1. Returns kBadParameter when the
// text has no such line.
ZQ_API ResultCode VsGetLineTxtF(_VsScrnS* screen, uint32_t line, char16_t* buffer);
// Copies every line with a CR after it. With kBufferTooShort the buffer holds what fits, terminated.
ZQ_API ResultCode VsGetVsTxtF(_VsScrnS* screen, char16_t* buffer, uint32_t size);

// ---- Painting

inline constexpr int32_t kVsOpaque = -1;
// Draws the cells and the selection under the rectangle of a paint request, `line_offset` lines further down.
// A white background lets the window's own show through, unless `background` is kVsOpaque.
ZQ_API ResultCode VsPaintWndF(_VsScrnS* screen, const platform::PaintRecord* paint, int32_t line_offset,
                              int32_t background);
ZQ_API ResultCode VsCommitChgF(_VsScrnS* screen);     // a screen without window keeps its changes for later
ZQ_API ResultCode VsCancelUpdateF(_VsScrnS* screen);  // forgets what has changed

// ---- Selection and clipboard. Each end is a cell of the screen at an overflow position; the cell at the end
// is not selected.

inline constexpr uint32_t kVsKeepHeight = 0xFFFFFFFF;
// Selects the text between two ends, which may come in either order; a start column or line of 0 removes the
// selection. With `full_height` it covers the room between the lines, too. Returns kBadParameter beyond the
// screen.
ZQ_API ResultCode VsSetSelectAreaF(_VsScrnS* screen, uint32_t full_height, uint32_t start_position,
                                   uint32_t start_column, uint32_t start_line, uint32_t end_position,
                                   uint32_t end_column, uint32_t end_line);
ZQ_API ResultCode VsGetSelectAreaF(_VsScrnS* screen, uint32_t* start_position, uint32_t* start_column,
                                   uint32_t* start_line, uint32_t* end_position, uint32_t* end_column,
                                   uint32_t* end_line);
ZQ_API bool VsIsSelectAreaF(_VsScrnS* screen);  // whether at least one cell is selected
ZQ_API ResultCode VsResetSelectAreaF(_VsScrnS* screen);

// Returns kNotFound when there is nothing to copy or paste, kInUse when the clipboard cannot be opened.
ZQ_API ResultCode VsCopyToClipboardF(_VsScrnS* screen);
// Pastes. The rest of the cursor's line comes after the pasted text, with `insert` or without. What is too
// long for a line goes on in a new one.
ZQ_API ResultCode VsPasteFromClipboardF(_VsScrnS* screen, uint32_t insert);
// Deletes the selected text without copying it. The caller removes the selection.
ZQ_API ResultCode VsCutF(_VsScrnS* screen);
