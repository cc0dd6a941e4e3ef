// The standard reports of the sample's programs.
#include "fields/definitions/field.h"
#include "platform/clock.h"
#include "platform/desktop/test_hooks.h"
#include "platform/test_hooks.h"
#include "resources/printing.h"
#include "siblings/scripts.h"
#include "tests/support/database_witness.h"
#include "tests/support/program.h"
#include "tests/support/script_events.h"
#include "tests/ui/printing/with_printers.h"
#include "zqkrnl/cardstd.h"
#include "zqkrnl/fldval.h"
#include "zqkrnl/ginstdb.h"
#include "zqkrnl/prtreport.h"
#include "zqkrnl/sbox.h"

namespace {

using namespace platform::driver;
using testing::Contains;
using testing::HasSubstr;
using testing::IsEmpty;

constexpr char kMoreCustomers[] = R"(
    WITH RECURSIVE N(I) AS (SELECT 200 UNION ALL SELECT I+1 FROM N WHERE I<349)
    INSERT INTO CUSTOMERS(CUSTOMER_ID,NAME) SELECT I,'Buyer '||I FROM N)";
constexpr char kPrintGroup[] = R"(
    UPDATE SYSTAPP SET APPDEFIMP='LISTED' WHERE APPNAME='CUSTOMERS';
    INSERT INTO MODGRP(APPSYSTNAME,MODNAME,GRPNAME,TABLENAME,DMLCMD) VALUES('SHOP','CUSTOMERS','LISTED','CUSTOMERS',
      '<Sql><ComputedField DestField="CITY">''in ''||CITY</ComputedField></Sql>');
    INSERT INTO APPQUEST(APPSYSTNAME,MODNAME,GRPNAME,QUNAME,QUINDEX,TABLENAME,QUSTATE,ANSMAXDISPCHR)
    SELECT APPSYSTNAME,MODNAME,'LISTED',QUNAME,QUINDEX,TABLENAME,QUSTATE|(QUNAME='CITY')*0x40,ANSMAXDISPCHR FROM APPQUEST
    WHERE GRPNAME='CUSTOMER' AND QUNAME IN ('CUSTOMER_ID','CUSTOMER_NAME','CITY','DISCOUNT');
    INSERT INTO APPQUESTTXT(APPSYSTNAME,MODNAME,GRPNAME,QUNAME,LANGUE)
    SELECT APPSYSTNAME,MODNAME,GRPNAME,QUNAME,L FROM APPQUEST,(SELECT 1 AS L UNION SELECT 2) WHERE GRPNAME='LISTED')";

class StandardReports : public WithProgram {
 protected:
  static constexpr const char* kNames = "SELECT NAME FROM CUSTOMERS ORDER BY CUSTOMER_ID";

  void SetUp() override {
    WithProgram::SetUp();
    ASSERT_EQ(siblings::DbRunScript(kData, kMoreCustomers), u"");
    ASSERT_EQ(siblings::DbRunScript(kRepository, kPrintGroup), u"");
    platform::UseFixedMetrics(true);
    platform::SetClock({.high = 31'000'000}, 0);  // both copies bear the same time
    platform::SetPrinters({{.name = u"Office", .folder = folder_, .is_default = true}});
    ASSERT_EQ(StartProgram(u"CUSTOMERS"), kSuccess);
    CardVFillSBufWithSqlCmdL((std::u16string(CardVGetSelectInSBufPsz()) + CardVGetOrderByPsz()).c_str());
    ASSERT_EQ(siblings::DbRunScript(kData, "DELETE FROM CUSTOMERS WHERE CUSTOMER_ID=210"), u"");
    platform::RecordDrawing(true);
  }

  // Prints two copies, which must be equal, and returns the pages of one.
  std::vector<Lines> PrintTwice(void (*report)(const char16_t*)) {
    QueueSteps({step::SetText(kPrintCopies, u"2"), step::Press(platform::IDOK)});
    report(u"Customers");
    EXPECT_THAT(Boxes(), IsEmpty());
    std::vector<Lines> pages;
    const auto jobs = platform::PrintJobs();
    const platform::PrintJob& job = jobs.at(jobs.size() - 1);
    EXPECT_EQ(job.state, platform::PrintJob::kFinished);
    for (const auto& sheet : job.pages) pages.push_back(LinesOf(sheet));
    const std::vector<Lines> second(pages.begin() + pages.size() / 2, pages.end());
    pages.resize(pages.size() / 2);
    EXPECT_EQ(pages, second);
    for (size_t page = 0; page < pages.size(); ++page)
      EXPECT_THAT(pages[page].at(1), testing::EndsWith("Page - " + std::to_string(page + 1)));
    return pages;
  }

  static std::string Part(const std::string& line, size_t column, size_t length) {
    std::u16string text = platform::Utf16(line);
    text.resize(column + length, u' ');
    return platform::Utf8(platform::TrimRight(text.substr(column)));
  }
};

TEST_F(StandardReports, TheListHasEveryRecordUnderItsTitleAndLeavesTheSelection) {
  ASSERT_EQ(SboxSelLineF(2), kSuccess);
  const std::vector<Lines> pages = PrintTwice(PrtStartStdReportWithImpV);
  EXPECT_GT(pages.size(), 1u);
  Lines names, cities;
  for (const Lines& page : pages) {
    for (size_t line = 7; line < page.size(); ++line) {
      names.push_back(Part(page[line], page[5].find("Name"), 25));
      cities.push_back(Part(page[line], page[5].find("City"), 10));
    }
  }
  EXPECT_EQ(names, Rows(kNames));
  EXPECT_EQ(cities, Rows("SELECT SUBSTR(IFNULL('in '||CITY,''),1,10) FROM CUSTOMERS ORDER BY CUSTOMER_ID"));
  EXPECT_EQ(SboxGetCurPosUl(), 2u);
  EXPECT_EQ(PrintTwice(PrtStartStdReportWithImpV), pages) << "the first report has given the fields places";
}

TEST_F(StandardReports, TheRecordsComeAsTheFormHoldsThem) {
  ASSERT_EQ(SboxSelLineF(2), kSuccess);
  Lines names;
  for (const Lines& page : PrintTwice(PrtStartStdReportWithQvV))
    for (const std::string& line : page)
      if (line.starts_with("Name ")) names.push_back(Part(line, 39, 40));
  EXPECT_EQ(names, Rows(kNames)) << "whole, in the font that is proposed";
  EXPECT_EQ(SboxGetCurPosUl(), 2u) << "the record that was shown";
}

TEST_F(StandardReports, ALongMemoIsPrintedInFullAndKeepsItsLines) {
  std::string words = "Then";
  for (int word = 0; word < 100; ++word) words += " word" + std::to_string(word);
  ASSERT_EQ(siblings::DbRunScript(kData, "UPDATE CUSTOMERS SET NOTE='Ring twice.'||char(13)||char(13)||'" +
                                             words + "' WHERE CUSTOMER_ID=100"),
            u"");
  CardVFillSBufWithSqlCmdL((std::u16string(CardVGetSelectInSBufPsz()) + u" WHERE CUSTOMER_ID=100").c_str());
  QueueSteps({step::Press(platform::IDOK)});
  PrtStartStdReportWithQvV(u"Customers");

  const Lines page = LinesOf(platform::PrintJobs().at(0).pages.at(0));
  const auto first = std::ranges::find_if(page, [](const auto& line) { return line.starts_with("Notes"); });
  ASSERT_GT(page.end() - first, 3);
  EXPECT_EQ(Part(first[0], 39, 40), "Ring twice.");
  EXPECT_EQ(Part(first[1], 39, 40), "");
  std::string printed;
  for (auto line = first + 2; line != page.end(); ++line) printed += " " + Part(*line, 39, 60);
  EXPECT_EQ(printed, " " + words);
}

TEST_F(StandardReports, TheFormKeepsWhatWasTypedUnlessAScriptFollowsTheRecords) {
  _FldS* name = FldGrpFindFldH(u"CUSTOMER", u"CUSTOMER_NAME");
  for (const bool a_script_follows : {false, true}) {
    if (a_script_follows) siblings::SptEnableEventV(kEventAfterCardRead, true);
    FldGrpSetAllValChgStateF(u"CUSTOMER", false);
    for (const uint32_t line : {3, 2}) ASSERT_EQ(SboxSelLineF(line), kSuccess);
    FldChgRawValF(nullptr, name, u"Typed", true, kReasonTyped);
    boxes_->Answer({platform::IDNO});
    QueueSteps({step::Press(platform::IDOK)});
    PrtStartStdReportWithImpV(u"Customers");
    EXPECT_THAT(Boxes(), testing::SizeIs(1)) << "asks once";
    EXPECT_EQ(platform::PrintJobs().back().state, platform::PrintJob::kFinished);
    EXPECT_EQ(name->Value().Text() == u"Typed", !a_script_follows);
    EXPECT_EQ(SboxGetCurPosUl(), 2u);
  }
}

TEST_F(StandardReports, AreWholeOrNotThere) {
  for (const auto report : {PrtStartStdReportWithImpV, PrtStartStdReportWithQvV}) {
    FldChgRawValF(nullptr, FldGrpFindFldH(u"CUSTOMER", u"CUSTOMER_NAME"), u"Typed", true, kReasonTyped);
    boxes_->Answer({platform::IDCANCEL});
    report(u"Customers");
    EXPECT_THAT(Boxes(), testing::SizeIs(1));
    EXPECT_THAT(platform::PrintJobs(), IsEmpty());
  }
  FldGrpSetAllValChgStateF(u"CUSTOMER", false);

  ASSERT_EQ(siblings::DbRunScript(kData, R"(
      ALTER TABLE CUSTOMERS RENAME COLUMN NAME TO FORMER;
      ALTER TABLE CUSTOMERS ADD COLUMN NAME VARCHAR(40) AS
        (CASE CUSTOMER_ID WHEN 300 THEN abs(-9223372036854775808) ELSE FORMER END))"),
            u"");
  for (const auto report : {PrtStartStdReportWithImpV, PrtStartStdReportWithQvV}) {
    QueueSteps({step::Press(platform::IDOK)});
    report(u"Customers");
    EXPECT_THAT(Boxes(), Contains(HasSubstr("integer overflow")));
    EXPECT_EQ(platform::PrintJobs().back().state, platform::PrintJob::kAborted);
  }
}

TEST_F(StandardReports, UseAnOpenPageAndCloseTheirOwnWhenRefused) {
  ASSERT_EQ(PrtDirectOpenF(u"Host", u"Courier New", 6), kSuccess);
  PrtStartStdReportWithImpV(u"Customers");
  EXPECT_EQ(PrtCloseVPPF(kPrtFinish), kSuccess);
  const platform::PrintJob job = platform::PrintJobs().at(0);
  EXPECT_THAT(LinesOf(job.pages.back()), Contains(HasSubstr("Buyer 349")));
  EXPECT_THAT(LinesOf(job.pages.front()).at(5), HasSubstr("Customer  Name"));

  PrgRegisterEventHandlerP([](uint32_t event, void*, void* phase, uint64_t* answer) {
    if (event == kEventReportColumn && phase == EventNumber(kPrtPhaseStart)) *answer = 1;
  });
  QueueSteps({step::Press(platform::IDOK)});
  PrtStartStdReportWithImpV(u"Customers");
  EXPECT_EQ(PrtCloseVPPF(kPrtFinish), kNotFound);
  EXPECT_EQ(platform::PrintJobs().at(1).state, platform::PrintJob::kAborted);

  platform::SetPrinters({{.name = u"Office", .is_ready = false}});
  PrtStartStdReportWithQvV(u"Customers");
  EXPECT_THAT(Boxes(), testing::ElementsAre("The printer is not ready."));
}

}  // namespace
