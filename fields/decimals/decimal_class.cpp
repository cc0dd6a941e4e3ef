// The decimal class. An operation takes its operands into Numbers, computes there, rounds, and stores the
// outcome only when it fits.
//
// Stored form:  negative << 7 | first decimal limb (127: none),  integer digits,  decimals,  then the limbs
// as u32, little-endian, the most significant limb first.
#include "zqkrnl/kxdecimal.h"

#include <algorithm>
#include <bit>
#include <charconv>
#include <cstring>
#include <limits>

#include "foundation/text/digits.h"
#include "foundation/text/fixed_text.h"

namespace {

// Two limbs and a carry make at most 199,999,999, which fits 32 bits, and a product of two limbs
// stays below 10^16, which leaves ample room for carries in 64 bits.
constexpr uint32_t kBase = 100'000'000;
constexpr int kLimbDigits = 8;
constexpr uint32_t kPowersOfTen[] = {1, 10, 100, 1000, 10'000, 100'000, 1'000'000, 10'000'000, kBase};

constexpr uint32_t kMostDigits = 64;     // in a precision, on either side of the point
constexpr size_t kMostTextDigits = 128;  // in a text, on either side of the point

constexpr uint32_t kStoredHeader = 3;
constexpr uint8_t kStoredNegative = 0x80, kStoredNoDecimals = 0x7F;
// SaveToBufU and LoadFromBufV copy limbs as raw memory, which gives the stored byte order on a
// little-endian machine only.
static_assert(std::endian::native == std::endian::little);

[[noreturn]] void Fail(ResultCode code) { throw KXDecError(static_cast<int32_t>(code)); }

// Rounds up: 8 digits take one limb, 9 take two, and 0 take none.
constexpr int LimbsFor(size_t digits) { return static_cast<int>((digits + kLimbDigits - 1) / kLimbDigits); }

template <class Char>
void CheckDigits(std::basic_string_view<Char> digits) {
  // Characters are checked before the length, so a text that is both malformed and too long gives
  // kBadParameter, not kOverflow.
  if (!std::ranges::all_of(digits, [](Char c) { return c >= '0' && c <= '9'; })) Fail(kBadParameter);
  if (digits.size() > kMostTextDigits) Fail(kOverflow);
}

// Callers pass at most 8 digits, so the value stays below kBase. No digits give 0.
template <class Char>
uint32_t ValueOf(std::basic_string_view<Char> digits) {
  uint32_t value = 0;
  for (Char c : digits) value = value * 10 + (c - '0');
  return value;
}

unsigned long long MagnitudeOf(long long value) {
  // Negating in unsigned arithmetic also works for the smallest long long, whose magnitude does
  // not fit its own type.
  return value < 0 ? 0 - static_cast<unsigned long long>(value) : value;
}

}  // namespace

// A whole number in limbs, the least significant first, divided by kBase to the power of `scale`. Between the
// steps its highest limb is not 0, so a small fraction has fewer limbs than its scale.
struct KXDecimal::Number {
  // The room for two values of the greatest size, multiplied or aligned, and a carry.
  static constexpr int kRoom = 2 * kMostLimbs + 2;
  // Eight characters for each limb, and one each for the sign, a lone 0 before the point, and the
  // point. There is no terminator.
  static constexpr size_t kLongestText = kMostLimbs * kLimbDigits + 3;

  Number() {}

  explicit Number(const KXDecimal& value)
      : size(static_cast<int>(value.used_limbs_)), negative(value.negative_) {
    // Objects keep the top limb first, so the decimals are what follows first_decimal_limb_. 1.5
    // is stored as {1, 50000000} with first decimal limb 1: size 2, scale 1, and reversed limbs
    // {50000000, 1}. The scale must be taken before TrimTop shrinks the size.
    if (value.first_decimal_limb_ != kNoDecimalLimb)
      scale = size - static_cast<int>(value.first_decimal_limb_);
    std::reverse_copy(value.limbs_, value.limbs_ + size, limbs);
    TrimTop();
  }

  Number(unsigned long long magnitude, bool is_negative) : negative(is_negative) {
    for (; magnitude > 0; magnitude /= kBase) limbs[size++] = static_cast<uint32_t>(magnitude % kBase);
  }

  // Reads 0 outside the limbs in use, on both sides. Rounding, comparing, storing and writing text
  // rely on this for fractions that have fewer limbs than their scale, and rounding even asks for
  // index -1.
  uint32_t operator[](int i) const { return i >= 0 && i < size ? limbs[i] : 0; }

  // ---- Texts

  template <class Char>
  void Initv(std::basic_string_view<Char> text) {
    while (text.starts_with(' ')) text.remove_prefix(1);
    // Blanks, one minus and leading zeros are taken off in this order. A plus sign or a blank
    // after the minus is left for CheckDigits to refuse. Leading zeros thus do not count towards
    // the longest text.
    negative = text.starts_with('-');
    if (negative) text.remove_prefix(1);
    while (text.starts_with('0')) text.remove_prefix(1);
    auto integer = text.substr(0, text.find('.'));
    // Without a point, integer.size() + 1 would lie beyond the end; the minimum makes the fraction
    // empty instead. A second point stays in the fraction and fails the digit check.
    auto fraction = text.substr(std::min(integer.size() + 1, text.size()));
    CheckDigits(integer);
    CheckDigits(fraction);

    size = scale = LimbsFor(fraction.size());
    for (int i = 0; i < scale; ++i) {
      auto digits = fraction.substr(i * kLimbDigits, kLimbDigits);
      // The last group may be short and is filled up on the right: the fraction "345" becomes 345
      // * 10^5 = 34500000.
      limbs[scale - 1 - i] = ValueOf(digits) * kPowersOfTen[kLimbDigits - digits.size()];
    }
    // Groups of eight are cut from the right end, above the decimal limbs: "123456789" gives
    // 23456789, then 1.
    while (!integer.empty()) {
      size_t rest = integer.size() - std::min<size_t>(integer.size(), kLimbDigits);
      limbs[size++] = ValueOf(integer.substr(rest));
      integer = integer.substr(0, rest);
    }
    TrimTop();
  }

  std::u16string_view ToStrv(char16_t (&text)[kLongestText]) const {
    // The first character stays free for a minus sign, which is put in front once the leading
    // zeros are gone.
    char16_t *start = text + 1, *end = start;
    if (size <= scale) *end++ = u'0';
    for (int i = size - 1; i >= scale; --i) end = WriteDigits<10>(limbs[i], kLimbDigits, end);
    while (size > scale && *start == u'0') ++start;
    if (negative) *--start = u'-';
    if (scale > 0) {
      *end++ = u'.';
      // The trailing zeros are stripped afterwards, so 12.5 comes out as "12.5" and not
      // "12.50000000". This expects the form that TrimDecv leaves: a lowest decimal limb of 0
      // throughout could strip the text back to the bare point.
      for (int i = scale - 1; i >= 0; --i) end = WriteDigits<10>((*this)[i], kLimbDigits, end);
      while (end[-1] == u'0') --end;
    }
    return {start, end};
  }

  // ---- Shape

  void TrimTop() {
    while (size > 0 && limbs[size - 1] == 0) --size;
  }

  // Adds zero limbs at the low end, or cuts limbs off there.
  void AdjustDecv(int new_scale) {
    // Cutting drops digits without rounding. Adding does not check the room, so callers must keep
    // size + added within kRoom.
    int added = new_scale - scale;
    scale = new_scale;
    if (added == 0 || size == 0) return;
    if (added > 0) {
      // Goes from the top down, because the limbs move up within the same array and would
      // otherwise overwrite each other.
      for (int i = size; i-- > 0;) limbs[i + added] = limbs[i];
      std::fill_n(limbs, added, 0);
    } else if (size + added > 0) {
      std::copy(limbs - added, limbs + size, limbs);
    }
    size = std::max(size + added, 0);
  }

  // Takes the larger scale for both, so no digit is lost. Afterwards limbs with the same index
  // have the same weight, which Addv, Subv and Divv need.
  void AdjustDecPosv(Number& other) {
    int common = std::max(scale, other.scale);
    AdjustDecv(common);
    other.AdjustDecv(common);
  }

  // Brings the number into the form that objects store: no zero limbs at the low end, and no negative zero.
  void TrimDecv() {
    // Stops at the scale, since zero limbs of the integer part carry weight. For zero all decimal
    // limbs read as 0, so its scale ends at 0 too, and IsZeroB can go by the number of limbs.
    int zeros = 0;
    while (zeros < scale && (*this)[zeros] == 0) ++zeros;
    AdjustDecv(scale - zeros);
    if (size == 0) negative = false;
  }

  // Rounds half away from zero, as the sign plays no part. 1.235 to 2 decimals: one limb is kept,
  // the unit is 10^6, and 23500000 leaves 500000 below it, which is half a unit. The limb is cut
  // to 23000000 and a unit added: 1.24.
  void RoundToPrecv(uint32_t decimals) {
    int kept = LimbsFor(decimals);
    if (scale < kept) return;
    uint32_t unit = kPowersOfTen[kept * kLimbDigits - decimals];
    uint32_t below_unit = (*this)[scale - kept] % unit;
    // A unit of 1 means that the decimals fill whole limbs. Half of it would be 0 in whole numbers
    // and round everything up, so the next lower limb decides.
    bool rounds_up = unit == 1 ? (*this)[scale - kept - 1] >= kBase / 2 : below_unit >= unit / 2;
    AdjustDecv(kept);
    if (size > 0) limbs[0] -= below_unit;
    // Cutting may leave a single limb of 0, which must go before the next steps trust the top
    // limb.
    TrimTop();
    if (rounds_up) Addv(Number(unit, false));
  }

  // The top limb has to be trimmed. With 10 integer digits two limbs are allowed and the upper one
  // must stay below 100; with 8 the limit is kBase itself, which no limb reaches.
  void CheckPrecv(uint32_t integer_digits) const {
    int allowed = LimbsFor(integer_digits), present = size - scale;
    if (present <= 0 || present < allowed) return;
    if (present > allowed || limbs[size - 1] >= kPowersOfTen[(integer_digits - 1) % kLimbDigits + 1])
      Fail(kOverflow);
  }

  // ---- Magnitudes

  int32_t Comparei(const Number& other) const {
    // Place 0 is the limb of the units and -1 the first decimal limb, so numbers of different
    // scales compare without being aligned. The sign is ignored.
    for (int place = std::max(size - scale, other.size - other.scale) - 1;
         place >= -std::max(scale, other.scale); --place) {
      uint32_t own = (*this)[place + scale], others = other[place + other.scale];
      if (own != others) return own < others ? -1 : 1;
    }
    return 0;
  }

  // This and the following functions take the limbs as whole numbers, whatever the scale.
  void Addv(const Number& other) {
    int count = std::max(size, other.size);
    uint32_t carry = 0;
    for (int i = 0; i < count; ++i) {
      uint32_t sum = (*this)[i] + other[i] + carry;
      carry = sum >= kBase;
      limbs[i] = sum - carry * kBase;
    }
    size = count;
    if (carry) limbs[size++] = 1;
  }

  // Turns this number into the difference. It may be one of the two.
  void Subv(const Number& larger, const Number& smaller) {
    // `larger` must not be smaller in magnitude, or the last borrow would be lost.
    uint32_t borrow = 0;
    for (int i = 0; i < larger.size; ++i) {
      uint32_t taken = smaller[i] + borrow;
      borrow = larger.limbs[i] < taken;
      limbs[i] = larger.limbs[i] + borrow * kBase - taken;
    }
    // Set last: when this number is `smaller`, its operator[] still needs the old size during the
    // loop.
    size = larger.size;
    TrimTop();
  }

  // Multiplies by the factor. The carry becomes a further limb, even when it is 0.
  void Mulv(uint32_t factor) {
    uint64_t carry = 0;
    for (int i = 0; i < size; ++i, carry /= kBase) {
      carry += uint64_t{limbs[i]} * factor;
      limbs[i] = static_cast<uint32_t>(carry % kBase);
    }
    limbs[size++] = static_cast<uint32_t>(carry);
  }

  void Mulv(const Number& a, const Number& b) {
    // Neither factor may be this number, whose limbs are overwritten. Row j reads limbs up to
    // a.size + j - 1 and then sets the one above, so only the lowest a.size limbs have to start at
    // 0. Scale and sign are left to the caller.
    size = a.size + b.size;
    std::fill_n(limbs, a.size, 0);
    for (int j = 0; j < b.size; ++j) {
      uint64_t carry = 0;
      for (int i = 0; i < a.size; ++i, carry /= kBase) {
        carry += limbs[i + j] + uint64_t{a.limbs[i]} * b.limbs[j];
        limbs[i + j] = static_cast<uint32_t>(carry % kBase);
      }
      limbs[a.size + j] = static_cast<uint32_t>(carry);
    }
    TrimTop();
  }

  void SimpleDivv(const Number& dividend, uint32_t divisor) {
    size = dividend.size;
    // The rest stays below the divisor, so rest * kBase plus a limb stays below 10^16. The final
    // rest is dropped, which cuts the quotient.
    uint64_t rest = 0;
    for (int i = size - 1; i >= 0; --i, rest %= divisor) {
      rest = rest * kBase + dividend.limbs[i];
      limbs[i] = static_cast<uint32_t>(rest / divisor);
    }
    TrimTop();
  }

  // Divides by long division, which overwrites both operands. They are scaled so that the divisor's top limb
  // is large: then two limbs of it tell each limb of the quotient, or one too much.
  void Divv(Number& rest, Number& divisor) {
    // TakeOutOf looks at the two top limbs of the divisor, so a divisor of one limb goes another
    // way.
    if (divisor.size == 1) return SimpleDivv(rest, divisor.limbs[0]);
    size = std::max(rest.size - divisor.size + 1, 0);
    // The same factor on both sides leaves the quotient as it is. A top limb of 12 gives 10^8 / 13
    // = 7692307 and grows to at least 92307684. The divisor gains no limb by this, so TrimTop
    // takes its zero carry off again, while the rest keeps its further limb as the top of the
    // first window.
    uint32_t factor = kBase / (divisor.limbs[divisor.size - 1] + 1);
    rest.Mulv(factor);
    divisor.Mulv(factor);
    divisor.TrimTop();
    // Runs from the top down, as each window must already be reduced by the quotient limbs above
    // it.
    for (int i = size - 1; i >= 0; --i) limbs[i] = divisor.TakeOutOf(rest.limbs + i);
    TrimTop();
  }

  // Subtracts this as often as it goes from the size + 1 limbs of the window, and returns how often. The top
  // limb would become 0 and is not written.
  uint32_t TakeOutOf(uint32_t* window) const {
    uint64_t top = uint64_t{window[size]} * kBase + window[size - 1];
    // The estimate is capped, since a limb of the quotient cannot reach kBase. The loop below
    // lowers it with the help of the second limb of the divisor.
    uint64_t times = std::min<uint64_t>(top / limbs[size - 1], kBase - 1);
    while (times * limbs[size - 2] > (top - times * limbs[size - 1]) * kBase + window[size - 2]) --times;

    // Holds what is still to be taken from the next limb: the carry of the product plus the
    // borrow.
    uint64_t owed = 0;
    for (int i = 0; i < size; ++i) {
      owed += times * limbs[i];
      auto taken = static_cast<uint32_t>(owed % kBase);
      bool borrows = window[i] < taken;
      // The added term may wrap round in 32 bits, but the sum comes out right, between 0 and kBase
      // - 1.
      window[i] += borrows * kBase - taken;
      owed = owed / kBase + borrows;
    }
    if (owed <= window[size]) return static_cast<uint32_t>(times);

    // The top limb could not cover what was owed, so the divisor went in once less. It is added
    // back, and the carry out of the top cancels the open borrow.
    uint32_t carry = 0;
    for (int i = 0; i < size; ++i) {
      window[i] += limbs[i] + carry;
      carry = window[i] >= kBase;
      window[i] -= carry * kBase;
    }
    return static_cast<uint32_t>(times - 1);
  }

  // ---- With sign and scale

  void Add(Number& other) {
    // Rescales `other` as well, so callers pass a copy. With unlike signs the smaller magnitude is
    // taken from the larger, whose sign wins: 5 + -8 gives -3. Equal magnitudes may leave a
    // negative zero, which TrimDecv removes.
    AdjustDecPosv(other);
    if (negative == other.negative) return Addv(other);
    if (Comparei(other) >= 0) return Subv(*this, other);
    Subv(other, *this);
    negative = other.negative;
  }

  void KeepFraction() {
    size = std::min(size, scale);
    TrimTop();
  }

  uint32_t limbs[kRoom];  // only `size` of them are set
  int size = 0;
  int scale = 0;
  bool negative = false;
};

// ---- Construction and assignment

KXDecimal::KXDecimal(uint32_t digits, uint32_t decimals) {
  // `digits` counts both sides of the point, while SetPrecv takes the integer digits alone.
  if (digits == 0 || digits < decimals) Fail(kBadParameter);
  SetPrecv(digits - decimals, decimals);
}

KXDecimal::KXDecimal(uint32_t digits, uint32_t decimals, int value) : KXDecimal(digits, decimals) {
  // An int is stored as it is; the wider integers go through SetValv and are checked against the
  // precision.
  Store(Number(MagnitudeOf(value), value < 0));
}

KXDecimal::KXDecimal(uint32_t digits, uint32_t decimals, long value)
    : KXDecimal(digits, decimals, static_cast<long long>(value)) {}

KXDecimal::KXDecimal(uint32_t digits, uint32_t decimals, long long value) : KXDecimal(digits, decimals) {
  SetValv(MagnitudeOf(value), value < 0);
}

KXDecimal::KXDecimal(uint32_t digits, uint32_t decimals, double value) : KXDecimal(digits, decimals) {
  constexpr int kDecimals = 14;
  // Room for 309 integer digits, sign, point and 14 decimals. Infinity and NaN come out as
  // letters, which Initv refuses with kBadParameter.
  char text[std::numeric_limits<double>::max_exponent10 + kDecimals + 3];
  char* end = std::to_chars(text, std::end(text), value, std::chars_format::fixed, kDecimals).ptr;
  Number number;
  number.Initv(std::string_view(text, end));
  Normalizev(number);
}

KXDecimal::KXDecimal(uint32_t digits, uint32_t decimals, const char16_t* text) : KXDecimal(digits, decimals) {
  if (!text) Fail(kBadParameter);
  Number number;
  number.Initv(TextOrEmpty(text));
  Normalizev(number);
}

KXDecimal::KXDecimal(const KXDecimal& other) = default;
KXDecimal::~KXDecimal() = default;

// Takes over the value but not the precision, which stays that of the target. memmove allows
// assignment to itself.
KXDecimal& KXDecimal::operator=(const KXDecimal& other) {
  std::memmove(limbs_, other.limbs_, sizeof limbs_);
  used_limbs_ = other.used_limbs_;
  first_decimal_limb_ = other.first_decimal_limb_;
  negative_ = other.negative_;
  return *this;
}

void KXDecimal::SetPrecV(uint32_t digits, uint32_t decimals) {
  // The value is first fitted into a separate object, so a failure leaves this one unchanged. As
  // assignment does not carry the precision, SetPrecv has to set it here too.
  KXDecimal changed(digits, decimals);
  Number number(*this);
  changed.Normalizev(number);
  SetPrecv(changed.integer_digits_, decimals);
  *this = changed;
}

void KXDecimal::SetPrecv(uint32_t integer_digits, uint32_t decimals) {
  if (integer_digits > kMostDigits || decimals > kMostDigits) Fail(kBadParameter);
  integer_digits_ = integer_digits;
  decimals_ = decimals;
  integer_limbs_ = LimbsFor(integer_digits);
  decimal_limbs_ = LimbsFor(decimals);
}

void KXDecimal::SetValv(unsigned long long magnitude, bool negative) {
  Number number(magnitude, negative);
  Normalizev(number);
}

void KXDecimal::Store(const Number& number) {
  // A small fraction gets its zero limbs back at the top: 0.000000001 has size 1 and scale 2, and
  // is stored as {0, 10000000} with first decimal limb 0.
  int count = std::max(number.size, number.scale);
  for (int i = 0; i < count; ++i) limbs_[i] = number[count - 1 - i];
  used_limbs_ = count;
  first_decimal_limb_ = number.scale > 0 ? count - number.scale : kNoDecimalLimb;
  negative_ = number.negative;
}

// Rounding comes before the check because it can add a digit: 9.995 becomes 10.00 with 2 decimals.
// Storing comes last, so an overflow leaves the object with its old value.
void KXDecimal::Normalizev(Number& number) {
  number.RoundToPrecv(decimals_);
  number.CheckPrecv(integer_digits_);
  number.TrimDecv();
  Store(number);
}

// ---- Arithmetic

void KXDecimal::AddV(const KXDecimal& other) {
  Number sum(*this), added(other);
  sum.Add(added);
  Normalizev(sum);
}

void KXDecimal::SubV(const KXDecimal& other) {
  Number difference(*this), taken(other);
  taken.negative = !taken.negative;
  difference.Add(taken);
  Normalizev(difference);
}

void KXDecimal::MulV(const KXDecimal& other) {
  Number a(*this), b(other), product;
  product.Mulv(a, b);
  // The exact product must fit, before any rounding. 0.5 * 0.5 gives the limbs {0, 25000000} with
  // scale 1 + 1, which is 0.25.
  if (product.size > int{kMostLimbs}) Fail(kOverflow);
  product.scale = a.scale + b.scale;
  product.negative = a.negative != b.negative;
  Normalizev(product);
}

void KXDecimal::DivV(const KXDecimal& other) {
  if (other.IsZeroB()) Fail(kDivisionByZero);
  Number dividend(*this), divisor(other), quotient;
  quotient.scale = static_cast<int>(decimal_limbs_) + 1;  // the further limb decides the rounding
  quotient.negative = dividend.negative != divisor.negative;
  dividend.AdjustDecPosv(divisor);
  // Checked before the dividend is shifted up by the scale of the quotient. For 1 / 3 with 2
  // decimals that is two limbs: 10^16 / 3 gives 33333333 twice, rounded to 0.33.
  if (dividend.size + quotient.scale > int{kMostLimbs}) Fail(kOverflow);
  dividend.AdjustDecv(dividend.scale + quotient.scale);
  quotient.Divv(dividend, divisor);
  Normalizev(quotient);
}

void KXDecimal::ModV(const KXDecimal& other) {
  if (other.IsZeroB()) Fail(kDivisionByZero);
  // Divv overwrites its operands, so it gets copies of its own, aligned in the same way.
  Number rest(*this), divisor(other), used_rest(*this), used_divisor(other), times, taken;
  rest.AdjustDecPosv(divisor);
  used_rest.AdjustDecPosv(used_divisor);
  times.Divv(used_rest, used_divisor);
  taken.Mulv(times, divisor);
  taken.scale = rest.scale;
  // The opposite sign turns the addition into a subtraction of magnitudes. The quotient is cut, so
  // the remainder keeps the sign of the dividend: -7 % 3 is -7 + 6 = -1.
  taken.negative = !rest.negative;
  rest.Add(taken);
  Normalizev(rest);
}

void KXDecimal::NegateV() {
  Number number(*this);
  number.negative = !number.negative;
  Normalizev(number);
}

void KXDecimal::FracV() {
  Number number(*this);
  number.KeepFraction();
  Normalizev(number);
}

void KXDecimal::IntV() {
  Number number(*this);
  // Cuts towards zero: -2.7 becomes -2.
  number.AdjustDecv(0);
  Normalizev(number);
}

KXDecimal& KXDecimal::operator+=(const KXDecimal& other) { return AddV(other), *this; }
KXDecimal& KXDecimal::operator-=(const KXDecimal& other) { return SubV(other), *this; }
KXDecimal& KXDecimal::operator*=(const KXDecimal& other) { return MulV(other), *this; }
KXDecimal& KXDecimal::operator/=(const KXDecimal& other) { return DivV(other), *this; }
KXDecimal& KXDecimal::operator%=(const KXDecimal& other) { return ModV(other), *this; }

// The copy brings the precision of the left operand, so the result is rounded to that one and may
// overflow it, whatever the right operand allows. The other operators below do the same.
KXDecimal KXDecimal::operator+(const KXDecimal& other) const { return KXDecimal(*this) += other; }
KXDecimal KXDecimal::operator-(const KXDecimal& other) const { return KXDecimal(*this) -= other; }
KXDecimal KXDecimal::operator*(const KXDecimal& other) const { return KXDecimal(*this) *= other; }
KXDecimal KXDecimal::operator/(const KXDecimal& other) const { return KXDecimal(*this) /= other; }
KXDecimal KXDecimal::operator%(const KXDecimal& other) const { return KXDecimal(*this) %= other; }

KXDecimal KXDecimal::operator-() const {
  KXDecimal negated(*this);
  negated.NegateV();
  return negated;
}

// ---- Comparison

int32_t KXDecimal::CompareI(const KXDecimal& other) const {
  // Unlike signs need no look at the limbs. This relies on stored zeros never being negative.
  // Precision plays no part: 1.50 equals 1.5.
  int32_t away_from_zero = negative_ == other.negative_ ? Number(*this).Comparei(Number(other)) : 1;
  return negative_ ? -away_from_zero : away_from_zero;
}

bool KXDecimal::operator==(const KXDecimal& other) const { return CompareI(other) == 0; }
bool KXDecimal::operator!=(const KXDecimal& other) const { return CompareI(other) != 0; }
bool KXDecimal::operator<(const KXDecimal& other) const { return CompareI(other) < 0; }
bool KXDecimal::operator<=(const KXDecimal& other) const { return CompareI(other) <= 0; }
bool KXDecimal::operator>(const KXDecimal& other) const { return CompareI(other) > 0; }
bool KXDecimal::operator>=(const KXDecimal& other) const { return CompareI(other) >= 0; }

bool KXDecimal::IsNegativeB() const { return negative_; }
bool KXDecimal::IsZeroB() const { return used_limbs_ == 0; }

// ---- Conversion

std::u16string KXDecimal::ToStr() const {
  char16_t text[Number::kLongestText];
  return std::u16string(Number(*this).ToStrv(text));
}

char16_t* KXDecimal::ToPsz(char16_t* buffer, uint32_t size) const {
  char16_t text[Number::kLongestText];
  if (buffer) CopyCut(buffer, size, Number(*this).ToStrv(text));
  return buffer;
}

KXDecimal::operator std::u16string() const { return ToStr(); }

template <class Integer>
Integer KXDecimal::IntegerPart() const {
  using Limits = std::numeric_limits<Integer>;
  __int128 value = 0;
  // Stops as soon as the value is out of range, so that the wide integer cannot overflow; the
  // clamp then gives the nearest limit. 3000000000 as int becomes 2147483647. Decimals are cut
  // off.
  for (uint32_t i = 0; i < std::min(used_limbs_, first_decimal_limb_) && value <= Limits::max(); ++i)
    value = value * kBase + limbs_[i];
  return static_cast<Integer>(std::clamp<__int128>(negative_ ? -value : value, Limits::min(), Limits::max()));
}

KXDecimal::operator int() const { return IntegerPart<int>(); }
KXDecimal::operator long() const { return IntegerPart<long>(); }
KXDecimal::operator long long() const { return IntegerPart<long long>(); }

KXDecimal::operator double() const {
  char16_t wide[Number::kLongestText];
  char text[Number::kLongestText];
  double value = 0;
  std::from_chars(text, std::ranges::copy(Number(*this).ToStrv(wide), text).out, value);
  return value;
}

// ---- Stored form

uint32_t KXDecimal::SaveToBufU(void* buffer) const {
  // Without a buffer the call just returns the size needed. -1.5 with 5 integer digits and 2
  // decimals is stored as 0x81, 5, 2 and the limbs 1 and 50000000, 11 bytes in all.
  if (auto* bytes = static_cast<uint8_t*>(buffer)) {
    bytes[0] = (negative_ ? kStoredNegative : 0) | std::min<uint32_t>(first_decimal_limb_, kStoredNoDecimals);
    bytes[1] = static_cast<uint8_t>(integer_digits_);
    bytes[2] = static_cast<uint8_t>(decimals_);
    std::memcpy(bytes + kStoredHeader, limbs_, used_limbs_ * sizeof(uint32_t));
  }
  return kStoredHeader + used_limbs_ * sizeof(uint32_t);
}

void KXDecimal::LoadFromBufV(const void* buffer, uint32_t size) {
  auto* bytes = static_cast<const uint8_t*>(buffer);
  uint32_t count = size / sizeof(uint32_t);
  // A valid size is 3 plus a multiple of 4. A header alone is a zero.
  if (!bytes || size % sizeof(uint32_t) != kStoredHeader || count > kMostLimbs) Fail(kBadParameter);
  uint32_t first_decimal = bytes[0] & ~kStoredNegative;
  if (first_decimal == kStoredNoDecimals) first_decimal = count;
  uint32_t stored[kMostLimbs];
  std::memcpy(stored, bytes + kStoredHeader, count * sizeof(uint32_t));
  // A first decimal limb beyond the end would make the scale negative, and a limb of kBase or more
  // would break the carries of the arithmetic.
  if (first_decimal > count ||
      std::any_of(stored, stored + count, [](uint32_t limb) { return limb >= kBase; }))
    Fail(kBadParameter);
  // The object changes from here on, after the checks above; SetPrecv tests its arguments before
  // it sets anything.
  SetPrecv(bytes[1], bytes[2]);

  Number number;
  number.size = static_cast<int>(count);
  number.scale = static_cast<int>(count - first_decimal);
  number.negative = bytes[0] & kStoredNegative;
  std::reverse_copy(stored, stored + count, number.limbs);
  // Stored limbs may start with zeros, and TrimDecv recognizes a zero by its size, so the top is
  // trimmed first.
  number.TrimTop();
  number.TrimDecv();
  Store(number);
}
