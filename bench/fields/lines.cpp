// 100,000 lines of 20 fields of mixed types.
#include <benchmark/benchmark.h>

#include <vector>

#include "fields/group.h"
#include "tests/support/data_instance.h"
#include "tests/support/new_field.h"
#include "zqkrnl/fldcnv.h"
#include "zqkrnl/fldline.h"
#include "zqkrnl/fldval.h"

namespace {

constexpr size_t kLines = 100'000, kFields = 20;

struct OrderLines {
  OrderLines() {
    const std::pair<NewField, const char16_t*> kinds[] = {
        {{.type = kFldNumber, .size = 8}, u"10042"},
        {{.size = 30}, u"Tremblay et fils"},
        {{.size = 40}, u"12, rue des Érables"},
        {{.type = kFldCurrency, .size = 12, .decimals = 2, .display_mask = u"#,###,###.##$"}, u"-12345.6"},
        {{.type = kFldDate}, u"2019/12/25"},
        {{.type = kFldDateTime, .size = 19}, u"2019/12/25 08:30:15"},
        {{.type = kFldNumericChoice, .size = 2, .choices = u"O:Open,S:Sent,P:Paid"}, u"2"},
        {{.type = kFldFormattedString, .size = 6, .input_mask = u">L#>L_ #>L#"}, u"H2X1Y4"},
        {{.type = kFldUpperAlphanumeric}, u"AB-17"},
        {{.size = 20}, u""},
    };
    for (size_t i = 0; i < kFields; ++i) {
      // The ten kinds are used twice, giving fields A to T. The binding is a copy, so setting the
      // name leaves the table as it is.
      auto [field, value] = kinds[i % std::size(kinds)];
      const char16_t name[] = {static_cast<char16_t>(u'A' + i), 0};
      field.name = name;
      FldChgValF(nullptr, AddField(field), value, true);
    }
    // The values were set as text; the db forms have to exist before their size is added up and
    // the lines are copied from them.
    FldGrpCnvAllValToDbValF(u"G");
    size = FldComputeAllGrpFldValSizeU(u"G");
    whole.resize(kLines * size);
    // Four bytes more per field, 80 per line, for the packed form, which is written here too.
    other.resize(kLines * (size + kFields * sizeof(uint32_t)));
    for (size_t line = 0; line < kLines; ++line) FldCopyAllGrpFldToBufF(u"G", &whole[line * size]);
  }

  // First member, so it is there before the constructor adds fields and goes after the buffers.
  DataInstance instance;
  size_t size;
  std::vector<uint8_t> whole, other;
};

// Items are values, each converted in both directions.
void LinesToScreenFormAndBack(benchmark::State& state) {
  OrderLines lines;
  const KXGrp* group = KXGrp::FindGrpPo(u"G");
  for (auto _ : state) {
    for (size_t line = 0; line < kLines; ++line) {
      const uint8_t* from = &lines.whole[line * lines.size];
      for (_FldS& field : FieldsOf(group)) {
        // The line has no separators: each field takes its bytes, and its own size then tells
        // where the next one starts. The order of FieldsOf has to be the one in which the line was
        // written.
        field.DbValue().Put(from, field.db_size);
        from += field.DbValue().ByteSize();
      }
      FldGrpCnvAllDbValToValF(u"G");
      FldGrpCnvAllValToDbValF(u"G");
      // Goes to the other buffer, so whole is unchanged for the next pass.
      FldCopyAllGrpFldToBufF(u"G", &lines.other[line * lines.size]);
    }
  }
  state.SetItemsProcessed(state.iterations() * kLines * kFields);
}
BENCHMARK(LinesToScreenFormAndBack)->Unit(benchmark::kMillisecond);

void LinesPackAndUnpack(benchmark::State& state) {
  OrderLines lines;
  const size_t room = lines.other.size() / kLines;
  for (auto _ : state) {
    for (size_t line = 0; line < kLines; ++line)
      FldGrpPackLineBufU(u"G", &lines.whole[line * lines.size], &lines.other[line * room]);
    // Unpacks into the place the lines came from, so the next pass packs what this one restored.
    for (size_t line = 0; line < kLines; ++line)
      FldGrpUnpackLineBufV(u"G", &lines.other[line * room], &lines.whole[line * lines.size]);
  }
}
BENCHMARK(LinesPackAndUnpack)->Unit(benchmark::kMillisecond);

void LinesYardstickCopyThereAndBack(benchmark::State& state) {
  OrderLines lines;
  for (auto _ : state) {
    for (auto [from, to] : {std::pair{&lines.whole, &lines.other}, {&lines.other, &lines.whole}}) {
      // other is the larger buffer, so the size of whole is the limit in both directions.
      for (size_t at = 0; at < lines.whole.size(); at += lines.size)
        memcpy(&(*to)[at], &(*from)[at], lines.size);
      benchmark::ClobberMemory();
    }
  }
}
BENCHMARK(LinesYardstickCopyThereAndBack)->Unit(benchmark::kMillisecond);

}  // namespace
