#include <functional>

#include "tests/support/instance.h"
#include "tests/support/new_action.h"
#include "tests/support/shown_boxes.h"

namespace {

using Texts = std::vector<std::string>;

// Hears the events of an action, and notes each one as the listener's name and the event's number.
struct Listener {
  Listener(std::string& a_log, char a_name, _ActionS* action) : log(a_log), name(a_name) {
    ActAttachTriggerF(action, Hear, this);
  }
  static void Hear(uint32_t event, _ActionS*, void* context) {
    auto& self = *static_cast<Listener*>(context);
    self.log += {self.name, static_cast<char>('0' + event)};
    if (self.then) self.then();
  }
  std::string& log;
  char name;
  std::function<void()> then;
};

class Actions : public WithInstance {
 protected:
  Actions() { UseLanguage(2); }
  std::string Heard() { return std::exchange(log, {}); }

  ShownBoxes boxes;
  _ModuleS *first = NewModule(u"FIRST"), *second = NewModule(u"SECOND"), *third = NewModule(u"THIRD");
  std::string log;
};

TEST_F(Actions, AreFoundByNameAndIdAndWalkedInOrder) {
  _ActionS* long_one = AddAction(first, u"Écrire_une_facture", 7);
  _ActionS* b = AddAction(second, u"b  ");
  _ActionS* a = AddAction(first, u"a");
  EXPECT_EQ(ActFindActionH(0, u"écrire_une_factuXYZ "), long_one);
  EXPECT_EQ(ActFindActionH(1, u"A"), nullptr);
  EXPECT_EQ(ActFindActionH(2, u"A"), nullptr);
  EXPECT_EQ(ActFindActionByIdH(0, 20000), b);
  EXPECT_EQ(ActModFindActionByIdH(first, 0, 20001), a);
  EXPECT_EQ(ActModFindActionH(second, 0, u"A"), nullptr);
  EXPECT_EQ((std::vector{ItemH(nullptr, 0), ItemH(nullptr, 1), ItemH(nullptr, 2), ItemH(first, 2),
                         ItemH(first, 3)}),
            (std::vector<_ActionS*>{nullptr, a, b, long_one, nullptr}));

  ASSERT_EQ(ActDelActionF(b), kSuccess);
  EXPECT_EQ(ActFindNextActionH(a), long_one);
  EXPECT_EQ(ActFindActionByIdH(0, 20000), nullptr);
  EXPECT_EQ(ActDelActionF(b), kBadHandle);
  EXPECT_EQ(ActGetCategoryE(b), kActNoCategory);
  EXPECT_EQ(ActGetToolTipTextPsz(b), nullptr);
}

TEST_F(Actions, TheLatestModuleWinsAndTheNextTakesItsPlace) {
  _ActionS* middle = DefineAction(second, u"SAVE", kActAutomaticId, u"middle");
  _ActionS* latest = DefineAction(third, u"SAVE", kActAutomaticId, u"latest");
  _ActionS* earliest = DefineAction(first, u"SAVE", kActAutomaticId, u"earliest");
  Listener e(log, 'e', earliest), m(log, 'm', middle), l(log, 'l', latest);
  EXPECT_EQ(ActFindActionByIdH(0, ActGetIdU(earliest)), latest);
  EXPECT_EQ(ActModFindNextSiblingActionH(middle), earliest);
  EXPECT_EQ(std::u16string(ActGetToolTipTextPsz(earliest)), u"latest");
  ActDisableActionF(earliest, false);
  EXPECT_EQ(Heard(), "l2m2e2");

  EXPECT_EQ(ActDelAllActionF(0), kNotFound);
  EXPECT_EQ(Heard(), "l0m2e2");
  EXPECT_EQ(std::u16string(ActGetToolTipTextPsz(earliest)), u"middle");
  EXPECT_TRUE(ActIsEnableB(earliest));
}

TEST_F(Actions, NamesAndIdsMustAgree) {
  DefineAction(first, u"A", 1);
  DefineAction(first, u"B", 2);
  ResultCode result;
  DefineAction(first, u"a", 1, u"", 0, &result);
  EXPECT_EQ(result, kAlreadyExists);
  DefineAction(second, u"A", 2, u"", 0, &result);
  EXPECT_EQ(result, kAlreadyShown);
  EXPECT_EQ(boxes.TakeTexts(), (Texts{"The actions 'A' and 'B' point to the same action id 2.",
                                      "The action 'A' points to action id 2 and 1."}));
  EXPECT_EQ(ActModGetNbOfActionU(second, 0), 0u);

  EXPECT_EQ(ActModCloneAllActionF(first, 0, second, 0), kAlreadyExists);
  EXPECT_EQ(ActModCloneAllActionF(first, 0, second, 1), kSuccess);
  EXPECT_EQ(actions::Create(second, {1, u"A", 0, 1, {u"new"}, 0, false, true}, actions::Source::kCaller),
            kSuccess);
  EXPECT_EQ(ActModGetNbOfActionU(second, 1), 2u);
  EXPECT_EQ(std::u16string(ActGetToolTipTextPsz(ActFindActionByIdH(1, 1))), u"new");
}

TEST_F(Actions, TellOnlyOfChangesThatShow) {
  _ActionS* action = AddAction(first, u"A");
  Listener listener(log, 'a', action);
  const struct {
    uint32_t change;
    bool absolute, tells;
    uint32_t state;
  } steps[] = {
      {kActEnabled, false, false, 0},
      {kActDisabled, false, true, kActDisabled},
      {kActDisabled, false, false, kActDisabled},
      {kActDisabled, true, false, kActDisabled},
      {kActEnabled, false, false, kActDisabled},
      {kActEnabled, false, true, 0},
      {kActHidden | kActShown, false, true, kActHidden},
      {kActHidden, false, false, kActHidden},
      {kActShown, true, true, 0},
      {kActChecked, false, true, kActChecked},
      {kActChecked, false, false, kActChecked},
      {kActUnchecked, false, true, 0},
  };
  for (const auto& step : steps) {
    SCOPED_TRACE(&step - steps);
    uint32_t state = 0x100;
    ASSERT_EQ(ActSetStateF(action, step.change, step.absolute), kSuccess);
    ASSERT_EQ(ActGetStateF(action, &state), kSuccess);
    EXPECT_EQ(state, step.state | 0x100);
    EXPECT_EQ(Heard(), step.tells ? "a2" : "");
  }
}

TEST_F(Actions, AWithdrawnOneIsSilentUntilItIsRevived) {
  _ActionS* action = DefineAction(first, u"A", 5, u"own");
  Listener listener(log, 'a', action);
  ActDelActionF(action);
  ActDelActionF(action);
  ActCheckMarkActionF(action);
  EXPECT_FALSE(ActIsEnableB(action) || ActIsVisibleB(action));

  _ActionS* revived = nullptr;
  ActSetToolTipTextF(action, u"replaced");
  const char16_t* own_text = ActGetToolTipTextPsz(action);
  ASSERT_EQ(ActAddActionF(second, 0, u"a", 3, kActAutomaticId, u"new", own_text, u"", u"", 0, &revived),
            kSuccess);
  EXPECT_EQ(Heard(), "a1");
  EXPECT_EQ(revived, action);
  EXPECT_EQ(ActGetModuleH(action), first);
  EXPECT_EQ(std::u16string(ActGetStatusBarTextPsz(action)), u"replaced");
  EXPECT_EQ(ActFindActionByIdH(0, 20000), action);
  EXPECT_EQ(ActFindActionByIdH(0, 5), nullptr);
  EXPECT_FALSE(ActIsCheckMarkB(action));
}

TEST_F(Actions, TriggersMayRemoveEachOtherAndTheActions) {
  _ActionS* behind = DefineAction(first, u"A");
  _ActionS* action = DefineAction(second, u"A");
  Listener a(log, 'a', action), b(log, 'b', action), c(log, 'c', action), d(log, 'd', behind);
  a.then = [&] {
    ActUnattachTriggerF(action, &a);
    ActUnattachTriggerF(action, &b);
  };
  ActHideActionF(action, false);
  EXPECT_EQ(Heard(), "a2c2d2");

  c.then = [&] {
    ActFreeActionV(behind);
    ActFreeActionV(action);
  };
  ActShowActionF(action, false);
  EXPECT_EQ(Heard(), "c2d0c0");
  EXPECT_EQ(ActGetNbOfActionU(0), 0u);
}

TEST_F(Actions, CategoriesCountOnceAndDatabaseActionsEachTime) {
  _ActionS* undo = DefineAction(first, u"UNDO", kActUndoRecord, u"", kActCategoryCommit);
  _ActionS* search = DefineAction(first, u"SEARCH", kActDirectSearch, u"", kActCategoryForm);
  _ActionS* copy = DefineAction(first, u"COPY", kActCopy, u"", kActCategoryForm);
  ActCatDisableAllActionV(kActCategoryForm);
  ActCatDisableAllActionV(kActCategoryForm);
  EXPECT_FALSE(ActIsEnableB(copy));
  ActDisableAllDbActionV();
  ActCatEnableAllActionV(kActCategoryForm);
  EXPECT_TRUE(ActIsEnableB(copy));
  EXPECT_FALSE(ActIsEnableB(search));

  ActEnableAllDbActionV();
  EXPECT_TRUE(ActIsEnableB(search));
  EXPECT_FALSE(ActIsEnableB(undo)) << "there is nothing to commit";
  ActCatEnableAllActionV(kActCategoryCommit);
  EXPECT_TRUE(ActIsEnableB(undo));
}

TEST_F(Actions, WrappersHearOfEachEndOnce) {
  static int detached, references;
  ActRegisterWrapperV(
      0, [](void* object, _WrpClassS*) { return ++references ? object : nullptr; }, [](void*) { ++detached; },
      [](void*) { ++references; }, [](void*) { --references; });
  _ActionS* deleted = AddAction(first, u"B");
  for (_ActionS* action : {deleted, DefineAction(first, u"A"), DefineAction(second, u"A")}) {
    EXPECT_EQ(ActGetWrapperObjP(action, 0), action);
    --references;
  }
  ActDelActionF(deleted);
  EXPECT_EQ(detached, 1);
  MisCleanUpTaskV(0);
  EXPECT_EQ(detached, 3);
  EXPECT_EQ(references, 0);
}

TEST_F(Actions, ShowTheirProperties) {
  _ActionS* action = nullptr;
  ActAddActionF(first, 0, u"go", kActCategoryChaining, 9, u"tip", u"status", u"button", u"", kActChecked,
                &action);
  std::u16string rows;
  char16_t name[30], value[30];
  for (uint32_t row = 0; ActGetPropInfoF(action, row, name, 30, value, 30) == kSuccess; ++row)
    rows += name + (u'=' + std::u16string(value)) + u';';
  EXPECT_EQ(rows,
            u"dummy name=dummy value;Name=GO;Indentifier=9;Category=Chaining;Invisible=False;Checked=True;"
            u"Greyed=False;Tool tip text=tip;Status bar text=status;Button text=button;");
}

}  // namespace
