// Whole lines: moving the screen over its text, inserting, deleting, splitting, joining and reading. Every
// operation does what may fail in the overflow file first, and only then touches cells.
#include "foundation/text/fixed_text.h"
#include "ui/screens/screen.h"

using namespace screens;

namespace {

// Treats a text as three parts in a row: the stack above, the cells of the screen and the stack
// below. RemoveLine and InsertLine pass lines between these parts, and stepping, deleting and
// breaking lines build on them. When the stack below has nothing to offer, FetchLine asks the
// screen's source to write the line that came in blank. Reading a line that is not shown steps the
// screen until it is, and the screen stays there. The exported functions work inside WithScreen,
// and those that go through MoveLines also commit.
bool Overflows(const _VsScrnS& screen) { return screen.mode == kVsOverflows; }

void SetLine(_VsScrnS& screen, uint32_t line, const Row& cells) {
  std::ranges::copy(cells, screen.Change({1, line}).begin());
}

// These two move the lines from `first` on, and blank ones come in.
void ShiftUp(_VsScrnS& screen, uint32_t first, uint32_t count = 1) {
  const auto cells = screen.ChangeLines(first, screen.lines);
  // shift_left returns the end of what it kept, so the fill blanks just the lines that came free.
  // If the shift is as long as the range, as when the last line alone is removed, nothing moves
  // and the whole range is blanked.
  std::fill(std::shift_left(cells.begin(), cells.end(), count * screen.columns), cells.end(), screen.Blank());
}
void ShiftDown(_VsScrnS& screen, uint32_t first, uint32_t count = 1) {
  const auto cells = screen.ChangeLines(first, screen.lines);
  // Here shift_right returns where the moved cells begin, and the gap before them is blanked.
  std::fill(cells.begin(), std::shift_right(cells.begin(), cells.end(), count * screen.columns),
            screen.Blank());
}

void ScrollDown(_VsScrnS& screen, uint32_t count) {
  // A count that reaches the height leaves the cells as they are and only marks them for painting.
  if (count >= screen.lines) return screen.MarkAll();
  if (count > 0) ShiftDown(screen, 1, count);
}

// Takes a line off the screen, with `keep` onto the stack above. The next line of the text comes in last.
ResultCode RemoveLine(_VsScrnS& screen, uint32_t line, bool keep) {
  OverflowFile::TopLine next;
  // The next line is read before the push and before any cell moves, so that a failing file leaves
  // the screen whole. The push goes to the other stack, so the line read here is still the top one
  // when it is dropped.
  const ResultCode stored = Overflows(screen) ? screen.overflow.Peek(kBelow, next) : kNotFound;
  if (stored == kTemporaryFileError) return stored;
  if (keep && screen.overflow.Push(kAbove, screen.Line(line)) != kSuccess) return kTemporaryFileError;
  ShiftUp(screen, line);
  if (stored == kNotFound) {
    FetchLine(screen, screen.lines);
    return kSuccess;
  }
  screen.overflow.Drop(kBelow, next);
  SetLine(screen, screen.lines, next.cells);
  return kSuccess;
}

// Makes room for a blank line. The last one leaves for the stack below, unless it is free.
ResultCode InsertLine(_VsScrnS& screen, uint32_t line) {
  // A blank last line is stored only if the text goes on after it. Otherwise each inserted line
  // would lengthen the text by a blank one.
  const bool keep = Overflows(screen) && (screen.GoesOn() || screen.LengthOfLine(screen.lines) > 0);
  if (keep && screen.overflow.Push(kBelow, screen.Line(screen.lines)) != kSuccess) return kTemporaryFileError;
  ShiftDown(screen, line);
  return kSuccess;
}

// Runs an operation that moves lines. The window shows that without waiting for the caller's commit.
template <class Work>
ResultCode MoveLines(_VsScrnS* handle, Work work) {
  return WithScreen(handle, [&](_VsScrnS& screen) {
    const ResultCode result = work(screen);
    Commit(screen);
    return result;
  });
}

}  // namespace

// ---- Moving over the text

void screens::FetchLine(_VsScrnS& screen, uint32_t line) {
  LineSource& source = screen.source;
  // The source may call back into the screen while it writes. The flag keeps such a call from
  // asking for another line, and makes the steps and SetHeight answer kInUse.
  if (!source.fetch || source.is_writing) return;
  const PenKeeper keeper(screen);
  const bool had_wrapped = std::exchange(*screen.has_wrapped, false);
  screen.cursor = {1, line};
  source.is_writing = true;
  // Any result but 0 ends the source for good: it is not asked again.
  if (source.fetch(source.editor) != 0) source.fetch = nullptr;
  source.is_writing = false;
  *screen.has_wrapped = had_wrapped;
}

ResultCode screens::StepForward(_VsScrnS& screen) {
  if (!Overflows(screen)) return kBadParameter;
  // A source that shows a message lets windows scroll, but cannot be asked for a second line meanwhile.
  return screen.source.is_writing ? kInUse : RemoveLine(screen, 1, true);
}

// Shows the line above again, or returns kNotFound at the top of the text. The line is dropped
// from its stack only after InsertLine has made room, so a failure there loses nothing.
ResultCode screens::StepBack(_VsScrnS& screen) {
  if (!Overflows(screen)) return kBadParameter;
  if (screen.source.is_writing) return kInUse;
  OverflowFile::TopLine above;
  if (const ResultCode result = screen.overflow.Peek(kAbove, above)) return result;
  if (const ResultCode result = InsertLine(screen, 1)) return result;
  screen.overflow.Drop(kAbove, above);
  SetLine(screen, 1, above.cells);
  return kSuccess;
}

ResultCode screens::SetHeight(_VsScrnS& screen, uint32_t lines) {
  if (!Overflows(screen)) return kBadParameter;
  if (screen.source.is_writing) return kInUse;
  // Limits the height so that the cells stay within kVsMostCells, but leaves at least one line.
  lines = std::clamp(lines, 1u, std::max(kVsMostCells / screen.columns, 1u));
  while (screen.lines > lines) {
    const bool keep = screen.GoesOn() || screen.LengthOfLine(screen.lines) > 0;
    if (keep && screen.overflow.Push(kBelow, screen.Line(screen.lines)) != kSuccess)
      return kTemporaryFileError;
    // One cell follows the last line and stays at the end. With 80 columns and 25 lines there are
    // 2001 cells, and those with index 1920 to 1999 go.
    screen.cells.erase(screen.cells.end() - 1 - screen.columns, screen.cells.end() - 1);
    --screen.lines;
  }
  while (screen.lines < lines) {
    OverflowFile::TopLine next;
    const ResultCode stored = screen.overflow.Peek(kBelow, next);
    if (stored == kTemporaryFileError) return stored;
    screen.cells.insert(screen.cells.end() - 1, screen.columns, screen.Blank());
    // The height must grow before the line is filled, since both ways of filling it address it by
    // its number.
    ++screen.lines;
    if (stored == kNotFound) {
      FetchLine(screen, screen.lines);
    } else {
      screen.overflow.Drop(kBelow, next);
      SetLine(screen, screen.lines, next.cells);
    }
  }
  screen.cursor.line = std::min(screen.cursor.line, screen.lines);
  screen.MarkAll();
  return kSuccess;
}

// Goes one line at a time and stops at the first failure, wherever the screen is by then. A target
// beyond the end of the text pushes blank lines onto the stack above.
ResultCode screens::GoToPosition(_VsScrnS& screen, uint32_t lines_above) {
  ResultCode result = kSuccess;
  while (result == kSuccess && screen.LinesAbove() != lines_above)
    result = screen.LinesAbove() < lines_above ? StepForward(screen) : StepBack(screen);
  return result;
}

// Works on the cells alone: lines that leave at the top do not go to the overflow file.
void screens::ScrollUp(_VsScrnS& screen, uint32_t count) {
  if (count >= screen.lines) return screen.MarkAll();
  if (count > 0) ShiftUp(screen, 1, count);
}

ResultCode VsScrollUpNLineF(_VsScrnS* handle, uint32_t count) {
  return MoveLines(handle, [&](_VsScrnS& screen) {
    ScrollUp(screen, count);
    return kSuccess;
  });
}

ResultCode VsScrollDownNLineF(_VsScrnS* handle, uint32_t count) {
  return MoveLines(handle, [&](_VsScrnS& screen) {
    ScrollDown(screen, count);
    return kSuccess;
  });
}

ResultCode VsScrollUpF(_VsScrnS* screen) { return VsScrollUpNLineF(screen, 1); }
ResultCode VsScrollDownF(_VsScrnS* screen) { return VsScrollDownNLineF(screen, 1); }

// ---- Editing

ResultCode screens::DeleteLine(_VsScrnS& screen) { return RemoveLine(screen, screen.cursor.line, false); }

// Returns a full row with the cells from the cursor on moved to its beginning. With the cursor in
// column 71 of 80, that is 10 cells and 70 blanks.
Row screens::RestOfLine(const _VsScrnS& screen) {
  Row rest(screen.columns, screen.Blank());
  std::ranges::copy(screen.Line(screen.cursor.line).subspan(screen.cursor.column - 1), rest.begin());
  return rest;
}

// Replaces the cursor's line by two and puts the cursor at the start of the second. Both rows must
// be copies, because the line they came from is overwritten.
ResultCode screens::BreakLine(_VsScrnS& screen, const Row& first, const Row& second) {
  uint32_t line = screen.cursor.line;
  if (line < screen.lines) {
    if (const ResultCode result = InsertLine(screen, line + 1)) return result;
    SetLine(screen, line++, first);
  } else {
    // At the last line, room is made by moving the others up.
    if (screen.mode != kVsScrolls && !Overflows(screen)) return kBadParameter;
    // On a screen of one line, the line that leaves is the new first row, which is not in the
    // cells yet. So it is pushed itself.
    if (Overflows(screen) && screen.overflow.Push(kAbove, line == 1 ? std::span(first) : screen.Line(1)))
      return kTemporaryFileError;
    SetLine(screen, line, first);
    ShiftUp(screen, 1);
  }
  SetLine(screen, line, second);
  screen.cursor = {1, line};
  return kSuccess;
}

ResultCode screens::SplitLine(_VsScrnS& screen) {
  Row head(screen.columns, screen.Blank());
  std::ranges::copy(screen.Line(screen.cursor.line).first(screen.cursor.column - 1), head.begin());
  return BreakLine(screen, head, RestOfLine(screen));
}

ResultCode screens::JoinWithLineAbove(_VsScrnS& screen, Overlong overlong, uint32_t least_length) {
  const uint32_t line = screen.cursor.line;
  // Stays blank if nothing is above the first line, which is then joined to an empty row.
  OverflowFile::TopLine above = {Row(screen.columns, screen.Blank())};
  const bool is_stored = line == 1 && Overflows(screen) && screen.LinesAbove() > 0;
  if (is_stored && screen.overflow.Peek(kAbove, above) != kSuccess) return kTemporaryFileError;
  if (line > 1) std::ranges::copy(screen.Line(line - 1), above.cells.begin());

  // With 80 columns, 50 cells above and 40 here, kRefuse gives up before anything changes.
  // Otherwise the first 30 cells move up and the last 10 are lost.
  const uint32_t seam = std::max(LengthOf(above.cells), least_length);
  if (overlong == Overlong::kRefuse && seam + screen.LengthOfLine(line) > screen.columns)
    return kDestinationFull;
  Row joined = above.cells;
  std::ranges::copy(screen.Line(line).first(screen.columns - seam), joined.begin() + seam);

  if (is_stored) screen.overflow.Drop(kAbove, above);
  if (line > 1 && DeleteLine(screen) != kSuccess) return kTemporaryFileError;
  screen.cursor = {std::min(seam + 1, screen.columns), std::max(line - 1, 1u)};
  SetLine(screen, screen.cursor.line, joined);
  return kSuccess;
}

ResultCode VsInsLineF(_VsScrnS* handle) {
  return MoveLines(handle, [](_VsScrnS& screen) { return InsertLine(screen, screen.cursor.line); });
}

ResultCode VsDelOneLineF(_VsScrnS* screen) { return MoveLines(screen, DeleteLine); }
ResultCode VsSplitLineF(_VsScrnS* screen) { return MoveLines(screen, SplitLine); }

ResultCode VsJoinLineWithNextF(_VsScrnS* handle) {
  // Joins the cursor's line to the one above it, not to the one below.
  return MoveLines(handle, [](_VsScrnS& screen) { return JoinWithLineAbove(screen, Overlong::kDrop); });
}

// ---- Measuring and reading

uint32_t screens::CountLines(const _VsScrnS& screen) {
  uint32_t shown = screen.lines;
  while (!screen.GoesOn() && shown > 0 && screen.LengthOfLine(shown) == 0) --shown;
  return screen.overflow.Count() + shown;
}

ResultCode screens::ReadLine(_VsScrnS& screen, uint32_t text_line, std::u16string& text) {
  const uint32_t least_above = text_line - std::min(text_line, screen.lines);
  if (const ResultCode result =
          GoToPosition(screen, std::clamp(screen.LinesAbove(), least_above, text_line - 1)))
    return result;
  const auto cells = screen.Line(text_line - screen.LinesAbove());
  text.resize(LengthOf(cells));
  std::ranges::transform(cells.first(text.size()), text.begin(), &_VsCellS::character);
  return kSuccess;
}

ResultCode screens::ReadText(_VsScrnS& screen, std::u16string& text) {
  text.clear();
  std::u16string line;
  for (uint32_t number = 1, count = CountLines(screen); number <= count; ++number) {
    if (const ResultCode result = ReadLine(screen, number, line)) return result;
    text += line;
    text += u'\r';
  }
  return kSuccess;
}

ResultCode VsGetLineSizeF(_VsScrnS* handle, uint32_t line, uint32_t* length) {
  return WithScreen(handle, [&](_VsScrnS& screen) {
    // A line that is not on the screen stands for the cursor's line.
    Tell(length, screen.LengthOfLine(screen.Contains({1, line}) ? line : screen.cursor.line));
  });
}

ResultCode VsGetOvlPosF(_VsScrnS* handle, uint32_t* lines_above) {
  return WithScreen(handle, [&](_VsScrnS& screen) { Tell(lines_above, screen.LinesAbove()); });
}

ResultCode VsGetNbOfLineF(_VsScrnS* handle, uint32_t* count) {
  return WithScreen(handle, [&](_VsScrnS& screen) { Tell(count, CountLines(screen)); });
}

ResultCode VsComputeTxtSizeF(_VsScrnS* handle, uint32_t line_end_length, uint32_t* length) {
  return WithScreen(handle, [&](_VsScrnS& screen) {
    // Each stored line counts with its line end, even a blank one, while a blank line on the
    // screen adds nothing. Two stored lines with 30 characters, one shown with 10 and line ends of
    // 2 make 46.
    uint64_t sum = uint64_t{screen.overflow.Count()} * line_end_length + screen.overflow.characters();
    for (uint32_t line = 1; line <= screen.lines; ++line)
      if (const uint64_t characters = screen.LengthOfLine(line)) sum += characters + line_end_length;
    Tell(length, static_cast<uint32_t>(std::min<uint64_t>(sum, UINT32_MAX)));
  });
}

ResultCode VsGetLineTxtF(_VsScrnS* handle, uint32_t line, char16_t* buffer) {
  return WithScreen(handle, [&](_VsScrnS& screen) -> ResultCode {
    if (!buffer || line == 0 || line > CountLines(screen)) return kBadParameter;
    std::u16string text;
    const ResultCode result = ReadLine(screen, line, text);
    // No size is passed in, so the caller's buffer must have room for a full line and one
    // character more.
    CopyCut(buffer, screen.columns + 1, text);
    return result;
  });
}

ResultCode VsGetVsTxtF(_VsScrnS* handle, char16_t* buffer, uint32_t size) {
  return WithScreen(handle, [&](_VsScrnS& screen) -> ResultCode {
    if (!buffer) return kBadParameter;
    if (size == 0) return kBufferTooShort;
    std::u16string text;
    const ResultCode result = ReadText(screen, text);
    CopyCut(buffer, size, text);
    // One place is needed beyond the text: 100 characters do not fit a size of 100, but do fit
    // 101. A reading error takes precedence.
    return result == kSuccess && text.size() >= size ? kBufferTooShort : result;
  });
}
