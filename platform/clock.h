// One clock with two readings, the time (UTC) and the tick count: the host's, unless a test has stopped it.
#pragma once

#include "platform/base.h"

namespace platform {

struct SystemTime {
  uint16_t year, month, weekday, day, hour, minute, second, millisecond;  // weekday: 0 is Sunday
};
struct FileTime {  // 100-nanosecond steps since 1601-01-01 UTC
  uint32_t low = 0, high = 0;
  uint64_t value() const { return uint64_t{high} << 32 | low; }
  static FileTime From(uint64_t value) {
    return {static_cast<uint32_t>(value), static_cast<uint32_t>(value >> 32)};
  }
  bool operator==(const FileTime&) const = default;
};

struct Moment {         // a moment as hosts and run-time libraries count it
  int64_t seconds = 0;  // since 1970-01-01 UTC
  uint32_t nanoseconds = 0;
  bool operator==(const Moment&) const = default;
};
Moment ToMoment(const FileTime& time);
FileTime ToFileTime(const Moment& moment);  // 0 for a moment before 1601

uint32_t GetTickCount();  // milliseconds, wraps at 2^32
FileTime GetSystemTimeAsFileTime();
SystemTime GetLocalTime();
int64_t _time64();  // seconds since 1970-01-01 UTC
void Sleep(uint32_t milliseconds);

// Conversions use the rules that the zone has on the converted date; a time that occurs twice is the first
// one. They return false for a value outside its range: a SystemTime of blanks, a year before 1601, a DOS
// year outside 1980 to 2107.
bool FileTimeToLocalFileTime(const FileTime& utc, FileTime& local);
bool LocalFileTimeToFileTime(const FileTime& local, FileTime& utc);
bool SystemTimeToFileTime(const SystemTime& time, FileTime& result);
bool FileTimeToSystemTime(const FileTime& time, SystemTime& result);
bool FileTimeToDosDateTime(const FileTime& time, uint16_t& dos_date, uint16_t& dos_time);

// A span of time that is cheap to ask about: most calls of IsOver read only the clock's seconds.
class Countdown {
 public:
  void Start(uint32_t milliseconds);
  bool IsOver();  // whether more time than that has passed

 private:
  uint32_t start_ = 0, length_ = 0;  // ticks
  int64_t quiet_second_ = 0;         // the span can't end within this one
};

}  // namespace platform
