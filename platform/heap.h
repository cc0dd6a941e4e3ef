// Heaps whose blocks can be asked about: any thread can learn at any time, without a lock and in a few
// nanoseconds, whether an address lies inside a block in use and how many bytes follow it there.
//
// All heaps take their chunks of 64 KiB from one range of address space that is reserved once. A chunk holds
// blocks of one slot size, or belongs to a run of chunks that holds one large block:
//
//   slot   header, 32 bytes | data, aligned to 16 | trailer, 10 bytes | unused rest
//
// Header and trailer are the owner's to use. What the heaps know lies in tables beside the range, so that a
// write outside a block can't damage it:
//
//   labels   one per chunk: its kind, its heap, the slot size
//   marks    one per slot: in use and with how many bytes, or free and which free slot comes next
//   uses     one per chunk: what only the heap itself and the range need
#pragma once

#include <atomic>

#include "platform/base.h"

namespace platform {

inline constexpr size_t kBlockHeader = 32;
inline constexpr size_t kBlockTrailer = 10;

enum class BlockState : uint8_t {
  kUnknown,  // no block was ever here, or its address means something else now
  kInUse,
  kSpoiled,  // given up, but its memory is kept
  kFree,     // was in use; remembered until the address is handed out again
};

// What is known about a block by the address of its data.
struct BlockPlace {
  BlockState state = BlockState::kUnknown;
  uint8_t heap = 0;
  uint16_t slot = 0;
  uint32_t chunk = 0;
  size_t size = 0;  // as asked for; 0 unless in use or spoiled
};
BlockPlace FindBlock(const void* data);

// One heap. Its user sees to it that one thread at a time works with it; questions may come from all.
class BlockHeap {
 public:
  // The number tells blocks of different heaps apart.
  constexpr explicit BlockHeap(uint8_t number) : number_(number) {}
  BlockHeap(const BlockHeap&) = delete;

  uint8_t number() const { return number_; }

  // `size` zeroed bytes, or null. The contents of header and trailer are undefined.
  void* Get(size_t size);
  // Takes back a block of this heap that is in use.
  void Give(const BlockPlace& block);
  // The block counts as gone from now on, but its memory stays as it is until GiveAll.
  void Spoil(const BlockPlace& block);
  void GiveAll();

  static constexpr size_t kSlotClasses = 39;

 private:
  void* GetRun(size_t size);
  uint32_t OpenChunk(size_t slot_class);

  const uint8_t number_;
  uint32_t open_[kSlotClasses] = {};  // lists of chunks with free slots, by slot size
  uint32_t full_ = 0;                 // list of the other chunks and of the large blocks
};

// ---- The tables, here for the short road of BytesInBlock

namespace heap_tables {

enum class ChunkKind : uint8_t { kNone, kSlots, kRun };

struct ChunkLabel {
  uint32_t reciprocal = 0;  // 2^32 / slot size, rounded up. In a run: the number of its first chunk
  uint16_t slot_size = 0;
  uint8_t heap = 0;
  ChunkKind kind = ChunkKind::kNone;
};

// A mark above 0 is the size of a block in use, plus 1. See heap.cpp for the others.
using Mark = int16_t;

inline constexpr unsigned kChunkBits = 16;
inline constexpr uint32_t kChunkSize = 1 << kChunkBits;
inline constexpr uint32_t kMarksPerChunk = 2048;

// Written once, before `opened` and `reserved` get their first value.
struct Tables {
  std::atomic<uintptr_t> opened{0};  // bytes of the range that are in service
  std::atomic<uintptr_t> range{0};   // start of the chunks
  std::atomic<ChunkLabel>* labels = nullptr;
  std::atomic<Mark>* marks = nullptr;
  std::atomic<uintptr_t> reserved{0};  // bytes of the range
};
extern Tables tables;

int64_t BytesInRun(uintptr_t offset, ChunkLabel label);

}  // namespace heap_tables

// Bytes from the address to the end of the block in use that it lies in; below 0 when it lies in none.
inline int64_t BytesInBlock(const void* address) {
  using namespace heap_tables;
  uintptr_t opened = tables.opened.load(std::memory_order_acquire);
  uintptr_t offset = reinterpret_cast<uintptr_t>(address) - tables.range.load(std::memory_order_relaxed);
  if (offset >= opened) return -1;
  ChunkLabel label = tables.labels[offset >> kChunkBits].load(std::memory_order_relaxed);
  if (label.kind == ChunkKind::kRun) [[unlikely]]
    return BytesInRun(offset, label);
  uint32_t within = offset % kChunkSize;
  uint32_t slot = uint64_t{within} * label.reciprocal >> 32;
  int64_t position = int64_t{within} - slot * label.slot_size - int64_t{kBlockHeader};
  int64_t mark = tables.marks[(offset >> kChunkBits) * kMarksPerChunk + slot].load(std::memory_order_relaxed);
  return position < 0 ? -1 : mark - 1 - position;
}

// Whether the address lies in the range of the heaps, in a block or not.
inline bool IsHeapAddress(const void* address) {
  uintptr_t reserved = heap_tables::tables.reserved.load(std::memory_order_acquire);
  return reinterpret_cast<uintptr_t>(address) - heap_tables::tables.range.load(std::memory_order_relaxed) <
         reserved;
}

}  // namespace platform
