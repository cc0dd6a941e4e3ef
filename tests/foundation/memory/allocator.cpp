/*
 * Tests the heap of an instance: layout and counters of its blocks, detection of damage, automatic
 * checks, and separation between instances. Each block lies between a header and a trailer that
 * link it to the older and the newer block, and the checks follow these links. The tests damage
 * single fields through raw offsets, then compare the answers and the message boxes caught by
 * boxes_. Restart gives a fresh instance whose CHKHEAP value decides when the heap is checked
 * without being asked.
 */
#include "program/runtime/instance.h"
#include "zqkrnl/mem.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstring>
#include <thread>

#include "foundation/memory/live_records.h"
#include "platform/clock.h"
#include "platform/failure_plan.h"
#include "platform/test_hooks.h"
#include "siblings/test_hooks.h"
#include "siblings/trace.h"
#include "tests/support/instance.h"
#include "tests/support/shown_boxes.h"

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::StartsWith;

namespace {

// Size of the header before a block. Seen from the block, it holds the state at -32, the caller at
// -24, the older link at -16, the size at -8 and the size of the older block at -4.
constexpr int kHeader = 32;

char* Bytes(void* block) { return static_cast<char*>(block); }

// Copies the bytes because trailer fields are often unaligned: behind a block of 5 bytes the link
// starts at offset 7.
template <class T>
T ReadAt(const void* address) {
  T value;
  std::memcpy(&value, address, sizeof value);
  return value;
}
template <class T>
void WriteAt(void* address, T value) {
  std::memcpy(address, &value, sizeof value);
}

std::string Hex(const void* address) {
  char text[9];
  // Just the lower 32 bits appear in the messages, as eight digits; the array has room for these
  // and the terminator.
  std::snprintf(text, sizeof text, "%08X", static_cast<uint32_t>(reinterpret_cast<uintptr_t>(address)));
  return text;
}

// Returns the message about a damaged block, up to the block's size.
std::string Damage(const void* block, const void* position, size_t size) {
  return "A memory block is corrupted.\nBlock address = " + Hex(block) +
         "\nError position = " + Hex(position) + "\nBlock size = " + std::to_string(size) + " bytes.\n";
}

// Returns a copy, so that values taken before some calls do not change with them.
_MemHeapInfoS Counters() { return *MemGetHeapInfoP(); }

constexpr const char16_t* kChannels[] = {u"Memory\\Alloc", u"Memory\\Free", u"Memory\\New block"};

// An instance whose blocks are checked only when a test asks for it.
class Memory : public testing::Test {
 protected:
  Memory() { Restart(0); }
  ~Memory() override {
    // The levels are not tied to the instance and would stay on for the next test.
    for (const char16_t* channel : kChannels) siblings::TraceSetLevel(channel, 0);
  }
  // Starts a new instance with this value of the setting CHKHEAP.
  void Restart(int32_t heap_check) {
    instance_.reset();
    instance_.emplace("CHKHEAP=" + std::to_string(heap_check));
  }

  // Declared before instance_, so it is built first and destroyed last and still catches boxes
  // shown while the instance ends.
  ShownBoxes boxes_;
  std::optional<DataInstance> instance_;
};

TEST_F(Memory, BlocksAreAlignedZeroedAndFreedOnce) {
  // The second round may get memory that the first one filled with 0xA5, and must find it zeroed
  // all the same.
  for (int round = 0; round < 2; ++round) {
    std::vector<char*> blocks;
    // Even a size of 0 must give a block with an address of its own.
    for (uint32_t size : {0u, 0u, 1u, 16u, 100u, 4096u, 28630u, 28631u, 70000u, 5000000u}) {
      char* block = Bytes(MemAllocP(size));
      ASSERT_NE(block, nullptr) << size;
      EXPECT_THAT(blocks, testing::Not(testing::Contains(block)));
      EXPECT_EQ(reinterpret_cast<uintptr_t>(block) % 16, 0u);
      EXPECT_EQ(std::string_view(block, size).find_first_not_of('\0'), std::string_view::npos) << size;
      EXPECT_EQ(MemCheckStatusF(block), kSuccess);
      std::memset(block, 0xA5, size);
      blocks.push_back(block);
    }
    for (char* block : blocks) EXPECT_EQ(MemFreeF(block), kSuccess);
    // All blocks are freed before any is freed again, so no address can have been handed out anew.
    for (char* block : blocks) {
      EXPECT_EQ(MemFreeF(block), kAlreadyFreed);
      EXPECT_EQ(MemCheckStatusF(block), kAlreadyFreed);
    }
  }
  EXPECT_THAT(boxes_.Take(), IsEmpty());
}

TEST_F(Memory, ABlockCarriesItsOwnDescription) {
  char* first = Bytes(MemAllocP(5));
  char* second = Bytes(MemAllocNewP(7));
  EXPECT_EQ(ReadAt<uint32_t>(first - 32), 0x6969u);
  EXPECT_NE(ReadAt<void*>(first - 24), nullptr);  // the caller's code
  // MemAllocNewP notes no caller.
  EXPECT_EQ(ReadAt<void*>(second - 24), nullptr);
  EXPECT_EQ(ReadAt<char*>(second - 16), first - kHeader);  // the older block
  EXPECT_EQ(ReadAt<uint32_t>(first - 8), 5u);
  // The trailer starts right behind the data: two guard bytes at 5, then the link to the newer
  // block at 7.
  EXPECT_EQ(ReadAt<uint16_t>(first + 5), 0x0096);
  EXPECT_EQ(ReadAt<char*>(first + 7), second - kHeader);  // the newer block
  // The newest block has no newer one. Its size is 7, so the link lies at 7 + 2.
  EXPECT_EQ(ReadAt<char*>(second + 9), nullptr);
}

TEST_F(Memory, CountersFollowCallsAndBytes) {
  _MemHeapInfoS before = Counters();
  void* block = MemAllocP(100);
  MemAllocP(0);
  // Heap requests fail from here until the plan is cleared.
  platform::PlanFailure({.operation = platform::Operation::kHeap, .name_part = {}});
  EXPECT_EQ(MemAllocP(100), nullptr);
  platform::ClearFailurePlan();
  MemFreeF(block);
  MemFreeF(block);
  MemFreeF(nullptr);
  _MemHeapInfoS after = Counters();
  // Just the block of size 0 is left. It adds no user bytes, but 32 bytes of header and 10 of
  // trailer, which makes 42 gross bytes.
  EXPECT_EQ(after.blocks - before.blocks, 1u);
  EXPECT_EQ(after.user_bytes - before.user_bytes, 0u);
  EXPECT_EQ(after.gross_bytes - before.gross_bytes, 42u);
  // The failed call counts too.
  EXPECT_EQ(after.allocation_calls - before.allocation_calls, 3u);
  // Of the three calls of MemFreeF, two are counted.
  EXPECT_EQ(after.free_calls - before.free_calls, 2u);
}

TEST_F(Memory, WhatIsNoBlockOfTheInstanceIsRefusedWithoutBeingRead) {
  static char host_record[64];
  char on_stack[64];
  void* block = MemAllocP(100);
  void* exported_object = NewRecordMemory(100);
  // Static memory, the stack, the inside of a block, the byte before it, an object from another
  // allocator, and two addresses that cannot be read at all. The very last is a multiple of 16, so
  // alignment alone does not rule it out.
  for (void* pointer :
       {static_cast<void*>(host_record + 32), static_cast<void*>(on_stack + 32),
        static_cast<void*>(Bytes(block) + 16), static_cast<void*>(Bytes(block) - 1), exported_object,
        reinterpret_cast<void*>(1), reinterpret_cast<void*>(~uintptr_t{15})}) {
    EXPECT_EQ(MemCheckStatusF(pointer), kBadParameter);
    EXPECT_EQ(MemFreeF(pointer), kAlreadyFreed);
    // The two calls above show one box between them.
    EXPECT_THAT(boxes_.TakeTexts(),
                ElementsAre(StartsWith(Damage(pointer, nullptr, 0) + "Caller = 00000000")));
    EXPECT_EQ(MemReallocP(pointer, 10), nullptr);
    EXPECT_EQ(boxes_.Take().size(), 1u);
  }
  EXPECT_EQ(MemFreeF(nullptr), kBadParameter);
  EXPECT_EQ(MemCheckStatusF(nullptr), kBadParameter);
  EXPECT_EQ(MemFreeF(block), kSuccess);
  DeleteRecordMemory(exported_object);
}

TEST_F(Memory, AnOverrunIsFoundByTheCheckAndByTheFree) {
  MemAllocP(10);
  char* block = Bytes(MemAllocP(6));
  MemAllocP(10);
  // Fills the six bytes exactly, without the terminator, so this is no overrun yet.
  std::memcpy(block, u"abc", 6);
  MemChkHeapV();
  EXPECT_THAT(boxes_.Take(), IsEmpty());

  // The first byte past the data belongs to the guard.
  block[6] = 1;
  uint32_t blocks = Counters().blocks;
  MemChkHeapV();
  EXPECT_THAT(boxes_.TakeTexts(),
              ElementsAre(testing::AllOf(StartsWith(Damage(block, block + 6, 6)), HasSubstr("\"abc\""))));
  // The free finds the damage, leaves the block in the counters and shows no second box.
  EXPECT_EQ(MemFreeF(block), kAlreadyFreed);
  EXPECT_THAT(boxes_.Take(), IsEmpty());
  EXPECT_EQ(Counters().blocks, blocks);

  MemChkHeapV();
  // After the refused free, the check places the error at the header and no longer at byte 6. This
  // check also takes the block out of the live ones.
  EXPECT_THAT(boxes_.TakeTexts(), ElementsAre(StartsWith(Damage(block, block - kHeader, 6))));
  EXPECT_FALSE(IsLive(block, 1));
  EXPECT_EQ(MemCheckStatusF(block), kAlreadyFreed);
  EXPECT_EQ(MemFreeF(block), kAlreadyFreed);
  EXPECT_THAT(boxes_.Take(), IsEmpty());
}

// Each part of a header and of a trailer is overwritten with values that a careless reader would follow.
TEST_F(Memory, DamagedBlocksAreReportedAndNeverFollowed) {
  // The offset says where the value is written, the position where the error is reported, both
  // counted from the block. Damage to a header is reported at its start, -32, and damage to a
  // trailer at the field itself.
  struct {
    const char* part;
    int offset, position;
    uint64_t value;
    size_t width;
    ResultCode free_answer;
    bool free_shows;
  } cases[] = {
      {"state", -32, -32, 0x1234, 4, kAlreadyFreed, true},
      {"older link, wild", -16, -32, 0x4141414141414141, 8, kAlreadyFreed, false},
      {"older link, null page", -16, -32, 8, 8, kAlreadyFreed, false},
      {"older size", -4, -32, 0xFFFFFFFF, 4, kAlreadyFreed, false},
      {"size", -8, -32, 0xFFFFFFFF, 4, kAlreadyFreed, false},
      {"guard", 100, 100, 0, 2, kAlreadyFreed, false},
      {"newer link, wild", 102, 102, 0x4141414141414141, 8, kAlreadyFreed, false},
      {"newer link, null", 102, 102, 0, 8, kAlreadyFreed, false},
  };
  for (const auto& damage : cases) {
    SCOPED_TRACE(damage.part);
    Restart(0);
    void* older = MemAllocP(100);
    // The middle one of three, so both links lead to real blocks before the damage.
    char* block = Bytes(MemAllocP(100));
    void* newer = MemAllocP(100);
    std::memcpy(block + damage.offset, &damage.value, damage.width);
    MemChkHeapV();
    EXPECT_THAT(boxes_.TakeTexts(), ElementsAre(StartsWith(Damage(block, block + damage.position, 100))));
    EXPECT_EQ(MemFreeF(block), damage.free_answer);
    // Compares a count with a bool: one box if free_shows is set, else none.
    EXPECT_EQ(boxes_.Take().size(), damage.free_shows);
    // The answers from here on are not checked; these calls must merely get past the damage
    // without crashing.
    MemFreeF(older);
    MemFreeF(newer);
    MemChkHeapV();
    MemGetNewBlockCountUl();
    MemEmptyNewBlkListV();
    boxes_.Take();
  }
}

TEST_F(Memory, ALinkThatLeadsInACircleEndsTheWalk) {
  MemAllocP(10);
  char* block = Bytes(MemAllocP(100));
  // Lets the older link of the block point back to the block itself.
  WriteAt(block - 16, block - kHeader);
  // The walk starts at the newest block, counts it and stops at the bad link; the block of 10
  // bytes is no longer reached.
  EXPECT_EQ(MemGetNewBlockCountUl(), 1u);
  MemChkHeapV();
  EXPECT_THAT(boxes_.TakeTexts(), ElementsAre(StartsWith(Damage(block, block - kHeader, 100))));
}

TEST_F(Memory, ALinkToAFreedBlockIsDamage) {
  char* block = Bytes(MemAllocP(100));
  char* freed = Bytes(MemAllocP(100));
  // The link to the newer block, at 100 + 2, while that block still lives.
  auto old_link = ReadAt<void*>(block + 102);
  MemAllocP(100);
  MemFreeF(freed);
  // Freeing the neighbour has changed this link. The old value looks plausible but leads to a
  // block that is gone.
  WriteAt(block + 102, old_link);
  EXPECT_EQ(MemFreeF(block), kAlreadyFreed);
}

TEST_F(Memory, ReallocationKeepsContentsAndCaller) {
  // Reallocating null allocates a new block.
  char* block = Bytes(MemReallocP(nullptr, 4));
  ASSERT_NE(block, nullptr);
  std::memcpy(block, "text", 4);
  auto caller = ReadAt<void*>(block - 24);
  EXPECT_EQ(MemReallocP(block, 4), block);
  // A smaller size returns the same block and loses nothing: all four letters are still there
  // after the growth below.
  EXPECT_EQ(MemReallocP(block, 1), block);

  char* larger = Bytes(MemReallocP(block, 40000));
  ASSERT_NE(larger, nullptr);
  // The bytes gained by growing are zero.
  EXPECT_EQ(std::string_view(larger, 40000), "text" + std::string(39996, '\0'));
  // The new block still names the caller of the first allocation.
  EXPECT_EQ(ReadAt<void*>(larger - 24), caller);
  EXPECT_EQ(MemCheckStatusF(block), kAlreadyFreed);

  platform::PlanFailure({.operation = platform::Operation::kHeap, .name_part = {}});
  // When growing fails, the old block remains valid and the caller still has to free it.
  EXPECT_EQ(MemReallocP(larger, 50000), nullptr);
  platform::ClearFailurePlan();
  EXPECT_EQ(MemFreeF(larger), kSuccess);
}

TEST_F(Memory, SizesThatDoNotFitAreRefused) {
  // The size arrives with 64 bits and is refused; cut to 32 bits it would become 0 and seem to
  // fit.
  EXPECT_EQ(MemAllocP(uint64_t{1} << 32), nullptr);
  // Turns into a huge size when taken as unsigned.
  EXPECT_EQ(MemAllocP(int64_t{-1}), nullptr);
  void* block = MemAllocP(10);
  EXPECT_EQ(MemReallocP(block, uint64_t{1} << 32), nullptr);
  EXPECT_EQ(MemCheckStatusF(block), kSuccess);
  // With its header and trailer, this block takes more bytes than 32 bits can count.
  if (char* largest = Bytes(MemAllocP(0xFFFFFFF0u))) {
    // 0xFFFFFFF0 + 42 is 0x10000001A, 26 more than 32 bits can hold. If the host cannot supply so
    // much, this part is skipped.
    EXPECT_TRUE(IsLive(largest, 0xFFFFFFF0u));
    largest[0xFFFFFFEF] = 1;
    EXPECT_EQ(MemFreeF(largest), kSuccess);
  }
}

TEST_F(Memory, NewBlocksAreThoseSinceTheLastMark) {
  siblings::TraceSetLevel(u"Memory\\New block", 1);
  Restart(0);
  std::vector<siblings::TraceLine> lines;
  siblings::TraceCollectLines(&lines);
  MemAllocP(10);
  EXPECT_GT(MemGetNewBlockCountUl(), 0u);
  // Sets the mark: blocks allocated before it no longer count as new.
  MemEmptyNewBlkListV();
  EXPECT_EQ(MemGetNewBlockCountUl(), 0u);

  char* block = Bytes(MemAllocP(4));
  std::memcpy(block, u"ab", 4);
  EXPECT_EQ(MemGetNewBlockCountUl(), 1u);
  MemDispNewBlkV();
  siblings::TraceCollectLines(nullptr);
  ASSERT_EQ(lines.size(), 1u);
  EXPECT_EQ(lines[0].channel, u"Memory\\New block");
  std::string text = platform::Utf8(lines[0].text);
  EXPECT_THAT(text,
              StartsWith("New block. Block address = " + Hex(block) + " Block size = 4 bytes. Caller = "));
  // The four bytes are shown as two characters of UTF-16.
  EXPECT_THAT(text, HasSubstr("Content = \"ab\"\n"));

  MemFreeF(block);
  EXPECT_EQ(MemGetNewBlockCountUl(), 0u);
}

TEST_F(Memory, AllocationsAndFreesAreTraced) {
  siblings::TraceSetLevel(u"Memory\\Alloc", 1);
  siblings::TraceSetLevel(u"Memory\\Free", 1);
  Restart(2);
  std::vector<siblings::TraceLine> lines;
  siblings::TraceCollectLines(&lines);
  void* block = MemAllocP(10);
  MemFreeF(block);
  siblings::TraceCollectLines(nullptr);
  // Level 2 checks the heap on both calls, yet these checks add no lines of their own.
  ASSERT_EQ(lines.size(), 2u);
  for (int i : {0, 1}) {
    std::string text = platform::Utf8(lines[i].text);
    EXPECT_THAT(text, StartsWith(i == 0 ? "A block of 10 bytes is allocated. Caller = "
                                        : "A block of 10 bytes is freed."));
    EXPECT_THAT(text, HasSubstr("Block address = " + Hex(block)));
  }
}

// ---- When blocks are checked without being asked

TEST_F(Memory, CheckOnEveryCall) {
  Restart(2);
  // Index 10 is the first guard byte behind the 10 bytes of data.
  Bytes(MemAllocP(10))[10] = 1;
  MemAllocP(10);
  EXPECT_EQ(boxes_.Take().size(), 1u);
  MemFreeF(MemAllocP(10));
  // One box for the allocation and one for the free: the damaged block is reported anew by each
  // check.
  EXPECT_EQ(boxes_.Take().size(), 2u);
}

TEST_F(Memory, CheckAfterManyCallsAndFiveSeconds) {
  // Starts 256 milliseconds before the wrap, so the elapsed time must be computed without regard
  // to overflow.
  platform::SetClock({}, 0xFFFFFF00);  // the tick count wraps on the way
  Restart(1);
  Bytes(MemAllocP(10))[10] = 1;
  for (int call = 0; call < 1000; ++call) MemAllocP(10);
  // Exactly 5000 milliseconds are not enough despite the many calls; the one millisecond added
  // below makes the difference.
  platform::MoveClock(5000);
  MemAllocP(10);
  EXPECT_THAT(boxes_.Take(), IsEmpty());
  platform::MoveClock(1);
  MemAllocP(10);
  EXPECT_EQ(boxes_.Take().size(), 1u);
  platform::MoveClock(6000);
  // Now the time has long passed but the calls are too few: the first 501 after a check bring
  // none, the next one does.
  for (int call = 0; call < 501; ++call) MemAllocP(10);
  EXPECT_THAT(boxes_.Take(), IsEmpty());
  MemAllocP(10);
  EXPECT_EQ(boxes_.Take().size(), 1u);
  platform::RunClock();
}

TEST_F(Memory, ALargeHeapIsCheckedInParts) {
  constexpr int kBlocks = 20000;
  platform::SetClock({}, 0);
  Restart(1);
  std::vector<char*> blocks(kBlocks);
  for (char*& block : blocks) block = Bytes(MemAllocP(10));
  const auto work = [&](uint32_t milliseconds) {
    platform::MoveClock(milliseconds);
    // These 600 calls exceed the number that must pass between two checks.
    for (int call = 0; call < 300; ++call) MemFreeF(MemAllocP(10));
  };
  // Block 100 is among the oldest, while a check begins at the newest, so several parts are needed
  // to reach it.
  blocks[100][10] = 1;  // an old one, far from where a check begins
  int parts = 0;
  // The first wait starts the check. Between its parts 100 milliseconds are enough, far less than
  // the five seconds before a new check.
  for (work(6000); boxes_.Take().empty(); work(100)) {
    ASSERT_LT(++parts, 100);
    // The blocks around the place where the last part of the check has stopped are freed, so that the next
    // part must find another one.
    for (int block = kBlocks - parts * 5000 - 50; block < kBlocks - parts * 5000 + 50; ++block)
      if (block > 200) MemFreeF(blocks[block]);
  }
  EXPECT_GE(parts, 3);
  work(100);
  // The check goes on behind the damage without reporting it again.
  EXPECT_THAT(boxes_.Take(), IsEmpty());
  platform::RunClock();
}

TEST_F(Memory, NoCheckWithoutALevel) {
  // Zero and negative values both turn the automatic check off.
  for (int32_t level : {0, -3}) {
    Restart(level);
    Bytes(MemAllocP(10))[10] = 1;
    for (int call = 0; call < 1000; ++call) MemAllocP(10);
    EXPECT_THAT(boxes_.Take(), IsEmpty());
  }
}

// The box is shown by code that allocates, on a heap that is checked on every call.
TEST_F(Memory, AReportMayAllocate) {
  // Static, because the lambda below captures nothing and can still reach it.
  static int calls;
  calls = 0;
  Restart(2);
  Bytes(MemAllocP(10))[10] = 1;
  CurrentProgram()->redirection.message_box = [](void*, WindowHandle, const char16_t*, const char16_t*,
                                                 uint32_t) {
    ++calls;
    EXPECT_EQ(MemFreeF(MemAllocP(100)), kSuccess);
    return int32_t{kAnswerOk};
  };
  MemAllocP(10);
  // The calls made inside the box would each check the damaged heap; one box in all means that
  // they do not report again.
  EXPECT_EQ(calls, 1);
}

// ---- Instances

TEST_F(Memory, WithoutAnInstanceNothingIsAllocatedOrFreed) {
  void* block = MemAllocP(10);
  instance_.reset();
  boxes_.Take();
  EXPECT_EQ(MemAllocP(10), nullptr);
  EXPECT_THAT(boxes_.TakeTexts(), ElementsAre(HasSubstr("Module = MEMALLOC.\nCode = 4\nInfo = []")));
  // The block went with its instance, as IsLive confirms below; without an instance the free still
  // answers with success.
  EXPECT_EQ(MemFreeF(block), kSuccess);
  EXPECT_EQ(MemGetHeapInfoP(), nullptr);
  EXPECT_FALSE(IsLive(block, 1));
}

TEST_F(Memory, EveryInstanceHasItsOwnBlocks) {
  MisSetMultiThreadV();
  void* block = MemAllocP(100);
  _MemHeapInfoS before = Counters();
  std::thread([&] {
    DataInstance other;
    // IsLive and MemCheckStatusF know the blocks of all instances, but only the owner may free
    // one. For another thread's instance it is refused like a foreign pointer.
    EXPECT_TRUE(IsLive(block, 100));
    EXPECT_EQ(MemCheckStatusF(block), kSuccess);
    EXPECT_EQ(MemFreeF(block), kAlreadyFreed);
    EXPECT_THAT(boxes_.TakeTexts(), ElementsAre(StartsWith(Damage(block, nullptr, 0))));
    MemAllocP(100);
  }).join();
  // Neither the refused free nor the other thread's allocation may change these counters.
  EXPECT_EQ(std::memcmp(&before, MemGetHeapInfoP(), sizeof before), 0);
  EXPECT_EQ(MemFreeF(block), kSuccess);
}

TEST_F(Memory, InstancesWorkSideBySide) {
  MisSetMultiThreadV();
  NewRecordMemory(1);
  std::vector<std::thread> threads;
  std::atomic<void*> shown{nullptr};  // a block of some thread, which the others ask about
  for (int number = 0; number < 16; ++number) {
    threads.emplace_back([&, number] {
      DataInstance instance;
      uint32_t at_first = Counters().blocks;
      std::vector<char*> blocks(200);
      for (uint32_t step = 0; step < 20000; ++step) {
        // 7919 and 200 have no common factor, so any 200 steps in a row visit each slot once: step
        // 0 takes slot 0, step 1 slot 119.
        char*& block = blocks[step * 7919 % blocks.size()];
        if (block) {
          // The first byte holds the thread's number, so a block given to two threads would be
          // noticed here.
          ASSERT_EQ(*block, static_cast<char>(number));
          ASSERT_EQ(MemFreeF(block), kSuccess);
        }
        // Sizes run from 1 to 500, and up to 100000 on every hundredth step.
        block = Bytes(MemAllocP(1 + step * 31 % (step % 100 ? 500 : 100000)));
        ASSERT_NE(block, nullptr);
        *block = static_cast<char>(number);
        // Publishes the own block and asks about one of another thread, which may be freed at this
        // moment. Either answer is right, so it is ignored.
        IsLive(shown.exchange(block), 8);
        if (step % 64 == 0) DeleteRecordMemory(NewRecordMemory(step % 300));
      }
      // 20000 steps fill all 200 slots, and the blocks that the instance had at the start are
      // still there.
      ASSERT_EQ(Counters().blocks, at_first + blocks.size());
      MemChkHeapV();
    });
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_THAT(boxes_.Take(), IsEmpty());
}

TEST_F(Memory, AllBlocksOfTheInstanceCanBeFreedAtOnce) {
  void* small = MemAllocP(10);
  void* large = MemAllocP(1000000);
  MemFreeAllBlkV(1);
  EXPECT_EQ(Counters().blocks, 0u);
  // With 1 the counters drop to zero but the blocks live on; the call with 0 really frees them.
  EXPECT_TRUE(IsLive(small, 10));
  MemFreeAllBlkV(0);
  EXPECT_FALSE(IsLive(small, 10));
  EXPECT_FALSE(IsLive(large, 10));
}

// ---- Objects that other modules allocate

TEST_F(Memory, ObjectsHaveAtLeastOneByte) {
  void* object = ZqMemNewP(0);
  // A request for 0 bytes gives an object of at least one.
  EXPECT_TRUE(IsLive(object, 1));
  ZqMemDeleteV(nullptr);
  ZqMemDeleteV(object);
  EXPECT_THAT(boxes_.Take(), IsEmpty());
  // The second delete of the same object is reported and does no further harm; deleting null is
  // silent.
  ZqMemDeleteV(object);
  EXPECT_THAT(boxes_.TakeTexts(), ElementsAre(HasSubstr("Module = ZqMemory.\nCode = 2\nInfo = [72]")));
}

TEST_F(Memory, WithoutMemoryObjectsFollowTheNewHandlerMode) {
  static int handler_calls;
  handler_calls = 0;
  std::set_new_handler([] { ++handler_calls; });
  platform::PlanFailure({.operation = platform::Operation::kHeap, .name_part = {}});
  EXPECT_EQ(ZqMemQueryNewHandlerV(), kNewHandlerCall);
  // The handler is called once and null is returned, unlike operator new, which would try again
  // after each call.
  EXPECT_EQ(ZqMemNewP(10), nullptr);
  EXPECT_EQ(handler_calls, 1);
  EXPECT_THAT(boxes_.Take(), IsEmpty());

  EXPECT_EQ(ZqMemSetNewHandlerV(kNewHandlerReport), kNewHandlerCall);
  EXPECT_EQ(ZqMemNewP(10), nullptr);
  EXPECT_THAT(boxes_.TakeTexts(), ElementsAre(HasSubstr("Module = ZqMemory.\nCode = 1\nInfo = [1]")));

  EXPECT_EQ(ZqMemSetNewHandlerV(kNewHandlerThrow), kNewHandlerReport);
  EXPECT_THROW(ZqMemNewP(10), std::bad_alloc);
  // With an unknown mode the result is null, and the handler is not called, as the count below
  // shows.
  ZqMemSetNewHandlerV(7);
  EXPECT_EQ(ZqMemNewP(10), nullptr);
  EXPECT_EQ(handler_calls, 1);
  platform::ClearFailurePlan();
}

}  // namespace
