// Line events. A suppressed one vanishes. While an instance is frozen its events become one:
//
//   pending    then                               gives
//   selected   selected                           the last selection, or nothing when it has come back
//   changed    changed, of the same line          changed; of the whole line when the fields differ
//   inserted   changed, of the same line          inserted
//   any        anything else                      reset
#include "rowsets/instances/instance.h"
#include "siblings/forms.h"
#include "zqkrnl/fldinst.h"
#include "zqkrnl/mis.h"
#include "zqkrnl/prg.h"

using namespace siblings;

static_assert(sizeof(_LineDeletedInfoS) == 24 && offsetof(_LineDeletedInfoS, bookmark) == 8 &&
              offsetof(_LineDeletedInfoS, removed) == 16);

namespace {

constexpr uint32_t kNotSuppressed = Place(Module::GINST, 70);
constexpr int32_t kBadFreeze = -1, kBadUnfreeze = -2;

bool IsHeldByAncestor(const _GrpInstS& instance) {
  for (const _GrpInstS* ancestor = instance.father; ancestor; ancestor = ancestor->father) {
    if (ancestor->child_freezes) return true;
  }
  return false;
}

bool IsHeld(const _GrpInstS& instance) { return instance.own_freezes || IsHeldByAncestor(instance); }

bool SomebodyListens() {
  if (PrgGetBatchModeF() & kBatchNoInterface) return true;
  const _MasterS* master = MisFindCurMasterP();
  return master && master->main_window;
}

void Defer(LineEvent& pending, const LineEvent& next) {
  const bool changes_its_line = next.event == kEventLineChanged && next.line == pending.line;
  if (pending.event == 0) {
    pending = next;
  } else if (pending.event == kEventLineSelected && next.event == kEventLineSelected) {
    pending.line = next.line;
    if (next.line == pending.previous_line) pending = {};
  } else if (pending.event == kEventLineChanged && changes_its_line) {
    if (pending.field.Get() != next.field.Get()) pending.field = {};
  } else if (pending.event != kEventLineInserted || !changes_its_line) {
    pending = {.event = kEventLinesReset};
  }
}

void TraceEvent(const TraceChannel* channel, const _GrpInstS& instance, const LineEvent& event,
                const _FldS* field) {
  constexpr const char16_t* kFormats[] = {
      u"Rowset %h (%s) LineSelected. Line=%d\n", u"Rowset %h (%s) LineChanged. Line=%d Field=%s\n",
      u"Rowset %h (%s) LineDeleted. Line=%d Bmk=%h Removed=%d\n", u"Rowset %h (%s) LineInserted. Line=%d\n",
      u"Rowset %h (%s) LinesReset\n"};
  const char16_t* format = kFormats[event.event - kEventLineSelected];
  if (event.event == kEventLineChanged)
    return TraceWriteLineV(channel, format,
                           {&instance, instance.GroupName(), event.line, field ? field->name : u"<null>"});
  TraceWriteLineV(
      channel, format,
      {&instance, instance.GroupName(), event.line, AsArgument(event.bookmark), uint32_t{event.removed}});
}

void Raise(_GrpInstS& instance, const LineEvent& event) {
  const TraceChannel* channel = ChannelOf(InstanceChannel::kLineEvent);
  if (!TraceIsEnabled(channel) && !SomebodyListens()) return;
  _FldInstS* field_instance = event.event == kEventLineChanged
                                  ? FldInstFindFldInstH(instance.field_instances, event.field.Get())
                                  : nullptr;
  if (TraceIsEnabled(channel)) TraceEvent(channel, instance, event, FldInstGetFldH(field_instance));
  const _LineDeletedInfoS deleted = {event.line, event.bookmark, event.removed};
  PrgTriggerEventUl(event.event, field_instance ? static_cast<void*>(field_instance) : &instance,
                    event.event == kEventLineDeleted ? &deleted : AsArgument(event.line));
}

void GinstDispatchLineEventV(_GrpInstS& instance, LineEvent event) {
  if (instance.suppressions) return;
  if (event.event == kEventLineSelected || event.line == kCurrentLine) event.line = instance.current_line;
  if (event.event == kEventLinesReset) event.line = 0;
  if (IsHeld(instance)) {
    for (_GrpInstS* father = instance.father; father; father = father->father)
      father->has_pending_below = true;
    return Defer(instance.pending, event);
  }
  const InstanceRef alive(instance);
  Raise(instance, event);
  if (event.event >= kEventLineDeleted && alive) Raise(instance, {kEventLineSelected, instance.current_line});
}

// ---- The trace of freezing: level 1 tells when a count leaves or reaches 0, level 2 tells every call.

struct FreezeTexts {
  const char16_t *detailed, *own, *children, *both;  // the last three by the counts that are new
};
constexpr FreezeTexts kFrozen[] = {
    {u"Instance freezed. Count=%d", u"Instance freezed", nullptr, nullptr},
    {u"Child freezed. Count=%d", nullptr, u"Child Freezed,", nullptr},
    {u"Instance and child freezed. Count=%d,%d", u"Instance freezed.", u"Child freezed.",
     u"Instance and child freezed."},
};
constexpr const char16_t* kUnfrozenInDetail[] = {u"Unfreeze Instance. Count = %d",
                                                 u"Unfreeze Child. Count = %d",
                                                 u"Instance and child unfreezed. Count = %d,%d"};
constexpr FreezeTexts kUnfrozen = {nullptr, u"Instance unfreezed.", u"Child unfreezed.",
                                   u"Instance and child unfreezed."};
constexpr FreezeTexts kUnfrozenButHeld = {nullptr, u"Instance unfreezed. Ancester keep it frozen.",
                                          u"Child unfreezed. Ancester keep them frozen.",
                                          u"Instance and child unfreezed. Ancester keep them frozen."};

// Traces that an instance was frozen or unfrozen. `edge` is the count that level 1 tells of.
void TraceFreeze(const _GrpInstS& instance, uint32_t level, const char16_t* detailed,
                 const FreezeTexts& brief, uint32_t edge) {
  const TraceChannel* detail = ChannelOf(InstanceChannel::kLineEventFreeze);
  if (!TraceIsEnabled(detail)) return;
  const bool own = level != kFreezeChildren && instance.own_freezes == edge;
  const bool children = level != kFreezeOwn && instance.child_freezes == edge;
  const char16_t* text = own && children ? brief.both : own ? brief.own : children ? brief.children : nullptr;
  if (TraceIsEnabled(detail, 2)) text = detailed;
  if (!text) return;
  TraceWriteV(
      ChannelOf(InstanceChannel::kLineEvent), 1, (u"Rowset %h (%s) " + std::u16string(text) + u'\n').c_str(),
      {&instance, instance.GroupName(),
       level == kFreezeChildren ? instance.child_freezes : instance.own_freezes, instance.child_freezes});
}

}  // namespace

// ---- Raising

SuppressedLineEvents::~SuppressedLineEvents() {
  _GrpInstS* instance = instance_.Get();
  if (instance && Expect(instance->suppressions ? kSuccess : kOverflow, kNotSuppressed))
    --instance->suppressions;
}

void GinstRaiseLineEventV(_GrpInstS& instance, uint32_t event, uint32_t line) {
  GinstDispatchLineEventV(
      instance, {.event = event, .line = line, .previous_line = event == kEventLineSelected ? line : 0});
}

void GinstRaiseLineDeletedV(_GrpInstS& instance, uint32_t line, uint64_t bookmark, bool removed) {
  GinstDispatchLineEventV(
      instance, {.event = kEventLineDeleted, .line = line, .bookmark = bookmark, .removed = removed});
}

void GinstTriggerLineChangedV(_GrpInstS* instance, _FldS* field) {
  if (field && !IsField(field)) field = nullptr;
  if (instance && !IsInstance(instance)) return;
  if (!instance && field) instance = field->ActiveInstance();
  if (instance) GinstDispatchLineEventV(*instance, {kEventLineChanged, kCurrentLine, FieldRef(field)});
}

void* EventObjectOf(_GrpInstS& instance) {
  Form* form = FormOfGInstH(&instance);
  return form ? static_cast<void*>(form) : &instance;
}

void RaiseLineEditEvent(_GrpInstS& instance, uint32_t event, uint32_t line) {
  if (instance.Has(kGinstLineEditEvents)) PrgTriggerEventUl(event, EventObjectOf(instance), AsArgument(line));
}

// ---- Freezing

void GinstFlushLineEventsV(_GrpInstS& instance, bool own, bool recurse) {
  const InstanceRef alive(instance);
  // The pending event leaves the record first, since its handler may freeze the instance again.
  if (own && instance.own_freezes == 0 && instance.pending.event)
    GinstDispatchLineEventV(instance, std::exchange(instance.pending, {}));
  if (!recurse || !alive || instance.child_freezes || !std::exchange(instance.has_pending_below, false))
    return;
  for (const InstanceRef& child : ChildrenOfAllLines(instance)) {
    if (child) GinstFlushLineEventsV(*child.Get(), true, true);
  }
}

int32_t GinstFreezeLineEventI(_GrpInstS* instance, uint32_t level) {
  if (!IsInstance(instance) || level > kFreezeBoth) return kBadFreeze;
  if (level != kFreezeChildren) ++instance->own_freezes;
  if (level != kFreezeOwn) ++instance->child_freezes;
  TraceFreeze(*instance, level, kFrozen[level].detailed, kFrozen[level], 1);
  return level == kFreezeChildren ? instance->child_freezes : instance->own_freezes;
}

int32_t GinstUnfreezeLineEventI(_GrpInstS* instance, uint32_t level, bool deliver) {
  if (!IsInstance(instance)) return kBadFreeze;
  if (level > kFreezeBoth) return kBadUnfreeze;
  const bool own = level != kFreezeChildren, children = level != kFreezeOwn;
  if ((own && instance->own_freezes == 0) || (children && instance->child_freezes == 0)) {
    TraceWriteV(ChannelOf(InstanceChannel::kLineEvent), 1, u"%s %h (%s) Too many unfreeze\n",
                {level == kFreezeBoth ? u"GroupInstance" : u"Rowset", instance, instance->GroupName()});
    return kBadUnfreeze;
  }
  instance->own_freezes -= own;
  instance->child_freezes -= children;
  const int32_t count = own ? instance->own_freezes : instance->child_freezes;
  const bool is_held = IsHeld(*instance);
  TraceFreeze(*instance, level, kUnfrozenInDetail[level], is_held ? kUnfrozenButHeld : kUnfrozen, 0);
  if (deliver && !is_held && (children || instance->pending.event))
    GinstFlushLineEventsV(*instance, own, children);
  return count;
}

bool GinstIsLineEventFrozenB(_GrpInstS* instance) { return !IsInstance(instance) || IsHeld(*instance); }
