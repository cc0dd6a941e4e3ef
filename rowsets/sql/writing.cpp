// Writing the changes of an instance and of all below it. A list is written in passes:
//
//   UPDATE   each changed line, then what has changed in its details. One that wants a value of another row
//            waits until the deleted ones have gone
//   DELETE   each deleted line, after all its details (deleting.cpp)
//            new keys for the rows whose lines have them (moving.cpp)
//   INSERT   each new line, then all lines of its details. One with a new key is updated instead
//            what has changed in the details of the unchanged lines
//
// Handlers may change any line meanwhile, and add and delete some. As long as that leaves something to save,
// another round goes to it, so that nothing differs from its row when a save ends. A line has its events
// once.
//
// Statements bind fields, so each line is in the fields while its statement runs, and its masters in theirs.
#include <map>
#include <ranges>

#include "fields/values/value.h"
#include "rowsets/sql/conditions.h"
#include "rowsets/sql/moving.h"
#include "rowsets/sql/others_changes.h"
#include "rowsets/sql/sql.h"
#include "siblings/forms.h"
#include "siblings/scripts.h"
#include "zqkrnl/cardsql.h"
#include "zqkrnl/fldcnv.h"
#include "zqkrnl/fldprop.h"
#include "zqkrnl/ginstmod.h"
#include "zqkrnl/mem.h"

using namespace rowsets;
using siblings::DbCursor;

namespace {

constexpr uint32_t kAllWrites = kSqlCmdInsert | kSqlCmdUpdate | kSqlCmdDelete;
constexpr int kMostRounds = 100;  // handlers that go on for ever leave the rest to the next save

enum class Extent { kAllLines, kCurrentLine };

Outcome WriteChanges(_GrpInstS& instance, const Statements& sql, Extent extent, bool show);

Outcome UpdateCardGroup(_GrpInstS& instance, bool show) {
  return WriteChanges(instance, Statements(*instance.card_group, kAllWrites), Extent::kAllLines, show);
}

Outcome UpdateCurrentLine(_GrpInstS& instance, bool show) {
  return WriteChanges(instance, Statements(*instance.card_group, kAllWrites), Extent::kCurrentLine, show);
}

Outcome InsertLines(_GrpInstS& instance, const Statements& sql, bool show);

Outcome InsertCardGroup(_GrpInstS& instance, bool show) {
  return InsertLines(instance, Statements(*instance.card_group, kSqlCmdInsert), show);
}

// Begins the save of an instance, or goes on with it. In a card, lines that were written already and await
// their reset are not inserted once more.
void BeginWrite(Write& write) {
  if (!write.sql.bind_masters) {
    write.instance.IsHorizontal() ? ForgetSent(write.instance) : write.instance.sent.reset();
    return;
  }
  if (!write.instance.AwaitsReset()) AwaitReset(write.instance);
  write.instance.sent->edits = write.instance.edits;
}

// Writes the details of the current line, and tells `line`, unless that is null, how far it has come. Those
// that were not read have nothing to write.
bool WriteChildren(Write& write, Outcome (*work)(_GrpInstS& child, bool show), LinesInWrite* line = nullptr) {
  if (write.instance.child_count == 0) return true;
  const HeldLine position(write.instance);
  for (const InstanceRef& child : ChildrenOfLine(write.instance, 0)) {
    if (!child) continue;
    const uint32_t group = child.Get()->card_group->id;
    if (!write.Take(work(*child.Get(), write.show)) || !write.Check(position.Resume())) return false;
    if (line) line->NoteStored(group + 1);
  }
  return true;
}

void EndWrite(const Write& write) {
  if (write.living) NoteWork(write.instance);
  if (write.living && write.outcome.status) CountEdit(write.instance);  // the rest is still to be sent
  RefreshForm(write.living);
  if (write.living) GinstRedrawValV(write.instance);
}

// Tells whether the kernel builds the UPDATE, since nobody has given one.
bool BuildsUpdate(const Write& write) { return !(write.sql.given & kSqlCmdUpdate); }

struct OwnUpdate {
  std::u16string text;
  DbCursor cursor;
};

// A line whose UPDATE was refused, since another row still has a value that it wants.
struct WaitingLine {
  uint64_t bookmark;
  std::vector<std::pair<size_t, std::u16string>> wants;  // after their lengths, which puts 9 before 10
};

// The statements of a write. They are opened for what is known to have changed, or later for what handlers
// change on the way.
struct Cursors {
  bool OpenForInsert(Write& write) { return insert || write.Open(insert, write.sql.insert); }
  bool OpenForUpdate(Write& write) {
    return update || BuildsUpdate(write) ||
           (write.RequireKey(write.sql.update) && write.Open(update, write.sql.update));
  }
  bool OpenForDelete(Write& write) {
    return remove || (write.RequireKey(write.sql.remove) && write.Open(remove, write.sql.remove));
  }

  DbCursor insert, update, remove;
  bool lets_wait = false;                     // for values that other lines of the list give up
  std::vector<WaitingLine> waiting;           // as they came
  std::map<FieldSet, OwnUpdate> own_updates;  // by what they set
};

// Notes, after a statement has run, that it has written what the fields hold.
void NoteSentValues(Write& write) {
  _GrpInstS& instance = write.instance;
  // A handler who has saved other lines of the card has reset this save: what is written now begins another.
  if (write.sql.bind_masters && !instance.AwaitsReset()) AwaitReset(instance);
  for (_FldS& field : FieldsOf(instance.group)) {
    if (field.stored.mark() != RowMark::kInRow) field.stored.Send();
  }
  NoteWrittenLine(instance);
}
bool ExecuteUpdate(Write& write, _FVSqlS* cursor, const std::u16string& text) {
  if (!write.ExecuteUpdate(cursor, text)) return false;
  NoteSentValues(write);
  return true;
}

// Returns the fields that somebody has written into since the line was sent.
FieldSet UnsentValues(const KXGrp& group) {
  FieldSet fields;
  for (const _FldS& field : FieldsOf(&group)) {
    if (field.stored.mark() == RowMark::kNone) fields.push_back(&field);
  }
  return fields;
}

// Puts stamps, such as the time, into the fields that want them on this occasion. A save that fails takes
// them back.
bool Stamp(Write& write, uint32_t occasion, uint32_t attribute) {
  _GrpInstS& instance = write.instance;
  NoteLine(instance);
  std::vector<Save::Stamp> stamps;
  for (_FldS& field : FieldsOf(instance.group)) {
    if (field.Has(attribute)) stamps.push_back({KeptValue(field), {}});
  }
  if (stamps.empty()) return true;
  FldGrpStampAllStampableFldF(instance.GroupName(), occasion);
  if (!write.Check(Reselect(write.living))) return false;
  for (Save::Stamp& stamp : stamps) {
    if (const _FldS* field = stamp.replaced.field()) stamp.text = field->Value().Text();
  }
  if (instance.sent)
    std::ranges::move(stamps, std::back_inserter(instance.sent->stamps[CurrentBookmark(instance)]));
  return true;
}

// ---- UPDATE. One that was given runs as it is. The kernel's own sets the columns whose value may differ
// from what the row holds, whoever has changed it.

FieldSet ValuesToSend(const _GrpInstS& instance) {
  FieldSet fields;
  for (const _FldS& field : FieldsOf(instance.group)) {
    if (field.stored.mark() != RowMark::kInRow || instance.distrusts_row_marks) fields.push_back(&field);
  }
  return fields;
}

ResultCode BuildOwnUpdate(const _GrpInstS& instance, const LineTable* table, const FieldSet& fields,
                          std::u16string& text) {
  if (table) {
    text = table->UpdateOf(fields);
    return kSuccess;
  }
  _CardGrpS* card_group = instance.card_group;
  char16_t* built = nullptr;
  const ResultCode result =
      BuildUpdate(card_group, instance.GroupName(), cards::AncestorList(*card_group).c_str(), fields, &built);
  text = TextOrEmpty(built);
  if (built) MemFreeF(built);
  return result;
}

bool OpenUpdate(Write& write, const FieldSet& fields, OwnUpdate& own) {
  return write.Check(BuildOwnUpdate(write.instance, write.sql.table, fields, own.text)) &&
         write.RequireKey(own.text) && write.Open(own.cursor, own.text);
}

bool SetColumns(Write& write, Cursors& cursors, const FieldSet& fields) {
  const auto [own, is_new] = cursors.own_updates.try_emplace(fields);
  OwnUpdate& update = own->second;
  if (is_new && !OpenUpdate(write, fields, update)) return false;
  std::optional<siblings::ReadBeforeWrite> until_written;
  return MayReplace(write, fields, update.text, until_written) &&
         ExecuteUpdate(write, update.cursor, update.text);
}

// Converts all values before the statement takes the first one: handlers of the conversion may write into
// other fields.
bool ConvertValues(Write& write) {
  if (!siblings::SptIsEventEnabledB(kEventFldValueToDb)) return true;
  const FieldsInUse line(write.instance);
  WalkFields(*write.instance.group, 0, [](_FldS& field) -> ResultCode {
    FldExCnvValToDbValF(&field, true, false);
    return kSuccess;
  });
  return write.Check(line.Resume());
}

bool UpdateRow(Write& write, Cursors& cursors) {
  if (!MayCutTexts(write)) return false;
  if (!BuildsUpdate(write)) return ExecuteUpdate(write, cursors.update, write.sql.update);
  return ConvertValues(write) && SetColumns(write, cursors, ValuesToSend(write.instance));
}

// Tells whether the current line is still a changed one. When a handler has given it another key it is a new
// one, whose row moves later.
bool IsStillChanged(Write& write) {
  _GrpInstS& instance = write.instance;
  if (instance.IsVertical()) return true;
  return write.Check(TrackLine(instance, ScriptsWantKeyEvents())) && write.Check(Reselect(write.living)) &&
         instance.state == kLineChanged;
}

// Sends, after a line's last event, what its handlers or its details have put in since it was sent, such as a
// total or a key. A given statement runs once, since it may count: the line stays changed then.
bool SendLaterValues(Write& write, Cursors& cursors) {
  _GrpInstS& instance = write.instance;
  if (UnsentValues(*instance.group).empty() || !BuildsUpdate(write)) return true;
  if (instance.state == kLineChanged && !IsStillChanged(write)) return write.Check(kSuccess);
  return FollowKey(write) && SetColumns(write, cursors, UnsentValues(*instance.group));
}

// Tells whether an earlier round has written the current line, and raised its events.
bool IsWritten(const _GrpInstS& instance) {
  const Save::Line* line = FindNotedLine(instance, CurrentBookmark(instance));
  return line && line->is_written;
}
bool SendRest(Write& write, Cursors& cursors) {
  return SendLaterValues(write, cursors) && WriteChildren(write, UpdateCardGroup);
}

WaitingLine CurrentLineAsWaiting(const Write& write) {
  WaitingLine line = {CurrentBookmark(write.instance), {}};
  for (const _FldS* field : FieldsNamedIn(write.taken_columns, write.instance.group)) {
    const std::u16string_view value = TrimLeft(TrimRight(field->Value().Text()));
    line.wants.emplace_back(value.size(), value);
  }
  return line;
}

// Writes a changed line and its details, after the first event of the line.
bool CompleteUpdate(Write& write, Cursors& cursors) {
  write.can_wait = cursors.lets_wait;
  const bool is_updated = UpdateRow(write, cursors);
  write.can_wait = false;
  if (std::exchange(write.must_wait, false)) {
    cursors.waiting.push_back(CurrentLineAsWaiting(write));
    return write.Check(kSuccess);
  }
  return is_updated && WriteChildren(write, UpdateCardGroup) &&
         write.RaiseOnLine(kEventAfterRowUpdate, LineArgument(write.instance)) &&
         SendLaterValues(write, cursors);
}

// Writes the lines whose UPDATE was refused at first. One may wait for another, as where each moves on by one
// place. They go in the order of the values that they want: after a deletion the smallest first, and where
// they make room for a new line, the greatest. Each further round goes the other way than the one before.
// When none can go on, the user is told of the next refusal.
bool UpdateWaitingLines(Write& write, Cursors& cursors) {
  _GrpInstS& list = write.instance;
  std::ranges::stable_sort(cursors.waiting, {}, &WaitingLine::wants);
  bool goes_back = list.deleted_lines == 0;
  for (; !cursors.waiting.empty(); goes_back = true) {
    std::vector<WaitingLine> waiting = std::exchange(cursors.waiting, {});
    if (goes_back) std::ranges::reverse(waiting);
    for (const WaitingLine& one : waiting) {
      const HeldLine position(list, one.bookmark);
      const uint32_t line = position.Number();
      const bool is_changed = line && StateOfLine(list, line) == kLineChanged;
      if (is_changed && !write.VisitLine(position, [&] { return CompleteUpdate(write, cursors); }))
        return false;
    }
    cursors.lets_wait = cursors.waiting.size() < waiting.size();
  }
  cursors.lets_wait = false;
  return write.Check(kSuccess);
}

bool UpdateLine(Write& write, Cursors& cursors) {
  _GrpInstS& instance = write.instance;
  if (IsWritten(instance)) return SendRest(write, cursors);
  if (!Stamp(write, kStampForUpdate, kAttrStampOnUpdate) ||
      !write.RaiseOnLine(kEventBeforeRowUpdate, LineArgument(instance))) {
    return false;
  }
  if (!IsStillChanged(write)) return write.Check(kSuccess);
  return FollowKey(write) && CompleteUpdate(write, cursors);
}

// Raises the event after an insertion. The caller of lines without a card group does not get the handler's
// own answer.
bool EndInsertion(Write& write, Cursors& cursors) {
  if (write.RaiseOnLine(kEventAfterRowInsert, LineArgument(write.instance)))
    return SendLaterValues(write, cursors);
  if (write.sql.table) write.outcome.status = kProgrammerRefused;
  return false;
}

// Writes a new line that has a row already, which was moved to its key.
bool UpdateMovedLine(Write& write, Cursors& cursors) {
  _GrpInstS& instance = write.instance;
  if (!Stamp(write, kStampForUpdate, kAttrStampOnUpdate) ||
      !write.RaiseOnLine(kEventBeforeRowInsert, LineArgument(instance)) || !FollowKey(write))
    return false;
  ShowNewKeyBelow(instance);
  return write.Check(Reselect(write.living)) && UpdateRow(write, cursors) &&
         WriteChildren(write, UpdateCardGroup) && EndInsertion(write, cursors);
}

// ---- INSERT

// Lets the database number the auto-increment fields, if it does so at that moment.
bool NumberFields(Write& write, bool before_insert) {
  _GrpInstS& instance = write.instance;
  const uint32_t needed = before_insert ? kDbSequences : kDbAutoIncrement | kDbDefaultWord;
  if (instance.group->GetAutoIncFldCountU() == 0 || !(DbConnCapsU(write.sql.connection) & needed))
    return true;
  // Without row identifiers the answer is the counter's last value, which a bound number has not moved.
  const bool is_bound =
      instance.card_group && CardGrpGetAutoIncrementModeE(instance.card_group) == kAutoIncrementBound;
  if (is_bound && !before_insert && !(DbConnCapsU(write.sql.connection) & kDbRowIds)) return true;
  // In any other state a new key would split the line.
  if (instance.IsHorizontal() && instance.group->GetAutoIncPKFldCountU() > 0 &&
      instance.state != kLineInserted &&
      !write.Check(GinstExSetLineStateF(&instance, kLineInserted, false, false))) {
    return false;
  }
  const std::u16string sequence = instance.card_group ? instance.card_group->settings.sequence_name : u"";
  return write.Check(WalkFields(*instance.group, 0, [&](_FldS& field) -> ResultCode {
    if (!field.Has(kAttrAutoIncrement)) return kSuccess;
    DbConnAutoIncV(write.sql.connection, &field, before_insert, sequence.c_str());
    if (ResultCode result = Reselect(write.living)) return result;
    // The details would be inserted without their master.
    const bool lacks_number = !before_insert && field.Has(kAttrKey) && FldIsValNullB(&field);
    return lacks_number ? kBadRecord : kSuccess;
  }));
}

// Returns a SELECT of rows that have none of the key parts that are empty in the fields, or nothing where all
// are given.
std::u16string FindRowWithoutKey(const _GrpInstS& instance) {
  constexpr std::u16string_view kVerb = u"DELETE";
  const std::u16string remove(TextOrEmpty(instance.card_group->statements[kSpicingDelete]));
  std::u16string text = remove;
  for (const Condition& condition : std::views::reverse(ConditionsOf(remove))) {
    if (condition.binds.size() != 1) continue;
    const BindName& bind = condition.binds[0];
    _FldS* key = platform::EqualNoCase(bind.group, instance.GroupName())
                     ? instance.group->FindFldH(std::u16string(bind.field).c_str())
                     : nullptr;
    if (!key || !FldIsValNullB(key)) continue;
    const size_t column = remove.find(u' ', condition.start + 1) + 1,
                 end = bind.field.data() + bind.field.size() - remove.data();
    const std::u16string name = remove.substr(column, remove.find(u'=', column) - column);
    const bool is_text = DbTypeClassU(key->type) == static_cast<uint32_t>(siblings::ValueClass::kText);
    text.replace(column, end - column,
                 is_text ? u"(" + name + u" IS NULL OR " + name + u"||''='')" : name + u" IS NULL");
  }
  return text == remove ? std::u16string() : text.replace(0, kVerb.size(), u"SELECT 1");
}

// Tells whether the row that was inserted just now has a key. Without one nobody could change or delete it;
// only a detail still goes with its master. The fields may lack a key that a trigger has put in.
bool HasKey(Write& write) {
  const _GrpInstS& instance = write.instance;
  if (!instance.card_group || instance.father || write.sql.given & (kSqlCmdInsert | kSqlCmdDelete))
    return true;
  bool lacks_part = false;
  for (_FldS& key : FieldsOf(write.instance.group, kOnlyKeys)) lacks_part |= FldIsValNullB(&key);
  if (!lacks_part) return true;
  std::u16string text = FindRowWithoutKey(write.instance);
  if (text.empty()) return true;
  const char16_t* table = instance.group->GetPrimTablePsz();
  siblings::DbText<20> row;  // older ones may lack theirs, too
  if (siblings::HasRowIds(write.sql.connection, table))
    row.length = DbConnLastRowIdU(write.sql.connection, table, row.text, 20);
  if (row.length > 0) text += u" AND ROWID=:ROWID";
  const auto bind = [&](_FVSqlS* cursor) { DbBindF(cursor, u"ROWID", kFldAlphanumeric, row.Cut(), 0); };
  bool is_there = false;
  return write.FindRow(text, bind, is_there) && write.Report(nullptr, is_there ? kInvalidValue : kSuccess);
}

// Inserts the current line and its details. `is_announced` says that its first event has been raised.
bool InsertLine(Write& write, Cursors& cursors, bool read_delayed, bool is_announced = false) {
  _FVSqlS* cursor = cursors.insert;
  _GrpInstS& instance = write.instance;
  LinesInWrite line(instance, CurrentBookmark(instance));
  if (!Stamp(write, kStampForInsert, kAttrStampOnInsert)) return false;
  if (cursor && !NumberFields(write, true)) return false;
  if (!is_announced && !write.RaiseOnLine(kEventBeforeRowInsert, LineArgument(instance))) return false;
  if (cursor && !(MayCutTexts(write) && ConvertValues(write) && write.Execute(cursor) &&
                  NumberFields(write, false) && HasKey(write)))
    return false;
  NoteSentValues(write);
  RememberKey(instance);
  if (!write.Check(Reselect(write.living))) return false;
  NoteRow(instance);
  if (read_delayed && instance.child_count > 0 && instance.card_instance->definition->has_delayed_groups &&
      !write.Check(cards::ReadDelayedParts(*instance.card_instance, instance, nullptr, false))) {
    return false;
  }
  if (!WriteChildren(write, InsertCardGroup, &line)) return false;
  line.NoteStored(LinesInWrite::kAllGroups);
  return EndInsertion(write, cursors);
}

// Lines that only wait for the user to type are never inserted: the current one, and those that handlers add
// meanwhile and leave empty.
class EmptyLines {
 public:
  explicit EmptyLines(_GrpInstS& instance, bool is_again = false)
      : position_(instance), exists_(instance.current_line != 0 && GinstIsLineEmptyB(&instance)) {
    for (uint32_t line = 1; line <= instance.line_count && !is_again; ++line)
      last_ = std::max(last_, VinstGetLineBookmarkU(*instance.rowset, line));
  }
  bool Have(uint32_t line) const { return exists_ && position_.Number() == line; }
  bool HaveAdded(_GrpInstS& in_fields) const {
    return CurrentBookmark(in_fields) > last_ && !HasRow(in_fields) && GinstIsLineEmptyB(&in_fields);
  }

 private:
  HeldLine position_;
  bool exists_;
  uint64_t last_ = 0;
};

// ---- All that has changed

bool InsertOrMoveLine(Write& write, MovedRows& moved, Cursors& cursors) {
  if (IsWritten(write.instance)) return SendRest(write, cursors);
  if (HasRow(write.instance)) return cursors.OpenForUpdate(write) && UpdateMovedLine(write, cursors);
  return moved.MustWait(CurrentBookmark(write.instance)) ||
         (cursors.OpenForInsert(write) && InsertLine(write, cursors, true));
}

// Tells whether an instance has got anything to save since the present save has written it, if it has. It
// knows only of what was tracked.
bool HasNewEdits(const _GrpInstS& instance) {
  return !instance.sent || instance.edits != instance.sent->edits;
}

bool HasChildrenToWrite(_GrpInstS& list, uint32_t line) {
  for (uint32_t slot = 0; slot < list.child_count; ++slot) {
    const _GrpInstS* child = GinstGetChildSlotH(list, line, slot);
    if (child && child->ModifiedLines() + child->modified_descendants > 0 && HasNewEdits(*child)) return true;
  }
  return false;
}

bool IsAllSent(_GrpInstS& list, uint32_t line) {
  if (!list.sent || list.sent->lines.empty()) return false;
  const Save::Line* noted = FindNotedLine(list, VinstGetLineBookmarkU(*list.rowset, line));
  return noted && noted->is_written && !noted->has_later_values && !HasChildrenToWrite(list, line);
}

void WriteList(Write& write, Cursors& cursors, bool is_again) {
  _GrpInstS& list = write.instance;
  const EmptyLines empty(list, is_again);
  const auto is_in = [&](uint32_t state, uint32_t line) {
    return StateOfLine(list, line) == state && !IsAllSent(list, line);
  };
  const auto is_changed = [&](uint32_t line) { return is_in(kLineChanged, line); };
  const auto update = [&] { return cursors.OpenForUpdate(write) && UpdateLine(write, cursors); };
  if (list.changed_lines > 0) {
    cursors.lets_wait = true;
    uint32_t updated = 0;
    const auto count_and_update = [&] {
      ++updated;
      return update();
    };
    if (!write.ForLines(is_changed, count_and_update)) return;
    // Handlers may have changed lines that the walk had passed.
    const auto is_left = [&](uint32_t line) {
      return is_changed(line) && std::ranges::find(cursors.waiting, VinstGetLineBookmarkU(*list.rowset, line),
                                                   &WaitingLine::bookmark) == cursors.waiting.end();
    };
    if (list.changed_lines > updated)
      write.ForLines(is_left, [&] { return UnsentValues(*list.group).empty() || update(); });
  }
  MovedRows moved(write);
  if (!write.Check(kSuccess)) return;
  if (list.deleted_lines > 0) {
    if (!cursors.OpenForDelete(write)) return;
    DeleteRemovedLines(write, cursors.remove, moved);
  }
  if (!write.Check(kSuccess) || !UpdateWaitingLines(write, cursors) || !moved.MoveAll()) return;
  if (list.inserted_lines > 0) {
    write.ForLines([&](uint32_t line) { return is_in(kLineInserted, line) && !empty.Have(line); },
                   [&] { return empty.HaveAdded(list) || InsertOrMoveLine(write, moved, cursors); });
  }
  if (!write.Check(kSuccess) || list.modified_descendants == 0) return;
  write.ForLines([&](uint32_t line) { return is_in(kLineUnchanged, line) && HasChildrenToWrite(list, line); },
                 [&] { return WriteChildren(write, UpdateCardGroup); });
}

void WriteRecord(Write& write, Cursors& cursors) {
  if (HasRow(write.instance)) {
    UpdateLine(write, cursors);
  } else if (cursors.OpenForInsert(write)) {
    InsertLine(write, cursors, true);
  }
}

void WriteCurrentLine(Write& write, Cursors& cursors) {
  _GrpInstS& list = write.instance;
  if (list.state == kLineUnchanged) {
    WriteChildren(write, UpdateCardGroup);
    return;
  }
  if (list.state == kLineChanged &&
      (!cursors.OpenForUpdate(write) || !UpdateLine(write, cursors) || list.state == kLineChanged))
    return;
  MovedRows moved(write);
  if (!write.Check(kSuccess)) return;
  if (list.state == kLineDeleted) {
    if (cursors.OpenForDelete(write)) DeleteCurrentLine(write, cursors.remove, moved);
  } else if (!GinstIsLineEmptyB(&list) && moved.MoveForCurrentLine()) {
    InsertOrMoveLine(write, moved, cursors);
  }
}

// Returns what has changed in the instance itself (kHasChangedLines ...).
uint32_t ChangesOf(_GrpInstS& instance, Extent extent) {
  if (instance.IsVertical()) return cards::IsRecordChanged(instance) ? kHasChangedLines : 0u;
  if (extent == Extent::kAllLines) return GinstGetGInstStateU(&instance);
  constexpr uint32_t kByState[] = {0, kHasChangedLines, kHasInsertedLines, kHasDeletedLines};
  return kByState[GinstGetLineStateU(&instance)];
}

bool OpenCursors(Write& write, uint32_t changes, Cursors& cursors) {
  return (!(changes & kHasInsertedLines) || cursors.OpenForInsert(write)) &&
         (!(changes & kHasChangedLines) || cursors.OpenForUpdate(write)) &&
         (!(changes & kHasDeletedLines) || cursors.OpenForDelete(write));
}

Outcome WriteChanges(_GrpInstS& instance, const Statements& sql, Extent extent, bool show) {
  if (!DbConnIsValidB(sql.connection)) return Outcome::Failure(kBadHandle);
  if (extent == Extent::kCurrentLine &&
      (!instance.Has(kGinstKeepsDeletedLines) || instance.current_line == 0))
    return Outcome::Failure(kBadParameter);
  Write write(instance, sql, show);
  const uint32_t changes = ChangesOf(instance, extent);
  const bool has_changes_below = GinstIsChildModifiedB(&instance, false);
  Cursors cursors;
  if (!write.Check(kSuccess) || !(changes || has_changes_below) || !HasNewEdits(instance))
    return write.outcome;
  // Handlers may have moved the masters, and may delete the instance while these are brought back.
  const auto waits = [&] {
    const cards::PathShown path(instance);
    return !path.result() && WaitsForMaster(instance);
  };
  const bool must_wait = sql.bind_masters && waits();
  if (!write.Check(kSuccess) || must_wait) return write.outcome;
  const bool is_again = instance.AwaitsReset();
  if (!is_again && !OpenCursors(write, changes, cursors)) return write.outcome;
  BeginWrite(write);
  write.WhileActive([&] {
    if (instance.IsVertical()) {
      WriteRecord(write, cursors);
    } else {
      extent == Extent::kCurrentLine ? WriteCurrentLine(write, cursors) : WriteList(write, cursors, is_again);
    }
  });
  EndWrite(write);
  return write.outcome;
}

bool HasMoreToSend(const InstanceRef& top) {
  if (top) TrackLine(*top.Get(), ScriptsWantKeyEvents());
  return top && cards::TrackDescendants(*top.Get()) == kSuccess && top.Get()->sent && HasNewEdits(*top.Get());
}

template <class First, class Next>
Outcome InRounds(_GrpInstS& instance, First write, Next write_rest) {
  const InstanceRef living(instance);
  Outcome outcome = write();
  for (int round = 1; round < kMostRounds && !outcome.status && HasMoreToSend(living); ++round)
    outcome = write_rest();
  return outcome;
}

template <auto first, auto next>
Outcome InRounds(_GrpInstS& instance, bool show) {
  return InRounds(
      instance, [&] { return first(instance, show); }, [&] { return next(instance, show); });
}

ResultCode ForScripts(const Outcome& outcome) {
  siblings::VarSetErrCodeV(outcome.status);
  return outcome.result;
}

// Raises the event before the insertion of a record that lacks a required answer, and returns whether
// handlers have given it. If not, the record gets no row, and forgets what else they have written.
bool GetMissingAnswers(Write& write) {
  _GrpInstS& record = write.instance;
  const LinesInWrite line(record, 0);
  std::vector<KeptValue> former;
  for (_FldS& field : FieldsOf(record.group, kSkipOutOfLine)) former.emplace_back(field);
  if (!write.RaiseOnLine(kEventBeforeRowInsert, LineArgument(record))) return false;
  for (_FldS& field : FieldsOf(record.group, kSkipOutOfLine)) {
    if (field.Has(kAttrKey) || !FldIsValNullB(&field) || !FldIsValRequiredB(&field)) continue;
    for (const KeptValue& value : former) value.PutBack();
    return false;
  }
  return true;
}

Outcome InsertLines(_GrpInstS& instance, const Statements& sql, bool show) {
  if (!DbConnIsValidB(sql.connection)) return Outcome::Failure(kBadHandle);
  ReturnToUnsaved(instance);
  Write write(instance, sql, show);
  Cursors cursors;
  if (!write.Open(cursors.insert, sql.insert)) return write.outcome;
  BeginWrite(write);
  write.WhileActive([&] {
    const EmptyLines empty(instance);
    const auto is_wanted = [&](uint32_t line) {
      return StateOfLine(instance, line) != kLineDeleted && !empty.Have(line);
    };
    const auto insert = [&] { return empty.HaveAdded(instance) || InsertLine(write, cursors, false); };
    bool is_announced = false, is_wanted_record = HasRow(instance) || instance.modified_descendants > 0 ||
                                                  cards::IsRecordChanged(instance);
    if (is_wanted_record && cards::IsLeftOut(instance)) {
      is_wanted_record = is_announced = GetMissingAnswers(write);
      if (!write.Check(kSuccess)) return;
    }
    if (instance.AwaitsReset() && (instance.IsHorizontal() || (instance.father && is_wanted_record)))
      CountAsNew(instance);
    if (instance.IsHorizontal()) {
      const LinesInWrite lines(instance, 0);
      write.ForLines(is_wanted, insert);
    } else if (is_wanted_record) {
      InsertLine(write, cursors, false, is_announced);
    } else {
      instance.lacks_row = true;
      ChangeLineState(instance, kLineUnchanged);
      instance.sent.reset();  // nothing was sent that a later failure would take back
    }
  });
  EndWrite(write);
  return write.outcome;
}

}  // namespace

Outcome rowsets::WriteChanges(_GrpInstS& instance, const Statements& sql, bool show) {
  ReturnToUnsaved(instance);
  const auto write = [&] { return ::WriteChanges(instance, sql, Extent::kAllLines, show); };
  return InRounds(instance, write, write);
}

Outcome rowsets::InsertAll(_GrpInstS& instance, const Statements& sql, bool show) {
  return InRounds(
      instance, [&] { return InsertLines(instance, sql, show); },
      [&] { return ::WriteChanges(instance, sql, Extent::kAllLines, show); });
}

bool rowsets::HoldsUnsentValues(const _GrpInstS& instance) {
  const FieldSet fields = UnsentValues(*instance.group);
  if (fields.empty()) return false;
  if (!instance.card_group) {
    return std::ranges::any_of(fields, [](const _FldS* field) {
      return !field->Has(kAttrKey | kAttrNotInMainTable) && !NameOf(field->column).empty();
    });
  }
  if (instance.card_group->given_statements & kSqlCmdUpdate) {
    const std::u16string_view text = TextOrEmpty(instance.card_group->statements[kSpicingUpdate]);
    return std::ranges::any_of(fields, [&](const _FldS* field) { return Binds(text, *field); });
  }
  std::u16string text;
  return BuildOwnUpdate(instance, nullptr, fields, text) != kSuccess || !text.empty();
}

ResultCode GinstInsertCardF(_GrpInstS* instance, ResultCode* status, bool show_errors) {
  return WriteCardInstance(instance, status, show_errors, {kEventBeforeCardInsert, kEventAfterCardInsert},
                           InRounds<InsertCardGroup, UpdateCardGroup>);
}

ResultCode GinstUpdateCardF(_GrpInstS* instance, ResultCode* status, bool show_errors) {
  return WriteCardInstance(instance, status, show_errors, {kEventBeforeCardUpdate, kEventAfterCardUpdate},
                           InRounds<UpdateCardGroup, UpdateCardGroup>);
}

ResultCode GinstUpdateCardLineF(_GrpInstS* instance, ResultCode* status, bool show_errors) {
  return WriteCardInstance(instance, status, show_errors,
                           {kEventBeforeCardUpdate, kEventAfterCardUpdate, true},
                           InRounds<UpdateCurrentLine, UpdateCurrentLine>);
}

ResultCode GinstUpdateLinesUsingSqlCmdF(_DbConnectS* connection, _GrpInstS* instance, const char16_t* insert,
                                        const char16_t* update, const char16_t* remove, uint32_t, uint32_t,
                                        bool show_errors) {
  const DatabaseCall call;
  if (!IsInstance(instance)) return ForScripts(Outcome::Failure(kBadHandle));
  Statements sql(connection);
  sql.insert = TextOrEmpty(insert);
  sql.update = TextOrEmpty(update);
  sql.remove = TextOrEmpty(remove);
  return ForScripts(WriteChanges(*instance, sql, show_errors));
}

ResultCode GinstInsertLinesUsingSqlCmdF(_DbConnectS* connection, _GrpInstS* instance, const char16_t* insert,
                                        uint32_t, uint32_t, bool show_errors) {
  const DatabaseCall call;
  if (!IsInstance(instance)) return ForScripts(Outcome::Failure(kBadHandle));
  Statements sql(connection);
  sql.insert = TextOrEmpty(insert);
  return ForScripts(InsertAll(*instance, sql, show_errors));
}
