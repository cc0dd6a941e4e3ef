// The numbers and records that a host shares with the desktop. The calls, and what a host does with each
// message: desktop.h.
#pragma once

#include <cstdint>

// ---- Messages

inline constexpr uint32_t WM_CREATE = 1;  // the answer -1 refuses the window
inline constexpr uint32_t WM_DESTROY = 2;
inline constexpr uint32_t WM_SIZE =
    5;  // lparam: width of the client area in the low word, height in the high
inline constexpr uint32_t WM_SETFOCUS = 7;
inline constexpr uint32_t WM_CLOSE = 16;  // the default procedure destroys the window
inline constexpr uint32_t WM_QUIT = 18;   // wparam: the code of PostQuitMessage
inline constexpr uint32_t WM_SYSCOLORCHANGE = 21;
inline constexpr uint32_t WM_ACTIVATEAPP = 28;  // wparam: 1 the user comes, 0 the user leaves
inline constexpr uint32_t WM_DRAWITEM = 43;     // lparam: _DrawItemS
inline constexpr uint32_t WM_MEASUREITEM = 44;  // lparam: _MeasureItemS
inline constexpr uint32_t WM_COMMAND = 273;     // low word of wparam: the command
inline constexpr uint32_t WM_SYSCOMMAND = 274;  // wparam: the command
inline constexpr uint32_t WM_TIMER = 275;
inline constexpr uint32_t WM_INITMENUPOPUP = 279;
inline constexpr uint32_t WM_MENUCHAR = 288;

inline constexpr uint32_t PRGM_STARTREFUSED = 1047;  // the program refused to start
// A button of a form is held down. wparam: its control id; all bits set when it is released.
inline constexpr uint32_t FRMM_BUTTONHELD = 1127;

inline constexpr uint64_t kAboutCommand = 200;  // of WM_SYSCOMMAND
inline constexpr uint32_t ODT_MENU = 1;         // the `type` of an item that belongs to a menu

struct _MeasureItemS {
  uint32_t type, control_id, item, width, height;
  uint64_t data;
};

// ---- Windows

using _WindowProcedure = int64_t (*)(void* window, uint32_t message, uint64_t wparam, int64_t lparam);

// A host needs `procedure`, `name` and perhaps `background`.
struct _WindowClassS {
  uint32_t style = 0;
  _WindowProcedure procedure = nullptr;
  int32_t window_extra = 0;  // bytes
  void *instance = nullptr, *icon = nullptr, *cursor = nullptr;
  void* background = nullptr;  // a brush; null in a host's class: the colour of the desktop
  const char16_t* menu_name = nullptr;
  const char16_t* name = nullptr;
  void* small_icon = nullptr;
};

inline constexpr uint32_t WS_OVERLAPPEDWINDOW = 0xCF0000;  // a sizable main window
inline constexpr uint32_t WS_CHILD = 0x40000000, WS_VISIBLE = 0x10000000;

inline constexpr int32_t SW_HIDE = 0, SW_SHOWNORMAL = 1, SW_SHOWMAXIMIZED = 3, SW_SHOW = 5;

// ---- The status bar

inline constexpr char16_t kStatusBarClass[] = u"msctls_statusbar32";
// wparam: how many parts; lparam: their right edges as int32_t, -1 for the window's.
inline constexpr uint32_t SB_SETPARTS = 0x404;
inline constexpr uint32_t SB_SETTEXT = 0x40B;  // wparam: the part, from 0; lparam: the text
