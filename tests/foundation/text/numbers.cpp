#include "zqkrnl/strnum.h"

#include <gmock/gmock.h>

#include <cfloat>
#include <cmath>
#include <limits>
#include <random>
#include <string>

#include "tests/support/settings.h"
#include "tests/support/shown_boxes.h"

namespace {

using testing::ElementsAre, testing::HasSubstr;
using Text = std::u16string;

Text Number(double value, uint32_t decimals, bool significant = false, uint32_t length = 400) {
  std::u16string output(size_t{length} + 1, u'#');
  StrCnvDblToAsciiV(value, output.data(), decimals, length, significant);
  return output.c_str();
}

template <class Operation>
Text InPlace(Text text, Operation operation) {
  operation(text.data());
  return text.c_str();
}

TEST(NumberText, RoundsTheDecimalDigitsHalfUp) {
  struct Case {
    double value;
    uint32_t decimals;
    const char16_t* text;
  };
  for (const Case& c : {Case{2.5, 0, u"3"},
                        {0.125, 2, u"0.13"},
                        {1.005, 2, u"1"},  // the nearest double lies below
                        {19.996, 2, u"20"},
                        {0.1, 2, u"0.1"},
                        {1.0, 2, u"1"},
                        {-0.004, 2, u"0"},
                        {-0.01, 2, u"-0.01"},
                        {-0.0, 2, u"0"},
                        {0.99999, 4, u"1"},
                        {1e-17, 20, u"0.00000000000000001"},
                        {4e-18, 20, u"0"},
                        {5e-324, 20, u"0"},
                        {9007199254740993.0, 2, u"9007199254740992"},
                        {-1e22, 2, u"-10000000000000000000000"},
                        {std::numeric_limits<double>::infinity(), 2, u""},
                        {std::nan(""), 2, u""}})
    EXPECT_EQ(Number(c.value, c.decimals), c.text) << c.value;
  EXPECT_EQ(Number(-DBL_MAX, 2).size(), 310u);
}

TEST(NumberText, SignificantDigitsTellTheBinaryValue) {
  EXPECT_EQ(Number(0.1, 2, true), u"0.10000000000000001");
  EXPECT_EQ(Number(1234.1, 0, true), u"1234.0999999999999");
  EXPECT_EQ(Number(1e17, 0, true), u"100000000000000000");

  std::mt19937_64 random(1);
  std::uniform_real_distribution<double> values(1, 1e15);
  for (int i = 0; i < 10000; ++i) {
    double value = values(random);
    ASSERT_EQ(StrCnvAsciiToDblD(Number(value, 0, true).c_str()), value);
  }
}

TEST(NumberText, CompatibleProgramsGetElevenPlaces) {
  UseCompatibility(16);
  EXPECT_EQ(Number(0.1, 2, true), u"0.1");
  EXPECT_EQ(Number(1 / 3.0, 20), u"0.33333333333");
  EXPECT_EQ(Number(0.999999999999, 20), u"1");
}

TEST(NumberText, IsCutAtTheOutputsLength) {
  EXPECT_EQ(Number(123.456, 2, false, 3), u"123");
  EXPECT_EQ(Number(123.456, 2, false, 0), u"");
}

TEST(NumberText, ReadsUpToTheFirstForeignCharacter) {
  struct Case {
    const char16_t* text;
    double value;
  };
  for (const Case& c : {Case{u"1,5", 1}, Case{u"  -2.25e1", -22.5}, Case{u"12 kg", 12}, Case{u".5", 0.5},
                        Case{u"", 0}, Case{u"x1", 0}})
    EXPECT_EQ(StrCnvAsciiToDblD(c.text), c.value) << testing::PrintToString(Text(c.text));
}

TEST(NumberText, PadsWithZeros) {
  char16_t output[10];
  StrCnvNumToHexaZeroLPadV(255, 4, output);
  EXPECT_EQ(output, Text(u"00ff"));
  StrCnvNumToHexaZeroLPadV(0xDEADBEEF, 8, output);
  EXPECT_EQ(output, Text(u"deadbeef"));
  StrCnvNumToStrZeroLPadV(42, 5, output);
  EXPECT_EQ(output, Text(u"00042"));
  StrCnvNumToStrZeroLPadV(123456, 3, output);
  EXPECT_EQ(output, Text(u"456"));
  StrCnvNumToStrZeroLPadV(7, 12, output);
  EXPECT_EQ(output, Text(u"000000007"));
}

TEST(NumberText, KnowsIntegers) {
  for (const char16_t* text : {u"", u"-", u"  ", u"12", u"-12  "}) EXPECT_TRUE(StrIsIntegerB(text));
  for (const char16_t* text : {u"1 2", u" 1", u"1.0", u"--1", u"1a"}) EXPECT_FALSE(StrIsIntegerB(text));
}

TEST(NumberText, LosesTheZerosThatEndItsFraction) {
  struct Case {
    const char16_t *text, *shaved;
  };
  for (const Case& c :
       {Case{u"12.500", u"12.5"}, Case{u"12.000", u"12"}, Case{u"12.050", u"12.05"}, Case{u"1.50 kg", u"1.5"},
        Case{u"100", u"100"}, Case{u"5.", u"5"}, Case{u"1.5 x 10", u"1.5 x 10"}, Case{u"", u""}})
    EXPECT_EQ(InPlace(c.text, StrShaveTrailingZeroV), c.shaved);
}

TEST(NumberText, IsTidiedWithinItsBuffer) {
  struct Case {
    Text text, tidy;
  };
  for (const Case& c : {Case{u"  .500", u"0.5"}, Case{u" 12.50  ", u"12.5"}, Case{u".000", u"0"},
                        Case{u".25", u"0.2"}, Case{u"   ", u""}, Case{u"", u""}})
    EXPECT_EQ(InPlace(c.text,
                      [&](char16_t* text) { StrNormalizeNumV(text, static_cast<uint32_t>(c.text.size())); }),
              c.tidy);
}

TEST(NumberText, AMissingTextIsReportedWithItsPlace) {
  struct Case {
    int place;
    void (*call)();
  };
  ShownBoxes boxes;
  for (const Case& c : {Case{3, [] { EXPECT_FALSE(StrIsIntegerB(nullptr)); }},
                        {27, [] { StrCnvNumToHexaZeroLPadV(1, 1, nullptr); }},
                        {28, [] { StrCnvNumToStrZeroLPadV(1, 1, nullptr); }},
                        {29, [] { StrCnvDblToAsciiV(1, nullptr, 1, 1, false); }},
                        {30, [] { EXPECT_EQ(StrCnvAsciiToDblD(nullptr), 0.0); }},
                        {31, [] { StrIncDigitValV(nullptr); }},
                        {32, [] { StrDecAllDigitsV(nullptr); }},
                        {33, [] { StrIncLetterValV(nullptr); }},
                        {34, [] { StrDecAllLettersV(nullptr); }},
                        {35, [] { StrIncAlphaValV(nullptr); }},
                        {36, [] { StrDecAllLettersDigitsV(nullptr); }}}) {
    c.call();
    EXPECT_THAT(boxes.TakeTexts(),
                ElementsAre(HasSubstr("Module = STRCNV.\nCode = " + std::to_string(c.place) + "\n")));
  }
}

TEST(Counter, StepsFromTheRightAndKeepsTheLength) {
  struct Case {
    void (*step)(char16_t*);
    const char16_t *from, *to;
  };
  for (const Case& c : {Case{StrIncDigitValV, u"A0099 ", u"A0100 "},
                        {StrIncDigitValV, u"b-19", u"b-20"},
                        {StrIncDigitValV, u"999", u"000"},
                        {StrIncDigitValV, u"AB", u"AB"},
                        {StrDecAllDigitsV, u"A0100", u"A0099"},
                        {StrDecAllDigitsV, u"000", u"999"},
                        {StrIncLetterValV, u"az", u"BA"},
                        {StrIncLetterValV, u"a1z", u"B1A"},
                        {StrIncLetterValV, u"ZZ", u"AA"},
                        {StrIncLetterValV, u"aé", u"BA"},
                        {StrDecAllLettersV, u"B1a", u"A1Z"},
                        {StrDecAllLettersV, u"bé", u"bÈ"},
                        {StrIncAlphaValV, u"AZZ", u"B00"},
                        {StrIncAlphaValV, u"AZ9", u"AZA"},
                        {StrDecAllLettersDigitsV, u"B0", u"AZ"},
                        {StrDecAllLettersDigitsV, u"A", u"9"},
                        {StrDecAllLettersDigitsV, u"0-0", u"Z-Z"}})
    EXPECT_EQ(InPlace(c.from, c.step), c.to) << testing::PrintToString(Text(c.from));
}

}  // namespace
