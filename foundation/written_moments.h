// Dates and times as people write them: 5/12/24, 2024-12-05, 051224, 9:30, 9.30, 0930. The readers of dat.h
// want every digit in its place.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>

enum MomentPart { kYearPart, kMonthPart, kDayPart, kHourPart, kMinutePart, kSecondPart, kMomentParts };

// Four digits for the year, two for each other part; empty what the text does not tell.
using WrittenMoment = std::array<std::u16string, kMomentParts>;

// `order` is one of dat.h, for a date that does not begin with its four digits of the year. Nothing for any
// other text. Whether the calendar has such a day, and the day such a time, is left to the caller.
std::optional<WrittenMoment> ReadWrittenMoment(std::u16string_view text, uint32_t order, bool has_date,
                                               bool has_time);

// Two digits of a year stand for 1980 to 2079.
std::u16string WholeYear(std::u16string_view digits);

// The same moment as dat.h and fields write it; or nothing.
std::u16string CompleteMoment(std::u16string_view text, uint32_t order, bool has_date, bool has_time);
