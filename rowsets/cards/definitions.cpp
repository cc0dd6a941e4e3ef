// Card definitions: those of a data instance, and what holds for a whole card.
#include <cstddef>

#include "foundation/errors/messages.h"
#include "foundation/instances/instance_table.h"
#include "resources/messages.h"
#include "rowsets/cards/registry.h"
#include "zqkrnl/attr.h"
#include "zqkrnl/err.h"
#include "zqkrnl/tasks.h"

using namespace cards;

namespace {

constexpr uint32_t kAttributesNotCopied = Place(Module::carddef, 1), kNotFreed = Place(Module::carddef, 2);

// Each data instance has its own registry, and with it its own definitions. The wrapper class
// below is shared by them all.
InstanceTable<Registry> registries;
_WrpClassS definition_wrappers;

// Without a current registry the answer is null, so the searches and loops that start here simply
// find nothing.
_CardDefS* FirstDefinition() {
  Registry* registry = CurrentRegistry();
  return registry ? static_cast<_CardDefS*>(registry->definitions.head) : nullptr;
}

// Tests the card it is given before it moves on. A search for the next match must therefore start
// at card->next, or it would find the same card again.
template <class Condition>
_CardDefS* FindFrom(_CardDefS* card, Condition fits) {
  while (card && !fits(*card)) card = card->next;
  return card;
}

_CardDefS* FindOfModule(_CardDefS* from, const _ModuleS* module) {
  return FindFrom(from, [&](const _CardDefS& card) { return card.module == module; });
}

// One broken key anywhere in the tree is enough, because the delete optimization is chosen for the
// card as a whole.
bool HasBrokenKey(const _CardDefS& card) {
  for (const _CardGrpS& card_group : TreeOf(card.root)) {
    if (card_group.settings.key_broken) return true;
  }
  return false;
}

// Finds the field groups of the card groups. Returns the first card group whose field group does not exist,
// or null.
const _CardGrpS* BindGroups(_CardDefS& card) {
  for (_CardGrpS& card_group : TreeOf(card.root)) {
    // Groups that are already bound are left alone, so a later call goes on where an earlier one
    // stopped at a missing group.
    if (!card_group.group) card_group.group = KXGrp::FindGrpPo(card_group.settings.group_name);
    if (!card_group.group) return &card_group;
  }
  return nullptr;
}

bool CardAllows(_CardDefS* card, LineOperation operation) {
  // An answer other than true, whatever it is, counts as not allowed.
  return AllowanceIn(MemberOf(card, &_CardDefS::restriction), operation) == true;
}

ResultCode SetCardAllowance(_CardDefS* card, LineOperation operation, uint32_t allowed) {
  if (!CardDefIsHndValidB(card)) return kBadHandle;
  SetAllowance(card->restriction, operation, &allowed);
  return kSuccess;
}

// Separates a handle that is no definition (kBadHandle) from a valid definition that has no card
// groups yet (kBadParameter).
ResultCode CheckRoot(_CardDefS* card) {
  if (!CardDefIsHndValidB(card)) return kBadHandle;
  return card->root ? kSuccess : kBadParameter;
}

// Goes depth first, so that the wrappers of all descendants are detached before that of their
// parent. The card groups themselves stay linked and valid.
void DetachWrappersUpwards(_CardGrpS& card_group) {
  for (_CardGrpS& child : ChildrenOf(card_group)) DetachWrappersUpwards(child);
  WrpDetachFromWrapperV(&card_group_wrappers, card_group.wrappers);
  AttrDelAllAttrV(&card_group.attributes);
}

}  // namespace

// ---- The data instance

Registry::Registry() {
  // Both lists run through members of the records themselves, which they find by these offsets.
  // Moving a list to another member means changing its offset here and the walks that follow that
  // member by hand.
  ListInitHeaderV(&definitions, offsetof(_CardDefS, next), kSinglyLinked, nullptr);
  ListInitHeaderV(&card_groups, offsetof(_CardGrpS, next_listed), offsetof(_CardGrpS, previous_listed),
                  nullptr);
}

Registry* cards::CurrentRegistry() { return registries.Current(); }

ResultCode CardInitTaskF(uint32_t instance) { return registries.Make(instance); }

// Lets go of wrappers and attributes only: the records go with the memory of the data instance.
void CardCleanUpTaskV() {
  // Nothing is freed inside the loop, so it can read card->next after the work on the card is
  // done.
  for (_CardDefS* card = FirstDefinition(); card; card = card->next) {
    WrpDetachFromWrapperV(&definition_wrappers, card->wrappers);
    AttrDelAllAttrV(&card->attributes);
    if (card->root) DetachWrappersUpwards(*card->root);
    for (_CardInstS& instance : ItemsOf<_CardInstS>(card->instances))
      WrpDetachFromWrapperV(&instance_wrappers, instance.wrappers);
  }
}

// ---- Making and deleting

bool CardDefIsHndValidB(const void* card) { return HasTag(card, &_CardDefS::tag, _CardDefS::kTag); }

// The name must be new among the definitions of all modules in the data instance, without regard
// to case: with "Order" present, "ORDER" gives kAlreadyExists. The caller's pointer is set to null
// first, so that it never keeps an old value after a failure.
ResultCode CardDefCreateCardF(_ModuleS* module, const char16_t* name, uint32_t delete_optimization,
                              _CardDefS** card) {
  if (card) *card = nullptr;
  if (CardDefFindCardH(name)) return kAlreadyExists;
  if (delete_optimization > kDeleteByStatement) return kBadParameter;
  Registry* registry = CurrentRegistry();
  auto* made = registry ? static_cast<_CardDefS*>(MemAllocP(sizeof(_CardDefS))) : nullptr;
  // A missing registry ends here as well, with the same code as a failed allocation.
  if (!made) return kOutOfMemory;

  made->tag = _CardDefS::kTag;
  made->module = module;
  CopyCut(made->name, NameOf(name, kMostCardName));
  made->delete_optimization = delete_optimization;
  // A new definition permits all three operations until one of the setters takes it away.
  made->restriction = kRestrictionAllowChange | kRestrictionAllowDelete | kRestrictionAllowInsert;
  ListInitHeaderV(&made->instances, offsetof(_CardInstS, next), offsetof(_CardInstS, previous), nullptr);
  AttrInitListV(&made->attributes);
  // The definition joins the list after its fields are filled, so a search does not meet a
  // half-made one.
  ListAppendItemV(&registry->definitions, made);
  if (card) *card = made;
  return kSuccess;
}

// The copy goes into the module of the original, and as names are unique it needs another name.
// The two parts are treated differently on failure: attributes that cannot be copied are passed to
// Expect and the copy stays, while card groups that cannot be copied cost the whole copy.
_CardDefS* CardDefCloneCardF(_CardDefS* card, const char16_t* name, bool with_card_groups) {
  _CardDefS* copy;
  if (!CardDefIsHndValidB(card) || CardDefCreateCardF(card->module, name, card->delete_optimization, &copy))
    return nullptr;
  copy->restriction = card->restriction;
  Expect(AttrCloneAttrListF(&card->attributes, &copy->attributes), kAttributesNotCopied);
  if (with_card_groups && card->root && !CardGrpCloneCardGrpH(card->root, copy, nullptr, nullptr, true)) {
    // The copy is listed already, so it must be taken down by the regular way and not just freed.
    CardDefDelCardF(copy);
    return nullptr;
  }
  return copy;
}

ResultCode CardDefDelCardF(_CardDefS* card) {
  // An invalid handle and a definition that still has instances both give kSuccess, though nothing
  // is deleted. Success therefore does not prove that the definition is gone.
  if (!CardDefIsHndValidB(card) || HasInstances(*card)) return kSuccess;
  WrpDetachFromWrapperV(&definition_wrappers, card->wrappers);
  if (card->root) DestroyCardGroup(*card->root);
  if (Registry* registry = CurrentRegistry()) ListRemoveItemV(&registry->definitions, card);
  AttrDelAllAttrV(&card->attributes);
  // The tag is cleared before the memory is given back, since it is what CardDefIsHndValidB
  // recognizes a definition by.
  card->tag = 0;
  Expect(MemFreeF(card), kNotFreed);
  return kSuccess;
}

// Binds the field groups of every definition along the way, so those that remain can be used with
// their groups. For one with a missing group the user gets a message, the definition is deleted
// unless it has instances, and the result is kNotFound. The loop still goes on to the others.
ResultCode CardDefDelUnresolvedCardF() {
  ResultCode result = kSuccess;
  for (_CardDefS *card = FirstDefinition(), *next; CardDefIsHndValidB(card); card = next) {
    // Read ahead, because the definition may be deleted below.
    next = card->next;
    if (const _CardGrpS* unbound = BindGroups(*card)) {
      // The message takes its names from the records themselves, so it has to come before the
      // deletion.
      ShowMessage(kMessageGroupMissing, {unbound->settings.group_name, card->name});
      CardDefDelCardF(card);
      result = kNotFound;
    }
  }
  return result;
}

// ---- Finding

uint32_t CardDefGetCountU() {
  const Registry* registry = CurrentRegistry();
  return registry ? registry->definitions.count : 0;
}

// Null asks for the first definition, so one call serves for the whole walk: start with null and
// pass each answer back until null is returned.
_CardDefS* CardDefGetNextH(_CardDefS* card) {
  return card ? MemberOf(card, &_CardDefS::next) : FirstDefinition();
}

_CardDefS* CardDefFindCardH(const char16_t* name) {
  const std::u16string_view wanted = NameOf(name, kMostCardName);
  return FindFrom(FirstDefinition(),
                  [&](const _CardDefS& card) { return platform::EqualNoCase(card.name, wanted); });
}

// Class names are not checked for duplicates when they are set. If several definitions share one,
// the first in the order of creation is found.
_CardDefS* CardDefFindCardByClassNameH(const char16_t* class_name) {
  const std::u16string_view wanted = NameOf(class_name, kMostCardClassName);
  return FindFrom(FirstDefinition(),
                  [&](const _CardDefS& card) { return platform::EqualNoCase(ClassNameOf(card), wanted); });
}

uint32_t CardDefModGetCountU(_ModuleS* module) {
  uint32_t count = 0;
  // The comparison adds 1 for a definition of this module and 0 for another.
  for (const _CardDefS* card = FirstDefinition(); card; card = card->next) count += card->module == module;
  return count;
}

_CardDefS* CardDefModGetFirstH(_ModuleS* module) { return FindOfModule(FirstDefinition(), module); }

_CardDefS* CardDefModGetNextH(_CardDefS* card) {
  // Starts after the given card, as FindFrom looks at its starting point too.
  return CardDefIsHndValidB(card) ? FindOfModule(card->next, card->module) : nullptr;
}

_CardDefS* CardDefModFindCardH(_ModuleS* module, const char16_t* name) {
  // Names are unique across modules, so a single search will do. If "Order" belongs to another
  // module, no second "Order" can exist in this one, and the answer is null.
  _CardDefS* card = CardDefFindCardH(name);
  return card && card->module == module ? card : nullptr;
}

// ---- Properties

const char16_t* CardDefGetNamePsz(_CardDefS* card) { return CardDefIsHndValidB(card) ? card->name : nullptr; }

const char16_t* CardDefGetClassNamePsz(_CardDefS* card) {
  return CardDefIsHndValidB(card) ? ClassNameOf(*card) : nullptr;
}

ResultCode CardDefSetClassNameF(_CardDefS* card, const char16_t* class_name) {
  if (!CardDefIsHndValidB(card)) return kBadHandle;
  CopyCut(card->class_name, NameOf(class_name, kMostCardClassName));
  return kSuccess;
}

_ListHeaderS* CardDefGetAttrListP(_CardDefS* card) {
  return CardDefIsHndValidB(card) ? &card->attributes : nullptr;
}

_ModuleS* CardDefGetModuleH(_CardDefS* card) { return MemberOf(card, &_CardDefS::module); }

bool CardDefAllowInsertLineB(_CardDefS* card) { return CardAllows(card, LineOperation::kInsert); }
bool CardDefAllowDeleteLineB(_CardDefS* card) { return CardAllows(card, LineOperation::kDelete); }
bool CardDefAllowChangeLineB(_CardDefS* card) { return CardAllows(card, LineOperation::kChange); }

ResultCode CardDefSetAllowInsertLineF(_CardDefS* card, bool allowed) {
  return SetCardAllowance(card, LineOperation::kInsert, allowed);
}
ResultCode CardDefSetAllowDeleteLineF(_CardDefS* card, bool allowed) {
  return SetCardAllowance(card, LineOperation::kDelete, allowed);
}
ResultCode CardDefSetAllowChangeLineF(_CardDefS* card, bool allowed) {
  return SetCardAllowance(card, LineOperation::kChange, allowed);
}

uint32_t CardDefGetDeleteOptimizationU(_CardDefS* card) {
  const uint32_t stored = MemberOf(card, &_CardDefS::delete_optimization, kNoCardValue);
  // A key can turn out broken after the optimization was set, so the stored value is checked
  // against the tree on every call. With a broken key, kDeleteByStatement is reported as
  // kDeleteLeavesByStatement. The stored value is not changed and holds again once no key is
  // broken.
  return stored == kDeleteByStatement && HasBrokenKey(*card) ? kDeleteLeavesByStatement : stored;
}

ResultCode CardDefSetDeleteOptimizationF(_CardDefS* card, uint32_t delete_optimization) {
  if (!CardDefIsHndValidB(card)) return kBadHandle;
  if (delete_optimization > kDeleteByStatement) return kBadParameter;
  // Existing instances pin the setting: it can be changed only while there are none.
  if (HasInstances(*card)) return kInUse;
  if (delete_optimization == kDeleteByStatement && HasBrokenKey(*card)) return kBadMode;
  card->delete_optimization = delete_optimization;
  return kSuccess;
}

// The mode is written to the card groups that exist now and is not kept in the definition, so a
// card group added later does not receive it from here.
ResultCode CardDefSetAutoIncrementModeF(_CardDefS* card, uint32_t mode) {
  if (!CardDefIsHndValidB(card)) return kBadHandle;
  for (_CardGrpS& card_group : TreeOf(card->root)) card_group.settings.auto_increment_mode = mode;
  return kSuccess;
}

// ---- The tree

_CardGrpS* CardDefGetRootCardGrpH(_CardDefS* card) { return MemberOf(card, &_CardDefS::root); }

// With a card, the name is that of a group. Without one it must be a path: for "Order.Lines" the
// point is at 5, "Order" names the card, and the name moves on by 6 to "Lines". A path without a
// point finds nothing.
_CardGrpS* CardDefFindCardGrpH(_CardDefS* card, const char16_t* group_name) {
  if (!card) {
    const std::u16string_view path = TextOrEmpty(group_name);
    const size_t point = path.find(u'.');
    if (point == path.npos) return nullptr;
    char16_t card_name[kMostCardName + 1];
    CopyCut(card_name, path.substr(0, point));
    card = CardDefFindCardH(card_name);
    group_name += point + 1;
  }
  const KXGrp* group = KXGrp::FindGrpPo(group_name);
  if (!group) return nullptr;
  for (_CardGrpS& card_group : TreeOf(CardDefGetRootCardGrpH(card))) {
    // Compares the field groups and not their names, so a card group that has not been bound yet
    // is not found.
    if (card_group.group == group) return &card_group;
  }
  return nullptr;
}

// Called with null it only counts. The caller can then provide an array of that size and call
// again; the array must have room for the whole tree, because its length is not known here.
uint32_t CardDefGetChildListU(_CardDefS* card, _CardGrpS** card_groups) {
  uint32_t count = 0;
  for (_CardGrpS& card_group : TreeOf(CardDefGetRootCardGrpH(card))) {
    if (card_groups) card_groups[count] = &card_group;
    ++count;
  }
  return count;
}

bool CardDefIsAnyDelayCardGrpB(_CardDefS* card) { return MemberOf(card, &_CardDefS::has_delayed_groups); }

ResultCode CardDefBuildSqlCmdF(_CardDefS* card, bool qualify_columns) {
  if (ResultCode result = CheckRoot(card)) return result;
  if (ResultCode result = BuildStatements(*card->root, qualify_columns)) return result;
  // Set only after all statements were built. CardDefIsSqlCmdBuiltB reads this flag, and reading
  // and writing cards depend on it.
  card->sql_is_built = true;
  return kSuccess;
}

ResultCode CardDefEmptySqlCmdF(_CardDefS* card) {
  if (ResultCode result = CheckRoot(card)) return result;
  for (_CardGrpS& card_group : TreeOf(card->root)) ForgetStatements(card_group);
  card->sql_is_built = true;
  return kSuccess;
}

bool CardDefIsSqlCmdBuiltB(_CardDefS* card) { return MemberOf(card, &_CardDefS::sql_is_built); }

ResultCode CardDefRefreshChoiceListF(_CardDefS* card) {
  if (ResultCode result = CheckRoot(card)) return result;
  for (_CardGrpS& card_group : TreeOf(card->root)) {
    // A card group without a field group has no choice lists and counts as done. The first failure
    // ends the walk, and the lists refreshed until then stay refreshed.
    if (ResultCode result = card_group.group ? card_group.group->RefreshChoiceListF() : kSuccess)
      return result;
    if (!CardGrpIsHndValidB(&card_group)) return kBadHandle;  // a handler has deleted it
  }
  return kSuccess;
}

ResultCode CardDefRefreshFldF(_CardDefS* card) {
  return CardGrpRefreshFldF(CardDefGetRootCardGrpH(card), true);
}

// ---- Its instances

uint32_t CardDefGetInstCountU(_CardDefS* card) {
  // An invalid handle gives kNoCardValue, so that it can be told from a definition with 0
  // instances.
  return CardDefIsHndValidB(card) ? card->instances.count : kNoCardValue;
}

_CardInstS* CardDefGetFirstCardInstH(_CardDefS* card) {
  return CardDefIsHndValidB(card) ? static_cast<_CardInstS*>(card->instances.head) : nullptr;
}

ResultCode CardDefAddCardInstF(_CardDefS* card, _CardInstS* instance) {
  if (!CardDefIsHndValidB(card) || !LiveOrNull<_CardInstS>(instance)) return kBadHandle;
  // The member listed_by holds the one definition that lists the instance. An instance has a
  // single pair of links, so being in two lists at once would break both.
  if (instance->listed_by) return kAlreadyExists;
  ListAppendItemV(&card->instances, instance);
  instance->listed_by = card;
  return kSuccess;
}

ResultCode CardDefRemoveCardInstF(_CardDefS* card, _CardInstS* instance) {
  if (!CardDefIsHndValidB(card)) return kBadHandle;
  if (MemberOf(instance, &_CardInstS::listed_by) != card) return kNotFound;
  // The removal comes first, as the links and listed_by may be cleared only once the list no
  // longer needs them.
  const ResultCode result = ListRemoveItemF(&card->instances, instance);
  instance->listed_by = nullptr;
  instance->next = nullptr;
  return result;
}

// Loads can be nested, so they are counted: after two starts the count is 2, and it takes two ends
// to bring it back to 0.
ResultCode CardDefBulkStartLoadingF(_CardDefS* card) {
  if (!CardDefIsHndValidB(card)) return kBadHandle;
  ++card->bulk_loads;
  return kSuccess;
}

ResultCode CardDefBulkEndLoadingF(_CardDefS* card) {
  if (!CardDefIsHndValidB(card)) return kBadHandle;
  // An end without a start is refused; the unsigned count would otherwise wrap round to a huge
  // number.
  if (card->bulk_loads == 0) return kBadParameter;
  --card->bulk_loads;
  return kSuccess;
}

// ---- Wrappers

void CardDefRegisterWrapperV(uint32_t kind, WrapperCreateFunc create, WrapperFunc detach,
                             WrapperFunc add_reference, WrapperFunc release) {
  WrpRegisterWrapperV(&definition_wrappers, kind, create, detach, add_reference, release);
}

void* CardDefGetWrapperObjP(_CardDefS* card, uint32_t kind) {
  return CardDefIsHndValidB(card) ? WrpGetWrapperObjP(card, &definition_wrappers, kind, card->wrappers)
                                  : nullptr;
}
