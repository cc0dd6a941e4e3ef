// Dates and times: as texts, as packets (`_DatePacketS`) and as day numbers (1980-01-01 is 0).
//
// Valid are the days from 1701-01-01 to 2499-12-31. When a date is read, "/", "-" and the separator of the
// user's locale are accepted. A written text is cut at its buffer's size. A missing text to read counts as
// empty; any other missing argument is reported as an internal error.
#pragma once

#include "zqkrnl/fldtypes.h"

// Order of a date text. Any other number means the same as kMonthDayYear.
enum : uint32_t {
  kYearMonthDay = 1,  // 2019/12/25
  kDayMonthYear = 2,  // 25/12/2019
  kMonthDayYear = 3,  // 12/25/2019
  kDayNameYear = 4,   // 25-DEC-19, from 1980 to 2079; the names are French in every language
};

// ---- Validation: 0, or kInvalidFieldDate for an invalid date and kInvalidFieldTime for an invalid time

ZQ_API ResultCode DatValidDateF(uint32_t year, uint32_t month, uint32_t day);
ZQ_API ResultCode DatValidDateStrF(const char16_t* text, uint32_t format);
// Checks a date text as DatValidDateStrF does, and gives the parts of a valid one.
ZQ_API ResultCode DatValidAndCnvDateStrToIntF(const char16_t* text, uint32_t format, uint32_t* year,
                                              uint32_t* month, uint32_t* day);
// Takes "08:30:15", a beginning of it, or "08:30:15 PM".
ZQ_API ResultCode DatValidTimeStrF(const char16_t* text);

// ---- Day numbers

ZQ_API int32_t DatCnvYMDToDaysL(uint32_t year, uint32_t month, uint32_t day);
ZQ_API void DatCnvDaysToYMDV(int32_t days, uint32_t* year, uint32_t* month, uint32_t* day);
ZQ_API uint32_t DatCnvDaysToDayOfWeekU(int32_t days);                        // 0 Sunday to 6 Saturday
ZQ_API int32_t DatCnvDateStrToDaysL(const char16_t* text, uint32_t format);  // 0 for an invalid date, too
ZQ_API void DatCnvDaysToDateStrV(int32_t days, uint32_t format, char16_t* buffer, uint32_t size);

// These convert day numbers with the time of day as a fraction to and from "2019/12/25 08:30:00". Returns
// kBadParameter for a text that holds neither date nor time, and for a value that is no day number; the text
// is then empty.
ZQ_API ResultCode DatCnvStrToDoubleF(const char16_t* text, double* value);
ZQ_API ResultCode DatCnvDoubleToStrF(double value, char16_t* buffer, uint32_t size);

// ---- Texts

ZQ_API void DatCnvYMDToDateStrV(uint32_t year, uint32_t month, uint32_t day, uint32_t format,
                                char16_t* buffer, uint32_t size);
// Writes the first character of `separator` between the parts, or the locale's when it is null.
ZQ_API void DatCnvYMDToDateStrExV(uint32_t year, uint32_t month, uint32_t day, uint32_t format,
                                  const char16_t* separator, char16_t* buffer, uint32_t size);

// Returns the seconds since midnight of "HH", "HH:MM" or "HH:MM:SS"; whether the time is valid is not
// checked.
ZQ_API int32_t DatCnvTimeStrToSecL(const char16_t* text);
// Writes the seconds since midnight as a time. The length chooses the form: over 1 "HH", over 3 "HH:MM", over
// 6 "HH:MM:SS". The buffer has room for the whole form and its terminator.
ZQ_API void DatCnvSecToTimeStrV(uint32_t seconds, char16_t* buffer, uint32_t length);

// Rewrites a date, or a date and a time, in place with "/" and ":", as scripts read them.
ZQ_API void DatCnvIntlDateToSptDateV(char16_t* text);

// ---- Packets. The field types that hold one are kFldDate, kFldTime and kFldDateTime.

// What a text gave to a packet.
enum : uint32_t {
  kDateFound = 1,
  kTimeFound = 2,  // with a date: 3
  kNoDateFound = 256,
};
// Reads a date, a time or both; what the text does not give is that of 1980-01-01 00:00:00. A blank text
// gives the blank packet and 0.
ZQ_API uint32_t DatCnvDateStrToDatePacketU(const char16_t* text, uint32_t format, _DatePacketS* packet);
// Writes the part of a packet that a field of that type shows. A blank packet becomes a text of blanks.
// Nothing is written for a field type that holds no date.
ZQ_API void DatCnvDatePacketToDateStrV(const _DatePacketS* packet, uint32_t format, uint32_t field_type,
                                       char16_t* buffer, uint32_t size);
// Does the same with another date separator; null is the locale's.
ZQ_API void DatCnvDatePacketToDateStrExV(const _DatePacketS* packet, uint32_t format, uint32_t field_type,
                                         const char16_t* separator, char16_t* buffer, uint32_t size);
// Returns 1, -1 or 0. The blank packet sorts after every date.
ZQ_API int32_t DatCmpDatePacketF(const _DatePacketS* a, const _DatePacketS* b);
ZQ_API void DatSetToDayDateV(_DatePacketS* packet);

// Writes "2019-12-25T10:05:00" or the part that the field type holds; an empty text for the blank packet.
ZQ_API void DatCnvDatePacketToXmlDateV(const _DatePacketS* packet, uint32_t field_type, char16_t* buffer,
                                       uint32_t size);
// Reads an XML date, a time or both. Fractions of a second and the time zone are accepted and ignored, and
// only the form is checked: month 13 passes. Returns kBadParameter for another form, kNotSupported for a year
// before our era; the packet then stays as it was.
ZQ_API ResultCode DatCnvXmlDateToDatePacketF(const char16_t* text, uint32_t field_type, _DatePacketS* packet);

// ---- Clock and names

ZQ_API uint64_t DatGetTickCountU64();  // UTC, in steps of 100 nanoseconds since 0001-01-01
// These names are in the current language. Weekdays count from 0 (Sunday) and start again at 7; months from 1
// to 12, null for others.
ZQ_API const char16_t* DatGetWeekdayNamePsz(uint32_t weekday);
ZQ_API const char16_t* DatGetMonthNamePsz(uint32_t month);
