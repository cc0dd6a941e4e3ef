// Moments are counted in 100-nanosecond steps since 1601-01-01, as in a FileTime.
#include "platform/clock.h"
#include "platform/test_hooks.h"

#include <atomic>
#include <chrono>
#include <cstdlib>
#include <ctime>
#include <optional>
#include <thread>

namespace platform {
namespace {

using std::chrono::days;
using Steps = std::chrono::duration<int64_t, std::ratio<1, 10'000'000>>;

constexpr int kFirstYear = 1601, kLastYear = 30827;  // the last one that 63 bits hold whole
constexpr std::chrono::sys_days kFirstDay{std::chrono::year{kFirstYear} / 1 / 1};
constexpr std::chrono::sys_days kDayAfterLast{std::chrono::year{kLastYear + 1} / 1 / 1};

constexpr int64_t kStepsPerMillisecond = Steps(std::chrono::milliseconds(1)).count();
constexpr int64_t kStepsPerSecond = Steps(std::chrono::seconds(1)).count();
constexpr int64_t kStepsPerDay = Steps(days(1)).count();
constexpr int64_t kStepsTo1970 = -Steps(kFirstDay.time_since_epoch()).count();
constexpr int64_t kEnd = Steps(kDayAfterLast - kFirstDay).count();

// ---- The clock that a test has stopped

std::atomic<bool> is_stopped{false};
std::atomic<uint64_t> stopped_time{0};
std::atomic<uint32_t> stopped_tick{0};
std::atomic<uint64_t> slept_milliseconds{0};

// ---- The local zone

int64_t UnixSeconds(int64_t utc) { return utc / kStepsPerSecond - kStepsTo1970 / kStepsPerSecond; }

// Returns what the local zone adds to UTC at a moment.
int64_t ZoneOffset(int64_t utc) {
  time_t seconds = UnixSeconds(utc);
  tm local;
  return localtime_r(&seconds, &local) ? local.tm_gmtoff * kStepsPerSecond : 0;
}

// Converts a local time, which a change of the clocks may repeat or skip. The rules of the day before and the
// day after are those on both sides of a change near it. When both fit, the time occurs twice, and the
// earlier rule gives the first moment; when neither fits, the clocks skipped the time, and the earlier rule
// gives the moment as far after the change.
int64_t UtcFromLocal(int64_t local) {
  int64_t before = ZoneOffset(local - kStepsPerDay), after = ZoneOffset(local + kStepsPerDay);
  bool only_later_rule_fits = ZoneOffset(local - before) != before && ZoneOffset(local - after) == after;
  return local - (only_later_rule_fits ? after : before);
}

// Writes a zone like "+02:00" as the host's time functions read it: with the opposite sign. A name stays as
// it is.
std::string HostZoneName(std::string_view name) {
  if (name[0] != '+' && name[0] != '-') return std::string(name);
  std::string zone = "<>";
  zone.insert(1, name.substr(0, 3));
  zone += name[0] == '+' ? '-' : '+';
  return zone.append(name.substr(1));
}

bool IsMoment(FileTime time) { return time.value() < uint64_t{kEnd} || Fail(kErrorInvalidParameter); }

bool StoreMoment(int64_t moment, FileTime& result) {
  if (moment < 0 || moment >= kEnd) return Fail(kErrorInvalidParameter);
  result = FileTime::From(static_cast<uint64_t>(moment));
  return true;
}

}  // namespace

// ---- Readings

uint32_t GetTickCount() {
  if (is_stopped) return stopped_tick;
  auto now = std::chrono::steady_clock::now().time_since_epoch();
  return static_cast<uint32_t>(std::chrono::duration_cast<std::chrono::milliseconds>(now).count());
}

void Countdown::Start(uint32_t milliseconds) {
  start_ = GetTickCount();
  length_ = milliseconds;
  quiet_second_ = 0;
}

bool Countdown::IsOver() {
  int64_t second = is_stopped ? 0 : time(nullptr);
  if (second != 0 && second == quiet_second_) return false;
  uint32_t passed = GetTickCount() - start_;
  bool is_over = passed > length_;
  quiet_second_ = !is_over && length_ - passed >= 1000 ? second : 0;
  return is_over;
}

FileTime GetSystemTimeAsFileTime() {
  if (is_stopped) return FileTime::From(stopped_time);
  auto since_1970 = std::chrono::duration_cast<Steps>(std::chrono::system_clock::now().time_since_epoch());
  return FileTime::From(since_1970.count() + kStepsTo1970);
}

SystemTime GetLocalTime() {
  FileTime local;
  SystemTime time{};
  if (FileTimeToLocalFileTime(GetSystemTimeAsFileTime(), local)) FileTimeToSystemTime(local, time);
  return time;
}

int64_t _time64() { return UnixSeconds(static_cast<int64_t>(GetSystemTimeAsFileTime().value())); }

void Sleep(uint32_t milliseconds) {
  slept_milliseconds += milliseconds;
  if (is_stopped) {
    MoveClock(milliseconds);
  } else {
    std::this_thread::sleep_for(std::chrono::milliseconds(milliseconds));
  }
}

// ---- Conversions

bool FileTimeToLocalFileTime(const FileTime& utc, FileTime& local) {
  if (!IsMoment(utc)) return false;
  auto moment = static_cast<int64_t>(utc.value());
  return StoreMoment(moment + ZoneOffset(moment), local);
}

bool LocalFileTimeToFileTime(const FileTime& local, FileTime& utc) {
  return IsMoment(local) && StoreMoment(UtcFromLocal(static_cast<int64_t>(local.value())), utc);
}

bool SystemTimeToFileTime(const SystemTime& time, FileTime& result) {
  using namespace std::chrono;
  auto date = year(time.year) / month(time.month) / day(time.day);
  bool is_date = time.month <= 12 && time.day <= 31 && date.ok();  // `date` keeps only 8 bits of each
  if (time.year < kFirstYear || time.year > kLastYear || !is_date || time.hour > 23 || time.minute > 59 ||
      time.second > 59 || time.millisecond > 999) {
    return Fail(kErrorInvalidParameter);
  }
  auto since_first_day = (sys_days(date) - kFirstDay) + hours(time.hour) + minutes(time.minute) +
                         seconds(time.second) + milliseconds(time.millisecond);
  return StoreMoment(Steps(since_first_day).count(), result);
}

bool FileTimeToSystemTime(const FileTime& time, SystemTime& result) {
  using namespace std::chrono;
  if (!IsMoment(time)) return false;
  auto moment = static_cast<int64_t>(time.value());
  sys_days day = kFirstDay + days(moment / kStepsPerDay);
  year_month_day date = day;
  hh_mm_ss clock(floor<milliseconds>(Steps(moment % kStepsPerDay)));
  auto number = [](auto value) { return static_cast<uint16_t>(value); };
  result = {number(int{date.year()}),          number(unsigned{date.month()}),
            number(weekday(day).c_encoding()), number(unsigned{date.day()}),
            number(clock.hours().count()),     number(clock.minutes().count()),
            number(clock.seconds().count()),   number(clock.subseconds().count())};
  return true;
}

bool FileTimeToDosDateTime(const FileTime& time, uint16_t& dos_date, uint16_t& dos_time) {
  SystemTime parts;
  if (!FileTimeToSystemTime(time, parts)) return false;
  if (parts.year < 1980 || parts.year > 2107) return Fail(kErrorInvalidParameter);
  dos_date = static_cast<uint16_t>((parts.year - 1980) << 9 | parts.month << 5 | parts.day);
  dos_time = static_cast<uint16_t>(parts.hour << 11 | parts.minute << 5 | parts.second / 2);
  return true;
}

Moment ToMoment(const FileTime& time) {
  return {static_cast<int64_t>(time.value() / kStepsPerSecond) - kStepsTo1970 / kStepsPerSecond,
          static_cast<uint32_t>(time.value() % kStepsPerSecond * 100)};
}

FileTime ToFileTime(const Moment& moment) {
  const int64_t seconds = moment.seconds + kStepsTo1970 / kStepsPerSecond;
  if (seconds < 0) return {};
  return FileTime::From(static_cast<uint64_t>(seconds) * kStepsPerSecond + moment.nanoseconds / 100);
}

// ---- For tests

void SetClock(FileTime utc, uint32_t tick) {
  stopped_time = utc.value();
  stopped_tick = tick;
  is_stopped = true;
}

void MoveClock(uint32_t milliseconds) {
  stopped_time += milliseconds * kStepsPerMillisecond;
  stopped_tick += milliseconds;
}

void RunClock() { is_stopped = false; }
bool IsClockStopped() { return is_stopped; }

void SetTimeZone(std::string_view zone) {
  static const auto host_zone = [] {
    const char* found = getenv("TZ");
    return found ? std::optional<std::string>(found) : std::nullopt;
  }();
  auto name = zone.empty() ? host_zone : HostZoneName(zone);
  if (name) {
    setenv("TZ", name->c_str(), 1);
  } else {
    unsetenv("TZ");
  }
  tzset();
}

uint64_t SleptMilliseconds() { return slept_milliseconds; }

}  // namespace platform
