// Field groups and their members.
//
// The data instance keeps its groups twice: in the order of their making, and sorted by name for the look-ups
// with which nearly every operation on a group begins. A group keeps its members in one list by position, its
// fields and its controls once more in a list each, and its fields by name.
#include "fields/definitions/group.h"

#include <unordered_map>
#include <vector>

#include "foundation/errors/internal_error.h"
#include "foundation/errors/messages.h"
#include "foundation/instances/instance_table.h"
#include "resources/messages.h"
#include "zqkrnl/attr.h"
#include "zqkrnl/card.h"
#include "zqkrnl/ctlinst.h"
#include "zqkrnl/env.h"
#include "zqkrnl/err.h"
#include "zqkrnl/mem.h"
#include "zqkrnl/mod.h"
#include "zqkrnl/prg.h"
#include "zqkrnl/tasks.h"
#include "zqkrnl/wrp.h"

// The lists are told by offsetof where in a group and in a member their links lie.
#pragma GCC diagnostic ignored "-Winvalid-offsetof"

namespace {

constexpr uint32_t kMagic = 0x178456E;
constexpr size_t kShortNameLength = 16;
constexpr uint32_t kNotUnlinked = Place(Module::KXGrp, 0), kLayoutNotFreed = Place(Module::KXGrp, 1),
                   kNoChannel = Place(Module::KXGrp, 2);

struct _GrpTaskS {
  _ListHeaderS groups;
  std::vector<KXGrp*> by_name;
  KXGrp* last_found = nullptr;  // callers mostly ask for one group many times in a row
  siblings::TraceChannel* channel = nullptr;
  bool short_names = false;

  auto FirstNotBefore(std::u16string_view name) {
    return std::ranges::partition_point(
        by_name, [&](const KXGrp* group) { return platform::CompareNoCase(group->GetNamePsz(), name) < 0; });
  }
  KXGrp* Find(std::u16string_view name) {
    if (last_found && name == last_found->GetNamePsz()) return last_found;
    const auto place = FirstNotBefore(name);
    if (place == by_name.end() || !platform::EqualNoCase((*place)->GetNamePsz(), name)) return nullptr;
    return last_found = *place;
  }
};

InstanceTable<_GrpTaskS> tasks;
_WrpClassS group_wrappers;

struct HashNoCase {
  size_t operator()(std::u16string_view name) const {
    size_t hash = 0;
    for (char16_t c : name) hash = hash * 33 + (c < 0x80 ? c | 0x20 : platform::towlower(c));
    return hash;
  }
};
struct SameNoCase {
  bool operator()(std::u16string_view a, std::u16string_view b) const {
    return a == b || platform::EqualNoCase(a, b);
  }
};

_FldS* FirstKeyFrom(_FldS* field) {
  while (field && !field->Has(kAttrKey)) field = field->NextInGroup();
  return field;
}

}  // namespace

// Finds fields by their names, which lie in the fields. Modules may define the same name in one group, and so
// may a local file.
struct KXGrp::FieldIndex : std::unordered_multimap<std::u16string_view, _FldS*, HashNoCase, SameNoCase> {
  bool has_had_twins = false;
};

// ---- The groups of the data instance

ResultCode GrpInitTaskF(uint32_t instance) {
  if (ResultCode result = tasks.Make(instance)) return result;
  _GrpTaskS& task = *tasks.Current();
  GroupInside::MakeList(task.groups);
  Expect(siblings::TraceOpenChannelF(u"Serialize\\Field", 0, 0, 1, &task.channel), kNoChannel);
  uint32_t compatibility = 0;
  EnvGetEntryValF(nullptr, kEnvCompatibility, &compatibility);
  task.short_names = compatibility & 1;
  return kSuccess;
}

void GrpCleanUpTaskV() { KXGrp::InitTaskV(); }

void KXGrp::InitTaskV() {
  while (KXGrp* group = GetNextGrpPo(nullptr)) delete group;
}

siblings::TraceChannel* SerializeChannel() {
  const _GrpTaskS* task = tasks.Current();
  return task ? task->channel : nullptr;
}

void GroupInside::MakeList(_ListHeaderS& groups) {
  ListInitHeaderV(&groups, offsetof(KXGrp, next_), offsetof(KXGrp, previous_), nullptr);
}

KXGrp::KXGrp(_ModuleS* module, const char16_t* name)
    : magic_(kMagic), fields_by_name_(std::make_unique<FieldIndex>()), module_(module) {
  CopyCut(name_, NameOf(name));
  ListInitHeaderV(&members_, offsetof(KXGrpObj, next_), offsetof(KXGrpObj, previous_), CmpObjPosf);
  ListInitHeaderV(&fields_, offsetof(KXGrpObj, next_of_kind_), offsetof(KXGrpObj, previous_of_kind_),
                  CmpObjPosf);
  controls_ = fields_;
  AttrInitListV(&attributes_);
  GinstInitGrpInstListV(&instances_);
}

KXGrp::~KXGrp() {
  CardGrpForgetGrpV(this);
  GinstDelAllGInstOfGrpV(this);
  CtlForgetGrpV(this);
  if (_GrpTaskS* task = tasks.Current(); task && task->Find(name_) == this) {
    task->last_found = nullptr;
    task->by_name.erase(task->FirstNotBefore(name_));
    ListRemoveItemV(&task->groups, this);
  }
  for (KXGrpObj *member = GetFirstObjH(), *next; member; member = next) {
    next = member->next_;
    if (member->field_) member->field_->group = nullptr, member->field_->member = nullptr;
    delete member;
  }
  *const_cast<volatile uint32_t*>(&magic_) = 0;
  AttrDelAllAttrV(&attributes_);
  DeleteSpicing(spicing_);
  WrpDetachFromWrapperV(&group_wrappers, wrappers_);
  if (layout_) Expect(MemFreeF(layout_), kLayoutNotFreed);
}

void* KXGrp::operator new(size_t size) { return NewRecordMemory(size); }
void KXGrp::operator delete(void* memory) { DeleteRecordMemory(memory); }

KXGrp* KXGrp::AddGrpPo(_ModuleS* module, const char16_t* name, const char16_t* primary_table, bool resolve) {
  _GrpTaskS* task = tasks.Current();
  if (!task || FindGrpPo(name)) return nullptr;
  if (task->short_names && NameOf(name).size() > kShortNameLength) {
    ShowMessage(kMessageNameTooLong, {name, ModGetSysNamePsz(module), ModGetNamePsz(module)});
    if (FindGrpPo(name)) return nullptr;  // made while the message was shown
  }
  std::unique_ptr<KXGrp> group;
  try {
    group.reset(new KXGrp(module, name));
    task->by_name.insert(task->FirstNotBefore(group->name_), group.get());
  } catch (const std::bad_alloc&) {
    return nullptr;
  }
  ListAppendItemV(&task->groups, group.get());
  CopyCut(group->primary_table_, NameOf(primary_table));
  platform::_wcsupr(group->primary_table_, std::size(group->primary_table_));
  group->AttachTableInfo(resolve);
  return group.release();
}

KXGrp* KXGrp::AddGrpPo(_ModuleS* module, const char16_t* name) { return AddGrpPo(module, name, u"", true); }

void KXGrp::AttachTableInfo(bool from_repository) {
  if (table_info_ || !primary_table_[0]) return;
  const char16_t* system = ModGetSysNamePsz(module_);
  table_info_ = PrgFindTblInfoP(system, primary_table_);
  if (!table_info_ && from_repository)
    table_info_ = PrgReadTblInfoFromVltH(system, primary_table_, false, false);
}

ResultCode KXGrp::DelGrpF(KXGrp* group) {
  _GrpTaskS* task = tasks.Current();
  if (!task || !IsGrpValidB(group) || task->Find(group->name_) != group) return kBadHandle;
  delete group;
  return kSuccess;
}

KXGrp* KXGrp::FindGrpPo(const char16_t* name) {
  _GrpTaskS* task = tasks.Current();
  if (!task || !name) return nullptr;
  const std::u16string_view wanted = NameOf(name);
  if (KXGrp* group = task->Find(wanted)) return group;
  return task->short_names && wanted.size() > kShortNameLength
             ? task->Find(wanted.substr(0, kShortNameLength))
             : nullptr;
}

KXGrp* KXGrp::FindGrpByClassNamePo(const char16_t* class_name) {
  const std::u16string_view wanted = NameOf(class_name, kMostAtomName);
  KXGrp* group = GetNextGrpPo(nullptr);
  while (group && !platform::EqualNoCase(group->GetClassNamePsz(), wanted)) group = group->next_;
  return group;
}

KXGrp* KXGrp::GetNextGrpPo(const KXGrp* group) {
  if (group) return IsGrpValidB(group) ? group->next_ : nullptr;
  const _GrpTaskS* task = tasks.Current();
  return task ? static_cast<KXGrp*>(task->groups.head) : nullptr;
}

uint32_t KXGrp::GetNbOfGrpU() {
  const _GrpTaskS* task = tasks.Current();
  return task ? task->groups.count : 0;
}

bool KXGrp::IsGrpValidB(const void* group) { return HasTag(group, &KXGrp::magic_, kMagic); }

KXGrp* KXGrp::ModGetFirstGrpPo(const _ModuleS* module) {
  KXGrp* group = GetNextGrpPo(nullptr);
  while (group && group->module_ != module) group = group->next_;
  return group;
}

KXGrp* KXGrp::ModGetNextGrpPo(const KXGrp* group) {
  if (!IsGrpValidB(group)) return nullptr;
  KXGrp* next = group->next_;
  while (next && next->module_ != group->module_) next = next->next_;
  return next;
}

uint32_t KXGrp::ModGetNbOfGrpU(const _ModuleS* module) {
  uint32_t count = 0;
  for (const KXGrp* group = ModGetFirstGrpPo(module); group; group = ModGetNextGrpPo(group)) ++count;
  return count;
}

_FldS* GroupInside::LastFieldBefore(const KXGrp& group, const _ModuleS* module) {
  _GrpTaskS& task = *tasks.Current();
  for (auto place = task.FirstNotBefore(group.name_); place != task.by_name.begin();) {
    _FldS* last = (*--place)->GetLastFldH();
    if (last && (!module || last->module == module)) return last;
  }
  return nullptr;
}

// ---- Properties

void KXGrp::SetClassNameV(const char16_t* class_name) {
  CopyCut(class_name_, NameOf(class_name, kMostAtomName));
}

const char16_t* KXGrp::GetPrimTablePsz() const {
  const _FldS* key = primary_table_[0] ? nullptr : GetFirstPrimKeyFldH();
  return key ? key->table : primary_table_;
}

const char16_t* KXGrp::CnvColNameToPhysPsz(const char16_t* column) const {
  return table_info_ ? PrgTblInfoColToPhysNamePsz(table_info_, column) : column;
}

const char16_t* KXGrp::CnvColNameToPhysPsz(const char16_t* table, const char16_t* column) const {
  return PrgCnvColToPhysNamePsz(ModGetSysNamePsz(module_), table, column);
}

const char16_t* KXGrp::CnvPhysToColNamePsz(const char16_t* physical) const {
  return table_info_ ? PrgTblInfoPhysToColNamePsz(table_info_, physical) : physical;
}

const char16_t* KXGrp::CnvPhysToColNamePsz(const char16_t* table, const char16_t* physical) const {
  return PrgCnvPhysToColNamePsz(ModGetSysNamePsz(module_), table, physical);
}

void GrpRegisterWrapperV(uint32_t kind, WrapperCreateFunc create, WrapperFunc detach,
                         WrapperFunc add_reference, WrapperFunc release) {
  WrpRegisterWrapperV(&group_wrappers, kind, create, detach, add_reference, release);
}

void* KXGrp::GetWrapperObjP(uint32_t kind) {
  return WrpGetWrapperObjP(this, &group_wrappers, kind, wrappers_);
}

// ---- Members

_CtlInstS* KXGrpObj::GetCtlInstH(_GCtlInstS* controls) const {
  return control_ ? CtlGetCtlInstH(controls, control_) : nullptr;
}

bool CmpObjPosf(const void* first, const void* second) {
  return first && second &&
         static_cast<const KXGrpObj*>(first)->GetPosIndexU() <=
             static_cast<const KXGrpObj*>(second)->GetPosIndexU();
}

void KXGrp::CountField(uint32_t attributes, int32_t step) {
  const bool is_key = attributes & kAttrKey, counts = attributes & kAttrAutoIncrement;
  if (is_key) key_fields_ += step;
  if (counts) counting_fields_ += step;
  if (is_key && counts) counting_key_fields_ += step;
}

KXGrpObj* KXGrp::AddObjH(_FldS* field, _CtlS* control, uint32_t position) {
  if (!field == !control) return nullptr;
  if (field && (!IsField(field) || field->member)) return nullptr;
  auto* member = new (std::nothrow) KXGrpObj(field, control, position, this);
  if (!member) return nullptr;
  if (field) {
    try {
      fields_by_name_->has_had_twins |= fields_by_name_->contains(field->name);
      fields_by_name_->emplace(field->name, field);
    } catch (const std::bad_alloc&) {
      delete member;
      return nullptr;
    }
    field->group = this;
    field->member = member;
    CountField(field->attributes, +1);
    ++layout_version_;
  }
  ListInsItemV(&members_, member);
  ListInsItemV(&ListOfKind(*member), member);
  return member;
}

ResultCode KXGrp::DelObjF(KXGrpObj* member) {
  if (!member || member->group_ != this) return kNotFound;
  Expect(ListRemoveItemF(&members_, member), kNotUnlinked);
  Expect(ListRemoveItemF(&ListOfKind(*member), member), kNotUnlinked);
  if (_FldS* field = member->field_) {
    auto entry = fields_by_name_->equal_range(field->name).first;
    while (entry->second != field) ++entry;
    fields_by_name_->erase(entry);
    CountField(field->attributes, -1);
    ++layout_version_;
    field->group = nullptr;
    field->member = nullptr;
    if (spicing_) {
      ForgetInSpicing(*spicing_, field->name);
      ForgetBuiltJoins(*this);
    }
  }
  delete member;
  return kSuccess;
}

ResultCode KXGrp::ChgIndexPosF(KXGrpObj* member, uint32_t position) {
  if (!member || member->group_ != this) return kNotFound;
  member->position_ = position;
  for (_ListHeaderS* list : {&members_, &ListOfKind(*member)}) {
    Expect(ListRemoveItemF(list, member), kNotUnlinked);
    ListInsItemV(list, member);
  }
  if (member->field_) ++layout_version_;
  return kSuccess;
}

void GroupInside::FollowFieldPositions(KXGrp& group) {
  for (_FldS& field : FieldsOf(&group)) ListRemoveItemV(&group.members_, field.member);
  for (_FldS& field : FieldsOf(&group)) {
    field.member->position_ = field.position;
    ListInsItemV(&group.members_, field.member);
  }
}

KXGrpObj* KXGrp::FindObjH(const _FldS* field) const {
  return IsField(field) && field->group == this ? field->member : nullptr;
}

KXGrpObj* KXGrp::FindObjH(const _CtlS* control) const {
  auto* member = static_cast<KXGrpObj*>(controls_.head);
  while (member && member->control_ != control) member = member->next_of_kind_;
  return member;
}

_FldS* KXGrp::GetFirstPrimKeyFldH() const { return FirstKeyFrom(GetFirstFldH()); }

_FldS* KXGrp::GetNextPrimKeyFldH(const KXGrpObj* member) const { return FirstKeyFrom(GetNextFldH(member)); }

_FldS* KXGrp::FindFldH(const char16_t* name) const {
  const std::u16string_view wanted = NameOf(name);
  const auto found = fields_by_name_->find(wanted);
  if (found == fields_by_name_->end()) return nullptr;
  if (!fields_by_name_->has_had_twins || fields_by_name_->count(wanted) == 1) return found->second;

  _FldS* first = GetFirstFldH();
  while (!platform::EqualNoCase(first->name, wanted)) first = first->NextInGroup();
  return first;
}

_FldS* GroupInside::FindOwnField(const KXGrp& group, const _ModuleS* module, std::u16string_view name) {
  for (auto [entry, end] = group.fields_by_name_->equal_range(name); entry != end; ++entry) {
    if (entry->second->module == module) return entry->second;
  }
  return nullptr;
}

_FldS* KXGrp::FindFldByColNameH(const char16_t* column) const {
  const std::u16string_view wanted = NameOf(column);
  _FldS* outside_main_table = nullptr;
  for (_FldS& field : FieldsOf(this)) {
    if (!platform::EqualNoCase(field.column, wanted)) continue;
    if (!field.Has(kAttrNotInMainTable)) return &field;
    if (!outside_main_table) outside_main_table = &field;
  }
  return outside_main_table;
}

_FldS* KXGrp::FindFldByPropNameH(const char16_t* property) const {
  const std::u16string_view wanted = NameOf(property, kMostAtomName);
  for (_FldS& field : FieldsOf(this)) {
    if (platform::EqualNoCase(field.PropertyName(), wanted)) return &field;
  }
  return nullptr;
}

uint32_t KXGrp::GetNbOfFldPartOfMainTblU() const {
  uint32_t count = 0;
  for (const _FldS& field : FieldsOf(this)) count += !field.Has(kAttrNotInMainTable);
  return count;
}

// ---- Instances

void KXGrp::InsGInstV(_GrpInstS* instance, uint32_t type) {
  ListAppendItemV(&instances_, instance);
  if (type == kVerticalInstance) ++vertical_instances_;
}

ResultCode KXGrp::RemoveGInstF(_GrpInstS* instance) {
  if (ResultCode result = ListRemoveItemF(&instances_, instance)) return result;
  if (GinstGetTypeU(instance) == kVerticalInstance) --vertical_instances_;
  // A later instance may get the same address.
  std::replace(saved_instances_, saved_instances_ + saved_count_, instance, {});
  return kSuccess;
}

ResultCode KXGrp::SaveActiveGInstF() {
  if (saved_count_ == kMostSavedInstances) return kOverflow;
  saved_instances_[saved_count_++] = active_instance_;
  return kSuccess;
}

ResultCode KXGrp::RestoreActiveGInstF(bool with_children) {
  if (saved_count_ == 0) return kOverflow;
  _GrpInstS* instance = saved_instances_[--saved_count_];
  return instance ? GinstExSelGInstF(instance, with_children, 0) : kSuccess;
}

// ---- The layout, for code outside the kernel

namespace {

// Returns the bytes of a slot, with the terminator if it holds a text.
uint64_t FullSize(const SlotView& slot) {
  return slot.ByteSize() + (slot.content == Content::kText ? sizeof(char16_t) : 0);
}

uint32_t CappedSize(const SlotView& slot) {
  constexpr uint64_t kCap = 128;
  return static_cast<uint32_t>(slot.content == Content::kBytes ? FullSize(slot)
                                                               : std::min(FullSize(slot), kCap));
}

_GrpIntInfoS* NewLayout(const KXGrp& group) {
  uint64_t work_size = 8, scratch_size = 2, db_area_size = 0;
  for (const _FldS& field : FieldsOf(&group)) {
    const uint64_t value = FullSize(field.Value()), db = FullSize(field.DbValue());
    const bool is_raw = field.type == kFldRaw;
    for (uint64_t needed : {is_raw ? 4 * value + 2 : value, is_raw ? 4 * db : db}) {
      if (needed >= scratch_size) scratch_size = needed + 2;
    }
    work_size += value + db + 12;
    db_area_size += db;
  }

  const uint64_t count = group.GetNbOfFldU();
  uint64_t size = sizeof(_GrpIntInfoS);
  const auto place = [&](uint64_t bytes, uint64_t alignment) {
    const uint64_t offset = (size + alignment - 1) / alignment * alignment;
    size = offset + bytes;
    return offset;
  };
  const uint64_t fields = place(count * sizeof(void*), alignof(void*)),
                 numbers = place(5 * count * sizeof(uint32_t), 4), work = place(work_size, 2),
                 scratch_1 = place(scratch_size, 2), scratch_2 = place(scratch_size, 2),
                 db_buffers = place(count * sizeof(void*), alignof(void*)), db_area = place(db_area_size, 1);
  auto* block = static_cast<uint8_t*>(MemAllocP(size));
  if (!block) return nullptr;

  auto* columns = reinterpret_cast<uint32_t*>(block + numbers);
  auto* layout = new (block) _GrpIntInfoS{.field_count = static_cast<uint32_t>(count),
                                          .value_record_size = 0,
                                          .db_record_size = 0,
                                          .fields = reinterpret_cast<_FldS**>(block + fields),
                                          .db_buffers = reinterpret_cast<uint8_t**>(block + db_buffers),
                                          .types = columns + 4 * count,
                                          .value_sizes = columns,
                                          .db_sizes = columns + count,
                                          .value_offsets = columns + 2 * count,
                                          .db_offsets = columns + 3 * count,
                                          .work_size = static_cast<uint32_t>(work_size),
                                          .scratch_size = static_cast<uint32_t>(scratch_size),
                                          .work = block + work,
                                          .scratch_1 = block + scratch_1,
                                          .scratch_2 = block + scratch_2};
  uint8_t* db_buffer = block + db_area;
  for (uint32_t i = 0; _FldS & field : FieldsOf(&group)) {
    layout->fields[i] = &field;
    layout->types[i] = field.type;
    layout->db_buffers[i] = db_buffer;
    db_buffer += FullSize(field.DbValue());
    layout->value_offsets[i] = layout->value_record_size;
    layout->db_offsets[i] = layout->db_record_size;
    layout->value_record_size += layout->value_sizes[i] = CappedSize(field.Value());
    layout->db_record_size += layout->db_sizes[i] = CappedSize(field.DbValue());
    ++i;
  }
  return layout;
}

}  // namespace

_GrpIntInfoS* KXGrp::GetGrpIntInfoPt() {
  if (layout_ && version_in_layout_ == layout_version_) return layout_;
  if (layout_) Expect(MemFreeF(layout_), kLayoutNotFreed);
  version_in_layout_ = layout_version_;
  return layout_ = NewLayout(*this);
}
