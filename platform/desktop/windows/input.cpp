// Focus, activation, keyboard, mouse, cursor and caret.
//
// Input is kept as it happened and resolved when a thread takes it: only then it is known which window has
// the focus, which one lies under the pointer, and whether a press is the second one of a double click.
#include <map>

#include "platform/clock.h"
#include "platform/desktop/driver.h"
#include "platform/desktop/test_hooks.h"
#include "platform/desktop/viewer.h"
#include "platform/desktop/windows/window.h"
#include "platform/desktop/witness.h"

namespace platform {
namespace {

// In the keys of a thread, bit 0 flips with every fresh press, as NoteKey does it. In
// Devices::keys the same bit only says that a press came since the last question.
constexpr uint8_t kDown = 0x80, kToggled = 1;

// What belongs to the one keyboard, mouse and screen. It is used under the lock.
struct Devices {
  // In screen coordinates. Only a move changes it; PostInput gives this place to the other kinds
  // of event.
  Point pointer;
  uint8_t keys[256] = {};         // now; bit 0: pressed since the last question
  // 0 stands for nobody. ThreadFor sets an entry on a press and clears it on the release.
  uint32_t pressed_in[256] = {};  // thread that got the press of a key or button which is down
  uint32_t foreground = 0;        // thread that gets the keys
  // Numbers the events, so that RemoveEvent can find one again after the queue has changed around
  // it.
  uint32_t events = 0;
  Handle cursor = nullptr;
};

// Allocated and never deleted, so no destructor takes it away from threads that still run while
// the process ends.
Devices& TheDevices() {
  static auto& devices = *new Devices;
  return devices;
}

// Reports the old caret and the new one, because a caret that moves alters the picture at two
// places. Passing an empty caret removes it.
void ChangeCaret(ThreadState& thread, const Caret& caret) {
  DesktopLock lock;
  CaretChanged(std::exchange(thread.caret, caret));
  CaretChanged(caret);
}

}  // namespace

Point PointerPlace() { return TheDevices().pointer; }

// ---- Focus and activation

namespace {

bool IsFocusInside(const ThreadState& thread, const Window& window) {
  DesktopLock lock;
  return IsInside(FindWindow(thread.focus), &window);
}

// Visibility is not asked for here; PassFocusInwards checks it separately. The handle is looked up
// afresh, since procedures that ran in between may have destroyed or disabled the window.
bool CanTakeFocus(Handle handle) {
  DesktopLock lock;
  const Window* window = FindWindow(handle);
  return window && window->stage == Window::kLives && IsUsable(*window);
}

// Moves the focus. The new holder is noted first, and whoever moves the focus again while the messages are
// sent has the last word.
void MoveFocus(ThreadState& thread, Handle target) {
  const Handle former = thread.focus;
  if (former == target) return;
  // The number of this move. If the procedure that gets WM_KILLFOCUS sets the focus itself, the
  // counter goes from, say, 5 to 6, and the outer call, which still holds 5, leaves out its
  // WM_SETFOCUS.
  const uint32_t change = ++thread.focus_changes;
  {
    DesktopLock lock;
    thread.focus = target;
    if (Window* top_level = TopLevelOf(FindWindow(target))) {
      // Activate brings the focus back here when the window becomes active again. The inner one is
      // kept apart, so that it is still known after the top-level window has held the focus
      // itself.
      top_level->last_focus = target;
      if (target != top_level->handle) top_level->last_inner_focus = target;
    }
    for (Handle handle : {former, target})
      if (Window* window = FindWindow(handle)) InvalidateFrame(*window);
  }
  // Sent after the lock is released, because window procedures run here and may change focus,
  // activation or the windows themselves.
  if (former) SendMessageW(former, WM_KILLFOCUS, AsNumber(target), 0);
  if (target && thread.focus_changes == change) SendMessageW(target, WM_SETFOCUS, AsNumber(former), 0);
}

// Makes a window the active one. Returns true when it still is after all have been told.
bool MakeActive(ThreadState& thread, Handle top_level, uint64_t how) {
  const Handle former = thread.active;
  {
    DesktopLock lock;
    Window* window = FindWindow(top_level);
    if (!window) return false;
    BringToFront(*window);
    // From now on the keys go to this thread, also when the window was the active one before.
    TheDevices().foreground = thread.id;
    thread.active = top_level;
    // A window that is active already still comes to the front, but nobody is sent a message.
    if (former == top_level) return true;
    InvalidateFrame(*window);
    if (Window* other = FindWindow(former)) InvalidateFrame(*other);
  }
  if (former) SendMessageW(former, WM_ACTIVATE, WA_INACTIVE, AsNumber(top_level));
  // The procedure of the former window may have activated yet another one. Then this window is not
  // told, and the result is false.
  if (thread.active == top_level) SendMessageW(top_level, WM_ACTIVATE, how, AsNumber(former));
  return thread.active == top_level && IsWindow(top_level);
}

// Returns the window that becomes the active one when another leaves: its owner, else the next one of the
// thread.
Handle FindSuccessor(const Window& leaving) {
  DesktopLock lock;
  // A successor must belong to the same thread, since each thread has an active window of its own,
  // and it must be alive, shown and enabled.
  const auto fits = [&](const Window& window) {
    return &window != &leaving && window.thread == leaving.thread && window.stage == Window::kLives &&
           IsShown(window) && IsUsable(window);
  };
  if (leaving.owner && fits(*leaving.owner)) return leaving.owner->handle;
  // The list of top-level windows runs from front to back, so this finds the frontmost one that
  // fits.
  const Window* window = DesktopWindow().first_child;
  while (window && !fits(*window)) window = window->next;
  return window ? window->handle : nullptr;
}

}  // namespace

// A null or unknown handle does nothing, which ActivateByPress relies on. The pin holds the window
// while the messages sent by MakeActive and MoveFocus run its procedures.
void Activate(Handle top_level, uint64_t how) {
  WindowPin window(top_level);
  if (!window) return;
  ThreadState& thread = *window->thread;
  // When a procedure has already put the focus somewhere inside during WM_ACTIVATE, its choice
  // stands.
  if (!MakeActive(thread, top_level, how) || IsFocusInside(thread, *window)) return;
  Handle target = window->last_focus;
  {
    DesktopLock lock;
    // The remembered holder may have been destroyed, moved to another window or disabled since.
    // The top-level window then takes its place, and if that is disabled too, the focus stays
    // where it was.
    if (!IsInside(FindWindow(target), &*window) || !CanTakeFocus(target)) target = top_level;
  }
  if (CanTakeFocus(target)) MoveFocus(thread, target);
}

// Acts only while the main window itself holds the focus, so it never takes the focus away from a
// window inside.
void PassFocusInwards(Window& main_window) {
  const Handle target = main_window.last_inner_focus;
  if (GetFocus() == main_window.handle && IsWindowVisible(target) && CanTakeFocus(target)) SetFocus(target);
}

// Takes capture, activation and focus from a window and all inside it. Activation goes only when a
// top-level window has lost WS_VISIBLE; one that is still visible stays active and loses just the
// other two.
void LeaveInput(Window& window) {
  ThreadState& thread = *window.thread;
  bool is_top_level, is_gone;
  Handle parent;
  {
    DesktopLock lock;
    if (IsInside(FindWindow(thread.capture), &window)) HideOverlays(std::exchange(thread.capture, nullptr));
    is_top_level = IsTopLevel(window);
    is_gone = !(window.style & WS_VISIBLE);
    // Also valid for a top-level window, whose parent is the desktop; the handle is then not used
    // below.
    parent = window.parent->handle;
  }
  if (is_top_level && is_gone && thread.active == window.handle) {
    // Activating the successor sends WA_INACTIVE to this window and moves the focus as well, so
    // nothing is left to do. Only without a successor are both done by hand below.
    if (const Handle successor = FindSuccessor(window)) return Activate(successor, WA_ACTIVE);
    {
      DesktopLock lock;
      thread.active = nullptr;
    }
    SendMessageW(window.handle, WM_ACTIVATE, WA_INACTIVE, 0);
  }
  // A child hands the focus to its parent if that can take it. Otherwise, and for a top-level
  // window, nobody has the focus.
  if (IsFocusInside(thread, window))
    MoveFocus(thread, !is_top_level && CanTakeFocus(parent) ? parent : nullptr);
}

// The counterpart of LeaveInput: gives the focus back to the window that held it last, provided
// that it lies inside this window and that no one has the focus now.
void ReturnInput(Window& window) {
  ThreadState& thread = *window.thread;
  if (thread.focus) return;
  Handle top_level, former;
  {
    DesktopLock lock;
    const Window* top = TopLevelOf(&window);
    top_level = top->handle;
    former = top->last_focus;
    // Another active window of the thread is left alone. If this top-level window is still the
    // active one, Activate below sends no WM_ACTIVATE and merely moves the focus.
    if (thread.active && thread.active != top_level) return;
    if (!IsShown(*top) || !IsInside(FindWindow(former), &window)) return;
  }
  if (CanTakeFocus(former)) Activate(top_level, WA_ACTIVE);
}

// Sends no messages. Only this one handle is compared, so windows inside need a call of their own.
void ForgetInput(const Window& window) {
  DesktopLock lock;
  ThreadState& thread = *window.thread;
  for (Handle* place : {&thread.focus, &thread.active, &thread.capture, &thread.last_press.window})
    if (*place == window.handle) *place = nullptr;
  // ChangeCaret takes the lock a second time while it is held here, so the lock has to allow
  // nesting.
  if (thread.caret.window == window.handle) ChangeCaret(thread, {});
}

// Returns the former holder. Null means either that there was none or that the call failed.
Handle SetFocus(Handle target) {
  ThreadState* thread = CurrentThreadOrNull();
  if (!thread) return nullptr;
  const Handle former = thread->focus;
  if (target == former) return former;
  // Giving up the focus leaves the active window as it is.
  if (!target) {
    MoveFocus(*thread, nullptr);
    return former;
  }
  WindowPin window(target);
  if (!window || !CanTakeFocus(target)) return nullptr;
  Handle top_level;
  {
    DesktopLock lock;
    top_level = TopLevelOf(&*window)->handle;
  }
  // Activation runs procedures, and one of them may set the focus during WM_ACTIVATE. The counter
  // then differs, and that later choice is not overwritten with `target`.
  const uint32_t change = thread->focus_changes;
  if (MakeActive(*thread, top_level, WA_ACTIVE) && thread->focus_changes == change && CanTakeFocus(target))
    MoveFocus(*thread, target);
  return former;
}

Handle GetFocus() {
  const ThreadState* thread = CurrentThreadOrNull();
  return thread ? thread->focus : nullptr;
}

// Null releases the mouse. A window of another thread is refused, since the capture is kept for
// each thread and only its own windows may hold it.
Handle SetCapture(Handle window) {
  ThreadState* thread = CurrentThreadOrNull();
  if (!thread || (window && !FindOwnWindow(window))) return nullptr;
  DesktopLock lock;
  if (thread->capture != window) HideOverlays(thread->capture);
  return std::exchange(thread->capture, window);
}

bool ReleaseCapture() {
  SetCapture(nullptr);
  return true;
}

namespace {

// The second highest 64-bit number, far from the small ones that programs commonly give their own
// timers on the same window.
constexpr uint64_t kRepeatTimer = ~uint64_t{0} - 1;
// Milliseconds. While the button stays down, `again` runs about 300, 350 and 400 ms after the
// start, and so on.
constexpr uint32_t kFirstRepeat = 300, kNextRepeat = 50;

}  // namespace

// GetKeyState tells what this thread has taken from its queue, so a real press counts as down here
// even if the button has been let go since. That release is then still waiting for FollowMouse.
bool TrackMouse(Handle window, const std::function<void(Point)>& moved, const std::function<void()>& again) {
  const bool is_pressed = GetKeyState(VK_LBUTTON) & 0x8000;  // false in a message that somebody made up
  return is_pressed && FollowMouse(window, moved, again);
}

// Returns true only when the button was released and the window still exists. Escape, a lost
// capture or a destroyed window give false, and the caller should then drop what it began. `moved`
// gets screen coordinates.
bool FollowMouse(Handle window, const std::function<void(Point)>& moved, const std::function<void()>& again) {
  if (!FindOwnWindow(window)) return false;
  SetCapture(window);
  // The timer runs only when there is something to repeat, so the branch for WM_TIMER can call
  // `again` without asking.
  if (again) SetTimer(window, kRepeatTimer, kFirstRepeat);
  bool is_released = false, is_broken_off = false;
  const auto is_over = [&] {
    const ThreadState* thread = CurrentThreadOrNull();
    return is_released || is_broken_off || thread->capture != window || !IsWindow(window);
  };
  RunModalLoop(is_over, [&](Message& message) {
    if (message.message == WM_MOUSEMOVE) {
      moved(message.position);
    } else if (message.message == WM_LBUTTONUP) {
      // The release reports its place as well, so the last call of `moved` has the final position
      // even if no move came before it.
      moved(message.position);
      is_released = true;
    } else if (message.message == WM_KEYDOWN && message.wparam == VK_ESCAPE) {
      is_broken_off = true;
    } else if (message.message == WM_TIMER && message.window == window && message.wparam == kRepeatTimer) {
      // Sets the same timer again, which replaces the long first wait with the short one.
      SetTimer(window, kRepeatTimer, kNextRepeat);
      again();
    } else {
      // Other mouse messages count as handled, so a second button does nothing during the drag.
      // The rest, such as paint messages and other keys, are answered with false.
      return message.message >= WM_MOUSEFIRST && message.message <= WM_MOUSELAST;
    }
    return true;
  });
  KillTimer(window, kRepeatTimer);
  // Someone else may have captured the mouse meanwhile, which is one way for the loop to end; that
  // capture must not be released here.
  if (const ThreadState* thread = CurrentThreadOrNull(); thread && thread->capture == window)
    ReleaseCapture();
  return is_released && IsWindow(window);
}

// ---- Keys

namespace {

// The characters of a plain keyboard for keys other than letters, alone and with Shift.
struct CharacterKey {
  uint32_t key;
  // `shifted` is 0 where Shift makes no difference; PlainCharacter then returns `alone`.
  char16_t alone, shifted;
};
// The order matters to FindKey, which takes the first match: '5' is found under key '5' and not
// under 101, and '*' as Shift with '8' and not as VK_MULTIPLY.
constexpr CharacterKey kCharacterKeys[] = {
    {'0', '0', ')'},     {'1', '1', '!'},       {'2', '2', '@'},  {'3', '3', '#'},       {'4', '4', '$'},
    {'5', '5', '%'},     {'6', '6', '^'},       {'7', '7', '&'},  {'8', '8', '*'},       {'9', '9', '('},
    {186, ';', ':'},     {187, '=', '+'},       {188, ',', '<'},  {189, '-', '_'},       {190, '.', '>'},
    {191, '/', '?'},     {192, '`', '~'},       {219, '[', '{'},  {220, '\\', '|'},      {221, ']', '}'},
    {222, '\'', '"'},    {VK_SPACE, ' ', ' '},  {VK_TAB, 9, 9},   {VK_RETURN, 13, 13},   {VK_BACK, 8, 8},
    {VK_ESCAPE, 27, 27}, {96, '0', 0},          {97, '1', 0},     {98, '2', 0},          {99, '3', 0},
    {100, '4', 0},       {101, '5', 0},         {102, '6', 0},    {103, '7', 0},         {104, '8', 0},
    {105, '9', 0},       {VK_MULTIPLY, '*', 0}, {VK_ADD, '+', 0}, {VK_SUBTRACT, '-', 0}, {VK_DECIMAL, '.', 0},
    {VK_DIVIDE, '/', 0},
};

char16_t PlainCharacter(uint32_t key, bool shift, bool capitals) {
  // Shift and Caps Lock cancel each other. Key 65 alone gives 97, 'a'; with either of them 65,
  // 'A'; with both 97 again. Caps Lock has no effect on the keys in the table.
  if (key >= 'A' && key <= 'Z') return static_cast<char16_t>(shift != capitals ? key : key + 32);
  for (const CharacterKey& known : kCharacterKeys)
    if (known.key == key) return shift && known.shifted ? known.shifted : known.alone;
  return 0;
}

// Ctrl makes control characters of letters and leaves few others.
char16_t WithControl(uint32_t key, char16_t character) {
  // Ctrl with C gives 67 - 65 + 1 = 3.
  if (key >= 'A' && key <= 'Z') return static_cast<char16_t>(key - 'A' + 1);
  if (key == VK_RETURN) return 10;
  if (key == VK_BACK) return 127;
  return key == VK_SPACE || key == VK_ESCAPE ? character : u'\0';
}

// The state after the last event this thread has taken, not the present one of the device. A
// message being made therefore still sees the keys as they were before its event.
bool IsDown(const ThreadState& thread, uint32_t key) { return thread.keys[key & 255] & kDown; }

}  // namespace

// The way back from PlainCharacter with Caps Lock off: 'g', 103, gives key 71 without Shift. When
// it returns false, `key` and `shift` are untouched.
bool FindKey(char16_t character, uint32_t& key, bool& shift) {
  if ((character >= 'a' && character <= 'z') || (character >= 'A' && character <= 'Z')) {
    shift = character < 'a';
    key = shift ? character : character - 32u;
    return true;
  }
  for (const CharacterKey& known : kCharacterKeys) {
    if (known.alone != character && known.shifted != character) continue;
    // Where both characters are equal, as for Space or Tab, Shift is not asked for.
    shift = known.alone != character;
    key = known.key;
    return true;
  }
  return false;
}

bool TranslateMessage(const Message& message) {
  if (message.message != WM_KEYDOWN && message.message != WM_SYSKEYDOWN) return false;
  const ThreadState* state = CurrentThreadOrNull();
  if (!state) return false;
  const ThreadState& thread = *state;
  const auto key = static_cast<uint32_t>(message.wparam);
  const bool control = IsDown(thread, VK_CONTROL), alt = IsDown(thread, VK_MENU);
  // The character that came with the event is preferred to the table, but only while the last key
  // noted is the one in this message.
  char16_t character = thread.last_key.key == key ? thread.last_key.character : u'\0';
  if (character && thread.last_key.is_dead)
    return PostMessageW(message.window, WM_DEADCHAR, character, message.lparam);
  if (!character) {
    character = PlainCharacter(key, IsDown(thread, VK_SHIFT), thread.keys[VK_CAPITAL] & kToggled);
    // Only a character from the table is changed by Ctrl; one that came with the event is posted
    // as it is.
    if (control) character = WithControl(key, character);
  }
  if (!character) return false;
  // Ctrl together with Alt types ordinary characters. A WM_SYSKEYDOWN that arose only because
  // nobody has the focus has no Alt either, and so it too gives WM_CHAR.
  const bool is_system = message.message == WM_SYSKEYDOWN && alt && !control;
  return PostMessageW(message.window, is_system ? WM_SYSCHAR : WM_CHAR, character, message.lparam);
}

int16_t GetKeyState(uint32_t key) {
  const ThreadState* thread = CurrentThreadOrNull();
  if (!thread) return 0;
  const uint8_t state = thread->keys[key & 255];
  // A state of 0x81 gives 0x8001, which is negative as int16_t; that is why callers may test the
  // sign for a key that is down.
  return static_cast<int16_t>((state & kDown ? 0x8000 : 0) | (state & kToggled));
}

int16_t GetAsyncKeyState(uint32_t key) {
  DesktopLock lock;
  uint8_t& state = TheDevices().keys[key & 255];
  const int answer = (state & kDown ? 0x8000 : 0) | (state & 1);
  // The question uses up bit 0. A key pressed and released between two questions answers 1 the
  // first time and 0 the next.
  state &= kDown;
  return static_cast<int16_t>(answer);
}

// ---- Input comes

namespace {

// The list runs from front to back, so the first hit is the window on top. Disabled windows are
// found too; the callers deal with them.
const Window* TopLevelAt(Point place) {
  const Window* window = DesktopWindow().first_child;
  while (window && !(window->style & WS_VISIBLE && window->place.Contains(place))) window = window->next;
  return window;
}

ThreadState* ForegroundThread() {
  ThreadState* const thread = FindThread(TheDevices().foreground);
  // The noted thread keeps the keys while it has an active window, a capture, or input waiting
  // that may yet activate one.
  if (thread && (thread->active || thread->capture || !thread->input.empty())) return thread;
  const Window* first = DesktopWindow().first_child;
  // Otherwise the keys go to the frontmost window that is active in its own thread, and failing
  // that to the noted thread or the one of the frontmost window. Null is left only without thread
  // and windows.
  for (const Window* window = first; window; window = window->next)
    if (window->thread->active == window->handle) return window->thread;
  return thread || !first ? thread : first->thread;
}

ThreadState* ThreadForMouse(const InputEvent& event) {
  Devices& devices = TheDevices();
  ThreadState* foreground = ForegroundThread();
  // A capture holds everywhere on the screen, so it comes before any question of place.
  if (foreground && foreground->capture) return foreground;
  // The thread that got the press may be about to capture the mouse.
  if (ThreadState* dragging = FindThread(devices.pressed_in[VK_LBUTTON])) return dragging;
  const Window* window = TopLevelAt(event.place);
  if (!window) return foreground;
  // Keys that follow a press do not wait until the thread has taken it.
  if (event.kind == InputEvent::kButton && event.down && IsUsable(*window))
    devices.foreground = window->thread->id;
  return window->thread;
}

// Returns the thread that gets an event. A release goes where its press went, so that nothing stays down for
// a thread.
ThreadState* ThreadFor(const InputEvent& event) {
  // Moves and the wheel have no press to pair with and leave `pressed_in` alone.
  if (event.kind == InputEvent::kMove || event.kind == InputEvent::kWheel) return ThreadForMouse(event);
  uint32_t& pressed_in = TheDevices().pressed_in[event.key & 255];
  ThreadState* thread = FindThread(pressed_in);
  if (!thread) thread = event.kind == InputEvent::kKey ? ForegroundThread() : ThreadForMouse(event);
  // If a key goes down in thread 7 and thread 9 then comes to the foreground, repeats and the
  // release still reach 7. The release clears the entry, and the next press is assigned anew.
  pressed_in = thread && event.down ? thread->id : 0;
  return thread;
}

}  // namespace

void PostInput(InputEvent event) {
  DesktopLock lock;
  Devices& devices = TheDevices();
  event.time = GetTickCount();
  event.number = ++devices.events;
  if (event.kind == InputEvent::kMove) {
    devices.pointer = event.place;
  } else {
    event.place = devices.pointer;
  }
  if (event.kind == InputEvent::kKey || event.kind == InputEvent::kButton) {
    uint8_t& state = devices.keys[event.key & 255];
    // A press leaves 0x81. The release clears only kDown, so GetAsyncKeyState still learns of a
    // press that is over.
    state = event.down ? kDown | 1 : state & 1;
  }
  ThreadState* thread = ThreadFor(event);
  if (!thread) return;
  const bool moves_on = event.kind == InputEvent::kMove && !thread->input.empty() &&
                        thread->input.back().kind == InputEvent::kMove;
  // Moves in a row melt into the latest one, but a press between them keeps its own place. The
  // merged move has a new number, so a thread just working on the old one fails in RemoveEvent and
  // looks again.
  if (moves_on) thread->input.pop_back();
  thread->input.push_back(event);
  thread->doorbell.Ring();
}

// ---- Input is taken

namespace {

struct Hit {
  // Null: nobody wants the mouse at this place.
  Handle window = nullptr;
  int32_t code = HTCLIENT;
};

// Asks the windows at a place, the innermost first. One that returns HTTRANSPARENT lets the next below it
// have the mouse, a disabled one its parent.
Hit FindHit(Handle handle, Point place) {
  // The children are noted under the lock and asked after it, since WM_NCHITTEST runs procedures
  // that may change the windows.
  std::vector<Handle> children;
  {
    DesktopLock lock;
    const Window* window = FindWindow(handle);
    if (!window) return {};
    const Point origin = ClientOrigin(*window);
    const Point inside{place.x - origin.x, place.y - origin.y};
    // Over the frame no child can be hit, because children show only in the client area.
    if (inside.x >= 0 && inside.y >= 0 && inside.x < window->client.Width() &&
        inside.y < window->client.Height()) {
      for (const Window* child = window->first_child; child; child = child->next) {
        if (!(child->style & WS_VISIBLE) || !child->place.Contains(inside)) continue;
        // A disabled backdrop is passed over, so siblings further down the list still get their
        // turn. Any other disabled child ends the search, and its parent is asked after those
        // already noted.
        if (child->style & WS_DISABLED && child->is_backdrop) continue;
        if (child->style & WS_DISABLED) break;
        children.push_back(child->handle);
      }
    }
  }
  for (Handle child : children)
    if (const Hit hit = FindHit(child, place); hit.window) return hit;
  // The children have all declined or there are none. The place goes along in screen coordinates.
  const auto code = static_cast<int32_t>(SendMessageW(handle, WM_NCHITTEST, 0, MakeLong(place.x, place.y)));
  return code == HTTRANSPARENT ? Hit{} : Hit{handle, code};
}

Hit FindMouseTarget(const ThreadState& thread, Point place) {
  if (thread.capture) return {thread.capture, HTCLIENT};
  std::vector<Handle> windows;
  {
    DesktopLock lock;
    for (const Window* window = DesktopWindow().first_child; window; window = window->next) {
      if (!(window->style & WS_VISIBLE) || !window->place.Contains(place)) continue;
      // A window of another thread or a disabled one covers what is below it. With no hit,
      // TakeInput hands the event to DropEvent.
      if (window->thread != &thread || window->style & WS_DISABLED) break;
      windows.push_back(window->handle);
    }
  }
  for (Handle window : windows)
    if (const Hit hit = FindHit(window, place); hit.window) return hit;
  return {};
}

uint64_t PressedKeys(const ThreadState& thread, const InputEvent& event) {
  constexpr struct {
    uint32_t key, bit;
  } kBits[] = {{VK_LBUTTON, MK_LBUTTON},
               {VK_RBUTTON, MK_RBUTTON},
               {VK_MBUTTON, MK_MBUTTON},
               {VK_SHIFT, MK_SHIFT},
               {VK_CONTROL, MK_CONTROL}};
  uint64_t pressed = 0;
  for (const auto& [key, bit] : kBits) {
    // NoteKey has not run yet, so for the button of this very event its own direction counts: a
    // press includes its bit, a release lacks it.
    const bool changes = event.kind == InputEvent::kButton && event.key == key;
    if (changes ? event.down : IsDown(thread, key)) pressed |= bit;
  }
  return pressed;
}

bool AsksForDoubleClicks(Handle handle) {
  DesktopLock lock;
  const Window* window = FindWindow(handle);
  return window && window->window_class->data.style & CS_DBLCLKS;
}

bool IsSecondPress(const ThreadState& thread, const Message& press, bool in_client) {
  const Message& first = thread.last_press;
  // `first` has the number of a single press, in the client area or in the frame, so both presses
  // must fall in the same part. Only in the client area does the class have to ask for double
  // clicks.
  return first.window == press.window && first.message == press.message &&
         press.time - first.time <= kDoubleClickTime && IsSameSpot(press.position, first.position) &&
         (!in_client || AsksForDoubleClicks(press.window));
}

constexpr uint32_t kPress = 0, kRelease = 1, kDoubleClick = 2;  // added to the first number of each button

uint32_t FirstNumber(uint32_t button) {
  // Any button but the left and the right one counts as the middle one.
  return button == VK_LBUTTON ? WM_LBUTTONDOWN : button == VK_RBUTTON ? WM_RBUTTONDOWN : WM_MBUTTONDOWN;
}

Message MakeMouseMessage(const ThreadState& thread, const InputEvent& event, const Hit& hit) {
  Message message{hit.window, WM_MOUSEMOVE, PressedKeys(thread, event), 0, event.time, event.place};
  if (event.kind == InputEvent::kWheel) {
    message.message = WM_MOUSEWHEEL;
    if (event.key == VK_SHIFT) message.wparam |= MK_SHIFT;
    // The keys go into the low half and the turn into the high one: 120 with MK_SHIFT, 4, gives
    // 0x780004. Unlike the other client messages, this one has its place in screen coordinates.
    message.wparam = MakeLong(static_cast<int64_t>(message.wparam), event.turn);
    message.lparam = MakeLong(event.place.x, event.place.y);
    return message;
  }
  const bool in_client = hit.code == HTCLIENT;
  if (event.kind == InputEvent::kButton)
    message.message = FirstNumber(event.key) + (event.down ? kPress : kRelease);
  if (!in_client) {
    // The frame messages lie at a fixed distance, 0x200 - 0xA0 = 0x160, so 0x201, WM_LBUTTONDOWN,
    // becomes 0xA1, WM_NCLBUTTONDOWN. Their wparam is the hit code and not the keys.
    message.message -= WM_MOUSEMOVE - WM_NCMOUSEMOVE;
    message.wparam = static_cast<uint64_t>(hit.code);
  }
  // Must follow the change to frame numbers, since IsSecondPress compares the number with that of
  // the last press.
  if (event.kind == InputEvent::kButton && event.down && IsSecondPress(thread, message, in_client))
    message.message += kDoubleClick;
  Point place = event.place;
  if (in_client) ScreenToClient(hit.window, place);
  message.lparam = MakeLong(place.x, place.y);
  return message;
}

Message MakeKeyMessage(const ThreadState& thread, const InputEvent& event) {
  const bool control = IsDown(thread, VK_CONTROL);
  // The Alt key itself is not yet noted as down when its own press is turned into a message.
  const bool alt = event.key == VK_MENU || IsDown(thread, VK_MENU);
  const bool is_system = !thread.focus || event.key == VK_F10 || (alt && !control);
  const uint32_t number = (event.down ? WM_KEYDOWN : WM_KEYUP) + (is_system ? WM_SYSKEYDOWN - WM_KEYDOWN : 0);
  // Bits 0 to 15 are the repeat count, always 1, and bits 16 to 23 carry the key: 'A', 65, gives
  // 0x410001.
  int64_t details = 1 | int64_t{event.key & 255} << 16;
  if (alt && !control) details |= 1 << 29;
  // The state is the one before this event, so the bit is set for repeats and releases and clear
  // for a first press.
  if (IsDown(thread, event.key)) details |= 1 << 30;
  if (!event.down) details |= int64_t{1} << 31;
  DesktopLock lock;
  const Window* window = FindWindow(thread.focus ? thread.focus : thread.active);
  // A disabled window gets no keys. The message then has no window, and TakeInput drops the event.
  const Handle target = window && IsUsable(*window) ? window->handle : nullptr;
  return {target, number, event.key, details, event.time, event.place};
}

bool RemoveEvent(ThreadState& thread, uint32_t number) {
  DesktopLock lock;
  // False when the event has gone meanwhile, because a procedure took input itself or a newer move
  // replaced it.
  return std::erase_if(thread.input, [=](const InputEvent& event) { return event.number == number; });
}

void NoteKey(ThreadState& thread, const InputEvent& event) {
  uint8_t& state = thread.keys[event.key & 255];
  // Repeats do not flip the toggle. Caps Lock goes from 0 to 0x81 and, released, to 1; the next
  // press gives 0x80 and its release 0.
  if (event.down && !(state & kDown)) state ^= kToggled;
  state = event.down ? state | kDown : state & ~kDown;
  if (event.kind == InputEvent::kKey && event.down) thread.last_key = event;
  if (event.down) thread.alt_alone = event.key == VK_MENU;
}

// Takes an event off the queue for which this thread has no window. It goes to the thread that owns the
// window at its place; where that window is disabled, a press only beeps.
void DropEvent(ThreadState& thread, const InputEvent& event) {
  if (!RemoveEvent(thread, event.number)) return;
  const bool is_press = event.kind == InputEvent::kButton && event.down;
  bool is_refused = false;
  const bool is_release = event.kind == InputEvent::kButton && !event.down;
  // This thread may have taken the press, and without the release the button would stay down in
  // its keys.
  if (is_release) NoteKey(thread, event);  // also when another thread gets it
  if (event.kind != InputEvent::kKey) {
    DesktopLock lock;
    const Window* window = TopLevelAt(event.place);
    if (window && window->thread != &thread) {
      // The other thread gets the event with its number and time unchanged, at the end of its
      // queue.
      window->thread->input.push_back(event);
      window->thread->doorbell.Ring();
      return;
    }
    is_refused = window && window->style & WS_DISABLED;
  }
  // The keys stay right even though no window hears of the event.
  if (event.kind == InputEvent::kKey || is_press) NoteKey(thread, event);
  if (is_press && is_refused) MessageBeep(0);
}

void ActivateByPress(Handle pressed) {
  Handle top_level = nullptr;
  {
    DesktopLock lock;
    if (const Window* window = TopLevelOf(FindWindow(pressed))) top_level = window->handle;
  }
  Activate(top_level, WA_CLICKACTIVE);
}

bool TakeKey(ThreadState& thread, const InputEvent& event, Message& message, bool remove) {
  if (remove && !RemoveEvent(thread, event.number)) return false;
  if (remove) NoteKey(thread, event);
  return message.window;
}

bool TakeMouse(ThreadState& thread, const InputEvent& event, const Hit& hit, Message& message, bool remove) {
  // A mere look changes nothing: no key is noted, no window activated and no cursor set.
  if (!remove) return true;
  if (!RemoveEvent(thread, event.number)) return false;
  const bool is_press = event.kind == InputEvent::kButton && event.down;
  // Comes before activation, so that procedures called from there see the button in its new state.
  if (event.kind == InputEvent::kButton) NoteKey(thread, event);
  if (is_press) {
    const bool is_first = message.message == FirstNumber(event.key) ||
                          message.message == FirstNumber(event.key) - (WM_MOUSEMOVE - WM_NCMOUSEMOVE);
    // After a double click the record is emptied, so a quick third press is a single one again and
    // not another double click.
    thread.last_press = is_first ? message : Message{};
  }
  if (thread.capture) return true;
  if (is_press) ActivateByPress(hit.window);
  SendMessageW(hit.window, WM_SETCURSOR, AsNumber(hit.window), MakeLong(hit.code, message.message));
  // Activation and WM_SETCURSOR run procedures that may destroy the window. The event has left the
  // queue by then, and TakeInput goes on to the next one.
  return IsWindow(hit.window);
}

bool WantsRange(const Wanted& wanted, uint32_t first, uint32_t last) {
  // Two zeros mean no filter. Otherwise it is enough that the ranges overlap; Fits compares the
  // exact number later.
  return (wanted.first | wanted.last) == 0 || (wanted.first <= last && wanted.last >= first);
}

bool Fits(const Wanted& wanted, const Message& message) {
  DesktopLock lock;
  return wanted.HasNumber(message.message) && wanted.HasWindow(message.window);
}

}  // namespace

// Goes through the queue from the oldest event and returns the first that makes a message the
// caller wants. Events that do not fit stay for a later call; those without a window are dropped
// on the way.
bool TakeInput(ThreadState& thread, const Wanted& wanted, Message& message, bool remove) {
  // Sorts out whole kinds first, so that a thread which asks only for keys sends no hit tests.
  const bool wants_keys = WantsRange(wanted, WM_KEYDOWN, WM_SYSKEYUP);
  const bool wants_mouse = WantsRange(wanted, WM_MOUSEFIRST, WM_MOUSELAST) ||
                           WantsRange(wanted, WM_NCMOUSEMOVE, WM_NCMBUTTONDBLCLK);
  // Moves on only past events that stay in the queue. After a drop or a failed take, the same
  // index stands for whatever has followed.
  for (size_t index = 0;;) {
    InputEvent event;
    {
      DesktopLock lock;
      if (index >= thread.input.size()) return false;
      event = thread.input[index];
    }
    const bool is_key = event.kind == InputEvent::kKey;
    if (!(is_key ? wants_keys : wants_mouse)) {
      ++index;
      continue;
    }
    // From here on procedures may run and take input themselves: the event is known by its number only.
    const Hit hit = is_key ? Hit{} : FindMouseTarget(thread, event.place);
    message = is_key ? MakeKeyMessage(thread, event) : MakeMouseMessage(thread, event, hit);
    if (!message.window) {
      DropEvent(thread, event);
    } else if (!Fits(wanted, message)) {
      ++index;
    } else if (is_key ? TakeKey(thread, event, message, remove)
                      : TakeMouse(thread, event, hit, message, remove)) {
      return true;
    }
  }
}

// ---- Cursor and beeps

namespace {

constinit HandleTable<uint32_t> cursors{HandleKind::kCursor};

}  // namespace

Handle LoadCursorW(std::nullptr_t, uint32_t number) {
  const size_t index = CursorIndex(number);
  if (index == std::size(kCursorShapes)) return nullptr;
  // Each shape gets one handle at its first use and keeps it, so handles of the same cursor are
  // equal.
  static Handle loaded[std::size(kCursorShapes)] = {};
  DesktopLock lock;
  Handle& cursor = loaded[index];
  if (!cursor) cursor = cursors.Add(std::make_unique<uint32_t>(number));
  return cursor;
}

Handle SetCursor(Handle cursor) {
  DesktopLock lock;
  Devices& devices = TheDevices();
  // Null is a valid cursor. An unknown handle changes nothing, and the answer is the present
  // cursor in either case.
  if (cursor == devices.cursor || (cursor && !cursors.Find(cursor))) return devices.cursor;
  if (witness) witness->SeeCursorChange();
  WakeViewer();
  return std::exchange(devices.cursor, cursor);
}

uint32_t driver::CursorShape() {
  DesktopLock lock;
  const uint32_t* number = cursors.Find(TheDevices().cursor);
  return number ? *number : 0;
}

bool MessageBeep(uint32_t type) {
  if (witness) witness->HearBeep(type);
  return true;
}

void ResetDevices() {
  DesktopLock lock;
  // The count goes on, since events from before may still wait in the queues and two with the same
  // number would be removed together.
  const uint32_t events = TheDevices().events;
  TheDevices() = {};
  TheDevices().events = events;
}

// ---- Caret: one for each thread, hidden at first. The composed picture shows it.

bool CreateCaret(Handle window, std::nullptr_t, int32_t width, int32_t height) {
  if (!FindOwnWindow(window)) return false;
  // A width or height of 0 becomes 1, so the caret is never without extent.
  ChangeCaret(CurrentThread(), {window, {0, 0, std::clamp(width, 1, 1000), std::clamp(height, 1, 1000)}});
  return true;
}

static ThreadState* ThreadWithCaret(Handle window) {  // null: any window
  ThreadState* thread = CurrentThreadOrNull();
  return thread && thread->caret.window && (!window || window == thread->caret.window) ? thread : nullptr;
}

bool DestroyCaret() {
  ThreadState* thread = ThreadWithCaret(nullptr);
  if (thread) ChangeCaret(*thread, {});
  return thread;
}

bool SetCaretPos(int32_t x, int32_t y) {
  ThreadState* thread = ThreadWithCaret(nullptr);
  if (!thread) return false;
  const Caret& now = thread->caret;
  // Keeps the size and whether it is shown; only the place changes.
  ChangeCaret(*thread, {now.window, BoundedPlace(x, y, now.place.Width(), now.place.Height()), now.is_shown});
  return true;
}

// There is no count of calls: one is enough to show the caret. Null means the caret of this
// thread, whichever window has it.
bool ShowCaret(Handle window) {
  ThreadState* thread = ThreadWithCaret(window);
  if (!thread) return false;
  ChangeCaret(*thread, {thread->caret.window, thread->caret.place, true});
  return true;
}

}  // namespace platform
