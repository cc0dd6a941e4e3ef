// A row of ten mixed columns between a table and the fields of a group, beside plain SQLite. Each run moves
// kRows rows, so a count of instructions can be told by the row:
//
//   valgrind --tool=callgrind --toggle-collect='*ReadRows*' ...
#include <benchmark/benchmark.h>
#include <sqlite3.h>

#include <array>
#include <string>

#include "bench/scratch_drive.h"
#include "platform/code_page.h"
#include "siblings/database/test_hooks.h"
#include "tests/support/data_instance.h"
#include "tests/support/new_field.h"
#include "zqkrnl/db.h"
#include "zqkrnl/fldval.h"

namespace {

constexpr int kRows = 2000;

// A field to create and the value that InsertRows puts into it.
struct Column {
  NewField field;
  const char16_t* value;  // in program form
};
// The order is shared by the columns of CREATE TABLE, the placeholders of kInsert and the array
// Orders::fields. A new column has to be added at the same place in the table and in kInsert.
constexpr Column kColumns[] = {
    {{.name = u"ID", .type = kFldNumber, .size = 9}, u"104711"},
    {{.name = u"CODE", .size = 8}, u"C-104711"},
    {{.name = u"NAME", .size = 40}, u"Customer number 104711"},
    {{.name = u"STREET", .size = 40}, u"12 Harbour Road"},
    {{.name = u"CITY", .size = 30}, u"Edinburgh"},
    {{.name = u"NOTE", .size = 80}, u"Deliver to the back door before noon"},
    {{.name = u"PRICE", .type = kFldCurrency, .size = 12, .decimals = 2, .display_mask = u"###,###,###.##"},
     u"1234.5"},
    {{.name = u"TOTAL", .type = kFldDecimal, .size = 12, .decimals = 2, .display_mask = u"###,###,###.##"},
     u"-987654.32"},
    {{.name = u"ORDERED", .type = kFldDate}, u"2024/02/29"},
    {{.name = u"SENT", .type = kFldDateTime, .size = 19}, u"2024/03/01 13:45:31"},
};
// No columns are named, so the values go into the table by position, while the placeholders carry
// the names of the fields.
constexpr char16_t kInsert[] =
    u"INSERT INTO T VALUES(:ID,:CODE,:NAME,:STREET,:CITY,:NOTE,:PRICE,:TOTAL,:ORDERED,:SENT)";
constexpr char16_t kSelect[] = u"SELECT * FROM T";

// Sets up table, connection and fields. The body closes the connection at the end, before the
// members drive and instance are destroyed.
struct Orders {
  Orders() {
    siblings::DbRunScript(u"J:\\shop.db",
                          "CREATE TABLE T(ID INTEGER, CODE VARCHAR(8), NAME VARCHAR(40), STREET VARCHAR(40),"
                          " CITY VARCHAR(30), NOTE VARCHAR(80), PRICE DECIMAL(11,2), TOTAL DECIMAL(11,2),"
                          " ORDERED DATE, SENT DATETIME)");
    const _CatEntryS entry = siblings::DbMakeEntry(u"SHOP", u"J:\\shop.db");
    DbSetDataConnV(DbConnMakeH(&entry, nullptr));
    DbConnLogOnF(DbDataConnH());
    // fields[i] belongs to kColumns[i]; InsertRows relies on the equal index.
    for (size_t i = 0; i < fields.size(); ++i) fields[i] = AddField(kColumns[i].field);
  }
  ~Orders() { DbConnCloseF(DbDataConnH()); }

  // Static, but it needs a living Orders: the group G that it looks up is a matter of the running
  // kernel, not of an argument.
  static _FVSqlS* Open(const char16_t* text) {
    _FVSqlS* cursor;
    DbOpenGrpF(nullptr, text, KXGrp::FindGrpPo(u"G"), nullptr, 0, 0, false, kReportAlways, &cursor);
    return cursor;
  }

  DataInstance instance;
  ScratchDrive drive{u'J'};
  std::array<_FldS*, std::size(kColumns)> fields;
};

// Both answer how many rows went well.

[[gnu::noinline]] int InsertRows(const Orders& orders, _FVSqlS* cursor) {
  for (int row = 0; row < kRows; ++row) {
    for (size_t i = 0; i < orders.fields.size(); ++i) {
      // All ten values are set again for each row, though they never differ, so that the cost of
      // changing fields is in the measurement. On a refusal, row is the number of rows already
      // inserted.
      if (FldChgValF(nullptr, orders.fields[i], kColumns[i].value, true)) return row;
    }
    if (DbExecF(cursor)) return row;
  }
  return kRows;
}

// Kept out of line so that the pattern given to --toggle-collect finds a function of this name.
[[gnu::noinline]] int ReadRows(_FVSqlS* cursor) {
  int rows = 0;
  // Executing again starts the query anew for each pass. Fetching ends at the first result other
  // than kSuccess, so a failure shows as a count below kRows, which RowsIntoFields checks.
  DbExecF(cursor);
  while (DbFetchF(cursor) == kSuccess) ++rows;
  return rows;
}

void Fill(const Orders& orders) {
  InsertRows(orders, Orders::Open(kInsert));
  // RowsReadPlain reads through a connection of its own, which sees only committed rows.
  DbConnCommitF(DbDataConnH());
}

void RowsFromFields(benchmark::State& state) {
  const Orders orders;
  _FVSqlS* cursor = Orders::Open(kInsert);
  for (auto _ : state) {
    if (InsertRows(orders, cursor) != kRows) state.SkipWithError("a row was refused");
    // Takes the rows back, so that each pass inserts into an empty table. The rollback is part of
    // the measured time.
    DbConnRollbackF(DbDataConnH());
  }
  state.SetItemsProcessed(state.iterations() * kRows);
}

void RowsIntoFields(benchmark::State& state) {
  const Orders orders;
  Fill(orders);
  _FVSqlS* cursor = Orders::Open(kSelect);
  for (auto _ : state) {
    if (ReadRows(cursor) != kRows) state.SkipWithError("rows are missing");
  }
  state.SetItemsProcessed(state.iterations() * kRows);
}

void RowsReadPlain(benchmark::State& state) {
  const Orders orders;
  Fill(orders);
  sqlite3* database;
  sqlite3_stmt* statement;
  sqlite3_open((orders.drive / "shop.db").c_str(), &database);
  // Runs the very text that the kernel gets, turned into UTF-8 because sqlite3_prepare_v2 expects
  // it.
  sqlite3_prepare_v2(database, platform::Utf8(kSelect).c_str(), -1, &statement, nullptr);
  for (auto _ : state) {
    while (sqlite3_step(statement) == SQLITE_ROW) {
      for (int column = 0; column < std::ssize(kColumns); ++column)
        benchmark::DoNotOptimize(sqlite3_column_text(statement, column));
    }
    // Readies the statement to deliver all rows again in the next pass.
    sqlite3_reset(statement);
  }
  sqlite3_finalize(statement);
  sqlite3_close(database);
  state.SetItemsProcessed(state.iterations() * kRows);
}

BENCHMARK(RowsFromFields)->Unit(benchmark::kMillisecond);
BENCHMARK(RowsIntoFields)->Unit(benchmark::kMillisecond);
BENCHMARK(RowsReadPlain)->Unit(benchmark::kMillisecond);

}  // namespace
