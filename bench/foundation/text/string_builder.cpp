// A million small appends, beside std::u16string::append.
#include "zqkrnl/stringbuilder.h"

#include <benchmark/benchmark.h>

#include <string>

#include "tests/support/data_instance.h"

namespace {

// Four appends add 1 + 2 + 10 + 10 = 23 characters, so a round builds a text of 5,750,000.
constexpr int kAppends = 1'000'000;
constexpr const char16_t* kPieces[] = {u"a", u", ", u"FIELD_NAME", u" = :1 AND "};
// The length of the piece at the same index, without its terminator. The two arrays must change
// together.
constexpr unsigned int kLengths[] = {1, 2, 10, 10};

void AppendToString(benchmark::State& state) {
  for (auto _ : state) {
    // Starts empty in each round, so that growing the buffer is measured along with the appends.
    std::u16string text;
    for (int i = 0; i < kAppends; ++i) text.append(kPieces[i % 4], kLengths[i % 4]);
    benchmark::DoNotOptimize(text.data());
  }
  state.SetItemsProcessed(state.iterations() * kAppends);
}

void AppendToBuilder(benchmark::State& state) {
  // Made before the loop, so its setup isn't timed, and it outlives the builders.
  DataInstance instance;
  for (auto _ : state) {
    StringBuilder text;
    for (int i = 0; i < kAppends; ++i) text.Append(kPieces[i % 4], kLengths[i % 4]);
    benchmark::DoNotOptimize(text.GetBuffer());
  }
  state.SetItemsProcessed(state.iterations() * kAppends);
}

void AppendTextToString(benchmark::State& state) {
  for (auto _ : state) {
    std::u16string text;
    // Without a length, append has to look for the end of the piece first. That is the difference
    // from AppendToString.
    for (int i = 0; i < kAppends; ++i) text.append(kPieces[i % 4]);
    benchmark::DoNotOptimize(text.data());
  }
  state.SetItemsProcessed(state.iterations() * kAppends);
}

void AppendTextToBuilder(benchmark::State& state) {
  DataInstance instance;
  for (auto _ : state) {
    StringBuilder text;
    // The same pieces by pointer alone, to set beside AppendTextToString.
    for (int i = 0; i < kAppends; ++i) text.Append(kPieces[i % 4]);
    benchmark::DoNotOptimize(text.GetBuffer());
  }
  state.SetItemsProcessed(state.iterations() * kAppends);
}

BENCHMARK(AppendToString)->Unit(benchmark::kMillisecond);
BENCHMARK(AppendToBuilder)->Unit(benchmark::kMillisecond);
BENCHMARK(AppendTextToString)->Unit(benchmark::kMillisecond);
BENCHMARK(AppendTextToBuilder)->Unit(benchmark::kMillisecond);

}  // namespace
