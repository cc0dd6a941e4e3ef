// Line states, their counters, and the tracking that turns edits of the fields into states:
//
//   a field has changed      unchanged > changed
//   the key has changed      unchanged or changed > inserted; the old key goes to the list of deleted lines
//     ... where lines stay   unchanged or changed > deleted; an inserted copy with the new key stands before
//                            it
//
// A deleted line takes no edits, since its row will be deleted by the key that was read. What is typed into
// it is replaced by what was stored.
#include "fields/values/value.h"
#include "rowsets/instances/instance.h"
#include "rowsets/sql/others_changes.h"
#include "rowsets/sql/saves.h"
#include "siblings/scripts.h"
#include "zqkrnl/fldcnv.h"
#include "zqkrnl/fldline.h"
#include "zqkrnl/fldprop.h"
#include "zqkrnl/fldval.h"

using namespace siblings;

namespace {

constexpr uint32_t kCounterBelowZero = Place(Module::GINST, 40), kStateNotWritten = Place(Module::GINST, 41);
constexpr uint32_t kKeyNotConverted = Place(Module::GINST, 42);
constexpr uint32_t kUserFlagTyped = 3, kUserFlagChanged = 6;
static_assert(BitOfUserFlag(kUserFlagTyped) == kValTypedOrLoaded &&
              BitOfUserFlag(kUserFlagChanged) == kValChangedToo);

void TraceDirty(const _GrpInstS& instance, const char16_t* format) {
  TraceWriteV(ChannelOf(InstanceChannel::kDirty), 1, format, {&instance, instance.GroupName()});
}

// Notes that somebody has written into a line that the present save has sent already.
void NoteLaterValues(_GrpInstS& instance) {
  const auto line = instance.sent->lines.find(CurrentBookmark(instance));
  if (line != instance.sent->lines.end() && line->second.is_written &&
      !std::exchange(line->second.has_later_values, true))
    CountEdit(instance);
}

void NoteChangedValues(_GrpInstS& instance) {
  uint32_t value_states = 0;
  bool is_typed = false, is_changed = false, is_unsent = false;
  for (const _FldS& field : FieldsOf(instance.group, kSkipOutOfLine)) {
    value_states |= field.state;
    is_typed |= field.stored.IsTyped();
    is_changed |= IsToBeSaved(instance, field.state);
    is_unsent |= field.stored.mark() == RowMark::kNone;
  }
  if (is_unsent && instance.sent) NoteLaterValues(instance);
  if (is_typed && instance.state <= kLineChanged) rowsets::KeepReadValues(instance);
  if (instance.state == kLineUnchanged && is_changed) {
    TraceDirty(instance, u"GroupInstance %h (%s) Field changed. Force line state to CHG\n");
    ChangeLineState(instance, kLineChanged);
  }
  if (value_states & kValChangedToo) instance.changed_since_reset = true;
}

bool MayChangeKey(const _GrpInstS& instance) {
  return instance.IsHorizontal() && instance.state <= kLineChanged &&
         instance.group->GetNbOfPrimKeyFldU() > 0;
}

bool KeyHasChanged(_GrpInstS& instance, bool key_events) {
  if (!key_events) return HoldsOtherKey(instance, OldKeyOf(instance));
  const LineKey old_key = OldKeyOf(instance);
  const FieldsInUse held(instance);
  HoldsOtherKey(instance, old_key, true);
  if (held.Resume() != kSuccess) return false;
  // A handler may have selected another line and come back. Selecting this one has then made its new key the
  // old one, so that is put right here.
  OldKeyOf(instance) = old_key;
  return KeyInFields(instance) != old_key;
}

ResultCode ListOldKey(_GrpInstS& instance, const HeldLine& held, const LineKey& new_key) {
  const InstanceRef alive(instance);
  if (ResultCode result = ListCurrentLineAsDeleted(instance)) return result;
  ChangeLineState(instance, kLineInserted);
  NoteNewKey(instance, 0, OldKeyOf(instance));
  PutKeyIntoFields(instance, new_key, false);
  if (held.Resume() == kSuccess) RememberKey(instance);
  if (held.Number()) GinstRaiseLineDeletedV(instance, held.Number(), held.bookmark(), false);
  if (held.Number()) GinstRaiseLineEventV(instance, kEventLineInserted, held.Number());
  return alive.Check();
}

ResultCode DuplicateUnderNewKey(_GrpInstS& instance, const HeldLine& held, const LineKey& new_key) {
  if (ResultCode result = StoreAsDeleted(instance)) return result;
  GinstRaiseLineDeletedV(instance, kCurrentLine, held.bookmark(), false);
  if (ResultCode result = held.Resume()) return result;
  return GinstDupCurLineF(instance, &new_key, false);
}

ResultCode SplitLine(_GrpInstS& instance) {
  TraceDirty(instance, u"GroupInstance %h (%s) PK Changed force delete/insert\n");
  const HeldLine held(instance);
  const LineKey old_key = OldKeyOf(instance);
  LineKey new_key = {std::vector<uint8_t>(old_key.db_values.size()), {}};
  FldGrpExCopyPrimKeyValToBufF(instance.GroupName(), new_key.db_values.data(), true, false);
  if (ResultCode result = held.Resume()) return result;
  new_key.wholes = WholesOfKey(*instance.group);
  PutKeyIntoFields(instance, old_key, true);

  ResultCode result = held.Resume();
  if (!result) result = ReadDelayedDetails(instance);
  if (!result) result = held.Resume();
  if (!result)
    result = instance.HasDeletedList() ? ListOldKey(instance, held, new_key)
                                       : DuplicateUnderNewKey(instance, held, new_key);
  if (!result || held.Resume() != kSuccess) return result;

  const bool was_announced = instance.state == kLineDeleted;
  ChangeLineState(instance, kLineChanged);
  PutKeyIntoFields(instance, new_key, false);
  if (was_announced && held.Number()) {
    // The line is not tracked during the event: a handler that asks for its state would start the same
    // failure again.
    const FieldsInUse untracked(instance);
    GinstRaiseLineEventV(instance, kEventLinesReset);
  }
  return result;
}

bool CanTake(const _GrpInstS& instance, uint32_t state) {
  if (instance.IsVertical()) return state <= kLineChanged;
  return instance.current_line != 0 &&
         state <= (instance.Has(kGinstKeepsDeletedLines) ? kLineDeleted : kLineInserted);
}

// Returns whether the current line is a new one. One that was read is not, whatever is left of its values.
bool CurrentLineIsNew(const _GrpInstS& instance) {
  return !instance.IsDbBound() ||
         (instance.state == kLineInserted && !instance.new_lines.contains(CurrentBookmark(instance)));
}

}  // namespace

// ---- Counters

void CountEdit(_GrpInstS& instance) {
  for (_GrpInstS* each = &instance; each; each = each->father) ++each->edits;
}

void GinstAddChildModifiedV(_GrpInstS& instance, int32_t lines) {
  if (lines > 0) CountEdit(instance);
  for (_GrpInstS* ancestor = instance.father; ancestor; ancestor = ancestor->father)
    ancestor->modified_descendants += lines;
}

void CountLines(_GrpInstS& instance, uint32_t state, int32_t lines) {
  if (state == kLineUnchanged || state > kLineDeleted) return;
  uint32_t* const counters[] = {&instance.changed_lines, &instance.inserted_lines, &instance.deleted_lines};
  uint32_t& counter = *counters[state - kLineChanged];
  if (int64_t{counter} + lines < 0) return ReportAndBreak(kOverflow, kCounterBelowZero);
  counter += lines;
  GinstAddChildModifiedV(instance, lines);
  if (state == kLineDeleted && instance.rowset) ++instance.rowset->changes;
}

void SetLineCounters(_GrpInstS& instance, uint32_t changed, uint32_t inserted, uint32_t deleted) {
  CountLines(instance, kLineChanged, static_cast<int32_t>(changed - instance.changed_lines));
  CountLines(instance, kLineInserted, static_cast<int32_t>(inserted - instance.inserted_lines));
  CountLines(instance, kLineDeleted, static_cast<int32_t>(deleted - instance.deleted_lines));
}

void ChangeLineState(_GrpInstS& instance, uint32_t state) {
  if (state == instance.state) return;
  CountLines(instance, std::exchange(instance.state, state), -1);
  CountLines(instance, state, +1);
  if (state != kLineInserted && instance.IsHorizontal()) instance.new_lines.erase(CurrentBookmark(instance));
  if (state == kLineUnchanged) instance.read_values.erase(CurrentBookmark(instance));
  Expect(VinstSetStateF(instance.Storage(), instance.StoredLine(), state), kStateNotWritten);
}

void ChangeStateOfLine(_GrpInstS& list, uint32_t line, uint32_t state) {
  if (line == list.current_line) return ChangeLineState(list, state);
  CountLines(list, VinstGetStateU(*list.rowset, line), -1);
  CountLines(list, state, +1);
  Expect(VinstSetStateF(*list.rowset, line, state), kStateNotWritten);
}

ResultCode StoreAsDeleted(_GrpInstS& list) {
  const HeldLine held(list);
  FldGrpExCnvAllValToDbValF(list.GroupName(), 0, true);
  if (ResultCode result = held.Resume()) return result;
  ChangeLineState(list, kLineDeleted);
  return StoreCurrentLine(list);
}

// ---- Keys and tracking

uint32_t ScriptEventMask(uint32_t wanted) {
  constexpr uint32_t kEventOfBit[] = {
      kEventFldDbToValue,         kEventFldAnswerChanged,    kEventGrpBeforeDbToValue,
      kEventGrpAfterDbToValue,    kEventGrpBeforeValueToDb,  kEventGrpAfterValueToDb,
      kEventBeforeAddFetchedLine, kEventAfterAddFetchedLine, kEventFldValueToDb};
  uint32_t mask = 0;
  for (uint32_t bit = 0; bit < std::size(kEventOfBit); ++bit) {
    if (wanted >> bit & 1 && SptIsEventEnabledB(kEventOfBit[bit])) mask |= 1 << bit;
  }
  return mask;
}

void CopyKeyInFields(_GrpInstS& instance, LineKey& key) {
  uint8_t* to = key.db_values.data();
  bool is_cut = false;
  for (const _FldS& field : FieldsOf(instance.group, kOnlyKeys)) {
    to = std::ranges::copy(field.DbValue().Bytes(), to).out;
    is_cut |= field.stored.whole() != nullptr;
  }
  key.wholes = is_cut ? WholesOfKey(*instance.group) : std::vector<LineKey::Whole>();
}

void RememberKey(_GrpInstS& instance, bool key_events) {
  if (!instance.KeepsOldKey() || instance.group->GetNbOfPrimKeyFldU() == 0) return;
  const FieldsInUse held(instance);
  WalkFields(*instance.group, kOnlyKeys, [&](_FldS& field) {
    Expect(FldExCnvValToDbValF(&field, key_events, true), kKeyNotConverted);
    return kSuccess;
  });
  if (held.Resume() == kSuccess) CopyKeyInFields(instance, OldKeyOf(instance));
}

void ForgetRow(KXGrp& group) {
  for (_FldS& field : FieldsOf(&group)) {
    if (field.stored.IsOfRow()) field.stored.LeaveRow();
  }
}

void PutKeyIntoFields(_GrpInstS& instance, LineKey key, bool unchanged) {
  key.db_values.resize(OldKeyOf(instance).db_values.size());
  const FieldsInUse held(instance);
  const SuppressedLineEvents suppressed(instance);
  FldGrpSetPrimKeyValFromBufF(instance.GroupName(), key.db_values.data(), unchanged);
  if (held.Resume() == kSuccess) PutWholesOfKey(*instance.group, key.wholes);
}

bool HoldsOtherKey(_GrpInstS& instance, const LineKey& key, bool key_events) {
  const InstanceRef alive(instance);
  if (FldCmpPrimKeyF(instance.GroupName(), key.db_values.data(), key_events) != 0) return true;
  return alive && WholesOfKey(*instance.group) != key.wholes;
}

ResultCode TrackLine(_GrpInstS& instance, bool key_events) {
  if (!instance.IsActive() || !instance.HasCurrentLine() || !instance.IsDbBound()) return kSuccess;
  if (instance.IsHorizontal() && instance.state == kLineDeleted) return LoadCurrentLine(instance, false);
  if (FieldsInUse::Hold(instance)) return kSuccess;
  const InstanceRef alive(instance);
  const uint32_t state_before = instance.state;
  ResultCode result = kSuccess;
  NoteChangedValues(instance);  // also for a handler of the next conversion, which may save the record
  if (MayChangeKey(instance)) {
    if (KeyHasChanged(instance, key_events) && alive && instance.IsActive() && MayChangeKey(instance))
      result = SplitLine(instance);
    if (!alive) return kBadHandle;
    if (!instance.IsActive() || !instance.HasCurrentLine()) return result;
  }

  NoteChangedValues(instance);
  GinstCheckConsistencyV(&instance, CheckSource::kTrack, instance.state != state_before);
  return result;
}

void GinstTrackActiveLineF(_GrpInstS* instance, bool key_events) {
  if (IsInstance(instance)) TrackLine(*instance, key_events);
}

ResultCode SettleLines(_GrpInstS& instance) {
  const InstanceRef alive(instance);
  _GrpInstS* active = instance.group->GetActiveGInstH();
  const ResultCode result = active ? TrackLine(*active, ScriptsWantKeyEvents()) : kSuccess;
  return alive && result != kBadHandle ? result : alive.Check();
}

// ---- Setting and asking

ResultCode GinstExSetLineStateF(_GrpInstS* instance, uint32_t state, bool key_events, bool track) {
  if (!IsInstance(instance)) return kBadHandle;
  if (!CanTake(*instance, state)) return kBadParameter;
  if (!instance->IsDbBound()) return kSuccess;
  TemporarySelection selection(*instance);
  if (selection.failure()) return selection.failure();
  if (ResultCode result = track ? TrackLine(*instance, key_events) : kSuccess) return result;
  if (ResultCode result = selection.Resume()) return result;
  if (!instance->HasCurrentLine()) return kBadParameter;

  const InstanceRef alive(instance);
  if (state == kLineDeleted) {
    if (ResultCode result = StoreAsDeleted(*instance)) return result;
  }
  ChangeLineState(*instance, state);
  if (state == kLineUnchanged) FldGrpSetAllStateToOldStateV(instance->GroupName());
  if (state <= (instance->IsVertical() ? kLineUnchanged : kLineChanged)) RememberKey(*instance, key_events);
  selection.End();
  GinstCheckConsistencyV(alive.Get(), CheckSource::kSetState);
  return alive.Check();
}

ResultCode GinstSetLineStateF(_GrpInstS* instance, uint32_t state) {
  return GinstExSetLineStateF(instance, state, ScriptsWantKeyEvents(), true);
}

uint32_t GinstExGetLineStateU(_GrpInstS* instance, bool track) {
  if (!IsInstance(instance) || !instance->IsDbBound() || !instance->HasCurrentLine()) return kLineUnchanged;
  const InstanceRef alive(instance);
  const TemporarySelection selection(*instance);
  if (track && !selection.failure()) TrackLine(*instance, ScriptsWantKeyEvents());
  GinstCheckConsistencyV(alive.Get(), CheckSource::kLineState);
  return alive && instance->HasCurrentLine() ? instance->state : kLineUnchanged;
}

uint32_t GinstGetLineStateU(_GrpInstS* instance) { return GinstExGetLineStateU(instance, true); }

uint32_t GinstGetThisLineStateU(_GrpInstS* instance, uint32_t line) {
  if (!IsInstance(instance)) return kNoLineState;
  if (instance->IsVertical()) return GinstGetLineStateU(instance);
  if (line == 0) line = instance->current_line;
  if (!instance->HasLine(line)) return kNoLineState;
  if (instance->IsActive() && line == instance->current_line) return GinstGetLineStateU(instance);
  return VinstGetStateU(*instance->rowset, line);
}

ResultCode GinstResetChgStateF(_GrpInstS* instance) {
  if (!IsInstance(instance)) return kBadHandle;
  if (!instance->IsActive()) return kInstanceNotSelected;
  instance->changed_since_reset = false;
  return FldGrpSetFlagOfAllFldF(instance->GroupName(), kUserFlagChanged, false);
}

bool GinstIsLineEmptyB(_GrpInstS* instance) {
  if (!IsInstance(instance) || instance->IsVertical()) return false;
  const TemporarySelection selection(*instance);
  return !selection.failure() && CurrentLineIsNew(*instance) && FldGrpHasOnlyDefValB(instance->GroupName());
}

ResultCode GinstSetLineEmptyF(_GrpInstS* instance, bool empty) {
  if (!IsInstance(instance)) return kBadHandle;
  if (instance->IsVertical()) return kBadParameter;
  const TemporarySelection selection(*instance);
  if (selection.failure()) return selection.failure();
  GinstCheckConsistencyV(instance, CheckSource::kSetEmpty);
  if (!CurrentLineIsNew(*instance)) return empty ? kBadParameter : kSuccess;
  return FldGrpSetFlagOfAllFldF(instance->GroupName(), kUserFlagTyped, !empty);
}
