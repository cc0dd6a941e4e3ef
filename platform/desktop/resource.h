// Dialog templates, menus, accelerators and pictures of a module: constant tables, and a Resource object that
// makes one of them known under a number or a name. (Texts and raw data: platform/modules.h.)
//
// A table holds the French and the English texts side by side. How the kernel writes its own, with examples:
// resources/templates.h.
#pragma once

#include <span>
#include <variant>

#include "platform/desktop/desktop.h"

namespace platform {

enum class Language : uint8_t { kFrench, kEnglish };

// A text in both languages: {u"Annuler", u"Cancel"}, or u"OK" for both.
struct Wording {
  constexpr Wording(const char16_t* both = u"") : french(both), english(both) {}
  constexpr Wording(const char16_t* a_french, const char16_t* an_english)
      : french(a_french), english(an_english) {}
  constexpr const char16_t* In(Language language) const {
    return language == Language::kFrench ? french : english;
  }
  const char16_t *french, *english;
};

// ---- Dialogs

// A place in dialog units: a quarter of the horizontal and an eighth of the vertical base unit, thus two
// pixels.
struct ItemPlace {
  int16_t x, y, width, height;
};

struct DialogItem {
  const char16_t* window_class;
  int32_t id;
  Wording text;
  ItemPlace place;
  uint32_t style;  // WS_CHILD is always added
  uint32_t extended_style = 0;

  constexpr DialogItem Without(uint32_t bits) const {  // WS_VISIBLE, WS_TABSTOP, WS_GROUP ...
    DialogItem item = *this;
    item.style &= ~bits;
    return item;
  }
};

inline constexpr uint32_t kDialogStyle = WS_POPUP | WS_CAPTION | WS_SYSMENU;

// The dialog opens in the middle of its owner.
struct DialogTemplate {
  Wording caption;
  int16_t width, height;  // of the client area, in dialog units
  std::span<const DialogItem> items;
  uint32_t style = kDialogStyle;  // a modeless dialog shows itself only with WS_VISIBLE
};

// ---- Menus, accelerators, pictures

struct MenuItem {
  Wording text;
  uint32_t id = 0;
  uint32_t flags = 0;               // MF_ numbers
  const MenuItem* items = nullptr;  // of an MF_POPUP
  size_t count = 0;
};

struct Accelerator {
  enum : uint8_t { kShift = 1, kControl = 2, kAlt = 4 };
  uint32_t key;  // VK_ number, or a capital letter
  uint8_t modifiers;
  uint32_t command;
  bool operator==(const Accelerator&) const = default;
};

// A picture that is drawn with letters, a text for each row. A letter without a colour is clear in an icon,
// white in a bitmap.
struct PictureTemplate {
  struct Ink {
    char letter;
    uint32_t color;  // as RGB makes it
  };
  std::span<const char* const> rows;
  std::span<const Ink> inks;
};

// ---- Making them known

// Offers a table for as long as it lives; nothing is copied. Of two with the same name the later one is
// found.
class Resource {
 public:
  using Content = std::variant<const DialogTemplate*, std::span<const MenuItem>, std::span<const Accelerator>,
                               const PictureTemplate*>;
  enum Names : uint8_t {
    kOneName,  // with the English texts
    // Number + 64 x (language - 1), or the name followed by the language's digit. Language 1 has the French
    // texts, 2 to 5 the English ones.
    kFiveLanguages,
  };
  Resource(Handle module, ResourceName name, Content content, Names names = kOneName);
  Resource(const Resource&) = delete;
  ~Resource();

 private:
  friend struct ResourceList;
  const Handle module_;
  const ResourceName name_;
  const Content content_;
  const Names names_;
  Resource* next_;
};

// What a search for a resource has found. The table is null or empty when there is none.
template <class Table>
struct FoundResource {
  Table table = {};
  Language language = Language::kEnglish;
};
FoundResource<const DialogTemplate*> FindDialogTemplate(Handle module, ResourceName name);
FoundResource<std::span<const MenuItem>> FindMenuTemplate(Handle module, ResourceName name);
std::span<const Accelerator> FindAccelerators(Handle module, ResourceName name);

// ---- The rows of tables. `style` is added to what each kind has anyway.
//
// Every control begins a group (WS_GROUP) but NextRadioButton, so that the arrow keys stay among the radio
// buttons that belong together.

namespace rows {

inline constexpr int32_t kNoId = -1;
inline constexpr uint32_t kShown = WS_VISIBLE | WS_GROUP, kStop = kShown | WS_TABSTOP;

// Its mnemonic leads to the control that follows it.
constexpr DialogItem Label(int32_t id, Wording text, ItemPlace place, uint32_t style = SS_LEFT) {
  return {u"STATIC", id, text, place, kShown | style};
}
constexpr DialogItem GroupBox(int32_t id, Wording text, ItemPlace place) {
  return {u"BUTTON", id, text, place, kShown | BS_GROUPBOX};
}
constexpr DialogItem PushButton(int32_t id, Wording text, ItemPlace place, uint32_t style = 0) {
  return {u"BUTTON", id, text, place, kStop | style};
}
constexpr DialogItem DefaultButton(int32_t id, Wording text, ItemPlace place, uint32_t style = 0) {
  return PushButton(id, text, place, BS_DEFPUSHBUTTON | style);
}
// Makes a plain check box: the dialog procedure ticks it.
constexpr DialogItem CheckBox(int32_t id, Wording text, ItemPlace place, uint32_t style = 0) {
  return {u"BUTTON", id, text, place, kStop | BS_CHECKBOX | style};
}
constexpr DialogItem FirstRadioButton(int32_t id, Wording text, ItemPlace place, uint32_t style = 0) {
  return {u"BUTTON", id, text, place, kStop | BS_AUTORADIOBUTTON | style};
}
constexpr DialogItem NextRadioButton(int32_t id, Wording text, ItemPlace place, uint32_t style = 0) {
  return FirstRadioButton(id, text, place, style).Without(WS_GROUP | WS_TABSTOP);
}
// An edit of a single line scrolls sideways.
constexpr DialogItem EditBox(int32_t id, ItemPlace place, uint32_t style = 0) {
  return {u"EDIT",         id, {}, place, kStop | style | (style & ES_MULTILINE ? 0 : ES_AUTOHSCROLL),
          WS_EX_CLIENTEDGE};
}
constexpr DialogItem ListBox(int32_t id, ItemPlace place, uint32_t style = 0) {
  return {u"LISTBOX", id, {}, place, kStop | WS_VSCROLL | LBS_NOTIFY | style, WS_EX_CLIENTEDGE};
}
// The height is that of the dropped state. `style` names the kind: CBS_DROPDOWNLIST ...
constexpr DialogItem ComboBox(int32_t id, ItemPlace place, uint32_t style) {
  return {u"COMBOBOX", id, {}, place, kStop | WS_VSCROLL | style};
}
constexpr DialogItem ListView(int32_t id, ItemPlace place, uint32_t style = 0) {
  return {u"SysListView32", id, {}, place, kStop | LVS_REPORT | LVS_SHOWSELALWAYS | style, WS_EX_CLIENTEDGE};
}

constexpr MenuItem Command(uint32_t id, Wording text, uint32_t flags = 0) { return {text, id, flags}; }
constexpr MenuItem Separator() { return {{}, 0, MF_SEPARATOR}; }
constexpr MenuItem Popup(Wording text, std::span<const MenuItem> items) {
  return {text, 0, MF_POPUP, items.data(), items.size()};
}

}  // namespace rows
}  // namespace platform
