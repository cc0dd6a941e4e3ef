// Loading definitions of controls in groups of 50. Ten times as many may take 15 times as long.
#include <benchmark/benchmark.h>

#include <optional>

#include "bench/fresh_memory.h"
#include "bench/scratch_drive.h"
#include "siblings/database.h"
#include "siblings/database/test_hooks.h"
#include "tests/support/data_instance.h"
#include "tests/support/modules.h"
#include "zqkrnl/connection.h"
#include "zqkrnl/ctl.h"
#include "zqkrnl/file.h"
#include "zqkrnl/vlt.h"

namespace {

constexpr const char16_t *kRepository = u"D:\\repository.db", *kSection = u"D:\\section";

void MakeRepository(int64_t controls) {
  _CatEntryS entry = siblings::DbMakeEntry(u"REPOSITORY", kRepository, u"CREATE=1");
  EnvCreateMemCatEntryF(&entry);
  _DbConnectS* connection = DbConnOpenH(u"REPOSITORY", 0, nullptr);
  DbConnLogOnF(connection);
  VltCreateTablesF(connection);
  DbSetVltConnV(connection);
  siblings::DbRunScript(
      kRepository,
      "INSERT INTO "
      "APPCTL(APPSYSTNAME,MODNAME,LANGUE,GRPNAME,CTLUNIQUEID,CTLID,CTLTYPE,CTLCLASSNAME,CTLEXTX,CTLEXTY) "
      "WITH RECURSIVE N(I) AS (SELECT 1 UNION ALL SELECT I+1 FROM N WHERE I<" +
          std::to_string(controls) + ") SELECT 'SHOP','BIG',2,'G'||(I/50),I,10,10,'EDIT',I*7%90,12 FROM N");
}

void LoadControls(benchmark::State& state, bool from_file) {
  const ScratchDrive drive(u'D');
  const DataInstance instance;
  MakeRepository(state.range(0));
  _ModuleS* module = ModuleOf(u"SHOP", u"BIG");
  CtlReadAllCtlOfModFromDbF(module, 2);
  if (ModGetListHeaderPt(module, kModuleControls)->count != state.range(0))
    return state.SkipWithError("not loaded");
  _BufFileS* file = FileOpenFileExH(kSection, kFileCreate, nullptr);
  CtlWriteAllCtlToFileF(module, file);
  FileCloseFileF(file);

  std::optional<FreshMemory> memory;
  for (auto _ : state) {
    state.PauseTiming();
    memory.reset();
    while (_CtlS* control = CtlModGetFirstCtlH(module)) CtlDelCtlF(control);
    file = FileOpenFileExH(kSection, kFileRead, nullptr);
    memory.emplace();
    state.ResumeTiming();
    if (from_file ? CtlReadAllCtlFromFileF(module, file) : CtlReadAllCtlOfModFromDbF(module, 2))
      state.SkipWithError("not loaded");
    FileCloseFileF(file);
  }
}
BENCHMARK_CAPTURE(LoadControls, FromFile, true)->Arg(1000)->Arg(10000);
BENCHMARK_CAPTURE(LoadControls, FromRepository, false)->Arg(1000)->Arg(10000);

}  // namespace
