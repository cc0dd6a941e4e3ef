// One megabyte of text between the character sets, beside a memory copy and iconv.
#include "zqkrnl/strcnv.h"

#include <benchmark/benchmark.h>
#include <iconv.h>

#include <cstring>
#include <random>
#include <string>
#include <vector>

#include "platform/code_page.h"

namespace {

constexpr size_t kSize = 1 << 20;

// Used as row numbers in Text and as benchmark arguments, so a new value needs a row at the same
// place.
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
  // Seeded alike on each call, so the kernel's conversion and its iconv yardstick get the same
  // text for the same content.
  std::mt19937 random(1);
  std::string text;
  while (text.size() < kSize) text += sentences[content][random() % sentences[content].size()];
  return text;
}

// Takes a copy and converts it in place, source and target being one buffer. That relies on the
// output never overtaking the input: a character of 1 to 4 UTF-8 bytes becomes a single ANSI byte.
// The returned length then cuts off the rest.
std::string Ansi(std::string utf8) {
  utf8.resize(StrCnvUTF8ToAnsiU(utf8.data(), static_cast<uint32_t>(utf8.size()), utf8.data()));
  return utf8;
}

// iconv wants bytes, so the units are copied out as they lie in memory, which is UTF-16LE on a
// little-endian machine. The length is given explicitly because each ASCII character has a zero
// byte, at which a plain C string would end.
std::string Utf16Bytes(const std::string& utf8) {
  std::u16string text = platform::Utf16(utf8);
  return {reinterpret_cast<const char*>(text.data()), text.size() * sizeof(char16_t)};
}

// A kernel conversion and its yardstick must pass the same count, or their rates can't be
// compared. Where UTF-8 takes part, its size is used; between ANSI and UTF-16 it is the ANSI size.
// An é thus counts as 2 bytes in the first case and as 1 in the second.
void SetBytes(benchmark::State& state, size_t bytes) {
  state.SetBytesProcessed(state.iterations() * static_cast<int64_t>(bytes));
}

void Utf8ToUtf16(benchmark::State& state) {
  std::string text = Text(state.range(0));
  // No UTF-8 sequence yields more units than it has bytes, so the byte count is a sufficient size.
  std::u16string result(text.size(), 0);
  for (auto _ : state) {
    StrCnvUTF8ToUTF16U(text.data(), static_cast<uint32_t>(text.size()), result.data());
    benchmark::DoNotOptimize(result.data());
  }
  SetBytes(state, text.size());
}

void Utf16ToUtf8(benchmark::State& state) {
  // Holds the right number of bytes from the start, since the timed conversion rebuilds this very
  // text.
  std::string result = Text(state.range(0));
  std::u16string text = platform::Utf16(result);
  for (auto _ : state) {
    StrCnvUTF16ToUTF8U(text.data(), static_cast<uint32_t>(text.size()), result.data());
    benchmark::DoNotOptimize(result.data());
  }
  SetBytes(state, result.size());
}

void AnsiToUtf8(benchmark::State& state) {
  // The ANSI input is made from a copy, while result keeps the full UTF-8 size that the output
  // needs.
  std::string result = Text(state.range(0)), text = Ansi(result);
  for (auto _ : state) {
    StrCnvAnsiToUTF8U(text.data(), static_cast<uint32_t>(text.size()), result.data());
    benchmark::DoNotOptimize(result.data());
  }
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

void AnsiToUtf16(benchmark::State& state) {
  std::string text = Ansi(Text(state.range(0)));
  // Each ANSI byte becomes one unit, so both lengths are equal.
  std::u16string result(text.size(), 0);
  for (auto _ : state) {
    StrCnvAnsiToUnicodeV(text.data(), static_cast<uint32_t>(text.size()), result.data());
    benchmark::DoNotOptimize(result.data());
  }
  SetBytes(state, text.size());
}

void Utf16ToAnsi(benchmark::State& state) {
  std::u16string text = platform::Utf16(Text(state.range(0)));
  // Sized in units: a character of the plain and French texts is one unit and one ANSI byte, so
  // this size is also the ANSI length reported below.
  std::string result(text.size(), 0);
  for (auto _ : state) {
    StrCnvUnicodeToAnsiF(text.data(), static_cast<uint32_t>(text.size()), result.data());
    benchmark::DoNotOptimize(result.data());
  }
  SetBytes(state, result.size());
}

// Copies the plain text only, since the cost of a copy doesn't depend on the content.
void YardstickCopy(benchmark::State& state) {
  std::string text = Text(kPlain), result = text;
  for (auto _ : state) {
    std::memcpy(result.data(), text.data(), text.size());
    benchmark::DoNotOptimize(result.data());
  }
  SetBytes(state, text.size());
}

void Iconv(benchmark::State& state, const char* to, const char* from, const std::string& text) {
  // Twice the input is enough for the registered runs. ASCII doubles on the way to UTF-16, the
  // French letters double from ANSI to UTF-8, and UTF-16 grows by half at most. A euro sign would
  // turn 1 ANSI byte into 3, so ANSI text full of them would not fit.
  std::string result(2 * text.size(), 0);
  iconv_t conversion = iconv_open(to, from);
  for (auto _ : state) {
    // Set inside the loop because iconv advances the pointers and uses up the counts; a second
    // pass would otherwise find nothing to convert.
    char* input = const_cast<char*>(text.data());
    char* output = result.data();
    size_t left = text.size(), room = result.size();
    iconv(conversion, &input, &left, &output, &room);
    // Catches both a character without a form in the target set and an output buffer that is too
    // small.
    if (left != 0) state.SkipWithError("the text was not converted");
  }
  iconv_close(conversion);
}

void YardstickIconvUtf8ToUtf16(benchmark::State& state) {
  std::string text = Text(state.range(0));
  Iconv(state, "UTF-16LE", "UTF-8", text);
  SetBytes(state, text.size());
}

void YardstickIconvUtf8ToAnsi(benchmark::State& state) {
  std::string text = Text(state.range(0));
  Iconv(state, "WINDOWS-1252", "UTF-8", text);
  SetBytes(state, text.size());
}

void YardstickIconvUtf16ToUtf8(benchmark::State& state) {
  std::string text = Text(state.range(0));
  // The temporary bytes live until Iconv returns. The rate still counts the UTF-8 size, to match
  // Utf16ToUtf8.
  Iconv(state, "UTF-8", "UTF-16LE", Utf16Bytes(text));
  SetBytes(state, text.size());
}

void YardstickIconvAnsiToUtf8(benchmark::State& state) {
  std::string text = Text(state.range(0));
  Iconv(state, "UTF-8", "WINDOWS-1252", Ansi(text));
  SetBytes(state, text.size());
}

void YardstickIconvAnsiToUtf16(benchmark::State& state) {
  std::string text = Ansi(Text(state.range(0)));
  Iconv(state, "UTF-16LE", "WINDOWS-1252", text);
  SetBytes(state, text.size());
}

void YardstickIconvUtf16ToAnsi(benchmark::State& state) {
  std::string text = Text(state.range(0));
  Iconv(state, "WINDOWS-1252", "UTF-16LE", Utf16Bytes(text));
  // Converts once more after the timing, only to learn the ANSI size that Utf16ToAnsi reports too.
  SetBytes(state, Ansi(text).size());
}

BENCHMARK(YardstickCopy);
BENCHMARK(YardstickIconvUtf8ToUtf16)->Arg(kPlain)->Arg(kFrench)->Arg(kMixed);
BENCHMARK(Utf8ToUtf16)->Arg(kPlain)->Arg(kFrench)->Arg(kMixed);
BENCHMARK(YardstickIconvUtf16ToUtf8)->Arg(kPlain)->Arg(kFrench)->Arg(kMixed);
BENCHMARK(Utf16ToUtf8)->Arg(kPlain)->Arg(kFrench)->Arg(kMixed);
// ANSI has no form for most of the mixed text.
BENCHMARK(YardstickIconvUtf8ToAnsi)->Arg(kPlain)->Arg(kFrench);
BENCHMARK(Utf8ToAnsi)->Arg(kPlain)->Arg(kFrench);
BENCHMARK(YardstickIconvAnsiToUtf8)->Arg(kPlain)->Arg(kFrench);
BENCHMARK(AnsiToUtf8)->Arg(kPlain)->Arg(kFrench);
BENCHMARK(YardstickIconvUtf16ToAnsi)->Arg(kPlain)->Arg(kFrench);
BENCHMARK(Utf16ToAnsi)->Arg(kPlain)->Arg(kFrench);
BENCHMARK(YardstickIconvAnsiToUtf16)->Arg(kPlain)->Arg(kFrench);
// Runs that read or write ANSI take the plain and French texts only, whose characters all have an
// ANSI form.
BENCHMARK(AnsiToUtf16)->Arg(kPlain)->Arg(kFrench);

}  // namespace
