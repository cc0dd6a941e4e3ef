// The standard forms beside their yardsticks. Nothing is painted.
//
//   moving to a record of 20 fields and 20 lines with a join each   at most 3 times plain SQLite
//   reading and saving a record of 10,000 lines                     at most 12 times one of 1,000
//   filling the selection buffer with 100,000 rows                  at most 1.5 times an instance without
//   form
//   a direct search over 100,000 rows that finds 100, or all        at most 2, or 3, times plain SQLite
#include "tests/program/records/standard_forms.h"

#include <benchmark/benchmark.h>
#include <sqlite3.h>

#include "bench/scratch_drive.h"
#include "environment/settings.h"
#include "platform/code_page.h"
#include "siblings/database.h"
#include "siblings/database/test_hooks.h"
#include "tests/support/data_instance.h"
#include "zqkrnl/macro.h"

using namespace siblings;

namespace {

constexpr char16_t kFile[] = u"J:\\orders.db";
constexpr int kMoreFields = 16, kMovedOrders = 100, kUsualLines = 20, kFoundOrders = 100'000;

struct Orders {
  Orders(int64_t orders, int64_t lines, bool with_card = false) {
    std::string script = kOrderTables;
    AddOrderGroups();
    for (int i = 0; i < kMoreFields; ++i) {
      const std::string name = 'F' + std::to_string(i);
      script += "ALTER TABLE ORDERS ADD " + name + " VARCHAR(10) DEFAULT 'text';";
      AddField({.group = u"V", .name = platform::Utf16(name).c_str(), .table = u"ORDERS"});
    }
    const auto up_to = [](int64_t last) {
      return "WITH RECURSIVE N(I) AS (SELECT 1 UNION ALL SELECT I+1 FROM N WHERE I<" + std::to_string(last) +
             ")";
    };
    script += up_to(orders) + "INSERT INTO ORDERS(SHOP,NO,NAME,PRICE) SELECT 'A',I,'N'||I,1.25 FROM N;";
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
    if (FormGetLineCountU(Program().list_form) != kUsualLines) state.SkipWithError("not read");
  }
}

// Copies every column of each row, and then calls `next`.
template <class Next>
void StepThrough(sqlite3_stmt* statement, int number, Next next) {
  char copy[64];
  if (number) sqlite3_bind_int(statement, 1, number);
  while (sqlite3_step(statement) == SQLITE_ROW) {
    for (int column = 0; column < sqlite3_column_count(statement); ++column) {
      const unsigned char* text = sqlite3_column_text(statement, column);
      memcpy(copy, text, sqlite3_column_bytes(statement, column));
      benchmark::DoNotOptimize(copy);
    }
    next();
  }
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
  sqlite3_bind_int(lines, 2, 1);
  sqlite3_exec(database, "BEGIN", nullptr, nullptr, nullptr);  // or each SELECT would lock the file anew
  int number = 0;
  for (auto _ : state) {
    number = number % kMovedOrders + 1;
    StepThrough(record, number, [] {});
    StepThrough(lines, number, [&] { StepThrough(join, 0, [] {}); });
  }
  for (sqlite3_stmt* statement : {record, lines, join}) sqlite3_finalize(statement);
  sqlite3_close(database);
}

void ReadLongRecord(benchmark::State& state) {
  Orders orders(1, state.range(0));
  for (auto _ : state) {
    if (CardHReadAllLineFromDbF() != state.range(0)) state.SkipWithError("not read");
  }
}

// A third of the lines is changed, a third deleted, and as many are new.
void EditLines(Form* list, uint32_t count) {
  _FldS *position = FldGrpFindFldH(u"H", u"POS"), *item = FldGrpFindFldH(u"H", u"ITEM");
  for (uint32_t line = count / 3 * 3; line > 0; line -= 3) {
    FormSelLineF(list, line, kFormWithoutEvents);
    FormDelCurLineF(list);
    FormSelLineF(list, line - 1, kFormWithoutEvents);
    FldChgValF(nullptr, item, u"ink", true);
    GinstAppendEmptyLineF(FormGetGInstH(list), kLineInserted);
    FldChgValF(nullptr, position, platform::Utf16(std::to_string(count + line)).c_str(), true);
  }
}

void SaveLongRecord(benchmark::State& state) {
  Orders orders(1, state.range(0));
  for (auto _ : state) {
    state.PauseTiming();
    DbConnRollbackF(DbDataConnH());
    EditLines(Program().list_form, CardHReadAllLineFromDbF());
    state.ResumeTiming();
    if (CardHUpdateAllLineInDbF()) state.SkipWithError("not saved");
  }
}

void FillSelectionBuffer(benchmark::State& state) {
  Orders orders(kFoundOrders, 0);
  SboxShowWndF(true);
  DbCursor cursor;
  cursor.Open(DbDataConnH(), CardVGetSelectInSBufPsz());
  for (auto _ : state) {
    if (CardVFillSBufF(cursor) != kFoundOrders) state.SkipWithError("not filled");
  }
}

void FillInstanceWithoutForm(benchmark::State& state) {
  Orders orders(kFoundOrders, 0);
  _GrpInstS* lines =
      GinstExCreateGInstH(u"LST", kHorizontalInstance, 0, false, kDefaultCacheSize, kDefaultCacheSize, 0);
  DbCursor cursor;
  cursor.Open(DbDataConnH(), CardVGetSelectInSBufPsz());
  for (auto _ : state) {
    GinstDelAllLineF(lines, kDropLinesSilently);
    DbExecF(cursor);
    while (DbFetchF(cursor) == kSuccess) GinstAppendLineF(lines, kLineUnchanged);
  }
}

// The argument is the number of rows that it finds.
const char* PatternFor(const benchmark::State& state) {
  return state.range(0) == kFoundOrders ? "N%" : "N%000";
}

void SearchDirectly(benchmark::State& state) {
  Orders orders(kFoundOrders, 0);
  _FldS* name = FldGrpFindFldH(u"V", u"NAME");
  const std::u16string pattern = platform::Utf16(PatternFor(state));
  for (auto _ : state) {
    FldChgValF(nullptr, name, pattern.c_str(), true);
    MacroExecDirectSearchV(name);
    if (SboxGetNbOfCardIdUl() != state.range(0)) state.SkipWithError("not found");
  }
}

void SearchInPlainSqlite(benchmark::State& state) {
  Orders orders(kFoundOrders, 0);
  std::string text = platform::Utf8(CardVGetSelectInSBufPsz()) + " WHERE ORDERS.NAME LIKE ?1" +
                     platform::Utf8(CardVGetOrderByPsz());
  text.erase(text.find(" INTO "), text.find(" FROM ") - text.find(" INTO "));
  sqlite3* database;
  sqlite3_open(platform::ToHostPath(kFile, platform::PathUse::kAsWritten).path.c_str(), &database);
  sqlite3_stmt* search;
  sqlite3_prepare_v2(database, text.c_str(), -1, &search, nullptr);
  sqlite3_bind_text(search, 1, PatternFor(state), -1, SQLITE_STATIC);
  for (auto _ : state) {
    std::vector<std::vector<std::u16string>> rows;
    while (sqlite3_step(search) == SQLITE_ROW) {
      std::vector<std::u16string>& row = rows.emplace_back();
      for (int column = 0; column < sqlite3_column_count(search); ++column)
        row.emplace_back(static_cast<const char16_t*>(sqlite3_column_text16(search, column)));
    }
    sqlite3_reset(search);
    if (std::ssize(rows) != state.range(0)) state.SkipWithError("not found");
  }
  sqlite3_finalize(search);
  sqlite3_close(database);
}

BENCHMARK(SearchDirectly)->Arg(100)->Arg(kFoundOrders)->Unit(benchmark::kMillisecond);
BENCHMARK(SearchInPlainSqlite)->Arg(100)->Arg(kFoundOrders)->Unit(benchmark::kMillisecond);
BENCHMARK(MoveToNextRecord)->ArgName("card")->Arg(0)->Arg(1)->Unit(benchmark::kMicrosecond);
BENCHMARK(MoveToNextRecordInPlainSqlite)->Unit(benchmark::kMicrosecond);
BENCHMARK(ReadLongRecord)->Arg(1'000)->Arg(10'000)->Unit(benchmark::kMillisecond);
BENCHMARK(SaveLongRecord)->Arg(1'000)->Arg(10'000)->Unit(benchmark::kMillisecond);
BENCHMARK(FillSelectionBuffer)->Unit(benchmark::kMillisecond);
BENCHMARK(FillInstanceWithoutForm)->Unit(benchmark::kMillisecond);

}  // namespace
