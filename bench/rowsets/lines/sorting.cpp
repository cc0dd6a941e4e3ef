// Sorting beside std::stable_sort over ready keys: at most 3 times its time. Finding, merging and snapshots
// take at most 12 times as long for ten times the lines.
#include <algorithm>

#include "bench/rowsets/mixed_lines.h"
#include "zqkrnl/ginstfind.h"
#include "zqkrnl/strlang.h"

namespace {

constexpr int kSortedLines = 100'000;

void SortReadyKeys(benchmark::State& state) {
  MixedLines lines(1, 0);
  std::vector<std::pair<std::u16string, Bcd*>> keys;
  // The same formulas as NAME and QTY of MixedLines, so both benchmarks sort the same values: 13
  // gives Customer 2944, as 102,947 less 100,003 is 2,944, and quantity 13. No two of the names
  // are equal.
  for (int64_t i = 1; i <= kSortedLines; ++i) {
    keys.emplace_back(platform::Utf16("Customer " + std::to_string(i * 7919 % 100003)),
                      BcdCreateBcdH(platform::Utf16(std::to_string(i % 1000)).c_str(), 6, 0));
  }
  for (auto _ : state) {
    state.PauseTiming();
    // Each pass sorts a fresh copy, as a sorted one would not be the same work. Copying is not
    // timed, nor is freeing the texts below.
    auto unsorted = keys;
    state.ResumeTiming();
    std::ranges::stable_sort(unsorted, [](const auto& a, const auto& b) {
      int32_t order =
          StrLangCmpStrUsingSortOrderI(a.first.data(), static_cast<uint32_t>(a.first.size()), b.first.data(),
                                       static_cast<uint32_t>(b.first.size()), kSortByLanguage);
      // The quantity decides only where the names compare as equal.
      if (order == 0) BcdCmpBcdF(a.second, b.second, &order);
      return order < 0;
    });
    state.PauseTiming();
    unsorted.clear();
    state.ResumeTiming();
  }
}

void SortList(benchmark::State& state) {
  MixedLines lines(kSortedLines, 0);
  lines.Read();
  _FldS* fields[] = {lines.Field(u"M", u"NAME"), lines.Field(u"M", u"QTY")};
  const uint32_t orders[] = {kSortByLanguage, 0};
  _FldS* key = lines.Field(u"M", u"MID");
  for (auto _ : state) {
    state.PauseTiming();
    // Puts the lines back in the order of MID, so each timed sort starts from the same order.
    Require(state, GinstSortGinstF(lines.root, 1, &key, nullptr, 0, kToLastLine));
    state.ResumeTiming();
    Require(state, GinstSortGinstF(lines.root, 2, fields, orders, 0, kToLastLine));
  }
}

void FindLastLine(benchmark::State& state) {
  MixedLines lines(state.range(0), 0);
  lines.Read();
  // MID runs from 1 to the number of lines, so the last line has that number as its key.
  const std::u16string key = platform::Utf16(std::to_string(state.range(0)));
  const char16_t* value = key.c_str();
  uint32_t line;
  for (auto _ : state)
    Require(state, GinstFindItemUsingPKF(lines.root, 0, &value, false, false, false, &line));
}

void UndeletedNumbers(benchmark::State& state) {
  MixedLines lines(1, 0);
  _GrpInstS* list = GinstExCreateGInstH(u"M", kHorizontalInstance, kGinstKeepsDeletedLines, false, 0, 0, 0);
  for (int64_t line = 0; line < state.range(0); ++line)
    GinstAppendLineF(list, line % 5 ? kLineUnchanged : kLineDeleted);
  for (auto _ : state) {
    uint32_t number = 1;
    while (GinstCnvUndelLineToLineU(list, number)) ++number;
  }
}

void MergeLists(benchmark::State& state) {
  MixedLines lines(state.range(0), 0);
  lines.Read();
  _GrpInstS* target =
      GinstExCreateGInstH(u"M", kHorizontalInstance, GinstGetOptionU(lines.root), false, 0, 0, 0);
  // The target gets the same keys first, so the merge meets each line of the source in it.
  GinstCopyGInstToGInstF(lines.root, target);
  _FldS* key = lines.Field(u"M", u"MID");
  const uint32_t order = 0;
  for (auto _ : state) Require(state, GinstMergeGinstF(target, lines.root, 1, &key, &order, kMergeAll));
}

void SnapshotAndRevert(benchmark::State& state) {
  MixedLines lines(state.range(0), state.range(1));
  lines.Read();
  // Nothing is changed between the two calls, so each pass starts from the same lines.
  for (auto _ : state) {
    Require(state, GinstTakeSnapShotF(lines.root, true));
    Require(state, GinstRevertF(lines.root, true));
  }
}

BENCHMARK(SortReadyKeys)->Iterations(10)->Unit(benchmark::kMillisecond);
BENCHMARK(SortList)->Iterations(10)->Unit(benchmark::kMillisecond);
BENCHMARK(FindLastLine)->Arg(100'000)->Arg(1'000'000)->Apply(Once);
BENCHMARK(UndeletedNumbers)->Arg(100'000)->Arg(1'000'000)->Apply(Once);
BENCHMARK(MergeLists)->Arg(100'000)->Arg(1'000'000)->Apply(Once);
BENCHMARK(SnapshotAndRevert)
    ->Args({100'000, 0})
    ->Args({1'000'000, 0})
    ->Args({10'000, 1})
    ->Args({100'000, 1})
    ->Apply(Once);

}  // namespace
