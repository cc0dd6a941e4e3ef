/*
 * Checks regions against a plain model, a square of booleans, and checks how zoomed units and
 * pixels map to each other. The random test applies the same operation to a region and to the
 * array and compares the two after each step. The tests after it use fixed shapes to pin down what
 * the square cannot show, such as merged parts, negative places and huge extents.
 */
#include "platform/desktop/zoom.h"

#include <gtest/gtest.h>

#include <array>
#include <random>

namespace platform {
namespace {

constexpr int32_t kSide = 12;
// A set of pixels of a small square, with which regions are compared.
struct Pixels {
  std::array<bool, kSide * kSide> set{};
  bool operator==(const Pixels&) const = default;
};

Pixels Paint(const Region& region) {
  Pixels pixels;
  for (int32_t y = 0; y < kSide; ++y)
    for (int32_t x = 0; x < kSide; ++x) pixels.set[y * kSide + x] = region.Contains({x, y});
  return pixels;
}

TEST(DesktopRegion, HoldsExactlyThePixelsThatWereAddedRemovedAndLeft) {
  // The fixed seed repeats the same sequence in each run, so the round and step in a failure
  // message are enough to find the case again.
  std::mt19937 random(7);
  auto number = [&](int32_t most) { return static_cast<int32_t>(random() % most); };
  for (int round = 0; round < 300; ++round) {
    Region region;
    Pixels expected;
    for (int step = 0; step < 12; ++step) {
      const int32_t left = number(kSide), top = number(kSide);
      // Widths and heights run from 0 to the space that is left, so empty rectangles occur and
      // none leaves the compared square. With left = 9 the width is number(4), and the right edge
      // lies between 9 and 12.
      const Rect rectangle{left, top, left + number(kSide - left + 1), top + number(kSide - top + 1)};
      const int32_t kind = number(8);
      if (kind < 5)
        region.Add(rectangle);
      else if (kind < 7)
        region.Remove(rectangle);
      else
        region.Limit(rectangle);
      for (int32_t i = 0; i < kSide * kSide; ++i) {
        const bool inside = rectangle.Contains({i % kSide, i / kSide});
        expected.set[i] = kind < 5   ? expected.set[i] || inside
                          : kind < 7 ? expected.set[i] && !inside
                                     : expected.set[i] && inside;
      }
      ASSERT_EQ(Paint(region), expected) << "round " << round << ", step " << step;
      ASSERT_EQ(region.IsEmpty(), expected == Pixels{});
    }
    // Contains() cannot tell whether two parts overlap. As the pixels already match, the areas add
    // up to their count just when the parts are disjoint.
    int64_t area = 0;
    for (const Rect& part : region.Parts()) area += part.Width() * part.Height();
    EXPECT_EQ(area, std::count(expected.set.begin(), expected.set.end(), true)) << "no part covers another";
  }
}

TEST(DesktopRegion, EqualSetsOfPixelsAreEqualRegions) {
  Region whole(Rect{0, 0, 10, 10});
  Region pieces;
  // The strips overlap heavily: i = 4 adds columns 4 and 5 in full height and row 4 in full width.
  // The result must still merge into one part.
  for (int32_t i = 0; i < 10; i += 2) {
    pieces.Add(Rect{i, 0, i + 2, 10});
    pieces.Add(Rect{0, i, 10, i + 1});
  }
  EXPECT_EQ(pieces, whole);
  EXPECT_EQ(pieces.Parts().size(), 1u);

  pieces.Move(5, -3);
  EXPECT_EQ(pieces.Bounds(), (Rect{5, -3, 15, 7}));
  // The moved square and `whole` share x 5 to 10 and y 0 to 7. Cutting that out leaves an L, whose
  // bounds stay the same.
  pieces.Remove(whole);
  EXPECT_EQ(pieces.Bounds(), (Rect{5, -3, 15, 7}));
  EXPECT_TRUE(pieces.Contains({5, -1}));
  EXPECT_FALSE(pieces.Contains({5, 0}));
  pieces.Limit(whole);
  EXPECT_EQ(pieces, Region());
  EXPECT_EQ(pieces.Bounds(), Rect{});
}

TEST(DesktopRegion, AddsRemovesAndLimitsRectanglesOfAnySize) {
  Region region(Rect{0, 0, 10, 10});
  region.Add(Rect{10, 0, 20, 5});
  region.Remove(Rect{2, 2, 4, 4});
  EXPECT_EQ(region.Bounds(), (Rect{0, 0, 20, 10}));
  EXPECT_TRUE(region.Contains({15, 4}));
  EXPECT_FALSE(region.Contains({15, 5}));
  EXPECT_FALSE(region.Contains({3, 3}));
  region.Limit(Rect{2, 2, 4, 4});
  EXPECT_TRUE(region.IsEmpty());
  region.Add(Rect{5, 5, 1, 9});
  EXPECT_TRUE(region.IsEmpty());
  // The width of this rectangle is 2^32 - 1, which does not fit into int32_t.
  region.Add(Rect{INT32_MIN, INT32_MIN, INT32_MAX, INT32_MAX});
  EXPECT_TRUE(region.Contains({100000, -100000}));
}

TEST(DesktopZoom, APixelBelongsToTheUnitThatCoversIt) {
  for (int32_t percent = 100; percent <= 400; percent += 7) {
    const Zoom zoom{percent};
    // Negative pixels matter because a division that truncates towards zero would put them into
    // the wrong unit.
    for (int32_t pixel = -500; pixel < 500; ++pixel) {
      const int32_t unit = zoom.Unit(pixel);
      EXPECT_TRUE(zoom.Pixels(unit) <= pixel && pixel < zoom.Pixels(unit + 1)) << percent << ' ' << pixel;
    }
  }
}

}  // namespace
}  // namespace platform
