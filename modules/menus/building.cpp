// Menus of the desktop, built from the realized items and kept in step with their actions.
#include <string>

#include "environment/windows/window_state.h"
#include "foundation/errors/messages.h"
#include "modules/menus/menu_item.h"
#include "platform/desktop/desktop.h"
#include "resources/messages.h"
#include "zqkrnl/err.h"
#include "zqkrnl/prgaction.h"

using namespace menus;
using namespace platform;

namespace {

constexpr uint32_t kNotBroughtBack = MenuPlace(10);

bool IsShown(const _MenuItemS& item) { return item.alive && !item.withdrawn && ActIsAliveB(item.action); }

uint32_t PlaceOfEntry(const _MenuItemS& item) {
  if (!item.next_entry) return item.holder->entries.count - 1;
  uint32_t place = 0;
  for (const _MenuItemS* before = item.previous_entry; before; before = before->previous_entry) ++place;
  return place;
}

void RedrawIfBar(const _MenuItemS& holder) {
  if (holder.menu == CurrentMenus()->bar && MainWindow()) DrawMenuBar(MainWindow());
}

// Returns whether an entry can be chosen. The kernel's own menus hold what rights and macro-commands leave in
// them, which may be nothing. Others may be filled as they open, like the one of the programs.
bool IsUsable(const _MenuItemS& item, MenuHandle popup) {
  const bool is_vain = popup && ActGetIdU(item.action) < kActChainMenu && GetMenuItemCount(popup) == 0;
  return ActIsEnableB(item.action) && !is_vain;
}

uint32_t FlagsOf(const _MenuItemS& item, MenuHandle popup) {
  uint32_t flags = MF_BYPOSITION;
  if (item.kind == kMenuPopup) flags |= MF_POPUP;
  if (item.kind == kMenuSeparator) flags |= MF_SEPARATOR;
  if (item.kind == kMenuOwnerDrawn) flags |= MF_OWNERDRAW;
  if (item.flags & kMenuNewColumn) flags |= MF_MENUBARBREAK;
  if (item.kind != kMenuPopup && ActIsCheckMarkB(item.action)) flags |= MF_CHECKED;
  if (!IsUsable(item, popup)) flags |= MF_GRAYED;
  return flags;
}

void ShowState(const _MenuItemS& item) {
  if (!item.holder) return;
  const MenuHandle menu = item.holder->menu;
  const uint32_t place = PlaceOfEntry(item);
  if (item.kind != kMenuPopup)
    CheckMenuItem(menu, place, MF_BYPOSITION | (ActIsCheckMarkB(item.action) ? MF_CHECKED : MF_UNCHECKED));
  EnableMenuItem(menu, place, MF_BYPOSITION | (IsUsable(item, item.menu) ? MF_ENABLED : MF_GRAYED));
  RedrawIfBar(*item.holder);
}

std::u16string LabelOf(const _MenuItemS& item) {
  std::u16string label = item.text;
  for (size_t at = 0; (at = label.find(u"\\a", at)) != label.npos;) label.replace(at, 2, 1, u'\t');
  return label;
}

// Inserts an item into a menu of the desktop. `popup` is the menu of its children, or null, and is destroyed
// after a failure.
bool InsertInto(MenuHandle menu, uint32_t place, const _MenuItemS& item, MenuHandle popup) {
  const std::u16string label = LabelOf(item);
  const uint64_t command = popup ? reinterpret_cast<uintptr_t>(popup) : ActGetIdU(item.action);
  const char16_t* text = item.kind == kMenuOwnerDrawn ? item.data : label.c_str();
  if (InsertMenuW(menu, place, FlagsOf(item, popup), command, text)) return true;
  if (popup) DestroyMenu(popup);
  ShowMessage(kMessageMenuNotInserted, {label.c_str(), static_cast<uint32_t>(command)});
  return false;
}

// Fills and returns `menu`, of which the items know nothing. Returns null after a failure.
MenuHandle FillTransient(MenuHandle menu, const _MenuItemS& item) {
  if (!menu) return nullptr;
  uint32_t place = 0;
  for (const _MenuItemS* child = FirstOf(item.children); child; child = child->next_brother) {
    if (!IsShown(*child)) continue;
    const bool is_popup = child->kind == kMenuPopup;
    const MenuHandle popup = is_popup ? FillTransient(CreateMenu(), *child) : nullptr;
    if ((is_popup && !popup) || !InsertInto(menu, place++, *child, popup)) {
      DestroyMenu(menu);
      return nullptr;
    }
  }
  return menu;
}

MenuHandle Build(_MenuItemS& item);

// Puts an item into its father's menu, after the nearest earlier brother that stands there.
bool InsertEntry(_MenuItemS& item) {
  RemoveEntry(item);  // it may still stand under a father that was overridden
  _MenuItemS& father = *item.father;
  const bool is_popup = item.kind == kMenuPopup;
  if (is_popup && !Build(item)) return false;

  _MenuItemS* before = item.previous_brother;
  while (before && before->holder != &father) before = before->previous_brother;
  if (!InsertInto(father.menu, before ? PlaceOfEntry(*before) + 1 : 0, item,
                  is_popup ? item.menu : nullptr)) {
    ForgetMenu(item);
    return false;
  }
  ListInsItemAfterPosV(&father.entries, before, &item);
  item.holder = &father;
  ShowState(father);
  return true;
}

MenuHandle Build(_MenuItemS& item) {
  ForgetMenu(item);
  item.menu = CreateMenu();
  for (_MenuItemS* child = FirstOf(item.children); child && item.menu; child = child->next_brother) {
    if (!IsShown(*child) || InsertEntry(*child)) continue;
    DestroyMenu(item.menu);
    ForgetMenu(item);
  }
  return item.menu;
}

void ForgetEntry(_MenuItemS& item) {
  ListRemoveItemV(&std::exchange(item.holder, nullptr)->entries, &item);
  ForgetMenu(item);
}

_MenuItemS* RootNamed(const char16_t* name) {
  _MenuItemS* item = MenuFindItemH(name);
  return item && CurrentMenus()->realized && IsShown(*item) ? item : nullptr;
}

}  // namespace

void menus::ForgetMenu(_MenuItemS& item) {
  while (_MenuItemS* entry = FirstOf(item.entries)) ForgetEntry(*entry);
  item.menu = nullptr;
}

void menus::ShowEntry(_MenuItemS& item) {
  if (IsShown(item) && item.father && item.father->menu && InsertEntry(item)) RedrawIfBar(*item.holder);
}

void menus::RemoveEntry(_MenuItemS& item) {
  const _MenuItemS* holder = item.holder;
  if (!holder) return;
  DeleteMenu(holder->menu, PlaceOfEntry(item), MF_BYPOSITION);
  ForgetEntry(item);
  ShowState(*holder);
  RedrawIfBar(*holder);
}

void menus::FollowAction(_MenuItemS& item) {
  const bool visible = ActIsVisibleB(item.action);
  if (!item.holder) {
    // Only an item whose father has a menu can come back into it. The root of a tree has no such father.
    const bool has_place = item.father && item.father->holder && item.father->menu;
    if (visible && has_place && IsShown(item) && !InsertEntry(item))
      ReportAndBreak(kOutOfMemory, kNotBroughtBack);
    return;
  }
  visible ? ShowState(item) : RemoveEntry(item);
}

MenuHandle MenuBuildMenuH(const char16_t* name) {
  _MenuItemS* root = RootNamed(name);
  return root ? Build(*root) : nullptr;
}

MenuHandle MenuBuildPopupMenuH(const char16_t* name) {
  const _MenuItemS* root = RootNamed(name);
  return root ? FillTransient(CreatePopupMenu(), *root) : nullptr;
}

ResultCode MenuCreateBarMenuF(const char16_t* name) {
  Menus* menus = CurrentMenus();
  if (!menus || !menus->realized) return kNotOpened;
  menus->bar = MenuBuildMenuH(name);
  return menus->bar ? kSuccess : kNotFound;
}

MenuHandle MenuGetBarMenuH() { return CurrentMenus() ? CurrentMenus()->bar : nullptr; }
