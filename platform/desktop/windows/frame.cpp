// How frames look: flat, one pixel of outline, the caption in its system colour.
#include "platform/desktop/windows/frame.h"

#include "platform/desktop/controls/look.h"
#include "platform/desktop/drawing/drawing.h"

namespace platform {

Frame FrameOf(const Window& window) {
  const uint32_t style = FrameStyle(window);
  Frame frame;
  frame.whole = window.place.AtOrigin();
  const Rect& client = frame.client = window.client;
  if (style & WS_VSCROLL)
    frame.vertical = {client.right, client.top, client.right + GetSystemMetrics(SM_CXVSCROLL), client.bottom};
  if (style & WS_HSCROLL)
    frame.horizontal = {client.left, client.bottom, client.right,
                        client.bottom + GetSystemMetrics(SM_CYHSCROLL)};
  const int32_t right = client.right + frame.vertical.Width();
  int32_t top = client.top;
  if (IsTopLevel(window) && window.menu) {
    frame.menu = {client.left, top - kMenuBarHeight, right, top};
    top -= kMenuBarHeight;
  }
  if ((style & WS_CAPTION) != WS_CAPTION) return frame;
  const int32_t height = GetSystemMetrics(SM_CYCAPTION);
  frame.caption = {client.left, top - height, right, top};
  if (!(style & WS_SYSMENU)) return frame;
  int32_t button_right = right;
  const auto next_button = [&] {
    button_right -= height;
    return Rect{button_right, top - height, button_right + height, top};
  };
  frame.close = next_button();
  if (style & WS_MAXIMIZEBOX) frame.maximize = next_button();
  if (style & WS_MINIMIZEBOX) frame.minimize = next_button();
  frame.icon = {client.left, top - height, client.left + height, top};
  return frame;
}

Handle IconOf(const Window& window) {
  DesktopLock lock;
  const WindowClass& data = window.window_class->data;
  for (Handle icon : {window.icons[ICON_SMALL], window.icons[ICON_BIG], data.small_icon, data.icon})
    if (icon) return icon;
  return nullptr;
}

namespace {

// Draws on one context, in the system's colours.
class Painter {
 public:
  explicit Painter(Handle context) : context_(context) { SetBkMode(context, TRANSPARENT); }

  void Fill(const Rect& area, int32_t color) const { FillRect(context_, area, GetSysColorBrush(color)); }
  void Outline(const Rect& area, int32_t color) const { FrameRect(context_, area, GetSysColorBrush(color)); }

  void Sign(const Rect& button, std::span<const uint16_t> rows, int32_t color) const {
    look::Sign(context_, button, rows, GetSysColor(color));
  }

 private:
  const Handle context_;
};

constexpr uint16_t kCross[] = {0b110000011, 0b111000111, 0b011101110, 0b001111100, 0b000111000,
                               0b001111100, 0b011101110, 0b111000111, 0b110000011};
constexpr uint16_t kBox[] = {0b111111111, 0b111111111, 0b100000001, 0b100000001, 0b100000001,
                             0b100000001, 0b100000001, 0b100000001, 0b111111111};
constexpr uint16_t kTwoBoxes[] = {0b001111111, 0b001111111, 0b001000001, 0b111111101, 0b111111101,
                                  0b100000111, 0b100000100, 0b100000100, 0b111111100};
constexpr uint16_t kLine[] = {0, 0, 0, 0, 0, 0, 0, 0b111111110, 0b111111110};

void DrawCaption(Handle context, const Window& window, const Frame& frame, bool is_active) {
  const Painter painter(context);
  const int32_t text_color = is_active ? COLOR_CAPTIONTEXT : COLOR_INACTIVECAPTIONTEXT;
  painter.Fill(frame.caption, is_active ? COLOR_ACTIVECAPTION : COLOR_INACTIVECAPTION);
  Rect room = frame.caption.Shrunk(6, 0);
  if (const Handle icon = IconOf(window); icon && !frame.icon.IsEmpty()) {
    DrawSmallIcon(context, {frame.icon.left + 2, frame.icon.top + (frame.icon.Height() - kSmallIcon) / 2},
                  icon);
    room.left = frame.icon.right + 2;
  }
  for (const Rect* button : {&frame.close, &frame.maximize, &frame.minimize})
    if (!button->IsEmpty()) room.right = button->left - 4;
  SetTextColor(context, GetSysColor(text_color));
  DrawTextW(context, window.text.c_str(), -1, room, DT_SINGLELINE | DT_VCENTER | DT_NOPREFIX);
  if (!frame.close.IsEmpty()) painter.Sign(frame.close, kCross, text_color);
  if (!frame.minimize.IsEmpty()) painter.Sign(frame.minimize, kLine, text_color);
  if (frame.maximize.IsEmpty()) return;
  if (window.style & WS_MAXIMIZE) {
    painter.Sign(frame.maximize, kTwoBoxes, text_color);
  } else {
    painter.Sign(frame.maximize, kBox, text_color);
  }
}

// Draws the border. A window that has the focus shows it by the colour.
void DrawBorder(Handle context, const Window& window, const Frame& frame) {
  const bool has_focus = window.style & WS_CHILD && window.thread->focus == window.handle;
  const uint32_t color = GetSysColor(has_focus ? COLOR_HIGHLIGHT : COLOR_BTNSHADOW);
  const Painter painter(context);
  Rect ring = frame.whole;
  if (FrameStyle(window) & WS_THICKFRAME) {
    painter.Fill(ring, COLOR_BTNFACE);
    painter.Outline(ring, COLOR_BTNSHADOW);
    ring = ring.Shrunk(kSizingBorder, kSizingBorder);
  } else if (FrameStyle(window) & WS_CAPTION) {
    painter.Fill(ring, COLOR_BTNFACE);
    look::Frame(context, ring, color);
    ring = ring.Shrunk(1, 1);
  }
  if (window.extended_style & (WS_EX_CLIENTEDGE | WS_EX_STATICEDGE)) {
    painter.Fill(ring, COLOR_WINDOW);
    const bool is_thick = has_focus && window.extended_style & WS_EX_CLIENTEDGE;
    look::Frame(context, ring, color, is_thick ? 2 : 1);
  }
}

}  // namespace

void DrawFrame(Handle handle, Handle limit) {
  WindowPin window(handle);
  if (!window) return;
  Frame frame;
  bool is_active;
  Rect place;
  ScrollInfo scroll[2];
  {
    DesktopLock lock;
    frame = FrameOf(*window);
    place = PlaceOnScreen(*window);
    if (!(window->style & WS_CHILD && window->style & WS_DISABLED))  // else the bars are grey
      std::copy_n(window->scroll, 2, scroll);
    is_active = !IsTopLevel(*window) || window->thread->active == handle;
  }
  if (frame.client == frame.whole) return;
  const Handle context = GetWindowDC(handle);
  DeviceContext* dc = FindDeviceContext(context);
  if (!dc) return;
  dc->state.clip = FindDrawingObject<Region>(limit);
  if (dc->state.clip) dc->state.clip->Move(-place.left, -place.top);
  ExcludeClipRect(context, frame.client.left, frame.client.top, frame.client.right, frame.client.bottom);
  DrawBorder(context, *window, frame);
  if (!frame.caption.IsEmpty()) DrawCaption(context, *window, frame, is_active);
  if (!frame.menu.IsEmpty()) DrawMenuBarInto(context, handle, frame.menu);
  for (const auto& [bar, area] : {std::pair(SB_VERT, frame.vertical), {SB_HORZ, frame.horizontal}})
    if (!area.IsEmpty()) DrawScrollBar(context, {area, bar == SB_VERT, scroll[bar]});
  if (!frame.vertical.IsEmpty() && !frame.horizontal.IsEmpty())
    FillRect(context,
             {frame.vertical.left, frame.horizontal.top, frame.vertical.right, frame.horizontal.bottom},
             GetSysColorBrush(COLOR_BTNFACE));
  ReleaseDC(handle, context);
}

}  // namespace platform
