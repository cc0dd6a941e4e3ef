// One statement after the other finds the database gone, while a record is copied and deleted.
#include "tests/support/program.h"
#include "zqkrnl/cardsql.h"
#include "zqkrnl/cardstd.h"
#include "zqkrnl/sbox.h"

namespace {

using siblings::DbOperation;
using testing::Each;
using testing::HasSubstr;
using testing::Not;

class LostServer : public WithProgram, public testing::WithParamInterface<const char16_t*> {
 protected:
  // Lets the database fail when a statement is opened or runs, and checks what the user is told. Returns
  // whether the action had such a statement.
  bool FailsInPlainWords(DbOperation operation, uint32_t pass, uint32_t action) {
    CardVFillSBufWithSqlCmdL((std::u16string(CardVGetSelectInSBufPsz()) + CardVGetOrderByPsz()).c_str());
    Boxes();
    siblings::DbTest().failures = {{operation, pass, {kSqlExecuteError, 7, u"server gone"}}};
    PrgProcessActionL(action, 0);
    const bool has_failed = std::exchange(siblings::DbTest().failures, {}).empty();
    DbConnRollbackF(DbDataConnH());
    const std::vector<std::string> boxes = Boxes();
    EXPECT_THAT(boxes, Each(Not(HasSubstr("Internal error")))) << "statement " << pass;
    EXPECT_THAT(boxes, Each(Not(HasSubstr("exists already")))) << "statement " << pass;
    return has_failed;
  }
};

TEST_P(LostServer, IsNoInternalErrorAndNoFaultOfTheUser) {
  ASSERT_EQ(StartProgram(GetParam()), kSuccess);
  for (const uint32_t action : {kActInsertRecord, kActDeleteRecord}) {
    for (const DbOperation operation : {DbOperation::kOpen, DbOperation::kExecute}) {
      uint32_t pass = 0;
      while (pass < 100 && FailsInPlainWords(operation, pass, action)) ++pass;
      EXPECT_GT(pass, 0u);
      EXPECT_LT(pass, 100u);
    }
  }
}

INSTANTIATE_TEST_SUITE_P(Programs, LostServer, testing::Values(u"ORDERS", u"CUSTOMERS"));

}  // namespace
