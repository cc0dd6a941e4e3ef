#include "program/settings/saved_settings.h"

#include "platform/desktop/test_hooks.h"
#include "tests/program/settings/with_settings.h"
#include "tests/support/database_witness.h"
#include "zqkrnl/file.h"
#include "zqkrnl/fldprop.h"

namespace {

using siblings::DbOperation;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;

class SavedSettings : public WithSavedSettings {
 protected:
  static void StoreCity(int level, const char* name, const char* city, const char* field = "CITY") {
    ChangeRepository(
        (std::string("INSERT INTO APPIMPANS(APPSYSTNAME,APPNAME,LANGUE,GRPNAME,RIMETHOD,RIACCESS,"
                     "RIRELNAME,QUNAME,RICONST) VALUES('SHOP','CUSTOMERS',2,'CUSTOMER',1,") +
         std::to_string(level) + ",'" + name + "','" + field + "','" + city + "')")
            .c_str());
  }
  static Texts StoredCities() {
    return Stored("SELECT RIACCESS,RIRELNAME,RICONST FROM APPIMPANS WHERE QUNAME='CITY' ORDER BY 1,2");
  }
  void BeginAt(const char16_t* station, const char* user) {
    NewInstance();
    platform::CopyCut(CurrentSettings().station, station);
    Begin(u"CUSTOMERS", user);
  }
};

TEST_F(SavedSettings, TheLowestLevelThatIsMineAppliesFromTheRepositoryAndFromOneFile) {
  StoreCity(kCfgOption, "ANNA", "Option");
  StoreCity(kCfgWorkstation, "DESK", "Desk");
  StoreCity(kCfgUser, "BEN", "Ben");
  StoreCity(kCfgUser, "anna", "Another case");
  StoreCity(kCfgCompanyGroup, "WHATEVER", "Everybody");
  StoreCity(kCfgSystem, "CUSTOMERS", "System");
  const std::tuple<const char16_t*, const char*, const char*> kRuns[] = {
      {u"DESK", "BEN", "Desk"}, {u"TILL", "BEN", "Ben"}, {u"TILL", "ANNA", "Everybody"}};
  for (auto [station, user, city] : kRuns) {
    std::filesystem::remove_all(folder_ / "cache" / "ZQWIN64");
    BeginAt(station, user);
    EXPECT_EQ(DefaultCity(), city);
  }
  // The program's date stays, so the file still counts, and only it has the answers.
  ChangeRepository("DELETE FROM APPIMPANS");
  for (auto [station, user, city] : kRuns) {
    BeginAt(station, user);
    EXPECT_EQ(DefaultCity(), city);
  }
}

TEST_ON_BOTH(SavedSettings, DefaultAnswersAreSavedReplacedAndDeletedForTheNextStart) {
  Begin();
  MakeWithQuestions(u"Q");
  for (const char16_t* city : {u"Lyon", u"L'Haÿ"}) {
    SetDefaultCity(city);
    EXPECT_THAT(Choose(kActSaveDefaultAnswers, kCfgUser),
                ElementsAre("The default answers have been saved."));
  }
  EXPECT_THAT(StoredCities(), ElementsAre("2|BEN|L'Haÿ"));
  EXPECT_THAT(Stored("SELECT COUNT(*) FROM APPIMPANS WHERE GRPNAME LIKE '$%'"), ElementsAre("0"));
  BeginAgain();
  EXPECT_EQ(DefaultCity(), "L'Haÿ");
  EXPECT_EQ(PrgCfgDeleteValDefF(u"customers", kCfgUser, u"BEN"), kSuccess);
  EXPECT_EQ(DbConnCommitF(DbVltConnH()), kSuccess);
  EXPECT_EQ(StoredCities(), Texts());
}

TEST_F(SavedSettings, EverySpellingOfAProgramMeansTheSameOnes) {
  ChangeRepository("UPDATE PROTENTRY SET DEFAULTVAL='5' WHERE ENTRYID='$SAVE_VAL_DEF'");
  for (const char16_t* program : {u"customers", u"CUSTOMERS"}) {
    BeginAgain(program);
    SetDefaultCity(u"Bern");
    Choose(kActSaveDefaultAnswers, kCfgSystem);
  }
  Choose(kActDeleteDefaultAnswers, kCfgSystem);
  BeginAgain(u"CUSTOMERS");
  EXPECT_EQ(DefaultCity(), "");
}

TEST_F(SavedSettings, AnAnswerIsRefusedRatherThanCut) {
  Begin();
  EXPECT_FALSE(ActIsEnableB(ActFindActionByIdH(0, kActSavePrintSettings))) << "the program has no report";
  const auto save = [&](size_t length) {
    const std::u16string text(length, u'x');
    _FldS* note = FldGrpFindFldH(u"CUSTOMER", u"NOTE");
    EXPECT_EQ(FldChgDefValMethodF(note, 1, text.c_str(), u"", 0, 0, nullptr, 0), kSuccess);
    return Choose(kActSaveDefaultAnswers, kCfgUser);
  };
  EXPECT_THAT(save(81), ElementsAre(HasSubstr("NOTE"), HasSubstr("not")));
  EXPECT_THAT(save(80), ElementsAre(HasSubstr("have been saved")));
}

TEST_F(SavedSettings, AnOptionAppliesOnlyOnRequest) {
  Begin();
  SetDefaultCity(u"Leeds");
  Choose(kActSaveDefaultAnswers, kCfgOption, u"o'north");
  EXPECT_THAT(StoredCities(), ElementsAre("0|O'NORTH|Leeds"));
  BeginAgain();
  EXPECT_EQ(DefaultCity(), "");
  EXPECT_THAT(Choose(kActLoadDefaultAnswers, kCfgOption),
              ElementsAre("The default answers have been loaded."));
  EXPECT_EQ(DefaultCity(), "Leeds");
  EXPECT_THAT(Choose(kActDeleteDefaultAnswers, kCfgOption),
              ElementsAre("The default answers have been deleted."));
  EXPECT_EQ(StoredCities(), Texts());
}

TEST_F(SavedSettings, ARefusedStatementLeavesTheOldRowsWhole) {
  Begin();
  SetDefaultCity(u"Old");
  Choose(kActSaveDefaultAnswers, kCfgUser);
  const Texts before = Stored("SELECT * FROM APPIMPANS");
  SetDefaultCity(u"New");
  for (uint32_t pass = 0;; ++pass) {
    siblings::DbTest().failures = {{DbOperation::kExecute, pass, {kSqlExecuteError, 1, u"refused"}}};
    const Texts told = Choose(kActSaveDefaultAnswers, kCfgUser);
    if (!siblings::DbTest().failures.empty()) break;
    ASSERT_THAT(told, Contains("The default answers have not been saved.")) << pass;
    ASSERT_EQ(Stored("SELECT * FROM APPIMPANS"), before) << pass;
  }
  siblings::DbTest().failures.clear();
  EXPECT_THAT(StoredCities(), ElementsAre("2|BEN|New"));
}

TEST_F(SavedSettings, AFieldThatIsGoneDisturbsNobody) {
  StoreCity(kCfgSystem, "CUSTOMERS", "x", "GONE");
  StoreCity(kCfgSystem, "CUSTOMERS", "Lyon");
  UseLanguage(2);
  EXPECT_EQ(StartProgram(u"CUSTOMERS"), kSuccess);
  EXPECT_EQ(Boxes(), Texts());
  EXPECT_EQ(DefaultCity(), "Lyon");
}

TEST_F(SavedSettings, AFieldThatHasBecomeTooShortTakesNoAnswer) {
  StoreCity(kCfgUser, "BEN", "");
  constexpr const char* kCases[][3] = {{"ANSMAXCHR=4", "Lyon", "Lyon"},
                                       {"ANSMAXCHR=3", "Lyon", ""},
                                       {"ANSMAXCHR=30", "Lyon", "Lyon"},
                                       {"ANSMAXCHR=5,QUTYPE=7", "12:30:00", "12:30"}};  // shows no seconds
  for (auto [definition, stored, answer] : kCases) {
    ChangeRepository((std::string("UPDATE SYSTQUEST SET ") + definition + " WHERE QUNAME='CITY'").c_str());
    ChangeRepository((std::string("UPDATE APPIMPANS SET RIFLAGS=1,RICONST='") + stored + "'").c_str());
    std::filesystem::remove_all(folder_ / "cache");
    BeginAgain();
    EXPECT_EQ(DefaultCity(), answer) << definition;
    EXPECT_FALSE(FldIsVisibleB(City())) << "the user has hidden it";
  }
}

TEST_F(SavedSettings, AnAnswerMayLeaveOutTheLiteralsOfItsMask) {
  for (const char16_t* typed : {u"AB-1234", u"AB1234"}) {
    Begin();
    _FldS* product = FldGrpFindFldH(u"STANDINGORDER", u"PRODUCT_ID");
    ASSERT_EQ(FldChgDefValMethodF(product, 1, typed, u"", 0, 0, nullptr, 0), kSuccess);
    Choose(kActSaveDefaultAnswers, kCfgUser);
    BeginAgain();
    char16_t answer[81] = {};
    EXPECT_EQ(FldGetDefValF(nullptr, FldGrpFindFldH(u"STANDINGORDER", u"PRODUCT_ID"), answer), kSuccess);
    EXPECT_EQ(platform::Utf8(platform::TrimRight(answer)), "AB-1234") << platform::Utf8(typed);
    NewInstance();
  }
}

TEST_F(SavedSettings, PrintDefinitionsComeBackOnRequestAndAtTheStart) {
  Begin();
  const auto product = [] { return FldGrpFindFldH(u"STANDINGORDER", u"PRODUCT_ID"); };
  const auto layout = [&] {
    uint32_t position = 0;
    FldGetLogPosF(product(), &position);
    return std::tuple(FldGetValDispSizeU(product()), position, FldIsVisibleB(product()));
  };
  EXPECT_EQ(PrgCfgLoadPrtDefFromVltF(u"CUSTOMERS", kCfgUser, u"BEN"), kNotFound);
  ASSERT_EQ(FldSetValDispSizeF(product(), 3) | FldChgFldLogPosF(product(), 555) |
                FldChgUserVisibleFlagF(product(), false),
            kSuccess);
  for (int round = 0; round < 2; ++round)
    EXPECT_EQ(PrgCfgSavePrtDefF(u"CUSTOMERS", kCfgUser, u"BEN", u"STANDINGORDER"), kSuccess);
  EXPECT_EQ(DbConnCommitF(DbVltConnH()), kSuccess);
  for (int start = 0; start < 2; ++start) {
    std::filesystem::remove_all(folder_ / "cache" / (start ? "nothing" : "ZQWIN64"));
    BeginAgain();
    EXPECT_EQ(layout(), std::tuple(3u, 555u, false));
  }
  BeginAgain(u"CUSTOMERS", "ANNA");
  EXPECT_TRUE(FldIsVisibleB(product()));
  EXPECT_EQ(PrgCfgLoadPrtDefFromVltF(u"CUSTOMERS", kCfgUser, u"BEN"), kSuccess);
  EXPECT_EQ(layout(), std::tuple(3u, 555u, false));
  EXPECT_EQ(PrgCfgDeletePrtDefF(u"CUSTOMERS", kCfgUser, u"BEN") | DbConnCommitF(DbVltConnH()), kSuccess);
  EXPECT_EQ(Stored("SELECT * FROM APPPRTDEF"), Texts());
}

TEST_F(SavedSettings, ThePrintGroupsLayoutIsSavedLoadedAndDeletedFromTheMenu) {
  ChangeRepository("UPDATE SYSTAPP SET APPDEFIMP='STANDINGORDER' WHERE APPNAME='CUSTOMERS'");
  Begin();
  _FldS* price = FldGrpFindFldH(u"STANDINGORDER", u"PRICE");
  FldSetValDispSizeF(price, 4);
  EXPECT_THAT(Choose(kActSavePrintSettings, kCfgOption, u"narrow"), ElementsAre(HasSubstr("has been saved")));
  FldSetValDispSizeF(price, 9);
  EXPECT_THAT(Choose(kActLoadPrintSettings, kCfgOption), ElementsAre(HasSubstr("has been loaded")));
  EXPECT_EQ(FldGetValDispSizeU(price), 4u);
  EXPECT_THAT(Choose(kActDeletePrintSettings, kCfgOption), ElementsAre(HasSubstr("has been deleted")));
  EXPECT_EQ(Stored("SELECT * FROM APPPRTDEF"), Texts());
}

TEST_F(SavedSettings, TheLayoutOfToolsTakesThePlaceOfAScreenFormat) {
  ChangeRepository(
      "INSERT INTO APPSCRFORMAT(APPSYSTNAME,APPNAME,SFACCESS,SFRELNAME) VALUES('SHOP','CUSTOMERS',2,'BEN')");
  Begin();
  EXPECT_THAT(Choose(kActSaveToolFormats, kCfgUser), ElementsAre("The layout has been saved."));
  EXPECT_EQ(Stored("SELECT * FROM APPSCRFORMAT"), Texts());
}

TEST_F(SavedSettings, TheScreenFormatIsAnsweredInPixels) {
  ChangeRepository(
      "INSERT INTO APPSCRFORMAT VALUES('SHOP','CUSTOMERS',2,'BEN',60,1,7,3, -1,8, 4,0, 9,9, 0,0,0,0,0,0, "
      "-1,16, 8,-8)");
  uint32_t v[13] = {};
  const auto ask = [&] {
    return PrgCfgGetWndPosSetF(v, v + 1, v + 2, v + 3, v + 4, v + 5, v + 6, v + 7, v + 8, v + 9, v + 10,
                               v + 11, v + 12);
  };
  Begin(u"CUSTOMERS", "ANNA");
  EXPECT_EQ(ask(), kNotFound);
  BeginAgain();
  platform::driver::SetDialogBaseUnits(8, 24);
  EXPECT_EQ(ask(), kSuccess);
  EXPECT_THAT(v, ElementsAre(60, 1, 7, 3, 9, -1u, 24, 8, 0, -2u, 48, 16, -24u));
  EXPECT_EQ(PrgCfgDelScrFormatFromVltF(u"CUSTOMERS", kCfgUser, u"BEN") | DbConnCommitF(DbVltConnH()),
            kSuccess);
  EXPECT_EQ(Stored("SELECT * FROM APPSCRFORMAT"), Texts());
}

TEST_F(SavedSettings, ADamagedSectionAppliesNothingAndTextsEndInTheirRoom) {
  Begin();
  struct {
    uint32_t mark = 1;
    char record[sizeof(_ValDefCfgS)];
    uint32_t end = 0;
  } section;
  _ValDefCfgS record = {{kCfgSystem, u"", 0, nullptr}, u"CUSTOMER", u"NOTE", 1, u"", u"", 0, u"", 0, 0, 0};
  std::ranges::fill(record.constant, u'x');
  std::ranges::fill(record.source, u'y');
  std::ranges::fill(record.step_text, u'z');
  std::memcpy(section.record, &record, sizeof record);
  const auto read = [&](size_t size) {
    std::ofstream(folder_ / "section").write(reinterpret_cast<const char*>(&section), size);
    _BufFileS* file = FileOpenFileExH(u"D:\\section", kFileRead, nullptr);
    const ResultCode result = PrgCfgLoadValDefFromUVltF(file);
    FileCloseFileF(file);
    return result;
  };
  _FldS* note = FldGrpFindFldH(u"CUSTOMER", u"NOTE");
  for (size_t size : {2, 4, 300, 612, 615}) EXPECT_EQ(read(size), kBadRecord) << size;
  EXPECT_EQ(DefaultOf(note), "");
  EXPECT_EQ(read(sizeof section), kSuccess);
  EXPECT_EQ(DefaultOf(note), std::string(80, 'x'));
}

}  // namespace
