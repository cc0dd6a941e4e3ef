#include "rowsets/sql/saves.h"

#include <ranges>

#include "rowsets/cards/card.h"
#include "rowsets/lines/visiting.h"
#include "rowsets/sql/statements.h"
#include "zqkrnl/fldline.h"
#include "zqkrnl/fldval.h"

namespace rowsets {

namespace {

constexpr uint32_t At(uint16_t number) { return Place(Module::ginstdb, number); }
constexpr uint32_t kLineNotNoted = At(30), kLineNotBack = At(31);

using SavePointer = std::shared_ptr<Save>;

// ---- Noting

SavePointer NewSave(_GrpInstS& instance) {
  const auto save = std::make_shared<Save>();
  save->work = siblings::PresentWork(ConnectionOf(instance));
  if (instance.IsVertical()) save->former_key = OldKeyOf(instance);
  save->lacked_row = instance.lacks_row;
  save->layout = PresentLayoutOf(*instance.group);
  return save;
}

bool CanBeUndone(const Save& save) { return save.work && !save.work->is_committed && !save.work->is_lost; }

// The current one.
Save::Line& LineOf(const _GrpInstS& instance, Save& save) {
  return save.lines.try_emplace(CurrentBookmark(instance), Save::Line{instance.state}).first->second;
}

// By which it is found on the list of deleted lines, should it get there.
void NoteKey(_GrpInstS& instance, Save::Line& line) {
  if (line.state == kLineInserted && instance.HasDeletedList()) line.key = KeyInFields(instance);
}

void NoteDeletedLines(_GrpInstS& list, Save& save) {
  for (uint32_t line = 1; line <= list.line_count; ++line) {
    if (StateOfLine(list, line) != kLineDeleted || (list.sent && !IsRowDeleted(list, line))) continue;
    Save::DeletedLine& deleted = save.deleted.emplace_back();
    deleted.bookmark = VinstGetLineBookmarkU(*list.rowset, line);
    Expect(VinstCopyPackedF(*list.rowset, line, deleted.data), kLineNotNoted);
  }
}

void NoteDeletedList(_GrpInstS& list, Save& save) {
  const uint32_t sent = list.sent ? CountDeletedRows(list) : list.deleted_lines;
  for (uint32_t entry = 1; entry <= sent; ++entry) {
    const uint8_t* line = WholeLineOf(list);
    if (GinstRetrieveDelLineF(&list, entry, WholeLineOf(list))) return;
    const std::span<const LineKey::Whole> wholes = WholesOfDeletedKey(list, entry);
    save.deleted.push_back({0, {line, line + list.whole_line.size()}, {wholes.begin(), wholes.end()}});
  }
}

void AddSentFields(Save& save, Save::Line& line, Save::Fields fields) {
  for (uint32_t field : line.sent ? *line.sent : Save::Fields()) {
    if (std::ranges::find(fields, field) == fields.end()) fields.push_back(field);
  }
  line.sent = &*save.field_sets.insert(std::move(fields)).first;
}

// Who saves one line after the other would leave thousands.
void JoinLastSaves(std::vector<SavePointer>& saves) {
  if (saves.size() < 2) return;
  const Save& last = *saves.back();
  Save& earlier = *saves[saves.size() - 2];
  if (last.work != earlier.work || last.work_of_master != earlier.work_of_master ||
      last.layout != earlier.layout || !last.new_lines.empty() || !last.deleted.empty())
    return;
  for (const auto& [bookmark, line] : last.lines) {
    const auto [known, is_new] = earlier.lines.try_emplace(bookmark, line);
    if (is_new) known->second.sent = nullptr;
    known->second.state = std::max(known->second.state, line.state);
    if (line.sent) AddSentFields(earlier, known->second, *line.sent);
  }
  saves.pop_back();
}

// ---- Returning

// By bookmarks: the lines that have taken the place of others.
using Successors = std::map<uint64_t, uint64_t>;
uint64_t SuccessorOf(uint64_t bookmark, const Successors& successors) {
  const auto found = successors.find(bookmark);
  return found == successors.end() ? bookmark : found->second;
}

template <class NewBookmark>
void Rename(Save& save, NewBookmark new_bookmark) {
  const auto rename = [&](auto& lines) {
    for (auto& [bookmark, line] : std::exchange(lines, {}))
      lines.emplace(new_bookmark(bookmark), std::move(line));
  };
  rename(save.lines);
  rename(save.new_lines);
  for (auto& [bookmark, line] : save.new_lines) line.deleted_half = new_bookmark(line.deleted_half);
  for (Save::DeletedLine& deleted : save.deleted) deleted.bookmark = new_bookmark(deleted.bookmark);
  for (uint64_t line : std::exchange(save.deleted_lines, {})) save.deleted_lines.insert(new_bookmark(line));
}

// The latest stamp goes first. One that a handler has replaced is his value, and stays.
void TakeBackStamps(const std::vector<Save::Stamp>& stamps) {
  for (const Save::Stamp& stamp : std::views::reverse(stamps)) {
    const _FldS* field = stamp.replaced.field();
    if (field && field->Value().Text() == stamp.text) stamp.replaced.PutBack();
  }
}

void SendAgain(const KXGrp& group, const Save::Fields* sent) {
  for (_FldS& field : FieldsOf(&group)) {
    if (sent && std::ranges::find(*sent, field.unique_id) != sent->end()) Apply(field, kEntered);
    if (field.stored.mark() != RowMark::kSent) continue;
    const bool is_typed = field.stored.IsTyped();
    field.stored.LeaveRow();
    if (is_typed) field.stored.Type();
  }
}

// Which is to be saved, with what handlers have written into it. A number that the database gave is no
// reason.
bool HoldsChangedValues(const KXGrp& group) {
  for (const _FldS& field : FieldsOf(&group, kSkipOutOfLine)) {
    if (field.state & kValChanged && !field.Has(kAttrAutoIncrement)) return true;
  }
  return false;
}

// It is in the fields.
void ReturnLine(_GrpInstS& instance, const Save& save, uint64_t bookmark, const Save::Line& line) {
  if (const auto stamps = save.stamps.find(bookmark); stamps != save.stamps.end())
    TakeBackStamps(stamps->second);
  SendAgain(*instance.group, line.sent);
  uint32_t state = instance.state;
  if (line.is_new_with_master) {
    if (!line.key.db_values.empty()) PutKeyIntoFields(instance, line.key, true);
    if (state == kLineInserted) state = HoldsChangedValues(*instance.group) ? kLineChanged : kLineUnchanged;
  }
  ChangeLineState(instance, std::max(state, line.state));
}

void ReturnRecord(_GrpInstS& record, const Save& save) {
  if (save.layout->IsThatOf(*record.group)) OldKeyOf(record) = save.former_key;
  record.lacks_row = save.lacked_row;
  const TemporarySelection selection(record);
  if (selection.failure()) return;
  for (const auto& [bookmark, line] : save.lines) ReturnLine(record, save, bookmark, line);
  if (record.sent) return;  // what is stored still tells what was read
  StoreCurrentLine(record);
  TrackLine(record, false);
}

// A new line that was deleted since, or has got another key, has no row. By now somebody else may have made
// one with its key, which must not go.
void ForgetDeletion(_GrpInstS& list, const LineKey& key) {
  for (uint32_t entry = list.deleted_lines; entry > 0; --entry) {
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

// Whatever key it has got since the reset, there is no row under the one before.
void ForgetRowOfNewLine(_GrpInstS& list, uint64_t present, uint64_t bookmark, const LineKey& key) {
  if (!list.sent) list.new_lines.erase(present);
  if (list.HasDeletedList()) {
    const bool is_left = !list.sent || !GinstGetLineIndexFromBookmarkU(&list, present);
    if (is_left && !key.db_values.empty()) ForgetDeletion(list, key);
    return;
  }
  const uint32_t line = GinstGetLineIndexFromBookmarkU(&list, bookmark);
  if (line && StateOfLine(list, line) == kLineDeleted && !LoadLine(list, line, false))
    RemoveCurrentLine(list, line);
}

void ReturnLines(_GrpInstS& list, Save& save) {
  const TemporarySelection selection(list);
  if (selection.failure() || GinstSaveActiveLineF(&list)) return;
  const HeldLine current(list);
  Successors with_new_key;  // since then. They go on with the row
  for (const auto& [bookmark, line] : list.new_lines) with_new_key.emplace(line.deleted_half, bookmark);
  for (_GrpInstS::NewLines former = std::exchange(save.new_lines, {}); const auto& [bookmark, line] : former)
    save.new_lines[SuccessorOf(bookmark, with_new_key)] = line;
  for (const auto& [bookmark, noted] : save.lines) {
    const uint64_t present = SuccessorOf(bookmark, with_new_key);
    if (noted.state == kLineInserted) ForgetRowOfNewLine(list, present, bookmark, noted.key);
    const uint32_t line = GinstGetLineIndexFromBookmarkU(&list, present);
    if (line == 0 || !Expect(LoadLine(list, line, false), kLineNotBack)) continue;
    ReturnLine(list, save, bookmark, noted);
    Expect(StoreCurrentLine(list), kLineNotBack);
  }
  const uint32_t line = current.Number();
  line || current.bookmark() == 0 ? LoadLine(list, line, false)
                                  : ReturnToLine(list, std::min(1u, list.line_count));
}

// Answers its new bookmark, or 0.
uint64_t ReturnDeletedLine(_GrpInstS& list, const Save::DeletedLine& deleted) {
  if (list.HasDeletedList()) {
    if (GinstAddDelLineToListF(&list, deleted.data.data())) return 0;
    if (!deleted.wholes.empty()) list.deleted_wholes.push_back({list.deleted_lines, deleted.wholes});
    return 0;
  }
  if (GinstGetLineIndexFromBookmarkU(&list, deleted.bookmark)) return 0;  // another line was saved alone
  // Its details were dropped with it. They are read again when it is deleted.
  if (!Expect(VinstAppendPackedF(*list.rowset, deleted.data, {.state = kLineDeleted}), kLineNotBack))
    return 0;
  ++list.line_count;
  CountLines(list, kLineDeleted, +1);
  return VinstGetLineBookmarkU(*list.rowset, list.line_count);
}

void ReturnList(_GrpInstS& list, Save& save) {
  const InstanceRef living(list);
  ReturnLines(list, save);
  if (!living || save.layout->fields != PresentLayoutOf(*list.group)->fields) return;  // other keys by now
  Successors returned;
  for (const Save::DeletedLine& deleted : save.deleted) {
    if (const uint64_t bookmark = ReturnDeletedLine(list, deleted)) returned[deleted.bookmark] = bookmark;
  }
  if (!returned.empty()) {
    const auto new_bookmark = [&](uint64_t bookmark) { return SuccessorOf(bookmark, returned); };
    Rename(save, new_bookmark);
    for (const SavePointer& earlier : list.unsettled_saves) Rename(*earlier, new_bookmark);
  }
  for (const auto& [bookmark, line] : save.new_lines) {
    const uint32_t number = GinstGetLineIndexFromBookmarkU(&list, bookmark);
    if (number && StateOfLine(list, number) == kLineInserted)  // else it was deleted since
      list.new_lines[bookmark] = line;
  }
}

// The deleted halves stand for the rows again.
void ForgetMoves(_GrpInstS& list) {
  std::erase_if(list.new_lines, [](const auto& line) { return !line.second.IsRenumbered(); });
  for (auto& [bookmark, line] : list.new_lines) {
    line.key = line.read;
    // One that was saved alone is gone.
    line.is_own = line.deleted_half && !GinstGetLineIndexFromBookmarkU(&list, line.deleted_half);
  }
}

void Return(_GrpInstS& instance, Save& save) {
  const InstanceRef living(instance);
  const FrozenLineEvents frozen(&instance, kFreezeBoth);
  instance.IsVertical() ? ReturnRecord(instance, save) : ReturnList(instance, save);
  if (living) ForgetMoves(instance);
}

// Details may lie in another database.
bool ShareConnection(const _GrpInstS& top) {
  for (const _CardGrpS& detail : cards::TreeOf(top.card_group)) {
    if ((detail.connection ? detail.connection : DbDataConnH()) != ConnectionOf(top)) return false;
  }
  return true;
}

// Of a new line that was renumbered there and back. The details in another database fit it as they were.
bool HasFormerKey(const _GrpInstS& list, uint64_t line) {
  const auto row = list.new_lines.find(line);
  return row != list.new_lines.end() && row->second.read == row->second.key;
}

}  // namespace

// ---- Until the reset

void AwaitReset(_GrpInstS& instance) {
  instance.sent = NewSave(instance);
  instance.known_setbacks = siblings::CountSetbacks(ConnectionOf(instance));
}

void NoteWork(_GrpInstS& instance) {
  if (instance.sent) instance.sent->work = siblings::PresentWork(ConnectionOf(instance));
}

void NoteLine(_GrpInstS& instance) {
  if (!instance.sent) return;
  Save::Line& line = LineOf(instance, *instance.sent);
  if (line.is_new_with_master && instance.group->GetAutoIncPKFldCountU() > 0 && line.key.db_values.empty())
    line.key = OldKeyOf(instance);
}

void NoteWrittenLine(_GrpInstS& instance) {
  if (!instance.sent) return;
  Save::Line& line = LineOf(instance, *instance.sent);
  line.is_written = true;
  line.has_later_values = false;
  NoteKey(instance, line);
}

const Save::Line* FindNotedLine(const _GrpInstS& instance, uint64_t bookmark) {
  if (!instance.sent) return nullptr;
  const auto line = instance.sent->lines.find(bookmark);
  return line == instance.sent->lines.end() ? nullptr : &line->second;
}

void CountAsNew(_GrpInstS& instance) {
  if (!instance.IsDbBound()) return;
  Save& save = *instance.sent;
  if (instance.father && !HasFormerKey(*instance.father, instance.father_bookmark))
    save.work_of_master = siblings::PresentWork(ConnectionOf(*instance.father));
  if (instance.IsVertical()) {
    save.lines.try_emplace(0, Save::Line{instance.state}).first->second.is_new_with_master = true;
    instance.lacks_row = true;
    return ChangeLineState(instance, kLineInserted);
  }
  save.new_lines.merge(instance.new_lines);
  instance.new_lines.clear();
  save.deletions = instance.deleted_lines;
  const uint64_t edits = instance.edits;
  for (uint32_t line = 1; line <= instance.line_count; ++line) {
    const uint32_t state = StateOfLine(instance, line);
    if (state == kLineInserted) continue;
    const uint64_t bookmark = VinstGetLineBookmarkU(*instance.rowset, line);
    if (state == kLineDeleted) {
      save.deleted_lines.insert(bookmark);
    } else {
      save.lines.try_emplace(bookmark, Save::Line{state}).first->second.is_new_with_master = true;
      ChangeStateOfLine(instance, line, kLineInserted);
    }
  }
  // Nobody has edited them.
  const uint64_t own = instance.edits - edits;
  for (_GrpInstS* each = &instance; each; each = each->father) each->edits -= own;
}

void ForgetSent(_GrpInstS& instance) {
  const SavePointer save = instance.sent;
  if (!save) return ForgetMoves(instance);
  const InstanceRef living(instance);
  Return(instance, *save);
  if (!living) return;
  instance.sent.reset();
  std::erase(instance.unsettled_saves, save);  // a handler of its reset has taken it back
}

void ForgetSentTree(_GrpInstS& top) {
  const InstanceRef living(top);
  ForgetSent(top);
  if (!living) return;
  for (const InstanceRef& child : ChildrenOfAllLines(top)) {
    if (child) ForgetSentTree(*child.Get());
  }
}

// ---- Behind it

void NoteUnsettledSave(_GrpInstS& instance) {
  for (_GrpInstS* top = &instance; top; top = top->father) {
    if (top->ghost) top->ghost->distrusts_row_marks = true;  // it shows the rows as they were before
  }
  std::vector<SavePointer>& saves = instance.unsettled_saves;
  if (!saves.empty() && saves.back()->work->is_committed) saves.clear();
  const SavePointer save = instance.sent ? instance.sent : NewSave(instance);
  if (!CanBeUndone(*save)) return;
  JoinLastSaves(saves);
  saves.push_back(save);
  save->stamps.clear();
  if (instance.IsVertical()) return;
  save->layout = PresentLayoutOf(*instance.group);
  for (const auto& [bookmark, line] : instance.new_lines) {
    if (line.IsRenumbered() && line.is_own) save->new_lines.try_emplace(bookmark, line);
  }
  if (instance.deleted_lines > 0)
    instance.HasDeletedList() ? NoteDeletedList(instance, *save) : NoteDeletedLines(instance, *save);
}

void NoteSentLine(_GrpInstS& instance) {
  const SavePointer save = instance.unsettled_saves.empty() ? nullptr : instance.unsettled_saves.back();
  if (!save || !CanBeUndone(*save) || (instance.sent && instance.sent != save)) return;
  const TemporarySelection selection(instance);
  if (selection.failure()) return;
  Save::Line& line = LineOf(instance, *save);
  // A handler may have given it another key meanwhile.
  if (!std::exchange(line.is_new_with_master, false)) line.state = std::max(line.state, instance.state);
  NoteKey(instance, line);
  Save::Fields sent;
  for (const _FldS& field : FieldsOf(instance.group)) {
    if (field.stored.mark() == RowMark::kSent) sent.push_back(field.unique_id);
  }
  AddSentFields(*save, line, std::move(sent));
}

void CopySaves(const _GrpInstS& source, _GrpInstS& target,
               const std::function<uint64_t(uint64_t bookmark)>& counterpart) {
  constexpr uint64_t kGone = uint64_t{1} << 63;  // no line of the target has such a bookmark
  const auto copy = [&](const Save& from) {
    const auto save = std::make_shared<Save>(from);
    Rename(*save, [&](uint64_t bookmark) {
      const uint64_t line = bookmark ? counterpart(bookmark) : 0;
      return line || !bookmark ? line : bookmark | kGone;
    });
    for (auto& [bookmark, line] : save->lines) {
      if (line.sent) line.sent = &*save->field_sets.find(*line.sent);
      line.is_written = false;
    }
    save->stamps.clear();
    save->edits = 0;
    return save;
  };
  target.known_setbacks = source.known_setbacks;
  for (const SavePointer& save : source.unsettled_saves) {
    if (!save->work->is_committed) target.unsettled_saves.push_back(copy(*save));
  }
  if (source.sent && source.IsHorizontal()) target.sent = copy(*source.sent);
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
  while (living && !top.unsettled_saves.empty() && top.unsettled_saves.back()->work->is_lost) {
    const SavePointer save = top.unsettled_saves.back();
    top.unsettled_saves.pop_back();
    Return(top, *save);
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
