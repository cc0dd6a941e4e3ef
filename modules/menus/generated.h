// What the entries that the kernel makes at run time share: each is an action and an item of the private
// module, both named "$" and the action's id.
#pragma once

#include <string>

#include "modules/menus/menu_item.h"

namespace menus {

// Internal errors: those of macro-commands from 0, of the chain menu from 10.
constexpr uint32_t GeneratedPlace(uint16_t number) { return Place(Module::MENUGEN, number); }

inline std::u16string GeneratedName(uint32_t id) { return u'$' + std::u16string(NumberText(id).text); }

// Returns the name of an item that is bound to the action, which may be null. Empty when there is none.
inline std::u16string NameOfItemOf(const _ActionS* action) {
  const _MenuItemS* item =
      FindBoundItem([action](const _MenuItemS& bound) { return bound.action == action; });
  return item ? item->name : u"";
}

}  // namespace menus
