#include "platform/memory.h"

#include <pthread.h>
#include <sys/mman.h>

#include <algorithm>
#include <cinttypes>
#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "platform/failure_plan.h"
#include "platform/handles.h"

namespace platform {

// ---- Is this memory good?

namespace {

constexpr uintptr_t kPageSize = 4096;

enum class Access { kRead, kWrite };

uintptr_t Address(const void* pointer) { return reinterpret_cast<uintptr_t>(pointer); }

struct Stack {
  uintptr_t lowest = 0, top = 0;
};

Stack ThreadStack() {
  thread_local Stack stack = [] {
    pthread_attr_t attributes;
    if (pthread_getattr_np(pthread_self(), &attributes) != 0) return Stack{};
    void* lowest = nullptr;
    size_t size = 0;
    pthread_attr_getstack(&attributes, &lowest, &size);
    pthread_attr_destroy(&attributes);
    return Stack{Address(lowest), Address(lowest) + size};
  }();
  return stack;
}

// Returns the number of bytes from an address to the end of the calling thread's stack, or 0 for an address
// outside the part in use. That part is not known while the thread runs on another stack, as coroutines and
// the crash filter do.
size_t BytesOnStack(const void* pointer) {
  Stack stack = ThreadStack();
  uintptr_t frame = Address(__builtin_frame_address(0)), address = Address(pointer);
  return stack.lowest <= frame && frame <= address && address < stack.top ? stack.top - address : 0;
}

// Returns whether the host's list of mappings, as it is at this moment, allows the access in the whole range.
bool IsMapped(uintptr_t start, uintptr_t end, Access access) {
  std::FILE* list = std::fopen("/proc/self/maps", "re");
  if (!list) return false;
  char line[512];
  bool at_line_start = true;
  while (start < end && std::fgets(line, sizeof line, list)) {
    bool is_whole = std::strchr(line, '\n') != nullptr;
    uintptr_t from = 0, to = 0;
    char rights[5] = "";
    if (at_line_start && std::sscanf(line, "%" SCNxPTR "-%" SCNxPTR " %4s", &from, &to, rights) == 3 &&
        to > start) {
      if (from > start || rights[0] != 'r' || (access == Access::kWrite && rights[1] != 'w')) break;
      start = to;
    }
    at_line_start = is_whole;
  }
  std::fclose(list);
  return start >= end;
}

// Asks the host to make the pages of a small range present for the access, which it does exactly when the
// access would succeed. That is a hundred times faster than reading the list.
bool IsAccessible(uintptr_t start, size_t size, Access access) {
  uintptr_t end = start + size;
  if (end < start) return false;
#if defined(MADV_POPULATE_READ) && defined(MADV_POPULATE_WRITE)
  uintptr_t page = start / kPageSize * kPageSize;
  if (size <= 16 * kPageSize &&
      madvise(reinterpret_cast<void*>(page), end - page,
              access == Access::kWrite ? MADV_POPULATE_WRITE : MADV_POPULATE_READ) == 0)
    return true;
#endif
  return IsMapped(start, end, access);
}

}  // namespace

bool IsBadOutsideBlocks(const void* pointer, size_t size) {
  if (!pointer) return true;
  if (size == 0) return false;
  if (IsHeapAddress(pointer)) return true;
  if (size <= BytesOnStack(pointer)) return false;
  return !IsAccessible(Address(pointer), size, Access::kWrite);
}

bool IsBadStringPtrW(const char16_t* text, size_t most) {
  if (!text) return true;
  most = std::min<size_t>(most, 1 << 30);
  if (Address(text) + most * sizeof *text < Address(text)) return true;
  const char16_t* end = text + most;
  // Characters in the piece of memory that is known to be readable are looked at without further questions.
  for (const char16_t* piece = text; piece < end;) {
    size_t readable = 0;
    int64_t in_block = BytesInBlock(piece);
    if (in_block >= 0)
      readable = in_block;
    else if (IsHeapAddress(piece))
      return true;
    else if (size_t on_stack = BytesOnStack(piece))
      readable = on_stack;
    else if (IsAccessible(Address(piece), sizeof *piece, Access::kRead))
      readable = std::max(kPageSize - Address(piece) % kPageSize, sizeof *piece);
    size_t count = std::min<size_t>(readable / sizeof *piece, end - piece);
    if (count == 0) return true;
    if (std::char_traits<char16_t>::find(piece, count, u'\0')) return false;
    piece += count;
  }
  return false;
}

// ---- The host's heap

void* PlainMalloc(size_t size) { return Planned(Operation::kMalloc).fails ? nullptr : std::malloc(size); }

void PlainFree(void* block) { std::free(block); }

// ---- Global memory

namespace {

struct GlobalBlock final : Object {
  ~GlobalBlock() override { std::free(data); }
  bool IsClosable() const override { return false; }
  const char* Kind() const override { return on_clipboard ? "clipboard memory" : "global memory"; }

  void* data = nullptr;
  size_t size = 0;
  std::atomic<uint32_t> locks{0};
  std::atomic<bool> on_clipboard{false};
};

// Returns the size to allocate: an empty block needs an address, too, and so at least one byte.
size_t RoomFor(size_t size) { return std::max<size_t>(size, 1); }

}  // namespace

Handle GlobalAlloc(uint32_t, size_t size) {
  Verdict plan = Planned(Operation::kGlobalMemory);
  auto block = std::make_shared<GlobalBlock>();
  if (!plan.fails) block->data = std::calloc(RoomFor(size), 1);
  if (!block->data) return Fail(kErrorNotEnoughMemory, nullptr);
  block->size = size;
  return AddHandle(std::move(block));
}

void* GlobalLock(Handle handle) {
  auto block = FindObject<GlobalBlock>(handle);
  if (!block) return nullptr;
  if (Verdict plan = Planned(Operation::kLockGlobal); plan.fails) return Fail(plan.error, nullptr);
  ++block->locks;
  return block->data;
}

bool GlobalUnlock(Handle handle) {
  auto block = FindObject<GlobalBlock>(handle);
  if (!block) return false;
  uint32_t locks = block->locks;
  while (locks > 0 && !block->locks.compare_exchange_weak(locks, locks - 1)) {
  }
  return locks > 1;
}

size_t GlobalSize(Handle handle) {
  auto block = FindObject<GlobalBlock>(handle);
  return block ? block->size : 0;
}

Handle GlobalReAlloc(Handle handle, size_t size, uint32_t) {
  auto block = FindObject<GlobalBlock>(handle);
  if (!block) return nullptr;
  void* data = Planned(Operation::kGlobalMemory).fails ? nullptr : std::realloc(block->data, RoomFor(size));
  if (!data) return Fail(kErrorNotEnoughMemory, nullptr);
  if (size > block->size) std::memset(static_cast<char*>(data) + block->size, 0, size - block->size);
  block->data = data;
  block->size = size;
  return handle;
}

Handle GlobalFree(Handle handle) {
  auto block = FindObject<GlobalBlock>(handle);
  if (!block) return handle;
  if (block->on_clipboard) return Fail(kErrorInvalidHandle, handle);
  RemoveHandle(handle);
  return nullptr;
}

void GiveGlobalToClipboard(Handle handle) {
  if (auto block = FindObject<GlobalBlock>(handle)) block->on_clipboard = true;
}

void FreeClipboardGlobal(Handle handle) {
  if (FindObject<GlobalBlock>(handle)) RemoveHandle(handle);
}

}  // namespace platform
