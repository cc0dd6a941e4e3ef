// Transactions, for the sources of program/ that must know whether the work is safe. zqkrnl/prg.h tells the
// rules.
#pragma once

#include "zqkrnl/db.h"

inline constexpr uint64_t kCommitTimer = 1;  // on the main window

// A failure is reported and answered. It may have taken the work back: DbConnIsWorkB tells.
ResultCode CommitOrReport(_DbConnectS* connection);
bool IsDataWorkPending();  // false without a data connection, for which DbConnIsWorkB takes the repository's

// The four exported brackets, with the result of their commits.
ResultCode StartDataTransaction();
ResultCode EndDataTransaction();  // as complete
ResultCode StartRepositoryTransaction();
ResultCode CommitRepositoryTransaction();
