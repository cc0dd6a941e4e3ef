#include "platform/reserve.h"

#include <gtest/gtest.h>

#include <memory>
#include <vector>

#include "tests/support/used_up_heap.h"

namespace {

// The reserve lets a user end what he has begun when memory is used up. It is filled again as soon as there
// is memory.
TEST(MemoryReserve, ServesSmallAllocationsWhenTheHeapIsUsedUp) {
  SKIP_UNDER_SANITIZERS();
  ASSERT_TRUE(platform::KeepMemoryReserve());
  bool is_refilled = true, is_large_one_refused = false;
  {
    std::vector<std::unique_ptr<char[]>> texts(1000);
    const UsedUpHeap heap;
    for (auto& text : texts) text.reset(new char[500]);
    is_refilled = platform::KeepMemoryReserve();
    try {
      platform::ExpectMemory(100'000'000);
    } catch (const std::bad_alloc&) {
      is_large_one_refused = true;
    }
    platform::ExpectMemory(1000);
  }
  EXPECT_FALSE(is_refilled);
  EXPECT_TRUE(is_large_one_refused);
  EXPECT_TRUE(platform::KeepMemoryReserve());
}

}  // namespace
