// Values between the buffers of callers and the engine.
//
//   field type            buffer                          in the database
//   text                  UTF-16, blanks after it         text without trailing blanks; all blank is NULL
//   number                decimal text, "." as point      integer or real number
//   date, time, both      packet of six u16               "YYYY-MM-DD", "HH:MM:SS", "YYYY-MM-DD HH:MM:SS"
//   raw data              bytes with a length             the same bytes; none is NULL
//
// The long form of a date has the time 0, that of a time the day 1980-01-01. Every form is read.
#pragma once

#include <string>
#include <string_view>

#include "siblings/database/driver.h"

namespace siblings {

// Reads an input. The length 0 stands for all up to the terminator. `storage` holds the value's text, if it
// has one. Returns kInvalidValue for a packet that is no date or time.
ResultCode ReadInput(uint32_t type, const void* buffer, uint32_t length, std::string& storage, DbValue& value,
                     bool is_long = false);
// In exact copies this stands for the empty text, since length 0 is null.
inline constexpr std::u16string_view kEmptyText{u"\0", 1};
// Returns a text with all its characters, or null for one without any.
DbValue ReadExactText(std::u16string_view text, std::string& storage);

// Fills an output of `width` units (raw data: bytes; dates: always 12 bytes); `length` gets what the value
// takes of it. Returns kSqlFetchError for a number whose integer part doesn't fit; the buffer is blank then.
// In up to three units such a number is cut instead, unless it is to stay whole.
ResultCode WriteOutput(const DbValue& value, uint32_t type, void* buffer, uint32_t width, uint32_t& length,
                       bool stays_whole = false);
// Returns whether raw data is none: no bytes, or the zeros that a field without any holds.
inline bool IsNoData(std::string_view bytes) { return bytes.find_first_not_of('\0') == bytes.npos; }
// Returns whether ReadInput makes the same value again of what WriteOutput has written for a field.
bool ComesBack(const DbValue& value, uint32_t type, const void* buffer, uint32_t width);
// These work on a number that WriteOutput has written. The second rounds half away from zero.
bool HasMoreDecimals(const void* buffer, uint32_t width, uint32_t decimals);
void RoundDecimals(void* buffer, uint32_t width, uint32_t decimals);
// Packs a value into a run of bytes, for callers who keep it.
std::string PackValue(const DbValue& value);
DbValue UnpackValue(std::string_view packed);  // its bytes lie in `packed`
// Writes an output like WriteOutput, but for a copy of the value, which nothing may round or cut unseen. The
// result is kSqlFetchError for any number that doesn't fit, and the length `width` + 1 for such a text or
// data. A real number that 15 digits don't tell from its neighbours gets 17 in a number's output, if that has
// room for them. An empty text becomes kEmptyText. The length is `width` + 1, too, for a text that is no
// UTF-8, for what a date's output cannot hold (no date, parts of a second, a time zone, a date's time, a
// time's day), and for an empty value elsewhere.
ResultCode WriteExactOutput(const DbValue& value, uint32_t type, void* buffer, uint32_t width,
                            uint32_t& length);

// ---- Dates

// Returns the stored form of a date that a text gives in numbers, the year first. A time on 1980-01-01 is one
// without a day: stored searches write it so. The result is empty when the numbers make no date.
std::string StoredDateOfNumbers(std::string_view text, bool has_time, bool is_long);
// Puts up to six numbers of a text into the packet in its order, whatever stands between them. Returns how
// many.
uint32_t ReadDateNumbers(std::string_view text, _DatePacketS& packet);

// ---- Decimal texts

// A text of "-", digits, ".", digits. One side of the point may be empty; zeros at the end of the fraction
// don't count.
struct Decimal {
  bool valid = false, negative = false;  // "-0" is negative, too
  std::string_view whole, fraction;

  explicit Decimal(std::string_view text);
  size_t SignificantDigits() const;  // 0 for the number 0
  std::string Text() const;
};

// Returns the plain decimal text of a stored value; empty when it is no number.
std::string NumberText(const DbValue& value);
// A number with an exponent, as "5.0e-05", written out into `room`; empty when it is none. Needs no memory.
using RealText = char[352];
std::string_view WithoutExponent(std::string_view text, RealText& room);

// ---- Stored texts: UTF-8

inline std::string_view WithoutBlanksBehind(std::string_view text) {
  return text.substr(0, text.find_last_not_of(' ') + 1);
}
size_t Utf16Length(std::string_view utf8);

// ---- Columns

inline constexpr uint32_t kRowIdSize = 18;  // characters of a row identifier

struct ColumnShape {
  uint32_t type, size;
};
// Returns the field type and size of a column, by its declared type (empty when it has none) and the
// expression in the select list.
ColumnShape ShapeOfColumn(std::string_view declared_type, std::u16string_view expression);

}  // namespace siblings
