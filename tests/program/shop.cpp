// What the shop's own definitions and scripts do, beside what its users do in the other tests.
#include "resources/sql_macros.h"
#include "sample/scripts.h"
#include "sample/values.h"
#include "tests/program/with_shop.h"
#include "zqkrnl/macro.h"

namespace {

class Shop : public WithShop {
 protected:
  void Start(const char16_t* program, uint32_t language) {
    NewInstance();
    UseLanguage(language);
    RegisterScripts();
    ASSERT_EQ(LogIn(program, u"BEN"), kSuccess);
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

}  // namespace
