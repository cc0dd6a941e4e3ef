// Who watches the database interface and plans its failures: tests (tests/support/database_witness.h). Nobody
// else does, and the interface itself keeps nothing of what it has done.
#pragma once

#include <optional>
#include <string>

#include "siblings/database/driver.h"
#include "zqkrnl/db.h"

namespace siblings {

enum class DbOperation : uint8_t { kOpen, kBind, kExecute, kFetch, kCommit, kRollback, kClose };

struct DbPlannedFailure {
  DbOperation operation;
  uint32_t pass = 0;  // calls to let pass first; then one fails
  DbError error;
  bool loses_transaction = false;  // of an execution or a commit: all that isn't committed is gone
};

// A call, as the witness sees it. It sees every operation but the bindings, in order and without values.
struct DbLoggedCall {
  DbOperation operation;
  const _DbConnectS* connection;
  std::u16string given, sent;
  ResultCode result;
  uint32_t rows;
};

struct DbShownError {
  int32_t report;
  ResultCode result;
  int32_t engine_code;
  uint32_t position;  // in the given text
  std::u16string text, given, sent;
};

struct DbConnectionAnswers {
  std::optional<uint32_t> capabilities;
  std::optional<int32_t> kind;
  bool hides_row_ids = false;
};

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
