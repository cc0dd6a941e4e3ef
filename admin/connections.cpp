// Names databases in the connection catalog.
#include "connections.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>

#include "console.h"
#include "database.h"

namespace {

constexpr char kPath[] = "DATABASE=";

size_t FindPath(const std::string& database) { return (";" + database).find(std::string(";") + kPath); }

// Returns the parameters of a file as the catalog takes them: its path is absolute, and a semicolon in it is
// doubled.
std::u16string FileParameters(const std::string& database) {
  std::string before, path = database, behind;
  if (const size_t start = FindPath(database); start != database.npos) {
    const size_t first = start + std::size(kPath) - 1;
    const size_t end = std::min(database.find(';', first), database.size());
    before = database.substr(0, start);
    path = database.substr(first, end - first);
    behind = database.substr(end);
  }
  path = std::filesystem::absolute(path);
  for (size_t i = 0; (i = path.find(';', i)) != path.npos; i += 2) path.insert(i, 1, ';');
  return Utf16(before + kPath + path + behind);
}

// Returns the password for the server. The user is asked for it only once.
const std::u16string& ServerPassword() {
  static const std::u16string password = [] {
    const char* given = std::getenv("ZQ_DATABASE_PASSWORD");
    return given ? Utf16(given) : AskForSecret("Password of the database's user");
  }();
  return password;
}

// Returns the parameter by which a repository's file has no log beside it: so it serves users who may only
// read it.
const char16_t* JournalParameter(uint32_t type, const std::string& database) {
  const bool is_open = type == kRepositoryConnection && database.find("JOURNAL=") == database.npos;
  return is_open ? u";JOURNAL=DELETE" : u"";
}

ResultCode CreateConnection(const char16_t* name, uint32_t type, const std::string& database,
                            bool in_memory) {
  if (IsOnServer(database)) {
    return EnvCreateConnectionUsingParamStrF(nullptr, in_memory, name, kDbmsOdbc, kDatabasePassword,
                                             ServerPassword().c_str(), u"", u"", 0, u"", type,
                                             Utf16(database).c_str(), nullptr);
  }
  std::u16string parameters = FileParameters(database) + JournalParameter(type, database);
  if (in_memory) parameters += u";CREATE=1";
  return EnvCreateConnectionUsingParamStrF(nullptr, in_memory, name, kDbmsSqlite, kNoPassword, u"", u"", u"",
                                           0, u"", type, parameters.c_str(), nullptr);
}

// Returns a parameter of a connection in the catalog.
std::u16string Parameter(const char16_t* connection, const char16_t* parameter) {
  char16_t text[16] = u"";
  EnvGetConnectionInfoF(nullptr, false, connection, nullptr, parameter, text, std::size(text));
  return text;
}

bool IsFile(const char16_t* connection) {
  return Parameter(connection, u"$DrvId") == kDbmsKinds[kDbmsSqlite].driver_id;
}

// Names another database for a connection that exists. A file may have moved with its folder; what else has
// been set for it stays.
ResultCode RedefineConnection(const char16_t* name, uint32_t type, const std::string& database) {
  if (!IsOnServer(database) && IsFile(name)) {
    std::u16string parameters = FileParameters(database);
    if (Parameter(name, u"JOURNAL").empty()) parameters += JournalParameter(type, database);
    return EnvUpdateConnectionUsingParamStrF(nullptr, false, name, nullptr, parameters.c_str(), nullptr);
  }
  const ResultCode result = EnvDeleteCatEntryF(nullptr, name);
  return result == kSuccess ? CreateConnection(name, type, database, false) : result;
}

std::u16string Setting(const char16_t* key) {
  char16_t text[kPathSize];
  IniReadPrivateProfileStrI(nullptr, key, u"", text, std::size(text) - 1);
  return text;
}

// Warns of days that hold a time, as earlier kernels wrote them: to the database they are other values than
// those without.
void TellOfLongDays(const std::u16string& name) {
  if (!IsFile(name.c_str()) || !Parameter(name.c_str(), u"DAYS").empty()) return;
  Database data(name.c_str());
  if (!data.IsOpen()) return;
  bool is_any = false;
  const auto tell = [&](const std::string& column) {
    std::fprintf(stderr, "%s holds days with a time.\n", column.c_str());
    return is_any = true;
  };
  data.ForEachRow(
      "SELECT printf('SELECT %Q FROM \"%w\" WHERE \"%w\" LIKE ''____-__-__ __:%%'' LIMIT 1',"
      "T.name||'.'||C.name,T.name,C.name) FROM sqlite_schema AS T,pragma_table_info(T.name) AS C "
      "WHERE T.type='table' AND UPPER(C.type) IN ('DATE','TIME')",
      [&](const std::string& query) { return data.ForEachRow(query, tell); });
  if (is_any) {
    std::fputs(
        "Searches for a day miss these. Before anybody works with the file, convert them, or name it with\n"
        "DAYS=LONG: see \"Days and times\" in docs/settings.md.\n",
        stderr);
  }
}

}  // namespace

bool IsOnServer(const std::string& database) {
  const std::string items = ";" + database;
  return items.find(";DRIVER=") != items.npos || items.find(";DSN=") != items.npos;
}

bool HasParameters(const std::string& database) { return FindPath(database) != database.npos; }

bool DefineConnection(const char16_t* name, uint32_t type, const std::string& database, bool in_memory) {
  ResultCode result = CreateConnection(name, type, database, in_memory);
  if (result == kAlreadyExists && !in_memory) result = RedefineConnection(name, type, database);
  if (result == kSuccess) return true;

  std::string reason = "cannot be defined";
  if (result == kBadRecord) {
    reason += ": CatalogKey is not the key of the catalog.";
  } else if (result == kBadParameter && IsOnServer(database) &&
             ServerPassword().size() >= std::size(_CatEntryS().password)) {
    reason += ": its password has more than 40 characters.";
  } else {
    if (!in_memory) reason += " in the catalog " + Utf8(Setting(u"QRVLREG"));
    reason += " (" + std::to_string(result) + ").";
  }
  return Refuse("The connection " + Utf8(name), reason);
}

bool NameDatabase(const std::filesystem::path& settings, const std::u16string& name, uint32_t type,
                  const std::string& database) {
  // The catalog keeps the beginning of a longer name, which may be that of another connection.
  if (name.size() >= std::size(_CatEntryS().connection_name))
    return Refuse(Utf8(name), "is no name for a connection: it has more than 16 characters.");
  std::u16string catalog = Setting(u"QRVLREG");
  if (catalog.empty()) {
    std::filesystem::path home = Setting(u"DIR");
    if (home.empty()) home = settings.parent_path();
    catalog = (home / settings.stem()).u16string() + u"REG.DAU";
  }
  if (IniWritePrivateProfileStrI(nullptr, u"QRVLREG", catalog.c_str()) != 0)
    return Refuse(settings, "cannot be written.");
  if (EnvSetEntryValF(nullptr, kEnvCatalogPath, catalog.c_str()) != kSuccess ||
      !DefineConnection(name.c_str(), type, database, false))
    return false;
  if (type == kDataConnection) TellOfLongDays(name);
  return true;
}

void TellOfOpenSecrets(const std::filesystem::path& settings) {
  using std::filesystem::perms;
  const perms others = perms::group_read | perms::others_read;
  char16_t key[2];
  IniReadPrivateProfileStrI(u"SECRETS", u"CatalogKey", u"", key, std::size(key) - 1);
  if (*key && (std::filesystem::status(settings).permissions() & others) != perms::none)
    std::fprintf(stderr, "Others can read the secrets in %s. Try chmod 600.\n", settings.c_str());
}
