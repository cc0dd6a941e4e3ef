// A key typed and repainted: in a masked edit and a date edit, beside a plain edit.
#include <benchmark/benchmark.h>

#include "platform/desktop/driver.h"
#include "tests/support/data_instance.h"
#include "tests/support/window.h"
#include "zqkrnl/ctlfmt.h"

namespace {

using namespace platform;

void TypeKeys(benchmark::State& state, const char16_t* window_class, const char16_t* mask) {
  const DataInstance instance;
  const Handle parent = CreateTestWindow({.place = {0, 0, 400, 100}});
  const Handle edit = CreateWindowExW(WS_EX_CLIENTEDGE, window_class, u"", WS_CHILD | WS_VISIBLE, 10, 10, 200,
                                      24, parent, 1, nullptr, nullptr);
  if (mask) SendMessageW(edit, kFmtSetMask, 0, reinterpret_cast<int64_t>(mask));
  SetFocus(edit);
  constexpr std::u16string_view kKeys = u"20241231130509";
  while (state.KeepRunningBatch(kKeys.size())) {
    SetWindowTextW(edit, u"");
    for (const char16_t key : kKeys) {
      SendMessageW(edit, WM_CHAR, key, 0);
      driver::Pump();
    }
  }
  DestroyWindow(parent);
}
BENCHMARK_CAPTURE(TypeKeys, MaskedEdit, kMaskedEditClass, u"####_-####_-####_-##");
BENCHMARK_CAPTURE(TypeKeys, DateEdit, kDateEditClass, nullptr);
BENCHMARK_CAPTURE(TypeKeys, Yardstick_PlainEdit, u"EDIT", nullptr);

}  // namespace
