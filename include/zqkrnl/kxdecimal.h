// An exact decimal value of up to 64 integer digits and 64 decimals. It needs no data instance.
//
//   KXDecimal share = KXDecimal(12, 2, 1000) / KXDecimal(1, 0, 7);
//   std::u16string text = share.ToStr();  // "142.86"
//
// Every object has its own precision. A result takes that of the left operand and is rounded to it, half away
// from zero. An operation that throws leaves the object as it was. Any argument may be the object itself.
#pragma once

#include <concepts>
#include <string>

#include "zqkrnl/base.h"

// The error that operations throw, by value.
class ZQ_CLASS KXDecError {
 public:
  explicit KXDecError(int32_t error_code) : code(error_code) {}

  // The code is kBadParameter, kDivisionByZero, or kOverflow for too many integer digits.
  int32_t code;
};

class ZQ_CLASS KXDecimal {
 public:
  // `digits` counts the decimals, too. Throws kBadParameter for no digits at all, more decimals than digits,
  // or more than 64 on either side of the point.
  KXDecimal(uint32_t digits, uint32_t decimals);  // zero
  // Only the next operation sees whether an int fits; the other values are rounded and checked at once.
  KXDecimal(uint32_t digits, uint32_t decimals, int value);
  KXDecimal(uint32_t digits, uint32_t decimals, long value);
  KXDecimal(uint32_t digits, uint32_t decimals, long long value);
  template <std::unsigned_integral Unsigned>
  KXDecimal(uint32_t digits, uint32_t decimals, Unsigned value) : KXDecimal(digits, decimals) {
    SetValv(value, false);
  }
  // The value is taken with 14 decimals. Throws kBadParameter for infinity and not-a-number.
  KXDecimal(uint32_t digits, uint32_t decimals, double value);
  // The text may hold blanks, "-", digits, "." and decimals, in this order; all are optional. Throws
  // kBadParameter for anything else, "+" and trailing blanks included; kOverflow for more than 128 digits on
  // either side.
  KXDecimal(uint32_t digits, uint32_t decimals, const char16_t* text);
  KXDecimal(const KXDecimal& other);  // with its precision
  virtual ~KXDecimal();

  // The object keeps its own precision. Only the next operation rounds and checks the value.
  KXDecimal& operator=(const KXDecimal& other);
  void SetPrecV(uint32_t digits, uint32_t decimals);  // rounds and checks

  // ---- Arithmetic

  void AddV(const KXDecimal& other);
  void SubV(const KXDecimal& other);
  void MulV(const KXDecimal& other);
  void DivV(const KXDecimal& other);
  void ModV(const KXDecimal& other);
  void NegateV();
  void FracV();  // keeps the fraction, with its sign
  void IntV();   // cuts towards zero

  KXDecimal& operator+=(const KXDecimal& other);
  KXDecimal& operator-=(const KXDecimal& other);
  KXDecimal& operator*=(const KXDecimal& other);
  KXDecimal& operator/=(const KXDecimal& other);
  KXDecimal& operator%=(const KXDecimal& other);
  KXDecimal operator+(const KXDecimal& other) const;
  KXDecimal operator-(const KXDecimal& other) const;
  KXDecimal operator*(const KXDecimal& other) const;
  KXDecimal operator/(const KXDecimal& other) const;
  KXDecimal operator%(const KXDecimal& other) const;
  KXDecimal operator-() const;

  // ---- Comparison of the values, whatever the precisions

  int32_t CompareI(const KXDecimal& other) const;  // -1, 0 or 1
  bool operator==(const KXDecimal& other) const;
  bool operator!=(const KXDecimal& other) const;
  bool operator<(const KXDecimal& other) const;
  bool operator<=(const KXDecimal& other) const;
  bool operator>(const KXDecimal& other) const;
  bool operator>=(const KXDecimal& other) const;
  bool IsNegativeB() const;
  bool IsZeroB() const;

  // ---- Conversion

  std::u16string ToStr() const;  // "-0.25", "0", "1200": no zeros that say nothing
  // Writes the same text, cut to size - 1 characters, and returns the buffer. Nothing is written without
  // buffer or size.
  char16_t* ToPsz(char16_t* buffer, uint32_t size) const;
  operator std::u16string() const;
  // Integers get the integer part, or the nearest limit of their type.
  operator int() const;
  operator long() const;
  operator long long() const;
  operator double() const;

  // Stores value and precision in at most 131 bytes and returns how many. Without a buffer it only counts.
  uint32_t SaveToBufU(void* buffer) const;
  // Loads what SaveToBufU has stored, without rounding. Throws kBadParameter for a size or bytes that are no
  // stored value.
  void LoadFromBufV(const void* buffer, uint32_t size);

 private:
  struct Number;  // a value while it is worked on

  static constexpr uint32_t kMostLimbs = 32;
  static constexpr uint32_t kNoDecimalLimb = 0xFFFFFFFF;

  void SetPrecv(uint32_t integer_digits, uint32_t decimals);
  void SetValv(unsigned long long magnitude, bool negative);
  void Store(const Number& number);
  void Normalizev(Number& number);
  template <class Integer>
  Integer IntegerPart() const;

  // Each limb holds eight digits. The most significant comes first, and they are aligned on the point. No
  // integer limb at the front and no decimal limb at the end is 0; zero has no limbs and no sign.
  uint32_t limbs_[kMostLimbs] = {};
  uint32_t used_limbs_ = 0;
  uint32_t first_decimal_limb_ = kNoDecimalLimb;
  uint32_t integer_digits_;
  uint32_t decimals_;
  uint32_t integer_limbs_;  // for integer_digits_
  uint32_t decimal_limbs_;
  bool negative_ = false;
};
