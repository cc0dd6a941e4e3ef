// Work at random places among 100,000 elements of 64 bytes. Yardsticks: a std::map by key, which knows no
// indexes, a std::vector of texts, and std::stable_sort.
#include "siblings/dataset.h"

#include <benchmark/benchmark.h>

#include <algorithm>
#include <cstring>
#include <map>
#include <random>
#include <string>

#include "tests/support/data_instance.h"

namespace {

using namespace siblings;

constexpr uint32_t kCount = 100000, kSize = 64;
std::minstd_rand random_number;

std::string NewLine() { return (std::to_string(random_number()) + std::string(kSize, '.')).substr(0, kSize); }

struct FullSet {
  FullSet() {
    for (uint32_t i = 0; i < kCount; ++i) {
      NewLine().copy(static_cast<char*>(DsetGetWorkBufP(set)), kSize);
      DsetAddElemF(set, kSize, kDsetEnd, 0, nullptr);
    }
  }
  DataInstance instance;
  DsetHandle set = DsetCreateH(kSize, 0, 1, 2, u"BENCH", 16);
};

std::vector<std::string> FullVector() {
  std::vector<std::string> lines(kCount);
  std::ranges::generate(lines, NewLine);
  return lines;
}

std::map<uint32_t, std::string> FullMap() {
  std::map<uint32_t, std::string> lines;
  for (uint32_t i = 0; i < kCount; ++i) lines[i] = NewLine();
  return lines;
}

void DataSetInsertAndDelete(benchmark::State& state) {
  FullSet full;
  for (auto _ : state) {
    DsetAddElemF(full.set, kSize, random_number() % kCount, 0, nullptr);
    DsetDelElemF(full.set, random_number() % kCount);
  }
}
BENCHMARK(DataSetInsertAndDelete);

void PlainMapInsertAndDelete(benchmark::State& state) {
  auto lines = FullMap();
  for (auto _ : state) {
    uint32_t key = random_number() % kCount;
    lines.erase(key);
    lines[key].assign(kSize, '.');
  }
}
BENCHMARK(PlainMapInsertAndDelete);

void PlainVectorInsertAndDelete(benchmark::State& state) {
  auto lines = FullVector();
  for (auto _ : state) {
    lines.emplace(lines.begin() + random_number() % kCount, kSize, '.');
    lines.erase(lines.begin() + random_number() % kCount);
  }
}
BENCHMARK(PlainVectorInsertAndDelete);

void DataSetFindByIndex(benchmark::State& state) {
  FullSet full;
  for (auto _ : state) DsetFindElemF(full.set, random_number() % kCount, 0, nullptr, nullptr);
}
BENCHMARK(DataSetFindByIndex);

void DataSetFindByBookmark(benchmark::State& state) {
  FullSet full;
  uint64_t first = DsetGetBookmarkU(full.set, 0);
  for (auto _ : state)
    benchmark::DoNotOptimize(DsetFindBookmarkI(full.set, first + random_number() % kCount));
}
BENCHMARK(DataSetFindByBookmark);

void PlainMapFind(benchmark::State& state) {
  auto lines = FullMap();
  char buffer[kSize];
  for (auto _ : state) benchmark::DoNotOptimize(lines[random_number() % kCount].copy(buffer, kSize));
}
BENCHMARK(PlainMapFind);

void DataSetSort(benchmark::State& state) {
  FullSet full;
  DsetHandle set = DsetCreateH(kSize, 0, 1, 2, u"SORTED", 16);
  auto make_key = [](void*, const void* data, void* key) {
    std::memcpy(key, data, 16);
    return 16u;
  };
  auto compare = [](void*, const void* a, const void* b) { return std::memcmp(a, b, 16); };
  for (auto _ : state) {
    state.PauseTiming();
    DsetCopyF(full.set, set);
    state.ResumeTiming();
    DsetSortF(set, 0, kCount - 1, 1, 16, make_key, compare, nullptr, nullptr);
  }
}
BENCHMARK(DataSetSort)->Unit(benchmark::kMillisecond);

void PlainVectorSort(benchmark::State& state) {
  std::vector<std::string> unsorted = FullVector(), lines;
  for (auto _ : state) {
    state.PauseTiming();
    lines = std::vector(unsorted);
    state.ResumeTiming();
    std::ranges::stable_sort(lines);
  }
}
BENCHMARK(PlainVectorSort)->Unit(benchmark::kMillisecond);

}  // namespace
