// The desktop as a host without a display sees it.
#include <gtest/gtest.h>

#include "platform/desktop/desktop.h"
#include "tests/support/reset_all.h"
#include "zqkrnl/desktop.h"

namespace {

// Each test starts with the window class registered and ends with a reset, so windows that a test
// leaves open do not reach the next one.
class HostCalls : public testing::Test {
 protected:
  HostCalls() {
    const _WindowClassS host_class{.procedure = platform::DefWindowProcW, .name = u"PLAINHOST"};
    RegisterClassExW(&host_class);
  }
  ~HostCalls() override { platform::ResetAll(); }

  static WindowHandle Make(uint32_t style, WindowHandle parent = nullptr) {
    return CreateWindowExW(0, u"PLAINHOST", u"", style | WS_VISIBLE, 0, 0, 300, 200, parent, 0, nullptr,
                           nullptr);
  }
};

TEST_F(HostCalls, TheMainWindowPassesTheFocusToTheChildThatHadItLast) {
  // The form is a grandchild of the main window, so the focus has to be remembered across more
  // than one level.
  const WindowHandle main = Make(WS_OVERLAPPEDWINDOW), form = Make(WS_CHILD, Make(WS_CHILD, main));
  SetFocus(form);
  SetFocus(main);
  EXPECT_EQ(platform::GetFocus(), form);
  ShowWindow(form, SW_HIDE);
  // Destroying the parent takes the form with it. The main window then has nobody to pass the
  // focus to and keeps it.
  DestroyWindow(platform::GetParent(form));
  SetFocus(main);
  EXPECT_EQ(platform::GetFocus(), main);
}

TEST_F(HostCalls, BadHandlesAndRecordsAnswerTheFailureValue) {
  const WindowHandle stale = Make(WS_OVERLAPPEDWINDOW), living = Make(WS_OVERLAPPEDWINDOW);
  DestroyWindow(stale);
  _RectS place;
  // No window at all, one already destroyed, and the address of a local variable that was never a
  // handle.
  for (const WindowHandle window : {WindowHandle{}, stale, WindowHandle{&place}}) {
    const _MessageS message{window, WM_CLOSE, 0, 0, 0, 0, 0};
    // The chained calls run on only as long as each answers zero, so one success anywhere fails
    // the check.
    EXPECT_FALSE(GetClientRect(window, &place) || GetWindowRect(window, &place));
    EXPECT_FALSE(ShowWindow(window, SW_SHOW) || MoveWindow(window, 0, 0, 1, 1, true) ||
                 SetMenu(window, nullptr));
    EXPECT_FALSE(SendMessageW(window, WM_CLOSE, 0, 0) || PostMessageW(window, WM_CLOSE, 0, 0));
    EXPECT_FALSE(DispatchMessageW(&message) || DestroyWindow(window) || Make(WS_CHILD, window));
    // Null is left out because it is a legal argument of SetFocus, which then takes the focus
    // away.
    EXPECT_FALSE(window && (SetFocus(window) || SaveWindowPicture(window, "/dev/null")));
  }
  EXPECT_FALSE(RegisterClassExW(nullptr) || TranslateMessage(nullptr) || DispatchMessageW(nullptr));
  EXPECT_FALSE(GetClientRect(living, nullptr) || GetWindowRect(living, nullptr));
  // /dev/null is no folder, so the second file cannot be created.
  EXPECT_FALSE(SaveWindowPicture(living, nullptr) || SaveWindowPicture(living, "/dev/null/picture.png"));
}

TEST_F(HostCalls, ABoxThatNobodySeesGoesToStderrWithItsAnswer) {
  testing::internal::CaptureStderr();
  platform::MessageBoxW(nullptr, u"Été 5€\r\n\U0001F600\x1B[2J\xD800\r", u"Orders",
                        kButtonsYesNo | kSecondButtonDefault);
  // The CR LF pair ends one line. The escape character and the lone surrogate each become a
  // question mark, so the text cannot steer a terminal, and the last CR leaves no mark. The answer
  // is the default button, here the second one.
  EXPECT_EQ(testing::internal::GetCapturedStderr(), "zqkrnl: Orders\n  Été 5€\n  \U0001F600?[2J?\n  [No]\n");
}

}  // namespace
