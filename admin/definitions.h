// Writes the CREATE statements of a SQLite file for a PostgreSQL server.
#pragma once

#include <functional>
#include <set>
#include <string>
#include <vector>

// What must be known of the names in those statements, and what becomes of them.
struct ServersNames {
  // Tells whether SQL takes a name only in quotes.
  std::function<bool(const std::string&)> needs_quotes;
  // The tables that the server has already: references take their spelling.
  std::vector<std::string> tables;
  // Receives a line for each name that loses its capitals with its quotes.
  std::set<std::string> changes;
};

// Returns the statement in the server's words and names. Texts and comments stay as they are.
//
// The application's SQL finds a name without quotes: these go, which SQLite also gives to a table that is
// renamed, unless SQL needs them. The server numbers the rows of the key that SQLite numbers.
std::string ForServer(const std::string& statement, const std::string& numbered_key, ServersNames& names);
