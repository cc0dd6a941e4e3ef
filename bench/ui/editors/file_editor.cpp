// An editor window of 120 x 40 cells over a text file: typing beside drawing the line, and opening a large
// file beside a small one.
#include <benchmark/benchmark.h>

#include <fstream>

#include "bench/scratch_drive.h"
#include "siblings/forms.h"
#include "tests/support/data_instance.h"
#include "tests/support/desktop_driver.h"
#include "tests/support/window.h"
#include "zqkrnl/vsw.h"

namespace {

using namespace platform;

constexpr uint32_t kColumns = 120, kLines = 40;
constexpr char kLine[] =
    "The quick brown fox jumps over the lazy dog, and the lazy dog lets it: line after line, page after "
    "page.";

struct Desk {
  explicit Desk(int64_t lines) {
    std::ofstream file(drive / "text.txt", std::ios::binary);
    for (int64_t i = 0; i < lines; ++i) file << kLine << "\r\n";
  }
  ~Desk() {
    PostQuitMessage(0);  // answers the question about saving
    DestroyWindow(parent);
    EndWindowTest();
  }
  void Open(decltype(VswCreateVsFileEdtF)* create = VswCreateVsFileEdtF) {
    create(u"E:\\text.txt", parent, u"Text", kColumns, kLines, kColumns, &editor);
    window = VswGetVsEdtWndH(editor);
    UpdateWindow(window);
  }
  void Scroll(uint32_t code, int64_t times = 1) {
    while (times-- > 0) SendMessageW(window, WM_VSCROLL, code, 0);
  }

  DataInstance instance;
  ScratchDrive drive{u'E'};
  Handle parent = CreateTestWindow({.place = {0, 0, 1024, 768}}), window = nullptr;
  _VsEdtS* editor = nullptr;
};

void EditorYardstickTextOut(benchmark::State& state) {
  Desk desk(kLines);
  desk.Open();
  std::u16string line(kLine, std::end(kLine) - 1);
  line.resize(kColumns, u' ');
  const Handle context = GetDC(desk.window);
  SelectObject(context, VsGetFontH(VswGetVsEdtVsH(desk.editor)));
  for (auto _ : state) TextOutW(context, 0, 0, line.data(), kColumns);
  ReleaseDC(desk.window, context);
}
BENCHMARK(EditorYardstickTextOut);

void EditorTypeCharacter(benchmark::State& state) {
  Desk desk(state.range(0));
  desk.Open();
  desk.Scroll(SB_PAGEDOWN, state.range(0) / 2 / kLines);
  bool types = false;
  for (auto _ : state) {
    types = !types;
    VswProcessVsEdtKeyF(desk.editor, types ? 'x' : siblings::kKeyBackspace);
    UpdateWindow(desk.window);
  }
}
BENCHMARK(EditorTypeCharacter)->Arg(100000);

void EditorOpenViewer(benchmark::State& state) {
  Desk desk(state.range(0));
  for (auto _ : state) {
    desk.Open(VswCreateVsFileViewerF);
    VswDelVsEdtF(desk.editor);
  }
}
BENCHMARK(EditorOpenViewer)->Arg(100)->Arg(1000000)->Iterations(50);

}  // namespace
