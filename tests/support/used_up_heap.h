// Really uses up the host's heap. Call the functions only within an EXPECT_EXIT, which has a process of its
// own.
#pragma once

#include <gtest/gtest.h>
#include <sys/resource.h>

#include <algorithm>
#include <cstdlib>
#include <fstream>
#include <new>
#include <string>
#include <utility>

#include "platform/sanitizers.h"

#if defined(ZQ_ADDRESS_SANITIZER) || defined(ZQ_THREAD_SANITIZER)
#define SKIP_UNDER_SANITIZERS() GTEST_SKIP() << "the sanitizers need memory themselves"
#else
#define SKIP_UNDER_SANITIZERS() static_cast<void>(0)
#endif

// Lets the heap get no more memory from the system. What it has already can still be handed out.
inline void StopHeapGrowth() {
  const rlimit none{1, 1};
  setrlimit(RLIMIT_DATA, &none);
}

inline void UseUpHeap() {
  StopHeapGrowth();
  for (size_t size = 1024; size > 0; size -= 8)
    while (void* volatile block = malloc(size)) (void)block;
}

// Uses up the heap until the end of the scope. Only memory that the program itself frees can be allocated
// again.
class UsedUpHeap {
 public:
  UsedUpHeap() {
    std::ifstream status("/proc/self/status");
    std::string word;
    while (status >> word && word != "VmData:") {
    }
    rlim_t kilobytes = 0;
    status >> kilobytes;
    SetLimit(kilobytes << 10);
    for (size_t size = 1 << 20; size >= sizeof(Block); size /= 2)
      while (void* memory = malloc(size)) all_ = new (memory) Block{all_};
  }
  ~UsedUpHeap() {
    SetLimit(RLIM_INFINITY);
    while (all_) free(std::exchange(all_, all_->next));
  }
  UsedUpHeap(const UsedUpHeap&) = delete;

 private:
  struct Block {
    Block* next;
  };
  static void SetLimit(rlim_t limit) {
    rlimit both{};
    getrlimit(RLIMIT_DATA, &both);
    both.rlim_cur = std::min(limit, both.rlim_max);
    setrlimit(RLIMIT_DATA, &both);
  }
  Block* all_ = nullptr;
};
