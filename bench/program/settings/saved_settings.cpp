// The default answers of 5,000 fields: saved over the former ones, and read and applied as at a start. Each
// may take at most 12 times as long as for a tenth of the fields.
#include <benchmark/benchmark.h>

#include "bench/scratch_drive.h"
#include "program/runtime/instance.h"
#include "siblings/database/test_hooks.h"
#include "tests/support/data_instance.h"
#include "tests/support/new_field.h"
#include "zqkrnl/flddefault.h"
#include "zqkrnl/prgcfg.h"
#include "zqkrnl/vlt.h"

namespace {

void Require(bool holds) {
  if (!holds) std::abort();
}

struct SavingProgram {
  explicit SavingProgram(int64_t fields) {
    UseLanguage(2);
    CurrentProgram()->system = u"SHOP";
    const _CatEntryS entry = siblings::DbMakeEntry(u"BENCH", u"S:\\repository.db", u"CREATE=1");
    DbSetVltConnV(DbConnMakeH(&entry, nullptr));
    Require(!DbConnLogOnF(DbVltConnH()) && !VltCreateTablesF(DbVltConnH()));
    // $RILOADALL selects RIACCESS and RIRELNAME where $RIDEL has them as conditions, so one SELECT
    // brings all answers of an application in one language.
    SetAtoms(
        {{u"$RISAVE", u"INSERT INTO APPIMPANS VALUES(:1,:2,:3,:4,:5,:6,:7,:8,:9,:10,:11,:12,:13,:14,:15)"},
         {u"$RIDEL",
          u"DELETE FROM APPIMPANS WHERE APPSYSTNAME=:1 AND APPNAME=:2 AND LANGUE=:3 AND RIACCESS=:4 AND "
          u"RIRELNAME=:5"},
         {u"$RILOADALL",
          u"SELECT RIACCESS,RIRELNAME,GRPNAME,QUNAME,RIMETHOD,RICONST,RIQUNAME,RISTEPOP,RISTEP,RISTEPUNIT,"
          u"RIFLAGS FROM APPIMPANS WHERE APPSYSTNAME=:1 AND APPNAME=:2 AND LANGUE=:3"}});
    // Fifty fields share a group: F0 to F49 are in G0, and F4999 is in G99, as 4999 / 50 is 99.
    for (int number = 0; number < fields; ++number) {
      char16_t group[12], name[12];
      platform::FormatText(group, std::size(group), u"G%d", number / 50);
      platform::FormatText(name, std::size(name), u"F%d", number);
      FldCreateDefValMethodF(AddField({.group = group, .name = name}), 1, u"Lyon", u"", 0, 0, nullptr, 0);
    }
    // The first save is made here, so that the timed Save replaces rows and Apply finds some to
    // read.
    Require(Save() == kSuccess);
  }
  static ResultCode Save() {
    // Commits only after a save that succeeded; otherwise the save's own result is returned.
    const ResultCode result = PrgCfgSaveValDefF(u"ORDERS", kCfgSystem, u"ORDERS");
    return result ? result : DbConnCommitF(DbVltConnH());
  }
  static ResultCode Apply() { return PrgCfgReadAllValDefFromVltF(u"SHOP", u"ORDERS"); }

  // Built before the constructor's body, which puts the repository on S:, and destroyed last,
  // after the instance.
  ScratchDrive drive{u'S'};
  DataInstance instance;
};

// The program is made before the timing starts. A failure aborts, so no time is reported for work
// that was not done.
void SavedDefaultAnswers(benchmark::State& state, ResultCode (*run)()) {
  const SavingProgram program(state.range());
  for (auto _ : state) Require(run() == kSuccess);
}

void ATenthAndAll(benchmark::internal::Benchmark* run) {
  run->Arg(500)->Arg(5000)->Iterations(5)->Unit(benchmark::kMillisecond);
}
BENCHMARK_CAPTURE(SavedDefaultAnswers, Saving, SavingProgram::Save)->Apply(ATenthAndAll);
BENCHMARK_CAPTURE(SavedDefaultAnswers, Applying, SavingProgram::Apply)->Apply(ATenthAndAll);

}  // namespace
