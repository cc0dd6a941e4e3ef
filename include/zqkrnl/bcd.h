// Packed decimals: exact numbers with a fixed precision (digits) and scale (decimals among them).
//
//   Bcd* price = BcdCreateBcdH(u"19.99", 12, 2);
//   Bcd* rate = BcdCreateBcdH(u"0.0825", 5, 4);
//   BcdMulBcdF(price, rate, price);
//   char16_t text[32];
//   BcdCnvBcdToStrF(price, text, 32);  // "1.65"; masknum.h shows it in the user's locale
//
// A handle is a kernel block that belongs to its caller until BcdDeleteBcdF; its bytes are also its stored
// form. Every function returns kBadHandle for an invalid handle, and kBadParameter for another missing
// argument.
//
// A value may be null (absent): an operation with a null operand returns 0 and gives null. A stored value may
// be marked empty (not usable): it is written as an empty text, and operations return kBadParameter.
//
// `truncated` may be null. It is always written: 1 when digits other than 0 were dropped from the result,
// whether it was then rounded up or not.
#pragma once

#include "zqkrnl/base.h"

struct Bcd;

// ---- Handles

// Makes a decimal from a text; without one its value is null. Returns null for precision 0, a scale above the
// precision, a text that is no number, or without memory. A number that is too large gives a handle with the
// value 0: BcdCnvStrToBcdF tells.
ZQ_API Bcd* BcdCreateBcdH(const char16_t* text, uint32_t precision, uint32_t scale);
// Makes a decimal from BcdRawGetBcdSizeU(precision) bytes of packed digits.
ZQ_API Bcd* BcdCreateBcdFromRawH(const uint8_t* digits, uint32_t precision, uint32_t scale);
// Makes a copy, in which an empty value becomes null. Returns null for a value that takes more than 62
// characters with its sign, its point and all its decimals.
ZQ_API Bcd* BcdCreateBcdFromBcdH(const Bcd* source);
ZQ_API ResultCode BcdDeleteBcdF(Bcd* decimal);
ZQ_API bool BcdIsHndValidB(const Bcd* decimal);

// Returns the size of a handle's block in bytes, or 0 for an invalid handle.
ZQ_API uint32_t BcdGetBcdSizeU(const Bcd* decimal);
ZQ_API uint32_t BcdComputeBcdSizeU(uint32_t precision);

// ---- Conversions. They round half away from zero, by the first dropped digit.

// Reads blanks, a sign, digits, "." and decimals. A missing or blank text gives null. A blank before the
// point ends the number: "12 kg" is 12. Returns kInvalidValue for another character; kBadParameter for more
// than 4096 of them; kOverflow, and the value 0, for too many integer digits, among which leading zeros
// count.
ZQ_API ResultCode BcdCnvStrToBcdF(const char16_t* text, Bcd* decimal, uint32_t* truncated = nullptr);
// Writes "-12.5", "0.05", "3", or ".5" when all digits are decimals; size - 1 blanks for null. Returns
// kBadParameter for a size below 16; kBufferTooShort unless sign, integer digits, point and all decimals
// leave two characters of the size.
ZQ_API ResultCode BcdCnvBcdToStrF(const Bcd* decimal, char16_t* text, uint32_t size);
// Gives the destination the source's value at its own precision and scale. Returns kOverflow when it does not
// fit.
ZQ_API ResultCode BcdCnvBcdToBcdF(const Bcd* source, Bcd* destination, uint32_t* truncated = nullptr);

// ---- Arithmetic, in 16 integer digits and 16 decimals: further decimals of an operand are rounded away. The
// result may be one of the operands. Returns kOverflow when an operand or the result does not fit; after a
// failure the result's value means nothing.

ZQ_API ResultCode BcdAddBcdF(const Bcd* a, const Bcd* b, Bcd* result, uint32_t* truncated = nullptr);
ZQ_API ResultCode BcdSubBcdF(const Bcd* a, const Bcd* b, Bcd* result, uint32_t* truncated = nullptr);
// Multiplies a by b. The 16th decimal of a product or quotient goes up when the first dropped digit that is
// not 0 is above 5.
ZQ_API ResultCode BcdMulBcdF(const Bcd* a, const Bcd* b, Bcd* result, uint32_t* truncated = nullptr);
// Divides a by b, multiplying by the reciprocal: where that does not end, `truncated` is set even for 6 / 3.
// Returns kDivisionByZero for a divisor of 0. A quotient of 16 integer digits may give kOverflow.
ZQ_API ResultCode BcdDivBcdF(const Bcd* a, const Bcd* b, Bcd* result, uint32_t* truncated = nullptr);
// Divides with a whole quotient: a = quotient * b + remainder, where 0 <= remainder < b for a positive b.
// Returns kDivisionByZero for a divisor of 0, but kOverflow for 0 / 0.
ZQ_API ResultCode BcdDivModBcdF(const Bcd* a, const Bcd* b, Bcd* quotient, Bcd* remainder,
                                uint32_t* truncated = nullptr);

// The first makes the value negative, whatever its sign was; the second makes it positive. Null, empty and 0
// stay as they are.
ZQ_API ResultCode BcdNegValF(Bcd* decimal);
ZQ_API ResultCode BcdAbsValF(Bcd* decimal);

inline constexpr int32_t kBcdUnordered = 255;

// Sets `order` to -1, 0 or 1 as a is below, equal to or above b, or to kBcdUnordered when one of them is
// null.
ZQ_API ResultCode BcdCmpBcdF(const Bcd* a, const Bcd* b, int32_t* order);

// ---- Packed digits without a handle: a nibble of flags (8 negative, 4 null, 2 empty), then a nibble for
// each digit, the most significant first. Returns kBadParameter for precision 0 or a scale above the
// precision.

ZQ_API uint32_t BcdRawGetBcdSizeU(uint32_t precision);  // in bytes
ZQ_API ResultCode BcdRawCnvStrToBcdF(const char16_t* text, uint8_t* digits, uint32_t precision,
                                     uint32_t scale, uint32_t* truncated = nullptr);
ZQ_API ResultCode BcdRawCmpBcdF(const uint8_t* a, uint32_t a_precision, uint32_t a_scale, const uint8_t* b,
                                uint32_t b_precision, uint32_t b_scale, int32_t* order);
