// Field instances. Their array lies in the memory of its group instance:
//
//   tag, count, owner | entry | entry | ...
//
// It never grows. The group may get and lose fields meanwhile, so only its own count bounds it, and an entry
// knows when its field is gone.
#include <span>

#include "fields/definitions/group.h"
#include "fields/lines/scripting.h"
#include "fields/values/value.h"
#include "foundation/errors/internal_error.h"
#include "zqkrnl/fldinst.h"
#include "zqkrnl/fldprop.h"
#include "zqkrnl/fldspt.h"
#include "zqkrnl/mem.h"
#include "zqkrnl/wrp.h"

struct _FldInstS {
  static constexpr uint16_t kTag = 13080;

  uint16_t tag;
  _FldInstArrayS* array;
  FieldRef field;
  void* wrappers[3];
};

struct _FldInstArrayS {
  static constexpr uint16_t kTag = 5640;

  uint16_t tag;
  uint32_t count;
  _GrpInstS* owner;

  std::span<_FldInstS> Entries() { return {reinterpret_cast<_FldInstS*>(this + 1), count}; }
};

namespace {

constexpr uint32_t At(uint16_t number) { return Place(Module::FldInst, number); }
constexpr uint32_t kSourceNotLoaded = At(1), kTextNotFreed = At(4);
constexpr VisitedLine::Places kPlacesOfCopying = {At(2), At(2), At(3), At(3), At(5), At(6)};

_WrpClassS entry_wrappers;

// Replaces line 0 by the current one. Returns false when there is no such line.
bool FindLineToCopy(_GrpInstS* instance, uint32_t& line) {
  if (line != 0) return line <= GinstGetNbOfLineU(instance);
  line = GinstGetCurLineU(instance);
  return line != 0;
}

// Copies a value into the line that the destination's group holds now.
ResultCode CopyFromLine(_GrpInstS* instance, uint32_t line, _FldS* source, _FldS* destination,
                        uint32_t options) {
  if (!source || !destination) return kBadHandle;
  _VsScrnS* screen;
  FldSptGetFldContextV(destination, nullptr, nullptr, nullptr, &screen, nullptr);
  if (IsInFields(instance, line)) return FldCopyFldToFldF(screen, source, destination, options);

  WorkText room(source->value_size);
  char16_t* text = room.data();
  uint32_t state = 0;
  const ResultCode result =
      GinstExLoadFldValF(instance, RowsetLine(instance, line), 1, &source, &text, &state);
  if (!Expect(result, kSourceNotLoaded)) return result;
  return CopyToField(screen, *source, {text, source->value_size, source->Type().ValueContent()}, state,
                     *destination, options);
}

}  // namespace

// ---- The array

uint32_t FldInstComputeArraySizeU(KXGrp* group) {
  const uint32_t count = KXGrp::IsGrpValidB(group) ? group->GetNbOfFldU() : 0;
  return static_cast<uint32_t>(sizeof(_FldInstArrayS) + std::max(count, 1u) * sizeof(_FldInstS));
}

void FldInstInitArrayV(_GrpInstS* instance, _FldInstArrayS* array) {
  if (!array) return;
  *array = {_FldInstArrayS::kTag, 0, instance};
  _FldInstS* entries = array->Entries().data();
  entries[0] = {};
  for (_FldS& field : FieldsOf(GinstGetGrpH(instance)))
    entries[array->count++] = {_FldInstS::kTag, array, FieldRef(&field), {}};
}

ResultCode FldInstFreeArrayF(_FldInstArrayS* array) {
  if (!LiveOrNull<_FldInstArrayS>(array)) return kBadHandle;
  for (_FldInstS& entry : array->Entries()) {
    WrpDetachFromWrapperV(&entry_wrappers, entry.wrappers);
    entry = {};
  }
  array->tag = 0;
  return kSuccess;
}

_FldInstS* FldInstGetNFldInstH(_FldInstArrayS* array, uint32_t index) {
  return LiveOrNull<_FldInstArrayS>(array) && index < array->count ? &array->Entries()[index] : nullptr;
}

_FldInstS* FldInstFindFldInstH(_FldInstArrayS* array, _FldS* field) {
  if (!LiveOrNull<_FldInstArrayS>(array) || !IsField(field)) return nullptr;
  const std::span entries = array->Entries();
  const auto found =
      std::ranges::find_if(entries, [&](const _FldInstS& entry) { return entry.field.Is(*field); });
  return found != entries.end() ? &*found : nullptr;
}

// ---- An entry

bool FldInstIsHndValidB(const void* entry) {
  return HasTag(entry, &_FldInstS::tag, _FldInstS::kTag) &&
         LiveOrNull<_FldInstArrayS>(static_cast<const _FldInstS*>(entry)->array);
}

_FldS* FldInstGetFldH(_FldInstS* entry) { return FldInstIsHndValidB(entry) ? entry->field.Get() : nullptr; }

_GrpInstS* FldInstGetGInstH(_FldInstS* entry) {
  return FldInstIsHndValidB(entry) ? entry->array->owner : nullptr;
}

void FldInstRegisterWrapperV(uint32_t kind, WrapperCreateFunc create, WrapperFunc detach,
                             WrapperFunc add_reference, WrapperFunc release) {
  WrpRegisterWrapperV(&entry_wrappers, kind, create, detach, add_reference, release);
}

void* FldInstGetWrapperObjP(_FldInstS* entry, uint32_t kind) {
  return FldInstGetFldH(entry) ? WrpGetWrapperObjP(entry, &entry_wrappers, kind, entry->wrappers) : nullptr;
}

_FldInstS* FldInstFillStructV(_FldEventInfoS* pair, _GrpInstS* instance, _FldS* field, bool use_active) {
  _FldEventInfoS found = {};
  if (IsField(field)) found = EventPair(*field, !instance && use_active ? field->ActiveInstance() : instance);
  if (pair) *pair = found;
  return found.instance;
}

// ---- Its values

ResultCode FldInstGetValueF(_FldInstS* entry, uint32_t line, bool raw, char16_t* buffer, uint32_t size,
                            char16_t** value, bool* caller_frees) {
  return FldSptGetPrgValueF(FldInstGetGInstH(entry), FldInstGetFldH(entry), line, raw, buffer, size, value,
                            caller_frees);
}

ResultCode FldInstSetValueF(_FldInstS* entry, uint32_t line, const char16_t* value, bool changed, bool raw) {
  _FldS* field = FldInstGetFldH(entry);
  if (!field) return kBadHandle;
  if (HasNoLine(entry->array->owner)) return kBadParameter;
  return FldSptSetPrgValueF(entry->array->owner, field, line, value, changed, kReasonCaller, raw);
}

bool FldInstIsValNullB(_FldInstS* entry, uint32_t line) {
  const FieldRef field(FldInstGetFldH(entry));
  char16_t buffer[128];
  bool allocated;
  char16_t* text =
      FldSptGetLineValP(FldInstGetGInstH(entry), field.Get(), line, buffer, std::size(buffer), &allocated);
  const bool is_null = !text || !field || FldIsFmtValNullB(field.Get(), text);
  if (allocated) Expect(MemFreeF(text), kTextNotFreed);
  return is_null;
}

ResultCode FldInstCopyValueF(_FldInstS* source, uint32_t source_line, _FldInstS* destination,
                             uint32_t destination_line, uint32_t options) {
  const FieldRef from(FldInstGetFldH(source)), to(FldInstGetFldH(destination));
  if (!from || !to) return kBadHandle;
  if (source == destination && source_line == destination_line) return kSuccess;
  _GrpInstS *source_instance = source->array->owner, *destination_instance = destination->array->owner;
  if (!FindLineToCopy(source_instance, source_line) ||
      !FindLineToCopy(destination_instance, destination_line))
    return kBadParameter;

  const VisitedLine visited(destination_instance, destination_line, kPlacesOfCopying);
  if (visited.failure()) return visited.failure();
  return CopyFromLine(source_instance, source_line, from.Get(), to.Get(), options);
}
