// How a control is made, and the loops that everything modal runs in: dialogs, menus, dragging by mouse.
//
// A control is an object that comes with its window and lives as long as the window's record, thus until the
// outermost call for the window has returned, whatever has been destroyed meanwhile. It works in windows of
// derived classes and under replaced procedures, too.
//
//   class Button : public Control {
//    public:
//     using Control::Control;
//     int64_t Receive(uint32_t message, uint64_t wparam, int64_t lparam) override {
//       if (message != WM_LBUTTONUP) return ReceiveUsual(message, wparam, lparam);
//       if (!Notify(BN_CLICKED)) return 0;  // the button is gone
//       ...
//     }
//   };
//   const StandardClass button_class{u"BUTTON", ControlProcedure<Button>, CS_DBLCLKS};
//
// Font, text, icons, frame and cursor come from ReceiveUsual. A control draws in Paint, with the calls of
// graphics.h, and asks for that with Repaint. See also messages.h for numbers and styles, controls.h for the
// records that parents get, scroll_bar.h for scroll bars, and driver.h for tests that act and look as a user
// does.
#pragma once

#include <functional>
#include <memory>

#include "platform/desktop/desktop.h"

namespace platform {

#pragma GCC visibility push(hidden)

class Control {
 public:
  explicit Control(Handle window) : window_(window) {}
  Control(const Control&) = delete;
  virtual ~Control() = default;
  // Handles a message, as the window procedure. What a control does not know it hands to ReceiveUsual.
  virtual int64_t Receive(uint32_t message, uint64_t wparam, int64_t lparam) = 0;
  // Returns true while the control's text is a secret: it then appears in no record of messages and in no
  // printed tree.
  virtual bool HidesText() const { return false; }

 protected:
  // Sends WM_COMMAND with the notification to the parent. Returns false when the control was destroyed
  // meanwhile: the caller then returns at once.
  bool Notify(uint32_t code) const;
  // Keeps the font, repaints when that or the enabling changes, and calls Paint. The rest goes to
  // DefWindowProcW.
  int64_t ReceiveUsual(uint32_t message, uint64_t wparam, int64_t lparam);
  virtual void Paint(Handle /*context*/) {}  // the font is selected
  void Repaint() const { InvalidateRect(window_, nullptr, false); }

  // Styles are live: they change while the window runs.
  uint32_t Style() const { return static_cast<uint32_t>(GetWindowLongPtrW(window_, GWL_STYLE)); }
  bool HasStyle(uint32_t bits) const { return (Style() & bits) == bits; }
  bool IsEnabled() const { return IsWindowEnabled(window_); }
  Rect Client() const;

  const Handle window_;
  Handle font_ = nullptr;  // null: the system's
};

using ControlMaker = std::unique_ptr<Control> (*)(Handle window);
int64_t ReceiveForControl(WindowProcedure procedure, ControlMaker make, Handle window, uint32_t message,
                          uint64_t wparam, int64_t lparam);

template <class T>
int64_t ControlProcedure(Handle window, uint32_t message, uint64_t wparam, int64_t lparam) {
  const ControlMaker make = [](Handle handle) -> std::unique_ptr<Control> {
    return std::make_unique<T>(handle);
  };
  return ReceiveForControl(ControlProcedure<T>, make, window, message, wparam, lparam);
}

// Registers a class from the start. It stands at namespace scope in the control's file.
class StandardClass {
 public:
  StandardClass(const char16_t* name, WindowProcedure procedure, uint32_t style, uint32_t cursor = IDC_ARROW);
  StandardClass(const StandardClass&) = delete;

  const char16_t* const name;
  const WindowProcedure procedure;
  const uint32_t style, cursor;
  const StandardClass* const next;
};

Control* ControlOf(Handle window);  // null unless the calling thread owns the window
template <class T>
T* FindControl(Handle window) {
  return dynamic_cast<T*>(ControlOf(window));
}

// Takes and dispatches the thread's messages, those without a window excepted, until `is_over` returns true.
// `take` (may be empty) gets each message first and returns whether it has dealt with it. Returns false when
// a WM_QUIT ended the loop: it is posted again for the loop around it.
bool RunModalLoop(const std::function<bool()>& is_over, const std::function<bool(Message&)>& take = {});

// Captures the mouse and tells where it goes (on the screen) until the left button is released; `again` (may
// be empty) runs over and over while the button is held still. Returns false when the user or the program
// broke it off.
bool TrackMouse(Handle window, const std::function<void(Point)>& moved,
                const std::function<void()>& again = {});

#pragma GCC visibility pop

}  // namespace platform
