// The record of an action, and what the sources of actions share.
#pragma once

#include <array>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "modules/override_index.h"
#include "zqkrnl/act.h"
#include "zqkrnl/prgaction.h"

inline constexpr uint32_t kMostActionName = 16;

struct _ActTriggerS {
  void* context;
  ActTriggerFunc callback;
  _ActTriggerS* next;
};

// An action. Its kernel block also holds the texts that it was made with, after this record.
struct _ActionS {
  static constexpr uint16_t kTag = 310;
  enum Text { kTooltip, kStatusBarText, kButtonText, kHelpText, kTextCount };

  uint16_t tag;
  char16_t name[kMostActionName + 1];
  uint32_t id, category, bank;
  uint32_t disable_count, hide_count;
  bool checked, alive, made_at_run_time, has_automatic_id;
  bool is_effective, is_being_freed;
  const char16_t* texts[kTextCount];
  char16_t* later_blocks[kTextCount];  // of texts that were set later, else null
  _ModuleS* module;
  _ActionS *next, *previous, *shadowed;
  _ActionS *next_in_module, *previous_in_module;
  _ListHeaderS triggers;
  void* wrappers[kWrapperKinds];
};

// Frees the action whether or not it was made at run time. Its triggers are told first.
void ActFreeActionV(_ActionS* action);

namespace actions {

// Internal errors: those of the registry from 0, those of loading from 10.
constexpr uint32_t ActionPlace(uint16_t number) { return Place(Module::ACTION, number); }

struct Bank {
  OverrideIndex<_ActionS, IndexOrder::kByName> by_name;
  std::unordered_multimap<uint32_t, _ActionS*> by_id;  // the shadowed ones too
};

// The action and the trigger whose turn is next while an event is delivered. Whoever removes one of them
// moves this on.
struct Delivery {
  _ActTriggerS* next_trigger;
  _ActionS* next_action;
  Delivery* outer;
};

struct Registry {
  Bank banks[kBankCount];
  bool category_disabled[kActCategoryCount] = {};
  uint32_t next_menu_id = kActFirstMacro, next_automatic_id = kActFirstAutomatic;
  Delivery* deliveries = nullptr;
};
Registry* CurrentRegistry();  // null without a data instance

using Texts = std::array<std::u16string_view, _ActionS::kTextCount>;

struct Definition {
  uint32_t bank;
  const char16_t* name;
  uint32_t category, id;
  Texts texts;
  uint32_t state;
  bool made_at_run_time, alive;
};

// Where a definition comes from. Both loaders append to the module's list and see to its order themselves; a
// file is also trusted to hold each name and id once.
enum class Source { kCaller, kRepository, kFile };
ResultCode Create(_ModuleS* module, const Definition& definition, Source source, _ActionS** made = nullptr);

// Does what ActModLoadAllActionFromVltF does, and sets `id_clash` when a row was passed over because another
// name has its id.
ResultCode LoadActions(_ModuleS* module, const char16_t* system, const char16_t* name, uint32_t language,
                       uint32_t bank, bool& id_clash);

// Both return null for a bad handle. EffectiveOf returns the action that is in effect under the name.
_ActionS* LiveAction(const _ActionS* handle);
_ActionS* EffectiveOf(const _ActionS* handle);

// Returns the action's own state as kActHidden, kActDisabled and kActChecked.
uint32_t StateOf(const _ActionS& action);

enum class Reach { kActionOnly, kWholeChain };
// Calls the triggers of an action, and with kWholeChain those of the actions that it shadows. The action may
// be gone afterwards.
void Tell(_ActionS& action, _ActEventE event, Reach reach = Reach::kWholeChain);
void FreeTriggers(_ActionS& action);
void Withdraw(_ActionS& action);

// Calls `handle` for the effective actions that are `wanted`, in the order of their names. It may delete any
// of them.
template <class Wanted, class Handle>
void ForEachEffective(uint32_t bank, Wanted wanted, Handle handle) {
  std::vector<_ActionS*> found;
  for (_ActionS* action = ActFindFirstActionH(bank); action; action = action->next) {
    if (wanted(*action)) found.push_back(action);
  }
  for (_ActionS* action : found) {
    if (LiveAction(action) && wanted(*action)) handle(*action);
  }
}

}  // namespace actions
