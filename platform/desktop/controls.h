// Records that controls and their parents hand each other in messages.
//
// Classes: "EDIT", "RICHEDIT", "BUTTON", "STATIC", "LISTBOX", "COMBOBOX", "SCROLLBAR", "msctls_updown32",
// "msctls_statusbar32", "SysListView32", "SysHeader32".
#pragma once

#include "platform/desktop/desktop.h"

namespace platform {

struct DrawItem {  // lparam of WM_DRAWITEM
  uint32_t type, control_id, item, action, state;
  Handle window;  // for an item of a menu: the menu
  Handle context;
  Rect rectangle;
  uint64_t data;
};

using MeasureItem = _MeasureItemS;  // lparam of WM_MEASUREITEM

struct NotifyHeader {  // lparam of WM_NOTIFY begins with it
  Handle window;
  uint64_t id;
  int32_t code;
};

struct ListViewNotice {
  NotifyHeader header;
  int32_t item, column;
};

struct ListViewColumn {  // lparam of LVM_INSERTCOLUMN
  int32_t width;
  const char16_t* title;
};

struct ListViewItem {  // lparam of LVM_INSERTITEM, LVM_GETITEMTEXT and LVM_SETITEMTEXT
  int32_t item, column;
  char16_t* text;
  int32_t size;  // the buffer's, when a text is read
};

struct HeaderItem {  // lparam of HDM_GETITEM and HDM_SETITEM
  uint32_t format;   // HDF_SORTUP, HDF_SORTDOWN
};

// wparam of LVM_SORTITEMSEX is the context, lparam the comparison of two row numbers as of before the sort.
using ListViewCompare = int32_t (*)(int64_t first, int64_t second, int64_t context);

}  // namespace platform
