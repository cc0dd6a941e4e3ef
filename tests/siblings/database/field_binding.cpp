// Statements against field groups, in the sequences in which the kernel's layers use them.
#include "siblings/scripts.h"
#include "tests/fields/with_tables.h"
#include "tests/support/script_events.h"

namespace siblings {
namespace {

using std::string;
using std::u16string;
using testing::ElementsAre;
using testing::IsEmpty;

class GroupStatements : public WithTables {
 protected:
  DbCursor Open(const char16_t* text, KXGrp* group) {
    DbCursor statement;
    EXPECT_EQ(statement.OpenOnGroup(nullptr, text, group), kSuccess);
    return statement;
  }
  // Returns "KIND FIELD" for each output.
  static std::vector<string> Outputs(_FVSqlS* statement) {
    std::vector<string> outputs;
    uint32_t kind;
    _FldS* field;
    for (uint32_t i = 0; DbOutNameF(statement, i, nullptr, &kind, &field) == kSuccess; ++i)
      outputs.push_back(std::to_string(kind) + (field ? " " + platform::Utf8(field->name) : ""));
    return outputs;
  }
};

TEST_ON_BOTH(GroupStatements, AListIsReadWithTheValuesOfItsOpeningWhileHandlersWrite) {
  Type(city_, u"Lyon");
  _FVSqlS* list;
  ASSERT_EQ(DbOpenGrpF(nullptr, u"SELECT ID,NAME,SINCE,LOGO,1+1 FROM CUSTOMERS WHERE CITY=:CITY", customers_,
                       nullptr, DbCacheOptU(2, nullptr), 0, true, kReportAlways, &list),
            kSuccess);
  EXPECT_EQ(DbAssocGrpF(list, u"CUST", kSearchListedThenAll, false), kSuccess);
  Type(city_, u"");
  on_event_ = [&](uint32_t event, _FldS*, void*) -> uint64_t {
    if (event == kEventGrpBeforeDbToValue) {
      EXPECT_NE(Stored(name_), Shown(name_));
    }
    return event == kEventGrpAfterDbToValue ? Run(u"INSERT INTO CUSTOMERS(CITY) VALUES('Lyon')") : 0;
  };

  EXPECT_EQ(DbFetchGrpF(list, 15), kSuccess);
  EXPECT_THAT(TakeEvents(),
              ElementsAre("1149 CUST 0", "1146 NUMBER 0", "1151 NUMBER 0", "1146 NAME 0", "1151 NAME 0",
                          "1146 SINCE 0", "1151 SINCE 0", "1146 LOGO 0", "1151 LOGO 0", "1147 CUST 0"));
  EXPECT_EQ(Value(id_) + Shown(name_) + Stored(name_) + Shown(since_), "1ÉlodieÉlodie2019/03/14");
  EXPECT_EQ(BytesOf(logo_->Value()), string("\0\0\1\2", 4));
  EXPECT_EQ(name_->state & (kValChanged | kValValid | kValDbValid), kValValid | kValDbValid);

  EXPECT_EQ(DbFetchGrpF(list, kRaiseGrpAfterDbToValue), kSuccess);
  EXPECT_THAT(TakeEvents(), ElementsAre("1147 CUST 0"));
  EXPECT_EQ(Shown(name_) + BytesOf(logo_->Value()), string("Ada\7\0\0\0", 7));
  EXPECT_EQ(DbFetchGrpF(list, 15), kNotFound);
  EXPECT_THAT(TakeEvents(), IsEmpty());

  EXPECT_EQ(DbExecF(list), kSuccess);
  EXPECT_EQ(DbStateU(list), kDbStateNoRow) << "the town is blank by now";
  EXPECT_EQ(DbCloseF(list), kSuccess);
}

TEST_ON_BOTH(GroupStatements, SqlOfAHandlerGetsTheValuesThatStillWaitForTheirScreenForm) {
  _FldS* neighbour = AddField({.group = u"CUST", .name = u"NEIGHBOUR"});
  const std::function<void()> ways[] = {
      [&] {
        FldFVSqlExecJoinF(nullptr, u"SELECT NAME INTO NEIGHBOUR FROM CUSTOMERS WHERE CITY=:TOWN AND ID>1", 0,
                          u"CUST", nullptr, 0);
      },
      [&] {
        FldSqlGetDefValF(nullptr, u"SELECT MIN(NAME) FROM CUSTOMERS WHERE CITY=:TOWN", nullptr, neighbour);
      },
      [&] { FldGrpCnvAllValToDbValF(u"CUST"), Type(neighbour, Stored(city_) == "Lyon" ? u"Ada" : u""); },
  };
  const char16_t* text = u"SELECT NAME,CITY FROM CUSTOMERS WHERE ID=1";
  for (const auto& way : ways) {
    for (bool of_group : {true, false}) {
      Type(city_, u"Paris"), Type(neighbour, u"");
      on_event_ = [&](uint32_t event, _FldS* field, void*) {
        if (event == kEventFldAnswerChanged && field == name_) way();
        return 0;
      };
      _FVSqlS* plain = of_group ? nullptr : FldSqlCompileAndSubstVarH(text, 0, u"CUST", 0, 0);
      EXPECT_EQ(plain ? FldSqlFetchToFldF(plain, nullptr, true) : DbFetchGrpF(Open(text, customers_), 15),
                0u);
      FldCloseSqlHndF(plain);
      EXPECT_EQ(Shown(city_) + Stored(city_) + Shown(neighbour), "LyonLyonAda") << &way - ways << of_group;
    }
  }
}

TEST_ON_BOTH(GroupStatements, SqlOfAHandlerGetsWhatHandlersHavePutInThePlaceOfAFetchedValue) {
  const struct {
    uint32_t event;
    _FldS* field;
    std::function<void()> change;
    const char* bound;
  } kCases[] = {
      {kEventGrpBeforeDbToValue, nullptr, [&] { FldChgDbValF(city_, u"Nice"); }, "Nice"},
      {kEventFldAnswerChanged, name_, [&] { FldChgValF(nullptr, city_, u"Nice", false); }, "Nice"},
      {kEventFldAnswerChanged, name_, [&] { FldClearValF(city_); }, ""},
      {kEventFldDbToValue, city_, [&] { city_->NewValue().Put(u"Nice"); }, "Nice"},
  };
  _FldS* copy = AddField({.group = u"OTHER"});
  for (const auto& c : kCases) {
    Type(city_, u"Paris"), Type(copy, u"not run");
    on_event_ = [&](uint32_t event, _FldS* field, void*) {
      if (event == c.event && field == c.field)
        c.change(), DbFetchF(Open(u"SELECT :CITY INTO OTHER.F", nullptr));
      return 0;
    };
    EXPECT_EQ(DbFetchGrpF(Open(u"SELECT NAME,CITY FROM CUSTOMERS", customers_), 15), kSuccess);
    EXPECT_EQ(Shown(copy), c.bound) << &c - kCases;
    EXPECT_EQ(Shown(city_), c.bound) << &c - kCases;
  }
}

TEST_ON_BOTH(GroupStatements, AnOpeningThatRunsFailsAsAWhole) {
  _FVSqlS* statement;
  const auto open = [&](const char16_t* text) {
    return DbOpenGrpF(nullptr, text, customers_, nullptr, 0, 0, true, kReportAlways, &statement);
  };
  EXPECT_EQ(open(u"SELECT NAME FROM CUSTOMERS WHERE ID=:NOBODY"), kSqlBindError);
  EXPECT_EQ(statement, nullptr);
  ASSERT_EQ(open(u"DELETE FROM CUSTOMERS"), kSuccess);
  DbCloseF(statement);
  EXPECT_EQ(Ask(u"SELECT COUNT(*) FROM CUSTOMERS"), u"3") << "only a SELECT runs at once";
  DbSetDataConnV(nullptr);
  EXPECT_EQ(open(u"SELECT 1"), kBadHandle) << "the repository does not stand in";
  EXPECT_THAT(TakeDbErrors(), ElementsAre(kSqlBindError, kBadHandle));
}

TEST_F(GroupStatements, NamesFindTheirFields) {
  AddField({.group = u"$1", .name = u"ASKED"});
  AddField({.group = u"$LST", .name = u"$ROWID", .column = u""});
  AddField({.group = u"CUST", .name = u"CITY", .column = u"ELSEWHERE"});
  Type(AddField({.group = u"OTHER", .name = u"FAR"}), u"far");
  Type(city_, u"by column");
  DbCursor statement = Open(u"SELECT :city||:FAR,:ASKED,:$LST.$ROWID,:CUST.NOBODY,?", customers_);
  string open_names;
  const char16_t* name;
  bool bound;
  for (uint32_t i = 0; DbInNameF(statement, i, &name, &bound) == kSuccess; ++i)
    open_names += bound ? "" : platform::Utf8(name) + ";";
  EXPECT_EQ(open_names, "ASKED;CUST.NOBODY;;");
  statement = Open(u"SELECT :city||:FAR INTO NAME", customers_);
  EXPECT_FALSE(DbInIsOpenB(statement));
  EXPECT_EQ(DbFetchF(statement), kSuccess);
  EXPECT_EQ(Shown(name_), "by columnf");

  statement = Open(u"SELECT C.CITY,ID AS NUMBER,NAME FAR,1 FROM CUSTOMERS C", customers_);
  EXPECT_THAT(Outputs(statement), ElementsAre("3 TOWN", "3 NUMBER", "0", "0"));
  EXPECT_EQ(DbIntoCountI(statement), -1);
  EXPECT_EQ(DbAssocGrpF(statement, u"CUST", kSearchListedThenAll, true), kSuccess);
  EXPECT_THAT(Outputs(statement), ElementsAre("3 TOWN", "3 NUMBER", "3 FAR", "0"));
  ExpectBoxes({"column '1'"});
  EXPECT_EQ(DbAssocGrpF(Open(u"SELECT 1", customers_), u"CUST", kSearchListedThenAll, false), kNotFound);

  statement = Open(u"SELECT 1,2,3,NAME INTO :other.far,TOWN,$LST.$ROWID,$CODE FROM CUSTOMERS", customers_);
  EXPECT_THAT(Outputs(statement), ElementsAre("2 FAR", "2 TOWN", "2 $ROWID", "0"));
  EXPECT_EQ(DbIntoNamePsz(statement, 3) + u16string(DbIntoNamePsz(statement, 4)), u"$CODE");
  DbText<10> code;
  EXPECT_EQ(DbOutFldF(statement, 1, id_), kSuccess);
  EXPECT_EQ(statement.Define(4, code), kSuccess);
  EXPECT_THAT(Outputs(statement), ElementsAre("3 NUMBER", "0", "0", "1")) << "what the text chose is dropped";
}

TEST_F(GroupStatements, ChildrenAreWrittenWithTheNumberThatTheirMasterGot) {
  _FldS* number =
      AddField({.group = u"ORD", .name = u"NO", .type = kFldNumber, .size = 2, .table = u"ORDERS"});
  _FldS* ticket = AddField({.group = u"ORD", .name = u"TICKET", .type = kFldNumber, .table = u"ORDERS"});
  _FldS* item = AddField({.group = u"LINE", .name = u"ITEM", .table = u"LINES"});
  DbCursor master = Open(u"INSERT INTO ORDERS(CUSTOMER) VALUES(:CUST.NUMBER)", number->group);
  DbCursor child = Open(u"INSERT INTO LINES VALUES(:ORD.NO,:ITEM)", item->group);
  for (const char16_t* customer : {u"3", u"1"}) {
    Type(id_, customer);
    id_->state |= kValDbValid;  // a restored line has this mark, too, so it proves nothing
    ASSERT_EQ(DbExecF(master), kSuccess);
    DbConnAutoIncV(connection_, number, false, u"");
    for (const char16_t* text : {u"pen", u"ink"}) {
      Type(item, text);
      ASSERT_EQ(DbExecF(child), kSuccess);
    }
  }
  DbConnAutoIncV(connection_, ticket, false, nullptr);
  EXPECT_EQ(Value(ticket) + Value(number) + Stored(number), "7722");
  EXPECT_FALSE(FldIsValChgB(number));
  EXPECT_EQ(DbEndSeriesF(master), kSuccess);
  EXPECT_EQ(Ask(u"SELECT GROUP_CONCAT(CUSTOMER||ITEM) FROM ORDERS JOIN LINES USING(NO)"),
            u"3pen,3ink,1pen,1ink");

  DbConnCommitF(connection_);
  const auto next = [&](const char16_t* sequence) {
    DbConnAutoIncV(connection_, number, true, sequence);
    return Value(number);
  };
  EXPECT_EQ(next(u""), "3");
  EXPECT_EQ(next(u""), "4");
  EXPECT_EQ(next(u"NAMED"), "1");
  EXPECT_TRUE(DbConnIsWorkB(connection_));
  DbConnRollbackF(connection_);
  EXPECT_EQ(next(u""), "3");
  Run(u"INSERT INTO ORDERS(NO) VALUES(99)");
  EXPECT_EQ(next(u""), "3") << "100 does not fit";
  Run(u"INSERT INTO ORDERS(NO) VALUES(100)");
  DbConnAutoIncV(connection_, number, false, u"");
  EXPECT_EQ(Value(number), "") << "it is kept, but cannot be shown";
  ExpectBoxes({"The value '100' of the database"});
  EXPECT_THAT(TakeDbErrors(), ElementsAre(kSqlFetchError));
}

TEST_ON_BOTH(GroupStatements, APlainCursorKnowsQualifiedNames) {
  DbCursor remove, search;
  ASSERT_EQ(remove.Open(connection_, u"DELETE FROM CUSTOMERS WHERE LOGO=:CUST.LOGO AND SINCE=:CUST.SINCE"),
            0u);
  logo_->NewValue().Put("\0\0\1\2", 4);
  Type(since_, u"2019/03/14");
  EXPECT_EQ(DbExecF(remove), kSuccess);
  EXPECT_EQ(DbRowsU(remove), 1u);

  ASSERT_EQ(
      search.Open(connection_, u"SELECT NAME,CITY INTO CUST.NAME,CUST.TOWN FROM CUSTOMERS WHERE ID>:NUMBER"),
      0u);
  EXPECT_TRUE(DbOutAllBoundB(search));
  EXPECT_EQ(DbExecF(search), kSqlBindError) << "a plain name is the caller's";
  Type(id_, u"1");
  EXPECT_EQ(DbInBindFldF(search, 0, id_), kSuccess);
  EXPECT_EQ(DbExecF(search), kSuccess);
  string rows;
  while (DbFetchF(search) == kSuccess) rows += Shown(name_) + "/" + Shown(city_) + " ";
  EXPECT_EQ(rows, "Tom/ Ada/Lyon ");
  EXPECT_EQ(DbStateU(search), kDbStateUsable);
}

TEST_ON_BOTH(GroupStatements, AHostFetchesOverCommitsWithTheEventsThatScriptsHandle) {
  DbCursor held = Open(u"SELECT NAME FROM CUSTOMERS", customers_);
  ASSERT_TRUE(DbCanFetchB(held));
  EXPECT_EQ(DbFetchF(held), kSuccess);
  EXPECT_THAT(TakeEvents(), IsEmpty());
  Run(u"DELETE FROM CUSTOMERS");
  DbConnCommitF(connection_);
  siblings::SptEnableEventV(kEventFldAnswerChanged, true),
      siblings::SptEnableEventV(kEventGrpBeforeDbToValue, true);
  EXPECT_EQ(DbFetchFldF(held, false), kSuccess);
  EXPECT_THAT(TakeEvents(), ElementsAre("1149 CUST 0", "1151 NAME 0"));
  EXPECT_TRUE(FldIsValChgB(name_));
  EXPECT_EQ(DbStateU(held), kDbStateUsable);
  EXPECT_EQ(DbFetchGrpF(held, 0), kSuccess);
  EXPECT_EQ(Shown(name_), "Ada");
  EXPECT_EQ(DbStateU(held), kDbStateNoRow);
}

TEST_ON_BOTH(GroupStatements, HandlersMayDeleteFieldsAndCloseTheStatement) {
  const char16_t* text = u"SELECT NAME,CITY,SINCE FROM CUSTOMERS WHERE ID=:ID";
  DbCursor later = Open(text, customers_), statement = Open(text, customers_);
  Type(id_, u"1");
  on_event_ = [&](uint32_t, _FldS*, void*) { return FldDelFldF(city_), statement.Close(), 0; };
  EXPECT_EQ(DbFetchGrpF(statement, kRaiseFldDbToValue), kSuccess);
  EXPECT_THAT(TakeEvents(), ElementsAre("1146 NAME 0", "1146 SINCE 0"));

  siblings::SptEnableEventV(kEventFldValueToDb, true);
  statement = Open(text, customers_);
  EXPECT_EQ(DbExecF(statement), kBadHandle);

  EXPECT_THAT(Outputs(later), ElementsAre("3 NAME", "0", "3 SINCE"));
  KXGrp::DelGrpF(customers_);
  Type(id_, u"3");
  EXPECT_EQ(DbFetchF(later), kSuccess);
  EXPECT_EQ(Shown(name_), "Ada");
  FldDelFldF(id_);
  EXPECT_EQ(DbExecF(later), kSqlBindError);
  EXPECT_EQ(DbInBindFldF(later, 0, id_), kBadHandle);
  EXPECT_EQ(statement.OpenOnGroup(nullptr, text, customers_), kBadHandle);
}

}  // namespace
}  // namespace siblings
