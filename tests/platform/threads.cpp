#include "platform/threads.h"

#include <gtest/gtest.h>

#include <atomic>
#include <fstream>
#include <set>
#include <thread>
#include <vector>

#include "platform/handles.h"
#include "platform/test_hooks.h"
#include "tests/support/reset_all.h"

namespace platform {
namespace {

TEST(Threads, EveryLiveThreadHasItsOwnNumber) {
  std::vector<uint32_t> numbers(8);
  std::atomic<int> asked{0};
  std::vector<std::thread> threads;
  for (uint32_t& number : numbers) {
    threads.emplace_back([&] {
      number = GetCurrentThreadId();
      ++asked;
      while (asked < 8) std::this_thread::yield();
      EXPECT_EQ(GetCurrentThreadId(), number);
    });
  }
  for (std::thread& thread : threads) thread.join();
  std::set<uint32_t> different(numbers.begin(), numbers.end());
  different.insert(GetCurrentThreadId());
  EXPECT_EQ(different.size(), 9u);
  EXPECT_FALSE(different.contains(0));
}

TEST(CriticalSections, AreRecursiveForTheirHolderOnly) {
  static constinit CriticalSection section;  // usable before any constructor has run
  auto other_thread_enters = [&] {
    bool entered = false;
    std::thread([&] {
      entered = section.TryEnter();
      if (entered) section.Leave();
    }).join();
    return entered;
  };
  section.Enter();
  EXPECT_TRUE(section.TryEnter());
  section.Leave();
  EXPECT_FALSE(other_thread_enters());
  section.Leave();
  EXPECT_TRUE(other_thread_enters());
}

TEST(Events, ASetEventReleasesOneWaiterAndIsThenReset) {
  Handle event = CreateEventW();
  SetWaitLimit(50);
  EXPECT_FALSE(WaitForSingleObject(event));  // not set at first
  EXPECT_TRUE(SetEvent(event));
  EXPECT_TRUE(SetEvent(event));
  EXPECT_TRUE(WaitForSingleObject(event));  // the event has stayed set although nobody was waiting
  EXPECT_FALSE(WaitForSingleObject(event));
  EXPECT_TRUE(SetEvent(event) && ResetEvent(event));
  EXPECT_FALSE(WaitForSingleObject(event));
  EXPECT_EQ(GivenUpWaits(), 3u);
  SetWaitLimit(0);

  std::atomic<int> released{0};
  std::vector<std::thread> waiters;
  for (int i = 0; i < 3; ++i) waiters.emplace_back([&] { released += WaitForSingleObject(event); });
  for (int expected = 1; expected <= 3; ++expected) {
    SetEvent(event);
    while (released < expected) std::this_thread::yield();
    EXPECT_EQ(released, expected);
  }
  for (std::thread& waiter : waiters) waiter.join();
  CloseHandle(event);
}

bool IsAsleep(uint32_t thread) {
  std::string state;
  std::getline(std::ifstream("/proc/self/task/" + std::to_string(thread) + "/stat"), state);
  return state.find(") S ") != state.npos;
}

TEST(Events, AWaiterIsReleasedWhateverFollowsTheSet) {
  Handle event = CreateEventW();
  SetWaitLimit(20000);
  std::atomic<uint32_t> numbers[2] = {};
  std::vector<std::thread> waiters;
  for (auto& number : numbers) {
    waiters.emplace_back([&] {
      number = GetCurrentThreadId();
      EXPECT_TRUE(WaitForSingleObject(event));
    });
    // The thread must be seen asleep several times in a row, since it may also sleep for a moment on its way
    // to the wait.
    for (int seen = 0; seen < 10; seen = IsAsleep(number) ? seen + 1 : 0)
      std::this_thread::sleep_for(std::chrono::milliseconds(2));
  }
  SetEvent(event);
  SetEvent(event);
  ResetEvent(event);
  CloseHandle(event);
  for (std::thread& waiter : waiters) waiter.join();
  SetWaitLimit(0);
}

TEST(Events, ClosingEndsTheWaitAndMakesTheHandleStale) {
  Handle event = CreateEventW();
  std::thread waiter([&] { EXPECT_FALSE(WaitForSingleObject(event)); });
  std::this_thread::sleep_for(std::chrono::milliseconds(20));
  EXPECT_TRUE(CloseHandle(event));
  waiter.join();
  EXPECT_FALSE(CloseHandle(event) || SetEvent(event) || ResetEvent(event) || WaitForSingleObject(event));
  EXPECT_EQ(GetLastError(), kErrorInvalidHandle);
}

TEST(Events, LeftOpenAreReported) {
  CreateEventW();
  EXPECT_EQ(ResetAll(), std::vector<std::string>{"event"});
  EXPECT_EQ(ResetAll(), std::vector<std::string>{});
}

}  // namespace
}  // namespace platform
