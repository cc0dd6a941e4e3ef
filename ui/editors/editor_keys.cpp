// The keys of an editor window.
#include "foundation/errors/internal_error.h"
#include "ui/editors/editor.h"
#include "zqkrnl/wutwindow.h"

using namespace editors;
using namespace platform;
using namespace screens;
using namespace siblings;

namespace {

// Turns key codes into cursor moves and text changes on an editor's screen. ProcessKey settles the
// selection state first, offers the key to Act, and hands what Act declines to Edit, which passes
// all but four codes to Type and Put as text. The cursor lives in the screen record, so the
// helpers move it in place; ProcessKey then corrects it, extends the selection and refreshes the
// window once at the end.
constexpr uint32_t kNoStepBack = Place(Module::VSWEDT, 30), kNoNewLine = Place(Module::VSWEDT, 31),
                   kNotJoined = Place(Module::VSWEDT, 32), kNotSplit = Place(Module::VSWEDT, 33),
                   kNotAtSelection = Place(Module::VSWEDT, 34);
constexpr uint32_t kKeyClearRest = kWithControl | 5, kKeyBackTab = kWithShift | kKeyTab, kRubOut = 127;

bool IsMove(uint32_t code) {
  return code == kKeyLeft || code == kKeyUp || code == kKeyRight || code == kKeyDown || code == kKeyHome ||
         code == kKeyEnd;
}

bool IsPrintable(uint32_t unit) { return unit == kKeyEscape || (unit >= u' ' && unit != kRubOut); }
bool IsAtStart(const _VsScrnS& screen) { return screen.cursor == Position() && screen.LinesAbove() == 0; }

uint32_t CellsOfCharacter(const _VsScrnS& screen) {
  return IsInsideCharacter(screen, {screen.cursor.column + 1, screen.cursor.line}) ? 2 : 1;
}

// ---- Moving

void MoveToEnd(_VsScrnS& screen) {
  // The cursor stands after the last character but stays on the screen: with 80 columns, a line of
  // 10 gives column 11 and a full one column 80.
  screen.cursor.column = std::min(screen.LengthOfLine(screen.cursor.line) + 1, screen.columns);
}

void MoveDown(_VsEdtS& editor) {
  _VsScrnS& screen = *editor.screen;
  // The scroll is posted, so it runs after ProcessKey is done. The cursor keeps to the last line
  // and the text moves beneath it.
  if (screen.cursor.line == screen.lines) PostMessageW(editor.window, WM_VSCROLL, SB_LINEDOWN, 0);
  screen.cursor.line = std::min(screen.cursor.line + 1, screen.lines);
}

void MoveUp(_VsEdtS& editor) {
  _VsScrnS& screen = *editor.screen;
  if (screen.cursor.line == 1) PostMessageW(editor.window, WM_VSCROLL, SB_LINEUP, 0);
  screen.cursor.line = std::max(screen.cursor.line - 1, 1u);
}

void MoveLeft(_VsScrnS& screen) {
  if (IsAtStart(screen)) return;
  if (screen.cursor.column > 1) {
    --screen.cursor.column;
  } else if (screen.cursor.line > 1) {
    --screen.cursor.line;
    MoveToEnd(screen);
  } else if (Expect(StepBack(screen), kNoStepBack)) {
    MoveToEnd(screen);
  }
  if (IsInsideCharacter(screen, screen.cursor)) --screen.cursor.column;
}

void MoveToNextLine(_VsEdtS& editor) {
  editor.screen->cursor.column = 1;
  MoveDown(editor);
}

void MoveRight(_VsEdtS& editor) {
  _VsScrnS& screen = *editor.screen;
  screen.cursor.column += CellsOfCharacter(screen);
  if (screen.cursor.column > screen.columns) MoveToNextLine(editor);
}

void MoveToNextTab(_VsScrnS& screen) {
  screen.cursor.column += kTabWidth - (screen.cursor.column - 1) % kTabWidth;
  if (screen.cursor.column > screen.columns) NewLine(screen);
}

void MoveToFormerTab(_VsScrnS& screen) {
  if (screen.cursor.column == 1) return MoveLeft(screen);
  // Counts from the cell before the cursor, so that a tab stop leads to the one before it: with a
  // kTabWidth of 8, column 10 gives 9 and column 9 gives 1.
  screen.cursor.column = (screen.cursor.column - 2) / kTabWidth * kTabWidth + 1;
}

// ---- Changing

void Delete(_VsEdtS& editor) {
  if (HasSelection(*editor.screen)) return DeleteSelection(editor);
  DeleteCells(*editor.screen, CellsOfCharacter(*editor.screen));
  editor.is_changed = true;
}

void Backspace(_VsEdtS& editor) {
  _VsScrnS& screen = *editor.screen;
  if (screen.cursor.column > 1) {
    MoveLeft(screen);
    if (editor.inserts) return Delete(editor);
    WriteInLine(screen, std::u16string(CellsOfCharacter(screen), u' '));
    editor.is_changed = true;
    return;
  }
  if (!editor.inserts || IsAtStart(screen)) return MoveLeft(screen);
  const ResultCode result = JoinWithLineAbove(screen, Overlong::kRefuse);
  if (result == kDestinationFull) return WutBeepV();
  editor.is_changed |= Expect(result, kNotJoined);
}

void Enter(_VsEdtS& editor) {
  if (!editor.inserts) return MoveToNextLine(editor);
  editor.is_changed |= Expect(SplitLine(*editor.screen), kNotSplit);
}

// Writes a character of one or two units at the cursor, in the place of another one unless it is inserted.
// Nothing happens when that would push text out of the line.
void Put(_VsEdtS& editor, std::u16string_view character, bool inserts) {
  _VsScrnS& screen = *editor.screen;
  const size_t replaced = inserts ? 0 : CellsOfCharacter(screen);
  // The cursor may stand beyond the text, and the blanks before it count too. In column 80 of 80,
  // after 10 characters, an inserted pair needs 79 + 2 cells and is turned away.
  const size_t length =
      std::max<size_t>(screen.LengthOfLine(screen.cursor.line), screen.cursor.column - 1 + replaced);
  if (length - replaced + character.size() > screen.columns) return WutBeepV();
  // When the widths differ, the old character goes and blanks make room, so the rest of the line
  // shifts: one unit over a pair draws it one cell to the left.
  if (replaced != character.size()) {
    DeleteCells(screen, static_cast<uint32_t>(replaced));
    for (size_t i = 0; i < character.size(); ++i) InsertCell(screen, u' ');
  }
  // Stops on the last cell written and leaves the final step to AdvanceCursor, which may need a
  // new line.
  screen.cursor.column += static_cast<uint32_t>(WriteInLine(screen, character)) - 1;
  editor.is_changed = true;
  Expect(AdvanceCursor(screen), kNoNewLine);
}

// A character beyond U+FFFF comes as two keys. U+1F600 arrives as D83D, which is only stored, and
// then DE00, which is written together with it. ProcessKey empties first_half at each key it
// handles, so a half whose partner does not follow at once is lost.
void Type(_VsEdtS& editor, char16_t first_half, char16_t unit) {
  if (IsFirstHalf(unit)) {
    editor.first_half = unit;
    return;
  }
  const bool is_whole = IsPrintable(unit) && (first_half || !IsSecondHalf(unit));
  // Typed text replaces a selection and is then inserted even in overwrite mode, or it would also
  // take the character after the selection.
  const bool replaces = is_whole && HasSelection(*editor.screen);
  if (replaces) DeleteSelection(editor);
  DropSelection(editor);
  if (!is_whole) return WutBeepV();
  const char16_t units[] = {first_half, unit};
  Put(editor, std::u16string_view(units, 2).substr(IsSecondHalf(unit) ? 0 : 1), editor.inserts || replaces);
}

// Handles the keys that leave a selection as it is, and Delete. Returns false for all others.
bool Act(_VsEdtS& editor, uint32_t code) {
  _VsScrnS& screen = *editor.screen;
  switch (code) {
    case kKeyLeft:
      MoveLeft(screen);
      return true;
    case kKeyRight:
      MoveRight(editor);
      return true;
    case kKeyUp:
      MoveUp(editor);
      return true;
    case kKeyDown:
      MoveDown(editor);
      return true;
    case kKeyPageUp:
    case kKeyPageDown:
      // Sent, not posted, so the scroll is over before ProcessKey corrects the cursor.
      SendMessageW(editor.window, WM_VSCROLL, code == kKeyPageUp ? SB_PAGEUP : SB_PAGEDOWN, 0);
      return true;
    case kKeyHome:
      screen.cursor.column = 1;
      return true;
    case kKeyEnd:
      MoveToEnd(screen);
      return true;
    case kKeyTab:
      MoveToNextTab(screen);
      return true;
    case kKeyBackTab:
      MoveToFormerTab(screen);
      return true;
    case kKeyInsert:
    case kVswKeyOverwrite:
      editor.inserts = code == kKeyInsert && !editor.inserts;
      return true;
    case kKeyDelete:
      Delete(editor);
      return true;
    default:
      return code == kVswKeyRefresh;
  }
}

void Edit(_VsEdtS& editor, uint32_t code, char16_t first_half) {
  // Type has to see the selection to replace it, so it is called before the drop below.
  if (code != kKeyBackspace && code != kKeyEnter && code != kKeyClearRest && code != kKeyClose)
    return Type(editor, first_half, static_cast<char16_t>(code));
  DropSelection(editor);
  if (code == kKeyBackspace) return Backspace(editor);
  if (code == kKeyEnter) return Enter(editor);
  // Posted, so that the window still exists when ProcessKey refreshes it.
  if (code == kKeyClose) return void(PostMessageW(editor.window, WM_SYSCOMMAND, SC_CLOSE, 0));
  ClearRestOfLine(*editor.screen);
  editor.is_changed = true;
}

}  // namespace

bool editors::IsInsideCharacter(const _VsScrnS& screen, Position cell) {
  if (cell.column < 2 || !screen.Contains(cell)) return false;
  const auto line = screen.Line(cell.line);
  // Columns count from 1 and the cells of a line from 0, so column 5 compares cells 4 and 3.
  return IsSecondHalf(line[cell.column - 1].character) && IsFirstHalf(line[cell.column - 2].character);
}

void editors::SelectUpTo(_VsEdtS& editor, TextPlace place) {
  VsSetSelectAreaF(editor.screen.get(), true, editor.anchor.overflow, editor.anchor.column,
                   editor.anchor.line, place.overflow, place.column, place.line);
}

void editors::DropSelection(_VsEdtS& editor) {
  Select(*editor.screen, {}, {});
  editor.anchor = {};
  editor.selection_follows = false;
}

void editors::DeleteSelection(_VsEdtS& editor) {
  _VsScrnS& screen = *editor.screen;
  const TextPlace start = screen.selection.start;
  if (VsCutF(&screen) != kSuccess) WutBeepV();
  editor.is_changed = true;
  // The selection may begin above the screen. Its column and line hold only once the same number
  // of lines is above again.
  if (Expect(GoToPosition(screen, start.overflow), kNotAtSelection))
    screen.cursor = {start.column, start.line};
  DropSelection(editor);
}

void editors::ProcessKey(_VsEdtS& editor, uint32_t code) {
  _VsScrnS& screen = *editor.screen;
  if (screen.source.is_writing) return;  // the cursor is the source's
  const char16_t first_half = std::exchange(editor.first_half, 0);
  const bool selects = code & kWithShift && IsMove(code & ~kWithShift);
  if (selects) code &= ~kWithShift;
  editor.selection_follows = selects;
  if (selects && !editor.anchor.IsSet()) editor.anchor = screen.CursorPlace();
  // An anchor without a selection goes here, or a later move with Shift would select from that old
  // place.
  if (!selects && !HasSelection(screen)) DropSelection(editor);

  if (!Act(editor, code)) Edit(editor, code, first_half);
  // Moves up and down, tabs and pages go by columns, not characters, and may end on a second half.
  if (IsInsideCharacter(screen, screen.cursor)) --screen.cursor.column;
  if (selects) SelectUpTo(editor, screen.CursorPlace());
  Refresh(editor);
}

ResultCode VswProcessVsEdtKeyF(_VsEdtS* handle, uint32_t key_code) {
  const HeldEditor editor = HoldEditor(handle);
  if (!editor) return kBadHandle;
  ProcessKey(*editor, key_code);
  return kSuccess;
}
