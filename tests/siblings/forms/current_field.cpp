// Record forms: moving from field to field, the focus between forms, scrolling, and their end.
#include "platform/desktop/controls/look.h"
#include "resources/default_dialogs.h"
#include "tests/siblings/forms/with_forms.h"
#include "tests/support/desktop_driver.h"
#include "tests/support/new_control.h"
#include "zqkrnl/flddefault.h"
#include "zqkrnl/fldvalid.h"
#include "zqkrnl/vsw.h"

namespace {

using namespace platform;
using namespace siblings;

class RecordForms : public WithForms {};

TEST_F(RecordForms, TabGoesRoundTheSelectableFieldsAndTellsOfEveryMove) {
  FldSetSelStateF(name_, false);
  Form* form = RecordForm();
  EXPECT_EQ(Shown(form, 2), "NAME");
  Type(u"7\t\t");
  EXPECT_EQ(TakeMoves(), "-NO +DUE -DUE +NO");
  Type(u"8");
  EXPECT_EQ(Shown(form, 1), "NO 8") << "entering by key selects the value";
  Press(VK_TAB, {VK_SHIFT});
  EXPECT_EQ(FormCurFldH(form), due_);
  EXPECT_EQ(FormMakeFldCurF(form, name_, 0, 0, 0), kProgrammerRefused);
  FldChgUserVisibleFlagF(due_, false);
  EXPECT_EQ(FormCurFldH(form), no_);
  EXPECT_EQ(Shown(form, 3), "");
  EXPECT_TRUE(driver::Caret().is_shown);
  ExpectNoStalePixels(form);
}

TEST_F(RecordForms, AnInvalidFieldKeepsTheUserWhicheverWayHeLeaves) {
  Form* form = RecordForm();
  Click(form, due_);
  Type(u"99");
  TakeMoves();
  const std::function<void()> ways[] = {[] { Press(VK_TAB); }, [] { Press(VK_RETURN); }, [] { Press(VK_UP); },
                                        [] { Press(VK_LEFT); }, [&] { Click(form, name_); }};
  for (const auto& leave : ways) {
    leave();
    EXPECT_EQ(TakeMoves(), "!DUE");
    EXPECT_EQ(FormCurFldH(form), due_);
    EXPECT_EQ(Value(due_), "99");
    EXPECT_EQ(GetFocus(), SurfaceOf(form));
  }
}

TEST_F(RecordForms, ARequiredFieldMayBePassedUntilItIsFilledIn) {
  FldSetValRequiredF(no_, true);
  RecordForm();
  Type(u"\t");
  EXPECT_EQ(TakeMoves(), "-NO +NAME");
  EXPECT_EQ(FldGrpValidAllValF(u"CUST", true, true, nullptr, nullptr, nullptr, nullptr), kValueRequired);
}

TEST_F(RecordForms, LoseAFieldThatTheUserHidesAndShowAHiddenOneThatIsInvalid) {
  Form* form = RecordForm();
  driver::QueueSteps({driver::step::Press(kSettingHidden), driver::step::Press(IDOK)});
  FldOpenDefValDlgV(SurfaceOf(form), SurfaceOf(form), due_);
  EXPECT_EQ(Shown(form, 3), "");
  ExpectNoStalePixels(form);

  _FldS* edited = AddField({.group = u"V"});
  AddControl({.field = edited, .style = WS_CHILD | WS_TABSTOP});
  RecordForm(u"V");
  const platform::Handle edit = CtlGetCtlWndH(edited->first_control_instance, 0);
  FldChgPrgVisibleFlagF(edited, false);
  EXPECT_FALSE(IsWindowVisible(edit));
  for (_FldS* field : {due_, edited}) {
    FldSetValRequiredF(field, true);
    FldClearValF(field);
    EXPECT_EQ(FldGrpValidAllValF(field->GroupName(), true, true, nullptr, nullptr, nullptr, nullptr),
              kValueRequired);
    EXPECT_EQ(boxes_.Take().size(), 1u);
  }
  EXPECT_EQ(Shown(form, 3), "DUE");
  EXPECT_TRUE(IsWindowVisible(edit));
}

TEST_F(RecordForms, TheInnermostMoveWinsAndHandlersMayDeleteTheForm) {
  Form* form = RecordForm();
  handler_ = [&](uint32_t event, void*, void*) {
    if (event != kEventFldLeft) return 0;
    handler_ = nullptr;
    FormMakeFldCurF(form, due_, 0, 0, 0);
    return 0;
  };
  Press(VK_TAB);
  EXPECT_EQ(TakeMoves(), "-NO -NO +DUE");
  EXPECT_EQ(FormCurFldH(form), due_);

  _GrpInstS* instance = FormGetGInstH(form);
  handler_ = [&](uint32_t event, void*, void*) { return event == kEventFldLeft ? FormFreeF(form) : 0; };
  Press(VK_TAB);
  EXPECT_EQ(FormOfGInstH(instance), nullptr);
  EXPECT_EQ(FormLayoutF(form), kBadHandle);
  EXPECT_FALSE(driver::Caret().is_shown);
}

TEST_F(RecordForms, TwoFormsOnOneGroupKeepTheirOwnValues) {
  Form* first = RecordForm();
  Type(u"1\tAnn");
  Form* second = Focused({.y = 200, .instance = NewRecord()});
  Type(u"2\tBob");
  FldChgPromptF(name_, u"Who");
  EXPECT_EQ(Shown(first, 2), "Who Ann");
  EXPECT_EQ(Shown(second, 2), "Who Bob");
  TakeMoves();
  Click(first, no_);
  EXPECT_EQ(TakeMoves(), "-NAME +NO");
  EXPECT_EQ(FormWithFocusH(), first);
  EXPECT_EQ(Value(name_), "Ann");
  EXPECT_EQ(GinstDelGInstF(FormGetGInstH(first), true), kSuccess);
  EXPECT_EQ(FormGetGInstH(first), nullptr);
  Type(u"x");
  FormShowF(first, false);
  EXPECT_EQ(FormWithFocusH(), second);
  EXPECT_EQ(Value(name_), "Bob");
}

TEST_F(RecordForms, ScrollToTheCurrentFieldButNotAwayFromIt) {
  for (char16_t letter = u'A'; letter <= u'Z'; ++letter)
    Dress(AddField({.group = u"CUST", .name = std::u16string(1, letter).c_str()}));
  Form* form = RecordForm();
  const auto top = [&] { return driver::ScrollPosition(SurfaceOf(form), SB_VERT); };
  driver::MoveMouse(SurfaceOf(form), {20, 20});
  driver::TurnWheel(-1);
  ExpectNoStalePixels(form);
  EXPECT_EQ(top(), 3);
  EXPECT_EQ(FormCurFldH(form), no_);
  Type(u"5");
  EXPECT_EQ(top(), 0);
  Press(VK_TAB, {VK_SHIFT});
  EXPECT_GT(top(), 10);
  ExpectNoStalePixels(form);
  FormMoveF(form, 0, 0, 760, 540);
  ExpectNoStalePixels(form);
  EXPECT_EQ(top(), 0);
  EXPECT_FALSE(GetWindowLongW(SurfaceOf(form), GWL_STYLE) & (WS_VSCROLL | WS_HSCROLL));
}

TEST_F(RecordForms, DockedListsTakeWhatTheRecordLeavesAndAllEndWithTheMainWindow) {
  static std::string told;
  told.clear();
  const FormCallback callback = [](uint32_t event, uint64_t, uint64_t, uint32_t* answer) {
    told += std::to_string(event) + " ";
    *answer = kProgrammerRefused;
    return false;
  };
  AddField({.group = u"V"});
  Form* record = RecordForm(u"V");
  const auto height = [&] {
    Rect place;
    GetWindowRect(FormWindowH(record), place);
    return place.Height();
  };
  const int32_t whole = height();
  Form* grid = Create({.parent = FormWindowH(record),
                       .height = 500,
                       .kind = kListGrid,
                       .docking = kFormDockedGrid,
                       .instance = NewList(),
                       .callback = callback});
  EXPECT_EQ(height(), whole);
  FormShowF(grid, true);
  EXPECT_LT(height(), whole / 4);
  EXPECT_FALSE(GetWindowLongW(SurfaceOf(record), GWL_STYLE) & WS_VSCROLL);
  EXPECT_EQ(FormOfWndH(SurfaceOf(grid)), grid);
  SendMessageW(FormWindowH(grid, kFormFrameWindow), WM_CLOSE, 0, 0);
  DestroyWindow(window_);
  EXPECT_EQ(told, "1154 1214 ");
  EXPECT_EQ(FormKindU(record) + FormKindU(grid), 0u);
}

TEST_F(RecordForms, TabLeadsIntoTheListAndF6RoundTheFormsButNotOutOfAnInvalidField) {
  constexpr uint32_t kF6 = VK_F1 + 5;
  _FldS* only = Dress(AddField({.group = u"V"}));
  Form* list = ListForm(NewList());
  Form* record = RecordForm(u"V");
  FldSetValRequiredF(only, true);
  Type(u"7\b");
  for (const uint32_t key : {uint32_t{VK_TAB}, kF6}) {
    Press(key);
    EXPECT_EQ(FormWithFocusH(), record) << key;
  }
  Type(u"7\t");
  EXPECT_EQ(FormWithFocusH(), list);
  EXPECT_EQ(FormCurFldH(list), no_);
  Press(kF6);
  EXPECT_EQ(FormWithFocusH(), record);
  Press(VK_TAB, {VK_SHIFT});
  EXPECT_EQ(FormWithFocusH(), record) << "backwards Tab stays in the record";
  Press(kF6, {VK_SHIFT});
  EXPECT_EQ(FormWithFocusH(), list);
}

TEST_F(RecordForms, AClickLeadsFromOneFormToTheOtherAsTheKeysDo) {
  _FldS* only = Dress(AddField({.group = u"V", .attributes = kAttrRequired}));
  Form* list = Focused({.y = 200, .kind = kStandardListForm, .instance = NewList()});
  Form* record = RecordForm(u"V");
  Type(u"7\b");
  Click(list, no_, 0, 1);
  EXPECT_EQ(FormWithFocusH(), record);
  EXPECT_EQ(FormCurFldH(record), only);
  Type(u"7");
  Click(list, name_, 0, 1);
  EXPECT_EQ(FormWithFocusH(), list);
  EXPECT_TRUE(FldIsValValidB(only));
}

// Users who want to search by another field must be able to go there.
TEST_F(RecordForms, ARequiredFieldIsLeftForLaterWhileItsMaskIsEmpty) {
  Dress(AddField({.group = u"V",
                  .type = kFldFormattedString,
                  .size = 5,
                  .attributes = kAttrRequired,
                  .input_mask = u"##_-##"}));
  _FldS* next = Dress(AddField({.group = u"V", .name = u"NEXT"}));
  Form* record = RecordForm(u"V");
  Type(u"\t");
  EXPECT_EQ(FormCurFldH(record), next);
}

TEST_F(RecordForms, ASelectionIsTintedInRecordAndInputForms) {
  using namespace driver;
  const auto ground = [this] {
    Pump();
    const Point inside = PixelOf(FormOfWndH(GetFocus()), name_);
    return driver::PixelOf(GetFocus(), {inside.x, inside.y - 3});
  };
  const uint32_t tint = look::Mix(GetSysColor(COLOR_WINDOW), GetSysColor(COLOR_HIGHLIGHT), 45);
  const Step look = [&](const ModalInfo&) {
    EXPECT_EQ(ground(), GetSysColor(COLOR_WINDOW));
    PressKey(VK_HOME, {VK_SHIFT});
    EXPECT_EQ(ground(), tint);
  };
  Form* form = RecordForm();
  FormMakeFldCurF(form, name_, 0, kFormCaretAtPosition, 0);
  Type(u"Ann");
  look({});
  FormFreeF(form);
  QueueSteps({step::Type(u"\tAnn"), look, step::Press(IDOK)});
  VswCreateVsFormF(window_, nullptr, 0, u"CUST", kVswOkCancel, VsCreateScrnH(60, 4, kVsWraps), u"Ask");
}

TEST_F(RecordForms, AnInputFormTakesTypingAndLeadsBackToTheInvalidField) {
  using namespace driver;
  uint32_t line = 0;
  for (_FldS* field : {no_, name_, due_}) FldSetValPosInVsF(field, 10, ++line);
  _VsScrnS* screen = VsCreateScrnH(30, 4, kVsWraps);
  const auto is_on = [](_FldS* field) {
    return [field](const ModalInfo&) {
      EXPECT_EQ(FormCurFldH(FormOfWndH(GetFocus())), field);
      EXPECT_EQ(Caret().is_shown, field != nullptr);
    };
  };
  const Step spoil = [&](const ModalInfo&) {
    Set(name_, u"");
    FldSetValRequiredF(name_, true);
  };
  const Step has_box = [&](const ModalInfo&) {
    Pump();
    const auto picture = TakePicture(GetFocus());
    const Point inside = PixelOf(FormOfWndH(GetFocus()), name_);
    const auto row = picture.pixels.begin() + inside.y * picture.width;
    EXPECT_NE(row[inside.x - 4], row[inside.x]) << "an empty field is marked";
  };
  QueueSteps({is_on(no_), has_box, step::Type(u"12\tAnn\t\t"), is_on(nullptr), spoil, step::Press(IDOK),
              is_on(name_), step::Type(u"Bob"), step::Press(IDOK)});
  EXPECT_EQ(VswCreateVsFormF(window_, nullptr, 0, u"CUST", kVswOkCancel, screen, u"Ask"), kAnswerOk);
  EXPECT_EQ(StepsLeft(), 0u);
  EXPECT_EQ(Trimmed(no_->value) + Value(name_), "12Bob");
  EXPECT_EQ(no_->group->GetGInstCountU(), 0u);
}

}  // namespace
