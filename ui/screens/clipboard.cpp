// Copying, cutting and pasting the text of a screen. None of them drops what it was not asked to.
#include "platform/desktop/windows/clipboard.h"

#include "environment/windows/window_state.h"
#include "foundation/errors/internal_error.h"
#include "ui/screens/screen.h"

using namespace platform;
using namespace screens;

namespace {

// Copies or deletes the selected text of a screen, and puts the clipboard's text in at the cursor.
// Copying and deleting may step the screen over lines kept in the overflow file, so both note
// LinesAbove first and move back towards it at the end. Pasting feeds a Paster one character at a
// time; it builds each line in a row of its own and changes the screen only when a line ends or
// the text does. Deleting and pasting commit even after a failure, since part of the work may be
// done.
constexpr uint32_t kNotCut = Place(Module::VSMAIN2, 14), kNotBackAfterCut = Place(Module::VSMAIN2, 21);
constexpr char16_t kDelete = 127;

// Relies on Select having put the two ends in order. The end column is exclusive: columns 3 to 6
// of "abcdef" first leave "abcde", then "cde". The end is cut before the start because both
// columns count from the beginning of the line.
ResultCode ReadSelection(_VsScrnS& screen, std::u16string& text) {
  const auto [start, end] = screen.selection;
  const int64_t last = std::min<int64_t>(end.TextLine(), CountLines(screen));
  if (start.TextLine() > last) return kNotFound;
  std::u16string line;
  for (int64_t number = start.TextLine(); number <= last; ++number) {
    if (const ResultCode result = ReadLine(screen, static_cast<uint32_t>(number), line)) return result;
    std::u16string_view part = line;
    if (number == end.TextLine()) part = part.substr(0, end.column - 1);
    if (number == start.TextLine()) part.remove_prefix(std::min<size_t>(start.column - 1, part.size()));
    text += part;
    if (number < end.TextLine()) text += u"\r\n";
  }
  return kSuccess;
}

ResultCode DeleteSelection(_VsScrnS& screen) {
  const auto [start, end] = screen.selection;
  if (start.TextLine() > CountLines(screen)) return kSuccess;
  if (const ResultCode result = GoToPosition(screen, start.overflow)) return result;
  screen.cursor = {start.column, start.line};
  if (start.TextLine() == end.TextLine()) {
    DeleteCells(screen, end.column - start.column);
    return kSuccess;
  }
  ClearRestOfLine(screen);
  if (start.line == screen.lines && screen.mode != kVsOverflows) return kSuccess;
  if (const ResultCode result = NewLine(screen)) return result;
  for (int64_t between = end.TextLine() - start.TextLine() - 1; between > 0; --between) {
    if (screen.CursorPlace().TextLine() > CountLines(screen)) break;
    if (const ResultCode result = DeleteLine(screen)) return result;
  }
  DeleteCells(screen, end.column - 1);
  // The least length keeps blanks in front of the selection, which LengthOf would not count.
  // Remains too long for one line stay on two, and that is still a success.
  const ResultCode joined = JoinWithLineAbove(screen, Overlong::kRefuse, start.column - 1);
  return joined == kDestinationFull ? kSuccess : joined;
}

// Pastes a text, one line at a time. On the screen the cursor's line always holds the rest of the line in
// which the paste began, so that a failure half way loses nothing.
class Paster {
 public:
  explicit Paster(_VsScrnS& screen)
      : screen_(screen),
        rest_(RestOfLine(screen)),
        line_(screen.columns, screen.Blank()),
        length_(screen.cursor.column - 1) {
    std::ranges::copy(screen.Line(screen.cursor.line).first(length_), line_.begin());
  }

  ResultCode Take(char16_t character) {
    // A line feed is dropped below with the other control characters, so a CR LF pair breaks the
    // line once.
    if (character == u'\r') return EndLine();
    if (character != u'\t') return character < u' ' || character == kDelete ? kSuccess : Append(character);
    ResultCode result;
    do {
      result = Append(u' ');
    } while (result == kSuccess && (length_ + 1) % kTabWidth != 0 && length_ < screen_.columns);
    return result;
  }

  ResultCode Finish() {
    const uint32_t column = length_ + 1;
    // With 80 columns, 70 cells filled and a rest of 15, the rest gets a line of its own and the
    // cursor goes back to column 71 of the line above it.
    if (length_ + LengthOf(rest_) > screen_.columns) {
      const ResultCode result = EndLine();
      if (result == kSuccess && column <= screen_.columns && screen_.cursor.line > 1)
        screen_.cursor = {column, screen_.cursor.line - 1};
      return result;
    }
    std::copy_n(rest_.begin(), screen_.columns - length_, line_.begin() + length_);
    std::ranges::copy(line_, screen_.Change({1, screen_.cursor.line}).begin());
    screen_.cursor.column = std::min(column, screen_.columns);
    return kSuccess;
  }

 private:
  ResultCode Append(char16_t character) {
    // A character of two units stays on one line: with 79 of 80 cells filled, its first half
    // already breaks the line. An empty row never breaks, or a one-column screen would get a blank
    // line first.
    if (length_ > 0 && length_ + (IsFirstHalf(character) ? 2 : 1) > screen_.columns) {
      if (const ResultCode result = EndLine()) return result;
    }
    line_[length_++] = {character, screen_.attribute, 0};
    return kSuccess;
  }

  ResultCode EndLine() {
    if (const ResultCode result = BreakLine(screen_, line_, rest_)) return result;
    std::ranges::fill(line_, screen_.Blank());
    length_ = 0;
    return kSuccess;
  }

  _VsScrnS& screen_;
  const Row rest_;
  Row line_;
  uint32_t length_;
};

ResultCode Paste(_VsScrnS& screen, std::u16string_view text) {
  Paster paster(screen);
  for (char16_t character : text)
    if (const ResultCode result = paster.Take(character)) return result;
  return paster.Finish();
}

}  // namespace

ResultCode VsCopyToClipboardF(_VsScrnS* handle) {
  return WithScreen(handle, [](_VsScrnS& screen) -> ResultCode {
    if (!HasSelection(screen)) return kNotFound;
    const uint32_t position = screen.LinesAbove();
    std::u16string text;
    const ResultCode read = ReadSelection(screen, text);
    // The screen goes back even if reading failed, and the reading error is the one reported.
    const ResultCode returned = GoToPosition(screen, position);
    if (read || returned) return read ? read : returned;
    // Opened and closed at once, only to report a busy clipboard as kInUse; a failure after this
    // counts as kOutOfMemory.
    if (!OpenClipboard(MainWindow())) return kInUse;
    CloseClipboard();
    return PutClipboardText(MainWindow(), text) ? kSuccess : kOutOfMemory;
  });
}

ResultCode VsCutF(_VsScrnS* handle) {
  return WithScreen(handle, [](_VsScrnS& screen) -> ResultCode {
    if (!HasSelection(screen)) return kNotFound;
    const PenKeeper keeper(screen);
    const uint32_t position = screen.LinesAbove();
    const ResultCode result = DeleteSelection(screen);
    Expect(result, kNotCut);
    // Steps beyond the end of a text that has become shorter would add empty lines to it.
    while (screen.LinesAbove() < std::min(position, CountLines(screen)))
      if (!Expect(StepForward(screen), kNotBackAfterCut)) break;
    if (screen.LinesAbove() > position) Expect(GoToPosition(screen, position), kNotBackAfterCut);
    Commit(screen);
    return result;
  });
}

ResultCode VsPasteFromClipboardF(_VsScrnS* handle, uint32_t) {
  return WithScreen(handle, [](_VsScrnS& screen) -> ResultCode {
    if (!OpenClipboard(MainWindow())) return kInUse;
    CloseClipboard();
    const std::optional<std::u16string> text = GetClipboardText(MainWindow());
    if (!text) return kNotFound;
    const ResultCode result = Paste(screen, *text);
    Commit(screen);
    return result;
  });
}
