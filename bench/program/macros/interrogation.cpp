// The rows of a query of six columns.
//
//   1,000,000 of them into a file      at most 2.5 times plain SQLite stepping with fwrite of the same bytes
//   the first page in the window       at most 1.5 times that of 1,000 rows
#include <benchmark/benchmark.h>
#include <sqlite3.h>

#include <cstdio>

#include "bench/scratch_drive.h"
#include "resources/sql_macros.h"
#include "tests/support/data_instance.h"
#include "tests/support/database_witness.h"
#include "tests/support/desktop_driver.h"
#include "tests/support/window.h"
#include "zqkrnl/macrosql.h"
#include "zqkrnl/prg.h"
#include "zqkrnl/vsw.h"

namespace {

using namespace platform;
using namespace platform::driver;

// Times a query sent to a file or a window, and plain SQLite writing such a file as the yardstick.
// Table fills a database on a scratch drive and logs on to it; its SendTo() opens the cursor and
// answers the dialog by queued steps. Both file benchmarks report the size of their file, which
// shows whether they wrote equally much.
constexpr char16_t kQuery[] = u"SELECT * FROM T";
// Column widths in characters. With one more place after each column and the line feed, a row has
// 101 + 6 + 1 = 108 characters or 216 bytes, so a million rows make 216,000,000 bytes.
constexpr size_t kWidths[] = {12, 30, 20, 8, 12, 19};

// Unlike assert, this also evaluates its argument in release builds, which matters because the
// callers put the calls themselves inside it.
void Require(bool holds) {
  if (!holds) std::abort();
}

struct Table {
  explicit Table(int64_t rows) {
    // An empty result means success. The recursive query counts from 1 to rows; row 3 becomes
    // "Customer 3" with a sum of 0.75.
    Require(siblings::DbRunScript(
                u"Q:\\data.db",
                "CREATE TABLE T(ID INTEGER,NAME VARCHAR(30),CITY VARCHAR(20),ZIP VARCHAR(8),SUM "
                "DECIMAL(10,2),DAY DATE);"
                "INSERT INTO T WITH RECURSIVE N(I) AS (SELECT 1 UNION ALL SELECT I+1 FROM N WHERE I<" +
                    std::to_string(rows) +
                    ") SELECT I,'Customer '||I,'Lyon','69005',I/4.0,'2024-01-31' FROM N")
                .empty());
    const _CatEntryS entry = siblings::DbMakeEntry(u"BENCH", u"Q:\\data.db");
    DbSetDataConnV(DbConnMakeH(&entry, nullptr));
    Require(DbConnLogOnF(DbDataConnH()) == kSuccess);
  }
  void SendTo(int32_t button) const {
    _FVSqlS* cursor = nullptr;
    DbOpenF(DbDataConnH(), kQuery, 0, 0, kReportAlways, &cursor);
    // The steps must be waiting before the next call opens the dialog, since they are what works
    // its controls.
    QueueSteps({step::Press(button), step::SetText(kDestinationPath, u"Q:\\rows"), step::Press(IDOK)});
    Require(MacroOpenInterrogWndF(cursor, kQuery, u"Rows") == kSuccess);
  }

  // Members are destroyed in reverse order, so the instance goes while the drive with its database
  // still exists.
  ScratchDrive drive{u'Q'};
  DataInstance instance;
};

void QueryIntoAFile(benchmark::State& state) {
  const Table table(state.range());
  for (auto _ : state) {
    table.SendTo(kToFileButton);
    state.counters["bytes"] = static_cast<double>(std::filesystem::file_size(table.drive / "rows"));
    std::filesystem::remove(table.drive / "rows");
  }
}
BENCHMARK(QueryIntoAFile)->Arg(1'000'000)->Iterations(1)->Unit(benchmark::kMillisecond);

void QueryIntoAFileWithPlainSqlite(benchmark::State& state) {
  const Table table(state.range());
  sqlite3* database;
  sqlite3_open((table.drive / "data.db").c_str(), &database);
  for (auto _ : state) {
    sqlite3_stmt* statement;
    sqlite3_prepare_v2(database, "SELECT * FROM T", -1, &statement, nullptr);
    FILE* file = std::fopen((table.drive / "rows").c_str(), "wb");
    std::u16string line;
    while (sqlite3_step(statement) == SQLITE_ROW) {
      // Clearing keeps the memory, so later rows need no new allocation.
      line.clear();
      for (int column = 0; column < std::ssize(kWidths); ++column) {
        const size_t start = line.size();
        // Appending needs a text that is not null; the script gives each column a value.
        line += static_cast<const char16_t*>(sqlite3_column_text16(statement, column));
        // Pads with blanks to the width and one more: the ID 7 takes 13 characters.
        line.resize(start + kWidths[column] + 1, u' ');
      }
      // The extra blank of the last column gives its place to the carriage return.
      line.back() = u'\r';
      line += u'\n';
      std::fwrite(line.data(), sizeof(char16_t), line.size(), file);
    }
    std::fclose(file);
    sqlite3_finalize(statement);
    state.counters["bytes"] = static_cast<double>(std::filesystem::file_size(table.drive / "rows"));
    std::filesystem::remove(table.drive / "rows");
  }
  sqlite3_close(database);
}
BENCHMARK(QueryIntoAFileWithPlainSqlite)->Arg(1'000'000)->Iterations(1)->Unit(benchmark::kMillisecond);

void FirstPageOfAQuery(benchmark::State& state) {
  const Table table(state.range());
  const Handle client = CreateTestWindow({.place = {0, 0, 1000, 700}});
  PrgSetClientWndV(client);
  for (auto _ : state) {
    table.SendTo(kToWindowButton);
    // Handling the waiting messages belongs to the measured time, as the window's first page is
    // part of the result.
    Pump();
    // Finds the window by the title that SendTo() gave it and closes it, so that the next pass
    // starts without it.
    Require(VswDelVsEdtF(VswFindVsEdtH(Find({.text = u"Rows"}))) == kSuccess);
  }
  DestroyWindow(client);
}
BENCHMARK(FirstPageOfAQuery)->Arg(1000)->Arg(1'000'000)->Iterations(20)->Unit(benchmark::kMillisecond);

}  // namespace
