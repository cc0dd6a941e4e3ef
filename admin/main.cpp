// Sets an application up: makes its databases from SQL scripts, names them in its connection catalog, and
// sets its users' passwords. This file reads what is to be done; connections.h, files.h and repository.h do
// it.
#include <zqkrnl/zqkrnl.h>

#include <algorithm>
#include <cstdio>
#include <filesystem>
#include <string>
#include <vector>

#include "connections.h"
#include "console.h"
#include "files.h"
#include "repository.h"

namespace {

constexpr char kUsage[] =
    "usage: zqkrnl-admin make-repository|make-data [--replace] DATABASE SCRIPT...\n"
    "       zqkrnl-admin name-repository|name-data SETTINGS-FILE CONNECTION DATABASE\n"
    "       zqkrnl-admin set-password SETTINGS-FILE REPOSITORY-CONNECTION USER\n"
    "       zqkrnl-admin fold-log FILE\n"
    "A SQLite file serves as a script, too: by its rows, and on a server by its tables.\n"
    "A database is a SQLite file, or \"DRIVER=...;SERVER=...;DATABASE=...;UID=...\" on a server.\n"
    "The name- jobs take a file with parameters, too: \"DATABASE=...;DAYS=LONG\".\n";

bool Make(const std::string& database, bool is_repository, bool may_replace, const Scripts& scripts) {
  const bool is_on_server = IsOnServer(database);
  if (is_repository && (is_on_server || (may_replace && std::filesystem::exists(database))))
    return ReplaceRepository(database, may_replace, scripts);
  if (!is_on_server) return MakeFile(database, is_repository, may_replace, scripts);
  return may_replace ? Refuse("--replace", "is not for data on a server.")
                     : FillDatabase(database, false, scripts);
}

// Does a job that needs the settings of an installation. `last` is the database to be named, or the user.
bool ChangeSettings(const std::string& job, const std::filesystem::path& settings, const std::string& name,
                    const std::string& last) {
  const std::u16string connection = Utf16(name);
  const uint32_t type = job == "name-data" ? kDataConnection : kRepositoryConnection;
  const bool done =
      job == "set-password" ? SetPassword(connection, last) : NameDatabase(settings, connection, type, last);
  if (done) TellOfOpenSecrets(settings);
  return done;
}

}  // namespace

int main(int argc, char** argv) {
  std::vector<std::string> arguments(argv + 1, argv + argc);
  if (std::ranges::count(arguments, "")) {
    std::fputs("An argument is empty. Is a variable of the shell not set?\n", stderr);
    return 2;
  }
  const std::string job = arguments.empty() ? "" : arguments[0];
  const bool makes = job == "make-repository" || job == "make-data";
  const bool may_replace = makes && arguments.size() > 1 && arguments[1] == "--replace";
  if (may_replace) arguments.erase(arguments.begin() + 1);
  const size_t count = arguments.size();
  const bool takes_settings = job == "name-repository" || job == "name-data" || job == "set-password";
  if (!(makes && count > 2) && !(takes_settings && count == 4) && !(job == "fold-log" && count == 2)) {
    std::fputs(kUsage, stderr);
    return 2;
  }

  std::filesystem::path settings;
  if (takes_settings) settings = std::filesystem::absolute(arguments[1]);
  PrgSetBatchModeV(kBatchNoInterface);
  MisInitTaskH(nullptr, takes_settings ? settings.u16string().c_str() : nullptr, nullptr);
  bool done;
  if (makes) {
    const Scripts scripts(arguments.begin() + 2, arguments.end());
    done = Make(arguments[1], job == "make-repository", may_replace, scripts);
  } else if (takes_settings) {
    done = ChangeSettings(job, settings, arguments[2], arguments[3]);
  } else {
    done = FoldLog(arguments[1]);
  }
  MisCleanUpTaskV(0);
  return done ? 0 : 1;
}
