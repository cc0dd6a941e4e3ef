/*
 * Prints documents to PDF files in a temporary folder and checks the files, the log of jobs and
 * the answers of each call. A test opens a context, then goes through StartDocW, StartPage,
 * EndPage and EndDoc, and during these calls the abort procedure Ask() notes its codes in the
 * shared `asked`. Other tests cover how printers are listed, described and read from the user's
 * settings. Clock, time zone and font metrics are fixed beforehand, because file names and sizes
 * depend on them.
 */
#include "platform/desktop/printing.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>

#include "platform/clock.h"
#include "platform/code_page.h"
#include "platform/desktop/test_hooks.h"
#include "platform/failure_plan.h"
#include "platform/files.h"
#include "platform/handles.h"
#include "platform/memory.h"
#include "platform/test_hooks.h"
#include "tests/platform/drive.h"
#include "tests/support/reset_all.h"

namespace platform {
namespace {

// Notes the codes with which the abort procedure was called. The procedure cancels the document after
// `cancel_at` calls, and calls `act` each time.
struct Asked {
  std::vector<int32_t> codes;
  // The default is the largest size_t, which the number of calls does not reach, so nothing is
  // cancelled.
  size_t cancel_at = ~size_t{0};
  void (*act)(Handle context) = nullptr;
} asked;

bool Ask(Handle context, int32_t code) {
  asked.codes.push_back(code);
  if (asked.act) asked.act(context);
  // With cancel_at = 1 the first call compares 1 <= 1 and goes on, and the second compares 2 <= 1
  // and cancels.
  return asked.codes.size() <= asked.cancel_at;
}

class DesktopPrinting : public DriveTest {
 protected:
  void SetUp() override {
    DriveTest::SetUp();
    UseFixedMetrics(true);
    SetPrinters(
        {{.name = u"Office", .folder = folder_ / "out", .comment = u"First floor", .is_default = true},
         {.name = u"Broken", .folder = folder_ / "out", .is_ready = false}});
    FileTime now;
    // The third number is the day of the week, 4 for Thursday. File names carry this moment, as in
    // "2024-02-29 13.05.09".
    ASSERT_TRUE(SystemTimeToFileTime({2024, 2, 4, 29, 13, 5, 9, 0}, now));
    SetClock(now, 0);
    SetTimeZone("+00:00");
    // `asked` is global and would otherwise bring the codes of the test before.
    asked = {};
  }
  std::vector<std::string> Files() {
    std::vector<std::string> names;
    // The folder need not exist before something is printed, and iterating over a missing one
    // would throw.
    if (!std::filesystem::exists(folder_ / "out")) return names;
    for (const auto& entry : std::filesystem::directory_iterator(folder_ / "out"))
      names.push_back(entry.path().filename());
    // A directory is listed in no particular order, and the tests address files by index.
    std::sort(names.begin(), names.end());
    return names;
  }
  Handle Open(const DeviceMode* mode = nullptr) {
    // The printer is set up as "Office", so this also relies on names being matched without regard
    // to case.
    const Handle context = CreateDCW(u"office", u"office", nullptr, mode);
    EXPECT_NE(context, nullptr);
    SetAbortProc(context, Ask);
    return context;
  }
  // Answers -1 if no page can be started, otherwise what EndPage says. Rows of expected answers
  // build on this.
  static int32_t PrintPage(Handle context) {
    if (StartPage(context) <= 0) return -1;
    TextOutW(context, 10, 20, u"Text", 4);
    return EndPage(context);
  }
};
const DocumentInfo kReport{u"Report", nullptr, u"TEXT"};

TEST_F(DesktopPrinting, ADocumentBecomesOneFileWhenItEnds) {
  RecordDrawing(true);
  const Handle context = Open();
  // Drawn before the document begins, so it must show up on no page. The check of the job's pages
  // below would find it.
  TextOutW(context, 1, 1, u"nowhere", 7);
  EXPECT_GT(StartDocW(context, kReport), 0);
  EXPECT_LE(StartDocW(context, kReport), 0) << "it is open";
  EXPECT_GT(PrintPage(context), 0);
  EXPECT_LE(EndPage(context), 0) << "none is open";
  EXPECT_GT(PrintPage(context), 0);
  // Until EndDoc the data may lie under another name, but no file may already look like a finished
  // PDF.
  for (const std::string& file : Files()) EXPECT_FALSE(file.ends_with(".pdf")) << "not finished yet";
  EXPECT_GT(EndDoc(context), 0);
  EXPECT_EQ(Files(), (std::vector<std::string>{"Report 2024-02-29 13.05.09.pdf"}));
  // The procedure is asked once for each of the two pages and once at the end.
  EXPECT_EQ(asked.codes, (std::vector<int32_t>{0, 0, 0}));
  const std::string file = Read("out/" + Files()[0]);
  EXPECT_TRUE(file.starts_with("%PDF-"));
  EXPECT_NE(file.find("%%EOF"), file.npos);

  const std::vector<PrintJob> jobs = PrintJobs();
  ASSERT_EQ(jobs.size(), 1u);
  EXPECT_EQ(jobs[0].name, u"Report");
  EXPECT_EQ(jobs[0].printer, u"Office");
  EXPECT_EQ(jobs[0].state, PrintJob::kFinished);
  EXPECT_EQ(jobs[0].file, (folder_ / "out" / Files()[0]).string());
  ASSERT_EQ(jobs[0].pages.size(), 2u);
  ASSERT_EQ(jobs[0].pages[1].size(), 1u);
  EXPECT_EQ(jobs[0].pages[1][0].text, u"Text");
  EXPECT_EQ(jobs[0].pages[1][0].place.left, 10);

  // The clock stands still, so this document would get the same name and has to step aside with a
  // number.
  EXPECT_GT(StartDocW(context, kReport), 0) << "the next one, at the same moment";
  EXPECT_GT(EndDoc(context), 0);
  EXPECT_EQ(Files().size(), 2u);
  // The numbered file sorts first because a space comes before a full stop.
  EXPECT_EQ(Files()[0], "Report 2024-02-29 13.05.09 (2).pdf");
  EXPECT_TRUE(DeleteDC(context));
}

TEST_F(DesktopPrinting, OnlyASimpleFileSystemShowsAnUnfinishedDocument) {
  std::filesystem::create_directory(folder_ / "out");
  // O_TMPFILE makes a file without a name, which not every file system can do. The outcome decides
  // what the first round below may expect.
  const int nameless = open((folder_ / "out").c_str(), O_TMPFILE | O_WRONLY, 0600);
  const bool is_able = nameless >= 0;
  close(nameless);
  const Handle context = Open();
  for (const bool is_simple : {false, true}) {
    pretend_simple_file_system = is_simple;
    ASSERT_GT(StartDocW(context, kReport), 0);
    PrintPage(context);
    // In the first round the unfinished document is invisible where nameless files work and is one
    // visible file elsewhere. In the second, the finished file of the first round stands beside
    // the visible unfinished one.
    EXPECT_EQ(Files().size(), is_simple ? 2u : is_able ? 0u : 1u);
    EXPECT_GT(EndDoc(context), 0);
    // Finishing gives the file its final name and leaves no second one behind.
    EXPECT_EQ(Files().size(), is_simple ? 2u : 1u);
    EXPECT_TRUE(Files()[0].ends_with(is_simple ? "(2).pdf" : "09.pdf"));
  }
  DeleteDC(context);
}

TEST_F(DesktopPrinting, TextStaysTextThatCanBeSearchedAndCopied) {
  // The embedded font can be checked only with real fonts, not with the fixed metrics of SetUp().
  UseFixedMetrics(false);
  const Handle context = Open();
  StartDocW(context, kReport);
  PrintPage(context);
  EndDoc(context);
  DeleteDC(context);
  const std::string file = Read("out/" + Files().at(0));
  EXPECT_NE(file.find("/FontFile"), file.npos) << "the font comes along";
  EXPECT_NE(file.find("/ToUnicode"), file.npos) << "and so do its characters";
}

TEST_F(DesktopPrinting, NoCharacterOfATextOrTitleSpoilsTheDocument) {
  UseFixedMetrics(false);
  // Noncharacters, halves of surrogate pairs and a zero inside the text. The explicit length 3
  // keeps the part after the zero; as a title the same text is passed without its length and ends
  // at the zero.
  const std::u16string_view texts[] = {u"a\uFFFF",    u"\uFFFE",  u"\uFDD0z", u"\U0001FFFFz",
                                       u"\U0010FFFE", u"a\xD800", u"\xDFFFz", {u"a\0z", 3}};
  const Handle context = Open();
  for (const std::u16string_view text : texts) {
    SCOPED_TRACE(testing::PrintToString(Utf8(text)));
    EXPECT_GT(StartDocW(context, {text.data(), nullptr, nullptr}), 0);
    StartPage(context);
    TextOutW(context, 0, 0, text.data(), static_cast<int32_t>(text.size()));
    EXPECT_GT(EndPage(context), 0);
    EXPECT_GT(EndDoc(context), 0);
  }
  DeleteDC(context);
}

TEST_F(DesktopPrinting, ANewPageBeginsWithFreshFontAndColoursButKeepsMappingAndClip) {
  const Handle context = Open();
  TextMetrics fresh;
  GetTextMetricsW(context, fresh);
  // At 300 dots per inch, 10 points are 10 * 300 / 72 = 41.7 dots, rounded to 42.
  EXPECT_EQ(fresh.height, 42) << "10 points";
  char16_t face[32];
  GetTextFaceW(context, 32, face);
  EXPECT_EQ(std::u16string(face), u"Courier New");
  StartDocW(context, kReport);
  StartPage(context);
  // Everything from here to the end of the page is changed from its default, so the second page
  // shows which settings come back and which stay.
  SelectObject(context, GetStockObject(SYSTEM_FONT));
  SetTextColor(context, RGB(1, 2, 3));
  SetViewportOrgEx(context, 100, 0, nullptr);
  SetBkMode(context, TRANSPARENT);
  SelectObject(context, GetStockObject(NULL_PEN));
  EndPage(context);
  StartPage(context);
  TextMetrics metrics;
  GetTextMetricsW(context, metrics);
  EXPECT_EQ(metrics.height, 42);
  // SetTextColor answers the colour before, so 0 means that the page began in black again. The
  // origin, background mode and pen below are read in the same way and must have stayed.
  EXPECT_EQ(SetTextColor(context, 0), 0u);
  Point origin;
  SetViewportOrgEx(context, 0, 0, &origin);
  EXPECT_EQ(origin.x, 100);
  EXPECT_EQ(SetBkMode(context, OPAQUE), TRANSPARENT);
  EXPECT_EQ(SelectObject(context, GetStockObject(BLACK_PEN)), GetStockObject(NULL_PEN));
  // The document is still open here. Deleting its context gives it up, and no file may remain.
  DeleteDC(context);
  EXPECT_EQ(Files(), std::vector<std::string>()) << "given up";
}

TEST_F(DesktopPrinting, AnIconTooSmallToBeSeenLeavesThePageSound) {
  const Handle context = Open();
  StartDocW(context, kReport);
  StartPage(context);
  SetMapMode(context, MM_ANISOTROPIC);
  // The viewport extent is left alone, so 100 units shrink to about one dot and the icon to far
  // less than that.
  SetWindowExtEx(context, 100, 100, nullptr);
  EXPECT_TRUE(DrawIcon(context, 0, 0, CreateIconFromPicture({2, 1, {~0u, ~0u}})));
  EXPECT_GT(EndPage(context), 0);
  EXPECT_GT(EndDoc(context), 0);
  DeleteDC(context);
}

TEST_F(DesktopPrinting, ADocumentThatIsGivenUpLeavesNoFile) {
  const struct {
    const char* name;
    size_t cancel_at;
    void (*act)(Handle);
    std::vector<int32_t> answers;  // the results of two pages, of the end, and of AbortDoc
  } rows[] = {
      {"cancelled at the first page", 0, nullptr, {1, -1, -1, -1}},
      {"cancelled at the second page", 1, nullptr, {1, 1, -1, -1}},
      {"cancelled at the end", 2, nullptr, {1, 1, 1, -1}},
      {"aborted by the procedure", 9, [](Handle context) { AbortDoc(context); }, {1, -1, -1, -1}},
      {"the context deleted by the procedure", 9, [](Handle context) { DeleteDC(context); }, {1, -1, -1, -1}},
  };
  for (const auto& row : rows) {
    asked = {.codes = {}, .cancel_at = row.cancel_at, .act = row.act};
    const Handle context = Open();
    ASSERT_GT(StartDocW(context, kReport), 0);
    // The elements of a braced list are evaluated from left to right, which puts the two pages,
    // the end and the abort in order. Arguments of a function call would not promise that.
    EXPECT_EQ(
        (std::vector<int32_t>{PrintPage(context), PrintPage(context), EndDoc(context), AbortDoc(context)}),
        row.answers)
        << row.name;
    EXPECT_EQ(Files(), std::vector<std::string>()) << row.name;
    DeleteDC(context);
  }
}

TEST_F(DesktopPrinting, EachStepCanFail) {
  const struct {
    Operation operation;
    uint32_t error;
    std::vector<bool> done;  // whether StartDoc, StartPage, EndPage and EndDoc succeed
    std::vector<int32_t> codes;
  } rows[] = {
      {Operation::kStartDocument, 1, {false, false, false, false}, {}},
      {Operation::kStartPage, 1, {true, false, false, true}, {0}},
      {Operation::kEndPage, 1, {true, true, false, true}, {0}},
      {Operation::kEndDocument, 1, {true, true, true, false}, {0}},
      {Operation::kSpooler, kErrorDiskFull, {true, true, false, false}, {SP_OUTOFDISK}},
      {Operation::kSpooler, kErrorGeneralFailure, {true, true, false, false}, {SP_ERROR}},
  };
  for (const auto& row : rows) {
    asked = {};
    const Handle context = Open();
    PlanFailure({.operation = row.operation, .error = row.error});
    const int32_t answers[] = {StartDocW(context, kReport), StartPage(context), EndPage(context),
                               EndDoc(context)};
    // Cleared before anything else runs, so that the plan cannot touch later calls.
    ClearFailurePlan();
    for (size_t i = 0; i < 4; ++i)
      EXPECT_EQ(answers[i] > 0, row.done[i]) << static_cast<int>(row.operation) << ", step " << i;
    EXPECT_EQ(asked.codes, row.codes) << static_cast<int>(row.operation);
    DeleteDC(context);
  }
  for (const char* folder : {"/proc/no/such/folder", ""}) {
    SetPrinters({{.name = u"Office", .folder = folder}});
    const Handle context = Open();
    EXPECT_LE(StartDocW(context, kReport), 0) << folder;
    DeleteDC(context);
  }
}

TEST_F(DesktopPrinting, FileNamesHoldNothingDangerous) {
  // Separators, wildcards and control characters are dropped, including those from 0x80 to 0x9F,
  // and so are the leading dots. A title with nothing left becomes "document", and a long one is
  // cut to 80 characters.
  const struct {
    std::u16string document;
    std::string file;
  } rows[] = {
      {u"../../etc/pass:wd*?", "etcpasswd"},
      {u"C:\\dir\\Invoice 7\n",
       "Cdir"
       "Invoice 7"},
      {u"a\x7F\x85\x9Bz", "az"},
      {u"  ", "document"},
      {u"", "document"},
      {u"\u00C9t\u00E9", "\u00C9t\u00E9"},
      {std::u16string(200, u'x'), std::string(80, 'x')},
  };
  const Handle context = Open();
  for (const auto& row : rows) {
    StartDocW(context, {row.document.c_str(), nullptr, nullptr});
    EXPECT_GT(EndDoc(context), 0);
    ASSERT_EQ(Files().size(), 1u);
    EXPECT_EQ(Files()[0], row.file + " 2024-02-29 13.05.09.pdf");
    // Removed after each row, so that the next one again finds exactly one file.
    std::filesystem::remove_all(folder_ / "out");
  }
  DeleteDC(context);
}

TEST_F(DesktopPrinting, ThePageFollowsPaperAndOrientation) {
  // The sizes are the paper less 10 mm in each direction, at 300 dots per inch. For A4, (210 - 10)
  // / 25.4 * 300 gives 2362. A custom length is in tenths of a millimetre: 1000 is 100 mm, and 90
  // mm make 1063 dots. In the third row the orientation is ignored because its bit in `fields` is
  // missing.
  const struct {
    DeviceMode mode;
    int32_t width, height;
  } rows[] = {
      {{}, 2362, 3390},
      {{.fields = DM_ORIENTATION, .orientation = DMORIENT_LANDSCAPE}, 3390, 2362},
      {{.fields = 0, .orientation = DMORIENT_LANDSCAPE}, 2362, 3390},
      {{.fields = DM_PAPERSIZE, .paper_size = DMPAPER_LETTER}, 2432, 3182},
      {{.fields = DM_PAPERLENGTH | DM_PAPERWIDTH, .paper_length = 1000, .paper_width = 600}, 591, 1063},
  };
  for (const auto& row : rows) {
    const Handle context = Open(&row.mode);
    EXPECT_EQ(GetDeviceCaps(context, HORZRES), row.width);
    EXPECT_EQ(GetDeviceCaps(context, VERTRES), row.height);
    EXPECT_EQ(GetDeviceCaps(context, LOGPIXELSX), 300);
    DeleteDC(context);
  }
  SetPrinters({{.name = u"Office", .paper_size = DMPAPER_LETTER}});
  const DeviceMode unknown_paper{.fields = DM_PAPERSIZE, .paper_size = 77};
  const Handle on_own_paper = Open(&unknown_paper);
  // An unknown paper falls back to that of the printer, here Letter, and not to A4.
  EXPECT_EQ(GetDeviceCaps(on_own_paper, HORZRES), 2432);
  DeleteDC(on_own_paper);

  // A capability of 0 is a real answer and must not be taken for one that is not set. The
  // printer's own fonts replace the usual list.
  SetPrinters(
      {{.name = u"Office", .traits = {.caps = {{LOGPIXELSY, 0}}, .fonts = {{{.face = u"Roman 10cpi"}, 2}}}}});
  const Handle context = Open();
  EXPECT_EQ(GetDeviceCaps(context, LOGPIXELSY), 0);
  std::u16string listed;
  EnumFontFamiliesExW(
      context, {.character_set = DEFAULT_CHARSET},
      [](const LogFont& font, const TextMetrics&, uint32_t type, int64_t value) {
        *reinterpret_cast<std::u16string*>(value) += font.face;
        // Enumeration goes on while the callback answers something other than 0. The type of this
        // font is 2.
        return static_cast<int32_t>(type);
      },
      reinterpret_cast<int64_t>(&listed), 0);
  EXPECT_EQ(listed, u"Roman 10cpi");
  DeleteDC(context);
}

TEST_F(DesktopPrinting, PrintersAreListedOpenedAndDescribed) {
  uint32_t needed, count;
  // Without a buffer the call fails but tells how many bytes it needs.
  EXPECT_FALSE(EnumPrintersW(6, nullptr, 2, nullptr, 0, needed, count));
  // Elements of 8 bytes keep the records aligned, as they hold pointers. The extra one makes up
  // for the division rounding down.
  std::vector<uint64_t> buffer(needed / 8 + 1);
  ASSERT_TRUE(EnumPrintersW(6, nullptr, 2, buffer.data(), needed, needed, count));
  ASSERT_EQ(count, 2u);
  auto records = reinterpret_cast<const PrinterInfo*>(buffer.data());
  EXPECT_EQ(std::u16string(records[0].name), u"Office");
  EXPECT_EQ(std::u16string(records[0].comment), u"First floor");
  EXPECT_EQ(records[1].comment, nullptr);
  EXPECT_EQ(std::u16string(records[1].driver), u"PDF");

  Handle printer;
  EXPECT_FALSE(OpenPrinterW(u"Offic", printer, nullptr));
  EXPECT_EQ(printer, nullptr);
  ASSERT_TRUE(OpenPrinterW(u"OFFICE", printer, nullptr));

  DeviceMode mode;
  // Without a buffer the answer is the size of the record in bytes, which a caller allocates
  // before asking again.
  EXPECT_EQ(DocumentPropertiesW(nullptr, printer, u"Office", nullptr, nullptr, 0), 220);
  EXPECT_EQ(DocumentPropertiesW(nullptr, printer, u"Office", &mode, nullptr, DM_OUT_BUFFER), IDOK);
  EXPECT_EQ(mode.paper_size, DMPAPER_A4);
  EXPECT_EQ(std::u16string(mode.device_name), u"Office");
  EXPECT_TRUE(ClosePrinter(printer));
  EXPECT_FALSE(ClosePrinter(printer));
  // The closed handle no longer names a printer, so the same question now gets a negative answer.
  EXPECT_LT(DocumentPropertiesW(nullptr, printer, u"Office", nullptr, nullptr, 0), 0);

  EXPECT_EQ(CreateDCW(u"None", u"None", nullptr, nullptr), nullptr);
  EXPECT_EQ(CreateDCW(u"Broken", u"Broken", nullptr, nullptr), nullptr);
  SetPrinters({});
  EnumPrintersW(6, nullptr, 2, nullptr, 0, needed, count);
  EXPECT_EQ(needed, 0u);
}

TEST_F(DesktopPrinting, TheDefaultPrinterIsToldWithoutADialog) {
  PrintDialog dialog{.flags = PD_RETURNDEFAULT};
  ASSERT_TRUE(PrintDlgW(dialog));
  const auto names = static_cast<const char16_t*>(GlobalLock(dialog.device_names));
  const DeviceNames& places = *reinterpret_cast<const DeviceNames*>(names);
  // The places count characters from the start of the block, not bytes, so they can be added to
  // `names` directly.
  EXPECT_EQ(std::u16string(names + places.device), u"Office");
  EXPECT_EQ(std::u16string(names + places.driver), u"PDF");
  GlobalUnlock(dialog.device_names);
  EXPECT_EQ(GlobalSize(dialog.device_mode), 220u);
  // Both blocks belong to the caller, who has to free them.
  GlobalFree(dialog.device_names);
  GlobalFree(dialog.device_mode);

  SetPrinters({{.name = u"Office"}});
  // Having no default printer is not an error: the call succeeds and leaves the names null. Only a
  // failure to find out makes it answer false.
  EXPECT_TRUE(PrintDlgW(dialog));
  EXPECT_EQ(dialog.device_names, nullptr);
  PlanFailure({.operation = Operation::kDefaultPrinter});
  EXPECT_FALSE(PrintDlgW(dialog));
}

TEST_F(DesktopPrinting, PrintersComeFromTheUsersSettings) {
  // Drops the printers that SetUp() put in place, so that the settings of the user are read
  // instead.
  ResetAll();
  setenv("XDG_CONFIG_HOME", folder_.c_str(), 1);
  setenv("XDG_DATA_HOME", (folder_ / "data").c_str(), 1);
  auto list = [] {
    uint32_t needed, count;
    EnumPrintersW(2, nullptr, 2, nullptr, 0, needed, count);
    std::vector<uint64_t> buffer(needed / 8 + 1);
    EnumPrintersW(2, nullptr, 2, buffer.data(), needed, needed, count);
    std::string text;
    for (uint32_t i = 0; i < count; ++i) {
      const PrinterInfo& info = reinterpret_cast<const PrinterInfo*>(buffer.data())[i];
      text += Utf8(info.name) + "|" + Utf8(info.port) + "\n";
    }
    return text;
  };
  // With no settings file there is a single printer, which writes to a folder below the data
  // folder.
  EXPECT_EQ(list(), "PDF|" + (folder_ / "data/zqkrnl/printed\n").string());
  // Written after the first listing, so the list below shows that a change is noticed without a
  // restart. Spaces around the equals sign and a resolution that is no number do no harm, but the
  // printer with the name of 225 characters is left out.
  Write("zqkrnl/desktop.ini",
        "; mine\n[Printing]\nRawPrinter=" + (folder_ / "raw").string() +
            "\n[Printer Arch\u00EFves]\nFolder = "
            "/srv/archive\nPaper=A5\nDotsPerInch=x\n[Printer Second]\nDefault=1\n[Printer " +
            std::string(225, 'x') + "]\nPaper=A3\n");
  EXPECT_EQ(list(), "Arch\u00EFves|/srv/archive\nSecond|" + (folder_ / "data/zqkrnl/printed\n").string());
  PrintDialog dialog{.flags = PD_RETURNDEFAULT};
  ASSERT_TRUE(PrintDlgW(dialog));
  const auto names = static_cast<const char16_t*>(GlobalLock(dialog.device_names));
  // The second place in the record is that of the device name.
  EXPECT_EQ(std::u16string(names + names[1]), u"Second");
  GlobalUnlock(dialog.device_names);
  GlobalFree(dialog.device_names);
  GlobalFree(dialog.device_mode);

  Write("raw", "before ");
  // PRN leads to the file named as RawPrinter. Writing adds to its end, so what was there before
  // stays.
  const Handle raw = CreateFileW(u"PRN", GENERIC_WRITE, FILE_SHARE_READ | FILE_SHARE_WRITE, OPEN_EXISTING);
  uint32_t written;
  EXPECT_TRUE(WriteFile(raw, "after", 5, &written));
  CloseHandle(raw);
  EXPECT_EQ(Read("raw"), "before after");
  // The environment belongs to the whole process and would reach the tests that follow.
  unsetenv("XDG_CONFIG_HOME");
  unsetenv("XDG_DATA_HOME");
}

}  // namespace
}  // namespace platform
