// Searching 100,000 records, and moving to a record of 20 fields and 20 lines with a join each, beside plain
// SQLite. Nothing is painted.
#include "tests/program/records/standard_forms.h"

#include <benchmark/benchmark.h>
#include <sqlite3.h>

#include "bench/scratch_drive.h"
#include "environment/settings.h"
#include "platform/code_page.h"
#include "siblings/database.h"
#include "tests/support/data_instance.h"
#include "tests/support/database_witness.h"
#include "zqkrnl/macro.h"

using namespace siblings;

namespace {

constexpr char16_t kFile[] = u"J:\\orders.db";
constexpr int kMoreFields = 16, kMovedOrders = 100, kUsualLines = 20, kFoundOrders = 100'000;

// Makes the database, connects to it, starts the forms and finds all orders, so that each
// benchmark begins with a filled list. The drive and the instance are members, so they exist
// before the constructor's body runs the script and outlast the destructor's body.
struct Orders {
  Orders(int64_t orders, int64_t lines, bool with_card = false) {
    std::string script = kOrderTables;
    AddOrderGroups();
    for (int i = 0; i < kMoreFields; ++i) {
      const std::string name = 'F' + std::to_string(i);
      // The default gives every F column a value, so the INSERT below need not name them.
      script += "ALTER TABLE ORDERS ADD " + name + " VARCHAR(10) DEFAULT 'text';";
      AddField({.group = u"V", .name = platform::Utf16(name).c_str(), .table = u"ORDERS"});
    }
    const auto up_to = [](int64_t last) {
      return "WITH RECURSIVE N(I) AS (SELECT 1 UNION ALL SELECT I+1 FROM N WHERE I<" + std::to_string(last) +
             ")";
    };
    // Order 7 becomes 'A', 7, 'N7', 1.25. Each name starts with N, so kPattern finds them all.
    script += up_to(orders) + "INSERT INTO ORDERS(SHOP,NO,NAME,PRICE) SELECT 'A',I,'N'||I,1.25 FROM N;";
    // There is no join condition: 100 orders and 20 numbers give 2,000 lines.
    if (lines) script += up_to(lines) + "INSERT INTO LINES SELECT 'A',NO,I,'pen' FROM ORDERS,N;";
    DbRunScript(kFile, script + "INSERT INTO ITEMS VALUES('pen','Pen')");
    const _CatEntryS entry = DbMakeEntry(u"SHOP", kFile);
    DbSetDataConnV(DbConnMakeH(&entry, nullptr));
    DbConnLogOnF(DbDataConnH());

    AddField({.group = u"H", .name = u"LABEL", .table = u"", .column = u""});
    FldSetFldAttrF(FldGrpFindFldH(u"H", u"ITEM"), kAttrJoin);
    FldSetJoinSqlCmdF(FldGrpFindFldH(u"H", u"ITEM"),
                      u"SELECT LABEL INTO :H.LABEL FROM ITEMS WHERE ITEM=:H.ITEM");
    if (with_card) AddOrderCard();
    CurrentSettings().most_rows = 0;
    window = StartStandardForms();
    FindAllOrders();
  }
  ~Orders() {
    // Whatever still uses the connection goes first: the window, then the cursors, then the
    // connection itself.
    platform::DestroyWindow(window);
    CardCloseStdCursorsV();
    DbConnCloseF(DbDataConnH());
  }

  DataInstance instance;
  ScratchDrive drive{u'J'};
  WindowHandle window;
};

void MoveToNextRecord(benchmark::State& state) {
  Orders orders(kMovedOrders, kUsualLines, state.range(0));
  for (auto _ : state) {
    SboxSelLineF(SboxGetCurPosUl() % kMovedOrders + 1);
    // Without this check a move that reads nothing would count as a fast one.
    if (FormGetLineCountU(Program().list_form) != kUsualLines) state.SkipWithError("not read");
  }
}

// Copies every column of each row, and calls `next` after each row.
template <class Next>
void StepThrough(sqlite3_stmt* statement, int number, Next next) {
  char copy[64];
  // Zero stands for a statement without parameters, such as the join.
  if (number) sqlite3_bind_int(statement, 1, number);
  while (sqlite3_step(statement) == SQLITE_ROW) {
    for (int column = 0; column < sqlite3_column_count(statement); ++column) {
      // The text is asked for before its length, as SQLite converts numbers to text here and then
      // counts the bytes of that text.
      const unsigned char* text = sqlite3_column_text(statement, column);
      memcpy(copy, text, sqlite3_column_bytes(statement, column));
      benchmark::DoNotOptimize(copy);
    }
    next();
  }
  // A reset keeps the bindings, so ?2 of the lines is bound only once.
  sqlite3_reset(statement);
}

void MoveToNextRecordInPlainSqlite(benchmark::State& state) {
  Orders orders(kMovedOrders, kUsualLines);
  sqlite3* database;
  sqlite3_open(platform::ToHostPath(kFile, platform::PathUse::kAsWritten).path.c_str(), &database);
  const auto prepare = [&](const char* text) {
    sqlite3_stmt* statement;
    sqlite3_prepare_v2(database, text, -1, &statement, nullptr);
    return statement;
  };
  sqlite3_stmt* record = prepare("SELECT * FROM ORDERS WHERE ROWID=?1");
  sqlite3_stmt* lines =
      prepare("SELECT POS,ITEM FROM LINES WHERE SHOP='A' AND (NO=?1 OR (?2=0 AND NO IS NULL)) ORDER BY POS");
  sqlite3_stmt* join = prepare("SELECT LABEL FROM ITEMS WHERE ITEM='pen'");
  // With ?2 at 1, the branch for lines without a number is off.
  sqlite3_bind_int(lines, 2, 1);
  // Otherwise each SELECT would lock the file anew.
  sqlite3_exec(database, "BEGIN", nullptr, nullptr, nullptr);
  int number = 0;
  for (auto _ : state) {
    number = number % kMovedOrders + 1;
    StepThrough(record, number, [] {});
    // The join runs once for each line while the lines are still being stepped through, so a
    // record takes 1 + 1 + 20 = 22 runs of a statement.
    StepThrough(lines, number, [&] { StepThrough(join, 0, [] {}); });
  }
  // SQLite refuses to close a connection that still has statements.
  for (sqlite3_stmt* statement : {record, lines, join}) sqlite3_finalize(statement);
  sqlite3_close(database);
}

constexpr char kPattern[] = "N%";

void SearchDirectly(benchmark::State& state) {
  Orders orders(kFoundOrders, 0);
  _FldS* name = FldGrpFindFldH(u"V", u"NAME");
  const std::u16string pattern = platform::Utf16(kPattern);
  for (auto _ : state) {
    FldChgValF(nullptr, name, pattern.c_str(), true);
    MacroExecDirectSearchV(name);
    if (SboxGetNbOfCardIdUl() != kFoundOrders) state.SkipWithError("not found");
  }
}

void SearchInPlainSqlite(benchmark::State& state) {
  Orders orders(kFoundOrders, 0);
  std::string text = platform::Utf8(CardVGetSelectInSBufPsz()) + " WHERE ORDERS.NAME LIKE ?1" +
                     platform::Utf8(CardVGetOrderByPsz());
  // Cuts the host variables out: SELECT A INTO :B FROM T becomes SELECT A FROM T. Both positions
  // are found before anything is erased. Without an INTO part, erase would throw.
  text.erase(text.find(" INTO "), text.find(" FROM ") - text.find(" INTO "));
  sqlite3* database;
  sqlite3_open(platform::ToHostPath(kFile, platform::PathUse::kAsWritten).path.c_str(), &database);
  sqlite3_stmt* search;
  sqlite3_prepare_v2(database, text.c_str(), -1, &search, nullptr);
  sqlite3_bind_text(search, 1, kPattern, -1, SQLITE_STATIC);
  for (auto _ : state) {
    // Made anew in each pass, so that building and freeing the rows counts in the time.
    std::vector<std::vector<std::u16string>> rows;
    while (sqlite3_step(search) == SQLITE_ROW) {
      std::vector<std::u16string>& row = rows.emplace_back();
      for (int column = 0; column < sqlite3_column_count(search); ++column)
        row.emplace_back(static_cast<const char16_t*>(sqlite3_column_text16(search, column)));
    }
    sqlite3_reset(search);
    if (std::ssize(rows) != kFoundOrders) state.SkipWithError("not found");
  }
  sqlite3_finalize(search);
  sqlite3_close(database);
}

BENCHMARK(SearchDirectly)->Unit(benchmark::kMillisecond);
BENCHMARK(SearchInPlainSqlite)->Unit(benchmark::kMillisecond);
BENCHMARK(MoveToNextRecord)->ArgName("card")->Arg(0)->Arg(1)->Unit(benchmark::kMicrosecond);
BENCHMARK(MoveToNextRecordInPlainSqlite)->Unit(benchmark::kMicrosecond);

}  // namespace
