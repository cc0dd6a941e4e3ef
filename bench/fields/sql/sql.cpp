// Joins and choice lists by SQL beside plain SQLite: each at most 2 times its time.
#include <benchmark/benchmark.h>
#include <sqlite3.h>

#include <string>

#include "bench/scratch_drive.h"
#include "siblings/database/test_hooks.h"
#include "tests/support/data_instance.h"
#include "tests/support/new_field.h"
#include "zqkrnl/zqkrnl.h"

namespace {

// Both counts are repeated in SQL: kJoins as the number of rows that Customers inserts, kChoices
// as the limit on ID in the two choice queries. Change them together.
constexpr int kJoins = 100'000, kChoices = 65'535;

// One database, open through the kernel and plainly.
struct Customers {
  // The table is made and filled before either connection opens. plain_text is the query prepared
  // on the plain one, for the benchmarks that step through statement themselves.
  explicit Customers(const char* plain_text) {
    siblings::DbRunScript(u"J:\\shop.db",
                          "CREATE TABLE C(ID INTEGER PRIMARY KEY, CODE VARCHAR(8), NAME VARCHAR(30));"
                          "WITH RECURSIVE N(I) AS (SELECT 1 UNION ALL SELECT I+1 FROM N WHERE I<100000)"
                          " INSERT INTO C SELECT I,'C'||I,'Customer number '||I FROM N");
    const _CatEntryS entry = siblings::DbMakeEntry(u"SHOP", u"J:\\shop.db");
    DbSetDataConnV(DbConnMakeH(&entry, nullptr));
    DbConnLogOnF(DbDataConnH());
    sqlite3_open((drive / "shop.db").c_str(), &plain);
    sqlite3_prepare_v2(plain, plain_text, -1, &statement, nullptr);
  }
  // The statement must be finalized before its connection is closed, and both connections are
  // closed before the members drive and instance are destroyed.
  ~Customers() {
    sqlite3_finalize(statement);
    sqlite3_close(plain);
    DbConnCloseF(DbDataConnH());
  }

  DataInstance instance{"MAXNBRCHOICE=100000"};
  ScratchDrive drive{u'J'};
  sqlite3* plain;
  sqlite3_stmt* statement;
};

void JoinsPlain(benchmark::State& state) {
  Customers customers("SELECT CODE,NAME FROM C WHERE ID=?");
  for (auto _ : state) {
    for (int id = 1; id <= kJoins; ++id) {
      sqlite3_bind_int(customers.statement, 1, id);
      // One step is enough, as ID is the primary key and finds at most one row. The columns are
      // read before the reset, which ends the life of their texts.
      sqlite3_step(customers.statement);
      for (int column : {0, 1}) benchmark::DoNotOptimize(sqlite3_column_text(customers.statement, column));
      sqlite3_reset(customers.statement);
    }
  }
  state.SetItemsProcessed(state.iterations() * kJoins);
}

void Joins(benchmark::State& state) {
  Customers customers("");
  _FldS* number = AddField({.name = u"ID", .type = kFldNumber, .size = 6});
  AddField({.name = u"CODE", .size = 8});
  _FldS* name = AddField({.name = u"NAME", .size = 30});
  FldSetJoinSqlCmdF(number, u"SELECT CODE,NAME INTO :G.CODE,:G.NAME FROM C WHERE ID=:G.ID");
  char16_t *typed, *found;
  // typed and found point at the fields' values. The loop writes each ID straight into typed,
  // without the cost of a change through the kernel, and the name is read through found.
  FldGetValF(number, &typed), FldGetValF(name, &found);
  for (auto _ : state) {
    for (int id = 1; id <= kJoins; ++id) {
      // Fills the six places from the right with leading zeros: 1234 becomes 001234. The largest
      // ID, 100000, just fits.
      for (int place = 5, rest = id; place >= 0; --place, rest /= 10)
        typed[place] = static_cast<char16_t>(u'0' + rest % 10);
      FldExecJoinF(nullptr, number, false);
    }
    // The last ID of a pass is 100,000, so its name must be there now. Comparing only the
    // beginning allows for anything that follows it in the field.
    if (!std::u16string_view(found).starts_with(u"Customer number 100000")) state.SkipWithError("no row");
  }
  state.SetItemsProcessed(state.iterations() * kJoins);
}

void ChoicesBySqlPlain(benchmark::State& state) {
  Customers customers("SELECT CODE,NAME FROM C WHERE ID<=65535");
  for (auto _ : state) {
    std::string list;
    while (sqlite3_step(customers.statement) == SQLITE_ROW) {
      for (int column : {0, 1}) {
        list += reinterpret_cast<const char*>(sqlite3_column_text(customers.statement, column));
        // Builds C1:Customer number 1,C2:Customer number 2, and so on, with a colon after the code
        // and a comma after the name.
        list += column ? ',' : ':';
      }
    }
    // Without the reset the next pass would not be sure to begin at the first row.
    sqlite3_reset(customers.statement);
    benchmark::DoNotOptimize(list);
  }
  state.SetItemsProcessed(state.iterations() * kChoices);
}

void ChoicesBySql(benchmark::State& state) {
  Customers customers("");
  _FldS* field = AddField({.type = kFldAlphanumericChoice});
  FldSetChoiceListSqlCmdF(field, u"SELECT CODE,NAME FROM C WHERE ID<=65535");
  for (auto _ : state) FldReadChoiceListF(field);
  const char16_t* list;
  FldGetChoiceListF(field, &list);
  // Counted once, after the timing, in the list that the last pass left.
  if (ChoiceGetNbOfChoiceU(list) != kChoices) state.SkipWithError("entries are missing");
  state.SetItemsProcessed(state.iterations() * kChoices);
}

BENCHMARK(JoinsPlain)->Unit(benchmark::kMillisecond);
BENCHMARK(Joins)->Unit(benchmark::kMillisecond);
BENCHMARK(ChoicesBySqlPlain)->Unit(benchmark::kMillisecond);
BENCHMARK(ChoicesBySql)->Unit(benchmark::kMillisecond);

}  // namespace
