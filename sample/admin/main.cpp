// Sets an application up: makes its databases from SQL scripts, and names them in its connection catalog.
#include <unistd.h>
#include <zqkrnl/zqkrnl.h>

#include <algorithm>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <string>
#include <utility>

namespace {

std::string Utf8(std::u16string_view text) { return std::filesystem::path(text).string(); }

// Runs a text that needs no inputs; tells what is wrong with it, and in which line of its script.
bool RunStatement(_DbConnectS* connection, const std::u16string& text, const char* script, long first_line) {
  _FVSqlS* cursor = nullptr;
  ResultCode result = DbOpenF(connection, text.c_str(), 0, 0, kReportNever, &cursor);
  if (result == kSuccess) result = DbExecF(cursor);
  if (cursor) DbCloseF(cursor);
  if (result == kSuccess) return true;

  char16_t error[256];
  uint32_t place = 0, place_in_sent_text = 0;
  DbConnErrTxtV(connection, error);
  DbConnErrPosV(connection, &place, &place_in_sent_text);
  const long line = first_line + std::ranges::count(text.substr(0, place), u'\n');
  std::fprintf(stderr, "%s:%ld: %s\n", script, line, Utf8(error).c_str());
  return false;
}

// Statements end with a ";" at the end of a line, or with the script.
bool RunScript(_DbConnectS* connection, const char* path) {
  std::ifstream file(path);
  std::string statement;
  long number = 0, first_line = 0;
  const auto run = [&] {
    const std::filesystem::path text = std::exchange(statement, "");
    return text.empty() || RunStatement(connection, text.u16string(), path, first_line);
  };
  for (std::string line; std::getline(file, line);) {
    ++number;
    line.erase(line.find_last_not_of(" \t\r") + 1);
    if (statement.empty() && (line.empty() || line.starts_with("--"))) continue;
    if (statement.empty()) first_line = number;
    statement += line + "\n";
    if (line.ends_with(';') && !run()) return false;
  }
  if (file.eof()) return run();
  std::fprintf(stderr, "%s cannot be read.\n", path);
  return false;
}

// In the catalog; or in memory, for a database that is about to be made.
bool DefineConnection(const char16_t* name, uint32_t type, const std::filesystem::path& database,
                      bool in_memory) {
  const std::u16string path = std::filesystem::absolute(database).u16string();
  const char16_t* const names[] = {u"DATABASE", u"CREATE"};
  const char16_t* const values[] = {path.c_str(), in_memory ? u"1" : u""};
  ResultCode result = EnvCreateConnectionF(nullptr, in_memory, name, kDbmsSqlite, kNoPassword, u"", u"", u"",
                                           0, u"", type, names, values, 2, nullptr);
  // The folder may have moved since.
  if (result == kAlreadyExists)
    result = EnvUpdateConnectionF(nullptr, in_memory, name, nullptr, names, values, 1, nullptr);
  if (result != kSuccess)
    std::fprintf(stderr, "The connection %s cannot be defined (%u).\n", Utf8(name).c_str(), result);
  return result == kSuccess;
}

_DbConnectS* OpenDatabase(const char16_t* name) {
  _DbConnectS* connection = DbConnOpenH(name, 0, nullptr);
  if (!connection || DbConnLogOnF(connection) == kSuccess) return connection;
  DbConnCloseF(connection);
  return nullptr;
}

// The catalog lies beside the settings file, which is made to name it.
bool Connect(const std::filesystem::path& settings, const std::u16string& name, uint32_t type,
             const char* database) {
  const std::u16string catalog = (settings.parent_path() / "QRVLREG.DAU").u16string();
  return IniWritePrivateProfileStrI(nullptr, u"QRVLREG", catalog.c_str()) == 0 &&
         EnvSetEntryValF(nullptr, kEnvCatalogPath, catalog.c_str()) == kSuccess &&
         DefineConnection(name.c_str(), type, database, false);
}

std::string LogOf(const std::string& database) { return database + "-wal"; }

// Moves what a killed program has left in the log into the database, whose file then stands alone. Fails
// while another program uses it.
bool FoldLog(const char* database) {
  if (!DefineConnection(u"FORMER", kDataConnection, database, true)) return false;
  if (_DbConnectS* connection = OpenDatabase(u"FORMER")) DbConnCloseF(connection);
  return !std::filesystem::exists(LogOf(database));
}

bool Refuse(const std::string& path, const char* reason) {
  std::fprintf(stderr, "%s %s\n", path.c_str(), reason);
  return false;
}

// A repository gets its tables first.
bool FillDatabase(const std::string& path, bool is_repository, int count, char** scripts) {
  if (!DefineConnection(u"NEW", kDataConnection, path, true)) return false;
  _DbConnectS* connection = OpenDatabase(u"NEW");
  if (!connection) return false;
  bool done = !is_repository || VltCreateTablesF(connection) == kSuccess;
  for (int i = 0; i < count; ++i) done = done && RunScript(connection, scripts[i]);
  done = done && DbConnCommitF(connection) == kSuccess;
  DbConnCloseF(connection);
  if (done && std::filesystem::exists(LogOf(path))) return Refuse(path, "is not whole. Is the disk full?");
  return done;
}

// Whole or not at all. It grows beside its place, under a name that no other run takes.
bool MakeDatabase(const std::string& path, bool is_repository, bool may_replace, int count, char** scripts) {
  if (std::filesystem::exists(path)) {
    if (!may_replace) return Refuse(path, "exists. With --replace it is made anew.");
    if (!FoldLog(path.c_str())) return Refuse(path, "is in use.");
  }
  const std::string unfinished = path + ".new" + std::to_string(getpid());
  const bool done = FillDatabase(unfinished, is_repository, count, scripts);
  if (done) {
    std::filesystem::rename(unfinished, path);
  } else {
    for (const char* part : {"", "-wal", "-shm", "-journal"}) std::filesystem::remove(unfinished + part);
  }
  return done;
}

}  // namespace

int main(int argc, char** argv) {
  const std::string job = argc > 2 ? argv[1] : "";
  const bool may_replace = argc > 2 && argv[2] == std::string("--replace");
  bool done;
  PrgSetBatchModeV(kBatchNoInterface);
  if (argc > 3 + may_replace && (job == "make-repository" || job == "make-data")) {
    MisInitTaskH(nullptr, nullptr, nullptr);
    char** const database = argv + 2 + may_replace;
    done =
        MakeDatabase(*database, job == "make-repository", may_replace, argc - 3 - may_replace, database + 1);
  } else if (argc == 3 && job == "fold-log") {
    MisInitTaskH(nullptr, nullptr, nullptr);
    done = FoldLog(argv[2]);
  } else if (argc == 5 && (job == "name-repository" || job == "name-data")) {
    const std::filesystem::path settings = std::filesystem::absolute(argv[2]);
    MisInitTaskH(nullptr, settings.u16string().c_str(), nullptr);
    done = Connect(settings, std::filesystem::path(argv[3]).u16string(),
                   job == "name-data" ? kDataConnection : kRepositoryConnection, argv[4]);
  } else {
    std::fputs(
        "usage: admin make-repository|make-data [--replace] DATABASE SCRIPT...\n"
        "       admin fold-log DATABASE\n"
        "       admin name-repository|name-data SETTINGS-FILE CONNECTION DATABASE\n",
        stderr);
    return 2;
  }
  MisCleanUpTaskV(0);
  return done ? 0 : 1;
}
