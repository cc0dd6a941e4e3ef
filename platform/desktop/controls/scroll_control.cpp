// "SCROLLBAR": a scroll bar as a window of its own. Its parent gets WM_HSCROLL or WM_VSCROLL with the control
// in lparam and sets the position (bar SB_CTL); the control never moves its thumb itself.
#include "platform/desktop/controls/look.h"
#include "platform/desktop/windows/scroll_bar.h"
#include "platform/desktop/windows/window.h"

namespace platform {
namespace {

// One table serves both directions, since the codes for left and right have the same values as
// those for up and down.
constexpr std::pair<uint32_t, uint32_t> kKeyCodes[] = {
    {VK_UP, SB_LINEUP},    {VK_LEFT, SB_LINEUP},   {VK_DOWN, SB_LINEDOWN}, {VK_RIGHT, SB_LINEDOWN},
    {VK_PRIOR, SB_PAGEUP}, {VK_NEXT, SB_PAGEDOWN}, {VK_HOME, SB_TOP},      {VK_END, SB_BOTTOM}};

// Keeps no state of its own. Bar() reads the range and position anew each time, and keys and mouse
// alike report through Tell(), so the thumb moves only once the parent has set a new position.
class ScrollControl : public Control {
 public:
  using Control::Control;

  int64_t Receive(uint32_t message, uint64_t wparam, int64_t lparam) override {
    switch (message) {
      case WM_SETFOCUS:
      case WM_KILLFOCUS:
        Repaint();
        return 0;
      case WM_GETDLGCODE:
        return DLGC_WANTARROWS;
      case WM_LBUTTONDOWN:
        Press(PointOf(lparam));
        return 0;
      case WM_KEYDOWN:
      case WM_KEYUP:
        // Releasing the key sends SB_ENDSCROLL, as the end of a movement. Each key is in the table
        // once, so at most one message goes out.
        for (const auto& [key, code] : kKeyCodes)
          if (key == wparam && Bar().CanScroll()) Tell(message == WM_KEYDOWN ? code : SB_ENDSCROLL, 0);
        return 0;
      default:
        return ReceiveUsual(message, wparam, lparam);
    }
  }

 private:
  ScrollBar Bar() const {
    ScrollBar bar{Client(), HasStyle(SBS_VERT), {}};
    // A disabled control leaves the info empty, whatever range is set.
    if (IsEnabled()) GetScrollInfo(window_, SB_CTL, bar.info);
    return bar;
  }

  void Tell(uint32_t code, int32_t position) const {
    // Noted before sending, because the message has only 16 bits for the position: 70000 would
    // arrive as 4464.
    NoteTrackPosition(window_, SB_CTL, code, position);
    SendMessageW(GetParent(window_), HasStyle(SBS_VERT) ? WM_VSCROLL : WM_HSCROLL, MakeLong(code, position),
                 AsNumber(window_));
  }

  void Press(Point place) const {
    if (HasStyle(WS_TABSTOP)) SetFocus(window_);
    ClientToScreen(window_, place);
    // Passed as a function, so that the bar can be read again after the parent has moved it. It
    // must give screen coordinates, as `place` has been converted to them.
    const auto on_screen = [this] {
      ScrollBar bar = Bar();
      MapWindowPoints(window_, nullptr, bar.place);
      return bar;
    };
    TrackScrollBar(window_, place, on_screen,
                   [this](uint32_t code, int32_t position) { Tell(code, position); });
  }

  void Paint(Handle context) override {
    const ScrollBar bar = Bar();
    DrawScrollBar(context, bar);
    // Drawn after the bar, which would otherwise cover it.
    if (GetFocus() == window_) look::Frame(context, bar.place, GetSysColor(COLOR_HIGHLIGHT));
  }
};

const StandardClass scroll_bar_class{u"SCROLLBAR", ControlProcedure<ScrollControl>, 0};

}  // namespace
}  // namespace platform
