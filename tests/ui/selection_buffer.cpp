#include "resources/selection_buffer.h"

#include "environment/settings.h"
#include "tests/program/records/with_records.h"
#include "tests/support/database_witness.h"
#include "tests/support/desktop_driver.h"
#include "zqkrnl/atom.h"

namespace {

using namespace siblings;
using namespace platform;
using testing::ElementsAre;

// The tests of this fixture run with the selection buffer's grid window, and without it.
class SelectionLines : public WithRecords, public testing::WithParamInterface<bool> {
 protected:
  static std::u16string CurrentRow() {
    std::u16string row(SboxGetLineSizeU(), u'?');
    SboxGetCurLineF(row.data());
    return row;
  }
};
INSTANTIATE_TEST_SUITE_P(Grid, SelectionLines, testing::Bool());

TEST_P(SelectionLines, TheRowBeyondTheLimitIsToldAndOverwritesNoLine) {
  AtomAddAtomF(ModuleNamed(), u"$SBO", 0, u"Too many", kAtomMessage, 2);
  window_ = StartStandardForms(GetParam());
  const std::tuple<uint32_t, Texts, Texts> cases[] = {
      {2, {"Nil", "Ada"}, {"Too many"}}, {3, {"Nil", "Ada", "Tom"}, {}}, {4, {"Nil", "Ada", "Tom"}, {}}};
  for (const auto& [limit, found, boxes] : cases) {
    CurrentSettings().most_rows = limit;
    EXPECT_EQ(FindAllOrders(), std::ssize(found));
    EXPECT_EQ(Found(), found);
    EXPECT_EQ(SboxGetCurPosUl(), 1u);
    EXPECT_EQ(boxes_.TakeTexts(), boxes);
  }
}

// Ada's order has three lines, Tom's has one. Each query must name a limit, since a server sends all rows
// that it finds.
TEST_P(SelectionLines, TheLimitCountsRecordsAndNotTheRowsOfTheirLines) {
  AtomAddAtomF(ModuleNamed(), u"$SBO", 0, u"Too many", kAtomMessage, 2);
  window_ = StartStandardForms(GetParam());
  const std::u16string by_lines = CardHGetJoinSqlPsz() + std::u16string(u"1=1 ORDER BY ORDERS.NO");
  const std::tuple<uint32_t, Texts, Texts, Texts> cases[] = {{1, {"Ada"}, {"Too many"}, {"2", "32"}},
                                                             {2, {"Ada", "Tom"}, {}, {"3", "48"}},
                                                             {4, {"Ada", "Tom"}, {}, {"5"}}};
  for (const auto& [limit, found, boxes, limits] : cases) {
    CurrentSettings().most_rows = limit;
    DbTest().calls.clear();
    DbTest().logs_calls = true;
    EXPECT_EQ(CardVFillSBufWithSqlCmdL(by_lines.c_str()), std::ssize(found));
    DbTest().logs_calls = false;
    EXPECT_EQ(Found(), found);
    EXPECT_EQ(boxes_.TakeTexts(), boxes);
    Texts sent;
    for (const DbLoggedCall& call : DbTest().calls) {
      const size_t place = call.sent.find(u" LIMIT ");
      if (call.operation == DbOperation::kExecute && place != call.sent.npos)
        sent.push_back(Utf8(call.sent.substr(place + std::size(u" LIMIT ") - 1)));
    }
    EXPECT_EQ(sent, limits);
  }
}

TEST_P(SelectionLines, ASearchThatFailsHalfwayIsShownAndLeavesNoLines) {
  StartAndFind(GetParam());
  DbTest().failures = {{DbOperation::kFetch, 1, {kSqlFetchError, 1, u"no"}}};
  EXPECT_EQ(FindAllOrders(), 0);
  EXPECT_EQ(TakeDbErrors(), 1u);
  EXPECT_EQ(SboxGetNbOfCardIdUl(), 0u);
  uint32_t count = 1;
  EXPECT_EQ(SboxFillFromCursorF(nullptr, 0, &count), kBadHandle);
  EXPECT_EQ(count, 0u);
}

TEST_P(SelectionLines, ColumnsWithoutDestinationGoToTheFieldsInTheirOrder) {
  AddJoin(u"LST", u"NAME");
  window_ = StartStandardForms(GetParam());
  EXPECT_EQ(CardVFillSBufWithSqlCmdL(u"SELECT ROWID,SHOP,NAME FROM ORDERS WHERE NO>0"), 2);
  EXPECT_THAT(Found(), ElementsAre("Ada", "Tom"));
  EXPECT_THAT(Found(u"LABEL"), ElementsAre("Miss", ""));
}

// The join doesn't run for the lines of a search, since a list of thousands would send as many requests. It
// still serves the line of a record that is saved.
TEST_P(SelectionLines, NamesThatTheSearchBringsAlongFollowTheirRecord) {
  AddJoin(u"LST", u"NAME");
  FldSetFldAttrF(Field(u"LST", u"NAME"), kAttrJoinAfterValidation);
  ASSERT_EQ(
      KXGrp::FindGrpPo(u"LST")->ParseSQLSpicingXmlF(u"",
                                                    u"<Sql><ComputedField DestField='LABEL'>(SELECT LABEL "
                                                    u"FROM ITEMS WHERE ITEM=NAME)</ComputedField></Sql>",
                                                    false, false),
      kSuccess);
  DbTest().logs_calls = true;
  StartAndFind(GetParam());
  EXPECT_FALSE(std::ranges::any_of(DbTest().calls, [](const DbLoggedCall& call) {
    return call.sent.starts_with(u"SELECT LABEL FROM ITEMS");
  }));
  DbTest().logs_calls = false;
  EXPECT_THAT(Found(u"LABEL"), ElementsAre("", "Miss", ""));

  std::u16string row = CurrentRow();
  row.replace(row.find(u"Ada"), 3, u"pen");
  EXPECT_EQ(SboxChgCurLineF(row.c_str()), kSuccess);
  EXPECT_THAT(Found(u"LABEL"), ElementsAre("", "Pen", ""));
}

TEST_P(SelectionLines, PackedRowsComeBackAsTheyWereWritten) {
  AddJoin(u"LST", u"NAME");
  StartAndFind(GetParam());
  const std::u16string ada = CurrentRow();
  std::u16string identifier(FldGetMaxValSizeU(Field(u"LST", u"$ROWID")), u'?');
  EXPECT_EQ(SboxGetCurCardIdF(identifier.data()), kSuccess);
  EXPECT_EQ(TrimRight(identifier), u"2");

  std::u16string other = ada;
  other.replace(other.find(u"Miss"), 4, u"Else");  // no column of the main table
  SboxSelLineF(3);
  EXPECT_EQ(SboxChgCurLineF(other.data()), kSuccess);
  EXPECT_EQ(CurrentRow(), ada);
  SboxSelLineF(1);
  const std::u16string without_number = CurrentRow();
  EXPECT_EQ(SboxInsLineF(ada.data()), kSuccess);
  EXPECT_EQ(SboxGetCurPosUl(), 1u);
  EXPECT_THAT(Found(), ElementsAre("Ada", "Nil", "Ada", "Ada"));

  SboxEmptyV();
  EXPECT_EQ(SboxInsLineF(without_number.data()), kSuccess);
  EXPECT_EQ(CurrentRow(), without_number);
  EXPECT_THAT(Found(), ElementsAre("Nil"));
}

TEST_P(SelectionLines, DeletingAnotherLineKeepsTheCurrentNumber) {
  StartAndFind(GetParam());
  for (uint32_t line : {0, 4}) {
    EXPECT_EQ(SboxDelLineF(line), kNotFound);
    EXPECT_EQ(SboxSelLineF(line), kNotFound);
  }
  EXPECT_EQ(SboxDelLineF(1), kSuccess);
  EXPECT_THAT(Found(), ElementsAre("Ada", "Tom"));
  EXPECT_EQ(Value(u"LST", u"NAME"), "Tom");
  for (uint32_t line : {2, 1}) EXPECT_EQ(SboxDelLineF(line), kSuccess);
  EXPECT_EQ(SboxGetCurPosUl(), 0u);
}

class SelectionGrid : public WithRecords {};

TEST_F(SelectionGrid, ClosingHidesItUnlessAHandlerObjects) {
  EXPECT_EQ(SboxCreateWndF(nullptr), kNotFound);
  StartAndFind();
  EXPECT_EQ(SboxCreateWndF(window_), kAlreadyExists);
  EXPECT_FALSE(SboxIsWndVisibleB());
  EXPECT_EQ(SboxShowWndF(true), kSuccess);
  const Handle frame = FormWindowH(SboxGetMainSBoxFormHndH(), kFormFrameWindow);
  for (bool objects : {true, false}) {
    on_event_ = [objects](uint32_t event, void*, uint64_t& answer) {
      if (event == kEventSelectionBuffer) answer = objects;
    };
    SendMessageW(frame, WM_CLOSE, 0, 0);
    EXPECT_EQ(SboxIsWndVisibleB(), objects);
  }
  EXPECT_TRUE(IsWindow(frame));
  DestroyWindow(frame);
  EXPECT_EQ(SboxShowWndF(true), kNotFound);
}

TEST_F(SelectionGrid, TheDialogGoesOnlyToLinesThatExist) {
  StartAndFind();
  driver::QueueSteps({[&](const driver::ModalInfo& modal) {
    const Handle dialog = modal.window;
    const auto type = [&](const char16_t* text, int32_t button) {
      SetDlgItemTextW(dialog, kGoToNumber, text);
      SendMessageW(dialog, WM_COMMAND, button, 0);
    };
    char16_t label[40];
    GetDlgItemTextW(dialog, kGoToLabel, label, std::size(label));
    EXPECT_EQ(Utf8(label), "Goto to card (1 to 3) :");
    EXPECT_EQ(GetDlgItemInt(dialog, kGoToNumber, nullptr, false), 2u);
    for (const char16_t* text : {u"0", u"4", u"x", u"4294967297"}) type(text, IDOK);
    EXPECT_EQ(SboxGetCurPosUl(), 2u);
    type(u"1", kGoToApply);
    EXPECT_EQ(Value(u"V", u"NAME"), "Nil");
    type(u"3", IDOK);
  }});
  SboxGoToLineDlgV();
  EXPECT_EQ(Value(u"V", u"NAME"), "Tom");
}

}  // namespace
