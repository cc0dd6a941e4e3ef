// Buffered and compressed files, micro-repository files and partitions, each beside its yardstick.
#include <benchmark/benchmark.h>
#include <fcntl.h>
#include <unistd.h>
#include <zlib.h>

#include <cstdio>
#include <cstring>
#include <filesystem>
#include <random>
#include <string>

#include "bench/scratch_drive.h"
#include "tests/support/data_instance.h"
#include "zqkrnl/file.h"
#include "zqkrnl/filepart.h"
#include "zqkrnl/filevlt.h"

namespace {

constexpr uint32_t kBlock = 16384;
constexpr size_t kMegabyte = 1 << 20;

// A data instance and its drive D:.
class Scene {
 public:
  Scene() {
    for (const char* folder : {"1", "2", "3"}) std::filesystem::create_directory(drive_ / folder);
  }
  std::string Host(const std::string& name) const { return drive_ / name; }

 private:
  DataInstance instance_;
  ScratchDrive drive_{u'D'};
};

// ---- Small records

constexpr int kSmallRecords = 1'000'000;

void PlainFileRecords(benchmark::State& state) {
  Scene scene;
  char record[16] = {};
  for (auto _ : state) {
    _BufFileS* file = FileOpenFileExH(u"D:\\f", kFileCreate, nullptr);
    for (int i = 0; i < kSmallRecords; ++i) FileWriteNByteF(file, record, sizeof record);
    FileCloseFileF(file);
    file = FileOpenFileExH(u"D:\\f", kFileRead, nullptr);
    for (int i = 0; i < kSmallRecords; ++i) FileReadNByteF(file, record, sizeof record);
    FileCloseFileF(file);
  }
}
BENCHMARK(PlainFileRecords)->Unit(benchmark::kMillisecond);

void YardstickFwriteAndFread(benchmark::State& state) {
  Scene scene;
  char record[16] = {};
  for (auto _ : state) {
    FILE* file = std::fopen(scene.Host("f").c_str(), "wb");
    for (int i = 0; i < kSmallRecords; ++i) std::fwrite(record, sizeof record, 1, file);
    std::fclose(file);
    file = std::fopen(scene.Host("f").c_str(), "rb");
    for (int i = 0; i < kSmallRecords; ++i)
      benchmark::DoNotOptimize(std::fread(record, sizeof record, 1, file));
    std::fclose(file);
  }
}
BENCHMARK(YardstickFwriteAndFread)->Unit(benchmark::kMillisecond);

// ---- Compression

// 64 MB that look like definitions of fields: counted and blank-padded texts between small numbers.
const std::string& KernelRecords() {
  static const std::string records = [] {
    const std::string words[] = {"Customer", "Order",    "Line",    "Date",    "Amount",   "Code",
                                 "Name",     "Address",  "City",    "Country", "Price",    "Quantity",
                                 "Invoice",  "Total",    "Status",  "Product", "Supplier", "Phone",
                                 "Tax",      "Discount", "Account", "Due",     "Number",   "Unit"};
    std::mt19937 random(1);
    std::string bytes;
    auto add_number = [&](auto number) { bytes.append(reinterpret_cast<char*>(&number), sizeof number); };
    auto add_text = [&](const std::string& text) {
      add_number(uint16_t(text.size()));
      for (char16_t c : text) add_number(c);
    };
    auto word = [&] { return words[random() % std::size(words)]; };
    for (uint32_t id = 1; bytes.size() < 64 * kMegabyte; ++id) {
      const std::string first = word(), second = word();
      add_number(id);
      add_text((first + "_" + second + std::to_string(random() % 100) + std::string(30, ' ')).substr(0, 30));
      for (uint32_t bound : {12, 80, 3, 1, 1, 2000}) add_number(uint32_t(random() % bound));
      add_text(first + " " + second + ":");
      add_text(random() % 3
                   ? ""
                   : "SELECT " + word() + ", " + word() + " FROM " + word() + " WHERE " + second + " = :1");
      add_text(random() % 4 ? "" : "###,##0.00");
      for (uint32_t bound : {640, 480, 200, 2, 1, 1}) add_number(uint16_t(random() % bound));
    }
    return bytes.substr(0, 64 * kMegabyte);
  }();
  return records;
}

const std::string& RandomBytes() {
  static const std::string noise = [] {
    std::mt19937 random(1);
    std::string bytes(64 * kMegabyte, 0);
    for (char& byte : bytes) byte = static_cast<char>(random());
    return bytes;
  }();
  return noise;
}

using Data = const std::string& (*)();

void WriteCompressed(const std::string& data) {
  _BufFileS* file = FileOpenFileExH(u"D:\\f", kFileCreate | kFileCompressed, nullptr);
  FileWriteNByteF(file, data.data(), data.size());
  FileCloseFileF(file);
}

void CompressedFileWrite(benchmark::State& state, Data source) {
  Scene scene;
  const std::string& data = source();
  for (auto _ : state) WriteCompressed(data);
  state.counters["file_size"] = std::filesystem::file_size(scene.Host("f"));
}

void CompressedFileRead(benchmark::State& state, Data source) {
  Scene scene;
  WriteCompressed(source());
  std::string data(source().size(), 0);
  for (auto _ : state) {
    _BufFileS* file = FileOpenFileExH(u"D:\\f", kFileCompressed, nullptr);
    FileReadNByteF(file, data.data(), data.size());
    FileCloseFileF(file);
  }
  if (data != source()) state.SkipWithError("other bytes came back");
}

void WriteDeflated(const Scene& scene, const std::string& data) {
  FILE* file = std::fopen(scene.Host("f").c_str(), "wb");
  z_stream stream{};
  deflateInit2(&stream, 1, Z_DEFLATED, -15, 8, Z_DEFAULT_STRATEGY);
  Bytef packed[2 * kBlock];
  for (size_t at = 0; at < data.size(); at += kBlock) {
    deflateReset(&stream);
    stream.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(&data[at]));
    stream.avail_in = kBlock;
    stream.next_out = packed;
    stream.avail_out = sizeof packed;
    deflate(&stream, Z_FINISH);
    const uint16_t size = stream.total_out;
    std::fwrite(&size, sizeof size, 1, file);
    std::fwrite(packed, size, 1, file);
  }
  deflateEnd(&stream);
  std::fclose(file);
}

void YardstickZlibWrite(benchmark::State& state) {
  Scene scene;
  const std::string& data = KernelRecords();
  for (auto _ : state) WriteDeflated(scene, data);
  state.counters["file_size"] = std::filesystem::file_size(scene.Host("f"));
}

void YardstickZlibRead(benchmark::State& state) {
  Scene scene;
  WriteDeflated(scene, KernelRecords());
  std::string data(KernelRecords().size(), 0);
  z_stream stream{};
  inflateInit2(&stream, -15);
  Bytef packed[2 * kBlock];
  for (auto _ : state) {
    FILE* file = std::fopen(scene.Host("f").c_str(), "rb");
    uint16_t size;
    for (size_t at = 0; std::fread(&size, sizeof size, 1, file) && std::fread(packed, size, 1, file);
         at += kBlock) {
      inflateReset(&stream);
      stream.next_in = packed;
      stream.avail_in = size;
      stream.next_out = reinterpret_cast<Bytef*>(&data[at]);
      stream.avail_out = kBlock;
      inflate(&stream, Z_FINISH);
    }
    std::fclose(file);
  }
  inflateEnd(&stream);
}

void YardstickCopyRandomBytes(benchmark::State& state) {
  const std::string& data = RandomBytes();
  std::string copy(data.size(), 0);
  for (auto _ : state) benchmark::DoNotOptimize(std::memcpy(copy.data(), data.data(), data.size()));
}

// What the host takes of the time for random bytes.
void YardstickWriteRandomBytes(benchmark::State& state) {
  Scene scene;
  const std::string& data = RandomBytes();
  for (auto _ : state) {
    const int file = creat(scene.Host("f").c_str(), 0600);
    for (size_t at = 0; at < data.size(); at += kBlock)
      benchmark::DoNotOptimize(write(file, &data[at], kBlock));
    close(file);
  }
}

BENCHMARK_CAPTURE(CompressedFileWrite, records, KernelRecords)->Unit(benchmark::kMillisecond);
BENCHMARK(YardstickZlibWrite)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(CompressedFileRead, records, KernelRecords)->Unit(benchmark::kMillisecond);
BENCHMARK(YardstickZlibRead)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(CompressedFileWrite, random, RandomBytes)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(CompressedFileRead, random, RandomBytes)->Unit(benchmark::kMillisecond);
BENCHMARK(YardstickCopyRandomBytes)->Unit(benchmark::kMillisecond);
BENCHMARK(YardstickWriteRandomBytes)->Unit(benchmark::kMillisecond);

// ---- A micro-repository file of 20 MB, whose body is stored or compressed

constexpr _DatePacketS kDate = {2020, 1, 2, 3, 4, 6};

void WriteMicroRepositoryFile(const Scene& scene, const std::string& data) {
  _BufFileS* file = FileOpenFileExH(u"D:\\f", kFileCreate | kFileCompressed, nullptr);
  FileWriteMVltHeaderF(file, &kDate, kMVltSignature);
  for (size_t at = 0; std::filesystem::file_size(scene.Host("f")) < 20 * kMegabyte; at += kBlock)
    FileWriteNByteF(file, &data[at % data.size()], kBlock);
  FileWriteMVltTrailerF(file, &kDate, kMVltSignature);
  FileCloseFileF(file);
}

void MicroRepositoryCheckAndRead(benchmark::State& state, Data source) {
  Scene scene;
  WriteMicroRepositoryFile(scene, source());
  char piece[4096];
  for (auto _ : state) {
    _BufFileS* file = FileOpenFileExH(u"D:\\f", kFileCompressed, nullptr);
    if (FileCheckMVltFileF(file, &kDate, kMVltSignature) != kSuccess) state.SkipWithError("refused");
    while (FileReadNByteF(file, piece, sizeof piece) == kSuccess) benchmark::DoNotOptimize(piece);
    FileCloseFileF(file);
  }
}

void MicroRepositoryPropagate(benchmark::State& state) {
  Scene scene;
  WriteMicroRepositoryFile(scene, RandomBytes());
  for (auto _ : state) {
    if (FilePropagateMVltThroughMPathF(u"f", u"D:\\;D:\\1;D:\\2;D:\\3", 0, kPropagateUp) != 0)
      state.SkipWithError("failed");
  }
}

void YardstickCopyFile(benchmark::State& state) {
  Scene scene;
  WriteMicroRepositoryFile(scene, RandomBytes());
  for (auto _ : state) {
    for (int copy = 1; copy <= state.range(0); ++copy) {
      std::filesystem::copy_file(scene.Host("f"), scene.Host(std::to_string(copy) + "/f"),
                                 std::filesystem::copy_options::overwrite_existing);
    }
  }
}

BENCHMARK_CAPTURE(MicroRepositoryCheckAndRead, stored, RandomBytes)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(MicroRepositoryCheckAndRead, compressed, KernelRecords)->Unit(benchmark::kMillisecond);
BENCHMARK(MicroRepositoryPropagate)->Unit(benchmark::kMillisecond);
BENCHMARK(YardstickCopyFile)->Arg(1)->Arg(3)->Unit(benchmark::kMillisecond);

// ---- The last of 10,000 partitions of one size

constexpr uint32_t kSections = 10'000;

// Byte by byte, since every creation would search the file.
void WriteSections(const Scene& scene, uint32_t size) {
  FILE* file = std::fopen(scene.Host("f").c_str(), "wb");
  for (uint32_t i = 1; i <= kSections; ++i) {
    std::string section = "qpar" + std::string(26 + size, 0);
    for (int offset : {4, 8}) std::memcpy(&section[offset], &size, sizeof size);
    std::snprintf(&section[12], 16, "SECTION%u", i);
    std::fwrite(section.data(), section.size(), 1, file);
  }
  std::fclose(file);
}

void PartitionFindLast(benchmark::State& state) {
  Scene scene;
  WriteSections(scene, state.range(0));
  _BufFileS* file = FileOpenPartitionFileH(u"D:\\f", kFileRead);
  for (auto _ : state) {
    if (FileClosePartitionF(FileOpenPartitionH(file, u"Section10000", 0)) != kSuccess)
      state.SkipWithError("not found");
  }
  FileClosePartitionFileF(file);
}
BENCHMARK(PartitionFindLast)->Arg(100)->Arg(5000)->Unit(benchmark::kMillisecond);

void YardstickPreadHeaders(benchmark::State& state) {
  Scene scene;
  WriteSections(scene, state.range(0));
  const int file = open(scene.Host("f").c_str(), O_RDONLY);
  char header[30];
  for (auto _ : state) {
    for (uint32_t i = 0; i < kSections; ++i)
      benchmark::DoNotOptimize(pread(file, header, sizeof header, i * (sizeof header + state.range(0))));
  }
  close(file);
}
BENCHMARK(YardstickPreadHeaders)->Arg(100)->Arg(5000)->Unit(benchmark::kMillisecond);

}  // namespace
