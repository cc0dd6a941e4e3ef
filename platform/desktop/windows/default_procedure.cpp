// The default window procedure: texts and icons, the parts of a frame and what presses on them do.
#include "platform/desktop/graphics.h"
#include "platform/desktop/viewer.h"
#include "platform/desktop/windows/frame.h"
#include "platform/desktop/windows/window.h"
#include "platform/desktop/witness.h"
#include "platform/text.h"

namespace platform {
namespace {

constexpr int32_t kCornerLength = 16;

// ---- Parts of a frame

int32_t SizingPartAt(const Rect& whole, Point point) {
  const bool left = point.x < kCornerLength, right = point.x >= whole.right - kCornerLength;
  const bool top = point.y < kCornerLength, bottom = point.y >= whole.bottom - kCornerLength;
  if (top && left) return HTTOPLEFT;
  if (top && right) return HTTOPRIGHT;
  if (bottom && left) return HTBOTTOMLEFT;
  if (bottom && right) return HTBOTTOMRIGHT;
  return left ? HTLEFT : right ? HTRIGHT : top ? HTTOP : HTBOTTOM;
}

int32_t HitTest(const Window& window, Point screen) {
  DesktopLock lock;
  const Rect place = PlaceOnScreen(window);
  const Point point{screen.x - place.left, screen.y - place.top};
  const Frame frame = FrameOf(window);
  const std::pair<const Rect&, int32_t> parts[] = {
      {frame.client, HTCLIENT},      {frame.close, HTCLOSE},      {frame.maximize, HTMAXBUTTON},
      {frame.minimize, HTMINBUTTON}, {frame.icon, HTSYSMENU},     {frame.caption, HTCAPTION},
      {frame.menu, HTMENU},          {frame.vertical, HTVSCROLL}, {frame.horizontal, HTHSCROLL}};
  for (const auto& [part, code] : parts)
    if (part.Contains(point)) return code;
  if (!frame.whole.Contains(point)) return HTNOWHERE;
  return FrameStyle(window) & WS_THICKFRAME && !(window.style & WS_MAXIMIZE)
             ? SizingPartAt(frame.whole, point)
             : HTBORDER;
}

// ---- Presses on the frame

// Moves or sizes a window with the mouse while the button is held. When it is not, as after a choice in the
// system menu, the window follows up to the next click.
void MoveByMouse(Handle handle, int32_t part, Point pressed) {
  if (IsZoomed(handle)) return;
  Rect start;
  {
    const bool has_user = HasViewer() || (witness && witness->ActsWhenIdle());
    DesktopLock lock;
    const Window& window = *FindWindow(handle);
    start = window.place;
    if (!(GetKeyState(VK_LBUTTON) & 0x8000)) {
      if (!has_user && window.thread->input.empty()) return;  // nobody would ever click
      pressed = window.thread->last_place;
    }
  }
  const MinMaxInfo limits = part == HTCAPTION ? MinMaxInfo{} : AskSizeLimits(handle);
  const bool left = part == HTLEFT || part == HTTOPLEFT || part == HTBOTTOMLEFT;
  const bool right = part == HTRIGHT || part == HTTOPRIGHT || part == HTBOTTOMRIGHT;
  const bool top = part == HTTOP || part == HTTOPLEFT || part == HTTOPRIGHT;
  const bool bottom = part == HTBOTTOM || part == HTBOTTOMLEFT || part == HTBOTTOMRIGHT;
  const auto place_window = [&](const Rect& place) {
    MoveWindow(handle, place.left, place.top, place.Width(), place.Height(), true);
  };
  const auto drag = [&](Point point) {
    const int32_t dx = point.x - pressed.x, dy = point.y - pressed.y;
    if (part == HTCAPTION) return place_window(start.MovedBy(dx, dy));
    const int32_t least_width = std::max(limits.least_size.x, 3 * GetSystemMetrics(SM_CYCAPTION));
    const int32_t least_height = std::max(limits.least_size.y, 2 * GetSystemMetrics(SM_CYCAPTION));
    const int32_t width = std::clamp(start.Width() + (right  ? dx
                                                      : left ? -dx
                                                             : 0),
                                     least_width, std::max(least_width, limits.most_size.x));
    const int32_t height = std::clamp(start.Height() + (bottom ? dy
                                                        : top  ? -dy
                                                               : 0),
                                      least_height, std::max(least_height, limits.most_size.y));
    const int32_t x = left ? start.right - width : start.left, y = top ? start.bottom - height : start.top;
    place_window({x, y, x + width, y + height});
  };
  if (!FollowMouse(handle, drag) && IsWindow(handle)) place_window(start);
}

void PressButton(Handle handle, int32_t part, uint32_t command) {
  Point place;
  if (!TrackMouse(handle, [&](Point point) { place = point; })) return;
  WindowPin window(handle);
  if (window && HitTest(*window, place) == part)
    SendMessageW(handle, WM_SYSCOMMAND, command, MakeLong(place.x, place.y));
}

void PressScrollBar(Handle handle, int32_t bar, Point pressed) {
  const auto now = [&] {
    DesktopLock lock;
    const Window* window = FindWindow(handle);
    if (!window) return ScrollBar{{}, bar == SB_VERT, {}};
    const Frame frame = FrameOf(*window);
    const Rect whole = PlaceOnScreen(*window);
    const Rect& place = bar == SB_VERT ? frame.vertical : frame.horizontal;
    return ScrollBar{place.MovedBy(whole.left, whole.top), bar == SB_VERT, window->scroll[bar]};
  };
  TrackScrollBar(handle, pressed, now, [&](uint32_t code, int32_t position) {
    NoteTrackPosition(handle, bar, code, position);
    SendMessageW(handle, bar == SB_VERT ? WM_VSCROLL : WM_HSCROLL, MakeLong(code, position), 0);
  });
}

void PressFrame(Handle handle, int32_t part, Point place) {
  const bool is_zoomed = IsZoomed(handle);
  switch (part) {
    case HTCLOSE:
      return PressButton(handle, part, SC_CLOSE);
    case HTMAXBUTTON:
      return PressButton(handle, part, is_zoomed ? SC_RESTORE : SC_MAXIMIZE);
    case HTMINBUTTON:
      return PressButton(handle, part, SC_MINIMIZE);
    case HTVSCROLL:
      return PressScrollBar(handle, SB_VERT, place);
    case HTHSCROLL:
      return PressScrollBar(handle, SB_HORZ, place);
    case HTMENU:
    case HTSYSMENU:
      return OpenMenuAt(handle, part, place);
    default:
      if (part != HTCAPTION && (part < HTLEFT || part > HTBOTTOMRIGHT)) return;
      SendMessageW(handle, WM_SYSCOMMAND,
                   part == HTCAPTION ? SC_MOVE + HTCAPTION : SC_SIZE + 1 + part - HTLEFT,
                   MakeLong(place.x, place.y));
  }
}

// ---- Commands and keys

void RunSystemCommand(Handle handle, uint64_t wparam, int64_t lparam) {
  // The lowest bits of these commands tell where a mouse or key command came from.
  switch (wparam >= SC_SIZE ? wparam & ~uint64_t{15} : 0) {
    case SC_CLOSE:
      SendMessageW(handle, WM_CLOSE, 0, 0);
      break;
    case SC_MOVE:
      MoveByMouse(handle, HTCAPTION, PointOf(lparam));
      break;
    case SC_SIZE: {
      const int32_t part = HTLEFT - 1 + static_cast<int32_t>(wparam & 15);
      MoveByMouse(handle, part >= HTLEFT && part <= HTBOTTOMRIGHT ? part : HTBOTTOMRIGHT, PointOf(lparam));
      break;
    }
    case SC_MAXIMIZE:
      ShowWindow(handle, SW_SHOWMAXIMIZED);
      break;
    case SC_RESTORE:
      ShowWindow(handle, SW_SHOWNORMAL);
      break;
    case SC_KEYMENU:
      OpenMenuBar(handle, static_cast<char16_t>(lparam));
      break;
    default:
      break;
  }
}

void HandleSystemKey(const Window& window, uint32_t message, uint64_t key) {
  const Handle top_level = TopLevelHandle(window.handle);
  const bool is_down = message == WM_SYSKEYDOWN;
  if (is_down && key == VK_F4 && GetKeyState(VK_MENU) & 0x8000) {
    PostMessageW(top_level, WM_SYSCOMMAND, SC_CLOSE, 0);
  } else if (is_down ? key == VK_F10 : key == VK_MENU && std::exchange(window.thread->alt_alone, false)) {
    PostMessageW(top_level, WM_SYSCOMMAND, SC_KEYMENU, 0);
  }
}

bool ChooseCursor(const Window& window, uint64_t pointed_at, int64_t lparam) {
  Handle parent, cursor;
  {
    DesktopLock lock;
    parent = IsTopLevel(window) ? nullptr : window.parent->handle;
    cursor = window.window_class->data.cursor;
  }
  if (parent && SendMessageW(parent, WM_SETCURSOR, pointed_at, lparam)) return true;
  if (AsHandle(pointed_at) != window.handle) return false;  // a child asked: it has its own
  if (SignedLowWord(lparam) != HTCLIENT) cursor = LoadCursorW(nullptr, IDC_ARROW);
  if (cursor) SetCursor(cursor);
  return cursor;
}

// Scrolls a window that has a scroll bar, and no use for the wheel itself, as if the bar's arrows were
// pressed. With Shift it moves sideways.
bool ScrollByWheel(Handle handle, uint32_t style, uint64_t wparam) {
  constexpr int32_t kNotch = 120, kLinesPerNotch = 3;
  const int32_t turn = SignedHighWord(wparam);
  const bool is_sideways = wparam & MK_SHIFT;
  ScrollInfo info;
  if (!(style & (is_sideways ? WS_HSCROLL : WS_VSCROLL)) ||
      !GetScrollInfo(handle, is_sideways ? SB_HORZ : SB_VERT, info) || info.highest <= info.lowest)
    return false;
  for (int32_t lines = std::abs(turn) * kLinesPerNotch / kNotch; lines > 0; --lines)
    SendMessageW(handle, is_sideways ? WM_HSCROLL : WM_VSCROLL, turn > 0 ? SB_LINEUP : SB_LINEDOWN, 0);
  return true;
}

int64_t SendToParent(const Window& window, uint32_t message, uint64_t wparam, int64_t lparam) {
  Handle parent;
  {
    DesktopLock lock;
    parent = window.parent && !IsTopLevel(window) ? window.parent->handle : nullptr;
  }
  return parent ? SendMessageW(parent, message, wparam, lparam) : 0;
}

void SetText(Window& window, const char16_t* text) {
  window.text = TextOrEmpty(text);
  if ((window.style & WS_CAPTION) == WS_CAPTION) InvalidateFrame(window);
  if (!window.fills_screen) return;
  DesktopLock lock;
  window.title = window.text;
  WakeViewer();
}

void SetRedraw(Window& window, bool redraw) {
  DesktopLock lock;
  window.redraw_off = !redraw;
  if (redraw) InvalidateWithChildren(window);
}

bool EraseBackground(const Window& window, Handle context) {
  const Handle brush = AsHandle(GetClassLongPtrW(window.handle, GCLP_HBRBACKGROUND));
  Rect client;
  return brush && GetClientRect(window.handle, client) && FillRect(context, client, brush);
}

int64_t UseColors(Handle context, int32_t background) {
  SetBkColor(context, GetSysColor(background));
  SetTextColor(context, GetSysColor(COLOR_WINDOWTEXT));
  return AsNumber(GetSysColorBrush(background));
}

}  // namespace

int64_t DefWindowProcW(Handle handle, uint32_t message, uint64_t wparam, int64_t lparam) {
  WindowPin window(handle);
  if (!window) return 0;
  switch (message) {
    case WM_NCCREATE: {
      const auto creation = reinterpret_cast<const CreateRecord*>(lparam);
      window->text = TextOrEmpty(creation ? creation->text : nullptr);
      return 1;
    }
    case WM_SETTEXT:
      SetText(*window, reinterpret_cast<const char16_t*>(lparam));
      return 1;
    case WM_GETTEXT:
      return lparam ? CopyCut(reinterpret_cast<char16_t*>(lparam), wparam, window->text) : 0;
    case WM_GETTEXTLENGTH:
      return static_cast<int64_t>(window->text.size());
    case WM_GETICON:
      return AsNumber(window->icons[wparam & 1]);
    case WM_SETICON: {
      DesktopLock lock;
      const Handle former = std::exchange(window->icons[wparam & 1], AsHandle(lparam));
      InvalidateFrame(*window);
      return AsNumber(former);
    }
    case WM_SETREDRAW:
      SetRedraw(*window, wparam != 0);
      return 0;
    case WM_SETFOCUS:
      if (window->window_class->is_of_host) PassFocusInwards(*window);
      return 0;
    case WM_CLOSE:
      DestroyWindow(handle);
      return 0;
    case WM_QUERYENDSESSION:
      return 1;
    case WM_ERASEBKGND:
      return EraseBackground(*window, AsHandle(wparam));
    case WM_CTLCOLOREDIT:
    case WM_CTLCOLORLISTBOX:
      return UseColors(AsHandle(wparam), COLOR_WINDOW);
    case WM_CTLCOLORMSGBOX:
    case WM_CTLCOLORBTN:
    case WM_CTLCOLORDLG:
    case WM_CTLCOLORSCROLLBAR:
    case WM_CTLCOLORSTATIC:
      return UseColors(AsHandle(wparam), COLOR_BTNFACE);
    case WM_PAINT: {
      PaintRecord paint;
      BeginPaint(handle, paint);
      EndPaint(handle, paint);
      return 0;
    }
    case WM_NCPAINT:
      DrawFrame(handle, AsHandle(wparam));
      return 0;
    case WM_NCHITTEST:
      return HitTest(*window, PointOf(lparam));
    case WM_NCLBUTTONDOWN:
      PressFrame(handle, static_cast<int32_t>(wparam), PointOf(lparam));
      return 0;
    case WM_NCLBUTTONDBLCLK:
      if (wparam == HTCAPTION && window->style & WS_MAXIMIZEBOX) {
        SendMessageW(handle, WM_SYSCOMMAND, IsZoomed(handle) ? SC_RESTORE : SC_MAXIMIZE, lparam);
      } else if (wparam != HTSYSMENU) {  // quick presses count like slow ones
        PressFrame(handle, static_cast<int32_t>(wparam), PointOf(lparam));
      }
      return 0;
    case WM_SETCURSOR:
      return ChooseCursor(*window, wparam, lparam);
    case WM_SYSCOMMAND:
      RunSystemCommand(handle, wparam, lparam);
      return 0;
    case WM_SYSCHAR:
      SendMessageW(TopLevelHandle(window->handle), WM_SYSCOMMAND, SC_KEYMENU, static_cast<int64_t>(wparam));
      return 0;
    case WM_SYSKEYDOWN:
    case WM_SYSKEYUP:
      HandleSystemKey(*window, message, wparam);
      return 0;
    case WM_KEYUP:
      if (wparam == VK_APPS) SendMessageW(handle, WM_CONTEXTMENU, AsNumber(handle), -1);
      return 0;
    case WM_RBUTTONUP: {
      Point place = PointOf(lparam);
      ClientToScreen(handle, place);
      SendMessageW(handle, WM_CONTEXTMENU, AsNumber(handle), MakeLong(place.x, place.y));
      return 0;
    }
    case WM_MOUSEWHEEL:
      if (ScrollByWheel(handle, window->style, wparam)) return 0;
      [[fallthrough]];
    case WM_CONTEXTMENU:
      return SendToParent(*window, message, wparam, lparam);
    default:
      return 0;
  }
}

// ---- Scroll bars of the frame

namespace {

Window* FindWithBar(Handle handle, int32_t bar) {
  return bar >= SB_HORZ && bar <= SB_CTL ? FindWindow(handle) : nullptr;
}

void InvalidateBar(Window& window, int32_t bar) {
  if (bar == SB_CTL) return Invalidate(window, window.client.AtOrigin(), false);
  if (window.style & (bar == SB_VERT ? WS_VSCROLL : WS_HSCROLL)) InvalidateFrame(window);
}

}  // namespace

bool SetScrollRange(Handle handle, int32_t bar, int32_t lowest, int32_t highest, bool) {
  DesktopLock lock;
  Window* window = FindWithBar(handle, bar);
  if (!window) return false;
  ScrollInfo& info = window->scroll[bar];
  info.lowest = lowest;
  info.highest = std::max(lowest, highest);
  info.position = std::clamp(info.position, info.lowest, info.highest);
  InvalidateBar(*window, bar);
  return true;
}

int32_t SetScrollPos(Handle handle, int32_t bar, int32_t position, bool) {
  DesktopLock lock;
  Window* window = FindWithBar(handle, bar);
  if (!window) return 0;
  ScrollInfo& info = window->scroll[bar];
  InvalidateBar(*window, bar);
  return std::exchange(info.position, std::clamp(position, info.lowest, info.highest));
}

void SetScrollLines(Handle handle, int32_t bar, int32_t lines, int32_t in_view, int32_t first) {
  DesktopLock lock;
  Window* window = FindWithBar(handle, bar);
  if (!window) return;
  ScrollInfo& info = window->scroll[bar];
  const int32_t highest = lines > in_view ? lines - 1 : 0;
  if (highest != info.highest || in_view != info.page || first != info.position) InvalidateBar(*window, bar);
  info = {0, highest, in_view, first, info.track_position};
}

void NoteTrackPosition(Handle handle, int32_t bar, uint32_t code, int32_t position) {
  DesktopLock lock;
  if (Window* window = FindWithBar(handle, bar);
      window && (code == SB_THUMBTRACK || code == SB_THUMBPOSITION))
    window->scroll[bar].track_position = position;
}

bool GetScrollInfo(Handle handle, int32_t bar, ScrollInfo& info) {
  DesktopLock lock;
  const Window* window = FindWithBar(handle, bar);
  if (window) info = window->scroll[bar];
  return window;
}

bool ShowScrollBar(Handle handle, int32_t bar, bool show) {
  if (bar == SB_CTL) ShowWindow(handle, show ? SW_SHOWNA : SW_HIDE);
  if (bar != SB_HORZ && bar != SB_VERT) return bar == SB_CTL && IsWindow(handle);
  const uint32_t bit = bar == SB_VERT ? WS_VSCROLL : WS_HSCROLL;
  {
    DesktopLock lock;
    Window* window = FindWindow(handle);
    if (!window || ((window->style & bit) != 0) == show) return window;
    window->style ^= bit;
  }
  UpdateFrame(handle);
  return IsWindow(handle);
}

}  // namespace platform
