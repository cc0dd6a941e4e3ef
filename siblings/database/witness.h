// Who watches the database interface and plans its failures: tests (tests/support/database.cpp). Nobody else
// does, and the interface itself keeps nothing of what it has done.
#pragma once

#include "siblings/database/test_hooks.h"

namespace siblings {

class DbWitness {
 public:
  virtual std::optional<DbPlannedFailure> TakePlannedFailure(DbOperation operation) = 0;
  virtual void SeeCall(DbLoggedCall call) = 0;
  virtual void SeeError(DbShownError error) = 0;
  virtual DbConnectionAnswers AnswersOf(const _DbConnectS* connection) = 0;

 protected:
  ~DbWitness() = default;
};
extern DbWitness* db_witness;  // null: nobody

}  // namespace siblings
