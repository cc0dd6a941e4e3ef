#include "tests/program/actions/with_actions.h"

namespace {

using namespace platform::driver;
using testing::ElementsAre, testing::IsEmpty;

class SettingsActions : public WithActions {
 protected:
  static constexpr int32_t kOptionButton = 125, kUserButton = 127, kName = 15;
  void DoAtLevel(uint32_t id, int32_t button) {
    QueueSteps({step::Press(button)});
    if (button == kOptionButton)
      QueueSteps({id == kActSaveDefaultAnswers ? step::SetText(kName, u"A") : step::SelectRow(kName, 0)});
    QueueSteps({step::Press(platform::IDOK)});
    Do(id);
    EXPECT_FALSE(DbConnIsWorkB(DbVltConnH())) << "the repository is still locked";
  }
  static Texts Levels() {
    return siblings::DbLookFromOutside(kRepository, "SELECT DISTINCT RIACCESS FROM APPIMPANS");
  }
};

TEST_F(SettingsActions, SavingAndDeletingAreCommittedOrToldAsFailed) {
  Open(u"PRODUCTS");
  siblings::DbTest().failures.push_back(
      {.operation = siblings::DbOperation::kCommit, .error = {kFlushError, 13, u"disk full"}});
  DoAtLevel(kActSaveDefaultAnswers, kOptionButton);
  EXPECT_THAT(Boxes(),
              ElementsAre(testing::HasSubstr("disk full"), "The default answers have not been saved."));
  EXPECT_THAT(Levels(), IsEmpty());

  DoAtLevel(kActSaveDefaultAnswers, kOptionButton);
  EXPECT_THAT(Levels(), ElementsAre("0"));
  EXPECT_FALSE(PrgIsInstanceSyncB());
  DoAtLevel(kActDeleteDefaultAnswers, kOptionButton);
  EXPECT_THAT(Levels(), IsEmpty());
  EXPECT_THAT(Boxes(),
              ElementsAre("The default answers have been saved.", "The default answers have been deleted."));
}

TEST_F(SettingsActions, AUserCanDeleteTheDefaultAnswersThatHeHasSaved) {
  Open(u"PRODUCTS");
  DoAtLevel(kActSaveDefaultAnswers, kUserButton);
  EXPECT_THAT(Levels(), ElementsAre("2"));
  DoAtLevel(kActDeleteDefaultAnswers, kUserButton);
  EXPECT_THAT(Levels(), IsEmpty());
  EXPECT_EQ(Boxes().size(), 2u);
}

TEST_F(SettingsActions, AUsersLayoutLeavesTheProgramsDateAlone) {
  Open(u"PRODUCTS");
  DoAtLevel(kActSaveToolFormats, kUserButton);
  EXPECT_THAT(Boxes(), ElementsAre("The layout has been saved."));
  EXPECT_TRUE(PrgIsInstanceSyncB());
  QueueSteps({step::Press(platform::IDCANCEL)});
  Do(kActSaveToolFormats);
}

}  // namespace
