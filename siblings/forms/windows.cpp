// The windows of a form and their messages.
#include <optional>

#include "platform/desktop/controls/control.h"
#include "platform/desktop/drawing/drawing.h"
#include "platform/desktop/windows/scroll_bar.h"
#include "platform/desktop/windows/window.h"
#include "siblings/forms/form.h"
#include "siblings/tasks.h"
#include "zqkrnl/ctlinst.h"
#include "zqkrnl/fldclassic.h"
#include "zqkrnl/flddefault.h"
#include "zqkrnl/ginst.h"
#include "zqkrnl/kxgrp.h"
#include "zqkrnl/menu.h"
#include "zqkrnl/prgaction.h"
#include "zqkrnl/prgforms.h"
#include "zqkrnl/vs.h"
#include "zqkrnl/wutwindow.h"

namespace siblings {

using namespace forms;
using namespace platform;

namespace {

// Creates a form's windows and leads their messages to the code that handles them. Procedure finds
// the form through the handle in the window's extra bytes, and OnMessage passes the message on to
// the surface or the frame; an empty Answer ends in DefWindowProcW. Keys are offered to buttons
// and to the switch of forms first, then come back to the surface as kFormKeyMessage, for the
// field editor or, in a read-only grid, for OnGridKey. A list has an inner window with the surface
// inside it, while in other forms both are the same window.
constexpr char16_t kFrameClass[] = u"ZQFORMFRAME", kPaneClass[] = u"ZQFORMPANE";
constexpr uint32_t kChildStyle = WS_CHILD | WS_CLIPSIBLINGS | WS_CLIPCHILDREN;
constexpr int32_t kNotch = 120, kLinesOfANotch = 3, kColumnsOfAStep = 4;
constexpr Point kLeastGridSize = {120, 90};

// The answer to a message; empty for the default handling.
using Answer = std::optional<int64_t>;

// ---- Keys

bool PressButton(const FormRecord& form, uint32_t code) {
  const uint16_t key = FormShortKeyU(code);
  const uint32_t id = key && form.controls ? CtlFindButtonByAccKeyU(form.handle, key) : 0;
  // SendMessageW returns only when the command has been carried out, so the form may have changed
  // by then.
  if (id) SendMessageW(MisFindCurMasterP()->main_window, WM_COMMAND, id, 0);
  return id != 0;
}

// Moves to another form for F6, unless the application has a use for that key.
bool SwitchForm(FormRecord& form, uint32_t code) {
  // Only Shift is taken off, so F6 with another modifier does not match.
  if ((code & ~kWithShift) != 6 * kKeyF1 || MenuFindActionByAccKeyH(FormShortKeyU(code))) return false;
  // With no other form to go to this is false, and the key goes its usual way.
  return MoveToNeighbouringForm(form, code & kWithShift ? -1 : 1);
}

bool RunMenuAction(uint32_t code) {
  const uint16_t key = FormShortKeyU(code);
  return key && MenuProcessAccKeyF(key, true) == kSuccess;
}

void OnGridKey(FormRecord& form, uint32_t code) {
  // Accelerators of the menu take precedence over the movement keys.
  if (RunMenuAction(code)) return;
  const uint32_t current = GinstGetCurLineU(form.instance);
  uint32_t line = 0;
  // Control makes no difference here, but Shift is kept, so Shift with an arrow matches no case
  // and moves nothing.
  switch (code & ~kWithControl) {
    case kKeyUp:
    case kKeyDown:
      line = LineFrom(form, current, (code & ~kWithControl) == kKeyUp ? -1 : 1);
      break;
    case kKeyHome:
      // Starting one before the first row, or one behind the last, lets LineFrom find the end rows
      // too: with 20 rows, End asks for the row before 21.
      line = LineFrom(form, 0, 1);
      break;
    case kKeyEnd:
      line = LineFrom(form, GinstGetNbOfLineU(form.instance) + 1, -1);
      break;
    case kKeyPageUp:
      return MoveByPage(form, -1);
    case kKeyPageDown:
      return MoveByPage(form, 1);
    case kKeyLeft:
      return ScrollTo(form, form.origin.x - kColumnsOfAStep, form.origin.y);
    case kKeyRight:
      return ScrollTo(form, form.origin.x + kColumnsOfAStep, form.origin.y);
  }
  if (line && line != current) MoveToRow(form, line);
}

Answer OnKey(FormRecord& form, uint32_t message, uint64_t wparam, int64_t lparam) {
  const uint32_t code = FormKeyCodeU(message, wparam, lparam, nullptr);
  // Other keys pressed with Alt go to the default handling, which needs them for the menu and the
  // system commands.
  if (code == 0 || (message == WM_SYSKEYDOWN && wparam != VK_F10)) return {};
  if (PressButton(form, code) || SwitchForm(form, code)) return 0;
  // F10 opens the menu bar unless it is an accelerator.
  if (message == WM_SYSKEYDOWN) return RunMenuAction(code) ? Answer(0) : Answer();
  // Goes through the window instead of a direct call, so the code arrives in OnSurfaceMessage like
  // any kFormKeyMessage sent from elsewhere.
  return SendMessageW(form.surface, kFormKeyMessage, code, 0);
}

// ---- The surface

Answer PassToEditor(FormRecord& form, uint32_t message, uint64_t wparam, int64_t lparam) {
  // Without a handle the form has ended, and there is nothing left to edit.
  if (!form.handle) return 0;
  const uint32_t left = FldProcessCFldMsgF(
      form.handle, form.group_name.c_str(), form.IsList() ? form.heading : form.screen, form.screen,
      form.surface, message, wparam, lparam, form.IsList() ? kFormModeList : kFormModeRecord);
  // A result other than 0 means the editor has left the message to the default handling.
  return left ? Answer() : Answer(0);
}

void OnGridClick(FormRecord& form, Point place) {
  const uint32_t line = FormRowAtLineU(form.handle, std::max(place.y, 0) / CellSize(form).y + 1);
  SetFocus(form.surface);
  if (line && line != GinstGetCurLineU(form.instance)) FormSelLineF(form.handle, line, kFormWithEvents);
}

Answer OnMouse(FormRecord& form, uint32_t message, uint64_t wparam, int64_t lparam) {
  CurrentForms()->under_mouse = form.handle;
  // Mouse messages are swallowed during a check, so a click cannot start another move in the
  // middle of it.
  if (form.is_checking) return 0;
  // The second press of a double click arrives as WM_LBUTTONDBLCLK alone, so both messages count
  // as a press.
  const bool is_press = message == WM_LBUTTONDOWN || message == WM_LBUTTONDBLCLK;
  if (form.IsReadOnlyGrid()) {
    if (is_press) OnGridClick(form, PointOf(lparam));
    return 0;
  }
  // The form that the user is leaving is asked before this one is activated. If it refuses, the
  // press is dropped.
  if (is_press && !FormMayBeEnteredB(form.handle)) return 0;
  if (is_press) Activate(form);
  if (message == WM_LBUTTONDOWN && ChoiceMarkOf(form).Contains(PointOf(lparam))) {
    // Posted rather than sent, so the choices open only after this message has been dealt with.
    PostMessageW(MisFindCurMasterP()->main_window, WM_COMMAND, kActOpenChoices, 0);
    return 0;
  }
  return PassToEditor(form, message, wparam, lparam);
}

Answer OnFocus(FormRecord& form, uint32_t message, uint64_t wparam) {
  form.has_focus = message == WM_SETFOCUS;
  // The band of the current row is tinted more strongly with the focus than without, so it is
  // painted anew either way.
  InvalidateRow(form, form.shown_line);
  if (form.has_focus) {
    TakeFocus(form);
    if (!form.has_focus) return 0;  // a handler has taken it elsewhere
  } else {
    EndDrag(form);
  }
  return form.IsReadOnlyGrid() ? 0 : PassToEditor(form, message, wparam, 0);
}

void OnScroll(FormRecord& form, uint32_t message, uint64_t wparam) {
  const int64_t first =
      ScrolledPosition(form.surface, message, wparam, message == WM_HSCROLL ? kColumnsOfAStep : 1);
  // The scroll bar counts from 0 and the origin from 1, hence the added 1. The other direction
  // keeps its origin.
  ScrollTo(form, message == WM_HSCROLL ? first + 1 : form.origin.x,
           message == WM_VSCROLL ? first + 1 : form.origin.y);
}

Answer OnControlMessage(uint32_t message, uint64_t wparam, int64_t lparam) {
  switch (message) {
    case WM_COMMAND:
      // lparam is the control's window; for commands of a menu or an accelerator it is 0, and
      // there is no control to notify.
      if (lparam) CtlDispatchCmdV(wparam, AsHandle(lparam));
      return 0;
    case WM_DRAWITEM:
      return CtlPaintOwnerDrawButtonF(AsHandle(lparam)) == kSuccess;
    case WM_CTLCOLOREDIT:
    case WM_CTLCOLORLISTBOX:
    case WM_CTLCOLORBTN:
    case WM_CTLCOLORSTATIC:
      // Without a brush the default handling chooses the colours.
      if (Handle brush = CtlProcessCtlColorMsgV(AsHandle(lparam), AsHandle(wparam), true, message))
        return AsNumber(brush);
  }
  return {};
}

Answer OnSurfaceMessage(FormRecord& form, uint32_t message, uint64_t wparam, int64_t lparam) {
  switch (message) {
    case WM_KEYDOWN:
    case WM_SYSKEYDOWN:
    case WM_CHAR:
      return OnKey(form, message, wparam, lparam);
    case kFormKeyMessage:
      if (!form.IsReadOnlyGrid()) return PassToEditor(form, message, wparam, lparam);
      OnGridKey(form, static_cast<uint32_t>(wparam));
      return 0;
    case WM_CUT:
    case WM_COPY:
    case WM_PASTE:
      if (!form.IsReadOnlyGrid()) return PassToEditor(form, message, wparam, lparam);
      // A read-only grid has nothing to cut or paste into, so only copying does anything.
      return message == WM_COPY ? FormClipboardF(form.handle, kFormCopy) : 0;
    case WM_SETFOCUS:
    case WM_KILLFOCUS:
      return OnFocus(form, message, wparam);
    case WM_MOUSEMOVE:
    case WM_LBUTTONDOWN:
    case WM_LBUTTONUP:
    case WM_LBUTTONDBLCLK:
      return OnMouse(form, message, wparam, lparam);
    case kFormPageMessage:
      MoveByPage(form, wparam == kFormPageUp ? -1 : 1);
      return 0;
    case WM_HSCROLL:
    case WM_VSCROLL:
      // lparam is 0 for the window's own scroll bars and names the control for a separate one.
      if (!lparam) OnScroll(form, message, wparam);
      return 0;
    case WM_SETREDRAW:
      if (!form.IsList()) return {};
      // The flag must be set before InvalidateRows, which does nothing during filling. So the
      // start of filling paints nothing and its end repaints all the rows at once.
      form.is_filling = wparam == 0;
      InvalidateRows(form);
      return 0;
    default:
      return form.controls ? OnControlMessage(message, wparam, lparam) : Answer();
  }
}

// ---- The frame

// Moves the edge between the forms. A bar follows the mouse; the forms move when it is let go.
void DragSplit(FormRecord& form, Point pressed) {
  Rect place;
  GetWindowRect(form.frame, place);
  MapWindowPoints(nullptr, form.parent, place);
  // The window moves in coordinates of the parent, but the press is kept in those of the screen,
  // to be compared with the tracked mouse.
  ClientToScreen(form.frame, pressed);
  const int32_t lowest = std::max(ClientArea(form.parent).bottom - kSplitHeight, 0);
  const auto picture = std::make_shared<Surface>(place.Width(), kSplitHeight);
  const Brush brush{.kind = Brush::kSolid, .color = GetSysColor(COLOR_HIGHLIGHT)};
  picture->Fill({picture->Bounds()}, nullptr, brush, Region(picture->Bounds()));
  Overlay bar(form.frame);
  int32_t top = place.top;
  const bool is_done = TrackMouse(form.frame, [&](Point mouse) {
    // With the edge at 200, a press at 400 and the mouse at 430, the bar stands at 230. The limits
    // keep it within the parent.
    top = std::clamp(place.top + mouse.y - pressed.y, 0, lowest);
    Rect shown = picture->Bounds().MovedBy(place.left, top);
    MapWindowPoints(form.parent, nullptr, shown);
    bar.Show(picture, shown);
  });
  // Messages may have arrived during the drag, so the handle is tested again. What is passed on is
  // the distance moved, not the new place.
  if (is_done && form.handle && top != place.top) PrgComputeStdFormSizeV(top - place.top);
}

void OnClose(FormRecord& form) {
  uint32_t answer = 0;
  const bool agrees = !form.callback || form.callback(kFormClosing, AsNumber(form.handle), 0, &answer);
  // Only a callback that returns false and also answers kProgrammerRefused keeps the form open.
  // DestroyWindow then brings WM_DESTROY, which calls End.
  if (agrees || answer != kProgrammerRefused) DestroyWindow(form.frame);
}

void KeepInsideParent(const FormRecord& form) {
  Rect place;
  GetWindowRect(form.frame, place);
  MapWindowPoints(nullptr, form.parent, place);
  const Rect room = ClientArea(form.parent);
  // Leaving here when the window already fits also ends the circle: MoveWindow sends WM_MOVE,
  // which comes back to this function.
  if (room.IsEmpty() || Intersection(place, room) == place) return;
  const int32_t width = std::min(place.Width(), room.right), height = std::min(place.Height(), room.bottom);
  // The size is limited first, so the upper bounds cannot fall below 0. In a room 800 wide, a
  // window 300 wide at 700 goes to 500.
  MoveWindow(form.frame, std::clamp(place.left, 0, room.right - width),
             std::clamp(place.top, 0, room.bottom - height), width, height, true);
}

void OnSize(FormRecord& form) {
  // The layout comes first, since scrolling to the current field depends on the new size of the
  // view.
  LayOut(form);
  InvalidateRect(form.frame, nullptr, false);
  ScrollToCurrent(form);
}

Answer OnFrameMessage(FormRecord& form, uint32_t message, uint64_t wparam, int64_t lparam) {
  switch (message) {
    case WM_SIZE:
      OnSize(form);
      return 0;
    case WM_MOVE:
      if (form.IsFreeGrid()) KeepInsideParent(form);
      return 0;
    case WM_SYSCOMMAND: {  // what is docked stays where it is
      // Windows uses the lowest four bits of the command for itself, so they are removed before
      // comparing.
      const uint64_t command = wparam & ~uint64_t{15};
      return form.host && (command == SC_MOVE || command == SC_SIZE) ? Answer(0) : Answer();
    }
    case WM_GETMINMAXINFO:
      if (form.IsFreeGrid()) reinterpret_cast<MinMaxInfo*>(lparam)->least_size = kLeastGridSize;
      return 0;
    case WM_MOUSEWHEEL: {
      // Multiplying first keeps parts of a notch: 120 gives 3 lines and 60 gives 1, where dividing
      // first would lose the 60.
      const int64_t lines = SignedHighWord(wparam) * kLinesOfANotch / kNotch;
      if (wparam & MK_SHIFT) {
        ScrollTo(form, form.origin.x - lines * kColumnsOfAStep, form.origin.y);
      } else {
        ScrollTo(form, form.origin.x, form.origin.y - lines);
      }
      return 0;
    }
    case WM_SETCURSOR:
      // wparam is the window under the mouse; over the panes the cursor stays theirs.
      if (!form.HasSplit() || AsHandle(wparam) != form.frame) return {};
      SetCursor(LoadCursorW(nullptr, IDC_SIZENS));
      return 1;
    case WM_LBUTTONDOWN:
      if (!form.HasSplit()) return {};
      DragSplit(form, PointOf(lparam));
      return 0;
    case WM_CLOSE:
      OnClose(form);
      return 0;
    case WM_DESTROY:
      End(form);
      return 0;
    default:
      return {};
  }
}

Answer OnMessage(FormRecord& form, Handle window, uint32_t message, uint64_t wparam, int64_t lparam) {
  // The ground is drawn as part of WM_PAINT, so erasing it beforehand would only flicker.
  if (message == WM_ERASEBKGND) return 1;
  if (message == FLDM_VISIBILITYCHANGED && form.Group()) {
    FormRefreshFldF(form.group->GetFirstFldH(), kVisibilityChanged);
    return 0;
  }
  if (message == WM_PAINT) {
    Paint(form, window);
    return 0;
  }
  // Where surface and inner window are one, this covers both. The inner window of a list has no
  // handler of its own and goes on to the lines below.
  if (window == form.surface) return OnSurfaceMessage(form, message, wparam, lparam);
  if (const Answer answer = window == form.frame ? OnFrameMessage(form, message, wparam, lparam) : Answer())
    return answer;
  // A press on the frame or the heading, or focus given to them, is handed on to the surface,
  // where the keys are handled.
  if (message == WM_SETFOCUS || message == WM_LBUTTONDOWN) SetFocus(form.surface);
  return {};
}

int64_t Procedure(Handle window, uint32_t message, uint64_t wparam, int64_t lparam) {
  // The handle passed to CreateWindowExW is stored with this message; any message before it finds
  // 0 there.
  if (message == WM_NCCREATE)
    SetWindowLongPtrW(window, 0, AsNumber(reinterpret_cast<const CreateRecord*>(lparam)->data));
  Answer answer;
  // Until its windows are all there, and while it ends, a form takes no messages.
  WithForm(reinterpret_cast<Form*>(GetWindowLongPtrW(window, 0)), [&](FormRecord& form) {
    // The surface is assigned last in CreateWindows, which makes it the sign that all the windows
    // exist.
    if (form.surface && !form.is_ending) answer = OnMessage(form, window, message, wparam, lparam);
  });
  return answer ? *answer : DefWindowProcW(window, message, wparam, lparam);
}

void Register(const char16_t* name, ModuleHandle module) {
  WindowClass window_class;
  // Without this style Windows would send two plain presses instead of WM_LBUTTONDBLCLK.
  window_class.style = CS_DBLCLKS;
  window_class.procedure = Procedure;
  window_class.window_extra = sizeof(Form*);
  window_class.instance = module;
  window_class.cursor = LoadCursorW(nullptr, IDC_ARROW);
  window_class.name = name;
  RegisterClassExW(window_class);
}

}  // namespace

void FormRegisterFrameClassV(ModuleHandle module) { Register(kFrameClass, module); }
void FormRegisterGridClassV(ModuleHandle module) { Register(kPaneClass, module); }

bool forms::CreateWindows(FormRecord& form, const FormCreation& creation) {
  // The frame is created hidden and the panes visible, so showing the frame shows the whole form.
  uint32_t style = kChildStyle;
  if (form.kind == kListGrid) style |= WS_CAPTION | WS_SYSMENU;
  if (form.IsFreeGrid()) style |= WS_THICKFRAME;
  form.frame = CreateWindowExW(0, kFrameClass, creation.title ? creation.title : u"", style, creation.x,
                               creation.y, creation.width, creation.height,
                               form.host ? FormWindowH(form.host, kFormFrameWindow) : form.parent, 0, nullptr,
                               form.handle);
  if (!form.frame) return false;
  // Entered before the panes are created, so the frame can already be found while they come into
  // being.
  CurrentForms()->by_frame[form.frame] = form.handle;
  const auto create_pane = [&](Handle parent) {
    return CreateWindowExW(0, kPaneClass, u"", kChildStyle | WS_VISIBLE, 0, 0, 0, 0, parent, 0, nullptr,
                           form.handle);
  };
  form.inner = create_pane(form.frame);
  // If the inner window is missing, the surface stays null as well, and the creation is reported
  // as failed.
  form.surface = form.IsList() && form.inner ? create_pane(form.inner) : form.inner;
  return form.surface;
}

void forms::KeepGridsInFront() {
  for (const HeldForm& form : AllForms()) {
    if (!form->IsFreeGrid()) continue;
    // The null handle means the top of the order, so the free grid that comes last in AllForms
    // ends up in front. SWP_NOACTIVATE leaves the active window as it is.
    SetWindowPos(form->frame, nullptr, 0, 0, 0, 0, SWP_NOMOVE | SWP_NOSIZE | SWP_NOACTIVATE);
    KeepInsideParent(*form);
  }
}

uint32_t FormCtlMsgHookF(Form* handle, uint32_t, WindowHandle, uint32_t message, uint64_t& wparam,
                         int64_t& lparam, int64_t* result) {
  // Keys pressed with Alt get code 0 and are left to the control.
  const uint32_t code = message == WM_SYSKEYDOWN ? 0 : FormKeyCodeU(message, wparam, lparam, nullptr);
  const HeldForm form = code ? Hold(handle) : nullptr;
  // Only button shortcuts and the switch of forms are taken from a control; kNotFound hands every
  // other key back to it.
  if (!form || !(PressButton(*form, code) || SwitchForm(*form, code))) return kNotFound;
  if (result) *result = 0;
  return kSuccess;
}

}  // namespace siblings
