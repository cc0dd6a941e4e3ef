// What of the desktop is not built yet: each answers as without any window. Whoever builds one deletes it
// here.
#include "platform/desktop/window.h"

namespace platform {

// Answers every menu and accelerator call at once with its failure value, ignoring the arguments
// and keeping no state. Callers that test the results go on as if there were no menu.
Handle CreateMenu() { return nullptr; }
Handle CreatePopupMenu() { return nullptr; }
bool DestroyMenu(Handle) { return false; }
bool InsertMenuW(Handle, uint32_t, uint32_t, uint64_t, const char16_t*) { return false; }
bool AppendMenuW(Handle, uint32_t, uint64_t, const char16_t*) { return false; }
bool ModifyMenuW(Handle, uint32_t, uint32_t, uint64_t, const char16_t*) { return false; }
bool DeleteMenu(Handle, uint32_t, uint32_t) { return false; }
// Here 0 would be a valid set of former flags, so failure has to be -1.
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
// False tells a message loop that the key was not used, so it goes on to translate and dispatch
// it.
bool TranslateAcceleratorW(Handle, Handle, const Message&) { return false; }
Handle LoadMenuW(Handle, ResourceName) { return nullptr; }
Handle LoadAcceleratorsW(Handle, ResourceName) { return nullptr; }

// These three return nothing, so a caller cannot tell that nothing was drawn or opened.
void DrawMenuBarInto(Handle, Handle, const Rect&) {}
void OpenMenuBar(Handle, char16_t) {}
void OpenMenuAt(Handle, int32_t, Point) {}

}  // namespace platform
