// Handle tables and the desktop's lock.
#include <new>

#include "platform/desktop/windows/window.h"

namespace platform {

// ---- Handle tables

Handle HandleSlots::AddObject(void* object, uint32_t thread) {
  if (!object) return nullptr;
  uint32_t index = first_free_;
  if (index == kNone) {
    index = used_;
    if (index >> kSlotBits) return nullptr;
    // A part is allocated when its first slot is needed: index 64 opens part 1, which gets 64 << 1
    // = 128 slots. used_ has not grown yet, so a failed allocation leaves the table as it was.
    if (!At(index)) {
      const uint32_t part = PartOf(index);
      auto slots = new (std::nothrow) Slot[size_t{kFirstPart} << part]();
      if (!slots) return nullptr;
      parts_[part].store(slots, std::memory_order_release);
    }
    ++used_;
  } else {
    first_free_ = At(index)->next_free;
  }
  Slot& slot = *At(index);
  // The new generation sets this handle apart from earlier ones of the same slot, so a stale
  // handle fails the comparison in FindSlot.
  ++slot.generation;
  slot.object.store(object, std::memory_order_relaxed);
  slot.thread.store(thread, std::memory_order_relaxed);
  const uint64_t handle = Mark() << 56 | uint64_t{slot.generation} << kSlotBits | index;
  slot.handle.store(handle, std::memory_order_release);
  return reinterpret_cast<Handle>(handle);
}

void* HandleSlots::RemoveObject(Handle handle) {
  Slot* slot = const_cast<Slot*>(FindSlot(handle));
  if (!slot) return nullptr;
  slot->handle.store(0, std::memory_order_release);
  // At the last generation the next increment would wrap to 0 and bring old handles back, so the
  // slot stays off the free list.
  if (slot->generation != ~0u) {
    slot->next_free = first_free_;
    first_free_ = reinterpret_cast<uint64_t>(handle) & ((1u << kSlotBits) - 1);
  }
  return slot->object.load(std::memory_order_relaxed);
}

Handle HandleSlots::NextHandle(uint32_t& index) const {
  while (index < used_)
    if (const uint64_t handle = At(index++)->handle.load(std::memory_order_relaxed))
      return reinterpret_cast<Handle>(handle);
  return nullptr;
}

// ---- The lock

namespace {

constinit CriticalSection desktop_lock;
// Each thread counts its own holds, nested ones included, so IsHeld answers for the calling thread
// only.
[[gnu::tls_model("initial-exec")]] constinit thread_local uint32_t lock_depth = 0;

}  // namespace

DesktopLock::DesktopLock() {
  desktop_lock.Enter();
  ++lock_depth;
}

DesktopLock::~DesktopLock() {
  --lock_depth;
  desktop_lock.Leave();
}

bool DesktopLock::IsHeld() { return lock_depth > 0; }

}  // namespace platform
