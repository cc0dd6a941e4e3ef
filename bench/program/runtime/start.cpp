// The start of the large program: login, rights, modules, menu bar and standard forms.
//
//   from the repository, no files written   at most 2.5 times plain SQLite
//   from its files                          at least 3 times as fast as that
#include "bench/large_program.h"
#include "tests/support/window.h"
#include "zqkrnl/menu.h"
#include "zqkrnl/prgforms.h"
#include "zqkrnl/prgstart.h"

namespace {

using namespace large_program;

struct Start : Connected {
  explicit Start(const char16_t* folders) : Connected(folders) {
    setenv("ZQ_USER", "USER0", 1);
    PrgSetGlobWndV(window);
    PrgSetClientWndV(CreateTestWindow({WS_CHILD | WS_VISIBLE, {0, 0, 1000, 700}, window}));
  }
  ~Start() {
    platform::DestroyWindow(window);
    PrgSetGlobWndV(nullptr);
    PrgCleanUpTaskV();
  }
  void Run() const {
    Require(PrgExStartPrgF(1, u"SHOP", u"LARGE", u"", u"", kPrgStandardOptions & ~kPrgExitOnFailure, 0, true,
                           0, nullptr) == kSuccess);
    Require(platform::SetMenu(window, MenuGetBarMenuH()) && PrgGetStdVWndHndH());
  }
  const WindowHandle window = CreateTestWindow({.place = {0, 0, 1000, 720}});
};

void StartProgram(benchmark::State& state, Files files) {
  const Repository repository(kFields, kUsers);
  MeasureLoading<Start>(state, files);
}
BENCHMARK_CAPTURE(StartProgram, FromTheRepository, Files::kNone)->Apply(FiveTimes);
BENCHMARK_CAPTURE(StartProgram, FromFiles, Files::kRead)->Apply(FiveTimes);

void StartProgram_Yardstick_Sqlite(benchmark::State& state) {
  const Repository repository(kFields, kUsers);
  MeasureYardstick<Start>(state);
}
BENCHMARK(StartProgram_Yardstick_Sqlite)->Apply(FiveTimes);

}  // namespace
