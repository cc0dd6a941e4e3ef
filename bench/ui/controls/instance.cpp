// Typing into a control, and showing a record of 100 controls, beside plain windows that do the same.
#include <benchmark/benchmark.h>

#include "platform/code_page.h"
#include "siblings/forms.h"
#include "tests/support/data_instance.h"
#include "tests/support/desktop_driver.h"
#include "tests/support/new_control.h"
#include "tests/support/window.h"
#include "zqkrnl/fldval.h"
#include "zqkrnl/ginst.h"

namespace {

using namespace platform;
using namespace siblings;

std::u16string Numbered(const char* prefix, int64_t number) {
  return Utf16(prefix) + Utf16(std::to_string(number));
}

class Desk {
 public:
  Desk() {
    driver::SetDialogBaseUnits(8, 16);
    MisFindCurMasterP()->main_window = window;
  }
  ~Desk() { DestroyWindow(window); }

  // Opens a form with edits in rows of ten, each on a field of its own.
  void Open(int count) {
    for (int i = 0; i < count; ++i) {
      fields.push_back(AddField({.name = Numbered("F", i).c_str(), .size = 14}));
      AddControl({.field = fields.back(), .x = i % 10 * 50, .y = i / 10 * 14, .width = 48});
    }
    Form* form = nullptr;
    FormCreateF({.parent = window,
                 .width = 1020,
                 .height = 600,
                 .instance = GinstCreateGInstH(u"G", kVerticalInstance, false, 0, 0)},
                &form);
    FormSetFocusF(form);
    driver::Pump();
  }

  // Makes the same edits without the kernel and returns their parent.
  Handle OpenPlain(int count) const {
    const Handle parent =
        CreateTestWindow({WS_CHILD | WS_VISIBLE | WS_CLIPCHILDREN, {0, 0, 1020, 600}, window});
    for (int i = 0; i < count; ++i) {
      CreateWindowExW(WS_EX_CLIENTEDGE, u"EDIT", u"", kShownControl | WS_CLIPSIBLINGS, i % 10 * 100,
                      i / 10 * 28, 96, 24, parent, i + 1, nullptr, nullptr);
    }
    SetFocus(GetDlgItem(parent, 1));
    driver::Pump();
    return parent;
  }

  const DataInstance instance{"LANGUE=2"};  // has a settings file, which is read at each key
  const Handle window = CreateTestWindow({.place = {0, 0, 1020, 600}});
  std::vector<_FldS*> fields;
};

void TypeInControl(benchmark::State& state, bool is_plain) {
  Desk desk;
  is_plain ? static_cast<void>(desk.OpenPlain(10)) : desk.Open(10);
  constexpr std::u16string_view kKeys = u"20241231130509";
  while (state.KeepRunningBatch(kKeys.size())) {
    SetWindowTextW(GetFocus(), u"");
    for (const char16_t key : kKeys) {
      SendMessageW(GetFocus(), WM_CHAR, key, 0);
      driver::Pump();
    }
  }
}
BENCHMARK_CAPTURE(TypeInControl, Bound, false);
BENCHMARK_CAPTURE(TypeInControl, Yardstick_PlainEdit, true);

void ShowRecordOf100(benchmark::State& state) {
  Desk desk;
  desk.Open(100);
  int round = 0;
  for (auto _ : state) {
    const std::u16string text = Numbered("Value ", ++round);
    for (_FldS* field : desk.fields) FldChgRawValF(nullptr, field, text.c_str(), false, kReasonFromDb);
    driver::Pump();
  }
  if (GetWindowTextLengthW(GetFocus()) == 0) state.SkipWithError("not shown");
}
BENCHMARK(ShowRecordOf100);

void ShowRecordOf100_Yardstick_PlainEdits(benchmark::State& state) {
  const Desk desk;
  const Handle parent = desk.OpenPlain(100);
  int round = 0;
  for (auto _ : state) {
    const std::u16string text = Numbered("Value ", ++round);
    for (Handle edit = GetWindow(parent, GW_CHILD); edit; edit = GetWindow(edit, GW_HWNDNEXT))
      SetWindowTextW(edit, text.c_str());
    driver::Pump();
  }
}
BENCHMARK(ShowRecordOf100_Yardstick_PlainEdits);

}  // namespace
