// Dates and times in their three forms.
//
//   text         2019/12/25 08:30:00, in one of four orders; each part has its fixed position
//   packet       six numbers from the year to the second, as field values and files hold them
//   day number   days since 1980-01-01, for arithmetic
//
// Packets come from files and from callers that check nothing: any number can stand in them.
#include "zqkrnl/dat.h"

#include <array>
#include <bit>
#include <chrono>
#include <cmath>

#include "foundation/errors/internal_error.h"
#include "foundation/errors/messages.h"
#include "foundation/text/digits.h"
#include "foundation/text/fixed_text.h"
#include "foundation/written_moments.h"
#include "platform/clock.h"
#include "zqkrnl/env.h"
#include "zqkrnl/strnum.h"

namespace {

// Each function that reports passes a number of its own, so a report leads back to the function
// whose argument was missing.
constexpr uint32_t At(uint16_t number) { return Place(Module::FMTDATE, number); }

using std::chrono::sys_days, std::chrono::year_month_day;

// Holds unchecked numbers until IsValid has accepted them. The fields are wide enough to take
// callers' and packets' numbers uncut.
struct Date {
  uint32_t year, month, day;
};

// ---- Calendar

constexpr sys_days kDayZero = std::chrono::year(1980) / 1 / 1;
constexpr uint32_t kSecondsPerDay = 86400;

year_month_day ToCalendar(const Date& date) {
  return {std::chrono::year(static_cast<int>(date.year)), std::chrono::month(date.month),
          std::chrono::day(date.day)};
}

bool IsValid(const Date& date) {
  // The ranges come first because the calendar types store a month and a day in a few bits only: a
  // month of 257 could otherwise turn into 1. Zero passes these comparisons and is refused by
  // ok(), as are days that a month lacks, such as 2019/02/29.
  return date.year >= 1701 && date.year <= 2499 && date.month <= 12 && date.day <= 31 &&
         ToCalendar(date).ok();
}

int32_t ToDayNumber(const Date& date) {
  // 1980-01-02 gives 1 and 1979-12-31 gives -1.
  return static_cast<int32_t>((sys_days(ToCalendar(date)) - kDayZero).count());
}

Date FromDayNumber(int32_t number) {
  year_month_day date(kDayZero + std::chrono::days(number));
  return {static_cast<uint32_t>(static_cast<int>(date.year())), static_cast<unsigned>(date.month()),
          static_cast<unsigned>(date.day())};
}

// ---- Packets

constexpr _DatePacketS kEarliestPacket = {1980, 1, 1, 0, 0, 0};  // gives the parts that a text lacks

// The cast compiles only while a packet has exactly the size of six 16-bit numbers. Because the
// year comes first and the second last, comparing two such arrays from the front compares the
// moments.
std::array<uint16_t, 6> Numbers(const _DatePacketS& packet) {
  return std::bit_cast<std::array<uint16_t, 6>>(packet);
}
bool IsBlank(const _DatePacketS& packet) { return Numbers(packet) == Numbers(kBlankDatePacket); }

// ---- Date texts

// Where the parts of a date text begin.
struct DateLayout {
  uint8_t year, month, day;
  uint8_t separators[2];
  // Of the whole text. ReadDate refuses anything shorter, and DatCnvDateStrToDatePacketU looks for
  // the time behind this many characters.
  uint8_t length;
  bool names_month;  // the month is a name, and the year has two digits
};

// A format that is none of the three named here gets the last numeric layout, with the month
// first. The layouts are static, so the reference stays valid.
const DateLayout& LayoutOf(uint32_t format) {
  // For 2019/12/25 the year starts at 0, the month at 5 and the day at 8, with separators at 4 and
  // 7. The other two rows fit 25/12/2019 and 12/25/2019.
  static constexpr DateLayout kNumeric[] = {
      {0, 5, 8, {4, 7}, 10, false}, {6, 3, 0, {2, 5}, 10, false}, {6, 0, 3, {2, 5}, 10, false}};
  // Fits 25/DEC/19.
  static constexpr DateLayout kNamed = {7, 3, 0, {2, 6}, 9, true};
  if (format == kDayNameYear) return kNamed;
  return kNumeric[format == kYearMonthDay ? 0 : format == kDayMonthYear ? 1 : 2];
}

// The same names serve for reading and writing, whatever the language. Each must have three
// letters, since the layout leaves room for exactly that many.
constexpr std::u16string_view kShortMonths[] = {u"JAN", u"FEV", u"MAR", u"AVR", u"MAI", u"JUN",
                                                u"JUL", u"AOU", u"SEP", u"OCT", u"NOV", u"DEC"};
constexpr std::u16string_view kNoMonth = u"000";  // stands for an invalid month; no reader accepts it

// Slash and hyphen are accepted in every locale. Each separator of a date is checked by itself, so
// the two may differ.
bool IsDateSeparator(char16_t c) { return c == u'/' || c == u'-' || c == DateSeparator(); }

// Reads all digits from a position on; returns 0 when there are none.
uint32_t ReadNumber(std::u16string_view text, size_t position) {
  // Stopping here keeps the number below 100000, so it can't overflow however many digits follow.
  // What comes out is still too large for the range checks: 123456 stops at 12345, which is no
  // valid year.
  constexpr uint32_t kTooLarge = 10000;  // no part of a date or time gets as large
  // Stays 0 when the position lies beyond the end, which ReadTime relies on for texts without
  // minutes or seconds.
  uint32_t number = 0;
  for (; position < text.size() && platform::iswdigit(text[position]) && number < kTooLarge; ++position)
    number = number * 10 + (text[position] - u'0');
  return number;
}

// Returns the number of a month, or 0 when no month has this name.
uint32_t ReadShortMonth(std::u16string_view name) {
  for (uint32_t month = 1; month <= 12; ++month)
    if (platform::EqualNoCase(name, kShortMonths[month - 1])) return month;
  return 0;
}

// Reads a year of two digits, which stand for 1980 to 2079. Returns 0 for more or fewer digits.
uint32_t ReadShortYear(std::u16string_view text) {
  size_t digits = 0;
  while (digits < text.size() && platform::iswdigit(text[digits])) ++digits;
  // Four digits are refused here, so that 25/DEC/2019 isn't taken for the year 2020. The resulting
  // 0 fails in IsValid.
  if (digits != 2) return 0;
  uint32_t year = ReadNumber(text, 0);
  // 80 becomes 1980 and 79 becomes 2079.
  return year + (year >= 80 ? 1900 : 2000);
}

// Reads the date that a text without leading blanks begins with; returns false when it is invalid.
bool ReadDate(std::u16string_view text, uint32_t format, Date& date) {
  const DateLayout& layout = LayoutOf(format);
  // Must come before the parts are read: the positions of the layout are used below without
  // another check. A longer text is fine, as a time may follow.
  if (text.size() < layout.length) return false;
  for (uint8_t position : layout.separators)
    if (!IsDateSeparator(text[position])) return false;

  // A number is read to its last digit, even past its place: in 2019/12/251 the day is 251, and
  // IsValid refuses it.
  date.day = ReadNumber(text, layout.day);
  if (layout.names_month) {
    date.month = ReadShortMonth(text.substr(layout.month, 3));
    date.year = ReadShortYear(text.substr(layout.year));
  } else {
    date.month = ReadNumber(text, layout.month);
    date.year = ReadNumber(text, layout.year);
  }
  // After a false result the date may be unset or half filled, so callers use it only after true.
  return IsValid(date);
}

// Writes the last two digits of a number.
void PutTwoDigits(uint32_t number, char16_t* text) {
  // Keeps the text at its fixed width for any number, and lets the caller pass a whole year: 2019
  // gives 19.
  number %= 100;
  text[0] = static_cast<char16_t>(u'0' + number / 10);
  text[1] = static_cast<char16_t>(u'0' + number % 10);
}

struct DateText {
  // Room for the longest layout, 10 characters, and a terminating zero, which DatCnvDoubleToStrF
  // needs when it formats this as a string.
  char16_t characters[11];
  uint32_t length;

  // The view points into this object and must not outlive it.
  operator std::u16string_view() const { return {characters, length}; }
};

// Writes a date as text. A null or empty separator stands for the locale's.
DateText WriteDate(const Date& date, uint32_t format, const char16_t* separator = nullptr) {
  const DateLayout& layout = LayoutOf(format);
  DateText text{{}, layout.length};
  PutTwoDigits(date.day, text.characters + layout.day);
  if (layout.names_month) {
    // The month may come from an unchecked packet, so it is tested before it serves as an index.
    std::u16string_view name = date.month >= 1 && date.month <= 12 ? kShortMonths[date.month - 1] : kNoMonth;
    name.copy(text.characters + layout.month, name.size());
    PutTwoDigits(date.year, text.characters + layout.year);
  } else {
    PutTwoDigits(date.month, text.characters + layout.month);
    // The year goes out in two halves, 20 and 19 for 2019.
    PutTwoDigits(date.year / 100, text.characters + layout.year);
    PutTwoDigits(date.year, text.characters + layout.year + 2);
  }
  // Only the first character of the separator counts, and it is put in both places.
  char16_t between = separator && *separator ? *separator : DateSeparator();
  for (uint8_t position : layout.separators) text.characters[position] = between;
  return text;
}

// ---- Time texts

struct Time {
  uint32_t hour, minute, second;
};

// Goes by position alone and checks nothing. Parts that the text doesn't reach are 0, so 08:30
// gives 8, 30 and 0.
Time ReadTime(std::u16string_view text) {
  return {ReadNumber(text, 0), ReadNumber(text, 3), ReadNumber(text, 6)};
}

constexpr size_t kTimeLength = 8;           // 08:30:00
constexpr size_t kTimeWithHalfLength = 11;  // 08:30:00 PM
constexpr size_t kHalfPosition = 9;

bool EndsWithHalfOfDay(std::u16string_view text) {
  // The length is tested first, which makes the three positions after it valid.
  return text.size() == kTimeWithHalfLength && text[8] == kBlank &&
         (platform::toupper(text[kHalfPosition]) == u'A' || platform::toupper(text[kHalfPosition]) == u'P') &&
         platform::toupper(text[10]) == u'M';
}

// Unlike in dates, both separators must match. Case is ignored because a locale's separator can be
// a letter, as in 08h30h00.
bool AreTimeSeparators(char16_t first, char16_t second) {
  if (first == second && (first == u':' || first == u'-')) return true;
  char16_t locale = platform::towlower(TimeSeparator());
  return platform::towlower(first) == locale && platform::towlower(second) == locale;
}

// Returns whether a text without trailing blanks is a valid time.
bool IsValidTime(std::u16string_view text) {
  bool has_half = text.size() > kTimeLength;
  if (has_half && !EndsWithHalfOfDay(text)) return false;

  // Supplies the parts that a short text lacks: 08 is checked as 08:00:00. An empty text therefore
  // counts as valid, and callers that mind must test for it themselves.
  char16_t whole[] = u"00:00:00";
  text.copy(whole, kTimeLength);
  // These lengths have a first separator but no second. Repeating the first lets 08-30 pass as
  // 08-30-00, where the colon of the pattern would not match the hyphen.
  if (text.size() >= 3 && text.size() <= 5) whole[5] = whole[2];
  if (!AreTimeSeparators(whole[2], whole[5])) return false;
  for (size_t position : {0, 1, 3, 4, 6, 7})
    if (!platform::iswdigit(whole[position])) return false;

  Time time = ReadTime({whole, kTimeLength});
  // With AM or PM hours run from 1 to 12, so 00:30:00 AM and 13:00:00 PM are refused.
  if (has_half && (time.hour < 1 || time.hour > 12)) return false;
  return time.hour <= 23 && time.minute <= 59 && time.second <= 59;
}

// Reads a time that IsValidTime has accepted.
Time ReadTimeOfDay(std::u16string_view text) {
  Time time = ReadTime(text);
  if (text.size() != kTimeWithHalfLength) return time;
  // Makes 12 the start of its half: 12 AM becomes 0, 12 PM becomes 12, and 1 PM becomes 13.
  time.hour %= 12;
  if (platform::toupper(text[kHalfPosition]) == u'P') time.hour += 12;
  return time;
}

// ---- XML texts

// Reads an XML date part by part. After the first part that is missing, nothing is read any more.
class XmlReader {
 public:
  // Keeps a view, not a copy, so the text must outlive the reader.
  explicit XmlReader(std::u16string_view text) : rest_(text) {}

  bool failed() const { return failed_; }
  bool AtEnd() const { return rest_.empty(); }
  // Takes an optional character. It returns false after a failure too, which is what stops all
  // later reading.
  bool Skip(char16_t c) {
    if (failed_ || !rest_.starts_with(c)) return false;
    rest_.remove_prefix(1);
    return true;
  }
  // This can't clear an earlier failure, since Skip then returns false and the flag is set again.
  void Expect(char16_t c) { failed_ = !Skip(c); }
  // Takes exactly this many digits. Surplus ones stay and make the next step fail: in 20195-01 the
  // year is 2019, and the hyphen expected next is a 5. With at most four digits asked for, the
  // number fits in 16 bits.
  uint16_t TakeNumber(size_t digits) {
    if (CountDigits() < digits) failed_ = true;
    if (failed_) return 0;
    auto number = static_cast<uint16_t>(ReadNumber(rest_.substr(0, digits), 0));
    rest_.remove_prefix(digits);
    return number;
  }
  // The fraction may be missing, but a point needs at least one digit after it. The digits are
  // dropped without rounding.
  void SkipFraction() {
    if (!Skip(u'.')) return;
    size_t digits = CountDigits();
    if (digits == 0) failed_ = true;
    rest_.remove_prefix(digits);
  }
  // Accepts Z, an offset such as +02:00, or nothing. The offset is checked for its form and not
  // applied: 08:30:00+02:00 stays 08:30:00.
  void SkipZone() {
    if (Skip(u'Z') || !(Skip(u'+') || Skip(u'-'))) return;
    TakeNumber(2);
    Expect(u':');
    TakeNumber(2);
  }

 private:
  // The search finds no position when only digits are left; the minimum turns that into their
  // count.
  size_t CountDigits() const { return std::min(rest_.find_first_not_of(u"0123456789"), rest_.size()); }

  std::u16string_view rest_;
  bool failed_ = false;
};

// ---- Names

constexpr TwoLanguages kWeekdays[] = {
    {u"Dimanche", u"Sunday"}, {u"Lundi", u"Monday"},    {u"Mardi", u"Tuesday"},  {u"Mercredi", u"Wednesday"},
    {u"Jeudi", u"Thursday"},  {u"Vendredi", u"Friday"}, {u"Samedi", u"Saturday"}};
constexpr TwoLanguages kMonths[] = {
    {u"Janvier", u"January"}, {u"Février", u"February"},  {u"Mars", u"March"},
    {u"Avril", u"April"},     {u"Mai", u"May"},           {u"Juin", u"June"},
    {u"Juillet", u"July"},    {u"Août", u"August"},       {u"Septembre", u"September"},
    {u"Octobre", u"October"}, {u"Novembre", u"November"}, {u"Décembre", u"December"}};

}  // namespace

// ---- Validation

ResultCode DatValidDateF(uint32_t year, uint32_t month, uint32_t day) {
  return IsValid({year, month, day}) ? kSuccess : kInvalidFieldDate;
}

ResultCode DatValidDateStrF(const char16_t* text, uint32_t format) {
  Date date;
  // What follows the date isn't looked at, so a date with a time passes too.
  return ReadDate(TrimLeft(TextOrEmpty(text)), format, date) ? kSuccess : kInvalidFieldDate;
}

ResultCode DatValidAndCnvDateStrToIntF(const char16_t* text, uint32_t format, uint32_t* year, uint32_t* month,
                                       uint32_t* day) {
  if (!year || !month || !day) return ReportMissing(At(0), kBadParameter);
  Date date;
  // An invalid text leaves the caller's three numbers as they were.
  if (!ReadDate(TrimLeft(TextOrEmpty(text)), format, date)) return kInvalidFieldDate;
  *year = date.year;
  *month = date.month;
  *day = date.day;
  return kSuccess;
}

ResultCode DatValidTimeStrF(const char16_t* text) {
  // A text of blanks only is trimmed to nothing and passes as a valid time.
  return IsValidTime(TrimRight(TextOrEmpty(text))) ? kSuccess : kInvalidFieldTime;
}

// ---- Day numbers

int32_t DatCnvYMDToDaysL(uint32_t year, uint32_t month, uint32_t day) {
  // The numbers go in unchecked; DatValidDateF tells beforehand whether they form a date.
  return ToDayNumber({year, month, day});
}

void DatCnvDaysToYMDV(int32_t days, uint32_t* year, uint32_t* month, uint32_t* day) {
  if (!year || !month || !day) return ReportMissing(At(1));
  Date date = FromDayNumber(days);
  *year = date.year;
  *month = date.month;
  *day = date.day;
}

uint32_t DatCnvDaysToDayOfWeekU(int32_t days) {
  // Sunday is 0 and Saturday 6, the order of kWeekdays. Day 0, a Tuesday, gives 2.
  return std::chrono::weekday(kDayZero + std::chrono::days(days)).c_encoding();
}

int32_t DatCnvDateStrToDaysL(const char16_t* text, uint32_t format) {
  Date date;
  // 0 is also the number of 1980-01-01. Callers that must tell an invalid text from that day have
  // to validate it first.
  return ReadDate(TrimLeft(TextOrEmpty(text)), format, date) ? ToDayNumber(date) : 0;
}

void DatCnvDaysToDateStrV(int32_t days, uint32_t format, char16_t* buffer, uint32_t size) {
  if (!buffer) return ReportMissing(At(2));
  CopyCut(buffer, size, WriteDate(FromDayNumber(days), format));
}

ResultCode DatCnvStrToDoubleF(const char16_t* text, double* value) {
  if (!value) return ReportMissing(At(3), kBadParameter);
  _DatePacketS packet;
  uint32_t found = DatCnvDateStrToDatePacketU(text, kYearMonthDay, &packet);
  // A time alone is enough. Its packet then has the date 1980-01-01, so 12:00:00 gives 0.5, while
  // 1980/01/02 06:00:00 gives 1.25.
  if (found == 0 || found == kNoDateFound) return kBadParameter;
  double seconds = packet.hour * 3600 + packet.minute * 60 + packet.second;
  *value = ToDayNumber({packet.year, packet.month, packet.day}) + seconds / kSecondsPerDay;
  return kSuccess;
}

ResultCode DatCnvDoubleToStrF(double value, char16_t* buffer, uint32_t size) {
  if (!buffer) return ReportMissing(At(4), kBadParameter);
  // Rounding down instead of towards zero keeps the time positive before 1980: -0.25 is day -1 and
  // 64800 seconds, thus 1979/12/31 18:00:00.
  double day = std::floor(value);
  double seconds = std::round((value - day) * kSecondsPerDay);
  // Rounding can fill up the day. 0.999999 is 86399.9 seconds and rounds to 86400, which must
  // become 00:00:00 of the next day and not 24:00:00.
  if (seconds == kSecondsPerDay) {
    ++day;
    seconds = 0;
  }
  // Has to precede the conversion to an integer, which is undefined for a number out of range.
  if (!(day >= INT32_MIN && day <= INT32_MAX)) {  // NaN is refused here, too
    CopyCut(buffer, size, {});
    return kBadParameter;
  }
  Date date = FromDayNumber(static_cast<int32_t>(day));
  auto second = static_cast<uint32_t>(seconds);
  // The slash is fixed so that the text doesn't depend on the locale and DatCnvStrToDoubleF can
  // read it anywhere.
  platform::FormatText(buffer, size, u"%s %02u:%02u:%02u", WriteDate(date, kYearMonthDay, u"/").characters,
                       second / 3600, second / 60 % 60, second % 60);
  return kSuccess;
}

// ---- Texts

void DatCnvYMDToDateStrV(uint32_t year, uint32_t month, uint32_t day, uint32_t format, char16_t* buffer,
                         uint32_t size) {
  DatCnvYMDToDateStrExV(year, month, day, format, nullptr, buffer, size);
}

void DatCnvYMDToDateStrExV(uint32_t year, uint32_t month, uint32_t day, uint32_t format,
                           const char16_t* separator, char16_t* buffer, uint32_t size) {
  if (!buffer) return ReportMissing(At(5));
  CopyCut(buffer, size, WriteDate({year, month, day}, format, separator));
}

int32_t DatCnvTimeStrToSecL(const char16_t* text) {
  // The text isn't validated, and missing parts count as 0: 08:30 gives 30600.
  Time time = ReadTime(TextOrEmpty(text));
  return static_cast<int32_t>(time.hour * 3600 + time.minute * 60 + time.second);
}

void DatCnvSecToTimeStrV(uint32_t seconds, char16_t* buffer, uint32_t length) {
  if (!buffer) return ReportMissing(At(6));
  buffer[0] = 0;
  if (length > 1) StrCnvNumToStrZeroLPadV(seconds / 3600, 2, buffer);
  if (length > 3) {
    buffer[2] = TimeSeparator();
    StrCnvNumToStrZeroLPadV(seconds / 60 % 60, 2, buffer + 3);
  }
  if (length > 6) {
    // The first separator is already in place, as any length above 6 is also above 3.
    buffer[5] = buffer[2];
    StrCnvNumToStrZeroLPadV(seconds % 60, 2, buffer + 6);
  }
}

void DatCnvIntlDateToSptDateV(char16_t* text) {
  if (!text) return ReportMissing(At(7));
  // The pointer moves on from round to round, so the first word gets slashes and the second
  // colons: 25.12.2019 08.30.00 becomes 25/12/2019 08:30:00. Characters are replaced one for one,
  // so the length stays, and a third word is left alone.
  for (char16_t separator : {u'/', u':'}) {
    while (*text == kBlank) ++text;
    for (; *text && *text != kBlank; ++text)
      if (!platform::iswdigit(*text)) *text = separator;
  }
}

// ---- Packets

uint32_t DatCnvDateStrToDatePacketU(const char16_t* text, uint32_t format, _DatePacketS* packet) {
  if (!packet) return ReportMissing(At(8), 0u);
  std::u16string_view rest = TrimLeft(TextOrEmpty(text));
  *packet = rest.empty() ? kBlankDatePacket : kEarliestPacket;
  // Blank text has a result of its own, 0, which differs from kNoDateFound for text that can't be
  // read.
  if (rest.empty()) return 0;

  uint32_t found = 0;
  // Without a valid date the whole text is tried as a time, and the packet keeps 1980-01-01.
  if (Date date; ReadDate(rest, format, date)) {
    packet->year = static_cast<uint16_t>(date.year);
    packet->month = static_cast<uint16_t>(date.month);
    packet->day = static_cast<uint16_t>(date.day);
    // ReadDate has made sure that the text is at least this long.
    rest = TrimLeft(rest.substr(LayoutOf(format).length));
    found = kDateFound;
  }
  rest = TrimRight(rest);
  // The test for emptiness is needed because IsValidTime accepts an empty text, and a date alone
  // would then be reported as having a time.
  if (!rest.empty() && IsValidTime(rest)) {
    Time time = ReadTimeOfDay(rest);
    packet->hour = static_cast<uint16_t>(time.hour);
    packet->minute = static_cast<uint16_t>(time.minute);
    packet->second = static_cast<uint16_t>(time.second);
    found |= kTimeFound;
  }
  return found ? found : kNoDateFound;
}

void DatCnvDatePacketToDateStrV(const _DatePacketS* packet, uint32_t format, uint32_t field_type,
                                char16_t* buffer, uint32_t size) {
  DatCnvDatePacketToDateStrExV(packet, format, field_type, nullptr, buffer, size);
}

void DatCnvDatePacketToDateStrExV(const _DatePacketS* packet, uint32_t format, uint32_t field_type,
                                  const char16_t* separator, char16_t* buffer, uint32_t size) {
  if (!packet || !buffer) return ReportMissing(At(9));
  // Any other field type leaves the buffer untouched.
  if (field_type != kFldDate && field_type != kFldTime && field_type != kFldDateTime) return;
  if (IsBlank(*packet)) {
    constexpr std::u16string_view kBlanks = u"                   ";
    // As wide as a filled field: 10 for a numeric date, 8 for a time, and 19 for both with a blank
    // between them.
    size_t width = field_type == kFldDate ? 10 : field_type == kFldTime ? 8 : 19;
    CopyCut(buffer, size, kBlanks.substr(0, width));
    return;
  }
  // Where the time starts in the buffer; it stays 0 when no date precedes it.
  uint32_t length = 0;
  if (field_type != kFldTime)
    length = CopyCut(buffer, size, WriteDate({packet->year, packet->month, packet->day}, format, separator));
  if (field_type == kFldDate) return;
  // Each of the three parts takes a separator and up to five digits, since a 16-bit number ends at
  // 65535.
  char16_t time[3 * 6];
  char16_t* end = time;
  for (uint16_t part : {packet->hour, packet->minute, packet->second}) {
    *end++ = u':';
    // Writes the digits before the last two, so that odd packets show their real numbers. 1234
    // gives 12 here, in two digits, and then 34.
    if (part > 99) end = WriteDigits<10>(part / 100, 1 + (part > 999) + (part > 9999), end);
    PutTwoDigits(part, end);
    end += 2;
  }
  time[0] = kBlank;
  // The first separator, now a blank, divides date and time. A time on its own starts one
  // character later to leave it out.
  CopyCut(buffer + length, size - length, {time + (field_type == kFldTime), end});
}

int32_t DatCmpDatePacketF(const _DatePacketS* a, const _DatePacketS* b) {
  // Missing packets give the same result as equal ones.
  if (!a || !b) return ReportMissing(At(10), 0);
  auto order = Numbers(*a) <=> Numbers(*b);
  return (order > 0) - (order < 0);
}

void DatSetToDayDateV(_DatePacketS* packet) {
  if (!packet) return ReportMissing(At(11));
  constexpr uint32_t kAsPacket = 0xFFFFFFFF;
  EnvGetCurDateV(kAsPacket, packet);
}

void DatCnvDatePacketToXmlDateV(const _DatePacketS* packet, uint32_t field_type, char16_t* buffer,
                                uint32_t size) {
  if (!packet || !buffer) return ReportMissing(At(12));
  const auto& [year, month, day, hour, minute, second] = *packet;
  if (IsBlank(*packet)) {
    // A blank packet becomes an empty text here, not one of blanks.
    CopyCut(buffer, size, {});
  } else if (field_type == kFldDate) {
    platform::FormatText(buffer, size, u"%04d-%02d-%02d", year, month, day);
  } else if (field_type == kFldTime) {
    platform::FormatText(buffer, size, u"%02d:%02d:%02d", hour, minute, second);
  } else {
    platform::FormatText(buffer, size, u"%04d-%02d-%02dT%02d:%02d:%02d", year, month, day, hour, minute,
                         second);
  }
}

ResultCode DatCnvXmlDateToDatePacketF(const char16_t* text, uint32_t field_type, _DatePacketS* packet) {
  if (!packet) return ReportMissing(At(13), kBadParameter);
  // Blanks must go at both ends, since the check at the end allows nothing to be left over.
  XmlReader reader(TrimLeft(TrimRight(TextOrEmpty(text))));
  // Supplies what the field type leaves out: a time gets the date 1980-01-01, a date gets
  // midnight. Reading into a local keeps the caller's packet unchanged on failure.
  _DatePacketS result = kEarliestPacket;
  if (field_type != kFldTime) {
    // A leading minus marks a negative year, which gets its own result code instead of counting as
    // malformed.
    if (reader.Skip(u'-')) return kNotSupported;
    result.year = reader.TakeNumber(4);
    reader.Expect(u'-');
    result.month = reader.TakeNumber(2);
    reader.Expect(u'-');
    result.day = reader.TakeNumber(2);
  }
  if (field_type != kFldDate) {
    if (field_type != kFldTime) reader.Expect(u'T');
    result.hour = reader.TakeNumber(2);
    reader.Expect(u':');
    result.minute = reader.TakeNumber(2);
    reader.Expect(u':');
    result.second = reader.TakeNumber(2);
    reader.SkipFraction();
  }
  reader.SkipZone();
  // One check is enough for all the steps above, because the reader takes in nothing after its
  // first failure. It covers the form only; the ranges of the numbers aren't tested.
  if (reader.failed() || !reader.AtEnd()) return kBadParameter;
  *packet = result;
  return kSuccess;
}

// ---- Clock and names

uint64_t DatGetTickCountU64() {
  // The system counts units of 100 nanoseconds from 1601. The years 1 to 1600 have 584388 days of
  // 864000000000 such units each, and adding them moves the start to year 1.
  constexpr uint64_t kTicksFrom1To1601 = 504911232000000000;
  return platform::GetSystemTimeAsFileTime().value() + kTicksFrom1To1601;
}

// The remainder keeps any number within the table; 7 is Sunday again.
const char16_t* DatGetWeekdayNamePsz(uint32_t weekday) { return kWeekdays[weekday % 7].Now(); }

// Months count from 1. Callers must be ready for null with any number outside 1 to 12.
const char16_t* DatGetMonthNamePsz(uint32_t month) {
  return month >= 1 && month <= 12 ? kMonths[month - 1].Now() : nullptr;
}
