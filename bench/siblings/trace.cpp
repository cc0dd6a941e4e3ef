// Trace lines stand on the hottest paths and are nearly always off. Yardstick: the test of a plain flag.
#include "siblings/trace.h"

#include <benchmark/benchmark.h>

namespace {

void TraceLineWhileOff(benchmark::State& state) {
  siblings::TraceChannel* channel;
  siblings::TraceOpenChannelF(u"Benchmark", 1, 0, 1, &channel);
  for (auto _ : state) siblings::TraceWriteV(channel, 1, u"%d %s %h\n", {12, u"name", channel});
}
BENCHMARK(TraceLineWhileOff);

void PlainFlagTest(benchmark::State& state) {
  volatile bool is_on = false;
  for (auto _ : state) {
    if (is_on) benchmark::ClobberMemory();
  }
}
BENCHMARK(PlainFlagTest);

}  // namespace
