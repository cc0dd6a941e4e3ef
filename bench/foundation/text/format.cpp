// One message with two texts, a number and a hexadecimal value, beside snprintf.
#include "foundation/text/format.h"

#include <benchmark/benchmark.h>

#include <cstdarg>
#include <cstdio>

#include "zqkrnl/strfmt.h"

namespace {

void Snprintf(benchmark::State& state) {
  const char *customer = "Dupont", *field = "ORDERDATE";
  int number = 4711;
  unsigned place = 0x350001;
  char text[256];
  for (auto _ : state) {
    // Makes the compiler treat the arguments as unknown in each pass, so it can't format the
    // message ahead of time.
    benchmark::DoNotOptimize(customer);
    benchmark::DoNotOptimize(number);
    // Gives 76 characters, well within the 256, with the place padded to 00350001.
    snprintf(text, sizeof(text), "The field '%s' of customer '%s' has %d errors.\nPlace = %08X", field,
             customer, number, place);
    benchmark::DoNotOptimize(text);
  }
}
BENCHMARK(Snprintf);

// Shared by both kernel benchmarks. Its %X carries no width, unlike the %08X above.
constexpr const char16_t* kFormat = u"The field '%s' of customer '%s' has %d errors.\nPlace = %X";

void CountedList(benchmark::State& state) {
  const char16_t *customer = u"Dupont", *field = u"ORDERDATE";
  int number = 4711;
  unsigned place = 0x350001;
  char16_t text[256];
  for (auto _ : state) {
    benchmark::DoNotOptimize(customer);
    benchmark::DoNotOptimize(number);
    // The values stand in the order of the placeholders in kFormat.
    FormatInto(text, kFormat, {field, customer, number, place});
    benchmark::DoNotOptimize(text);
  }
}
BENCHMARK(CountedList);

// StrPSPrintF takes a finished va_list, so this wrapper collects the arguments as a variadic
// caller would. The compiler doesn't check them against a char16_t format, so their types and
// order must match it.
void CallVariadic(char16_t* output, uint32_t size, const char16_t* format, ...) {
  va_list list;
  va_start(list, format);
  StrPSPrintF(format, output, size, list);
  va_end(list);
}

void VariableArguments(benchmark::State& state) {
  const char16_t *customer = u"Dupont", *field = u"ORDERDATE";
  int number = 4711;
  unsigned place = 0x350001;
  char16_t text[256];
  for (auto _ : state) {
    benchmark::DoNotOptimize(customer);
    benchmark::DoNotOptimize(number);
    // The size counts char16_t units, not the 512 bytes of the array.
    CallVariadic(text, 256, kFormat, field, customer, number, place);
    benchmark::DoNotOptimize(text);
  }
}
BENCHMARK(VariableArguments);

}  // namespace
