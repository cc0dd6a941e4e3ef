// Card groups: the nodes of a card's tree, and their properties.
#include <cstddef>

#include "rowsets/cards/registry.h"
#include "zqkrnl/attr.h"
#include "zqkrnl/db.h"
#include "zqkrnl/flddisp.h"

using namespace cards;

namespace {

constexpr uint32_t kAttributesNotCopied = Place(Module::cardgrp, 2);
constexpr uint32_t kMostSqlCacheOption = 4;

bool IsRecord(const _CardGrpS* card_group) {
  return card_group && card_group->settings.type == kVerticalInstance;
}

// Returns why a card group can't be made in that place, or 0. Callers rely on the order of the checks: the
// first that fails gives the code.
ResultCode CheckPlace(_CardDefS* card, _CardGrpS* father, const CardGroupSettings& settings) {
  if (!CardDefIsHndValidB(card)) return kBadHandle;
  if (father ? !CardGrpIsHndValidB(father) : card->root != nullptr) return kBadHandle;
  if (father && father->card != card) return kBadParameter;
  if (settings.sql_cache_option > kMostSqlCacheOption) return kBadParameter;
  return HasInstances(*card) ? kInUse : kSuccess;
}

void Unlink(_CardGrpS& card_group) {
  if (!card_group.father) {
    card_group.card->root = nullptr;
    return;
  }
  for (_CardGrpS* later = card_group.next; later; later = later->next) --later->id;
  ListRemoveItemV(&card_group.father->children, &card_group);
}

void DestroyUnlinked(_CardGrpS& card_group) {
  for (_CardGrpS *child = static_cast<_CardGrpS*>(card_group.children.head), *next; child; child = next) {
    next = child->next;
    DestroyUnlinked(*child);
  }
  card_group.tag = 0;
  WrpDetachFromWrapperV(&card_group_wrappers, card_group.wrappers);
  AttrDelAllAttrV(&card_group.attributes);
  ReplaceBlock(card_group.spicing, nullptr);
  ForgetStatements(card_group);
  if (Registry* registry = CurrentRegistry()) ListRemoveItemV(&registry->card_groups, &card_group);
  FreeBlock()(&card_group);
}

// Copies a card group without its children. Returns null when the copy cannot be made whole.
_CardGrpS* CopyOne(const _CardGrpS& source, _CardDefS* card, _CardGrpS* father, KXGrp* group) {
  CardGroupSettings settings = source.settings;
  if (group) CopyCut(settings.group_name, group->GetNamePsz());
  _CardGrpS* copy;
  if (CreateCardGroup(card, father, group ? group : source.group, settings, source.connection, copy))
    return nullptr;
  copy->restriction = source.restriction;
  if (source.spicing) copy->spicing = CopySpicing(*source.spicing);
  if (source.spicing && !copy->spicing) {
    DestroyCardGroup(*copy);
    return nullptr;
  }
  Expect(AttrCloneAttrListF(&source.attributes, &copy->attributes), kAttributesNotCopied);
  return copy;
}

// Copies all that lies below a card group. `top` is the root of the whole copy; it may lie inside the
// source's tree, and is left out then.
bool CopyChildren(const _CardGrpS& source, _CardGrpS& copy, const _CardGrpS& top) {
  for (const _CardGrpS& child : ChildrenOf(source)) {
    if (&child == &top) continue;
    _CardGrpS* copied_child = CopyOne(child, copy.card, &copy, nullptr);
    if (!copied_child || !CopyChildren(child, *copied_child, top)) return false;
  }
  return true;
}

_CardGrpS* FirstListed() {
  Registry* registry = CurrentRegistry();
  return registry ? static_cast<_CardGrpS*>(registry->card_groups.head) : nullptr;
}

template <class Condition>
_CardGrpS* FindChild(_CardGrpS* father, Condition fits) {
  _CardGrpS* child = CardGrpGetFirstChildH(father);
  while (child && !fits(*child)) child = child->next;
  return child;
}

enum class PathStart { kRoot, kNearestBrokenKey };

// Returns the names of the field groups from the start down to `last`.
std::u16string PathTo(const _CardGrpS* last, PathStart start) {
  std::u16string path;
  for (const _CardGrpS* step = last; step; step = step->father) {
    if (step != last) path.insert(0, u",");
    path.insert(0, GroupNameOf(*step));
    if (start == PathStart::kNearestBrokenKey && step->settings.key_broken) break;
  }
  return path;
}

using Setting = uint32_t CardGroupSettings::*;

uint32_t GetSetting(_CardGrpS* card_group, Setting setting, uint32_t for_bad_handle = kNoCardValue) {
  return CardGrpIsHndValidB(card_group) ? card_group->settings.*setting : for_bad_handle;
}

ResultCode PutSetting(_CardGrpS* card_group, Setting setting, uint32_t value) {
  if (!CardGrpIsHndValidB(card_group)) return kBadHandle;
  card_group->settings.*setting = value;
  return kSuccess;
}

ResultCode CheckNotFrozen(_CardGrpS* card_group) {
  if (!CardGrpIsHndValidB(card_group)) return kBadHandle;
  return HasInstances(*card_group->card) ? kInUse : kSuccess;
}

bool CardGroupAllows(_CardGrpS* card_group, LineOperation operation) {
  return CardGrpIsHndValidB(card_group) && Allows(*card_group, operation);
}

ResultCode SetCardGroupAllowance(_CardGrpS* card_group, LineOperation operation, const uint32_t* allowed) {
  if (!CardGrpIsHndValidB(card_group)) return kBadHandle;
  SetAllowance(card_group->restriction, operation, allowed);
  return kSuccess;
}

}  // namespace

// ---- Making and deleting

ResultCode cards::CreateCardGroup(_CardDefS* card, _CardGrpS* father, KXGrp* group,
                                  const CardGroupSettings& settings, _DbConnectS* connection,
                                  _CardGrpS*& made) {
  made = nullptr;
  if (ResultCode result = CheckPlace(card, father, settings)) return result;
  if (group && !KXGrp::IsGrpValidB(group)) return kBadHandle;
  Registry* registry = CurrentRegistry();
  made = registry ? static_cast<_CardGrpS*>(MemAllocP(sizeof(_CardGrpS))) : nullptr;
  if (!made) return kOutOfMemory;

  made->tag = _CardGrpS::kTag;
  made->settings = settings;
  if (settings.delayed) card->has_delayed_groups = true;
  if (IsRecord(father)) made->settings.delayed = false;
  made->card = card;
  made->father = father;
  made->group = group;
  made->connection = connection;
  made->repository_id = kNoCardValue;
  ListInitHeaderV(&made->children, offsetof(_CardGrpS, next), kSinglyLinked, nullptr);
  AttrInitListV(&made->attributes);

  if (father) {
    made->id = father->children.count;
    ListAppendItemV(&father->children, made);
  } else {
    card->root = made;
  }
  ListAppendItemV(&registry->card_groups, made);
  return kSuccess;
}

void cards::DestroyCardGroup(_CardGrpS& top) {
  Unlink(top);
  DestroyUnlinked(top);
}

bool CardGrpIsHndValidB(const void* card_group) {
  return HasTag(card_group, &_CardGrpS::tag, _CardGrpS::kTag);
}

ResultCode CardGrpExCreateCardGrpF(_CardDefS* card, _CardGrpS* father, KXGrp* group,
                                   const char16_t* group_name, const char16_t* class_name, uint32_t type,
                                   uint32_t options, uint32_t delayed, uint32_t key_broken,
                                   uint32_t keep_values, uint32_t cache_size, uint32_t deleted_cache_size,
                                   _DbConnectS* connection, uint32_t sql_cache_option,
                                   uint32_t auto_increment_mode, const char16_t* sequence_name,
                                   uint32_t most_lines, _CardGrpS** card_group) {
  CardGroupSettings settings = {};
  settings.type = type;
  settings.options = options;
  settings.sql_cache_option = sql_cache_option;
  settings.cache_size = cache_size;
  settings.deleted_cache_size = deleted_cache_size;
  settings.keep_values = keep_values;
  settings.delayed = delayed;
  settings.key_broken = key_broken;
  settings.auto_increment_mode = auto_increment_mode;
  settings.most_lines = most_lines;
  CopyCut(settings.group_name, NameOf(group_name, kMostCardName));
  CopyCut(settings.sequence_name, NameOf(sequence_name, kMostCardName));
  CopyCut(settings.class_name, NameOf(class_name, kMostCardGroupClassName));
  _CardGrpS* unwanted;
  return CreateCardGroup(card, father, group, settings, connection, card_group ? *card_group : unwanted);
}

ResultCode CardGrpCreateCardGrpF(_CardDefS* card, _CardGrpS* father, KXGrp* group, uint32_t type,
                                 uint32_t options, uint32_t delayed, uint32_t key_broken,
                                 uint32_t keep_values, uint32_t cache_size, uint32_t deleted_cache_size,
                                 _DbConnectS* connection, uint32_t sql_cache_option, _CardGrpS** card_group) {
  if (card_group) *card_group = nullptr;
  if (!KXGrp::IsGrpValidB(group)) return kBadHandle;
  return CardGrpExCreateCardGrpF(card, father, group, group->GetNamePsz(), nullptr, type, options, delayed,
                                 key_broken, keep_values, cache_size, deleted_cache_size, connection,
                                 sql_cache_option, kAutoIncrementLeftOut, nullptr, 0, card_group);
}

_CardGrpS* CardGrpCloneCardGrpH(_CardGrpS* source, _CardDefS* card, _CardGrpS* father, KXGrp* group,
                                bool with_descendants) {
  if (!CardGrpIsHndValidB(source) || (group && !KXGrp::IsGrpValidB(group))) return nullptr;
  _CardGrpS* copy = CopyOne(*source, card, father, group);
  if (!copy || !with_descendants || CopyChildren(*source, *copy, *copy)) return copy;
  DestroyCardGroup(*copy);
  return nullptr;
}

ResultCode CardGrpDelF(_CardGrpS* card_group) {
  if (ResultCode result = CheckNotFrozen(card_group)) return result;
  DestroyCardGroup(*card_group);
  return kSuccess;
}

void CardGrpForgetGrpV(KXGrp* group) {
  for (_CardGrpS* card_group = FirstListed(); card_group; card_group = card_group->next_listed) {
    if (card_group->group == group) card_group->group = nullptr;
  }
}

// ---- Its place in the tree

_CardDefS* CardGrpGetCardDefH(_CardGrpS* card_group) { return MemberOf(card_group, &_CardGrpS::card); }
KXGrp* CardGrpGetGrpH(_CardGrpS* card_group) { return MemberOf(card_group, &_CardGrpS::group); }
_CardGrpS* CardGrpGetFatherH(_CardGrpS* card_group) { return MemberOf(card_group, &_CardGrpS::father); }
_CardGrpS* CardGrpGetNextChildH(_CardGrpS* card_group) { return MemberOf(card_group, &_CardGrpS::next); }
uint32_t CardGrpGetIdU(_CardGrpS* card_group) { return MemberOf(card_group, &_CardGrpS::id, kNoCardValue); }

_CardGrpS* CardGrpGetFirstChildH(_CardGrpS* card_group) {
  return CardGrpIsHndValidB(card_group) ? static_cast<_CardGrpS*>(card_group->children.head) : nullptr;
}

uint32_t CardGrpGetNbOfChildU(_CardGrpS* card_group) {
  return CardGrpIsHndValidB(card_group) ? card_group->children.count : kNoCardValue;
}

_CardGrpS* CardGrpFindChildH(_CardGrpS* card_group, KXGrp* group) {
  return FindChild(card_group, [&](const _CardGrpS& child) { return group && child.group == group; });
}

_CardGrpS* CardGrpFindChildByIdH(_CardGrpS* card_group, uint32_t id) {
  return FindChild(card_group, [&](const _CardGrpS& child) { return child.id == id; });
}

_CardGrpS* CardGrpFindChildByClassNameH(_CardGrpS* card_group, const char16_t* class_name) {
  const std::u16string_view wanted = NameOf(class_name, kMostCardGroupClassName);
  return FindChild(card_group,
                   [&](const _CardGrpS& child) { return platform::EqualNoCase(ClassNameOf(child), wanted); });
}

_CardGrpS* CardGrpFindByGrpH(KXGrp* group) {
  _CardGrpS* card_group = group ? FirstListed() : nullptr;
  while (card_group && card_group->group != group) card_group = card_group->next_listed;
  return card_group;
}

uint32_t CardGrpGetHierarchyU(_CardGrpS* card_group, char16_t* path) {
  if (path) *path = 0;
  if (!CardGrpIsHndValidB(card_group)) return 0;
  const std::u16string names = PathTo(card_group, PathStart::kRoot);
  if (path) CopyCut(path, names.size() + 1, names);
  return static_cast<uint32_t>(names.size() + 1);
}

std::u16string cards::AncestorList(const _CardGrpS& card_group) {
  return PathTo(card_group.father, PathStart::kNearestBrokenKey);
}

// ---- Properties

ResultCode CardGrpGetInfoF(_CardGrpS* card_group, uint32_t* type, uint32_t* options, uint32_t* cache_size,
                           uint32_t* deleted_cache_size, uint32_t* keep_values, uint32_t* delayed,
                           uint32_t* most_lines) {
  if (!CardGrpIsHndValidB(card_group)) return kBadHandle;
  const CardGroupSettings& settings = card_group->settings;
  if (type) *type = settings.type;
  if (options) *options = settings.options;
  if (cache_size) *cache_size = settings.cache_size;
  if (deleted_cache_size) *deleted_cache_size = settings.deleted_cache_size;
  if (keep_values) *keep_values = settings.keep_values;
  if (delayed) *delayed = settings.delayed;
  if (most_lines) *most_lines = settings.most_lines;
  return kSuccess;
}

bool CardGrpIsSelectiveUpdateB(_CardGrpS* card_group) {
  return GetSetting(card_group, &CardGroupSettings::options, 0) & kGinstSelectiveUpdate;
}

ResultCode CardGrpSetSelectiveUpdateF(_CardGrpS* card_group, bool with_descendants, bool on) {
  if (!CardGrpIsHndValidB(card_group)) return kBadHandle;
  for (_CardGrpS& node : TreeOf(card_group)) {
    uint32_t& options = node.settings.options;
    options = on ? options | kGinstSelectiveUpdate : options & ~kGinstSelectiveUpdate;
    if (!with_descendants) break;
  }
  return kSuccess;
}

ResultCode CardGrpGetSqlCacheInfoF(_CardGrpS* card_group, uint32_t* option) {
  return CardGrpGetSqlCmdF(card_group, nullptr, option, nullptr, nullptr, nullptr, nullptr);
}

ResultCode CardGrpSetSqlCacheInfoF(_CardGrpS* card_group, uint32_t option) {
  if (ResultCode result = CheckNotFrozen(card_group)) return result;
  card_group->settings.sql_cache_option = option;
  return kSuccess;
}

ResultCode CardGrpSetDbConnectF(_CardGrpS* card_group, _DbConnectS* connection) {
  if (!CardGrpIsHndValidB(card_group) || (connection && !DbConnIsValidB(connection))) return kBadHandle;
  card_group->connection = connection;
  return kSuccess;
}

ResultCode CardGrpSetDelayCreationF(_CardGrpS* card_group, bool delayed) {
  if (IsRecord(CardGrpGetFatherH(card_group))) return kBadMode;
  return PutSetting(card_group, &CardGroupSettings::delayed, delayed);
}

bool CardGrpIsPrimKeyBrokenB(_CardGrpS* card_group) {
  return GetSetting(card_group, &CardGroupSettings::key_broken, 0) != 0;
}

ResultCode CardGrpSetPrimKeyBrokenF(_CardGrpS* card_group, uint32_t broken) {
  if (ResultCode result = CheckNotFrozen(card_group)) return result;
  if (broken && CardDefGetDeleteOptimizationU(card_group->card) == kDeleteByStatement)
    card_group->card->delete_optimization = kDeleteLeavesByStatement;
  card_group->settings.key_broken = broken;
  return kSuccess;
}

uint32_t CardGrpGetAutoIncrementModeE(_CardGrpS* card_group) {
  return GetSetting(card_group, &CardGroupSettings::auto_increment_mode);
}

ResultCode CardGrpSetAutoIncrementModeF(_CardGrpS* card_group, uint32_t mode) {
  return PutSetting(card_group, &CardGroupSettings::auto_increment_mode, mode);
}

const char16_t* CardGrpGetAutoIncrementSeqNamePsz(_CardGrpS* card_group) {
  return CardGrpIsHndValidB(card_group) ? card_group->settings.sequence_name : nullptr;
}

ResultCode CardGrpSetAutoIncrementSeqNameF(_CardGrpS* card_group, const char16_t* name) {
  if (!CardGrpIsHndValidB(card_group)) return kBadHandle;
  CopyCut(card_group->settings.sequence_name, NameOf(name, kMostCardName));
  return kSuccess;
}

uint32_t CardGrpGetMaxLinesToReadU(_CardGrpS* card_group) {
  return GetSetting(card_group, &CardGroupSettings::most_lines);
}

ResultCode CardGrpSetMaxLinesToReadF(_CardGrpS* card_group, uint32_t most_lines) {
  return PutSetting(card_group, &CardGroupSettings::most_lines, most_lines);
}

const char16_t* CardGrpGetClassNamePsz(_CardGrpS* card_group) {
  return CardGrpIsHndValidB(card_group) ? ClassNameOf(*card_group) : nullptr;
}

ResultCode CardGrpSetClassNameF(_CardGrpS* card_group, const char16_t* class_name) {
  if (!CardGrpIsHndValidB(card_group)) return kBadHandle;
  CopyCut(card_group->settings.class_name, NameOf(class_name, kMostCardGroupClassName));
  return kSuccess;
}

_ListHeaderS* CardGrpGetAttrListP(_CardGrpS* card_group) {
  return CardGrpIsHndValidB(card_group) ? &card_group->attributes : nullptr;
}

ResultCode CardGrpRefreshFldF(_CardGrpS* card_group, bool with_descendants) {
  if (!CardGrpIsHndValidB(card_group)) return kBadHandle;
  for (_CardGrpS& node : TreeOf(card_group)) {
    if (node.group) FldGrpDispAllValF(node.group->GetNamePsz(), nullptr);
    if (!with_descendants) break;
    if (!CardGrpIsHndValidB(&node)) return kBadHandle;  // a handler has deleted it
  }
  return kSuccess;
}

void CardGrpApplyDeleteOptimizationV(_CardGrpS* root) {
  if (!CardGrpIsHndValidB(root) || CardDefGetDeleteOptimizationU(root->card) == kDeleteByStatement) return;
  for (_CardGrpS& card_group : TreeOf(root)) card_group.settings.options |= kGinstKeepsDeletedLines;
}

// ---- What may be done with its lines

uint8_t CardGrpGetRestrictionE(_CardGrpS* card_group) {
  return MemberOf(card_group, &_CardGrpS::restriction);
}

ResultCode CardGrpSetRestrictionF(_CardGrpS* card_group, uint8_t restriction) {
  if (!CardGrpIsHndValidB(card_group)) return kBadHandle;
  card_group->restriction = restriction;
  return kSuccess;
}

bool CardGrpAllowChangeLineB(_CardGrpS* card_group) {
  return CardGroupAllows(card_group, LineOperation::kChange);
}
bool CardGrpIsChangeLineAllowedB(_CardGrpS* card_group) { return CardGrpAllowChangeLineB(card_group); }
ResultCode CardGrpSetAllowChangeLineF(_CardGrpS* card_group, const uint32_t* allowed) {
  return SetCardGroupAllowance(card_group, LineOperation::kChange, allowed);
}

bool CardGrpAllowDeleteLineB(_CardGrpS* card_group) {
  return CardGroupAllows(card_group, LineOperation::kDelete);
}
bool CardGrpIsDeleteLineAllowedB(_CardGrpS* card_group) { return CardGrpAllowDeleteLineB(card_group); }
ResultCode CardGrpSetAllowDeleteLineF(_CardGrpS* card_group, const uint32_t* allowed) {
  return SetCardGroupAllowance(card_group, LineOperation::kDelete, allowed);
}

bool CardGrpAllowInsertLineB(_CardGrpS* card_group) {
  return CardGroupAllows(card_group, LineOperation::kInsert);
}
bool CardGrpIsInsertLineAllowedB(_CardGrpS* card_group) { return CardGrpAllowInsertLineB(card_group); }
ResultCode CardGrpSetAllowInsertLineF(_CardGrpS* card_group, const uint32_t* allowed) {
  return SetCardGroupAllowance(card_group, LineOperation::kInsert, allowed);
}

// ---- Wrappers

void CardGrpRegisterWrapperV(uint32_t kind, WrapperCreateFunc create, WrapperFunc detach,
                             WrapperFunc add_reference, WrapperFunc release) {
  WrpRegisterWrapperV(&card_group_wrappers, kind, create, detach, add_reference, release);
}

void* CardGrpGetWrapperObjP(_CardGrpS* card_group, uint32_t kind) {
  if (!CardGrpIsHndValidB(card_group)) return nullptr;
  return WrpGetWrapperObjP(card_group, &card_group_wrappers, kind, card_group->wrappers);
}
