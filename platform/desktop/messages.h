// Numbers of the desktop: messages, notifications, styles, keys. They are the usual ones, since styles come
// from the repository and procedures get their numbers from hosts. Plain 32-bit constants, so that styles of
// windows and of controls combine freely. Those that hosts know, too, stand in zqkrnl/desktoptypes.h.
#pragma once

#include <cstdint>

#include "zqkrnl/desktoptypes.h"

namespace platform {

// ---- Window messages

using ::WM_CLOSE, ::WM_COMMAND;  // makes platform::WM_CLOSE known, like the others

inline constexpr uint32_t WM_NULL = 0, WM_MOVE = 3, WM_ACTIVATE = 6, WM_KILLFOCUS = 8, WM_ENABLE = 10,
                          WM_SETREDRAW = 11, WM_PAINT = 15, WM_QUERYENDSESSION = 17, WM_ERASEBKGND = 20,
                          WM_SHOWWINDOW = 24, WM_SETCURSOR = 32, WM_GETMINMAXINFO = 36, WM_SETFONT = 48,
                          WM_GETFONT = 49, WM_NOTIFY = 78, WM_CONTEXTMENU = 123, WM_GETICON = 127,
                          WM_SETICON = 128, WM_NCCREATE = 129, WM_NCDESTROY = 130, WM_NCHITTEST = 132,
                          WM_NCPAINT = 133, WM_GETDLGCODE = 135, WM_NCMOUSEMOVE = 160, WM_NCLBUTTONDOWN = 161,
                          WM_NCLBUTTONUP = 162, WM_NCLBUTTONDBLCLK = 163, WM_NCRBUTTONDOWN = 164,
                          WM_NCRBUTTONUP = 165, WM_NCRBUTTONDBLCLK = 166, WM_NCMBUTTONDOWN = 167,
                          WM_NCMBUTTONUP = 168, WM_NCMBUTTONDBLCLK = 169;

inline constexpr uint32_t WM_KEYFIRST = 0x100, WM_KEYDOWN = 256, WM_KEYUP = 257, WM_CHAR = 258,
                          WM_DEADCHAR = 259, WM_SYSKEYDOWN = 260, WM_SYSKEYUP = 261, WM_SYSCHAR = 262,
                          WM_KEYLAST = 0x109;

inline constexpr uint32_t WM_INITDIALOG = 272, WM_HSCROLL = 276, WM_VSCROLL = 277, WM_INITMENU = 278,
                          WM_SYSTIMER = 280, WM_CTLCOLORMSGBOX = 306, WM_CTLCOLOREDIT = 307,
                          WM_CTLCOLORLISTBOX = 308, WM_CTLCOLORBTN = 309, WM_CTLCOLORDLG = 310,
                          WM_CTLCOLORSCROLLBAR = 311, WM_CTLCOLORSTATIC = 312;

inline constexpr uint32_t WM_MOUSEFIRST = 512, WM_MOUSEMOVE = 512, WM_LBUTTONDOWN = 513, WM_LBUTTONUP = 514,
                          WM_LBUTTONDBLCLK = 515, WM_RBUTTONDOWN = 516, WM_RBUTTONUP = 517,
                          WM_RBUTTONDBLCLK = 518, WM_MBUTTONDOWN = 519, WM_MBUTTONUP = 520,
                          WM_MBUTTONDBLCLK = 521, WM_MOUSEWHEEL = 522, WM_MOUSELAST = 522;

inline constexpr uint32_t WM_CUT = 768, WM_COPY = 769, WM_PASTE = 770, WM_CLEAR = 771, WM_UNDO = 772,
                          WM_USER = 1024;

inline constexpr uint64_t WA_INACTIVE = 0, WA_ACTIVE = 1, WA_CLICKACTIVE = 2;  // for WM_ACTIVATE
inline constexpr uint64_t ICON_SMALL = 0, ICON_BIG = 1;  // for WM_GETICON and WM_SETICON
inline constexpr int64_t  // returns of WM_GETDLGCODE: the keys that a control wants for itself
    DLGC_WANTARROWS = 1,
    DLGC_WANTTAB = 2, DLGC_WANTALLKEYS = 4, DLGC_HASSETSEL = 8, DLGC_DEFPUSHBUTTON = 0x10,
    DLGC_UNDEFPUSHBUTTON = 0x20, DLGC_RADIOBUTTON = 0x40, DLGC_WANTCHARS = 0x80, DLGC_STATIC = 0x100,
    DLGC_BUTTON = 0x2000;

// ---- Control messages

inline constexpr uint32_t EM_GETSEL = 176, EM_GETRECT = 178, EM_SETRECT = 179, EM_SETRECTNP = 180,
                          EM_LINESCROLL = 182, EM_SCROLLCARET = 183, EM_GETMODIFY = 184, EM_SETMODIFY = 185,
                          EM_GETLINECOUNT = 186, EM_LINEINDEX = 187, EM_SETHANDLE = 188, EM_GETHANDLE = 189,
                          EM_LINELENGTH = 193, EM_REPLACESEL = 194, EM_GETLINE = 196, EM_CANUNDO = 198,
                          EM_UNDO = 199, EM_FMTLINES = 200, EM_LINEFROMCHAR = 201, EM_SETTABSTOPS = 203,
                          EM_SETPASSWORDCHAR = 204, EM_EMPTYUNDOBUFFER = 205, EM_GETFIRSTVISIBLELINE = 206,
                          EM_SETREADONLY = 207, EM_SETWORDBREAKPROC = 208, EM_GETPASSWORDCHAR = 210,
                          EM_SETMARGINS = 211, EM_GETMARGINS = 212, EM_SETEVENTMASK = 1093;
inline constexpr uint32_t EC_LEFTMARGIN = 1, EC_RIGHTMARGIN = 2, ENM_CHANGE = 1;

inline constexpr uint32_t LB_GETTOPINDEX = 0x18E, LB_FINDSTRING = 0x18F, LB_SETTABSTOPS = 0x192,
                          LB_SETTOPINDEX = 0x197, LB_GETITEMRECT = 0x198, LB_FINDSTRINGEXACT = 0x1A2;

inline constexpr uint32_t CB_LIMITTEXT = 0x141, CB_SETEDITSEL = 0x142, CB_FINDSTRING = 0x14C,
                          CB_SHOWDROPDOWN = 0x14F, CB_FINDSTRINGEXACT = 0x158;

inline constexpr int64_t LB_ERR = -1, LB_ERRSPACE = -2, CB_ERR = -1, CB_ERRSPACE = -2;

inline constexpr uint32_t BM_GETSTATE = 0xF2, BM_SETSTATE = 0xF3, BM_SETSTYLE = 0xF4, BM_CLICK = 0xF5,
                          STM_SETICON = 0x170, STM_GETICON = 0x171, UDM_SETBUDDY = 0x469,
                          UDM_SETRANGE32 = 0x46F, UDM_SETPOS32 = 0x471, DM_GETDEFID = 0x400,
                          DM_SETDEFID = 0x401;

inline constexpr uint32_t LVM_GETITEMCOUNT = 0x1004, LVM_DELETEALLITEMS = 0x1009, LVM_SETCOLUMNWIDTH = 0x101E,
                          LVM_GETHEADER = 0x101F, LVM_SETEXTENDEDLISTVIEWSTYLE = 0x1036,
                          LVM_INSERTITEM = 0x104D, LVM_SORTITEMSEX = 0x1051, LVM_INSERTCOLUMN = 0x1061,
                          LVM_GETITEMTEXT = 0x1073, LVM_SETITEMTEXT = 0x1074, HDM_GETITEM = 0x120B,
                          HDM_SETITEM = 0x120C, HDM_GETITEMRECT = 0x1207;
inline constexpr uint32_t LVS_EX_FULLROWSELECT = 0x20, HDF_SORTUP = 0x400, HDF_SORTDOWN = 0x200;

// ---- Notifications: the high word of WM_COMMAND, or the code of WM_NOTIFY

inline constexpr uint32_t EN_SETFOCUS = 0x100, EN_KILLFOCUS = 0x200, EN_UPDATE = 0x400, EN_MAXTEXT = 0x501,
                          LBN_SETFOCUS = 4, LBN_KILLFOCUS = 5, CBN_DBLCLK = 2, CBN_SETFOCUS = 3,
                          CBN_KILLFOCUS = 4, CBN_DROPDOWN = 7, CBN_CLOSEUP = 8, STN_CLICKED = 0;
inline constexpr int32_t LVN_COLUMNCLICK = -108;

// ---- Styles

inline constexpr uint32_t WS_POPUP = 0x80000000, WS_DISABLED = 0x8000000, WS_CLIPSIBLINGS = 0x4000000,
                          WS_CLIPCHILDREN = 0x2000000, WS_MAXIMIZE = 0x1000000, WS_CAPTION = 0xC00000,
                          WS_DLGFRAME = 0x400000, WS_HSCROLL = 0x100000, WS_SYSMENU = 0x80000,
                          WS_THICKFRAME = 0x40000, WS_GROUP = 0x20000, WS_MINIMIZEBOX = 0x20000,
                          WS_MAXIMIZEBOX = 0x10000, WS_EX_CLIENTEDGE = 0x200, WS_EX_STATICEDGE = 0x20000;

inline constexpr uint32_t CS_DBLCLKS = 8, CS_PARENTDC = 0x80, CS_GLOBALCLASS = 0x4000;

inline constexpr uint32_t ES_LEFT = 0, ES_CENTER = 1, ES_RIGHT = 2, ES_UPPERCASE = 8, ES_LOWERCASE = 0x10,
                          ES_AUTOVSCROLL = 0x40, ES_NOHIDESEL = 0x100, ES_WANTRETURN = 0x1000,
                          ES_NUMBER = 0x2000;

inline constexpr uint32_t LBS_OWNERDRAWFIXED = 0x10, LBS_OWNERDRAWVARIABLE = 0x20, LBS_USETABSTOPS = 0x80,
                          LBS_MULTICOLUMN = 0x200, LBS_NOSEL = 0x4000, CBS_SIMPLE = 1, LVS_REPORT = 1,
                          LVS_SHOWSELALWAYS = 8, SBS_HORZ = 0, SBS_VERT = 1;

inline constexpr uint32_t BS_DEFPUSHBUTTON = 1, BS_CHECKBOX = 2, BS_RADIOBUTTON = 4, BS_3STATE = 5,
                          BS_AUTO3STATE = 6, BS_OWNERDRAW = 11, BS_TYPEMASK = 0xF, BS_LEFTTEXT = 0x20;

inline constexpr uint32_t SS_LEFT = 0, SS_CENTER = 1, SS_RIGHT = 2, SS_ICON = 3, SS_BLACKRECT = 4,
                          SS_GRAYRECT = 5, SS_WHITERECT = 6, SS_BLACKFRAME = 7, SS_GRAYFRAME = 8,
                          SS_WHITEFRAME = 9, SS_TYPEMASK = 0x1F, SS_NOPREFIX = 0x80, SS_NOTIFY = 0x100;

// ---- Windows: showing, placing, relations, data

inline constexpr int32_t SW_SHOWNA = 8;
inline constexpr uint32_t SWP_NOSIZE = 1, SWP_NOMOVE = 2, SWP_NOZORDER = 4, SWP_NOREDRAW = 8,
                          SWP_NOACTIVATE = 0x10, SWP_FRAMECHANGED = 0x20;
inline constexpr uint32_t GW_HWNDFIRST = 0, GW_HWNDNEXT = 2, GW_HWNDPREV = 3, GW_OWNER = 4, GW_CHILD = 5;
inline constexpr uint32_t RDW_INVALIDATE = 1, RDW_ERASE = 4, RDW_UPDATENOW = 0x100, RDW_FRAME = 0x400;
inline constexpr int32_t GWLP_WNDPROC = -4, GWLP_HINSTANCE = -6, GWLP_ID = -12, GWL_STYLE = -16,
                         GWL_EXSTYLE = -20, GCLP_HBRBACKGROUND = -10, GCLP_HICON = -14, GCLP_HICONSM = -34;
inline constexpr int32_t SB_HORZ = 0, SB_VERT = 1, SB_CTL = 2;  // the last: of a scroll bar control

inline constexpr int32_t SM_CXSCREEN = 0, SM_CYSCREEN = 1, SM_CXVSCROLL = 2, SM_CYHSCROLL = 3,
                         SM_CYCAPTION = 4, SM_CXBORDER = 5, SM_CYBORDER = 6, SM_CXICON = 11, SM_CYICON = 12,
                         SM_CXFULLSCREEN = 16, SM_CYFULLSCREEN = 17, SM_CXEDGE = 45, SM_CYEDGE = 46;

// ---- Input

inline constexpr uint32_t VK_LBUTTON = 1, VK_RBUTTON = 2, VK_CANCEL = 3, VK_MBUTTON = 4, VK_BACK = 8,
                          VK_TAB = 9, VK_RETURN = 13, VK_SHIFT = 16, VK_CONTROL = 17, VK_MENU = 18,
                          VK_CAPITAL = 20, VK_ESCAPE = 27, VK_SPACE = 32, VK_PRIOR = 33, VK_NEXT = 34,
                          VK_END = 35, VK_HOME = 36, VK_LEFT = 37, VK_UP = 38, VK_RIGHT = 39, VK_DOWN = 40,
                          VK_INSERT = 45, VK_DELETE = 46, VK_APPS = 93, VK_NUMPAD0 = 96, VK_MULTIPLY = 106,
                          VK_ADD = 107, VK_SUBTRACT = 109, VK_DECIMAL = 110, VK_DIVIDE = 111, VK_F1 = 112,
                          VK_F4 = 115, VK_F10 = 121, VK_F24 = 135, VK_NUMLOCK = 144, VK_PACKET = 231;
inline constexpr uint32_t MK_LBUTTON = 1, MK_RBUTTON = 2, MK_SHIFT = 4, MK_CONTROL = 8, MK_MBUTTON = 0x10;

inline constexpr uint32_t  // low word of WM_HSCROLL and WM_VSCROLL
    SB_LINEUP = 0,
    SB_LINEDOWN = 1, SB_PAGEUP = 2, SB_PAGEDOWN = 3, SB_THUMBPOSITION = 4, SB_THUMBTRACK = 5, SB_TOP = 6,
    SB_BOTTOM = 7, SB_ENDSCROLL = 8;
inline constexpr int32_t  // returns of WM_NCHITTEST
    HTTRANSPARENT = -1,
    HTNOWHERE = 0, HTCLIENT = 1, HTCAPTION = 2, HTSYSMENU = 3, HTMENU = 5, HTHSCROLL = 6, HTVSCROLL = 7,
    HTMINBUTTON = 8, HTMAXBUTTON = 9, HTLEFT = 10, HTRIGHT = 11, HTTOP = 12, HTTOPLEFT = 13, HTTOPRIGHT = 14,
    HTBOTTOM = 15, HTBOTTOMLEFT = 16, HTBOTTOMRIGHT = 17, HTBORDER = 18, HTCLOSE = 20;
inline constexpr uint32_t  // WM_SYSCOMMAND
    SC_SIZE = 0xF000,
    SC_MOVE = 0xF010, SC_MINIMIZE = 0xF020, SC_MAXIMIZE = 0xF030, SC_CLOSE = 0xF060, SC_KEYMENU = 0xF100,
    SC_RESTORE = 0xF120;

inline constexpr uint32_t IDC_ARROW = 32512, IDC_IBEAM = 32513, IDC_WAIT = 32514;
inline constexpr uint32_t IDC_SIZENS = 32645;  // for dragging up and down
inline constexpr uint32_t IDI_HAND = 32513, IDI_QUESTION = 32514, IDI_EXCLAMATION = 32515,
                          IDI_ASTERISK = 32516;

// ---- Menus and owner drawing

inline constexpr uint32_t MF_STRING = 0, MF_ENABLED = 0, MF_UNCHECKED = 0, MF_BYCOMMAND = 0, MF_GRAYED = 1,
                          MF_CHECKED = 8, MF_POPUP = 0x10, MF_MENUBARBREAK = 0x20, MF_OWNERDRAW = 0x100,
                          MF_BYPOSITION = 0x400, MF_SEPARATOR = 0x800, TPM_RIGHTBUTTON = 2, MNC_EXECUTE = 2;
inline constexpr uint32_t ODT_BUTTON = 4, ODA_DRAWENTIRE = 1, ODA_SELECT = 2, ODA_FOCUS = 4, ODS_SELECTED = 1,
                          ODS_GRAYED = 2, ODS_DISABLED = 4, ODS_CHECKED = 8, ODS_FOCUS = 0x10;

// ---- Dialogs and message boxes: answers, which are also the ids of their buttons

inline constexpr int32_t IDOK = 1, IDCANCEL = 2, IDABORT = 3, IDRETRY = 4, IDIGNORE = 5, IDYES = 6, IDNO = 7;

// ---- Clipboard formats

inline constexpr uint32_t CF_TEXT = 1, CF_BITMAP = 2, CF_OEMTEXT = 7, CF_DIB = 8, CF_UNICODETEXT = 13;

}  // namespace platform
