// The frame around a client area: border, caption with its buttons, menu bar, scroll bars.
#pragma once

#include "platform/desktop/windows/scroll_bar.h"
#include "platform/desktop/windows/window.h"

namespace platform {

#pragma GCC visibility push(hidden)

// The parts of a frame, in window coordinates. Those that the window does not have are empty.
struct Frame {
  Rect whole, client, caption, close, maximize, minimize, icon, menu, horizontal, vertical;
};
Frame FrameOf(const Window& window);  // under the lock

Handle IconOf(const Window& window);  // null: it has none

// Draws a frame, as WM_NCPAINT does by default. `limit`: a region in screen coordinates, or 1 for all.
void DrawFrame(Handle window, Handle limit);

#pragma GCC visibility pop

}  // namespace platform
