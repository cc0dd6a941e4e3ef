// Converts packed digits from and to text.
#include "fields/decimals/packed_digits.h"

#include "foundation/text/fixed_text.h"

namespace {

// Trailing blanks are trimmed before this limit is applied, so they do not count; leading ones do.
constexpr size_t kLongestText = 4096;
constexpr uint32_t kSmallestBuffer = 16;

// Writes digits into the value from a position on. Returns false at a character that is no digit; those
// before it have been written.
bool PlaceDigits(std::u16string_view digits, PackedDigits value, int64_t position) {
  for (char16_t c : digits) {
    if (!platform::iswdigit(c)) return false;
    value.SetDigit(position++, static_cast<uint8_t>(c - u'0'));
  }
  return true;
}

// Rounds the value by `rest`, which is what follows the last digit that had room.
ResultCode RoundByRest(std::u16string_view rest, PackedDigits value, bool& truncated) {
  // Nothing is lost when only zeros follow: "12.300" with two decimals leaves "0", which neither
  // sets `truncated` nor rounds.
  if (rest.find_first_not_of(u".0") == rest.npos) return kSuccess;
  // The first dropped digit alone decides: "49" rounds down and "50" rounds up.
  char16_t first_dropped = rest[rest.find_first_not_of(u'.')];
  if (!platform::iswdigit(first_dropped)) return kInvalidValue;
  truncated = true;
  return first_dropped >= u'5' ? BcdRawIncDigitsF(value) : kSuccess;
}

// Expects a value already set to zero, since places without a digit in the text are not written.
// With precision 5 and scale 2, "7.125" puts 7 at index 2 and 1, 2 at indexes 3 and 4; the rest
// "5" then raises the last digit, giving 7.13.
ResultCode ReadMagnitude(std::u16string_view text, PackedDigits value, bool& truncated) {
  size_t end = 0;
  while (end < text.size() && text[end] != u'.' && text[end] != kBlank) ++end;
  std::u16string_view integer = text.substr(0, end);
  std::u16string_view decimals = end < text.size() && text[end] == u'.' ? text.substr(end + 1) : u"";

  // Keeps the start position below from going negative. Leading zeros count as digits here.
  if (std::ssize(integer) > value.integer_digits()) return kOverflow;
  if (integer.empty() && value.scale() == 0) {  // no digit is placed, so none is rounded
    truncated = true;
    return kSuccess;
  }
  size_t kept = std::min<size_t>(decimals.size(), value.scale());
  if (!PlaceDigits(integer, value, value.integer_digits() - std::ssize(integer)) ||
      !PlaceDigits(decimals.substr(0, kept), value, value.integer_digits()))
    return kInvalidValue;
  return RoundByRest(decimals.substr(kept), value, truncated);
}

char16_t* WriteDigits(ConstPackedDigits value, int64_t from, int64_t to, char16_t* text) {
  for (int64_t i = from; i < to; ++i) *text++ = u'0' + value.digit(i);
  return text;
}

}  // namespace

bool IsWellFormedDecimal(const void* block, size_t size) {
  Bcd header;
  if (!block || size < sizeof header) return false;
  // Copied, because the block may lie at any alignment.
  std::memcpy(&header, block, sizeof header);
  ConstPackedDigits value(static_cast<const uint8_t*>(block) + sizeof header, header.precision, header.scale);
  // The shape and the exact size must hold before the digits are read, or the loop could run past
  // the block.
  if (header.tag != Bcd::kTag || !value.HasValidShape() || size != Bcd::SizeFor(header.precision))
    return false;
  for (int64_t i = 0; i < value.precision(); ++i)
    if (value.digit(i) > 9) return false;
  return true;
}

// Aligns both values at the decimal point, so precision and scale may differ: 1.5 equals 01.50.
int32_t CompareDigits(ConstPackedDigits a, ConstPackedDigits b) {
  if (a.is_null() || a.is_empty() || b.is_null() || b.is_empty()) return kBcdUnordered;
  // The result when `a` has the larger magnitude. Of -1.5 and -1.25 the first is further from zero
  // and thus smaller, so -1 is returned.
  const int32_t away_from_zero = a.is_negative() ? -1 : 1;
  if (a.is_negative() != b.is_negative()) return away_from_zero;
  // Index 0 is the first decimal and -1 the units; places the value does not have read as 0.
  const auto digit_at = [](ConstPackedDigits value, int64_t behind_point) {
    const int64_t i = value.integer_digits() + behind_point;
    return i >= 0 && i < value.precision() ? value.digit(i) : 0;
  };
  for (int64_t i = -std::max(a.integer_digits(), b.integer_digits()); i < std::max(a.scale(), b.scale());
       ++i) {
    if (const int difference = digit_at(a, i) - digit_at(b, i))
      return difference > 0 ? away_from_zero : -away_from_zero;
  }
  return 0;
}

// Blank text gives null, not zero. After a failure the value may hold the digits placed so far.
ResultCode ReadDecimal(std::u16string_view text, PackedDigits value, bool& truncated) {
  if (!value.HasValidShape()) return kBadParameter;
  text = TrimRight(text);
  if (text.size() > kLongestText) return kBadParameter;
  if (text.empty()) {
    value.SetNull();
    return kSuccess;
  }
  text = TrimLeft(text);
  bool negative = text[0] == u'-';
  if (negative || text[0] == u'+') text.remove_prefix(1);

  value.SetZero();
  ResultCode result = ReadMagnitude(text, value, truncated);
  // Comes after rounding, when it is known whether any digit is left: "-0.004" with two decimals
  // becomes 0 without a sign.
  ApplySign(value, negative);
  return result;
}

// The digits 0150 with scale 2 become "1.5": leading zeros go, except in the units, and so do
// trailing decimals.
ResultCode BcdRawCnvBcdToStrF(ConstPackedDigits value, char16_t* text, uint32_t size) {
  if (!value.HasValidShape() || !text || size < kSmallestBuffer) return kBadParameter;
  if (value.is_empty()) {
    text[0] = 0;
    return kSuccess;
  }
  // A null value leaves just these blanks, which ReadDecimal turns back into null.
  FillWithBlanks(text, text + size - 1);
  text[size - 1] = 0;
  if (value.is_null()) return kSuccess;

  int64_t point = value.integer_digits();
  int64_t first = FirstNonZero(value, 0, point - 1);  // the units are always written
  // Counts sign, point and all decimals, even zeros that are dropped below. With a size of 16, 13
  // digits fit without a sign and 14 do not.
  if (value.is_negative() + (value.precision() - first) + 1 >= size - 1) return kBufferTooShort;
  int64_t end = value.precision();
  while (end > point && value.digit(end - 1) == 0) --end;

  if (value.is_negative()) *text++ = u'-';
  text = WriteDigits(value, first, point, text);
  if (end > point) *text++ = u'.';
  text = WriteDigits(value, point, end, text);
  // Reached with an end of 0 only when all digits are decimals and all are 0; without this the
  // text would be empty.
  if (end == 0) *text++ = u'0';
  *text = 0;
  return kSuccess;
}
