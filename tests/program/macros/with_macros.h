// A program of the sample in English, and macro-commands to fill it with.
#pragma once

#include "tests/support/database_witness.h"
#include "tests/support/desktop_driver.h"
#include "tests/support/program.h"
#include "zqkrnl/act.h"
#include "zqkrnl/macro.h"

class WithMacros : public WithProgram {
 protected:
  using Texts = std::vector<std::string>;

  void Begin(const char16_t* program = u"CUSTOMERS", const char* user = "BEN") {
    UseLanguage(2);
    ASSERT_EQ(StartProgram(program, user), kSuccess);
    ASSERT_EQ(Boxes(), Texts());
  }
  void BeginAgain(const char16_t* program = u"CUSTOMERS", const char* user = "BEN") {
    NewInstance();
    Begin(program, user);
  }

  static uint32_t Make(const char16_t* name, uint32_t type = kMacroQuery, int32_t scope = kMacroUnsaved,
                       const char16_t* scope_id = u"") {
    uint32_t id = 0;
    EXPECT_EQ(MacroCreateMacroF(name, name, type, scope, scope_id, u" NAME FROM CUSTOMERS", u"Who?", 0, u"",
                                kMacroNew, &id),
              kSuccess);
    return id;
  }
  static uint32_t MakeWithQuestions(const char16_t* name) {
    const uint32_t id = Make(name);
    EXPECT_EQ(MacroCreateMacroFldF(id, u"CITY", 10, u" ", u"Where", u"Lyon", u"TOWN", kAttrRequired, true),
              0u);
    EXPECT_EQ(MacroCreateMacroFldF(id, u"PRICE", 20, u" ", u"From", u"1.5", u"LEAST", 0, true), 0u);
    return id;
  }

  // Returns the unique names of all macro-commands, from the newest.
  static Texts Names() {
    Texts names;
    for (uint32_t id = 0; (id = MacroFindNextMacroU(id));)
      names.push_back(platform::Utf8(MacroGetMacroUniqueNamePsz(id)));
    return names;
  }
  static bool IsInMenu(const char* text) {
    return platform::driver::PrintMenu(MenuGetBarMenuH()).find(text) != std::string::npos;
  }
  static Texts Stored(const char* query) { return Look(kRepository, query); }
  static void ChangeRepository(const char* script) {
    if (server::IsInUse()) {
      ASSERT_EQ(Run(platform::Utf16(script).c_str(), DbVltConnH()), kSuccess);
      ASSERT_EQ(DbConnCommitF(DbVltConnH()), kSuccess);
    } else {
      ASSERT_EQ(siblings::DbRunScript(kRepository, script), u"");
    }
  }
};
