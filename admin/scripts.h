// Runs SQL scripts. Their statements end with a ";" at the end of a line, or with the script.
#pragma once

#include <string>
#include <vector>

#include "database.h"

using Scripts = std::vector<std::string>;

// Runs them one after the other. A SQLite file counts as a script of its tables and rows.
bool RunScripts(const Scripts& scripts, Database& database);
