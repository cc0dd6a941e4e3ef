// Writing characters into a screen, and clearing them.
#include <cstring>

#include "foundation/errors/internal_error.h"
#include "foundation/text/fixed_text.h"
#include "ui/screens/screen.h"

using namespace screens;

namespace {

// Writes characters at the cursor, moves it on and clears cells. Printing runs from Print through
// AdvanceCursor to NewLine, which at the last line wraps, scrolls or steps on according to the
// screen's mode. AdvanceCursor and Print share has_wrapped, so that a line end right after an
// automatic wrap does not break the line twice. Cells are written through Change and ChangeLines,
// which also mark them for painting.
constexpr uint32_t kUnknownMode = Place(Module::VSMAIN1, 10), kLineNotStored = Place(Module::VSMAIN1, 9),
                   kNoBreak = Place(Module::VSMAIN1, 17), kWordNotPrinted = Place(Module::VSMAIN1, 18),
                   kNoLastBreak = Place(Module::VSMAIN1, 19);

// What follows a character in the last column: the next line, or column 1 of the same one.
enum class AtLineEnd { kNextLine, kSameLine };

ResultCode Print(_VsScrnS& screen, char16_t character, AtLineEnd at_end) {
  if (character == u'\t') {
    ResultCode result;
    // Writes at least one blank and stops at a tab stop: from column 6 it fills 6, 7 and 8 and
    // ends at 9. A wrap to column 1 ends it too.
    do {
      result = Print(screen, u' ', at_end);
    } while (result == kSuccess && (screen.cursor.column - 1) % kTabWidth != 0);
    return result;
  }
  // Every character uses the flag up, so just the first CR or LF after a wrap is swallowed. On 80
  // columns, 80 letters and a CR end at the start of the next line, not one further down.
  const bool had_wrapped = std::exchange(*screen.has_wrapped, false);
  if (character == u'\r' || character == u'\n') return had_wrapped ? kSuccess : NewLine(screen);

  _VsCellS& cell = screen.Change(screen.cursor, 1).front();
  cell = {character, screen.attribute, cell.spare};
  if (at_end == AtLineEnd::kNextLine || screen.cursor.column < screen.columns) return AdvanceCursor(screen);
  // The flag stays false here, so a CR that follows does start a new line.
  screen.cursor.column = 1;
  return kSuccess;
}

// Stops at the first failure; what was written before it stays.
ResultCode Print(_VsScrnS& screen, std::u16string_view text) {
  for (char16_t character : text)
    if (const ResultCode result = Print(screen, character, AtLineEnd::kNextLine)) return result;
  return kSuccess;
}

// Bytes beyond the whole cells reach into one cell more, and the check keeps room for it: from
// column 71 of 80, at most 9 whole cells pass.
bool MayCopy(const _VsScrnS& screen, Position from, const void* buffer, uint32_t bytes) {
  return buffer && screen.Contains(from) && from.column + bytes / sizeof(_VsCellS) <= screen.columns;
}

}  // namespace

void screens::ClearScreen(_VsScrnS& screen) {
  // Uses the fixed colours, while the other clearing functions take the current attribute through
  // Blank.
  std::ranges::fill(screen.ChangeLines(1, screen.lines), _VsCellS{u' ', kBlackOnWhite, 0});
  screen.cursor = {};
}

void screens::ClearRestOfLine(_VsScrnS& screen) {
  std::ranges::fill(screen.Change(screen.cursor), screen.Blank());
}

// The cells from the cursor on move right within their line, and its last one is lost. The cursor
// stays.
void screens::InsertCell(_VsScrnS& screen, char16_t character) {
  const auto rest = screen.Change(screen.cursor);
  std::shift_right(rest.begin(), rest.end(), 1);
  rest.front() = {character, screen.attribute, 0};
}

void screens::DeleteCells(_VsScrnS& screen, uint32_t count) {
  const auto rest = screen.Change(screen.cursor);
  // shift_left returns the end of what it moved, and blanks fill the rest: "abcde" less 2 becomes
  // "cde" and two blanks. A count as large as the rest moves nothing and blanks it all.
  std::fill(std::shift_left(rest.begin(), rest.end(), count), rest.end(), screen.Blank());
}

ResultCode screens::AdvanceCursor(_VsScrnS& screen) {
  if (screen.cursor.column < screen.columns) {
    ++screen.cursor.column;
    return kSuccess;
  }
  // The flag is set after the new line, whatever the result, for the next Print to find.
  const ResultCode result = NewLine(screen);
  *screen.has_wrapped = true;
  return result;
}

// The mode matters on the last line alone; above it the cursor just goes down.
ResultCode screens::NewLine(_VsScrnS& screen) {
  screen.cursor.column = 1;
  if (screen.cursor.line < screen.lines) {
    ++screen.cursor.line;
    return kSuccess;
  }
  if (screen.source.is_writing) return kSuccess;  // the source has ended the one line that it was asked for
  ResultCode result = kSuccess;
  switch (screen.mode) {
    case kVsWraps:
      // The old text stays and is overwritten from the top. Nothing has moved, so Commit is not
      // needed.
      screen.cursor.line = 1;
      return kSuccess;
    case kVsScrolls:
      ScrollUp(screen, 1);
      break;
    case kVsOverflows:
      result = StepForward(screen);
      Expect(result, kLineNotStored);
      break;
    default:
      ReportAndBreak(kUnknownMode, u"Flag=%i", {screen.mode});
  }
  Commit(screen);
  return result;
}

// A character of two units is not split: with 3 columns, "ab" and such a character give "ab". A
// lone first half that ends the whole text is kept.
std::u16string_view screens::PartThatFits(std::u16string_view text, uint32_t columns) {
  const std::u16string_view part = text.substr(0, columns);
  const bool ends_inside = part.size() < text.size() && !part.empty() && IsFirstHalf(part.back());
  return part.substr(0, part.size() - ends_inside);
}

size_t screens::WriteInLine(_VsScrnS& screen, std::u16string_view text) {
  // Counts the cursor's own cell: column 78 of 80 has room for 3.
  text = PartThatFits(text, screen.columns + 1 - screen.cursor.column);
  const auto cells = screen.Change(screen.cursor, static_cast<uint32_t>(text.size()));
  for (size_t i = 0; i < text.size(); ++i) cells[i] = {text[i], screen.attribute, cells[i].spare};
  *screen.has_wrapped = false;
  return text.size();
}

// Blanks are counted from the expanded text, so earlier tabs are allowed for: in "ab", tab, "c"
// the tab becomes 6 blanks and "c" lands at index 8. A tab already on a stop gives 8.
std::u16string screens::ExpandTabs(std::u16string_view line) {
  std::u16string expanded;
  for (size_t tab; (tab = line.find(u'\t')) != line.npos; line.remove_prefix(tab + 1)) {
    expanded += line.substr(0, tab);
    expanded.append(kTabWidth - expanded.size() % kTabWidth, u' ');
  }
  expanded += line;
  return expanded;
}

ResultCode VsAdvanceCursPosF(_VsScrnS* screen) { return WithScreen(screen, AdvanceCursor); }
ResultCode VsNewLineF(_VsScrnS* screen) { return WithScreen(screen, NewLine); }
ResultCode VsClsF(_VsScrnS* screen) { return WithScreen(screen, ClearScreen); }
ResultCode VsEmptyToEolF(_VsScrnS* screen) { return WithScreen(screen, ClearRestOfLine); }

ResultCode VsEmptyToEosF(_VsScrnS* handle) {
  return WithScreen(handle, [](_VsScrnS& screen) {
    // The span begins at column 1 of the cursor's line, so the cells before the cursor are
    // skipped.
    std::ranges::fill(screen.ChangeLines(screen.cursor.line, screen.lines).subspan(screen.cursor.column - 1),
                      screen.Blank());
  });
}

ResultCode VsPrintChrF(_VsScrnS* handle, char16_t character) {
  return WithScreen(handle, [&](_VsScrnS& screen) { return Print(screen, character, AtLineEnd::kNextLine); });
}

ResultCode VsPrintChrWithLineWrapF(_VsScrnS* handle, char16_t character) {
  return WithScreen(handle, [&](_VsScrnS& screen) { return Print(screen, character, AtLineEnd::kSameLine); });
}

ResultCode VsPrintStrF(_VsScrnS* handle, const char16_t* text) {
  return WithScreen(handle, [&](_VsScrnS& screen) { return Print(screen, TextOrEmpty(text)); });
}

// Without a screen it only counts the lines. Width need not be the screen's. With width 6, "aa bbb
// cc" breaks before "cc": "aa " makes length 3, "bbb" just fits at 6, and "cc" would reach 9. The
// result is 2.
uint32_t VsPrintStrWordWrapU(_VsScrnS* handle, const char16_t* text, uint32_t width) {
  const HeldScreen screen = Hold(handle);
  if (handle && !screen) ReportAndBreak(kBadHandle, kWordNotPrinted);
  uint32_t lines = 1;
  size_t length = 0;
  for (std::u16string_view rest = TextOrEmpty(text); !rest.empty();) {
    const size_t word = std::min(rest.find(u' '), rest.size());
    // A word wider than the width gains nothing from a new line and starts where it is.
    if (length + word > width && word <= width) {
      length = 0;
      ++lines;
      if (screen) Expect(NewLine(*screen), kNoBreak);
    }
    length += word + 1;
    const std::u16string_view with_blank = rest.substr(0, word + 1);
    if (screen) Expect(Print(*screen, with_blank), kWordNotPrinted);
    rest.remove_prefix(with_blank.size());
  }
  // This last line break is not in the returned count.
  if (screen) Expect(NewLine(*screen), kNoLastBreak);
  return lines;
}

ResultCode VsGetChrF(_VsScrnS* handle, char16_t* character) {
  return WithScreen(handle, [&](_VsScrnS& screen) {
    Tell(character, screen.Line(screen.cursor.line)[screen.cursor.column - 1].character);
  });
}

ResultCode VsInsChrF(_VsScrnS* handle, char16_t character) {
  return WithScreen(handle, [&](_VsScrnS& screen) { InsertCell(screen, character); });
}

ResultCode VsDelOneChrF(_VsScrnS* handle) {
  return WithScreen(handle, [](_VsScrnS& screen) { DeleteCells(screen, 1); });
}

ResultCode VsCopyVsToBufF(_VsScrnS* handle, uint32_t column, uint32_t line, void* cells, uint32_t bytes) {
  return WithScreen(handle, [&](_VsScrnS& screen) {
    if (!MayCopy(screen, {column, line}, cells, bytes)) return kBadParameter;
    memcpy(cells, &screen.Line(line)[column - 1], bytes);
    return kSuccess;
  });
}

ResultCode VsCopyBufToVsF(_VsScrnS* handle, uint32_t column, uint32_t line, const void* cells,
                          uint32_t bytes) {
  return WithScreen(handle, [&](_VsScrnS& screen) {
    if (!MayCopy(screen, {column, line}, cells, bytes)) return kBadParameter;
    // One cell more than the whole ones is marked, for bytes that fill a cell in part.
    memcpy(screen.Change({column, line}, bytes / sizeof(_VsCellS) + 1).data(), cells, bytes);
    return kSuccess;
  });
}
