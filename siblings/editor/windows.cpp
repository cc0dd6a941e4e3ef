// The editor's window classes (siblings/editor.h).
//
// Both classes are text views of the desktop, as the edit control is. All their state is in their windows, so
// the module keeps nothing for a data instance.
#include <map>

#include "platform/desktop/controls/look.h"
#include "platform/desktop/controls/text_view.h"
#include "platform/text.h"
#include "siblings/common/module.h"
#include "siblings/editor.h"
#include "siblings/editor/dialogs.h"
#include "siblings/forms.h"
#include "siblings/tasks.h"

namespace siblings {
namespace {

using namespace platform;

// Passed to the text view as its limit for undoing.
constexpr size_t kUndoSteps = 1000;
constexpr Point kLeastSize{240, 140};
// The edit window's left margin is wider because DrawMargin puts the arrows of marked lines there.
constexpr int32_t kMargin = 4, kMarginWithMarks = 10;

// ---- What both have in common

class Editor : public TextView {
 public:
  explicit Editor(Handle window) : TextView(window, kUndoSteps) {
    left_margin_ = right_margin_ = kMargin;
    SetFont(GetStockObject(SYSTEM_FIXED_FONT));
  }

 protected:
  int64_t Answer(uint32_t message, uint64_t wparam, int64_t lparam) override;
  void TellFull() override { MessageBeep(0); }
  // Returns after the parent has handled the message, so lparam may point to something on the
  // caller's stack, as in Pane::ColorsOfRow.
  void TellParent(uint32_t message, uint64_t wparam, int64_t lparam) const {
    SendMessageW(GetParent(window_), message, wparam, lparam);
  }

  // Reaches the view through CurrentOptions; whoever changes it has to call Refresh.
  bool wraps_ = false;

 private:
  Options CurrentOptions() const override {
    return {.line_end = u"\r", .wraps = wraps_, .always_shows_selection = true};
  }
  std::u16string Adopted(std::u16string_view text) const override;
  // The default procedure answers with the system's colours for edit controls, and the parent is
  // not asked.
  Handle PrepareColors(Handle context) override {
    return AsHandle(DefWindowProcW(window_, WM_CTLCOLOREDIT, AsNumber(context), AsNumber(window_)));
  }
};

// A LF is dropped when the character before it in the incoming text is CR, and becomes CR
// otherwise: "a\r\nb\n\nc" gives "a\rb\r\rc". Looking at the adopted text instead would swallow
// the second of two lone LFs, as the first has become a CR there.
std::u16string Editor::Adopted(std::u16string_view text) const {
  std::u16string adopted;
  adopted.reserve(text.size());
  for (size_t i = 0; i < text.size(); ++i)
    if (text[i] != u'\n' || i == 0 || text[i - 1] != u'\r') adopted += text[i] == u'\n' ? u'\r' : text[i];
  return adopted;
}

int64_t Editor::Answer(uint32_t message, uint64_t wparam, int64_t lparam) {
  switch (message) {
    case kEdwSetWrap:
      wraps_ = wparam != 0;
      Refresh();
      return 0;
    case WM_GETMINMAXINFO:
      if (lparam) reinterpret_cast<MinMaxInfo*>(lparam)->least_size = kLeastSize;
      return 0;
    case WM_GETDLGCODE:
      // A read-only window leaves Tab and Enter to the dialog it may stand in, so that they still
      // move the focus and press the default button.
      return DLGC_WANTCHARS | DLGC_WANTARROWS | (IsReadOnly() ? 0 : DLGC_WANTTAB | DLGC_WANTALLKEYS);
    case WM_KEYDOWN:
      // An answer other than 0 from the text view counts as a key it has no use for.
      if (TextView::Answer(message, wparam, lparam)) TellParent(message, wparam, lparam);
      return 0;
    case WM_CHAR:
      // Escape goes to the parent in any case, Tab and Enter just when they can't be typed. Other
      // characters go on to the text view.
      if (wparam != kKeyEscape && !(IsReadOnly() && (wparam == kKeyTab || wparam == kKeyEnter))) break;
      TellParent(message, wparam, lparam);
      return 0;
    default:
      break;
  }
  return TextView::Answer(message, wparam, lparam);
}

// ---- A pane

class Pane : public Editor {
 public:
  using Editor::Editor;

 private:
  int64_t Answer(uint32_t message, uint64_t wparam, int64_t lparam) override;
  std::vector<Colors> ColorsOfRow(size_t row, Colors plain) override;

  std::map<uint8_t, uint32_t> text_colors_, back_colors_;  // by attribute
};

// The parent writes its attributes straight into the vector while TellParent runs. An attribute
// for which no colour was set keeps the plain one, separately for text and background. The maps
// are asked with contains first, as their [] would add an entry with colour 0.
std::vector<Pane::Colors> Pane::ColorsOfRow(size_t row, Colors plain) {
  std::vector<uint8_t> attributes(text_.Rows()[row].Length());
  EdwLine line{attributes.data(), static_cast<uint32_t>(attributes.size()), window_};
  TellParent(kEdwDrawsLine, row, reinterpret_cast<int64_t>(&line));
  std::vector<Colors> colors(attributes.size(), plain);
  for (size_t i = 0; i < attributes.size(); ++i) {
    if (text_colors_.contains(attributes[i])) colors[i].text = text_colors_[attributes[i]];
    if (back_colors_.contains(attributes[i])) colors[i].background = back_colors_[attributes[i]];
  }
  return colors;
}

int64_t Pane::Answer(uint32_t message, uint64_t wparam, int64_t lparam) {
  switch (message) {
    case kEdwSetTextColor:
    // The attribute is the low byte of wparam, as EdwLine holds one byte for each character. The
    // new colour shows after the repaint that follows.
    case kEdwSetBackColor:
      (message == kEdwSetTextColor ? text_colors_ : back_colors_)[static_cast<uint8_t>(wparam)] =
          static_cast<uint32_t>(lparam);
      [[fallthrough]];
    case kEdwRedraw:
      Repaint();
      return 0;
    case kEdwGetPlace: {
      // An offset behind the text counts as its end, and the column stops at 0xFFFF so that it
      // can't run into the line number. Offset 25 in row 3, which starts at 20, gives 3 << 16 | 5.
      const size_t offset = std::min<size_t>(wparam, text_.Text().size()), row = text_.RowOf(offset);
      return static_cast<int64_t>(row << 16 | std::min<size_t>(offset - text_.Rows()[row].start, 0xFFFF));
    }
    default:
      break;
  }
  return Editor::Answer(message, wparam, lparam);
}

// ---- The edit window

class EditWindow : public Editor {
 public:
  explicit EditWindow(Handle window) : Editor(window) { left_margin_ = kMarginWithMarks; }
  // A window does not own the font it gets by WM_SETFONT, so the one made in ChooseFont is deleted
  // here.
  ~EditWindow() override { DeleteObject(chosen_font_); }

 private:
  int64_t Answer(uint32_t message, uint64_t wparam, int64_t lparam) override;
  void DrawMargin(Handle context, size_t row, const Rect& margin) override;

  void Run(uint32_t command);
  void TellMode(uint32_t command) const;
  void ToggleMode(uint32_t command);
  void Change(TextSpan span, std::u16string_view text, size_t caret);
  void ChangeLine(uint32_t command);
  void ChangeCase(char16_t (*change)(char16_t));
  bool HasMark(TextSpan line) const;
  bool RemoveMarks(TextSpan line);
  void ToggleMark();
  void GoToMark(bool forwards);
  void ChooseFont();
  bool AskForSearch(bool with_replacement);
  std::u16string Comparable(std::u16string_view text) const;
  void Find();
  void ReplaceAll();

  std::map<uint32_t, uint32_t> bound_keys_;  // code to command
  editor::Search search_;
  Handle chosen_font_ = nullptr;
  // Set at the first focus, when the parent is told all three modes.
  bool has_told_modes_ = false;
};

void EditWindow::TellMode(uint32_t command) const {
  // The view keeps the opposite of the insert mode, hence the negation.
  if (command == kEdwInsertMode) TellParent(kEdwInsertModeIs, 0, !overwrites_);
  if (command == kEdwBlockSelection) TellParent(kEdwBlockSelectionIs, text_.selects_block, 0);
  if (command == kEdwWordWrap) TellParent(kEdwWordWrapIs, 0, wraps_);
}

// Any command but the other two means the block selection. The view is refreshed before the parent
// hears of the change, so what the parent then asks is answered in the new mode.
void EditWindow::ToggleMode(uint32_t command) {
  bool& mode = command == kEdwInsertMode ? overwrites_
               : command == kEdwWordWrap ? wraps_
                                         : text_.selects_block;
  mode = !mode;
  Refresh();
  TellMode(command);
}

// Replaces a part of the text, all of it or nothing.
void EditWindow::Change(TextSpan span, std::u16string_view text, size_t caret) {
  // An equal text ends here, so a command without effect, such as joining the last line to
  // nothing, does not count as a change.
  if (IsReadOnly() || text == text_.Text(span)) return;
  // The length of the replaced span counts as free, so a replacement that is no longer than it
  // needs no more room.
  if (!HasRoomFor(text.size(), span.Length())) return TellFull();
  text_.Replace(span, text);
  text_.Select(caret, caret);
  Changed();
}

// A line's span ends before its CR, and next_line lies behind it, or at line.end when there is no
// CR. In "ab\rcd\ref" with the caret at 4, the line is 3 to 5 and next_line is 6. Deleting the
// line takes 3 to 6 and leaves "ab\ref".
void EditWindow::ChangeLine(uint32_t command) {
  const size_t caret = text_.Caret();
  const TextSpan line = text_.LineAt(caret);
  const size_t next_line = text_.Next(line.end);
  switch (command) {
    case kEdwDeleteLine:  // the last one goes with the line end before it
      // The marks go first, while the line's offsets still fit the text. Change refuses a
      // read-only text by itself, but the marks would be lost by then.
      if (!IsReadOnly()) RemoveMarks(line);
      return Change({next_line > line.end ? line.start : text_.Previous(line.start), next_line}, {},
                    line.start);
    case kEdwDeleteToLineEnd:
      return Change({caret, line.end}, {}, caret);
    case kEdwJoinLines:
      return Change({line.end, next_line}, {}, line.end);
    default:
      // The copy goes in behind the line, and the caret keeps its column in it: with "cd" at 3 to
      // 5 and the caret at 4, the copy starts at 6 and the caret goes to 4 + 2 + 1 = 7.
      return Change({line.end, line.end}, u'\r' + std::u16string(text_.Text(line)),
                    caret + line.Length() + 1);
  }
}

// A block selection has a span in each line. All of them are changed in one copy of the text from
// the first to the last, so what lies between stays as it is and a single replacement is made.
// Each character gives exactly one, which keeps all offsets valid.
void EditWindow::ChangeCase(char16_t (*change)(char16_t)) {
  const size_t anchor = text_.Anchor(), caret = text_.Caret();
  const std::vector<TextSpan> spans =
      text_.HasSelection() ? text_.SelectedSpans() : std::vector{text_.WordAt(caret)};
  const TextSpan whole{spans.front().start, spans.back().end};
  std::u16string text(text_.Text(whole));
  for (const TextSpan& span : spans)
    for (size_t i = span.start - whole.start; i < span.end - whole.start; ++i) text[i] = change(text[i]);
  Change(whole, text, caret);
  // Change leaves a bare caret; this brings the selection back, so that the command can be
  // repeated on it.
  text_.Select(anchor, caret);
}

// ---- Marks: a line has one when any of its offsets has

bool EditWindow::HasMark(TextSpan line) const {
  // The search needs text_.marks in ascending order, which ToggleMark keeps. The first mark from
  // the line's start on decides, and line.end still belongs to the line, as the next one starts
  // behind the CR.
  const auto mark = std::ranges::lower_bound(text_.marks, line.start);
  return mark != text_.marks.end() && *mark <= line.end;
}

bool EditWindow::RemoveMarks(TextSpan line) {
  return std::erase_if(text_.marks, [&](size_t mark) { return mark >= line.start && mark <= line.end; }) > 0;
}

void EditWindow::DrawMargin(Handle context, size_t row, const Rect& margin) {
  if (text_.marks.empty()) return;
  const size_t start = text_.Rows()[row].start;
  // A wrapped line has several rows, and the arrow stands beside the first.
  if (const TextSpan line = text_.LineAt(start); line.start == start && HasMark(line))
    look::Arrow(context, margin, look::Direction::kRight, GetSysColor(COLOR_HIGHLIGHT));
}

void EditWindow::ToggleMark() {
  const TextSpan line = text_.LineAt(text_.Caret());
  // A line that had marks loses all of them; another gets one at its start, put in where the order
  // is kept.
  if (!RemoveMarks(line)) text_.marks.insert(std::ranges::lower_bound(text_.marks, line.start), line.start);
  Repaint();
}

// Marks in the caret's own line are passed over, and the search goes round both ends. With marks
// at 3 and 20 and the caret in a line from 10 to 15, forwards leads to 20 and backwards to 3; from
// the line at 20, forwards leads to 3. A sole mark in the caret's line leads back to that line.
// The caret goes to the line's start, even if the mark lies further in.
void EditWindow::GoToMark(bool forwards) {
  const std::vector<size_t>& marks = text_.marks;
  if (marks.empty()) return static_cast<void>(MessageBeep(0));
  const TextSpan line = text_.LineAt(text_.Caret());
  const auto next = std::ranges::upper_bound(marks, line.end),
             here = std::ranges::lower_bound(marks, line.start);
  const size_t behind = next == marks.end() ? marks.front() : *next;
  const size_t before = here == marks.begin() ? marks.back() : here[-1];
  MoveCaret(text_.LineAt(forwards ? behind : before).start);
}

// ---- Questions

void EditWindow::ChooseFont() {
  LogFont font;
  // Where the window has no font set, the dialog starts from the system font.
  if (!GetObjectW(AsHandle(Answer(WM_GETFONT, 0, 0)), font)) GetObjectW(GetStockObject(SYSTEM_FONT), font);
  const std::optional<LogFont> chosen = editor::AskForFont(window_, font);
  const Handle made = chosen && IsWindow(window_) ? CreateFontIndirectW(*chosen) : nullptr;
  // After a cancel, or if no font can be made, the former font stays in use.
  if (!made) return;
  DeleteObject(std::exchange(chosen_font_, made));
  Answer(WM_SETFONT, AsNumber(made), true);
}

// Asks for a search. A selection inside one line is proposed, as what the user most likely looks for.
bool EditWindow::AskForSearch(bool with_replacement) {
  // A copy is proposed, so after a cancel search_ still holds what kEdwFindAgain looks for.
  editor::Search proposed = search_;
  if (const std::u16string selected = text_.SelectedText();
      !selected.empty() && !wcschr(selected.c_str(), u'\r'))
    proposed.sought = selected;
  const std::optional<editor::Search> search = editor::AskForSearch(window_, proposed, with_replacement);
  if (search) search_ = *search;
  return search && IsWindow(window_);
}

// Find and ReplaceAll use places found in this text as offsets in the real one, so it must have
// the same length, character for character.
std::u16string EditWindow::Comparable(std::u16string_view text) const {
  return search_.matches_case ? std::u16string(text) : UpperCase(text);
}

void EditWindow::Find() {
  const std::u16string text = Comparable(text_.Text()), sought = Comparable(search_.sought);
  // Starting behind the selection makes a repeated search move on from the last match. In "abcabc"
  // with the first "abc" selected, it starts at 3 and finds the second; the next search finds
  // nothing from 6 on and begins again at 0.
  size_t found = text.find(sought, text_.Selection().end);
  if (found == text.npos) found = text.find(sought);
  if (found == text.npos) return static_cast<void>(MessageBeep(0));
  Select({found, found + sought.size()});
}

// Matches are sought in the comparable text, while the pieces between them come from the real one
// and keep their case. With "one" replaced by "1" in "one two one", replaced grows from "1" to "1
// two 1" and end goes from 3 to 11. Then a single Change swaps 0 to 11. Replacements are not
// searched again, so one that contains the sought text does no harm.
void EditWindow::ReplaceAll() {
  const std::u16string text = Comparable(text_.Text()), sought = Comparable(search_.sought);
  const size_t first = text.find(sought);
  if (first == text.npos) return static_cast<void>(MessageBeep(0));
  std::u16string replaced;
  size_t end = first;
  for (size_t found = first; found != text.npos; found = text.find(sought, end)) {
    replaced.append(text_.Text({end, found})).append(search_.replacement);
    end = found + sought.size();
    // Stops a growing result early if it would not fit even in place of the whole text. Change
    // makes the exact test.
    if (!HasRoomFor(replaced.size(), text.size())) return TellFull();
  }
  Change({first, end}, replaced, first + replaced.size());
}

// ---- Commands and messages

void EditWindow::Run(uint32_t command) {
  switch (command) {
    case kEdwInsertMode:
    case kEdwBlockSelection:
    case kEdwWordWrap:
      return ToggleMode(command);
    case kEdwDeleteLine:
    case kEdwDeleteToLineEnd:
    case kEdwJoinLines:
    case kEdwDuplicateLine:
      return ChangeLine(command);
    case kEdwCopy:
    case kEdwCut:
    case kEdwPaste:
      // Sent to the window itself, so these commands take the same way as the messages from
      // outside.
      SendMessageW(window_, command == kEdwCopy ? WM_COPY : command == kEdwCut ? WM_CUT : WM_PASTE, 0, 0);
      return;
    case kEdwLowerCase:
      return ChangeCase(platform::towlower);
    case kEdwUpperCase:
      return ChangeCase(platform::towupper);
    case kEdwTextBegin:
      return MoveCaret(0);
    case kEdwTextEnd:
      return MoveCaret(text_.Text().size());
    case kEdwNextWord:
      return MoveCaret(text_.NextWord(text_.Caret()));
    case kEdwPreviousWord:
      return MoveCaret(text_.PreviousWord(text_.Caret()));
    case kEdwNextMark:
    case kEdwPreviousMark:
      return GoToMark(command == kEdwNextMark);
    case kEdwToggleMark:
      return ToggleMark();
    case kEdwUnmarkAll:
      text_.marks.clear();
      return Repaint();
    case kEdwFont:
      return ChooseFont();
    case kEdwCenterLine:
      // Signed, because near the top the result falls below 0: row 3 with 20 rows to a page gives
      // 3 - 10 = -7.
      return ScrollToRow(static_cast<int64_t>(text_.CaretRow()) - static_cast<int64_t>(RowsPerPage() / 2));
    case kEdwFind:
    case kEdwFindAgain:
      // Repeating a search asks as well as long as nothing has been sought.
      if ((command == kEdwFindAgain && !search_.sought.empty()) || AskForSearch(false)) Find();
      return;
    case kEdwReplace:
      if (!IsReadOnly() && AskForSearch(true)) ReplaceAll();
      return;
    default:
      return;
  }
}

int64_t EditWindow::Answer(uint32_t message, uint64_t wparam, int64_t lparam) {
  const uint32_t key = FormKeyCodeU(message, wparam, lparam, nullptr);
  // Bound keys come before everything else, so a binding also overrides the Insert key below. Code
  // 0 stands for no key and never matches.
  if (const auto bound = bound_keys_.find(key); key != 0 && bound != bound_keys_.end()) {
    TellParent(WM_COMMAND, bound->second, 0);
    return 0;
  }
  if (key == kKeyInsert && message == WM_KEYDOWN) return Answer(WM_COMMAND, kEdwInsertMode, 0);
  switch (message) {
    case WM_NCCREATE:
      // The first text is set during creation, inside the Attempt of EditorProcedure. Returning 1
      // lets the creation go on.
      SetText(lparam ? static_cast<const char16_t*>(reinterpret_cast<const CreateRecord*>(lparam)->data)
                     : nullptr);
      return 1;
    case WM_COMMAND:
      Run(LowWord(wparam));
      return 0;
    case kEdwBindKey:
      bound_keys_[static_cast<uint32_t>(wparam)] = LowWord(lparam);
      return 0;
    case kEdwSetWrap:
      // Goes through ToggleMode instead of the base class so that the parent hears of the change,
      // and does nothing when the mode is already as asked.
      if (wraps_ != (wparam != 0)) ToggleMode(kEdwWordWrap);
      return 0;
    case WM_SETFOCUS:
      Editor::Answer(message, wparam, lparam);
      // The flag is set before anything is sent, so a focus that returns while the parent handles
      // these messages does not send them again.
      if (!std::exchange(has_told_modes_, true))
        for (uint32_t mode : {kEdwInsertMode, kEdwBlockSelection, kEdwWordWrap}) TellMode(mode);
      return 0;
    default:
      return Editor::Answer(message, wparam, lparam);
  }
}

// The window procedure of a class. Without memory for the editor and its first text, the window is not made.
template <class Kind>
int64_t EditorProcedure(Handle window, uint32_t message, uint64_t wparam, int64_t lparam) {
  if (message != WM_NCCREATE) return ControlProcedure<Kind>(window, message, wparam, lparam);
  // Stays false when the attempt ends early, and a WM_NCCREATE answered with 0 makes the creation
  // of the window fail.
  int64_t is_made = false;
  Attempt([&] {
    AskForMemory();
    is_made = ControlProcedure<Kind>(window, message, wparam, lparam);
    return kSuccess;
  });
  return is_made;
}

}  // namespace

ResultCode EdwInitTaskF(uint32_t) { return kSuccess; }
void EdwCleanUpTaskV(uint32_t) {}

// Registering a name again for the same module fails and leaves the class as it is. That result is
// ignored, which is why EdwInitV may be repeated. Without CS_DBLCLKS the windows would get no
// double clicks.
void EdwRegisterClassesV(ModuleHandle module) {
  const auto add = [&](const char16_t* name, WindowProcedure procedure) {
    RegisterClassExW({.style = CS_DBLCLKS,
                      .procedure = procedure,
                      .instance = module,
                      .cursor = LoadCursorW(nullptr, IDC_IBEAM),
                      .name = name});
  };
  add(kEdwPaneClass, EditorProcedure<Pane>);
  add(kEdwWindowClass, EditorProcedure<EditWindow>);
}

void EdwInitV(ModuleHandle module) { EdwRegisterClassesV(module); }

}  // namespace siblings
