#include "siblings/database/joins.h"
#include "tests/fields/with_tables.h"
#include "tests/support/database_witness.h"
#include "tests/support/modules.h"

namespace {

using std::u16string;
using testing::ElementsAre;
using testing::IsEmpty;

class Joins : public WithTables {
 protected:
  Joins() {
    SetAtom(u"J", u"SELECT NAME,CITY FROM CUSTOMERS WHERE ID=:NUMBER");
    FldChgJoinAtomNameF(id_, u"J");
  }
  ResultCode Join(const char16_t* number) {
    Type(id_, number);
    return FldExecJoinF(nullptr, id_, true);
  }

  static u16string TextOf(_FldS* field) { return u16string(TextOrEmpty(FldGetJoinSqlCmdPsz(field))); }
};

TEST_F(Joins, ANumberFillsNameAndTown) {
  EXPECT_EQ(Join(u"1"), kSuccess);
  EXPECT_EQ(Shown(name_) + Shown(city_), "ÉlodieLyon");
  EXPECT_TRUE(FldIsValChgB(name_));
  EXPECT_EQ(Join(u"9"), kNotFound);
  EXPECT_EQ(Shown(name_), "Élodie");
  EXPECT_EQ(Join(u""), kSuccess);
  EXPECT_THAT(TakeEvents(), ElementsAre("1144 NUMBER 0", "1143 NUMBER 0", "1144 NUMBER 0", "1143 NUMBER 30"));

  Type(id_, u"2");
  FldSetValChgStateF(id_, false);
  EXPECT_EQ(FldExecJoinF(nullptr, id_, false), kSuccess);
  EXPECT_EQ(Shown(name_) + Shown(city_), "Tom");
  EXPECT_FALSE(FldIsValChgB(name_));

  PrgRegisterEventHandlerP(nullptr);
  EXPECT_EQ(Join(u"9"), kNotFound);
}

TEST_F(Joins, WhoFillsAListAsksOnceForEachValue) {
  const auto by_others = [](const std::string& town) {
    EXPECT_EQ(siblings::DbRunScript(kPath, "UPDATE CUSTOMERS SET CITY='" + town +
                                               "'; INSERT OR IGNORE INTO CUSTOMERS(ID) VALUES(9)"),
              u"");
  };
  const auto town_of = [&](const char16_t* number) {
    Type(city_, u"");
    return Join(number) == kSuccess ? Shown(city_) : "none";
  };
  const auto expect_former = [&] {
    EXPECT_EQ(town_of(u"1"), "Lyon");
    EXPECT_EQ(town_of(u"9"), "none");
  };
  {
    const siblings::RememberedJoins outer;
    {
      const siblings::RememberedJoins inner;
      expect_former();
    }
    by_others("Nice");
    TakeEvents();
    expect_former();
    EXPECT_THAT(TakeEvents(),
                ElementsAre("1144 NUMBER 0", "1143 NUMBER 0", "1144 NUMBER 0", "1143 NUMBER 30"));
    EXPECT_EQ(town_of(u"3"), "Nice");

    siblings::DbCursor write;
    write.Open(connection_, u"UPDATE COLOURS SET NAME='Blue' WHERE ID=1");
    EXPECT_EQ(DbExecF(write), kSuccess);
    EXPECT_EQ(town_of(u"1"), "Nice") << "whoever writes sees the present state";
    EXPECT_EQ(DbConnRollbackF(connection_), kSuccess);

    SetAtom(u"J", u"SELECT NAME,CITY FROM CUSTOMERS WHERE ID=:NUMBER AND RANDOM() IS NOT NULL");
    EXPECT_EQ(town_of(u"1"), "Nice");
    by_others("Metz");
    EXPECT_EQ(town_of(u"1"), "Metz") << "it may answer anew";
    SetAtom(u"J", u"SELECT NAME,CITY FROM CUSTOMERS WHERE ID=:NUMBER");
    EXPECT_EQ(town_of(u"1"), "Metz");
  }
  by_others("Brest");
  EXPECT_EQ(town_of(u"1"), "Brest");
}

TEST_F(Joins, AValueIsNeverTakenForSql) {
  _FldS* wanted = AddField({.group = u"CUST", .name = u"WANTED", .size = 40});
  FldSetJoinSqlCmdF(wanted, u"SELECT NAME FROM CUSTOMERS WHERE CITY=:WANTED");
  for (const char16_t* text : {u"' OR ''='", u"CITY", u"0 OR 1", u":TOWN"}) {
    Type(city_, u"Lyon"), Type(wanted, text);
    EXPECT_EQ(FldExecJoinF(nullptr, wanted, false), kNotFound);
    EXPECT_EQ(FldSqlGetDefValF(nullptr, u"SELECT :WANTED", nullptr, name_), kSuccess);
    EXPECT_EQ(name_->Value().Text(), text);
  }
}

TEST_F(Joins, HandlersHaveTheLastWord) {
  const struct {
    uint64_t before, after;
    ResultCode result;
    bool runs;
  } kCases[] = {{17, 0, 0, false}, {30, 0, 30, false}, {5, 0, 0, true},
                {0, 17, 17, true}, {0, 30, 30, true},  {0, 14, 30, true}};
  for (const auto& c : kCases) {
    on_event_ = [&](uint32_t event, _FldS*, void*) {
      return event == kEventFldBeforeJoin ? c.before : c.after;
    };
    Type(name_, u"");
    EXPECT_EQ(Join(u"3"), c.result);
    EXPECT_EQ(Shown(name_), c.runs ? "Ada" : "");
  }
  ExpectBoxes({"The code 14 was returned by the SQL command J"});
  on_event_ = [&](uint32_t, _FldS* field, void*) { return FldDelFldF(field); };
  EXPECT_EQ(Join(u"3"), kBadHandle);
}

TEST_F(Joins, FailuresAreShown) {
  const struct {
    const char16_t* sql;
    ResultCode result;
    std::vector<std::string> boxes;
    std::vector<ResultCode> errors;
  } kCases[] = {
      {u"SELECT NAME FROM NOWHERE", kNotFound, {"code 23"}, {kSqlParseError}},
      {u"SELECT :NOBODY", kNotFound, {"variable 'NOBODY'"}, {}},
      {u"INSERT INTO CUSTOMERS(ID) VALUES(:ID)", kNotFound, {"code 31"}, {kAlreadyExists}},
      {u"SELECT 1234567 AS ID", kNotFound, {}, {kSqlFetchError}},  // the database's message says all
      {nullptr, kSuccess, {"SQL command J attached to the field NUMBER"}, {}},
  };
  AtomCleanUpV(0);
  for (const auto& c : kCases) {
    SCOPED_TRACE(platform::Utf8(TextOrEmpty(c.sql)));
    FldSetJoinSqlCmdF(id_, c.sql);
    EXPECT_EQ(Join(u"1"), c.result);
    ExpectBoxes(c.boxes);
    EXPECT_EQ(TakeDbErrors(), c.errors);
  }
  EXPECT_FALSE(WutIsWaitCursorOnB());
}

TEST_F(Joins, AMisspeltDestinationIsToldOnce) {
  FldSetJoinSqlCmdF(id_,
                    u"SELECT NAME,CITY,ID INTO :CUST.NAME,:CUST.CTIY,:ELSEWHERE.NUMBER FROM CUSTOMERS "
                    u"WHERE ID=:CUST.NUMBER");
  EXPECT_EQ(Join(u"1"), kSuccess);
  EXPECT_EQ(Shown(name_), "Élodie");
  ExpectBoxes(
      {"SQL command J (joint) attached to the field NUMBER in the group CUST fills the field CUST.CTIY"});
  EXPECT_EQ(Join(u"2"), kSuccess);
  ExpectBoxes({});
}

TEST_F(Joins, AnAtomMayNameItsConnection) {
  ASSERT_EQ(siblings::DbRunScript(u"D:\\far.db", "CREATE TABLE FAR(NAME); INSERT INTO FAR VALUES('far')"),
            u"");
  SetAtom(u"K:$connect=Far", u"SELECT NAME FROM FAR");
  FldChgJoinAtomNameF(id_, u"K:$connect=Far");
  EXPECT_EQ(Join(u"1"), kSuccess);
  ExpectBoxes({"connection 'Far'", "is not defined in the dictionary"});
  Connect(u"FAR", {}, u"D:\\far.db");
  EXPECT_EQ(Join(u"1"), kSuccess);
  EXPECT_EQ(Shown(name_), "far");
}

TEST_F(Joins, AGroupRunsThoseOfItsValidFields) {
  uint32_t count = 9;
  FldGrpExExecAllJoinV(nullptr, u"CUST", nullptr, true, &count);
  EXPECT_EQ(count, 0u);
  FldSetFldAttrF(id_, kAttrJoinWithGroup | kAttrOutOfLine);
  for (_FldS* field : {name_, city_, since_}) FldSetFldAttrF(field, kAttrJoin);
  FldSetJoinSqlCmdF(name_, u"SELECT 1 WHERE 0");
  Type(id_, u"2"), Type(since_, u"2020/01/01");
  FldSetValChgStateF(id_, false), FldSetValidFlagF(id_, true);
  TakeEvents();
  FldGrpExExecAllJoinV(nullptr, u"CUST", nullptr, true, &count);
  EXPECT_EQ(count, 4u);
  EXPECT_THAT(TakeEvents(), ElementsAre("1144 NUMBER 0", "1143 NUMBER 0", "1144 NAME 0", "1143 NAME 30"));
}

// A value that a join has put in does not count as typed, and its own join leaves alone what was typed since.
TEST_F(Joins, WhatReplacesATypedValueIsJoined) {
  FldSetJoinSqlCmdF(id_, u"SELECT NAME INTO :NAME FROM CUSTOMERS WHERE ID=:NUMBER");
  FldSetJoinSqlCmdF(name_, u"SELECT CITY INTO :TOWN FROM CUSTOMERS WHERE NAME=:NAME");
  FldSetFldAttrF(name_, kAttrJoin);
  Type(name_, u"Tom");
  EXPECT_EQ(Join(u"1"), kSuccess);
  EXPECT_EQ(Shown(name_) + Shown(city_), "ÉlodieLyon");
  Type(city_, u"Nice");
  EXPECT_EQ(FldValidValF(nullptr, nullptr, name_), kSuccess);
  EXPECT_EQ(Shown(city_), "Nice");
}

TEST_F(Joins, TextsAreBuiltFromTheSpicingInBothDirections) {
  _FldS* first = AddField({.name = u"S1", .column = u"SC1"});
  AddField({.name = u"S2", .column = u"SC2"});
  _FldS* name = AddField({.name = u"F1", .column = u"NAME"});
  _FldS* city = AddField({.name = u"F2", .column = u"CITY"});
  _FldS* apart = AddField({.name = u"APART"});
  const char16_t* spicing =
      uR"(<Sql>
    <Join SourceTableName="T" JoinTableName="CUSTOMERS" Type="Inner" DestField="F1,f2">
      <JoinCol SourceTableCol="sc1" JoinTableCol="ID"/><JoinCol SourceTableCol="SC2" JoinTableCol="LOGO"/>
    </Join>
    <Join SourceTableName="T" JoinTableName="TOWNS" Type="Inner" DestField="S2">
      <JoinCol SourceTableCol="CITY" JoinTableCol="TOWN"/>
    </Join>
    <Join SourceTableName="T" JoinTableName="BROKEN" Type="Inner" DestField="MISSING">
      <JoinCol SourceTableCol="APART" JoinTableCol="A"/>
    </Join></Sql>)";
  ASSERT_EQ(first->group->ParseSQLSpicingXmlF(u"SHOP", spicing, false, false), kSuccess);

  EXPECT_EQ(TextOf(first), u"SELECT NAME,CITY INTO :G.F1,:G.F2 FROM CUSTOMERS WHERE ID=:G.S1 AND LOGO=:G.S2");
  EXPECT_EQ(TextOf(name), u"SELECT ID,LOGO INTO :G.S1,:G.S2 FROM CUSTOMERS WHERE NAME=:G.F1 AND CITY=:G.F2");
  EXPECT_EQ(TextOf(city), u"SELECT SC2 INTO :G.S2 FROM TOWNS WHERE TOWN=:G.F2");
  EXPECT_EQ(FldGetJoinSqlCmdPsz(apart), nullptr);
  Type(name, u"Ada"), Type(city, u"Lyon");
  EXPECT_EQ(FldExecJoinF(nullptr, name, false), kSuccess);
  EXPECT_EQ(Shown(first), "3");

  const u16string kept = TextOf(name);
  FldSetJoinSqlCmdF(name, kept.c_str());
  FldDelFldF(city);
  EXPECT_EQ(TextOf(first), u"SELECT NAME INTO :G.F1 FROM CUSTOMERS WHERE ID=:G.S1 AND LOGO=:G.S2");
  EXPECT_EQ(TextOf(name), kept);

  for (const char16_t* text : {u"SELECT 'a'", u"SELECT 'A'"}) {
    FldSetJoinSqlCmdF(name, text);
    EXPECT_EQ(TextOf(name), text);
  }

  FldSetJoinSqlCmdF(name, nullptr);
  FldChgJoinAtomNameF(name, u"J");
  for (const char16_t* text : {u"SELECT 1", u"SELECT 2"}) {
    SetAtom(u"J", text);
    EXPECT_EQ(TextOf(name), text);
  }
}

TEST_F(Joins, RunBeforeAnInsertWhereAFieldAsksForIt) {
  Type(id_, u"3");
  EXPECT_EQ(FldTriggerSqlCmdOfAllFldF(kSqlBeforeInsert), kSuccess);
  SetAttributes(*id_, kAttrSqlBeforeInsert);
  EXPECT_EQ(FldTriggerSqlCmdOfAllFldF(2), kBadParameter);
  EXPECT_EQ(Shown(name_), "");

  AddField({.group = u"A", .attributes = kAttrSqlBeforeInsert, .join_atom = u"MISSING"});
  for (const char16_t* number : {u"3", u"9"}) {
    Type(id_, number);
    EXPECT_EQ(FldTriggerSqlCmdOfAllFldF(kSqlBeforeInsert), kSuccess);
    ExpectBoxes({"Code=30   Name='MISSING'"});
    EXPECT_EQ(Shown(name_), "Ada");
  }
}

}  // namespace
