/*
 * Times an undo ring in two ways, adding records and stepping back and forth through them, and
 * sets each beside plain memory copies of equal size and number. Both undo benchmarks start a data
 * instance, create a ring of kRingSize bytes and free it while the instance still lives. The
 * yardsticks touch only vectors, so the gap between the pairs is what the undo buffer's own work
 * costs.
 */
#include <benchmark/benchmark.h>

#include <cstring>
#include <vector>

#include "tests/support/data_instance.h"
#include "zqkrnl/ub.h"

namespace {

constexpr uint32_t kRingSize = 1 << 20;
constexpr uint32_t kRecordSize = 50;
// Payload alone is 50,000,000 bytes, over 47 times the ring, so adding has to reuse old space.
constexpr uint32_t kAdded = 1'000'000;
// 10,000 records carry 500,000 bytes of payload, less than half the ring.
constexpr uint32_t kSteps = 10'000;

void UndoAddRecords(benchmark::State& state) {
  DataInstance instance;
  UndoBuffer* buffer = UbCreateBufH(kRingSize);
  char record[kRecordSize] = {};
  for (auto _ : state) {
    for (uint32_t i = 0; i < kAdded; ++i) UbAddNewTransF(buffer, kRecordSize, record);
  }
  state.SetItemsProcessed(state.iterations() * kAdded);
  UbFreeBufF(&buffer);
}
BENCHMARK(UndoAddRecords)->Unit(benchmark::kMillisecond);

void YardstickCopyAddedRecords(benchmark::State& state) {
  std::vector<char> ring(kRingSize);
  char record[kRecordSize] = {};
  for (auto _ : state) {
    uint32_t offset = 0;
    for (uint32_t i = 0; i < kAdded; ++i) {
      std::memcpy(ring.data() + offset, record, kRecordSize);
      benchmark::ClobberMemory();
      offset += kRecordSize;
      // Wraps before a record would cross the end: 20,971 records fit, the last one starting at
      // 1,048,500.
      if (offset + kRecordSize > kRingSize) offset = 0;
    }
  }
  state.SetItemsProcessed(state.iterations() * kAdded);
}
BENCHMARK(YardstickCopyAddedRecords)->Unit(benchmark::kMillisecond);

void UndoAndRedo(benchmark::State& state) {
  DataInstance instance;
  UndoBuffer* buffer = UbCreateBufH(kRingSize);
  char record[kRecordSize] = {};
  for (uint32_t i = 0; i < kSteps; ++i) UbAddNewTransF(buffer, kRecordSize, record);
  auto step_to = [&](uint32_t index) {
    UbSetCurTransNdxF(buffer, index);
    UbReadCurTransDataF(buffer, 0, kRecordSize, record);
    benchmark::DoNotOptimize(record);
  };
  for (auto _ : state) {
    for (uint32_t i = kSteps; i > 0; --i) step_to(i);
    for (uint32_t i = 1; i <= kSteps; ++i) step_to(i);
  }
  state.SetItemsProcessed(state.iterations() * 2 * kSteps);
  UbFreeBufF(&buffer);
}
BENCHMARK(UndoAndRedo)->Unit(benchmark::kMillisecond);

void YardstickCopySteppedRecords(benchmark::State& state) {
  std::vector<char> records(kSteps * kRecordSize);
  char record[kRecordSize];
  auto step_to = [&](uint32_t index) {
    // Steps count from 1 as in UndoAndRedo: index 1 reads offset 0, index 10,000 reads offset
    // 499,950.
    std::memcpy(record, records.data() + (index - 1) * kRecordSize, kRecordSize);
    benchmark::DoNotOptimize(record);
  };
  for (auto _ : state) {
    for (uint32_t i = kSteps; i > 0; --i) step_to(i);
    for (uint32_t i = 1; i <= kSteps; ++i) step_to(i);
  }
  state.SetItemsProcessed(state.iterations() * 2 * kSteps);
}
BENCHMARK(YardstickCopySteppedRecords)->Unit(benchmark::kMillisecond);

}  // namespace
