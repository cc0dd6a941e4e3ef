// What every control can rely on, shown with one made for the test.
#include "platform/desktop/controls/control.h"

#include <gtest/gtest.h>

#include "platform/clock.h"
#include "platform/desktop/graphics.h"
#include "platform/test_hooks.h"
#include "tests/support/desktop_driver.h"
#include "tests/support/window.h"

namespace {

using namespace platform;

// Counts constructed objects that are not yet destroyed, so that a test can see both a leak and a
// deletion that comes too early.
int live_controls = 0;

// A control that counts the presses of a key and tells its parent about each one.
class Counter : public Control {
 public:
  explicit Counter(Handle window) : Control(window) { ++live_controls; }
  ~Counter() override { --live_controls; }
  // Reads the style at the time of the call; KeepSecretsOutOfRecords uses it to compare an open
  // control with a secret one.
  bool HidesText() const override { return HasStyle(ES_PASSWORD); }

  int64_t Receive(uint32_t message, uint64_t wparam, int64_t lparam) override {
    if (message != WM_KEYDOWN) return DefWindowProcW(window_, message, wparam, lparam);
    ++count;
    // Notify runs the parent's code, which may destroy this control's window. A false answer means
    // that happened, and from then on only the object's own members may be used, not window_.
    if (!Notify(EN_CHANGE)) {
      EXPECT_EQ(count, 1);  // the object still exists,
      EXPECT_EQ(live_controls, 1);
      return -1;  // but its window doesn't
    }
    return count;
  }

  int count = 0;
};

// The tests create it as "counter", which works because class names are compared without regard to
// case.
const StandardClass counter_class{u"COUNTER", ControlProcedure<Counter>, 0, IDC_IBEAM};

class Controls : public testing::Test {
 public:
  // The windows have to be gone before the count is checked, since a control lives at least as
  // long as its window.
  ~Controls() override {
    EndWindowTest();
    EXPECT_EQ(live_controls, 0);
  }

 protected:
  static Handle Create(Handle parent, uint32_t style = 0, const char16_t* window_class = u"counter") {
    return CreateWindowExW(0, window_class, u"text", WS_CHILD | WS_VISIBLE | style, 0, 0, 50, 20, parent, 7,
                           nullptr, nullptr);
  }
};

TEST_F(Controls, TellTheirParentWhatHappened) {
  std::vector<std::pair<uint64_t, Handle>> told;
  const Handle main =
      CreateTestWindow({}, [&](Handle window, uint32_t message, uint64_t wparam, int64_t lparam) {
        // The low word of wparam is the control's id, the high word the notification, and lparam
        // is the control's handle.
        if (message == WM_COMMAND) told.emplace_back(wparam, AsHandle(static_cast<uint64_t>(lparam)));
        return DefWindowProcW(window, message, wparam, lparam);
      });
  const Handle control = Create(main);
  EXPECT_EQ(SendMessageW(control, WM_KEYDOWN, 0, 0), 1);
  EXPECT_EQ(told, (std::vector{std::pair{uint64_t{MakeLong(7, EN_CHANGE)}, control}}));
  EXPECT_EQ(FindControl<Counter>(control)->count, 1);
  // A window that has no Counter behind it gives null instead of an object of the wrong type.
  EXPECT_EQ(FindControl<Counter>(main), nullptr);
}

TEST_F(Controls, OutliveTheirWindowUntilTheCallReturns) {
  Handle control = nullptr;
  const Handle main =
      CreateTestWindow({}, [&](Handle window, uint32_t message, uint64_t wparam, int64_t lparam) {
        // This destroys the parent, and the control with it, while Counter::Receive is still
        // waiting for Notify.
        if (message == WM_COMMAND) DestroyWindow(window);
        return DefWindowProcW(window, message, wparam, lparam);
      });
  control = Create(main);
  // The -1 comes from the branch for a lost window, so the object was still usable there. It is
  // deleted by the time the outermost call has returned.
  EXPECT_EQ(SendMessageW(control, WM_KEYDOWN, 0, 0), -1);
  EXPECT_EQ(live_controls, 0);
}

TEST_F(Controls, WorkInDerivedClassesAndUnderReplacedProcedures) {
  // Static because the replacing procedure is a plain function and can't capture; it is filled
  // before the first window is created.
  static WindowProcedure base;
  WindowClass derived;
  ASSERT_TRUE(GetClassInfoExW(nullptr, u"COUNTER", derived));
  base = derived.procedure;
  derived.name = u"DERIVEDCOUNTER";
  // Added to the base's own extra bytes, not put in their place, as the base procedure still runs
  // on these windows.
  derived.window_extra += 8;
  derived.procedure = [](Handle window, uint32_t message, uint64_t wparam, int64_t lparam) {
    const int64_t answer = CallWindowProcW(base, window, message, wparam, lparam);
    // The 100 shows that both procedures ran: the first press gives 100 + 1 and the next 100 + 2,
    // while the second window starts its own count at 1.
    return message == WM_KEYDOWN ? 100 + answer : answer;
  };
  RegisterClassExW(derived);
  const Handle main = CreateTestWindow();
  const Handle first = Create(main, 0, u"DERIVEDCOUNTER"), second = Create(main, 0, u"DERIVEDCOUNTER");
  EXPECT_EQ(SendMessageW(first, WM_KEYDOWN, 0, 0), 101);
  EXPECT_EQ(SendMessageW(first, WM_KEYDOWN, 0, 0), 102);
  EXPECT_EQ(SendMessageW(second, WM_KEYDOWN, 0, 0), 101);
  char16_t text[9];
  EXPECT_EQ(GetWindowTextW(first, text, 9), 4);
}

TEST_F(Controls, AllStandardOnesKeepTheirFont) {
  const Handle main = CreateTestWindow(), font = GetStockObject(SYSTEM_FIXED_FONT);
  for (const char16_t* name :
       {u"EDIT", u"RICHEDIT", u"BUTTON", u"STATIC", u"LISTBOX", u"COMBOBOX", u"SCROLLBAR", u"msctls_updown32",
        u"msctls_statusbar32", u"SysListView32", u"SysHeader32"}) {
    SCOPED_TRACE(testing::PrintToString(std::u16string(name)));
    const Handle control = Create(main, 0, name);
    // Null must come back as null too, and not as the font the control then draws with.
    for (const Handle wanted : {font, Handle{}}) {
      SendMessageW(control, WM_SETFONT, AsNumber(wanted), 0);
      EXPECT_EQ(AsHandle(SendMessageW(control, WM_GETFONT, 0, 0)), wanted);
    }
  }
}

TEST_F(Controls, KeepSecretsOutOfRecords) {
  const Handle main = CreateTestWindow();
  const Handle open = Create(main), secret = Create(main, ES_PASSWORD);
  // Switched on after both windows exist, so that entry 0 is the new text and entry 1 the
  // character.
  driver::NoteMessages(true);
  for (Handle control : {open, secret}) {
    SetWindowTextW(control, u"pass");
    SendMessageW(control, WM_CHAR, 'w', 0x11);
  }
  const auto noted = driver::NotedMessages(open), hidden = driver::NotedMessages(secret);
  EXPECT_EQ(noted[0].text, u"pass");
  EXPECT_EQ(noted[1].wparam, uint64_t{'w'});
  EXPECT_EQ(hidden[0].text, u"");
  EXPECT_EQ(hidden[1].wparam, 0u);
  // The key data is blanked along with the character, because it could tell which key was pressed.
  EXPECT_EQ(hidden[1].lparam, 0);
  EXPECT_EQ(driver::PrintTree(secret).find("pass"), std::string::npos);
  EXPECT_NE(driver::PrintTree(open).find("pass"), std::string::npos);
}

TEST_F(Controls, ModalLoopsEndWhenTheIdleHookHasMadeAnEnd) {
  SetClock({}, 0);
  CreateTestWindow();
  bool over = false;
  // The hook ends the loop without posting a message. The loop therefore has to ask its condition
  // again after the hook, or it would wait for a message that never comes.
  driver::SetIdleHook([&] { over = true; });
  EXPECT_TRUE(RunModalLoop([&] { return over; }));
  EXPECT_TRUE(driver::Complaints().empty());
}

TEST_F(Controls, ModalLoopsLeaveMessagesWithoutWindowAndPassQuitsOn) {
  int handled = 0;
  const Handle main =
      CreateTestWindow({}, [&](Handle window, uint32_t message, uint64_t wparam, int64_t lparam) {
        handled += message == WM_USER;
        return DefWindowProcW(window, message, wparam, lparam);
      });
  driver::Pump();
  // Belongs to no window, so the modal loop can't deliver it and has to leave it for the outer
  // loop, which reads it at the end.
  PostThreadMessageW(GetWindowThreadProcessId(main, nullptr), 1325, 0, 0);
  PostMessageW(main, WM_USER, 0, 0);
  EXPECT_TRUE(RunModalLoop([&] { return handled == 1; }));
  PostMessageW(main, WM_USER, 0, 0);
  PostQuitMessage(5);
  // The filter takes WM_USER before it is dispatched, which keeps handled at 1. The quit message
  // ends the loop with false.
  EXPECT_FALSE(
      RunModalLoop([] { return false; }, [](Message& message) { return message.message == WM_USER; }));
  EXPECT_EQ(handled, 1);
  Message message;
  ASSERT_TRUE(GetMessageW(message, nullptr, 0, 0));
  EXPECT_EQ(message.message, 1325u);
  // The quit was passed on with its exit code, and it comes after the message that was left
  // waiting.
  EXPECT_FALSE(GetMessageW(message, nullptr, 0, 0));
  EXPECT_EQ(message.wparam, 5u);
}

}  // namespace
