/*
 * Carries values between the buffers of the kernel's fields (UTF-16 texts, date packets, raw
 * bytes) and what the database holds: integers, reals, UTF-8 texts and bytes, with dates as texts.
 * ReadInput leads to the database; WriteOutput and WriteExactOutput lead back, the first fitting a
 * value into the width, the second reporting what it couldn't keep. ComesBack runs a written
 * buffer through ReadInput again to learn whether the value survives. On the way out, numbers pass
 * through the plain decimal text of NumberText, which Decimal takes apart and RoundToFit shortens.
 * Dates pass through a _DatePacketS, which is filled first by the strict stored form and otherwise
 * by whatever numbers the text shows.
 */
#include "siblings/database/values.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstring>
#include <limits>

#include "platform/blanks.h"
#include "platform/code_page.h"
#include "platform/text.h"
#include "siblings/database/sql_text.h"
#include "siblings/value_class.h"
#include "zqkrnl/db.h"
#include "zqkrnl/fld.h"
#include "zqkrnl/strpad.h"

namespace siblings {
namespace {

using Kind = DbValue::Kind;

// ---- ASCII texts, eight characters at a time

using Bytes [[gnu::vector_size(8)]] = uint8_t;
using Units [[gnu::vector_size(16)]] = uint16_t;

// These two copy only when all eight characters are ASCII.
bool CopyEightAscii(const char* from, char16_t* to) {
  Bytes bytes;
  // The place in the text need not be aligned for eight bytes, so they are copied rather than read
  // through a cast pointer.
  std::memcpy(&bytes, from, sizeof bytes);
  uint64_t all;
  std::memcpy(&all, from, sizeof all);
  // One test of the top bit of all eight bytes. On false nothing has been written, and the caller
  // goes on singly from the same place.
  if (all & 0x8080808080808080) return false;
  auto units = __builtin_convertvector(bytes, Units);
  std::memcpy(to, &units, sizeof units);
  return true;
}

bool CopyEightAscii(const char16_t* from, char* to) {
  uint64_t halves[2];
  std::memcpy(halves, from, sizeof halves);
  // Within each unit the mask covers bits 7 to 15, so it is 0 only for units below 0x80.
  if ((halves[0] | halves[1]) & 0xFF80FF80FF80FF80) return false;
  Units units;
  std::memcpy(&units, halves, sizeof units);
  auto bytes = __builtin_convertvector(units, Bytes);
  std::memcpy(to, &bytes, sizeof bytes);
  return true;
}

// ---- Numbers

constexpr size_t kExactDigits = 15;  // that a double keeps
constexpr std::string_view kDigits = "0123456789";

bool IsDigit(char c) { return c >= '0' && c <= '9'; }

// Cuts the leading digits off the text and returns them: "12.5" gives "12" and leaves ".5".
// Without a leading digit the result is empty and the text stays.
std::string_view TakeDigits(std::string_view& text) {
  std::string_view digits = text.substr(0, text.find_first_not_of(kDigits));
  text.remove_prefix(digits.size());
  return digits;
}

// Each of these powers is exact as a double, so dividing an exact integer by one rounds just once
// and gives the double nearest to the decimal text.
constexpr double kPowersOfTen[] = {1,   1e1, 1e2,  1e3,  1e4,  1e5,  1e6,  1e7,
                                   1e8, 1e9, 1e10, 1e11, 1e12, 1e13, 1e14, 1e15};

// Reads a number of at most 15 digits, as most are, with one exact division at the worst. Returns false for
// others.
bool ReadShortNumber(std::u16string_view text, DbValue& value) {
  bool negative = text.starts_with(u'-');
  text.remove_prefix(negative ? 1 : 0);
  int64_t number = 0;
  size_t places = 0, points = 0;
  // The sign is gone already, so this leaves room for 15 digits and a point. It also bounds
  // `number`, which can't overflow below.
  if (text.size() > kExactDigits + 1) return false;
  for (char16_t c : text) {
    if (c == u'.') {
      ++points;
      continue;
    }
    if (!platform::iswdigit(c)) return false;
    number = number * 10 + (c - u'0');
    // `points` is 1 once the point has passed, so each digit behind it adds a place: "12.50" ends
    // with number 1250 and places 2.
    places += points;
  }
  size_t digits = text.size() - points;
  // Refuses a lone "-" or "." and also 16 digits without a point. `value` is still untouched then,
  // so the caller can try another way.
  if (points > 1 || digits == 0 || digits > kExactDigits) return false;
  // Zeros at the end of the fraction go: 1250 with 2 places becomes 125 with 1, thus 12.5. "3.00"
  // ends with no places and becomes the integer 3, and "-0.0" the integer 0.
  for (; places > 0 && number % 10 == 0; --places) number /= 10;
  if (negative) number = -number;
  value = places == 0 ? DbValue::Integer(number)
                      : DbValue::Real(static_cast<double>(number) / kPowersOfTen[places]);
  return true;
}

// Returns the stored value of a number's text. It stays a text when neither an integer nor a real number can
// hold it.
DbValue NumberOf(std::string_view text) {
  Decimal decimal(text);
  if (!decimal.valid) return DbValue::Text(text);
  const char* end = text.data() + text.size();
  // Decimal has dropped the zeros at the end of the fraction, so "7.00" comes here too; from_chars
  // stops at its point and gives 7. An integer beyond 64 bits isn't tried as a real, which would
  // lose digits, but falls through to the text.
  if (decimal.fraction.empty() && !decimal.whole.empty()) {
    int64_t integer = 0;
    auto [stop, error] = std::from_chars(text.data(), end, integer);
    if (error == std::errc()) return DbValue::Integer(integer);
  } else if (decimal.SignificantDigits() <= kExactDigits) {
    double real = 0;
    std::from_chars(text.data(), end, real);
    return DbValue::Real(real);
  }
  // Reached by what is too long for both forms, such as a fraction with 16 digits that count.
  return DbValue::Text(text);
}

// Returns the text of an integer whose point stands `places` digits from the right, without zeros at the end
// of the fraction.
std::string ShiftedText(int64_t integer, size_t places) {
  for (; places > 0 && integer % 10 == 0; --places) integer /= 10;
  char text[32];
  char* first = std::end(text);
  // The caller passes amounts below 1e15, so abs can't overflow and the 32 characters suffice for
  // digits, sign and point.
  auto rest = static_cast<uint64_t>(std::abs(integer));
  // Writes from the right and goes on until one digit stands before the point: 5 with 2 places
  // gives '5', '0', '.', '0', thus "0.05".
  for (size_t digits = 0; digits <= places || rest > 0; ++digits, rest /= 10) {
    if (digits == places && places > 0) *--first = '.';
    *--first = static_cast<char>('0' + rest % 10);
  }
  if (integer < 0) *--first = '-';
  return {first, std::end(text)};
}

// Returns the plain decimal text of a finite number, rounded to so many digits that count.
std::string_view WriteRounded(double value, int count, RealText& room) {
  char scientific[32];  // "d.dddde-xx"
  // The precision counts the digits behind the point, so count - 1 gives `count` digits in all.
  // The sign is left out here and written below.
  char* end = std::to_chars(scientific, std::end(scientific), std::fabs(value), std::chars_format::scientific,
                            count - 1)
                  .ptr;
  const char* letter = std::find(scientific, end, 'e');
  int exponent = 0;
  // from_chars takes a '-' but no '+', so a '+' must be skipped first.
  std::from_chars(letter + (letter[1] == '+' ? 2 : 1), end, exponent);
  // Copying the first digit over the point makes the digits one run: "1.25e+02" becomes
  // "1125e+02", and `digits` starts at "125".
  scientific[1] = scientific[0];  // in the place of the point
  const char* digits = scientific + 1;
  while (count > 1 && digits[count - 1] == '0') --count;

  char* next = room;
  if (value < 0) *next++ = '-';
  // Goes from the highest power of ten to the lowest, with at least the units digit. 1.5e-3 with
  // two digits runs from 0 to -4 and gives "0.0015"; 1.2e3 runs from 3 to 0 and gives "1200",
  // where the powers beyond the known digits get '0'.
  for (int power = std::max(exponent, 0); power >= std::min(exponent - count + 1, 0); --power) {
    if (power == -1) *next++ = '.';
    *next++ = power <= exponent && exponent - power < count ? digits[exponent - power] : '0';
  }
  return {room, next};
}

std::string RoundedText(double value, int count) {
  RealText room;
  return std::string(WriteRounded(value, count, room));
}

// Returns a plain decimal text with at most 15 digits that count, or an empty one for what is no number.
std::string TextOfReal(double value) {
  // Infinity and NaN give an empty text, which callers take as "no number".
  if (!std::isfinite(value)) return {};
  // When a short decimal text reads as this very number, it is the one.
  constexpr double kLargest = 1e15;
  // Whole numbers, two places and six places are tried in turn. 12.5 fails as 12 but succeeds as
  // 1250 / 100, and ShiftedText drops the needless zero.
  for (auto [places, factor] : {std::pair<size_t, double>(0, 1), {2, 1e2}, {6, 1e6}}) {
    double shifted = std::nearbyint(value * factor);
    // From here on not every integer with its digits would be kept, and larger factors only make
    // it worse.
    if (std::fabs(shifted) >= kLargest) break;
    if (shifted / factor == value) return ShiftedText(static_cast<int64_t>(shifted), places);
  }
  // Numbers left over by calculations end here: 0.1 + 0.2 isn't the double of 0.3, but rounded to
  // 15 digits it reads "0.3".
  return RoundedText(value, kExactDigits);
}

// Rounds the fraction, half away from zero, until the text fits. Returns false when the integer part is too
// long.
bool RoundToFit(std::string& text, size_t width) {
  if (text.size() <= width) return true;
  size_t point = text.find('.');
  // A point right at `width` is still fine, because the integer part then fills the width exactly.
  if (point == text.npos || point > width) return false;
  // "12.75" in 4 characters is cut to "12.7"; in 3 characters "12." would be left, so the point
  // goes too and the cut falls in front of it.
  size_t end = width <= point + 1 ? point : width;  // a point needs a digit after it
  // The first digit that is dropped decides. When the point goes as well, that digit is the one
  // behind it.
  bool carry = text[end == point ? point + 1 : end] >= '5';
  text.resize(end);
  // Carries leftwards through nines, stepping over the point and stopping at a sign. "12.7" with a
  // carry becomes "12.8".
  for (size_t i = end; carry && i-- > 0 && text[i] != '-';) {
    if (text[i] == '.') continue;
    carry = text[i] == '9';
    text[i] = carry ? '0' : static_cast<char>(text[i] + 1);
  }
  // All digits were nines: "9.96" in 3 characters has become "0.0" and now gets its 1, "10.0".
  if (carry) text.insert(text.starts_with('-') ? 1 : 0, 1, '1');
  // Drops zeros that rounding left behind, so "10.0" becomes "10", and takes the sign from a
  // number rounded to 0: "-0.04" in 4 characters gives "0".
  text = Decimal(text).Text();
  // The carry may have made the integer part longer: "99.9" in 2 characters becomes "100" and
  // doesn't fit. The text is changed even then, so a caller that needs the old one must keep a
  // copy.
  return text.size() <= width;
}

// ---- Texts

// Copies up to the first character that isn't ASCII.
size_t CopyAscii(std::string_view from, char16_t* to) {
  size_t done = 0;
  while (done + 8 <= from.size() && CopyEightAscii(from.data() + done, to + done)) done += 8;
  // The remainder is copied as the last eight characters, overlapping those already done: of 13,
  // places 0 to 7 go first and then 5 to 12. For texts shorter than eight `last` wraps round, but
  // then `done` is 0 and stops the test before it is used.
  if (const size_t last = from.size() - 8;
      done > 0 && done > last && CopyEightAscii(from.data() + last, to + last))
    return from.size();
  // Goes singly through short texts, and through the rest of those where a block held another
  // character, to find exactly where ASCII ends.
  for (; done < from.size() && static_cast<uint8_t>(from[done]) < 0x80; ++done) to[done] = from[done];
  return done;
}

// Writes a text as UTF-8. Unpaired surrogates become U+FFFD.
void PutUtf8(std::u16string_view text, std::string& utf8) {
  size_t done = 0;
  // One byte for each unit is enough as long as all is ASCII. This must precede the block copies,
  // which write straight into the string.
  utf8.resize(text.size());
  while (done + 8 <= text.size() && CopyEightAscii(text.data() + done, utf8.data() + done)) done += 8;
  if (const size_t last = text.size() - 8;
      done > 0 && done > last && CopyEightAscii(text.data() + last, utf8.data() + last))
    return;
  for (; done < text.size() && text[done] < 0x80; ++done) utf8[done] = static_cast<char>(text[done]);
  if (done == text.size()) return;
  // The rest starts at the first unit that isn't ASCII, so no pair of surrogates is torn between
  // the two parts.
  utf8.resize(done);
  utf8 += platform::Utf8(text.substr(done));
}

// A character size of 0 marks bytes that form no character. An empty text passes.
bool IsUtf8(std::string_view bytes) {
  while (!bytes.empty()) {
    const size_t size = static_cast<uint8_t>(bytes[0]) < 0x80 ? 1 : platform::Utf8CharacterSize(bytes);
    if (size == 0) return false;
    bytes.remove_prefix(size);
  }
  return true;
}

// Fills the buffer with the text and blanks, and returns how much of it the text takes. The text is cut where
// the buffer ends, but never inside a pair of surrogates.
uint32_t WriteText(std::string_view utf8, char16_t* buffer, uint32_t width) {
  // An ASCII character takes one byte and one unit, so limiting the bytes to `width` keeps the
  // copy inside the buffer.
  size_t done = CopyAscii(utf8.substr(0, width), buffer);
  if (done < width && done < utf8.size()) [[unlikely]] {
    constexpr size_t kMostBytes = 3;  // for one unit
    // Converts enough bytes for one unit more than fits. If the byte limit splits a character, at
    // least width - done units precede it, so its remains lie behind the cut.
    std::u16string rest = platform::Utf16(utf8.substr(done, (width - done + 1) * kMostBytes));
    done += rest.copy(buffer + done, platform::CutLength(rest, width - done));
  }
  platform::PutBlanks(buffer + done, width - done);
  return static_cast<uint32_t>(done);
}

// In outputs of up to three characters a number may be cut: apart from fields, only codes of the repository
// are so short. An amount is never cut.
constexpr uint32_t kCodeWidth = 3;

// Tries three ways in turn: the text as it is, with its fraction rounded, and cut off. "12345"
// fails in 4 characters; in 3 it becomes "123" unless `stays_whole` forbids that.
ResultCode WriteNumber(const std::string& text, char16_t* buffer, uint32_t width, uint32_t& length,
                       bool stays_whole) {
  if (!text.empty() && text.size() <= width) {
    length = WriteText(text, buffer, width);
    return kSuccess;
  }
  std::string rounded = text;
  bool fits = !text.empty() && RoundToFit(rounded, width);
  if (!fits && (stays_whole || width > kCodeWidth)) {
    // On failure the buffer holds blanks and the length is 0, so the caller doesn't find an old
    // value there.
    std::fill_n(buffer, width, u' ');
    length = 0;
    return kSqlFetchError;
  }
  // A cut starts from `text`, since RoundToFit may have altered `rounded` before it failed.
  length = WriteText(fits ? rounded : text, buffer, width);
  return kSuccess;
}

// ---- Dates

bool IsBlankPacket(const _DatePacketS& packet) { return packet.year >> 8 == kBlankDatePacket.year >> 8; }

bool IsDay(const _DatePacketS& packet) {
  constexpr uint16_t kDays[] = {31, 28, 31, 30, 31, 30, 31, 31, 30, 31, 30, 31};
  if (packet.year < 1 || packet.year > 9999 || packet.month < 1 || packet.month > 12 || packet.day < 1)
    return false;
  // 2000 is a leap year, 1900 is not.
  bool leap = packet.year % 4 == 0 && (packet.year % 100 != 0 || packet.year % 400 == 0);
  return packet.day <= kDays[packet.month - 1] + (packet.month == 2 && leap ? 1 : 0);
}

bool IsTime(const _DatePacketS& packet) {
  return packet.hour < 24 && packet.minute < 60 && packet.second < 60;
}

// Returns the packet with what counts for a field type; the rest gets the values that all dates or times
// share.
_DatePacketS OnlyPartsOf(uint32_t type, _DatePacketS packet) {
  if (type == kFldDate) return {packet.year, packet.month, packet.day, 0, 0, 0};
  // A time carries the day 1980-01-01. StoredDateOfNumbers recognises times by it, so the two must
  // agree.
  if (type == kFldTime) return {1980, 1, 1, packet.hour, packet.minute, packet.second};
  return packet;
}

// Serves as a pattern for writing and reading: it provides the separators, and the parts that a
// shorter form lacks.
constexpr std::string_view kLongForm = "1980-01-01 00:00:00";
constexpr size_t kDaySize = 10, kTimePlace = kDaySize + 1;

// Writes the stored form of a packet; an empty text when that is no date or time.
void PutStoredDate(const _DatePacketS& packet, uint32_t type, bool is_long, std::string& text) {
  text.clear();
  _DatePacketS date = OnlyPartsOf(type, packet);
  // The check comes after OnlyPartsOf, so hours that make no sense don't spoil a date, nor a bad
  // day a time.
  if (!IsDay(date) || !IsTime(date)) return;
  char stored[kLongForm.size()];
  kLongForm.copy(stored, kLongForm.size());
  // Writes exactly two digits, so the number must be below 100; the year goes in as two halves.
  auto put = [&](size_t place, uint32_t number) {
    stored[place] = static_cast<char>('0' + number / 10);
    stored[place + 1] = static_cast<char>('0' + number % 10);
  };
  put(0, date.year / 100);
  put(2, date.year % 100);
  put(5, date.month);
  put(8, date.day);
  put(11, date.hour);
  put(14, date.minute);
  put(17, date.second);
  // The short forms are slices of the long one: a time starts at place 11 ("14:05:00"), a date
  // ends at place 10 ("2024-03-09").
  const size_t first = type == kFldTime && !is_long ? kTimePlace : 0;
  const size_t end = type == kFldDate && !is_long ? kDaySize : kLongForm.size();
  text.append(stored + first, end - first);
}

// Reads a stored date or time. Returns false for a text that has none of the stored forms.
bool ReadStoredDate(std::string_view text, _DatePacketS& packet) {
  // The length tells the form: 8 characters are a time, 10 a day, 19 both. A time is laid over the
  // end of the pattern and so gets the day 1980-01-01; a day keeps the pattern's midnight.
  const size_t first = text.size() == kLongForm.size() - kTimePlace ? kTimePlace : 0;
  if (first == 0 && text.size() != kDaySize && text.size() != kLongForm.size()) return false;
  char stored[kLongForm.size()];
  kLongForm.copy(stored, kLongForm.size());
  text.copy(stored + first, text.size());
  if (stored[4] != '-' || stored[7] != '-' || stored[10] != ' ' || stored[13] != ':' || stored[16] != ':')
    return false;
  bool are_digits = true;
  const auto two_at = [&](size_t place) {
    are_digits = are_digits && IsDigit(stored[place]) && IsDigit(stored[place + 1]);
    return static_cast<uint16_t>((stored[place] - '0') * 10 + (stored[place + 1] - '0'));
  };
  // The packet is filled before the digits are known to be good, so after a false its content
  // means nothing and callers must clear it.
  packet = {static_cast<uint16_t>(two_at(0) * 100 + two_at(2)),
            two_at(5),
            two_at(8),
            two_at(11),
            two_at(14),
            two_at(17)};
  return are_digits;
}

// Tells "14:05" from "2024-03-09" by the first character that is no digit. Digits alone are no
// time.
bool IsTimeAlone(std::string_view text) {
  auto separator = std::find_if_not(text.begin(), text.end(), IsDigit);
  return separator != text.end() && *separator == ':';
}

// Reads the date or time that a text of the database holds. One that is no date gives its numbers: the kernel
// tells the user about them.
_DatePacketS PacketOf(std::string_view text, uint32_t type) {
  _DatePacketS packet{};
  if (!ReadStoredDate(text, packet)) {
    // Clears what a failed ReadStoredDate may have left, since ReadDateNumbers sets just the parts
    // that it finds.
    packet = {};
    ReadDateNumbers(text, packet);
    // The numbers of a time were read into the first three parts: "9:30" gave year 9 and month 30,
    // which become hour 9 and minute 30.
    if (IsTimeAlone(text)) packet = {1980, 1, 1, packet.year, packet.month, packet.day};
  }
  // Only a valid moment is reduced to the parts of its type. Otherwise all the numbers stay, for
  // the kernel's message.
  return IsDay(packet) && IsTime(packet) ? OnlyPartsOf(type, packet) : packet;
}

// Returns whether the text is a date or time of which the packet keeps everything.
bool IsWholeIn(const _DatePacketS& packet, std::string_view text) {
  // Read with all its parts, whatever the type of the packet was: a date field that dropped 10:20
  // from the text differs here.
  const _DatePacketS whole = PacketOf(text, kFldDateTime);
  if (!IsDay(whole) || !IsTime(whole) || std::memcmp(&whole, &packet, sizeof packet) != 0) return false;
  // The stored forms have no room for anything beyond the six parts.
  if (_DatePacketS stored; ReadStoredDate(text, stored)) return true;
  const bool is_time = IsTimeAlone(text);
  if (!is_time && text.find_first_not_of(kDigits) != 4) return false;  // day or month may come first
  // Steps over the numbers that went into the packet, along with what stands between them, such as
  // the "T" in "2024-03-09T10:20:30". Of "10:20:30.000" the rest ".000" loses nothing; ".250"
  // would.
  for (int numbers = is_time ? 3 : 6; numbers > 0; --numbers) {
    text.remove_prefix(std::min(text.find_first_of(kDigits), text.size()));
    TakeDigits(text);
  }
  // Parts of a second, a time zone, "PM" or "BC" would be lost.
  return text.find_first_not_of("0.:+-Z ") == text.npos;
}

uint32_t WriteDate(const DbValue& value, uint32_t type, void* buffer) {
  bool is_text = value.kind == Kind::kText || value.kind == Kind::kBytes;
  // A number is read by way of its text, like any other text of digits.
  std::string number = is_text || value.kind == Kind::kNull ? "" : NumberText(value);
  std::string_view text = WithoutBlanksBehind(is_text ? value.bytes : number);
  // NULL and texts of blanks keep this packet and return the length 0. The buffer must have room
  // for a packet in either case.
  _DatePacketS packet = kBlankDatePacket;
  if (!text.empty()) packet = PacketOf(text, type);
  std::memcpy(buffer, &packet, sizeof packet);
  return text.empty() ? 0 : sizeof packet;
}

}  // namespace

// Accepts a '-', digits and one point. ".5" and "5." are valid; "+5", "1e3" and texts with blanks
// are not, so callers strip or convert first.
Decimal::Decimal(std::string_view text) {
  negative = text.starts_with('-');
  text.remove_prefix(negative ? 1 : 0);
  whole = TakeDigits(text);
  if (text.starts_with('.')) {
    text.remove_prefix(1);
    fraction = TakeDigits(text);
  }
  // Must be settled before the zeros go: ".0" is valid through its one digit, though its fraction
  // is empty afterwards.
  valid = text.empty() && whole.size() + fraction.size() > 0;
  // With nothing but zeros the search gives npos, and npos + 1 wraps to 0, which leaves an empty
  // fraction.
  fraction = fraction.substr(0, fraction.find_last_not_of('0') + 1);
}

// Zeros in front don't count, neither before the point nor, when the integer part is 0, behind it:
// "0012.5" has 3 digits and "0.0050" has 1. Zeros at the end of an integer do count: "1200" has 4.
size_t Decimal::SignificantDigits() const {
  size_t leading_zeros = std::min(whole.find_first_not_of('0'), whole.size());
  if (leading_zeros < whole.size()) return whole.size() - leading_zeros + fraction.size();
  return fraction.size() - std::min(fraction.find_first_not_of('0'), fraction.size());
}

// "-0.00" gives "0" and ".50" gives "0.5". Zeros in front of the integer part stay.
std::string Decimal::Text() const {
  std::string text;
  if (negative && SignificantDigits() > 0) text += '-';
  text += whole.empty() ? "0" : whole;
  if (!fraction.empty()) text.append(".").append(fraction);
  return text;
}

std::string NumberText(const DbValue& value) {
  if (value.kind == Kind::kInteger) return std::to_string(value.integer);
  if (value.kind == Kind::kReal) return TextOfReal(value.real);
  std::string_view text = WithoutBlanksBehind(value.bytes);
  if (text.starts_with('+')) text.remove_prefix(1);
  Decimal decimal(text);
  // A plain decimal text keeps all its digits, however many. Only other spellings, such as
  // "5.0e-05", pass through a double and are rounded to 15 digits.
  if (decimal.valid) return decimal.Text();
  RealText room;
  return std::string(WithoutExponent(value.bytes, room));
}

// The result lies in `room`, so it is valid no longer than that. It is empty when the text is no
// number.
std::string_view WithoutExponent(std::string_view text, RealText& room) {
  text = WithoutBlanksBehind(text);
  if (text.starts_with('+')) text.remove_prefix(1);
  double real = 0;
  auto [stop, error] = std::from_chars(text.data(), text.data() + text.size(), real);
  // The whole text must have been read. from_chars also accepts "inf" and "nan", which are no
  // numbers here.
  bool is_number = error == std::errc() && stop == text.data() + text.size() && std::isfinite(real);
  return is_number ? WriteRounded(real, kExactDigits, room) : std::string_view();
}

// Takes runs of digits in order, whatever separates them, and returns how many it found. Parts
// without a number keep what the packet held, so callers pass a cleared one.
uint32_t ReadDateNumbers(std::string_view text, _DatePacketS& packet) {
  uint16_t* const numbers[] = {&packet.year, &packet.month,  &packet.day,
                               &packet.hour, &packet.minute, &packet.second};
  uint32_t count = 0, number = 0;
  bool in_number = false;
  for (char c : text) {
    bool is_digit = IsDigit(c);
    if (is_digit && !in_number) {
      // A seventh number, such as a fraction of the second, ends the reading.
      if (count == std::size(numbers)) break;
      ++count;
      number = 0;
    }
    in_number = is_digit;
    if (!is_digit) continue;
    // Capped at each digit, so a long run can't overflow and ends as 65535, which is no valid year
    // or other part.
    number = std::min(number * 10 + static_cast<uint32_t>(c - '0'), 0xFFFFu);
    *numbers[count - 1] = static_cast<uint16_t>(number);
  }
  return count;
}

std::string StoredDateOfNumbers(std::string_view text, bool has_time, bool is_long) {
  _DatePacketS packet{};
  if (ReadDateNumbers(text, packet) < 3) return {};
  // With a time wanted, "1980/01/01 14:05" becomes "14:05:00", or the full text in the long form.
  const bool is_time = packet.year == 1980 && packet.month == 1 && packet.day == 1;
  std::string stored;
  PutStoredDate(packet, !has_time ? kFldDate : is_time ? kFldTime : kFldDateTime, is_long, stored);
  return stored;
}

// ---- In and out

ResultCode ReadInput(uint32_t type, const void* buffer, uint32_t length, std::string& storage, DbValue& value,
                     bool is_long) {
  value = DbValue::Null();
  if (type == kFldRaw) {
    // Raw input of length 0 leaves the value NULL.
    if (length > 0) value = DbValue::Bytes({static_cast<const char*>(buffer), length});
    return kSuccess;
  }
  if (ClassOf(type) == ValueClass::kMoment) {
    _DatePacketS packet;
    std::memcpy(&packet, buffer, sizeof packet);
    if (IsBlankPacket(packet)) return kSuccess;
    PutStoredDate(packet, type, is_long, storage);
    value = DbValue::Text(storage);
    // Only a packet that is no date or time leaves the storage empty; a blank packet has already
    // returned as NULL.
    return storage.empty() ? kInvalidValue : kSuccess;
  }

  auto characters = static_cast<const char16_t*>(buffer);
  // A length of 0 says that the text ends at its zero character. Otherwise that ends it too, but
  // the length limits the search.
  size_t size = length == 0 ? platform::wcslen(characters) : platform::wcsnlen(characters, length);
  std::u16string_view text(characters, StrPadFastGetSizeU(characters, static_cast<uint32_t>(size)));
  if (text.empty()) return kSuccess;
  bool is_number = ClassOf(type) == ValueClass::kNumber;
  // Success here leaves `storage` untouched, since an integer or a real needs no text.
  if (is_number && ReadShortNumber(text, value)) return kSuccess;
  PutUtf8(text, storage);
  if (!is_number) {
    value = DbValue::Text(storage);
    return kSuccess;
  }
  if (storage.find(' ') != storage.npos) {
    std::string compact = storage;
    std::erase(compact, ' ');
    // Blanks inside a number go, so "- 12.5" is stored as -12.5. If no number comes of it, the
    // text stays as it was given.
    if (Decimal(compact).valid) storage = std::move(compact);
  }
  value = NumberOf(storage);
  return kSuccess;
}

// An empty text means NULL here. A text that is empty but not NULL must come as kEmptyText, and is
// stored without characters.
DbValue ReadExactText(std::u16string_view text, std::string& storage) {
  PutUtf8(text == kEmptyText ? u"" : text, storage);
  return text.empty() ? DbValue::Null() : DbValue::Text(storage);
}

ResultCode WriteOutput(const DbValue& value, uint32_t type, void* buffer, uint32_t width, uint32_t& length,
                       bool stays_whole) {
  const ValueClass type_class = ClassOf(type);
  if (type_class == ValueClass::kMoment) {
    // `width` isn't looked at: the buffer must hold a whole packet.
    length = WriteDate(value, type, buffer);
    return kSuccess;
  }
  bool is_number = value.kind == Kind::kInteger || value.kind == Kind::kReal;
  if (type == kFldRaw) {
    std::string number = is_number ? NumberText(value) : std::string();
    std::string_view bytes = is_number ? number : value.bytes;
    length = static_cast<uint32_t>(bytes.copy(static_cast<char*>(buffer), width));
    // Zeros fill the rest, so only `length` tells them from zeros that belong to the value.
    std::memset(static_cast<char*>(buffer) + length, 0, width - length);
    return kSuccess;
  }
  auto text = static_cast<char16_t*>(buffer);
  if (is_number) return WriteNumber(NumberText(value), text, width, length, stays_whole);
  if (type_class == ValueClass::kNumber && !value.bytes.empty()) {
    std::string number = NumberText(value);
    // A text that is no number goes on to be shown as it is, even in a field for numbers.
    if (!number.empty()) return WriteNumber(number, text, width, length, stays_whole);
  }
  length = WriteText(value.bytes, text, width);
  return kSuccess;
}

bool ComesBack(const DbValue& value, uint32_t type, const void* buffer, uint32_t width) {
  if (type == kFldRaw && IsNoData(value.bytes)) return false;  // NULL and zeros look alike there
  if (value.kind == Kind::kNull) return true;
  const std::string_view bytes = value.bytes;
  const bool goes_into_text = ClassOf(type) == ValueClass::kText && type != kFldRaw;
  const bool is_text = value.kind == Kind::kText && goes_into_text;
  // UTF-8 has at least as many bytes as UTF-16 has units, so such a text was not cut, and no blank
  // at its end can be mistaken for filling.
  if (is_text && !bytes.empty() && bytes.size() <= width && bytes.back() != ' ') return true;  // most texts

  std::string storage;
  DbValue written;
  // A column of numbers makes a number of a text.
  const bool is_number = value.kind == Kind::kInteger || value.kind == Kind::kReal;
  // Read as a number, the buffer can be compared with the number by value rather than by spelling.
  if (is_number && goes_into_text) type = kFldDecimal;
  if (ReadInput(type, buffer, width, storage, written) != kSuccess) return false;
  if (written.kind != Kind::kInteger && written.kind != Kind::kReal)
    return written.kind == value.kind && written.bytes == bytes;
  // The column would give back the number's own spelling: "1.50" returns as "1.5" and so doesn't
  // come back.
  if (value.kind == Kind::kText) return NumberText(written) == bytes;
  if (value.kind == Kind::kInteger) return written.kind == Kind::kInteger && written.integer == value.integer;
  // A real such as 5.0 is written as "5" and read as an integer, which still counts as the same
  // value.
  const double real = written.kind == Kind::kReal ? written.real : static_cast<double>(written.integer);
  return value.kind == Kind::kReal && real == value.real;
}

bool HasMoreDecimals(const void* buffer, uint32_t width, uint32_t decimals) {
  const std::u16string_view text(static_cast<const char16_t*>(buffer), width);
  const size_t point = text.find(u'.');
  // The number ends at the first blank behind its point, or at the end of the buffer. "12.345"
  // ends at 6; with 2 decimals allowed 6 > 2 + 1 + 2 holds, with 3 it doesn't. Zeros at the end
  // count as decimals.
  return point != text.npos && std::min(text.find(u' ', point), width + size_t{0}) > point + 1 + decimals;
}

void RoundDecimals(void* buffer, uint32_t width, uint32_t decimals) {
  auto characters = static_cast<char16_t*>(buffer);
  std::string text = platform::Utf8(platform::TrimRight({characters, width}));
  // The width is that of the text with the wanted decimals, or the place of the point for none.
  // The result may be ignored: "9.9" without decimals becomes "10", longer than asked for but
  // right. A text without a point stays as it is.
  RoundToFit(text, text.find('.') + (decimals ? 1 + decimals : 0));
  WriteText(text, characters, width);
}

std::string PackValue(const DbValue& value) {
  // One byte for the kind, then the eight bytes of a number or the text itself. Numbers keep the
  // machine's byte order, so the form suits memory, not exchange.
  std::string packed(1, static_cast<char>(value.kind));
  const bool is_number = value.kind == Kind::kInteger || value.kind == Kind::kReal;
  // A real is packed through `integer` too, which relies on both sharing their storage;
  // UnpackValue does the same.
  return packed.append(
      is_number ? std::string_view(reinterpret_cast<const char*>(&value.integer), sizeof value.integer)
                : value.bytes);
}

// Takes what PackValue made: the first byte is read without a check, so the text must not be
// empty.
DbValue UnpackValue(std::string_view packed) {
  DbValue value;
  value.kind = static_cast<Kind>(packed[0]);
  packed.remove_prefix(1);
  const bool is_number = value.kind == Kind::kInteger || value.kind == Kind::kReal;
  if (is_number) {
    std::memcpy(&value.integer, packed.data(), sizeof value.integer);
  } else {
    value.bytes = packed;
  }
  return value;
}

// A length of width + 1 tells the caller that the buffer doesn't show the value exactly, though
// the result is kSuccess. Numbers that don't fit are an error instead, since nothing is rounded to
// the width here.
ResultCode WriteExactOutput(const DbValue& value, uint32_t type, void* buffer, uint32_t width,
                            uint32_t& length) {
  const bool is_number = value.kind == Kind::kInteger || value.kind == Kind::kReal;
  if (ClassOf(type) == ValueClass::kMoment) {
    length = WriteDate(value, type, buffer);
    _DatePacketS packet;
    std::memcpy(&packet, buffer, sizeof packet);
    if (value.kind != Kind::kNull && (is_number || !IsWholeIn(packet, WithoutBlanksBehind(value.bytes))))
      length = width + 1;
    return kSuccess;
  }
  const bool wants_number = ClassOf(type) == ValueClass::kNumber;
  std::string number =
      is_number || (wants_number && !value.bytes.empty()) ? NumberText(value) : std::string();
  // The second condition catches infinity and NaN, which have no decimal text.
  if (number.size() > width || (is_number && number.empty())) return kSqlFetchError;
  if (value.kind == Kind::kReal && wants_number) {
    double read = 0;
    std::from_chars(number.data(), number.data() + number.size(), read);
    // Fifteen digits don't identify every double. 0.1 + 0.2 reads "0.3", which is another number,
    // so 17 digits are written when they fit: "0.30000000000000004".
    if (read != value.real) {
      std::string exact = RoundedText(value.real, std::numeric_limits<double>::max_digits10);
      if (exact.size() <= width) number = std::move(exact);
    }
  }
  const bool wants_text = !wants_number && type != kFldRaw;
  // A single zero character shows a text that is empty but not NULL, since blanks alone would look
  // like NULL.
  static constexpr std::string_view kEmpty{"\0", 1};
  std::string_view bytes = number.empty() ? value.bytes : number;
  const bool is_empty =
      value.kind != Kind::kNull && (wants_number ? WithoutBlanksBehind(bytes) : bytes).empty();
  // A text that really is that one zero character can't be told from the mark. Numbers and raw
  // bytes have no such mark, so there emptiness itself is in doubt.
  const bool is_ambiguous = wants_text ? bytes == kEmpty : is_empty;
  if (wants_text && is_empty) bytes = kEmpty;
  // The number is finished, so it goes as plain text: WriteOutput would otherwise convert it again
  // and round it.
  WriteOutput(DbValue::Text(bytes), wants_number ? kFldAlphanumeric : type, buffer, width, length);
  // Units are counted only when the bytes exceed the width, because counting converts the whole
  // text.
  if (bytes.size() > width && (type == kFldRaw || Utf16Length(bytes) > width)) length = width + 1;
  // Bytes that are no UTF-8 wouldn't survive the conversion to UTF-16.
  if (is_ambiguous || (type != kFldRaw && !IsUtf8(bytes))) length = width + 1;
  return kSuccess;
}

size_t Utf16Length(std::string_view utf8) { return platform::Utf16(utf8).size(); }

// ---- Declared types

namespace {

// Takes a declaration apart: "decimal(10,2)" gives the name "DECIMAL", size 10 and places 2.
// Without a bracket both numbers are 0.
struct DeclaredType {
  std::string name;
  uint32_t size = 0, places = 0;  // NAME(size, places)
  bool has_places = false;

  explicit DeclaredType(std::string_view declared) {
    size_t bracket = std::min(declared.find('('), declared.size());
    for (char c : declared.substr(0, bracket))
      name += static_cast<char>(platform::toupper(static_cast<uint8_t>(c)));
    declared.remove_prefix(bracket);
    size_t comma = std::min(declared.find(','), declared.size());
    size = Number(declared.substr(0, comma));
    places = Number(declared.substr(comma));
    has_places = comma < declared.size();
  }

  // Finds the first run of digits, past the bracket or comma. Without one, or with a number too
  // large for 32 bits, the result is 0.
  static uint32_t Number(std::string_view text) {
    uint32_t number = 0;
    text.remove_prefix(std::min(text.find_first_of(kDigits), text.size()));
    std::from_chars(text.data(), text.data() + text.size(), number);
    return std::min(number, 0xFFFFu);
  }
  bool Holds(std::string_view word) const { return name.find(word) != name.npos; }
};

}  // namespace

// Looks for parts of the declared name, and the first hit decides, so the order of the tests is
// part of the result.
ColumnShape ShapeOfColumn(std::string_view declared_type, std::u16string_view expression) {
  constexpr uint32_t kLongText = 32767, kShortText = 255, kPacket = sizeof(_DatePacketS);
  SqlText::Column column;
  column.expression = expression;
  // Comes before the declared type, which therefore doesn't matter for a row id.
  if (platform::EqualNoCase(column.Name(), u"ROWID")) return {kFldAlphanumeric, kRowIdSize};

  DeclaredType declared(declared_type);
  auto text = [&](uint32_t size) {
    return ColumnShape{size > kShortText ? kFldMemo : kFldAlphanumeric, size};
  };
  // Without a declared type the expression itself must tell whether it yields a number.
  if (declared.name.empty()) return column.IsNumber() ? ColumnShape{kFldDecimal, 20} : text(kShortText);
  if (declared.Holds("CHAR")) return text(declared.size ? declared.size : kShortText);
  if (declared.Holds("TEXT") || declared.Holds("CLOB"))
    return text(declared.size ? declared.size : kLongText);
  if (declared.Holds("INT")) return {kFldNumber, declared.Holds("BIGINT") ? 20u : 12u};
  if (declared.Holds("NUM") || declared.Holds("DECIMAL")) {
    if (declared.size == 0) return {kFldDecimal, 20};
    // Sign and point need room besides the digits: DECIMAL(10,2) gets 12 characters, NUMERIC(8)
    // gets 9.
    return declared.has_places ? ColumnShape{kFldDecimal, declared.size + 2}
                               : ColumnShape{kFldNumber, declared.size + 1};
  }
  if (declared.Holds("REAL") || declared.Holds("FLOA") || declared.Holds("DOUB")) return {kFldDecimal, 24};
  // Must precede the next two tests, because "DATETIME" contains both "DATE" and "TIME", and
  // "TIMESTAMP" contains "TIME".
  if (declared.Holds("DATETIME") || declared.Holds("TIMESTAMP")) return {kFldDateTime, kPacket};
  if (declared.Holds("DATE")) return {kFldDate, kPacket};
  if (declared.Holds("TIME")) return {kFldTime, kPacket};
  if (declared.Holds("BLOB")) return {kFldRaw, declared.size ? declared.size : kLongText};
  return text(kShortText);
}

}  // namespace siblings

uint32_t DbTypeStoreU(uint32_t type) {
  // Types outside the known range give 0 and don't reach ClassOf.
  if (type < kFldNumber || type > siblings::kLastFieldType) return 0;
  return siblings::ClassOf(type) == siblings::ValueClass::kMoment ? 2 : 1;
}

// Hands out the numbers of ValueClass itself, so reordering that enumeration changes what callers
// receive.
uint32_t DbTypeClassU(uint32_t type) { return static_cast<uint32_t>(siblings::ClassOf(type)); }
