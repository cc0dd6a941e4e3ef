// Scroll bar controls, up-down controls and status bars.
#include "tests/support/control_parent.h"
#include "tests/support/desktop_driver.h"

namespace {

using namespace platform;
using namespace platform::driver;

using ScrollControls = ControlParent;

TEST_F(ScrollControls, TellTheParentWhoSetsThePosition) {
  for (const bool is_vertical : {false, true}) {
    const auto along = [&](int32_t distance) {
      return is_vertical ? Point{8, distance} : Point{distance, 8};
    };
    // The flag itself serves as the style bit, since SBS_VERT is 1 and SBS_HORZ is 0.
    const Handle bar =
        Add(u"SCROLLBAR", is_vertical | WS_TABSTOP, is_vertical ? Rect{0, 0, 17, 151} : Rect{0, 0, 151, 17});
    std::vector<uint64_t> codes;
    on_message = [&](uint32_t message, uint64_t wparam, int64_t lparam) {
      if (message == (is_vertical ? WM_VSCROLL : WM_HSCROLL) && AsHandle(lparam) == bar)
        codes.push_back(wparam);
      return 0;
    };
    Click(bar, along(145));
    Pump();
    EXPECT_TRUE(codes.empty()) << "there is nothing to scroll";
    SetScrollRange(bar, SB_CTL, 0, 100, true);
    SetScrollPos(bar, SB_CTL, 10, true);
    // With arrows and a thumb of 17 pixels, 151 - 3 * 17 leaves 100 pixels for 100 positions, one
    // each. The thumb then starts at 27, so 145 hits the far arrow, 100 the space after the thumb
    // and 30 the thumb. Dragging from 30 to 70 adds 40 to position 10, hence the 50 below.
    Click(bar, along(145));
    Click(bar, along(100));
    MoveMouse(bar, along(30));
    HoldButton();
    MoveMouse(bar, along(70));
    ReleaseButton();
    PressKey(VK_HOME);
    Pump();
    EXPECT_EQ(codes, (std::vector<uint64_t>{SB_LINEDOWN, SB_ENDSCROLL, SB_PAGEDOWN, SB_ENDSCROLL,
                                            MakeLong(SB_THUMBTRACK, 50), MakeLong(SB_THUMBPOSITION, 50),
                                            SB_ENDSCROLL, SB_TOP, SB_ENDSCROLL}));
    // The control only reports what the user wants. Its position stays at 10 because this parent
    // never sets another.
    EXPECT_EQ(driver::ScrollPosition(bar, SB_CTL), 10);
    // The handler refers to codes and bar, which end with this round.
    on_message = nullptr;
    DestroyWindow(bar);
  }
}

TEST_F(ScrollControls, MayBeDestroyedInsideEveryMessage) {
  DestroyInsideEveryMessage([&] {
    const Handle bar = Add(u"SCROLLBAR", WS_TABSTOP, {0, 0, 151, 17});
    SetScrollRange(bar, SB_CTL, 0, 100, true);
    for (int32_t x : {145, 20}) Click(bar, {x, 8});
  });
}

class UpDowns : public ControlParent {
 protected:
  void Make() {
    edit = Add(u"EDIT", 0, {0, 0, 50, 20}, 1);
    arrows = Add(u"msctls_updown32", 0, {50, 0, 67, 20});
    Send(arrows, UDM_SETBUDDY, AsNumber(edit));
    Send(arrows, UDM_SETRANGE32, 1, 20);
  }
  static constexpr Point kUp{8, 4}, kDown{8, 15};
  Handle edit = nullptr, arrows = nullptr;
};

TEST_F(UpDowns, ArrowsAndKeysStepTheNumberThatTheEditShowsWithinTheRange) {
  Make();
  // An empty text counts as 0, blanks around a number are ignored, and a result outside 1 to 20 is
  // moved to the nearer end, even for a number too large for 32 bits.
  const std::tuple<const char16_t*, bool, const char16_t*> cases[] = {
      {u"", true, u"1"},    {u"7", true, u"8"},  {u" 7 ", false, u"6"},
      {u"20", true, u"20"}, {u"1", false, u"1"}, {u"99999999999999", false, u"20"}};
  for (const bool by_key : {false, true}) {
    // by_key counts as 0 or 1 here, so the round with keys leaves out the first row, the empty
    // text.
    for (const auto& [before, up, after] : std::span(cases).subspan(by_key)) {
      SetWindowTextW(edit, before);
      by_key ? PressKey(up ? VK_UP : VK_DOWN) : Click(arrows, up ? kUp : kDown);
      Pump();
      EXPECT_EQ(TextOf(edit), after);
    }
  }
  Send(arrows, UDM_SETPOS32, 0, -5);
  EXPECT_EQ(TextOf(edit), u"1");
  // Without its arrows the edit must treat VK_UP as an edit does and not step the number. "1" and
  // the typed "2" make two characters, wherever the caret stands.
  DestroyWindow(arrows);
  PressKey(VK_END);
  PressKey(VK_UP);
  TypeText(u"2");
  Pump();
  EXPECT_EQ(TextOf(edit).size(), 2u) << "the edit works on";
}

TEST_F(UpDowns, AHeldArrowRepeats) {
  Make();
  MoveMouse(arrows, kUp);
  HoldButton();
  // The edit starts empty, so the press itself gives 1 and only repeats can bring it to 5.
  SetIdleHook([&] { TextOf(edit) == u"5" ? ReleaseButton() : void(); });
  Pump();
  EXPECT_EQ(TextOf(edit), u"5");
}

TEST_F(UpDowns, MayBeDestroyedInsideEveryMessage) {
  DestroyInsideEveryMessage([&] {
    Make();
    Click(arrows, kUp);
    PressKey(VK_DOWN);
  });
}

using StatusBars = ControlParent;

TEST_F(StatusBars, KeepTheTextOfEveryPartAndShowThoseThatHaveAPlace) {
  const Handle bar = Add(u"msctls_statusbar32", 0, {0, 280, 400, 300});
  SetWindowTextW(bar, u"R&eady");
  EXPECT_TRUE(Send(bar, SB_SETTEXT, 1, u"1 of 9"));
  // There is no part 255 to show, but its text must be kept.
  EXPECT_TRUE(Send(bar, SB_SETTEXT, 255, u"far"));
  EXPECT_EQ(TextOf(bar), u"R&eady");
  EXPECT_EQ(StatusText(bar, 255), u"far");
  // The first part ends at 300, and -1 lets the second reach the right border.
  const int32_t edges[] = {300, -1};
  EXPECT_TRUE(Send(bar, SB_SETPARTS, 2, edges));
  // Each text starts 6 pixels into its part, at 0 + 6 and 300 + 6. The '&' is drawn as it is, and
  // the text of part 255 is missing.
  EXPECT_EQ(DrawnTexts(bar), (decltype(DrawnTexts(bar)){{u"R&eady", 6}, {u"1 of 9", 306}}));
}

}  // namespace
