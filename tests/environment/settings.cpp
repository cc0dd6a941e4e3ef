#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <set>

#include "platform/clock.h"
#include "platform/desktop/graphics.h"
#include "platform/failure_plan.h"
#include "platform/locale.h"
#include "platform/modules.h"
#include "platform/process.h"
#include "platform/test_hooks.h"
#include "tests/platform/drive.h"
#include "tests/support/database.h"
#include "tests/support/database_witness.h"
#include "tests/support/shown_boxes.h"
#include "zqkrnl/zqkrnl.h"

namespace {

using testing::ElementsAre, testing::HasSubstr;
using Text = std::u16string;

uint32_t Number(uint32_t entry) {
  uint32_t value = 0xDEAD0000;
  EXPECT_EQ(EnvGetEntryValF(nullptr, entry, &value), kSuccess) << entry;
  return value;
}

Text TextOf(uint32_t entry) {
  const char16_t* text = u"(none)";
  EXPECT_EQ(EnvGetEntryValF(nullptr, entry, &text), kSuccess) << entry;
  return text;
}

// The product is installed in D:\P; the current folder is D:\.
class Settings : public platform::DriveTest {
 protected:
  void SetUp() override {
    DriveTest::SetUp();
    PutKernel(u"D:\\P\\Bin\\ZqWin64\\kernel.dll");
    platform::SetThreadLocale(0x0409);
  }
  void TearDown() override {
    MisCleanUpTaskV(0);
    DriveTest::TearDown();
  }

  static void PutKernel(const char16_t* path) { platform::SetModuleFileName(platform::KernelModule(), path); }
  static void Restart(const char16_t* settings_path = nullptr) {
    MisCleanUpTaskV(0);
    MisInitTaskH(nullptr, settings_path, nullptr);
  }
  void StartWith(const std::string& lines) {
    Write("QRVL.INI", "[OTHER]\nLANGUE=4\n[WEXHOLM]\n" + lines + "\n");
    Restart();
  }
};

TEST_F(Settings, EveryKeyFillsItsEntryAndHasItsDefault) {
  const struct {
    std::string key;
    uint32_t entry, default_value, value;
  } rows[] = {
      {"ASYNCMODE", 43, 1, 101},
      {"CHKHEAP", 3, 1, 0},
      {"COMMIT", 4, 0, 102},
      {"CONFIRM", 5, 2, 103},
      {"CURSORSIZE", 6, 4, 8},
      {"LANGUE", 12, 2, 5},
      {"MAXNBRCHOICE", 14, 65535, 104},
      {"MAXNBRROW", 15, 0, 105},
      {"COMPATIBILITYMODE", 16, 0, 106},
      {"MULTIFETCHPOOLSIZE", 17, 4096, 107},
      {"NBRPAGESFORINSTCACHE", 18, 1, 108},
      {"NBRPAGESFORSELBUF", 19, 1, 31},
      {"CURSOR", 23, 1, 109},
      {"TOOLBOX", 26, 0, 110},
      {"PROTECTDOSMEM", 42, 0, 111},
      {"SKIPVLTDATECHECK", 45, 0, 1},
      {"SAFECOMMIT", 46, 0, 1},
      {"MAXNBRVISIBLEQHLINE", 47, 32, 112},
      {"showprogress", 49, 1, 0},
      {"CHAINMENUPOPUP", 51, 1, 0},
      {"TestMode", 54, 0, 113},
  };
  for (const auto& given : rows) {
    StartWith(given.key + "=" + std::to_string(given.value));
    for (const auto& row : rows)
      EXPECT_EQ(Number(row.entry), &row == &given ? row.value : row.default_value) << row.key;
  }
  EXPECT_EQ(Number(kEnvListBackground), platform::GetSysColor(5));
  EXPECT_EQ(Number(kEnvListGridColour), platform::GetSysColor(6));
  EXPECT_EQ(Number(kEnvRecordBackground), platform::GetSysColor(15));
}

TEST_F(Settings, ValuesAreBroughtIntoTheirRange) {
  const struct {
    const char* line;
    uint32_t entry, value;
  } rows[] = {
      {"LANGUE=0", 12, 2},
      {"LANGUE=6", 12, 2},
      {"LANGUE=-1", 12, 2},
      {"CURSORSIZE=9", 6, 1},
      {"CURSORSIZE=", 6, 1},
      {"MULTIFETCHPOOLSIZE=70000", 17, 64950},
      {"NBRPAGESFORINSTCACHE=-3", 18, 255},
      {"NBRPAGESFORSELBUF=33", 19, 32},
      {"MAXNBRVISIBLEQHLINE=500", 47, 128},
      {"SAFECOMMIT=-7", 46, 1},
      {"CONFIRM=yes", 5, 0},
      {"MAXNBRROW=0000000001234", 15, 12},
      {"QVBACKGROUND=10,20", 22, 0xFF140A},
      {"QHBACKGROUND=1, 2, 3", 20, 0x030201},
      {"QHGRIDCOLOR=0,300,0", 21, 0xFFFFFF},
  };
  for (const auto& row : rows) {
    StartWith(row.line);
    EXPECT_EQ(Number(row.entry), row.value) << row.line;
  }
}

TEST_F(Settings, AHomeFolderAndALanguageAreEnough) {
  platform::SetComputerName(u"DESK");
  StartWith("DIR=D:\\Data\nLANGUE=1");
  std::vector<Text> folders;
  for (uint32_t kind = 0; EnvGetDirPsz(kind); ++kind) folders.push_back(EnvGetDirPsz(kind));
  EXPECT_THAT(folders, ElementsAre(u"D:\\Data\\", u"D:\\Data\\BIN\\ZQWIN64\\", u"D:\\Data\\MICROVLT\\", u"",
                                   u"D:\\Data\\htmldir\\", u"./logfile.txt"));
  EXPECT_EQ(TextOf(kEnvCatalogPath), u"D:\\Data\\BIN\\QRVLREG.DAU");
  EXPECT_EQ(Text(EnvGetConsoleNamePsz()), u"DESK");
  EXPECT_EQ(Text(EnvGetLoginCompanyCodePsz()), u"WEXHOLM");
  char16_t path[261];
  EnvBuildDllFullPathNameV(u"ZQCS", path);
  EXPECT_EQ(Text(path), u"D:\\Data\\BIN\\ZQWIN64\\ZQCSv80U.DLL");
  EnvBuildDllFullPathNameV(Text(250, u'x').c_str(), path);
  EXPECT_EQ(Text(path), u"");

  ShownBoxes boxes;
  ErrDispVAErrWithResV(14, u"X");
  EXPECT_THAT(boxes.TakeTexts(), ElementsAre(HasSubstr("dictionnaire")));

  Write("Data/bin/zqwin64/qrvlreg.dau", "");
  StartWith("DIR=D:\\Data\\\nHTMLDIR=H\nDBCFGDIR=\"C  \"\nSTATION=0123456789ABCDEFG\nIMPORTLOGFILENAME=I");
  EXPECT_EQ(TextOf(kEnvCatalogPath), u"D:\\Data\\BIN\\ZQWIN64\\QRVLREG.DAU");
  EXPECT_EQ(TextOf(kEnvHtmlFolder) + TextOf(kEnvDatabaseConfigFolder) + TextOf(kEnvImportLogFile), u"HCI");
  EXPECT_EQ(TextOf(kEnvStation), u"0123456789ABCDE");
}

TEST_F(Settings, TheNearestFileIsTaken) {
  Write("work/here/other", "");
  platform::SetCurrentDirectoryW(u"D:\\work\\here");
  Restart();
  EXPECT_EQ(TextOf(kEnvSettingsPath), u"D:\\P\\BIN\\QRVL.INI");
  EXPECT_EQ(TextOf(kEnvHomeFolder), u"D:\\P\\");
  for (auto [file, path] : {std::pair{"P/Bin/ZqWin64/qrvl.ini", u"D:\\P\\Bin\\ZqWin64\\QRVL.INI"},
                            {"work/QRVL.INI", u"D:\\work\\QRVL.INI"},
                            {"work/here/QRVL.INI", u"D:\\work\\here\\QRVL.INI"}}) {
    Write(file, "");
    Restart();
    EXPECT_EQ(TextOf(kEnvSettingsPath), path);
  }
  Restart(u"mine.ini  ");
  EXPECT_EQ(TextOf(kEnvSettingsPath), u"mine.ini");
}

TEST_F(Settings, WithoutAHomeFolderTheStartFailsWithAMessage) {
  PutKernel(u"\\kernel.dll");
  ShownBoxes boxes;
  void* channel;
  EXPECT_EQ(MisDoInitTaskF(nullptr, nullptr, nullptr, 0, &channel), kAlreadyShown);
  EXPECT_THAT(boxes.TakeTexts(), ElementsAre(HasSubstr("The variable 'DIR' is not defined")));
  EXPECT_FALSE(MisIsInstInitializedB());

  Write("a/b/c/file", "");
  platform::SetCurrentDirectoryW(u"D:\\a\\b\\c");
  Restart();
  EXPECT_EQ(TextOf(kEnvHomeFolder), u"D:\\a\\");
}

TEST_F(Settings, AReloadKeepsTheUserButANewInstanceDoesNot) {
  Write("mine.ini", "[WEXHOLM]\nCOMMIT=1");
  Restart(u"D:\\mine.ini");
  uint32_t seven = 7;
  for (uint32_t entry : {9, 27, 32}) EnvSetEntryValF(nullptr, entry, &seven);
  for (uint32_t entry : {33, 34, 35}) EnvSetEntryValF(nullptr, entry, u"ANNA");
  Write("QRVL.INI", "[WEXHOLM]\nCOMMIT=2\nDEFCOMPANYCODE=ACME");
  EXPECT_EQ(EnvGetConfigInfoI(2), 1);
  ASSERT_EQ(EnvResyncPrgEnvBlockF(), kSuccess);
  EXPECT_EQ(EnvGetConfigInfoI(2), 2);
  EXPECT_EQ(std::tuple(Number(9), Number(27), Number(32)), std::tuple(7u, ~0u, ~0u));
  EXPECT_EQ(std::tuple(TextOf(33), TextOf(34), TextOf(35)), std::tuple(u"ACME", u"ANNA", u"ANNA"));
  Restart();
  EXPECT_EQ(Text(EnvGetLoginUsrCodePsz()), u"");
}

TEST_F(Settings, EntriesAreSetInTheirOwnWidth) {
  Restart();
  for (uint32_t entry = 0; entry < 60; ++entry) {
    bool exists = entry >= 2 && entry <= 54 && entry != 10 && entry != 13 && entry != 37;
    uint64_t value = 0;
    EXPECT_EQ(EnvGetEntryValF(nullptr, entry, &value), exists ? kSuccess : kNotFound) << entry;
    _EnvBlockS other = {};
    EXPECT_EQ(EnvSetEntryValF(&other, entry, u"ab"),
              exists && entry != 42 && entry < 44 ? kSuccess : kNotFound)
        << entry;
  }
  uint32_t value = 0x12342E02;
  EnvSetEntryValF(nullptr, kEnvDateOrder, &value);
  EXPECT_EQ(Number(kEnvDateOrder), 2u);
  EnvSetEntryValF(nullptr, kEnvDateSeparator, u"\u212E");
  EXPECT_EQ(Number(kEnvDateSeparator), 0xDEAD002E);
  EnvSetEntryValF(nullptr, kEnvStation, u"  a b  ");
  EXPECT_EQ(TextOf(kEnvStation), u"  a b");
  EnvSetEntryValF(nullptr, kEnvLoginUser, Text(99, u'x').c_str());
  EXPECT_EQ(TextOf(kEnvLoginUser) + TextOf(kEnvLoginCompanyCode), Text(16, u'x') + u"WEXHOLM");
}

TEST_F(Settings, TheLocalePartFollowsTheThread) {
  Restart();
  EXPECT_EQ(EnvGetDefDateFormatU(), 3u);
  platform::SetThreadLocale(0x0407);
  EnvSetEntryValF(nullptr, kEnvTimeSeparator, "h");
  EXPECT_EQ(std::tuple(EnvGetDefDateFormatU(), EnvGetConfigInfoI(0), EnvGetConfigInfoI(1)),
            std::tuple(2u, '.', ':'));
  EXPECT_EQ(std::tuple(Number(40) & 0xFFFF, Number(41) & 0xFFFF), std::tuple(uint32_t{','}, uint32_t{'.'}));

  platform::SetFreeLocaleItem(platform::LOCALE_IDATE, u"2");
  platform::SetThreadLocale(platform::kFreeLocale);
  EXPECT_EQ(std::tuple(EnvGetDefDateFormatU(), TextOf(kEnvCurrency)), std::tuple(1u, u"€"));
}

TEST_F(Settings, TheLanguageHasSeveralForms) {
  Restart();
  for (auto [language, tool, text] : {std::tuple{1u, 1u, u"1"}, {5u, 2u, u"5"}, {0u, 2u, u"2"}}) {
    EnvSetCurLangV(language);
    EXPECT_EQ(std::tuple(EnvGetCurToolLangU(), EnvGetCurLangOffsetU(), Text(EnvGetCurLangPsz())),
              std::tuple(tool, tool - 1, text));
  }
  EnvSetCurLangV(1);
  MisCleanUpTaskV(0);
  EnvSetCurLangV(1);
  EXPECT_EQ(EnvGetCurLangU(), 2u);
}

TEST_F(Settings, KeysByNameComeBackAsTheyWereWritten) {
  StartWith("; a remark");
  char16_t text[21];
  for (auto [written, read] :
       {std::pair{u" \tplain", u"plain"}, {u"\"quoted\"", u"\"quoted\""}, {u"'a'", u"'a'"}}) {
    EXPECT_EQ(IniWritePrivateProfileStrI(nullptr, u"Key", written), 0);
    IniReadPrivateProfileStrI(u"wexholm", u"KEY", u"", text, 20);
    EXPECT_EQ(Text(text), read);
  }
  EXPECT_EQ(IniReadPrivateProfileStrI(nullptr, u"none", u"default", text, 3), 3);
  EXPECT_THAT(Read("QRVL.INI"), HasSubstr("; a remark"));
  EXPECT_EQ(IniReadPrivateProfileIntU(u"S", u"N", ~0u), ~0u);
  IniWritePrivateProfileIntI(u"S", u"N", 4000000000);
  EXPECT_EQ(IniReadPrivateProfileIntU(u"S", u"N", 0), 4000000000);
  Write("QRVL.INI", "[S]\nN=5");
  EXPECT_EQ(IniReadPrivateProfileIntU(u"S", u"N", 0), 5u);
  platform::PlanFailure({platform::Operation::kWrite});
  EXPECT_EQ(IniWritePrivateProfileIntI(u"S", u"N", 6), 1);
}

TEST_F(Settings, TheClockGivesTextsAndIdentifiers) {
  platform::SetTimeZone("+00:00");
  platform::SetClock(platform::ToFileTime({63 * 86400 + 8 * 3600 + 5 * 60 + 9, 7'000'000}), 86'400'000 + 61);
  Restart();
  char16_t text[17];
  EnvGetCurTimeV(text);
  EXPECT_EQ(Text(text), u"08:05:09");
  EnvGetCurTimeExtV(text, 17, true);
  EXPECT_EQ(Text(text), u"08:05:09:007");
  EnvGetCurTimeExtV(text, 6, true);
  EXPECT_EQ(Text(text), u"08:05");
  EnvGetCurDateV(kDayMonthYear, text);
  EXPECT_EQ(Text(text), u"05/03/1970");

  platform::MoveClock(11);
  std::set<Text> ids;
  for (int i = 0; i < 238329; ++i) {
    EnvGetUidV(text);
    ids.insert(text);
  }
  EXPECT_EQ(Text(text).substr(5), u"0110001A001");
  EXPECT_EQ(ids.size(), 238328u);

  for (int i = 0; i < 2; ++i) {  // instances that start in the same tick
    Restart();
    EnvGetUidV(text);
    EXPECT_TRUE(ids.insert(text).second);
  }
}

TEST_F(Settings, TemporaryNamesAreWholeOrEmpty) {
  char16_t first[261], second[261];
  EnvBuildTmpFileNameV(u"abc", first, 261);
  EnvBuildTmpFileNameV(u"abc", second, 261);
  EXPECT_NE(Text(first).find(u"\\abc"), Text::npos);
  EXPECT_NE(Text(first), second);
  EnvBuildTmpFileNameV(u"abc", second, 5);
  EXPECT_EQ(Text(second), u"");
}

using MicroRepositoryFolders = WithDatabase;

TEST_F(MicroRepositoryFolders, OfAConnectionComeBeforeThoseOfTheBlock) {
  Start("");
  EnvSetEntryValF(nullptr, kEnvMicroRepositoryPaths, u"D:\\all");
  EXPECT_EQ(Text(EnvGetMicroVltDirPsz(connection_)), u"D:\\all");
  _CatEntryS entry = siblings::DbMakeEntry(u"OWN", kPath, {});
  platform::CopyCut(entry.micro_repository_paths, u"D:\\own");
  EXPECT_EQ(Text(EnvGetMicroVltDirPsz(DbConnMakeH(&entry, nullptr))), u"D:\\own");
}

}  // namespace
