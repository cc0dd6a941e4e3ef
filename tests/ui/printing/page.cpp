// The print page and its jobs, on all three destinations.
#include <chrono>
#include <thread>

#include "platform/desktop/test_hooks.h"
#include "platform/failure_plan.h"
#include "tests/ui/printing/with_printers.h"
#include "zqkrnl/prtdraw.h"

namespace {

using namespace platform;
using namespace platform::driver;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;
using testing::SizeIs;

class PrintPages : public WithPrinters {
 protected:
  static void OpenPrinter() { ASSERT_EQ(PrtDirectOpenF(u"Test", u"Courier New", 10), kSuccess); }
};

TEST_F(PrintPages, WrapBeforeWritingAndSendOneBytePerCell) {
  wants_header_ = false;
  const std::pair<const char16_t*, const char*> cases[] = {
      {u"abcd", "abcd||#"},
      {u"abcde", "abcd|e|#"},
      {u"abcdefghi", "abcd|efgh|#i||#"},  // the character that begins a page is not lost
      {u"a\r\nb\r", "a|b|#"},
      {u"\b\bab\bc", "ac||#"},
      {u"\u010C\u011B\033\u00E9", "??\033\xE9||#"},
      {u"", ""},
  };
  for (const auto& [text, bytes] : cases) {
    OpenRaw(4, 2);
    PrtPrintStrV(text);
    EXPECT_EQ(CloseRaw(), bytes);
  }
}

TEST_F(PrintPages, EveryPageGetsItsHeaderAndItsFooter) {
  on_event_ = [](uint32_t event, void*, uint64_t, uint64_t&) {
    if (event == kEventPageFlushed) PrtPrintStrV(u"foot\r\rlost");
  };
  PrtSetReportTitleV(u"Stock");
  OpenRaw(30, 9);
  PrtSetFooterSizeV(2);
  PrtSetPageNoV(12345);
  PrtPrintStrV(u"one\rtwo\rthree");
  const std::string head = "\\|[0-9/]{10} {6}Page - 1234[56]\\| {11}Stock\\|[0-9:]{8}\\|D{30}\\|";
  std::string text = CloseRaw();
  std::ranges::replace(text, '\x97', 'D');
  EXPECT_THAT(text,
              testing::MatchesRegex(head + "one\\|two\\|foot\\|\\|#" + head + "three\\|\\|foot\\|\\|#"));
  EXPECT_LT(text.find("12345"), text.find("12346"));
}

TEST_F(PrintPages, NoTextIsLostOnPagesOfAnySize) {
  for (const uint32_t columns : {1, 2, 9, 40})
    for (const uint32_t lines : {1, 2, 5, 6, 7, 30})
      for (const uint32_t footer : {0, 1, 100}) {
        OpenRaw(columns, lines);
        PrtSetFooterSizeV(footer);
        PrtPrintStrV(std::u16string(100, u'x').c_str());
        PrtPrintStdHeaderV(u"Title");
        EXPECT_EQ(std::ranges::count(CloseRaw(), 'x'), 100) << columns << " " << lines << " " << footer;
      }
  WriteTable(~0u, ~0u);
  EXPECT_EQ(PrtOpenVPPForPRNF(), kOutOfMemory);
  EXPECT_EQ(PrtDirectOpenF(u"Huge", u"Courier New", 5000), kDeviceNotReady);
}

TEST_F(PrintPages, TheTableGivesSequencesUnlessItsSizeIsWrong) {
  uint32_t length = 0, columns = 0, lines = 0;
  OpenRaw(80, 0);
  EXPECT_STREQ(PrtCnvChrPsz(kPrtControlSequences, 0, &length), "\033E");
  EXPECT_EQ(length, 2u);
  PrtGetPageSizeV(&columns, &lines);
  EXPECT_EQ(std::pair(columns, lines), std::pair(80u, 64u));
  CloseRaw();
  WriteTable(80, 20, 4159);
  ASSERT_EQ(PrtOpenVPPForPRNF(), kSuccess);
  EXPECT_THAT(boxes_.TakeTexts(), ElementsAre(HasSubstr("Saved=4159")));
  PrtGetPageSizeV(&columns, &lines);
  EXPECT_EQ(std::pair(columns, lines), std::pair(132u, 64u));
  PrtSetCurPosV(133, 2);
  EXPECT_THAT(boxes_.TakeTexts(), ElementsAre(HasSubstr("(X=132,Y=1)")));
  CloseRaw();
}

TEST_F(PrintPages, APrinterGetsRunsOfOneStyleInThePrintFont) {
  wants_header_ = false;
  OpenPrinter();
  EXPECT_EQ(PrtOpenVPPForPRNF(), kAlreadyOpened);
  EXPECT_FALSE(IsWindowEnabled(window_));
  PrtPrintStrV(u"first");
  PrtSkipPageV();
  PrtPrintStrV(u"\rplain ");
  PrtSetStyleC(kPrtBold | kPrtUnderline);
  PrtPrintStrV(u"bold");
  events_.clear();
  EXPECT_EQ(PrtCloseVPPF(kPrtFinish), kSuccess);
  EXPECT_THAT(events_, ElementsAre(kEventBeforePageDrawn, kEventBeforePageEnd, kEventPrintingEnded));
  EXPECT_EQ(PrtCloseVPPF(kPrtFinish), kNotFound);

  const auto pages = PrintJobs().at(0).pages;
  ASSERT_THAT(pages, ElementsAre(SizeIs(1), SizeIs(2)));
  EXPECT_THAT(LinesOf(pages[1]), ElementsAre("", "plain bold"));
  EXPECT_EQ(pages[1][0].font, pages[0][0].font);
  EXPECT_EQ(pages[1][1].font.weight, FW_BOLD);
  EXPECT_TRUE(pages[1][1].font.underline);
  EXPECT_EQ(CountDocuments(), 1u);
}

TEST_F(PrintPages, APictureLeavesTheTextOfAllPagesAsItIs) {
  UseFixedMetrics(false);
  wants_header_ = false;
  const auto draw = [] {
    PrtSetDrawMappingModeV(PrtGetDCH(), 0, 0, 300, 300, 400, 200, 0, 0);
    Rectangle(PrtGetDCH(), 10, 10, 90, 40);
  };
  const auto print = [&](uint32_t event_of_picture) {
    int pictures = 0;
    on_event_ = [&](uint32_t event, void*, uint64_t, uint64_t&) {
      if (event == event_of_picture && pictures++ == 0) draw();
    };
    OpenPrinter();
    PrtSetFooterSizeV(2);
    PrtPrintStrV(u"Invoice 1");
    if (event_of_picture == 0) draw();
    PrtSkipPageV();
    PrtPrintStrV(u"Invoice 2");
    EXPECT_EQ(PrtCloseVPPF(kPrtFinish), kSuccess);
    const std::string document = TakeWords("-bbox");
    return document.substr(document.find("<body>"));
  };
  const std::string without = print(~0u);
  EXPECT_THAT(without, testing::AllOf(HasSubstr("Invoice"), HasSubstr(">2<")));
  for (const uint32_t event : {0u, +kEventBeforePageHeader, +kEventPageFlushed, +kEventBeforePageDrawn,
                               +kEventBeforePageEnd, +kEventPrintingEnded})
    EXPECT_EQ(print(event), without) << event;
}

TEST_F(PrintPages, APageThatIsFullNeedsNoSecondEnd) {
  PrtSetReportTitleV(u"Bill");
  OpenRaw(30, 8);
  for (const char16_t* bill : {u"one\rtwo\rthree\r", u"four\r"}) {
    PrtPrintStrV(bill);
    PrtSkipPageV();
  }
  PrtSkipPageV();  // prints a page that is empty on purpose
  const std::string text = CloseRaw();
  EXPECT_EQ(std::ranges::count(text, '#'), 3);
  EXPECT_THAT(text, testing::ContainsRegex("one.two.three.#[^#]*four[^#]*#[^#]*#$"));
}

TEST_F(PrintPages, AStoppedJobLeavesNoFileAndTheNextOnePrints) {
  const std::function<void()> ways[] = {
      [] { PostMessageW(Find({.text = u"Cancel printing"}), WM_COMMAND, IDCANCEL, 0); },
      [] { PostQuitMessage(7); }};
  for (const auto& stop : ways) {
    OpenPrinter();
    for (int page = 1; page <= 5; ++page) {
      if (page == 3) {
        stop();
        // The printing looks for messages every 50 milliseconds.
        std::this_thread::sleep_for(std::chrono::milliseconds(60));
      }
      PrtPrintStrV(u"text");
      PrtSkipPageV();
    }
    EXPECT_NE(PrtIsAbortedB(), kPrtPrinting);
    EXPECT_EQ(PrtCloseVPPF(kPrtFinish), kSuccess);
    EXPECT_EQ(events_.back(), kEventPrintingAborted);
    EXPECT_THAT(PrintJobs().back().pages, SizeIs(2));
    EXPECT_EQ(CountDocuments(), 0u);
  }
  Message message;
  ASSERT_TRUE(PeekMessageW(message, nullptr, WM_QUIT, WM_QUIT, PM_REMOVE));
  EXPECT_EQ(message.wparam, 7u);

  // Without a dialog, nothing else resets the state.
  CurrentProgram()->redirection.display_text = [](void*, const char16_t*) {};
  ASSERT_EQ(PrtOpenVPPViaUsrF(u"Next", 80, 20, nullptr), kSuccess);
  PrtPrintStrV(u"text");
  EXPECT_EQ(PrtCloseVPPF(kPrtFinish), kSuccess);
  EXPECT_EQ(CountDocuments(), 1u);
}

TEST_F(PrintPages, AFailureOfThePrinterIsToldOnceAndNeverEndsAsSuccess) {
  const PlannedFailure failures[] = {{Operation::kStartDocument},    {Operation::kStartPage},
                                     {Operation::kStartPage, {}, 1}, {Operation::kEndPage},
                                     {Operation::kEndDocument},      {Operation::kSpooler}};
  for (const PlannedFailure& failure : failures) {
    PlanFailure(failure);
    ResultCode result = PrtDirectOpenF(u"Test", u"Courier New", 10);
    PrtPrintStrV(std::u16string(500, u'\r').c_str());
    if (!result) result = PrtCloseVPPF(kPrtFinish);
    ClearFailurePlan();
    EXPECT_EQ(result, kAlreadyShown);
    EXPECT_THAT(boxes_.TakeTexts(), SizeIs(1));
    EXPECT_EQ(CountDocuments(), 0u);
  }
}

TEST_F(PrintPages, AFullDiskIsCalledByItsName) {
  PlanFailure({.operation = Operation::kSpooler, .error = kErrorDiskFull});
  OpenPrinter();
  PrtPrintStrV(u"text");
  EXPECT_EQ(PrtCloseVPPF(kPrtFinish), kAlreadyShown);
  ClearFailurePlan();
  EXPECT_THAT(boxes_.TakeTexts(), ElementsAre("The disk is full. Nothing has been printed."));
}

TEST_F(PrintPages, AHandlerMayRefuseOrCloseTheJobInAnyEvent) {
  on_event_ = [](uint32_t event, void*, uint64_t, uint64_t& answer) {
    answer |= event == kEventBeforePrinting;
  };
  EXPECT_EQ(PrtDirectOpenF(u"Test", u"Courier New", 10), kProgrammerRefused);
  EXPECT_THAT(events_, Not(Contains(kEventPrintingAborted)));

  for (int fatal = 0, seen = 1; fatal < seen; ++fatal) {
    seen = 0;
    on_event_ = [&](uint32_t, void*, uint64_t, uint64_t&) {
      if (seen++ == fatal) PrtCloseVPPF(kPrtAbort);
    };
    OpenPrinter();
    PrtSetFooterSizeV(1);
    PrtPrintStrV(u"one");
    PrtSkipPageV();
    PrtPrintStrV(u"two");
    PrtCloseVPPF(kPrtFinish);
    EXPECT_EQ(CountDocuments(), fatal < seen ? 0u : 1u) << fatal;
  }
}

TEST_F(PrintPages, APreviewShowsEachPageUntilTheUserCancels) {
  ASSERT_EQ(PrtOpenVPPExF(u"Test", false, 200, 500, u"Courier New", 10, true, false, nullptr), kSuccess);
  uint32_t lines = 0;
  PrtGetPageSizeV(nullptr, &lines);
  EXPECT_EQ(lines, 160u);
  const Step look = [](const ModalInfo&) {
    Lines texts;
    for (const DrawingCall& call : DrawingCalls(Find({.window_class = u"$QRVLDSPMSG2"})))
      texts.push_back(Utf8(call.text));
    EXPECT_THAT(texts, Contains(HasSubstr("-----")));
    EXPECT_THAT(texts, Contains(testing::StartsWith("seen ")));
  };
  const Step cancel_beside_it = [&](const ModalInfo& preview) {
    SendMessageW(Find({.text = u"Cancel printing"}), WM_COMMAND, IDCANCEL, 0);
    EXPECT_TRUE(IsWindow(preview.window));
    EXPECT_FALSE(IsWindowEnabled(window_));
  };
  QueueSteps({look, cancel_beside_it, step::Press(IDOK), step::Press(IDCANCEL)});
  for (int page = 0; page < 4; ++page) {
    PrtPrintStrV(u"seen");
    PrtSkipPageV();
  }
  EXPECT_EQ(StepsLeft(), 0u);
  EXPECT_EQ(PrtIsAbortedB(), kPrtCancelled);
  EXPECT_EQ(PrtCloseVPPF(kPrtFinish), kSuccess);
  EXPECT_THAT(PrintJobs(), SizeIs(0));
}

}  // namespace
