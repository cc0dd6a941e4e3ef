// Text services beside their counterparts of the standard library.
#include "platform/text.h"

#include <benchmark/benchmark.h>

#include <algorithm>
#include <cstdlib>
#include <cwchar>
#include <random>
#include <thread>
#include <vector>

#include "platform/threads.h"

namespace platform {
namespace {

// Each text or thread service runs next to the standard library's function for the same job, on
// equal input. The two names differ in case alone, so a comparison has to go through to their end.
void CompareWithoutCase(benchmark::State& state) {
  std::u16string a = u"PROGRAM.ORDERS.CUSTOMER_NAME", b = u"program.orders.customer_name";
  for (auto _ : state) {
    // Treating the text as changed in each pass keeps the compiler from reusing an earlier result.
    benchmark::DoNotOptimize(a);
    benchmark::DoNotOptimize(_wcsicmp(a.c_str(), b.c_str()));
  }
}
void CompareWithoutCaseByHost(benchmark::State& state) {
  // wchar_t has four bytes on Linux, so the host reads twice as many bytes for the same 28
  // characters.
  std::wstring a = L"PROGRAM.ORDERS.CUSTOMER_NAME", b = L"program.orders.customer_name";
  for (auto _ : state) {
    benchmark::DoNotOptimize(a);
    benchmark::DoNotOptimize(wcscasecmp(a.c_str(), b.c_str()));
  }
}
BENCHMARK(CompareWithoutCase);
BENCHMARK(CompareWithoutCaseByHost);

void ReadDouble(benchmark::State& state) {
  std::u16string text = u"-12345.678";
  for (auto _ : state) benchmark::DoNotOptimize(TextToDouble(text));
}
void ReadDoubleByHost(benchmark::State& state) {
  std::string text = "-12345.678";
  for (auto _ : state) benchmark::DoNotOptimize(strtod(text.c_str(), nullptr));
}
BENCHMARK(ReadDouble);
BENCHMARK(ReadDoubleByHost);

int CompareNumbers(const void* a, const void* b) {
  uint64_t left = *static_cast<const uint64_t*>(a), right = *static_cast<const uint64_t*>(b);
  // A difference cut down to int could mislead: 2^32 minus 0 would become 0, which means equal.
  // Comparing gives -1, 0 or 1.
  return left < right ? -1 : left > right;
}

template <void (*kSort)(void*, size_t, size_t, int (*)(const void*, const void*))>
void SortNumbers(benchmark::State& state) {
  std::mt19937_64 random(1);
  std::vector<uint64_t> numbers(10'000);
  for (uint64_t& number : numbers) number = random();
  for (auto _ : state) {
    // Each pass sorts a fresh copy, as the second would otherwise find the numbers in order. The
    // copy counts equally for both functions.
    std::vector<uint64_t> sorted = numbers;
    kSort(sorted.data(), sorted.size(), sizeof(uint64_t), CompareNumbers);
    benchmark::DoNotOptimize(sorted);
  }
}
// Within this namespace the unqualified name is looked up in platform first.
BENCHMARK(SortNumbers<qsort>);
BENCHMARK(SortNumbers<std::qsort>);

void ThreadId(benchmark::State& state) {
  for (auto _ : state) benchmark::DoNotOptimize(GetCurrentThreadId());
}
void ThreadIdByHost(benchmark::State& state) {
  for (auto _ : state) benchmark::DoNotOptimize(std::this_thread::get_id());
}
BENCHMARK(ThreadId);
BENCHMARK(ThreadIdByHost);

}  // namespace
}  // namespace platform
