// What the sources of this folder share among themselves: the cards of a data instance, and the making and
// unmaking of their records.
#pragma once

#include <memory>

#include "foundation/errors/internal_error.h"
#include "rowsets/cards/card.h"
#include "zqkrnl/mem.h"
#include "zqkrnl/wrp.h"

namespace cards {

// The cards of a data instance. Both lists are in the order in which their records were made.
struct Registry {
  Registry();
  _ListHeaderS definitions, card_groups;
};
Registry* CurrentRegistry();  // null when the thread has no data instance

inline _WrpClassS card_group_wrappers, instance_wrappers;

inline bool HasInstances(const _CardDefS& card) { return card.instances.count > 0; }

// Returns one member of a handle's record, or `for_bad_handle`.
template <class Record, class Member>
Member MemberOf(Record* handle, Member Record::*member, std::type_identity_t<Member> for_bad_handle = {}) {
  return LiveOrNull<Record>(handle) ? handle->*member : for_bad_handle;
}

// Returns the key fields in their order.
inline std::vector<_FldS*> KeyFieldsOf(const KXGrp& group) {
  std::vector<_FldS*> fields;
  for (_FldS& field : FieldsOf(&group, kOnlyKeys)) fields.push_back(&field);
  return fields;
}

// Makes a card group, as CardGrpExCreateCardGrpF describes it.
ResultCode CreateCardGroup(_CardDefS* card, _CardGrpS* father, KXGrp* group,
                           const CardGroupSettings& settings, _DbConnectS* connection, _CardGrpS*& made);
// Deletes a card group with its descendants.
void DestroyCardGroup(_CardGrpS& top);

struct FreeBlock {
  void operator()(void* block) const { Expect(MemFreeF(block), Place(Module::cardgrp, 1)); }
};
template <class Unit>
using OwnedBlock = std::unique_ptr<Unit[], FreeBlock>;

// Puts a kernel block, or null, in the place of another.
template <class Block>
void ReplaceBlock(Block*& place, std::type_identity_t<Block>* block) {
  if (Block* old = std::exchange(place, block)) FreeBlock()(old);
}

inline void ForgetStatements(_CardGrpS& card_group) {
  for (char16_t*& statement : card_group.statements) ReplaceBlock(statement, nullptr);
}
// Builds the statements of a card group and of all below it. Where that fails, the descendants get none
// either, but the siblings do. Returns the first failure.
ResultCode BuildStatements(_CardGrpS& card_group, bool qualify);
_CardGrpSqlSpicingS* CopySpicing(const _CardGrpSqlSpicingS& spicing);  // null without memory

// Tells the user that the module defines a card whose name is taken.
void ShowDefinedTwice(_ModuleS* module, const char16_t* name);

// What the caller wants XML names or a schema for.
struct XmlSubject {
  // Checks what was given, and fills in what follows from it. Afterwards there is a field group, and all card
  // groups below have theirs.
  ResultCode Complete();

  _CardDefS* card;
  _CardGrpS* card_group;
  KXGrp* group;
};

}  // namespace cards
