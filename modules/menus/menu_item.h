// The record of a menu item, and what the sources of menus share.
//
// An item stands in two trees. Realizing makes that of fathers and children, and unrealizing undoes it.
// Building makes that of holders and entries, which mirrors the menus of the desktop entry for entry and
// lasts as long as they do. Places in a menu come from the second alone, so that no change can meet another
// entry than its own.
#pragma once

#include "modules/override_index.h"
#include "zqkrnl/act.h"
#include "zqkrnl/menu.h"

inline constexpr uint32_t kMostMenuName = 16, kMostMenuText = 40;

struct _MenuItemS {
  uint32_t position, kind, key, flags;
  char16_t name[kMostMenuName + 1], action_name[kMostMenuName + 1], father_name[kMostMenuName + 1];
  char16_t text[kMostMenuText + 1];
  const char16_t* data;  // of an owner-drawn item: the caller's pointer, which need be no text
  bool made_at_run_time, alive;
  _ModuleS* module;
  _MenuItemS *next, *previous, *shadowed;
  _MenuItemS *next_in_module, *previous_in_module;

  // These are set while the item is realized. An item with an action has a trigger on it.
  _ActionS* action;
  bool withdrawn;  // with its action; only binding it anew brings it back
  _MenuItemS *father, *next_brother, *previous_brother;
  _ListHeaderS children;  // by position

  // These are set while its menu is built.
  MenuHandle menu;       // the menu of its children
  _ListHeaderS entries;  // the entries of that menu
  _MenuItemS* holder;    // the item in whose menu it stands
  _MenuItemS *next_entry, *previous_entry;
};

namespace menus {

// Internal errors: those of items from 0, of building from 10, of loading from 20.
constexpr uint32_t MenuPlace(uint16_t number) { return Place(Module::MENUDEF, number); }

struct Menus {
  OverrideIndex<_MenuItemS, IndexOrder::kNewestFirst> items;
  bool realized = false;
  MenuHandle bar = nullptr;
};
Menus* CurrentMenus();  // null without a data instance

inline _MenuItemS* FirstOf(const _ListHeaderS& list) { return static_cast<_MenuItemS*>(list.head); }

// Finds the newest effective item that has an action and is `wanted`.
template <class Wanted>
_MenuItemS* FindBoundItem(Wanted wanted) {
  _MenuItemS* item = MenuFindItemH(nullptr);
  while (item && !(item->action && wanted(*item))) item = item->next;
  return item;
}

// ---- Menus of the desktop

// Puts an item that is shown into its father's menu, if he has one.
void ShowEntry(_MenuItemS& item);
void RemoveEntry(_MenuItemS& item);  // and its own menu
// Parts an item from its menu. That stays on the desktop as it is, but follows no action any more.
void ForgetMenu(_MenuItemS& item);
void FollowAction(_MenuItemS& item);

// ---- The chain menu's share of the data instance

ResultCode StartChainMenu(uint32_t instance);
void EndChainMenu();

}  // namespace menus
