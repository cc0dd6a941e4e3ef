// Packed decimals, the decimal class and numeric masks, beside the standard library and 128-bit integers.
// The speed aims are stated in multiples of AmountBySnprintf.
#include <benchmark/benchmark.h>

#include <array>
#include <charconv>
#include <cstdio>
#include <cstdlib>
#include <random>
#include <string>
#include <vector>

#include "tests/support/data_instance.h"
#include "zqkrnl/bcd.h"
#include "zqkrnl/kxdecimal.h"
#include "zqkrnl/masknum.h"

namespace {

using benchmark::DoNotOptimize;

constexpr size_t kTexts = 1'000'000;
constexpr size_t kOperands = 4096;
constexpr char16_t kMask[] = u"#,###,###.##";

struct Amount {
  int64_t cents;  // not 0
  double value;
  std::string text;
  std::u16string wide;
};

// Made once, at the first call, and from a fixed seed. ForEach and Operands call it before the
// timed loop, so making a million amounts is not measured.
const std::vector<Amount>& Amounts() {
  static const std::vector<Amount> amounts = [] {
    std::mt19937 random(1);
    std::vector<Amount> made(kTexts + 1);
    for (Amount& amount : made) {
      // Between 1 and 99,999,999 cents, about a quarter of them negative. The cast comes before
      // the sign, since the generator's numbers are unsigned. Without a zero every amount can
      // serve as a divisor.
      amount.cents = static_cast<int64_t>(1 + random() % 99'999'999) * (random() % 4 ? 1 : -1);
      amount.value = static_cast<double>(amount.cents) / 100;
      char text[32];
      // snprintf returns the length without the terminator, which is what assign needs; 1234567
      // cents give "12345.67".
      amount.text.assign(text, std::snprintf(text, sizeof text, "%.2f", amount.value));
      amount.wide.assign(amount.text.begin(), amount.text.end());
    }
    return made;
  }();
  return amounts;
}

// An iteration works on one amount, or on it and the next.
template <class Work>
void ForEach(benchmark::State& state, size_t count, Work work) {
  const std::vector<Amount>& amounts = Amounts();
  size_t i = 0;
  for (auto _ : state) {
    work(amounts[i], i);
    if (++i == count) i = 0;
  }
}

template <class Make>
auto Operands(Make make) {
  std::vector<decltype(make(Amounts()[0]))> operands;
  // The <= makes 4097 operands, so that the benchmarks can use operands[i + 1] at the last index,
  // 4095.
  for (size_t i = 0; i <= kOperands; ++i) operands.push_back(make(Amounts()[i]));
  return operands;
}

// ---- Texts

void AmountBySnprintf(benchmark::State& state) {
  char text[32];
  ForEach(state, kTexts, [&](const Amount& amount, size_t) {
    DoNotOptimize(std::snprintf(text, sizeof text, "%.2f", amount.value));
  });
}

void AmountByStrtod(benchmark::State& state) {
  ForEach(state, kTexts,
          [](const Amount& amount, size_t) { DoNotOptimize(std::strtod(amount.text.c_str(), nullptr)); });
}

void AmountThroughDoubleAndBack(benchmark::State& state) {
  ForEach(state, kTexts, [](const Amount& amount, size_t) {
    double value = 0;
    char text[32];
    std::from_chars(amount.text.data(), amount.text.data() + amount.text.size(), value);
    DoNotOptimize(std::to_chars(text, std::end(text), value, std::chars_format::fixed, 2));
  });
}

void AmountThroughBcdAndBack(benchmark::State& state) {
  DataInstance instance;
  Bcd* decimal = BcdCreateBcdH(nullptr, 12, 2);
  char16_t text[32];
  ForEach(state, kTexts, [&](const Amount& amount, size_t) {
    BcdCnvStrToBcdF(amount.wide.c_str(), decimal);
    DoNotOptimize(BcdCnvBcdToStrF(decimal, text, 32));
  });
}

void AmountShownByMask(benchmark::State& state) {
  DataInstance instance;
  char16_t shown[14];
  ForEach(state, kTexts, [&](const Amount& amount, size_t) {
    DoNotOptimize(MaskCnvNumToExtF(amount.wide.c_str(), shown, kMask, 13));
  });
}

void AmountReadFromMask(benchmark::State& state) {
  DataInstance instance;
  auto shown = Operands([](const Amount& amount) {
    std::array<char16_t, 14> text;
    MaskCnvNumToExtF(amount.wide.c_str(), text.data(), kMask, 13);
    return text;
  });
  char16_t number[14];
  ForEach(state, kOperands, [&](const Amount&, size_t i) {
    DoNotOptimize(MaskCnvNumToIntExF(shown[i].data(), number, 13, false));
  });
}

// ---- Arithmetic

template <class Operation>
void ScaledInt128(benchmark::State& state, Operation operation) {
  // Cents times 100 are units of a ten-thousandth, the four decimals the KXDecimal operands also
  // have: 12.34 becomes 123400.
  auto operands = Operands([](const Amount& amount) { return __int128{amount.cents} * 100; });
  ForEach(state, kOperands,
          [&](const Amount&, size_t i) { DoNotOptimize(operation(operands[i], operands[i + 1])); });
}

void PlainProductOf32Digits(benchmark::State& state) {
  auto operands = Operands([](const Amount& amount) {
    std::array<uint8_t, 32> digits;
    // A character becomes a value below ten, not the digit it shows: '0' is 48 and gives 8, '.' is
    // 46 and gives 6. A short text is repeated until 32 places are filled.
    for (size_t i = 0; i < digits.size(); ++i) digits[i] = amount.text[i % amount.text.size()] % 10;
    return digits;
  });
  ForEach(state, kOperands, [&](const Amount&, size_t n) {
    std::array<uint32_t, 64> product = {};
    // Collects the column sums without carrying. A column gets at most 32 products of 81, thus
    // 2592, far within 32 bits; the highest index is 31 + 31 + 1 = 63, and place 0 stays free for
    // the last carry.
    for (size_t i = 0; i < 32; ++i)
      for (size_t j = 0; j < 32; ++j) product[i + j + 1] += operands[n][i] * operands[n + 1][j];
    // Carries from the last place to the first: 25 leaves 5 and adds 2 on its left. Going the
    // other way could leave places of ten and more.
    for (size_t i = 63; i > 0; --i) {
      product[i - 1] += product[i] / 10;
      product[i] %= 10;
    }
    DoNotOptimize(product);
  });
}

void LongDoubleQuotientPrinted(benchmark::State& state) {
  auto operands = Operands([](const Amount& amount) -> long double { return amount.value; });
  char text[64];
  ForEach(state, kOperands, [&](const Amount&, size_t i) {
    DoNotOptimize(std::snprintf(text, sizeof text, "%.16Lf", operands[i] / operands[i + 1]));
  });
}

// Gives the comparison the signature of BcdAddBcdF, so that PackedDecimal can take it. The last
// two arguments are ignored, and the order found is dropped.
ResultCode CompareBcds(const Bcd* a, const Bcd* b, Bcd*, uint32_t*) {
  int32_t order;
  return BcdCmpBcdF(a, b, &order);
}

void PackedDecimal(benchmark::State& state, decltype(&BcdAddBcdF) operation) {
  DataInstance instance;
  auto operands = Operands([](const Amount& amount) { return BcdCreateBcdH(amount.wide.c_str(), 12, 2); });
  Bcd* result = BcdCreateBcdH(nullptr, 32, 16);
  ForEach(state, kOperands, [&](const Amount&, size_t i) {
    DoNotOptimize(operation(operands[i], operands[i + 1], result, nullptr));
  });
}

template <class Operation>
void DecimalClass(benchmark::State& state, Operation operation) {
  auto operands = Operands([](const Amount& amount) { return KXDecimal(20, 4, amount.wide.c_str()); });
  ForEach(state, kOperands,
          [&](const Amount&, size_t i) { DoNotOptimize(operation(operands[i], operands[i + 1])); });
}

BENCHMARK(AmountBySnprintf);
BENCHMARK(AmountShownByMask);
BENCHMARK(AmountByStrtod);
BENCHMARK(AmountReadFromMask);
BENCHMARK(AmountThroughDoubleAndBack);
BENCHMARK(AmountThroughBcdAndBack);

BENCHMARK_CAPTURE(ScaledInt128, Sum, std::plus());
BENCHMARK_CAPTURE(PackedDecimal, Sum, BcdAddBcdF);
BENCHMARK_CAPTURE(DecimalClass, Sum, std::plus());
BENCHMARK_CAPTURE(ScaledInt128, Comparison, std::less());
BENCHMARK_CAPTURE(PackedDecimal, Comparison, CompareBcds);
BENCHMARK(PlainProductOf32Digits);
BENCHMARK_CAPTURE(PackedDecimal, Product, BcdMulBcdF);
// A product of two values with four decimals has eight, so the division restores four: 2 times 3
// is 20000 * 30000 / 10000 = 60000. The factors stay below 10^10, so the product can pass 64 bits
// but not 128.
BENCHMARK_CAPTURE(ScaledInt128, Product, [](__int128 a, __int128 b) { return a * b / 10'000; });
BENCHMARK_CAPTURE(DecimalClass, Product, std::multiplies());
BENCHMARK(LongDoubleQuotientPrinted);
BENCHMARK_CAPTURE(PackedDecimal, Quotient, BcdDivBcdF);
// Multiplying first keeps four decimals: 1 by 3 is 10000 * 10000 / 30000 = 3333, where dividing
// first would give 0.
BENCHMARK_CAPTURE(ScaledInt128, Quotient, [](__int128 a, __int128 b) { return a * 10'000 / b; });
BENCHMARK_CAPTURE(DecimalClass, Quotient, std::divides());

}  // namespace
