// Numbered texts of the kernel's string table.
//
// French stands at the number, the other languages 10000, 20000, 30000 and 40000 higher. A layer keeps its
// texts in a file of its own:
//
//   constexpr auto kTexts = InFiveSlots({
//       {26, u"SImpossible de ...", u"SUnable to ..."},
//   });
//   const KernelStrings registered(kTexts);
//
// The rows are constants of the library; all that happens at its start is that the table's place is noted.
#pragma once

#include <array>

#include "platform/modules.h"

struct TextInLanguages {
  uint32_t number;
  const char16_t *french, *english;
};

// The rows of a list that ascends by number; any other does not compile.
template <size_t N>
consteval std::array<platform::StringResource, 5 * N> InFiveSlots(const TextInLanguages (&texts)[N]) {
  std::array<platform::StringResource, 5 * N> rows{};
  for (size_t i = 0; i < N; ++i) {
    if (i > 0 && texts[i].number <= texts[i - 1].number) throw "numbers must ascend";
    for (uint32_t slot = 0; slot < 5; ++slot) {
      rows[slot * N + i] = {texts[i].number + slot * 10000, slot == 0 ? texts[i].french : texts[i].english};
    }
  }
  return rows;
}

// Adds a table to the kernel's.
class KernelStrings {
 public:
  explicit KernelStrings(std::span<const platform::StringResource> rows) {
    platform::RegisterStrings(nullptr, rows);
  }
};
