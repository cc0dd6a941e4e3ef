// Sets an application up: makes its databases from SQL scripts, names them in its connection catalog, and
// sets its users' passwords.
//
// A database is a SQLite file or, where the text names a driver or a data source, a database on a server.
// Scripts for a repository are SQLite's in both cases: they fill a file, whose rows then go to the server.
#include <strings.h>
#include <termios.h>
#include <unistd.h>
#include <zqkrnl/zqkrnl.h>

#include <algorithm>
#include <cctype>
#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <filesystem>
#include <fstream>
#include <iostream>
#include <regex>
#include <set>
#include <string>
#include <utility>
#include <vector>

namespace {

std::string Utf8(std::u16string_view text) { return std::filesystem::path(text).string(); }
std::u16string Utf16(const std::string& text) { return std::filesystem::path(text).u16string(); }

// Reads a line of the standard input, which nobody sees while it is typed.
std::u16string AskForSecret(const std::string& what) {
  termios shown;
  const bool is_typed = tcgetattr(STDIN_FILENO, &shown) == 0;
  if (is_typed) {
    std::fprintf(stderr, "%s: ", what.c_str());
    termios hidden = shown;
    hidden.c_lflag &= ~static_cast<tcflag_t>(ECHO);
    tcsetattr(STDIN_FILENO, TCSAFLUSH, &hidden);
  }
  std::string line;
  std::getline(std::cin, line);
  if (is_typed) {
    tcsetattr(STDIN_FILENO, TCSAFLUSH, &shown);
    std::fputs("\n", stderr);
  }
  return Utf16(line);
}

bool IsOnServer(const std::string& database) {
  const std::string items = ";" + database;
  return items.find(";DRIVER=") != items.npos || items.find(";DSN=") != items.npos;
}

size_t FindPath(const std::string& database) { return (";" + database).find(";DATABASE="); }

// Returns the parameters of a file as the catalog takes them. The file is given as "club.db" or
// "DATABASE=club.db;DAYS=LONG"; its path becomes absolute, and a semicolon in it is doubled.
std::u16string FileParameters(const std::string& database) {
  const std::string name = "DATABASE=";
  std::string before, path = database, behind;
  if (const size_t start = FindPath(database); start != database.npos) {
    const size_t first = start + name.size(), end = std::min(database.find(';', first), database.size());
    before = database.substr(0, start);
    path = database.substr(first, end - first);
    behind = database.substr(end);
  }
  path = std::filesystem::absolute(path);
  for (size_t i = 0; (i = path.find(';', i)) != path.npos; i += 2) path.insert(i, 1, ';');
  return Utf16(before + name + path + behind);
}

// Returns the password for the server. The user is asked for it only once.
const std::u16string& ServerPassword() {
  static const std::u16string password = [] {
    const char* given = std::getenv("ZQ_DATABASE_PASSWORD");
    return given ? Utf16(given) : AskForSecret("Password of the database's user");
  }();
  return password;
}

// Runs a text that needs no inputs; tells what is wrong with it, and in which line of its script. Without a
// name for that it tells nothing.
bool RunStatement(_DbConnectS* connection, const std::string& statement, const char* script,
                  long first_line) {
  std::u16string text;
  try {
    text = Utf16(statement);
  } catch (const std::filesystem::filesystem_error&) {
    if (script) std::fprintf(stderr, "%s:%ld: The text is not UTF-8.\n", script, first_line);
    return false;
  }
  _FVSqlS* cursor = nullptr;
  ResultCode result = DbOpenF(connection, text.c_str(), 0, 0, kReportNever, &cursor);
  if (result == kSuccess) result = DbExecF(cursor);
  if (cursor) DbCloseF(cursor);
  if (result == kSuccess || !script) return result == kSuccess;

  char16_t error[256];
  uint32_t place = 0, place_in_sent_text = 0;
  DbConnErrTxtV(connection, error);
  DbConnErrPosV(connection, &place, &place_in_sent_text);
  const long line = first_line + std::ranges::count(text.substr(0, place), u'\n');
  std::fprintf(stderr, "%s:%ld: %s\n", script, line, Utf8(error).c_str());
  return false;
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

// Names another database for a connection that exists. A file may have moved with its folder; what else has
// been set for it stays.
ResultCode RedefineConnection(const char16_t* name, uint32_t type, const std::string& database) {
  char16_t driver[16] = u"", journal[16] = u"";
  EnvGetConnectionInfoF(nullptr, false, name, nullptr, u"$DrvId", driver, std::size(driver));
  EnvGetConnectionInfoF(nullptr, false, name, nullptr, u"JOURNAL", journal, std::size(journal));
  if (!IsOnServer(database) && std::u16string_view(driver) == kDbmsKinds[kDbmsSqlite].driver_id) {
    std::u16string parameters = FileParameters(database);
    if (!*journal) parameters += JournalParameter(type, database);
    return EnvUpdateConnectionUsingParamStrF(nullptr, false, name, nullptr, parameters.c_str(), nullptr);
  }
  const ResultCode result = EnvDeleteCatEntryF(nullptr, name);
  return result == kSuccess ? CreateConnection(name, type, database, false) : result;
}

std::u16string Setting(const char16_t* key) {
  char16_t text[kPathSize];
  IniReadPrivateProfileStrI(nullptr, key, u"", text, std::size(text));
  return text;
}

// Defines a connection in the catalog or, for a database that is about to be made, only in memory.
bool DefineConnection(const char16_t* name, uint32_t type, const std::string& database, bool in_memory) {
  ResultCode result = CreateConnection(name, type, database, in_memory);
  if (result == kAlreadyExists && !in_memory) result = RedefineConnection(name, type, database);
  if (result == kBadRecord) {
    std::fprintf(stderr, "The connection %s cannot be defined: CatalogKey is not the key of the catalog.\n",
                 Utf8(name).c_str());
  } else if (result != kSuccess) {
    const std::string place = in_memory ? "" : " in the catalog " + Utf8(Setting(u"QRVLREG"));
    std::fprintf(stderr, "The connection %s cannot be defined%s (%u).\n", Utf8(name).c_str(), place.c_str(),
                 result);
  }
  return result == kSuccess;
}

_DbConnectS* OpenDatabase(const char16_t* name) {
  _DbConnectS* connection = DbConnOpenH(name, 0, nullptr);
  if (!connection || DbConnLogOnF(connection) == kSuccess) return connection;
  DbConnCloseF(connection);
  return nullptr;
}

// Names a database in the connection catalog. A settings file that names no catalog gets one of its own, in
// its home folder: others may lie beside it.
bool NameDatabase(const std::filesystem::path& settings, const std::u16string& name, uint32_t type,
                  const char* database) {
  std::u16string catalog = Setting(u"QRVLREG");
  if (catalog.empty()) {
    std::filesystem::path home = Setting(u"DIR");
    if (home.empty()) home = settings.parent_path();
    catalog = (home / settings.stem()).u16string() + u"REG.DAU";
  }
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

// Calls the function with the first column of each row.
template <class Function>
bool ForEachRow(_DbConnectS* connection, const std::string& query, Function function) {
  _FVSqlS* cursor = nullptr;
  if (DbOpenF(connection, Utf16(query).c_str(), 0, 0, kReportAlways, &cursor) != kSuccess) return false;
  ResultCode result = DbExecF(cursor);
  while (result == kSuccess && (result = DbFetchF(cursor)) == kSuccess) {
    uint32_t size = 0;
    const void* text = DbColBytesP(cursor, 1, &size);
    if (!function(std::string(static_cast<const char*>(text), size))) result = kAlreadyShown;
  }
  DbCloseF(cursor);
  return result == kNotFound;
}

bool ReadRows(_DbConnectS* connection, const std::string& query, std::vector<std::string>& rows) {
  return ForEachRow(connection, query, [&](const std::string& row) {
    rows.push_back(row);
    return true;
  });
}

// Runs statements that have no script. An error is told with the beginning of its statement.
bool RunAll(_DbConnectS* connection, const std::vector<std::string>& statements) {
  return std::ranges::all_of(statements, [&](const std::string& statement) {
    return RunStatement(connection, statement, statement.substr(0, 100).c_str(), 1);
  });
}

// Sends the rows of the query with many in a statement: a server may be far away. When it refuses them, it
// gets each by itself, which tells the one that is wrong.
bool SendRows(_DbConnectS* file, const std::string& query, _DbConnectS* target, const std::string& start,
              const char* end) {
  std::string all;
  std::vector<std::string> rows;
  const auto run = [&](const std::string& row) {
    const std::string shown = (start.substr(0, start.find('(')) + row).substr(0, 200);
    return RunStatement(target, start + row + end, shown.c_str(), 1);
  };
  const auto send = [&] {
    const bool done = RunStatement(target, start + all + end, nullptr, 1) || std::ranges::all_of(rows, run);
    all.clear();
    rows.clear();
    return done;
  };
  const auto add = [&](const std::string& row) {
    rows.push_back("(" + row + ")");
    all += (all.empty() ? "" : ",") + rows.back();
    return all.size() < 20000 || send();
  };
  return ForEachRow(file, query, add) && (rows.empty() || send());
}

std::string Quoted(std::string text, char quote) {
  for (size_t i = 0; (i = text.find(quote, i)) != text.npos; i += 2) text.insert(i, 1, quote);
  return quote + text + quote;
}

// Returns a name as it stands among those of the server, in quotes, or `otherwise` if it isn't there. A
// server tells capitals from small letters, and a file doesn't.
std::string NameAmong(const std::vector<std::string>& names, const std::string& name,
                      const std::string& otherwise) {
  const auto found = std::ranges::find_if(
      names, [&](const std::string& other) { return strcasecmp(other.c_str(), name.c_str()) == 0; });
  return found == names.end() ? otherwise : Quoted(*found, '"');
}

constexpr char kTables[] = "SELECT name FROM sqlite_schema WHERE type='table' AND name NOT LIKE 'sqlite%'";

// Copies the rows of a table. `target_table` is written as in SQL; its columns may stand in another order.
bool InsertRows(_DbConnectS* file, const std::string& table, _DbConnectS* target, bool is_on_server,
                const std::string& target_table) {
  std::vector<std::string> columns, known;
  bool done = ReadRows(file, "SELECT name FROM pragma_table_info(" + Quoted(table, '\'') + ")", columns);
  if (is_on_server) {
    done = done && ReadRows(target,
                            "SELECT attname FROM pg_attribute WHERE attnum>0 AND attrelid=to_regclass(" +
                                Quoted(target_table, '\'') + ")",
                            known);
  }
  std::string names, values;
  for (const std::string& column : columns) {
    const std::string name = Quoted(column, '"');
    names += (names.empty() ? "" : ",") + NameAmong(known, column, name);
    values += values.empty() ? "" : "||','||";
    // A server would round 1.5 for a column of whole numbers. As a text it is refused.
    values += is_on_server ? "CASE typeof(" + name + ") WHEN 'blob' THEN '''\\x'||hex(" + name +
                                 ")||'''' WHEN 'null' THEN 'NULL' WHEN 'text' THEN quote(" + name +
                                 ") ELSE ''''||quote(" + name + ")||'''' END"
                           : "quote(" + name + ")";
  }
  return done && SendRows(file, "SELECT " + values + " FROM " + Quoted(table, '"'), target,
                          "INSERT INTO " + target_table + "(" + names + ") VALUES", "");
}

// Dates all programs and modules as changed, so that no workstation goes on with its copy of former
// definitions.
bool DateAll(_DbConnectS* repository) {
  const std::time_t now = std::time(nullptr);
  const std::tm time = *std::localtime(&now);
  const auto part = [](int number) { return static_cast<uint16_t>(number); };
  const _DatePacketS date = {part(time.tm_year + 1900), part(time.tm_mon + 1), part(time.tm_mday),
                             part(time.tm_hour),        part(time.tm_min),     part(time.tm_sec)};
  char text[20];
  std::strftime(text, sizeof text, "%Y-%m-%d %H:%M:%S", &time);
  for (const char* column :
       {"SYSTSYST SET SYSTMODIF", "SYSTAPP SET APPMODIF", "SYSTMODULE SET LASTMODIFDATE"}) {
    const std::string update = std::string("UPDATE ") + column + "='" + text + "'";
    if (!RunStatement(repository, update, "dates", 1)) return false;
  }
  return ProtChgLastModifDateF(repository, &date) == kSuccess;
}

// Warns of days that hold a time, as earlier kernels wrote them: to the database they are other values than
// those without.
void TellOfLongDays(const std::u16string& name) {
  char16_t driver[16] = u"", days[8] = u"";
  EnvGetConnectionInfoF(nullptr, false, name.c_str(), nullptr, u"$DrvId", driver, std::size(driver));
  EnvGetConnectionInfoF(nullptr, false, name.c_str(), nullptr, u"DAYS", days, std::size(days));
  if (std::u16string_view(driver) != kDbmsKinds[kDbmsSqlite].driver_id || *days) return;
  _DbConnectS* const data = OpenDatabase(name.c_str());
  if (!data) return;
  bool is_any = false;
  const auto tell = [&](const std::string& column) {
    std::fprintf(stderr, "%s holds days with a time.\n", column.c_str());
    return is_any = true;
  };
  ForEachRow(data,
             "SELECT printf('SELECT %Q FROM \"%w\" WHERE \"%w\" LIKE ''____-__-__ __:%%'' LIMIT 1',"
             "T.name||'.'||C.name,T.name,C.name) FROM sqlite_schema AS T,pragma_table_info(T.name) AS C "
             "WHERE T.type='table' AND UPPER(C.type) IN ('DATE','TIME')",
             [&](const std::string& query) { return ForEachRow(data, query, tell); });
  if (is_any) {
    std::fputs(
        "Searches for a day miss these. Before anybody works with the file, convert them, or name it with\n"
        "DAYS=LONG: see \"Days and times\" in docs/settings.md.\n",
        stderr);
  }
  DbConnCloseF(data);
}

// Moves a server's counters on. Rows that came with their numbers have not done so, and the next row would be
// refused.
bool CountOn(_DbConnectS* server) {
  constexpr char kCounters[] =
      "SELECT 'SELECT setval('||quote_literal(COUNTER)||',MAX('||COL||')) FROM '||TAB||"
      "' HAVING MAX('||COL||')>=(SELECT last_value FROM '||COUNTER||')' FROM "
      "(SELECT quote_ident(table_name) AS TAB,quote_ident(column_name) AS COL,"
      "pg_get_serial_sequence(quote_ident(table_name),column_name) AS COUNTER "
      "FROM information_schema.columns WHERE table_schema=current_schema()) AS NUMBERED "
      "WHERE COUNTER IS NOT NULL";
  std::vector<std::string> statements;
  return ReadRows(server, kCounters, statements) && RunAll(server, statements);
}

constexpr char kServersTables[] =
    "SELECT tablename FROM pg_tables WHERE schemaname=ANY(current_schemas(false))";

// Returns a file's CREATE statement with the names that the application's SQL finds on the server. They have
// no quotes there, which SQLite also gives to a table that is renamed, unless SQL refuses them so. A
// reference to one of the server's `tables` takes its spelling. `changes` receives what becomes of names with
// capitals.
std::string InServersNames(const std::string& statement, _DbConnectS* file, _DbConnectS* server,
                           const std::vector<std::string>& tables, std::set<std::string>& changes) {
  // Comments and texts are passed over, and names without quotes but those of tables.
  static const std::regex kParts(
      R"(--.*|/\*[\s\S]*?\*/|'[^']*'|(?:(\b(?:TABLE|REFERENCES|ON(?=\s+\w+\s*\())\s+)|(?=["`[])))"
      R"(("[^"]+"|`[^`]+`|\[[^\]]+\]|\w+))",
      std::regex::icase);
  const auto takes = [](_DbConnectS* connection, const std::string& name) {
    return RunStatement(connection, "WITH " + name + " AS (SELECT 1) SELECT 1 FROM " + name, nullptr, 1);
  };
  std::string text;
  auto rest = statement.begin();
  for (std::sregex_iterator part(rest, statement.end(), kParts), last; part != last; ++part) {
    const std::string keyword = part->str(1), written = part->str(2);
    const bool has_quotes = written.find_first_of("\"`[") == 0;
    const std::string name = has_quotes ? written.substr(1, written.size() - 2) : written;
    std::string spelled = keyword.empty() ? "" : NameAmong(tables, name, "");
    if (written.empty()) {
      spelled = part->str();
    } else if (spelled.empty() && takes(file, name) && takes(server, name)) {
      spelled = name;
      std::string lower = name;
      std::ranges::transform(name, lower.begin(), [](unsigned char c) { return std::tolower(c); });
      if (has_quotes && lower != name) changes.insert(Quoted(name, '"') + " is " + lower);
    } else if (spelled.empty()) {
      spelled = Quoted(name, '"');
    }
    text.append(rest, (*part)[0].first) += keyword + spelled;
    rest = (*part)[0].second;
  }
  return text.append(rest, statement.end());
}

// Returns a CREATE statement with the server's names of types. A type stands after the name of its column.
std::string InServersTypes(std::string statement) {
  const auto replace = [&](const char* words, const char* others) {
    statement = std::regex_replace(statement, std::regex(words, std::regex::icase), others);
  };
  replace("\\s+AUTOINCREMENT\\b", "");
  replace("([\\w\"]\\s+)REAL\\b", "$1DOUBLE PRECISION");
  replace("([\\w\"]\\s+)DATETIME\\b", "$1TIMESTAMP");
  replace("([\\w\"]\\s+)BOOLEAN\\b", "$1SMALLINT");  // the application's SQL compares it with 0 and 1
  return statement;
}

// Makes the tables that the server lacks, with their indexes. The server numbers the keys that SQLite
// numbers. It can check references once all rows are there, because they may refer to later ones.
bool MakeTables(_DbConnectS* file, _DbConnectS* server) {
  std::vector<std::string> tables, statements, changes;
  bool done = ReadRows(server, kServersTables, tables);
  std::string known = "''";
  for (const std::string& table : tables) known += "," + Quoted(table, '\'');
  done = done && ReadRows(file,
                          "SELECT sql FROM sqlite_schema WHERE type IN ('table','index') AND sql>'' "
                          "AND name NOT LIKE 'sqlite%' AND tbl_name COLLATE NOCASE NOT IN (" +
                              known + ") ORDER BY type DESC",
                          statements);
  if (!done || statements.empty()) return done;

  std::set<std::string> other_names;
  for (std::string& statement : statements)
    statement = InServersTypes(InServersNames(statement, file, server, tables, other_names));
  // In the file a table may stand before one to which it refers.
  for (size_t before = 0; before != statements.size();) {
    before = statements.size();
    std::erase_if(statements,
                  [&](const std::string& text) { return RunStatement(server, text, nullptr, 1); });
  }
  const std::string changes_of_new_tables =
      "SELECT format(CHANGE,CAST(TAB AS REGCLASS),NAME) FROM ("
      "SELECT 'ALTER TABLE %s ALTER %I ADD GENERATED BY DEFAULT AS IDENTITY' AS CHANGE,indrelid AS TAB,"
      "attname AS NAME FROM pg_index JOIN pg_attribute ON attrelid=indrelid AND attnum=indkey[0] "
      "WHERE indisprimary AND indnkeyatts=1 AND atttypid=to_regtype('integer') UNION ALL "
      "SELECT 'ALTER TABLE %s ALTER CONSTRAINT %I DEFERRABLE',conrelid,conname FROM pg_constraint "
      "WHERE contype='f' AND NOT condeferrable) AS CHANGES JOIN pg_class ON pg_class.oid=TAB "
      "WHERE relnamespace=to_regnamespace(current_schema()) AND relname NOT IN (" +
      known + ")";
  if (!RunAll(server, statements) || !ReadRows(server, changes_of_new_tables, changes) ||
      !RunAll(server, changes))
    return false;

  for (const std::string& name : other_names) std::fprintf(stderr, "%s on the server.\n", name.c_str());
  return ForEachRow(file, "SELECT type||' '||name FROM sqlite_schema WHERE type IN ('trigger','view')",
                    [](const std::string& item) {
                      return std::fprintf(stderr, "The %s stays behind: write it anew for the server.\n",
                                          item.c_str()) > 0;
                    });
}

// Copies all tables. A server also gets those that it lacks.
bool CopyTables(_DbConnectS* file, _DbConnectS* target, bool is_on_server) {
  std::vector<std::string> tables, known;
  bool done = ReadRows(file, kTables, tables);
  if (is_on_server) {
    done = done && MakeTables(file, target) && ReadRows(target, kServersTables, known) &&
           RunStatement(target, "SET CONSTRAINTS ALL DEFERRED", "references", 1);
  }
  for (const std::string& table : tables)
    done = done && InsertRows(file, table, target, is_on_server, NameAmong(known, table, Quoted(table, '"')));
  return done && (!is_on_server || RunStatement(target, "SET CONSTRAINTS ALL IMMEDIATE", "references", 1));
}

bool CopyFile(const char* path, _DbConnectS* target, bool is_on_server) {
  if (!DefineConnection(u"ROWS", kDataConnection, path, true)) return false;
  _DbConnectS* const file = OpenDatabase(u"ROWS");
  if (!file) return false;
  const bool done = CopyTables(file, target, is_on_server);
  DbConnCloseF(file);
  return done;
}

// Runs a script. Its statements end with a ";" at the end of a line, or with the script. A SQLite file counts
// as a script of its rows.
bool RunScript(_DbConnectS* connection, bool is_on_server, const char* path) {
  std::ifstream file(path);
  std::string statement;
  long number = 0, first_line = 0;
  const auto run = [&] {
    return statement.empty() || RunStatement(connection, std::exchange(statement, ""), path, first_line);
  };
  for (std::string line; std::getline(file, line);) {
    if (++number == 1 && line.starts_with("SQLite format 3")) return CopyFile(path, connection, is_on_server);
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

// Runs the scripts on a new database, in one transaction. A repository gets its tables first.
bool FillDatabase(const std::string& path, bool is_repository, int count, char** scripts) {
  if (!DefineConnection(u"NEW", is_repository ? kRepositoryConnection : kDataConnection, path, true))
    return false;
  _DbConnectS* connection = OpenDatabase(u"NEW");
  if (!connection) return false;
  bool done = !is_repository || VltCreateTablesF(connection) == kSuccess;
  for (int i = 0; i < count; ++i) done = done && RunScript(connection, IsOnServer(path), scripts[i]);
  if (is_repository) {
    done = done && DateAll(connection);
  } else if (IsOnServer(path)) {
    done = done && CountOn(connection);
  }
  done = done && DbConnCommitF(connection) == kSuccess;
  DbConnCloseF(connection);
  if (done && !IsOnServer(path) && std::filesystem::exists(LogOf(path)))
    return Refuse(path, "is not whole. Is the disk full?");
  return done;
}

// Makes a database's file, as a whole or not at all. It grows beside its place, under a name that no other
// run takes.
bool MakeDatabase(const std::string& path, bool is_repository, bool may_replace, int count, char** scripts) {
  if (FindPath(path) != path.npos) return Refuse(path, "must be the path alone.");
  if (std::filesystem::exists(path)) {
    if (!may_replace) return Refuse(path, "exists. With --replace it is made anew.");
    if (!FoldLog(path.c_str())) return Refuse(path, "is in use.");
  } else if (std::filesystem::exists(LogOf(path))) {
    // The new file would get what the log holds.
    return Refuse(LogOf(path), "belongs to a file that is gone. Put that back, or delete the log.");
  }
  const std::string unfinished = path + ".new" + std::to_string(getpid());
  if (FillDatabase(unfinished, is_repository, count, scripts)) {
    std::error_code failure;
    std::filesystem::rename(unfinished, path, failure);
    if (!failure) return true;
    Refuse(path, "cannot be replaced.");
  }
  for (const char* part : {"", "-wal", "-shm", "-journal"}) std::filesystem::remove(unfinished + part);
  return false;
}

// ---- A repository that is there already, in a file or on a server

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
bool DeleteFormerRows(_DbConnectS* file, _DbConnectS* target, const std::string& table) {
  const auto saved = std::ranges::find_if(
      kSavedTables, [&](const SavedTable& known) { return table == known.name || table == known.details; });
  if (saved == std::end(kSavedTables)) return RunStatement(target, "DELETE FROM " + table, table.c_str(), 1);
  std::string owner = "''";
  for (const std::string column : saved->owner) owner += "||'/'||COALESCE(" + column + "||'','')";
  return SendRows(file, "SELECT DISTINCT quote(" + owner + ") FROM " + saved->name, target,
                  "DELETE FROM " + table + " WHERE " + owner + " IN (", ")");
}

bool HasSystems(_DbConnectS* repository) {
  bool has_row = false;
  ForEachRow(repository, "SELECT APPSYSTNAME FROM SYSTSYST",
             [&](const std::string&) { return has_row = true; });
  return has_row;
}

// Replaces the definitions of a repository. Users keep their passwords, unless the new definitions bring
// others. Where people have worked already, it tells who can't log in any more, or could without a password.
bool CopyAll(_DbConnectS* file, _DbConnectS* target, bool is_on_server) {
  const auto run = [](_DbConnectS* connection, const char* text) {
    return RunStatement(connection, text, "passwords", 1);
  };
  const auto copy = [&](const std::string& table) {
    return DeleteFormerRows(file, target, table) && InsertRows(file, table, target, is_on_server, table);
  };
  const auto tell = [](const std::string& text) { return std::fprintf(stderr, "%s\n", text.c_str()) > 0; };
  const bool was_in_use = HasSystems(target);
  return run(file, "UPDATE PROTUSR SET PASSWORD=NULL WHERE hex(PASSWORD) LIKE '00%'") &&
         run(target, "CREATE TEMP TABLE FORMER AS SELECT USRID AS ID,PASSWORD AS WORD FROM PROTUSR") &&
         ForEachRow(file, kTables, copy) &&
         run(target,
             "UPDATE PROTUSR SET PASSWORD=(SELECT WORD FROM FORMER WHERE ID=USRID) WHERE PASSWORD IS "
             "NULL") &&
         (!was_in_use ||
          ForEachRow(target,
                     "SELECT USRID||' is new, and has no password yet.' FROM PROTUSR "
                     "WHERE PASSWORD IS NULL AND USRID NOT IN (SELECT ID FROM FORMER) "
                     "UNION ALL SELECT 'Nobody can log in: there is no user, and the passwords are gone.' "
                     "WHERE NOT EXISTS(SELECT 1 FROM PROTUSR)",
                     tell));
}

// Copies a repository's file to the database in one transaction: whoever works with it has the former
// definitions, or the new ones.
bool SendRepository(const std::string& path, const std::string& database, bool may_replace) {
  if (!DefineConnection(u"FILE", kRepositoryConnection, path, true) ||
      !DefineConnection(u"TARGET", kRepositoryConnection, database, true))
    return false;
  _DbConnectS *file = OpenDatabase(u"FILE"), *target = OpenDatabase(u"TARGET");
  bool done = false;
  if (!file || !target) {
    // The failure has been told.
  } else if (!VltIsRepositoryB(target) && VltCreateTablesF(target) != kSuccess) {
    Refuse("The database", "takes no tables, or has some of a repository's.");
  } else if (!may_replace && HasSystems(target)) {
    Refuse("The database", "has a repository. With --replace it is made anew.");
  } else {
    done = CopyAll(file, target, IsOnServer(database)) && DbConnCommitF(target) == kSuccess;
  }
  for (_DbConnectS* connection : {file, target}) {
    if (connection) DbConnCloseF(connection);
  }
  return done;
}

bool RefillRepository(const std::string& database, bool may_replace, int count, char** scripts) {
  std::string folder = std::filesystem::temp_directory_path() / "zqkrnl-admin-XXXXXX";
  if (!mkdtemp(folder.data())) return Refuse(folder, "cannot be made.");
  const std::string path = folder + "/repository.db";
  if (IsOnServer(database)) std::fputs("The definitions go to the server ...\n", stderr);
  const bool done = FillDatabase(path, true, count, scripts) && SendRepository(path, database, may_replace);
  std::filesystem::remove_all(folder);
  return done;
}

bool Make(const std::string& database, bool is_repository, bool may_replace, int count, char** scripts) {
  const bool is_on_server = IsOnServer(database);
  if (is_repository && (is_on_server || (may_replace && std::filesystem::exists(database))))
    return RefillRepository(database, may_replace, count, scripts);
  if (!is_on_server) return MakeDatabase(database, is_repository, may_replace, count, scripts);
  return may_replace ? Refuse("--replace", "is not for data on a server.")
                     : FillDatabase(database, false, count, scripts);
}

// ---- Users

bool SetPassword(const std::u16string& repository_name, const std::string& user) {
  _DbConnectS* repository = OpenDatabase(repository_name.c_str());
  if (!repository) return false;
  DbSetVltConnV(repository);
  ResultCode result = ProtUpdPwdInVltF(Utf16(user).c_str(), AskForSecret("Password of " + user).c_str());
  if (result == kSuccess) result = DbConnCommitF(repository);
  DbSetVltConnV(nullptr);
  DbConnCloseF(repository);
  if (result == kNotFound) return Refuse(user, "is no user.");
  return result == kSuccess ||
         Refuse(user, "keeps the former password. One has 38 characters at most, and none beyond U+00FF.");
}

}  // namespace

int main(int argc, char** argv) {
  if (std::any_of(argv + 1, argv + argc, [](const char* argument) { return !*argument; })) {
    std::fputs("An argument is empty. Is a variable of the shell not set?\n", stderr);
    return 2;
  }
  const std::string job = argc > 2 ? argv[1] : "";
  const bool may_replace = argc > 2 && argv[2] == std::string("--replace");
  const bool makes_repository = job == "make-repository";
  const bool takes_settings = job == "name-repository" || job == "name-data" || job == "set-password";
  bool done;
  PrgSetBatchModeV(kBatchNoInterface);
  if (argc > 3 + may_replace && (makes_repository || job == "make-data")) {
    MisInitTaskH(nullptr, nullptr, nullptr);
    done = Make(argv[2 + may_replace], makes_repository, may_replace, argc - 3 - may_replace,
                argv + 3 + may_replace);
  } else if (argc == 3 && job == "fold-log") {
    MisInitTaskH(nullptr, nullptr, nullptr);
    done = FoldLog(argv[2]);
  } else if (argc == 5 && takes_settings) {
    const std::filesystem::path settings = std::filesystem::absolute(argv[2]);
    const std::u16string connection = Utf16(argv[3]);
    MisInitTaskH(nullptr, settings.u16string().c_str(), nullptr);
    const uint32_t type = job == "name-data" ? kDataConnection : kRepositoryConnection;
    done = job == "set-password" ? SetPassword(connection, argv[4])
                                 : NameDatabase(settings, connection, type, argv[4]);
    if (done && job == "name-data") TellOfLongDays(connection);
  } else {
    std::fputs(
        "usage: zqkrnl-admin make-repository|make-data [--replace] DATABASE SCRIPT...\n"
        "       zqkrnl-admin name-repository|name-data SETTINGS-FILE CONNECTION DATABASE\n"
        "       zqkrnl-admin set-password SETTINGS-FILE REPOSITORY-CONNECTION USER\n"
        "       zqkrnl-admin fold-log FILE\n"
        "A SQLite file serves as a script, too: by its rows, and on a server by its tables.\n"
        "A database is a SQLite file, or \"DRIVER=...;SERVER=...;DATABASE=...;UID=...\" on a server.\n"
        "The name- jobs take a file with parameters, too: \"DATABASE=...;DAYS=LONG\".\n",
        stderr);
    return 2;
  }
  MisCleanUpTaskV(0);
  return done ? 0 : 1;
}
