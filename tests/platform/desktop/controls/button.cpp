// Buttons and statics.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "platform/desktop/controls.h"
#include "tests/support/desktop_driver.h"
#include "tests/support/window.h"

namespace {

using namespace platform;
using namespace platform::driver;
using testing::ElementsAre;
using testing::IsEmpty;

class Buttons : public testing::Test {
 protected:
  // With fixed metrics the positions and pixels that the tests name hold on every machine.
  Buttons() { UseFixedMetrics(true); }
  ~Buttons() override {
    EXPECT_THAT(Complaints(), IsEmpty());
    EndWindowTest();
  }

  Handle Add(uint32_t style, const char16_t* window_class = u"BUTTON", const char16_t* text = u"&Text") {
    // The count gives both the place and the control ID: the second control has ID 2 and starts at
    // 48, 4 pixels below the end of the first.
    ++count_;
    return CreateWindowExW(0, window_class, text, WS_CHILD | WS_VISIBLE | style, 10, 24 * count_, 100, 20,
                           parent_, count_, nullptr, nullptr);
  }
  static int64_t Check(Handle button) { return SendMessageW(button, BM_GETCHECK, 0, 0); }
  std::vector<int64_t> TakeClicks() {
    Pump();
    return std::exchange(clicks_, {});
  }

  int32_t count_ = 0;
  std::vector<int64_t> clicks_;  // the state of the check mark at each click
  Receiver first_;               // gets the parent's messages
  // Declared after the members above, because its procedure uses them and may get messages while
  // the window is being created.
  const Handle parent_ = CreateTestWindow(
      {.place = {0, 0, 300, 400}}, [this](Handle window, uint32_t message, uint64_t wparam, int64_t lparam) {
        // A test's own handler sees each message first. Any answer but 0 is final, and 0 lets the
        // message go on as usual.
        if (const int64_t answer = first_ ? first_(window, message, wparam, lparam) : 0) return answer;
        // The check mark is read during the notification, so the list shows whether it changed
        // before the parent was told.
        if (message == WM_COMMAND && HighWord(wparam) == BN_CLICKED)
          clicks_.push_back(Check(AsHandle(lparam)));
        return DefWindowProcW(window, message, wparam, lparam);
      });
};

TEST_F(Buttons, AutomaticKindsChangeBeforeTheyNotifyAndPlainOnesOnlyNotify) {
  // Each list has the state at successive clicks: BS_AUTO3STATE goes through 1, 2 and 0 and starts
  // again at 1, while an automatic radio button stays at 1. Disabled buttons and group boxes give
  // no clicks.
  const std::pair<uint32_t, std::vector<int64_t>> cases[] = {
      {BS_PUSHBUTTON, {0, 0, 0, 0}},      {BS_CHECKBOX, {0, 0, 0, 0}},       {BS_AUTOCHECKBOX, {1, 0, 1, 0}},
      {BS_3STATE, {0, 0, 0, 0}},          {BS_AUTO3STATE, {1, 2, 0, 1}},     {BS_RADIOBUTTON, {0, 0, 0, 0}},
      {BS_AUTORADIOBUTTON, {1, 1, 1, 1}}, {BS_PUSHBUTTON | WS_DISABLED, {}}, {BS_GROUPBOX, {}}};
  for (const auto& [style, checks] : cases) {
    // Takes the focus from the button of the round before, which would otherwise get the keys when
    // the new one can't take the focus.
    SetFocus(parent_);
    const Handle button = Add(style);
    DoubleClick(button, {5, 5});
    PressKey(VK_SPACE);
    PressKey(VK_RETURN);
    PostMessageW(button, BM_CLICK, 0, 0);
    EXPECT_EQ(TakeClicks(), checks) << style;
  }
}

TEST_F(Buttons, SettingACheckTellsNobodyAndKeepsToTheKind) {
  for (const auto& [style, highest] : {std::pair{BS_PUSHBUTTON, 0}, {BS_CHECKBOX, 1}, {BS_3STATE, 2}}) {
    const Handle button = Add(style);
    // A value of 7 is beyond every kind, so what remains is the highest state that the kind has.
    SendMessageW(button, BM_SETCHECK, 7, 0);
    EXPECT_EQ(Check(button), highest);
  }
  EXPECT_THAT(TakeClicks(), IsEmpty());
}

TEST_F(Buttons, ARadioButtonClearsOnlyItsGroup) {
  // WS_GROUP starts a group, so the second to the fifth control belong together. A click on the
  // fourth clears the second and the fifth. The third keeps its mark as a check box, and the first
  // and the last lie outside the group.
  const Handle all[] = {Add(BS_AUTORADIOBUTTON), Add(BS_AUTORADIOBUTTON | WS_GROUP),
                        Add(BS_CHECKBOX),        Add(BS_AUTORADIOBUTTON),
                        Add(BS_AUTORADIOBUTTON), Add(BS_AUTORADIOBUTTON | WS_GROUP)};
  for (Handle button : all) SendMessageW(button, BM_SETCHECK, 1, 0);
  Click(all[3], {5, 5});
  Pump();
  std::vector<int64_t> checks;
  for (Handle button : all) checks.push_back(Check(button));
  EXPECT_THAT(checks, ElementsAre(1, 0, 1, 1, 0, 1));
}

TEST_F(Buttons, APressThatIsBrokenOffIsNoClick) {
  const Handle button = Add(BS_PUSHBUTTON);
  // Disabling comes last because the button is not enabled again, and a disabled one couldn't be
  // pressed in another round.
  const std::function<void()> breaks[] = {[&] {
                                            MoveMouse(button, {-3, 5});
                                          },
                                          [&] { SetFocus(parent_); }, [&] { EnableWindow(button, false); }};
  for (const auto& break_off : breaks) {
    MoveMouse(button, {5, 5});
    HoldButton();
    Pump();
    // 4 is the pushed state and 8 the focus. After the break only the pushed state must be gone.
    EXPECT_EQ(SendMessageW(button, BM_GETSTATE, 0, 0), 4 | 8);
    break_off();
    Pump();
    EXPECT_EQ(SendMessageW(button, BM_GETSTATE, 0, 0) & 4, 0);
    ReleaseButton();
    EXPECT_THAT(TakeClicks(), IsEmpty());
    EXPECT_EQ(CaptureWindow(), nullptr);
  }
}

TEST_F(Buttons, AFieldThatRefusesToBeLeftStopsThePress) {
  const Handle button = Add(BS_PUSHBUTTON), field = Add(0, u"EDIT");
  for (bool takes_focus_back : {true, false}) {
    SetFocus(field);
    first_ = [&](Handle, uint32_t message, uint64_t wparam, int64_t) {
      if (message != WM_COMMAND || HighWord(wparam) != EN_KILLFOCUS) return 0;
      // The field tells the parent about the lost focus while the button is still handling the
      // press. Either the focus is gone again afterwards, or the messages behind the press may
      // have been taken already, so the button must not go on as if it were still held.
      takes_focus_back ? void(SetFocus(field)) : void(Pump());  // Pump takes messages, as a message box would
      return 0;
    };
    Click(button, {5, 5});
    EXPECT_THAT(TakeClicks(), IsEmpty());
    EXPECT_EQ(CaptureWindow(), nullptr);
  }
}

TEST_F(Buttons, TheOwnerDrawsEveryChange) {
  std::vector<std::pair<uint32_t, uint32_t>> drawn;
  first_ = [&](Handle, uint32_t message, uint64_t wparam, int64_t lparam) {
    if (message != WM_DRAWITEM) return 0;
    const DrawItem& item = *reinterpret_cast<DrawItem*>(lparam);
    EXPECT_EQ(std::tie(item.type, item.control_id, item.rectangle),
              std::tuple(ODT_BUTTON, wparam, Rect{0, 0, 100, 20}));
    FillRect(item.context, item.rectangle, GetStockObject(BLACK_BRUSH));
    drawn.emplace_back(item.action, item.state);
    // An answer other than 0 keeps the message from the default procedure.
    return 1;
  };
  const Handle button = Add(BS_OWNERDRAW);
  Pump();
  Click(button, {5, 5});
  Pump();
  EnableWindow(button, false);
  Pump();
  // The first drawing is whole. The click then brings the focus, the pressed look and its end,
  // each as a change of its own. Disabling takes the focus away and draws the whole button anew.
  EXPECT_EQ(drawn, (decltype(drawn){{ODA_DRAWENTIRE, 0},
                                    {ODA_FOCUS, ODS_FOCUS},
                                    {ODA_SELECT, ODS_FOCUS | ODS_SELECTED},
                                    {ODA_SELECT, ODS_FOCUS},
                                    {ODA_FOCUS, ODS_DISABLED},
                                    {ODA_DRAWENTIRE, ODS_DISABLED}}));
  EXPECT_EQ(PixelOf(button, {50, 10}), 0u);
}

TEST_F(Buttons, MayBeDestroyedInEveryMessageToTheirParent) {
  for (uint32_t style : {BS_DEFPUSHBUTTON, BS_AUTO3STATE, BS_AUTORADIOBUTTON, BS_OWNERDRAW, BS_GROUPBOX}) {
    // Each round destroys both windows inside one message, the first round inside message 0, the
    // next inside message 1. The count starts at 1 only to enter the loop and then holds the
    // number of messages of the round, so the loop ends when no message has the next number.
    for (int fatal = 0, count = 1; fatal < count; ++fatal) {
      // Setting count_ back gives the controls the same places and IDs in every round.
      count_ = count = 0;
      const Handle button = Add(style), label = Add(SS_NOTIFY, u"STATIC");
      first_ = [&](Handle, uint32_t, uint64_t, int64_t) {
        if (count++ == fatal) DestroyWindow(button), DestroyWindow(label);
        return 0;
      };
      Pump();
      Click(button, {5, 5});
      PressKey(VK_SPACE);
      Click(label, {5, 5});
      Pump();
      // Removed before the windows are, because it would count the messages of the cleanup too.
      first_ = nullptr;
      EXPECT_EQ(CaptureWindow(), nullptr);
      DestroyWindow(button), DestroyWindow(label);
    }
  }
}

TEST_F(Buttons, AGroupBoxHidesNothingAndTakesNoMouseEvenFirstAndDisabled) {
  const Handle outer = Add(BS_GROUPBOX | WS_DISABLED), inner = Add(SS_GRAYFRAME, u"STATIC");
  const Handle button = Add(BS_AUTOCHECKBOX), black = Add(SS_BLACKRECT, u"STATIC");
  // The box now covers all other controls, and the frame covers the button at 72 and the black
  // static at 96 as well.
  MoveWindow(outer, 0, 0, 300, 300, true);
  MoveWindow(inner, 5, 50, 200, 200, true);
  Click(button, {5, 5});
  EXPECT_THAT(TakeClicks(), ElementsAre(1));
  // Draws the box and the frame again after the others. If either filled its inside, the pixels of
  // the button and the black static would be lost.
  InvalidateRect(outer, nullptr, true);
  InvalidateRect(inner, nullptr, true);
  Pump();
  EXPECT_EQ(PixelOf(button, {2, 5}), GetSysColor(COLOR_WINDOW));
  EXPECT_EQ(PixelOf(black, {2, 5}), 0u);
  EXPECT_EQ(PixelOf(inner, {0, 150}), GetSysColor(COLOR_BTNSHADOW));
}

TEST_F(Buttons, AStaticTakesItsColoursFromTheParentAndTheMouseOnlyWhenAsked) {
  int parent_presses = 0;
  first_ = [&](Handle, uint32_t message, uint64_t wparam, int64_t) -> int64_t {
    parent_presses += message == WM_LBUTTONDOWN;
    if (message != WM_CTLCOLORSTATIC) return 0;
    SetTextColor(AsHandle(wparam), RGB(1, 2, 3));
    return AsNumber(GetStockObject(WHITE_BRUSH));
  };
  RecordDrawing(true);
  const Handle plain = Add(SS_RIGHT, u"STATIC", u"a&b"),
               literal = Add(SS_NOPREFIX | SS_NOTIFY, u"STATIC", u"a&b");
  // Without SS_NOTIFY the press goes through to the parent, while the other static keeps it and
  // notifies. That makes one press and one click in all.
  Click(plain, {5, 5});
  Click(literal, {5, 5});
  EXPECT_EQ(TakeClicks().size(), 1u);
  EXPECT_EQ(parent_presses, 1);
  const DrawingCall right = DrawingCalls(plain).back();
  // The '&' is a prefix and is not drawn, and the text ends at 100, the width of the control,
  // because of SS_RIGHT.
  EXPECT_EQ(std::tie(right.text, right.color, right.place.right), std::tuple(u"ab", RGB(1, 2, 3), 100));
  EXPECT_EQ(DrawingCalls(literal).back().text, u"a&b");
  EXPECT_EQ(PixelOf(plain, {1, 1}), RGB(255, 255, 255));
  // For SS_ICON the text names the icon: "#32513" is the number of IDI_HAND.
  EXPECT_EQ(AsHandle(SendMessageW(Add(SS_ICON, u"STATIC", u"#32513"), STM_GETICON, 0, 0)),
            LoadIconW(nullptr, IDI_HAND));
}

}  // namespace
