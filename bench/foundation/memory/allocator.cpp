// The kernel's memory beside the standard library's.
#include <benchmark/benchmark.h>

#include <cmath>
#include <cstdlib>
#include <list>
#include <random>
#include <unordered_set>
#include <vector>

#include "foundation/memory/live_records.h"
#include "tests/support/data_instance.h"
#include "zqkrnl/mem.h"
#include "zqkrnl/mis.h"

namespace {

// A data instance with the given heap check.
struct Instance : DataInstance {
  explicit Instance(uint32_t heap_check) : DataInstance("CHKHEAP=" + std::to_string(heap_check)) {}
};

// ---- Heap check
//
// Comes first and runs once: nodes of a second list would lie scattered over the memory of the first.

constexpr int kManyBlocks = 1000000;
struct Payload {
  char bytes[40];
};

void HeapCheck(benchmark::State& state) {
  Instance instance(0);
  for (int i = 0; i < kManyBlocks; ++i) MemAllocP(sizeof(Payload));
  for (auto _ : state) MemChkHeapV();
}
BENCHMARK(HeapCheck)->Unit(benchmark::kMillisecond)->Iterations(20);

void HeapCheckYardstick(benchmark::State& state) {
  std::list<Payload> list(kManyBlocks);
  for (auto _ : state)
    for (Payload& payload : list) benchmark::DoNotOptimize(payload.bytes[0]);
}
BENCHMARK(HeapCheckYardstick)
    ->Name("HeapCheck/walk_of_std::list")
    ->Unit(benchmark::kMillisecond)
    ->Iterations(20);

const auto kLiveBlocks = [](benchmark::internal::Benchmark* bench) {
  bench->ArgName("live")->Arg(1000)->Arg(1000000);
};

// ---- Is a handle alive?

enum class Handle { kRecord, kInsideBlock, kStale };

// Asked in an order that the processor can't learn.
constexpr size_t kHandles = 1 << 17;

struct Records {
  Records(int64_t count, Handle kind) {
    std::mt19937 random(1);
    std::vector<char*> blocks(count);
    for (char*& block : blocks) block = static_cast<char*>(MemAllocP(100 + random() % 200));
    for (char*& handle : handles) handle = blocks[random() % count] + (kind == Handle::kInsideBlock ? 48 : 0);
    known.insert(blocks.begin(), blocks.end());
    if (kind != Handle::kStale) return;
    for (char* block : blocks) MemFreeF(block);
  }
  char* Next() { return handles[next++ % kHandles]; }

  std::vector<char*> handles = std::vector<char*>(kHandles);
  std::unordered_set<void*> known;
  size_t next = 0;
};

template <Handle kind>
void HandleCheck(benchmark::State& state) {
  Instance instance(0);
  Records records(state.range(0), kind);
  for (auto _ : state) benchmark::DoNotOptimize(IsLive(records.Next(), 48));
}
void HandleCheckYardstick(benchmark::State& state) {
  Instance instance(0);
  Records records(state.range(0), Handle::kRecord);
  for (auto _ : state) benchmark::DoNotOptimize(records.known.contains(records.Next()));
}
BENCHMARK(HandleCheckYardstick)->Name("HandleCheck/std::unordered_set::contains")->Apply(kLiveBlocks);
BENCHMARK(HandleCheck<Handle::kRecord>)->Name("HandleCheck/live_record")->Apply(kLiveBlocks);
BENCHMARK(HandleCheck<Handle::kInsideBlock>)->Name("HandleCheck/inside_a_block")->Apply(kLiveBlocks);
BENCHMARK(HandleCheck<Handle::kStale>)->Name("HandleCheck/stale_record")->Apply(kLiveBlocks);

// ---- Allocate and free

struct Kernel {
  static void* Get(uint32_t size) { return MemAllocP(size); }
  static void Give(void* block) { MemFreeF(block); }
};
struct Host {
  static void* Get(uint32_t size) { return std::calloc(size, 1); }
  static void Give(void* block) { std::free(block); }
};

// Sizes from 16 to 4096, small ones being the more frequent, or all the same.
std::vector<uint32_t> Sizes(uint32_t size) {
  std::mt19937 random(1);
  std::vector<uint32_t> sizes(4096, size);
  for (uint32_t& mixed : sizes) {
    if (size == 0) mixed = static_cast<uint32_t>(16 * std::exp2(random() % 1024 / 128.0));
  }
  return sizes;
}

// Each step frees one of the live blocks, anywhere among them, and allocates another.
template <class Memory, uint32_t heap_check>
void ReplaceBlocks(benchmark::State& state) {
  Instance instance(heap_check);
  std::vector<uint32_t> sizes = Sizes(state.range(1));
  std::vector<void*> live(state.range(0));
  size_t step = 0;
  for (void*& block : live) block = Memory::Get(sizes[step++ % sizes.size()]);
  std::mt19937 random(1);
  std::vector<uint32_t> order(1 << 20);
  for (uint32_t& index : order) index = random() % live.size();
  for (auto _ : state) {
    void*& block = live[order[step % order.size()]];
    Memory::Give(block);
    block = Memory::Get(sizes[step++ % sizes.size()]);
  }
  for (void* block : live) Memory::Give(block);
}
const auto kLiveAndSize = [](benchmark::internal::Benchmark* bench) {
  bench->ArgNames({"live", "size"});
  for (int size : {16, 128, 1024, 4096, 0}) bench->Args({1000, size});
  for (int size : {16, 128, 0}) bench->Args({1000000, size});
};
BENCHMARK_TEMPLATE(ReplaceBlocks, Host, 0)->Name("AllocateAndFree/calloc_and_free")->Apply(kLiveAndSize);
BENCHMARK_TEMPLATE(ReplaceBlocks, Kernel, 0)->Name("AllocateAndFree/CHKHEAP_0")->Apply(kLiveAndSize);
BENCHMARK_TEMPLATE(ReplaceBlocks, Kernel, 1)->Name("AllocateAndFree/CHKHEAP_1")->Apply(kLiveAndSize);

// Fills the memory with blocks and empties it again.
template <class Memory, uint32_t heap_check>
void FillAndEmpty(benchmark::State& state) {
  Instance instance(heap_check);
  std::vector<uint32_t> sizes = Sizes(0);
  std::vector<void*> blocks(state.range(0));
  for (auto _ : state) {
    size_t step = 0;
    for (void*& block : blocks) block = Memory::Get(sizes[step++ % sizes.size()]);
    for (void* block : blocks) Memory::Give(block);
  }
  state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK_TEMPLATE(FillAndEmpty, Host, 0)->Name("FillAndEmpty/calloc_and_free")->Apply(kLiveBlocks);
BENCHMARK_TEMPLATE(FillAndEmpty, Kernel, 0)->Name("FillAndEmpty/CHKHEAP_0")->Apply(kLiveBlocks);
BENCHMARK_TEMPLATE(FillAndEmpty, Kernel, 1)->Name("FillAndEmpty/CHKHEAP_1")->Apply(kLiveBlocks);

}  // namespace
