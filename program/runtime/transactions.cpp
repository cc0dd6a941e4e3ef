#include "program/runtime/transactions.h"

#include "foundation/errors/internal_error.h"
#include "platform/desktop/desktop.h"
#include "program/runtime/instance.h"
#include "zqkrnl/act.h"
#include "zqkrnl/env.h"

namespace {

ResultCode CommitPendingWork(_DbConnectS* connection) {
  uint32_t always = 0;
  EnvGetEntryValF(nullptr, kEnvSafeCommit, &always);
  return connection && (always || DbConnIsWorkB(connection)) ? CommitOrReport(connection) : kSuccess;
}

_DbConnectS* SeparateDataConnection() { return DbDataConnH() == DbVltConnH() ? nullptr : DbDataConnH(); }

}  // namespace

ResultCode CommitOrReport(_DbConnectS* connection) {
  const ResultCode result = connection ? DbConnCommitF(connection) : kSuccess;
  _PrgInstS* program = CurrentProgram();
  if (program && !IsDataWorkPending()) program->pending_change = {};
  if (result == kSuccess) return result;
  char16_t reason[256] = {};
  DbConnErrTxtV(connection, reason);
  ReportAndBreak(Place(Module::PRGMAIN, 20), u"Commit: %d. %s", {result, reason});
  return result;
}

bool IsDataWorkPending() { return DbDataConnH() && DbConnIsWorkB(DbDataConnH()); }

ResultCode StartDataTransaction() { return CommitPendingWork(DbDataConnH()); }

ResultCode EndDataTransaction() {
  if (!DbDataConnH()) return kSuccess;
  DbConnEndWorkV(DbDataConnH());
  const int32_t delay = Program().commit_delay;
  // Without a window there is no timer: nobody would commit before the program ends, and others wait.
  if (delay == 0 || (delay > 0 && !ProgramMainWindow())) return CommitOrReport(DbDataConnH());

  ActCatEnableAllActionV(kActCategoryCommit);
  constexpr int32_t kLongestDelay = INT32_MAX / 1000;
  if (delay > 0)
    platform::SetTimer(ProgramMainWindow(), kCommitTimer, std::min(delay, kLongestDelay) * 1000, nullptr);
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
