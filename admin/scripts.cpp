// Runs SQL scripts.
#include "scripts.h"

#include <algorithm>
#include <fstream>
#include <utility>

#include "console.h"
#include "move.h"

namespace {

bool RunScript(const std::string& path, Database& database) {
  std::ifstream file(path);
  std::string statement;
  long number = 0, first_line = 0;
  const auto run = [&] {
    return statement.empty() || database.Run(std::exchange(statement, ""), path, first_line);
  };
  for (std::string line; std::getline(file, line);) {
    if (++number == 1 && line.starts_with("SQLite format 3")) return MoveFile(path, database);
    line.erase(line.find_last_not_of(" \t\r") + 1);
    if (statement.empty() && (line.empty() || line.starts_with("--"))) continue;
    if (statement.empty()) first_line = number;
    statement += line + "\n";
    if (line.ends_with(';') && !run()) return false;
  }
  return file.eof() ? run() : Refuse(path, "cannot be read.");
}

// Moves a server's counters on. Rows that came with their numbers have not done so, and the next row would be
// refused.
bool CountOn(Database& server) {
  constexpr char kCounters[] =
      "SELECT 'SELECT setval('||quote_literal(COUNTER)||',MAX('||COL||')) FROM '||TAB||"
      "' HAVING MAX('||COL||')>=(SELECT last_value FROM '||COUNTER||')' FROM "
      "(SELECT quote_ident(table_name) AS TAB,quote_ident(column_name) AS COL,"
      "pg_get_serial_sequence(quote_ident(table_name),column_name) AS COUNTER "
      "FROM information_schema.columns WHERE table_schema=current_schema()) AS NUMBERED "
      "WHERE COUNTER IS NOT NULL";
  std::vector<std::string> statements;
  return server.ReadRows(kCounters, statements) && server.RunAll(statements);
}

}  // namespace

bool RunScripts(const Scripts& scripts, Database& database) {
  return std::ranges::all_of(scripts, [&](const auto& script) { return RunScript(script, database); }) &&
         (!database.IsOnServer() || CountOn(database));
}
