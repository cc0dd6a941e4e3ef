// What tests need of the desktop: a user, time, and eyes. Everything works from inside procedures and hooks,
// while a modal window is open.
//
// Fixed metrics, colours and the record of what is drawn: end of graphics.h. Printers: end of printing.h.
// Calls that fail: platform/failure_plan.h.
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
void PressDeadKey(char16_t accent);  // gives WM_DEADCHAR; the accented letter is typed afterwards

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

// ---- Modal windows
//
// When one opens, the hook is told. Then, each time it has nothing more to do, the innermost one takes the
// next step from the queue, so that one script leads through a dialog and all that opens inside it:
//
//   QueueSteps({step::SetText(15, u"Smith"), step::Press(IDOK), step::Press(IDYES)});
//
// When the steps run out and the idle hook does nothing either, it is unanswered: a message box takes its
// default, a dialog gets the command IDCANCEL and then ends with -1, a menu is dismissed, a pop-up gets the
// close command, once. With a viewer they all wait for the user instead.

enum class ModalKind {
  kDialog,
  kMessageBox,
  kMenu,
  kPrinterProperties,
  kPopup,  // the program waits in a loop of its own while its active window is a pop-up with a caption
};
struct ModalInfo {
  ModalKind kind;
  Handle window;        // of a menu: its owner
  uint32_t number = 0;  // of a dialog's template
  std::u16string title = {}, text = {};
  Handle menu = nullptr;
};
void SetModalHook(std::function<void(const ModalInfo&)> hook);

using Step = std::function<void(const ModalInfo&)>;  // any function will do, to look or to act
void QueueSteps(std::vector<Step> steps);
size_t StepsLeft();

// Each does what a user would, with keys and mouse. Where he could not, there is a complaint. Controls are
// named by their id, at any depth; the buttons of a message box by their answer.
namespace step {
Step SetText(int32_t id, std::u16string text);  // types it over what is there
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
Step Wait(uint32_t milliseconds);  // of the stopped clock
Step Close();
}  // namespace step

struct MenuChoice {
  uint32_t command;  // when there is no path
  std::vector<std::u16string>
      path;  // texts from the outermost menu inwards, without "&" and what follows a tab
};

// The logs keep the latest entries (kMostLogged). That of message boxes: desktop.h.
struct LoggedDialog {
  uint32_t number;
  int64_t value;
  bool operator==(const LoggedDialog&) const = default;
};
struct LoggedMenu {
  std::vector<std::u16string> entries;  // all that were shown
  uint32_t choice;                      // 0: dismissed
};
std::vector<LoggedDialog> DialogLog();
std::vector<LoggedMenu> MenuLog();
std::vector<ModalInfo> Unanswered();
void OnUnanswered(std::function<void(const ModalInfo&)> tell);  // where a test lets itself fail

// ---- Settings

void SetMetric(int32_t index, int32_t value);  // SM_ numbers
void SetDialogBaseUnits(int32_t horizontal, int32_t vertical);
void SetMonitors(const std::vector<MonitorInfo>& monitors);

// The clipboard, as another program uses it. The bytes of CF_BITMAP are those of CF_DIB.
void SetClipboard(uint32_t format, std::span<const uint8_t> bytes);  // in the place of all that is there
std::vector<uint8_t> ReadClipboard(uint32_t format);                 // empty when there is none
void SetClipboardText(std::u16string_view text);
std::u16string ClipboardText();
void HoldClipboard(bool hold);  // open, so that nobody else can open it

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

// Of a list box, combo box or list view of the calling thread. Tabs stand between the cells of a row.
std::vector<std::u16string> Rows(Handle control);
std::vector<int32_t> SelectedRows(Handle control);
std::u16string StatusText(Handle status_bar, uint32_t part);

// One line for each entry, sub-menus indented: the text ("-": a separator, "(drawn)": by the owner), the
// command; "checked", "grey", "break" where it is so.
std::string PrintMenu(Handle menu);
uint32_t MenuBarDraws();  // calls of DrawMenuBar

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

// What a window shows, with its frame and children; for null the whole desktop and the cursor.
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

// What should not happen, in the order in which it did (the latest kMostLogged).
std::vector<std::string> Complaints();

// Destroys the windows of the calling thread and forgets queues, input, clipboard, logs, scripts and metrics.
// ResetAll (platform/test_hooks.h) does so, too, and also forgets planned failures, colours, fonts and
// printers. Registered classes stay.
void StartOver();

}  // namespace platform::driver
