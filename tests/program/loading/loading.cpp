#include <set>

#include "resources/program.h"
#include "siblings/scripts.h"
#include "tests/support/database_witness.h"
#include "tests/support/program.h"
#include "zqkrnl/fld.h"
#include "zqkrnl/flddefault.h"
#include "zqkrnl/macro.h"
#include "zqkrnl/prgload.h"

namespace {

namespace fs = std::filesystem;
using testing::IsEmpty;

class ProgramLoading : public WithProgram {
 protected:
  // Starts the orders in a new data instance, and returns the tables of the repository that were read.
  std::set<std::u16string> TablesRead(const char16_t* folders = u"D:\\cache") {
    NewInstance();
    platform::CopyCut(CurrentSettings().micro_repository_paths, folders);
    siblings::DbTest().logs_calls = true;
    siblings::DbTest().calls.clear();
    EXPECT_EQ(StartProgram(u"ORDERS"), kSuccess);
    EXPECT_THAT(Boxes(), IsEmpty());
    std::set<std::u16string> tables;
    for (const siblings::DbLoggedCall& call : siblings::DbTest().calls) {
      const size_t from = call.given.find(u" FROM ");
      if (call.connection != DbVltConnH() || from == std::u16string::npos) continue;
      const std::u16string rest = call.given.substr(from + 6);
      tables.insert(rest.substr(0, rest.find_first_of(u" ,")));
    }
    return tables;
  }
  fs::path File(const char* folder = "cache") const {
    return folder_ / folder / "ZQWIN64" / "SHOP" / "ORDERS.P02u";
  }

  const std::set<std::u16string> kLoginAndDates = {u"PROTUSR", u"SYSTAPP", u"PROTASSIGN"};
};

TEST_F(ProgramLoading, ReadsTheRepositoryOnlyUntilThereIsACurrentFile) {
  EXPECT_NE(TablesRead(), kLoginAndDates);
  EXPECT_EQ(TablesRead(), kLoginAndDates);
  EXPECT_EQ(platform::Utf8(PrgGetFullNamePsz()), "Orders");
  EXPECT_EQ(platform::Utf8(PrgCnvColToPhysNamePsz(u"SHOP", u"ORDERS", u"note")), "note");
  EXPECT_TRUE(PrgTblInfoHasColB(PrgFindTblInfoP(u"SHOP", u"ORDERS"), u"note"));

  EXPECT_TRUE(PrgIsInstanceSyncB());
  Run(u"UPDATE SYSTAPPTXT SET APPFULLNAME='Sales'");
  EXPECT_EQ(PrgChgPrgLastModifDateF(nullptr, u"shop", u"$all", nullptr), kSuccess);
  EXPECT_FALSE(PrgIsInstanceSyncB());
  EXPECT_NE(TablesRead(), kLoginAndDates);
  EXPECT_EQ(platform::Utf8(PrgGetFullNamePsz()), "Sales");
}

TEST_F(ProgramLoading, AStartWithFewerPartsTakesNothingFromTheOthers) {
  ASSERT_EQ(siblings::DbRunScript(kRepository, R"(
      INSERT INTO APPIMPANS VALUES('SHOP',NULL,'ORDERS',2,5,'ORDERS','ORDER','NOTE',1,'Urgent','',0,'',0,0);
      INSERT INTO APPMACRO(APPSYSTNAME,APPNAME,LANGUE,MACROUNIQUENAME,MACRONAME,MACROTYPE,MACROACCESS,MACRORELNAME,
        MACROSQLCMD) VALUES('SHOP','ORDERS',2,'ALL','All',4,5,'ORDERS',' NOTE FROM ORDERS'))"),
            u"");
  for (const uint32_t left_out : {kPrgLoadFormats, kPrgLoadPrintDefinitions, kPrgLoadScripts}) {
    for (const int users_turn : {0, 1}) {
      fs::remove_all(folder_ / "cache/ZQWIN64");
      for (int start = 0; start < 4; ++start) {
        SCOPED_TRACE(testing::Message() << "without " << left_out << ", start " << start << users_turn);
        const bool is_user = start % 2 == users_turn;
        NewInstance();
        EXPECT_EQ(StartProgram(u"ORDERS", "BEN", is_user ? kOptions : kOptions & ~left_out), kSuccess);
        EXPECT_NE(MacroFindMacroByNameU(u"ALL"), 0u);
        const char16_t* note = nullptr;
        FldGetDefValMethodF(FldGrpFindFldH(u"ORDER", u"NOTE"), nullptr, &note, nullptr, nullptr, nullptr,
                            nullptr, nullptr);
        EXPECT_EQ(platform::TrimRight(platform::TextOrEmpty(note)), u"Urgent");
        EXPECT_THAT(Boxes(), IsEmpty());
      }
    }
  }
  EXPECT_EQ(TablesRead(), kLoginAndDates);
}

// A table that is locked, or may not be read, must not be missing from later starts as well.
TEST_F(ProgramLoading, KeepsNoCopyThatLacksWhatCouldNotBeRead) {
  for (const std::string table : {"SYSTTABLECOL", "APPTOOLFORMAT", "APPPRTDEF"}) {
    SCOPED_TRACE(table);
    ASSERT_EQ(siblings::DbRunScript(kRepository, "ALTER TABLE " + table + " RENAME TO ELSEWHERE"), u"");
    fs::remove_all(folder_ / "cache");
    NewInstance();
    StartProgram(u"ORDERS");
    Boxes();
    NewInstance();
    ASSERT_EQ(siblings::DbRunScript(kRepository, "ALTER TABLE ELSEWHERE RENAME TO " + table), u"");
    EXPECT_TRUE(TablesRead().contains(platform::Utf16(table)));
    EXPECT_EQ(TablesRead(), kLoginAndDates);
  }
}

TEST_F(ProgramLoading, WritesNoCopyWithoutADate) {
  Run(u"UPDATE SYSTAPP SET APPMODIF=NULL");
  Run(u"UPDATE SYSTMODULE SET LASTMODIFDATE=NULL WHERE MODNAME='PERIOD'");
  TablesRead();
  EXPECT_FALSE(fs::exists(File()));
  EXPECT_TRUE(TablesRead().contains(u"MODGRP"));
}

TEST_F(ProgramLoading, TellsOnceThatTheFolderOfTheCopiesCannotBeWritten) {
  fs::remove_all(folder_ / "cache");
  std::ofstream(folder_ / "cache") << "no folder";
  NewInstance();
  EXPECT_EQ(StartProgram(u"ORDERS"), kSuccess);
  EXPECT_EQ(Boxes().size(), 1u);
}

TEST_F(ProgramLoading, KeepsTheFileWhenAStartWithoutConnectionsFails) {
  TablesRead();
  NewInstance();
  fs::resize_file(folder_ / "cache/ZQWIN64/SHOP/Sales.G02u", 100);
  PrgSetBatchModeV(kBatchNoInterface);
  EXPECT_NE(PrgLoadProgramF(u"SHOP", u"ORDERS", kPrgAllSections, nullptr,
                            (kOptions | kPrgAlwaysSet | kPrgNoConnections) & ~kPrgUserInterface),
            kSuccess);
  Boxes();
  EXPECT_TRUE(fs::exists(File()));
}

TEST_F(ProgramLoading, TellsOfAllScriptsThatDoNotRunAtOnce) {
  ASSERT_EQ(
      siblings::DbRunScript(kRepository,
                            "INSERT INTO APPSTR(APPSYSTNAME,MODNAME,LANGUE,STRNAME,STRTYPE,STRDESC) VALUES"
                            "('SHOP','ORDERS',2,'$FLDANSCHG.ORDER.NOTE',4,'native CHECK_NOTE'),"
                            "('SHOP','ORDERS',2,'$PROGINIT',4,'nativ GREET')"),
      u"");
  static std::vector<std::string> told;
  told.clear();
  for (int start = 0; start < 2; ++start) {
    NewInstance();
    CurrentProgram()->redirection.script_error = [](void*, const char16_t*, const char16_t*,
                                                    const char16_t* message, int32_t,
                                                    int32_t) { told.push_back(platform::Utf8(message)); };
    EXPECT_EQ(StartProgram(u"ORDERS"), kSuccess);
  }
  EXPECT_THAT(told, testing::SizeIs(2));
  EXPECT_THAT(
      told, testing::Each(testing::AllOf(testing::HasSubstr("CHECK_NOTE"), testing::HasSubstr("$PROGINIT"))));
}

TEST_F(ProgramLoading, CopiesTheFileToTheOtherFolders) {
  fs::create_directory(folder_ / "second");
  TablesRead(u"D:\\cache;D:\\second");
  ASSERT_TRUE(fs::exists(File("second")));
  fs::remove(File());
  EXPECT_EQ(TablesRead(u"D:\\cache;D:\\second"), kLoginAndDates);
  EXPECT_TRUE(fs::exists(File()));
}

TEST_F(ProgramLoading, WorksAgainAfterAFileThatNoLongerReads) {
  PrgSetBatchModeV(kBatchNoInterface);
  TablesRead();
  std::ifstream file(File(), std::ios::binary);
  const std::string sound(std::istreambuf_iterator<char>(file), {});
  for (size_t at = 30; at < sound.size(); at += sound.size() / 25) {
    SCOPED_TRACE(at);
    std::string damaged = sound;
    damaged[at] ^= 0x55;
    std::ofstream(File(), std::ios::binary) << damaged;
    NewInstance();
    if (StartProgram(u"ORDERS") != kSuccess) TablesRead();
  }
}

TEST_F(ProgramLoading, WritesNoFileForScriptsThatDoNotCompile) {
  siblings::SptSetSourceF(siblings::ScriptKind::kMetaScript, u"Broken", u"", false);
  EXPECT_EQ(StartProgram(u"ORDERS"), kSuccess);
  EXPECT_FALSE(fs::exists(File()));
}

TEST_F(ProgramLoading, CompilesScriptsThatTheFileCannotGiveAndCommitsTheNewDate) {
  TablesRead();
  NewInstance();
  SptSetEngineF(nullptr);  // the file was written with another engine
  EXPECT_EQ(StartProgram(u"ORDERS"), kSuccess);
  EXPECT_FALSE(PrgIsInstanceSyncB());
  EXPECT_FALSE(DbConnIsWorkB(DbVltConnH()));
}

TEST_F(ProgramLoading, EndsWhenTheUserCancelsAndKeepsTheFile) {
  TablesRead();
  NewInstance();
  CurrentSettings().show_progress = 1;
  CurrentProgram()->progress_cancelled = true;
  EXPECT_EQ(StartProgram(u"ORDERS"), kAlreadyShown);
  EXPECT_THAT(Boxes(), IsEmpty());
  EXPECT_EQ(Program().progress_window, nullptr);
  EXPECT_TRUE(fs::exists(File()));

  NewInstance();
  ASSERT_EQ(StartProgram(u"ORDERS"), kSuccess);
  WindowHandle monitor = PrgCreatePMonitorH(main_window_);
  EXPECT_EQ(PrgUpdatePMonitorF(1, u"SHOP", u"%s"), kSuccess);
  char16_t text[80];
  platform::GetDlgItemTextW(monitor, kProgressText, text, 80);
  EXPECT_EQ(platform::Utf8(text), "Loading atoms of module SHOP,%s");
  platform::driver::TypeText(u" ");  // typed ahead, for the program
  EXPECT_EQ(PrgUpdatePMonitorF(kProgressOnly, nullptr, nullptr), kSuccess);
  PrgMsgLoopB(false, false);
  EXPECT_EQ(PrgUpdatePMonitorF(kProgressOnly, nullptr, nullptr), kSuccess);
  platform::SendDlgItemMessageW(monitor, platform::IDCANCEL, platform::BM_CLICK, 0, 0);
  EXPECT_EQ(PrgUpdatePMonitorF(kProgressOnly, nullptr, nullptr), kAlreadyShown);
}

}  // namespace
