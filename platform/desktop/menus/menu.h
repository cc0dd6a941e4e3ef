// What the files of the menus share: the records (menu.cpp), how a bar or popup is laid out and drawn
// (menu_view.cpp). Open menus: menu_tracking.cpp.
#pragma once

#include <optional>

#include "platform/desktop/windows/window.h"

namespace platform {

#pragma GCC visibility push(hidden)

struct MenuEntry {
  uint32_t flags = 0, command = 0;
  Handle popup = nullptr;
  std::u16string text;
  uint64_t data = 0;  // what an owner-drawn entry carries

  bool IsSeparator() const { return flags & MF_SEPARATOR; }
  bool IsEnabled() const { return !(flags & (MF_GRAYED | MF_SEPARATOR)); }
  std::u16string_view Label() const { return std::u16string_view(text).substr(0, text.find(u'\t')); }
  std::u16string_view Keys() const {  // the right-hand column
    return std::u16string_view(text).substr(std::min(Label().size() + 1, text.size()));
  }
  std::u16string PlainLabel() const;  // without the marks "&"
  char16_t Mnemonic() const;          // in upper case; 0: none
};

struct Menu {
  std::vector<MenuEntry> entries;
  uint32_t version = 1;  // grows with every change
};

std::optional<Menu> CopyOfMenu(Handle menu);
uint32_t MenuVersion(Handle menu);  // 0 for a dead one

// A copy of a menu with the places of its entries. The owner is asked about owner-drawn entries, and may do
// anything then: it hears no more of them once the menu has changed.
class MenuView {
 public:
  MenuView(Handle owner, Handle menu, bool is_bar) : owner_(owner), menu_(menu), is_bar_(is_bar) {}

  // Places the entries. A bar fills the room; a popup begins a new column where it would grow higher.
  void LayOut(Point room);
  void Draw(Handle context, Point corner, int32_t selected) const;

  Handle MenuHandle() const { return menu_; }
  bool IsBar() const { return is_bar_; }
  bool IsCurrent() const { return copy_.version == MenuVersion(menu_); }
  Point Size() const { return size_; }
  const std::vector<MenuEntry>& Entries() const { return copy_.entries; }
  const Rect& PlaceOf(int32_t position) const { return places_[position]; }
  int32_t EntryAt(Point point) const;  // -1: none

 private:
  Point Measure(const MenuEntry& entry, const class TextMeasure& measure) const;
  void DrawEntry(Handle context, const MenuEntry& entry, const Rect& place, bool is_selected) const;
  uint32_t Ground() const;

  Handle owner_, menu_;
  bool is_bar_;
  Menu copy_;
  std::vector<Rect> places_;
  Point size_;
};

#pragma GCC visibility pop

}  // namespace platform
