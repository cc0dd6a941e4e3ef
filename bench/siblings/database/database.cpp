// The database interface beside plain SQLite, on the same table of six columns.
//
//   read a million rows     at most 1.5 times the time of plain SQLite
//   insert a million rows   at most 1.3 times, in one transaction
//   run a known text        opening, running and closing: at most 3 times a reset and step
#include <benchmark/benchmark.h>
#include <sqlite3.h>

#include <cstdlib>
#include <string>

#include "bench/scratch_drive.h"
#include "siblings/database.h"
#include "siblings/database/test_hooks.h"
#include "zqkrnl/fld.h"
#include "zqkrnl/mis.h"

namespace siblings {
namespace {

constexpr int kRows = 1'000'000, kFirstId = 1'000'000;
constexpr char kTable[] =
    "CREATE TABLE ITEMS(ID INTEGER PRIMARY KEY, CODE VARCHAR(12), NAME VARCHAR(30), QTY INTEGER,"
    " PRICE NUMERIC(10,2), DAY DATE)";
constexpr char kFill[] =
    "WITH RECURSIVE N(I) AS (SELECT 1 UNION ALL SELECT I+1 FROM N WHERE I<1000000)"
    " INSERT INTO ITEMS SELECT I,'C'||I,'Article number '||I,I%100,I*0.25,'2024-01-31 00:00:00' FROM N";
constexpr char kSelect[] = "SELECT ID,CODE,NAME,QTY,PRICE,DAY FROM ITEMS";
constexpr char kInsert[] = "INSERT INTO ITEMS VALUES(?,?,?,?,?,?)";
constexpr char kLookUp[] = "SELECT NAME FROM ITEMS WHERE ID=?";

// One database for all measurements, open through the interface and plainly.
struct Databases {
  ScratchDrive drive{u'D'};
  _DbConnectS* connection;
  sqlite3* plain = nullptr;

  Databases() {
    MisInitTaskH(nullptr, nullptr, nullptr);
    DbRunScript(u"D:\\bench.db", std::string(kTable) + ";" + kFill);
    _CatEntryS entry = DbMakeEntry(u"BENCH", u"D:\\bench.db");
    connection = DbConnMakeH(&entry, nullptr);
    if (DbConnLogOnF(connection)) std::abort();
    sqlite3_open((drive / "bench.db").c_str(), &plain);
  }
  ~Databases() {
    sqlite3_close(plain);
    DbConnCloseF(connection);
  }
  sqlite3_stmt* Prepare(const char* text) {
    sqlite3_stmt* statement = nullptr;
    sqlite3_prepare_v2(plain, text, -1, &statement, nullptr);
    return statement;
  }
};
Databases& Both() {
  static Databases databases;
  return databases;
}

// ---- Reading

void ReadRowsPlain(benchmark::State& state) {
  sqlite3_stmt* statement = Both().Prepare(kSelect);
  for (auto _ : state) {
    while (sqlite3_step(statement) == SQLITE_ROW) {
      for (int column : {0, 3}) benchmark::DoNotOptimize(sqlite3_column_int64(statement, column));
      benchmark::DoNotOptimize(sqlite3_column_double(statement, 4));
      for (int column : {1, 2, 5}) {
        benchmark::DoNotOptimize(sqlite3_column_text(statement, column));
        benchmark::DoNotOptimize(sqlite3_column_bytes(statement, column));
      }
    }
    sqlite3_reset(statement);
  }
  sqlite3_finalize(statement);
  state.SetItemsProcessed(state.iterations() * kRows);
}

void ReadRows(benchmark::State& state) {
  DbCursor cursor;
  DbText<12> id, code, quantity, price;
  DbText<30> name;
  _DatePacketS day;
  cursor.Open(Both().connection, u"SELECT ID,CODE,NAME,QTY,PRICE,DAY FROM ITEMS");
  cursor.Define(1, id, kFldNumber);
  cursor.Define(2, code);
  cursor.Define(3, name);
  cursor.Define(4, quantity, kFldNumber);
  cursor.Define(5, price, kFldDecimal);
  DbDefineF(cursor, 6, &day, 12, nullptr, kFldDate, nullptr);
  for (auto _ : state) {
    DbExecF(cursor);
    while (DbFetchF(cursor) == kSuccess) continue;
    if (DbRowsU(cursor) != kRows) state.SkipWithError("rows are missing");
  }
  state.SetItemsProcessed(state.iterations() * kRows);
}

// ---- Inserting

void InsertRowsPlain(benchmark::State& state) {
  sqlite3* plain = Both().plain;
  for (auto _ : state) {
    state.PauseTiming();
    sqlite3_exec(plain, "DELETE FROM ITEMS", nullptr, nullptr, nullptr);
    sqlite3_stmt* statement = Both().Prepare(kInsert);
    state.ResumeTiming();
    sqlite3_exec(plain, "BEGIN", nullptr, nullptr, nullptr);
    for (int i = 1; i <= kRows; ++i) {
      sqlite3_bind_int64(statement, 1, kFirstId + i);
      sqlite3_bind_text(statement, 2, "C1234567", -1, SQLITE_STATIC);
      sqlite3_bind_text(statement, 3, "Article number 1234567", -1, SQLITE_STATIC);
      sqlite3_bind_int64(statement, 4, 42);
      sqlite3_bind_double(statement, 5, 1234.25);
      sqlite3_bind_text(statement, 6, "2024-01-31 00:00:00", -1, SQLITE_STATIC);
      sqlite3_step(statement);
      sqlite3_reset(statement);
    }
    sqlite3_exec(plain, "COMMIT", nullptr, nullptr, nullptr);
    state.PauseTiming();
    sqlite3_finalize(statement);
    state.ResumeTiming();
  }
  state.SetItemsProcessed(state.iterations() * kRows);
}

// A number as a field holds it, counted up without a conversion that would be measured too.
void CountUp(char16_t* last_digit) {
  while (*last_digit == u'9') *last_digit-- = u'0';
  ++*last_digit;
}

void InsertRows(benchmark::State& state) {
  _DbConnectS* connection = Both().connection;
  for (auto _ : state) {
    state.PauseTiming();
    DbArgRunL(connection, u"DELETE FROM ITEMS", nullptr, nullptr);
    DbConnCommitF(connection);
    char16_t id[] = u"1000000";  // kFirstId
    _DatePacketS day{2024, 1, 31, 0, 0, 0};
    DbCursor cursor;
    cursor.Open(connection, u"INSERT INTO ITEMS VALUES(:1,:2,:3,:4,:5,:6)");
    cursor.Bind(u":1", id, kFldNumber);
    cursor.Bind(u":2", u"C1234567");
    cursor.Bind(u":3", u"Article number 1234567");
    cursor.Bind(u":4", u"42", kFldNumber);
    cursor.Bind(u":5", u"1234.25", kFldDecimal);
    DbBindF(cursor, u":6", kFldDate, &day, 12);
    ResultCode failures = kSuccess;
    state.ResumeTiming();
    for (int i = 1; i <= kRows; ++i) {
      CountUp(id + 6);
      failures |= DbExecF(cursor);
    }
    if (failures || DbConnCommitF(connection)) state.SkipWithError("not committed");
  }
  state.SetItemsProcessed(state.iterations() * kRows);
}

// ---- Texts that were used before

void RunKnownTextPlain(benchmark::State& state) {
  sqlite3_stmt* statement = Both().Prepare(kLookUp);
  for (auto _ : state) {
    sqlite3_bind_int64(statement, 1, 500);
    sqlite3_step(statement);
    benchmark::DoNotOptimize(sqlite3_column_text(statement, 0));
    sqlite3_reset(statement);
  }
  sqlite3_finalize(statement);
}

void RunKnownText(benchmark::State& state) {
  for (auto _ : state) {
    DbCursor cursor;
    DbText<30> name;
    cursor.Open(Both().connection, u"SELECT NAME FROM ITEMS WHERE ID=:ID");
    cursor.Bind(u":ID", u"500", kFldNumber);
    cursor.Define(1, name);
    if (DbFetchF(cursor)) state.SkipWithError("no row");
  }
}

BENCHMARK(ReadRowsPlain)->Unit(benchmark::kMillisecond);
BENCHMARK(ReadRows)->Unit(benchmark::kMillisecond);
BENCHMARK(RunKnownTextPlain);
BENCHMARK(RunKnownText);
BENCHMARK(InsertRowsPlain)->Unit(benchmark::kMillisecond);
BENCHMARK(InsertRows)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace siblings
