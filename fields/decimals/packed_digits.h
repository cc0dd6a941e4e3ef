// Packed digits, and the block of a decimal handle that holds them. Both are file formats.
//
//   block:   u16 tag | u16 zero | u32 precision | u32 scale | packed digits | 3 zero bytes
//   digits:  flags, digit 0 | digit 1, digit 2 | ...          (high nibble, low nibble)
//
// Digit 0 is the most significant; the last `scale` digits are the decimals. A nibble that is left over
// stays 0, since blocks are compared as bytes.
#pragma once

#include <algorithm>
#include <cstring>
#include <span>
#include <string_view>

#include "zqkrnl/bcd.h"

// A view of packed digits: the bytes are borrowed. `Byte` is uint8_t or const uint8_t.
template <class Byte>
class PackedView {
 public:
  static constexpr size_t SizeFor(uint32_t precision) { return precision / 2 + 1; }

  PackedView(Byte* bytes, uint32_t precision, uint32_t scale)
      : bytes_(bytes), precision_(precision), scale_(scale) {}
  operator PackedView<const uint8_t>() const { return {bytes_, precision_, scale_}; }

  // All functions below take this for granted.
  bool HasValidShape() const { return bytes_ && precision_ > 0 && scale_ <= precision_; }

  std::span<Byte> bytes() const { return {bytes_, SizeFor(precision_)}; }
  int64_t precision() const { return precision_; }
  int64_t scale() const { return scale_; }
  int64_t integer_digits() const { return precision_ - scale_; }

  uint8_t digit(int64_t i) const { return bytes_[(i + 1) >> 1] >> Shift(i) & 0xF; }
  void SetDigit(int64_t i, uint8_t value) {
    Byte& pair = bytes_[(i + 1) >> 1];
    pair = static_cast<uint8_t>((pair & ~(0xF << Shift(i))) | (value & 0xF) << Shift(i));
  }

  bool is_negative() const { return bytes_[0] & kNegative; }
  bool is_null() const { return bytes_[0] & kNull; }
  bool is_empty() const { return bytes_[0] & kEmpty; }

  void SetNegative(bool negative) {
    bytes_[0] = static_cast<uint8_t>((bytes_[0] & ~kNegative) | (negative ? kNegative : 0));
  }
  void SetZero() { std::memset(bytes_, 0, SizeFor(precision_)); }
  void SetNull() {
    SetZero();
    bytes_[0] = kNull;
  }

 private:
  static constexpr uint8_t kNegative = 0x80, kNull = 0x40, kEmpty = 0x20;

  static int Shift(int64_t i) { return static_cast<int>(i & 1) * 4; }

  Byte* bytes_;
  uint32_t precision_;
  uint32_t scale_;
};
using PackedDigits = PackedView<uint8_t>;
using ConstPackedDigits = PackedView<const uint8_t>;

struct Bcd {
  static constexpr uint16_t kTag = 311;
  static constexpr uint32_t SizeFor(uint32_t precision) { return precision / 2 + 16; }

  PackedDigits digits() { return {reinterpret_cast<uint8_t*>(this + 1), precision, scale}; }
  ConstPackedDigits digits() const { return {reinterpret_cast<const uint8_t*>(this + 1), precision, scale}; }

  uint16_t tag;
  uint16_t zero;
  uint32_t precision;
  uint32_t scale;
};
static_assert(offsetof(Bcd, tag) == 0 && offsetof(Bcd, precision) == 4 && offsetof(Bcd, scale) == 8 &&
              sizeof(Bcd) == 12);

// Returns whether `size` bytes from a file, at any alignment, are the block of a decimal. A kernel block with
// these bytes is then a valid handle.
bool IsWellFormedDecimal(const void* block, size_t size);

// These read and write a decimal as BcdCnvStrToBcdF and BcdCnvBcdToStrF do. `truncated` is set when digits
// are lost, and never reset.
ResultCode ReadDecimal(std::u16string_view text, PackedDigits value, bool& truncated);
ResultCode BcdRawCnvBcdToStrF(ConstPackedDigits value, char16_t* text, uint32_t size);

// Returns -1, 0 or 1 for values of any length, or kBcdUnordered when one is null or empty.
int32_t CompareDigits(ConstPackedDigits a, ConstPackedDigits b);

// ---- For packed digits, and for the working values that have the same members

// Returns the index of the first digit in [from, to) that is not 0, or `to`.
template <class Digits>
int64_t FirstNonZero(const Digits& value, int64_t from, int64_t to) {
  while (from < to && value.digit(from) == 0) ++from;
  return from;
}
template <class Digits>
bool IsZero(const Digits& value) {
  return FirstNonZero(value, 0, value.precision()) == value.precision();
}
// Sets the sign. Zero never gets a negative one.
template <class Digits>
void ApplySign(Digits& value, bool negative) {
  value.SetNegative(negative && !IsZero(value));
}

// Adds a unit of the last digit to the magnitude. Returns kOverflow, with all digits 0, when they were all 9.
template <class Digits>
ResultCode BcdRawIncDigitsF(Digits& value) {
  for (int64_t i = value.precision() - 1; i >= 0; --i) {
    bool carries = value.digit(i) >= 9;
    value.SetDigit(i, carries ? 0 : value.digit(i) + 1);
    if (!carries) return kSuccess;
  }
  return kOverflow;
}

// Copies a value into one of another precision and scale, which must not overlap it. After kOverflow that one
// is 0. `truncated` is set when digits are lost, and never reset.
template <class Source, class Destination>
ResultCode BcdRawCnvBcdToBcdF(const Source& source, Destination&& destination, bool& truncated) {
  if (source.is_empty()) return kBadParameter;
  if (source.is_null()) {
    destination.SetNull();
    return kSuccess;
  }
  destination.SetZero();
  int64_t count = source.precision();
  int64_t shift = destination.integer_digits() - source.integer_digits();
  int64_t first = FirstNonZero(source, 0, count);
  if (first == count) return kSuccess;
  if (first + shift < 0) return kOverflow;

  int64_t dropped = std::min(destination.precision() - shift, count);
  for (int64_t i = first; i < dropped; ++i) destination.SetDigit(i + shift, source.digit(i));
  if (FirstNonZero(source, dropped, count) < count) {
    truncated = true;
    if (source.digit(dropped) >= 5 && BcdRawIncDigitsF(destination) != kSuccess) return kOverflow;
  }
  ApplySign(destination, source.is_negative());
  return kSuccess;
}
