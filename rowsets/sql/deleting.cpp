// Deleting the rows of lines, each after all that lies below it. A child card group goes in one of two ways:
//
//   line by line   each line with its events and its own details
//   by statement   one DELETE for each card group of its tree, the deepest first, without the conditions that
//                  bind to groups below the deleted line:
//
//     DELETE FROM TAXES WHERE ORDNO=:ORD.NO AND LINENO=:LINE.NO AND KIND=:TAX.KIND
//                                          ^ cut here for a deleted order
//
// What is left of each text must name the deleted line and nothing below it. Where that is not so, as under a
// broken key, the child goes line by line, and is read for that if need be.
//
// When a line has no row, nothing is deleted for it, nor below it: by now its key may be that of somebody
// else's row. The events come all the same.
//
// Under a broken key the rows below are found by the line's own key, whoever its master is. So the line is
// asked for first: all below it stays when somebody else has given it to another master.
#include "rowsets/sql/conditions.h"
#include "rowsets/sql/moving.h"
#include "rowsets/sql/others_changes.h"
#include "siblings/scripts.h"
#include "zqkrnl/fldline.h"

using namespace rowsets;
using siblings::DbCursor;

namespace {

constexpr uint32_t kCopyNotDeleted = Place(Module::ginstdb, 20);

Outcome DeleteAllRows(_GrpInstS& instance, bool show, bool have_rows = true);

// ---- By statement

Outcome RunDelete(const Statements& sql, KXGrp* group, bool show, uint32_t option = 0) {
  if (!DbConnIsValidB(sql.connection)) return Outcome::Failure(kBadHandle);
  if (sql.remove.empty()) return {};
  DbCursor cursor;
  if (ResultCode result = cursor.Open(sql.connection, sql.remove.c_str(), show ? kReportAlways : kReportNever,
                                      static_cast<int32_t>(option))) {
    return Outcome::Failure(AddConnectionError({sql.connection, nullptr, group}, result));
  }
  const ResultCode status = DbExecF(cursor);
  return {status, status ? ReportSqlError({sql.connection, nullptr, group, cursor}, status, show) : kSuccess};
}

bool Names(const BindName& bind, const _CardGrpS& card_group) {
  return platform::EqualNoCase(bind.group, cards::GroupNameOf(card_group));
}

bool IsInTree(const BindName& bind, _CardGrpS& top) {
  for (const _CardGrpS& card_group : cards::TreeOf(&top)) {
    if (Names(bind, card_group)) return true;
  }
  return false;
}

bool IsOnPath(const BindName& bind, const _CardGrpS* card_group) {
  while (card_group && !Names(bind, *card_group)) card_group = card_group->father;
  return card_group;
}

// Makes a DELETE of the tree of `child` one for all rows below a line of its father. Returns false when it
// can't be done.
bool CutForMaster(std::u16string& text, _CardGrpS& child) {
  const _CardGrpS& master = *child.father;
  std::vector<Condition> conditions = ConditionsOf(text);
  const auto is_below = [&](const BindName& bind) { return IsInTree(bind, child); };
  size_t end = text.size();
  for (; conditions.size() > 1; conditions.pop_back()) {
    const Condition& last = conditions.back();
    if (last.binds.empty() || !std::ranges::all_of(last.binds, is_below)) break;
    end = last.start;
  }
  // The lines of a list differ by its own key; a record is known by those of its masters, too.
  const bool needs_own_key =
      master.settings.type == kHorizontalInstance && master.group->GetNbOfPrimKeyFldU();
  bool names_line = false;
  for (const Condition& condition : conditions) {
    for (const BindName& bind : condition.binds) {
      if (is_below(bind) || !IsOnPath(bind, &master)) return false;
      names_line |= !needs_own_key || Names(bind, master);
    }
  }
  text.resize(end);
  return names_line;
}

bool IsMadeByKernel(const Statements& deletion) {
  return !(deletion.given & kSqlCmdDelete) && !deletion.remove.empty();
}

struct Step {
  Statements sql;
  KXGrp* group;
};

// Adds the statements of a card group's tree, the deepest first. Returns false when one of them can't be cut.
bool PlanStatements(_CardGrpS& card_group, _CardGrpS& top, std::vector<Step>& steps) {
  for (_CardGrpS& child : cards::ChildrenOf(card_group)) {
    if (!PlanStatements(child, top, steps)) return false;
  }
  Statements& sql = steps.emplace_back(Step{Statements(card_group, kSqlCmdDelete), card_group.group}).sql;
  return sql.remove.empty() || CutForMaster(sql.remove, top);
}

// ---- The details of the line in the fields

// Deletes rows with all that lies below them. One object serves all lines of one pass.
class Cascade {
 public:
  // `moved` may be null. `have_rows` tells whether the lines above have rows.
  explicit Cascade(Write& write, MovedRows* moved = nullptr, bool have_rows = true)
      : write_(write), moved_(moved), have_rows_(have_rows) {
    if (write.instance.child_count == 0) return;
    const uint32_t optimization = CardDefGetDeleteOptimizationU(write.instance.card_group->card);
    for (_CardGrpS& card_group : cards::ChildrenOf(*write.instance.card_group)) {
      Child& child = children_.emplace_back(Child{&card_group});
      child.has_statements = PlanStatements(card_group, card_group, child.steps);
      child.prefers_statements = optimization == kDeleteByStatement ||
                                 (optimization == kDeleteLeavesByStatement && card_group.children.count == 0);
    }
  }

  using Resume = std::function<bool()>;
  // Deletes the row of the line in the fields, after all below it. One that only goes on under another key
  // stays. `resume` puts the line back into the fields after handlers.
  bool DeleteRow(_FVSqlS* cursor, const Resume& resume) {
    if (moved_ && moved_->KeepRow()) return true;
    const bool has_row = have_rows_ && HasRow(write_.instance);
    std::optional<siblings::ReadBeforeWrite> until_deleted;
    bool is_there = true;
    if (has_row && MayLoseMaster() && !(FindRowToDelete(write_, until_deleted, is_there) && resume()))
      return false;
    return (!is_there || Run(has_row, resume)) && (!has_row || write_.ExecuteDelete(cursor));
  }
  bool DeleteRow(_FVSqlS* cursor) {
    const HeldLine position(write_.instance);
    return DeleteRow(cursor, [&] { return write_.Check(position.Resume()); });
  }

 private:
  // Returns whether the rows below the line would be deleted, too, when it belongs to another master by now.
  bool MayLoseMaster() const {
    const _CardGrpS* card_group = write_.instance.card_group;
    return !children_.empty() && card_group->father && card_group->settings.key_broken &&
           IsMadeByKernel(write_.sql);
  }

  // Deletes all that lies below the line in the fields. A line of the deleted-line list is not current, and
  // has no child instances any more.
  bool Run(bool has_row, const Resume& resume) {
    const bool has_instances = write_.instance.HasCurrentLine();
    return std::ranges::all_of(children_, [&](const Child& child) {
      const bool by_instance = has_instances && !(child.prefers_statements && child.has_statements);
      const bool is_deleted = by_instance ? DeleteInstance(child, has_row) : !has_row || DeleteUnread(child);
      return is_deleted && resume();
    });
  }

  struct Child {
    _CardGrpS* card_group;
    std::vector<Step> steps = {};
    bool has_statements = false, prefers_statements = false;
  };

  bool DeleteInstance(const Child& child, bool has_row) {
    _GrpInstS& master = write_.instance;
    const uint32_t slot = child.card_group->id;
    const bool is_read = GinstGetChildSlotH(master, 0, slot);
    if (!has_row)
      return !is_read || write_.Take(DeleteAllRows(*GinstGetChildSlotH(master, 0, slot), write_.show, false));
    const HeldLine line(master);
    if (!is_read &&
        !(write_.Check(cards::ReadDelayedParts(*master.card_instance, master, child.card_group, true)) &&
          write_.Check(line.Resume()))) {
      return false;
    }
    // A handler may have refused the reading or hidden rows, and a limit may have cut it short.
    _GrpInstS* instance = GinstGetChildSlotH(master, 0, slot);
    if (!instance || !instance->all_lines_read || instance->has_hidden_rows) return DeleteUnread(child);
    const bool is_deleted = write_.Take(DeleteAllRows(*instance, write_.show)) &&
                            write_.Check(line.Resume()) && DeleteAddedRows(child);
    // If the details stayed and the save was undone, they would hide the rows that are there then.
    if (!is_read && line.Resume() == kSuccess) GinstDelChildSlotV(master, 0, slot, false);
    return is_deleted;
  }

  // Deletes the rows that others have added since the child instance was read. A DELETE of the application's
  // may only mark rows, which would be found once more.
  bool DeleteAddedRows(const Child& child) {
    return !IsMadeByKernel(Statements(*child.card_group, kSqlCmdDelete)) || DeleteUnread(child, true);
  }

  // The rows are found by the keys of the line and its masters alone.
  bool DeleteUnread(const Child& child, bool line_by_line = false) {
    return write_.HoldPath([&] {
      if (line_by_line || !child.has_statements) return write_.Take(ReadAndDelete(*child.card_group));
      return std::ranges::all_of(child.steps, [&](const Step& step) {
        return write_.Take(RunDelete(step.sql, step.group, write_.show));
      });
    });
  }

  // Reads the details into an instance that belongs to no line, and deletes their rows one by one.
  Outcome ReadAndDelete(_CardGrpS& card_group) {
    _CardInstS& card = *write_.instance.card_instance;
    const KeptSelection kept(&card_group);
    const cards::DelayScope read_all(card, false);
    const InstanceRef copy(GinstCreateChildGInstH(nullptr, &card, &card_group));
    if (!copy) return Outcome::Failure(kOutOfMemory);
    copy.Get()->max_lines_to_read = 0;
    GinstFreezeLineEventI(copy.Get(), kFreezeBoth);  // for good
    const ResultCode read =
        ReadLines(Statements(card_group, kSqlCmdSelect), *copy.Get(), nullptr, false, write_.show);
    Outcome outcome = Outcome::Failure(read == kNotFound ? kSuccess : read);
    if (!read) outcome = DeleteAllRows(*copy.Get(), write_.show);
    if (copy) Expect(GinstDeleteTreeF(*copy.Get(), false, true), kCopyNotDeleted);
    return outcome;
  }

  Write& write_;
  MovedRows* moved_;
  const bool have_rows_;
  std::vector<Child> children_;
};

// ---- Lines

bool IsToDelete(_GrpInstS& list, uint32_t line) {
  return StateOfLine(list, line) == kLineDeleted && !IsRowDeleted(list, line);
}

void NoteDeletion(_GrpInstS& instance) {
  if (instance.sent) instance.sent->deleted_lines.insert(CurrentBookmark(instance));
}

bool DeleteLine(Write& write, Cascade& cascade, _FVSqlS* cursor) {
  std::optional<LinesInWrite> line(std::in_place, write.instance, CurrentBookmark(write.instance));
  if (!write.RaiseOnLine(kEventBeforeRowDelete, nullptr) || !ReturnToKeyOfRow(write) ||
      !cascade.DeleteRow(cursor))
    return false;
  line.reset();
  NoteDeletion(write.instance);
  return write.RaiseOfRow(kEventAfterRowDelete);
}

// Makes the list active again after a handler, and leaves its current line.
bool LeaveLines(Write& write) {
  if (!write.Check(Reselect(write.living)) || !write.SaveCurrentLine()) return false;
  LeaveLine(write.instance);
  return true;
}

bool DeleteListEntry(Write& write, Cascade& cascade, _FVSqlS* cursor, uint32_t entry, void* values) {
  _GrpInstS& list = write.instance;
  uint64_t changes = 0;
  const auto load = [&] {
    if (!LeaveLines(write)) return false;
    changes = list.rowset->changes;
    SuppressedLineEvents no_line_changes(list);
    return write.Check(GinstReadDelLineF(&list, entry, values));
  };
  const auto resume = [&] {  // a handler who has deleted the last line leaves blank fields
    return (list.IsActive() && list.current_line == 0 && list.rowset->changes == changes) || load();
  };
  std::optional<LinesInWrite> lines(std::in_place, list, 0);
  if (!load() || !write.RaiseOfRow(kEventBeforeRowDelete, values) || !resume()) return false;
  if (!cascade.DeleteRow(cursor, resume)) return false;
  lines.reset();
  if (list.sent) list.sent->deletions = entry;
  return write.RaiseOfRow(kEventAfterRowDelete, values);
}

bool DeleteListEntries(Write& write, Cascade& cascade, _FVSqlS* cursor) {
  _GrpInstS& list = write.instance;
  if (!list.HasDeletedList() || list.deleted_lines == 0) return true;
  const HeldLine position(list);
  if (!LeaveLines(write)) return false;
  std::vector<uint8_t> values;
  for (uint32_t entry = CountDeletedRows(list) + 1; entry <= list.deleted_lines; ++entry) {
    values.resize(FldComputeAllGrpFldValSizeU(list.GroupName()) + 1);  // a handler may add fields
    if (!DeleteListEntry(write, cascade, cursor, entry, values.data())) break;
  }
  ResultCode back = Reselect(write.living);
  if (!back && list.current_line == 0)
    back = ReturnToLine(list, std::min(std::max(position.Number(), 1u), list.line_count));
  return write.Check(back);
}

// Deletes the row of a record, or those of all lines and deleted lines.
Outcome DeleteAllRows(_GrpInstS& instance, bool show, bool have_rows) {
  const Statements sql(*instance.card_group, kSqlCmdDelete);
  Write write(instance, sql, show, true);
  DbCursor cursor;
  if (!write.Open(cursor, sql.remove)) return write.outcome;
  write.WhileActive([&] {
    Cascade cascade(write, nullptr, have_rows);
    const auto delete_lines = [&](bool deleted) {
      return write.ForLines(
          [&](uint32_t line) {
            return deleted ? IsToDelete(instance, line) : StateOfLine(instance, line) != kLineDeleted;
          },
          [&] { return DeleteLine(write, cascade, cursor); });
    };
    if (instance.IsVertical()) {
      DeleteLine(write, cascade, cursor);
    } else if (DeleteListEntries(write, cascade, cursor)) {
      // A new line may have the key of a deleted one, whose details would be in the way.
      if (delete_lines(true)) delete_lines(false);
    }
  });
  return write.outcome;
}

Outcome DeleteCardGroup(_GrpInstS& instance, bool show) {
  if (CardDefGetDeleteOptimizationU(instance.card_group->card) != kDeleteByStatement)
    return DeleteAllRows(instance, show);
  const Statements sql(*instance.card_group, kSqlCmdDelete);
  Write write(instance, sql, show, true);
  DbCursor cursor;
  if (!instance.HasCurrentLine() || !write.RequireKey(sql.remove) || !write.Open(cursor, sql.remove))
    return write.outcome;
  write.WhileActive([&] {
    if (ReturnToKeyOfRow(write)) Cascade(write).DeleteRow(cursor);
  });
  return write.outcome;
}

}  // namespace

bool rowsets::DeleteCurrentLine(Write& write, _FVSqlS* cursor, MovedRows& moved) {
  Cascade cascade(write, &moved);
  return !IsToDelete(write.instance, write.instance.current_line) || DeleteLine(write, cascade, cursor);
}

bool rowsets::DeleteRemovedLines(Write& write, _FVSqlS* cursor, MovedRows& moved) {
  Cascade cascade(write, &moved);
  if (write.instance.HasDeletedList()) return DeleteListEntries(write, cascade, cursor);
  return write.ForLines([&](uint32_t line) { return IsToDelete(write.instance, line); },
                        [&] { return DeleteLine(write, cascade, cursor); });
}

ResultCode GinstDeleteCardF(_GrpInstS* instance, ResultCode* status, bool show_errors) {
  return WriteCardInstance(instance, status, show_errors, {kEventBeforeCardDelete, kEventAfterCardDelete},
                           DeleteCardGroup);
}

ResultCode GinstDeleteLinesUsingSqlCmdF(_DbConnectS* connection, const char16_t* remove, uint32_t levels,
                                        uint32_t option, bool show_errors) {
  const DatabaseCall call;
  Statements sql(connection);
  sql.remove = WithoutKeyLevels(TextOrEmpty(remove), levels);
  const Outcome outcome = RunDelete(sql, nullptr, show_errors, option);
  siblings::VarSetErrCodeV(outcome.status);
  return outcome.result;
}
