// The kernel's memory beside the standard library's.
#include <benchmark/benchmark.h>

#include <array>
#include <cmath>
#include <cstdlib>
#include <list>
#include <random>
#include <unordered_set>
#include <vector>

#include "foundation/live_records.h"
#include "foundation/pending.h"
#include "zqkrnl/mem.h"
#include "zqkrnl/mis.h"

namespace {

// A data instance with the given heap check.
class Instance {
 public:
  // The heap check goes into Pending() before the task is started, so the start already finds it
  // there.
  explicit Instance(uint32_t heap_check) {
    Pending().heap_check = heap_check;
    void* channel = nullptr;
    MisDoInitTaskF(nullptr, nullptr, nullptr, 0, &channel);
  }
  // Ends the task when the benchmark returns. Locals declared after the instance are destroyed
  // before this runs.
  ~Instance() { MisCleanUpTaskV(0); }
};

// ---- Is a handle alive?

enum Handle { kLiveRecord, kInsideBlock, kStaleRecord };

// Makes 4096 blocks of 100 to 499 bytes and draws 1024 handles from them, some possibly twice. For
// kInsideBlock each handle is moved 48 bytes on, which still lies within the smallest block of
// 100. The destructor frees no blocks.
struct Records {
  explicit Records(Handle kind) {
    std::mt19937 random(1);
    for (int i = 0; i < 4096; ++i) blocks.push_back(static_cast<char*>(MemAllocP(100 + random() % 400)));
    known.insert(blocks.begin(), blocks.end());
    for (int i = 0; i < 1024; ++i)
      handles.push_back(blocks[random() % blocks.size()] + 48 * (kind == kInsideBlock));
    // The handles keep their addresses after the blocks are freed, and nothing is allocated
    // afterwards, so they stay stale during the measurement.
    if (kind == kStaleRecord) {
      for (char* block : blocks) MemFreeF(block);
      known.clear();
    }
  }
  std::vector<char*> blocks;
  std::vector<char*> handles;
  std::unordered_set<void*> known;
};

void HandleCheck(benchmark::State& state, Handle kind) {
  Instance instance(0);
  Records records(kind);
  size_t i = 0;
  // Goes round the 1024 handles in their random order, so that successive checks touch scattered
  // blocks.
  for (auto _ : state) benchmark::DoNotOptimize(IsLive(records.handles[i++ % 1024], 48));
}
BENCHMARK_CAPTURE(HandleCheck, live_record, kLiveRecord);
BENCHMARK_CAPTURE(HandleCheck, inside_a_block, kInsideBlock);
BENCHMARK_CAPTURE(HandleCheck, stale_record, kStaleRecord);

// Only live records are looked up, so each search in the set succeeds.
void HandleCheckYardstick(benchmark::State& state) {
  Instance instance(0);
  Records records(kLiveRecord);
  size_t i = 0;
  for (auto _ : state) benchmark::DoNotOptimize(records.known.contains(records.handles[i++ % 1024]));
}
BENCHMARK(HandleCheckYardstick)->Name("HandleCheck/std::unordered_set::contains");

// ---- Allocate and free: one of many live blocks is replaced by a new one.

struct Kernel {
  // Kernel and Host offer the same two static functions, so ReplaceBlocks picks the allocator at
  // compile time and pays for no indirect call.
  static void* Get(size_t size) { return MemAllocP(size); }
  static void Give(void* block) { MemFreeF(block); }
};
struct Host {
  static void* Get(size_t size) { return std::calloc(size, 1); }
  static void Give(void* block) { std::free(block); }
};

// Size 0 stands for sizes from 16 to 4096, small ones being the more frequent.
template <class Memory, uint32_t heap_check>
void ReplaceBlocks(benchmark::State& state) {
  Instance instance(heap_check);
  std::mt19937 random(1);
  std::array<uint32_t, 4096> sizes;
  // For size 0 the exponent is spread evenly from 0 to just under 8. A draw of 512 gives 16 * 2^4
  // = 256, so half of the draws give sizes below 256.
  for (uint32_t& size : sizes)
    size = state.range(1) ? state.range(1) : 16 * std::exp2(random() % 1024 / 128.0);
  std::vector<void*> live(state.range(0));
  size_t i = 0;
  for (void*& block : live) block = Memory::Get(sizes[i++ % sizes.size()]);
  // Drawn ahead, to keep the random generator out of the measured loop. The order repeats after
  // 65,536 steps, and as 4096 divides that number, the same slots meet the same sizes again.
  std::vector<uint32_t> order(1 << 16);
  for (uint32_t& index : order) index = random() % live.size();
  for (auto _ : state) {
    // The reference lets the new block take the slot of the freed one. Each slot thus holds one
    // live block after each step, and the last loop frees each exactly once.
    void*& block = live[order[i % order.size()]];
    Memory::Give(block);
    block = Memory::Get(sizes[i % sizes.size()]);
    ++i;
  }
  for (void* block : live) Memory::Give(block);
}
void Sizes(benchmark::internal::Benchmark* bench) {
  bench->ArgNames({"live", "size"});
  for (int size : {16, 128, 1024, 4096, 0}) bench->Args({1000, size});
  // The sizes 1024 and 4096 are left out here: a million blocks of 4096 bytes would need about 4
  // GB.
  for (int size : {16, 128, 0}) bench->Args({1000000, size});
}
BENCHMARK_TEMPLATE(ReplaceBlocks, Host, 0)->Name("AllocateAndFree/calloc")->Apply(Sizes);
BENCHMARK_TEMPLATE(ReplaceBlocks, Kernel, 0)->Name("AllocateAndFree/CHKHEAP_0")->Apply(Sizes);
BENCHMARK_TEMPLATE(ReplaceBlocks, Kernel, 1)->Name("AllocateAndFree/CHKHEAP_1")->Apply(Sizes);

// ---- Heap check

constexpr int kManyBlocks = 1000000;
// Gives the kernel's blocks and the list's nodes the same payload, so both walks pass a million
// items of 40 bytes.
struct Payload {
  char bytes[40];
};

void HeapCheck(benchmark::State& state) {
  Instance instance(0);
  // The addresses are not kept, since the check takes no handles.
  for (int i = 0; i < kManyBlocks; ++i) MemAllocP(sizeof(Payload));
  for (auto _ : state) MemChkHeapV();
}
BENCHMARK(HeapCheck)->Unit(benchmark::kMillisecond);

void HeapCheckYardstick(benchmark::State& state) {
  std::list<Payload> list(kManyBlocks);
  for (auto _ : state)
    for (Payload& payload : list) benchmark::DoNotOptimize(payload.bytes[0]);
}
BENCHMARK(HeapCheckYardstick)->Name("HeapCheck/walk_of_std::list")->Unit(benchmark::kMillisecond);

}  // namespace
