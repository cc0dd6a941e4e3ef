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
#include <csignal>
#include <future>
#include <optional>
#include <thread>

#include "platform/code_page.h"
#include "platform/desktop/driver.h"
#include "platform/desktop/windows/clipboard.h"
#include "platform/desktop/windows/real_window.h"
#include "platform/host_library.h"
#endif

namespace platform {
namespace {

enum class News { kNone, kUnfinished, kWhole };  // that the viewer has not shown
std::atomic<News> news{News::kNone};
std::atomic<bool> is_open{false};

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
  ZQ_HOST_FUNCTION(SDL_SetWindowResizable);
  ZQ_HOST_FUNCTION(SDL_SetWindowPosition);
  ZQ_HOST_FUNCTION(SDL_SetWindowSize);
  ZQ_HOST_FUNCTION(SDL_SetWindowMinimumSize);
  ZQ_HOST_FUNCTION(SDL_GetWindowSize);
  ZQ_HOST_FUNCTION(SDL_PushEvent);
  ZQ_HOST_FUNCTION(SDL_GetWindowSurface);
  ZQ_HOST_FUNCTION(SDL_UpdateWindowSurfaceRects);
  ZQ_HOST_FUNCTION(SDL_ConvertPixels);
  ZQ_HOST_FUNCTION(SDL_WaitEventTimeout);
  ZQ_HOST_FUNCTION(SDL_GetKeyboardFocus);
  ZQ_HOST_FUNCTION(SDL_CreateSystemCursor);
  ZQ_HOST_FUNCTION(SDL_SetCursor);
  ZQ_HOST_FUNCTION(SDL_GetClipboardText);
  ZQ_HOST_FUNCTION(SDL_SetClipboardText);
  ZQ_HOST_FUNCTION(SDL_free);
};

const Sdl& TheSdl() {
  static const Sdl& sdl = *new Sdl;
  return sdl;
}

void PushEmptyEvent() {
  SDL_Event event{.type = SDL_USEREVENT};
  TheSdl().SDL_PushEvent(&event);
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

// The numeric keys in the order of their codes: 1 to 9, 0, the point.
uint32_t NumericKey(int32_t index, bool is_locked) {
  constexpr uint32_t kUnlocked[] = {VK_END,  VK_DOWN, VK_NEXT,  VK_LEFT,   0,        VK_RIGHT,
                                    VK_HOME, VK_UP,   VK_PRIOR, VK_INSERT, VK_DELETE};
  return !is_locked ? kUnlocked[index] : index == 10 ? VK_DECIMAL : VK_NUMPAD0 + (index + 1) % 10;
}

uint32_t KeyOf(const SDL_Keysym& pressed) {  // 0: the desktop has none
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
  // Ctrl+C also where the keys bear another alphabet.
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

  // As the key that was pressed, whatever it would mean by now.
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
    uint32_t key;  // 0: none waits
  } waiting_ = {};
  bool is_shortcut_ = false;
  uint32_t held_[SDL_NUM_SCANCODES] = {};
};

// ---- Logging off

sem_t session_ends;

// The session ends with SIGTERM. Only the first is caught, so that a second one ends even a program that does
// not answer. A host's own handler stays.
void WatchSessionEnd() {
  struct sigaction action {};
  if (sigaction(SIGTERM, nullptr, &action) != 0 || action.sa_handler != SIG_DFL) return;
  action.sa_handler = [](int) { sem_post(&session_ends); };
  action.sa_flags = static_cast<int>(SA_RESETHAND | SA_RESTART);
  sigaction(SIGTERM, &action, nullptr);
}

// On a thread that can wait: the windows may ask the user.
[[noreturn]] void ServeSessionEnds() {
  for (;;) {
    WatchSessionEnd();
    while (sem_wait(&session_ends) != 0) continue;
    if (driver::LogOff()) raise(SIGTERM);
  }
}

// ---- The window

class Viewer {
 public:
  // Answers why it cannot be opened, or nothing.
  std::string Open(bool is_for_host) {
    if (!sdl_) return "SDL2 is not installed";
    // Else a display that fails makes SDL try Wayland, whose library complains on stderr.
    if (IsSet("DISPLAY") && !IsSet("WAYLAND_DISPLAY")) sdl_.SDL_SetHint("SDL_VIDEODRIVER", "x11");
    sdl_.SDL_SetHint("SDL_NO_SIGNAL_HANDLERS", "1");
    sdl_.SDL_SetHint("SDL_FRAMEBUFFER_ACCELERATION", "0");
    sdl_.SDL_SetHint("SDL_VIDEO_ALLOW_SCREENSAVER", "1");
    sdl_.SDL_SetHint("SDL_VIDEO_X11_NET_WM_BYPASS_COMPOSITOR", "0");
    sdl_.SDL_SetHint("SDL_MOUSE_FOCUS_CLICKTHROUGH", "1");
#ifdef ZQ_ADDRESS_SANITIZER
    const __lsan::ScopedDisabler
        unwatched;  // SDL tries libraries that lose memory when it unloads them again
#endif
    if (sdl_.SDL_VideoInit(nullptr) != 0) return sdl_.SDL_GetError();
    const std::string_view kind = sdl_.SDL_GetCurrentVideoDriver();
    if (kind != "x11" && kind != "wayland") return "there is no display";
    FitIntoDisplay();
    const Rect screen = ScreenBounds();
    window_ =
        sdl_.SDL_CreateWindow(program_invocation_short_name, SDL_WINDOWPOS_CENTERED, SDL_WINDOWPOS_CENTERED,
                              screen.Width(), screen.Height(), is_for_host ? SDL_WINDOW_HIDDEN : 0);
    return window_ && sdl_.SDL_GetWindowSurface(window_) ? "" : sdl_.SDL_GetError();
  }

  void Run() {
    for (Clock::time_point next_blink; !is_over_;) {
      news = News::kNone;
      FollowMainWindow();
      GiveClipboard();
      ShowCursor();
      ShowChanges();
      const bool blinks = HasBlinkingCaret();
      TakeEvent(blinks ? MillisecondsUntil(next_blink) : -1);
      const Clock::time_point frame_end = Clock::now() + kFrame;
      while (const int left = MillisecondsUntil(news == News::kWhole ? shown_ + kFrame : frame_end))
        TakeEvent(left);
      if (Clock::now() < next_blink) continue;
      if (blinks) BlinkCarets();
      next_blink = Clock::now() + kBlink;
    }
  }

  // From another thread.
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

  Point LimitedToDisplay(Point size) const {
    constexpr int32_t kRoomForTitle = 40;
    SDL_Rect display;
    if (sdl_.SDL_GetDisplayUsableBounds(0, &display) != 0 || display.h <= kRoomForTitle) return size;
    return {std::min(size.x, display.w), std::min(size.y, display.h - kRoomForTitle)};
  }

  static Point ScreenSize() {
    const Rect screen = ScreenBounds();
    return {screen.Width(), screen.Height()};
  }

  // Unless the user has chosen a size.
  void FitIntoDisplay() const {
    if (MonitorsFromSettings().empty()) ResizeScreen(LimitedToDisplay(ScreenSize()));
  }

  void FollowMainWindow() {
    RealWindowWish wish = TakeRealWindowWish();
    if (!wish.has_main_window) return;
    if (wish.title != followed_.title) sdl_.SDL_SetWindowTitle(window_, Utf8(wish.title).c_str());
    if (!followed_.has_main_window) {
      const Point size = LimitedToDisplay(ScreenSize());
      sdl_.SDL_SetWindowResizable(window_, SDL_TRUE);
      sdl_.SDL_SetWindowSize(window_, size.x, size.y);
      sdl_.SDL_SetWindowPosition(window_, SDL_WINDOWPOS_CENTERED, SDL_WINDOWPOS_CENTERED);
      sdl_.SDL_ShowWindow(window_);
    }
    if (wish.maximizes) sdl_.SDL_MaximizeWindow(window_);
    if (wish.least_size != followed_.least_size) {
      const Point least = LimitedToDisplay(wish.least_size);
      sdl_.SDL_SetWindowMinimumSize(window_, least.x, least.y);  // grows it, too
    }
    followed_ = std::move(wish);
    Point size;
    sdl_.SDL_GetWindowSize(window_, &size.x, &size.y);
    ResizeScreen(size);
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
        // The host kept the Tab of Alt+Tab. A key in its place, or Alt would count as pressed alone.
        if (KeyOf(event.key.keysym) == VK_MENU && !sdl_.SDL_GetKeyboardFocus()) driver::PressKey(VK_SHIFT);
        return keyboard_.Release(event.key.keysym);
      case SDL_TEXTINPUT:
        return keyboard_.Type(Utf16(event.text.text));
      case SDL_MOUSEMOTION:
        return MoveMouse(event.motion.x, event.motion.y);
      case SDL_MOUSEBUTTONDOWN:
      case SDL_MOUSEBUTTONUP:
        return TakeButton(event.button);
      case SDL_MOUSEWHEEL:
        if (event.wheel.y) driver::TurnWheel(std::clamp(event.wheel.y, -100, 100));
        return;
      case SDL_CLIPBOARDUPDATE:
        return TakeClipboard();
      case SDL_WINDOWEVENT:
        return TakeWindowEvent(event.window.event);
    }
  }

  static void MoveMouse(int32_t x, int32_t y) {
    const Rect screen = ScreenBounds();
    driver::MoveMouse(nullptr, {screen.left + x, screen.top + y});
  }

  void TakeButton(const SDL_MouseButtonEvent& event) {
    constexpr uint32_t kButtons[] = {VK_LBUTTON, VK_MBUTTON, VK_RBUTTON};
    if (event.button < SDL_BUTTON_LEFT || event.button > SDL_BUTTON_RIGHT) return;
    const uint32_t button = kButtons[event.button - SDL_BUTTON_LEFT];
    MoveMouse(event.x, event.y);
    event.state == SDL_PRESSED ? driver::HoldButton(button) : driver::ReleaseButton(button);
  }

  void TakeWindowEvent(uint8_t what) {
    if (what == SDL_WINDOWEVENT_CLOSE) PressCloseButton();
    if (what == SDL_WINDOWEVENT_EXPOSED || what == SDL_WINDOWEVENT_SIZE_CHANGED)
      ScreenChanged(ScreenBounds());
    if (what != SDL_WINDOWEVENT_FOCUS_GAINED && what != SDL_WINDOWEVENT_FOCUS_LOST) return;
    const bool is_active = what == SDL_WINDOWEVENT_FOCUS_GAINED;
    if (is_active) TakeClipboard();
    for (Handle window : TopLevelWindows()) PostMessageW(window, WM_ACTIVATEAPP, is_active, 0);
  }

  void GiveClipboard() const {
    if (const std::optional<std::string> text = TakeTextForHost()) sdl_.SDL_SetClipboardText(text->c_str());
  }

  // Not every host tells of a change, so it is also asked when the user comes back or pastes by key.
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

  void ShowChanges() {
    Region changes = RefreshDesktop(picture_);
    const SDL_Surface* surface = changes.IsEmpty() ? nullptr : sdl_.SDL_GetWindowSurface(window_);
    if (!surface) return;
    changes.Limit(Rect{0, 0, std::min(surface->w, picture_.width), std::min(surface->h, picture_.height)});
    std::vector<SDL_Rect> parts;
    for (const Rect& part : changes.Parts()) {
      parts.push_back({part.left, part.top, part.Width(), part.Height()});
      uint8_t* target = static_cast<uint8_t*>(surface->pixels) + ptrdiff_t{part.top} * surface->pitch +
                        part.left * surface->format->BytesPerPixel;
      sdl_.SDL_ConvertPixels(part.Width(), part.Height(), SDL_PIXELFORMAT_RGB888,
                             &picture_.pixels[size_t(part.top) * picture_.width + part.left],
                             4 * picture_.width, surface->format->format, target, surface->pitch);
    }
    sdl_.SDL_UpdateWindowSurfaceRects(window_, parts.data(), static_cast<int>(parts.size()));
    shown_ = Clock::now();
  }

  const Sdl& sdl_ = TheSdl();
  std::atomic<bool> is_over_{false};
  Clock::time_point shown_;
  RealWindowWish followed_;
  SDL_Window* window_ = nullptr;
  Picture picture_;
  Keyboard keyboard_;
  SDL_Cursor* cursors_[std::size(kCursorShapes)] = {};
  size_t shape_ = 0;
};

// Ends before the process takes the host's libraries down, which it would else talk to meanwhile.
class ViewerThread {
 public:
  explicit ViewerThread(bool is_for_host) {
    std::promise<std::string> opened;
    std::future<std::string> failure = opened.get_future();
    thread_ = std::thread([this, opened = std::move(opened), is_for_host]() mutable {
      const std::string reason = viewer_.Open(is_for_host);
      opened.set_value(reason);
      if (reason.empty()) viewer_.Run();
    });
    failure_ = failure.get();
    is_open = failure_.empty();
  }
  ViewerThread(const ViewerThread&) = delete;
  ~ViewerThread() {
    if (is_open.exchange(false)) viewer_.End();
    // The host's libraries end the process on this thread when they lose the display.
    thread_.get_id() == std::this_thread::get_id() ? thread_.detach() : thread_.join();
  }
  const std::string& failure() const { return failure_; }

 private:
  Viewer viewer_;
  std::string failure_;
  std::thread thread_;
};

std::string StartViewer(bool is_for_host) {
  static const ViewerThread viewer(is_for_host);
  if (!is_open) return viewer.failure();
  sem_init(&session_ends, 0, 0);
  std::thread(ServeSessionEnds).detach();
  return {};
}

#else

std::string StartViewer(bool) { return "the library was built without SDL2"; }
void PushEmptyEvent() {}

#endif

enum class Wish { kNo, kYes, kNone };

Wish UsersWish() {
  if (IsSet("ZQ_VIEWER")) return std::string_view(std::getenv("ZQ_VIEWER")) == "1" ? Wish::kYes : Wish::kNo;
  return static_cast<Wish>(DesktopNumber(u"Screen", u"Viewer", 0, 1, static_cast<int>(Wish::kNone)));
}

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
  if (!HasViewer() && (IsSet("DISPLAY") || IsSet("WAYLAND_DISPLAY")) && UsersWish() != Wish::kNo)
    TryOnce(true);
  return is_open;
}

bool IsViewerOpen() { return is_open; }

void WakeViewer() {
  if (is_open && news.exchange(News::kUnfinished) == News::kNone) PushEmptyEvent();
}

void FinishPicture() {
  News unfinished = News::kUnfinished;
  if (is_open && news.compare_exchange_strong(unfinished, News::kWhole)) PushEmptyEvent();
}

}  // namespace platform
