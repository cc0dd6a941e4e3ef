// Menu items: making and finding them, binding them to actions and fathers, and their keys.
#include <algorithm>
#include <string>
#include <vector>

#include "environment/windows/window_state.h"
#include "foundation/errors/messages.h"
#include "foundation/instances/instance_table.h"
#include "foundation/memory/live_records.h"
#include "foundation/text/fixed_text.h"
#include "modules/menus/menu_item.h"
#include "platform/desktop/desktop.h"
#include "resources/messages.h"
#include "zqkrnl/env.h"
#include "zqkrnl/err.h"
#include "zqkrnl/fldsql.h"
#include "zqkrnl/mem.h"
#include "zqkrnl/tasks.h"
#include "zqkrnl/wutwindow.h"

using namespace menus;

namespace {

constexpr uint32_t kUnknownItem = MenuPlace(0), kNotFreed = MenuPlace(1), kNotAttached = MenuPlace(2),
                   kNotUnattached = MenuPlace(3), kUnknownEvent = MenuPlace(4);

// In test mode these two keys belong to the test tools.
constexpr uint32_t kFirstTestKey = 0x9700, kSecondTestKey = 0x9800;
constexpr uint64_t kFromAccelerator = 0x10000;

InstanceTable<Menus> menus_of_instances;

KeyText<kMostMenuName> KeyOf(const char16_t* name) {
  KeyText<kMostMenuName> key;
  key.Set(name);
  return key;
}

_MenuItemS* FindNamed(const char16_t* name) { return name && *name ? MenuFindItemH(name) : nullptr; }

bool IsKnown(const _MenuItemS* item) {
  if (!CurrentMenus() || !IsLive(item, sizeof *item)) return false;
  const _MenuItemS* known = CurrentMenus()->items.Find(KeyOf(item->name).text);
  while (known && known != item) known = known->shadowed;
  return known;
}

// What a caller says of an item, but for its name and kind.
struct Description {
  uint32_t flags;
  const char16_t *father, *action;
  uint32_t position;
  const char16_t* text;
  uint32_t key;
};

void Describe(_MenuItemS& item, const Description& description) {
  item.flags = description.flags;
  item.position = description.position;
  item.key = description.key;
  CopyCut(item.father_name, KeyOf(description.father).text);
  CopyCut(item.action_name, KeyOf(description.action).text);
  if (item.kind == kMenuOwnerDrawn) {
    item.data = description.text;
  } else if (description.text != item.text) {
    CopyCut(item.text, NameOf(description.text, kMostMenuText));
  }
}

void Unbind(_MenuItemS& item) {
  if (_ActionS* action = std::exchange(item.action, nullptr))
    Expect(ActUnattachTriggerF(action, &item), kNotUnattached);
  item.withdrawn = false;
}

void Bind(_MenuItemS& item, _ActionS* action) {
  if (Expect(ActAttachTriggerF(action, MenuProcessActionNotifV, &item), kNotAttached)) item.action = action;
}

// Puts an item under its father. Returns false without a father, which nobody below the item can be.
bool Hang(_MenuItemS& item) {
  _MenuItemS* father = FindNamed(item.father_name);
  if (!father) return false;
  for (const _MenuItemS* above = father; above; above = above->father) {
    if (above == &item) return false;
  }
  item.father = father;
  ListInsItemV(&father->children, &item);
  return true;
}

void Unhang(_MenuItemS& item) {
  if (_MenuItemS* father = std::exchange(item.father, nullptr)) ListRemoveItemV(&father->children, &item);
}

// Takes an item out of both trees, and off its action.
void Isolate(_MenuItemS& item) {
  RemoveEntry(item);
  ForgetMenu(item);
  Unbind(item);
  Unhang(item);
  while (_MenuItemS* child = FirstOf(item.children)) Unhang(*child);
}

void Destroy(_MenuItemS& item) {
  Isolate(item);
  ListRemoveItemV(&item.module->menu_items, &item);
  Expect(CurrentMenus()->items.Unlink(&item).result, kUnknownItem);
  Expect(MemFreeF(&item), kNotFreed);
}

void DeleteTree(_MenuItemS& item) {
  for (_MenuItemS* child = FirstOf(item.children); child;)
    DeleteTree(*std::exchange(child, child->next_brother));
  if (item.made_at_run_time) return Destroy(item);
  RemoveEntry(item);
  item.alive = false;
}

uint32_t PositionBehindChildren(const _MenuItemS* father) {
  const auto* last = father ? static_cast<const _MenuItemS*>(father->children.tail) : nullptr;
  return last ? std::max(last->position, last->position + 1) : 1;
}

ResultCode Revive(_MenuItemS& item, _ModuleS* module, uint32_t kind, const Description& description) {
  if (item.alive) return kAlreadyExists;
  if (item.kind != kind) return kBadParameter;
  if (!ModIsHndValidB(module)) return kBadHandle;
  Isolate(item);
  Describe(item, description);
  item.alive = true;
  if (item.module == module) return kSuccess;
  ListRemoveItemV(&item.module->menu_items, &item);
  ListInsItemV(&module->menu_items, &item);
  item.module = module;
  return kSuccess;
}

bool IsTestKey(uint32_t key) {
  if (key != kFirstTestKey && key != kSecondTestKey) return false;
  uint32_t test_mode = 0;
  EnvGetEntryValF(nullptr, kEnvTestMode, &test_mode);
  return test_mode != 0;
}

}  // namespace

Menus* menus::CurrentMenus() { return menus_of_instances.Current(); }

ResultCode MenuDefInitTaskF(uint32_t instance) {
  const ResultCode result = menus_of_instances.Make(instance);
  return result ? result : StartChainMenu(instance);
}

void MenuDefCleanUpTaskV(uint32_t) { EndChainMenu(); }

void MenuInitModItemListV(_ListHeaderS* list) {
  ListInitHeaderV(list, offsetof(_MenuItemS, next_in_module), offsetof(_MenuItemS, previous_in_module),
                  nullptr);
}

bool MenuCmpMItemPosf(const void* a, const void* b) {
  return static_cast<const _MenuItemS*>(a)->position < static_cast<const _MenuItemS*>(b)->position;
}

// ---- Making and deleting

ResultCode MenuCreateItemF(_ModuleS* module, const char16_t* name, uint32_t kind, uint32_t flags,
                           const char16_t* father, const char16_t* action, uint32_t position,
                           const char16_t* text, uint32_t key, bool made_at_run_time, bool alive) {
  Menus* menus = CurrentMenus();
  if (!menus || !ModIsHndValidB(module)) return kBadHandle;
  const KeyText own_name = KeyOf(name);
  if (menus->items.Find(own_name.text, module)) return kAlreadyExists;

  void* block = MemAllocP(sizeof(_MenuItemS));
  if (!block) return kOutOfMemory;
  auto* item = new (block) _MenuItemS{};
  CopyCut(item->name, own_name.text);
  item->kind = kind;
  item->module = module;
  item->made_at_run_time = made_at_run_time;
  item->alive = alive;
  Describe(*item, {flags, father, action, position, text, key});
  ListInitHeaderV(&item->children, offsetof(_MenuItemS, next_brother), offsetof(_MenuItemS, previous_brother),
                  MenuCmpMItemPosf);
  ListInitHeaderV(&item->entries, offsetof(_MenuItemS, next_entry), offsetof(_MenuItemS, previous_entry),
                  nullptr);

  if (const ResultCode result = menus->items.Link(item).result) {
    Expect(MemFreeF(item), kNotFreed);
    return result;
  }
  ListInsItemV(&module->menu_items, item);
  return kSuccess;
}

void MenuDestroyItemV(_MenuItemS* item) {
  if (!IsKnown(item)) return ReportAndBreak(kBadHandle, kUnknownItem);
  Destroy(*item);
}

ResultCode MenuAddItemF(_ModuleS* module, const char16_t* name, uint32_t kind, uint32_t flags,
                        const char16_t* father, _ActionS* action, uint32_t position, const char16_t* text,
                        uint32_t key) {
  if (!name || !ActIsHndValidB(action)) return kBadParameter;
  if (position == kMenuLastPosition) position = PositionBehindChildren(FindNamed(father));
  const char16_t* action_name = ActGetNamePsz(action);
  _MenuItemS* known = MenuFindItemH(name);
  const ResultCode result =
      known
          ? Revive(*known, module, kind, {flags, father, action_name, position, text, key})
          : MenuCreateItemF(module, name, kind, flags, father, action_name, position, text, key, true, true);
  if (result != kSuccess || !CurrentMenus()->realized) return result;

  _MenuItemS& item = *MenuFindItemH(name);
  Hang(item);
  Bind(item, action);
  if (CurrentMenus()->bar) ShowEntry(item);
  return kSuccess;
}

ResultCode MenuDelItemF(const char16_t* name) {
  _MenuItemS* item = name ? MenuFindItemH(name) : nullptr;
  if (!item || !item->alive) return kNotFound;
  DeleteTree(*item);
  return kSuccess;
}

// ---- Finding

_MenuItemS* MenuFindItemH(const char16_t* name) {
  Menus* menus = CurrentMenus();
  if (!menus) return nullptr;
  return name ? menus->items.Find(KeyOf(name).text) : menus->items.First();
}

_MenuItemS* MenuFindModItemH(_ModuleS* module, const char16_t* name) {
  if (!CurrentMenus() || !ModIsHndValidB(module)) return nullptr;
  return name ? CurrentMenus()->items.Find(KeyOf(name).text, module) : FirstOf(module->menu_items);
}

const char16_t* MenuGetItemTxtPsz(const char16_t* name) {
  const _MenuItemS* item = MenuFindItemH(name);
  return item && item->kind != kMenuOwnerDrawn ? item->text : nullptr;
}

_ActionS* MenuFindActionByMenuHndH(MenuHandle popup) {
  if (!popup) return nullptr;
  const _MenuItemS* item = FindBoundItem([popup](const _MenuItemS& bound) { return bound.menu == popup; });
  return item ? item->action : nullptr;
}

_ActionS* MenuFindActionByAccKeyH(uint32_t key) {
  if (key == 0) return nullptr;
  const _MenuItemS* item = FindBoundItem([key](const _MenuItemS& bound) { return bound.key == key; });
  return item ? item->action : nullptr;
}

// ---- Realizing

ResultCode MenuRealizeF() {
  Menus* menus = CurrentMenus();
  if (!menus) return kBadHandle;
  if (std::exchange(menus->realized, true)) return kAlreadyOpened;

  // Complaints are shown last: while a message is up, anything can happen to the items.
  struct Complaint {
    uint32_t message;
    std::u16string first, second;
  };
  std::vector<Complaint> complaints;
  std::vector<_MenuItemS*> children;
  for (_MenuItemS* item = menus->items.First(); item; item = item->next) {
    if (!item->alive) continue;
    if (item->father_name[0]) children.push_back(item);
    if (_ActionS* action = ActFindActionH(0, item->action_name)) {
      Bind(*item, action);
    } else {
      complaints.push_back({kMessageNoAction, item->name, item->action_name});
    }
  }
  // In this order each item goes to the end of its father's list.
  std::ranges::stable_sort(children, MenuCmpMItemPosf);
  for (_MenuItemS* item : children) {
    if (!Hang(*item)) complaints.push_back({kMessageNoFather, item->father_name, item->name});
  }
  for (const auto& [message, first, second] : complaints)
    ShowMessage(message, {first.c_str(), second.c_str()});
  return kSuccess;
}

ResultCode MenuUnrealizeF() {
  Menus* menus = CurrentMenus();
  if (!menus || !std::exchange(menus->realized, false)) return kNotOpened;
  for (_MenuItemS* effective = menus->items.First(); effective; effective = effective->next) {
    // An item that was realized may have been overridden since.
    for (_MenuItemS* item = effective; item; item = item->shadowed) {
      Unhang(*item);
      Unbind(*item);
    }
  }
  return kSuccess;
}

// ---- Events and keys

void MenuProcessActionNotifV(uint32_t event, _ActionS*, void* context) {
  auto* item = static_cast<_MenuItemS*>(context);
  if (!IsKnown(item)) return ReportAndBreak(kBadHandle, kUnknownItem);
  switch (event) {
    case kActEventDeleted:
      return Destroy(*item);
    case kActEventWithdrawn:
      item->withdrawn = true;
      return RemoveEntry(*item);
    case kActEventStateChanged:
      return FollowAction(*item);
    default:
      return ReportAndBreak(kBadParameter, kUnknownEvent);
  }
}

ResultCode MenuProcessAccKeyF(uint32_t key, bool send) {
  const _ActionS* action = MenuFindActionByAccKeyH(key);
  if (!action || IsTestKey(key)) return kNotFound;
  const uint64_t command = (ActGetIdU(action) & 0xFFFF) | kFromAccelerator;
  // The actions are brought up to date: another window may have got the focus since a menu has shown what is
  // possible.
  if (MainWindow()) platform::SendMessageW(MainWindow(), PRGM_INFOCHANGED, 0, 0);
  if (!ActIsEnableB(action)) {
    WutBeepV();
  } else if (MainWindow() && send) {
    platform::SendMessageW(MainWindow(), WM_COMMAND, command, 0);
  } else if (MainWindow()) {
    platform::PostMessageW(MainWindow(), WM_COMMAND, command, 0);
  }
  return kSuccess;
}
