// The plain questions and settings of a group instance.
#include "rowsets/instances/instance.h"
#include "siblings/forms.h"
#include "zqkrnl/fldinst.h"
#include "zqkrnl/wrp.h"

namespace {

constexpr uint32_t kNoNumber = 0xFFFFFFFF;
constexpr uint32_t kWrapperEventObjectAttached = 7;

bool IsList(const _GrpInstS* instance) { return IsInstance(instance) && instance->IsHorizontal(); }

ResultCode CheckFields(const _GrpInstS& instance, std::span<_FldS* const> fields) {
  for (const _FldS* field : fields) {
    if (!IsField(field) || field->group != instance.group) return kBadParameter;
  }
  return kSuccess;
}

ResultCode LoadStoredValues(_GrpInstS& instance, uint32_t line, std::span<_FldS* const> fields,
                            char16_t* const* values, uint32_t* states) {
  return VinstLoadFldValF(instance.Storage(), instance.StoredLine(line), fields, values, states, true);
}

}  // namespace

// ---- What it is

_GrpInstS* GinstValidHndH(void* handle) { return LiveOrNull<_GrpInstS>(handle); }
uint32_t GinstGetTypeU(_GrpInstS* instance) { return IsInstance(instance) ? instance->type : 0; }
uint32_t GinstGetOptionU(_GrpInstS* instance) { return IsInstance(instance) ? instance->options : 0; }
KXGrp* GinstGetGrpH(_GrpInstS* instance) { return IsInstance(instance) ? instance->group : nullptr; }
const char16_t* GinstGetGrpNamePsz(_GrpInstS* instance) {
  return IsInstance(instance) ? instance->GroupName() : nullptr;
}
_CardInstS* GinstGetCardInstH(_GrpInstS* instance) {
  return IsInstance(instance) ? instance->card_instance : nullptr;
}
_CardGrpS* GinstGetCardGrpH(_GrpInstS* instance) {
  return IsInstance(instance) ? instance->card_group : nullptr;
}
_GrpInstS* GinstGetNextGInstH(_GrpInstS* instance) { return IsInstance(instance) ? instance->next : nullptr; }
_GrpInsVS* GinstGetVInstH(_GrpInstS* instance) {
  return IsInstance(instance) ? &instance->Storage() : nullptr;
}
_GrpInstS* GinstGetGhostGInstH(_GrpInstS* instance) {
  return IsInstance(instance) ? instance->ghost : nullptr;
}
uint32_t GinstGetMaxLinesToReadU(_GrpInstS* instance) {
  return IsInstance(instance) ? instance->max_lines_to_read : kNoNumber;
}
bool GinstIsSelectiveUpdateB(_GrpInstS* instance) {
  return GinstGetOptionU(instance) & kGinstSelectiveUpdate;
}
bool GinstIsAllLineReadB(_GrpInstS* instance) { return IsInstance(instance) && instance->all_lines_read; }

ResultCode GinstSetSelectiveUpdateF(_GrpInstS* instance, bool selective) {
  if (!IsInstance(instance)) return kBadHandle;
  instance->options &= ~kGinstSelectiveUpdate;
  if (selective) instance->options |= kGinstSelectiveUpdate;
  return kSuccess;
}

ResultCode GinstSetMaxLinesToReadF(_GrpInstS* instance, uint32_t lines) {
  if (!IsInstance(instance)) return kBadHandle;
  instance->max_lines_to_read = lines;
  return kSuccess;
}

ResultCode GinstSetAllLineReadF(_GrpInstS* instance, uint32_t all_read) {
  if (!IsInstance(instance)) return kBadHandle;
  instance->all_lines_read = all_read;
  return kSuccess;
}

ResultCode GinstGetUserDataF(_GrpInstS* instance, void* data) {
  if (!IsInstance(instance)) return kBadHandle;
  if (!instance->user_area || !data) return kBadParameter;
  memcpy(data, instance->user_area, instance->user_size);
  return kSuccess;
}

ResultCode GinstSetUserDataF(_GrpInstS* instance, const void* data) {
  if (!IsInstance(instance)) return kBadHandle;
  if (!instance->user_area || !data) return kBadParameter;
  memcpy(instance->user_area, data, instance->user_size);
  return kSuccess;
}

ResultCode GinstSetAttachedObjF(_GrpInstS* instance, void* object) {
  if (!IsInstance(instance)) return kBadHandle;
  if (siblings::FormOfGInstH(instance)) return kBadParameter;
  if (instance->attached_object == object) return kSuccess;
  if (_GrpInstS* holder = GinstFindGInstByAttachedObjH(instance->group, object))
    holder->attached_object = nullptr;
  instance->attached_object = object;
  WrpFireFldCtlEventV(kWrapperEventObjectAttached, reinterpret_cast<uint64_t>(instance));
  return kSuccess;
}

void* GinstGetAttachedObjP(_GrpInstS* instance) {
  return IsInstance(instance) ? instance->attached_object : nullptr;
}

_GrpInstS* GinstFindGInstByAttachedObjH(KXGrp* group, void* object) {
  _GrpInstS* instance = object && KXGrp::IsGrpValidB(group) ? group->GetFirstGInstH() : nullptr;
  while (instance && instance->attached_object != object) instance = instance->next;
  return instance;
}

void* GinstFindGInstByAttachedObjExP(void* group, void* object) {
  return GinstFindGInstByAttachedObjH(static_cast<KXGrp*>(group), object);
}

_FldInstS* GinstFindFldInstH(_GrpInstS* instance, _FldS* field) {
  return IsInstance(instance) ? FldInstFindFldInstH(instance->field_instances, field) : nullptr;
}

_FldInstS* GinstGetNFldInstH(_GrpInstS* instance, uint32_t index) {
  return IsInstance(instance) ? FldInstGetNFldInstH(instance->field_instances, index) : nullptr;
}

uint32_t GinstGetFldInstCountU(_GrpInstS* instance) {
  return IsInstance(instance) ? instance->group->GetNbOfFldU() : kNoNumber;
}

void* GinstGetLineWrapperObjP(_GrpInstS* instance, uint32_t line, uint32_t kind) {
  if (!IsList(instance)) return nullptr;
  return VinstGetLineWrapperObjP(*instance->rowset, line ? line : instance->current_line, kind);
}

ResultCode GinstSetLineWrapperObjF(_GrpInstS* instance, uint32_t line, uint32_t kind, void* object) {
  if (!IsInstance(instance)) return kBadHandle;
  if (instance->IsVertical()) return kNotFound;
  return VinstSetLineWrapperObjF(*instance->rowset, line ? line : instance->current_line, kind, object);
}

// ---- The active instance

bool GinstIsCurrentB(_GrpInstS* instance) { return IsInstance(instance) && instance->IsActive(); }

_GrpInstS* GinstGetActiveGInstOfGInstH(_GrpInstS* instance) {
  return IsInstance(instance) ? instance->group->GetActiveGInstH() : nullptr;
}

_GrpInstS* GinstGetActiveGInstH(const char16_t* name) {
  const KXGrp* group = KXGrp::FindGrpPo(name);
  return group ? group->GetActiveGInstH() : nullptr;
}

void* GinstExGetActiveGInstP(const char16_t* group) { return GinstGetActiveGInstH(group); }

// ---- Its place in a card

uint32_t GinstGetChildCountU(_GrpInstS* instance) {
  if (!IsInstance(instance)) return kNoNumber;
  return instance->HasCurrentLine() ? instance->child_count : 0;
}

_GrpInstS* GinstGetFatherGInstH(_GrpInstS* instance) {
  return IsInstance(instance) ? instance->father : nullptr;
}

uint32_t GinstGetFatherGInstLineU(_GrpInstS* instance) {
  if (!IsInstance(instance) || !instance->father_bookmark) return 0;
  return GinstGetLineIndexFromBookmarkU(instance->father, instance->father_bookmark);
}

// ---- Lines

uint32_t GinstGetNbOfLineU(_GrpInstS* instance) { return IsInstance(instance) ? instance->line_count : 0; }

uint32_t GinstGetNbOfLineExU(_GrpInstS* instance) {
  if (!IsInstance(instance)) return 0;
  return instance->IsVertical() ? 1 : instance->line_count;
}

uint32_t GinstGetNbOfUndelLineU(_GrpInstS* instance) {
  const bool counts_deleted = IsList(instance) && instance->Has(kGinstKeepsDeletedLines);
  return GinstGetNbOfLineExU(instance) - (counts_deleted ? instance->deleted_lines : 0);
}

uint32_t GinstGetCurLineU(_GrpInstS* instance) {
  if (!IsInstance(instance)) return 0;
  return instance->IsVertical() ? 1 : instance->current_line;
}

uint64_t GinstGetLineBookmarkP(_GrpInstS* instance, uint32_t line) {
  return IsList(instance) ? VinstGetLineBookmarkU(*instance->rowset, line) : 0;
}

uint32_t GinstGetLineIndexFromBookmarkU(_GrpInstS* instance, uint64_t bookmark) {
  if (!IsInstance(instance)) return 0;
  return instance->IsVertical() ? 1 : std::max(VinstFindBookmarkI(*instance->rowset, bookmark), 0);
}

ResultCode GinstLoadFldValF(_GrpInstS* instance, _FldS* field, uint32_t line, char16_t* value) {
  if (!IsInstance(instance)) return kBadHandle;
  if (!value || CheckFields(*instance, {&field, 1})) return kBadParameter;
  if (value == field->value) return VinstReadFieldF(instance->Storage(), instance->StoredLine(line), *field);
  return LoadStoredValues(*instance, line, {&field, 1}, &value, nullptr);
}

ResultCode GinstExLoadFldValF(_GrpInstS* instance, uint32_t line, uint32_t count, _FldS* const* fields,
                              char16_t* const* values, uint32_t* states) {
  if (!IsInstance(instance)) return kBadHandle;
  if (count == 0 || !fields || CheckFields(*instance, {fields, count})) return kBadParameter;
  if (!instance->IsActive() || (instance->IsHorizontal() && line != instance->current_line))
    return LoadStoredValues(*instance, line, {fields, count}, values, states);
  for (uint32_t i = 0; i < count; ++i) {
    const SlotView value = fields[i]->Value();
    if (values && values[i]) memcpy(values[i], value.data, value.ByteSize() + value.UnitSize());
    if (states) states[i] = fields[i]->state;
  }
  return kSuccess;
}
