/*
 * Pins down how KXDecimal rounds, overflows, converts, compares and stores itself. Values are
 * built from text or numbers, turned back into text or stored bytes, and compared with literals or
 * with arithmetic on 128-bit integers. Failures take the same path as results: a thrown KXDecError
 * becomes a text with its code, so one table can hold both. The randomized checks start from fixed
 * seeds, so a failure repeats, and draw digits in groups of eight, the width of one stored limb.
 */
#include "zqkrnl/kxdecimal.h"

#include <gmock/gmock.h>

#include <climits>
#include <cmath>
#include <random>
#include <vector>

#include "platform/code_page.h"

namespace {

using testing::ElementsAre;
using Bytes = std::vector<uint8_t>;

// Each char is widened on its own, so the text must be plain ASCII. `digits` counts all places and
// `decimals` those after the point: the default leaves eight whole digits.
KXDecimal Decimal(const std::string& text, uint32_t digits = 10, uint32_t decimals = 2) {
  return {digits, decimals, std::u16string(text.begin(), text.end()).c_str()};
}

std::string TextOf(const KXDecimal& value) { return platform::Utf8(value.ToStr()); }

// Returns the text of what `make` returns, or the code that it throws.
template <class Make>
std::string Outcome(Make make) {
  try {
    return TextOf(make());
  } catch (KXDecError error) {
    return "error " + std::to_string(error.code);
  }
}
// Being variadic, the macro lets commas through: those between constructor arguments, and the
// comma operator in `small.SetPrecV(5, 0), small`, which makes the change and then returns the
// object.
#define OUTCOME(...) Outcome([&] { return __VA_ARGS__; })

Bytes Saved(const KXDecimal& value) {
  // Without a buffer the call only tells the size; the second call must then write just as much.
  Bytes bytes(value.SaveToBufU(nullptr));
  EXPECT_EQ(value.SaveToBufU(bytes.data()), bytes.size());
  return bytes;
}
KXDecimal Loaded(const Bytes& bytes) {
  KXDecimal value(1, 0);
  value.LoadFromBufV(bytes.data(), static_cast<uint32_t>(bytes.size()));
  return value;
}

// Error 12 meets a malformed text or precision, 79 a value that does not fit. Halves round away
// from zero, and whole digits are counted after rounding: 999.5 becomes 1000, too long for three
// digits. A precision allows up to 64 digits on either side of the point. The text may bring 128
// decimals to be rounded off, but not 129.
TEST(DecimalClass, TextsAreRoundedAndChecked) {
  struct Case {
    std::string text;
    uint32_t digits, decimals;
    std::string outcome;
  };
  const std::string nines(64, '9');
  for (const Case& c : std::initializer_list<Case>{{"123.455", 10, 2, "123.46"},
                                                   {"-0.004", 10, 2, "0"},
                                                   {"-0.5", 1, 0, "-1"},
                                                   {"999.5", 3, 0, "error 79"},
                                                   {"99999999.999999995", 17, 8, "100000000"},
                                                   {"0.000000005", 8, 8, "0.00000001"},
                                                   {"0.000000000000000001", 20, 20, "0.000000000000000001"},
                                                   {"0.995", 2, 2, "error 79"},
                                                   {"  -007.50", 5, 2, "-7.5"},
                                                   {"1200", 4, 0, "1200"},
                                                   {"", 1, 0, "0"},
                                                   {"-", 1, 0, "0"},
                                                   {".", 1, 0, "0"},
                                                   {"+5", 5, 2, "error 12"},
                                                   {"1 ", 5, 2, "error 12"},
                                                   {"1.2.3", 5, 2, "error 12"},
                                                   {nines + "." + nines, 128, 64, nines + "." + nines},
                                                   {nines + "9", 128, 64, "error 79"},
                                                   {"." + nines + nines, 3, 2, "1"},
                                                   {"." + nines + nines + "9", 3, 2, "error 79"},
                                                   {"0", 0, 0, "error 12"},
                                                   {"0", 2, 3, "error 12"},
                                                   {"0", 65, 0, "error 12"},
                                                   {"0", 65, 65, "error 12"}})
    EXPECT_EQ(OUTCOME(Decimal(c.text, c.digits, c.decimals)), c.outcome) << c.text;
  // The cast picks the constructor that takes text; a bare nullptr would not say which one is
  // meant.
  EXPECT_EQ(OUTCOME(KXDecimal(5, 2, static_cast<const char16_t*>(nullptr))), "error 12");
}

TEST(DecimalClass, NumbersOfEveryTypeGoIn) {
  // The lowest numbers are the delicate ones, since their magnitude does not fit the signed type
  // they come in.
  EXPECT_EQ(TextOf({20, 0, INT_MIN}), "-2147483648");
  EXPECT_EQ(TextOf({20, 0, LLONG_MIN}), "-9223372036854775808");
  EXPECT_EQ(TextOf({20, 0, ULONG_MAX}), "18446744073709551615");
  EXPECT_EQ(TextOf({20, 0, short{0}}), "0");
  EXPECT_EQ(TextOf({2, 0, 123}), "123");  // an int is not checked yet
  // The same number as a long is checked at once: three whole digits do not fit into two.
  EXPECT_EQ(OUTCOME(KXDecimal(2, 0, 123L)), "error 79");
  // A double counts as the short decimal it is written as, not as its exact binary value. That
  // value differs from -0.1 in the 18th decimal, which 20 decimals would show, and for 1.005 it
  // lies just below, which would round to 1.
  EXPECT_EQ(TextOf({40, 20, -0.1}), "-0.1");
  EXPECT_EQ(TextOf({5, 2, 1.005}), "1.01");
  EXPECT_EQ(OUTCOME(KXDecimal(64, 0, -1.7e308)), "error 79");
  for (double value : {NAN, INFINITY, -INFINITY}) EXPECT_EQ(OUTCOME(KXDecimal(5, 2, value)), "error 12");
}

TEST(DecimalClass, NumbersComeOutCutOrAtTheirLimit) {
  // Braces refuse a narrowing conversion, so this needs a conversion to int itself and not one by
  // way of long. Fractions are cut towards zero, and numbers out of range stop at the limit of the
  // type.
  EXPECT_EQ(int{Decimal("-7.99")}, -7);
  EXPECT_EQ(int{Decimal("0.99")}, 0);
  EXPECT_EQ(int{Decimal("2147483648", 20)}, INT_MAX);
  EXPECT_EQ(long{Decimal("-2147483649", 20)}, -2147483649);
  EXPECT_EQ(static_cast<long long>(Decimal("-" + std::string(64, '9'), 64, 0)), LLONG_MIN);
  EXPECT_EQ(double{Decimal("-1234.56")}, -1234.56);
  std::u16string text = Decimal("-1.5");
  EXPECT_EQ(text, u"-1.5");

  char16_t buffer[4] = u"abc";
  EXPECT_EQ(std::u16string(Decimal("-1.25").ToPsz(buffer, 0)), u"abc");
  // The size includes the closing zero, so 4 leaves room for three characters, while 0 above
  // leaves the buffer as it was.
  EXPECT_EQ(std::u16string(Decimal("-1.25").ToPsz(buffer, 4)), u"-1.");
  EXPECT_EQ(Decimal("1").ToPsz(nullptr, 4), nullptr);
}

TEST(DecimalClass, ResultsTakeTheLeftPrecision) {
  // 1000 / 7 is rounded to the two decimals of `total`, the left operand, and the rounding stays:
  // 142.86 * 7 gives 1000.02. With `seven` on the left there is one digit and no decimals, so 8.5
  // becomes 9 and 1000.02 fails.
  KXDecimal total(12, 2, 1000), seven(1, 0, 7), share = total / seven;
  EXPECT_EQ(TextOf(share), "142.86");
  EXPECT_EQ(TextOf(share * seven), "1000.02");
  EXPECT_EQ(TextOf(share * seven - total), "0.02");
  EXPECT_EQ(OUTCOME(seven + Decimal("1.5")), "9");
  EXPECT_EQ(OUTCOME(seven * share), "error 79");
  EXPECT_EQ(OUTCOME(seven / Decimal("0")), "error 75");
  EXPECT_EQ(OUTCOME(Decimal(std::string(64, '9'), 128, 64) + Decimal("1")), "error 79");
}

TEST(DecimalClass, ModuloIsWhatWholeTimesLeave) {
  // The quotient must be cut to a whole number and not rounded: 2.99 / 3 is 0.9967, which two
  // decimals would turn into 1. The result takes the sign of the left operand: -7 is -3 * 2 - 1.
  for (auto [a, b, outcome] : {std::tuple{"10", "3", "1"},
                               {"5.5", "2", "1.5"},
                               {"2.99", "3", "2.99"},
                               {"123456789012345678901", "10000000019", "7777780238"},
                               {"-7", "2", "-1"},
                               {"7", "-2", "1"},
                               {"-6", "3", "0"},
                               {"1", "0", "error 75"}})
    EXPECT_EQ(Outcome([a = a, b = b] { return Decimal(a, 40) % Decimal(b, 40); }), outcome) << a;
}

TEST(DecimalClass, PartsAndSigns) {
  for (auto [text, whole, fraction, negated] : {std::tuple{"-12.25", "-12", "-0.25", "12.25"},
                                                {"-0.5", "0", "-0.5", "0.5"},
                                                {"-3", "-3", "0", "3"},
                                                {"0", "0", "0", "0"}}) {
    // IntV and FracV change the object in place, so each gets a copy of its own. Both parts keep
    // the sign, except that a zero part has none.
    KXDecimal a = Decimal(text), b = a;
    EXPECT_EQ(TextOf(-a), negated);
    a.IntV();
    b.FracV();
    EXPECT_EQ(TextOf(a), whole);
    EXPECT_EQ(TextOf(b), fraction);
    EXPECT_EQ(a.IsZeroB(), TextOf(a) == "0");
    EXPECT_EQ(b.IsNegativeB(), *fraction == '-');
  }
}

TEST(DecimalClass, AnArgumentMayBeTheObjectItself) {
  for (auto [operation, outcome] : {std::pair{&KXDecimal::AddV, "-3"},
                                    {&KXDecimal::SubV, "0"},
                                    {&KXDecimal::MulV, "2.25"},
                                    {&KXDecimal::DivV, "1"},
                                    {&KXDecimal::ModV, "0"}}) {
    // The object is also the argument here, so an operation that overwrites its digits before it
    // has finished reading them gives a wrong result.
    KXDecimal value = Decimal("-1.5");
    (value.*operation)(value);
    EXPECT_EQ(TextOf(value), outcome);
  }
}

TEST(DecimalClass, AssignmentLeavesRoundingToTheNextOperation) {
  KXDecimal small(4, 2), zero(1, 0);
  // Assignment takes over the digits but keeps the precision of 4 and 2; the sum below then rounds
  // to two decimals.
  small = Decimal("1.2345", 10, 4);
  EXPECT_EQ(TextOf(small), "1.2345");
  EXPECT_EQ(TextOf(small + zero), "1.23");
  small = Decimal("123456.78");
  EXPECT_EQ(OUTCOME(small += zero), "error 79");
  EXPECT_EQ(OUTCOME(small.SetPrecV(5, 0), small), "error 79");
  // Byte 1 holds the whole digits, still 4 - 2 = 2, so the refused SetPrecV left the precision
  // alone. The last line shows that the value survived too: its .78 is still there to round to .8.
  EXPECT_EQ(Saved(small)[1], 2);
  EXPECT_EQ(OUTCOME(small.SetPrecV(7, 1), small), "123456.8");
}

// Returns a number with limbs at their extremes, where carries run far and the quotient's limbs are guessed
// wrong.
std::string HardDigits(std::mt19937& random, uint32_t limbs) {
  const char* const hard[] = {"00000000", "00000001", "49999999", "50000000", "99999999"};
  std::string digits;
  // Each round adds exactly eight digits, three times in four from the list. A random group gets
  // 100,000,000 added and its leading 1 dropped, so that 42 becomes 00000042.
  for (uint32_t i = 0; i < limbs; ++i)
    digits +=
        random() % 4 ? hard[random() % 5] : std::to_string(100'000'000 + random() % 100'000'000).substr(1);
  return digits;
}

TEST(DecimalClass, AgreesWithScaledWholeNumbers) {
  auto text = [](__int128 units) {
    std::string digits;
    // At least ten digits are made, so that one is left before the nine decimals: -5 units become
    // -0.000000005.
    for (__int128 rest = units < 0 ? -units : units; rest > 0 || digits.size() < 10; rest /= 10)
      digits.insert(0, 1, static_cast<char>('0' + rest % 10));
    return (units < 0 ? "-" : "") + digits.insert(digits.size() - 9, ".");
  };
  auto decimal = [&](__int128 units) { return Decimal(text(units), 40, 9); };
  // Rounds halves away from zero by doubling first: for 5 / 2, 10 / 2 is 5, plus 1 is 6, and half
  // of that is 3; for 7 / 3, 14 / 3 is 4, then 5, then 2.
  auto divided = [](__int128 a, __int128 b) { return (2 * a / b + ((a < 0) != (b < 0) ? -1 : 1)) / 2; };
  std::mt19937 random(1);
  auto units = [&] {
    // A unit is the ninth decimal. Times 10, the hard groups fall exactly on the limbs; times -1,
    // they lie one digit across them.
    return __int128{std::stoll(HardDigits(random, 1 + random() % 2))} * (random() % 2 ? 10 : -1);
  };
  for (int i = 0; i < 10'000; ++i) {
    __int128 a = units(), b = units();
    SCOPED_TRACE(text(a) + " " + text(b));
    KXDecimal x = decimal(a), y = decimal(b);
    // Comparing the stored bytes also demands equal precision and one form for equal values, which
    // comparing texts would not.
    ASSERT_EQ(Saved(x + y), Saved(decimal(a + b)));
    ASSERT_EQ(Saved(x - y), Saved(decimal(a - b)));
    ASSERT_EQ(Saved(x * y), Saved(decimal(divided(a * b, 1'000'000'000))));
    // A product of units is a billion times too large and a quotient a billion times too small,
    // hence the scaling here and above. A zero divisor is skipped before either side divides.
    ASSERT_TRUE(b == 0 || Saved(x / y) == Saved(decimal(divided(a * 1'000'000'000, b))));
    ASSERT_THAT((std::array{x<y, x <= y, x == y, x != y, x >= y, x> y}),
                ElementsAre(a<b, a <= b, a == b, a != b, a >= b, a> b));
  }
}

TEST(DecimalClass, LongDivisionIsOffByHalfAUnitAtMost) {
  std::mt19937 random(2);
  for (int i = 0; i < 20'000; ++i) {
    KXDecimal a = Decimal(HardDigits(random, 1 + random() % 7), 64, 0);
    KXDecimal b = Decimal(HardDigits(random, 2 + random() % 4), 64, 0);
    if (b.IsZeroB()) continue;
    KXDecimal rest = a - a / b * b;
    // Without decimals the quotient is rounded to a whole number, halves upwards, so twice the
    // rest may equal -b but not b: 5 / 2 gives 3 and the rest -1.
    ASSERT_TRUE(-b <= rest + rest && rest + rest < b) << TextOf(a) << " " << TextOf(b);
  }
}

TEST(DecimalClass, TheStoredFormIsCheckedButNotRounded) {
  const Bytes stored = Saved(Decimal("-1.5"));
  // Sign and number of whole limbs, whole digits, decimals, then limbs of base 100,000,000 with
  // the low byte first: 1 and 0x02FAF080, which is 50,000,000 for the .5.
  EXPECT_THAT(stored, ElementsAre(0x81, 8, 2, 1, 0, 0, 0, 0x80, 0xF0, 0xFA, 0x02));
  EXPECT_THAT(Saved(Decimal("0")), ElementsAre(127, 8, 2));
  EXPECT_EQ(Saved(Loaded(stored)), stored);
  EXPECT_EQ(TextOf(Loaded({0, 1, 0, 5, 0, 0, 0})), "0.00000005");
  EXPECT_TRUE(Loaded({0x81, 1, 0, 0, 0, 0, 0, 0, 0, 0, 0}) == Decimal("0"));

  // In turn: three whole limbs where only two follow, 65 whole digits, 65 decimals, and a limb of
  // 6 * 2^24 + 1 = 100,663,297, beyond 99,999,999.
  for (auto [offset, byte] : {std::pair{0, 3}, {1, 65}, {2, 65}, {6, 6}}) {
    Bytes damaged = stored;
    damaged[offset] = static_cast<uint8_t>(byte);
    EXPECT_EQ(OUTCOME(Loaded(damaged)), "error 12") << offset;
  }
  for (size_t size : {0, 2, 6, 135}) EXPECT_EQ(OUTCOME(Loaded(Bytes(size))), "error 12") << size;

  // Three leading bytes and 32 limbs; the 135 bytes refused above would make 33.
  Bytes longest(131, 1);
  longest[0] = 127;
  EXPECT_EQ(TextOf(Loaded(longest)).size(), 256u);
  EXPECT_EQ(OUTCOME(Loaded(longest) / Loaded(longest)), "error 79");
}

}  // namespace
