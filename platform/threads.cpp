#include "platform/threads.h"

#include <unistd.h>

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <mutex>
#include <utility>

#include "platform/handles.h"
#include "platform/test_hooks.h"

namespace platform {

constinit thread_local uint32_t current_thread_id = 0;

uint32_t AskThreadId() { return current_thread_id = static_cast<uint32_t>(gettid()); }

namespace {

std::atomic<uint32_t> wait_limit{0}, given_up_waits{0};

struct Event final : Object {
  const char* Kind() const override { return "event"; }

  bool Close() override {
    std::lock_guard guard(mutex);
    is_closed = true;
    changed.notify_all();
    return true;
  }

  // Sets the event. If somebody waits, one waiter counts as released from now on, and not from when it wakes:
  // a reset or a second set may come before that.
  void Set() {
    std::lock_guard guard(mutex);
    if (released < waiters) {
      ++released;
      changed.notify_one();
    } else {
      is_set = true;
    }
  }

  void Reset() {
    std::lock_guard guard(mutex);
    is_set = false;
  }

  bool Wait() {
    std::unique_lock guard(mutex);
    if (std::exchange(is_set, false)) return true;
    auto is_over = [this] { return released > 0 || is_closed; };
    ++waiters;
    if (uint32_t limit = wait_limit) {
      changed.wait_for(guard, std::chrono::milliseconds(limit), is_over);
    } else {
      changed.wait(guard, is_over);
    }
    --waiters;
    if (released > 0) {
      --released;
      return true;
    }
    if (is_closed) return Fail(kErrorInvalidHandle);
    ++given_up_waits;
    return false;
  }

  std::mutex mutex;
  std::condition_variable changed;
  uint32_t waiters = 0, released = 0;  // released: those of the waiters that have yet to wake
  bool is_set = false, is_closed = false;
};

}  // namespace

Handle CreateEventW() { return AddHandle(std::make_shared<Event>()); }

bool SetEvent(Handle event) {
  auto found = FindObject<Event>(event);
  if (found) found->Set();
  return found != nullptr;
}

bool ResetEvent(Handle event) {
  auto found = FindObject<Event>(event);
  if (found) found->Reset();
  return found != nullptr;
}

bool WaitForSingleObject(Handle event) {
  auto found = FindObject<Event>(event);
  return found && found->Wait();
}

void SetWaitLimit(uint32_t milliseconds) { wait_limit = milliseconds; }
uint32_t GivenUpWaits() { return given_up_waits; }

}  // namespace platform
