// What reading, writing and deleting share: the statements of an instance, and the work on one instance.
#pragma once

#include <string>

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
  // As BuildUpdate and BuildKeyUpdate.
  virtual std::u16string UpdateOf(const FieldSet& fields) const = 0;
  virtual std::u16string KeyUpdate() const = 0;
  // What is no field of the line. Before each execution; inputs that the text does not have are no failure.
  virtual ResultCode Bind(_FVSqlS* cursor) const = 0;
};

// An empty text runs nothing. They are copies, since handlers may give a card group others.
struct Statements {
  explicit Statements(_DbConnectS* connection_or_null)
      : connection(connection_or_null ? connection_or_null : DbDataConnH()) {}
  // Those that the mask names (kSqlCmdSelect ...).
  Statements(const _CardGrpS& card_group, uint32_t mask);

  _DbConnectS* connection;
  bool bind_masters = false;         // their keys, and so reach no other rows than those of the instance
  const LineTable* table = nullptr;  // of lines without a card group. Their caller words the usual failures
  uint32_t given = ~0u;  // kSqlCmdSelect ...: not made by the kernel. Nobody judges how many rows they reach
  std::u16string select, insert, update, remove;
};
inline _DbConnectS* ConnectionOf(const _GrpInstS& instance) {
  _DbConnectS* own = instance.card_group ? instance.card_group->connection : nullptr;
  return own ? own : DbDataConnH();
}

// Of an exported operation.
class DatabaseCall {
 public:
  DatabaseCall() { PrgClearErrorListV(); }

 private:
  WaitCursor hourglass_;
  UnshownValues unshown_values_;  // of all rows
};

// Leaves the cursor closed for an empty text. A failure is in the error list then. A SELECT runs at once.
ResultCode OpenStatement(siblings::DbCursor& cursor, const Statements& sql, const std::u16string& text,
                         _GrpInstS& instance, bool show);

inline ResultCode RaiseEvent(uint32_t event, const void* object, const void* argument = nullptr) {
  return static_cast<ResultCode>(PrgTriggerEventUl(event, object, argument));
}

inline const void* LineArgument(_GrpInstS& instance) { return AsArgument(GinstGetCurLineU(&instance)); }

// With that SELECT, into the instance, which is active afterwards. kNotFound only for a record without a row.
ResultCode ReadLines(const Statements& sql, _GrpInstS& instance, void* form, bool append, bool show);

// Before new rows come. Also of pending work that is taken back later, nobody has typed anything since.
void ForgetFormerRows(_GrpInstS& instance);
// Around the fetch of a row, which marks what it fetches. Columns that the SELECT leaves out stay as they
// are, too.
inline void ExpectRow(KXGrp& group) {
  for (_FldS& field : FieldsOf(&group)) field.stored.AwaitRow();
}
inline void TakeFetchedRow(KXGrp& group) {
  for (_FldS& field : FieldsOf(&group)) field.stored.Settle(RowMark::kFetched);
}

// What follows the columns in a SELECT that finds the row of an UPDATE of the kernel, with the same inputs.
std::u16string FromOf(std::u16string_view update);
inline std::u16string FindRowOf(std::u16string_view update) { return u"SELECT 1" + FromOf(update); }

// The two answers of a write (ginstdb.h).
struct Outcome {
  static Outcome Failure(ResultCode code) { return {code, code}; }

  ResultCode status = kSuccess, result = kSuccess;
};

// The writing of one instance. Each step answers whether the work goes on, and keeps the first failure. A
// step that succeeds leaves the instance alive.
class Write {
 public:
  Write(_GrpInstS& written, const Statements& statements, bool show_errors, bool deletes_tree = false)
      : instance(written), sql(statements), show(show_errors), living(written), deletes_all(deletes_tree) {}

  bool Check(ResultCode code) { return Take(Outcome::Failure(code)); }
  bool Take(const Outcome& other);  // as of a detail

  bool Open(siblings::DbCursor& cursor, const std::u16string& text);
  // Also false, without a failure, when a handler has given a master another key. What is left waits then.
  bool Execute(_FVSqlS* cursor_or_null);
  // Of a SELECT of that row, whose other inputs `bind` binds.
  template <class Bind>
  bool FindRow(const std::u16string& text, Bind bind, bool& is_there) {
    siblings::DbCursor row;
    if (!Check(row.OpenOnGroup(sql.connection, text.c_str(), instance.group, kReportNever))) return false;
    bind(row);
    if (!Execute(row)) return false;
    is_there = DbFetchF(row) != kNotFound;
    return true;
  }
  // Of the line in the fields, with the text of the cursor. kBadRecord when the row is gone; here and for a
  // DELETE kAlreadyExists when there are several with its key.
  bool ExecuteUpdate(_FVSqlS* cursor_or_null, const std::u16string& text);
  // One that is gone already is done. But "=" finds no row by an empty key part: kBadRecord then.
  bool ExecuteDelete(_FVSqlS* cursor_or_null);
  bool ReachesNoOtherRow(_FVSqlS* cursor);

  // A refusal is reported and becomes the status.
  bool Raise(uint32_t event, const void* argument = nullptr);
  // The same; the instance is active and on its line again afterwards.
  bool RaiseOnLine(uint32_t event, const void* argument);

  // Selects the lines of a list that `is_wanted`, in turn, and calls `visit` once for each while it answers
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
    // Unless a handler of the selection has deleted it. He may also have gone to another one.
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
  // Of an execution, which is told.
  bool Report(_FVSqlS* cursor, ResultCode code);
  bool ExecuteAndReport(_FVSqlS* cursor);

  // False, with a message, when the text would reach other rows than that of one line of a list.
  bool RequireKey(const std::u16string& text);

  _GrpInstS& instance;
  const Statements& sql;
  const bool show;
  const InstanceRef living;
  const bool deletes_all;  // with the master, as it was
  // Whether a statement can wait for another row to give up a value. It `must_wait` then, which is no
  // failure, and `taken_columns` names those of the value, if the database does.
  bool can_wait = false, must_wait = false;
  std::u16string taken_columns;
  Outcome outcome;
};

// Before another save: what a rollback has taken back is to be saved again, and the rest gets the reset that
// its host has left out. kBadHandle when the instance is gone.
ResultCode SettleEarlierSave(_GrpInstS& top);

// ---- Passes

// Writes what has changed in an instance, or inserts all of its lines.
Outcome WriteChanges(_GrpInstS& instance, const Statements& sql, bool show);
Outcome InsertAll(_GrpInstS& instance, const Statements& sql, bool show);

// The DELETE pass of an active list, over its current line or over all its deleted ones.
class MovedRows;
bool DeleteCurrentLine(Write& write, _FVSqlS* cursor, MovedRows& moved);
bool DeleteRemovedLines(Write& write, _FVSqlS* cursor, MovedRows& moved);

// The frame of an exported write of a card's instance: its two events and the path of its masters around
// `work`. Answers the result.
struct CardEvents {
  uint32_t before, after;
  bool of_line = false;  // they get the current line, and a refusal is only answered
};
ResultCode WriteCardInstance(_GrpInstS* instance, ResultCode* status, bool show, CardEvents events,
                             Outcome (*work)(_GrpInstS& instance, bool show));

}  // namespace rowsets
