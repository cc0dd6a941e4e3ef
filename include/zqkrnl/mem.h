// Tracked memory. Every block belongs to the data instance that was current when it was made, is filled with
// zeros and guarded at its end, and is freed with its instance at the latest.
#pragma once

#include "zqkrnl/base.h"

ZQ_API void* MemAllocP(uint32_t size);  // null without memory
ZQ_API ResultCode MemFreeF(void* block);
