#include "platform/desktop/geometry.h"

#include <cairo.h>

namespace platform {
namespace {

// Callers may give any numbers; their differences must fit, too.
constexpr int32_t kFar = 1 << 28;
cairo_rectangle_int_t AsCairo(const Rect& r) {
  const auto near = [](int32_t value) { return std::clamp(value, -kFar, kFar); };
  return {near(r.left), near(r.top), near(r.right) - near(r.left), near(r.bottom) - near(r.top)};
}
Rect FromCairo(const cairo_rectangle_int_t& r) { return {r.x, r.y, r.x + r.width, r.y + r.height}; }

}  // namespace

// A region without memory is cairo's own shared one "in error": every call bears it, and it stays empty.

Region::Region() : region_(cairo_region_create()) {}
Region::Region(const Rect& rectangle) : Region() { Add(rectangle); }
Region::Region(const Region& other) : region_(cairo_region_copy(other.region_)) {}
Region::~Region() { cairo_region_destroy(region_); }

void Region::Add(const Region& other) { cairo_region_union(region_, other.region_); }
void Region::Remove(const Region& other) { cairo_region_subtract(region_, other.region_); }
void Region::Limit(const Region& other) { cairo_region_intersect(region_, other.region_); }

void Region::Add(const Rect& rectangle) {
  if (rectangle.IsEmpty()) return;
  const auto added = AsCairo(rectangle);
  cairo_region_union_rectangle(region_, &added);
}

void Region::Remove(const Rect& rectangle) {
  if (rectangle.IsEmpty()) return;
  const auto removed = AsCairo(rectangle);
  cairo_region_subtract_rectangle(region_, &removed);
}

void Region::Limit(const Rect& rectangle) {
  const auto limit = AsCairo(rectangle.IsEmpty() ? Rect{} : rectangle);
  cairo_region_intersect_rectangle(region_, &limit);
}

void Region::Move(int32_t x, int32_t y) { cairo_region_translate(region_, x, y); }

bool Region::IsEmpty() const { return cairo_region_is_empty(region_); }
bool Region::Contains(Point point) const { return cairo_region_contains_point(region_, point.x, point.y); }
int Region::Count() const { return cairo_region_num_rectangles(region_); }

Rect Region::Bounds() const {
  cairo_rectangle_int_t bounds;
  cairo_region_get_extents(region_, &bounds);
  return FromCairo(bounds);
}

Rect Region::Part(int index) const {
  cairo_rectangle_int_t part;
  cairo_region_get_rectangle(region_, index, &part);
  return FromCairo(part);
}

}  // namespace platform
