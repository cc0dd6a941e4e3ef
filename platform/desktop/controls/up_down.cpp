// "msctls_updown32": two arrows that step the number in an edit, its buddy. So do the up and down keys there.
//
// The buddy's procedure is replaced for good. What it needs stands in its properties, so that it survives the
// end of the control and further replacements.
#include "platform/desktop/controls/control.h"
#include "platform/desktop/controls/look.h"
#include "platform/desktop/windows/window.h"
#include "platform/text.h"

namespace platform {
namespace {

// A mouse press on the control and an arrow key in its buddy both end in Step, which reads the
// buddy's text, and in MoveTo, which clamps the new number to the range and writes it back. The
// number thus stands in two places, position_ and the buddy's text, and the text wins whenever it
// holds a number. BuddyProcedure finds the control through one property of the buddy and the
// procedure it replaced through the other.
constexpr char16_t kControlProperty[] = u"UpDown.Control", kProcedureProperty[] = u"UpDown.Procedure";

int64_t BuddyProcedure(Handle buddy, uint32_t message, uint64_t wparam, int64_t lparam);

class UpDown : public Control {
 public:
  using Control::Control;

  int64_t Receive(uint32_t message, uint64_t wparam, int64_t lparam) override {
    switch (message) {
      case UDM_SETBUDDY:
        return AsNumber(SetBuddy(AsHandle(wparam)));
      case UDM_SETRANGE32:
        lowest_ = static_cast<int32_t>(wparam);
        // A reversed range shrinks to its lower end, 5 to 3 becoming 5 to 5, because std::clamp in
        // MoveTo needs ordered bounds.
        highest_ = std::max(lowest_, static_cast<int32_t>(lparam));
        return 0;
      case UDM_SETPOS32:
        return MoveTo(static_cast<int32_t>(lparam));
      case WM_LBUTTONDOWN:
        Press(PointOf(lparam).y < Half(1).bottom ? 1 : -1);
        return 0;
      case WM_GETDLGCODE:
        return DLGC_STATIC;
      default:
        return ReceiveUsual(message, wparam, lparam);
    }
  }

  // Steps from the number that the buddy shows, or from the last one when it shows none.
  void Step(int32_t direction) {
    // Without a buddy this returns too, since IsWindowEnabled is false for null.
    if (!IsEnabled() || !IsWindowEnabled(buddy_) || GetWindowLongW(buddy_, GWL_STYLE) & ES_READONLY) return;
    char16_t text[24];
    GetWindowTextW(buddy_, text, std::size(text));
    size_t used = 0;
    // Limited while still a double, as casting one beyond the integer's range is undefined. With
    // the range 0 to 100, a typed 150 and a step up give 151, which MoveTo turns into 100.
    const double shown = std::clamp<double>(TextToDouble(text, &used), INT32_MIN, INT32_MAX);
    MoveTo((used > 0 ? static_cast<int64_t>(shown) : position_) + direction);
  }

 private:
  Handle SetBuddy(Handle buddy) {
    // Another control may have taken over this buddy since, and its link must stay.
    if (GetPropW(buddy_, kControlProperty) == window_) RemovePropW(buddy_, kControlProperty);
    if (!FindOwnWindow(buddy)) return std::exchange(buddy_, nullptr);
    // Replacing the procedure twice would store one that leads back to BuddyProcedure, and
    // CallWindowProcW would never come to an end.
    if (!GetPropW(buddy, kProcedureProperty)) {
      const int64_t former =
          SetWindowLongPtrW(buddy, GWLP_WNDPROC, reinterpret_cast<int64_t>(BuddyProcedure));
      SetPropW(buddy, kProcedureProperty, AsHandle(former));
    }
    SetPropW(buddy, kControlProperty, window_);
    return std::exchange(buddy_, buddy);
  }

  // Takes 64 bits so that one step beyond INT32_MAX arrives unwrapped and is clamped.
  int32_t MoveTo(int64_t position) {  // returns the former one
    const int32_t former =
        std::exchange(position_, static_cast<int32_t>(std::clamp<int64_t>(position, lowest_, highest_)));
    // Just holds "-2147483648" and its terminator.
    char16_t text[12];
    FormatText(text, std::size(text), u"%d", position_);
    SetWindowTextW(buddy_, text);
    if (GetFocus() == buddy_) SendMessageW(buddy_, EM_SETSEL, 0, -1);
    return former;
  }

  // Returns the place of one arrow. The halves share the line between them.
  Rect Half(int32_t direction) const {
    const Rect client = Client();
    const int32_t middle = client.bottom / 2;
    return direction > 0 ? Rect{0, 0, client.right, middle + 1}
                         : Rect{0, middle, client.right, client.bottom};
  }

  void ShowPressed(int32_t direction) {
    if (std::exchange(pressed_, direction) != direction) Repaint();
  }

  void Press(int32_t direction) {
    if (buddy_) SetFocus(buddy_);
    ShowPressed(direction);
    Step(direction);
    const auto follow = [&](Point place) {
      ScreenToClient(window_, place);
      ShowPressed(Half(direction).Contains(place) ? direction : 0);
    };
    // SetFocus and Step send messages whose handlers may have destroyed the control. While the
    // pointer is off the arrow pressed_ is 0, so the second callback does not step.
    if (IsWindow(window_)) TrackMouse(window_, follow, [&] { pressed_ ? Step(direction) : void(); });
    ShowPressed(0);
  }

  void Paint(Handle context) override {
    const bool is_enabled = IsEnabled();
    // The halves overlap by one line, so the pressed one is painted last and keeps its whole edge.
    const int32_t last = pressed_ ? pressed_ : 1;
    for (int32_t direction : {-last, last}) {
      look::ButtonFace(context, Half(direction),
                       {.is_enabled = is_enabled, .is_pressed = direction == pressed_});
      look::Arrow(context, Half(direction), direction > 0 ? look::Direction::kUp : look::Direction::kDown,
                  look::Ink(is_enabled));
    }
  }

  Handle buddy_ = nullptr;
  int32_t lowest_ = 0, highest_ = 100, position_ = 0;
  int32_t pressed_ = 0;  // the direction
};

int64_t BuddyProcedure(Handle buddy, uint32_t message, uint64_t wparam, int64_t lparam) {
  if (message == WM_KEYDOWN && (wparam == VK_UP || wparam == VK_DOWN)) {
    const Handle window = GetPropW(buddy, kControlProperty);
    // Pinned for the whole step, which sends messages that may destroy the control.
    const WindowPin pin(window);
    if (UpDown* control = FindControl<UpDown>(window)) {
      control->Step(wparam == VK_UP ? 1 : -1);
      return 0;
    }
  }
  const auto former = reinterpret_cast<WindowProcedure>(GetPropW(buddy, kProcedureProperty));
  return CallWindowProcW(former, buddy, message, wparam, lparam);
}

const StandardClass up_down_class{u"msctls_updown32", ControlProcedure<UpDown>, 0};

}  // namespace
}  // namespace platform
