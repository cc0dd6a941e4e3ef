#include <set>

#include "rowsets/cards/card.h"
#include "siblings/scripts.h"
#include "tests/rowsets/with_trees.h"
#include "tests/support/database_witness.h"
#include "tests/support/live_data_sets.h"
#include "zqkrnl/atom.h"
#include "zqkrnl/fldsql.h"
#include "zqkrnl/ginstfile.h"
#include "zqkrnl/kxerror.h"
#include "zqkrnl/mem.h"
#include "zqkrnl/spt.h"

namespace {

using testing::ElementsAre;
using testing::StartsWith;

class WritingLines : public WithTrees {
 protected:
  void SetUp() override {
    StartOrders();
    siblings::DbTest().logs_calls = true;
  }
  // Returns the rows of all tables.
  std::string Tables() {
    std::string all;
    for (const char* table : {"ORDERS", "BILLS", "LINES", "SHIPMENTS", "NOTES"}) {
      for (const std::string& row : Rows(("SELECT * FROM " + std::string(table) + " ORDER BY 1,2").c_str()))
        all += row + " ";
      all += "/ ";
    }
    return all;
  }
  static ResultCode Save(_CardInstS* card, bool show = false) { return CardInstUpdateCardToDbF(card, show); }
};

TEST_ON_BOTH(WritingLines, ChangesOnEveryLevelReachTheirRowsAndNoOthers) {
  _CardInstS *order = ReadOrder(u"1"), *other = ReadOrder(u"2");
  EditEverywhere(order);
  Append(GinstGetChildGInstH(LinesOf(order), CardGrpGetIdU(note_), 2, true, false), u"3", u"third");
  Edit(LinesOf(other), 1, u"unsaved");
  ASSERT_EQ(Save(order), kSuccess);
  EXPECT_EQ(
      Tables(),
      "1|Eve 2|Tom / 1|11 2|20 / 1|1|quill 1|2|ink 1|3|nib 2|1|cup / 1|1|1|5 1|2|1|66 1|3|1|9 2|1|1|8 / "
      "1|1|1|blue 1|2|1|black 1|2|2|urgent 1|2|3|third 2|1|1|fragile / ");
  EXPECT_FALSE(CardInstIsModifiedB(order));
  EXPECT_EQ(GinstGetCurLineU(LinesOf(order)), 1u);
  EXPECT_EQ(Describe(other), "Tom (20) (*unsaved (8) (?))");
  TakeWrites();
  ASSERT_EQ(Save(order), kSuccess);
  EXPECT_THAT(TakeWrites(), ElementsAre());
}

TEST_F(WritingLines, PassesRunInOrderBetweenTheirEventsAndLeaveTheEmptyLineOut) {
  _GrpInstS* lines = LinesOf(ReadOrder(u"1"));
  Append(lines, u"3", u"nib");
  Edit(lines, 2, u"oil");
  Delete(lines, 1);
  ASSERT_EQ(GinstAppendEmptyLineF(lines, kLineInserted), kSuccess);
  std::vector<uint32_t> events;
  on_event_ = [&](uint32_t event, void*, void*) {
    if ((event >= 1130 && event <= 1137) || (event >= 1158 && event <= 1161)) events.push_back(event);
    return 0;
  };
  ResultCode status = 1;
  ASSERT_EQ(GinstUpdateCardF(lines, &status, false), kSuccess);
  EXPECT_EQ(status, kSuccess);
  EXPECT_THAT(TakeWrites(), ElementsAre(StartsWith("UPDATE LINES"), StartsWith("DELETE FROM SHIPMENTS"),
                                        StartsWith("DELETE FROM NOTES"), StartsWith("DELETE FROM LINES"),
                                        StartsWith("INSERT INTO LINES")));
  EXPECT_THAT(events, ElementsAre(1137, 1160, 1161, 1158, 1159, 1136, 1132, 1133));
  EXPECT_EQ(Describe(lines), "*oil (6 | 7) (?) | +nib () () | + () () -1");
  EXPECT_EQ(GinstGetCurLineU(lines), 3u);
}

TEST_F(WritingLines, AnEmptyLineThatAHandlerAddsWaitsForTheUser) {
  size_t number = 2;
  for (const uint32_t moment : {kEventBeforeRowUpdate, kEventBeforeRowInsert, kEventAfterRowInsert}) {
    for (const auto save : {CardInstUpdateCardToDbF, CardInstInsertCardToDbF}) {
      SCOPED_TRACE(testing::Message() << "at " << moment);
      _CardInstS* order = ReadOrder(u"2");
      _GrpInstS* lines = LinesOf(order);
      Edit(lines, 1, u"mug");
      Append(lines, Number(++number).c_str(), u"jug");
      if (save == CardInstInsertCardToDbF) Type(u"ORD", u"NO", Number(number).c_str());
      on_event_ = [&](uint32_t event, void* object, void*) {
        if (event == moment && object == lines) GinstAppendEmptyLineF(lines, kLineInserted);
        return 0;
      };
      EXPECT_EQ(save(order, false), kSuccess);
      on_event_ = nullptr;
      const std::string added = "SELECT ITEM FROM LINES WHERE POS IS NULL OR POS=" + std::to_string(number);
      EXPECT_THAT(Rows(added.c_str()), ElementsAre("jug"));
    }
  }
}

TEST_ON_BOTH(WritingLines, AChangedKeyTakesAllDetailsAlong) {
  for (uint32_t optimization : {kDeleteByStatement, kDeleteLineByLine}) {
    CardDefSetDeleteOptimizationF(card_, optimization);
    _CardInstS* order = ReadOrder(u"1");
    const std::string key = std::to_string(7 + optimization);
    Select(LinesOf(order), 2);
    Type(u"LINE", u"POS", platform::Utf16(key).c_str());
    ASSERT_EQ(Save(order), kSuccess);
    EXPECT_THAT(Rows("SELECT POS FROM LINES WHERE ORDNO=1 UNION ALL SELECT POS FROM SHIPMENTS WHERE ORDNO=1 "
                     "UNION ALL SELECT POS FROM NOTES WHERE ORDNO=1 ORDER BY 1"),
                ElementsAre("1", "1", "1", key, key, key, key, key));
    CardInstDelCardInstF(order);
  }
}

TEST_ON_BOTH(WritingLines, ARefusedSaveIsToldOnceAndCanBeRepeated) {
  ASSERT_EQ(AtomAddAtomF(ModuleNamed(), u"$RAD", 0, u"Taken already", kAtomMessage, 0), kSuccess);
  const std::string before = Tables();
  _CardInstS* order = ReadOrder(u"1");
  Edit(LinesOf(order), 1, u"quill");
  Append(LinesOf(order), u"2", u"twin");
  EXPECT_EQ(Save(order, true), kAlreadyExists);
  EXPECT_THAT(boxes_.TakeTexts(), ElementsAre("Taken already"));
  ASSERT_EQ(PrgGetErrorListH()->CountU(), 1u);
  EXPECT_EQ(PrgGetErrorListH()->GetErrorH(0)->GetObjP(), card_);
  DbConnRollbackF(connection_);
  EXPECT_EQ(Tables(), before);

  Type(u"LINE", u"POS", u"3");
  on_event_ = [](uint32_t event, void*, void*) {
    if (event != kEventBeforeRowInsert) return kSuccess;
    PrgAddErrorH(0, 1, kLevelError, u"100%s no", u"", kObjectNone, nullptr);
    return kProgrammerRefused;
  };
  EXPECT_EQ(Save(order, true), kProgrammerRefused);
  EXPECT_THAT(boxes_.TakeTexts(), ElementsAre("100%s no"));
  DbConnRollbackF(connection_);
  on_event_ = nullptr;
  ASSERT_EQ(Save(order, true), kSuccess);
  EXPECT_THAT(Rows("SELECT ITEM FROM LINES WHERE ORDNO=1 ORDER BY POS"), ElementsAre("quill", "ink", "twin"));
}

// Somebody else may have taken the key of the new line since.
TEST_ON_BOTH(WritingLines, ANewLineThatWasRefusedBehindAllRowsIsDeletedWithoutARow) {
  for (const bool is_alone : {false, true}) {
    CardDefSetDeleteOptimizationF(card_, is_alone ? kDeleteLeavesByStatement : kDeleteByStatement);
    _CardInstS* order = ReadOrder(u"1");
    _GrpInstS* lines = LinesOf(order);
    Append(lines, is_alone ? u"8" : u"7", u"nib");
    on_event_ = [](uint32_t event, void*, void*) {
      return event == kEventAfterCardUpdate ? kProgrammerRefused : kSuccess;
    };
    ResultCode status = kSuccess;
    is_alone ? GinstUpdateCardLineF(lines, &status, false)
             : GinstUpdateCardF(CardInstGetRootGInstH(order), &status, false);
    EXPECT_EQ(status, kProgrammerRefused);
    on_event_ = nullptr;
    ASSERT_EQ(DbConnRollbackF(connection_), kSuccess);
    const char16_t* others = is_alone ? u"INSERT INTO LINES(ORDNO,POS,ITEM) VALUES(1,8,'cap')"
                                      : u"INSERT INTO LINES(ORDNO,POS,ITEM) VALUES(1,7,'cup')";
    ASSERT_EQ(Run(others) | DbConnCommitF(connection_), kSuccess);
    Delete(lines, GinstGetNbOfLineU(lines));
    ASSERT_EQ(Save(order), kSuccess);
    CardInstDelCardInstF(order);
  }
  EXPECT_THAT(Rows("SELECT ITEM FROM LINES WHERE POS>6"), ElementsAre("cup", "cap"));
}

TEST_F(WritingLines, HandlersThatWanderDoNotMisleadAStatement) {
  _CardInstS *order = ReadOrder(u"1"), *other = ReadOrder(u"2");
  EditEverywhere(order);
  on_event_ = [&](uint32_t event, void*, void*) {
    if (event != kEventBeforeRowUpdate && event != kEventBeforeRowInsert && event != kEventBeforeRowDelete)
      return 0;
    Select(LinesOf(order), 1);
    GinstExSelGInstF(CardInstGetRootGInstH(other), true, false);
    return 0;
  };
  ASSERT_EQ(Save(order), kSuccess);
  EXPECT_THAT(Tables(), StartsWith("1|Eve 2|Tom / 1|11 2|20 / 1|1|quill 1|2|ink 1|3|nib 2|1|cup / "
                                   "1|1|1|5 1|2|1|66 1|3|1|9 2|1|1|8 / "));
  Edit(Child(LinesOf(order), ship_, 1), 1, u"0");
  on_event_ = [&](uint32_t event, void* object, void*) {
    return event == kEventBeforeRowUpdate && object != CardInstGetRootGInstH(order)
               ? CardInstDelCardInstF(order)
               : 0;
  };
  EXPECT_EQ(Save(order), kBadHandle);
}

TEST_F(WritingLines, EachLineIsWrittenWhereverHandlersGoWhileItComesIntoTheFields) {
  constexpr uint32_t kMoments[] = {kEventFldValueToDb, kEventFldAnswerChanged, kEventLineSelected};
  for (const uint32_t moment : kMoments) siblings::SptEnableEventV(moment, true);
  for (const uint32_t moment : kMoments) {
    for (const uint32_t goal : {1u, 2u}) {
      SCOPED_TRACE(testing::Message() << "at " << moment << " to line " << goal);
      _CardInstS* order = ReadOrder(u"1");
      const std::u16string text = platform::Utf16(std::to_string(moment) + "-" + std::to_string(goal));
      for (const uint32_t line : {1u, 2u})
        Edit(LinesOf(order), line, (text + (line == 1 ? u"a" : u"b")).c_str());
      on_event_ = [&, is_away = false](uint32_t event, void*, void*) mutable {
        if (event != moment || std::exchange(is_away, true)) return 0;
        GinstExSelLineF(LinesOf(order), goal, 0, 0);
        is_away = false;
        return 0;
      };
      ASSERT_EQ(Save(order), kSuccess);
      on_event_ = nullptr;
      EXPECT_THAT(Rows("SELECT ITEM FROM LINES WHERE ORDNO=1 ORDER BY POS"),
                  ElementsAre(platform::Utf8(text) + "a", platform::Utf8(text) + "b"));
      EXPECT_FALSE(GinstIsGInstOrChildModifiedB(CardInstGetRootGInstH(order)));
    }
  }
}

// Both saves would insert it.
TEST_F(WritingLines, AHandlerCannotSaveWhatIsBeingInsertedButAllElseOfTheCard) {
  line_->settings.options |= kGinstKeepsDeletedLines;  // so that each can be saved alone
  std::vector<std::string> items = {"pen", "ink"};
  for (const uint32_t moment :
       {kEventBeforeRowUpdate, kEventAfterRowUpdate, kEventBeforeRowInsert, kEventAfterRowInsert}) {
    for (const bool is_of_detail : {false, true}) {
      SCOPED_TRACE(testing::Message() << "at " << moment << (is_of_detail ? " of a detail" : ""));
      _CardInstS* order = ReadOrder(u"1");
      _GrpInstS *root = CardInstGetRootGInstH(order), *lines = LinesOf(order);
      Edit(Child(lines, ship_, 1), 1, Number(items.size()).c_str());
      Edit(lines, 1, Number(items.size()).c_str());
      items[0] = std::to_string(items.size());
      Append(lines, Number(items.size() + 1).c_str(), u"nib");
      Append(Child(lines, ship_), u"1", u"9");
      items.push_back("nib");
      const bool is_inserted =
          moment == kEventBeforeRowInsert || (moment == kEventAfterRowInsert && is_of_detail);
      bool is_done = false;
      on_event_ = [&](uint32_t event, void* object, void*) {
        if (event != moment || (object == Child(lines, ship_)) != is_of_detail || is_done) return 0;
        is_done = true;
        const ResultCode expected = is_inserted ? kInUse : kSuccess;
        EXPECT_EQ(GinstUpdateCardLineF(lines, nullptr, false), expected);
        for (_GrpInstS* each : {Child(lines, ship_), lines, root})
          EXPECT_EQ(GinstUpdateCardF(each, nullptr, false), expected);
        Select(lines, 1);
        EXPECT_EQ(GinstUpdateCardLineF(lines, nullptr, false), kSuccess);
        EXPECT_EQ(GinstUpdateCardF(Child(root, bill_), nullptr, false), kSuccess);
        return 0;
      };
      EXPECT_EQ(Save(order), kSuccess);
      on_event_ = nullptr;
      EXPECT_TRUE(is_done);
      EXPECT_EQ(Save(order), kSuccess);
      EXPECT_EQ(Rows("SELECT ITEM FROM LINES WHERE ORDNO=1 ORDER BY POS"), items);
    }
  }
}

TEST_F(WritingLines, AHandlerCanSaveANewRecordOnceMoreWhenAllOfItIsInserted) {
  _CardInstS* order = ReadOrder(u"1");
  _GrpInstS* root = CardInstGetRootGInstH(order);
  ASSERT_EQ(GinstSelGInstF(root), kSuccess);
  Type(u"ORD", u"NO", u"7");
  uint32_t events = 0;
  on_event_ = [&](uint32_t event, void* object, void*) {
    if (event != kEventAfterRowInsert || object != root) return 0;
    ++events;
    Type(u"ORD", u"NAME", u"sum");
    EXPECT_EQ(Save(order), kSuccess);
    return 0;
  };
  EXPECT_EQ(CardInstInsertCardToDbF(order, false), kSuccess);
  EXPECT_EQ(events, 1u);
  EXPECT_THAT(Rows("SELECT NAME,ITEM FROM ORDERS JOIN LINES USING(ORDNO) WHERE ORDNO=7 ORDER BY POS"),
              ElementsAre("sum|pen", "sum|ink"));
}

// A script that adds up may save its sums for each line: the bill is there before the lines, and so are those
// before this one.
TEST_ON_BOTH(WritingLines, AHandlerCanSaveWhatIsStoredOfANewRecord) {
  _CardInstS* order = ReadOrder(u"1");
  _GrpInstS *root = CardInstGetRootGInstH(order), *lines = LinesOf(order);
  ASSERT_EQ(GinstSelGInstF(root), kSuccess);
  Type(u"ORD", u"NO", u"7");
  uint32_t events = 0;
  on_event_ = [&](uint32_t event, void* object, void*) {
    if (object != lines || (event != kEventBeforeRowInsert && event != kEventAfterRowInsert)) return 0;
    const std::u16string number = Number(++events);
    Type(u"BILL", u"AMOUNT", number.c_str());
    EXPECT_EQ(GinstUpdateCardF(Child(root, bill_), nullptr, false), kSuccess);
    EXPECT_EQ(GinstInsertCardF(Child(root, bill_), nullptr, false), kInUse) << "it would be there twice";
    for (_GrpInstS* each : {root, lines}) EXPECT_EQ(GinstUpdateCardF(each, nullptr, false), kInUse);
    const uint32_t last_stored = events / 2;
    for (uint32_t line = 1; line <= 2; ++line) {
      _GrpInstS* shipments = Child(lines, ship_, line);
      if (line <= last_stored) Append(shipments, (u"1" + number).c_str(), u"new");
      const bool is_next = line == last_stored + 1 && event == kEventBeforeRowInsert;
      EXPECT_EQ(GinstUpdateCardF(shipments, nullptr, false), is_next ? kInUse : kSuccess);
    }
    return 0;
  };
  EXPECT_EQ(CardInstInsertCardToDbF(order, false), kSuccess);
  EXPECT_THAT(Rows("SELECT AMOUNT FROM BILLS WHERE ORDNO=7"), ElementsAre("4"));
  EXPECT_THAT(Rows("SELECT POS,SEQ,QTY FROM SHIPMENTS WHERE ORDNO=7 ORDER BY 1,2"),
              ElementsAre("1|1|5", "1|12|new", "1|13|new", "1|14|new", "2|1|6", "2|2|7", "2|14|new"));
}

// Line 3 is deleted. Of the other lines one is stored, one has got another key, and its row moves later in
// the save, and one is new.
TEST_ON_BOTH(WritingLines, AHandlerCanSaveWhatLiesBelowOtherLinesWhileOneIsDeleted) {
  _GrpInstS* lines = LinesOf(ReadOrder(u"1"));
  Append(lines, u"3", u"nib");
  ASSERT_EQ(Save(lines->card_instance), kSuccess);
  Append(lines, u"4", u"cap");
  Append(Child(lines, ship_), u"1", u"8");
  Select(lines, 2);
  Type(u"LINE", u"POS", u"9");
  Delete(lines, 3);
  uint32_t events = 0;
  on_event_ = [&](uint32_t event, void* object, void*) {
    if (event != kEventBeforeRowDelete || object != lines || ++events != 2) return 0;
    EXPECT_EQ(GinstUpdateCardF(lines, nullptr, false), kInUse);
    for (const uint32_t line : {1, 2, 3}) {
      Select(lines, line);
      Append(Child(lines, ship_), u"5", u"50");
      Delete(Child(lines, ship_), 1);
      EXPECT_EQ(GinstUpdateCardF(Child(lines, ship_), nullptr, false), kSuccess);
    }
    return 0;
  };
  EXPECT_EQ(GinstUpdateCardF(lines, nullptr, false), kSuccess);
  EXPECT_EQ(events, 2u);
  EXPECT_THAT(Rows("SELECT POS,SEQ,QTY FROM SHIPMENTS WHERE ORDNO=1 ORDER BY 1,2"),
              ElementsAre("1|5|50", "4|5|50", "9|2|7", "9|5|50"));
}

// Without keys the table would take the same row twice.
TEST_ON_BOTH(WritingLines, DetailsThatAHandlerSavesBeforeTheirNewLineAreStoredOnce) {
  ASSERT_EQ(Run(u"DROP TABLE SHIPMENTS") |
                Run(u"CREATE TABLE SHIPMENTS(ORDNO INTEGER, POS INTEGER, SEQ INTEGER, QTY VARCHAR(10))"),
            kSuccess);
  uint32_t position = 2;
  for (const uint32_t moment : {kEventBeforeCardUpdate, kEventBeforeRowUpdate, kEventAfterRowUpdate}) {
    SCOPED_TRACE(moment);
    _CardInstS* order = ReadOrder(u"1");
    _GrpInstS *root = CardInstGetRootGInstH(order), *lines = LinesOf(order);
    Append(lines, Number(++position).c_str(), u"nib");
    Append(Child(lines, ship_), u"1", u"9");
    ASSERT_EQ(GinstExSelGInstF(root, true, false), kSuccess);
    Type(u"ORD", u"NAME", Number(position).c_str());
    bool is_done = false;
    on_event_ = [&](uint32_t event, void*, void*) {
      if (event != moment || std::exchange(is_done, true)) return 0;
      EXPECT_EQ(GinstUpdateCardF(Child(lines, ship_, position), nullptr, false), kSuccess);
      return 0;
    };
    EXPECT_EQ(Save(order), kSuccess);
    on_event_ = nullptr;
    EXPECT_FALSE(CardInstIsModifiedB(order)) << Describe(order);
    EXPECT_THAT(Rows("SELECT POS,SEQ,QTY FROM SHIPMENTS ORDER BY POS DESC"),
                testing::Contains(std::to_string(position) + "|1|9").Times(1));
    CardInstDelCardInstF(order);
  }
}

// A handler goes to another order. Before the next details are written, their own order comes back into the
// fields, and another handler deletes the card meanwhile.
TEST_F(WritingLines, AHandlerCanDeleteTheCardWhenItsMastersAreBroughtBack) {
  _CardDefS* orders = AddCard(u"Orders");
  _CardGrpS* order = AddCardGroup(orders, nullptr, {u"ORD"});
  _CardGrpS* line = AddCardGroup(orders, order, {u"LINE"});
  _CardGrpS* ship = AddCardGroup(orders, line, {u"SHIP"});
  ASSERT_EQ(CardDefBuildSqlCmdF(orders, false), kSuccess);
  siblings::SptEnableEventV(kEventGrpBeforeValueToDb, true);
  for (int moment = 0; moment < 2; ++moment) {
    SCOPED_TRACE(moment);
    _CardInstS* card = CardInstCreateH(orders);
    ASSERT_EQ(CardInstReadCardFromDbF(card, false, false), kSuccess);
    _GrpInstS *root = CardInstGetRootGInstH(card), *lines = Child(root, line, 1);
    for (const uint32_t each : {2, 1}) {
      Select(root, 1);
      Select(lines, each);
      Edit(Child(lines, ship), 1, u"60");
    }
    int conversions = -1;
    on_event_ = [&](uint32_t event, void*, void*) {
      if (event == kEventAfterRowUpdate && conversions < 0) {
        Select(root, 2);
        Type(u"ORD", u"NAME", u"Eve");
        conversions = 0;
      } else if (event == kEventGrpBeforeValueToDb && conversions >= 0 && conversions++ == moment) {
        CardInstDelCardInstF(card);
      }
      return 0;
    };
    EXPECT_EQ(CardInstUpdateCardToDbF(card, false), kBadHandle);
    on_event_ = nullptr;
    EXPECT_EQ(conversions, moment + 1);
    DbConnRollbackF(connection_);
  }
}

TEST_F(WritingLines, DetailsAreWrittenBelowTheirMasterWhenAHandlerGoesToAnother) {
  siblings::SptEnableEventV(kEventFldValueToDb, true);
  // The handler acts at the first conversion, then at the second, and so on.
  for (int moment = 0, conversions = 1; moment < conversions; ++moment) {
    SCOPED_TRACE(moment);
    _CardInstS* order = ReadOrder(u"1");
    const std::u16string text = platform::Utf16(std::to_string(100 + moment));
    Edit(Child(LinesOf(order), ship_, 2), 1, text.c_str());
    conversions = 0;
    on_event_ = [&](uint32_t event, void*, void*) {
      if (event == kEventFldValueToDb && conversions++ == moment)
        GinstExSelLineF(LinesOf(order), 1, kSelectChildren, 0);
      return 0;
    };
    ASSERT_EQ(Save(order), kSuccess);
    on_event_ = nullptr;
    EXPECT_THAT(Rows("SELECT POS||'|'||SEQ||'|'||QTY FROM SHIPMENTS WHERE ORDNO=1 ORDER BY POS,SEQ"),
                ElementsAre("1|1|5", "2|1|" + platform::Utf8(text), "2|2|7"));
  }

  const std::string before = Tables();
  _CardInstS* order = ReadOrder(u"1");
  Edit(Child(LinesOf(order), ship_, 2), 1, u"60");
  on_event_ = [&, is_away = false](uint32_t event, void*, void*) mutable {
    if (event != kEventFldValueToDb || std::exchange(is_away, true)) return 0;
    GinstExSelLineF(LinesOf(order), 1, kSelectChildren, 0);
    is_away = false;
    return 0;
  };
  EXPECT_EQ(Save(order), kInUse) << "each time";
  on_event_ = nullptr;
  DbConnRollbackF(connection_);
  EXPECT_EQ(Tables(), before);
}

TEST_F(WritingLines, DetailsThatAreReadOnTheWayBackFromAHandlerAreThoseOfTheirLine) {
  _CardInstS* order = ReadOrder(u"1");
  _GrpInstS* lines = LinesOf(order);
  Edit(Child(lines, ship_, 1), 1, u"50");
  Append(Child(lines, ship_), u"2", u"9");
  on_event_ = [&](uint32_t event, void* object, void*) {
    if (event != kEventAfterRowUpdate || object == lines) return 0;
    Select(lines, 2);
    Type(u"LINE", u"POS", u"9");  // so its notes have to be read
    return 0;
  };
  ASSERT_EQ(Save(order), kSuccess);
  on_event_ = nullptr;
  EXPECT_EQ(Describe(lines), "pen (50 | 9) (?) | ink (6 | 7) (black | urgent)");
}

TEST_ON_BOTH(WritingLines, ANewCardsDetailsGetTheNumberThatTheDatabaseGave) {
  FldSetAutoIncrementF(Field(u"ORD", u"NO"), true);
  ASSERT_EQ(CardDefBuildSqlCmdF(card_, false), kSuccess);
  _CardInstS* order = ReadOrder(u"2");
  ASSERT_EQ(CardInstInsertCardToDbF(order, false), kSuccess);
  EXPECT_EQ(Value(u"ORD", u"NO"), "3");
  EXPECT_EQ(Describe(ReadOrder(u"3")), "Tom (20) (cup (8) (?))");
  EXPECT_THAT(Rows("SELECT ORDNO FROM NOTES WHERE TEXT='fragile'"), ElementsAre("2", "3"));
}

TEST_ON_BOTH(WritingLines, ARowOfNothingButItsNumberIsInserted) {
  FldSetAutoIncrementF(Field(u"ORD", u"NO"), true);
  SetAttributes(*Field(u"ORD", u"NAME"), kAttrNotInMainTable);
  ASSERT_EQ(CardDefBuildSqlCmdF(card_, false), kSuccess);
  ASSERT_EQ(CardInstInsertCardToDbF(ReadOrder(u"2"), false), kSuccess);
  EXPECT_EQ(Value(u"ORD", u"NO"), "3");
  EXPECT_THAT(Rows("SELECT ORDNO FROM LINES WHERE ITEM='cup' ORDER BY 1"), ElementsAre("2", "3"));
}

TEST_F(WritingLines, DetailsOfARecordThatATriggerIgnoresGoToNoOther) {
  FldSetAutoIncrementF(Field(u"ORD", u"NO"), true);
  ASSERT_EQ(CardDefBuildSqlCmdF(card_, false), kSuccess);
  for (const char16_t* earlier : {u"CREATE TRIGGER NO_TOM BEFORE INSERT ON ORDERS WHEN NEW.NAME='Tom' BEGIN "
                                  u"SELECT RAISE(IGNORE); END",
                                  u"INSERT INTO ORDERS(NAME) VALUES('Zoe')"}) {
    ASSERT_EQ(Run(earlier) | DbConnCommitF(connection_), kSuccess);
    EXPECT_EQ(CardInstInsertCardToDbF(ReadOrder(u"2"), false), kBadRecord);
    EXPECT_THAT(Rows("SELECT ORDNO FROM LINES WHERE ITEM='cup'"), ElementsAre("2"));
    DbConnRollbackF(connection_);
  }
}

TEST_F(WritingLines, ARowTellsItsNumberWhereItsTableHasNoCounterOnServer) {
  for (const char16_t* change :
       {u"CREATE SEQUENCE ORDER_NUMBERS START 70", u"ALTER TABLE ORDERS ALTER ORDNO DROP IDENTITY",
        u"ALTER TABLE ORDERS ALTER ORDNO SET DEFAULT nextval('ORDER_NUMBERS')",
        u"ALTER TABLE ORDERS RENAME TO ALL_ORDERS", u"CREATE VIEW ORDERS AS SELECT * FROM ALL_ORDERS"}) {
    ASSERT_EQ(Run(change), kSuccess);
  }
  ASSERT_EQ(DbConnCommitF(connection_), kSuccess);
  FldSetAutoIncrementF(Field(u"ORD", u"NO"), true);
  ASSERT_EQ(CardDefBuildSqlCmdF(card_, false), kSuccess);
  ASSERT_EQ(CardInstInsertCardToDbF(ReadOrder(u"2"), false), kSuccess);
  EXPECT_EQ(Value(u"ORD", u"NO"), "70");
  EXPECT_THAT(Rows("SELECT ORDNO FROM NOTES WHERE TEXT='fragile' ORDER BY 1"), ElementsAre("2", "70"));
}

TEST_F(WritingLines, RawDataThatNobodyHasGivenAreNullWhereTheColumnTakesIt) {
  ASSERT_EQ(
      Run(u"ALTER TABLE LINES ADD DATA BLOB") | Run(u"ALTER TABLE LINES ADD MORE BLOB NOT NULL DEFAULT 1"),
      kSuccess);
  for (const char16_t* name : {u"DATA", u"MORE"})
    AddField({.group = u"LINE",
              .name = name,
              .type = kFldRaw,
              .size = 4,
              .position = name[0] == u'D' ? 14u : 15u,
              .table = u"LINES"});
  ASSERT_EQ(CardDefBuildSqlCmdF(card_, false), kSuccess);
  _CardInstS* order = ReadOrder(u"1");
  Append(LinesOf(order), u"3", u"nib");
  ASSERT_EQ(Save(order), kSuccess);
  EXPECT_THAT(Rows("SELECT QUOTE(DATA),QUOTE(MORE) FROM LINES WHERE POS=3"), ElementsAre("NULL|X'00000000'"));
  const uint32_t zero = 0;
  ASSERT_EQ(FldChgRawValF(nullptr, Field(u"LINE", u"DATA"), reinterpret_cast<const char16_t*>(&zero), true,
                          kReasonCaller),
            kSuccess);
  ASSERT_EQ(Save(order), kSuccess);
  ASSERT_EQ(ReadByKey(order, u"1"), kSuccess);
  Type(u"ORD", u"NO", u"3");
  ASSERT_EQ(CardInstInsertCardToDbF(order, false), kSuccess);
  EXPECT_THAT(Rows("SELECT QUOTE(DATA) FROM LINES WHERE ITEM='nib'"),
              ElementsAre("X'00000000'", "X'00000000'"))
      << "somebody has given them";
}

TEST_ON_BOTH(WritingLines, ABoundNumberIsNotTakenForTheOneThatTheDatabaseGaveBefore) {
  ASSERT_EQ(Run(u"INSERT INTO ORDERS(NAME) VALUES('Zoe')"), kSuccess);
  FldSetAutoIncrementF(Field(u"ORD", u"NO"), true);
  ASSERT_EQ(CardGrpSetAutoIncrementModeF(ord_, kAutoIncrementBound), kSuccess);
  ASSERT_EQ(CardDefBuildSqlCmdF(card_, false), kSuccess);
  _CardInstS* order = ReadOrder(u"2");
  Type(u"ORD", u"NO", u"50");
  ASSERT_EQ(CardInstInsertCardToDbF(order, false), kSuccess);
  EXPECT_THAT(Rows("SELECT ORDNO FROM LINES WHERE ITEM='cup' ORDER BY 1"), ElementsAre("2", "50"));
}

// Nobody could change or delete such a row.
TEST_ON_BOTH(WritingLines, ARowWithoutAKeyIsRefused) {
  AddField({.group = u"ORD", .name = u"AREA", .attributes = kAttrKey, .position = 11, .table = u"ORDERS"});
  _CardDefS* card = AddCard(u"Alone");
  AddCardGroup(card, nullptr, {u"ORD", kVerticalInstance});
  const std::tuple<const char16_t*, const char16_t*, const char16_t*, ResultCode> kCases[] = {
      {u"ORDNO INTEGER,AREA VARCHAR(5)", u"5", u"N", kSuccess},
      {u"ORDNO INTEGER,AREA VARCHAR(5)", u"", u"N", kInvalidValue},
      {u"ORDNO INTEGER,AREA VARCHAR(5)", u"5", u"", kInvalidValue},
      {u"ORDNO INTEGER,AREA VARCHAR(5) NOT NULL", u"5", u"", kInvalidValue},
  };
  for (const auto& [columns, number, area, result] : kCases) {
    for (const char16_t* table : {u"NOTES", u"SHIPMENTS", u"LINES", u"BILLS", u"ORDERS"})
      Run((std::u16string(u"DROP TABLE ") + table).c_str());
    ASSERT_EQ(Run((std::u16string(u"CREATE TABLE ORDERS(NAME VARCHAR(10),") + columns + u")").c_str()),
              kSuccess);
    ASSERT_EQ(CardDefBuildSqlCmdF(card, false), kSuccess);
    _CardInstS* order = CardInstCreateH(card);
    Type(u"ORD", u"NO", number);
    Type(u"ORD", u"AREA", area);
    EXPECT_EQ(CardInstInsertCardToDbF(order, false), result)
        << platform::Utf8(columns) << platform::Utf8(number);
    if (!result) {
      Type(u"ORD", u"NAME", u"Eve");
      EXPECT_EQ(Save(order), kSuccess);
    }
    CardInstDelCardInstF(order);
  }
}

TEST_F(WritingLines, ARowMayGetItsKeyFromATrigger) {
  ASSERT_EQ(
      Run(u"CREATE TABLE VISITS(ORDNO INTEGER,NAME VARCHAR(10))") |
          Run(u"CREATE TRIGGER NUMBERS AFTER INSERT ON VISITS BEGIN UPDATE VISITS SET ORDNO=ROWID; END"),
      kSuccess);
  ASSERT_EQ(Run(u"DROP TABLE NOTES") | Run(u"DROP TABLE SHIPMENTS") | Run(u"DROP TABLE LINES") |
                Run(u"DROP TABLE BILLS") | Run(u"DROP TABLE ORDERS") |
                Run(u"ALTER TABLE VISITS RENAME TO ORDERS"),
            kSuccess);
  _CardDefS* card = AddCard(u"Alone");
  AddCardGroup(card, nullptr, {u"ORD", kVerticalInstance});
  ASSERT_EQ(CardDefBuildSqlCmdF(card, false), kSuccess);
  _CardInstS* order = CardInstCreateH(card);
  Type(u"ORD", u"NAME", u"Eve");
  EXPECT_EQ(CardInstInsertCardToDbF(order, false), kSuccess);
  EXPECT_THAT(Rows("SELECT * FROM ORDERS"), ElementsAre("1|Eve"));

  // It does not matter what keys older rows have.
  ASSERT_EQ(Run(u"DROP TRIGGER NUMBERS") | Run(u"UPDATE ORDERS SET ORDNO=NULL") |
                Run(u"CREATE TRIGGER NUMBERS AFTER INSERT ON ORDERS WHEN NEW.NAME='Ida' "
                    u"BEGIN UPDATE ORDERS SET ORDNO=ROWID WHERE ROWID=NEW.ROWID; END") |
                DbConnCommitF(connection_),
            kSuccess);
  EXPECT_EQ(CardInstInsertCardToDbF(order, false), kInvalidValue);
  DbConnRollbackF(connection_);
  Type(u"ORD", u"NAME", u"Ida");
  EXPECT_EQ(CardInstInsertCardToDbF(order, false), kSuccess);
  EXPECT_THAT(Rows("SELECT * FROM ORDERS"), ElementsAre("|Eve", "2|Ida"));
}

// The UPDATE that would be in the way waits for the others. Events keep their order.
TEST_ON_BOTH(WritingLines, ALineTakesAValueThatOthersGiveUpInTheSameSave) {
  ASSERT_EQ(Run(u"ALTER TABLE LINES ADD RANK INTEGER") |
                Run(u"CREATE UNIQUE INDEX RANKS ON LINES(ORDNO,RANK)") |
                Run(u"INSERT INTO LINES(ORDNO,POS,ITEM) VALUES(1,3,'nib')") |
                Run(u"UPDATE LINES SET RANK=CASE POS WHEN 1 THEN 1 WHEN 2 THEN 3 ELSE 2 END") |
                DbConnCommitF(connection_),
            kSuccess);
  AddField({.group = u"LINE", .name = u"RANK", .type = kFldNumber, .position = 11, .table = u"LINES"});
  ASSERT_EQ(CardDefBuildSqlCmdF(card_, false), kSuccess);
  const auto rank = [&](_GrpInstS* lines, uint32_t line, const char16_t* value) {
    Select(lines, line);
    Type(u"LINE", u"RANK", value);
  };
  for (const uint32_t optimization : {kDeleteByStatement, kDeleteLineByLine}) {
    CardDefSetDeleteOptimizationF(card_, optimization);
    _CardInstS* order = ReadOrder(u"1");
    _GrpInstS* lines = LinesOf(order);
    rank(lines, 2, u"2"), rank(lines, 3, u"1");
    Edit(Child(lines, ship_, 2), 1, u"66");
    Append(lines, u"4", u"cap"), Type(u"LINE", u"RANK", u"3");
    Delete(lines, 1);
    std::vector<uint32_t> events;
    on_event_ = [&](uint32_t event, void* object, void*) {
      if (object == lines && event >= 1130 && event <= 1161) events.push_back(event);
      return 0;
    };
    ASSERT_EQ(Save(order, true), kSuccess);
    on_event_ = nullptr;
    EXPECT_THAT(events, ElementsAre(1160, 1160, 1158, 1159, 1161, 1161, 1136, 1132));
    EXPECT_FALSE(CardInstIsModifiedB(order));
    EXPECT_THAT(Look(kPath, "SELECT 1 FROM LINES WHERE RANK=3 AND ITEM='cap'"), ElementsAre());
    EXPECT_THAT(Rows("SELECT RANK,ITEM FROM LINES WHERE ORDNO=1 ORDER BY 1"),
                ElementsAre("1|nib", "2|ink", "3|cap"));
    ASSERT_EQ(Run(u"DELETE FROM LINES WHERE POS=4") | Run(u"UPDATE LINES SET RANK=3 WHERE POS=2") |
                  Run(u"UPDATE LINES SET RANK=2 WHERE POS=3") |
                  Run(u"INSERT INTO LINES(ORDNO,POS,ITEM,RANK) VALUES(1,1,'pen',1)") |
                  DbConnCommitF(connection_),
              kSuccess);
  }
  ASSERT_EQ(AtomAddAtomF(ModuleNamed(), u"$RAD", 0, u"The key is taken.", kAtomMessage, 0), kSuccess);
  _CardInstS* order = ReadOrder(u"1");
  rank(LinesOf(order), 3, u"1");
  EXPECT_EQ(Save(order, true), kAlreadyExists);
  EXPECT_THAT(boxes_.TakeTexts(), ElementsAre("The key is taken: RANK."));
}

TEST_ON_BOTH(WritingLines, ALongListMovesOnByOneWithTwoUpdatesPerLine) {
  constexpr uint32_t kLines = 60;
  ASSERT_EQ(Run(u"CREATE UNIQUE INDEX ITEMS ON LINES(ORDNO,ITEM)") | Run(u"DELETE FROM NOTES") |
                Run(u"DELETE FROM SHIPMENTS"),
            kSuccess);
  for (const uint32_t factor : {1, 60, 17}) {  // as they are numbered, the other way round, mixed
    for (const int step : {1, -1}) {           // before a new line, and after a deleted one
      SCOPED_TRACE(testing::Message() << factor << " " << step);
      ASSERT_EQ(Run(u"DELETE FROM LINES"), kSuccess);
      for (uint32_t line = 1; line <= kLines; ++line) {
        const std::u16string values = Number(line) + u",'" + Number(line * factor % (kLines + 1)) + u"')";
        ASSERT_EQ(Run((u"INSERT INTO LINES VALUES(1," + values).c_str()), kSuccess);
      }
      ASSERT_EQ(DbConnCommitF(connection_), kSuccess);
      _CardInstS* order = ReadOrder(u"1");
      _GrpInstS* lines = LinesOf(order);
      uint32_t first = 0;
      for (uint32_t line = 1; line <= kLines; ++line) {
        const uint32_t place = line * factor % (kLines + 1);
        if (place == 1) first = line;
        if (place > 1 || step > 0) Edit(lines, line, Number(place + step).c_str());
      }
      step > 0 ? Append(lines, Number(kLines + 1).c_str(), u"1") : Delete(lines, first);
      TakeWrites();
      ASSERT_EQ(Save(order), kSuccess);
      EXPECT_LE(TakeWrites().size(), 2 * kLines + 1);
      EXPECT_THAT(Rows("SELECT COUNT(DISTINCT ITEM) FROM LINES"),
                  ElementsAre(std::to_string(step > 0 ? kLines + 1 : kLines - 1)));
    }
  }
}

TEST_ON_BOTH(WritingLines, ARefusalNamesTheFieldOrWhatTheDatabaseNames) {
  ASSERT_EQ(Run(u"CREATE TABLE GOODS(POS INTEGER PRIMARY KEY, ITEM VARCHAR(10) NOT NULL UNIQUE,"
                u" CONSTRAINT plausible CHECK(ITEM<>'bad'))") |
                Run(u"INSERT INTO GOODS VALUES(3,'pen')") | DbConnCommitF(connection_),
            kSuccess);
  ASSERT_EQ(CardGrpSetSqlCmdF(line_, kSqlCmdInsert, nullptr,
                              u"INSERT INTO GOODS VALUES(:POS,NULLIF(:ITEM,'none'))", nullptr, nullptr),
            kSuccess);
  ASSERT_EQ(FldChgPromptF(Field(u"LINE", u"ITEM"), u"Article"), kSuccess);
  ASSERT_EQ(AtomAddAtomF(ModuleNamed(), u"$RAD", 0, u"The key is taken.", kAtomMessage, 0), kSuccess);
  ASSERT_EQ(AtomAddAtomF(ModuleNamed(), u"$IAN", 0, u"Not valid.", kAtomMessage, 0), kSuccess);
  const std::tuple<const char16_t*, const char16_t*, const char*> kCases[] = {
      {u"3", u"nib", "The key is taken."},
      {u"4", u"pen", "The key is taken: Article."},
      {u"4", u"none", "Not valid: Article."},
      {u"4", u"bad", "Not valid: plausible."}};
  for (const auto& [position, item, told] : kCases) {
    _CardInstS* order = ReadOrder(u"1");
    Append(LinesOf(order), position, item);
    Save(order, true);
    EXPECT_THAT(boxes_.TakeTexts(), ElementsAre(told));
    EXPECT_EQ(platform::Utf8(PrgGetErrorListH()->GetErrorH(0)->GetMsgPsz()), told);
    PrgClearErrorListV();
    DbConnRollbackF(connection_);
    CardInstDelCardInstF(order);
  }
  // An application may show the refusal itself.
  on_event_ = [](uint32_t event, void*, void*) -> uint64_t {
    return event == kEventErrorMessage ? uint64_t{kProgrammerRefused} : 0;
  };
  _CardInstS* order = ReadOrder(u"1");
  Append(LinesOf(order), u"4", u"pen");
  Save(order, true);
  on_event_ = nullptr;
  EXPECT_TRUE(boxes_.TakeTexts().empty());
  DbConnRollbackF(connection_);
}

TEST_ON_BOTH(WritingLines, ARefusedLineLeavesThoseBeforeItPending) {
  ASSERT_EQ(Run(u"CREATE TABLE PLACES(POS INTEGER PRIMARY KEY)") | Run(u"INSERT INTO PLACES VALUES(3),(4)") |
                Run(u"CREATE TABLE STRICT_LINES(ORDNO INTEGER, POS INTEGER UNIQUE REFERENCES PLACES,"
                    u" ITEM VARCHAR(10) CHECK(ITEM<>'bad'))") |
                DbConnCommitF(connection_),
            kSuccess);
  ASSERT_EQ(CardGrpSetSqlCmdF(line_, kSqlCmdInsert, nullptr, u"INSERT INTO STRICT_LINES VALUES(1,:POS,:ITEM)",
                              nullptr, nullptr),
            kSuccess);
  const std::tuple<const char16_t*, const char16_t*, ResultCode> kCases[] = {
      {u"3", u"twin", kAlreadyExists},
      {u"9", u"stray", kReferentialIntegrity},
      {u"4", u"bad", kInvalidValue}};
  for (const auto& [position, item, result] : kCases) {
    _CardInstS* order = ReadOrder(u"1");
    Append(LinesOf(order), u"3", u"nib");
    Append(LinesOf(order), position, item);
    EXPECT_EQ(Save(order), result);
    EXPECT_THAT(Rows("SELECT ITEM FROM STRICT_LINES"), ElementsAre("nib"));
    ASSERT_EQ(Run(u"DELETE FROM STRICT_LINES"), kSuccess);
  }
}

TEST_F(WritingLines, AnInvalidValueIsNamedWithItsGroup) {
  UseLanguage(2);
  AtomAddAtomF(ModuleNamed(), u"$IAN", 0, u"Not valid.", kAtomMessage, 2);
  AtomAddAtomF(ModuleNamed(), u"$ANSRE", 0, u"Answer it", kAtomMessage, 2);
  ASSERT_EQ(Run(u"CREATE TABLE STRICT_NOTES(TEXT VARCHAR(10) NOT NULL CHECK(TEXT<>''))"), kSuccess);
  ASSERT_EQ(CardGrpSetSqlCmdF(note_, kSqlCmdInsert, nullptr, u"INSERT INTO STRICT_NOTES VALUES(:TEXT)",
                              nullptr, nullptr),
            kSuccess);
  FldSetFldAttrF(Field(u"NOTE", u"TEXT"), kAttrRequired);
  _CardInstS* order = ReadOrder(u"1");
  Append(GinstGetChildGInstH(LinesOf(order), CardGrpGetIdU(note_), 2, true, false), u"3", u"");
  Save(order, true);
  EXPECT_THAT(boxes_.TakeTexts(), ElementsAre("Not valid.\r\rTEXT (NOTE): Answer it"));
}

// The user cannot fill in a number that the database gives, or what no form shows.
TEST_F(WritingLines, ARefusalBlamesNothingThatTheUserCannotFill) {
  ASSERT_EQ(AtomAddAtomF(ModuleNamed(), u"$IAN", 0, u"Not valid.", kAtomMessage, 0), kSuccess);
  ASSERT_EQ(AtomAddAtomF(ModuleNamed(), u"$ANSRE", 0, u"Answer it", kAtomMessage, 0), kSuccess);
  ASSERT_EQ(Run(u"CREATE TABLE GOODS(NO INTEGER PRIMARY KEY, OWNER VARCHAR(10), ITEM VARCHAR(10),"
                u" CONSTRAINT plausible CHECK(COALESCE(ITEM,'') NOT IN('bad','')))"),
            kSuccess);
  for (const auto& [name, type, attributes] : {std::tuple(u"NO", kFldNumber, kAttrKey | kAttrAutoIncrement),
                                               {u"OWNER", kFldAlphanumeric, kAttrHidden | kAttrRequired},
                                               {u"ITEM", kFldAlphanumeric, kAttrRequired | 0}})
    AddField({.group = u"GOODS", .name = name, .type = type, .attributes = attributes, .table = u"GOODS"});
  _CardDefS* card = AddCard(u"Goods");
  AddCardGroup(card, nullptr, {u"GOODS", kVerticalInstance});
  ASSERT_EQ(CardDefBuildSqlCmdF(card, false), kSuccess);
  _CardInstS* goods = CardInstCreateH(card);
  for (const auto& [item, told] :
       {std::pair(u"bad", "Not valid: plausible."), {u"", "Not valid.\r\rITEM (GOODS): Answer it"}}) {
    Type(u"GOODS", u"ITEM", item);
    CardInstInsertCardToDbF(goods, true);
    EXPECT_THAT(boxes_.TakeTexts(), ElementsAre(told));
  }
}

TEST_F(WritingLines, OneLineIsWrittenAloneAndSelectively) {
  CardDefSetDeleteOptimizationF(card_, kDeleteLeavesByStatement);
  CardGrpSetSelectiveUpdateF(line_, false, true);
  _GrpInstS* lines = LinesOf(ReadOrder(u"1"));
  Edit(lines, 1, u"quill");
  Select(lines, 2);
  GinstSetLineStateF(lines, kLineChanged);
  ResultCode status;
  EXPECT_EQ(GinstUpdateCardLineF(lines, &status, false), kSuccess);
  EXPECT_THAT(TakeWrites(), ElementsAre());
  Edit(lines, 2, u"oil");
  EXPECT_EQ(GinstUpdateCardLineF(lines, &status, false), kSuccess);
  EXPECT_THAT(Rows("SELECT ITEM FROM LINES ORDER BY ORDNO,POS"), ElementsAre("pen", "oil", "cup"));

  Edit(lines, 2, u"ink");
  on_event_ = [&](uint32_t event, void*, void*) {
    return event == kEventAfterRowUpdate ? DbConnRollbackF(connection_) : kSuccess;
  };
  GinstUpdateCardLineF(lines, &status, false);
  EXPECT_EQ(status, kSqlExecuteError) << "a handler has taken it back";
}

TEST_F(WritingLines, AListWithoutAKeyIsWrittenOnlyByTextsThatTellItsLinesApart) {
  _GrpInstS* list = GinstCreateGInstH(u"BILL", kHorizontalInstance, false, 0, 0);
  ASSERT_EQ(GinstReadLinesUsingSqlCmdF(nullptr, list, nullptr, u"SELECT AMOUNT FROM BILLS", 0, 0), kSuccess);
  Delete(list, 1);
  const auto write = [&](const char16_t* remove) {
    return GinstUpdateLinesUsingSqlCmdF(nullptr, list, nullptr, nullptr, remove, 0, 0, false);
  };
  EXPECT_EQ(write(u"DELETE FROM BILLS WHERE AMOUNT<>':BILL.AMOUNT'"), kMissingArgument);
  EXPECT_EQ(VarGetErrCodeU(), kMissingArgument);
  EXPECT_EQ(PrgGetErrorListH()->GetErrorH(0)->GetMsgStr(), u"Missing primary key");
  EXPECT_EQ(write(u"DELETE FROM BILLS WHERE AMOUNT=:AMOUNT"), kSuccess);
  EXPECT_THAT(Rows("SELECT * FROM BILLS"), ElementsAre("2|20"));
  EXPECT_EQ(Value(u"BILL", u"AMOUNT"), "20");
}

TEST_F(WritingLines, WhereATableHasNoSuchKeyNoOtherRowIsWrittenAlong) {
  ASSERT_EQ(siblings::DbRunScript(kPath, R"(
DROP TABLE NOTES; DROP TABLE SHIPMENTS; DROP TABLE LINES;
CREATE TABLE LINES(ORDNO INTEGER, POS INTEGER, ITEM VARCHAR(10));
CREATE TABLE SHIPMENTS(ORDNO INTEGER, POS INTEGER, SEQ INTEGER, QTY VARCHAR(10));
CREATE TABLE NOTES(ORDNO INTEGER, POS INTEGER, SEQ INTEGER, TEXT VARCHAR(10));
INSERT INTO LINES VALUES(1,1,'pen'),(1,1,'ink'),(1,2,'cup');)"),
            u"");
  const auto save = [&](auto change) {
    _CardInstS* order = ReadOrder(u"1");
    change(LinesOf(order));
    const ResultCode result = Save(order);
    if (result) DbConnRollbackF(connection_);
    return result;
  };
  EXPECT_EQ(save([](_GrpInstS* lines) { Edit(lines, 1, u"quill"); }), kAlreadyExists);
  EXPECT_EQ(save([](_GrpInstS* lines) { Delete(lines, 2); }), kAlreadyExists);
  EXPECT_EQ(save([](_GrpInstS* lines) {
              Select(lines, 1);
              Type(u"LINE", u"POS", u"7");
            }),
            kAlreadyExists);
  EXPECT_EQ(save([](_GrpInstS* lines) { Edit(lines, 3, u"jug"); }), kSuccess);
  EXPECT_THAT(Rows("SELECT ITEM FROM LINES"), ElementsAre("pen", "ink", "jug"));
}

TEST_F(WritingLines, AHostsOwnTextsLeaveTheStatusForScripts) {
  _GrpInstS* list = NewList({u"a", u"b"});
  const char16_t* insert = u"INSERT INTO LINES VALUES(2,:POS,:ITEM)";
  EXPECT_EQ(GinstInsertLinesUsingSqlCmdF(nullptr, list, insert, 0, 0, false), kSuccess);
  EXPECT_EQ(VarGetErrCodeU(), kAlreadyExists);
  EXPECT_EQ(GinstInsertLinesUsingSqlCmdF(nullptr, list, u"INSERT NONSENSE", 0, 0, false), kSqlParseError);
  Delete(list, 1);
  EXPECT_EQ(GinstInsertLinesUsingSqlCmdF(nullptr, list, insert, 0, 0, false), kSuccess);
  EXPECT_EQ(VarGetErrCodeU(), kSuccess);
  EXPECT_THAT(Rows("SELECT ITEM FROM LINES WHERE ORDNO=2"), ElementsAre("cup", "b"));
}

TEST_F(WritingLines, ReadingAndSavingAgainAndAgainKeepsNoMemory) {
  siblings::DbTest().logs_calls = false;
  _CardInstS* order = CardInstCreateH(card_);
  const auto used_after = [&](int rounds) {
    for (; rounds > 0; --rounds) {
      EXPECT_EQ(ReadByKey(order, u"1"), kSuccess);
      EditEverywhere(order);
      EXPECT_EQ(Save(order), kSuccess);
      DbConnRollbackF(connection_);
    }
    return std::pair(MemGetHeapInfoP()->blocks, CountDataSets().elements);
  };
  const auto at_first = used_after(10);
  EXPECT_EQ(used_after(300), at_first);
}

TEST_F(WritingLines, TheTextsOfASaveHoldNoValuesAndAreAsFewForManyLines) {
  const auto texts_of_save = [&](int new_lines) {
    _CardInstS* order = ReadOrder(u"1");
    EditEverywhere(order);
    for (int i = 0; i < new_lines; ++i) Append(LinesOf(order), Number(10 + i).c_str(), u"it's");
    TakeWrites();
    EXPECT_EQ(Save(order), kSuccess);
    const Lines writes = TakeWrites();
    EXPECT_GT(writes.size(), size_t(new_lines));
    DbConnRollbackF(connection_);
    CardInstDelCardInstF(order);
    return std::set<std::string>(writes.begin(), writes.end());
  };
  const std::set<std::string> texts = texts_of_save(2);
  EXPECT_THAT(texts, testing::Each(testing::Not(testing::ContainsRegex("['0-9]"))));
  EXPECT_EQ(texts_of_save(20), texts);
}

TEST_F(WritingLines, HandlesOfNoInstanceAreRefused) {
  _GrpInstS *gone = NewList({}), *free_list = NewList({});
  GinstDelGInstF(gone, 0);
  for (auto write : {GinstInsertCardF, GinstUpdateCardF, GinstUpdateCardLineF, GinstDeleteCardF}) {
    ResultCode status;
    for (_GrpInstS* bad : {gone, reinterpret_cast<_GrpInstS*>(card_), static_cast<_GrpInstS*>(nullptr)}) {
      EXPECT_EQ(write(bad, &status, true), kBadHandle);
      EXPECT_EQ(status, kBadHandle);
    }
    EXPECT_EQ(write(free_list, nullptr, true), kBadParameter);
  }
}

TEST_F(WritingLines, DelayedDetailsThatAreOpenedUnderATypedKeyAreThoseOfTheStoredOne) {
  const std::function<void(_CardInstS*, _GrpInstS*)> openings[] = {
      [&](_CardInstS*, _GrpInstS* lines) { GinstGetChildGInstH(lines, CardGrpGetIdU(note_), 0, true, true); },
      [](_CardInstS* order, _GrpInstS* lines) { CardInstReadDelayCardF(order, lines, nullptr, true); },
      [](_CardInstS* order, _GrpInstS*) { CardInstReadDelayCardF(order, nullptr, nullptr, false); },
      [](_CardInstS*, _GrpInstS* lines) {
        GinstDuplicateLineF(lines, false);
        GinstDelLineF(lines);
      }};
  for (const auto& open : openings) {
    _CardInstS* order = ReadOrder(u"1");
    Select(LinesOf(order), 1);
    Type(u"LINE", u"POS", u"7");
    open(order, LinesOf(order));
    ASSERT_EQ(Save(order), kSuccess);
    EXPECT_EQ(Ask(u"SELECT GROUP_CONCAT(POS) FROM NOTES WHERE TEXT='blue'"), u"7") << &open - openings;
    DbConnRollbackF(connection_);
    CardInstDelCardInstF(order);
  }
}

TEST_F(WritingLines, ColumnsThatNobodyEditsOutliveTheListAndTheMaskTheyWereReadWith) {
  for (const char16_t* table : {u"ORDERS", u"LINES"}) {
    const std::u16string name = table;
    ASSERT_EQ(Run((u"ALTER TABLE " + name + u" ADD COLOUR INTEGER").c_str()), kSuccess);
    ASSERT_EQ(Run((u"ALTER TABLE " + name + u" ADD ZIP VARCHAR(7)").c_str()), kSuccess);
    ASSERT_EQ(Run((u"UPDATE " + name + u" SET COLOUR=2,ZIP='A1B2C3'").c_str()), kSuccess);
  }
  ASSERT_EQ(DbConnCommitF(connection_), kSuccess);
  std::vector<_FldS*> colours, zips;
  for (const auto& [group, table] : {std::pair{u"ORD", u"ORDERS"}, {u"LINE", u"LINES"}}) {
    colours.push_back(AddField({.group = group,
                                .name = u"COLOUR",
                                .type = kFldNumericChoice,
                                .position = 11,
                                .table = table,
                                .choices = u"1=Red,2=Blue"}));
    zips.push_back(AddField({.group = group,
                             .name = u"ZIP",
                             .type = kFldFormattedString,
                             .size = 7,
                             .position = 12,
                             .table = table,
                             .input_mask = u"L#L_ #L#"}));
  }
  ASSERT_EQ(CardDefBuildSqlCmdF(card_, false), kSuccess);
  _CardInstS* order = ReadOrder(u"1");
  _GrpInstS* lines = LinesOf(order);
  Append(lines, u"4", u"cap");
  Type(u"LINE", u"ZIP", u"D4E5F6");
  ReadOrder(u"2");
  for (_FldS* colour : colours) FldChgChoiceListF(colour, u"1=Rouge,2=Bleu");
  for (_FldS* zip : zips) FldChgStrMaskF(zip, u"##_-####");
  EditEverywhere(order);
  ASSERT_EQ(Save(order), kSuccess);
  EXPECT_THAT(Rows("SELECT NAME,COLOUR,ZIP FROM ORDERS WHERE ORDNO=1"), ElementsAre("Eve|2|A1B2C3"));
  EXPECT_THAT(Rows("SELECT ITEM,COLOUR,ZIP FROM LINES WHERE ORDNO=1 ORDER BY POS"),
              ElementsAre("quill|2|A1B2C3", "ink|2|A1B2C3", "nib||", "cap||D4E5F6"));
}

// The user may have chosen the value in another line, and the list is read again whenever somebody looks at
// it.
TEST_ON_BOTH(WritingLines, AChoiceStaysThatValueWhenAColleagueGivesItsCodeToAnother) {
  ASSERT_EQ(Run(u"CREATE TABLE PEOPLE(ID INTEGER, CODE VARCHAR(3))") |
                Run(u"INSERT INTO PEOPLE VALUES(2,'BOB')") | Run(u"ALTER TABLE LINES ADD WHO INTEGER"),
            kSuccess);
  _FldS* who = AddField({.group = u"LINE",
                         .name = u"WHO",
                         .type = kFldNumericChoice,
                         .size = 3,
                         .attributes = kAttrChoicesOnce,
                         .position = 11,
                         .table = u"LINES"});
  FldSetChoiceListSqlCmdF(who, u"SELECT ID,CODE INTO $VAL,$CODE FROM PEOPLE");
  ASSERT_EQ(FldReadChoiceListF(who) | CardDefBuildSqlCmdF(card_, false), kSuccess);
  _CardInstS* order = ReadOrder(u"1");
  _GrpInstS* lines = LinesOf(order);
  for (const uint32_t line : {1, 2}) {
    Select(lines, line);
    Type(u"LINE", u"WHO", u"2");
  }
  for (const char16_t* change :
       {u"UPDATE PEOPLE SET CODE='ROB'", u"INSERT INTO PEOPLE VALUES(6,'BOB')", u"COMMIT"})
    ASSERT_EQ(Run(change), kSuccess);
  ASSERT_EQ(FldReadChoiceListF(who), kSuccess);
  EXPECT_EQ(Value(u"LINE", u"WHO"), "ROB");
  ASSERT_EQ(Save(order), kSuccess);
  EXPECT_THAT(Rows("SELECT WHO FROM LINES WHERE ORDNO=1"), ElementsAre("2", "2"));

  // A handler that writes the same one again leaves nothing to send.
  Type(u"LINE", u"WHO", u"6");
  on_event_ = [&](uint32_t event, void*, void*) -> uint64_t {
    if (event == kEventAfterRowUpdate) Type(u"LINE", u"WHO", u"6");
    return 0;
  };
  TakeWrites();
  ASSERT_EQ(Save(order), kSuccess);
  on_event_ = nullptr;
  EXPECT_EQ(TakeWrites().size(), 1u);
}

TEST_F(WritingLines, ValuesThatTheFieldsCannotShowSurviveInAnyLocale) {
  UseNumberLocale(u"F", u',', u'.');
  ASSERT_EQ(siblings::DbRunScript(kPath,
                                  "ALTER TABLE LINES ADD WIDE NUMBER; ALTER TABLE LINES ADD KIND VARCHAR(3);"
                                  "ALTER TABLE LINES ADD PRICE NUMBER;"
                                  "UPDATE LINES SET WIDE=123456, KIND='zz', PRICE=1234.5"),
            u"");
  AddField({.group = u"LINE",
            .name = u"WIDE",
            .type = kFldNumber,
            .position = 11,
            .table = u"LINES",
            .display_mask = u"###"});
  AddField({.group = u"LINE",
            .name = u"KIND",
            .type = kFldAlphanumericChoice,
            .size = 3,
            .position = 12,
            .table = u"LINES",
            .choices = u"Apple\tA\tap"});
  AddField({.group = u"LINE",
            .name = u"PRICE",
            .type = kFldDecimal,
            .decimals = 2,
            .position = 13,
            .table = u"LINES",
            .display_mask = u"#,###.00"});
  ASSERT_EQ(CardDefBuildSqlCmdF(card_, false), kSuccess);
  _CardInstS* order = ReadOrder(u"1");
  Edit(LinesOf(order), 1, u"quill");
  Select(LinesOf(order), 2);
  Type(u"LINE", u"POS", u"5");
  _CardInstS* twin = CardInstCreateH(card_);
  _FldS* item = Field(u"LINE", u"ITEM");
  const uint32_t descending = 1;
  ASSERT_EQ(GinstExCopyGInstToGInstF(CardInstGetRootGInstH(order), CardInstGetRootGInstH(twin), true, false),
            0u);
  ASSERT_EQ(GinstSortGinstF(LinesOf(twin), 1, &item, &descending, 0, kToLastLine), kSuccess);
  void* block;
  uint32_t size;
  const uint32_t all = kDocInstanceState | kDocLineStates | kDocValueStates;
  ASSERT_EQ(GinstSaveGInstToBufF(LinesOf(twin), &block, false, true, false, true, false, nullptr, all,
                                 nullptr, nullptr, &size),
            0u);
  ASSERT_EQ(
      GinstReadGInstFromBufF(LinesOf(order), block, size, false, true, false, all, nullptr, nullptr, nullptr),
      0u);
  EXPECT_EQ(GinstGetNbOfDelLineU(LinesOf(order)), 1u);
  ASSERT_EQ(Save(order), kSuccess);
  EXPECT_THAT(Rows("SELECT * FROM LINES WHERE ORDNO=1 ORDER BY POS"),
              ElementsAre("1|1|quill|123456|zz|1234.5", "1|5|ink|123456|zz|1234.5"));
  boxes_.Take();  // about the unknown choice
}

}  // namespace
