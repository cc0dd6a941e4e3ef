// The message loop of a modal window that is no dialog.
#pragma once

#include "platform/desktop/desktop.h"

namespace editors {

// Dispatches messages until the test holds or the window is gone. A message to quit ends it, too, and is
// posted again. The accelerators, which may be null, serve the window and its children.
template <class Test>
void DispatchUntil(Test is_over, platform::Handle window, platform::Handle accelerators = nullptr) {
  using namespace platform;
  while (!is_over() && IsWindow(window)) {
    Message message = {};
    if (!GetMessageW(message, nullptr, 0, 0)) return PostQuitMessage(static_cast<int32_t>(message.wparam));
    const bool is_inside = message.window == window || GetParent(message.window) == window;
    if (accelerators && is_inside && TranslateAcceleratorW(window, accelerators, message)) continue;
    TranslateMessage(message);
    DispatchMessageW(message);
  }
}

}  // namespace editors
