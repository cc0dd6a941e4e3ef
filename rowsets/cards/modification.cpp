// What was modified in a tree of instances, whether that was allowed, and the reset after a save.
//
// For each question the lines in the fields are tracked first; from there on the counters alone answer it,
// and tell a walk where to look and when to stop.
#include "rowsets/cards/registry.h"
#include "rowsets/lines/visiting.h"
#include "rowsets/sql/statements.h"
#include "siblings/trace.h"
#include "zqkrnl/fldcnv.h"
#include "zqkrnl/fldprop.h"
#include "zqkrnl/ginstmod.h"
#include "zqkrnl/prg.h"

using namespace cards;
using rowsets::StateOfLine;

namespace {

constexpr uint32_t kRowNotRead = Place(Module::GINST, 600);

// Tracks the current line of an active instance. Returns whether the instance still lives.
bool Track(_GrpInstS& instance) {
  if (!instance.IsActive()) return true;
  const InstanceRef living(instance);
  GinstTrackActiveLineF(&instance, ScriptsWantKeyEvents());
  return bool(living);
}

// Makes modified again what a rollback has taken back, before a question is answered. Returns false when the
// instance is gone.
bool KnowsSetbacks(_GrpInstS* instance) {
  if (!IsInstance(instance)) return false;
  const InstanceRef living(instance);
  rowsets::ReturnToUnsaved(*instance);
  return bool(living);
}

uint32_t ModifiedInTree(const _GrpInstS& instance) {
  return instance.ModifiedLines() + instance.modified_descendants;
}

bool IsOnEmptyNewLine(_GrpInstS& instance) {
  return instance.inserted_lines > 0 && instance.current_line != 0 &&
         StateOfLine(instance, instance.current_line) == kLineInserted && GinstIsLineEmptyB(&instance);
}

uint32_t CountEmptyNewLinesBelow(_GrpInstS& instance) {
  if (instance.modified_descendants == 0 || !instance.HasCurrentLine()) return 0;
  uint32_t count = 0;
  for (const InstanceRef& child : ChildrenOfLine(instance, 0)) {
    if (child) count += CountEmptyNewLinesBelow(*child.Get());
    if (!child || !IsOnEmptyNewLine(*child.Get()) || !child) continue;
    ++count;
    siblings::TraceWriteV(ChannelOf(InstanceChannel::kDirty), 1,
                          u"GroupInstance %h (%s) contains an empty line\n",
                          {child.Get(), child.Get()->GroupName()});
  }
  return count;
}

// Returns the children with modifications in their trees, of the lines whose state is `last_state` at most.
std::vector<InstanceRef> ModifiedChildren(_GrpInstS& instance, uint32_t last_state) {
  std::vector<InstanceRef> children;
  const uint32_t first = instance.IsVertical() ? 0 : 1;
  int64_t unseen = instance.modified_descendants;
  for (uint32_t line = first; line <= instance.line_count && unseen > 0; ++line) {
    for (uint32_t slot = 0; slot < instance.child_count; ++slot) {
      _GrpInstS* child = GinstGetChildSlotH(instance, line, slot);
      if (!child || ModifiedInTree(*child) == 0) continue;
      unseen -= ModifiedInTree(*child);
      if (instance.IsVertical() || StateOfLine(instance, line) <= last_state) children.emplace_back(child);
    }
  }
  return children;
}

// ---- Allowances

ResultCode CheckTree(_GrpInstS& instance) {
  const InstanceRef living(instance);
  if (!GinstIsGInstOrChildModifiedB(&instance)) return living.Check();
  if ((instance.inserted_lines > 0 && !GinstAllowInsertLineB(&instance)) ||
      (instance.deleted_lines > 0 && !GinstAllowDeleteLineB(&instance)) ||
      (instance.changed_lines > 0 && !GinstAllowChangeLineB(&instance))) {
    return kProtectionViolation;
  }
  for (const InstanceRef& child : ModifiedChildren(instance, kLineChanged)) {
    if (ResultCode result = child ? CheckTree(*child.Get()) : kSuccess) return result;
  }
  return kSuccess;
}

// ---- Resets

// Makes the db forms of changed values, with the events of FldGrpCnvAllValToDbValF. The other values have
// theirs already.
void ConvertChangedValues(_GrpInstS& list) {
  const InstanceRef living(list);
  PrgTriggerEventUl(kEventGrpBeforeValueToDb, list.GroupName(), nullptr);
  if (!living) return;
  WalkFields(*list.group, kSkipOutOfLine, [](_FldS& field) {
    const bool is_converted = (field.state & (kValChanged | kValDbValid)) == kValDbValid;
    return is_converted ? kSuccess : FldExCnvValToDbValF(&field, false, true);
  });
  if (living) PrgTriggerEventUl(kEventGrpAfterValueToDb, list.GroupName(), nullptr);
}

// Returns the state that the line in the fields gets from the reset. What handlers have changed or added
// since it was written is still to be saved.
uint32_t StateAfterReset(_GrpInstS& instance) {
  if (!instance.AwaitsReset()) return kLineUnchanged;
  const bool is_untouched = instance.IsHorizontal() && instance.state == kLineUnchanged &&
                            !FldGrpIsAnyValChgB(instance.GroupName());
  if (is_untouched) return kLineUnchanged;  // it was not sent, since it had nothing to save
  if (instance.state == kLineInserted && !HasRow(instance)) return kLineInserted;
  return rowsets::HoldsUnsentValues(instance) ? kLineChanged : kLineUnchanged;
}

// Returns the key that a handler has given the line since its row was written, or nothing. The fields get the
// key of the row.
std::optional<LineKey> TakeLaterKey(_GrpInstS& instance) {
  if (!instance.AwaitsReset() || !HasLaterKey(instance)) return std::nullopt;
  const LineKey later = KeyInFields(instance);
  PutKeyIntoFields(instance, *KeyOfRow(instance), true);
  return later;
}

// Gives a saved line another key. This is an edit: its row moves with the next save.
ResultCode EditKey(_GrpInstS& instance, const LineKey& key) {
  PutKeyIntoFields(instance, key, false);
  return TrackLine(instance, false);
}

ResultCode ResetLineInFields(_GrpInstS& instance, uint32_t new_state, bool key_events, bool track) {
  if (new_state == kLineInserted) return kSuccess;
  const InstanceRef living(instance);
  const std::optional<LineKey> later_key = TakeLaterKey(instance);
  if (!living) return kBadHandle;
  rowsets::NoteSentLine(instance);
  const ResultCode result = GinstExSetLineStateF(&instance, kLineUnchanged, key_events, track);
  if (result || !living || !instance.HasCurrentLine()) return result;
  if (new_state != kLineUnchanged) {
    for (_FldS& field : FieldsOf(instance.group)) {
      if (field.stored.mark() == RowMark::kNone) Apply(field, kEntered);
    }
    ChangeLineState(instance, new_state);
  }
  return later_key ? EditKey(instance, *later_key) : kSuccess;
}

// Resets one line of a list. Returns kNotFound when a handler has deleted it.
ResultCode ResetLine(_GrpInstS& list, const HeldLine& line) {
  ResultCode result = GinstExSelLineF(&list, line.Number(), 0, 0);
  if (result == kSuccess) result = line.Resume();
  if (result != kSuccess) return result;
  const uint32_t new_state = StateAfterReset(list);
  ConvertChangedValues(list);
  result = line.Resume();
  return result ? result : ResetLineInFields(list, new_state, false, false);
}

// Returns the bookmarks of the lines that are modified before the reset. What handlers edit during it stays
// modified, since nobody has written it.
std::vector<uint64_t> LinesToReset(_GrpInstS& list, bool spares_current) {
  std::vector<uint64_t> bookmarks;
  const uint32_t modified = list.changed_lines + list.inserted_lines - spares_current;
  for (uint32_t line = 1; bookmarks.size() < modified && line <= list.line_count; ++line) {
    const uint32_t state = StateOfLine(list, line);
    if ((state == kLineChanged || state == kLineInserted) && !(spares_current && line == list.current_line))
      bookmarks.push_back(VinstGetLineBookmarkU(*list.rowset, line));
  }
  return bookmarks;
}

ResultCode ResetList(_GrpInstS& list) {
  const InstanceRef living(list);
  const bool spares_current = IsOnEmptyNewLine(list);
  if (!living) return kBadHandle;
  const HeldLine current(list);
  ResultCode result = kSuccess;
  for (uint64_t bookmark : LinesToReset(list, spares_current)) {
    result = ResetLine(list, HeldLine(list, bookmark));
    if (result == kNotFound) result = kSuccess;
    if (result != kSuccess || !living) break;
  }
  if (const uint32_t line = current.Number(); line && line != list.current_line) {
    const ResultCode of_coming_back = GinstExSelLineF(&list, line, 0, 0);
    if (result == kSuccess) result = of_coming_back;
  }
  return result == kSuccess ? GinstEmptyDelLineListF(living.Get()) : result;
}

// Stores the current line after its save. From here on the stored line tells what its row holds
// (rowsets::KeepReadValues).
void StoreSavedLine(_GrpInstS& instance) {
  if (instance.IsActive() && instance.HasCurrentLine()) StoreCurrentLine(instance);
}

ResultCode ResetOwnLines(_GrpInstS& instance) {
  rowsets::NoteUnsettledSave(instance);
  const TemporarySelection selection(instance);
  if (selection.failure()) return selection.failure();
  const InstanceRef living(instance);
  const ResultCode result = instance.IsHorizontal()
                                ? ResetList(instance)
                                : ResetLineInFields(instance, StateAfterReset(instance), false, false);
  if (living) instance.sent.reset();
  if (living) StoreSavedLine(instance);
  return result;
}

// Resets an instance and all below it. What lies below deleted lines goes with them, but for those that were
// deleted since the save. After a save, an instance that awaits no reset had nothing to save: what handlers
// have done in it since waits for the next one.
ResultCode ResetTree(_GrpInstS& instance, bool is_saved) {
  if (!instance.IsDbBound()) return kSuccess;
  const InstanceRef living(instance);
  for (const InstanceRef& child : ModifiedChildren(instance, is_saved ? kLineDeleted : kLineInserted)) {
    if (ResultCode result = child ? ResetTree(*child.Get(), is_saved) : kSuccess) return result;
  }
  if (living && is_saved && !instance.AwaitsReset()) return kSuccess;
  const bool is_modified = GinstGetGInstStateU(living.Get()) != 0;
  if (!living) return kBadHandle;
  // A record that is inserted as a copy may have no modification.
  if (is_modified || (instance.sent && !instance.sent->lines.empty())) {
    if (ResultCode result = ResetOwnLines(instance)) return result;
  }
  if (!living) return kBadHandle;
  instance.sent.reset();
  instance.changed_since_reset = false;
  GinstCheckConsistencyV(&instance, CheckSource::kResetAllStates);
  return kSuccess;
}

// Removes a deleted line for good. It is made a new one first, the only kind that leaves no trace.
ResultCode DropCurrentLine(_GrpInstS& instance, bool key_events) {
  const InstanceRef living(instance);
  if (ResultCode result = GinstExSetLineStateF(&instance, kLineInserted, key_events, true)) return result;
  return GinstExDelLineF(living.Get(), 0, 0);
}

// Resets the lines whose rows the save of a single line has moved to their new keys: that line, and others
// that made room for it. Their deleted halves go. Returns kNotFound when the current line was one of these.
ResultCode ResetMovedRows(_GrpInstS& list) {
  if (!list.sent) return kSuccess;
  _GrpInstS::NewLines moved = list.new_lines;
  std::erase_if(
      moved, [&](const auto& line) { return !list.sent->deleted_lines.contains(line.second.deleted_half); });
  if (moved.empty()) return kSuccess;
  const InstanceRef living(list);
  const HeldLine current(list);
  for (const auto& [line, row] : moved) {
    const auto select = [&](uint64_t bookmark) {
      const uint32_t number = living ? GinstGetLineIndexFromBookmarkU(&list, bookmark) : 0;
      return number != 0 && GinstExSelLineF(&list, number, 0, 0) == kSuccess && living;
    };
    if (select(line)) {
      const std::optional<LineKey> later_key = TakeLaterKey(list);
      rowsets::NoteSentLine(list);
      GinstExSetLineStateF(&list, kLineChanged, false, false);
      if (later_key) EditKey(list, *later_key);
    }
    if (select(row.deleted_half) && list.state == kLineDeleted) DropCurrentLine(list, false);
  }
  const ResultCode result = current.Resume();
  const uint32_t line = result ? 0 : current.Number();
  return line && line != list.current_line ? GinstExSelLineF(&list, line, 0, 0) : result;
}

ResultCode ResetAll(_GrpInstS* instance, bool is_saved) {
  if (!IsInstance(instance)) return kBadHandle;
  ResultCode result = kBadHandle;
  {
    const FrozenLineEvents frozen(instance, kFreezeBoth);
    // The instance's own line is tracked before all below it, since a change of its key copies the details.
    if (Track(*instance) && TrackDescendants(*instance) == kSuccess) result = ResetTree(*instance, is_saved);
  }
  GinstCheckConsistencyV(instance, CheckSource::kResetLineState);
  return result;
}

ResultCode ResetCurrentLine(_GrpInstS& instance, bool with_children) {
  rowsets::NoteUnsettledSave(instance);
  const InstanceRef living(instance);
  const bool is_list = instance.IsHorizontal();
  const bool key_events = is_list && ScriptsWantKeyEvents();
  const uint32_t new_state = instance.IsActive() ? StateAfterReset(instance) : kLineUnchanged;
  const bool is_saved = instance.AwaitsReset();
  ResultCode result = kSuccess;
  const bool is_deleted = is_list && StateOfLine(instance, instance.current_line) == kLineDeleted;
  if (is_deleted && (!is_saved || IsRowDeleted(instance, instance.current_line))) {
    // A handler may have given the saved line another key, and its row has followed.
    const bool is_moved = std::ranges::any_of(instance.new_lines, [&](const auto& line) {
      return line.second.deleted_half == CurrentBookmark(instance) && line.second.key != line.second.read;
    });
    result = is_moved ? ResetMovedRows(instance) : DropCurrentLine(instance, key_events);
    if (is_moved && result == kNotFound) result = kSuccess;
    with_children = false;
  } else if (!is_deleted) {  // a line that a handler has deleted since the save stays as it is
    if (is_list) result = ResetMovedRows(instance);
    if (!result) result = ResetLineInFields(instance, new_state, key_events, is_list);
  }
  if (living) instance.sent.reset();
  if (living) StoreSavedLine(instance);
  if (result || !with_children || !living) return result ? result : living.Check();
  for (const InstanceRef& child : ChildrenOfLine(instance, 0)) {
    result = ResetAll(child.Get(), is_saved);
    if (result) return result;
  }
  return kSuccess;
}

ResultCode ResetSavedInTree(_GrpInstS& top) {
  if (top.AwaitsReset()) return ResetAll(&top, true);
  const InstanceRef living(top);
  for (const InstanceRef& child : ModifiedChildren(top, kLineInserted)) {
    if (ResultCode result = child ? ResetSavedInTree(*child.Get()) : kSuccess) return result;
  }
  return living.Check();
}

}  // namespace

ResultCode rowsets::SettleEarlierSave(_GrpInstS& top) {
  const InstanceRef living(top);
  ReturnToUnsaved(top);
  return living ? ResetSavedInTree(top) : kBadHandle;
}

bool cards::IsRecordChanged(_GrpInstS& record) {
  if (record.state == kLineInserted) return true;  // it is to be inserted with its master
  const bool is_active = record.IsActive();
  std::vector<_FldS*> fields;
  for (_FldS& field : FieldsOf(record.group, kSkipOutOfLine)) {
    if (is_active && IsToBeSaved(record, field.state)) return true;
    if (!is_active) fields.push_back(&field);
  }
  if (fields.empty()) return false;
  std::vector<uint32_t> states(fields.size());
  const ResultCode result =
      VinstLoadFldValF(record.Storage(), record.StoredLine(), fields, nullptr, states.data(), false);
  if (!Expect(result, kRowNotRead)) return true;  // rather one save too many
  return std::ranges::any_of(states, [&](uint32_t state) { return IsToBeSaved(record, state); });
}

bool cards::IsLeftOut(const _GrpInstS& record) {
  if (!record.IsVertical() || !record.father || record.modified_descendants > 0) return false;
  bool lacks_answer = false;
  for (_FldS& field : FieldsOf(record.group, kSkipOutOfLine)) {
    if (IsChangedByUser(field) || field.stored.IsOfRow()) return false;
    if (field.Has(kAttrKey)) continue;  // the key comes from its master
    const bool is_blank = FldIsValNullB(&field);
    if (!is_blank && !(field.state & kValProposed)) return false;
    lacks_answer |= is_blank && FldIsValRequiredB(&field);
  }
  return lacks_answer;
}

ResultCode cards::TrackDescendants(_GrpInstS& instance) {
  const InstanceRef living(instance);
  for (const _CardGrpS& card_group : TreeOf(instance.card_group)) {
    _GrpInstS* active = card_group.group ? card_group.group->GetActiveGInstH() : nullptr;
    const bool is_below = active && &card_group != instance.card_group && active->card_group == &card_group &&
                          active->card_instance == instance.card_instance;
    if (is_below) Track(*active);
    if (!living) return kBadHandle;
  }
  return kSuccess;
}

// ---- Questions

uint32_t GinstGetGInstStateU(_GrpInstS* instance) {
  if (!KnowsSetbacks(instance) || !instance->IsDbBound() || !Track(*instance)) return 0;
  const InstanceRef living(instance);
  const bool has_lone_empty_line = instance->inserted_lines == 1 && IsOnEmptyNewLine(*instance);
  if (!living) return 0;
  uint32_t state = 0;
  if (instance->changed_lines > 0) state |= kHasChangedLines;
  if (instance->inserted_lines > 0 && !has_lone_empty_line) state |= kHasInsertedLines;
  if (instance->deleted_lines > 0) state |= kHasDeletedLines;
  GinstCheckConsistencyV(instance, CheckSource::kInstanceState);
  return state;
}

bool GinstIsChildModifiedB(_GrpInstS* instance, bool without_empty_lines) {
  if (!KnowsSetbacks(instance) || TrackDescendants(*instance) != kSuccess) return false;
  const InstanceRef living(instance);
  const siblings::TraceChannel* channel = ChannelOf(InstanceChannel::kDirty);
  const uint32_t empty_lines =
      without_empty_lines || siblings::TraceIsEnabled(channel) ? CountEmptyNewLinesBelow(*instance) : 0;
  if (!living) return false;
  const bool is_modified = instance->modified_descendants != (without_empty_lines ? empty_lines : 0);
  siblings::TraceWriteV(channel, 1, u"Child of groupInstance %h (%s) is %sdirty. (%d upd/%d empty line(s)\n",
                        {instance, instance->GroupName(), is_modified ? u"" : u"not ",
                         instance->modified_descendants, empty_lines});
  return is_modified;
}

bool GinstIsLineChildModifiedB(_GrpInstS* instance, uint32_t line) {
  if (!KnowsSetbacks(instance) || TrackDescendants(*instance) != kSuccess) return false;
  if (instance->IsVertical()) line = 0;
  if (instance->modified_descendants == 0 || !instance->HasCurrentLine() || line > instance->line_count)
    return false;
  for (uint32_t slot = 0; slot < instance->child_count; ++slot) {
    const _GrpInstS* child = GinstGetChildSlotH(*instance, line, slot);
    if (child && ModifiedInTree(*child) > 0) return true;
  }
  return false;
}

bool GinstIsLineOrChildModifiedB(_GrpInstS* instance, uint32_t line) {
  if (!KnowsSetbacks(instance)) return false;
  if (instance->IsVertical()) return IsRecordChanged(*instance) || GinstIsLineChildModifiedB(instance, 0);
  const bool is_current = line == 0 || line == instance->current_line;
  if (is_current && !Track(*instance)) return false;
  if (line == 0) line = instance->current_line;
  if (!instance->HasLine(line)) return false;
  return StateOfLine(*instance, line) != kLineUnchanged || GinstIsLineChildModifiedB(instance, line);
}

bool GinstIsModifiedB(_GrpInstS* instance) { return GinstIsLineOrChildModifiedB(instance, 0); }

bool GinstIsGInstOrChildModifiedB(_GrpInstS* instance) {
  if (!KnowsSetbacks(instance)) return false;
  const bool has_own =
      instance->IsVertical() ? IsRecordChanged(*instance) : GinstGetGInstStateU(instance) != 0;
  return has_own || GinstIsChildModifiedB(instance, false);
}

bool GinstIsGInstChgSinceResetB(_GrpInstS* instance) {
  return IsInstance(instance) && Track(*instance) && instance->changed_since_reset;
}

ResultCode GinstCheckRestrictionF(_GrpInstS* instance) {
  if (!IsInstance(instance) || !Track(*instance)) return kBadHandle;
  if (ResultCode result = TrackDescendants(*instance)) return result;
  return CheckTree(*instance);
}

// ---- Resets

ResultCode GinstResetStateOfAllLineF(_GrpInstS* instance) {
  return ResetAll(instance, IsInstance(instance) && instance->AwaitsReset());
}

ResultCode GinstResetStateOfALineF(_GrpInstS* instance, bool with_children) {
  if (!IsInstance(instance)) return kBadHandle;
  if (!instance->HasCurrentLine()) return kSuccess;
  const InstanceRef living(instance);
  const ResultCode result = ResetCurrentLine(*instance, with_children);
  GinstCheckConsistencyV(living.Get(), CheckSource::kResetStatesBelow);
  return result;
}
