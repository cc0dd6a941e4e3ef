// A card of 1,000 lines with 100 details each, of which one is changed: asking whether it is modified, saving
// and resetting take at most a hundredth of the time of reading it.
#include <benchmark/benchmark.h>

#include "bench/scratch_drive.h"
#include "siblings/database/test_hooks.h"
#include "tests/support/data_instance.h"
#include "tests/support/new_field.h"
#include "zqkrnl/cardinst.h"
#include "zqkrnl/fldval.h"
#include "zqkrnl/ginst.h"

namespace {

struct LargeCard {
  LargeCard() {
    siblings::DbRunScript(u"J:\\shop.db", R"(
CREATE TABLE M(MNO INTEGER PRIMARY KEY, NAME VARCHAR(10));
CREATE TABLE D(MNO INTEGER, DNO INTEGER, NAME VARCHAR(10), PRIMARY KEY(MNO,DNO));
WITH RECURSIVE N(I) AS (SELECT 1 UNION ALL SELECT I+1 FROM N WHERE I<1000) INSERT INTO M SELECT I,'M'||I FROM N;
INSERT INTO D SELECT A.MNO,B.MNO,B.NAME FROM M A,M B WHERE B.MNO<=100)");
    const _CatEntryS entry = siblings::DbMakeEntry(u"SHOP", u"J:\\shop.db");
    DbSetDataConnV(DbConnMakeH(&entry, nullptr));
    DbConnLogOnF(DbDataConnH());

    _CardDefS* definition;
    CardDefCreateCardF(ModuleNamed(), u"Large", kDeleteByStatement, &definition);
    _CardGrpS* father = nullptr;
    // The first round makes M without a father and leaves it in `father`, so the second puts D
    // below it. The order of the two pairs is therefore the order of the levels.
    for (auto [table, key] : {std::pair{u"M", u"MNO"}, {u"D", u"DNO"}}) {
      AddField({.group = table,
                .name = key,
                .type = kFldNumber,
                .size = 5,
                .attributes = kAttrKey,
                .table = table});
      // After the last round this is NAME of D, the field that the save changes.
      detail_name = AddField({.group = table, .name = u"NAME", .table = table});
      CardGrpCreateCardGrpF(definition, father, KXGrp::FindGrpPo(table), kHorizontalInstance,
                            kGinstDbBound | kGinstKeepsDbValues, false, false, false, kDefaultCacheSize,
                            kDefaultCacheSize, nullptr, 0, &father);
    }
    CardDefBuildSqlCmdF(definition, false);
    card = CardInstCreateH(definition);
  }
  ~LargeCard() {
    // The card goes before the connection it was read through.
    CardInstDelCardInstF(card);
    DbConnCloseF(DbDataConnH());
  }

  DataInstance instance;
  ScratchDrive drive{u'J'};
  _CardInstS* card;
  _FldS* detail_name;
};

void ReadLargeCard(benchmark::State& state) {
  LargeCard large;
  for (auto _ : state) {
    if (CardInstReadCardFromDbF(large.card, false, false)) state.SkipWithError("not read");
  }
}

// The last detail of the last line, so that no search ends early.
void SaveOneDetailOfLargeCard(benchmark::State& state) {
  LargeCard large;
  CardInstReadCardFromDbF(large.card, false, false);
  GinstSelLineF(GinstGetChildGInstH(CardInstGetRootGInstH(large.card), 0, 1000, false, true), 100);
  bool is_odd = false;
  for (auto _ : state) {
    // The value has to differ from the saved one in each pass, or there would be nothing to save:
    // M100, odd, even, odd.
    is_odd = !is_odd;
    FldChgValF(nullptr, large.detail_name, is_odd ? u"odd" : u"even", true);
    // Checked from left to right: modified before the save, a result of zero from it, and no
    // longer modified after it.
    if (!CardInstIsModifiedB(large.card) || CardInstUpdateCardToDbF(large.card, false) ||
        CardInstIsModifiedB(large.card)) {
      state.SkipWithError("not saved");
    }
  }
}

BENCHMARK(ReadLargeCard)->Unit(benchmark::kMillisecond);
BENCHMARK(SaveOneDetailOfLargeCard)->Unit(benchmark::kMillisecond);

}  // namespace
