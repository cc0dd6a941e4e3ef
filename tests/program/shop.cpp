// Tests of the shop's own definitions and scripts, in addition to what its users do in the other tests.
#include "resources/sql_macros.h"
#include "sample/scripts.h"
#include "sample/values.h"
#include "tests/program/with_shop.h"
#include "zqkrnl/macro.h"
#include "zqkrnl/sbox.h"

namespace {

class Shop : public WithShop {
 protected:
  void Start(const char16_t* program, uint32_t language) {
    NewInstance();
    UseLanguage(language);
    RegisterScripts();
    ASSERT_EQ(LogIn(program, u"BEN"), kSuccess);
    CurrentProgram()->commit_delay = 0;
    PrgProcessActionL(MacroFindMacroByNameU(u"OPENING"), 0);
    ASSERT_THAT(Boxes(), testing::IsEmpty());
  }
};

TEST_ON_BOTH(Shop, RunsItsSearchesAndReports) {
  using namespace platform::driver;
  boxes_->Answer({kAnswerYes});
  for (const char16_t* program : {u"ORDERS", u"CUSTOMERS", u"PRODUCTS", u"SUPPLIERS"}) {
    for (const uint32_t language : {1, 2}) {
      Start(program, language);
      for (uint32_t id = MacroFindNextMacroU(0); id; id = MacroFindNextMacroU(id)) {
        const bool is_report = MacroGetMacroTypeU(id) == kMacroQuery;
        if (is_report) QueueSteps({step::Press(kToWindowButton), step::Press(platform::IDOK)});
        PrgProcessActionL(id, 0);
        EXPECT_EQ(Boxes().size(), is_report) << platform::Utf8(MacroGetMacroNamePsz(id));
      }
    }
  }
}

TEST_F(Shop, MakesACopyARecordOfItsOwn) {
  Start(u"ORDERS", 2);
  SboxSelLineF(SboxGetNbOfCardIdUl());  // an order that was sent long ago
  PrgProcessActionL(kActInsertRecord, 0);
  EXPECT_THAT(
      Rows("SELECT ORDER_ID,ORDERED=DATE('now'),DELIVERY,STATUS FROM ORDERS ORDER BY ORDER_ID DESC LIMIT 1"),
      testing::ElementsAre("5601|1||N"));
  Start(u"PRODUCTS", 2);
  PrgProcessActionL(kActInsertRecord, 0);
  EXPECT_THAT(Rows("SELECT PRODUCT_ID,BARCODE FROM PRODUCTS ORDER BY PRODUCT_ID DESC LIMIT 1"),
              testing::ElementsAre("221|"));
}

TEST_F(Shop, KeepsTheOrderShownWhenItsCopyIsRefused) {
  Start(u"ORDERS", 2);
  SboxSelLineF(SboxGetNbOfCardIdUl());
  const auto shown = [] {
    std::vector<std::string> values;
    for (const char16_t* field : {u"ORDER_ID", u"ORDERED", u"DELIVERY", u"STATUS", u"TOTAL"})
      values.push_back(GetValue(u"ORDER", field));
    for (const uint32_t line : LinesOf(u"ORDERLINE"))
      values.push_back(GetValue(u"ORDERLINE", u"LINE_NO", line));
    return values;
  };
  const std::vector<std::string> before = shown();
  ASSERT_EQ(siblings::DbRunScript(kData,
                                  "CREATE TRIGGER FULL BEFORE INSERT ON ORDER_LINES BEGIN"
                                  " SELECT RAISE(ABORT,'full'); END"),
            u"");
  PrgProcessActionL(kActInsertRecord, 0);
  EXPECT_THAT(Boxes(), testing::Not(testing::IsEmpty()));
  EXPECT_EQ(shown(), before);
  EXPECT_EQ(PrgChkIfAnyChgF(nullptr, 1), 0u);  // nothing is left for the next save
}

}  // namespace
