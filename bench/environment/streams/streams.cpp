// Serializers, memory streams and scratch memory, each beside its yardstick.
#include <benchmark/benchmark.h>
#include <sys/mman.h>

#include <cstring>
#include <deque>
#include <memory>
#include <string>
#include <vector>

#include "tests/support/data_instance.h"
#include "zqkrnl/kxfileserializer.h"
#include "zqkrnl/kxscratchmem.h"
#include "zqkrnl/kxstream.h"

namespace {

constexpr uint32_t kRecords = 1'000'000;

// ---- Records of ten members, written and read back

struct Record {
  unsigned char kind = 1;
  int id = 2;
  short width = 3, height = 4;
  double amount = 5;
  unsigned int flags = 6;
  long long stamp = 7;
  float ratio = 8;
  unsigned short count = 9;
  char16_t name[21] = u"a name of 20 letters";
};
// The nine numbers take 1+4+2+2+8+4+8+4+2 = 35 bytes and the name 20 characters of two bytes, its
// terminator left out; a record comes to 79.
constexpr uint32_t kRecordSize = 35 + 4 + 40;  // without alignment

void SerializeRecords(benchmark::State& state) {
  DataInstance instance;
  const auto mode = static_cast<FileSerializerModeE>(state.range(0));
  // 96 bytes a record leave 17 more than the 79 counted above, as the stream is given this fixed
  // block to write into.
  std::vector<char> bytes(kRecords * 96);
  Record record;
  // Lists the members once, so that writer and reader meet them in the same order. The writer's
  // lambda takes copies, the reader's takes references whose addresses ReadF fills.
  auto for_each_number = [&](auto use) {
    use(record.kind), use(record.id), use(record.width), use(record.height), use(record.amount);
    use(record.flags), use(record.stamp), use(record.ratio), use(record.count);
  };
  for (auto _ : state) {
    KXStreamMem stream(bytes.data(), bytes.size(), true, false);
    KXFileSerializerMem writer(&stream, mode, 0);
    for (uint32_t i = 0; i < kRecords; ++i) {
      for_each_number([&](auto value) { writer.WriteF(value); });
      writer.WriteF(record.name);
    }
    // Reads just the bytes the stream reports as its size, not the whole block, and in the mode
    // they were written in. The values land in the same record that the next iteration writes
    // again.
    KXFileSerializerMem reader(bytes.data(), stream.GetSizeUl(), mode, 0);
    for (uint32_t i = 0; i < kRecords; ++i) {
      for_each_number([&](auto& value) { reader.ReadF(&value); });
      reader.ReadF(record.name, std::size(record.name));
    }
    if (writer.IsInErrorB() || reader.IsInErrorB()) state.SkipWithError("failed");
  }
}
BENCHMARK(SerializeRecords)->Arg(0)->Arg(16)->Arg(19)->Unit(benchmark::kMillisecond);

void YardstickCopyRecords(benchmark::State& state) {
  std::vector<char> bytes(kRecords * kRecordSize);
  char record[kRecordSize] = {};
  for (auto _ : state) {
    for (uint32_t i = 0; i < kRecords; ++i)
      benchmark::DoNotOptimize(std::memcpy(&bytes[i * kRecordSize], record, kRecordSize));
    for (uint32_t i = 0; i < kRecords; ++i)
      benchmark::DoNotOptimize(std::memcpy(record, &bytes[i * kRecordSize], kRecordSize));
  }
}
BENCHMARK(YardstickCopyRecords)->Unit(benchmark::kMillisecond);

// ---- Growing to 256 MB

constexpr uint32_t kPieces = (256 << 20) / 64;

void MemoryStreamGrows(benchmark::State& state) {
  DataInstance instance;
  const char piece[64] = {};
  for (auto _ : state) {
    const std::unique_ptr<KXStream> stream(StreamCreateAutoMemStreamP());
    for (uint32_t i = 0; i < kPieces; ++i) stream->WriteF(piece, sizeof piece);
  }
}
BENCHMARK(MemoryStreamGrows)->Unit(benchmark::kMillisecond);

void YardstickVectorGrows(benchmark::State& state) {
  const std::string piece(64, 0);
  for (auto _ : state) {
    // Starts empty and without reserve, so the moves to larger blocks are measured along with the
    // copying of the 4,194,304 pieces of 64 bytes.
    std::vector<char> bytes;
    for (uint32_t i = 0; i < kPieces; ++i) bytes.insert(bytes.end(), piece.begin(), piece.end());
    benchmark::DoNotOptimize(bytes.data());
  }
}
BENCHMARK(YardstickVectorGrows)->Unit(benchmark::kMillisecond);

// ---- Texts that are given up at once, twice

void ScratchTexts(benchmark::State& state) {
  DataInstance instance;
  const Record record;
  for (auto _ : state) {
    KXScratchMem scratch(65536);
    for (int round = 0; round < 2; ++round) {
      for (uint32_t i = 0; i < kRecords; ++i) benchmark::DoNotOptimize(scratch.AddStrPsz(record.name));
      scratch.ResetV();
    }
  }
}
BENCHMARK(ScratchTexts)->Unit(benchmark::kMillisecond);

void YardstickDequeOfTexts(benchmark::State& state) {
  Record record;
  // Lets the record's address escape, so the compiler cannot work out the length of the name
  // beforehand.
  benchmark::DoNotOptimize(record);
  for (auto _ : state) {
    // A deque does not move its elements when it grows at the end, so the pointers to the texts
    // stay valid until clear().
    std::deque<std::u16string> texts;
    for (int round = 0; round < 2; ++round) {
      for (uint32_t i = 0; i < kRecords; ++i)
        benchmark::DoNotOptimize(texts.emplace_back(record.name).data());
      texts.clear();
    }
  }
}
BENCHMARK(YardstickDequeOfTexts)->Unit(benchmark::kMillisecond);

// What the host takes of that time, for handing out so many new pages.
void YardstickTouchPagesOfTexts(benchmark::State& state) {
  // 42 bytes for each of a million names, terminators included: 42,000,000 bytes, the texts of one
  // round.
  constexpr size_t kSize = kRecords * sizeof(Record::name);
  for (auto _ : state) {
    void* pages = mmap(nullptr, kSize, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    // An anonymous mapping gets its pages when they are first written, so without the memset mmap
    // alone would cost next to nothing. munmap gives them back and the next pass pays again.
    benchmark::DoNotOptimize(std::memset(pages, 1, kSize));
    munmap(pages, kSize);
  }
}
BENCHMARK(YardstickTouchPagesOfTexts)->Unit(benchmark::kMillisecond);

}  // namespace
