#include "platform/failure_plan.h"
#include "siblings/dataset.h"
#include "tests/rowsets/with_trees.h"
#include "tests/support/live_data_sets.h"

namespace {

class Copies : public WithTrees {
 protected:
  static constexpr uint32_t kWithGhost = kBound | kGinstMayHaveGhost;

  // Makes the card Order once more, with snapshots on every level.
  void StartWithGhosts() {
    card_ = AddCard(u"Haunted");
    const auto add = [&](_CardGrpS* father, const char16_t* group, uint32_t type, bool delayed = false) {
      return AddCardGroup(card_, father, {group, type, delayed, false, kWithGhost});
    };
    ord_ = add(nullptr, u"ORD", kVerticalInstance);
    bill_ = add(ord_, u"BILL", kVerticalInstance);
    line_ = add(ord_, u"LINE", kHorizontalInstance);
    ship_ = add(line_, u"SHIP", kHorizontalInstance);
    note_ = add(line_, u"NOTE", kHorizontalInstance, true);
    StartOrders();
  }
};

TEST_F(Copies, ATreeGetsAnIndependentTwin) {
  StartOrders();
  _CardInstS *order = ReadOrder(u"1"), *twin = ReadOrder(u"2");
  EditEverywhere(order);
  const std::string edited = Describe(order);
  _GrpInstS *from = CardInstGetRootGInstH(order), *to = CardInstGetRootGInstH(twin);
  ASSERT_EQ(GinstExCopyGInstToGInstF(from, to, true, true), kSuccess);
  EXPECT_EQ(Describe(twin), edited);
  EXPECT_EQ(to->modified_descendants, from->modified_descendants);
  EXPECT_TRUE(GinstIsCurrentB(from) && GinstIsChildCurrentB(from));
  Delete(LinesOf(twin), 2);
  EXPECT_EQ(Describe(order), edited);

  ASSERT_EQ(GinstCopyGInstToGInstF(LinesOf(order), LinesOf(twin)), kSuccess);
  EXPECT_EQ(Describe(LinesOf(twin)), "*quill () () | ink () () | +nib () ()");
  _GrpInstS* free_list = NewList({u"x"});
  ASSERT_EQ(GinstCopyGInstToGInstF(LinesOf(order), free_list), kSuccess);
  EXPECT_EQ(Describe(free_list), "*quill | ink | +nib");
}

TEST_F(Copies, TheDelayedDetailsOfACopyAreThoseOfTheCopiedRecord) {
  StartOrders();
  _CardInstS* source = ReadOrder(u"2");
  for (_CardInstS* copy : {ReadOrder(u"1"), CardInstCreateH(card_)}) {
    ASSERT_EQ(
        GinstExCopyGInstToGInstF(CardInstGetRootGInstH(source), CardInstGetRootGInstH(copy), true, false),
        kSuccess);
    _GrpInstS* notes = GinstGetChildGInstH(LinesOf(copy), CardGrpGetIdU(note_), 1, true, false);
    EXPECT_THAT(Texts(notes), testing::ElementsAre("fragile"));
  }
}

TEST_F(Copies, DetailsThatWereNotReadGoAlongToAnotherMaster) {
  StartOrders();
  _GrpInstS* copy = LinesOf(CardInstCreateH(card_));
  ASSERT_EQ(GinstExCopyGInstToGInstF(LinesOf(ReadOrder(u"2")), copy, true, false), kSuccess);
  EXPECT_EQ(Describe(copy), "cup (8) (fragile)");
  Append(copy, u"7", u"");
  ASSERT_EQ(GinstCopyLineF(LinesOf(ReadOrder(u"1")), copy, 0, true, false), kSuccess);
  EXPECT_EQ(Describe(copy), "cup (8) (fragile) | +pen (5) (blue)");
  _GrpInstS* lines = LinesOf(ReadOrder(u"1"));
  ASSERT_EQ(Run(u"DELETE FROM SHIPMENTS WHERE POS=2") | Run(u"DELETE FROM NOTES WHERE POS=2") |
                Run(u"DELETE FROM LINES WHERE POS=2"),
            kSuccess);
  ASSERT_EQ(GinstExCopyGInstToGInstF(lines, copy, true, false), kSuccess) << "others may have deleted a line";
  EXPECT_EQ(Describe(copy), "pen (5) (blue) | ink (6 | 7) (?)");
}

TEST_F(Copies, ANewOrderTakesNoDetailsOfTheOneThatItsCardHeldBefore) {
  StartOrders();
  _CardInstS *source = ReadOrder(u"1"), *order = ReadOrder(u"2");
  ASSERT_EQ(Run(u"DELETE FROM SHIPMENTS WHERE ORDNO=1 AND POS=1") |
                Run(u"DELETE FROM NOTES WHERE ORDNO=1 AND POS=1") |
                Run(u"DELETE FROM LINES WHERE ORDNO=1 AND POS=1"),
            kSuccess);
  ASSERT_EQ(CardInstEmptyCardF(order, false), kSuccess);
  ASSERT_EQ(GinstExCopyGInstToGInstF(LinesOf(source), LinesOf(order), true, false), kSuccess);
  ASSERT_EQ(GinstSelGInstF(CardInstGetRootGInstH(order)), kSuccess);
  Type(u"ORD", u"NO", u"3");
  ASSERT_EQ(CardInstInsertCardToDbF(order, false), kSuccess);
  EXPECT_THAT(Rows("SELECT POS,TEXT FROM NOTES WHERE ORDNO=3"), testing::ElementsAre("2|black", "2|urgent"));
}

TEST_F(Copies, ACopyBetweenOtherOrdersLeavesTheDetailsOfTheShownOneInTheFields) {
  StartOrders();
  _FldS* key = Field(u"LINE", u"POS");
  const uint32_t order = 0;
  const std::function<ResultCode(_GrpInstS*, _GrpInstS*)> cases[] = {
      [&](_GrpInstS* source, _GrpInstS* copy) { return GinstExCopyGInstToGInstF(source, copy, true, false); },
      [&](_GrpInstS* source, _GrpInstS* copy) {
        return GinstMergeGinstExF(copy, source, 1, &key, &order, kMergeAll, true);
      },
      [&](_GrpInstS* source, _GrpInstS* copy) { return GinstCopyLineF(source, copy, 0, true, false); },
      [&](_GrpInstS* source, _GrpInstS*) { return GinstDuplicateLineF(source, false); }};
  for (const auto& copies : cases) {
    _GrpInstS *source = LinesOf(ReadOrder(u"1")), *copy = LinesOf(CardInstCreateH(card_));
    Append(copy, u"7", u"");
    _CardInstS* shown = ReadOrder(u"2");
    ASSERT_EQ(GinstExSelGInstF(CardInstGetCurrentGInstH(shown, note_), true, false), kSuccess);
    ASSERT_EQ(copies(source, copy), kSuccess);
    EXPECT_EQ(Value(u"SHIP", u"QTY") + " " + Value(u"NOTE", u"TEXT"), "8 fragile");
  }
  _GrpInstS *copy = LinesOf(ReadOrder(u"2")), *shown = LinesOf(ReadOrder(u"1"));
  ASSERT_EQ(GinstCopyLineF(shown, copy, 0, true, false), kSuccess);
  EXPECT_TRUE(GinstIsChildCurrentB(shown));
}

TEST_F(Copies, AfterARollbackTheDelayedDetailsAreThoseOfTheFormerKey) {
  StartOrders();
  for (const bool resets : {false, true}) {
    _CardInstS* order = ReadOrder(u"2");
    ASSERT_EQ(CardInstSetAutoResetF(order, resets), kSuccess);
    ASSERT_EQ(GinstSelGInstF(CardInstGetRootGInstH(order)), kSuccess);
    Type(u"ORD", u"NO", u"3");
    ASSERT_EQ(CardInstUpdateCardToDbF(order, false) | DbConnRollbackF(connection_), kSuccess);
    // Another user gets that number meanwhile.
    ASSERT_EQ(Run(u"INSERT INTO ORDERS VALUES(3,'Zoe')") | Run(u"INSERT INTO LINES VALUES(3,1,'cap')") |
                  Run(u"INSERT INTO NOTES VALUES(3,1,1,'theirs')"),
              kSuccess);
    Type(u"ORD", u"NO", u"4");
    ASSERT_EQ(CardInstInsertCardToDbF(order, false), kSuccess);
    EXPECT_THAT(Rows("SELECT TEXT FROM NOTES WHERE ORDNO=4"), testing::ElementsAre("fragile"));
    ASSERT_EQ(Run(u"DELETE FROM NOTES WHERE ORDNO>2") | Run(u"DELETE FROM SHIPMENTS WHERE ORDNO>2") |
                  Run(u"DELETE FROM LINES WHERE ORDNO>2") | Run(u"DELETE FROM BILLS WHERE ORDNO>2") |
                  Run(u"DELETE FROM ORDERS WHERE ORDNO>2") | DbConnCommitF(connection_),
              kSuccess);
  }
}

TEST_F(Copies, OnlyInstancesThatAreAlikeAreCopied) {
  _GrpInstS* list = NewList({u"a"});
  EXPECT_EQ(GinstCopyGInstToGInstF(list, NewList({}, kBound | kGinstLineEditEvents)), kSuccess);
  for (_GrpInstS* other : {list, NewList({}, kWithGhost), NewList({}, kBound | kGinstKeepsDeletedLines),
                           GinstExCreateGInstH(u"LINE", kVerticalInstance, kBound, false, 0, 0, 0)}) {
    EXPECT_EQ(GinstCopyGInstToGInstF(list, other), kBadParameter);
  }
  EXPECT_EQ(GinstCopyGInstToGInstF(list, nullptr), kBadHandle);
  EXPECT_EQ(GinstTakeSnapShotF(list, false), kBadParameter);
  EXPECT_EQ(GinstRevertF(NewList({}, kWithGhost), false), kBadParameter);
}

TEST_F(Copies, ASnapshotBringsBackDeletedLinesWithTheirDetailsAsOftenAsAsked) {
  StartWithGhosts();
  _CardInstS* order = ReadOrder(u"1");
  const std::string as_read = Describe(order);
  for (bool of_root : {true, false}) {
    _GrpInstS* kept = of_root ? CardInstGetRootGInstH(order) : LinesOf(order);
    ASSERT_EQ(GinstTakeSnapShotF(kept, true), kSuccess);
    for (int round = 0; round < 2; ++round) {
      if (of_root) EditEverywhere(order);
      Delete(LinesOf(order), 2);
      Type(u"LINE", u"POS", u"9");
      ASSERT_EQ(GinstRevertF(kept, true), kSuccess);
      EXPECT_EQ(Describe(order), as_read);
      EXPECT_FALSE(CardInstIsModifiedB(order));
      EXPECT_TRUE(GinstIsChildCurrentB(LinesOf(order)));
    }
  }
  CardInstDelCardInstF(order);
  EXPECT_EQ(KXGrp::FindGrpPo(u"SHIP")->GetGInstCountU(), 0u);
}

TEST_F(Copies, ADetailsOwnSnapshotLeavesThatOfItsMasterAlone) {
  StartWithGhosts();
  _GrpInstS* lines = LinesOf(ReadOrder(u"1"));
  const std::string as_read = Describe(lines);
  ASSERT_EQ(GinstTakeSnapShotF(lines, true), kSuccess);
  Edit(Child(lines, ship_), 1, u"55");
  ASSERT_EQ(GinstTakeSnapShotF(Child(lines, ship_), true), kSuccess);
  ASSERT_EQ(GinstRevertF(lines, true), kSuccess);
  EXPECT_EQ(Describe(lines), as_read);
}

TEST_F(Copies, ASnapshotOfTheLinesAloneIsQuietAndNoSnapshotOfTheirDetails) {
  StartWithGhosts();
  _GrpInstS* lines = LinesOf(ReadOrder(u"1"));
  for (bool has_details : {false, true}) {
    ASSERT_EQ(GinstTakeSnapShotF(lines, has_details), kSuccess);
    EXPECT_EQ(GinstRevertF(Child(lines, ship_), true), has_details ? kSuccess : kBadParameter);
    Edit(lines, 1, u"quill");
    ASSERT_EQ(GinstRevertF(lines, !has_details), kSuccess);
    EXPECT_EQ(Describe(lines), "pen () () | ink () ()");
    Append(Child(lines, ship_), u"1", u"5");
  }
}

TEST_F(Copies, ADetailTakesOnlyItsOwnSnapshotWithIt) {
  StartWithGhosts();
  _GrpInstS* lines = LinesOf(ReadOrder(u"1"));
  const std::string as_read = Describe(lines);
  ASSERT_EQ(GinstTakeSnapShotF(lines, true), kSuccess);
  ASSERT_EQ(GinstTakeSnapShotF(Child(lines, ship_, 1), true), kSuccess);
  const InstanceRef own(Child(lines, ship_, 1)->ghost), of_master(Child(lines, ship_, 2)->ghost);
  ASSERT_TRUE(own && of_master);
  ASSERT_EQ(GinstDelAllLineF(lines, kDeleteLinesForDb), kSuccess);
  EXPECT_FALSE(own);
  EXPECT_TRUE(of_master);
  ASSERT_EQ(GinstRevertF(lines, true), kSuccess);
  EXPECT_EQ(Describe(lines), as_read);
}

TEST_F(Copies, TheSnapshotGoesAlongAndARevertToFewerLinesIsQuiet) {
  _GrpInstS *list = NewList({u"a"}, kWithGhost), *copy = NewList({}, kWithGhost);
  ASSERT_EQ(GinstTakeSnapShotF(list, false), kSuccess);
  Append(list, u"2", u"b");
  ASSERT_EQ(GinstCopyGInstToGInstF(list, copy), kSuccess);
  EXPECT_EQ(Describe(copy), "a | +b");
  GinstSelGInstF(copy);
  ASSERT_EQ(GinstRevertF(copy, false), kSuccess);
  EXPECT_EQ(Describe(copy) + Value(u"LINE", u"ITEM"), "aa");
}

TEST_F(Copies, WithoutMemoryACopyIsWholeOrToldAndSharesNoChild) {
  StartOrders();
  _CardInstS* order = ReadOrder(u"1");
  EditEverywhere(order);
  ASSERT_EQ(CardInstReadDelayCardForAllLinesF(order), kSuccess);
  const std::string edited = Describe(LinesOf(order));
  int failures = 0;
  for (platform::Operation operation : {platform::Operation::kHeap, platform::Operation::kMalloc}) {
    for (uint32_t allocations = 0; allocations < 60; ++allocations) {
      _CardInstS* twin = ReadOrder(u"2");
      platform::PlanFailure({.operation = operation, .pass = allocations, .fail = 1});
      const ResultCode result = GinstExCopyGInstToGInstF(LinesOf(order), LinesOf(twin), true, false);
      platform::ClearFailurePlan();
      boxes_.Take();
      failures += result != kSuccess;
      const std::string copied = Describe(LinesOf(twin));
      EXPECT_TRUE(result ? copied.empty() || copied == "cup (8) (?)" : copied == edited) << copied;
      CardInstDelCardInstF(twin);
      ASSERT_EQ(Describe(LinesOf(order)), edited);
    }
  }
  EXPECT_GT(failures, 0);
}

TEST_F(Copies, WithoutMemoryANewLineHasAllItsDetailsOrIsTakenBack) {
  StartOrders();
  for (platform::Operation operation : {platform::Operation::kHeap, platform::Operation::kMalloc}) {
    for (uint32_t allocations = 0; allocations < 12; ++allocations) {
      _GrpInstS* lines = LinesOf(ReadOrder(u"2"));
      platform::PlanFailure({.operation = operation, .pass = allocations, .fail = 1});
      const ResultCode result = GinstAppendEmptyLineF(lines, kLineInserted);
      platform::ClearFailurePlan();
      boxes_.Take();
      EXPECT_EQ(Describe(lines), result ? "cup (8) (?)" : "cup (8) (?) | + () ()") << allocations;
    }
  }
}

TEST_F(Copies, AFailedSnapshotIsToldAndIsNone) {
  _GrpInstS* list = NewList({u"a"}, kWithGhost);
  FailNextElement();
  EXPECT_EQ(GinstTakeSnapShotF(list, false), kOutOfMemory);
  boxes_.Take();
  EXPECT_EQ(GinstRevertF(list, false), kBadParameter);
  EXPECT_EQ(Describe(list), "a");
}

}  // namespace
