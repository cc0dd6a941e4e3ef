/*
 * Opens a context menu whose item identifiers are themselves window messages, so a choice can be
 * sent straight back to the edit. OpenEditMenu grays the items that the edit's abilities rule out;
 * the choice then arrives as a WM_COMMAND, and ObeyEditMenu turns that into the message.
 */
#include "platform/desktop/controls/edit_menu.h"

#include <atomic>

namespace platform {

static std::atomic<Handle (*)()> make_menu{nullptr};

void SetEditMenu(Handle (*make)()) { make_menu = make; }

void OpenEditMenu(Handle edit, Point place, EditAbilities abilities) {
  const auto make = make_menu.load();
  const Handle menu = make ? make() : nullptr;
  const Handle commands = GetSubMenu(menu, 0);
  const auto offer = [&](uint32_t command, bool is_possible) {
    EnableMenuItem(commands, command, is_possible ? MF_ENABLED : MF_GRAYED);
  };
  offer(WM_CUT, abilities.can_copy && abilities.can_change);
  offer(WM_COPY, abilities.can_copy);
  offer(WM_PASTE, abilities.can_change && IsClipboardFormatAvailable(CF_UNICODETEXT));
  offer(WM_CLEAR, abilities.can_change && abilities.has_selection);
  // WM_CONTEXTMENU carries -1, -1 when it comes from the keyboard.
  if (const bool by_keyboard = place == Point{-1, -1}; by_keyboard) {
    Rect client;
    GetClientRect(edit, client);
    place = {client.right / 2, client.bottom / 2};
    ClientToScreen(edit, place);
  }
  TrackPopupMenu(commands, TPM_RIGHTBUTTON, place.x, place.y, 0, edit, nullptr);
  DestroyMenu(menu);
}

void ObeyEditMenu(Handle edit, uint64_t wparam) {
  const uint32_t command = LowWord(wparam);
  if (command == EM_SETSEL) SendMessageW(edit, EM_SETSEL, 0, -1);
  // The four messages from WM_CUT to WM_CLEAR are consecutive numbers; other identifiers are
  // ignored.
  if (command >= WM_CUT && command <= WM_CLEAR) SendMessageW(edit, command, 0, 0);
}

}  // namespace platform
