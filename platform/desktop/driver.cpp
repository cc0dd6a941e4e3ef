// The settings stand beside what they change (placement.cpp), cursor and beeps in input.cpp.
#include "platform/desktop/driver.h"

#include <fstream>

#include "platform/clock.h"
#include "platform/code_page.h"
#include "platform/desktop/dialogs/dialog.h"
#include "platform/desktop/dialogs/modal.h"
#include "platform/desktop/windows/clipboard.h"
#include "platform/desktop/windows/window.h"
#include "platform/test_hooks.h"
#include "platform/text.h"

namespace platform {

std::atomic<bool> notes_messages{false};

namespace {

struct Notes {
  std::vector<driver::NotedMessage> messages;
  std::vector<std::string> complaints;
  std::function<void()> idle_hook;
};

Notes& TheNotes() {  // under the lock
  static auto& notes = *new Notes;
  return notes;
}

constexpr uint32_t kMostPumped = 1'000'000;  // a window that keeps itself busy for ever fails the test

bool TellsKey(uint32_t message) {
  return (message >= WM_KEYFIRST && message <= WM_KEYLAST) || message == WM_GETDLGCODE;
}

const ResetStep reset{[](std::vector<std::string>&) { driver::StartOver(); }};

}  // namespace

void NoteMessage(const Window& window, const Message& message, bool is_posted) {
  driver::NotedMessage note{message.window, message.message, message.wparam, message.lparam, is_posted, {}};
  const bool is_secret = window.control && window.control->HidesText();
  if (is_secret && TellsKey(message.message)) {
    note.wparam = 0;
    note.lparam = 0;
  }
  if (message.message == WM_SETTEXT && message.lparam && !is_secret)
    note.text = reinterpret_cast<const char16_t*>(message.lparam);
  DesktopLock lock;
  TheNotes().messages.push_back(std::move(note));
}

void Complain(const char* text) {
  DesktopLock lock;
  AddToLog(TheNotes().complaints, std::string(text));
}

bool HasIdleHook() {
  DesktopLock lock;
  return TheNotes().idle_hook != nullptr;
}

void RunIdleHook() {
  static thread_local bool is_running = false;
  std::function<void()> hook;
  {
    DesktopLock lock;
    hook = TheNotes().idle_hook;
  }
  if (!hook || is_running) return;
  is_running = true;
  hook();
  is_running = false;
}

namespace driver {

// ---- A user

void HoldKey(uint32_t key) { PostInput({.kind = InputEvent::kKey, .down = true, .key = key}); }
void ReleaseKey(uint32_t key) { PostInput({.kind = InputEvent::kKey, .key = key}); }

void PressKey(uint32_t key, std::initializer_list<uint32_t> with) {
  for (uint32_t held : with) HoldKey(held);
  HoldKey(key);
  ReleaseKey(key);
  for (uint32_t held : with) ReleaseKey(held);
}

void TypeText(std::u16string_view text) {
  for (char16_t character : text) {
    uint32_t key;
    bool shift;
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

void PressDeadKey(char16_t accent) {
  PostInput({.kind = InputEvent::kKey, .down = true, .key = VK_PACKET, .character = accent, .is_dead = true});
  ReleaseKey(VK_PACKET);
}

void MoveMouse(Handle window, Point place) {
  if (window) ClientToScreen(window, place);
  PostInput({.kind = InputEvent::kMove, .place = place});
}

void HoldButton(uint32_t button) { PostInput({.kind = InputEvent::kButton, .down = true, .key = button}); }
void ReleaseButton(uint32_t button) { PostInput({.kind = InputEvent::kButton, .key = button}); }

void Click(Handle window, Point place, uint32_t button) {
  MoveMouse(window, place);
  HoldButton(button);
  ReleaseButton(button);
}

void DoubleClick(Handle window, Point place) {
  Click(window, place);
  HoldButton();
  ReleaseButton();
}

void TurnWheel(int32_t notches) { PostInput({.kind = InputEvent::kWheel, .turn = 120 * notches}); }

void ActivateProcess(bool active) { TellTopLevelWindows(WM_ACTIVATEAPP, active); }

bool LogOff() {
  for (Handle window : TopLevelWindows())
    if (!SendMessageW(window, WM_QUERYENDSESSION, 0, 0) && IsWindow(window)) return false;
  return true;
}

// ---- Loops and time

bool PumpUntil(const std::function<bool()>& is_done) {
  for (uint32_t count = 0; !is_done(); ++count) {
    Message message;
    if (!PeekMessageW(message, nullptr, 0, 0, PM_REMOVE)) return false;
    if (message.message == WM_QUIT) {
      PostQuitMessage(static_cast<int32_t>(message.wparam));
      return false;
    }
    if (count == kMostPumped) {
      Complain("the messages did not end");
      return false;
    }
    TranslateMessage(message);
    DispatchMessageW(message);
  }
  return true;
}

bool Pump() {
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
  if (ThreadState* thread = FindThread(id)) thread->refuses_posts = true;
}

void SetIdleHook(std::function<void()> hook) {
  DesktopLock lock;
  TheNotes().idle_hook = std::move(hook);
}

void AdvanceClock(uint32_t milliseconds) {
  const uint32_t end = GetTickCount() + milliseconds;
  for (;;) {
    const uint32_t left = end - GetTickCount();
    if (left > milliseconds) return;  // a procedure has let more time pass
    uint32_t step = left;
    {
      DesktopLock lock;
      for (const Timer& timer : CurrentThread().timers)
        step = std::min(step,
                        static_cast<uint32_t>(std::max(0, static_cast<int32_t>(timer.due - GetTickCount()))));
    }
    MoveClock(step);
    if (!Pump()) return MoveClock(std::min(end - GetTickCount(), left - step));
    if (step == left) return;
  }
}

// ---- Looking

namespace {

std::u16string TextOf(Handle window) {
  std::u16string text;
  RunOnThreadOf(window, [&] {
    if (const Control* control = ControlOf(window); !control || !control->HidesText())
      text = WindowText(window);
    return 0;
  });
  return text;
}

std::u16string ClassOf(Handle window) {
  char16_t name[256];
  return {name, static_cast<size_t>(GetClassNameW(window, name, 256))};
}

bool Has(Handle window, const WindowTraits& traits) {
  return (!traits.window_class || EqualNoCase(ClassOf(window), traits.window_class)) &&
         (traits.id == -1 || GetDlgCtrlID(window) == traits.id) &&
         (!traits.text || TextOf(window) == traits.text);
}

Handle FindBelow(Handle parent, const WindowTraits& traits) {
  for (Handle child = GetWindow(parent, GW_CHILD); child; child = GetWindow(child, GW_HWNDNEXT)) {
    if (Has(child, traits)) return child;
    if (Handle found = FindBelow(child, traits)) return found;
  }
  return nullptr;
}

void PrintWindow(Handle window, int depth, std::string& tree) {
  Rect place{};
  {
    DesktopLock lock;
    if (const Window* found = FindWindow(window)) place = found->place;
  }
  char numbers[100];
  snprintf(numbers, sizeof numbers, "\" %X %d,%d %dx%d",
           static_cast<uint32_t>(GetWindowLongW(window, GWL_STYLE)), place.left, place.top, place.Width(),
           place.Height());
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

Handle ActiveWindow() {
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
  return {thread->caret.window, thread->caret.place, thread->caret.window && thread->caret.hides == 0};
}

Picture TakePicture(Handle window) {
  if (window) return ReadWindow(window);
  Picture picture = ComposeDesktop();
  AddCursor(picture);
  return picture;
}

bool SavePicture(const char* path, Handle window) {
  const std::vector<uint8_t> bytes = WritePng(TakePicture(window));
  std::ofstream file(path, std::ios::binary);
  file.write(reinterpret_cast<const char*>(bytes.data()), static_cast<std::streamsize>(bytes.size()));
  return !bytes.empty() && file.flush();
}

uint32_t PixelOf(Handle handle, Point place) {
  const Picture picture = TakePicture(handle);
  {
    DesktopLock lock;
    if (const Window* window = FindWindow(handle))
      place = {place.x + window->client.left, place.y + window->client.top};
  }
  if (!Rect{0, 0, picture.width, picture.height}.Contains(place)) return kNoColor;
  const uint32_t pixel = picture.pixels[static_cast<size_t>(int64_t{place.y} * picture.width + place.x)];
  return RGB(pixel >> 16 & 0xFF, pixel >> 8 & 0xFF, pixel & 0xFF);
}

void NoteMessages(bool note) {
  DesktopLock lock;
  TheNotes().messages.clear();
  notes_messages = note;
}

std::vector<NotedMessage> NotedMessages(Handle window) {
  DesktopLock lock;
  std::vector<NotedMessage> messages = TheNotes().messages;
  if (window) std::erase_if(messages, [=](const NotedMessage& message) { return message.window != window; });
  return messages;
}

std::vector<std::string> Complaints() {
  DesktopLock lock;
  return TheNotes().complaints;
}

void StartOver() {
  SetIdleHook(nullptr);
  if (ThreadState* thread = CurrentThreadOrNull()) {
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
    CaretChanged(std::exchange(thread->caret, {}));
    thread->alt_alone = false;
  }
  ResetClipboard();
  ResetDevices();
  ResetMetrics();
  ResetMenuBarDraws();
  ResetScript();
  ResetBoxes();
  DesktopLock lock;
  notes_messages = false;
  TheNotes() = {};
}

}  // namespace driver
}  // namespace platform
