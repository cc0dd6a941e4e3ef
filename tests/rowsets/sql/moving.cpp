#include "tests/rowsets/with_trees.h"
#include "tests/support/database_witness.h"
#include "zqkrnl/fldprop.h"
#include "zqkrnl/strpad.h"

namespace {

using testing::Each;
using testing::ElementsAre;
using testing::StartsWith;

// Orders with what a card does not see: a column without a field, and references from elsewhere.
class MovedRows : public WithTrees {
 protected:
  void SetUp() override {
    StartOrders();
    for (const char16_t* text :
         {u"ALTER TABLE ORDERS ADD MADE_BY VARCHAR(5)", u"UPDATE ORDERS SET MADE_BY='joe'",
          u"ALTER TABLE LINES ADD MADE_BY VARCHAR(5)", u"UPDATE LINES SET MADE_BY=ITEM"}) {
      ASSERT_EQ(Run(text), kSuccess);
    }
    ASSERT_EQ(DbConnCommitF(connection_), kSuccess);
    siblings::DbTest().logs_calls = true;
  }
  static ResultCode Save(_CardInstS* card) { return CardInstUpdateCardToDbF(card, false); }
  static void Renumber(_GrpInstS* lines, const char* from, const char16_t* to) {
    GinstGetGInstStateU(lines);
    for (uint32_t line = 1; line <= GinstGetNbOfLineExU(lines); ++line) {
      if (GinstGetThisLineStateU(lines, line) == kLineDeleted) continue;
      Select(lines, line);
      if (Value(u"LINE", u"POS") == from) return Type(u"LINE", u"POS", to);
    }
    FAIL() << from;
  }
  std::string Lines(const char* order = "1") {
    std::string all;
    const std::string where = " WHERE ORDNO=" + std::string(order);
    for (const std::string& row : Rows(("SELECT POS,ITEM,MADE_BY,(SELECT COUNT(*) FROM SHIPMENTS S WHERE "
                                        "S.ORDNO=L.ORDNO AND S.POS=L.POS) "
                                        "FROM LINES L" +
                                        where + " ORDER BY POS")
                                           .c_str()))
      all += (all.empty() ? "" : " ") + row;
    return all;
  }
};

TEST_ON_BOTH(MovedRows, KeepWhatTheCardDoesNotKnow) {
  for (uint32_t optimization : {kDeleteByStatement, kDeleteLineByLine}) {
    CardDefSetDeleteOptimizationF(card_, optimization);
    _CardInstS* order = ReadOrder(u"1");
    _GrpInstS* lines = LinesOf(order);
    Renumber(lines, "2", u"7");
    Type(u"LINE", u"ITEM", u"oil");
    TakeWrites();
    ASSERT_EQ(Save(order), kSuccess);
    EXPECT_THAT(TakeWrites(), Each(testing::AnyOf(StartsWith("UPDATE"), StartsWith("WITH"))));
    EXPECT_EQ(Lines(), "1|pen|pen|1 7|oil|ink|2");

    // The rows move in a chain, and then in a circle.
    Renumber(lines, "1", u"2"), Renumber(lines, "7", u"1");
    ASSERT_EQ(Save(order), kSuccess);
    Renumber(lines, "2", u"9"), Renumber(lines, "1", u"2"), Renumber(lines, "9", u"1");
    ASSERT_EQ(Save(order), kSuccess);
    EXPECT_EQ(Lines(), "1|pen|pen|1 2|oil|ink|2");
    EXPECT_FALSE(CardInstIsModifiedB(order));
    ASSERT_EQ(Run(u"UPDATE LINES SET ITEM='ink' WHERE ITEM='oil'"), kSuccess);
    CardInstDelCardInstF(order);
  }
}

TEST_ON_BOTH(MovedRows, TwoRowsChangePlacesWhateverTheTypeOfTheirKey) {
  UseDateLocale(1, u'/', u':');
  constexpr struct {
    uint32_t type;
    const char16_t *first, *second;
  } kCases[] = {{kFldAlphanumeric, u"A", u"B"},
                {kFldDate, u"2020/02/01", u"2020/02/02"},
                {kFldTime, u"10:00:00", u"11:30:00"},
                {kFldDateTime, u"2020/02/01 10:00:00", u"2020/02/01 11:30:00"}};
  for (const auto& [type, first, second] : kCases) {
    const std::u16string name = u"T" + Number(type);
    const bool is_text = type == kFldAlphanumeric;
    ASSERT_EQ(Run((u"CREATE TABLE " + name + (is_text ? u"(K VARCHAR(5)" : u"(K TIMESTAMP") +
                   u" PRIMARY KEY,A VARCHAR(9))")
                      .c_str()),
              kSuccess);
    AddField(
        {.group = name.c_str(), .name = u"K", .type = type, .attributes = kAttrKey, .table = name.c_str()});
    AddField({.group = name.c_str(), .name = u"A", .table = name.c_str()});
    _CardDefS* card = AddCard(name.c_str());
    AddCardGroup(card, nullptr, {name.c_str()});
    ASSERT_EQ(CardDefBuildSqlCmdF(card, false), kSuccess);
    _CardInstS* rows = CardInstCreateH(card);
    _GrpInstS* list = CardInstGetRootGInstH(rows);
    Append(list, first, u"one");
    Append(list, second, u"two");
    ASSERT_EQ(Save(rows), kSuccess);
    for (uint32_t line : {1u, 2u}) {
      Select(list, line);
      Type(name.c_str(), u"K", line == 1 ? second : first);
    }
    EXPECT_EQ(Save(rows), kSuccess);
    EXPECT_THAT(Rows(("SELECT A FROM " + platform::Utf8(name) + " ORDER BY K").c_str()),
                ElementsAre("two", "one"));
    CardInstDelCardInstF(rows);
  }
}

TEST_ON_BOTH(MovedRows, ARecordTakesAllBelowItAlongAndNeverHitsAnother) {
  _CardInstS* order = ReadOrder(u"1");
  Edit(LinesOf(order), 2, u"oil");
  ASSERT_EQ(GinstSelGInstF(CardInstGetRootGInstH(order)), kSuccess);
  Type(u"ORD", u"NO", u"2");
  EXPECT_EQ(Save(order), kAlreadyExists);
  DbConnRollbackF(connection_);
  EXPECT_THAT(Rows("SELECT NAME FROM ORDERS ORDER BY ORDNO"), ElementsAre("Ada", "Tom"));

  Type(u"ORD", u"NO", u"9");
  ASSERT_EQ(Save(order), kSuccess);
  EXPECT_THAT(Rows("SELECT ORDNO,NAME,MADE_BY FROM ORDERS ORDER BY ORDNO"),
              ElementsAre("2|Tom|joe", "9|Ada|joe"));
  EXPECT_EQ(Lines("9"), "1|pen|pen|1 2|oil|ink|2");
  EXPECT_THAT(Rows("SELECT ORDNO FROM NOTES ORDER BY 1"), ElementsAre("2", "9", "9", "9"));

  // An emptied key is no new one, and a typed one does not say what is deleted.
  Type(u"ORD", u"NO", u"");
  Type(u"ORD", u"NAME", u"Eve");
  ASSERT_EQ(Save(order), kSuccess);
  EXPECT_EQ(Value(u"ORD", u"NO"), "9");
  Type(u"ORD", u"NO", u"2");
  uint32_t answer = 0;
  ASSERT_EQ(CardInstDeleteCardFromDbF(order, &answer, false), kSuccess);
  EXPECT_THAT(Rows("SELECT NAME FROM ORDERS"), ElementsAre("Tom"));
}

TEST_ON_BOTH(MovedRows, FollowTheKeyThatAHandlerGivesTheRecordWhileItIsSaved) {
  int key = 1;
  for (uint32_t event :
       {kEventBeforeRowUpdate, kEventAfterRowUpdate, kEventBeforeRowInsert, kEventAfterRowInsert,
        kEventBeforeRowDelete, kEventAfterRowDelete, kEventAfterCardUpdate}) {
    SCOPED_TRACE(event);
    _CardInstS* order = ReadOrder(Number(key).c_str());
    _GrpInstS* lines = LinesOf(order);
    key += 10;
    Edit(lines, 1, u"quill");
    Append(lines, Number(key).c_str(), u"nib");
    Delete(lines, 2);
    bool is_renumbered = false;
    on_event_ = [&](uint32_t raised, void*, void*) -> uint64_t {
      if (raised != event || std::exchange(is_renumbered, true)) return 0;
      EXPECT_EQ(GinstSelGInstF(CardInstGetRootGInstH(order)), kSuccess);
      Type(u"ORD", u"NO", Number(key).c_str());
      return 0;
    };
    for (int saves = 0; saves < 2 && (saves == 0 || CardInstIsModifiedB(order)); ++saves)
      ASSERT_EQ(Save(order), kSuccess);
    on_event_ = nullptr;
    EXPECT_TRUE(is_renumbered);
    EXPECT_FALSE(CardInstIsModifiedB(order)) << Describe(order);
    EXPECT_THAT(Rows("SELECT ORDNO,MADE_BY FROM ORDERS ORDER BY ORDNO DESC"),
                ElementsAre(std::to_string(key) + "|joe", "2|joe"));
    EXPECT_EQ(Lines(std::to_string(key).c_str()), "1|quill|pen|1 " + std::to_string(key) + "|nib||0");
    CardInstDelCardInstF(order);
  }
}

TEST_ON_BOTH(MovedRows, DetailsBehindTheNewKeyOfTheirRecordAreWrittenInTheSameSave) {
  _CardInstS* order = ReadOrder(u"1");
  Edit(Child(LinesOf(order), ship_, 1), 1, u"50");
  Delete(Child(LinesOf(order), ship_, 2), 1);
  on_event_ = [&](uint32_t event, void*, void*) -> uint64_t {
    if (event != kEventAfterRowUpdate) return 0;
    EXPECT_EQ(GinstSelGInstF(CardInstGetRootGInstH(order)), kSuccess);
    Type(u"ORD", u"NO", u"9");
    return 0;
  };
  ASSERT_EQ(Save(order), kSuccess);
  EXPECT_FALSE(CardInstIsModifiedB(order)) << Describe(order);
  EXPECT_THAT(Rows("SELECT POS,SEQ,QTY FROM SHIPMENTS WHERE ORDNO=9 ORDER BY 1,2"),
              ElementsAre("1|1|50", "2|2|7"));
}

// The line's row gets the new key only in the next round of the save. Until then no statement finds the
// detail.
TEST_ON_BOTH(MovedRows, ADetailIsDeletedWheneverAHandlerRenumbersItsLine) {
  for (uint32_t event : {kEventBeforeRowUpdate, kEventAfterRowUpdate, kEventBeforeRowDelete,
                         kEventAfterRowDelete, kEventBeforeRowInsert, kEventAfterRowInsert}) {
    for (const bool stays_there : {false, true}) {
      SCOPED_TRACE(testing::Message() << event << (stays_there ? ", where the handler stays" : ""));
      _CardInstS* order = ReadOrder(u"1");
      _GrpInstS* lines = LinesOf(order);
      Delete(Child(lines, ship_, 1), 1);
      Edit(lines, 2, u"oil");
      Edit(Child(lines, ship_), 2, u"70");
      if (!stays_there) Delete(Child(lines, ship_), 1);
      Select(lines, 1);
      ASSERT_EQ(GinstInsEmptyLineF(lines, kLineInserted), kSuccess);
      Type(u"LINE", u"POS", u"5");
      bool is_done = false;
      on_event_ = [&](uint32_t raised, void*, void*) -> uint64_t {
        if (raised != event || std::exchange(is_done, true)) return 0;
        Renumber(lines, "2", u"7");
        stays_there ? Delete(Child(lines, ship_), 1) : Select(lines, 1);
        return 0;
      };
      EXPECT_EQ(Save(order), kSuccess);
      on_event_ = nullptr;
      EXPECT_FALSE(CardInstIsModifiedB(order)) << Describe(order);
      EXPECT_EQ(Ask(u"SELECT COUNT(*) FROM SHIPMENTS WHERE ORDNO=1"), u"1");
      EXPECT_EQ(Ask(u"SELECT QTY FROM SHIPMENTS WHERE ORDNO=1 AND POS=7 AND SEQ=2"), u"70");
      CardInstDelCardInstF(order);
      DbConnRollbackF(connection_);
    }
  }
}

TEST_ON_BOTH(MovedRows, ARecordBelowAMasterHasItsFormerKeyBehindASaveThatFails) {
  ASSERT_EQ(Run(u"ALTER TABLE BILLS ADD BILLNO INTEGER") | Run(u"UPDATE BILLS SET BILLNO=5"), kSuccess);
  AddField({.group = u"BILL",
            .name = u"NO",
            .type = kFldNumber,
            .size = 5,
            .attributes = kAttrKey,
            .table = u"BILLS",
            .column = u"BILLNO"});
  ASSERT_EQ(CardDefBuildSqlCmdF(card_, false) | DbConnCommitF(connection_), kSuccess);
  _CardInstS* order = ReadOrder(u"1");
  Type(u"BILL", u"NO", u"7");
  Append(LinesOf(order), u"2", u"twice");
  EXPECT_EQ(Save(order), kAlreadyExists);
  DbConnRollbackF(connection_);
  Delete(LinesOf(order), 3);
  EXPECT_EQ(Save(order), kSuccess);
  EXPECT_THAT(Rows("SELECT ORDNO,BILLNO FROM BILLS ORDER BY ORDNO"), ElementsAre("1|7", "2|5"));
}

// The handler saves just after the row has moved. With that he ends the first part of the save, in which
// nothing but the move has happened.
TEST_ON_BOTH(MovedRows, AMoveThatARollbackHasTakenBackIsMadeAgainWhenAHandlerHasSavedBehindIt) {
  _CardInstS* order = ReadOrder(u"1");
  Renumber(LinesOf(order), "2", u"7");
  bool is_done = false;
  on_event_ = [&](uint32_t event, void*, void*) -> uint64_t {
    if (event != kEventBeforeRowInsert || std::exchange(is_done, true)) return 0;
    EXPECT_EQ(Save(order), kSuccess);
    return 0;
  };
  ASSERT_EQ(Save(order), kSuccess);
  ASSERT_EQ(DbConnRollbackF(connection_), kSuccess);
  ASSERT_EQ(Save(order), kSuccess);
  EXPECT_EQ(Lines(), "1|pen|pen|1 7|ink|ink|2");
}

// The host rolls back on its own, and tells the card nothing.
TEST_ON_BOTH(MovedRows, ASaveThatARollbackHasTakenBackIsMadeAgainByTheNext) {
  for (uint32_t optimization : {kDeleteByStatement, kDeleteLineByLine}) {
    SCOPED_TRACE(optimization);
    CardDefSetDeleteOptimizationF(card_, optimization);
    _CardInstS* order = ReadOrder(u"1");
    _GrpInstS* lines = LinesOf(order);
    Append(lines, u"3", u"nib");
    Append(Child(lines, ship_), u"1", u"9");
    Renumber(lines, "2", u"7");
    Edit(Child(lines, ship_), 1, u"66");
    Delete(lines, 1);
    ASSERT_EQ(GinstSelGInstF(CardInstGetRootGInstH(order)), kSuccess);
    Type(u"ORD", u"NO", u"9");
    for (int i = 0; i < 2; ++i) {
      ASSERT_EQ(Save(order), kSuccess);
      ASSERT_EQ(DbConnRollbackF(connection_), kSuccess);
    }
    ASSERT_EQ(Save(order), kSuccess);
    EXPECT_EQ(Lines("9"), "3|nib||1 7|ink|ink|2");
    EXPECT_THAT(Rows("SELECT QTY FROM SHIPMENTS WHERE ORDNO=9 ORDER BY POS,SEQ"),
                ElementsAre("9", "66", "7"));

    // What was committed is not sent again because of a later rollback.
    ASSERT_EQ(Run(u"UPDATE ORDERS SET NAME='Eve'") | DbConnRollbackF(connection_), kSuccess);
    siblings::DbTest().calls.clear();
    ASSERT_EQ(Save(order), kSuccess);
    EXPECT_THAT(TakeWrites(), testing::IsEmpty());

    ASSERT_EQ(Run(u"DELETE FROM SHIPMENTS WHERE ORDNO=9") | Run(u"DELETE FROM NOTES WHERE ORDNO=9") |
                  Run(u"DELETE FROM LINES WHERE ORDNO=9") | Run(u"DELETE FROM BILLS WHERE ORDNO=9") |
                  Run(u"DELETE FROM ORDERS WHERE ORDNO=9") |
                  Run(u"INSERT INTO ORDERS VALUES(1,'Ada','joe')") |
                  Run(u"INSERT INTO LINES VALUES(1,1,'pen','pen'),(1,2,'ink','ink')") |
                  Run(u"INSERT INTO SHIPMENTS VALUES(1,2,1,'6'),(1,2,2,'7')") | DbConnCommitF(connection_),
              kSuccess);
    CardInstDelCardInstF(order);
  }
}

TEST_F(MovedRows, DetailsShowTheirMastersNewKeyInFieldsOfTheirOwn) {
  AddField({.group = u"LINE",
            .name = u"OF",
            .type = kFldNumber,
            .size = 5,
            .position = 11,
            .table = u"LINES",
            .column = u"ORDNO"});
  AddField({.group = u"SHIP",
            .name = u"OF",
            .type = kFldNumber,
            .size = 5,
            .position = 11,
            .table = u"SHIPMENTS",
            .column = u"POS"});
  ASSERT_EQ(CardDefBuildSqlCmdF(card_, false), kSuccess);
  _CardInstS* order = ReadOrder(u"1");
  _GrpInstS* lines = LinesOf(order);
  Renumber(lines, "2", u"7");
  ASSERT_EQ(GinstSelGInstF(CardInstGetRootGInstH(order)), kSuccess);
  Type(u"ORD", u"NO", u"9");
  ASSERT_EQ(Save(order), kSuccess);
  for (uint32_t line : {1, 2}) {
    Select(lines, line);
    EXPECT_EQ(Value(u"LINE", u"OF"), "9");
    EXPECT_EQ(Value(u"SHIP", u"OF"), Value(u"LINE", u"POS"));
  }
  EXPECT_FALSE(CardInstIsModifiedB(order));
  EXPECT_EQ(Lines("9"), "1|pen|pen|1 7|ink|ink|2");
}

TEST_ON_BOTH(MovedRows, AReferenceFromElsewhereThatCannotFollowRefusesTheSave) {
  ASSERT_EQ(Run(u"CREATE TABLE CLAIMS(ORDNO INTEGER, POS INTEGER, FOREIGN KEY(ORDNO,POS) REFERENCES LINES)") |
                Run(u"INSERT INTO CLAIMS VALUES(1,2)") | DbConnCommitF(connection_),
            kSuccess);
  _CardInstS* order = ReadOrder(u"1");
  Renumber(LinesOf(order), "2", u"7");
  EXPECT_EQ(Save(order), kReferentialIntegrity);
  DbConnRollbackF(connection_);
  EXPECT_EQ(Lines(), "1|pen|pen|1 2|ink|ink|2");
  Type(u"LINE", u"POS", u"2");
  EXPECT_EQ(Save(order), kSuccess);
}

TEST_F(MovedRows, OneLineIsMovedAloneWithThoseThatMakeRoom) {
  CardDefSetDeleteOptimizationF(card_, kDeleteLineByLine);
  _GrpInstS* lines = LinesOf(ReadOrder(u"1"));
  Renumber(lines, "2", u"7"), Renumber(lines, "1", u"2");
  Type(u"LINE", u"ITEM", u"quill");
  ResultCode status = 1;
  ASSERT_EQ(GinstUpdateCardLineF(lines, &status, false), kSuccess);
  ASSERT_EQ(status, kSuccess);
  ASSERT_EQ(GinstResetStateOfALineF(lines, true), kSuccess);
  EXPECT_EQ(Lines(), "2|quill|pen|1 7|ink|ink|2");
  EXPECT_EQ(GinstGetNbOfDelLineU(lines), 0u);
  EXPECT_EQ(GinstGetNbOfLineExU(lines), 2u);

  // A new line takes the former key of another one.
  Renumber(lines, "7", u"5");
  Append(lines, u"7", u"nib");
  ASSERT_EQ(GinstUpdateCardLineF(lines, &status, false), kSuccess);
  ASSERT_EQ(status, kSuccess);
  ASSERT_EQ(GinstResetStateOfALineF(lines, true), kSuccess);
  EXPECT_EQ(Lines(), "2|quill|pen|1 5|ink|ink|2 7|nib||0");
}

TEST_ON_BOTH(MovedRows, ARowThatIsGoneIsToldUnlessItWasToBeDeleted) {
  _CardInstS* order = ReadOrder(u"1");
  Edit(LinesOf(order), 2, u"oil");
  ASSERT_EQ(Run(u"DELETE FROM SHIPMENTS") | Run(u"DELETE FROM NOTES") | Run(u"DELETE FROM LINES") |
                DbConnCommitF(connection_),
            kSuccess);
  EXPECT_EQ(CardInstUpdateCardToDbF(order, true), kBadRecord);
  EXPECT_THAT(boxes_.TakeTexts(), ElementsAre(testing::HasSubstr("not found any more")));
  EXPECT_EQ(PrgGetErrorListH()->CountU(), 1u);
  EXPECT_EQ(Value(u"LINE", u"ITEM"), "oil");
  Type(u"LINE", u"POS", u"8");
  EXPECT_EQ(Save(order), kBadRecord);
  DbConnRollbackF(connection_);
  Delete(LinesOf(order), 2);
  EXPECT_EQ(Save(order), kSuccess);
}

// The statements of the card count no rows where a trigger writes.
TEST_ON_BOTH(MovedRows, AViewIsSavedThroughItsTriggers) {
  const std::u16string change =
                           u"UPDATE ALL_LINES SET POS=NEW.POS,ITEM=NEW.ITEM WHERE "
                           u"ORDNO=OLD.ORDNO AND POS=OLD.POS;",
                       insertion = u"INSERT INTO ALL_LINES VALUES(NEW.ORDNO,NEW.POS,NEW.ITEM,NEW.MADE_BY);",
                       deletion = u"DELETE FROM ALL_LINES WHERE ORDNO=OLD.ORDNO AND POS=OLD.POS;";
  std::vector<std::u16string> texts = {u"ALTER TABLE LINES RENAME TO ALL_LINES",
                                       u"CREATE VIEW LINES AS SELECT * FROM ALL_LINES"};
  for (const auto& [event, text] :
       {std::pair(u"UPDATE", change), {u"INSERT", insertion}, {u"DELETE", deletion}}) {
    const std::u16string name = std::u16string(u"WRITE_") + event;
    const std::u16string trigger =
        u"CREATE TRIGGER " + name + u" INSTEAD OF " + event + u" ON LINES FOR EACH ROW ";
    if (!server::IsInUse()) {
      texts.push_back(trigger + u"BEGIN " + text + u" END");
      continue;
    }
    texts.push_back(u"CREATE FUNCTION " + name + u"() RETURNS TRIGGER LANGUAGE plpgsql AS 'BEGIN " + text +
                    u" RETURN NULL; END'");
    texts.push_back(trigger + u"EXECUTE FUNCTION " + name + u"()");
  }
  for (const std::u16string& text : texts) ASSERT_EQ(Run(text.c_str()), kSuccess);
  _CardInstS* order = ReadOrder(u"1");
  _GrpInstS* lines = LinesOf(order);
  Edit(lines, 1, u"quill");
  Append(lines, u"3", u"nib");
  ASSERT_EQ(Save(order), kSuccess);
  EXPECT_EQ(Lines(), "1|quill|pen|1 2|ink|ink|2 3|nib||0");
  Delete(lines, 1);
  Renumber(lines, "3", u"7");
  ASSERT_EQ(Save(order), kSuccess);
  EXPECT_EQ(Lines(), "2|ink|ink|2 7|nib||0");

  // The server checks references before all triggers have written.
  Renumber(lines, "2", u"8");
  ASSERT_EQ(Save(order), server::IsInUse() ? kReferentialIntegrity : kSuccess);
  if (server::IsInUse()) DbConnRollbackF(connection_);
  EXPECT_EQ(Lines(), server::IsInUse() ? "2|ink|ink|2 7|nib||0" : "7|nib||0 8|ink|ink|2");
}

TEST_ON_BOTH(MovedRows, WhatAHandlerWritesIntoACopyThatIsRefusedIsSavedLater) {
  _CardInstS* order = ReadOrder(u"1");
  on_event_ = [&](uint32_t event, void* object, void*) -> uint64_t {
    if (event == kEventBeforeRowInsert && object == LinesOf(order)) Type(u"LINE", u"ITEM", u"new");
    return event == kEventAfterCardInsert ? uint64_t{kProgrammerRefused} : 0;
  };
  Type(u"ORD", u"NO", u"5");
  CardInstInsertCardToDbF(order, false);
  DbConnRollbackF(connection_);
  on_event_ = nullptr;
  Type(u"ORD", u"NO", u"1");
  ASSERT_EQ(Save(order), kSuccess);
  EXPECT_THAT(Rows("SELECT ITEM FROM LINES WHERE ORDNO=1"), ElementsAre("new", "new"));
}

TEST_ON_BOTH(MovedRows, ARecordBelowAMasterGetsTheRowThatItLacks) {
  ASSERT_EQ(Run(u"DELETE FROM BILLS WHERE ORDNO=1") | DbConnCommitF(connection_), kSuccess);
  _CardInstS* order = ReadOrder(u"1");
  _GrpInstS* bill = Child(CardInstGetRootGInstH(order), bill_);
  for (const char16_t* amount : {u"15", u"16"}) {
    ASSERT_EQ(GinstSelGInstF(bill), kSuccess);
    Type(u"BILL", u"AMOUNT", amount);
    ASSERT_EQ(Save(order), kSuccess);
  }
  EXPECT_THAT(Rows("SELECT AMOUNT FROM BILLS ORDER BY ORDNO"), ElementsAre("16", "20"));
}

TEST_ON_BOTH(MovedRows, ARecordBelowAMasterGetsNoRowFromWhatIsOnlyProposedThere) {
  ASSERT_EQ(Run(u"DELETE FROM BILLS WHERE ORDNO=1") | DbConnCommitF(connection_), kSuccess);
  _FldS* amount = Field(u"BILL", u"AMOUNT");
  for (const char16_t* proposal : {u"", u"5"}) {
    ASSERT_EQ(ReplaceText(*amount, kDefaultText, proposal), kSuccess);
    FldSetDispFlagF(amount, kJustifyRight);
    _CardInstS* order = ReadOrder(u"1");
    _GrpInstS *record = CardInstGetRootGInstH(order), *bill = Child(record, bill_);
    ASSERT_EQ(GinstSelGInstF(record), kSuccess);
    Type(u"ORD", u"NAME", u"Eve");
    _FldS* refused;
    ResultCode code;
    ASSERT_EQ(GinstValidActiveLineF(bill, true, true, &refused, &code), kSuccess);
    ASSERT_EQ(Save(order), kSuccess);
    EXPECT_FALSE(CardInstIsModifiedB(order));
    EXPECT_THAT(Rows("SELECT AMOUNT FROM BILLS ORDER BY ORDNO"), ElementsAre("20"));
  }

  // A new master has all its records, whatever the one before lacked.
  _CardInstS* order = ReadOrder(u"1");
  ASSERT_EQ(CardInstEmptyCardF(order, false), kSuccess);
  ASSERT_EQ(GinstSelGInstF(CardInstGetRootGInstH(order)), kSuccess);
  Type(u"ORD", u"NO", u"3");
  ASSERT_EQ(CardInstInsertCardToDbF(order, false), kSuccess);
  EXPECT_THAT(Rows("SELECT ORDNO FROM BILLS ORDER BY ORDNO"), ElementsAre("2", "3"));
}

TEST_ON_BOTH(MovedRows, ARecordThatNobodyHasBegunHoldsItsMasterUpInNothing) {
  ASSERT_EQ(Run(u"DELETE FROM BILLS WHERE ORDNO=1") | DbConnCommitF(connection_), kSuccess);
  FldSetFldAttrF(Field(u"BILL", u"AMOUNT"), kAttrRequired);
  for (const char* master : {"new", "old"}) {
    SCOPED_TRACE(master);
    const bool is_new = *master == 'n';
    _CardInstS* order = is_new ? CardInstCreateH(card_) : ReadOrder(u"1");
    _GrpInstS *record = CardInstGetRootGInstH(order), *bill = Child(record, bill_);
    const auto validate_and_save = [&] {
      _FldS* refused = nullptr;
      ResultCode code = kSuccess;
      EXPECT_EQ(GinstValidActiveLineF(bill, true, true, &refused, &code), kSuccess);
      return code ? code : is_new ? CardInstInsertCardToDbF(order, false) : Save(order);
    };
    ASSERT_EQ(GinstExSelGInstF(record, true, false), kSuccess);
    if (is_new) Type(u"ORD", u"NO", u"3");
    Type(u"ORD", u"NAME", u"Eve");
    ASSERT_EQ(validate_and_save(), kSuccess);
    EXPECT_FALSE(CardInstIsModifiedB(order));
    EXPECT_THAT(Rows("SELECT AMOUNT FROM BILLS"), ElementsAre("20"));
    ASSERT_EQ(GinstExSelGInstF(record, true, false), kSuccess);
    Type(u"BILL", u"AMOUNT", u"5");
    ASSERT_EQ(Save(order), kSuccess);
    EXPECT_THAT(Rows("SELECT AMOUNT FROM BILLS WHERE ORDNO<>2"), ElementsAre("5"));
    ASSERT_EQ(Run(u"DELETE FROM BILLS WHERE ORDNO<>2") | DbConnCommitF(connection_), kSuccess);
  }
}

TEST_ON_BOTH(MovedRows, ARecordThatHoldsSomethingGetsItsRowThoughAnAnswerIsMissing) {
  ASSERT_EQ(Run(u"ALTER TABLE BILLS ADD NOTE VARCHAR(9)") | DbConnCommitF(connection_), kSuccess);
  AddField({.group = u"BILL", .name = u"NOTE", .position = 14, .table = u"BILLS"});
  FldSetFldAttrF(Field(u"BILL", u"AMOUNT"), kAttrRequired);
  ASSERT_EQ(CardDefBuildSqlCmdF(card_, false), kSuccess);
  _CardInstS* order = CardInstCreateH(card_);
  ASSERT_EQ(GinstExSelGInstF(CardInstGetRootGInstH(order), true, false), kSuccess);
  Type(u"ORD", u"NO", u"3");
  ASSERT_EQ(FldChgValF(nullptr, Field(u"BILL", u"NOTE"), u"host", false), kSuccess);
  ASSERT_EQ(CardInstInsertCardToDbF(order, false), kSuccess);
  EXPECT_THAT(Rows("SELECT NOTE FROM BILLS WHERE ORDNO=3"), ElementsAre("host"));
}

// A handler that only signs each new row makes no record, though.
TEST_ON_BOTH(MovedRows, AHandlerMayAnswerForARecordThatNobodyHasBegun) {
  ASSERT_EQ(Run(u"ALTER TABLE BILLS ADD NOTE VARCHAR(9)") | DbConnCommitF(connection_), kSuccess);
  AddField({.group = u"BILL", .name = u"NOTE", .position = 14, .table = u"BILLS"});
  FldSetFldAttrF(Field(u"BILL", u"AMOUNT"), kAttrRequired);
  ASSERT_EQ(CardDefBuildSqlCmdF(card_, false), kSuccess);
  for (const char16_t* field : {u"AMOUNT", u"NOTE"}) {
    const bool answers = *field == u'A';
    _CardInstS* order = CardInstCreateH(card_);
    ASSERT_EQ(GinstExSelGInstF(CardInstGetRootGInstH(order), true, false), kSuccess);
    Type(u"ORD", u"NO", answers ? u"3" : u"4");
    std::vector<uint32_t> events;
    on_event_ = [&](uint32_t event, void* object, void*) {
      if (object != Child(CardInstGetRootGInstH(order), bill_)) return 0;
      if (event == kEventBeforeRowInsert) Type(u"BILL", field, u"77");
      if (event == kEventBeforeRowInsert || event == kEventAfterRowInsert) events.push_back(event);
      return 0;
    };
    ASSERT_EQ(CardInstInsertCardToDbF(order, false), kSuccess);
    EXPECT_EQ(events.size(), answers ? 2u : 1u);
  }
  EXPECT_THAT(Rows("SELECT ORDNO,AMOUNT FROM BILLS WHERE ORDNO>2"), ElementsAre("3|77"));
  EXPECT_THAT(Rows("SELECT ORDNO FROM ORDERS WHERE ORDNO>2"), ElementsAre("3", "4"));
}

TEST_ON_BOTH(MovedRows, ARecordThatWasLeftOutStillLacksItsRowBehindARefusedCopy) {
  FldSetFldAttrF(Field(u"BILL", u"AMOUNT"), kAttrRequired);
  _CardInstS* order = CardInstCreateH(card_);
  ASSERT_EQ(GinstExSelGInstF(CardInstGetRootGInstH(order), true, false), kSuccess);
  Type(u"ORD", u"NO", u"3");
  ASSERT_EQ(CardInstInsertCardToDbF(order, false), kSuccess);
  ASSERT_EQ(DbConnCommitF(connection_), kSuccess);
  EXPECT_EQ(CardInstInsertCardToDbF(order, false), kAlreadyExists);
  ASSERT_EQ(DbConnRollbackF(connection_), kSuccess);
  Type(u"BILL", u"AMOUNT", u"5");
  ASSERT_EQ(Save(order), kSuccess);
  EXPECT_THAT(Rows("SELECT AMOUNT FROM BILLS WHERE ORDNO=3"), ElementsAre("5"));
}

}  // namespace
