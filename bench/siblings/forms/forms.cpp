// Keys, scrolling, filling and validating in forms, with the repainting, each beside its yardstick.
#include "siblings/forms.h"

#include <benchmark/benchmark.h>

#include "platform/code_page.h"
#include "platform/desktop/driver.h"
#include "platform/desktop/windows/scroll_bar.h"
#include "tests/support/data_instance.h"
#include "tests/support/new_field.h"
#include "tests/support/window.h"
#include "zqkrnl/ctl.h"
#include "zqkrnl/fldval.h"
#include "zqkrnl/ginstline.h"
#include "zqkrnl/vs.h"

namespace {

using namespace platform;
using namespace siblings;

constexpr int32_t kWidth = 900, kHeight = 600;
constexpr std::u16string_view kKeys = u"abcdefghij";

// A group of so many fields, and a window for its form.
struct Stage {
  explicit Stage(int64_t fields) {
    for (int64_t index = 0; index < fields; ++index) {
      const std::u16string name = u'F' + Utf16(std::to_string(index));
      FldSetValColorF(AddField({.name = name.c_str(), .prompt = name.c_str()}), kVsWhite);
    }
  }
  ~Stage() { DestroyWindow(window); }

  static void Fill(_GrpInstS* list, int64_t lines, uint32_t state = kLineUnchanged) {
    for (_FldS* field = FldGrpFindNFldH(u"G", 1); field; field = FldGrpGetNextFldH(field))
      FldChgValF(nullptr, field, u"0123456789", true);
    while (lines-- > 0) GinstAppendLineF(list, state);
    GinstSelLineF(list, 1);
  }
  void Show(uint32_t kind, int64_t lines = 0, uint32_t state = kLineUnchanged) {
    const bool is_list = kind != kStandardRecordForm;
    instance = GinstCreateGInstH(u"G", is_list ? kHorizontalInstance : kVerticalInstance, false,
                                 kDefaultCacheSize, 0);
    if (lines) Fill(instance, lines, state);
    FormCreateF({.parent = window,
                 .width = kWidth,
                 .height = kHeight,
                 .kind = kind,
                 .style = kind == kListGrid ? kFormSelectionBufferStyle : 0,
                 .instance = instance},
                &form);
    FormSetFocusF(form);
    driver::Pump();
  }
  static void Key(uint32_t code) {
    SendMessageW(GetFocus(), kFormKeyMessage, code, 0);
    driver::Pump();
  }

  DataInstance data;
  Handle window = CreateTestWindow({.place = {0, 0, kWidth, kHeight}});
  _GrpInstS* instance = nullptr;
  Form* form = nullptr;
};

void GridDownWheelAndThumb(benchmark::State& state) {
  Stage stage(10);
  stage.Show(kListGrid, state.range(0));
  const Handle grid = FormWindowH(stage.form, kFormGridWindow);
  const auto middle = static_cast<int32_t>(state.range(0) / 2);
  for (auto _ : state) {
    FormSelLineF(stage.form, 1, kFormWithoutEvents);
    Stage::Key(kKeyDown);
    SendMessageW(grid, WM_MOUSEWHEEL, MakeLong(0, -120), 0);
    driver::Pump();
    NoteTrackPosition(grid, SB_VERT, SB_THUMBTRACK, middle);
    SendMessageW(grid, WM_VSCROLL, MakeLong(SB_THUMBTRACK, middle), 0);
    driver::Pump();
  }
}
BENCHMARK(GridDownWheelAndThumb)->Arg(1000000)->Iterations(200);
BENCHMARK(GridDownWheelAndThumb)->Name("Yardstick_GridDownWheelAndThumb")->Arg(100);

void GridPageDown(benchmark::State& state) {
  Stage stage(10);
  stage.Show(kListGrid, 10000);
  for (auto _ : state)
    Stage::Key(FormIsLastRowB(stage.form, FormGetCurLineU(stage.form)) ? kKeyHome : kKeyPageDown);
}
BENCHMARK(GridPageDown);

void Yardstick_FortyLinesOfText(benchmark::State& state) {
  Stage stage(0);
  std::u16string line;
  for (int column = 0; column < 10; ++column) line += u"0123456789 ";
  const Handle context = GetDC(stage.window);
  SelectObject(context, VsGetFontH(VsCreateScrnH(1, 1, kVsWraps)));
  SetBkMode(context, TRANSPARENT);
  for (auto _ : state) {
    FillRect(context, {0, 0, kWidth, kHeight}, GetStockObject(WHITE_BRUSH));
    for (int row = 0; row < 40; ++row)
      TextOutW(context, 0, row * kHeight / 40, line.data(), Bounded(line.size()));
  }
  ReleaseDC(stage.window, context);
}
BENCHMARK(Yardstick_FortyLinesOfText);

// Kind 0: a plain edit.
void TypeIntoField(benchmark::State& state, uint32_t kind) {
  Stage stage(10);
  if (kind) stage.Show(kind, kind == kStandardListForm ? 100 : 0);
  if (!kind)
    SetFocus(CreateWindowExW(0, u"EDIT", u"", WS_CHILD | WS_VISIBLE, 0, 0, 200, 24, stage.window, 1, nullptr,
                             nullptr));
  while (state.KeepRunningBatch(kKeys.size())) {
    if (kind) FormResetEditF(stage.form);
    if (!kind) SendMessageW(GetFocus(), EM_SETSEL, 0, -1);
    for (const char16_t key : kKeys) {
      SendMessageW(GetFocus(), WM_CHAR, key, 0);
      driver::Pump();
    }
  }
}
BENCHMARK_CAPTURE(TypeIntoField, RecordForm, kStandardRecordForm);
BENCHMARK_CAPTURE(TypeIntoField, List, kStandardListForm);
BENCHMARK_CAPTURE(TypeIntoField, Yardstick_PlainEdit, 0);

// Among the first twenty, so that neither form scrolls.
void TabInRecordForm(benchmark::State& state) {
  Stage stage(state.range(0));
  stage.Show(kStandardRecordForm);
  uint32_t step = 0;
  for (auto _ : state) Stage::Key(step++ / 19 % 2 ? kWithShift | kKeyTab : kKeyTab);
}
BENCHMARK(TabInRecordForm)->Arg(500);
BENCHMARK(TabInRecordForm)->Name("Yardstick_TabInRecordForm")->Arg(20);

constexpr int32_t kControls = 200;

void ScrollControls(benchmark::State& state) {
  Stage stage(0);
  for (int32_t index = 0; index < kControls; ++index) {
    const std::u16string name = u'C' + Utf16(std::to_string(index));
    CtlAttachCtlToFldH(ModuleNamed(), u"G", AddField({.name = name.c_str()}), (u"E" + name).c_str(), kCtlEdit,
                       100 + index, kCtlNextUniqueIndex, index, true, u"EDIT", u"",
                       WS_CHILD | WS_VISIBLE | WS_TABSTOP, nullptr, nullptr, nullptr, 0, nullptr, nullptr,
                       index % 4 * 100, index / 4 * 14, 80, 12);
  }
  stage.Show(kStandardRecordForm);
  uint32_t step = 0;
  for (auto _ : state) {
    SendMessageW(FormWindowH(stage.form), WM_VSCROLL, step++ % 2 ? SB_LINEUP : SB_LINEDOWN, 0);
    driver::Pump();
  }
}
BENCHMARK(ScrollControls);

void Yardstick_MovePlainWindows(benchmark::State& state) {
  Stage stage(0);
  std::vector<Handle> edits(kControls);
  for (Handle& edit : edits)
    edit = CreateWindowExW(0, u"EDIT", u"", WS_CHILD | WS_VISIBLE, 0, 0, 160, 24, stage.window, 1, nullptr,
                           nullptr);
  int32_t shift = 0;
  for (auto _ : state) {
    shift = 14 - shift;
    Handle moves = BeginDeferWindowPos(kControls);
    for (int32_t index = 0; index < kControls; ++index)
      moves = DeferWindowPos(moves, edits[index], nullptr, index % 4 * 200, index / 4 * 28 - shift, 0, 0,
                             SWP_NOSIZE | SWP_NOZORDER | SWP_NOACTIVATE);
    EndDeferWindowPos(moves);
    driver::Pump();
  }
}
BENCHMARK(Yardstick_MovePlainWindows);

void FillList(benchmark::State& state, bool is_shown) {
  Stage stage(10);
  stage.Show(kStandardListForm);
  if (!is_shown) FormFreeF(std::exchange(stage.form, nullptr));
  for (auto _ : state) {
    FormBeginFillF(stage.form);
    GinstDelAllLineF(stage.instance, kDropLinesSilently);
    Stage::Fill(stage.instance, 100000);
    FormEndFillF(stage.form);
    driver::Pump();
  }
}
BENCHMARK_CAPTURE(FillList, Shown, true)->Iterations(5)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(FillList, Yardstick_WithoutForm, false)->Iterations(5)->Unit(benchmark::kMillisecond);

void ValidateChangedLines(benchmark::State& state) {
  Stage stage(10);
  stage.Show(kStandardListForm, state.range(0), kLineChanged);
  for (auto _ : state) FormValidLinesF(stage.form);
}
BENCHMARK(ValidateChangedLines)->Arg(10000)->Unit(benchmark::kMillisecond);
BENCHMARK(ValidateChangedLines)
    ->Name("Yardstick_ValidateChangedLines")
    ->Arg(1000)
    ->Unit(benchmark::kMillisecond);

}  // namespace
