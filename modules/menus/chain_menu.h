// The menu of the programs that the user can go to.
#pragma once

#include <algorithm>
#include <list>
#include <optional>
#include <string>

#include "zqkrnl/menu.h"

struct _ChainMenuItemS {
  std::u16string label, program, security_id;
  uint32_t access_category;
  bool inactive;
  _ActionS* action = nullptr;
  char16_t mnemonic = 0;  // known once it has been drawn
};

namespace menus {

// A program that begins with this is another chain menu.
inline constexpr char16_t kLeadsToMenu = u'~';

// What the entries are measured and drawn with.
struct ChainLook {
  void *menu_picture, *program_picture, *font;
  int32_t picture_width, picture_height;
  int32_t item_height, average_width, half_leading;
};

struct ChainMenu {
  template <class Wanted>
  _ChainMenuItemS* Find(Wanted wanted) {
    const auto found = std::ranges::find_if(entries, wanted);
    return found == entries.end() ? nullptr : &*found;
  }

  std::list<_ChainMenuItemS> entries;
  uint32_t language = 0;
  std::optional<ChainLook> look;  // made when first needed: most instances never load a font for it
};
ChainMenu* CurrentChainMenu();  // null without a data instance

// Returns the entry at an address; null when none lies there, or no longer.
_ChainMenuItemS* LiveChainEntry(const void* address);

}  // namespace menus
