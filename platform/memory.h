// Memory of the host: is an address good, the host's heap, global memory.
#pragma once

#include "platform/live_blocks.h"

namespace platform {

// ---- Is this memory good? Asked at the start of nearly every exported call.

// Both return whether the memory can't be written. Blocks of the heaps (heap.h) are known, and everything
// else in the range of the heaps is bad. Then comes the calling thread's stack, then what the host says. Null
// is bad, size 0 is good for any other pointer. The contents of the memory are never changed.
bool IsBadOutsideBlocks(const void* pointer, size_t size);
inline bool IsBadWritePtr(const void* pointer, size_t size) {
  int64_t in_block = BytesInBlock(pointer);
  return in_block >= 0 ? size > static_cast<uint64_t>(in_block) : IsBadOutsideBlocks(pointer, size);
}
// Returns true unless every character up to the terminator, or the first `most`, can be read.
bool IsBadStringPtrW(const char16_t* text, size_t most);

// ---- The host's heap

// These call the host's malloc and free, and obey the failure plan.
void* PlainMalloc(size_t size);
void PlainFree(void* block);

#define ZQ_RETURN_ADDRESS() __builtin_extract_return_addr(__builtin_return_address(0))

// ---- Global memory: the address changes only in GlobalReAlloc, GlobalSize returns exactly the size asked
// for.

enum : uint32_t { GMEM_MOVEABLE = 2, GMEM_ZEROINIT = 0x40 };
Handle GlobalAlloc(uint32_t flags, size_t size);
void* GlobalLock(Handle block);
bool GlobalUnlock(Handle block);
size_t GlobalSize(Handle block);
Handle GlobalReAlloc(Handle block, size_t size, uint32_t flags);
Handle GlobalFree(Handle block);  // null when freed
// Makes the clipboard the owner of a block, which others can no longer free.
void GiveGlobalToClipboard(Handle block);
void FreeClipboardGlobal(Handle block);

}  // namespace platform
