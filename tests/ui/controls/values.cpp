// What the user types and picks in controls, and what they show of their fields.
#include <random>

#include "platform/desktop/test_hooks.h"
#include "tests/support/database.h"
#include "tests/ui/controls/with_controls.h"
#include "zqkrnl/choice.h"
#include "zqkrnl/ctlfmt.h"
#include "zqkrnl/fldcnv.h"
#include "zqkrnl/flddisp.h"
#include "zqkrnl/fldprop.h"
#include "zqkrnl/fldsql.h"

namespace {

using namespace platform;
using namespace siblings;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

class ControlValues : public WithControls {
 protected:
  static std::vector<_CtlS*> AddMembers(uint32_t type, _FldS* field, uint32_t count, int32_t x = 4) {
    std::vector<_CtlS*> members;
    for (uint32_t id = 1; id <= count; ++id) {
      members.push_back(
          AddControl({.type = type,
                      .field = field,
                      .id = id,
                      .style = kShownControl | (type == kCtlCheckBoxes ? BS_AUTOCHECKBOX : BS_RADIOBUTTON),
                      .x = x,
                      .y = static_cast<int32_t>(14 * id)}));
    }
    return members;
  }
  static std::string Marks(const std::vector<_CtlS*>& members) {
    std::string marks;
    for (_CtlS* member : members) marks += SendMessageW(WindowOf(member), BM_GETCHECK, 0, 0) ? 'x' : '-';
    return marks;
  }
};

TEST_F(ControlValues, KeysAreCheckedAndStandInTheFieldAtOnce) {
  _FldS* amount = AddField({.name = u"AMOUNT", .type = kFldDecimal, .size = 8, .decimals = 2});
  _FldS* code =
      AddField({.name = u"CODE", .type = kFldFormattedString, .size = 4, .input_mask = u">E>E_-##"});
  _FldS* day = AddField({.name = u"DAY", .type = kFldDate});
  _FldS* name = AddField({.name = u"NAME", .type = kFldUpperAlphanumeric});
  UseNumberLocale(u"$", u',', u' ');
  AddControl({.field = amount});
  AddControl({.type = kCtlFormattedEdit, .field = code, .y = 20});
  AddControl({.type = kCtlDateEdit, .field = day, .style = kShownControl | kFmtShortYear, .y = 40});
  _CtlS* edit = AddControl({.field = name, .y = 60});
  Form* form = Open();
  amount->stored.KeepDbForm();
  Type(u"12");
  Press(VK_DECIMAL);
  Press('D', {VK_CONTROL});
  Type(u"5");
  EXPECT_EQ(ValueOf(amount), u"12,5");
  EXPECT_THAT(reasons_, ElementsAre(8, 8, 8, 8));
  EXPECT_FALSE(amount->stored.KeepsDbForm());
  EXPECT_EQ(amount->state & (kValChanged | kValValid), kValChanged);

  for (const char16_t* text : {u"ab12", u"20241231", u"éб"}) {
    Press(VK_TAB);
    Type(text);
  }
  EXPECT_EQ(Utf8(ValueOf(code) + u"|" + ValueOf(day) + u"|" + ValueOf(name)), "AB-12|2024/12/31|ÉБ");
  Press(VK_TAB, {VK_SHIFT});
  EXPECT_EQ(FormCurFldH(form), day);
  reasons_.clear();
  FldChgValF(nullptr, name, u"SET", false);
  EXPECT_EQ(TextOf(edit), u"SET");
  EXPECT_THAT(reasons_, IsEmpty());
}

TEST_F(ControlValues, ADateIsCompletedBeforeItsFieldIsChecked) {
  _FldS* field = AddField({.type = kFldTime, .size = 8});
  AddControl({.type = kCtlDateEdit, .field = field});
  _FldS* next = AddField({.name = u"NEXT"});
  AddControl({.field = next, .y = 40});
  Form* form = Open();
  Type(u"13057");
  Press(VK_TAB);
  EXPECT_EQ(Utf8(ValueOf(field)), "13:05:07");
  EXPECT_EQ(FormCurFldH(form), next);
}

TEST_F(ControlValues, AFieldThatIsNotSelectableLocksAllItsControls) {
  AddControl({.field = AddField({.name = u"FIRST"}), .y = 60});
  _FldS* field = AddField({});
  AddControl({.type = kCtlLabel, .field = field, .id = 1, .style = WS_CHILD | WS_VISIBLE, .y = 40});
  _CtlS* edit = AddControl({.field = field});
  Open();
  FldChgValF(nullptr, field, u"shown", false);
  EXPECT_EQ(TextOf(edit), u"shown");
  Press(VK_TAB);
  EXPECT_EQ(GetFocus(), WindowOf(edit)) << "its label comes first";
  Press(VK_TAB, {VK_SHIFT});
  for (const bool selectable : {false, true}) {
    FldSetSelStateF(field, selectable);
    Click(edit);
    EXPECT_EQ(GetFocus() == WindowOf(edit), selectable);
    EXPECT_EQ(!(controls::WindowStyle(WindowOf(edit)) & ES_READONLY), selectable);
  }
}

TEST_F(ControlValues, AnInvalidFieldKeepsTheFocusAndNothingElseChanges) {
  _FldS* too_short = AddField({.name = u"CODE", .least_size = 3});
  _FldS* choice = AddField({.name = u"CHOICE", .type = kFldAlphanumericChoice, .choices = u"A,B"});
  _CtlS* edit = AddControl({.field = too_short, .x = 200});
  std::vector<_CtlS*> others = AddMembers(kCtlRadioButtons, choice, 1);
  others.push_back(AddMembers(kCtlCheckBoxes, choice, 1, 100)[0]);
  others.push_back(
      AddControl({.type = kCtlListBox, .field = choice, .style = kShownControl | LBS_NOTIFY, .y = 40}));
  others.push_back(
      AddControl({.type = kCtlComboBox, .field = choice, .style = kShownControl | CBS_DROPDOWN, .y = 60}));
  Open();
  Type(u"ab");
  int errors = 0;
  on_event_ = [&](uint32_t event) { errors += event == kEventFldError; };
  for (_CtlS* other : others) {
    Click(other);
    EXPECT_EQ(GetFocus(), WindowOf(edit)) << other->type;
    EXPECT_EQ(std::exchange(errors, 0), 1) << other->type;
    EXPECT_EQ(ValueOf(choice), u"") << other->type;
  }
  EXPECT_EQ(Marks({others[0], others[1]}), "--");
  EXPECT_THAT(driver::SelectedRows(WindowOf(others[2])), IsEmpty());
}

TEST_F(ControlValues, ListsGiveAndShowTheRightChoiceAlsoWhenSorted) {
  const struct {
    uint32_t type, style;
    int32_t row_of_m;
  } kCases[] = {
      {kCtlListBox, LBS_NOTIFY, 1},        {kCtlListBox, LBS_NOTIFY | LBS_SORT, 0},
      {kCtlComboBox, CBS_DROPDOWNLIST, 1}, {kCtlComboBox, CBS_DROPDOWNLIST | CBS_SORT, 0},
      {kCtlComboBox, CBS_DROPDOWN, 1},     {kCtlComboBox, CBS_DROPDOWN | CBS_SORT, 0},
  };
  for (const uint32_t field_type : {kFldNumericChoice, kFldLogical, kFldAlphanumeric}) {
    _FldS* field = AddField({.type = field_type, .choices = u"ZZ:Last,M:Middle"});
    for (const auto& c : kCases) {
      if (c.type == kCtlListBox && field_type == kFldAlphanumeric) continue;
      SCOPED_TRACE(testing::Message() << field_type << " " << c.type << " " << c.style);
      _CtlS* list =
          AddControl({.type = c.type, .field = field, .style = kShownControl | c.style, .height = 50});
      Form* form = Open();
      FldChgRawValF(nullptr, field, u"M", false, kReasonCaller);
      EXPECT_THAT(driver::SelectedRows(WindowOf(list)), ElementsAre(c.row_of_m));
      Press(c.row_of_m == 0 ? VK_DOWN : VK_UP);
      EXPECT_EQ(Utf8(ValueOf(field)), "ZZ");
      EXPECT_EQ(reasons_, (c.type == kCtlListBox ? std::vector<uint64_t>{3, 9} : std::vector<uint64_t>{9}));
      FldChgRawValF(nullptr, field, u"", false, kReasonCaller);
      EXPECT_THAT(driver::SelectedRows(WindowOf(list)), IsEmpty());
      FormFreeF(form);
      CtlDelCtlF(list);
    }
    FldDelFldF(field);
  }
}

TEST_F(ControlValues, ATypedCodeGetsItsCaseWhenItIsLeft) {
  _FldS* field = AddField({.type = kFldAlphanumericChoice, .choices = u"FR:France,FI:Finland"});
  _CtlS* box = AddControl({.type = kCtlComboBox, .field = field, .style = kShownControl | CBS_DROPDOWN});
  AddControl({.field = AddField({.name = u"NEXT"}), .y = 40});
  Open();
  Type(u"fi");
  EXPECT_EQ(TextOf(box), u"fi");
  Press(VK_TAB);
  EXPECT_EQ(ValueOf(field), u"FI");
  EXPECT_EQ(TextOf(box), u"FI") << "its description stands in the list only";
}

TEST_F(ControlValues, ARefusedCharacterLeavesNoOtherNumber) {
  const struct {
    uint32_t type;
    char16_t decimal, thousands;
    const char16_t* typed;
    const char* stored;  // null if the value is refused
  } kCases[] = {
      {kFldDecimal, u',', u' ', u"12.50", "12.5"}, {kFldDecimal, u',', u'.', u"12.50", nullptr},
      {kFldDecimal, u',', u'.', u"1.250", "1250"}, {kFldDecimal, u'.', u',', u"1,234.5", "1234.5"},
      {kFldDecimal, u'.', u',', u"1x2", nullptr},  {kFldDecimal, u'.', u',', u"1-2", nullptr},
      {kFldNumber, u'.', u',', u"1.5", nullptr},   {kFldNumber, u'.', u',', u"1,500", "1500"},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(Utf8(c.typed));
    UseNumberLocale(u"kr", c.decimal, c.thousands);
    _FldS* field = AddField({.type = c.type, .size = 12, .decimals = c.type == kFldDecimal ? 2u : 0u});
    _FldS* next = AddField({.name = u"NEXT"});
    AddControl({.field = field});
    AddControl({.field = next, .y = 40});
    Form* form = Open();
    for (const char16_t* key = c.typed; *key; ++key) Type({key, 1});
    Press(VK_TAB);
    EXPECT_EQ(FormCurFldH(form) == next, c.stored != nullptr);
    if (c.stored) {
      EXPECT_EQ(FldCnvValToDbValF(field), kSuccess);
      EXPECT_EQ(Utf8(field->DbValue().Text()), c.stored);
    }
    FormFreeF(form);
    FldGrpDelAllFldF(u"G");
  }
}

TEST_F(ControlValues, APasteIsTakenWholeOrNotAtAll) {
  UseNumberLocale(u"$", u',', u'.');
  _FldS* field = AddField({.type = kFldDecimal, .size = 12, .decimals = 2});
  AddControl({.field = field});
  Open();
  Type(u"7");
  for (const auto& [pasted, value] :
       {std::pair(u"Zoe", u"7"), {u"12.50", u"7"}, {u"$1.234,50\r\n", u"1234,5"}, {u"(3)", u"-3"}}) {
    Press('A', {VK_CONTROL});
    driver::SetClipboardText(pasted);
    Press('V', {VK_CONTROL});
    EXPECT_EQ(ValueOf(field), value);
  }
  _FldS* day = AddField({.name = u"DAY", .type = kFldDate});
  AddControl({.field = day, .y = 40});
  Press(VK_TAB);
  driver::SetClipboardText(u" 2024/12/31\t\r\n");
  Press('V', {VK_CONTROL});
  EXPECT_EQ(ValueOf(day), u"2024/12/31");
}

// While the user types, handlers show the record again, colour the control or make its window anew.
TEST_F(ControlValues, TypingGoesOnWhereItWas) {
  _FldS* field = AddField({});
  _FldS* phone =
      AddField({.name = u"PHONE", .type = kFldFormattedString, .size = 7, .input_mask = u"###_-####"});
  const std::pair<_CtlS*, const char16_t*> edits[] = {
      {AddControl({.field = field}), u"ab c"},
      {AddControl({.type = kCtlFormattedEdit, .field = phone, .y = 20}), u"5551234"}};
  Open();
  static constexpr _CtlColorsS kRed = {kCtlTextColorSet, 255, 0};
  for (const auto& [edit, typed] : edits) {
    for (const uint32_t change : {0u, uint32_t{kCtlChangeColors}, uint32_t{kCtlChangeClass}}) {
      CtlSetFocusToCtlF(CtlFindActiveCtlInstH(edit), true, 0);
      Press(VK_DELETE);
      on_event_ = [&, edit = edit](uint32_t event) {
        if (event != kEventFldAnswerChanged) return;
        _CtlExInfoS info = {};
        CtlExGetCtlInfoF(edit, &info);
        info.colors = &kRed;
        change ? CtlExChgCtlF(edit, change, &info) : FldGrpDispAllValF(u"G", nullptr);
      };
      Type(typed);
      on_event_ = nullptr;
      const std::u16string value = ValueOf(CtlGetFldH(edit));
      EXPECT_EQ(value, typed[0] == u'5' ? u"555-1234" : typed) << change;
    }
  }
}

TEST_F(ControlValues, ANewRecordIsTypedOverButNotANote) {
  _FldS* number = AddField({.type = kFldNumber, .size = 8});
  _FldS* note = AddField({.name = u"NOTE", .size = 40});
  AddControl({.field = number});
  AddControl({.type = kCtlMultiLineEdit,
              .field = note,
              .style = kShownControl | ES_MULTILINE,
              .y = 20,
              .height = 50});
  Open();
  FldChgRawValF(nullptr, number, u"1030", false, kReasonCaller);
  FldChgRawValF(nullptr, note, u"one\ntwo", false, kReasonCaller);
  Type(u"1001");
  EXPECT_EQ(ValueOf(number), u"1001");
  Press(VK_TAB);
  Type(u"x");
  EXPECT_EQ(ValueOf(note), u"one\ntwox");
}

TEST_F(ControlValues, BoxesAndButtonsStandForTheEntriesOfTheirIds) {
  _FldS* many = AddField({.name = u"M", .type = kFldMultipleChoice, .choices = u"A:A & B,B:Banana,C:Cherry"});
  _FldS* one =
      AddField({.name = u"O", .type = kFldAlphanumericChoice, .choices = u"A:Apple,B:Banana,C:Cherry"});
  _CtlS* box =
      AddControl({.type = kCtlCheckBoxes, .field = many, .id = 3, .style = kShownControl | BS_AUTOCHECKBOX});
  _CtlS* first = AddControl(
      {.type = kCtlCheckBoxes, .field = many, .id = 1, .style = kShownControl | BS_AUTOCHECKBOX, .y = 20});
  _CtlS* button = AddControl(
      {.type = kCtlRadioButtons, .field = one, .id = 3, .style = kShownControl | BS_RADIOBUTTON, .y = 40});
  Open();
  EXPECT_EQ(TextOf(first), u"A && B") << "a single one would mark a key";
  Click(box);
  Click(button);
  EXPECT_EQ(ValueOf(many) + ValueOf(one), u"CC");
  EXPECT_EQ(Marks({box, first, button}), "x-x");
  FldChgChoiceListF(many, u"C:Cherry,B:Banana,A:Apple");
  EXPECT_EQ(TextOf(box) + TextOf(first), u"AppleCherry");
  EXPECT_EQ(Marks({box, first}), "-x");
}

TEST_F(ControlValues, CheckBoxesJoinTheirCodesInOrderAsFarAsTheyFit) {
  _FldS* field = AddField({.type = kFldMultipleChoice, .size = 3, .choices = u"X:Ex,Y,Z"});
  _FldS* gift = AddField({.name = u"GIFT", .type = kFldLogical, .choices = u"NO,YES"});
  const auto boxes = AddMembers(kCtlCheckBoxes, field, 3),
             gift_box = AddMembers(kCtlCheckBoxes, gift, 1, 100);
  Open();
  EXPECT_EQ(TextOf(boxes[0]) + TextOf(boxes[1]), u"ExY");
  Click(boxes[2]);
  Click(boxes[0]);
  EXPECT_EQ(ValueOf(field), u"X,Z");
  Click(boxes[1]);
  EXPECT_EQ(ValueOf(field), u"X,Y");
  EXPECT_THAT(boxes_.TakeTexts(), ElementsAre(HasSubstr("too small")));
  EXPECT_EQ(Marks(boxes), "xx-");
  FldChgValF(nullptr, field, u"Z", false);
  EXPECT_EQ(Marks(boxes), "--x");

  Click(gift_box[0]);
  EXPECT_EQ(ValueOf(gift), u"YES");
  Click(gift_box[0]);
  EXPECT_EQ(ValueOf(gift), u"NO");
  EXPECT_EQ(Marks(gift_box), "-");
  AddControl({.type = kCtlCheckBoxes, .field = field, .id = 4});
  EXPECT_THAT(boxes_.TakeTexts(), ElementsAre(HasSubstr("number of choices")));
}

TEST_F(ControlValues, RadioButtonsAreReachedAtTheMarkedOneAndChosenWithArrows) {
  AddControl({.field = AddField({.name = u"FIRST"}), .x = 200});
  _FldS* field = AddField({.type = kFldNumericChoice, .choices = u"5=A,7=B,9=C"});
  const auto buttons = AddMembers(kCtlRadioButtons, field, 3);
  Open();
  FldChgValF(nullptr, field, u"9", false);
  Press(VK_TAB);
  EXPECT_EQ(GetFocus(), WindowOf(buttons[2]));
  EnableWindow(WindowOf(buttons[0]), false);
  Press(VK_DOWN);
  EXPECT_EQ(Marks(buttons), "-x-");
  EXPECT_EQ(FldCnvValToChoiceValU(field), 7u);
}

TEST_F(ControlValues, AFullTextOfSeveralLinesLosesNothing) {
  _FldS* field = AddField({.size = 8});
  _CtlS* edit = AddControl(
      {.type = kCtlMultiLineEdit, .field = field, .style = kShownControl | ES_MULTILINE, .height = 50});
  Open();
  FldChgRawValF(nullptr, field, u"ab\rcd\ref", false, kReasonCaller);
  EXPECT_EQ(TextOf(edit), u"ab\r\ncd\r\nef");
  Press(VK_HOME, {VK_CONTROL});
  Press(VK_DELETE);
  EXPECT_EQ(ValueOf(field), u"b\rcd\ref");
  Type(u"xy");
  EXPECT_EQ(ValueOf(field), u"xb\rcd\ref");
  Press(VK_END, {VK_CONTROL, VK_SHIFT});
  platform::driver::SetClipboardText(u"0123456789");
  SendMessageW(WindowOf(edit), WM_PASTE, 0, 0);
  EXPECT_EQ(ValueOf(field), u"x0123456");
  EXPECT_EQ(TextOf(edit), u"x0123456");
}

TEST_F(ControlValues, AMaskedEditMayStandForSeveralLines) {
  _FldS* field = AddField({});
  AddControl({.type = kCtlMultiLineEdit, .field = field, .window_class = kMaskedEditClass});
  Open();
  Type(u"ab");
  EXPECT_EQ(ValueOf(field), u"ab");
}

TEST_F(ControlValues, APasswordIsNeitherDrawnNorCopiedAlsoWhenItsEchoGoesLater) {
  _FldS* field = AddField({.display_flags = 3});
  _CtlS* edit = AddControl({.field = field});
  Open();
  SetAttributes(*field, field->attributes | kAttrEchoOff);
  CtlRefreshFldCtlF(edit);
  RecordDrawing(true);
  Type(u"secret");
  CtlSetFocusToCtlF(CtlFindActiveCtlInstH(edit), true, 0);
  Press('C', {VK_CONTROL});
  Press(VK_INSERT, {VK_CONTROL});
  EXPECT_EQ(ValueOf(field), u"secret");
  EXPECT_EQ(driver::ClipboardText(), u"");
  for (const DrawingCall& call : DrawingCalls(nullptr)) EXPECT_EQ(call.text.find(u"ecr"), call.text.npos);
}

TEST_F(ControlValues, AHandlerMayDeleteWhatItIsCalledFor) {
  for (const uint32_t fatal :
       {uint32_t{kEventFldCharacterCheck}, uint32_t{kEventFldAnswerChanged}, uint32_t{kEventFldEntered}}) {
    for (int victim = 0; victim < 4; ++victim) {
      AddControl({.field = AddField({.name = u"OTHER"}), .y = 40});
      _FldS* field = AddField({});
      _CtlS* edit = AddControl({.field = field});
      Form* form = Open();
      on_event_ = [&](uint32_t event) {
        if (event != fatal) return;
        on_event_ = nullptr;
        if (victim == 0) CtlDelCtlF(edit);
        if (victim == 1) FldDelFldF(field);
        if (victim == 2) FormFreeF(form);
        if (victim == 3) KXGrp::DelGrpF(field->group);
      };
      const Handle window = WindowOf(edit);
      Click(edit);
      Type(u"ab");
      EXPECT_FALSE(IsWindow(window)) << fatal << " " << victim;
      FormFreeF(form);
      FldGrpDelAllFldF(u"G");
    }
  }
}

TEST_F(ControlValues, AfterRandomWorkEveryControlShowsItsField) {
  _FldS* text = AddField({.name = u"TEXT"});
  _FldS* one = AddField({.name = u"ONE", .type = kFldAlphanumericChoice, .choices = u"A,B,C"});
  _FldS* many = AddField({.name = u"MANY", .type = kFldNumericMultipleChoice, .choices = u"A,B,C"});
  const auto radios = AddMembers(kCtlRadioButtons, one, 3), checks = AddMembers(kCtlCheckBoxes, many, 3, 90);
  std::vector<_CtlS*> all = {
      AddControl({.field = text, .y = 60}), AddControl({.field = text, .x = 90, .y = 60}),
      AddControl(
          {.type = kCtlListBox, .field = one, .style = kShownControl | LBS_NOTIFY, .y = 80, .height = 30}),
      AddControl({.type = kCtlListBox,
                  .field = many,
                  .style = kShownControl | LBS_NOTIFY,
                  .x = 90,
                  .y = 80,
                  .height = 30})};
  all.insert(all.end(), radios.begin(), radios.end());
  all.insert(all.end(), checks.begin(), checks.end());
  Open();
  std::mt19937 random(1);
  constexpr uint32_t kKeys[] = {VK_TAB, VK_RETURN, VK_UP, VK_DOWN, VK_BACK, VK_DELETE, 'A', 'B'};
  for (int step = 0; step < 400 && !HasFailure(); ++step) {
    const uint32_t pick = random();
    if (step % 3 == 0) Click(all[pick % all.size()]);
    if (step % 3 != 0) Press(kKeys[pick % std::size(kKeys)]);
    if (pick % 11 == 0) FldChgRawValF(nullptr, pick % 2 ? one : many, u"C", true, kReasonCaller);
    EXPECT_EQ(TextOf(all[0]) + u"|" + TextOf(all[1]), ValueOf(text) + u"|" + ValueOf(text)) << step;
    for (auto [field, members, list] : {std::tuple(one, &radios, all[2]), {many, &checks, all[3]}}) {
      std::string marks, rows = "---";
      for (char16_t code : {u'A', u'B', u'C'})
        marks += ValueOf(field).find(code) != std::u16string::npos ? 'x' : '-';
      for (int32_t row : driver::SelectedRows(WindowOf(list))) rows[row] = 'x';
      EXPECT_EQ(Marks(*members) + rows, marks + marks) << step;
    }
  }
}

class ControlValuesOfTables : public ControlValues, public WithDatabase {};

TEST_F(ControlValuesOfTables, AComboBoxOffersWhatColleaguesHaveAddedSinceItsListWasRead) {
  Start("CREATE TABLE COLOURS(CODE TEXT); INSERT INTO COLOURS VALUES('GREEN'),('RED')");
  _FldS* colour = AddField(
      {.name = u"COLOUR", .type = kFldAlphanumericChoice, .size = 8, .attributes = kAttrChoicesOnce});
  FldSetChoiceListSqlCmdF(colour, u"SELECT CODE FROM COLOURS ORDER BY CODE");
  ASSERT_EQ(FldReadChoiceListF(colour), kSuccess);
  _CtlS* box = AddControl({.type = kCtlComboBox, .field = colour, .style = kShownControl | CBS_DROPDOWNLIST});
  Open();
  ASSERT_EQ(siblings::DbRunScript(kPath, "INSERT INTO COLOURS VALUES('BLUE')"), u"");
  Click(box);
  Press(VK_HOME);
  Press(VK_RETURN);
  EXPECT_EQ(ValueOf(colour), u"BLUE");
}

}  // namespace
