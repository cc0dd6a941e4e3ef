/*
 * Times a check digit formula given as text at every call, beside a rule compiled from C++.
 * CheckAMillion runs both over the 10,000 values 0000 to 9999, a hundred rounds an iteration.
 */
#include "zqkrnl/cdn.h"

#include <benchmark/benchmark.h>

#include "foundation/text/digits.h"

namespace {

template <class Rejects>
void CheckAMillion(benchmark::State& state, Rejects rejects) {
  // Four digits and a terminating zero, which static storage already holds.
  static char16_t values[10'000][5];
  for (uint32_t i = 0; i < std::size(values); ++i) WriteDigits<10>(i, 4, values[i]);
  for (auto _ : state) {
    for (int round = 0; round < 100; ++round)
      for (const char16_t* value : values) benchmark::DoNotOptimize(rejects(value));
  }
}

void CheckDigitFormula(benchmark::State& state) {
  CheckAMillion(state, [](const char16_t* value) {
    return CdnExecCmdF(u"@(1){2}*\\(2)+(3){2}*\\+(4)+{10}%", value, 4, nullptr);
  });
}
BENCHMARK(CheckDigitFormula)->Unit(benchmark::kMillisecond);

[[gnu::noinline]] bool CompiledRule(const char16_t* value) {
  auto digit = [value](int i) { return value[i] >= u'0' && value[i] <= u'9' ? value[i] - u'0' : -1; };
  // Adds the digits of the doubled digit: 7 gives 14, then 1 + 4 = 5. For 1230 the sum is 2+2+6+0
  // = 10, so the value is accepted.
  auto doubled = [&](int i) { return digit(i) * 2 / 10 + digit(i) * 2 % 10; };
  return (doubled(0) + digit(1) + doubled(2) + digit(3)) % 10 != 0;
}

void CheckDigitYardstickCompiledRule(benchmark::State& state) { CheckAMillion(state, CompiledRule); }
BENCHMARK(CheckDigitYardstickCompiledRule)->Unit(benchmark::kMillisecond);

}  // namespace
