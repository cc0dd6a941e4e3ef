// The status bar with a real window.
#include <gtest/gtest.h>

#include "tests/support/data_instance.h"
#include "tests/support/desktop_driver.h"
#include "tests/support/new_field.h"
#include "tests/support/shown_boxes.h"
#include "tests/support/window.h"
#include "zqkrnl/atom.h"
#include "zqkrnl/prg.h"
#include "zqkrnl/sbar.h"

namespace {

using namespace platform;

class StatusBarTest : public testing::Test {
 protected:
  StatusBarTest() {
    const int32_t edges[] = {200, -1};
    SendMessageW(bar_, SB_SETPARTS, 2, reinterpret_cast<int64_t>(edges));
  }
  ~StatusBarTest() override {
    PrgSetBatchModeV(0);
    PrgRegisterEventHandlerP(nullptr);
    EndWindowTest();
  }

  std::u16string Shown(uint32_t part = 0) const { return driver::StatusText(bar_, part); }
  static uint32_t Beeps() { return driver::Beeps(0) + driver::Beeps(~0u); }

  const Handle main_ = CreateTestWindow();
  const Handle bar_ = CreateWindowExW(0, u"msctls_statusbar32", u"", WS_CHILD | WS_VISIBLE, 0, 0, 300, 20,
                                      main_, 1, nullptr, nullptr);
};

TEST_F(StatusBarTest, HelpCoversTheMainText) {
  const DataInstance instance;
  SbarSetSBarWndV(bar_);
  SbarDispTxtV(std::u16string(200, u'x').c_str());
  SbarDispTxtInZone1V(u"3 of 7");
  SbarDispHelpV(u"Saves");
  EXPECT_EQ(Shown(), u"Saves");
  SbarDispHelpV(nullptr);
  EXPECT_EQ(Shown(), std::u16string(132, u'x'));
  SbarCancelErrV();
  EXPECT_EQ(Shown(), u"");
  EXPECT_EQ(Shown(1), u"3 of 7");
}

TEST_F(StatusBarTest, TheApplicationWordsTextsAndMayShowErrorsItself) {
  const DataInstance instance("LANGUE=2");
  ShownBoxes boxes;
  MisFindCurMasterP()->main_window = main_;
  SbarSetSBarWndV(bar_);
  AtomAddAtomF(ModuleNamed(), u"$DONE", 0, u"100%s saved", kAtomGlobalText, 2);
  AtomAddAtomF(ModuleNamed(), u"$ANSID", 0, u"No date", kAtomMessage, 2);
  SbarDispMsgWithAtomV(u"$DONE");
  SbarDispMsgWithAtomV(u"$MISSING");
  SbarDispFldErrByNoF(kOverflow, nullptr);
  EXPECT_EQ(boxes.Take().size(), 1u);
  EXPECT_EQ(std::pair(Shown(), Beeps()), std::pair(std::u16string(u"100%s saved"), 0u));

  SbarDispFldErrByNoF(kInvalidFieldDate, nullptr);
  EXPECT_EQ(std::pair(Shown(), Beeps()), std::pair(std::u16string(u"Error - No date (YYYY/MM/DD)."), 1u));
  SbarCancelFldErrV();
  EXPECT_EQ(Shown(), u"");
  SbarDispTxtV(u"The host's own");
  SbarCancelFldErrV();
  EXPECT_EQ(Shown(), u"The host's own");
  SbarCancelErrV();
  PrgRegisterEventHandlerP([](uint32_t event, void* atom, void*, uint64_t* answer) {
    if (event == kEventErrorMessage && std::u16string_view(static_cast<char16_t*>(atom)) == u"$ANSID")
      *answer = kProgrammerRefused;
  });
  SbarDispFldErrByNoF(kInvalidFieldDate, nullptr);
  EXPECT_EQ(std::pair(Shown(), Beeps()), std::pair(std::u16string(), 1u));
}

TEST_F(StatusBarTest, ARedirectionGetsAllButHelpAndNull) {
  const DataInstance instance;
  SbarSetSBarWndV(bar_);
  std::vector<std::u16string> texts;
  const PrgTextFunc note = [](void* list, const char16_t* text) {
    static_cast<std::vector<std::u16string>*>(list)->push_back(text);
  };
  PrgSetRedirectFuncV(nullptr, note, note, nullptr, nullptr, &texts);
  SbarDispHelpV(u"Help");
  SbarDispTxtV(u"Main");
  SbarSetMainTextV(nullptr);
  SbarCancelErrV();
  SbarDispTxtInZone1V(u"Title");
  EXPECT_EQ(texts, (std::vector<std::u16string>{u"Main", u"", u"Title"}));
  EXPECT_EQ(Shown() + Shown(1), u"Help");
}

TEST_F(StatusBarTest, ThereIsNoneWithoutAUserInterface) {
  PrgSetBatchModeV(kBatchNoInterface);
  const DataInstance instance;
  SbarSetSBarWndV(bar_);
  SbarDispErrV(u"Wrong");
  SbarDispHelpV(u"Help");
  SbarDispTxtInZone1V(u"Title");
  EXPECT_EQ(Shown() + Shown(1), u"");
  EXPECT_EQ(Beeps(), 0u);
}

}  // namespace
