// What 1,000 macro-commands of three questions each add to a start, from the repository and from the file.
// Each may take at most 12 times as long as a tenth of them.
#include <benchmark/benchmark.h>

#include <memory>

#include "bench/fresh_memory.h"
#include "bench/scratch_drive.h"
#include "siblings/database/test_hooks.h"
#include "tests/support/data_instance.h"
#include "tests/support/modules.h"
#include "zqkrnl/act.h"
#include "zqkrnl/file.h"
#include "zqkrnl/macro.h"
#include "zqkrnl/menu.h"
#include "zqkrnl/mod.h"
#include "zqkrnl/prgaction.h"
#include "zqkrnl/vlt.h"

namespace {

// Times reading macro-commands into a program that has just started, from the repository's tables
// or from a section file. ReadingMacros() fills the tables by script, reads them and writes the
// file from what it read, so both sources hold the same. Each pass then gets a new Start, built
// while the clock is stopped. Runs with 100 and 1,000 macro-commands show how the time grows.
constexpr const char16_t *kRepository = u"M:\\repository.db", *kSection = u"M:\\section";
// Needs the one-row table SIZE, which ReadingMacros() creates in front of it. The last statement
// pairs each macro-command with each of the three questions, so 1,000 give 3,000 rows, with
// indexes 10, 20 and 30 from the row numbers.
constexpr char kMacros[] = R"(
  CREATE TEMP TABLE Q(NAME); INSERT INTO Q VALUES('CITY'),('STREET'),('ZIP');
  INSERT INTO SYSTQUEST(APPSYSTNAME,QUNAME,COLNAME,QUTYPE,ANSMINCHR,ANSMAXCHR,ANSNUMDEC)
    SELECT 'SHOP',NAME,NAME,9,0,30,0 FROM Q;
  INSERT INTO SYSTQUESTTXT(APPSYSTNAME,QUNAME,LANGUE,QUDESC) SELECT 'SHOP',NAME,2,NAME FROM Q;
  INSERT INTO APPMACRO(APPSYSTNAME,APPNAME,LANGUE,MACROUNIQUENAME,MACRONAME,MACROTYPE,MACROACCESS,MACROSQLCMD)
    WITH RECURSIVE N(I) AS (SELECT 1 UNION ALL SELECT I+1 FROM N WHERE I<(SELECT * FROM SIZE))
    SELECT 'SHOP','ORDERS',2,'M'||I,'Query '||I,4,5,' NAME FROM CUSTOMERS WHERE CITY=:CITY' FROM N;
  INSERT INTO APPMACROQUEST(APPSYSTNAME,APPNAME,LANGUE,MACROUNIQUENAME,QUNAME,QUINDEX,QUDESC,QUSUBST)
    SELECT 'SHOP','ORDERS',2,MACROUNIQUENAME,NAME,Q.ROWID*10,NAME,NAME FROM APPMACRO,Q)";

void Require(bool holds) {
  if (!holds) std::abort();
}

// A data instance as far as a start has come before the macro-commands.
struct Start {
  Start() {
    UseLanguage(2);
    const _CatEntryS entry = siblings::DbMakeEntry(u"BENCH", kRepository, u"CREATE=1");
    DbSetVltConnV(DbConnMakeH(&entry, nullptr));
    Require(DbConnLogOnF(DbVltConnH()) == kSuccess);
    _ModuleS* module = PrivateModule();
    _ActionS* menu = nullptr;
    // The action has to be added first, because the menu item below takes the pointer it hands
    // back.
    ActAddActionF(module, 0, u"QUERIES", 0, kActQueryMenu, u"", u"", u"", u"", 0, &menu);
    MenuAddItemF(module, u"QUERIES", kMenuPopup, 0, u"", menu, 0, u"Queries", 0);
    MenuRealizeF();
  }
  DataInstance instance;
  FreshMemory memory;
};

ResultCode FromTheRepository() { return MacroReadAllFromVltF(u"SHOP", u"ORDERS"); }

ResultCode WithSection(uint8_t mode, ResultCode (*use)(_BufFileS*)) {
  _BufFileS* file = FileOpenFileExH(kSection, mode, nullptr);
  const ResultCode result = use(file);
  // The file is closed even when its use failed. Joining the codes gives zero, which means
  // success, just when both are zero.
  return FileCloseFileF(file) | result;
}

ResultCode FromTheFile() { return WithSection(kFileRead, MacroReadAllFromFileF); }

void ReadingMacros(benchmark::State& state, ResultCode (*read)()) {
  // Declared before start, so the drive outlives the instance that has its database open.
  const ScratchDrive drive(u'M');
  auto start = std::make_unique<Start>();
  const std::string script =
      "CREATE TEMP TABLE SIZE AS SELECT " + std::to_string(state.range()) + ";" + kMacros;
  Require(!VltCreateTablesF(DbVltConnH()) && siblings::DbRunScript(kRepository, script).empty());
  // Writing the file takes the macro-commands from memory, so they must be read from the
  // repository first.
  Require(!FromTheRepository() && !WithSection(kFileCreate, MacroWriteAllToFileF));
  for (auto _ : state) {
    state.PauseTiming();
    // Assigning alone would build the new Start while the old one still existed.
    start.reset();
    start = std::make_unique<Start>();
    state.ResumeTiming();
    // The counts catch a read that reports success but brings too few macro-commands, or a first
    // one without its three questions.
    Require(!read() && MacroGetCountU() == state.range() && MacroArgGetCountU(kActFirstMacro) == 3);
  }
}

void ATenthAndAll(benchmark::internal::Benchmark* run) {
  run->Arg(100)->Arg(1000)->Iterations(5)->Unit(benchmark::kMillisecond);
}
BENCHMARK_CAPTURE(ReadingMacros, FromTheRepository, FromTheRepository)->Apply(ATenthAndAll);
BENCHMARK_CAPTURE(ReadingMacros, FromTheFile, FromTheFile)->Apply(ATenthAndAll);

}  // namespace
