// Measures the time from a key press to the changed picture on the display, which is a virtual one (Xvfb).
#include <benchmark/benchmark.h>
#include <sys/prctl.h>
#include <unistd.h>

#include <csignal>
#include <limits>
#include <thread>

#include "platform/desktop/graphics.h"
#include "platform/host_library.h"
#include "tests/support/window.h"

namespace {

using namespace platform;
using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

void StartDisplay() {
  int ends[2], number = 0;
  if (pipe(ends) != 0) std::abort();
  const std::string descriptor = std::to_string(ends[1]);
  if (fork() == 0) {
    prctl(PR_SET_PDEATHSIG, SIGTERM);
    execlp("Xvfb", "Xvfb", "-displayfd", descriptor.c_str(), "-screen", "0", "1280x900x24", "-nolisten",
           "tcp", "-noreset", nullptr);
    _exit(1);
  }
  close(ends[1]);
  if (std::fscanf(fdopen(ends[0], "r"), "%d", &number) != 1) std::abort();
  setenv("DISPLAY", std::to_string(number).insert(0, 1, ':').c_str(), 1);
  setenv("SDL_VIDEODRIVER", "x11", 1);
  setenv("ZQ_VIEWER", "1", 1);
}

// The parts of X11 by which the benchmark presses keys and looks at the display, as a user would.
struct X11 : HostLibrary {
  struct Image {
    int width, height, offset, format;
    char* data;
  };
  X11() : HostLibrary("libX11.so.6") {}
  void* (*const XOpenDisplay)(const char*) = Find<void* (*)(const char*)>("XOpenDisplay");
  unsigned long (*const XDefaultRootWindow)(void*) = Find<unsigned long (*)(void*)>("XDefaultRootWindow");
  unsigned char (*const XKeysymToKeycode)(void*, unsigned long) =
      Find<unsigned char (*)(void*, unsigned long)>("XKeysymToKeycode");
  int (*const XFree)(void*) = Find<int (*)(void*)>("XFree");
  Image* (*const XGetImage)(void*, unsigned long, int, int, unsigned, unsigned, unsigned long, int) =
      Find<Image* (*)(void*, unsigned long, int, int, unsigned, unsigned, unsigned long, int)>("XGetImage");
};
struct XTest : HostLibrary {
  XTest() : HostLibrary("libXtst.so.6") {}
  int (*const XTestFakeKeyEvent)(void*, unsigned, int, unsigned long) =
      Find<int (*)(void*, unsigned, int, unsigned long)>("XTestFakeKeyEvent");
};

class User {
 public:
  uint32_t Look() const {  // returns the colour in the middle of the screen
    constexpr int kWholePixels = 2;
    X11::Image* image =
        x11_.XGetImage(display_, x11_.XDefaultRootWindow(display_), 640, 450, 1, 1, ~0ul, kWholePixels);
    const uint32_t pixel = *reinterpret_cast<const uint32_t*>(image->data);
    x11_.XFree(image->data);
    x11_.XFree(image);
    return pixel;
  }
  double MillisecondsToPicture() const {
    const uint32_t before = Look();
    const Clock::time_point start = Clock::now();
    const unsigned key = x11_.XKeysymToKeycode(display_, 'x');
    for (const int is_down : {1, 0}) xtest_.XTestFakeKeyEvent(display_, key, is_down, 0);
    while (Look() == before && Clock::now() - start < 2s) continue;
    return std::chrono::duration<double, std::milli>(Clock::now() - start).count();
  }

 private:
  const X11 x11_;
  const XTest xtest_;
  void* const display_ = x11_.XOpenDisplay(nullptr);
};

// The procedure of a window that turns from black to white, or back, at each key.
int64_t ColourWindow(Handle window, uint32_t message, uint64_t wparam, int64_t lparam) {
  static bool is_black = false;
  if (message == WM_CHAR) {
    is_black = !is_black;
    InvalidateRect(window, nullptr, false);
    return 0;
  }
  if (message != WM_PAINT) return DefWindowProcW(window, message, wparam, lparam);
  PaintRecord paint;
  BeginPaint(window, paint);
  FillRect(paint.context, {0, 0, 4000, 4000}, GetStockObject(is_black ? BLACK_BRUSH : WHITE_BRUSH));
  EndPaint(window, paint);
  return 0;
}

// Tells the least time of many keys, since what else the machine does can only add to it.
void KeyToPicture(benchmark::State& state) {
  StartDisplay();
  const Handle window = CreateTestWindow({.place = {0, 0, 1024, 768}}, ColourWindow);
  SetFocus(window);
  double least = std::numeric_limits<double>::max();
  std::thread person([&] {
    const User user;
    for (int key = 0; key < 60; ++key) {
      std::this_thread::sleep_for(30ms);
      least = std::min(least, user.MillisecondsToPicture());
    }
    PostMessageW(window, WM_CLOSE, 0, 0);
  });
  for (auto _ : state) {
    for (Message message; GetMessageW(message, nullptr, 0, 0) && message.message != WM_CLOSE;) {
      TranslateMessage(message);
      DispatchMessageW(message);
    }
  }
  person.join();
  state.counters["milliseconds"] = least;
  DestroyWindow(window);
}
BENCHMARK(KeyToPicture)->Iterations(1)->UseRealTime()->Unit(benchmark::kMillisecond);

}  // namespace
