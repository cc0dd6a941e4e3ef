#include "resources/default_dialogs.h"
#include "tests/fields/with_tables.h"
#include "tests/support/desktop_driver.h"
#include "tests/support/modules.h"
#include "tests/support/window.h"

namespace {

using namespace platform;
using namespace platform::driver;
using std::string, std::u16string;
using testing::ElementsAre;
using testing::IsEmpty;

class DefaultAnswers : public WithTables {
 protected:
  DefaultAnswers() { UseNumberLocale(u"$", u'.', u','); }

  struct Case {
    NewField field;
    const char16_t* constant;
    uint32_t operation, unit;
    const char16_t* step;
    const char* shown;
  };
  void ExpectCases(std::initializer_list<Case> cases) {
    for (const Case& c : cases) {
      _FldS* field = AddField(c.field);
      FldChgDefValMethodF(field, kDefaultConstant, c.constant, nullptr, c.operation, c.unit, c.step, 0);
      u16string buffer(field->value_size, u'?');
      EXPECT_EQ(FldGetDefValF(nullptr, field, buffer.data()), kSuccess);
      EXPECT_EQ(Utf8(TrimRight(buffer)), c.shown);
      EXPECT_FALSE(FldIsValSetB(field));
      EXPECT_EQ(FldChgValToDefValF(nullptr, field), kSuccess);
      EXPECT_EQ(Shown(field), c.shown);
      FldDelFldF(field);
    }
  }
  // Returns "method|constant|source|operation|unit|step|settings".
  static string MethodOf(_FldS* field) {
    uint32_t method, operation, unit, settings;
    const char16_t *constant, *source, *step;
    if (FldGetDefValMethodF(field, &method, &constant, &source, &operation, &unit, &step, &settings))
      return "none";
    return (std::ostringstream() << method << '|' << Utf8(constant) << '|' << Utf8(source) << '|' << operation
                                 << '|' << unit << '|' << Utf8(step) << '|' << settings)
        .str();
  }
};

TEST_F(DefaultAnswers, TheMethodIsKeptReplacedAndDeleted) {
  EXPECT_EQ(MethodOf(id_), "1| ||0|0| |0");
  EXPECT_EQ(FldCreateDefValMethodF(id_, 1, u"1", nullptr, 0, 0, nullptr, 0), kAlreadyExists);
  EXPECT_EQ(FldChgDefValMethodF(id_, 2, u"12", u"NAME ", 2, 3, u"0.5", kUserAutoSkip), kSuccess);
  EXPECT_TRUE(FldIsAutoSkipB(id_));

  const char16_t *constant, *source, *step;
  FldGetDefValMethodF(id_, nullptr, &constant, &source, nullptr, nullptr, &step, nullptr);
  EXPECT_EQ(FldChgDefValMethodF(id_, 2, constant, source, 2, 3, step, kUserRequired), kSuccess);
  EXPECT_EQ(MethodOf(id_), "2|12   |NAME|2|3|0.5|1024");

  EXPECT_EQ(FldDelDefValMethodF(id_), kSuccess);
  EXPECT_EQ(FldDelDefValMethodF(id_), kNotFound);
  EXPECT_EQ(MethodOf(id_), "none");
  EXPECT_EQ(FldChgValToDefValF(nullptr, id_), kSuccess);
  EXPECT_EQ(FldCreateDefValMethodF(id_, 1, u"1234567", nullptr, 0, 0, nullptr, 0), kSuccess);
  EXPECT_EQ(MethodOf(id_), "1|12345||0|0| |0");
}

TEST_F(DefaultAnswers, TextsConstantsAndSteps) {
  const NewField amount = {.type = kFldDecimal, .size = 6, .decimals = 2, .minimum = u"1", .maximum = u"100"};
  const NewField phone = {.type = kFldFormattedString, .size = 5, .input_mask = u"_(##_)#.-#"};
  const u16string long_text(90, u'x');
  ExpectCases({
      {{.size = 4, .default_text = u"Paris"}, u"Lyon", 0, 0, nullptr, "Pari"},
      {{.default_text = u"  "}, u"Lyon", 0, 0, nullptr, "Lyon"},
      {{.attributes = kAttrNoDefault, .default_text = u"Paris"}, u"Lyon", 0, 0, nullptr, ""},
      {{.size = 200}, long_text.c_str(), 0, 0, nullptr, string(80, 'x').c_str()},
      {amount, u"2.25", kStepAdd, 0, u"0.5", "2.75"},
      {amount, u"99", kStepAdd, 0, u"5", "100"},
      {amount, u"3", kStepSubtract, 0, u"5", "1"},
      {amount, u"3", kStepAdd, 0, u"x", "3"},
      {amount, u"many", kStepAdd, 0, u"1", "many"},
      {amount, u"", kStepAdd, 0, u"1", ""},
      {{.type = kFldNumber, .size = 3}, u"999", kStepAdd, 0, u"2", "001"},
      {{.type = kFldDecimal, .size = 6, .decimals = 2}, u"100", kStepAdd, 0, u"0.125", "100.12"},
      {{}, u"A9", kStepAdd, kUnitDigits, u"x", "A0"},
      {{}, u"A9", kStepAdd, kUnitLetters, u"5", "B9"},
      {{}, u"A9", kStepAdd, kUnitLettersAndDigits, u"1", "AA"},
      {{}, u"B10", kStepSubtract, kUnitDigits, u"1", "B09"},
      {{}, u"BA1", kStepSubtract, kUnitLetters, u"1", "AZ1"},
      {{}, u"B0", kStepSubtract, kUnitLettersAndDigits, u"1", "AZ"},
      {{}, u"A9", kStepAdd, kUnitNone, u"1", "A9"},
      {{}, u"A9", kStepAdd, kUnitDigits, u" ", "A9"},
      {{.type = kFldDate}, u"2019/12/25", kStepAdd, 1, u"1", "2019/12/25"},
      {{.type = kFldHexadecimal}, u"19", kStepAdd, 1, u"1", "19"},
      {phone, u"1234", 0, 0, nullptr, "(12)3-4"},
      {phone, u"(12)3-4", kStepAdd, kUnitDigits, u"1", "(12)3-5"},
      {phone, u"", 0, 0, nullptr, "(  ) -"},
  });
}

TEST_F(DefaultAnswers, NumbersKeepTheirSizeUnderACommaLocale) {
  UseNumberLocale(u"€", u',', u' ');
  ExpectCases({
      {{.type = kFldDecimal, .decimals = 2, .default_text = u"2.5"}, u"", 0, 0, nullptr, "2,5"},
      {{.type = kFldDecimal, .decimals = 2, .default_text = u"1.000,5"}, u"", 0, 0, nullptr, "1.000,5"},
      {{.default_text = u"2.5"}, u"", 0, 0, nullptr, "2.5"},
      {{.type = kFldDecimal, .decimals = 2}, u"2,5", kStepAdd, 0, u"0.25", "2,75"},
      {{.type = kFldDecimal, .decimals = 2}, u"2,5", kStepAdd, 0, u"0,25", "2,75"},
      {{.type = kFldDecimal, .decimals = 2}, u"2.5", 0, 0, nullptr, "2.5"},
  });

  _FldS* total =
      AddField({.name = u"TOTAL", .type = kFldCurrency, .decimals = 2, .display_mask = u"###,###,###.##"});
  _FldS* next = AddField({.type = kFldCurrency, .decimals = 2, .display_mask = u"#,###.##"});
  FldChgValF(nullptr, total, u"1234.5", true);
  for (const auto& [step, stored] : {std::pair(u"1", "1235.5"), {u"", "1234.5"}}) {
    FldChgDefValMethodF(next, kDefaultFromField, nullptr, u"total", kStepAdd, 0, step, 0);
    FldClearValF(next);
    EXPECT_EQ(FldValidValF(nullptr, nullptr, next), kSuccess);
    FldCnvValToDbValF(next);
    EXPECT_EQ(Stored(next), stored);
  }
}

TEST_F(DefaultAnswers, AValueThatStandsToTheRightBeginsWithItsFirstCharacterElsewhere) {
  _FldS* right = AddField({.name = u"RIGHT", .display_flags = 2});
  FldChgValF(nullptr, right, u"A12", true);
  ASSERT_EQ(Shown(right), "       A12");
  char16_t read[11], *script_value;
  bool must_free;
  EXPECT_EQ(FldCnvValFromExtToProgWithFldF(right->value, read, 11, right), kSuccess);
  EXPECT_EQ(u16string(read), u"A12");
  EXPECT_EQ(FldCnvTxtToPrgValF(right, right->value, read, 11, &script_value, &must_free), kSuccess);
  EXPECT_EQ(u16string(script_value), u"A12");
  for (const NewField& definition : {NewField(), {.size = 4}, {.display_flags = 2}}) {
    _FldS* field = AddField(definition);
    FldChgDefValMethodF(field, kDefaultFromField, nullptr, u"RIGHT", 0, 0, nullptr, 0);
    EXPECT_EQ(FldValidValF(nullptr, nullptr, field), kSuccess);
    FldCnvValToDbValF(field);
    EXPECT_EQ(Stored(field), "A12");
    EXPECT_EQ(FldChgValToDefValF(nullptr, field), kSuccess);
    EXPECT_TRUE(FldIsValValidB(field)) << "the same answer changes nothing";
    FldClearValF(field);
    EXPECT_EQ(FldCopyFldToFldF(nullptr, right, field, kCopyToDbForm), kSuccess);
    EXPECT_EQ(Stored(field), "A12");
    FldDelFldF(field);
  }
}

TEST_F(DefaultAnswers, TheLiteralsOfAnEmptyValueAreNone) {
  _FldS* phone = AddField({.name = u"PHONE", .type = kFldFormattedString, .input_mask = u"_(##_)###.-####"});
  _FldS* text = AddField({});
  FldChgDefValMethodF(text, kDefaultFromField, nullptr, u"PHONE", 0, 0, nullptr, 0);
  FldClearValF(phone);
  EXPECT_EQ(FldChgValToDefValF(nullptr, text), kSuccess);
  EXPECT_EQ(Shown(phone) + Shown(text), "(  )   -");
}

TEST_F(DefaultAnswers, OnlyADefaultThatChangesTheValueIsAnnounced) {
  WatchLines(name_->GroupName());
  FldChgDefValMethodF(name_, kDefaultConstant, u"Ada", nullptr, 0, 0, nullptr, 0);
  name_->state = kValValid | kValTypedOrLoaded;
  EXPECT_EQ(FldChgValToDefValF(nullptr, name_), kSuccess);
  EXPECT_EQ(FldGetValStateU(name_), kValSet | kBothChanged);
  EXPECT_FALSE(IsChangedByUser(*name_));
  EXPECT_THAT(TakeEvents(), ElementsAre("1125 NAME", "1151 NAME 2"));

  name_->state = kValValid | kValTypedOrLoaded;
  EXPECT_EQ(FldChgValToDefValF(nullptr, name_), kSuccess);
  EXPECT_EQ(name_->state, kValSet | kValValid);
  EXPECT_THAT(TakeEvents(), ElementsAre("1125 NAME"));
  EXPECT_EQ(lines_changed_, 1u);

  char16_t buffer[11] = u"Ada";
  EXPECT_EQ(FldComputeDefValF(name_, buffer, 11), kNotFound);
  EXPECT_EQ(FldComputeDefValF(city_, buffer, 3), kSuccess);
  EXPECT_EQ(u16string(buffer), u"  ");
  FldSetDefValF(name_, u"Tom");
  EXPECT_EQ(FldGetDefValTxtF(name_, buffer), kSuccess);
  EXPECT_EQ(u16string(buffer), u"Tom       ");
}

TEST_F(DefaultAnswers, AValueWithoutADefaultStaysWhole) {
  _FldS* memo = AddField({.type = kFldMemo, .size = 200});
  FldChgDefValMethodF(memo, kDefaultFromField, nullptr, u"GONE", 0, 0, nullptr, 0);
  Type(memo, u16string(150, u'x'));
  _FldS* code = AddField(
      {.name = u"CODE", .type = kFldFormattedString, .attributes = kAttrNoDefault, .input_mask = u"##_-##"});
  Type(code, u"12-34");
  EXPECT_EQ(FldGrpChgAllValToDefValF(u"G", nullptr), kSuccess);
  EXPECT_EQ(Shown(memo) + Shown(code), string(150, 'x') + "12-34");
}

TEST_F(DefaultAnswers, ABlankOneReplacesNoValueButInANewLine) {
  SetAtom(u"NONE", u"SELECT SINCE FROM CUSTOMERS WHERE ID=0");
  FldChgJoinAtomNameF(city_, u"NONE");
  FldSetFldAttrF(city_, kAttrDefaultBySql);
  Type(name_, u"Ada");
  Type(city_, u"Rome");
  EXPECT_EQ(FldGrpChgAllValToDefValF(u"CUST", nullptr), kSuccess);
  EXPECT_EQ(Shown(name_) + " " + Shown(city_), "Ada Rome");
  EXPECT_EQ(FldGrpApplyAllDefValF(u"CUST", nullptr, false), kSuccess);
  EXPECT_EQ(Shown(name_) + Shown(city_), "");
}

TEST_F(DefaultAnswers, AGroupTakesThemFromSqlAndFromHandlers) {
  SetAtom(u"NEXT", u"SELECT MAX(ID)+1 FROM CUSTOMERS");
  SetAtom(u"NONE", u"SELECT SINCE FROM CUSTOMERS WHERE ID=0");
  for (const auto& [field, atom] : {std::pair(id_, u"NEXT"), {since_, u"NONE"}, {city_, u"LOST"}}) {
    FldChgJoinAtomNameF(field, atom);
    FldSetFldAttrF(field, kAttrDefaultBySql);
    FldSetDefValF(field, u"77");
  }
  _FldS* aside = AddField({.group = u"CUST", .attributes = kAttrOutOfLine, .default_text = u"x"});
  TakeEvents();
  char16_t buffer[6];
  EXPECT_EQ(FldGetDefValF(nullptr, id_, buffer), kSuccess);
  EXPECT_EQ(u16string(buffer), u"4    ");
  EXPECT_EQ(Shown(id_), "");
  EXPECT_THAT(TakeEvents(), IsEmpty());

  Type(logo_, u"ab");
  on_event_ = [&](uint32_t event, _FldS* field, void* argument) {
    const auto* info = static_cast<_FldDefAnsInfoS*>(argument);
    if (event == kEventFldDefaultAnswer && field == name_ && info->tag == 285)
      CopyCut(info->value, info->value_size + 1, u"Eve");
    return 0;
  };
  EXPECT_EQ(FldGrpApplyAllDefValF(u"CUST", nullptr, false), kSuccess);
  ExpectBoxes({"command LOST attached to the field TOWN"});
  EXPECT_EQ(Value(id_) + Shown(city_) + Shown(since_) + Shown(aside), "4");
  EXPECT_EQ(u16string(name_->value), u"Eve       ");
  EXPECT_TRUE(FldIsValNullB(logo_));
  EXPECT_TRUE(FldGrpHasOnlyDefValB(u"CUST"));

  SetAtom(u"NEXT", u"SELECT abs(-9223372036854775807 - ID) FROM CUSTOMERS");
  name_->state = 0;
  EXPECT_NE(FldGrpChgAllValToDefValF(u"CUST", nullptr), kSuccess);
  EXPECT_FALSE(FldIsValSetB(name_));
  TakeDbErrors();
  EXPECT_EQ(FldGrpChgAllValToDefValF(u"NOBODY", nullptr), kNotFound);
}

// ---- The dialogs

class DefaultDialogs : public DefaultAnswers {
 protected:
  DefaultDialogs() {
    MisFindCurMasterP()->main_window = form_ =
        CreateTestWindow({.place = {100, 100, 500, 400}},
                         [this](Handle window, uint32_t message, uint64_t wparam, int64_t lparam) {
                           redraws_ += message == 1025;
                           return DefWindowProcW(window, message, wparam, lparam);
                         });
    SetFocus(form_);
  }
  ~DefaultDialogs() override {
    EXPECT_EQ(GetFocus(), form_);
    EXPECT_THAT(Complaints(), IsEmpty());
    EXPECT_THAT(Unanswered(), IsEmpty());
    EXPECT_EQ(StepsLeft(), 0u);
    EndWindowTest();
  }

  void Edit(_FldS* field, std::vector<Step> steps) {
    QueueSteps(std::move(steps));
    FldOpenDefValDlgV(form_, form_, field);
  }
  static Step HasRows(int32_t id, std::vector<u16string> rows) {
    return [=](const ModalInfo& dialog) { EXPECT_EQ(Rows(GetDlgItem(dialog.window, id)), rows); };
  }
  static Step Checked(std::vector<int32_t> wanted) {
    return [=](const ModalInfo& dialog) {
      std::vector<int32_t> ids;
      for (int32_t id : {15, 16, 30, 31, 40, 41, 42, 50, 51, 52, 60, 61, 62, 80, 82})
        if (GetDlgItem(dialog.window, id) && IsDlgButtonChecked(dialog.window, id)) ids.push_back(id);
      EXPECT_EQ(ids, wanted);
    };
  }

  Handle form_;
  uint32_t redraws_ = 0;
};

TEST_F(DefaultDialogs, TheNextRecordBeginsAsAnotherFieldPlusOne) {
  _FldS* first = AddField({.name = u"FIRST", .type = kFldNumber, .prompt = u"Starts at"});
  _FldS* last = AddField({.name = u"LAST", .type = kFldNumber, .attributes = kAttrNoDefault});
  AddField({.name = u"LIMIT", .type = kFldNumber, .attributes = kAttrNotSelectable});
  QueueSteps({HasRows(kDefaultFields, {u"Starts at", u"[LAST]"}), step::Press(kDefaultModify),
              step::DoubleClickRow(kDefaultFields, 1), step::SelectRow(kDefaultFields, 0),
              step::Press(kDefaultModify),
              [](const ModalInfo& dialog) {
                EXPECT_EQ(Find({.text = u"Starts at"}), dialog.window);
                EXPECT_EQ(GetDlgCtrlID(GetFocus()), kOriginConstant);
              },
              HasRows(kOriginFields, {u"[LAST]", u"[LIMIT]"}), step::Press(kOriginField), step::Press(IDOK),
              [](const ModalInfo&) { EXPECT_EQ(Beeps(0), 1u); }, step::SelectRow(kOriginFields, 0),
              step::SetText(kOperationStep, u" 1 "), step::Press(IDOK),
              step::DoubleClickRow(kDefaultFields, 0), Checked({16, 30}), step::Press(IDOK),
              step::Press(IDCANCEL)});
  FldOpenDefValFldListDlgV(u"G", form_);
  EXPECT_EQ(MethodOf(first), "2| |LAST|1|0|1|0");
  EXPECT_EQ(redraws_, 0u);

  Type(last, u"41");
  EXPECT_EQ(FldGrpChgAllValToDefValF(u"G", nullptr), kSuccess);
  EXPECT_EQ(Shown(first), "42");
}

TEST_F(DefaultDialogs, APasswordIsNoSourceForAFieldThatShowsIt) {
  _FldS* password = AddField({.name = u"PASSWORD", .attributes = kAttrEchoOff | kAttrNoDefault});
  _FldS *again = AddField({.name = u"AGAIN", .attributes = kAttrEchoOff}), *open = AddField({});
  AddField({.name = u"OTHER"});
  const auto hides_constant = [](bool hidden) -> Step {
    return [=](const ModalInfo& dialog) {
      EXPECT_EQ(SendDlgItemMessageW(dialog.window, kOriginConstantText, EM_GETPASSWORDCHAR, 0, 0) != 0,
                hidden);
    };
  };
  Edit(open, {HasRows(kOriginFields, {u"[OTHER]"}), hides_constant(false), step::Press(IDCANCEL)});
  Edit(again, {HasRows(kOriginFields, {u"[PASSWORD]", u"[F]", u"[OTHER]"}), hides_constant(true),
               step::Press(IDCANCEL)});

  Type(password, u"secret");
  for (_FldS* field : {again, open})
    FldChgDefValMethodF(field, kDefaultFromField, nullptr, u"PASSWORD", 0, 0, u"", 0);
  EXPECT_EQ(FldGrpChgAllValToDefValF(u"G", nullptr), kSuccess);
  EXPECT_EQ(Shown(again) + "," + Shown(open), "secret,");
}

TEST_F(DefaultDialogs, TheEditorShowsAndSavesTheMethod) {
  FldChgDefValMethodF(name_, kDefaultConstant, u"A01", nullptr, kStepSubtract, kUnitLetters, u"1",
                      kUserCaretAtEnd | kUserAutoSkip | kUserRequired);
  const string before = MethodOf(name_);
  Edit(name_, {Checked({15, 31, 61, 82}), step::SetText(kOriginConstantText, u"x"),
               step::Press(kSettingHidden), step::Press(kSettingHidden), step::Press(IDCANCEL)});
  EXPECT_EQ(MethodOf(name_), before);
  EXPECT_EQ(redraws_, 0u);

  Edit(name_, {step::Press(kOperationAdd), step::Press(62), step::Press(kSettingHidden), step::Press(IDOK)});
  EXPECT_EQ(MethodOf(name_), "1|A01       ||1|3|1|5");
  EXPECT_FALSE(FldIsVisibleB(name_));
  EXPECT_EQ(redraws_, 1u);
}

TEST_F(DefaultDialogs, WhereTheApplicationGivesTheDefaultTheUserCannot) {
  const auto may_change = [](int32_t id, bool expected) -> Step {
    return [=](const ModalInfo& dialog) {
      EXPECT_EQ(IsWindowEnabled(GetDlgItem(dialog.window, id)), expected) << id;
    };
  };
  _FldS *by_text = AddField({.name = u"BY_TEXT", .default_text = u"Paris"}),
        *by_sql = AddField({.name = u"BY_SQL", .attributes = kAttrDefaultBySql});
  for (_FldS* field : {by_text, by_sql, name_}) {
    const bool is_free = field == name_;
    Edit(field, {may_change(kOriginConstantText, is_free), may_change(kFirstTextUnit, is_free),
                 may_change(kSettingCaretAtEnd, true), step::Press(kSettingCaretAtEnd), step::Press(IDOK)});
    EXPECT_EQ(field->user_settings, uint32_t{kUserCaretAtEnd});
  }
}

TEST_F(DefaultDialogs, EachTypeHasItsUnitsInBothLanguages) {
  const struct {
    uint32_t type, dialog;
    int32_t unit;
  } kCases[] = {{1, 263, 0},   {8, 263, 0},   {14, 263, 0}, {18, 263, 0}, {19, 263, 0},
                {6, 264, 40},  {21, 264, 0},  {7, 265, 50}, {9, 266, 60}, {12, 266, 0},
                {16, 266, 60}, {17, 266, 60}, {20, 266, 0}};
  for (uint32_t language : {1, 2}) {
    UseLanguage(language);
    for (const auto& c : kCases) {
      _FldS* field = AddField({.type = c.type});
      Edit(field, {Checked(c.unit ? std::vector{15, 30, c.unit} : std::vector{15, 30}), step::Press(IDOK)});
      EXPECT_EQ(DialogLog().back().number, c.dialog + 64 * (language - 1));
      EXPECT_EQ(field->default_answer->step_unit, c.unit ? 1u : 0u) << c.type;
      FldDelFldF(field);
    }
  }
}

TEST_F(DefaultDialogs, FieldsMayGoWhileTheyAreOpen) {
  const auto deleting = [](_FldS* field) { return [=](const ModalInfo&) { FldDelFldF(field); }; };
  QueueSteps({deleting(id_), step::DoubleClickRow(kDefaultFields, 0), step::DoubleClickRow(kDefaultFields, 1),
              step::Press(kOriginField), step::SelectRow(kOriginFields, 0), deleting(city_),
              step::Press(IDOK), deleting(name_), step::Press(IDOK), step::Press(IDCANCEL)});
  FldOpenDefValFldListDlgV(u"CUST", nullptr);
  EXPECT_EQ(DialogLog().size(), 2u);
  for (ResultCode result :
       {FldChgValToDefValF(nullptr, id_), FldDelDefValMethodF(id_), FldSetDefValF(id_, u"")})
    EXPECT_EQ(result, kBadHandle);
}

}  // namespace
