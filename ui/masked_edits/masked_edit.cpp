// The window class of the masked edit: its table of messages, the clipboard and the context menu.
#include "ui/masked_edits/masked_edit.h"

#include "environment/windows/dialog_base.h"
#include "foundation/text/fixed_text.h"
#include "platform/desktop/controls/edit_menu.h"
#include "platform/desktop/windows/clipboard.h"
#include "resources/edit_menu.h"
#include "zqkrnl/ctlfmt.h"
#include "zqkrnl/tasks.h"

using namespace platform;

void _FmtCtlS::Notify(uint32_t code) const {
  SendMessageW(GetParent(window), WM_COMMAND, MakeLong(GetDlgCtrlID(window), code),
               static_cast<int64_t>(AsNumber(window)));
}

namespace {

using Edit = _FmtCtlS;

constexpr uint64_t kMostLength = 0xFFFF;

struct Call {
  std::u16string_view Text() const { return TextOrEmpty(reinterpret_cast<const char16_t*>(lparam)); }
  int32_t X() const { return SignedLowWord(lparam); }
  // Copies a text into the buffer of lparam, whose size is wparam.
  void AnswerText(std::u16string_view text) {
    if (lparam) answer = CopyCut(reinterpret_cast<char16_t*>(lparam), wparam, text);
  }

  uint64_t wparam;
  int64_t lparam;
  int64_t answer = 0;
};

void Send(const Edit& edit, uint32_t message) { SendMessageW(edit.window, message, 0, 0); }

void Changed(const Edit& edit) {
  edit.Redraw();
  edit.Notify(EN_CHANGE);
}

std::u16string SelectedValue(const Edit& edit) {
  return edit.HasSelection() ? edit.content.Value(edit.SelectionStart(), edit.SelectionEnd()) : u"";
}

// ---- Clipboard and context menu

void Copy(Edit& edit, Call&) {
  const std::u16string value = SelectedValue(edit);
  if (!value.empty() && !edit.HasStyle(ES_PASSWORD)) PutClipboardText(edit.window, value);
}

void Cut(Edit& edit, Call& call) {
  Copy(edit, call);
  if (edit.HasSelection()) edit.Delete();
}

void Paste(Edit& edit, Call&) {
  const std::optional<std::u16string> text = GetClipboardText(edit.window);
  if (!text) return;
  edit.Paste(*text) ? Changed(edit) : edit.Notify(EN_MAXTEXT);
}

void ShowContextMenu(Edit& edit, Call& call) {
  OpenEditMenu(edit.window, PointOf(call.lparam),
               {.can_change = !edit.HasStyle(ES_READONLY),
                .can_copy = edit.HasSelection() && !edit.HasStyle(ES_PASSWORD),
                .has_selection = edit.HasSelection()});
}

// ---- Keys and mouse

void TypeCharacter(Edit& edit, Call& call) {
  static constexpr std::pair<char16_t, uint32_t> kShortcuts[] = {
      {'C' - '@', WM_COPY}, {'X' - '@', WM_CUT}, {'V' - '@', WM_PASTE}};
  for (const auto& [shortcut, message] : kShortcuts)
    if (call.wparam == shortcut) return Send(edit, message);
  if (call.wparam == 'A' - '@') return edit.SelectThrough(0, -1);
  if (edit.HasStyle(ES_READONLY) || !edit.Type(static_cast<char16_t>(call.wparam)))
    return edit.Notify(EN_MAXTEXT);
  Changed(edit);
}

void PressKey(Edit& edit, Call& call) {
  const bool shift = GetKeyState(VK_SHIFT) < 0, control = GetKeyState(VK_CONTROL) < 0;
  const bool can_change = !edit.HasStyle(ES_READONLY);
  switch (call.wparam) {
    case VK_LEFT:
    case VK_RIGHT:
    case VK_HOME:
    case VK_END:
      return edit.MoveByKey(static_cast<uint32_t>(call.wparam), shift, control);
    case VK_INSERT:
      if (control && !shift) Send(edit, WM_COPY);
      if (shift && !control && can_change) Send(edit, WM_PASTE);
      return;
    case VK_DELETE:
      if (!can_change) return;
      if (shift) return Send(edit, WM_CUT);
      edit.Delete();
      return Changed(edit);
  }
}

// Sets the focus to the edit. Returns whether it has got it, since the form may refuse that.
bool GetsFocus(const Edit& edit) {
  SetFocus(edit.window);
  return edit.HasFocus();
}

void PressButton(Edit& edit, Call& call) {
  if (GetsFocus(edit)) edit.Press(call.X(), call.wparam & MK_SHIFT);
}

void DoubleClick(Edit& edit, Call& call) {
  if (GetsFocus(edit)) edit.SelectWord(call.X());
}

void Tick(Edit& edit, Call& call) {
  if (call.wparam == Edit::kDragTimer) edit.DragOn();
}

void TakeFocus(Edit& edit, Call&) {
  edit.TakeFocus();
  edit.Notify(EN_SETFOCUS);
}

void LoseFocus(Edit& edit, Call&) {
  edit.LoseFocus();
  edit.Notify(EN_KILLFOCUS);
}

// ---- Messages of the program

void GetSelection(Edit& edit, Call& call) {
  if (call.wparam) *reinterpret_cast<int32_t*>(call.wparam) = edit.anchor;
  if (call.lparam) *reinterpret_cast<int32_t*>(call.lparam) = edit.end;
}

void SetSelection(Edit& edit, Call& call) {
  if (edit.HasFocus())
    edit.SelectThrough(static_cast<int32_t>(call.wparam), static_cast<int32_t>(call.lparam));
}

void ReplaceSelection(Edit& edit, Call& call) {
  if (edit.HasFocus()) edit.Type(call.Text().substr(0, SelectedValue(edit).size()));
}

void LimitText(Edit& edit, Call& call) {
  if (call.wparam == 0) return;
  edit.SetLength(static_cast<int32_t>(std::min(call.wparam, kMostLength)));
  Changed(edit);
}

void SetReadOnly(Edit& edit, Call& call) {
  if (edit.HasStyle(ES_READONLY) == (call.wparam != 0)) return;
  SetWindowLongW(edit.window, GWL_STYLE, GetWindowLongW(edit.window, GWL_STYLE) ^ ES_READONLY);
  edit.Redraw();
}

void SetFont(Edit& edit, Call& call) {
  edit.SetFont(AsHandle(call.wparam));
  if (LowWord(call.lparam)) UpdateWindow(edit.window);
}

void GetTextArea(Edit& edit, Call& call) {
  if (call.lparam) *reinterpret_cast<Rect*>(call.lparam) = edit.TextArea();
}

void Paint(Edit& edit, Call&) {
  edit.Notify(EN_UPDATE);
  edit.Paint();
}

// ---- The table

constexpr bool kChanges = true;  // the window is drawn anew and the parent gets EN_CHANGE

constexpr struct Handler {
  uint32_t message;
  void (*run)(Edit& edit, Call& call);
  bool changes = false;
} kHandlers[] = {
    {WM_CHAR, TypeCharacter},
    {WM_KEYDOWN, PressKey},
    {WM_PAINT, Paint},
    {WM_SETFOCUS, TakeFocus},
    {WM_KILLFOCUS, LoseFocus},
    {WM_LBUTTONDOWN, PressButton},
    {WM_LBUTTONDBLCLK, DoubleClick},
    {WM_MOUSEMOVE, [](Edit& edit, Call& call) { edit.Drag(call.X()); }},
    {WM_LBUTTONUP, [](Edit& edit, Call& call) { edit.Release(call.X()); }},
    {WM_TIMER, Tick},
    {WM_CONTEXTMENU, ShowContextMenu},
    {WM_COMMAND, [](Edit& edit, Call& call) { ObeyEditMenu(edit.window, call.wparam); }},
    {WM_COPY, Copy},
    {WM_CUT, Cut, kChanges},
    {WM_PASTE, Paste},
    {WM_CLEAR, [](Edit& edit, Call&) { edit.Delete(); }, kChanges},

    {WM_SETTEXT, [](Edit& edit, Call& call) { edit.SetText(call.Text()); }, kChanges},
    {WM_GETTEXT,
     [](Edit& edit, Call& call) {
       call.AnswerText(edit.content.LastFilled() < 0 ? std::u16string_view() : edit.content.text());
     }},
    {WM_GETTEXTLENGTH, [](Edit& edit, Call& call) { call.answer = edit.content.length(); }},
    {kFmtSetMask,
     [](Edit& edit, Call& call) { edit.SetMask(reinterpret_cast<const char16_t*>(call.lparam)); }, kChanges},
    {kFmtSetValue, [](Edit& edit, Call& call) { edit.SetValue(call.Text()); }, kChanges},
    {kFmtGetValue, [](Edit& edit, Call& call) { call.AnswerText(edit.content.Value()); }},
    {kFmtGetValueLength, [](Edit& edit, Call& call) { call.answer = std::ssize(edit.content.Value()); }},
    {kFmtGetCaret, [](Edit& edit, Call& call) { call.answer = edit.caret; }},
    {EM_GETSEL, GetSelection},
    {EM_SETSEL, SetSelection},
    {EM_REPLACESEL, ReplaceSelection, kChanges},
    {EM_LIMITTEXT, LimitText},
    {EM_GETMODIFY, [](Edit& edit, Call& call) { call.answer = edit.modified; }},
    {EM_SETMODIFY, [](Edit& edit, Call& call) { edit.modified = static_cast<uint32_t>(call.wparam); }},
    {EM_SETREADONLY, SetReadOnly},
    {EM_GETRECT, GetTextArea},

    {WM_SETFONT, SetFont},
    {WM_GETFONT, [](Edit& edit, Call& call) { call.answer = static_cast<int64_t>(AsNumber(edit.font)); }},
    {WM_SIZE, [](Edit& edit, Call&) { edit.Redraw(); }},
    {WM_DESTROY, [](Edit& edit, Call&) { Edit::Detach(edit.window); }},
};

void Create(Handle window, const CreateRecord* creation) {
  const auto edit = std::make_shared<Edit>(window, TextOrEmpty(creation ? creation->text : nullptr));
  Edit::Attach(window, edit);
  Changed(*edit);
}

}  // namespace

// The window procedure of masked edits. It leaves the messages about lines and undo to the default procedure,
// which returns 0.
int64_t CtlFmtWndProcL(WindowHandle window, uint32_t message, uint64_t wparam, int64_t lparam) {
  if (message == WM_CREATE) {
    Create(window, reinterpret_cast<const CreateRecord*>(lparam));
    return 0;
  }
  const Handler* handler = std::ranges::find(kHandlers, message, &Handler::message);
  if (handler == std::end(kHandlers)) return DefWindowProcW(window, message, wparam, lparam);
  const Edit::Share edit = Edit::Of(window);
  if (!edit) return 0;
  Call call = {wparam, lparam};
  handler->run(*edit, call);
  if (handler->changes) Changed(*edit);
  return call.answer;
}

// Registers the class. One that exists already stays as it is.
void CtlRegisterFmtCtlClassV(ModuleHandle module) {
  RegisterClassExW({.style = CS_DBLCLKS | CS_PARENTDC | CS_GLOBALCLASS,
                    .procedure = CtlFmtWndProcL,
                    .window_extra = sizeof(void*),
                    .instance = module,
                    .cursor = LoadCursorW(nullptr, IDC_IBEAM),
                    .name = kMaskedEditClass});
  CtlRegisterFmtDateClassV(module);
}

void* CtlGetPopupContextMenuH() { return LoadMenuW(nullptr, DialogNumber(kEditContextMenu)); }

[[maybe_unused]] static const bool plain_edits_open_it = (SetEditMenu(CtlGetPopupContextMenuH), true);
