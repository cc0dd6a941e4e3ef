// Fetching 100,000 rows of ten columns from a server, and inserting 10,000, beside bare ODBC with the same
// settings.
#include <benchmark/benchmark.h>

#include <algorithm>

#include "siblings/database.h"
#include "siblings/database/odbc.h"
#include "tests/support/cluster.h"
#include "zqkrnl/mis.h"

namespace siblings {
namespace {

constexpr int kFetched = 100'000, kInserted = 10'000, kColumns = 10;
constexpr char kTables[] = R"(
CREATE TABLE ITEMS(ID INTEGER, CODE VARCHAR(12), NAME VARCHAR(30), CITY VARCHAR(30), NOTE VARCHAR(30), QTY INTEGER,
                   STOCK INTEGER, PRICE NUMERIC(10,2), COST NUMERIC(10,2), DAY DATE);
CREATE TABLE COPIES(LIKE ITEMS);
INSERT INTO ITEMS SELECT I,'C'||I,'Article number '||I,'Lyon','Sold by the dozen',I%100,I%1000,I*0.25,I*0.1,'2024-01-31'
  FROM generate_series(1,100000) I)";
constexpr char16_t kSelect[] = u"SELECT ID,CODE,NAME,CITY,NOTE,QTY,STOCK,PRICE,COST,DAY FROM ITEMS";
constexpr struct {
  uint32_t type;
  const char16_t* text;
} kRow[kColumns] = {{kFldNumber, u"1234567"},
                    {kFldAlphanumeric, u"C1234567"},
                    {kFldAlphanumeric, u"Article number 1234567"},
                    {kFldAlphanumeric, u"Lyon"},
                    {kFldAlphanumeric, u"Sold by the dozen"},
                    {kFldNumber, u"42"},
                    {kFldNumber, u"900"},
                    {kFldDecimal, u"1234.25"},
                    {kFldDecimal, u"99.9"},
                    {kFldDate, u"2024-01-31"}};

// One database for all measurements, open through the kernel and through bare ODBC.
struct Connections {
  Cluster cluster;
  PlainConnection plain{cluster, "postgres"};
  SQLHANDLE environment = nullptr, bare = nullptr;
  _DbConnectS* ours;

  Connections() {
    MisInitTaskH(nullptr, nullptr, nullptr);
    _CatEntryS entry{};
    cluster.PointAt("postgres", entry);
    ours = DbConnMakeH(&entry, nullptr);
    if (!plain.Run(kTables).empty() || DbConnLogOnF(ours) || !ConnectBare()) std::abort();
  }
  bool ConnectBare() {
    std::string password = cluster.Password();
    password.insert(password.find('}'), 1, '}');
    const std::u16string text =
        std::u16string(kOdbcSettings) +
        platform::Utf16("DRIVER={PostgreSQL Unicode};DATABASE=postgres;SERVER=" + cluster.Folder() +
                        ";UID=zq;PWD={" + password + "}");
    Odbc().SQLAllocHandle(SQL_HANDLE_ENV, nullptr, &environment);
    Odbc().SQLSetEnvAttr(environment, SQL_ATTR_ODBC_VERSION, OdbcNumber(SQL_OV_ODBC3), 0);
    Odbc().SQLAllocHandle(SQL_HANDLE_DBC, environment, &bare);
    return SQL_SUCCEEDED(Odbc().SQLDriverConnectW(bare, nullptr, OdbcText(text.c_str()), SQL_NTS, nullptr, 0,
                                                  nullptr, SQL_DRIVER_NOPROMPT));
  }
  SQLHANDLE PrepareBare(const char16_t* text) {
    SQLHANDLE statement = nullptr;
    Odbc().SQLAllocHandle(SQL_HANDLE_STMT, bare, &statement);
    Odbc().SQLPrepareW(statement, OdbcText(text), SQL_NTS);
    return statement;
  }
};
Connections& All() {
  static Connections connections;
  return connections;
}

// ---- Fetching

void ServerFetchBareOdbc(benchmark::State& state) {
  SQLHANDLE statement = All().PrepareBare(kSelect);
  char16_t values[kColumns][31];
  SQLLEN sizes[kColumns];
  for (SQLUSMALLINT i = 0; i < kColumns; ++i)
    Odbc().SQLBindCol(statement, i + 1, SQL_C_WCHAR, values[i], sizeof values[i], &sizes[i]);
  for (auto _ : state) {
    int rows = 0;
    Odbc().SQLExecute(statement);
    while (Odbc().SQLFetch(statement) == SQL_SUCCESS) ++rows;
    Odbc().SQLFreeStmt(statement, SQL_CLOSE);
    if (rows != kFetched) state.SkipWithError("rows are missing");
  }
  Odbc().SQLFreeHandle(SQL_HANDLE_STMT, statement);
}

void ServerFetch(benchmark::State& state) {
  DbCursor cursor;
  DbText<30> values[kColumns];
  cursor.Open(All().ours, kSelect);
  for (uint32_t i = 0; i < kColumns; ++i) cursor.Define(i + 1, values[i], kRow[i].type);
  for (auto _ : state) {
    DbExecF(cursor);
    while (DbFetchF(cursor) == kSuccess) continue;
    if (DbRowsU(cursor) != kFetched) state.SkipWithError("rows are missing");
  }
}

// ---- Inserting

template <class Insert>
void MeasureInserts(benchmark::State& state, Insert insert_all) {
  All().plain.Run("TRUNCATE COPIES");
  for (auto _ : state) insert_all();
  if (All().plain.Run("SELECT COUNT(*) FROM COPIES")[0] != std::to_string(state.iterations() * kInserted))
    state.SkipWithError("rows are missing");
}

void ServerInsertBareOdbc(benchmark::State& state) {
  SQLHANDLE statement = All().PrepareBare(u"INSERT INTO COPIES VALUES(?,?,?,?,?,?,?,?,?,?)");
  for (SQLUSMALLINT i = 0; i < kColumns; ++i) {
    Odbc().SQLBindParameter(statement, i + 1, SQL_PARAM_INPUT, SQL_C_WCHAR, SQL_WVARCHAR, 0, 0,
                            OdbcText(kRow[i].text), 0, nullptr);
  }
  MeasureInserts(state, [&] {
    Odbc().SQLSetConnectAttrW(All().bare, SQL_ATTR_AUTOCOMMIT, OdbcNumber(SQL_AUTOCOMMIT_OFF), 0);
    for (int row = 0; row < kInserted; ++row) Odbc().SQLExecute(statement);
    Odbc().SQLEndTran(SQL_HANDLE_DBC, All().bare, SQL_COMMIT);
    Odbc().SQLSetConnectAttrW(All().bare, SQL_ATTR_AUTOCOMMIT, OdbcNumber(SQL_AUTOCOMMIT_ON), 0);
  });
  Odbc().SQLFreeHandle(SQL_HANDLE_STMT, statement);
}

void ServerInsert(benchmark::State& state) {
  DbCursor cursor;
  const _DatePacketS day{2024, 1, 31, 0, 0, 0};
  cursor.Open(All().ours, u"INSERT INTO COPIES VALUES(:0,:1,:2,:3,:4,:5,:6,:7,:8,:DAY)");
  for (int i = 0; i < kColumns - 1; ++i)
    cursor.Bind(platform::Utf16(std::to_string(i)).c_str(), kRow[i].text, kRow[i].type);
  DbBindF(cursor, u":DAY", kFldDate, &day, sizeof day);
  MeasureInserts(state, [&] {
    for (int row = 0; row < kInserted; ++row) DbExecF(cursor);
    DbConnCommitF(All().ours);
  });
}

// Reports the best of five runs. They are timed by the clock on the wall, since the server works in another
// process.
void BestOfFive(benchmark::internal::Benchmark* benchmark) {
  benchmark->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(1)->Repetitions(5);
  benchmark->ComputeStatistics("best",
                               [](const std::vector<double>& times) { return std::ranges::min(times); });
  benchmark->DisplayAggregatesOnly();
}

BENCHMARK(ServerFetchBareOdbc)->Apply(BestOfFive);
BENCHMARK(ServerFetch)->Apply(BestOfFive);
BENCHMARK(ServerInsertBareOdbc)->Apply(BestOfFive);
BENCHMARK(ServerInsert)->Apply(BestOfFive);

}  // namespace
}  // namespace siblings
