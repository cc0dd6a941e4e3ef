#include "tests/program/records/with_records.h"
#include "tests/support/database_witness.h"
#include "zqkrnl/prgtables.h"
#include "zqkrnl/stringbuilder.h"

namespace {

using namespace siblings;
using platform::Utf8;
using testing::ElementsAre;
using testing::HasSubstr;

class StandardGroups : public WithRecords {};

TEST_F(StandardGroups, DefectsOfTheGroupsAreToldAndRefused) {
  for (const char16_t* name : {u"SHOP", u"NO"}) FldSetFldAttrF(Field(u"V", name), 0);
  EXPECT_EQ(CardChkStdGrpF(false), kAlreadyShown);
  EXPECT_THAT(boxes_.TakeTexts(), ElementsAre(HasSubstr("no primary key is defined")));

  CurrentProgram()->base.action_groups = 0;
  EXPECT_EQ(CardChkStdGrpF(false), kSuccess);
  FldSetFldAttrF(Field(u"H", u"POS"), kAttrKey | kAttrNotInMainTable);
  FldSetFldAttrF(Field(u"H", u"ITEM"), kAttrNotInMainTable);
  EXPECT_EQ(CardChkStdGrpF(false), kAlreadyShown);
  EXPECT_THAT(boxes_.TakeTexts(), ElementsAre(HasSubstr("related to a table in the $QH1")));
}

TEST_F(StandardGroups, AMissingSelectionGroupIsMadeOfTheKey) {
  platform::CopyCut(CurrentProgram()->base.selection_group, u"$LST");
  StartAndFind();
  EXPECT_TRUE(CardIsAutoLstGrpB());
  EXPECT_EQ(Utf8(CardVGetSelectInSBufPsz()),
            "SELECT ORDERS.ROWID,ORDERS.SHOP,ORDERS.NO INTO :$LST.$ROWID,:$LST.SHOP,:$LST.NO FROM ORDERS");
  EXPECT_EQ(FldGetFldAttrUl(Field(u"$LST", u"NO")), kAttrKey | kAttrRequired);
  EXPECT_EQ(Value(u"V", u"NAME"), "Ada");
}

TEST_F(StandardGroups, AKeyOfAnotherSizeInTheSelectionGroupReadsNoRecord) {
  uses_row_ids_ = false;
  AddField({.group = u"LST", .name = u"STORE", .size = 3, .table = u"ORDERS", .column = u"SHOP"});
  window_ = StartStandardForms(false);
  EXPECT_TRUE(FldIsPartOfPrimKeyB(Field(u"LST", u"STORE")));
  FindAllOrders();
  ListHnd key = {Field(u"V", u"SHOP"), nullptr};
  EXPECT_EQ(CardCopyLstKeyToGrpF(&key, u"V"), kAlreadyShown);
  EXPECT_THAT(boxes_.TakeTexts(), ElementsAre(HasSubstr("The size of the field 'SHOP' in the 'V'")));
}

TEST_F(StandardGroups, KeyConditionsFollowTheDatabase) {
  const std::tuple<uint32_t, const char16_t*, std::string> cases[] = {
      {0, u"NO", "C=:C"},
      {kDbIndicatorKeys, u"SHOP", "C=:C"},
      {kDbIndicatorKeys, u"NO", "(C=:C OR (:$C=0 AND C IS NULL))"},
      {kDbIndicatorKeys | kDbNvlKeys, u"NO", "NVL(C,0)=NVL(:C,0)"},
      {kDbNvlKeys, u"NAME", "NVL(C,' ')=NVL(:C,' ')"}};
  for (const auto& [capabilities, name, condition] : cases) {
    DbTest().connections[connection_].capabilities = capabilities;
    StringBuilder first, second;
    char16_t fixed[60] = u"x ";
    CardAddKeyCondV(Field(u"V", name), u"C", u":C", true, 2, &first, &second);
    CardAddKeyCondV(Field(u"V", name), u"C", u":C", false, 1, fixed);
    EXPECT_EQ(Utf8(second.GetBuffer()), condition);
    EXPECT_EQ(Utf8(fixed), "x " + condition);
  }
}

TEST_F(StandardGroups, AHostBindsKeysWithTheirIndicators) {
  DbCursor cursor;
  DbText<10> name;
  cursor.Open(connection_, u"SELECT NAME FROM ORDERS WHERE (NO=:NO OR (:$NO=0 AND NO IS NULL))");
  cursor.Define(1, name);
  ListHnd key = {Field(u"V", u"NO"), nullptr};
  char16_t indicators[2];
  for (auto [number, found] : {std::pair{u"2", u"Tom"}, {u"", u"Nil"}}) {
    Type(u"V", u"NO", number);
    EXPECT_EQ(CardBindKeyValF(cursor, &key, indicators, true) | DbExecF(cursor) | DbFetchF(cursor), kSuccess);
    EXPECT_EQ(name.Trimmed(), found);
  }
}

TEST_F(StandardGroups, HandlersSeeTheTextsAndMayReplaceThem) {
  Texts texts;
  on_event_ = [&](uint32_t event, void* argument, uint64_t&) {
    if (event == kEventRecordFormSql) {
      auto& sql = *static_cast<_CardVSqlS*>(argument);
      for (auto* text : {sql.select_row, sql.update, sql.insert, sql.remove, sql.order_by})
        texts.push_back(Utf8(text));
      EXPECT_EQ(ListHndGetCountU(sql.keys), 2u);
      sql.update = u"";
      sql.remove = u"UPDATE ORDERS SET NAME='gone' WHERE SHOP=:SHOP AND NO=:NO";
    } else if (event == kEventListFormSql) {
      auto& sql = *static_cast<_CardHSqlS*>(argument);
      for (auto* text : {sql.select, sql.insert, sql.update, sql.remove_line, sql.remove_all})
        texts.push_back(Utf8(text));
      sql.select = u"SELECT POS,UPPER(ITEM) FROM LINES WHERE SHOP=:SHOP AND NO=:NO ORDER BY POS DESC";
    }
  };
  StartAndFind();
  on_event_ = nullptr;
  const std::string key = " WHERE SHOP=:SHOP AND (NO=:NO OR (:$NO=0 AND NO IS NULL))";
  EXPECT_THAT(texts, ElementsAre("SELECT SHOP,NO,NAME,PRICE FROM ORDERS WHERE ROWID = :RID",
                                 "UPDATE ORDERS SET SHOP = :SHOP,NO = :NO,NAME = :NAME,PRICE = :PRICE" + key,
                                 "INSERT INTO ORDERS (SHOP,NO,NAME,PRICE) VALUES (:SHOP,:NO,:NAME,:PRICE)",
                                 "DELETE FROM ORDERS" + key, " ORDER BY ORDERS.SHOP,ORDERS.NO",
                                 "SELECT POS,ITEM FROM LINES" + key + " ORDER BY POS",
                                 "INSERT INTO LINES (SHOP,NO,POS,ITEM) VALUES (:SHOP,:NO,:POS,:ITEM)",
                                 "UPDATE LINES SET POS=:POS,ITEM=:ITEM" + key + " AND POS=:POS",
                                 "DELETE FROM LINES" + key + " AND POS=:POS", "DELETE FROM LINES" + key));
  EXPECT_THAT(Items(), ElementsAre("", "INK", "PEN"));
  Type(u"V", u"PRICE", u"3");
  EXPECT_EQ(CardVUpdateRowInDbF(), kSuccess);
  EXPECT_EQ(CardVDelRowInDbF(), kSuccess);
  EXPECT_EQ(Orders()[1], "1|gone|3");
}

TEST_F(StandardGroups, TheJoinTextKeepsAConditionOfTheSelectionAndUsesPhysicalNames) {
  Run(u"ALTER TABLE LINES RENAME NO TO ORD_NO");
  PrgTblInfoAddColF(PrgAddTblInfoP(u"SHOP", u"LINES"), u"NO", u"ORD_NO");
  KXGrp::FindGrpPo(u"LST")->ParseSQLSpicingXmlF(
      u"SHOP",
      u"<S><SelectCmd>SELECT NAME INTO :LST.NAME FROM ORDERS WHERE NAME='Tom' or NAME=' ORDER BY ' "
      u"order by 1</SelectCmd></S>",
      false, false);
  window_ = StartStandardForms(false);
  EXPECT_EQ(Utf8(CardHGetJoinSqlPsz()),
            "SELECT NAME INTO :LST.NAME FROM ORDERS,LINES WHERE (NAME='Tom' or NAME=' ORDER BY ') AND "
            "ORDERS.SHOP=LINES.SHOP AND ORDERS.NO=LINES.ORD_NO AND ");
  for (auto [condition, count] : {std::pair{u"ITEM='cup'", 1}, {u"ITEM='pen'", 0}})
    EXPECT_EQ(CardVFillSBufWithSqlCmdL((std::u16string(CardHGetJoinSqlPsz()) + condition).c_str()), count);
}

TEST_F(StandardGroups, WithoutTheirListsAllOperationsAnswerAsUnbuilt) {
  CardInitStdFormsV();
  EXPECT_EQ(CardVGetSelectInSBufPsz(), nullptr);
  EXPECT_EQ(CardVFillSBufF(nullptr), 0u);
  for (auto write : {CardVInsertRowInDbF, CardVUpdateRowInDbF, CardVDelRowInDbF})
    EXPECT_EQ(write(), kNotFound);
  for (auto write : {CardHInsertAllLineInDbF, CardHUpdateAllLineInDbF, CardHDelAllLineInDbF, CardVChkKeyChgF})
    EXPECT_EQ(write(), kSuccess);
}

}  // namespace
