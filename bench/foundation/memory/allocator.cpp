// The kernel's memory, with its checks, beside the standard library's.
#include <benchmark/benchmark.h>

#include <cstdlib>
#include <random>
#include <vector>

#include "tests/support/data_instance.h"
#include "zqkrnl/mem.h"

namespace {

// Has the same shape as Host, so that one template measures both and the calls are bound at
// compile time.
struct Kernel {
  static void* Get(uint32_t size) { return MemAllocP(size); }
  static void Give(void* block) { MemFreeF(block); }
};
struct Host {
  static void* Get(uint32_t size) { return std::calloc(size, 1); }
  static void Give(void* block) { std::free(block); }
};

// Each step frees one of the live blocks, anywhere among them, and allocates another.
template <class Memory>
void AllocateAndFree(benchmark::State& state) {
  constexpr uint32_t kSize = 128;
  // Started for Host as well, so both runs happen under the same conditions.
  const DataInstance instance("CHKHEAP=1");
  // The argument must be at least 1, because the indexes below are taken modulo this size.
  std::vector<void*> live(state.range(0));
  for (void*& block : live) block = Memory::Get(kSize);
  std::mt19937 random(1);
  // About a million indexes are drawn before the timing; the mask-like modulo below starts them
  // over when they run out.
  std::vector<uint32_t> order(1 << 20);
  for (uint32_t& index : order) index = random() % live.size();
  size_t step = 0;
  for (auto _ : state) {
    // Bound by reference, so the slot is refilled at once and the final loop meets no block twice.
    void*& block = live[order[step++ % order.size()]];
    Memory::Give(block);
    block = Memory::Get(kSize);
  }
  for (void* block : live) Memory::Give(block);
}
BENCHMARK_TEMPLATE(AllocateAndFree, Host)
    ->Name("AllocateAndFree/Yardstick_Calloc")
    ->Arg(1000)
    ->Arg(1'000'000);
BENCHMARK_TEMPLATE(AllocateAndFree, Kernel)->Name("AllocateAndFree")->Arg(1000)->Arg(1'000'000);

}  // namespace
