#include "foundation/text/fixed_text.h"

#include <cstring>

#include "foundation/errors/internal_error.h"

void FillWithBlanks(char16_t* from, char16_t* end) {
  if (from >= end) return;
  // The start of a long field is copied behind itself: the C library copies faster than a loop fills.
  constexpr size_t kFilledByLoop = 256;
  auto count = static_cast<size_t>(end - from);
  size_t filled = std::min(count, kFilledByLoop);
  std::fill_n(from, filled, kBlank);
  for (; filled < count; filled *= 2)
    std::char_traits<char16_t>::copy(from + filled, from, std::min(filled, count - filled));
}

void StrApplyCasePatternV(char16_t* text, const char16_t* pattern) {
  if (!text || !pattern) return ReportMissing(Place(Module::STRCNV, 46));
  for (; *text && *pattern; ++text, ++pattern)
    *text = platform::iswlower(*pattern) ? platform::towlower(*text) : platform::towupper(*text);
}
