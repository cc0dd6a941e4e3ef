// A save from its first statement to its reset. Its lines keep their states for so long, while the instance
// notes what was sent (_GrpInstS::Sent): another write does not do it again, a failed one leaves all as it
// was before, and the reset finds what handlers have changed since.
#include <ranges>

#include "rowsets/sql/statements.h"
#include "zqkrnl/fldval.h"

namespace rowsets {

namespace {

constexpr uint32_t kLineNotReturned = Place(Module::ginstdb, 32);

// Also of a record. The latest stamp goes first. One that a handler has replaced is his value, and stays.
void TakeBackStamps(_GrpInstS& instance) {
  const auto stamps = instance.sent->stamps.find(CurrentBookmark(instance));
  if (stamps == instance.sent->stamps.end()) return;
  for (const _GrpInstS::Sent::Stamp& stamp : std::views::reverse(stamps->second)) {
    const _FldS* field = stamp.replaced.field();
    if (field && field->Value().Text() == stamp.text) stamp.replaced.PutBack();
  }
}

// The line is in the fields. Its row is to get again what was sent.
void ReturnToFormerValues(_GrpInstS& list) {
  TakeBackStamps(list);
  for (_FldS& field : FieldsOf(list.group)) {
    if (field.stored.mark() == RowMark::kSent) field.stored.LeaveRow();
  }
  const auto key = list.sent->former_keys.find(CurrentBookmark(list));
  if (key != list.sent->former_keys.end()) PutKeyIntoFields(list, key->second, true);
}

// Which is to be saved, with what handlers have written into it. A number that the database gave is no
// reason.
bool HoldsChangedValues(const KXGrp& group) {
  for (const _FldS& field : FieldsOf(&group, kSkipOutOfLine)) {
    if (field.state & kValChanged && !field.Has(kAttrAutoIncrement)) return true;
  }
  return false;
}

void ReturnToFormerLines(_GrpInstS& list) {
  _GrpInstS::Sent& sent = *list.sent;
  for (uint32_t line = 1; !sent.former_states.empty() && line <= list.line_count; ++line) {
    const auto former = sent.former_states.find(VinstGetLineBookmarkU(*list.rowset, line));
    if (former != sent.former_states.end() && StateOfLine(list, line) == kLineInserted)
      ChangeStateOfLine(list, line, former->second);
  }
  if (!sent.former_rows.empty()) list.new_lines = std::move(sent.former_rows);
  const TemporarySelection selection(list);
  if (selection.failure() || GinstSaveActiveLineF(&list)) return;
  const HeldLine current(list);
  for (uint32_t line = 1; line <= list.line_count; ++line) {
    const bool was_sent = StateOfLine(list, line) == kLineChanged || StateOfLine(list, line) == kLineInserted;
    const auto former = sent.former_states.find(VinstGetLineBookmarkU(*list.rowset, line));
    if (!was_sent && former == sent.former_states.end()) continue;
    if (!Expect(LoadLine(list, line, false), kLineNotReturned)) continue;
    ReturnToFormerValues(list);
    if (former != sent.former_states.end() && former->second == kLineUnchanged && list.state <= kLineChanged)
      ChangeLineState(list, HoldsChangedValues(*list.group) ? kLineChanged : kLineUnchanged);
    Expect(StoreCurrentLine(list), kLineNotReturned);
  }
  Expect(LoadLine(list, current.Number(), false), kLineNotReturned);
}

// Of a new line that was renumbered there and back. The details in another database fit it as they were.
bool HasFormerKey(const _GrpInstS& list, uint64_t line) {
  const auto row = list.new_lines.find(line);
  return row != list.new_lines.end() && row->second.read == row->second.key;
}

}  // namespace

void AwaitReset(_GrpInstS& instance) {
  instance.sent.emplace();
  if (instance.IsVertical()) instance.sent->former_key = OldKeyOf(instance);
  instance.sent->lacked_row = instance.lacks_row;
  instance.known_setbacks = siblings::CountSetbacks(ConnectionOf(instance));
  NoteWork(instance);
}

void NoteWork(_GrpInstS& instance) {
  if (instance.sent) instance.sent->work = siblings::PresentWork(ConnectionOf(instance));
}

void CountAsNew(_GrpInstS& instance) {
  if (!instance.IsDbBound()) return;
  _GrpInstS::Sent& sent = *instance.sent;
  if (instance.father && !HasFormerKey(*instance.father, instance.father_bookmark))
    sent.work_of_master = siblings::PresentWork(ConnectionOf(*instance.father));
  if (instance.IsVertical()) {
    sent.former_states.try_emplace(0, instance.state);
    instance.lacks_row = true;
    return ChangeLineState(instance, kLineInserted);
  }
  if (sent.former_states.empty()) sent.former_rows = std::move(instance.new_lines);
  instance.new_lines.clear();
  sent.deletions = instance.deleted_lines;
  const uint64_t edits = instance.edits;
  for (uint32_t line = 1; line <= instance.line_count; ++line) {
    const uint32_t state = StateOfLine(instance, line);
    if (state == kLineInserted) continue;
    const uint64_t bookmark = VinstGetLineBookmarkU(*instance.rowset, line);
    if (state == kLineDeleted) {
      sent.deleted_lines.insert(bookmark);
    } else {
      sent.former_states.try_emplace(bookmark, state);
      ChangeStateOfLine(instance, line, kLineInserted);
    }
  }
  // Nobody has edited them.
  const uint64_t own = instance.edits - edits;
  for (_GrpInstS* each = &instance; each; each = each->father) each->edits -= own;
}

void ForgetSent(_GrpInstS& instance) {
  if (instance.sent && instance.IsVertical()) {
    if (const TemporarySelection selection(instance); !selection.failure()) {
      TakeBackStamps(instance);
      if (!instance.sent->former_keys.empty()) PutKeyIntoFields(instance, instance.sent->former_key, true);
    }
    OldKeyOf(instance) = instance.sent->former_key;
    instance.lacks_row = instance.sent->lacked_row;
    if (!instance.sent->former_states.empty())
      ChangeLineState(instance, instance.sent->former_states.begin()->second);
  } else if (instance.sent) {
    ReturnToFormerLines(instance);
  }
  instance.sent.reset();
  std::erase_if(instance.new_lines, [](const auto& line) { return !line.second.IsRenumbered(); });
  for (auto& [bookmark, line] : instance.new_lines) {
    line.key = line.read;
    // One that was saved alone is gone.
    line.is_own = line.deleted_half && !GinstGetLineIndexFromBookmarkU(&instance, line.deleted_half);
  }
}

void ForgetSentTree(_GrpInstS& top) {
  const InstanceRef living(top);
  ForgetSent(top);
  if (!living) return;
  for (const InstanceRef& child : ChildrenOfAllLines(top)) {
    if (child) ForgetSentTree(*child.Get());
  }
}

}  // namespace rowsets
