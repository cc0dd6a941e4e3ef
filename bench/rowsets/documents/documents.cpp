// A list to memory and back, beside the group's own functions for as many lines: at most 3 times their time.
#include "bench/rowsets/mixed_lines.h"
#include "siblings/xml.h"
#include "zqkrnl/ginstfile.h"
#include "zqkrnl/kxstream.h"
#include "zqkrnl/mem.h"

namespace {

constexpr uint32_t kLines = 100'000;

// Saves and reads the same line again and again, without a list around it. This is the measure for
// ToMemoryAndBack in binary form.
void BinaryOfGroup(benchmark::State& state) {
  MixedLines lines(1, 0);
  lines.Read();
  KXGrp* group = GinstGetGrpH(lines.root);
  for (auto _ : state) {
    const std::unique_ptr<KXStream> out(StreamCreateAutoMemStreamP());
    for (uint32_t i = 0; i < kLines; ++i) group->SaveToStreamF(out.get(), true, true, true);
    // Reads from the memory that `out` holds, so `out` has to live longer.
    KXStreamMem in(out->GetMemP(), out->GetSizeUl(), false, false);
    // The loop above writes no count, so the reads must match the saves in number.
    for (uint32_t i = 0; i < kLines; ++i) group->ReadFromStreamF(&in, true, true, nullptr, nullptr, false);
  }
}

void XmlOfGroup(benchmark::State& state) {
  MixedLines lines(1, 0);
  lines.Read();
  KXGrp* group = GinstGetGrpH(lines.root);
  for (auto _ : state) {
    XmlInterface::Owner xml;
    XmlInterface::CreateWriterToMemF(&xml, false, false, u"UTF-8");
    xml->StartElemB(nullptr, u"seqM", nullptr);
    for (uint32_t i = 0; i < kLines; ++i) {
      xml->StartElemB(nullptr, u"M", nullptr);
      group->SaveToXMLF(false, true, false, xml.get(), nullptr);
      xml->EndElemB();
    }
    uint32_t size;
    // The document has to be taken out first, as the next call puts a reader in the writer's
    // place. The block is freed by hand below.
    void* block = xml->TakeDocumentP(&size);
    Require(state, XmlInterface::CreateReaderFromMemF(block, size, false, &xml));
    // The first SelectElemB enters seqM; each further one enters an M, which LeaveElemB leaves
    // after reading. The loop ends where no M is left.
    for (xml->SelectElemB(); xml->SelectElemB(); xml->LeaveElemB())
      group->ReadFromXMLF(false, xml.get(), nullptr);
    MemFreeF(block);
  }
}

void ToMemoryAndBack(benchmark::State& state, bool xml) {
  // Saving and reading get the same options, as the reader has to expect the states that were
  // written.
  constexpr uint32_t kOptions = kDocInstanceState | kDocLineStates | kDocValueStates;
  MixedLines lines(kLines, 0);
  lines.Read();
  for (auto _ : state) {
    void* block;
    uint32_t size;
    Require(state, GinstSaveGInstToBufF(lines.root, &block, false, false, false, true, xml, nullptr, kOptions,
                                        nullptr, nullptr, &size));
    Require(state, GinstReadGInstFromBufF(lines.root, block, size, false, true, xml, kOptions, nullptr,
                                          nullptr, nullptr));
    MemFreeF(block);
  }
}

BENCHMARK(BinaryOfGroup)->Iterations(3)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(ToMemoryAndBack, binary, false)->Iterations(3)->Unit(benchmark::kMillisecond);
BENCHMARK(XmlOfGroup)->Iterations(1)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(ToMemoryAndBack, xml, true)->Iterations(1)->Unit(benchmark::kMillisecond);

}  // namespace
