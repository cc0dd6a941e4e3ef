// Databases and forms that are not as their author thought: values that no field can show, and forms that
// nobody can enter.
#include "fields/definitions/field.h"
#include "sample/scripts.h"
#include "sample/values.h"
#include "tests/program/with_shop.h"
#include "tests/support/database_witness.h"

namespace {

namespace driver = platform::driver;
using testing::ElementsAre;
using testing::HasSubstr;

class OddForms : public WithShop {
 protected:
  // The scripts are registered before the login starts the program. No box may be open afterwards,
  // so those that a test counts later come from its own actions.
  void Open(const char16_t* program) {
    RegisterScripts();
    ASSERT_EQ(LogIn(program, u"BEN"), kSuccess);
    ASSERT_THAT(Boxes(), testing::IsEmpty());
  }
  // The field is selected before its value is set and the search starts. The refusal is not looked
  // at.
  static void Find(const char16_t* group, const char16_t* field, const char* value) {
    uint32_t refusal = 0;
    FldSptSelFldF(FldGrpFindFldH(group, field), 0, 0, &refusal);
    SetValue(group, field, value);
    PrgProcessActionL(kActDirectSearch, 0);
  }
};

TEST_F(OddForms, ValuesThatCannotBeShownAreToldOnceForAListAndStay) {
  ASSERT_EQ(siblings::DbRunScript(kData,
                                  "UPDATE PRODUCTS SET PRICE='ask',TAX='none' WHERE CATEGORY='N';"
                                  "UPDATE ORDERS SET ORDERED='soon' WHERE ORDER_ID=5007"),
            u"");
  Open(u"PRODUCTS");
  Find(u"PRODUCT", u"PRODUCT_NAME", "%");
  // The search for "%" finds all products, and several may hold a bad price or tax. The user still
  // gets one box, which quotes the first value.
  EXPECT_THAT(Boxes(), ElementsAre(HasSubstr("The first:\n\nThe value 'ask' of the database")));

  const std::string id = GetValue(u"PRODUCT", u"PRODUCT_ID");
  ASSERT_EQ(Rows(("SELECT PRICE FROM PRODUCTS WHERE PRODUCT_ID=" + id).c_str()),
            std::vector<std::string>{"ask"});
  EXPECT_EQ(FldGrpFindFldH(u"PRODUCT", u"PRICE")->Value().Text(), u"");
  EXPECT_EQ(GetValue(u"PRODUCT", u"PRICE"), "ask");  // this is what programs read
  // Only the name is edited, so the update must leave 'ask' and 'none' in their columns, though
  // neither is a number.
  SetValue(u"PRODUCT", u"PRODUCT_NAME", "Diary");
  EXPECT_EQ(PrgProcessActionL(kActUpdateRecord, 0), kSuccess);
  EXPECT_EQ(Rows(("SELECT NAME,PRICE,TAX FROM PRODUCTS WHERE PRODUCT_ID=" + id).c_str()),
            std::vector<std::string>{"Diary|ask|none"});
}

// The user clicks everywhere and presses keys: each message must come to an end, without a box.
TEST_F(OddForms, ThatNobodyCanEnterTakeClicksAndKeys) {
  const char* const cases[] = {
      "UPDATE APPQUEST SET QUSTATE=IFNULL(QUSTATE,0)|2 WHERE GRPNAME='CUSTOMER'",
      "UPDATE APPCTL SET CTLCLASSNAME='NOSUCHCLASS' WHERE GRPNAME='CUSTOMER' AND QUNAME<>''",
      "UPDATE APPCTL SET CTLCLASSNAME='NOSUCHCLASS' WHERE MODNAME='CUSTOMERS'",
  };
  for (const char* change : cases) {
    SCOPED_TRACE(change);
    ASSERT_EQ(siblings::DbRunScript(kRepository, change), u"");
    // The repository has just been changed, so a new instance has to log in to read the forms with
    // that change.
    NewInstance();
    RegisterScripts();
    ASSERT_EQ(LogIn(u"CUSTOMERS", u"BEN"), kSuccess);
    boxes_.reset();
    uint32_t boxes = 0, steps = 0;
    driver::SetModalHook([&](const driver::ModalInfo& modal) {
      ++boxes;
      ADD_FAILURE() << platform::Utf8(modal.text);
      // A box that returns each time it is closed would keep the loop below from ending, so the
      // sixth one ends the whole process.
      if (boxes > 5) std::_Exit(1);
    });
    // The idle hook plays the user, one step whenever the program waits. After 60 steps it posts
    // an empty message, so that PrgMsgLoopB has something to return from and the loop below can
    // stop.
    driver::SetIdleHook([&] {
      if (++steps > 60) {
        platform::PostMessageW(main_window_, platform::WM_NULL, 0, 0);
        return;
      }
      // If another window has come to the front, Escape closes it before the main window gets more
      // input.
      if (driver::ActiveWindow() != main_window_) return driver::PressKey(platform::VK_ESCAPE);
      if (steps % 3 == 0) return driver::PressKey(platform::VK_TAB);
      // The clicks wander over the form: x grows by 7 with each step, and y runs through 200
      // places from 120 on. Step 20 clicks at 240, 180, since 20 * 13 % 200 is 60.
      driver::Click(main_window_,
                    {100 + static_cast<int32_t>(steps) * 7, 120 + static_cast<int32_t>(steps) * 13 % 200});
    });
    while (steps <= 60 && PrgMsgLoopB(true, true)) {
    }
    // Both hooks refer to variables of this pass and have to go before those do.
    driver::SetIdleHook({});
    driver::SetModalHook({});
    // A smaller count would mean that the message loop ended by itself before the user was done.
    EXPECT_GT(steps, 60u);
  }
}

}  // namespace
