#include "siblings/scripts.h"
#include "tests/fields/with_tables.h"
#include "tests/support/script_events.h"

namespace {

using siblings::DbCursor;
using std::string;
using std::u16string;
using testing::ElementsAre;
using SqlBinding = WithTables;

TEST_F(SqlBinding, InputsAreFoundInTheOrderOfTheGroups) {
  Type(AddField({.group = u"A", .name = u"X", .column = u"OTHER"}), u"A by name");
  Type(AddField({.group = u"B", .name = u"X", .column = u"NONE"}), u"B by name");
  Type(AddField({.group = u"B", .name = u"Y", .column = u"X"}), u"B by col");
  Type(AddField({.group = u"$1", .name = u"Q"}), u"macro");
  const struct {
    const char16_t *sql, *groups;
    uint32_t mode;
    u16string value;  // empty: one failure
  } kCases[] = {
      {u"SELECT :X", u"A,B", 0, u"A by name"},
      {u"SELECT :x", u"NONE,B,A", 0, u"B by col"},
      {u"SELECT :X", u"CUST", 0, u""},
      {u"SELECT :X", u"CUST", 1, u"B by col"},
      {u"SELECT :X", u"A", 2, u"B by col"},
      {u"SELECT :b.x", u"A", 0, u"B by name"},
      {u"SELECT :Q", nullptr, 1, u""},
      {u"SELECT :Q", u"$1", 1, u"macro"},
      {u"SELECT :X||' 12:30' AS \"a:b\" -- :NOBODY", u"A", 0, u"A by name 12:30"},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(platform::Utf8(c.sql) + " in " + platform::Utf8(TextOrEmpty(c.groups)));
    DbCursor by_text, by_statement;
    by_text.Open(nullptr, c.sql), by_statement.Open(nullptr, c.sql);
    EXPECT_EQ(FldSubstSqlFldArgU(by_text, c.sql, c.groups, c.mode), c.value.empty());
    EXPECT_EQ(FldBindFVSqlVarOldWayU(by_statement, c.groups, c.mode, false), c.value.empty());
    for (DbCursor* cursor : {&by_text, &by_statement}) {
      siblings::DbText<20> value;
      cursor->Define(1, value);
      DbFetchF(*cursor);
      EXPECT_EQ(value.Trimmed(), c.value);
    }
  }
}

TEST_F(SqlBinding, NamesWithoutAFieldAreCountedAndTold) {
  _DbArgS* list;
  EXPECT_EQ(FldCreateSqlBindListU(u"SELECT :Z=1,:NO,:CUST.NO,:NAME", u"CUST", kSearchWithMessages, &list),
            2u);
  ExpectBoxes({"variable 'NO'", "variable 'CUST.NO'"});
  FldDelFldF(name_);
  ResultCode code;
  DbArgRunL(nullptr, u"SELECT :NAME", list, &code);
  EXPECT_THAT(TakeDbErrors(), ElementsAre(kSqlBindError)) << "the list has lost its field";
  DbArgFreeV(list);
  EXPECT_EQ(FldCreateSqlBindListU(u"SELECT :TOWN", u"CUST", 3, &list), 1u);
  ExpectBoxes({"Flag=3"});
}

TEST_F(SqlBinding, ADestinationOfAnotherGroupFallsBackOnItsShortName) {
  DbCursor cursor;
  cursor.Open(nullptr, u"SELECT CITY,NAME INTO GONE.TOWN,GONE.NOBODY FROM CUSTOMERS");
  EXPECT_EQ(FldAssociateFVSqlArgOldWayU(cursor, u"CUST", kSearchAllGroups, false), 2u);
  EXPECT_EQ(FldAssociateFVSqlArgOldWayU(cursor, u"CUST", kSearchListedGroups, true), 1u);
  ExpectBoxes({"column 'GONE.NOBODY'"});
  DbFetchF(cursor);
  EXPECT_EQ(Shown(city_), "Lyon");
}

TEST_F(SqlBinding, RowsFillEachFieldByItsOwnUnit) {
  _FVSqlS* cursor =
      FldSqlCompileAndSubstVarH(u"SELECT C.CITY,SINCE,LOGO,NAME FROM CUSTOMERS C", 0, u"CUST", 0, 0);
  ASSERT_NE(cursor, nullptr);
  EXPECT_EQ(FldSqlFetchToFldF(cursor, nullptr, true), kSuccess);
  EXPECT_EQ(Shown(city_) + Shown(since_), "Lyon2019/03/14");
  EXPECT_EQ(city_->state & (kValChanged | kValValid), kValChanged);

  EXPECT_EQ(FldSqlFetchToFldF(cursor, nullptr, false), kSuccess);
  EXPECT_EQ(Stored(city_) + BytesOf(since_->DbValue()) + BytesOf(logo_->DbValue()),
            string(12, ' ') + string(4, 0));
  EXPECT_EQ(Shown(since_) + BytesOf(logo_->Value()), string("2019/03/14\0\0\1\2", 14))
      << "they lie right behind";

  FldDelFldF(city_);
  on_event_ = [&](uint32_t, _FldS*, void*) { return FldDelFldF(logo_), 0; };
  EXPECT_EQ(FldSqlFetchToFldF(cursor, nullptr, true), kSuccess);
  EXPECT_EQ(Shown(name_), "Ada");
  FldSetValChgStateF(name_, false);
  EXPECT_EQ(FldSqlFetchToFldF(cursor, nullptr, true), kNotFound);
  EXPECT_TRUE(FldIsValChgB(name_));

  FldSqlCleanUpTaskV();
  FldSetValChgStateF(name_, false);
  DbExecF(cursor);
  EXPECT_EQ(FldSqlFetchToFldF(cursor, nullptr, true), kSuccess);
  EXPECT_FALSE(FldIsValChgB(name_));
  EXPECT_EQ(FldCloseSqlHndF(cursor), kSuccess);
  EXPECT_EQ(FldSqlFetchToFldF(cursor, nullptr, true), kBadParameter);
  EXPECT_THAT(TakeDbErrors(), ElementsAre(kBadParameter));
}

TEST_F(SqlBinding, ACursorThatCannotBeBoundOrRunIsClosed) {
  EXPECT_EQ(FldSqlCompileAndSubstVarH(u"SELECT NAME,CITY TOWN,1 FROM CUSTOMERS", 0, u"CUST", 1, 0), nullptr);
  ExpectBoxes({"column 'TOWN'"});
  EXPECT_EQ(FldSqlCompileAndSubstVarH(u"SELECT NAME FROM CUSTOMERS WHERE :X", 0, u"CUST", 1, 0), nullptr);
  EXPECT_THAT(TakeDbErrors(), ElementsAre(kSqlBindError));
}

TEST_F(SqlBinding, ADefaultAnswerIsTheFirstValueOrBlank) {
  WatchLines(u"CUST");
  const auto read = [&](_FldS* field, const char16_t* sql) {
    return FldSqlGetDefValF(nullptr, sql, nullptr, field);
  };
  logo_->NewValue().Put("\0\0\1\2", 4);
  EXPECT_EQ(read(since_, u"SELECT SINCE FROM CUSTOMERS WHERE LOGO=:LOGO"), kSuccess);
  EXPECT_EQ(Shown(since_), "2019/03/14");
  EXPECT_TRUE(FldIsValChgB(since_));
  EXPECT_GT(lines_changed_, 0u);

  EXPECT_EQ(read(since_, u"SELECT :NOBODY"), kSuccess);
  EXPECT_EQ(read(since_, u"SELECT FROM"), kSqlParseError);
  ExpectBoxes({"variable 'NOBODY'", "Sql cmd=SELECT FROM"});
  EXPECT_THAT(TakeDbErrors(), ElementsAre(kSqlParseError));
  siblings::DbTest().failures = {{siblings::DbOperation::kOpen, 0, {kSqlExecuteError, 7, u"server gone"}}};
  EXPECT_EQ(read(since_, u"SELECT SINCE FROM CUSTOMERS"), kSqlParseError);
  ExpectBoxes({});
  EXPECT_THAT(TakeDbErrors(), ElementsAre(kSqlExecuteError));
  EXPECT_EQ(Shown(since_), "2019/03/14");

  Type(name_, u"old");
  for (_FldS* field : {since_, logo_, name_}) {
    EXPECT_EQ(read(field, u"SELECT 1 WHERE 0"), kNotFound);
    EXPECT_TRUE(field->Value().IsBlank());
  }

  siblings::SptEnableEventV(kEventFldValueToDb, true);
  on_event_ = [&](uint32_t, _FldS*, void*) { return FldDelFldF(name_), 0; };
  EXPECT_EQ(read(name_, u"SELECT :TOWN"), kBadHandle);
  EXPECT_FALSE(WutIsWaitCursorOnB());
}

TEST_F(SqlBinding, NoNumberIsCutToFitAShortField) {
  _FldS* number = AddField({.name = u"NO", .type = kFldNumber, .size = 3});
  ASSERT_EQ(Run(u"INSERT INTO ORDERS(NO) VALUES(1000)"), kSuccess);
  EXPECT_EQ(FldSqlGetDefValF(nullptr, u"SELECT MAX(NO) FROM ORDERS", nullptr, number), kSqlFetchError);
  _FVSqlS* cursor = FldSqlCompileAndSubstVarH(u"SELECT NO FROM ORDERS", 0, u"G", 0, 0);
  EXPECT_EQ(FldSqlFetchToFldF(cursor, nullptr, true), kSqlFetchError);
  FldCloseSqlHndF(cursor);
  EXPECT_EQ(Value(number) + Stored(number), "");
  EXPECT_THAT(TakeDbErrors(), ElementsAre(kSqlFetchError, kSqlFetchError));
}

TEST_F(SqlBinding, ADefaultAnswerThatItsFieldCannotShowIsAFailure) {
  _FldS* total =
      AddField({.name = u"TOTAL", .type = kFldDecimal, .decimals = 2, .display_mask = u"###,###.##"});
  EXPECT_EQ(FldSqlGetDefValF(nullptr, u"SELECT 123.5", nullptr, total), kSuccess);
  EXPECT_NE(FldSqlGetDefValF(nullptr, u"SELECT 123456789.5", nullptr, total), kSuccess);
  EXPECT_EQ(Value(total), "");
  EXPECT_EQ(boxes_.TakeTexts().size(), 1u);
}

// The number that is stored must be the one that is shown and summed.
TEST_ON_BOTH(SqlBinding, ANumberThatIsTakenOverHasTheDecimalsOfItsField) {
  Run(u"CREATE TABLE PRICES(PRICE DOUBLE PRECISION)");
  Run(u"INSERT INTO PRICES VALUES(6.825)");
  _FldS* price = AddField({.name = u"PRICE", .type = kFldCurrency, .decimals = 2});
  for (const bool is_read_only : {true, false}) {
    DbCursor cursor;
    ASSERT_EQ(cursor.OpenOnGroup(nullptr, u"SELECT PRICE FROM PRICES", price->group), kSuccess);
    EXPECT_EQ(DbFetchFldF(cursor, is_read_only), kSuccess);
    EXPECT_EQ(Stored(price), is_read_only ? "6.825" : "6.83");
  }
}

// Each value stands in a column of its own type, and is fetched, shown and written back.
TEST_ON_BOTH(SqlBinding, ValuesThatNobodyEditsStayAsTheyAreStored) {
  using Text = const char16_t*;
  const NewField amount = {.type = kFldDecimal, .decimals = 2, .display_mask = u"###,###.##"};
  const struct {
    Text column, stored;
    NewField field;
    Text written = nullptr;  // null: as stored
    Text selected = u"V";
  } kCases[] = {
      {u"NUMERIC(20,6)", u"12.345678", amount},
      {u"NUMERIC(20,6)", u"1234.567891", {.type = kFldDecimal, .size = 7, .decimals = 2}},
      {u"DOUBLE PRECISION", u"0.0000125", amount},
      {u"DOUBLE PRECISION", u"1.5", {.type = kFldNumber, .display_mask = u"###"}},
      {u"NUMERIC(20,6)", u"12.345678", amount, u"24.69", u"V*2 AS V"},  // computed, and rounded as if typed
      {u"VARCHAR(20)", u"'007'", {.type = kFldNumber}},
      {u"VARCHAR(20)", u"'  ab'", {.display_flags = kJustifyRight}},
      {u"TIMESTAMP", u"'1979-12-31 00:00:00'", {.type = kFldDate}},
  };
  UseDateLocale(kDayNameYear, u'-', u':');
  for (bool comma : {false, true}) {
    UseNumberLocale(u"$", comma ? u',' : u'.', comma ? u'.' : u',');
    for (const auto& c : kCases) {
      SCOPED_TRACE(platform::Utf8(c.stored));
      const auto run = [](const u16string& text) { EXPECT_EQ(Run(text.c_str()), kSuccess); };
      run(u16string(u"CREATE TABLE STOCK(V ") + c.column + u",EXPECTED " + c.column + u")");
      run(u16string(u"INSERT INTO STOCK VALUES(") + c.stored + u"," + (c.written ? c.written : c.stored) +
          u")");
      NewField definition = c.field;
      definition.group = u"STOCK";
      definition.name = u"V";
      _FldS* field = AddField(definition);
      DbCursor read, write;
      const u16string select = u16string(u"SELECT ") + c.selected + u" FROM STOCK";
      ASSERT_EQ(read.OpenOnGroup(nullptr, select.c_str(), field->group), kSuccess);
      EXPECT_EQ(DbFetchGrpF(read, 0), kSuccess);
      read.Close();
      ASSERT_EQ(write.OpenOnGroup(nullptr, u"UPDATE STOCK SET V=:V", field->group), kSuccess);
      EXPECT_EQ(DbExecF(write), kSuccess);
      write.Close();
      EXPECT_EQ(Ask(u"SELECT COUNT(*) FROM STOCK WHERE V=EXPECTED"), u"1");
      run(u"DROP TABLE STOCK");
      FldDelFldF(field);
    }
  }
}

}  // namespace
