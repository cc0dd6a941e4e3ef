/*
 * Checks packed decimals: reading and writing them as text, their stored form, rescaling,
 * comparison, the four operations and integer division. The tables work by building operands from
 * text, running an operation into a destination that already holds a number, and turning result
 * code, value and truncation flag into one string to compare. Decimals are freed with the
 * instance, so the helpers leave them alone. The random tests use fixed seeds and take
 * whole-number arithmetic as their measure.
 */
#include "zqkrnl/bcd.h"

#include <gmock/gmock.h>

#include <random>
#include <string>
#include <vector>

#include "fields/decimals/arithmetic.h"
#include "fields/decimals/packed_digits.h"
#include "platform/code_page.h"
#include "tests/support/instance.h"
#include "zqkrnl/mem.h"

namespace {

using testing::ElementsAre;
using Operation = ResultCode (*)(const Bcd*, const Bcd*, Bcd*, uint32_t*);

class Bcds : public WithInstance {};

std::u16string Wide(const std::string& text) { return {text.begin(), text.end()}; }

// Returns a decimal that is freed with the data instance.
Bcd* Decimal(const std::string& text, uint32_t precision = 32, uint32_t scale = 16) {
  return BcdCreateBcdH(Wide(text).c_str(), precision, scale);
}

std::string TextOf(const Bcd* decimal) {
  char16_t text[100];
  if (ResultCode result = BcdCnvBcdToStrF(decimal, text, 100)) return "error " + std::to_string(result);
  return text[0] == u' ' ? "null" : platform::Utf8(text);
}

// Returns the value, with "~" after it when digits were dropped, or the code of a failure.
std::string Outcome(ResultCode result, const Bcd* decimal, uint32_t truncated) {
  // Callers preset the flag to 7, so an operation that leaves it unset fails here, even when it
  // also returns an error.
  EXPECT_LE(truncated, 1u);
  if (result != kSuccess) return "error " + std::to_string(result);
  return TextOf(decimal) + (truncated ? "~" : "");
}

std::string Compute(Operation operation, const Bcd* a, const Bcd* b, uint32_t precision = 32,
                    uint32_t scale = 16) {
  Bcd* destination = Decimal("1", precision, scale);
  uint32_t truncated = 7;
  ResultCode result = operation(a, b, destination, &truncated);
  return Outcome(result, destination, truncated);
}

struct Calculation {
  std::string a, b, outcome;
};
void ExpectOutcomes(Operation operation, std::initializer_list<Calculation> calculations) {
  for (const Calculation& c : calculations)
    EXPECT_EQ(Compute(operation, Decimal(c.a), Decimal(c.b)), c.outcome) << c.a << ", " << c.b;
}

// Builds a third state beside a number and null: it prints as no text, copies as null, and is
// refused by arithmetic with error 12.
Bcd* EmptyDecimal() {
  const uint8_t digits[] = {0x20, 0};
  return BcdCreateBcdFromRawH(digits, 3, 1);
}

TEST_F(Bcds, TextsAreReadAndRoundedByTheFirstDroppedDigit) {
  struct Case {
    std::string text;
    uint32_t precision, scale;
    std::string outcome;
  };
  // Rounding looks at the first dropped digit alone: 12.3409 stays 12.34 because that digit is 0.
  // Digits before the point are counted as written, so 0012 overflows the three places that
  // precision 5 and scale 2 leave. Rounding can overflow too, as -99.95 would become -100.0. A
  // blank ends a whole number, but after a point other text is refused. Text may have 4096
  // characters, trailing blanks not counted.
  for (const Case& c : std::initializer_list<Case>{{"  -12.345 ", 5, 2, "-12.35~"},
                                                   {"12.344", 5, 2, "12.34~"},
                                                   {"12.3400", 5, 2, "12.34"},
                                                   {"12.3409", 5, 2, "12.34~"},
                                                   {"12.5", 2, 0, "13~"},
                                                   {"12.", 2, 0, "12"},
                                                   {"9.995", 5, 2, "10~"},
                                                   {"-99.95", 3, 1, "error 79"},
                                                   {"123", 4, 2, "error 79"},
                                                   {"0012", 5, 2, "error 79"},
                                                   {"12 kg", 5, 2, "12"},
                                                   {"1.5 kg", 5, 2, "error 14"},
                                                   {"1,5", 5, 2, "error 14"},
                                                   {"1.23x", 5, 2, "error 14"},
                                                   {"1.2.3", 5, 2, "error 14"},
                                                   {"+7", 5, 2, "7"},
                                                   {"-0.00", 5, 2, "0"},
                                                   {"-0.004", 5, 2, "0~"},
                                                   {"-0.5", 5, 2, "-0.5"},
                                                   {".7", 3, 0, "0~"},
                                                   {"", 5, 2, "null"},
                                                   {"   ", 5, 2, "null"},
                                                   {"-.05", 2, 2, "-.05"},
                                                   {".0", 2, 2, "0"},
                                                   {"0.5", 2, 2, "error 79"},
                                                   {"1." + std::string(4094, '0') + "  ", 5, 2, "1"},
                                                   {"1." + std::string(4095, '0'), 5, 2, "error 12"}}) {
    Bcd* decimal = Decimal(".1", c.precision, c.scale);
    uint32_t truncated = 7;
    ResultCode result = BcdCnvStrToBcdF(Wide(c.text).c_str(), decimal, &truncated);
    EXPECT_EQ(Outcome(result, decimal, truncated), c.outcome) << c.text;
    EXPECT_TRUE(result != kOverflow || TextOf(decimal) == "0") << c.text;
  }
}

TEST_F(Bcds, CreationKeepsAHandleOnlyForANumberOrAnOverflow) {
  uint32_t blocks = MemGetHeapInfoP()->blocks;
  EXPECT_EQ(Decimal("x", 5, 2), nullptr);
  EXPECT_EQ(Decimal("1", 0, 0), nullptr);
  EXPECT_EQ(Decimal("1", 2, 3), nullptr);
  EXPECT_EQ(BcdCreateBcdFromRawH(nullptr, 5, 2), nullptr);
  EXPECT_EQ(MemGetHeapInfoP()->blocks, blocks);
  // An overflow still yields a handle, holding 0, whereas bad text or a bad precision yields null
  // and leaves no block behind.
  EXPECT_EQ(TextOf(Decimal("1234", 5, 2)), "0");
  EXPECT_EQ(TextOf(BcdCreateBcdH(nullptr, 5, 2)), "null");
}

TEST_F(Bcds, TheWriterWantsTwoCharactersToSpare) {
  char16_t text[17];
  EXPECT_EQ(BcdCnvBcdToStrF(Decimal("1", 2, 0), text, 15), kBadParameter);
  // The buffer must hold the digits before trailing zeros are trimmed, the point and two more
  // characters. Fourteen digits need 14 + 1 + 2 = 17, even at scale 0; 1 at scale 12 needs 1 + 1 +
  // 12 + 2 = 16, and a minus sign makes that 17.
  EXPECT_EQ(BcdCnvBcdToStrF(Decimal("12345678901234", 14, 0), text, 16), kBufferTooShort);
  EXPECT_EQ(BcdCnvBcdToStrF(Decimal("12345678901234", 14, 0), text, 17), kSuccess);
  EXPECT_EQ(BcdCnvBcdToStrF(Decimal("1", 30, 12), text, 16), kSuccess);
  EXPECT_EQ(BcdCnvBcdToStrF(Decimal("-1", 30, 12), text, 16), kBufferTooShort);
  EXPECT_EQ(BcdCnvBcdToStrF(Decimal(""), text, 16), kSuccess);
  EXPECT_EQ(text, std::u16string(15, u' '));
  EXPECT_EQ(TextOf(EmptyDecimal()), "");
}

TEST_F(Bcds, TheBlockIsItsStoredForm) {
  Bcd* decimal = Decimal("-12.34", 4, 2);
  auto* start = reinterpret_cast<uint8_t*>(decimal);
  const std::vector<uint8_t> block(start, start + BcdGetBcdSizeU(decimal));
  // The digits start at offset 12, so the bytes from there are enough to rebuild the value once
  // precision and scale are given.
  EXPECT_THAT(block, ElementsAre(0x37, 1, 0, 0, 4, 0, 0, 0, 2, 0, 0, 0, 0x81, 0x23, 0x40, 0, 0, 0));
  EXPECT_EQ(BcdComputeBcdSizeU(4), 18u);
  EXPECT_EQ(BcdRawGetBcdSizeU(4), 3u);
  EXPECT_EQ(TextOf(BcdCreateBcdFromRawH(&block[12], 4, 2)), "-12.34");

  EXPECT_TRUE(IsWellFormedDecimal(block.data(), block.size()));
  for (size_t size : {0, 11, 17}) EXPECT_FALSE(IsWellFormedDecimal(block.data(), size));
  // Each pair changes one byte of a good block. Raising the byte at offset 8 from 2 to 5, for
  // instance, puts the scale above the precision of 4.
  for (auto [offset, byte] :
       {std::pair{0, 0x38}, {4, 0}, {4, 6}, {7, 0x80}, {8, 5}, {12, 0x0A}, {14, 0xA0}}) {
    std::vector<uint8_t> damaged = block;
    damaged[offset] = static_cast<uint8_t>(byte);
    EXPECT_FALSE(IsWellFormedDecimal(damaged.data(), damaged.size())) << offset;
  }
}

TEST_F(Bcds, CopiesKeepTheValue) {
  EXPECT_EQ(TextOf(BcdCreateBcdFromBcdH(Decimal(".5", 2, 2))), ".5");
  EXPECT_EQ(TextOf(BcdCreateBcdFromBcdH(Decimal("", 90, 80))), "null");
  EXPECT_EQ(TextOf(BcdCreateBcdFromBcdH(EmptyDecimal())), "null");
  EXPECT_EQ(TextOf(BcdCreateBcdFromBcdH(Decimal("1", 90, 60))), "1");
  // By the writer's count, 1 at scale 60 needs 64 characters and can be copied, while -1 needs 65
  // and gives no handle.
  EXPECT_EQ(BcdCreateBcdFromBcdH(Decimal("-1", 90, 60)), nullptr);
}

TEST_F(Bcds, RescalingLinesUpThePoints) {
  auto rescaled = [](const Bcd* source, uint32_t precision, uint32_t scale) {
    // Gives the one-operand conversion the shape of an Operation so that Compute can run it; the
    // second operand is ignored.
    auto rescale = [](const Bcd* a, const Bcd*, Bcd* to, uint32_t* flag) {
      return BcdCnvBcdToBcdF(a, to, flag);
    };
    return Compute(rescale, source, nullptr, precision, scale);
  };
  EXPECT_EQ(rescaled(Decimal("123.456", 6, 3), 4, 1), "123.5~");
  EXPECT_EQ(rescaled(Decimal("-123.456", 6, 3), 50, 20), "-123.456");
  EXPECT_EQ(rescaled(Decimal("123.456", 6, 3), 4, 3), "error 79");
  EXPECT_EQ(rescaled(Decimal("99.95", 6, 3), 3, 1), "error 79");
  EXPECT_EQ(rescaled(Decimal("-0.04", 3, 2), 2, 1), "0~");
  // The dropped 5 rounds up to a whole digit and the minus sign stays; -0.04 above rounds to 0 and
  // loses it.
  EXPECT_EQ(rescaled(Decimal("-.5", 1, 1), 1, 0), "-1~");
  EXPECT_EQ(rescaled(Decimal("1.009", 4, 3), 2, 1), "1~");
  EXPECT_EQ(rescaled(Decimal(""), 2, 1), "null");
  EXPECT_EQ(rescaled(EmptyDecimal(), 2, 1), "error 12");

  Bcd* same = Decimal("1.5");
  EXPECT_EQ(BcdCnvBcdToBcdF(same, same), kSuccess);
  EXPECT_EQ(TextOf(same), "1.5");
}

TEST_F(Bcds, SumsAndComparisonsAgreeWithWholeNumbers) {
  std::mt19937 random(1);
  auto amount = [&] { return static_cast<int>(random() % 2001) - 1000; };
  auto decimal = [](int quarters) {
    // Quarters have at most two decimals, so scale 2 holds them exactly and no sum is rounded; a ~
    // in the computed text would make the comparison fail.
    return Decimal(platform::Utf8(platform::DoubleToText(quarters / 4.0, 2)), 7, 2);
  };
  for (int i = 0; i < 2000; ++i) {
    // One round in ten has equal operands and one has opposite ones, so that results of zero are
    // reached often.
    int a = amount(), b = i % 10 == 0 ? a : i % 10 == 1 ? -a : amount();
    ASSERT_EQ(Compute(BcdAddBcdF, decimal(a), decimal(b)), TextOf(decimal(a + b)));
    ASSERT_EQ(Compute(BcdSubBcdF, decimal(a), decimal(b)), TextOf(decimal(a - b)));
    int32_t order;
    ASSERT_EQ(BcdCmpBcdF(decimal(a), decimal(b), &order), kSuccess);
    ASSERT_EQ(order, (a > b) - (a < b));
  }
}

TEST_F(Bcds, OperationsWorkInSixteenDigitsOnEitherSideOfThePoint) {
  // The sum has 17 digits before the point and is refused even though the destination could hold
  // it: the limit lies in the calculation.
  EXPECT_EQ(Compute(BcdAddBcdF, Decimal("9999999999999999"), Decimal("1"), 40, 0), "error 79");
  Bcd* large = Decimal("10000000000000000", 17, 0);
  EXPECT_EQ(Compute(BcdSubBcdF, large, large), "error 79");
  Bcd* fine = Decimal("0.00000000000000005", 20, 18);
  // Both operands are first rounded to 16 decimals, from 5 in the 17th place to 1 in the 16th, and
  // then added, which gives 2 where the exact sum would give 1. The flag stays 0.
  EXPECT_EQ(Compute(BcdAddBcdF, fine, fine), "0.0000000000000002");
  EXPECT_EQ(Compute(BcdAddBcdF, Decimal("1.004"), Decimal("0.001"), 5, 2), "1.01~");

  int32_t order = 7;
  EXPECT_EQ(BcdCmpBcdF(large, fine, &order), kOverflow);
  EXPECT_EQ(order, 7);
  EXPECT_EQ(BcdCmpBcdF(fine, Decimal("0.0000000000000001"), &order), kSuccess);
  EXPECT_EQ(order, 0);
}

TEST_F(Bcds, NullSpreadsAndEmptyIsRefused) {
  for (Operation operation : {BcdAddBcdF, BcdSubBcdF, BcdMulBcdF, BcdDivBcdF}) {
    // Null comes before the check for a zero divisor: null by 0 is null, not error 75.
    ExpectOutcomes(operation, {{"", "0", "null"}, {"1", "", "null"}});
    EXPECT_EQ(Compute(operation, Decimal("1"), EmptyDecimal()), "error 12");
  }
  int32_t order = 0;
  EXPECT_EQ(BcdCmpBcdF(Decimal(""), Decimal(""), &order), kSuccess);
  EXPECT_EQ(order, kBcdUnordered);
  EXPECT_EQ(BcdCmpBcdF(EmptyDecimal(), Decimal("1"), &order), kBadParameter);
}

TEST_F(Bcds, SignsAreSetNotInverted) {
  for (auto [text, negative, positive] :
       {std::tuple{"5", "-5", "5"}, {"-5", "-5", "5"}, {"0", "0", "0"}, {"", "null", "null"}}) {
    Bcd* decimal = Decimal(text);
    EXPECT_EQ(BcdNegValF(decimal), kSuccess);
    EXPECT_EQ(TextOf(decimal), negative);
    EXPECT_EQ(BcdAbsValF(decimal), kSuccess);
    EXPECT_EQ(TextOf(decimal), positive);
  }
}

TEST_F(Bcds, TheTransformsGiveTheProductOfPlainMultiplication) {
  std::mt19937 random(2);
  for (int round = 0; round < 20'000; ++round) {
    std::vector<uint8_t> u(1 + random() % kLongestFactor), v(1 + random() % kLongestFactor);
    for (auto* factor : {&u, &v})
      for (uint8_t& digit : *factor) digit = round % 4 == 0 ? 9 : random() % 10;
    std::vector<uint8_t> plain(u.size() + v.size()), product(plain.size());
    // Schoolbook multiplication with the most significant digit first. The loop header passes the
    // carry on: 9 by 9 gives 81, which leaves 1 in the last place and carries 8.
    for (size_t i = u.size(); i-- > 0;) {
      int carry = 0;
      for (size_t j = v.size(); j-- > 0; carry /= 10) {
        carry += plain[i + j + 1] + u[i] * v[j];
        plain[i + j + 1] = carry % 10;
      }
      // Plain assignment is enough, because the rows before this one reached down no further than
      // i + 1.
      plain[i] = static_cast<uint8_t>(carry);
    }
    ASSERT_EQ(BcdRawFftMulF(u, v, product), kSuccess);
    ASSERT_EQ(product, plain);
  }
}

TEST_F(Bcds, ProductsRoundByTheFirstDroppedDigitThatIsNotZero) {
  // Zeros among the dropped digits are passed over: a product with 0 in the 17th place and 7 in
  // the 18th is rounded up by the 7. A 5 as the deciding digit does not round up, as the last
  // product shows, with 5 and 9 in those places.
  ExpectOutcomes(BcdMulBcdF, {{"0.5", "0.5", "0.25"},
                              {"1.2", "-3", "-3.6"},
                              {"-2", "-3", "6"},
                              {"-2", "0", "0"},
                              {"99999999", "99999999", "9999999800000001"},
                              {"1000000000000000", "9", "9000000000000000"},
                              {"100000000", "100000000", "error 79"},
                              {"9999999999999999", "2", "error 79"},
                              {"1234567.89", "0.0725", "89506.172025"},
                              {"0.000000001", "0.000000007", "0.0000000000000001~"},
                              {"-0.0000000001", "0.0000000007", "-0.0000000000000001~"},
                              {"-0.00000001", "0.0000000059", "0~"}});
  EXPECT_EQ(Compute(BcdMulBcdF, Decimal("19.99", 4, 2), Decimal("0.0825", 5, 4), 12, 2), "1.65~");

  Bcd* square = Decimal("-1.5", 5, 2);
  EXPECT_EQ(BcdMulBcdF(square, square, square), kSuccess);
  EXPECT_EQ(TextOf(square), "2.25");
}

TEST_F(Bcds, QuotientsAreProductsWithTheReciprocal) {
  // 12 by 12 is marked as truncated because 1/12 has no end, whereas 1/4 and 1/8 do and leave no
  // mark. A dropped 6 rounds up and a dropped 5 does not, as 1 by 6 and 5 by 9 show.
  // 1000000000000000 by 0.2 overflows although the quotient, 5000000000000000, has sixteen digits.
  ExpectOutcomes(BcdDivBcdF, {{"12", "12", "1~"},
                              {"10", "4", "2.5"},
                              {"1000", "-8", "-125"},
                              {"1", "5", "0.2"},
                              {"0.07", "0.07", "1~"},
                              {"6", "3", "2~"},
                              {"22", "7", "3.1428571428571428~"},
                              {"1", "6", "0.1666666666666667~"},
                              {"5", "9", "0.5555555555555555~"},
                              {"-2", "-3", "0.6666666666666667~"},
                              {"0", "-3", "0"},
                              {"1", "0", "error 75"},
                              {"0", "0", "error 75"},
                              {"4999999999999999", "0.5", "error 79"},
                              {"1000000000000000", "0.2", "error 79"},
                              {"0.0000000000000001", "3", "0~"},
                              {"0.0000000000000009", "100", "0~"}});
}

TEST_F(Bcds, DivisionUndoesMultiplication) {
  std::mt19937 random(3);
  for (int i = 0; i < 5000; ++i) {
    // The products stay below 10 to the power of 14 and so within sixteen digits, and b is at
    // least 1, which rules out a zero divisor.
    uint64_t a = random() % 10'000'000, b = 1 + random() % (i % 2 ? 1000 : 10'000'000);
    Bcd* quotient = Decimal(std::to_string(a * b));
    ASSERT_EQ(BcdDivBcdF(quotient, Decimal(std::to_string(b)), quotient), kSuccess);
    ASSERT_EQ(TextOf(quotient), std::to_string(a)) << b;
  }
}

TEST_F(Bcds, IntegerDivisionCorrectsANegativeRemainderOnce) {
  // The results follow from cutting the quotient toward zero and, if the remainder is negative,
  // adding the divisor to it once and lowering the quotient by 1. -7 by 2 goes from -3 and -1 to
  // -4 and 1. With a negative divisor the same step takes -7 by -2 from 3 and -1 to 2 and -3.
  for (const Calculation& c : std::initializer_list<Calculation>{{"7", "2", "3 1"},
                                                                 {"-7", "2", "-4 1"},
                                                                 {"7", "-2", "-3 1"},
                                                                 {"-7", "-2", "2 -3"},
                                                                 {"6", "3", "2 0~"},
                                                                 {"1", "-2", "0 1"},
                                                                 {"7.5", "0.4", "18 0.3"},
                                                                 {"0", "5", "0 0"},
                                                                 {"", "5", "null null"},
                                                                 {"0", "0", "9 error 79"},
                                                                 {"1", "0", "9 error 75"},
                                                                 {"5000", "1", "0 error 79"}}) {
    // Starting the quotient at 9 shows whether a failure touched it: a zero divisor leaves the 9,
    // while 5000, too long for three digits, leaves 0.
    Bcd *quotient = Decimal("9", 3, 0), *remainder = Decimal("9");
    uint32_t truncated = 7;
    ResultCode result = BcdDivModBcdF(Decimal(c.a), Decimal(c.b), quotient, remainder, &truncated);
    EXPECT_EQ(TextOf(quotient) + " " + Outcome(result, remainder, truncated), c.outcome)
        << c.a << ", " << c.b;
  }
}

TEST_F(Bcds, InvalidHandlesAndMissingArgumentsAreRefused) {
  Bcd* good = Decimal("1");
  Bcd* overlong = Decimal("1");
  // Raises the precision far beyond what the block was made for, so that the header no longer
  // matches it.
  overlong->precision = 4000;
  auto* foreign = static_cast<Bcd*>(MemAllocP(64));
  Bcd* deleted = Decimal("1");
  ASSERT_EQ(BcdDeleteBcdF(deleted), kSuccess);
  char16_t text[40];
  int32_t order;
  for (Bcd* bad : {static_cast<Bcd*>(nullptr), deleted, foreign, overlong, reinterpret_cast<Bcd*>(16)}) {
    EXPECT_FALSE(BcdIsHndValidB(bad));
    EXPECT_EQ(BcdGetBcdSizeU(bad), 0u);
    EXPECT_EQ(BcdCreateBcdFromBcdH(bad), nullptr);
    std::vector<ResultCode> results = {BcdDeleteBcdF(bad),
                                       BcdCnvStrToBcdF(u"1", bad),
                                       BcdCnvBcdToStrF(bad, text, 40),
                                       BcdCnvBcdToBcdF(bad, good),
                                       BcdCnvBcdToBcdF(good, bad),
                                       BcdNegValF(bad),
                                       BcdAbsValF(bad),
                                       BcdCmpBcdF(bad, good, &order),
                                       BcdCmpBcdF(good, bad, &order),
                                       BcdDivModBcdF(good, good, bad, good),
                                       BcdDivModBcdF(good, good, good, bad)};
    for (Operation operation : {BcdAddBcdF, BcdSubBcdF, BcdMulBcdF, BcdDivBcdF})
      results.insert(results.end(), {operation(bad, good, good, nullptr), operation(good, bad, good, nullptr),
                                     operation(good, good, bad, nullptr)});
    EXPECT_THAT(results, testing::Each(kBadHandle));
  }
  // Having been the destination of many refused calls, it shows that handles are checked before
  // the result is written.
  EXPECT_EQ(TextOf(good), "1");

  uint8_t a[3], b[2];
  EXPECT_THAT((std::vector{BcdCnvBcdToStrF(good, nullptr, 40), BcdCmpBcdF(good, good, nullptr),
                           BcdRawCnvStrToBcdF(u"1", nullptr, 4, 2), BcdRawCnvStrToBcdF(u"1", a, 0, 0),
                           BcdRawCnvStrToBcdF(u"1", a, 4, 5), BcdRawCmpBcdF(a, 4, 2, nullptr, 2, 1, &order)}),
              testing::Each(kBadParameter));
  // The raw form has no header, so the arrays have the bare digit sizes. The two scales are lined
  // up for the comparison, and -1.25 is greater than -1.3.
  ASSERT_EQ(BcdRawCnvStrToBcdF(u"-1.25", a, 4, 2), kSuccess);
  ASSERT_EQ(BcdRawCnvStrToBcdF(u"-1.3", b, 2, 1), kSuccess);
  EXPECT_EQ(BcdRawCmpBcdF(a, 4, 2, b, 2, 1, &order), kSuccess);
  EXPECT_EQ(order, 1);
}

TEST_F(Bcds, TheRemainderOfALongNumberStaysBelowTheDivisor) {
  for (int64_t divisor : {3, 7, 97}) {
    for (int64_t start : {9999999999999999, 996373325051447, -9999999999999000}) {
      // A hundred dividends in a row reach every possible remainder, even of 97.
      for (int64_t a = start; a > start - 100; --a) {
        // The % operator takes the sign of the dividend, so the divisor is added and % applied
        // again to get a rest from 0 to divisor - 1: for -7 and 3, -1 becomes 2.
        const int64_t rest = (a % divisor + divisor) % divisor;
        Bcd *quotient = Decimal("0"), *remainder = Decimal("0");
        BcdDivModBcdF(Decimal(std::to_string(a)), Decimal(std::to_string(divisor)), quotient, remainder,
                      nullptr);
        ASSERT_EQ(TextOf(quotient) + " " + TextOf(remainder),
                  std::to_string((a - rest) / divisor) + " " + std::to_string(rest))
            << a << " by " << divisor;
      }
    }
  }
}

}  // namespace
