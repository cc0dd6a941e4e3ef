#include "siblings/scripts.h"
#include "tests/fields/with_fields.h"
#include "tests/support/script_events.h"
#include "zqkrnl/choice.h"
#include "zqkrnl/dat.h"
#include "zqkrnl/fldcnv.h"
#include "zqkrnl/fldline.h"
#include "zqkrnl/fldval.h"
#include "zqkrnl/strpad.h"

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

namespace {

class Values : public WithFields {
 protected:
  Values() {
    UseNumberLocale(u"$", u',', u' ');
    UseDateLocale(2, u'.', u'h');
  }
};

constexpr NewField kAmount = {.type = kFldCurrency, .display_mask = u"#,###.##$"},
                   kColour = {.type = kFldNumericChoice, .choices = u"R,G,7=B"},
                   kPhone = {.type = kFldFormattedString, .size = 6, .input_mask = u"_(>L#_)#.-##"};

TEST_F(Values, TakeTheProgramForm) {
  WatchLines();
  const struct {
    NewField field;
    const char16_t* text;
    const char* shown;
    ResultCode result = kSuccess;
  } cases[] = {
      {kAmount, u"-1234.5", "-1 234,50$"},
      {kAmount, u"12345", "old", kValueTruncated},
      // Without its last decimal, this would be another number.
      {{.type = kFldDecimal, .size = 8, .display_mask = u"###,###.##"}, u"-39379.66", "old", kValueTruncated},
      {{.type = kFldDecimal, .size = 8, .display_mask = u"###,###.##"}, u"-39379.60", " -39 379,60"},
      {{.type = kFldDecimal, .size = 8, .display_mask = u"###,###.##"}, u"39379.6649", " 39 379,66"},
      {kAmount, u" ", ""},
      {{.type = kFldDecimal}, u"2.50", "2,5"},
      {{.type = kFldNumber, .size = 3}, u"1234", "old", kValueTruncated},
      {{.type = kFldDecimal, .size = 3}, u"1.25", "1,2", kValueTruncated},
      {{.type = kFldDate}, u"2019/12/25 08:30:00", "25.12.2019"},
      {{.type = kFldDate}, u"2019/02/30", "old", kBadParameter},
      {{.type = kFldDate}, u"", ""},
      {{.type = kFldTime}, u"08:30", "08:30:00"},
      {{.type = kFldTime}, u"2019/12/25", "old", kBadParameter},
      {{.type = kFldDateTime}, u"2019/12/25 08:30:00", "25.12.2019 08"},
      {{.type = kFldDateTime}, u"2019/12/25", "old", kBadParameter},
      {kColour, u"7", "B"},
      {kColour, u"3", "", kBadParameter},
      {{.type = kFldNumericMultipleChoice, .choices = u"R,G,B"}, u"5", "R,B"},
      {{.type = kFldNumericMultipleChoice, .size = 6, .choices = u"MO,TU,WE"},
       u"7",
       "MO,TU",
       kValueTruncated},
      {{.type = kFldMultipleChoice, .size = 5, .choices = u"1=MO,2=TU"}, u"1,2", "MO,TU"},
      {{.type = kFldAlphanumericChoice, .size = 2, .choices = u"W=White"}, u"W", "Wh", kValueTruncated},
      {{.type = kFldLogical}, u"1", "old", kBadParameter},
      {{.type = kFldLogical}, u" ", ""},
      {kPhone, u"(a1)2-34", "(A1)2-34"},
      {kPhone, u"a12-34", "(A1)2-34"},
      {kPhone, u"a1234", "(A1)2-34"},
      {kPhone, u"a12-3", "(A1)2-3"},
      {kPhone, u"(A1)2-3 ", "(A1)2-3"},
      {kPhone, u"(  ) -", "(  ) -"},
      {{.size = 4}, u"été   ", "été"},
      {{.size = 4}, u"hiver", "hive", kValueTruncated},
      {{.size = 4}, u"thé\U0001F600", "thé", kValueTruncated},
      {{.display_flags = kDispNameCase | 2}, u"jean-PAUL", " Jean-Paul"},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    _FldS* field = AddField(c.field);
    field->NewValue().Put(u"old");
    EXPECT_EQ(FldChgValF(nullptr, field, c.text, true), c.result);
    EXPECT_EQ(Shown(field), c.shown);
    EXPECT_EQ(field->state, 0x249u);
    EXPECT_THAT(TakeEvents(), ElementsAre("1151 F 3"));
    EXPECT_EQ(std::exchange(lines_changed_, 0), 1u);
    FldDelFldF(field);
  }
}

TEST_F(Values, ChangeQuietlyOnRequest) {
  WatchLines();
  _FldS* field = AddField({.type = kFldDate, .display_flags = 2});
  EXPECT_EQ(FldChgValExF(nullptr, field, u"soon", true, kReasonNone, true), kSuccess);
  EXPECT_EQ(Shown(field), "soon");
  EXPECT_EQ(FldChgRawValF(nullptr, field, field->value + 1, false, kReasonTyped), kSuccess);
  EXPECT_EQ(Shown(field), "       oon");
  EXPECT_EQ(field->state, 0u);
  EXPECT_THAT(TakeEvents(), IsEmpty());
  EXPECT_EQ(lines_changed_, 2u);
}

TEST_F(Values, StopAHandlerThatKeepsChangingThem) {
  _FldS* field = AddField({});
  on_event_ = [](uint32_t, _FldS* changed, void*) { return FldChgValF(nullptr, changed, u"again", true); };
  for (int round = 0; round < 2; ++round) {
    EXPECT_EQ(FldChgValF(nullptr, field, u"once", true), kSuccess);
    EXPECT_EQ(TakeEvents().size(), 17u);
    EXPECT_THAT(boxes_.TakeTexts(), ElementsAre(HasSubstr("'G.F'")));
  }
}

TEST_F(Values, TakeADbFormAsItIs) {
  _FldS* text = AddField({.size = 4});
  EXPECT_EQ(FldChgDbValF(text, u"abcde"), kValueTruncated);
  EXPECT_EQ(FldChgDbValF(text, u"x"), kSuccess);
  EXPECT_EQ(std::u16string(text->db_value, 5), std::u16string(u"x\0cd", 5));
  EXPECT_EQ(text->state, 0u);

  _FldS* date = AddField({.name = u"D", .type = kFldDate});
  const _DatePacketS packet = {2048, 1, 2, 0, 0, 0};  // its first byte is 0
  FldChgDbValF(date, &packet);
  EXPECT_EQ(memcmp(date->db_value, &packet, sizeof packet), 0);
  FldChgDbValF(date, u"");
  EXPECT_EQ(memcmp(date->db_value, &kBlankDatePacket, sizeof packet), 0);
}

// The db form tells more of the value than what is shown, until another text replaces that.
TEST_F(Values, KeepTheirDbFormUntilAHostWritesIntoTheirBuffer) {
  const struct {
    NewField field;
    std::u16string_view stored, written;
    std::string_view stored_then;
  } cases[] = {
      {{}, u"Smith", u"Jones", "Jones"},
      {{.type = kFldDecimal, .decimals = 4, .display_mask = u"#,###.##"}, u"1234.5678", u"1", "1"},
      {{.type = kFldDecimal, .display_mask = u"##.##"}, u"12345", u"1", "1"},
      {{.type = kFldDecimal, .decimals = 2, .display_mask = u"#,###.##"}, u"-1234.5", u"1,234.50", "1234.5"},
      {{.type = kFldDecimal, .decimals = 3, .display_mask = u"###_-####"}, u"1234.5", u"1", "1"},
      {{.type = kFldCurrency, .size = 6, .display_mask = u"$###,###.##"}, u"007", u"$1.00", "1"},
      {{.type = kFldAlphanumericChoice, .choices = u"r=RED,b=BLUE"}, u"r", u"BLUE", "b"},
      {{.type = kFldAlphanumericChoice, .choices = u"r=RED,b=BLUE"}, u"x", u"BLUE", "b"},
      {{.type = kFldFormattedString, .size = 5, .input_mask = u"##_-##"}, u"1234", u"56-78", "5678"},
      {{.display_flags = kJustifyRight}, u" in front", u"    behind", "behind"},
  };
  UseNumberLocale(u"$", u'.', u',');
  for (size_t i = 0; i < 2 * std::size(cases); ++i) {
    const auto& c = cases[i / 2];
    SCOPED_TRACE(i);
    _FldS* field = AddField(c.field);
    field->DbValue().Put(c.stored);
    FldSetDbValFetchedV(field);
    FldCnvDbValToValF(field, true);
    boxes_.Take();                                       // the messages about values that can't be shown
    if (i % 2 && c.field.type != kFldFormattedString) {  // the value keeps its former look
      FldChgNumMaskF(field, u"####.#", false);
      FldSetDispFlagF(field, kJustifyCentre);
    }
    const auto stored = [&] {
      EXPECT_EQ(FldSetValChgStateF(field, true), kSuccess);
      EXPECT_EQ(FldCnvValToDbValF(field), kSuccess);
      return Stored(field);
    };
    EXPECT_EQ(stored(), platform::Utf8(c.stored));
    char16_t* value;
    ASSERT_EQ(FldGetValF(field, &value), kSuccess);
    std::ranges::fill_n(value, field->value_size, u' ');
    c.written.copy(value, field->value_size);
    EXPECT_EQ(stored(), c.stored_then);
    FldDelFldF(field);
  }
}

// The same text was another value under the former mask.
TEST_F(Values, TakeAnyTextThatAHostWritesBehindAChangeOfTheMask) {
  UseNumberLocale(u"$", u'.', u',');
  _FldS* field = AddField({.type = kFldDecimal, .decimals = 2, .display_mask = u"##.##"});
  const auto load = [&](std::u16string_view stored) {
    field->DbValue().Put(stored);
    FldSetDbValFetchedV(field);
    FldCnvDbValToValF(field, true);
  };
  load(u"12.5");
  const std::u16string former(field->Value().Text());
  FldChgNumMaskF(field, u"####", true);
  load(u"7");
  field->SameValue().Put(former);
  EXPECT_EQ(FldSetValChgStateF(field, true), kSuccess);
  EXPECT_EQ(FldCnvValToDbValF(field), kSuccess);
  EXPECT_EQ(Stored(field), "12.5");
}

TEST_F(Values, AreThePresentMomentWhereNobodyHasValidatedTheSignForIt) {
  _FldS* day = AddField({.type = kFldDate});
  Type(day, u"@");
  EXPECT_EQ(FldCnvValToDbValF(day), kSuccess);
  _DatePacketS today = {}, stored = {};
  DatSetToDayDateV(&today);
  memcpy(&stored, day->db_value, sizeof stored);
  EXPECT_EQ(std::tuple(stored.year, stored.month, stored.day, stored.hour),
            std::tuple(today.year, today.month, today.day, 0));
}

TEST_F(Values, AreReadAsNumbersAndChoices) {
  _FldS* amount = AddField(kAmount);
  Type(amount, u"-1 234,75$");
  EXPECT_EQ(FldCnvValToLongL(amount), -1234);
  EXPECT_EQ(FldCnvValToDoubleD(amount), -1234.75);
  char16_t value[8] = u"kept";
  EXPECT_EQ(FldCnvValToChoiceValF(amount, value, 8), kSuccess);
  EXPECT_EQ(platform::Utf8(value), "kept");
  EXPECT_EQ(FldCnvValToChoiceIndexU(amount), 0u);

  _FldS* colour = AddField({.name = u"C", .choices = u"R,G,7=B"});
  Type(colour, u"b");
  EXPECT_EQ(FldCnvValToChoiceIndexU(colour), 2u);
  EXPECT_EQ(FldCnvValToChoiceValL(colour), 7);
  Type(colour, u"X");
  EXPECT_EQ(FldCnvValToChoiceIndexU(colour), kNoChoice);
  EXPECT_EQ(FldCnvValToChoiceValU(colour), 0u);

  _FldS* to_the_right = AddField({.name = u"J", .display_flags = kJustifyRight, .choices = u"R,7= B"});
  EXPECT_EQ(FldChgValF(nullptr, to_the_right, u"B", true), kSuccess);
  EXPECT_EQ(FldCnvValToChoiceIndexU(to_the_right), 1u);
  EXPECT_EQ(FldCnvValToChoiceValL(to_the_right), 7);
}

TEST_F(Values, AreCleared) {
  WatchLines();
  _FldS* phone = AddField(kPhone);
  _FldS* raw = AddField({.name = u"RAW", .type = kFldRaw, .size = 40001});
  _FldS* outside = AddField({.name = u"OUT", .attributes = kAttrOutOfLine});
  Type(phone, u"(A1)2-34"), Type(raw, u"x"), Type(outside, u"x");
  raw->DbValue().Bytes().back() = 1;

  EXPECT_EQ(FldGrpExClearAllValF(u"G", false, true), kSuccess);
  EXPECT_EQ(Shown(phone), "(  ) -");
  EXPECT_TRUE(FldIsValNullB(raw) && FldIsDbValNullB(raw));
  EXPECT_EQ(phone->state, 0x209u);
  EXPECT_EQ(Shown(outside), "x");
  EXPECT_THAT(TakeEvents(), IsEmpty());

  EXPECT_EQ(FldClearValF(outside), kSuccess);
  EXPECT_EQ(outside->state, 0x208u);
  EXPECT_EQ(FldGrpClearAllValF(u"G"), kSuccess);
  EXPECT_THAT(TakeEvents(), ElementsAre("1151 OUT 1", "1151 F 1", "1151 RAW 1"));
  EXPECT_EQ(lines_changed_, 3u) << "one for each call";
  EXPECT_EQ(FldGrpClearAllValF(u"NONE"), kSuccess);
}

TEST_F(Values, HaveTheirStatesSetForAGroup) {
  _FldS* field = AddField({});
  _FldS* outside = AddField({.name = u"OUT", .attributes = kAttrOutOfLine});
  const struct {
    ResultCode (*change)(const char16_t*);
    uint32_t state;
    ResultCode of_unknown_group;
  } steps[] = {
      {[](auto* g) { return FldGrpSetAllValidFlagF(g, true); }, 0x2, kNotFound},
      {[](auto* g) { return FldGrpSetAllValChgStateF(g, true); }, 0x249, kNotFound},
      {[](auto* g) { return FldGrpSetAllStateToOldStateV(g), ResultCode(); }, 0x47, kSuccess},
      {[](auto* g) { return FldGrpSetAllDbValValidStateF(g, false); }, 0x43, kNotFound},
      {[](auto* g) { return FldGrpSetFlagOfAllFldF(g, 6, true); }, 0x243, kSuccess},
      {[](auto* g) { return FldGrpSetAllValChgStateF(g, false); }, 0x43, kNotFound},
  };
  for (const auto& step : steps) {
    EXPECT_EQ(step.change(u"G"), kSuccess);
    EXPECT_EQ(field->state, step.state) << &step - steps;
    EXPECT_EQ(outside->state, 0u);
    EXPECT_EQ(step.change(u"NONE"), step.of_unknown_group);
  }
  EXPECT_EQ(FldSetFlagF(field, 0, true), kBadPosition);
  EXPECT_EQ(FldGrpSetFlagOfAllFldF(u"G", 10, true), kBadPosition);
  EXPECT_EQ(field->state, 0x43u);
}

TEST_F(Values, AreFlaggedByTheTableOfTheKey) {
  _FldS* other = AddField({.name = u"OTHER", .attributes = kAttrOutOfLine, .table = u"U"});
  _FldS* same = AddField({.name = u"SAME", .attributes = kAttrOutOfLine, .table = u"t"});
  FldSetFlagF(same, 9, true);
  EXPECT_EQ(FldGrpSetFlagOfAllPrimTableFldF(u"G", 9), kSuccess);
  EXPECT_THAT(boxes_.TakeTexts(), ElementsAre(HasSubstr("No primary keys are defined in the 'G'")));
  EXPECT_FALSE(FldIsFlagSetB(same, 9));

  AddField({.attributes = kAttrKey});
  FldSetFlagF(other, 9, true);
  FldGrpSetFlagOfAllPrimTableFldF(u"G", 9);
  EXPECT_TRUE(FldIsFlagSetB(same, 9));
  EXPECT_FALSE(FldIsFlagSetB(other, 9));
}

// Each path is taken once for every event on it; that event deletes the fields and their group.
TEST_F(Values, OutliveHandlersThatDeleteEverything) {
  siblings::SptEnableEventV(kEventFldValueToDb, true);
  static constexpr _DatePacketS kBlankKey[] = {kBlankDatePacket, kBlankDatePacket};
  ResultCode (*const ways[])(_FldS*) = {
      [](_FldS* f) { return FldChgValF(nullptr, f, u"2019/12/25", true); },
      [](_FldS* f) { return FldClearValF(f); },
      [](_FldS* f) { return FldCnvValToDbValF(f); },
      [](_FldS* f) { return FldCnvDbValToValF(f, true); },
      [](_FldS* f) { return FldCnvDbSourceToValF(&kBlankDatePacket, f); },
      [](_FldS* f) { return FldCopyFldToFldF(nullptr, f, f, kCopyToDbForm); },
      [](_FldS* f) { return FldGrpExClearAllValF(f->GroupName(), true, true); },
      [](_FldS* f) { return FldGrpCnvAllDbValToValF(f->GroupName()); },
      [](_FldS* f) { return FldGrpCnvAllValToDbValF(f->GroupName()); },
      [](_FldS* f) { return FldGrpStampAllStampableFldF(f->GroupName(), kStampForUpdate); },
      [](_FldS* f) { return FldGrpCopyAllFldToFldF(nullptr, f->GroupName(), f->GroupName(), kCopyToDbForm); },
      [](_FldS* f) { return FldGrpSetPrimKeyValFromBufF(f->GroupName(), kBlankKey, false); },
      [](_FldS* f) { return ResultCode(FldCmpPrimKeyF(f->GroupName(), kBlankKey, true)); },
  };
  for (const auto& way : ways) {
    for (size_t fatal = 1;; ++fatal) {
      NewField key = {.type = kFldDate, .attributes = kAttrKey | kAttrStampOnUpdate};
      _FldS* field = AddField(key);
      key.name = u"SECOND";
      AddField(key);
      FldGrpSetAllDbValValidStateF(u"G", true);
      size_t events = 0;
      const auto delete_all = [] { return FldDelAllFldF(), KXGrp::DelGrpF(KXGrp::FindGrpPo(u"G")); };
      on_event_ = [&](uint32_t, _FldS*, void*) { return ++events == fatal ? delete_all() : 0; };
      way(field);
      ASSERT_GT(events, 0u) << &way - ways;
      ASSERT_LE(events, fatal) << &way - ways;
      if (events == fatal) {
        EXPECT_EQ(FldChgValF(nullptr, field, u"", true), kBadHandle);
        continue;
      }
      delete_all();
      break;
    }
  }
}

TEST_F(Values, TakesNoNumberThatMightMeanAnotherOne) {
  _FldS* amount = AddField({.name = u"AMOUNT", .type = kFldDecimal, .decimals = 2});
  ASSERT_EQ(FldChgValF(nullptr, amount, u"-12.5", true), kSuccess);
  for (const char16_t* text :
       {u"12,50", u"1e-05", u"7 apples, 3 pears", u"n/a", u"1x2", u"1.2.3", u"-", u"$5"}) {
    EXPECT_EQ(FldChgValF(nullptr, amount, text, true), kBadParameter) << platform::Utf8(text);
    EXPECT_EQ(FldCnvValToDoubleD(amount), -12.5) << "it stays";
  }
  _FldS* count = AddField({.name = u"COUNT", .type = kFldNumber});
  Type(count, u"2,5");
  EXPECT_EQ(FldExCnvValToDbValF(count, false, false), kInvalidValue);
}

}  // namespace
