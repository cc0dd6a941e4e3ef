// The product of two digit strings as a convolution, by Fourier transforms over doubles.
//
// Five digits make one value, so a factor has at most 8 values and a product 16. The sums of the convolution
// stay below 10^11, where the transforms err by less than 0.001: rounding makes them exact.
#include <algorithm>
#include <utility>

#include "fields/decimals/arithmetic.h"
#include "foundation/errors/internal_error.h"

namespace {

constexpr size_t kDigitsPerValue = 5;
constexpr uint32_t kBase = 100'000;
constexpr size_t kPoints = 8;
static_assert(kPoints * kDigitsPerValue == kLongestFactor);

struct Complex {
  double re, im;

  Complex operator+(Complex z) const { return {re + z.re, im + z.im}; }
  Complex operator-(Complex z) const { return {re - z.re, im - z.im}; }
  Complex operator*(Complex z) const { return {re * z.re - im * z.im, re * z.im + im * z.re}; }
  Complex Half() const { return {re / 2, im / 2}; }
  Complex Conjugate() const { return {re, -im}; }
};

// Sixteen real values in pairs, the least significant first; or their spectrum, of which point 0 holds the
// two terms that are real.
using Points = std::array<Complex, kPoints>;

enum Direction { kForward = 1, kInverse = -1 };

// Returns the point of the unit circle after `k` sixteenths of a turn in the direction.
template <Direction direction>
Complex Root(size_t k) {
  constexpr double a = 0.92387953251128675613, b = 0.70710678118654752440, c = 0.38268343236508977173;
  static constexpr Complex kRoots[] = {{1, 0}, {a, c}, {b, b}, {c, a}, {0, 1}, {-c, a}, {-b, b}, {-a, c}};
  return direction == kForward ? kRoots[k] : kRoots[k].Conjugate();
}

// Transforms without scaling, so that there and back multiplies by kPoints.
template <Direction direction>
void BcdRawComplexFftV(Points& points) {
  std::swap(points[0b001], points[0b100]);  // into the order of reversed bits
  std::swap(points[0b011], points[0b110]);
#pragma GCC unroll 3
  for (size_t half = 1; half < kPoints; half *= 2) {
#pragma GCC unroll 8
    for (size_t i = 0; i < kPoints; ++i) {
      if (i & half) continue;
      size_t k = i % half;
      Complex turned = k == 0 ? points[i + half] : points[i + half] * Root<direction>(k * kPoints / half);
      points[i + half] = points[i] - turned;
      points[i] = points[i] + turned;
    }
  }
}

// Transforms real values, or goes back to them. The complex transform takes the even and the odd ones at
// once; their spectra are told apart by symmetry.
template <Direction direction>
void BcdRawRealFftV(Points& points) {
  if (direction == kForward) BcdRawComplexFftV<kForward>(points);
#pragma GCC unroll 3
  for (size_t k = 1; k < kPoints / 2; ++k) {
    Complex mirrored = points[kPoints - k].Conjugate();
    Complex even = (points[k] + mirrored).Half();
    Complex odd = (points[k] - mirrored).Half() * Root<direction>(k + kPoints / 2);
    points[k] = even - odd;
    points[kPoints - k] = (even + odd).Conjugate();
  }
  points[0] = {points[0].re + points[0].im, points[0].re - points[0].im};
  if (direction == kInverse) {
    points[0] = points[0].Half();
    BcdRawComplexFftV<kInverse>(points);
  }
}

Points Spectrum(std::span<const uint8_t> factor) {
  std::array<uint8_t, kLongestFactor> digits = {};
  std::copy(factor.begin(), factor.end(), digits.end() - factor.size());
  auto value = [&](size_t index) -> double {
    const uint8_t* d = &digits[kLongestFactor - (index + 1) * kDigitsPerValue];
    return d[0] * 10'000 + d[1] * 1000 + d[2] * 100 + d[3] * 10 + d[4];
  };
  Points points = {};
  for (size_t i = 0; i < kPoints / 2; ++i) points[i] = {value(2 * i), value(2 * i + 1)};
  BcdRawRealFftV<kForward>(points);
  return points;
}

constexpr auto kDigitPairs = [] {
  std::array<std::array<uint8_t, 2>, 100> pairs = {};
  for (uint8_t i = 0; i < 100; ++i) pairs[i] = {static_cast<uint8_t>(i / 10), static_cast<uint8_t>(i % 10)};
  return pairs;
}();

void WriteValue(uint32_t value, uint8_t* digits) {
  digits[0] = static_cast<uint8_t>(value / 10'000);
  std::copy_n(kDigitPairs[value / 100 % 100].data(), 2, digits + 1);
  std::copy_n(kDigitPairs[value % 100].data(), 2, digits + 3);
}

}  // namespace

ResultCode BcdRawFftMulF(std::span<const uint8_t> u, std::span<const uint8_t> v, std::span<uint8_t> product) {
  if (u.size() > kLongestFactor || v.size() > kLongestFactor || product.size() != u.size() + v.size()) {
    ReportAndBreak(kOutOfMemory, Place(Module::BCDRAW, 2));
    return kOutOfMemory;
  }
  Points a = Spectrum(u), b = Spectrum(v);
  b[0] = {a[0].re * b[0].re, a[0].im * b[0].im};
  for (size_t k = 1; k < kPoints; ++k) b[k] = a[k] * b[k];
  BcdRawRealFftV<kInverse>(b);

  std::array<uint8_t, 2 * kLongestFactor> digits;
  uint8_t* next = digits.data() + digits.size();
  uint64_t carry = 0;
  auto put = [&](double sum) {
    carry += static_cast<int64_t>(sum / kPoints + 0.5);
    WriteValue(static_cast<uint32_t>(carry % kBase), next -= kDigitsPerValue);
    carry /= kBase;
  };
  for (Complex pair : b) {
    put(pair.re);
    put(pair.im);
  }

  auto start = digits.end() - product.size();
  if (carry != 0 || std::any_of(digits.begin(), start, [](uint8_t digit) { return digit != 0; })) {
    ReportAndBreak(kOverflow, Place(Module::BCDRAW, 3));  // a factor held something other than digits
    return kAlreadyShown;
  }
  std::copy(start, digits.end(), product.begin());
  return kSuccess;
}
