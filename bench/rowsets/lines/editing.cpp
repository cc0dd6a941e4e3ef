// Lists of 10 mixed fields that keep both forms: editing, memory, growth, and trees.
#include <benchmark/benchmark.h>
#include <malloc.h>

#include "bench/rowsets/once.h"
#include "fields/definitions/group.h"
#include "tests/support/data_instance.h"
#include "tests/support/new_field.h"
#include "zqkrnl/cardinst.h"
#include "zqkrnl/fldcnv.h"
#include "zqkrnl/fldval.h"
#include "zqkrnl/ginstfind.h"
#include "zqkrnl/ginstline.h"

namespace {

constexpr uint32_t kLines = 100'000, kBound = kGinstDbBound | kGinstKeepsDbValues;

// Ten fields with a value each, in their display form and their database form. NewList makes its
// lines while these values are current; `values` keeps the texts in the order of the fields for
// the bulk load.
struct Customers {
  Customers() {
    const std::pair<NewField, const char16_t*> kinds[] = {
        {{.name = u"NO", .type = kFldNumber, .size = 8, .attributes = kAttrKey}, u"10042"},
        {{.name = u"NAME", .size = 30}, u"Tremblay et fils"},
        {{.name = u"STREET", .size = 40}, u"12, rue des Érables"},
        {{.name = u"OWES", .type = kFldCurrency, .size = 12, .decimals = 2, .display_mask = u"#,###,###.##$"},
         u"-12345.6"},
        {{.name = u"DUE", .type = kFldDate}, u"2019/12/25"},
        {{.name = u"SEEN", .type = kFldDateTime, .size = 19}, u"2019/12/25 08:30:15"},
        {{.name = u"STATE", .type = kFldNumericChoice, .size = 2, .choices = u"O:Open,S:Sent,P:Paid"}, u"2"},
        {{.name = u"ZIP", .type = kFldFormattedString, .size = 6, .input_mask = u">L#>L_ #>L#"}, u"H2X1Y4"},
        {{.name = u"CODE", .type = kFldUpperAlphanumeric}, u"AB-17"},
        {{.name = u"NOTE", .size = 20}, u""},
    };
    // The pointers kept in `values` are to string literals, so they outlive `kinds`.
    for (const auto& [field, value] : kinds) {
      FldChgValF(nullptr, AddField(field), value, true);
      values.push_back(value);
    }
    // Comes after all values are set, as it converts what the fields hold at this moment.
    FldGrpCnvAllValToDbValF(u"G");
    // The fields above name no group, so this relies on NewField putting them in G.
    group = KXGrp::FindGrpPo(u"G");
    name = group->FindFldH(u"NAME");
  }
  static _GrpInstS* NewList(uint32_t lines, uint32_t options = kBound) {
    _GrpInstS* list = GinstExCreateGInstH(u"G", kHorizontalInstance, options, true, 0, 0, 0);
    for (uint32_t line = 0; line < lines; ++line) GinstAppendLineF(list, kLineUnchanged);
    return list;
  }

  DataInstance instance;
  std::vector<const char16_t*> values;
  KXGrp* group;
  _FldS* name;
};

void InstanceEditEveryLine(benchmark::State& state) {
  Customers customers;
  _GrpInstS* list = customers.NewList(kLines);
  for (auto _ : state) {
    // Lines count from 1. A line has to be selected before the field is changed, as the change
    // goes to the selected line.
    for (uint32_t line = 1; line <= kLines; ++line) {
      GinstExSelLineF(list, line, 0, 0);
      FldChgValF(nullptr, customers.name, u"Tremblay et fille", true);
    }
  }
}
BENCHMARK(InstanceEditEveryLine)->Unit(benchmark::kMillisecond);

// Does by hand what editing a line takes: unpack it, change the name, convert, pack it again. This
// is the measure for InstanceEditEveryLine.
void InstanceYardstickReadConvertSave(benchmark::State& state) {
  Customers customers;
  // Each line has a fixed place: index 3 starts at byte 1,536. A packed line must not be longer
  // than this.
  constexpr size_t kRoom = 512;
  std::vector<uint8_t> lines(kLines * kRoom);
  for (size_t line = 0; line < kLines; ++line)
    customers.group->SaveToBufF(&lines[line * kRoom], true, true, nullptr);
  for (auto _ : state) {
    for (size_t line = 0; line < kLines; ++line) {
      customers.group->ReadFromBufU(&lines[line * kRoom], true, true, 0, nullptr, nullptr, nullptr, false,
                                    true);
      FldChgValF(nullptr, customers.name, u"Tremblay et fille", true);
      // The database form must follow the new name before the line is packed again.
      FldGrpCnvAllValToDbValF(u"G");
      customers.group->SaveToBufF(&lines[line * kRoom], true, true, nullptr);
    }
  }
}
BENCHMARK(InstanceYardstickReadConvertSave)->Unit(benchmark::kMillisecond);

// The aim: the bytes of the values, 12 for each field and 200 for each line.
void InstanceMemory(benchmark::State& state) {
  Customers customers;
  uint32_t packed;
  // Without a buffer, only the size is asked for.
  customers.group->SaveToBufF(nullptr, true, true, &packed);
  // malloc maps large blocks separately and counts them in hblkhd, not in uordblks, so both are
  // needed.
  const auto in_use = [] { return mallinfo2().uordblks + mallinfo2().hblkhd; };
  for (auto _ : state) {
    const size_t before = in_use();
    // The list is not freed before the second reading, so the difference is what it holds:
    // 30,000,000 bytes more are 300 a line.
    customers.NewList(kLines);
    state.counters["bytes_a_line"] = double(in_use() - before) / kLines;
  }
  state.counters["aim"] = packed + 200;
}
BENCHMARK(InstanceMemory)->Iterations(1)->Unit(benchmark::kMillisecond);

// Ten times the lines may take twelve times as long.
void InTwoSizes(benchmark::internal::Benchmark* run) { run->Arg(kLines)->Arg(10 * kLines)->Apply(Once); }

void InstanceAppend(benchmark::State& state) {
  Customers customers;
  for (auto _ : state) customers.NewList(state.range());
}
BENCHMARK(InstanceAppend)->Apply(InTwoSizes);

void InstanceBulkLoad(benchmark::State& state) {
  Customers customers;
  for (auto _ : state) {
    _GinstBulkLoadS* load;
    // The list starts empty, and lines are added only between the start and the end of the load.
    GinstBulkStartLoadingF(customers.NewList(0, kGinstKeepsDeletedLines), &load);
    for (int64_t line = 0; line < state.range(); ++line)
      GinstBulkAddLineF(load, false, customers.values.data(), nullptr, kLineInserted);
    GinstBulkEndLoadingF(load);
  }
}
BENCHMARK(InstanceBulkLoad)->Apply(InTwoSizes);

void InstanceInsertAndDeleteAtTheTop(benchmark::State& state) {
  Customers customers;
  _GrpInstS* list = customers.NewList(1);
  for (auto _ : state) {
    // As many lines are deleted as inserted, so the list does not grow from pass to pass.
    for (int64_t line = 0; line < state.range(); ++line) GinstInsEmptyLineF(list, kLineInserted);
    for (int64_t line = 0; line < state.range(); ++line) GinstDelLineF(list);
  }
}
BENCHMARK(InstanceInsertAndDeleteAtTheTop)->Apply(InTwoSizes);

void InstanceDeleteAllForDb(benchmark::State& state) {
  Customers customers;
  // Filled before the timing starts, so only the deletion counts.
  _GrpInstS* list = customers.NewList(state.range());
  for (auto _ : state) GinstDelAllLineF(list, kDeleteLinesForDb);
}
BENCHMARK(InstanceDeleteAllForDb)->Apply(InTwoSizes);

// Each line has a detail list and a detail record.
void InstanceTreeMakeWalkSnapshotDelete(benchmark::State& state) {
  Customers customers;
  _CardDefS* definition;
  _CardGrpS *root, *detail;
  constexpr uint32_t kOptions = kBound | kGinstMayHaveGhost;
  CardDefCreateCardF(ModuleNamed(), u"TREE", kDeleteLineByLine, &definition);
  // The root has no father; it is written to `root`, which the two groups below need as theirs.
  CardGrpCreateCardGrpF(definition, nullptr, customers.group, kHorizontalInstance, kOptions, 0, 0, 1, 0, 0,
                        nullptr, 0, &root);
  // Each group is made by adding a field to it, and `detail` only takes the result.
  for (auto [name, type] : {std::pair(u"LIST", kHorizontalInstance), {u"RECORD", kVerticalInstance}})
    CardGrpCreateCardGrpF(definition, root, AddField({.group = name})->group, type, kOptions, 0, 0, 0, 0, 0,
                          nullptr, 0, &detail);
  for (auto _ : state) {
    _CardInstS* card = CardInstCreateH(definition);
    _GrpInstS* list = CardInstGetRootGInstH(card);
    for (int64_t line = 0; line < state.range(); ++line) GinstAppendLineF(list, kLineUnchanged);
    // Selecting each line with its children makes the walk reach the details too.
    for (int64_t line = 1; line <= state.range(); ++line) GinstExSelLineF(list, line, kSelectChildren, 0);
    if (GinstTakeSnapShotF(list, true)) state.SkipWithError("no snapshot");
    // The card is made and deleted within the pass, so both count.
    CardInstDelCardInstF(card);
  }
}
BENCHMARK(InstanceTreeMakeWalkSnapshotDelete)->Arg(kLines / 10)->Arg(kLines)->Apply(Once);

}  // namespace
