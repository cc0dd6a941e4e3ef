#include "platform/desktop/desktop.h"
#include "tests/program/security/with_rights.h"
#include "zqkrnl/wutwindow.h"

namespace {

namespace fs = std::filesystem;

class SecurityBlocks : public WithRights {
 protected:
  fs::path CacheFile(const char* folder = "first") const {
    for (const auto& file : fs::recursive_directory_iterator(folder_ / folder)) {
      if (file.is_regular_file()) return file;
    }
    return {};
  }
  static void SetStamp(uint16_t second) {
    const _DatePacketS stamp = {2024, 1, 31, 8, 30, second};
    ASSERT_EQ(ProtChgLastModifDateF(nullptr, &stamp), kSuccess);
    ASSERT_EQ(DbConnCommitF(DbVltConnH()), kSuccess);
  }
};

TEST_F(SecurityBlocks, ComeFromTheirFileUntilTheStampChanges) {
  UseDateLocale(2, u'.', u'.');
  SetStamp(1);
  _SecurityS* block = Load();
  PrgSetProfileHndV(Profile(block, u"BEN"));
  Change("DELETE FROM PROTROLEFUNC WHERE FUNCID='DELETE'");
  EXPECT_TRUE(May(Profile(Load(), u"BEN"), u"$DEL_CARD"));

  SetStamp(2);
  EXPECT_EQ(Ask(u"SELECT GROUP_CONCAT(ASSIGNVAL) FROM PROTASSIGN WHERE ENTRYID='$LAST_UPDATE'"),
            u"2024/01/31 08:30:02");
  EXPECT_TRUE(May(Profile(Load(kSecurityTrustFile), u"BEN"), u"$DEL_CARD"));
  EXPECT_EQ(ProtRefreshSecurityF(block), kSuccess);
  EXPECT_FALSE(ProtIsAssignValTrueB(nullptr, u"$SYSTEM", u"$LOGIN")) << "the program's profile is gone";
  EXPECT_FALSE(May(Profile(block, u"BEN"), u"$DEL_CARD"));

  Change(
      "UPDATE PROTASSIGN SET ASSIGNVAL='2024/01/31 soon' WHERE ENTRYID='$LAST_UPDATE'; DELETE FROM PROTUSR "
      "WHERE "
      "USRID='BEN'");
  EXPECT_EQ(Profile(Load(), u"BEN"), nullptr) << "without a stamp no file is current";
  EXPECT_EQ(Profile(Load(kSecurityTrustFile), u"BEN"), nullptr) << "and none is left";
  EXPECT_THAT(boxes_.TakeTexts(), testing::IsEmpty());
}

TEST_ON_BOTH(SecurityBlocks, LoseARightWithTheNextStamp) {
  SetStamp(1);
  EXPECT_TRUE(May(Profile(Load(), u"BEN"), u"$DEL_CARD"));
  ASSERT_EQ(Run(u"DELETE FROM PROTROLEFUNC WHERE FUNCID='DELETE'", DbVltConnH()), kSuccess);
  SetStamp(2);
  EXPECT_FALSE(May(Profile(Load(), u"BEN"), u"$DEL_CARD"));
  EXPECT_TRUE(May(Profile(Load(), u"BEN"), u"$UPD_CARD"));
  EXPECT_EQ(Ask(u"SELECT COUNT(*) FROM PROTASSIGN WHERE ENTRYID='$LAST_UPDATE'", DbVltConnH()), u"1");
}

TEST_F(SecurityBlocks, TellChangesWithTheSameMomentApart) {
  for (bool has_right : {true, false, true}) {
    Change(std::string("UPDATE PROTFUNC SET FUNCVALUE='") + (has_right ? "T" : "F") +
           "' WHERE FUNCID='DELETE'");
    SetStamp(1);
    EXPECT_EQ(May(Profile(Load(), u"BEN"), u"$DEL_CARD"), has_right);
  }
}

TEST_F(SecurityBlocks, AreCopiedToTheOtherFolders) {
  fs::create_directory(folder_ / "second");
  platform::CopyCut(CurrentSettings().micro_repository_paths, u"D:\\first;D:\\second");
  ASSERT_NE(Load(), nullptr);
  ASSERT_FALSE(CacheFile("second").empty());
  fs::remove(CacheFile());
  Change("DELETE FROM PROTUSR");
  EXPECT_NE(Profile(Load(), u"BEN"), nullptr);
  EXPECT_FALSE(CacheFile().empty());

  UseSetting(nullptr, u"TALVIK", u"D:\\missing\\rights.dau");
  EXPECT_NE(Load(), nullptr) << "only the copy is missing";
  EXPECT_THAT(boxes_.TakeTexts(), testing::ElementsAre(testing::HasSubstr("rights.dau")));
}

TEST_F(SecurityBlocks, WriteNoFileThatWouldTakeARoleForAnEntry) {
  Change("INSERT INTO PROTENTRY VALUES('SHOP','MANAGER',1,'F','T',1)");
  for (int start = 0; start < 2; ++start) EXPECT_TRUE(May(Profile(Load(), u"BEN"), u"$DEL_CARD"));
}

TEST_F(SecurityBlocks, OfAnOlderRepositoryHaveNoRoles) {
  MakeRepositoryOlder();
  DbSetVltConnV(Connect(u"OLDER", {}, kRepository));
  for (int start = 0; start < 2; ++start) {
    _ProfileS* ben = Profile(Load(), u"BEN");
    EXPECT_TRUE(May(ben, u"$LOGIN"));
    EXPECT_FALSE(ProtIsRoleAssignedB(ben, u"SHOP", u"MANAGER"));
  }
  EXPECT_THAT(boxes_.TakeTexts(), testing::IsEmpty());
}

TEST_F(SecurityBlocks, SurviveDamagedFiles) {
  ProtFreeSecurityF(Load());
  const fs::path path = CacheFile();
  std::ifstream file(path, std::ios::binary);
  const std::string sound(std::istreambuf_iterator<char>(file), {});
  for (size_t at = 0; at < sound.size(); at += 7) {
    std::string damaged = sound;
    damaged[at] ^= 0x41;
    std::ofstream(path, std::ios::binary)
        << (at % 5 ? damaged : sound.substr(0, at) + sound.substr(sound.size() - 22));
    _SecurityS* block = Load();
    ASSERT_NE(block, nullptr) << at;
    Profile(block, u"BEN");
    ProtFreeSecurityF(block);
  }
}

TEST_F(SecurityBlocks, MixNoTablesFromBeforeAndAfterAChange) {
  Define("$MAY", 1, 1, "F");
  Assign("$MAY", "T", "ASSIGNPRGTYPE=2,SYSTID='SHOP',PRGID='NOGROUP'");
  SetStamp(1);
  WindowHandle window =
      platform::CreateWindowExW(0, u"STATIC", u"", 0, 0, 0, 9, 9, nullptr, 0, nullptr, nullptr);
  // The message comes while the users are read: after the groups of programs, before the assignments.
  PrgMsgLoopRegisterUserF(
      window,
      [](WindowHandle, _MessageS*) -> int32_t {
        Run(u"DELETE FROM PROTPRGGRPMBR", DbVltConnH());
        Run(u"UPDATE PROTASSIGN SET PRGID='SALES' WHERE ENTRYID='$MAY'", DbVltConnH());
        SetStamp(2);
        return true;
      },
      false, nullptr);
  platform::PostMessageW(window, 3000, 0, 0);
  EXPECT_FALSE(ProtIsAssignValTrueB(Profile(Load(), u"BEN"), u"T", u"$MAY"));
}

TEST_F(SecurityBlocks, NoticeThatAMessageHasFreedThemWhileTheyLoaded) {
  static _SecurityS* block = Load();
  SetStamp(1);
  WindowHandle window =
      platform::CreateWindowExW(0, u"STATIC", u"", 0, 0, 0, 9, 9, nullptr, 0, nullptr, nullptr);
  PrgMsgLoopRegisterUserF(
      window, [](WindowHandle, _MessageS*) -> int32_t { return !ProtFreeSecurityF(block); }, false, nullptr);
  platform::PostMessageW(window, 3000, 0, 0);
  EXPECT_EQ(ProtRefreshSecurityF(block), kAlreadyShown);
}

}  // namespace
