// SQL spicing of a group: its statements, joins and computed fields.
#include "zqkrnl/spicing.h"

#include "fields/group.h"
#include "foundation/internal_error.h"
#include "zqkrnl/mem.h"

namespace {

constexpr uint32_t kNotFreed = Place(Module::KXGrp, 20);

ResultCode FreeJoin(void* block) {
  auto* join = static_cast<_JoinDefS*>(block);
  Expect(ListEmptyListF(&join->columns, MemFreeF), kNotFreed);
  Expect(ListEmptyListF(&join->destinations, MemFreeF), kNotFreed);
  return MemFreeF(join);
}

template <class Item, class Condition>
void RemoveIf(_ListHeaderS& list, ListItemFunc free_item, Condition goes) {
  for (Item *item = static_cast<Item*>(list.head), *next; item; item = next) {
    next = item->next;
    if (!goes(*item)) continue;
    ListRemoveItemV(&list, item);
    Expect(free_item(item), kNotFreed);
  }
}

const _GrpSqlSpicingInfoS* SpicingOf(const _FldS& field) {
  return field.group ? field.group->GetSqlSpicingInfoPt() : nullptr;
}

}  // namespace

void DeleteSpicing(_GrpSqlSpicingInfoS* spicing) {
  if (!spicing) return;
  Expect(ListEmptyListF(&spicing->joins, FreeJoin), kNotFreed);
  Expect(ListEmptyListF(&spicing->computed_fields, MemFreeF), kNotFreed);
  Expect(MemFreeF(spicing), kNotFreed);
}

void GroupInside::ReplaceSpicing(KXGrp& group, _GrpSqlSpicingInfoS* spicing) {
  ForgetBuiltJoins(group);
  DeleteSpicing(std::exchange(group.spicing_, spicing));
}

void ForgetInSpicing(_GrpSqlSpicingInfoS& spicing, std::u16string_view field_name) {
  RemoveIf<_JoinDefS>(spicing.joins, FreeJoin, [&](_JoinDefS& join) {
    const uint32_t before = join.destinations.count;
    RemoveIf<_DestFldS>(join.destinations, MemFreeF, [&](const _DestFldS& field) {
      return platform::EqualNoCase(field.name, field_name);
    });
    return before > 0 && join.destinations.count == 0;
  });
  RemoveIf<_ComputedFldS>(spicing.computed_fields, MemFreeF, [&](const _ComputedFldS& computed) {
    return platform::EqualNoCase(computed.destination, field_name);
  });
}

const _JoinDefS* FindJoinOf(const _FldS& field) {
  const _GrpSqlSpicingInfoS* spicing = SpicingOf(field);
  if (!spicing) return nullptr;
  for (const _JoinDefS& join : ItemsOf<_JoinDefS>(spicing->joins)) {
    for (const _DestFldS& destination : ItemsOf<_DestFldS>(join.destinations)) {
      if (platform::EqualNoCase(destination.name, field.name)) return &join;
    }
  }
  return nullptr;
}

const _ComputedFldS* FindComputationOf(const _FldS& field) {
  const _GrpSqlSpicingInfoS* spicing = SpicingOf(field);
  if (!spicing) return nullptr;
  for (const _ComputedFldS& computed : ItemsOf<_ComputedFldS>(spicing->computed_fields)) {
    if (platform::EqualNoCase(computed.destination, field.name)) return &computed;
  }
  return nullptr;
}

void ForgetBuiltJoins(const KXGrp& group) {
  for (_FldS& field : FieldsOf(&group)) {
    if (std::exchange(field.join_sql_is_built, false)) AdoptText(field, kJoinSqlText, nullptr);
  }
}
