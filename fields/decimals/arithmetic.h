// Arithmetic on working values, into which the operands of every decimal operation are rescaled.
#pragma once

#include <array>
#include <span>

#include "zqkrnl/base.h"

// A number with 16 integer digits and 16 decimals, each in a byte of its own. It has the same member
// functions as PackedDigits, so that templates take both.
struct WorkingValue {
  static constexpr int64_t precision() { return 32; }
  static constexpr int64_t integer_digits() { return 16; }

  uint8_t digit(int64_t i) const { return digits[i]; }
  void SetDigit(int64_t i, uint8_t value) { digits[i] = value; }

  bool is_negative() const { return negative; }
  bool is_null() const { return null; }
  bool is_empty() const { return false; }

  void SetNegative(bool is) { negative = is; }
  void SetZero() { *this = {}; }
  void SetNull() { *this = {.null = true}; }

  std::array<uint8_t, 32> digits = {};
  bool negative = false;
  bool null = false;
};

// These add, subtract, multiply and divide. The result must not be one of the operands, except for sums and
// differences. `truncated` is set when digits are lost, and never reset.
ResultCode BcdRawAddF(const WorkingValue& a, const WorkingValue& b, WorkingValue& sum);
ResultCode BcdRawSubF(const WorkingValue& a, const WorkingValue& b, WorkingValue& difference);
ResultCode BcdRawMulF(const WorkingValue& a, const WorkingValue& b, WorkingValue& product, bool& truncated);
ResultCode BcdRawDivF(const WorkingValue& a, const WorkingValue& b, WorkingValue& quotient, bool& truncated);
ResultCode BcdRawDivModF(const WorkingValue& a, const WorkingValue& b, WorkingValue& quotient,
                         WorkingValue& remainder, bool& truncated);

// Compares the magnitudes, and returns -1, 0 or 1.
int32_t BcdRawCmpDigitsI(const WorkingValue& a, const WorkingValue& b);

inline constexpr size_t kLongestFactor = 40;
// Computes the exact product of two digit strings, most significant digit first. It has as many digits as
// both together.
ResultCode BcdRawFftMulF(std::span<const uint8_t> u, std::span<const uint8_t> v, std::span<uint8_t> product);
