// Threads, locks and events.
#pragma once

#include <pthread.h>

#include "platform/base.h"

namespace platform {

// The calling thread's number. Nearly every call of the kernel asks for it, so each thread keeps it in a word
// that one load reads. The price is that all thread-local data of the library must stay small, or hosts could
// no longer load it while they run.
#pragma GCC visibility push(hidden)
extern constinit thread_local uint32_t current_thread_id __attribute__((tls_model("initial-exec")));
uint32_t AskThreadId();
#pragma GCC visibility pop

// Returns the host's number of the calling thread: never 0, different for every live thread.
inline uint32_t GetCurrentThreadId() { return current_thread_id ? current_thread_id : AskThreadId(); }

// A lock that its holder may enter again. It needs neither constructor nor destructor at run time, so a
// global one serves the first constructor and the last destructor of the process.
class CriticalSection {
 public:
  constexpr CriticalSection() = default;
  CriticalSection(const CriticalSection&) = delete;
  void Enter() { pthread_mutex_lock(&lock_); }
  bool TryEnter() { return pthread_mutex_trylock(&lock_) == 0; }
  void Leave() { pthread_mutex_unlock(&lock_); }

 private:
  pthread_mutex_t lock_ = PTHREAD_RECURSIVE_MUTEX_INITIALIZER_NP;
};

// Makes an event that resets itself: when it is set, it releases one waiter and is reset; without a waiter it
// stays set.
Handle CreateEventW();
bool SetEvent(Handle event);
bool ResetEvent(Handle event);
// Waits without limit. Returns false when the event is closed, also while it is waited for.
bool WaitForSingleObject(Handle event);

}  // namespace platform
