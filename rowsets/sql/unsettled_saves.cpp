// Saves that can still be undone. Their lines count as unchanged already. When the work is taken back, by a
// commit that fails, by the host or by the database itself, the lines must become again what they were: the
// user still sees what he has saved, and saves it once more.
#include <functional>
#include <map>
#include <optional>
#include <set>

#include "rowsets/cards/card.h"
#include "rowsets/lines/visiting.h"
#include "rowsets/sql/moving.h"
#include "rowsets/sql/sql.h"
#include "siblings/database.h"
#include "zqkrnl/fldline.h"
#include "zqkrnl/fldval.h"

// The later one of two parts of a transaction, with a savepoint between them, knows the earlier one.
struct UnsettledSave {
  std::shared_ptr<const siblings::Work> work;
  // Where the row of their master was new, and all lines with it.
  std::shared_ptr<const siblings::Work> work_of_master;
  std::shared_ptr<UnsettledSave> earlier = nullptr;
  using Fields = std::vector<uint32_t>;  // their unique ids
  struct Line {
    uint32_t state = kLineUnchanged;
    const Fields* sent = nullptr;
    LineKey key = {};  // of a new one
  };
  std::map<uint64_t, Line> lines = {};  // by bookmark; a record has 0
  // Those of many lines are alike. Copies of the save share them, too.
  std::shared_ptr<std::set<Fields>> field_sets = std::make_shared<std::set<Fields>>();
  std::shared_ptr<const LineLayout> layout;  // of the keys and of the lines' data
  // Of a list.
  struct DeletedLine {
    uint64_t bookmark = 0;  // 0 for an entry on the list of deleted lines
    std::vector<uint8_t> data = {};
    std::vector<LineKey::Whole> wholes = {};
  };
  std::vector<DeletedLine> deleted;
  _GrpInstS::NewLines new_lines;  // those that are rows under the key that was read
  // Of a record.
  std::optional<LineKey> former_key;
  bool lacks_row = false;
};

namespace rowsets {

namespace {

constexpr uint32_t At(uint16_t number) { return Place(Module::ginstdb, number); }
constexpr uint32_t kLineNotNoted = At(30), kLineNotBack = At(31);

using SavePointer = std::shared_ptr<UnsettledSave>;

// ---- Noting

// That of the work in which the instance was written, made when there is none yet. Null when that work has
// ended.
SavePointer SaveInItsWork(_GrpInstS& instance) {
  SavePointer& save = instance.unsettled_save;
  if (save && save->work->is_committed) save.reset();
  const std::shared_ptr<const siblings::Work> work =
      instance.sent ? instance.sent->work : siblings::PresentWork(ConnectionOf(instance));
  if (!work || work->is_committed || work->is_lost) return nullptr;
  if (!save || save->work != work) {
    const auto next = std::make_shared<UnsettledSave>();
    next->work = work;
    next->earlier = std::exchange(save, next);
  }
  return save;
}

void NoteDeletedLines(_GrpInstS& list, UnsettledSave& save) {
  for (uint32_t line = 1; line <= list.line_count; ++line) {
    if (StateOfLine(list, line) != kLineDeleted) continue;
    const uint64_t bookmark = VinstGetLineBookmarkU(*list.rowset, line);
    const auto known = save.lines.find(bookmark);
    if (known != save.lines.end() && known->second.state == kLineInserted) continue;  // it never had a row
    if (std::ranges::find(save.deleted, bookmark, &UnsettledSave::DeletedLine::bookmark) !=
        save.deleted.end())
      continue;
    UnsettledSave::DeletedLine& deleted = save.deleted.emplace_back(UnsettledSave::DeletedLine{bookmark});
    Expect(VinstCopyPackedF(*list.rowset, line, deleted.data), kLineNotNoted);
  }
}

void NoteDeletedList(_GrpInstS& list, UnsettledSave& save) {
  const uint32_t sent = list.sent ? CountDeletedRows(list) : list.deleted_lines;
  for (uint32_t entry = 1; entry <= sent; ++entry) {
    const uint8_t* line = WholeLineOf(list);
    if (GinstRetrieveDelLineF(&list, entry, WholeLineOf(list))) return;
    const std::span<const LineKey::Whole> wholes = WholesOfDeletedKey(list, entry);
    save.deleted.push_back({0, {line, line + list.whole_line.size()}, {wholes.begin(), wholes.end()}});
  }
}

// A row that was made or moved in the same work before: what was noted of its line goes on with the new one.
void NoteRenumberedLine(uint64_t bookmark, const _GrpInstS::NewLine& line, UnsettledSave& save) {
  const uint64_t former = line.deleted_half ? line.deleted_half : bookmark;
  const auto known = save.lines.find(former);
  const bool had_row = known == save.lines.end() || known->second.state != kLineInserted;
  if (known != save.lines.end()) save.lines.try_emplace(bookmark, known->second);
  if (auto noted = save.new_lines.extract(former)) {
    noted.key() = bookmark;
    save.new_lines.insert(std::move(noted));
  } else if (had_row) {
    save.new_lines[bookmark] = line;
  }
}

// ---- Returning

void SendAgain(const KXGrp& group, const UnsettledSave::Fields& sent) {
  for (_FldS& field : FieldsOf(&group)) {
    if (std::ranges::find(sent, field.unique_id) != sent.end()) Apply(field, kEntered);
  }
}

void ReturnRecord(_GrpInstS& record, const UnsettledSave& save) {
  record.lacks_row |= save.lacks_row;
  if (save.former_key && save.layout->IsThatOf(*record.group)) record.old_key = *save.former_key;
  const TemporarySelection selection(record);
  if (selection.failure()) return;
  for (const auto& [bookmark, line] : save.lines) {
    SendAgain(*record.group, *line.sent);
    if (line.state == kLineInserted) ChangeLineState(record, kLineInserted);
  }
  StoreCurrentLine(record);
  TrackLine(record, false);
}

// The key of a line may have been edited since: then another one goes on with its row.
class PresentLines {
 public:
  explicit PresentLines(const _GrpInstS& list) {
    for (const auto& [bookmark, line] : list.new_lines) {
      if (line.deleted_half) by_half_[line.deleted_half] = bookmark;
    }
  }
  uint64_t Of(uint64_t bookmark) const {
    const auto found = by_half_.find(bookmark);
    return found == by_half_.end() ? bookmark : found->second;
  }

 private:
  std::map<uint64_t, uint64_t> by_half_;
};

// A new line that was deleted since, or has got another key, has no row. By now somebody else may have made
// one with its key, which must not go.
void ForgetDeletion(_GrpInstS& list, const LineKey& key) {
  for (uint32_t entry = 1; entry <= list.deleted_lines; ++entry) {
    uint8_t* line = WholeLineOf(list);
    if (GinstRetrieveDelLineF(&list, entry, line)) return;
    const std::vector<uint8_t> found(line, line + list.whole_line.size());
    FldGrpCopyPrimKeyBufToLineBufF(list.GroupName(), key.db_values.data(), line);
    if (!std::equal(found.begin(), found.end(), line) ||
        !std::ranges::equal(WholesOfDeletedKey(list, entry), key.wholes))
      continue;
    if (!Expect(DsetDelElemF(list.deleted_list, entry - 1), kLineNotBack)) return;
    std::erase_if(list.deleted_wholes, [&](const auto& wholes) { return wholes.entry == entry; });
    for (_GrpInstS::DeletedWholes& wholes : list.deleted_wholes) wholes.entry -= wholes.entry > entry;
    return CountLines(list, kLineDeleted, -1);
  }
}

void ReturnLines(_GrpInstS& list, UnsettledSave& save) {
  const TemporarySelection selection(list);
  if (selection.failure() || GinstSaveActiveLineF(&list)) return;
  const HeldLine current(list);
  const bool has_same_keys = save.layout && save.layout->IsThatOf(*list.group);
  const PresentLines present_lines(list);
  for (_GrpInstS::NewLines former = std::exchange(save.new_lines, {}); const auto& [bookmark, line] : former)
    save.new_lines[present_lines.Of(bookmark)] = line;
  for (const auto& [bookmark, noted] : save.lines) {
    const uint64_t present = present_lines.Of(bookmark);
    // Whatever key it has got since then, there is no row under the one before.
    if (noted.state == kLineInserted) {
      list.new_lines.erase(present);
      if (list.HasDeletedList() && has_same_keys) ForgetDeletion(list, noted.key);
      const uint32_t former = list.HasDeletedList() ? 0 : GinstGetLineIndexFromBookmarkU(&list, bookmark);
      if (former && StateOfLine(list, former) == kLineDeleted && !LoadLine(list, former, false))
        RemoveCurrentLine(list, former);
    }
    const uint32_t line = GinstGetLineIndexFromBookmarkU(&list, present);
    if (line == 0 || !Expect(LoadLine(list, line, false), kLineNotBack)) continue;
    SendAgain(*list.group, *noted.sent);
    if (list.state < noted.state) ChangeLineState(list, noted.state);
    Expect(StoreCurrentLine(list), kLineNotBack);
  }
  const uint32_t line = current.Number();
  line || current.bookmark() == 0 ? LoadLine(list, line, false)
                                  : ReturnToLine(list, std::min(1u, list.line_count));
}

void Rename(uint64_t former, uint64_t bookmark, UnsettledSave& save) {
  const auto rename = [&](auto& lines) {
    auto line = lines.extract(former);
    if (!line) return;
    line.key() = bookmark;
    lines.insert(std::move(line));
  };
  rename(save.lines);
  rename(save.new_lines);
  for (auto& [line, row] : save.new_lines) {
    if (row.deleted_half == former) row.deleted_half = bookmark;
  }
}

void ReturnDeletedLine(_GrpInstS& list, UnsettledSave& save, UnsettledSave::DeletedLine& deleted) {
  if (list.HasDeletedList()) {
    if (GinstAddDelLineToListF(&list, deleted.data.data())) return;
    if (!deleted.wholes.empty()) list.deleted_wholes.push_back({list.deleted_lines, deleted.wholes});
    return;
  }
  if (GinstGetLineIndexFromBookmarkU(&list, deleted.bookmark)) return;  // another line was saved alone
  // Its details were dropped with it. They are read again when it is deleted.
  if (!Expect(VinstAppendPackedF(*list.rowset, deleted.data, {.state = kLineDeleted}), kLineNotBack)) return;
  ++list.line_count;
  CountLines(list, kLineDeleted, +1);
  const uint64_t bookmark = VinstGetLineBookmarkU(*list.rowset, list.line_count);
  for (UnsettledSave* each = &save; each; each = each->earlier.get())
    Rename(deleted.bookmark, bookmark, *each);
}

void ReturnList(_GrpInstS& list, UnsettledSave& save) {
  const InstanceRef living(list);
  ReturnLines(list, save);
  if (!living || !save.layout) return;
  if (save.layout->fields != PresentLayoutOf(*list.group)->fields) return;  // the keys don't fit any more
  for (UnsettledSave::DeletedLine& deleted : save.deleted) ReturnDeletedLine(list, save, deleted);
  for (const auto& [bookmark, line] : save.new_lines) {
    const uint32_t number = GinstGetLineIndexFromBookmarkU(&list, bookmark);
    if (!number || StateOfLine(list, number) != kLineInserted) continue;  // it was deleted since
    // A half that was saved alone is gone.
    const bool is_own = line.deleted_half && !GinstGetLineIndexFromBookmarkU(&list, line.deleted_half);
    list.new_lines[bookmark] = {line.read, line.read, line.deleted_half, is_own};
  }
}

}  // namespace

void NoteUnsettledSave(_GrpInstS& instance) {
  for (_GrpInstS* top = &instance; top; top = top->father) {
    if (top->ghost) top->ghost->distrusts_row_marks = true;  // it shows the rows as they were before
  }
  const SavePointer save = SaveInItsWork(instance);
  if (!save) return;
  if (instance.sent && instance.sent->work_of_master) save->work_of_master = instance.sent->work_of_master;
  save->lacks_row |= instance.sent ? instance.sent->lacked_row : instance.lacks_row;
  save->layout = PresentLayoutOf(*instance.group);
  if (instance.IsVertical()) {
    if (instance.sent && !save->former_key) save->former_key = instance.sent->former_key;
    return;
  }
  const auto note = [&](const _GrpInstS::NewLines& lines) {
    for (const auto& [bookmark, line] : lines) {
      if (line.IsRenumbered()) NoteRenumberedLine(bookmark, line, *save);
    }
  };
  note(instance.new_lines);
  if (instance.sent) note(instance.sent->former_rows);
  if (instance.deleted_lines == 0) return;
  instance.HasDeletedList() ? NoteDeletedList(instance, *save) : NoteDeletedLines(instance, *save);
}

// Of the current line.
uint32_t StateBeforeSave(const _GrpInstS& instance) {
  if (!instance.sent) return instance.state;
  const auto former = instance.sent->former_states.find(CurrentBookmark(instance));
  return former == instance.sent->former_states.end() ? instance.state : former->second;
}

void NoteSentLine(_GrpInstS& instance) {
  const SavePointer save = SaveInItsWork(instance);
  if (!save) return;
  const TemporarySelection selection(instance);
  if (selection.failure()) return;
  UnsettledSave::Line& line = save->lines[CurrentBookmark(instance)];
  line.state = std::max(line.state, StateBeforeSave(instance));
  if (line.state == kLineInserted) line.key = KeyInFields(instance);
  UnsettledSave::Fields sent = line.sent ? *line.sent : UnsettledSave::Fields();
  for (const _FldS& field : FieldsOf(instance.group)) {
    if (field.stored.mark() == RowMark::kSent && std::ranges::find(sent, field.unique_id) == sent.end())
      sent.push_back(field.unique_id);
  }
  line.sent = &*save->field_sets->insert(std::move(sent)).first;
}

void CopyUnsettledSave(const _GrpInstS& source, _GrpInstS& target,
                       const std::function<uint64_t(uint64_t bookmark)>& counterpart) {
  constexpr uint64_t kGone = uint64_t{1} << 63;  // no line of the target has such a bookmark
  const auto renamed = [&](uint64_t bookmark) {
    const uint64_t copy = bookmark ? counterpart(bookmark) : 0;
    return copy || !bookmark ? copy : bookmark | kGone;
  };
  target.known_setbacks = source.known_setbacks;
  SavePointer* to = &target.unsettled_save;
  for (const UnsettledSave* from = source.unsettled_save.get(); from && !from->work->is_committed;
       from = from->earlier.get()) {
    *to = std::make_shared<UnsettledSave>(*from);
    UnsettledSave& save = **to;
    save.lines.clear();
    for (const auto& [bookmark, line] : from->lines) save.lines[renamed(bookmark)] = line;
    for (UnsettledSave::DeletedLine& deleted : save.deleted) deleted.bookmark = renamed(deleted.bookmark);
    save.new_lines.clear();
    for (auto [bookmark, line] : from->new_lines) {
      line.deleted_half = renamed(line.deleted_half);
      save.new_lines[renamed(bookmark)] = line;
    }
    to = &save.earlier;
  }
}

// Details may lie in another database.
bool ShareConnection(const _GrpInstS& top) {
  for (const _CardGrpS& detail : cards::TreeOf(top.card_group)) {
    if ((detail.connection ? detail.connection : DbDataConnH()) != ConnectionOf(top)) return false;
  }
  return true;
}

void CountLinesAsNew(_GrpInstS& details) {
  if (details.IsVertical()) {
    if (!HasRow(details)) return;
    details.lacks_row = true;
    return ChangeLineState(details, kLineInserted);
  }
  details.new_lines.clear();  // there is no row to move
  for (uint32_t line = 1; line <= details.line_count; ++line) {
    if (StateOfLine(details, line) != kLineDeleted) ChangeStateOfLine(details, line, kLineInserted);
  }
}

void ReturnToUnsaved(_GrpInstS& top) {
  const uint64_t setbacks = siblings::CountSetbacks(ConnectionOf(top));
  const bool has_setback = std::exchange(top.known_setbacks, setbacks) != setbacks;
  if (!has_setback && ShareConnection(top)) return;
  const InstanceRef living(top);
  const bool keeps_sent = !has_setback || (top.sent && top.sent->work && !top.sent->work->is_lost);
  if (!keeps_sent) ForgetSent(top);
  bool lacks_rows = false;  // in another database than its master, which has committed
  while (living && top.unsettled_save && top.unsettled_save->work->is_lost) {
    const SavePointer save = top.unsettled_save;
    top.unsettled_save = save->earlier;
    const FrozenLineEvents frozen(&top, kFreezeBoth);
    top.IsVertical() ? ReturnRecord(top, *save) : ReturnList(top, *save);
    if (living) top.read_values.clear();  // nobody knows what the rows hold
    lacks_rows |= save->work_of_master && !save->work_of_master->is_lost;
  }
  if (!living) return;
  if (lacks_rows) CountLinesAsNew(top);
  for (const InstanceRef& child : ChildrenOfAllLines(top)) {
    if (child) ReturnToUnsaved(*child.Get());
  }
}

}  // namespace rowsets
