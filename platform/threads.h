// Threads, locks and events.
#pragma once

#include "platform/base.h"

namespace platform {

uint32_t GetCurrentThreadId();  // never 0, different for every live thread

// Recursive for its holder. Usable from the first constructor of the process on; never destroyed.
class CriticalSection {
 public:
  CriticalSection();
  CriticalSection(const CriticalSection&) = delete;
  void Enter();
  bool TryEnter();
  void Leave();

 private:
  void* lock_;
};

// Automatic reset: a set event releases one waiter and is then reset; set without a waiter it stays set.
Handle CreateEventW();
bool SetEvent(Handle event);
bool ResetEvent(Handle event);
bool WaitForSingleObject(Handle event);
// Tests may limit all waits; false from the wait, and the count tells. 0: no limit.
void SetWaitLimit(uint32_t milliseconds);

}  // namespace platform
