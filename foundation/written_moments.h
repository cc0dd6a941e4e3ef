// Dates and times as people write them: 5/12/24, 2024-12-05, 051224, 9:30, 9.30, 0930. The readers of dat.h
// want every digit in its place.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>

enum MomentPart { kYearPart, kMonthPart, kDayPart, kHourPart, kMinutePart, kSecondPart, kMomentParts };

// The digits of each part: four for the year, and two for any other. Parts that the text does not tell are
// empty.
using WrittenMoment = std::array<std::u16string, kMomentParts>;

// Reads a date or time as people write it, and returns nothing for any other text. `order` is one of dat.h,
// for a date that does not begin with the four digits of its year. Whether the calendar has such a day, and
// the day such a time, is left to the caller.
std::optional<WrittenMoment> ReadWrittenMoment(std::u16string_view text, uint32_t order, bool has_date,
                                               bool has_time);

// These return the separators of the user's locale.
char16_t DateSeparator();
char16_t TimeSeparator();

// Returns the four digits of a year. Two digits stand for 1980 to 2079.
std::u16string WholeYear(std::u16string_view digits);

// Returns a date or time that people have written in the form of dat.h and fields, or an empty text for any
// other text.
std::u16string CompleteMoment(std::u16string_view text, uint32_t order, bool has_date, bool has_time);
