// Drawing beside what it stands on: plain cairo for pages, a copy of the picture for pixels, a vector of
// texts for measuring them.
#include <benchmark/benchmark.h>
#include <cairo-pdf.h>

#include <cstring>
#include <filesystem>

#include "platform/desktop/printing.h"
#include "platform/host_library.h"
#include "platform/test_hooks.h"

namespace platform {
namespace {

// Times printing, pixel work and text, each next to a plainer way of doing similar work. Both page
// benchmarks put the same line kLines times on each of kPages pages, one through cairo itself, the
// other through a printer context that prints into a temporary folder. The platform's pixel and
// text benchmarks take their contexts from a Screenful, which frees them at the end. Rates count
// pages for printing and characters for text.
constexpr int kLines = 60;
constexpr char16_t kLine[] = u"0001234  Customer name and place          12.345,67  EUR   2024-02-29  open";
// The array's size includes the closing zero, which is not to be drawn or measured.
constexpr int32_t kLength = std::size(kLine) - 1;

struct PlainCairo : HostLibrary {
  PlainCairo() : HostLibrary("libcairo.so.2") {}
  ZQ_HOST_FUNCTION(cairo_pdf_surface_create_for_stream);
  ZQ_HOST_FUNCTION(cairo_create);
  ZQ_HOST_FUNCTION(cairo_select_font_face);
  ZQ_HOST_FUNCTION(cairo_set_font_size);
  ZQ_HOST_FUNCTION(cairo_move_to);
  ZQ_HOST_FUNCTION(cairo_show_text);
  ZQ_HOST_FUNCTION(cairo_show_page);
  ZQ_HOST_FUNCTION(cairo_destroy);
  ZQ_HOST_FUNCTION(cairo_surface_destroy);
};

// Documents of 20 pages, so that opening and naming the file counts as it does in a report.
constexpr int kPages = 20;

void PrintPagesWithPlainCairo(benchmark::State& state) {
  const PlainCairo cairo;
  // The line is pure ASCII, so cutting each UTF-16 unit down to a char loses nothing.
  const std::string line(kLine, kLine + kLength);
  for (auto _ : state) {
    // The system deletes such a file when it is closed, so passes leave nothing behind.
    FILE* file = tmpfile();
    // cairo hands over the PDF piece by piece. The lambda captures nothing, because cairo takes a
    // plain function pointer; the file reaches it as the first argument.
    cairo_surface_t* surface = cairo.cairo_pdf_surface_create_for_stream(
        [](void* out, const unsigned char* bytes, unsigned int size) {
          return fwrite(bytes, 1, size, static_cast<FILE*>(out)) == size ? CAIRO_STATUS_SUCCESS
                                                                         : CAIRO_STATUS_WRITE_ERROR;
        },
        file, 595, 842);
    cairo_t* context = cairo.cairo_create(surface);
    cairo.cairo_select_font_face(context, "monospace", CAIRO_FONT_SLANT_NORMAL, CAIRO_FONT_WEIGHT_NORMAL);
    cairo.cairo_set_font_size(context, 10);
    for (int page = 0; page < kPages; ++page) {
      for (int i = 0; i < kLines; ++i) {
        // Baselines run from 30 to 30 + 12 * 59 = 738 points, within the page height of 842.
        cairo.cairo_move_to(context, 15, 30 + 12 * i);
        cairo.cairo_show_text(context, line.c_str());
      }
      cairo.cairo_show_page(context);
    }
    cairo.cairo_destroy(context);
    // Destroying the surface finishes the document and may still write through the callback, so
    // the file has to be closed after it.
    cairo.cairo_surface_destroy(surface);
    fclose(file);
  }
  state.SetItemsProcessed(state.iterations() * kPages);
}
BENCHMARK(PrintPagesWithPlainCairo)->Unit(benchmark::kMillisecond);

void PrintPages(benchmark::State& state) {
  // mkdtemp writes the chosen name over the X's, so this must be a writable array. It holds the
  // real path when the folder is removed below.
  char folder[] = "/tmp/printed-XXXXXX";
  SetPrinters({{.name = u"PDF", .folder = mkdtemp(folder)}});
  const Handle context = CreateDCW(u"PDF", u"PDF", nullptr, nullptr);
  for (auto _ : state) {
    StartDocW(context, {u"Report", nullptr, nullptr});
    for (int page = 0; page < kPages; ++page) {
      StartPage(context);
      SetBkMode(context, TRANSPARENT);
      for (int i = 0; i < kLines; ++i) TextOutW(context, 0, 50 * i, kLine, kLength);
      EndPage(context);
    }
    EndDoc(context);
  }
  DeleteDC(context);
  state.SetItemsProcessed(state.iterations() * kPages);
  std::filesystem::remove_all(folder);
  ResetAll();
}
BENCHMARK(PrintPages)->Unit(benchmark::kMillisecond);

// ---- Pixels

struct Screenful {
  Screenful()
      : screen(GetDC(nullptr)),
        context(CreateCompatibleDC(screen)),
        bitmap(CreateCompatibleBitmap(screen, 1280, 1024)) {
    // In Win32 a new memory context holds a bitmap of a single pixel, so without this step drawing
    // would have next to nothing to fill.
    SelectObject(context, bitmap);
  }
  ~Screenful() {
    // The context goes first, because a bitmap still selected into one cannot be deleted.
    DeleteDC(context);
    DeleteObject(bitmap);
    ReleaseDC(nullptr, screen);
  }
  // Members are initialised in this order, and the context and the bitmap are both made from the
  // screen, so it must stay in front.
  const Handle screen, context, bitmap;
};

void CopyPicture(benchmark::State& state) {
  // Both vectors are written here, so their memory is already in place when the loop copies its 5
  // MiB.
  std::vector<uint32_t> from(1280 * 1024, 1), to(from.size());
  for (auto _ : state) {
    std::memcpy(to.data(), from.data(), from.size() * 4);
    benchmark::DoNotOptimize(to.data());
  }
}
BENCHMARK(CopyPicture)->Unit(benchmark::kMicrosecond);

void FillPicture(benchmark::State& state) {
  Screenful all;
  for (auto _ : state) FillRect(all.context, {0, 0, 1280, 1024}, GetStockObject(GRAY_BRUSH));
}
BENCHMARK(FillPicture)->Unit(benchmark::kMicrosecond);

void BlitPicture(benchmark::State& state) {
  Screenful from, to;
  for (auto _ : state) BitBlt(to.context, 0, 0, 1280, 1024, from.context, 0, 0, SRCCOPY);
}
BENCHMARK(BlitPicture)->Unit(benchmark::kMicrosecond);

// ---- Text: each item is a character

void AppendText(benchmark::State& state) {
  for (auto _ : state) {
    std::vector<std::u16string> texts;
    // The line is too long for a string's internal buffer, so each append includes an allocation.
    for (int i = 0; i < 65535; ++i) texts.emplace_back(kLine, kLength);
    benchmark::DoNotOptimize(texts.data());
  }
  state.SetItemsProcessed(state.iterations() * 65535 * kLength);
}
BENCHMARK(AppendText)->Unit(benchmark::kMillisecond);

void MeasureText(benchmark::State& state) {
  Screenful all;
  Point size;
  for (auto _ : state)
    for (int i = 0; i < 65535; ++i) GetTextExtentPoint32W(all.screen, kLine, kLength, size);
  state.SetItemsProcessed(state.iterations() * 65535 * kLength);
}
BENCHMARK(MeasureText)->Unit(benchmark::kMillisecond);

void DrawLineOfText(benchmark::State& state) {
  Screenful all;
  // The background stays unpainted, which leaves the letters as the work to measure.
  SetBkMode(all.context, TRANSPARENT);
  for (auto _ : state) TextOutW(all.context, 10, 10, kLine, kLength);
  state.SetItemsProcessed(state.iterations() * kLength);
}
BENCHMARK(DrawLineOfText)->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace platform
