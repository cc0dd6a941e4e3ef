// Data instances beside the threads of the standard library.
#include <benchmark/benchmark.h>

#include <latch>
#include <thread>
#include <vector>

#include "tests/support/data_instance.h"

namespace {

// ---- The number of the current instance

thread_local uint32_t own_number = 0;

// Behind a call, like the number of the instance.
[[gnu::noipa]] uint32_t ReadOwnNumber() { return own_number; }

void InstanceNumberYardstick(benchmark::State& state) {
  benchmark::DoNotOptimize(&own_number);
  for (auto _ : state) benchmark::DoNotOptimize(ReadOwnNumber());
}
BENCHMARK(InstanceNumberYardstick)->Name("InstanceNumber/thread_local");

void InSingleThreadMode(benchmark::State& state) {
  DataInstance instance;
  for (auto _ : state) benchmark::DoNotOptimize(MisGetCurDataInstIdU());
}
BENCHMARK(InSingleThreadMode)->Name("InstanceNumber/single_thread");

// The caller's instance is the oldest, the last of the list. The other threads sleep.
void InMultiThreadMode(benchmark::State& state) {
  MisSetMultiThreadV();
  MisInitTaskH(nullptr, nullptr, nullptr);
  std::latch started(state.range(0)), measured(1);
  std::vector<std::thread> others;
  for (int i = 1; i < state.range(0); ++i) {
    others.emplace_back([&] {
      DataInstance instance;
      started.count_down();
      measured.wait();
    });
  }
  started.arrive_and_wait();
  for (auto _ : state) benchmark::DoNotOptimize(MisGetCurDataInstIdU());
  measured.count_down();
  for (std::thread& other : others) other.join();
  MisLeaveMultiThreadF();
}
BENCHMARK(InMultiThreadMode)
    ->Name("InstanceNumber/multi_thread")
    ->ArgName("instances")
    ->Arg(1)
    ->Arg(8)
    ->Arg(64);

// ---- Start and end

void StartAndEndYardstick(benchmark::State& state) {
  for (auto _ : state) std::thread([] {}).join();
}
BENCHMARK(StartAndEndYardstick)->Name("StartAndEnd/std::thread")->UseRealTime();

void StartAndEnd(benchmark::State& state) {
  for (auto _ : state) DataInstance instance;
}
BENCHMARK(StartAndEnd)->Name("StartAndEnd/data_instance")->UseRealTime();

}  // namespace
