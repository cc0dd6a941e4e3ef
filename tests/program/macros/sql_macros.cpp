#include "program/macros/sql_macros.h"

#include "program/runtime/instance.h"
#include "resources/sql_macros.h"
#include "siblings/database/sql_text.h"
#include "tests/program/macros/with_macros.h"
#include "zqkrnl/fld.h"
#include "zqkrnl/fldprop.h"
#include "zqkrnl/fldval.h"
#include "zqkrnl/sbox.h"

namespace {

using namespace platform;
using namespace platform::driver;
using testing::Contains;
using testing::ElementsAre;

class SqlMacros : public WithMacros {
 protected:
  Texts Act(uint32_t action, std::vector<Step> steps = {}) {
    QueueSteps(std::move(steps));
    PrgProcessActionL(action, 0);
    EXPECT_EQ(StepsLeft(), 0u);
    EXPECT_EQ(Complaints(), Texts());
    return Boxes();
  }
  // Fills the first dialog in and presses OK.
  Texts Create(uint32_t action, const char16_t* sql, std::vector<Step> then = {},
               const char16_t* name = u"M") {
    const Step paste = [=](const ModalInfo& dialog) { SetDlgItemTextW(dialog.window, kSqlMacroText, sql); };
    then.insert(then.begin(), {paste, step::SetText(kSqlMacroName, u"Mine"),
                               step::SetText(kSqlMacroUniqueName, name), step::Press(IDOK)});
    return Act(action, then);
  }
  static std::vector<Step> Question(const char16_t* field) {
    return {step::Press(kSqlCreateButton), step::SetText(kSqlQuestionName, field),
            step::SetText(kSqlQuestionPrompt, u"Which"), step::Press(kSqlCreateButton)};
  }
  static uint32_t Id() { return MacroFindMacroByNameU(u"M"); }
  static Texts Committed(const char* query) {
    EXPECT_EQ(DbConnCommitF(DbDataConnH()), kSuccess);
    return WithProgram::Rows(query);
  }
};

TEST(SqlMacroText, LosesItsLineCommentsWithItsLineEnds) {
  const std::pair<const char16_t*, const char*> kCases[] = {
      {u"A=1 -- it's\r\nAND B=2", "A=1  AND B=2"},
      {u"A='--'\r\nAND \"--\"=2--", "A='--'  AND \"--\"=2 "},
      {u"A/* --\n*/=1--x\rAND B", "A/* -- */=1 AND B"}};
  for (auto [typed, kept] : kCases) EXPECT_EQ(Utf8(siblings::SqlOnOneLine(typed)), kept);
}

TEST(SqlMacroText, NarrowsASelectionThatHasAConditionAlready) {
  const std::tuple<const char16_t*, const char16_t*, const char*> kCases[] = {
      {u"SELECT A FROM T", u" WHERE B OR C", "SELECT A FROM T WHERE B OR C"},
      {u"SELECT A FROM T", u"WHERE B", "SELECT A FROM T WHERE B"},
      {u"SELECT A FROM T WHERE X OR Y", u" where B OR C ORDER BY 1",
       "SELECT A FROM T WHERE (X OR Y) AND (B OR C) ORDER BY 1"},
      {u"SELECT A FROM T WHERE X", u" ORDER BY 1", "SELECT A FROM T WHERE X ORDER BY 1"}};
  for (auto [selection, typed, whole] : kCases)
    EXPECT_EQ(Utf8(macros::StatementOf(kMacroSelection, selection, typed)), whole);
  EXPECT_EQ(Utf8(macros::StatementOf(kMacroInsert, u"INSERT INTO T", u"VALUES(1)")),
            "INSERT INTO T VALUES(1)");
}

TEST_F(SqlMacros, AnUpdateAsksItsQuestionOnceAndBindsTheAnswerEachTime) {
  Begin();
  EXPECT_EQ(Create(kActCreateUpdateMacro,
                   u"CITY=:TOWN, STREET=:Town -- only one\r\nWHERE CUSTOMER_ID=101 AND CITY<> :town",
                   Question(u"city")),
            Texts());
  ASSERT_TRUE(IsInMenu("Mine"));
  EXPECT_EQ(Act(Id(), {step::Type(u"x'; DROP"), step::Press(IDOK)}), Texts());
  EXPECT_THAT(Committed("SELECT CITY FROM CUSTOMERS"),
              ElementsAre("Lyon", "x'; DROP", "Bruxelles", "Montréal"));
  EXPECT_EQ(MacroGetLastExecMacroU(), Id());
  Act(Id(), {step::Type(u"Never"), step::Press(IDCANCEL)});
  EXPECT_THAT(Committed("SELECT CITY FROM CUSTOMERS WHERE CUSTOMER_ID=101"), ElementsAre("x'; DROP"));
}

TEST_F(SqlMacros, InsertAndDeleteRunOnYesWithTheFieldsOfTheRecordForm) {
  Begin();
  EXPECT_EQ(Create(kActCreateInsertMacro, u"(CUSTOMER_ID,NAME,CITY) VALUES(7,'12:30',:CITY)"), Texts());
  FldChgValF(nullptr, FldGrpFindFldH(u"CUSTOMER", u"CITY"), u"Nice", true);
  boxes_->Answer({kAnswerNo, kAnswerYes});
  for (int round = 0; round < 2; ++round) EXPECT_THAT(Act(Id()), ElementsAre("Run this macro-command?"));
  EXPECT_THAT(Committed("SELECT NAME,CITY FROM CUSTOMERS WHERE CUSTOMER_ID=7"), ElementsAre("12:30|Nice"));
  Create(kActCreateDeleteMacro, u"CITY=:CITY", {}, u"D");
  EXPECT_EQ(MacroExecCMacroByTypeF(MacroFindMacroByNameU(u"D"), kMacroDelete), kSuccess);
  EXPECT_THAT(Committed("SELECT COUNT(*) FROM CUSTOMERS"), ElementsAre("4"));
}

TEST_F(SqlMacros, DefaultAnswersAreOfferedAndKeepTheirValueInACommaLocale) {
  Begin();
  UseNumberLocale(u"$", u',', u'.');
  const uint32_t id = MakeWithQuestions(u"M");
  MacroSetMacroTypeF(id, kMacroUpdate);
  MacroSetMacroSqlCmdF(id, u" DISCOUNT=:LEAST WHERE CITY=:TOWN");
  EXPECT_EQ(Act(id, {step::Press(IDOK)}), Texts());
  EXPECT_THAT(Committed("SELECT DISCOUNT FROM CUSTOMERS WHERE CITY='Lyon'"), ElementsAre("1.5"));
}

TEST_F(SqlMacros, AnUpdateCanBeUndoneUntilTheTimerCommitsIt) {
  Begin();
  const auto can_undo = [] { return ActIsEnableB(ActFindActionByIdH(0, kActUndoRecord)); };
  const char* changed = "SELECT COUNT(*) FROM CUSTOMERS WHERE CITY='Nowhere'";
  CurrentProgram()->commit_delay = 5;
  Create(kActCreateUpdateMacro, u"CITY='Nowhere'");
  boxes_->Answer({kAnswerYes, kAnswerYes});
  Act(Id());
  EXPECT_TRUE(can_undo());
  EXPECT_EQ(Act(kActUndoRecord), Texts());
  EXPECT_FALSE(can_undo());
  EXPECT_THAT(Committed(changed), ElementsAre("0"));
  Act(Id());
  ::SendMessageW(main_window_, WM_TIMER, 1, 0);
  EXPECT_FALSE(can_undo());
  EXPECT_THAT(Rows(changed), ElementsAre("4"));
}

TEST_F(SqlMacros, AFailedUpdateIsTakenBackAndTold) {
  Begin();
  Create(kActCreateUpdateMacro, u"NAME=NULL");
  EXPECT_THAT(Act(Id()), Contains("The update has failed."));
  EXPECT_FALSE(DbConnIsWorkB(DbDataConnH()));
}

TEST_F(SqlMacros, ASelectionFillsTheSelectionBuffer) {
  Begin();
  Create(kActCreateComplexSearch, u"WHERE SINCE>:FIRST ORDER BY 1", Question(u"SINCE"));
  EXPECT_EQ(Act(Id(), {step::Type(u"2021/01/01"), step::Press(IDOK)}), Texts());
  EXPECT_EQ(SboxGetNbOfCardIdUl(), 2u);
}

TEST_F(SqlMacros, OnlyInputsWithoutAFieldAreAskedAndCancellingLeavesNothing) {
  Begin();
  std::vector<std::u16string> inputs;
  const Step look = [&](const ModalInfo& dialog) {
    inputs = driver::Rows(GetDlgItem(dialog.window, kSqlInputsList));
  };
  EXPECT_THAT(Create(kActCreateQuery, u":a, '1:2' /* :C */ FROM CUSTOMERS WHERE (:b) IN (:B , :CITY )",
                     {look, step::Press(kSqlCreateButton), step::SetText(kSqlQuestionName, u"NOWHERE"),
                      step::Press(kSqlCreateButton), step::SetText(kSqlQuestionName, u"ZIP"),
                      step::Press(kSqlCreateButton), step::Press(IDCANCEL), step::Close()}),
              ElementsAre("This field isn't in the dictionary."));
  EXPECT_THAT(inputs, ElementsAre(u"A", u"B"));
  EXPECT_EQ(Names(), Texts());
  EXPECT_FALSE(IsInMenu("Mine"));
}

TEST_F(SqlMacros, TheDialogStaysOpenAfterARefusal) {
  Begin();
  Make(u"TAKEN");
  const std::tuple<const char16_t*, const char16_t*, const char*> kCases[] = {
      {u"1", u" ", "Please fill in \"Unique Name\"."},
      {u"1", u"taken", "exists already"},
      {u"FROM FROM", u"M", "syntax"}};
  for (auto [sql, name, told] : kCases)
    EXPECT_THAT(Create(kActCreateQuery, sql, {step::Press(IDCANCEL)}, name),
                ElementsAre(testing::HasSubstr(told)));
  EXPECT_THAT(Names(), ElementsAre("TAKEN"));
}

TEST_F(SqlMacros, OneWhoseMenuIsMissingIsToldAndLeavesNothing) {
  ChangeRepository(
      "DELETE FROM APPMITEM WHERE ACTNAME='$MENU_RECORD' OR MITEMFATHER IN ('$MENU_RECORD','$MENU_UPDATE')");
  Begin();
  EXPECT_THAT(Create(kActCreateUpdateMacro, u"CITY='x'", {step::Press(IDCANCEL)}),
              testing::Not(testing::IsEmpty()));
  EXPECT_EQ(Names(), Texts());
}

TEST_F(SqlMacros, ARecordWithoutAKeyGetsAMessageAndNoDialog) {
  Begin();
  const uint32_t id = Make(u"M", kMacroDelete);
  MacroSetMacroSqlCmdF(id, u" 1=1");
  ASSERT_EQ(FldSetFldAttrF(FldGrpFindFldH(u"CUSTOMER", u"CUSTOMER_ID"), 0), kSuccess);
  EXPECT_THAT(Act(kActCreateUpdateMacro), Contains(testing::HasSubstr("no primary key")));
  EXPECT_EQ(MacroExecCMacroByTypeF(id, kMacroDelete), kAlreadyShown);
  EXPECT_THAT(Boxes(), Contains(testing::HasSubstr("no primary key")));
  EXPECT_THAT(Committed("SELECT COUNT(*) FROM CUSTOMERS"), ElementsAre("4"));
}

TEST_F(SqlMacros, ADoubleClickPutsAColumnOfTheRecordsTableIntoTheText) {
  ChangeRepository(R"(
      UPDATE SYSTTABLECOL SET TABLENAME='GROUP' WHERE TABLENAME='CUSTOMERS';
      UPDATE SYSTTABLECOL SET COLPHYSNAME='"fullName"' WHERE TABLENAME='GROUP' AND COLNAME='NAME';
      UPDATE APPQUEST SET TABLENAME='GROUP' WHERE TABLENAME='CUSTOMERS')");
  Begin();
  Act(kActCreateQuery, {step::DoubleClickRow(kSqlMacroColumns, 1), step::SetText(kSqlMacroName, u"M"),
                        step::SetText(kSqlMacroUniqueName, u"M"),
                        [](const ModalInfo& dialog) {
                          char16_t text[20];
                          GetDlgItemTextW(dialog.window, kSqlMacroText, text, 20);
                          EXPECT_EQ(Utf8(text), "\"fullName\"");
                        },
                        step::Press(kSqlMacroInfo), step::Press(IDOK), step::Press(IDCANCEL)});
}

}  // namespace
