// Rows of a group, and the dialog that arranges them.
#include "fields/definitions/field.h"
#include "resources/printing.h"
#include "tests/support/new_field.h"
#include "tests/ui/printing/with_printers.h"
#include "zqkrnl/fldval.h"
#include "zqkrnl/prtreport.h"

namespace {

using namespace platform;
using namespace platform::driver;

class ReportRows : public WithPrinters {
 protected:
  ReportRows() {
    wants_header_ = false;
    CopyCut(CurrentProgram()->base.print_group, u"G");
    CurrentProgram()->has_print_group = true;
    FldChgValF(nullptr, name_, u"Wolfeschlegel", false);
    char16_t* value = count_->NewValue().Characters();
    std::ranges::fill_n(value, count_->value_size, u' ');
    std::ranges::copy(std::u16string_view(u"42"), value + count_->value_size - 2);
    FldChgValF(nullptr, secret_, u"hush", false);
    FldChgValF(nullptr, city_, u"Rome", false);
    for (_FldS* field : {name_, count_, secret_, city_}) FldChgReportColTitle1F(field, field->name);
  }

  _FldS* name_ = AddField({.name = u"NAME", .size = 20, .display_size = 6, .prompt = u"Name"});
  _FldS* count_ =
      AddField({.name = u"COUNT", .type = kFldNumber, .size = 6, .display_size = 3, .prompt = u"N"});
  _FldS* secret_ = AddField({.name = u"PIN", .size = 4, .attributes = kAttrEchoOff, .prompt = u"Pin"});
  _FldS* city_ = AddField({.name = u"CITY", .size = 4, .prompt = u"City"});
};

TEST_F(ReportRows, ValuesStandUnderTheirTitlesAndLoseNoDigit) {
  FldChgReportColTitle2F(city_, u"now");
  ASSERT_EQ(PrtSetGrpColPosI(u"G"), 24);
  OpenRaw(24, 9);
  PrtPrintBarV();
  PrtPrintRowV(u"G", kPrtColumnLayout);
  FldChgValF(nullptr, count_, u"12345", false);
  PrtPrintRowV(u"G", kPrtColumnLayout);
  EXPECT_EQ(CloseRaw(), "|NAME    COU  PIN   CITY|                   now|" + std::string(24, '\x97') +
                            "|Wolfes   42        Rome|Wolfes  12345      Rome||||#");
}

TEST_F(ReportRows, ANumberInTheLastColumnIsNeverSplit) {
  for (_FldS* field : {secret_, city_}) FldDelFldF(field);
  FldChgValF(nullptr, count_, u"123456", false);
  OpenRaw(static_cast<uint32_t>(PrtSetGrpColPosI(u"G")), 5);
  PrtPrintRowV(u"G", kPrtColumnLayout);
  FldChgValF(nullptr, name_, u"Ann", false);
  PrtPrintRowV(u"G", kPrtColumnLayout);
  EXPECT_EQ(CloseRaw(), "Wolfes|123456|Ann   123456|||#");
}

TEST_F(ReportRows, TitlesStandRightOverWhatStandsRight) {
  FldDelFldF(secret_);
  _FldS* price = AddField(
      {.name = u"PRICE", .type = kFldCurrency, .size = 8, .decimals = 2, .display_mask = u"####.##"});
  _FldS* code = AddField({.name = u"CODE", .size = 12, .display_size = 6, .display_flags = 2});
  for (_FldS* field : {price, code}) FldChgReportColTitle1F(field, field->name);
  FldChgValF(nullptr, price, u"9.5", true);
  FldChgValF(nullptr, code, u"abcd", true);
  OpenRaw(36, 6);
  PrtPrintBarV();
  PrtPrintRowV(u"G", kPrtColumnLayout);
  EXPECT_EQ(CloseRaw(), "|NAME    COU  CITY    PRICE     CODE|" + std::string(36, '\x97') +
                            "|Wolfes   42  Rome     9.50     abcd|||#");
}

TEST_F(ReportRows, HandlersLeaveFieldsOutAndRepeatOthers) {
  int repeats = 1;
  on_event_ = [&](uint32_t event, void* field, uint64_t phase, uint64_t& answer) {
    if (event != kEventReportColumn) return;
    if (phase == kPrtPhaseBeforeRow && field == name_) answer = kPrtLeaveOut;
    if (phase == kPrtPhaseAfterRow && field == city_ && repeats-- > 0) answer = 0;
  };
  OpenRaw(24, 5);
  PrtPrintIMPRowV();
  EXPECT_EQ(CloseRaw(), "         42        Rome|                   Rome||||#");

  PrgSetGlobWndV(nullptr);  // nobody answers any more
  OpenRaw(24, 3);
  PrtPrintIMPRowV();
  EXPECT_EQ(CloseRaw(), "Wolfes   42        Rome|||#");
}

// The footer shows what a handler has added up after each row, as the reports of a host do.
TEST_F(ReportRows, AFooterOfAnyHeightKnowsTheRowsAboveIt) {
  uint32_t sum = 0;
  on_event_ = [&](uint32_t event, void* field, uint64_t argument, uint64_t&) {
    if (event == kEventReportColumn && !field && argument == kPrtPhaseRowEnd) ++sum;
    if (event == kEventPageFlushed) PrtPrintStrV(Utf16("Sum" + std::to_string(sum)).c_str());
  };
  // Rows wrap with 12 columns or fewer, after a full line with 11 or fewer.
  for (const uint32_t columns : {24, 12, 11, 10})
    for (const uint32_t footer : {1, 2, 4}) {
      SCOPED_TRACE(testing::Message() << columns << ", " << footer);
      sum = 0;
      OpenRaw(columns, 20);
      PrtSetFooterSizeV(footer);
      while (sum < 150) PrtPrintRowV(u"G", kPrtColumnLayout);

      std::string text = CloseRaw();
      for (char& c : text)
        if (c == '|' || c == '#') c = ' ';
      std::istringstream words(text);
      uint32_t rows = 0, pages = 0;
      for (std::string word; words >> word;) {
        rows += word == "Rome";
        if (!word.starts_with("Sum")) continue;
        EXPECT_EQ(word, "Sum" + std::to_string(rows));
        ++pages;
      }
      EXPECT_EQ(rows, 150u);
      EXPECT_GE(pages, 3u);
    }
}

TEST_F(ReportRows, WhatIsToStayTogetherStandsAboveAFooterOfAnyHeight) {
  for (const uint32_t footer : {0, 1, 2, 4}) {
    OpenRaw(10, 13);
    PrtSetFooterSizeV(footer);
    for (int address = 0; address < 4; ++address) {
      PrtSkipPageIfEndOfVPPB(4);
      PrtPrintStrV(u"Ann\rRoad\rRome\rItaly\r");
    }
    const std::string address = "Ann|Road|Rome|Italy|", page = address + address + "|||||#";
    EXPECT_EQ(CloseRaw(), page + page) << footer;
  }
}

TEST_F(ReportRows, AFormKeepsEarlierFieldsAndGoesOnOnTheNextPage) {
  FldSetValPosInVsF(name_, 12, 1);
  FldChgValF(nullptr, city_, u"Y", false);
  FldSetValPosInVsF(city_, 10, 1);
  FldSetPromptPosInVsF(secret_, 1, 3);
  FldSetValPosInVsF(secret_, 5, 3);
  OpenRaw(20, 2);
  PrtPrintRowV(u"G", kPrtFormLayout);
  EXPECT_EQ(CloseRaw(), "         Y Wolfeschl||#Pin||#");
}

TEST_F(ReportRows, TheFormatDialogMovesSizesAndHidesFields) {
  const Step look = [](const ModalInfo& dialog) {
    EXPECT_THAT(Rows(GetDlgItem(dialog.window, kReportFields)),
                testing::ElementsAre(u"Name", u"City", u"N", u"Pin"));
    EXPECT_TRUE(Find({.text = u"24", .id = kReportLineLength}));
  };
  const std::vector<Step> changes = {step::SelectRow(kReportFields, 3), step::SetText(kReportPosition, u"2"),
                                     step::SelectRow(kReportFields, 3), look,
                                     step::Press(kReportIncluded),      step::SelectRow(kReportFields, 0),
                                     step::SetText(kReportLength, u"0")};
  for (const Step& end : {step::Key(VK_ESCAPE), step::Close(), step::Press(IDOK)}) {
    QueueSteps(changes);
    QueueSteps({end});
    PrtOpenCustomStdReportDlgV();
  }
  EXPECT_EQ(StepsLeft(), 0u);
  EXPECT_FALSE(FldIsVisibleB(secret_));
  OpenRaw(40, 3);
  PrtPrintIMPRowV();
  EXPECT_EQ(CloseRaw(), "Wolfeschlegel         Rome   42|||#");
}

}  // namespace
