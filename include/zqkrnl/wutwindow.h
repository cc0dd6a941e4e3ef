// Small services for windows: cursor, placement, clipboard, texts, colours, fonts. What they keep belongs to
// the current data instance. Icons, device contexts, brushes, fonts and global memory are handles of the
// desktop.
#pragma once

#include "zqkrnl/base.h"

struct _RectS {
  int32_t left, top, right, bottom;
};

// ---- Cursor and focus

enum : uint32_t { kCursorArrow = 0, kCursorText = 1, kCursorHourglass = 2 };

ZQ_API void WutSelWaitCursV();                  // waits nest: the first shows the hourglass,
ZQ_API void WutSelNormCursV();                  // the last brings the normal cursor back
ZQ_API int32_t WutForceCursorI(int32_t waits);  // sets their number and returns the former one
ZQ_API bool WutIsWaitCursorOnB();
ZQ_API void WutSetNormCursKindV(uint32_t kind);
ZQ_API void WutResetCurCursV();  // shows the cursor that holds now

ZQ_API uint32_t WutGetFocusCountU();
ZQ_API uint32_t WutIncFocusCountU();  // both return the new count
ZQ_API uint32_t WutDecFocusCountU();

ZQ_API bool WutIsProcessInteractiveB();  // whether anybody sees its windows; asked once per process

// ---- Placement

// Centres a window in the parent's client area, or without a parent on the nearest monitor. The left and top
// edges stay inside.
ZQ_API void WutCenterWndV(WindowHandle parent, WindowHandle window);
ZQ_API void WutGetMonitorRectV(const _RectS* near, _RectS* monitor);
ZQ_API void WutFitToMonitorV(_RectS* rectangle);  // moves it left and up, never right or down
// Moves and sizes a child window. With `moves`, a handle of deferred moves, it is only added to these, and
// the handle is replaced.
ZQ_API void WutRepositionWndV(void** moves, WindowHandle window, const _RectS* place);
// Moves a rectangle into the window's client area, and cuts it to that when it may shrink. Returns true when
// it changed.
ZQ_API bool WutEnsureRectVisibleB(WindowHandle window, _RectS* rectangle, bool may_shrink);
ZQ_API void WutEnsureWndVisibleV(WindowHandle parent, WindowHandle window, bool may_shrink);

// ---- The tree of windows. Returns null when there is no such window.

ZQ_API WindowHandle WutGetTopLevelWndH(WindowHandle window);  // its first ancestor that is no child
// Returns the ancestor's child on the way down to the window.
ZQ_API WindowHandle WutGetFirstDescendantWndH(WindowHandle ancestor, WindowHandle window);
// Returns a control at any depth; where controls of that id lie in each other, the innermost.
ZQ_API WindowHandle WutGetDescendantWndH(WindowHandle window, int32_t id);

ZQ_API void WutSetWndIconToTopLevelOneV(WindowHandle window);
ZQ_API void WutSetDefIconV(void* icon);  // of the kernel's dialogs; it stays the caller's
ZQ_API void* WutGetDefIconH();

enum : uint32_t {
  kDisableMainWindow = 1,
  kDisableTopLevelParent = 2,
  kDisableThreadWindows = 4,  // instead of the others: up to 16 top-level windows of the calling thread
};
// Disables windows and enables the modal one. The list, null without memory, goes to the second function,
// which enables them again and frees it.
ZQ_API void* WutDisableWndForModalPh(WindowHandle modal_window, uint32_t flags);
ZQ_API void WutEnableWndAfterModalV(void* windows);

// ---- Messages

struct _MessageS {
  WindowHandle window;
  uint32_t message;
  uint64_t wparam;
  int64_t lparam;
  uint32_t time;
  int32_t x, y;
};
// Gives the thread's next message. Without `peek` it waits, and returns false for the message to quit; with
// it, false means that there is none, and `removal` 1 takes the message from the queue.
ZQ_API bool WutCheckAndProcessMessageB(_MessageS* message, WindowHandle unused, bool peek, uint32_t removal);
ZQ_API void WutEmptyKbBufV(WindowHandle window);  // drops the keys that wait for it; null: for the thread
ZQ_API int64_t WutDefWindowProcL(WindowHandle window, uint32_t message, uint64_t wparam, int64_t lparam);
ZQ_API void WutBeepV();
ZQ_API void WutExBeepV(uint32_t type);

// ---- Dialogs and drawing

// Returns the place, from 1, of the last item that is exactly the text, or 0 when there is none.
ZQ_API uint32_t WutFindListBoxStrU(WindowHandle dialog, int32_t id, const char16_t* text);
// Sends a control the colour message of a kind: 0 message box, 2 list box, 3 button, 4 dialog, 5 scroll bar,
// 6 static, else edit.
ZQ_API void WutSetCtlBkgColorV(WindowHandle dialog, int32_t id, uint32_t kind);
ZQ_API void WutDrawFastRectV(void* context, const _RectS* rectangle);  // in the context's background colour

// ---- Clipboard: 0, kOutOfMemory without memory, kInUse when it is not to be had

ZQ_API ResultCode WutCopyTextToClipboardF(const char16_t* text);
// Copies all of an open file, as ANSI text. Returns kInputOutputError when it cannot be read.
ZQ_API ResultCode WutCopyFileToClipboardF(int descriptor);
ZQ_API void* WutCopyHandleH(void* global_memory);  // a copy for the caller to free, or null

// ---- Texts: string id + (language - 1) x 10000 of a module's table (null: the kernel's), else id + 10000

// The buffer has room for length + 1 characters. Returns kNotFound when there is no such text.
ZQ_API ResultCode WutGetTxtFromInstResF(ModuleHandle module, uint32_t id, char16_t* buffer, uint32_t length);
// Returns at most 1024 characters in a new block that the caller frees, or null.
ZQ_API char16_t* WutAllocTxtFromInstResPsz(ModuleHandle module, uint32_t id);

// ---- Colours, units, fonts

// Returns the brush of a system colour up to 20. It belongs to the data instance, and lasts until the colours
// change.
ZQ_API void* WutGetSysColorBrushH(uint32_t index);
ZQ_API void WutSysColorChangeV();

// A null context is the screen's.
ZQ_API uint32_t WutCnvPixToPtU(void* context, int32_t pixels);  // by the vertical resolution
ZQ_API int32_t WutCnvPtToPixX(void* context, int32_t points);   // by the horizontal one
// Returns what a control needs in height beside its text.
ZQ_API int32_t WutGetExtraSpaceHeightX(void* context, void* font);

// The ratios tell by how much forms grow on a screen that is larger than the one they were designed for. They
// are at least 1.
ZQ_API void WutComputeResizeRatiosV();
ZQ_API double WutGetResizeXRatioD();
ZQ_API double WutGetResizeYRatioD();
ZQ_API double WutGetFontRatioD();
// Returns the height at which a font, given by its description of 92 bytes, grows no wider than the forms do.
ZQ_API int32_t WutFindNewFontSizeI(const void* logical_font);
ZQ_API void* WutGetAdjustedSystemFontH();  // the system font, grown; it belongs to the data instance
