// The repository of the large program SHOP,LARGE on drive L:, and plain SQLite as the yardstick for reading
// it.
//
// At its full size it has 30 modules with 10,000 fields, 20,000 atoms and 2,000 actions with their menu
// items, beside the standard texts and menus. Names come unsorted, and a tenth of the atoms and actions is
// defined twice.
#pragma once

#include <benchmark/benchmark.h>
#include <sqlite3.h>

#include <cstring>
#include <fstream>
#include <memory>
#include <unordered_map>

#include "bench/scratch_drive.h"
#include "tests/support/data_instance.h"
#include "tests/support/database_witness.h"
#include "zqkrnl/env.h"
#include "zqkrnl/vlt.h"

namespace large_program {

inline constexpr const char16_t *kRepository = u"L:\\repository.db", *kFolder = u"L:\\files";
inline constexpr int64_t kFields = 10'000, kUsers = 1'000;

inline constexpr char kDefinitions[] = R"(
  INSERT INTO SYSTSYST(APPSYSTNAME,SYSTMODIF) VALUES('SHOP','2024-01-01 00:00:00');
  INSERT INTO SYSTAPP(APPSYSTNAME,APPNAME,APPCREATION,APPMODIF,APPFUNCTION,APPLOCK,APPDEFQV)
    VALUES('SHOP','LARGE','2024-01-01 00:00:00','2024-01-01 00:00:00',0,0,'GROUP0');
  INSERT INTO SYSTAPPTXT(APPSYSTNAME,APPNAME,LANGUE,APPFULLNAME) VALUES('SHOP','LARGE',2,'Large');
  CREATE TEMP TABLE N AS
    SELECT I,'M'||(I/20%30) AS M,'GROUP'||(I/20) AS G,'NAME'||(I*7919%100003) AS F FROM NUMBERS;
  INSERT INTO SYSTMODULE(APPSYSTNAME,MODNAME,MODTYPE,LASTMODIFDATE)
    SELECT DISTINCT 'SHOP',M,0,'2024-01-01 00:00:00' FROM N;
  INSERT INTO MODGRP(APPSYSTNAME,MODNAME,GRPNAME,TABLENAME) SELECT DISTINCT 'SHOP',M,G,G FROM N;
  INSERT INTO SYSTQUEST(APPSYSTNAME,QUNAME,COLNAME,QUTYPE,ANSMINCHR,ANSMAXCHR,ANSNUMDEC)
    SELECT 'SHOP',F,F,9,0,30,0 FROM N;
  INSERT INTO SYSTQUESTTXT(APPSYSTNAME,QUNAME,LANGUE,QUDESC,COLDESC1) SELECT 'SHOP',F,2,'Prompt of '||F,F FROM N;
  INSERT INTO APPQUEST(APPSYSTNAME,MODNAME,GRPNAME,QUNAME,QUINDEX,TABLENAME,QUSTATE)
    SELECT 'SHOP',M,G,F,I%20*10,G,0 FROM N;
  INSERT INTO APPQUESTTXT(APPSYSTNAME,MODNAME,GRPNAME,QUNAME,LANGUE) SELECT 'SHOP',M,G,F,2 FROM N;
  INSERT INTO APPSTR(APPSYSTNAME,MODNAME,LANGUE,STRNAME,STRTYPE,STRDESC)
    SELECT 'SHOP',M,2,F,3,'The text of '||F||', as long as a usual message' FROM N UNION ALL
    SELECT 'SHOP',IIF(I%5,M,'M'||((I/20+1)%30)),2,IIF(I%5,F||'B',F),3,'Another text of '||F FROM N;
  DELETE FROM N WHERE I%5;
  INSERT INTO APPACTION(APPSYSTNAME,MODNAME,ACTNAME,ACTID,ACTCAT) SELECT 'SHOP',M,F,5000+I/5,0 FROM N
    UNION ALL SELECT 'SHOP','M'||((I/20+1)%30),F,5000+I/5,0 FROM N WHERE I%50=5;
  INSERT INTO APPACTIONTXT(APPSYSTNAME,MODNAME,ACTNAME,LANGUE,ACTTIP)
    SELECT 'SHOP',MODNAME,ACTNAME,2,'A tip' FROM APPACTION WHERE APPSYSTNAME='SHOP';
  INSERT INTO APPMITEM(APPSYSTNAME,MODNAME,MITEMNAME,MITEMKIND,MITEMFATHER,ACTNAME,MITEMPOS)
    SELECT 'SHOP',M,F,IIF(I%100,2,1),IIF(I%100,'NAME'||(I/100*100*7919%100003),'$BAR_MENU'),F,1000+I FROM N;
  INSERT INTO APPMITEMTXT SELECT 'SHOP',M,F,2,F FROM N)";

// The script that defines the users and their rights. Each group has ten users; each user has ten
// assignments, of which one goes to the user's group.
inline constexpr char kRights[] = R"(
  CREATE TEMP TABLE U AS SELECT I,'USER'||(I*7919%100003) AS NAME,'GROUP'||(I/10) AS G FROM NUMBERS;
  CREATE TEMP TABLE TEN AS SELECT I AS K FROM NUMBERS WHERE I<10;
  INSERT INTO PROTUSR(USRID,ATTRSVAL,PASSWORD) SELECT NAME,'Name='||NAME,zeroblob(40) FROM U;
  INSERT INTO PROTUSRGRP(USRGRPID) SELECT DISTINCT G FROM U;
  INSERT INTO PROTUSRGRPMBR(USRGRPID,MBRTYPE,MBRID) SELECT G,1,NAME FROM U UNION ALL SELECT 'STAFF',1,'USER0';
  INSERT INTO PROTENTRY(ENTRYSYSTID,ENTRYID,DATATYPE,DEFAULTVAL,SUPERVAL,CONFLICTRES)
    SELECT 'SHOP','RIGHT'||I,1,'F','T',1 FROM NUMBERS WHERE I<100;
  INSERT INTO PROTASSIGN(ENTRYSYSTID,ENTRYID,ASSIGNENTRYTYPE,ASSIGNPRGTYPE,SYSTID,PRGID,USERCONTEXT,
    ASSIGNUSRTYPE,USRID,COMPID,STATIONID,DATESTART,DATEEND,TIMESTART,TIMEEND,WEEKDAYSTART,WEEKDAYEND,LANGUAGE,
    DBENGINEID,ASSIGNVAL)
  SELECT 'SHOP','RIGHT'||((I+K*10)%100),1,1,'SHOP','$ALL','$DEFAULT',IIF(K,1,2),IIF(K,NAME,G),'$ALL','$ALL',
    '1980-01-01 00:00:00','2499-12-31 00:00:00','1980-01-01 00:00:00','1980-01-01 23:59:59',-1,-1,-1,-1,'T'
  FROM U,TEN)";

inline void Require(bool holds) {
  if (!holds) std::abort();
}

inline std::string HostPath(const char16_t* path) {
  return platform::ToHostPath(path, platform::PathUse::kAsWritten).path;
}

// A data instance with the repository open. With empty `folders` it reads and writes no files.
struct Connected {
  explicit Connected(const char16_t* folders) {
    UseLanguage(2);
    EnvSetEntryValF(nullptr, kEnvMicroRepositoryPaths, folders);
    const _CatEntryS entry = siblings::DbMakeEntry(u"BENCH", kRepository, u"CREATE=1");
    DbSetVltConnV(DbConnMakeH(&entry, nullptr));
    Require(DbConnLogOnF(DbVltConnH()) == kSuccess);
  }
  DataInstance instance;
};

class Repository {
 public:
  Repository(int64_t fields, int64_t users) {
    const Connected connected(u"");
    Require(VltCreateTablesF(DbVltConnH()) == kSuccess);
    for (const char* name :
         {"sample/standard/texts.sql", "sample/standard/actions.sql", "tests/support/shop/rights.sql"})
      Run(Script(name));
    Run(Numbers(fields) + kDefinitions);
    Run(Numbers(users) + kRights);
  }

 private:
  static void Run(const std::string& script) {
    const std::u16string failure = siblings::DbRunScript(kRepository, script);
    std::fputs(platform::Utf8(failure).c_str(), stderr);
    Require(failure.empty());
  }
  static std::string Numbers(int64_t count) {
    return "CREATE TEMP TABLE NUMBERS AS WITH RECURSIVE C(I) AS (SELECT 0 UNION ALL SELECT I+1 FROM C WHERE "
           "I+1<" +
           std::to_string(count) + ") SELECT I FROM C;";
  }
  static std::string Script(const char* name) {
    // __FILE__ may be relative to the folder in which the compiler ran. The program lies there.
    const std::filesystem::path header =
        std::filesystem::canonical("/proc/self/exe").parent_path() / __FILE__;
    std::ifstream file(header.parent_path().parent_path() / name);
    Require(file.is_open());
    return {std::istreambuf_iterator<char>(file), {}};
  }

  ScratchDrive drive_{u'L'};
};

enum class Files { kNone, kWritten, kRead };

// Times `Run` of a new `Job`, which is made with the folders for its files.
template <class Job>
void MeasureLoading(benchmark::State& state, Files files) {
  const char16_t* folders = files == Files::kNone ? u"" : kFolder;
  if (files == Files::kRead) Job(folders).Run();
  for (auto _ : state) {
    state.PauseTiming();
    if (files == Files::kWritten) std::filesystem::remove_all(HostPath(kFolder));
    auto job = std::make_unique<Job>(folders);
    state.ResumeTiming();
    job->Run();
    state.PauseTiming();
    job.reset();
    state.ResumeTiming();
  }
  Require(std::filesystem::exists(HostPath(kFolder)) == (files != Files::kNone));
}

struct Query {
  std::string text;
  std::vector<std::string> values;  // as literals, one for each mention of a parameter
};

// Returns the text of a running statement with "?" for each parameter, and the parameters' values. These are
// found where the expanded text differs from the prepared one.
inline Query QueryOf(sqlite3_stmt* statement) {
  const std::unique_ptr<char, void (*)(void*)> expanded(sqlite3_expanded_sql(statement), sqlite3_free);
  Query query;
  const char *text = sqlite3_sql(statement), *full = expanded.get();
  while (*text) {
    if (*text == *full) {
      query.text += *text++;
      ++full;
      continue;
    }
    const size_t size =
        *full == '\'' ? std::strchr(full + 1, '\'') + 1 - full : std::strspn(full, "NUL-.0123456789");
    query.values.emplace_back(full, size);
    query.text += '?';
    full += size;
    for (++text; std::isalnum(*text) || *text == '_';) ++text;
  }
  return query;
}

// Runs a new `Job` and returns its queries, as SQLite itself tells them.
template <class Job>
std::vector<Query> QueriesOf() {
  static std::vector<Query> queries;
  static constexpr auto kNote = +[](unsigned, void*, void* running, void*) {
    auto* statement = static_cast<sqlite3_stmt*>(running);
    if (std::string_view(sqlite3_sql(statement)).starts_with("SELECT")) queries.push_back(QueryOf(statement));
    return 0;
  };
  const auto on_open = +[](sqlite3* database, char**, const void*) {
    return sqlite3_trace_v2(database, SQLITE_TRACE_STMT, kNote, nullptr);
  };
  sqlite3_auto_extension(reinterpret_cast<void (*)()>(on_open));
  Job(u"").Run();
  sqlite3_reset_auto_extension();
  return std::exchange(queries, {});
}

// Runs the query and looks at every column. Returns the count of rows.
inline int64_t StepThrough(sqlite3_stmt* statement, const Query& query) {
  for (int place = 1; const std::string& value : query.values) {
    if (value[0] == '\'') {
      sqlite3_bind_text(statement, place++, &value[1], static_cast<int>(value.size() - 2), SQLITE_STATIC);
    } else {
      sqlite3_bind_int64(statement, place++, std::atoll(value.c_str()));
    }
  }
  int64_t rows = 0;
  for (; sqlite3_step(statement) == SQLITE_ROW; ++rows) {
    for (int i = 0; i < sqlite3_column_count(statement); ++i)
      benchmark::DoNotOptimize(sqlite3_column_text(statement, i));
  }
  sqlite3_reset(statement);
  return rows;
}

// Times plain SQLite stepping through the job's queries, each text prepared once.
template <class Job>
void MeasureYardstick(benchmark::State& state) {
  const std::vector<Query> queries = QueriesOf<Job>();
  int64_t rows = 0, refused = 0;  // queries with a function that only the kernel's driver knows
  for (auto _ : state) {
    sqlite3* database;
    sqlite3_open(HostPath(kRepository).c_str(), &database);
    std::unordered_map<std::string_view, sqlite3_stmt*> prepared;
    for (const Query& query : queries) {
      sqlite3_stmt*& statement = prepared[query.text];
      if (!statement && sqlite3_prepare_v2(database, query.text.c_str(), -1, &statement, nullptr)) ++refused;
      if (statement) rows += StepThrough(statement, query);
    }
    for (const auto& [text, statement] : prepared) sqlite3_finalize(statement);
    sqlite3_close(database);
  }
  state.counters["queries"] = static_cast<double>(queries.size());
  state.counters["refused"] = static_cast<double>(refused / state.iterations());
  state.counters["rows"] = static_cast<double>(rows / state.iterations());
}

inline void FiveTimes(benchmark::internal::Benchmark* run) {
  run->Iterations(5)->Unit(benchmark::kMillisecond);
}

}  // namespace large_program
