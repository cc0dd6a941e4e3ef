// Copies rows from a file to another database, as texts of SQL.
#include "rows.h"

#include <strings.h>

#include <algorithm>

bool IsSameName(const std::string& name, const std::string& other) {
  return strcasecmp(name.c_str(), other.c_str()) == 0;
}

std::string NameAmong(const std::vector<std::string>& names, const std::string& name,
                      const std::string& otherwise) {
  const auto found =
      std::ranges::find_if(names, [&](const std::string& other) { return IsSameName(other, name); });
  return found == names.end() ? otherwise : Quoted(*found, '"');
}

bool SendRows(Database& file, const std::string& query, Database& target, const std::string& start,
              const std::string& end) {
  std::string all;
  std::vector<std::string> rows;
  const auto run = [&](const std::string& row) {
    return target.Run(start + row + end, (start.substr(0, start.find('(')) + row).substr(0, 200), 1);
  };
  const auto send = [&] {
    const bool done = target.Try(start + all + end) || std::ranges::all_of(rows, run);
    all.clear();
    rows.clear();
    return done;
  };
  const auto add = [&](const std::string& row) {
    rows.push_back("(" + row + ")");
    all += (all.empty() ? "" : ",") + rows.back();
    return all.size() < 20000 || send();
  };
  return file.ForEachRow(query, add) && (rows.empty() || send());
}

bool InsertRows(Database& file, const std::string& table, Database& target, const std::string& target_table) {
  std::vector<std::string> columns, known;
  if (!file.ReadRows("SELECT name FROM pragma_table_info(" + Quoted(table, '\'') + ")", columns) ||
      (target.IsOnServer() &&
       !target.ReadRows("SELECT attname FROM pg_attribute WHERE attnum>0 AND attrelid=to_regclass(" +
                            Quoted(target_table, '\'') + ")",
                        known)))
    return false;

  std::string names, values;
  for (const std::string& column : columns) {
    const std::string name = Quoted(column, '"');
    if (!names.empty()) {
      names += ",";
      values += "||','||";
    }
    names += NameAmong(known, column, name);
    // A server gets numbers as texts, too: it refuses '1.5' for a column of whole ones, and would round 1.5.
    values += target.IsOnServer() ? "quote(CASE typeof(" + name + ") WHEN 'blob' THEN '\\x'||hex(" + name +
                                        ") WHEN 'real' THEN quote(" + name + ") ELSE " + name + "||'' END)"
                                  : "quote(" + name + ")";
  }
  return SendRows(file, "SELECT " + values + " FROM " + Quoted(table, '"'), target,
                  "INSERT INTO " + target_table + "(" + names + ") VALUES", "");
}
