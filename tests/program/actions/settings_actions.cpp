#include "tests/program/actions/with_actions.h"
#include "tests/support/database_witness.h"
#include "zqkrnl/mem.h"
#include "zqkrnl/pers.h"

namespace {

using namespace platform::driver;
using testing::ElementsAre, testing::IsEmpty;

class SettingsActions : public WithActions {
 protected:
  static constexpr int32_t kOptionButton = 125, kUserButton = 127, kName = 15;
  void DoAtLevel(uint32_t id, int32_t button) {
    QueueSteps({step::Press(button)});
    if (button == kOptionButton)
      QueueSteps({id == kActSaveDefaultAnswers || id == kActSaveToolFormats ? step::SetText(kName, u"A")
                                                                            : step::SelectRow(kName, 0)});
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

// A tool of the host, whose layout is a text.
std::string layout;

constexpr uint32_t kTool = 900;

void* Copied(const void* data, uint32_t size) { return std::memcpy(MemAllocP(size), data, size); }
std::string DataOf(_PersItemS* item) {
  const void* data = nullptr;
  uint32_t size = 0;
  PersGetPersistenceF(item, &data, &size);
  return {static_cast<const char*>(data), size};
}

void RegisterTool() {
  PersAddPersistenceTypeF(
      kPersToolFormats, kTool,
      [](void*, void*** tags, uint32_t** sizes, uint32_t* count) -> ResultCode {
        *count = 1;
        *tags = static_cast<void**>(MemAllocP(sizeof(void*)));
        **tags = Copied("T", 1);
        *sizes = static_cast<uint32_t*>(MemAllocP(sizeof(uint32_t)));
        **sizes = 1;
        return kSuccess;
      },
      nullptr,
      [](void*, const void*, uint32_t, void** data, uint32_t* size, void** valid,
         uint32_t* valid_size) -> ResultCode {
        *data = Copied(layout.data(), *size = static_cast<uint32_t>(layout.size()));
        *valid = Copied("V", *valid_size = 1);
        return kSuccess;
      },
      nullptr,
      [](void*, _PersItemS* item) -> ResultCode {
        layout = DataOf(item);
        return kSuccess;
      },
      nullptr, nullptr, nullptr);
}

TEST_ON_BOTH(SettingsActions, TheLayoutOfAHostsToolIsKeptAtItsLevel) {
  RegisterTool();
  Open(u"PRODUCTS");
  layout = "wide";
  DoAtLevel(kActSaveToolFormats, kOptionButton);
  layout = "narrow";
  DoAtLevel(kActSaveToolFormats, kUserButton);
  layout = "lost";
  DoAtLevel(kActLoadToolFormats, kOptionButton);
  EXPECT_EQ(layout, "wide");
  EXPECT_EQ(Boxes().size(), 3u);

  NewInstance();
  RegisterTool();
  Open(u"PRODUCTS");
  _PersItemS* item = nullptr;
  ASSERT_EQ(PersGetToolFormatF(kTool, "T", 1, &item), kSuccess);
  EXPECT_EQ(DataOf(item), "narrow");
  DoAtLevel(kActLoadToolFormats, kUserButton);
  EXPECT_EQ(layout, "narrow");
  DoAtLevel(kActDeleteToolFormats, kUserButton);
  DoAtLevel(kActDeleteToolFormats, kOptionButton);
  EXPECT_THAT(Look(kRepository, "SELECT TOOLRELNAME FROM APPTOOLFORMAT"), IsEmpty());
  EXPECT_EQ(Boxes().size(), 3u);
}

}  // namespace
