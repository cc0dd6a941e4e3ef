/*
 * Tests the checks for bad pointers, the plain allocator and the movable global memory. The checks
 * are asked about mapped pages, stacks, constants and heap blocks, and have to answer without a
 * crash and without changing what they look at. Pages provides memory whose neighbours on both
 * sides can't be accessed, so that a range one byte too long is noticed. The global memory tests
 * follow a handle through locking, resizing, freeing and its handover to the clipboard.
 */
#include "platform/memory.h"

#include <gtest/gtest.h>
#include <sys/mman.h>
#include <ucontext.h>

#include <cstring>
#include <thread>

#include "platform/failure_plan.h"
#include "platform/heap.h"

using namespace platform;

namespace {

constexpr size_t kPage = 4096;
constexpr char16_t kConstant[] = u"constant";
char16_t variable[] = u"variable";

// Two pages with the given rights between pages without any.
class Pages {
 public:
  // Reserves four pages without rights and opens the middle two, so the outer ones stay as
  // barriers.
  explicit Pages(int first, int second)
      : start_(static_cast<char*>(mmap(nullptr, 4 * kPage, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0))) {
    mprotect(start_ + kPage, kPage, first);
    mprotect(start_ + 2 * kPage, kPage, second);
  }
  ~Pages() { munmap(start_, 4 * kPage); }
  // A copy would unmap the same pages a second time.
  Pages(const Pages&) = delete;
  char* first() const { return start_ + kPage; }
  char* end() const { return start_ + 3 * kPage; }

 private:
  char* start_;
};

TEST(MemoryCheck, TellsWhatCanBeWritten) {
  constexpr int kWrite = PROT_READ | PROT_WRITE;
  Pages writable(kWrite, kWrite), half(kWrite, PROT_READ);
  int on_stack[100] = {};
  auto on_heap = std::make_unique<char[]>(3000000);
  std::memset(writable.first(), 7, 2 * kPage);
  // Null is bad even for no bytes at all, while any other address is good for none. The range
  // "around the end" wraps past the highest address to a small one, so a check that only compares
  // its end would be fooled. Constants and code can be read but not written, which must count as
  // bad.
  struct {
    const char* what;
    const void* pointer;
    size_t size;
    bool is_bad;
  } cases[] = {
      {"null", nullptr, 0, true},
      {"small number", reinterpret_cast<void*>(44), 1, true},
      {"nothing of anything", reinterpret_cast<void*>(44), 0, false},
      {"host's half", reinterpret_cast<void*>(~uintptr_t{0} << 47), 1, true},
      {"last byte", reinterpret_cast<void*>(~uintptr_t{0}), 1, true},
      {"around the end", reinterpret_cast<void*>(~uintptr_t{0}), 100, true},
      {"stack", on_stack, sizeof on_stack, false},
      {"beyond the stack", on_stack, size_t{1} << 46, true},
      {"host's heap", on_heap.get(), 3000000, false},
      {"variable", variable, sizeof variable, false},
      {"constant", kConstant, sizeof kConstant, true},
      {"code", reinterpret_cast<const void*>(&IsBadOutsideBlocks), 1, true},
      {"page to its end", writable.first(), 2 * kPage, false},
      {"page and one byte", writable.first(), 2 * kPage + 1, true},
      {"read-only second page", half.first(), kPage + 1, true},
      {"before it", half.first(), kPage, false},
  };
  for (const auto& test : cases) EXPECT_EQ(IsBadWritePtr(test.pointer, test.size), test.is_bad) << test.what;
  // The check must not leave a trace, not even by writing to the bytes it tries.
  EXPECT_EQ(std::string_view(writable.first(), 2 * kPage), std::string(2 * kPage, 7));
}

TEST(MemoryCheck, TellsWhichTextsCanBeRead) {
  Pages pages(PROT_READ | PROT_WRITE, PROT_READ | PROT_WRITE);
  for (char* byte = pages.first(); byte < pages.end(); ++byte) *byte = 'x';
  // Points the given number of 2-byte characters before the barrier: last(10) is 20 bytes away,
  // and last(3000) is 6000, so that text starts in the first page and runs into the second.
  auto last = [&](size_t length) { return reinterpret_cast<char16_t*>(pages.end()) - length; };
  EXPECT_TRUE(IsBadStringPtrW(last(10), 65535));
  // The limit of 10 ends exactly at the barrier, so the missing terminator doesn't matter.
  EXPECT_FALSE(IsBadStringPtrW(last(10), 10));
  EXPECT_TRUE(IsBadStringPtrW(last(3000), 65535));
  *last(1) = 0;
  EXPECT_FALSE(IsBadStringPtrW(last(10), 65535));
  EXPECT_FALSE(IsBadStringPtrW(last(3000), 65535));

  char16_t on_stack[] = u"stack";
  EXPECT_FALSE(IsBadStringPtrW(on_stack, 65535));
  EXPECT_FALSE(IsBadStringPtrW(kConstant, 65535));
  EXPECT_FALSE(IsBadStringPtrW(variable, 65535));
  EXPECT_TRUE(IsBadStringPtrW(nullptr, 65535));
  EXPECT_TRUE(IsBadStringPtrW(reinterpret_cast<char16_t*>(44), 65535));

  BlockHeap heap(1);
  auto* block = static_cast<char16_t*>(heap.Get(20));
  // The 20 bytes arrive zeroed, so the text is empty and ends at once.
  EXPECT_FALSE(IsBadStringPtrW(block, 65535));
  std::fill_n(block, 10, u'x');
  // The block's end bounds the search, even if the memory behind it can be read.
  EXPECT_TRUE(IsBadStringPtrW(block, 65535));
  EXPECT_FALSE(IsBadStringPtrW(block, 10));
  heap.Give(block, FindBlock(block));
  EXPECT_TRUE(IsBadStringPtrW(block, 65535));
}

TEST(MemoryCheck, MemoryThatIsGoneIsBad) {
  auto pages = std::make_unique<Pages>(PROT_READ | PROT_WRITE, PROT_READ | PROT_WRITE);
  char* memory = pages->first();
  EXPECT_FALSE(IsBadWritePtr(memory, 10));
  // Unmaps the pages, so the same address must now be judged anew instead of by the answer given
  // before.
  pages.reset();
  EXPECT_TRUE(IsBadWritePtr(memory, 10));

  BlockHeap heap(1);
  char* block = static_cast<char*>(heap.Get(100));
  EXPECT_FALSE(IsBadWritePtr(block + 50, 50));
  // 50 + 51 passes the end of the 100 bytes by one.
  EXPECT_TRUE(IsBadWritePtr(block + 50, 51));
  heap.Give(block, FindBlock(block));
  EXPECT_TRUE(IsBadWritePtr(block, 1));
}

TEST(MemoryCheck, WhatLiesAboveAnotherStackIsNotGoodForThat) {
  // The coroutine's stack lies directly below a page without rights. A check that took everything
  // above the stack pointer for stack would call that page good.
  constexpr size_t kStack = 64 * kPage;
  auto memory =
      static_cast<char*>(mmap(nullptr, kStack + kPage, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0));
  mprotect(memory, kStack, PROT_READ | PROT_WRITE);
  // makecontext takes a plain function, so the lambda can't capture anything, and these have to be
  // static.
  static const char* no_access;
  static bool is_wild_bad, is_local_bad;
  no_access = memory + kStack;

  ucontext_t caller, coroutine;
  // makecontext needs a context that getcontext has filled in; only then are its stack and
  // successor replaced.
  getcontext(&coroutine);
  coroutine.uc_stack = {.ss_sp = memory, .ss_flags = 0, .ss_size = kStack};
  coroutine.uc_link = &caller;
  auto ask = [] {
    int local = 0;
    is_wild_bad = IsBadWritePtr(no_access, 1);
    is_local_bad = IsBadWritePtr(&local, sizeof local);
  };
  makecontext(&coroutine, ask, 0);
  // Returns when the lambda ends, by way of uc_link. Until then the memory is in use as a stack,
  // so it can't be unmapped earlier.
  swapcontext(&caller, &coroutine);
  munmap(memory, kStack + kPage);
  EXPECT_TRUE(is_wild_bad);
  EXPECT_FALSE(is_local_bad);
}

TEST(PlainMemory, ObeysTheFailurePlan) {
  PlanFailure({.operation = Operation::kMalloc, .fail = 1});
  EXPECT_EQ(PlainMalloc(10), nullptr);
  void* block = PlainMalloc(10);
  EXPECT_NE(block, nullptr);
  PlainFree(block);
  ClearFailurePlan();
}

// ---- Global memory

TEST(GlobalMemory, AnswersExactlyTheSizeAskedFor) {
  for (size_t size : {0, 1, 5, 100000}) {
    Handle block = GlobalAlloc(GMEM_MOVEABLE | GMEM_ZEROINIT, size);
    ASSERT_NE(block, nullptr);
    EXPECT_EQ(GlobalSize(block), size);
    char* data = static_cast<char*>(GlobalLock(block));
    ASSERT_NE(data, nullptr);
    EXPECT_EQ(std::string(data, size), std::string(size, '\0'));
    EXPECT_EQ(GlobalLock(block), data);
    // Two locks need two unlocks: the first leaves a count of 1, the second reaches 0 and returns
    // false. A further unlock returns false as well and must not push the count below 0, or the
    // next lock would go wrong.
    EXPECT_TRUE(GlobalUnlock(block));  // true, since it is still locked once
    EXPECT_FALSE(GlobalUnlock(block));
    EXPECT_FALSE(GlobalUnlock(block));
    EXPECT_EQ(GlobalLock(block), data);
    // The block is locked once at this point, which doesn't keep it from being freed. Null means
    // success; a handle returned means failure, as in the second attempt.
    EXPECT_EQ(GlobalFree(block), nullptr);
    EXPECT_EQ(GlobalLock(block), nullptr);
    EXPECT_EQ(GlobalFree(block), block);
    EXPECT_EQ(GetLastError(), kErrorInvalidHandle);
  }
}

TEST(GlobalMemory, KeepsItsContentsWhenItsSizeChanges) {
  Handle block = GlobalAlloc(GMEM_MOVEABLE, 4);
  std::memcpy(GlobalLock(block), "text", 4);
  EXPECT_EQ(GlobalReAlloc(block, 100000, GMEM_MOVEABLE), block);
  // The pointer is fetched again after each change of size, since the data may have moved while
  // the handle stayed the same. What was added reads as zeros.
  EXPECT_EQ(std::string(static_cast<char*>(GlobalLock(block)), 100000), "text" + std::string(99996, '\0'));
  EXPECT_EQ(GlobalReAlloc(block, 2, GMEM_MOVEABLE), block);
  EXPECT_EQ(GlobalReAlloc(block, 4, GMEM_MOVEABLE), block);
  // Shrinking to 2 drops "xt" for good: after growing back, zeros stand there, not the old
  // letters.
  EXPECT_EQ(std::string(static_cast<char*>(GlobalLock(block)), 4), std::string("te\0\0", 4));

  PlanFailure({.operation = Operation::kGlobalMemory, .name_part = {}});
  // A failed change of size leaves the block as it was, so the handle remains valid and its size
  // is still 4 below.
  EXPECT_EQ(GlobalReAlloc(block, 10, GMEM_MOVEABLE), nullptr);
  EXPECT_EQ(GlobalAlloc(GMEM_MOVEABLE, 10), nullptr);
  EXPECT_EQ(GetLastError(), kErrorNotEnoughMemory);
  PlanFailure({.operation = Operation::kLockGlobal});
  EXPECT_EQ(GlobalLock(block), nullptr);
  ClearFailurePlan();
  EXPECT_EQ(GlobalSize(block), 4u);
  GlobalFree(block);
}

TEST(GlobalMemory, BelongsToTheClipboardOnceItIsThere) {
  Handle block = GlobalAlloc(GMEM_MOVEABLE, 4);
  GiveGlobalToClipboard(block);
  // The returned handle means refusal. The contents stay readable until FreeClipboardGlobal
  // releases the block.
  EXPECT_EQ(GlobalFree(block), block);
  EXPECT_NE(GlobalLock(block), nullptr);
  FreeClipboardGlobal(block);
  EXPECT_EQ(GlobalLock(block), nullptr);
}

}  // namespace
