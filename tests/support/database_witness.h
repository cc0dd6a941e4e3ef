// What tests see of the database interface, and how they plan what happens to it; and databases for them.
#pragma once

#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "platform/test_hooks.h"
#include "siblings/database/witness.h"
#include "tests/support/desktop_driver.h"
#include "zqkrnl/catalog.h"
#include "zqkrnl/db.h"

namespace siblings {

struct DbTestHooks {
  bool logs_calls = false;
  std::vector<DbLoggedCall> calls;
  std::vector<DbShownError> shown;
  std::vector<DbPlannedFailure> failures;
  std::map<const _DbConnectS*, DbConnectionAnswers> connections;
};
DbTestHooks& DbTest();  // switches the hooks on
void DbForgetTest();    // switches them off, and forgets all that was set

// Cursors and connections that the current data instance has not closed.
struct DbLiveCounts {
  size_t cursors, connections;
  bool operator==(const DbLiveCounts&) const = default;
};
DbLiveCounts DbCountLive();

// Runs a script of any number of statements on the file, as a whole or not at all. A missing file is made.
// Returns the engine's complaint, or an empty text when all went well.
std::u16string DbRunScript(const char16_t* path, std::string_view script);
// Returns a catalog entry for a database file. `parameters` may hold more, such as
// "JOURNAL=DELETE;TIMEOUT=100".
_CatEntryS DbMakeEntry(const char16_t* name, const char16_t* path, std::u16string_view parameters = {});
// Returns what another program sees: the rows of a query, "a|b" each, through a connection of its own.
std::vector<std::string> DbLookFromOutside(const char16_t* path, const char* query);

}  // namespace siblings
