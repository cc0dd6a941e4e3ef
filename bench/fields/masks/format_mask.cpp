/*
 * Times checking a displayed text against a mask and converting it to internal form, beside merely
 * copying the same text.
 */
#include "zqkrnl/maskstr.h"

#include <benchmark/benchmark.h>

#include "platform/text.h"

namespace {

constexpr const char16_t* kMask = u">L>L_-###_/##A";

void FormatMaskCheckAndConvert(benchmark::State& state) {
  // The text has 10 characters, the length passed to the conversion; the eleventh unit is for the
  // terminating zero.
  char16_t displayed[] = u"AB-123/45x", internal[11];
  for (auto _ : state) {
    benchmark::DoNotOptimize(MaskValidFmtStrF(kMask, displayed, nullptr));
    MaskCnvFmtStrToIntF(displayed, internal, kMask, 10);
    benchmark::DoNotOptimize(internal);
  }
}
BENCHMARK(FormatMaskCheckAndConvert);

void FormatMaskYardstickCopy(benchmark::State& state) {
  char16_t displayed[] = u"AB-123/45x", copy[11];
  for (auto _ : state) {
    benchmark::DoNotOptimize(displayed);
    platform::CopyCut(copy, displayed);
    benchmark::DoNotOptimize(copy);
  }
}
BENCHMARK(FormatMaskYardstickCopy);

}  // namespace
