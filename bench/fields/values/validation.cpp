// Changing and validating amounts, beside the C library reading and writing the same numbers.
#include <benchmark/benchmark.h>

#include <cstdio>
#include <cstdlib>
#include <string>
#include <vector>

#include "tests/support/data_instance.h"
#include "tests/support/new_field.h"
#include "zqkrnl/fldval.h"
#include "zqkrnl/fldvalid.h"

namespace {

// 64 bits wide because Amounts multiplies up to 999,999 by 7919, about 7.9 billion, which is too
// much for 32 bits.
constexpr int64_t kAmounts = 1'000'000;

// Scatters the whole parts over 0 to 999,999. i = 105 gives 831495.5: the remainder 5 is written
// without a leading zero and so means fifty hundredths. No amount exceeds 999999.99, well below
// the field's maximum of 5,000,000.
template <class Text>
std::vector<Text> Amounts() {
  std::vector<Text> amounts;
  for (int64_t i = 0; i < kAmounts; ++i) {
    const std::string text = std::to_string(i * 7919 % 1'000'000) + "." + std::to_string(i % 100);
    amounts.emplace_back(text.begin(), text.end());
  }
  return amounts;
}

void ChangeAndValidateAmounts(benchmark::State& state) {
  const DataInstance instance;
  _FldS* field = AddField({.type = kFldCurrency,
                           .size = 12,
                           .decimals = 2,
                           .minimum = u"0",
                           .maximum = u"5000000",
                           .display_mask = u"#,###,###.##$"});
  const auto amounts = Amounts<std::u16string>();
  for (auto _ : state) {
    for (const std::u16string& amount : amounts) {
      // The amount is validated only if the change succeeded. Either failure ends the benchmark at
      // once, so a reported time covers accepted amounts only.
      if (FldChgValF(nullptr, field, amount.c_str(), true) || FldValidValF(nullptr, nullptr, field))
        return state.SkipWithError("an amount was refused");
    }
  }
  state.SetItemsProcessed(state.iterations() * kAmounts);
}
BENCHMARK(ChangeAndValidateAmounts)->Unit(benchmark::kMillisecond);

void ChangeAndValidateYardstickStrtodAndSnprintf(benchmark::State& state) {
  const auto amounts = Amounts<std::string>();
  for (auto _ : state) {
    for (const std::string& amount : amounts) {
      char shown[32];
      // Reads the text as a double and writes it with two decimals and the sign: 7919.1 becomes
      // 7919.10$, padded on the left.
      benchmark::DoNotOptimize(
          std::snprintf(shown, sizeof shown, "%13.2f$", std::strtod(amount.c_str(), nullptr)));
    }
  }
  state.SetItemsProcessed(state.iterations() * kAmounts);
}
BENCHMARK(ChangeAndValidateYardstickStrtodAndSnprintf)->Unit(benchmark::kMillisecond);

}  // namespace
