// On some hosts the first touch of a page costs as much as hundreds of allocations, which would make whatever
// takes new memory look slow. So both allocators have touched theirs before anything is measured, and keep
// it.
#include <malloc.h>

#include <climits>
#include <cstdlib>
#include <cstring>

#include "platform/heap.h"

namespace {

constexpr size_t kHost = size_t{512} << 20, kKernel = size_t{64} << 20;  // as much as a BlockHeap keeps

const bool is_touched = [] {
  mallopt(M_MMAP_MAX, 0);
  mallopt(M_TRIM_THRESHOLD, INT_MAX);
  void* memory = std::malloc(kHost);
  std::memset(memory, 1, kHost);
  std::free(memory);

  static constinit platform::BlockHeap heap(0);
  constexpr size_t kBlock = 60'000;
  for (size_t taken = 0; taken + kBlock < kKernel; taken += kBlock) std::memset(heap.Get(kBlock), 1, kBlock);
  heap.GiveAll();
  return true;
}();

}  // namespace
