// Transactions, for the sources of program/ that must know whether the work is safe. zqkrnl/prg.h tells the
// rules.
#pragma once

#include <utility>

#include "program/runtime/instance.h"
#include "zqkrnl/db.h"

// From the question whether the record has changed until it counts as saved. The handlers of this thread may
// do what a user may do, but the record stays on the form and in its transaction.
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

inline constexpr uint64_t kCommitTimer = 1;  // on the main window

// Groups of the main card may lie in other databases. Their work is part of that of the data: all of it is
// committed, or taken back, together.

// What fails is taken back, told and answered. A record that was saved counts as changed again
// (actions/unsaved.h).
ResultCode CommitOrReport(_DbConnectS* connection);
void TakeBackDataWork(ResultCode failure);
ResultCode RollBackDataWork();  // and tells nobody
bool IsDataWorkPending();
LostWorks CountLostWorks();
// The database has taken the last record action back, and nobody has been told yet.
bool IsPendingChangeLost();
ResultCode TellLostChange();  // kSuccess when there is none

// The four exported brackets, with the result of their commits.
ResultCode StartDataTransaction();
ResultCode EndDataTransaction();  // as complete
ResultCode StartRepositoryTransaction();
ResultCode CommitRepositoryTransaction();
