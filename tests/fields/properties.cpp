#include "tests/fields/with_fields.h"

using testing::ElementsAre;
using testing::ElementsAreArray;

namespace {

using Properties = WithFields;

TEST_F(Properties, AnnounceTheirChanges) {
  _FldS* field = AddField({.type = kFldNumber});
  const std::vector<std::string> attributes = {"1233 F 3", "1245 F 2"};
  const struct {
    ResultCode (*change)(_FldS*);
    std::vector<std::string> events;
  } cases[] = {
      {[](_FldS* f) { return FldChgPromptF(f, u"Name"); }, {"1233 F 0", "1245 F 0"}},
      {[](_FldS* f) { return FldChgReportColTitle1F(f, u"A"); }, {"1245 F 3"}},
      {[](_FldS* f) { return FldChgReportColTitle2F(f, nullptr); }, {"1245 F 4"}},
      {[](_FldS* f) { return FldChgNumMaskF(f, u"###", false); }, {"1245 F 6"}},
      {[](_FldS* f) { return FldSetValRequiredF(f, true); }, {"1245 F 2"}},
      {[](_FldS* f) { return FldSetValRequiredF(f, true); }, {}},
      {[](_FldS* f) { return FldChgPrgVisibleFlagF(f, false); }, attributes},
      {[](_FldS* f) { return FldChgUserVisibleFlagF(f, false); }, attributes},
      {[](_FldS* f) { return FldSetSelStateF(f, false); }, attributes},
      {[](_FldS* f) { return FldSetFldAttrF(f, 0); }, attributes},
      {[](_FldS* f) { return FldSetCdnCmdF(f, u"@{0}"); }, {}},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(c.change(field), kSuccess);
    EXPECT_THAT(TakeEvents(), ElementsAreArray(c.events)) << &c - cases;
  }

  on_event_ = [](uint32_t, _FldS* changed, void*) { return FldDelFldF(changed); };
  EXPECT_EQ(FldChgPromptF(field, u"Last"), kSuccess);
  EXPECT_THAT(TakeEvents(), ElementsAre("1233 F 0")) << "nothing is said of a field that is gone";
  for (const auto& c : cases) EXPECT_EQ(c.change(field), kBadHandle);
}

TEST_F(Properties, HideAFieldForProgramOrUser) {
  _FldS* field = AddField({});
  uint32_t visible_for;
  FldChgUserVisibleFlagF(field, false);
  FldChgPrgVisibleFlagF(field, true);
  FldGetVisibleStateF(field, &visible_for);
  EXPECT_EQ(visible_for, kVisibleForProgram);
  EXPECT_FALSE(FldIsVisibleB(field) || FldIsSelectableB(field));
  EXPECT_TRUE(FldIsSearchableB(field));

  FldChgAllVisibleFlagF(field, kVisibleForUser);
  EXPECT_FALSE(FldIsVisibleB(field) || FldIsSearchableB(field));
  FldChgAllVisibleFlagF(field, kVisibleForUser | kVisibleForProgram);
  EXPECT_TRUE(FldIsSelectableB(field));
}

TEST_F(Properties, TellABlankValue) {
  _FldS* code =
      AddField({.name = u"CODE", .type = kFldFormattedString, .size = 5, .input_mask = u"_(##_)#.-#"});
  for (auto [text, blank] :
       {std::pair{u"(  ) -", true}, {u"(  )", true}, {u"", true}, {u"(  ) -7", false}, {u"-", false}}) {
    Type(code, text);
    EXPECT_EQ(FldIsValNullB(code), blank) << platform::Utf8(text);
    EXPECT_EQ(FldIsFmtValNullB(code, text), blank);
  }
  _FldS* raw = AddField({.name = u"RAW", .type = kFldRaw, .size = 5});
  raw->Value().Bytes()[4] = 1;
  EXPECT_FALSE(FldIsValNullB(raw));
}

TEST_F(Properties, FollowANewInputMask) {
  _FldS* field = AddField({.type = kFldUpperAlphanumeric, .input_mask = u"^a+$"});
  EXPECT_TRUE(FldMatchInputMaskB(field, u"AAA  "));
  EXPECT_FALSE(FldMatchInputMaskB(field, u"AB"));
  EXPECT_TRUE(FldMatchInputMaskB(field, u" "));
  EXPECT_EQ(FldChgStrMaskF(field, u"^ab$ "), kSuccess);
  EXPECT_TRUE(FldMatchInputMaskB(field, u"AB"));
  EXPECT_EQ(FldChgStrMaskF(field, u""), kSuccess);
  EXPECT_TRUE(FldMatchInputMaskB(field, u"?"));
}

TEST_F(Properties, LoseNoDigitToANewDisplayMask) {
  UseNumberLocale(u"$", u'.', u',');
  _FldS* field = AddField({.type = kFldDecimal, .decimals = 2, .display_mask = u"#,###.##"});
  Type(field, u"-1,234.50");
  EXPECT_EQ(FldChgNumMaskF(field, u"#,###,###.##", false), kBadParameter);
  const struct {
    const char16_t* mask;
    uint32_t size;
    const char* shown;
  } steps[] = {{u"#,###,###.##", 13, "-1,234.50"}, {u"####.##", 8, "-1234.50"}, {u"##.##", 8, "-1234.50"}};
  for (const auto& step : steps) {
    EXPECT_EQ(FldChgNumMaskF(field, step.mask, true), kSuccess);
    EXPECT_EQ(FldGetMaxValSizeU(field), step.size);
    EXPECT_EQ(platform::wcslen(field->value), step.size);
    EXPECT_EQ(Shown(field), step.shown);
  }
}

TEST_F(Properties, OfAGroupPassOverFieldsOutOfLine) {
  _FldS* outside = AddField({.name = u"OUT", .attributes = kAttrOutOfLine});
  EXPECT_TRUE(FldGrpHasNoLineFldB(u"G"));
  _FldS* inside = AddField({.name = u"IN"});
  Type(outside, u"x");
  EXPECT_FALSE(FldGrpIsAnyValChgB(u"G") || FldGrpHasNoLineFldB(u"G") ||
               FldGrpIsThisFlagSetInAnyFldB(u"G", 3));
  EXPECT_TRUE(FldGrpIsAnyValChgExceptB(u"G", inside));
  Type(inside, u"");
  EXPECT_TRUE(FldGrpIsAnyValChgB(u"G") && FldGrpHasOnlyDefValB(u"G") &&
              FldGrpIsThisFlagSetInAnyFldB(u"G", 3));
  EXPECT_FALSE(FldGrpIsAnyValChgExceptB(u"G", outside));
  Type(inside, u"y");
  EXPECT_FALSE(FldGrpHasOnlyDefValB(u"G"));
}

}  // namespace
