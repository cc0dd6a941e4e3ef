// List boxes and list views.
#include "platform/desktop/controls.h"
#include "platform/failure_plan.h"
#include "tests/support/control_parent.h"
#include "tests/support/desktop_driver.h"

namespace {

using namespace platform;
using namespace platform::driver;

// Drives list boxes and report views with faked mouse, keys and messages, then checks rows,
// selection, scrolling, drawing and what the parent was told. Make creates the control under the
// parent that ControlParent provides and keeps its handle in the fixture, so it comes before any
// step that uses the handle. Faked input is worked off by Pump or Told before a test reads the
// selection. Expected pixels and page steps follow from rows 20 pixels high in a box of fixed
// size.
class ListBoxes : public ControlParent {
 protected:
  // Makes a list box that shows five rows.
  Handle Make(uint32_t style, const Texts& texts) {
    // The place holds edges, not sizes: 260 - 10 by 110 - 10 gives 250 by 100 pixels, exactly five
    // rows of 20.
    list = Add(u"LISTBOX", style, {10, 10, 260, 110});
    for (const std::u16string& text : texts) Send(list, LB_ADDSTRING, 0, text.c_str());
    return list;
  }
  static Texts Letters(size_t count) {
    Texts texts;
    // After z the alphabet starts again, so row 27 reads b just as row 1 does.
    for (size_t number = 0; number < count; ++number) texts.emplace_back(1, u'a' + number % 26);
    return texts;
  }
  // Points at the middle of a row counted from the top visible one, so the number is the row's own
  // only while nothing is scrolled. Row(6) is y = 130, below a box 100 high, which the drag tests
  // use.
  static Point Row(int32_t row) { return {20, 20 * row + 10}; }
  void ClickWith(uint32_t key, int32_t row) {
    HoldKey(key);
    Click(list, Row(row));
    ReleaseKey(key);
    Pump();
  }
  Handle list = nullptr;
};

TEST_F(ListBoxes, KeepTheOrderOfAddingUnlessTheySort) {
  EXPECT_EQ(Rows(Make(0, {u"b", u"C", u"a"})), (Texts{u"b", u"C", u"a"}));
  // Letters sort without regard to case: C comes after both b and B.
  EXPECT_EQ(Rows(Make(LBS_SORT, {u"b", u"C", u"a", u"B"})), (Texts{u"a", u"b", u"B", u"C"}));
  // An insertion at a given row bypasses the sorting, so z stays in front of a.
  EXPECT_EQ(Send(list, LB_INSERTSTRING, 0, u"z"), 0);
  // The index is -1 as a 32-bit number and means the end: six rows stand afterwards, the new one
  // at 5. Index 7 would leave a gap and is refused.
  EXPECT_EQ(Send(list, LB_INSERTSTRING, 0xFFFFFFFF, u"A"), 5);
  EXPECT_EQ(Send(list, LB_INSERTSTRING, 7, u"beyond"), LB_ERR);
  // The planned failure hits the next adding, and the rows read below must not contain the refused
  // text.
  PlanFailure({Operation::kAddToList});
  EXPECT_EQ(Send(list, LB_ADDSTRING, 0, u"refused"), LB_ERRSPACE);
  EXPECT_EQ(Rows(list), (Texts{u"z", u"a", u"b", u"B", u"C", u"A"}));
}

TEST_F(ListBoxes, GiveTextsOfAnyLengthAndFindThemWithoutCase) {
  // The length exceeds 65,535, so a length cut to 16 bits would show.
  const std::u16string long_text(70'000, u'x');
  Make(0, {u"AB\tfirst", u"ab", long_text, u"abc"});
  // The reported length leaves out the terminator, hence the extra character. Filling with
  // question marks proves that the terminator is really written.
  std::u16string read(Send(list, LB_GETTEXTLEN, 2) + 1, u'?');
  EXPECT_EQ(Send(list, LB_GETTEXT, 2, read.data()), 70'000);
  EXPECT_EQ(read, long_text + u'\0');
  EXPECT_EQ(Send(list, LB_GETTEXTLEN, 4), LB_ERR);
  // A search starts behind the given row, -1 meaning from the top, and matches beginnings. From
  // row 1 it passes the long text and finds abc at 3; from row 2 it wraps round to row 0.
  EXPECT_EQ(Send(list, LB_FINDSTRING, -1, u"aB"), 0);
  EXPECT_EQ(Send(list, LB_FINDSTRING, 1, u"aB"), 3);
  EXPECT_EQ(Send(list, LB_FINDSTRING, 2, u"ab\t"), 0);
  EXPECT_EQ(Send(list, LB_FINDSTRINGEXACT, -1, u"AB"), 1);
  EXPECT_EQ(Send(list, LB_FINDSTRINGEXACT, -1, u"a"), LB_ERR);
}

TEST_F(ListBoxes, TheSelectionStaysWithItsRowAndTheProgramsChangesTellNobody) {
  Make(LBS_NOTIFY, Letters(20));
  EXPECT_EQ(Send(list, LB_GETCURSEL), -1);
  EXPECT_EQ(Send(list, LB_SETCURSEL, 10), 10);
  // Scrolls only as far as needed: with five rows showing, row 10 becomes the lowest and row 6 the
  // top.
  EXPECT_EQ(Send(list, LB_GETTOPINDEX), 6);
  EXPECT_EQ(Send(list, LB_SETCURSEL, 20), LB_ERR);
  // An insertion at the selected row pushes the selection down to 11, and a deletion above brings
  // it back to 10. Deleting the selected row itself leaves none.
  Send(list, LB_INSERTSTRING, 10, u"new");
  EXPECT_EQ(Send(list, LB_GETCURSEL), 11);
  EXPECT_EQ(Send(list, LB_DELETESTRING, 0), 20);
  EXPECT_EQ(Send(list, LB_GETCURSEL), 10);
  Send(list, LB_DELETESTRING, 10);
  EXPECT_EQ(Send(list, LB_GETCURSEL), -1);
  Send(list, LB_SETCURSEL, 3);
  // Clearing the selection answers -1 too, so this result alone doesn't tell success from failure.
  EXPECT_EQ(Send(list, LB_SETCURSEL, -1), -1);
  EXPECT_EQ(SelectedRows(list), Numbers{});
  EXPECT_EQ(Told(), Numbers{});
}

TEST_F(ListBoxes, ADoubleClickTellsOfTheSelectionFirst) {
  DoubleClick(Make(LBS_NOTIFY, Letters(3)), Row(1));
  EXPECT_EQ(Told(), (Numbers{LBN_SETFOCUS, LBN_SELCHANGE, LBN_DBLCLK}));
  EXPECT_EQ(Send(list, LB_GETCURSEL), 1);
  // Three rows end at y = 60, and this point is at y = 90.
  DoubleClick(list, Row(4));
  EXPECT_EQ(Told(), Numbers{}) << "there is no row";

  // The style is changed on the living control and must count from the next input on. Neither
  // mouse nor End may move the selection from row 1 now.
  SetWindowLongW(list, GWL_STYLE, GetWindowLongW(list, GWL_STYLE) | LBS_NOSEL);
  DoubleClick(list, Row(0));
  PressKey(VK_END);
  EXPECT_EQ(Told(), Numbers{});
  EXPECT_EQ(Send(list, LB_GETCURSEL), 1);

  // Without LBS_NOTIFY the selection moves again, but the parent hears nothing.
  SetWindowLongW(list, GWL_STYLE, GetWindowLongW(list, GWL_STYLE) & ~(LBS_NOSEL | LBS_NOTIFY));
  DoubleClick(list, Row(2));
  EXPECT_EQ(Told(), Numbers{});
  EXPECT_EQ(Send(list, LB_GETCURSEL), 2);
}

TEST_F(ListBoxes, KeysMoveTheSelection) {
  SetFocus(Make(LBS_NOTIFY, Letters(30)));
  // Drops the notice of the focus, which would spoil the count for the first key.
  Told();
  int32_t former = -1;
  // Each pair is a key and the row it must lead to. A page moves by four rows, one less than are
  // visible: 1 to 5, 29 to 25. B finds row 27 first, then wraps round to row 1, and 1 matches no
  // row.
  for (const auto& [key, row] : std::initializer_list<std::pair<uint32_t, int32_t>>{{VK_DOWN, 0},
                                                                                    {VK_UP, 0},
                                                                                    {VK_DOWN, 1},
                                                                                    {VK_NEXT, 5},
                                                                                    {VK_END, 29},
                                                                                    {VK_PRIOR, 25},
                                                                                    {'B', 27},
                                                                                    {'B', 1},
                                                                                    {'1', 1},
                                                                                    {VK_HOME, 0}}) {
    PressKey(key);
    // One notice is due if the row changed and none if it stayed, as for Up on row 0. The exchange
    // also stores the row for the next round.
    EXPECT_EQ(Told().size(), row != std::exchange(former, row)) << key;
    EXPECT_EQ(Send(list, LB_GETCURSEL), row) << key;
  }
}

TEST_F(ListBoxes, ShiftExtendsAndControlToggles) {
  Click(Make(LBS_EXTENDEDSEL, Letters(6)), Row(1));
  ClickWith(VK_SHIFT, 3);
  EXPECT_EQ(SelectedRows(list), (Numbers{1, 2, 3}));
  ClickWith(VK_CONTROL, 2);
  EXPECT_EQ(SelectedRows(list), (Numbers{1, 3}));
  // With Control held, Up moves only the focus, from row 2 to row 0, and Space then toggles that
  // row.
  for (uint32_t key : {VK_UP, VK_UP, VK_SPACE}) PressKey(key, {VK_CONTROL});
  Pump();
  EXPECT_EQ(SelectedRows(list), (Numbers{0, 1, 3}));
  // The toggled row 0 is the new anchor, so Shift selects from 0 to 1 and drops row 3.
  PressKey(VK_DOWN, {VK_SHIFT});
  Pump();
  EXPECT_EQ(SelectedRows(list), (Numbers{0, 1}));
  // Row -1 addresses the whole list; afterwards only row 4 is taken out again.
  Send(list, LB_SETSEL, true, -1);
  Send(list, LB_SETSEL, false, 4);
  EXPECT_EQ(SelectedRows(list), (Numbers{0, 1, 2, 3, 5}));
  EXPECT_EQ(Send(list, LB_GETSEL, 4), 0);
  EXPECT_EQ(Send(list, LB_GETSEL, 6), LB_ERR);
}

TEST_F(ListBoxes, AReleaseOutsideEndsADrag) {
  MoveMouse(Make(0, Letters(9)), Row(0));
  HoldButton();
  // The point is below the box, so the list scrolls until row 6 is its lowest, with row 2 on top.
  MoveMouse(list, Row(6));
  Pump();
  EXPECT_EQ(Send(list, LB_GETCURSEL), 6);
  EXPECT_EQ(Send(list, LB_GETTOPINDEX), 2);
  // The release lies outside the list but must still end the drag and the capture. The later move
  // over row 0 then changes nothing.
  PostMessageW(list, WM_LBUTTONUP, 0, MakeLong(-5, -5));
  MoveMouse(list, Row(0));
  Pump();
  EXPECT_EQ(Send(list, LB_GETCURSEL), 6);
  EXPECT_EQ(CaptureWindow(), nullptr);
}

TEST_F(ListBoxes, ScrollByWheelAndBarAlsoBeyondSixteenBits) {
  MoveMouse(Make(WS_VSCROLL, Letters(70'000)), Row(0));
  // Two notches of three rows and two steps from the double click on the lower arrow make 8.
  TurnWheel(-2);
  DoubleClick(list, {240, 95});
  Pump();
  EXPECT_EQ(Send(list, LB_GETTOPINDEX), 8);
  MoveMouse(list, {240, 20});
  HoldButton();
  // Drags the thumb past the end of the bar. The last top row is 70,000 - 5 = 69,995, which 16
  // bits can't hold.
  MoveMouse(list, {240, 200});
  ReleaseButton();
  Pump();
  EXPECT_EQ(Send(list, LB_GETTOPINDEX), 69'995);
  EXPECT_EQ(driver::ScrollPosition(list, SB_VERT), 69'995);
}

TEST_F(ListBoxes, ShowTheirScrollBarOnlyWhileThereIsSomethingToScroll) {
  // The list itself sets and clears the style bit, so reading the style shows the bar's state at
  // the time of the call.
  const auto has_bar = [&] { return (GetWindowLongW(list, GWL_STYLE) & WS_VSCROLL) != 0; };
  Make(WS_VSCROLL, Letters(5));
  EXPECT_FALSE(has_bar());
  Send(list, LB_ADDSTRING, 0, u"sixth");
  EXPECT_TRUE(has_bar());
  // At 120 pixels the six rows fit exactly and the bar must go.
  MoveWindow(list, 0, 0, 250, 120, true);
  EXPECT_FALSE(has_bar());
}

TEST_F(ListBoxes, TellWhereRowsAreEvenWhenEmpty) {
  Rect place;
  // An empty list still gives the place of row 0, but not of row 1.
  EXPECT_EQ(Send(Make(0, {}), LB_GETITEMRECT, 0, &place), 1);
  EXPECT_EQ(place, (Rect{0, 0, 250, 20}));
  EXPECT_EQ(Send(list, LB_GETITEMRECT, 1, &place), LB_ERR);
  DestroyWindow(list);
  // Five rows make a column, so row 6 is the second in the second column, which starts at x = 120.
  Send(Make(LBS_MULTICOLUMN, Letters(20)), LB_GETITEMRECT, 6, &place);
  EXPECT_EQ(place, (Rect{120, 20, 240, 40}));
  Click(list, {125, 25});
  // Right moves by a column, from 6 to 11. Only two columns of 120 fit into 250 pixels, so the
  // list scrolls by one and row 5 leads.
  PressKey(VK_RIGHT);
  Pump();
  EXPECT_EQ(Send(list, LB_GETCURSEL), 11);
  EXPECT_EQ(Send(list, LB_GETTOPINDEX), 5);
}

TEST_F(ListBoxes, TextBehindATabStartsAtTheStopOrBehindALongerCode) {
  const int32_t stop = 20;
  // Stops are in quarters of a character's width: 20 * 8 / 4 = 40 pixels behind the margin of 4
  // gives 44. LONGER takes 48 pixels and passes the stop, so its second text follows directly at
  // 52.
  EXPECT_TRUE(Send(Make(LBS_USETABSTOPS, {u"A\tone", u"LONGER\ttwo"}), LB_SETTABSTOPS, 1, &stop));
  EXPECT_EQ(DrawnTexts(list),
            (decltype(DrawnTexts(list)){{u"A", 4}, {u"one", 44}, {u"LONGER", 4}, {u"two", 52}}));
}

TEST_F(ListBoxes, TakeTheParentsColours) {
  on_message = [](uint32_t message, uint64_t, int64_t) {
    return message == WM_CTLCOLORLISTBOX ? AsNumber(GetStockObject(GRAY_BRUSH)) : 0;
  };
  // Row 1 is selected to show that the parent's brush fills plain rows only, while the highlight
  // keeps its own colour.
  Click(Make(0, Letters(2)), Row(1));
  Pump();
  EXPECT_EQ(PixelOf(list, {100, 8}), RGB(128, 128, 128));
  EXPECT_EQ(PixelOf(list, {100, 24}), GetSysColor(COLOR_HIGHLIGHT));
}

TEST_F(ListBoxes, MayBeDestroyedInsideEveryMessage) {
  // The list is made inside the function, so whenever that runs it starts with a living one, and
  // the later steps may meet a dead handle.
  DestroyInsideEveryMessage([&] {
    DoubleClick(Make(LBS_NOTIFY | LBS_EXTENDEDSEL, Letters(9)), Row(1));
    Pump();
    HoldButton();
    MoveMouse(list, Row(7));
    ReleaseButton();
    TypeText(u"c");
    PressKey(VK_END);
  });
}

// ---- List views

class ListViews : public ControlParent {
 protected:
  // Takes the rows by value because an item holds a pointer to writable text. Each row needs two
  // cells.
  void Make(std::vector<Texts> rows) {
    view = Add(u"SysListView32", LVS_REPORT | LVS_SHOWSELALWAYS, {10, 10, 310, 110});
    header = AsHandle(Send(view, LVM_GETHEADER));
    for (const ListViewColumn& column : {ListViewColumn{100, u"Name"}, {100, u"Version"}})
      Send(view, LVM_INSERTCOLUMN, 9, &column);
    for (Texts& cells : rows) {
      // Index 9999 is past the end and appends the row. The insertion answers with the real index,
      // which the second cell needs.
      const ListViewItem first{9999, 0, cells[0].data(), 0}, second{0, 1, cells[1].data(), 0};
      Send(view, LVM_SETITEMTEXT, Send(view, LVM_INSERTITEM, 0, &first), &second);
    }
  }
  // Gets the two rows as indices, not as stored values, and reads their texts from the list in the
  // middle of the sort. The rows must therefore keep their places until the last comparison.
  static int32_t ByVersion(int64_t first, int64_t second, int64_t view) {
    char16_t texts[2][10];
    const ListViewItem a{0, 1, texts[0], 10}, b{0, 1, texts[1], 10};
    Send(AsHandle(view), LVM_GETITEMTEXT, first, &a);
    Send(AsHandle(view), LVM_GETITEMTEXT, second, &b);
    return std::u16string_view(texts[0]).compare(texts[1]);
  }
  bool Sort(ListViewCompare compare) {
    return Send(view, LVM_SORTITEMSEX, AsNumber(view), reinterpret_cast<int64_t>(compare));
  }
  Handle view = nullptr, header = nullptr;
};

TEST_F(ListViews, SortStablyByTheRowsOfBeforeAndTheSelectionFollows) {
  Make({{u"a", u"3"}, {u"b", u"1"}, {u"c", u"3"}, {u"d", u"1"}});
  // The click is in the second column and still selects row 0, the one with a, which the sort
  // moves to index 2.
  Click(view, {150, 30});
  Pump();
  EXPECT_TRUE(Sort(ByVersion));
  EXPECT_EQ(Rows(view), (Texts{u"b\t1", u"d\t1", u"a\t3", u"c\t3"}));
  EXPECT_EQ(SelectedRows(view), Numbers{2});
}

TEST_F(ListViews, AComparisonMayEmptyOrDestroyTheList) {
  Make({{u"a", u"3"}, {u"b", u"1"}, {u"c", u"2"}});
  // The comparison returns the result of the deletion as its order. The sort has to notice that
  // its rows are gone and answer false.
  EXPECT_FALSE(Sort(
      [](int64_t, int64_t, int64_t list) -> int32_t { return Send(AsHandle(list), LVM_DELETEALLITEMS); }));
  EXPECT_EQ(Send(view, LVM_GETITEMCOUNT), 0);
  Make({{u"a", u"3"}, {u"b", u"1"}, {u"c", u"2"}});
  EXPECT_FALSE(Sort([](int64_t, int64_t, int64_t list) -> int32_t { return DestroyWindow(AsHandle(list)); }));
}

TEST_F(ListViews, AClickOnATitleTellsTheParentWhichCanSetTheArrow) {
  Make({});
  Numbers columns;
  on_message = [&](uint32_t message, uint64_t id, int64_t lparam) {
    if (message != WM_NOTIFY) return 0;
    const auto& notice = *reinterpret_cast<const ListViewNotice*>(lparam);
    EXPECT_EQ(std::tuple(id, notice.header.window, notice.header.code),
              std::tuple(kId, view, LVN_COLUMNCLICK));
    columns.push_back(notice.column);
    return 0;
  };
  // The two columns end at x = 200, so the click at 250 meets no title and only columns 1 and 0
  // are told.
  for (int32_t x : {150, 250, 5}) Click(header, {x, 5});
  Pump();
  EXPECT_EQ(columns, (Numbers{1, 0}));
  HeaderItem item{HDF_SORTDOWN}, read{};
  EXPECT_TRUE(Send(header, HDM_SETITEM, 1, &item));
  EXPECT_TRUE(Send(header, HDM_GETITEM, 1, &read));
  EXPECT_EQ(read.format, HDF_SORTDOWN);
  EXPECT_FALSE(Send(header, HDM_SETITEM, 2, &item));
}

TEST_F(ListViews, ColumnsTakeTheWidthOfTheirContentAndBarsComeAndGo) {
  Make(std::vector<Texts>(9, {std::u16string(40, u'x'), u"1"}));
  const auto bars = [&] { return GetWindowLongW(view, GWL_STYLE) & (WS_VSCROLL | WS_HSCROLL); };
  EXPECT_EQ(bars(), WS_VSCROLL);
  // Width -1 fits a column to its content. Forty letters of 8 pixels need over 320, more than the
  // view's 300, so the horizontal bar appears.
  for (int32_t column : {0, 1}) Send(view, LVM_SETCOLUMNWIDTH, column, -1);
  Rect title;
  Send(header, HDM_GETITEMRECT, 1, &title);
  EXPECT_GT(title.left, 40 * 8);
  EXPECT_GT(title.Width(), 7 * 8) << "the title counts";
  EXPECT_EQ(bars(), WS_VSCROLL | WS_HSCROLL);
  Send(view, WM_HSCROLL, SB_BOTTOM);
  // The title moves with the scrolled rows. At the far right it ends where the vertical bar of 17
  // pixels begins.
  MapWindowPoints(header, view, title);
  EXPECT_EQ(title.right, 300 - 17);
  EXPECT_EQ(DrawnTexts(view)[1].second, title.left + 6);
  Send(view, LVM_DELETEALLITEMS);
  // Without rows only the title counts, so the columns fit again and both bars go.
  Send(view, LVM_SETCOLUMNWIDTH, 0, -1);
  EXPECT_EQ(bars(), 0u);
}

TEST_F(ListViews, MayBeDestroyedInsideEveryMessage) {
  DestroyInsideEveryMessage([&] {
    Make({{u"a", u"3"}, {u"b", u"1"}});
    Pump();
    Click(header, {5, 5});
    Click(view, {5, 30});
  });
}

}  // namespace
