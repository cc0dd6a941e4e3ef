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

// What was edited since is sent with them, and nothing else.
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

TEST_F(WrittenColumns, StaySavedWhenAHandlerHasTriedSomethingBehindASavepointOfHis) {
  for (const char16_t* item : {u"5", u"6"}) Append(LinesOf(order_), item, item);
  on_event_ = [&](uint32_t event, void*, void*) -> uint64_t {
    if (event != kEventAfterRowInsert) return 0;
    EXPECT_EQ(Run(u"SAVEPOINT A") | Run(u"UPDATE LINES SET ITEM='?'") | Run(u"ROLLBACK TO A"), kSuccess);
    EXPECT_TRUE(CardInstIsModifiedB(order_));
    return 0;
  };
  ASSERT_EQ(CardInstUpdateCardToDbF(order_, false), kSuccess);
  on_event_ = nullptr;
  EXPECT_FALSE(CardInstIsModifiedB(order_));
  EXPECT_THAT(OrderLines(), ElementsAre("pen||", "ink||", "5||", "6||"));
}

// The savepoint is set before the first row is written, and the handler returns to it at a later event.
TEST_F(WrittenColumns, AreNotSavedWhenAHandlerTakesTheirRowBackToASavepoint) {
  for (const uint32_t moment : {kEventAfterRowUpdate, kEventBeforeRowDelete, kEventAfterRowDelete,
                                kEventBeforeRowInsert, kEventAfterRowInsert, kEventAfterCardUpdate}) {
    for (const bool asks : {false, true}) {
      SCOPED_TRACE(testing::Message() << "at " << moment << (asks ? ", and asks" : ""));
      order_ = ReadOrder(u"1");
      Edit(LinesOf(order_), 1, u"quill");
      Delete(LinesOf(order_), 2);
      Append(LinesOf(order_), u"5", u"nib");
      on_event_ = [&](uint32_t event, void*, void*) -> uint64_t {
        if (event == kEventBeforeRowUpdate) return Run(u"SAVEPOINT A");
        if (event != moment) return 0;
        EXPECT_EQ(Run(u"ROLLBACK TO A"), kSuccess);
        EXPECT_TRUE(!asks || CardInstIsModifiedB(order_));
        return 0;
      };
      EXPECT_EQ(CardInstUpdateCardToDbF(order_, false), kSqlExecuteError);
      on_event_ = nullptr;
      ASSERT_EQ(DbConnRollbackF(connection_), kSuccess);
      ASSERT_EQ(CardInstUpdateCardToDbF(order_, false), kSuccess);
      EXPECT_THAT(OrderLines(), ElementsAre("quill||", "nib||"));
      ASSERT_EQ(Run(u"DELETE FROM LINES WHERE POS=5") |
                    Run(u"INSERT INTO LINES(ORDNO,POS,ITEM) VALUES(1,2,'ink')") | DbConnCommitF(connection_),
                kSuccess);
    }
  }
}

TEST_F(WrittenColumns, AreSavedAlsoWhenAHandlerHasSavedThemBehindASavepointAndGivenUp) {
  for (const uint32_t moment :
       {kEventBeforeRowUpdate, kEventAfterRowUpdate, kEventAfterRowDelete, kEventAfterRowInsert}) {
    for (const bool is_whole : {false, true}) {
      SCOPED_TRACE(testing::Message() << "at " << moment << (is_whole ? ", the card" : ", its lines"));
      order_ = ReadOrder(u"1");
      Edit(LinesOf(order_), 1, u"quill");
      Delete(LinesOf(order_), 2);
      for (const char16_t* item : {u"5", u"6"}) Append(LinesOf(order_), item, item);
      bool is_done = false;
      on_event_ = [&](uint32_t event, void*, void*) {
        if (event != moment || std::exchange(is_done, true)) return 0;
        EXPECT_EQ(Run(u"SAVEPOINT A"), kSuccess);
        EXPECT_EQ(is_whole ? CardInstUpdateCardToDbF(order_, false)
                           : GinstUpdateCardF(LinesOf(order_), nullptr, false),
                  kSuccess);
        EXPECT_EQ(Run(u"ROLLBACK TO A"), kSuccess);
        return 0;
      };
      ASSERT_EQ(CardInstUpdateCardToDbF(order_, false), kSuccess);
      on_event_ = nullptr;
      ASSERT_EQ(CardInstUpdateCardToDbF(order_, false), kSuccess);  // what the first save has passed by then
      EXPECT_THAT(OrderLines(), ElementsAre("quill||", "5||", "6||"));
      ASSERT_EQ(Run(u"DELETE FROM LINES WHERE POS>4") |
                    Run(u"INSERT INTO LINES(ORDNO,POS,ITEM) VALUES(1,2,'ink')") | DbConnCommitF(connection_),
                kSuccess);
    }
  }
}

// The handler's save ends the notes of the outer one.
TEST_ON_BOTH(WrittenColumns, AndDeletedRowsAreTakenBackWithARollbackAlsoWhenAHandlerHasSavedMeanwhile) {
  Delete(LinesOf(order_), 2);
  on_event_ = [&](uint32_t event, void*, void*) {
    if (event != kEventAfterRowDelete) return 0;
    EXPECT_EQ(CardInstUpdateCardToDbF(order_, false), kSuccess);
    return 0;
  };
  ASSERT_EQ(CardInstUpdateCardToDbF(order_, false) | DbConnRollbackF(connection_), kSuccess);
  on_event_ = nullptr;
  EXPECT_TRUE(CardInstIsModifiedB(order_));
  ASSERT_EQ(CardInstUpdateCardToDbF(order_, false), kSuccess);
  EXPECT_THAT(OrderLines(), ElementsAre("pen||"));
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

  // These lines were saved after the snapshot, so their rows hold something else.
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

// This holds on every level, in rows that were written before and in rows that handlers add or delete.
TEST_ON_BOTH(WrittenColumns, IncludeWhateverHandlersDoUntilTheLastRowEvent) {
  const auto change_everything = [&](uint32_t number) {
    _GrpInstS *record = CardInstGetRootGInstH(order_), *lines = LinesOf(order_);
    const std::u16string text = Number(number);
    ASSERT_EQ(GinstExSelGInstF(record, true, false), kSuccess);
    Type(u"ORD", u"PHONE", text.c_str());
    Type(u"BILL", u"AMOUNT", text.c_str());
    Edit(lines, 1, text.c_str());
    Edit(Child(lines, ship_), 1, text.c_str());
    Delete(Child(lines, ship_), 2);
    Append(Child(lines, ship_), text.c_str(), u"more");
    Append(lines, text.c_str(), u"more");
  };
  for (const uint32_t moment : {kEventBeforeRowUpdate, kEventAfterRowUpdate, kEventBeforeRowInsert,
                                kEventAfterRowInsert, kEventBeforeRowDelete, kEventAfterRowDelete}) {
    for (_CardGrpS* card_group : {line_, ship_}) {
      SCOPED_TRACE(testing::Message()
                   << "at " << moment << " of " << (card_group == line_ ? "a line" : "a detail"));
      order_ = ReadOrder(u"1");
      _GrpInstS* lines = LinesOf(order_);
      Append(Child(lines, ship_), u"2", u"8"), Append(Child(lines, ship_), u"3", u"9");
      ASSERT_EQ(CardInstUpdateCardToDbF(order_, false), kSuccess);
      change_everything(50);
      Delete(lines, 2);
      uint32_t events = 0;
      on_event_ = [&](uint32_t event, void* object, void*) -> uint64_t {
        const auto* instance = static_cast<_GrpInstS*>(object);
        if (event == moment && IsInstance(object) && instance->card_group == card_group && ++events == 1)
          change_everything(60);
        return 0;
      };
      ASSERT_EQ(CardInstUpdateCardToDbF(order_, false), kSuccess);
      on_event_ = nullptr;
      EXPECT_GT(events, 0u);
      EXPECT_FALSE(CardInstIsModifiedB(order_)) << Describe(order_);
      _CardInstS* stored = ReadOrder(u"1");
      for (_CardInstS* card : {stored, order_})
        ASSERT_EQ(CardInstReadDelayCardF(card, nullptr, nullptr, false), kSuccess);
      EXPECT_EQ(Describe(stored), Describe(order_));
      EXPECT_EQ(Order(), std::vector<std::string>{"Ada|60|"});
      ASSERT_EQ(Run(u"DELETE FROM SHIPMENTS WHERE POS>2 OR SEQ>1 AND POS=1") |
                    Run(u"DELETE FROM LINES WHERE POS>2"),
                kSuccess);
      Run(u"INSERT INTO LINES(ORDNO,POS,ITEM) VALUES(1,2,'ink')");
      ASSERT_EQ(DbConnCommitF(connection_), kSuccess);
    }
  }
}

// Each row that is added has its events, whose handlers may add others. Handlers that never stop leave the
// rest to the next save.
TEST_F(WrittenColumns, IncludeWhatHandlersOfAddedRowsAdd) {
  for (const uint32_t most : {6u, ~0u}) {
    _GrpInstS* lines = LinesOf(order_);
    uint32_t added = 10;
    on_event_ = [&](uint32_t event, void* object, void*) -> uint64_t {
      if (event != kEventAfterRowInsert || added - 10 == most) return 0;
      const auto* instance = static_cast<_GrpInstS*>(object);
      Select(lines, 1);
      Append(instance->card_group == line_ ? Child(lines, ship_) : lines, Number(++added).c_str(), u"more");
      return 0;
    };
    Append(lines, u"10", u"first");
    ASSERT_EQ(CardInstUpdateCardToDbF(order_, false), kSuccess);
    on_event_ = nullptr;
    EXPECT_EQ(CardInstIsModifiedB(order_), most > 6);
    if (most == 6) {
      EXPECT_EQ(
          Rows("SELECT POS FROM LINES WHERE POS>2 UNION ALL SELECT SEQ FROM SHIPMENTS WHERE SEQ>2").size(),
          7u);
    }
    ASSERT_EQ(CardInstUpdateCardToDbF(order_, false), kSuccess);
    EXPECT_FALSE(CardInstIsModifiedB(order_));
    ASSERT_EQ(Run(u"DELETE FROM SHIPMENTS WHERE SEQ>2") | Run(u"DELETE FROM LINES WHERE POS>2"), kSuccess);
    order_ = ReadOrder(u"1");
  }
}

TEST_ON_BOTH(WrittenColumns, IncludeWhatHandlersWriteWhileANewRowIsConverted) {
  siblings::SptEnableEventV(kEventFldValueToDb, true);
  _GrpInstS* lines = LinesOf(order_);
  Append(lines, u"3", u"nib");
  Type(u"LINE", u"TOTAL", u"5");
  on_event_ = [&](uint32_t event, void* object, void*) -> uint64_t {
    if (event == kEventFldValueToDb &&
        static_cast<_FldEventInfoS*>(object)->field == Field(u"LINE", u"TOTAL") &&
        Value(u"LINE", u"POS") == "3")
      Type(u"LINE", u"ITEM", u"cap"), Type(u"LINE", u"PHONE", u"555");
    return 0;
  };
  ASSERT_EQ(CardInstUpdateCardToDbF(order_, false), kSuccess);
  on_event_ = nullptr;
  EXPECT_THAT(OrderLines(), ElementsAre("pen||", "ink||", "cap|555|5"));
  EXPECT_FALSE(CardInstIsModifiedB(order_));
}

TEST_F(WrittenColumns, OfALineThatIsSavedAloneIncludeWhatHandlersDoInItsDetails) {
  CardInstDelCardInstF(order_);
  ASSERT_EQ(CardDefSetDeleteOptimizationF(card_, kDeleteLeavesByStatement), kSuccess);
  order_ = ReadOrder(u"1");
  _GrpInstS* lines = LinesOf(order_);
  Edit(lines, 2, u"oil");
  Edit(Child(lines, ship_), 2, u"70");
  on_event_ = [&](uint32_t event, void* object, void*) -> uint64_t {
    if (event != kEventAfterRowUpdate || object == lines) return 0;
    on_event_ = nullptr;
    Edit(Child(lines, ship_), 1, u"60");
    Type(u"LINE", u"PHONE", u"555");
    return 0;
  };
  ResultCode status = 1;
  EXPECT_EQ(GinstUpdateCardLineF(lines, &status, false) | status, kSuccess);
  EXPECT_THAT(OrderLines(), ElementsAre("pen||", "oil|555|"));
  EXPECT_THAT(Rows("SELECT QTY FROM SHIPMENTS WHERE ORDNO=1 AND POS=2"), ElementsAre("60", "70"));
}

// Such stamps would replace the moment at which the row was made by that of the refusal.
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
  Edit(LinesOf(order_), 2, u"oil");
  ASSERT_EQ(CardInstUpdateCardToDbF(order_, false), kSuccess);
  EXPECT_EQ(Rows(made), before);

  // What a handler has put over the stamp is no stamp.
  on_event_ = [&](uint32_t event, void* object, void*) -> uint64_t {
    if (event == kEventBeforeRowInsert && object == CardInstGetRootGInstH(order_))
      Type(u"ORD", u"MADE", u"2024/03/01");
    return event == kEventAfterRowInsert ? kProgrammerRefused : kSuccess;
  };
  SelectRecord();
  Type(u"ORD", u"NO", u"7");
  EXPECT_NE(CardInstInsertCardToDbF(order_, false), kSuccess);
  on_event_ = nullptr;
  ASSERT_EQ(DbConnRollbackF(connection_), kSuccess);
  SelectRecord();
  Type(u"ORD", u"NO", u"1");
  ASSERT_EQ(CardInstUpdateCardToDbF(order_, false), kSuccess);
  EXPECT_NE(Rows(made)[0], before[0]);
}

// The handler runs when the lines have been sent, and are not reset yet.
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
    Delete(Child(lines, ship_), 1);  // a line of the copy, which is not stored yet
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

  // A given statement may count something, and runs once for each save. What comes too late waits for the
  // next one.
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
