// A record whose lines lie in another database: what is saved together is stored, or taken back, together.
#include "program/runtime/transactions.h"
#include "tests/program/records/with_records.h"
#include "zqkrnl/ginstdb.h"
#include "zqkrnl/prgaction.h"
#include "zqkrnl/prgstart.h"

namespace {

using namespace siblings;
using testing::ElementsAre, testing::IsEmpty, testing::StartsWith;

class OtherDatabase : public WithRecords {
 protected:
  static constexpr const char16_t* kOther = u"D:\\other.db";

  void SetUp() override {
    for (const char16_t* name : {u"$RIN", u"$RMO", u"$RDE", u"$COD"})
      AtomAddAtomF(ModuleNamed(), name, 0, name, kAtomGlobalText, 2);
    CurrentProgram()->base.action_groups |= kPrgMayInsert | kPrgMayUpdate | kPrgMayDelete;
    ASSERT_EQ(
        DbRunScript(kOther, std::string(kOrderTables) +
                                "INSERT INTO LINES VALUES('A',1,1,'pen'),('A',1,2,'ink'),('A',2,1,'cup');"
                                "CREATE TABLE BILLS(SHOP VARCHAR(2), NO INTEGER, AMOUNT VARCHAR(10));"
                                "INSERT INTO BILLS VALUES('A',1,'10')"),
        u"");
    if (server::IsInUse()) server::CopyFile(kOther);
    other_ = Connect(u"OTHER", {}, kOther);
    AddOrderCard();
    _CardGrpS* lines = CardGrpFindByGrpH(KXGrp::FindGrpPo(u"H"));
    KXGrp* bill = KXGrp::AddGrpPo(ModuleNamed(), u"D", u"BILLS", false);
    AddField({.group = u"D", .name = u"AMOUNT", .table = u"BILLS"});
    _CardGrpS* bills = nullptr;
    CardGrpCreateCardGrpF(CardGrpGetCardDefH(lines), CardGrpGetFatherH(lines), bill, kVerticalInstance,
                          kGinstDbBound | kGinstKeepsDbValues, false, false, false, kDefaultCacheSize,
                          kDefaultCacheSize, nullptr, 0, &bills);
    for (_CardGrpS* group : {lines, bills}) CardGrpSetDbConnectF(group, other_);
    on_event_ = [this](uint32_t event, void*, uint64_t& answer) {
      if (event == kEventGlobalText || event == refused_) answer = kProgrammerRefused;
    };
    StartAndFind();
    while (Value(u"V", u"NAME") != "Ada")
      SboxSelLineF(SboxGetCurPosUl() - 1);  // a server sorts in its own way
    ada_ = SboxGetCurPosUl();
    CurrentProgram()->commit_delay = -1;
  }

  static int64_t Do(uint32_t id) { return PrgProcessActionL(id, 0); }
  static void Edit(const char16_t* name, const char16_t* item) {
    Type(u"V", u"NAME", name);
    Type(u"H", u"ITEM", item);
  }
  // Returns the committed rows: reading them commits nothing.
  static Texts Stored() {
    Texts rows = Look(kPath, "SELECT NO,NAME FROM ORDERS WHERE NO>0 ORDER BY NO");
    for (const std::string& line : Look(kOther, "SELECT NO,ITEM FROM LINES ORDER BY NO,POS"))
      rows.push_back(line);
    return rows;
  }
  bool IsWorkLeft() const { return DbConnIsWorkB(connection_) || DbConnIsWorkB(other_); }

  const Texts kAtFirst = {"1|Ada", "2|Tom", "1|pen", "1|ink", "2|cup"};
  _DbConnectS* other_ = nullptr;
  uint32_t refused_ = 0, ada_ = 0;
};

TEST_ON_BOTH(OtherDatabase, IsCommittedAndTakenBackWithTheData) {
  for (const uint32_t id : {kActUpdateRecord, kActInsertRecord, kActDeleteRecord}) {
    SCOPED_TRACE(id);
    const auto change = [&] {
      if (id == kActInsertRecord) Type(u"V", u"NO", u"7");
      if (id != kActDeleteRecord) Edit(u"Eve", u"mug");
      return Do(id);
    };
    ASSERT_EQ(change(), kSuccess);
    EXPECT_TRUE(IsDataWorkPending());
    Do(kActUndoRecord);
    EXPECT_FALSE(IsWorkLeft());
    EXPECT_EQ(Stored(), kAtFirst);
    EXPECT_EQ(Value(u"H", u"ITEM"), "pen");

    refused_ = id == kActUpdateRecord   ? kEventAfterCardUpdate
               : id == kActInsertRecord ? kEventAfterCardInsert
                                        : kEventAfterCardDelete;
    EXPECT_NE(change(), kSuccess);
    EXPECT_FALSE(IsWorkLeft());
    EXPECT_EQ(Stored(), kAtFirst);
    refused_ = 0;
    SboxSelLineF(ada_);
  }

  // Only a line is changed. The work ends by the timer, the next record or the program's end.
  const std::pair<const char16_t*, std::function<void()>> kEnds[] = {
      {u"a", [] { PrgOnTimerV(nullptr, kCommitTimer); }},
      {u"b", [] { Do(kActNextRow), Do(kActPreviousRow); }},
      {u"c", [] { PrgCloseB(nullptr, 0); }}};
  for (const auto& [item, end] : kEnds) {
    Type(u"H", u"ITEM", item);
    ASSERT_EQ(Do(kActUpdateRecord), kSuccess);
    EXPECT_EQ(Stored()[2] == "1|" + platform::Utf8(item), false);
    end();
    EXPECT_FALSE(IsWorkLeft());
    EXPECT_EQ(Stored()[2], "1|" + platform::Utf8(item));
  }
  ASSERT_EQ(Do(kActDeleteRecord), kSuccess);
  PrgOnTimerV(nullptr, kCommitTimer);
  EXPECT_THAT(Stored(), ElementsAre("2|Tom", "2|cup"));
}

// No two databases commit at the same moment. What is left can be saved, or deleted, again.
TEST_ON_BOTH(OtherDatabase, TellsWhatIsStoredWhenOneCommitFails) {
  const auto fail = [&](DbOperation operation, uint32_t pass, const char* message) {
    DbTest().failures = {{operation, pass, {kFlushError, 13, u"disk full"}, true}};
    PrgOnTimerV(nullptr, kCommitTimer);
    EXPECT_THAT(boxes_.TakeTexts(), ElementsAre(StartsWith(message)));
    EXPECT_THAT(DbTest().failures, IsEmpty());
    EXPECT_FALSE(IsWorkLeft());
  };
  const auto save_again = [&](uint32_t id) {
    EXPECT_NE(PrgChkIfAnyChgF(nullptr, 0), 0u);
    EXPECT_EQ(Do(id), kSuccess);
    PrgOnTimerV(nullptr, kCommitTimer);
    EXPECT_EQ(PrgChkIfAnyChgF(nullptr, 0), 0u);
  };
  Edit(u"Eve", u"mug");
  ASSERT_EQ(Do(kActUpdateRecord), kSuccess);
  fail(DbOperation::kExecute, 1, "The record is not saved.");  // the other server is gone
  EXPECT_EQ(Stored(), kAtFirst);
  save_again(kActUpdateRecord);
  EXPECT_THAT(Stored(), ElementsAre("1|Eve", "2|Tom", "1|mug", "1|ink", "2|cup"));

  Edit(u"Ida", u"jug");
  ASSERT_EQ(Do(kActUpdateRecord), kSuccess);
  fail(DbOperation::kCommit, 1, "The record is saved, but its lines in another database are not.");
  EXPECT_THAT(Stored(), ElementsAre("1|Ida", "2|Tom", "1|mug", "1|ink", "2|cup"));
  save_again(kActUpdateRecord);
  EXPECT_THAT(Stored(), ElementsAre("1|Ida", "2|Tom", "1|jug", "1|ink", "2|cup"));

  Type(u"V", u"NO", u"7");
  ASSERT_EQ(Do(kActInsertRecord), kSuccess);
  fail(DbOperation::kCommit, 0, "The record is not saved.");
  ASSERT_EQ(Do(kActInsertRecord), kSuccess);
  fail(DbOperation::kCommit, 1, "The record is saved, but its lines in another database are not.");
  EXPECT_THAT(Stored(), ElementsAre("1|Ida", "2|Tom", "7|Ida", "1|jug", "1|ink", "2|cup"));
  save_again(kActUpdateRecord);
  EXPECT_THAT(Stored(), ElementsAre("1|Ida", "2|Tom", "7|Ida", "1|jug", "1|ink", "2|cup", "7|jug", "7|ink"));

  const uint32_t row = SboxGetCurPosUl();
  ASSERT_EQ(Do(kActDeleteRecord), kSuccess);
  fail(DbOperation::kCommit, 1, "The record is not deleted, but its lines in another database are.");
  EXPECT_THAT(Stored(), ElementsAre("1|Ida", "2|Tom", "7|Ida", "1|jug", "1|ink", "2|cup"));
  SboxSelLineF(row);
  EXPECT_EQ(Value(u"V", u"NO"), "7");
  ASSERT_EQ(Do(kActDeleteRecord), kSuccess);
  PrgOnTimerV(nullptr, kCommitTimer);
  EXPECT_THAT(Stored(), ElementsAre("1|Ida", "2|Tom", "1|jug", "1|ink", "2|cup"));
}

TEST_ON_BOTH(OtherDatabase, IsSavedWithTheSecondSaveWhenItsWorkWasLostDuringTheFirst) {
  const auto no_questions = on_event_;
  on_event_ = [&](uint32_t event, void* object, uint64_t& answer) {
    no_questions(event, object, answer);
    if (event == kEventAfterCardUpdate) DbConnRollbackF(other_);
  };
  Edit(u"Eve", u"mug");
  EXPECT_EQ(Do(kActUpdateRecord), kSqlExecuteError);
  EXPECT_EQ(boxes_.TakeTexts().size(), 1u);
  on_event_ = no_questions;
  EXPECT_EQ(Do(kActUpdateRecord), kSuccess);
  PrgOnTimerV(nullptr, kCommitTimer);
  EXPECT_THAT(Stored(), ElementsAre("1|Eve", "2|Tom", "1|mug", "1|ink", "2|cup"));
}

TEST_ON_BOTH(OtherDatabase, GetsAllThatBelongsToACopyWithTheSecondSave) {
  Type(u"V", u"NO", u"7");
  ASSERT_EQ(Do(kActInsertRecord), kSuccess);
  Type(u"H", u"POS", u"5");
  ASSERT_EQ(GinstExSelLineF(FormGetGInstH(List()), 2, 0, 0), kSuccess);
  DbTest().failures = {{DbOperation::kCommit, 1, {kFlushError, 13, u"disk full"}, true}};
  PrgOnTimerV(nullptr, kCommitTimer);
  EXPECT_THAT(boxes_.TakeTexts(), ElementsAre(StartsWith("The record is saved, but its lines")));
  EXPECT_EQ(Do(kActUpdateRecord), kSuccess);
  PrgOnTimerV(nullptr, kCommitTimer);
  EXPECT_THAT(Look(kOther, "SELECT POS,ITEM FROM LINES WHERE NO=7 ORDER BY POS"),
              ElementsAre("2|ink", "5|pen"));
  EXPECT_THAT(Look(kOther, "SELECT AMOUNT FROM BILLS WHERE NO=7"), ElementsAre("10"));
}

}  // namespace
