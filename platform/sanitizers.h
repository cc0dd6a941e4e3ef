// Which sanitizer the build has, whichever compiler makes it, and the marks that tell it of memory that
// nobody may touch. Without the address sanitizer the marks do nothing.
#pragma once

#include <cstddef>

#if defined(__has_feature)
#define ZQ_HAS_FEATURE(name) __has_feature(name)
#else
#define ZQ_HAS_FEATURE(name) 0
#endif

#if defined(__SANITIZE_THREAD__) || ZQ_HAS_FEATURE(thread_sanitizer)
#define ZQ_THREAD_SANITIZER 1
#endif

#if defined(__SANITIZE_ADDRESS__) || ZQ_HAS_FEATURE(address_sanitizer)
#define ZQ_ADDRESS_SANITIZER 1
#include <sanitizer/asan_interface.h>
#else
#define ASAN_POISON_MEMORY_REGION(address, size) static_cast<void>(0)
#define ASAN_UNPOISON_MEMORY_REGION(address, size) static_cast<void>(0)
#define __asan_region_is_poisoned(address, size) static_cast<void*>(nullptr)
#endif

namespace platform {

// The bytes to leave after each buffer of a block that holds several, so that the sanitizer sees an overrun
// into the next. It watches memory in steps of 8 bytes, so a gap has room for two of them.
#ifdef ZQ_ADDRESS_SANITIZER
inline constexpr size_t kBufferGap = 16;
#else
inline constexpr size_t kBufferGap = 0;
#endif

// Closes the gap that begins at the end of a buffer, and returns where the next buffer begins. The heaps open
// it again when they hand the memory out anew.
template <class Unit>
Unit* CloseBufferGap(Unit* end_of_buffer) {
  ASAN_POISON_MEMORY_REGION(end_of_buffer, kBufferGap);
  return end_of_buffer + kBufferGap / sizeof(Unit);
}

}  // namespace platform
