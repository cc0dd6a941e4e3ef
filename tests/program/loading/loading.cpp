#include <set>

#include "resources/program.h"
#include "siblings/scripts.h"
#include "tests/support/program.h"
#include "zqkrnl/prgload.h"

namespace {

namespace fs = std::filesystem;
using testing::IsEmpty;

class ProgramLoading : public WithProgram {
 protected:
  // Starts the orders in a new data instance, and answers the tables of the repository that were read.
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
  siblings::SptPlanCompileErrorsV(1);
  EXPECT_EQ(StartProgram(u"ORDERS"), kSuccess);
  EXPECT_FALSE(fs::exists(File()));
}

TEST_F(ProgramLoading, CompilesScriptsThatTheFileCannotGiveAndCommitsTheNewDate) {
  TablesRead();
  NewInstance();
  siblings::SptPlanLoadFailureV(kBadVersion);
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
  platform::SendDlgItemMessageW(monitor, platform::IDCANCEL, platform::BM_CLICK, 0, 0);
  EXPECT_EQ(PrgUpdatePMonitorF(kProgressOnly, nullptr, nullptr), kAlreadyShown);
}

}  // namespace
