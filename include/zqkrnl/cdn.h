// Check-digit formulas: "@", then operands and operators in postfix order, on a stack of 64 signed 32-bit
// numbers that wrap around. Blanks may stand anywhere after the "@".
//
// Positions count in the value as it is shown, with the literals of its mask.
//
//   (n)   the digit at position n, from 1; -1 for another character
//   [n]   the code of the character at position n          {n}   the number n
//   D     the top value once more      \   its sum of digits      ~   its complement
//   + - * / %   a divisor of 0 gives -1      & | ^   bit by bit      < > = #   1 or 0; "#" is "differs"
//
// A value is accepted when the formula ends with 0 on top: "@(1)(2)+{10}%(3)#" asks that the third digit is
// the last digit of the sum of the first two.
#pragma once

#include "zqkrnl/base.h"

inline constexpr ResultCode kCdnRejected = 1;

// Checks a value. Returns 0 when it is accepted, kCdnRejected when not. The formula may use positions up to
// `value_length`; those after the end of the text hold blanks.
//
// A faulty formula says nothing about the value. `error_index` (may be null; else 0) then points into it:
//
//   kCheckDigitMissingAt  no "@"                     0
//   kCheckDigitNumeric    no digit in brackets       after the opening bracket
//   kCheckDigitCharacter  unknown character          after it, or where a missing closing bracket belongs
//   kCheckDigitRange      position out of range      the last character of the number
//   kCheckDigitOverflow   stack full                 the operator or the closing bracket
//   kCheckDigitUnderflow  stack empty                the operator or the formula's last character
ZQ_API ResultCode CdnExecCmdF(const char16_t* formula, const char16_t* value, uint32_t value_length,
                              uint32_t* error_index);
