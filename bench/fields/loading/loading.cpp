// Loading a module of 5,000 fields in 250 groups.
//
//   from the repository   at most 2 times plain SQLite running the same queries
//   from the local file   at least 10 times as fast as from the repository
#include <benchmark/benchmark.h>
#include <sqlite3.h>

#include "bench/scratch_drive.h"
#include "siblings/database/test_hooks.h"
#include "tests/support/data_instance.h"
#include "tests/support/new_field.h"
#include "zqkrnl/file.h"
#include "zqkrnl/fld.h"
#include "zqkrnl/fldload.h"
#include "zqkrnl/vlt.h"

namespace {

constexpr uint32_t kFields = 5000, kEnglish = 2;
constexpr const char16_t *kRepository = u"L:\\repository.db", *kCopy = u"L:\\copy";
constexpr char kDefinitions[] = R"(
  CREATE TEMP TABLE N AS WITH RECURSIVE C(I) AS (SELECT 0 UNION ALL SELECT I+1 FROM C WHERE I<4999)
    SELECT I,'GROUP'||(I/20) AS G,'FIELD'||I AS F,I%5=0 AS IS_AMOUNT FROM C;
  INSERT INTO MODGRP(APPSYSTNAME,MODNAME,GRPNAME,TABLENAME) SELECT DISTINCT 'SHOP','ORDERS',G,G FROM N;
  INSERT INTO SYSTQUEST(APPSYSTNAME,QUNAME,COLNAME,QUTYPE,ANSMINCHR,ANSMAXCHR,ANSNUMDEC,ANSMINVALUE,OUTMASK)
    SELECT 'SHOP',F,F,IIF(IS_AMOUNT,5,9),0,IIF(IS_AMOUNT,12,30),2*IS_AMOUNT,IIF(IS_AMOUNT,0,NULL),
      IIF(IS_AMOUNT,'$#######,.##',NULL) FROM N;
  INSERT INTO SYSTQUESTTXT(APPSYSTNAME,QUNAME,LANGUE,QUDESC,COLDESC1) SELECT 'SHOP',F,2,'Prompt of '||F,F FROM N;
  INSERT INTO APPQUEST(APPSYSTNAME,MODNAME,GRPNAME,QUNAME,QUINDEX,TABLENAME,QUSTATE,QUPOSX,QUPOSY,ANSPOSX,ANSPOSY)
    SELECT 'SHOP','ORDERS',G,F,I%20*10,G,0,2,I%20,18,I%20 FROM N;
  INSERT INTO APPQUESTTXT(APPSYSTNAME,MODNAME,GRPNAME,QUNAME,LANGUE) SELECT 'SHOP','ORDERS',G,F,2 FROM N)";

// Members are built before the constructor's body runs, so the instance and the drive exist when
// the database is opened. The destructor closes the connection first, and only then do drive and
// instance go.
struct Repository {
  Repository() {
    UseLanguage(kEnglish);
    const _CatEntryS entry = siblings::DbMakeEntry(u"BENCH", kRepository, u"CREATE=1");
    connection = DbConnMakeH(&entry, nullptr);
    // The order matters: log on, create the tables, then fill them. A nonzero result or a nonempty
    // text from the script is a failure, and the first one ends the program.
    if (DbConnLogOnF(connection) || VltCreateTablesF(connection) ||
        !siblings::DbRunScript(kRepository, kDefinitions).empty())
      std::abort();
    DbSetVltConnV(connection);
  }
  ~Repository() { DbConnCloseF(connection); }

  // Needs a living Repository, whose constructor sets the connection for the whole kernel; that is
  // why no connection is passed here.
  static void Load() {
    if (KXGrp::ReadGrpFromVltF(ModuleNamed(), kEnglish) || FldReadAllFldOfModFromDbF(ModuleNamed(), kEnglish))
      std::abort();
  }
  // Counting the groups also checks the load before it: 5000 / 20 = 250 must be there, so a load
  // that brought too little cannot pass as a fast one.
  static void Forget() {
    if (KXGrp::GetNbOfGrpU() != kFields / 20 || FldDelAllFldF()) std::abort();
    KXGrp::InitTaskV();
  }
  // Groups are written before fields, and LoadFromFile reads them back in that order. Forget at
  // the end lets the first timed load start without them.
  static void WriteCopy(uint8_t mode) {
    Load();
    _BufFileS* file = FileOpenFileExH(kCopy, kFileCreate | mode, nullptr);
    KXGrp::SaveGrpToUVltF(ModuleNamed(), file);
    FldWriteAllFldToFileF(ModuleNamed(), file);
    FileCloseFileF(file);
    Forget();
  }

  DataInstance instance;
  ScratchDrive drive{u'L'};
  _DbConnectS* connection;
};

// Only load is timed. Forget runs with the clock stopped, and its group count checks the result of
// each iteration.
template <class Load>
void MeasureLoads(benchmark::State& state, Load load) {
  for (auto _ : state) {
    load();
    state.PauseTiming();
    Repository::Forget();
    state.ResumeTiming();
  }
  state.SetItemsProcessed(state.iterations() * kFields);
}

void LoadFromRepository(benchmark::State& state) {
  const Repository repository;
  MeasureLoads(state, Repository::Load);
}
BENCHMARK(LoadFromRepository)->Unit(benchmark::kMillisecond);

void LoadFromRepository_Yardstick_Sqlite(benchmark::State& state) {
  const Repository repository;
  sqlite3* database;
  sqlite3_open_v2((repository.drive / "repository.db").c_str(), &database,
                  SQLITE_OPEN_READWRITE | SQLITE_OPEN_NOMUTEX, nullptr);
  // The texts that a load sends: groups, the columns of each one's table, the module's rows, the dictionary.
  siblings::DbTest().logs_calls = true;
  // One load through the kernel with logging on collects the SQL texts that are replayed below.
  Repository::Load();
  std::vector<sqlite3_stmt*> queries;
  std::u16string_view last;
  for (const siblings::DbLoggedCall& call : siblings::DbTest().calls) {
    // The same text opened many times in a row, as once for each group, is kept once. Only
    // neighbours are compared. The view in last points into the log, which stays until
    // DbForgetTest.
    if (call.operation != siblings::DbOperation::kOpen || call.given == last) continue;
    last = call.given;
    // The address of the new slot is used only during this call, since the next emplace_back may
    // move the vector's elements.
    sqlite3_prepare16_v2(database, call.given.c_str(), -1, &queries.emplace_back(), nullptr);
  }
  siblings::DbForgetTest();

  // SQLITE_STATIC means that SQLite does not copy name. For an inner query it points into the
  // outer query's current row, which holds until the outer one steps again. The reset at the end
  // is needed because SQLite refuses to bind to a statement still in use.
  const auto run = [](sqlite3_stmt* query, const char* name, auto for_each_row) {
    sqlite3_bind_text(query, 1, "SHOP", -1, SQLITE_STATIC);
    sqlite3_bind_text(query, 2, name, -1, SQLITE_STATIC);
    if (sqlite3_bind_parameter_count(query) == 3) sqlite3_bind_int(query, 3, kEnglish);
    while (sqlite3_step(query) == SQLITE_ROW) {
      for (int i = 0, count = sqlite3_column_count(query); i < count; ++i)
        benchmark::DoNotOptimize(sqlite3_column_text(query, i));
      for_each_row();
    }
    sqlite3_reset(query);
  };
  const auto text = [](sqlite3_stmt* query, int column) {
    return reinterpret_cast<const char*>(sqlite3_column_text(query, column));
  };
  int64_t fields = 0;
  for (auto _ : state) {
    // Column 1 of each outer row is the name bound in the inner query: 250 groups, then 5,000
    // fields.
    run(queries.at(0), "ORDERS", [&] { run(queries.at(1), text(queries[0], 1), [] {}); });
    run(queries.at(2), "ORDERS", [&] { run(queries.at(3), text(queries[2], 1), [&] { ++fields; }); });
  }
  // One dictionary row is counted for each field, so a replay that missed or doubled rows ends the
  // program.
  if (fields != state.iterations() * kFields) std::abort();
  state.SetItemsProcessed(fields);
  // Statements go before the connection, because sqlite3_close refuses to close while one is left.
  for (sqlite3_stmt* query : queries) sqlite3_finalize(query);
  sqlite3_close(database);
}
BENCHMARK(LoadFromRepository_Yardstick_Sqlite)->Unit(benchmark::kMillisecond);

// The files of modules are compressed.
void LoadFromFile(benchmark::State& state, uint8_t mode) {
  const Repository repository;
  Repository::WriteCopy(mode);
  // Allocated once, outside the timed loads.
  std::vector<char16_t> choices(kChoiceBufferSize);
  MeasureLoads(state, [&] {
    // Opening and closing the file are part of the measured time, here and in the yardstick.
    _BufFileS* file = FileOpenFileExH(kCopy, mode, nullptr);
    if (KXGrp::LoadGrpFromUVltF(ModuleNamed(), file) ||
        FldReadAllFldFromFileF(ModuleNamed(), file, choices.data()))
      std::abort();
    FileCloseFileF(file);
  });
}
BENCHMARK_CAPTURE(LoadFromFile, plain, kFileRead)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(LoadFromFile, compressed, kFileCompressed)->Unit(benchmark::kMillisecond);

void LoadFromFile_Yardstick_ReadingTheBytes(benchmark::State& state, uint8_t mode) {
  const Repository repository;
  Repository::WriteCopy(mode);
  for (auto _ : state) {
    _BufFileS* file = FileOpenFileExH(kCopy, mode, nullptr);
    for (char piece[4096]; FileReadNByteF(file, piece, sizeof piece) == kSuccess;)
      benchmark::DoNotOptimize(piece);
    FileCloseFileF(file);
  }
  // Counted in fields although only bytes are read, so that the rate compares directly with
  // LoadFromFile.
  state.SetItemsProcessed(state.iterations() * kFields);
}
BENCHMARK_CAPTURE(LoadFromFile_Yardstick_ReadingTheBytes, plain, kFileRead)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(LoadFromFile_Yardstick_ReadingTheBytes, compressed, kFileCompressed)
    ->Unit(benchmark::kMillisecond);

}  // namespace
