// Tests of the sample's programs, from their start to the record shown.
#include "fields/definitions/field.h"
#include "sample/values.h"
#include "siblings/forms.h"
#include "tests/support/program.h"
#include "zqkrnl/cardsql.h"
#include "zqkrnl/cardstd.h"
#include "zqkrnl/fldprop.h"
#include "zqkrnl/mem.h"
#include "zqkrnl/sbox.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

class SampleRecords : public WithProgram {
 protected:
  static int32_t FindAll() {
    return CardVFillSBufWithSqlCmdL(
        (std::u16string(CardVGetSelectInSBufPsz()) + CardVGetOrderByPsz()).c_str());
  }
  static std::string Value(const char16_t* column) {
    return platform::Utf8(TrimLeft(FldGrpFindFldByColNameH(PrgGetStdVGrpNamePsz(), column)->Value().Text()));
  }
};

TEST_ON_BOTH(SampleRecords, EachProgramShowsAllItsRecordsUnchanged) {
  const std::tuple<const char16_t*, const char16_t*, const char*> cases[] = {
      {u"CUSTOMERS", u"NAME", "SELECT NAME FROM CUSTOMERS ORDER BY CUSTOMER_ID"},
      {u"PRODUCTS", u"NAME", "SELECT NAME FROM PRODUCTS ORDER BY PRODUCT_ID"},
      {u"ORDERS", u"CUSTOMER_ID", "SELECT CUSTOMER_ID FROM ORDERS ORDER BY ORDER_ID"}};
  for (const auto& [program, field, query] : cases) {
    NewInstance();
    ASSERT_EQ(StartProgram(program), kSuccess);
    std::vector<std::string> shown;
    for (int32_t line = 1, count = FindAll(); line <= count; ++line) {
      ASSERT_EQ(SboxSelLineF(line), kSuccess);
      shown.push_back(Value(field));
      EXPECT_FALSE(FldGrpIsAnyValChgB(PrgGetStdVGrpNamePsz()));
      EXPECT_EQ(CardVChkKeyChgF(), kSuccess);
    }
    EXPECT_EQ(shown, Rows(query));
    EXPECT_THAT(Boxes(), IsEmpty());
  }
}

// Somebody changes or deletes an order and its lines between the statements that read them.
TEST_ON_BOTH(SampleRecords, AnOrderIsShownAsItWasAtOneTime) {
  static const char* meanwhile;
  const auto meddle = [](uint32_t event, void*, void*, uint64_t*) {
    if (event == kEventFldBeforeJoin && meanwhile) Rows(std::exchange(meanwhile, nullptr));
  };
  ASSERT_EQ(StartProgram(u"ORDERS"), kSuccess);
  ASSERT_GT(FindAll(), 2);
  PrgRegisterEventHandlerP(meddle);
  const std::string order =
      Rows("SELECT MIN(ORDER_ID) FROM ORDERS WHERE ORDER_ID>(SELECT MIN(ORDER_ID) FROM ORDERS)")[0];
  const std::string change = "UPDATE ORDERS SET NOTE='new' WHERE ORDER_ID=" + order +
                             ";UPDATE ORDER_LINES SET QUANTITY=77 WHERE ORDER_ID=" + order;
  meanwhile = change.c_str();
  ASSERT_EQ(SboxSelLineF(2), kSuccess);
  EXPECT_EQ(Value(u"NOTE"), "new");
  EXPECT_EQ(GetValue(u"ORDERLINE", u"QUANTITY", 1), "77");

  std::string deletion;
  for (const char* table : {"DELIVERIES", "REMARKS", "INVOICES", "ORDER_LINES", "ORDERS"})
    deletion += std::string("DELETE FROM ") + table + " WHERE ORDER_ID=" + order + ";";
  ASSERT_EQ(SboxSelLineF(1), kSuccess);
  meanwhile = deletion.c_str();
  SboxSelLineF(2);
  EXPECT_EQ(meanwhile, nullptr);
  EXPECT_TRUE(Program().record_is_missing);
  EXPECT_EQ(Value(u"ORDER_ID"), "");
}

TEST_F(SampleRecords, AJoinNamesTheColumnsAsTheDatabaseHasThem) {
  ASSERT_EQ(StartProgram(u"CUSTOMERS"), kSuccess);
  char16_t* select = nullptr;
  ASSERT_EQ(CardBuildSqlCmdOfGrpF(nullptr, u"CUSTOMER", nullptr, false, false, false, &select, nullptr,
                                  nullptr, nullptr),
            kSuccess);
  EXPECT_THAT(platform::Utf8(select), testing::HasSubstr(",COUNTRIES.CTRY_NM INTO "));
  EXPECT_THAT(platform::Utf8(select),
              testing::HasSubstr(" LEFT OUTER JOIN COUNTRIES ON CUSTOMERS.COUNTRY=COUNTRIES.CTRY_CD "));
  siblings::DbCursor customers;
  EXPECT_EQ(customers.Open(DbDataConnH(), select), kSuccess);
  MemFreeF(select);
  EXPECT_EQ(DbFetchF(customers), kSuccess);
  EXPECT_THAT(Rows("SELECT CTRY_NM FROM CUSTOMERS,COUNTRIES ON COUNTRY=CTRY_CD ORDER BY CUSTOMER_ID LIMIT 1"),
              ElementsAre(Value(u"COUNTRY_NAME")));
}

}  // namespace
