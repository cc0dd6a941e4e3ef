// Editor windows of 120 x 40 cells over text files. Yardsticks: the same with a smaller file, and drawing the
// same lines with TextOutW.
#include <benchmark/benchmark.h>

#include <fstream>

#include "bench/scratch_drive.h"
#include "platform/desktop/driver.h"
#include "siblings/forms.h"
#include "tests/support/data_instance.h"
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

// The argument: lines; for more than one the window is filled first.
void EditorYardstickTextOut(benchmark::State& state) {
  Desk desk(kLines);
  desk.Open();
  std::u16string line(kLine, std::end(kLine) - 1);
  line.resize(kColumns, u' ');
  _VsScrnS* screen = VswGetVsEdtVsH(desk.editor);
  const Handle context = GetDC(desk.window);
  SelectObject(context, VsGetFontH(screen));
  for (auto _ : state) {
    if (state.range(0) > 1) FillRect(context, {0, 0, 1024, 768}, GetStockObject(WHITE_BRUSH));
    for (int32_t row = 0, y = 0; row < state.range(0); ++row) {
      VsCnvChrPosToPixF(screen, 0, row, nullptr, &y);
      TextOutW(context, 0, y, line.data(), kColumns);
    }
  }
  ReleaseDC(desk.window, context);
}
BENCHMARK(EditorYardstickTextOut)->Arg(1)->Arg(kLines);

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
BENCHMARK(EditorTypeCharacter)->Arg(100)->Arg(100000);

void EditorPageDown(benchmark::State& state) {
  Desk desk(20000);
  desk.Open();
  for (auto _ : state) {
    desk.Scroll(SB_PAGEDOWN);
    UpdateWindow(desk.window);
  }
}
BENCHMARK(EditorPageDown)->Iterations(400);

void EditorOpenViewer(benchmark::State& state) {
  Desk desk(state.range(0));
  for (auto _ : state) {
    desk.Open(VswCreateVsFileViewerF);
    VswDelVsEdtF(desk.editor);
  }
}
BENCHMARK(EditorOpenViewer)->Arg(100)->Arg(1000000)->Iterations(50);

void EditorSave(benchmark::State& state) {
  Desk desk(state.range(0));
  for (auto _ : state) {
    desk.Open();
    driver::QueueSteps(
        {[](const driver::ModalInfo& form) { PostMessageW(form.window, WM_COMMAND, IDOK, 0); }});
    VswDelVsEdtF(desk.editor);
  }
}
BENCHMARK(EditorSave)->Arg(10000)->Arg(100000)->Iterations(2)->Unit(benchmark::kMillisecond);

void EditorCopyAndPaste(benchmark::State& state) {
  Desk desk(2 * state.range(0));
  desk.Open();
  _VsScrnS* screen = VswGetVsEdtVsH(desk.editor);
  for (auto _ : state) {
    uint32_t from = 0, to = 0;
    VsGetOvlPosF(screen, &from);
    desk.Scroll(SB_PAGEDOWN, state.range(0) / kLines);
    VsGetOvlPosF(screen, &to);
    VsSetSelectAreaF(screen, true, from, 1, 1, to, 1, 1);
    SendMessageW(desk.window, WM_COPY, 0, 0);
    SendMessageW(desk.window, WM_PASTE, 0, 0);
    UpdateWindow(desk.window);
  }
}
BENCHMARK(EditorCopyAndPaste)->Arg(1000)->Arg(10000)->Iterations(1)->Unit(benchmark::kMillisecond);

}  // namespace
