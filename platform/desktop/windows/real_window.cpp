// The main window that fills the screen, and the other windows when the screen changes its size.
#include "platform/desktop/windows/real_window.h"

#include "platform/desktop/driver.h"
#include "platform/desktop/viewer.h"
#include "platform/desktop/windows/frame.h"

namespace platform {
namespace {

constexpr Point kLeastSize{160, 80};

RealWindowWish& TheWish() {  // under the lock
  static auto& wish = *new RealWindowWish;
  return wish;
}

const Window* FindFillingWindow() {
  const Window* window = DesktopWindow().first_child;
  while (window && !(window->fills_screen && window->style & WS_VISIBLE)) window = window->next;
  return window;
}

void Move(Handle window, const Rect& place) {
  MoveWindow(window, place.left, place.top, place.Width(), place.Height(), true);
}

}  // namespace

void FillScreen(Window& main_window, bool maximizes) {
  if (!OpenViewerForHost()) return;
  {
    DesktopLock lock;
    RealWindowWish& wish = TheWish();
    if (!std::exchange(wish.has_main_window, true))
      ResizeScreen(Larger({main_window.place.Width(), main_window.place.Height()}, kLeastSize));
    wish.maximizes |= maximizes;
    main_window.fills_screen = true;
    main_window.title = main_window.text;
  }
  WakeViewer();
  FollowScreen(CurrentThread());  // now, or it would also move a dialog that opens on the new screen
  UpdateFrame(main_window.handle);
}

Rect AllowedPlace(const Window& top_level, const Rect& wanted) {
  if (!TheWish().has_main_window) return wanted;
  const Rect screen = ScreenBounds();
  if (top_level.fills_screen || top_level.style & WS_MAXIMIZE) return screen;
  return wanted.AtOrigin().MovedBy(std::max(0, std::min(wanted.left, screen.right - wanted.Width())),
                                   std::max(0, std::min(wanted.top, screen.bottom - wanted.Height())));
}

void ResizeScreen(Point size) {
  DesktopLock lock;
  const Rect former = ScreenBounds(), screen{0, 0, size.x, size.y};
  if (screen == former) return;
  driver::SetMonitors({{screen, screen, true}});
  for (const Window* window = DesktopWindow().first_child; window; window = window->next) {
    if (!window->thread->former_screen) window->thread->former_screen = former;
    window->thread->doorbell.Ring();
  }
}

// Moves the thread's windows after the screen has got a new size: what was in the middle stays there.
void FollowScreen(ThreadState& thread) {
  Point shift;
  {
    DesktopLock lock;
    if (!thread.former_screen) return;
    const Rect former = *std::exchange(thread.former_screen, std::nullopt), screen = ScreenBounds();
    shift = {screen.right / 2 - former.right / 2, screen.bottom / 2 - former.bottom / 2};
  }
  for (Handle window : TopLevelWindows()) {
    Rect place;
    if (FindOwnWindow(window) && GetWindowRect(window, place)) Move(window, place.MovedBy(shift.x, shift.y));
  }
}

RealWindowWish TakeRealWindowWish() {
  DesktopLock lock;
  RealWindowWish& wish = TheWish();
  if (const Window* main_window = FindFillingWindow()) {
    wish.title = main_window->title;
    wish.icon = IconOf(*main_window);
  }
  wish.least_size = Larger(kLeastSize, OverlayExtent());
  for (const Window* window = DesktopWindow().first_child; window; window = window->next)
    if ((window->style & (WS_VISIBLE | WS_MAXIMIZE)) == WS_VISIBLE && !window->fills_screen)
      wish.least_size = Larger(wish.least_size, {window->place.Width(), window->place.Height()});
  RealWindowWish taken = wish;
  wish.maximizes = false;
  return taken;
}

// Asks the main window to close or, while a modal window keeps it disabled, that one.
void PressCloseButton() {
  // This stands for the F4 of Alt+F4, which the host has kept. Without it Alt would count as pressed alone.
  driver::PressKey(VK_SHIFT);
  DesktopLock lock;
  if (const Window* main_window = FindFillingWindow(); main_window && IsUsable(*main_window)) {
    PostMessageW(main_window->handle, WM_CLOSE, 0, 0);
    return;
  }
  const Window* window = DesktopWindow().first_child;
  while (window && !(window->thread->active == window->handle && IsUsable(*window))) window = window->next;
  if (window) PostMessageW(window->handle, WM_SYSCOMMAND, SC_CLOSE, 0);
}

}  // namespace platform
