// Rows that get another key. A line whose key was edited stands twice, as a new one and as a deleted one. Its
// row is moved all the same: its key is updated, and so is that of all rows below it, whether the card knows
// them or not. What else was edited follows as for any changed line.
//
// A row waits for the one that still has its key. In a circle, one waits under a key that is free.
//
// Handlers of the save may go on renumbering. What they change before the rows move is moved with them; the
// record or line that is being written follows them at once; all else waits for the next round of the save,
// and so do the details of a master that has just got another key.
#include "rowsets/sql/moving.h"

#include <algorithm>

#include "platform/code_page.h"
#include "rowsets/sql/sql.h"
#include "zqkrnl/fldcnv.h"
#include "zqkrnl/fldline.h"
#include "zqkrnl/fldprop.h"

namespace rowsets {

namespace {

constexpr uint32_t kMostFreeKeysTried = 1000;
constexpr char16_t kFirstFreeLetter = u'~', kLastFreeLetter = u'!';

std::u16string Numbered(char16_t letter, size_t number) {
  std::u16string name(1, letter);
  return name += platform::Utf16(std::to_string(number));
}

// Tells whether the kernel may move rows. It does without INSERT and DELETE then, so these must be its own.
bool IsMovable(const Write& write) {
  const Statements& sql = write.sql;
  if (sql.table) return !(sql.given & (kSqlCmdInsert | kSqlCmdDelete)) && !sql.table->KeyUpdate().empty();
  if (!sql.bind_masters) return false;
  _CardGrpS& top = *write.instance.card_group;
  for (const _CardGrpS& card_group : cards::TreeOf(&top)) {
    if (card_group.given_statements & (kSqlCmdInsert | kSqlCmdDelete) || !card_group.group ||
        !card_group.statements[kSpicingInsert] || !card_group.statements[kSpicingDelete] ||
        card_group.connection != top.connection) {
      return false;
    }
  }
  return true;
}

// Makes the n-th value to try for a key that no row has. Returns false when there is none left.
bool PutFreeValue(const _FldS& field, uint32_t n, uint32_t lines, std::vector<uint8_t>& slot) {
  if (field.Type().db_content == Content::kPacket) {
    const auto count_down = [](uint32_t from, uint32_t by) { return static_cast<uint16_t>(from - by); };
    const _DatePacketS moment = {count_down(9999, n),   12, 31, 23, count_down(59, n / 60),
                                 count_down(59, n % 60)};
    memcpy(slot.data(), &moment, sizeof moment);
    return true;
  }
  std::u16string text;
  if (field.Type().Is(kKindDbNumber)) {
    text = platform::Utf16(std::to_string(lines + 1 + n));
  } else if (n <= uint32_t{kFirstFreeLetter} - kLastFreeLetter) {
    text = static_cast<char16_t>(kFirstFreeLetter - n);
  }
  if (text.empty() || text.size() * sizeof(char16_t) > slot.size()) return false;
  text.resize(slot.size() / sizeof(char16_t), u' ');
  memcpy(slot.data(), text.data(), slot.size());
  return true;
}

}  // namespace

// ---- One row

bool RowMover::CanMove() {
  if (is_open_) return true;
  _CardGrpS* const top = write_.instance.card_group;
  std::vector<std::u16string> texts;  // the deepest first
  if (write_.sql.table) texts.push_back(write_.sql.table->KeyUpdate());
  for (_CardGrpS& card_group : cards::TreeOf(top)) {
    std::u16string text;
    if (!write_.Check(BuildKeyUpdate(card_group, *top->group, text))) return false;
    // Two card groups may show one table.
    if (!text.empty() && std::ranges::find(texts, text) == texts.end()) texts.insert(texts.begin(), text);
  }
  is_open_ = !texts.empty();
  if (!is_open_) return false;
  find_ = FindRowOf(texts.back());
  for ([[maybe_unused]] const _FldS& key : FieldsOf(write_.instance.group, kOnlyKeys))
    is_own_part_.push_back(find_.find(Numbered(u'O', is_own_part_.size())) != find_.npos);
  return write_.Check(update_.Open(write_.sql.connection, texts, write_.instance.group,
                                   write_.show ? kReportAlways : kReportNever));
}

RowMover::Values RowMover::ValuesOf(const LineKey& key) const {
  Values values;
  const uint8_t* at = key.db_values.data();
  for (const _FldS& field : FieldsOf(write_.instance.group, kOnlyKeys)) {
    const size_t size = field.DbValue().ByteSize();
    Value& value = values.emplace_back(Value{field.type, field.DbValue().width, {at, at + size}});
    at += size;
    const auto whole = std::ranges::find(key.wholes, field.unique_id, &LineKey::Whole::unique_id);
    if (whole != key.wholes.end()) value.whole = whole->bytes;
  }
  return values;
}

std::string RowMover::OwnPartOf(const LineKey& key) {
  std::string part;
  size_t number = 0;
  for (const Value& value : ValuesOf(key)) {
    const std::vector<uint8_t>& bytes = value.whole ? *value.whole : value.bytes;
    if (is_own_part_[number++]) part.append(bytes.begin(), bytes.end());
  }
  return part;
}

bool RowMover::Move(const LineKey& from, const LineKey& to) {
  if (!CanMove()) return write_.Check(kSuccess);
  const Values old_values = ValuesOf(from), new_values = ValuesOf(to);
  for (const auto& [values, letter] : {std::pair{&old_values, u'O'}, {&new_values, u'N'}}) {
    for (size_t i = 0; i < values->size(); ++i) {
      const Value& value = (*values)[i];
      update_.Bind(Numbered(letter, i).c_str(), value.type, value.bytes.data(), value.width,
                   value.whole ? &*value.whole : nullptr);
    }
  }
  // This is asked first: who finds a row under the new key later could not tell whose it is.
  bool is_there = false;
  if (!FindRow(old_values, is_there) || !write_.Check(is_there ? kSuccess : kBadRecord)) return false;
  const cards::PathShown path(write_.instance);  // a handler may have moved a master
  for (const siblings::DbCursor& cursor : update_.cursors()) {
    if (write_.sql.table && !write_.Check(write_.sql.table->Bind(cursor))) return false;
  }
  if (!write_.Check(path.result()) || !write_.Report(update_.last(), update_.Execute())) return false;
  NoteWork(write_.instance);
  if (!write_.ReachesNoOtherRow(update_.last())) return false;
  is_there = DbRowsU(update_.last()) > 0;  // a trigger may have moved it instead
  return (is_there || FindRow(new_values, is_there)) && write_.Check(is_there ? kSuccess : kBadRecord);
}

bool RowMover::FindRow(const Values& key, bool& is_there) {
  const auto bind = [&](_FVSqlS* row) {
    for (size_t i = 0; i < key.size(); ++i) {
      const std::u16string name = Numbered(u'O', i);
      DbBindF(row, name.c_str(), key[i].type, key[i].bytes.data(), key[i].width);
      if (key[i].whole) siblings::BindWholeValue(row, name.c_str(), *key[i].whole);
    }
  };
  return write_.FindRow(find_, bind, is_there);
}

bool RowMover::FindFreeKey(const LineKey& taken, LineKey& free) {
  const _FldS* last = nullptr;
  for (const _FldS& field : FieldsOf(write_.instance.group, kOnlyKeys)) last = &field;
  Values values = ValuesOf(taken);
  std::vector<uint8_t>& slot = values.back().bytes;
  for (uint32_t n = 0; n < kMostFreeKeysTried && PutFreeValue(*last, n, write_.instance.line_count, slot);
       ++n) {
    bool is_taken = true;
    if (!FindRow(values, is_taken)) return false;
    if (is_taken) continue;
    free = taken;
    std::ranges::copy(slot, free.db_values.end() - static_cast<ptrdiff_t>(slot.size()));
    std::erase_if(free.wholes,
                  [&](const LineKey::Whole& whole) { return whole.unique_id == last->unique_id; });
    return true;
  }
  return write_.Report(nullptr, kReferentialIntegrity);
}

// ---- Records

namespace {

// Puts the new key of a master into those fields of its details that show its columns. Their rows have the
// new key already.
void ShowKeyBelow(const KXGrp& master, _GrpInstS& details) {
  std::vector<std::pair<const _FldS*, _FldS*>> shown;
  for (const _FldS& key : FieldsOf(&master, kOnlyKeys)) {
    for (_FldS& field : FieldsOf(details.group)) {
      if (!field.Has(kAttrNotInMainTable) && field.type == key.type && !key.stored.whole() &&
          platform::EqualNoCase(NameOf(field.column), NameOf(key.column)))
        shown.emplace_back(&key, &field);
    }
  }
  const TemporarySelection selection(details);
  if (shown.empty() || selection.failure() || GinstSaveActiveLineF(&details) || !details.IsActive()) return;
  const uint32_t current = details.current_line;
  for (uint32_t line = details.IsVertical() ? 0 : 1; line <= details.line_count; ++line) {
    if (LoadLine(details, line, false)) break;
    if (details.state == kLineDeleted) continue;
    for (const auto& [key, field] : shown) {
      if (FldIsValNullB(field)) continue;  // it is a new line
      const Slot value = key->DbValue();
      field->DbValue().Put(value.data, value.width);
      FldSetDbValFetchedV(field);
      FldExCnvDbValToValF(field, true, 0);
      field->stored.Settle(RowMark::kFetched);
    }
    if (details.IsVertical() && details.KeepsOldKey()) CopyKeyInFields(details, OldKeyOf(details));
    StoreCurrentLine(details);
  }
  if (details.IsHorizontal()) LoadLine(details, current, false);
}

}  // namespace

void ShowNewKeyBelow(_GrpInstS& moved) {
  std::vector<InstanceRef> below = ChildrenOfLine(moved, 0);
  for (size_t i = 0; i < below.size(); ++i) {
    if (below[i]) ShowKeyBelow(*moved.group, *below[i].Get());
    if (!below[i]) continue;
    const std::vector<InstanceRef> next = ChildrenOfAllLines(*below[i].Get());
    below.insert(below.end(), next.begin(), next.end());
  }
}

bool ReturnToKeyOfRow(Write& write) {
  if (HasOtherKeyThanRow(write.instance) && write.living)
    PutKeyIntoFields(write.instance, *KeyOfRow(write.instance), true);
  return write.Check(Reselect(write.living));
}

bool FollowKey(Write& write) {
  _GrpInstS& instance = write.instance;
  if (!HasOtherKeyThanRow(instance) || !write.living) return write.Check(write.living.Check());
  for (_FldS& key : FieldsOf(instance.group, kOnlyKeys)) {
    if (FldIsValNullB(&key)) return ReturnToKeyOfRow(write);  // one that was emptied is no new key
  }
  if (!IsMovable(write)) return write.Check(kPrimaryKeyChanged);
  const LineKey from = *KeyOfRow(instance);
  RememberKey(instance);
  if (!write.Check(Reselect(write.living)) || !RowMover(write).Move(from, OldKeyOf(instance))) return false;
  NoteRow(instance);
  ShowNewKeyBelow(instance);
  return write.Check(Reselect(write.living));
}

// ---- The moved rows of a list

bool MovedRows::AreMovable() {
  if (!are_movable_) are_movable_ = IsMovable(write_) && mover_.CanMove();
  return *are_movable_;
}

// Notes the rows of new lines anew when the list has changed: handlers may renumber lines while others are
// deleted, and delete them.
void MovedRows::FollowList() {
  _GrpInstS& list = write_.instance;
  if (list.new_lines.empty() || !AreMovable() || changes_ == list.rowset->changes) return;
  changes_ = list.rowset->changes;
  rows_.clear();
  holders_.clear();
  OldKeyOf(list);  // which forgets them when their keys no longer fit the fields
  for (const auto& [line, noted] : list.new_lines) {
    if (GinstGetLineIndexFromBookmarkU(&list, line) == 0) continue;
    holders_[mover_.OwnPartOf(noted.key)] = &rows_.emplace(line, Row{line, noted.key}).first->second;
  }
}

MovedRows::Row* MovedRows::HolderOf(const LineKey& key) {
  if (rows_.empty()) return nullptr;
  const auto found = holders_.find(mover_.OwnPartOf(key));
  return found == holders_.end() ? nullptr : found->second;
}

bool MovedRows::KeepRow() {
  FollowList();
  const Row* holder = HolderOf(KeyInFields(write_.instance));
  const auto noted = holder ? write_.instance.new_lines.find(holder->line) : write_.instance.new_lines.end();
  if (noted == write_.instance.new_lines.end()) return false;
  noted->second.is_own = true;
  return true;
}

bool MovedRows::MustWait(uint64_t line) {
  const auto noted = write_.instance.new_lines.find(line);
  return noted != write_.instance.new_lines.end() && !noted->second.is_own && AreMovable();
}

bool MovedRows::Move(Row& row, const LineKey& to) {
  if (mover_.OwnPartOf(row.now) != mover_.OwnPartOf(to) && !mover_.Move(row.now, to)) return false;
  row.now = to;
  _GrpInstS& list = write_.instance;
  const auto noted = list.new_lines.find(row.line);
  if (noted == list.new_lines.end()) return write_.Check(kBadRecord);
  noted->second.key = to;
  noted->second.is_own = true;
  if (list.sent && noted->second.deleted_half) list.sent->deleted_lines.insert(noted->second.deleted_half);
  return true;
}

bool MovedRows::ReadNewKeys() {
  _GrpInstS& list = write_.instance;
  for (auto& [bookmark, row] : rows_) {
    // When the line is gone, a handler has deleted it, and the row that was to become it is still there.
    const uint32_t line = GinstGetLineIndexFromBookmarkU(&list, bookmark);
    if (!write_.Check(line ? GinstExSelLineF(&list, line, 0, 0) : kBadRecord)) return false;
    RememberKey(list);
    if (!write_.Check(Reselect(write_.living))) return false;
    row.to = OldKeyOf(list);
  }
  return true;
}

bool MovedRows::MoveAll() {
  FollowList();
  const _GrpInstS::NewLines& lines = write_.instance.new_lines;
  std::erase_if(rows_, [&](const auto& entry) {
    const auto noted = lines.find(entry.first);
    if (noted != lines.end() && noted->second.is_own) return false;
    holders_.erase(mover_.OwnPartOf(entry.second.now));
    return true;
  });
  return ReadNewKeys() &&
         std::ranges::all_of(rows_, [&](auto& entry) { return MoveWithHolders(entry.second); });
}

bool MovedRows::MoveForCurrentLine() {
  FollowList();
  if (rows_.empty()) return true;
  const HeldLine line(write_.instance);
  if (!ReadNewKeys() || !write_.Check(line.Resume())) return false;
  if (const auto found = rows_.find(line.bookmark()); found != rows_.end())
    return MoveWithHolders(found->second);
  RememberKey(write_.instance);
  if (!write_.Check(line.Resume())) return false;
  Row* holder = HolderOf(OldKeyOf(write_.instance));
  return !holder || MoveWithHolders(*holder);
}

bool MovedRows::MoveWithHolders(Row& first) {
  std::vector<Row*> waiting;
  Row* next = &first;
  for (; next && next->stage == Stage::kNotBegun; next = HolderOf(next->to)) {
    next->stage = Stage::kWaiting;
    waiting.push_back(next);
  }
  if (next && next->stage == Stage::kWaiting && next != waiting.back()) {
    LineKey free;
    if (!mover_.FindFreeKey(next->now, free) || !Move(*next, free)) return false;
  }
  for (; !waiting.empty(); waiting.pop_back()) {
    if (!Move(*waiting.back(), waiting.back()->to)) return false;
    waiting.back()->stage = Stage::kMoved;
  }
  return true;
}

}  // namespace rowsets
