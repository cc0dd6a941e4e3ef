/*
 * Checks the table that turns handles into objects, and the region type that combines rectangles.
 * The table tests add owned objects, look them up by the handles they got and take them out again;
 * the tables are static, so what a test leaves in would outlive it. The region test applies its
 * steps to one region in turn, so each check rests on the steps before it.
 */
#include <gtest/gtest.h>

#include <set>

#include "platform/desktop/window.h"

namespace {

using platform::Handle;
using platform::HandleKind;
using platform::HandleTable;
using platform::Rect;
using platform::Region;

TEST(DesktopHandles, AHandleStandsForItsObjectAndIsNeverGivenOutTwice) {
  // With constinit the build fails if a table needs code at run time to set it up.
  static constinit HandleTable<int> table{HandleKind::kMenu}, others{HandleKind::kDrawingObject};
  std::set<Handle> seen;
  std::vector<Handle> live;
  for (int i = 0; i < 5000; ++i) {
    Handle handle = table.Add(std::make_unique<int>(i));
    ASSERT_TRUE(seen.insert(handle).second);
    // Every third object goes at once, while seen keeps its handle, so a value given out a second
    // time fails the insertion above.
    if (i % 3 == 0) {
      EXPECT_EQ(*table.Remove(handle), i);
      EXPECT_EQ(table.Find(handle), nullptr);
      EXPECT_EQ(table.Remove(handle), nullptr);
    } else {
      live.push_back(handle);
    }
  }
  for (Handle handle : live) ASSERT_NE(table.Find(handle), nullptr);
  for (Handle foreign : {Handle{nullptr}, platform::kInvalidHandle, static_cast<Handle>(&table),
                         others.Add(std::make_unique<int>(1))}) {
    EXPECT_EQ(table.Find(foreign), nullptr);
  }
  size_t count = 0;
  table.ForEach([&](int&) { ++count; });
  EXPECT_EQ(count, live.size());
  for (Handle handle : live) table.Remove(handle);
}

TEST(DesktopHandles, OnlyItsOwnThreadFindsAnOwnedObject) {
  static constinit HandleTable<int> table{HandleKind::kMenu};
  Handle handle = table.Add(std::make_unique<int>(1), 7);
  EXPECT_NE(table.FindOwned(handle, 7), nullptr);
  EXPECT_EQ(table.FindOwned(handle, 8), nullptr);
  table.Remove(handle);
  EXPECT_EQ(table.FindOwned(handle, 7), nullptr);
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
  // The right edge 1 lies left of the left edge 5, so the rectangle is empty and adds nothing.
  region.Add(Rect{5, 5, 1, 9});
  EXPECT_TRUE(region.IsEmpty());
  // The width is 2^32 - 1, which a signed 32-bit difference of the edges cannot hold.
  region.Add(Rect{INT32_MIN, INT32_MIN, INT32_MAX, INT32_MAX});
  EXPECT_TRUE(region.Contains({100000, -100000}));
}

}  // namespace
