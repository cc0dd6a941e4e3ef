/*
 * Lets a test look behind the database interface and prepare what happens there. From DbTest to
 * DbForgetTest one hooks object sits in db_witness, where it keeps calls and errors and hands out
 * planned failures and connection answers. The other functions, except the count of live objects,
 * deal with catalog entries or open the file directly through SQLite, so that data is set up and
 * read back without the interface under test.
 */
#include "tests/support/database_witness.h"

#include <sqlite3.h>

#include <algorithm>

#include "platform/code_page.h"
#include "platform/paths.h"
#include "platform/text.h"
#include "siblings/database/records.h"
#include "siblings/database/sqlite_functions.h"

namespace siblings {

namespace {

class Hooks final : public DbWitness, public DbTestHooks {
 public:
  std::optional<DbPlannedFailure> TakePlannedFailure(DbOperation operation) override {
    for (auto planned = failures.begin(); planned != failures.end(); ++planned) {
      // A call of another operation leaves the count alone. With pass at 2, two matching calls
      // lower it to 1 and 0 and go through, and the third takes the failure.
      if (planned->operation != operation || planned->pass-- > 0) continue;
      DbPlannedFailure failure = *planned;
      failures.erase(planned);
      return failure;
    }
    return std::nullopt;
  }
  void SeeCall(DbLoggedCall call) override {
    if (logs_calls) calls.push_back(std::move(call));
  }
  void SeeError(DbShownError error) override { shown.push_back(std::move(error)); }
  DbConnectionAnswers AnswersOf(const _DbConnectS* connection) override {
    const auto found = connections.find(connection);
    return found == connections.end() ? DbConnectionAnswers() : found->second;
  }
};
std::optional<Hooks> hooks;

struct DatabaseEnd {
  void operator()(sqlite3* database) const { sqlite3_close(database); }
};
using Database = std::unique_ptr<sqlite3, DatabaseEnd>;

Database OpenFile(const char16_t* path) {
  sqlite3* database = nullptr;
  auto host = platform::ToHostPath(path, platform::PathUse::kNew);
  // SQLite usually gives a handle even when opening fails, so such an error shows up at the first
  // statement and not here.
  if (host) sqlite3_open(host.path.c_str(), &database);
  return Database(database);
}

}  // namespace

DbTestHooks& DbTest() {
  if (!hooks) db_witness = &hooks.emplace();
  return *hooks;
}

void DbForgetTest() {
  // The pointer goes first, so that it never refers to a destroyed witness.
  db_witness = nullptr;
  hooks.reset();
}

DbLiveCounts DbCountLive() {
  DbInstance* instance = CurrentDbInstance();
  if (!instance) return {};
  auto is_live = [](const auto& cursor) { return cursor.second->connection != nullptr; };
  return {static_cast<size_t>(std::ranges::count_if(instance->cursors, is_live)),
          instance->connections.size()};
}

std::u16string DbRunScript(const char16_t* path, std::string_view script) {
  Database database = OpenFile(path);
  if (!database) return u"no such folder";
  RegisterSqliteFunctions(database.get());
  // A failing statement ends sqlite3_exec before COMMIT, and closing the connection then rolls
  // everything back. The script must not begin a transaction itself, since SQLite refuses a nested
  // BEGIN.
  std::string unit = "BEGIN;" + std::string(script) + ";COMMIT";
  int result = sqlite3_exec(database.get(), unit.c_str(), nullptr, nullptr, nullptr);
  return result == SQLITE_OK ? u"" : platform::Utf16(sqlite3_errmsg(database.get()));
}

_CatEntryS DbMakeEntry(const char16_t* name, const char16_t* path, std::u16string_view parameters) {
  _CatEntryS entry{};
  platform::CopyWhole(entry.connection_name, std::size(entry.connection_name), name);
  platform::CopyWhole(entry.dbms_name, std::size(entry.dbms_name), u"SQLite 3");
  platform::CopyWhole(entry.driver_id, std::size(entry.driver_id), u"ZQLIT");
  entry.connection_type = kDataConnection | kRepositoryConnection;
  DbParSetF(&entry, u"DATABASE", path);
  while (!parameters.empty()) {
    std::u16string_view pair = parameters.substr(0, parameters.find(u';'));
    // No semicolon follows the last pair, hence the limit: "TIMEOUT=100" has 11 characters, and 11
    // are removed, not 12.
    parameters.remove_prefix(std::min(pair.size() + 1, parameters.size()));
    size_t equals = pair.find(u'=');
    if (equals == pair.npos) continue;
    DbParSetF(&entry, std::u16string(pair.substr(0, equals)).c_str(),
              std::u16string(pair.substr(equals + 1)).c_str());
  }
  return entry;
}

std::vector<std::string> DbLookFromOutside(const char16_t* path, const char* query) {
  std::vector<std::string> rows;
  auto add = [](void* list, int count, char** values, char**) {
    std::string row;
    // NULL turns into an empty text and cannot be told from one.
    for (int i = 0; i < count; ++i) row.append(i ? "|" : "").append(values[i] ? values[i] : "");
    static_cast<std::vector<std::string>*>(list)->push_back(row);
    return 0;
  };
  Database database = OpenFile(path);
  if (sqlite3_exec(database.get(), query, add, &rows, nullptr) != SQLITE_OK) {
    rows.push_back(sqlite3_errmsg(database.get()));
  }
  return rows;
}

}  // namespace siblings
