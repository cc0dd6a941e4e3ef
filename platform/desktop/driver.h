// What tests need of the desktop: a user, time, and eyes. Everything works from inside procedures and hooks,
// while a modal window is open.
//
// Fixed metrics, colours and the record of what is drawn: end of graphics.h. Printers: end of printing.h.
// Calls that fail: platform/failplan.h.
#pragma once

#include <functional>
#include <initializer_list>
#include <string>
#include <vector>

#include "platform/desktop/graphics.h"

namespace platform::driver {

// ---- A user. What he does waits in the queue until the program takes it.

void HoldKey(uint32_t key);
void ReleaseKey(uint32_t key);
void PressKey(uint32_t key, std::initializer_list<uint32_t> with = {});  // `with`: VK_SHIFT, VK_CONTROL ...
void TypeText(std::u16string_view text);

// Places are client coordinates of a window, or of the screen for null.
void MoveMouse(Handle window, Point place);
void HoldButton(uint32_t button = VK_LBUTTON);
void ReleaseButton(uint32_t button = VK_LBUTTON);
void Click(Handle window, Point place, uint32_t button = VK_LBUTTON);
void DoubleClick(Handle window, Point place);
void TurnWheel(int32_t notches);  // above 0: away from the user

void ActivateProcess(bool active);
bool LogOff();  // false when a window refuses

// ---- Loops and time

// Takes and dispatches messages until there is none. False for a WM_QUIT, which stays in the queue.
bool Pump();
bool PumpUntil(const std::function<bool()>& is_done);  // false when nothing more comes before that
void PostQuit(uint32_t thread, int32_t code);
void TakeQueueAway(uint32_t thread);  // posting to it fails from then on

// Called when a thread would wait in GetMessageW or rests from peeking. While the clock is stopped
// (platform/clock.h), the next timer is then due at once; a thread that would wait for ever gets a WM_QUIT
// and a complaint.
void SetIdleHook(std::function<void()> hook);

// Moves a stopped clock on and delivers the timers that become due, each in its turn.
void AdvanceClock(uint32_t milliseconds);

// ---- Settings

void SetMetric(int32_t index, int32_t value);  // SM_ numbers
void SetDialogBaseUnits(int32_t horizontal, int32_t vertical);
void SetMonitors(const std::vector<MonitorInfo>& monitors);

// ---- Looking

struct WindowTraits {
  const char16_t* window_class = nullptr;
  const char16_t* text = nullptr;
  int32_t id = -1;
  Handle parent = nullptr;  // at any depth
};
Handle Find(const WindowTraits& traits);  // the first in Z order that has all that are given

// One line for each window: class, id, text, style, place; "hidden", "disabled", "focus" where it is so.
std::string PrintTree(Handle window = nullptr);

Handle ActiveWindow();  // these three of the calling thread
Handle CaptureWindow();
struct CaretInfo {
  Handle window;
  Rect place;
  bool is_shown;
};
CaretInfo Caret();

uint32_t CursorShape();  // IDC_ number, 0: none
uint32_t CursorChanges();
uint32_t Beeps(uint32_t type);

// What a window shows, with its frame and children; for null the whole desktop.
Picture TakePicture(Handle window = nullptr);
bool SavePicture(const char* path, Handle window = nullptr);  // a PNG file; the host's path
uint32_t PixelOf(Handle window, Point place);                 // client coordinates; a colour as of RGB

struct NotedMessage {
  Handle window;
  uint32_t message;
  uint64_t wparam;
  int64_t lparam;
  bool is_posted;       // taken from the queue, not sent
  std::u16string text;  // of WM_SETTEXT
};
void NoteMessages(bool note);                                 // forgets what it has noted
std::vector<NotedMessage> NotedMessages(Handle window = {});  // null: of all windows

// What should not happen, in the order in which it did.
std::vector<std::string> Complaints();

// Destroys the windows of the calling thread and forgets everything but registered classes. ResetAll
// (platform/testhooks.h) does so, too.
void StartOver();

}  // namespace platform::driver
