#include "zqkrnl/strpad.h"

#include <gmock/gmock.h>

#include <functional>
#include <string>
#include <vector>

#include "foundation/text/fixed_text.h"
#include "tests/support/instance.h"
#include "tests/support/shown_boxes.h"
#include "zqkrnl/mem.h"

namespace {

using testing::AllOf, testing::ElementsAre, testing::HasSubstr;
using Text = std::u16string;

// A buffer of exactly the given size, so that the sanitizers see every step beside it.
class Buffer {
 public:
  explicit Buffer(size_t size, const Text& text = u"") : units_(size, u'#') {
    if (size > 0) units_[text.copy(units_.data(), size - 1)] = 0;
  }
  operator char16_t*() { return units_.data(); }
  Text text() const {
    Text all(units_.begin(), units_.end());
    return all.substr(0, all.find(u'\0'));
  }

 private:
  std::vector<char16_t> units_;
};

// Returns what an operation that works in place makes of a text.
template <class Operation>
Text InPlace(const Text& text, Operation operation) {
  Buffer buffer(text.size() + 1, text);
  operation(buffer);
  return buffer.text();
}

TEST(PaddedText, LogicalLengthCountsWhatStandsBeforeTrailingBlanks) {
  for (uint32_t width = 0; width <= 140; ++width) {
    for (uint32_t length = 0; length <= width; ++length) {
      std::vector<char16_t> field(width, u' ');
      if (length > 0) field[length - 1] = length % 2 ? u'x' : u'\u2020';  // the dagger's bytes are blanks
      ASSERT_EQ(StrPadFastGetSizeU(field.data(), width), length) << "width " << width;
    }
  }
  for (auto& [text, length] : std::vector<std::pair<Text, uint32_t>>{
           {u"", 0}, {u"   ", 0}, {u"AB  ", 2}, {u" A", 2}, {u"A\t", 2}, {u"A\u00A0", 2}})
    EXPECT_EQ(StrPadGetSizeU(text.c_str()), length) << testing::PrintToString(text);
}

TEST(PaddedText, TrimsInPlace) {
  struct Case {
    Text text, right, to_one_blank, both;
  };
  for (const Case& c : {Case{u"", u"", u"", u""}, Case{u"   ", u"", u" ", u""},
                        Case{u"A  ", u"A", u"A", u"A"}, Case{u"  A B ", u"  A B", u"  A B", u"A B"}}) {
    uint32_t length = 99;
    EXPECT_EQ(InPlace(c.text, [&](auto& text) { length = StrTrimStrRightU(text); }), c.right);
    EXPECT_EQ(length, c.right.size());
    EXPECT_EQ(InPlace(c.text, [&](auto& text) { length = StrTrimToOneSpcU(text); }), c.to_one_blank);
    EXPECT_EQ(length, c.to_one_blank.size());
    EXPECT_EQ(InPlace(c.text, [](auto& text) { StrTrimStrV(text); }), c.both);
  }
  EXPECT_EQ(InPlace(u"A\r\n B\n\r\r\n", [](auto& text) { EXPECT_EQ(StrRemoveTrailingCrLfV(text), 5u); }),
            u"A\r\n B");
}

TEST(PaddedText, CopiesAreCutAtTheSize) {
  struct Case {
    Text source;
    uint32_t size;
    Text copy, upper;
    int32_t answer;
  };
  for (const Case& c : {Case{u"abcdé", 4, u"abc", u"ABC", -1}, Case{u"abcdé", 5, u"abcd", u"ABCD", -1},
                        Case{u"abcdé", 6, u"abcdé", u"ABCDÉ", 0}, Case{u"abcdé", 1, u"", u"", -1},
                        Case{u"", 1, u"", u"", 0}, Case{u"ab\U0001F600", 4, u"ab", u"AB", -1}}) {
    Buffer copy(c.size), upper(c.size), upper_too(c.size);
    EXPECT_EQ(StrNCopyF(c.source.c_str(), copy, c.size), c.answer);
    EXPECT_EQ(copy.text(), c.copy);
    EXPECT_EQ(StrNCopyToUpperF(c.source.c_str(), upper, c.size), c.answer);
    EXPECT_EQ(upper.text(), c.upper);
    char16_t* destination = upper_too;
    EXPECT_EQ(StrCnvToUpperPsz(c.source.c_str(), destination, c.size), destination);
    EXPECT_EQ(upper_too.text(), c.upper);
  }
}

TEST(PaddedText, CopiesWithoutTrailingBlanks) {
  Buffer ten(10), three(3), exact(3);
  EXPECT_EQ(StrNCopyRTrimU(u"AB   ", ten, 10), 2u);
  EXPECT_EQ(ten.text(), u"AB");
  EXPECT_EQ(StrNCopyRTrimU(u"A BCD  ", three, 3), 2u);
  EXPECT_EQ(three.text(), u"A ");
  EXPECT_EQ(StrCopyRTrimV(u"AB   ", exact), 2u);
  EXPECT_EQ(exact.text(), u"AB");
}

TEST(PaddedText, CopiesIntoPaddedFields) {
  struct Case {
    Text source;
    uint32_t size;
    Text field;
    int32_t answer;
  };
  for (const Case& c : {Case{u"AB", 6, u"AB   ", 0}, Case{u"", 4, u"   ", -1}, Case{u"ABCDE", 4, u"ABC", 0},
                        Case{u"AB", 1, u"", 0}}) {
    Buffer field(c.size);
    EXPECT_EQ(StrPadCopyStrF(c.source.c_str(), field, c.size), c.answer);
    EXPECT_EQ(field.text(), c.field);
  }
  for (const Case& c :
       {Case{u"A_B_C", 6, u"ABC  ", 0}, Case{u"A_B_C", 4, u"AB ", 0}, Case{u"___", 4, u"   ", 0}}) {
    Buffer field(c.size);
    EXPECT_EQ(StrPadCopyStrLessF(c.source.c_str(), field, c.size), c.answer);
    EXPECT_EQ(field.text(), c.field);
  }
  Buffer untouched(4, u"xyz");
  EXPECT_EQ(StrPadCopyStrLessF(u"", untouched, 4), -1);
  EXPECT_EQ(untouched.text(), u"xyz");

  Buffer in_place(6, u"AB");
  EXPECT_EQ(StrPadCopyStrF(in_place, in_place, 6), 0);
  EXPECT_EQ(in_place.text(), u"AB   ");
}

TEST(PaddedText, ComparesWithoutTrailingBlanks) {
  EXPECT_EQ(StrCmpStrRTrimF(u"AB  ", u"AB"), 0);
  EXPECT_EQ(StrCmpStrRTrimF(u"AB", u"ABC"), -1);
  EXPECT_EQ(StrCmpStrRTrimF(u"ABC", u"AB"), -1);
  EXPECT_EQ(StrCmpStrRTrimF(u"AC ", u"AB"), 1);
  EXPECT_EQ(StrCmpStrRTrimF(u"AB", u"A\u0142"), -1);
}

TEST(PaddedText, AppendsWithinTheSize) {
  struct Case {
    Text start, source;
    uint32_t size;
    Text result;
    bool cut;
  };
  for (const Case& c : {Case{u"ABC", u"DEF", 6, u"ABCDE", true}, Case{u"ABC", u"DEF", 7, u"ABCDEF", false},
                        Case{u"ABCDE", u"F", 6, u"ABCDE", true}, Case{u"ABCDE", u"", 6, u"ABCDE", false},
                        Case{u"", u"AB", 3, u"AB", false}}) {
    Buffer buffer(c.size, c.start);
    EXPECT_EQ(StrConcatToStrB(c.source.c_str(), buffer, c.size), c.cut);
    EXPECT_EQ(buffer.text(), c.result);
  }
}

TEST(PaddedText, JustifiesWithinTheFieldsWidth) {
  struct Case {
    Text field, left, right, centre;
  };
  for (const Case& c :
       {Case{u"AB   ", u"AB   ", u"   AB", u" AB  "}, Case{u"  AB ", u"AB   ", u"   AB", u" AB  "},
        Case{u"AB     ", u"AB     ", u"     AB", u"  AB   "}, Case{u"A    ", u"A    ", u"    A", u"  A  "},
        Case{u" A B", u"A B ", u" A B", u"A B "}, Case{u"   ", u"   ", u"   ", u"   "},
        Case{u"", u"", u"", u""}}) {
    EXPECT_EQ(InPlace(c.field, [](auto& field) { StrJustifyStrV(field, kJustifyLeft); }), c.left);
    EXPECT_EQ(InPlace(c.field, [](auto& field) { StrJustifyStrV(field, kJustifyRight); }), c.right);
    EXPECT_EQ(InPlace(c.field, [](auto& field) { StrJustifyStrV(field, kJustifyCentre); }), c.centre);
    EXPECT_EQ(InPlace(c.field, [](auto& field) { StrJustifyStrV(field, 4); }), c.field);
  }
}

TEST(PaddedText, EditsInsideAFieldWithoutChangingItsWidth) {
  // The bar after the field must stay.
  auto edited = [](const Text& field, auto operation) {
    return InPlace(field + u"|",
                   [&](char16_t* text) { operation(text, static_cast<uint32_t>(field.size())); });
  };
  EXPECT_EQ(edited(u"ABCD", [](auto* f, auto n) { StrPadRemoveOneChrV(f, n, 1); }), u"ACD |");
  EXPECT_EQ(edited(u"ABCD", [](auto* f, auto n) { StrPadRemoveOneChrV(f, n, 3); }), u"ABC |");
  EXPECT_EQ(edited(u"1 2  3  ", [](auto* f, auto n) { StrPadRemoveAllBlankV(f, n); }), u"123     |");
  EXPECT_EQ(edited(u"ABC", [](auto* f, auto n) { StrPadInsOneChrV(f, n, 1, u'X'); }), u"AXB|");
  EXPECT_EQ(edited(u"ABC", [](auto* f, auto n) { StrPadInsOneChrV(f, n, 3, u'X'); }), u"ABC|");
  EXPECT_EQ(edited(u"ABCD", [](auto* f, auto n) { StrPadBlankToEolV(f, n, 1); }), u"A   |");

  Buffer filled(6, u"ABCDE");
  EXPECT_EQ(StrFillSubStrWithBlankV(filled, 4, 2), 4u);
  EXPECT_EQ(filled.text(), u"AB  ");
  Buffer padded(5, u"AB"), cut(7, u"ABCDEF");
  StrPadRightV(padded, 4);
  EXPECT_EQ(padded.text(), u"AB  ");
  StrPadRightV(cut, 4);
  EXPECT_EQ(cut.text(), u"ABCD");
}

TEST(PaddedText, AMissingArgumentIsReportedWithItsPlace) {
  struct Case {
    int place;
    std::function<int64_t()> call;
    int64_t answer;
  };
  char16_t text[4] = u"abc";
  char16_t* none = nullptr;
  auto silent = [](auto call) { return [=] { return call(), 0; }; };
  ShownBoxes boxes;
  for (const Case& c : std::vector<Case>{{4, silent([=] { StrUpperStrV(none); }), 0},
                                         {5, silent([=] { StrLowerStrV(none); }), 0},
                                         {6, silent([=] { StrCnvToNameCaseV(none); }), 0},
                                         {8, [&] { return StrPadCopyStrF(none, text, 4); }, -1},
                                         {9, [&] { return StrPadCopyStrLessF(none, text, 4); }, -1},
                                         {10, [=] { return StrPadGetSizeU(none); }, 0},
                                         {11, [=] { return StrTrimToOneSpcU(none); }, 0},
                                         {12, [=] { return StrTrimStrRightU(none); }, 0},
                                         {13, [=] { return StrRemoveTrailingCrLfV(none); }, 0},
                                         {14, [&] { return StrNCopyF(none, text, 4); }, -1},
                                         {14, [&] { return StrNCopyF(u"x", text, 0); }, -1},
                                         {15, [&] { return StrNCopyToUpperF(none, text, 4); }, -1},
                                         {16, silent([=] { StrJustifyStrV(none, kJustifyLeft); }), 0},
                                         {17, silent([=] { StrPadRemoveOneChrV(none, 1, 0); }), 0},
                                         {18, silent([=] { StrPadRemoveAllBlankV(none, 1); }), 0},
                                         {20, silent([=] { StrPadInsOneChrV(none, 1, 0, u'x'); }), 0},
                                         {21, silent([=] { StrPadBlankToEolV(none, 1, 0); }), 0},
                                         {22, [=] { return StrFillSubStrWithBlankV(none, 1, 0); }, 0},
                                         {23, silent([=] { StrPadRightV(none, 1); }), 0},
                                         {24, [&] { return StrNCopyRTrimU(none, text, 4); }, 0},
                                         {24, [&] { return StrNCopyRTrimU(u"x", text, 0); }, 0},
                                         {25, [&] { return StrCopyRTrimV(none, text); }, 0},
                                         {26, silent([=] { StrTrimStrV(none); }), 0},
                                         {46, silent([&] { StrApplyCasePatternV(text, none); }), 0},
                                         {47, [&] { return StrCmpStrRTrimF(text, none); }, -1},
                                         {48, [&] { return StrCnvStrCrToCrLfF(none, &none); }, 12},
                                         {49, [&] { return StrCnvStrCrToCrLfF(text, nullptr); }, 12},
                                         {51, [&] { return StrConcatToStrB(none, text, 4); }, 1},
                                         {51, [=] { return StrCnvStrCrLfToBlankPsz(none) != nullptr; }, 0}}) {
    EXPECT_EQ(c.call(), c.answer) << "place " << c.place;
    EXPECT_THAT(boxes.TakeTexts(),
                ElementsAre(AllOf(HasSubstr("Module = STRCNV.\nCode = " + std::to_string(c.place) + "\n"),
                                  HasSubstr("Info = [12]"))));
  }
  EXPECT_TRUE(StrConcatToStrB(u"x", text, 0));
  EXPECT_THAT(boxes.TakeTexts(), ElementsAre(AllOf(HasSubstr("Code = 51\n"), HasSubstr("Info = [1]"))));
  EXPECT_EQ(text, Text(u"abc"));
}

TEST(Characters, CaseFollowsUnicode) {
  EXPECT_TRUE(StrIsDigitB(u'7'));
  EXPECT_FALSE(StrIsDigitB(u'\u0667'));
  EXPECT_TRUE(StrIsLetterB(u'é'));
  EXPECT_FALSE(StrIsLetterB(u'7'));
  EXPECT_EQ(InPlace(u"Łódź 7é", [](auto& text) { StrUpperStrV(text); }), u"ŁÓDŹ 7É");
  EXPECT_EQ(InPlace(u"ŁÓDŹ 7É", [](auto& text) { StrLowerStrV(text); }), u"łódź 7é");
  EXPECT_EQ(InPlace(u"jean-paul DUPONT", [](auto& text) { StrCnvToNameCaseV(text); }), u"Jean-Paul Dupont");
  EXPECT_EQ(InPlace(u"o'NEIL mc2", [](auto& text) { StrCnvToNameCaseV(text); }), u"O'Neil Mc2");
  EXPECT_EQ(InPlace(u"NGUYE\u0302\u0303N", [](auto& text) { StrCnvToNameCaseV(text); }),
            u"Nguye\u0302\u0303n");
  EXPECT_EQ(InPlace(u"dupont", [](auto& text) { StrApplyCasePatternV(text, u"DuP1"); }), u"DuPOnt");
  EXPECT_EQ(InPlace(u"a.b.c", [](auto& text) { EXPECT_EQ(StrReplaceAllChrU(text, u'.', u','), 2u); }),
            u"a,b,c");
}

TEST(LineEnds, BecomeBlanks) {
  EXPECT_EQ(InPlace(u"A\r\nB\n", [](auto& text) { StrCnvStrCrLfToBlankPsz(text); }), u"A  B ");
}

TEST(LineEnds, GetALineFeedBehindEveryCarriageReturn) {
  DataInstance instance;
  char16_t* converted = nullptr;
  ASSERT_EQ(StrCnvStrCrToCrLfF(u"A\rB\r\rC  ", &converted), kSuccess);
  EXPECT_EQ(Text(converted), u"A\r\nB\r\n\r\nC");
  EXPECT_EQ(MemFreeF(converted), kSuccess);
  for (const char16_t* text : {u"", u"  ", u"AB", u"A\nB"})
    EXPECT_EQ(StrCnvStrCrToCrLfF(text, &converted), kNotFound);
}

TEST(Ebcdic, ConvertsInBothDirections) {
  char bytes[8];
  StrCnvStrAnsiToEbcdicV("A1 \x92", bytes);
  EXPECT_STREQ(bytes, "\xC1\xF1\x40\x7D");
  StrCnvStrEbcdicToAnsiV("\xC1\x41\xF1\x04", bytes);
  EXPECT_STREQ(bytes, "A 1\xFF");

  std::string readable;
  for (char c = ' '; c <= '~'; ++c) readable += c;
  std::string there(readable.size() + 1, 0), back(readable.size() + 1, 0);
  StrCnvStrAnsiToEbcdicV(readable.c_str(), there.data());
  StrCnvStrEbcdicToAnsiV(there.c_str(), back.data());
  EXPECT_EQ(back.c_str(), readable);
}

}  // namespace
