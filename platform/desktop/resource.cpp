// All resources of all modules stand in one list, the latest first: there are a few dozen, each is asked for
// when a person opens something, and making one known costs the library's start two stores.
#include "platform/desktop/resource.h"

#include <cstring>
#include <map>
#include <optional>

#include "platform/desktop/drawing/drawing.h"
#include "platform/desktop/windows/window.h"
#include "platform/modules.h"
#include "platform/text.h"

namespace platform {
namespace {

constexpr uint32_t kLanguages = 5, kNumbersPerLanguage = 64;

constinit Resource* latest = nullptr;

// Turns a name such as "#2000" into its number.
ResourceName Plain(ResourceName name) {
  if (!name.name || name.name[0] != u'#') return name;
  uint32_t number = 0;
  for (const char16_t* digit = name.name + 1; *digit; ++digit) {
    number = number * 10 + (*digit - u'0');
    if (*digit < u'0' || *digit > u'9' || number > UINT16_MAX) return name;
  }
  return number;
}

bool IsSame(ResourceName a, ResourceName b) {
  return a.name && b.name ? EqualNoCase(a.name, b.name) : a.name == b.name && a.number == b.number;
}

// Returns which of the five names of `base` is asked for, counted from 0.
std::optional<uint32_t> SlotOf(ResourceName asked, ResourceName base) {
  if (!asked.name != !base.name) return {};
  uint32_t slot;
  if (asked.name) {
    const std::u16string_view name = asked.name;
    if (name.empty() || !EqualNoCase(name.substr(0, name.size() - 1), base.name)) return {};
    slot = name.back() - u'1';
  } else {
    if ((asked.number - base.number) % kNumbersPerLanguage != 0) return {};
    slot = (asked.number - base.number) / kNumbersPerLanguage;
  }
  return slot < kLanguages ? std::optional(slot) : std::nullopt;
}

Picture Draw(const PictureTemplate& drawing, uint32_t without_ink) {
  if (drawing.rows.empty()) return {};
  const size_t width = std::strlen(drawing.rows[0]);
  Picture picture{static_cast<int32_t>(width), static_cast<int32_t>(drawing.rows.size())};
  picture.pixels.assign(width * drawing.rows.size(), without_ink);
  for (size_t y = 0; y < drawing.rows.size(); ++y)
    for (size_t x = 0; x < width && drawing.rows[y][x]; ++x)
      for (const PictureTemplate::Ink& ink : drawing.inks)
        if (ink.letter == drawing.rows[y][x]) picture.pixels[y * width + x] = 0xFF000000 | ToPixel(ink.color);
  return picture;
}

}  // namespace

struct ResourceList {
  template <class Table>
  static FoundResource<Table> Find(Handle module, ResourceName name) {
    const Handle kernel = KernelModule();
    name = Plain(name);
    DesktopLock lock;
    for (const Resource* resource = latest; resource; resource = resource->next_) {
      const Table* table = std::get_if<Table>(&resource->content_);
      if (!table || (resource->module_ ? resource->module_ : kernel) != (module ? module : kernel)) continue;
      if (resource->names_ == Resource::kOneName) {
        if (IsSame(name, resource->name_)) return {*table};
      } else if (const auto slot = SlotOf(name, resource->name_)) {
        return {*table, *slot == 0 ? Language::kFrench : Language::kEnglish};
      }
    }
    return {};
  }
};

Resource::Resource(Handle module, ResourceName name, Content content, Names names)
    : module_(module), name_(Plain(name)), content_(content), names_(names) {
  DesktopLock lock;
  next_ = std::exchange(latest, this);
}

Resource::~Resource() {
  DesktopLock lock;
  Resource** link = &latest;
  while (*link != this) link = &(*link)->next_;
  *link = next_;
}

FoundResource<const DialogTemplate*> FindDialogTemplate(Handle module, ResourceName name) {
  return ResourceList::Find<const DialogTemplate*>(module, name);
}

FoundResource<std::span<const MenuItem>> FindMenuTemplate(Handle module, ResourceName name) {
  return ResourceList::Find<std::span<const MenuItem>>(module, name);
}

std::span<const Accelerator> FindAccelerators(Handle module, ResourceName name) {
  return ResourceList::Find<std::span<const Accelerator>>(module, name).table;
}

Handle LoadBitmapW(Handle module, ResourceName name) {
  const PictureTemplate* drawing = ResourceList::Find<const PictureTemplate*>(module, name).table;
  return drawing ? CreateBitmapFromPicture(Draw(*drawing, 0xFFFFFFFF)) : nullptr;
}

Handle LoadIconW(Handle module, ResourceName name) {
  const PictureTemplate* drawing = ResourceList::Find<const PictureTemplate*>(module, name).table;
  if (!drawing) return module ? nullptr : LoadSystemIcon(Plain(name).number);
  static auto& loaded = *new std::map<const PictureTemplate*, Handle>;  // icons are never released
  DesktopLock lock;
  Handle& icon = loaded[drawing];
  if (!icon) icon = CreateIconFromPicture(Draw(*drawing, 0));
  return icon;
}

}  // namespace platform
