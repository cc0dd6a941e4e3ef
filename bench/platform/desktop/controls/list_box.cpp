// Filling a list box with the longest choice list, beside appending the same texts to a vector.
#include <benchmark/benchmark.h>

#include "platform/desktop/driver.h"

namespace {

using namespace platform;

// Two benchmarks take the same 65,535 texts, made before timing starts. One sends them to a real
// list box and empties it again, the other copies them into a vector that is freed at the end of
// the pass.
std::vector<std::u16string> Choices() {
  std::vector<std::u16string> texts;
  for (int number = 0; number < 65'535; ++number) {
    const std::string text = std::to_string(number) + "\tA description";
    texts.emplace_back(text.begin(), text.end());
  }
  return texts;
}

void FillListBox(benchmark::State& state) {
  const std::vector<std::u16string> texts = Choices();
  const Handle list = CreateWindowExW(0, u"LISTBOX", u"", WS_POPUP | WS_VISIBLE | WS_VSCROLL, 0, 0, 300, 400,
                                      nullptr, 0, nullptr, nullptr);
  for (auto _ : state) {
    for (const std::u16string& text : texts)
      SendMessageW(list, LB_ADDSTRING, 0, reinterpret_cast<int64_t>(text.c_str()));
    // Without this the list would grow by 65,535 entries with each pass.
    SendMessageW(list, LB_RESETCONTENT, 0, 0);
  }
  DestroyWindow(list);
}
BENCHMARK(FillListBox);

void FillListBox_Yardstick_Vector(benchmark::State& state) {
  const std::vector<std::u16string> texts = Choices();
  for (auto _ : state) {
    std::vector<std::u16string> copies;
    // A bare pointer makes the string count its length anew, since LB_ADDSTRING is given no length
    // either.
    for (const std::u16string& text : texts) copies.emplace_back(text.c_str());
    benchmark::DoNotOptimize(copies.data());
  }
}
BENCHMARK(FillListBox_Yardstick_Vector);

}  // namespace
