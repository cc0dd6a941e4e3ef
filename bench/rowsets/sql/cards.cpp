// Reading, saving and deleting lists and trees beside plain SQLite. The yardstick of a benchmark has its name
// with "Plain"; that of saving one changed detail is reading the tree.
#include <span>

#include "bench/rowsets/mixed_lines.h"

namespace {

using Row = std::vector<std::u16string>;

class Plain {
 public:
  Plain(sqlite3* database, const char* text) { sqlite3_prepare_v2(database, text, -1, &statement_, nullptr); }
  ~Plain() { sqlite3_finalize(statement_); }

  std::vector<Row> Run(std::span<const std::u16string> inputs = {}) {
    for (int i = 0; i < sqlite3_bind_parameter_count(statement_); ++i)
      sqlite3_bind_text16(statement_, i + 1, inputs[i].data(), static_cast<int>(2 * inputs[i].size()),
                          SQLITE_STATIC);
    std::vector<Row> rows;
    while (sqlite3_step(statement_) == SQLITE_ROW) {
      Row& row = rows.emplace_back(sqlite3_column_count(statement_));
      for (int i = 0; std::u16string & value : row)
        value = static_cast<const char16_t*>(sqlite3_column_text16(statement_, i++));
    }
    sqlite3_reset(statement_);
    return rows;
  }

 private:
  sqlite3_stmt* statement_;
};

void ReadLinesPlain(benchmark::State& state) {
  MixedLines lines(state.range(0), state.range(1));
  Plain masters(lines.plain, "SELECT * FROM M ORDER BY MID");
  Plain details(lines.plain,
                "SELECT DID,NAME,CITY,CODE,QTY,STOCK,PRICE,RATE,DAY,NOTE FROM D WHERE MID=? ORDER BY DID");
  Plain(lines.plain, "BEGIN").Run();  // otherwise each SELECT would lock the file anew
  for (auto _ : state) {
    std::vector<std::vector<Row>> below;
    for (const Row& master : masters.Run()) {
      if (state.range(1)) below.push_back(details.Run(master));
    }
  }
}

void ReadLines(benchmark::State& state) {
  MixedLines lines(state.range(0), state.range(1));
  for (auto _ : state) Require(state, lines.Read());
}

constexpr uint32_t kEach = 10'000;

std::u16string NewKey(uint32_t i) { return platform::Utf16(std::to_string(1'000'000 + i)); }

void SaveLinesPlain(benchmark::State& state) {
  MixedLines lines(2 * kEach, 0);
  std::vector<Row> rows = Plain(lines.plain, "SELECT * FROM M").Run();
  Plain update(
      lines.plain,
      "UPDATE M SET NAME=?2,CITY=?3,CODE=?4,QTY=?5,STOCK=?6,PRICE=?7,RATE=?8,DAY=?9,NOTE=?10 WHERE MID=?1");
  Plain remove(lines.plain, "DELETE FROM M WHERE MID=?"),
      insert(lines.plain, "INSERT INTO M VALUES(?,?,?,?,?,?,?,?,?,?)");
  std::vector<Row> added(rows.begin(), rows.begin() + kEach);
  for (uint32_t i = 0; i < kEach; ++i) {
    rows[i][2] = u"Elsewhere";
    added[i][0] = NewKey(i);
  }
  for (auto _ : state) {
    Plain(lines.plain, "BEGIN").Run();
    for (uint32_t i = 0; i < kEach; ++i) update.Run(rows[i]);
    for (uint32_t i = 0; i < kEach; ++i) remove.Run(rows[kEach + i]);
    for (const Row& row : added) insert.Run(row);
    Plain(lines.plain, "COMMIT").Run();
  }
}

void SaveLines(benchmark::State& state) {
  MixedLines lines(2 * kEach, 0);
  lines.Read();
  for (uint32_t i = 0; i < kEach; ++i) {
    GinstExSelLineF(lines.root, i + 1, 0, 0);
    FldChgValF(nullptr, lines.Field(u"M", u"CITY"), u"Elsewhere", true);
    GinstExSelLineF(lines.root, kEach + 1, 0, 0);
    FldChgValF(nullptr, lines.Field(u"M", u"MID"), NewKey(i).c_str(), true);  // a deleted line and a new one
    FldGrpSetAllValChgStateF(u"M", true);
    GinstMoveLineF(lines.root, kEach + 1, 2 * kEach);
  }
  for (auto _ : state) {
    Require(state, CardInstUpdateCardToDbF(lines.card, true));
    DbConnCommitF(DbDataConnH());
  }
}

void SaveOneDetail(benchmark::State& state) {
  MixedLines lines(1000, 10);
  lines.Read();
  for (auto _ : state) {
    GinstGetChildGInstH(lines.root, 0, 900, false, true);
    FldChgValF(nullptr, lines.Field(u"D", u"CITY"), u"Elsewhere", true);
    Require(state, CardInstIsModifiedB(lines.card) ? CardInstUpdateCardToDbF(lines.card, true) : kNotFound);
  }
}

void DeleteMasterPlain(benchmark::State& state) {
  MixedLines lines(1, 100'000);
  Plain(lines.plain, "PRAGMA foreign_keys=ON").Run();
  for (auto _ : state) {
    for (const char* text : {"BEGIN", "DELETE FROM D WHERE MID=1", "DELETE FROM M WHERE MID=1", "COMMIT"})
      Plain(lines.plain, text).Run();
  }
}

void DeleteMaster(benchmark::State& state) {
  MixedLines lines(1, 100'000, true);
  lines.Read();
  for (auto _ : state) {
    uint32_t answer;
    Require(state, CardInstDeleteCardFromDbF(lines.card, &answer, true));
    DbConnCommitF(DbDataConnH());
  }
}

void Sizes(benchmark::internal::Benchmark* run) {
  run->Args({50'000, 0})->Args({1000, 10})->Iterations(5)->Unit(benchmark::kMillisecond);
}
void Once(benchmark::internal::Benchmark* run) { run->Iterations(1)->Unit(benchmark::kMillisecond); }

BENCHMARK(ReadLinesPlain)->Apply(Sizes);
BENCHMARK(ReadLines)->Apply(Sizes);
BENCHMARK(SaveLinesPlain)->Apply(Once);
BENCHMARK(SaveLines)->Apply(Once);
BENCHMARK(SaveOneDetail)->Iterations(100)->Unit(benchmark::kMillisecond);
BENCHMARK(DeleteMasterPlain)->Apply(Once);
BENCHMARK(DeleteMaster)->Apply(Once);

}  // namespace
