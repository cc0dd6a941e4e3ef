// Loading the modules of the large program, and finding an atom.
//
//   from the repository, no files written   at most 2.5 times plain SQLite
//   the same, files written                 at most 3.5 times plain SQLite
//   from the files                          at least 3 times as fast as the first
//   either way, with the menu bar           at most 12 times a tenth of the objects
//   finding one text among 50,000           at most 2 times std::unordered_map
#include <unordered_map>

#include "bench/large_program.h"
#include "platform/desktop/desktop.h"
#include "tests/support/modules.h"
#include "zqkrnl/menu.h"

namespace {

using namespace large_program;

struct Modules : Connected {
  using Connected::Connected;
  static void Run() { Require(!ModLoadPrgModulesFromVltF(u"SHOP", u"", u"LARGE") && ModGetNbOfModU() > 30); }
};

struct ModulesAndBar : Connected {
  using Connected::Connected;
  ~ModulesAndBar() { platform::DestroyMenu(MenuGetBarMenuH()); }
  static void Run() {
    Modules::Run();
    Require(!MenuRealizeF() && !MenuCreateBarMenuF(kBarMenuName));
    Require(platform::GetMenuItemCount(MenuGetBarMenuH()) > 10);
  }
};

void LoadModules(benchmark::State& state, Files files) {
  const Repository repository(kFields, 1);
  MeasureLoading<Modules>(state, files);
}
BENCHMARK_CAPTURE(LoadModules, FromTheRepository, Files::kNone)->Apply(FiveTimes);
BENCHMARK_CAPTURE(LoadModules, AndWritingFiles, Files::kWritten)->Apply(FiveTimes);
BENCHMARK_CAPTURE(LoadModules, FromFiles, Files::kRead)->Apply(FiveTimes);

void LoadModules_Yardstick_Sqlite(benchmark::State& state) {
  const Repository repository(kFields, 1);
  MeasureYardstick<Modules>(state);
}
BENCHMARK(LoadModules_Yardstick_Sqlite)->Apply(FiveTimes);

void LoadModulesAndBuildBar(benchmark::State& state, Files files) {
  const Repository repository(state.range(), 1);
  MeasureLoading<ModulesAndBar>(state, files);
}
void ATenthAndAll(benchmark::internal::Benchmark* run) { FiveTimes(run->Arg(kFields / 10)->Arg(kFields)); }
BENCHMARK_CAPTURE(LoadModulesAndBuildBar, FromTheRepository, Files::kNone)->Apply(ATenthAndAll);
BENCHMARK_CAPTURE(LoadModulesAndBuildBar, FromFiles, Files::kRead)->Apply(ATenthAndAll);

std::vector<std::u16string> AtomNames() {
  std::vector<std::u16string> names;
  for (int i = 0; i < 50000; ++i)
    names.push_back(platform::Utf16("MESSAGE_" + std::to_string(i * 7919 % 100003)));
  return names;
}

template <class Find>
void MeasureFinding(benchmark::State& state, const std::vector<std::u16string>& names, Find find) {
  size_t i = 0;
  for (auto _ : state) benchmark::DoNotOptimize(find(names[i = (i + 7919) % names.size()]));
}

void FindingAText(benchmark::State& state) {
  const DataInstance instance;
  const auto names = AtomNames();
  for (const auto& name : names)
    AtomAddAtomF(PrivateModule(), name.c_str(), 0, u"A text", kAtomGlobalText, 2);
  const char16_t* text;
  MeasureFinding(state, names, [&](const std::u16string& name) { return AtomGetGTxtF(name.c_str(), &text); });
}
BENCHMARK(FindingAText);

void FindingYardstickUnorderedMap(benchmark::State& state) {
  const auto names = AtomNames();
  std::unordered_map<std::u16string, void*> map;
  for (const auto& name : names) map[name] = &map;
  MeasureFinding(state, names, [&](const std::u16string& name) { return map.find(name)->second; });
}
BENCHMARK(FindingYardstickUnorderedMap);

}  // namespace
