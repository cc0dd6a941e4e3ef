// Modal forms that show a text or a screen, and may ask for the classic fields of a group.
//
//    (icon)   text area, with the scroll bars that it needs
//
//                  [  OK  ]    [Cancel]
#include "environment/windows/window_state.h"
#include "foundation/errors/internal_error.h"
#include "foundation/errors/messages.h"
#include "foundation/text/fixed_text.h"
#include "platform/desktop/controls/look.h"
#include "siblings/forms.h"
#include "ui/editors/modal_loop.h"
#include "ui/screens/screen.h"
#include "zqkrnl/act.h"
#include "zqkrnl/atom.h"
#include "zqkrnl/err.h"
#include "zqkrnl/fld.h"
#include "zqkrnl/fldclassic.h"
#include "zqkrnl/fldcnv.h"
#include "zqkrnl/flddisp.h"
#include "zqkrnl/fldprop.h"
#include "zqkrnl/fldvalid.h"
#include "zqkrnl/ginst.h"
#include "zqkrnl/kxgrp.h"
#include "zqkrnl/menu.h"
#include "zqkrnl/prgaction.h"
#include "zqkrnl/tasks.h"
#include "zqkrnl/vsw.h"
#include "zqkrnl/wutwindow.h"

using namespace platform;
using namespace screens;
using namespace siblings;

namespace {

constexpr char16_t kFormClass[] = u"$QRVLDSPMSG1", kAreaClass[] = u"$QRVLDSPMSG2";
constexpr uint32_t kFormStyle = WS_POPUP | WS_CAPTION | WS_SYSMENU;
constexpr uint32_t kNoExtension = Place(Module::VSWFRM, 12), kNoFieldToFill = Place(Module::VSWFRM, 13),
                   kBadScreen = Place(Module::VSWFRM, 16), kNoFormWindow = Place(Module::VSWFRM, 17),
                   kNoGroupInstance = Place(Module::VSWFRM, 18);
constexpr uint32_t kMayChangeRecord = 1025;
constexpr int32_t kColumnsOfAPage = 40, kLinesOfAPage = 10;

struct MessageForm {
  HeldScreen screen;
  WindowHandle window = nullptr, area = nullptr;
  WindowHandle disabled_owner = nullptr;
  std::vector<WindowHandle> buttons;  // their ids are the answers of the form
  WindowProcedure button_procedure = nullptr;
  Handle icon = nullptr;
  Point icon_place;
  Position last_origin;

  const char16_t* group = nullptr;  // null when the form asks for nothing
  _GrpInstS* instance = nullptr;
  Form* extension = nullptr;

  WindowHandle focus = nullptr;  // the text area or a button
  bool is_validating = false;
  uint32_t answer = 0;
};
InstanceTable<std::vector<MessageForm*>> open_forms;

// Returns the form with that window, text area or button.
MessageForm* FormOf(WindowHandle window) {
  if (!window || !open_forms.Current()) return nullptr;
  for (MessageForm* form : *open_forms.Current())
    if (window == form->window || window == form->area || std::ranges::count(form->buttons, window))
      return form;
  return nullptr;
}

// ---- The text

std::vector<std::u16string> LinesOf(std::u16string_view text) {
  while (!text.empty() && IsWhiteSpace(text.back())) text.remove_suffix(1);
  std::vector<std::u16string> lines;
  while (!text.empty()) {
    const size_t end = std::min(text.find_first_of(u"\r\n"), text.size());
    lines.push_back(ExpandTabs(text.substr(0, end)));
    text.remove_prefix(std::min(end + (text.substr(end).starts_with(u"\r\n") ? 2 : 1), text.size()));
  }
  return lines;
}

HeldScreen ScreenOf(const std::vector<std::u16string>& lines) {
  const size_t columns = std::ranges::max_element(lines, {}, &std::u16string::size)->size();
  HeldScreen screen =
      Hold(VsCreateScrnH(static_cast<uint32_t>(columns), static_cast<uint32_t>(lines.size()), kVsWraps));
  for (uint32_t line = 1; screen && line <= lines.size(); ++line) {
    screen->cursor = {1, line};
    WriteInLine(*screen, lines[line - 1]);
  }
  return screen;
}

// ---- Layout

struct Layout {
  Point window, button, icon;
  int32_t gap = 0, below_buttons = 0;
  Rect area;
  uint32_t bars = 0;  // WS_HSCROLL, WS_VSCROLL
  Point visible;      // cells
};

Point QuarterOf(const _VsScrnS& screen, int32_t columns, int32_t lines) {
  const Point whole = PixelOfCell(screen, columns, lines);
  return {whole.x / 4, whole.y / 4};
}

Layout LayOut(const _VsScrnS& screen, int32_t buttons, bool has_icon) {
  Layout layout;
  layout.button = QuarterOf(screen, 48, 6);
  layout.gap = QuarterOf(screen, 16, 4).x;
  layout.below_buttons = QuarterOf(screen, 16, 4).y;
  const Point icon_size =
      has_icon ? Point{GetSystemMetrics(SM_CXICON), GetSystemMetrics(SM_CYICON)} : Point();
  if (has_icon) layout.icon = QuarterOf(screen, 8, 8);
  const Point margin = QuarterOf(screen, 4, 4), corner = {layout.icon.x + icon_size.x + margin.x, margin.y};

  Point area = PixelOfCell(screen, screen.columns + 1, screen.lines + 1);
  Rect frame = {0, 0, std::max((layout.button.x + layout.gap) * buttons, corner.x + area.x),
                corner.y + 2 * layout.button.y + std::max(area.y, icon_size.y)};
  AdjustWindowRectEx(frame, kFormStyle, false, 0);
  layout.window = {frame.Width() + 1, frame.Height() + 1};

  // The layout leaves room for two scroll bars on the desktop, of which the form's own may take one.
  const Point bar = {GetSystemMetrics(SM_CXVSCROLL), GetSystemMetrics(SM_CYHSCROLL)};
  const Point excess = {std::max(layout.window.x - (GetSystemMetrics(SM_CXSCREEN) - 2 * bar.x), 0),
                        std::max(layout.window.y - (GetSystemMetrics(SM_CYSCREEN) - 2 * bar.y), 0)};
  layout.bars = (excess.x > 0 ? WS_HSCROLL : 0) | (excess.y > 0 ? WS_VSCROLL : 0);
  layout.visible = CellOfPixel(screen, {std::max(area.x - excess.x, 0), std::max(area.y - excess.y, 0)});
  area = PixelOfCell(screen, layout.visible.x, layout.visible.y);
  const Point added = {excess.y > 0 ? bar.x : 0, excess.x > 0 ? bar.y : 0};
  layout.area = Rect{0, 0, area.x + added.x, area.y + added.y}.MovedBy(corner.x, corner.y);
  layout.window = {layout.window.x - excess.x + added.x, layout.window.y - excess.y + added.y};
  return layout;
}

// ---- Windows

Handle IconOf(uint32_t kind) {
  constexpr uint32_t kIcons[] = {0, IDI_ASTERISK, IDI_EXCLAMATION, IDI_EXCLAMATION, IDI_HAND};
  return kind != kVswNoIcon && kind < std::size(kIcons) ? LoadIconW(nullptr, kIcons[kind]) : nullptr;
}

const char16_t* CaptionOf(uint32_t answer) {
  const char16_t* text = nullptr;
  if (AtomGetGTxtF(answer == kAnswerOk ? u"$WINOK" : u"$WINCANCEL", &text) == kSuccess && text && *text)
    return text;
  return answer == kAnswerOk ? u"OK" : TwoLanguages{u"Annuler", u"Cancel"}.Now();
}

bool CreateButtons(MessageForm& form, const Layout& layout, int32_t count) {
  const Rect client = ClientArea(form.window);
  const int32_t step = layout.button.x + layout.gap, left = (client.right - count * step + layout.gap) / 2;
  for (int32_t index = 0; index < count; ++index) {
    const uint32_t answer = kAnswerOk + index;
    const uint32_t style = WS_CHILD | WS_VISIBLE | WS_TABSTOP | (answer == kAnswerOk ? BS_DEFPUSHBUTTON : 0);
    const WindowHandle button =
        CreateWindowExW(0, u"BUTTON", CaptionOf(answer), style, left + index * step,
                        client.bottom - layout.button.y - layout.below_buttons, layout.button.x,
                        layout.button.y, form.window, answer, nullptr, nullptr);
    if (!button) return false;
    form.buttons.push_back(button);
    form.button_procedure = reinterpret_cast<WindowProcedure>(
        SetWindowLongPtrW(button, GWLP_WNDPROC, reinterpret_cast<int64_t>(&VswProcessSubClassVsFormCtlL)));
  }
  return true;
}

// Makes the windows of a form. They stay hidden until all are there, so none of them needs its form before
// the form knows it.
bool CreateWindows(MessageForm& form, WindowHandle parent, const char16_t* title, int32_t buttons) {
  _VsScrnS& screen = *form.screen;
  const Layout layout = LayOut(screen, buttons, form.icon);
  const auto create = [&](WindowHandle owner) {
    return CreateWindowExW(0, kFormClass, title ? title : u"", kFormStyle,
                           (GetSystemMetrics(SM_CXSCREEN) - layout.window.x) / 2,
                           (GetSystemMetrics(SM_CYSCREEN) - layout.window.y) / 2, layout.window.x,
                           layout.window.y, owner, 0, nullptr, nullptr);
  };
  form.window = create(parent);
  if (!form.window && parent) form.window = create(nullptr);  // the parent may be on its way out
  if (!form.window) return false;
  form.icon_place = layout.icon;
  form.area =
      CreateWindowExW(0, kAreaClass, u"", WS_CHILD | WS_VISIBLE | WS_CLIPSIBLINGS | WS_TABSTOP | layout.bars,
                      layout.area.left, layout.area.top, layout.area.Width(), layout.area.Height(),
                      form.window, 0, nullptr, nullptr);
  if (!form.area) return false;
  VsSetWndF(&screen, form.area);
  screen.viewport = {};
  const Point last = {std::max(Bounded(screen.columns) - std::max(layout.visible.x, 1) + 1, 1),
                      std::max(Bounded(screen.lines) - std::max(layout.visible.y, 1) + 1, 1)};
  form.last_origin = {static_cast<uint32_t>(last.x), static_cast<uint32_t>(last.y)};
  if (layout.bars & WS_HSCROLL) SetScrollRange(form.area, SB_HORZ, 1, last.x, false);
  if (layout.bars & WS_VSCROLL) SetScrollRange(form.area, SB_VERT, 1, last.y, false);
  return CreateButtons(form, layout, buttons);
}

void StepFocus(MessageForm& form, bool backwards) {
  std::vector<WindowHandle> stops = form.buttons;
  if (form.group) stops.insert(stops.begin(), form.area);
  if (stops.empty()) return;
  const size_t now = std::ranges::find(stops, form.focus) - stops.begin();
  form.focus = stops[now == stops.size() ? 0 : (now + (backwards ? stops.size() - 1 : 1)) % stops.size()];
  SetFocus(form.focus);
}

void GiveOwnerBack(MessageForm& form) {
  if (form.disabled_owner) EnableWindow(std::exchange(form.disabled_owner, nullptr), true);
}

void Show(MessageForm& form) {
  const WindowHandle owner = WutGetTopLevelWndH(GetWindow(form.window, GW_OWNER));
  if (owner && !EnableWindow(owner, false)) form.disabled_owner = owner;
  ShowWindow(form.window, SW_SHOW);
  if (form.group &&
      Expect(FormExtAttachF(form.area, form.screen.get(), true, form.instance, &form.extension),
             kNoExtension) &&
      Expect(FormExtActivateF(form.extension), kNoFieldToFill))
    FldResetCFldCaretPosToFldPosF(form.extension);
  form.focus = nullptr;
  StepFocus(form, false);
}

void TakeDown(MessageForm& form) {
  for (WindowHandle button : form.buttons)
    SetWindowLongPtrW(button, GWLP_WNDPROC, reinterpret_cast<int64_t>(form.button_procedure));
  FormExtDetachF(std::exchange(form.extension, nullptr));
  GiveOwnerBack(form);
  DestroyWindow(form.window);
  // The values that were entered stay in the fields, which an active instance would clear when it goes.
  if (GinstIsCurrentB(form.instance)) GinstGetGrpH(form.instance)->SetActiveGInstV(nullptr);
  if (form.instance) GinstDelGInstF(form.instance, true);
  if (form.screen->window == form.area) form.screen->window = nullptr;
}

uint32_t Run(MessageForm& form, WindowHandle parent, const char16_t* title, int32_t buttons) {
  if (!open_forms.Current()) return kVswNoForm;
  if (form.group) form.instance = GinstCreateGInstH(form.group, kVerticalInstance, true, 0, 0);
  if (form.group && !form.instance) return ReportMissing(kNoGroupInstance, kVswNoForm);
  const WindowHandle former_focus = GetFocus();
  open_forms.Current()->push_back(&form);
  if (CreateWindows(form, parent, title, buttons)) {
    Show(form);
    editors::DispatchUntil([&] { return form.answer != 0; }, form.window);
  } else {
    form.answer = kVswNoForm;
    ReportAndBreak(kOutOfMemory, kNoFormWindow);
  }
  TakeDown(form);
  if (open_forms.Current()) std::erase(*open_forms.Current(), &form);
  if (IsWindow(former_focus)) SetFocus(former_focus);
  return form.answer ? form.answer : kAnswerCancel;
}

// ---- Messages

bool AreValuesGood(MessageForm& form) {
  _FldS* faulty = nullptr;
  form.is_validating = true;
  const ResultCode result =
      FldGrpValidAllValF(form.group, true, true, form.screen.get(), form.window, &faulty, nullptr);
  const bool are_good = result == kSuccess && FldGrpCnvAllValToDbValF(form.group) == kSuccess;
  form.is_validating = false;
  if (result != kSuccess && faulty) FormMakeFldCurF(form.extension, faulty, 0, 0, 0);
  return are_good;
}

void OnCommand(MessageForm& form, uint32_t command) {
  if (form.answer != 0 || form.is_validating) return;
  if (command == kAnswerCancel || (command == kAnswerOk && (!form.group || AreValuesGood(form))))
    form.answer = command;
}

void OnScroll(MessageForm& form, bool is_vertical, uint64_t wparam) {
  const int32_t bar = is_vertical ? SB_VERT : SB_HORZ, page = is_vertical ? kLinesOfAPage : kColumnsOfAPage;
  const uint32_t code = LowWord(wparam);
  if (code == SB_THUMBTRACK) SetScrollPos(form.area, bar, static_cast<int32_t>(HighWord(wparam)), true);
  if (code > SB_THUMBPOSITION) return;
  const int32_t steps[] = {-1, 1, -page, page};
  Position origin = form.screen->viewport;
  uint32_t& moved = is_vertical ? origin.line : origin.column;
  const int64_t wanted = code == SB_THUMBPOSITION ? HighWord(wparam) : int64_t{moved} + steps[code];
  moved = static_cast<uint32_t>(
      std::clamp<int64_t>(wanted, 1, is_vertical ? form.last_origin.line : form.last_origin.column));
  SetScrollPos(form.area, bar, Bounded(moved), true);
  VsSetViewPortOrgF(form.screen.get(), origin.column, origin.line);
  Commit(*form.screen);
}

// Moves the text by keys where there is more of it than room. Returns false for keys that move the focus
// instead.
bool ScrollByKey(MessageForm& form, uint32_t code) {
  const uint64_t end = MakeLong(SB_THUMBPOSITION, std::min(form.last_origin.line, 0xFFFFu));
  const struct {
    uint32_t code;
    bool is_vertical;
    uint64_t step;
  } steps[] = {{kKeyUp, true, SB_LINEUP},          {kKeyDown, true, SB_LINEDOWN},
               {kKeyPageUp, true, SB_PAGEUP},      {kKeyPageDown, true, SB_PAGEDOWN},
               {kKeyHome, true, SB_THUMBPOSITION}, {kKeyEnd, true, end},
               {kKeyLeft, false, SB_LINEUP},       {kKeyRight, false, SB_LINEDOWN}};
  for (const auto& step : steps) {
    const uint32_t last = step.is_vertical ? form.last_origin.line : form.last_origin.column;
    if (step.code != code || last == 1) continue;
    OnScroll(form, step.is_vertical, step.step);
    return true;
  }
  return false;
}

// Handles a key on a button. Returns false for one that is the button's own business.
bool OnButtonKey(MessageForm& form, uint32_t code) {
  if (ScrollByKey(form, code)) return true;
  const bool is_backwards = code == kKeyLeft || code == kKeyUp || code == (kWithShift | kKeyTab);
  if (is_backwards || code == kKeyRight || code == kKeyDown || code == kKeyTab) {
    StepFocus(form, is_backwards);
    return true;
  }
  if (code == kKeyEnter) SendMessageW(form.window, WM_COMMAND, GetDlgCtrlID(form.focus), 0);
  if (code == kKeyEscape && form.buttons.size() > 1) SendMessageW(form.window, WM_COMMAND, kAnswerCancel, 0);
  return code == kKeyEnter || code == kKeyEscape || code == (kWithControl | 4) || code == (kWithControl | 16);
}

// Handles a key in a field. Returns false for one that is the field's business. Of the program's actions only
// those for a field may run while the form is open: the others would save, delete or quit behind it.
bool OnFieldKey(MessageForm& form, uint32_t code) {
  if (code == kKeyEscape) return OnButtonKey(form, code);
  const _ActionS* action = FormShortKeyU(code) ? MenuFindActionByAccKeyH(FormShortKeyU(code)) : nullptr;
  if (!action) return false;
  const uint32_t id = ActGetIdU(action);
  if (id == kActFieldHelp || (id >= kActClearField && id <= kActPaste)) return false;
  WutBeepV();
  return true;
}

// Draws boxes around the fields, as on a record form: without one nobody would see an empty field. Neighbours
// share their edges.
void PaintBoxes(const MessageForm& form, Handle context) {
  constexpr int32_t kPadding = 2;
  const _VsScrnS& screen = *form.screen;
  const KXGrp* group = KXGrp::FindGrpPo(form.group);
  for (_FldS* field = group ? group->GetFirstFldH() : nullptr; field; field = FldGrpGetNextFldH(field)) {
    uint32_t column = 0, line = 0;
    FldGetValPosInVsF(field, &column, &line);
    if (!line || !FldIsVisibleB(field)) continue;
    const int64_t left = int64_t{column} - screen.viewport.column, top = int64_t{line} - screen.viewport.line;
    const Point from = PixelOfCell(screen, left, top);
    const uint32_t width = std::min(FldGetValDispSizeU(field), FldGetMaxValSizeU(field));
    const Point to = PixelOfCell(screen, left + width, top + 1);
    look::Frame(context, {from.x - kPadding, from.y - 1, to.x + kPadding, to.y},
                FldIsSelectableB(field) ? look::Outline() : look::Separator());
  }
}

void Paint(const MessageForm& form, WindowHandle window) {
  PaintRecord paint;
  if (!BeginPaint(window, paint)) return;
  if (window == form.area) {
    FillRect(paint.context, paint.area, GetSysColorBrush(COLOR_WINDOW));
    FormExtPaintSelV(form.extension, paint.context);
    VsPaintWndF(form.screen.get(), &paint, 0, 0);
  }
  if (window == form.area && form.group) PaintBoxes(form, paint.context);
  if (window == form.window && form.icon)
    DrawIcon(paint.context, form.icon_place.x, form.icon_place.y, form.icon);
  EndPaint(window, paint);
}

}  // namespace

ResultCode VswFrmInitTaskF(uint32_t instance) { return open_forms.Make(instance); }

void VswRegisterVsFormClassesV(ModuleHandle module) {
  WindowClass both = {.window_extra = 8,
                      .instance = module,
                      .cursor = LoadCursorW(nullptr, IDC_ARROW),
                      .background = GetSysColorBrush(COLOR_WINDOW)};
  both.name = kFormClass;
  both.procedure = VswProcessVsFormMsgL;
  RegisterClassExW(both);
  both.name = kAreaClass;
  both.procedure = VswProcessVsFormChildMsgL;
  RegisterClassExW(both);
}

uint32_t VswCreateVsFormF(WindowHandle parent, const char16_t* text, uint32_t icon, const char16_t* group,
                          uint32_t buttons, _VsScrnS* screen, const char16_t* title) {
  MessageForm form;
  if (screen) {
    form.screen = Hold(screen);
    if (!form.screen) ReportAndBreak(kBadScreen, u"Code=%i", {uint32_t{kBadHandle}});
    if (!form.screen) return kBadHandle;
  } else {
    const std::vector<std::u16string> lines = LinesOf(TextOrEmpty(text));
    if (lines.empty()) return kNotFound;
    form.screen = ScreenOf(lines);
    if (!form.screen) ErrDispOOMV();
    if (!form.screen) return kOutOfMemory;
  }
  const std::u16string group_name(TrimRight(TextOrEmpty(group)));
  if (!group_name.empty()) form.group = group_name.c_str();
  form.icon = IconOf(icon);
  const uint32_t answer = Run(form, parent, title, buttons == kVswOkCancel ? 2 : 1);
  if (!screen) VsDelScrnF(form.screen.get());
  return answer;
}

int64_t VswProcessVsFormMsgL(WindowHandle window, uint32_t message, uint64_t wparam, int64_t lparam) {
  MessageForm* form = FormOf(window);
  switch (form ? message : WM_NULL) {
    case WM_PAINT:
      Paint(*form, window);
      return 0;
    case WM_CLOSE:  // the call that runs the form destroys its windows
      OnCommand(*form, kAnswerCancel);
      return 0;
    case WM_COMMAND:
      OnCommand(*form, LowWord(wparam));
      return 0;
    case kFormFocusStepMessage:
      StepFocus(*form, lparam != 0);
      return 0;
    case WM_SETFOCUS:
      if (form->focus) SetFocus(form->focus);
      return 0;
    default:
      return WutDefWindowProcL(window, message, wparam, lparam);
  }
}

int64_t VswProcessVsFormChildMsgL(WindowHandle window, uint32_t message, uint64_t wparam, int64_t lparam) {
  MessageForm* form = FormOf(window);
  if (form && form->extension) {
    if (message == WM_LBUTTONDOWN) SetFocus(window);
    if (message == WM_SETFOCUS) form->focus = window;
    if (message == kFormKeyMessage && OnFieldKey(*form, static_cast<uint32_t>(wparam))) return 0;
    int64_t answer = 0;
    if (FormExtPreTranslateB(form->extension, message, wparam, lparam, &answer)) return 0;
    _VsScrnS* screen = form->screen.get();
    if (FldProcessCFldMsgF(form->extension, form->group, screen, screen, window, message, wparam, lparam,
                           0) == 0)
      return 0;
  }
  switch (form ? message : WM_NULL) {
    case kMayChangeRecord:
      return 1;
    case kFormFocusStepMessage:
      return SendMessageW(form->window, message, wparam, lparam);
    case WM_PAINT:
      Paint(*form, window);
      return 0;
    case WM_HSCROLL:
    case WM_VSCROLL:
      OnScroll(*form, message == WM_VSCROLL, wparam);
      return 0;
    default:
      return WutDefWindowProcL(window, message, wparam, lparam);
  }
}

int64_t VswProcessSubClassVsFormCtlL(WindowHandle window, uint32_t message, uint64_t wparam, int64_t lparam) {
  MessageForm* form = FormOf(window);
  if (!form) return WutDefWindowProcL(window, message, wparam, lparam);
  if (message == WM_SETFOCUS) form->focus = window;
  if (OnButtonKey(*form, FormKeyCodeU(message, wparam, lparam, nullptr))) return 0;
  return CallWindowProcW(form->button_procedure, window, message, wparam, lparam);
}
