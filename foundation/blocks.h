// Kernel blocks whose size is a sum or a product.
#pragma once

#include "zqkrnl/mem.h"

// A new block of zeros. Null without memory, and for a size that no block can have.
inline void* AllocateBlock(uint64_t size) {
  return size <= UINT32_MAX ? MemAllocP(static_cast<uint32_t>(size)) : nullptr;
}
template <class Entry>
Entry* AllocateArray(uint64_t count) {
  return count <= UINT32_MAX ? static_cast<Entry*>(AllocateBlock(count * sizeof(Entry))) : nullptr;
}
