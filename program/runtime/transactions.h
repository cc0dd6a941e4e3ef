// Transactions, for the sources of program/ that must know whether the work is safe. zqkrnl/prg.h tells the
// rules.
#pragma once

#include <utility>

#include "program/runtime/instance.h"
#include "zqkrnl/db.h"

// Lives from the question whether the record has changed until it counts as saved. The handlers of this
// thread may do what a user may do, but the record stays on the form and in its transaction.
class HalfWrittenRecord {
 public:
  HalfWrittenRecord() : outer_(std::exchange(exists_, true)) {}
  ~HalfWrittenRecord() { exists_ = outer_; }
  HalfWrittenRecord(const HalfWrittenRecord&) = delete;
  static bool Exists() { return exists_; }

 private:
  static inline thread_local bool exists_ = false;
  const bool outer_;
};

inline constexpr uint64_t kCommitTimer = 1;  // the timer's number on the main window

// Groups of the main card may lie in other databases. Their work is part of that of the data: all of it is
// committed, or taken back, together.

// Commits the work of a connection. If that fails, the work is rolled back, the user is told, and the failure
// is returned. A record that was saved counts as changed again (actions/unsaved.h).
ResultCode CommitOrReport(_DbConnectS* connection);
void TakeBackDataWork(ResultCode failure);
ResultCode RollBackDataWork();  // nobody is told
bool IsDataWorkPending();
LostWorks CountLostWorks();
// Returns whether the database has rolled back the last record action, and nobody has been told yet.
bool IsPendingChangeLost();
ResultCode TellLostChange();  // returns kSuccess when no change is lost

// These start and end transactions as the exported functions do (PrgStartDataTransactionV ...), and return
// the result of their commits.
ResultCode StartDataTransaction();
ResultCode EndDataTransaction();  // does what PrgEndDataTransactionV(true) does
ResultCode StartRepositoryTransaction();
ResultCode CommitRepositoryTransaction();
