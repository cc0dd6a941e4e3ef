// The steps that all writes are made of.
#include "rowsets/sql/statements.h"

#include "foundation/errors/messages.h"
#include "resources/messages.h"
#include "rowsets/sql/conditions.h"
#include "rowsets/sql/sql.h"
#include "siblings/scripts.h"
#include "zqkrnl/err.h"
#include "zqkrnl/fldprop.h"

namespace rowsets {

namespace {

constexpr uint32_t kLineNotSaved = Place(Module::ginstdb, 2);

// Stands for the save of an instance with all below it, up to the last event: what handlers do there is left
// to the next save.
class SaveUnderWay {
 public:
  explicit SaveUnderWay(_GrpInstS& top) : top_(top), outer_(std::exchange(innermost_, this)) {}
  ~SaveUnderWay() { innermost_ = outer_; }
  SaveUnderWay(const SaveUnderWay&) = delete;
  // Returns whether any save that is under way writes the instance.
  static bool Reaches(const _GrpInstS& instance) {
    for (const SaveUnderWay* each = innermost_; each; each = each->outer_) {
      const _GrpInstS* top = &instance;
      while (top && top != each->top_.Get()) top = top->father;
      if (top) return true;
    }
    return false;
  }

 private:
  static inline thread_local const SaveUnderWay* innermost_ = nullptr;
  const InstanceRef top_;
  const SaveUnderWay* const outer_;
};

bool IsBelowItsMasters(const _GrpInstS& instance) {
  for (const _GrpInstS* detail = &instance; detail->father; detail = detail->father) {
    if (CurrentBookmark(*detail->father) != detail->father_bookmark) return false;
  }
  return true;
}

// Runs `work` while the lines that lead to the detail stay in their fields, wherever handlers go meanwhile.
bool OnPath(_GrpInstS& detail, const std::function<bool()>& work) {
  if (!detail.father) return work();
  const FieldsInUse master(*detail.father, detail.father_bookmark);
  return OnPath(*detail.father, work);
}

// Counts the lost transactions of all databases in which the instance and its details lie.
uint64_t CountLostWorks(const _GrpInstS& top) {
  uint64_t works = 0;
  for (const _CardGrpS& card_group : cards::TreeOf(top.card_group))
    works += siblings::CountLostWorks(card_group.connection ? card_group.connection : DbDataConnH());
  return works;
}

}  // namespace

Statements::Statements(const _CardGrpS& card_group, uint32_t mask)
    : connection(card_group.connection ? card_group.connection : DbDataConnH()),
      bind_masters(true),
      given(card_group.given_statements) {
  if (mask & kSqlCmdSelect) select = TextOrEmpty(card_group.statements[kSpicingSelect]);
  if (mask & kSqlCmdInsert) insert = TextOrEmpty(card_group.statements[kSpicingInsert]);
  if (mask & kSqlCmdUpdate) update = TextOrEmpty(card_group.statements[kSpicingUpdate]);
  if (mask & kSqlCmdDelete) remove = TextOrEmpty(card_group.statements[kSpicingDelete]);
}

ResultCode OpenStatement(siblings::DbCursor& cursor, const Statements& sql, const std::u16string& text,
                         _GrpInstS& instance, bool show) {
  if (text.empty()) return kSuccess;
  const ResultCode result = cursor.OpenOnGroup(sql.connection, text.c_str(), instance.group,
                                               show ? kReportAlways : kReportNever, 0, 0, nullptr, true);
  return result ? AddConnectionError({sql.connection, &instance}, result) : kSuccess;
}

bool LinesInWrite::AreIn(const _GrpInstS& instance, uint64_t line, bool inserts) {
  for (const LinesInWrite* each = innermost_; each; each = each->outer_) {
    const _GrpInstS* held = each->instance_.Get();
    const bool is_stored = each->stored_groups_ == kAllGroups;
    if (!held || (is_stored && inserts)) continue;
    if (is_stored && held == &instance && held->IsVertical()) return false;

    // What is to be written may lie below the held line, in one of its card groups. Below the lines of a
    // whole list that is held, all is stored, or waits for its line (WaitsForMaster).
    const _GrpInstS* detail = &instance;
    while (detail && detail->father != held) detail = detail->father;
    if (detail && detail->father_bookmark == each->line_)
      return inserts || detail->card_group->id >= each->stored_groups_;
    if (detail && each->line_ == 0) return inserts;

    // Or it may be the held line itself, or hold it.
    uint64_t own = each->line_;
    for (; held && held != &instance; held = held->father) own = held->father_bookmark;
    if (held && !is_stored && (own == 0 || line == 0 || own == line)) return true;
  }
  return false;
}

bool WaitsForMaster(_GrpInstS& instance) {
  for (_GrpInstS* master = instance.father; master; master = master->father) {
    const bool comes_later = !HasRow(*master) && SaveUnderWay::Reaches(*master);
    if (!comes_later && master->state != kLineDeleted && !HasLaterKey(*master)) continue;
    CountEdit(instance);
    return true;
  }
  return false;
}

bool Write::Take(const Outcome& other) {
  if (!outcome.status) outcome = other;
  if (!outcome.status && !living) outcome = Outcome::Failure(kBadHandle);
  return !outcome.status;
}

bool Write::Report(_FVSqlS* cursor, ResultCode code) {
  if (!code) return Check(kSuccess);
  const bool is_shown = show && !(sql.table && IsWorded(code));
  return Take({code, ReportSqlError({sql.connection, living.Get(), nullptr, cursor}, code, is_shown)});
}

bool Write::ExecuteAndReport(_FVSqlS* cursor) {
  const ResultCode code = DbExecF(cursor);
  must_wait = can_wait && code == kAlreadyExists;
  if (must_wait) taken_columns = siblings::NamesInRefusal(cursor, code);
  if (must_wait || !Report(cursor, code)) return false;
  NoteWork(instance);  // a handler may end the notes of this save with one of his own
  return true;
}

bool Write::Open(siblings::DbCursor& cursor, const std::u16string& text) {
  return Check(OpenStatement(cursor, sql, text, instance, show));
}

bool Write::HoldPath(const std::function<bool()>& work) {
  // A handler may have moved a master. On its way back, the details of the line there may have to be read,
  // which needs the fields: nothing holds them until then.
  const HeldLine position(instance);
  const cards::PathShown path(instance);
  if (!Check(path.result()) || !Check(position.Resume())) return false;
  const FieldsInUse line(instance);
  return OnPath(instance, [&] {
    // A master that is left again whenever it is brought back is refused: the row may be another master's.
    const auto check = [&] { return Check(IsBelowItsMasters(instance) ? kSuccess : kInUse); };
    return check() && work() && check();
  });
}

bool Write::Execute(_FVSqlS* cursor) {
  if (!cursor) return true;
  if (sql.table && !Check(sql.table->Bind(cursor))) return false;
  if (!sql.bind_masters || !instance.father) {
    const FieldsInUse line(instance);  // the inputs are converted, and handlers of that may go to another one
    return ExecuteAndReport(cursor);
  }
  return HoldPath([&] { return (deletes_all || !WaitsForMaster(instance)) && ExecuteAndReport(cursor); });
}

std::u16string FromOf(std::u16string_view update) {
  constexpr std::u16string_view kVerb = u"UPDATE ";
  const std::u16string_view table = update.substr(kVerb.size(), update.find(u" SET ") - kVerb.size());
  const std::vector<Condition> conditions = ConditionsOf(update);
  std::u16string text = u" FROM ";
  text += table;
  if (!conditions.empty()) text += update.substr(conditions.front().start);
  return text;
}

// Fails when the statement has reached several rows: where the table has no such key, others would be changed
// or deleted together with this one.
bool Write::ReachesNoOtherRow(_FVSqlS* cursor) {
  return Report(cursor, DbRowsU(cursor) > 1 ? kAlreadyExists : kSuccess);
}

// When the UPDATE has changed no row, this looks whether the row is there all the same: a trigger may write
// in its place, or skip the row.
bool Write::ExecuteUpdate(_FVSqlS* cursor, const std::u16string& text) {
  if (!cursor) return Check(kSuccess);
  if (!Execute(cursor)) return false;
  if (sql.given & kSqlCmdUpdate) return true;
  if (DbRowsU(cursor) > 0) return ReachesNoOtherRow(cursor);
  bool is_there = false;
  return FindRow(
             FindRowOf(text), [](_FVSqlS*) {}, is_there) &&
         Check(is_there ? kSuccess : kBadRecord);
}

bool Write::ExecuteDelete(_FVSqlS* cursor) {
  bool has_empty_key = false;
  if (cursor && sql.bind_masters) {
    for (_FldS& key : FieldsOf(instance.group, kOnlyKeys)) has_empty_key |= FldIsValNullB(&key);
  }
  if (!Execute(cursor)) return false;
  if (cursor && !(sql.given & kSqlCmdDelete) && !ReachesNoOtherRow(cursor)) return false;
  return Check(has_empty_key && DbRowsU(cursor) == 0 ? kBadRecord : kSuccess);
}

bool Write::Raise(uint32_t event, const void* argument) {
  const ResultCode answer = RaiseEvent(event, EventObjectOf(instance), argument);
  if (answer) ReportSqlError({}, answer, show);
  return Take({answer, kSuccess});
}

bool Write::KeepWork(const std::function<bool()>& raise) {
  const std::shared_ptr<const siblings::Work> written = siblings::PresentWork(sql.connection);
  const uint64_t setbacks = siblings::CountSetbacks(sql.connection);
  if (!raise() || siblings::CountSetbacks(sql.connection) == setbacks) return Check(kSuccess);
  if (written && written->is_lost) return Report(nullptr, kSqlExecuteError);
  // He may have saved some of the lines himself behind his savepoint: they are still to be written.
  _GrpInstS* top = &instance;
  while (top->father) top = top->father;
  ReturnToUnsaved(*top);
  return Check(kSuccess);
}

bool Write::RaiseOfRow(uint32_t event, const void* argument) {
  return KeepWork([&] { return Raise(event, argument); });
}

bool Write::RaiseOnLine(uint32_t event, const void* argument) {
  const HeldLine position(instance);
  RaiseOfRow(event, argument);
  return Check(position.Resume());
}

bool Write::SaveCurrentLine() {
  if (instance.current_line == 0) return true;
  const ResultCode result = GinstSaveLineF(&instance, instance.current_line);
  if (living) Expect(result, kLineNotSaved);
  return Check(result);
}

bool Write::RequireKey(const std::u16string& text) {
  if (instance.IsVertical() || text.empty() || instance.group->GetNbOfPrimKeyFldU() > 0) return true;
  if (WhereNamesFieldOf(text, *instance.group)) return true;
  if (show) {
    ShowMessage(kMessageNoKey, {instance.GroupName()});
  } else {
    AddDbError({.instance = &instance}, kMissingArgument, u"Missing primary key");
  }
  return Check(kMissingArgument);
}

ResultCode WriteCardInstance(_GrpInstS* instance, ResultCode* status, bool show, CardEvents events,
                             Outcome (*work)(_GrpInstS& instance, bool show)) {
  const auto run = [&] {
    if (!IsInstance(instance)) return Outcome::Failure(kBadHandle);
    if (!instance->card_group) return Outcome::Failure(kBadParameter);
    if (LinesInWrite::AreIn(*instance, events.of_line ? CurrentBookmark(*instance) : 0,
                            events.before == kEventBeforeCardInsert))
      return Outcome::Failure(kInUse);
    const DatabaseCall call;
    std::optional<SaveUnderWay> save(std::in_place, *instance);
    const InstanceRef living(instance);
    if (ResultCode result = SettleEarlierSave(*instance)) return Outcome::Failure(result);
    const Statements none(*instance->card_group, 0);
    Write write(*instance, none, show);
    const auto raise = [&](uint32_t event) {
      if (!events.of_line) return write.Raise(event);
      const HeldLine line(*instance);  // it is written next, or reset by the caller
      write.Take({RaiseEvent(event, EventObjectOf(*instance), LineArgument(*instance)), kSuccess});
      if (line.Number() && !line.IsCurrentIn(*instance)) write.Check(line.Resume());
      return write.Check(kSuccess);
    };
    const cards::PathShown path(*instance);
    if (!write.Check(path.result()) || !raise(events.before)) return write.outcome;
    const uint64_t lost_works = CountLostWorks(*instance);
    const cards::PathShown path_again(*instance);  // the handler may have moved a master
    const bool is_whole = write.Check(path_again.result()) && write.Take(work(*instance, show));
    // It awaits its reset also when only its details had changed, or nothing.
    const auto await_reset = [&] {
      if (events.before != kEventBeforeCardDelete && !instance->AwaitsReset()) AwaitReset(*instance);
    };
    if (is_whole) await_reset();
    siblings::VarSetErrCodeV(write.outcome.status);
    save.reset();
    // A handler of the last event may have ended the notes of this save, which the reset needs.
    if (is_whole && write.KeepWork([&] { return raise(events.after); })) await_reset();
    // A handler may have taken back what was written before.
    if (!write.outcome.status && CountLostWorks(*instance) != lost_works)
      write.Report(nullptr, kSqlExecuteError);
    // The caller rolls back, and what is edited then has no rows of this write.
    if (write.outcome.status && write.living) ForgetSentTree(*instance);
    return write.outcome;
  };
  const Outcome outcome = run();
  if (outcome.result == kBadRecord) ReportMissingRow(instance, show);
  if (status) *status = outcome.status;
  return outcome.result;
}

}  // namespace rowsets
