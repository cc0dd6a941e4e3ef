/*
 * Checks the functions that read a choice list, a single text of entries in the form
 * value=code:description, and convert between what the user sees and what the database holds.
 * Entries reads a list from front to back, while ToDb and ToScreen wrap the two conversions and
 * check the output of a failed one as well. Field types decide what an entry without a value
 * stands for and whether an answer may name several codes. Compatibility settings and the find
 * method change results between calls, so the order of steps matters in the tests that set them.
 */
#include "zqkrnl/choice.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <optional>
#include <random>
#include <string>
#include <vector>
#include "platform/text.h"

#include "tests/support/instance.h"
#include "tests/support/settings.h"
#include "tests/support/shown_boxes.h"
#include "zqkrnl/prg.h"

namespace {

using platform::Utf8;
using std::u16string;
using ChoiceList = WithInstance;

// Returns each entry as <value|code|description>, with the last bar only where there is a description.
u16string Entries(const char16_t* list, uint32_t length = 300) {
  u16string all;
  // Lengths passed to the functions leave out the terminating zero, so 300 needs 301 characters.
  char16_t value[301], code[301], description[301];
  uint32_t count = 0, kind;
  const char16_t* cursor = list;
  while ((kind = ChoiceGetNextChoiceF(&cursor, value, length, code, length, description, length)) !=
         kChoiceListEnd) {
    all += u"<" + u16string(value) + u"|" + code + (kind == kChoiceWithDescription ? u"|" : u"") +
           description + u">";
    ++count;
  }
  EXPECT_EQ(ChoiceGetNbOfChoiceU(list), count);
  return all;
}

template <auto Convert>
std::optional<u16string> Converted(const char16_t* list, uint32_t type, const char16_t* input,
                                   uint32_t length = 60, bool pad = false) {
  // The filler makes leftovers visible: a failed conversion must have cleared the output, or
  // filled it with blanks when padding was asked for.
  u16string output(length + 1, u'~');
  if (Convert(list, type, input, output.data(), length, pad) == 0) return output.c_str();
  EXPECT_EQ(u16string(output.c_str()), u16string(pad ? length : 0, u' '));
  return std::nullopt;
}
template <class... Arguments>
auto ToDb(Arguments... arguments) {
  return Converted<ChoiceCnvCodeToValF>(arguments...);
}
template <class... Arguments>
auto ToScreen(Arguments... arguments) {
  return Converted<ChoiceCnvValToCodeF>(arguments...);
}

TEST_F(ChoiceList, IsReadEntryByEntry) {
  const std::pair<const char16_t*, const char16_t*> cases[] = {
      {nullptr, u""},
      {u"   ", u""},
      {u"1=Y:Yes,2=N:No", u"<1|Y|Yes><2|N|No>"},
      {u" A \r\n B:x=y:z \rC:,  ", u"<|A><|B|x=y:z><|C|>"},
      {u",A,,", u"<|><|A><|>"},
      {u"1= Y", u"<1| Y>"},
      {u"Y=:2:Yes,1=N=::No,M=:", u"<|Y|Yes><1|N|No><|M>"},
      {uR"("a,b"=X:"say ""hi"", go ",5")", uR"(<a,b|X|say "hi", go><|5">)"},
      {uR"("a"b,"open, end)", u"<|a><|b><|open, end>"},
      {u"a=b=c", u"<a|b><|c>"},
  };
  for (auto [list, entries] : cases) EXPECT_EQ(Entries(list), entries);
  // Parts are cut to two characters and then lose trailing blanks: "a bc" becomes "a " and then
  // "a". Cutting does not lose the place in the list, as the next entry is still read.
  EXPECT_EQ(Entries(u"a bc=defg:hijk,l", 2), u"<a|de|hi><|l>");
}

TEST_F(ChoiceList, CutsLongPartsByTheSettingOfTheMoment) {
  const u16string part(300, u'x'), list = part + u":\"" + part + u"\",B";
  // The buffers would hold the 300 characters, so the limits of 240 and 80 come from the setting,
  // which is looked up anew after each change.
  for (auto [bits, kept] : {std::pair{0u, 240u}, {8u, 80u}}) {
    UseCompatibility(bits);
    u16string cut = part.substr(0, kept);
    EXPECT_EQ(Entries(list.c_str()), u"<|" + cut + u"|" + cut + u"><|B>");
  }
}

TEST_F(ChoiceList, HandsOutPaddedPartsAndImpliedValues) {
  const char16_t* list = u"A,B,C:Cee,9=D";
  char16_t text[5];
  // For the third entry, type 8 implies its position 3, type 19 its bit 1 << 2 = 4, and types 11
  // and 17 the code itself. Type 14 gives 2 here, while ChoiceCnvValToIndexU below finds a third
  // entry of that type under 3. A written value such as 9 wins for every type.
  const std::pair<uint32_t, const char16_t*> implied[] = {
      {8, u"3   "}, {14, u"2   "}, {19, u"4   "}, {11, u"C   "}, {17, u"C   "}};
  for (auto [type, value] : implied) {
    EXPECT_EQ(ChoiceFindNChoiceValF(list, type, 2, text, 4), 0);
    EXPECT_EQ(u16string(text), value);
    EXPECT_EQ(ChoiceFindNChoiceValF(list, type, 3, text, 4), 0);
    EXPECT_EQ(u16string(text), u"9   ");
  }
  EXPECT_EQ(ChoiceFindNChoiceValF(list, 8, 4, text, 4), -1);
  // A failed lookup still fills the output with blanks.
  EXPECT_EQ(u16string(text), u"    ");
  EXPECT_EQ(ChoiceFindNChoiceCodeF(list, 1, text, 4), 0);
  EXPECT_EQ(u16string(text), u"B   ");
  EXPECT_EQ(ChoiceFindNChoiceCodeF(list, kNoChoice, text, 4), -1);
  EXPECT_EQ(ChoiceFindNChoiceDescF(list, 2, text, 2), kChoiceWithDescription);
  EXPECT_EQ(u16string(text), u"Ce");
  EXPECT_EQ(ChoiceFindNChoiceDescF(list, 3, text, 4), kChoiceWithoutDescription);
  EXPECT_EQ(ChoiceFindNChoiceDescF(list, 4, text, 4), kChoiceListEnd);
}

TEST_F(ChoiceList, ValidatesTypedCodesAndGivesThemItsCase) {
  // The list holds an empty entry, yet a blank answer below is not valid.
  const char16_t* list = uR"(Abc,Été,"x,Y",5"Nail,,Z)";
  const struct {
    uint32_t type;
    const char16_t *typed, *valid_as;
  } cases[] = {
      {11, u"aBC  ", u"Abc  "}, {8, u"  \"éTÉ\"", u"  \"Été\""},
      {14, u"X,y", u"x,Y"},     {11, u"5\"nAIL", u"5\"Nail"},
      {11, u"ete", nullptr},    {11, u"Ab", nullptr},
      {11, u"  ", nullptr},     {17, u"abc, \"X,Y\"  ", u"abc, \"X,Y\"  "},
      {19, u"abc,q", nullptr},  {17, u"abc:d", nullptr},
  };
  for (auto& c : cases) {
    // A copy is needed because a valid code is rewritten in place in the list's case, keeping its
    // blanks and quotes. Types 17 and 19 accept several codes but leave the text as typed, and so
    // does any failure.
    u16string typed = c.typed;
    EXPECT_EQ(ChoiceIsCodeValidB(list, typed.data(), c.type), c.valid_as != nullptr) << Utf8(c.typed);
    EXPECT_EQ(typed, c.valid_as ? c.valid_as : c.typed);
  }
}

TEST_F(ChoiceList, TellsWhatIsChosen) {
  EXPECT_TRUE(ChoiceIsCodeInAnswerB(u"a:1,\"b,c\"  ", u"A:1 ", 17));
  EXPECT_TRUE(ChoiceIsCodeInAnswerB(u"a,\"b,c\"  ", u"B,C", 8));
  EXPECT_FALSE(ChoiceIsCodeInAnswerB(u"a,\"b,c\"", u"b", 19));
  // A blank code is not found even though the answer has an empty part.
  EXPECT_FALSE(ChoiceIsCodeInAnswerB(u"a,,b", u" ", 17));
  for (uint32_t index : {0u, 1u, 2u, 3u, kNoChoice}) {
    EXPECT_EQ(ChoiceIsChoiceSelectedB(u"A,B,C", 19, u"c,a ", index), index == 0 || index == 2);
    // With the same code twice in the list, just the first entry counts as selected.
    EXPECT_EQ(ChoiceIsChoiceSelectedB(u"A,B,B", 11, u"b ", index), index == 1);
    EXPECT_FALSE(ChoiceIsChoiceSelectedB(u"A,B,C", 11, u"x", index));
  }
}

TEST_F(ChoiceList, IsSearchedUnderTheFindMethod) {
  const char16_t* list = u"v=A:Côte,é=Été,Plain";
  char16_t part[kChoicePartLength + 1];
  EXPECT_EQ(ChoiceCnvValToIndexU(list, 11, u"É ", part, kCompareByCode), 1u);
  EXPECT_EQ(u16string(part), u"Été");
  EXPECT_EQ(ChoiceCnvValToIndexU(list, 14, u"3", nullptr, kCompareByCode), 2u);
  // Plain has no value of its own, so its code serves as the value. It is given back as typed,
  // without the trailing blank, or in capitals once compatibility bit 4 is set.
  EXPECT_EQ(ChoiceCnvCodeToIndexU(list, 11, u"pLAin ", part, kCompareByDefault), 2u);
  EXPECT_EQ(u16string(part), u"pLAin");
  UseCompatibility(4);
  EXPECT_EQ(ChoiceCnvCodeToIndexU(list, 11, u"pLAin ", part, kCompareByDefault), 2u);
  EXPECT_EQ(u16string(part), u"PLAIN");
  // Descriptions compare with case unless told otherwise, unlike the codes and values above. A
  // failed search empties the part.
  EXPECT_EQ(ChoiceCnvDescToIndexU(list, u"côte", part, kCompareByCode), kNoChoice);
  EXPECT_EQ(u16string(part), u"");
  EXPECT_EQ(ChoiceCnvDescToIndexU(list, u"côte", part, kCompareByCode | kCompareIgnoreCase), 0u);
  EXPECT_EQ(ChoiceCnvDescToIndexU(list, u"Plain", part, kCompareByCode), 2u);

  PrgSetDefLangOrderF(2);
  // kCompareByDefault follows the current find method, so the same call fails here and succeeds
  // once PrgSetDefFindMethodF has chosen the language comparison, for which e and é are alike.
  EXPECT_EQ(ChoiceCnvCodeToIndexU(list, 11, u"ete", nullptr, kCompareByDefault), kNoChoice);
  EXPECT_EQ(ChoiceCnvValToIndexU(list, 11, u"E", nullptr, kCompareByLanguage), 1u);
  PrgSetDefFindMethodF(kCompareByLanguage);
  EXPECT_EQ(ChoiceCnvCodeToIndexU(list, 11, u"ete", nullptr, kCompareByDefault), 1u);

  list = u"1=A+:é,-1=A-:e";
  EXPECT_EQ(ChoiceCnvCodeToIndexU(list, 11, u"a-", part, kCompareByLanguage), 1u) << "equal, not only alike";
  EXPECT_EQ(u16string(part), u"-1");
  EXPECT_EQ(ChoiceCnvValToIndexU(list, 11, u"-1", part, kCompareByLanguage), 1u);
  EXPECT_EQ(u16string(part), u"A-");
  EXPECT_EQ(ChoiceCnvDescToIndexU(list, u"e", nullptr, kCompareByLanguage), 1u);
}

// The search passes over entries without reading them.
TEST_F(ChoiceList, FindsTheCodeThatReadingEveryEntryFinds) {
  constexpr std::u16string_view kCharacters = u"aaAbb1,,,,==::\" \r\n";
  // The fixed seed makes a failing list come back on the next run. Lists have 0 to 23 characters,
  // with letters and separators repeated to get many short, empty and equal entries.
  std::mt19937 random(1);
  for (int round = 0; round < 20'000; ++round) {
    std::u16string list(random() % 24, 0);
    for (char16_t& c : list) c = kCharacters[random() % kCharacters.size()];
    std::vector<std::u16string> codes;
    char16_t code[kChoicePartLength + 1];
    for (const char16_t* cursor = list.c_str();
         ChoiceGetNextChoiceF(&cursor, nullptr, 0, code, kChoicePartLength, nullptr, 0) != kChoiceListEnd;)
      codes.push_back(code);
    std::vector<std::u16string> searched = codes;
    // This finds b in some lists through the ignored case and nothing in others, which covers the
    // result for a missing code.
    searched.push_back(u"B");
    for (const std::u16string& wanted : searched) {
      auto found = std::ranges::find_if(codes, [&](auto& one) { return platform::EqualNoCase(one, wanted); });
      ASSERT_EQ(ChoiceCnvCodeToIndexU(list.c_str(), kFldAlphanumericChoice, wanted.c_str(), nullptr,
                                      kCompareByCode),
                found == codes.end() ? kNoChoice : found - codes.begin())
          << platform::Utf8(wanted) << " in " << platform::Utf8(list);
    }
  }
}

TEST_F(ChoiceList, ConvertsBothWays) {
  const struct {
    const char16_t* list;
    uint32_t type;
    const char16_t *screen, *db;
  } cases[] = {
      {u"Y,N", 8, u"N", u"2"},
      {u"Y,N", 14, u"N", u"2"},
      {u"Y,no=N", 11, u"N", u"no"},
      {u"A,B,C", 19, u"A,C", u"5"},
      {u"8=A,B,C", 19, u"B,A", u"10"},
      {u"A,B,C", 19, u"", u"0"},
      {uR"(1=A,"x,y"="b,c",D)", 17, uR"(D,"b,c",A)", uR"(D,"x,y",1)"},
      {uR"("""q""",5")", 17, uR"("""q""",5")", uR"("""q""",5")"},
  };
  for (auto& c : cases) {
    EXPECT_EQ(ToDb(c.list, c.type, c.screen), c.db);
    EXPECT_EQ(ToScreen(c.list, c.type, c.db), c.screen);
  }
  EXPECT_EQ(ToDb(u"Y,N", 8, u"n  ", 3, true), u"2  ");
  EXPECT_EQ(ToDb(u"Red,5=Green,Blue", 17, u"bLUE,green,RED"), u"Blue,5,Red");
  EXPECT_EQ(ToDb(u"Y,N", 8, u"x", 3, true), std::nullopt);
  EXPECT_EQ(ToDb(u"A,B", 17, u"A,x"), std::nullopt);
  EXPECT_EQ(ToDb(u"A,B", 19, u"A,x"), std::nullopt);
  // The value 128 does not fit into two characters. The conversion fails instead of storing 12,
  // which would be the bits 8 and 4.
  for (uint32_t type : {8, 14, 19})
    EXPECT_EQ(ToDb(u"128=A", type, u"A", 2), std::nullopt) << "12 would name other entries";
  EXPECT_EQ(ToScreen(u"A,B", 17, u"A,x"), std::nullopt);
  // 5 contains bit 4, for which the list has no entry, so the whole conversion fails.
  EXPECT_EQ(ToScreen(u"A,B", 19, u"5"), std::nullopt);
  // Too little room is no failure in this direction: codes that do not fit are left out whole.
  // "A,Long" needs 6 characters, so 5 leaves just A.
  EXPECT_EQ(ToScreen(u"A,Long,C", 19, u"7", 5), u"A");
  EXPECT_EQ(ToScreen(u"A,Long,C", 19, u"7", 6), u"A,Long");

  // "top" is at index 31 and "again" at 32. Implied bits start over after 31, so "again" gets bit
  // 0 and the sum is 2147483648 + 1. On the way back bit 0 names the first entry that has it.
  u16string many = u"first" + u16string(31, u',') + u"top,again";
  EXPECT_EQ(ToDb(many.c_str(), 19, u"top,again"), u"2147483649");
  EXPECT_EQ(ToScreen(many.c_str(), 19, u"2147483649"), u"first,top");
}

TEST_F(ChoiceList, TakesNumbersOfThirtyTwoBitsAndNoMore) {
  std::u16string list = u"4294967296=Wide";
  for (int bit = 0; bit < 32; ++bit) list += platform::Utf16("," + std::to_string(1u << bit) + "=C");
  char16_t text[100];
  // Both spellings have bit 31 alone set, so the signed and the unsigned form name the same entry.
  for (const char16_t* highest : {u"2147483648", u"-2147483648"}) {
    EXPECT_EQ(ChoiceCnvValToCodeF(list.c_str(), kFldNumericMultipleChoice, highest, text, 99, false), 0);
    EXPECT_EQ(std::u16string(text), u"C");
  }
  // Cut to 32 bits, 4294967297 would be 1 and match an entry. Such values must be refused before
  // they lose their upper bits.
  for (const char16_t* beyond : {u"4294967297", u"-2147483649"})
    EXPECT_EQ(ChoiceCnvValToCodeF(list.c_str(), kFldNumericMultipleChoice, beyond, text, 99, false), -1);
  EXPECT_EQ(ChoiceCnvCodeToValF(list.c_str(), kFldNumericMultipleChoice, u"Wide", text, 99, false), -1);
}

TEST_F(ChoiceList, ReportsOtherFieldTypesAndBearsMissingArguments) {
  ShownBoxes boxes;
  char16_t code[] = u"A";
  // For a type without choices any code passes as valid, although the list lacks it, while both
  // conversions fail. Each of the three calls shows one box.
  EXPECT_TRUE(ChoiceIsCodeValidB(u"B", code, 9));
  EXPECT_EQ(ToDb(u"A", 9, u"A"), std::nullopt);
  EXPECT_EQ(ToScreen(u"A", 9, u"A"), std::nullopt);
  EXPECT_THAT(boxes.TakeTexts(),
              testing::AllOf(testing::SizeIs(3), testing::Each(testing::HasSubstr("Type=9"))));

  EXPECT_EQ(ChoiceGetNextChoiceF(nullptr, nullptr, 0, nullptr, 0, nullptr, 0), kChoiceListEnd);
  EXPECT_FALSE(ChoiceIsCodeValidB(u"A", nullptr, 11));
  EXPECT_FALSE(ChoiceIsCodeValidB(nullptr, code, 11));
  EXPECT_EQ(ChoiceCnvCodeToIndexU(u"A", 11, nullptr, nullptr, 0), kNoChoice);
  for (uint32_t type : {11, 17, 19}) {
    EXPECT_EQ(ChoiceCnvCodeToValF(u"A", type, code, nullptr, 9, true), -1);
    EXPECT_EQ(ChoiceCnvValToCodeF(u"A", type, nullptr, nullptr, 9, true), -1);
  }
}

}  // namespace
