// Conversions of a megabyte of French text beside iconv. Speeds count the 8-bit side.
#include "platform/code_page.h"

#include <benchmark/benchmark.h>
#include <iconv.h>

#include <random>

namespace platform {
namespace {

// Times converting the same French text between UTF-16 and two 8-bit encodings, with iconv doing
// each conversion beside it. French() builds the UTF-8 text once, and Ansi() and WideBytes()
// derive the other inputs from it. Inputs and output buffers are made before the timed loops, so a
// pass pays for the conversion alone.
constexpr size_t kSize = 1024 * 1024;

// About three letters in a hundred carry an accent, as in any letter or report. The order of the words is
// random, so that nothing learns it.
const std::string& French() {
  static const std::string text = [] {
    constexpr std::string_view kWords[] = {
        "la",       "commande", "de",      "votre",  "client", "livraison", "le",       "société", "reçu",
        "facture",  "nous",     "avons",   "à",      "mars",   "articles",  "en",       "stock",   "sera",
        "demandés", "modèle",   "bleu",    "par",    "les",    "transport", "habituel", "trente",  "jours",
        "pour",     "toute",    "service", "ventes", "est",    "semaine",   "quantité", "prix",    "total",
        "dans",     "un",       "colis",   "qui",    "bureau", "vendredi",  "agence",   "rue",     "sur",
    };
    // The fixed seed gives the same text in each run, so that runs can be compared.
    std::mt19937 random(1);
    std::string words;
    // The size is looked at before a word is added, so the text ends a few bytes above kSize.
    while (words.size() < kSize) {
      words += kWords[random() % std::size(kWords)];
      words += random() % 12 == 0 ? ", " : " ";
    }
    return words;
  }();
  return text;
}

std::string Ansi(const std::string& utf8) {
  std::u16string text = Utf16(utf8);
  // One byte for each UTF-16 unit is enough, as the accented letters here take a single byte in
  // the code page: "société" has 9 bytes in UTF-8 but 7 units and 7 bytes here.
  std::string bytes(text.size(), 0);
  WideCharToMultiByte(kAnsi, 0, text.data(), text.size(), bytes.data(), bytes.size());
  return bytes;
}

void ToUtf16(benchmark::State& state, uint32_t code_page, const std::string& bytes) {
  // No byte of either encoding yields more than one UTF-16 unit, so the input's length is room
  // enough.
  std::u16string text(bytes.size(), 0);
  for (auto _ : state) {
    benchmark::DoNotOptimize(
        MultiByteToWideChar(code_page, 0, bytes.data(), bytes.size(), text.data(), text.size()));
  }
  state.SetBytesProcessed(state.iterations() * bytes.size());
}

void FromUtf16(benchmark::State& state, uint32_t code_page, const std::string& utf8) {
  std::u16string text = Utf16(utf8);
  std::string bytes(utf8.size(), 0);
  int length = 0;
  for (auto _ : state) {
    // The length returned is the size of the 8-bit side, which the rate below needs; bytes may
    // have room to spare, since accented letters shrink in the code page.
    length = WideCharToMultiByte(code_page, 0, text.data(), text.size(), bytes.data(), bytes.size());
    benchmark::DoNotOptimize(length);
  }
  state.SetBytesProcessed(state.iterations() * length);
}

void Iconv(benchmark::State& state, const char* to, const char* from, std::string input, size_t size) {
  // The worst case is an ASCII letter that grows from one byte to two in UTF-16.
  std::string output(input.size() * 2, 0);
  iconv_t converter = iconv_open(to, from);
  for (auto _ : state) {
    // iconv moves the pointers and lowers the counts as it goes. Set once outside the loop, they
    // would leave the second pass nothing to convert.
    char *in = input.data(), *out = output.data();
    size_t in_left = input.size(), out_left = output.size();
    benchmark::DoNotOptimize(iconv(converter, &in, &in_left, &out, &out_left));
  }
  iconv_close(converter);
  state.SetBytesProcessed(state.iterations() * size);
}

std::string WideBytes(const std::string& utf8) {
  std::u16string text = Utf16(utf8);
  return std::string(reinterpret_cast<const char*>(text.data()), text.size() * 2);
}

BENCHMARK_CAPTURE(ToUtf16, FromUtf8, kUtf8, French());
BENCHMARK_CAPTURE(Iconv, Utf8ToUtf16, "UTF-16LE", "UTF-8", French(), French().size());
BENCHMARK_CAPTURE(FromUtf16, ToUtf8, kUtf8, French());
BENCHMARK_CAPTURE(Iconv, Utf16ToUtf8, "UTF-8", "UTF-16LE", WideBytes(French()), French().size());
BENCHMARK_CAPTURE(ToUtf16, FromAnsi, kAnsi, Ansi(French()));
BENCHMARK_CAPTURE(Iconv, AnsiToUtf16, "UTF-16LE", "CP1252", Ansi(French()), Ansi(French()).size());
BENCHMARK_CAPTURE(FromUtf16, ToAnsi, kAnsi, French());
BENCHMARK_CAPTURE(Iconv, Utf16ToAnsi, "CP1252", "UTF-16LE", WideBytes(French()), Ansi(French()).size());

}  // namespace
}  // namespace platform
