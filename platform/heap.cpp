// The range of chunks, and the heaps that take chunks from it.
//
// Marks of a slot, or of a large block:
//
//   above 0                 in use, size + 1
//   0                       never handed out since its chunk was opened
//   -1 down to -kMostSmall  spoiled, -(size + 1)
//   below                   free; the rest is the number of the next free slot of the chunk
//
// Chunks that a heap gives back keep their labels until they are taken again, and their marks are 0: that is
// how blocks in them are still known as freed ones.
#include "platform/heap.h"

#include <sys/mman.h>

#include <algorithm>
#include <array>
#include <bit>
#include <cstdlib>
#include <cstring>
#include <mutex>
#include <utility>

#include "platform/failplan.h"

#if defined(__SANITIZE_ADDRESS__)
#include <sanitizer/asan_interface.h>
#include <sanitizer/lsan_interface.h>
#else
#define ASAN_POISON_MEMORY_REGION(address, size) static_cast<void>(0)
#define ASAN_UNPOISON_MEMORY_REGION(address, size) static_cast<void>(0)
#define __lsan_register_root_region(address, size) static_cast<void>(0)
#endif

namespace platform {

using namespace heap_tables;

namespace heap_tables {
constinit Tables tables;
}

namespace {

constexpr size_t kBlockOverhead = kBlockHeader + kBlockTrailer;
constexpr uint32_t kNoSlot = kMarksPerChunk - 1;
constexpr uint16_t kRunSlot = 0xFFFF;  // the slot of a large block
constexpr uint64_t kMostChunks = (uint64_t{256} << 30) / kChunkSize;
constexpr uint32_t kOpenStep = 512;  // chunks that are put in service together: whole pages in every table

// ---- Slot sizes: four steps per doubling

constexpr size_t SlotClass(size_t gross) {
  size_t units = (gross - 1) / 16;
  if (units < 8) return units;
  unsigned shift = std::bit_width(units) - 3;
  return (units >> shift) + 4 * shift;
}

struct SlotSize {
  uint32_t reciprocal;
  uint16_t size;
  uint16_t count;  // slots in a chunk
};

constexpr auto kSlotSizes = [] {
  std::array<SlotSize, BlockHeap::kSlotClasses> sizes{};
  for (uint32_t size = 16; size < kChunkSize / 2; size += 16) {
    size_t slot_class = SlotClass(size);
    if (slot_class >= sizes.size()) break;
    sizes[slot_class] = {static_cast<uint32_t>((uint64_t{1} << 32) / size + 1), static_cast<uint16_t>(size),
                         static_cast<uint16_t>(kChunkSize / size)};
  }
  return sizes;
}();
constexpr size_t kMostSmall = kSlotSizes.back().size - kBlockOverhead;

static_assert(kSlotSizes.back().size == 28672);
static_assert(kMostSmall + 1 + kNoSlot <= 32768, "a mark holds a spoiled size or a free slot");

constexpr Mark FreeMark(uint32_t next_slot) {
  return static_cast<Mark>(-int64_t{kMostSmall} - 2 - next_slot);
}
constexpr uint32_t NextFreeSlot(Mark mark) { return static_cast<uint32_t>(-int64_t{kMostSmall} - 2 - mark); }

// ---- The range of chunks

// A line of its own for each chunk: the neighbour may belong to another thread.
struct alignas(64) ChunkUse {
  std::atomic<int64_t> run_mark;  // of the large block that begins here
  uint32_t run_length;            // chunks of that block, or of the free run that begins or ends here
  uint32_t next, previous;        // in a list of a heap or of free runs
  uint32_t written;               // bytes from the chunk's start that may not be zero
  uint16_t first_free;            // the list of slots that were given back
  uint16_t fresh;                 // slots from here on were never handed out
  uint16_t in_use;
  bool is_free;  // first or last chunk of a free run
};
constinit ChunkUse* uses = nullptr;

char* ChunkStart(uint32_t chunk) {
  return reinterpret_cast<char*>(tables.range.load(std::memory_order_relaxed)) +
         uintptr_t{chunk} * kChunkSize;
}
std::atomic<Mark>* MarksOf(uint32_t chunk) { return tables.marks + size_t{chunk} * kMarksPerChunk; }

void Link(uint32_t& list, uint32_t chunk) {
  uses[chunk].previous = 0;
  uses[chunk].next = list;
  if (list) uses[list].previous = chunk;
  list = chunk;
}

void Unlink(uint32_t& list, uint32_t chunk) {
  ChunkUse& use = uses[chunk];
  (use.previous ? uses[use.previous].next : list) = use.next;
  if (use.next) uses[use.next].previous = use.previous;
}

// Chunk 0 is never handed out, so that 0 ends a list.
class ChunkRange {
 public:
  // The first of `count` chunks side by side, or 0. Bytes from its `written` on are zero, its marks are 0.
  uint32_t Take(uint32_t count) {
    std::lock_guard guard(lock_);
    for (size_t i = kept_count_; i-- > 0;) {
      if (kept_[i].count != count) continue;
      uint32_t first = kept_[i].first;
      kept_[i] = kept_[--kept_count_];
      kept_chunks_ -= count;
      return first;
    }
    uint32_t first = FindFree(count);
    if (!first && Open(count)) first = FindFree(count);
    if (!first) return 0;
    RemoveFree(first);
    uint32_t rest = uses[first].run_length - count;
    if (rest) AddFree(first + count, rest);
    uses[first].written = 0;
    return first;
  }

  // Takes chunks back whose marks are 0.
  void Give(uint32_t first, uint32_t count) {
    ASAN_POISON_MEMORY_REGION(ChunkStart(first), size_t{count} * kChunkSize);
    if (Keep(first, count)) return;
    madvise(ChunkStart(first), size_t{count} * kChunkSize, MADV_DONTNEED);
    std::lock_guard guard(lock_);
    JoinFree(first, first + count);
  }

 private:
  static constexpr uint32_t kMostKept = 64;  // chunks
  struct Run {
    uint32_t first, count;
  };

  // Some chunks are kept for the next taker instead of going to the host and coming back page by page.
  bool Keep(uint32_t first, uint32_t count) {
    std::lock_guard guard(lock_);
    if (kept_chunks_ + count > kMostKept) return false;
    kept_[kept_count_++] = {first, count};
    kept_chunks_ += count;
    return true;
  }

  // Free runs of 1, 2 ... 63 chunks have a list each, all longer ones share the last.
  static uint32_t ListOf(uint32_t count) { return std::min(count, 64u) - 1; }

  uint32_t FindFree(uint32_t count) {
    for (uint64_t lists = filled_ >> ListOf(count) << ListOf(count); lists; lists &= lists - 1) {
      for (uint32_t run = free_[std::countr_zero(lists)]; run; run = uses[run].next)
        if (uses[run].run_length >= count) return run;
    }
    return 0;
  }

  void AddFree(uint32_t first, uint32_t count) {
    for (uint32_t end : {first, first + count - 1}) {
      uses[end].run_length = count;
      uses[end].is_free = true;
    }
    Link(free_[ListOf(count)], first);
    filled_ |= uint64_t{1} << ListOf(count);
  }

  void RemoveFree(uint32_t first) {
    uint32_t count = uses[first].run_length;
    uses[first].is_free = uses[first + count - 1].is_free = false;
    Unlink(free_[ListOf(count)], first);
    if (!free_[ListOf(count)]) filled_ &= ~(uint64_t{1} << ListOf(count));
  }

  // Adds the free chunks up to `end`, as one run with the free ones beside them.
  void JoinFree(uint32_t first, uint32_t end) {
    if (uses[first - 1].is_free) {
      first -= uses[first - 1].run_length;
      RemoveFree(first);
    }
    if (end < opened_ && uses[end].is_free) {
      RemoveFree(end);
      end += uses[end].run_length;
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
        !open(uses, sizeof(ChunkUse)) || !open(ChunkStart(0), kChunkSize))
      return false;
    ASAN_POISON_MEMORY_REGION(ChunkStart(opened_), step * kChunkSize);
    __lsan_register_root_region(ChunkStart(opened_), step * kChunkSize);
    uint32_t first = opened_ ? opened_ : 1;
    opened_ += step;
    JoinFree(first, opened_);
    tables.opened.store(uintptr_t{opened_} * kChunkSize, std::memory_order_release);
    return true;
  }

  // Reserves address space without rights: it costs nothing until it is opened. Less when the host refuses.
  bool Reserve() {
    constexpr size_t kPerChunk =
        kChunkSize + kMarksPerChunk * sizeof(Mark) + sizeof(ChunkUse) + sizeof(ChunkLabel);
    for (uint64_t chunks = kMostChunks; chunks >= kOpenStep; chunks /= 2) {
      void* memory = mmap(nullptr, chunks * kPerChunk + kChunkSize, PROT_NONE,
                          MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
      if (memory == MAP_FAILED) continue;
      uintptr_t range = (reinterpret_cast<uintptr_t>(memory) + kChunkSize - 1) / kChunkSize * kChunkSize;
      char* table = reinterpret_cast<char*>(range + chunks * kChunkSize);
      tables.marks = reinterpret_cast<std::atomic<Mark>*>(table);
      table += chunks * kMarksPerChunk * sizeof(Mark);
      uses = reinterpret_cast<ChunkUse*>(table);
      tables.labels = reinterpret_cast<std::atomic<ChunkLabel>*>(table + chunks * sizeof(ChunkUse));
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
  Run kept_[kMostKept] = {};
  uint32_t kept_count_ = 0, kept_chunks_ = 0;
};
constinit ChunkRange range;

void SetLabel(uint32_t chunk, ChunkLabel label) {
  tables.labels[chunk].store(label, std::memory_order_relaxed);
}

void ClearMarks(uint32_t chunk) {
  std::atomic<Mark>* marks = MarksOf(chunk);
  for (uint32_t slot = 0; slot < uses[chunk].fresh; ++slot) marks[slot].store(0, std::memory_order_relaxed);
}

// Gives back what a chunk in a list of a heap stands for: itself, or the large block that begins in it.
void ReleaseChunks(uint32_t first) {
  ChunkUse& use = uses[first];
  ChunkLabel label = tables.labels[first].load(std::memory_order_relaxed);
  if (label.kind == ChunkKind::kRun) {
    use.run_mark.store(0, std::memory_order_relaxed);
    use.written = kChunkSize;
    range.Give(first, use.run_length);
  } else {
    ClearMarks(first);
    use.written = std::max(use.written, uint32_t{use.fresh} * label.slot_size);
    range.Give(first, 1);
  }
}

}  // namespace

// ---- Heaps

uint32_t BlockHeap::OpenChunk(size_t slot_class) {
  uint32_t chunk = range.Take(1);
  if (!chunk) return 0;
  const SlotSize& slots = kSlotSizes[slot_class];
  SetLabel(chunk, {slots.reciprocal, slots.size, number_, ChunkKind::kSlots});
  ChunkUse& use = uses[chunk];
  use.first_free = kNoSlot;
  use.fresh = use.in_use = 0;
  Link(open_[slot_class], chunk);
  return chunk;
}

void* BlockHeap::Get(size_t size) {
  if (Planned(Operation::kHeap).fails) return nullptr;
  if (size > kMostSmall) return GetRun(size);

  size_t slot_class = SlotClass(size + kBlockOverhead);
  uint32_t chunk = open_[slot_class];
  if (!chunk && !(chunk = OpenChunk(slot_class))) return nullptr;
  ChunkUse& use = uses[chunk];
  const SlotSize& slots = kSlotSizes[slot_class];
  std::atomic<Mark>* marks = MarksOf(chunk);

  uint32_t slot = use.first_free;
  bool is_zero = slot == kNoSlot && uint32_t{use.fresh} * slots.size >= use.written;
  if (slot == kNoSlot)
    slot = use.fresh++;
  else
    use.first_free = NextFreeSlot(marks[slot].load(std::memory_order_relaxed));
  marks[slot].store(static_cast<Mark>(size + 1), std::memory_order_relaxed);
  if (++use.in_use == slots.count) {
    Unlink(open_[slot_class], chunk);
    Link(full_, chunk);
  }

  char* start = ChunkStart(chunk) + slot * slots.size;
  ASAN_UNPOISON_MEMORY_REGION(start, size + kBlockOverhead);
  return is_zero ? start + kBlockHeader : std::memset(start + kBlockHeader, 0, size);
}

void* BlockHeap::GetRun(size_t size) {
  if (size > kMostChunks * kChunkSize) return nullptr;
  uint32_t count = (size + kBlockOverhead + kChunkSize - 1) / kChunkSize;
  uint32_t first = range.Take(count);
  if (!first) return nullptr;
  for (uint32_t chunk = first; chunk < first + count; ++chunk)
    SetLabel(chunk, {first, 0, number_, ChunkKind::kRun});
  ChunkUse& use = uses[first];
  use.run_length = count;
  use.run_mark.store(size + 1, std::memory_order_relaxed);
  Link(full_, first);

  char* start = ChunkStart(first);
  ASAN_UNPOISON_MEMORY_REGION(start, size + kBlockOverhead);
  return use.written ? std::memset(start + kBlockHeader, 0, size) : start + kBlockHeader;
}

void BlockHeap::Give(const BlockPlace& block) {
  ChunkUse& use = uses[block.chunk];
  if (block.slot == kRunSlot) {
    Unlink(full_, block.chunk);
    ReleaseChunks(block.chunk);
    return;
  }
  size_t slot_class = SlotClass(block.size + kBlockOverhead);
  const SlotSize& slots = kSlotSizes[slot_class];
  ASAN_POISON_MEMORY_REGION(ChunkStart(block.chunk) + block.slot * slots.size, slots.size);
  MarksOf(block.chunk)[block.slot].store(FreeMark(use.first_free), std::memory_order_relaxed);
  use.first_free = block.slot;
  if (use.in_use-- == slots.count) {
    Unlink(full_, block.chunk);
    Link(open_[slot_class], block.chunk);
  } else if (use.in_use == 0 && (use.next || use.previous)) {
    Unlink(open_[slot_class], block.chunk);
    ReleaseChunks(block.chunk);
  }
}

void BlockHeap::Spoil(const BlockPlace& block) {
  int64_t mark = -static_cast<int64_t>(block.size) - 1;
  if (block.slot == kRunSlot)
    uses[block.chunk].run_mark.store(mark, std::memory_order_relaxed);
  else
    MarksOf(block.chunk)[block.slot].store(static_cast<Mark>(mark), std::memory_order_relaxed);
}

void BlockHeap::GiveAll() {
  auto give_list = [](uint32_t& list) {
    for (uint32_t chunk = std::exchange(list, 0), next; chunk; chunk = next) {
      next = uses[chunk].next;
      ReleaseChunks(chunk);
    }
  };
  for (uint32_t& list : open_) give_list(list);
  give_list(full_);
}

// ---- Questions

int64_t heap_tables::BytesInRun(uintptr_t offset, ChunkLabel label) {
  int64_t position = static_cast<int64_t>(offset - uintptr_t{label.reciprocal} * kChunkSize - kBlockHeader);
  return position < 0 ? -1 : uses[label.reciprocal].run_mark.load(std::memory_order_relaxed) - 1 - position;
}

// Where a block can begin and none is in use, one was freed: nobody else has such an address.
BlockPlace FindBlock(const void* data) {
  uintptr_t opened = tables.opened.load(std::memory_order_acquire);
  uintptr_t offset = reinterpret_cast<uintptr_t>(data) - tables.range.load(std::memory_order_relaxed);
  if (offset >= opened) return {};
  uint32_t chunk = offset / kChunkSize;
  uint32_t within = offset % kChunkSize;
  ChunkLabel label = tables.labels[chunk].load(std::memory_order_relaxed);

  uint16_t slot = kRunSlot;
  int64_t mark = 0;
  bool is_free = false;
  if (label.kind == ChunkKind::kSlots) {
    slot = uint64_t{within} * label.reciprocal >> 32;
    if (within != slot * label.slot_size + kBlockHeader) return {};
    mark = MarksOf(chunk)[slot].load(std::memory_order_relaxed);
    is_free = mark == 0 || mark <= FreeMark(0);
  } else {
    if (label.kind == ChunkKind::kNone || label.reciprocal != chunk || within != kBlockHeader) return {};
    mark = uses[chunk].run_mark.load(std::memory_order_relaxed);
    is_free = mark == 0;
  }
  if (is_free) return {BlockState::kFree, label.heap, slot, chunk, 0};
  return {mark > 0 ? BlockState::kInUse : BlockState::kSpoiled, label.heap, slot, chunk,
          static_cast<size_t>(std::abs(mark) - 1)};
}

}  // namespace platform
