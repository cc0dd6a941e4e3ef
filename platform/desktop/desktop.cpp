// Message boxes without a screen, and what of the desktop is not built yet: each answers as without any
// window. Whoever builds one deletes it here.
#include "platform/desktop/desktop.h"

#include <iterator>
#include <mutex>
#include <new>

namespace platform {

namespace {

enum : int32_t { kOk = 1, kCancel = 2, kAbort = 3, kRetry = 4, kIgnore = 5, kYes = 6, kNo = 7 };

// By the low three bits of the style: the buttons in their order, and the answer when none is marked.
struct ButtonSet {
  int32_t buttons[3];
  int32_t unmarked;
};
constexpr ButtonSet kButtonSets[] = {
    {{kOk}, kOk},
    {{kOk, kCancel}, kOk},
    {{kAbort, kRetry, kIgnore}, kIgnore},
    {{kYes, kNo, kCancel}, kYes},
    {{kYes, kNo}, kYes},
    {{kRetry, kCancel}, kCancel},
};

int32_t DefaultAnswer(uint32_t style) {
  uint32_t set = style & 7;
  if (set >= std::size(kButtonSets)) return kOk;
  uint32_t marked = style >> 8 & 3;
  int32_t answer = marked > 0 && marked < 3 ? kButtonSets[set].buttons[marked] : 0;
  return answer ? answer : kButtonSets[set].unmarked;
}

std::mutex box_lock;
std::vector<int32_t>& NextAnswers() {
  static auto* answers = new std::vector<int32_t>;
  return *answers;
}

}  // namespace

int32_t MessageBoxW(Handle owner, const char16_t* text, const char16_t* title, uint32_t style) {
  std::lock_guard lock(box_lock);
  int32_t answer = DefaultAnswer(style);
  if (auto& next = NextAnswers(); !next.empty()) {
    answer = next.front();
    next.erase(next.begin());
  }
  try {
    MessageBoxLog().push_back({owner, title ? title : u"", text ? text : u"", style, answer});
  } catch (const std::bad_alloc&) {
    // The box may be the one that says so.
  }
  return answer;
}

std::vector<LoggedBox>& MessageBoxLog() {
  static auto* log = new std::vector<LoggedBox>;
  return *log;
}

void AnswerNextBoxes(std::vector<int32_t> answers) {
  std::lock_guard lock(box_lock);
  NextAnswers() = std::move(answers);
}

// ---- Not built yet

bool RegisterClassExW(const WindowClass&) { return false; }
bool GetClassInfoExW(Handle, const char16_t*, WindowClass&) { return false; }
int64_t GetClassLongPtrW(Handle, int32_t) { return 0; }
int64_t SetClassLongPtrW(Handle, int32_t, int64_t) { return 0; }
int32_t GetClassNameW(Handle, char16_t*, int32_t) { return 0; }
Handle CreateWindowExW(uint32_t, const char16_t*, const char16_t*, uint32_t, int32_t, int32_t, int32_t,
                       int32_t, Handle, uint64_t, Handle, void*) {
  return nullptr;
}
bool DestroyWindow(Handle) { return false; }
bool IsWindow(Handle) { return false; }
int64_t GetWindowLongPtrW(Handle, int32_t) { return 0; }
int64_t SetWindowLongPtrW(Handle, int32_t, int64_t) { return 0; }
int32_t GetWindowLongW(Handle, int32_t) { return 0; }
int32_t SetWindowLongW(Handle, int32_t, int32_t) { return 0; }
int64_t CallWindowProcW(WindowProcedure, Handle, uint32_t, uint64_t, int64_t) { return 0; }
Handle GetParent(Handle) { return nullptr; }
Handle GetWindow(Handle, uint32_t) { return nullptr; }
Handle GetDlgItem(Handle, int32_t) { return nullptr; }
int32_t GetDlgCtrlID(Handle) { return 0; }
Handle GetDesktopWindow() { return nullptr; }
uint32_t GetWindowThreadProcessId(Handle, uint32_t*) { return 0; }
bool ShowWindow(Handle, int32_t) { return false; }
bool IsWindowVisible(Handle) { return false; }
bool IsZoomed(Handle) { return false; }
bool EnableWindow(Handle, bool) { return false; }
bool IsWindowEnabled(Handle) { return false; }
bool SetWindowTextW(Handle, const char16_t*) { return false; }
int32_t GetWindowTextW(Handle, char16_t*, int32_t) { return 0; }
int32_t GetWindowTextLengthW(Handle) { return 0; }
bool SetPropW(Handle, const char16_t*, Handle) { return false; }
Handle GetPropW(Handle, const char16_t*) { return nullptr; }
Handle RemovePropW(Handle, const char16_t*) { return nullptr; }
bool GetClientRect(Handle, Rect&) { return false; }
bool GetWindowRect(Handle, Rect&) { return false; }
bool ClientToScreen(Handle, Point&) { return false; }
bool ScreenToClient(Handle, Point&) { return false; }
bool MapWindowPoints(Handle, Handle, Point*, uint32_t) { return false; }
bool MapWindowPoints(Handle, Handle, Rect&) { return false; }
bool GetWindowPlacement(Handle, WindowPlacement&) { return false; }
bool SetWindowPos(Handle, Handle, int32_t, int32_t, int32_t, int32_t, uint32_t) { return false; }
bool MoveWindow(Handle, int32_t, int32_t, int32_t, int32_t, bool) { return false; }
bool BringWindowToTop(Handle) { return false; }
Handle BeginDeferWindowPos(int32_t) { return nullptr; }
Handle DeferWindowPos(Handle, Handle, Handle, int32_t, int32_t, int32_t, int32_t, uint32_t) {
  return nullptr;
}
bool EndDeferWindowPos(Handle) { return false; }
bool AdjustWindowRectEx(Rect&, uint32_t, bool, uint32_t) { return false; }
int32_t GetSystemMetrics(int32_t) { return 0; }
uint32_t GetDialogBaseUnits() { return 0; }
Handle MonitorFromWindow(Handle, uint32_t) { return nullptr; }
Handle MonitorFromRect(const Rect&, uint32_t) { return nullptr; }
bool GetMonitorInfoW(Handle, MonitorInfo&) { return false; }
static MessageReceiver& Receiver() {
  static auto* receiver = new MessageReceiver;
  return *receiver;
}
int64_t SendMessageW(Handle window, uint32_t message, uint64_t wparam, int64_t lparam) {
  return Receiver() ? Receiver()(window, message, wparam, lparam) : 0;
}
void SetMessageReceiver(MessageReceiver receiver) { Receiver() = std::move(receiver); }
bool PostMessageW(Handle, uint32_t, uint64_t, int64_t) { return false; }
bool PostThreadMessageW(uint32_t, uint32_t, uint64_t, int64_t) { return false; }
bool PeekMessageW(Message&, Handle, uint32_t, uint32_t, uint32_t) { return false; }
bool GetMessageW(Message&, Handle, uint32_t, uint32_t) { return false; }
bool TranslateMessage(const Message&) { return false; }
int64_t DispatchMessageW(const Message&) { return 0; }
uint32_t GetMessagePos() { return 0; }
int64_t DefWindowProcW(Handle, uint32_t, uint64_t, int64_t) { return 0; }
bool SetTimer(Handle, uint64_t, uint32_t, std::nullptr_t) { return false; }
bool KillTimer(Handle, uint64_t) { return false; }
Handle SetFocus(Handle) { return nullptr; }
Handle GetFocus() { return nullptr; }
Handle SetCapture(Handle) { return nullptr; }
bool ReleaseCapture() { return false; }
int16_t GetKeyState(uint32_t) { return 0; }
int16_t GetAsyncKeyState(uint32_t) { return 0; }
Handle LoadCursorW(std::nullptr_t, uint32_t) { return nullptr; }
Handle SetCursor(Handle) { return nullptr; }
bool MessageBeep(uint32_t) { return false; }
bool CreateCaret(Handle, std::nullptr_t, int32_t, int32_t) { return false; }
bool DestroyCaret() { return false; }
bool SetCaretPos(int32_t, int32_t) { return false; }
bool ShowCaret(Handle) { return false; }
bool HideCaret(Handle) { return false; }
bool InvalidateRect(Handle, const Rect*, bool) { return false; }
bool RedrawWindow(Handle, const Rect*, Handle, uint32_t) { return false; }
bool UpdateWindow(Handle) { return false; }
Handle BeginPaint(Handle, PaintRecord&) { return nullptr; }
bool EndPaint(Handle, const PaintRecord&) { return false; }
bool ScrollWindow(Handle, int32_t, int32_t, const Rect*, const Rect*) { return false; }
bool SetScrollRange(Handle, int32_t, int32_t, int32_t, bool) { return false; }
int32_t SetScrollPos(Handle, int32_t, int32_t, bool) { return 0; }
int32_t GetScrollPos(Handle, int32_t) { return 0; }
bool GetScrollInfo(Handle, int32_t, ScrollInfo&) { return false; }
bool ShowScrollBar(Handle, int32_t, bool) { return false; }
Handle CreateMenu() { return nullptr; }
Handle CreatePopupMenu() { return nullptr; }
bool DestroyMenu(Handle) { return false; }
bool InsertMenuW(Handle, uint32_t, uint32_t, uint64_t, const char16_t*) { return false; }
bool AppendMenuW(Handle, uint32_t, uint64_t, const char16_t*) { return false; }
bool ModifyMenuW(Handle, uint32_t, uint32_t, uint64_t, const char16_t*) { return false; }
bool DeleteMenu(Handle, uint32_t, uint32_t) { return false; }
int32_t CheckMenuItem(Handle, uint32_t, uint32_t) { return -1; }
int32_t EnableMenuItem(Handle, uint32_t, uint32_t) { return -1; }
int32_t GetMenuStringW(Handle, uint32_t, char16_t*, int32_t, uint32_t) { return 0; }
int32_t GetMenuItemCount(Handle) { return 0; }
Handle GetSubMenu(Handle, int32_t) { return nullptr; }
Handle GetSystemMenu(Handle, bool) { return nullptr; }
bool SetMenu(Handle, Handle) { return false; }
Handle GetMenu(Handle) { return nullptr; }
bool DrawMenuBar(Handle) { return false; }
bool TrackPopupMenu(Handle, uint32_t, int32_t, int32_t, int32_t, Handle, const Rect*) { return false; }
bool TranslateAcceleratorW(Handle, Handle, const Message&) { return false; }
int64_t DialogBoxParamW(Handle, uint32_t, Handle, DialogProcedure, int64_t) { return -1; }
Handle CreateDialogParamW(Handle, uint32_t, Handle, DialogProcedure, int64_t) { return nullptr; }
bool EndDialog(Handle, int64_t) { return false; }
bool IsDialogMessageW(Handle, Message&) { return false; }
bool SetDlgItemTextW(Handle, int32_t, const char16_t*) { return false; }
int32_t GetDlgItemTextW(Handle, int32_t, char16_t*, int32_t) { return 0; }
uint32_t GetDlgItemInt(Handle, int32_t, bool*, bool) { return 0; }
bool CheckDlgButton(Handle, int32_t, uint32_t) { return false; }
uint32_t IsDlgButtonChecked(Handle, int32_t) { return 0; }
bool CheckRadioButton(Handle, int32_t, int32_t, int32_t) { return false; }
int64_t SendDlgItemMessageW(Handle, int32_t, uint32_t, uint64_t, int64_t) { return 0; }
bool OpenClipboard(Handle) { return false; }
bool CloseClipboard() { return false; }
bool EmptyClipboard() { return false; }
Handle SetClipboardData(uint32_t, Handle) { return nullptr; }
Handle GetClipboardData(uint32_t) { return nullptr; }
bool IsClipboardFormatAvailable(uint32_t) { return false; }
Handle LoadMenuW(Handle, ResourceName) { return nullptr; }
Handle LoadAcceleratorsW(Handle, ResourceName) { return nullptr; }
Handle LoadBitmapW(Handle, ResourceName) { return nullptr; }
Handle LoadIconW(Handle, ResourceName) { return nullptr; }

}  // namespace platform
