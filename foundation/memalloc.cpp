// The kernel's allocator: tracked blocks, one heap per data instance.
//
//   0   state       u32
//   8   caller      the code that allocated the block
//   16  older       the block before it in the instance's chain, or null
//   24  size        u32
//   32  data        the pointer that callers hold
//       guard       u16, right behind the data
//       newer       the block after it in the chain, or null; not aligned
//
// Callers write past the end of blocks, into freed ones and through wild pointers, and this file has to tell
// them. So it believes nothing that stands in a block: sizes and states come from the heap (platform/heap.h),
// and a link is followed only to a block of the same instance.
#include <array>
#include <cstddef>
#include <cstring>
#include <new>

#include "foundation/internal_error.h"
#include "foundation/messages.h"
#include "platform/clock.h"
#include "platform/heap.h"
#include "platform/memory.h"
#include "siblings/trace.h"
#include "zqkrnl/env.h"
#include "zqkrnl/mem.h"
#include "zqkrnl/mis.h"
#include "zqkrnl/tasks.h"

namespace {

using platform::BlockPlace;
using platform::BlockState;

// Allocate starts a block as kNewBlock, MemEmptyNewBlkListV turns it into kOldBlock and Free into
// kFreedBlock. In a block that the heap calls in use, a fourth value means that its header was
// overwritten.
constexpr uint32_t kNewBlock = 0x6969;
constexpr uint32_t kOldBlock = 0x7474;
constexpr uint32_t kFreedBlock = 0x3838;
constexpr uint16_t kGuard = 0x0096;

// At check level 1 both limits must be passed before a check runs, first the calls, then the
// ticks.
constexpr uint32_t kCallsBetweenChecks = 501;
constexpr uint32_t kTicksBetweenChecks = 5000;

struct Block {
  uint32_t state;
  const void* caller;
  Block* older;
  uint32_t size;

  char* data() { return reinterpret_cast<char*>(this) + platform::kBlockHeader; }
  // This is plain address arithmetic and proves nothing about the pointer. The functions here ask
  // the heap about a pointer from outside before they read the header that this returns.
  static Block* Of(const void* data) {
    return reinterpret_cast<Block*>(reinterpret_cast<uintptr_t>(data) - platform::kBlockHeader);
  }
  bool IsAllocated() const { return state == kNewBlock || state == kOldBlock; }
};
static_assert(offsetof(Block, caller) == 8 && offsetof(Block, older) == 16 && offsetof(Block, size) == 24);
// The heap reserves kBlockHeader bytes in front of the data, so a header of another size would
// make data() and Of() miss their targets.
static_assert(sizeof(Block) == platform::kBlockHeader);

// What stands behind the data.
struct __attribute__((packed)) Trailer {
  // Packing puts the link at offset 2 right behind the guard, so a write past the end of the data
  // hits the guard first.
  uint16_t guard;
  Block* newer;
};
static_assert(sizeof(Trailer) == platform::kBlockTrailer);

// `size` comes from the heap, never from the block.
Trailer* TrailerOf(Block* block, size_t size) { return reinterpret_cast<Trailer*>(block->data() + size); }

struct alignas(64) Heap {
  constexpr explicit Heap(uint8_t number) : memory(number) {}

  // The chain starts here and runs through `older` to the oldest block. Both pointers change
  // together and are null when the chain is empty. Keeping the trailer lets Allocate link a block
  // without asking the heap for the size of the one before it.
  Block* newest = nullptr;
  Trailer* newest_trailer = nullptr;
  uint32_t calls_since_check = 0;
  uint32_t last_check = 0;  // tick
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
  // Each heap gets its index as its number. Free and Follow compare that number with the one
  // FindBlock gives, to recognise blocks of other instances.
  return {Heap(number)...};
}
// The array is constant-initialised, so static constructors that allocate already find it built.
constinit std::array<Heap, 64> heaps = MakeHeaps(std::make_index_sequence<64>());

Heap* CurrentHeap() {
  uint32_t instance = MisGetCurDataInstIdU();
  return instance < heaps.size() ? &heaps[instance] : nullptr;
}

// ---- Reports

class Reporting {
 public:
  // outermost_ must be read before the flag is set. A nested Reporting finds the flag true,
  // converts to false and leaves the flag alone when it ends, so the outer report stays protected.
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

uint64_t Number(const void* address) { return reinterpret_cast<uintptr_t>(address); }

// The data of a block as text that ends where the block ends.
class BlockText {
 public:
  BlockText(const void* data, size_t size) {
    // Copies whole characters and leaves at least the last one zero. A block of 7 bytes gives 3
    // characters, one of 5000 bytes gives 511, and a size of 0 copies nothing.
    std::memcpy(text_, data, std::min(size, sizeof text_ - sizeof *text_) / sizeof *text_ * sizeof *text_);
  }
  const char16_t* text() const { return text_; }

 private:
  char16_t text_[512] = {};
};

void ShowDamage(Heap& heap, const void* data, const void* position, size_t size, const void* caller) {
  Reporting reporting(heap);
  if (!reporting) return;
  BlockText content(data, size);
  ShowMessage(63, {Number(data), Number(position), size, Number(caller), caller, content.text()});
}

void TraceBlock(Heap& heap, siblings::TraceChannel* channel, uint32_t message, Block* block, size_t size) {
  // A disabled channel ends the call here, before the header is read or the reporting flag
  // touched.
  if (!siblings::TraceIsEnabled(channel)) [[likely]]
    return;
  Reporting reporting(heap);
  if (!reporting) return;
  siblings::TraceWriteMsgV(channel, 1, 0, message,
                           {size, Number(block->caller), block->caller, Number(block->data())});
}

// ---- The chain

// The block at a link, if the heap has one there. `size` is then that of the block.
Block* Follow(const Heap& heap, Block* link, size_t& size) {
  // A link points to a header, but FindBlock expects the address of the data.
  BlockPlace place = platform::FindBlock(reinterpret_cast<char*>(link) + platform::kBlockHeader);
  // Spoiled blocks count too: Free leaves a block in the chain when it cannot unlink it, and a
  // walk has to get past it.
  if (place.state != BlockState::kInUse && place.state != BlockState::kSpoiled) return nullptr;
  if (place.heap != heap.memory.number()) return nullptr;
  size = place.size;
  return link;
}

enum class Damage { kNone, kBadHeader, kBadGuard, kBadNewerLink };

// Calls visit(block, size, damage) from the newest block on, until it answers false or the chain is broken.
template <class Visitor>
void WalkChain(const Heap& heap, Visitor visit) {
  // The block visited just before. It is null for the newest block, whose trailer must therefore
  // hold null as well.
  Block* newer = nullptr;
  size_t size = 0;
  for (Block* block = heap.newest ? Follow(heap, heap.newest, size) : nullptr; block;) {
    const Trailer* trailer = TrailerOf(block, size);
    size_t older_size = 0;
    Block* older = block->older ? Follow(heap, block->older, older_size) : nullptr;
    // The first damage that applies wins. A link that Follow refuses leaves `older` null and so
    // differs from block->older, which counts as a bad header and also ends the walk after this
    // visit.
    Damage damage = !block->IsAllocated() || older != block->older ? Damage::kBadHeader
                    : trailer->guard != kGuard                     ? Damage::kBadGuard
                    : trailer->newer != newer                      ? Damage::kBadNewerLink
                                                                   : Damage::kNone;
    if (!visit(*block, size, damage) || damage == Damage::kBadNewerLink) return;
    newer = block;
    block = older;
    size = older_size;
  }
}

void CheckHeap(Heap& heap) {
  WalkChain(heap, [&](Block& block, size_t size, Damage damage) {
    if (damage == Damage::kNone) return true;
    Trailer* trailer = TrailerOf(&block, size);
    // Points at the damaged part. For 10 bytes of data, a bad guard is shown at data + 10 and a
    // bad link at data + 12.
    const void* position = damage == Damage::kBadHeader ? static_cast<void*>(&block)
                           : damage == Damage::kBadGuard
                               ? static_cast<void*>(trailer)
                               : reinterpret_cast<char*>(trailer) + sizeof trailer->guard;
    ShowDamage(heap, block.data(), position, size, block.caller);
    return false;
  });
}

void CheckByPolicy(Heap& heap) {
  if (heap.check_level == 0 || heap.is_reporting) return;
  if (heap.check_level == 1) {
    // The first 501 calls are just counted. From the next one on the clock is read on each call,
    // and the counter stays at 501 until a check is due.
    if (heap.calls_since_check < kCallsBetweenChecks) {
      ++heap.calls_since_check;
      return;
    }
    uint32_t now = platform::GetTickCount();
    // Unsigned subtraction survives the wrap of the tick counter: from 0xFFFFFF00 to 100 it gives
    // 356.
    if (now - heap.last_check <= kTicksBetweenChecks) return;
    heap.calls_since_check = 0;
    heap.last_check = now;
  }
  CheckHeap(heap);
}

// Takes a block out of the chain. False, with nothing changed, when the links around it are damaged.
bool Unlink(Heap& heap, Block* block, Trailer* trailer) {
  size_t older_size = 0, newer_size = 0;
  Block* older = block->older;
  Block* newer = trailer->newer;
  Trailer* older_trailer = nullptr;
  if (older) {
    // Follow has to confirm the neighbour and supply its size before its trailer can be located
    // and read.
    if (!Follow(heap, older, older_size)) return false;
    older_trailer = TrailerOf(older, older_size);
    if (older_trailer->newer != block) return false;
  }
  // Without a newer block, this one must be the head of the chain. Otherwise the newer one must be
  // a block of this heap and point back. All tests come before the first write, so a refusal
  // changes nothing.
  if (newer ? !Follow(heap, newer, newer_size) || newer->older != block : heap.newest != block) return false;

  if (older) older_trailer->newer = newer;
  if (newer) {
    newer->older = older;
  } else {
    // If the last block goes, older and older_trailer are both null, which leaves a proper empty
    // chain.
    heap.newest = older;
    heap.newest_trailer = older_trailer;
  }
  return true;
}

// ---- Allocation

void* Allocate(uint32_t size, const void* caller) {
  Heap* heap = CurrentHeap();
  if (!heap) {
    ReportAndBreak(Place(Module::MEMALLOC, 4), nullptr, {});
    return nullptr;
  }
  // Counts failed attempts too, since it comes before the heap is asked.
  ++heap->info.allocation_calls;
  void* data = heap->memory.Get(size);
  if (!data) return nullptr;

  Block* block = Block::Of(data);
  *block = {kNewBlock, caller, heap->newest, size};
  Trailer* trailer = TrailerOf(block, size);
  *trailer = {kGuard, nullptr};
  // Must run before the head moves on: newest_trailer still belongs to the previous block here,
  // which now learns its newer neighbour.
  if (heap->newest) heap->newest_trailer->newer = block;
  heap->newest = block;
  heap->newest_trailer = trailer;

  heap->info.blocks += 1;
  heap->info.user_bytes += size;
  // A request for 10 bytes counts as 52: 32 for the header, 10 for the data and 10 for the
  // trailer.
  heap->info.gross_bytes += size + sizeof(Block) + sizeof(Trailer);
  TraceBlock(*heap, heap->alloc_channel, 46, block, size);
  CheckByPolicy(*heap);
  return data;
}

ResultCode Free(Heap& heap, void* data) {
  BlockPlace place = platform::FindBlock(data);
  // A second free is answered with the result code alone, without a message.
  if (place.state == BlockState::kFree || place.state == BlockState::kSpoiled) return kAlreadyFreed;
  if (place.state == BlockState::kUnknown || place.heap != heap.memory.number()) {
    // Nothing is known about such a pointer or it belongs to another instance, so size 0 keeps its
    // data out of the message.
    ShowDamage(heap, data, nullptr, 0, nullptr);
    return kAlreadyFreed;
  }
  Block* block = Block::Of(data);
  if (!block->IsAllocated()) {
    if (block->state != kFreedBlock) ShowDamage(heap, data, nullptr, place.size, block->caller);
    return kAlreadyFreed;
  }
  block->state = kFreedBlock;
  Trailer* trailer = TrailerOf(block, place.size);
  if (trailer->guard != kGuard || !Unlink(heap, block, trailer)) {
    // The block is neither reused nor unlinked, and the counters still include it. A later free of
    // it ends at the first test above.
    heap.memory.Spoil(place);
    return kAlreadyFreed;
  }
  heap.info.blocks -= 1;
  heap.info.user_bytes -= place.size;
  heap.info.gross_bytes -= place.size + sizeof(Block) + sizeof(Trailer);
  // Has to come before Give, because the trace reads the caller from the header.
  TraceBlock(heap, heap.free_channel, 47, block, place.size);
  heap.memory.Give(place);
  return kSuccess;
}

// Drops all blocks at once without walking the chain, so damaged links do not matter. The check
// level and the trace channels stay as they are.
void FreeAll(Heap& heap) {
  heap.info = {};
  heap.newest = nullptr;
  heap.newest_trailer = nullptr;
  heap.memory.GiveAll();
  heap.is_initialised = false;
}

}  // namespace

// The return address is taken here because inside Allocate it would point into this file.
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
  BlockPlace place = platform::FindBlock(data);
  Heap* heap = CurrentHeap();
  if (!heap || place.state != BlockState::kInUse || place.heap != heap->memory.number()) {
    // MemFreeF sorts out what is wrong with the pointer and shows a message where one is due.
    MemFreeF(data);
    return nullptr;
  }
  // Blocks never shrink: going from 100 to 40 bytes returns the same pointer, and the block keeps
  // its 100.
  if (size <= place.size) return data;
  // The new block inherits the recorded caller, so leak reports still name the code that first
  // allocated it. If this fails, the old block stays valid.
  void* larger = Allocate(size, Block::Of(data)->caller);
  if (!larger) return nullptr;
  std::memcpy(larger, data, place.size);
  MemFreeF(data);
  return larger;
}

ResultCode MemCheckStatusF(const void* data) {
  if (!data) return kBadParameter;
  BlockPlace place = platform::FindBlock(data);
  if (place.state == BlockState::kFree || place.state == BlockState::kSpoiled) return kAlreadyFreed;
  // Unlike MemFreeF, this accepts a block from the heap of another instance.
  if (place.state == BlockState::kUnknown || place.heap >= heaps.size()) return kBadParameter;
  return Block::Of(data)->IsAllocated() ? kSuccess : kBadParameter;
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
  // Blocks allocated after this walk are the ones that count as new. The walk judges by the state
  // alone and passes over a bad guard.
  WalkChain(*heap, [&](Block& block, size_t size, Damage) {
    if (!block.IsAllocated()) {
      ShowDamage(*heap, block.data(), nullptr, size, block.caller);
      return false;
    }
    block.state = kOldBlock;
    return true;
  });
}

uint32_t MemGetNewBlockCountUl() {
  uint32_t count = 0;
  if (Heap* heap = CurrentHeap()) {
    WalkChain(*heap, [&](const Block& block, size_t, Damage) {
      // Damage does not stop the visitor, but WalkChain ends at a broken link, so blocks beyond it
      // are not counted.
      count += block.state == kNewBlock;
      return true;
    });
  }
  return count;
}

void MemDispNewBlkV() {
  Heap* heap = CurrentHeap();
  if (!heap || !siblings::TraceIsEnabled(heap->new_block_channel)) return;
  // Held for its flag: allocations made while the trace is written start neither a check nor a
  // trace of their own. They join at the newest end, and the walk moves away from it.
  Reporting reporting(*heap);
  WalkChain(*heap, [&](Block& block, size_t size, Damage) {
    if (block.state != kNewBlock) return true;
    BlockText content(block.data(), size);
    siblings::TraceWriteMsgV(
        heap->new_block_channel, 1, 0, 141,
        {Number(block.data()), size, Number(block.caller), block.caller, content.text()});
    return true;
  });
}

const _MemHeapInfoS* MemGetHeapInfoP() {
  Heap* heap = CurrentHeap();
  // The caller gets the live counters, not a copy, so they change with later allocations and
  // frees.
  return heap ? &heap->info : nullptr;
}

void MemDumpStatV() {}
void MemDumpMarkStartV() {}
void MemDumpMarkEndV() {}
void MemDumpIntervalV() {}

// ---- Life of an instance

ResultCode MemInitTaskF(uint32_t instance) {
  if (instance >= heaps.size()) return kBadParameter;
  Heap& heap = heaps[instance];
  // The instance number was used before and its heap was not cleaned up.
  if (heap.is_initialised) FreeAll(heap);
  heap.info = {};
  heap.newest = nullptr;
  heap.newest_trailer = nullptr;
  heap.calls_since_check = 0;
  heap.last_check = platform::GetTickCount();
  uint32_t level = 1;
  Expect(EnvGetEntryValF(nullptr, kEnvHeapCheck, &level), Place(Module::MEMALLOC, 0));
  // A level that is negative as a signed number, such as 0xFFFFFFFF, becomes 0 and turns automatic
  // checks off.
  heap.check_level = std::max(static_cast<int32_t>(level), 0);
  // Resets the channels, so MemInitTraceF has to run after this function.
  MemCleanUpTraceV(instance);
  heap.is_initialised = true;
  return kSuccess;
}

ResultCode MemInitTraceF(uint32_t instance) {
  if (instance >= heaps.size()) return kBadParameter;
  Heap& heap = heaps[instance];
  auto open = [](const char16_t* name, siblings::TraceChannel*& channel, uint16_t place) {
    channel = nullptr;
    // The place number, 1 to 3, tells which of the channels could not be opened.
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
  // With a nonzero `keep` just the counters restart, and the blocks stay in the chain.
  heap->info = {};
  if (!keep) FreeAll(*heap);
}
