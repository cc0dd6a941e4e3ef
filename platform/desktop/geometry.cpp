// Regions. Their rectangles form bands: those of one band have the same top and bottom, and no band reaches
// into another. Equal sets of pixels are cut into the same rectangles.
//
//    +-----+   +--+
//    |     |   |  |    first band
//    +--+--+---+--+
//       |      |       second band
//       +------+
#include "platform/desktop/geometry.h"

#include <limits>
#include <span>

namespace platform {
namespace {

using Parts = std::vector<Rect>;
constexpr int32_t kEnd = std::numeric_limits<int32_t>::max();

// Returns the band that covers line `y`, which is empty when there is none. `at` moves to it or to the next
// one.
std::span<const Rect> BandAt(const Parts& parts, size_t& at, int32_t y) {
  while (at < parts.size() && parts[at].bottom <= y) ++at;
  size_t end = at;
  while (end < parts.size() && parts[end].top <= y) ++end;
  return {parts.data() + at, end - at};
}

// Returns the next line after `y` where the band at `at` begins or ends.
int32_t NextEdge(const Parts& parts, size_t at, int32_t y) {
  if (at == parts.size()) return kEnd;
  return parts[at].top > y ? parts[at].top : parts[at].bottom;
}

// Returns edge n of a band, counting left and right sides in turn. After an odd count of edges one is inside.
int32_t Edge(std::span<const Rect> band, size_t n) {
  if (n == 2 * band.size()) return kEnd;
  return n % 2 ? band[n / 2].right : band[n / 2].left;
}

// Adds a band that holds the pixels for which `keep` (inside a, inside b) returns true.
template <class Rule>
void CombineBands(std::span<const Rect> a, std::span<const Rect> b, int32_t top, int32_t bottom, Rule keep,
                  Parts& result) {
  size_t edges_a = 0, edges_b = 0;
  bool inside = false;
  while (true) {
    const int32_t x = std::min(Edge(a, edges_a), Edge(b, edges_b));
    if (x == kEnd) return;
    edges_a += Edge(a, edges_a) == x;
    edges_b += Edge(b, edges_b) == x;
    if (keep(edges_a % 2 != 0, edges_b % 2 != 0) == inside) continue;
    inside = !inside;
    if (inside)
      result.push_back({x, top, x, bottom});
    else
      result.back().right = x;
  }
}

// Makes one band of the last two, which begin at `first` and `second`, when they differ only in height.
bool JoinBands(Parts& parts, size_t first, size_t second) {
  const size_t count = second - first;
  if (count == 0 || parts.size() - second != count || parts[first].bottom != parts[second].top) return false;
  for (size_t i = first; i < second; ++i)
    if (parts[i].left != parts[i + count].left || parts[i].right != parts[i + count].right) return false;
  for (size_t i = first; i < second; ++i) parts[i].bottom = parts[second].bottom;
  parts.resize(second);
  return true;
}

template <class Rule>
Parts Combine(const Parts& a, const Parts& b, Rule keep) {
  Parts result;
  size_t at_a = 0, at_b = 0, last_band = 0;
  for (int32_t y = std::numeric_limits<int32_t>::min();;) {
    const std::span<const Rect> band_a = BandAt(a, at_a, y), band_b = BandAt(b, at_b, y);
    const int32_t bottom = std::min(NextEdge(a, at_a, y), NextEdge(b, at_b, y));
    if (bottom == kEnd) return result;
    const size_t new_band = result.size();
    CombineBands(band_a, band_b, y, bottom, keep, result);
    if (result.size() > new_band && !JoinBands(result, last_band, new_band)) last_band = new_band;
    y = bottom;
  }
}

}  // namespace

void Region::Add(const Region& other) {
  if (parts_.empty())
    parts_ = other.parts_;
  else if (!other.parts_.empty())
    parts_ = Combine(parts_, other.parts_, [](bool a, bool b) { return a || b; });
}

void Region::Remove(const Region& other) {
  if (Intersection(Bounds(), other.Bounds()).IsEmpty()) return;
  parts_ = Combine(parts_, other.parts_, [](bool a, bool b) { return a && !b; });
}

void Region::Limit(const Region& other) {
  if (parts_.size() == 1 && other.parts_.size() == 1)
    *this = Region(Intersection(parts_[0], other.parts_[0]));
  else
    parts_ = Combine(parts_, other.parts_, [](bool a, bool b) { return a && b; });
}

void Region::Move(int32_t x, int32_t y) {
  for (Rect& part : parts_) part = part.MovedBy(x, y);
}

bool Region::Contains(Point point) const {
  return std::any_of(parts_.begin(), parts_.end(), [&](const Rect& part) { return part.Contains(point); });
}

Rect Region::Bounds() const {
  if (parts_.empty()) return {};
  Rect bounds = parts_[0];
  for (const Rect& part : parts_) {
    bounds.left = std::min(bounds.left, part.left);
    bounds.right = std::max(bounds.right, part.right);
  }
  bounds.bottom = parts_.back().bottom;
  return bounds;
}

}  // namespace platform
