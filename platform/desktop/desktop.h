// The desktop: windows, messages, input, dialogs, menus, the clipboard and the resources behind them.
//
// It needs no screen. Windows, timers, queues, focus and capture belong to the thread that made them;
// classes, handles and the clipboard to the process. Handles are never used again: every call bears null,
// stale and foreign ones and returns its failure value. A window procedure may destroy anything, its own
// window included.
//
// Numbers: messages.h. Records of controls: controls.h. Drawing: graphics.h. Who writes a control or
// something modal begins at control.h.
#pragma once

#include "platform/base.h"
#include "platform/desktop/geometry.h"
#include "platform/desktop/messages.h"

// Marks a function that zqkrnl/desktop.h declares for hosts.
#define ZQ_FOR_HOSTS extern "C" __attribute__((visibility("default")))

namespace platform {

// ---- Parts of message parameters

inline uint64_t AsNumber(Handle handle) { return reinterpret_cast<uint64_t>(handle); }
inline Handle AsHandle(uint64_t number) { return reinterpret_cast<Handle>(number); }
inline uint32_t LowWord(uint64_t value) { return static_cast<uint16_t>(value); }
inline uint32_t HighWord(uint64_t value) { return static_cast<uint16_t>(value >> 16); }
inline int32_t SignedLowWord(uint64_t value) { return static_cast<int16_t>(value); }
inline int32_t SignedHighWord(uint64_t value) { return static_cast<int16_t>(value >> 16); }
inline uint32_t MakeLong(int64_t low, int64_t high) {
  return static_cast<uint16_t>(low) | uint32_t{static_cast<uint16_t>(high)} << 16;
}

// Returns the place that mouse messages and WM_CONTEXTMENU carry in their lparam.
inline Point PointOf(int64_t lparam) { return {SignedLowWord(lparam), SignedHighWord(lparam)}; }

// ---- Window classes

using WindowProcedure = _WindowProcedure;
using WindowClass = _WindowClassS;

// Names are compared without case. Returns false for a name that exists, whose first registration stays.
bool RegisterClassExW(const WindowClass& window_class);
bool GetClassInfoExW(Handle instance, const char16_t* name, WindowClass& window_class);
int64_t GetClassLongPtrW(Handle window, int32_t number);  // GCLP_
int32_t GetClassNameW(Handle window, char16_t* buffer, int32_t size);

// ---- Creating and destroying

struct CreateRecord {  // lparam of WM_NCCREATE and WM_CREATE
  void* data;
  Handle instance;
  uint64_t id_or_menu;
  Handle parent;
  int32_t height, width, y, x;
  uint32_t style;
  const char16_t* text;
  const char16_t* window_class;
  uint32_t extended_style;
};

// `id_or_menu`: the control id of a child, else a menu handle or 0. For a window without WS_CHILD the parent
// is its owner. The window procedure is called many times before this returns.
ZQ_FOR_HOSTS Handle CreateWindowExW(uint32_t extended_style, const char16_t* window_class,
                                    const char16_t* text, uint32_t style, int32_t x, int32_t y, int32_t width,
                                    int32_t height, Handle parent, uint64_t id_or_menu, Handle instance,
                                    void* data);
ZQ_FOR_HOSTS bool DestroyWindow(Handle window);  // only on the window's own thread
bool IsWindow(Handle window);

// ---- Data, tree, state

// Offsets: GWL_ numbers, or bytes of the window's own 64-bit values. Setting returns the former value.
int64_t GetWindowLongPtrW(Handle window, int32_t offset);
int64_t SetWindowLongPtrW(Handle window, int32_t offset, int64_t value);
int32_t GetWindowLongW(Handle window, int32_t offset);
int32_t SetWindowLongW(Handle window, int32_t offset, int32_t value);
int64_t CallWindowProcW(WindowProcedure procedure, Handle window, uint32_t message, uint64_t wparam,
                        int64_t lparam);

Handle GetParent(Handle window);  // a child's parent, a pop-up's owner, else null
Handle GetWindow(Handle window, uint32_t relation);
Handle GetDlgItem(Handle window, int32_t id);
int32_t GetDlgCtrlID(Handle window);
Handle GetDesktopWindow();
uint32_t GetWindowThreadProcessId(Handle window, uint32_t* process);  // returns the thread

ZQ_FOR_HOSTS bool ShowWindow(Handle window, int32_t state);  // returns whether it was visible
bool IsWindowVisible(Handle window);
bool IsZoomed(Handle window);
bool EnableWindow(Handle window, bool enable);  // returns whether it was disabled
bool IsWindowEnabled(Handle window);

bool SetWindowTextW(Handle window, const char16_t* text);
int32_t GetWindowTextW(Handle window, char16_t* buffer, int32_t size);
int32_t GetWindowTextLengthW(Handle window);

bool SetPropW(Handle window, const char16_t* name, Handle value);
Handle GetPropW(Handle window, const char16_t* name);
Handle RemovePropW(Handle window, const char16_t* name);

// ---- Geometry

struct MinMaxInfo {  // lparam of WM_GETMINMAXINFO
  Point reserved, maximized_size, maximized_place, least_size, most_size;
};
struct WindowPlacement {
  bool maximized;
  Rect normal;  // on the screen; never the maximised one
};
struct MonitorInfo {
  Rect full, work;
  bool primary;
};

bool GetClientRect(Handle window, Rect& rectangle);
bool GetWindowRect(Handle window, Rect& rectangle);
bool ClientToScreen(Handle window, Point& point);
bool ScreenToClient(Handle window, Point& point);
bool MapWindowPoints(Handle from, Handle to, Point* points, uint32_t count);  // null: the screen
bool MapWindowPoints(Handle from, Handle to, Rect& rectangle);
bool GetWindowPlacement(Handle window, WindowPlacement& placement);

// `after`: null for the top, or the sibling window to stand behind.
bool SetWindowPos(Handle window, Handle after, int32_t x, int32_t y, int32_t width, int32_t height,
                  uint32_t flags);
ZQ_FOR_HOSTS bool MoveWindow(Handle window, int32_t x, int32_t y, int32_t width, int32_t height,
                             bool repaint);
bool BringWindowToTop(Handle window);
// These three move several windows at once, in EndDeferWindowPos. Each DeferWindowPos returns a new handle
// for the moves so far, and the old one is dead.
Handle BeginDeferWindowPos(int32_t count);
Handle DeferWindowPos(Handle moves, Handle window, Handle after, int32_t x, int32_t y, int32_t width,
                      int32_t height, uint32_t flags);
bool EndDeferWindowPos(Handle moves);

// Grows a client area to the window around it, scroll bars of the style included.
bool AdjustWindowRectEx(Rect& rectangle, uint32_t style, bool menu, uint32_t extended_style);
int32_t GetSystemMetrics(int32_t index);
uint32_t GetDialogBaseUnits();  // low word horizontal, high word vertical

inline constexpr uint32_t MONITOR_DEFAULTTONEAREST = 2;
Handle MonitorFromWindow(Handle window, uint32_t flags);
Handle MonitorFromRect(const Rect& rectangle, uint32_t flags);
bool GetMonitorInfoW(Handle monitor, MonitorInfo& info);

// ---- Messages

struct Message {
  Handle window;
  uint32_t message;
  uint64_t wparam;
  int64_t lparam;
  uint32_t time;
  Point position;
};

// SendMessageW returns when the window procedure has run, on the window's thread. PostMessageW puts the
// message into that thread's queue. For a null or dead window both return 0 and do nothing.
ZQ_FOR_HOSTS int64_t SendMessageW(Handle window, uint32_t message, uint64_t wparam, int64_t lparam);
ZQ_FOR_HOSTS bool PostMessageW(Handle window, uint32_t message, uint64_t wparam, int64_t lparam);
bool PostThreadMessageW(uint32_t thread, uint32_t message, uint64_t wparam, int64_t lparam);
ZQ_FOR_HOSTS void PostQuitMessage(int32_t code);

inline constexpr uint32_t PM_NOREMOVE = 0, PM_REMOVE = 1;
// Looks for a message without waiting. A window stands for its children, too; with `first` and `last` 0 every
// message fits.
bool PeekMessageW(Message& message, Handle window, uint32_t first, uint32_t last, uint32_t flags);
// Waits for a message and takes it. Returns false for WM_QUIT, and when the window is gone.
bool GetMessageW(Message& message, Handle window, uint32_t first, uint32_t last);
bool TranslateMessage(const Message& message);
int64_t DispatchMessageW(const Message& message);
uint32_t GetMessagePos();

int64_t DefWindowProcW(Handle window, uint32_t message, uint64_t wparam, int64_t lparam);

ZQ_FOR_HOSTS bool SetTimer(Handle window, uint64_t id, uint32_t milliseconds);
ZQ_FOR_HOSTS bool KillTimer(Handle window, uint64_t id);

// ---- Input

ZQ_FOR_HOSTS Handle SetFocus(Handle window);  // returns the former focus window
Handle GetFocus();                            // the calling thread's
Handle SetCapture(Handle window);
bool ReleaseCapture();
int16_t GetKeyState(uint32_t key);       // as of the message being handled
int16_t GetAsyncKeyState(uint32_t key);  // now

Handle LoadCursorW(std::nullptr_t, uint32_t number);
Handle SetCursor(Handle cursor);  // returns the former one
bool MessageBeep(uint32_t type);

bool CreateCaret(Handle window, std::nullptr_t, int32_t width, int32_t height);
bool DestroyCaret();
bool SetCaretPos(int32_t x, int32_t y);
bool ShowCaret(Handle window);

// ---- Painting

struct PaintRecord {
  Handle context;
  bool erase;
  Rect area;
};

bool InvalidateRect(Handle window, const Rect* rectangle, bool erase);
bool RedrawWindow(Handle window, const Rect* rectangle, Handle region, uint32_t flags);
bool UpdateWindow(Handle window);
Handle BeginPaint(Handle window, PaintRecord& paint);  // returns the device context
bool EndPaint(Handle window, const PaintRecord& paint);
Handle GetDC(Handle window);  // null: the screen, for measuring
Handle GetWindowDC(Handle window);
bool ReleaseDC(Handle window, Handle context);
bool ScrollWindow(Handle window, int32_t dx, int32_t dy, const Rect* rectangle, const Rect* clip);

struct ScrollInfo {
  int32_t lowest = 0, highest = 0, page = 0, position = 0, track_position = 0;
};
bool SetScrollRange(Handle window, int32_t bar, int32_t lowest, int32_t highest, bool redraw);
int32_t SetScrollPos(Handle window, int32_t bar, int32_t position, bool redraw);  // returns the former one
bool GetScrollInfo(Handle window, int32_t bar, ScrollInfo& info);
bool ShowScrollBar(Handle window, int32_t bar, bool show);

// ---- Menus

Handle CreateMenu();
Handle CreatePopupMenu();
bool DestroyMenu(Handle menu);
// `id`: the command, or with MF_POPUP the sub-menu. `text`: with MF_OWNERDRAW the item's data.
bool InsertMenuW(Handle menu, uint32_t position, uint32_t flags, uint64_t id, const char16_t* text);
bool AppendMenuW(Handle menu, uint32_t flags, uint64_t id, const char16_t* text);
bool ModifyMenuW(Handle menu, uint32_t item, uint32_t flags, uint64_t id, const char16_t* text);
bool DeleteMenu(Handle menu, uint32_t item, uint32_t flags);
// Both return the former flags, or -1.
int32_t CheckMenuItem(Handle menu, uint32_t item, uint32_t flags);
int32_t EnableMenuItem(Handle menu, uint32_t item, uint32_t flags);
int32_t GetMenuStringW(Handle menu, uint32_t item, char16_t* buffer, int32_t size, uint32_t flags);
int32_t GetMenuItemCount(Handle menu);
Handle GetSubMenu(Handle menu, int32_t position);
Handle GetSystemMenu(Handle window, bool revert);
ZQ_FOR_HOSTS bool SetMenu(Handle window, Handle menu);
Handle GetMenu(Handle window);
bool DrawMenuBar(Handle window);
// Opens a popup menu, and returns when it is closed. The choice arrives as a posted WM_COMMAND.
bool TrackPopupMenu(Handle menu, uint32_t flags, int32_t x, int32_t y, int32_t reserved, Handle window,
                    const Rect* ignored);
bool TranslateAcceleratorW(Handle window, Handle accelerators, const Message& message);

// ---- Dialogs

using DialogProcedure = int64_t (*)(Handle dialog, uint32_t message, uint64_t wparam, int64_t lparam);

// Shows a modal dialog. Returns the value given to EndDialog, or -1 when there was no dialog or it was forced
// to end.
int64_t DialogBoxParamW(Handle module, uint32_t number, Handle owner, DialogProcedure procedure,
                        int64_t argument);
Handle CreateDialogParamW(Handle module, uint32_t number, Handle owner, DialogProcedure procedure,
                          int64_t argument);
bool EndDialog(Handle dialog, int64_t value);
bool IsDialogMessageW(Handle dialog, Message& message);

bool SetDlgItemTextW(Handle dialog, int32_t id, const char16_t* text);
int32_t GetDlgItemTextW(Handle dialog, int32_t id, char16_t* buffer, int32_t size);
uint32_t GetDlgItemInt(Handle dialog, int32_t id, bool* is_number, bool is_signed);
bool CheckDlgButton(Handle dialog, int32_t id, uint32_t state);
uint32_t IsDlgButtonChecked(Handle dialog, int32_t id);
bool CheckRadioButton(Handle dialog, int32_t first, int32_t last, int32_t id);
int64_t SendDlgItemMessageW(Handle dialog, int32_t id, uint32_t message, uint64_t wparam, int64_t lparam);

// `style` is the number of the buttons, + 16 x the icon, + 256 x the position of the default button. When
// there is nobody to answer, the box returns the marked default button, else the harmless one.
int32_t MessageBoxW(Handle owner, const char16_t* text, const char16_t* title, uint32_t style);
// ---- Clipboard

bool OpenClipboard(Handle window);  // false while another window holds it
bool CloseClipboard();
bool EmptyClipboard();
Handle SetClipboardData(uint32_t format, Handle memory);  // the block belongs to the clipboard from then on
Handle GetClipboardData(uint32_t format);
bool IsClipboardFormatAvailable(uint32_t format);

// ---- Resources of a module (null: the kernel's). Their tables: resource.h.

// The name of a resource: a 16-bit number or a text. The text "#2000" is the number 2000.
struct ResourceName {
  ResourceName(uint32_t a_number) : number(a_number) {}
  ResourceName(const char16_t* a_name) : name(a_name) {}
  uint32_t number = 0;
  const char16_t* name = nullptr;
};
Handle LoadMenuW(Handle module, ResourceName name);  // a new menu each time, for the caller to destroy
Handle LoadAcceleratorsW(Handle module, ResourceName name);
Handle LoadBitmapW(Handle module, ResourceName name);  // a new one, for the caller to delete
Handle LoadIconW(Handle module, ResourceName name);    // knows the IDI_ numbers, too, when the module is null

}  // namespace platform
