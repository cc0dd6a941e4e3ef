// Making, checking and finding fields, and what one costs.
#include <benchmark/benchmark.h>

#include <cstring>
#include <unordered_map>
#include <unordered_set>

#include "fields/definitions/field.h"
#include "tests/support/data_instance.h"
#include "tests/support/modules.h"
#include "tests/support/new_field.h"
#include "zqkrnl/mem.h"
#include "zqkrnl/mod.h"

namespace {

constexpr uint32_t kPerGroup = 20, kSize = 30;
constexpr std::u16string_view kPrompt = u"Name of the customer";

// Not in the order of their making.
std::vector<std::u16string> Names(const char16_t* stem, uint32_t count) {
  std::vector<std::u16string> names;
  // 7919 is a prime and none of the counts used here is a multiple of it, so each number below
  // count comes once: with 20 names the order is 0, 19, 18, 17 and so on.
  for (uint32_t i = 0; i < count; ++i) names.push_back(stem + platform::DoubleToText(i * 7919 % count, 0));
  return names;
}

_FldS* Add(_ModuleS* module, KXGrp* group, const char16_t* name, uint32_t position) {
  _FldS* field;
  FldAllocFldF(module, group, name, position, u"CUSTOMER", name, nullptr, kFldAlphanumeric, 0, 0, 0, 0, 0, 1,
               256, 0, kSize, 0, nullptr, nullptr, 0, 0, nullptr, nullptr, nullptr, nullptr, nullptr,
               kPrompt.data(), nullptr, nullptr, 0, nullptr, nullptr, nullptr, &field);
  return field;
}

std::vector<_FldS*> AddGroup(const char16_t* name, const std::vector<std::u16string>& field_names) {
  _ModuleS* module = PrivateModule();
  KXGrp* group = KXGrp::AddGrpPo(module, name);
  std::vector<_FldS*> fields;
  fields.reserve(field_names.size());
  for (const std::u16string& field : field_names) {
    // Positions go up in tens from 10, as size() is read before the push.
    fields.push_back(Add(module, group, field.c_str(), 10 * static_cast<uint32_t>(fields.size() + 1)));
  }
  return fields;
}

// The prompt with its terminator and two buffers of 31 characters: 21 + 62 = 83 characters, 166
// bytes.
constexpr size_t kTextsAndBuffers = (kPrompt.size() + 1 + 2 * (kSize + 1)) * sizeof(char16_t);

void MakeAndDeleteFields(benchmark::State& state) {
  const DataInstance instance;
  const auto groups = Names(u"GROUP", state.range() / kPerGroup), fields = Names(u"FIELD", kPerGroup);
  for (auto _ : state) {
    for (const std::u16string& group : groups) AddGroup(group.c_str(), fields);
    // The next pass adds the same group names again, so everything is taken down here, the fields
    // first, as each points to its group.
    FldDelAllFldF();
    KXGrp::InitTaskV();
  }
  state.SetItemsProcessed(state.iterations() * state.range());

  const uint32_t before = MemGetHeapInfoP()->gross_bytes;
  AddGroup(u"G", fields);
  // One group of 20 fields is added after the loop, and its growth of the heap is spread over
  // them, so the figure for a field contains its share of the group. The 166 bytes for the texts
  // and buffers are taken off.
  state.counters["bytes beside texts and buffers"] =
      double(MemGetHeapInfoP()->gross_bytes - before) / kPerGroup + sizeof(KXGrpObj) - kTextsAndBuffers;
}
BENCHMARK(MakeAndDeleteFields)->Arg(2000)->Arg(20000)->Unit(benchmark::kMillisecond);

void MakeAndDeleteFields_Yardstick_Malloc(benchmark::State& state) {
  constexpr size_t kBlock = sizeof(_FldS) + kTextsAndBuffers;
  std::vector<void*> blocks(state.range());
  for (auto _ : state) {
    // Writing the whole block makes the system supply its pages, so their cost is measured too.
    // The blocks are all alive together before the first is freed.
    for (void*& block : blocks) benchmark::DoNotOptimize(memset(block = malloc(kBlock), 1, kBlock));
    for (void* block : blocks) free(block);
  }
  state.SetItemsProcessed(state.iterations() * state.range());
}
BENCHMARK(MakeAndDeleteFields_Yardstick_Malloc)->Arg(2000)->Arg(20000)->Unit(benchmark::kMillisecond);

void CheckAndGet(benchmark::State& state) {
  const DataInstance instance;
  const std::vector<_FldS*> fields = AddGroup(u"G", Names(u"FIELD", 200));
  // Counts a pass over the fields as 200 iterations, so the reported time is that of a single
  // field.
  while (state.KeepRunningBatch(fields.size())) {
    for (_FldS* field : fields) benchmark::DoNotOptimize(FldGetTypeU(FldValidHndH(field)));
  }
}
BENCHMARK(CheckAndGet);

void CheckAndGet_Yardstick_UnorderedSet(benchmark::State& state) {
  const DataInstance instance;
  const std::vector<_FldS*> fields = AddGroup(u"G", Names(u"FIELD", 200));
  const std::unordered_set<_FldS*> living(fields.begin(), fields.end());
  while (state.KeepRunningBatch(fields.size())) {
    // Looks at the field only after the set knows the pointer, so an unknown one would not be
    // followed.
    for (_FldS* field : fields) benchmark::DoNotOptimize(living.contains(field) ? field->type : 0);
  }
}
BENCHMARK(CheckAndGet_Yardstick_UnorderedSet);

void FieldByName(benchmark::State& state) {
  const DataInstance instance;
  const auto names = Names(u"CUSTOMER_", 200);
  // The vector is gone after this statement, but the group stays, as the vector held mere pointers
  // to what the module keeps.
  const KXGrp& group = *AddGroup(u"G", names).front()->group;
  while (state.KeepRunningBatch(names.size())) {
    for (const std::u16string& name : names) benchmark::DoNotOptimize(group.FindFldH(name.c_str()));
  }
}
BENCHMARK(FieldByName);

// From the same terminated text, but with regard to case.
void FieldByName_Yardstick_UnorderedMap(benchmark::State& state) {
  const auto names = Names(u"CUSTOMER_", 200);
  std::unordered_map<std::u16string_view, size_t> fields;
  // The keys are views into names, which therefore has to outlive the map and stay unchanged.
  for (const std::u16string& name : names) fields.emplace(name, fields.size());
  while (state.KeepRunningBatch(names.size())) {
    for (const std::u16string& name : names) benchmark::DoNotOptimize(fields.find(name.c_str())->second);
  }
}
BENCHMARK(FieldByName_Yardstick_UnorderedMap);

}  // namespace
