// One megabyte of text between the character sets, beside a memory copy and iconv.
#include "zqkrnl/strcnv.h"

#include <benchmark/benchmark.h>
#include <iconv.h>

#include <cstring>
#include <random>
#include <string>
#include <vector>

#include "platform/codepage.h"

namespace {

constexpr size_t kSize = 1 << 20;

// The values index the rows of sentences in Text, so both must keep the same order.
enum Content { kPlain, kFrench, kMixed };

// About kSize bytes of UTF-8. The order of the sentences is random, so that nothing learns it.
std::string Text(int64_t content) {
  const std::vector<const char*> sentences[] = {
      {"The order of the customer was changed on the last day. ", "The invoice follows by mail. ",
       "We have all articles in stock but one. "},
      {"La commande du client est complète et sera livrée lundi. ", "La facture suit par courrier. ",
       "Nous avons tous les articles en magasin, à une exception près. "},
      {"Commande modifiée – 5 €. ", "Заказ изменён. ", "注文が変更されました。", "Thank you 😀. "},
  };
  // The fixed seed builds the same text on each run. The last sentence may carry it past kSize, by
  // less than its own length.
  std::mt19937 random(1);
  std::string text;
  while (text.size() < kSize) text += sentences[content][random() % sentences[content].size()];
  return text;
}

void SetBytes(benchmark::State& state, size_t bytes) {
  state.SetBytesProcessed(state.iterations() * static_cast<int64_t>(bytes));
}

void Utf8ToUtf16(benchmark::State& state) {
  std::string text = Text(state.range(0));
  // One UTF-16 unit per UTF-8 byte is always enough: é takes 2 bytes and 1 unit, € 3 bytes and 1
  // unit, 😀 4 bytes and 2 units.
  std::u16string result(text.size(), 0);
  for (auto _ : state) {
    StrCnvUTF8ToUTF16U(text.data(), static_cast<uint32_t>(text.size()), result.data());
    benchmark::DoNotOptimize(result.data());
  }
  SetBytes(state, text.size());
}

void Utf16ToUtf8(benchmark::State& state) {
  // The UTF-8 original serves as the output buffer, because converting its UTF-16 form back needs
  // exactly that many bytes.
  std::string result = Text(state.range(0));
  std::u16string text = platform::Utf16(result);
  for (auto _ : state) {
    StrCnvUTF16ToUTF8U(text.data(), static_cast<uint32_t>(text.size()), result.data());
    benchmark::DoNotOptimize(result.data());
  }
  SetBytes(state, result.size());
}

void AnsiToUtf8(benchmark::State& state) {
  std::string result = Text(state.range(0)), text = result;
  // Overwrites the copy with its ANSI form, which is shorter for French, as é shrinks from 2 bytes
  // to 1. Only the first length bytes are valid input from here on.
  uint32_t length = StrCnvUTF8ToAnsiU(result.data(), static_cast<uint32_t>(result.size()), text.data());
  for (auto _ : state) {
    StrCnvAnsiToUTF8U(text.data(), length, result.data());
    benchmark::DoNotOptimize(result.data());
  }
  // Counts the UTF-8 side, as Utf8ToAnsi does, so both directions report rates on the same basis.
  SetBytes(state, result.size());
}

void Utf8ToAnsi(benchmark::State& state) {
  std::string text = Text(state.range(0)), result = text;
  for (auto _ : state) {
    StrCnvUTF8ToAnsiU(text.data(), static_cast<uint32_t>(text.size()), result.data());
    benchmark::DoNotOptimize(result.data());
  }
  SetBytes(state, text.size());
}

void YardstickCopy(benchmark::State& state) {
  std::string text = Text(kPlain), result = text;
  for (auto _ : state) {
    std::memcpy(result.data(), text.data(), text.size());
    benchmark::DoNotOptimize(result.data());
  }
  SetBytes(state, text.size());
}

// Opens the conversion once, outside the timing, and converts the whole text in each iteration.
// Twice the input size suffices for UTF-16, where an ASCII byte becomes 2 bytes.
void Iconv(benchmark::State& state, const char* to, const char* from, const std::string& text) {
  std::string result(2 * text.size(), 0);
  iconv_t conversion = iconv_open(to, from);
  for (auto _ : state) {
    // iconv moves both pointers and lowers both counts, so they must be set anew for each pass.
    // The cast is needed because its signature takes a non-const input pointer.
    char* input = const_cast<char*>(text.data());
    char* output = result.data();
    size_t left = text.size(), room = result.size();
    iconv(conversion, &input, &left, &output, &room);
    // Input left over means that iconv stopped early, and a rate for half a text would mislead.
    if (left != 0) state.SkipWithError("the text was not converted");
  }
  iconv_close(conversion);
}

void YardstickIconvUtf8ToUtf16(benchmark::State& state) {
  std::string text = Text(state.range(0));
  // Naming the byte order keeps iconv from putting a byte order mark before the text.
  Iconv(state, "UTF-16LE", "UTF-8", text);
  SetBytes(state, text.size());
}

void YardstickIconvUtf8ToAnsi(benchmark::State& state) {
  std::string text = Text(state.range(0));
  Iconv(state, "WINDOWS-1252", "UTF-8", text);
  SetBytes(state, text.size());
}

BENCHMARK(YardstickCopy);
BENCHMARK(YardstickIconvUtf8ToUtf16)->Arg(kPlain)->Arg(kFrench)->Arg(kMixed);
BENCHMARK(Utf8ToUtf16)->Arg(kPlain)->Arg(kFrench)->Arg(kMixed);
BENCHMARK(Utf16ToUtf8)->Arg(kPlain)->Arg(kFrench)->Arg(kMixed);
// The mixed text is left out: Windows-1252 has no Cyrillic or Japanese letters, so iconv would
// stop at the first one.
BENCHMARK(YardstickIconvUtf8ToAnsi)->Arg(kPlain)->Arg(kFrench);
BENCHMARK(Utf8ToAnsi)->Arg(kPlain)->Arg(kFrench);
BENCHMARK(AnsiToUtf8)->Arg(kPlain)->Arg(kFrench);

}  // namespace
