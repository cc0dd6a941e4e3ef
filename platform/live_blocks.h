// Which addresses lie in blocks of the heaps (heap.h). Any thread can ask at any time, without a lock and in
// a few nanoseconds.
//
// All heaps take their memory from one range of address space that is reserved once. Beside it lies a table
// with a mark for every 16 bytes of it. A mark is set where the data of a block begins, and tells whether the
// block is in use and how long it is.
#pragma once

#include <atomic>

#include "platform/base.h"

namespace platform {

// What stands before and behind the data of every block, for the owner of the heap to use.
inline constexpr size_t kBlockHeader = 32;
inline constexpr size_t kBlockTrailer = 10;

enum class BlockState : uint8_t {
  kUnknown,  // no block was ever here, or its address means something else now
  kInUse,
  kSpoiled,  // given up, but its memory is kept
  kFree,     // was in use; remembered until the address is handed out again
};

struct FoundBlock {
  size_t size = 0;  // as asked for; 0 unless in use or spoiled
  BlockState state = BlockState::kUnknown;
  uint16_t heap = 0;
};

namespace heap_tables {

inline constexpr uint32_t kChunkSize = 1 << 16;
inline constexpr uint32_t kGranule = 16;
inline constexpr uint32_t kMostSmall = 28672 - kBlockHeader - kBlockTrailer;

// Above 0: in use, size + 1. From -1 to -(kMostSmall + 1): spoiled, -(size + 1). Below: free. 0 elsewhere,
// and for blocks of more than kMostSmall bytes, which are found by the label of their chunk.
using Mark = int16_t;

struct ChunkLabel {
  uint32_t reciprocal = 0;  // 2^32 / slot size, rounded up. For a large block: the number of its first chunk
  uint16_t slot_size = 0;   // 0 for a large block
  uint16_t heap = 0;
};

// Written once, before `opened` and `reserved` get their first value.
struct Tables {
  std::atomic<uintptr_t> opened{0};  // bytes of the range that are in service
  std::atomic<uintptr_t> range{0};   // its start
  std::atomic<Mark>* marks = nullptr;
  std::atomic<ChunkLabel>* labels = nullptr;
  std::atomic<uintptr_t> reserved{0};  // bytes of the range
};
extern __attribute__((visibility("hidden"))) Tables tables;

inline constexpr uintptr_t kOutside = ~uintptr_t{0};

inline uintptr_t OffsetOf(const void* address) {
  uintptr_t opened = tables.opened.load(std::memory_order_acquire);
  uintptr_t offset = reinterpret_cast<uintptr_t>(address) - tables.range.load(std::memory_order_relaxed);
  return offset < opened ? offset : kOutside;
}

int64_t BytesFromInside(uintptr_t offset);
FoundBlock FindUnmarkedBlock(uintptr_t offset);

}  // namespace heap_tables

// What is known about a block by the address of its data.
inline FoundBlock FindBlock(const void* data) {
  using namespace heap_tables;
  uintptr_t offset = OffsetOf(data);
  if (offset == kOutside || offset % kGranule != 0) [[unlikely]]
    return {};
  int64_t mark = tables.marks[offset / kGranule].load(std::memory_order_relaxed);
  if (mark == 0) [[unlikely]]
    return FindUnmarkedBlock(offset);
  uint16_t heap = tables.labels[offset / kChunkSize].load(std::memory_order_relaxed).heap;
  if (mark > 0) [[likely]]
    return {static_cast<size_t>(mark - 1), BlockState::kInUse, heap};
  if (mark < -int64_t{kMostSmall} - 1) return {0, BlockState::kFree, heap};
  return {static_cast<size_t>(-mark - 1), BlockState::kSpoiled, heap};
}

// Bytes from the address to the end of the block in use that it lies in; below 0 when it lies in none.
inline int64_t BytesInBlock(const void* address) {
  using namespace heap_tables;
  uintptr_t offset = OffsetOf(address);
  if (offset == kOutside) return -1;
  int64_t mark = tables.marks[offset / kGranule].load(std::memory_order_relaxed);
  if (mark == 0) return BytesFromInside(offset);
  return mark - 1 - static_cast<int64_t>(offset % kGranule);
}

// Whether the address lies in the range of the heaps, in a block or not.
inline bool IsHeapAddress(const void* address) {
  uintptr_t reserved = heap_tables::tables.reserved.load(std::memory_order_acquire);
  return reinterpret_cast<uintptr_t>(address) - heap_tables::tables.range.load(std::memory_order_relaxed) <
         reserved;
}

}  // namespace platform
