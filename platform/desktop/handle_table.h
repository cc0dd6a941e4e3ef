// Handles of windows, menus, brushes and everything else that the desktop gives out.
//
// A handle is   001 | 5 bits kind | 32 bits generation | 24 bits slot
//
// The leading bits make it an address that no process can have. A slot's generation grows each time it is
// given back, and a slot that has used them all up is left alone: a handle is never given out twice.
#pragma once

#include <atomic>
#include <bit>
#include <memory>
#include <string>
#include <vector>

#include "platform/base.h"

namespace platform {

enum class HandleKind : uint8_t {
  kWindow = 1,
  kMonitor,
  kDeferredMoves,
  kMenu,
  kAccelerators,
  kCursor,
  kIcon,
  kDeviceContext,
  kDrawingObject,
  kPrinter,
};

#pragma GCC visibility push(hidden)

// The part of a handle table that needs no type. Every member but FindOwned is called under the desktop's
// lock.
class HandleSlots {
 public:
  constexpr explicit HandleSlots(HandleKind kind) : kind_(kind) {}
  HandleSlots(const HandleSlots&) = delete;

 protected:
  Handle AddObject(void* object, uint32_t thread);  // null: no room
  void* FindObject(Handle handle) const {
    const Slot* slot = FindSlot(handle);
    return slot ? slot->object.load(std::memory_order_relaxed) : nullptr;
  }
  void* RemoveObject(Handle handle);
  // Returns the first live handle from slot `index` on, which moves past it, or null at the end.
  Handle NextHandle(uint32_t& index) const;

  // This needs no lock: what a thread has added, only that thread removes.
  void* FindOwnedObject(Handle handle, uint32_t thread) const {
    const Slot* slot = FindSlot(handle);
    return slot && slot->thread.load(std::memory_order_relaxed) == thread
               ? slot->object.load(std::memory_order_relaxed)
               : nullptr;
  }

 private:
  struct Slot {
    std::atomic<uint64_t> handle;  // 0: free. Written last, so that the other members fit a handle found here
    std::atomic<void*> object;
    std::atomic<uint32_t> thread;
    uint32_t next_free;
    uint32_t generation;
  };
  // Slots never move. The first part holds 64 of them, each further one twice as many as the one before.
  static constexpr uint32_t kSlotBits = 24, kFirstPart = 64, kParts = 19, kNone = ~0u;

  static uint32_t PartOf(uint32_t index) { return std::bit_width(index / kFirstPart + 1) - 1; }
  Slot* At(uint32_t index) const {
    const uint32_t part = PartOf(index);
    Slot* slots = parts_[part].load(std::memory_order_acquire);
    return slots ? slots + (index - kFirstPart * ((1u << part) - 1)) : nullptr;
  }
  const Slot* FindSlot(Handle handle) const {
    const auto value = reinterpret_cast<uint64_t>(handle);
    if (value >> 56 != Mark()) return nullptr;
    const Slot* slot = At(value & ((1u << kSlotBits) - 1));
    return slot && slot->handle.load(std::memory_order_acquire) == value ? slot : nullptr;
  }
  uint64_t Mark() const { return 0x20 | static_cast<uint64_t>(kind_); }

  const HandleKind kind_;
  std::atomic<Slot*> parts_[kParts]{};
  uint32_t used_ = 0, first_free_ = kNone;
};

// A table for one kind of handles. It stands at namespace scope: `constinit HandleTable<Menu>
// menus{HandleKind::kMenu};`
template <class T>
class HandleTable : HandleSlots {
 public:
  using HandleSlots::HandleSlots;

  Handle Add(std::unique_ptr<T> object, uint32_t thread = 0) {
    Handle handle = AddObject(object.get(), thread);
    if (handle) object.release();
    return handle;
  }
  T* Find(Handle handle) const { return static_cast<T*>(FindObject(handle)); }
  T* FindOwned(Handle handle, uint32_t thread) const {
    return static_cast<T*>(FindOwnedObject(handle, thread));
  }
  std::unique_ptr<T> Remove(Handle handle) {
    return std::unique_ptr<T>(static_cast<T*>(RemoveObject(handle)));
  }

  // Removes what is still there, and names each object. ResetAll (test_hooks.h) calls this.
  void CloseLeftOpen(
      const char* kind, std::vector<std::string>& left_open,
      bool (*is_left)(const T&) = [](const T&) { return true; }) {
    for (uint32_t index = 0; Handle handle = NextHandle(index);) {
      if (!is_left(*Find(handle))) continue;
      Remove(handle);
      left_open.push_back(kind);
    }
  }
};

#pragma GCC visibility pop

}  // namespace platform
