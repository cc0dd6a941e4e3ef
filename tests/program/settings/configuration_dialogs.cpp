#include "platform/process.h"
#include "platform/test_hooks.h"
#include "tests/program/settings/with_settings.h"

namespace {

using namespace platform;
using namespace platform::driver;
using testing::ElementsAre;

class ConfigurationDialogs : public WithSavedSettings {
 protected:
  // Returns the digits of the levels that an action's dialog offers.
  std::string Offered(uint32_t action) {
    std::string levels;
    const Step look = [&](const ModalInfo& dialog) {
      for (int32_t level = kCfgOption; level <= kCfgSystem; ++level) {
        if (IsWindowEnabled(GetDlgItem(dialog.window, kCfgFirstLevelButton + level)))
          levels += std::to_string(level);
      }
    };
    EXPECT_EQ(Act(action, {look, step::Key(VK_ESCAPE)}), Texts());
    return levels;
  }
};

TEST_F(ConfigurationDialogs, OfferWhatTheUserMaySaveAndWhatIsThereToLoad) {
  ChangeRepository("UPDATE PROTENTRY SET DEFAULTVAL='1,4' WHERE ENTRYID='$SAVE_TOOL_FMT_2'");
  Begin();
  EXPECT_EQ(Offered(kActSaveDefaultAnswers), "012");
  EXPECT_EQ(Offered(kActSaveToolFormats), "14");
  EXPECT_EQ(Offered(kActLoadDefaultAnswers), "");
  EXPECT_EQ(Offered(kActLoadPrintSettings), "");
  EXPECT_EQ(PrgCfgSaveValDefF(u"CUSTOMERS", kCfgSystem, u"CUSTOMERS") |
                PrgCfgSaveValDefF(u"CUSTOMERS", kCfgOption, u"MINE") | DbConnCommitF(DbVltConnH()),
            kSuccess);
  EXPECT_EQ(Offered(kActLoadDefaultAnswers), "05");
  EXPECT_EQ(Offered(kActDeleteDefaultAnswers), "0");
}

TEST_F(ConfigurationDialogs, AUsersOwnAnswersAreLoadedAndDeletedWithoutALayoutFile) {
  Begin();
  SetDefaultCity(u"Nice");
  Choose(kActSaveDefaultAnswers, kCfgUser);
  EXPECT_EQ(Offered(kActLoadDefaultAnswers), "2");
  Choose(kActSaveDefaultAnswers, kCfgWorkstation);
  EXPECT_EQ(Offered(kActDeleteDefaultAnswers), "12");
  SetDefaultCity(u"Metz");
  Choose(kActLoadDefaultAnswers, kCfgUser);
  EXPECT_EQ(DefaultCity(), "Nice");
  for (int32_t level : {kCfgWorkstation, kCfgUser}) Choose(kActDeleteDefaultAnswers, level);
  EXPECT_EQ(Stored("SELECT * FROM APPIMPANS"), Texts());
}

TEST_F(ConfigurationDialogs, StayOpenWithoutALevelOrAName) {
  Begin();
  EXPECT_THAT(
      Act(kActSaveDefaultAnswers, {step::Press(IDOK), step::Press(kCfgFirstLevelButton),
                                   step::SetText(kCfgNameBox, u" "), step::Press(IDOK), step::Close()}),
      ElementsAre("Choose a level first.", "Please give a name."));
  EXPECT_EQ(Stored("SELECT * FROM APPIMPANS"), Texts());
}

TEST_F(ConfigurationDialogs, SaveAMacroAsAnOptionThatIsLoadedByItsName) {
  Begin();
  Make(u"Older");
  Make(u"Newer");
  EXPECT_THAT(
      Act(kActSaveMacros,
          {step::Press(kCfgSaveMacroButton), step::Press(IDCANCEL),  // the first macro-command is selected
           step::DoubleClickRow(kCfgMacroList, 1), step::Press(IDCANCEL), step::Press(kCfgSaveMacroButton),
           step::Press(kCfgFirstLevelButton), step::Key(VK_TAB), step::Type(u"extra"), step::Press(IDOK)}),
      ElementsAre("The macro-command has been saved."));
  EXPECT_THAT(Stored("SELECT MACRONAME,MACROACCESS,MACRORELNAME FROM APPMACRO"),
              ElementsAre("Older|0|EXTRA"));
  BeginAgain();
  EXPECT_EQ(Names(), Texts());
  for (const char* time : {"first", "again"}) {
    Act(kActLoadMacros, {step::Press(IDOK), step::SelectRow(kCfgNameBox, 0), step::Press(IDOK)});
    EXPECT_THAT(Names(), ElementsAre("Older")) << time;
  }
}

TEST_F(ConfigurationDialogs, ClosingOffersToSaveUnsavedMacros) {
  SetWindowStationFlags(WSF_VISIBLE);
  QueueSteps({step::Type(u"BEN"), step::Press(IDOK)});  // a user answers the login
  Begin();
  Make(u"Mine");
  boxes_->Answer({kAnswerCancel});
  EXPECT_FALSE(PrgCloseB(main_window_, 0));
  boxes_->Answer({kAnswerYes});
  QueueSteps({step::DoubleClickRow(kCfgMacroList, 0), step::Press(kCfgFirstLevelButton + kCfgUser),
              step::Press(IDOK)});
  EXPECT_TRUE(PrgCloseB(main_window_, 0));
  EXPECT_THAT(Stored("SELECT MACRONAME,MACROACCESS,MACRORELNAME FROM APPMACRO"), ElementsAre("Mine|2|BEN"));
}

}  // namespace
