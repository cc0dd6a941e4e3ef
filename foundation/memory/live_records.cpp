#include "foundation/memory/live_records.h"

#include <mutex>
#include <new>

#include "platform/heap.h"
#include "zqkrnl/mis.h"

namespace {

// This heap's number is the first one after those of the data instances.
constinit platform::BlockHeap records(kMostInstances);
constinit std::mutex records_lock;

}  // namespace

void* NewRecordMemory(size_t size) {
  std::lock_guard guard(records_lock);
  void* memory = records.Get(size);
  if (!memory) throw std::bad_alloc();
  return memory;
}

void DeleteRecordMemory(void* memory) noexcept {
  std::lock_guard guard(records_lock);
  platform::FoundBlock found = platform::FindBlock(memory);
  if (found.state == platform::BlockState::kInUse && found.heap == records.number())
    records.Give(memory, found);
}
