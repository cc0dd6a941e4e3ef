// The kernel's allocator: tracked blocks, one heap per data instance.
//
//   0   state       u32
//   8   caller      the code that allocated the block
//   16  older       the block before it in the instance's chain, or null
//   24  size        u32
//   28  older_size  u32, the older block's; tells where its trailer is
//   32  data        the pointer that callers hold
//       guard       u16, right after the data
//       newer       the block after it in the chain, or null; not aligned
//
// Callers write past the end of blocks, into freed ones and through wild pointers, and this file has to tell
// them. So it believes nothing that stands in a block: whether it is in use and how long it is comes from the
// heap (platform/heap.h), and a link counts only when another one leads back.
#include <algorithm>
#include <array>
#include <atomic>
#include <cstddef>
#include <cstring>

#include "foundation/errors/internal_error.h"
#include "foundation/errors/messages.h"
#include "platform/clock.h"
#include "platform/heap.h"
#include "platform/memory.h"
#include "resources/messages.h"
#include "siblings/trace.h"
#include "zqkrnl/env.h"
#include "zqkrnl/mem.h"
#include "zqkrnl/mis.h"
#include "zqkrnl/tasks.h"

namespace {

using platform::BlockState;
using platform::FoundBlock;

constexpr uint32_t kNewBlock = 0x6969;
constexpr uint32_t kOldBlock = 0x7474;
constexpr uint32_t kFreedBlock = 0x3838;
constexpr uint16_t kGuard = 0x0096;

constexpr uint32_t kCallsBetweenChecks = 501;
constexpr uint32_t kTicksBetweenChecks = 5000;
// A large heap is checked in parts of this many blocks, since somebody waits meanwhile: a part takes about a
// millisecond.
constexpr uint32_t kBlocksInPart = 5000;
constexpr uint32_t kTicksBetweenParts = 20;

struct Block {
  uint32_t state;
  const void* caller;
  Block* older;
  uint32_t size;
  uint32_t older_size;

  void* data() { return this + 1; }
  static Block* Of(void* data) { return static_cast<Block*>(data) - 1; }
  bool IsAllocated() const { return state == kNewBlock || state == kOldBlock; }
};
static_assert(offsetof(Block, caller) == 8 && offsetof(Block, older) == 16 && offsetof(Block, size) == 24);
static_assert(sizeof(Block) == platform::kBlockHeader);

// What follows the data of a block.
struct __attribute__((packed)) Trailer {
  uint16_t guard;
  Block* newer;
};
static_assert(sizeof(Trailer) == platform::kBlockTrailer);

// Returns what lies `distance` bytes after an address, which may be any number.
template <class Part>
Part* Behind(const void* address, size_t distance) {
  return reinterpret_cast<Part*>(reinterpret_cast<uintptr_t>(address) + distance);
}

// A block and its size, which tells where the trailer is.
struct Entry {
  Block* block = nullptr;
  size_t size = 0;

  explicit operator bool() const { return block; }
  Trailer* trailer() const { return Behind<Trailer>(block, sizeof(Block) + size); }
};

struct alignas(64) Heap {
  constexpr explicit Heap(uint32_t number) : memory(number) {}

  Entry newest;
  Block* unchecked = nullptr;  // where the next part of a check begins; null between two checks
  uint32_t calls_since_check = 0;
  platform::Countdown until_check;
  int32_t check_level = 0;  // 0 no automatic check, 1 now and then, 2 on every call
  siblings::TraceChannel* alloc_channel = nullptr;
  siblings::TraceChannel* free_channel = nullptr;
  siblings::TraceChannel* new_block_channel = nullptr;
  _MemHeapInfoS info = {};
  bool is_initialised = false;
  bool is_reporting = false;  // a message is being written, which may allocate: no further ones, no checks
  platform::BlockHeap memory;
};

template <size_t... number>
constexpr std::array<Heap, sizeof...(number)> MakeHeaps(std::index_sequence<number...>) {
  return {Heap(number)...};
}
constinit std::array<Heap, kMostInstances> heaps = MakeHeaps(std::make_index_sequence<kMostInstances>());

inline Heap* CurrentHeap() {
  uint32_t instance = MisGetCurDataInstIdU();
  if (instance >= heaps.size()) return nullptr;
  Heap* heap = &heaps[instance];
  // This keeps the address in a register. Otherwise it would be computed anew for every use.
  asm("" : "+r"(heap));
  return heap;
}

// ---- Reports

class Reporting {
 public:
  explicit Reporting(Heap& heap) : heap_(heap), outermost_(!heap.is_reporting) { heap.is_reporting = true; }
  Reporting(const Reporting&) = delete;
  ~Reporting() {
    if (outermost_) heap_.is_reporting = false;
  }
  explicit operator bool() const { return outermost_; }

 private:
  Heap& heap_;
  bool outermost_;
};

// Counters are written one by one: a wide write over several would stall the narrow reads that follow.
void Add(uint32_t& counter, uint32_t amount) {
  std::atomic_ref(counter).store(counter + amount, std::memory_order_relaxed);
}

void CountBlock(_MemHeapInfoS& info, uint32_t size) {
  Add(info.blocks, 1);
  Add(info.user_bytes, size);
  Add(info.gross_bytes, size + sizeof(Block) + sizeof(Trailer));
}
void UncountBlock(_MemHeapInfoS& info, uint32_t size) {
  Add(info.blocks, -1);
  Add(info.user_bytes, -size);
  Add(info.gross_bytes, -(size + sizeof(Block) + sizeof(Trailer)));
}

// The data of a block as text that ends where the block ends.
class BlockText {
 public:
  BlockText(const void* data, size_t size) {
    std::memcpy(text_, data, std::min(size, sizeof text_ - sizeof *text_) / sizeof *text_ * sizeof *text_);
  }
  const char16_t* text() const { return text_; }

 private:
  char16_t text_[kMostMessageLength + 1] = {};
};

void ShowDamage(Heap& heap, const void* data, const void* position, size_t size, const void* caller) {
  Reporting reporting(heap);
  if (!reporting) return;
  BlockText content(data, size);
  ShowMessage(kMessageBlockDamaged, {data, position, size, caller, caller, content.text()});
}

void TraceBlock(Heap& heap, siblings::TraceChannel* channel, uint32_t message, const Entry& entry) {
  if (!siblings::TraceIsEnabled(channel)) [[likely]]
    return;
  Reporting reporting(heap);
  if (!reporting) return;
  const void* caller = entry.block->caller;
  siblings::TraceWriteMsgV(channel, 1, 0, message, {entry.size, caller, caller, entry.block->data()});
}

// ---- The chain

// Returns the block that a link leads to, or none when no block lies there.
inline Entry Follow(Block* link) {
  if (!link) return {};
  FoundBlock found = platform::FindBlock(Behind<void>(link, sizeof(Block)));
  bool is_block = found.state == BlockState::kInUse || found.state == BlockState::kSpoiled;
  return is_block ? Entry{link, found.size} : Entry();
}

enum class Damage { kNone, kBadHeader, kBadGuard, kBadNewerLink };

// Calls visit(entry, damage) for a block and all older ones, until it returns false or the chain is broken.
template <class Visitor>
void WalkChain(const Heap& heap, Entry entry, Visitor visit) {
  Block* newer = entry.block == heap.newest.block ? nullptr : entry.trailer()->newer;
  while (entry) {
    Block* block = entry.block;
    Entry older = Follow(block->older);
    bool leads_on = older.block == block->older && older.size == block->older_size;
    Damage damage = Damage::kNone;
    if (!block->IsAllocated() || block->size != entry.size || !leads_on)
      damage = Damage::kBadHeader;
    else if (entry.trailer()->guard != kGuard)
      damage = Damage::kBadGuard;
    else if (entry.trailer()->newer != newer)
      damage = Damage::kBadNewerLink;
    if (!visit(entry, damage) || !leads_on || damage == Damage::kBadNewerLink) return;
    newer = block;
    entry = older;
  }
}

// Checks up to `most_blocks` blocks from the first one on, and shows the first damage. Returns the block
// where the next part of the check begins, or null when there is none.
Block* CheckChain(Heap& heap, const Entry& first, uint32_t most_blocks) {
  Block* unchecked = nullptr;
  WalkChain(heap, first, [&](const Entry& entry, Damage damage) {
    if (most_blocks-- == 0) {
      unchecked = entry.block;
      return false;
    }
    if (damage == Damage::kNone) [[likely]]
      return true;
    const char* position = reinterpret_cast<char*>(entry.block);
    if (damage != Damage::kBadHeader) position = reinterpret_cast<char*>(entry.trailer());
    if (damage == Damage::kBadNewerLink) position += offsetof(Trailer, newer);
    ShowDamage(heap, entry.block->data(), position, entry.size, entry.block->caller);
    return false;
  });
  return unchecked;
}

void CheckHeap(Heap& heap) { CheckChain(heap, heap.newest, UINT32_MAX); }

void CheckPart(Heap& heap) {
  const Entry rest = Follow(heap.unchecked);
  heap.unchecked = CheckChain(heap, rest ? rest : heap.newest, kBlocksInPart);
  heap.until_check.Start(heap.unchecked ? kTicksBetweenParts : kTicksBetweenChecks);
}

void CheckByPolicy(Heap& heap) {
  if (heap.check_level == 0 || heap.is_reporting) return;
  if (heap.check_level != 1) return CheckHeap(heap);
  if (heap.calls_since_check < kCallsBetweenChecks) {
    ++heap.calls_since_check;
    return;
  }
  const bool is_due = heap.until_check.IsOver();
  // Close to its end, the countdown reads the system's clock whenever it is asked.
  if (is_due || heap.unchecked) heap.calls_since_check = 0;
  if (is_due) CheckPart(heap);
}

// These two return whether a neighbour in the chain points back to the block. Freed blocks lose their links,
// so one that does is alive, and the heap need not be asked.
bool IsOlderNeighbour(const Entry& older, const Block* block) {
  Trailer* trailer = older.trailer();
  return platform::IsReadable(trailer, sizeof *trailer) && trailer->newer == block;
}
bool IsNewerNeighbour(Block* newer, const Block* block) {
  return platform::IsReadable(newer, sizeof *newer) &&
         reinterpret_cast<uintptr_t>(newer) % alignof(Block) == 0 && newer->older == block;
}

// Takes a block out of the chain. Returns false, with nothing changed, when the links around it are damaged.
bool Unlink(Heap& heap, const Entry& entry) {
  Block* block = entry.block;
  Block* newer = entry.trailer()->newer;
  Entry older{block->older, block->older_size};
  if (older && !IsOlderNeighbour(older, block)) return false;
  if (newer ? !IsNewerNeighbour(newer, block) : heap.newest.block != block) return false;

  if (heap.unchecked == block) heap.unchecked = older.block;
  if (older) older.trailer()->newer = newer;
  if (newer) {
    newer->older = older.block;
    newer->older_size = older.size;
  } else {
    heap.newest = older;
  }
  block->older = entry.trailer()->newer = nullptr;
  return true;
}

// ---- Allocation

void* Allocate(uint32_t size, const void* caller) {
  Heap* heap = CurrentHeap();
  if (!heap) {
    ReportAndBreak(Place(Module::MEMALLOC, 4), nullptr, {});
    return nullptr;
  }
  ++heap->info.allocation_calls;
  void* data = heap->memory.Get(size);
  if (!data) return nullptr;

  Entry entry{Block::Of(data), size};
  *entry.block = {kNewBlock, caller, heap->newest.block, size, static_cast<uint32_t>(heap->newest.size)};
  *entry.trailer() = {kGuard, nullptr};
  if (heap->newest) heap->newest.trailer()->newer = entry.block;
  heap->newest = entry;

  CountBlock(heap->info, size);
  TraceBlock(*heap, heap->alloc_channel, kMessageBlockAllocated, entry);
  CheckByPolicy(*heap);
  return data;
}

ResultCode Free(Heap& heap, void* data) {
  FoundBlock found = platform::FindBlock(data);
  if (found.state == BlockState::kFree || found.state == BlockState::kSpoiled) return kAlreadyFreed;
  if (found.state == BlockState::kUnknown || found.heap != heap.memory.number()) {
    ShowDamage(heap, data, nullptr, 0, nullptr);
    return kAlreadyFreed;
  }
  Block* block = Block::Of(data);
  if (!block->IsAllocated()) {
    if (block->state != kFreedBlock) ShowDamage(heap, data, nullptr, found.size, block->caller);
    return kAlreadyFreed;
  }
  block->state = kFreedBlock;
  Entry entry{block, found.size};
  if (block->size != found.size || entry.trailer()->guard != kGuard || !Unlink(heap, entry)) [[unlikely]] {
    heap.memory.Spoil(data, found);
    return kAlreadyFreed;
  }
  UncountBlock(heap.info, found.size);
  TraceBlock(heap, heap.free_channel, kMessageBlockFreed, entry);
  heap.memory.Give(data, found);
  return kSuccess;
}

void FreeAll(Heap& heap) {
  heap.info = {};
  heap.newest = {};
  heap.unchecked = nullptr;
  heap.memory.GiveAll();
  heap.is_initialised = false;
}

}  // namespace

void* MemAllocP(uint32_t size) { return Allocate(size, ZQ_RETURN_ADDRESS()); }

void* MemAllocNewP(uint32_t size) { return Allocate(size, nullptr); }

ResultCode MemFreeF(void* data) {
  if (!data) return kBadParameter;
  Heap* heap = CurrentHeap();
  if (!heap) return kSuccess;
  ++heap->info.free_calls;
  ResultCode result = Free(*heap, data);
  CheckByPolicy(*heap);
  return result;
}

void* MemReallocP(void* data, uint32_t size) {
  if (!data) return Allocate(size, ZQ_RETURN_ADDRESS());
  FoundBlock found = platform::FindBlock(data);
  Heap* heap = CurrentHeap();
  if (!heap || found.state != BlockState::kInUse || found.heap != heap->memory.number()) {
    MemFreeF(data);
    return nullptr;
  }
  if (size <= found.size) return data;
  void* larger = Allocate(size, Block::Of(data)->caller);
  if (!larger) return nullptr;
  std::memcpy(larger, data, found.size);
  MemFreeF(data);
  return larger;
}

ResultCode MemCheckStatusF(const void* data) {
  if (!data) return kBadParameter;
  FoundBlock found = platform::FindBlock(data);
  if (found.state == BlockState::kFree || found.state == BlockState::kSpoiled) return kAlreadyFreed;
  if (found.state == BlockState::kUnknown || found.heap >= heaps.size()) return kBadParameter;
  return Block::Of(const_cast<void*>(data))->IsAllocated() ? kSuccess : kBadParameter;
}

ResultCode MemObjDeleteF(void* array) {
  if (!array) return kBadParameter;
  delete[] static_cast<char*>(array);
  return kSuccess;
}

// ---- Checks and leak marks

void MemChkHeapV() {
  if (Heap* heap = CurrentHeap()) CheckHeap(*heap);
}

void MemEmptyNewBlkListV() {
  Heap* heap = CurrentHeap();
  if (!heap) return;
  WalkChain(*heap, heap->newest, [&](const Entry& entry, Damage damage) {
    if (damage == Damage::kBadHeader) {
      ShowDamage(*heap, entry.block->data(), nullptr, entry.size, entry.block->caller);
      return false;
    }
    entry.block->state = kOldBlock;
    return true;
  });
}

uint32_t MemGetNewBlockCountUl() {
  uint32_t count = 0;
  if (Heap* heap = CurrentHeap()) {
    WalkChain(*heap, heap->newest, [&](const Entry& entry, Damage) {
      count += entry.block->state == kNewBlock;
      return true;
    });
  }
  return count;
}

void MemDispNewBlkV() {
  Heap* heap = CurrentHeap();
  if (!heap || !siblings::TraceIsEnabled(heap->new_block_channel)) return;
  Reporting reporting(*heap);
  WalkChain(*heap, heap->newest, [&](const Entry& entry, Damage) {
    if (entry.block->state != kNewBlock) return true;
    const void* caller = entry.block->caller;
    BlockText content(entry.block->data(), entry.size);
    siblings::TraceWriteMsgV(heap->new_block_channel, 1, 0, kMessageNewBlock,
                             {entry.block->data(), entry.size, caller, caller, content.text()});
    return true;
  });
}

const _MemHeapInfoS* MemGetHeapInfoP() {
  Heap* heap = CurrentHeap();
  return heap ? &heap->info : nullptr;
}

void MemDumpStatV() {}
void MemDumpMarkStartV() {}
void MemDumpMarkEndV() {}
void MemDumpIntervalV() {}

// ---- Life of an instance

// Starts the heap of an instance. The environment starts before it, and the blocks that it has allocated
// stay.
ResultCode MemInitTaskF(uint32_t instance) {
  if (instance >= heaps.size()) return kBadParameter;
  Heap& heap = heaps[instance];
  if (heap.is_initialised) FreeAll(heap);
  heap.calls_since_check = 0;
  heap.until_check.Start(kTicksBetweenChecks);
  uint32_t level = 1;
  Expect(EnvGetEntryValF(nullptr, kEnvHeapCheck, &level), Place(Module::MEMALLOC, 0));
  heap.check_level = std::max(static_cast<int32_t>(level), 0);
  MemCleanUpTraceV(instance);
  heap.is_initialised = true;
  return kSuccess;
}

ResultCode MemInitTraceF(uint32_t instance) {
  if (instance >= heaps.size()) return kBadParameter;
  Heap& heap = heaps[instance];
  auto open = [](const char16_t* name, siblings::TraceChannel*& channel, uint16_t place) {
    channel = nullptr;
    Expect(siblings::TraceOpenChannelF(name, 1, 0, 1, &channel), Place(Module::MEMALLOC, place));
  };
  open(u"Memory\\Alloc", heap.alloc_channel, 1);
  open(u"Memory\\Free", heap.free_channel, 2);
  open(u"Memory\\New block", heap.new_block_channel, 3);
  return kSuccess;
}

void MemCleanUpTraceV(uint32_t instance) {
  if (instance >= heaps.size()) return;
  Heap& heap = heaps[instance];
  heap.alloc_channel = heap.free_channel = heap.new_block_channel = nullptr;
}

void MemCleanUpV() {
  if (Heap* heap = CurrentHeap()) FreeAll(*heap);
}

void MemFreeAllBlkV(uint32_t keep) {
  Heap* heap = CurrentHeap();
  if (!heap) return;
  if (keep)
    heap->info = {};
  else
    FreeAll(*heap);
}
