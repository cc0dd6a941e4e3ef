// Windows whose messages go to a function of the test.
#pragma once

#include <functional>
#include <map>
#include <memory>
#include <mutex>

#include "platform/desktop/desktop.h"
#include "tests/support/reset_all.h"

// Handles a message and returns its result, for most messages that of DefWindowProcW.
using Receiver =
    std::function<int64_t(platform::Handle window, uint32_t message, uint64_t wparam, int64_t lparam)>;

namespace window_support {

using Kept = std::shared_ptr<Receiver>;

inline std::mutex mutex;
inline std::map<platform::Handle, Kept> receivers;

// Hands a message to the window's receiver, which lives as long as one of its calls runs, whatever becomes of
// the window meanwhile.
inline int64_t Receive(platform::Handle window, uint32_t message, uint64_t wparam, int64_t lparam) {
  Kept receiver;
  {
    std::lock_guard lock(mutex);
    if (message == platform::WM_NCCREATE)
      receivers[window] = *static_cast<Kept*>(reinterpret_cast<const platform::CreateRecord*>(lparam)->data);
    receiver = receivers[window];
  }
  const int64_t answer = (*receiver)(window, message, wparam, lparam);
  if (message == platform::WM_NCDESTROY || (message == platform::WM_NCCREATE && answer == 0)) {
    std::lock_guard lock(mutex);
    receivers.erase(window);
  }
  return answer;
}

}  // namespace window_support

struct TestWindowTraits {
  uint32_t style = platform::WS_POPUP | WS_VISIBLE;
  platform::Rect place = {0, 0, 100, 100};
  platform::Handle parent = nullptr;
  uint64_t id = 0;
  const char16_t* text = u"";
  uint32_t extended_style = 0;
  const char16_t* window_class = u"TESTWINDOW";  // registered once for the process, with the next two members
  platform::Handle background = nullptr, icon = nullptr;
};

inline platform::Handle CreateTestWindow(const TestWindowTraits& traits = {},
                                         Receiver receiver = platform::DefWindowProcW) {
  platform::WindowClass data;
  data.style = platform::CS_DBLCLKS;
  data.procedure = window_support::Receive;
  data.window_extra = 16;
  data.name = traits.window_class;
  data.background = traits.background;
  data.icon = traits.icon;
  data.cursor = platform::LoadCursorW(nullptr, platform::IDC_ARROW);
  platform::RegisterClassExW(data);
  auto kept = std::make_shared<Receiver>(std::move(receiver));
  return platform::CreateWindowExW(traits.extended_style, data.name, traits.text, traits.style,
                                   traits.place.left, traits.place.top, traits.place.Width(),
                                   traits.place.Height(), traits.parent, traits.id, nullptr, &kept);
}

// Starts the platform over. What the receivers have captured is gone by then, so windows get their last
// messages without them.
inline void EndWindowTest() {
  {
    std::lock_guard lock(window_support::mutex);
    for (auto& [window, receiver] : window_support::receivers)
      receiver = std::make_shared<Receiver>(platform::DefWindowProcW);
  }
  platform::ResetAll();
}
