// Deleting lines. One that the database knows is remembered until it has been deleted there: as a compact
// line on the list of deleted lines, or in its place as kLineDeleted. One that it does not know leaves no
// trace.
#include "rowsets/cards/card.h"
#include "rowsets/lines/visiting.h"
#include "siblings/scripts.h"
#include "zqkrnl/fldcnv.h"
#include "zqkrnl/fldline.h"
#include "zqkrnl/fldval.h"

using namespace siblings;

namespace {

constexpr uint32_t At(uint16_t number) { return Place(Module::GINST, number); }
constexpr uint32_t kNotListed = At(90), kCountDiffers = At(91), kNotRetrieved = At(92), kWrongState = At(93),
                   kNotReset = At(94);

// Removes the current line with its children. The line after it becomes current.
ResultCode RemoveLineAndChildren(_GrpInstS& instance, bool delete_lines) {
  const InstanceRef alive(instance);
  const HeldLine held(instance);
  GinstDelCurLineChildrenV(instance, delete_lines);
  if (ResultCode result = held.Resume()) return result;
  if (ResultCode result = RemoveCurrentLine(instance, instance.current_line)) return result;
  if (instance.current_line && ScriptEventMask(kRaiseFldAnswerChanged)) AnnounceLoadedFields(*instance.group);
  return alive.Check();
}

ResultCode MarkCurrentLineDeleted(_GrpInstS& instance) {
  const HeldLine held(instance);
  PutKeyIntoFields(instance, OldKeyOf(instance), true);
  const ResultCode result = held.Resume();
  return result ? result : StoreAsDeleted(instance);
}

ResultCode SelectToDelete(_GrpInstS& instance, uint32_t line, uint32_t options = 0) {
  const HeldLine wanted(instance, GinstGetLineBookmarkP(&instance, line));
  if (ResultCode result = Reselect(InstanceRef(instance))) return result;
  if (ResultCode result = GinstExSelLineF(&instance, wanted.Number(), options, 0)) return result;
  return wanted.Resume();
}

// ---- All lines. The instance is active, and its events are frozen.

bool ScriptsHandle(const _GrpInstS& instance, uint32_t event) {
  return SptFindNextSptH(nullptr) ? SptIsSptAttachToGrpEventB(instance.GroupName(), event)
                                  : SptIsEventEnabledB(event);
}

ResultCode AnnounceDroppedLines(_GrpInstS& instance) {
  if (!instance.Has(kGinstLineEditEvents)) return kSuccess;
  if (!ScriptsHandle(instance, kEventAfterDeleteLine) && !ScriptsHandle(instance, kEventBeforeDeleteLine))
    return kSuccess;
  const InstanceRef alive(instance);
  for (uint32_t line = 1; alive && line <= instance.line_count; ++line) {
    const ResultCode selected = SelectToDelete(instance, line, kSelectReloading);
    if (selected == kNotFound) continue;  // a handler was faster
    if (selected) return selected;
    if (instance.state == kLineDeleted) continue;
    RaiseLineEditEvent(instance, kEventBeforeDeleteLine, line);
    if (alive) RaiseLineEditEvent(instance, kEventAfterDeleteLine, line);
  }
  return alive.Check();
}

ResultCode MarkAllLinesDeleted(_GrpInstS& instance) {
  for (uint32_t line = 1; line <= instance.line_count;) {
    if (ResultCode result = SelectToDelete(instance, line)) return result;
    if (instance.state == kLineDeleted) {
      ++line;
    } else if (ResultCode result = GinstDelCurLineV(instance, false)) {
      return result;
    }
  }
  return kSuccess;
}

// Puts all lines on the list of deleted lines. After a failure those that are on it leave the rowset, and the
// others stay as they are.
ResultCode ListAllLines(_GrpInstS& instance, bool redraw) {
  const InstanceRef alive(instance);
  uint32_t listed = 0;
  ResultCode result = kSuccess;
  while (!result && listed < instance.line_count) {
    result = SelectToDelete(instance, listed + 1);
    if (!result) result = GinstDelCurLineV(instance, false);
    if (result) break;
    DeleteInstances(ChildrenOfLine(instance, ++listed), true, redraw);
    result = alive.Check();
  }
  if (!result || Reselect(alive) != kSuccess) return result;
  if (instance.current_line > listed) StoreCurrentLine(instance);
  for (; listed > 0 && alive && instance.line_count > 0; --listed) {
    if (LoadLine(instance, 1, false) || RemoveCurrentLine(instance, 1)) break;
  }
  return result;
}

ResultCode DropAllLines(_GrpInstS& instance, bool delete_lines, bool redraw) {
  const InstanceRef alive(instance);
  GinstDelAllLineChildrenV(instance, delete_lines, redraw);
  if (ResultCode result = Reselect(alive)) return result;
  DisownChildren(ChildrenOfAllLines(instance));
  SetLineCounters(instance, 0, 0, instance.HasDeletedList() ? instance.deleted_lines : 0);
  instance.new_lines.clear();
  instance.line_count = instance.current_line = 0;
  instance.state = kLineUnchanged;
  instance.ghost_bookmark = 0;
  std::fill_n(instance.children, instance.child_count, nullptr);
  // The fields are stored as line 0 next. Whoever holds that line needs the values that it has.
  if (FieldsInUse::Hold(instance)) LoadLine(instance, 0, false);
  return VinstDelAllGrpValF(*instance.rowset);
}

ResultCode DeleteAllLines(_GrpInstS& instance, uint32_t mode, bool redraw) {
  const bool for_db = mode >= kDeleteLinesForDb && instance.IsDbBound();
  if (for_db && !instance.HasDeletedList()) return MarkAllLinesDeleted(instance);
  if (mode != kDropLinesSilently) {
    if (ResultCode result = for_db ? ListAllLines(instance, redraw) : AnnounceDroppedLines(instance))
      return result;
  }
  return DropAllLines(instance, mode != kDropLinesSilently, redraw);
}

// Blanks the fields of a list without lines, unless somebody holds its line 0: a save that is deleting the
// row of an earlier line still needs the key.
void BlankEmptyList(_GrpInstS& list, bool redraw) {
  if (!FieldsInUse::Hold(list)) {
    GinstClearGrpValV(list, redraw);
  } else if (list.IsActive()) {
    LoadLine(list, 0, false);
  }
}

// ---- Forgetting

ResultCode RemoveDeletedLines(_GrpInstS& instance) {
  TemporarySelection selection(instance);
  if (selection.failure()) return selection.failure();
  // A key that has just been edited leaves a deleted line, too, and the database still has its row.
  const HeldLine edited(instance);
  const uint32_t deleted_before = instance.deleted_lines;
  if (ResultCode result = SettleLines(instance)) return result;
  const bool has_edited = instance.deleted_lines > deleted_before;
  const auto is_done = [&](uint32_t line) {
    return VinstGetStateU(*instance.rowset, line) == kLineDeleted &&
           !(has_edited && line == edited.Number()) && (!instance.sent || IsRowDeleted(instance, line));
  };
  uint32_t current = instance.current_line;
  for (uint32_t line = 1; line <= instance.line_count && instance.deleted_lines > 0;) {
    if (!is_done(line)) {
      ++line;
      continue;
    }
    if (line < current) --current;
    {
      const SuppressedLineEvents suppressed(instance);  // a handler must not move on before the line is gone
      if (ResultCode result = SelectToDelete(instance, line)) return result;
    }
    if (ResultCode result = RemoveLineAndChildren(instance, true)) return result;
    instance.changed_since_reset = true;
  }
  if (instance.line_count > 0) return SelectToDelete(instance, std::clamp(current, 1u, instance.line_count));
  GinstClearGrpValV(instance, true);
  return selection.Resume();
}

// Removes the first `count` entries from the list of deleted lines.
ResultCode ShortenDeletedList(_GrpInstS& instance, uint32_t count) {
  if (count == instance.deleted_lines) {
    if (ResultCode result = DsetDelAllF(instance.deleted_list)) return result;
    instance.deleted_packing.repacked = 0;
  } else {
    if (ResultCode result = FollowLayoutOfDeletedLines(instance)) return result;
    for (uint32_t entry = 1; entry <= count; ++entry) {
      if (ResultCode result = DsetDelElemF(instance.deleted_list, 0)) return result;
    }
  }
  std::erase_if(instance.deleted_wholes, [&](const auto& wholes) { return wholes.entry <= count; });
  for (_GrpInstS::DeletedWholes& wholes : instance.deleted_wholes) wholes.entry -= count;
  CountLines(instance, kLineDeleted, -static_cast<int32_t>(count));
  return kSuccess;
}

void ResetList(_GrpInstS& instance, bool redraw, bool quiet) {
  instance.sent.reset();
  if (instance.line_count == 0 && instance.deleted_lines == 0) return;
  const InstanceRef alive(instance);
  const ResultCode result = GinstDelAllLineCoreF(instance, quiet ? kDropLinesSilently : kDropLines, redraw);
  if (alive) ExpectUnlessGone(result, kNotReset);
  if (alive) GinstEmptyDelLineListF(&instance);
  if (alive && instance.line_count == 0) GinstClearGrpValV(instance, redraw);
}

}  // namespace

// ---- The list of deleted lines

ResultCode GinstAddDelLineToListF(_GrpInstS* instance, const void* line) {
  if (!IsInstance(instance)) return kBadHandle;
  if (!instance->HasDeletedList() || !line) return kBadParameter;
  ResultCode result = FollowLayoutOfDeletedLines(*instance);
  void* work = DsetGetWorkBufP(instance->deleted_list);
  if (!result && !work) result = kOutOfMemory;
  if (!result) {
    const uint32_t size = FldGrpPackLineBufU(instance->GroupName(), line, work);
    result =
        DsetAddElemF(instance->deleted_list, size, DsetGetNbOfElemUl(instance->deleted_list), 0, nullptr);
  }
  if (result) {
    ReportAndBreak(kNotListed, u"GinstAddDelLineToListF, error on DsetAddElemF (%d)", {result});
    return kOutOfMemory;
  }
  CountLines(*instance, kLineDeleted, +1);
  GinstCheckConsistencyV(instance, CheckSource::kAddDeleted);
  return kSuccess;
}

std::span<const LineKey::Whole> WholesOfDeletedKey(const _GrpInstS& instance, uint32_t entry) {
  const auto found =
      std::ranges::lower_bound(instance.deleted_wholes, entry, {}, &_GrpInstS::DeletedWholes::entry);
  if (found == instance.deleted_wholes.end() || found->entry != entry) return {};
  return found->wholes;
}

ResultCode ListCurrentLineAsDeleted(_GrpInstS& instance) {
  uint8_t* line = WholeLineOf(instance);
  const LineKey& key = OldKeyOf(instance);
  FldCopyAllGrpFldToBufF(instance.GroupName(), line);
  FldGrpCopyPrimKeyBufToLineBufF(instance.GroupName(), key.db_values.data(), line);
  const ResultCode result = GinstAddDelLineToListF(&instance, line);
  if (!result && !key.wholes.empty()) instance.deleted_wholes.push_back({instance.deleted_lines, key.wholes});
  return result;
}

uint32_t GinstGetNbOfDelLineU(_GrpInstS* instance) {
  if (!IsInstance(instance) || instance->IsVertical() || !instance->IsDbBound()) return 0;
  if (!instance->HasDeletedList()) return instance->deleted_lines;
  const uint32_t listed = DsetGetNbOfElemUl(instance->deleted_list);
  if (listed != instance->deleted_lines)
    ReportAndBreak(kCountDiffers, u"GinstGetNbOfDelLineU, DsetGetNbOfElemUl (%d) != (%d)",
                   {listed, instance->deleted_lines});
  return listed;
}

ResultCode GinstRetrieveDelLineF(_GrpInstS* instance, uint32_t index, void* line) {
  if (!IsInstance(instance)) return kBadHandle;
  if (!instance->HasDeletedList() || !line) return kBadParameter;
  void* compact;
  ResultCode result = FollowLayoutOfDeletedLines(*instance);
  if (!result) result = DsetFindElemF(instance->deleted_list, index - 1, 0, &compact, nullptr);
  if (result) {
    ReportAndBreak(kNotRetrieved, u"GinstRetrieveDelLineF, error DsetFindElemF (%d), uIndex = %d",
                   {result, index});
    return result;
  }
  FldGrpUnpackLineBufV(instance->GroupName(), compact, line);
  return kSuccess;
}

ResultCode GinstReadDelLineF(_GrpInstS* instance, uint32_t index, void* line) {
  if (!IsInstance(instance)) return kBadHandle;
  void* const given = line;
  if (!line && instance->HasDeletedList()) line = WholeLineOf(*instance);
  if (ResultCode result = GinstRetrieveDelLineF(instance, index, line)) return result;
  if (!instance->IsActive() || instance->current_line != 0) {
    const ResultCode result = rowsets::SaveAndLeaveLine(*instance);
    return result ? result : GinstReadDelLineF(instance, index, given);
  }
  const auto* at = static_cast<const uint8_t*>(line);
  for (_FldS& field : FieldsOf(instance->group)) {
    const size_t size = field.DbValue().ByteSize();
    memcpy(field.db_value, std::exchange(at, at + size), size);
    FldSetDbValFetchedV(&field);
  }
  PutWholesOfKey(*instance->group, WholesOfDeletedKey(*instance, index));
  const FieldsInUse held(*instance);
  FldGrpCnvAllDbValToValF(instance->GroupName());
  return held.Resume();
}

ResultCode GinstEmptyDelLineListF(_GrpInstS* instance) {
  if (!IsInstance(instance)) return kBadHandle;
  if (instance->IsVertical()) return kBadParameter;
  if (!instance->AwaitsReset())
    std::erase_if(instance->new_lines, [](const auto& line) { return !line.second.is_own; });
  if (!instance->IsDbBound() || instance->deleted_lines == 0) return kSuccess;
  const uint32_t listed = instance->sent ? CountDeletedRows(*instance) : instance->deleted_lines;
  if (ResultCode result =
          instance->HasDeletedList() ? ShortenDeletedList(*instance, listed) : RemoveDeletedLines(*instance))
    return result;
  if (!IsInstance(instance)) return kBadHandle;
  GinstCheckConsistencyV(instance, CheckSource::kForgetDeleted);
  return kSuccess;
}

// ---- The current line

ResultCode RemoveCurrentLine(_GrpInstS& instance, uint32_t next) {
  DisownChildren(ChildrenOfLine(instance, 0));
  instance.new_lines.erase(CurrentBookmark(instance));
  if (ResultCode result = VinstDelLineF(*instance.rowset, instance.current_line)) return result;
  CountLines(instance, std::exchange(instance.state, kLineUnchanged), -1);
  --instance.line_count;
  instance.ghost_bookmark = 0;
  std::fill_n(instance.children, instance.child_count, nullptr);
  instance.current_line = std::min(std::max(next, 1u), instance.line_count);
  return instance.current_line ? LoadCurrentLine(instance, false) : kSuccess;
}

ResultCode GinstDelCurLineV(_GrpInstS& instance, bool remove) {
  if (instance.current_line == 0) return kNotFound;  // a handler has deleted it
  if (!Expect(instance.state == kLineDeleted ? kBadParameter : kSuccess, kWrongState)) return kBadParameter;
  const InstanceRef alive(instance);
  const HeldLine held(instance);
  RaiseLineEditEvent(instance, kEventBeforeDeleteLine, instance.current_line);
  if (ResultCode result = held.Resume()) return result;

  const uint32_t line = instance.current_line;
  const bool is_in_db = instance.IsDbBound() && HasRow(instance);
  if (const std::optional<LineKey> key = is_in_db ? KeyOfRow(instance) : std::nullopt)
    OldKeyOf(instance) = *key;
  const bool stays = is_in_db && instance.Has(kGinstKeepsDeletedLines);
  if (is_in_db) {
    if (ResultCode result = stays ? MarkCurrentLineDeleted(instance) : ListCurrentLineAsDeleted(instance))
      return result;
  }
  instance.changed_since_reset = true;
  // A line that leaves the list counts as new, so that no handler deletes its row once more.
  if (!stays && instance.IsDbBound()) {
    ChangeLineState(instance, kLineInserted);
    instance.new_lines.erase(held.bookmark());
  }
  if (!stays && (remove || instance.Has(kGinstKeepsDeletedLines))) {
    if (ResultCode result = RemoveLineAndChildren(instance, false)) return result;
  }
  GinstRaiseLineDeletedV(instance, line, held.bookmark(), !stays);
  if (alive) RaiseLineEditEvent(instance, kEventAfterDeleteLine, line);
  GinstCheckConsistencyV(alive.Get(), CheckSource::kDeleteCore);
  return alive.Check();
}

ResultCode GinstExDelLineF(_GrpInstS* instance, int64_t for_sinks, uint32_t announced) {
  if (!IsInstance(instance)) return kBadHandle;
  if (instance->IsVertical()) return kBadParameter;
  if (instance->current_line == 0) return kNotFound;
  const InstanceRef alive(instance);
  TemporarySelection selection(*instance);
  if (selection.failure()) return selection.failure();
  // An edited key splits the line now. Later, a handler that asks for the line's state would split it, and
  // its new half would be left.
  if (ResultCode result = SettleLines(*instance)) return result;
  if (ResultCode result = selection.Resume()) return result;
  if (instance->current_line == 0) return kNotFound;
  if (instance->state == kLineDeleted) return kBadParameter;

  if (announced == 0) announced = std::min(instance->current_line, instance->line_count - 1);
  const HeldLine held(*instance);
  ResultCode result = NotifySinks(*instance, kViewBeforeDelete, for_sinks, announced);
  if (!result) result = held.Resume();
  if (!result) result = instance->state == kLineDeleted ? kBadParameter : GinstDelCurLineV(*instance, true);
  if (!result && instance->line_count == 0) BlankEmptyList(*instance, false);
  selection.End();
  if (alive) NotifySinks(*instance, kViewAfterDelete, announced);
  if (alive) GinstRedrawValV(*instance);
  GinstCheckConsistencyV(alive.Get(), CheckSource::kDelete);
  return alive ? result : kBadHandle;
}

ResultCode GinstDelLineF(_GrpInstS* instance) { return GinstExDelLineF(instance, 0, 0); }

// ---- All lines

ResultCode GinstDelAllLineCoreF(_GrpInstS& instance, uint32_t mode, bool redraw) {
  if (instance.IsVertical()) return kBadParameter;
  const InstanceRef alive(instance);
  ResultCode result;
  {
    const FrozenLineEvents frozen(&instance, kFreezeBoth);
    TemporarySelection selection(instance);
    result = selection.failure();
    if (!result) result = SettleLines(instance);
    if (!result) result = selection.Resume();
    if (result) return result;
    const uint32_t lines_before = instance.line_count;
    instance.changed_since_reset = true;
    result = DeleteAllLines(instance, mode, redraw);
    if (alive && instance.line_count == 0 && result == kNotFound) result = kSuccess;  // handlers were faster
    if (alive && instance.line_count < lines_before) GinstRaiseLineEventV(instance, kEventLinesReset);
  }
  GinstCheckConsistencyV(alive.Get(), CheckSource::kDeleteAll);
  return alive ? result : kBadHandle;
}

ResultCode GinstDelAllLineF(_GrpInstS* instance, uint32_t mode) {
  if (!IsInstance(instance)) return kBadHandle;
  if (instance->IsVertical()) return kBadParameter;
  if (instance->line_count == 0) return kSuccess;
  const InstanceRef alive(instance);
  ResultCode result;
  {
    const FrozenLineEvents frozen(instance, kFreezeBoth);
    if (ResultCode refusal = NotifySinks(*instance, kViewBeforeDeleteAll)) return refusal;
    result = GinstDelAllLineCoreF(*instance, mode, true);
    if (alive && instance->line_count == 0) BlankEmptyList(*instance, true);
    if (alive) NotifySinks(*instance, kViewAfterDeleteAll);
  }
  return alive ? result : kBadHandle;
}

// ---- Emptying

void GinstResetLinesV(_GrpInstS& instance, bool redraw, bool quiet) {
  const InstanceRef alive(instance);
  instance.positions.clear();
  instance.unsettled_saves.clear();
  if (instance.IsHorizontal()) {
    ResetList(instance, redraw, quiet);
  } else if (const TemporarySelection selection(instance); !selection.failure()) {
    GinstClearGrpValV(instance, redraw);
    if (alive) GinstExSetLineStateF(&instance, kLineUnchanged, false, false);
    if (!alive) return;
    instance.read_values.clear();
    StoreCurrentLine(instance);  // or rowsets::KeepReadValues would find the former record
  }
  GinstCheckConsistencyV(alive.Get(), CheckSource::kReset);
}

void GinstEmptyTreeV(_GrpInstS& instance, bool own_lines, bool redraw, bool quiet) {
  const InstanceRef alive(instance);
  if (own_lines) GinstResetLinesV(instance, redraw, quiet);
  if (!alive || instance.IsHorizontal()) return;
  for (const InstanceRef& held : ChildrenOfLine(instance, 0)) {
    _GrpInstS* child = held.Get();
    if (child && child->card_group->settings.delayed) {
      DeleteInstances({held}, false, redraw);
    } else if (child) {
      if (own_lines) child->lacks_row = false;  // a new master has all its records
      GinstEmptyTreeV(*child, true, redraw, quiet);
    }
  }
  GinstCheckConsistencyV(alive.Get(), CheckSource::kEmptyTree);
}

ResultCode GinstEmptyGInstF(_GrpInstS* instance, bool own_lines, bool redraw) {
  if (!IsInstance(instance)) return kBadHandle;
  if (instance->IsHorizontal() && instance->line_count == 0 && instance->deleted_lines == 0 &&
      instance->unsettled_saves.empty())
    return kSuccess;
  const InstanceRef alive(instance);
  {
    const TemporarySelection selection(*instance, true);
    if (selection.failure()) return selection.failure();
    const FrozenLineEvents frozen(instance, kFreezeBoth);
    GinstEmptyTreeV(*instance, own_lines, redraw, false);
  }
  return alive.Check();
}
