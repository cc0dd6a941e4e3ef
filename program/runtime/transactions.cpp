#include "program/runtime/transactions.h"

#include <algorithm>
#include <vector>

#include "foundation/errors/messages.h"
#include "platform/desktop/desktop.h"
#include "program/actions/unsaved.h"
#include "program/runtime/instance.h"
#include "siblings/database.h"
#include "siblings/database/last_failure.h"
#include "zqkrnl/act.h"
#include "zqkrnl/cardinst.h"
#include "zqkrnl/env.h"
#include "zqkrnl/err.h"

namespace {

// Those of the main card's groups in other databases (transactions.h).
std::vector<_DbConnectS*> OthersAtWork() {
  std::vector<_DbConnectS*> others;
  _PrgInstS* program = CurrentProgram();
  _CardDefS* card = program && program->main_card ? CardInstGetCardDefH(program->main_card) : nullptr;
  std::vector<_CardGrpS*> groups(CardDefGetChildListU(card, nullptr));
  if (!groups.empty()) CardDefGetChildListU(card, groups.data());
  for (_CardGrpS* group : groups) {
    _DbConnectS* other = nullptr;
    CardGrpGetSqlCmdF(group, &other, nullptr, nullptr, nullptr, nullptr, nullptr);
    if (other && other != DbDataConnH() && DbConnIsWorkB(other) &&
        std::ranges::find(others, other) == others.end())
      others.push_back(other);
  }
  return others;
}

bool IsLost(const RecordChange& change) {
  return change.operation != RecordOperation::kNone &&
         siblings::CountLostWorks(DbDataConnH()) != change.lost_works;
}

// Hands over what is pending: with a failure, too, it is pending no more.
RecordChange TakePendingChange() {
  _PrgInstS* program = CurrentProgram();
  return program ? std::exchange(program->pending_change, {}) : RecordChange{};
}

// A commit that was cut off has saved all or nothing: whoever saves again may have it twice.
void TellUnknownOutcome(RecordOperation operation, const char16_t* reason) {
  constexpr TwoLanguages kOfRecord = {
      u"On ne sait pas si la fiche est enregistrée. Cherchez-la avant de l'enregistrer de nouveau.\n\n%s",
      u"It is not known whether the record is saved. Search for it before you save it again.\n\n%s"};
  constexpr TwoLanguages kOfOthers = {
      u"On ne sait pas si les modifications sont enregistrées. Vérifiez-le avant de les refaire.\n\n%s",
      u"It is not known whether the changes are saved. Look before you make them again.\n\n%s"};
  const bool is_record = operation == RecordOperation::kInsert || operation == RecordOperation::kUpdate;
  ShowText((is_record ? kOfRecord : kOfOthers).Now(), nullptr, kIconExclamation, {reason});
}

void TellFailure(RecordOperation operation, const char16_t* reason) {
  constexpr TwoLanguages kOfRecord = {
      u"La fiche n'est pas enregistrée. Ce que vous avez tapé est toujours là : enregistrez-la de "
      u"nouveau.\n\n%s",
      u"The record is not saved. What you have typed is still there: save it again.\n\n%s"};
  constexpr TwoLanguages kOfDeletion = {u"La fiche n'est pas supprimée.\n\n%s",
                                        u"The record is not deleted.\n\n%s"};
  constexpr TwoLanguages kOfOthers = {u"Les modifications ne sont pas enregistrées.\n\n%s",
                                      u"The changes are not saved.\n\n%s"};
  const bool is_record = operation == RecordOperation::kInsert || operation == RecordOperation::kUpdate;
  const TwoLanguages& text = is_record                               ? kOfRecord
                             : operation == RecordOperation::kDelete ? kOfDeletion
                                                                     : kOfOthers;
  ShowText(text.Now(), nullptr, kIconExclamation, {reason});
}

void TakeBack(_DbConnectS* connection, const RecordChange& change, const char16_t* reason,
              bool is_outcome_unknown = false) {
  DbConnRollbackF(connection);
  if (connection == DbDataConnH()) RollBackOtherWork();
  actions::ReturnToUnsaved(change);
  is_outcome_unknown ? TellUnknownOutcome(change.operation, reason) : TellFailure(change.operation, reason);
}

ResultCode CommitPendingWork(_DbConnectS* connection) {
  uint32_t always = 0;
  EnvGetEntryValF(nullptr, kEnvSafeCommit, &always);
  const bool has_ended = connection && connection == DbDataConnH() && IsPendingChangeLost();
  return connection && (always || has_ended || HasWork(connection)) ? CommitOrReport(connection) : kSuccess;
}

_DbConnectS* SeparateDataConnection() { return DbDataConnH() == DbVltConnH() ? nullptr : DbDataConnH(); }

}  // namespace

ResultCode CommitOrReport(_DbConnectS* connection) {
  if (!connection || (connection == DbDataConnH() && HalfWrittenRecord::Exists())) return kSuccess;
  const RecordChange change = connection == DbDataConnH() ? TakePendingChange() : RecordChange{};
  std::vector<_DbConnectS*> works;
  if (connection == DbDataConnH()) works = OthersAtWork();
  works.push_back(connection);
  for (_DbConnectS* work : works) {
    ResultCode result = DbConnCommitF(work);
    const bool is_outcome_unknown = result && siblings::LastDatabaseFailure().is_outcome_unknown;
    if (!result && work == connection && IsLost(change)) result = kSqlExecuteError;
    if (!result) continue;
    char16_t reason[256] = {};
    DbConnErrTxtV(work, reason);
    TakeBack(connection, change, reason, is_outcome_unknown);
    return result;
  }
  return kSuccess;
}

void TakeBackDataWork(ResultCode failure) {
  char16_t reason[256] = {};
  ErrGetErrTextFromErrCodeF(failure, reason, std::size(reason) - 1);
  TakeBack(DbDataConnH(), TakePendingChange(), reason);
}

void RollBackOtherWork() {
  for (_DbConnectS* other : OthersAtWork()) DbConnRollbackF(other);
}

bool HasWork(_DbConnectS* connection) {
  return DbConnIsWorkB(connection) || (connection == DbDataConnH() && !OthersAtWork().empty());
}
bool IsDataWorkPending() { return DbDataConnH() && HasWork(DbDataConnH()); }
bool IsPendingChangeLost() { return IsLost(Program().pending_change); }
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
