// Keys, paging and scrolling in forms, with the repainting, each beside its yardstick.
#include "siblings/forms.h"

#include <benchmark/benchmark.h>

#include "platform/code_page.h"
#include "platform/desktop/windows/scroll_bar.h"
#include "tests/support/data_instance.h"
#include "tests/support/desktop_driver.h"
#include "tests/support/new_field.h"
#include "tests/support/window.h"
#include "zqkrnl/fldval.h"
#include "zqkrnl/ginstline.h"
#include "zqkrnl/vs.h"

namespace {

using namespace platform;
using namespace siblings;

constexpr int32_t kWidth = 900, kHeight = 600;
constexpr std::u16string_view kKeys = u"abcdefghij";

// A group with the given number of fields, and a window for its form.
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
    Stage::Key(FormGetCurLineU(stage.form) == FormGetLineCountU(stage.form) ? kKeyHome : kKeyPageDown);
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

// Types into the first field of a form. Kind 0 stands for a plain edit without a form.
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

}  // namespace
