// The range of chunks, and the heaps that take chunks from it.
//
// Chunks that a heap gives back keep their labels until they are taken again: that is how blocks in them are
// still known as freed ones.
#include "platform/heap.h"

#include <sys/mman.h>

#include <algorithm>
#include <array>
#include <bit>
#include <cstdlib>
#include <cstring>
#include <mutex>
#include <utility>

#include "platform/failure_plan.h"
#include "platform/sanitizers.h"

#if defined(ZQ_ADDRESS_SANITIZER)
#include <sanitizer/lsan_interface.h>
#else
#define __lsan_register_root_region(address, size) static_cast<void>(0)
#endif

namespace platform {

using namespace heap_tables;

namespace heap_tables {
constinit Tables tables;
// Chunk 0 is never handed out and has no free slots. It exists before all others.
constinit ChunkUse no_chunk = {};
constinit std::atomic<ChunkUse*> uses{&no_chunk};
}  // namespace heap_tables

namespace {

constexpr uint64_t kMostChunks = (uint64_t{256} << 30) / kChunkSize;
constexpr uint32_t kOpenStep = 512;  // chunks that are put in service together: whole pages in every table

constexpr auto kSlotSizes = [] {
  std::array<uint16_t, kSlotClasses> sizes{};
  for (uint32_t size = 16; size <= kMostSmall + kBlockOverhead; size += 16) sizes[SlotClass(size)] = size;
  return sizes;
}();

// ---- The range of chunks

void Link(uint32_t& list, uint32_t chunk) {
  UseOf(chunk).previous = 0;
  UseOf(chunk).next = list;
  if (list) UseOf(list).previous = chunk;
  list = chunk;
}

void Unlink(uint32_t& list, uint32_t chunk) {
  ChunkUse& use = UseOf(chunk);
  (use.previous ? UseOf(use.previous).next : list) = use.next;
  if (use.next) UseOf(use.next).previous = use.previous;
}

class ChunkRange {
 public:
  // Returns the first of `count` chunks side by side, or 0. Its bytes from `written` on are zero, and so are
  // its marks.
  uint32_t Take(uint32_t count) {
    std::unique_lock lock(lock_);
    for (uint32_t i = kept_count_; i-- > 0;) {
      if (kept_[i].count == count) return RemoveKept(i).first;
    }
    uint32_t first = FindFree(count);
    if (!first && Open(count)) first = FindFree(count);
    while (!first && kept_count_) {
      Free(RemoveKept(0), lock);
      first = FindFree(count);
    }
    if (!first) return 0;
    RemoveFree(first);
    uint32_t rest = UseOf(first).run_length - count;
    if (rest) AddFree(first + count, rest);
    UseOf(first).written = 0;
    return first;
  }

  // Takes chunks back whose marks are 0. The last ones are kept for the next taker instead of going to the
  // host and coming back page by page, which costs more than what most programs do with them.
  void Give(uint32_t first, uint32_t count) {
    ASAN_POISON_MEMORY_REGION(ChunkStart(first), size_t{count} * kChunkSize);
    std::unique_lock lock(lock_);
    if (count > kMostKept) return Free({first, count}, lock);
    kept_[kept_count_++] = {first, count};
    kept_chunks_ += count;
    while (kept_chunks_ > kMostKept) Free(RemoveKept(0), lock);
  }

 private:
  static constexpr uint32_t kMostKept = 1024;  // chunks: 64 MB, as much as malloc may keep
  struct Run {
    uint32_t first, count;
  };

  Run RemoveKept(uint32_t index) {
    Run run = kept_[index];
    std::copy(kept_ + index + 1, kept_ + kept_count_--, kept_ + index);
    kept_chunks_ -= run.count;
    return run;
  }

  // Gives the pages of a run back to the host and puts it into the lists of free ones, whose bytes must be
  // zero. The host refuses pages that the program has locked in memory: they are cleared here.
  void Free(Run run, std::unique_lock<std::mutex>& lock) {
    lock.unlock();
    char* start = ChunkStart(run.first);
    size_t size = size_t{run.count} * kChunkSize;
    if (madvise(start, size, MADV_DONTNEED) != 0) {
      ASAN_UNPOISON_MEMORY_REGION(start, size);
      std::memset(start, 0, size);
      ASAN_POISON_MEMORY_REGION(start, size);
    }
    lock.lock();
    JoinFree(run.first, run.first + run.count);
  }

  // Returns the list for free runs of that length. Runs of 1, 2 ... 63 chunks have a list each, all longer
  // ones share the last.
  static uint32_t ListOf(uint32_t count) { return std::min(count, 64u) - 1; }

  uint32_t FindFree(uint32_t count) {
    for (uint64_t lists = filled_ >> ListOf(count) << ListOf(count); lists; lists &= lists - 1) {
      for (uint32_t run = free_[std::countr_zero(lists)]; run; run = UseOf(run).next)
        if (UseOf(run).run_length >= count) return run;
    }
    return 0;
  }

  void AddFree(uint32_t first, uint32_t count) {
    for (uint32_t end : {first, first + count - 1}) {
      UseOf(end).run_length = count;
      UseOf(end).is_free = true;
    }
    Link(free_[ListOf(count)], first);
    filled_ |= uint64_t{1} << ListOf(count);
  }

  void RemoveFree(uint32_t first) {
    uint32_t count = UseOf(first).run_length;
    UseOf(first).is_free = UseOf(first + count - 1).is_free = false;
    Unlink(free_[ListOf(count)], first);
    if (!free_[ListOf(count)]) filled_ &= ~(uint64_t{1} << ListOf(count));
  }

  // Adds the free chunks up to `end`, as one run with the free ones beside them.
  void JoinFree(uint32_t first, uint32_t end) {
    if (UseOf(first - 1).is_free) {
      first -= UseOf(first - 1).run_length;
      RemoveFree(first);
    }
    if (end < opened_ && UseOf(end).is_free) {
      RemoveFree(end);
      end += UseOf(end).run_length;
    }
    AddFree(first, end - first);
  }

  // Puts at least `count` more chunks in service.
  bool Open(uint32_t count) {
    if (!reserved_ && !Reserve()) return false;
    uint64_t step = (uint64_t{count} + kOpenStep) / kOpenStep * kOpenStep;
    step = std::min<uint64_t>(step, reserved_ - opened_);
    if (step < count) return false;
    auto open = [&](auto* table, size_t size) {
      char* start = reinterpret_cast<char*>(table) + opened_ * size;
      return mprotect(start, step * size, PROT_READ | PROT_WRITE) == 0;
    };
    if (!open(tables.labels, sizeof(ChunkLabel)) || !open(tables.marks, kMarksPerChunk * sizeof(Mark)) ||
        !open(&UseOf(0), sizeof(ChunkUse)) || !open(ChunkStart(0), kChunkSize))
      return false;
    ASAN_POISON_MEMORY_REGION(ChunkStart(opened_), step * kChunkSize);
    __lsan_register_root_region(ChunkStart(opened_), step * kChunkSize);
    uint32_t first = opened_ ? opened_ : 1;
    opened_ += step;
    JoinFree(first, opened_);
    tables.opened.store(uintptr_t{opened_} * kChunkSize, std::memory_order_release);
    return true;
  }

  // Reserves address space without rights: it costs nothing until it is opened. Reserves less when the host
  // refuses.
  bool Reserve() {
    constexpr size_t kPerChunk =
        kChunkSize + kMarksPerChunk * sizeof(Mark) + sizeof(ChunkUse) + sizeof(ChunkLabel);
    for (uint64_t chunks = kMostChunks; chunks >= kOpenStep; chunks /= 2) {
      size_t size = chunks * kPerChunk + kChunkSize;
      void* memory = mmap(nullptr, size, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
      if (memory == MAP_FAILED) continue;
      uintptr_t range = (reinterpret_cast<uintptr_t>(memory) + kChunkSize - 1) / kChunkSize * kChunkSize;
      char* table = reinterpret_cast<char*>(range + chunks * kChunkSize);
      auto use_table = reinterpret_cast<ChunkUse*>(table + chunks * kMarksPerChunk * sizeof(Mark));
      // Heaps without a chunk read the entry of chunk 0 without the lock, from the moment it is announced.
      if (mprotect(use_table, sizeof(ChunkUse), PROT_READ | PROT_WRITE) != 0) {
        munmap(memory, size);
        return false;
      }
      tables.marks = reinterpret_cast<std::atomic<Mark>*>(table);
      uses.store(use_table, std::memory_order_release);
      tables.labels = reinterpret_cast<std::atomic<ChunkLabel>*>(use_table + chunks);
      tables.range.store(range, std::memory_order_relaxed);
      tables.reserved.store(chunks * kChunkSize, std::memory_order_release);
      reserved_ = chunks;
      return true;
    }
    return false;
  }

  std::mutex lock_;
  uint32_t reserved_ = 0, opened_ = 0;  // chunks
  uint64_t filled_ = 0;                 // which lists of free runs hold any
  uint32_t free_[64] = {};
  Run kept_[kMostKept + 1] = {};  // runs that were given back last, the oldest first
  uint32_t kept_count_ = 0, kept_chunks_ = 0;
};
constinit ChunkRange range;

void SetLabel(uint32_t chunk, ChunkLabel label) {
  tables.labels[chunk].store(label, std::memory_order_relaxed);
}

// Gives back what a chunk in a list of a heap stands for: itself, or the large block that begins in it.
void ReleaseChunks(uint32_t first) {
  ChunkUse& use = UseOf(first);
  if (use.slot_size == 0) {
    use.run_mark.store(0, std::memory_order_relaxed);
    use.written = kChunkSize;
    range.Give(first, use.run_length);
  } else {
    for (uint32_t slot = 0; slot < use.fresh; ++slot) MarkOf(first, slot).store(0, std::memory_order_relaxed);
    use.written = std::max(use.written, uint32_t{use.fresh} * use.slot_size);
    range.Give(first, 1);
  }
}

}  // namespace

// ---- Heaps

uint32_t BlockHeap::OpenChunk(size_t slot_class) {
  uint32_t chunk = range.Take(1);
  if (!chunk) return 0;
  SetLabel(chunk, ChunkLabel(kSlotSizes[slot_class], number_));
  ChunkUse& use = UseOf(chunk);
  use.slot_size = kSlotSizes[slot_class];
  use.first_free = use.fresh = use.in_use = 0;
  use.is_full = false;
  Link(open_[slot_class], chunk);
  return chunk;
}

// Takes a slot that was never used, after the first open chunk has run out of freed ones. A chunk that has
// neither is full, and the next one's turn comes.
void* BlockHeap::GetFreshSlot(size_t size) {
  size_t slot_class = SlotClass(size + kBlockOverhead);
  uint32_t chunk;
  bool has_filled_one = false;
  while ((chunk = open_[slot_class]) != 0) {
    ChunkUse& use = UseOf(chunk);
    if (use.first_free) return GetSlot(size);
    if ((use.fresh + 1u) * use.slot_size <= kChunkSize) break;
    Unlink(open_[slot_class], chunk);
    Link(full_, chunk);
    use.is_full = true;
    has_filled_one = true;
  }
  if (!chunk) {
    if (!(chunk = OpenChunk(slot_class))) return nullptr;
    // The new chunk is likely to be filled as well, and its pages come cheaper all at once. If the host
    // refuses, they come one by one.
    if (has_filled_one && UseOf(chunk).written == 0)
      madvise(ChunkStart(chunk), kChunkSize, MADV_POPULATE_WRITE);
  }

  ChunkUse& use = UseOf(chunk);
  bool is_zero = uint32_t{use.fresh} * use.slot_size >= use.written;
  char* data = Occupy(chunk, use.fresh++, size);
  return is_zero ? data : std::memset(data, 0, size);
}

void* BlockHeap::GetRun(size_t size) {
  if (size > kMostChunks * kChunkSize) return nullptr;
  uint32_t count = (size + kBlockOverhead + kChunkSize - 1) / kChunkSize;
  uint32_t first = range.Take(count);
  if (!first) return nullptr;
  for (uint32_t chunk = first; chunk < first + count; ++chunk)
    SetLabel(chunk, ChunkLabel::OfLargeBlock(first, number_));
  ChunkUse& use = UseOf(first);
  use.slot_size = 0;
  use.run_length = count;
  use.run_mark.store(size + 1, std::memory_order_relaxed);
  Link(full_, first);

  char* data = ChunkStart(first) + kBlockHeader;
  ASAN_UNPOISON_MEMORY_REGION(data - kBlockHeader, size + kBlockOverhead);
  return use.written ? std::memset(data, 0, size) : data;
}

void BlockHeap::Reopen(uint32_t chunk) {
  Unlink(full_, chunk);
  Link(open_[SlotClass(UseOf(chunk).slot_size)], chunk);
  UseOf(chunk).is_full = false;
}

// Gives a large block back, or a chunk without blocks when another one of its slot size has room.
void BlockHeap::GiveChunk(uint32_t chunk) {
  uint32_t slot_size = UseOf(chunk).slot_size;
  if (slot_size == 0) {
    Unlink(full_, chunk);
  } else {
    uint32_t other = UseOf(chunk).next ? UseOf(chunk).next : UseOf(chunk).previous;
    if (UseOf(other).first_free == 0) return;
    Unlink(open_[SlotClass(slot_size)], chunk);
  }
  ReleaseChunks(chunk);
}

void BlockHeap::Spoil(void* data, const FoundBlock& block) {
  int64_t mark = -static_cast<int64_t>(block.size) - 1;
  if (block.size > kMostSmall)
    UseOf(ChunkOf(data)).run_mark.store(mark, std::memory_order_relaxed);
  else
    MarkOf(ChunkOf(data), block.slot).store(static_cast<Mark>(mark), std::memory_order_relaxed);
}

void BlockHeap::GiveAll() {
  auto give_list = [](uint32_t& list) {
    for (uint32_t chunk = std::exchange(list, 0), next; chunk; chunk = next) {
      next = UseOf(chunk).next;
      ReleaseChunks(chunk);
    }
  };
  for (uint32_t& list : open_) give_list(list);
  give_list(full_);
}

// ---- Questions about large blocks

int64_t heap_tables::BytesInLargeBlock(uintptr_t offset, uint32_t first_chunk) {
  auto in_data = static_cast<int64_t>(offset - uintptr_t{first_chunk} * kChunkSize - kBlockHeader);
  return in_data < 0 ? -1 : UseOf(first_chunk).run_mark.load(std::memory_order_relaxed) - 1 - in_data;
}

FoundBlock heap_tables::FindLargeBlock(uintptr_t offset, ChunkLabel label) {
  if (offset != uintptr_t{label.first_chunk()} * kChunkSize + kBlockHeader) return {};
  int64_t mark = UseOf(label.first_chunk()).run_mark.load(std::memory_order_relaxed);
  if (mark == 0) return {0, 0, label.heap(), BlockState::kFree};
  return {static_cast<size_t>(std::abs(mark) - 1), 0, label.heap(),
          mark > 0 ? BlockState::kInUse : BlockState::kSpoiled};
}

}  // namespace platform
