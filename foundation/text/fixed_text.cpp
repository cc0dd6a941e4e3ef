#include "foundation/text/fixed_text.h"

#include <bit>
#include <cstring>

#include "foundation/errors/internal_error.h"

namespace {

// Four characters, read as one word; the last one lies in its highest bits.
constexpr size_t kWordCharacters = 4;
constexpr uint64_t kFourBlanks = 0x0020'0020'0020'0020;
static_assert(std::endian::native == std::endian::little);

uint64_t DifferenceFromBlanks(const char16_t* four_characters) {
  uint64_t word;
  std::memcpy(&word, four_characters, sizeof word);
  return word ^ kFourBlanks;
}

// The fixed count lets the compiler make vector code of the loop.
constexpr size_t kBlockCharacters = 128;
bool IsBlankBlock(const char16_t* block) {
  uint64_t differences = 0;
  for (size_t i = 0; i < kBlockCharacters; i += kWordCharacters)
    differences |= DifferenceFromBlanks(block + i);
  return differences == 0;
}

}  // namespace

size_t TrimmedLength(const char16_t* field, size_t length) {
  while (length >= kBlockCharacters && IsBlankBlock(field + length - kBlockCharacters))
    length -= kBlockCharacters;
  while (length >= kWordCharacters) {
    uint64_t difference = DifferenceFromBlanks(field + length - kWordCharacters);
    if (difference) return length - static_cast<size_t>(std::countl_zero(difference)) / 16;
    length -= kWordCharacters;
  }
  while (length > 0 && field[length - 1] == kBlank) --length;
  return length;
}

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
