// Which row of the database is this line?
//
//   the line is                    its row
//   unchanged, changed, deleted    the one with its old key
//   new                            none, until its INSERT has run
//   new since its key was edited   none while its deleted half stands for the row. From the moment the DELETE
//                                  pass meets that half: the one that was read, then moved to the new key
//   a record                       the one with its old key, unless it lacks one
//
// The reset of a save makes new lines unchanged. When a save fails or is taken back, its rows are forgotten,
// and the halves stand for theirs again.
#include "rowsets/lines/visiting.h"
#include "rowsets/sql/saves.h"

namespace {

const _GrpInstS::NewLine* NewLineOf(const _GrpInstS& list) {
  const auto found = list.new_lines.find(CurrentBookmark(list));
  return found == list.new_lines.end() ? nullptr : &found->second;
}

}  // namespace

bool HasRow(const _GrpInstS& instance) {
  if (instance.IsVertical()) return !instance.lacks_row;
  if (instance.state != kLineInserted) return true;
  const _GrpInstS::NewLine* line = NewLineOf(instance);
  return line && line->is_own;
}

// Returns nothing for a record that has not been read: its old key is still blank.
std::optional<LineKey> KeyOfRow(_GrpInstS& instance) {
  if (!instance.KeepsOldKey() || instance.group->GetNbOfPrimKeyFldU() == 0) return std::nullopt;
  // This comes before `new_lines` is asked, since it empties that when the keys there no longer fit the
  // fields.
  const LineKey& old_key = OldKeyOf(instance);
  if (!HasRow(instance)) return std::nullopt;
  if (instance.IsHorizontal()) return instance.state == kLineInserted ? NewLineOf(instance)->key : old_key;
  const auto is_blank = [](uint8_t byte) { return byte == 0 || byte == kBlank; };
  return std::ranges::all_of(old_key.db_values, is_blank) ? std::nullopt : std::optional(old_key);
}

bool HasLaterKey(_GrpInstS& instance) {
  for (const _FldS& key : FieldsOf(instance.group, kOnlyKeys)) {
    if (key.stored.mark() == RowMark::kNone) return HasOtherKeyThanRow(instance);
  }
  return false;
}

bool HasOtherKeyThanRow(_GrpInstS& instance) {
  bool may_differ = instance.distrusts_row_marks;
  for (const _FldS& key : FieldsOf(instance.group, kOnlyKeys))
    may_differ |= key.stored.mark() != RowMark::kInRow;
  const std::optional<LineKey> key = may_differ ? KeyOfRow(instance) : std::nullopt;
  return key && HoldsOtherKey(instance, *key);
}

uint32_t CountDeletedRows(const _GrpInstS& list) {
  return list.sent ? std::min(list.sent->deletions, list.deleted_lines) : 0;
}

bool IsRowDeleted(const _GrpInstS& list, uint32_t line) {
  return list.sent && !list.sent->deleted_lines.empty() &&
         list.sent->deleted_lines.contains(VinstGetLineBookmarkU(*list.rowset, line));
}

void NoteNewKey(_GrpInstS& list, uint64_t deleted_half, const LineKey& read) {
  list.new_lines[CurrentBookmark(list)] = {read, read, deleted_half};
}

void NoteRow(_GrpInstS& instance) {
  if (instance.IsVertical()) {
    instance.lacks_row = false;
  } else if (instance.state == kLineInserted && instance.AwaitsReset()) {
    const LineKey& key = OldKeyOf(instance);
    _GrpInstS::NewLine& line = instance.new_lines[CurrentBookmark(instance)];
    line.key = key;
    line.is_own = true;
  }
}

// Forgets the row on the line itself or on the nearest master that is new. The masters above that one stay as
// they are, since all below a new line is inserted anyway.
void ForgetMovedRow(_GrpInstS& instance, uint64_t bookmark) {
  for (_GrpInstS* list = &instance; list; bookmark = list->father_bookmark, list = list->father) {
    const uint32_t line = list->IsHorizontal() ? GinstGetLineIndexFromBookmarkU(list, bookmark) : 0;
    if (line == 0 || rowsets::StateOfLine(*list, line) != kLineInserted) continue;
    const auto row = list->new_lines.find(bookmark);
    if (row != list->new_lines.end() && !row->second.is_own) list->new_lines.erase(row);
    return;
  }
}
