/*
 * Plays the user, the passing of time and the onlooker for tests of the desktop. One static Driver
 * registers itself as the desktop's witness; the desktop calls it, and it either records what it
 * hears in the shared Notes or takes from them the hooks, steps and answers that a test has
 * prepared. The functions in the driver namespace make input, run the message loop, move the clock
 * and describe windows, menus and pixels as text or values. StartOver clears the calling thread's
 * desktop state and then the notes, so a test must read its logs before that.
 */
#include "tests/support/desktop_driver.h"

#include <map>

#include "platform/clock.h"
#include "platform/code_page.h"
#include "platform/desktop/controls/list_box.h"
#include "platform/desktop/dialogs/dialog.h"
#include "platform/desktop/dialogs/modal.h"
#include "platform/desktop/menus/menu.h"
#include "platform/desktop/windows/clipboard.h"
#include "platform/desktop/windows/window.h"
#include "platform/test_hooks.h"
#include "platform/text.h"

namespace platform {
namespace {

using driver::ModalInfo;

// The first group is what a test prepares, the second what the witness has seen. Both go back to
// empty together when StartOver assigns a new value.
struct Notes {
  std::function<void()> idle_hook;
  std::function<void(const ModalInfo&)> modal_hook, on_unanswered;
  std::deque<driver::Step> steps;
  std::deque<int32_t> next_answers;

  std::vector<ModalInfo> unanswered;
  std::vector<LoggedBox> boxes;
  std::vector<driver::LoggedDialog> dialogs;
  std::vector<driver::LoggedMenu> menus;
  std::vector<std::string> complaints;
  std::vector<driver::NotedMessage> messages;
  uint32_t menu_bar_draws = 0, cursor_changes = 0;
  std::map<uint32_t, uint32_t> beeps;
};

Notes& notes = *new Notes;  // guarded by DesktopLock; never deleted, since windows may outlive the tests
// Kept outside Notes and atomic, so that SeeMessage can test it for every message without taking
// the lock.
std::atomic<bool> notes_messages{false};

constexpr uint32_t kMostPumped = 1'000'000;  // a window that keeps itself busy for ever fails the test

template <class Entry>
void AddToLog(std::vector<Entry>& log, Entry entry) {
  DesktopLock lock;
  // A full log drops its oldest entries and keeps the newest kMostLogged / 2, so an index into a
  // log does not stay valid for ever.
  if (log.size() >= kMostLogged) log.erase(log.begin(), log.end() - kMostLogged / 2);
  log.push_back(std::move(entry));
}

template <class Value>
Value Read(Value Notes::*member) {
  // The copy is made under the lock and used after it, so a hook runs without this lock and may
  // even replace itself.
  DesktopLock lock;
  return notes.*member;
}

template <class Value>
Value TakeFirst(std::deque<Value>& queue) {  // returns an empty value when there is none
  DesktopLock lock;
  if (queue.empty()) return {};
  Value first = std::move(queue.front());
  queue.pop_front();
  return first;
}

class Driver final : public Witness {
 public:
  Driver() { witness = this; }

  bool ActsWhenIdle() override { return Read(&Notes::idle_hook) != nullptr; }
  void ActWhenIdle() override {
    // A hook that runs a message loop can become idle again inside itself. The flag stops that
    // recursion, and being per thread it does not hold back other threads.
    static thread_local bool is_running = false;
    const std::function<void()> hook = Read(&Notes::idle_hook);
    if (!hook || is_running) return;
    is_running = true;
    hook();
    is_running = false;
  }
  bool CanAnswer() override {
    DesktopLock lock;
    // Answers prepared with AnswerNextBoxes do not count here; they are fetched separately through
    // AnswerBox, which gives 0 when none is left.
    return notes.modal_hook || !notes.steps.empty() || notes.idle_hook;
  }
  bool TakeStep(const ModalInfo& info) override {
    // The step leaves the queue before it runs, so steps that it adds with DoNext come directly
    // after it.
    const driver::Step step = TakeFirst(notes.steps);
    if (step) step(info);
    return step != nullptr;
  }
  int32_t AnswerBox() override { return TakeFirst(notes.next_answers); }

  void SeeMessage(const Window& window, const Message& message, bool is_posted) override {
    if (notes_messages.load(std::memory_order_relaxed)) Note(window, message, is_posted);
  }
  void SeeOpened(const ModalInfo& info) override {
    if (const auto hook = Read(&Notes::modal_hook)) hook(info);
  }
  void SeeUnanswered(const ModalInfo& info) override {
    // Logged before the callback, which can therefore already find this window in Unanswered().
    AddToLog(notes.unanswered, info);
    if (const auto tell = Read(&Notes::on_unanswered)) tell(info);
  }
  void SeeBox(Handle owner, const char16_t* title, const char16_t* text, uint32_t style,
              int32_t answer) override {
    try {
      AddToLog(notes.boxes, {owner, title, text, style, answer});
    } catch (const std::bad_alloc&) {  // a test has used up the memory
    }
  }
  void SeeDialog(driver::LoggedDialog dialog) override { AddToLog(notes.dialogs, dialog); }
  void SeeMenu(driver::LoggedMenu menu) override { AddToLog(notes.menus, std::move(menu)); }
  void SeeMenuBarDrawn() override { ++notes.menu_bar_draws; }
  void SeeCursorChange() override { ++notes.cursor_changes; }
  void HearBeep(uint32_t type) override {
    DesktopLock lock;
    ++notes.beeps[type];
  }
  void HearComplaint(const char* text) override { AddToLog(notes.complaints, std::string(text)); }

 private:
  static bool TellsKey(uint32_t message) {
    // WM_GETDLGCODE lies outside the range of key messages but carries the pressed key in wparam,
    // so it would give away typed characters too.
    return (message >= WM_KEYFIRST && message <= WM_KEYLAST) || message == WM_GETDLGCODE;
  }

  static void Note(const Window& window, const Message& message, bool is_posted) {
    driver::NotedMessage note{message.window, message.message, message.wparam, message.lparam, is_posted, {}};
    const bool is_secret = window.control && window.control->HidesText();
    // Messages to a control that hides its text are still noted, but without the key and without
    // the text, so a failing test does not print a password.
    if (is_secret && TellsKey(message.message)) note.wparam = note.lparam = 0;
    // The text is copied now, because the pointer in lparam need not outlive the message.
    if (message.message == WM_SETTEXT && message.lparam && !is_secret)
      note.text = reinterpret_cast<const char16_t*>(message.lparam);
    DesktopLock lock;
    notes.messages.push_back(std::move(note));
  }
} the_driver;

}  // namespace

// Unlike the logs below, this is the live vector and no copy. A caller can clear it, but a later
// box may move its elements.
std::vector<LoggedBox>& MessageBoxLog() { return notes.boxes; }

void AnswerNextBoxes(std::vector<int32_t> answers) {
  DesktopLock lock;
  // Replaces answers left from an earlier call, whereas QueueSteps appends.
  notes.next_answers.assign(answers.begin(), answers.end());
}

namespace driver {

// ---- A user

void TypeText(std::u16string_view text) {
  for (char16_t character : text) {
    uint32_t key;
    bool shift;
    // The key and the shift state are set by FindKey and are read only if it succeeds. A character
    // without a key travels as VK_PACKET, which carries the UTF-16 unit itself.
    if (!FindKey(character, key, shift)) {
      PostInput({.kind = InputEvent::kKey, .down = true, .key = VK_PACKET, .character = character});
      ReleaseKey(VK_PACKET);
    } else if (shift) {
      PressKey(key, {VK_SHIFT});
    } else {
      PressKey(key);
    }
  }
}

void Click(Handle window, Point place, uint32_t button) {
  MoveMouse(window, place);
  HoldButton(button);
  ReleaseButton(button);
}

void DoubleClick(Handle window, Point place) {
  Click(window, place);
  // The second press follows without another mouse movement and without moving the clock here,
  // since distance and time decide whether two presses make a double click.
  HoldButton();
  ReleaseButton();
}

void ActivateProcess(bool active) { TellTopLevelWindows(WM_ACTIVATEAPP, active); }

// ---- Loops and time

bool PumpUntil(const std::function<bool()>& is_done) {
  // The condition is checked before each message, also before the first. The result is false if
  // the queue runs empty, a quit arrives or the limit is reached before the condition holds.
  for (uint32_t count = 0; !is_done(); ++count) {
    Message message;
    if (!PeekMessageW(message, nullptr, 0, 0, PM_REMOVE)) return false;
    if (message.message == WM_QUIT) {
      // The quit has been taken off the queue, so it is posted again for the loops further out,
      // and for Pump, which reports it.
      PostQuitMessage(static_cast<int32_t>(message.wparam));
      return false;
    }
    // By now 1,000,000 messages have been dispatched; the one just fetched is dropped.
    if (count == kMostPumped) {
      the_driver.HearComplaint("the messages did not end");
      return false;
    }
    TranslateMessage(message);
    DispatchMessageW(message);
  }
  return true;
}

bool Pump() {
  // The condition never holds, so this runs until the queue is empty or the loop gives up.
  PumpUntil([] { return false; });
  DesktopLock lock;
  return !CurrentThread().quits;
}

void PostQuit(uint32_t id, int32_t code) {
  DesktopLock lock;
  if (ThreadState* thread = FindThread(id)) thread->Quit(code);
}

void TakeQueueAway(uint32_t id) {
  DesktopLock lock;
  // This lasts until StartOver runs on that same thread.
  if (ThreadState* thread = FindThread(id)) thread->refuses_posts = true;
}

void SetIdleHook(std::function<void()> hook) {
  DesktopLock lock;
  notes.idle_hook = std::move(hook);
}

void AdvanceClock(uint32_t milliseconds) {
  // Time goes forward in steps from one due timer to the next, so that a timer sees the clock at
  // its own due time. With 100 ms to go and a timer due in 30, the clock moves by 30, the messages
  // run, and the loop goes on with the remaining 70. The sum may wrap around, which does no harm,
  // since only differences are used.
  const uint32_t end = GetTickCount() + milliseconds;
  for (;;) {
    const uint32_t left = end - GetTickCount();
    // If the clock is already 5 past the end, the unsigned difference is 4294967291, far more than
    // was asked for.
    if (left > milliseconds) return;  // a procedure has let more time pass
    uint32_t step = left;
    {
      DesktopLock lock;
      // The signed difference makes a timer that is overdue by 10 count as -10, which becomes a
      // step of 0: its messages run before any time passes.
      for (const Timer& timer : CurrentThread().timers)
        step = std::min(step,
                        static_cast<uint32_t>(std::max(0, static_cast<int32_t>(timer.due - GetTickCount()))));
    }
    MoveClock(step);
    // After a quit no more messages are run, so the rest of the time passes in one move.
    if (!Pump()) return MoveClock(std::min(end - GetTickCount(), left - step));
    // Checked after pumping, so timers due exactly at the end still run, and advancing by 0 pumps
    // once.
    if (step == left) return;
  }
}

// ---- Looking

namespace {

std::u16string TextOf(Handle window) {
  std::u16string text;
  // The text is read on the thread that owns the window. A control that hides its text yields an
  // empty one, so PrintTree does not show it and Find cannot match it.
  RunOnThreadOf(window, [&] {
    if (const Control* control = ControlOf(window); !control || !control->HidesText())
      text = WindowText(window);
    return 0;
  });
  return text;
}

std::u16string ClassOf(Handle window) {
  char16_t name[256];
  // The name is filled in while the length is being computed, before the string copies it. A
  // length of 0 gives an empty name.
  return {name, static_cast<size_t>(GetClassNameW(window, name, 256))};
}

bool Has(Handle window, const WindowTraits& traits) {
  // A trait that is not set, or an id of -1, matches every window. The text comes last because it
  // needs the window's own thread.
  return (!traits.window_class || EqualNoCase(ClassOf(window), traits.window_class)) &&
         (traits.id == -1 || GetDlgCtrlID(window) == traits.id) &&
         (!traits.text || TextOf(window) == traits.text);
}

Handle FindBelow(Handle parent, const WindowTraits& traits) {
  // Goes depth first: a child, then everything below it, then its next sibling. The parent itself
  // is not tested.
  for (Handle child = GetWindow(parent, GW_CHILD); child; child = GetWindow(child, GW_HWNDNEXT)) {
    if (Has(child, traits)) return child;
    if (Handle found = FindBelow(child, traits)) return found;
  }
  return nullptr;
}

void PrintWindow(Handle window, int depth, std::string& tree) {
  Rect place{};
  {
    // The lock covers just the copy of the place. TextOf below works on the window's thread, which
    // may need the lock itself.
    DesktopLock lock;
    if (const Window* found = FindWindow(window)) place = found->place;
  }
  char numbers[100];
  snprintf(numbers, sizeof numbers, "\" %X %d,%d %dx%d",
           static_cast<uint32_t>(GetWindowLongW(window, GWL_STYLE)), place.left, place.top, place.Width(),
           place.Height());
  // A visible child button at 10,20 to 90,44 gives, indented by two blanks: Button 7 "OK" 50000000
  // 10,20 80x24. The style is in hexadecimal, and the states follow it.
  tree.append(static_cast<size_t>(2 * depth), ' ').append(Utf8(ClassOf(window))).append(" ");
  tree.append(std::to_string(GetDlgCtrlID(window)))
      .append(" \"")
      .append(Utf8(TextOf(window)))
      .append(numbers);
  if (!IsWindowVisible(window)) tree += " hidden";
  if (!IsWindowEnabled(window)) tree += " disabled";
  if (window == GetFocus()) tree += " focus";
  tree += "\n";
  for (Handle child = GetWindow(window, GW_CHILD); child; child = GetWindow(child, GW_HWNDNEXT))
    PrintWindow(child, depth + 1, tree);
}

void PrintEntries(Handle handle, size_t depth, std::string& text) {
  // Works on a copy of the menu, so the entries stay valid during the recursion.
  const std::optional<Menu> menu = CopyOfMenu(handle);
  if (!menu) return;
  for (const MenuEntry& entry : menu->entries) {
    text.append(2 * depth, ' ');
    text += entry.IsSeparator() ? "-" : entry.flags & MF_OWNERDRAW ? "(drawn)" : Utf8(entry.text);
    // An entry that opens a popup shows no command; its own entries follow one level deeper.
    if (!entry.popup && !entry.IsSeparator()) text.append(" ").append(std::to_string(entry.command));
    if (entry.flags & MF_CHECKED) text += " checked";
    if (entry.flags & MF_GRAYED) text += " grey";
    if (entry.flags & MF_MENUBARBREAK) text += " break";
    text += "\n";
    PrintEntries(entry.popup, depth + 1, text);
  }
}

const RowControl* FindRows(Handle control) {
  // For a combo box the rows are in its list, and any other control is tried itself. The result is
  // null if neither holds rows, and callers then return an empty list.
  const Handle list = ListOfComboBox(control);
  return FindControl<RowControl>(list ? list : control);
}

}  // namespace

Handle Find(const WindowTraits& traits) {
  return FindBelow(traits.parent ? traits.parent : GetDesktopWindow(), traits);
}

std::string PrintTree(Handle window) {
  std::string tree;
  if (window) {
    PrintWindow(window, 0, tree);
  } else {
    for (Handle top_level : TopLevelWindows()) PrintWindow(top_level, 0, tree);
  }
  return tree;
}

std::string PrintMenu(Handle menu) {
  std::string text;
  PrintEntries(menu, 0, text);
  return text;
}

std::vector<std::u16string> Rows(Handle control) {
  const RowControl* list = FindRows(control);
  std::vector<std::u16string> texts(list ? list->Count() : 0);
  // Cells are joined by tabs, so a row with the cells "a" and "b" becomes "a", a tab and "b".
  for (int32_t row = 0; list && row < list->Count(); ++row)
    for (int32_t column = 0; column < list->Columns(); ++column)
      texts[row].append(column ? u"\t" : u"").append(list->CellText(row, column));
  return texts;
}

std::vector<int32_t> SelectedRows(Handle control) {
  const RowControl* list = FindRows(control);
  std::vector<int32_t> selected;
  for (int32_t row = 0; list && row < list->Count(); ++row)
    if (list->IsSelected(row)) selected.push_back(row);
  return selected;
}

Handle ActiveWindow() {
  // Looks at the calling thread alone, so another thread's active window does not show up here.
  const ThreadState* thread = CurrentThreadOrNull();
  return thread ? thread->active : nullptr;
}

Handle CaptureWindow() {
  const ThreadState* thread = CurrentThreadOrNull();
  return thread ? thread->capture : nullptr;
}

CaretInfo Caret() {
  const ThreadState* thread = CurrentThreadOrNull();
  if (!thread) return {};
  return {thread->caret.window, thread->caret.place, thread->caret.is_shown};
}

int32_t ScrollPosition(Handle window, int32_t bar) {
  ScrollInfo info;
  return GetScrollInfo(window, bar, info) ? info.position : 0;
}

uint32_t PixelOf(Handle handle, Point place) {
  const Picture picture = TakePicture(handle);
  {
    DesktopLock lock;
    // The place counts from the client area, the picture from the window's corner. With the client
    // area at 2,20 the place 5,5 becomes 7,25, which in a picture 100 wide is pixel 2507. A handle
    // that is no window keeps its place unchanged.
    if (const Window* window = FindWindow(handle))
      place = {place.x + window->client.left, place.y + window->client.top};
  }
  if (!Rect{0, 0, picture.width, picture.height}.Contains(place)) return kNoColor;
  const uint32_t pixel = picture.pixels[static_cast<size_t>(int64_t{place.y} * picture.width + place.x)];
  // The picture has red in the high byte and RGB puts it in the low one: 0xFF8000 becomes
  // 0x0080FF.
  return RGB(pixel >> 16 & 0xFF, pixel >> 8 & 0xFF, pixel & 0xFF);
}

void NoteMessages(bool note) {
  DesktopLock lock;
  // Switching off clears the notes as well, so read them first.
  notes.messages.clear();
  notes_messages = note;
}

std::vector<NotedMessage> NotedMessages(Handle window) {
  std::vector<NotedMessage> messages = Read(&Notes::messages);
  if (window) std::erase_if(messages, [=](const NotedMessage& message) { return message.window != window; });
  return messages;
}

std::vector<std::string> Complaints() { return Read(&Notes::complaints); }
std::vector<ModalInfo> Unanswered() { return Read(&Notes::unanswered); }
std::vector<LoggedDialog> DialogLog() { return Read(&Notes::dialogs); }
std::vector<LoggedMenu> MenuLog() { return Read(&Notes::menus); }
uint32_t MenuBarDraws() { return Read(&Notes::menu_bar_draws); }
uint32_t CursorChanges() { return Read(&Notes::cursor_changes); }
// The index works on a copy of the map, so asking for a type never heard gives 0 and adds nothing
// to the notes.
uint32_t Beeps(uint32_t type) { return Read(&Notes::beeps)[type]; }

// ---- Modal windows

void SetModalHook(std::function<void(const ModalInfo&)> hook) {
  DesktopLock lock;
  notes.modal_hook = std::move(hook);
}

void OnUnanswered(std::function<void(const ModalInfo&)> tell) {
  DesktopLock lock;
  notes.on_unanswered = std::move(tell);
}

void QueueSteps(std::vector<Step> steps) {
  DesktopLock lock;
  notes.steps.insert(notes.steps.end(), steps.begin(), steps.end());
}

size_t StepsLeft() {
  DesktopLock lock;
  return notes.steps.size();
}

namespace step {

void DoNext(std::vector<Step> steps) {
  DesktopLock lock;
  // With C waiting, adding A and B gives A, B, C.
  notes.steps.insert(notes.steps.begin(), steps.begin(), steps.end());
}

}  // namespace step

void StartOver() {
  // Goes first, so that the hook does not run while the windows are being destroyed.
  SetIdleHook(nullptr);
  if (ThreadState* thread = CurrentThreadOrNull()) {
    // Done before taking the lock, since window procedures run here, and before the queues are
    // cleared, so that whatever they post disappears too.
    DestroyOwnWindows();
    DesktopLock lock;
    thread->posted.clear();
    thread->input.clear();
    thread->timers.clear();
    thread->quits = thread->refuses_posts = false;
    thread->focus = thread->active = thread->capture = nullptr;
    std::fill(std::begin(thread->keys), std::end(thread->keys), uint8_t{0});
    thread->last_press = {};
    thread->last_key = {};
    thread->last_place = {};
    thread->empty_peeks = thread->rests = 0;
    // The thread's caret is already empty when the old one is passed on.
    CaretChanged(std::exchange(thread->caret, {}));
    thread->alt_alone = false;
  }
  ResetClipboard();
  ResetDevices();
  ResetMetrics();
  DesktopLock lock;
  // Comes last, so that whatever the cleaning up itself recorded is forgotten too.
  notes = {};
}

}  // namespace driver
}  // namespace platform
