/*
 * Checks the three kinds of combo box through the messages, clicks and keys that reach them and
 * the notifications their parent gets back. Make creates one with four rows and keeps its handle
 * in combo, which the helpers and later steps use, so it has to run before them. Told hands over
 * what was notified since its last reading, which is why tests read it in stages. Points such as
 * kButton and Row are relative to the combo box, even while the list is dropped below it.
 */
#include "platform/failure_plan.h"
#include "tests/support/control_parent.h"

namespace {

using namespace platform;
using namespace platform::driver;

class ComboBoxes : public ControlParent {
 protected:
  // Makes a combo box whose list shows three rows when it is dropped.
  Handle Make(uint32_t style) {
    combo = Add(u"COMBOBOX", style | WS_VSCROLL, {10, 10, 160, 110});
    // Without CBS_SORT the rows keep this order: B is 0, A is 1, D is 2 and C is 3. The tab
    // divides a row into columns.
    for (const char16_t* text : {u"B\tbee", u"A\tant", u"D\tdog", u"C\tcat"})
      Send(combo, CB_ADDSTRING, 0, text);
    return combo;
  }
  static constexpr Point kButton{140, 10};
  static Point Row(int32_t row) { return {20, 34 + 20 * row}; }
  // A dropped list is a window directly under the desktop and above the parent, so the parent is
  // topmost only while the list is closed.
  bool IsDropped() const { return GetWindow(GetDesktopWindow(), GW_CHILD) != parent; }
  int32_t Height() const {
    Rect place;
    GetWindowRect(combo, place);
    return place.Height();
  }
  Handle combo = nullptr;
};

TEST_F(ComboBoxes, EachKindHasItsChildrenAndItsHeight) {
  const Handle first = GetWindow(Make(CBS_SIMPLE), GW_CHILD);
  EXPECT_EQ(GetDlgCtrlID(first), 1000);
  EXPECT_EQ(GetDlgCtrlID(GetWindow(first, GW_HWNDNEXT)), 1001);
  EXPECT_EQ(Height(), 100);
  EXPECT_EQ(GetDlgCtrlID(GetWindow(Make(CBS_DROPDOWN), GW_CHILD)), 1001);
  EXPECT_EQ(Height(), 24);
  // This kind has no edit inside, so there is no child 1001 to find, and its border adds nothing
  // to the height.
  EXPECT_EQ(GetDlgItem(Make(CBS_DROPDOWNLIST | WS_BORDER), 1001), nullptr);
  EXPECT_EQ(Height(), 24);
  // The height asked for doesn't change the closed part, which follows the font: 30 pixels of font
  // give 38 below.
  MoveWindow(combo, 0, 0, 100, 200, true);
  EXPECT_EQ(Height(), 24);
  const Handle font = CreateFontW(30, 0, 0, 0, 0, false, false, false, 0, 0, 0, 0, 0, u"Arial");
  Send(combo, WM_SETFONT, AsNumber(font));
  EXPECT_EQ(Height(), 38);
  EXPECT_FALSE(IsDropped());
  DeleteObject(font);
  // When the inner edit can't be made, the whole combo box must fail rather than exist without it.
  PlanFailure({Operation::kCreateWindow, u"EDIT"});
  EXPECT_EQ(Make(CBS_DROPDOWN), nullptr);
}

TEST_F(ComboBoxes, TheProgramsChangesShowAndTellNobody) {
  EXPECT_EQ(Rows(Make(CBS_DROPDOWNLIST | CBS_SORT)), (Texts{u"A\tant", u"B\tbee", u"C\tcat", u"D\tdog"}));
  for (uint32_t kind : {CBS_DROPDOWNLIST, CBS_DROPDOWN, CBS_SIMPLE}) {
    // The search starts at the first row after -1, ignores case and compares beginnings, so "d\t"
    // finds "D\tdog" at 2.
    EXPECT_EQ(Send(Make(kind), CB_FINDSTRING, -1, u"d\t"), 2);
    EXPECT_EQ(Send(combo, CB_GETLBTEXTLEN, 4), CB_ERR);
    EXPECT_EQ(Send(combo, CB_SETCURSEL, 1), 1);
    EXPECT_EQ(TextOf(combo), kind == CBS_DROPDOWNLIST ? u"A\tant" : u"A")
        << "the edit takes the first column";
    EXPECT_EQ(GetWindowTextLengthW(combo), kind == CBS_DROPDOWNLIST ? 5 : 1);
    EXPECT_EQ(Send(combo, WM_SETTEXT, 0, u"other"), kind == CBS_DROPDOWNLIST ? CB_ERR : 1);
    EXPECT_EQ(TextOf(combo), kind == CBS_DROPDOWNLIST ? u"A\tant" : u"other");
    // Taking the choice away answers -1 even though it succeeds, the same value as CB_ERR.
    EXPECT_EQ(Send(combo, CB_SETCURSEL, -1), -1);
    EXPECT_EQ(TextOf(combo), u"");
    EXPECT_EQ(Send(combo, CB_GETCURSEL), -1);
  }
  EXPECT_EQ(Told(), Numbers{});
}

TEST_F(ComboBoxes, AChoiceIsToldAfterClosingUpWhileTheOldTextStillShows) {
  Send(Make(CBS_DROPDOWN), CB_SETCURSEL, 0);
  Click(combo, kButton);
  EXPECT_EQ(Told(), (Numbers{CBN_SETFOCUS, CBN_DROPDOWN}));
  EXPECT_TRUE(IsDropped());
  MoveMouse(combo, Row(2));
  Pump();
  EXPECT_EQ(Send(combo, CB_GETCURSEL), 0) << "pointing chooses nothing";
  // Inside the notification the index is already the new one, but the edit still holds the old
  // text until the parent returns.
  on_message = [&](uint32_t message, uint64_t wparam, int64_t) {
    if (message != WM_COMMAND || HighWord(wparam) != CBN_SELCHANGE) return 0;
    EXPECT_EQ(TextOf(combo), u"B");
    EXPECT_EQ(Send(combo, CB_GETCURSEL), 1);
    return 0;
  };
  Click(combo, Row(1));
  EXPECT_EQ(Told(), (Numbers{CBN_CLOSEUP, CBN_SELCHANGE}));
  EXPECT_EQ(TextOf(combo), u"A");
  EXPECT_FALSE(IsDropped());
  EXPECT_EQ(GetFocus(), GetDlgItem(combo, 1001));
  EXPECT_EQ(GetDlgCtrlID(GetWindow(combo, GW_CHILD)), 1001);
}

TEST_F(ComboBoxes, TheDroppedListScrollsAndIsLeftWithoutAChoice) {
  Send(Make(CBS_DROPDOWNLIST), CB_SETCURSEL, 0);
  // Disabling has to be the last way, because a disabled combo box could not be opened again for
  // another round.
  const std::function<void()> ways[] = {[] { PressKey(VK_ESCAPE); },
                                        [&] {
                                          Click(parent, {300, 200});
                                        },
                                        [&] { Click(combo, kButton); }, [&] { EnableWindow(combo, false); }};
  for (const auto& leave : ways) {
    Click(combo, kButton);
    MoveMouse(combo, Row(2));
    Pump();
    ASSERT_TRUE(IsDropped());
    leave();
    EXPECT_EQ(std::ranges::count(Told(), int32_t{CBN_SELCHANGE}), 0);
    EXPECT_FALSE(IsDropped());
    EXPECT_EQ(CaptureWindow(), nullptr);
    EXPECT_EQ(Send(combo, CB_GETCURSEL), 0);
  }
  EnableWindow(combo, true);
  // The second click hits the list's scroll bar and moves the rows up by one, so the point of
  // Row(2) now shows row 3, "C\tcat", instead of row 2.
  for (Point place : {kButton, {140, 77}, Row(2)}) Click(combo, place);
  Pump();
  EXPECT_EQ(TextOf(combo), u"C\tcat");
}

TEST_F(ComboBoxes, KeysChooseClosedAndDropped) {
  SetFocus(Make(CBS_DROPDOWNLIST));
  PressKey(VK_DOWN);
  TypeText(u"d");
  EXPECT_EQ(Told(), (Numbers{CBN_SETFOCUS, CBN_SELCHANGE, CBN_SELCHANGE}));
  EXPECT_EQ(TextOf(combo), u"D\tdog");
  // Moving in the dropped list is not told at once; the one CBN_SELCHANGE comes after Return has
  // closed it.
  for (uint32_t key : {VK_F4, VK_UP, VK_RETURN}) PressKey(key);
  EXPECT_EQ(Told(), (Numbers{CBN_DROPDOWN, CBN_CLOSEUP, CBN_SELCHANGE}));
  EXPECT_EQ(TextOf(combo), u"A\tant");
  PressKey(VK_DOWN, {VK_MENU});
  PressKey(VK_END);
  Told();
  // Losing the focus accepts the marked row, here the last one, whereas Escape drops it.
  SetFocus(parent);
  EXPECT_EQ(Told(), (Numbers{CBN_CLOSEUP, CBN_SELCHANGE, CBN_KILLFOCUS}));
  EXPECT_EQ(TextOf(combo), u"C\tcat");
}

TEST_F(ComboBoxes, TypingClearsTheCurrentIndexWithinTheLimit) {
  Send(Make(CBS_DROPDOWN), CB_SETCURSEL, 1);
  Send(combo, CB_LIMITTEXT, 2);
  SetFocus(combo);
  // The focus selects the whole text, so "x" replaces "A" and "y" fills the limit of 2. "z" is
  // refused without a notification.
  TypeText(u"xyz");
  EXPECT_EQ(Told(), (Numbers{CBN_SETFOCUS, CBN_EDITCHANGE, CBN_EDITCHANGE}));
  EXPECT_EQ(Send(combo, CB_GETCURSEL), -1);
  // The end lies far past the text and is cut to it, so only "y" is selected and cleared.
  Send(combo, CB_SETEDITSEL, 0, MakeLong(1, 0x7FFF));
  Send(combo, WM_CLEAR);
  EXPECT_EQ(Told(), Numbers{CBN_EDITCHANGE});
  EXPECT_EQ(TextOf(combo), u"x");
}

TEST_F(ComboBoxes, ASimpleOneTellsOfDoubleClicks) {
  // The first press chooses the row and the second tells of the double click. The focus goes to
  // the edit although the list was pressed.
  DoubleClick(Make(CBS_SIMPLE), Row(1));
  EXPECT_EQ(Told(), (Numbers{CBN_SETFOCUS, CBN_SELCHANGE, CBN_DBLCLK}));
  EXPECT_EQ(TextOf(combo), u"A");
  EXPECT_EQ(GetFocus(), GetDlgItem(combo, 1001));
}

TEST_F(ComboBoxes, MayBeDestroyedInsideEveryMessage) {
  for (uint32_t kind : {CBS_DROPDOWNLIST, CBS_DROPDOWN, CBS_SIMPLE}) {
    // The steps go through opening, choosing, typing, keys and loss of focus, and must bear a
    // combo handle whose window has gone in the middle.
    DestroyInsideEveryMessage([&] {
      Click(Make(kind), kButton);
      Pump();
      DoubleClick(combo, Row(1));
      TypeText(u"d");
      for (uint32_t key : {VK_DOWN, VK_F4, VK_UP}) PressKey(key);
      Pump();
      SetFocus(parent);
    });
  }
}

}  // namespace
