// The sample's controls, from the repository and from local files.
#include <gmock/gmock.h>

#include <fstream>

#include "siblings/forms.h"
#include "siblings/scripts.h"
#include "tests/support/database_witness.h"
#include "tests/support/desktop_driver.h"
#include "tests/support/shown_boxes.h"
#include "tests/support/small_shop.h"
#include "tests/support/window.h"
#include "ui/controls/control.h"
#include "zqkrnl/act.h"
#include "zqkrnl/env.h"
#include "zqkrnl/file.h"
#include "zqkrnl/fldval.h"
#include "zqkrnl/ginst.h"
#include "zqkrnl/mod.h"

namespace {

using namespace platform;
using namespace siblings;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

class ControlLoading : public WithSmallShop {
 protected:
  static constexpr const char16_t* kGroup = u"STANDINGORDER";
  static constexpr uint32_t kControls = 31;

  // Loads the program in a new data instance, as its next start does.
  void Load(uint32_t language = 2) {
    boxes_.reset();
    MisCleanUpTaskV(0);
    MisInitTaskH(nullptr, u"D:\\settings.ini", nullptr);
    UseLanguage(language);
    UseDateLocale(1, u'/', u':');
    EnvSetEntryValF(nullptr, kEnvMicroRepositoryPaths, u"D:\\cache");
    DbSetVltConnV(Connect(u"REPOSITORY", {}, kRepository));
    boxes_.emplace();
    ASSERT_EQ(ModLoadPrgModulesFromVltF(u"SHOP", u"\\SALES", u"CUSTOMERS"), kSuccess);
  }
  static void Sql(const char* script) { ASSERT_EQ(Utf8(DbRunScript(kRepository, script)), ""); }
  static _ModuleS* Customers() { return ModFindModuleH(u"SHOP", u"CUSTOMERS"); }
  static _CtlS* Named(const char16_t* name) { return CtlFindCtlDefUsingNameH(nullptr, name); }

  static std::vector<uint32_t> PictureOfForm() {
    const Handle window = CreateTestWindow({.place = {0, 0, 760, 460}});
    Form* form = nullptr;
    FormCreateF({.parent = window,
                 .width = 760,
                 .height = 460,
                 .kind = kStandardRecordForm,
                 .instance = GinstCreateGInstH(kGroup, kVerticalInstance, false, 0, 0)},
                &form);
    FormFirstDisplayF(form);
    EXPECT_EQ(CtlGetCtlInstCountU(FormGetCtlSetH(form)), kControls);
    for (auto [name, value] : {std::pair(u"CUSTOMER_ID", u"12"),
                               {u"PRODUCT_ID", u"PE0042"},
                               {u"SINCE", u"2024/05/06"},
                               {u"PRICE", u"12.5"},
                               {u"LANGUAGE", u"2"},
                               {u"SHIPPING", u"C"},
                               {u"IS_GIFT", u"1"},
                               {u"NEWSLETTERS", u"SALE"},
                               {u"DAYS", u"5"},
                               {u"NOTE", u"One\rTwo"}})
      FormSetFldValF(form, FldGrpFindFldH(kGroup, name), value, false, kReasonCaller, false);
    ActCheckMarkActionF(ActFindActionH(0, u"$FOUND_SHOW"));
    ActDisableActionF(ActFindActionH(0, u"$REC_UPDATE"), true);
    driver::Pump();
    const Picture picture = driver::TakePicture(window);
    DestroyWindow(window);
    return picture.pixels;
  }

  std::optional<ShownBoxes> boxes_;
};

TEST_F(ControlLoading, TheLocalFileShowsTheSameFormAsTheRepository) {
  Sql("UPDATE APPCTL SET CTLBACKCOLOR=0,CTLCLASS=CTLCLASS-4294967296,CTLFONTHEIGHT=9,CTLFONTNAME='Serif',"
      "CTLNAME='MARK' WHERE CTLTYPE=17");
  Load(1);
  const auto in_french = PictureOfForm();
  Load();
  const auto from_repository = PictureOfForm();
  EXPECT_FALSE(in_french == from_repository);
  Sql("DELETE FROM APPCTL");
  Load();
  EXPECT_TRUE(PictureOfForm() == from_repository);
  EXPECT_THAT(boxes_->TakeTexts(), IsEmpty());
  const _CtlS& mark = *Named(u"MARK");
  EXPECT_EQ(std::tuple(mark.colors.flags, mark.stored_style, mark.font.size),
            std::tuple(uint32_t{kCtlBackgroundColorSet}, WS_CHILD, 9));
  EXPECT_EQ(Named(u"AMOUNT")->id, 8007u);
}

TEST_F(ControlLoading, ASectionThatIsCutFailsAndADamagedOneDoesNoHarm) {
  Load();
  const auto open = [](uint8_t mode) { return FileOpenFileExH(u"D:\\section", mode, nullptr); };
  const auto empty = [] {
    while (CtlDelCtlF(CtlModGetFirstCtlH(Customers())) == kSuccess) {
    }
  };
  _BufFileS* file = open(kFileCreate);
  ASSERT_EQ(CtlWriteAllCtlToFileF(Customers(), file), kSuccess);
  FileCloseFileF(file);
  std::ifstream stream(folder_ / "section", std::ios::binary);
  const std::string whole(std::istreambuf_iterator<char>(stream), {});
  const auto read = [&](const std::string& bytes) {
    empty();
    std::ofstream(folder_ / "section", std::ios::binary) << bytes;
    _BufFileS* damaged = open(kFileRead);
    const ResultCode result = CtlReadAllCtlFromFileF(Customers(), damaged);
    FileCloseFileF(damaged);
    return result;
  };
  EXPECT_EQ(read(whole), kSuccess);
  EXPECT_EQ(CtlGetCtlGrpCountU(kGroup), kControls);
  for (size_t size = 0; size < whole.size(); size += 397)
    EXPECT_NE(read(whole.substr(0, size)), kSuccess) << size;
  for (size_t at = 0; at < 900; at += 31) read(std::string(whole).replace(at, 120, 120, '\xFF'));
}

TEST_F(ControlLoading, AModuleKeepsAComponentThatItsControlsUse) {
  constexpr siblings::ClassId kUsed{10, 0, 0, {}}, kUnused{11, 0, 0, {}};
  Load();
  const auto may_go = [](const siblings::ClassId& id) {
    return CtlModOnInsertComponentB(0, &id, 1, Customers(), nullptr, nullptr, nullptr);
  };
  Sql("UPDATE APPCTL SET CTLCLASSNAME='{0000000A-0000-0000-0000-000000000000}' WHERE CTLTYPE=17");
  EXPECT_TRUE(may_go(kUnused));
  EXPECT_FALSE(may_go(kUsed));
  EXPECT_THAT(boxes_->TakeTexts(), ElementsAre(HasSubstr("cannot be removed")));
  Sql("DELETE FROM APPCTL WHERE CTLTYPE=17");
  EXPECT_TRUE(may_go(kUsed));
}

}  // namespace
