// Arithmetic on working values.
//
// For products and quotients a value is taken as a mantissa d.ddd... of 32 digits and a power of ten. Two
// mantissas give 64 digits, two of them before the point, which are put back at 16 decimals. A quotient is
// the product with the divisor's reciprocal. Stored results depend on every step of this, down to the single
// precision of the reciprocal's first guess: it decides whether 1 / 5 is 0.2 or 0.1999...
#include "fields/decimals/arithmetic.h"

#include <algorithm>
#include <optional>

#include "fields/decimals/packed_digits.h"
#include "foundation/errors/internal_error.h"

namespace {

constexpr int kDigits = WorkingValue::precision();
constexpr int kUnits = WorkingValue::integer_digits() - 1;
constexpr int kReciprocalDigits = 36;
constexpr int kMostRounds = 2000;  // a guard: five are enough

using Mantissa = std::array<uint8_t, kDigits>;
using Product = std::array<uint8_t, 2 * kDigits>;
using Reciprocal = std::array<uint8_t, kReciprocalDigits>;

bool IsNonZero(uint8_t digit) { return digit != 0; }

ResultCode GiveNull(WorkingValue& result) {
  result.SetNull();
  return kSuccess;
}

ResultCode BcdRawAddDigitsF(const WorkingValue& a, const WorkingValue& b, WorkingValue& sum) {
  int carry = 0;
  for (int i = kDigits - 1; i >= 0; --i) {
    int digit = a.digits[i] + b.digits[i] + carry;
    carry = digit >= 10;
    sum.digits[i] = static_cast<uint8_t>(digit - 10 * carry);
  }
  return carry ? kOverflow : kSuccess;
}

void SubtractDigits(const WorkingValue& larger, const WorkingValue& smaller, WorkingValue& difference) {
  int borrow = 0;
  for (int i = kDigits - 1; i >= 0; --i) {
    int digit = larger.digits[i] - smaller.digits[i] - borrow;
    borrow = digit < 0;
    difference.digits[i] = static_cast<uint8_t>(digit + 10 * borrow);
  }
}

ResultCode AddWithSign(const WorkingValue& a, const WorkingValue& b, bool b_negative, WorkingValue& sum) {
  if (a.null || b.null) return GiveNull(sum);
  bool negative = a.negative;
  if (negative == b_negative) {
    if (ResultCode result = BcdRawAddDigitsF(a, b, sum)) return result;
  } else if (BcdRawCmpDigitsI(a, b) >= 0) {
    SubtractDigits(a, b, sum);
  } else {
    SubtractDigits(b, a, sum);
    negative = b_negative;
  }
  sum.null = false;
  ApplySign(sum, negative);
  return kSuccess;
}

struct Normalized {
  Mantissa mantissa;
  int exponent;
};

// Splits a value into its mantissa and its power of ten. Returns nothing for zero.
std::optional<Normalized> Normalize(const WorkingValue& value) {
  auto first = static_cast<int>(FirstNonZero(value, 0, kDigits));
  if (first == kDigits) return {};
  Normalized normalized = {{}, kUnits - first};
  std::copy(value.digits.begin() + first, value.digits.end(), normalized.mantissa.begin());
  return normalized;
}

// Returns the digit of a working value that receives the first digit of a product of mantissas times
// 10^exponent.
int StartOfProduct(int exponent) { return kUnits - 1 - exponent; }

// Puts the digits of a product into `result`, which is still zero. Unlike every other rounding, this one goes
// by the first dropped digit that is not 0, wherever it stands, and a 5 rounds down.
ResultCode PlaceProduct(const Product& product, int start, bool negative, WorkingValue& result,
                        bool& truncated) {
  if (start < -1 || (start == -1 && product[0] != 0)) return kOverflow;
  int kept = std::max(kDigits - start, 0);
  for (int i = start < 0 ? 1 : 0; i < kept; ++i) result.digits[start + i] = product[i];

  auto dropped = std::find_if(product.begin() + kept, product.end(), IsNonZero);
  if (dropped != product.end()) {
    truncated = true;
    if (*dropped > 5 && BcdRawIncDigitsF(result) != kSuccess) return kOverflow;
  }
  ApplySign(result, negative);
  return kSuccess;
}

Reciprocal GuessReciprocal(const Mantissa& y) {
  float start = y[3];
  for (int i = 2; i >= 0; --i) {
    start /= 10;
    start += y[i];
  }
  float rest = 1 / start;
  Reciprocal guess;
  for (uint8_t& digit : guess) {
    digit = static_cast<uint8_t>(rest);
    rest -= digit;
    rest *= 10;
  }
  return guess;
}

// Replaces a value below 2, whose point stands after its first digit, by 2 - value.
void SubtractFromTwo(Reciprocal& value) {
  int last = kReciprocalDigits - 1;
  while (last > 0 && value[last] == 0) --last;
  for (int i = 0; i < last; ++i) value[i] = 9 - value[i];
  value[last] = 10 - value[last];
  value[0] = (value[0] - 8) & 0xF;
}

// Multiplies two numbers d.ddd... whose product is below 10, and cuts it to the digits of a reciprocal.
template <size_t N>
ResultCode MultiplyAndCut(const std::array<uint8_t, N>& a, const Reciprocal& b, Reciprocal& cut) {
  std::array<uint8_t, N + kReciprocalDigits> product;
  if (ResultCode result = BcdRawFftMulF(a, b, product)) return result;
  std::copy_n(product.begin() + 1, cut.size(), cut.begin());
  return kSuccess;
}

// Computes u = 1 / y by Newton's iteration u = u * (2 - u * y), until that factor is 1 but for its last two
// digits.
ResultCode BcdRawInvF(const Mantissa& y, Reciprocal& u) {
  u = GuessReciprocal(y);
  for (int round = 0; round < kMostRounds; ++round) {
    Reciprocal factor;
    if (ResultCode result = MultiplyAndCut(y, u, factor)) return result;
    SubtractFromTwo(factor);
    if (ResultCode result = MultiplyAndCut(factor, u, u)) return result;
    if (std::none_of(factor.begin() + 1, factor.end() - 2, IsNonZero)) return kSuccess;
  }
  ReportAndBreak(kOverflow, Place(Module::BCDRAW, 15));
  return kAlreadyShown;
}

}  // namespace

int32_t BcdRawCmpDigitsI(const WorkingValue& a, const WorkingValue& b) {
  auto order = a.digits <=> b.digits;
  return (order > 0) - (order < 0);
}

ResultCode BcdRawAddF(const WorkingValue& a, const WorkingValue& b, WorkingValue& sum) {
  return AddWithSign(a, b, b.negative, sum);
}

ResultCode BcdRawSubF(const WorkingValue& a, const WorkingValue& b, WorkingValue& difference) {
  return AddWithSign(a, b, !b.negative, difference);
}

ResultCode BcdRawMulF(const WorkingValue& a, const WorkingValue& b, WorkingValue& product, bool& truncated) {
  if (a.null || b.null) return GiveNull(product);
  product.SetZero();
  std::optional<Normalized> x = Normalize(a), y = Normalize(b);
  if (!x || !y) return kSuccess;

  Product digits;
  if (ResultCode result = BcdRawFftMulF(x->mantissa, y->mantissa, digits)) return result;
  return PlaceProduct(digits, StartOfProduct(x->exponent + y->exponent), a.negative != b.negative, product,
                      truncated);
}

ResultCode BcdRawDivF(const WorkingValue& a, const WorkingValue& b, WorkingValue& quotient, bool& truncated) {
  if (a.null || b.null) return GiveNull(quotient);
  quotient.SetZero();
  std::optional<Normalized> x = Normalize(a), y = Normalize(b);
  if (!y) return kDivisionByZero;
  if (!x) return kSuccess;
  int start = StartOfProduct(x->exponent - y->exponent);
  if (start >= kDigits) {  // so small a quotient is cut to 0; a product would be rounded
    truncated = true;
    return kSuccess;
  }

  Reciprocal reciprocal;
  if (ResultCode result = BcdRawInvF(y->mantissa, reciprocal)) return result;
  Product digits;
  if (ResultCode result = BcdRawFftMulF(std::span(reciprocal).first(kDigits), x->mantissa, digits))
    return result;
  return PlaceProduct(digits, start, a.negative != b.negative, quotient, truncated);
}

ResultCode BcdRawDivModF(const WorkingValue& a, const WorkingValue& b, WorkingValue& quotient,
                         WorkingValue& remainder, bool& truncated) {
  if (a.null || b.null) {
    quotient.SetNull();
    return GiveNull(remainder);
  }
  if (IsZero(a) && IsZero(b)) return kOverflow;
  if (ResultCode result = BcdRawDivF(a, b, quotient, truncated)) return result;
  std::fill(quotient.digits.begin() + kUnits + 1, quotient.digits.end(), 0);
  ApplySign(quotient, quotient.negative);

  if (ResultCode result = BcdRawMulF(quotient, b, remainder, truncated)) return result;
  if (ResultCode result = BcdRawSubF(a, remainder, remainder)) return result;

  WorkingValue one;
  one.digits[kUnits] = 1;
  // The reciprocal is cut, so a long quotient may fall short by a unit.
  if (BcdRawCmpDigitsI(remainder, b) >= 0) {
    one.negative = remainder.negative != b.negative;
    if (ResultCode result = BcdRawAddF(quotient, one, quotient)) return result;
    if (ResultCode result = AddWithSign(remainder, b, !remainder.negative, remainder)) return result;
    one.negative = false;
  }
  if (!remainder.negative) return kSuccess;

  // One step, whatever the divisor's sign: a = quotient * b + remainder still holds.
  if (ResultCode result = BcdRawSubF(quotient, one, quotient)) return result;
  return BcdRawAddF(remainder, b, remainder);
}
