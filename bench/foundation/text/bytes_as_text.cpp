// One megabyte of bytes as text and back, beside a memory copy of the same bytes.
#include "zqkrnl/strcode.h"

#include <benchmark/benchmark.h>

#include <cstring>
#include <vector>

namespace {

constexpr uint32_t kSize = 1 << 20;

struct Buffers {
  std::vector<uint8_t> bytes = std::vector<uint8_t>(kSize);
  // Room for either form: hexadecimal takes 2 units per byte, Base64 4 units per 3 bytes.
  std::vector<char16_t> text = std::vector<char16_t>(3 * kSize);

  Buffers() {
    // The product wraps at 32 bits and the cast keeps the low 8 bits after the shift, which
    // scatters the values yet repeats them on each run: byte 0 is 0, byte 1 is 187.
    for (uint32_t i = 0; i < kSize; ++i) bytes[i] = static_cast<uint8_t>(i * 2654435761u >> 13);
  }
};

template <class Convert>
void Measure(benchmark::State& state, Convert convert) {
  Buffers buffers;
  // Writes the digits before the timing, so that HexRead has input. The rate counts kSize binary
  // bytes for each conversion, whatever the length of its text.
  StrCnvBinToXmlHexV(buffers.bytes.data(), kSize, buffers.text.data());
  for (auto _ : state) {
    convert(buffers);
    benchmark::ClobberMemory();
  }
  state.SetBytesProcessed(state.iterations() * int64_t{kSize});
}

void HexYardstickCopy(benchmark::State& state) {
  std::vector<uint8_t> copy(kSize);
  Measure(state, [&](Buffers& buffers) { std::memcpy(copy.data(), buffers.bytes.data(), kSize); });
}
BENCHMARK(HexYardstickCopy);

void HexWrite(benchmark::State& state) {
  Measure(state,
          [](Buffers& buffers) { StrCnvBinToXmlHexV(buffers.bytes.data(), kSize, buffers.text.data()); });
}
BENCHMARK(HexWrite);

void HexRead(benchmark::State& state) {
  // The length is in digits, two for each byte.
  Measure(state,
          [](Buffers& buffers) { StrCnvXmlHexToBinF(buffers.text.data(), 2 * kSize, buffers.bytes.data()); });
}
BENCHMARK(HexRead);

void Base64Write(benchmark::State& state) {
  Measure(state, [](Buffers& buffers) { StrCnvToBase64U(buffers.bytes.data(), kSize, buffers.text.data()); });
}
BENCHMARK(Base64Write);

void Base64Read(benchmark::State& state) {
  // Base64 of 1,048,576 bytes needs 4 * 349,526 = 1,398,104 units, which leaves room to spare.
  std::vector<char16_t> text(2 * kSize);
  // Prepared in a buffer of its own, because Measure fills buffers.text with hexadecimal digits.
  StrCnvToBase64U(Buffers().bytes.data(), kSize, text.data());
  Measure(state, [&](Buffers& buffers) { StrCnvFromBase64U(text.data(), buffers.bytes.data()); });
}
BENCHMARK(Base64Read);

}  // namespace
