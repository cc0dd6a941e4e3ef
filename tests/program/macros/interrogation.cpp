#include "platform/desktop/printing.h"
#include "platform/desktop/test_hooks.h"
#include "platform/failure_plan.h"
#include "resources/sql_macros.h"
#include "tests/program/macros/with_macros.h"
#include "tests/support/database_witness.h"
#include "tests/support/settings.h"
#include "zqkrnl/macrosql.h"
#include "zqkrnl/prt.h"
#include "zqkrnl/vsw.h"

namespace {

using namespace platform;
using namespace platform::driver;
using testing::ElementsAre;
using testing::HasSubstr;

constexpr char16_t kQuery[] = u" NAME,DAY,QTY FROM T ORDER BY ID";
constexpr char16_t kTable[] =
    u"NAME  DAY                 QTY       \r\n"
    u"------------------------------------\r\n"
    u"Été   1990/02/03 00:00:00 12       \r\n"
    u"                                   \r\n"
    u"a b                       -7       \r\n";

class Interrogation : public WithMacros {
 protected:
  void SetUp() override {
    WithMacros::SetUp();
    siblings::DbRunScript(kData,
                          "INSERT INTO T VALUES(1,'Été',12,'1990-02-03 00:00:00'),(2,NULL,NULL,NULL),"
                          "(3,'a'||char(10)||'b',-7,NULL)");
    Begin();
    id_ = Make(u"Rows");
    cursors_ = siblings::DbCountLive().cursors;
  }
  void TearDown() override {
    EXPECT_EQ(siblings::DbCountLive().cursors, cursors_);
    WithMacros::TearDown();
  }

  ResultCode SendTo(int32_t button, const char16_t* sql = kQuery, const char16_t* path = u"D:\\rows.txt") {
    MacroSetMacroSqlCmdF(id_, sql);
    QueueSteps({step::Press(button), step::SetText(kDestinationPath, path), step::Press(IDOK)});
    return MacroExecQueryMacroF(id_);
  }
  std::u16string File() const {
    std::u16string text(std::filesystem::file_size(folder_ / "rows.txt") / 2, 0);
    std::ifstream(folder_ / "rows.txt").read(reinterpret_cast<char*>(text.data()), text.size() * 2);
    return text;
  }

  uint32_t id_ = 0;
  size_t cursors_ = 0;
};

TEST_F(Interrogation, AllDestinationsGetTheSameRows) {
  EXPECT_EQ(SendTo(kToFileButton), kSuccess);
  EXPECT_EQ(Utf8(File()), Utf8(kTable));
  EXPECT_EQ(SendTo(kToClipboardButton), kSuccess);
  EXPECT_EQ(ClipboardText(), kTable);

  EXPECT_EQ(SendTo(kToWindowButton), kSuccess);
  _VsEdtS* window = VswFindVsEdtH(Find({.text = u"Rows"}));
  char16_t line[40] = {};
  VsGetLineTxtF(VswGetVsEdtVsH(window), 3, line);
  EXPECT_EQ(Utf8(line), "Été   1990/02/03 00:00:00 12");
  VsGetLineTxtF(VswGetVsEdtVsH(window), 5, line);
  EXPECT_EQ(Utf8(line), "a b                       -7");
  EXPECT_EQ(VswDelVsEdtF(window), kSuccess);

  SetPrinters({{.name = u"Paper", .folder = folder_, .is_default = true}});
  RecordDrawing(true);
  PrtSetReportTitleV(u"Former");
  EXPECT_EQ(SendTo(kToPrinterButton), kSuccess);
  ASSERT_EQ(PrintJobs().size(), 1u);
  const PrintJob job = PrintJobs()[0];
  std::u16string printed;
  for (const DrawingCall& call : job.pages.at(0)) printed += call.text;
  EXPECT_THAT(Utf8(printed), HasSubstr("Été   1990/02/03 00:00:00 12"));
  EXPECT_EQ(Utf8(PrtGetReportTitlePsz()), "Former");
  EXPECT_EQ(Boxes(), Texts());
}

TEST_F(Interrogation, ATimeHasNoDayAndAnAmountThePointThatItsReaderKnows) {
  UseNumberLocale(u"$", u',', u'.');
  siblings::DbRunScript(kData,
                        "CREATE TABLE ROUNDS(AT TIME, DAY DATE, FEE DECIMAL(6,2));"
                        "INSERT INTO ROUNDS VALUES('15:30:00','2024-01-08',-12.5)");
  EXPECT_EQ(SendTo(kToFileButton, u" AT,DAY,FEE FROM ROUNDS"), kSuccess);
  EXPECT_EQ(Utf8(File()).substr(2 * 40), "15:30:00 2024/01/08 00:00:00 -12.5   \r\n");
  EXPECT_EQ(SendTo(kToClipboardButton, u" FEE FROM ROUNDS"), kSuccess);
  EXPECT_THAT(Utf8(ClipboardText()), HasSubstr("-12,5"));
}

TEST_F(Interrogation, BlanksAndDashesDoNotWrapOnPaper) {
  SetPrinters({{.name = u"Paper", .folder = folder_, .is_default = true}});
  RecordDrawing(true);
  EXPECT_EQ(
      SendTo(kToPrinterButton, u" NAME,NAME||'' AS LONG,NAME||'' AS LONGER FROM T WHERE ID<>2 ORDER BY ID"),
      kSuccess);
  ASSERT_EQ(PrintJobs().size(), 1u);
  const PrintJob job = PrintJobs()[0];
  std::vector<int32_t> rows;
  for (const DrawingCall& call : job.pages.at(0)) {
    if (call.text.starts_with(u"---") || call.text.starts_with(u"Été") || call.text.starts_with(u"a b"))
      rows.push_back(call.place.top);
  }
  ASSERT_EQ(rows.size(), 3u);
  EXPECT_EQ(rows[2] - rows[1], rows[1] - rows[0]);
}

TEST_F(Interrogation, ALineThatIsTooWideForThePageKeepsItsCellsWhole) {
  SetPrinters({{.name = u"Paper", .folder = folder_, .is_default = true}});
  const std::string dots(60, '.');
  const std::pair<const char16_t*, std::vector<std::string>> cases[] = {
      {u" NAME||'' AS A,NAME||'' AS LONGER,ROUND(QTY*1000) AS N FROM T WHERE ID=1", {"Été Été    12000"}},
      {u" REPLACE(HEX(ZEROBLOB(30)),'0','.') AS A,REPLACE(HEX(ZEROBLOB(30)),'0','.') AS B,QTY FROM T WHERE "
       u"ID=1",
       {dots, dots + " 12"}}};
  for (const auto& [sql, expected] : cases) {
    RecordDrawing(true);
    ASSERT_EQ(SendTo(kToPrinterButton, sql), kSuccess);
    const PrintJob job = PrintJobs().back();
    std::vector<std::string> lines;
    for (const DrawingCall& call : job.pages.at(0)) lines.push_back(Utf8(call.text));
    ASSERT_GE(lines.size(), expected.size());
    EXPECT_EQ(std::vector(lines.end() - std::ssize(expected), lines.end()), expected);
  }
}

TEST_F(Interrogation, AWindowHoldsNoCursorOpenAndRefusesLongLines) {
  EXPECT_EQ(SendTo(kToWindowButton,
                   u" * FROM (WITH RECURSIVE N(I) AS (SELECT 1 UNION ALL SELECT I+1 FROM N) "
                   u"SELECT I FROM N)"),
            kSuccess);
  EXPECT_EQ(siblings::DbCountLive().cursors, cursors_);
  EXPECT_EQ(VswDelVsEdtF(VswFindVsEdtH(Find({.text = u"Rows"}))), kSuccess);
  const char16_t* wide = u" NOTE,NOTE,NOTE,NOTE,NOTE,NOTE,NOTE,NOTE,NOTE,NOTE,NOTE,NOTE,NOTE FROM CUSTOMERS";
  SendTo(kToWindowButton, wide);
  EXPECT_THAT(Boxes(), ElementsAre(HasSubstr("used 1053 characters/line. The maximum value is 999")));
  EXPECT_EQ(SendTo(kToFileButton, wide), kSuccess);
  EXPECT_EQ(File().size(), 6 * 1054u + 2);
}

TEST_F(Interrogation, AFileIsReplacedOnlyOnYes) {
  SendTo(kToFileButton);
  boxes_->Answer({kAnswerNo});
  SendTo(kToFileButton, u" ID FROM T");
  EXPECT_THAT(Boxes(), ElementsAre("The file D:\\rows.txt exists already. Replace it?"));
  EXPECT_EQ(File(), kTable);
  boxes_->Answer({kAnswerYes});
  SendTo(kToFileButton, u" NAME FROM T WHERE ID=1");
  EXPECT_EQ(File(), u"NAME  \r\n------\r\nÉté  \r\n");
}

TEST_F(Interrogation, NoFailureLooksLikeTheEndOfTheRows) {
  EXPECT_EQ(SendTo(kToFileButton, kQuery, u"D:\\no\\%s"), kAlreadyShown);
  EXPECT_THAT(Boxes(), ElementsAre("Unable to create the file D:\\no\\%s."));
  PlanFailure({Operation::kWrite});
  EXPECT_EQ(SendTo(kToFileButton), kDestinationFull);
  ClearFailurePlan();
  EXPECT_THAT(Boxes(), ElementsAre(HasSubstr("Writing has failed")));
  siblings::DbRunScript(kData, "UPDATE T SET QTY=123456789012 WHERE ID=3");
  EXPECT_EQ(SendTo(kToClipboardButton), kSqlFetchError);
  EXPECT_EQ(Boxes().size(), 1u);

  QueueSteps({step::Key(VK_ESCAPE)});
  EXPECT_EQ(MacroExecQueryMacroF(id_), kSuccess);
  EXPECT_EQ(Boxes(), Texts());
}

}  // namespace
