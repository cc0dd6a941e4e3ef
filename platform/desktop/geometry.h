// Points, rectangles, and areas made of rectangles. Right and bottom edges lie outside.
#pragma once

#include <algorithm>
#include <cstdint>
#include <vector>

namespace platform {

// Coordinates from outside are cut to this distance, so that they can be added, moved and scaled.
inline constexpr int32_t kFarthest = 1 << 24;
constexpr int32_t Bounded(int64_t coordinate) {
  return static_cast<int32_t>(std::clamp<int64_t>(coordinate, -kFarthest, kFarthest));
}

struct Point {
  int32_t x = 0, y = 0;
  bool operator==(const Point&) const = default;
};

struct Rect {
  int32_t left = 0, top = 0, right = 0, bottom = 0;

  int32_t Width() const { return right - left; }
  int32_t Height() const { return bottom - top; }
  bool IsEmpty() const { return right <= left || bottom <= top; }
  bool Contains(Point p) const { return p.x >= left && p.x < right && p.y >= top && p.y < bottom; }
  Rect MovedBy(int32_t x, int32_t y) const { return {left + x, top + y, right + x, bottom + y}; }
  Rect AtOrigin() const { return {0, 0, Width(), Height()}; }
  Rect Shrunk(int32_t x, int32_t y) const { return {left + x, top + y, right - x, bottom - y}; }
  bool operator==(const Rect&) const = default;
};

// Returns the common part, which is all zero when there is none.
inline Rect Intersection(const Rect& a, const Rect& b) {
  Rect common{std::max(a.left, b.left), std::max(a.top, b.top), std::min(a.right, b.right),
              std::min(a.bottom, b.bottom)};
  return common.IsEmpty() ? Rect{} : common;
}

// A set of pixels: what must be painted, what may be painted, what a context is clipped to.
class Region {
 public:
  Region() = default;
  explicit Region(const Rect& rectangle) {
    if (!rectangle.IsEmpty()) parts_.push_back(rectangle);
  }

  void Add(const Region& other);
  void Add(const Rect& rectangle) { Add(Region(rectangle)); }
  void Remove(const Region& other);
  void Remove(const Rect& rectangle) { Remove(Region(rectangle)); }
  void Limit(const Region& other);  // to the common part
  void Limit(const Rect& rectangle) { Limit(Region(rectangle)); }
  void Move(int32_t x, int32_t y);

  bool IsEmpty() const { return parts_.empty(); }
  bool Contains(Point point) const;
  Rect Bounds() const;
  // Returns the rectangles of which the region consists, none touching another, from top to bottom, then from
  // left to right.
  const std::vector<Rect>& Parts() const { return parts_; }
  bool operator==(const Region&) const = default;

 private:
  std::vector<Rect> parts_;
};

}  // namespace platform
