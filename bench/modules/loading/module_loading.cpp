// Loading a program of 30 modules with 10,000 fields, 20,000 atoms and 2,000 actions with their menu items.
// Names come unsorted, and a tenth of the atoms is defined twice.
//
//   from the repository, no files written   at most 2.5 times plain SQLite stepping through the same
//   statements the same, files written                 at most 3.5 times from the files at least 3 times as
//   fast as the first a tenth of the objects                  at least a twelfth of the time finding one text
//   among 50,000           at most 2 times std::unordered_map
#include <benchmark/benchmark.h>
#include <sqlite3.h>

#include <filesystem>
#include <unordered_map>

#include "bench/scratch_drive.h"
#include "siblings/database/test_hooks.h"
#include "tests/support/data_instance.h"
#include "tests/support/modules.h"
#include "zqkrnl/env.h"
#include "zqkrnl/vlt.h"

namespace {

constexpr const char16_t *kRepository = u"L:\\repository.db", *kFolder = u"L:\\files";
constexpr int kModules = 30;
constexpr char kDefinitions[] = R"(
  CREATE TEMP TABLE N AS WITH RECURSIVE C(I) AS (SELECT 0 UNION ALL SELECT I+1 FROM C WHERE I+1<(SELECT * FROM SIZE))
    SELECT I,'M'||(I/20%30) AS M,'GROUP'||(I/20) AS G,'NAME'||(I*7919%100003) AS F FROM C;
  INSERT INTO SYSTMODULE(APPSYSTNAME,MODNAME,MODTYPE,LASTMODIFDATE) SELECT DISTINCT 'SHOP',M,0,'2024-01-01 00:00:00' FROM N;
  INSERT INTO MODGRP(APPSYSTNAME,MODNAME,GRPNAME,TABLENAME) SELECT DISTINCT 'SHOP',M,G,G FROM N;
  INSERT INTO SYSTQUEST(APPSYSTNAME,QUNAME,COLNAME,QUTYPE,ANSMINCHR,ANSMAXCHR,ANSNUMDEC) SELECT 'SHOP',F,F,9,0,30,0 FROM N;
  INSERT INTO SYSTQUESTTXT(APPSYSTNAME,QUNAME,LANGUE,QUDESC,COLDESC1) SELECT 'SHOP',F,2,'Prompt of '||F,F FROM N;
  INSERT INTO APPQUEST(APPSYSTNAME,MODNAME,GRPNAME,QUNAME,QUINDEX,TABLENAME,QUSTATE) SELECT 'SHOP',M,G,F,I%20*10,G,0 FROM N;
  INSERT INTO APPQUESTTXT(APPSYSTNAME,MODNAME,GRPNAME,QUNAME,LANGUE) SELECT 'SHOP',M,G,F,2 FROM N;
  INSERT INTO APPSTR(APPSYSTNAME,MODNAME,LANGUE,STRNAME,STRTYPE,STRDESC)
    SELECT 'SHOP',M,2,F,3,'The text of '||F||', as long as a usual message' FROM N UNION ALL
    SELECT 'SHOP',IIF(I%5,M,'M'||((I/20+1)%30)),2,IIF(I%5,F||'B',F),3,'Another text of '||F FROM N;
  DELETE FROM N WHERE I%5;
  INSERT INTO APPACTION(APPSYSTNAME,MODNAME,ACTNAME,ACTID,ACTCAT) SELECT 'SHOP',M,F,1000+I/5,0 FROM N
    UNION ALL SELECT 'SHOP','M'||((I/20+1)%30),F,1000+I/5,0 FROM N WHERE I%50=0;
  INSERT INTO APPACTIONTXT(APPSYSTNAME,MODNAME,ACTNAME,LANGUE,ACTTIP) SELECT 'SHOP',MODNAME,ACTNAME,2,'A tip' FROM APPACTION;
  INSERT INTO APPMITEM(APPSYSTNAME,MODNAME,MITEMNAME,MITEMKIND,MITEMFATHER,ACTNAME,MITEMPOS) SELECT 'SHOP',M,F,2,'$BAR_MENU',F,I FROM N;
  INSERT INTO APPMITEMTXT SELECT 'SHOP',M,F,2,F FROM N;
  INSERT INTO APPSTR(APPSYSTNAME,MODNAME,LANGUE,STRNAME,STRTYPE,STRDESC) VALUES
    ('SHOP','M0',2,'$READACTION',1,'SELECT ACTNAME,ACTID,ACTCAT,ACTSTATE,ACTTIP,ACTSTATUS,ACTBUTTON,ACTINACTIVE,ACTHELP
      FROM APPACTION NATURAL JOIN APPACTIONTXT WHERE APPSYSTNAME=:1 AND MODNAME=:3 AND LANGUE=:2'),
    ('SHOP','M0',2,'$READMITEM',1,'SELECT MITEMNAME,MITEMKIND,MITEMFLAGS,MITEMFATHER,ACTNAME,MITEMPOS,MITEMTEXT,MITEMKEY,
      MITEMINACTIVE FROM APPMITEM NATURAL JOIN APPMITEMTXT WHERE APPSYSTNAME=:1 AND MODNAME=:2 AND LANGUE=:3'))";

_DbConnectS* Connect() {
  const _CatEntryS entry = siblings::DbMakeEntry(u"BENCH", kRepository, u"CREATE=1");
  _DbConnectS* connection = DbConnMakeH(&entry, nullptr);
  if (DbConnLogOnF(connection)) std::abort();
  return connection;
}

struct Start {
  explicit Start(const char16_t* folders) {
    UseLanguage(2);
    EnvSetEntryValF(nullptr, kEnvMicroRepositoryPaths, folders);
    DbSetVltConnV(Connect());
  }
  static void Load() {
    if (ModLoadPrgModulesFromVltF(u"SHOP", u"", u"NONE") || ModGetNbOfModU() != kModules) std::abort();
  }
  DataInstance instance;
};

std::string HostPath(const char16_t* path) {
  return platform::ToHostPath(path, platform::PathUse::kAsWritten).path;
}

struct Repository {
  explicit Repository(int64_t fields) {
    DataInstance instance;
    const std::string script =
        "CREATE TEMP TABLE SIZE AS SELECT " + std::to_string(fields) + ";" + kDefinitions;
    if (VltCreateTablesF(Connect()) || !siblings::DbRunScript(kRepository, script).empty()) std::abort();
  }
  ScratchDrive drive{u'L'};
};

void Loading(benchmark::State& state, const char16_t* folders, bool keeps_files) {
  const Repository repository(state.range());
  if (keeps_files) Start(folders).Load();
  for (auto _ : state) {
    state.PauseTiming();
    if (!keeps_files) std::filesystem::remove_all(HostPath(kFolder));
    auto start = std::make_unique<Start>(folders);
    state.ResumeTiming();
    Start::Load();
    state.PauseTiming();
    start.reset();
    state.ResumeTiming();
  }
}
BENCHMARK_CAPTURE(Loading, FromTheRepository, u"", false)
    ->Arg(1000)
    ->Arg(10000)
    ->Iterations(5)
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(Loading, AndWritingFiles, kFolder, false)
    ->Arg(10000)
    ->Iterations(5)
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(Loading, FromFiles, kFolder, true)
    ->Arg(1000)
    ->Arg(10000)
    ->Iterations(5)
    ->Unit(benchmark::kMillisecond);

// The statements of a load with their values, as SQLite itself tells them.
std::vector<std::string> StatementsOfALoad() {
  static std::vector<std::string> statements;
  const auto note = [](unsigned, void*, void* statement, void*) {
    char* text = sqlite3_expanded_sql(static_cast<sqlite3_stmt*>(statement));
    if (std::string_view(text).starts_with("SELECT")) statements.push_back(text);
    sqlite3_free(text);
    return 0;
  };
  static decltype(+note) tracer = note;
  const auto on_open = +[](sqlite3* database, char**, const void*) {
    return sqlite3_trace_v2(database, SQLITE_TRACE_STMT, tracer, nullptr);
  };
  sqlite3_auto_extension(reinterpret_cast<void (*)()>(on_open));
  Start(u"").Load();
  sqlite3_reset_auto_extension();
  return std::move(statements);
}

void LoadingYardstickSqlite(benchmark::State& state) {
  const Repository repository(state.range());
  const std::vector<std::string> statements = StatementsOfALoad();
  int64_t rows = 0;
  for (auto _ : state) {
    sqlite3* database;
    sqlite3_open(HostPath(kRepository).c_str(), &database);
    for (const std::string& text : statements) {
      sqlite3_stmt* statement;
      sqlite3_prepare_v2(database, text.c_str(), -1, &statement, nullptr);
      for (; sqlite3_step(statement) == SQLITE_ROW; ++rows) {
        for (int i = 0; i < sqlite3_column_count(statement); ++i)
          benchmark::DoNotOptimize(sqlite3_column_text(statement, i));
      }
      sqlite3_finalize(statement);
    }
    sqlite3_close(database);
  }
  state.counters["rows"] = static_cast<double>(rows / state.iterations());
}
BENCHMARK(LoadingYardstickSqlite)->Arg(10000)->Iterations(5)->Unit(benchmark::kMillisecond);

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
