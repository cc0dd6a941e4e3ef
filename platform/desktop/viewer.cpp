// The viewer runs on a thread of its own until the process ends. It only posts: it calls no window procedure
// and waits for no other thread, so that the picture stays alive while the program is busy. A picture is
// shown as soon as the thread that paints sleeps again, and no more often than once a frame.
#include "platform/desktop/viewer.h"

#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <mutex>

#include "platform/desktop/settings.h"
#include "platform/sanitizers.h"

#if ZQ_HAS_SDL
#define SDL_DISABLE_IMMINTRIN_H
#include <SDL2/SDL.h>
#include <semaphore.h>
#ifdef ZQ_ADDRESS_SANITIZER
#include <sanitizer/lsan_interface.h>
#endif

#include <cerrno>
#include <cmath>
#include <csignal>
#include <future>
#include <optional>
#include <sstream>
#include <thread>

#include "platform/code_page.h"
#include "platform/desktop/dialogs/modal.h"
#include "platform/desktop/drawing/drawing.h"
#include "platform/desktop/drawing/font_files.h"
#include "platform/desktop/driver.h"
#include "platform/desktop/windows/clipboard.h"
#include "platform/desktop/windows/real_window.h"
#include "platform/host_library.h"
#endif

namespace platform {
namespace {

enum class News { kNone, kUnfinished, kWhole };  // changes that the viewer has not shown yet
std::atomic<News> news{News::kNone};
std::atomic<bool> is_open{false}, is_lost{false};

bool IsSet(const char* variable) {
  const char* value = std::getenv(variable);
  return value && *value;
}

#if ZQ_HAS_SDL

struct Sdl : HostLibrary {
  Sdl() : HostLibrary("SDL2") {}
  ZQ_HOST_FUNCTION(SDL_SetHint);
  ZQ_HOST_FUNCTION(SDL_VideoInit);
  ZQ_HOST_FUNCTION(SDL_GetError);
  ZQ_HOST_FUNCTION(SDL_GetCurrentVideoDriver);
  ZQ_HOST_FUNCTION(SDL_GetDisplayUsableBounds);
  ZQ_HOST_FUNCTION(SDL_CreateWindow);
  ZQ_HOST_FUNCTION(SDL_ShowWindow);
  ZQ_HOST_FUNCTION(SDL_MaximizeWindow);
  ZQ_HOST_FUNCTION(SDL_SetWindowTitle);
  ZQ_HOST_FUNCTION(SDL_SetWindowIcon);
  ZQ_HOST_FUNCTION(SDL_CreateRGBSurfaceWithFormatFrom);
  ZQ_HOST_FUNCTION(SDL_FreeSurface);
  ZQ_HOST_FUNCTION(SDL_SetWindowResizable);
  ZQ_HOST_FUNCTION(SDL_SetWindowPosition);
  ZQ_HOST_FUNCTION(SDL_SetWindowSize);
  ZQ_HOST_FUNCTION(SDL_SetWindowMinimumSize);
  ZQ_HOST_FUNCTION(SDL_GetWindowSize);
  ZQ_HOST_FUNCTION(SDL_GetWindowPosition);
  ZQ_HOST_FUNCTION(SDL_GetWindowBordersSize);
  ZQ_HOST_FUNCTION(SDL_GetWindowFlags);
  ZQ_HOST_FUNCTION(SDL_PushEvent);
  ZQ_HOST_FUNCTION(SDL_GetWindowSurface);
  ZQ_HOST_FUNCTION(SDL_UpdateWindowSurfaceRects);
  ZQ_HOST_FUNCTION(SDL_ConvertPixels);
  ZQ_HOST_FUNCTION(SDL_CreateRenderer);
  ZQ_HOST_FUNCTION(SDL_GetRendererOutputSize);
  ZQ_HOST_FUNCTION(SDL_CreateTexture);
  ZQ_HOST_FUNCTION(SDL_DestroyTexture);
  ZQ_HOST_FUNCTION(SDL_UpdateTexture);
  ZQ_HOST_FUNCTION(SDL_RenderCopy);
  ZQ_HOST_FUNCTION(SDL_RenderPresent);
  ZQ_HOST_FUNCTION(SDL_WaitEventTimeout);
  ZQ_HOST_FUNCTION(SDL_GetKeyboardFocus);
  ZQ_HOST_FUNCTION(SDL_StartTextInput);
  ZQ_HOST_FUNCTION(SDL_SetTextInputRect);
  ZQ_HOST_FUNCTION(SDL_CreateSystemCursor);
  ZQ_HOST_FUNCTION(SDL_SetCursor);
  ZQ_HOST_FUNCTION(SDL_GetClipboardText);
  ZQ_HOST_FUNCTION(SDL_SetClipboardText);
  ZQ_HOST_FUNCTION(SDL_free);
  // Both are null before version 2.26.
  char* (*const GetSelection)() = FindNew<char* (*)()>("SDL_GetPrimarySelectionText");
  int (*const SetSelection)(const char*) = FindNew<int (*)(const char*)>("SDL_SetPrimarySelectionText");

 private:
  template <class Function>
  Function FindNew(const char* name) const {
    Dl_info library;
    if (!*this || !dladdr(reinterpret_cast<void*>(SDL_free), &library)) return nullptr;
    return reinterpret_cast<Function>(dlsym(dlopen(library.dli_fname, RTLD_NOW), name));
  }
};

const Sdl& TheSdl() {
  static const Sdl& sdl = *new Sdl;
  return sdl;
}

// Wakes the viewer on behalf of other threads. A thread that talks to a display that is gone never comes
// back, so none of the program's may do so.
sem_t wake_ups;
[[noreturn]] void ServeWakeUps() {
  for (;;) {
    while (sem_wait(&wake_ups) != 0) continue;
    SDL_Event event{.type = SDL_USEREVENT};
    TheSdl().SDL_PushEvent(&event);
  }
}
void PushEmptyEvent() { sem_post(&wake_ups); }

// ---- How large a desktop shows its letters

constexpr int32_t kLeastZoom = 100, kMostZoom = 400;

struct X11 : HostLibrary {
  X11() : HostLibrary("libX11.so.6") {}
  void* (*const XOpenDisplay)(const char*) = Find<void* (*)(const char*)>("XOpenDisplay");
  char* (*const XGetDefault)(void*, const char*,
                             const char*) = Find<char* (*)(void*, const char*, const char*)>("XGetDefault");
  int (*const XCloseDisplay)(void*) = Find<int (*)(void*)>("XCloseDisplay");
  void* (*const XSetIOErrorHandler)(int (*)(void*)) = Find<void* (*)(int (*)(void*))>("XSetIOErrorHandler");
};

// Returns how large the desktop wants letters, in percent. Under X it tells all programs in this way.
int32_t PercentOfX11() {
  const X11 x11;
  void* display = x11 ? x11.XOpenDisplay(nullptr) : nullptr;
  if (!display) return 100;
  const char* dots_per_inch = x11.XGetDefault(display, "Xft", "dpi");
  const double percent = dots_per_inch ? std::atof(dots_per_inch) / 0.96 : 100;
  x11.XCloseDisplay(display);
  return static_cast<int32_t>(std::lround(std::clamp<double>(percent, kLeastZoom, kMostZoom)));
}

// ---- Whether a desktop is dark

struct Systemd : HostLibrary {
  Systemd() : HostLibrary("libsystemd.so.0") {}
  int (*const sd_bus_open_user)(void**) = Find<int (*)(void**)>("sd_bus_open_user");
  int (*const sd_bus_set_method_call_timeout)(void*, uint64_t) =
      Find<int (*)(void*, uint64_t)>("sd_bus_set_method_call_timeout");
  int (*const sd_bus_call_method)(void*, const char*, const char*, const char*, const char*, void*, void**,
                                  const char*, ...) =
      Find<int (*)(void*, const char*, const char*, const char*, const char*, void*, void**, const char*,
                   ...)>("sd_bus_call_method");
  int (*const sd_bus_message_read)(void*, const char*,
                                   ...) = Find<int (*)(void*, const char*, ...)>("sd_bus_message_read");
  void* (*const sd_bus_message_unref)(void*) = Find<void* (*)(void*)>("sd_bus_message_unref");
  void* (*const sd_bus_flush_close_unref)(void*) = Find<void* (*)(void*)>("sd_bus_flush_close_unref");
};

// Asks the desktop whether it is dark. All desktops tell that in this place.
bool PrefersDark() {
  constexpr uint64_t kMicroseconds = 500'000;  // the user waits
  constexpr uint32_t kDark = 1;
  const Systemd systemd;
  void *bus = nullptr, *reply = nullptr;
  uint32_t scheme = 0;
  if (!systemd || systemd.sd_bus_open_user(&bus) < 0) return false;
  systemd.sd_bus_set_method_call_timeout(bus, kMicroseconds);
  if (systemd.sd_bus_call_method(bus, "org.freedesktop.portal.Desktop", "/org/freedesktop/portal/desktop",
                                 "org.freedesktop.portal.Settings", "Read", nullptr, &reply, "ss",
                                 "org.freedesktop.appearance", "color-scheme") >= 0) {
    systemd.sd_bus_message_read(reply, "v", "v", "u", &scheme);
    systemd.sd_bus_message_unref(reply);
  }
  systemd.sd_bus_flush_close_unref(bus);
  return scheme == kDark;
}

// ---- Keys

// The right Alt key is missing: on most keyboards it chooses characters.
constexpr std::pair<SDL_Keycode, uint32_t> kKeys[] = {
    {SDLK_BACKSPACE, VK_BACK},
    {SDLK_TAB, VK_TAB},
    {SDLK_RETURN, VK_RETURN},
    {SDLK_KP_ENTER, VK_RETURN},
    {SDLK_ESCAPE, VK_ESCAPE},
    {SDLK_LSHIFT, VK_SHIFT},
    {SDLK_RSHIFT, VK_SHIFT},
    {SDLK_LCTRL, VK_CONTROL},
    {SDLK_RCTRL, VK_CONTROL},
    {SDLK_LALT, VK_MENU},
    {SDLK_CAPSLOCK, VK_CAPITAL},
    {SDLK_NUMLOCKCLEAR, VK_NUMLOCK},
    {SDLK_PAGEUP, VK_PRIOR},
    {SDLK_PAGEDOWN, VK_NEXT},
    {SDLK_END, VK_END},
    {SDLK_HOME, VK_HOME},
    {SDLK_LEFT, VK_LEFT},
    {SDLK_UP, VK_UP},
    {SDLK_RIGHT, VK_RIGHT},
    {SDLK_DOWN, VK_DOWN},
    {SDLK_INSERT, VK_INSERT},
    {SDLK_DELETE, VK_DELETE},
    {SDLK_APPLICATION, VK_APPS},
    {SDLK_MENU, VK_APPS},
    {SDLK_KP_MULTIPLY, VK_MULTIPLY},
    {SDLK_KP_PLUS, VK_ADD},
    {SDLK_KP_MINUS, VK_SUBTRACT},
    {SDLK_KP_DIVIDE, VK_DIVIDE},
};

// Returns a key of the numeric keypad. `index` follows the order of the host's codes: 1 to 9, 0, the point.
uint32_t NumericKey(int32_t index, bool is_locked) {
  constexpr uint32_t kUnlocked[] = {VK_END,  VK_DOWN, VK_NEXT,  VK_LEFT,   0,        VK_RIGHT,
                                    VK_HOME, VK_UP,   VK_PRIOR, VK_INSERT, VK_DELETE};
  return !is_locked ? kUnlocked[index] : index == 10 ? VK_DECIMAL : VK_NUMPAD0 + (index + 1) % 10;
}

uint32_t KeyOf(const SDL_Keysym& pressed) {  // returns 0 for a key that the desktop doesn't know
  const SDL_Keycode code = pressed.sym;
  for (const auto& [known, key] : kKeys)
    if (known == code) return key;
  if (code == SDLK_PAUSE) return pressed.mod & KMOD_CTRL ? VK_CANCEL : 0;
  if (code >= SDLK_F1 && code <= SDLK_F12) return VK_F1 + (code - SDLK_F1);
  if (code >= SDLK_F13 && code <= SDLK_F24) return VK_F1 + 12 + (code - SDLK_F13);
  if (code >= SDLK_KP_1 && code <= SDLK_KP_PERIOD)
    return NumericKey(code - SDLK_KP_1, pressed.mod & KMOD_NUM);
  uint32_t key;
  bool shift;
  if (code > 0 && code < 128 && FindKey(static_cast<char16_t>(code), key, shift)) return key;
  // Keys go by their place where they bear another alphabet, so that Ctrl+C works there, too.
  const bool is_letter = pressed.scancode >= SDL_SCANCODE_A && pressed.scancode <= SDL_SCANCODE_Z;
  return is_letter ? 'A' + (pressed.scancode - SDL_SCANCODE_A) : 0;
}

bool GivesText(uint32_t key) {
  return key == VK_SPACE || (key >= '0' && key <= 'Z') || (key >= VK_NUMPAD0 && key <= VK_DIVIDE) ||
         key > VK_NUMLOCK;
}

// The host tells of a key first and of its text afterwards; the desktop wants both at once. So a key that
// gives text waits for the next event, and without a text it was a dead one.
class Keyboard {
 public:
  void Press(const SDL_Keysym& pressed) {
    const uint32_t key = KeyOf(pressed);
    is_shortcut_ = pressed.mod & (KMOD_CTRL | KMOD_LALT);
    waiting_ = {};
    if (GivesText(key) && !is_shortcut_) {
      waiting_ = {pressed.scancode, key};
    } else if (key) {
      Hold(pressed.scancode, key, 0);
    }
  }

  void Type(std::u16string_view text) {
    if (is_shortcut_) return;
    if (const Waiting waiting = std::exchange(waiting_, {}); waiting.key && text.size() == 1)
      return Hold(waiting.place, waiting.key, text[0]);
    for (char16_t character : text) {
      PostInput({.kind = InputEvent::kKey, .down = true, .key = VK_PACKET, .character = character});
      driver::ReleaseKey(VK_PACKET);
    }
  }

  // Releases the key that was pressed at that place, whatever it would mean by now.
  void Release(const SDL_Keysym& released) {
    if (std::exchange(waiting_, {}).key && released.sym > ' ' && released.sym < 256)
      driver::PressDeadKey(static_cast<char16_t>(released.sym));
    is_shortcut_ = false;
    if (const uint32_t key = std::exchange(held_[released.scancode], 0)) driver::ReleaseKey(key);
  }

 private:
  void Hold(SDL_Scancode place, uint32_t key, char16_t character) {
    held_[place] = key;
    PostInput({.kind = InputEvent::kKey, .down = true, .key = key, .character = character});
  }

  struct Waiting {
    SDL_Scancode place;
    uint32_t key;  // 0: no key waits
  } waiting_ = {};
  bool is_shortcut_ = false;
  uint32_t held_[SDL_NUM_SCANCODES] = {};
};

// ---- Logging off

sem_t session_ends;
std::atomic<int> end_signal = SIGTERM;

// Catches the signals that end a session (SIGTERM) and a terminal's programs (Ctrl+C, or its window closes).
// Only the first signal is caught, so that a second one ends even a program that does not answer; but a
// terminal that closes sends more than one SIGHUP. A host's own handler stays.
void WatchSessionEnd() {
  for (int signal : {SIGTERM, SIGINT, SIGHUP}) {
    struct sigaction action {};
    if (sigaction(signal, nullptr, &action) != 0 || action.sa_handler != SIG_DFL) continue;
    action.sa_handler = [](int received) {
      end_signal = received;
      sem_post(&session_ends);
    };
    action.sa_flags = static_cast<int>(SA_RESTART | (signal == SIGHUP ? 0 : SA_RESETHAND));
    sigaction(signal, &action, nullptr);
  }
}

[[noreturn]] void EndBy(int signal) {
  std::signal(signal, SIG_DFL);
  raise(signal);
  _exit(1);  // the signal is blocked
}

// Runs on a thread of its own, which can wait: the windows may ask the user.
[[noreturn]] void ServeSessionEnds() {
  for (;;) {
    WatchSessionEnd();
    while (sem_wait(&session_ends) != 0) continue;
    if (driver::LogOff()) EndBy(end_signal);
  }
}

// ---- The end of the display

sem_t viewer_rests;  // raised when the viewer's thread has ended or has lost the display

// Ends the program when its display is gone. Nobody sees a question any more: those that are open are
// answered first. A program that refuses to close has saved what it called saved.
[[noreturn]] void EndWithDisplay() {
  constexpr std::chrono::milliseconds kGlance{20};
  constexpr int kMostGlances = 500;
  std::signal(SIGPIPE, SIG_IGN);  // messages go to stderr now, whose reader may have ended, too
  for (Handle window : TopLevelWindows()) PostMessageW(window, WM_NULL, 0, 0);  // wakes the window's thread
  for (int glances = 0; IsAnyModalOpen() && glances < kMostGlances; ++glances)
    std::this_thread::sleep_for(kGlance);
  for (Handle window : TopLevelWindows()) SendMessageW(window, WM_QUERYENDSESSION, 0, 0);
  EndBy(SIGHUP);
}

// Xlib calls this when the display is gone, and ends the process if it returns.
int OnLostDisplay(void*) {
  is_lost = true;
  sem_post(&viewer_rests);
  if (is_open.exchange(false)) EndWithDisplay();
  for (;;) pause();  // another thread sees to the end
}

// ---- The window
//
// The host counts in points. Under X they are the pixels of the screen; elsewhere a point may have several.
class Viewer {
 public:
  // Opens the window. Returns why that failed, or an empty text.
  std::string Open(bool is_for_host) {
    if (!sdl_) return "SDL2 is not installed";
    // Without this, a display that fails makes SDL try Wayland, whose library complains on stderr.
    if (IsSet("DISPLAY") && !IsSet("WAYLAND_DISPLAY")) sdl_.SDL_SetHint("SDL_VIDEODRIVER", "x11");
    sdl_.SDL_SetHint("SDL_NO_SIGNAL_HANDLERS", "1");
    sdl_.SDL_SetHint("SDL_QUIT_ON_LAST_WINDOW_CLOSE", "0");
    sdl_.SDL_SetHint("SDL_VIDEO_ALLOW_SCREENSAVER", "1");
    sdl_.SDL_SetHint("SDL_VIDEO_X11_NET_WM_BYPASS_COMPOSITOR", "0");
    sdl_.SDL_SetHint("SDL_MOUSE_FOCUS_CLICKTHROUGH", "1");
    sdl_.SDL_SetHint("SDL_IME_INTERNAL_EDITING", "1");  // the input method shows what it has not finished
#ifdef ZQ_ADDRESS_SANITIZER
    const __lsan::ScopedDisabler
        unwatched;  // SDL tries libraries that lose memory when it unloads them again
#endif
    if (sdl_.SDL_VideoInit(nullptr) != 0) return sdl_.SDL_GetError();
    const std::string_view kind = sdl_.SDL_GetCurrentVideoDriver();
    if (kind != "x11" && kind != "wayland") return "there is no display";
    const bool is_x11 = kind == "x11";
    if (is_x11) {
      sdl_.SDL_SetHint("SDL_FRAMEBUFFER_ACCELERATION", "0");
      points_.percent = PercentOfX11();
      static const X11& x11 = *new X11;
      if (x11) x11.XSetIOErrorHandler(OnLostDisplay);
    }
    points_.percent = DesktopNumber(u"Screen", u"Scale", kLeastZoom, kMostZoom, points_.percent);
    FitIntoDisplay();
    const Point size = points_.Pixels(ScreenSize());
    window_ = sdl_.SDL_CreateWindow(program_invocation_short_name, SDL_WINDOWPOS_CENTERED,
                                    SDL_WINDOWPOS_CENTERED, size.x, size.y,
                                    SDL_WINDOW_ALLOW_HIGHDPI | (is_for_host ? SDL_WINDOW_HIDDEN : 0));
    if (window_ && !is_x11) renderer_ = sdl_.SDL_CreateRenderer(window_, -1, 0);
    sdl_.SDL_StartTextInput();  // SDL starts it by itself only where the host knows no keyboard on the screen
    if (window_ && FollowZoom()) return {};
    const std::string_view reason = sdl_.SDL_GetError();
    return std::string(reason.empty() ? "the display gives no picture" : reason);
  }

  void Run() {
    for (Clock::time_point next_blink; !is_over_;) {
      news = News::kNone;
      FollowMainWindow();
      GiveClipboard();
      ShowCursor();
      ShowChanges();
      PlaceInputMethod();
      const bool blinks = HasBlinkingCaret();
      TakeEvent(blinks ? MillisecondsUntil(next_blink) : -1);
      const Clock::time_point frame_end = Clock::now() + kFrame;
      while (const int left = MillisecondsUntil(news == News::kWhole ? shown_ + kFrame : frame_end))
        TakeEvent(left);
      if (Clock::now() < next_blink) continue;
      if (blinks) BlinkCarets();
      next_blink = Clock::now() + kBlink;
    }
    KeepPlace();
  }

  // Asks the viewer's thread to end. Another thread calls this.
  void End() {
    is_over_ = true;
    PushEmptyEvent();
  }

 private:
  using Clock = std::chrono::steady_clock;
  static constexpr std::chrono::milliseconds kFrame{12}, kBlink{500};

  static int MillisecondsUntil(Clock::time_point time) {
    return static_cast<int>(
        std::max<int64_t>(0, ceil<std::chrono::milliseconds>(time - Clock::now()).count()));
  }

  Point LimitedToDisplay(Point size) const {  // in units
    constexpr int32_t kRoomForTitle = 40;
    SDL_Rect display;
    if (sdl_.SDL_GetDisplayUsableBounds(0, &display) != 0 || display.h <= kRoomForTitle) return size;
    return {std::min(size.x, points_.Unit(display.w)),
            std::min(size.y, points_.Unit(display.h - kRoomForTitle))};
  }

  static Point ScreenSize() {
    const Rect screen = ScreenBounds();
    return {screen.Width(), screen.Height()};
  }

  // Makes the screen fit into the display, unless the user has chosen its size.
  void FitIntoDisplay() const {
    if (MonitorsFromSettings().empty()) ResizeScreen(LimitedToDisplay(ScreenSize()));
  }

  Point Size() const {  // in units
    Point size;
    sdl_.SDL_GetWindowSize(window_, &size.x, &size.y);
    return {points_.Unit(size.x - 1) + 1, points_.Unit(size.y - 1) + 1};
  }

  void Resize(Point size) const {
    sdl_.SDL_SetWindowSize(window_, points_.Pixels(size.x), points_.Pixels(size.y));
  }

  void FollowMainWindow() {
    RealWindowWish wish = TakeRealWindowWish();
    if (!wish.has_main_window) return;
    // The title can tell this, because the host draws titles with fonts of its own, as a rule.
    if (!HasInstalledFonts()) wish.title = u"No font is installed: apt-get install fonts-dejavu-core";
    if (wish.title != followed_.title) sdl_.SDL_SetWindowTitle(window_, Utf8(wish.title).c_str());
    if (!followed_.has_main_window) Appear();
    if (wish.maximizes) sdl_.SDL_MaximizeWindow(window_);
    if (wish.least_size != followed_.least_size) KeepRoomFor(wish.least_size);
    if (!followed_.has_main_window || wish.icon != followed_.icon) ShowIcon(FindIcon(wish.icon));
    followed_ = std::move(wish);
    ResizeScreen(Size());
  }

  // Shows the window with the size and place that the user gave it the last time, else as large as the
  // program wants it.
  void Appear() {
    sdl_.SDL_SetWindowResizable(window_, SDL_TRUE);
    kept_place_ = DesktopNumbers(u"Windows", Utf16(program_invocation_short_name));
    if (kept_place_.size() != 5 || kept_place_[2] <= 0 || kept_place_[3] <= 0) kept_place_.clear();
    const bool is_known = !kept_place_.empty();
    Resize(LimitedToDisplay(is_known ? Point{kept_place_[2], kept_place_[3]} : ScreenSize()));
    const bool is_in_view = is_known && IsOnDisplay({kept_place_[0], kept_place_[1]});
    sdl_.SDL_SetWindowPosition(window_, is_in_view ? kept_place_[0] : SDL_WINDOWPOS_CENTERED,
                               is_in_view ? kept_place_[1] : SDL_WINDOWPOS_CENTERED);
    sdl_.SDL_ShowWindow(window_);
    if (is_known && kept_place_[4]) sdl_.SDL_MaximizeWindow(window_);
  }

  bool IsOnDisplay(Point point) const {
    SDL_Rect display;
    for (int i = 0; sdl_.SDL_GetDisplayUsableBounds(i, &display) == 0; ++i)
      if (AreaAt(display.x, display.y, display.w, display.h).Contains(point)) return true;
    return false;
  }

  void KeepPlace() {
    if (!followed_.has_main_window) return;
    const int32_t is_maximized = (sdl_.SDL_GetWindowFlags(window_) & SDL_WINDOW_MAXIMIZED) != 0;
    std::vector<int> place = kept_place_;  // stays the same while the window is maximised
    if (!is_maximized || place.empty()) {
      const Point size = former_size_.value_or(Size());
      place = {0, 0, size.x, size.y, 0};
      sdl_.SDL_GetWindowPosition(window_, &place[0], &place[1]);
      // A window that is yet to appear is placed with its title and borders.
      int top = 0, left = 0, bottom = 0, right = 0;
      if (sdl_.SDL_GetWindowBordersSize(window_, &top, &left, &bottom, &right) == 0) {
        place[0] -= left;
        place[1] -= top;
      }
    }
    place[4] = is_maximized;
    if (std::exchange(kept_place_, place) == place) return;
    std::ostringstream text;
    for (int number : place) text << number << ' ';
    ChangeDesktopSetting(u"Windows", Utf16(program_invocation_short_name).c_str(), text.str());
  }

  // Lets the window grow for a large dialog, and gives it its former size when that has gone.
  void KeepRoomFor(Point least) {
    const Point now = Size(), room = LimitedToDisplay(least), grown = Larger(now, room);
    if (former_size_ && now != grown_size_) former_size_.reset();  // the user has chosen another size
    // Makes a smaller window grow.
    sdl_.SDL_SetWindowMinimumSize(window_, points_.Pixels(room.x), points_.Pixels(room.y));
    if (grown != now) {
      if (!former_size_) former_size_ = now;
      grown_size_ = grown;
    } else if (former_size_ && Larger(*former_size_, room) == *former_size_) {
      Resize(*std::exchange(former_size_, std::nullopt));
    }
  }

  void ShowIcon(const Picture* icon) const {
    Picture copy = icon ? *icon : DrawProgramIcon();
    SDL_Surface* surface = sdl_.SDL_CreateRGBSurfaceWithFormatFrom(
        copy.pixels.data(), copy.width, copy.height, 32, 4 * copy.width, SDL_PIXELFORMAT_ARGB8888);
    if (surface) sdl_.SDL_SetWindowIcon(window_, surface);
    sdl_.SDL_FreeSurface(surface);
  }

  void TakeEvent(int limit) {
    SDL_Event event;
    if (sdl_.SDL_WaitEventTimeout(&event, limit)) Take(event);
  }

  void Take(const SDL_Event& event) {
    switch (event.type) {
      case SDL_KEYDOWN:
        if (const SDL_Keysym& key = event.key.keysym;
            key.sym == SDLK_INSERT || (key.mod & KMOD_CTRL && KeyOf(key) == 'V'))
          TakeClipboard();
        return keyboard_.Press(event.key.keysym);
      case SDL_KEYUP:
        // The host has kept the Tab of Alt+Tab. Another key is pressed in its place, or Alt would count as
        // pressed alone.
        if (KeyOf(event.key.keysym) == VK_MENU && !sdl_.SDL_GetKeyboardFocus()) driver::PressKey(VK_SHIFT);
        return keyboard_.Release(event.key.keysym);
      case SDL_TEXTINPUT:
        return keyboard_.Type(Utf16(event.text.text));
      case SDL_MOUSEMOTION:
        return MoveMouse({event.motion.x, event.motion.y});
      case SDL_MOUSEBUTTONDOWN:
      case SDL_MOUSEBUTTONUP:
        return TakeButton(event.button);
      case SDL_MOUSEWHEEL:
        if (event.wheel.y) driver::TurnWheel(std::clamp(event.wheel.y, -100, 100));
        if (event.wheel.x)  // a sideways turn counts as one with Shift
          PostInput({.kind = InputEvent::kWheel,
                     .key = VK_SHIFT,
                     .turn = -120 * std::clamp(event.wheel.x, -100, 100)});
        return;
      case SDL_CLIPBOARDUPDATE:
        return TakeClipboard();
      case SDL_QUIT:  // Wayland is gone
        OnLostDisplay(nullptr);
        return;
      case SDL_WINDOWEVENT:
        return TakeWindowEvent(event.window.event);
    }
  }

  void MoveMouse(Point point) const {
    const Rect screen = ScreenBounds();
    const Point place = points_.Unit(point);
    driver::MoveMouse(nullptr, {screen.left + place.x, screen.top + place.y});
  }

  void TakeButton(const SDL_MouseButtonEvent& event) {
    constexpr uint32_t kButtons[] = {VK_LBUTTON, VK_MBUTTON, VK_RBUTTON};
    if (event.button < SDL_BUTTON_LEFT || event.button > SDL_BUTTON_RIGHT) return;
    const uint32_t button = kButtons[event.button - SDL_BUTTON_LEFT];
    MoveMouse({event.x, event.y});
    if (button == VK_MBUTTON && event.state == SDL_PRESSED) TakeSelection();
    event.state == SDL_PRESSED ? driver::HoldButton(button) : driver::ReleaseButton(button);
  }

  void TakeWindowEvent(uint8_t what) {
    if (what == SDL_WINDOWEVENT_CLOSE) PressCloseButton();
    if (what == SDL_WINDOWEVENT_EXPOSED || what == SDL_WINDOWEVENT_SIZE_CHANGED)
      ScreenChanged(ScreenBounds());
    if (what != SDL_WINDOWEVENT_FOCUS_GAINED && what != SDL_WINDOWEVENT_FOCUS_LOST) return;
    const bool is_active = what == SDL_WINDOWEVENT_FOCUS_GAINED;
    is_active ? TakeClipboard() : KeepPlace();
    if (is_active) FollowDesktopColors();
    for (Handle window : TopLevelWindows()) PostMessageW(window, WM_ACTIVATEAPP, is_active, 0);
  }

  void GiveClipboard() const {
    if (const std::optional<std::string> text = TakeTextForHost()) sdl_.SDL_SetClipboardText(text->c_str());
    if (const std::optional<std::string> text = TakeSelectionForHost(); text && sdl_.SetSelection)
      sdl_.SetSelection(text->c_str());
  }

  void TakeSelection() const {
    GiveClipboard();
    char* text = sdl_.GetSelection ? sdl_.GetSelection() : nullptr;
    if (text) OfferHostSelection(text);
    sdl_.SDL_free(text);
  }

  // Takes over what the host's clipboard holds. Not every host tells of a change, so this is also called when
  // the user comes back or pastes by key.
  void TakeClipboard() const {
    GiveClipboard();
    char* text = sdl_.SDL_GetClipboardText();
    if (text && *text) OfferHostText(text);
    sdl_.SDL_free(text);
  }

  void ShowCursor() {
    constexpr SDL_SystemCursor kShapes[] = {SDL_SYSTEM_CURSOR_ARROW, SDL_SYSTEM_CURSOR_IBEAM,
                                            SDL_SYSTEM_CURSOR_WAIT, SDL_SYSTEM_CURSOR_SIZENS};
    const size_t shape = CursorIndex(std::max(driver::CursorShape(), IDC_ARROW));
    if (std::exchange(shape_, shape) == shape) return;
    if (!cursors_[shape]) cursors_[shape] = sdl_.SDL_CreateSystemCursor(kShapes[shape]);
    sdl_.SDL_SetCursor(cursors_[shape]);
  }

  // Tells the input method where the caret is: its window of candidates opens below what is being typed.
  void PlaceInputMethod() {
    const Rect screen = ScreenBounds();
    const Rect caret = points_.Pixels(ShownCaret().MovedBy(-screen.left, -screen.top));
    if (caret.IsEmpty() || std::exchange(caret_, caret) == caret) return;
    const SDL_Rect place{caret.left, caret.top, caret.Width(), caret.Height()};
    sdl_.SDL_SetTextInputRect(&place);
  }

  Point PixelSize() const {
    Point size;
    if (renderer_) {
      sdl_.SDL_GetRendererOutputSize(renderer_, &size.x, &size.y);
    } else if (const SDL_Surface* surface = sdl_.SDL_GetWindowSurface(window_)) {
      size = {surface->w, surface->h};
    }
    return size;
  }

  // Takes over the zoom of the screen, since the window may have come to another one. Returns false when the
  // window has no pixels.
  bool FollowZoom() const {
    Point points;
    sdl_.SDL_GetWindowSize(window_, &points.x, &points.y);
    const Point pixels = PixelSize();
    if (points.x <= 0 || pixels.x <= 0) return false;
    SetScreenZoom({points_.percent * pixels.x / points.x});
    return true;
  }

  void ShowChanges() {
    if (!FollowZoom()) return;
    const Point pixels = PixelSize();
    Region changes = RefreshDesktop(picture_);
    changes.Limit(Rect{0, 0, std::min(pixels.x, picture_.width), std::min(pixels.y, picture_.height)});
    if (changes.IsEmpty()) return;
    std::vector<SDL_Rect> parts;
    for (const Rect& part : changes.Parts())
      parts.push_back({part.left, part.top, part.Width(), part.Height()});
    renderer_ ? Render(parts) : Copy(parts);
    shown_ = Clock::now();
  }

  const uint32_t* PixelsOf(const SDL_Rect& part) const {
    return &picture_.pixels[size_t(part.y) * picture_.width + part.x];
  }

  void Copy(const std::vector<SDL_Rect>& parts) const {
    const SDL_Surface* surface = sdl_.SDL_GetWindowSurface(window_);
    for (const SDL_Rect& part : parts) {
      uint8_t* target = static_cast<uint8_t*>(surface->pixels) + ptrdiff_t{part.y} * surface->pitch +
                        part.x * surface->format->BytesPerPixel;
      sdl_.SDL_ConvertPixels(part.w, part.h, SDL_PIXELFORMAT_RGB888, PixelsOf(part), 4 * picture_.width,
                             surface->format->format, target, surface->pitch);
    }
    sdl_.SDL_UpdateWindowSurfaceRects(window_, parts.data(), static_cast<int>(parts.size()));
  }

  void Render(const std::vector<SDL_Rect>& parts) {
    const Point size{picture_.width, picture_.height};
    if (std::exchange(texture_size_, size) != size) {
      if (texture_) sdl_.SDL_DestroyTexture(texture_);
      texture_ = sdl_.SDL_CreateTexture(renderer_, SDL_PIXELFORMAT_RGB888, SDL_TEXTUREACCESS_STREAMING,
                                        size.x, size.y);
    }
    for (const SDL_Rect& part : parts)
      sdl_.SDL_UpdateTexture(texture_, &part, PixelsOf(part), 4 * picture_.width);
    const SDL_Rect place{0, 0, size.x, size.y};
    sdl_.SDL_RenderCopy(renderer_, texture_, nullptr, &place);
    sdl_.SDL_RenderPresent(renderer_);
  }

  const Sdl& sdl_ = TheSdl();
  std::atomic<bool> is_over_{false};
  Clock::time_point shown_;
  Zoom points_;                       // points for each unit
  std::vector<int> kept_place_;       // x, y, width, height, maximised; or empty
  std::optional<Point> former_size_;  // the size before the window grew for a dialog
  Point grown_size_;
  Rect caret_;
  RealWindowWish followed_;
  SDL_Window* window_ = nullptr;
  SDL_Renderer* renderer_ = nullptr;  // null where SDL gives the window a surface to draw on
  SDL_Texture* texture_ = nullptr;
  Point texture_size_;
  Picture picture_;
  Keyboard keyboard_;
  SDL_Cursor* cursors_[std::size(kCursorShapes)] = {};
  size_t shape_ = 0;
};

// The thread of the viewer. It ends before the process unloads the host's libraries, which it would else go
// on calling.
class ViewerThread {
 public:
  explicit ViewerThread(bool is_for_host) {
    std::promise<std::string> opened;
    std::future<std::string> failure = opened.get_future();
    thread_ = std::thread([this, opened = std::move(opened), is_for_host]() mutable {
      const std::string reason = viewer_.Open(is_for_host);
      opened.set_value(reason);
      if (reason.empty()) viewer_.Run();
      sem_post(&viewer_rests);
    });
    failure_ = failure.get();
    is_open = failure_.empty();
  }
  ViewerThread(const ViewerThread&) = delete;
  ~ViewerThread() {
    if (is_open.exchange(false)) viewer_.End();
    while (sem_wait(&viewer_rests) != 0) continue;
    is_lost ? thread_.detach() : thread_.join();
  }
  const std::string& failure() const { return failure_; }

 private:
  Viewer viewer_;
  std::string failure_;
  std::thread thread_;
};

std::string StartViewer(bool is_for_host) {
  for (sem_t* semaphore : {&wake_ups, &session_ends, &viewer_rests}) sem_init(semaphore, 0, 0);
  static const ViewerThread viewer(is_for_host);
  if (!is_open) return viewer.failure();
  std::thread(ServeWakeUps).detach();
  std::thread(ServeSessionEnds).detach();
  return {};
}

#else

std::string StartViewer(bool) { return "the library was built without SDL2"; }
void PushEmptyEvent() {}
bool PrefersDark() { return false; }

#endif

enum class Wish { kNo, kYes, kNone };

Wish UsersWish() {
  if (IsSet("ZQ_VIEWER")) return std::string_view(std::getenv("ZQ_VIEWER")) == "1" ? Wish::kYes : Wish::kNo;
  return static_cast<Wish>(DesktopNumber(u"Screen", u"Viewer", 0, 1, static_cast<int>(Wish::kNone)));
}

bool MayOpenForHost() { return (IsSet("DISPLAY") || IsSet("WAYLAND_DISPLAY")) && UsersWish() != Wish::kNo; }

void TryOnce(bool is_for_host) {
  static std::once_flag once;
  std::call_once(once, [=] {
    const std::string failure = StartViewer(is_for_host);
    if (!failure.empty()) std::fprintf(stderr, "zqkrnl: running without a window: %s\n", failure.c_str());
  });
}

}  // namespace

bool HasViewer() {
  static const bool is_asked_for = UsersWish() == Wish::kYes;
  if (is_asked_for) TryOnce(false);
  return is_open;
}

bool OpenViewerForHost() {
  if (!HasViewer() && MayOpenForHost()) TryOnce(true);
  return is_open;
}

bool IsDesktopDark() {
  const int chosen = DesktopNumber(u"Screen", u"Dark", 0, 1, -1);
  return chosen < 0 ? MayOpenForHost() && PrefersDark() : chosen == 1;
}

bool IsViewerOpen() { return is_open; }
bool IsViewerLost() { return is_lost; }

void WakeViewer() {
  if (is_open && news.exchange(News::kUnfinished) == News::kNone) PushEmptyEvent();
}

void FinishPicture() {
  News unfinished = News::kUnfinished;
  if (is_open && news.compare_exchange_strong(unfinished, News::kWhole)) PushEmptyEvent();
}

}  // namespace platform
