// What the sources of fields/ share about groups: the walk over their fields, and their inside.
#pragma once

#include <string_view>

#include "fields/definitions/field.h"
#include "zqkrnl/ginst.h"

enum WalkFlag : uint32_t {
  kSkipOutOfLine = 1,
  kOnlyKeys = 2,
  kFreezeLineEvents = 4,  // holds back those of the active instance
};

// Holds the line events of an instance (or of none) back, and delivers them at the end of the scope.
class FrozenLineEvents {
 public:
  explicit FrozenLineEvents(_GrpInstS* instance, uint32_t level = kFreezeOwn)
      : instance_(instance), level_(level) {
    if (instance_) GinstFreezeLineEventI(instance_, level_);
  }
  ~FrozenLineEvents() {
    if (instance_) GinstUnfreezeLineEventI(instance_, level_, true);
  }
  FrozenLineEvents(const FrozenLineEvents&) = delete;

 private:
  _GrpInstS* instance_;
  uint32_t level_;
};

// Returns whether a group holds the questions of a macro-command: it is named "$" and the menu id.
bool IsMacroGroup(std::u16string_view name);

// Walks over the fields of a group: for (_FldS& field : FieldsOf(group)). The loop must call nobody who could
// delete a field. A null group has no fields.
class FieldsOf {
 public:
  explicit FieldsOf(const KXGrp* group, uint32_t flags = 0) : flags_(flags) {
    SettleAt(group ? group->GetFirstFldH() : nullptr);
  }
  static bool Takes(const _FldS& field, uint32_t flags) {
    return !(flags & kSkipOutOfLine && field.Has(kAttrOutOfLine)) &&
           !(flags & kOnlyKeys && !field.Has(kAttrKey));
  }

  FieldsOf begin() const { return *this; }
  std::default_sentinel_t end() const { return {}; }
  bool empty() const { return !field_; }
  bool operator==(std::default_sentinel_t) const { return empty(); }
  _FldS& operator*() const { return *field_; }
  void operator++() { SettleAt(field_->NextInGroup()); }

 private:
  void SettleAt(_FldS* field) {
    while (field && !Takes(*field, flags_)) field = field->NextInGroup();
    field_ = field;
  }
  _FldS* field_;
  uint32_t flags_;
};

// Calls `visit` for the fields of a group in their order, until it returns anything but 0, which is then the
// result. It may raise events: the walk goes on after a field that is deleted meanwhile, and ends with its
// group.
template <class Visit>
ResultCode WalkFields(KXGrp& group, uint32_t flags, Visit visit) {
  FrozenLineEvents frozen(flags & kFreezeLineEvents ? group.GetActiveGInstH() : nullptr);
  for (_FldS* field = group.GetFirstFldH(); field && field->group == &group;) {
    const FieldRef current(field), following(field->NextInGroup());
    if (FieldsOf::Takes(*field, flags)) {
      if (ResultCode result = visit(*field)) return result;
    }
    field = current ? field->NextInGroup() : following.Get();
  }
  return kSuccess;
}

// Walks over the records of a list whose link is their member `next`: for (_JoinDefS& join :
// ItemsOf<_JoinDefS>(list)).
template <class Item>
class ItemsOf {
 public:
  explicit ItemsOf(const _ListHeaderS& list) : item_(static_cast<Item*>(list.head)) {}
  ItemsOf begin() const { return *this; }
  std::default_sentinel_t end() const { return {}; }
  bool operator==(std::default_sentinel_t) const { return !item_; }
  Item& operator*() const { return *item_; }
  void operator++() { item_ = item_->next; }

 private:
  Item* item_;
};

struct GroupInside {
  static void CountField(KXGrp& group, uint32_t attributes, int32_t step) {
    group.CountField(attributes, step);
  }
  static void NoteLayoutChange(KXGrp& group) { ++group.layout_version_; }
  // Grows whenever fields come, go, move, change their size or choice list, or become or cease to be keys.
  static uint32_t LayoutVersion(const KXGrp& group) { return group.layout_version_; }
  // Returns the field of that name which the module defines in the group, or null.
  static _FldS* FindOwnField(const KXGrp& group, const _ModuleS* module, std::u16string_view name);
  // Returns the last field of the groups whose names sort before this one's. It belongs to that module,
  // unless the module is null.
  static _FldS* LastFieldBefore(const KXGrp& group, const _ModuleS* module);
  // Takes over the new positions that the fields have got in their old order.
  static void FollowFieldPositions(KXGrp& group);
  static void MakeList(_ListHeaderS& groups);
};

siblings::TraceChannel* SerializeChannel();  // "Serialize\Field"

// ---- Spicing

void DeleteSpicing(_GrpSqlSpicingInfoS* spicing);  // or null
// Takes the field out of all joins and computed fields. A join that fills no field any more goes.
void ForgetInSpicing(_GrpSqlSpicingInfoS& spicing, std::u16string_view field_name);
// Returns the first join of the field's group that fills it, or null.
const _JoinDefS* FindJoinOf(const _FldS& field);
const _ComputedFldS* FindComputationOf(const _FldS& field);
// Drops the join statements that fields have built from the group's spicing.
void ForgetBuiltJoins(const KXGrp& group);
