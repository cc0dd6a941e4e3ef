#include "zqkrnl/strquote.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "tests/support/instance.h"
#include "zqkrnl/mem.h"

namespace {

using std::u16string;

TEST(QuotedArguments, SeparatorsInQuotesDoNotSplit) {
  struct Case {
    const char16_t* text;
    std::vector<u16string> arguments;
  };
  const Case cases[] = {
      {u"x,\"y,z\",w", {u"x", u"\"y,z\"", u"w"}},
      {u"", {u""}},
      {u"alone", {u"alone"}},
      {u"a,,b,", {u"a", u"", u"b", u""}},
      {u"\"\",\"open, to the end", {u"\"\"", u"\"open, to the end"}},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(testing::PrintToString(u16string(c.text)));
    EXPECT_EQ(StrDquoteGetNbOfSubStrU(c.text, u","), c.arguments.size() - 1);
    char16_t buffer[32];
    for (uint32_t i = 0; i < c.arguments.size(); ++i) {
      EXPECT_EQ(StrDquoteExtractNArgF(c.text, u",", i, buffer, 31), 0);
      EXPECT_EQ(buffer, c.arguments[i]);
    }
    EXPECT_EQ(StrDquoteExtractNArgF(c.text, u",", static_cast<uint32_t>(c.arguments.size()), buffer, 31), -1);
  }
}

TEST(QuotedArguments, AnArgumentIsCutAtTheLengthOfItsBuffer) {
  char16_t buffer[5] = u"####";
  EXPECT_EQ(StrDquoteExtractNArgF(u"ABCDEF;x", u";", 0, buffer, 3), 0);
  EXPECT_EQ(u16string(buffer), u"ABC");
}

TEST(QuotedArguments, PositionsSkipQuotedParts) {
  EXPECT_EQ(StrDquoteFindSubStrPosI(u"a\",\"b,c", u","), 5);
  EXPECT_EQ(StrDquoteFindSubStrPosI(u"a::b", u"::"), 1);
  EXPECT_EQ(StrDquoteFindSubStrPosI(u"", u","), -1);
  EXPECT_EQ(StrDquoteFindSubStrPosI(u"a", u""), -1);
  EXPECT_EQ(StrDquoteGetNbOfSubStrU(u"a", u""), 0u);

  const char16_t* text = u"a\":\"b:c";
  EXPECT_EQ(StrDquoteFindChrPsz(text, u':') - text, 5);
  EXPECT_EQ(StrDquoteFindChrPsz(text, u'"') - text, 3) << "the quote that closes";
  EXPECT_EQ(StrDquoteFindChrPsz(text, u'x'), nullptr);
}

TEST(Parentheses, TheClosingOneIsFoundPastNestedAndQuotedOnes) {
  EXPECT_EQ(StrSQuoteFindMatchCloseParPosU(u"(a(b)')'c)d", 1), 10u);
  EXPECT_EQ(StrSQuoteFindMatchCloseParPosU(u"(a('it''s)')", 1), 12u) << "never closed: the length";
  EXPECT_EQ(StrSQuoteFindMatchCloseParPosU(u"()", 1), 2u);
  EXPECT_EQ(StrSQuoteFindMatchCloseParPosU(u"()", 99), 2u);
}

TEST(Keywords, CountWhereTheFlagsSay) {
  constexpr uint32_t kAll = 63, kInParenthesesToo = 55, kWord = kAfterWhiteSpace | kBeforeWhiteSpace;
  struct Case {
    const char16_t* text;
    uint32_t flags;
    int position;
  };
  const Case cases[] = {
      {u"SELECT a FROM t", kInParenthesesToo, 9},
      {u"select a from t", kInParenthesesToo, 9},
      {u"select a from t", kWord, -1},
      {u"FROM t", kInParenthesesToo, -1},
      {u"FROM t", kKeywordIgnoreCase, 0},
      {u"x FROM", kInParenthesesToo, -1},
      {u"x FROMy FROM\tz", kInParenthesesToo, 8},
      {u"x 'a FROM b' FROM t", kInParenthesesToo, 13},
      {u"x 'it''s FROM b' FROM t", kInParenthesesToo, 17},
      {u"x \"'a FROM b\" FROM t", kInParenthesesToo, 14},
      {u"x 'a FROM b' FROM t", kWord, 5},
      {u"x (SELECT FROM) FROM t", kAll, 16},
      {u"x (SELECT FROM ) FROM t", kInParenthesesToo, 10},
      {u") x (')' FROM y) FROM t", kAll, 17},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(testing::PrintToString(u16string(c.text)));
    const char16_t* found = StrFindKeywordPsz(c.text, 0, u"FROM", c.flags);
    EXPECT_EQ(found ? found - c.text : -1, c.position);
    const char16_t* end = StrFindKeywordPsz(c.text, 1, u"FROM", c.flags);
    EXPECT_EQ(end, found ? found + 4 : nullptr);
  }
}

TEST(Keywords, TheFirstOfSeveralWins) {
  const char16_t* text = u"a INTO b FROM c";
  uint32_t index = 9;
  EXPECT_EQ(StrFindFirstOfMultiKeywordPsz(text, 0, 2, &index, u"FROM", 55, u"INTO", 55), text + 2);
  EXPECT_EQ(index, 1u);
  EXPECT_EQ(StrFindFirstOfMultiKeywordPsz(text, 1, 2, &index, u"INTO", 55, u"INTO", 55), text + 6);
  EXPECT_EQ(index, 0u);
  EXPECT_EQ(StrFindFirstOfMultiKeywordPsz(text, 0, 3, &index, u"A", 32, u"B", 32, u"C", 32), nullptr);
  EXPECT_EQ(index, 2u);
  EXPECT_EQ(StrFindFirstOfMultiKeywordPsz(text, 0, 1, nullptr, u"FROM", 55), text + 9);
}

TEST(FindString, GoesOnFromTheSelection) {
  struct Case {
    const char16_t* text;
    uint32_t from, to;
    const char16_t* pattern;
    bool forward, case_sensitive, whole_word;
    int32_t position;
  };
  const Case cases[] = {
      {u"Abc abc", 0, 3, u"ABC", true, false, true, 4},   {u"Abc abc", 0, 1, u"ABC", true, false, true, 0},
      {u"Abc abc", 0, 3, u"ABC", true, true, false, -1},  {u"Abc abc", 4, 7, u"abc", false, false, false, 0},
      {u"Abc abc", 4, 7, u"abc", false, true, false, -1}, {u"Abc abc", 0, 3, u"abc", false, false, false, -1},
      {u"x, abc", 5, 6, u"abc", false, false, true, 3},   {u"abcd abc.", 0, 1, u"abc", true, false, true, 5},
      {u"x\nabc", 0, 1, u"abc", true, false, true, -1},   {u"abc", 1, 1, u"abc", true, false, false, -1},
      {u"abc", 7, 9, u"c", true, false, false, -1},       {u"abc", 3, 4, u"c", false, false, false, 2},
      {u"", 0, 1, u"c", false, false, false, -1},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(testing::PrintToString(u16string(c.text)) + " " + std::to_string(c.from));
    EXPECT_EQ(StrFindStringI(c.text, c.from, c.to, c.pattern, c.forward, c.case_sensitive, c.whole_word),
              c.position);
  }
}

TEST(Wildcards, MatchTheWholeText) {
  struct Case {
    const char16_t *text, *pattern;
    bool matches;
  };
  const Case cases[] = {
      {u"report.txt", u"*.txt", true},
      {u"report.txt", u"r**t", true},
      {u"report.txt", u"re*o*t*", true},
      {u"abc", u"a**d", false},
      {u"abc", u"ABC", false},
      {u"abc", u"abc", true},
      {u"", u"*", true},
      {u"", u"", true},
      {u"a", u"", false},
      {u"aba", u"ab*ba", false},
      {u"abab", u"*ab", true},
      {u"abcabd", u"*b*bd", true},
      {u"xabc", u"ab*", false},
      {u"abc", u"a*x*c", false},
  };
  for (const Case& c : cases) {
    EXPECT_EQ(StrFindWildCharStringB(c.text, c.pattern), c.matches)
        << testing::PrintToString(u16string(c.text)) << testing::PrintToString(u16string(c.pattern));
  }
}

using Split = WithInstance;

TEST_F(Split, GivesPartsInOneBlock) {
  struct Case {
    const char16_t* text;
    bool doubled_is_literal;
    std::vector<u16string> parts;
  };
  const Case cases[] = {
      {u"", false, {u""}},
      {u"a,,b", false, {u"a", u"", u"b"}},
      {u"a,,b", true, {u"a,b"}},
      {u",a,,,b,", true, {u"", u"a,", u"b", u""}},
  };
  for (const Case& c : cases) {
    uint32_t count = 0;
    char16_t** parts = StrSplitWithChrPpsz(c.text, u',', c.doubled_is_literal, &count);
    ASSERT_NE(parts, nullptr);
    EXPECT_EQ(std::vector<u16string>(parts, parts + count), c.parts);
    EXPECT_EQ(MemFreeF(parts), kSuccess);
  }
}

TEST(Rectangle, WrapsAtBlanksAndLineEnds) {
  struct Case {
    const char16_t* text;
    uint32_t width, lines;
    const char16_t* wrapped;
  };
  const Case cases[] = {
      {u"aaa bbb ccc", 7, 2, u"aaa bbb\rccc"},
      {u"aaa bbb ccc", 6, 3, u"aaa\rbbb\rccc"},
      {u"aaaa", 2, 2, u"aa\raa"},
      {u" aaaa", 3, 2, u" aa\raa"},
      {u"a\r\n\r\nb\n", 9, 3, u"a\r\rb\n"},
      {u"aaa \r\nbbb", 3, 2, u"aaa\rbbb"},
      {u"aaa\r", 3, 1, u"aaa\r"},
      {u"aaa ", 3, 1, u"aaa\r"},
      {u"ab", 0, 2, u"a\rb"},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(testing::PrintToString(u16string(c.text)));
    uint32_t size = 0;
    EXPECT_EQ(StrGetTxtRectHeightU(c.text, c.width, &size), c.lines);
    EXPECT_EQ(size, u16string(c.wrapped).size() + 1);
    u16string buffer(size + 1, u'#');
    StrFormatTxtRectV(c.text, buffer.data(), c.width, size);
    EXPECT_EQ(buffer, c.wrapped + u16string(1, 0) + u"#");
  }
  uint32_t size = 9;
  EXPECT_EQ(StrGetTxtRectHeightU(u"", 7, &size), 0u);
  EXPECT_EQ(size, 0u);
}

TEST(Rectangle, TakesALongTextWithoutLineEnds) {
  uint32_t size = 0;
  EXPECT_EQ(StrGetTxtRectHeightU(u16string(2'000'000, u'a').c_str(), 2, &size), 1'000'000u);
}

TEST(Rectangle, StopsAtTheEndOfTheBuffer) {
  u16string buffer(8, u'#');
  StrFormatTxtRectV(u"aaa bbb", buffer.data(), 3, 6);
  EXPECT_EQ(buffer.substr(6), u"##");
  EXPECT_EQ(u16string(buffer.c_str()), u"aaa\r");
}

}  // namespace
