// Forms with controls, beside plain windows that do the same: opening, typing, showing a record, filling a
// list.
#include <benchmark/benchmark.h>

#include "platform/code_page.h"
#include "platform/desktop/driver.h"
#include "siblings/forms.h"
#include "tests/support/data_instance.h"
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

  // Edits in rows of ten, each on a field of its own.
  void Define(int count, uint32_t type = kCtlEdit) {
    const bool is_masked = type == kCtlFormattedEdit;
    for (int i = 0; i < count; ++i) {
      fields.push_back(AddField({.name = Numbered("F", i).c_str(),
                                 .type = is_masked ? kFldFormattedString : kFldAlphanumeric,
                                 .size = 14,
                                 .input_mask = is_masked ? u"####_-####_-####_-##" : nullptr}));
      AddControl({.type = type, .field = fields.back(), .x = i % 10 * 50, .y = i / 10 * 14, .width = 48});
    }
  }
  Form* Open(_GrpInstS* record = nullptr) const {
    Form* form = nullptr;
    FormCreateF({.parent = window, .width = 1020, .height = 600, .instance = record ? record : NewRecord()},
                &form);
    SetWindowPos(FormWindowH(form), nullptr, 0, 0, 0, 0, SWP_NOMOVE | SWP_NOSIZE);  // above the others
    FormSetFocusF(form);
    driver::Pump();
    return form;
  }
  static _GrpInstS* NewRecord() { return GinstCreateGInstH(u"G", kVerticalInstance, false, 0, 0); }

  // The same without the kernel. Answers their parent.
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

  const DataInstance instance{"LANGUE=2"};  // with a settings file, which each key asks
  const Handle window = CreateTestWindow({.place = {0, 0, 1020, 600}});
  std::vector<_FldS*> fields;
};

// At most twice the yardstick.
void OpenAndClose200(benchmark::State& state) {
  Desk desk;
  desk.Define(200);
  _GrpInstS* record = Desk::NewRecord();
  for (auto _ : state) FormFreeF(desk.Open(record));
}
BENCHMARK(OpenAndClose200);

void OpenAndClose200_Yardstick_PlainWindows(benchmark::State& state) {
  const Desk desk;
  for (auto _ : state) DestroyWindow(desk.OpenPlain(200));
}
BENCHMARK(OpenAndClose200_Yardstick_PlainWindows);

// At most 3 times the plain edit; with many forms 1.2 times the one.
void TypeInControl(benchmark::State& state, uint32_t type, int forms, int controls) {
  Desk desk;
  desk.Define(controls, type);
  if (forms == 0) desk.OpenPlain(10);
  for (int i = 0; i < forms; ++i) desk.Open();
  constexpr std::u16string_view kKeys = u"20241231130509";
  while (state.KeepRunningBatch(kKeys.size())) {
    SetWindowTextW(GetFocus(), u"");
    for (const char16_t key : kKeys) {
      SendMessageW(GetFocus(), WM_CHAR, key, 0);
      driver::Pump();
    }
  }
}
BENCHMARK_CAPTURE(TypeInControl, BoundEdit, kCtlEdit, 1, 10);
BENCHMARK_CAPTURE(TypeInControl, BoundMaskedEdit, kCtlFormattedEdit, 1, 10);
BENCHMARK_CAPTURE(TypeInControl, BoundEditWith10FormsOf200, kCtlEdit, 10, 200);
BENCHMARK_CAPTURE(TypeInControl, Yardstick_PlainEdit, kCtlEdit, 0, 0);

// At most twice the yardstick.
void ShowRecordOf100(benchmark::State& state) {
  Desk desk;
  desk.Define(100);
  desk.Open();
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

// At most 5 times the yardstick.
void FillComboBox(benchmark::State& state, bool as_choices) {
  const Desk desk;
  const Handle box = CreateWindowExW(0, u"ZQCOMBOBOX", u"", kShownControl | CBS_DROPDOWNLIST, 0, 0, 200, 200,
                                     desk.window, 1, nullptr, nullptr);
  std::u16string list;
  std::vector<std::u16string> rows;
  for (int i = 0; i < 65535; ++i) {
    list += Numbered("C", i) + Numbered(":Choice ", i) + u",";
    rows.push_back(Numbered("C", i) + Numbered("\tChoice ", i));
  }
  for (auto _ : state) {
    if (as_choices) {
      CtlSetChoiceListU(box, kCtlComboBox, kFldAlphanumericChoice, false, list.c_str(), nullptr, 0);
      continue;
    }
    SendMessageW(box, CB_RESETCONTENT, 0, 0);
    for (const std::u16string& row : rows)
      SendMessageW(box, CB_ADDSTRING, 0, reinterpret_cast<int64_t>(row.c_str()));
  }
}
BENCHMARK_CAPTURE(FillComboBox, ChoiceListOf65535, true);
BENCHMARK_CAPTURE(FillComboBox, Yardstick_PlainTexts, false);

}  // namespace
