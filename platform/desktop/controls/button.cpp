// "BUTTON" and "STATIC": controls that show little more than their text.
//
// A button is held from the press of the mouse or the space bar to its release, and looks pressed meanwhile
// unless the pointer has left it. Only a release while it looks pressed is a click.
#include <cmath>

#include "platform/desktop/controls.h"
#include "platform/desktop/controls/look.h"
#include "platform/desktop/dialogs/dialog.h"
#include "platform/desktop/drawing/drawing.h"
#include "platform/desktop/windows/window.h"

namespace platform {
namespace {

// Derived classes handle their own messages first and pass the rest on to Receive here, which ends
// in ReceiveUsual. A derived class that handles WM_CREATE must still pass it on, or is_backdrop is
// never set.
class Labelled : public Control {
 public:
  using Control::Control;

  int64_t Receive(uint32_t message, uint64_t wparam, int64_t lparam) override {
    switch (message) {
      case WM_CREATE:
        StyleChanged();
        return 0;
      case WM_SETTEXT:
      case WM_SYSCOLORCHANGE:
        Repaint();
        break;
      case WM_ERASEBKGND:
        return 1;  // painting covers everything
    }
    return ReceiveUsual(message, wparam, lparam);
  }

 protected:
  virtual bool IsBackdrop() const = 0;

  // Copies the answer of IsBackdrop into the window record. It depends on the style's type bits,
  // so this has to run again whenever they change, as BM_SETSTYLE does.
  void StyleChanged() const {
    DesktopLock lock;
    if (Window* window = FindWindow(window_)) window->is_backdrop = IsBackdrop();
  }
  // Returns the control's own text, whatever a replaced procedure returns for WM_GETTEXT.
  std::u16string Text() const {
    const Window* window = FindOwnWindow(window_);
    return window ? window->text : std::u16string();
  }
};

// ---- Buttons

constexpr int32_t kBoxSize = 13, kBoxGap = 6;  // for check boxes and radio buttons
// The first two are values of `check_`, the others flags beside it in the answer to BM_GETSTATE: a
// checked button that is pressed and has the focus gives 1 + 4 + 8 = 13.
constexpr uint32_t kChecked = 1, kUndecided = 2, kStatePressed = 4, kStateFocus = 8;

// DT_CALCRECT makes DrawTextW measure without drawing. The result holds for the font selected in
// the context at that moment.
Point SizeOfLine(Handle context, const std::u16string& text) {
  Rect measured;
  DrawTextW(context, text.c_str(), -1, measured, DT_SINGLELINE | DT_CALCRECT);
  return {measured.Width(), measured.Height()};
}

// Returns a picture of a ring, its inside and a dot, with smooth edges.
Picture RadioPicture(uint32_t ring, uint32_t inside, uint32_t dot) {
  constexpr double kRadius = kBoxSize / 2.0, kDotRadius = 3.2;
  Picture picture{kBoxSize, kBoxSize};
  for (int32_t i = 0; i < kBoxSize * kBoxSize; ++i) {
    // Measures from the pixel's middle to the centre at 6.5, 6.5. The percentage falls from 100 to
    // 0 over one pixel around a radius, and is 50 right on it. The middle pixel (i = 84) has
    // distance 0 and takes the dot's colour; a corner has about 8.5, beyond 6.5 + 0.5, and gets
    // alpha 0.
    const double distance = std::hypot(i % kBoxSize + 0.5 - kRadius, i / kBoxSize + 0.5 - kRadius);
    const auto percent_within = [&](double radius) {
      return static_cast<int32_t>(100 * std::clamp(radius + 0.5 - distance, 0.0, 1.0));
    };
    const uint32_t color =
        look::Mix(look::Mix(ring, inside, percent_within(kRadius - 1.2)), dot, percent_within(kDotRadius));
    const auto alpha = static_cast<uint32_t>(percent_within(kRadius) * 255 / 100);
    picture.pixels.push_back(alpha << 24 | (ToPixel(color) & 0xFFFFFF));
  }
  return picture;
}

// Mouse, keys and BM_CLICK share one path: Hold starts a press, SetPressed changes its look, and
// Release ends it and, for a click, changes the check and tells the parent. `held_` says what
// started the press, so that the mouse cannot end one of the space bar, nor the other way round.
class Button : public Labelled {
 public:
  using Labelled::Labelled;

  int64_t Receive(uint32_t message, uint64_t wparam, int64_t lparam) override {
    switch (message) {
      case WM_GETDLGCODE:
        return DialogCode();
      case WM_NCHITTEST:
        // Lets the mouse through to the controls that the box surrounds.
        if (Kind() == BS_GROUPBOX) return HTTRANSPARENT;
        break;
      case WM_SETFOCUS:
      case WM_KILLFOCUS:
        FocusChanged(message == WM_SETFOCUS);
        return 0;
      case WM_ENABLE:
        if (!wparam) Release(false);
        break;
      case WM_LBUTTONDOWN:
      // With CS_DBLCLKS the second of two quick presses arrives as a double click. It has to count
      // as a press, or every other fast click would be lost.
      case WM_LBUTTONDBLCLK:
        Hold(kByMouse);
        return 0;
      case WM_MOUSEMOVE:
        if (held_ == kByMouse) SetPressed(Client().Contains(PointOf(lparam)));
        return 0;
      case WM_LBUTTONUP:
        if (held_ == kByMouse) Release(Client().Contains(PointOf(lparam)));
        return 0;
      case WM_KEYDOWN:
        // A key that is kept down repeats WM_KEYDOWN; only the first one may start a press.
        if (wparam == VK_SPACE && held_ == kNotHeld) Hold(kByKey);
        return 0;
      case WM_KEYUP:
        if (wparam == VK_SPACE && held_ == kByKey) Release(true);
        break;
      case BM_CLICK:
        // If Hold refuses while nothing is held, for instance on a disabled button, Release finds
        // nothing to end and no click follows.
        Hold(kByKey);
        Release(true);
        return 0;
      case BM_GETCHECK:
        return check_;
      case BM_SETCHECK:
        SetCheck(wparam);
        return 0;
      case BM_GETSTATE:
        return check_ | (is_pressed_ ? kStatePressed : 0) | (has_focus_ ? kStateFocus : 0);
      case BM_SETSTATE:
        // Changes the look alone: `held_` stays as it is, so no click comes of it.
        SetPressed(wparam != 0);
        return 0;
      case BM_SETSTYLE:
        SetWindowLongPtrW(window_, GWL_STYLE, (Style() & ~BS_TYPEMASK) | (wparam & BS_TYPEMASK));
        StyleChanged();
        Repaint();
        return 0;
    }
    return Labelled::Receive(message, wparam, lparam);
  }

 private:
  enum Held { kNotHeld, kByMouse, kByKey };

  uint32_t Kind() const { return Style() & BS_TYPEMASK; }
  bool IsRadio() const { return Kind() == BS_RADIOBUTTON || Kind() == BS_AUTORADIOBUTTON; }
  bool IsPush() const { return Kind() == BS_PUSHBUTTON || Kind() == BS_DEFPUSHBUTTON; }
  bool IsBackdrop() const override { return Kind() == BS_GROUPBOX; }

  // Also tells choices from other kinds: 0 means that there is no box to paint and that SetCheck
  // keeps the check at 0.
  uint32_t HighestCheck() const {
    if (Kind() == BS_3STATE || Kind() == BS_AUTO3STATE) return kUndecided;
    return IsRadio() || Kind() == BS_CHECKBOX || Kind() == BS_AUTOCHECKBOX ? kChecked : 0;
  }

  int64_t DialogCode() const {
    if (Kind() == BS_GROUPBOX) return DLGC_STATIC;
    if (IsPush())
      return DLGC_BUTTON | (Kind() == BS_DEFPUSHBUTTON ? DLGC_DEFPUSHBUTTON : DLGC_UNDEFPUSHBUTTON);
    return DLGC_BUTTON | (IsRadio() ? DLGC_RADIOBUTTON : 0);
  }

  // ---- Pressing

  void Hold(Held how) {
    if (Kind() == BS_GROUPBOX || !IsEnabled()) return;
    // Whoever loses the focus may take it back, or show a message that outlasts the press.
    const bool was_down = GetKeyState(VK_LBUTTON) < 0;
    SetFocus(window_);
    // SetFocus can run other windows' code. If the mouse button went up meanwhile, its
    // WM_LBUTTONUP may have gone elsewhere, and the press would never end. A WM_LBUTTONDOWN sent
    // by a program, with the real button up all along, passes because `was_down` is false.
    if (GetFocus() != window_ || (how == kByMouse && was_down && GetKeyState(VK_LBUTTON) >= 0)) return;
    held_ = how;
    // Brings moves and the release here even when the pointer is outside the button.
    if (how == kByMouse) SetCapture(window_);
    SetPressed(true);
  }

  void Release(bool clicks) {
    // Cleared before anything else, since the calls below can lead back here, for example through
    // a loss of focus. The inner call then returns at once, and one press gives at most one click.
    if (std::exchange(held_, kNotHeld) == kNotHeld) return;
    if (CurrentThread().capture == window_) ReleaseCapture();
    SetPressed(false);
    if (!clicks) return;
    // Steps through the states and wraps around: 0, 1, 2, 0 with three states and 0, 1, 0 with
    // two. The change goes out as a message, so a replaced window procedure sees it too.
    if (Kind() == BS_AUTOCHECKBOX || Kind() == BS_AUTO3STATE)
      SendMessageW(window_, BM_SETCHECK, (check_ + 1) % (HighestCheck() + 1), 0);
    if (Kind() == BS_AUTORADIOBUTTON) {
      // Checks this button and clears the other radio buttons of its group. Members are asked for
      // their dialog code, so other controls in the group are left alone.
      for (Handle member : GroupOf(window_))
        if (SendMessageW(member, WM_GETDLGCODE, 0, 0) & DLGC_RADIOBUTTON)
          SendMessageW(member, BM_SETCHECK, member == window_, 0);
    }
    // Comes last, so that a parent that asks for the check while handling the click gets the new
    // one.
    Notify(BN_CLICKED);
  }

  void SetCheck(uint64_t wanted) {
    // Limits the value before narrowing it: 0x100000000 becomes the highest check, where a plain
    // cast would give 0.
    const auto check = static_cast<uint32_t>(std::min<uint64_t>(wanted, HighestCheck()));
    if (std::exchange(check_, check) != check) Repaint();
  }

  void SetPressed(bool is_pressed) {
    if (std::exchange(is_pressed_, is_pressed) != is_pressed) ShowChange(ODA_SELECT);
  }

  void FocusChanged(bool has_focus) {
    has_focus_ = has_focus;
    if (!has_focus) Release(false);
    // The default button's look depends on whether another push button has the focus (see
    // TakesEnter), so it must be painted again whenever the focus enters or leaves one.
    if (IsPush()) {
      for (Handle sibling : ChildrenOf(GetParent(window_)))
        if (const Button* other = FindControl<Button>(sibling); other && other->Kind() == BS_DEFPUSHBUTTON)
          other->Repaint();
    }
    ShowChange(ODA_FOCUS);
  }

  // ---- Looks

  void ShowChange(uint32_t action) {
    // An owner-drawn button is drawn at once instead of through Repaint, because the parent is to
    // learn which action changed it; Paint would report ODA_DRAWENTIRE.
    if (Kind() != BS_OWNERDRAW) return Repaint();
    if (!IsWindowVisible(window_)) return;
    const Handle context = GetDC(window_);
    SelectObject(context, font_);
    look::AskBackground(window_, context, WM_CTLCOLORBTN);
    LetOwnerDraw(context, action);
    ReleaseDC(window_, context);
  }

  void LetOwnerDraw(Handle context, uint32_t action) const {
    const auto id = static_cast<uint32_t>(GetDlgCtrlID(window_));
    const uint32_t state =
        (is_pressed_ ? ODS_SELECTED : 0) | (has_focus_ ? ODS_FOCUS : 0) | (IsEnabled() ? 0 : ODS_DISABLED);
    // Lives on this stack, so the parent may use the pointer only until SendMessageW returns.
    DrawItem item{ODT_BUTTON, id, 0, action, state, window_, context, Client(), 0};
    SendMessageW(GetParent(window_), WM_DRAWITEM, id, reinterpret_cast<int64_t>(&item));
  }

  void Paint(Handle context) override {
    FillRect(context, Client(), look::AskBackground(window_, context, WM_CTLCOLORBTN));
    if (Kind() == BS_OWNERDRAW) return LetOwnerDraw(context, ODA_DRAWENTIRE);
    if (Kind() == BS_GROUPBOX) return PaintGroupBox(context);
    if (HighestCheck() > 0) return PaintChoice(context);
    PaintPushButton(context);
  }

  // Returns whether Enter presses this button: the push button that has the focus, else the default one.
  bool TakesEnter() const {
    // With the focus on a sibling push button "Cancel", a default "OK" gives false and "Cancel"
    // true. With the focus in a text field, or under another parent, "OK" keeps the mark.
    if (has_focus_ || Kind() != BS_DEFPUSHBUTTON) return has_focus_;
    const Button* focused = FindControl<Button>(GetFocus());
    return !focused || !focused->IsPush() || GetParent(GetFocus()) != GetParent(window_);
  }

  void PaintPushButton(Handle context) const {
    const Rect client = Client();
    look::ButtonFace(context, client, {IsEnabled(), is_pressed_, TakesEnter()});
    look::Text(context, Text(), client.Shrunk(2, 0), DT_SINGLELINE | DT_CENTER | DT_VCENTER, IsEnabled());
    if (has_focus_) look::FocusMark(context, client.Shrunk(3, 3));
  }

  void PaintChoice(Handle context) const {
    const Rect client = Client();
    const bool text_first = HasStyle(BS_LEFTTEXT);
    PaintBox(context, Rect{0, 0, kBoxSize, kBoxSize}.MovedBy(text_first ? client.right - kBoxSize : 0,
                                                             (client.bottom - kBoxSize) / 2));
    // In a client area 100 wide the text gets 19 to 100, or 2 to 81 when it stands before the box.
    const int32_t taken = kBoxSize + kBoxGap;
    const Rect room{text_first ? 2 : taken, 0, client.right - (text_first ? taken : 0), client.bottom};
    const std::u16string text = Text();
    look::Text(context, text, room, DT_SINGLELINE | DT_VCENTER, IsEnabled());
    if (!has_focus_) return;
    const Point size = SizeOfLine(context, text);
    const Rect line =
        Rect{0, 0, std::min(size.x, room.Width()), size.y}.MovedBy(room.left, (room.bottom - size.y) / 2);
    // Negative amounts widen the mark around the text. Without a text there is no line to mark, so
    // the whole control is.
    look::FocusMark(context, text.empty() ? client : Intersection(line.Shrunk(-2, -1), client));
  }

  void PaintBox(Handle context, const Rect& box) const {
    const uint32_t accent = look::Ink(IsEnabled(), COLOR_HIGHLIGHT);
    const uint32_t outline = is_pressed_ || has_focus_ ? accent : look::Outline();
    const uint32_t inside = !IsEnabled()  ? GetSysColor(COLOR_BTNFACE)
                            : is_pressed_ ? look::IdleSelection()
                                          : GetSysColor(COLOR_WINDOW);
    if (IsRadio()) {
      BlendPicture(context, {box.left, box.top}, RadioPicture(outline, inside, check_ ? accent : inside));
      return;
    }
    look::Fill(context, box, inside);
    look::Frame(context, box, outline);
    if (check_ == kChecked) look::CheckMark(context, box, accent);
    if (check_ == kUndecided) look::Fill(context, box.Shrunk(3, 3), look::Mix(accent, inside, 40));
  }

  void PaintGroupBox(Handle context) const {
    constexpr int32_t kIndent = 10, kGap = 4;
    const Rect client = Client();
    const std::u16string text = Text();
    const Point size = SizeOfLine(context, text);
    const Rect title{kIndent, 0, std::min(kIndent + size.x, client.right - kIndent), size.y};
    SaveDC(context);
    // Leaves a gap in the frame for the title. A title of 40 by 16 spans 10 to 50, the gap 6 to
    // 54, and the frame's upper edge runs at 8, through the middle of the text. RestoreDC must
    // come before the title is drawn, or the title would be clipped away as well.
    if (!text.empty()) ExcludeClipRect(context, title.left - kGap, 0, title.right + kGap, title.bottom);
    look::Frame(context, {0, size.y / 2, client.right, client.bottom}, look::Outline());
    RestoreDC(context, -1);
    look::Text(context, text, title, DT_SINGLELINE, IsEnabled());
  }

  uint32_t check_ = 0;
  Held held_ = kNotHeld;
  bool is_pressed_ = false, has_focus_ = false;
};

// ---- Statics

class Static : public Labelled {
 public:
  using Labelled::Labelled;

  int64_t Receive(uint32_t message, uint64_t wparam, int64_t lparam) override {
    switch (message) {
      case WM_CREATE:
        // The text of an icon names it.
        if (Kind() == SS_ICON)
          icon_ = LoadIconW(AsHandle(GetWindowLongPtrW(window_, GWLP_HINSTANCE)), Text().c_str());
        // Goes on to Labelled, which sets is_backdrop.
        break;
      case WM_GETDLGCODE:
        return DLGC_STATIC;
      case WM_NCHITTEST:
        // Without SS_NOTIFY the mouse passes through to what lies beneath, so clicks reach this
        // control only with it.
        return HasStyle(SS_NOTIFY) ? HTCLIENT : HTTRANSPARENT;
      case WM_LBUTTONDOWN:
        if (HasStyle(SS_NOTIFY)) Notify(STN_CLICKED);
        return 0;
      case STM_GETICON:
        return AsNumber(icon_);
      case STM_SETICON:
        Repaint();
        // Hands the former icon back to the sender; nothing here destroys either one.
        return AsNumber(std::exchange(icon_, AsHandle(wparam)));
    }
    return Labelled::Receive(message, wparam, lparam);
  }

 private:
  uint32_t Kind() const { return Style() & SS_TYPEMASK; }
  // Relies on the three rectangle styles and the three frame styles being consecutive numbers.
  // Paint relies on it too when it subtracts the first style of each group to index `kShades`, in
  // the order black, gray, white.
  bool IsBackdrop() const override { return Kind() >= SS_BLACKRECT && Kind() <= SS_WHITEFRAME; }

  void Paint(Handle context) override {
    constexpr int32_t kShades[] = {COLOR_WINDOWTEXT, COLOR_BTNSHADOW, COLOR_BTNHIGHLIGHT};
    FillRect(context, Client(), look::AskBackground(window_, context, WM_CTLCOLORSTATIC));
    const uint32_t kind = Kind();
    if (kind == SS_ICON) {
      DrawIcon(context, 0, 0, icon_);
    } else if (kind >= SS_BLACKRECT && kind <= SS_WHITERECT) {
      look::Fill(context, Client(), GetSysColor(kShades[kind - SS_BLACKRECT]));
    } else if (kind >= SS_BLACKFRAME && kind <= SS_WHITEFRAME) {
      look::Frame(context, Client(), GetSysColor(kShades[kind - SS_BLACKFRAME]));
    } else {
      // Every kind not handled above ends up here and is shown as text, on the left unless it is
      // SS_CENTER or SS_RIGHT.
      const uint32_t side = kind == SS_CENTER ? DT_CENTER : kind == SS_RIGHT ? DT_RIGHT : DT_LEFT;
      const uint32_t prefix = HasStyle(SS_NOPREFIX) ? DT_NOPREFIX : 0;
      look::Text(context, Text(), Client(), side | prefix | DT_WORDBREAK | DT_EXPANDTABS, IsEnabled());
    }
  }

  Handle icon_ = nullptr;
};

const StandardClass button_class{u"BUTTON", ControlProcedure<Button>, CS_DBLCLKS};
const StandardClass static_class{u"STATIC", ControlProcedure<Static>, CS_DBLCLKS};

}  // namespace
}  // namespace platform
