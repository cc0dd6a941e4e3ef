// What the files of the desktop share: the lock, the record of a window, the state of a thread. Controls and
// modal windows need only control.h, and everybody calls what desktop.h offers wherever that is enough.
//
// Three rules keep it sound while procedures destroy whatever they like:
//
//  1. Records are read and written under a DesktopLock, but for members marked "own thread".
//  2. No lock is held while a window procedure, a callback or a hook runs.
//  3. After every such call out, SendMessageW included, a window is looked up again. A WindowPin keeps the
//     memory of a record (and its control) until then; `exists` tells whether it is still a window.
//
// Painting (paint.cpp): Window::invalid collects what must be painted, the queue makes WM_PAINT of it, and
// the device contexts of windows draw on the picture that each top-level window keeps, within VisibleRegion.
#pragma once

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "platform/desktop/controls/control.h"
#include "platform/desktop/handle_table.h"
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
struct Caret;
class Surface;
struct Picture;

struct ClassRecord {  // lives as long as the process
  WindowClass data;   // its texts point to the members below
  std::u16string name, menu_name;
  bool is_of_host = false;
};
bool RegisterHostClass(WindowClass window_class);

struct Window {
  Handle handle = nullptr;
  ThreadState* thread = nullptr;
  ClassRecord* window_class = nullptr;
  Handle instance = nullptr;
  std::atomic<WindowProcedure> procedure{nullptr};
  std::vector<uint8_t> extra;
  std::vector<std::pair<std::u16string, Handle>> properties;

  std::atomic<uint32_t> style{0}, extended_style{0};  // live: read them at each use
  int64_t id = 0;
  Handle menu = nullptr, system_menu = nullptr;

  // The desktop's own window is the parent of all top-level windows. Sibling windows stand in Z order, the
  // first on top.
  Window *parent = nullptr, *owner = nullptr, *first_child = nullptr, *next = nullptr, *previous = nullptr;

  Rect place;   // in the parent's client area
  Rect normal;  // its place while it is not maximised
  Rect client;  // the client area; the window's own top left corner is 0, 0

  Region invalid;  // client coordinates
  bool erase = false, frame_invalid = false, redraw_off = false;
  bool paint_is_due = false;         // something became invalid since the last WM_PAINT was taken
  bool due_inside = false;           // perhaps the same is true of a window inside it
  ScrollInfo scroll[3];              // SB_HORZ, SB_VERT, SB_CTL
  std::shared_ptr<Surface> picture;  // what a top-level window shows, with its frame and children

  Handle last_inner_focus = nullptr;  // like last_focus, but never the window itself
  Handle last_focus = nullptr;        // who had the focus last inside a top-level window
  // A group box or frame: among its sibling windows it is painted below the others, wherever it stands in
  // their order.
  bool is_backdrop = false;
  bool fills_screen = false;  // a main window that is the real window (real_window.h)
  std::u16string title;       // the text of such a window, for the viewer
  bool exists = true;         // false once its handle is dead
  enum Stage : uint8_t { kLives, kLeaves, kDestroySent, kNcDestroySent } stage = kLives;

  // Own thread
  std::u16string text;
  Handle icons[2] = {};  // ICON_SMALL, ICON_BIG
  std::unique_ptr<Control> control;
  WindowProcedure control_procedure = nullptr;
  uint32_t paints_begun = 0, pins = 0;
  // What a test's script has been told of a pop-up.
  enum : uint8_t { kUnseen, kAnnounced, kAskedToClose } as_modal = kUnseen;

  Window() = default;
  Window(const Window&) = delete;
  ~Window();
};

// Returns the style that says what the frame has. A window that fills the screen has neither caption nor
// border, since the real window has them.
inline uint32_t FrameStyle(const Window& window) {
  return window.fills_screen ? window.style & ~(WS_CAPTION | WS_THICKFRAME) : window.style.load();
}

Window* FindWindow(Handle handle);     // any thread's; under the lock
Window* FindOwnWindow(Handle handle);  // the calling thread's; needs no lock

// Keeps the record of a window of the calling thread. The pin is null when there is no such window.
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

Handle TopLevelHandle(Handle window);  // null for the desktop and for a dead window

// These are called under the lock:
Window& DesktopWindow();
inline bool IsTopLevel(const Window& window) { return window.parent == &DesktopWindow(); }
inline bool IsMainWindow(const Window& window) {  // whether it is a host's main window
  return window.window_class->is_of_host && IsTopLevel(window) && !window.owner;
}
Window* TopLevelOf(Window* window);
inline const Window* TopLevelOf(const Window* window) { return TopLevelOf(const_cast<Window*>(window)); }
bool IsInside(const Window* window, const Window* ancestor);  // or both are the same
bool IsShown(const Window& window);                           // visible, and so is all around it
bool IsUsable(const Window& window);                          // enabled, and so is all around it
Point ClientOrigin(const Window& window);                     // on the screen
Rect PlaceOnScreen(const Window& window);
// Returns the pixels of the whole window or of its client area that neither children nor sibling windows
// above cover, in coordinates of its top-level window.
Region VisibleRegion(const Window& window, bool whole);
Point PlaceInTopLevel(const Window& window);  // where its top left corner lies

void LinkBehind(Window& window, Window& parent, Window* sibling);  // null: in front of all
// Puts a top-level window and what it owns above the others, owned windows above their owners.
void BringToFront(Window& top_level);

Rect BoundedPlace(int32_t x, int32_t y, int32_t width, int32_t height);  // keeps sums of coordinates in range
Rect MaximizedPlace(const Window& window);
// Takes a changed frame or size into account. Returns true when the size of the client area has changed.
bool UpdateClient(Window& window);
Rect MonitorAround(const Rect& place);  // the whole of the nearest one
inline constexpr int32_t kMenuBarHeight = 20, kSizingBorder = 4;

// Lists the children of a window. Windows come and go while messages are sent to them, so callers go through
// this list instead.
std::vector<Handle> ChildrenOf(Handle window);
inline std::vector<Handle> TopLevelWindows() { return ChildrenOf(GetDesktopWindow()); }

// These are not called under the lock, since they send messages:
MinMaxInfo AskSizeLimits(Handle window);
void ApplySizeLimits(Handle window);
void UpdateFrame(Handle window);  // after a change of its styles or its menu
void TellSize(Handle window);
void TellPlace(Handle window);
void DestroyOwnWindows();  // of the calling thread
void TellTopLevelWindows(uint32_t message, uint64_t wparam);

// ---- Painting. Under the lock:

void Invalidate(Window& window, const Rect& client_area, bool erase);
void InvalidateFrame(Window& window);
void InvalidateWithChildren(Window& window);  // frames included
// Invalidates a part of a window's client area, with the children in it, when something that lay above it has
// gone.
void Uncover(Window& window, const Rect& client_area);
Rect ScreenBounds();  // around all monitors

// Returns the picture of a top-level window, in its size. It is null when it has no pixels, or more than
// there is room for.
std::shared_ptr<Surface> PictureOf(Window& top_level);

// ---- The screen (compose.cpp)

void ScreenChanged(const Rect& area);      // told by whoever changes what can be seen
void ScreenChanged(const Window& window);  // where the window stands now
void CaretChanged(const Caret& caret);     // called with the caret as it was, and as it is now
Rect ShownCaret();                         // empty when there is none
bool HasBlinkingCaret();
Point OverlayExtent();  // how far right and down the overlays reach
void BlinkCarets();     // at a steady pace, by the viewer

// A picture above all windows, for as long as its holder has the mouse: an open menu.
class Overlay {
 public:
  explicit Overlay(Handle holder) : holder_(holder) {}
  Overlay(const Overlay&) = delete;
  ~Overlay() { Show(nullptr, {}); }
  void Show(std::shared_ptr<Surface> picture, const Rect& place);  // null: nothing

 private:
  const Handle holder_;
};
void HideOverlays(Handle holder);  // called when it loses the mouse

// Brings a picture up to date that an earlier call has filled, and returns what has changed in it. Only one
// viewer can use this.
Region RefreshDesktop(Picture& composed);
Picture ComposeDesktop();
// Draws the cursor. The two functions above leave it out, since a viewer shows the cursor of its host.
void AddCursor(Picture& composed);
Picture ReadWindow(Handle window);  // one window, its frame and children included

// This is called after WM_PAINT, without the lock. A window that did not begin to paint counts as painted, or
// it would be asked again and again.
void FinishPaint(Window& window, uint32_t begun_before);

// ---- Menus: opened by a key (0: by Alt alone), or by a press on HTMENU or HTSYSMENU

void DrawMenuBarInto(Handle context, Handle window, const Rect& place);
void OpenMenuBar(Handle window, char16_t mnemonic);
void OpenMenuAt(Handle window, int32_t part, Point pressed);

// ---- Threads

// Wakes one thread. Who waits tells how many rings it had heard before it looked for work: none is missed,
// even when something else waited in between.
class Doorbell {
 public:
  static constexpr uint32_t kNoLimit = ~0u;
  void Ring();
  uint32_t Rings() const { return rings_; }
  bool Wait(uint32_t heard, uint32_t milliseconds);  // counts the host's time; false when nobody rang

 private:
  std::mutex mutex_;
  std::condition_variable rung_;
  std::atomic<uint32_t> rings_{0};
};

struct Timer {
  Handle window;
  uint64_t id;
  uint32_t period, due;
};

struct Caret {
  Handle window = nullptr;
  Rect place;  // client coordinates
  bool is_shown = false;
};

struct InputEvent {
  enum Kind : uint8_t { kKey, kMove, kButton, kWheel };
  Kind kind;
  bool down = false;
  uint32_t key = 0;        // for a button VK_LBUTTON, VK_RBUTTON or VK_MBUTTON
  char16_t character = 0;  // what the key gives; 0: as on a plain keyboard
  bool is_dead = false;    // the character is an accent for the next one
  int32_t turn = 0;        // 120 for each notch away from the user
  Point place = {};        // on the screen
  uint32_t time = 0, number = 0;
};

struct RemoteCall;

// The queue of a thread, and what else belongs to it. Without it nothing can be posted to the thread.
struct ThreadState {
  uint32_t id = 0;
  Doorbell doorbell;

  // Under the lock
  std::deque<RemoteCall*> calls;  // messages sent by other threads
  std::deque<Message> posted;
  std::deque<InputEvent> input;
  bool quits = false;
  int32_t quit_code = 0;
  std::vector<Timer> timers;
  std::optional<uint32_t> waits_since;  // the rings that it had heard, while it waits for a message
  bool is_ending = false, refuses_posts = false;
  Handle capture = nullptr;
  // The screen's former size, until the thread's windows have followed the new one.
  std::optional<Rect> former_screen;
  Caret caret;
  std::atomic<bool> has_paints{false};  // perhaps
  void Quit(int32_t code) {             // a WM_QUIT comes when no posted message waits
    quits = true;
    quit_code = code;
    doorbell.Ring();
  }

  // Own thread
  Point last_place;  // where the pointer was at the last message taken
  uint32_t empty_peeks = 0, rests = 0;
  std::chrono::steady_clock::time_point peeking_since;

  Handle focus = nullptr, active = nullptr;
  uint32_t focus_changes = 0;
  uint8_t keys[256] = {};    // bit 7 down, bit 0 toggled: as of the last input taken
  InputEvent last_key = {};  // the last key that went down
  Message last_press = {};
  bool alt_alone = false;  // nothing else was pressed since Alt went down
};

ThreadState& CurrentThread();  // makes the queue
ThreadState* CurrentThreadOrNull();
ThreadState* FindThread(uint32_t id);  // under the lock

// Runs work on the thread of a window and returns what that returns, or 0 when the window is dead.
int64_t RunOnThreadOf(Handle window, const std::function<int64_t()>& work);

// Which messages a caller takes from the queue.
struct Wanted {
  Handle window = nullptr;  // its children are wanted, too
  uint32_t first = 0, last = 0;
  bool only_with_window = false, always_quits = false;

  bool HasNumber(uint32_t message) const {
    return (first | last) == 0 || (message >= first && message <= last);
  }
  bool HasWindow(Handle other) const;  // under the lock
};

bool TakePaint(ThreadState& thread, const Wanted& wanted, Message& message, bool remove);
bool TakeInput(ThreadState& thread, const Wanted& wanted, Message& message, bool remove);

// ---- Input

inline constexpr uint32_t kDoubleClickTime = 500;  // milliseconds
inline bool IsSameSpot(Point one, Point other) {   // near enough for a double click
  return std::abs(one.x - other.x) <= 4 && std::abs(one.y - other.y) <= 4;
}
void PostInput(InputEvent event);
// Works like TrackMouse up to the next release of the left button, which need not be down yet.
bool FollowMouse(Handle window, const std::function<void(Point)>& moved,
                 const std::function<void()>& again = {});
inline constexpr uint32_t kCursorShapes[] = {IDC_ARROW, IDC_IBEAM, IDC_WAIT, IDC_SIZENS};
inline size_t CursorIndex(uint32_t shape) {  // returns their count for an unknown one
  return std::ranges::find(kCursorShapes, shape) - kCursorShapes;
}
Point PointerPlace();  // under the lock
// Finds the key that gives a character on a plain keyboard.
bool FindKey(char16_t character, uint32_t& key, bool& shift);

// Makes a top-level window the active one. The focus goes to the window that had it there.
void Activate(Handle top_level, uint64_t how);
void PassFocusInwards(Window& main_window);  // gives the focus to the child that had it last
// LeaveInput gives focus, capture and activation to others when a window is hidden or disabled. ReturnInput
// may give it the focus back when it is enabled again.
void LeaveInput(Window& window);
void ReturnInput(Window& window);
void ForgetInput(const Window& window);  // called when the window ends; sends no message

#pragma GCC visibility pop

}  // namespace platform
