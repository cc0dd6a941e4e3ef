#include "zqkrnl/strlang.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <string>
#include <vector>

#include "tests/support/instance.h"
#include "zqkrnl/mem.h"
#include "zqkrnl/prg.h"

namespace {

using std::u16string;

int32_t ByCode(const char16_t* a, const char16_t* b, bool ignore_case = false) {
  return StrLangAsciiCompareStrI(a, kToTerminator, b, kToTerminator, ignore_case);
}
int32_t InFrench(const char16_t* a, const char16_t* b, bool equivalence = false) {
  return StrLangCSAz243_4_1_CompareStrI(a, kToTerminator, b, kToTerminator, equivalence);
}

TEST(CodeOrder, GoesByStoredBytesAndThenByLength) {
  EXPECT_EQ(ByCode(u"abc", u"abd"), -1);
  EXPECT_EQ(ByCode(u"ab", u"abc"), -1);
  EXPECT_EQ(ByCode(u"", u""), 0);
  EXPECT_EQ(ByCode(u"\u0100", u"A"), -1) << "the low byte counts first";
  EXPECT_EQ(ByCode(u"ABC", u"abc"), -1);
  EXPECT_EQ(ByCode(u"ÉTÉ", u"été", true), 0);
  EXPECT_EQ(ByCode(u"ÉT", u"été", true), -1);
  EXPECT_EQ(StrLangAsciiCompareStrI(u"abcX", 3, u"abcY", 3, 0), 0) << "lengths end the texts";
}

TEST(FrenchOrder, SortsAsADictionaryDoes) {
  const std::vector<u16string> sorted = {
      u"",      u" ",    u"007",  u"7",    u"ab",   u"a-b",  u"ab-",     u"Ab",     u"adage", u"ae",
      u"æ",     u"aes",  u"cote", u"côte", u"coté", u"côté", u"Elan",    u"élan",   u"Élan",  u"nacre",
      u"Ñandu", u"ocre", u"oeuf", u"œuf",  u"Œuf",  u"ogre", u"strasse", u"straße", u"y",     u"ÿ",
  };
  std::vector<u16string> names = sorted;
  std::reverse(names.begin(), names.end());
  std::sort(names.begin(), names.end(),
            [](const u16string& a, const u16string& b) { return InFrench(a.c_str(), b.c_str()) < 0; });
  EXPECT_EQ(names, sorted);
}

TEST(FrenchOrder, PunctuationCountsLastByPositionThenCode) {
  EXPECT_EQ(InFrench(u"a-b", u"ab"), 1);
  EXPECT_EQ(InFrench(u"a-b", u"ab-"), -1) << "the earlier one first";
  EXPECT_EQ(InFrench(u"a-b", u"a+b"), 1);
  EXPECT_EQ(InFrench(u"a-b-", u"a-b"), 1);
  EXPECT_EQ(InFrench(u"a\u0141b", u"a\u0242b"), -1) << "low byte before high byte";
  EXPECT_EQ(InFrench(u"a-É", u"ae"), 1) << "an accent decides before punctuation";
}

TEST(FrenchOrder, EquivalentTextsDifferInAccentsCaseAndPunctuationOnly) {
  EXPECT_EQ(InFrench(u"élan", u"E-LAN!", true), 0);
  EXPECT_EQ(InFrench(u"Æsop", u"aesop", true), 0);
  EXPECT_EQ(InFrench(u"sœur", u"SOEUR", true), 0);
  EXPECT_EQ(InFrench(u"Νίκος-12", u"νίκος 12", true), 0) << "letters of other languages count as well";
  EXPECT_EQ(InFrench(u"Νίκος 12", u"Μαρία 12", true), 1);
  EXPECT_EQ(InFrench(u"", u"Μαρία", true), -1);
  EXPECT_EQ(InFrench(u"ß", u"s", true), 1);
  EXPECT_EQ(InFrench(u"élan", u"elans", true), -1);
}

TEST(FrenchOrder, TakesLongTextsWithoutMemory) {
  u16string a(100'000, u'é'), b = a;
  b.back() = u'è';
  EXPECT_EQ(InFrench(a.c_str(), b.c_str()), -1);
}

class ProgramOrder : public WithInstance {
 protected:
  static int32_t Compare(uint32_t flags) {
    return StrLangCmpStrI(u"é", kToTerminator, u"f", kToTerminator, flags);
  }
  static int32_t Sort(uint32_t sort_order) {
    return StrLangCmpStrUsingSortOrderI(u"é", kToTerminator, u"f", kToTerminator, sort_order);
  }
  static bool Find(const char16_t* a, const char16_t* b, uint32_t flags) {
    return StrLangIsStrEqvB(a, kToTerminator, b, kToTerminator, flags);
  }
};

TEST_F(ProgramOrder, FlagsNameAMethodAndTheProgramTheRest) {
  EXPECT_EQ(Compare(kCompareByDefault), 1) << "code order at first";
  EXPECT_EQ(Compare(kCompareByLanguage), 1) << "the program's language order is code order";
  PrgSetDefLangOrderF(2);
  EXPECT_EQ(Compare(kCompareByLanguage), -1);
  EXPECT_EQ(Compare(kCompareByDefault), 1);
  PrgSetDefSortMethodF(2);
  EXPECT_EQ(Compare(kCompareByDefault), -1);
  EXPECT_EQ(Compare(kCompareByCode), 1);
}

TEST_F(ProgramOrder, SortOrdersPreferCodeAndMayDescend) {
  PrgSetDefLangOrderF(2);
  EXPECT_EQ(Sort(kSortByLanguage), -1);
  EXPECT_EQ(Sort(kSortByLanguage | kSortDescending), 1);
  EXPECT_EQ(Sort(kSortByLanguage | kSortByCode), 1);
  EXPECT_EQ(Sort(kSortByCode | kSortDescending), -1);
  EXPECT_EQ(Sort(0), 1);
  EXPECT_EQ(StrLangCmpStrUsingSortOrderI(u"A", 1, u"a", 1, kSortByCode | kSortIgnoreCase), 0);
}

TEST_F(ProgramOrder, FindsEquivalentTextsUnderTheFindMethod) {
  EXPECT_FALSE(Find(u"Élan", u"elan", kCompareByLanguage)) << "the language order is code order";
  EXPECT_TRUE(Find(u"Élan", u"élan", kCompareIgnoreCase));
  PrgSetDefLangOrderF(2);
  EXPECT_TRUE(Find(u"Élan", u"elan", kCompareByLanguage));
  EXPECT_FALSE(Find(u"Élan", u"elan", kCompareByDefault));
  PrgSetDefFindMethodF(2);
  EXPECT_TRUE(Find(u"Élan", u"elan", kCompareByDefault));
  EXPECT_FALSE(Find(u"Élan", u"plan", kCompareByDefault));
}

struct Replacement {
  const char16_t* source;
  std::vector<const char16_t*> from, to;
  uint32_t size;
  const char16_t* result;
  ResultCode answer;
};

using ReplaceFromList = WithInstance;

TEST_F(ReplaceFromList, PutsWordsInThePlaceOfTags) {
  const Replacement cases[] = {
      {u"Le !group! et le !Group!", {u"!group!"}, {u"groupe"}, 100, u"Le groupe et le Groupe", kSuccess},
      {u"!E!tat", {u"!e!"}, {u"é"}, 100, u"État", kSuccess},
      {u"!Group!", {u"!group!"}, {u"1 groupe"}, 100, u"1 groupe", kSuccess},
      {u"abc", {u"ab", u"abc"}, {u"X", u"Y"}, 100, u"Xc", kSuccess},
      {u"a-b-c-", {u"-"}, {u""}, 100, u"abc", kSuccess},
      {u"ab a", {u"ab "}, {u"-"}, 100, u"-a", kSuccess},
      {u"aba", {u"abab"}, {u"-"}, 100, u"aba", kSuccess},
      {u"", {u"x"}, {u"y"}, 1, u"", kSuccess},
      {u"unchanged", {}, {}, 100, u"unchanged", kSuccess},
      {u"abcdef", {u"x"}, {u"y"}, 5, u"abcd", kDestinationFull},
      {u"ab!c", {u"!"}, {u"long"}, 6, u"ab", kDestinationFull},
      {u"ab!", {u"!"}, {u"long"}, 7, u"ablong", kSuccess},
      {u"abc", {u"b", u""}, {u"x", u"y"}, 100, u"", kBadParameter},
  };
  for (const Replacement& c : cases) {
    SCOPED_TRACE(testing::PrintToString(u16string(c.source)));
    u16string buffer(c.size + 1, u'#');
    EXPECT_EQ(StrReplaceFromListF(c.source, buffer.data(), c.size, c.from.data(), c.to.data(),
                                  static_cast<uint32_t>(c.from.size())),
              c.answer);
    EXPECT_EQ(u16string(buffer.c_str()), c.result);
    EXPECT_EQ(buffer[c.size], u'#');

    char16_t* block =
        StrReplaceFromListPsz(c.source, c.from.data(), c.to.data(), static_cast<uint32_t>(c.from.size()));
    EXPECT_EQ(block == nullptr, c.answer == kBadParameter);
    if (c.answer == kSuccess) {
      EXPECT_EQ(u16string(block), c.result);
    }
    if (block) MemFreeF(block);
  }
}

TEST_F(ReplaceFromList, WritesNothingWithoutRoom) {
  char16_t buffer[] = u"#";
  const char16_t* word = u"a";
  EXPECT_EQ(StrReplaceFromListF(u"a", buffer, 0, &word, &word, 1), kDestinationFull);
  EXPECT_EQ(buffer[0], u'#');
}

}  // namespace
