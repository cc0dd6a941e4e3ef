// Printing to a PDF file. Yardsticks: drawing the same lines with TextOutW, and a tenth of the rows.
#include <benchmark/benchmark.h>

#include "bench/scratch_drive.h"
#include "platform/desktop/printing.h"
#include "tests/support/data_instance.h"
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

// The argument: rows of six fields, with all their events. They are not read from a database.
void PrintReportRows(benchmark::State& state) {
  Office office;
  for (const char16_t* name : {u"A", u"B", u"C", u"D", u"E", u"F"})
    FldChgValF(nullptr, AddField({.name = name}), u"a value", false);
  for (auto _ : state) {
    if (PrtDirectOpenF(u"Rows", kFace, 10) != kSuccess) return state.SkipWithError("no printer");
    for (int64_t row = 0; row < state.range(0); ++row) PrtPrintRowV(u"G", kPrtColumnLayout);
    PrtCloseVPPF(kPrtFinish);
  }
}
BENCHMARK(PrintReportRows)->Arg(1000)->Arg(10000)->Unit(benchmark::kMillisecond);

}  // namespace
