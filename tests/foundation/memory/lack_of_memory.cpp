// Tests of functions that are needed just when the host's heap is used up.
#include <algorithm>
#include <random>

#include "platform/text.h"
#include "tests/support/instance.h"
#include "tests/support/used_up_heap.h"
#include "zqkrnl/err.h"
#include "zqkrnl/safe.h"

namespace {

using LackOfMemory = WithInstance;

TEST_F(LackOfMemory, IsReportedAndTheInstanceEnds) {
  SKIP_UNDER_SANITIZERS();
  const auto report_and_end = [] {
    UseUpHeap();
    ErrDispOOMV();
    SafeDispIntErrV(kOutOfMemory, 0);
    MisCleanUpTaskV(0);
    _exit(MisIsInstInitializedB());
  };
  EXPECT_EXIT(report_and_end(), testing::ExitedWithCode(0), "");
}

// Sorts items by their high half without any memory. Their low half holds their former order, in which equal
// ones must stay.
template <class Item>
void SortWithoutMemory() {
  constexpr int kHalf = 4 * sizeof(Item);
  std::minstd_rand random(1);
  std::vector<Item> items(5000);
  for (Item i = 0; i < items.size(); ++i) items[i] = static_cast<Item>(random() % 300) << kHalf | i;
  std::vector<Item> sorted = items;
  std::ranges::sort(sorted);
  UseUpHeap();
  platform::qsort(items.data(), items.size(), sizeof(Item), [](const void* a, const void* b) {
    return static_cast<int>(*static_cast<const Item*>(a) >> kHalf) -
           static_cast<int>(*static_cast<const Item*>(b) >> kHalf);
  });
  _exit(items != sorted);
}

TEST_F(LackOfMemory, LeavesSortingAsItIs) {
  SKIP_UNDER_SANITIZERS();
  EXPECT_EXIT(SortWithoutMemory<uint32_t>(), testing::ExitedWithCode(0), "");
  EXPECT_EXIT(SortWithoutMemory<uint64_t>(), testing::ExitedWithCode(0), "");
}

}  // namespace
