// Choosing printer, settings and font, by calls and in the dialogs.
#include "platform/desktop/test_hooks.h"
#include "resources/printing.h"
#include "tests/ui/printing/with_printers.h"

namespace {

using namespace platform;
using namespace platform::driver;
using testing::ElementsAre;
using testing::HasSubstr;

class PrinterChoice : public WithPrinters {
 protected:
  static PrintJob PrintSomething() {
    EXPECT_EQ(PrtDirectOpenF(u"Test", u"Courier New", 10), kSuccess);
    EXPECT_EQ(PrtCloseVPPF(kPrtFinish), kSuccess);
    return PrintJobs().back();
  }
  static std::string Current() {
    char16_t name[kPrinterNameSize];
    PrtGetCurPrinterNameF(name);
    return Utf8(name);
  }
};

TEST_F(PrinterChoice, SettingsReachTheJobHoweverThePrinterIsSpelt) {
  EXPECT_EQ(PrtSetupPrinterF(nullptr, u"OFFICE", kPrtOrientation, DMORIENT_LANDSCAPE), kSuccess);
  EXPECT_EQ(PrtSetupPrinterF(nullptr, nullptr, 3, 1), kNotSupported);
  EXPECT_EQ(PrtSetupPrinterF(nullptr, u"Nobody", kPrtCopies, 1), kNotFound);
  for (const auto& [option, possible, impossible] :
       {std::tuple(kPrtCopies, 1, 2), {kPrtScale, 100, 50}, {kPrtPaperSize, DMPAPER_A5, 70}}) {
    EXPECT_EQ(PrtSetupPrinterF(nullptr, nullptr, option, impossible), kNotSupported) << option;
    EXPECT_EQ(PrtSetupPrinterF(nullptr, nullptr, option, possible), kSuccess) << option;
  }
  EXPECT_EQ(PrintSomething().mode.orientation, DMORIENT_LANDSCAPE);

  EXPECT_EQ(PrtSelectPrinterF(u"labels", nullptr), kSuccess);
  EXPECT_EQ(PrtSelectPrinterF(u"Nobody", nullptr), kNotFound);
  EXPECT_EQ(Current(), "Labels");
  EXPECT_EQ(PrintSomething().mode.orientation, DMORIENT_PORTRAIT);
  EXPECT_EQ(PrtSelectPrinterF(u"Office", nullptr), kSuccess);
  EXPECT_EQ(PrintSomething().mode.orientation, DMORIENT_LANDSCAPE);
}

TEST_F(PrinterChoice, WithoutAReadyPrinterNothingOpens) {
  SetPrinters({});
  EXPECT_EQ(PrtDirectOpenF(u"Test", u"Courier New", 10), kNotFound);
  SetPrinters({{.name = u"Broken", .is_default = true, .is_ready = false}});
  EXPECT_EQ(PrtDirectOpenF(u"Test", u"Courier New", 10), kDeviceNotReady);
}

TEST_F(PrinterChoice, TheSetupDialogSelectsOnlyWithOk) {
  const Step shows_port = [](const ModalInfo&) { EXPECT_TRUE(Find({.text = u"LPT1", .id = kPrinterPort})); };
  for (const auto& [button, printer] : {std::pair(IDCANCEL, "Office"), {IDOK, "Labels"}}) {
    QueueSteps({step::SelectRow(kPrinterNames, 1), shows_port, step::Press(button)});
    PrtOpenSetupDlgV();
    EXPECT_EQ(Current(), printer);
  }
}

TEST_F(PrinterChoice, ThePrintDialogProposesTheLargestSizeThatFitsAndRefusesALarger) {
  int32_t proposed = 0;
  const Step larger = [&](const ModalInfo& dialog) {
    proposed = SelectedRows(GetDlgItem(dialog.window, kPrintSizes)).at(0);
    EXPECT_EQ(Rows(GetDlgItem(dialog.window, kPrintSizes)).size(), 124u);
    step::SelectRow(kPrintSizes, proposed + 1)(dialog);
  };
  const Step back = [&](const ModalInfo& dialog) { step::SelectRow(kPrintSizes, proposed)(dialog); };
  const Step three_hundred = [](const ModalInfo& dialog) {
    SetFocus(GetDlgItem(dialog.window, kPrintCopies));
    step::SetText(kPrintCopies, u"")(dialog);
    step::Type(u"300")(dialog);
  };
  QueueSteps({larger, step::Press(IDOK), back, three_hundred, step::Press(IDOK)});
  uint32_t copies = 0, columns = 0;
  ASSERT_EQ(PrtOpenVPPViaUsrF(u"Test", 132, 20, &copies), kSuccess);
  EXPECT_THAT(boxes_.TakeTexts(), ElementsAre(HasSubstr("132 characters")));
  EXPECT_EQ(copies, 30u);
  PrtGetPageSizeV(&columns, nullptr);
  EXPECT_GE(columns, 132u);
  PrtCloseVPPF(kPrtFinish);

  const Step of_a_narrow_report = [](const ModalInfo& dialog) {
    const Handle sizes = GetDlgItem(dialog.window, kPrintSizes);
    EXPECT_EQ(Rows(sizes).at(SelectedRows(sizes).at(0)), u"12");
  };
  QueueSteps({of_a_narrow_report, step::Press(IDCANCEL)});
  EXPECT_EQ(PrtOpenVPPViaUsrF(u"Test", 20, 6, &copies), kUserRefused);
}

TEST_F(PrinterChoice, ThePrintDialogPrintsOnThePrinterChosenInItOrNotAtAll) {
  const Step other = step::SelectRow(kPrinterNames, 1);
  const Step quit = [](const ModalInfo&) { PostQuitMessage(7); };
  const std::vector<Step> refusals[] = {
      {other, step::Press(IDCANCEL)}, {other, step::SetText(kPrintCopies, u""), step::Press(IDOK)}, {quit}};
  for (const auto& steps : refusals) {
    QueueSteps(steps);
    EXPECT_EQ(PrtOpenVPPViaUsrF(u"Test", 45, 6, nullptr), kUserRefused);
    EXPECT_EQ(Current(), "Office");
  }
  Message message;
  EXPECT_TRUE(PeekMessageW(message, nullptr, WM_QUIT, WM_QUIT, PM_REMOVE));
  QueueSteps({other, step::Press(IDOK)});
  ASSERT_EQ(PrtOpenVPPViaUsrF(u"Test", 45, 6, nullptr), kSuccess);
  PrtCloseVPPF(kPrtFinish);
  EXPECT_THAT(PrintJobs(), ElementsAre(testing::Field(&PrintJob::printer, u"Labels")));
}

}  // namespace
