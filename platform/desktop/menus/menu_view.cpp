// How menus look. An entry of a popup:
//
//   | check mark | label ... keys | arrow |
#include "platform/desktop/controls.h"
#include "platform/desktop/controls/look.h"
#include "platform/desktop/measure.h"
#include "platform/desktop/menus/menu.h"

namespace platform {
namespace {

constexpr int32_t kBarPadding = 8;   // on both sides of an entry
constexpr int32_t kPopupMargin = 3;  // around the entries, outline included
constexpr int32_t kSignRoom = 22, kKeysGap = 24, kRowPadding = 6, kSeparatorHeight = 7, kColumnGap = 5;
constexpr uint32_t kLargestEntry = 4096;
constexpr uint32_t kLine = DT_SINGLELINE | DT_VCENTER;

}  // namespace

Point MenuView::Measure(const MenuEntry& entry, const TextMeasure& measure) const {
  const int32_t row_height = measure.Metrics().height + kRowPadding;
  if (entry.flags & MF_OWNERDRAW) {
    MeasureItem item{ODT_MENU, 0, entry.command, 0, static_cast<uint32_t>(row_height), entry.data};
    if (IsCurrent()) SendMessageW(owner_, WM_MEASUREITEM, 0, reinterpret_cast<int64_t>(&item));
    return {static_cast<int32_t>(std::min(item.width, kLargestEntry)) + (is_bar_ ? 0 : kSignRoom),
            static_cast<int32_t>(std::min(item.height, kLargestEntry))};
  }
  if (entry.IsSeparator()) return {kBarPadding, kSeparatorHeight};
  const int32_t label = measure.Width(entry.Label(), 0);
  const int32_t keys = entry.Keys().empty() ? 0 : kKeysGap + measure.Width(entry.Keys());
  return {std::min<int32_t>(is_bar_ ? label + 2 * kBarPadding : label + keys + 2 * kSignRoom, kLargestEntry),
          row_height};
}

void MenuView::LayOut(Point room) {
  copy_ = CopyOfMenu(menu_).value_or(Menu{{}, 0});
  places_.clear();
  const TextMeasure measure(nullptr);
  if (is_bar_) {
    size_ = room;
    for (int32_t left = 0; const MenuEntry& entry : copy_.entries) {
      places_.push_back({left, 0, Bounded(left + Measure(entry, measure).x), room.y - 1});
      left = places_.back().right;
    }
    return;
  }
  Rect column{kPopupMargin, kPopupMargin, kPopupMargin + 2 * kSignRoom, kPopupMargin};
  int32_t bottom = column.bottom;
  size_t first = 0;
  const auto end_column = [&] {
    for (; first < places_.size(); ++first) places_[first].right = column.right;
    bottom = std::max(bottom, column.bottom);
  };
  for (const MenuEntry& entry : copy_.entries) {
    const Point size = Measure(entry, measure);
    const bool breaks = entry.flags & MF_MENUBARBREAK || column.bottom + size.y + kPopupMargin > room.y;
    if (breaks && first < places_.size()) {
      end_column();
      const int32_t left = Bounded(column.right + kColumnGap);
      column = {left, kPopupMargin, left, kPopupMargin};
    }
    places_.push_back({column.left, column.bottom, column.left, column.bottom + size.y});
    column.right = std::max(column.right, column.left + size.x);
    column.bottom += size.y;
  }
  end_column();
  size_ = {std::min(column.right + kPopupMargin, room.x), std::min(bottom + kPopupMargin, room.y)};
}

int32_t MenuView::EntryAt(Point point) const {
  const auto found = std::ranges::find_if(places_, [=](const Rect& place) { return place.Contains(point); });
  return found == places_.end() ? -1 : static_cast<int32_t>(found - places_.begin());
}

// Owners draw on the system's menu colour, so that a popup with such entries takes it as a whole.
uint32_t MenuView::Ground() const {
  if (std::ranges::any_of(copy_.entries, [](const MenuEntry& entry) { return entry.flags & MF_OWNERDRAW; }))
    return GetSysColor(COLOR_MENU);
  return is_bar_ ? look::LightFace() : GetSysColor(COLOR_WINDOW);
}

// Draws an entry in the colours that the context has.
void MenuView::DrawEntry(Handle context, const MenuEntry& entry, const Rect& place, bool is_selected) const {
  if (entry.flags & MF_OWNERDRAW) {
    const uint32_t state = (is_selected ? ODS_SELECTED : 0) | (entry.flags & MF_CHECKED ? ODS_CHECKED : 0) |
                           (entry.flags & MF_GRAYED ? ODS_GRAYED | ODS_DISABLED : 0);
    DrawItem item{ODT_MENU, 0, entry.command, ODA_DRAWENTIRE, state, menu_, context, place, entry.data};
    if (IsCurrent()) SendMessageW(owner_, WM_DRAWITEM, 0, reinterpret_cast<int64_t>(&item));
  } else if (is_bar_) {
    look::Text(context, entry.Label(), place, kLine | DT_CENTER);
  } else if (entry.IsSeparator()) {
    const int32_t middle = place.top + place.Height() / 2;
    look::Fill(context, {place.left + 4, middle, place.right - 4, middle + 1}, look::Separator());
  } else {
    look::Text(context, entry.Label(), place.Shrunk(kSignRoom, 0), kLine);
    look::Text(context, entry.Keys(), place.Shrunk(kSignRoom, 0), kLine | DT_RIGHT | DT_NOPREFIX);
  }
}

void MenuView::Draw(Handle context, Point corner, int32_t selected) const {
  const Rect whole = Rect{0, 0, size_.x, size_.y}.MovedBy(corner.x, corner.y);
  const uint32_t ground = Ground(), line = look::Separator();
  look::Fill(context, whole, ground);
  for (int32_t position = 0; position < std::ssize(places_); ++position) {
    const MenuEntry& entry = copy_.entries[position];
    const Rect place = places_[position].MovedBy(corner.x, corner.y), seen = Intersection(place, whole);
    if (seen.IsEmpty()) continue;
    const bool is_selected = position == selected, is_lit = is_selected && entry.IsEnabled();
    const uint32_t back = is_lit        ? GetSysColor(COLOR_HIGHLIGHT)
                          : is_selected ? look::IdleSelection()
                                        : ground;
    const uint32_t ink = look::Ink(entry.IsEnabled(), is_lit ? COLOR_HIGHLIGHTTEXT : COLOR_MENUTEXT);
    SaveDC(context);
    IntersectClipRect(context, seen.left, seen.top, seen.right, seen.bottom);
    look::Fill(context, place, back);
    SetBkColor(context, back);
    SetTextColor(context, ink);
    DrawEntry(context, entry, place, is_selected);
    RestoreDC(context, -1);
    if (is_bar_) continue;
    if (entry.flags & MF_CHECKED && !(entry.flags & MF_OWNERDRAW))
      look::CheckMark(context, {place.left, place.top, place.left + kSignRoom, place.bottom}, ink);
    if (entry.popup)
      look::Arrow(context, {place.right - kSignRoom, place.top, place.right, place.bottom},
                  look::Direction::kRight, ink);
    if (position > 0 && places_[position - 1].left != places_[position].left)
      look::Fill(context, {place.left - 3, place.top, place.left - 2, whole.bottom - kPopupMargin}, line);
  }
  if (is_bar_) {
    look::Fill(context, {whole.left, whole.bottom - 1, whole.right, whole.bottom}, line);
  } else {
    look::Frame(context, whole, look::Outline());
  }
}

void DrawMenuBarInto(Handle context, Handle window, const Rect& place) {
  MenuView bar(window, GetMenu(window), true);
  bar.LayOut({place.Width(), place.Height()});
  bar.Draw(context, {place.left, place.top}, -1);
}

}  // namespace platform
