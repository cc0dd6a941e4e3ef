// Where windows are: metrics and monitors, frames, moving and sizing, showing, enabling.
//
// What changes a window runs on the window's thread, whoever asks for it: its messages are then sent in
// order, and focus and capture are at hand.
#include <map>

#include "platform/desktop/drawing/drawing.h"
#include "platform/desktop/driver.h"
#include "platform/desktop/settings.h"
#include "platform/desktop/test_hooks.h"
#include "platform/desktop/windows/real_window.h"
#include "platform/desktop/windows/window.h"
#include "platform/failure_plan.h"

namespace platform {

// ---- Metrics

namespace {

// Entries in `metrics` win over anything GetSystemMetrics would work out itself; an index that is
// absent there is derived from the primary monitor or answered with 0.
struct Settings {
  std::map<int32_t, int32_t> metrics = {
      {SM_CXVSCROLL, 17}, {SM_CYHSCROLL, 17}, {SM_CYCAPTION, 19}, {SM_CXBORDER, 1}, {SM_CYBORDER, 1},
      {SM_CXICON, 32},    {SM_CYICON, 32},    {SM_CXEDGE, 2},     {SM_CYEDGE, 2},
  };
  uint32_t base_units = MakeLong(8, 16);
  std::vector<Handle> monitors;  // the primary one first
};

// The table owns the monitor data, while Settings::monitors holds only the handles and their
// order. ReplaceMonitors changes both together, under the desktop lock once the settings are in
// use.
constinit HandleTable<MonitorInfo> monitors{HandleKind::kMonitor};

// Old handles leave the table first, so a caller who kept one can no longer look up the former
// monitor. A primary monitor is put at the front and the others at the end: A, B (primary), C
// become B, A, C. If none is marked, the first one given stands in front and serves as the primary
// one.
void ReplaceMonitors(Settings& settings, const std::vector<MonitorInfo>& infos) {
  for (Handle monitor : settings.monitors) monitors.Remove(monitor);
  settings.monitors.clear();
  for (const MonitorInfo& info : infos) {
    const Handle monitor = monitors.Add(std::make_unique<MonitorInfo>(info));
    settings.monitors.insert(info.primary ? settings.monitors.begin() : settings.monitors.end(), monitor);
  }
}

const std::vector<MonitorInfo> kUsualMonitors = {{{0, 0, 1280, 1024}, {0, 0, 1280, 1024}, true}};

// Made at the first use and never destroyed, so it can still be used while the process ends. The
// lambda fills `*made` directly, since a call of TheSettings() from inside its own initialization
// would not work.
Settings& TheSettings() {
  static Settings& settings = []() -> Settings& {
    auto made = new Settings;
    std::vector<MonitorInfo> chosen;
    // `chosen.empty()` is read before the element is added, so exactly the first place becomes the
    // primary monitor. Its work area equals its full area.
    for (const Rect& place : MonitorsFromSettings()) chosen.push_back({place, place, chosen.empty()});
    ReplaceMonitors(*made, chosen.empty() ? kUsualMonitors : chosen);
    // Anything but exactly two numbers leaves 8 by 16 in force. Two numbers are brought into
    // range: 2 and 200 become 4 and 128.
    if (const std::vector<int> units = DesktopNumbers(u"Screen", u"BaseUnits"); units.size() == 2)
      made->base_units = MakeLong(std::clamp(units[0], 4, 64), std::clamp(units[1], 8, 128));
    return *made;
  }();
  return settings;
}

// Returns a copy, so the result stays valid when the monitors are replaced. Without monitors it is
// an empty MonitorInfo, and the screen metrics derived from it are 0.
MonitorInfo PrimaryMonitor() {
  const Settings& settings = TheSettings();
  const MonitorInfo* primary = settings.monitors.empty() ? nullptr : monitors.Find(settings.monitors[0]);
  return primary ? *primary : MonitorInfo{};
}

}  // namespace

// A value set here also hides a derived one: after setting SM_CXSCREEN to 800, GetSystemMetrics
// answers 800 while ScreenBounds still follows the monitors. Existing windows keep their client
// areas until UpdateClient runs for them again.
void driver::SetMetric(int32_t index, int32_t value) {
  DesktopLock lock;
  TheSettings().metrics[index] = value;
}

void driver::SetDialogBaseUnits(int32_t horizontal, int32_t vertical) {
  DesktopLock lock;
  TheSettings().base_units = MakeLong(horizontal, vertical);
}

void driver::SetMonitors(const std::vector<MonitorInfo>& infos) {
  DesktopLock lock;
  ReplaceMonitors(TheSettings(), infos);
  ScreenChanged(ScreenBounds());
}

// Goes back to the built-in values, not to those read from the settings when TheSettings() was
// first called.
void ResetMetrics() {
  DesktopLock lock;
  Settings usual;
  // The present handles are carried over into the fresh settings. Otherwise the assignment below
  // would drop them, and ReplaceMonitors could not remove their entries from the table.
  std::swap(usual.monitors, TheSettings().monitors);
  TheSettings() = std::move(usual);
  SetScreenZoom({});
  driver::SetMonitors(kUsualMonitors);
}

int32_t GetSystemMetrics(int32_t index) {
  DesktopLock lock;
  const Settings& settings = TheSettings();
  if (auto known = settings.metrics.find(index); known != settings.metrics.end()) return known->second;
  const MonitorInfo primary = PrimaryMonitor();
  switch (index) {
    case SM_CXSCREEN:
      return primary.full.Width();
    case SM_CYSCREEN:
      return primary.full.Height();
    case SM_CXFULLSCREEN:
      return primary.work.Width();
    case SM_CYFULLSCREEN:
      // With the usual values this is 1024 - 19 = 1005. The nested call takes the desktop lock a
      // second time, so that lock has to allow it.
      return primary.work.Height() - GetSystemMetrics(SM_CYCAPTION);
    default:
      return 0;
  }
}

uint32_t GetDialogBaseUnits() {
  DesktopLock lock;
  return TheSettings().base_units;
}

// ---- Monitors

Rect ScreenBounds() {
  DesktopLock lock;
  // Starting from the primary monitor, not from an empty rectangle, keeps the point 0,0 out of the
  // result when no monitor covers it. Monitors at {0, 0, 1280, 1024} and {-800, 0, 0, 600} give
  // {-800, 0, 1280, 1024}.
  Rect bounds = PrimaryMonitor().full;
  for (Handle monitor : TheSettings().monitors) {
    // The result of Find needs no check here, because a listed handle is in the table as long as
    // the lock is held.
    const Rect& full = monitors.Find(monitor)->full;
    bounds = {std::min(bounds.left, full.left), std::min(bounds.top, full.top),
              std::max(bounds.right, full.right), std::max(bounds.bottom, full.bottom)};
  }
  return bounds;
}

namespace {

// One side is widened before the multiplication, so that the product is made in 64 bits.
int64_t Area(const Rect& r) { return int64_t{r.Width()} * r.Height(); }

// On each axis at most one of the differences is positive, and that is the gap; where the ranges
// overlap, the gap is 0. Gaps of 30 and 40 give 900 + 1600 = 2500. Leaving out the root keeps
// whole numbers and the same order.
int64_t SquaredDistance(const Rect& a, const Rect& b) {
  const int64_t dx = std::max({0, a.left - b.right, b.left - a.right});
  const int64_t dy = std::max({0, a.top - b.bottom, b.top - a.bottom});
  return dx * dx + dy * dy;
}

}  // namespace

// Picks the monitor with the largest overlap and, among equals, the nearest. The flags are
// ignored: null is returned only when there are no monitors, even for a rectangle far outside
// them.
Handle MonitorFromRect(const Rect& rectangle, uint32_t) {
  const Rect wanted = BoundedPlace(rectangle.left, rectangle.top, 0, 0);
  const Rect end = BoundedPlace(rectangle.right, rectangle.bottom, 0, 0);
  // A rectangle whose right or bottom edge lies before its left or top one becomes empty instead
  // of getting a negative size.
  const Rect bounded{wanted.left, wanted.top, std::max(wanted.left, end.left), std::max(wanted.top, end.top)};
  DesktopLock lock;
  Handle best = nullptr;
  // The -1 lets the first monitor be taken even with an overlap of 0.
  int64_t best_overlap = -1, best_distance = 0;
  for (Handle monitor : TheSettings().monitors) {
    const Rect& full = monitors.Find(monitor)->full;
    const int64_t overlap = Area(Intersection(full, bounded)), distance = SquaredDistance(full, bounded);
    // For {1200, 0, 1400, 100} over two screens that meet at x = 1280, the overlaps are 80 * 100
    // and 120 * 100, so the right one wins. On a full tie the earlier monitor stays, which favours
    // the primary one.
    if (overlap < best_overlap || (overlap == best_overlap && distance >= best_distance)) continue;
    best = monitor;
    best_overlap = overlap;
    best_distance = distance;
  }
  return best;
}

// A handle without a window is treated as an empty rectangle at 0,0, so the caller still gets a
// monitor.
Handle MonitorFromWindow(Handle window, uint32_t flags) {
  Rect place;
  return GetWindowRect(window, place) ? MonitorFromRect(place, flags) : MonitorFromRect({}, flags);
}

Rect MonitorAround(const Rect& place) {
  DesktopLock lock;
  const MonitorInfo* monitor = monitors.Find(MonitorFromRect(place, MONITOR_DEFAULTTONEAREST));
  return monitor ? monitor->full : Rect{};
}

// `info` is written only on success; a planned failure or an unknown handle leaves it as it was.
bool GetMonitorInfoW(Handle monitor, MonitorInfo& info) {
  if (Planned(Operation::kMonitorInfo).fails) return false;
  DesktopLock lock;
  const MonitorInfo* found = monitors.Find(monitor);
  if (found) info = *found;
  return found;
}

// ---- Frames

namespace {

// Returns what a frame takes on each side.
Rect FrameSides(uint32_t style, uint32_t extended_style, bool has_menu) {
  // With the usual metrics, WS_CAPTION, WS_VSCROLL and WS_EX_CLIENTEDGE give a border of 1 + 2 =
  // 3, a top of 3 + 19 = 22 and a right side of 3 + 17 = 20. The Rect holds four thicknesses here,
  // not positions.
  int32_t border = 0;
  if (style & WS_THICKFRAME) {
    border = kSizingBorder;
  } else if (style & WS_CAPTION) {
    border = GetSystemMetrics(SM_CXBORDER);
  }
  if (extended_style & WS_EX_CLIENTEDGE) border += GetSystemMetrics(SM_CXEDGE);
  if (extended_style & WS_EX_STATICEDGE) border += 1;
  Rect sides{border, border, border, border};
  // WS_CAPTION consists of two bits, WS_BORDER and WS_DLGFRAME. Either of them is enough for the
  // thin border above, but a title bar needs both.
  if ((style & WS_CAPTION) == WS_CAPTION) sides.top += GetSystemMetrics(SM_CYCAPTION);
  if (has_menu) sides.top += kMenuBarHeight;
  if (style & WS_VSCROLL) sides.right += GetSystemMetrics(SM_CXVSCROLL);
  if (style & WS_HSCROLL) sides.bottom += GetSystemMetrics(SM_CYHSCROLL);
  return sides;
}

}  // namespace

// Goes from a client area to the window around it, the reverse of UpdateClient. With WS_CAPTION
// alone and the usual metrics, {0, 0, 100, 50} becomes {-1, -20, 101, 51}.
bool AdjustWindowRectEx(Rect& rectangle, uint32_t style, bool menu, uint32_t extended_style) {
  const Rect sides = FrameSides(style, extended_style, menu);
  rectangle = {Bounded(rectangle.left) - sides.left, Bounded(rectangle.top) - sides.top,
               Bounded(rectangle.right) + sides.right, Bounded(rectangle.bottom) + sides.bottom};
  return true;
}

// Must run after each change of the place, the style or the menu, as the client area is stored, in
// coordinates of the window's own corner. The result tells only of a new size: a client area that
// merely shifts inside the window gives false.
bool UpdateClient(Window& window) {
  const Rect sides = FrameSides(FrameStyle(window), window.extended_style, IsTopLevel(window) && window.menu);
  const Rect former = window.client;
  // A window smaller than its frame gets an empty client area, not a negative one: 10 wide with
  // sides of 3 and 20, the right edge is max(3, -10) = 3.
  window.client = {sides.left, sides.top, std::max(sides.left, window.place.Width() - sides.right),
                   std::max(sides.top, window.place.Height() - sides.bottom)};
  return former.Width() != window.client.Width() || former.Height() != window.client.Height();
}

// Negative sizes become 0, so {10, 10} with -5 by 20 gives {10, 10, 10, 30}. Limiting position and
// size before adding them keeps the sums from overflowing.
Rect BoundedPlace(int32_t x, int32_t y, int32_t width, int32_t height) {
  const int32_t left = Bounded(x), top = Bounded(y);
  return {left, top, left + std::clamp(width, 0, kFarthest), top + std::clamp(height, 0, kFarthest)};
}

// The result is in the coordinates of Window::place: a child fills its parent's client area, a
// top-level window the work area of a monitor. That monitor is chosen by the normal place, so it
// does not depend on where a maximized window is now. The caller holds the lock.
Rect MaximizedPlace(const Window& window) {
  if (!IsTopLevel(window)) return window.parent->client.AtOrigin();
  const MonitorInfo* monitor = monitors.Find(MonitorFromRect(window.normal, MONITOR_DEFAULTTONEAREST));
  return monitor ? monitor->work : window.normal;
}

// ---- Coordinates

Point ClientOrigin(const Window& window) {
  Point origin;
  // Each place is relative to the parent's client area, so the offsets add up on the way to the
  // root. With the desktop at 0,0, a top-level window at 100,50 with its client area at 3,22 and a
  // frameless child at 10,10 give 113,82.
  for (const Window* at = &window; at; at = at->parent) {
    origin.x += at->place.left + at->client.left;
    origin.y += at->place.top + at->client.top;
  }
  return origin;
}

Rect PlaceOnScreen(const Window& window) {
  const Point origin = ClientOrigin(*window.parent);
  return window.place.MovedBy(origin.x, origin.y);
}

// Measures from the outer corner of the top-level window, so that window's frame counts but its
// own position does not. A child at 10,10 under a client area at 3,22 gives 13,32; a top-level
// window gives 0,0.
Point PlaceInTopLevel(const Window& window) {
  Point place;
  for (const Window* at = &window; at->parent && !IsTopLevel(*at); at = at->parent) {
    place.x += at->place.left + at->parent->client.left;
    place.y += at->place.top + at->parent->client.top;
  }
  return place;
}

bool GetClientRect(Handle handle, Rect& rectangle) {
  DesktopLock lock;
  const Window* window = FindWindow(handle);
  if (!window) return false;
  // A window without a thread is answered with the size of the primary monitor.
  rectangle = (window->thread ? window->client : PrimaryMonitor().full).AtOrigin();
  return true;
}

bool GetWindowRect(Handle handle, Rect& rectangle) {
  DesktopLock lock;
  const Window* window = FindWindow(handle);
  if (!window) return false;
  rectangle = window->parent ? PlaceOnScreen(*window) : PrimaryMonitor().full;
  return true;
}

// Finds the origin of a window's client area on the screen. A null handle stands for the screen.
static bool FindOrigin(Handle handle, Point& origin) {
  DesktopLock lock;
  const Window* window = FindWindow(handle);
  if (handle && !window) return false;
  origin = window ? ClientOrigin(*window) : Point{};
  return true;
}

// Both origins are found before any point is touched, so a failure leaves all points unchanged.
// Going from an origin of 113,82 to one of 100,50 turns 5,5 into 18,37.
bool MapWindowPoints(Handle from, Handle to, Point* points, uint32_t count) {
  Point source, target;
  if (!FindOrigin(from, source) || !FindOrigin(to, target)) return false;
  for (uint32_t i = 0; i < count; ++i) {
    points[i].x += source.x - target.x;
    points[i].y += source.y - target.y;
  }
  return true;
}

bool MapWindowPoints(Handle from, Handle to, Rect& rectangle) {
  Point corners[] = {{rectangle.left, rectangle.top}, {rectangle.right, rectangle.bottom}};
  if (!MapWindowPoints(from, to, corners, 2)) return false;
  rectangle = {corners[0].x, corners[0].y, corners[1].x, corners[1].y};
  return true;
}

// Null is refused here, because MapWindowPoints would take it for the screen and report success.
bool ClientToScreen(Handle window, Point& point) {
  return window && MapWindowPoints(window, nullptr, &point, 1);
}
bool ScreenToClient(Handle window, Point& point) {
  return window && MapWindowPoints(nullptr, window, &point, 1);
}

// ---- Z order

static bool IsOwnedBy(const Window* window, const Window* owner) {
  while (window && window != owner) window = window->owner;
  // A window counts as owned by itself, since the loop then stops at once. When the chain of
  // owners runs out, null is left and the answer is false.
  return window;
}

// Moves the whole family of owners and owned windows, with this window and those it owns ahead of
// the rest; each group keeps its inner order. If R owns A and B, and the order is X, B, A, R,
// bringing A to the front gives A, B, R, X.
void BringToFront(Window& top_level) {
  const Window* root = &top_level;
  while (root->owner) root = root->owner;
  // The windows are collected before any is moved, because relinking changes the chain that the
  // loop follows.
  std::vector<Window*> first, second;
  for (Window* window = DesktopWindow().first_child; window; window = window->next) {
    if (IsOwnedBy(window, &top_level)) {
      first.push_back(window);
    } else if (IsOwnedBy(window, root)) {
      second.push_back(window);
    }
  }
  first.insert(first.end(), second.begin(), second.end());
  Window* last = nullptr;
  for (Window* window : first) {
    // Compared before the window is linked: one that already follows the right neighbour causes no
    // redrawing.
    if (window->previous != last) ScreenChanged(*window);
    LinkBehind(*window, DesktopWindow(), last);
    last = window;
  }
}

namespace {

// Lifts every owned window that has come below its owner.
void KeepOwnersBelow() {
  for (Window *window = DesktopWindow().first_child, *next; window; window = next) {
    // Read before the window moves, or the loop would go on from its new place.
    next = window->next;
    Window* highest = nullptr;  // the highest one of its owner, the owner's owner ...
    for (Window* above = window->previous; above; above = above->previous)
      if (IsOwnedBy(window, above)) highest = above;
    if (!highest) continue;
    // The window goes directly in front of that owner, or to the very front if nothing is above
    // it. With O owning W, the order O, X, W becomes W, O, X.
    LinkBehind(*window, DesktopWindow(), highest->previous);
    ScreenChanged(*window);
  }
}

// Puts a window in another place of the Z order. Returns true when the order has changed.
bool Restack(Window& window, Handle after) {
  Window* const former = window.previous;
  if (!after) {
    if (IsTopLevel(window)) {
      // A top-level window brings its owners and owned windows along, so the order among them
      // needs no repair afterwards.
      BringToFront(window);
    } else {
      LinkBehind(window, *window.parent, nullptr);
    }
  } else if (Window* sibling = FindWindow(after);
             sibling && sibling != &window && sibling->parent == window.parent) {
    // Reached only for another window with the same parent; any other handle leaves the order
    // alone. Going behind a sibling can put a window below its owner, or leave its owned windows
    // below it, which the next step mends.
    LinkBehind(window, *window.parent, sibling);
    if (IsTopLevel(window)) KeepOwnersBelow();
  }
  return window.previous != former;
}

void SetStyle(Window& window, uint32_t bits, bool set) { set ? window.style |= bits : window.style &= ~bits; }

// Moves the window, lets everything be painted that this uncovers, and tells the window.
void Place(Window& window, Rect place, bool is_restacked, bool frame_changed) {
  // The messages at the end can destroy the window; the pin keeps the object readable, so that
  // `exists` can be asked.
  WindowPin pin(&window);
  bool moved, resized;
  {
    DesktopLock lock;
    if (IsTopLevel(window)) place = AllowedPlace(window, place);
    const Rect former = window.place;
    // Reported once before the place changes and once after, so that both the old and the new area
    // are drawn again.
    if (place != former) ScreenChanged(window);
    moved = place.left != former.left || place.top != former.top;
    window.place = place;
    // While maximized, `normal` keeps the place to return to. WS_MAXIMIZE must therefore be set or
    // cleared before Place is called, as SetMaximized does.
    if (!(window.style & WS_MAXIMIZE)) window.normal = place;
    resized = UpdateClient(window);
    if (place != former || is_restacked || frame_changed || resized) ScreenChanged(window);
    const bool size_changed = place.Width() != former.Width() || place.Height() != former.Height();
    const bool is_child = !IsTopLevel(window);
    if (window.style & WS_VISIBLE) {
      // Only a child leaves a gap that its parent has to paint, so the former place is needed
      // here, not the new one.
      if (is_child && (place != former || is_restacked)) Uncover(*window.parent, former);
      if (frame_changed || size_changed || resized || (is_child && (moved || is_restacked)))
        InvalidateWithChildren(window);
    }
  }
  // Sent after the lock is released, since CallWindow asserts that it is not held. WM_MOVE comes
  // first, and its handler may destroy the window, hence the check before WM_SIZE.
  if (moved) TellPlace(window.handle);
  if (resized && window.exists) TellSize(window.handle);
}

}  // namespace

// ---- Moving and sizing

void TellSize(Handle handle) {
  uint64_t state;
  Rect client;
  {
    DesktopLock lock;
    const Window* window = FindWindow(handle);
    if (!window) return;
    client = window->client;
    state = window->style & WS_MAXIMIZE ? 2 : 0;
  }
  // The values were copied under the lock, so the handler may change or destroy the window freely.
  SendMessageW(handle, WM_SIZE, state, MakeLong(client.Width(), client.Height()));
}

void TellPlace(Handle handle) {
  Point place;
  {
    DesktopLock lock;
    const Window* window = FindWindow(handle);
    if (!window) return;
    // WM_MOVE carries the corner of the client area, not of the frame, in the parent's client
    // coordinates.
    place = {window->place.left + window->client.left, window->place.top + window->client.top};
  }
  SendMessageW(handle, WM_MOVE, 0, MakeLong(place.x, place.y));
}

MinMaxInfo AskSizeLimits(Handle handle) {
  MinMaxInfo info{{}, {}, {}, {}, {kFarthest, kFarthest}};
  {
    DesktopLock lock;
    const Window* window = FindWindow(handle);
    if (!window) return info;
    const Rect largest = MaximizedPlace(*window);
    info.maximized_size = {largest.Width(), largest.Height()};
    info.maximized_place = {largest.left, largest.top};
  }
  // The handler edits `info` in place through the pointer. That works for a window of another
  // thread too, as sending waits for the answer.
  SendMessageW(handle, WM_GETMINMAXINFO, 0, reinterpret_cast<int64_t>(&info));
  // The upper limit is settled first, because it bounds the lower one: a least width of 500 with a
  // most of 300 becomes 300. So least never exceeds most, which std::clamp in ApplySizeLimits
  // requires.
  info.most_size = {std::clamp(info.most_size.x, 0, kFarthest), std::clamp(info.most_size.y, 0, kFarthest)};
  info.least_size = {std::clamp(info.least_size.x, 0, info.most_size.x),
                     std::clamp(info.least_size.y, 0, info.most_size.y)};
  return info;
}

// Changes the stored place directly, keeping the top left corner, and sends no WM_MOVE or WM_SIZE.
// The limits are asked for before the lock is taken, and the window is looked up afterwards
// because its handler may have destroyed it.
void ApplySizeLimits(Handle handle) {
  const MinMaxInfo info = AskSizeLimits(handle);
  DesktopLock lock;
  Window* window = FindWindow(handle);
  if (!window || !(window->style & WS_THICKFRAME) || window->style & WS_MAXIMIZE) return;
  Rect& place = window->place;
  place.right = place.left + std::clamp(place.Width(), info.least_size.x, info.most_size.x);
  place.bottom = place.top + std::clamp(place.Height(), info.least_size.y, info.most_size.y);
  window->normal = place;
  UpdateClient(*window);
}

bool SetWindowPos(Handle handle, Handle after, int32_t x, int32_t y, int32_t width, int32_t height,
                  uint32_t flags) {
  // If the pin is empty, the call is handed to the window's thread, where this function starts
  // again. For a handle without a window RunOnThreadOf returns 0, hence false.
  WindowPin window(handle);
  if (!window)
    return RunOnThreadOf(handle, [=] { return SetWindowPos(handle, after, x, y, width, height, flags); });
  bool is_restacked, activates;
  Rect place;
  {
    DesktopLock lock;
    const Rect& now = window->place;
    const bool stays = flags & SWP_NOMOVE, keeps_size = flags & SWP_NOSIZE;
    place = BoundedPlace(stays ? now.left : x, stays ? now.top : y, keeps_size ? now.Width() : width,
                         keeps_size ? now.Height() : height);
    // Restacking comes before Place, which has to know of it to repaint a child. SWP_NOZORDER
    // skips it altogether.
    is_restacked = !(flags & SWP_NOZORDER) && Restack(*window, after);
    // SWP_NOZORDER alone already prevents activation, even without SWP_NOACTIVATE.
    activates = !(flags & (SWP_NOZORDER | SWP_NOACTIVATE)) && IsTopLevel(*window) && IsShown(*window);
  }
  Place(*window, place, is_restacked, flags & SWP_FRAMECHANGED);
  if (activates && window->exists) Activate(handle, WA_ACTIVE);
  return true;
}

bool MoveWindow(Handle window, int32_t x, int32_t y, int32_t width, int32_t height, bool) {
  return SetWindowPos(window, nullptr, x, y, width, height, SWP_NOZORDER | SWP_NOACTIVATE);
}

// The zeros are ignored because of SWP_NOMOVE and SWP_NOSIZE. What remains is that Place computes
// the client area anew, repaints a visible window and applies AllowedPlace to a top-level one.
void UpdateFrame(Handle window) {
  SetWindowPos(window, nullptr, 0, 0, 0, 0,
               SWP_NOMOVE | SWP_NOSIZE | SWP_NOZORDER | SWP_NOACTIVATE | SWP_FRAMECHANGED);
}

// Since neither SWP_NOZORDER nor SWP_NOACTIVATE is given, a shown top-level window is activated as
// well.
bool BringWindowToTop(Handle window) {
  return SetWindowPos(window, nullptr, 0, 0, 0, 0, SWP_NOMOVE | SWP_NOSIZE);
}

bool GetWindowPlacement(Handle handle, WindowPlacement& placement) {
  DesktopLock lock;
  const Window* window = FindWindow(handle);
  if (!window || !window->thread) return false;
  const Point origin = ClientOrigin(*window->parent);
  // `normal` is relative to the parent's client area and is moved to screen coordinates here. For
  // a maximized window it is the place it would return to.
  placement = {IsZoomed(handle), window->normal.MovedBy(origin.x, origin.y)};
  return true;
}

bool IsZoomed(Handle handle) {
  DesktopLock lock;
  const Window* window = FindWindow(handle);
  return window && window->style & WS_MAXIMIZE;
}

// ---- Several moves at once

namespace {

// The arguments of one SetWindowPos call, kept as given; they are not checked before
// EndDeferWindowPos uses them.
struct Move {
  Handle window, after;
  int32_t x, y, width, height;
  uint32_t flags;
};
constinit HandleTable<std::vector<Move>> deferred_moves{HandleKind::kDeferredMoves};

}  // namespace

Handle BeginDeferWindowPos(int32_t) {
  if (Planned(Operation::kDeferMoves).fails) return nullptr;
  DesktopLock lock;
  return deferred_moves.Add(std::make_unique<std::vector<Move>>());
}

Handle DeferWindowPos(Handle moves, Handle window, Handle after, int32_t x, int32_t y, int32_t width,
                      int32_t height, uint32_t flags) {
  DesktopLock lock;
  // The list is taken out and added again, so the caller must go on with the returned handle, not
  // with the one passed in.
  auto list = deferred_moves.Remove(moves);
  if (!list) return nullptr;
  list->push_back({window, after, x, y, width, height, flags});
  return deferred_moves.Add(std::move(list));
}

// Runs the moves one after another in the order they were added, each with its own messages. The
// list is taken out under the lock but run without it; a move that fails neither stops the others
// nor changes the result.
bool EndDeferWindowPos(Handle moves) {
  std::unique_ptr<std::vector<Move>> list;
  {
    DesktopLock lock;
    list = deferred_moves.Remove(moves);
  }
  if (!list) return false;
  for (const Move& move : *list)
    SetWindowPos(move.window, move.after, move.x, move.y, move.width, move.height, move.flags);
  return true;
}

// ---- Showing

namespace {

void Hide(Window& window) {
  // The window hears of it while it is still visible, and may destroy itself in answer.
  SendMessageW(window.handle, WM_SHOWWINDOW, 0, 0);
  if (!window.exists) return;
  {
    DesktopLock lock;
    ScreenChanged(window);
    window.style &= ~WS_VISIBLE;
    if (!IsTopLevel(window)) Uncover(*window.parent, window.place);
  }
  LeaveInput(window);
}

void SetMaximized(Window& window, bool maximized) {
  if (maximized == ((window.style & WS_MAXIMIZE) != 0)) return;
  Rect place;
  {
    DesktopLock lock;
    place = maximized ? MaximizedPlace(window) : window.normal;
  }
  // The style changes before Place runs: when maximizing, this protects `normal` from being
  // overwritten. A window at {10, 10, 210, 110} keeps that as `normal` while it fills the work
  // area, and gets it back afterwards.
  SetStyle(window, WS_MAXIMIZE, maximized);
  Place(window, place, false, true);
}

// Makes a main window the real one, and brings any other window inside that.
void PrepareToShow(Window& window, int32_t state) {
  bool is_main, is_outside;
  {
    DesktopLock lock;
    is_main = IsMainWindow(window);
    is_outside = IsTopLevel(window) && AllowedPlace(window, window.place) != window.place;
  }
  if (is_main) {
    FillScreen(window, state == SW_SHOWMAXIMIZED);
  } else if (is_outside) {
    // Nothing is moved by the flags, but Place passes the present position through AllowedPlace,
    // and that brings the window inside.
    UpdateFrame(window.handle);
  }
}

}  // namespace

// Returns whether the window was visible before, not whether the call succeeded. The place is
// settled before the window becomes visible, and each step that sends messages is followed by a
// check that the window still exists.
bool ShowWindow(Handle handle, int32_t state) {
  WindowPin window(handle);
  if (!window) return RunOnThreadOf(handle, [=] { return ShowWindow(handle, state); });
  const bool was_visible = window->style & WS_VISIBLE;
  if (state == SW_HIDE) {
    if (was_visible) Hide(*window);
    return was_visible;
  }
  if (window->stage != Window::kLives) return was_visible;
  PrepareToShow(*window, state);
  // Other states leave a window maximized or not, as it was.
  if (window->exists && (state == SW_SHOWMAXIMIZED || state == SW_SHOWNORMAL))
    SetMaximized(*window, state == SW_SHOWMAXIMIZED);
  if (window->exists && !was_visible) {
    SendMessageW(handle, WM_SHOWWINDOW, 1, 0);
    if (!window->exists) return false;
    DesktopLock lock;
    // The bit is set only after WM_SHOWWINDOW has been handled, and before the window is
    // invalidated and the screen redrawn.
    window->style |= WS_VISIBLE;
    InvalidateWithChildren(*window);
    ScreenChanged(*window);
  }
  bool activates;
  {
    DesktopLock lock;
    // Also true for a window that was visible already: showing it again activates it, unless the
    // state is SW_SHOWNA.
    activates = window->exists && IsTopLevel(*window) && state != SW_SHOWNA;
  }
  if (activates) Activate(handle, WA_ACTIVE);
  return was_visible;
}

bool IsWindowVisible(Handle handle) {
  DesktopLock lock;
  const Window* window = FindWindow(handle);
  return window && IsShown(*window);
}

// ---- Enabling

bool EnableWindow(Handle handle, bool enable) {
  WindowPin window(handle);
  if (!window) return RunOnThreadOf(handle, [=] { return EnableWindow(handle, enable); });
  const bool was_disabled = window->style & WS_DISABLED;
  // Compares opposites: a disabled window that is to be enabled (true, true) goes on, as does an
  // enabled one to be disabled (false, false). Unequal values mean that nothing would change, so
  // no message is sent.
  if (was_disabled != enable) return was_disabled;
  SetStyle(*window, WS_DISABLED, !enable);
  if (window->style & WS_CHILD) InvalidateFrame(*window);  // its scroll bars turn grey, or back
  if (enable) {
    ReturnInput(*window);
  } else {
    LeaveInput(*window);
  }
  // Sent last, when style and input are settled, and only if the window has survived the steps
  // before.
  if (window->exists) SendMessageW(handle, WM_ENABLE, enable, 0);
  return was_disabled;
}

bool IsWindowEnabled(Handle handle) {
  DesktopLock lock;
  const Window* window = FindWindow(handle);
  // A handle without a window counts as not enabled.
  return window && !(window->style & WS_DISABLED);
}

}  // namespace platform
