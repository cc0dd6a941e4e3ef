#include <random>

#include "tests/rowsets/with_trees.h"
#include "zqkrnl/strlang.h"

namespace {

using FindingLines = WithTrees;

TEST_F(FindingLines, ByValuesWithoutSelectingAnything) {
  _GrpInstS* list =
      NewList({u"pen", u"Ink", u"pen", u"0123456789", u"old"}, kBound | kGinstKeepsDeletedLines);
  Delete(list, 1);
  Edit(list, 5, u"typed");
  _FldS* item = Field(u"LINE", u"ITEM");
  const struct {
    decltype(&GinstFindItemF) find;
    uint32_t start;
    const char16_t* value;
    uint32_t method, line;
  } cases[] = {{GinstFindItemF, 0, u"pen", kCompareByCode, 1},
               {GinstFindItemF, 2, u"pen  ", kCompareByCode, 3},
               {GinstFindItemF, 9, u"pen", kCompareByCode, 0},
               {GinstFindItemF, 0, u"ink", kCompareByCode, 0},
               {GinstFindItemF, 0, u"ink", kCompareByCode | kCompareIgnoreCase, 2},
               {GinstFindItemF, 0, u"typed", kCompareByCode, 5},
               {GinstFindItemF, 0, u"0123456789X", kCompareByCode, 0},
               {GinstFindUndelItemF, 0, u"pen", kCompareByCode, 3},
               {GinstFindUndelItemF, 2, u"Ink", kCompareByCode, 0},
               {GinstFindUndelItemF, 5, u"typed", kCompareByCode, 0}};
  for (const auto& c : cases) {
    uint32_t line = 99;
    EXPECT_EQ(c.find(list, c.start, 1, &item, &c.method, &c.value, false, false, false, &line),
              c.line ? kSuccess : kNotFound);
    EXPECT_EQ(line, c.line) << platform::Utf8(c.value);
  }
  EXPECT_EQ(GinstGetCurLineU(list), 5u);
  _FldS* foreign = Field(u"ORD", u"NAME");
  EXPECT_EQ(GinstFindItemF(list, 0, 1, &foreign, nullptr, &cases[0].value, true, false, false, nullptr),
            kBadParameter);
}

TEST_F(FindingLines, AValueThatTheFieldCannotHoldIsNoBlankOne) {
  _GrpInstS* list = NewList({u"a"}, kBound);
  _FldS* number = FldGrpGetNPrimKeyFldH(u"LINE", 1);
  FldClearValF(number);
  for (const char16_t* value : {u"", u"many", u"123456789012345678901234567890"}) {
    uint32_t line = 0;
    GinstFindItemF(list, 0, 1, &number, nullptr, &value, false, false, false, &line);
    EXPECT_EQ(line, *value ? 0u : 1u) << platform::Utf8(value);
  }
}

TEST_F(FindingLines, NumbersKeepSignAndPointUnderALanguage) {
  AddGroup(u"PRICE", u"PRICES", nullptr, nullptr, u"NAME");
  _FldS *plain = AddField({.group = u"PRICE", .name = u"PLAIN", .type = kFldDecimal, .decimals = 2}),
        *masked = AddField({.group = u"PRICE",
                            .name = u"MASKED",
                            .type = kFldDecimal,
                            .decimals = 2,
                            .display_mask = u"##,###.##"});
  _GrpInstS* list = GinstExCreateGInstH(u"PRICE", kHorizontalInstance, kBound, false, 0, 0, 0);
  for (const char16_t* number : {u"15", u"-15", u"1.5"}) {
    Append(list, u"any", number);
    FldChgValF(nullptr, plain, number, true);
  }
  PrgSetDefLangOrderF(2);
  const struct {
    _FldS* field;
    const char16_t* value;
    bool screen_form;
    uint32_t line;
  } cases[] = {{plain, u"-15", false, 2},   {plain, u"1.5", false, 3},
               {plain, u"+15.0", false, 1}, {plain, u"1.504", false, 0},
               {masked, u"-15", false, 2},  {masked, u"1.50", true, 3}};  // blanks before it do not count
  for (const auto& c : cases) {
    const uint32_t method = kCompareByLanguage;
    uint32_t line = 0;
    GinstFindItemF(list, 0, 1, &c.field, &method, &c.value, c.screen_form, false, false, &line);
    EXPECT_EQ(line, c.line) << platform::Utf8(c.value);
  }
}

TEST_F(FindingLines, ByKeySelectsTheLineAndItsInstance) {
  _GrpInstS* list = NewList({u"a", u"b", u"c"}, kBound | kGinstKeepsDeletedLines);
  Delete(list, 1);
  NewList({u"other"});
  const char16_t *one = u"1", *two = u"2";
  EXPECT_EQ(GinstFindItemUsingPKInUndelLineF(list, 0, &one, false, true, true, nullptr), kNotFound);
  EXPECT_EQ(GinstFindItemUsingPKF(list, 0, &two, false, true, true, nullptr), kSuccess);
  EXPECT_EQ(Value(u"LINE", u"ITEM"), "b");
}

TEST_F(FindingLines, UndeletedNumbersFollowEveryEdit) {
  _GrpInstS* list =
      NewList({u"a", u"b", u"c", u"d", u"e", u"f", u"g", u"h"}, kBound | kGinstKeepsDeletedLines);
  std::mt19937 random(3);
  const auto any_line = [&] { return 1 + static_cast<uint32_t>(random() % list->line_count); };
  for (int step = 0; step < 300; ++step) {
    Select(list, any_line());
    if (step % 3 == 0) GinstSetLineStateF(list, list->state == kLineDeleted ? kLineUnchanged : kLineDeleted);
    if (step % 3 == 1) GinstMoveLineF(list, any_line(), any_line());
    if (step % 50 == 2) Type(u"LINE", u"POS", Number(100 + step).c_str());
    GinstGetCurUndelLineU(list);
    std::vector<uint32_t> undeleted;
    for (uint32_t line = 1; line <= list->line_count; ++line) {
      if (GinstGetThisLineStateU(list, line) != kLineDeleted) undeleted.push_back(line);
    }
    const uint32_t line = any_line(), number = any_line();
    const auto found = std::ranges::find(undeleted, line);
    ASSERT_EQ(GinstCnvLineToUndelLineU(list, line),
              found == undeleted.end() ? 0 : found - undeleted.begin() + 1);
    ASSERT_EQ(GinstCnvUndelLineToLineU(list, number), number <= undeleted.size() ? undeleted[number - 1] : 0);
  }
}

}  // namespace
