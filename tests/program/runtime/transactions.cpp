#include "program/runtime/transactions.h"

#include "program/runtime/instance.h"
#include "tests/support/database.h"
#include "tests/support/shown_boxes.h"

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

}  // namespace
