// The state of actions, and the triggers that hear of its changes.
#include "environment/windows/window_state.h"
#include "modules/actions/action.h"
#include "platform/desktop/desktop.h"
#include "zqkrnl/env.h"
#include "zqkrnl/mem.h"

using namespace actions;

namespace {

constexpr uint32_t kTriggerNotFreed = ActionPlace(3);
constexpr uint32_t kConfigCommitDelay = 2;

struct IdRange {
  uint32_t first, last;
};
constexpr IdRange kDatabaseIds[] = {{kActRecordMenu, kActEditMenu - 1}, {kActSearchMenu, kActQueryMenu - 1}};

enum class Step { kUp, kDown };

// Counts how often an action is disabled or hidden. Triggers are told when the count leaves or reaches 0.
ResultCode Count(const _ActionS* handle, uint32_t _ActionS::*which, Step step, bool absolute) {
  _ActionS* action = EffectiveOf(handle);
  if (!action) return kBadHandle;
  uint32_t& count = action->*which;
  const bool was_set = count > 0;
  // An absolute step up only makes sure that the count is above 0: 0 becomes 1, while 2 stays 2. A
  // plain step always adds one.
  if (step == Step::kUp && !(absolute && was_set)) ++count;
  // A count of 3 falls to 2, or to 0 when absolute. At 0 nothing is taken away, as the unsigned
  // count would wrap round.
  if (step == Step::kDown && was_set) count = absolute ? 0 : count - 1;
  // The new count is stored before the triggers run, so a callback that asks for the state gets
  // the new one. A withdrawn action is counted in silence.
  if (action->alive && was_set != (count > 0)) Tell(*action, kActEventStateChanged);
  return kSuccess;
}

ResultCode SetChecked(const _ActionS* handle, bool checked) {
  _ActionS* action = EffectiveOf(handle);
  if (!action) return kBadHandle;
  if (std::exchange(action->checked, checked) != checked && action->alive)
    Tell(*action, kActEventStateChanged);
  return kSuccess;
}

// The steps are plain, not absolute, so that a group and a single caller can disable the same
// action independently: together they make 2, and enabling the group leaves 1, still disabled.
template <class Wanted>
void CountDisabling(Step step, Wanted wanted) {
  ForEachEffective(0, wanted,
                   [step](_ActionS& action) { Count(&action, &_ActionS::disable_count, step, false); });
}

void SetCategoryDisabled(uint32_t category, bool disabled) {
  Registry* registry = CurrentRegistry();
  if (!registry || category >= kActCategoryCount) return;
  // The flag lets a category count only once. Two disabling calls in a row add one to its actions,
  // and a single enabling call takes it off again.
  if (std::exchange(registry->category_disabled[category], disabled) == disabled) return;
  CountDisabling(disabled ? Step::kUp : Step::kDown,
                 [category](const _ActionS& action) { return action.category == category; });
}

// No flag is kept here, unlike for categories: two calls to disable add 2, and it takes two calls
// to enable to undo them.
void CountDatabaseActions(Step step) {
  for (const IdRange ids : kDatabaseIds) {
    CountDisabling(step,
                   [ids](const _ActionS& action) { return action.id >= ids.first && action.id <= ids.last; });
  }
}

_ActTriggerS* FirstTrigger(const _ActionS& action) {
  return static_cast<_ActTriggerS*>(action.triggers.head);
}

// Cursors of running deliveries, nested ones included, move past the trigger before its block
// goes. If A's callback detaches B in a list A, B, C, the delivery goes on with C. Needs a current
// registry.
void RemoveTrigger(_ActionS& action, _ActTriggerS* trigger) {
  for (Delivery* delivery = CurrentRegistry()->deliveries; delivery; delivery = delivery->outer) {
    if (delivery->next_trigger == trigger) delivery->next_trigger = trigger->next;
  }
  ListRemoveItemV(&action.triggers, trigger);
  Expect(MemFreeF(trigger), kTriggerNotFreed);
}

// A delivery that the registry knows for as long as it lives.
struct RunningDelivery : Delivery {
  explicit RunningDelivery(_ActionS& first) : Delivery{nullptr, &first, CurrentRegistry()->deliveries} {
    CurrentRegistry()->deliveries = this;
  }
  ~RunningDelivery() {
    if (Registry* registry = CurrentRegistry()) registry->deliveries = outer;
  }
};

}  // namespace

// ---- Triggers

void actions::Tell(_ActionS& first, _ActEventE event, Reach reach) {
  RunningDelivery delivery(first);
  // Both cursors are moved on before a callback runs, and lie where RemoveTrigger and FreeTriggers
  // can correct them. So a callback may detach its own trigger or free the action's triggers, and
  // the loops still end properly.
  while (_ActionS* action = delivery.next_action) {
    delivery.next_action = reach == Reach::kWholeChain ? action->shadowed : nullptr;
    delivery.next_trigger = FirstTrigger(*action);
    while (const _ActTriggerS* trigger = delivery.next_trigger) {
      delivery.next_trigger = trigger->next;
      trigger->callback(event, action, trigger->context);
    }
  }
}

void actions::FreeTriggers(_ActionS& action) {
  while (_ActTriggerS* trigger = FirstTrigger(action)) RemoveTrigger(action, trigger);
  // A whole-chain delivery may be about to visit this action next. It is sent on to the shadowed
  // one, so `shadowed` must still be valid here.
  for (Delivery* delivery = CurrentRegistry()->deliveries; delivery; delivery = delivery->outer) {
    if (delivery->next_action == &action) delivery->next_action = action.shadowed;
  }
}

void actions::Withdraw(_ActionS& action) {
  if (std::exchange(action.alive, false)) Tell(action, kActEventWithdrawn);
}

ResultCode ActAttachTriggerF(_ActionS* action, ActTriggerFunc callback, void* context) {
  if (!LiveAction(action)) return kBadHandle;
  if (!callback) return kBadParameter;
  void* block = MemAllocP(sizeof(_ActTriggerS));
  if (!block) return kOutOfMemory;
  ListAppendItemV(&action->triggers, new (block) _ActTriggerS{context, callback, nullptr});
  return kSuccess;
}

// Finds the trigger by its context alone, whatever its callback. If a context was attached twice,
// the earlier trigger goes and the other needs a second call.
ResultCode ActUnattachTriggerF(_ActionS* action, void* context) {
  if (!LiveAction(action)) return kBadHandle;
  _ActTriggerS* trigger = FirstTrigger(*action);
  while (trigger && trigger->context != context) trigger = trigger->next;
  if (!trigger) return kNotFound;
  RemoveTrigger(*action, trigger);
  return kSuccess;
}

ResultCode ActTriggerEventF(uint32_t id) {
  // The high word of this parameter is a notification code, so the id is cut to 16 bits: 0x12345
  // is sent as 0x2345.
  if (MainWindow()) platform::SendMessageW(MainWindow(), WM_COMMAND, id & 0xFFFF, 0);
  return kSuccess;
}

// ---- One action

ResultCode ActDisableActionF(_ActionS* action, bool absolute) {
  return Count(action, &_ActionS::disable_count, Step::kUp, absolute);
}

ResultCode ActEnableActionF(_ActionS* action, bool absolute) {
  return Count(action, &_ActionS::disable_count, Step::kDown, absolute);
}

ResultCode ActHideActionF(_ActionS* action, bool absolute) {
  return Count(action, &_ActionS::hide_count, Step::kUp, absolute);
}

ResultCode ActShowActionF(_ActionS* action, bool absolute) {
  return Count(action, &_ActionS::hide_count, Step::kDown, absolute);
}

ResultCode ActCheckMarkActionF(_ActionS* action) { return SetChecked(action, true); }
ResultCode ActUncheckMarkActionF(_ActionS* action) { return SetChecked(action, false); }

// Goes through visibility, enabling and the check mark in turn and stops at the first failure. If
// both bits of a pair are set, hidden, disabled and checked win.
ResultCode ActSetStateF(_ActionS* action, uint32_t state, bool absolute) {
  ResultCode result = LiveAction(action) ? kSuccess : kBadHandle;
  if (!result && state & (kActHidden | kActShown))
    result = (state & kActHidden ? ActHideActionF : ActShowActionF)(action, absolute);
  if (!result && state & (kActDisabled | kActEnabled))
    result = (state & kActDisabled ? ActDisableActionF : ActEnableActionF)(action, absolute);
  if (!result && state & (kActChecked | kActUnchecked)) result = SetChecked(action, state & kActChecked);
  return result;
}

// Adds bits to `*state` and clears none, so the caller sets it to a start value first.
ResultCode ActGetStateF(const _ActionS* action, uint32_t* state) {
  const _ActionS* effective = EffectiveOf(action);
  if (!effective) return kBadHandle;
  if (!state) return kBadParameter;
  *state |= StateOf(*effective);
  if (!effective->alive) *state |= kActHidden | kActDisabled;
  return kSuccess;
}

bool ActIsEnableB(const _ActionS* action) {
  const _ActionS* effective = EffectiveOf(action);
  return effective && effective->alive && effective->disable_count == 0;
}

bool ActIsVisibleB(const _ActionS* action) {
  const _ActionS* effective = EffectiveOf(action);
  return effective && effective->alive && effective->hide_count == 0;
}

bool ActIsCheckMarkB(const _ActionS* action) {
  const _ActionS* effective = EffectiveOf(action);
  return effective && effective->checked;
}

bool ActIsAliveB(const _ActionS* action) {
  const _ActionS* effective = EffectiveOf(action);
  return effective && effective->alive;
}

// ---- Groups of actions

void ActCatDisableAllActionV(uint32_t category) { SetCategoryDisabled(category, true); }
void ActCatEnableAllActionV(uint32_t category) { SetCategoryDisabled(category, false); }
void ActDisableAllDbActionV() { CountDatabaseActions(Step::kUp); }

void ActEnableAllDbActionV() {
  if (!CurrentRegistry()) return;
  CountDatabaseActions(Step::kDown);
  // The category is opened first and closed again below if there is no work to commit or the
  // configured delay is 0, so its state is worked out afresh at each call.
  ActCatEnableAllActionV(kActCategoryCommit);
  const bool has_work = DbDataConnH() && DbConnIsWorkB(DbDataConnH());
  if (EnvGetConfigInfoI(kConfigCommitDelay) == 0 || !has_work) ActCatDisableAllActionV(kActCategoryCommit);
}
