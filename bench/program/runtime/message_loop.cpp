// A program that waits ten seconds for its user, with idle functions and a registered dialog whose edit has
// the focus. It should take no processor time.
#include <benchmark/benchmark.h>

#include <thread>

#include "tests/support/data_instance.h"
#include "tests/support/window.h"
#include "zqkrnl/prg.h"
#include "zqkrnl/prgloop.h"
#include "zqkrnl/wutwindow.h"

namespace {

using namespace platform;

constexpr uint32_t kUserIsBack = 3000;
bool user_is_back;
int idle_calls;

void WaitForTheUser(benchmark::State& state) {
  const DataInstance instance;
  const Handle window = CreateTestWindow({.place = {0, 0, 400, 300}});
  const Handle dialog = CreateTestWindow({WS_POPUP | WS_VISIBLE, {50, 50, 300, 150}, window});
  SetFocus(
      CreateWindowExW(0, u"EDIT", u"", WS_CHILD | WS_VISIBLE, 10, 10, 200, 24, dialog, 1, nullptr, nullptr));
  PrgSetGlobWndV(window);
  // Ends the wait: returns 1 for kUserIsBack and 0 for other messages. It captures nothing and
  // reports through the global flag.
  const auto hook = [](WindowHandle, _MessageS* message) -> int32_t {
    return user_is_back = message->message == kUserIsBack;
  };
  PrgMsgLoopRegisterUserF(dialog, hook, true, nullptr);
  // The count never falls below zero here, so this function counts its calls and returns 0 each
  // time. The next one returns 1 for counts below 3 and 0 from then on.
  PrgMsgLoopRegisterIdleF([](int32_t) -> int32_t { return ++idle_calls < 0; });
  PrgMsgLoopRegisterIdleF([](int32_t count) -> int32_t { return count < 3; });
  PrgMsgLoopB(0, 0);

  for (auto _ : state) {
    // The thread is joined at the end of the pass. It sleeps before it posts, so the flag below is
    // cleared long before the message comes.
    const std::jthread user([&] {
      std::this_thread::sleep_for(std::chrono::seconds(10));
      PostMessageW(dialog, kUserIsBack, 0, 0);
    });
    for (user_is_back = false; !user_is_back;) PrgMsgLoopB(1, 1);
  }
  state.counters["idle_calls"] = std::exchange(idle_calls, 0);
  DestroyWindow(window);
  PrgSetGlobWndV(nullptr);
}
// Counts the processor time of all threads, not only of this one.
BENCHMARK(WaitForTheUser)->Iterations(1)->MeasureProcessCPUTime()->Unit(benchmark::kMillisecond);

}  // namespace
