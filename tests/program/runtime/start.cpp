#include "fields/definitions/field.h"
#include "siblings/forms.h"
#include "tests/siblings/scripted_supervisor.h"
#include "tests/support/database_witness.h"
#include "tests/support/program.h"
#include "zqkrnl/act.h"
#include "zqkrnl/atom.h"
#include "zqkrnl/cardstd.h"
#include "zqkrnl/connection.h"
#include "zqkrnl/fldsql.h"
#include "zqkrnl/macro.h"
#include "zqkrnl/prgload.h"
#include "zqkrnl/wutsupervisor.h"

namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

std::vector<uint32_t> life_events;
uint32_t refused_event;

void NoteLife(uint32_t event, void*, void*, uint64_t* answer) {
  for (uint32_t known :
       {kEventVariablesInit, kEventProgramInit, kEventProgramStarting, kEventBeforeClose, kEventProgramEnd}) {
    if (event == known) life_events.push_back(event);
  }
  if (event == refused_event) *answer = kProgrammerRefused;
}

class ProgramStart : public WithProgram {
 protected:
  static void Change(const char* script) { ASSERT_EQ(siblings::DbRunScript(kRepository, script), u""); }
  // Returns the text of a packet that the supervisor was sent.
  static std::string Sent(const siblings::ScriptedSupervisor& supervisor, uint32_t code) {
    for (const auto& request : supervisor.requests) {
      if (request.kind == 'P' && request.code == code)
        return platform::Utf8(reinterpret_cast<const char16_t*>(request.data.data()));
    }
    return "none";
  }
};

TEST_ON_BOTH(ProgramStart, RunsEachOfTheSamplesProgramsFromItsBeginningToItsEnd) {
  for (const char16_t* program : {u"ORDERS", u"CUSTOMERS", u"PRODUCTS"}) {
    NewInstance();
    life_events.clear();
    PrgRegisterEventHandlerP(NoteLife);
    ASSERT_EQ(StartProgram(program), kSuccess) << testing::PrintToString(Boxes());
    EXPECT_TRUE(PrgIsStartedB());
    EXPECT_NE(PrgGetStdVFormHndH(), nullptr);
    EXPECT_TRUE(PrgCloseB(main_window_, 0));
    EXPECT_THAT(life_events, ElementsAre(kEventVariablesInit, kEventProgramInit, kEventProgramStarting,
                                         kEventBeforeClose, kEventProgramEnd));
    EXPECT_THAT(Boxes(), IsEmpty());
    EndProgram();
    EXPECT_EQ(DbConnNextH(nullptr), nullptr);
  }
}

TEST_F(ProgramStart, ADamagedCopyOfTheRightsLocksNobodyOut) {
  PrgSetBatchModeV(kBatchNoInterface);
  ASSERT_EQ(StartProgram(u"ORDERS"), kSuccess);
  const std::filesystem::path path = folder_ / "cache/ZQWIN64/TALVIK32.DAU";
  std::ifstream file(path, std::ios::binary);
  const std::string sound(std::istreambuf_iterator<char>(file), {});
  for (size_t at = 36; at < sound.size(); at += sound.size() / 40) {
    std::string damaged = sound;
    damaged[at] ^= 1;
    std::ofstream(path, std::ios::binary) << damaged;
    NewInstance();
    PrgSetBatchModeV(kBatchNoInterface);
    EXPECT_EQ(StartProgram(u"ORDERS"), kSuccess) << at;
    Boxes();
  }
}

TEST_F(ProgramStart, ThatFailsAtAnyStepLeavesNothingOpenAndTheWindowUsable) {
  const struct {
    const char16_t* program;
    const char *user, *change;
    uint32_t refused;
    ResultCode result;
    const char* told;
  } cases[] = {
      {u"ORDERS", "NOBODY", "", 0, kUserCanceled, nullptr},
      {u"UNKNOWN", "BEN", "", 0, kAlreadyShown, "UNKNOWN from the system SHOP is not defined"},
      {u"ORDERS", "BEN", "", kEventProgramInit, kPrgStartRefused, nullptr},
      {u"CUSTOMERS", "BEN", "DELETE FROM SYSTAPPTXT WHERE APPNAME='CUSTOMERS'", 0, kAlreadyShown,
       "in English"},
      {u"ORDERS", "BEN", "UPDATE SYSTAPP SET APPDEFQH='TYPO',APPMODIF='2025-01-01 00:00:00'", 0,
       kAlreadyShown, "TYPO"},
      {u"ORDERS", "BEN", "DELETE FROM PROTASSIGN WHERE ENTRYID='$EXEC_PROG'", 0, kAlreadyShown,
       "rights to execute"},
      {u"ORDERS", "BEN", "DELETE FROM PROTASSIGN WHERE ENTRYID='$LOGIN'", 0, kAlreadyShown, "rights to log"},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    NewInstance();
    std::filesystem::remove_all(folder_ / "cache" / "ZQWIN64");
    Change(c.change);
    refused_event = c.refused;
    PrgRegisterEventHandlerP(NoteLife);
    EXPECT_EQ(StartProgram(c.program, c.user), c.result);
    if (c.told) {
      EXPECT_THAT(Boxes(), ElementsAre(HasSubstr(c.told)));
    }
    EXPECT_FALSE(PrgIsStartedB());
    EXPECT_EQ(DbConnNextH(nullptr), nullptr);
    EXPECT_TRUE(platform::IsWindowEnabled(main_window_));
    EXPECT_FALSE(WutIsWaitCursorOnB());
  }
}

TEST_F(ProgramStart, AsksForTheLoginAgainAfterARefusedOneOnTheHostsOwnConnections) {
  for (int attempt = 0; attempt < 2; ++attempt) EXPECT_EQ(StartProgram(u"ORDERS", "NOBODY"), kUserCanceled);
  EXPECT_TRUE(DbConnIsValidB(connection_));
}

// A host with a database for each company logs the user in, and then names the data.
TEST_ON_BOTH(ProgramStart, OpensTheDataOfTheCompanyThatWasChosenInTheLogin) {
  for (const char16_t* company : {u"NORTH", u"SOUTH"}) {
    const std::u16string path = u"D:\\" + std::u16string(company) + u".db";
    ASSERT_EQ(siblings::DbRunScript(path.c_str(), Script("tests/support/shop/data.sql")), u"");
    ASSERT_EQ(
        siblings::DbRunScript(path.c_str(), "UPDATE CUSTOMERS SET NAME='" + platform::Utf8(company) + "'"),
        u"");
    if (server::IsInUse()) server::CopyFile(path.c_str());
    NewInstance();
    const _CatEntryS entry = Entry(company, path.c_str());
    ASSERT_EQ(EnvCreateMemCatEntryF(&entry), kSuccess);
    platform::CopyCut(CurrentSettings().login_company_code, company);
    setenv("ZQ_USER", "BEN", 1);
    ASSERT_EQ(PrgConnectToDbF(u"REPOSITORY", 0, 0), kSuccess);
    EXPECT_EQ(DbDataConnH(), DbVltConnH());
    const auto start = [&](const char16_t* program) {  // starts a program, which asks for no second login
      return StartProgram(program, "NOBODY", kOptions, EnvGetLoginCompanyCodePsz());
    };
    EXPECT_EQ(start(u"UNKNOWN"), kAlreadyShown);
    EXPECT_EQ(Boxes().size(), 1u);
    ASSERT_EQ(start(u"CUSTOMERS"), kSuccess);
    EXPECT_EQ(Ask(u"SELECT NAME FROM CUSTOMERS", DbDataConnH()), company);
  }
}

// The names of their SQL commands say from which database they come. The host has opened that connection.
TEST_F(ProgramStart, GetsJoinsAndChoicesFromASecondDatabase) {
  constexpr const char16_t* kLand = u"D:\\land.db";
  ASSERT_EQ(siblings::DbRunScript(kLand, Script("tests/support/shop/data.sql")), u"");
  ASSERT_EQ(
      siblings::DbRunScript(kLand, "UPDATE CUSTOMERS SET NAME='Lot 7';UPDATE COUNTRIES SET CTRY_NM='Plot'"),
      u"");
  Change(
      "UPDATE APPSTR SET STRNAME=STRNAME||':$CONNECT=LAND' WHERE STRNAME "
      "IN('JOIN_CUSTOMER','LIST_COUNTRIES');"
      "UPDATE APPQUEST SET SQLNAME=SQLNAME||':$CONNECT=LAND' WHERE SQLNAME='JOIN_CUSTOMER';"
      "UPDATE SYSTQUEST SET LISTSQLNAME=LISTSQLNAME||':$CONNECT=LAND' WHERE LISTSQLNAME='LIST_COUNTRIES'");
  for (const char16_t* program : {u"ORDERS", u"CUSTOMERS"}) {
    NewInstance();
    Connect(u"LAND", {}, kLand);
    ASSERT_EQ(StartProgram(program), kSuccess);
    ASSERT_GT(
        CardVFillSBufWithSqlCmdL((std::u16string(CardVGetSelectInSBufPsz()) + CardVGetOrderByPsz()).c_str()),
        0);
    const char16_t* group = PrgGetStdVGrpNamePsz();
    if (_FldS* country = FldGrpFindFldH(group, u"COUNTRY")) {
      EXPECT_EQ(FldReadChoiceListF(country), kSuccess);
      EXPECT_THAT(platform::Utf8(country->Text(kChoicesText)), HasSubstr("Plot"));
    } else {
      EXPECT_EQ(platform::Utf8(TrimRight(FldGrpFindFldH(group, u"CUSTOMER_NAME")->value)), "Lot 7");
    }
  }
}

// A host may keep the data in the repository, and give any name for them.
TEST_F(ProgramStart, TakesTheCurrentConnectionsAsTheyAre) {
  DbSetDataConnV(DbVltConnH());
  StartProgram(u"ORDERS");
  EXPECT_EQ(DbDataConnH(), DbVltConnH());
  Boxes();
}

TEST_F(ProgramStart, ChecksTheRightsUnlessTheSupervisorHasDoneTheLogin) {
  Change("DELETE FROM PROTASSIGN WHERE ENTRYID='$LOGIN'");
  siblings::ScriptedSupervisor supervisor;
  const auto* block = reinterpret_cast<const uint8_t*>(&CurrentSettings());
  platform::CopyCut(CurrentSettings().login_user, u"ANNA");
  supervisor.packets[kRequestEnvironment].assign(block, block + sizeof(_EnvBlockS));
  NewInstance(supervisor.window());
  EXPECT_EQ(StartProgram(u"ORDERS"), kAlreadyShown) << "it does not know the request";
  EXPECT_EQ(Sent(supervisor, kRequestProgramInformation), "1,SHOP,ORDERS");
  EXPECT_EQ(Sent(supervisor, kRequestLoginUser), "BEN");

  supervisor.answers[kRequestMainWindow] = 2;
  NewInstance(supervisor.window());
  ASSERT_EQ(StartProgram(u"ORDERS", "NOBODY"), kSuccess);
  EXPECT_FALSE(ActIsAliveB(ActFindActionByIdH(0, kActDeleteRecord))) << "Anna's rights";
  EXPECT_TRUE(ActIsAliveB(ActFindActionByIdH(0, kActUpdateRecord)));

  supervisor.requests.clear();
  EXPECT_EQ(PrgChainPrgF(u"OTHER,PROGRAM", 0, 0), kProtectionViolation);
  EXPECT_EQ(PrgChainPrgF(u"PRODUCTS", 1001, 0), kProtectionViolation);
  EXPECT_EQ(PrgChainPrgF(u"~SHOP,MENU", 0, 0), kBadParameter);
  EXPECT_EQ(Sent(supervisor, kRequestChainText1), "none");
  EXPECT_EQ(PrgChainPrgF(u"SHOP,PRODUCTS", 0, kChainWithoutClose), kSuccess);
  EXPECT_EQ(Sent(supervisor, kRequestChainText1), "SHOP,PRODUCTS");

  supervisor.requests.clear();
  refused_event = kEventBeforeClose;
  PrgRegisterEventHandlerP(NoteLife);
  EXPECT_FALSE(PrgCloseB(main_window_, 0));
  EXPECT_EQ(Sent(supervisor, kRequestChainText1), " ");
  NewInstance();
}

TEST_F(ProgramStart, ASessionFollowsTheUserAndBringsHimBackFromWhatCannotStart) {
  ProgramSession session(u"", u"SHOP", u"ORDERS");
  const auto next = [&](bool has_started) {
    if (!session.TakeNext(has_started)) return std::string("none");
    return platform::Utf8(session.system()) + "," + platform::Utf8(session.program());
  };
  EXPECT_EQ(next(true), "SHOP,ORDERS");
  NewInstance(session.window());
  ASSERT_EQ(StartProgram(u"ORDERS"), kSuccess);
  EXPECT_EQ(PrgChainPrgF(u"CUSTOMERS", 0, kChainWithoutClose), kSuccess);
  EXPECT_EQ(next(true), "SHOP,CUSTOMERS");
  EXPECT_EQ(next(false), "SHOP,ORDERS");
  EXPECT_EQ(next(false), "none") << "neither starts";
  NewInstance();
}

TEST_F(ProgramStart, ASessionAsksForOneLoginAndLetsNobodyInWithoutTheRight) {
  for (const bool may_log_in : {false, true}) {
    if (may_log_in) Change("INSERT INTO PROTASSIGN SELECT * FROM FORMER");
    if (!may_log_in)
      Change(
          "CREATE TABLE FORMER AS SELECT * FROM PROTASSIGN WHERE ENTRYID='$LOGIN';"
          "DELETE FROM PROTASSIGN WHERE ENTRYID='$LOGIN'");
    ProgramSession session(u"", u"SHOP", u"ORDERS");
    ASSERT_TRUE(session.TakeNext());
    NewInstance(session.window());
    ASSERT_EQ(StartProgram(u"ORDERS"), may_log_in ? kSuccess : kAlreadyShown);
    EXPECT_EQ(Boxes().size(), may_log_in ? 0u : 1u);
    if (!may_log_in) continue;
    NewInstance(session.window());
    EXPECT_EQ(StartProgram(u"PRODUCTS", "NOBODY"), kSuccess) << "not the next one, but one beside it";
    NewInstance();
  }
}

TEST_F(ProgramStart, RefusesASecondProgramInItsDataInstance) {
  for (const bool raises_init : {true, false}) {
    NewInstance();
    PrgSetBatchModeV(kBatchNoInterface);
    const auto start = [&](const char16_t* program) {
      return PrgExStartPrgF(1, u"SHOP", program, u"", u"REPOSITORY", kOptions, 0, raises_init, 0, u"SHOP");
    };
    setenv("ZQ_USER", "BEN", 1);
    ASSERT_EQ(start(u"ORDERS"), kSuccess);
    EXPECT_EQ(start(u"PRODUCTS"), kBadMode);
    EXPECT_EQ(platform::Utf8(PrgGetNamePsz()), "ORDERS");
  }
}

TEST_F(ProgramStart, WithoutRightsEveryProgramMayFollow) {
  ASSERT_EQ(StartProgram(u"ORDERS", "BEN", kOptions & ~kPrgLoadSecurity), kSuccess);
  EXPECT_EQ(MenuLoadChainMenuFromVltF(u"$SYSTEM", u"MENU"), kSuccess);
  EXPECT_EQ(PrgChainPrgF(u"SHOP,CUSTOMERS", 1, kChainWithoutClose), kSuccess);
}

TEST_F(ProgramStart, WithoutClassicModeIsQuietAndClassicModeAsksForAModuleOfItsOwn) {
  EXPECT_EQ(StartProgram(u"ORDERS", "BEN", kOptions & ~kPrgClassicMode), kSuccess);
  EXPECT_THAT(Boxes(), IsEmpty());
  Change("UPDATE SYSTMODULE SET MODTYPE=2 WHERE MODNAME='PRODUCTS'");
  NewInstance();
  EXPECT_EQ(StartProgram(u"PRODUCTS"), kAlreadyShown);
  EXPECT_THAT(Boxes(), ElementsAre(HasSubstr("PRODUCTS")));
}

TEST_F(ProgramStart, RefusesAForbiddenProgramUnderEverySpelling) {
  Change(
      "UPDATE PROTENTRY SET CONFLICTRES=2 WHERE ENTRYID='$EXEC_PROG';"
      "INSERT INTO PROTASSIGN VALUES('$SYSTEM','$EXEC_PROG',1,1,'SHOP','PRODUCTS','$DEFAULT',1,'BEN','$ALL',"
      "'$ALL','1980-01-01 00:00:00','2499-12-31 00:00:00','1980-01-01 00:00:00','1980-01-01 23:59:59',-1,-1,"
      "-1,-1,'F')");
  for (const char16_t* name : {u"PRODUCTS", u"Products", u"PRODUCTS        X"}) {
    NewInstance();
    EXPECT_EQ(StartProgram(name), kAlreadyShown) << platform::Utf8(name);
  }
  NewInstance();
  ASSERT_EQ(StartProgram(u"orders"), kSuccess);
  EXPECT_EQ(PrgChkExecRightF(0, u"shop", u"customers"), 1);
  EXPECT_EQ(PrgChkExecRightF(0, u"shop", u"products"), 0);
}

TEST_F(ProgramStart, LoadsAnotherProgramOnlyToWriteItsFiles) {
  // Another data instance knows only what the settings say.
  setenv("ZQ_CATALOG_KEY", std::string(64, '6').c_str(), 1);
  constexpr const char16_t* kCatalog = u"D:\\catalog.dau";
  UseSetting(nullptr, u"QRVLREG", kCatalog);
  UseSetting(nullptr, u"DIR", u"D:\\cache");
  const struct {
    const char16_t *name, *database;
    uint32_t type;
  } connections[] = {{u"REPOSITORY", u"DATABASE=D:\\repository.db", kRepositoryConnection},
                     {u"SHOP", u"DATABASE=D:\\shop.db", kDataConnection}};
  for (const auto& c : connections) {
    ASSERT_EQ(EnvCreateConnectionUsingParamStrF(kCatalog, false, c.name, kDbmsSqlite, kNoPassword, u"", u"",
                                                u"", 0, u"", c.type, c.database, nullptr),
              kSuccess);
  }
  siblings::ScriptedSupervisor supervisor;
  char16_t path[kPathSize];
  _EnvBlockS settings = {};
  ASSERT_EQ(EnvGetQrvlIniFullPathNameF(path), kSuccess);
  ASSERT_EQ(EnvRetrieveEnvInfoF(0, &settings, path), kSuccess);
  platform::CopyCut(settings.login_user, u"BEN");
  const auto* bytes = reinterpret_cast<const uint8_t*>(&settings);
  supervisor.packets[kRequestEnvironment].assign(bytes, bytes + sizeof settings);
  supervisor.answers[kRequestMainWindow] = 2;  // the supervisor has done the login

  for (const WindowHandle of_supervisor : {WindowHandle(), supervisor.window()}) {
    NewInstance(of_supervisor);
    ASSERT_EQ(StartProgram(u"PRODUCTS"), kSuccess);
    const struct {
      uint32_t current, wanted;
      const char* file;
    } languages[] = {
        {2, 0, "ORDERS.P02u"}, {1, 0, "ORDERS.P01u"}, {1, 2, "ORDERS.P02u"}, {2, 1, "ORDERS.P01u"}};
    for (const auto& c : languages) {
      EnvSetCurLangV(c.current);
      supervisor.requests.clear();
      const std::filesystem::path file = folder_ / "cache/MICROVLT/ZQWIN64/SHOP" / c.file;
      std::filesystem::remove(file);
      EXPECT_EQ(PrgExStartPrgF(1, u"SHOP", u"ORDERS", u"", u"REPOSITORY", kOptions | kPrgLoadOnly, 0, true,
                               c.wanted, u"SHOP"),
                kSuccess);
      EXPECT_TRUE(std::filesystem::exists(file)) << c.current << c.wanted;
      EXPECT_EQ(EnvGetCurLangU(), c.current);
      for (const auto& request : supervisor.requests) EXPECT_NE(request.code, uint32_t{kRequestLanguage});
    }
  }
  char16_t title[41];
  platform::GetWindowTextW(main_window_, title, std::size(title));
  EXPECT_EQ(platform::Utf8(title), "Products");
  EXPECT_THAT(Boxes(), IsEmpty());
  unsetenv("ZQ_CATALOG_KEY");
}

TEST_F(ProgramStart, WithoutAWindowNeedsTheBatchMode) {
  EXPECT_EQ(PrgExStartPrgF(1, u"SHOP", u"ORDERS", u"", u"", kOptions, 0, true, 0, u""), kBadParameter);
  PrgSetBatchModeV(kBatchNoInterface);
  EXPECT_EQ(StartProgram(u"ORDERS"), kSuccess);
  EXPECT_EQ(PrgGetStdVFormHndH(), nullptr);
  EXPECT_NE(PrgGetMainCardInstH(), nullptr);
  EXPECT_THAT(Boxes(), IsEmpty());

  ASSERT_EQ(AtomDelAtomF(u"$MANS", 0, kAtomGlobalText), kSuccess);
  MacroCreateMacroF(u"", u"Unsaved", kMacroQuery, kMacroUnsaved, u"", u" SELECT 1", u"", 0, u"", kMacroNew,
                    nullptr);
  ASSERT_EQ(MacroGetNbOfUnsavedMacroU(), 1u);
  EXPECT_TRUE(PrgCloseB(nullptr, 0)) << "nobody could answer";

  MisSetMultiThreadV();
  EXPECT_EQ(StartProgram(u"PRODUCTS", "BEN", kOptions | kPrgLoadOnly), kAlreadyExists);
  EXPECT_EQ(platform::Utf8(PrgGetNamePsz()), "ORDERS") << "no instance to load in";
}

TEST_F(ProgramStart, SharesTheClientWindowAndKeepsTheUsersSplit) {
  ASSERT_EQ(StartProgram(u"ORDERS"), kSuccess);
  auto frame = [](void* form) {
    _RectS place;
    GetWindowRect(siblings::FormWindowH(static_cast<siblings::Form*>(form), siblings::kFormFrameWindow),
                  &place);
    return place;
  };
  const int32_t split = frame(PrgGetStdHFormHndH()).top;
  PrgComputeStdFormSizeV(40);
  EXPECT_EQ(frame(PrgGetStdHFormHndH()).top, split + 40);
  const int32_t share = PrgGetStdVFormSizeI();
  MoveWindow(main_window_, 0, 0, 700, 500, true);
  EXPECT_EQ(PrgGetStdVFormSizeI(), share);
  EXPECT_EQ(frame(PrgGetStdVFormHndH()).bottom, frame(PrgGetStdHFormHndH()).top);
  PrgComputeStdFormSizeV(5000);
  EXPECT_EQ(PrgGetStdVFormSizeI(), kPrgWholeHeight);
}

}  // namespace
