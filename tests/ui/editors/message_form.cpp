// Modal forms with a message.
#include "tests/support/desktop_driver.h"
#include "tests/ui/screens/with_screens.h"
#include "zqkrnl/vsw.h"

namespace {

using namespace platform;
using namespace platform::driver;

class MessageForms : public WithScreens {
 protected:
  uint32_t Ask(std::vector<Step> steps, uint32_t buttons = kVswOkCancel,
               const std::u16string& text = u"One\r\nTwo") {
    QueueSteps(std::move(steps));
    const uint32_t answer =
        VswCreateVsFormF(window_, text.c_str(), kVswWarning, nullptr, buttons, nullptr, u"Title");
    EXPECT_EQ(StepsLeft(), 0u);
    EXPECT_TRUE(IsWindowEnabled(window_));
    return answer;
  }
};

TEST_F(MessageForms, AnswersByKeyButtonAndCloseBox) {
  const auto has_focus = [](int32_t id) {
    return [id](const ModalInfo&) { EXPECT_EQ(GetDlgCtrlID(GetFocus()), id); };
  };
  EXPECT_EQ(Ask({has_focus(IDOK), step::Key(VK_TAB), has_focus(IDCANCEL), step::Key(VK_RETURN)}),
            kAnswerCancel);
  EXPECT_EQ(Ask({step::Key(VK_RETURN)}), kAnswerOk);
  EXPECT_EQ(Ask({step::Key(VK_TAB), step::Key(VK_TAB), has_focus(IDOK), step::Key(VK_ESCAPE)}),
            kAnswerCancel);
  EXPECT_EQ(Ask({step::Key(VK_ESCAPE), step::Press(IDOK)}, kVswOk), kAnswerOk);
  EXPECT_EQ(Ask({step::Close()}, kVswOk), kAnswerCancel);
  EXPECT_EQ(Ask({}, kVswOk, u" \r\n"), kNotFound);
}

TEST_F(MessageForms, CanBeReadOnAnyDesktop) {
  const auto brightness = [](uint32_t color) {
    return (3 * (color & 0xFF) + 6 * (color >> 8 & 0xFF) + (color >> 16 & 0xFF)) / 10;
  };
  for (const bool is_dark : {false, true}) {
    SetSysColor(COLOR_WINDOW, is_dark ? RGB(28, 31, 37) : RGB(255, 255, 255));
    SetSysColor(COLOR_WINDOWTEXT, is_dark ? RGB(230, 232, 236) : RGB(20, 22, 26));
    _VsScrnS* screen = VsCreateScrnH(20, 4, kVsWraps);
    for (const uint32_t colour : {kVsBlack, kVsBlue, kVsRed}) {
      VsSetFGndColorF(screen, colour);
      VsPrintStrF(screen, u"text\r");
    }
    RecordDrawing(true);
    QueueSteps({[&](const ModalInfo&) {
                  const Handle area = Find({.window_class = u"$QRVLDSPMSG2"});
                  const auto ground = static_cast<int32_t>(brightness(PixelOf(area, {1, 1})));
                  size_t texts = 0;
                  for (const DrawingCall& call : DrawingCalls(area)) {
                    if (call.kind != DrawingCall::kText) continue;
                    ++texts;
                    EXPECT_GT(std::abs(static_cast<int32_t>(brightness(call.color)) - ground), 90) << texts;
                  }
                  EXPECT_GE(texts, 3u);
                },
                step::Press(IDOK)});
    VswCreateVsFormF(window_, nullptr, kVswNoIcon, nullptr, kVswOk, screen, u"");
    VsDelScrnF(screen);
  }
}

TEST_F(MessageForms, NestsAndPassesOnTheEndOfTheProgram) {
  const Step quit = [](const ModalInfo&) { PostQuitMessage(7); };
  const Step nest = [&](const ModalInfo& outer) {
    QueueSteps({quit});
    EXPECT_EQ(VswCreateVsFormF(outer.window, u"Inner", 0, nullptr, kVswOk, nullptr, u""), kAnswerCancel);
  };
  EXPECT_EQ(Ask({nest}), kAnswerCancel);
  Message message;
  ASSERT_TRUE(PeekMessageW(message, nullptr, WM_QUIT, WM_QUIT, PM_REMOVE));
  EXPECT_EQ(message.wparam, 7u);
}

TEST_F(MessageForms, ALargeTextScrollsInAFormThatFitsTheDesktop) {
  std::u16string text;
  for (int line = 0; line < 200; ++line) text += std::u16string(400, u'a' + line % 26) + u"\r\n";
  const Step look = [](const ModalInfo& form) {
    Rect place;
    GetWindowRect(form.window, place);
    EXPECT_EQ(Intersection(place, {0, 0, GetSystemMetrics(SM_CXSCREEN), GetSystemMetrics(SM_CYSCREEN)}),
              place);
    const Handle area = Find({.window_class = u"$QRVLDSPMSG2"});
    SendMessageW(area, WM_VSCROLL, SB_PAGEDOWN, 0);
    SendMessageW(area, WM_HSCROLL, SB_PAGEDOWN, 0);
    EXPECT_EQ(driver::ScrollPosition(area, SB_VERT), 11);
    EXPECT_EQ(driver::ScrollPosition(area, SB_HORZ), 41);
    MoveMouse(area, {50, 50});
    TurnWheel(-1);
    Pump();
    EXPECT_EQ(driver::ScrollPosition(area, SB_VERT), 14);
    for (const uint32_t key : {VK_NEXT, VK_DOWN, VK_RIGHT}) PressKey(key);
    Pump();
    EXPECT_EQ(driver::ScrollPosition(area, SB_VERT), 25);
    EXPECT_EQ(driver::ScrollPosition(area, SB_HORZ), 42);
    ExpectNoStalePixels(area);
    PressKey(VK_HOME);
    Pump();
    EXPECT_EQ(driver::ScrollPosition(area, SB_VERT), 1);
  };
  EXPECT_EQ(Ask({look, step::Press(IDOK)}, kVswOk, text), kAnswerOk);
}

}  // namespace
