// 1,000 pictures of 50 KB from the repository: at most 2 times plain SQLite reading the chunks.
#include <benchmark/benchmark.h>
#include <sqlite3.h>

#include "bench/scratch_drive.h"
#include "siblings/database/test_hooks.h"
#include "tests/support/data_instance.h"
#include "tests/support/modules.h"
#include "zqkrnl/vlt.h"
#include "zqkrnl/vltblob.h"

namespace {

// Must agree with the I<1000 in kRows, as both benchmarks abort on another count.
constexpr uint32_t kPictures = 1000;
constexpr const char16_t* kPath = u"D:\\pictures.db";
// A picture has 12 chunks of 4096 bytes and one of 2048, which makes 51,200 bytes. The second
// statement takes its names from APPBLOB, so the first must have run.
constexpr char kRows[] = R"(
  WITH RECURSIVE N(I) AS (SELECT 1 UNION ALL SELECT I+1 FROM N WHERE I<1000)
    INSERT INTO APPBLOB SELECT 'SHOP','ART',2,'P'||(I*7919%100003),'A picture' FROM N;
  WITH RECURSIVE N(I) AS (SELECT 1 UNION ALL SELECT I+1 FROM N WHERE I<13)
    INSERT INTO APPBLOBDATA SELECT 'SHOP','ART',2,BLOBNAME,I,randomblob(CASE I WHEN 13 THEN 2048 ELSE 4096 END)
    FROM APPBLOB CROSS JOIN N)";

struct Repository {
  Repository() {
    const _CatEntryS entry = siblings::DbMakeEntry(u"PICTURES", kPath, u"CREATE=1");
    _DbConnectS* connection = DbConnMakeH(&entry, u"");
    // The order matters: the tables need the logged-on connection, and the script needs the
    // tables. The first failure ends the program.
    if (DbConnLogOnF(connection) || VltCreateTablesF(connection) ||
        !siblings::DbRunScript(kPath, kRows).empty())
      std::abort();
    DbSetVltConnV(connection);
  }
  // Declared before the instance, so the drive is there first and goes last. Both exist when the
  // constructor's body opens the database.
  ScratchDrive drive{u'D'};
  DataInstance instance;
};

void LoadPictures(benchmark::State& state) {
  const Repository repository;
  _ModuleS* module = ModuleOf(u"SHOP", u"ART");
  for (auto _ : state) {
    if (VltBlobModLoadAllFromVltF(module, nullptr, nullptr, 2, 0) || VltBlobGetCountU(0) != kPictures)
      std::abort();
    // Empties the store, so that the next round loads everything again and the count holds. This
    // is timed too.
    VltBlobDelAllV(0);
  }
}
BENCHMARK(LoadPictures)->Unit(benchmark::kMillisecond);

void PlainPicturesThroughSqlite(benchmark::State& state) {
  const Repository repository;
  sqlite3* database;
  sqlite3_stmt *rows, *chunks;
  sqlite3_open((repository.drive / "pictures.db").c_str(), &database);
  sqlite3_prepare_v2(database, "SELECT BLOBNAME FROM APPBLOB ORDER BY BLOBNAME, LANGUE", -1, &rows, nullptr);
  sqlite3_prepare_v2(
      database,
      "SELECT BLOBDATA FROM APPBLOBDATA WHERE APPSYSTNAME='SHOP' AND MODNAME='ART' AND LANGUE=2 "
      "AND BLOBNAME=? ORDER BY BLOBSEQNO",
      -1, &chunks, nullptr);
  for (auto _ : state) {
    std::vector<std::string> pictures;
    while (sqlite3_step(rows) == SQLITE_ROW) {
      // The column's value is unprotected, which SQLite allows to be passed straight to a bind.
      sqlite3_bind_value(chunks, 1, sqlite3_column_value(rows, 0));
      std::string& bytes = pictures.emplace_back();
      while (sqlite3_step(chunks) == SQLITE_ROW) {
        const auto* chunk = static_cast<const char*>(sqlite3_column_blob(chunks, 0));
        // The chunk's pointer is valid only until the next step, so the bytes are copied at once.
        bytes.append(chunk, sqlite3_column_bytes(chunks, 0));
      }
      // SQLite refuses to bind the next name to a statement that was stepped and not reset.
      sqlite3_reset(chunks);
    }
    sqlite3_reset(rows);
    if (pictures.size() != kPictures) std::abort();
  }
  // Both statements must go before the close, which fails while any are left.
  sqlite3_finalize(rows);
  sqlite3_finalize(chunks);
  sqlite3_close(database);
}
BENCHMARK(PlainPicturesThroughSqlite)->Unit(benchmark::kMillisecond);

}  // namespace
