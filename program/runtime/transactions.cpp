#include "program/runtime/transactions.h"

#include <algorithm>
#include <vector>

#include "foundation/errors/messages.h"
#include "platform/desktop/desktop.h"
#include "program/actions/unsaved.h"
#include "program/runtime/instance.h"
#include "rowsets/cards/card.h"
#include "siblings/database.h"
#include "siblings/database/last_failure.h"
#include "zqkrnl/act.h"
#include "zqkrnl/desktop.h"
#include "zqkrnl/env.h"
#include "zqkrnl/err.h"

namespace {

// Returns the connections of the main card's groups, masters before their details, and then that of the data.
std::vector<_DbConnectS*> ConnectionsOfRecord() {
  std::vector<_DbConnectS*> connections;
  const auto add = [&](_DbConnectS* connection) {
    if (DbConnIsValidB(connection) && std::ranges::find(connections, connection) == connections.end())
      connections.push_back(connection);
  };
  _CardDefS* card = CardInstGetCardDefH(Program().main_card);
  for (const _CardGrpS& group : cards::TreeOf(CardDefGetRootCardGrpH(card)))
    add(group.connection ? group.connection : DbDataConnH());
  add(DbDataConnH());
  return connections;
}

// Returns a connection whose part of the change is rolled back already, or null when all is there.
_DbConnectS* FindLostWork(const RecordChange& change) {
  const auto lost = std::ranges::find_if(change.lost_works, [](const auto& known) {
    return siblings::CountLostWorks(known.first) != known.second;
  });
  return lost == change.lost_works.end() ? nullptr : lost->first;
}

// Sends a small query to each database, so that a server that has gone since the save is noticed before
// another database commits its part.
void AskForAnswers(const std::vector<_DbConnectS*>& connections) {
  if (std::ranges::count_if(connections, DbConnIsWorkB) < 2) return;
  for (_DbConnectS* connection : connections) {
    siblings::DbCursor cursor;
    if (DbConnIsWorkB(connection) && !cursor.Open(connection, u"SELECT 1", kReportNever)) DbExecF(cursor);
  }
}

// Returns the pending change. It is pending no more, even if its commit fails.
RecordChange TakePendingChange() {
  _PrgInstS* program = CurrentProgram();
  return program ? std::exchange(program->pending_change, {}) : RecordChange{};
}

struct CommitFailure {
  char16_t reason[256] = {};
  bool is_outcome_unknown = false;  // the commit was cut off: whoever saves again may have the record twice
  bool is_part_stored = false;      // another database has committed its part
};

void Tell(RecordOperation operation, const CommitFailure& failure) {
  enum { kNothingStored, kUnknown, kPartStored, kRestUnknown };
  constexpr TwoLanguages kOfRecord[] = {
      {u"La fiche n'est pas enregistrée. Ce que vous avez tapé est toujours là : enregistrez-la de "
       u"nouveau.\n\n%s",
       u"The record is not saved. What you have typed is still there: save it again.\n\n%s"},
      {u"On ne sait pas si la fiche est enregistrée. Cherchez-la avant de l'enregistrer de nouveau.\n\n%s",
       u"It is not known whether the record is saved. Search for it before you save it again.\n\n%s"},
      {u"La fiche est enregistrée, mais pas ses lignes dans une autre base de données. Elles sont toujours "
       u"là : enregistrez-la de nouveau.\n\n%s",
       u"The record is saved, but its lines in another database are not. They are still there: save it "
       u"again.\n\n%s"},
      {u"La fiche est enregistrée. Pour ses lignes dans une autre base de données, on ne le sait pas : "
       u"relisez-la avant de l'enregistrer de nouveau.\n\n%s",
       u"The record is saved. Whether its lines in another database are is not known: read it again before "
       u"you save it once more.\n\n%s"}};
  constexpr TwoLanguages kOfOthers[] = {
      {u"Les modifications ne sont pas enregistrées.\n\n%s", u"The changes are not saved.\n\n%s"},
      {u"On ne sait pas si les modifications sont enregistrées. Vérifiez-le avant de les refaire.\n\n%s",
       u"It is not known whether the changes are saved. Look before you make them again.\n\n%s"}};
  constexpr TwoLanguages kOfDeletion[] = {
      {u"La fiche n'est pas supprimée.\n\n%s", u"The record is not deleted.\n\n%s"},
      kOfOthers[kUnknown],
      {u"La fiche n'est pas supprimée, mais ses lignes dans une autre base de données le sont. Supprimez-la "
       u"de nouveau.\n\n%s",
       u"The record is not deleted, but its lines in another database are. Delete it again.\n\n%s"},
      kOfOthers[kUnknown]};
  const bool is_record = operation == RecordOperation::kInsert || operation == RecordOperation::kUpdate;
  const TwoLanguages* texts = is_record                               ? kOfRecord
                              : operation == RecordOperation::kDelete ? kOfDeletion
                                                                      : kOfOthers;
  const int outcome = failure.is_outcome_unknown + 2 * failure.is_part_stored;
  ShowText(texts[outcome].Now(), nullptr, kIconExclamation, {failure.reason});
}

void TakeBack(_DbConnectS* connection, const RecordChange& change, const CommitFailure& failure) {
  connection == DbDataConnH() ? RollBackDataWork() : DbConnRollbackF(connection);
  if (failure.is_part_stored && change.operation != RecordOperation::kDelete) {
    actions::ReturnLinesToUnsaved(change);
  } else {
    actions::ReturnToUnsaved(change);
  }
  Tell(change.operation, failure);
}

ResultCode CommitPendingWork(_DbConnectS* connection) {
  uint32_t always = 0;
  EnvGetEntryValF(nullptr, kEnvSafeCommit, &always);
  const bool is_data = connection && connection == DbDataConnH();
  const bool has_work = is_data ? IsDataWorkPending() || IsPendingChangeLost() : DbConnIsWorkB(connection);
  return connection && (always || has_work) ? CommitOrReport(connection) : kSuccess;
}

_DbConnectS* SeparateDataConnection() { return DbDataConnH() == DbVltConnH() ? nullptr : DbDataConnH(); }

}  // namespace

ResultCode CommitOrReport(_DbConnectS* connection) {
  const bool is_data = connection && connection == DbDataConnH();
  if (!connection || (is_data && HalfWrittenRecord::Exists())) return kSuccess;
  const RecordChange change = is_data ? TakePendingChange() : RecordChange{};
  std::vector<_DbConnectS*> works = is_data ? ConnectionsOfRecord() : std::vector{connection};
  // No two databases commit at one moment. What a failure between them leaves is a record without some of its
  // lines, which can be saved, or deleted, again.
  if (change.operation == RecordOperation::kDelete) std::ranges::reverse(works);
  AskForAnswers(works);
  _DbConnectS* lost = FindLostWork(change);
  if (lost) works = {lost};
  CommitFailure failure;
  for (_DbConnectS* work : works) {
    const bool has_work = DbConnIsWorkB(work);
    ResultCode result = DbConnCommitF(work);
    failure.is_outcome_unknown = result && siblings::LastDatabaseFailure().is_outcome_unknown;
    if (!result && lost) result = kSqlExecuteError;
    if (result) {
      DbConnErrTxtV(work, failure.reason);
      TakeBack(connection, change, failure);
      return result;
    }
    failure.is_part_stored |= has_work;
  }
  if (works.size() > 1) PrgOnCommitStateChangeMsgL(ProgramMainWindow());
  return kSuccess;
}

void TakeBackDataWork(ResultCode result) {
  CommitFailure failure;
  ErrGetErrTextFromErrCodeF(result, failure.reason, std::size(failure.reason) - 1);
  TakeBack(DbDataConnH(), TakePendingChange(), failure);
}

ResultCode RollBackDataWork() {
  const std::vector<_DbConnectS*> works = ConnectionsOfRecord();
  ResultCode result = kSuccess;
  for (_DbConnectS* work : works) {
    const ResultCode of_work = DbConnRollbackF(work);
    if (!result) result = of_work;
  }
  if (works.size() > 1) PrgOnCommitStateChangeMsgL(ProgramMainWindow());
  return result;
}

LostWorks CountLostWorks() {
  LostWorks works;
  for (_DbConnectS* connection : ConnectionsOfRecord())
    works.emplace_back(connection, siblings::CountLostWorks(connection));
  return works;
}

bool IsDataWorkPending() { return std::ranges::any_of(ConnectionsOfRecord(), DbConnIsWorkB); }
bool IsPendingChangeLost() { return FindLostWork(Program().pending_change); }
ResultCode TellLostChange() { return IsPendingChangeLost() ? CommitOrReport(DbDataConnH()) : kSuccess; }

ResultCode StartDataTransaction() { return CommitPendingWork(DbDataConnH()); }

ResultCode EndDataTransaction() {
  if (!DbDataConnH()) return kSuccess;
  DbConnEndWorkV(DbDataConnH());
  const int32_t delay = Program().commit_delay;
  // Without a window there is no timer: nobody would commit before the program ends, and others wait.
  if (delay == 0 || (delay > 0 && !ProgramMainWindow()) || IsPendingChangeLost())
    return CommitOrReport(DbDataConnH());

  ActCatEnableAllActionV(kActCategoryCommit);
  constexpr int32_t kLongestDelay = INT32_MAX / 1000;
  if (delay > 0) platform::SetTimer(ProgramMainWindow(), kCommitTimer, std::min(delay, kLongestDelay) * 1000);
  return kSuccess;
}

ResultCode StartRepositoryTransaction() {
  if (_DbConnectS* data = SeparateDataConnection()) return CommitOrReport(data);
  return CommitPendingWork(DbVltConnH());
}

ResultCode CommitRepositoryTransaction() {
  const ResultCode of_repository = CommitOrReport(DbVltConnH());
  const ResultCode of_data = CommitOrReport(SeparateDataConnection());
  return of_repository ? of_repository : of_data;
}

void PrgStartDataTransactionV() { StartDataTransaction(); }
void PrgStartVltTransactionV() { StartRepositoryTransaction(); }

void PrgEndDataTransactionV(bool complete) {
  if (complete) EndDataTransaction();
}

void PrgEndVltTransactionV(bool commit) {
  if (commit) CommitRepositoryTransaction();
}
