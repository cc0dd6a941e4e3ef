// A blob of 1 MB through the repository and back. Yardstick: plain SQLite with the same chunks.
#include "siblings/blobs.h"
#include "bench/scratch_drive.h"

#include <benchmark/benchmark.h>
#include <sqlite3.h>

#include "siblings/database.h"
#include "siblings/database/test_hooks.h"
#include "tests/support/data_instance.h"

namespace {

using namespace siblings;

constexpr uint32_t kChunk = 4096, kChunks = 256;
const std::string kBytes(kChunk* kChunks, 'x');

struct Table {
  Table() { DbRunScript(u"D:\\blobs.db", "CREATE TABLE PARTS(SEQ INTEGER, DATA BLOB(4096));"); }
  ScratchDrive drive{u'D'};
};

void BlobThroughCursors(benchmark::State& state) {
  Table table;
  DataInstance instance;
  _CatEntryS entry = DbMakeEntry(u"BENCH", u"D:\\blobs.db", {});
  _DbConnectS* connection = DbConnMakeH(&entry, nullptr);
  DbConnLogOnF(connection);
  BlobHandle blob = BlobFromMemH(kBytes.data(), kBytes.size(), kBlobData, nullptr);
  for (auto _ : state) {
    DbCursor insert, select;
    insert.Open(connection, u"INSERT INTO PARTS VALUES(:1, :2)");
    select.Open(connection, u"SELECT DATA, SEQ FROM PARTS");
    ResultCode result = BlobToCursorF(blob, insert, 0, 0, u"1", u"2", kChunk);
    if (!result) BlobFreeF(BlobFromCursorH(select, 0, 0, &result));
    if (result) return state.SkipWithError("failed");
    DbConnRollbackF(connection);
  }
}
BENCHMARK(BlobThroughCursors)->Unit(benchmark::kMillisecond);

void PlainBlobThroughSqlite(benchmark::State& state) {
  Table table;
  sqlite3* database;
  sqlite3_stmt *insert, *select;
  sqlite3_open((table.drive / "blobs.db").c_str(), &database);
  sqlite3_prepare_v2(database, "INSERT INTO PARTS VALUES(?, ?)", -1, &insert, nullptr);
  sqlite3_prepare_v2(database, "SELECT DATA, SEQ FROM PARTS", -1, &select, nullptr);
  for (auto _ : state) {
    sqlite3_exec(database, "BEGIN", nullptr, nullptr, nullptr);
    for (uint32_t i = 0; i < kChunks; ++i) {
      sqlite3_bind_int(insert, 1, i + 1);
      sqlite3_bind_blob(insert, 2, &kBytes[i * kChunk], kChunk, SQLITE_STATIC);
      sqlite3_step(insert);
      sqlite3_reset(insert);
    }
    std::string bytes;
    while (sqlite3_step(select) == SQLITE_ROW)
      bytes.append(static_cast<const char*>(sqlite3_column_blob(select, 0)), kChunk);
    sqlite3_reset(select);
    sqlite3_exec(database, "ROLLBACK", nullptr, nullptr, nullptr);
  }
  sqlite3_finalize(insert);
  sqlite3_finalize(select);
  sqlite3_close(database);
}
BENCHMARK(PlainBlobThroughSqlite)->Unit(benchmark::kMillisecond);

}  // namespace
