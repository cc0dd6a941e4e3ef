#include "zqkrnl/masknum.h"

#include <gmock/gmock.h>

#include <string>

#include "platform/code_page.h"
#include "tests/support/instance.h"
#include "tests/support/settings.h"

namespace {

using Text = std::u16string;

class NumberMasks : public WithInstance {
 protected:
  NumberMasks() { UseAmerican(); }
  static void UseAmerican() { UseNumberLocale(u"$", u'.', u','); }
  static void UseDanish() { UseNumberLocale(u"kr", u',', u'.'); }
};

Text Wide(const std::string& text) { return {text.begin(), text.end()}; }

// Returns what `convert` writes into an output with exactly the room that the width promises, or its code.
template <class Convert>
std::string Output(uint32_t width, Convert convert) {
  std::vector<char16_t> output(width + 1, u'?');
  if (ResultCode result = convert(output.data())) return "error " + std::to_string(result);
  return platform::Utf8(output.data());
}

std::string Shown(const std::string& number, const std::string& mask, uint32_t width = 0) {
  if (width == 0) width = MaskComputeNumMaxSizeU(Wide(mask).c_str());
  return Output(width, [&](char16_t* output) {
    return MaskCnvNumToExtF(Wide(number).c_str(), output, Wide(mask).c_str(), width);
  });
}
std::string Read(const std::string& shown, uint32_t width, bool point = false) {
  return Output(width,
                [&](char16_t* out) { return MaskCnvNumToIntExF(Wide(shown).c_str(), out, width, point); });
}
std::string ReadStrictly(const std::string& shown, const char16_t* mask, uint32_t width, bool point = false) {
  return Output(
      width, [&](char16_t* out) { return MaskExCnvNumToIntF(Wide(shown).c_str(), out, width, mask, point); });
}
std::string Validated(const std::string& shown, uint32_t width) {
  return Output(width, [&](char16_t* output) { return MaskValidValueF(Wide(shown).c_str(), output, width); });
}

TEST_F(NumberMasks, AreMeasured) {
  UseDanish();
  for (auto [mask, size, decimals] : {std::tuple{u"###,###.##", 11u, 2u},
                                      {u",.##", 4, 2},
                                      {u"$$* ###", 6, 0},
                                      {u")#.#%", 6, 1},
                                      {u"#_a#._b-", 6, 0},
                                      {u"__", 2, 0}}) {
    uint32_t measured_size, measured_decimals;
    EXPECT_EQ(MaskGetAllSizeInfoF(mask, &measured_size, &measured_decimals), kSuccess);
    EXPECT_EQ(std::pair(measured_size, measured_decimals), std::pair(size, decimals)) << platform::Utf8(mask);
  }
  EXPECT_EQ(MaskComputeNumMaxSizeU(Text(79, u'#').c_str()), 80u);
  for (const Text& mask :
       std::initializer_list<Text>{u"(###)", u"##.#.#", u"ABC", u"#+#-", u"$#%", u"$$$#", u"#0", u"#_", u"",
                                   u"$,", Text(80, u'#'), Text(78, u'#') + u"_x"}) {
    EXPECT_EQ(MaskValidNumMaskF(mask.c_str()), kBadParameter) << platform::Utf8(mask);
    EXPECT_EQ(MaskComputeNumMaxSizeU(mask.c_str()), 0u);
  }
}

TEST_F(NumberMasks, ShowNumbersInTheLocale) {
  struct Case {
    std::string number, mask, american, danish = american;
  };
  for (const Case& c :
       std::initializer_list<Case>{{"1234567.891", "#,###,###.##$", "1,234,567.89$", "1.234.567,89kr"},
                                   {"1234.5", "###,###.##", "  1,234.50", "  1.234,50"},
                                   {"-1234.5", "###,###.##", "  -1,234.50", "  -1.234,50"},
                                   {"123", "#,###", "  123"},
                                   {"42", "+####", "  +42"},
                                   {"42", "####+", " 42+"},
                                   {"-42", "####-", " 42-"},
                                   {"4242", "####-", "4242 "},
                                   {"0.075", "##.##%", " 0.08%", " 0,08%"},
                                   {"-0.004", "#.##", "0.00", "0,00"},
                                   {"12.5", "$###.##", "  $12.50", "  kr12,50"},
                                   {"-123", "$###", "$-123", "kr-123"},
                                   {"-3.5", "$$*###.##", "$**-3.50", "kr**-3,50"},
                                   {"1", "*###-", "**1 "},
                                   {"-1234", "(#,###.##", "(1,234.00)", "(1.234,00)"},
                                   {"12", "(###", " 12 "},
                                   {"7", "%%###", "%   7"},
                                   {"12345.67", ",##_/###.#_ #_!", "12/,345.6 7!", "12/.345,6 7!"},
                                   {"5", "_<###._x", " <  5.", " <  5,"},
                                   {"99.999", "##.##", "error 38"},
                                   {"1x", "##", "error 33"}}) {
    UseAmerican();
    EXPECT_EQ(Shown(c.number, c.mask), c.american) << c.mask;
    UseDanish();
    EXPECT_EQ(Shown(c.number, c.mask), c.danish) << c.mask;
  }
}

TEST_F(NumberMasks, ShowWithinTheWidth) {
  UseDanish();
  EXPECT_EQ(Shown("1", "###", 3), "error 40");
  EXPECT_EQ(Shown("1", "$$###", 9), "kr      1");
  EXPECT_EQ(Shown("1", "#A", 9), "error 12");
  EXPECT_EQ(Shown("-1.5", " ", 6), "-1,5  ");
  EXPECT_EQ(Shown(" ", "###", 2), "  ");
  UseNumberLocale(u"", u',', 0);
  EXPECT_EQ(Shown("-1234", "$#,###"), " -1234");
}

TEST_F(NumberMasks, ShowThirtyTwoDigitsAndRefuseMore) {
  std::string mask = std::string(40, '#') + ".##", longest = "-" + std::string(30, '9') + ".99";
  EXPECT_EQ(Shown(longest, mask), std::string(10, ' ') + longest);
  EXPECT_EQ(Shown(longest + "5", mask), "error 38");
  EXPECT_EQ(Shown(std::string(31, '1'), mask), "error 38");
  EXPECT_EQ(Shown("1", "#." + std::string(33, '#')), "error 33");
}

TEST_F(NumberMasks, WhatIsShownReadsBackTheSame) {
  for (auto [currency, decimal, thousands] :
       {std::tuple{u"$", u'.', u','}, {u"kr", u',', u'.'}, {u"Rs.", u'.', u','}}) {
    UseNumberLocale(currency, decimal, thousands);
    for (auto [mask, largest, scale] : {std::tuple{"#,###,###.##$", 999'999'999, 100},
                                        {"+####", 9999, 1},
                                        {"####-", 9999, 1},
                                        {"##.##%", 9999, 100},
                                        {"$$*###.##", 99'999, 100},
                                        {"(#,###.##", 999'999, 100},
                                        {"%%###", 999, 1}}) {
      for (int magnitude = largest; magnitude >= 0; magnitude -= magnitude / 50 + 1) {
        for (int units : {magnitude, -magnitude}) {
          std::string number = platform::Utf8(platform::DoubleToText(static_cast<double>(units) / scale, 2));
          number.erase(number.find_last_not_of('0') + 1);
          if (number.back() == '.') number.pop_back();
          std::string shown = Shown(number, mask);
          number.resize(12, ' ');
          ASSERT_EQ(Read(shown, 12), number) << shown;
          ASSERT_EQ(ReadStrictly(shown, Wide(mask).c_str(), 12), number) << shown;
        }
      }
    }
  }
}

TEST_F(NumberMasks, LenientReadingSkipsWhatIsNoDigit) {
  UseDanish();
  EXPECT_EQ(Read("ca. 1.234,50-", 8), "-1234.5 ");
  EXPECT_EQ(Read("1,234.50", 8, true), "1234.5  ");
  EXPECT_EQ(Read("100,00", 4), "100 ");
  EXPECT_EQ(Read("-12345", 3), "-12");
  EXPECT_EQ(Read("-1", 0), "");
  char16_t text[] = u"(1.2.3";
  EXPECT_EQ(MaskCnvNumToIntF(text, text, 6), kInvalidCharacter);
  EXPECT_EQ(Text(text), u"-1.23 ");
  char16_t trailing[] = u"123-";
  EXPECT_EQ(MaskCnvNumToIntF(trailing, trailing, 4), kSuccess);
  EXPECT_EQ(Text(trailing), u"-123");
}

TEST_F(NumberMasks, StrictReadingRefusesWhatDoesNotBelong) {
  UseDanish();
  EXPECT_EQ(ReadStrictly(" 12,50-", nullptr, 9, true), "-12.50");
  EXPECT_EQ(ReadStrictly("12.50", u"", 9, true), "12.50");
  EXPECT_EQ(ReadStrictly("1.250", u"####", 6, true), "1250  ");
  EXPECT_EQ(ReadStrictly("1/2 kr", u"#_/#", 3), "12 ");
  for (const char* text : {"12.50", "1,2,3", "(1)", "1kr", "", "-"})
    EXPECT_EQ(ReadStrictly(text, nullptr, 9), "error 33") << text;
  for (const char* text : {"1k", "+1", "1,2,3", "kr"})
    EXPECT_EQ(ReadStrictly(text, u"###", 9), "error 33") << text;

  EXPECT_EQ(Validated("kr (1.234,50)", 8), "-1234.5 ");
  EXPECT_EQ(Validated("+5% $kr", 2), "5 ");
  for (const char* text : {"5 k", "**5", "1,2,3"}) EXPECT_EQ(Validated(text, 9), "error 33") << text;
}

TEST_F(NumberMasks, MissingArgumentsAreRefused) {
  char16_t text[9];
  uint32_t size;
  EXPECT_THAT(
      (std::vector{MaskValidNumMaskF(nullptr), MaskGetAllSizeInfoF(u"#", &size, nullptr),
                   MaskGetAllSizeInfoF(u"#", nullptr, &size), MaskCnvNumToExtF(nullptr, text, u"#", 8),
                   MaskCnvNumToExtF(u"1", nullptr, u"#", 8), MaskCnvNumToIntF(nullptr, text, 8),
                   MaskCnvNumToIntF(u"1", nullptr, 8), MaskValidValueF(nullptr, text, 8),
                   MaskValidValueF(u"1", nullptr, 8), MaskExCnvNumToIntF(nullptr, text, 8, u"#", false),
                   MaskExCnvNumToIntF(u"1", nullptr, 8, u"#", false)}),
      testing::Each(kBadParameter));
}

}  // namespace
