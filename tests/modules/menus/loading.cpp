#include "modules/menus/menu_item.h"
#include "tests/support/desktop_driver.h"
#include "tests/support/rights.h"
#include "tests/support/small_shop_menus.h"
#include "zqkrnl/file.h"

namespace {

using platform::driver::PrintMenu;

constexpr const char16_t* kFile = u"D:\\section";

class MenuLoading : public WithSampleMenus {
 protected:
  void Save() {
    _BufFileS* file = FileOpenFileExH(kFile, kFileCreate, nullptr);
    ASSERT_EQ(MenuSaveItemsToMVltF(common_, file), kSuccess);
    ASSERT_EQ(FileCloseFileF(file), kSuccess);
  }
  ResultCode Read() {
    _BufFileS* file = FileOpenFileExH(kFile, kFileRead, nullptr);
    const ResultCode result = MenuLoadItemsFromMVltF(common_, file);
    FileCloseFileF(file);
    return result;
  }
  void DestroyAll() {
    MenuUnrealizeF();
    while (_MenuItemS* item = MenuFindModItemH(common_, nullptr)) MenuDestroyItemV(item);
  }
};

TEST_F(MenuLoading, TheFileBringsBackWhatTheRepositoryGave) {
  Change(
      "UPDATE APPMITEM SET MITEMKEY=-26880,MITEMKIND=4,MITEMFLAGS=1 WHERE MITEMNAME='$QUIT';"
      "UPDATE APPMITEM SET MITEMINACTIVE=1 WHERE MITEMNAME='$CUT';"
      "UPDATE APPMITEM SET MITEMPOS=1 WHERE MITEMFATHER='$MENU_EDIT'");  // these share their place
  Load();
  BuildBar();
  const std::string bar = PrintMenu(MenuGetBarMenuH());
  EXPECT_NE(bar.find("Quit\tCtrl+Q 424 break"), bar.npos) << bar;
  EXPECT_EQ(bar.find("Cu&t"), bar.npos);

  MenuCreateItemF(common_, u"DRAWN", kMenuOwnerDrawn, 0, u"", u"", 0, reinterpret_cast<char16_t*>(2), 0, true,
                  true);
  EXPECT_EQ(MenuGetItemTxtPsz(u"DRAWN"), nullptr);
  Save();
  DestroyAll();
  ASSERT_EQ(Read(), kSuccess);
  BuildBar();
  EXPECT_EQ(PrintMenu(MenuGetBarMenuH()), bar);
  EXPECT_EQ(MenuFindActionByAccKeyH(0x9700), ActFindActionByIdH(0, kActQuit));
  EXPECT_EQ(MenuFindItemH(u"DRAWN"), nullptr);
}

TEST_F(MenuLoading, ADamagedSectionFails) {
  MenuCreateItemF(common_, u"A", kMenuText, 0, u"", u"", 0, u"Text", 0, false, true);
  Save();
  EXPECT_EQ(Read(), kAlreadyExists);
  EXPECT_NE(boxes_.TakeTexts().at(0).find("Menu item name=A, Menu item text=Text"), std::string::npos);
  DestroyAll();
  std::fstream(folder_ / "section", std::ios::in | std::ios::out).seekp(4 + 128).put(41);
  EXPECT_EQ(Read(), kBadParameter);
  EXPECT_NE(boxes_.TakeTexts().at(0).find("Size=41"), std::string::npos);
  std::filesystem::resize_file(folder_ / "section", 100);
  EXPECT_EQ(Read(), kAlreadyShown);
  EXPECT_EQ(boxes_.Take().size(), 1u);
  EXPECT_EQ(MenuFindItemH(nullptr), nullptr);
}

TEST_F(MenuLoading, AUserWithoutARightNeitherSeesNorFiresItsAction) {
  Change("UPDATE APPMITEM SET MITEMKEY=77 WHERE MITEMNAME='$REC_DELETE'");
  UseRights({{u"$INS_CARD", u"T"},
             {u"$UPD_CARD", u"T"},
             {u"$DEL_CARD", u"F"},
             {u"$CREAT_SIMPL_MAC", u"T"},
             {u"$CREAT_COMPL_MAC", u"T"}});
  CurrentProgram()->base.action_groups = ~0u;
  Load();
  MenuRealizeF();
  ActWithdrawDeniedActionsV();
  ASSERT_EQ(MenuCreateBarMenuF(kBarMenuName), kSuccess);
  EXPECT_NE(PrintMenu(MenuGetBarMenuH()).find("&Save\tCtrl+S 402\n  &Undo"), std::string::npos);
  EXPECT_EQ(MenuProcessAccKeyF(77, true), kSuccess);
  EXPECT_EQ(platform::driver::Beeps(0), 1u);
  EXPECT_EQ(MenuUnrealizeF(), kSuccess);
}

}  // namespace
