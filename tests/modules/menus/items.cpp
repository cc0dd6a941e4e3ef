#include <gmock/gmock.h>

#include <random>

#include "modules/menus/menu_item.h"
#include "tests/support/desktop_driver.h"
#include "tests/support/instance.h"
#include "tests/support/new_action.h"
#include "tests/support/shown_boxes.h"
#include "tests/support/window.h"
#include "zqkrnl/env.h"

namespace {

using namespace platform;
using namespace platform::driver;
using Texts = std::vector<std::string>;

// Returns the texts of a menu, as in "File(Open Save) Help".
std::string Outline(Handle menu) {
  std::string outline;
  for (int32_t place = 0; place < GetMenuItemCount(menu); ++place) {
    char16_t text[50] = {};
    GetMenuStringW(menu, place, text, 50, MF_BYPOSITION);
    outline += (place ? " " : "") + Utf8(text);
    if (Handle popup = GetSubMenu(menu, place)) outline += "(" + Outline(popup) + ")";
  }
  return outline;
}

class MenuItems : public WithInstance {
 protected:
  MenuItems() {
    UseLanguage(2);
    Define(u"Bar", kMenuPopup, u"", 0);
    Define(u"Help", kMenuPopup, u"Bar", 9);
    Define(u"File", kMenuPopup, u"Bar", 1);
    Define(u"Save", kMenuText, u"File", 7, kSaveKey);
    Define(u"Open", kMenuText, u"File", 3);
    Define(u"Recent", kMenuPopup, u"File", 5);
    Define(u"One", kMenuText, u"Recent", 1);
  }
  ~MenuItems() override {
    EXPECT_EQ(boxes.TakeTexts(), Texts());
    EndWindowTest();
  }

  // Defines a menu item and its action under one name, as the repository does.
  void Define(const char16_t* name, uint32_t kind, const char16_t* father, uint32_t position,
              uint32_t key = 0) {
    DefineAction(module, name);
    ASSERT_EQ(MenuCreateItemF(module, name, kind, 0, father, name, position, name, key, false, true),
              kSuccess);
  }
  ResultCode Add(const char16_t* name, const char16_t* father, _ActionS* action, uint32_t kind = kMenuText) {
    return MenuAddItemF(own, name, kind, 0, father, action, kMenuLastPosition, name, 0);
  }
  static _ActionS* Action(const char16_t* name) { return ActFindActionH(0, name); }
  static void BuildBar() {
    ASSERT_EQ(MenuRealizeF(), kSuccess);
    ASSERT_EQ(MenuCreateBarMenuF(u"Bar"), kSuccess);
  }
  static std::string Bar() { return Outline(MenuGetBarMenuH()); }

  static constexpr uint32_t kSaveKey = 0x9700;
  ShownBoxes boxes;
  _ModuleS *module = NewModule(u"COMMON"), *own = NewModule(u"OWN", kModulePrivate);
};

TEST_F(MenuItems, AreBuiltOnlyWhenRealizedAndTheLaterModuleWins) {
  EXPECT_EQ(MenuUnrealizeF(), kNotOpened);
  EXPECT_EQ(MenuCreateBarMenuF(u"Bar"), kNotOpened);
  EXPECT_EQ(MenuBuildPopupMenuH(u"File"), nullptr);
  EXPECT_EQ(MenuCreateItemF(module, u"OPEN ", kMenuText, 0, u"", u"", 0, u"", 0, false, true),
            kAlreadyExists);
  MenuCreateItemF(own, u"open", kMenuText, 0, u"Help", u"Open", 1, u"Load\\aF3", 0, false, true);
  BuildBar();
  EXPECT_EQ(MenuRealizeF(), kAlreadyOpened);
  EXPECT_EQ(Bar(), "File(Recent(One) Save) Help(Load\tF3)");
  EXPECT_EQ(Outline(MenuBuildPopupMenuH(u"File")), "Recent(One) Save");
  EXPECT_EQ(MenuFindActionByMenuHndH(GetSubMenu(MenuGetBarMenuH(), 1)), Action(u"Help"));
}

TEST_F(MenuItems, WithoutActionOrFatherAreReported) {
  MenuCreateItemF(own, u"Lost", kMenuText, 0, u"File", u"Nothing", 1, u"Lost", 0, false, true);
  Define(u"Orphan", kMenuText, u"Nobody", 1);
  Define(u"Loop", kMenuPopup, u"Loop", 2);
  BuildBar();
  EXPECT_EQ(boxes.TakeTexts(), (Texts{"The menu item 'LOST' is attached to an undefined action ('NOTHING').",
                                      "The father 'NOBODY' of the menu item 'ORPHAN' is not defined.",
                                      "The father 'LOOP' of the menu item 'LOOP' is not defined."}));
  EXPECT_EQ(Bar(), "File(Open Recent(One) Save) Help()");
  EXPECT_EQ(MenuDelItemF(u"Loop"), kSuccess);
}

TEST_F(MenuItems, FollowTheirActions) {
  BuildBar();
  const Handle file = GetSubMenu(MenuGetBarMenuH(), 0);
  ActHideActionF(Action(u"Recent"), false);
  ActSetStateF(Action(u"Save"), kActDisabled | kActChecked, false);
  ActCheckMarkActionF(Action(u"One"));
  EXPECT_EQ(PrintMenu(file), "Open 20004\nSave 20003 checked grey\n");
  ActShowActionF(Action(u"Recent"), false);
  EXPECT_EQ(PrintMenu(GetSubMenu(file, 1)), "One 20006 checked\n");

  ActHideActionF(Action(u"Help"), false);
  ActShowActionF(Action(u"Help"), false);
  EXPECT_EQ(Bar(), "File(Open Recent(One) Save)") << "an entry of the bar does not come back";
}

TEST_F(MenuItems, APopupOutsideTheBarShowsWhatIsDisabledAndChecked) {
  ASSERT_EQ(MenuRealizeF(), kSuccess);
  ActSetStateF(Action(u"Save"), kActDisabled | kActChecked, false);
  EXPECT_TRUE(PrintMenu(MenuBuildPopupMenuH(u"File")).ends_with("Save 20003 checked grey\n"));
}

TEST_F(MenuItems, OfTheKernelsMenusAreGreyWhileThoseHoldNothing) {
  DefineAction(module, u"Reports", kActQueryMenu);
  MenuCreateItemF(module, u"Reports", kMenuPopup, 0, u"Bar", u"Reports", 4, u"Reports", 0, false, true);
  BuildBar();
  const auto bar = [] { return PrintMenu(MenuGetBarMenuH()); };
  EXPECT_THAT(bar(), testing::HasSubstr("Reports grey\n"));
  EXPECT_THAT(bar(), testing::HasSubstr("Help\n")) << "a host may fill it as it opens";

  _ActionS* action = AddAction(own, u"Sales");
  ASSERT_EQ(Add(u"Sales", u"Reports", action), kSuccess);
  EXPECT_THAT(bar(), testing::HasSubstr("Reports\n"));
  ActHideActionF(action, false);
  EXPECT_THAT(bar(), testing::HasSubstr("Reports grey\n"));
}

TEST_F(MenuItems, OfAWithdrawnActionGoAndStayAway) {
  MenuCreateItemF(module, u"Again", kMenuText, 0, u"File", u"Open", 6, u"Again", 0, false, true);
  BuildBar();
  ActDelActionF(Action(u"Open"));
  EXPECT_EQ(Bar(), "File(Recent(One) Save) Help()");
  ActCheckMarkActionF(AddAction(own, u"Open"));
  EXPECT_EQ(Bar(), "File(Recent(One) Save) Help()");
  ActDelActionF(Action(u"Save"));
  ActFreeActionV(Action(u"Save"));
  EXPECT_EQ(MenuFindItemH(u"Save"), nullptr);
  EXPECT_EQ(MenuUnrealizeF(), kSuccess);
}

TEST_F(MenuItems, AreAddedHiddenAndRevivedAtRunTime) {
  BuildBar();
  _ActionS* action = AddAction(own, u"New");
  EXPECT_EQ(Add(u"New", u"File", nullptr), kBadParameter);
  EXPECT_EQ(Add(u"Save", u"File", action), kAlreadyExists);
  ASSERT_EQ(Add(u"New", u"File", action), kSuccess);
  EXPECT_EQ(MenuFindItemH(u"New")->position, 8u);
  ASSERT_EQ(MenuDelItemF(u"Recent"), kSuccess);
  EXPECT_EQ(MenuDelItemF(u"One"), kNotFound);
  EXPECT_EQ(Bar(), "File(Open Save New) Help()");

  EXPECT_EQ(Add(u"One", u"Help", action, kMenuPopup), kBadParameter);
  ASSERT_EQ(Add(u"One", u"Help", action), kSuccess);
  EXPECT_NE(MenuFindModItemH(own, u"One"), nullptr);
  ActFreeActionV(Action(u"One"));  // the item belongs to the other action now
  EXPECT_EQ(Bar(), "File(Open Save New) Help(One)");
  ActDelActionF(action);
  EXPECT_EQ(Bar(), "File(Open Save) Help()");
  EXPECT_EQ(MenuFindModItemH(own, nullptr), nullptr);
}

TEST_F(MenuItems, KeepTheirPlacesWhileUnrealized) {
  BuildBar();
  ASSERT_EQ(MenuUnrealizeF(), kSuccess);
  MenuDelItemF(u"Save");
  EXPECT_EQ(Bar(), "File(Open Recent(One)) Help()");
  MenuRealizeF();
  ActHideActionF(Action(u"Open"), false);
  EXPECT_EQ(Bar(), "File(Recent(One)) Help()");
  ASSERT_EQ(MenuCreateBarMenuF(u"Bar"), kSuccess);
  EXPECT_EQ(Bar(), "File(Open Recent(One)) Help()") << "building does not ask whether an action is hidden";
}

TEST_F(MenuItems, KeysFireEnabledActions) {
  std::vector<uint64_t> commands;
  MisFindCurMasterP()->main_window =
      CreateTestWindow({}, [&](Handle window, uint32_t message, uint64_t w, int64_t l) {
        if (message == WM_COMMAND) commands.push_back(w);
        return DefWindowProcW(window, message, w, l);
      });
  BuildBar();
  EXPECT_EQ(MenuProcessAccKeyF(0, true), kNotFound);
  ActHideActionF(Action(u"Save"), false);
  EXPECT_EQ(MenuProcessAccKeyF(kSaveKey, false), kSuccess);
  ActTriggerEventF(5);
  ActDisableActionF(Action(u"Save"), false);
  EXPECT_EQ(MenuProcessAccKeyF(kSaveKey, true), kSuccess);
  Pump();
  EXPECT_EQ(commands, (std::vector<uint64_t>{5, 0x10000 + 20003}));
  MisFindCurMasterP()->main_window = nullptr;
}

// Returns the texts that should stand in the holder's menu, as the links between the items tell it.
std::string Believed(const _MenuItemS& holder) {
  std::string outline;
  for (const _MenuItemS* item = menus::FirstOf(holder.entries); item; item = item->next_entry) {
    outline += (item->previous_entry ? " " : "") + Utf8(item->text);
    if (item->kind == kMenuPopup) outline += "(" + Believed(*item) + ")";
  }
  return outline;
}

TEST_F(MenuItems, NoSequenceOfChangesMeetsAnotherEntry) {
  const char16_t* const names[] = {u"File", u"Help", u"Recent", u"Open", u"Save", u"One", u"Two", u"Three"};
  BuildBar();
  std::mt19937 random(1);
  const auto any = [&] { return names[random() % std::size(names)]; };
  size_t longest = 0;
  for (int step = 0; step < 20000; ++step) {
    const uint32_t which = random() % std::size(names);
    const char16_t* name = names[which];
    switch (random() % 16) {
      case 0:
        ActDelActionF(Action(name));
        break;
      case 1:
        ActFreeActionV(Action(name));
        break;
      case 2:
        MenuDelItemF(name);
        break;
      case 3:
        random() % 8 ? MenuRealizeF() : MenuUnrealizeF();
        break;
      case 4:
        if (MenuRealizeF() == kAlreadyOpened) MenuCreateBarMenuF(u"Bar");
        break;
      case 5:
        ActSetStateF(Action(name), random() % 64, random() % 2);
        break;
      case 6:
        ActShowActionF(Action(name), true);
        break;
      default:
        AddAction(own, name);
        MenuAddItemF(own, name, which < 3 ? kMenuPopup : kMenuText, 0,
                     which < 2 ? u"Bar" : names[random() % 3], Action(any()), random() % 4, name, 0);
    }
    ASSERT_EQ(Bar(), Believed(*MenuFindItemH(u"Bar"))) << step;
    longest = std::max(longest, Bar().size());
    for (const std::string& text : boxes.TakeTexts()) ASSERT_TRUE(text.starts_with("The ")) << text;
  }
  EXPECT_GT(longest, 30u);
}

}  // namespace
