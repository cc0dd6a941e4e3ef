// Saves that can still be undone. Their lines count as unchanged already. When the work is taken back, by a
// commit that fails, by the host or by the database itself, the lines must become again what they were: the
// user still sees what he has saved, and saves it once more.
#include <optional>

#include "rowsets/cards/card.h"
#include "rowsets/lines/visiting.h"
#include "rowsets/sql/sql.h"
#include "siblings/database.h"
#include "zqkrnl/fldline.h"
#include "zqkrnl/fldval.h"

struct UnsettledSave {
  std::shared_ptr<const siblings::Work> work;
  bool marks_are_lost = false;               // all columns must be sent again
  std::shared_ptr<const LineLayout> layout;  // of the keys and of the lines' data
  // Of a list.
  struct Line {
    uint64_t bookmark;
    uint32_t state;
  };
  std::vector<Line> lines;
  struct DeletedLine {
    uint64_t bookmark = 0;  // 0 for an entry on the list of deleted lines
    std::vector<uint8_t> data = {};
    std::vector<LineKey::Whole> wholes = {};
  };
  std::vector<DeletedLine> deleted;
  std::vector<_GrpInstS::MovedRow> moved_rows;
  // Of a record.
  std::vector<FieldRef> sent_fields;
  std::optional<LineKey> former_key;
  bool lacks_row = false;
};

namespace rowsets {

namespace {

constexpr uint32_t At(uint16_t number) { return Place(Module::ginstdb, number); }
constexpr uint32_t kLineNotNoted = At(30), kLineNotBack = At(31);

_DbConnectS* ConnectionOf(const _GrpInstS& instance) {
  _DbConnectS* own = instance.card_group ? instance.card_group->connection : nullptr;
  return own ? own : DbDataConnH();
}

// ---- Noting

// The one that belongs to the present work, made when there is none yet. Null without such work.
UnsettledSave* SaveInPresentWork(_GrpInstS& instance) {
  const std::shared_ptr<const siblings::Work> work = siblings::PresentWork(ConnectionOf(instance));
  std::shared_ptr<UnsettledSave>& save = instance.unsettled_save;
  if (save && save->work != work) save.reset();
  if (!save && work) (save = std::make_shared<UnsettledSave>())->work = work;
  return save.get();
}

void NoteLine(_GrpInstS& list, uint32_t line, UnsettledSave& save) {
  const uint32_t state = StateOfLine(list, line);
  const uint64_t bookmark = VinstGetLineBookmarkU(*list.rowset, line);
  if (state == kLineDeleted) {
    UnsettledSave::DeletedLine& deleted = save.deleted.emplace_back(UnsettledSave::DeletedLine{bookmark});
    Expect(VinstCopyPackedF(*list.rowset, line, deleted.data), kLineNotNoted);
  } else if (state != kLineUnchanged) {
    // A line that was new at the first of two saves still is.
    const auto former = std::ranges::find(save.lines, bookmark, &UnsettledSave::Line::bookmark);
    if (former == save.lines.end()) save.lines.push_back({bookmark, state});
  }
}

void NoteDeletedList(_GrpInstS& list, UnsettledSave& save) {
  for (uint32_t entry = 1; entry <= list.deleted_lines; ++entry) {
    const uint8_t* line = WholeLineOf(list);
    if (GinstRetrieveDelLineF(&list, entry, WholeLineOf(list))) return;
    const std::span<const LineKey::Whole> wholes = WholesOfDeletedKey(list, entry);
    save.deleted.push_back({0, {line, line + list.whole_line.size()}, {wholes.begin(), wholes.end()}});
  }
}

void NoteList(_GrpInstS& list, UnsettledSave& save) {
  if (list.ModifiedLines() == 0) return;
  for (uint32_t line = 1; line <= list.line_count; ++line) NoteLine(list, line, save);
  if (list.HasDeletedList()) NoteDeletedList(list, save);
  save.marks_are_lost = true;
  save.layout = PresentLayoutOf(*list.group);
  for (const _GrpInstS::MovedRow& row : list.moved_rows) {
    if (std::ranges::find(save.moved_rows, row.line, &_GrpInstS::MovedRow::line) == save.moved_rows.end())
      save.moved_rows.push_back(row);
  }
}

void NoteRecord(_GrpInstS& record, UnsettledSave& save) {
  save.lacks_row |= record.lacks_row;
  const TemporarySelection selection(record);
  if (selection.failure()) return;
  for (_FldS& field : FieldsOf(record.group)) {
    if (field.row_mark == RowMark::kSent) save.sent_fields.emplace_back(&field);
  }
  save.marks_are_lost |= save.sent_fields.empty();
}

// ---- Returning

void SetState(_GrpInstS& list, uint32_t line, uint32_t state) {
  if (line == list.current_line) return ChangeLineState(list, state);
  const uint32_t former = VinstGetStateU(*list.rowset, line);
  if (!Expect(VinstSetStateF(*list.rowset, line, state), kLineNotBack)) return;
  CountLines(list, former, -1);
  CountLines(list, state, +1);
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
  for (_GrpInstS::MovedRow& row : save.moved_rows) {
    if (row.deleted_half == deleted.bookmark) row.deleted_half = bookmark;
  }
}

void ReturnList(_GrpInstS& list, UnsettledSave& save) {
  for (const UnsettledSave::Line& noted : save.lines) {
    const uint32_t line = GinstGetLineIndexFromBookmarkU(&list, noted.bookmark);
    if (line && StateOfLine(list, line) < noted.state) SetState(list, line, noted.state);
    // Whatever key it has got since then, there is no row under the one before.
    std::erase_if(list.moved_rows, [&](const auto& row) { return row.line == noted.bookmark; });
  }
  if (!save.layout || !save.layout->IsThatOf(*list.group)) return;  // the keys don't fit the fields any more
  for (UnsettledSave::DeletedLine& deleted : save.deleted) ReturnDeletedLine(list, save, deleted);
  for (_GrpInstS::MovedRow& row : save.moved_rows) {
    row.is_moved = false;
    list.moved_rows.push_back(row);
  }
}

void ReturnRecord(_GrpInstS& record, const UnsettledSave& save) {
  record.lacks_row |= save.lacks_row;
  if (save.former_key && save.layout->IsThatOf(*record.group)) record.old_key = *save.former_key;
  const TemporarySelection selection(record);
  if (selection.failure()) return;
  for (const FieldRef& field : save.sent_fields) {
    if (field) FldSetValChgStateF(field.Get(), true);
  }
  TrackLine(record, false);
}

}  // namespace

void NoteUnsettledSave(_GrpInstS& instance) {
  if (!SaveInPresentWork(instance)) return;
  const std::shared_ptr<UnsettledSave> save = instance.unsettled_save;
  instance.IsVertical() ? NoteRecord(instance, *save) : NoteList(instance, *save);
}

void NoteFormerKey(_GrpInstS& record, const LineKey& from) {
  UnsettledSave* save = SaveInPresentWork(record);
  if (!save || save->former_key) return;
  save->former_key = from;
  save->layout = PresentLayoutOf(*record.group);
}

void ReturnToUnsaved(_GrpInstS& top) {
  if (siblings::CountLostWorks(ConnectionOf(top)) == 0) return;
  const InstanceRef living(top);
  if (top.unsettled_save && top.unsettled_save->work->is_lost) {
    const std::shared_ptr<UnsettledSave> save = std::exchange(top.unsettled_save, nullptr);
    const FrozenLineEvents frozen(&top, kFreezeBoth);
    top.distrusts_row_marks |= save->marks_are_lost;
    top.IsVertical() ? ReturnRecord(top, *save) : ReturnList(top, *save);
  }
  if (!living) return;
  for (const InstanceRef& child : ChildrenOfAllLines(top)) {
    if (child) ReturnToUnsaved(*child.Get());
  }
}

}  // namespace rowsets
