// The keyboard among the children of a window: Tab, arrows, Enter, Escape, mnemonics. The order is that of
// the sibling windows, thus that of a dialog's template. Each control tells by WM_GETDLGCODE what it is and
// which keys it keeps for itself.
#include "platform/desktop/dialogs/dialog.h"
#include "platform/desktop/windows/window.h"
#include "platform/text.h"

namespace platform {
namespace {

bool HasStyle(Handle window, uint32_t bits) {
  return static_cast<uint32_t>(GetWindowLongW(window, GWL_STYLE)) & bits;
}
bool Is(Handle control, int64_t code) { return SendMessageW(control, WM_GETDLGCODE, 0, 0) & code; }
// Returns whether a control is visible and enabled. Only its own style counts, since the dialog around it may
// still be hidden.
bool IsAvailable(Handle control) { return HasStyle(control, WS_VISIBLE) && IsWindowEnabled(control); }
bool TakesFocus(Handle control) { return IsAvailable(control) && !Is(control, DLGC_STATIC); }
bool IsChecked(Handle button) { return SendMessageW(button, BM_GETCHECK, 0, 0); }

// Returns the controls in their order, beginning after `from` and ending with it.
std::vector<Handle> Around(std::vector<Handle> controls, Handle from, bool backwards = false) {
  if (backwards) std::ranges::reverse(controls);
  if (const auto at = std::ranges::find(controls, from); at != controls.end())
    std::ranges::rotate(controls, at + 1);
  return controls;
}

// Returns the child of `parent` that is or holds the window, else null.
Handle ChildHolding(Handle parent, Handle handle) {
  DesktopLock lock;
  const Window* window = FindWindow(handle);
  while (window && window->parent && window->parent->handle != parent) window = window->parent;
  return window && window->parent ? window->handle : nullptr;
}

// Returns the control that gets the focus at a tab stop. Radio buttons without a stop of their own share that
// of their group: it leads to the one that is checked.
Handle FocusAt(Handle stop) {
  Handle target = TakesFocus(stop) ? stop : nullptr;
  if (!Is(stop, DLGC_RADIOBUTTON)) return target;
  for (Handle member : GroupOf(stop)) {
    if (HasStyle(member, WS_TABSTOP) || !IsAvailable(member) || !Is(member, DLGC_RADIOBUTTON)) continue;
    if (!target || IsChecked(member)) target = member;
  }
  return target;
}

void MoveInGroup(Handle from, bool backwards) {
  for (Handle member : Around(GroupOf(from), from, backwards)) {
    if (member == from || !TakesFocus(member)) continue;
    FocusControl(member);
    if (GetFocus() == member && Is(member, DLGC_RADIOBUTTON) && !IsChecked(member))
      SendMessageW(member, BM_CLICK, 0, 0);
    return;
  }
}

int32_t CommandOfEnter(Handle parent, Handle control) {
  if (Is(control, DLGC_DEFPUSHBUTTON | DLGC_UNDEFPUSHBUTTON)) return GetDlgCtrlID(control);
  // Other windows may mean something else by the number of DM_GETDEFID.
  const int32_t id = IsDialog(parent) ? static_cast<int32_t>(LowWord(SendMessageW(parent, DM_GETDEFID, 0, 0)))
                                      : GetDlgCtrlID(FindDefaultButton(parent));
  return id ? id : IDOK;
}

bool HandleKey(Handle parent, Handle control, uint64_t key, int64_t wanted) {
  switch (key) {
    case VK_TAB:
      if (wanted & DLGC_WANTTAB) return false;
      FocusControl(NextTabStop(parent, control, GetKeyState(VK_SHIFT) < 0));
      return true;
    case VK_LEFT:
    case VK_UP:
    case VK_RIGHT:
    case VK_DOWN:
      if (wanted & DLGC_WANTARROWS) return false;
      MoveInGroup(control, key == VK_LEFT || key == VK_UP);
      return true;
    case VK_RETURN:
      SendCommand(parent, CommandOfEnter(parent, control));
      return true;
    case VK_ESCAPE:
      SendCommand(parent, IDCANCEL);
      return true;
    default:
      return false;
  }
}

// Returns the character after a single "&" in the text of a button or label, else 0.
char16_t MnemonicOf(Handle control) {
  if (!Is(control, DLGC_BUTTON) && (!Is(control, DLGC_STATIC) || HasStyle(control, SS_NOPREFIX))) return 0;
  const std::u16string text = WindowText(control);
  for (size_t at = text.find(u'&'); at != text.npos; at = text.find(u'&', at + 2))
    if (text[at + 1] != u'&') return towupper(text[at + 1]);
  return 0;
}

bool HandleMnemonic(Handle parent, Handle from, char16_t character) {
  const std::vector<Handle> controls = Around(ChildrenOf(parent), from);
  const auto marked = std::ranges::find_if(controls, [&](Handle control) {
    return IsAvailable(control) && MnemonicOf(control) == towupper(character);
  });
  if (!character || marked == controls.end()) return false;
  if (Is(*marked, DLGC_BUTTON)) {
    FocusControl(*marked);
    if (GetFocus() == *marked) SendMessageW(*marked, BM_CLICK, 0, 0);
    return true;
  }
  const std::vector<Handle> behind = Around(controls, *marked);
  if (const auto next = std::ranges::find_if(behind, TakesFocus); next != behind.end())
    FocusControl(FocusAt(*next));
  return true;
}

bool HandleKeyboard(Handle parent, Handle control, Message& message) {
  const auto character = static_cast<char16_t>(message.wparam);
  if (message.message == WM_SYSCHAR) return HandleMnemonic(parent, control, character);
  if (message.message != WM_KEYDOWN && message.message != WM_CHAR) return false;
  const int64_t wanted =
      SendMessageW(message.window, WM_GETDLGCODE, message.wparam, reinterpret_cast<int64_t>(&message));
  if (wanted & DLGC_WANTALLKEYS) return false;
  if (message.message == WM_KEYDOWN) return HandleKey(parent, control, message.wparam, wanted);
  return !(wanted & DLGC_WANTCHARS) && HandleMnemonic(parent, control, character);
}

}  // namespace

std::vector<Handle> GroupOf(Handle control) {
  std::vector<Handle> group;
  bool is_found = false;
  for (Handle sibling : ChildrenOf(GetParent(control))) {
    if (HasStyle(sibling, WS_GROUP)) {
      if (is_found) break;
      group.clear();
    }
    group.push_back(sibling);
    is_found |= sibling == control;
  }
  return is_found ? group : std::vector{control};
}

Handle NextTabStop(Handle parent, Handle from, bool backwards) {
  for (Handle control : Around(ChildrenOf(parent), from, backwards)) {
    const Handle target = HasStyle(control, WS_TABSTOP) ? FocusAt(control) : nullptr;
    if (target && target != from) return target;
  }
  return from;
}

void FocusControl(Handle control) {
  if (!control) return;
  if (Is(control, DLGC_HASSETSEL)) SendMessageW(control, EM_SETSEL, 0, -1);
  SetFocus(control);
}

Handle FindDefaultButton(Handle parent) {
  for (Handle child : ChildrenOf(parent))
    if (Is(child, DLGC_DEFPUSHBUTTON)) return child;
  return nullptr;
}

void SendCommand(Handle parent, int32_t id) {
  const Handle button = GetDlgItem(parent, id);
  if (button && !IsWindowEnabled(button)) {
    MessageBeep(0);
  } else {
    SendMessageW(parent, WM_COMMAND, MakeLong(id, BN_CLICKED), AsNumber(button));
  }
}

bool IsDialogMessageW(Handle parent, Message& message) {
  const Handle control = ChildHolding(parent, message.window);
  if (!control && (message.window != parent || !IsWindow(parent))) return false;
  if (!HandleKeyboard(parent, control, message)) {
    TranslateMessage(message);
    DispatchMessageW(message);
  }
  return true;
}

}  // namespace platform
