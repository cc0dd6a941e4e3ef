// New lines: empty ones, the fields as they are, duplicates, and copies from another instance.
//
// A new line gets its place first, as an inserted one without values, so that every handler finds a list that
// is whole. It is stored with its final state when its values stand; when that fails it is taken back.
#include <optional>

#include "rowsets/lines/visiting.h"
#include "zqkrnl/fldcnv.h"
#include "zqkrnl/flddefault.h"
#include "zqkrnl/fldval.h"

using namespace siblings;

namespace {

constexpr uint32_t At(uint16_t number) { return Place(Module::GINST, number); }
constexpr uint32_t kBadState = At(80), kChildrenNotCopied = At(81);

ResultCode CheckNewLine(const _GrpInstS* instance, uint32_t state, bool may_be_deleted) {
  if (!IsInstance(instance)) return kBadHandle;
  if (instance->IsVertical()) return kBadParameter;
  if (state <= (may_be_deleted && instance->Has(kGinstKeepsDeletedLines) ? kLineDeleted : kLineInserted))
    return kSuccess;
  ReportAndBreak(kBadParameter, kBadState);
  return kBadParameter;
}

// Makes the place of a new line, which is the current one then and has no children. The fields stay as they
// are.
ResultCode MakePlace(_GrpInstS& instance, uint32_t line) {
  const uint32_t state = instance.IsDbBound() ? kLineInserted : kLineUnchanged;
  if (ResultCode result = VinstInsGrpValF(*instance.rowset, line, {state}, false)) return result;
  ++instance.line_count;
  instance.current_line = line;
  instance.state = state;
  instance.ghost_bookmark = 0;
  std::fill_n(instance.children, instance.child_count, nullptr);
  CountLines(instance, state, +1);
  return kSuccess;
}

// Removes a new line that could not be completed, and returns the failure.
ResultCode TakeBack(_GrpInstS& instance, const HeldLine& added, const HeldLine& former, ResultCode failure) {
  if (added.Resume() == kSuccess) GinstDelCurLineChildrenV(instance, false);
  if (added.Resume() != kSuccess) return failure;
  const uint32_t next = former.Number();
  RemoveCurrentLine(instance, next > instance.current_line ? next - 1 : next);
  return failure;
}

ResultCode CompleteLine(_GrpInstS& instance, const HeldLine& added, uint32_t state, bool store) {
  if (ResultCode result = added.Resume()) return result;
  RememberKey(instance);
  if (ResultCode result = added.Resume()) return result;
  if (instance.IsDbBound()) ChangeLineState(instance, state);
  if (ResultCode result = store || state == kLineDeleted ? StoreCurrentLine(instance) : kSuccess)
    return result;
  instance.changed_since_reset = true;
  return kSuccess;
}

// Tells handlers and sinks of a new line. `notice` may be 0: then the sinks are not told.
ResultCode AnnounceLine(_GrpInstS& instance, const HeldLine& added, uint32_t notice, bool redraw,
                        CheckSource source) {
  const InstanceRef alive(instance);
  RaiseLineEditEvent(instance, kEventAfterAddLine, added.Number());
  if (notice && alive) NotifySinks(instance, notice);
  if (redraw && alive) GinstRedrawValV(instance);
  if (const uint32_t line = added.Number()) GinstRaiseLineEventV(instance, kEventLineInserted, line);
  GinstCheckConsistencyV(alive.Get(), source);
  if (alive) instance.added_line = added.bookmark();
  return alive.Check();
}

// ---- The steps before a new line. After each the instance is active.

ResultCode AskForLine(_GrpInstS& instance, bool validate, uint32_t notice, int64_t for_sinks) {
  const InstanceRef alive(instance);
  if (ResultCode result = validate && instance.current_line ? GinstValidCurLineF(&instance) : kSuccess)
    return result;
  if (ResultCode refusal = NotifySinks(instance, notice, for_sinks)) return refusal;
  return Reselect(alive);
}

ResultCode SaveLineToLeave(_GrpInstS& instance, bool key_events, bool validate) {
  const InstanceRef alive(instance);
  if (instance.current_line == 0) return StoreLineZero(instance);
  if (ResultCode result = GinstExSaveLineF(&instance, instance.current_line, key_events, validate, true))
    return result;
  return Reselect(alive);
}

// Raises the event before a line is inserted in front of the current one, which has been saved. What the
// handlers edit is saved, too.
ResultCode AnnounceInsertion(_GrpInstS& instance) {
  const HeldLine next(instance);
  RaiseLineEditEvent(instance, kEventBeforeAddLine, instance.current_line);
  if (ResultCode result = next.Resume()) return result;
  if (!instance.Has(kGinstLineEditEvents) && instance.sinks.empty()) return kSuccess;
  if (ResultCode result = GinstSaveActiveLineF(&instance)) return result;
  if (ResultCode result = Reselect(InstanceRef(instance))) return result;
  return instance.current_line ? kSuccess : kNotFound;
}

// ---- Empty lines

ResultCode ApplyDefaults(_GrpInstS& instance, const HeldLine& added) {
  if (ResultCode result = added.Resume()) return result;
  const FieldsInUse in_use(instance);
  const SuppressedLineEvents suppressed(instance);
  // The fields still stand for the line before: for what its row holds, and for what somebody has entered
  // there.
  for (_FldS& field : FieldsOf(instance.group)) {
    field.stored.Write();
    Apply(field, kOfNewLine);
  }
  FldGrpApplyAllDefValF(instance.GroupName(), nullptr, false);
  if (ResultCode result = added.Resume()) return result;
  FldGrpSetAllDbValValidStateF(instance.GroupName(), false);
  return kSuccess;
}

ResultCode AddEmptyLine(_GrpInstS& instance, uint32_t line, uint32_t state, bool with_children) {
  const HeldLine former(instance);
  if (ResultCode result = MakePlace(instance, line)) return result;
  const HeldLine added(instance);
  ResultCode result = with_children ? GinstCreateLineChildrenF(instance) : kSuccess;
  if (!result) result = ApplyDefaults(instance, added);
  if (!result) result = CompleteLine(instance, added, state, true);
  return result ? TakeBack(instance, added, former, result) : kSuccess;
}

// ---- The fields as a line

// Appends the fields as a line. The instance is active, and they are no line of it yet. After a failure they
// hold its current line.
ResultCode AppendFields(_GrpInstS& instance, uint32_t state, uint32_t flags) {
  const InstanceRef alive(instance);
  const HeldLine former(instance);
  if (ResultCode result = MakePlace(instance, instance.line_count + 1)) {
    if (alive) LoadCurrentLine(instance, false);
    return result;
  }
  const HeldLine added(instance);
  ForgetRow(*instance.group);
  RaiseLineEditEvent(instance, kEventBeforeAddLine, instance.current_line);
  ResultCode result = added.Resume();
  if (!result && flags & kAppendAsUnchanged) {
    FldGrpSetAllValChgStateF(instance.GroupName(), false);
    FldGrpSetAllValidFlagF(instance.GroupName(), true);
  }
  if (!result) result = CompleteLine(instance, added, state, flags & kAppendPacked);
  if (result) return TakeBack(instance, added, former, result);
  DisownChildren(ChildrenOfLine(instance, 0));  // they were read for a line that had no row yet
  if (flags & kAppendWithChildren && GinstCreateLineChildrenF(instance) == kOutOfMemory)
    return TakeBack(instance, added, former, kOutOfMemory);
  return alive.Check();
}

// ---- Duplicates

// Gives the current line, which has no children yet, copies of those of the line after it.
ResultCode CopyChildrenOfNextLine(_GrpInstS& instance, const HeldLine& added, bool same_rows) {
  if (instance.child_count == 0) return kSuccess;
  std::vector<_GrpInstS*> originals(instance.child_count);
  if (ResultCode result = VinstGetExtraF(*instance.rowset, instance.current_line + 1, originals.data()))
    return result;
  const ResultCode result = GinstCopyLineChildrenF(originals.data(), instance, same_rows, true);
  if (!added.Number()) return result ? result : kNotFound;
  ExpectUnlessGone(result, kChildrenNotCopied);
  for (const InstanceRef& child : ChildrenOfLine(instance, 0)) {
    if (child && !result) GinstExSelGInstF(child.Get(), true, false);
  }
  return result;
}

ResultCode AddDuplicate(_GrpInstS& instance, const LineKey* new_key) {
  const HeldLine source(instance);
  const LineKey old_key = new_key ? OldKeyOf(instance) : LineKey();
  void* wrappers[kDsetWrapperKinds] = {};
  VinstGetLineWrappersF(*instance.rowset, instance.current_line, wrappers);
  if (ResultCode result = MakePlace(instance, instance.current_line)) return result;
  VinstSetLineWrappersF(*instance.rowset, instance.current_line, wrappers);

  const HeldLine added(instance);
  ResultCode result = CopyChildrenOfNextLine(instance, added, new_key);
  if (!result) result = added.Resume();
  if (!result && new_key) {
    NoteNewKey(instance, source.bookmark(), old_key);
    PutKeyIntoFields(instance, *new_key, false);
  }
  if (!result) result = CompleteLine(instance, added, kLineInserted, true);
  return result ? TakeBack(instance, added, source, result) : kSuccess;
}

// ---- Copies from another instance

void MarkCopiedFields(KXGrp& group, uint32_t options, const std::vector<uint32_t>& former_states) {
  if (options & kCopyAsValid) FldGrpSetAllValidFlagF(group.GetNamePsz(), true);
  if (options & kCopyAsUnchanged) FldGrpSetAllValChgStateF(group.GetNamePsz(), false);
  if (options & kCopyAsUnchanged || !(options & kCopyMergingState) ||
      former_states.size() != group.GetNbOfFldU())
    return;
  auto former = former_states.begin();
  for (_FldS& field : FieldsOf(&group)) {
    field.state = (field.state | (*former & kValChanged)) & (*former | ~kValValid);
    ++former;
  }
}

// Copies the current line of the source into that of the destination, which is active and saved.
ResultCode CopyIntoCurrentLine(_GrpInstS& source, _GrpInstS& destination, uint32_t options,
                               bool same_card_group, bool redraw_children) {
  const HeldLine held(destination);
  ForgetMovedRow(destination, held.bookmark());
  std::vector<uint32_t> former_states;
  for (const _FldS& field : FieldsOf(destination.group)) former_states.push_back(field.state);
  std::vector<_GrpInstS*> children(source.children, source.children + source.child_count);
  void* wrappers[kDsetWrapperKinds] = {};
  const bool has_wrappers = source.rowset && destination.rowset &&
                            VinstGetLineWrappersF(*source.rowset, source.current_line, wrappers) == kSuccess;
  LineHeader header = {.children = source.IsVertical() ? nullptr : children.data()};
  if (ResultCode result = VinstExReadLineF(source.Storage(), source.StoredLine(), header, false))
    return result;
  ForgetRow(*destination.group);
  if (destination.IsHorizontal()) RememberKey(destination);  // a record stays that of its own row
  MarkCopiedFields(*destination.group, options, former_states);
  if (destination.IsVertical() && !(options & (kCopyAsUnchanged | kCopyMergingState)))
    FldGrpSetAllValChgStateF(destination.GroupName(), true);
  if (destination.IsHorizontal() && destination.IsDbBound()) ChangeLineState(destination, kLineInserted);
  if (ScriptEventMask(kRaiseFldAnswerChanged)) AnnounceLoadedFields(*destination.group);
  if (ResultCode result = held.Resume()) return result;
  if (destination.child_count > 0) {
    const FrozenLineEvents frozen(&destination, kFreezeBoth);
    if (ResultCode result = same_card_group
                                ? GinstCopyLineChildrenF(children.data(), destination, false, redraw_children)
                                : GinstRenewLineChildrenF(destination, redraw_children))
      return result;
  }
  if (ResultCode result = held.Resume()) return result;
  if (ResultCode result = StoreCurrentLine(destination)) return result;
  return has_wrappers ? VinstSetLineWrappersF(*destination.rowset, destination.current_line, wrappers)
                      : kSuccess;
}

}  // namespace

ResultCode GinstExInsEmptyLineF(_GrpInstS* instance, uint32_t state, bool redraw, bool validate,
                                int64_t for_sinks) {
  if (ResultCode result = CheckNewLine(instance, state, false)) return result;
  if (instance->current_line == 0) return kNotFound;
  const TemporarySelection selection(*instance);
  if (selection.failure()) return selection.failure();
  if (ResultCode result = AskForLine(*instance, validate, kViewBeforeInsert, for_sinks)) return result;
  if (ResultCode result = SaveLineToLeave(*instance, ScriptsWantKeyEvents(), validate)) return result;
  if (ResultCode result = AnnounceInsertion(*instance)) return result;
  if (ResultCode result = AddEmptyLine(*instance, instance->current_line, state, true)) return result;
  return AnnounceLine(*instance, HeldLine(*instance), kViewAfterInsert, redraw, CheckSource::kInsert);
}

ResultCode GinstInsEmptyLineF(_GrpInstS* instance, uint32_t state) {
  return GinstExInsEmptyLineF(instance, state, false, false, 0);
}

ResultCode GinstExAppendEmptyLineF(_GrpInstS* instance, uint32_t state, bool redraw, bool validate,
                                   int64_t for_sinks, bool with_children) {
  if (ResultCode result = CheckNewLine(instance, state, false)) return result;
  TemporarySelection selection(*instance);
  if (selection.failure()) return selection.failure();
  if (ResultCode result = AskForLine(*instance, validate, kViewBeforeAppend, for_sinks)) return result;
  if (ResultCode result = SettleLines(*instance)) return result;  // the event tells the number of the line
  RaiseLineEditEvent(*instance, kEventBeforeAddLine, instance->line_count + 1);
  if (ResultCode result = selection.Resume()) return result;
  if (ResultCode result = SaveLineToLeave(*instance, ScriptsWantKeyEvents(), false)) return result;
  if (ResultCode result = AddEmptyLine(*instance, instance->line_count + 1, kLineInserted, with_children))
    return result;
  return AnnounceLine(*instance, HeldLine(*instance), kViewAfterAppend, redraw, CheckSource::kAppendEmpty);
}

ResultCode GinstAppendEmptyLineF(_GrpInstS* instance, uint32_t state) {
  return GinstExAppendEmptyLineF(instance, state, false, false, 0, true);
}

ResultCode GinstExAppendLineF(_GrpInstS* instance, uint32_t state, uint32_t flags) {
  if (ResultCode result = CheckNewLine(instance, state, true)) return result;
  const InstanceRef alive(instance);
  std::optional<rowsets::KeptSelection> former(std::in_place,
                                               instance->IsActive() ? nullptr : instance->group);
  instance->group->SetActiveGInstV(instance);  // no swap: the fields hold the new line
  if (ResultCode result = AppendFields(*instance, state, flags)) return result;

  const HeldLine added(*instance);
  RaiseLineEditEvent(*instance, kEventAfterAddLine, instance->current_line);
  former.reset();
  if (flags & kAppendAndRedraw && alive) GinstRedrawValV(*instance);
  if (const uint32_t line = added.Number()) GinstRaiseLineEventV(*instance, kEventLineInserted, line);
  GinstCheckConsistencyV(alive.Get(), CheckSource::kAppend);
  if (alive) instance->added_line = added.bookmark();
  return alive.Check();
}

ResultCode GinstAppendLineF(_GrpInstS* instance, uint32_t state) {
  return GinstExAppendLineF(instance, state, kAppendPacked | kAppendWithChildren | kAppendAsUnchanged);
}

ResultCode GinstDupCurLineF(_GrpInstS& instance, const LineKey* new_key, bool validate) {
  if (instance.IsVertical()) return kBadParameter;
  if (instance.current_line == 0) return kNotFound;
  const TemporarySelection selection(instance);
  if (selection.failure()) return selection.failure();
  const HeldLine deleted_half(instance);

  ResultCode result = AskForLine(instance, validate, kViewBeforeDuplicate, validate);
  if (new_key) result = deleted_half.Resume();
  if (!result) result = SaveLineToLeave(instance, true, validate);
  if (!result) result = AnnounceInsertion(instance);
  if (!result && new_key) result = deleted_half.Resume();
  if (!result) result = AddDuplicate(instance, new_key);
  return result ? result
                : AnnounceLine(instance, HeldLine(instance), kViewAfterDuplicate, false,
                               CheckSource::kDuplicate);
}

ResultCode GinstDuplicateLineF(_GrpInstS* instance, bool validate) {
  if (!IsInstance(instance)) return kBadHandle;
  const InstanceRef alive(instance);
  const rowsets::KeptSelection kept_details(*instance);
  if (instance->current_line != 0) {
    if (ResultCode result = ReadDelayedDetails(*instance)) return result;
  }
  return alive ? GinstDupCurLineF(*instance, nullptr, validate) : kBadHandle;
}

ResultCode GinstCopyLineF(_GrpInstS* source, _GrpInstS* destination, uint32_t options, bool same_card_group,
                          bool redraw_children) {
  if (!IsInstance(source) || !IsInstance(destination)) return kBadHandle;
  if (source == destination || source->group != destination->group) return kBadParameter;
  if (same_card_group && source->card_group != destination->card_group) return kBadParameter;
  if (!source->HasCurrentLine() || !destination->HasCurrentLine()) return kNotFound;
  const InstanceRef from(source), to(destination);
  const rowsets::KeptSelection kept_details(source->IsActive() ? *source : *destination);
  if (ResultCode result = same_card_group ? ReadDelayedDetails(*source) : kSuccess) return result;
  if (!from || !to) return kBadHandle;
  TemporarySelection selection(*destination);
  if (selection.failure()) return selection.failure();
  if (ResultCode result = GinstSaveActiveLineF(destination)) return result;
  if (ResultCode result = selection.Resume(); result || !from) return result ? result : kBadHandle;
  if (!source->HasCurrentLine() || !destination->HasCurrentLine()) return kNotFound;

  const ResultCode result =
      CopyIntoCurrentLine(*source, *destination, options, same_card_group, redraw_children);
  if (result && to && destination->IsActive()) LoadCurrentLine(*destination);
  if (to) GinstRedrawValV(*destination);
  selection.End();
  if (to) GinstTriggerLineChangedV(destination, nullptr);
  return to ? result : kBadHandle;
}
