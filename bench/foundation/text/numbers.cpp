// Numbers to text and back, beside snprintf and strtod.
#include "zqkrnl/strnum.h"

#include <benchmark/benchmark.h>

#include <cstdio>
#include <cstdlib>
#include <random>
#include <string>
#include <vector>

namespace {

// Amounts with two decimals, or values that need all their digits.
std::vector<double> Values(const benchmark::State& state) {
  // The fixed seed gives the benchmarks of a run the same million values.
  std::mt19937_64 random(1);
  std::uniform_real_distribution<double> range(-1e6, 1e6);
  std::vector<double> values(1'000'000);
  for (double& value : values) {
    value = range(random);
    // The cast drops what lies beyond the second decimal: 1234.5678 becomes 123456 and then
    // 1234.56. With the argument 17 the value stays as drawn.
    if (state.range(0) == 2) value = static_cast<double>(static_cast<int64_t>(value * 100)) / 100;
  }
  return values;
}

template <class Work>
void ForEachValue(benchmark::State& state, const std::vector<double>& values, Work work) {
  for (auto _ : state)
    for (size_t i = 0; i < values.size(); ++i) work(i);
  // Counts single numbers, so the reported rate is per conversion and not per pass over the
  // million.
  state.SetItemsProcessed(state.iterations() * static_cast<int64_t>(values.size()));
}

void NumberBySnprintf(benchmark::State& state) {
  std::vector<double> values = Values(state);
  ForEachValue(state, values, [&](size_t i) {
    char text[40];
    // The format is the same for both arguments; only the values differ.
    benchmark::DoNotOptimize(std::snprintf(text, sizeof text, "%.17g", values[i]));
  });
}

void NumberToText(benchmark::State& state) {
  std::vector<double> values = Values(state);
  auto decimals = static_cast<uint32_t>(state.range(0));
  ForEachValue(state, values, [&](size_t i) {
    char16_t text[40];
    // The limit 39 is one less than the array holds. The last argument is false for 2 and true for
    // 17.
    StrCnvDblToAsciiV(values[i], text, decimals, 39, decimals != 2);
    benchmark::DoNotOptimize(text);
  });
}

void NumberByStrtod(benchmark::State& state) {
  std::vector<double> values = Values(state);
  std::vector<std::string> texts;
  // The texts are made before the timed loop, so that only strtod is measured.
  for (double value : values) {
    char text[40];
    std::snprintf(text, sizeof text, state.range(0) == 2 ? "%.2f" : "%.17g", value);
    texts.push_back(text);
  }
  ForEachValue(state, values,
               [&](size_t i) { benchmark::DoNotOptimize(std::strtod(texts[i].c_str(), nullptr)); });
}

void NumberFromText(benchmark::State& state) {
  std::vector<double> values = Values(state);
  std::vector<std::u16string> texts;
  for (double value : values) {
    char16_t text[40];
    StrCnvDblToAsciiV(value, text, 2, 39, state.range(0) != 2);
    // The string is built up to the terminator, so the text must end in one.
    texts.push_back(text);
  }
  // The values serve only as the count here; work(i) reads the text of the same index.
  ForEachValue(state, values,
               [&](size_t i) { benchmark::DoNotOptimize(StrCnvAsciiToDblD(texts[i].c_str())); });
}

// Runs a benchmark twice: 2 asks Values() for amounts, 17 for unrounded values.
void Decimals(benchmark::internal::Benchmark* benchmark) { benchmark->Arg(2)->Arg(17); }
BENCHMARK(NumberBySnprintf)->Apply(Decimals);
BENCHMARK(NumberToText)->Apply(Decimals);
BENCHMARK(NumberByStrtod)->Apply(Decimals);
BENCHMARK(NumberFromText)->Apply(Decimals);

}  // namespace
