#include "platform/desktop/graphics.h"
#include "tests/support/desktop_driver.h"
#include "tests/support/small_shop_menus.h"
#include "tests/support/window.h"

namespace {

using namespace platform;
using namespace platform::driver;

class GeneratedMenus : public WithSampleMenus {
 protected:
  ~GeneratedMenus() override {
    MisFindCurMasterP()->main_window = nullptr;
    EndWindowTest();
  }
  void Open() {
    CopyCut(CurrentSettings().micro_repository_paths, u"D:\\");
    EnvSetEntryValF(nullptr, kEnvLoginUser, u"BEN");
    ASSERT_EQ(PrgLoadSecurityF(1), kSuccess);
    Load();
    BuildBar();
  }
  static std::string Popup(int32_t place) { return PrintMenu(GetSubMenu(MenuGetBarMenuH(), place)); }
  static void AddChainRows() {
    Change(
        "INSERT INTO "
        "SYSTMENULIST(APPSYSTNAME,APPSUBSYSTNAME,APPOWNSYSTNAME,MENUPOS,MENUPROG,ACCESSCAT,TALVIKPRGID)"
        " VALUES('$SYSTEM','MENU','SHOP',40,NULL,0,NULL),('$SYSTEM','MENU','SHOP',50,'SHOP,OLD',1,'ORDERS'),"
        " ('$SYSTEM','MENU','SHOP',60,'~SHOP,MORE',2,'ORDERS'),('$SYSTEM','MENU','SHOP',70,'BANK,SAFE',1,'"
        "SAFE');"
        "INSERT INTO SYSTMENULISTTXT(APPSYSTNAME,APPSUBSYSTNAME,APPOWNSYSTNAME,MENUPOS,LANGUE,MENUDESC)"
        " SELECT '$SYSTEM','MENU','SHOP',P.column1,L.column1,P.column2"
        " FROM (VALUES(40,'~-----'),(50,'~&Archives'),(60,'R&égie'),(70,'Not for Ben')) P,(VALUES(1),(2)) L");
  }
  static Handle MainWindowWithBar(std::vector<uint64_t>& commands) {
    const auto receive = [&](Handle window, uint32_t message, uint64_t wparam, int64_t lparam) -> int64_t {
      if (message == WM_COMMAND) commands.push_back(wparam);
      if (message == WM_MEASUREITEM)
        MenuMeasureChainMenuItemV(window, reinterpret_cast<_MeasureItemS*>(lparam));
      if (message == WM_DRAWITEM) MenuDrawChainMenuItemV(window, reinterpret_cast<_DrawItemS*>(lparam));
      if (message == WM_MENUCHAR) return MakeLong(MenuFindChainMenuPosU(wparam & 0xFFFF), MNC_EXECUTE);
      return DefWindowProcW(window, message, wparam, lparam);
    };
    const Handle window =
        CreateTestWindow({.style = WS_OVERLAPPEDWINDOW | WS_VISIBLE, .place = {0, 0, 900, 400}}, receive);
    MisFindCurMasterP()->main_window = window;
    platform::SetMenu(window, MenuGetBarMenuH());
    return window;
  }

  static constexpr int32_t kUpdates = 0, kPrograms = 6;
};

TEST_F(GeneratedMenus, MacroCommandsComeBehindSeparatorsThatAreMadeOnce) {
  EXPECT_EQ(MenuAddMacroItemF(u"Early", 2, false, 31999, 0), kAlreadyShown);
  EXPECT_EQ(boxes_.TakeTexts().at(0), "The menu related to the macro-command 'Early' is not defined.");
  Open();
  EXPECT_EQ(MenuAddMacroItemF(u"Odd", 8, false, 31999, 0), kBadParameter);
  EXPECT_EQ(boxes_.Take().size(), 1u);

  const std::string own = Popup(kUpdates);
  ASSERT_EQ(MenuAddMacroItemF(u"Raise", 2, false, ActNewMenuIdU(), 0), kSuccess);
  ASSERT_EQ(MenuAddMacroItemF(u"Purge", 3, true, ActNewMenuIdU(), 55), kSuccess);
  ASSERT_EQ(MenuAddMacroItemF(u"Copy", 7, true, ActNewMenuIdU(), 0), kSuccess);
  EXPECT_EQ(Popup(kUpdates), own + "-\nRaise 31000\n-\nPurge 31001\nCopy 31002\n");
  EXPECT_EQ(MenuFindActionByAccKeyH(55), ActFindActionH(0, u"$31001"));
  ActDelActionF(ActFindActionByIdH(0, 31001));
  EXPECT_EQ(Popup(kUpdates), own + "-\nRaise 31000\n-\nCopy 31002\n");
}

TEST_F(GeneratedMenus, TheChainMenuIsLoadedAnew) {
  AddChainRows();
  Open();
  ASSERT_EQ(MenuLoadChainMenuFromVltF(u"$system", u"MENU"), kSuccess);
  ActDelActionF(ActFindActionByIdH(0, 30001));
  ASSERT_EQ(MenuLoadChainMenuFromVltF(u"$system", u"MENU"), kSuccess);
  EXPECT_EQ(Popup(kPrograms),
            "(drawn) 30000\n(drawn) 30001\n(drawn) 30002\n- grey\n(drawn) 30004 grey\n(drawn) 30005\n");
  EXPECT_EQ(std::u16string(MenuGetChainPrgNamePsz(ActFindActionByIdH(0, 30005))), u"~SHOP,MORE");
  EXPECT_EQ(MenuGetChainPrgAccessCatU(ActFindActionByIdH(0, 30005)), 2u);

  ASSERT_EQ(MenuLoadChainMenuFromVltExF(u"$SYSTEM", u"MENU", false), kSuccess);
  EXPECT_EQ(Popup(kPrograms), "");
  EXPECT_EQ(MenuGetChainPrgNamePsz(nullptr), nullptr);
  const char16_t* label = nullptr;
  ASSERT_EQ(MenuGetCMenuInfoF(MenuGetNextCMenuH(nullptr), &label, nullptr, nullptr, nullptr), kSuccess);
  EXPECT_EQ(std::u16string(label), u"&Orders");
  EXPECT_EQ(MenuLoadChainMenuFromVltF(label, label), kNotFound);
  EXPECT_EQ(MenuGetNextCMenuH(nullptr), nullptr);
}

TEST_F(GeneratedMenus, RepeatedLabelsAreNumbered) {
  const std::u16string label(44, u'x');
  const _ChainMenuItemS* entry = nullptr;
  for (int repeat = 0; repeat < 100; ++repeat) {
    ASSERT_EQ(MenuAddChainItemF(label.c_str(), u"P", 1, u"P", false, false, false), kSuccess);
    entry = MenuGetNextCMenuH(entry);
  }
  EXPECT_EQ(MenuAddChainItemF(label.c_str(), u"P", 1, u"P", false, false, false), kAlreadyExists);
  EXPECT_EQ(MenuAddChainItemF(u"New", u"P", 1, u"P", false, false, true), kNotFound);
  const char16_t* last = nullptr;
  ASSERT_EQ(MenuGetCMenuInfoF(entry, &last, nullptr, nullptr, nullptr), kSuccess);
  EXPECT_EQ(last, label.substr(0, 41) + u"(99)");
}

TEST_F(GeneratedMenus, AProgramIsChosenByTheMnemonicThatWasDrawn) {
  AddChainRows();
  Open();
  ASSERT_EQ(MenuLoadChainMenuFromVltF(u"$SYSTEM", u"MENU"), kSuccess);
  EXPECT_EQ(MenuFindChainMenuPosU(u'o'), kNoPosition);
  std::vector<uint64_t> commands;
  const Handle window = MainWindowWithBar(commands);
  QueueSteps({[](const ModalInfo&) { TakePicture(nullptr); }, step::Type(u"é")});
  TrackPopupMenu(GetSubMenu(MenuGetBarMenuH(), kPrograms), 0, 50, 50, 0, window, nullptr);
  Pump();
  EXPECT_EQ(commands, std::vector<uint64_t>{30005});
  EXPECT_EQ(MenuFindChainMenuPosU(u'a'), kNoPosition) << "it is inactive";
}

}  // namespace
