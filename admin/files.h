// Makes SQLite files from scripts.
#pragma once

#include <string>

#include "scripts.h"

// Runs the scripts on a new database, in one transaction. A repository gets its tables first.
bool FillDatabase(const std::string& database, bool is_repository, const Scripts& scripts);

// Makes a database's file, as a whole or not at all.
bool MakeFile(const std::string& path, bool is_repository, bool may_replace, const Scripts& scripts);

// Moves what a killed program has left in the log into the database, whose file then stands alone. Fails
// while another program uses it.
bool FoldLog(const std::string& path);
