// Editing the long text of a field: in the modal memo window, or in an editor window over a virtual screen.
#include "environment/windows/wait_cursor.h"
#include "environment/windows/window_state.h"
#include "fields/values/value.h"
#include "foundation/errors/internal_error.h"
#include "foundation/errors/messages.h"
#include "platform/threads.h"
#include "siblings/editor.h"
#include "siblings/forms.h"
#include "ui/editors/modal_loop.h"
#include "ui/line_ends.h"
#include "ui/screens/screen.h"
#include "zqkrnl/env.h"
#include "zqkrnl/flddisp.h"
#include "zqkrnl/fldmemo.h"
#include "zqkrnl/ginst.h"
#include "zqkrnl/hlp.h"
#include "zqkrnl/mbox.h"
#include "zqkrnl/prg.h"
#include "zqkrnl/prgloop.h"

using namespace platform;
using namespace screens;
using namespace siblings;

namespace {

constexpr char16_t kMemoClass[] = u"QRVLMEMOCLASS", kSection[] = u"MEMO";
constexpr uint32_t kNoEditWindow = Place(Module::FLDMEMO, 7), kNoAccelerators = Place(Module::FLDMEMO, 16),
                   kNotUnregistered = Place(Module::FLDMEMO, 18), kTextNotRead = Place(Module::FLDMEMO, 19);
constexpr uint32_t kSaveAndQuit = 102, kQuit = 109, kHelp = 190;
constexpr size_t kMostTitle = 127, kMostFetched = 128;

std::u16string TitleFor(const _FldS& field) {
  std::u16string title = TwoLanguages{u"Mémo - ", u"Memo - "}.Now();
  title += TrimRight(field.Text(kPromptText)).substr(0, kMostTitle - title.size());
  return title;
}

// Gives the field its new text. A handler may refuse that by putting the former value back.
void Enter(std::u16string_view text, _VsScrnS* screen, _FldS& field, uint32_t reason) {
  const FieldRef living(&field);
  const std::u16string value = WithFormerLineEnds(text, field.Value().Text());
  field.NewValue().Put(value.size() <= field.value_size ? value : text);
  ApplyTyped(field);
  RaiseAnswerChanged(field, reason);
  if (living) FldDispValF(screen, &field);
  if (living) GinstTriggerLineChangedV(nullptr, &field);
}

// ---- The memo window

// What the memo window works on. It belongs to the opener, who outlasts the window.
struct Memo {
  FieldRef field;
  _VsScrnS* screen = nullptr;  // shows the new value; may be null
  std::u16string text;
  uint32_t most_length = 0;
  WindowHandle window = nullptr, edit = nullptr, disabled_owner = nullptr;
  bool is_asking = false, wants_saving = false, has_new_text = false, is_gone = false;
};

int32_t ReadSetting(const char16_t* key, const char16_t* usual) {
  char16_t text[8] = {};
  IniReadPrivateProfileStrI(kSection, key, usual, text, std::size(text) - 1);
  return atoi(std::string(text, text + wcslen(text)).c_str());
}

void WriteSetting(const char16_t* key, int32_t value) {
  const std::string digits = std::to_string(value);
  IniWritePrivateProfileStrI(kSection, key, std::u16string(digits.begin(), digits.end()).c_str());
}

void StorePlacement(WindowHandle window) {
  WindowPlacement placement;
  if (!GetWindowPlacement(window, placement)) return;
  const WaitCursor hourglass;
  WriteSetting(u"Maximized", placement.maximized);
  WriteSetting(u"PosX", placement.normal.left);
  WriteSetting(u"PosY", placement.normal.top);
  WriteSetting(u"Width", placement.normal.Width());
  WriteSetting(u"Height", placement.normal.Height());
}

bool IsModified(const Memo& memo) { return SendMessageW(memo.edit, EM_GETMODIFY, 0, 0) != 0; }

void GiveOwnerBack(Memo& memo) {
  const WindowHandle owner = std::exchange(memo.disabled_owner, nullptr);
  if (!owner) return;
  EnableWindow(owner, true);
  SetFocus(owner);
}

// Makes the text that was taken the field's value.
void Store(Memo& memo) {
  _FldS* field = memo.field.Get();
  if (!std::exchange(memo.has_new_text, false) || !field) return;
  // In a field of one line, a Return or Tab after the text would be kept unseen.
  if (field->type != kFldMemo) memo.text.erase(memo.text.find_last_not_of(u" \t\r\n") + 1);
  Enter(memo.text.c_str(), memo.screen, *field, kReasonCaller);
}

void Close(Memo& memo) {
  if (memo.wants_saving && IsModified(memo)) {
    memo.text.resize(std::max<size_t>(memo.most_length, GetWindowTextLengthW(memo.edit)));
    memo.text.resize(GetWindowTextW(memo.edit, memo.text.data(), static_cast<int32_t>(memo.text.size() + 1)));
    memo.has_new_text = true;
  }
  StorePlacement(memo.window);
  GiveOwnerBack(memo);
  DestroyWindow(memo.window);
}

void AskAndClose(Memo& memo) {
  if (memo.is_asking) return;
  if (IsModified(memo)) {
    constexpr TwoLanguages kQuestion = {u"Le texte a été modifié.\rDésirez-vous garder ces changements?",
                                        u"The text has been modified.\rDo you wish to keep the changes?"};
    memo.is_asking = true;
    memo.wants_saving =
        MboxDispMBoxU(u"Confirmation", kQuestion.Now(), kButtonsYesNo | kIconQuestion) == kAnswerYes;
    memo.is_asking = false;
  }
  if (!memo.is_gone) Close(memo);
}

void OnCommand(Memo& memo, uint64_t wparam, int64_t lparam) {
  if (lparam && AsHandle(lparam) == memo.edit) return;  // a notification of the edit window
  if (LowWord(wparam) == kSaveAndQuit) {
    memo.wants_saving = true;
    Close(memo);
  } else if (LowWord(wparam) == kQuit) {
    AskAndClose(memo);
  } else if (LowWord(wparam) != kHelp) {
    SendMessageW(memo.edit, WM_COMMAND, wparam, lparam);
  } else if (_FldS* field = memo.field.Get()) {
    const WindowHandle focus = GetFocus();
    HlpDispFldHlpF(memo.window, field, field->name, field->texts[kPromptText]);
    SetFocus(focus);
  }
}

bool CreateEditWindow(Memo& memo) {
  const Rect client = ClientArea(memo.window);
  memo.edit = CreateWindowExW(0, kEdwWindowClass, u"", WS_CHILD | WS_VISIBLE | WS_VSCROLL | WS_HSCROLL, 0, 0,
                              client.right, client.bottom, memo.window, 1, nullptr, memo.text.data());
  if (!memo.edit) return ReportMissing(kNoEditWindow, false);
  SendMessageW(memo.edit, EM_LIMITTEXT, memo.most_length, 0);
  SendMessageW(memo.edit, kEdwSetWrap, true, 0);
  SendMessageW(memo.edit, kEdwBindKey, kKeyF1, kHelp);
  return true;
}

int64_t Check(const Memo& memo, uint32_t item, int64_t is_on) {
  CheckMenuItem(GetMenu(memo.window), item, is_on > 0 ? MF_CHECKED : MF_UNCHECKED);
  return 0;
}

int64_t Receive(Memo& memo, uint32_t message, uint64_t wparam, int64_t lparam) {
  switch (message) {
    case WM_CREATE:
      return CreateEditWindow(memo) ? 0 : -1;
    case WM_SIZE:
      MoveWindow(memo.edit, 0, 0, Bounded(LowWord(lparam)), Bounded(HighWord(lparam)), true);
      return 0;
    case WM_SETFOCUS:
      if (memo.edit) SetFocus(memo.edit);
      return 0;
    case WM_GETMINMAXINFO:
      return SendMessageW(memo.edit, message, wparam, lparam);
    case WM_KEYDOWN: {
      const uint32_t code = FormKeyCodeU(message, wparam, lparam, nullptr);
      if (code == (kWithControl | 4 * kKeyF1)) PostMessageW(memo.window, WM_SYSCOMMAND, SC_CLOSE, 0);
      if (code == kKeyF1) OnCommand(memo, kHelp, 0);
      return 0;
    }
    case WM_COMMAND:
      OnCommand(memo, wparam, lparam);
      return 0;
    case WM_CLOSE:
      AskAndClose(memo);
      return 0;
    case WM_QUERYENDSESSION:
      AskAndClose(memo);
      Store(memo);  // the main window is asked next, and finds the text in the record
      PostThreadMessageW(GetCurrentThreadId(), WM_NULL, 0, 0);  // the loop sees that the window is gone
      return !memo.is_asking;
    case kEdwInsertModeIs:
      return Check(memo, kEdwInsertMode, lparam);
    case kEdwBlockSelectionIs:
      return Check(memo, kEdwBlockSelection, static_cast<int64_t>(wparam));
    case kEdwWordWrapIs:
      return Check(memo, kEdwWordWrap, lparam);
    case WM_DESTROY:
      memo.is_gone = true;
      SetWindowLongPtrW(memo.window, 0, 0);
      return 0;
    default:
      return DefWindowProcW(memo.window, message, wparam, lparam);
  }
}

bool CreateMemoWindow(Memo& memo, WindowHandle owner, const std::u16string& title) {
  RegisterClassExW({.procedure = FldProcessMemoMsgL, .window_extra = sizeof(Memo*), .name = kMemoClass});
  EdwInitV(nullptr);
  const std::u16string menu_name =
      std::u16string(u"MEMOMENU") + static_cast<char16_t>(u'0' + EnvGetCurLangU());
  const Handle menu = LoadMenuW(nullptr, menu_name.c_str());
  const uint32_t style = WS_POPUP | WS_VISIBLE | WS_CAPTION | WS_SYSMENU | WS_THICKFRAME | WS_MAXIMIZEBOX |
                         (ReadSetting(u"Maximized", u"0") == 1 ? WS_MAXIMIZE : 0);
  if (CreateWindowExW(0, kMemoClass, title.c_str(), style, ReadSetting(u"PosX", u"10"),
                      ReadSetting(u"PosY", u"10"), ReadSetting(u"Width", u"480"),
                      ReadSetting(u"Height", u"200"), owner, AsNumber(menu), nullptr, &memo))
    return true;
  DestroyMenu(menu);
  return false;
}

// Returns whether the program's message loop serves this window: it serves one thread only, and dispatches
// nothing without a main window.
bool DoesProgramLoopRun(WindowHandle window) {
  constexpr uint32_t kProbe = WM_USER;
  if (!MainWindow()) return false;
  PostMessageW(window, kProbe, 0, 0);
  Message left;
  if (!PeekMessageW(left, nullptr, WM_QUIT, WM_QUIT, PM_NOREMOVE) || left.message != WM_QUIT)
    PrgMsgLoopB(false, true);
  return !PeekMessageW(left, window, kProbe, kProbe, PM_REMOVE);
}

// Runs messages until the window is gone or the program is to end. The message to quit is there again
// afterwards.
void RunLoop(const Memo& memo) {
  const Handle accelerators = LoadAcceleratorsW(nullptr, u"MEMO_ACC");
  if (!accelerators) ReportAndBreak(kNotFound, kNoAccelerators);
  if (!DoesProgramLoopRun(memo.window) ||
      PrgMsgLoopRegisterUserF(memo.window, nullptr, false, accelerators)) {
    editors::DispatchUntil([&] { return memo.is_gone; }, memo.window, accelerators);
    return;
  }
  bool goes_on = true;
  while (goes_on && !memo.is_gone) goes_on = PrgMsgLoopB(true, true);
  Expect(PrgMsgLoopUnregisterUserF(memo.window), kNotUnregistered);
  Message quit;
  if (!goes_on && !PeekMessageW(quit, nullptr, WM_QUIT, WM_QUIT, PM_NOREMOVE))
    PostQuitMessage(PrgGetExitCodeI());
}

// ---- In an editor window

MemoEditing* Editing() { return FieldTask() ? &FieldTask()->memo : nullptr; }

std::u16string_view UnreadText(const MemoEditing& editing) {
  const _FldS* field = editing.field.Get();
  const std::u16string_view text = field ? field->Value().Text() : u"";
  return text.substr(std::min<size_t>(editing.fetched, text.size()));
}

// What one line of the screen shows of the value, and all that this stands for: the end of the line, too,
// unless the screen had no room for the rest.
struct Part {
  std::u16string_view text, whole;
  std::u16string Shown() const { return std::u16string(TrimRight(ExpandTabs(text))); }
  std::u16string_view End() const { return whole.substr(text.size()); }
};

Part FirstPart(std::u16string_view value, uint32_t columns) {
  const size_t room = std::min<size_t>(columns, kMostFetched);
  std::u16string_view line = value.substr(0, std::min(value.find_first_of(u"\r\n"), room));
  while (line.size() > 1 && (ExpandTabs(line).size() > columns || IsFirstHalf(line.back())))
    line.remove_suffix(1);
  const std::u16string_view rest = value.substr(line.size());
  const size_t line_end = rest.starts_with(u"\r\n") ? 2 : rest.starts_with(u'\r') || rest.starts_with(u'\n');
  return {line, value.substr(0, line.size() + line_end)};
}

// Makes the new value from the screen's text. Lines before and after the change stay the parts of the former
// value that they showed.
std::u16string Compose(std::u16string_view screen_text, std::u16string_view former, uint32_t columns,
                       bool is_whole) {
  std::vector<Part> parts;
  for (; !former.empty(); former.remove_prefix(parts.back().whole.size()))
    parts.push_back(FirstPart(former, columns));
  std::vector<std::u16string> lines;
  for (size_t end; (end = screen_text.find(u'\r')) != screen_text.npos; screen_text.remove_prefix(end + 1))
    lines.emplace_back(screen_text.substr(0, end));
  // Empty lines at the end are no part of the screen's text.
  for (auto part = parts.rbegin(); is_whole && part != parts.rend() && part->Shown().empty(); ++part)
    lines.emplace_back();

  const auto [line, part] = std::ranges::mismatch(lines, parts, {}, {}, &Part::Shown);
  const auto [line_behind, part_behind] =
      std::mismatch(lines.rbegin(), std::reverse_iterator(line), parts.rbegin(), std::reverse_iterator(part),
                    [](const std::u16string& one, const Part& other) { return one == other.Shown(); });
  std::u16string text;
  for (auto same = parts.begin(); same != part; ++same) text += same->whole;
  const bool is_in_place = line_behind.base() - line == part_behind.base() - part;
  for (auto changed = line; changed != line_behind.base(); ++changed) {
    const Part* own = is_in_place ? &part[changed - line] : nullptr;
    if (own && own->Shown() == *changed) {
      text += own->whole;
    } else {
      (text += *changed) += own ? own->End() : u"\r";
    }
  }
  for (auto same = part_behind.base(); same != parts.end(); ++same) text += same->whole;
  return text;
}

// Gives what the value would become. Returns false when that is too long. The screen stays where it is.
bool GetEditedText(const MemoEditing& editing, std::u16string& text) {
  const HeldScreen screen = Hold(editing.screen);
  if (!screen || !editing.field) return false;
  const uint32_t position = screen->LinesAbove();
  const bool is_read = Expect(ReadText(*screen, text), kTextNotRead);
  GoToPosition(*screen, position);
  const _FldS* field = editing.field.Get();
  if (!is_read || !field) return false;
  const std::u16string_view unread = UnreadText(editing);
  std::u16string_view fetched = field->Value().Text();
  fetched.remove_suffix(unread.size());
  if (!field->Has(kAttrEchoOff)) text = Compose(text, fetched, screen->columns, unread.empty());
  text += unread;
  return text.size() < field->value_size;
}

}  // namespace

int64_t FldProcessMemoMsgL(WindowHandle window, uint32_t message, uint64_t wparam, int64_t lparam) {
  if (message == WM_NCCREATE) {
    auto* memo = static_cast<Memo*>(reinterpret_cast<const CreateRecord*>(lparam)->data);
    if (!memo) return 0;
    memo->window = window;
    SetWindowLongPtrW(window, 0, reinterpret_cast<int64_t>(memo));
  }
  auto* memo = reinterpret_cast<Memo*>(GetWindowLongPtrW(window, 0));
  return memo ? Receive(*memo, message, wparam, lparam) : DefWindowProcW(window, message, wparam, lparam);
}

ResultCode FldOpenMemoEdtF(WindowHandle window, _VsScrnS* screen, _FldS* field) {
  if (!IsField(field)) return kBadHandle;
  if (field->Value().content != Content::kText) return kBadParameter;
  Memo memo;
  memo.field = FieldRef(field);
  memo.screen = screen;
  memo.most_length = field->value_size;
  if (!field->Has(kAttrEchoOff)) memo.text = field->Value().Text();

  const WindowHandle focus = GetFocus();
  const WindowHandle owner = WutGetTopLevelWndH(window ? window : MisGetFatherWndH());
  if (!CreateMemoWindow(memo, owner, TitleFor(*field))) return kBadHandle;
  if (owner && !EnableWindow(owner, false)) memo.disabled_owner = owner;
  SetFocus(memo.window);
  RunLoop(memo);
  GiveOwnerBack(memo);
  DestroyWindow(memo.window);

  Store(memo);
  if (IsWindow(focus) && GetFocus() != focus) SetFocus(focus);
  return kSuccess;
}

ResultCode FldOpenMemoInVsF(WindowHandle parent, _VsScrnS* form_screen, _FldS* field, uint32_t columns,
                            uint32_t lines, _VsEdtS** editor) {
  Tell(editor, nullptr);
  if (!IsField(field)) return kBadHandle;
  if (field->Value().content != Content::kText) return kBadParameter;
  const FieldRef living(field);
  if (FldCloseMemoF() != kSuccess) return kProgrammerRefused;
  if (!living) return kBadHandle;
  _VsScrnS* screen = VsCreateScrnH(columns, lines, kVsOverflows);
  if (!screen) return kOutOfMemory;
  MemoEditing& editing = *Editing();
  // A password is replaced, not continued: so none of it is fetched.
  const uint32_t fetched = field->Has(kAttrEchoOff) ? field->value_size : 0;
  editing = {.field = living, .screen = screen, .form_screen = form_screen, .fetched = fetched};
  const ResultCode result =
      VswCreateVsEdtF(parent, screen, TitleFor(*field).c_str(), true, columns, lines, FldFetchLinef,
                      FldAskForTerminatef, FldTerminateEditv, &editing.editor);
  Tell(editor, editing.editor);
  if (result == kSuccess) return kSuccess;
  VsDelScrnF(screen);
  editing = {};
  return result;
}

uint32_t FldFetchLinef(_VsEdtS*) {
  constexpr uint32_t kNoMore = 0xFFFFFFFF;
  MemoEditing* editing = Editing();
  const HeldScreen screen = editing ? Hold(editing->screen) : nullptr;
  if (!screen || !editing->field || editing->field.Get()->Has(kAttrEchoOff)) return kNoMore;
  const std::u16string_view unread = UnreadText(*editing);
  if (unread.empty()) return kNoMore;

  const Part part = FirstPart(unread, screen->columns);
  WriteInLine(*screen, ExpandTabs(part.text));
  editing->fetched += static_cast<uint32_t>(part.whole.size());
  return 0;
}

uint32_t FldAskForTerminatef(_VsEdtS* editor) {
  const MemoEditing* editing = Editing();
  std::u16string text;
  if (!editing || !editing->field || VswIsVsEdtTxtChgF(editor) != 1 || GetEditedText(*editing, text))
    return 0;
  ShowAtomMessage(u"$TOB", {}, kIconExclamation);
  return kProgrammerRefused;
}

void FldTerminateEditv(_VsEdtS* editor) {
  if (!Editing()) return;
  std::u16string text;
  const bool stores = VswIsVsEdtTxtChgF(editor) == 1 && GetEditedText(*Editing(), text);
  const MemoEditing editing = std::exchange(*Editing(), {});
  VsDelScrnF(editing.screen);
  _FldS* field = editing.field.Get();
  if (!stores || !field) return;
  Enter(text, editing.form_screen, *field, kReasonMemoEdited);
}

ResultCode FldCloseMemoF() {
  const MemoEditing* editing = Editing();
  const bool stays = editing && editing->editor && VswDelVsEdtF(editing->editor) == kProgrammerRefused;
  return stays ? kProgrammerRefused : kSuccess;
}
