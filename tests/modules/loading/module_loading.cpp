// The list of a program's modules, and their loading from the repository and from local files.
#include <gmock/gmock.h>

#include <optional>

#include "platform/clock.h"
#include "platform/test_hooks.h"
#include "tests/support/database_witness.h"
#include "tests/support/shown_boxes.h"
#include "tests/support/small_shop.h"
#include "zqkrnl/act.h"
#include "zqkrnl/atom.h"
#include "zqkrnl/card.h"
#include "zqkrnl/env.h"
#include "zqkrnl/file.h"
#include "zqkrnl/filevlt.h"
#include "zqkrnl/fld.h"
#include "zqkrnl/kxgrp.h"
#include "zqkrnl/mod.h"

namespace {

namespace fs = std::filesystem;
using platform::Utf8;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

class ModuleLoading : public WithSmallShop {
 protected:
  void SetUp() override {
    WithSmallShop::SetUp();
    Restart();
  }
  // Starts a new data instance on the same files, as the next start of a program does.
  void Restart(const char16_t* folders = u"D:\\A") {
    boxes_.reset();
    MisCleanUpTaskV(0);
    MisInitTaskH(nullptr, u"D:\\settings.ini", nullptr);
    UseLanguage(2);
    EnvSetEntryValF(nullptr, kEnvMicroRepositoryPaths, folders);
    DbSetVltConnV(Connect(u"REPOSITORY", {}, kRepository));
    boxes_.emplace();
    siblings::DbTest().calls.clear();
    siblings::DbTest().logs_calls = true;
  }
  static ResultCode Load(const char16_t* program = u"orders") {
    return ModLoadPrgModulesFromVltF(u"shop", u"\\SALES", program);
  }
  static void Sql(const char* script) { ASSERT_EQ(Utf8(siblings::DbRunScript(kRepository, script)), ""); }

  static std::string Order() {
    std::string names;
    for (_ModuleS* module = nullptr; (module = ModFindNextModuleH(module));)
      names += Utf8(ModGetNamePsz(module)) + " ";
    return names;
  }
  static std::string Dump() {
    std::string text = std::to_string(KXGrp::GetNbOfGrpU()) + " groups " + std::to_string(CardDefGetCountU());
    for (_ModuleS* module = nullptr; (module = ModFindNextModuleH(module));) {
      text += "\n" + Utf8(ModGetFullNamePsz(module)) + Utf8(ModGetSectFullPathPsz(module));
      for (uint32_t number :
           {ModGetUniqueIdU(module), ModGetAttrListP(module)->count, ModGetActionListPt(module, 0)->count,
            ModGetVltBlobListPt(module, 0)->count, ModGetListHeaderPt(module, kModuleMenuItems)->count,
            ModGetListHeaderPt(module, kModuleFields)->count,
            ModGetListHeaderPt(module, kModuleControls)->count})
        text += " " + std::to_string(number);
      for (uint32_t type = 0; type < kAtomTypeCount; ++type) {
        for (_AtomS* atom = AtomModFindFirstAtomH(module, 0, type); atom; atom = AtomModFindNextAtomH(atom))
          text += " " + Utf8(AtomHndGetNameCasePsz(atom)) + "=" + Utf8(AtomHndGetTxtPsz(atom));
      }
    }
    return text;
  }
  static size_t Statements(std::u16string_view part = u"") {
    return std::ranges::count_if(siblings::DbTest().calls, [&](const siblings::DbLoggedCall& call) {
      return call.operation == siblings::DbOperation::kOpen && call.given.find(part) != call.given.npos;
    });
  }
  static size_t ModulesFromRepository() { return Statements(u"FROM APPSTR"); }
  fs::path OwnFile(const char* folder = "A") const { return folder_ / folder / "ZQWIN64/SHOP/ORDERS.V02u"; }

  std::optional<ShownBoxes> boxes_;
};

TEST_F(ModuleLoading, TheListHasTheModulesOfTheSectionsAbove) {
  Sql(R"(INSERT INTO SYSTMODULE(APPSYSTNAME,SECTFULLPATH,MODNAME,MODTYPE) VALUES
           ('SHOP','\SALES\L''ÉTÉ','SUMMER',1), ('SHOP','\PURCHASING','OTHER',1),
           ('SHOP','\SALES\L','BEGINS ALIKE',1))");
  ASSERT_EQ(ModLoadModuleListF(u"SHOP", u"\\Sales\\L'été", u"ORDERS"), kSuccess);
  EXPECT_EQ(Order(), "$ALL Sales SUMMER Period ORDERS ");
  _ModuleS *period = ModFindModuleH(u"shop", u"PERIOD  "), *own = ModFindPrivateModuleH();
  EXPECT_TRUE(ModIsModuleAfterB(own, period) && !ModIsModuleAfterB(period, own) &&
              !ModIsModuleAfterB(own, own));
  EXPECT_EQ(ModGetTimeStampPt(own)->year, 2024);
  ModCreateModuleH(u"S", nullptr, u"A", kModuleIncluded, nullptr, 10, nullptr);
  _ModuleS* added = ModCreateModuleH(u"S", nullptr, u"B", kModuleIncluded, nullptr, kNewModuleId, nullptr);
  EXPECT_EQ(ModFindModuleByIdH(11), added);
  EXPECT_EQ(ModFindPreviousModuleH(own), added);
}

TEST_F(ModuleLoading, TheKernelsModuleStaysInFrontOfThoseThatItsCommandsRead) {
  Sql("INSERT INTO SYSTMODULELST(APPSYSTNAME,MODNAME,INCSYSTNAME,INCMODNAME,SEQNO)"
      " VALUES('SHOP','ORDERS','$SYSTEM','$ALL',99)");
  ASSERT_EQ(Load(), kSuccess);
  EXPECT_EQ(Order(), "$ALL Sales Period ORDERS ");
  EXPECT_THAT(boxes_->TakeTexts(), IsEmpty());
}

TEST_F(ModuleLoading, AModuleWhoseActionsCannotBeReadGetsNoFile) {
  Sql("DELETE FROM APPSTR WHERE STRNAME='$READACTION'");
  ASSERT_EQ(Load(), kSuccess);
  EXPECT_FALSE(boxes_->TakeTexts().empty());
  EXPECT_FALSE(fs::exists(OwnFile()));
}

TEST_F(ModuleLoading, AFailureOfTheFirstListQueryIsAnswered) {
  siblings::DbError refusal;
  refusal.result = kSqlExecuteError;
  siblings::DbTest().failures.push_back({siblings::DbOperation::kExecute, 0, refusal});
  EXPECT_EQ(Load(), kSqlExecuteError);
  EXPECT_EQ(Order(), "Period ");
}

TEST_F(ModuleLoading, TheSecondStartNeedsOnlyFiles) {
  ASSERT_EQ(Load(), kSuccess);
  EXPECT_THAT(boxes_->TakeTexts(), IsEmpty());
  EXPECT_GT(FldGetNbOfFldU(), 0u);
  const std::string loaded = Dump();
  _BufFileS* list = FileOpenFileExH(u"D:\\list", kFileCreate | kFileCompressed, nullptr);
  EXPECT_EQ(ModSaveModuleListToUVltF(list), kSuccess);
  FileCloseFileF(list);

  Restart();
  list = FileOpenFileExH(u"D:\\list", kFileCompressed, nullptr);
  EXPECT_EQ(ModLoadPrgModulesFromUVltF(list), kSuccess);
  FileCloseFileF(list);
  EXPECT_EQ(Statements(), 0u);
  EXPECT_EQ(Dump(), loaded);
  EXPECT_THAT(boxes_->TakeTexts(), IsEmpty());
}

TEST_F(ModuleLoading, AChangedModuleIsReadAnewByItsProgramsOnly) {
  ASSERT_EQ(Load(), kSuccess);
  Restart();
  ASSERT_EQ(Load(u"CUSTOMERS"), kSuccess);
  ASSERT_EQ(ModChgLastModifDateF(nullptr, u"SHOP", nullptr, u"PERIOD", nullptr), kSuccess);
  DbConnCommitF(nullptr);
  const auto reread = [&](const char16_t* program) {
    Restart();
    EXPECT_EQ(Load(program), kSuccess);
    return ModulesFromRepository();
  };
  EXPECT_EQ(reread(u"CUSTOMERS"), 0u);
  // As long as another change could still get the same date, no local copy is made.
  platform::SetClock(platform::GetSystemTimeAsFileTime(), 0);
  EXPECT_EQ(reread(u"ORDERS"), 2u);
  EXPECT_EQ(reread(u"ORDERS"), 2u);
  platform::MoveClock(11'000);
  EXPECT_EQ(reread(u"ORDERS"), 2u);
  EXPECT_EQ(reread(u"ORDERS"), 0u);
  platform::RunClock();
}

TEST_F(ModuleLoading, AModuleFromItsFileCanBeSavedAgain) {
  ASSERT_EQ(Load(), kSuccess);
  const std::string loaded = Dump();
  for (int start = 0; start < 2; ++start) {
    Restart();
    ASSERT_EQ(Load(), kSuccess);
    EXPECT_EQ(ModulesFromRepository(), 0u);
    EXPECT_EQ(Dump(), loaded);
    EXPECT_EQ(ModSaveToMVltF(ModFindPrivateModuleH()), kSuccess);
  }
}

TEST_F(ModuleLoading, FilesAreCopiedBetweenTheFolders) {
  fs::create_directories(OwnFile("B").parent_path());
  fs::create_directories(folder_ / "B/ZQWIN64/$SYSTEM");
  Restart(u"D:\\A;D:\\B");
  ASSERT_EQ(Load(), kSuccess);
  EXPECT_TRUE(fs::exists(OwnFile("B")));
  Restart(u"D:\\C;D:\\B");
  ASSERT_EQ(Load(), kSuccess);
  EXPECT_EQ(ModulesFromRepository(), 0u);
  EXPECT_TRUE(fs::exists(OwnFile("C")));
  Restart(u"");
  ASSERT_EQ(Load(), kSuccess);
  EXPECT_EQ(ModulesFromRepository(), 4u);
  EXPECT_THAT(boxes_->TakeTexts(), IsEmpty());
}

TEST_F(ModuleLoading, AFolderMayBeAPathOfTheHost) {
  Restart((folder_ / "A").u16string().c_str());
  ASSERT_EQ(EnvSetEntryValF(nullptr, kEnvHomeFolder, folder_.u16string().c_str()), kSuccess);
  ASSERT_EQ(Load(), kSuccess);
  EXPECT_TRUE(fs::exists(OwnFile()));
}

TEST_F(ModuleLoading, AFileThatFailsLateLeavesNothingInTheWayAndIsWrittenAnew) {
  ASSERT_EQ(Load(), kSuccess);
  const std::string loaded = Dump();
  for (const fs::path& path : {OwnFile(), folder_ / "A/ZQWIN64/$SYSTEM/$ALL.S02u"}) {
    std::ifstream in(path, std::ios::binary);
    const std::string sound(std::istreambuf_iterator<char>(in), {});
    constexpr size_t kHeader = 36, kTrailer = 22;
    ASSERT_GT(sound.size(), 100u);
    for (size_t eighths = 0; eighths <= 8; ++eighths) {
      const size_t kept = kHeader + (sound.size() - kHeader - kTrailer - 30) * eighths / 8;
      std::ofstream(path, std::ios::binary) << sound.substr(0, kept) << sound.substr(sound.size() - kTrailer);
      Restart();
      ASSERT_EQ(Load(), kSuccess) << kept;
      EXPECT_EQ(ModulesFromRepository(), 1u) << kept;
      EXPECT_EQ(Dump(), loaded) << kept;
    }
  }
  Restart();
  EXPECT_EQ(Load(), kSuccess);
  EXPECT_EQ(ModulesFromRepository(), 0u);
}

TEST_F(ModuleLoading, ACardNameThatClashesLaterSendsTheModuleToTheRepository) {
  ASSERT_EQ(Load(), kSuccess);
  const size_t fields = FldGetNbOfFldU();
  Sql(R"(CREATE TEMP TABLE C AS SELECT * FROM MODCARD WHERE MODNAME='ORDERS'; UPDATE C SET MODNAME='PERIOD';
         INSERT INTO MODCARD SELECT * FROM C;
         UPDATE SYSTMODULE SET LASTMODIFDATE='2025-01-01 00:00:00' WHERE MODNAME='PERIOD')");
  Restart();
  EXPECT_EQ(Load(), kSuccess);
  EXPECT_EQ(ModulesFromRepository(), 2u);
  EXPECT_EQ(FldGetNbOfFldU(), fields);
}

TEST_F(ModuleLoading, AnActionThatClashesInOneProgramIsStillThereForTheOthers) {
  Sql(R"(INSERT INTO SYSTMODULE(APPSYSTNAME,SECTFULLPATH,MODNAME,MODTYPE) VALUES('SHOP','\','EXTRA',2);
         INSERT INTO SYSTMODULELST(APPSYSTNAME,SECTFULLPATH,MODNAME,INCSYSTNAME,INCSECTFULLPATH,INCMODNAME,SEQNO)
         VALUES('SHOP','\','ORDERS','SHOP','\','EXTRA',-1), ('SHOP','\','CUSTOMERS','SHOP','\','PERIOD',1);
         INSERT INTO APPACTION(APPSYSTNAME,MODNAME,ACTNAME,ACTID,ACTCAT,ACTSTATE,ACTINACTIVE)
         VALUES('SHOP','EXTRA','FIRST',900,0,0,0), ('SHOP','PERIOD','SECOND',900,0,0,0);
         INSERT INTO APPACTIONTXT(APPSYSTNAME,MODNAME,ACTNAME,LANGUE)
         VALUES('SHOP','EXTRA','FIRST',2), ('SHOP','PERIOD','SECOND',2))");
  for (auto [program, action, messages] :
       {std::tuple{u"ORDERS", u"FIRST", 1u}, {u"CUSTOMERS", u"SECOND", 0u}}) {
    Restart();
    ASSERT_EQ(Load(program), kSuccess);
    EXPECT_EQ(boxes_->TakeTexts().size(), messages);
    EXPECT_EQ(ActGetNamePsz(ActFindActionByIdH(0, 900)), std::u16string(action));
  }
}

TEST_F(ModuleLoading, AModuleThatComesByTwoWaysIsLoadedOnceAtItsPlaceInTheList) {
  const std::pair<const char*, const char*> changes[] = {
      {"UPDATE SYSTMODULE SET MODTYPE=1 WHERE MODNAME='PERIOD'", "$ALL Sales Period ORDERS "},
      {R"(INSERT INTO SYSTMODULELST VALUES('SHOP','\SALES','ORDERS','SHOP','\SALES','SALES',2))",
       "$ALL Period Sales ORDERS "},
      {R"(INSERT INTO SYSTMODULELST VALUES('SHOP','\SALES','ORDERS','SHOP','\SALES','ORDERS',3))",
       "$ALL Period Sales ORDERS "}};
  for (const auto& [change, order] : changes) {
    Sql(change);
    for (int start = 0; start < 2; ++start) {
      Restart();
      EXPECT_EQ(Load(), kSuccess) << change;
      EXPECT_EQ(Order(), order);
      EXPECT_THAT(boxes_->TakeTexts(), IsEmpty());
    }
  }
}

TEST_F(ModuleLoading, AFullDiskLeavesNoFileAndNoFailure) {
  ASSERT_EQ(Load(), kSuccess);
  fs::remove(OwnFile());
  fs::create_symlink("/dev/full", OwnFile());
  Restart();
  EXPECT_EQ(Load(), kSuccess);
  EXPECT_THAT(boxes_->TakeTexts(), ElementsAre(HasSubstr("Unable to create the fast loading file")));
}

}  // namespace
