// The desktop for hosts: a main window with a client window and a status bar, and the loop that serves them.
//
// A window belongs to the thread that made it. For null, stale and foreign handles and for null records a
// call returns its failure value: false, 0 or null.
//
// The *main window* is a top-level window of a host's class that has no owner. When it is shown and there is
// a display, it becomes a real window on the user's desktop (ZQ_VIEWER=0 forbids that). A process has one:
// give its other windows an owner, and a second visible program a process of its own. Dialogs and menus are
// drawn inside it. Show it before anything can bring a message box: WutIsProcessInteractiveB keeps its first
// answer. Without a display everything works alike, and boxes go to stderr.
//
// The loop takes each message with WutCheckAndProcessMessageB and hands it to TranslateMessage and
// DispatchMessageW. A window procedure leaves what it does not handle to WutDefWindowProcL; that of the main
// window then passes WM_SETFOCUS on to the child that had the focus last. For a program, the main window
// calls:
//
//   WM_COMMAND                      PrgProcessActionL (low word of wparam, lparam), at once; its answer
//   WM_SYSCOMMAND, kAboutCommand    PrgProcessActionL
//   WM_INITMENUPOPUP, WM_MENUCHAR, WM_TIMER, WM_ACTIVATEAPP, WM_SYSCOLORCHANGE
//                                   the PrgOn... function of that name; its answer
//   WM_MEASUREITEM, WM_DRAWITEM     for ODT_MENU: MenuMeasureChainMenuItemV, MenuDrawChainMenuItemV
//   PRGM_INFOCHANGED                PrgOnInfoChgMsgL
//   DBM_COMMITSTATE                 PrgOnCommitStateChangeMsgL, without which the commit timer never stops
//   kCommMessage                    PrgOnLocalCommMsgL
//   PRGM_STARTREFUSED, FLDM_VISIBILITYCHANGED, FRMM_BUTTONHELD
//                                   what the host likes
//   WM_QUERYENDSESSION              PrgCloseB; its answer
//   WM_CLOSE                        PrgCloseB; if true PrgServeUserV ends, and the host calls DestroyWindow,
//                                   PrgCleanUpTaskV, MisCleanUpTaskV
#pragma once

#include "zqkrnl/base.h"
#include "zqkrnl/db.h"
#include "zqkrnl/desktoptypes.h"
#include "zqkrnl/flddefault.h"
#include "zqkrnl/fldsql.h"
#include "zqkrnl/supervisor.h"
#include "zqkrnl/wutwindow.h"

// This message comes when the session ends, or the process gets SIGTERM. The answer 0 tells that the user
// stays; else the process may end at once. Where the display has ended already, the process ends whatever the
// answer is. Boxes say No in the place of Yes then, and Cancel in that of OK: what was called saved is
// committed, and what has been typed since is lost.
inline constexpr uint32_t WM_QUERYENDSESSION = 17;

struct _DrawItemS {
  uint32_t type, control_id, item, action, state;
  WindowHandle window;  // of a menu's item: the menu
  void* context;
  _RectS rectangle;
  uint64_t data;
};

// ---- Windows

// Registers a class. The record and its texts are copied. Names are compared without case; it returns false
// for one that exists.
ZQ_API bool RegisterClassExW(const _WindowClassS* window_class);
// Makes a window. `id_or_menu` is the control id of a child, else a menu or 0. The parent of a window without
// WS_CHILD is its owner. The window procedure is called several times before the answer is there.
ZQ_API WindowHandle CreateWindowExW(uint32_t extended_style, const char16_t* window_class,
                                    const char16_t* text, uint32_t style, int32_t x, int32_t y, int32_t width,
                                    int32_t height, WindowHandle parent, uint64_t id_or_menu,
                                    ModuleHandle instance, void* data);
ZQ_API bool ShowWindow(WindowHandle window, int32_t state);  // returns whether it was visible
ZQ_API bool DestroyWindow(WindowHandle window);              // with its children and its menu
ZQ_API bool SetMenu(WindowHandle window, void* menu);        // the former menu goes back to the caller
ZQ_API WindowHandle SetFocus(WindowHandle window);           // returns the window that had it

ZQ_API bool GetClientRect(WindowHandle window, _RectS* rectangle);  // left and top are 0
ZQ_API bool GetWindowRect(WindowHandle window, _RectS* rectangle);  // on the screen
// A child's place counts in its parent's client area. The real window is placed by the user alone.
ZQ_API bool MoveWindow(WindowHandle window, int32_t x, int32_t y, int32_t width, int32_t height,
                       bool repaint);

// Paints what is due and writes the window with its children as a PNG file; for null the whole screen. The
// path is the operating system's, in UTF-8.
ZQ_API bool SaveWindowPicture(WindowHandle window, const char* path);

// ---- Messages

// A sent message has been handled when the call returns, with the procedure's answer. A posted one waits in
// the queue of the window's thread. Any thread may call both.
ZQ_API int64_t SendMessageW(WindowHandle window, uint32_t message, uint64_t wparam, int64_t lparam);
ZQ_API bool PostMessageW(WindowHandle window, uint32_t message, uint64_t wparam, int64_t lparam);
ZQ_API void PostQuitMessage(int32_t code);  // ends the calling thread's loop, after what has been posted

// Starts a timer: every so many milliseconds the window gets WM_TIMER with that id. For the main window, the
// program raises kEventTimer then. The timer ends with KillTimer or with its window; one of the same id is
// replaced. Timer 1 of the main window is the kernel's.
ZQ_API bool SetTimer(WindowHandle window, uint64_t id, uint32_t milliseconds);
ZQ_API bool KillTimer(WindowHandle window, uint64_t id);  // false without such a timer

ZQ_API bool TranslateMessage(const _MessageS* message);     // true when a key has become a character
ZQ_API int64_t DispatchMessageW(const _MessageS* message);  // the answer of the window's procedure
