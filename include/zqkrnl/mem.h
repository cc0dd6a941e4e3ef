// Tracked memory. Every block belongs to the data instance that was current when it was made, is filled with
// zeros and guarded at its end, and is freed with its instance at the latest. Its address is a multiple
// of 16.
#pragma once

#include <concepts>
#include <utility>

#include "zqkrnl/base.h"

ZQ_API void* MemAllocP(uint32_t size);     // null without memory
ZQ_API void* MemAllocNewP(uint32_t size);  // the same, recording no caller
// Frees a block. Returns kAlreadyFreed for one that was freed already, is damaged or is none of the current
// instance's; kBadParameter for null.
ZQ_API ResultCode MemFreeF(void* block);
// Returns the block itself when it is large enough, else a new one with the same contents; or null without
// memory, and then the old block stays. A null block makes a new one.
ZQ_API void* MemReallocP(void* block, uint32_t size);
// Returns 0 for a block in use, kAlreadyFreed for a freed one, kBadParameter for what is no block.
ZQ_API ResultCode MemCheckStatusF(const void* block);
ZQ_API ResultCode MemObjDeleteF(void* array);  // for arrays of characters made with new[]

// These take larger sizes. What does not fit a block is refused, never cut.
template <std::integral Size>
requires(sizeof(Size) > sizeof(uint32_t)) void* MemAllocP(Size size) {
  return std::in_range<uint32_t>(size) ? MemAllocP(static_cast<uint32_t>(size)) : nullptr;
}
template <std::integral Size>
requires(sizeof(Size) > sizeof(uint32_t)) void* MemReallocP(void* block, Size size) {
  return std::in_range<uint32_t>(size) ? MemReallocP(block, static_cast<uint32_t>(size)) : nullptr;
}

// Looks for damage in all blocks of the instance and shows the first that it finds.
ZQ_API void MemChkHeapV();

// These find blocks that are never freed: the first marks all blocks as old, and after some work the others
// tell which new ones are left.
ZQ_API void MemEmptyNewBlkListV();
ZQ_API uint32_t MemGetNewBlockCountUl();
ZQ_API void MemDispNewBlkV();  // writes them to the trace channel "Memory\New block"

struct _MemHeapInfoS {
  uint32_t blocks;      // in use
  uint32_t user_bytes;  // in them
  uint32_t gross_bytes;
  uint32_t allocation_calls;
  uint32_t free_calls;
};
ZQ_API const _MemHeapInfoS* MemGetHeapInfoP();  // of the current instance, or null

// Frees every block of the instance, unless `keep` is set, and resets its counters.
ZQ_API void MemFreeAllBlkV(uint32_t keep);

// These do nothing.
ZQ_API void MemDumpStatV();
ZQ_API void MemDumpMarkStartV();
ZQ_API void MemDumpMarkEndV();
ZQ_API void MemDumpIntervalV();

// These make and free the objects of the sibling modules.
enum : uint32_t {
  kNewHandlerCall = 0,    // without memory, call the standard library's new handler once
  kNewHandlerReport = 1,  // report an internal error
  kNewHandlerThrow = 2,   // throw std::bad_alloc
};
ZQ_API void* ZqMemNewP(uint32_t size);
ZQ_API void ZqMemDeleteV(void* object);
ZQ_API uint32_t ZqMemQueryNewHandlerV();
ZQ_API uint32_t ZqMemSetNewHandlerV(uint32_t mode);  // returns the previous mode
