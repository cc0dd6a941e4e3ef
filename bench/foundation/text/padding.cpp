// Fields that are mostly blank: their logical length beside find_last_not_of, their copies beside memcpy.
#include "zqkrnl/strpad.h"

#include <benchmark/benchmark.h>

#include <cstring>
#include <string>

namespace {

// A short value in a field of the benchmark's width.
std::u16string Field(const benchmark::State& state) {
  std::u16string field(static_cast<size_t>(state.range(0)), u' ');
  // Eight characters take the place of eight blanks, so the field keeps its width: 30 gives the
  // value and 22 blanks. A width below 8 would grow to 8.
  return field.replace(0, 8, u"Montréal");
}

void LengthByFindLastNotOf(benchmark::State& state) {
  std::u16string field = Field(state);
  std::u16string_view view = field;
  for (auto _ : state) {
    // Makes the compiler assume that the view may have changed, so it can't search once and reuse
    // the answer.
    benchmark::DoNotOptimize(view);
    // The last letter is at 7, which gives the length 8. For a blank field npos + 1 wraps to 0.
    benchmark::DoNotOptimize(view.find_last_not_of(u' ') + 1);
  }
}

void LengthOfField(benchmark::State& state) {
  std::u16string field = Field(state);
  auto width = static_cast<uint32_t>(field.size());
  for (auto _ : state) benchmark::DoNotOptimize(StrPadFastGetSizeU(field.data(), width));
}

void LengthOfTerminatedField(benchmark::State& state) {
  std::u16string field = Field(state);
  // Only the pointer is passed, so the width has to come from the terminator.
  for (auto _ : state) benchmark::DoNotOptimize(StrPadGetSizeU(field.c_str()));
}

void CopyByMemcpy(benchmark::State& state) {
  std::u16string field = Field(state), copy = field;
  size_t bytes = field.size() * sizeof(char16_t);
  for (auto _ : state) {
    benchmark::DoNotOptimize(bytes);
    std::memcpy(copy.data(), field.data(), bytes);
    // Forces the copied bytes out to memory; otherwise the copy could be dropped as unread.
    benchmark::ClobberMemory();
  }
}

void CopyTrimmed(benchmark::State& state) {
  std::u16string field = Field(state), copy = field;
  // Counts the terminator too: 31 for a width of 30. The string owns that extra place, so the copy
  // has room for it.
  auto size = static_cast<uint32_t>(field.size() + 1);
  for (auto _ : state) {
    StrNCopyRTrimV(field.c_str(), copy.data(), size);
    benchmark::ClobberMemory();
  }
}

void CopyPadded(benchmark::State& state) {
  std::u16string field = Field(state);
  auto size = static_cast<uint32_t>(field.size() + 1);
  for (auto _ : state) {
    // Writes over the field that already holds this value, so the rounds do equal work.
    StrPadCopyStrF(u"Montréal", field.data(), size);
    benchmark::ClobberMemory();
  }
}

void Widths(benchmark::internal::Benchmark* benchmark) {
  for (int width : {30, 240, 4000}) benchmark->Arg(width);
}
BENCHMARK(LengthByFindLastNotOf)->Apply(Widths);
BENCHMARK(LengthOfField)->Apply(Widths);
BENCHMARK(LengthOfTerminatedField)->Apply(Widths);
BENCHMARK(CopyByMemcpy)->Apply(Widths);
BENCHMARK(CopyTrimmed)->Apply(Widths);
BENCHMARK(CopyPadded)->Apply(Widths);

}  // namespace
