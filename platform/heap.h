// Heaps whose blocks can be asked about (live_blocks.h).
//
// They take chunks of 64 KiB from the common range. A chunk holds slots of one size, or belongs to a run of
// chunks that holds one large block:
//
//   slot   header, 32 bytes | data, aligned to 16 | trailer, 10 bytes | unused rest
//
// Header and trailer are the owner's to use. Everything that the heaps know lies in tables beside the range,
// where a write outside a block can't damage it.
#pragma once

#include <bit>
#include <cstring>

#include "platform/failplan.h"
#include "platform/live_blocks.h"

#if defined(__SANITIZE_ADDRESS__)
#include <sanitizer/asan_interface.h>
#else
#define ASAN_POISON_MEMORY_REGION(address, size) static_cast<void>(0)
#define ASAN_UNPOISON_MEMORY_REGION(address, size) static_cast<void>(0)
#define __asan_region_is_poisoned(address, size) static_cast<void*>(nullptr)
#endif

namespace platform {

namespace heap_tables {

inline constexpr size_t kBlockOverhead = kBlockHeader + kBlockTrailer;
inline constexpr uint32_t kMarksPerChunk = kChunkSize / kGranule;

// Slot sizes: multiples of 16 up to 256, then eight steps per doubling.
inline constexpr size_t kSlotClasses = 70;
constexpr size_t SlotClass(size_t gross) {
  size_t units = (gross - 1) / kGranule;
  if (units < 16) return units;
  unsigned shift = std::bit_width(units) - 4;
  return (units >> shift) + 8 * shift;
}

// The mark of a free block tells the granule where the next free one of its chunk begins; 0 ends the list.
inline constexpr int32_t kFreeMark = -int32_t{kMostSmall} - 2;
constexpr Mark FreeMark(uint32_t next) { return static_cast<Mark>(kFreeMark - static_cast<int32_t>(next)); }
constexpr uint32_t NextFree(Mark mark) { return kFreeMark - mark; }
static_assert(kFreeMark - int32_t{kMarksPerChunk} >= INT16_MIN);

// What only a chunk's heap needs to know, and the common range while no heap has the chunk. The neighbour may
// belong to another thread, so each has a cache line of its own.
struct alignas(64) ChunkUse {
  std::atomic<int64_t> run_mark;  // like a Mark, for the large block that begins here
  uint32_t run_length;            // chunks of that block, or of the free run that begins or ends here
  uint32_t next, previous;        // in a list of a heap or of free runs; 0 is no chunk
  uint32_t written;               // bytes from the chunk's start that may not be zero
  uint32_t fresh;                 // slots from this byte on were not handed out yet
  uint16_t first_free;            // granule where the first free block begins, or 0
  uint16_t in_use;                // slots
  bool is_full;                   // in the heap's list of full chunks
  bool is_free;                   // first or last chunk of a free run
};
extern __attribute__((visibility("hidden"))) ChunkUse* uses;

}  // namespace heap_tables

// Whether an address lies in memory of the heaps that can be read, whatever it holds. Asked by owners of
// blocks.
inline bool IsReadable(void* address, size_t size) {
  using heap_tables::tables;
  uintptr_t offset = reinterpret_cast<uintptr_t>(address) - tables.range.load(std::memory_order_relaxed);
  return offset <= tables.opened.load(std::memory_order_relaxed) - size &&
         !__asan_region_is_poisoned(address, size);
}

// One heap. Its user sees to it that one thread at a time works with it.
class BlockHeap {
 public:
  // The number tells blocks of different heaps apart.
  constexpr explicit BlockHeap(uint16_t number) : number_(number) {}
  BlockHeap(const BlockHeap&) = delete;

  uint16_t number() const { return number_; }

  // `size` zeroed bytes, or null. The contents of header and trailer are undefined.
  void* Get(size_t size);
  // Takes back a block of this heap that is in use. FindBlock knows its size.
  void Give(void* data, size_t size);
  // The block counts as gone from now on, but its memory stays as it is until GiveAll.
  void Spoil(void* data, size_t size);
  void GiveAll();

 private:
  void* GetSlot(size_t size);
  void* GetFreshSlot(size_t size);
  void* GetRun(size_t size);
  uint32_t OpenChunk(size_t slot_class);
  void Reopen(uint32_t chunk);
  void GiveChunk(uint32_t chunk);

  const uint16_t number_;
  uint32_t open_[heap_tables::kSlotClasses] = {};  // lists of chunks that may have free slots, by slot size
  uint32_t full_ = 0;                              // list of the other chunks, and of the large blocks
};

// ---- The short roads: a slot that was free before, and a chunk that stays in its list

inline void* BlockHeap::Get(size_t size) {
  if (Planned(Operation::kHeap).fails) [[unlikely]]
    return nullptr;
  return size <= heap_tables::kMostSmall ? GetSlot(size) : GetRun(size);
}

inline void* BlockHeap::GetSlot(size_t size) {
  using namespace heap_tables;
  uint32_t chunk = open_[SlotClass(size + kBlockOverhead)];
  ChunkUse& use = uses[chunk];
  uintptr_t granule = use.first_free;
  if (granule == 0) [[unlikely]]
    return GetFreshSlot(size);

  granule += uintptr_t{chunk} * kMarksPerChunk;
  std::atomic<Mark>& mark = tables.marks[granule];
  use.first_free = NextFree(mark.load(std::memory_order_relaxed));
  use.in_use += 1;
  mark.store(static_cast<Mark>(size + 1), std::memory_order_relaxed);
  char* data = reinterpret_cast<char*>(tables.range.load(std::memory_order_relaxed) + granule * kGranule);
  ASAN_UNPOISON_MEMORY_REGION(data - kBlockHeader, size + kBlockOverhead);
  return std::memset(data, 0, size);
}

inline void BlockHeap::Give(void* data, size_t size) {
  using namespace heap_tables;
  uintptr_t offset = reinterpret_cast<uintptr_t>(data) - tables.range.load(std::memory_order_relaxed);
  uint32_t chunk = offset / kChunkSize;
  if (size > kMostSmall) [[unlikely]]
    return GiveChunk(chunk);
  ASAN_POISON_MEMORY_REGION(static_cast<char*>(data) - kBlockHeader, size + kBlockOverhead);
  ChunkUse& use = uses[chunk];
  tables.marks[offset / kGranule].store(FreeMark(use.first_free), std::memory_order_relaxed);
  use.first_free = offset % kChunkSize / kGranule;
  use.in_use -= 1;
  if (use.is_full) [[unlikely]]
    Reopen(chunk);
  if (use.in_use == 0) [[unlikely]]
    GiveChunk(chunk);
}

}  // namespace platform
