#include "platform/heap.h"

#include <gtest/gtest.h>

#include <cstring>
#include <string_view>
#include <vector>

namespace {

using platform::BlockHeap;
using platform::BlockState;

constexpr size_t kSizes[] = {0, 1, 16, 100, 4096, 28630, 28631, 70000, 5000000};

TEST(BlockHeap, BlocksAreZeroedAlignedAndKnownToTheLastByte) {
  BlockHeap heap(1);
  for (int round = 0; round < 3; ++round) {
    std::vector<char*> blocks;
    for (size_t size : kSizes) {
      auto* block = static_cast<char*>(heap.Get(size));
      ASSERT_NE(block, nullptr) << size;
      EXPECT_EQ(reinterpret_cast<uintptr_t>(block) % 16, 0u) << size;
      EXPECT_EQ(std::string_view(block, size).find_first_not_of('\0'), std::string_view::npos) << size;
      EXPECT_EQ(platform::BytesInBlock(block), static_cast<int64_t>(size));
      EXPECT_EQ(platform::BytesInBlock(block + size / 2), static_cast<int64_t>(size - size / 2));
      EXPECT_LT(platform::BytesInBlock(block - 1), 0);
      EXPECT_LT(platform::BytesInBlock(block + size + 1), 0);
      std::memset(block, 0xA5, size);
      blocks.push_back(block);
    }
    for (char* block : blocks) heap.Give(block, platform::FindBlock(block).size);
    for (char* block : blocks) {
      EXPECT_LT(platform::BytesInBlock(block), 0);
      EXPECT_EQ(platform::FindBlock(block).state, BlockState::kFree);
    }
  }
}

}  // namespace
