// The numbers and records that a host shares with the desktop. The calls, and what a host does with each
// message: desktop.h.
#pragma once

#include <cstdint>

// ---- Messages

inline constexpr uint32_t WM_CREATE = 1;  // the answer -1 refuses the window
inline constexpr uint32_t WM_DESTROY = 2;
inline constexpr uint32_t WM_SIZE = 5;  // lparam: the client area, width in the low word, height in the high
inline constexpr uint32_t WM_SETFOCUS = 7;
inline constexpr uint32_t WM_SETTEXT = 12;  // lparam: the text
inline constexpr uint32_t WM_GETTEXT = 13;  // wparam: how many characters fit, with the end; lparam: where
inline constexpr uint32_t WM_GETTEXTLENGTH = 14;
inline constexpr uint32_t WM_CLOSE = 16;  // the default procedure destroys the window
inline constexpr uint32_t WM_QUIT = 18;   // wparam: the code of PostQuitMessage
inline constexpr uint32_t WM_SYSCOLORCHANGE = 21;
inline constexpr uint32_t WM_ACTIVATEAPP = 28;  // wparam: 1 the user comes, 0 the user leaves
inline constexpr uint32_t WM_DRAWITEM = 43;     // lparam: _DrawItemS
inline constexpr uint32_t WM_MEASUREITEM = 44;  // lparam: _MeasureItemS
inline constexpr uint32_t WM_COMMAND = 273;     // low word of wparam: the command
inline constexpr uint32_t WM_SYSCOMMAND = 274;  // wparam: the command
inline constexpr uint32_t WM_TIMER = 275;       // wparam: its id
inline constexpr uint32_t WM_INITMENUPOPUP = 279;
inline constexpr uint32_t WM_MENUCHAR = 288;

inline constexpr uint32_t PRGM_STARTREFUSED = 1047;  // the program refused to start
// Tells that a button of a form is held down. wparam is its control id, with all bits set when it is
// released.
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

// ---- Controls
//
// Windows of the classes that forms are made of (`CTLCLASSNAME` in the repository) may also stand beside the
// forms. Rows count from 0. A control tells its parent by WM_COMMAND what the user does: its id in the low
// word of wparam, the notification in the high one, and itself as lparam. A parent that passes WM_COMMAND on
// to the program keeps those for itself.

inline constexpr uint32_t WS_BORDER = 0x800000, WS_VSCROLL = 0x200000, WS_TABSTOP = 0x10000;

// "LISTBOX" and "COMBOBOX". Without such a row, or one that is chosen, the answer is -1.
inline constexpr uint32_t LB_ADDSTRING = 0x180, CB_ADDSTRING = 0x143;        // lparam: the text; its row
inline constexpr uint32_t LB_INSERTSTRING = 0x181, CB_INSERTSTRING = 0x14A;  // wparam: the row; as above
inline constexpr uint32_t LB_DELETESTRING = 0x182, CB_DELETESTRING = 0x144;  // wparam: the row
inline constexpr uint32_t LB_RESETCONTENT = 0x184, CB_RESETCONTENT = 0x14B;
inline constexpr uint32_t LB_GETCOUNT = 0x18B, CB_GETCOUNT = 0x146;
inline constexpr uint32_t LB_GETTEXTLEN = 0x18A, CB_GETLBTEXTLEN = 0x149;  // wparam: the row
inline constexpr uint32_t LB_GETTEXT = 0x189, CB_GETLBTEXT = 0x148;    // likewise; lparam: room for all of it
inline constexpr uint32_t LB_SETCURSEL = 0x186, CB_SETCURSEL = 0x14E;  // wparam: the row, or -1
inline constexpr uint32_t LB_GETCURSEL = 0x188, CB_GETCURSEL = 0x147;
inline constexpr uint32_t LB_SETSEL = 0x185;  // wparam: 1 or 0; lparam: the row, or -1 for all
inline constexpr uint32_t LB_GETSEL = 0x187;  // wparam: the row
inline constexpr uint32_t LBS_NOTIFY = 1, LBS_SORT = 2, LBS_EXTENDEDSEL = 0x800;  // the last: several rows
inline constexpr uint32_t CBS_DROPDOWN = 2, CBS_DROPDOWNLIST = 3, CBS_SORT = 0x100;
inline constexpr uint32_t LBN_SELCHANGE = 1, LBN_DBLCLK = 2, CBN_SELCHANGE = 1, CBN_EDITCHANGE = 5;

// "BUTTON"
inline constexpr uint32_t BM_GETCHECK = 0xF0, BM_SETCHECK = 0xF1;  // wparam: 1 or 0
inline constexpr uint32_t BS_PUSHBUTTON = 0, BS_AUTOCHECKBOX = 3, BS_GROUPBOX = 7, BS_AUTORADIOBUTTON = 9;
inline constexpr uint32_t BN_CLICKED = 0;

// "EDIT"
inline constexpr uint32_t EM_SETSEL = 177;     // wparam, lparam: from, to; -1 as the latter: the end
inline constexpr uint32_t EM_LIMITTEXT = 197;  // wparam: the most characters that can be typed
inline constexpr uint32_t ES_MULTILINE = 4, ES_PASSWORD = 0x20, ES_AUTOHSCROLL = 0x80, ES_READONLY = 0x800;
inline constexpr uint32_t EN_CHANGE = 0x300;

// ---- The status bar

inline constexpr char16_t kStatusBarClass[] = u"msctls_statusbar32";
// wparam: how many parts; lparam: their right edges as int32_t, -1 for the window's.
inline constexpr uint32_t SB_SETPARTS = 0x404;
inline constexpr uint32_t SB_SETTEXT = 0x40B;  // wparam: the part, from 0; lparam: the text
