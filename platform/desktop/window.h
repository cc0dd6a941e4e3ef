// What the files of the desktop share: the lock, the record of a window, the state of a thread, modal loops,
// and how a control is made. Everything else goes through desktop.h, inside the desktop as well.
//
// Three rules keep it sound while procedures destroy whatever they like:
//
//  1. Records are read and written under a DesktopLock, but for members marked "own thread".
//  2. No lock is held while a window procedure, a callback or a hook runs.
//  3. After every such call out, SendMessageW included, a window is looked up again. A WindowPin keeps the
//     memory of a record (and its control) until then; `exists` tells whether it is still a window.
//
// Painting hangs in at three places:
//
//  - Window::invalid collects what must be painted (InvalidateRect and all that moves, shows or hides). The
//    queue makes WM_PAINT of it, BeginPaint takes it.
//  - VisibleRegion tells which pixels of a window a device context may touch.
//  - OpenWindowContext and CloseWindowContext make and end the device contexts of BeginPaint, GetDC and
//    GetWindowDC. They belong to the drawing files, as does the picture that each top-level window keeps.
#pragma once

#include <atomic>
#include <deque>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "platform/desktop/desktop.h"
#include "platform/desktop/handletable.h"
#include "platform/threads.h"

namespace platform {

#pragma GCC visibility push(hidden)

// ---- The lock: re-entrant, short

class DesktopLock {
 public:
  DesktopLock();
  ~DesktopLock();
  DesktopLock(const DesktopLock&) = delete;
  static bool IsHeld();  // by the calling thread
};

// ---- Windows

struct ThreadState;
class Control;

struct ClassRecord {  // lives as long as the process
  WindowClass data;   // its texts point to the members below
  std::u16string name, menu_name;
  std::vector<int64_t> extra;
};

struct Window {
  Handle handle = nullptr;
  ThreadState* thread = nullptr;
  ClassRecord* window_class = nullptr;
  Handle instance = nullptr;
  std::atomic<WindowProcedure> procedure{nullptr};
  std::vector<uint8_t> extra;

  uint32_t style = 0, extended_style = 0;  // live: read them at each use
  int64_t id = 0;
  Handle menu = nullptr, system_menu = nullptr;

  // Brothers stand in Z order, the first on top. Top-level windows are brothers, too.
  Window *parent = nullptr, *owner = nullptr, *first_child = nullptr, *next = nullptr, *previous = nullptr;

  Rect place;   // in the parent's client area; of a top-level window on the screen
  Rect normal;  // the same while it was not maximised
  Rect client;  // in window coordinates, from 0, 0 at the window's top left

  Region invalid;  // client coordinates
  bool erase = false, frame_invalid = false, redraw_off = false;
  ScrollInfo scroll[2];  // SB_HORZ, SB_VERT

  Handle last_focus = nullptr;  // of a top-level window: who had the focus in it
  bool exists = true;           // false once its handle is dead
  bool is_being_destroyed = false;

  // Own thread
  std::u16string text;
  Handle icons[2] = {};  // ICON_SMALL, ICON_BIG
  std::unique_ptr<Control> control;
  WindowProcedure control_procedure = nullptr;
  uint32_t pins = 0;
  std::vector<std::pair<std::u16string, Handle>> properties;

  ~Window();
};

Window* FindWindow(Handle handle);     // any thread's; under the lock
Window* FindOwnWindow(Handle handle);  // the calling thread's; needs no lock

// Keeps the record of a window of the calling thread. Null when it is none.
class WindowPin {
 public:
  explicit WindowPin(Window* window) : window_(window) {
    if (window_) ++window_->pins;
  }
  explicit WindowPin(Handle handle) : WindowPin(FindOwnWindow(handle)) {}
  WindowPin(const WindowPin&) = delete;
  ~WindowPin() {
    if (window_ && --window_->pins == 0 && !window_->exists) delete window_;
  }
  explicit operator bool() const { return window_; }
  Window* operator->() const { return window_; }
  Window& operator*() const { return *window_; }

 private:
  Window* const window_;
};

// ---- Controls

// A standard control: an object that is made with its window and lives as long as the window's record, thus
// until the outermost call for it has returned. It works in windows of derived classes, too.
class Control {
 public:
  explicit Control(Handle window) : window_(window) {}
  virtual ~Control() = default;
  // The window procedure. What it does not know goes to DefWindowProcW.
  virtual int64_t Receive(uint32_t message, uint64_t wparam, int64_t lparam) = 0;

 protected:
  // Sends WM_COMMAND with the notification to the parent. False when the control was destroyed by it: the
  // caller then returns at once.
  bool Notify(uint32_t code) const;
  bool HasStyle(uint32_t bits) const {
    return (static_cast<uint32_t>(GetWindowLongPtrW(window_, GWL_STYLE)) & bits) == bits;
  }

  const Handle window_;
};

using ControlMaker = std::unique_ptr<Control> (*)(Handle window);
int64_t ReceiveForControl(WindowProcedure procedure, ControlMaker make, Handle window, uint32_t message,
                          uint64_t wparam, int64_t lparam);

template <class T>
int64_t ControlProcedure(Handle window, uint32_t message, uint64_t wparam, int64_t lparam) {
  return ReceiveForControl(
      ControlProcedure<T>,
      [](Handle handle) -> std::unique_ptr<Control> { return std::make_unique<T>(handle); }, window, message,
      wparam, lparam);
}

// Offers a class from the start, at namespace scope of the control's file:
//
//   const StandardClass edit_class{u"EDIT", ControlProcedure<Edit>, CS_DBLCLKS, IDC_IBEAM};
class StandardClass {
 public:
  StandardClass(const char16_t* name, WindowProcedure procedure, uint32_t style, uint32_t cursor = IDC_ARROW);
  StandardClass(const StandardClass&) = delete;

  const char16_t* const name;
  const WindowProcedure procedure;
  const uint32_t style, cursor;
  const StandardClass* const next;
};

// The control of a window of the calling thread when it is a T, else null.
template <class T>
T* FindControl(Handle window) {
  Window* found = FindOwnWindow(window);
  return found ? dynamic_cast<T*>(found->control.get()) : nullptr;
}

// ---- Modal loops

// Takes and dispatches the thread's messages, those without a window excepted, until `is_over` answers true.
// `take` (may be empty) gets each message first and answers whether it has dealt with it. False when a
// WM_QUIT ended the loop: it is posted again for the loop around it.
bool RunModalLoop(const std::function<bool()>& is_over, const std::function<bool(Message&)>& take = {});

#pragma GCC visibility pop

}  // namespace platform
