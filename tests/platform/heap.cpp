/*
 * Tests BlockHeap from outside: memory from Get must be zeroed and found again by BytesInBlock and
 * FindBlock, and must stop counting as a live block after Give, Spoil or GiveAll. The lookups take
 * nothing but an address, so they have to tell the blocks of several heaps apart without being
 * told which heap to ask. One test replays a long random history against a std::map, another uses
 * mincore to see what the host gets back, and the last covers requests that can't be met.
 */
#include "platform/heap.h"

#include <gtest/gtest.h>
#include <sys/mman.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <map>
#include <random>
#include <string_view>
#include <vector>

#include "platform/failure_plan.h"

namespace {

using platform::BlockHeap;
using platform::BlockState;
using platform::BytesInBlock;

bool IsZero(const char* block, size_t size) {
  return std::string_view(block, size).find_first_not_of('\0') == std::string_view::npos;
}

void Give(BlockHeap& heap, char* block) { heap.Give(block, platform::FindBlock(block)); }

// Returns how many of the addresses lie on pages that take up memory.
size_t CountPresent(const std::vector<char*>& addresses) {
  return std::ranges::count_if(addresses, [](char* address) {
    unsigned char is_present = 0;
    // mincore accepts only page-aligned addresses, hence the subtraction. Bit 0 of the byte it
    // fills in tells whether the page is resident. If the call fails, as it does for an unmapped
    // page, the byte stays 0 and the page counts as absent.
    mincore(address - reinterpret_cast<uintptr_t>(address) % 4096, 1, &is_present);
    return is_present & 1;
  });
}

TEST(BlockHeap, KnowsItsBlocksToTheLastByte) {
  BlockHeap heap(7);
  // From the second round on, Get may hand out memory that an earlier round filled with 0xA5, so
  // the check for zeros covers reused blocks too.
  for (int round = 0; round < 3; ++round) {
    std::vector<std::pair<char*, size_t>> blocks;
    for (size_t size : {0, 1, 16, 100, 4096, 28630, 28631, 70000, 5000000}) {
      char* block = static_cast<char*>(heap.Get(size));
      ASSERT_NE(block, nullptr) << size;
      ASSERT_TRUE(IsZero(block, size)) << size;
      // The fill runs over header and trailer as well, so the lookups below must not depend on
      // what those bytes hold.
      std::memset(block - platform::kBlockHeader, 0xA5,
                  size + platform::kBlockHeader + platform::kBlockTrailer);
      blocks.emplace_back(block, size);
    }
    for (auto [block, size] : blocks) {
      // The address just past the last byte still belongs to the block and yields 0: for size 100
      // the positions 0, 50, 90 and 100 give 100, 50, 10 and 0. One byte further on, or one before
      // the start, the answer is negative.
      for (size_t position : {size_t{0}, size / 2, size - size / 10, size})
        EXPECT_EQ(BytesInBlock(block + position), static_cast<int64_t>(size - position)) << size;
      EXPECT_LT(BytesInBlock(block - 1), 0) << size;
      EXPECT_LT(BytesInBlock(block + size + 1), 0) << size;
      platform::FoundBlock found = platform::FindBlock(block);
      EXPECT_EQ(found.state, BlockState::kInUse);
      EXPECT_EQ(found.size, size);
      EXPECT_EQ(found.heap, 7);
      EXPECT_EQ(platform::FindBlock(block + 16).state, BlockState::kUnknown) << size;
    }
    for (auto [block, size] : blocks) Give(heap, block);
    for (auto [block, size] : blocks) {
      EXPECT_LT(BytesInBlock(block), 0);
      EXPECT_EQ(platform::FindBlock(block).state, BlockState::kFree);
    }
  }
}

// Compares two heaps with a plain list of the blocks that they have handed out.
TEST(BlockHeap, StaysTrueToALongHistory) {
  struct Live {
    size_t size;
    int heap;
    char fill;
  };
  BlockHeap heaps[]{BlockHeap(0), BlockHeap(1)};
  std::map<char*, Live> live;
  std::mt19937 random(5);
  auto is_as_left = [&](char* block, const Live& about) {
    // The next live block of either heap bounds this one: it must start at least 42 bytes after
    // this block's end, so neighbours can't overlap.
    auto next = live.upper_bound(block);
    return BytesInBlock(block) == static_cast<int64_t>(about.size) &&
           BytesInBlock(block + about.size / 2) == static_cast<int64_t>(about.size - about.size / 2) &&
           (about.size == 0 || (block[0] == about.fill && block[about.size - 1] == about.fill)) &&
           (next == live.end() || next->first - block >= static_cast<ptrdiff_t>(about.size) + 42);
  };

  for (int step = 0; step < 200000; ++step) {
    // Ending one heap must make exactly its own blocks unknown, while those of the other stay
    // valid. This happens about 20 times in the 200000 steps.
    if (random() % 10000 == 0) {
      int ended = random() % 2;
      heaps[ended].GiveAll();
      for (auto& [block, about] : live) ASSERT_EQ(BytesInBlock(block) < 0, about.heap == ended);
      std::erase_if(live, [&](const auto& entry) { return entry.second.heap == ended; });
    }
    bool is_growing = step / 20000 % 2 == 0;
    if (live.empty() || random() % 100 < (is_growing ? 60u : 40u)) {
      // About 49 of 50 sizes are below 400, nearly all others below 40000, and about 1 in 2500 may
      // reach almost 3000000. The fill is odd and so never 0, which keeps it distinct from fresh
      // memory.
      Live about{random() % (random() % 50   ? 400
                             : random() % 50 ? 40000
                                             : 3000000),
                 static_cast<int>(random() % 2), static_cast<char>(step | 1)};
      char* block = static_cast<char*>(heaps[about.heap].Get(about.size));
      ASSERT_NE(block, nullptr);
      ASSERT_TRUE(IsZero(block, about.size));
      std::memset(block, about.fill, about.size);
      ASSERT_TRUE(live.emplace(block, about).second);
    } else {
      // Picks a random address in the live range and takes the first block at or above it. The + 1
      // lets the highest block be chosen, and the lookup can't run past the end.
      auto entry =
          live.lower_bound(live.begin()->first + random() % (live.rbegin()->first - live.begin()->first + 1));
      auto [block, about] = *entry;
      ASSERT_TRUE(is_as_left(block, about));
      Give(heaps[about.heap], block);
      ASSERT_LT(BytesInBlock(block), 0);
      live.erase(entry);
    }
  }
  for (auto& [block, about] : live) ASSERT_TRUE(is_as_left(block, about));
}

TEST(BlockHeap, ASpoiledBlockIsGoneButKeepsItsMemory) {
  BlockHeap heap(1);
  for (size_t size : {0, 100, 100000}) {
    char* block = static_cast<char*>(heap.Get(size));
    std::memset(block, 7, size);
    heap.Spoil(block, platform::FindBlock(block));
    EXPECT_LT(BytesInBlock(block), 0);
    platform::FoundBlock found = platform::FindBlock(block);
    EXPECT_EQ(found.state, BlockState::kSpoiled);
    EXPECT_EQ(found.size, size);
    // The spoiled block must not be handed out again, or its contents, compared below, would be
    // cleared.
    EXPECT_NE(heap.Get(size), block);
    EXPECT_EQ(std::string_view(block, size), std::string(size, 7));
  }
}

TEST(BlockHeap, GivesMemoryBackToTheHost) {
  BlockHeap heap(1);
  for (size_t size : {100, 20000, 10000000}) {
    std::vector<char*> blocks, some;
    for (size_t total = 0; total < 300000000; total += size) {
      blocks.push_back(static_cast<char*>(heap.Get(size)));
      *blocks.back() = 1;
      // Samples about one block per 10000 bytes: with size 100 every hundredth block, with the
      // larger sizes each one.
      if (total % 10000 < size) some.push_back(blocks.back());
    }
    EXPECT_EQ(CountPresent(some), some.size());
    for (char* block : blocks) Give(heap, block);
    // The heap may keep some memory for reuse, but less than a quarter of the sampled pages.
    EXPECT_LT(CountPresent(some), some.size() / 4) << size;
  }
}

TEST(BlockHeap, ZeroesMemoryThatAHostHadLocked) {
  constexpr size_t kSize = 10000000;
  BlockHeap heap(1);
  char* locked = static_cast<char*>(heap.Get(kSize));
  // Linux refuses MADV_DONTNEED for locked pages, so a heap that counted on dropped pages coming
  // back as zeros would return these sevens.
  std::memset(locked, 7, kSize);
  if (syscall(SYS_mlock, locked, 1) != 0) GTEST_SKIP();  // the sanitizers' mlock does nothing
  Give(heap, locked);
  EXPECT_TRUE(IsZero(static_cast<char*>(heap.Get(kSize)), kSize));
  syscall(SYS_munlock, locked, 1);
  heap.GiveAll();
}

TEST(BlockHeap, AnswersNullWithoutMemory) {
  BlockHeap heap(1);
  // The first size leaves no room to add a header without overflow; the second can be computed
  // with but exceeds the address space.
  EXPECT_EQ(heap.Get(~size_t{0}), nullptr);
  EXPECT_EQ(heap.Get(size_t{1} << 50), nullptr);
  platform::PlanFailure({.operation = platform::Operation::kHeap, .name_part = {}, .pass = 1, .fail = 1});
  EXPECT_NE(heap.Get(10), nullptr);
  EXPECT_EQ(heap.Get(10), nullptr);
  EXPECT_NE(heap.Get(10), nullptr);
  platform::ClearFailurePlan();
  heap.GiveAll();
}

}  // namespace
