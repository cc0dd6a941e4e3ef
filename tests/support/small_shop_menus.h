// The sample's standard actions and menu items, from its repository.
#pragma once

#include "tests/support/database_witness.h"
#include "tests/support/new_action.h"
#include "tests/support/shown_boxes.h"
#include "tests/support/small_shop.h"
#include "zqkrnl/env.h"
#include "zqkrnl/menu.h"

// Builds on the small shop a module named as the kernel's common one and a private module
// "Orders", so that a test can load the repository's actions and menu items with Load and then
// create the menu bar with BuildBar. A message box that the test hasn't taken makes it fail at the
// end.
class WithSampleMenus : public WithSmallShop {
 protected:
  void SetUp() override {
    WithSmallShop::SetUp();
    UseLanguage(2);
    common_ = NewModule(kKernelModuleName, kModuleCommon, kKernelSystemName);
    own_ = NewModule(u"Orders", kModulePrivate);
    // Each statement is read from the repository's own texts and kept as an SQL command in the
    // common module, before Load is called.
    for (const char16_t* name : {u"$READACTION", u"$READMITEM"}) {
      siblings::DbCursor cursor;
      siblings::DbText<1000> command;
      ASSERT_EQ(cursor.Open(DbVltConnH(), u"SELECT STRDESC FROM APPSTR WHERE STRNAME=:1"), kSuccess);
      ASSERT_EQ(cursor.Bind(u":1", name) | cursor.Define(1, command), kSuccess);
      ASSERT_EQ(DbFetchF(cursor), kSuccess);
      ASSERT_EQ(AtomAddAtomF(common_, name, 0, command.Cut(), kAtomSqlCommand, 2), kSuccess);
    }
  }
  void TearDown() override { EXPECT_EQ(boxes_.TakeTexts(), std::vector<std::string>()); }

  // A failed assertion leaves only this helper; the test itself goes on.
  static void Change(const char* script) { ASSERT_EQ(siblings::DbRunScript(kRepository, script), u""); }
  void Load() {
    ASSERT_EQ(ActModLoadAllActionFromVltF(common_, nullptr, nullptr, EnvGetCurLangU(), 0), kSuccess);
    ASSERT_EQ(MenuLoadItemsFromVltF(common_), kSuccess);
  }
  static void BuildBar() {
    ASSERT_EQ(MenuRealizeF(), kSuccess);
    ASSERT_EQ(MenuCreateBarMenuF(kBarMenuName), kSuccess);
  }

  ShownBoxes boxes_;
  _ModuleS *common_ = nullptr, *own_ = nullptr;
};
