#include <utility>

#include "tests/rowsets/with_trees.h"
#include "zqkrnl/cardsql.h"

namespace {

using testing::ElementsAre;

// Orders and lines with a phone and a total, read by one user while another one works on the same rows.
class WrittenColumns : public WithTrees {
 protected:
  void SetUp() override {
    StartOrders();
    for (const auto& [group, table] : {std::pair{u"ORD", u"ORDERS"}, {u"LINE", u"LINES"}}) {
      const std::u16string name = table;
      ASSERT_EQ(Run((u"ALTER TABLE " + name + u" ADD PHONE VARCHAR(10)").c_str()), kSuccess);
      ASSERT_EQ(Run((u"ALTER TABLE " + name + u" ADD TOTAL INTEGER").c_str()), kSuccess);
      AddField({.group = group, .name = u"PHONE", .position = 11, .table = table});
      AddField({.group = group, .name = u"TOTAL", .type = kFldNumber, .position = 12, .table = table});
    }
    ASSERT_EQ(CardDefBuildSqlCmdF(card_, false), kSuccess);
    ASSERT_EQ(DbConnCommitF(connection_), kSuccess);
    order_ = ReadOrder(u"1");
  }
  void OtherUserSets(const char16_t* assignment) {
    for (const char16_t* table : {u"ORDERS", u"LINES"}) {
      const std::u16string text =
          std::u16string(u"UPDATE ") + table + u" SET " + assignment + u" WHERE ORDNO=1";
      ASSERT_EQ(Run(text.c_str()), kSuccess);
    }
    ASSERT_EQ(DbConnCommitF(connection_), kSuccess);
  }
  void SelectRecord() { ASSERT_EQ(GinstSelGInstF(CardInstGetRootGInstH(order_)), kSuccess); }
  std::vector<std::string> Order() { return Rows("SELECT NAME,PHONE,TOTAL FROM ORDERS WHERE ORDNO=1"); }
  std::vector<std::string> OrderLines() {
    return Rows("SELECT ITEM,PHONE,TOTAL FROM LINES WHERE ORDNO=1 ORDER BY POS");
  }

  _CardInstS* order_ = nullptr;
};

TEST_ON_BOTH(WrittenColumns, AreThoseWhoseValueMayDifferFromTheRow) {
  OtherUserSets(u"PHONE='555',TOTAL=7");
  Edit(LinesOf(order_), 1, u"quill");
  Select(LinesOf(order_), 2);
  ASSERT_EQ(FldChgValF(nullptr, Field(u"LINE", u"TOTAL"), u"9", false), kSuccess);  // by a script, unmarked
  Type(u"LINE", u"ITEM", u"nib");
  SelectRecord();
  Type(u"ORD", u"NAME", u"Eve");
  ASSERT_EQ(CardInstUpdateCardToDbF(order_, false), kSuccess);
  EXPECT_THAT(Order(), ElementsAre("Eve|555|7"));
  EXPECT_THAT(OrderLines(), ElementsAre("quill|555|7", "nib|555|9"));

  // What was saved is in the row now, and what the other user makes of it stays.
  OtherUserSets(u"PHONE='777',TOTAL=8");
  SelectRecord();
  Type(u"ORD", u"PHONE", u"666");
  Edit(LinesOf(order_), 2, u"ink");
  ASSERT_EQ(CardInstUpdateCardToDbF(order_, false), kSuccess);
  EXPECT_THAT(Order(), ElementsAre("Eve|666|8"));
  EXPECT_THAT(OrderLines(), ElementsAre("quill|777|8", "ink|777|8"));
}

// With what was edited since, and nothing else.
TEST_ON_BOTH(WrittenColumns, AreSentAgainWhenARollbackHasTakenThemBack) {
  for (uint32_t optimization : {kDeleteLineByLine, kDeleteByStatement}) {
    SCOPED_TRACE(optimization);
    CardInstDelCardInstF(order_);
    ASSERT_EQ(CardDefSetDeleteOptimizationF(card_, optimization), kSuccess);
    order_ = ReadOrder(u"1");
    Edit(LinesOf(order_), 1, u"quill");
    SelectRecord();
    Type(u"ORD", u"NAME", u"Eve");
    ASSERT_EQ(CardInstUpdateCardToDbF(order_, false), kSuccess);
    EXPECT_FALSE(CardInstIsModifiedB(order_));
    ASSERT_EQ(DbConnRollbackF(connection_), kSuccess);
    EXPECT_TRUE(CardInstIsModifiedB(order_));
    OtherUserSets(u"TOTAL=7,PHONE='1'");
    SelectRecord();
    Type(u"ORD", u"PHONE", u"555");
    Select(LinesOf(order_), 1);
    Type(u"LINE", u"POS", u"5");
    ASSERT_EQ(CardInstUpdateCardToDbF(order_, false), kSuccess);
    EXPECT_THAT(Order(), ElementsAre("Eve|555|7"));
    EXPECT_THAT(OrderLines(), ElementsAre("ink|1|7", "quill|1|7"));
    EXPECT_FALSE(CardInstIsModifiedB(order_));
    Select(LinesOf(order_), 1);
    Type(u"LINE", u"POS", u"1");
    Type(u"LINE", u"ITEM", u"pen");
    ASSERT_EQ(CardInstUpdateCardToDbF(order_, false) | DbConnCommitF(connection_), kSuccess);
  }
}

TEST_F(WrittenColumns, AreSentAgainAsFarAsARollbackToASavepointGoes) {
  const auto save = [&](const char16_t* name, const char16_t* item) {
    SelectRecord();
    Type(u"ORD", u"NAME", name);
    Append(LinesOf(order_), item, item);
    return CardInstUpdateCardToDbF(order_, false);
  };
  ASSERT_EQ(save(u"Eve", u"5") | Run(u"SAVEPOINT FIRST"), kSuccess);
  SelectRecord();
  Type(u"ORD", u"TOTAL", u"9");
  ASSERT_EQ(CardInstUpdateCardToDbF(order_, false) | Run(u"SAVEPOINT second") | save(u"Ida", u"6"), kSuccess);
  ASSERT_EQ(Run(u"RELEASE SAVEPOINT SECOND"), kSuccess);
  EXPECT_FALSE(CardInstIsModifiedB(order_));
  ASSERT_EQ(Run(u"ROLLBACK TO SAVEPOINT first"), kSuccess);
  EXPECT_TRUE(CardInstIsModifiedB(order_));
  ASSERT_EQ(CardInstUpdateCardToDbF(order_, false), kSuccess);
  EXPECT_THAT(Order(), ElementsAre("Ida||9"));
  EXPECT_THAT(OrderLines(), ElementsAre("pen||", "ink||", "5||", "6||"));

  // The whole transaction takes back all of it.
  ASSERT_EQ(save(u"Eve", u"7") | Run(u"SAVEPOINT A") | save(u"Zoe", u"8") | DbConnRollbackF(connection_),
            kSuccess);
  ASSERT_EQ(CardInstUpdateCardToDbF(order_, false), kSuccess);
  EXPECT_THAT(Order(), ElementsAre("Zoe||9"));
  EXPECT_THAT(OrderLines(), ElementsAre("pen||", "ink||", "5||", "6||", "7||", "8||"));
}

TEST_ON_BOTH(WrittenColumns, AreSavedWhenAHostHasCommittedThemWithATextOfItsOwn) {
  Append(LinesOf(order_), u"5", u"nib");
  ASSERT_EQ(CardInstUpdateCardToDbF(order_, false) | Run(u"COMMIT"), kSuccess);
  EXPECT_FALSE(CardInstIsModifiedB(order_));
  EXPECT_THAT(OrderLines(), ElementsAre("pen||", "ink||", "nib||"));
}

TEST_F(WrittenColumns, AfterTheReturnToASnapshotAreThoseThatDifferFromTheRow) {
  _GrpInstS* lines = LinesOf(order_);
  lines->options |= kGinstMayHaveGhost;
  ASSERT_EQ(GinstTakeSnapShotF(lines, false), kSuccess);
  Edit(lines, 1, u"quill");
  ASSERT_EQ(GinstRevertF(lines, false), kSuccess);
  OtherUserSets(u"PHONE='555',TOTAL=7");
  Edit(lines, 1, u"nib");
  ASSERT_EQ(CardInstUpdateCardToDbF(order_, false), kSuccess);
  EXPECT_THAT(OrderLines(), ElementsAre("nib|555|7", "ink|555|7"));

  // Lines that were saved since then: their rows hold something else.
  ASSERT_EQ(GinstRevertF(lines, false), kSuccess);
  Select(lines, 1);
  Type(u"LINE", u"PHONE", u"666");
  ASSERT_EQ(CardInstUpdateCardToDbF(order_, false), kSuccess);
  EXPECT_THAT(OrderLines(), ElementsAre("pen|666|", "ink|555|7"));
}

TEST_ON_BOTH(WrittenColumns, AreThoseChangedSinceTheRowWasReadAgainWhateverARollbackTakesBack) {
  for (bool is_read_before : {false, true}) {
    SCOPED_TRACE(is_read_before);
    Edit(LinesOf(order_), 1, u"quill");
    SelectRecord();
    Type(u"ORD", u"NAME", u"Eve");
    ASSERT_EQ(CardInstUpdateCardToDbF(order_, false), kSuccess);
    if (!is_read_before) DbConnRollbackF(connection_);
    ASSERT_EQ(CardInstReadCardFromDbF(order_, false, false), kSuccess);
    if (is_read_before) DbConnRollbackF(connection_);
    OtherUserSets(u"PHONE='777',TOTAL=8");
    Edit(LinesOf(order_), 2, u"nib");
    SelectRecord();
    Type(u"ORD", u"NAME", u"Tom");
    ASSERT_EQ(CardInstUpdateCardToDbF(order_, false), kSuccess);
    EXPECT_THAT(Order(), ElementsAre("Tom|777|8"));
    EXPECT_THAT(OrderLines(), ElementsAre("pen|777|8", "nib|777|8"));
    ASSERT_EQ(DbConnRollbackF(connection_), kSuccess);
    OtherUserSets(u"PHONE=NULL,TOTAL=NULL");
    order_ = ReadOrder(u"1");
  }
}

TEST_F(WrittenColumns, AreAllOfARecordWhoseValuesCameFromAnotherInstance) {
  _CardInstS* copy = ReadOrder(u"2");
  ASSERT_EQ(
      GinstExCopyGInstToGInstF(CardInstGetRootGInstH(order_), CardInstGetRootGInstH(copy), false, false),
      kSuccess);
  OtherUserSets(u"TOTAL=7");
  ASSERT_EQ(GinstSelGInstF(CardInstGetRootGInstH(copy)), kSuccess);
  Type(u"ORD", u"PHONE", u"555");
  ASSERT_EQ(CardInstUpdateCardToDbF(copy, false), kSuccess);
  EXPECT_THAT(Rows("SELECT NAME,PHONE,TOTAL FROM ORDERS ORDER BY ORDNO"), ElementsAre("Ada|555|", "Tom||"));
}

TEST_F(WrittenColumns, IncludeWhatHandlersChangeInOtherLines) {
  bool is_done = false;
  on_event_ = [&](uint32_t event, void* object, void*) -> uint64_t {
    if (event != kEventBeforeRowUpdate || object != LinesOf(order_) || std::exchange(is_done, true)) return 0;
    Edit(LinesOf(order_), 1, u"quill");
    return 0;
  };
  Edit(LinesOf(order_), 2, u"nib");
  SelectRecord();
  ASSERT_EQ(CardInstUpdateCardToDbF(order_, false), kSuccess);
  EXPECT_THAT(OrderLines(), ElementsAre("quill||", "nib||"));
}

// On every level, and in rows that were written before.
TEST_ON_BOTH(WrittenColumns, IncludeWhatTheHandlerOfALaterRowChanges) {
  for (const uint32_t moment : {kEventBeforeRowUpdate, kEventAfterRowInsert, kEventAfterRowDelete}) {
    SCOPED_TRACE(moment);
    _GrpInstS *record = CardInstGetRootGInstH(order_), *lines = LinesOf(order_);
    const auto edit_all = [&](const char16_t* text) {
      ASSERT_EQ(GinstSelGInstF(Child(record, bill_)), kSuccess);
      Type(u"BILL", u"AMOUNT", text);
      Edit(lines, 1, text);
      Edit(Child(lines, ship_), 1, text);
    };
    edit_all(u"1");
    Append(lines, Number(moment).c_str(), u"nib");
    Delete(lines, 2);
    uint32_t events = 0;
    on_event_ = [&](uint32_t event, void* object, void*) -> uint64_t {
      if (event == moment && object == lines && ++events == 1) edit_all(Number(moment).c_str());
      return 0;
    };
    ASSERT_EQ(CardInstUpdateCardToDbF(order_, false), kSuccess);
    on_event_ = nullptr;
    EXPECT_EQ(events, 1u);
    EXPECT_FALSE(CardInstIsModifiedB(order_)) << Describe(order_);
    const std::string stored = std::to_string(moment);
    EXPECT_THAT(Rows("SELECT AMOUNT FROM BILLS WHERE ORDNO=1 UNION ALL SELECT ITEM FROM LINES WHERE ORDNO=1 "
                     "AND POS=1 UNION ALL SELECT QTY FROM SHIPMENTS WHERE ORDNO=1 AND POS=1"),
                ElementsAre(stored, stored, stored));
  }
}

// They would put the moment of the refusal over that at which the row was made.
TEST_ON_BOTH(WrittenColumns, AreNoStampsOfAnInsertionThatWasRefused) {
  for (const auto& [group, table] : {std::pair{u"ORD", u"ORDERS"}, {u"LINE", u"LINES"}}) {
    ASSERT_EQ(Run((std::u16string(u"ALTER TABLE ") + table + u" ADD MADE DATE").c_str()), kSuccess);
    AddField({.group = group,
              .name = u"MADE",
              .type = kFldDate,
              .attributes = kAttrStampOnInsert,
              .position = 13,
              .table = table});
  }
  ASSERT_EQ(CardDefBuildSqlCmdF(card_, false), kSuccess);
  OtherUserSets(u"MADE='2024-02-01'");
  const char* made = "SELECT MADE FROM ORDERS WHERE ORDNO=1 UNION ALL SELECT MADE FROM LINES WHERE ORDNO=1";
  const std::vector<std::string> before = Rows(made);
  order_ = ReadOrder(u"1");
  for (const char16_t* key : {u"1", u"7"}) {
    on_event_ = [&](uint32_t event, void* object, void* line) -> uint64_t {
      return event == kEventAfterRowInsert && object == LinesOf(order_) && line == AsArgument(2)
                 ? kProgrammerRefused
                 : kSuccess;
    };
    SelectRecord();
    Type(u"ORD", u"NO", key);
    EXPECT_NE(CardInstInsertCardToDbF(order_, false), kSuccess);
    on_event_ = nullptr;
    ASSERT_EQ(DbConnRollbackF(connection_), kSuccess);
  }
  SelectRecord();
  Type(u"ORD", u"NO", u"1");
  Type(u"ORD", u"NAME", u"Eve");
  Edit(LinesOf(order_), 1, u"quill");
  ASSERT_EQ(CardInstUpdateCardToDbF(order_, false), kSuccess);
  EXPECT_EQ(Rows(made), before);
}

// The lines have been sent then, and are not reset yet.
TEST_ON_BOTH(WrittenColumns, IncludeWithTheNextSaveWhatAHandlerDoesBehindThisOne) {
  for (uint32_t optimization : {kDeleteLineByLine, kDeleteByStatement}) {
    SCOPED_TRACE(optimization);
    CardInstDelCardInstF(order_);
    ASSERT_EQ(CardDefSetDeleteOptimizationF(card_, optimization), kSuccess);
    order_ = ReadOrder(u"1");
    _GrpInstS* lines = LinesOf(order_);
    on_event_ = [&](uint32_t event, void* object, void*) -> uint64_t {
      if (event != kEventAfterCardUpdate || object != CardInstGetRootGInstH(order_)) return 0;
      on_event_ = nullptr;
      SelectRecord();
      Type(u"ORD", u"PHONE", u"666");
      Edit(lines, 1, u"quill");
      for (uint32_t line = GinstGetNbOfLineU(lines); line > 1; --line) {
        Select(lines, line);
        if (Value(u"LINE", u"ITEM") == "nib") GinstDelLineF(lines);
      }
      Append(lines, u"4", u"cap");
      return 0;
    };
    SelectRecord();
    Type(u"ORD", u"NAME", u"Eve");
    Edit(lines, 1, u"rubber");
    Delete(lines, 2);
    Append(lines, u"3", u"nib");
    ASSERT_EQ(CardInstUpdateCardToDbF(order_, false), kSuccess);
    EXPECT_THAT(OrderLines(), ElementsAre("rubber||", "nib||"));
    EXPECT_TRUE(CardInstIsModifiedB(order_));

    ASSERT_EQ(CardInstUpdateCardToDbF(order_, false), kSuccess);
    EXPECT_THAT(Order(), ElementsAre("Eve|666|"));
    EXPECT_THAT(OrderLines(), ElementsAre("quill||", "cap||"));
    EXPECT_FALSE(CardInstIsModifiedB(order_));
    ASSERT_EQ(Run(u"DELETE FROM LINES WHERE POS=4"), kSuccess);
    ASSERT_EQ(Run(u"INSERT INTO LINES(ORDNO,POS,ITEM) VALUES(1,2,'ink')"), kSuccess);
  }
}

TEST_F(WrittenColumns, LeaveNothingToSaveOfLinesWithoutARow) {
  for (uint32_t optimization : {kDeleteLineByLine, kDeleteByStatement}) {
    CardInstDelCardInstF(order_);
    ASSERT_EQ(CardDefSetDeleteOptimizationF(card_, optimization), kSuccess);
    order_ = ReadOrder(u"2");
    _GrpInstS* lines = LinesOf(order_);
    Select(lines, 1);
    ASSERT_EQ(GinstDuplicateLineF(lines, false), kSuccess);
    Type(u"LINE", u"POS", Number(5 + optimization).c_str());
    Delete(Child(lines, ship_), 1);  // of the copy, which is not stored yet
    ASSERT_EQ(CardInstUpdateCardToDbF(order_, false), kSuccess);
    EXPECT_FALSE(CardInstIsModifiedB(order_)) << Describe(order_);

    Delete(lines, GinstGetCurLineU(lines));
    ResultCode status = 1;
    if (optimization != kDeleteLineByLine) continue;
    ASSERT_EQ(GinstUpdateCardLineF(lines, &status, false), kSuccess);
    ASSERT_EQ(GinstResetStateOfALineF(lines, true), kSuccess);
    EXPECT_FALSE(CardInstIsModifiedB(order_)) << Describe(order_);
  }
}

TEST_F(WrittenColumns, OfAGivenStatementAreItsOwn) {
  ASSERT_EQ(CardGrpSetSqlCmdF(ord_, kSqlCmdUpdate, nullptr, nullptr,
                              u"UPDATE ORDERS SET NAME=:ORD.NAME,TOTAL=5 WHERE ORDNO=:ORD.NO", nullptr),
            kSuccess);
  OtherUserSets(u"PHONE='555'");
  SelectRecord();
  Type(u"ORD", u"PHONE", u"666");
  ASSERT_EQ(CardInstUpdateCardToDbF(order_, false), kSuccess);
  EXPECT_THAT(Order(), ElementsAre("Ada|555|5"));

  // It may count something, and runs once for each save. What comes too late waits for the next one.
  on_event_ = [&](uint32_t event, void* object, void*) -> uint64_t {
    if (event == kEventAfterRowUpdate && object == CardInstGetRootGInstH(order_))
      Type(u"ORD", u"NAME", u"Ida");
    return 0;
  };
  for (const bool is_late : {true, false}) {
    SelectRecord();
    Type(u"ORD", u"PHONE", u"777");
    ASSERT_EQ(CardInstUpdateCardToDbF(order_, false), kSuccess);
    EXPECT_THAT(Order(), ElementsAre(is_late ? "Ada|555|5" : "Ida|555|5"));
    EXPECT_EQ(CardInstIsModifiedB(order_), is_late);
  }
}

}  // namespace
