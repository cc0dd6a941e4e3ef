/*
 * Measures how long the kernel takes to find a code in a choice list, to sort such a list and to
 * merge two of them, with std::find and std::sort on plain strings beside it. The benchmarks share
 * two helpers: one makes shuffled codes, the other joins them into the text form the kernel reads.
 * That happens before the timed loop, in which the search leaves its list unchanged, while sorting
 * needs a fresh copy and merging yields a new block on every pass.
 */
#include "zqkrnl/choice.h"

#include <benchmark/benchmark.h>

#include <algorithm>
#include <random>
#include <string>
#include <vector>

#include "tests/support/data_instance.h"
#include "zqkrnl/mem.h"
#include "zqkrnl/prg.h"

namespace {

using std::u16string;

// Different codes of six characters in no order.
std::vector<u16string> Codes(int64_t count, int first = 0) {
  std::vector<u16string> codes;
  for (int i = 0; i < count; ++i) {
    std::string code = std::to_string(100'000 + first + i);
    // The leading 1 keeps the zeros and then gives way to 'C': first 25,000 and i 7 make 125007
    // and then C25007. Codes stay different while first + i is below 100,000.
    code[0] = 'C';
    codes.emplace_back(code.begin(), code.end());
  }
  std::shuffle(codes.begin(), codes.end(), std::mt19937(1));
  return codes;
}

u16string ListOf(const std::vector<u16string>& codes, bool with_descriptions = true) {
  u16string list;
  for (const u16string& code : codes) list += code + (with_descriptions ? u":Article " + code : u"") + u",";
  // Drops the comma after the last entry, which needs at least one code. With descriptions an
  // entry reads C00007:Article C00007.
  list.pop_back();
  return list;
}

void FindLastCode(benchmark::State& state, bool with_descriptions) {
  DataInstance instance;
  const std::vector<u16string> codes = Codes(state.range());
  const u16string list = ListOf(codes, with_descriptions);
  for (auto _ : state) {
    benchmark::DoNotOptimize(ChoiceCnvCodeToIndexU(list.c_str(), kFldAlphanumericChoice, codes.back().c_str(),
                                                   nullptr, kCompareByCode));
  }
}
BENCHMARK_CAPTURE(FindLastCode, CodesOnly, false)->Arg(10)->Arg(1000)->Arg(50'000);
BENCHMARK_CAPTURE(FindLastCode, WithDescriptions, true)->Arg(10)->Arg(1000)->Arg(50'000);

void FindLastCodeYardstickVector(benchmark::State& state) {
  const std::vector<u16string> codes = Codes(state.range());
  const u16string wanted = codes.back();
  for (auto _ : state) benchmark::DoNotOptimize(std::find(codes.begin(), codes.end(), wanted));
}
BENCHMARK(FindLastCodeYardstickVector)->Arg(10)->Arg(1000)->Arg(50'000);

void SortChoices(benchmark::State& state, uint32_t order) {
  DataInstance instance;
  PrgSetDefLangOrderF(2);
  const u16string list = ListOf(Codes(50'000));
  for (auto _ : state) {
    // Sorted in place, so each pass needs the shuffled list again; the copy is inside the measured
    // time.
    u16string sorted = list;
    ChoiceSortChoiceListF(sorted.data(), false, order);
  }
}
BENCHMARK_CAPTURE(SortChoices, CodeOrder, kSortByCode)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(SortChoices, LanguageOrder, kSortByLanguage)->Unit(benchmark::kMillisecond);

// Half of the second list is new.
void MergeChoices(benchmark::State& state, uint32_t order) {
  DataInstance instance;
  PrgSetDefLangOrderF(2);
  // C00000 to C49999 and C25000 to C74999: the union holds 75,000 codes, 25,000 of them found in
  // both lists.
  const u16string first = ListOf(Codes(50'000)), second = ListOf(Codes(50'000, 25'000));
  for (auto _ : state) {
    char16_t* merged;
    ChoiceMergeChoiceListF(first.c_str(), second.c_str(), &merged, kMergeUnion | order);
    MemFreeF(merged);
  }
}
BENCHMARK_CAPTURE(MergeChoices, CodeOrder, kMergeByCode)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(MergeChoices, LanguageOrder, kMergeByLanguage)->Unit(benchmark::kMillisecond);

// The codes of one list, and those of the two that are merged.
void SortChoicesYardstickStdSort(benchmark::State& state) {
  const std::vector<u16string> codes = Codes(state.range());
  for (auto _ : state) {
    std::vector<u16string> sorted = codes;
    std::sort(sorted.begin(), sorted.end());
    benchmark::DoNotOptimize(sorted.data());
  }
}
BENCHMARK(SortChoicesYardstickStdSort)->Arg(50'000)->Arg(100'000)->Unit(benchmark::kMillisecond);

}  // namespace
