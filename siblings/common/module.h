// What the sibling modules have in common: a block per data instance, and handles that are never read once
// their object is gone.
#pragma once

#include <array>
#include <atomic>
#include <memory>
#include <new>
#include <string>
#include <utility>
#include <vector>

#include "platform/failure_plan.h"
#include "zqkrnl/mis.h"

namespace siblings {

// ---- Memory

// Call this before work that allocates, so that tests can plan its failure (Operation::kMalloc).
inline void AskForMemory() {
  if (platform::Planned(platform::Operation::kMalloc).fails) throw std::bad_alloc();
}

// Returns what the work returns, or kOutOfMemory when it runs out of memory.
template <class Work>
ResultCode Attempt(Work work) {
  try {
    return work();
  } catch (const std::bad_alloc&) {
    return kOutOfMemory;
  }
}

// ---- A module's block for each data instance

template <class Block>
class InstanceBlocks {
 public:
  // Makes the instance's block, unless there is one. Returns kOutOfMemory without memory.
  ResultCode Make(uint32_t instance) {
    if (instance >= blocks_.size()) return kBadParameter;
    return Attempt([&] {
      AskForMemory();
      if (!blocks_[instance]) blocks_[instance] = new Block();
      return kSuccess;
    });
  }
  // Returns null when the calling thread has no instance, or that no block.
  Block* Current() const {
    uint32_t instance = MisGetCurDataInstIdU();
    return instance < blocks_.size() ? blocks_[instance] : nullptr;
  }
  // Takes the block away from the calling thread's instance, which has none from now on, whatever the block's
  // destruction calls.
  std::unique_ptr<Block> Take() {
    uint32_t instance = MisGetCurDataInstIdU();
    return std::unique_ptr<Block>(instance < blocks_.size() ? std::exchange(blocks_[instance], nullptr)
                                                            : nullptr);
  }

 private:
  std::array<Block*, kMostInstances> blocks_{};
};

void KeepReachable(const void* block);  // for leak checkers

// Forgets the block of a dying process, so that its destruction calls nobody.
template <class Block>
void Abandon(std::unique_ptr<Block> block) {
  KeepReachable(block.release());
}

// ---- Handles

uint32_t NewHandleSerial();  // counted for the whole process, never 0

// Live objects by handle. A handle is no address: it holds a slot and a serial number, so that one which is
// stale, or comes from another table, fits nothing.
template <class Object, class Handle>
class LiveObjects {
 public:
  Handle Add(std::unique_ptr<Object> object) {
    if (first_free_ == kNone) {
      slots_.emplace_back();
      first_free_ = static_cast<uint32_t>(slots_.size() - 1);
    }
    uint32_t index = first_free_;
    Slot& slot = slots_[index];
    first_free_ = slot.next_free;
    slot = {std::move(object), NewHandleSerial(), kNone};
    count_ += 1;
    return HandleOf(index);
  }

  Object* Find(Handle handle) const {
    auto index = static_cast<uint32_t>(reinterpret_cast<uintptr_t>(handle));
    return index < slots_.size() && HandleOf(index) == handle ? slots_[index].object.get() : nullptr;
  }

  // Returns null when the handle is not live.
  std::unique_ptr<Object> Remove(Handle handle) {
    if (!Find(handle)) return nullptr;
    auto index = static_cast<uint32_t>(reinterpret_cast<uintptr_t>(handle));
    slots_[index].next_free = std::exchange(first_free_, index);
    count_ -= 1;
    return std::move(slots_[index].object);
  }

  uint32_t count() const { return count_; }
  std::vector<Handle> Handles() const {
    std::vector<Handle> handles;
    for (uint32_t index = 0; index < slots_.size(); ++index) {
      if (slots_[index].object) handles.push_back(HandleOf(index));
    }
    return handles;
  }

 private:
  static constexpr uint32_t kNone = ~0u;
  struct Slot {
    std::unique_ptr<Object> object;
    uint32_t serial = 0, next_free = kNone;
  };
  Handle HandleOf(uint32_t index) const {
    return reinterpret_cast<Handle>(uintptr_t{slots_[index].serial} << 32 | index);
  }

  std::vector<Slot> slots_;
  uint32_t first_free_ = kNone, count_ = 0;
};

// Runs an operation on the object of a handle. Returns kSuccess for a null handle, kBadHandle for one that
// has no object, kOutOfMemory without memory, else what the work returns.
template <class Object, class Work>
ResultCode Operate(Object* object, const void* handle, Work work) {
  if (!object) return handle ? kBadHandle : kSuccess;
  return Attempt([&]() -> ResultCode { return work(*object); });
}

}  // namespace siblings
