#include "tests/rowsets/with_trees.h"
#include "tests/support/database_witness.h"
#include "zqkrnl/cardsql.h"
#include "zqkrnl/dynarray.h"
#include "zqkrnl/kxerror.h"
#include "zqkrnl/mem.h"
#include "zqkrnl/prgtables.h"

namespace {

using testing::ElementsAre;

class SqlBuilders : public WithTrees {
 protected:
  void SetUp() override { StartOrders(); }

  static std::string Take(char16_t* text) {
    if (!text) return "null";
    const std::string copy = platform::Utf8(text);
    MemFreeF(text);
    return copy;
  }
  Lines Build(const char16_t* group, const char16_t* masters, _CardGrpS* card_group = nullptr,
              bool selective = false) {
    char16_t* texts[4];
    result_ = CardBuildSqlCmdOfGrpF(card_group, group, masters, false, false, selective, texts, texts + 1,
                                    texts + 2, texts + 3);
    return {Take(texts[0]), Take(texts[1]), Take(texts[2]), Take(texts[3])};
  }
  static void Spice(const char16_t* group, const char16_t* xml) {
    ASSERT_EQ(KXGrp::FindGrpPo(group)->ParseSQLSpicingXmlF(u"SHOP", xml, false, false), kSuccess);
  }

  ResultCode result_ = kSuccess;
};

TEST_F(SqlBuilders, ColumnsOfMastersAreBoundToThemAndWrittenOnce) {
  AddField({.group = u"SHIP", .name = u"OWNER", .table = u"SHIPMENTS", .column = u"ORDNO"});
  AddField({.group = u"SHIP", .name = u"FIXED", .attributes = kAttrNotUpdated, .table = u"SHIPMENTS"});
  AddField({.group = u"SHIP", .name = u"ELSEWHERE", .table = u"OTHER"});
  const std::string key = " WHERE ORDNO=:ORD.NO AND POS=:LINE.POS AND SEQ=:SHIP.SEQ";
  EXPECT_THAT(Build(u"SHIP  ", u"ORD,LINE"),
              ElementsAre("SELECT SEQ,QTY,ORDNO,FIXED INTO :SHIP.SEQ,:SHIP.QTY,:SHIP.OWNER,:SHIP.FIXED FROM "
                          "SHIPMENTS WHERE ORDNO=:ORD.NO AND POS=:LINE.POS ORDER BY ORDNO,POS,SEQ",
                          "INSERT INTO SHIPMENTS (ORDNO,POS,SEQ,QTY,FIXED) VALUES "
                          "(:ORD.NO,:LINE.POS,:SHIP.SEQ,:SHIP.QTY,:SHIP.FIXED)",
                          "UPDATE SHIPMENTS SET QTY=:SHIP.QTY" + key, "DELETE FROM SHIPMENTS" + key));
}

TEST_F(SqlBuilders, WhatCannotBeBuiltAnswersItsCode) {
  AddGroup(u"LOOSE", u"L", nullptr, nullptr, u"X");
  const struct {
    const char16_t *group, *masters;
    ResultCode code;
    int built;
  } cases[] = {{u"NONE", nullptr, kNotFound, 0},
               {u"BILL", nullptr, kBadParameter, 0},
               {u"LINE", u"ORD,NONE", kNotFound, 0},
               {u"BILL", u"LOOSE", kBadParameter, 2}};
  for (const auto& c : cases) {
    EXPECT_EQ(4 - std::ranges::count(Build(c.group, c.masters), "null"), c.built);
    EXPECT_EQ(result_, c.code);
  }
  char16_t* text;
  EXPECT_EQ(CardBuildSqlCmdOfGrpF(nullptr, u"BILL", u"LOOSE", false, false, false, nullptr, nullptr, nullptr,
                                  &text),
            kNotFound);
}

TEST_F(SqlBuilders, AutoIncrementColumnsFollowTheConnectionAndTheCardGroup) {
  FldSetAutoIncrementF(Field(u"ORD", u"NO"), true);
  const std::string left_out = "(NAME) VALUES (:ORD.NAME)", told = left_out + " RETURNING ORDNO",
                    word = "(ORDNO,NAME) VALUES (DEFAULT,:ORD.NAME)",
                    bound = "(ORDNO,NAME) VALUES (:ORD.NO,:ORD.NAME)";
  const std::tuple<uint32_t, uint32_t, std::string> cases[] = {
      {0, kAutoIncrementLeftOut, bound},
      {kDbAutoIncrement, kAutoIncrementDefault, told},
      {kDbAutoIncrement | kDbRowIds, kAutoIncrementDefault, left_out},
      {kDbAutoIncrement, kAutoIncrementBound, bound},
      {kDbDefaultWord, kAutoIncrementLeftOut, word},
      {kDbAutoIncrement | kDbDefaultWord, kAutoIncrementLeftOut, told},
      {kDbAutoIncrement | kDbDefaultWord, kAutoIncrementDefault, word}};
  for (const auto& [abilities, mode, text] : cases) {
    siblings::DbTest().connections[connection_].capabilities = abilities;
    CardGrpSetAutoIncrementModeF(ord_, mode);
    EXPECT_EQ(Build(u"ORD", nullptr, ord_)[1], "INSERT INTO ORDERS " + text);
  }
}

TEST_F(SqlBuilders, TheCardGroupsSpicingGoesBeforeTheGroups) {
  Spice(u"LINE",
        u"<S><InsertCmd>I</InsertCmd><DeleteCmd>D</DeleteCmd><OrderBy>ORDER BY 1</OrderBy>"
        u"<GroupBy>GROUP BY POS</GroupBy></S>");
  ASSERT_EQ(CardGrpParseSqlSpicingXmlF(
                line_, u"<S><DeleteCmd>own</DeleteCmd><Where Replace='False'> AND POS>1</Where></S>"),
            0u);
  EXPECT_THAT(
      Build(u"LINE", u"ORD", line_),
      ElementsAre("SELECT POS,ITEM INTO :LINE.POS,:LINE.ITEM FROM LINES WHERE ORDNO=:ORD.NO AND POS>1 "
                  "GROUP BY POS ORDER BY 1 ",
                  "I", testing::StartsWith("UPDATE"), "own"));
  const auto where = [&](const char16_t* masters, bool own_key, bool with_spicing) {
    char16_t* clause;
    CardBuildWhereClauseF(line_, u"LINE", masters, true, own_key, with_spicing, &clause);
    return Take(clause);
  };
  EXPECT_EQ(where(u"ORD", true, false), " WHERE LINES.ORDNO=:ORD.NO AND LINES.POS=:LINE.POS");
  EXPECT_EQ(where(nullptr, false, true), " WHERE  AND POS>1");
  CardGrpParseSqlSpicingXmlF(line_, u"<S><Where Replace='True'>WHERE 1=1</Where></S>");
  EXPECT_EQ(where(u"ORD", true, true), " WHERE 1=1");
  char16_t* order;
  CardBuildOrderByClauseF(line_, u"LINE", u"ORD", false, false, &order);
  EXPECT_EQ(Take(order), " ORDER BY ORDNO,POS");
}

TEST_F(SqlBuilders, ComputedFieldsGetNamesOfTheirOwn) {
  for (const char16_t* name : {u"A", u"B"})
    AddField({.group = u"ORD", .name = name, .table = u"", .column = u""});
  Spice(u"ORD",
        u"<S><ComputedField DestField='A' ExprAlias='b'>1</ComputedField>"
        u"<ComputedField DestField='B'>2</ComputedField></S>");
  EXPECT_EQ(Build(u"ORD", nullptr)[0],
            "SELECT ORDNO,NAME,1 AS b,2 B_1 INTO :ORD.NO,:ORD.NAME,:ORD.A,:ORD.B FROM ORDERS ORDER BY ORDNO");
}

TEST_F(SqlBuilders, JoinsUseThePhysicalNamesOfTheColumnsThatTheRepositoryLists) {
  AddField({.group = u"ORD", .name = u"CITY", .attributes = kAttrNotInMainTable, .table = u"TOWNS"});
  _TblInfoS* towns = PrgAddTblInfoP(u"SHOP", u"TOWNS");
  Spice(u"ORD",
        u"<S><Join SourceTableName='ORDERS' JoinTableName='TOWNS' JoinTableAlias='T' Type='Left Outer' "
        u"DestField='CITY'><JoinCol SourceTableCol='NAME' JoinTableCol='Mayor'/></Join></S>");
  EXPECT_EQ(Build(u"ORD", nullptr)[0],
            "SELECT ORDERS.ORDNO,ORDERS.NAME,T.CITY INTO :ORD.NO,:ORD.NAME,:ORD.CITY FROM ORDERS "
            "LEFT OUTER JOIN TOWNS T ON ORDERS.NAME=T.Mayor ORDER BY ORDERS.ORDNO");

  PrgTblInfoAddColF(towns, u"MAYOR", u"T_MAYOR");
  PrgTblInfoAddColF(towns, u"CITY", u"T_CITY");
  EXPECT_EQ(Build(u"ORD", nullptr)[0],
            "SELECT ORDERS.ORDNO,ORDERS.NAME,T.T_CITY INTO :ORD.NO,:ORD.NAME,:ORD.CITY FROM ORDERS "
            "LEFT OUTER JOIN TOWNS T ON ORDERS.NAME=T.T_MAYOR ORDER BY ORDERS.ORDNO");
}

TEST_F(SqlBuilders, ASelectiveUpdateSetsWhatIsChangedNow) {
  AddField({.group = u"ORD", .name = u"CITY", .table = u"ORDERS"});
  FldGrpSetAllValChgStateF(u"ORD", false);
  EXPECT_EQ(Build(u"ORD", nullptr, nullptr, true)[2], "");
  Type(u"ORD", u"CITY", u"Oslo");
  EXPECT_EQ(Build(u"ORD", nullptr, nullptr, true)[2], "UPDATE ORDERS SET CITY=:ORD.CITY WHERE ORDNO=:ORD.NO");
}

TEST(TextArray, OutgrowsItsObjectAndTellsUpperFromLowerCase) {
  std::vector<std::u16string> names(33, u"a");
  names.back() = u"last";
  DynArrayPsz<32> array;
  for (std::u16string& name : names) array.Append(name.data());
  EXPECT_EQ(array.GetCapacity(), 64u);
  EXPECT_TRUE(array.Contains(u"a") && array.Contains(u"last") && !array.Contains(u"A"));
}

}  // namespace
