/*
 * Checks that a handle table gives each object a handle of its own, finds nothing for removed or
 * foreign handles, and ties an owned object to the number of its thread.
 */
#include <gtest/gtest.h>

#include <set>

#include "platform/desktop/handle_table.h"
#include "platform/test_hooks.h"

namespace {

using platform::Handle;
using platform::HandleKind;
using platform::HandleTable;

TEST(DesktopHandles, AHandleStandsForItsObjectAndIsNeverGivenOutTwice) {
  static constinit HandleTable<int> table{HandleKind::kMenu}, others{HandleKind::kDrawingObject};
  std::set<Handle> seen;
  std::vector<Handle> live;
  for (int i = 0; i < 5000; ++i) {
    Handle handle = table.Add(std::make_unique<int>(i));
    ASSERT_TRUE(seen.insert(handle).second);
    // Every third object goes at once, so its place is free while later ones are added. `seen`
    // proves that its handle still does not come back.
    if (i % 3 == 0) {
      EXPECT_EQ(*table.Remove(handle), i);
      EXPECT_EQ(table.Find(handle), nullptr);
      EXPECT_EQ(table.Remove(handle), nullptr);
    } else {
      live.push_back(handle);
    }
  }
  for (Handle handle : live) ASSERT_NE(table.Find(handle), nullptr);
  // Null, the invalid value, an address that is no handle, and a handle from a table of another
  // kind.
  for (Handle foreign : {Handle{nullptr}, platform::kInvalidHandle, static_cast<Handle>(&table),
                         others.Add(std::make_unique<int>(1))}) {
    EXPECT_EQ(table.Find(foreign), nullptr);
  }
  std::vector<std::string> left_open;
  table.CloseLeftOpen("number", left_open);
  // One name is reported for each object still held, here 5000 - 1667 = 3333.
  EXPECT_EQ(left_open, std::vector<std::string>(live.size(), "number"));
  for (Handle handle : live) ASSERT_EQ(table.Find(handle), nullptr);
}

TEST(DesktopHandles, OnlyItsOwnThreadFindsAnOwnedObject) {
  static constinit HandleTable<int> table{HandleKind::kMenu};
  Handle handle = table.Add(std::make_unique<int>(1), 7);
  EXPECT_NE(table.FindOwned(handle, 7), nullptr);
  EXPECT_EQ(table.FindOwned(handle, 8), nullptr);
  table.Remove(handle);
  EXPECT_EQ(table.FindOwned(handle, 7), nullptr);
}

}  // namespace
