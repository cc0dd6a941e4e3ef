// Which addresses lie in blocks of the heaps (heap.h). Any thread can ask at any time, without a lock and in
// a few nanoseconds.
//
// All heaps take their memory from one range of address space that is reserved once, in chunks of 64 KiB. A
// chunk holds slots of one size, or is part of a large block; its label tells which. Beside the range lies a
// table with a mark for every slot: whether it holds a block in use, and how long that is.
#pragma once

#include <atomic>

#include "platform/base.h"

namespace platform {

// The bytes before and after the data of every block, which the owner of the heap may use.
inline constexpr size_t kBlockHeader = 32;
inline constexpr size_t kBlockTrailer = 10;

enum class BlockState {
  kUnknown,  // no block was ever here, or its address means something else now
  kInUse,
  kSpoiled,  // given up, but its memory is kept
  kFree,     // was in use; remembered until the address is handed out again
};

struct FoundBlock {
  size_t size = 0;  // as asked for; 0 unless in use or spoiled
  uint32_t slot = 0;
  uint32_t heap = 0;
  BlockState state = BlockState::kUnknown;
};

namespace heap_tables {

inline constexpr uint32_t kChunkSize = 1 << 16;
inline constexpr uint32_t kMostSmall = 28672 - kBlockHeader - kBlockTrailer;

// What is known about a slot. Above 0: in use, size + 1. 0: not handed out since the chunk was opened. From
// -1 to -(kMostSmall + 1): spoiled, -(size + 1). Below: free.
using Mark = int16_t;
// This is more than there are slots, and an odd number of cache lines: the marks of many chunks then spread
// over the whole cache.
inline constexpr uint32_t kMarksPerChunk = 1376;

// What a chunk holds, and for which heap. It is one word, so that it is read as a whole.
class ChunkLabel {
 public:
  constexpr ChunkLabel() = default;
  constexpr ChunkLabel(uint32_t slot_size, uint32_t heap)
      : bits_(((uint64_t{1} << 32) / slot_size + 1) | uint64_t{slot_size} << 32 | uint64_t{heap} << 48) {}
  static constexpr ChunkLabel OfLargeBlock(uint32_t first_chunk, uint32_t heap) {
    ChunkLabel label;
    label.bits_ = first_chunk | uint64_t{heap} << 48;
    return label;
  }

  uint64_t reciprocal() const { return static_cast<uint32_t>(bits_); }  // 2^32 / slot size, rounded up
  uint32_t slot_size() const { return bits_ >> 32 & 0xFFFF; }           // 0 for a large block
  uint32_t first_chunk() const { return static_cast<uint32_t>(bits_); }
  uint32_t heap() const { return bits_ >> 48; }

 private:
  uint64_t bits_ = 0;
};

// Where the range and its tables lie. That is written once, before `opened` and `reserved` get their first
// value.
struct Tables {
  std::atomic<uintptr_t> opened{0};  // bytes of the range that are in service
  std::atomic<uintptr_t> range{0};   // where the range starts
  std::atomic<Mark>* marks = nullptr;
  std::atomic<ChunkLabel>* labels = nullptr;
  std::atomic<uintptr_t> reserved{0};  // bytes of the range
};
extern __attribute__((visibility("hidden"))) Tables tables;

inline constexpr uintptr_t kOutside = ~uintptr_t{0};

// Returns the distance of an address from the start of the range, or kOutside.
inline uintptr_t OffsetOf(const void* address) {
  uintptr_t opened = tables.opened.load(std::memory_order_acquire);
  uintptr_t offset = reinterpret_cast<uintptr_t>(address) - tables.range.load(std::memory_order_relaxed);
  return offset < opened ? offset : kOutside;
}

// The slot in which an offset lies, in a chunk that has slots.
struct SlotPosition {
  SlotPosition(uintptr_t offset, ChunkLabel label)
      : slot(offset % kChunkSize * label.reciprocal() >> 32),
        in_data(static_cast<int64_t>(offset % kChunkSize - slot * label.slot_size() - kBlockHeader)),
        mark(tables.marks[offset / kChunkSize * kMarksPerChunk + slot].load(std::memory_order_relaxed)) {}
  uint32_t slot;
  int64_t in_data;  // bytes from the start of the slot's data; below 0 in its header
  int64_t mark;
};

int64_t BytesInLargeBlock(uintptr_t offset, uint32_t first_chunk);
FoundBlock FindLargeBlock(uintptr_t offset, ChunkLabel label);

}  // namespace heap_tables

// Returns what is known about a block by the address of its data.
inline FoundBlock FindBlock(const void* data) {
  using namespace heap_tables;
  uintptr_t offset = OffsetOf(data);
  if (offset == kOutside) [[unlikely]]
    return {};
  ChunkLabel label = tables.labels[offset / kChunkSize].load(std::memory_order_relaxed);
  if (label.slot_size() == 0) [[unlikely]]
    return FindLargeBlock(offset, label);
  SlotPosition at(offset, label);
  if (at.in_data != 0) [[unlikely]]
    return {};
  if (at.mark > 0) [[likely]]
    return {static_cast<size_t>(at.mark - 1), at.slot, label.heap(), BlockState::kInUse};
  // Where a block can begin and none is in use, one was freed: nobody else has such an address.
  if (at.mark == 0 || at.mark < -int64_t{kMostSmall} - 1)
    return {0, at.slot, label.heap(), BlockState::kFree};
  return {static_cast<size_t>(-at.mark - 1), at.slot, label.heap(), BlockState::kSpoiled};
}

// Returns the number of bytes from an address to the end of the block in use that it lies in, or a negative
// number when it lies in none.
inline int64_t BytesInBlock(const void* address) {
  using namespace heap_tables;
  uintptr_t offset = OffsetOf(address);
  if (offset == kOutside) return -1;
  ChunkLabel label = tables.labels[offset / kChunkSize].load(std::memory_order_relaxed);
  if (label.slot_size() == 0) [[unlikely]]
    return BytesInLargeBlock(offset, label.first_chunk());
  SlotPosition at(offset, label);
  return at.in_data < 0 ? -1 : at.mark - 1 - at.in_data;
}

// Returns whether an address lies in the range of the heaps, in a block or not.
inline bool IsHeapAddress(const void* address) {
  uintptr_t reserved = heap_tables::tables.reserved.load(std::memory_order_acquire);
  return reinterpret_cast<uintptr_t>(address) - heap_tables::tables.range.load(std::memory_order_relaxed) <
         reserved;
}

}  // namespace platform
