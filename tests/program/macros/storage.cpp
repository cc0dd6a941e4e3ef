#include "tests/program/macros/with_macros.h"
#include "tests/support/database_witness.h"
#include "zqkrnl/file.h"
#include "zqkrnl/flddefault.h"
#include "zqkrnl/fldprop.h"

namespace {

using siblings::DbOperation;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::UnorderedElementsAre;

class MacroStorage : public WithMacros {
 protected:
  void SetUp() override {
    WithMacros::SetUp();
    Begin();
  }

  static uint32_t Saved(const char16_t* name, int32_t scope = kMacroScopeSystem, const char16_t* id = u"",
                        const char16_t* program = u"customers") {
    const uint32_t menu_id = MakeWithQuestions(name);
    EXPECT_EQ(MacroSaveAMacroInVltF(menu_id, program, scope, id), kSuccess);
    return menu_id;
  }

  static Texts Everything() {
    return Stored(
        "SELECT APPNAME||MACRONAME||MACROACCESS FROM APPMACRO UNION ALL SELECT APPNAME||QUNAME FROM "
        "APPMACROQUEST "
        "UNION ALL SELECT APPMODIF FROM SYSTAPP");
  }

  // Returns "argument|prompt|default|required" for each question.
  static Texts Questions(const char16_t* name) {
    Texts texts;
    for (uint32_t i = 0; _MacroQuestS* question = MacroArgGetNArgH(MacroFindMacroByNameU(name), i); ++i) {
      _FldS* field = MacroArgGetFldH(question);
      const char16_t* prompt = u"";
      char16_t answer[100] = u"";
      FldGetPromptTxtF(field, &prompt);
      FldGetDefValF(nullptr, field, answer);
      texts.push_back(platform::Utf8(MacroArgGetNamePsz(question)) + "|" + platform::Utf8(prompt) + "|" +
                      platform::Utf8(platform::TrimRight(answer)) + (FldIsValRequiredB(field) ? "|1" : "|0"));
    }
    return texts;
  }

  std::string Section() {
    _BufFileS* file = FileOpenFileExH(u"D:\\section", kFileCreate, nullptr);
    EXPECT_EQ(MacroWriteAllToFileF(file), kSuccess);
    FileCloseFileF(file);
    std::ifstream bytes(folder_ / "section");
    return {std::istreambuf_iterator<char>(bytes), {}};
  }
  ResultCode ReadSection(const std::string& bytes) {
    std::ofstream(folder_ / "section") << bytes;
    _BufFileS* file = FileOpenFileExH(u"D:\\section", kFileRead, nullptr);
    const ResultCode result = MacroReadAllFromFileF(file);
    FileCloseFileF(file);
    return result;
  }
};

TEST_F(MacroStorage, EachStartHasItsOwnFromTheRepositoryAndFromTheFile) {
  UseNumberLocale(u"$", u',', u'.');
  Saved(u"Ben's", kMacroScopeUser, u"BEN");
  Saved(u"Anna's", kMacroScopeUser, u"ANNA");
  Saved(u"Everybody's");
  Saved(u"Option", kMacroScopeOption, u"SPRING");
  EXPECT_EQ(MacroGetNbOfUnsavedMacroU(), 0u);
  EXPECT_THAT(Stored("SELECT DISTINCT QUDEFANS FROM APPMACROQUEST"), UnorderedElementsAre("Lyon", "1.5"));

  ChangeRepository("UPDATE SYSTAPP SET APPMODIF='2025-01-01 00:00:00'");  // long enough ago for a file
  BeginAgain();
  EXPECT_THAT(Names(), ElementsAre("Everybody's", "Ben's"));
  EXPECT_THAT(Questions(u"Ben's"), ElementsAre("TOWN|Where|Lyon|1", "LEAST|From|1.5|0"));
  ChangeRepository("DELETE FROM APPMACRO WHERE MACROACCESS>0");  // the file still has them
  BeginAgain(u"CUSTOMERS", "ANNA");
  EXPECT_THAT(Names(), ElementsAre("Everybody's", "Anna's"));
  EXPECT_THAT(Questions(u"Anna's"), ElementsAre("TOWN|Where|Lyon|1", "LEAST|From|1.5|0"));
  EXPECT_EQ(platform::Utf8(MacroGetMacroSqlCmdPsz(MacroFindNextMacroU(0))), " NAME FROM CUSTOMERS");
  EXPECT_TRUE(IsInMenu("Anna's") && !IsInMenu("Ben's"));

  ChangeRepository("UPDATE APPMACROQUEST SET QUSTATE=NULL");
  EXPECT_EQ(MacroReadScopeMacrosFromVltF(u"shop", u"customers", kMacroScopeOption, u"SPRING"), kSuccess);
  EXPECT_THAT(Questions(u"Option"), ElementsAre("TOWN|Where|Lyon|1", "LEAST|From|1.5|1"));
}

TEST_F(MacroStorage, OnlyANewOneTakesTheNextFreeName) {
  const uint32_t id = Saved(u"Mine");
  MacroSetMacroSqlCmdF(id, u" WHERE 1=2");
  EXPECT_EQ(MacroSaveAMacroInVltF(id, u"customers", kMacroScopeSystem, u""), kSuccess);
  // Saving under that name would take the search from whoever has it there.
  EXPECT_EQ(MacroSaveAMacroInVltF(id, u"CUSTOMERS", kMacroScopeUser, u"BEN"), kAlreadyExists);
  EXPECT_THAT(Stored("SELECT MACROSQLCMD FROM APPMACRO"), ElementsAre(" WHERE 1=2"));
  Saved(u"Mine");
  EXPECT_THAT(Stored("SELECT MACROUNIQUENAME FROM APPMACRO"), UnorderedElementsAre("Mine", "Mine 2"));
}

TEST_F(MacroStorage, OneIsSavedOnlyForSomebody) {
  const uint32_t id = Make(u"Mine");
  EXPECT_EQ(MacroUpdateMacroInVltF(id), kBadParameter);
  EXPECT_EQ(MacroGetStateU(id), kMacroNew);
  EXPECT_EQ(MacroSetMacroScopeU(id, kMacroScopeSystem), kSuccess);
  EXPECT_EQ(MacroUpdateMacroInVltF(id), kSuccess);
  BeginAgain();
  EXPECT_THAT(Names(), ElementsAre("Mine"));
}

TEST_F(MacroStorage, TheFileKeepsTheirOrder) {
  for (const char16_t* name : {u"A", u"B", u"C"}) Saved(name);
  ChangeRepository("UPDATE SYSTAPP SET APPMODIF='2025-01-01 00:00:00'");
  BeginAgain();
  const Texts names = Names();
  EXPECT_EQ(names.size(), 3u);
  BeginAgain();
  EXPECT_EQ(Names(), names);
}

TEST_F(MacroStorage, DefaultAnswersMeanTheSameInEveryLocale) {
  const auto use_comma_locale = [] {
    UseDateLocale(2, u'.', u':');
    UseNumberLocale(u"$", u',', u'.');
  };
  use_comma_locale();
  const uint32_t id = Make(u"M");
  MacroCreateMacroFldF(id, u"SINCE", 10, u" ", u"Since", u"03.04.2024", u"A", 0, true);
  MacroCreateMacroFldF(id, u"PRICE", 20, u" ", u"From", u"1.234,5", u"B", 0, true);
  ASSERT_EQ(MacroSaveAMacroInVltF(id, u"CUSTOMERS", kMacroScopeSystem, u""), kSuccess);
  EXPECT_THAT(Stored("SELECT QUDEFANS FROM APPMACROQUEST"), UnorderedElementsAre("2024/04/03", "1234.5"));

  ChangeRepository("UPDATE SYSTAPP SET APPMODIF='2025-01-01 00:00:00'");
  BeginAgain();
  UseDateLocale(3, u'/', u':');
  EXPECT_THAT(Questions(u"M"), UnorderedElementsAre("A|Since|04/03/2024|0", "B|From|1234.5|0"));
  ChangeRepository("DELETE FROM APPMACRO");  // the file still has them, and serves everybody
  BeginAgain();
  use_comma_locale();
  EXPECT_THAT(Questions(u"M"), UnorderedElementsAre("A|Since|03.04.2024|0", "B|From|1234,5|0"));
  FldSetDefValF(MacroArgGetFldH(MacroArgFindByNameH(MacroFindMacroByNameU(u"M"), u"A")), u"05.06.2024");
  EXPECT_THAT(Questions(u"M"), Contains("A|Since|05.06.2024|0")) << "as earlier releases saved it";
}

TEST_F(MacroStorage, AStartThatWritesNoFileKeepsNobodyElses) {
  Saved(u"Anna's", kMacroScopeUser, u"ANNA");
  NewInstance();
  CurrentSettings().micro_repository_paths[0] = 0;
  Begin();
  EXPECT_EQ(Names(), Texts());
}

TEST_F(MacroStorage, ANameBelongsToOneProgram) {
  MacroDelMacroF(Saved(u"$City", kMacroScopeSystem, u"", u"ORDERS"));
  const uint32_t own = Saved(u"$City");
  EXPECT_EQ(MacroDelMacroFromVltF(own), kSuccess);
  EXPECT_THAT(Stored("SELECT APPNAME FROM APPMACRO UNION ALL SELECT APPNAME FROM APPMACROQUEST"),
              ElementsAre("ORDERS", "ORDERS", "ORDERS"));
  MacroDelAllMacroF();
  EXPECT_EQ(MacroReadAllFromVltF(u"SHOP", u"ORDERS"), kSuccess);
  EXPECT_EQ(Questions(u"$City").size(), 2u);
}

// Each user sees only his own search.
TEST_ON_BOTH(MacroStorage, UsersKeepSearchesOfOneName) {
  const std::u16string long_name(32, u'N');
  for (const char* user : {"ANNA", "BEN", "ANNA"}) {
    BeginAgain(u"CUSTOMERS", user);
    MacroDelAllMacroF();
    for (const char16_t* name : {u"$City", long_name.c_str()})
      Saved(name, kMacroScopeUser, platform::Utf16(user).c_str());
  }
  EXPECT_THAT(Stored("SELECT MACROUNIQUENAME||MACRORELNAME FROM APPMACRO WHERE MACRONAME='$City'"),
              UnorderedElementsAre("$CityANNA", "$City 2BEN", "$City 3ANNA"));
  EXPECT_THAT(Stored("SELECT COUNT(*) FROM APPMACROQUEST"), ElementsAre("12"));
  BeginAgain(u"CUSTOMERS", "BEN");
  EXPECT_EQ(Names().size(), 2u);
  EXPECT_EQ(Questions(u"$City 2").size(), 2u);
}

TEST_F(MacroStorage, WhicheverStatementIsRefusedTheOldRowsAreWhole) {
  const uint32_t fresh = MakeWithQuestions(u"Fresh"), old = Saved(u"Old");
  MacroSetMacroNameF(old, u"Renamed");
  const std::function<ResultCode()> operations[] = {
      [&] { return MacroSaveAMacroInVltF(fresh, u"CUSTOMERS", kMacroScopeUser, u"BEN"); },
      [&] { return MacroUpdateMacroInVltF(old); }, [&] { return MacroDelMacroFromVltF(old); }};
  const auto states = [&] {
    return std::tuple(MacroGetMacroScopeU(fresh), MacroGetStateU(fresh), MacroGetStateU(old));
  };
  for (const auto& operation : operations) {
    ChangeRepository("UPDATE SYSTAPP SET APPMODIF='2024-01-01 00:00:00'");
    const Texts rows = Everything();
    const auto before = states();
    const auto fails_at = [&](DbOperation step, uint32_t pass) {
      siblings::DbTest().failures = {{step, pass, {kSqlExecuteError, 1, u"refused"}}};
      if (operation() == kSuccess) return false;
      EXPECT_NE(Boxes(), Texts()) << pass;
      EXPECT_FALSE(DbConnIsWorkB(DbVltConnH()));
      EXPECT_EQ(Everything(), rows);
      EXPECT_EQ(states(), before);
      return true;
    };
    EXPECT_TRUE(fails_at(DbOperation::kCommit, 0));
    uint32_t pass = 0;
    while (pass < 20 && fails_at(DbOperation::kExecute, pass)) ++pass;
    EXPECT_GE(pass, 3u);
    EXPECT_EQ(std::exchange(siblings::DbTest().failures, {}).size(), 1u) << "a failure ended as a success";
    EXPECT_NE(Everything(), rows);
  }
  EXPECT_THAT(Stored("SELECT MACRONAME,MACRORELNAME FROM APPMACRO"), ElementsAre("Fresh|BEN"));
}

TEST_F(MacroStorage, AStatementThatWouldComeBackCutIsNotSaved) {
  const uint32_t id = Make(u"Long", kMacroDelete);
  MacroSetMacroSqlCmdF(id, (std::u16string(8190, u' ') + u"1=1 AND 1=0").c_str());
  EXPECT_EQ(MacroSaveAMacroInVltF(id, u"CUSTOMERS", kMacroScopeSystem, u""), kValueTruncated);
  EXPECT_EQ(Stored("SELECT 1 FROM APPMACRO"), Texts());
}

TEST_ON_BOTH(MacroStorage, OneThatAsksForALostFieldTellsSoUntilTheFieldIsBack) {
  constexpr std::pair<const char16_t*, uint32_t> kKinds[] = {
      {u"Query", kMacroQuery}, {u"Update", kMacroUpdate}, {u"Simple", kMacroSimpleSelection}};
  for (auto [name, type] : kKinds) {
    const uint32_t id = Make(name, type);
    MacroCreateMacroFldF(id, u"PRICE", 10, u" ", u"From", u"", u"LEAST", 0, true);
    MacroCreateMacroFldF(id, u"CITY", type == kMacroSimpleSelection ? 5 : 20, u" ", u"City", u"", u"TOWN", 0,
                         true);
    EXPECT_EQ(MacroSaveAMacroInVltF(id, u"CUSTOMERS", kMacroScopeUser, u"ANNA"), kSuccess);
  }
  const auto rename_city_in = [](std::initializer_list<std::string> tables, const char* date) {
    for (const std::string& table : tables)
      ChangeRepository(("UPDATE " + table + " SET QUNAME='TOWN' WHERE QUNAME='CITY'").c_str());
    ChangeRepository(("UPDATE SYSTAPP SET APPMODIF='" + std::string(date) + "'").c_str());
  };
  const auto rows = [] { return Stored("SELECT * FROM APPMACRO,APPMACROQUEST ORDER BY 1,2,3,4,5"); };
  rename_city_in({"SYSTQUEST", "SYSTQUESTTXT", "APPQUEST", "APPQUESTTXT"}, "2025-01-01 00:00:00");
  const Texts stored = rows();
  for (const char* start : {"from the repository", "from the local copy"}) {
    SCOPED_TRACE(start);
    BeginAgain(u"CUSTOMERS", "BEN");
    EXPECT_EQ(Names(), Texts());
    BeginAgain(u"CUSTOMERS", "ANNA");
    for (auto [name, type] : kKinds) {
      const uint32_t id = MacroFindMacroByNameU(name);
      EXPECT_EQ(MacroGetMacroTypeU(id), type);
      PrgProcessActionL(id, 0);
      EXPECT_THAT(Boxes(), ElementsAre(HasSubstr("field"))) << platform::Utf8(name);
      MacroSetMacroDescF(id, u"Changed");
      EXPECT_NE(MacroUpdateMacroInVltF(id), kSuccess);
      EXPECT_EQ(rows(), stored);
      Boxes();
    }
  }
  EXPECT_EQ(MacroDelMacroFromVltF(MacroFindMacroByNameU(u"Simple")), kSuccess);
  rename_city_in({"APPMACROQUEST"}, "2025-01-02 00:00:00");
  BeginAgain(u"CUSTOMERS", "ANNA");
  EXPECT_THAT(Names(), UnorderedElementsAre("Query", "Update"));
  EXPECT_THAT(Questions(u"Update"), ElementsAre("LEAST|From||0", "TOWN|City||0"));
}

TEST_F(MacroStorage, OneWithoutAMenuIsReportedAndTheRestIsRead) {
  Saved(u"First");
  MacroSetMacroTypeF(Saved(u"Homeless"), kMacroUpdate);
  const std::string section = Section();
  MacroDelAllMacroF();
  ChangeRepository(
      "DELETE FROM APPMITEM WHERE ACTNAME='$MENU_RECORD' OR MITEMFATHER IN ('$MENU_RECORD','$MENU_UPDATE');"
      "UPDATE APPMACRO SET MACROTYPE=2 WHERE MACRONAME='Homeless'");
  NewInstance();
  std::filesystem::remove_all(folder_ / "cache");
  UseLanguage(2);
  EXPECT_EQ(StartProgram(u"CUSTOMERS"), kSuccess);
  EXPECT_THAT(Boxes(), Contains(HasSubstr("'Homeless'")));
  EXPECT_THAT(Names(), UnorderedElementsAre("First", "Homeless"));

  MacroDelAllMacroF();
  EXPECT_EQ(ReadSection(section), kSuccess);
  EXPECT_THAT(Boxes(), ElementsAre(HasSubstr("'Homeless'")));
  EXPECT_THAT(Names(), ElementsAre("Homeless", "First"));
  EXPECT_EQ(Questions(u"Homeless").size(), 2u);
}

TEST_F(MacroStorage, ADamagedSectionLeavesNothingBehind) {
  const uint32_t fields = FldGetNbOfFldU();
  MakeWithQuestions(u"Towns");
  const std::string whole = Section();
  MacroDelAllMacroF();
  constexpr size_t kFirstQuestion = 4 + 272 + 4 + 2 * 20 + 4 + 2 * 4;
  EXPECT_EQ(whole.substr(0, 6), std::string("\1\2\0\0T\0", 6));
  EXPECT_EQ(whole.substr(kFirstQuestion, 6), std::string("\2\2\0\0C\0", 6));

  for (size_t place = 0; place < whole.size(); place += place < kFirstQuestion + 8 ? 1 : 7) {
    EXPECT_NE(ReadSection(whole.substr(0, place)), kSuccess) << place;
    EXPECT_EQ(MacroGetCountU(), 0u);
    std::string changed = whole;
    changed[place] ^= 0x7F;
    if (ReadSection(changed) == kSuccess) MacroDelAllMacroF();
    ASSERT_EQ(FldGetNbOfFldU(), fields) << place;
  }
}

}  // namespace
