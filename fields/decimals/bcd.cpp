// Decimal handles. An operation rescales its operands into working values, computes there, and rescales the
// outcome into its result handle.
#include "zqkrnl/bcd.h"

#include "fields/decimals/arithmetic.h"
#include "fields/decimals/packed_digits.h"
#include "foundation/errors/internal_error.h"
#include "foundation/memory/live_records.h"
#include "foundation/text/fixed_text.h"
#include "zqkrnl/mem.h"

namespace {

// Limit for BcdCreateBcdFromBcdH, in characters of the text form with sign and point.
constexpr int64_t kLongestCopiedText = 62;

// Writes the caller's flag on every path out of a function.
struct TruncatedFlag {
  // Runs after the return value has been computed, so a flag set by a function's last conversion
  // still reaches the caller. A null `out` means that the caller did not ask for it.
  ~TruncatedFlag() {
    if (out) *out = is_set;
  }

  uint32_t* out;
  bool is_set = false;
};

template <class... Handles>
bool AreValid(Handles... handles) {
  return (BcdIsHndValidB(handles) && ...);
}

// Returns a new decimal with the value 0, or null.
Bcd* NewDecimal(uint32_t precision, uint32_t scale) {
  // The scale counts digits within the precision: precision 5 with scale 2 leaves 3 integer
  // digits, while scale 6 is refused.
  if (precision == 0 || scale > precision) return nullptr;
  auto* decimal = static_cast<Bcd*>(MemAllocP(Bcd::SizeFor(precision)));
  if (decimal) *decimal = {Bcd::kTag, 0, precision, scale};
  return decimal;
}

// The tag is cleared before the memory goes back, so that the tag test of BcdIsHndValidB no longer
// matches this record. `place` tells the callers apart: 0 for a creation that failed, 1 for
// BcdDeleteBcdF.
void FreeDecimal(Bcd* decimal, uint16_t place) {
  decimal->tag = 0;
  Expect(MemFreeF(decimal), Place(Module::BCD, place));
}

// Returns the length of a text with the sign, at least one integer digit, the point and all decimals.
int64_t FullTextLength(ConstPackedDigits value) {
  int64_t point = value.integer_digits();
  // -12.50 with precision 6 and scale 2 has the digits 001250: 1 for the sign, 4 - 2 = 2 integer
  // digits, 1 for the point and 2 decimals make 6. The point counts even when the scale is 0.
  return value.is_negative() + std::max<int64_t>(point - FirstNonZero(value, 0, point), 1) + 1 +
         value.scale();
}

// Both operands as working values, detached from their handles. This is what lets a result handle
// be one of the operands as well.
struct Operands {
  ResultCode Load(ConstPackedDigits first, ConstPackedDigits second) {
    bool truncated = false;  // the caller's flag speaks of the result only
    if (ResultCode result = BcdRawCnvBcdToBcdF(first, a, truncated)) return result;
    return BcdRawCnvBcdToBcdF(second, b, truncated);
  }

  WorkingValue a, b;
};

// The destination is written in the last step, so an error in the handle check, in loading or in
// the operation itself leaves its digits as they were.
template <class Operation>
ResultCode Compute(const Bcd* a, const Bcd* b, Bcd* destination, uint32_t* truncated, Operation operation) {
  // Stands before the handle check, so that kBadHandle sets the caller's flag to 0 too.
  TruncatedFlag flag{truncated};
  if (!AreValid(a, b, destination)) return kBadHandle;
  Operands operands;
  if (ResultCode result = operands.Load(a->digits(), b->digits())) return result;
  WorkingValue outcome;
  if (ResultCode result = operation(operands.a, operands.b, outcome, flag.is_set)) return result;
  return BcdRawCnvBcdToBcdF(outcome, destination->digits(), flag.is_set);
}

ResultCode Compare(ConstPackedDigits first, ConstPackedDigits second, int32_t* order) {
  // The raw entry point brings shapes that no handle check has seen, so they are tested here,
  // before any digit is read.
  if (!first.HasValidShape() || !second.HasValidShape() || !order) return kBadParameter;
  Operands operands;
  if (ResultCode result = operands.Load(first, second)) return result;
  const auto& [a, b] = operands;
  // A null on either side is no error: the call succeeds and the order says that there is none.
  if (a.null || b.null) {
    *order = kBcdUnordered;
  } else {
    // The order is first found as if `a` were positive, then turned round for a negative `a`. For
    // -3 and -5 the magnitudes give -1, which becomes 1. With different signs 1 stands for "a is
    // further up", so -3 against 2 gives -1. A zero must not carry a minus sign, or it would order
    // below plain zero.
    int32_t away_from_zero = a.negative == b.negative ? BcdRawCmpDigitsI(a, b) : 1;
    *order = a.negative ? -away_from_zero : away_from_zero;
  }
  return kSuccess;
}

// Sets the sign instead of flipping it: BcdNegValF leaves -5 at -5. Null and empty values stay as
// they are, and that counts as success.
ResultCode ChangeSign(Bcd* decimal, bool negative) {
  if (!AreValid(decimal)) return kBadHandle;
  PackedDigits value = decimal->digits();
  if (!value.is_null() && !value.is_empty()) ApplySign(value, negative);
  return kSuccess;
}

}  // namespace

// ---- Handles

bool BcdIsHndValidB(const Bcd* decimal) {
  // The order matters: precision and scale mean something once the tag matches, and the size for
  // the last test is computed from that precision.
  return HasTag<Bcd>(decimal, &Bcd::tag, Bcd::kTag) && decimal->digits().HasValidShape() &&
         IsLive(decimal, Bcd::SizeFor(decimal->precision));
}

Bcd* BcdCreateBcdH(const char16_t* text, uint32_t precision, uint32_t scale) {
  Bcd* decimal = NewDecimal(precision, scale);
  if (!decimal) return nullptr;
  bool truncated = false;
  ResultCode result = ReadDecimal(TextOrEmpty(text), decimal->digits(), truncated);
  // An overflow still yields a handle. Other failures free the new decimal and give null, and lost
  // decimals are not reported here.
  if (result == kSuccess || result == kOverflow) return decimal;
  FreeDecimal(decimal, 0);
  return nullptr;
}

Bcd* BcdCreateBcdFromRawH(const uint8_t* digits, uint32_t precision, uint32_t scale) {
  Bcd* decimal = digits ? NewDecimal(precision, scale) : nullptr;
  // The caller's buffer must hold as many bytes as BcdRawGetBcdSizeU returns for this precision.
  if (decimal) std::copy_n(digits, PackedDigits::SizeFor(precision), decimal->digits().bytes().begin());
  return decimal;
}

Bcd* BcdCreateBcdFromBcdH(const Bcd* source) {
  if (!AreValid(source)) return nullptr;
  ConstPackedDigits value = source->digits();
  // Such a value has no digits to copy. A null text makes the new decimal, with the same precision
  // and scale.
  if (value.is_null() || value.is_empty()) return BcdCreateBcdH(nullptr, source->precision, source->scale);
  if (FullTextLength(value) > kLongestCopiedText) return nullptr;
  return BcdCreateBcdFromRawH(value.bytes().data(), source->precision, source->scale);
}

ResultCode BcdDeleteBcdF(Bcd* decimal) {
  if (!AreValid(decimal)) return kBadHandle;
  FreeDecimal(decimal, 1);
  return kSuccess;
}

uint32_t BcdComputeBcdSizeU(uint32_t precision) { return Bcd::SizeFor(precision); }
uint32_t BcdGetBcdSizeU(const Bcd* decimal) {
  return AreValid(decimal) ? Bcd::SizeFor(decimal->precision) : 0;
}
// The size of the digits alone, for raw buffers; BcdComputeBcdSizeU gives that of the whole record
// behind a handle.
uint32_t BcdRawGetBcdSizeU(uint32_t precision) {
  return static_cast<uint32_t>(PackedDigits::SizeFor(precision));
}

// ---- Conversions

ResultCode BcdCnvStrToBcdF(const char16_t* text, Bcd* decimal, uint32_t* truncated) {
  TruncatedFlag flag{truncated};
  if (!AreValid(decimal)) return kBadHandle;
  return ReadDecimal(TextOrEmpty(text), decimal->digits(), flag.is_set);
}

ResultCode BcdRawCnvStrToBcdF(const char16_t* text, uint8_t* digits, uint32_t precision, uint32_t scale,
                              uint32_t* truncated) {
  TruncatedFlag flag{truncated};
  return ReadDecimal(TextOrEmpty(text), {digits, precision, scale}, flag.is_set);
}

ResultCode BcdCnvBcdToStrF(const Bcd* decimal, char16_t* text, uint32_t size) {
  if (!AreValid(decimal)) return kBadHandle;
  return BcdRawCnvBcdToStrF(decimal->digits(), text, size);
}

ResultCode BcdCnvBcdToBcdF(const Bcd* source, Bcd* destination, uint32_t* truncated) {
  TruncatedFlag flag{truncated};
  if (!AreValid(source, destination)) return kBadHandle;
  // A decimal copied onto itself needs no conversion, but an empty one is refused here as well.
  if (source == destination) return source->digits().is_empty() ? kBadParameter : kSuccess;
  return BcdRawCnvBcdToBcdF(source->digits(), destination->digits(), flag.is_set);
}

// ---- Arithmetic

ResultCode BcdAddBcdF(const Bcd* a, const Bcd* b, Bcd* result, uint32_t* truncated) {
  // Sums ignore the flag argument, since adding two values of 16 decimals drops none. Digits can
  // still be lost when Compute stores the outcome.
  return Compute(a, b, result, truncated,
                 [](auto& x, auto& y, auto& sum, bool&) { return BcdRawAddF(x, y, sum); });
}

ResultCode BcdSubBcdF(const Bcd* a, const Bcd* b, Bcd* result, uint32_t* truncated) {
  return Compute(a, b, result, truncated,
                 [](auto& x, auto& y, auto& difference, bool&) { return BcdRawSubF(x, y, difference); });
}

ResultCode BcdMulBcdF(const Bcd* a, const Bcd* b, Bcd* result, uint32_t* truncated) {
  return Compute(a, b, result, truncated, BcdRawMulF);
}

ResultCode BcdDivBcdF(const Bcd* a, const Bcd* b, Bcd* result, uint32_t* truncated) {
  return Compute(a, b, result, truncated, BcdRawDivF);
}

ResultCode BcdDivModBcdF(const Bcd* a, const Bcd* b, Bcd* quotient, Bcd* remainder, uint32_t* truncated) {
  TruncatedFlag flag{truncated};
  if (!AreValid(a, b, quotient, remainder)) return kBadHandle;
  Operands operands;
  if (ResultCode result = operands.Load(a->digits(), b->digits())) return result;
  WorkingValue whole, rest;
  if (ResultCode result = BcdRawDivModF(operands.a, operands.b, whole, rest, flag.is_set)) return result;
  // The quotient is stored first. When the remainder then does not fit, the quotient handle has
  // already changed.
  if (ResultCode result = BcdRawCnvBcdToBcdF(whole, quotient->digits(), flag.is_set)) return result;
  return BcdRawCnvBcdToBcdF(rest, remainder->digits(), flag.is_set);
}

ResultCode BcdNegValF(Bcd* decimal) { return ChangeSign(decimal, true); }
ResultCode BcdAbsValF(Bcd* decimal) { return ChangeSign(decimal, false); }

ResultCode BcdCmpBcdF(const Bcd* a, const Bcd* b, int32_t* order) {
  if (!AreValid(a, b)) return kBadHandle;
  return Compare(a->digits(), b->digits(), order);
}

ResultCode BcdRawCmpBcdF(const uint8_t* a, uint32_t a_precision, uint32_t a_scale, const uint8_t* b,
                         uint32_t b_precision, uint32_t b_scale, int32_t* order) {
  return Compare({a, a_precision, a_scale}, {b, b_precision, b_scale}, order);
}
