#include "zqkrnl/maskstr.h"

#include <gtest/gtest.h>

#include <string>

#include "platform/code_page.h"

namespace {

using platform::Utf8;
using std::u16string;

constexpr uint32_t kUntouched = 99;

u16string Shown(const char16_t* mask, const char16_t* internal, bool both = false, uint32_t length = 40,
                ResultCode expected = kSuccess) {
  u16string output(length + 1, u'~');
  EXPECT_EQ(MaskCnvFmtStrToExtF(internal, output.data(), mask, length, both), expected);
  return output.c_str();
}

u16string Stored(const char16_t* mask, const char16_t* displayed, bool both = false, uint32_t length = 40,
                 ResultCode expected = kSuccess) {
  u16string output(length + 1, u'~');
  EXPECT_EQ(MaskCnvFmtStrToIntExF(displayed, output.data(), mask, length, both), expected);
  return output.c_str();
}

TEST(FormatMask, TellsWhereItsFirstBadPositionBegins) {
  for (const char16_t* mask : {u"", u"  ", u"AEL#?NP", u"<A>_x..", u"##_", u"##.", u"[]]", u"[a-c,x]", u"[,]",
                               u"[],a]", u"[a-zA-Z]", u"[\u0100-\u0200]"})
    EXPECT_EQ(MaskValidFmtMaskF(mask, nullptr), kSuccess) << Utf8(mask);
  const std::pair<const char16_t*, uint32_t> bad[] = {{u"##x", 2},    {u"#>x", 1},
                                                      {u"#>", 1},     {u"><#", 0},
                                                      {u"_x[a-]", 2}, {u"[ab]", 0},
                                                      {u"[c-a]", 0},  {u"#<[]", 1},
                                                      {u"[", 0},      {u"[a", 0},
                                                      {u"[a-", 0},    {u"[a,", 0},
                                                      {u"é", 0},      {u"[\u0200-\u0100]", 0}};
  for (auto [mask, place] : bad) {
    uint32_t index = kUntouched;
    EXPECT_EQ(MaskValidFmtMaskF(mask, &index), kBadParameter) << Utf8(mask);
    EXPECT_EQ(index, place) << Utf8(mask);
  }
}

TEST(FormatMask, ChecksEachClassAndSetsTheCase) {
  const struct {
    const char16_t *mask, *typed, *after;
    uint32_t error = 0, index = kUntouched;
  } cases[] = {
      {u"AAA", u"é7-", u"é7-", kMaskWantsLetterOrDigit, 2},
      {u"EE", u"zé", u"zé", kMaskWantsLetter, 1},
      {u"L", u"\U00010400", u"\U00010400", kMaskWantsLetter, 0},
      {u">LL#", u"a1b", u"A1b", kMaskWantsLetter, 1},
      {u">LL<L", u"ébÇ", u"Ébç"},
      {u">L<L", u"iI", u"Ii"},
      {u"##", u"1 ", u"1 ", kMaskWantsDigit, 1},
      {u"? N", u"   ", u"   ", kMaskWantsNonBlank, 2},
      {u"_-.-", u"-+", u"-+", kMaskWantsLiteral, 1},
      {u"#_", u"1 ", u"1 "},
      {u"PPP", u"\\'!", u"\\'!", kMaskWantsPunctuation, 2},
      {u"[A-C,x][A-C,x][A-C,x]", u"bXD", u"BxD", kMaskWantsSetMember, 2},
      {u"[]][ð-\u0400][ð-\u0400]", u"]ÿ\u0101", u"]ÿ\u0101", kMaskWantsSetMember, 2},
      {u">L", u"abc", u"Abc"},
      {u"#x", u"12", u"12", kBadParameter, 1},
  };
  for (auto& c : cases) {
    u16string text = c.typed;
    uint32_t index = kUntouched;
    EXPECT_EQ(MaskValidFmtStrF(c.mask, text.data(), &index), c.error) << Utf8(c.mask);
    EXPECT_EQ(index, c.index) << Utf8(c.mask);
    EXPECT_EQ(text, c.after);
  }
}

TEST(FormatMask, ServesAnInputLineForPostalCodes) {
  const char16_t* mask = u">L#>L_ #>L#";
  u16string line = Shown(mask, u"");
  int32_t caret = MaskGetFirstValidPosI(mask);
  for (char16_t key : u16string(u"hh2x1y4")) {
    if (MaskValidFmtChrF(mask, caret, &key) != 0) continue;
    line[caret] = key;
    caret = MaskFindNextValidPosI(mask, caret + 1, 7);
  }
  EXPECT_EQ(line, u"H2X 1Y4");
  EXPECT_EQ(MaskCnvFmtStrToIntF(line.data(), line.data(), mask, 6), kSuccess);
  EXPECT_EQ(u16string(line.c_str()), u"H2X1Y4");
}

TEST(FormatMask, ConvertsBetweenTheTwoForms) {
  EXPECT_EQ(Shown(u"###_-####", u"12"), u"12 -    ");
  EXPECT_EQ(Shown(u"#_-#", u"1234"), u"1-234");
  EXPECT_EQ(Shown(u"#_-#", u"1234", false, 2), u"1-");
  EXPECT_EQ(Shown(u".(###.)###", u"123456", true), u"(123)456");
  EXPECT_EQ(Shown(u".(###.)###", u"(123)456"), u"(123)456");
  EXPECT_EQ(Shown(u"#_-x#", u"1234", false, 40, kBadParameter), u"1-2");
  EXPECT_EQ(Shown(u"#_-x#", u"1", false, 40, kBadParameter), u"1-");

  EXPECT_EQ(Stored(u"#_-#", u"1x234"), u"1234");
  EXPECT_EQ(Stored(u"#_-#", u"1-234", false, 3), u"123");
  EXPECT_EQ(Stored(u".(#.)", u"(1)"), u"(1)");
  EXPECT_EQ(Stored(u".(#.)", u"(1)", true), u"1");
  EXPECT_EQ(Stored(u"#x#", u"123", false, 40, kBadParameter), u"12");

  char16_t part[4];
  EXPECT_EQ(MaskCnvFmtSubStrToIntF(u"12-34", part, u"##_-##", 1, 3), kSuccess);
  EXPECT_EQ(u16string(part), u"23");
  EXPECT_EQ(MaskCnvFmtSubStrToIntF(u"12", part, u"##_-##", 4, 3), kSuccess);
  EXPECT_EQ(u16string(part), u"");
  EXPECT_EQ(MaskCnvFmtSubStrToIntF(u"12-34", part, u"#x", 2, 3), kBadParameter);
  EXPECT_EQ(u16string(part), u"");
}

TEST(FormatMask, MakesTemplates) {
  char16_t text[10];
  EXPECT_EQ(MaskCnvFmtStrToPasswordF(text, u"###_-#./", 9, true, u'*'), kSuccess);
  EXPECT_EQ(u16string(text), u"***-*/*");
  EXPECT_EQ(MaskCnvFmtStrToPasswordF(text, u"###_-#./", 6, false, u'*'), kSuccess);
  EXPECT_EQ(u16string(text), u"***-**");
  EXPECT_EQ(MaskCnvFmtStrToPasswordF(text, u"_-x##", 9, false, u'*'), kBadParameter);
  EXPECT_EQ(u16string(text), u"-*");

  EXPECT_EQ(MaskExtractLiteralFromMaskF(u"#_-#./", text, 5, u'_'), kSuccess);
  EXPECT_EQ(u16string(text), u"_-_/");
  EXPECT_EQ(MaskExtractLiteralFromMaskF(u"#_-#./", text, 4, u'_'), kDestinationFull);
  EXPECT_EQ(u16string(text), u"_-_");
  EXPECT_EQ(MaskExtractLiteralFromMaskF(u"#x#", text, 5, u'_'), kSuccess);
  EXPECT_EQ(u16string(text), u"_");
}

TEST(FormatMask, GuidesTheCaret) {
  const char16_t* mask = u"##_-##";
  EXPECT_EQ(MaskIsLiteralF(mask, 2), 0);
  EXPECT_EQ(MaskIsLiteralF(mask, 3), 1);
  EXPECT_EQ(MaskIsLiteralF(mask, ~0u), 1);
  EXPECT_EQ(MaskIsLiteralF(u"x#", 1), -1);
  EXPECT_EQ(MaskComputeFmtLitSizeU(u"_(#.-#_)x_-"), 2u);
  EXPECT_EQ(MaskComputeMaskSizeU(u"_(>[a,b]#_)x#"), 4u);
  EXPECT_EQ(MaskGetFirstValidPosI(u"_(###"), 1);
  EXPECT_EQ(MaskGetFirstValidPosI(u"_(.)"), 2);
  EXPECT_EQ(MaskGetFirstValidPosI(u"_(x"), -1);
  EXPECT_EQ(MaskGetLastValidPosI(mask, 3), 1);
  EXPECT_EQ(MaskGetLastValidPosI(mask, 9), 4);
  EXPECT_EQ(MaskGetLastValidPosI(u"", 9), -1);
  EXPECT_EQ(MaskFindNextValidPosI(mask, 2, 10), 3);
  EXPECT_EQ(MaskFindNextValidPosI(mask, 5, 10), 5);
  EXPECT_EQ(MaskFindNextValidPosI(mask, 7, 10), 8);
  EXPECT_EQ(MaskFindNextValidPosI(mask, 12, 10), 5);
  EXPECT_EQ(MaskFindLastNonBlankPosI(mask, u"1 -  ", 5), 0);
  EXPECT_EQ(MaskFindLastNonBlankPosI(mask, u"1 -   x ", 20), 6);
  EXPECT_EQ(MaskFindLastNonBlankPosI(mask, u"  -  ", 5), -1);

  u16string text = u"12-3456";
  MaskDelSubStrV(mask, text.data(), 1, 3);
  EXPECT_EQ(text, u"1 - 456");
  MaskDelSubStrV(mask, text.data(), 6, ~0u);
  EXPECT_EQ(u16string(text.c_str()), u"1 - 45 ");
}

TEST(FormatMask, AnswersMissingArguments) {
  char16_t text[] = u"a";
  EXPECT_EQ(MaskValidFmtMaskF(nullptr, nullptr), kBadParameter);
  EXPECT_EQ(MaskValidFmtChrF(u"#", 0, nullptr), -1);
  EXPECT_EQ(MaskValidFmtStrF(u"#", nullptr, nullptr), kBadParameter);
  EXPECT_EQ(MaskValidFmtStrF(nullptr, text, nullptr), kSuccess);
  EXPECT_EQ(MaskCnvFmtStrToExtF(nullptr, text, u"#", 1, false), kBadParameter);
  EXPECT_EQ(MaskCnvFmtStrToIntF(text, nullptr, u"#", 1), kBadParameter);
  EXPECT_EQ(MaskCnvFmtSubStrToIntF(nullptr, text, u"#", 0, 1), kBadParameter);
  EXPECT_EQ(MaskCnvFmtStrToPasswordF(nullptr, u"#", 1, false, u'*'), kBadParameter);
  EXPECT_EQ(MaskExtractLiteralFromMaskF(u"#", nullptr, 2, u'_'), kBadParameter);
  EXPECT_EQ(MaskFindLastNonBlankPosI(u"#", nullptr, 1), -1);
  EXPECT_EQ(MaskIsLiteralF(nullptr, 0), 1);
  MaskDelSubStrV(u"#", nullptr, 0, 1);
}

}  // namespace
