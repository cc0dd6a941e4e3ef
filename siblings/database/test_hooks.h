// What tests see of the database interface, and what they change in it, as its witness (witness.h).
#pragma once

#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "siblings/database/driver.h"
#include "zqkrnl/catalog.h"
#include "zqkrnl/db.h"

namespace siblings {

enum class DbOperation : uint8_t { kOpen, kBind, kExecute, kFetch, kCommit, kRollback, kClose };

// Every operation but the bindings, in order and without values.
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

struct DbPlannedFailure {
  DbOperation operation;
  uint32_t pass = 0;  // calls to let pass first; then one fails
  DbError error;
  bool loses_transaction = false;  // of an execution or a commit: all that isn't committed is gone
};

struct DbConnectionAnswers {
  std::optional<uint32_t> capabilities;
  std::optional<int32_t> kind;
  bool hides_row_ids = false;
};

struct DbTestHooks {
  bool logs_calls = false;
  std::vector<DbLoggedCall> calls;
  std::vector<DbShownError> shown;
  std::vector<DbPlannedFailure> failures;
  std::map<const _DbConnectS*, DbConnectionAnswers> connections;
};
DbTestHooks& DbTest();  // switches the hooks on
void DbForgetTest();    // off, with all that was set

// Cursors and connections that the current data instance has not closed.
struct DbLiveCounts {
  size_t cursors, connections;
  bool operator==(const DbLiveCounts&) const = default;
};
DbLiveCounts DbCountLive();

// ---- Databases for tests and for setting up a program

// Runs a script of any number of statements on the file, as a whole or not at all. A missing file is made.
// Answers the engine's complaint, empty when all went well.
std::u16string DbRunScript(const char16_t* path, std::string_view script);
// A catalog entry for such a file. More parameters: "JOURNAL=DELETE;TIMEOUT=100".
_CatEntryS DbMakeEntry(const char16_t* name, const char16_t* path, std::u16string_view parameters = {});
// What another program sees: the rows of a query, "a|b" each, through a connection of its own.
std::vector<std::string> DbLookFromOutside(const char16_t* path, const char* query);

}  // namespace siblings
