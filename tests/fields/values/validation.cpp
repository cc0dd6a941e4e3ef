#include "platform/clock.h"
#include "platform/test_hooks.h"
#include "tests/fields/with_tables.h"
#include "tests/support/desktop_driver.h"
#include "tests/support/modules.h"
#include "tests/support/window.h"
#include "zqkrnl/prg.h"

namespace {

using std::string, std::u16string;
using testing::ElementsAre;
using testing::IsEmpty;

class Validation : public WithTables {
 protected:
  Validation() {
    UseNumberLocale(u"$", u'.', u',');
    UseDateLocale(kDayMonthYear, u'.', u'h');
    SbarSetSBarWndV(
        CreateTestWindow({.style = platform::WS_POPUP},
                         [this](platform::Handle window, uint32_t message, uint64_t wparam, int64_t lparam) {
                           if (message == WM_SETTEXT)
                             status_bar_.push_back(platform::Utf8(reinterpret_cast<const char16_t*>(lparam)));
                           return platform::DefWindowProcW(window, message, wparam, lparam);
                         }));
  }

  struct Case {
    NewField field;
    const char16_t* typed;
    ResultCode result;
    const char* shown = nullptr;  // null: as typed
  };
  void ExpectCases(std::initializer_list<Case> cases) {
    for (const Case& c : cases) {
      SCOPED_TRACE(platform::Utf8(c.typed) + " in type " + std::to_string(c.field.type));
      _FldS* field = AddField(c.field);
      Type(field, c.typed);
      EXPECT_EQ(Validate(field), c.result);
      EXPECT_EQ(FldIsValValidB(field), c.result == kSuccess);
      EXPECT_EQ(Shown(field), c.shown ? c.shown : platform::Utf8(c.typed));
      FldSetValidFlagF(field, false);
      EXPECT_EQ(Validate(field), c.result) << "the second time";
      FldDelFldF(field);
    }
  }
  static ResultCode Validate(_FldS* field) { return FldValidValF(nullptr, nullptr, field); }
  static std::vector<string> ListedErrors() {
    std::vector<string> texts;
    for (uint32_t i = 0; KXError* error = PrgGetErrorListH()->GetErrorH(i); ++i)
      texts.push_back(platform::Utf8(error->GetMsgPsz()));
    return texts;
  }
  std::vector<string> EventsBesideCharacters() {
    std::vector<string> events = TakeEvents();
    std::erase_if(events, [](const string& event) { return event.starts_with("1142"); });
    return events;
  }

  std::vector<string> status_bar_;
};

TEST_F(Validation, EachTypeTakesItsCharacters) {
  UseNumberLocale(u"$", u',', u' ');
  const struct {
    NewField field;
    u16string typed, taken, refused;
    ResultCode code = kInvalidCharacter;
  } kCases[] = {
      {{.type = kFldPercentage}, u"09- ", u"09- ", u",.+a"},
      {{.type = kFldCurrency}, u"7-,. ", u"7-,, ", u"$a"},
      {{.type = kFldDate}, u"1./-@", u"1./-@", u":h ", kInvalidFieldDate},
      {{.type = kFldTime}, u"1hH:.-@", u"1hH:.-@", u"/ ", kInvalidFieldTime},
      {{.type = kFldDateTime}, u"1./h:- @", u"1./h:- @", u"a,", kInvalidFieldDate},
      {{.type = kFldUpperAlphanumeric}, u"aé 1", u"AÉ 1", u""},
      {{.type = kFldHexadecimal}, u"f9A", u"F9A", u"Gg:@ é"},
      {{.type = kFldFormattedString, .input_mask = u"#>L"}, u"é", u"É", u"1 "},
      {{.display_flags = kDispRefuseBlank}, u"a", u"a", u" "},
      {{.display_flags = kDispRefuseBlank | kDispBlankAsUnderscore}, u" ", u"_", u""},
  };
  for (const auto& c : kCases) {
    _FldS* field = AddField(c.field);
    u16string text = c.typed;
    for (char16_t& character : text) EXPECT_EQ(FldValidChrF(nullptr, field, &character, 1, 1), kSuccess);
    EXPECT_EQ(text, c.taken);
    for (char16_t character : c.refused)
      EXPECT_EQ(FldValidChrF(nullptr, field, &character, 1, 1), c.code) << c.field.type << " " << +character;
    FldDelFldF(field);
  }
}

TEST_F(Validation, ARefusedKeyIsReportedAndDropsThoseThatWait) {
  SetAtom(u"$ANSIC", u"Not here");
  platform::Handle window = CreateTestWindow();
  const auto key = [&](char16_t character) {
    platform::PostMessageW(window, platform::WM_CHAR, u'z', 0);
    const ResultCode result = FldValidChrF(window, id_, &character, 1, kNoMaskPosition);
    platform::Message waiting;
    EXPECT_EQ(PeekMessageW(waiting, window, platform::WM_CHAR, platform::WM_CHAR, platform::PM_REMOVE),
              !result);
    return result;
  };
  on_event_ = [&](uint32_t event, _FldS*, void* argument) -> uint64_t {
    if (event != kEventFldCharacterCheck) return 0;
    const auto& info = *static_cast<_FldChrCheckInfoS*>(argument);
    EXPECT_EQ(std::tuple(info.tag, info.window, info.caller_word), std::tuple(286, window, 1u));
    return info.character == u'7' ? 17 : 0;
  };
  EXPECT_EQ(key(u'x'), kInvalidCharacter);
  EXPECT_THAT(ListedErrors(), ElementsAre("Not here"));
  EXPECT_EQ(key(u'7'), kProgrammerRefused);
  EXPECT_EQ(key(u'1'), kSuccess);
  EXPECT_THAT(ListedErrors(), IsEmpty());
  EXPECT_THAT(status_bar_, ElementsAre("Error - Not here."));
  EXPECT_THAT(EventsBesideCharacters(), ElementsAre("1230 NUMBER"));
  EndWindowTest();
}

TEST_F(Validation, NumbersAreRoundedBoundedAndFormatted) {
  const NewField price = {.type = kFldCurrency,
                          .size = 8,
                          .decimals = 2,
                          .minimum = u"-5",
                          .maximum = u"5000",
                          .display_mask = u"#,###.##$"};
  const NewField huge = {
      .type = kFldDecimal, .size = 22, .decimals = 2, .display_mask = u"##################.##"};
  ExpectCases({
      {price, u"1234.5", 0, "1,234.50$"},
      {price, u"1.005", 0, "    1.00$"},
      {price, u"5000.004", 0, "5,000.00$"},
      {price, u"5000.01", kInvalidRange},
      {price, u"(5.01)", kInvalidRange},
      {price, u"1.2.3", kInvalidCharacter},
      {price, u"12x", kInvalidCharacter},
      {price, u"12,50", kInvalidCharacter},
      {price, u"1-2", kInvalidCharacter},
      {{.type = kFldNumber}, u"1,500", 0, "1500"},
      {price, u"", 0},
      {huge, u"99999999999999.99", 0, "    99999999999999.99"},
      {huge, u"9007199254740993", 0, "  9007199254740993.00"},
      {huge, u"-9999999999999999.995", 0, " -10000000000000000.00"},
      {huge, u"1.0050000000000000000", 0, "                 1.00"},
      {{.type = kFldDecimal, .size = 5, .decimals = 2}, u"1000", kInvalidRange},
      {{.type = kFldCurrency, .size = 8, .decimals = 2}, u"12.346", 0, "12.35"},
      {{.type = kFldDecimal, .size = 4, .decimals = 4}, u"0.25", 0},
      {{.type = kFldDecimal, .size = 4, .decimals = 4}, u"1.25", kInvalidRange},
      {{.type = kFldNumber, .size = 200}, u"12", 0},
      {{.type = kFldDecimal, .size = 5, .decimals = 2, .display_mask = u"###.##"}, u"123.45", kInvalidRange},
      {{.type = kFldDecimal, .size = 5, .decimals = 2, .display_mask = u"###.#"}, u"123.449", 0, "123.4"},
      {{.type = kFldNumber, .size = 3, .display_mask = u"###"}, u"-123", kInvalidRange},
      {{.type = kFldNumber, .display_mask = u"###"}, u"1000", kValueTruncated},
      {{.type = kFldNumber, .least_size = 3}, u"0012", kValueTooShort},
      {{.type = kFldNumber, .input_mask = u"^12$"}, u" 012", 0},
  });
}

TEST_F(Validation, APastedPointStaysThePointUnderACommaLocale) {
  UseNumberLocale(u"€", u',', u' ');
  _FldS* field = AddField({.type = kFldDecimal, .decimals = 2});
  for (const char16_t* typed : {u"12.5", u"12,5"}) {
    Type(field, typed);
    EXPECT_EQ(Validate(field), kSuccess);
    FldCnvValToDbValF(field);
    EXPECT_EQ(Shown(field) + " " + Stored(field), "12,5 12.5");
  }
  EXPECT_EQ(std::ranges::count(TakeEvents(), "1151 F 9"), 1);
}

TEST_F(Validation, AWholeNumberIsShownAsItIsUnderstood) {
  ExpectCases({{{.type = kFldNumber}, u"1,000", kSuccess, "1000"},
               {{.type = kFldNumber}, u"1.5", kInvalidCharacter}});
  for (const char16_t thousands : {u' ', u'.'}) {
    UseNumberLocale(u"€", u',', thousands);
    ExpectCases({{{.type = kFldNumber}, u"1,000", kSuccess, "1"},
                 {{.type = kFldNumber}, u"1 000", kSuccess, "1000"},
                 {{.type = kFldNumber}, u"2,5", kInvalidCharacter},
                 {{.type = kFldNumber, .display_mask = u"#,###"}, u"2,5", kInvalidCharacter}});
  }
}

TEST_F(Validation, ANumberThatOutgrowsItsFieldPassesWithAMessage) {
  _FldS* field = AddField({.type = kFldCurrency, .display_mask = u"###$"});
  UseNumberLocale(u"CHF", u'.', u',');
  Type(field, u"12");
  EXPECT_EQ(Validate(field), kSuccess);
  EXPECT_EQ(Shown(field), "12");
  ExpectBoxes({"'F' in the group 'G' is too small"});
}

TEST_F(Validation, DatesAndTimes) {
  platform::SetTimeZone("UTC");
  platform::SetClock(platform::FileTime::From((11644473600 + 1577262615) * 10000000), 0);
  ExpectCases({
      {{.type = kFldDate}, u"29/02/2020", 0},
      {{.type = kFldDate}, u"29.02.2019", kInvalidFieldDate},
      {{.type = kFldDate, .least_size = 10}, u"@1", 0, "25.12.2019"},
      {{.type = kFldTime, .size = 8}, u"23:59", 0},
      {{.type = kFldTime, .size = 8}, u"24h00", kInvalidFieldTime},
      {{.type = kFldDate}, u"5/1/24", 0, "05.01.2024"},
      {{.type = kFldDateTime, .size = 19}, u"5.1.24 9:30", 0, "05.01.2024 09h30"},
      {{.type = kFldTime, .size = 8}, u"12:5", kInvalidFieldTime},
      {{.type = kFldTime, .size = 8}, u"12:05:3", kInvalidFieldTime},
      {{.type = kFldTime, .size = 5}, u"@", 0, "08h30"},
      {{.type = kFldDateTime, .size = 20}, u"@", 0, "25.12.2019 08h30h15"},
      {{.type = kFldDateTime}, u"@", 0, "25.12.2019 08"},
      {{.type = kFldTime, .size = 8}, u"9.05", 0, "09h05"},
      {{.type = kFldDate}, u"25122019", 0, "25.12.2019"},
      {{.type = kFldDateTime}, u"25.12.2019", kInvalidFieldTime},
      {{.type = kFldDateTime}, u"5.1.24", kInvalidFieldTime},
      {{.type = kFldDateTime}, u"25.13.2019 25", kInvalidFieldDate},
      {{.type = kFldDateTime}, u"25.12.2019 25", kInvalidFieldTime},
  });
}

TEST_F(Validation, TextsAndChoices) {
  const NewField code = {.type = kFldFormattedString,
                         .size = 5,
                         .attributes = kAttrRequired,
                         .least_size = 5,
                         .input_mask = u">L#_ #.-#"};
  const char16_t* formula = u"@(1)(2)+{10}%(3)#";
  ExpectCases({
      {{.attributes = kAttrRequired}, u"", kValueRequired},
      {{.type = kFldNumericMultipleChoice, .attributes = kAttrRequired}, u"", 0},
      {{.type = kFldRaw, .attributes = kAttrRequired, .least_size = 4}, u"", 0},
      {{.least_size = 3}, u"", 0},
      {{.least_size = 3}, u"ab", kValueTooShort},
      {{.least_size = 3, .input_mask = u"^[0-9]+$"}, u"ab", kInvalidCharacter},
      {{.input_mask = u"(("}, u"ab", 0},
      {code, u"h2 3-4", 0, "H2 3-4"},
      {code, u"H2 3-", kValueTooShort},
      {code, u"H2 x-4", kInvalidCharacter},
      {code, u"    -", kValueRequired},
      {{.type = kFldFormattedString, .input_mask = u"##.-##"}, u"  -", 0},
      {{.type = kFldHexadecimal}, u"fg", kInvalidCharacter, "FG"},
      {{.type = kFldHexadecimal, .size = 4, .display_flags = kJustifyRight}, u"ff", 0, "  FF"},
      {{.size = 5, .display_flags = +kJustifyRight | kDispBlankAsUnderscore}, u"a b", 0, "  a_b"},
      {{.display_flags = kDispNameCase | +kJustifyLeft}, u" jean-luc", 0, "Jean-Luc"},
      {{.type = kFldAlphanumericChoice, .choices = u"Red,Blue"}, u"blue", 0, "Blue"},
      {{.type = kFldAlphanumericChoice, .choices = u"Red,Blue"}, u"Pink", kInvalidChoice},
      {{.type = kFldNumericChoice, .choices = u"1= Yes,2= No"}, u"no", 0, " No"},
      {{.type = kFldMultipleChoice, .choices = u"A,B,C"}, u"A,C", 0},
      {{.type = kFldMultipleChoice, .choices = u"A,B,C"}, u"A,D", kInvalidChoice},
      {{.type = kFldMultipleChoice, .choices = u"red=R,green=G,blue=B"}, u"R,G", 0},
      {{.type = kFldMultipleChoice, .choices = u"red=R,green=G,blue=B"}, u"R,G,B", kValueTruncated},
      {{.type = kFldNumericChoice, .size = 1, .choices = u"1=A,10=B"}, u"B", kValueTruncated},
      {{.type = kFldLogical}, u"Y", kInvalidChoice},
      {{.check_digit = formula}, u"572", 0},
      {{.check_digit = formula}, u"573", kInvalidCheckDigit},
      {{.check_digit = formula}, u"", 0},
      {{.check_digit = formula + 1}, u"573", 0},
  });
}

TEST_F(Validation, EventsComeInOrderAndOncePerChange) {
  WatchLines();
  _FldS* field =
      AddField({.type = kFldDecimal, .decimals = 1, .display_mask = u"#,###.#", .default_text = u"1,200.0"});
  u16string seen;
  on_event_ = [&](uint32_t event, _FldS*, void* argument) {
    if (event == kEventFldCharacterCheck) seen += static_cast<_FldChrCheckInfoS*>(argument)->character;
    return 0;
  };
  EXPECT_EQ(Validate(field), kSuccess);
  EXPECT_EQ(seen, u"1200");
  EXPECT_THAT(EventsBesideCharacters(), ElementsAre("1125 F", "1151 F 2", "1178 F 0", "1128 F 0"));
  EXPECT_EQ(Validate(field), kSuccess);
  EXPECT_THAT(TakeEvents(), IsEmpty());

  Type(field, u"5");
  FldSetValChgStateF(field, false);
  lines_changed_ = 0;
  EXPECT_EQ(FldFormatValF(nullptr, nullptr, field), kSuccess);
  EXPECT_THAT(TakeEvents(), ElementsAre("1151 F 9"));
  EXPECT_EQ(std::tuple(Value(field), FldIsValChgB(field), FldIsValValidB(field), lines_changed_),
            std::tuple("5.0", true, false, 1u));

  _FldS* upper = AddField({.name = u"U", .type = kFldUpperAlphanumeric, .least_size = 2});
  Type(upper, u"a");
  EXPECT_EQ(Validate(upper), kValueTooShort);
  EXPECT_THAT(EventsBesideCharacters(), ElementsAre("1178 U 0", "1151 U 9", "1230 U"));
}

// Otherwise, a user who passes the field on his way to a search would be asked whether to save.
TEST_F(Validation, AnEmptyFieldThatIsPassedIsNoChange) {
  _FldS* name = AddField({.display_flags = kDispNameCase | +kJustifyLeft});
  EXPECT_EQ(Validate(name), kSuccess);
  EXPECT_FALSE(FldIsValChgB(name));
}

TEST_F(Validation, AHandlerMayRefuseInItsOwnWords) {
  for (uint32_t refusing : {kEventFldBeforeValid, kEventFldCharacterCheck, kEventFldValid}) {
    on_event_ = [&](uint32_t event, _FldS* field, void*) {
      if (event == refusing) PrgAddErrorH(0, 1, kLevelError, u"Not today", u"", kObjectField, field);
      return event == refusing ? 17 : 0;
    };
    Type(name_, u"Ada");
    char16_t text[40];
    EXPECT_EQ(FldExValidValF(nullptr, nullptr, name_, text, std::size(text)), kProgrammerRefused);
    EXPECT_EQ(u16string(text), u"Error - Not today.");
    EXPECT_FALSE(FldIsValValidB(name_));
    EXPECT_THAT(ListedErrors(), ElementsAre("Not today"));
  }
  EXPECT_THAT(status_bar_, IsEmpty());
}

TEST_F(Validation, AJoinFillsOtherFieldsAndMayHaveToMatch) {
  SetAtoms({{u"J", u"SELECT NAME,CITY FROM CUSTOMERS WHERE ID=:NUMBER"},
            {u"$ANSNF.CUST.NUMBER", u"Client inconnu"}});
  UseLanguage(1);
  FldChgJoinAtomNameF(id_, u"J");
  FldSetFldAttrF(id_, kAttrJoinAfterValidation);
  Type(id_, u"3");
  EXPECT_EQ(Validate(id_), kSuccess);
  EXPECT_EQ(Shown(name_) + Shown(city_), "AdaLyon");
  Type(id_, u"9");
  EXPECT_EQ(Validate(id_), kSuccess);

  FldSetFldAttrF(id_, kAttrJoin | kAttrJoinRequired);
  Type(id_, u"9");
  char16_t text[40];
  EXPECT_EQ(FldExValidValF(nullptr, nullptr, id_, text, std::size(text)), kNotFound);
  EXPECT_EQ(u16string(text), u"Erreur -  Client inconnu.");
  EXPECT_FALSE(FldIsValValidB(id_));
}

TEST_F(Validation, ATextIsCheckedWithoutTouchingTheField) {
  SetAtom(u"$ANSNOR", u"Too much");
  _FldS* field = AddField(
      {.type = kFldNumber, .size = 3, .attributes = kAttrRequired, .maximum = u"50", .display_mask = u"###"});
  Type(field, u"7");
  const uint32_t state = field->state;
  const struct {
    uint32_t mode;
    const char16_t* text;
    ResultCode result;
    bool truncated = false;
  } kCases[] = {{0, u"50", 0}, {0, u"", 41},           {1, u"", 0},
                {1, u"51", 0}, {1, u"x", 33},          {2, u"51", 0},
                {2, u"", 41},  {0, u"  12x", 0, true}, {4, u"51", 34}};
  for (const auto& c : kCases) {
    bool truncated = !c.truncated;
    EXPECT_EQ(FldIsThisValValidF(nullptr, nullptr, field, c.mode, c.text, &truncated), c.result);
    EXPECT_EQ(truncated, c.truncated);
  }
  EXPECT_THAT(ListedErrors(), ElementsAre("Too much"));

  char16_t buffer[5] = u"8";
  EXPECT_EQ(FldCheckValF(nullptr, nullptr, field, buffer, kCheckNoCharacterEvent | kCheckQuietly), kSuccess);
  EXPECT_EQ(u16string(buffer), u"  8");
  EXPECT_EQ(std::tuple(Shown(field), field->state), std::tuple("7", state));
  EXPECT_THAT(TakeEvents(), IsEmpty());
  EXPECT_THAT(status_bar_, IsEmpty());
}

TEST_F(Validation, EachFailureOfAGroupShowsItsOwnTextOnce) {
  SetAtoms({{u"$ANSRE", u"Needed"},
            {u"$ANSID", u"No date"},
            {u"$ANSCD.CARD", u"Bad card"},
            {u"$ANSNCM", u"No such"}});
  AddField({.name = u"FINE"});
  AddField({.name = u"ASIDE", .attributes = kAttrRequired | kAttrOutOfLine});
  _FldS* name = AddField({.name = u"NAME", .attributes = kAttrRequired});
  _FldS* made = AddField({.name = u"MADE", .type = kFldDate, .attributes = kAttrStampOnInsert});
  Type(made, u"01.01.2500");
  Type(AddField({.name = u"CARD", .check_digit = u"@(1)(2)#"}), u"12");
  Type(AddField({.name = u"COLOUR", .type = kFldAlphanumericChoice, .choices = u"R,G"}), u"B");

  _FldS* failed;
  uint32_t made_visible = 1;
  const auto validate = [&](uint32_t field_class, bool stop, bool clear = true) {
    return FldGrpExValidAllValF(u"g", field_class, stop, clear, nullptr, nullptr, &failed, &made_visible);
  };
  EXPECT_EQ(FldGrpValidAllValF(u"G", false, true, nullptr, nullptr, &failed, &made_visible), kValueRequired);
  EXPECT_EQ(std::tuple(failed, made_visible), std::tuple(name, 0u));
  EXPECT_THAT(ListedErrors(), ElementsAre("Needed", "No date", "Bad card", "No such"));
  EXPECT_THAT(status_bar_, ElementsAre("Error - Needed.", "Error - No date (DD.MM.YYYY).",
                                       "Error - Bad card.", "Error - No such."));

  EXPECT_EQ(validate(kClassEntered, false), kValueRequired);
  EXPECT_THAT(ListedErrors(), ElementsAre("Needed", "Bad card", "No such"));
  EXPECT_EQ(validate(kClassAll, true), kValueRequired);
  EXPECT_EQ(validate(kClassFilledOnInsert, false, false), kInvalidFieldDate);
  EXPECT_EQ(failed, made);
  EXPECT_THAT(ListedErrors(), ElementsAre("Needed", "No date"));
  EXPECT_EQ(validate(kClassNone, false), kSuccess);
  EXPECT_EQ(failed, nullptr);
  EXPECT_EQ(FldGrpValidAllValF(u"NONE", false, true, nullptr, nullptr, nullptr, nullptr), kSuccess);
}

TEST_F(Validation, AFailingFieldOutOfReachIsRevealedButNotItsPassword) {
  _FldS* field = AddField({.attributes = kAttrEchoOff | kAttrHidden | kAttrNotSelectable, .least_size = 8});
  FldChgUserVisibleFlagF(field, false);
  Type(field, u"secret");
  uint32_t made_visible;
  PrgSetTavrixModeV(true);
  EXPECT_EQ(FldGrpValidAllValF(u"G", true, true, nullptr, nullptr, nullptr, &made_visible), kValueTooShort);
  EXPECT_FALSE(made_visible || FldIsVisibleB(field));

  PrgSetTavrixModeV(false);
  TakeEvents();
  EXPECT_EQ(FldGrpValidAllValF(u"G", true, true, nullptr, nullptr, nullptr, &made_visible), kValueTooShort);
  EXPECT_EQ(made_visible, ~0u);
  EXPECT_TRUE(FldIsSelectableB(field));
  EXPECT_EQ(std::tuple(field->prompt_x, field->prompt_y, field->value_x, field->value_y),
            std::tuple(1u, 1u, 1u, 2u));
  EXPECT_THAT(EventsBesideCharacters(), ElementsAre("1178 F 0", "1230 F", "1233 F 3", "1245 F 2"));
  ExpectBoxes({"field F (in group G) contains an invalid value.\nValue='******'"});
}

TEST_F(Validation, HandlersMayDeleteTheFieldOrMoveItsValue) {
  for (uint32_t fatal : {1125, 1151, 1178, 1142, 1128, 1230, 1233, 1245}) {
    _FldS* field = AddField(
        {.type = kFldNumber, .attributes = kAttrHidden, .display_mask = u"###", .default_text = u"12"});
    _FldS* next = AddField({.name = u"NEXT"});
    on_event_ = [&](uint32_t event, _FldS* subject, void*) {
      if (subject == field && event == fatal) FldDelFldF(field);
      return subject == field && event == kEventFldValid ? 34 : 0;
    };
    _FldS* failed = next;
    EXPECT_NE(FldGrpValidAllValF(u"G", false, true, nullptr, nullptr, &failed, nullptr), kSuccess) << fatal;
    EXPECT_EQ(failed, nullptr);
    EXPECT_TRUE(FldIsValValidB(next));
    char16_t text[] = u"1";
    for (ResultCode result :
         {Validate(field), FldCheckCurValF(nullptr, nullptr, field),
          FldCheckValF(nullptr, nullptr, field, text, 0), FldValidChrF(nullptr, field, text, 0, 0),
          FldIsThisValValidF(nullptr, nullptr, field, 0, text, nullptr)})
      EXPECT_EQ(result, kBadHandle);
    FldDelFldF(next);
  }

  _FldS* field = AddField({.type = kFldNumber, .display_mask = u"###"});
  on_event_ = [&](uint32_t event, _FldS*, void*) {
    return event == kEventFldCharacterCheck ? GrowValue(*field, field->value_size + 1) : 0;
  };
  Type(field, u"12");
  EXPECT_EQ(Validate(field), kSuccess);
  EXPECT_EQ(Shown(field), " 12");
}

}  // namespace
