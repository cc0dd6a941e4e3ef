// Copies rows from a file to another database, as texts of SQL.
#pragma once

#include <string>
#include <vector>

#include "database.h"

// A server tells capitals from small letters, and a file doesn't.
bool IsSameName(const std::string& name, const std::string& other);

// Returns a name as it stands among others, in quotes, or `otherwise` if it isn't there.
std::string NameAmong(const std::vector<std::string>& names, const std::string& name,
                      const std::string& otherwise);

// Sends the rows of the query between the two parts of a statement, many at once: a server may be far away.
// When it refuses them, it gets each by itself, which tells the one that is wrong.
bool SendRows(Database& file, const std::string& query, Database& target, const std::string& start,
              const std::string& end);

// Copies the rows of a table. `target_table` is written as in SQL; its columns may stand in another order.
bool InsertRows(Database& file, const std::string& table, Database& target, const std::string& target_table);

constexpr char kFilesTables[] =
    "SELECT name FROM sqlite_schema WHERE type='table' AND name NOT LIKE 'sqlite%'";
