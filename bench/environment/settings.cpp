// Settings beside a number of the thread and a map of the file's lines; text files beside a memory copy.
#include <benchmark/benchmark.h>
#include <malloc.h>

#include <cstring>
#include <fstream>
#include <map>
#include <thread>

#include "platform/runtime_files.h"
#include "tests/support/data_instance.h"
#include "zqkrnl/zqkrnl.h"

namespace {

// ---- Getters

thread_local uint32_t own_language = 2;

// Behind a call, like the getters.
[[gnu::noipa]] uint32_t ReadOwnLanguage() { return own_language; }

void GetterYardstick(benchmark::State& state) {
  benchmark::DoNotOptimize(&own_language);
  for (auto _ : state) benchmark::DoNotOptimize(ReadOwnLanguage());
}
BENCHMARK(GetterYardstick)->Name("Setting/thread_local");

void EntryByNumber(benchmark::State& state) {
  DataInstance instance;
  uint32_t language;
  for (auto _ : state) benchmark::DoNotOptimize(EnvGetEntryValF(nullptr, kEnvLanguage, &language));
}
BENCHMARK(EntryByNumber)->Name("Setting/EnvGetEntryValF");

void CurrentLanguage(benchmark::State& state) {
  DataInstance instance;
  for (auto _ : state) benchmark::DoNotOptimize(EnvGetCurLangU());
}
BENCHMARK(CurrentLanguage)->Name("Setting/EnvGetCurLangU");

// ---- A settings file of 200 lines

std::string ManySettings() {
  // The text starts without a newline at its end, so the loop puts one in front of every line it
  // adds and the last line stays unterminated; number 6 becomes "Setting6=The value of this key".
  std::string lines = "DIR=C:\\srv\\shop\nLANGUE=1\nCOMMIT=30\nSTATION=DESK\nQVBACKGROUND=200,200,200";
  for (int line = 6; line < 200; ++line)
    lines += "\nSetting" + std::to_string(line) + "=The value of this key";
  return lines;
}

std::string HostPathOfSettings() {
  return platform::ToHostPath(CurrentSettings().settings_path, platform::PathUse::kExisting).path;
}

void SettingsYardstick(benchmark::State& state) {
  DataInstance instance(ManySettings());
  std::string path = HostPathOfSettings();
  for (auto _ : state) {
    std::map<std::string, std::string> values;
    std::ifstream file(path);
    for (std::string line; std::getline(file, line);) {
      size_t equals = line.find('=');
      // The first '=' splits key from value, so later ones stay in the value; a line without one
      // is passed over. emplace keeps the value that came first when a key is repeated.
      if (equals != line.npos) values.emplace(line.substr(0, equals), line.substr(equals + 1));
    }
    benchmark::DoNotOptimize(values);
  }
}
BENCHMARK(SettingsYardstick)->Name("SettingsFile/std::map");

// A file that has just changed is read anew, any other is known from the last time.
void FillBlock(benchmark::State& state) {
  DataInstance instance(ManySettings());
  std::string host_path = HostPathOfSettings();
  // The file has been written just now and would count as changed; the wait lets it grow older, so
  // that the rounds with changed:0 measure the known file.
  std::this_thread::sleep_for(std::chrono::milliseconds(150));
  _EnvBlockS block = {};
  for (uint32_t round = 0; auto _ : state) {
    // std::ios::in keeps the stream from truncating the file, so '[' replaces the first byte and
    // the length stays. Rounds 0, 64, 128 and so on write; the temporary stream is closed at the
    // end of the statement, before the block is filled. The write itself counts in the measured
    // time.
    if (state.range(0) && round++ % 64 == 0) std::ofstream(host_path, std::ios::in) << '[';
    EnvRetrieveEnvInfoF(0, &block, CurrentSettings().settings_path);
  }
}
BENCHMARK(FillBlock)->Name("SettingsFile/EnvRetrieveEnvInfoF")->ArgName("changed")->Arg(0)->Arg(1);

// ---- What an idle data instance needs in environment/, beside the 8192 bytes of its block

void IdleMemory(benchmark::State& state) {
  MisSetMultiThreadV();
  size_t bytes = 0;
  for (auto _ : state) {
    size_t before = mallinfo2().uordblks;
    for (uint32_t instance = 0; instance < kMostInstances; ++instance) {
      for (auto start : {EnvInitTaskF, IdsInitTaskF, WutInitTaskF, ZipInitTaskF}) start(instance);
    }
    // Taken while the instances still hold their memory, thus before ClearAll. It is a mean per
    // instance, and the integer division drops the remainder.
    bytes = (mallinfo2().uordblks - before) / kMostInstances;
    for (uint32_t instance = 0; instance < kMostInstances; ++instance) InstanceTableBase::ClearAll(instance);
  }
  MisLeaveMultiThreadF();
  state.counters["block"] = sizeof(_EnvBlockS);
  state.counters["in_all"] = static_cast<double>(sizeof(_EnvBlockS) + bytes);
}
BENCHMARK(IdleMemory)->Name("IdleInstance/bytes")->Iterations(1);

// ---- A text file of 50 MB

constexpr size_t kTextBytes = 50 << 20;
using platform::TextEncoding;

std::u16string LongText(TextEncoding encoding) {
  std::u16string text;
  // Whole lines are added until the limit is reached, so the text can pass it by less than one
  // line. Big-endian UTF-16 takes two bytes a unit and therefore half the units: 26,214,400
  // instead of 52,428,800.
  while (text.size() < (encoding == TextEncoding::kUtf16Big ? kTextBytes / 2 : kTextBytes)) {
    text += u"La commande du client est complète et sera livrée lundi. La facture suit par courrier.\r\n";
  }
  return text;
}

// Into a new block, as the text is.
void TextYardstick(benchmark::State& state, TextEncoding encoding) {
  DataInstance instance;
  std::u16string text = LongText(encoding);
  for (auto _ : state) {
    // The 8-bit case copies two bytes per character too, because the text read from such a file is
    // char16_t: some 100 MB for a file of 50 MB.
    void* copy = MemAllocP(2 * text.size());
    benchmark::DoNotOptimize(std::memcpy(copy, text.data(), 2 * text.size()));
    MemFreeF(copy);
  }
}

void ReadText(benchmark::State& state, TextEncoding encoding) {
  DataInstance instance;
  std::string content(platform::MarkOf(encoding));
  platform::EncodeText(LongText(encoding), encoding, content);
  char16_t path[kPathSize];
  EnvBuildTmpFileNameV(u"text", path, kPathSize);
  std::ofstream(platform::ToHostPath(path, platform::PathUse::kNew).path, std::ios::binary) << content;
  for (auto _ : state) {
    char16_t* text = FileReadAllTextPsz(path, nullptr);
    // SkipWithError does not leave the function; it ends the loop after this pass, so the file is
    // still deleted below.
    if (!text) state.SkipWithError("not read");
    MemFreeF(text);
  }
  DelFileF(path);
}

#define TEXT_BENCHMARK(function, name, encoding) \
  BENCHMARK_CAPTURE(function, , TextEncoding::encoding)->Name("TextFile/" name)->Unit(benchmark::kMillisecond)
TEXT_BENCHMARK(TextYardstick, "8-bit/memcpy", kAnsi);
TEXT_BENCHMARK(ReadText, "8-bit/ansi", kAnsi);
TEXT_BENCHMARK(ReadText, "8-bit/utf8", kUtf8);
TEXT_BENCHMARK(TextYardstick, "16-bit/memcpy", kUtf16Big);
TEXT_BENCHMARK(ReadText, "16-bit/big_endian", kUtf16Big);

}  // namespace
