// The actions of a data instance: making, finding and freeing them, and their properties.
//
// An action stands in three places: in its module's list, in its bank's index by name (where one that is
// shadowed hangs on the effective action of that name), and in its bank's index by id.
#include "foundation/errors/messages.h"
#include "foundation/instances/instance_table.h"
#include "foundation/memory/live_records.h"
#include "foundation/text/fixed_text.h"
#include "foundation/text/text_block.h"
#include "modules/actions/action.h"
#include "resources/messages.h"
#include "zqkrnl/err.h"
#include "zqkrnl/tasks.h"

using namespace actions;

namespace {

constexpr uint32_t kNotFreed = ActionPlace(0), kNotInIndex = ActionPlace(1), kNotInModule = ActionPlace(2);

InstanceTable<Registry> registries;
_WrpClassS action_wrappers;

Bank* BankOf(uint32_t bank) {
  Registry* registry = registries.Current();
  return registry && bank < kBankCount ? &registry->banks[bank] : nullptr;
}

KeyText<kMostActionName> KeyOf(const char16_t* name) {
  KeyText<kMostActionName> key;
  key.Set(name);
  return key;
}

// Finds an action by its id. A withdrawn action that is revived can get the id of another name: the first
// name wins.
template <class Wanted>
_ActionS* FindById(uint32_t bank_number, uint32_t id, Wanted wanted) {
  const Bank* bank = BankOf(bank_number);
  if (!bank) return nullptr;
  _ActionS* first = nullptr;
  for (auto [entry, end] = bank->by_id.equal_range(id); entry != end; ++entry) {
    _ActionS* action = entry->second;
    if (wanted(*action) && (!first || ActCmpActionf(action, first))) first = action;
  }
  return first;
}

void ForgetId(Bank& bank, const _ActionS& action) {
  const auto [first, end] = bank.by_id.equal_range(action.id);
  const auto entry = std::find_if(first, end, [&](const auto& known) { return known.second == &action; });
  if (entry != end) bank.by_id.erase(entry);
}

// Checks that all definitions of a name have one id, and that no other name has it. The user is told when it
// is otherwise.
bool CheckId(uint32_t bank, const char16_t* name, uint32_t id, const _ActionS* of_that_name) {
  const _ActionS* holder = ActFindActionByIdH(bank, id);
  if (holder == of_that_name) return true;
  const uint32_t known_id = of_that_name ? of_that_name->id : 0;
  if (holder) ShowMessage(kMessageSameId, {name, holder->name, id});
  if (of_that_name) ShowMessage(kMessageTwoIds, {name, id, known_id});
  return false;
}

// Returns whether the module can take a new definition. In bank 1 that replaces the one that the module has.
bool MakeRoomInModule(_ModuleS* module, uint32_t bank, const char16_t* name, uint32_t id) {
  if (_ActionS* former = BankOf(bank)->by_name.Find(name, module)) {
    if (bank == 0) return false;
    ActFreeActionV(former);
  }
  return !ActModFindActionByIdH(module, bank, id);
}

void TakeProperties(_ActionS& action, const Definition& definition, uint32_t id) {
  action.id = id;
  action.has_automatic_id = definition.id == kActAutomaticId;
  action.category = definition.category;
  action.hide_count = definition.state & kActHidden ? 1 : 0;
  action.disable_count = definition.state & kActDisabled ? 1 : 0;
  action.checked = definition.state & kActChecked;
  action.alive = definition.alive;
}

_ActionS* NewAction(const Texts& texts) {
  size_t units = 0;
  for (std::u16string_view text : texts) units += TrimRight(text).size() + 1;
  void* block = MemAllocP(sizeof(_ActionS) + units * sizeof(char16_t));
  if (!block) return nullptr;
  auto* action = new (block) _ActionS{};
  action->tag = _ActionS::kTag;
  ListInitHeaderV(&action->triggers, offsetof(_ActTriggerS, next), kSinglyLinked, nullptr);
  auto* room = reinterpret_cast<char16_t*>(action + 1);
  for (size_t which = 0; which < texts.size(); ++which) {
    const std::u16string_view text = TrimRight(texts[which]);
    action->texts[which] = room;
    room += text.copy(room, text.size());
    *room++ = 0;
  }
  return action;
}

// Replaces a text by one in a kernel block, which the action then owns. Null leaves the text empty.
void ReplaceText(_ActionS& action, size_t which, char16_t* block) {
  if (char16_t* old = std::exchange(action.later_blocks[which], block)) Expect(MemFreeF(old), kNotFreed);
  action.texts[which] = block ? block : u"";
}

void FreeRecord(_ActionS* action) {
  for (size_t which = 0; which < _ActionS::kTextCount; ++which) ReplaceText(*action, which, nullptr);
  action->tag = kDeadTag;
  Expect(MemFreeF(action), kNotFreed);
}

ResultCode Revive(_ActionS& action, const Definition& definition) {
  // All are copied before one is replaced: they may be the action's own.
  std::array<char16_t*, _ActionS::kTextCount> blocks;
  for (size_t which = 0; which < blocks.size(); ++which)
    blocks[which] = NewText(TrimRight(definition.texts[which]));
  if (std::ranges::count(blocks, nullptr) > 0) {
    for (char16_t* block : blocks) {
      if (block) Expect(MemFreeF(block), kNotFreed);
    }
    return kOutOfMemory;
  }
  for (size_t which = 0; which < blocks.size(); ++which) ReplaceText(action, which, blocks[which]);

  Bank& bank = *BankOf(action.bank);
  ForgetId(bank, action);
  const bool automatic = definition.id == kActAutomaticId;
  TakeProperties(action, definition, automatic ? CurrentRegistry()->next_automatic_id++ : definition.id);
  bank.by_id.emplace(action.id, &action);
  return kSuccess;
}

const char16_t* EffectiveText(const _ActionS* handle, _ActionS::Text which) {
  const _ActionS* action = EffectiveOf(handle);
  return action ? action->texts[which] : nullptr;
}

}  // namespace

Registry* actions::CurrentRegistry() { return registries.Current(); }

_ActionS* actions::LiveAction(const _ActionS* handle) {
  return registries.Current() ? LiveOrNull<_ActionS>(const_cast<_ActionS*>(handle)) : nullptr;
}

_ActionS* actions::EffectiveOf(const _ActionS* handle) {
  _ActionS* action = LiveAction(handle);
  return !action || action->is_effective ? action : BankOf(action->bank)->by_name.Find(action->name);
}

uint32_t actions::StateOf(const _ActionS& action) {
  uint32_t state = 0;
  if (action.hide_count > 0) state |= kActHidden;
  if (action.disable_count > 0) state |= kActDisabled;
  if (action.checked) state |= kActChecked;
  return state;
}

ResultCode ActInitTaskF(uint32_t instance) { return registries.Make(instance); }

void ActCleanUpTaskV() {
  for (uint32_t bank = 0; bank < kBankCount && BankOf(bank); ++bank) {
    std::vector<_ActionS*> all;
    for (const auto& [id, action] : BankOf(bank)->by_id) all.push_back(action);
    for (_ActionS* action : all) {
      if (LiveAction(action)) WrpDetachFromWrapperV(&action_wrappers, action->wrappers);
    }
  }
}

void ActInitModListV(_ListHeaderS* list) {
  ListInitHeaderV(list, offsetof(_ActionS, next_in_module), offsetof(_ActionS, previous_in_module),
                  ActCmpActionf);
}

// ---- Adding and deleting

ResultCode actions::Create(_ModuleS* module, const Definition& definition, Source source, _ActionS** made) {
  Bank* bank = BankOf(definition.bank);
  _ListHeaderS* of_module = bank ? ModGetActionListPt(module, definition.bank) : nullptr;
  if (!of_module) return kBadHandle;

  const KeyText name = KeyOf(definition.name);
  const _ActionS* of_that_name = bank->by_name.Find(name.text);
  uint32_t id = definition.id;
  if (id == kActAutomaticId) id = of_that_name ? of_that_name->id : CurrentRegistry()->next_automatic_id++;
  if (!CheckId(definition.bank, name.text, id, of_that_name)) return kAlreadyShown;
  if (source != Source::kFile && !MakeRoomInModule(module, definition.bank, name.text, id))
    return kAlreadyExists;

  _ActionS* action = NewAction(definition.texts);
  if (!action) return kOutOfMemory;
  CopyCut(action->name, name.text);
  action->module = module;
  action->bank = definition.bank;
  action->made_at_run_time = definition.made_at_run_time;
  TakeProperties(*action, definition, id);

  const auto linked = bank->by_name.Link(action);
  if (linked.result != kSuccess) {
    FreeRecord(action);
    return linked.result;
  }
  action->is_effective = linked.is_effective;
  if (action->shadowed) action->shadowed->is_effective = false;
  // The place is sought from the end, since the names of generated actions grow. They stand before those of
  // their separators, though.
  auto* before = static_cast<_ActionS*>(of_module->tail);
  while (source == Source::kCaller && before && ActCmpActionf(action, before))
    before = before->previous_in_module;
  ListInsItemAfterPosV(of_module, before, action);
  bank->by_id.emplace(id, action);
  if (made) *made = action;
  return kSuccess;
}

ResultCode ActAddActionF(_ModuleS* module, uint32_t bank, const char16_t* name, uint32_t category,
                         uint32_t id, const char16_t* tooltip, const char16_t* status_bar_text,
                         const char16_t* button_text, const char16_t* help_text, uint32_t state,
                         _ActionS** action) {
  if (action) *action = nullptr;
  if (!name) return kBadParameter;
  const Texts texts = {TextOrEmpty(tooltip), TextOrEmpty(status_bar_text), TextOrEmpty(button_text),
                       TextOrEmpty(help_text)};
  const Definition definition = {.bank = bank,
                                 .name = name,
                                 .category = category,
                                 .id = id,
                                 .texts = texts,
                                 .state = state,
                                 .made_at_run_time = true,
                                 .alive = true};
  _ActionS* known = ActFindActionH(bank, name);
  if (!known) return Create(module, definition, Source::kCaller, action);
  if (known->alive) return kAlreadyExists;
  const ResultCode result = Revive(*known, definition);
  if (action && result == kSuccess) *action = known;
  return result;
}

void ActFreeActionV(_ActionS* action) {
  if (!LiveAction(action) || std::exchange(action->is_being_freed, true)) return;
  Tell(*action, kActEventDeleted, Reach::kActionOnly);
  WrpDetachFromWrapperV(&action_wrappers, action->wrappers);
  FreeTriggers(*action);

  Bank& bank = *BankOf(action->bank);
  Expect(ListRemoveItemF(&action->module->actions[action->bank], action), kNotInModule);
  ForgetId(bank, *action);
  const auto unlinked = bank.by_name.Unlink(action);
  FreeRecord(action);
  if (!Expect(unlinked.result, kNotInIndex) || !unlinked.promoted) return;
  unlinked.promoted->is_effective = true;
  Tell(*unlinked.promoted, kActEventStateChanged);
}

ResultCode ActDelActionF(_ActionS* action) {
  if (!LiveAction(action)) return kBadHandle;
  if (action->made_at_run_time) {
    ActFreeActionV(action);
  } else {
    Withdraw(*action);
  }
  return kSuccess;
}

ResultCode ActDelAllActionF(uint32_t bank) {
  if (bank >= kBankCount) return kBadParameter;
  ForEachEffective(
      bank, [](const _ActionS&) { return true; }, [](_ActionS& action) { ActFreeActionV(&action); });
  return kNotFound;
}

ResultCode ActModCloneAllActionF(_ModuleS* source, uint32_t source_bank, _ModuleS* target,
                                 uint32_t target_bank) {
  for (const _ActionS* action = ActModFindFirstActionH(source, source_bank); action;
       action = ActModFindNextActionH(action)) {
    const auto [tooltip, status_bar_text, button_text, help_text] = action->texts;
    const ResultCode result =
        ActAddActionF(target, target_bank, action->name, action->category, action->id, tooltip,
                      status_bar_text, button_text, help_text, StateOf(*action), nullptr);
    if (result != kSuccess) return result;
  }
  return kSuccess;
}

uint32_t ActNewMenuIdU() { return CurrentRegistry() ? CurrentRegistry()->next_menu_id++ : 0; }

// ---- Finding

bool ActIsHndValidB(const void* action) { return LiveAction(static_cast<const _ActionS*>(action)); }
bool ActCmpActionf(const void* a, const void* b) { return NameComesFirst<_ActionS>(a, b); }

_ActionS* ActFindActionH(uint32_t bank, const char16_t* name) {
  return name && BankOf(bank) ? BankOf(bank)->by_name.Find(KeyOf(name).text) : nullptr;
}

_ActionS* ActFindActionByIdH(uint32_t bank, uint32_t id) {
  return FindById(bank, id, [](const _ActionS& action) { return action.is_effective; });
}

_ActionS* ActFindFirstActionH(uint32_t bank) {
  return BankOf(bank) ? BankOf(bank)->by_name.First() : nullptr;
}

_ActionS* ActFindNextActionH(const _ActionS* action) {
  return LiveAction(action) ? BankOf(action->bank)->by_name.Next(action) : nullptr;
}

uint32_t ActGetNbOfActionU(uint32_t bank) { return BankOf(bank) ? BankOf(bank)->by_name.Count() : 0; }

_ActionS* ActModFindActionH(_ModuleS* module, uint32_t bank, const char16_t* name) {
  return name && BankOf(bank) ? BankOf(bank)->by_name.Find(KeyOf(name).text, module) : nullptr;
}

_ActionS* ActModFindActionByIdH(_ModuleS* module, uint32_t bank, uint32_t id) {
  return FindById(bank, id, [module](const _ActionS& action) { return action.module == module; });
}

_ActionS* ActModFindFirstActionH(_ModuleS* module, uint32_t bank) {
  const _ListHeaderS* list = ModGetActionListPt(module, bank);
  return list ? static_cast<_ActionS*>(list->head) : nullptr;
}

_ActionS* ActModFindNextActionH(const _ActionS* action) {
  return LiveAction(action) ? action->next_in_module : nullptr;
}

uint32_t ActModGetNbOfActionU(_ModuleS* module, uint32_t bank) {
  const _ListHeaderS* list = ModGetActionListPt(module, bank);
  return list ? list->count : 0;
}

_ActionS* ActModFindNextSiblingActionH(const _ActionS* action) {
  return LiveAction(action) ? action->shadowed : nullptr;
}

_ActionS* ItemH(_ModuleS* module, uint32_t n) {
  if (n == 0) return nullptr;
  _ActionS* action = module ? ActModFindFirstActionH(module, 0) : ActFindFirstActionH(0);
  while (action && --n > 0) action = module ? action->next_in_module : action->next;
  return action;
}

// ---- Properties

const char16_t* ActGetNamePsz(const _ActionS* action) {
  const _ActionS* effective = EffectiveOf(action);
  return effective ? effective->name : nullptr;
}

const char16_t* ActGetToolTipTextPsz(const _ActionS* action) {
  return EffectiveText(action, _ActionS::kTooltip);
}

const char16_t* ActGetStatusBarTextPsz(const _ActionS* action) {
  return EffectiveText(action, _ActionS::kStatusBarText);
}

const char16_t* ActGetButtonTextPsz(const _ActionS* action) {
  return EffectiveText(action, _ActionS::kButtonText);
}

const char16_t* ActGetHelpTextPsz(const _ActionS* action) {
  return EffectiveText(action, _ActionS::kHelpText);
}

ResultCode ActSetToolTipTextF(_ActionS* action, const char16_t* text) {
  _ActionS* effective = EffectiveOf(action);
  if (!effective) return kBadParameter;
  char16_t* block = NewText(TrimRight(TextOrEmpty(text)));
  ReplaceText(*effective, _ActionS::kTooltip, block);
  return block ? kSuccess : kBadParameter;
}

uint32_t ActGetIdU(const _ActionS* action) { return LiveAction(action) ? action->id : 0; }

_ActionCatE ActGetCategoryE(const _ActionS* action) {
  return LiveAction(action) ? static_cast<_ActionCatE>(action->category) : kActNoCategory;
}

_ModuleS* ActGetModuleH(const _ActionS* action) { return LiveAction(action) ? action->module : nullptr; }

void ActRegisterWrapperV(uint32_t kind, WrapperCreateFunc create, WrapperFunc detach,
                         WrapperFunc add_reference, WrapperFunc release) {
  WrpRegisterWrapperV(&action_wrappers, kind, create, detach, add_reference, release);
}

void* ActGetWrapperObjP(_ActionS* action, uint32_t kind) {
  return LiveAction(action) ? WrpGetWrapperObjP(action, &action_wrappers, kind, action->wrappers) : nullptr;
}
