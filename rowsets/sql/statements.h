// What reading, writing and deleting share: the statements of an instance, and the work on one instance.
#pragma once

#include <functional>
#include <string>
#include <utility>

#include "environment/windows/wait_cursor.h"
#include "fields/values/unshown_values.h"
#include "rowsets/cards/card.h"
#include "rowsets/lines/visiting.h"
#include "rowsets/sql/errors.h"
#include "rowsets/sql/saves.h"
#include "rowsets/sql/sql.h"
#include "siblings/database.h"
#include "zqkrnl/ginstdb.h"
#include "zqkrnl/prg.h"

namespace rowsets {

// The table of lines that belong to no card group, for the statements that the kernel builds on the way.
class LineTable {
 public:
  virtual ~LineTable() = default;
  // These return what BuildUpdate and BuildKeyUpdate build for a card group.
  virtual std::u16string UpdateOf(const FieldSet& fields) const = 0;
  virtual std::u16string KeyUpdate() const = 0;
  // Binds the inputs that are no fields of the line. It is called before each execution. Inputs that the text
  // does not have are no failure.
  virtual ResultCode Bind(_FVSqlS* cursor) const = 0;
};

// The statements for an instance. An empty text runs nothing. They are copies, since handlers may give a card
// group others.
struct Statements {
  explicit Statements(_DbConnectS* connection_or_null)
      : connection(connection_or_null ? connection_or_null : DbDataConnH()) {}
  // Takes the statements of a card group that the mask names (kSqlCmdSelect ...).
  Statements(const _CardGrpS& card_group, uint32_t mask);

  _DbConnectS* connection;
  // Whether the statements bind the masters' keys, and so reach no other rows than those of the instance.
  bool bind_masters = false;
  const LineTable* table = nullptr;  // for lines without a card group, whose caller words the usual failures
  // The statements that the kernel has not made (kSqlCmdSelect ...). Nobody judges how many rows they reach.
  uint32_t given = ~0u;
  std::u16string select, insert, update, remove;
};
inline _DbConnectS* ConnectionOf(const _GrpInstS& instance) {
  _DbConnectS* own = instance.card_group ? instance.card_group->connection : nullptr;
  return own ? own : DbDataConnH();
}

// Lives as long as an exported operation on the database.
class DatabaseCall {
 public:
  DatabaseCall() { PrgClearErrorListV(); }

 private:
  WaitCursor hourglass_;
  UnshownValues unshown_values_;  // of all rows
};

// Opens a statement, but leaves the cursor closed for an empty text. A failure is in the error list then. A
// SELECT runs at once.
ResultCode OpenStatement(siblings::DbCursor& cursor, const Statements& sql, const std::u16string& text,
                         _GrpInstS& instance, bool show);

inline ResultCode RaiseEvent(uint32_t event, const void* object, const void* argument = nullptr) {
  return static_cast<ResultCode>(PrgTriggerEventUl(event, object, argument));
}

inline const void* LineArgument(_GrpInstS& instance) { return AsArgument(GinstGetCurLineU(&instance)); }

// Reads the rows of the SELECT into the instance, which is active afterwards. Returns kNotFound only for a
// record without a row.
ResultCode ReadLines(const Statements& sql, _GrpInstS& instance, void* form, bool append, bool show);

// Forgets the saves of an instance and what its rows held, before new rows are read. Should a pending save be
// taken back later, the new lines have nothing to save again.
void ForgetFormerRows(_GrpInstS& instance);
// These are called around the fetch of a row, which marks what it fetches. Columns that the SELECT leaves out
// keep their values, and are marked, too.
inline void ExpectRow(KXGrp& group) {
  for (_FldS& field : FieldsOf(&group)) field.stored.AwaitRow();
}
inline void TakeFetchedRow(KXGrp& group) {
  for (_FldS& field : FieldsOf(&group)) field.stored.Settle(RowMark::kFetched);
}

// Returns what follows the columns in a SELECT that finds the row of an UPDATE of the kernel, with the same
// inputs.
std::u16string FromOf(std::u16string_view update);
inline std::u16string FindRowOf(std::u16string_view update) { return u"SELECT 1" + FromOf(update); }

// The two answers of a write (ginstdb.h).
struct Outcome {
  static Outcome Failure(ResultCode code) { return {code, code}; }

  ResultCode status = kSuccess, result = kSuccess;
};

// Stands for a line that a handler can't write up to the end of the scope, neither alone nor with its whole
// list or a master. While it is inserted, another write would insert it once more, and so with what is still
// to be inserted below it. While it is deleted, another write would raise the events of that again and again.
class LinesInWrite {
 public:
  static constexpr uint32_t kAllGroups = ~0u;

  // The line is named by its bookmark; 0 stands for all lines, and for a record.
  LinesInWrite(_GrpInstS& instance, uint64_t line)
      : instance_(instance), line_(line), outer_(std::exchange(innermost_, this)) {}
  ~LinesInWrite() { innermost_ = outer_; }
  LinesInWrite(const LinesInWrite&) = delete;
  // Notes how many card groups below the line are stored. With kAllGroups the line can be written again.
  void NoteStored(uint32_t groups) { stored_groups_ = groups; }
  // Returns whether a write of that line and all below it is one of those that a handler can't do now. With
  // `inserts` it inserts everything, also what is stored already.
  static bool AreIn(const _GrpInstS& instance, uint64_t line, bool inserts);

 private:
  static inline thread_local const LinesInWrite* innermost_ = nullptr;
  const InstanceRef instance_;
  const uint64_t line_;
  uint32_t stored_groups_ = 0;
  const LinesInWrite* const outer_;
};

// Returns whether a statement can't reach the rows of the instance yet: a master is deleted, or its row
// comes, or gets its new key, only later in the save. Then the instance counts as edited, so that the next
// round of the save comes back to it. The masters are in their fields.
bool WaitsForMaster(_GrpInstS& instance);

// The writing of one instance. Each step returns whether the work goes on, and keeps the first failure. A
// step that succeeds leaves the instance alive.
class Write {
 public:
  Write(_GrpInstS& written, const Statements& statements, bool show_errors, bool deletes_tree = false)
      : instance(written), sql(statements), show(show_errors), living(written), deletes_all(deletes_tree) {}

  bool Check(ResultCode code) { return Take(Outcome::Failure(code)); }
  bool Take(const Outcome& other);  // such as that of a detail

  bool Open(siblings::DbCursor& cursor, const std::u16string& text);
  // Runs a statement. Returns false, without a failure, also when it must wait for a master.
  bool Execute(_FVSqlS* cursor_or_null);
  // Finds out whether a row is there. `text` is a SELECT of it, and `bind` binds those of its inputs that are
  // no fields.
  template <class Bind>
  bool FindRow(const std::u16string& text, Bind bind, bool& is_there) {
    siblings::DbCursor row;
    if (!Check(row.OpenOnGroup(sql.connection, text.c_str(), instance.group, kReportNever))) return false;
    bind(row);
    if (!Execute(row)) return false;
    is_there = DbFetchF(row) != kNotFound;
    return true;
  }
  // Runs the UPDATE of the line in the fields; `text` is that of the cursor. Fails with kBadRecord when the
  // row is gone, and with kAlreadyExists when there are several with its key. So does a DELETE.
  bool ExecuteUpdate(_FVSqlS* cursor_or_null, const std::u16string& text);
  // Runs the DELETE of the line in the fields. That the row is gone already is no failure. But "=" finds no
  // row by an empty key part, which fails with kBadRecord.
  bool ExecuteDelete(_FVSqlS* cursor_or_null);
  bool ReachesNoOtherRow(_FVSqlS* cursor);

  // Runs `work` while the line in the fields and those that lead to it stay there, wherever handlers go
  // meanwhile.
  bool HoldPath(const std::function<bool()>& work);

  // Raises an event. A refusal is reported and becomes the status.
  bool Raise(uint32_t event, const void* argument = nullptr);
  // Runs `raise`, which raises an event. The write fails when a handler takes back what was written before.
  bool KeepWork(const std::function<bool()>& raise);
  // Raises an event of a row by KeepWork.
  bool RaiseOfRow(uint32_t event, const void* argument = nullptr);
  // Raises an event of the line in the fields by KeepWork, and brings the line back into them afterwards.
  bool RaiseOnLine(uint32_t event, const void* argument);

  // Selects the lines of a list that `is_wanted`, in turn, and calls `visit` once for each while it returns
  // true. Handlers may add, delete and sort lines.
  template <class Filter, class Visit>
  bool ForLines(Filter is_wanted, Visit visit) {
    std::unordered_set<uint64_t> visited;
    for (uint32_t line = 1; line <= instance.line_count; ++line) {
      if (!is_wanted(line)) continue;
      const HeldLine position(instance, VinstGetLineBookmarkU(*instance.rowset, line));
      if (!visited.insert(position.bookmark()).second) continue;
      if (!VisitLine(position, visit)) return false;
      const uint32_t now = position.Number();
      line = now ? now : line - 1;
    }
    return true;
  }
  template <class Visit>
  bool VisitLine(const HeldLine& position, Visit visit) {
    if (!Check(GinstExSelLineF(&instance, position.Number(), 0, 0))) return false;
    // A handler of the selection may have deleted the line, or gone to another one.
    if (position.Number() && !(Check(position.Resume()) && visit())) return false;
    return Check(Reselect(living));
  }

  // Runs `work` with the instance active and its current line saved; afterwards that line is current again,
  // and the former instance active.
  template <class Work>
  void WhileActive(Work work) {
    TemporarySelection selected(instance);
    if (!Check(selected.failure()) || !SaveCurrentLine()) return;
    const HeldLine position(instance);
    work();
    if (position.Number()) Expect(position.Resume(), Place(Module::ginstdb, 1));
  }
  bool SaveCurrentLine();
  // Takes the result of an execution, and tells of a failure.
  bool Report(_FVSqlS* cursor, ResultCode code);
  bool ExecuteAndReport(_FVSqlS* cursor);

  // Returns false, with a message, when the text would reach other rows than that of one line of a list.
  bool RequireKey(const std::u16string& text);

  _GrpInstS& instance;
  const Statements& sql;
  const bool show;
  const InstanceRef living;
  const bool deletes_all;  // all lines go with their master, as it was
  // Whether a statement can wait for another row to give up a value. It `must_wait` then, which is no
  // failure, and `taken_columns` names those of the value, if the database does.
  bool can_wait = false, must_wait = false;
  std::u16string taken_columns;
  Outcome outcome;
};

// Settles an earlier save before another one: what a rollback has taken back is to be saved again, and the
// rest gets the reset that the host has left out. Returns kBadHandle when the instance is gone.
ResultCode SettleEarlierSave(_GrpInstS& top);

// ---- Passes

// Writes what has changed in an instance, or inserts all of its lines.
Outcome WriteChanges(_GrpInstS& instance, const Statements& sql, bool show);
Outcome InsertAll(_GrpInstS& instance, const Statements& sql, bool show);

class MovedRows;
// These run the DELETE pass of an active list, over its current line or over all its deleted ones.
bool DeleteCurrentLine(Write& write, _FVSqlS* cursor, MovedRows& moved);
bool DeleteRemovedLines(Write& write, _FVSqlS* cursor, MovedRows& moved);

// The frame of an exported write of a card's instance: its two events and the path of its masters around
// `work`. Returns the result.
struct CardEvents {
  uint32_t before, after;
  bool of_line = false;  // they get the current line, and a refusal is only returned
};
ResultCode WriteCardInstance(_GrpInstS* instance, ResultCode* status, bool show, CardEvents events,
                             Outcome (*work)(_GrpInstS& instance, bool show));

}  // namespace rowsets
