/*
 * Checks the window, cursor, clipboard, font and resource helpers against a simulated desktop. The
 * tests set up screen sizes, monitors, colours or planned failures through the platform hooks,
 * call a Wut function, and read the effect back from the driver or from the window itself. Several
 * helpers keep state between calls, such as the wait count, brushes and the adjusted font, so the
 * order of calls within a test is part of what it checks. Resetting instance_ ends the data
 * instance and shows which cached objects go with it.
 */
#include <bit>
#include <cstdio>
#include <cstring>

#include "platform/desktop/test_hooks.h"
#include "platform/failure_plan.h"
#include "platform/memory.h"
#include "platform/modules.h"
#include "platform/process.h"
#include "platform/test_hooks.h"
#include "siblings/window_utilities.h"
#include "tests/environment/desktop.h"
#include "tests/support/reset_all.h"
#include "tests/support/rights.h"

namespace {

using namespace platform;
using testing::ElementsAre;
using WindowServices = WithDesktop;

Handle CreateChild(Handle parent, uint64_t id = 0, Rect place = {0, 0, 10, 10}) {
  return CreateTestWindow({.style = WS_CHILD | WS_VISIBLE, .place = place, .parent = parent, .id = id});
}

TEST_F(WindowServices, WaitsNest) {
  WutSetNormCursKindV(kCursorText);
  EXPECT_EQ(driver::CursorShape(), IDC_IBEAM);
  // Waits are counted: after three, two returns to normal still show the wait cursor and the third
  // shows the normal one. The kind set meanwhile is just remembered, so the arrow appears at the
  // end and not the earlier text cursor.
  for (int i = 0; i < 3; ++i) WutSelWaitCursV();
  WutSetNormCursKindV(kCursorArrow);
  WutSelNormCursV();
  WutSelNormCursV();
  EXPECT_EQ(driver::CursorShape(), IDC_WAIT);
  EXPECT_TRUE(WutIsWaitCursorOnB());
  WutSelNormCursV();
  WutSelNormCursV();  // a call too many has no effect later
  EXPECT_EQ(driver::CursorShape(), IDC_ARROW);

  // The result is the count before the call. It is 0 here, which shows that the surplus return
  // above did not push the count below zero.
  EXPECT_EQ(WutForceCursorI(5), 0);
  EXPECT_EQ(driver::CursorShape(), IDC_WAIT);
  // Another cursor is put in place by hand to show that going from 5 to 2 leaves the shape alone.
  // The shape changes when the count leaves or reaches zero.
  SetCursor(LoadCursorW(nullptr, IDC_IBEAM));
  EXPECT_EQ(WutForceCursorI(2), 5);
  EXPECT_EQ(driver::CursorShape(), IDC_IBEAM);
  EXPECT_EQ(WutForceCursorI(0), 2);
  EXPECT_EQ(driver::CursorShape(), IDC_ARROW);

  WutSetNormCursKindV(7);
  ExpectInternalError();
  WutSetNormCursKindV(kCursorArrow);
}

TEST_F(WindowServices, InteractivityIsAskedOnce) {
  SetWindowStationFlags(WSF_VISIBLE);
  EXPECT_TRUE(WutIsProcessInteractiveB());
  // The first answer is kept, so hiding the station afterwards makes no difference.
  SetWindowStationFlags(0);
  EXPECT_TRUE(WutIsProcessInteractiveB());
}

TEST_F(WindowServices, WindowsAreCentred) {
  // The parent is 400 by 300 inside. Across, 200 less half of 301, cut to 150, gives 50. Down, 150
  // less 250 would be -100, which is raised to 0 so that the top stays in reach.
  Handle child = CreateChild(main_window_, 1, {0, 0, 301, 500});
  WutCenterWndV(main_window_, child);
  EXPECT_EQ(PlaceOf(child, main_window_), (Rect{50, 0, 351, 500}));
  Handle owned = CreateTestWindow({.place = {0, 0, 300, 100}, .parent = main_window_});
  // An owned window is placed in screen coordinates around the middle of its owner; without a
  // parent it is centred on the screen, here around (500, 400).
  WutCenterWndV(main_window_, owned);
  EXPECT_EQ(PlaceOf(owned), (Rect{150, 200, 450, 300}));
  WutCenterWndV(nullptr, owned);
  EXPECT_EQ(PlaceOf(owned), (Rect{350, 350, 650, 450}));

  driver::SetMonitors({{{0, 0, 1000, 800}, {}, true}, {{1000, 0, 1500, 400}, {}, false}});
  // The rectangle lies mostly on the second monitor and keeps its size of 200 by 550. Right and
  // bottom are pulled in to 1500 and 400, which leaves the top at -150 because 550 does not fit
  // into 400.
  _RectS place = {1400, -50, 1600, 500};
  WutFitToMonitorV(&place);
  EXPECT_EQ(std::bit_cast<Rect>(place), (Rect{1300, -150, 1500, 400}));
}

// Without shrinking, a rectangle is only moved, and one that is too wide ends flush right: 500 in
// a parent of 400 starts at -100. With shrinking, a side as large as the parent's or larger
// becomes one less than it, so 500 becomes 399 and runs from 1 to 400. The result of
// WutEnsureRectVisibleB tells whether anything changed.
TEST_F(WindowServices, WindowsAreBroughtIntoTheirParent) {
  const struct {
    Rect before;
    bool may_shrink;
    Rect after;
  } rows[] = {
      {{0, 0, 400, 300}, false, {0, 0, 400, 300}},    {{0, 0, 400, 300}, true, {0, 0, 399, 299}},
      {{-5, 280, 45, 330}, false, {0, 250, 50, 300}}, {{20, -9, 520, 1}, false, {-100, 0, 400, 10}},
      {{20, -9, 520, 1}, true, {1, 0, 400, 10}},
  };
  for (const auto& row : rows) {
    auto record = std::bit_cast<_RectS>(row.before);
    EXPECT_EQ(WutEnsureRectVisibleB(main_window_, &record, row.may_shrink), row.before != row.after);
    Handle child = CreateChild(main_window_, 1, row.before);
    WutEnsureWndVisibleV(main_window_, child, row.may_shrink);
    EXPECT_EQ(PlaceOf(child, main_window_), row.after);
  }
}

TEST_F(WindowServices, ChildrenAreMovedAtOnceOrLater) {
  Handle child = CreateChild(main_window_), moves = BeginDeferWindowPos(1), first = moves;
  _RectS here = {0, 0, 10, 10}, there = {1, 2, 30, 40};
  // The child already stands at this place, so nothing is queued and the handle stays the same.
  WutRepositionWndV(&moves, child, &here);
  EXPECT_EQ(moves, first);
  // The call may replace the handle in moves, so EndDeferWindowPos must get the current one. Until
  // then the child keeps its old place.
  WutRepositionWndV(&moves, child, &there);
  EXPECT_EQ(PlaceOf(child, main_window_), std::bit_cast<Rect>(here));
  EndDeferWindowPos(moves);
  EXPECT_EQ(PlaceOf(child, main_window_), std::bit_cast<Rect>(there));
  WutRepositionWndV(nullptr, child, &here);
  EXPECT_EQ(PlaceOf(child, main_window_), std::bit_cast<Rect>(here));
  // A window that is not a child is refused with an internal error.
  WutRepositionWndV(nullptr, main_window_, &here);
  ExpectInternalError();
}

TEST_F(WindowServices, TheTreeIsSearchedUpAndDown) {
  Handle outer = CreateChild(main_window_, 1), inner = CreateChild(outer, 1), leaf = CreateChild(inner, 2);
  EXPECT_EQ(WutGetTopLevelWndH(leaf), main_window_);
  EXPECT_EQ(WutGetTopLevelWndH(main_window_), nullptr);
  // The answer is the direct child of the first window on the way down to the second, and null
  // when both are the same.
  EXPECT_EQ(WutGetFirstDescendantWndH(main_window_, leaf), outer);
  EXPECT_EQ(WutGetFirstDescendantWndH(inner, inner), nullptr);
  // Both outer and inner have the id 1. The inner one is returned, so windows further down are
  // looked at before the one that holds them.
  EXPECT_EQ(WutGetDescendantWndH(main_window_, 1), inner);
  EXPECT_EQ(WutGetDescendantWndH(main_window_, 2), leaf);
  EXPECT_EQ(WutGetDescendantWndH(main_window_, 3), nullptr);

  const Handle hand = LoadIconW(nullptr, IDI_HAND);
  const int64_t of_class = AsNumber(hand), own = AsNumber(LoadIconW(nullptr, IDI_QUESTION));
  const Handle top = CreateTestWindow({.window_class = u"WITHICON", .icon = hand});
  const Handle popup = CreateTestWindow({.parent = top});
  // The top window gets a small icon of its own but no big one, so the popup has to take the big
  // one from the window class.
  SendMessageW(top, WM_SETICON, ICON_SMALL, own);
  WutSetWndIconToTopLevelOneV(popup);
  EXPECT_EQ(SendMessageW(popup, WM_GETICON, ICON_BIG, 0), of_class);
  EXPECT_EQ(SendMessageW(popup, WM_GETICON, ICON_SMALL, 0), own);
}

// The strings show main_window_, owner, other, modal and disabled in that order. Flag 1 disables
// the main window, 2 the owner, and 7 reaches the unrelated window too. The list remembers what
// the call itself disabled, so the window that was disabled beforehand stays so after the undo.
TEST_F(WindowServices, OnlyWhatWasDisabledForAModalWindowIsEnabledAgain) {
  Handle owner = CreateTestWindow(), modal = CreateTestWindow({.parent = owner}), other = CreateTestWindow();
  Handle disabled = CreateTestWindow({.style = WS_POPUP | WS_DISABLED});
  auto enabled = [&] {
    std::string text;
    for (Handle window : {main_window_, owner, other, modal, disabled})
      text += IsWindowEnabled(window) ? '+' : '-';
    return text;
  };
  for (auto [flags, meanwhile] :
       {std::pair{0, "++++-"}, {1, "-+++-"}, {2, "+-++-"}, {3, "--++-"}, {7, "---+-"}}) {
    // The modal window starts out disabled to show that the call enables it, even with flags 0.
    EnableWindow(modal, false);
    void* list = WutDisableWndForModalPh(modal, flags);
    EXPECT_EQ(enabled(), meanwhile);
    WutEnableWndAfterModalV(list);
    EXPECT_EQ(enabled(), "++++-");
  }

  // Of 20 enabled windows 4 stay enabled, so one call disables 16 here and leaves the rest alone.
  // Undoing must bring back exactly those.
  std::vector<Handle> many = {main_window_, owner, other};
  while (many.size() < 20) many.push_back(CreateTestWindow());
  void* list = WutDisableWndForModalPh(modal, kDisableThreadWindows);
  EXPECT_EQ(std::ranges::count_if(many, IsWindowEnabled), 4);
  WutEnableWndAfterModalV(list);
  EXPECT_EQ(std::ranges::count_if(many, IsWindowEnabled), 20);
}

TEST_F(WindowServices, KeysAreDroppedButNoOtherMessages) {
  PostMessageW(main_window_, WM_KEYDOWN, 'A', 0);
  PostMessageW(main_window_, WM_USER, 1, 2);
  PostMessageW(main_window_, WM_CHAR, 'a', 0);
  PostQuitMessage(3);
  WutEmptyKbBufV(nullptr);
  _MessageS message;
  // This call must leave WM_USER in the queue, because the next one returns it. That one does take
  // the message out, although its last argument is 0, so the third call meets the quit message: it
  // returns false, with the exit code 3 in wparam.
  EXPECT_TRUE(WutCheckAndProcessMessageB(&message, nullptr, true, PM_NOREMOVE));
  EXPECT_TRUE(WutCheckAndProcessMessageB(&message, nullptr, false, 0));
  EXPECT_EQ(std::tuple(message.window, message.message, message.lparam),
            std::tuple(main_window_, WM_USER, 2));
  EXPECT_FALSE(WutCheckAndProcessMessageB(&message, nullptr, false, 0));
  EXPECT_EQ(message.wparam, 3u);
}

TEST_F(WindowServices, ListItemsOfAnyLengthAreComparedWhole) {
  Handle list =
      CreateWindowExW(0, u"LISTBOX", u"", WS_CHILD, 0, 0, 50, 50, main_window_, 91, nullptr, nullptr);
  std::u16string wide(500, u'x'), wider = wide + u'y';
  for (const char16_t* item : {u"ab", wide.c_str(), u"ab", wider.c_str(), u"AB"}) {
    SendMessageW(list, LB_ADDSTRING, 0, reinterpret_cast<int64_t>(item));
  }
  // Results count from one, with 0 for not found. The text stands at indexes 0 and 2 and the
  // answer is 3, the later of the two; the entry differing in case is not taken.
  EXPECT_EQ(WutFindListBoxStrU(main_window_, 91, u"ab"), 3u);
  EXPECT_EQ(WutFindListBoxStrU(main_window_, 91, wide.c_str()), 2u);
  // The first 135 characters of a longer item do not count as a match.
  EXPECT_EQ(WutFindListBoxStrU(main_window_, 91, wide.substr(0, 135).c_str()), 0u);
}

TEST_F(WindowServices, ColourMessagesGoToTheControlItself) {
  Handle control = CreateChild(main_window_, 5);
  // Kinds 0 to 6 follow the order of the colour messages, starting at WM_CTLCOLORMSGBOX. Kind 7
  // lies past the last of them and is treated as an edit control.
  for (auto [kind, message] : {std::pair{0u, WM_CTLCOLORMSGBOX},
                               {1, WM_CTLCOLOREDIT},
                               {3, WM_CTLCOLORBTN},
                               {6, WM_CTLCOLORSTATIC},
                               {7, WM_CTLCOLOREDIT}}) {
    driver::NoteMessages(true);
    WutSetCtlBkgColorV(main_window_, 5, kind);
    EXPECT_THAT(driver::NotedMessages(control),
                ElementsAre(testing::Field(&driver::NotedMessage::message, message)));
  }
}

TEST_F(WindowServices, RectanglesAreFilledWithPureAndOtherColours) {
  // The device now has 0 as its nearest colour to 0x102030, so that colour is not a pure one. It
  // must still come out exactly as asked.
  SetNearestColor(0x102030, 0);
  Handle context = GetDC(main_window_);
  for (uint32_t colour : {0x0000FF, 0x102030}) {
    SetBkColor(context, colour);
    _RectS area = {5, 5, 10, 10};
    WutDrawFastRectV(context, &area);
    EXPECT_EQ(driver::PixelOf(main_window_, {9, 9}), colour);
    // The right edge is exclusive, so x = 10 stays untouched.
    EXPECT_NE(driver::PixelOf(main_window_, {10, 9}), colour);
  }
  ReleaseDC(main_window_, context);
}

TEST_F(WindowServices, TextsAndFilesReachTheClipboard) {
  EXPECT_EQ(WutCopyTextToClipboardF(u"é😀"), kSuccess);
  EXPECT_EQ(driver::ClipboardText(), u"é😀");
  std::FILE* file = std::tmpfile();
  std::fputs((std::string(600, 'a') + "\xE9").c_str(), file);
  // The text has to leave the stream's buffer, since the copy reads through the descriptor. The
  // descriptor then stands at the end of the file, so the copy must start from the beginning by
  // itself.
  std::fflush(file);
  EXPECT_EQ(WutCopyFileToClipboardF(fileno(file)), kSuccess);
  std::fclose(file);
  EXPECT_EQ(WutCopyFileToClipboardF(-1), kInputOutputError);
  driver::HoldClipboard(true);
  EXPECT_EQ(WutCopyTextToClipboardF(u"no"), kInUse);
  driver::HoldClipboard(false);
  // The failed attempts must leave the clipboard as it was: the text copied from the file is still
  // there afterwards, with its byte 0xE9 turned into é.
  PlanFailure({.operation = Operation::kGlobalMemory, .fail = 1});
  EXPECT_EQ(WutCopyTextToClipboardF(u"no"), kOutOfMemory);
  EXPECT_EQ(driver::ClipboardText(), std::u16string(600, u'a') + u'é');

  Handle block = GlobalAlloc(GMEM_MOVEABLE, 3);
  std::memcpy(GlobalLock(block), "ab", 3);
  Handle copy = WutCopyHandleH(block);
  // Freeing the original first proves that the copy has its own memory.
  GlobalFree(block);
  EXPECT_EQ(GlobalSize(copy), 3u);
  EXPECT_STREQ(static_cast<char*>(GlobalLock(copy)), "ab");
  GlobalFree(copy);
  EXPECT_THAT(ResetAll(), testing::Not(testing::Contains(testing::HasSubstr("global"))));
}

TEST_F(WindowServices, TextsFallBackToEnglish) {
  // Text 7 exists in both ranges and the plain id wins. Text 8 exists just as 10008, so the lookup
  // falls back by adding 10000. Text 9 is in neither, which gives an empty text and kNotFound.
  static constexpr StringResource kRows[] = {{7, u"sept"}, {10007, u"seven"}, {10008, u"eight"}};
  Handle module = RegisterLibrary({u"texts.dll", {}, {}});
  RegisterStrings(module, kRows);
  UseLanguage(1);
  // The length of 4 passed below excludes the terminating zero, so "eight" is cut to "eigh"; the
  // allocating variant returns it whole.
  char16_t text[5];
  for (auto [id, expected] : {std::pair{7u, u"sept"}, {8, u"eigh"}, {9, u""}}) {
    EXPECT_EQ(WutGetTxtFromInstResF(module, id, text, 4), *expected ? kSuccess : kNotFound);
    EXPECT_EQ(std::u16string(text), expected);
  }
  EXPECT_EQ(std::u16string(WutAllocTxtFromInstResPsz(module, 8)), u"eight");
  EXPECT_EQ(WutAllocTxtFromInstResPsz(module, 9), nullptr);
}

TEST_F(WindowServices, BrushesAreKeptUntilTheColoursChangeOrTheInstanceEnds) {
  Handle first = WutGetSysColorBrushH(20);
  EXPECT_EQ(WutGetSysColorBrushH(20), first);
  WutSysColorChangeV();
  Handle second = WutGetSysColorBrushH(20);
  // Deleting fails because the colour change has already deleted the brush.
  EXPECT_FALSE(DeleteObject(first));
  EXPECT_NE(second, first);
  EXPECT_EQ(WutGetSysColorBrushH(21), nullptr);
  ExpectInternalError();
  // Colour 1 has not been asked for yet, so a brush must really be created and the planned failure
  // takes effect.
  PlanFailure({.operation = Operation::kBrush, .fail = 1});
  EXPECT_EQ(WutGetSysColorBrushH(1), nullptr);
  ExpectInternalError();
  instance_.reset();
  EXPECT_FALSE(DeleteObject(second));
}

TEST_F(WindowServices, PointsAndPixelsUseTheirOwnResolution) {
  SetScreenTraits({.caps = {{LOGPIXELSX, 120}, {LOGPIXELSY, 96}}});
  // Points to pixels uses the horizontal resolution: 10 * 120 / 72 is 16.7, rounded to 17. Pixels
  // to points uses the vertical one: 13 * 72 / 96 is 9.75, rounded to 10. A resolution of 0 gives
  // 0 instead of a division by zero.
  EXPECT_EQ(WutCnvPtToPixX(nullptr, 10), 17);
  EXPECT_EQ(WutCnvPixToPtU(nullptr, 13), 10u);
  SetScreenTraits({.caps = {{LOGPIXELSX, 0}, {LOGPIXELSY, 0}}});
  EXPECT_EQ(WutCnvPtToPixX(nullptr, 10), 0);
  EXPECT_EQ(WutCnvPixToPtU(nullptr, 13), 0u);
}

// The smaller ratio serves for both directions and for fonts. Design 2 gives 2 on 1600 by 1200 but
// 1 on 1024 by 600: half the height sets the limit, although the width would allow 1.28.
TEST_F(WindowServices, FormsGrowByTheSmallerRatio) {
  const struct {
    int32_t width, height, design;
    double ratio;
  } rows[] = {{1600, 1200, 2, 2},  {640, 480, 0, 2},    {1024, 600, 2, 1},
              {1920, 720, 1, 1.5}, {1920, 720, 5, 1.5}, {800, 600, 4, 1}};
  for (const auto& row : rows) {
    driver::SetMetric(SM_CXSCREEN, row.width);
    driver::SetMetric(SM_CYSCREEN, row.height);
    UseRights({{u"$PRGORIGINALSIZE", {static_cast<char16_t>(u'0' + row.design)}}});
    WutComputeResizeRatiosV();
    EXPECT_EQ(std::tuple(WutGetResizeXRatioD(), WutGetResizeYRatioD(), WutGetFontRatioD()),
              std::tuple(row.ratio, row.ratio, row.ratio));
  }
  // The last row must be one with ratio 1, since then the stock font itself is returned.
  EXPECT_EQ(WutGetAdjustedSystemFontH(), GetStockObject(SYSTEM_FONT));
}

TEST_F(WindowServices, FontsGrowNoWiderThanTheForms) {
  driver::SetMetric(SM_CXSCREEN, 1600);
  driver::SetMetric(SM_CYSCREEN, 1200);
  UseRights({{u"$PRGORIGINALSIZE", u"2"}});
  WutComputeResizeRatiosV();
  UseFixedMetrics(true);
  // The entry for height 0 serves the heights without one of their own and is far too wide, so
  // candidates such as -20 are rejected.
  SetFontCell(u"Wide", 0, {30, 30, 20});
  SetFontCell(u"Wide", -10, {5, 10, 8});
  SetFontCell(u"Wide", -18, {10, 18, 14});
  LogFont font = {.height = -10, .face = u"Wide"};
  // A ratio of 2 would turn -10 into -20. The search settles on -18, whose width of 10 is just
  // twice the 5 measured at -10.
  EXPECT_EQ(WutFindNewFontSizeI(&font), -18);
  font.height = 0;
  EXPECT_EQ(WutFindNewFontSizeI(&font), 0);

  font.height = -10;
  Handle small = CreateFontIndirectW(font);
  EXPECT_EQ(WutGetExtraSpaceHeightX(nullptr, small), 3);
  DeleteObject(small);

  LogFont system;
  GetObjectW(GetStockObject(SYSTEM_FONT), system);
  Handle adjusted = WutGetAdjustedSystemFontH();
  ASSERT_TRUE(GetObjectW(adjusted, font));
  EXPECT_EQ(std::u16string(font.face), u"Tahoma");
  EXPECT_GT(std::abs(font.height), std::abs(system.height));
  // A second call returns the same font, which belongs to the data instance and is gone once that
  // ends.
  EXPECT_EQ(WutGetAdjustedSystemFontH(), adjusted);
  instance_.reset();
  EXPECT_FALSE(GetObjectW(adjusted, font));
}

}  // namespace
