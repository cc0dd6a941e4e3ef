// Lists and grids: rows by keys and mouse, what reaches the instance, and the events of a change of record.
#include <random>

#include "platform/desktop/test_hooks.h"
#include "tests/siblings/forms/with_forms.h"
#include "zqkrnl/fldspt.h"
#include "zqkrnl/ginstfind.h"
#include "zqkrnl/ginstspt.h"
#include "zqkrnl/prgforms.h"
#include "zqkrnl/strlang.h"

namespace {

using namespace platform;
using namespace siblings;

class ListForms : public WithForms {
 protected:
  _GrpInstS* LongList(uint32_t lines, uint32_t options = kListOptions) {
    _GrpInstS* list = NewList({}, options);
    for (uint32_t line = 1; line <= lines; ++line) Append(list, line, u"Row");
    GinstSelLineF(list, 1);
    return list;
  }
  void ExpectRowsEqualLines(Form* form) {
    driver::Pump();
    _GrpInstS* list = FormGetGInstH(form);
    for (uint32_t row = 1, line;
         (line = FormRowAtLineU(form, row)) && line <= FormGetLineCountU(form) && row < 4; ++row) {
      const std::string number = ValueOf(list, line, no_);
      EXPECT_THAT(Shown(form, row), testing::StartsWith(number.substr(0, number.find(' '))));
    }
  }
};

TEST_F(ListForms, ChangedNewAndDeletedRowsReachTheInstance) {
  _GrpInstS* list = NewList();
  Form* form = ListForm(list);
  Type(u"\tAda");
  Press(VK_DOWN);
  EXPECT_EQ(TakeMoves(), "-NO +NAME ?2 =2");
  EXPECT_EQ(FormDelCurLineF(form), kSuccess);
  Press(VK_DOWN);
  Type(u"9\tDi");
  Click(form, name_, 1, 1);
  Type(u"i");
  EXPECT_EQ(FormValidLinesF(form), kSuccess);
  EXPECT_EQ(Lines(list), "1 Aida*, 3 Cy, 9 Di+");
  EXPECT_EQ(DeletedKeys(list), "2");
  EXPECT_EQ(Shown(form, 1) + "," + Shown(form, 3) + "," + Shown(form, 4), "1 Aida,9 Di,");
  ExpectNoStalePixels(form);
}

TEST_F(ListForms, LinesThatTheHostRearrangesShowAtOnce) {
  _GrpInstS* list = NewList();
  Form* form = ListForm(list);
  for (auto rearrange : {GinstMoveLineF, GinstSwapLineF}) {
    ASSERT_EQ(rearrange(list, 2, 3), kSuccess);
    ExpectNoStalePixels(form);
  }
}

TEST_F(ListForms, TypingReplacesAllOfASelectedValueThatHasGrown) {
  Form* form = ListForm(NewList());
  Press(VK_TAB);
  Set(name_, u"Annabel");
  FormRefreshLinesF(form);
  Type(u"Eve");
  EXPECT_EQ(Value(name_), "Eve");
}

TEST_F(ListForms, AnEmptyNewRowIsNeitherCheckedNorKept) {
  _GrpInstS* list = NewList({u"Ann"});
  FldSetValRequiredF(no_, true);
  Form* form = ListForm(list);
  Press(VK_DOWN);
  Press(VK_DOWN);
  EXPECT_EQ(FormGetLineCountU(form), 2u);
  EXPECT_EQ(FormGetListStateU(form), kFormLinePending);
  EXPECT_EQ(FormValidLinesF(form), kSuccess);
  Press(VK_UP);
  EXPECT_EQ(Lines(list), "1 Ann");
  Click(form, no_, 0, 2);
  EXPECT_EQ(FormGetCurLineU(form), 2u);
  Click(form, no_, 0, 1);
  EXPECT_EQ(Lines(list), "1 Ann");

  FormDelAllLinesF(form, kDropLines);
  Type(u"4");
  EXPECT_EQ(Lines(list), "4 +");
}

TEST_F(ListForms, AllowancesAndHandlersRefuse) {
  _GrpInstS* list = NewList();
  Form* form = ListForm(list);
  handler_ = [](uint32_t event, void*, void*) { return event == kEventFldClick; };
  Click(form, name_, 0, 2);
  EXPECT_EQ(TakeMoves(), "");
  GinstSetRestrictionF(list, kChangeRefused | kInsertRefused | kDeleteRefused);
  Type(u"5");
  Press(VK_DELETE);
  EXPECT_EQ(FormAppendLineF(form), kProgrammerRefused);
  EXPECT_EQ(FormDelCurLineF(form), kProgrammerRefused);
  EXPECT_EQ(FormGetListStateU(form), kFormListReadOnly);
  EXPECT_EQ(Lines(list), "1 Ann, 2 Bob, 3 Cy");
}

TEST_F(ListForms, ValidationStopsAtTheFirstBadLineAndField) {
  _GrpInstS* list = NewList();
  Form* form = ListForm(list);
  FldSetValRequiredF(name_, true);
  FormSelLineF(form, 2, kFormWithoutEvents);
  Set(name_, u"");
  FormSelLineF(form, 3, kFormWithoutEvents);
  EXPECT_EQ(FormValidLinesF(form), kValueRequired);
  EXPECT_EQ(FormGetCurLineU(form), 2u);
  EXPECT_EQ(FormCurFldH(form), name_);
  Type(u"Bo");
  EXPECT_EQ(FormValidLinesF(form), kSuccess);
  EXPECT_EQ(FormLinesSavedF(form), kSuccess);
  EXPECT_EQ(Lines(list), "1 Ann, 2 Bo, 3 Cy");
}

TEST_F(ListForms, ARefillForgetsDeletedLinesAndAReloadDropsTheFields) {
  _GrpInstS* list = NewList();
  Form* form = ListForm(list);
  FormDelCurLineF(form);
  FormBeginFillF(form);
  FormDelAllLinesF(form, kDropLines);
  Append(list, 7, u"Gus");
  Append(list, 8, u"Hal");
  FormEndFillF(form);
  EXPECT_EQ(GinstGetNbOfDelLineU(list), 0u);
  Set(name_, u"Foreign");
  FormReloadLineF(form, 1);
  EXPECT_EQ(Lines(list), "7 Gus, 8 Hal");
  EXPECT_EQ(Shown(form, 2), "8 Hal");
}

TEST_F(ListForms, DeletedLinesThatAreKeptAreNotDrawnAndPassedOver) {
  _GrpInstS* list = NewList({u"Ann", u"Bob", u"Cy"}, kListOptions | kGinstKeepsDeletedLines);
  Form* form = ListForm(list);
  Press(VK_DOWN);
  FormDelCurLineF(form);
  EXPECT_EQ(Shown(form, 2), "3 Cy");
  EXPECT_EQ(FormGetCurLineU(form), 3u);
  Press(VK_UP);
  EXPECT_EQ(FormGetCurLineU(form), 1u);
  EXPECT_EQ(FormRowAtLineU(form, 3), 4u);
}

TEST_F(ListForms, TypingBeginsARowWhereTheOnlyOneIsDeleted) {
  for (const uint32_t options : {0u, uint32_t{kGinstKeepsDeletedLines}}) {
    for (const bool leaves : {false, true}) {
      _GrpInstS* list = NewList({u"Ann"}, kListOptions | options);
      Form* form = ListForm(list);
      FldSetValRequiredF(no_, true);
      Set(no_, u"");  // nobody is asked for it any more
      FormDelCurLineF(form);
      EXPECT_EQ(FormGetCurLineU(form), 0u);
      if (leaves) {
        EXPECT_EQ(FormRowStartF(form), kSuccess);
      }
      Type(u"2\tBob");
      EXPECT_EQ(Lines(list), options ? "1 Ann-, 2 Bob+" : "2 Bob+");
    }
  }
}

TEST_F(ListForms, FollowsWhatScriptsDoToItsInstance) {
  _GrpInstS* other = NewList({u"Xan", u"Yo"});
  _GrpInstS* list = NewList();
  Form* form = ListForm(list);
  EXPECT_EQ(FldSptSetPrgValueF(list, name_, 3, u"Al", true, kReasonCaller, false), kSuccess);
  EXPECT_EQ(Shown(form, 3), "3 Al");
  const uint32_t order = kSortDescending;
  EXPECT_EQ(GinstSortGinstF(list, 1, &name_, &order, 1, kToLastLine), kSuccess);
  EXPECT_EQ(Shown(form, 1), "2 Bob");
  EXPECT_EQ(GinstSptSelectLineF(list, 3, true, true, nullptr), kSuccess);
  EXPECT_EQ(FldSptSelFldF(no_, kFormFieldAfter, kFormCaretAtEnd, nullptr), kSuccess);
  GinstSelGInstF(other);
  Type(u"o");
  EXPECT_EQ(Lines(list), "2 Bob, 1 Ann, 3 Alo*") << "the key goes to the form's instance";
  EXPECT_EQ(GinstCopyGInstToGInstF(other, list), kSuccess);
  EXPECT_EQ(FormOfGInstH(list), form);
  EXPECT_EQ(Shown(form, 2) + "," + Shown(form, 3), "2 Yo,");
  ExpectNoStalePixels(form);
  EXPECT_EQ(GinstSptDelGInstF(list, 1), kSuccess);
  EXPECT_EQ(FormKindU(form), 0u);
}

TEST_F(ListForms, TheSplitIsDraggedAndAFreeGridStaysInFrontAndInside) {
  PrgSetClientWndV(window_);
  Form* grid = Create({.x = 700, .y = 500, .width = 200, .kind = kListGrid, .instance = NewList()});
  FormShowF(grid, true);
  Form* form = Create({.y = 340, .kind = kStandardListForm, .instance = NewList()});
  CurrentProgram()->list_form = form;
  const auto place = [](Form* of) {
    Rect frame;
    GetWindowRect(FormWindowH(of, kFormFrameWindow), frame);
    return frame;
  };
  EXPECT_EQ(place(grid), (Rect{560, 340, 760, 540}));
  EXPECT_EQ(GetWindow(window_, GW_CHILD), FormWindowH(grid, kFormFrameWindow));
  driver::MoveMouse(window_, {50, 342});
  driver::Pump();
  EXPECT_EQ(driver::CursorShape(), IDC_SIZENS);
  driver::HoldButton();
  driver::MoveMouse(window_, {50, 242});
  driver::ReleaseButton();
  driver::Pump();
  EXPECT_EQ(place(form).top, 240);
}

TEST_F(ListForms, AGridChangesTheRecordWithEventsAndSavesNothing) {
  _GrpInstS* list = NewList();
  FldSetFldAttrF(due_, kAttrEchoOff);
  Form* grid = Grid(list);
  Set(name_, u"Foreign");
  Type(u"x");
  Press(VK_END);
  EXPECT_EQ(FormSelLineF(grid, 3, kFormWithEvents), kSuccess);
  EXPECT_EQ(FormSelLineF(grid, 4, kFormWithEvents), kNotFound);
  EXPECT_EQ(TakeMoves(), "?3 =3 ?3 =3");
  EXPECT_EQ(Lines(list), "1 Ann, 2 Bob, 3 Cy");
  handler_ = [](uint32_t event, void*, void*) {
    return event == kEventBeforeRowChange ? kProgrammerRefused : 0u;
  };
  Click(grid, name_, 0, 1);
  EXPECT_EQ(TakeMoves(), "?1");
  EXPECT_EQ(FormClipboardF(grid, kFormCopy), kSuccess);
  EXPECT_EQ(driver::ClipboardText(), u"3\tCy\t");
  EXPECT_EQ(FormClipboardF(grid, kFormPaste), kNotFound);
}

// The record that the user leaves may be a new one, which gets its row only then.
TEST_F(ListForms, AGridGoesToTheRowThatWasPickedAlsoWhenAHandlerAddsOneBefore) {
  _GrpInstS* list = NewList();
  Form* grid = Grid(list);
  handler_ = [&](uint32_t event, void*, void*) {
    if (event != kEventBeforeRowChange) return event == kEventRowChanged ? 1u : 0u;
    EXPECT_EQ(GinstExSelLineF(list, 1, 0, 0), kSuccess);
    EXPECT_EQ(GinstInsEmptyLineF(list, kLineUnchanged), kSuccess);
    return 0u;
  };
  EXPECT_EQ(FormSelLineF(grid, 2, kFormWithEvents), kSuccess);
  EXPECT_EQ(TakeMoves(), "?2 =3");
}

TEST_F(ListForms, TheThumbReachesRowsBeyondSixteenBits) {
  Form* grid = Grid(LongList(70000, 0));
  Rect client;
  GetClientRect(SurfaceOf(grid), client);
  driver::MoveMouse(SurfaceOf(grid), {client.right + 8, GetSystemMetrics(SM_CYHSCROLL) + 3});
  driver::HoldButton();
  driver::MoveMouse(SurfaceOf(grid), {client.right + 8, client.bottom});
  driver::ReleaseButton();
  const std::string second = Shown(grid, 2);
  EXPECT_EQ(FormGetCurLineU(grid), 1u);
  Click(grid, name_, 0, 2);
  EXPECT_GT(FormGetCurLineU(grid), 69980u);
  EXPECT_EQ(second, std::to_string(FormGetCurLineU(grid)) + " Row");
  ExpectNoStalePixels(grid);
}

TEST_F(ListForms, BearsARandomUserAndHandlersThatInterfere) {
  constexpr uint32_t kKeys[] = {VK_UP,  VK_DOWN, VK_LEFT, VK_RIGHT, VK_PRIOR,  VK_NEXT,
                                VK_TAB, VK_BACK, VK_END,  '1',      VK_DELETE, VK_INSERT};
  std::mt19937 random(7);
  _GrpInstS* list = LongList(40);
  Form* form = ListForm(list);
  bool is_inside = false;
  handler_ = [&](uint32_t, void*, void*) {
    if (random() % 60 || std::exchange(is_inside, true)) return 0;
    const uint32_t choice = random() % 4;
    if (choice == 0) FormDelCurLineF(form);
    if (choice == 1) FormSelLineF(form, random() % 40, kFormWithEvents);
    if (choice == 2) FormMakeFldCurF(form, name_, 0, 0, 0);
    if (choice == 3) FormFreeF(form);
    is_inside = false;
    return 0;
  };
  for (int step = 0; step < 800 && !HasFailure(); ++step) {
    const uint32_t choice = random() % 10;
    if (choice == 0) FormMoveF(form, 0, 0, 400 + random() % 300, 120 + random() % 300);
    if (choice == 1) driver::Click(SurfaceOf(form), {Bounded(random() % 150), Bounded(random() % 80)});
    if (choice == 2) driver::TurnWheel(random() % 2 ? 1 : -1);
    if (choice > 2) driver::PressKey(kKeys[random() % std::size(kKeys)], {});
    driver::AdvanceClock(1000);  // so that two clicks are no double click
    driver::Pump();
    is_inside = true;
    if (!FormKindU(form)) form = ListForm(list);
    ExpectRowsEqualLines(form);
    if (step % 8 == 0) ExpectNoStalePixels(form);
    is_inside = false;
  }
  handler_ = nullptr;
  boxes_.Take();  // forgets the boxes about invalid lines
}

}  // namespace
