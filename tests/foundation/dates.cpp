/*
 * Tests the conversions between day numbers, packets, floating-point values, display texts and XML
 * texts, along with the checks and names that go with them. Day 0 is 1980-01-01, valid years run
 * from 1701 to 2499, and the fraction of a floating-point value is the time of day. The helpers
 * run one conversion into a guarded buffer and return its text, so that a test can compare it
 * directly and notice a write past the end. Many tests walk a table of inputs; one covers each day
 * of the calendar, and the last feeds in random texts and packets.
 */
#include "zqkrnl/dat.h"
#include "zqkrnl/prg.h"

#include <gmock/gmock.h>

#include <cmath>
#include <limits>
#include <random>
#include <string>

#include "platform/clock.h"
#include "platform/test_hooks.h"
#include "tests/support/settings.h"

namespace {

using Text = std::u16string;
using Packet = std::array<uint32_t, 6>;

// 0x2020 is 8224, too large for a year, a month or a day, so a date made of it has to be refused.
constexpr uint16_t kBlankNumber = 0x2020;

class Dates : public testing::Test {
 protected:
};

// Lists the numbers from year to second as an array, which one expectation can compare and print
// as a whole.
Packet Numbers(const _DatePacketS& packet) {
  return {packet.year, packet.month, packet.day, packet.hour, packet.minute, packet.second};
}

// Returns what a function writes into a buffer of `size`, or "overrun" when it writes past the end.
template <class Write>
Text Written(Write write, uint32_t size = 40) {
  // The buffer has one character more than the function is told about, so a write at index `size`
  // lands in memory the buffer still owns and replaces the '#' there. The rest is '#' too, so a
  // missing terminator shows as trailing '#' characters.
  Text buffer(size + 1, u'#');
  write(buffer.data(), size);
  return buffer[size] == u'#' ? Text(buffer.c_str()) : u"overrun";
}

// The default size is the ten characters of a full date plus the terminator. A null separator asks
// for the one of the date locale.
Text DateText(uint32_t year, uint32_t month, uint32_t day, uint32_t format, const char16_t* separator = u"/",
              uint32_t size = 11) {
  return Written(
      [&](char16_t* buffer, uint32_t room) {
        DatCnvYMDToDateStrExV(year, month, day, format, separator, buffer, room);
      },
      size);
}
// `type` picks the date, the time or both. `size` includes the terminator, so 14 leaves room for
// 13 characters.
Text PacketText(const _DatePacketS& packet, uint32_t format, uint32_t type, uint32_t size = 40) {
  return Written([&](char16_t* buffer,
                     uint32_t room) { DatCnvDatePacketToDateStrV(&packet, format, type, buffer, room); },
                 size);
}
Text XmlText(const _DatePacketS& packet, uint32_t type, uint32_t size = 40) {
  return Written(
      [&](char16_t* buffer, uint32_t room) { DatCnvDatePacketToXmlDateV(&packet, type, buffer, room); },
      size);
}
// Drops the result code; the test of failing values calls DatCnvDoubleToStrF itself.
Text NumberText(double value) {
  return Written([&](char16_t* buffer, uint32_t room) { DatCnvDoubleToStrF(value, buffer, room); });
}

// Counts the days one by one, without the tested functions.
struct Calendar {
  // The first valid day; 1700-12-31 is refused.
  uint32_t year = 1701, month = 1, day = 1;

  void Next() {
    bool leap = year % 400 == 0 || (year % 4 == 0 && year % 100 != 0);
    // `leap` counts as 0 or 1, so February gets 28 or 29 days: 28 in 1900, 29 in 2000.
    uint32_t length = month == 2                                              ? 28 + leap
                      : month == 4 || month == 6 || month == 9 || month == 11 ? 30
                                                                              : 31;
    // Returns as soon as nothing carries over. From 2019-12-31 the day becomes 32 and goes back to
    // 1, the month becomes 13 and goes back to 1, and the year becomes 2020.
    if (++day <= length) return;
    day = 1;
    if (++month <= 12) return;
    month = 1;
    ++year;
  }
};

TEST_F(Dates, EveryDayComesBackFromEveryForm) {
  Calendar today;
  uint32_t weekday = 6;  // 1701-01-01 was a Saturday
  // -101902 is 1701-01-01 and 189926 is 2499-12-31. Number, date and weekday must advance
  // together, or the comparisons after that are all off.
  for (int32_t number = -101902; number <= 189926; ++number, today.Next(), weekday = (weekday + 1) % 7) {
    // Gives each day another time. 7919 shares no factor with 86400, so 86400 days in a row cover
    // every second of the day once; the second day gets 7919, which is 02:11:59. The largest
    // product, 291828 * 7919, fits in uint32_t but not in int32_t, so the cast has to come before
    // the multiplication.
    auto second = static_cast<uint32_t>(number + 101902) * 7919 % 86400;
    const _DatePacketS packet = {
        static_cast<uint16_t>(today.year),       static_cast<uint16_t>(today.month),
        static_cast<uint16_t>(today.day),        static_cast<uint16_t>(second / 3600),
        static_cast<uint16_t>(second / 60 % 60), static_cast<uint16_t>(second % 60)};

    ASSERT_EQ(DatCnvYMDToDaysL(today.year, today.month, today.day), number);
    Calendar back;
    DatCnvDaysToYMDV(number, &back.year, &back.month, &back.day);
    ASSERT_TRUE(back.year == today.year && back.month == today.month && back.day == today.day) << number;
    ASSERT_EQ(DatCnvDaysToDayOfWeekU(number), weekday);

    char16_t text[40];
    _DatePacketS read;
    for (uint32_t format : {kYearMonthDay, kDayMonthYear, kMonthDayYear, kDayNameYear}) {
      // This form has a two-digit year, read as 1980 to 2079: 80 is 1980 and 79 is 2079. Other
      // years cannot come back from it.
      if (format == kDayNameYear && (today.year < 1980 || today.year > 2079)) continue;
      DatCnvDatePacketToDateStrV(&packet, format, kFldDateTime, text, 40);
      // 3 is 1 for a date plus 2 for a time, so both must be found.
      ASSERT_EQ(DatCnvDateStrToDatePacketU(text, format, &read), 3u) << number;
      ASSERT_EQ(DatCmpDatePacketF(&read, &packet), 0) << number << " in format " << format;
      // The text still carries its time, which must not change the day number.
      ASSERT_EQ(DatCnvDateStrToDaysL(text, format), number);
    }

    DatCnvDatePacketToXmlDateV(&packet, kFldDateTime, text, 40);
    ASSERT_EQ(DatCnvXmlDateToDatePacketF(text, kFldDateTime, &read), kSuccess);
    ASSERT_EQ(DatCmpDatePacketF(&read, &packet), 0) << number;

    char16_t from_value[40];
    double value;
    DatCnvDatePacketToDateStrV(&packet, kYearMonthDay, kFldDateTime, text, 40);
    // Most times are no exact binary fraction of a day, so the way back has to round to the
    // nearest second. Cutting off instead would turn some times into the second before.
    ASSERT_EQ(DatCnvStrToDoubleF(text, &value), kSuccess);
    ASSERT_EQ(DatCnvDoubleToStrF(value, from_value, 40), kSuccess);
    ASSERT_EQ(Text(from_value), text);
  }
  // The last step of the loop moves on to 2500-01-01, so the count of days and the calendar agree
  // on where the range ends.
  EXPECT_EQ(today.year, 2500u);
}

TEST_F(Dates, DaysOutsideTheCalendarAreInvalid) {
  struct Case {
    uint32_t year, month, day;
    ResultCode result;
  };
  // 35 means an invalid date. 65536 + 2019 would become 2019 if cut to 16 bits, and 257 would
  // become 1 if cut to 8 bits, so the check has to look at the full numbers.
  for (const Case& c : {Case{1900, 2, 29, 35},
                        {2000, 2, 29, 0},
                        {1700, 12, 31, 35},
                        {1701, 1, 1, 0},
                        {2499, 12, 31, 0},
                        {2500, 1, 1, 35},
                        {2019, 0, 1, 35},
                        {2019, 13, 1, 35},
                        {2019, 4, 31, 35},
                        {2019, 4, 0, 35},
                        {2019, 257, 1, 35},
                        {2019, 1, 257, 35},
                        {65536 + 2019, 1, 1, 35},
                        {kBlankNumber, kBlankNumber, kBlankNumber, 35}})
    EXPECT_EQ(DatValidDateF(c.year, c.month, c.day), c.result) << c.year << "-" << c.month << "-" << c.day;
}

TEST_F(Dates, TextsAreReadInTheirOrder) {
  UseDateLocale(1, u'.', u':');
  struct Case {
    const char16_t* text;
    uint32_t format;
    uint32_t year = 0, month = 0, day = 0;  // left out when the text is invalid
  };
  // Format 1 is year, month, day; 2 is day, month, year; 3 and the unknown 99 are month, day,
  // year; 4 has a month name and a two-digit year. '/' and '-' are read besides the '.' of the
  // locale, even mixed, but a space does not separate. Texts short of the full width fail:
  // 2019/12/5 needs its trailing space. 4294969315 is 2^32 + 2019, so an overflowing year must not
  // come out as 2019.
  for (const Case& c : {Case{u"2019/12/25", 1, 2019, 12, 25},
                        {u"25.12.2019", 2, 2019, 12, 25},
                        {u"25/12/2019", 2, 2019, 12, 25},
                        {u"  25-12.2019", 2, 2019, 12, 25},
                        {u"12/25/2019", 3, 2019, 12, 25},
                        {u"12/25/2019", 99, 2019, 12, 25},
                        {u"2019/12/5 ", 1, 2019, 12, 5},
                        {u"2019/12/5", 1},
                        {u"2019/12/251", 1},
                        {u"25 12 2019", 2},
                        {u"25/12/2019", 3},
                        {u"25/12/42949692", 2},
                        {u"25/12/4294969315", 2},
                        {u"", 1},
                        {nullptr, 1},
                        {u"25-DEC-19", 4, 2019, 12, 25},
                        {u"25-dec-79  ", 4, 2079, 12, 25},
                        {u"25/AOU/80", 4, 1980, 8, 25},
                        {u"25-AUG-80", 4},
                        {u"25-000-80", 4},
                        {u"25-DEC-2019", 4},
                        {u"25-DEC-9 ", 4}}) {
    // A string cannot be built from a null pointer, so that case is shown as an empty text.
    std::string shown = testing::PrintToString(c.text ? Text(c.text) : Text());
    uint32_t year = 0, month = 0, day = 0;
    // A year of 0 marks the rows that must fail; their three numbers have to be 0 after the call
    // as well.
    EXPECT_EQ(DatValidAndCnvDateStrToIntF(c.text, c.format, &year, &month, &day), c.year ? 0u : 35u) << shown;
    EXPECT_THAT((std::array{year, month, day}), testing::ElementsAre(c.year, c.month, c.day)) << shown;
    EXPECT_EQ(DatValidDateStrF(c.text, c.format), c.year ? 0u : 35u) << shown;
  }
}

TEST_F(Dates, AreWrittenWithZerosAndTheGivenSeparator) {
  EXPECT_EQ(DateText(2019, 1, 5, kYearMonthDay), u"2019/01/05");
  EXPECT_EQ(DateText(2019, 1, 5, kDayMonthYear, u"-"), u"05-01-2019");
  EXPECT_EQ(DateText(2019, 1, 5, kMonthDayYear, u" "), u"01 05 2019");
  EXPECT_EQ(DateText(2019, 1, 5, kDayNameYear, u"-"), u"05-JAN-19");
  // Seven characters and the terminator fill the 8, so the date is cut there rather than dropped.
  EXPECT_EQ(DateText(2019, 1, 5, kYearMonthDay, u"/", 8), u"2019/01");

  UseDateLocale(1, u'.', u':');
  EXPECT_EQ(DateText(2019, 1, 5, kDayMonthYear, nullptr), u"05.01.2019");
  EXPECT_EQ(
      Written([](char16_t* buffer, uint32_t size) { DatCnvDaysToDateStrV(-1, kDayMonthYear, buffer, size); }),
      u"31.12.1979");
}

TEST_F(Dates, NumbersThatAreNoDateAreWrittenInTheSameWidth) {
  // A month without a name is written as 000, which keeps the three characters of a month name.
  for (uint32_t month : {0u, 13u, uint32_t{kBlankNumber}, 0xFFFFFFFFu})
    EXPECT_EQ(DateText(2019, month, 5, kDayNameYear), u"05/000/19") << month;
  // Month and day show their last two digits, so 8224 becomes 24, while the year has room for all
  // four.
  EXPECT_EQ(DateText(kBlankNumber, kBlankNumber, kBlankNumber, kYearMonthDay), u"8224/24/24");
}

TEST_F(Dates, TimesMayBeShortOrOfHalfADay) {
  struct Case {
    const char16_t* text;
    bool valid;
  };
  // Minutes and seconds may be left out, but the second separator must match the first, so
  // 13:45-59 fails. With AM or PM the hour runs from 01 to 12, which refuses 13 and 00, and a
  // space has to stand before the marker.
  for (const Case& c :
       {Case{u"13:45", true},   {u"13:45:59", true},     {u"13-45-59", true},     {u"13:45-59", false},
        {u"13", true},          {u"13:", true},          {u"23:59:59  ", true},   {u"24:00", false},
        {u"12:60", false},      {u"12:00:60", false},    {u"1:45 PM", false},     {u"01:45:00 PM", true},
        {u"01:45:00 pm", true}, {u"13:45:00 PM", false}, {u"00:45:00 AM", false}, {u"01:45:00 XM", false},
        {u"01:45:00 P", false}, {u"01:45:00PM", false},  {u"1a:45", false},       {u"13h45", false},
        {u"13.45", false}})
    EXPECT_EQ(DatValidTimeStrF(c.text), c.valid ? 0u : 36u) << testing::PrintToString(Text(c.text));

  // The locale's own separator is taken as 'h' or 'H', but still not mixed with ':'.
  UseDateLocale(1, u'/', u'h');
  EXPECT_EQ(DatValidTimeStrF(u"13H45"), kSuccess);
  EXPECT_EQ(DatValidTimeStrF(u"13h45H10"), kSuccess);
  EXPECT_EQ(DatValidTimeStrF(u"13h45:10"), kInvalidFieldTime);
}

TEST_F(Dates, PacketsTakeWhatTheTextGives) {
  struct Case {
    const char16_t* text;
    uint32_t format, found;
    Packet packet;
  };
  const Packet blank = Numbers(kBlankDatePacket);
  // `found` adds 1 for a date and 2 for a time; 256 is a text that is neither, 0 a blank or null
  // one. A missing date becomes 1980-01-01 and a missing time midnight. The invalid 25:00 is
  // dropped without losing its date. 12:30 AM is 00:30 and 12:30 PM stays 12:30, because 12 is the
  // first hour of each half day.
  for (const Case& c : {Case{u"2019/12/25 08:30", 1, 3, {2019, 12, 25, 8, 30, 0}},
                        {u" 2019/12/25   ", 1, 1, {2019, 12, 25, 0, 0, 0}},
                        {u"2019/12/25 25:00", 1, 1, {2019, 12, 25, 0, 0, 0}},
                        {u"08:30", 1, 2, {1980, 1, 1, 8, 30, 0}},
                        {u"01:45:00 PM", 1, 2, {1980, 1, 1, 13, 45, 0}},
                        {u"12:30:00 AM", 1, 2, {1980, 1, 1, 0, 30, 0}},
                        {u"12:30:00 PM", 1, 2, {1980, 1, 1, 12, 30, 0}},
                        {u"25-DEC-19 08:30:15", 4, 3, {2019, 12, 25, 8, 30, 15}},
                        {u"25-DEC-19   08:30", 4, 3, {2019, 12, 25, 8, 30, 0}},
                        {u"tomorrow", 1, 256, {1980, 1, 1, 0, 0, 0}},
                        {u"   ", 1, 0, blank},
                        {nullptr, 1, 0, blank}}) {
    std::string shown = testing::PrintToString(c.text ? Text(c.text) : Text());
    // Starts without values, so the call has to set all six numbers, for blank and null texts too.
    _DatePacketS packet;
    EXPECT_EQ(DatCnvDateStrToDatePacketU(c.text, c.format, &packet), c.found) << shown;
    EXPECT_EQ(Numbers(packet), c.packet) << shown;
  }
}

TEST_F(Dates, PacketsAreWrittenByFieldType) {
  UseDateLocale(1, u'.', u'h');
  const _DatePacketS packet = {2019, 12, 25, 8, 5, 0};
  EXPECT_EQ(PacketText(packet, 2, kFldDate), u"25.12.2019");
  // The time keeps its ':' although the locale has 'h'; only the date takes its separator from the
  // locale.
  EXPECT_EQ(PacketText(packet, 2, kFldTime), u"08:05:00");
  EXPECT_EQ(PacketText(packet, 2, kFldDateTime), u"25.12.2019 08:05:00");
  EXPECT_EQ(PacketText(packet, 4, kFldDateTime), u"25.DEC.19 08:05:00");
  EXPECT_EQ(PacketText(packet, 2, kFldDateTime, 14), u"25.12.2019 08");
  EXPECT_EQ(PacketText(packet, 2, kFldDateTime, 5), u"25.1");

  // A blank packet becomes spaces in the width of the type: 10 for a date, 8 for a time, 19 for
  // both with the space between. Format 4 gets 10 as well, though its dates have 9 characters.
  EXPECT_EQ(PacketText(kBlankDatePacket, 4, kFldDate), Text(10, u' '));
  EXPECT_EQ(PacketText(kBlankDatePacket, 1, kFldTime), Text(8, u' '));
  EXPECT_EQ(PacketText(kBlankDatePacket, 1, kFldDateTime), Text(19, u' '));

  char16_t untouched[] = u"as it was";
  // Type 5 writes nothing, not even a terminator, so the caller keeps the old text.
  DatCnvDatePacketToDateStrV(&packet, 1, 5, untouched, 10);
  EXPECT_EQ(Text(untouched), u"as it was");
}

TEST_F(Dates, PacketsSortByTimeAndBlankOnesLast) {
  const _DatePacketS sorted[] = {{1999, 12, 31, 23, 59, 59}, {2000, 1, 1, 0, 0, 0},
                                 {2000, 1, 1, 0, 0, 1},      {2000, 2, 1, 0, 0, 0},
                                 {2499, 12, 31, 23, 59, 59}, kBlankDatePacket};
  // Compares each pair in both directions and each packet with itself, expecting -1, 0 or 1, as a
  // sort needs an order without contradictions.
  for (size_t i = 0; i < std::size(sorted); ++i)
    for (size_t k = 0; k < std::size(sorted); ++k)
      EXPECT_EQ(DatCmpDatePacketF(&sorted[i], &sorted[k]), i < k ? -1 : i > k) << i << " and " << k;
}

TEST_F(Dates, ValuesBeforeDayZeroKeepTheirTime) {
  // The day is the value rounded down, not towards zero: -0.25 is day -1 plus 0.75, and 0.75 of a
  // day is 18:00.
  EXPECT_EQ(NumberText(-0.25), u"1979/12/31 18:00:00");
  EXPECT_EQ(NumberText(0.5), u"1980/01/01 12:00:00");
  // Just below 1 the time rounds to 24:00:00, which has to carry into the next day. -1e-12 carries
  // in the same way from day -1 to day 0.
  EXPECT_EQ(NumberText(std::nextafter(1.0, 0.0)), u"1980/01/02 00:00:00");
  EXPECT_EQ(NumberText(-1e-12), u"1980/01/01 00:00:00");

  double value = 7;
  EXPECT_EQ(DatCnvStrToDoubleF(u"1979/12/31 18:00:00", &value), kSuccess);
  EXPECT_EQ(value, -0.25);
  // A time alone counts from day 0, so 06:00 is 6 / 24 = 0.25.
  EXPECT_EQ(DatCnvStrToDoubleF(u"06:00", &value), kSuccess);
  EXPECT_EQ(value, 0.25);
  for (const char16_t* text : {u"", u"  ", u"tomorrow"}) EXPECT_EQ(DatCnvStrToDoubleF(text, &value), 12u);
}

TEST_F(Dates, ValuesThatAreNoDayGiveAnEmptyText) {
  // Infinity and NaN have no day, and 2147483648 and -2147483649 lie one past either end of
  // int32_t. Casting such a value to int32_t is undefined, so the range has to be checked first.
  for (double value : {std::numeric_limits<double>::infinity(), -std::numeric_limits<double>::infinity(),
                       std::nan(""), 2147483648.0, 2147483647.9999999, -2147483649.0}) {
    // Starts with a text, to show that a failure empties the buffer instead of leaving old
    // content.
    char16_t text[20] = u"old";
    EXPECT_EQ(DatCnvDoubleToStrF(value, text, 20), kBadParameter) << value;
    EXPECT_EQ(Text(text), u"") << value;
  }
}

TEST_F(Dates, TimesCountInSeconds) {
  struct Case {
    const char16_t* text;
    int32_t seconds;
  };
  // 13:45:10 is 13 * 3600 + 45 * 60 + 10 = 49510. Separators are not checked here, as 13h45.10
  // shows, and a blank text counts as 0.
  for (const Case& c : {Case{u"13", 46800},
                        {u"13:45", 49500},
                        {u"13:45:10", 49510},
                        {u"13h45.10  ", 49510},
                        {u"   ", 0},
                        {u"", 0},
                        {u"23:59:59", 86399}})
    EXPECT_EQ(DatCnvTimeStrToSecL(c.text), c.seconds) << testing::PrintToString(Text(c.text));

  UseDateLocale(1, u'/', u'.');
  // The index is the length passed in. The text gains a whole part at lengths 2, 4 and 7 and is
  // not cut inside one. The buffer keeps its 40 characters whatever the length.
  const char16_t* forms[] = {u"", u"", u"13", u"13", u"13.45", u"13.45", u"13.45", u"13.45.10", u"13.45.10"};
  for (uint32_t length = 0; length < std::size(forms); ++length)
    EXPECT_EQ(Written([&](char16_t* buffer, uint32_t) { DatCnvSecToTimeStrV(49510, buffer, length); }),
              forms[length])
        << length;
}

TEST_F(Dates, ScriptsGetSlashesAndColons) {
  // Each pair is copied because the function rewrites the text in place. Only the separators
  // between numbers change, so the points in a.m. stay.
  for (auto [text, rewritten] : {std::pair<Text, Text>{u"2019-12.25 08h30.15", u"2019/12/25 08:30:15"},
                                 {u"2019-12-25", u"2019/12/25"},
                                 {u"2019-12-25 08-30 a.m.", u"2019/12/25 08:30 a.m."},
                                 {u"", u""}}) {
    DatCnvIntlDateToSptDateV(text.data());
    EXPECT_EQ(text, rewritten);
  }
}

TEST_F(Dates, XmlFormsFollowTheFieldType) {
  const _DatePacketS packet = {2019, 12, 25, 10, 5, 0};
  EXPECT_EQ(XmlText(packet, kFldDateTime), u"2019-12-25T10:05:00");
  EXPECT_EQ(XmlText(packet, kFldDate), u"2019-12-25");
  EXPECT_EQ(XmlText(packet, kFldTime), u"10:05:00");
  EXPECT_EQ(XmlText(packet, kFldDate, 5), u"2019");
  // In XML a blank packet is an empty text, not spaces as in the display forms.
  EXPECT_EQ(XmlText(kBlankDatePacket, kFldDateTime), u"");

  struct Case {
    const char16_t* text;
    uint32_t type;
    ResultCode result;
    Packet packet;
  };
  const Packet before = {1, 2, 3, 4, 5, 6};
  // Zone and fraction must be well formed but change nothing: +02:00 leaves 10:05 as it is. Month
  // 13 passes, since the shape is checked here and not the calendar. A fraction needs a digit
  // after its point, and a zone needs its minutes and no space before it. The text must have just
  // the parts its type asks for. A leading minus gives 67 for a date but 12 for a time.
  for (const Case& c : {Case{u" 2019-12-25T10:05:00+02:00 ", kFldDateTime, 0, {2019, 12, 25, 10, 5, 0}},
                        {u"2019-12-25T10:05:07.123Z", kFldDateTime, 0, {2019, 12, 25, 10, 5, 7}},
                        {u"2019-12-25Z", kFldDate, 0, {2019, 12, 25, 0, 0, 0}},
                        {u"10:05:07-01:00", kFldTime, 0, {1980, 1, 1, 10, 5, 7}},
                        {u"2019-13-25", kFldDate, 0, {2019, 13, 25, 0, 0, 0}},
                        {u"-2019-12-25", kFldDate, 67, before},
                        {u"-10:05:07", kFldTime, 12, before},
                        {u"2019-12-25", kFldDateTime, 12, before},
                        {u"2019-12-25T10:05:00", kFldDate, 12, before},
                        {u"2019-12-25 10:05:00", kFldDateTime, 12, before},
                        {u"12019-12-25", kFldDate, 12, before},
                        {u"2019-1a-25", kFldDate, 12, before},
                        {u"10:05:07.", kFldTime, 12, before},
                        {u"10:05:07+02", kFldTime, 12, before},
                        {u"10:05:07 Z", kFldTime, 12, before},
                        {u"", kFldDate, 12, before},
                        {nullptr, kFldDate, 12, before}}) {
    std::string shown = testing::PrintToString(c.text ? Text(c.text) : Text());
    // Holds the same numbers as `before`, so the failing rows show that a refused text leaves the
    // packet untouched.
    _DatePacketS read = {1, 2, 3, 4, 5, 6};
    EXPECT_EQ(DatCnvXmlDateToDatePacketF(c.text, c.type, &read), c.result) << shown;
    EXPECT_EQ(Numbers(read), c.packet) << shown;
  }
}

TEST_F(Dates, NamesFollowTheLanguage) {
  EXPECT_EQ(Text(DatGetWeekdayNamePsz(0)), u"Sunday");
  // Weekdays wrap, 13 % 7 being 6 for Saturday, while months do not: 0 and 13 give null.
  EXPECT_EQ(Text(DatGetWeekdayNamePsz(13)), u"Saturday");
  EXPECT_EQ(Text(DatGetMonthNamePsz(12)), u"December");
  UseLanguage(1);
  EXPECT_EQ(Text(DatGetWeekdayNamePsz(3)), u"Mercredi");
  EXPECT_EQ(Text(DatGetMonthNamePsz(8)), u"Août");
  EXPECT_EQ(DatGetMonthNamePsz(0), nullptr);
  EXPECT_EQ(DatGetMonthNamePsz(13), nullptr);
}

TEST_F(Dates, TicksCountFromYearOne) {
  platform::SetClock(platform::FileTime::From(10000000), 0);  // 1601-01-01 00:00:01
  // A tick is 100 ns, so the clock's 10000000 is one second. The other 504911232000000000 are the
  // 584388 days from year 1 to 1601.
  EXPECT_EQ(DatGetTickCountU64(), 504911232010000000u);
  platform::RunClock();
}

TEST_F(Dates, AnyTextAndAnyPacketGetAnAnswer) {
  // With a fixed seed this generator gives the same numbers on every platform, so a failure can be
  // repeated.
  std::mt19937 random(1);
  // Separators and spaces stand here twice and so come up more often, which makes more of the
  // texts resemble dates and times.
  constexpr std::u16string_view kCharacters = u"0123456789//--::  TZ+.APMDEC\xFFFF";
  for (int i = 0; i < 100000; ++i) {
    Text text(random() % 24, u' ');
    for (char16_t& c : text) c = kCharacters[random() % kCharacters.size()];
    uint32_t format = random() % 5;
    _DatePacketS packet;
    uint32_t found = DatCnvDateStrToDatePacketU(text.c_str(), format, &packet);
    // This includes 256, where the packet is day 0 at midnight. Only 0 leaves a blank packet,
    // which is no valid date.
    if (found != 0) {
      ASSERT_EQ(DatValidDateF(packet.year, packet.month, packet.day), kSuccess);
      ASSERT_TRUE(packet.hour < 24 && packet.minute < 60 && packet.second < 60)
          << testing::PrintToString(text);
    }
    // The results of these two calls are not compared; they only have to return.
    DatCnvXmlDateToDatePacketF(text.c_str(), random() % 2 ? kFldDateTime : kFldTime, &packet);
    DatCnvTimeStrToSecL(text.c_str());

    // These numbers seldom form a date, yet the writers must stay inside the buffer. Sizes run
    // from 0 to 24, so the 19 characters of date and time sometimes fit and sometimes do not.
    for (uint16_t* number : {&packet.year, &packet.month, &packet.day, &packet.hour, &packet.minute})
      *number = static_cast<uint16_t>(random());
    uint32_t size = random() % 25;
    ASSERT_NE(PacketText(packet, format, kFldDateTime, size), u"overrun");
    ASSERT_NE(XmlText(packet, kFldDateTime, size), u"overrun");
    DatCnvYMDToDaysL(packet.year, packet.month, packet.day);
  }
}

}  // namespace
