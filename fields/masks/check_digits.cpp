// Check-digit formulas (zqkrnl/cdn.h).
//
// A formula is evaluated while it is read. Values are kept unsigned, so that wrapping around is defined.
#include "zqkrnl/cdn.h"

#include "foundation/text/fixed_text.h"
#include "zqkrnl/tasks.h"

namespace {

// Also the result of dividing by zero, and the value of a character that is no digit.
constexpr uint32_t kMinusOne = ~0u;

int32_t Signed(uint32_t value) { return static_cast<int32_t>(value); }

uint32_t SumOfDigits(uint32_t value) {
  uint32_t sum = 0;
  // Negating the unsigned value is defined even for the lowest number, whose magnitude does not
  // fit a signed one. Both 123 and -123 give 6.
  for (uint32_t rest = Signed(value) < 0 ? -value : value; rest != 0; rest /= 10) sum += rest % 10;
  return sum;
}

// Division by zero yields -1 instead of a trap. A divisor of -1 is handled apart, because the
// lowest number divided by -1 overflows in signed arithmetic; the unsigned negation wraps.
uint32_t Quotient(uint32_t a, uint32_t b) {
  if (b == 0) return kMinusOne;
  return b == kMinusOne ? -a : static_cast<uint32_t>(Signed(a) / Signed(b));
}

uint32_t Remainder(uint32_t a, uint32_t b) {
  if (b == 0) return kMinusOne;
  // The signed remainder by -1 has the same overflow for the lowest number, and is 0 for all
  // others anyway.
  return b == kMinusOne ? 0 : static_cast<uint32_t>(Signed(a) % Signed(b));
}

// A stack machine for formulas in postfix order; the value passes when the top of the stack ends
// as 0. With "@(1)(2)+{9}%" the value "18" gives 1 + 8 = 9 and 9 % 9 = 0, so it passes; "19"
// leaves 1 and is rejected.
class Evaluation {
 public:
  Evaluation(const char16_t* formula, const char16_t* value, uint32_t value_length)
      : next_(formula), value_(value, platform::wcsnlen(value, value_length)), value_length_(value_length) {}

  ResultCode Run() {
    if (*next_ != u'@') return Fail(kCheckDigitMissingAt, next_);
    for (Advance(); *next_; Advance())
      if (ResultCode error = Token()) return error;
    // A formula of "@" alone gets here. The place is the last character, since next_ stands on the
    // terminating zero.
    if (depth_ == 0) return Fail(kCheckDigitUnderflow, next_ - 1);
    return stack_[depth_ - 1] == 0 ? ResultCode{kSuccess} : kCdnRejected;
  }

  const char16_t* error_place() const { return error_place_; }

 private:
  // Evaluates a token, and stops on its last character.
  ResultCode Token() {
    using Value = uint32_t;
    // clang-format off
    switch (*next_) {
      case u'(': return Operand(u')');
      case u'[': return Operand(u']');
      case u'{': return Operand(u'}');
      case u'D': return depth_ == 0 ? Fail(kCheckDigitUnderflow, next_) : Push(stack_[depth_ - 1]);
      case u'\\': return Unary(SumOfDigits);
      case u'~': return Unary([](Value a) { return ~a; });
      case u'+': return Binary([](Value a, Value b) { return a + b; });
      case u'-': return Binary([](Value a, Value b) { return a - b; });
      case u'*': return Binary([](Value a, Value b) { return a * b; });
      case u'/': return Binary(Quotient);
      case u'%': return Binary(Remainder);
      case u'&': return Binary([](Value a, Value b) { return a & b; });
      case u'|': return Binary([](Value a, Value b) { return a | b; });
      case u'^': return Binary([](Value a, Value b) { return a ^ b; });
      // Comparisons push 1 or 0. As 0 means a pass, a formula that ends in "#" accepts equal
      // values, and one that ends in "=" rejects them.
      case u'<': return Binary([](Value a, Value b) { return Signed(a) < Signed(b); });
      case u'>': return Binary([](Value a, Value b) { return Signed(a) > Signed(b); });
      case u'=': return Binary([](Value a, Value b) { return a == b; });
      case u'#': return Binary([](Value a, Value b) { return a != b; });
      default: return Fail(kCheckDigitCharacter, next_ + 1);
    }
    // clang-format on
  }

  // Round and square brackets hold a position in the value, counted from 1: round ones push the
  // digit there, square ones the character's code. Braces hold a constant, which may be negative.
  [[gnu::always_inline]] ResultCode Operand(char16_t closing) {
    const char16_t* inside = next_ + 1;
    Advance();
    bool is_negative = *next_ == u'-';
    if (is_negative) Advance();
    if (!platform::iswdigit(*next_)) return Fail(kCheckDigitNumeric, inside);
    uint32_t number = 0;
    bool has_wrapped = false;
    for (; platform::iswdigit(*next_); Advance()) {
      uint64_t grown = uint64_t{number} * 10 + (*next_ - u'0');
      number = static_cast<uint32_t>(grown);
      // A constant may wrap, so {4294967297} pushes 1. A position that has wrapped is refused
      // below, or it would point to an unrelated character.
      has_wrapped |= grown != number;
    }
    bool is_position = closing != u'}';
    if (is_position && (is_negative || has_wrapped || number == 0 || number > value_length_))
      return Fail(kCheckDigitRange, next_ - 1);
    if (*next_ != closing) return Fail(kCheckDigitCharacter, next_);

    if (!is_position) return Push(is_negative ? -number : number);
    // The position was checked against the stated length, but the text may be shorter. Positions
    // behind its end read as blanks: for "12" with a length of 5, [4] pushes the code of a blank
    // and (4) pushes -1.
    char16_t c = number <= value_.size() ? value_[number - 1] : kBlank;
    if (closing == u']') return Push(c);
    return Push(platform::iswdigit(c) ? uint32_t{c} - u'0' : kMinusOne);
  }

  template <class Operation>
  ResultCode Unary(Operation operation) {
    if (depth_ < 1) return Fail(kCheckDigitUnderflow, next_);
    stack_[depth_ - 1] = operation(stack_[depth_ - 1]);
    return kSuccess;
  }

  template <class Operation>
  ResultCode Binary(Operation operation) {
    if (depth_ < 2) return Fail(kCheckDigitUnderflow, next_);
    --depth_;
    // The operand pushed last is the right one: "{7}{2}-" gives 5.
    stack_[depth_ - 1] = operation(stack_[depth_ - 1], stack_[depth_]);
    return kSuccess;
  }

  ResultCode Push(uint32_t value) {
    if (depth_ == std::size(stack_)) return Fail(kCheckDigitOverflow, next_);
    stack_[depth_++] = value;
    return kSuccess;
  }

  // Goes to the next character that is no blank.
  void Advance() {
    // Must not be called on the terminating zero, as it steps before it looks. It stops at that
    // zero by itself.
    do ++next_;
    while (*next_ == kBlank);
  }

  ResultCode Fail(ResultCode error, const char16_t* place) {
    error_place_ = place;
    return error;
  }

  const char16_t* next_;
  // Has to be declared after next_, from which it is initialized. It stays at the start unless a
  // step fails, so a pass and a rejection both report index 0.
  const char16_t* error_place_ = next_;
  std::u16string_view value_;
  uint32_t value_length_;
  size_t depth_ = 0;
  uint32_t stack_[64];
};

}  // namespace

// An evaluation carries all its state: the module needs no block.
ResultCode CdnInitTaskF(uint32_t) { return kSuccess; }

ResultCode CdnExecCmdF(const char16_t* formula, const char16_t* value, uint32_t value_length,
                       uint32_t* error_index) {
  // Null is treated as an empty formula, which fails in Run for want of its "@".
  if (!formula) formula = u"";
  Evaluation evaluation(formula, value ? value : u"", value_length);
  ResultCode result = evaluation.Run();
  if (error_index) *error_index = static_cast<uint32_t>(evaluation.error_place() - formula);
  return result;
}
