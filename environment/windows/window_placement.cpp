// Where windows stand: on their monitor, in their parent, in the tree of windows, and beneath a modal one.
#include <bit>
#include <span>

#include "environment/error_places.h"
#include "environment/windows/window_state.h"
#include "foundation/errors/internal_error.h"
#include "platform/desktop/desktop.h"
#include "platform/threads.h"
#include "zqkrnl/mem.h"
#include "zqkrnl/wutwindow.h"

using namespace platform;

namespace {

constexpr uint32_t kOnlyPlace = SWP_NOZORDER | SWP_NOACTIVATE;
constexpr size_t kModalSlots = 16;

bool IsChild(Handle window) { return static_cast<uint32_t>(GetWindowLongW(window, GWL_STYLE)) & WS_CHILD; }

Rect ClientArea(Handle window) {
  Rect area;
  GetClientRect(window, area);
  return area;
}

Rect MonitorArea(Handle monitor) {
  MonitorInfo info;
  return GetMonitorInfoW(monitor, info) ? info.full : ClientArea(GetDesktopWindow());
}

// Returns where something must begin to stand in the middle of an area, which counts both its edges.
int32_t CentredStart(int32_t low, int32_t high, int32_t length) {
  return low + std::max(0, (high - low + 1 - length) / 2);
}

// Brings one direction of a rectangle, across or down, into a window that has `room` in that direction.
void BringInside(int32_t& low, int32_t& high, int32_t room, bool may_shrink) {
  if (may_shrink && high - low >= room) high = low + room - 1;
  int32_t shift = low < 0 ? -low : std::min(0, room - high);
  low += shift;
  high += shift;
}

// Disables windows, and notes them in the caller's slots.
class ModalList {
 public:
  explicit ModalList(Handle* slots) : free_(slots, kModalSlots) {}

  void Disable(Handle window) {
    if (free_.empty() || !IsWindowEnabled(window)) return;
    EnableWindow(window, false);
    free_.front() = window;
    free_ = free_.subspan(1);
  }

 private:
  std::span<Handle> free_;
};

// Returns the window and those of its sibling windows that belong to the calling thread. They are listed
// before any is disabled, since that can change their order.
std::vector<Handle> ThreadWindowsBeside(Handle window) {
  std::vector<Handle> windows;
  for (Handle next = GetWindow(window, GW_HWNDFIRST); next; next = GetWindow(next, GW_HWNDNEXT)) {
    if (GetWindowThreadProcessId(next, nullptr) == GetCurrentThreadId()) windows.push_back(next);
  }
  return windows;
}

void DisableAround(Handle modal_window, uint32_t flags, ModalList list) {
  if (flags & kDisableThreadWindows) {
    for (Handle window : ThreadWindowsBeside(MainWindow())) {
      if (window != modal_window) list.Disable(window);
    }
    return;
  }
  if (flags & kDisableMainWindow) list.Disable(MainWindow());
  if (flags & kDisableTopLevelParent) list.Disable(WutGetTopLevelWndH(modal_window));
}

}  // namespace

// ---- Placement

Rect PlaceIn(Handle parent, Handle window) {
  Rect place;
  GetWindowRect(window, place);
  MapWindowPoints(nullptr, parent, place);
  return place;
}

void WutCenterWndV(WindowHandle parent, WindowHandle window) {
  Rect area = parent ? ClientArea(parent) : MonitorArea(MonitorFromWindow(window, MONITOR_DEFAULTTONEAREST));
  if (parent && !(IsChild(window) && GetParent(window) == parent)) MapWindowPoints(parent, nullptr, area);
  Rect place = PlaceIn(nullptr, window);
  SetWindowPos(window, nullptr, CentredStart(area.left, area.right, place.Width()),
               CentredStart(area.top, area.bottom, place.Height()), 0, 0,
               kOnlyPlace | SWP_NOSIZE | SWP_NOREDRAW);
}

void WutGetMonitorRectV(const _RectS* near, _RectS* monitor) {
  if (!near || !monitor) return;
  *monitor = std::bit_cast<_RectS>(
      MonitorArea(MonitorFromRect(std::bit_cast<Rect>(*near), MONITOR_DEFAULTTONEAREST)));
}

void WutFitToMonitorV(_RectS* rectangle) {
  if (!rectangle) return;
  _RectS monitor;
  WutGetMonitorRectV(rectangle, &monitor);
  Rect place = std::bit_cast<Rect>(*rectangle);
  *rectangle = std::bit_cast<_RectS>(
      place.MovedBy(std::min(0, monitor.right - place.right), std::min(0, monitor.bottom - place.bottom)));
}

void WutRepositionWndV(void** moves, WindowHandle window, const _RectS* place) {
  Handle parent = GetParent(window);
  if (!parent || !place) return ReportMissing(Place(WutError::kNothingToReposition));
  Rect to = std::bit_cast<Rect>(*place);
  if (PlaceIn(parent, window) == to) return;
  if (moves && *moves) {
    *moves = DeferWindowPos(*moves, window, nullptr, to.left, to.top, to.Width(), to.Height(), kOnlyPlace);
  } else {
    SetWindowPos(window, nullptr, to.left, to.top, to.Width(), to.Height(), kOnlyPlace);
  }
}

bool WutEnsureRectVisibleB(WindowHandle window, _RectS* rectangle, bool may_shrink) {
  Rect client;
  if (!rectangle || !GetClientRect(window, client)) return false;
  Rect before = std::bit_cast<Rect>(*rectangle);
  BringInside(rectangle->left, rectangle->right, client.Width(), may_shrink);
  BringInside(rectangle->top, rectangle->bottom, client.Height(), may_shrink);
  return std::bit_cast<Rect>(*rectangle) != before;
}

void WutEnsureWndVisibleV(WindowHandle parent, WindowHandle window, bool may_shrink) {
  auto record = std::bit_cast<_RectS>(PlaceIn(parent, window));
  if (!WutEnsureRectVisibleB(parent, &record, may_shrink)) return;
  Rect to = std::bit_cast<Rect>(record);
  MapWindowPoints(parent, IsChild(window) ? GetParent(window) : nullptr, to);
  SetWindowPos(window, nullptr, to.left, to.top, to.Width(), to.Height(),
               kOnlyPlace | (may_shrink ? 0 : SWP_NOSIZE));
}

// ---- The tree

WindowHandle WutGetTopLevelWndH(WindowHandle window) {
  Handle ancestor = GetParent(window);
  while (ancestor && IsChild(ancestor)) ancestor = GetParent(ancestor);
  return ancestor;
}

WindowHandle WutGetFirstDescendantWndH(WindowHandle ancestor, WindowHandle window) {
  while (window && GetParent(window) != ancestor) window = GetParent(window);
  return window;
}

WindowHandle WutGetDescendantWndH(WindowHandle window, int32_t id) {
  if (Handle item = GetDlgItem(window, id)) {
    Handle inner = WutGetDescendantWndH(item, id);
    return inner ? inner : item;
  }
  for (Handle child = GetWindow(window, GW_CHILD); child; child = GetWindow(child, GW_HWNDNEXT)) {
    if (Handle found = WutGetDescendantWndH(child, id)) return found;
  }
  return nullptr;
}

void WutSetWndIconToTopLevelOneV(WindowHandle window) {
  Handle top = WutGetTopLevelWndH(window);
  if (!top) return;
  int64_t big = SendMessageW(top, WM_GETICON, ICON_BIG, 0);
  SendMessageW(window, WM_SETICON, ICON_BIG, big ? big : GetClassLongPtrW(top, GCLP_HICON));
  if (int64_t small = SendMessageW(top, WM_GETICON, ICON_SMALL, 0))
    SendMessageW(window, WM_SETICON, ICON_SMALL, small);
}

// ---- Modal windows

void* WutDisableWndForModalPh(WindowHandle modal_window, uint32_t flags) {
  auto slots =
      static_cast<Handle*>(MisIsInstInitializedB() ? MemAllocP(kModalSlots * sizeof(Handle)) : nullptr);
  if (slots) DisableAround(modal_window, flags, ModalList(slots));
  if (!IsWindowEnabled(modal_window)) EnableWindow(modal_window, true);
  return slots;
}

void WutEnableWndAfterModalV(void* windows) {
  if (!windows || !Expect(MemCheckStatusF(windows), Place(WutError::kModalListNotFreed))) return;
  for (Handle window : std::span(static_cast<Handle*>(windows), kModalSlots)) {
    if (IsWindow(window) && !IsWindowEnabled(window)) EnableWindow(window, true);
  }
  Expect(MemFreeF(windows), Place(WutError::kModalListNotFreed));
}
