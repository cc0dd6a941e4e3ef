// What tests need of the desktop: a user, time, and eyes. Everything works from inside procedures and hooks,
// while a modal window is open.
//
// Keys, mouse and pictures: platform/desktop/driver.h. Fixed metrics, printers, the clipboard:
// platform/desktop/test_hooks.h. Calls that fail: platform/failure_plan.h.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "platform/desktop/driver.h"
#include "platform/desktop/test_hooks.h"
#include "platform/desktop/witness.h"

namespace platform {

struct LoggedBox {
  Handle owner;
  std::u16string title, text;
  uint32_t style;
  int32_t answer;
};
inline constexpr size_t kMostLogged = 256;  // a full log forgets its older half
std::vector<LoggedBox>& MessageBoxLog();
void AnswerNextBoxes(std::vector<int32_t> answers);  // for the next boxes, which are not shown

}  // namespace platform

namespace platform::driver {

// ---- A user. Places are client coordinates of a window, or of the screen for null.

void TypeText(std::u16string_view text);
void Click(Handle window, Point place, uint32_t button = VK_LBUTTON);
void DoubleClick(Handle window, Point place);
void ActivateProcess(bool active);

// ---- Loops and time

// Takes and dispatches messages until there is none. Returns false at a WM_QUIT, which stays in the queue.
bool Pump();
bool PumpUntil(const std::function<bool()>& is_done);  // false when no message is left and it is not done
void PostQuit(uint32_t thread, int32_t code);
void TakeQueueAway(uint32_t thread);  // posting to the thread fails from then on

// The hook is called when a thread would wait in GetMessageW or rests from peeking. While the clock is
// stopped (platform/test_hooks.h), the next timer is then due at once; a thread that would wait for ever gets
// a WM_QUIT and a complaint.
void SetIdleHook(std::function<void()> hook);

// Moves a stopped clock on and delivers the timers that become due, each in its turn.
void AdvanceClock(uint32_t milliseconds);

// ---- Modal windows
//
// When a modal window opens, the hook is called. Then, each time it has nothing more to do, the innermost one
// takes the next step from the queue, so that one script leads through a dialog and all that opens inside it:
//
//   QueueSteps({step::SetText(15, u"Smith"), step::Press(IDOK), step::Press(IDYES)});
//
// When the steps run out and the idle hook does nothing either, the window counts as unanswered: a message
// box takes its default, a dialog gets the command IDCANCEL and then ends with -1, a menu is dismissed, a
// pop-up gets the close command, once. With a viewer they all wait for the user instead.

void SetModalHook(std::function<void(const ModalInfo&)> hook);

using Step = std::function<void(const ModalInfo&)>;  // any function will do, to look or to act
void QueueSteps(std::vector<Step> steps);
size_t StepsLeft();

// Each step does what a user would, with keys and mouse. Where a user could not do it, there is a complaint
// (Complaints). Controls are named by their id, at any depth; the buttons of a message box by their answer.
namespace step {
Step SetText(int32_t id, std::u16string text);  // types it in place of the present text
Step Press(int32_t id);
Step SelectRow(int32_t id, int32_t row);  // of a list box or combo box
Step SelectRows(int32_t id, std::vector<int32_t> rows);
Step DoubleClickRow(int32_t id, int32_t row);
Step ClickColumn(int32_t id, int32_t column);  // its title in a list view
Step Choose(uint32_t command);                 // in the open menu
Step ChoosePath(std::vector<std::u16string> path);
Step Key(uint32_t key, std::vector<uint32_t> with = {});
Step Type(std::u16string text);
Step Post(uint32_t message, uint64_t wparam = 0, int64_t lparam = 0);
Step Wait(uint32_t milliseconds);  // moves the stopped clock on
Step Close();
}  // namespace step

struct MenuChoice {
  uint32_t command;  // the item's command, where `path` is empty
  std::vector<std::u16string>
      path;  // the texts from the outermost menu inwards, without "&" and what follows a tab
};

// The logs keep the latest entries (kMostLogged).
std::vector<LoggedDialog> DialogLog();
std::vector<LoggedMenu> MenuLog();
std::vector<ModalInfo> Unanswered();
// `tell` is called for each window that counts as unanswered; a test may fail in it.
void OnUnanswered(std::function<void(const ModalInfo&)> tell);

// ---- Looking

struct WindowTraits {
  const char16_t* window_class = nullptr;
  const char16_t* text = nullptr;
  int32_t id = -1;
  Handle parent = nullptr;  // at any depth
};
Handle Find(const WindowTraits& traits);  // returns the first in Z order that has all given traits

// Returns one line for each window: class, id, text, style, place; "hidden", "disabled", "focus" where it is
// so.
std::string PrintTree(Handle window = nullptr);

// Returns the rows of a list box, combo box or list view of the calling thread. Tabs stand between the cells
// of a row.
std::vector<std::u16string> Rows(Handle control);
std::vector<int32_t> SelectedRows(Handle control);

// Returns one line for each entry of a menu, sub-menus indented: the text ("-": a separator, "(drawn)": by
// the owner), the command; "checked", "grey", "break" where it is so.
std::string PrintMenu(Handle menu);
uint32_t MenuBarDraws();  // returns the number of calls of DrawMenuBar

Handle ActiveWindow();  // like the next two, of the calling thread
Handle CaptureWindow();
struct CaretInfo {
  Handle window;
  Rect place;
  bool is_shown;
};
CaretInfo Caret();

uint32_t CursorChanges();
uint32_t Beeps(uint32_t type);
int32_t ScrollPosition(Handle window, int32_t bar);
// Returns the colour, as RGB does, of a place in client coordinates.
uint32_t PixelOf(Handle window, Point place);

struct NotedMessage {
  Handle window;
  uint32_t message;
  uint64_t wparam;
  int64_t lparam;
  bool is_posted;       // taken from the queue, not sent
  std::u16string text;  // only for WM_SETTEXT
};
void NoteMessages(bool note);  // starts or stops noting, and forgets what was noted
std::vector<NotedMessage> NotedMessages(Handle window = {});  // null stands for all windows

// Returns the latest kMostLogged things that should not have happened, in order.
std::vector<std::string> Complaints();

// Destroys the windows of the calling thread and forgets queues, input, clipboard, logs, scripts and metrics.
// ResetAll (reset_all.h) does so, too, and also forgets planned failures, colours, fonts and printers.
// Registered classes stay.
void StartOver();

}  // namespace platform::driver
