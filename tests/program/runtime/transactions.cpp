#include "program/runtime/transactions.h"

#include "fields/definitions/field.h"
#include "program/runtime/instance.h"
#include "tests/support/database.h"
#include "tests/support/new_field.h"
#include "tests/support/shown_boxes.h"
#include "zqkrnl/cardinst.h"
#include "zqkrnl/ginst.h"

namespace {

class ProgramTransactions : public WithDatabase {
 protected:
  void SetUp() override {
    Start(
        "CREATE TABLE T(N INTEGER PRIMARY KEY);"
        "CREATE TABLE CHILD(N INTEGER REFERENCES T DEFERRABLE INITIALLY DEFERRED)");
    outside_ = Connect(u"OUTSIDE");
  }
  std::u16string Committed() { return Ask(u"SELECT COUNT(*) FROM T", outside_); }
  _DbConnectS* outside_ = nullptr;
  ShownBoxes boxes_;
};

TEST_F(ProgramTransactions, CommitWhenTheDelaySaysSo) {
  Run(u"INSERT INTO T VALUES(1)");
  PrgEndDataTransactionV(false);
  EXPECT_EQ(Committed(), u"0");
  PrgEndDataTransactionV(true);
  EXPECT_EQ(Committed(), u"1");

  CurrentProgram()->commit_delay = -1;
  Run(u"INSERT INTO T VALUES(2)");
  PrgEndDataTransactionV(true);
  EXPECT_EQ(Committed(), u"1");
  PrgStartDataTransactionV();
  EXPECT_EQ(Committed(), u"2");
}

TEST_F(ProgramTransactions, TellWhyACommitFailed) {
  ASSERT_EQ(Run(u"INSERT INTO CHILD VALUES(7)"), kSuccess);
  EXPECT_NE(EndDataTransaction(), kSuccess);
  const std::vector<std::string> texts = boxes_.TakeTexts();
  ASSERT_EQ(texts.size(), 1u);
  EXPECT_NE(texts[0].find("FOREIGN KEY"), std::string::npos) << texts[0];
}

TEST_F(ProgramTransactions, EndTheWorkOfTheMainCardInOtherDatabases) {
  constexpr const char16_t* kOther = u"D:\\other.db";
  ASSERT_EQ(siblings::DbRunScript(kOther, "CREATE TABLE T(N INTEGER)"), u"");
  _DbConnectS* other = Connect(u"OTHER", {}, kOther);
  _CardDefS* card = nullptr;
  _CardGrpS* group = nullptr;
  ASSERT_EQ(CardDefCreateCardF(ModuleNamed(), u"CARD", kDeleteByStatement, &card), kSuccess);
  ASSERT_EQ(CardGrpCreateCardGrpF(card, nullptr, AddField({})->group, kVerticalInstance, kGinstDbBound, false,
                                  false, false, kDefaultCacheSize, kDefaultCacheSize, nullptr, 0, &group),
            kSuccess);
  ASSERT_EQ(CardGrpSetDbConnectF(group, other), kSuccess);
  CurrentProgram()->main_card = CardInstCreateH(card);

  ASSERT_EQ(Run(u"INSERT INTO T VALUES(1)", other), kSuccess);
  EXPECT_TRUE(IsDataWorkPending());
  EXPECT_EQ(EndDataTransaction(), kSuccess);
  ASSERT_EQ(Run(u"INSERT INTO T VALUES(2)", other), kSuccess);
  TakeBackDataWork(kSqlExecuteError);
  EXPECT_EQ(boxes_.TakeTexts().size(), 1u);
  EXPECT_FALSE(IsDataWorkPending());
  EXPECT_EQ(Look(kOther, "SELECT N FROM T"), std::vector<std::string>{"1"});

  CardInstDelCardInstF(std::exchange(CurrentProgram()->main_card, nullptr));
}

}  // namespace
