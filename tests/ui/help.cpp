// The help dialogs, with texts from the sample's repository.
#include "resources/help.h"

#include <map>

#include "tests/support/database_witness.h"
#include "tests/support/desktop_driver.h"
#include "tests/support/new_field.h"
#include "tests/support/shown_boxes.h"
#include "tests/support/small_shop.h"
#include "tests/support/window.h"
#include "zqkrnl/atom.h"
#include "zqkrnl/hlp.h"
#include "zqkrnl/prg.h"

namespace {

using namespace platform;

class Help : public WithSmallShop {
 protected:
  void SetUp() override {
    WithSmallShop::SetUp();
    UseLanguage(2);
    MisFindCurMasterP()->main_window = CreateTestWindow();
    const std::u16string select = u"SELECT HELPTXT FROM APPHELP WHERE APPSYSTNAME=:1 AND LANGUE=:3 AND ";
    AddAtom(u"$HESQL1", select + u"APPNAME=:2", kAtomSqlCommand);
    AddAtom(u"$HESQL2", select + u"QUNAME=:2 AND GRPNAME IS NULL", kAtomSqlCommand);
    AddAtom(u"$HESQL7", select + u"QUNAME=:2 AND GRPNAME=:4", kAtomSqlCommand);
    AddAtom(u"$NHD", u"No help.", kAtomMessage);
    AddAtom(u"$NHD_PRG", u"No manual.", kAtomMessage);
    AddAtom(u"$QUTYPE", u"1=N:Number,9=T:Text", kAtomGlobalText);
    on_help_ = nullptr;
    PrgRegisterEventHandlerP([](uint32_t event, void*, void*, uint64_t* answer) {
      if (on_help_ && (event == kEventFieldHelp || event == kEventProgramHelp)) *answer = on_help_();
    });
  }
  ~Help() override {
    EXPECT_EQ(boxes_.TakeTexts(), std::vector<std::string>());
    PrgRegisterEventHandlerP(nullptr);
  }

  static void AddAtom(const char16_t* name, const std::u16string& text, uint32_t type) {
    ASSERT_EQ(AtomAddAtomF(ModuleNamed(), name, 0, text.c_str(), type, 2), kSuccess);
  }
  static void StoreHelpOfDays(const std::string& expression) {
    ASSERT_EQ(siblings::DbRunScript(kRepository,
                                    "INSERT INTO APPHELP(APPSYSTNAME,GRPNAME,QUNAME,LANGUE,HELPTXT) "
                                    "VALUES('SHOP','G','DAYS',2," +
                                        expression + ")"),
              u"");
  }

  using Page = std::map<int32_t, std::u16string>;
  // Returns the texts of the dialog that `ask` opens, by the ids of its controls, with the title at 0. The
  // page is empty when no dialog opens.
  static Page Read(const std::function<ResultCode()>& ask,
                   const std::function<void(Handle)>& look = nullptr) {
    Page page;
    driver::SetModalHook([&](const driver::ModalInfo&) {
      driver::QueueSteps({[&](const driver::ModalInfo& dialog) {
                            std::u16string text(20000, 0);
                            page[0] = text.substr(0, GetWindowTextW(dialog.window, text.data(), 20000));
                            for (int32_t id = kHelpName; id <= kHelpTextBox; ++id) {
                              if (GetDlgItemTextW(dialog.window, id, text.data(), 20000) > 0)
                                page[id] = text.c_str();
                            }
                            EXPECT_FALSE(IsWindowEnabled(MisGetFatherWndH())) << "help is modal";
                            if (look) look(dialog.window);
                          },
                          driver::step::Press(IDCANCEL)});
    });
    EXPECT_EQ(ask(), kSuccess);
    driver::SetModalHook(nullptr);
    return page;
  }
  static Page ReadOn(_FldS* field, const std::function<void(Handle)>& look = nullptr) {
    return Read([&] { return HlpDispFldHlpF(nullptr, field); }, look);
  }

  static inline std::function<int64_t()> on_help_;
  ShownBoxes boxes_;
};

TEST_F(Help, FullHelpShowsTheDefinition) {
  _FldS* field = AddField({.name = u"DAYS",
                           .type = kFldNumber,
                           .size = 3,
                           .attributes = kAttrRequired,
                           .column = u"NB_DAYS",
                           .minimum = u"1",
                           .maximum = u"365",
                           .prompt = u"Days"});
  Page page = ReadOn(field, [&](Handle) { EXPECT_EQ(HlpDispFldHlpF(nullptr, field), kUnknownError); });
  EXPECT_EQ(page[0], u"Days");
  EXPECT_EQ(page[kHelpName] + u' ' + page[kHelpTable] + u' ' + page[kHelpColumn], u"G.DAYS T NB_DAYS");
  EXPECT_EQ(page[kHelpType], u"Number Min: 1 Max: 365");
  EXPECT_EQ(page[kHelpRequired] + page[kHelpPrimaryKey], u"YesNo");
  EXPECT_EQ(page[kHelpTextBox], u"The days on which the customer is at home.");

  page = ReadOn(AddField({.name = u"OTHER"}));
  EXPECT_EQ(page[kHelpType] + u' ' + page[kHelpMostSize] + u' ' + page[kHelpTextBox], u"Text 10 No help.");
}

TEST_F(Help, TheApplicationChoosesWhatIsShown) {
  _FldS* field = AddField({.name = u"DAYS", .prompt = u"Days"});
  StoreHelpOfDays("'one'||char(13)||'two'||char(13,10)||'three'");
  for (const int64_t answer : {5, 1, -1}) {
    on_help_ = [=] { return answer; };
    EXPECT_EQ(ReadOn(field),
              (answer == 5 ? Page() : Page{{0, u"Days"}, {kHelpTextBox, u"one\r\ntwo\r\nthree"}}));
  }
  EXPECT_EQ(HlpDispPrgHlpF(nullptr, nullptr), kUnknownError);
  on_help_ = [&] { return FldDelFldF(field); };
  EXPECT_EQ(ReadOn(field), Page());
  on_help_ = nullptr;
  EXPECT_EQ(Read([] { return HlpDispPrgHlpF(nullptr, nullptr); })[kHelpTextBox], u"No manual.");
}

TEST_F(Help, ALongTextScrollsInThreeQuartersOfTheScreen) {
  StoreHelpOfDays("replace(hex(zeroblob(4500)),'00','x'||char(13))");
  Page page = ReadOn(AddField({.name = u"DAYS"}), [](Handle dialog) {
    Rect place;
    GetWindowRect(dialog, place);
    EXPECT_EQ(place.Height(), GetSystemMetrics(SM_CYSCREEN) * 3 / 4);
    EXPECT_TRUE(GetWindowLongW(GetDlgItem(dialog, kHelpTextBox), GWL_STYLE) & WS_VSCROLL);
  });
  EXPECT_EQ(page[kHelpTextBox].size(), 8191u + 4095);
}

}  // namespace
