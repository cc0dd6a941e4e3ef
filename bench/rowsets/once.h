// For benchmarks that run once in each of two sizes.
#pragma once

#include <benchmark/benchmark.h>
#include <malloc.h>

// Each begins without memory that an earlier one has touched: else only the larger size would pay for its
// pages.
inline void Once(benchmark::internal::Benchmark* run) {
  run->Iterations(1)->Unit(benchmark::kMillisecond)->Setup([](const benchmark::State&) { malloc_trim(0); });
}
