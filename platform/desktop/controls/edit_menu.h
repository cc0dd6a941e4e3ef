// The context menu that all edits open. Its commands are messages for the edit.
#pragma once

#include "platform/desktop/desktop.h"

namespace platform {

#pragma GCC visibility push(hidden)

// Sets the function that makes the menu, in the user's language. Without one there is no menu.
void SetEditMenu(Handle (*make)());

struct EditAbilities {
  bool can_change, can_copy, has_selection;
};
void OpenEditMenu(Handle edit, Point place, EditAbilities abilities);  // place: that of WM_CONTEXTMENU
void ObeyEditMenu(Handle edit, uint64_t wparam);  // wparam: that of the WM_COMMAND that follows

#pragma GCC visibility pop

}  // namespace platform
