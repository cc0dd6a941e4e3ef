// Day numbers to dates and back, and texts to packets, beside std::chrono.
#include "zqkrnl/dat.h"

#include <benchmark/benchmark.h>

#include <chrono>
#include <cstdio>
#include <random>
#include <string>
#include <vector>

namespace {

using std::chrono::days, std::chrono::sys_days, std::chrono::year_month_day;

// Day number 0. Adding days(number) to it gives the calendar date, and subtracting it gives the
// number back.
constexpr sys_days kDayZero = std::chrono::year(1980) / 1 / 1;

// Every valid day is as likely as any other.
std::vector<int32_t> DayNumbers() {
  // The fixed seed gives each benchmark the same 1000 numbers, so their times can be compared.
  std::mt19937 random(1);
  // Both ends are included: -101902 is 1 January 1701 and 189926 is 31 December 2499, counted from
  // 1 January 1980.
  std::uniform_int_distribution<int32_t> range(-101902, 189926);
  std::vector<int32_t> numbers(1000);
  for (int32_t& number : numbers) number = range(random);
  return numbers;
}

// One iteration works through the whole list, so the reported rate is per item, not per pass. A
// list built in the call itself, such as DayNumbers(), lives until ForEach returns and is not part
// of the measured time.
template <class Items, class Work>
void ForEach(benchmark::State& state, const Items& items, Work work) {
  for (auto _ : state)
    for (const auto& item : items) work(item);
  state.SetItemsProcessed(state.iterations() * static_cast<int64_t>(items.size()));
}

void DaysThereAndBackByChrono(benchmark::State& state) {
  ForEach(state, DayNumbers(), [](int32_t number) {
    year_month_day date(kDayZero + days(number));
    auto year = static_cast<int>(date.year());
    auto month = static_cast<unsigned>(date.month()), day = static_cast<unsigned>(date.day());
    // Pinning the three parts makes the compiler really produce them, and keeps it from cancelling
    // the way there against the way back.
    benchmark::DoNotOptimize(year);
    benchmark::DoNotOptimize(month);
    benchmark::DoNotOptimize(day);
    sys_days back = std::chrono::year(year) / std::chrono::month(month) / std::chrono::day(day);
    benchmark::DoNotOptimize((back - kDayZero).count());
  });
}
BENCHMARK(DaysThereAndBackByChrono);

void DaysThereAndBack(benchmark::State& state) {
  ForEach(state, DayNumbers(), [](int32_t number) {
    uint32_t year, month, day;
    // The three parts come back through pointers and go straight into the reverse conversion,
    // whose result is kept so that the work can't be dropped.
    DatCnvDaysToYMDV(number, &year, &month, &day);
    benchmark::DoNotOptimize(DatCnvYMDToDaysL(year, month, day));
  });
}
BENCHMARK(DaysThereAndBack);

// This standard library reads no dates from texts yet: sscanf takes the numbers, std::chrono checks them.
void TextsByScanfAndChrono(benchmark::State& state) {
  std::vector<std::string> texts;
  for (int32_t number : DayNumbers()) {
    year_month_day date(kDayZero + days(number));
    char text[64];
    // Fixed widths with leading zeros give 19 characters for each date, for example "1980/01/01
    // 08:30:15".
    std::snprintf(text, sizeof text, "%04d/%02u/%02u 08:30:15", static_cast<int>(date.year()),
                  static_cast<unsigned>(date.month()), static_cast<unsigned>(date.day()));
    texts.push_back(text);
  }
  ForEach(state, texts, [](const std::string& text) {
    int year;
    unsigned month, day, hour, minute, second;
    // The widths match the layout written above. %u reads decimal, so "08" is 8 and not a faulty
    // octal number.
    std::sscanf(text.c_str(), "%4d/%2u/%2u %2u:%2u:%2u", &year, &month, &day, &hour, &minute, &second);
    // Building the date checks nothing. A 30 February would be stored as it is, and only ok()
    // below would refuse it.
    year_month_day date{std::chrono::year(year), std::chrono::month(month), std::chrono::day(day)};
    benchmark::DoNotOptimize(date.ok() && hour < 24 && minute < 60 && second < 60);
  });
}
BENCHMARK(TextsByScanfAndChrono);

void TextsToPackets(benchmark::State& state) {
  std::vector<std::u16string> texts;
  for (int32_t number : DayNumbers()) {
    // Ten characters for year, month and day with their separators, and one for the terminator.
    char16_t text[11];
    DatCnvDaysToDateStrV(number, kYearMonthDay, text, 11);
    texts.push_back(std::u16string(text) + u" 08:30:15");
  }
  // The texts are complete before the timing starts, so only the reading into a packet is
  // measured.
  ForEach(state, texts, [](const std::u16string& text) {
    _DatePacketS packet;
    benchmark::DoNotOptimize(DatCnvDateStrToDatePacketU(text.c_str(), kYearMonthDay, &packet));
  });
}
BENCHMARK(TextsToPackets);

}  // namespace
