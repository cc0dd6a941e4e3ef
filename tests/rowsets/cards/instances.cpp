// Card instances: their life, reading by key, delayed details, saving and finding.
#include "tests/rowsets/with_cards.h"
#include "tests/support/database_witness.h"
#include "zqkrnl/ginstdb.h"
#include "zqkrnl/ginstfind.h"
#include "zqkrnl/ginstview.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

using CardInstances = WithCards;

TEST_F(CardInstances, FreezeTheirDefinition) {
  _CardInstS *first = CardInstCreateH(card_), *second = CardInstCreateH(card_);
  EXPECT_EQ(CardDefGetFirstCardInstH(card_), first);
  EXPECT_EQ(CardInstGetNextCardInstH(first), second);
  EXPECT_EQ(CardInstReadCardFromDbF(first, false, false), kSqlCommandNotFound);
  EXPECT_EQ(CardInstReadCardFromDbF(first, true, false), kBadParameter);
  const ResultCode refused[] = {CardGrpDelF(note_), CardGrpSetSqlCacheInfoF(note_, 1),
                                CardGrpSetPrimKeyBrokenF(note_, 1), CardDefSetDeleteOptimizationF(card_, 0)};
  EXPECT_THAT(refused, testing::Each(kInUse));
  EXPECT_EQ(CardGrpCloneCardGrpH(note_, card_, ord_, nullptr, false), nullptr);
  CardDefDelCardF(card_);
  ASSERT_TRUE(CardDefIsHndValidB(card_));

  EXPECT_EQ(GinstDelGInstF(CardInstGetRootGInstH(first), false), kSuccess);
  EXPECT_EQ(CardInstUpdateCardToDbF(first, false), kBadHandle);
  EXPECT_EQ(CardInstDelCardInstF(first), kSuccess);
  EXPECT_EQ(CardInstDelCardInstF(second), kSuccess);
  EXPECT_EQ(CardGrpGetGrpH(ord_)->GetGInstCountU() + CardGrpGetGrpH(line_)->GetGInstCountU(), 0u);
  EXPECT_EQ(CardGrpDelF(note_), kSuccess);
}

// The orders of the sample card, of which the first is read.
class CardOrders : public WithCards {
 protected:
  void SetUp() override {
    StartOrders();
    order_ = CardInstCreateH(card_);
    ASSERT_EQ(ReadByKey(order_, u"1"), kSuccess);
    root_ = CardInstGetRootGInstH(order_);
    lines_ = Child(root_, line_);
    ASSERT_THAT(Texts(lines_), ElementsAre("pen", "ink"));
    GinstExSelLineF(lines_, 1, kSelectChildren, 0);
  }
  _GrpInstS* OpenNotes(uint32_t line) {
    return GinstGetChildGInstH(lines_, CardGrpGetIdU(note_), line, true, false);
  }
  std::u16string Select() {
    const char16_t* select;
    CardGrpGetSqlCmdF(ord_, nullptr, nullptr, &select, nullptr, nullptr, nullptr);
    return select;
  }

  _CardInstS* order_;
  _GrpInstS *root_, *lines_;
};

TEST_F(CardOrders, AReadByKeyLeavesTheStatementAndOtherCardsAlone) {
  const std::u16string select = Select();
  _CardInstS* other = CardInstCreateH(card_);
  GinstSelGInstF(root_);
  ASSERT_EQ(ReadByKey(other, u"2"), kSuccess);
  EXPECT_EQ(Value(u"ORD", u"NAME"), "Tom");
  EXPECT_EQ(Select(), select);
  EXPECT_FALSE(CardInstIsModifiedB(order_) || CardInstIsModifiedB(other));
  GinstSelGInstF(root_);
  EXPECT_EQ(Value(u"ORD", u"NO"), "1");

  EXPECT_EQ(ReadByKey(order_, u"3"), kNotFound);
  EXPECT_THAT(Texts(lines_), IsEmpty());
  EXPECT_EQ(CardInstReadCardFromDbUsingPKF(order_, nullptr, 2, true, false), kBadParameter);
}

TEST_F(CardOrders, AConditionThatReplacesTheGeneratedOneLeavesTheKeyInForce) {
  CardInstDelCardInstF(order_);
  for (const auto& [condition, result] : {std::pair{u"WHERE NAME='Ada' OR NAME='Tom'", kSuccess},
                                          {u"WHERE NAME='Ada'", kNotFound},
                                          {u"", kSuccess}}) {
    const std::u16string spicing = std::u16string(u"<x><Where Replace='True'>") + condition + u"</Where></x>";
    ASSERT_EQ(CardGrpParseSqlSpicingXmlF(ord_, spicing.c_str()), kSuccess);
    ASSERT_EQ(CardDefBuildSqlCmdF(card_, false), kSuccess);
    _CardInstS* order = CardInstCreateH(card_);
    EXPECT_EQ(ReadByKey(order, u"2"), result);
    EXPECT_EQ(Value(u"ORD", u"NAME"), result ? "" : "Tom");
    CardInstDelCardInstF(order);
  }
}

TEST_F(CardOrders, AListIsReadByKeyOrAsAWhole) {
  _CardDefS* definition = AddCard(u"Orders");
  _CardGrpS* orders = AddCardGroup(definition, nullptr, {u"ORD"});
  _CardGrpS* lines = AddCardGroup(definition, orders, {.group = u"LINE", .delayed = true});
  CardDefBuildSqlCmdF(definition, false);
  _CardInstS* card = CardInstCreateH(definition);
  _GrpInstS* list = CardInstGetRootGInstH(card);
  ASSERT_EQ(ReadByKey(card, u"2"), kSuccess);
  EXPECT_THAT(Texts(list), ElementsAre("Tom"));
  EXPECT_FALSE(CardInstIsModifiedB(card));
  ASSERT_EQ(CardInstReadCardFromDbF(card, false, false), kSuccess);
  const uint32_t current = GinstGetCurLineU(list);
  ASSERT_EQ(CardInstReadDelayCardForAllLinesF(card), kSuccess);
  EXPECT_THAT(Texts(Child(list, lines, 1)), ElementsAre("pen", "ink"));
  EXPECT_THAT(Texts(Child(list, lines, 2)), ElementsAre("cup"));
  EXPECT_EQ(GinstGetCurLineU(list), current);
  EXPECT_TRUE(GinstIsCurrentB(Child(list, lines)));
  EXPECT_EQ(CardInstInsertCardToDbF(card, false), kBadParameter);

  siblings::DbCursor cursor;
  ASSERT_EQ(cursor.OpenOnGroup(nullptr, u"SELECT 9,'Eve' INTO :ORD.NO,:ORD.NAME FROM ORDERS WHERE ORDNO=1",
                               GinstGetGrpH(list)),
            kSuccess);
  ASSERT_EQ(DbExecF(cursor), kSuccess);
  EXPECT_EQ(CardInstFetchLinesFromDbF(card, cursor, true, true), kSuccess);
  EXPECT_THAT(Texts(list), ElementsAre("Ada", "Tom", "Eve"));
  EXPECT_EQ(Child(list, lines, 3), nullptr);
}

TEST_F(CardOrders, ADelayedDetailIsReadUnderTheKeyOfTheDatabaseAndEditsStay) {
  EXPECT_EQ(Child(lines_, note_, 2), nullptr);
  Type(u"ORD", u"NO", u"2");
  Type(u"LINE", u"ITEM", u"typed");
  uint32_t selections = 0;
  on_event_ = [&](uint32_t event, void* object, void*) {
    selections += event == kEventLineSelected && object == lines_;
    return 0;
  };
  EXPECT_THAT(Texts(OpenNotes(2)), ElementsAre("black", "urgent"));
  EXPECT_EQ(selections, 0u);
  EXPECT_EQ(Child(lines_, note_, 1), nullptr);
  EXPECT_TRUE(GinstIsCurrentB(root_));
  EXPECT_EQ(Value(u"ORD", u"NO") + Value(u"LINE", u"ITEM") + Value(u"SHIP", u"QTY"), "2typed5");
  EXPECT_EQ(Value(u"NOTE", u"TEXT"), "") << "those are the notes of another line";
  EXPECT_THAT(Texts(CardInstGetCurrentGInstH(order_, note_)), ElementsAre("blue"));
}

TEST_F(CardOrders, AKeyThatIsOnlyTypedIntoALineDoesNotFetchTheDetailsOfAnother) {
  Type(u"LINE", u"POS", u"2");
  const uint32_t typed_state = Field(u"LINE", u"POS")->state & kBothChanged;
  EXPECT_THAT(Texts(OpenNotes(0)), ElementsAre("blue"));
  EXPECT_EQ(Value(u"LINE", u"POS"), "2");
  EXPECT_EQ(Field(u"LINE", u"POS")->state & kBothChanged, typed_state);

  Type(u"LINE", u"POS", u"7");
  ASSERT_EQ(CardInstUpdateCardToDbF(order_, false), kSuccess);
  EXPECT_THAT(Rows("SELECT POS,TEXT FROM NOTES WHERE ORDNO=1 ORDER BY POS,SEQ"),
              ElementsAre("2|black", "2|urgent", "7|blue"));
}

TEST_F(CardOrders, NorDoesAKeyThatIsTypedIntoALineFurtherUp) {
  _CardDefS* definition = AddCard(u"Orders");
  _CardGrpS* lines = AddCardGroup(definition, AddCardGroup(definition, nullptr, {u"ORD"}), {u"LINE"});
  _CardGrpS* notes = AddCardGroup(definition, lines, {.group = u"NOTE", .delayed = true});
  CardDefBuildSqlCmdF(definition, false);
  _CardInstS* card = CardInstCreateH(definition);
  ASSERT_EQ(CardInstReadCardFromDbF(card, false, false), kSuccess);
  _GrpInstS* orders = CardInstGetRootGInstH(card);
  ASSERT_EQ(GinstExSelLineF(orders, 1, kSelectChildren, 0), kSuccess);

  Type(u"ORD", u"NO", u"2");
  EXPECT_THAT(Texts(GinstGetChildGInstH(Child(orders, lines), CardGrpGetIdU(notes), 1, true, false)),
              ElementsAre("blue"));
  EXPECT_EQ(Value(u"ORD", u"NO"), "2");
  Type(u"ORD", u"NO", u"1");
  EXPECT_EQ(GinstGetNbOfDelLineU(orders), 0u);
}

TEST_F(CardOrders, NorDoesAKeyThatIsTypedIntoARecordBelowTheRoot) {
  ASSERT_EQ(Run(u"CREATE TABLE PARCELS(NO INTEGER, ORDNO INTEGER, WEIGHT VARCHAR(10))"), kSuccess);
  ASSERT_EQ(Run(u"CREATE TABLE PARTS(NO INTEGER, ORDNO INTEGER, POS INTEGER, ITEM VARCHAR(10))"), kSuccess);
  ASSERT_EQ(Run(u"CREATE TABLE MARKS(NO INTEGER, ORDNO INTEGER, POS INTEGER, SEQ INTEGER, TEXT VARCHAR(10))"),
            kSuccess);
  ASSERT_EQ(Run(u"INSERT INTO PARCELS VALUES(8,1,'3 kg')"), kSuccess);
  ASSERT_EQ(Run(u"INSERT INTO PARTS VALUES(8,1,1,'lid')"), kSuccess);
  ASSERT_EQ(Run(u"INSERT INTO MARKS VALUES(8,1,1,1,'up'),(9,1,1,1,'foreign')"), kSuccess);
  AddGroup(u"PARCEL", u"PARCELS", u"NO", u"NO", u"WEIGHT");
  AddGroup(u"PART", u"PARTS", u"POS", u"POS", u"ITEM");
  AddGroup(u"MARK", u"MARKS", u"SEQ", u"SEQ", u"TEXT");
  _CardDefS* definition = AddCard(u"Parcels");
  _CardGrpS* parcels =
      AddCardGroup(definition, AddCardGroup(definition, nullptr, {u"ORD", kVerticalInstance}),
                   {u"PARCEL", kVerticalInstance});
  _CardGrpS* parts = AddCardGroup(definition, parcels, {u"PART"});
  _CardGrpS* marks = AddCardGroup(definition, parts, {.group = u"MARK", .delayed = true});
  ASSERT_EQ(CardDefBuildSqlCmdF(definition, false), kSuccess);
  _CardInstS* card = CardInstCreateH(definition);
  ASSERT_EQ(ReadByKey(card, u"1"), kSuccess);
  _GrpInstS *parcel = Child(CardInstGetRootGInstH(card), parcels), *part = Child(parcel, parts);
  ASSERT_THAT(Texts(part), ElementsAre("lid"));

  ASSERT_EQ(GinstExSelGInstF(parcel, true, false), kSuccess);
  Type(u"PARCEL", u"NO", u"9");
  EXPECT_THAT(Texts(GinstGetChildGInstH(part, CardGrpGetIdU(marks), 1, true, false)), ElementsAre("up"));
  EXPECT_EQ(Value(u"PARCEL", u"NO"), "9");
}

TEST_F(CardOrders, ADetailThatIsMarkedAsReadIsEmptyAndOneThatIsUnreadForgetsItsEdits) {
  const uint32_t notes = CardGrpGetIdU(note_);
  EXPECT_EQ(GinstSetChildUnreadStateF(lines_, CardGrpGetIdU(ship_), 1, true), kBadParameter);
  EXPECT_EQ(GinstSetChildUnreadStateF(lines_, notes, 3, false), kBadParameter);
  Append(OpenNotes(1), u"2", u"new");
  ASSERT_EQ(GinstSetChildUnreadStateF(lines_, notes, 2, false), kSuccess);
  EXPECT_THAT(Texts(OpenNotes(2)), IsEmpty());
  EXPECT_TRUE(GinstIsCurrentB(Child(lines_, note_, 1)));
  EXPECT_THAT(Texts(OpenNotes(1)), ElementsAre("blue", "new"));

  for (uint32_t line : {1, 2}) ASSERT_EQ(GinstSetChildUnreadStateF(lines_, notes, line, true), kSuccess);
  EXPECT_FALSE(CardInstIsModifiedB(order_));
  ASSERT_EQ(CardInstUpdateCardToDbF(order_, false), kSuccess);
  EXPECT_THAT(Rows("SELECT TEXT FROM NOTES WHERE ORDNO=1"), ElementsAre("blue", "black", "urgent"));
  EXPECT_THAT(Texts(OpenNotes(2)), ElementsAre("black", "urgent"));
}

TEST_F(CardOrders, ADelayedDetailOfAnInactiveCardIsItsOwn) {
  _CardInstS* other = CardInstCreateH(card_);
  ASSERT_EQ(ReadByKey(other, u"2"), kSuccess);
  EXPECT_THAT(Texts(OpenNotes(1)), ElementsAre("blue"));
  EXPECT_EQ(Value(u"ORD", u"NAME") + Value(u"LINE", u"ITEM"), "Tomcup");
  EXPECT_TRUE(GinstIsCurrentB(CardInstGetRootGInstH(other)));
}

TEST_F(CardOrders, ADelayedDetailIsThatOfTheLineThatWasAskedForWhereverAHandlerGoes) {
  on_event_ = [&](uint32_t event, void*, void*) {
    return event == kEventBeforeDelayedRead ? GinstExSelLineF(lines_, 2, 0, 0) : 0;
  };
  EXPECT_THAT(Texts(OpenNotes(1)), ElementsAre("blue"));
}

TEST_F(CardOrders, ARefusedOrFailedDelayedReadLeavesTheDetailUnread) {
  on_event_ = [&](uint32_t event, void* object, void*) {
    return event == kEventBeforeDelayedRead && static_cast<_DelayReadInfoS*>(object)->card_group == note_;
  };
  EXPECT_EQ(OpenNotes(1), nullptr);
  on_event_ = nullptr;
  ASSERT_EQ(Run(u"ALTER TABLE NOTES RENAME TO GONE"), kSuccess);
  EXPECT_NE(CardInstReadDelayCardF(order_, nullptr, nullptr, false), kSuccess);
  boxes_.Take();
  EXPECT_EQ(Child(lines_, note_, 1), nullptr);
  EXPECT_TRUE(GinstIsCurrentB(root_));

  on_event_ = [&](uint32_t event, void*, void*) {
    return event == kEventBeforeDelayedRead ? CardInstDelCardInstF(order_) : 0;
  };
  EXPECT_EQ(CardInstReadDelayCardF(order_, nullptr, nullptr, false), kBadHandle);
}

TEST_F(CardOrders, WithoutTheModeNothingIsDelayed) {
  CardInstSetDelayReadingModeF(order_, false);
  ASSERT_EQ(ReadByKey(order_, u"2"), kSuccess);
  EXPECT_THAT(Texts(Child(lines_, note_, 1)), ElementsAre("fragile"));
}

TEST_F(CardOrders, AnInsertCopiesUnreadDetailsAndMovesTheKeyCopy) {
  Type(u"ORD", u"NO", u"3");
  ASSERT_EQ(CardInstInsertCardToDbF(order_, false), kSuccess);
  EXPECT_FALSE(CardInstIsModifiedB(order_));
  EXPECT_THAT(Rows("SELECT POS,TEXT FROM NOTES WHERE ORDNO=3"), ElementsAre("1|blue", "2|black", "2|urgent"));
  ASSERT_EQ(Run(u"UPDATE NOTES SET TEXT='green' WHERE ORDNO=3"), kSuccess);
  ASSERT_EQ(GinstSetChildUnreadStateF(lines_, CardGrpGetIdU(note_), 1, true), kSuccess);
  EXPECT_THAT(Texts(OpenNotes(1)), ElementsAre("green"));
}

TEST_F(CardOrders, OnlyASaveThatSucceedsResetsTheStates) {
  Type(u"BILL", u"AMOUNT", u"11");
  Append(OpenNotes(2), u"3", u"new");
  on_event_ = [](uint32_t event, void*, void*) -> uint64_t {
    return event == kEventBeforeCardUpdate ? kUserRefused : kSuccess;
  };
  EXPECT_EQ(CardInstUpdateCardToDbF(order_, false), kUserRefused);
  EXPECT_TRUE(CardInstIsModifiedB(order_));
  on_event_ = nullptr;
  EXPECT_EQ(CardInstUpdateCardToDbF(order_, false), kSuccess);
  EXPECT_FALSE(CardInstIsModifiedB(order_));
  EXPECT_THAT(Rows("SELECT AMOUNT FROM BILLS"), ElementsAre("11", "20"));
  EXPECT_THAT(Rows("SELECT * FROM NOTES WHERE SEQ=3"), ElementsAre("1|2|3|new"));

  CardInstSetAutoResetF(order_, false);
  Type(u"ORD", u"NAME", u"Eve");
  EXPECT_EQ(CardInstUpdateCardToDbF(order_, false), kSuccess);
  EXPECT_TRUE(CardInstIsModifiedB(order_));
}

TEST_F(CardOrders, ADeletionEmptiesTheCardUnlessItIsRefused) {
  uint32_t answer;
  const std::vector<std::string> texts = Texts(lines_);
  on_event_ = [](uint32_t event, void*, void*) -> uint64_t {
    return event == kEventBeforeCardDelete ? kUserRefused : kSuccess;
  };
  EXPECT_EQ(CardInstDeleteCardFromDbF(order_, &answer, false), kSuccess);
  EXPECT_EQ(answer, kUserRefused);
  EXPECT_EQ(Texts(lines_), texts);
  on_event_ = nullptr;
  EXPECT_EQ(CardInstDeleteCardFromDbF(order_, &answer, false), kSuccess);
  EXPECT_EQ(answer, 0u);
  EXPECT_THAT(Texts(lines_), IsEmpty());
  EXPECT_THAT(Rows("SELECT NAME FROM ORDERS UNION ALL SELECT TEXT FROM NOTES"),
              ElementsAre("Tom", "fragile"));
}

TEST_F(CardOrders, ALineIsFoundByTheKeysOfItsPath) {
  const struct {
    _CardGrpS* card_group;
    std::vector<const char16_t*> key;
    ResultCode result;
    const char* text;
  } cases[] = {
      {ord_, {u"1"}, kSuccess, "Ada"},
      {bill_, {u"1"}, kSuccess, "10"},
      {ship_, {u"1", u"2", u"2"}, kSuccess, "7"},
      {note_, {u"1", u"2", u"1"}, kSuccess, "black"},
      {note_, {u"2", u"1", u"1"}, kNotFound, ""},
      {note_, {u"1", u"3", u"1"}, kNotFound, ""},
      {note_, {u"1", u"2"}, kBadParameter, ""},
  };
  for (const auto& [card_group, key, result, text] : cases) {
    _GrpInstS* found;
    uint32_t line;
    EXPECT_EQ(CardInstFindItemUsingPKF(order_, card_group, key.size(), key.data(), false, false, false,
                                       &found, &line),
              result);
    EXPECT_EQ(found ? Texts(found).at(line - 1) : "", text);
    EXPECT_EQ(GinstGetCurLineU(lines_), 1u);
  }
  const char16_t* key[] = {u"1", u"2", u"1"};
  EXPECT_EQ(CardInstFindItemUsingPKF(order_, ship_, 3, key, false, false, true, nullptr, nullptr), kSuccess);
  EXPECT_EQ(Value(u"LINE", u"ITEM") + Value(u"SHIP", u"QTY"), "ink6");
}

// However a key is written, it opens the record that is meant, or none.
TEST_F(CardOrders, AKeyInAnotherFormOpensNoOtherRecord) {
  ASSERT_EQ(siblings::DbRunScript(kPath, R"(DELETE FROM LINES WHERE ORDNO=1;
    WITH K(NO) AS (VALUES(-12),(-7),(0),(1),(7),(10),(12),(15),(70),(100),(120),(123),(1234),(12345))
      INSERT INTO LINES SELECT 1,NO,NO FROM K;
    INSERT OR REPLACE INTO ORDERS SELECT POS,ITEM FROM LINES WHERE ORDNO=1 AND POS<>1;)"),
            u"");
  const struct {
    const char16_t* text;
    const char* meant;
    bool is_plain = false;  // the record must be found then
  } cases[] = {{u"12", "12", true},  {u"007", "7"},
               {u" 12", "12", true}, {u"12  ", "12", true},
               {u"-7", "-7", true},  {u"1e1", "10"},
               {u"12,0", "12"},      {u"12.0", "12"},
               {u"+12", "12"},       {u"000000012", "12"},
               {u"1 2", ""},         {u"12x", ""},
               {u"x12", ""},         {u"0x7", "7"},
               {u"1-2", ""},         {u"7-", "-7"},
               {u"(7)", "-7"},       {u"1.5", ""},
               {u"12.4", ""},        {u"0,7", ""},
               {u"123456", ""},      {u"1,234", "1234"},
               {u"1.234", "1234"},   {u"1e-05", ""},
               {u"$12", "12"},       {u"", ""},
               {u"abc", ""},         {u"-", ""}};
  for (const char16_t point : {u'.', u','}) {
    UseNumberLocale(u"$", point, point == u'.' ? u',' : u'.');
    for (const auto& c : cases) {
      for (const bool raw : {false, true}) {
        SCOPED_TRACE(platform::Utf8(c.text) + (raw ? " as shown" : " in program form") +
                     (point == u'.' ? "" : ", with a comma"));
        _CardInstS* order = CardInstCreateH(card_);
        const ResultCode read = CardInstReadCardFromDbUsingPKF(order, &c.text, 1, raw, false);
        if (c.is_plain || read == kSuccess) {
          EXPECT_EQ(Value(u"ORD", u"NO"), c.meant);
        }
        CardInstDelCardInstF(order);

        order = CardInstCreateH(card_);
        ASSERT_EQ(ReadByKey(order, u"1"), kSuccess);
        _GrpInstS* lines = Child(CardInstGetRootGInstH(order), line_);
        uint32_t line = 0;
        GinstFindItemUsingPKF(lines, 0, &c.text, raw, false, false, &line);
        if (c.is_plain || line) {
          EXPECT_EQ(line ? Texts(lines).at(line - 1) : "none", c.meant);
        }
        CardInstDelCardInstF(order);
      }
    }
  }
  boxes_.Take();
}

}  // namespace
