/*
 * Checks the visual styles: when their libraries can be loaded, what the theme of an edit draws,
 * and who has to close it. The tests first make the libraries present, then load them and fetch
 * the functions by name through Find, as a program would that runs with or without them. The
 * functions return 0 for success. The fixture ends each test with EndWindowTest.
 */
#include "platform/desktop/drawing/theme.h"

#include <gtest/gtest.h>

#include "platform/desktop/driver.h"
#include "platform/failure_plan.h"
#include "tests/support/window.h"

namespace platform {
namespace {

// The cast checks nothing, so Entry must be the true type of the function behind the name. A null
// address stays null, which lets the tests assert the pointer before they call it.
template <class Entry>
Entry Find(Handle module, const char* name) {
  return reinterpret_cast<Entry>(GetProcAddress(module, name));
}

class DesktopThemes : public testing::Test {
 protected:
  ~DesktopThemes() override { EndWindowTest(); }
};

TEST_F(DesktopThemes, AreAbsentUntilTheyAreAskedFor) {
  EXPECT_EQ(LoadLibraryW(u"uxtheme.dll"), nullptr);
  EXPECT_EQ(LoadLibraryW(u"comctl32.dll"), nullptr);
  std::vector<Handle> told;
  // Notes which windows hear of the change, in the order in which they hear of it, and leaves the
  // handling of all messages to the default procedure.
  auto note = [&](Handle window, uint32_t message, uint64_t wparam, int64_t lparam) {
    if (message == WM_THEMECHANGED) told.push_back(window);
    return DefWindowProcW(window, message, wparam, lparam);
  };
  const Handle main = CreateTestWindow({}, note);
  const Handle child = CreateTestWindow({.style = WS_CHILD, .parent = main}, note);
  const Handle inner = CreateTestWindow({.style = WS_CHILD, .parent = child}, note);
  SwitchVisualStyles(true);
  // No message loop runs here, so the windows have been told by the time the switch returns.
  // Parents come before their children, and a child of a child is reached too.
  EXPECT_EQ(told, (std::vector<Handle>{main, child, inner}));

  const Handle controls = LoadLibraryW(u"comctl32.dll");
  const auto get_version = Find<DllGetVersionFunction>(controls, "DllGetVersion");
  ASSERT_NE(get_version, nullptr);
  LibraryVersion version{.size = sizeof version, .major = 0, .minor = 0, .build = 0, .platform = 0};
  EXPECT_EQ(get_version(&version), 0);
  EXPECT_EQ(version.major, 6u);
  // The caller states the size of its structure, and 4 covers only the size field itself, so the
  // call must fail.
  version.size = 4;
  EXPECT_NE(get_version(&version), 0);

  SwitchVisualStyles(false);
  EXPECT_EQ(LoadLibraryW(u"uxtheme.dll"), nullptr);
  // Switching off tells the three windows again: 3 + 3 = 6.
  EXPECT_EQ(told.size(), 6u);
}

TEST_F(DesktopThemes, DrawTheBorderOfAnEdit) {
  // The variable has to be set while ResetAll runs; the libraries are then present without a call
  // of SwitchVisualStyles. It is removed at once so that it does not reach later tests.
  setenv("ZQ_PRESENT", "uxtheme.dll;comctl32.dll", 1);
  ResetAll();
  unsetenv("ZQ_PRESENT");
  UseFixedMetrics(true);
  const Handle styles = LoadLibraryW(u"uxtheme.dll");
  const auto open = Find<OpenThemeDataFunction>(styles, "OpenThemeData");
  const auto close = Find<CloseThemeDataFunction>(styles, "CloseThemeData");
  const auto get_int = Find<GetThemeIntFunction>(styles, "GetThemeInt");
  const auto draw = Find<DrawThemeBackgroundFunction>(styles, "DrawThemeBackground");
  const auto draw_text = Find<DrawThemeTextFunction>(styles, "DrawThemeText");
  ASSERT_TRUE(open && close && get_int && draw && draw_text);

  const Handle window = CreateTestWindow();
  // Of the two classes tried only the edit has a theme, whatever the case of its name, and it
  // needs a window.
  EXPECT_EQ(open(window, u"BUTTON"), nullptr);
  EXPECT_EQ(open(nullptr, u"EDIT"), nullptr);
  const Handle theme = open(window, u"Edit");
  ASSERT_NE(theme, nullptr);
  int32_t size = 0;
  EXPECT_EQ(get_int(theme, nullptr, EP_EDITTEXT, ETS_NORMAL, TMT_BORDERSIZE, &size), 0);
  EXPECT_EQ(size, 1);
  // The same call that just succeeded now fails as planned, as a program may meet it with a real
  // theme.
  PlanFailure({.operation = Operation::kThemeBorderSize});
  EXPECT_NE(get_int(theme, nullptr, EP_EDITTEXT, ETS_NORMAL, TMT_BORDERSIZE, &size), 0);

  const Handle context = GetDC(window);
  RecordDrawing(true);
  const Rect area{10, 10, 60, 30};
  EXPECT_EQ(draw(theme, context, EP_EDITTEXT, ETS_NORMAL, &area, nullptr), 0);
  EXPECT_EQ(draw_text(theme, context, EP_EDITTEXT, ETS_NORMAL, u"Text", 4, DT_SINGLELINE, 0, &area), 0);
  // A part that is not known fails and must draw nothing, so the count below stays at 3.
  EXPECT_NE(draw(theme, context, 2, ETS_NORMAL, &area, nullptr), 0);
  const std::vector<DrawingCall> calls = DrawingCalls(window);
  // The background makes two calls, a fill in the window colour and a frame around the whole area,
  // and the text adds the third.
  ASSERT_EQ(calls.size(), 3u);
  EXPECT_EQ(calls[0].color, GetSysColor(COLOR_WINDOW));
  EXPECT_EQ(calls[1].kind, DrawingCall::kFrame);
  EXPECT_EQ(calls[1].place, area);
  EXPECT_EQ(calls[2].text, u"Text");
  ReleaseDC(window, context);
  EXPECT_EQ(close(theme), 0);
  // The first call ended the handle, so closing it again is an error.
  EXPECT_NE(close(theme), 0);
}

// What a window closes when it ends was not left open by the test.
TEST_F(DesktopThemes, AreClosedByTheirWindowsBeforeAnybodyLooks) {
  SwitchVisualStyles(true);
  const Handle styles = LoadLibraryW(u"uxtheme.dll");
  // The window procedure below is a plain function pointer and cannot capture anything, so what it
  // uses has to be static.
  static const auto open = Find<OpenThemeDataFunction>(styles, "OpenThemeData");
  static const auto close = Find<CloseThemeDataFunction>(styles, "CloseThemeData");
  static Handle theme, brush, context;
  WindowClass holder;
  holder.name = u"HOLDER";
  holder.procedure = [](Handle window, uint32_t message, uint64_t wparam, int64_t lparam) {
    if (message == WM_CREATE) {
      theme = open(window, u"EDIT");
      brush = CreateSolidBrush(0);
      context = GetDC(window);
    } else if (message == WM_DESTROY) {
      close(theme);
      DeleteObject(brush);
      ReleaseDC(window, context);
    }
    return DefWindowProcW(window, message, wparam, lparam);
  };
  RegisterClassExW(holder);
  // WM_CREATE arrives during this call, so the theme, the brush and the context are open when it
  // returns. Nothing here destroys the window.
  CreateWindowExW(0, u"HOLDER", u"", WS_POPUP, 0, 0, 9, 9, nullptr, 0, nullptr, nullptr);
  FreeLibrary(styles);
  // ResetAll has to end the window before it counts, so that WM_DESTROY can close all three
  // handles. Counting first would report them as left open.
  EXPECT_EQ(ResetAll(), std::vector<std::string>());
}

}  // namespace
}  // namespace platform
