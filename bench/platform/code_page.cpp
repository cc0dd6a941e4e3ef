// Conversions of plain and of French text, beside a copy of the same bytes and beside iconv. Speeds count the
// 8-bit side.
#include "platform/code_page.h"

#include <benchmark/benchmark.h>
#include <iconv.h>

#include <cstring>
#include <random>

namespace platform {
namespace {

constexpr size_t kSize = 1024 * 1024;

std::string Repeated(std::string_view piece) {
  std::string text;
  while (text.size() + piece.size() <= kSize) text += piece;
  return text;
}

const std::string& Plain() {
  static const std::string text = Repeated("The order was sent to the customer on the first of May. ");
  return text;
}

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
    std::mt19937 random(1);
    std::string words;
    while (words.size() < kSize) {
      words += kWords[random() % std::size(kWords)];
      words += random() % 12 == 0 ? ", " : " ";
    }
    return words;
  }();
  return text;
}

// What most fields hold.
const std::string& Name() {
  static const std::string text = "Librairie du Château";
  return text;
}

const std::string& Address() {
  static const std::string text =
      "Librairie du Château, 12 rue des Écoles, à côté de la gare, bâtiment B, troisième étage, porte de "
      "gauche";
  return text;
}

std::string Ansi(const std::string& utf8) {
  std::u16string text = Utf16(utf8);
  std::string bytes(text.size(), 0);
  WideCharToMultiByte(kAnsi, 0, text.data(), text.size(), bytes.data(), bytes.size());
  return bytes;
}

void ToUtf16(benchmark::State& state, uint32_t code_page, const std::string& bytes) {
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
    length = WideCharToMultiByte(code_page, 0, text.data(), text.size(), bytes.data(), bytes.size());
    benchmark::DoNotOptimize(length);
  }
  state.SetBytesProcessed(state.iterations() * length);
}

void Measure(benchmark::State& state, const std::string& bytes) {
  for (auto _ : state) {
    benchmark::DoNotOptimize(MultiByteToWideChar(kUtf8, 0, bytes.data(), bytes.size(), nullptr, 0));
  }
  state.SetBytesProcessed(state.iterations() * bytes.size());
}

void Copy(benchmark::State& state) {
  const std::string& bytes = Plain();
  std::string copy(bytes.size(), 0);
  for (auto _ : state) {
    memcpy(copy.data(), bytes.data(), bytes.size());
    benchmark::ClobberMemory();
  }
  state.SetBytesProcessed(state.iterations() * bytes.size());
}

void Iconv(benchmark::State& state, const char* to, const char* from, std::string input, size_t size) {
  std::string output(input.size() * 2, 0);
  iconv_t converter = iconv_open(to, from);
  for (auto _ : state) {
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

BENCHMARK(Copy);
BENCHMARK_CAPTURE(ToUtf16, plain_utf8, kUtf8, Plain());
BENCHMARK_CAPTURE(ToUtf16, plain_ansi, kAnsi, Plain());
BENCHMARK_CAPTURE(FromUtf16, plain_utf8, kUtf8, Plain());
BENCHMARK_CAPTURE(FromUtf16, plain_ansi, kAnsi, Plain());
BENCHMARK_CAPTURE(Measure, plain_utf8, Plain());

BENCHMARK_CAPTURE(ToUtf16, french_utf8, kUtf8, French());
BENCHMARK_CAPTURE(Iconv, french_utf8_to_utf16, "UTF-16LE", "UTF-8", French(), French().size());
BENCHMARK_CAPTURE(FromUtf16, french_utf8, kUtf8, French());
BENCHMARK_CAPTURE(Iconv, french_utf16_to_utf8, "UTF-8", "UTF-16LE", WideBytes(French()), French().size());
BENCHMARK_CAPTURE(ToUtf16, french_ansi, kAnsi, Ansi(French()));
BENCHMARK_CAPTURE(Iconv, french_ansi_to_utf16, "UTF-16LE", "CP1252", Ansi(French()), Ansi(French()).size());
BENCHMARK_CAPTURE(FromUtf16, french_ansi, kAnsi, French());
BENCHMARK_CAPTURE(Iconv, french_utf16_to_ansi, "CP1252", "UTF-16LE", WideBytes(French()),
                  Ansi(French()).size());
BENCHMARK_CAPTURE(Measure, french_utf8, French());

BENCHMARK_CAPTURE(ToUtf16, name_utf8, kUtf8, Name());
BENCHMARK_CAPTURE(Iconv, name_utf8_to_utf16, "UTF-16LE", "UTF-8", Name(), Name().size());
BENCHMARK_CAPTURE(FromUtf16, name_utf8, kUtf8, Name());
BENCHMARK_CAPTURE(Iconv, name_utf16_to_utf8, "UTF-8", "UTF-16LE", WideBytes(Name()), Name().size());
BENCHMARK_CAPTURE(ToUtf16, address_utf8, kUtf8, Address());
BENCHMARK_CAPTURE(Iconv, address_utf8_to_utf16, "UTF-16LE", "UTF-8", Address(), Address().size());
BENCHMARK_CAPTURE(FromUtf16, address_utf8, kUtf8, Address());
BENCHMARK_CAPTURE(Iconv, address_utf16_to_utf8, "UTF-8", "UTF-16LE", WideBytes(Address()), Address().size());
BENCHMARK_CAPTURE(FromUtf16, address_ansi, kAnsi, Address());

}  // namespace
}  // namespace platform
