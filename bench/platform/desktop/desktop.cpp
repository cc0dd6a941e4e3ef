// Sending a message beside a call through a function pointer; a look into an empty queue; composing the
// desktop beside copying its picture.
#include <benchmark/benchmark.h>

#include "platform/desktop/driver.h"
#include "platform/desktop/windows/window.h"

namespace {

using namespace platform;

// Times sending a message, peeking into the queue and composing the desktop, with windows whose
// procedure is Answer(). MakeWindow() registers their class and opens a visible popup, which the
// benchmark destroys after its loop. Answer() returns lparam plus one for WM_USER, so a loop that
// feeds the result back in gets 1, 2, 3 and so on.
int64_t Answer(Handle window, uint32_t message, uint64_t wparam, int64_t lparam) {
  return message == WM_USER ? lparam + 1 : DefWindowProcW(window, message, wparam, lparam);
}

Handle MakeWindow() {
  WindowClass data;
  data.procedure = Answer;
  data.name = u"BENCH";
  RegisterClassExW(data);
  return CreateWindowExW(0, u"BENCH", u"", WS_POPUP | WS_VISIBLE, 0, 0, 900, 700, nullptr, 0, nullptr,
                         nullptr);
}

void SendMessage(benchmark::State& state) {
  const Handle window = MakeWindow();
  int64_t value = 0;
  // Each call needs the result of the one before, so none can be dropped or overlap another.
  for (auto _ : state) benchmark::DoNotOptimize(value = SendMessageW(window, WM_USER, 0, value));
  DestroyWindow(window);
}
BENCHMARK(SendMessage);

void SendMessage_Yardstick_FunctionPointer(benchmark::State& state) {
  WindowProcedure procedure = Answer;
  // Hides the pointer's value from the compiler, which could otherwise put the body of Answer() in
  // place of the call.
  benchmark::DoNotOptimize(procedure);
  int64_t value = 0;
  for (auto _ : state) benchmark::DoNotOptimize(value = procedure(nullptr, WM_USER, 0, value));
}
BENCHMARK(SendMessage_Yardstick_FunctionPointer);

// Reports do so once for each row.
void PeekIntoAnEmptyQueue(benchmark::State& state) {
  const Handle window = MakeWindow();
  // Messages left from making the window are handled here, before the loop looks into the queue.
  driver::Pump();
  Message message;
  for (auto _ : state) benchmark::DoNotOptimize(PeekMessageW(message, nullptr, 0, 0, PM_NOREMOVE));
  DestroyWindow(window);
}
BENCHMARK(PeekIntoAnEmptyQueue);

void ComposeAfterOneChangedControl(benchmark::State& state) {
  const Handle window = MakeWindow();
  const Handle control =
      CreateWindowExW(0, u"BENCH", u"", WS_CHILD | WS_VISIBLE, 50, 50, 200, 24, window, 1, nullptr, nullptr);
  driver::Pump();
  Picture picture;
  // The first composition fills the picture outside the timing.
  RefreshDesktop(picture);
  for (auto _ : state) {
    // Nothing is drawn between the two calls; taking and releasing the context stands for the
    // change.
    ReleaseDC(control, GetDC(control));
    benchmark::DoNotOptimize(RefreshDesktop(picture));
  }
  DestroyWindow(window);
}
BENCHMARK(ComposeAfterOneChangedControl);

void ComposeAfterOneChangedControl_Yardstick_CopyPicture(benchmark::State& state) {
  const Picture picture = driver::TakePicture();
  Picture copy = picture;
  for (auto _ : state) benchmark::DoNotOptimize(copy = picture);
}
BENCHMARK(ComposeAfterOneChangedControl_Yardstick_CopyPicture);

}  // namespace
