// Makes SQLite files from scripts.
#include "files.h"

#include <unistd.h>

#include <filesystem>

#include "connections.h"
#include "console.h"
#include "repository.h"

namespace {

std::string LogOf(const std::string& path) { return path + "-wal"; }

}  // namespace

bool FoldLog(const std::string& path) {
  Database former(u"FORMER", kDataConnection, path);
  former.Close();
  return !std::filesystem::exists(LogOf(path));
}

bool FillDatabase(const std::string& path, bool is_repository, const Scripts& scripts) {
  Database database(u"NEW", is_repository ? kRepositoryConnection : kDataConnection, path);
  if (!database.IsOpen()) return false;
  const bool done = (!is_repository || MakeRepositoryTables(database)) && RunScripts(scripts, database) &&
                    (!is_repository || FinishRepository(database)) && database.Commit();
  database.Close();
  if (done && !IsOnServer(path) && std::filesystem::exists(LogOf(path)))
    return Refuse(path, "is not whole. Is the disk full?");
  return done;
}

bool MakeFile(const std::string& path, bool is_repository, bool may_replace, const Scripts& scripts) {
  if (HasParameters(path)) return Refuse(path, "must be the path alone.");
  if (std::filesystem::exists(path)) {
    if (!may_replace) return Refuse(path, "exists. With --replace it is made anew.");
    if (!FoldLog(path)) return Refuse(path, "is in use.");
  } else if (std::filesystem::exists(LogOf(path))) {
    // The new file would get what the log holds.
    return Refuse(LogOf(path), "belongs to a file that is gone. Put that back, or delete the log.");
  }
  // It grows beside its place, under a name that no other run takes.
  const std::string unfinished = path + ".new" + std::to_string(getpid());
  if (FillDatabase(unfinished, is_repository, scripts)) {
    std::error_code failure;
    std::filesystem::rename(unfinished, path, failure);
    if (!failure) return true;
    Refuse(path, "cannot be replaced.");
  }
  for (const char* part : {"", "-wal", "-shm", "-journal"}) std::filesystem::remove(unfinished + part);
  return false;
}
