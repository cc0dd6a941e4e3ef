// The record of a virtual screen, and what the files about screens and their windows share.
//
// A screen of the mode kVsOverflows is a text seen through a window:
//
//     stack above  |  the screen's lines  |  stack below  |  what a source has not given yet
//
// An empty last line is *free*, no part of the text, when nothing follows it. Only a free line is ever
// dropped.
#pragma once

#include <algorithm>
#include <memory>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "platform/desktop/desktop.h"
#include "platform/text.h"
#include "ui/screens/overflow_file.h"
#include "zqkrnl/vs.h"

struct _VsEdtS;

namespace screens {

inline constexpr uint32_t kTabWidth = 8;
inline constexpr uint8_t kBlackOnWhite = kVsBlack << 4 | kVsWhite;

struct Position {
  uint32_t column = 1, line = 1;
  bool operator==(const Position&) const = default;
};

// A place in a text: a cell of the screen when that had `overflow` lines above it.
struct TextPlace {
  uint32_t overflow = 0, column = 0, line = 0;

  bool IsSet() const { return column != 0 && line != 0; }
  int64_t TextLine() const { return int64_t{overflow} + line; }
  std::pair<int64_t, uint32_t> Order() const { return {TextLine(), column}; }
  bool operator==(const TextPlace&) const = default;
};

struct Selection {
  TextPlace start, end;  // in the order of the text
  bool operator==(const Selection&) const = default;
};

// Where a text goes on that has not been read in full.
struct LineSource {
  uint32_t (*fetch)(_VsEdtS* editor) = nullptr;  // null once it has no more
  _VsEdtS* editor = nullptr;
  bool is_writing = false;
};

}  // namespace screens

struct _VsScrnS {
  static constexpr char16_t kFirstGuard = u'b', kLastGuard = u'e';

  uint32_t columns = 0, lines = 0, mode = kVsWraps;
  std::vector<_VsCellS> cells;  // line by line, between two guards
  screens::Position cursor, viewport;
  uint8_t attribute = screens::kBlackOnWhite, style = 0;

  WindowHandle window = nullptr;
  platform::Handle font = nullptr;                       // borrowed
  int32_t cell_width = 0, cell_height = 0, leading = 0;  // pixels
  platform::Rect changed;                                // cells from 0
  screens::Selection selection;
  bool selects_full_height = false;

  screens::OverflowFile overflow;
  screens::LineSource source;
  bool* has_wrapped = nullptr;  // the data instance's: the cursor has just gone to a new line by itself

  int32_t Pitch() const { return cell_height + leading + 1; }
  _VsCellS Blank() const { return {u' ', attribute, 0}; }
  uint32_t LinesAbove() const { return overflow.Count(screens::kAbove); }
  bool Contains(screens::Position place) const {
    return place.column - 1 < columns && place.line - 1 < lines;
  }
  screens::TextPlace CursorPlace() const { return {LinesAbove(), cursor.column, cursor.line}; }
  // Returns whether the text goes on below the last line.
  bool GoesOn() const { return overflow.Count(screens::kBelow) > 0 || source.fetch; }

  std::span<const _VsCellS> Line(uint32_t line) const {
    return std::span(cells).subspan(1 + size_t{line - 1} * columns, columns);
  }
  uint32_t LengthOfLine(uint32_t line) const { return screens::LengthOf(Line(line)); }

  // These two are the only ways to write cells, and mark them as changed. The first gives at most the rest of
  // the line.
  std::span<_VsCellS> Change(screens::Position from, uint32_t count = ~0u);
  std::span<_VsCellS> ChangeLines(uint32_t first, uint32_t last);
  void MarkAll() { changed = {0, 0, static_cast<int32_t>(columns), static_cast<int32_t>(lines)}; }
};

namespace screens {

// A screen's record stays while it is held. Sources, message boxes and painting run other people's code,
// which may delete the screen. Hold returns null for a bad handle, and reports damaged guards.
using HeldScreen = std::shared_ptr<_VsScrnS>;
HeldScreen Hold(const void* handle);

// Runs the work on the screen with that handle. Returns what the work returns, kSuccess when that is nothing,
// or kBadHandle without a screen.
template <class Work>
ResultCode WithScreen(const void* handle, Work work) {
  const HeldScreen screen = Hold(handle);
  if (!screen) return kBadHandle;
  if constexpr (std::is_void_v<decltype(work(*screen))>) {
    work(*screen);
    return kSuccess;
  } else {
    return work(*screen);
  }
}

template <class Value>
void Tell(Value* place_or_null, std::type_identity_t<Value> value) {
  if (place_or_null) *place_or_null = value;
}

// Gives the screen its cursor and its colours back at the end of the scope.
class PenKeeper {
 public:
  explicit PenKeeper(_VsScrnS& screen)
      : screen_(screen), cursor_(screen.cursor), attribute_(screen.attribute) {}
  ~PenKeeper() {
    screen_.cursor = cursor_;
    screen_.attribute = attribute_;
  }
  PenKeeper(const PenKeeper&) = delete;

 private:
  _VsScrnS& screen_;
  const Position cursor_;
  const uint8_t attribute_;
};

// A character of two units takes two cells.
using platform::IsFirstHalf, platform::IsSecondHalf;

// ---- Cells and pixels, from 0 at the viewport's origin

platform::Point PixelOfCell(const _VsScrnS& screen, int64_t column, int64_t line);
platform::Point CellOfPixel(const _VsScrnS& screen, platform::Point pixel);
platform::Rect ClientArea(WindowHandle window);  // empty without one
void Commit(_VsScrnS& screen);

// ---- Writing at the cursor

void ClearScreen(_VsScrnS& screen);
void ClearRestOfLine(_VsScrnS& screen);
void InsertCell(_VsScrnS& screen, char16_t character);
void DeleteCells(_VsScrnS& screen, uint32_t count);
ResultCode AdvanceCursor(_VsScrnS& screen);
ResultCode NewLine(_VsScrnS& screen);
// Writes as many units as the line has room for, whatever they mean, but no half of a character. The cursor
// stays. Returns their number.
size_t WriteInLine(_VsScrnS& screen, std::u16string_view text);
std::u16string_view PartThatFits(std::u16string_view text, uint32_t columns);
// Returns the line with the blanks that printing it from column 1 gives for its tabs.
std::u16string ExpandTabs(std::u16string_view line);

// ---- Lines

// Lets the source write into that line, which is blank.
void FetchLine(_VsScrnS& screen, uint32_t line);
// These move the screen over its text by one line; back only when there is one above.
ResultCode StepForward(_VsScrnS& screen);
ResultCode StepBack(_VsScrnS& screen);
ResultCode GoToPosition(_VsScrnS& screen, uint32_t lines_above);
void ScrollUp(_VsScrnS& screen, uint32_t count);
// Changes the number of lines, at most to what a screen may have. Lines leave at the lower end, or come in
// there.
ResultCode SetHeight(_VsScrnS& screen, uint32_t lines);

ResultCode DeleteLine(_VsScrnS& screen);
// Puts two lines in the place of the cursor's, or changes nothing. The cursor goes to the start of the
// second.
ResultCode BreakLine(_VsScrnS& screen, const Row& first, const Row& second);
ResultCode SplitLine(_VsScrnS& screen);
Row RestOfLine(const _VsScrnS& screen);  // from the cursor on, filled up to a whole line
// JoinWithLineAbove puts the cursor's line after the text of the one above, which counts as at least
// `least_length` long. What does not fit is dropped or, with kRefuse, returns kDestinationFull and changes
// nothing.
enum class Overlong { kDrop, kRefuse };
ResultCode JoinWithLineAbove(_VsScrnS& screen, Overlong overlong, uint32_t least_length = 0);

uint32_t CountLines(const _VsScrnS& screen);  // as far as the text is known
// Moves the screen until it shows that line of the text, and reads it without trailing blanks.
ResultCode ReadLine(_VsScrnS& screen, uint32_t text_line, std::u16string& text);
ResultCode ReadText(_VsScrnS& screen, std::u16string& text);  // with a CR after every line

// ---- Selection

void Select(_VsScrnS& screen, TextPlace one_end, TextPlace other_end);  // unset places: none
bool HasSelection(const _VsScrnS& screen);

}  // namespace screens
