#include "tests/support/rights.h"
#include "tests/support/small_shop_menus.h"
#include "zqkrnl/file.h"

namespace {

constexpr const char16_t* kFile = u"D:\\section";

class ActionLoading : public WithSampleMenus {
 protected:
  static std::u16string Dump() {
    std::u16string dump;
    for (_ActionS* action = ActFindFirstActionH(0); action; action = ActFindNextActionH(action)) {
      uint32_t state = 0;
      ActGetStateF(action, &state);
      const uint32_t id = ActGetIdU(action) < kActFirstAutomatic ? ActGetIdU(action) : 0;
      for (uint32_t number : {id, state, uint32_t{ActGetCategoryE(action)}}) dump += NumberText(number).text;
      for (auto get : {ActGetNamePsz, ActGetToolTipTextPsz, ActGetStatusBarTextPsz, ActGetButtonTextPsz,
                       ActGetHelpTextPsz})
        dump += u'|' + std::u16string(get(action));
    }
    return dump;
  }
  void Save() {
    _BufFileS* file = FileOpenFileExH(kFile, kFileCreate, nullptr);
    ASSERT_EQ(ActModSaveAllActionToUVltF(common_, file), kSuccess);
    ASSERT_EQ(FileCloseFileF(file), kSuccess);
  }
  ResultCode ReadBack() {
    ActDelAllActionF(0);
    std::vector<char16_t> scratch(kLongTextSize);
    _BufFileS* file = FileOpenFileExH(kFile, kFileRead, nullptr);
    const ResultCode result = ActModLoadAllActionFromUVltF(common_, file, scratch.data());
    FileCloseFileF(file);
    return result;
  }
};

TEST_F(ActionLoading, TheFileBringsBackWhatTheRepositoryGave) {
  Change(
      "UPDATE APPACTION SET ACTSTATE=6 WHERE ACTNAME='$CUT';"
      "UPDATE APPACTION SET ACTINACTIVE=1 WHERE ACTNAME='$COPY';"
      "UPDATE APPACTIONTXT SET ACTHELP='Aide é'||printf('%.40000c','x') WHERE ACTNAME='$QUIT'");
  Load();
  EXPECT_TRUE(ActIsCheckMarkB(ActFindActionByIdH(0, kActCut)));
  EXPECT_FALSE(ActIsAliveB(ActFindActionByIdH(0, kActCopy)));
  EXPECT_EQ(ActGetIdU(ActFindActionH(0, kBarMenuName)), kActFirstAutomatic);
  EXPECT_EQ(ActGetHelpTextPsz(ActFindActionH(0, u"$QUIT")), u"Aide é" + std::u16string(32761, u'x'));

  const std::u16string loaded = Dump();
  Save();
  ASSERT_EQ(ReadBack(), kSuccess);
  EXPECT_EQ(Dump(), loaded);
  EXPECT_GT(ActGetIdU(ActFindActionH(0, kBarMenuName)), kActFirstAutomatic);
}

TEST_F(ActionLoading, ARowWhoseIdIsTakenIsPassedOver) {
  AddAction(own_, u"MINE", kActCopy);
  Load();
  EXPECT_EQ(boxes_.Take().size(), 1u);
  EXPECT_EQ(ActFindActionH(0, u"$COPY"), nullptr);
  EXPECT_NE(ActFindActionH(0, u"$QUIT"), nullptr);
}

TEST_F(ActionLoading, ADamagedSectionFails) {
  AddAction(common_, u"AB", 77);
  ActSetToolTipTextF(ActFindActionByIdH(0, 77), std::u16string(50, u't').c_str());
  Save();
  const std::filesystem::path path = folder_ / "section";
  constexpr size_t kNameAt = 4 + 48, kSize = kNameAt + 5 * 4 + 2 * (2 + 40) + 4;
  ASSERT_EQ(std::filesystem::file_size(path), kSize);
  ASSERT_EQ(ReadBack(), kSuccess);

  std::filesystem::resize_file(path, kSize - 1);
  EXPECT_EQ(ReadBack(), kAlreadyShown);
  std::fstream(path, std::ios::in | std::ios::out).seekp(kNameAt).put(17);
  EXPECT_EQ(ReadBack(), kAlreadyShown);
  EXPECT_EQ(ActGetNbOfActionU(0), 0u);
  EXPECT_EQ(boxes_.Take().size(), 2u);
}

TEST_F(ActionLoading, GroupsAndRightsDenyTheStandardActions) {
  UseRights(
      {{u"$INS_CARD", u"T"}, {u"$DEL_CARD", u"F"}, {u"$CREAT_SIMPL_MAC", u"T"}, {u"$CREAT_COMPL_MAC", u"F"}});
  CurrentProgram()->base.action_groups = ~0x200u;
  for (uint32_t id : {kActInsertRecord, kActCreateSimpleSearch, kActRemoveSearchMacro, kActCopy, kActQuit})
    EXPECT_FALSE(ActIsDeniedB(id)) << id;
  for (uint32_t id : {kActDeleteRecord, kActCreateDeleteMacro, kActCreateQuery, kActFirstRow, kActSelectRow})
    EXPECT_TRUE(ActIsDeniedB(id)) << id;
  EXPECT_FALSE(ActIsDeniedBySystemRightsB(kActFirstRow));

  Load();
  DefineAction(own_, u"$QUERY_CREATE");
  DefineAction(own_, u"$FOUND_FIRST");
  ActWithdrawDeniedActionsV();
  EXPECT_EQ(boxes_.Take().size(), 1u) << "nobody has defined $UPD_CARD";
  EXPECT_FALSE(ActIsAliveB(ActFindActionByIdH(0, kActUpdateRecord)));
  EXPECT_FALSE(ActIsAliveB(ActFindActionByIdH(0, kActRemoveQuery)));
  EXPECT_FALSE(ActIsAliveB(ActFindActionByIdH(0, kActCreateQuery))) << "the program's own takes no right";
  EXPECT_TRUE(ActIsAliveB(ActFindActionByIdH(0, kActFirstRow))) << "the program has its own";
}

}  // namespace
