// Menus as records, the menus of a window, accelerators. All of it under the lock. No menu is ever inside
// itself, so that walks through sub-menus end.
#include "platform/desktop/menus/menu.h"

#include "platform/desktop/resource.h"
#include "platform/desktop/test_hooks.h"
#include "platform/desktop/witness.h"
#include "platform/failure_plan.h"
#include "platform/text.h"

namespace platform {

std::u16string MenuEntry::PlainLabel() const {
  const std::u16string_view label = Label();
  std::u16string plain;
  // A "&" gives way to the character after it: "Mi&nimize" becomes "Minimize", and "&&" becomes a
  // single "&". A "&" at the very end stays.
  for (size_t at = 0; at < label.size(); ++at)
    plain += label[at] == u'&' && at + 1 < label.size() ? label[++at] : label[at];
  return plain;
}

char16_t MenuEntry::Mnemonic() const {
  const std::u16string_view label = Label();
  // Stepping over both characters of "&&" keeps a literal "&" from marking what follows: "A&&B&c"
  // gives "C".
  for (size_t at = 0; at + 1 < label.size(); ++at)
    if (label[at] == u'&' && label[++at] != u'&') return towupper(label[at]);
  return 0;
}

// ---- Records

namespace {

constinit HandleTable<Menu> menus{HandleKind::kMenu};
constinit HandleTable<std::vector<Accelerator>> accelerator_tables{HandleKind::kAccelerators};

// Holds a menu and an index, so it serves for insert and erase too. It is valid only under the
// lock and until that menu's entries change. InsertMenuW may set the position to the entry count,
// where -> must not be used.
struct EntryPlace {
  Menu* menu = nullptr;
  size_t position = 0;

  explicit operator bool() const { return menu; }
  MenuEntry* operator->() const { return &menu->entries[position]; }
};

// Finds an entry by its position, or by its command in the menu and all its sub-menus.
EntryPlace FindEntry(Handle handle, uint32_t item, uint32_t flags) {
  Menu* menu = menus.Find(handle);
  if (!menu) return {};
  if (flags & MF_BYPOSITION) return item < menu->entries.size() ? EntryPlace{menu, item} : EntryPlace{};
  for (size_t position = 0; position < menu->entries.size(); ++position) {
    const MenuEntry& entry = menu->entries[position];
    // An entry with a popup never matches by command; the search goes into the popup instead,
    // depth first, and the first match wins. A null popup finds no menu, which ends the descent.
    if (!entry.popup && entry.command == item) return {menu, position};
    if (const EntryPlace inside = FindEntry(entry.popup, item, flags)) return inside;
  }
  return {};
}

bool Holds(const Menu* outer, const Menu* inner) {  // or both are the same
  return outer && (outer == inner || std::ranges::any_of(outer->entries, [=](const MenuEntry& entry) {
                     return Holds(menus.Find(entry.popup), inner);
                   }));
}

// Makes an entry, unless its sub-menu cannot go into that menu.
std::optional<MenuEntry> MakeEntry(const Menu& into, uint32_t flags, uint64_t id, const char16_t* text) {
  MenuEntry entry;
  entry.flags = flags & ~MF_BYPOSITION;
  if (flags & MF_POPUP) {
    entry.popup = AsHandle(id);
    const Menu* popup = menus.Find(entry.popup);
    // Refuses a dead popup and one that would close a circle: if A holds B, A cannot go into B,
    // nor into itself. FindEntry and Holds rely on this to end.
    if (!popup || Holds(popup, &into)) return {};
  } else {
    entry.command = static_cast<uint32_t>(id);
  }
  if (flags & MF_OWNERDRAW) {
    entry.data = reinterpret_cast<uint64_t>(text);
  } else if (text && !entry.IsSeparator()) {
    entry.text = text;
  }
  return entry;
}

// `flags` serves twice: MF_BYPOSITION picks the kind of search, and `bit` within it is the new
// state. Checking an unchecked entry returns 0 and raises the version; checking it again returns
// MF_CHECKED and leaves the version, so an open menu is not laid out anew.
int32_t ChangeFlag(Handle menu, uint32_t item, uint32_t flags, uint32_t bit) {
  DesktopLock lock;
  const EntryPlace entry = FindEntry(menu, item, flags);
  if (!entry) return -1;
  const uint32_t former = entry->flags & bit;
  entry->flags = (entry->flags & ~bit) | (flags & bit);
  entry.menu->version += former != (flags & bit);
  return static_cast<int32_t>(former);
}

}  // namespace

void ResetMenus(std::vector<std::string>& left_open) {
  DestroyOwnWindows();  // their menus go with them
  DesktopLock lock;
  menus.CloseLeftOpen("menu", left_open);
}

std::optional<Menu> CopyOfMenu(Handle handle) {
  DesktopLock lock;
  const Menu* menu = menus.Find(handle);
  return menu ? std::optional(*menu) : std::nullopt;
}

// A change inside a popup raises the version of that popup, not of the menu that holds it.
uint32_t MenuVersion(Handle handle) {
  DesktopLock lock;
  const Menu* menu = menus.Find(handle);
  return menu ? menu->version : 0;
}

Handle CreateMenu() {
  if (Planned(Operation::kCreateMenu).fails) return nullptr;
  DesktopLock lock;
  return menus.Add(std::make_unique<Menu>());
}

Handle CreatePopupMenu() { return CreateMenu(); }

bool DestroyMenu(Handle handle) {
  DesktopLock lock;
  // The record leaves the table but lives on in `menu`, so that its entries can still be walked.
  // Entries without a popup pass null, which finds nothing.
  const std::unique_ptr<Menu> menu = menus.Remove(handle);
  if (!menu) return false;
  for (const MenuEntry& entry : menu->entries) DestroyMenu(entry.popup);
  return true;
}

bool InsertMenuW(Handle handle, uint32_t position, uint32_t flags, uint64_t id, const char16_t* text) {
  if (Planned(Operation::kInsertIntoMenu).fails) return false;
  DesktopLock lock;
  Menu* menu = menus.Find(handle);
  if (!menu) return false;
  EntryPlace place = FindEntry(handle, position, flags);
  // Without a matching entry the new one goes to the end of the menu itself. Otherwise it goes
  // before the match, and a command found in a popup means an insert into that popup.
  if (!place) place = {menu, menu->entries.size()};
  std::optional<MenuEntry> entry = MakeEntry(*place.menu, flags, id, text);
  if (!entry) return false;
  place.menu->entries.insert(place.menu->entries.begin() + place.position, std::move(*entry));
  ++place.menu->version;
  return true;
}

bool AppendMenuW(Handle menu, uint32_t flags, uint64_t id, const char16_t* text) {
  // No entry has position ~0u, so InsertMenuW falls back to the end of the menu.
  return InsertMenuW(menu, ~0u, flags | MF_BYPOSITION, id, text);
}

bool ModifyMenuW(Handle menu, uint32_t item, uint32_t flags, uint64_t id, const char16_t* text) {
  DesktopLock lock;
  const EntryPlace place = FindEntry(menu, item, flags);
  std::optional<MenuEntry> entry = place ? MakeEntry(*place.menu, flags, id, text) : std::nullopt;
  if (!entry) return false;
  // The old popup goes, unless the same handle is set again. `place` stays valid meanwhile, as a
  // popup never holds the menu that it hangs in.
  if (place->popup != entry->popup) DestroyMenu(place->popup);
  place.menu->entries[place.position] = std::move(*entry);
  ++place.menu->version;
  return true;
}

bool DeleteMenu(Handle menu, uint32_t item, uint32_t flags) {
  DesktopLock lock;
  const EntryPlace place = FindEntry(menu, item, flags);
  if (!place) return false;
  DestroyMenu(place->popup);
  place.menu->entries.erase(place.menu->entries.begin() + place.position);
  ++place.menu->version;
  return true;
}

int32_t CheckMenuItem(Handle menu, uint32_t item, uint32_t flags) {
  return ChangeFlag(menu, item, flags, MF_CHECKED);
}
int32_t EnableMenuItem(Handle menu, uint32_t item, uint32_t flags) {
  return ChangeFlag(menu, item, flags, MF_GRAYED);
}

int32_t GetMenuStringW(Handle menu, uint32_t item, char16_t* buffer, int32_t size, uint32_t flags) {
  DesktopLock lock;
  const EntryPlace entry = FindEntry(menu, item, flags);
  const std::u16string_view text = entry ? entry->text : std::u16string_view(u"");
  // Without a buffer the answer is the length of the whole text in UTF-16 units, with the "&"
  // marks and the keys after the tab.
  return static_cast<int32_t>(buffer && size > 0 ? CopyCut(buffer, size, text) : text.size());
}

int32_t GetMenuItemCount(Handle handle) {
  DesktopLock lock;
  const Menu* menu = menus.Find(handle);
  return menu ? static_cast<int32_t>(menu->entries.size()) : -1;
}

Handle GetSubMenu(Handle menu, int32_t position) {
  DesktopLock lock;
  // A negative position turns into a huge one and finds nothing: -1 becomes 4294967295.
  const EntryPlace entry = FindEntry(menu, static_cast<uint32_t>(position), MF_BYPOSITION);
  return entry ? entry->popup : nullptr;
}

// ---- Menus from tables

static Handle BuildMenu(std::span<const MenuItem> items, Language language) {
  const Handle menu = CreateMenu();
  for (const MenuItem& item : items) {
    const Handle popup = item.flags & MF_POPUP ? BuildMenu({item.items, item.count}, language) : nullptr;
    // A popup that could not be built arrives as 0, which MakeEntry refuses, so a failure at any
    // depth undoes the whole menu. A null `menu` fails here as well.
    if (AppendMenuW(menu, item.flags, item.flags & MF_POPUP ? AsNumber(popup) : item.id,
                    item.text.In(language)))
      continue;
    // This popup did not get into the menu, so destroying the menu would miss it. Those added
    // before go with the menu.
    DestroyMenu(popup);
    DestroyMenu(menu);
    return nullptr;
  }
  return menu;
}

Handle LoadMenuW(Handle module, ResourceName name) {
  const auto found = FindMenuTemplate(module, name);
  return found.table.empty() ? nullptr : BuildMenu(found.table, found.language);
}

// ---- The menus of a window

Handle GetSystemMenu(Handle handle, bool revert) {
  static constexpr MenuItem kEntries[] = {
      rows::Command(SC_RESTORE, u"&Restore"),    rows::Command(SC_MOVE, u"&Move"),
      rows::Command(SC_SIZE, u"&Size"),          rows::Command(SC_MINIMIZE, u"Mi&nimize"),
      rows::Command(SC_MAXIMIZE, u"Ma&ximize"),  rows::Separator(),
      rows::Command(SC_CLOSE, u"&Close\tAlt+F4")};
  DesktopLock lock;
  Window* window = FindWindow(handle);
  if (!window || !window->thread) return nullptr;
  if (revert) {
    DestroyMenu(std::exchange(window->system_menu, nullptr));
  } else if (!menus.Find(window->system_menu)) {
    window->system_menu = BuildMenu(kEntries, Language::kEnglish);
  }
  return window->system_menu;
}

bool SetMenu(Handle handle, Handle menu) {
  {
    DesktopLock lock;
    Window* window = FindWindow(handle);
    if (!window || !IsTopLevel(*window) || (menu && !menus.Find(menu))) return false;
    window->menu = menu;
  }
  UpdateFrame(handle);
  return true;
}

Handle GetMenu(Handle handle) {
  DesktopLock lock;
  const Window* window = FindWindow(handle);
  return window ? window->menu : nullptr;
}

bool DrawMenuBar(Handle handle) {
  DesktopLock lock;
  // The witness hears of the call even when it then fails for want of a window.
  if (witness) witness->SeeMenuBarDrawn();
  Window* window = FindWindow(handle);
  if (!window || !window->thread) return false;
  InvalidateFrame(*window);
  window->thread->doorbell.Ring();
  return true;
}

// ---- Accelerators

// Returns the handle of a table of accelerators. Nobody frees one, so equal tables share a handle.
Handle LoadAcceleratorsW(Handle module, ResourceName name) {
  // The vector is never destroyed, so no destructor runs at exit. Its contents are touched only
  // under the lock.
  static auto& loaded = *new std::vector<Handle>;
  const std::span<const Accelerator> table = FindAccelerators(module, name);
  if (table.empty()) return nullptr;
  DesktopLock lock;
  // Tables are equal only with the same rows in the same order. No accelerator table is ever
  // removed, so Find cannot return null for a handle kept here.
  for (Handle handle : loaded)
    if (std::ranges::equal(*accelerator_tables.Find(handle), table)) return handle;
  const Handle handle =
      accelerator_tables.Add(std::make_unique<std::vector<Accelerator>>(table.begin(), table.end()));
  if (handle) loaded.push_back(handle);
  return handle;
}

bool TranslateAcceleratorW(Handle window, Handle accelerators, const Message& message) {
  if ((message.message != WM_KEYDOWN && message.message != WM_SYSKEYDOWN) || !IsWindow(window)) return false;
  const int modifiers = (GetKeyState(VK_SHIFT) < 0 ? Accelerator::kShift : 0) |
                        (GetKeyState(VK_CONTROL) < 0 ? Accelerator::kControl : 0) |
                        (GetKeyState(VK_MENU) < 0 ? Accelerator::kAlt : 0);
  uint32_t command;
  {
    DesktopLock lock;
    const std::vector<Accelerator>* table = accelerator_tables.Find(accelerators);
    if (!table) return false;
    // The modifiers must match exactly: a row for Ctrl+S does not fire for Ctrl+Shift+S.
    const auto found = std::ranges::find_if(*table, [&](const Accelerator& row) {
      return row.key == message.wparam && row.modifiers == modifiers;
    });
    if (found == table->end()) return false;
    command = found->command;
    // A disabled entry still uses up the key: the result is true, but no command is sent. A
    // command that the window's menu lacks is sent all the same.
    if (const EntryPlace entry = FindEntry(GetMenu(window), command, MF_BYCOMMAND);
        entry && !entry->IsEnabled())
      return true;
  }
  // The lock taken above is released by now and `command` is a copy, because the window procedure
  // may run any code, even calls that change menus. The 1 in the high word tells an accelerator
  // from a menu choice.
  SendMessageW(window, WM_COMMAND, MakeLong(command, 1), 0);
  return true;
}

}  // namespace platform
