// Dialogs, their keyboard, and the script that answers them.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "platform/clock.h"
#include "platform/desktop/dialogs/dialog.h"
#include "platform/failure_plan.h"
#include "platform/test_hooks.h"
#include "resources/templates.h"
#include "tests/support/desktop_driver.h"
#include "tests/support/window.h"

namespace {

using namespace platform;
using namespace platform::driver;
using namespace platform::rows;
using testing::ElementsAre;
using testing::IsEmpty;

// Runs dialogs, program-made pop-ups and message boxes under a script of queued steps, and checks
// results, focus, commands and logs. Show stores the test's procedure, queues the steps and opens
// a modal dialog, whose loop then works through them. Procedure notes commands, asks the test's
// procedure first and otherwise ends the dialog on OK or Cancel. Nested boxes take their steps
// from the same queue. The fixture ends by checking that no step and no complaint is left, so a
// test that provokes a complaint has to clear it.
enum { kOptions = 5000, kTick = 80, kSmall = 131, kMedium, kLarge, kMore = 8, kHidden = 9 };

// The order of the items is the order of Tab. Where two texts are given, the first is French and
// the second English. A doubled ampersand is a plain one, so the mnemonic of the middle size is M.
constexpr DialogItem kItems[] = {
    CheckBox(kTick, {u"&Cocher", u"&Tick"}, {7, 7, 60, 10}),
    GroupBox(kNoId, u"Si&ze", {7, 20, 70, 50}),
    FirstRadioButton(kSmall, u"&Small", {14, 31, 50, 10}),
    NextRadioButton(kMedium, u"Mean && &middle", {14, 43, 60, 10}),
    NextRadioButton(kLarge, u"&Large", {14, 55, 50, 10}),
    PushButton(kHidden, u"&Hidden", {90, 61, 45, 14}).Without(WS_VISIBLE),
    DefaultButton(IDOK, u"OK", {90, 7, 45, 14}),
    PushButton(IDCANCEL, {u"Annuler", u"Cancel"}, {90, 25, 45, 14}),
    PushButton(kMore, u"M&ore", {90, 43, 45, 14}),
};
constexpr DialogTemplate kTemplate{{u"Réglages", u"Options"}, 142, 80, kItems};
// Registers the template under five numbers 64 apart, one for each language: 5000 is French, 5064
// to 5256 show the second text. As a global it is there before the tests run.
const InFiveLanguages options(kOptions, &kTemplate);

class Dialogs : public testing::Test {
 protected:
  // The initialisers of main_ and field_ have already made both windows when this body runs.
  Dialogs() { UseFixedMetrics(true); }
  ~Dialogs() override {
    EXPECT_THAT(Complaints(), IsEmpty());
    EXPECT_EQ(StepsLeft(), 0u);
    // Has to go before EndWindowTest: the procedure may refer to locals of the finished test, and
    // a window that is still alive could call it.
    procedure_ = nullptr;
    EndWindowTest();
  }

  // Shows a dialog, in which the steps do what a user would. Its commands are noted, and OK and Cancel end
  // it, unless the test's procedure handles them.
  int64_t Show(std::vector<Step> steps, Receiver procedure = {}, uint32_t number = kOptions + 64) {
    // Commands are kept after the dialog ends, for the test to read, and cleared only by the next
    // Show.
    commands_.clear();
    procedure_ = std::move(procedure);
    QueueSteps(std::move(steps));
    // The owner given is a child window; the dialog ends up owned by main_, the window around it.
    // The 42 arrives as lparam of WM_INITDIALOG.
    return DialogBoxParamW(nullptr, number, field_, Procedure, 42);
  }

  static int64_t Procedure(Handle dialog, uint32_t message, uint64_t wparam, int64_t lparam) {
    // Noted before the test's procedure is asked, so commands that it swallows are listed too.
    if (message == WM_COMMAND) commands_.push_back(LowWord(wparam));
    if (const int64_t answer = procedure_ ? procedure_(dialog, message, wparam, lparam) : 0) return answer;
    // Compares the whole wparam, so a notification code other than 0 in the upper half never ends
    // the dialog. OK gives 101 and Cancel 102, which sets them apart from a failure's -1.
    if (message == WM_COMMAND && wparam <= IDCANCEL) EndDialog(dialog, 100 + static_cast<int64_t>(wparam));
    return message == WM_INITDIALOG;
  }

  static Step ExpectFocus(int32_t id) {
    return [=](const ModalInfo&) { EXPECT_EQ(GetDlgCtrlID(GetFocus()), id); };
  }
  static Receiver AtStart(std::function<void(Handle)> act) {
    // Returns 0 so that Procedure goes on to its own answer, also for WM_INITDIALOG.
    return [=](Handle dialog, uint32_t message, uint64_t, int64_t) {
      if (message == WM_INITDIALOG) act(dialog);
      return 0;
    };
  }

  // Static because Procedure is a plain callback that gets no pointer to the fixture.
  static inline Receiver procedure_;
  static inline std::vector<uint32_t> commands_;
  // Must stay above field_, which needs it as its parent when the members are initialised.
  const Handle main_ = CreateTestWindow({.style = WS_CAPTION | WS_VISIBLE, .place = {100, 100, 700, 500}});
  const Handle field_ = CreateTestWindow({.style = WS_CHILD | WS_VISIBLE, .parent = main_});
};

TEST_F(Dialogs, AModalOneRunsItsStagesInOrder) {
  SetFocus(field_);
  std::vector<std::string> stages;
  // Records for each stage whether the owner is enabled and who has the focus, so one list shows
  // the order of both.
  const auto note = [&](const char* stage) {
    const char* focus = GetFocus() == field_ ? " field" : GetFocus() ? " control" : " nobody";
    stages.push_back(stage + std::string(IsWindowEnabled(main_) ? " enabled" : " disabled") + focus);
  };
  const auto procedure = [&](Handle dialog, uint32_t message, uint64_t wparam, int64_t lparam) {
    if (message == WM_SETFONT) note("font");
    if (message == WM_SHOWWINDOW && wparam) note("show");
    if (message == WM_COMMAND) note("command");
    if (message == WM_DESTROY) note("destroy");
    if (message != WM_INITDIALOG) return 0;
    note("init");
    // wparam names the control due to get the focus, here the first stop.
    EXPECT_EQ(AsHandle(wparam), GetDlgItem(dialog, kTick));
    EXPECT_EQ(lparam, 42);
    EXPECT_EQ(GetParent(dialog), main_);
    EXPECT_EQ(SendDlgItemMessageW(dialog, IDOK, WM_GETFONT, 0, 0), SendMessageW(dialog, WM_GETFONT, 0, 0));
    return 0;
  };
  EXPECT_EQ(Show({step::Press(IDOK)}, procedure), 101);
  // The owner is disabled before the dialog gets its font, and enabled again before the dialog is
  // destroyed. That lets the focus return to the field.
  EXPECT_THAT(stages, ElementsAre("font disabled nobody", "init disabled nobody", "show disabled control",
                                  "command disabled control", "destroy enabled field"));
  EXPECT_THAT(DialogLog(), ElementsAre(LoggedDialog{kOptions + 64, 101}));
  EXPECT_THAT(Unanswered(), IsEmpty());
}

TEST_F(Dialogs, StandInFiveLanguagesAndInBaseUnits) {
  std::vector<std::u16string> titles;
  SetModalHook([&](const ModalInfo& modal) {
    titles.push_back(modal.title + u" " + WindowText(GetDlgItem(modal.window, IDCANCEL)));
    Rect place;
    GetWindowRect(GetDlgItem(modal.window, IDOK), place);
    MapWindowPoints(nullptr, modal.window, place);
    // Units are a quarter of the base width and an eighth of the base height. Left is 90 * 6 / 4 =
    // 135, top 7 * 24 / 8 = 21 and bottom 21 * 24 / 8 = 63. The right edge, 135 * 6 / 4 = 202.5,
    // is rounded up to 203.
    EXPECT_EQ(place, (Rect{135, 21, 203, 63}));
  });
  SetDialogBaseUnits(6, 24);
  for (uint32_t language : {0, 1, 4}) EXPECT_EQ(Show({step::Close()}, {}, kOptions + 64 * language), 102);
  // A sixth language, a number between two languages and one below the first have no template.
  // They give -1 and never reach the hook, so only three titles are noted.
  for (uint32_t number : {kOptions + 64 * 5, kOptions + 1, kOptions - 64})
    EXPECT_EQ(Show({}, {}, number), -1);
  EXPECT_THAT(titles, ElementsAre(u"Réglages Annuler", u"Options Cancel", u"Options Cancel"));
}

TEST_F(Dialogs, TheFocusStaysWhereTheProcedurePutIt) {
  Show({ExpectFocus(kMore), step::Close()},
       AtStart([](Handle dialog) { SetFocus(GetDlgItem(dialog, kMore)); }));
  // With the first two stops disabled at the start, the focus has to move on to the next control
  // that can take it.
  Show({ExpectFocus(kMedium), step::Close()}, AtStart([](Handle dialog) {
         EnableWindow(GetDlgItem(dialog, kTick), false);
         EnableWindow(GetDlgItem(dialog, kSmall), false);
       }));
}

TEST_F(Dialogs, OneThatEndsAtItsStartIsNeverShown) {
  SetModalHook([](const ModalInfo&) { ADD_FAILURE(); });
  // Disabled beforehand to show that the dialog restores the owner's former state instead of
  // simply enabling it.
  EnableWindow(main_, false);
  const auto end_at_once = [](Handle dialog, uint32_t message, uint64_t, int64_t) {
    EXPECT_NE(message, WM_SHOWWINDOW);
    return message == WM_INITDIALOG && EndDialog(dialog, 0);
  };
  EXPECT_EQ(Show({}, end_at_once), 0);
  EXPECT_FALSE(IsWindowEnabled(main_)) << "as it was before";
}

TEST_F(Dialogs, TabGoesRoundTheStopsAndEntersAGroupAtItsChoice) {
  std::vector<Step> steps;
  // The plus turns the enumerators into int, because a braced list in a loop needs a single type.
  // Tab enters the sizes at the checked one, and passes the hidden button and the disabled Cancel.
  for (int32_t id : {+kLarge, IDOK, +kMore, +kTick})
    steps.insert(steps.end(), {step::Key(VK_TAB), ExpectFocus(id)});
  for (int32_t id : {+kMore, IDOK, +kLarge, +kTick})
    steps.insert(steps.end(), {step::Key(VK_TAB, {VK_SHIFT}), ExpectFocus(id)});
  steps.push_back(step::Press(IDOK));
  Show(steps, AtStart([](Handle dialog) {
         CheckRadioButton(dialog, kSmall, kLarge, kLarge);
         EnableWindow(GetDlgItem(dialog, IDCANCEL), false);
       }));
  // Neither moving the focus nor checking a button from the program may send a command.
  EXPECT_THAT(commands_, ElementsAre(IDOK));
}

TEST_F(Dialogs, KeysBecomeCommands) {
  const Step tab = step::Key(VK_TAB), enter = step::Key(VK_RETURN);
  // Arrows wrap inside the group: Up from Small gives Large, Right gives Small, Down gives Medium,
  // each with a command. Once the focus is on a button, letters work without Alt; H does nothing
  // because its button is hidden. Alt+Z belongs to the group box and only moves the focus to Small
  // behind it.
  const struct {
    std::vector<Step> steps;
    std::vector<uint32_t> commands;
  } cases[] = {
      {{enter}, {IDOK}},
      {{step::Key(VK_ESCAPE)}, {IDCANCEL}},
      {{step::Key(VK_F4, {VK_MENU})}, {IDCANCEL}},
      {{tab, tab, tab, enter}, {IDCANCEL}},  // Enter presses the button with the focus
      {{step::Key(VK_SPACE), enter}, {kTick, IDOK}},
      {{tab, step::Key(VK_UP), step::Key(VK_RIGHT), step::Key(VK_DOWN), enter},
       {kLarge, kSmall, kMedium, IDOK}},
      {{step::Key('O', {VK_MENU}), step::Type(u"mhT"), enter}, {kMore, kMedium, kTick, IDOK}},
      {{step::Key('Z', {VK_MENU}), ExpectFocus(kSmall), enter}, {IDOK}},
      {{step::Post(DM_SETDEFID, IDCANCEL), enter}, {IDCANCEL}},
  };
  for (const auto& row : cases) {
    Show(row.steps);
    // The difference of the pointers is the index of the case, shown on failure.
    EXPECT_EQ(commands_, row.commands) << &row - cases;
  }
  EXPECT_THAT(Unanswered(), IsEmpty());
}

TEST_F(Dialogs, EscapeCancelsWithoutAButtonButNotPastADisabledOne) {
  std::vector<int64_t> senders;
  Handle button = nullptr;
  // Three presses of Escape meet three states: the button is usable, then disabled, then gone.
  const Step remove = [](const ModalInfo& modal) { DestroyWindow(GetDlgItem(modal.window, IDCANCEL)); };
  const Step disable = [&](const ModalInfo& modal) {
    EnableWindow(button = GetDlgItem(modal.window, IDCANCEL), false);
  };
  const Step escape = step::Key(VK_ESCAPE);
  Show({escape, disable, escape, remove, escape, step::Press(IDOK)},
       [&](Handle, uint32_t message, uint64_t wparam, int64_t lparam) {
         // Reporting Cancel as handled keeps the dialog open for the following steps.
         if (message != WM_COMMAND || wparam != IDCANCEL) return false;
         senders.push_back(lparam);
         return true;
       });
  // The first command comes from the button, the last has no sender because the button is gone.
  // The press on the disabled button sends nothing and beeps.
  EXPECT_THAT(senders, ElementsAre(AsNumber(button), 0));
  EXPECT_EQ(Beeps(0), 1u);
}

TEST_F(Dialogs, AnUnansweredOneIsCancelledThenEnded) {
  int told = 0;
  // Called once for each dialog, even for the second, which is first cancelled and then ended.
  OnUnanswered([&](const ModalInfo& modal) { told += modal.number == kOptions + 64; });
  EXPECT_EQ(Show({}), 102);
  // Swallows the Cancel, so the dialog has to be ended by force and answers -1. The command was
  // still sent once.
  EXPECT_EQ(Show({}, [](Handle, uint32_t message, uint64_t, int64_t) { return message == WM_COMMAND; }), -1);
  EXPECT_THAT(commands_, ElementsAre(IDCANCEL));
  const Step hold_caption = [](const ModalInfo& modal) {
    // A y of -8 is above the client area, on the caption. The button is never released, yet the
    // dialog must still come to its end.
    MoveMouse(modal.window, {100, -8});
    HoldButton();
  };
  EXPECT_EQ(Show({hold_caption}), 102);
  EXPECT_EQ(told, 3);
  EXPECT_EQ(Unanswered().size(), 3u);
}

TEST_F(Dialogs, WhatCannotBeMadeOrIsForcedToEndAnswersMinusOne) {
  SetFocus(field_);
  PlanFailure({.operation = Operation::kCreateDialog, .fail = 1});
  EXPECT_EQ(Show({}), -1);
  // Three buttons succeed and the fourth fails, so a dialog that is partly built has to be taken
  // down again.
  PlanFailure({.operation = Operation::kCreateWindow, .name_part = u"BUTTON", .pass = 3, .fail = 1});
  EXPECT_EQ(Show({}), -1);
  // The dialog ends with -1 but passes the wish to quit on, which is why Pump answers false.
  EXPECT_EQ(Show({[](const ModalInfo&) { PostQuitMessage(7); }}), -1);
  EXPECT_FALSE(Pump()) << "the outer loop ends, too";
  // None of the failures may leave the owner disabled, the focus lost or a dialog behind.
  EXPECT_TRUE(IsWindowEnabled(main_));
  EXPECT_EQ(GetFocus(), field_);
  EXPECT_EQ(Find({.text = u"Options"}), nullptr);
  // With a dead owner the procedure must not even see WM_INITDIALOG.
  DestroyWindow(field_);
  EXPECT_EQ(Show({}, AtStart([](Handle) { ADD_FAILURE(); })), -1);
}

TEST_F(Dialogs, OneScriptLeadsThroughAllThatOpensInside) {
  // With the clock set by hand, time passes through the Wait step: 350 against a timer of 100
  // gives three ticks.
  SetClock({}, 0);
  int ticks = 0;
  const auto procedure = [&](Handle dialog, uint32_t message, uint64_t wparam, int64_t) {
    if (message == WM_INITDIALOG) SetTimer(dialog, 1, 100);
    ticks += message == WM_TIMER;
    if (message == WM_COMMAND && wparam == kMore) {
      // This call returns only when the box is answered. Its loop takes the step after the one
      // that pressed More, and the dialog carries on with the rest.
      EXPECT_EQ(MessageBoxW(dialog, u"Sure?", u"More", 0x24), IDNO);
    }
    return 0;
  };
  EXPECT_EQ(
      Show({step::Press(kMore), step::Press(IDNO), ExpectFocus(kMore), step::Wait(350), step::Press(IDOK)},
           procedure),
      101);
  EXPECT_EQ(ticks, 3);
}

TEST_F(Dialogs, EverythingMayBeDestroyedInAnyMessage) {
  enum { kControls, kDialog, kOwner };
  for (int victim : {kControls, kDialog, kOwner}) {
    // Each round destroys at a later message. count starts at 1 only to let the first round in,
    // then holds the number of messages of the last round, which ends the loop once fatal reaches
    // it.
    for (int fatal = 0, count = 1; fatal < count; ++fatal) {
      const Handle owner = CreateTestWindow({.style = WS_VISIBLE});
      count = 0;
      // Set directly, not through Show, because each round needs an owner of its own that may be
      // destroyed.
      procedure_ = [&](Handle dialog, uint32_t, uint64_t, int64_t) {
        if (count++ != fatal) return 0;
        if (victim != kControls) DestroyWindow(victim == kDialog ? dialog : owner);
        // The controls go in all three variants, after the dialog or its owner where that is the
        // victim.
        for (const DialogItem& item : kItems) DestroyWindow(GetDlgItem(dialog, item.id));
        return 0;
      };
      SetModalHook([](const ModalInfo& modal) {
        for (uint32_t key : {VK_SPACE, VK_TAB, VK_DOWN, uint32_t{'Z'}, uint32_t{'L'}}) PressKey(key);
        Click(GetDlgItem(modal.window, kMore), {5, 5});
        PressKey(VK_ESCAPE);
      });
      EXPECT_THAT(DialogBoxParamW(nullptr, kOptions, owner, Procedure, 0), testing::AnyOf(-1, 102));
      EXPECT_EQ(Find({.text = u"Réglages"}), nullptr);
      // A surviving owner must be enabled again, and one that is gone counts as not enabled.
      EXPECT_EQ(IsWindowEnabled(owner), IsWindow(owner));
      DestroyWindow(owner);
      Pump();
    }
  }
}

TEST_F(Dialogs, AModelessOneGetsItsKeysFromTheLoopOfTheProgram) {
  const Handle dialog = CreateDialogParamW(nullptr, kOptions, main_, Procedure, 0);
  // Unlike a modal one, it is not shown by itself and leaves its owner enabled.
  EXPECT_FALSE(IsWindowVisible(dialog));
  EXPECT_TRUE(IsWindowEnabled(main_));
  ShowWindow(dialog, SW_SHOW);
  PressKey(VK_TAB);
  PressKey(VK_SPACE);
  PostMessageW(main_, WM_USER, 0, 0);
  for (Message message; PeekMessageW(message, nullptr, 0, 0, PM_REMOVE);) {
    const bool is_foreign = message.window == main_ || message.window == field_;
    // IsDialogMessageW handles what it accepts, so such a message must not be dispatched again.
    // The one posted to main_ is there to be refused.
    EXPECT_EQ(IsDialogMessageW(dialog, message), !is_foreign);
  }
  // Tab led into the sizes and Space checked the first of them.
  EXPECT_EQ(IsDlgButtonChecked(dialog, kSmall), 1u);
  EXPECT_EQ(CreateDialogParamW(nullptr, kOptions + 1, main_, Procedure, 0), nullptr);
}

TEST_F(Dialogs, NumbersAreToldApartFromOtherTexts) {
  const Handle dialog = CreateDialogParamW(nullptr, kOptions, main_, Procedure, 0);
  const struct {
    const char16_t* text;
    bool is_signed;
    std::optional<int64_t> number;
  } cases[] = {{u"0", false, 0},
               {u"  12 ", false, 12},
               {u"", false, {}},
               {u"  ", true, {}},
               {u"1 2", false, {}},
               {u"12a", false, {}},
               {u"-5", false, {}},
               {u"-5", true, -5},
               {u"-", true, {}},
               {u"2147483648", true, {}},
               {u"4294967296", false, {}},
               {u"4294967295", false, UINT32_MAX},
               {u"-2147483648", true, INT32_MIN}};
  for (const auto& row : cases) {
    SetDlgItemTextW(dialog, kMore, row.text);
    // Starts as the opposite of the expected value, so the call has to write it in both cases.
    bool is_number = !row.number;
    // The number comes back as unsigned bits: -5 is 4294967291. A text that is no number gives 0.
    EXPECT_EQ(GetDlgItemInt(dialog, kMore, &is_number, row.is_signed),
              static_cast<uint32_t>(row.number.value_or(0)));
    EXPECT_EQ(is_number, row.number.has_value()) << &row - cases;
  }
}

// ---- Pop-ups in loops of the program

TEST_F(Dialogs, APopupThatTheProgramWaitsForIsScriptedOrClosedOnce) {
  SetClock({}, 0);
  std::vector<std::u16string> opened;
  SetModalHook([&](const ModalInfo& modal) { opened.push_back(modal.title); });
  std::u16string typed;
  int closes = 0;
  // Runs a loop as a program would, polling or waiting, until the pop-up is gone. The window's
  // function refers to the outer locals, so the pop-up is destroyed before run returns.
  const auto run = [&](const char16_t* title, bool peeks, bool may_close) {
    const Handle popup = CreateTestWindow(
        {.style = kDialogStyle | WS_VISIBLE, .parent = main_, .text = title},
        [&](Handle window, uint32_t message, uint64_t wparam, int64_t lparam) {
          if (message == WM_CHAR) typed += static_cast<char16_t>(wparam);
          closes += message == WM_CLOSE;
          return message == WM_CLOSE && !may_close ? 0 : DefWindowProcW(window, message, wparam, lparam);
        });
    for (Message message; IsWindow(popup);) {
      // A poll that finds nothing goes round again, so the script or the forced closing has to end
      // this loop.
      if (peeks && !PeekMessageW(message, nullptr, 0, 0, PM_REMOVE)) continue;
      // The stubborn pop-up ignores its closing. GetMessageW then answers false instead of
      // waiting, and the window is destroyed below.
      if (!peeks && !GetMessageW(message, nullptr, 0, 0)) break;
      TranslateMessage(message);
      DispatchMessageW(message);
    }
    DestroyWindow(popup);
  };
  QueueSteps({step::Type(u"ab"), step::Close()});
  run(u"Scripted", true, true);
  EXPECT_EQ(typed, u"ab");
  EXPECT_THAT(Unanswered(), IsEmpty());
  run(u"Alone", true, true);
  run(u"Stubborn", false, false);
  // One closing for each pop-up, by the script for the first and unasked for the other two.
  EXPECT_EQ(closes, 3);
  EXPECT_THAT(opened, ElementsAre(u"Scripted", u"Alone", u"Stubborn"));
  EXPECT_EQ(Unanswered().size(), 2u);
  EXPECT_THAT(Complaints(), ElementsAre("a thread would have waited for ever"));
  // Clears the complaint provoked here, which the fixture's destructor would otherwise report.
  StartOver();
}

// ---- Message boxes

TEST_F(Dialogs, ABoxThatNobodyAnswersTakesItsDefaultShownOrNot) {
  // The lowest digit picks the buttons, 0x100 and 0x200 the second and third as default. So 0x124,
  // Yes and No, gives No, while 0x204 has no third button and falls back to Yes. Styles 2 and 5
  // name no default, yet give Ignore and Cancel, not their first buttons.
  const std::pair<uint32_t, int32_t> cases[] = {
      {0, IDOK},     {0x21, IDOK},  {2, IDIGNORE},     {0x33, IDYES},  {0x24, IDYES},
      {5, IDCANCEL}, {0x124, IDNO}, {0x232, IDIGNORE}, {0x204, IDYES}, {0xFFFF, IDOK}};
  for (const auto& [style, answer] : cases) {
    SetModalHook(nullptr);
    EXPECT_EQ(MessageBoxW(field_, nullptr, nullptr, style), answer) << style;
    SetModalHook([](const ModalInfo& modal) { EXPECT_TRUE(IsWindowVisible(modal.window)); });
    EXPECT_EQ(MessageBoxW(field_, nullptr, nullptr, style), answer) << style;
  }
  // Each style was asked once without a hook and once with one, and both count as unanswered.
  EXPECT_EQ(Unanswered().size(), 2 * std::size(cases));
  // Quitting inside the box also gives the default, here the second button, No.
  QueueSteps({[](const ModalInfo&) { PostQuitMessage(0); }});
  EXPECT_EQ(MessageBoxW(field_, u"Text", u"Title", 0x134), IDNO);
  const LoggedBox& last = MessageBoxLog().back();
  EXPECT_EQ(std::tie(last.owner, last.title, last.text, last.style, last.answer),
            std::tuple(field_, u"Title", u"Text", 0x134u, IDNO));
}

TEST_F(Dialogs, ABoxIsAnsweredByKeys) {
  const Step escape = step::Key(VK_ESCAPE), enter = step::Key(VK_RETURN);
  // Escape and closing work only where a box has Cancel or nothing but OK. With Yes and No they
  // are ignored and the typed N decides; with style 2 Enter then presses Abort. In 0x102 Retry is
  // the default, and Right moves on to Ignore.
  const struct {
    uint32_t style;
    std::vector<Step> steps;
    int32_t answer;
  } cases[] = {
      {0, {escape}, IDOK},
      {3, {escape}, IDCANCEL},
      {1, {step::Close()}, IDCANCEL},
      {4, {escape, step::Close(), step::Type(u"n")}, IDNO},
      {2, {escape, enter}, IDABORT},
      {0x203, {enter}, IDCANCEL},
      {0x102, {step::Key(VK_RIGHT), enter}, IDIGNORE},
      {5, {step::Key('R', {VK_MENU})}, IDRETRY},
  };
  for (const auto& row : cases) {
    QueueSteps(row.steps);
    // The ampersand in the text must not act as a mnemonic; only those of the buttons count.
    EXPECT_EQ(MessageBoxW(field_, u"This &no mnemonic", u"Title", row.style), row.answer) << &row - cases;
  }
  EXPECT_THAT(Unanswered(), IsEmpty());
}

TEST_F(Dialogs, TheLogsKeepTheLatestBoxes) {
  for (uint32_t i = 0; i < 3 * kMostLogged; ++i) MessageBoxW(nullptr, u"Text", u"Title", 0);
  // No is not the default of this box, so the answer proves that the planned one was used.
  AnswerNextBoxes({IDNO});
  EXPECT_EQ(MessageBoxW(nullptr, u"Last", u"Title", 4), IDNO);
  // The logs are bounded and drop the oldest entries, so the last box must still be there.
  EXPECT_LE(MessageBoxLog().size(), kMostLogged);
  EXPECT_LE(Unanswered().size(), kMostLogged);
  EXPECT_EQ(MessageBoxLog().back().text, u"Last");
}

}  // namespace
