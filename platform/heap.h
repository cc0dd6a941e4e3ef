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

#include "platform/failure_plan.h"
#include "platform/live_blocks.h"
#include "platform/sanitizers.h"

namespace platform {

namespace heap_tables {

inline constexpr size_t kBlockOverhead = kBlockHeader + kBlockTrailer;

// Slot sizes: multiples of 16 up to 256, then eight steps per doubling.
inline constexpr size_t kSlotClasses = 70;
constexpr size_t SlotClass(size_t gross) {
  size_t units = (gross - 1) / 16;
  if (units < 16) return units;
  unsigned shift = std::bit_width(units) - 4;
  return (units >> shift) + 8 * shift;
}

// Slots are counted from 1 in lists of free ones, which 0 ends. The mark of a free slot tells the next one.
inline constexpr int32_t kFreeMark = -int32_t{kMostSmall} - 2;
constexpr Mark FreeMark(uint32_t next) { return static_cast<Mark>(kFreeMark - static_cast<int32_t>(next)); }
constexpr uint32_t NextFree(Mark mark) { return kFreeMark - mark; }
static_assert(kFreeMark - int32_t{kMarksPerChunk} >= INT16_MIN);

// What a chunk's heap keeps about it, and the common range while no heap has it. The chunk beside it may
// belong to another thread, so each record has a cache line of its own.
struct alignas(64) ChunkUse {
  std::atomic<int64_t> run_mark;  // like a Mark, for the large block that begins here
  uint32_t run_length;            // chunks of that block, or of the free run that begins or ends here
  uint32_t next, previous;        // in a list of a heap or of free runs; 0 is no chunk
  uint32_t written;               // bytes from the chunk's start that may not be zero
  uint16_t slot_size;
  uint16_t first_free;  // the first free slot that was in use before
  uint16_t fresh;       // slots that were ever handed out
  uint16_t in_use;      // slots
  bool is_full;         // in the heap's list of full chunks
  bool is_free;         // first or last chunk of a free run
};
// Any thread may read this while another opens the first chunks.
extern __attribute__((visibility("hidden"))) std::atomic<ChunkUse*> uses;
inline ChunkUse& UseOf(uint32_t chunk) { return uses.load(std::memory_order_relaxed)[chunk]; }

inline char* ChunkStart(uint32_t chunk) {
  return reinterpret_cast<char*>(tables.range.load(std::memory_order_relaxed)) +
         uintptr_t{chunk} * kChunkSize;
}
inline uint32_t ChunkOf(const void* data) {
  return (reinterpret_cast<uintptr_t>(data) - tables.range.load(std::memory_order_relaxed)) / kChunkSize;
}
inline std::atomic<Mark>& MarkOf(uint32_t chunk, uint32_t slot) {
  return tables.marks[size_t{chunk} * kMarksPerChunk + slot];
}

// Marks a slot as used by a block and returns where its data begins.
inline char* Occupy(uint32_t chunk, uint32_t slot, size_t size) {
  ChunkUse& use = UseOf(chunk);
  use.in_use += 1;
  MarkOf(chunk, slot).store(static_cast<Mark>(size + 1), std::memory_order_relaxed);
  char* start = ChunkStart(chunk) + size_t{slot} * use.slot_size;
  ASAN_UNPOISON_MEMORY_REGION(start, size + kBlockOverhead);
  return start + kBlockHeader;
}

}  // namespace heap_tables

// Returns whether memory belongs to the heaps and can be read, in a block or not.
inline bool IsReadable(void* address, size_t size) {
  using heap_tables::tables;
  uintptr_t offset = reinterpret_cast<uintptr_t>(address) - tables.range.load(std::memory_order_relaxed);
  return offset <= tables.opened.load(std::memory_order_relaxed) - size &&
         !__asan_region_is_poisoned(address, size);
}

// A heap. Its user must see to it that only one thread at a time works with it.
class BlockHeap {
 public:
  // The number tells blocks of different heaps apart.
  constexpr explicit BlockHeap(uint32_t number) : number_(number) {}
  BlockHeap(const BlockHeap&) = delete;

  uint32_t number() const { return number_; }

  // Returns `size` zeroed bytes, or null. The contents of header and trailer are undefined.
  void* Get(size_t size);
  // Takes back a block of this heap that is in use, as FindBlock found it.
  void Give(void* data, const FoundBlock& block);
  // Makes a block count as gone, though its memory stays as it is until GiveAll.
  void Spoil(void* data, const FoundBlock& block);
  void GiveAll();

 private:
  void* GetSlot(size_t size);
  void* GetFreshSlot(size_t size);
  void* GetRun(size_t size);
  uint32_t OpenChunk(size_t slot_class);
  void Reopen(uint32_t chunk);
  void GiveChunk(uint32_t chunk);

  const uint32_t number_;
  uint32_t open_[heap_tables::kSlotClasses] = {};  // lists of chunks that may have free slots, by slot size
  uint32_t full_ = 0;                              // list of the other chunks, and of the large blocks
};

// ---- The short paths: a slot that was free before, and a chunk that stays in its list

inline void* BlockHeap::Get(size_t size) {
  if (Planned(Operation::kHeap).fails) [[unlikely]]
    return nullptr;
  return size <= heap_tables::kMostSmall ? GetSlot(size) : GetRun(size);
}

inline void* BlockHeap::GetSlot(size_t size) {
  using namespace heap_tables;
  uint32_t chunk = open_[SlotClass(size + kBlockOverhead)];
  ChunkUse& use = UseOf(chunk);
  if (use.first_free == 0) [[unlikely]]
    return GetFreshSlot(size);
  uint32_t slot = use.first_free - 1;
  use.first_free = NextFree(MarkOf(chunk, slot).load(std::memory_order_relaxed));
  return std::memset(Occupy(chunk, slot, size), 0, size);
}

inline void BlockHeap::Give(void* data, const FoundBlock& block) {
  using namespace heap_tables;
  uint32_t chunk = ChunkOf(data);
  if (block.size > kMostSmall) [[unlikely]]
    return GiveChunk(chunk);
  ASAN_POISON_MEMORY_REGION(static_cast<char*>(data) - kBlockHeader, block.size + kBlockOverhead);
  ChunkUse& use = UseOf(chunk);
  MarkOf(chunk, block.slot).store(FreeMark(use.first_free), std::memory_order_relaxed);
  use.first_free = block.slot + 1;
  use.in_use -= 1;
  if (use.is_full) [[unlikely]]
    Reopen(chunk);
  if (use.in_use == 0) [[unlikely]]
    GiveChunk(chunk);
}

}  // namespace platform
