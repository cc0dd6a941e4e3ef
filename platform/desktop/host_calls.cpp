// The calls of zqkrnl/desktop.h that take a record by pointer. The others are the desktop's own functions.
#include <bit>

#include "platform/desktop/controls.h"
#include "platform/desktop/driver.h"
#include "platform/desktop/windows/window.h"
#include "zqkrnl/desktop.h"

// The desktop's own rectangles and points have member functions, too; the layouts are the same.
static_assert(sizeof(_DrawItemS) == sizeof(platform::DrawItem) &&
              offsetof(_DrawItemS, rectangle) == offsetof(platform::DrawItem, rectangle) &&
              offsetof(_DrawItemS, data) == offsetof(platform::DrawItem, data));

namespace {

bool ReadRect(bool (*read)(platform::Handle, platform::Rect&), WindowHandle window, _RectS* rectangle) {
  platform::Rect found;
  if (!rectangle || !read(window, found)) return false;
  *rectangle = std::bit_cast<_RectS>(found);
  return true;
}

}  // namespace

bool RegisterClassExW(const _WindowClassS* window_class) {
  return window_class && platform::RegisterHostClass(*window_class);
}

bool GetClientRect(WindowHandle window, _RectS* rectangle) {
  return ReadRect(platform::GetClientRect, window, rectangle);
}

bool GetWindowRect(WindowHandle window, _RectS* rectangle) {
  return ReadRect(platform::GetWindowRect, window, rectangle);
}

bool SaveWindowPicture(WindowHandle window, const char* path) {
  if (!path || (window && !platform::IsWindow(window))) return false;
  for (WindowHandle top_level : platform::TopLevelWindows()) platform::UpdateWindow(top_level);
  return platform::driver::SavePicture(path, window);
}

bool TranslateMessage(const _MessageS* message) {
  return message && platform::TranslateMessage(std::bit_cast<platform::Message>(*message));
}

int64_t DispatchMessageW(const _MessageS* message) {
  return message ? platform::DispatchMessageW(std::bit_cast<platform::Message>(*message)) : 0;
}
