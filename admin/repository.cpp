// Makes repositories, replaces the definitions of those that are in use, and sets the users' passwords.
//
// The scripts are SQLite's in any case: they fill a file, whose rows then go to the repository.
#include "repository.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <filesystem>
#include <set>
#include <vector>

#include "connections.h"
#include "console.h"
#include "files.h"
#include "rows.h"

namespace {

// Dates all programs and modules as changed, so that no workstation goes on with its copy of former
// definitions.
bool DateAll(Database& repository) {
  const std::time_t now = std::time(nullptr);
  const std::tm time = *std::localtime(&now);
  const auto part = [](int number) { return static_cast<uint16_t>(number); };
  const _DatePacketS date = {part(time.tm_year + 1900), part(time.tm_mon + 1), part(time.tm_mday),
                             part(time.tm_hour),        part(time.tm_min),     part(time.tm_sec)};
  char text[20];
  std::strftime(text, sizeof text, "%Y-%m-%d %H:%M:%S", &time);
  for (const std::string column :
       {"SYSTSYST SET SYSTMODIF", "SYSTAPP SET APPMODIF", "SYSTMODULE SET LASTMODIFDATE"}) {
    if (!repository.Run("UPDATE " + column + "='" + text + "'")) return false;
  }
  return ProtChgLastModifDateF(repository.connection(), &date) == kSuccess;
}

// Warns of names that the kernel would cut, and then not find: those with more characters than their column
// says, which a file takes.
bool TellOfLongNames(Database& repository) {
  std::set<std::string> names;  // each is told once, though many tables hold it
  const auto tell = [&](const Row& row) {
    const std::string name = row[1];
    if (names.insert(name).second) Refuse(name, "is too long: " + row[2]);
    return true;
  };
  return repository.ForEachRow(
      "SELECT printf('SELECT %s,''%s.%s takes %d characters.'' FROM %s WHERE LENGTH(%s)>%d',"
      "C.name,T.name,C.name,SIZE,T.name,C.name,SIZE) "
      "FROM (SELECT 16 AS SIZE UNION SELECT 30),sqlite_schema AS T,pragma_table_info(T.name) AS C "
      "WHERE T.type='table' AND C.type='VARCHAR('||SIZE||')'",
      [&](const std::string& query) { return repository.ForEachRow(query, tell); });
}

// A table of what users save, with the columns that tell whose it is. Some have details in a second table.
struct SavedTable {
  const char* name;
  const char* details;
  std::vector<const char*> owner;
};
const SavedTable kSavedTables[] = {
    {"APPMACRO", "APPMACROQUEST", {"APPSYSTNAME", "APPNAME", "LANGUE", "MACROUNIQUENAME"}},
    {"APPIMPANS", "", {"APPSYSTNAME", "APPNAME", "LANGUE", "RIACCESS", "RIRELNAME"}},
    {"APPPRTDEF", "", {"APPSYSTNAME", "APPNAME", "PRTACCESS", "PRTRELNAME"}},
    {"APPSCRFORMAT", "", {"APPSYSTNAME", "APPNAME", "SFACCESS", "SFRELNAME"}},
    {"APPTOOLFORMAT",
     "APPTOOLFORMATDATA",
     {"APPSYSTNAME", "APPNAME", "LANGUE", "TOOLACCESS", "TOOLRELNAME", "TOOLCAT", "TOOLTYPE", "TOOLTAG"}},
    {"FORMPERSIST",
     "FORMPERSISTDATA",
     {"APPSYSTNAME", "MODNAME", "GRPNAME", "LANGUE", "PERSCAT", "PERSTYPE", "PERSTAG"}},
};

// Deletes the rows that new ones replace. What users have saved stays, unless the new definitions bring the
// same.
bool DeleteFormerRows(Database& file, const std::string& table, Database& target) {
  const auto saved = std::ranges::find_if(
      kSavedTables, [&](const SavedTable& known) { return table == known.name || table == known.details; });
  if (saved == std::end(kSavedTables)) return target.Run("DELETE FROM " + table);
  std::string owner = "''";
  for (const std::string column : saved->owner) owner += "||'/'||COALESCE(" + column + "||'','')";
  return SendRows(file, "SELECT DISTINCT quote(" + owner + ") FROM " + saved->name, target,
                  "DELETE FROM " + table + " WHERE " + owner + " IN (", ")");
}

// Returns the names of the systems in a repository. A new one has none.
std::string Systems(Database& repository) {
  std::string names;
  repository.ForEachRow("SELECT APPSYSTNAME FROM SYSTSYST ORDER BY APPSYSTNAME",
                        [&](const std::string& name) {
                          names += (names.empty() ? "" : ", ") + name;
                          return true;
                        });
  return names;
}

// Copies all definitions. Users keep their passwords, unless the new definitions bring others. Where people
// have worked already, it tells who can't log in any more, or could without a password.
bool CopyAll(Database& file, Database& target) {
  const auto copy = [&](const std::string& table) {
    return DeleteFormerRows(file, table, target) && InsertRows(file, table, target, table);
  };
  const auto tell = [](const std::string& text) { return std::fprintf(stderr, "%s\n", text.c_str()) > 0; };
  const bool was_in_use = !Systems(target).empty();
  return file.Run("UPDATE PROTUSR SET PASSWORD=NULL WHERE hex(PASSWORD) LIKE '00%'") &&
         target.Run("CREATE TEMP TABLE FORMER AS SELECT USRID AS ID,PASSWORD AS WORD FROM PROTUSR") &&
         file.ForEachRow(kFilesTables, copy) &&
         target.Run(
             "UPDATE PROTUSR SET PASSWORD=(SELECT WORD FROM FORMER WHERE ID=USRID) WHERE PASSWORD IS NULL") &&
         (!was_in_use ||
          target.ForEachRow(
              "SELECT USRID||' is new, and has no password yet.' FROM PROTUSR "
              "WHERE PASSWORD IS NULL AND USRID NOT IN (SELECT ID FROM FORMER) "
              "UNION ALL SELECT 'Nobody can log in: there is no user, and the passwords are gone.' "
              "WHERE NOT EXISTS(SELECT 1 FROM PROTUSR)",
              tell));
}

// Copies a repository's file to the database in one transaction: whoever works with it has the former
// definitions, or the new ones.
bool SendRepository(const std::string& path, const std::string& database, bool may_replace) {
  Database file(u"FILE", kRepositoryConnection, path);
  Database target(u"TARGET", kRepositoryConnection, database);
  if (!file.IsOpen() || !target.IsOpen()) return false;
  if (!VltIsRepositoryB(target.connection()) && !MakeRepositoryTables(target))
    return Refuse("The database", "takes no tables, or has some of a repository's.");
  if (const std::string systems = Systems(target); !may_replace && !systems.empty())
    return Refuse("The database", "has the repository of " + systems + ". With --replace it is made anew.");
  return CopyAll(file, target) && target.Commit();
}

}  // namespace

bool ReplaceRepository(const std::string& database, bool may_replace, const Scripts& scripts) {
  std::string folder = std::filesystem::temp_directory_path() / "zqkrnl-admin-XXXXXX";
  if (!mkdtemp(folder.data())) return Refuse(folder, "cannot be made.");
  const std::string path = folder + "/repository.db";
  if (IsOnServer(database)) std::fputs("The definitions go to the server ...\n", stderr);
  const bool done = FillDatabase(path, true, scripts) && SendRepository(path, database, may_replace);
  std::filesystem::remove_all(folder);
  return done;
}

bool SetPassword(const std::u16string& repository_name, const std::string& user) {
  Database repository(repository_name.c_str());
  if (!repository.IsOpen()) return false;
  DbSetVltConnV(repository.connection());
  ResultCode result = ProtUpdPwdInVltF(Utf16(user).c_str(), AskForSecret("Password of " + user).c_str());
  if (result == kSuccess) result = DbConnCommitF(repository.connection());
  DbSetVltConnV(nullptr);
  if (result == kNotFound) return Refuse(user, "is no user.");
  return result == kSuccess ||
         Refuse(user, "keeps the former password. One has 38 characters at most, and none beyond U+00FF.");
}

bool MakeRepositoryTables(Database& repository) {
  return VltCreateTablesF(repository.connection()) == kSuccess;
}

bool FinishRepository(Database& repository) { return DateAll(repository) && TellOfLongNames(repository); }
