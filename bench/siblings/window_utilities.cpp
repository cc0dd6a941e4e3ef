// The allocator describes callers by their code addresses. Yardstick: the host's own look-up.
#include "siblings/window_utilities.h"

#include <benchmark/benchmark.h>
#include <dlfcn.h>

namespace {

void DescribeAddress(benchmark::State& state) {
  siblings::CodePlace place;
  for (auto _ : state) {
    benchmark::DoNotOptimize(
        siblings::WndUtilDescribeAddress(reinterpret_cast<void*>(&DescribeAddress), place));
  }
}
BENCHMARK(DescribeAddress);

void HostLookUp(benchmark::State& state) {
  Dl_info info;
  for (auto _ : state) benchmark::DoNotOptimize(dladdr(reinterpret_cast<void*>(&HostLookUp), &info));
}
BENCHMARK(HostLookUp);

}  // namespace
