/*
 * Checks the platform's clock, its conversions between file times, calendar parts, local times and
 * DOS times, and Countdown. SetClock replaces the host's running clock with one that stands still
 * until MoveClock or Sleep advances it, which makes exact limits testable. Moment builds the
 * expected values with SystemTimeToFileTime, a function under test itself, so the round trip and
 * the comparison with the host's time back it up. The clock and the time zone are shared by the
 * whole process and are reset after each test.
 */
#include "platform/clock.h"

#include <gtest/gtest.h>

#include <cstring>
#include <ctime>

#include "platform/test_hooks.h"
#include "tests/support/reset_all.h"

namespace platform {

// Must lie in the namespace of SystemTime, where GoogleTest finds it by the argument's type when
// it prints a value.
static void PrintTo(const SystemTime& time, std::ostream* output) {
  *output << time.year << '-' << time.month << '-' << time.day << ' ' << time.hour << ':' << time.minute
          << ':' << time.second << '.' << time.millisecond << " weekday " << time.weekday;
}

namespace {

// The rules of a time zone with summer time, written out so that no test depends on the host's zone files.
constexpr const char* kParis = "CET-1CEST,M3.5.0,M10.5.0/3";

FileTime Moment(uint16_t year, uint16_t month, uint16_t day, uint16_t hour = 0, uint16_t minute = 0,
                uint16_t second = 0, uint16_t millisecond = 0) {
  FileTime time;
  // The weekday is passed as 0 whatever the date, since the conversion does not use it.
  EXPECT_TRUE(SystemTimeToFileTime({year, month, 0, day, hour, minute, second, millisecond}, time));
  return time;
}

class Clock : public testing::Test {
 protected:
  ~Clock() override { ResetAll(); }
};

TEST_F(Clock, AllReadingsOfAStoppedClockMoveTogether) {
  SetTimeZone("+02:00");
  // The tick count starts 256 ms before its 32 bits run over.
  SetClock(Moment(2024, 2, 29, 23, 59, 58, 500), 0xFFFFFF00u);
  EXPECT_EQ(GetTickCount(), 0xFFFFFF00u);
  uint32_t start = GetTickCount();
  MoveClock(1000);
  Sleep(600);
  // The count now stands at 1344, but the unsigned difference is still 1600.
  EXPECT_EQ(GetTickCount() - start, 1600u);  // although the count has wrapped meanwhile
  // Counts only what was asked of Sleep, not the 1000 ms of MoveClock.
  EXPECT_EQ(SleptMilliseconds(), 600u);
  // 58.5 s and 1.6 s make 60.1 s, which passes midnight from the leap day into March.
  EXPECT_EQ(GetSystemTimeAsFileTime(), Moment(2024, 3, 1, 0, 0, 0, 100));
  EXPECT_EQ(_time64(), 1709251200);
  EXPECT_EQ(_time64() % 86400, 0);
  SystemTime local = GetLocalTime();
  EXPECT_EQ(local.hour, 2);
  // Weekdays count from Sunday as 0, so this is a Friday.
  EXPECT_EQ(local.weekday, 5);
  EXPECT_EQ(local.millisecond, 100);
}

TEST_F(Clock, TheHostsClockRunsWithoutATest) {
  constexpr int64_t kSecondsFrom1601To1970 = 11'644'473'600;
  // A file time counts units of 100 ns since 1601, hence the division by ten million.
  int64_t seconds =
      static_cast<int64_t>(GetSystemTimeAsFileTime().value() / 10'000'000) - kSecondsFrom1601To1970;
  EXPECT_NEAR(static_cast<double>(seconds), static_cast<double>(time(nullptr)), 2);
  EXPECT_NEAR(static_cast<double>(_time64()), static_cast<double>(time(nullptr)), 2);
  uint32_t before = GetTickCount();
  Sleep(20);
  // One millisecond less than slept is allowed for rounding.
  EXPECT_GE(GetTickCount() - before, 19u);
}

TEST_F(Clock, ACountdownIsOverWhenMoreThanItsTimeHasPassed) {
  Countdown countdown;
  countdown.Start(20);
  EXPECT_FALSE(countdown.IsOver());
  Sleep(25);
  EXPECT_TRUE(countdown.IsOver());
  EXPECT_TRUE(countdown.IsOver());

  countdown.Start(5000);
  EXPECT_FALSE(countdown.IsOver());
  // Switching the clock makes the running countdown meaningless, so it is started again on the new
  // one.
  SetClock(Moment(2024, 1, 1), 0xFFFFFF00u);
  countdown.Start(5000);
  for (int step = 0; step < 5; ++step) {
    EXPECT_FALSE(countdown.IsOver());
    MoveClock(1000);
  }
  // Exactly 5000 ms have passed, and the count has wrapped on the way. The time is over only with
  // the next millisecond.
  EXPECT_FALSE(countdown.IsOver());
  MoveClock(1);
  EXPECT_TRUE(countdown.IsOver());
}

TEST_F(Clock, LocalTimesFollowTheRulesOfTheirOwnDate) {
  SetTimeZone(kParis);
  // The current offset is that of summer, so the winter rows fail if it is used instead of the
  // offset of the converted date.
  SetClock(Moment(2024, 7, 1), 0);  // it is summer now
  struct {
    FileTime utc, local;
    const char* what;
  } both_ways[] = {
      {Moment(2024, 1, 15, 11), Moment(2024, 1, 15, 12), "winter"},
      {Moment(2024, 7, 15, 10), Moment(2024, 7, 15, 12), "summer"},
      {Moment(2024, 3, 31, 0, 59, 59), Moment(2024, 3, 31, 1, 59, 59), "before the change to summer time"},
      {Moment(2024, 3, 31, 1), Moment(2024, 3, 31, 3), "after it"},
      {Moment(2024, 10, 27, 0, 30), Moment(2024, 10, 27, 2, 30), "first time of two"},
      {Moment(2024, 10, 27, 2), Moment(2024, 10, 27, 3), "after the change to winter time"},
  };
  for (const auto& row : both_ways) {
    FileTime result;
    ASSERT_TRUE(FileTimeToLocalFileTime(row.utc, result));
    EXPECT_EQ(result, row.local) << row.what;
    ASSERT_TRUE(LocalFileTimeToFileTime(row.local, result));
    EXPECT_EQ(result, row.utc) << row.what;
  }
  FileTime result;
  // This moment also reads 2:30, but the way back from 2:30 gives the first one, 0:30 UTC. That is
  // why it cannot be a row of the table.
  ASSERT_TRUE(FileTimeToLocalFileTime(Moment(2024, 10, 27, 1, 30), result));
  EXPECT_EQ(result, Moment(2024, 10, 27, 2, 30)) << "second time of two";
  ASSERT_TRUE(LocalFileTimeToFileTime(Moment(2024, 3, 31, 2, 30), result));
  // 2:30 does not exist on this day. It is taken as winter time, one hour ahead of UTC.
  EXPECT_EQ(result, Moment(2024, 3, 31, 1, 30)) << "a time that the clocks skip";
}

TEST_F(Clock, DatesOutsideTheirRangeAreRefused) {
  FileTime result = Moment(2000, 1, 1);
  // Month and day 257 would pass as 1 if they were cut to eight bits. The years lie just outside
  // the range from 1601 to 30827.
  for (SystemTime bad : {SystemTime{0x2020, 0x2020, 0, 0x2020, 0x2020, 0x2020, 0x2020, 0},
                         {1600, 12, 0, 31, 0, 0, 0, 0},
                         {30828, 1, 0, 1, 0, 0, 0, 0},
                         {2023, 2, 0, 29, 0, 0, 0, 0},
                         {2023, 0, 0, 1, 0, 0, 0, 0},
                         {2023, 13, 0, 1, 0, 0, 0, 0},
                         {2023, 257, 0, 1, 0, 0, 0, 0},
                         {2023, 1, 0, 257, 0, 0, 0, 0},
                         {2023, 1, 0, 0, 0, 0, 0, 0},
                         {2023, 1, 0, 1, 24, 0, 0, 0},
                         {2023, 1, 0, 1, 0, 60, 0, 0},
                         {2023, 1, 0, 1, 0, 0, 60, 0},
                         {2023, 1, 0, 1, 0, 0, 0, 1000}}) {
    EXPECT_FALSE(SystemTimeToFileTime(bad, result)) << testing::PrintToString(bad);
  }
  // A refused conversion leaves the output as it was.
  EXPECT_EQ(result, Moment(2000, 1, 1));

  SetTimeZone("-05:00");
  // Five hours before 4:00 on the first day lies before the start of 1601. The other way the
  // offset is added, which is harmless there but leads beyond 30827 at the far end.
  EXPECT_FALSE(FileTimeToLocalFileTime(Moment(1601, 1, 1, 4), result));
  EXPECT_TRUE(LocalFileTimeToFileTime(Moment(1601, 1, 1), result));
  EXPECT_FALSE(LocalFileTimeToFileTime(Moment(30827, 12, 31, 23), result));
  SystemTime parts;
  EXPECT_FALSE(FileTimeToSystemTime(FileTime::From(~uint64_t{0}), parts));
}

TEST_F(Clock, DatesComeBackFromTheirParts) {
  for (SystemTime time : {SystemTime{1601, 1, 1, 1, 0, 0, 0, 0},
                          {2000, 2, 2, 29, 12, 34, 56, 789},
                          {2026, 12, 4, 31, 23, 59, 59, 999},
                          {30827, 12, 5, 31, 23, 59, 59, 999}}) {
    FileTime moment;
    SystemTime parts;
    // The second conversion reads what the first has filled in, so their order matters.
    ASSERT_TRUE(SystemTimeToFileTime(time, moment) && FileTimeToSystemTime(moment, parts));
    // Compares the weekday too, which the conversion has to work out from the date.
    EXPECT_EQ(memcmp(&parts, &time, sizeof parts), 0) << testing::PrintToString(parts);
  }
}

TEST_F(Clock, DosTimesHaveEvenSecondsAndTheirOwnRange) {
  uint16_t date = 0, time = 0;
  ASSERT_TRUE(FileTimeToDosDateTime(Moment(2024, 2, 29, 13, 45, 59, 999), date, time));
  // The year counts from 1980 in seven bits, so 2024 is 44 and 2107, as 127, is the last one
  // possible.
  EXPECT_EQ(date, 44 << 9 | 2 << 5 | 29);
  // Seconds are stored halved: 59 becomes 29, and the odd second and the milliseconds are dropped.
  EXPECT_EQ(time, 13 << 11 | 45 << 5 | 29);
  EXPECT_TRUE(FileTimeToDosDateTime(Moment(1980, 1, 1), date, time));
  EXPECT_TRUE(FileTimeToDosDateTime(Moment(2107, 12, 31, 23, 59, 59), date, time));
  EXPECT_FALSE(FileTimeToDosDateTime(Moment(1979, 12, 31, 23, 59, 59), date, time));
  EXPECT_FALSE(FileTimeToDosDateTime(Moment(2108, 1, 1), date, time));
}

}  // namespace
}  // namespace platform
