// Transactions, for the sources of program/ that must know whether the work is safe. zqkrnl/prg.h tells the
// rules.
#pragma once

#include "zqkrnl/db.h"

inline constexpr uint64_t kCommitTimer = 1;  // on the main window

// What fails is taken back, told and answered. A record that was saved counts as changed again
// (actions/unsaved.h).
ResultCode CommitOrReport(_DbConnectS* connection);
void TakeBackDataWork(ResultCode failure);
bool IsDataWorkPending();  // false without a data connection, for which DbConnIsWorkB takes the repository's
// The database has taken the last record action back, and nobody has been told yet.
bool IsPendingChangeLost();
ResultCode TellLostChange();  // kSuccess when there is none

// The four exported brackets, with the result of their commits.
ResultCode StartDataTransaction();
ResultCode EndDataTransaction();  // as complete
ResultCode StartRepositoryTransaction();
ResultCode CommitRepositoryTransaction();
