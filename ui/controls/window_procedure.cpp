// The procedure that stands before that of every control's window, and of its children. A message passes:
//
//   the form's hook > the kernel's keys and mouse > the former procedure > what follows from focus or
//   painting
//
// Any step may end window and instance.
#include "fields/values/value.h"
#include "foundation/errors/messages.h"
#include "platform/desktop/windows/clipboard.h"
#include "platform/modules.h"
#include "resources/messages.h"
#include "siblings/controls.h"
#include "siblings/forms.h"
#include "siblings/forms/typing.h"
#include "ui/controls/control.h"
#include "ui/line_ends.h"
#include "zqkrnl/ctlfmt.h"
#include "zqkrnl/env.h"
#include "zqkrnl/err.h"
#include "zqkrnl/fldvalid.h"
#include "zqkrnl/menu.h"
#include "zqkrnl/prgaction.h"
#include "zqkrnl/sbar.h"

using namespace controls;
using namespace platform;
using namespace siblings;

namespace {

constexpr uint32_t kTooManyChildren = Place(Module::CTLCLASS, 0), kFocusNotNoted = Place(Module::CTLCLASS, 1),
                   kNotScrolledTo = Place(Module::CTLCLASS, 2), kNoSeparator = Place(Module::CTLCLASS, 3);

// Keys that are kept for the program: they reach neither control nor field.
constexpr uint32_t kControlD = kWithControl | 4, kControlP = kWithControl | 16;

bool IsMouseMessage(uint32_t message) { return message >= WM_MOUSEMOVE && message <= WM_MBUTTONDBLCLK; }

// ---- Subclassing

SubclassedWindow* FindSubclassed(Handle window) {
  Task* task = CurrentTask();
  if (!task) return nullptr;
  const auto found = task->windows.find(window);
  return found == task->windows.end() ? nullptr : &found->second;
}

void SubclassWindow(Handle window, _CtlInstS& instance) {
  if (!IsWindow(window) || FindSubclassed(window)) return;
  const auto former = reinterpret_cast<WindowProcedure>(GetWindowLongPtrW(window, GWLP_WNDPROC));
  CurrentTask()->windows[window] = {&instance, former};
  SetWindowLongPtrW(window, GWLP_WNDPROC, reinterpret_cast<int64_t>(CtlProcessSubClassVsFormCtlL));
}

// Returns the procedure for a window that has outlived its data instance.
WindowProcedure ProcedureOfClass(Handle window) {
  char16_t name[kMostClassName + 1] = {};
  GetClassNameW(window, name, std::size(name));
  WindowClass window_class;
  return GetClassInfoExW(KernelModule(), name, window_class) ? window_class.procedure : DefWindowProcW;
}

// ---- Keys and mouse. These return true when they have taken the message.

bool TakeInDesign(Handle form_window, Handle window, uint32_t message, uint64_t wparam, int64_t lparam) {
  if (message >= WM_KEYDOWN && message <= WM_DEADCHAR) {
    SendMessageW(form_window, message, wparam, lparam);
    return true;
  }
  if (!IsMouseMessage(message)) return message == WM_NCHITTEST;
  Point point = PointOf(lparam);
  MapWindowPoints(window, form_window, &point, 1);
  PostMessageW(form_window, message, wparam, MakeLong(point.x, point.y));
  return true;
}

void NoteMouseOnButton(const _CtlS& button, Handle window, uint32_t message, int64_t lparam) {
  if (message == WM_LBUTTONDOWN || message == WM_RBUTTONDOWN) CtlrHideTipV(&button);
  if (message == WM_MOUSEMOVE) CtlrPointerMovedV(window, button.id, PointOf(lparam).x, PointOf(lparam).y);
  if (message == WM_LBUTTONDOWN) SendMessageW(MainWindow(), FRMM_BUTTONHELD, button.id, 0);
  if (message == WM_LBUTTONUP) SendMessageW(MainWindow(), FRMM_BUTTONHELD, ~uint64_t{0}, 0);
}

// Completes the input before an accelerator or a move is handled. A date edit completes its text, and a list
// takes the row that the keys have reached, when they lose the focus, but the field is checked before that.
void CompleteInput(const _CtlInstS& instance) {
  if (instance.control->type == kCtlDateEdit) SendMessageW(instance.window, kFmtCompleteZone, 0, 0);
  if (instance.control->type == kCtlComboBox) SendMessageW(instance.window, CB_SHOWDROPDOWN, false, 0);
}

// Takes the keys that are the program's business. It gets the command of an accelerator later.
bool TakeForProgram(const _CtlInstS& instance, uint32_t code) {
  if (code == kKeyEscape && FormTakeBackTypingB(instance.set->form)) return true;
  const uint32_t short_key = FormShortKeyU(code);
  if (!short_key || MenuProcessAccKeyF(short_key, false) != kSuccess)
    return code == kControlD || code == kControlP;
  CompleteInput(instance);
  return true;
}

bool TakeKey(_CtlInstS& instance, uint64_t wparam, int64_t lparam) {
  const uint32_t code = FormKeyCodeU(WM_KEYDOWN, wparam, lparam, nullptr);
  if (code == 0) return false;
  if (TakeForProgram(instance, code)) return true;
  const bool backwards = code == kKeyLeft || code == kKeyUp;
  if (!backwards && code != kKeyRight && code != kKeyDown) return false;
  const _CtlS& control = *instance.control;
  if (control.Is(kChoiceMember)) {
    const Handle member = UsableNeighbour(instance, backwards ? -1 : 1).window;
    const bool chooses = control.type == kCtlRadioButtons && !SendMessageW(member, BM_GETCHECK, 0, 0);
    SetFocus(member);
    if (chooses && GetFocus() == member) SendMessageW(member, BM_CLICK, 0, 0);
    return true;
  }
  if (control.type != kCtlButton && control.type != kCtlPicture) return false;
  (backwards ? FormPrevFldF : FormNextFldF)(instance.set->form, kFormStepByArrow);
  return true;
}

bool TakeMove(const _CtlInstS& instance, uint32_t code) {
  const bool backwards = code == (kWithShift | kKeyTab);
  if (!backwards && code != kKeyTab && code != kKeyEnter) return false;
  const _CtlS& control = *instance.control;
  if (code == kKeyEnter && control.type == kCtlButton) {  // it is highlighted
    SendMessageW(instance.window, BM_CLICK, 0, 0);
    return true;
  }
  const bool begins_line = code == kKeyEnter && control.IsMultiLine() && control.style & ES_WANTRETURN;
  if (begins_line && !(WindowStyle(instance.window) & ES_READONLY)) return false;
  Form* form = instance.set->form;
  CompleteInput(instance);
  (backwards ? FormPrevFldF : FormNextFldF)(form, code == kKeyEnter ? kFormStepByEnter : kFormStepByTab);
  return true;
}

// Takes a typed character, or changes `wparam` to the one that goes on in its place.
bool TakeCharacter(_CtlInstS& instance, uint64_t& wparam) {
  constexpr char16_t kDelete = 127;
  auto character = static_cast<char16_t>(wparam);
  const uint32_t code = character | (GetKeyState(VK_SHIFT) < 0 ? kWithShift : 0) |
                        (GetKeyState(VK_CONTROL) < 0 ? kWithControl : 0);
  // A character of the third level comes with Ctrl and Alt, and is no accelerator.
  const bool is_third_level = code & kWithControl && GetKeyState(VK_MENU) < 0;
  if ((!is_third_level && TakeForProgram(instance, code)) || TakeMove(instance, code)) return true;

  const _CtlS& control = *instance.control;
  if (!control.field || control.type == kCtlListBox || control.Is(kChoiceMember)) return false;
  if (character < kBlank || character == kDelete) return false;
  if (character == u'.' && GetKeyState(VK_DECIMAL) < 0 && control.field->Type().typing == Typing::kDecimal &&
      !Expect(EnvGetEntryValF(nullptr, kEnvDecimalSeparator, &character), kNoSeparator))
    return true;
  const Ref living(&instance);
  const FieldRef field(control.field);
  const ResultCode refusal = FldValidChrF(instance.set->form_window, field.Get(), &character, 1, kNoPosition);
  if (refusal != kSuccess && !(living && field && KeepsRefusedCharacter(*field.Get(), refusal))) return true;
  wparam = character;
  return false;
}

// Pastes a text by the rules for typed text. Nothing comes of one that holds a refused character.
bool TakePaste(_CtlInstS& instance, Handle edit) {
  const _CtlS& control = *instance.control;
  if (!control.field || control.IsMasked() || edit != EditOf(instance) || WindowStyle(edit) & ES_READONLY)
    return false;
  std::optional<std::u16string> text = GetClipboardText(edit);
  if (!text) return true;
  const Handle form_window = instance.set->form_window;
  const FieldRef field(control.field);
  if (!control.IsMultiLine()) {
    text->erase(std::min(text->find_first_of(u"\r\n"), text->size()));
    std::ranges::replace(*text, u'\t', kBlank);
  }
  text = AsTyped(form_window, *field.Get(), control.IsMultiLine() ? WithLineFeeds(*text) : *text);
  if (!text) return true;
  for (char16_t& character : *text) {
    if (character >= kBlank && FldValidChrF(form_window, field.Get(), &character, 1, kNoPosition) != kSuccess)
      return true;
  }
  if (!text->empty()) SendMessageW(edit, EM_REPLACESEL, true, AsParameter(text->c_str()));
  return true;
}

// Moves the focus before a list gets the press: it would pick the row under the pointer also when its field
// is refused the focus.
bool TakeRefusedPress(_CtlInstS& instance, Handle window) {
  if (!instance.control->field || CtlFindCtlH(GetFocus()) == &instance) return false;
  SetFocus(instance.window);
  return !CtlFindCtlH(window) || CtlFindCtlH(GetFocus()) != &instance;
}

// Opens the list of choices after the press on its mark is over: a dialog would not see its end.
bool TakePressOnChoiceMark(const _CtlInstS& instance, int64_t lparam) {
  if (!ChoiceMarkOf(instance).Contains(PointOf(lparam))) return false;
  SetFocus(instance.window);
  if (CtlFindCtlH(GetFocus()) == &instance) PostMessageW(MainWindow(), WM_COMMAND, kActOpenChoices, 0);
  return true;
}

bool TakeInput(_CtlInstS& instance, Handle window, uint32_t message, uint64_t& wparam, int64_t lparam) {
  const _GCtlInstS& set = *instance.set;
  if (set.mode == kCtlModeDesign) return TakeInDesign(set.form_window, window, message, wparam, lparam);
  if (set.mode != kCtlModeRun) return false;
  // What the last key has done wrong may be mended by this one.
  if (message == WM_CHAR || (message == WM_KEYDOWN && wparam == VK_DELETE)) SbarCancelFldErrV();
  if (message == WM_KEYDOWN) return TakeKey(instance, wparam, lparam);
  if (message == WM_CHAR) return TakeCharacter(instance, wparam);
  if (message == WM_PASTE) return TakePaste(instance, window);
  if (message != WM_SETCURSOR && !IsMouseMessage(message)) return false;
  if (!FormAcceptsMouseB(set.form)) return true;
  const bool is_press = message == WM_LBUTTONDOWN || message == WM_LBUTTONDBLCLK;
  if (is_press && instance.control->field && !FormMayBeEnteredB(set.form)) return true;
  if (is_press && instance.control->Is(kList)) return TakeRefusedPress(instance, window);
  if (is_press && TakePressOnChoiceMark(instance, lparam)) return true;
  if (instance.control->type == kCtlButton) NoteMouseOnButton(*instance.control, window, message, lparam);
  return false;
}

// ---- What follows

void LayHatchOver(Handle window) {
  Rect area;
  GetClientRect(window, area);
  const Handle context = GetDC(window), memory = CreateCompatibleDC(context);
  const Handle bitmap = CreateCompatibleBitmap(context, area.right, area.bottom);
  const Handle hatch = CreateHatchBrush(HS_DIAGCROSS, RGB(0, 0, 0));
  SelectObject(memory, bitmap);
  FillRect(memory, area, hatch);
  BitBlt(context, 0, 0, area.right, area.bottom, memory, 0, 0, SRCAND);
  DeleteDC(memory);
  DeleteObject(bitmap);
  DeleteObject(hatch);
  ReleaseDC(window, context);
}

void GiveFocusBack(Form* form) {
  const Handle current = FormGetCurFldWndH(form);
  if (IsWindowEnabled(current)) {
    SetFocus(current);
  } else if (FormRecoverFocusF(form) == kNotFound) {
    SetFocus(FormWindowH(form));  // the form is for looking only
  }
}

void ScrollIntoView(const _CtlInstS& instance) {
  Form* form = instance.set->form;
  Rect place;
  if (!GetWindowRect(instance.window, place)) return;
  MapWindowPoints(nullptr, FormWindowH(form, kFormFrameWindow), place);
  Expect(FormShowRectF(form, place.left, place.top, place.Width() + 1, place.Height() + 1), kNotScrolledTo);
}

// Ends the press on a list that the form has scrolled away from under the mouse: it would go on dragging.
void EndPressBeside(Handle list_box) {
  const uint32_t position = GetMessagePos();
  Rect place;
  if (GetWindowRect(list_box, place) && !place.Contains(PointOf(position)))
    PostMessageW(list_box, WM_LBUTTONUP, 0, position);
}

// Makes the field of the control that has got the focus the current one. A combo box and its edit both come
// here for one move, and handlers may send the focus on: only a control that still has it counts.
void FollowFocus(_CtlInstS& instance) {
  const Ref living(&instance);
  const auto has_focus = [&] { return living && CtlFindCtlH(GetFocus()) == &instance; };
  if (!has_focus()) return;
  Form* form = instance.set->form;
  _FldS* field = instance.control->field;
  if (field && field != FormCurFldH(form) &&
      FormMakeFldCurF(form, field, 0, kFormCaretAtPosition, kFormCheckLeftField | kFormKeepFocus)) {
    if (has_focus()) GiveFocusBack(form);
  } else if (has_focus()) {
    Expect(FormCtlGotFocusF(form, &instance), kFocusNotNoted);
    if (living) ScrollIntoView(instance);
  }
  if (living && instance.control->type == kCtlListBox) EndPressBeside(instance.window);
}

void FollowUp(_CtlInstS& instance, Handle window, uint32_t message) {
  const uint32_t mode = instance.set->mode;
  if (message == WM_SETFOCUS && mode == kCtlModeRun) return FollowFocus(instance);
  if (message != WM_PAINT) return;
  if (mode == kCtlModeDesign && !(instance.control->style & WS_VISIBLE)) LayHatchOver(window);
  if (mode == kCtlModeRun) PaintChoiceMark(instance);
}

}  // namespace

void controls::Subclass(_CtlInstS& instance) {
  if (instance.control->type == kCtlButton) CtlrAddButtonV(instance.window, MainWindow());
  SubclassWindow(instance.window, instance);
  Handle child = GetWindow(instance.window, GW_CHILD);
  for (Handle& kept : instance.children) {
    kept = child;
    SubclassWindow(child, instance);
    child = GetWindow(child, GW_HWNDNEXT);
  }
  if (child) ReportAndBreak(kOverflow, kTooManyChildren);
}

Handle controls::DisownWindows(_CtlInstS& instance) {
  const auto disown = [](Handle& window) {
    if (SubclassedWindow* subclassed = FindSubclassed(window)) subclassed->instance = nullptr;
    return std::exchange(window, nullptr);
  };
  std::ranges::for_each(instance.children, disown);
  return disown(instance.window);
}

_CtlInstS* CtlFindCtlH(WindowHandle window) {
  const SubclassedWindow* subclassed = FindSubclassed(window);
  return subclassed ? subclassed->instance : nullptr;
}

int64_t CtlProcessSubClassVsFormCtlL(WindowHandle window, uint32_t message, uint64_t wparam, int64_t lparam) {
  const SubclassedWindow* subclassed = FindSubclassed(window);
  if (!subclassed) return CallWindowProcW(ProcedureOfClass(window), window, message, wparam, lparam);
  const WindowProcedure former = subclassed->former_procedure;
  _CtlInstS* instance = subclassed->instance;
  if (message == WM_DESTROY) CtlrDelButtonV(window);
  if (message == WM_NCDESTROY) CurrentTask()->windows.erase(window);

  if (instance && instance->set->mode == kCtlModeRun) {
    int64_t result = 0;
    if (FormCtlMsgHookF(instance->set->form, 0, window, message, wparam, lparam, &result) == 0) return result;
    instance = CtlFindCtlH(window);
  }
  if (instance && TakeInput(*instance, window, message, wparam, lparam))
    return message == WM_NCHITTEST ? HTCLIENT : 0;
  if (!IsWindow(window)) return 0;

  const int64_t result = CallWindowProcW(former, window, message, wparam, lparam);
  if (message == WM_SETFOCUS || message == WM_PAINT) {
    if ((instance = CtlFindCtlH(window))) FollowUp(*instance, window, message);
  }
  return result;
}
