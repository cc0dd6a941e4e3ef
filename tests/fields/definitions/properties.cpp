#include "platform/failure_plan.h"
#include "tests/fields/with_fields.h"
#include "zqkrnl/fldcnv.h"
#include "zqkrnl/fldval.h"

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

TEST_F(Properties, AnnounceNoLabelThatWasLostButTheFirstTitle) {
  _FldS* field = AddField({.prompt = u"Name"});
  const std::u16string label(100'000, u'x');
  platform::PlanFailure({platform::Operation::kHeap});
  for (auto change : {FldChgPromptF, FldChgReportColTitle1F, FldChgReportColTitle2F})
    EXPECT_EQ(change(field, label.c_str()), kOutOfMemory);
  platform::ClearFailurePlan();
  EXPECT_EQ(field->texts[kPromptText], nullptr);
  EXPECT_THAT(TakeEvents(), ElementsAre("1245 F 3"));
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
  raw->NewValue().Bytes()[4] = 1;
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

  field = AddField({.name = u"SMALL", .type = kFldNumber, .size = 4, .display_mask = u"###,###"});
  Type(field, u"123,456");
  EXPECT_EQ(FldChgNumMaskF(field, u"", true), kSuccess);
  EXPECT_EQ(Shown(field), "123,456");
}

TEST_F(Properties, ThatChangeUnderAValueLeaveWhatIsStored) {
  UseNumberLocale(u"$", u'.', u',');
  const NewField zip = {.type = kFldFormattedString, .size = 7, .input_mask = u"#####"};
  const struct {
    NewField field;
    std::u16string_view typed;  // empty: the value is loaded from the db form
    ResultCode (*change)(_FldS*);
    const char* stored;
  } cases[] = {
      {{.type = kFldDecimal, .decimals = 4, .display_mask = u"#,###,###.##"},
       u"",
       [](_FldS* f) { return FldChgNumMaskF(f, u"#####.##", true); },
       "1234.5678"},
      {{.type = kFldDecimal, .decimals = 4, .display_mask = u"#,###,###.####"},
       u"",
       [](_FldS* f) { return FldChgNumMaskF(f, u"#####.##", true); },
       "1234.5678"},
      {{.type = kFldNumber, .display_mask = u"###_-####"},
       u"555-1234",
       [](_FldS* f) { return FldChgNumMaskF(f, u"########", false); },
       "5551234"},
      {zip, u"75001", [](_FldS* f) { return FldChgStrMaskF(f, u"L#L_ #L#"); }, "75001"},
      {{.display_flags = 2}, u"       A12", [](_FldS* f) { return FldSetDispFlagF(f, 1); }, "A12"},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.stored);
    _FldS* field = AddField(c.field);
    if (c.typed.empty()) {
      FldChgDbValF(field, u"1234.5678");
      FldSetDbValValidStateF(field);
      FldCnvDbValToValF(field, true);
    } else {
      Type(field, c.typed);
    }
    EXPECT_EQ(c.change(field), kSuccess);
    EXPECT_EQ(FldCnvValToDbValF(field), kSuccess);
    EXPECT_EQ(Stored(field), c.stored);
    Type(field, u"7");
    EXPECT_EQ(FldCnvValToDbValF(field), kSuccess);
    EXPECT_EQ(Stored(field), "7");
    FldDelFldF(field);
  }
}

TEST_F(Properties, ShowAFormattedStringUnderItsNewMask) {
  _FldS* code = AddField({.type = kFldFormattedString, .size = 7, .input_mask = u"##_-####"});
  FldChgValF(nullptr, code, u"A1B2C3", true);
  const std::pair<const char16_t*, const char*> steps[] = {{u"L#L_ #L#", "A1B 2C3"},
                                                           {u"_(L_)_(#_)_(L_)###", "A1B 2C3"},
                                                           {u"", "A1B2C3"},
                                                           {u"L#L_ #L#", "A1B 2C3"}};
  for (const auto& [mask, shown] : steps) {
    EXPECT_EQ(FldChgStrMaskF(code, mask), kSuccess);
    EXPECT_EQ(Shown(code), shown);
    FldCnvValToDbValF(code);
    EXPECT_EQ(Stored(code), "A1B2C3");
  }
  FldClearValF(code);
  EXPECT_EQ(FldChgStrMaskF(code, u"#_-#"), kSuccess);
  EXPECT_TRUE(FldIsValNullB(code)) << Shown(code);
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

// ---- The inspector

using Inspector = WithFields;

std::vector<std::string> RowsOf(_FldS* field) {
  std::vector<std::string> rows;
  char16_t name[40], value[40];
  for (uint32_t row = 0; FldGetPropInfoF(field, row, name, 40, value, 40) == kSuccess; ++row)
    rows.push_back(platform::Utf8(name) + "=" + platform::Utf8(value));
  return rows;
}

TEST_F(Inspector, ShowsAllRows) {
  UseNumberLocale(u"$", u',', u' ');
  _FldS* field = AddField({.type = kFldCurrency,
                           .size = 8,
                           .decimals = 2,
                           .attributes = kAttrKey | kAttrNotSelectable,
                           .column = u"C",
                           .least_size = 3,
                           .display_size = 6,
                           .maximum = u"99.5",
                           .choices = u"1,2",
                           .input_mask = u"^.",
                           .display_mask = u"###.##",
                           .check_digit = u"@{0}",
                           .join_atom = u"J",
                           .choice_atom = u"L",
                           .prompt = u"Price"});
  FldChgReportColTitle2F(field, u"Net");
  Type(field, u"12,50");
  EXPECT_THAT(RowsOf(field), ElementsAreArray({"Field name=G.F",
                                               "Prompt=Price",
                                               "Field position=10",
                                               "Table name=T",
                                               "Column name=C",
                                               "SQL cmd name (joint)=J",
                                               "SQL cmd name (choice)=L",
                                               "Field type=Currency",
                                               "Minimum size=3",
                                               "Maximum size=7",
                                               "Display size=7",
                                               "Nbr of decimal=2",
                                               "Input mask=^.",
                                               "Output mask=###.##",
                                               "Check digit formula=@{0}",
                                               "Minimum value=",
                                               "Maximum value=99.5",
                                               "Current value=12,50",
                                               "DB value=12.5",
                                               "Description 1e column=",
                                               "Description 2e column=Net",
                                               "Choice list=1,2",
                                               "Visible=True",
                                               "Selectable=False",
                                               "Primary Key=True",
                                               "Answer Required=False",
                                               "Answer Modified=True"}));
  UseLanguage(1);
  EXPECT_THAT(RowsOf(field), testing::IsSupersetOf({"Type de champ=Montant", "Visible=Oui"}));
}

TEST_F(Inspector, ShowsNeitherRawDataNorPasswords) {
  UseDateLocale(2, u'-', u':');
  const struct {
    NewField field;
    const char16_t* typed;
    std::string value, db_value;
  } cases[] = {
      {{.attributes = kAttrEchoOff}, u"sesame", "******", "******"},
      {{.type = kFldDate, .attributes = kAttrEchoOff}, u"25/12/2019", "**********", "**********"},
      {{.type = kFldDate}, u"25/12/2019", "25/12/2019", "25-12-2019"},
      {{.type = kFldTime}, u"", "", "*** Null ***"},
      {{.type = kFldRaw}, u"x", "*** RAW ***", "*** RAW ***"},
      {{.size = 50},
       u"1234567890123456789012345678901234567890",
       "123456789012345678901234567890123456789",
       "123456789012345678901234567890123456789"},
  };
  for (const auto& c : cases) {
    _FldS* field = AddField(c.field);
    Type(field, c.typed);
    FldCnvValToDbValF(field);
    const std::vector<std::string> rows = RowsOf(field);
    EXPECT_EQ(rows.at(17), "Current value=" + c.value);
    EXPECT_EQ(rows.at(18), "DB value=" + c.db_value);
    FldDelFldF(field);
  }
}

}  // namespace
