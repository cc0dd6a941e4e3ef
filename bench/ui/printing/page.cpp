// Printing to a PDF file: pages beside drawing the same lines with TextOutW, and the records found beside
// doing it by hand.
#include <benchmark/benchmark.h>
#include <sqlite3.h>

#include "bench/scratch_drive.h"
#include "platform/desktop/printing.h"
#include "tests/program/records/standard_forms.h"
#include "tests/support/data_instance.h"
#include "tests/support/database_witness.h"
#include "tests/support/desktop_driver.h"
#include "tests/support/new_field.h"
#include "tests/support/window.h"
#include "zqkrnl/fldval.h"
#include "zqkrnl/prg.h"
#include "zqkrnl/prt.h"
#include "zqkrnl/prtprinter.h"
#include "zqkrnl/prtreport.h"

namespace {

using namespace platform;

constexpr int kPages = 1000;
constexpr char16_t kFace[] = u"Courier New";
constexpr std::u16string_view kLine =
    u"The quick brown fox jumps over the lazy dog, line after line, page after page.";

struct Office {
  Office() {
    SetPrinters({{.name = u"Office", .folder = drive / "", .is_default = true}});
    PrgSetGlobWndV(window);
  }
  ~Office() {
    PrgSetGlobWndV(nullptr);
    EndWindowTest();
  }
  DataInstance instance;
  ScratchDrive drive{u'E'};
  Handle window = CreateTestWindow();
};

void PrintPagesYardstickTextOut(benchmark::State& state) {
  Office office;
  for (auto _ : state) {
    const Handle context = CreateDCW(nullptr, u"Office", nullptr, nullptr);
    PrtCreatePrintFontH(context, kFace, 10);
    uint32_t lines = 0;
    PrtGetVPPSizeV(context, nullptr, &lines);
    const int32_t pitch = GetDeviceCaps(context, VERTRES) / static_cast<int32_t>(lines);
    StartDocW(context, {u"Pages", nullptr, nullptr});
    for (int page = 0; page < kPages; ++page) {
      StartPage(context);
      PrtReselectPrintFontV(context);
      for (int32_t line = 0; line < static_cast<int32_t>(lines); ++line)
        TextOutW(context, 0, line * pitch, kLine.data(), kLine.size());
      EndPage(context);
    }
    EndDoc(context);
    PrtReleasePrintFontV(context);
    DeleteDC(context);
  }
}
BENCHMARK(PrintPagesYardstickTextOut)->Unit(benchmark::kMillisecond);

void PrintPages(benchmark::State& state) {
  Office office;
  for (auto _ : state) {
    if (PrtDirectOpenF(u"Pages", kFace, 10) != kSuccess) return state.SkipWithError("no printer");
    while (PrtGetPageNoI() <= kPages) {
      PrtPrintStrV(kLine.data());
      PrtSkipLineV();
    }
    PrtCloseVPPF(kPrtFinish);
  }
}
BENCHMARK(PrintPages)->Unit(benchmark::kMillisecond);

// ---- The records found

constexpr int kRecords = 1000;

// A program that has found a thousand orders and prints them, one to a line, as a user does from the window.
struct FoundOrders : Office {
  FoundOrders() {
    siblings::DbRunScript(
        u"E:\\orders.db",
        std::string(kOrderTables) + "WITH RECURSIVE N(I) AS (SELECT 1 UNION ALL SELECT I+1 FROM N WHERE I<" +
            std::to_string(kRecords) + ") INSERT INTO ORDERS SELECT 'A',I,'Order '||I,I/4.0 FROM N");
    const _CatEntryS entry = siblings::DbMakeEntry(u"SHOP", u"E:\\orders.db");
    DbSetDataConnV(DbConnMakeH(&entry, nullptr));
    DbConnLogOnF(DbDataConnH());
    AddOrderGroups();
    constexpr uint32_t kKey = kAttrKey | kAttrRequired;
    AddField({.group = u"P", .name = u"SHOP", .size = 2, .attributes = kKey, .table = u"ORDERS"});
    AddField({.group = u"P",
              .name = u"NO",
              .type = kFldNumber,
              .size = 6,
              .attributes = kKey,
              .table = u"ORDERS"});
    AddField({.group = u"P", .name = u"NAME", .table = u"ORDERS"});
    CurrentProgram()->has_print_group = true;
    forms = StartStandardForms();
    FindAllOrders();
  }
  ~FoundOrders() {
    DestroyWindow(forms);
    CardCloseStdCursorsV();
    DbConnCloseF(DbDataConnH());
  }
  WindowHandle forms;
};

void PrintRecordsFound(benchmark::State& state) {
  const FoundOrders orders;
  for (auto _ : state) {
    driver::QueueSteps({driver::step::Press(IDOK)});
    PrtStartStdReportWithImpV(u"Orders");
  }
  const auto is_document = [](const auto& file) { return file.path().extension() == ".pdf"; };
  if (std::ranges::none_of(std::filesystem::directory_iterator(orders.drive / ""), is_document))
    state.SkipWithError("not printed");
}
BENCHMARK(PrintRecordsFound)->Unit(benchmark::kMillisecond);

// Prints the same orders by hand: each row is read by its key and written as a text.
void PrintRecordsFound_Yardstick_Sqlite(benchmark::State& state) {
  const FoundOrders orders;
  sqlite3* database;
  sqlite3_stmt* row;
  sqlite3_open((orders.drive / "orders.db").c_str(), &database);
  sqlite3_prepare_v2(database, "SELECT SHOP||'  '||NO||'  '||NAME FROM ORDERS WHERE SHOP='A' AND NO=?", -1,
                     &row, nullptr);
  for (auto _ : state) {
    if (PrtDirectOpenF(u"Text", kFace, 10) != kSuccess) return state.SkipWithError("no printer");
    for (int record = 1; record <= kRecords; ++record) {
      sqlite3_bind_int(row, 1, record);
      if (sqlite3_step(row) != SQLITE_ROW) state.SkipWithError("not read");
      PrtPrintStrV(static_cast<const char16_t*>(sqlite3_column_text16(row, 0)));
      PrtSkipLineV();
      sqlite3_reset(row);
    }
    PrtCloseVPPF(kPrtFinish);
  }
  sqlite3_finalize(row);
  sqlite3_close(database);
}
BENCHMARK(PrintRecordsFound_Yardstick_Sqlite)->Unit(benchmark::kMillisecond);

}  // namespace
