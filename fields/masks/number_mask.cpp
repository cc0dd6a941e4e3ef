// Numeric masks. A shown number is written from the right end of its field:
//
//   symbol at the edge | blanks or "*" | symbol | sign | integer part | point | decimals | sign | symbol
#include "zqkrnl/masknum.h"

#include <algorithm>
#include <cstring>
#include <optional>
#include <vector>

#include "fields/masks/number_locale.h"
#include "fields/masks/written_number.h"
#include "platform/blanks.h"
#include "zqkrnl/strpad.h"

namespace {

using Text = std::u16string_view;

constexpr uint32_t kLongestPattern = 79;  // a literal counts as two
constexpr uint32_t kMostDigits = 32, kLongestNumber = 4096;

bool Holds(Text text, char16_t c) { return text.find(c) != text.npos; }
bool IsBlank(Text text) { return TrimLeft(text).empty(); }

// ---- Masks

enum class Side : uint8_t { kNowhere, kLeading, kTrailing, kBoth, kLeftEdge };

struct NumberMask {
  static constexpr char16_t kDigit = 0;  // no literal can be this

  Text integer_positions() const { return {positions, point.value_or(position_count)}; }
  Text decimal_positions() const {
    return Text(positions, position_count).substr(integer_positions().size());
  }

  uint32_t DisplaySize() const {
    uint32_t separators = has_thousands && integer_digits > 0 ? (integer_digits - 1) / 3 : 0;
    uint32_t signs = sign_side == Side::kBoth ? 2 : 1;
    return position_count + point.has_value() + separators + signs + static_cast<uint32_t>(symbol.size());
  }

  char16_t positions[kLongestPattern] = {};  // kDigit or a literal
  uint32_t position_count = 0;
  std::optional<uint32_t> point;  // how many positions stand before it
  uint32_t integer_digits = 0;
  uint32_t decimals = 0;
  bool has_thousands = false;
  bool has_asterisks = false;
  Side sign_side = Side::kNowhere;  // on both sides: parentheses
  bool shows_plus = false;
  Side symbol_side = Side::kNowhere;
  bool shows_currency = false;
  Text symbol;  // currency or percent
};

ResultCode MaskParseNumMaskF(Text text, const NumberLocale& locale, NumberMask& mask) {
  uint32_t pattern_length = 0, digits = 0;
  for (size_t i = 0; i < text.size(); ++i) {
    const char16_t c = text[i];
    if (c == u'#') {
      if (++pattern_length > kLongestPattern) return kBadParameter;
      mask.positions[mask.position_count++] = NumberMask::kDigit;
      ++digits;
      continue;
    }
    if (c == u',') {
      mask.has_thousands = true;
      continue;
    }
    Side side = digits > 0 ? Side::kTrailing : Side::kLeading;
    switch (c) {
      case u'_':
        if ((pattern_length += 2) > kLongestPattern || ++i == text.size()) return kBadParameter;
        mask.positions[mask.position_count++] = text[i];
        break;
      case u'.':
        if (++pattern_length > kLongestPattern || mask.point) return kBadParameter;
        mask.point = mask.position_count;
        mask.integer_digits = digits;
        break;
      case u'$':
      case u'%':
        if (mask.symbol_side != Side::kNowhere) return kBadParameter;
        mask.shows_currency = c == u'$';
        mask.symbol = mask.shows_currency ? locale.currency : u"%";
        mask.symbol_side = text.substr(i + 1).starts_with(c) ? Side::kLeftEdge : side;
        if (mask.symbol_side == Side::kLeftEdge) ++i;
        break;
      case u'(':
      case u')':
        side = Side::kBoth;
        [[fallthrough]];
      case u'-':
      case u'+':
        if (mask.sign_side != Side::kNowhere) return kBadParameter;
        mask.sign_side = side;
        mask.shows_plus = c == u'+';
        break;
      case u'*':
        mask.has_asterisks = true;
        break;
      case kBlank:
        break;
      default:
        return kBadParameter;
    }
  }
  if (!mask.point) mask.integer_digits = digits;
  mask.decimals = digits - mask.integer_digits;
  if (mask.sign_side == Side::kNowhere) mask.sign_side = Side::kLeading;
  return pattern_length > 0 ? kSuccess : kBadParameter;
}

// ---- Showing

// Returns the parsed mask until the next call, or null for a bad one. A few masks serve all the rows of a
// list, so each thread keeps those that it has parsed last.
const NumberMask* ParsedMask(Text text, const NumberLocale& locale) {
  struct Known {
    char16_t text[kLongestPattern] = {};
    size_t length = 0;  // 0: none is kept
    NumberMask mask;
  };
  // On the heap: a library that is loaded late gets little thread-local space.
  static thread_local std::vector<Known> known_by_length(8);
  Known& known = known_by_length[text.size() % std::size(known_by_length)];
  if (known.length != text.size() ||
      std::memcmp(known.text, text.data(), text.size() * sizeof(char16_t)) != 0) {
    known = {};
    if (MaskParseNumMaskF(text, locale, known.mask) != kSuccess) return nullptr;
    if (text.size() <= kLongestPattern) known.length = text.copy(known.text, text.size());
  }
  if (known.mask.shows_currency) known.mask.symbol = locale.currency;
  return &known.mask;
}

// A number rounded to the decimals of a mask.
class RoundedNumber {
 public:
  // Reads a number, whose text must not be blank, and rounds it, halves away from zero. What follows a blank
  // in the integer part is not read.
  ResultCode Read(Text number, uint32_t decimals) {
    number = TrimRight(number);
    if (decimals > kMostDigits || number.size() > kLongestNumber) return kInvalidCharacter;
    number = TrimLeft(number);
    const bool has_minus = number[0] == u'-';
    if (has_minus || number[0] == u'+') number.remove_prefix(1);
    size_t end = 0;
    while (end < number.size() && number[end] != u'.' && number[end] != kBlank) ++end;
    if (end + decimals > kMostDigits) return kValueTruncated;
    const bool has_fraction = end < number.size() && number[end] == u'.' && end + decimals > 0;
    const Text fraction = has_fraction ? number.substr(end + 1) : Text();
    const Text kept = fraction.substr(0, decimals), dropped = fraction.substr(kept.size());

    std::ranges::fill(digits_, u'0');
    if (!PutDigits(number.substr(0, end), kPoint - end) || !PutDigits(kept, kPoint)) return kInvalidCharacter;
    size_t first = kPoint - end;
    if (const size_t next = dropped.find_first_not_of(u'.'); next != dropped.npos) {
      if (!platform::iswdigit(dropped[next])) return kInvalidCharacter;
      if (dropped[next] >= u'5') first = std::min(first, RoundUp(kPoint + decimals - 1));
    }
    while (first < kPoint + decimals && digits_[first] == u'0') ++first;
    if (kPoint + decimals - first > kMostDigits) return kValueTruncated;
    is_negative_ = has_minus && first < kPoint + decimals;
    integer_digits_ = static_cast<uint32_t>(kPoint - std::min(first, kPoint - (decimals < kMostDigits)));
    return kSuccess;
  }

  bool is_negative() const { return is_negative_; }
  uint32_t integer_digits() const { return integer_digits_; }  // the units count even when they are 0

  // These return one digit. Both count from the point, beginning with 1.
  char16_t IntegerDigit(uint32_t n) const { return digits_[kPoint - n]; }
  char16_t Decimal(uint32_t n) const { return digits_[kPoint + n - 1]; }

 private:
  static constexpr size_t kPoint = kMostDigits + 1;  // with room for a carry

  bool PutDigits(Text digits, size_t at) {
    for (char16_t c : digits) {
      if (!platform::iswdigit(c)) return false;
      digits_[at++] = c;
    }
    return true;
  }
  // Adds 1 to the digit at this place, and carries to the left. Returns the leftmost place that has changed.
  size_t RoundUp(size_t at) {
    for (; digits_[at] == u'9'; --at) digits_[at] = u'0';
    ++digits_[at];
    return at;
  }

  char16_t digits_[kPoint + kMostDigits];
  uint32_t integer_digits_ = 0;
  bool is_negative_ = false;
};

// Writes leftwards into a blank field, which is at least as wide as the mask's display size.
class FieldWriter {
 public:
  FieldWriter(const NumberMask& mask, const NumberLocale& locale, char16_t* field, uint32_t width)
      : mask_(mask), locale_(locale), start_(field), end_(field + width), written_(end_) {}

  void Write(const RoundedNumber& number) {
    bool negative = number.is_negative();
    if (mask_.symbol_side == Side::kTrailing) Put(mask_.symbol);
    if (mask_.sign_side == Side::kTrailing) Put(negative ? u'-' : mask_.shows_plus ? u'+' : kBlank);
    if (mask_.sign_side == Side::kBoth) Put(negative ? u')' : kBlank);
    if (mask_.decimals > 0) PutDecimals(number);
    if (mask_.point) Put(locale_.decimal_separator);
    PutIntegerPart(number);

    bool has_front = PutFront(negative);
    if (mask_.has_asterisks) {
      std::replace(start_, std::find_if(start_, end_, platform::iswdigit), kBlank, u'*');
    } else if (!has_front && *start_ == kBlank) {
      std::copy(start_ + 1, end_ + 1, start_);  // there is no sign, so its place is removed
    }
  }

 private:
  void Put(char16_t c) { *--written_ = c; }
  void Put(Text text) { written_ = std::copy_backward(text.begin(), text.end(), written_); }

  void PutDecimals(const RoundedNumber& number) {
    Text positions = mask_.decimal_positions();
    uint32_t n = mask_.decimals;
    for (auto at = positions.rbegin(); at != positions.rend(); ++at)
      Put(*at == NumberMask::kDigit ? number.Decimal(n--) : *at);
  }

  void PutIntegerPart(const RoundedNumber& number) {
    Text positions = mask_.integer_positions();
    bool has_thousands = mask_.has_thousands && locale_.thousands_separator != 0;
    // The field is blank, so that the places in front of the number count only when literals stand there.
    if (positions.size() == mask_.integer_digits) positions = positions.substr(0, number.integer_digits());
    uint32_t n = 0, next_separator = has_thousands ? 3 : 0;
    for (auto at = positions.rbegin(); at != positions.rend(); ++at) {
      if (*at != NumberMask::kDigit) {
        Put(*at);
        continue;
      }
      Put(++n <= number.integer_digits() ? number.IntegerDigit(n) : kBlank);
      if (n != next_separator || n >= number.integer_digits()) continue;
      Put(locale_.thousands_separator);
      next_separator += 3;
    }
    while (written_ < end_ && *written_ == kBlank) ++written_;
  }

  // Writes the sign and the symbol in front of the number, and returns whether there are any.
  bool PutFront(bool negative) {
    bool has_sign = mask_.sign_side != Side::kTrailing && (negative || mask_.shows_plus);
    if (has_sign) Put(!negative ? u'+' : mask_.sign_side == Side::kBoth ? u'(' : u'-');
    if (mask_.symbol_side == Side::kLeading) Put(mask_.symbol);
    if (mask_.symbol_side == Side::kLeftEdge) std::ranges::copy(mask_.symbol, start_);
    return has_sign || mask_.symbol_side == Side::kLeading || mask_.symbol_side == Side::kLeftEdge;
  }

  const NumberMask& mask_;
  const NumberLocale& locale_;
  char16_t* const start_;
  char16_t* const end_;
  char16_t* written_;
};

// Reads the magnitude from a text that a FieldWriter has made, and that ends with its last position or point.
// Any other text gives some wrong number.
std::u16string ReadBackwards(const NumberMask& mask, Text shown, char16_t thousands_separator) {
  std::u16string backwards;
  uint32_t digits = 0;
  const auto read = [&](Text positions, char16_t separator) {
    for (auto at = positions.rbegin(); at != positions.rend() && !shown.empty(); ++at) {
      const char16_t c = shown.back();
      shown.remove_suffix(1);
      if (*at != NumberMask::kDigit || !platform::iswdigit(c)) continue;
      backwards += c;
      if (separator && ++digits % 3 == 0 && shown.ends_with(separator)) shown.remove_suffix(1);
    }
  };
  if (mask.decimals > 0) read(mask.decimal_positions(), 0);
  if (mask.point && !shown.empty()) {
    shown.remove_suffix(1);
    backwards += u'.';
  }
  read(mask.integer_positions(), thousands_separator);
  while (backwards.ends_with(u'0')) backwards.pop_back();
  if (backwards.empty() || backwards.ends_with(u'.')) backwards += u'0';
  return {backwards.rbegin(), backwards.rend()};
}

// ---- Reading

// Collects an internal number. It never writes ahead of the character that was read last, so the output may
// be the text itself.
class NumberCollector {
 public:
  NumberCollector(char16_t* number, uint32_t width, bool negative)
      : number_(number), width_(width), has_sign_(negative && width > 0) {}

  void TakeDigit(char16_t digit) { Append(digit); }
  void TakePoint() {
    if (has_point_) return Refuse();
    has_point_ = true;
    has_fraction_ = Append(u'.');
  }
  void Refuse() { result_ = kInvalidCharacter; }
  void RequireDigit() {
    if (!HasDigit()) Refuse();
  }

  ResultCode Finish() {
    if (has_sign_) {
      std::copy_backward(number_, number_ + length_, number_ + length_ + 1);
      number_[0] = u'-';
    }
    number_[length_ + has_sign_] = 0;
    return result_;
  }
  // Finishes the number without the zeros that end its fraction, and pads it.
  ResultCode FinishPadded() {
    const bool had_digit = HasDigit();
    if (has_fraction_) {
      while (number_[length_ - 1] == u'0') --length_;
      if (number_[length_ - 1] == u'.') --length_;
    }
    if (length_ == 0 && had_digit) {  // all that was read is ".0"
      has_sign_ = false;
      Append(u'0');
    }
    Finish();
    platform::PutBlanks(number_ + length_ + has_sign_, width_ - length_ - has_sign_);
    number_[width_] = 0;
    return result_;
  }

 private:
  bool HasDigit() const { return length_ > uint32_t{has_fraction_}; }
  bool Append(char16_t c) {
    if (length_ + has_sign_ == width_) return false;
    number_[length_++] = c;
    return true;
  }

  char16_t* number_;
  uint32_t width_;
  uint32_t length_ = 0;  // without the sign
  bool has_sign_;
  bool has_point_ = false, has_fraction_ = false;  // the point was read, and it had room
  ResultCode result_ = kSuccess;
};

bool LooksNegative(Text shown) {
  return std::ranges::any_of(shown, [](char16_t c) {
    if (c > u'-') [[likely]]
      return false;  // true for every digit
    return c == u'-' || c == u'(';
  });
}

// Visits the characters outside the currency symbol, which may hold a separator, as "Rs." does.
template <class Visit>
void ForEachOutsideCurrency(Text shown, const NumberLocale& locale, Visit visit) {
  const char16_t first_of_symbol = locale.currency.empty() ? 0 : locale.currency[0];
  for (const char16_t *at = shown.data(), *const end = at + shown.size(); at < end; ++at) {
    if (*at == first_of_symbol && locale.StartsWithCurrency({at, end})) [[unlikely]] {
      at += locale.currency.size() - 1;
    } else {
      visit(*at);
    }
  }
}

ResultCode ReadLeniently(Text shown, const NumberLocale& locale, char16_t separator, char16_t* output,
                         uint32_t width) {
  if (!locale.currency.starts_with(kBlank)) shown = TrimLeft(shown);
  NumberCollector number(output, width, LooksNegative(shown));
  ForEachOutsideCurrency(shown, locale, [&](char16_t c) {
    if (platform::iswdigit(c)) return number.TakeDigit(c);
    if (c == separator) number.TakePoint();
  });
  return number.FinishPadded();
}

ResultCode ReadWithoutMask(Text shown, const NumberLocale& locale, bool point, char16_t* output,
                           uint32_t width) {
  NumberCollector number(output, width, Holds(shown, u'-'));
  if (std::ranges::none_of(shown, platform::iswdigit)) number.Refuse();
  for (char16_t c : shown) {
    if (c == locale.decimal_separator || (point && c == u'.')) {
      number.TakePoint();
    } else if (platform::iswdigit(c)) {
      number.TakeDigit(c);
    } else if (c != u'-' && c != kBlank) {
      number.Refuse();
    }
  }
  return number.Finish();
}

ResultCode ReadWithMask(Text shown, const NumberLocale& locale, Text mask, char16_t* output, uint32_t width) {
  NumberCollector number(output, width, LooksNegative(shown));
  ForEachOutsideCurrency(shown, locale, [&](char16_t c) {
    if (c == locale.decimal_separator) return number.TakePoint();
    if (c == locale.thousands_separator || Holds(mask, c)) return;
    if (platform::iswdigit(c)) return number.TakeDigit(c);
    if (!Holds(u"-()%., ", c)) number.Refuse();
  });
  number.RequireDigit();
  return number.FinishPadded();
}

}  // namespace

ResultCode MaskGetAllSizeInfoF(const char16_t* mask, uint32_t* display_size, uint32_t* decimals) {
  if (!display_size || !decimals) return kBadParameter;
  *display_size = *decimals = 0;
  NumberMask parsed;
  if (ResultCode result = MaskParseNumMaskF(TextOrEmpty(mask), NumberLocale::Current(), parsed))
    return result;
  *display_size = parsed.DisplaySize();
  *decimals = parsed.decimals;
  return kSuccess;
}

ResultCode MaskValidNumMaskF(const char16_t* mask) {
  uint32_t display_size, decimals;
  return MaskGetAllSizeInfoF(mask, &display_size, &decimals);
}

uint32_t MaskComputeNumMaxSizeU(const char16_t* mask) {
  uint32_t display_size, decimals;
  MaskGetAllSizeInfoF(mask, &display_size, &decimals);
  return display_size;
}

ResultCode MaskCnvNumToExtF(const char16_t* number, char16_t* shown, const char16_t* mask, uint32_t width) {
  if (!number || !shown) return kBadParameter;
  NumberLocale locale = NumberLocale::Current();
  Text mask_text = TextOrEmpty(mask), number_text = TextOrEmpty(number);
  if (IsBlank(mask_text) || IsBlank(number_text)) {
    Slot{shown, width, Content::kText}.Put(number_text);
    shown[width] = 0;
    std::replace(shown, shown + width, u'.', locale.decimal_separator);
    return kSuccess;
  }

  const NumberMask* known = ParsedMask(mask_text, locale);
  if (!known) return kBadParameter;
  const NumberMask& parsed = *known;
  if (parsed.DisplaySize() > width) return kValueTooShort;
  RoundedNumber rounded;
  ResultCode result = rounded.Read(number_text, parsed.decimals);
  if (result == kInvalidCharacter) return result;

  platform::PutBlanks(shown, width);
  shown[width] = 0;
  if (result != kSuccess || rounded.integer_digits() > parsed.integer_digits) return kValueTruncated;
  FieldWriter(parsed, locale, shown, width).Write(rounded);
  return kSuccess;
}

std::u16string ReadWrittenNumber(Text shown, const char16_t* mask) {
  if (!Holds(TextOrEmpty(mask), u'_')) return {};
  const NumberLocale locale = NumberLocale::Current();
  const NumberMask* known = ParsedMask(TextOrEmpty(mask), locale);
  if (!known) return {};
  const NumberMask& parsed = *known;
  shown = TrimLeft(TrimRight(shown));
  std::u16string number(shown);
  if (parsed.symbol_side == Side::kTrailing && shown.ends_with(parsed.symbol))
    number.resize(number.size() - parsed.symbol.size());

  // After the number may stand a sign, a literal that looks like one, or blanks that are lost; and a blank in
  // front of three digits may be a separator. So all readings are tried: the right one gives the same text
  // when it is written again.
  const Text last = parsed.decimals > 0 ? parsed.decimal_positions() : parsed.integer_positions();
  const std::u16string ends[] = {number, number.substr(0, number.size() - !number.empty()),
                                 number + std::u16string(last.size() - TrimRight(last).size(), kBlank)};
  const char16_t separators[] = {parsed.has_thousands ? locale.thousands_separator : u'\0', u'\0'};
  const uint32_t width = parsed.DisplaySize();
  std::u16string written(width, 0);
  for (const std::u16string& text : ends) {
    for (const char16_t separator : separators) {
      for (const char16_t* sign : {u"", u"-"}) {
        const std::u16string candidate = sign + ReadBackwards(parsed, text, separator);
        if (MaskCnvNumToExtF(candidate.c_str(), written.data(), mask, width) == kSuccess &&
            TrimLeft(TrimRight(TextOrEmpty(written.c_str()))) == shown)
          return candidate;
      }
    }
  }
  return {};
}

ResultCode MaskCnvNumToIntExF(const char16_t* shown, char16_t* number, uint32_t width, bool point) {
  if (!shown || !number) return kBadParameter;
  NumberLocale locale = NumberLocale::Current();
  return ReadLeniently(TextOrEmpty(shown), locale, point ? u'.' : locale.decimal_separator, number, width);
}

ResultCode MaskCnvNumToIntF(const char16_t* shown, char16_t* number, uint32_t width) {
  return MaskCnvNumToIntExF(shown, number, width, true);
}

ResultCode MaskExCnvNumToIntF(const char16_t* shown, char16_t* number, uint32_t width, const char16_t* mask,
                              bool point) {
  if (!shown || !number) return kBadParameter;
  NumberLocale locale = NumberLocale::Current();
  Text mask_text = TextOrEmpty(mask);
  if (IsBlank(mask_text)) return ReadWithoutMask(TextOrEmpty(shown), locale, point, number, width);
  return ReadWithMask(TextOrEmpty(shown), locale, mask_text, number, width);
}

ResultCode MaskValidValueF(const char16_t* shown, char16_t* number, uint32_t width) {
  if (!shown || !number) return kBadParameter;
  NumberLocale locale = NumberLocale::Current();
  Text text = TextOrEmpty(shown);
  bool is_valid = true;
  ForEachOutsideCurrency(text, locale, [&](char16_t c) {
    is_valid &= platform::iswdigit(c) || c == locale.decimal_separator || c == locale.thousands_separator ||
                Holds(u"()%$.,+- ", c);
  });
  return is_valid ? ReadLeniently(text, locale, locale.decimal_separator, number, width) : kInvalidCharacter;
}
