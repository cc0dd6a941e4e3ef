/*
 * Times two kernel text calls, each beside plain standard-library work on the same data. Sort()
 * puts the made-up names in order by whatever comparison it is handed, so the kernel's order and
 * std::less share one loop and one input. The tag replacement runs over a fixed message of 1000
 * characters, and its yardstick only copies that message.
 */
#include "zqkrnl/strlang.h"

#include <benchmark/benchmark.h>

#include <algorithm>
#include <random>
#include <string>
#include <vector>

namespace {

using std::u16string;

// Names as a customer table holds them: capitals, accents, a hyphen here and there.
std::vector<u16string> Names(size_t count) {
  const char16_t* syllables[] = {u"mar", u"tin", u"bé", u"ru", u"lan",  u"ge",
                                 u"vi",  u"è",   u"re", u"dû", u"mont", u"o"};
  std::mt19937 random(1);
  std::vector<u16string> names(count);
  for (u16string& name : names) {
    for (uint32_t part = 0, parts = 2 + random() % 3; part < parts; ++part) {
      if (part > 0 && random() % 20 == 0) name += u'-';
      name += syllables[random() % std::size(syllables)];
    }
    // Takes 32 off a small letter, so 'm' (109) becomes 'M' (77). A name that starts with è lies
    // above 'z' and stays small.
    if (name[0] < u'z') name[0] -= u'a' - u'A';
  }
  return names;
}

template <class Less>
void Sort(benchmark::State& state, Less less) {
  const std::vector<u16string> names = Names(100'000);
  for (auto _ : state) {
    // Sorting the names in place would hand later rounds sorted input. The copy is timed, in the
    // yardstick too.
    std::vector<u16string> sorted = names;
    std::sort(sorted.begin(), sorted.end(), less);
    benchmark::DoNotOptimize(sorted.data());
  }
}

void SortNamesInLanguageOrder(benchmark::State& state) {
  Sort(state, [](const u16string& a, const u16string& b) {
    // Equal names give 0 and so false, as std::sort demands of its order.
    return StrLangCSAz243_4_1_CompareStrI(a.data(), static_cast<uint32_t>(a.size()), b.data(),
                                          static_cast<uint32_t>(b.size()), 0) < 0;
  });
}
BENCHMARK(SortNamesInLanguageOrder)->Unit(benchmark::kMillisecond);

void SortNamesYardstickStdSort(benchmark::State& state) { Sort(state, std::less<u16string>()); }
BENCHMARK(SortNamesYardstickStdSort)->Unit(benchmark::kMillisecond);

u16string MessageText() {
  u16string text;
  // Each piece has 76 characters, so the loop stops at 14 pieces, 1064 characters, and the cut
  // leaves 1000.
  while (text.size() < 1000)
    text += u"The field is not defined in !thegroup! and its values are lost. !Group! %s. ";
  text.resize(1000);
  return text;
}

void ReplaceTags(benchmark::State& state) {
  const char16_t* tags[] = {u"!group!", u"!cardgroup!", u"!groupinstance!", u"!card!",
                            u"!e!",     u"!thecard!",   u"!ofthecard!"};
  const char16_t* words[] = {u"group", u"card group", u"group instance", u"card",
                             u"",      u"the card",   u"of the card"};
  u16string text = MessageText();
  char16_t buffer[2048];
  for (auto _ : state) {
    // The 7 counts both arrays and must change with them.
    StrReplaceFromListF(text.c_str(), buffer, 2048, tags, words, 7);
    benchmark::DoNotOptimize(buffer);
  }
}
BENCHMARK(ReplaceTags);

void ReplaceTagsYardstickCopy(benchmark::State& state) {
  u16string text = MessageText();
  char16_t buffer[2048];
  for (auto _ : state) {
    std::char_traits<char16_t>::copy(buffer, text.c_str(), text.size() + 1);
    benchmark::DoNotOptimize(buffer);
  }
}
BENCHMARK(ReplaceTagsYardstickCopy);

}  // namespace
