// Digits: the values that characters stand for, and numbers of a fixed width.
#pragma once

#include <array>
#include <cstdint>
#include <string_view>

inline constexpr char16_t kHexCapitals[] = u"0123456789ABCDEF";
inline constexpr char16_t kHexSmallLetters[] = u"0123456789abcdef";

inline constexpr uint8_t kNoDigit = 0xFF;

// The value of each character of an alphabet.
class DigitValues {
 public:
  constexpr explicit DigitValues(std::u16string_view alphabet, bool ignore_case = false) {
    values_.fill(kNoDigit);
    for (uint8_t value = 0; value < alphabet.size(); ++value) {
      char16_t digit = alphabet[value];
      values_[digit] = value;
      if (ignore_case && digit >= u'A') values_[digit + (u'a' - u'A')] = value;
    }
  }
  constexpr uint8_t operator[](char16_t c) const { return c < values_.size() ? values_[c] : kNoDigit; }

 private:
  std::array<uint8_t, 128> values_;
};

inline constexpr DigitValues kHexValues(kHexCapitals, true);

// Writes the last `width` digits, with zeros in front and without a terminator. Returns where they end.
template <uint32_t Base>
char16_t* WriteDigits(uint64_t value, uint32_t width, char16_t* output,
                      const char16_t* digits = kHexSmallLetters) {
  for (uint32_t i = width; i > 0; value /= Base) output[--i] = digits[value % Base];
  return output + width;
}

// Decimals that a number text has at most: as many as a double has digits, or fewer for programs that rely on
// the shorter fractions of old.
inline constexpr uint32_t kMostDecimalPlaces = 17;
uint32_t DecimalPlacesOfNumberTexts();
