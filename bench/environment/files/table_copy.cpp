// A million rows of six columns saved and restored, beside plain SQLite.
#include <benchmark/benchmark.h>
#include <sqlite3.h>

#include <cstdio>

#include "bench/scratch_drive.h"
#include "siblings/database/test_hooks.h"
#include "tests/support/data_instance.h"
#include "zqkrnl/file.h"
#include "zqkrnl/filedata.h"
#include "zqkrnl/mem.h"

namespace {

constexpr uint32_t kRows = 1'000'000, kInterval = 10'000;
constexpr int kColumns = 6;
constexpr const char16_t* kSpecification = u"LA020A020LN012D";
constexpr char kScript[] = R"(
  CREATE TABLE T (ID INTEGER, NAME VARCHAR(20), CITY VARCHAR(20), QTY INTEGER, PRICE NUMERIC(10,2), DAY DATE);
  CREATE TABLE U AS SELECT * FROM T;
  WITH RECURSIVE N(I) AS (SELECT 1 UNION ALL SELECT I + 1 FROM N WHERE I < 1000000)
  INSERT INTO T SELECT I, 'Customer ' || I, 'City ' || (I % 500), I % 1000, I % 9999 / 4.0,
                       datetime('2020-01-01', '+' || (I % 2000) || ' days') FROM N;)";

// One database for both, and a file of rows for each.
class Scene {
 public:
  Scene() {
    siblings::DbRunScript(u"D:\\db", kScript);
    const _CatEntryS entry = siblings::DbMakeEntry(u"BENCH", u"D:\\db");
    connection_ = DbConnMakeH(&entry, nullptr);
    DbConnLogOnF(connection_);
    FileCnvSpecStrToListV(kSpecification, &columns_);
    sqlite3_open((drive_ / "db").c_str(), &plain_);
  }
  ~Scene() {
    sqlite3_close(plain_);
    DbConnCloseF(connection_);
  }

  uint32_t Save() {
    _BufFileS* file = FileOpenFileExH(u"D:\\rows", kFileCreate, nullptr);
    uint32_t rows = 0;
    FileFetchDataF(connection_, file, u"SELECT * FROM T", kSpecification, nullptr, nullptr, nullptr, nullptr,
                   &rows);
    FileCloseFileF(file);
    return rows;
  }
  uint32_t Restore() {
    _BufFileS* file = FileOpenFileExH(u"D:\\rows", kFileRead, nullptr);
    uint32_t rows = 0;
    FileRestoreDataF(connection_, reinterpret_cast<FileReadFunc>(FileReadNByteF), file,
                     u"INSERT INTO U VALUES (:1,:2,:3,:4,:5,:6)", &columns_, false, false, nullptr, nullptr,
                     nullptr, nullptr, nullptr, &rows, kInterval);
    FileCloseFileF(file);
    return rows;
  }

  // Each value as the length of its text, and that text.
  uint32_t SavePlainly() {
    FILE* file = std::fopen((drive_ / "plain").c_str(), "wb");
    sqlite3_stmt* select = Prepare("SELECT * FROM T");
    uint32_t rows = 0;
    for (; sqlite3_step(select) == SQLITE_ROW; ++rows) {
      for (int column = 0; column < kColumns; ++column) {
        const unsigned char* text = sqlite3_column_text(select, column);
        const auto size = static_cast<uint8_t>(sqlite3_column_bytes(select, column));
        std::fwrite(&size, 1, 1, file);
        std::fwrite(text, 1, size, file);
      }
    }
    sqlite3_finalize(select);
    std::fclose(file);
    return rows;
  }
  uint32_t RestorePlainly() {
    FILE* file = std::fopen((drive_ / "plain").c_str(), "rb");
    sqlite3_stmt* insert = Prepare("INSERT INTO U VALUES (?,?,?,?,?,?)");
    char texts[kColumns][256];
    uint32_t rows = 0;
    for (uint32_t row = 0; row < kRows; ++row) {
      if (row % kInterval == 0) Run("BEGIN");
      for (int column = 0; column < kColumns; ++column) {
        const size_t size = std::fread(texts[column], 1, static_cast<uint8_t>(std::fgetc(file)), file);
        sqlite3_bind_text(insert, column + 1, texts[column], static_cast<int>(size), SQLITE_STATIC);
      }
      rows += sqlite3_step(insert) == SQLITE_DONE;
      sqlite3_reset(insert);
      if ((row + 1) % kInterval == 0) Run("COMMIT");
    }
    sqlite3_finalize(insert);
    std::fclose(file);
    return rows;
  }

 private:
  void Run(const char* text) { sqlite3_exec(plain_, text, nullptr, nullptr, nullptr); }
  sqlite3_stmt* Prepare(const char* text) {
    sqlite3_stmt* statement = nullptr;
    sqlite3_prepare_v2(plain_, text, -1, &statement, nullptr);
    return statement;
  }

  DataInstance instance_;
  ScratchDrive drive_{u'D'};
  _DbConnectS* connection_;
  _ListHeaderS columns_;
  sqlite3* plain_ = nullptr;
};

using Work = uint32_t (Scene::*)();

void Table(benchmark::State& state, Work before, Work measured) {
  Scene scene;
  if (before) (scene.*before)();
  for (auto _ : state) {
    if ((scene.*measured)() != kRows) state.SkipWithError("rows are missing");
  }
}
void Twice(benchmark::internal::Benchmark* run) { run->Unit(benchmark::kMillisecond)->Iterations(2); }
BENCHMARK_CAPTURE(Table, Save, nullptr, &Scene::Save)->Apply(Twice);
BENCHMARK_CAPTURE(Table, YardstickSteppedSelect, nullptr, &Scene::SavePlainly)->Apply(Twice);
BENCHMARK_CAPTURE(Table, Restore, &Scene::Save, &Scene::Restore)->Apply(Twice);
BENCHMARK_CAPTURE(Table, YardstickPreparedInsert, &Scene::SavePlainly, &Scene::RestorePlainly)->Apply(Twice);

}  // namespace
