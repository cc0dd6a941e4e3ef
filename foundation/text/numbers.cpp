// Numbers and counters in text (zqkrnl/strnum.h).
#include "zqkrnl/strnum.h"

#include <array>
#include <bit>
#include <cfloat>
#include <cmath>

#include "foundation/errors/internal_error.h"
#include "foundation/text/digits.h"
#include "foundation/text/fixed_text.h"
#include "zqkrnl/env.h"

namespace {

// Turns numbers into text and back, tidies number texts and steps counters inside a text.
// StrCnvDblToAsciiV splits its value, gets the fraction as a whole number from ScaleFraction,
// rounds it to the wanted places, and has WriteWholeNumber and WriteDigits put both halves into a
// local buffer, which is then cut to the caller's length. The counter functions at the end differ
// only in the series and the direction they pass to Step, which changes the text in place and
// keeps its length.
constexpr uint32_t At(uint16_t number) { return Place(Module::STRCNV, number); }

// ---- Numbers to text

constexpr uint32_t kShortPlaces = 11;
constexpr uint32_t kCompatibleWithShortPlaces = 16;

constexpr auto kPowersOfTen = [] {
  std::array<uint64_t, 20> powers{1};
  for (size_t i = 1; i < powers.size(); ++i) powers[i] = powers[i - 1] * 10;
  return powers;
}();

// Gives 0 for the value 0, and both callers rely on it: WriteWholeNumber raises it to one digit,
// while StrCnvDblToAsciiV counts a whole part of 0 as using up no significant digit.
uint32_t DigitCount(uint64_t value) {
  uint32_t count = 0;
  while (count < kPowersOfTen.size() && value >= kPowersOfTen[count]) ++count;
  return count;
}

// Returns the fraction (below 1) times 10^places, correctly rounded. A double is a 53-bit number over a power
// of two, so 128 bits hold the product exactly.
uint64_t ScaleFraction(double fraction, uint32_t places) {
  constexpr uint64_t kHiddenBit = uint64_t{1} << 52;
  auto bits = std::bit_cast<uint64_t>(fraction);
  uint64_t shift = 1075 - (bits >> 52);
  if (shift > 111) return 0;  // less than half of the last place

  auto product = static_cast<unsigned __int128>(bits % kHiddenBit + kHiddenBit) * kPowersOfTen[places];
  auto scaled = static_cast<uint64_t>(product >> shift);
  auto unit = static_cast<unsigned __int128>(1) << shift;
  auto twice_the_rest = (product & (unit - 1)) * 2;
  // An exact half goes to the even neighbour: 0.125 with two places scales to 12.5 and gives 12,
  // while 0.375 scales to 37.5 and gives 38.
  return scaled + (twice_the_rest > unit || (twice_the_rest == unit && scaled % 2 == 1));
}

char16_t* WriteWholeNumber(double value, char16_t* output) {
  if (value < 0x1p63) {
    auto number = static_cast<uint64_t>(value);
    return WriteDigits<10>(number, std::max(DigitCount(number), 1u), output);
  }
  std::u16string digits = platform::DoubleToText(value, 0);
  return output + digits.copy(output, digits.size());
}

// ---- Counters

// The characters that a counter runs through. From "0" to "Z" the letters follow the digits without a gap.
struct Series {
  char16_t first, last;
};
constexpr Series kDigits{u'0', u'9'}, kLetters{u'A', u'Z'}, kDigitsAndLetters{u'0', u'Z'};

enum Direction { kDown = -1, kUp = 1 };

bool CountsIn(Series series, char16_t character) {
  return (series.first == u'0' && platform::iswdigit(character)) ||
         (series.last == u'Z' && platform::iswalpha(character));
}

// Bridges the gap in the codes between "9" and "A". A series of digits alone sees "A" as past its
// end, and one of letters alone sees "9" as before its start, so both wrap around.
char16_t Neighbour(char16_t character, Direction direction) {
  if (direction == kUp && character == u'9') return u'A';
  if (direction == kDown && character == u'A') return u'9';
  return static_cast<char16_t>(character + direction);
}

// Steps the counting characters from the right, up to the first one that does not wrap around. Letters go by
// their codes: one after "Z", such as "É", wraps on the way up and becomes "È" on the way down.
void Step(char16_t* text, Series series, Direction direction) {
  for (size_t i = TrimRight(text).size(); i-- > 0;) {
    if (!CountsIn(series, text[i])) continue;
    char16_t next = Neighbour(platform::towupper(text[i]), direction);
    // Wrapping carries to the left: in the series of digits and letters "A9" becomes "AA" and "AZ"
    // becomes "B0". When all counting characters wrap, none is added, so "99" becomes "00".
    if (direction == kUp ? next <= series.last : next >= series.first) {
      text[i] = next;
      return;
    }
    text[i] = direction == kUp ? series.first : series.last;
  }
}

}  // namespace

uint32_t DecimalPlacesOfNumberTexts() {
  uint32_t bits = 0;
  Expect(EnvGetEntryValF(nullptr, kEnvCompatibility, &bits), At(69));
  return bits & kCompatibleWithShortPlaces ? kShortPlaces : kMostDecimalPlaces;
}

void StrCnvNumToHexaZeroLPadV(uint32_t value, uint32_t width, char16_t* output) {
  if (!output) return ReportMissing(At(27));
  *WriteDigits<16>(value, width, output) = 0;
}

void StrCnvNumToStrZeroLPadV(uint32_t value, uint32_t width, char16_t* output) {
  if (!output) return ReportMissing(At(28));
  *WriteDigits<10>(value, std::min(width, 9u), output) = 0;
}

void StrCnvDblToAsciiV(double value, char16_t* output, uint32_t decimals, uint32_t length, bool significant) {
  if (!output) return ReportMissing(At(29));
  output[0] = 0;
  if (!std::isfinite(value)) return;

  double whole;
  double fraction = std::modf(std::fabs(value), &whole);
  uint32_t places = DecimalPlacesOfNumberTexts();
  // Here the caller's decimals give way to whatever the digits of the whole part leave over of
  // kMostDecimalPlaces.
  if (significant && places == kMostDecimalPlaces) {
    uint32_t whole_digits = whole < 1e17 ? DigitCount(static_cast<uint64_t>(whole)) : kMostDecimalPlaces;
    decimals = kMostDecimalPlaces - whole_digits;
  }

  uint64_t digits = ScaleFraction(fraction, places);
  if (decimals < places) {
    uint64_t unit = kPowersOfTen[places - decimals];
    digits = (digits + unit / 2) / unit;
    places = decimals;
  }
  // Rounding can fill up the fraction: 1.999 with two decimals gives 100 hundredths, which must
  // carry into the whole part to make 2.
  if (digits == kPowersOfTen[places]) {
    whole += 1;
    digits = 0;
  }
  // Takes places down to 0 when the fraction is nothing but zeros, and then no point is written.
  for (; places > 0 && digits % 10 == 0; digits /= 10) --places;

  char16_t text[1 + DBL_MAX_10_EXP + 1 + 1 + kMostDecimalPlaces];
  text[0] = u'-';
  char16_t* end = WriteWholeNumber(whole, text + 1);
  if (places > 0) {
    *end++ = u'.';
    end = WriteDigits<10>(digits, places, end);
  }
  // Decided after rounding, so that -0.001 with two decimals gives "0" and not "-0".
  bool has_sign = value < 0 && (whole > 0 || places > 0);
  CopyCut(output, size_t{length} + 1, {has_sign ? text : text + 1, end});
}

double StrCnvAsciiToDblD(const char16_t* text) {
  if (!text) return ReportMissing(At(30), 0.0);
  return platform::TextToDouble(text);
}

bool StrIsIntegerB(const char16_t* text) {
  if (!text) return ReportMissing(At(3), false);
  if (*text == u'-') ++text;
  while (platform::iswdigit(*text)) ++text;
  while (*text == kBlank) ++text;
  return *text == 0;
}

void StrShaveTrailingZeroV(char16_t* text) {
  while (*text && *text != u'.') ++text;
  if (*text == 0) return;

  char16_t* point = text;
  char16_t* end = point + 1;  // where the fraction ends without its last zeros
  char16_t* digit = end;
  for (; platform::iswdigit(*digit); ++digit)
    if (*digit != u'0') end = digit + 1;
  // "1.500" is cut after the 5. "2.000" is cut right after the point, which is then removed as
  // well.
  if (end != digit) *end = 0;
  if (point[1] == 0) *point = 0;
}

void StrNormalizeNumV(char16_t* text, uint32_t size) {
  char16_t* number = text;
  while (*number == kBlank) ++number;
  // Noted before the zeros are shaved, because ".0" loses its point there and must still become
  // "0".
  size_t added = *number == u'.' && size > 0 ? 1 : 0;
  StrShaveTrailingZeroV(number);

  std::u16string_view content = TrimRight(number).substr(0, size - added);
  // The move must come before the "0" is written, which would otherwise overwrite the first
  // character of a text without leading blanks. The terminator may fall on text[size], so the
  // buffer needs size + 1 units.
  std::char_traits<char16_t>::move(text + added, content.data(), content.size());
  if (added) text[0] = u'0';
  text[added + content.size()] = 0;
}

void StrIncDigitValV(char16_t* text) {
  if (!text) return ReportMissing(At(31));
  Step(text, kDigits, kUp);
}
void StrDecAllDigitsV(char16_t* text) {
  if (!text) return ReportMissing(At(32));
  Step(text, kDigits, kDown);
}
void StrIncLetterValV(char16_t* text) {
  if (!text) return ReportMissing(At(33));
  Step(text, kLetters, kUp);
}
void StrDecAllLettersV(char16_t* text) {
  if (!text) return ReportMissing(At(34));
  Step(text, kLetters, kDown);
}
void StrIncAlphaValV(char16_t* text) {
  if (!text) return ReportMissing(At(35));
  Step(text, kDigitsAndLetters, kUp);
}
void StrDecAllLettersDigitsV(char16_t* text) {
  if (!text) return ReportMissing(At(36));
  Step(text, kDigitsAndLetters, kDown);
}
