// The whole way of a user's value: typed > validated > db form > loaded > shown > db form again.
#include "platform/sanitizers.h"
#include "tests/fields/with_fields.h"
#include "zqkrnl/zqkrnl.h"

namespace {

using std::string, std::u16string;

class RoundTrips : public WithFields {
 protected:
  RoundTrips() { UseNumberLocale(u"$", u'.', u','); }

  static void Load(_FldS* field, const void* db_value, bool unchanged = true) {
    FldChgDbValF(field, db_value);
    FldSetDbValValidStateF(field);
    FldCnvDbValToValF(field, unchanged);
  }
  static u16string Saved(_FldS* field) {
    EXPECT_EQ(FldExCnvValToDbValF(field, false, false), kSuccess);
    const Slot db = field->DbValue();
    return db.content == Content::kText ? u16string(db.Text()) : u16string(field->db_value, db.width / 2);
  }

  // `typed` has "." where the user types the decimal separator.
  void ExpectRoundTrip(const NewField& definition, u16string typed, const u16string& stored, char16_t point) {
    _FldS* field = AddField(definition);
    if (field->Type().Is(kKindMasked)) std::ranges::replace(typed, u'.', point);
    Type(field, typed);
    EXPECT_EQ(FldValidValF(nullptr, nullptr, field), kSuccess);
    EXPECT_EQ(Saved(field), stored);

    FldClearValF(field);
    Load(field, stored.c_str());
    const u16string shown(field->Value().Text());
    FldClearValF(field);
    Type(field, shown);
    EXPECT_EQ(FldValidValF(nullptr, nullptr, field), kSuccess) << platform::Utf8(shown);
    EXPECT_EQ(Saved(field), stored) << platform::Utf8(shown);

    char16_t* program;
    char16_t buffer[64];
    bool caller_frees;
    EXPECT_EQ(FldCnvTxtToPrgValF(field, field->value, buffer, 64, &program, &caller_frees), kSuccess);
    EXPECT_EQ(FldChgValF(nullptr, field, program, true), kSuccess);
    EXPECT_EQ(Saved(field), stored) << platform::Utf8(program);
    FldDelFldF(field);
  }

  template <class Try>
  void InAllLocalesAndJustifications(Try attempt) {
    const struct {
      const char16_t* currency;
      char16_t point, thousands;
    } locales[] = {{u"$", u'.', u','}, {u"€", u',', u'.'}, {u"Fr.", u',', u' '}, {u"Rs.", u'.', 0}};
    for (const auto& locale : locales) {
      UseNumberLocale(locale.currency, locale.point, locale.thousands);
      UseDateLocale(kDayMonthYear, locale.point == u'.' ? u'/' : u'.', locale.point == u'.' ? u':' : u'h');
      for (uint32_t justification = 0; justification <= kDispJustification; ++justification) {
        SCOPED_TRACE(platform::Utf8(locale.currency) + " justified " + std::to_string(justification));
        attempt(locale.point, justification);
      }
    }
  }
};

// A check that leaves the text alone leaves the loaded value alone, with what it does not show.
TEST_F(RoundTrips, OfALoadedValueEndWhereACheckMakesAnotherTextOfIt) {
  const struct {
    NewField definition;
    const char16_t *loaded, *shown, *stored;
  } cases[] = {
      {{.display_flags = kDispNameCase}, u"smith", u"Smith", u"Smith"},
      {{.type = kFldDecimal, .decimals = 2, .display_mask = u"####.##"}, u"12.345", u"12.35", u"12.345"}};
  for (const auto& c : cases) {
    _FldS* field = AddField(c.definition);
    Load(field, c.loaded);
    FldSetValidFlagF(field, false);
    EXPECT_EQ(FldValidValF(nullptr, nullptr, field), kSuccess);
    EXPECT_EQ(TrimLeft(field->Value().Text()), c.shown);
    EXPECT_EQ(Saved(field), c.stored);
    FldDelFldF(field);
  }
}

TEST_F(RoundTrips, KeepNumbersUnderEveryMask) {
  const u16string digits = u"###############.######";
  const u16string masks[] = {u"",
                             digits,
                             u"$," + digits,
                             u"(," + digits + u"$",
                             digits + u"-%",
                             u"+$$*" + digits,
                             u"###########_-####.######",
                             u"_(#_)" + digits + u"-"};
  InAllLocalesAndJustifications([&](char16_t point, uint32_t justification) {
    for (const u16string& mask : masks) {
      for (const char16_t* number : {u"0", u"7", u"-7", u"0.05", u"-0.000001", u"1000", u"-1234567.5",
                                     u"123456789012.3", u"99999999999999.9", u"-999999999999999.999999"}) {
        SCOPED_TRACE(platform::Utf8(number + (u" under " + mask)));
        ExpectRoundTrip({.type = kFldCurrency,
                         .size = 24,
                         .decimals = 6,
                         .display_flags = justification,
                         .display_mask = mask.c_str()},
                        number, number, point);
      }
    }
  });
}

TEST_F(RoundTrips, KeepValuesOfEveryType) {
  const auto packet = [](_DatePacketS moment) {
    return u16string{moment.year, moment.month, moment.day, moment.hour, moment.minute, moment.second};
  };
  const struct {
    NewField field;
    const char16_t* typed;
    u16string stored;
  } cases[] = {
      {{.type = kFldNumber, .display_mask = u"###_-####"}, u"5551234", u"5551234"},
      {{.type = kFldNumber, .display_mask = u"##_.##_.##"}, u"123456", u"123456"},
      {{.type = kFldNumber, .display_mask = u"_1###_,##-"}, u"-11223", u"-11223"},
      {{.type = kFldDecimal, .decimals = 1, .display_mask = u"(_0,####.#_5$"}, u"-1050.5", u"-1050.5"},
      {{.type = kFldNumber, .size = 18}, u"999999999999999999", u"999999999999999999"},
      {{.type = kFldDecimal, .decimals = 2}, u"-1.50", u"-1.5"},
      {{.type = kFldPercentage, .display_mask = u"###%"}, u"100", u"100"},
      {{.type = kFldDecimalPercentage, .decimals = 1, .display_mask = u"%%##.#"}, u"9.96", u"10"},
      {{.type = kFldDate, .size = 14}, u"29-02-2020", packet({2020, 2, 29, 0, 0, 0})},
      {{.type = kFldTime, .size = 12}, u"23:59:58", packet({1980, 1, 1, 23, 59, 58})},
      {{.type = kFldTime, .size = 5}, u"00-05", packet({1980, 1, 1, 0, 5, 0})},
      {{.type = kFldDateTime, .size = 24}, u"01/12/1999 08:30", packet({1999, 12, 1, 8, 30, 0})},
      {{.type = kFldNumericChoice, .choices = u"R,G"}, u"g", u"2"},
      {{.type = kFldAlphanumericChoice, .choices = u"red=R,green=G"}, u"G", u"green"},
      {{.type = kFldLogical, .choices = u"1=Y,0=N"}, u"N", u"0"},
      {{.type = kFldMultipleChoice, .choices = u"a=R,b=G"}, u"R,G", u"a,b"},
      {{.type = kFldNumericMultipleChoice, .choices = u"R,G,B"}, u"R,B", u"5"},
      {{.type = kFldFormattedString, .input_mask = u">L#_ #.-#"}, u"h2 3-4", u"H23-4"},
      {{.type = kFldFormattedString, .input_mask = u"_(##_)###"}, u"(12)3", u"123"},
      {{.type = kFldUpperAlphanumeric}, u"été 1,5", u"ÉTÉ 1,5"},
      {{.type = kFldHexadecimal}, u"0f", u"0F"},
      {{.type = kFldAlphanumeric}, u"a  1.5", u"a  1.5"},
      {{.type = kFldText12}, u"0123456789", u"0123456789"},
      {{.type = kFldText15}, u"😀", u"😀"},
      {{.type = kFldMemo, .size = 300}, u"a\r\nb", u"a\r\nb"},
  };
  InAllLocalesAndJustifications([&](char16_t point, uint32_t justification) {
    for (auto c : cases) {
      SCOPED_TRACE(platform::Utf8(c.typed));
      c.field.display_flags = justification;
      ExpectRoundTrip(c.field, c.typed, c.stored, point);
    }
  });
}

// Foreign tables have such values, where a column of texts holds numbers.
TEST_F(RoundTrips, ChoicesKeepTheBlanksInFront) {
  for (uint32_t type : {kFldAlphanumericChoice, kFldMultipleChoice}) {
    char16_t* list = ChoiceAddChoicePsz(u"9", 0, nullptr, u" 7", u"Seven");
    const NewField definition = {.type = type, .choices = list};
    ExpectRoundTrip(definition, type == kFldMultipleChoice ? u"\" 7\"" : u" 7",
                    type == kFldMultipleChoice ? u"\" 7\"" : u" 7", u'.');
    MemFreeF(list);
  }
}

TEST_F(RoundTrips, SavingKeepsWhatTheScreenFormDoesNotShow) {
  const struct {
    NewField field;
    u16string stored;
    size_t boxes = 0;
  } cases[] = {
      {{.type = kFldNumber, .display_mask = u"###"}, u"12345", 1},
      {{.type = kFldDecimal, .decimals = 3, .display_mask = u"#.##"}, u"1.234"},
      {{.type = kFldNumber}, u"n/a"},
      {{.type = kFldNumber, .display_mask = u"_1###"}, u"234"},
      {{.type = kFldAlphanumericChoice, .choices = u"R"}, u"pink", 1},
      {{.type = kFldAlphanumericChoice}, u"pink"},
      {{.type = kFldNumericMultipleChoice, .size = 3, .choices = u"R,G,B"}, u"7"},
      {{.type = kFldDate}, {9999, 12, 31, 0, 0, 0}},
      {{.type = kFldDateTime, .size = 16}, {2019, 2, 3, 4, 5, 6}},
      {{.type = kFldFormattedString, .display_flags = kJustifyRight, .input_mask = u"?_-??"}, u" 12"},
      {{.type = kFldMemo, .size = 40000}, u16string(40000, u'x')},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    _FldS* field = AddField(c.field);
    for (bool unchanged : {true, false}) {
      Load(field, c.stored.c_str(), unchanged);
      EXPECT_EQ(boxes_.TakeTexts().size(), c.boxes);
      u16string elsewhere(field->db_size, u'?');
      FldCnvValToDbDestF(field, elsewhere.data());
      EXPECT_TRUE(elsewhere.starts_with(c.stored));
      EXPECT_TRUE(Saved(field) == c.stored);
      FldGrpSetAllValChgStateF(u"G", true);
      EXPECT_TRUE(Saved(field) == c.stored);
    }
    FldDelFldF(field);
  }
}

TEST_F(RoundTrips, ANumberThatIsNotShownCanStillBeReplaced) {
  _FldS *field = AddField({.type = kFldNumber, .display_mask = u"###"}),
        *blank = AddField({.name = u"BLANK"});
  uint8_t blank_line[64];
  field->group->SaveToBufF(blank_line, true, false, nullptr);
  const auto read_blank_line = [&] {
    field->group->ReadFromBufU(blank_line, true, false, 0, nullptr, nullptr, nullptr, false, true,
                               sizeof blank_line);
  };
  const std::pair<std::function<void()>, const char16_t*> cases[] = {
      {[&] { field->NewValue().Put(u"7"); }, u"7"},
      {[&] { FldClearValF(field); }, u""},
      {[&] { FldChgValF(nullptr, field, u"", false); }, u""},
      {[&] { FldAfterValChgV(nullptr, field, true, kReasonTyped); }, u""},
      {[&] { FldCopyFldToFldF(nullptr, blank, field, 0); }, u""},
      {read_blank_line, u""},
      {[&] { FldCnvDbSourceToValF(u"", field); }, u""},
      {[&] { FldChgDbValF(field, u"54321"); }, u""},
      {[&] { FldGrpSetAllDbValValidStateF(u"G", false), FldCnvDbValToValF(field, true); }, u""},
  };
  for (const auto& c : cases) {
    Load(field, u"12345");
    EXPECT_EQ(boxes_.TakeTexts().size(), 1u);
    c.first();
    EXPECT_EQ(Saved(field), c.second) << &c - cases;
  }
}

TEST_F(RoundTrips, ANumberStaysTheSameInAnotherField) {
  const struct {
    const char16_t *mask, *number;
    NewField destination;
    bool fits = true;
  } cases[] = {
      {u"###,###", u"1234", {.type = kFldNumber}},
      {u"######.##", u"12.5", {.type = kFldDecimal, .size = 5, .decimals = 2}},
      {u"(###,###.##$", u"-1234.5", {.type = kFldDecimal, .decimals = 2, .display_mask = u"####.##"}},
      {u"###_-####", u"5551234", {.type = kFldNumber}},
      {nullptr, u"1234", {.type = kFldNumber, .size = 3}, false},
  };
  InAllLocalesAndJustifications([&](char16_t, uint32_t justification) {
    for (const auto& c : cases) {
      SCOPED_TRACE(platform::Utf8(c.number));
      _FldS *source = AddField({.name = u"FROM",
                                .type = kFldDecimal,
                                .decimals = 2,
                                .display_flags = justification,
                                .display_mask = c.mask}),
            *destination = AddField(c.destination);
      Load(source, c.number);
      EXPECT_EQ(FldCopyFldToFldF(nullptr, source, destination, 0), c.fits ? kSuccess : kValueTruncated);
      EXPECT_EQ(FldValidValF(nullptr, nullptr, destination), kSuccess);
      EXPECT_EQ(Saved(destination), c.fits ? c.number : u"");

      FldClearValF(destination);
      FldChgDefValMethodF(destination, kDefaultFromField, nullptr, u"FROM", 0, 0, nullptr, 0);
      EXPECT_EQ(FldValidValF(nullptr, nullptr, destination), kSuccess);
      EXPECT_EQ(Saved(destination), c.fits ? c.number : u"") << "as its default";
      FldDelFldF(source);
      FldDelFldF(destination);
    }
  });
}

TEST_F(RoundTrips, WhatIsValidIsStored) {
  const auto choice = [](uint32_t type) {
    return NewField{.type = type, .attributes = kAttrRequired, .choices = u"1=A,2=B"};
  };
  const NewField long_number = {.type = kFldNumber, .size = 18, .minimum = u"1", .maximum = u"1000"},
                 long_bounds = {.type = kFldNumber,
                                .size = 19,
                                .minimum = u"-10000000000000000",
                                .maximum = u"10000000000000000"},
                 amount = {.type = kFldDecimal, .decimals = 2, .attributes = kAttrRequired};
  const struct {
    NewField field;
    const char16_t *typed, *stored;
    ResultCode result = kSuccess;
  } cases[] = {
      {long_number, u"10000000000000000", nullptr, kInvalidRange},
      {long_bounds, u"10000000000000001", nullptr, kInvalidRange},
      {long_bounds, u"-10000000000000001", nullptr, kInvalidRange},
      {long_bounds, u"-10000000000000000", u"-10000000000000000"},
      {choice(kFldNumericChoice), u" A", u"1"},
      {choice(kFldAlphanumericChoice), u"\"a\"", u"1"},
      {choice(kFldLogical), u" \"B\"", u"2"},
      {choice(kFldMultipleChoice), u"A\"", nullptr, kInvalidChoice},
      {choice(kFldNumericMultipleChoice), u"A\"", nullptr, kInvalidChoice},
      {amount, u".0", u"0"},
      {amount, u"-.0", u"0"},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(platform::Utf8(c.typed));
    _FldS* field = AddField(c.field);
    Type(field, c.typed);
    EXPECT_EQ(FldCheckCurValF(nullptr, nullptr, field), c.result);
    if (c.stored) {
      EXPECT_EQ(Saved(field), c.stored);
    }
    FldDelFldF(field);
  }
}

TEST_F(RoundTrips, LiteralsAloneAreNoValue) {
  for (uint32_t justification = 0; justification <= kDispJustification; ++justification) {
    _FldS* field =
        AddField({.type = kFldFormattedString, .display_flags = justification, .input_mask = u"###_-####"});
    FldClearValF(field);
    EXPECT_EQ(Saved(field), u"");
    Load(field, u"");
    EXPECT_EQ(Saved(field), u"");
    FldDelFldF(field);
  }
}

#ifdef ZQ_ADDRESS_SANITIZER
TEST_F(RoundTrips, TheSanitizerSeesAnOverrunInsideAField) {
  _FldS* field = AddField({.size = 5, .prompt = u"Name"});
  EXPECT_TRUE(__asan_address_is_poisoned(field->db_value + 6));
  EXPECT_TRUE(__asan_address_is_poisoned(field->texts[kPromptText] + 5));
}
#endif

}  // namespace
