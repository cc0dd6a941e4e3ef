// A host's main window is the real window: it fills the screen, and the screen is as large as the user makes
// the viewer. All other windows stay whole inside it.
//
//   main window is shown -> FillScreen -> the viewer takes the wish -> ResizeScreen -> FollowScreen
//                                         the user resizes it ------^
#pragma once

#include "platform/desktop/windows/window.h"

namespace platform {

#pragma GCC visibility push(hidden)

// ---- On the thread of the windows, not under the lock

// Opens the viewer, and does nothing without one. The first main window gives the screen its size.
void FillScreen(Window& main_window, bool maximizes);
void FollowScreen(ThreadState& thread);  // called after ResizeScreen

// Returns the nearest place that a top-level window may have. It is called under the lock.
Rect AllowedPlace(const Window& top_level, const Rect& wanted);

// ---- For the viewer

inline Point Larger(Point a, Point b) { return {std::max(a.x, b.x), std::max(a.y, b.y)}; }

struct RealWindowWish {
  bool has_main_window = false;  // stays true when that has closed
  std::u16string title;          // that of the latest main window
  Handle icon = nullptr;
  Point least_size;
  bool maximizes = false;  // asked for since the last call
};
RealWindowWish TakeRealWindowWish();
void ResizeScreen(Point size);
void PressCloseButton();

#pragma GCC visibility pop

}  // namespace platform
