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

Save::Line& CurrentLineOf(const _GrpInstS& instance, Save& save) {
  return save.lines.try_emplace(CurrentBookmark(instance), Save::Line{instance.state}).first->second;
}

// Notes the key that the row of the current line has got with the save. Should the line be deleted later, the
// list of deleted lines names it by that key.
void NoteKey(_GrpInstS& instance, Save::Line& line) {
  const bool has_new_row = line.state == kLineInserted || !line.former_key.db_values.empty();
  if (has_new_row && instance.HasDeletedList()) line.key = KeyInFields(instance);
}

// Returns the deleted lines that the reset is about to drop, where they stay in their places until then. A
// save that has reached only some of them knows which.
std::vector<uint32_t> FindLinesToDrop(_GrpInstS& list) {
  std::vector<uint32_t> lines;
  const auto add = [&](uint32_t line) {
    if (line != 0 && StateOfLine(list, line) == kLineDeleted) lines.push_back(line);
  };
  if (list.sent) {
    for (const uint64_t line : list.sent->deleted_lines) add(GinstGetLineIndexFromBookmarkU(&list, line));
    std::ranges::sort(lines);
  } else {
    for (uint32_t line = 1; line <= list.line_count; ++line) add(line);
  }
  return lines;
}

void NoteDeletedLines(_GrpInstS& list, Save& save) {
  for (const uint32_t line : FindLinesToDrop(list)) {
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

// Joins the last two saves into one where both are taken back in the same way: who saves line by line would
// leave thousands.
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
    if (!line.key.db_values.empty()) known->second.key = line.key;
    if (known->second.former_key.db_values.empty()) known->second.former_key = line.former_key;
    if (line.sent) AddSentFields(earlier, known->second, *line.sent);
  }
  saves.pop_back();
}

// ---- Returning

// Puts back what stamps have replaced, the latest first. Where a handler has written over a stamp, his value
// stays.
void TakeBackStamps(const std::vector<Save::Stamp>& stamps) {
  for (const Save::Stamp& stamp : std::views::reverse(stamps)) {
    const _FldS* field = stamp.replaced.field();
    if (field && field->Value().Text() == stamp.text) stamp.replaced.PutBack();
  }
}

// Marks what the save has written as still to be written. `sent` is null until the reset: the fields know it
// themselves then.
void SendAgain(const KXGrp& group, const Save::Fields* sent) {
  for (_FldS& field : FieldsOf(&group)) {
    if (sent && std::ranges::find(*sent, field.unique_id) != sent->end()) Apply(field, kEntered);
    if (field.stored.mark() != RowMark::kSent) continue;
    const bool is_typed = field.stored.IsTyped();
    field.stored.LeaveRow();
    if (is_typed) field.stored.Type();
  }
}

// Returns whether the line in the fields has anything to save, which handlers may have written. A number that
// the database gave is nothing.
bool HoldsChangedValues(const KXGrp& group) {
  for (const _FldS& field : FieldsOf(&group, kSkipOutOfLine)) {
    if (field.state & kValChanged && !field.Has(kAttrAutoIncrement)) return true;
  }
  return false;
}

// Gives the line in the fields the former key of its row back, which the database had replaced by a new
// number. Where somebody has typed another key since, the next save moves the row to that.
void ReturnKey(_GrpInstS& instance, const LineKey& former) {
  const auto row = instance.new_lines.find(CurrentBookmark(instance));
  if (row == instance.new_lines.end() || !row->second.IsRenumbered())
    return PutKeyIntoFields(instance, former, true);
  row->second.read = row->second.key = former;
}

// Returns the line in the fields to what it was.
void ReturnLine(_GrpInstS& instance, const Save& save, uint64_t bookmark, const Save::Line& line) {
  if (const auto stamps = save.stamps.find(bookmark); stamps != save.stamps.end())
    TakeBackStamps(stamps->second);
  SendAgain(*instance.group, line.sent);
  uint32_t state = instance.state;
  if (!line.former_key.db_values.empty()) ReturnKey(instance, line.former_key);
  if (line.is_new_with_master && state == kLineInserted)
    state = HoldsChangedValues(*instance.group) ? kLineChanged : kLineUnchanged;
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

void AddDeletion(_GrpInstS& list, const uint8_t* line, const std::vector<LineKey::Whole>& wholes) {
  if (!GinstAddDelLineToListF(&list, line) && !wholes.empty())
    list.deleted_wholes.push_back({list.deleted_lines, wholes});
}

bool TakeDeletion(_GrpInstS& list, uint32_t entry) {
  if (!Expect(DsetDelElemF(list.deleted_list, entry - 1), kLineNotBack)) return false;
  std::erase_if(list.deleted_wholes, [&](const auto& wholes) { return wholes.entry == entry; });
  for (_GrpInstS::DeletedWholes& wholes : list.deleted_wholes) wholes.entry -= wholes.entry > entry;
  CountLines(list, kLineDeleted, -1);
  return true;
}

// Returns the db forms of the key in a whole line.
std::string KeyInLine(const KXGrp& group, const uint8_t* line) {
  std::string key;
  for (const _FldS& field : FieldsOf(&group)) {
    const uint8_t* const end = line + field.DbValue().ByteSize();
    if (field.Has(kAttrKey)) key.append(line, end);
    line = end;
  }
  return key;
}

// Corrects the list of deleted lines. Lines that were deleted since the save, or have got another key, stand
// there with the keys of rows that are gone, and by now somebody else may have made rows with these keys. In
// their place the former rows of these lines are deleted, if there were any.
void CorrectDeletions(_GrpInstS& list, const Save& save) {
  std::unordered_map<std::string, const Save::Line*> gone;  // by key
  for (const auto& [bookmark, line] : save.lines) {
    const auto row = list.new_lines.find(bookmark);
    const bool has_later_key = !list.sent && row != list.new_lines.end() && row->second.IsRenumbered();
    const bool is_left = has_later_key || !GinstGetLineIndexFromBookmarkU(&list, bookmark);
    const std::vector<uint8_t>& key = line.key.db_values;
    if (is_left && !key.empty()) gone.emplace(std::string(key.begin(), key.end()), &line);
  }
  for (uint32_t entry = 1; entry <= list.deleted_lines && !gone.empty(); ++entry) {
    if (GinstRetrieveDelLineF(&list, entry, WholeLineOf(list))) return;
    const auto found = gone.find(KeyInLine(*list.group, WholeLineOf(list)));
    if (found == gone.end() ||
        !std::ranges::equal(WholesOfDeletedKey(list, entry), found->second->key.wholes))
      continue;
    const LineKey& former = found->second->former_key;
    gone.erase(found);
    if (!TakeDeletion(list, entry--)) return;
    if (former.db_values.empty()) continue;
    FldGrpCopyPrimKeyBufToLineBufF(list.GroupName(), former.db_values.data(), WholeLineOf(list));
    AddDeletion(list, WholeLineOf(list), former.wholes);
  }
}

// Makes a line that was new before the save new again, whatever key it has got since.
void ForgetRowOfNewLine(_GrpInstS& list, uint64_t present, uint64_t bookmark) {
  if (!list.sent) list.new_lines.erase(present);
  if (list.HasDeletedList()) return;
  const uint32_t line = GinstGetLineIndexFromBookmarkU(&list, bookmark);
  if (line && StateOfLine(list, line) == kLineDeleted && !LoadLine(list, line, false))
    RemoveCurrentLine(list, line);
}

// Where deleted lines stay in their places, a line that gets another key is deleted, and goes on as a new
// one.
class Successors {
 public:
  explicit Successors(_GrpInstS& list) : list_(list) {}
  // Returns the bookmark that a line has by now.
  uint64_t Of(uint64_t bookmark) {
    const uint32_t line = GinstGetLineIndexFromBookmarkU(&list_, bookmark);
    if (line == 0 || StateOfLine(list_, line) != kLineDeleted) return bookmark;
    if (!is_known_) {
      for (const auto& [successor, row] : list_.new_lines) successors_.emplace(row.deleted_half, successor);
      is_known_ = true;
    }
    const auto found = successors_.find(bookmark);
    return found == successors_.end() ? bookmark : found->second;
  }

 private:
  _GrpInstS& list_;
  bool is_known_ = false;
  std::unordered_map<uint64_t, uint64_t> successors_;
};

void ReturnLines(_GrpInstS& list, Save& save) {
  const TemporarySelection selection(list);
  if (selection.failure() || GinstSaveActiveLineF(&list)) return;
  const HeldLine current(list);
  Successors successors(list);
  for (_GrpInstS::NewLines former = std::exchange(save.new_lines, {}); const auto& [bookmark, line] : former)
    save.new_lines[successors.Of(bookmark)] = line;
  const auto change = [&](uint64_t bookmark, auto work) {
    const uint32_t line = GinstGetLineIndexFromBookmarkU(&list, bookmark);
    if (line == 0 || !Expect(LoadLine(list, line, false), kLineNotBack)) return;
    work();
    Expect(StoreCurrentLine(list), kLineNotBack);
  };
  if (list.HasDeletedList()) CorrectDeletions(list, save);
  for (const auto& [bookmark, noted] : save.lines) {
    const uint64_t present = successors.Of(bookmark);
    if (noted.state == kLineInserted) ForgetRowOfNewLine(list, present, bookmark);
    if (present != bookmark && !noted.former_key.db_values.empty())
      change(bookmark, [&] { PutKeyIntoFields(list, noted.former_key, true); });
    change(present, [&] { ReturnLine(list, save, bookmark, noted); });
  }
  const uint32_t line = current.Number();
  line || current.bookmark() == 0 ? LoadLine(list, line, false)
                                  : ReturnToLine(list, std::min(1u, list.line_count));
}

void ReturnDeletedLine(_GrpInstS& list, const Save::DeletedLine& deleted) {
  if (list.HasDeletedList()) return AddDeletion(list, deleted.data.data(), deleted.wholes);
  if (GinstGetLineIndexFromBookmarkU(&list, deleted.bookmark)) return;  // another line was reset alone
  // Its details were dropped with it. They are read again when it is deleted.
  const LineHeader header = {.state = kLineDeleted};
  if (!Expect(VinstReturnLineF(*list.rowset, deleted.data, header, deleted.bookmark), kLineNotBack)) return;
  ++list.line_count;
  CountLines(list, kLineDeleted, +1);
}

void ReturnList(_GrpInstS& list, Save& save) {
  const InstanceRef living(list);
  const bool has_same_fields = save.layout->fields == PresentLayoutOf(*list.group)->fields;
  // The deleted lines come back first. Some may be new ones, which a handler has deleted in the same save:
  // these go again at once.
  for (size_t i = 0; has_same_fields && i < save.deleted.size(); ++i)
    ReturnDeletedLine(list, save.deleted[i]);
  ReturnLines(list, save);
  if (!living || !has_same_fields) return;
  for (const auto& [bookmark, line] : save.new_lines) {
    const uint32_t number = GinstGetLineIndexFromBookmarkU(&list, bookmark);
    if (number && StateOfLine(list, number) == kLineInserted)  // otherwise it was deleted since
      list.new_lines[bookmark] = line;
  }
}

// Forgets which rows the save has moved to the new keys of their lines, or inserted. Where deleted lines stay
// in their places, these stand for the rows again.
void ForgetMoves(_GrpInstS& list) {
  std::erase_if(list.new_lines, [](const auto& line) { return !line.second.IsRenumbered(); });
  for (auto& [bookmark, line] : list.new_lines) {
    line.key = line.read;
    // The row is that of the deleted half again, unless that is gone: a save of the single line has dropped
    // it.
    line.is_own = line.deleted_half && !GinstGetLineIndexFromBookmarkU(&list, line.deleted_half);
  }
}

void Return(_GrpInstS& instance, Save& save) {
  const FrozenLineEvents frozen(&instance, kFreezeBoth);
  instance.IsVertical() ? ReturnRecord(instance, save) : ReturnList(instance, save);
}

// Returns whether all below the instance lies in the same database as the instance itself.
bool ShareConnection(const _GrpInstS& top) {
  for (const _CardGrpS& detail : cards::TreeOf(top.card_group)) {
    if ((detail.connection ? detail.connection : DbDataConnH()) != ConnectionOf(top)) return false;
  }
  return true;
}

// Returns whether a new line was renumbered there and back. Its details in another database fit it as they
// are.
bool HasFormerKey(const _GrpInstS& list, uint64_t line) {
  const auto row = list.new_lines.find(line);
  return row != list.new_lines.end() && row->second.read == row->second.key;
}

// Makes all lines new, but for deleted ones.
void MakeLinesNew(_GrpInstS& instance) {
  if (instance.IsVertical()) {
    instance.lacks_row = true;
    return ChangeLineState(instance, kLineInserted);
  }
  instance.new_lines.clear();  // there is no row to move
  for (uint32_t line = 1; line <= instance.line_count; ++line) {
    if (StateOfLine(instance, line) < kLineInserted) ChangeStateOfLine(instance, line, kLineInserted);
  }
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
  Save::Line& line = CurrentLineOf(instance, *instance.sent);
  if (line.is_new_with_master && instance.group->GetAutoIncPKFldCountU() > 0 &&
      line.former_key.db_values.empty())
    line.former_key = OldKeyOf(instance);
}

void NoteWrittenLine(_GrpInstS& instance) {
  if (!instance.sent) return;
  Save::Line& line = CurrentLineOf(instance, *instance.sent);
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
  const auto note = [&](uint64_t bookmark, uint32_t state) {
    save.lines.try_emplace(bookmark, Save::Line{state}).first->second.is_new_with_master = true;
  };
  if (instance.IsVertical()) note(0, instance.state);
  for (uint32_t line = 1; line <= instance.line_count; ++line) {
    const uint32_t state = StateOfLine(instance, line);
    const uint64_t bookmark = VinstGetLineBookmarkU(*instance.rowset, line);
    if (state == kLineDeleted) save.deleted_lines.insert(bookmark);
    if (state < kLineInserted) note(bookmark, state);
  }
  save.deletions = instance.deleted_lines;
  save.new_lines.merge(instance.new_lines);
  const uint64_t edits = instance.edits;
  MakeLinesNew(instance);
  // To make the lines new is no edit, so the counts of edits go back to what they were.
  const uint64_t own = instance.edits - edits;
  for (_GrpInstS* each = &instance; each; each = each->father) each->edits -= own;
}

void ForgetSent(_GrpInstS& instance) {
  const InstanceRef living(instance);
  const SavePointer save = instance.sent;
  if (save) Return(instance, *save);
  if (!living) return;
  ForgetMoves(instance);
  instance.sent.reset();
  if (save) std::erase(instance.unsettled_saves, save);  // a handler of its reset has taken it back
}

void ForgetSentTree(_GrpInstS& top) {
  const InstanceRef living(top);
  ForgetSent(top);
  if (!living) return;
  for (const InstanceRef& child : ChildrenOfAllLines(top)) {
    if (child) ForgetSentTree(*child.Get());
  }
}

// ---- From the reset on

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
  Save::Line& line = CurrentLineOf(instance, *save);
  // A line that was a changed one may be a new one by now, since a handler has given it another key.
  if (!std::exchange(line.is_new_with_master, false)) line.state = std::max(line.state, instance.state);
  NoteKey(instance, line);
  Save::Fields sent;
  for (const _FldS& field : FieldsOf(instance.group)) {
    if (field.stored.mark() == RowMark::kSent) sent.push_back(field.unique_id);
  }
  AddSentFields(*save, line, std::move(sent));
}

void CountLinesAsNew(_GrpInstS& details) {
  if (details.IsHorizontal() || HasRow(details)) MakeLinesNew(details);
}

void ReturnToUnsaved(_GrpInstS& top) {
  const uint64_t setbacks = siblings::CountSetbacks(ConnectionOf(top));
  const bool has_setback = std::exchange(top.known_setbacks, setbacks) != setbacks;
  if (!has_setback && ShareConnection(top)) return;
  const InstanceRef living(top);
  // A save without work has nothing to lose.
  const bool keeps_sent = !has_setback || (top.sent && !(top.sent->work && top.sent->work->is_lost));
  if (!keeps_sent) ForgetSent(top);
  bool lacks_rows = false;  // in another database than its master, which has committed
  const size_t saves = top.unsettled_saves.size();
  while (living && !top.unsettled_saves.empty() && top.unsettled_saves.back()->work->is_lost) {
    const SavePointer save = top.unsettled_saves.back();
    top.unsettled_saves.pop_back();
    Return(top, *save);
    if (living) top.read_values.clear();  // nobody knows what the rows hold
    lacks_rows |= save->work_of_master && !save->work_of_master->is_lost;
  }
  if (!living) return;
  if (top.unsettled_saves.size() < saves) ForgetMoves(top);
  if (lacks_rows) CountLinesAsNew(top);
  for (const InstanceRef& child : ChildrenOfAllLines(top)) {
    if (child) ReturnToUnsaved(*child.Get());
  }
}

void CopySaves(const _GrpInstS& source, _GrpInstS& target,
               const std::function<uint64_t(uint64_t bookmark)>& counterpart) {
  constexpr uint64_t kFirstReturning = uint64_t{1} << 63;  // no other line of the target gets such a bookmark
  std::map<uint64_t, uint64_t> returning;  // the lines that a save has dropped, and may return
  const auto line_of_target = [&](uint64_t bookmark) {
    const uint64_t line = bookmark ? counterpart(bookmark) : 0;
    return line || !bookmark
               ? line
               : returning.try_emplace(bookmark, kFirstReturning + returning.size()).first->second;
  };
  const auto rename = [&](auto& lines) {
    for (auto& [bookmark, line] : std::exchange(lines, {}))
      lines.emplace(line_of_target(bookmark), std::move(line));
  };
  const auto copy = [&](const Save& from) {
    const auto save = std::make_shared<Save>(from);
    rename(save->lines);
    rename(save->new_lines);
    for (auto& [bookmark, line] : save->new_lines) line.deleted_half = line_of_target(line.deleted_half);
    for (Save::DeletedLine& deleted : save->deleted) deleted.bookmark = line_of_target(deleted.bookmark);
    for (uint64_t line : std::exchange(save->deleted_lines, {}))
      save->deleted_lines.insert(line_of_target(line));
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

}  // namespace rowsets
