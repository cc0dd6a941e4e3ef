// The host's heap, really used up. For the statement of an EXPECT_EXIT, which has a process of its own.
#pragma once

#include <gtest/gtest.h>
#include <sys/resource.h>

#include <cstdlib>

#include "platform/sanitizers.h"

#if defined(ZQ_ADDRESS_SANITIZER) || defined(ZQ_THREAD_SANITIZER)
#define SKIP_UNDER_SANITIZERS() GTEST_SKIP() << "the sanitizers need memory themselves"
#else
#define SKIP_UNDER_SANITIZERS() static_cast<void>(0)
#endif

// What the heap has already can still be handed out.
inline void StopHeapGrowth() {
  const rlimit none{1, 1};
  setrlimit(RLIMIT_DATA, &none);
}

inline void UseUpHeap() {
  StopHeapGrowth();
  for (size_t size = 1024; size > 0; size -= 8)
    while (void* volatile block = malloc(size)) (void)block;
}
