// The traffic between the fields and the lines: loading, saving, selecting and moving.
#include "rowsets/lines/visiting.h"
#include "rowsets/sql/others_changes.h"
#include "zqkrnl/fldcnv.h"
#include "zqkrnl/fldprop.h"

using namespace rowsets;
using namespace siblings;

namespace {

constexpr uint32_t kLineNotLoaded = Place(Module::GINST, 50);
constexpr uint32_t kConversionEvents = kRaiseGrpBeforeValueToDb | kRaiseGrpAfterValueToDb;

// A missing line counts as a bad handle here, whereas SelectLine reports kNotFound and Rearrange
// kBadParameter for it.
ResultCode CheckLine(const _GrpInstS* instance, uint32_t line) {
  if (!IsInstance(instance)) return kBadHandle;
  if (instance->IsVertical()) return kBadParameter;
  return instance->HasLine(line) ? kSuccess : kBadHandle;
}

// Stores the fields as a line that is not the current one. It keeps its slots and its ghost bookmark.
ResultCode StoreAsOtherLine(_GrpInstS& instance, uint32_t line) {
  // The extra element keeps the array from being empty for an instance without children, when
  // data() could be null.
  std::vector<_GrpInstS*> children(instance.child_count + 1);
  LineHeader header = {.children = children.data()};
  if (ResultCode result = VinstReadHeaderF(*instance.rowset, line, header)) return result;
  // The header read from storage keeps its children and bookmark; its state alone is replaced, and
  // the former one is kept for the counts.
  const uint32_t former_state = std::exchange(header.state, instance.state);
  if (ResultCode result = VinstSaveGrpValF(*instance.rowset, line, header)) return result;
  // Counted after the save has succeeded. A line that goes from unchanged to changed leaves one
  // count and enters the other; with an equal state the two calls cancel out.
  CountLines(instance, former_state, -1);
  CountLines(instance, header.state, +1);
  return kSuccess;
}

// The callers fill this by position, so the order of the members matters.
struct SaveSteps {
  bool convert, key_events, validate, track;
};

// Runs the steps in a fixed order: validate, convert, track, store, tell the sinks. Each of the
// first three can run foreign code, so the instance is checked after each.
ResultCode SaveLine(_GrpInstS& instance, uint32_t line, SaveSteps steps) {
  const InstanceRef alive(instance);
  // Decided before anything runs. An instance that is not active is merely checked for being alive
  // between the steps, so saving one of its lines does not select it; validation needs it in the
  // fields.
  const bool is_active = instance.IsActive() || steps.validate;
  // The steps can move lines, so the target is remembered by name and its number is looked up
  // again before storing.
  const NamedLine target(instance, line);
  if (ResultCode result = steps.validate ? GinstValidCurLineF(&instance) : kSuccess) return result;
  if (ResultCode result = is_active ? Reselect(alive) : alive.Check()) return result;
  if (steps.convert) {
    const HeldLine converted(instance);
    FldGrpCnvAllValToDbValF(instance.GroupName());
    if (ResultCode result = is_active ? converted.Resume() : alive.Check()) return result;
  }
  if (ResultCode result = steps.track ? TrackLine(instance, steps.key_events) : kSuccess) return result;
  if (ResultCode result = is_active ? Reselect(alive) : alive.Check()) return result;

  line = target.In(instance);
  // The line has vanished during the steps, so there is nothing to store to.
  if (line == 0) return kNotFound;
  // The current line of an inactive instance goes the other way too, through its stored header.
  const bool is_in_fields = is_active && line == instance.current_line;
  if (ResultCode result = is_in_fields ? StoreCurrentLine(instance) : StoreAsOtherLine(instance, line))
    return result;
  GinstCheckConsistencyV(&instance, CheckSource::kSave, false);
  return steps.validate ? NotifySinks(instance, kViewLineSaved) : kSuccess;
}

ResultCode LeaveCurrentLine(_GrpInstS& instance, uint32_t next, uint32_t options, uint32_t events) {
  const InstanceRef alive(instance);
  const bool validate = options & kSelectAndValidate;
  if (validate) {
    // A sink can refuse the move here, before anything is converted or saved, and its code becomes
    // the result of the selection.
    if (ResultCode refusal = NotifySinks(instance, kViewBeforeSelect, next)) return refusal;
    if (ResultCode result = Reselect(alive)) return result;
  }
  FldGrpExCnvAllValToDbValF(instance.GroupName(), events & kConversionEvents, options & kSelectQuietly);
  if (ResultCode result = Reselect(alive); result || instance.current_line == 0) return result;
  if (instance.state == kLineDeleted && !validate) return kSuccess;  // it is stored, and takes no edits
  if (ResultCode result =
          SaveLine(instance, instance.current_line, {false, ScriptsWantKeyEvents(), validate, true}))
    return result;
  if (!validate) return kSuccess;
  // The sinks that were told of the save may have edited again.
  if (ResultCode result = Reselect(alive); result || instance.sinks.empty()) return result;
  // Without sinks nobody can have edited since the save, so this second save is left out.
  if (ResultCode result = GinstSaveActiveLineF(&instance)) return result;
  return Reselect(alive);
}

ResultCode ChangeCurrentLine(_GrpInstS& instance, uint32_t line, uint32_t options, uint32_t events) {
  const InstanceRef alive(instance);
  const NamedLine target(instance, line);
  if (ResultCode result =
          instance.current_line ? LeaveCurrentLine(instance, line, options, events) : StoreLineZero(instance))
    return result;
  line = target.In(instance);
  if (line == 0) return kNotFound;
  if (ResultCode result = LoadLine(instance, line, events & kRaiseFldAnswerChanged)) return result;
  if (!(options & kSelectAndValidate)) return kSuccess;
  // The answer is ignored, because the line is already loaded; but a sink may have ended the
  // instance, hence the check that follows.
  NotifySinks(instance, kViewLineRead);
  if (!alive) return kBadHandle;
  return NotifySinks(instance, kViewAfterSelect, instance.current_line, options & kSelectFlagForSinks);
}

ResultCode SelectLine(_GrpInstS& instance, uint32_t line, uint32_t options, uint32_t events) {
  if (instance.IsVertical()) return kBadParameter;
  if (!instance.HasLine(line)) return kNotFound;
  // An inactive instance does not own the fields, so just the number and state are noted, and no
  // values are loaded and no events raised.
  if (!instance.IsActive()) {
    instance.current_line = line;
    instance.state = VinstGetStateU(*instance.rowset, line);
    return kSuccess;
  }
  const InstanceRef alive(instance);
  const uint32_t former = instance.current_line;
  ResultCode result = kSuccess;
  // Selecting the current line again without kSelectReloading leaves the fields alone, yet its
  // children can still be selected and the line event is still raised.
  if (line != former || options & kSelectReloading) {
    // Unless the caller gives its own events, the passed ones are replaced by what scripts ask for
    // now. That is why GinstSelLineF can pass 0.
    if (!(options & kSelectGivenEvents)) events = ScriptEventMask(kConversionEvents | kRaiseFldAnswerChanged);
    result = ChangeCurrentLine(instance, line, options, events);
  }
  if (!result && options & kSelectChildren) GinstSelChildrenV(instance);
  // Raised even if the change failed, so listeners must look at the current line and not assume
  // that it is the requested one.
  if (alive) GinstRaiseLineEventV(instance, kEventLineSelected, former);
  return result;
}

// Finds the number of the current line again, after lines have moved.
void FollowCurrentLine(_GrpInstS& instance, const HeldLine& held) {
  const uint32_t former = std::exchange(instance.current_line, held.Number());
  if (former != instance.current_line) GinstRaiseLineEventV(instance, kEventLineSelected, former);
}

ResultCode Rearrange(_GrpInstS* instance, uint32_t a, uint32_t b,
                     ResultCode (*move)(_GrpInsVS&, uint32_t, uint32_t)) {
  if (!IsInstance(instance)) return kBadHandle;
  if (!instance->HasLine(a) || !instance->HasLine(b)) return kBadParameter;
  const InstanceRef alive(instance);
  // Must be taken before the move, while the current number still fits the line.
  const HeldLine held(*instance);
  if (ResultCode result = move(*instance->rowset, a, b)) return result;
  FollowCurrentLine(*instance, held);
  RefreshForm(alive);
  return alive.Check();
}

// Makes the current line unchanged if nothing in it is changed any more, after a field has got its former
// value again. It is stored then, since the stored line tells what its row holds when somebody types into it
// next.
ResultCode SettleRestoredLine(_GrpInstS& list) {
  if (list.state != kLineChanged || FldGrpIsAnyValChgB(list.GroupName())) return kSuccess;
  // Comes before the store, which writes the instance's state into the line.
  ChangeLineState(list, kLineUnchanged);
  return StoreCurrentLine(list);
}

}  // namespace

// ---- Loading and storing

ResultCode LoadLine(_GrpInstS& instance, uint32_t line, bool field_events) {
  // The children's slots are filled straight from the stored line; a vertical instance asks for
  // none.
  LineHeader header = {.children = instance.IsVertical() ? nullptr : instance.children};
  const uint32_t element = instance.StoredLine(line);
  // On a failure the current line, state and bookmark stay as they were.
  if (ResultCode result = VinstExReadLineF(instance.Storage(), element, header, false)) {
    Expect(result, kLineNotLoaded);
    return result;
  }
  instance.current_line = line;
  instance.state = instance.HasCurrentLine() ? header.state : kLineUnchanged;
  instance.ghost_bookmark = header.ghost_bookmark;
  if (!instance.HasCurrentLine()) std::fill_n(instance.children, instance.child_count, nullptr);
  if (line == 0 && instance.IsHorizontal() && !instance.rowset->keeps_db_values)
    FldGrpExCnvAllValToDbValF(instance.GroupName(), 0, true);
  // Taken after the values are in the fields, so the old key is that of the line just loaded.
  if (instance.IsHorizontal() && instance.KeepsOldKey()) CopyKeyInFields(instance, OldKeyOf(instance));
  if (!field_events) return kSuccess;
  const InstanceRef alive(instance);
  AnnounceLoadedFields(*instance.group);
  return alive.Check();
}

// Reads the stored line over the fields, so edits that were not stored before are lost.
ResultCode LoadCurrentLine(_GrpInstS& instance, bool field_events) {
  return LoadLine(instance, instance.current_line, field_events);
}

ResultCode LoadCurrentLine(_GrpInstS& instance) {
  return LoadCurrentLine(instance, ScriptEventMask(kRaiseFldAnswerChanged));
}

// Writes the fields with the instance's own state, bookmark and children. Unlike StoreAsOtherLine
// it adjusts no counts, so a changed state must have been counted before.
ResultCode StoreCurrentLine(_GrpInstS& instance) {
  return VinstSaveGrpValF(instance.Storage(), instance.StoredLine(),
                          {instance.state, instance.ghost_bookmark, instance.children});
}

// Takes back the value of the stored line, which needs the instance in the fields and a current
// line other than 0.
ResultCode RestoreField(_GrpInstS& list, _FldS& field) {
  if (!list.IsActive() || list.current_line == 0) return kInstanceNotSelected;
  if (ResultCode result = VinstReadFieldF(list.Storage(), list.StoredLine(), field)) return result;
  return SettleRestoredLine(list);
}

ResultCode RestoreRowValue(_GrpInstS& list, _FldS& field) {
  if (ResultCode result = RestoreField(list, field)) return result;
  const ReadValue* read = FindReadValue(field);
  // Without a value read from the row, and for key fields, the value of the stored line is the
  // final one.
  if (!read || field.Has(kAttrKey)) return kSuccess;
  const InstanceRef alive(list);
  // The database form goes in first, as the conversion below makes the shown value from it.
  PutBackDbForm(field, *read);
  FldExCnvDbValToValF(&field, true, kRaiseFldDbToValue);
  // The conversion raises an event, after which the instance may be gone or no longer hold the
  // fields; the line is settled only if it still does.
  return alive && list.IsActive() ? SettleRestoredLine(list) : alive.Check();
}

ResultCode StoreLineZero(_GrpInstS& list) { return list.current_line ? kSuccess : StoreCurrentLine(list); }

ResultCode SelectLineZero(_GrpInstS& list) {
  if (!list.IsActive()) {
    list.current_line = 0;
    list.state = kLineUnchanged;
    return kSuccess;
  }
  const InstanceRef alive(list);
  if (ResultCode result = GinstSaveActiveLineF(&list)) return result;
  if (ResultCode result = Reselect(alive)) return result;
  return LoadLine(list, 0, false);
}

ResultCode GinstExReadLineF(_GrpInstS* instance, uint32_t line, bool field_events, bool notify) {
  if (ResultCode result = CheckLine(instance, line)) return result;
  if (ResultCode result = Reselect(InstanceRef(instance))) return result;
  if (ResultCode result = StoreLineZero(*instance)) return result;
  if (ResultCode result = LoadLine(*instance, line, field_events)) return result;
  return notify ? NotifySinks(*instance, kViewLineRead) : kSuccess;
}

ResultCode GinstReadLineF(_GrpInstS* instance, uint32_t line) {
  return GinstExReadLineF(instance, line, ScriptEventMask(kRaiseFldAnswerChanged), false);
}

ResultCode GinstExSaveLineF(_GrpInstS* instance, uint32_t line, bool key_events, bool validate, bool track) {
  if (ResultCode result = CheckLine(instance, line)) return result;
  // Differs from GinstSaveLineF in converting the fields to their database forms first, and in
  // leaving the other steps to the caller.
  return SaveLine(*instance, line, {true, key_events, validate, track});
}

ResultCode GinstSaveLineF(_GrpInstS* instance, uint32_t line) {
  if (ResultCode result = CheckLine(instance, line)) return result;
  return SaveLine(*instance, line, {false, ScriptsWantKeyEvents(), false, true});
}

ResultCode GinstSaveActiveLineF(_GrpInstS* instance) {
  if (!IsInstance(instance)) return kBadHandle;
  // Tracking is done even for an inactive instance; the fields are stored only if they belong to
  // it.
  if (ResultCode result = TrackLine(*instance, ScriptsWantKeyEvents())) return result;
  return instance->IsActive() ? StoreCurrentLine(*instance) : kSuccess;
}

ResultCode GinstSaveGrpActiveLineF(_GrpInstS* instance) {
  if (!IsInstance(instance)) return kBadHandle;
  const InstanceRef alive(instance);
  const ResultCode result = SaveFieldsOfGroup(*instance->group);
  return alive ? result : kBadHandle;
}

// ---- Selecting

ResultCode GinstExSelLineF(_GrpInstS* instance, uint32_t line, uint32_t options, uint32_t events) {
  if (!IsInstance(instance)) return kBadHandle;
  const InstanceRef alive(instance);
  const ResultCode result = SelectLine(*instance, line, options, events);
  // Checked before the trace and the consistency check, which both use the instance. One that has
  // ended gives kBadHandle whatever the selection returned.
  if (!alive) return kBadHandle;
  TraceWriteV(ChannelOf(InstanceChannel::kLineSelection), 1,
              u"GroupInst SelLine:  \t%h\t%s\t%d\tfRetVal=%d\n",
              {instance, instance->GroupName(), line, result});
  GinstCheckConsistencyV(instance, CheckSource::kSelectLine, false);
  return result;
}

ResultCode GinstSelLineF(_GrpInstS* instance, uint32_t line) {
  // Reloading means that the current line is saved and read again even if it is the requested one.
  return GinstExSelLineF(instance, line, kSelectReloading, 0);
}

ResultCode GinstSaveLinePosF(_GrpInstS* instance) {
  if (!IsInstance(instance)) return kBadHandle;
  if (instance->IsVertical()) return kBadParameter;
  // Otherwise the position would be that of the deleted half of a line whose key has changed.
  if (instance->Has(kGinstKeepsDeletedLines)) {
    if (ResultCode result = TrackLine(*instance, ScriptsWantKeyEvents())) return result;
  }
  if (instance->positions.size() >= _GrpInstS::kMostSavedPositions) return kOverflow;
  const bool is_on_line_zero = instance->current_line == 0 && instance->line_count > 0;
  instance->positions.push_back(is_on_line_zero
                                    ? _GrpInstS::kPositionOfLineZero
                                    : VinstGetLineBookmarkU(*instance->rowset, instance->current_line));
  return kSuccess;
}

ResultCode GinstRestoreLinePosF(_GrpInstS* instance, bool with_children) {
  if (!IsInstance(instance)) return kBadHandle;
  if (instance->IsVertical()) return kBadParameter;
  if (instance->positions.empty()) return kOverflow;
  const uint64_t bookmark = instance->positions.back();
  // Removed before the outcome is known, so a restore that fails still uses up its position, and
  // saves and restores stay paired.
  instance->positions.pop_back();
  if (bookmark == 0) return kSuccess;  // the list was empty
  if (bookmark == _GrpInstS::kPositionOfLineZero) return SelectLineZero(*instance);
  // A bookmark finds the line even if its number has changed since; the result is 0 if the line is
  // gone.
  const uint32_t line = GinstGetLineIndexFromBookmarkU(instance, bookmark);
  return line ? GinstExSelLineF(instance, line, with_children ? kSelectChildren : 0u, 0) : kNotFound;
}

// ---- Moving

ResultCode GinstSwapLineF(_GrpInstS* instance, uint32_t a, uint32_t b) {
  return Rearrange(instance, a, b, VinstSwapLineF);
}

// A move may also shift a current line that is neither of the two given, which Rearrange covers by
// asking the held line for its number.
ResultCode GinstMoveLineF(_GrpInstS* instance, uint32_t from, uint32_t to) {
  return Rearrange(instance, from, to, VinstMoveLineF);
}
