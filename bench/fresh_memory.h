// Loading gets pages that are new to the process, as at a real start, while this lives. Else a small load
// would run in the chunks that the heap has kept from the last round, and only a large one would pay for its
// pages.
#pragma once

#include <array>

#include "platform/live_blocks.h"
#include "zqkrnl/mem.h"

// Blocks of the current data instance.
class FreshMemory {
 public:
  FreshMemory() {
    for (void*& block : kept_chunks_) block = MemAllocP(platform::heap_tables::kChunkSize * 3 / 4);
  }
  ~FreshMemory() {
    for (void* block : kept_chunks_) MemFreeF(block);
  }
  FreshMemory(const FreshMemory&) = delete;

 private:
  std::array<void*, 64> kept_chunks_;
};
