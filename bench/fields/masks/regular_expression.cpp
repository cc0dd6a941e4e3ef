/*
 * Times the kernel's regular expressions beside std::wregex with the same pattern. SearchAMillion
 * builds 1,000 texts before the clock starts and searches them 1,000 times an iteration. The type
 * of text is a template argument because one side takes char16_t and the other wchar_t.
 */
#include "zqkrnl/regexp.h"

#include <benchmark/benchmark.h>

#include <regex>
#include <string>
#include <vector>

#include "tests/support/data_instance.h"

namespace {

// Article numbers; every fourth is wrong.
template <class Text, class Matches>
void SearchAMillion(benchmark::State& state, Matches matches) {
  std::vector<Text> texts;
  for (int i = 0; i < 1000; ++i) {
    // i = 1 gives AB-100037, which matches; i = 4 gives AB-100148x, whose last letter fails the
    // digits before the end anchor.
    std::string text = "AB-" + std::to_string(100'000 + i * 37) + (i % 4 ? "" : "x");
    texts.emplace_back(text.begin(), text.end());
  }
  for (auto _ : state) {
    for (int round = 0; round < 1000; ++round)
      for (const Text& text : texts) benchmark::DoNotOptimize(matches(text));
  }
}

void RegularExpression(benchmark::State& state) {
  DataInstance instance;
  _RegExpS* expression = RegExpCompileExpH(u"^[A-Z]{2}-[0-9]+$", false, false);
  SearchAMillion<std::u16string>(state, [expression](const std::u16string& text) {
    return RegExpExecI(expression, text.data(), static_cast<uint32_t>(text.size()), nullptr, nullptr);
  });
  RegExpFreeV(expression);
}
BENCHMARK(RegularExpression)->Unit(benchmark::kMillisecond);

void RegularExpressionYardstickStdRegex(benchmark::State& state) {
  std::wregex expression(L"^[A-Z]{2}-[0-9]+$");
  SearchAMillion<std::wstring>(state,
                               [&](const std::wstring& text) { return std::regex_search(text, expression); });
}
BENCHMARK(RegularExpressionYardstickStdRegex)->Unit(benchmark::kMillisecond);

}  // namespace
