// Names databases in the connection catalog.
//
// A database is given as text: the path of a SQLite file, alone or as "DATABASE=club.db;DAYS=LONG", or a
// connection string that names a driver or a data source, for one on a server.
#pragma once

#include <zqkrnl/zqkrnl.h>

#include <filesystem>
#include <string>

bool IsOnServer(const std::string& database);

// Tells whether a file is given with parameters, and not by its path alone.
bool HasParameters(const std::string& database);

// Defines a connection in the catalog or, for this run of the tool, only in memory.
bool DefineConnection(const char16_t* name, uint32_t type, const std::string& database, bool in_memory);

// Names a database in the catalog of a settings file, and warns of what whoever works with it should know. A
// settings file that names no catalog gets one of its own, in its home folder: others may lie beside it.
bool NameDatabase(const std::filesystem::path& settings, const std::u16string& name, uint32_t type,
                  const std::string& database);

// Warns of secrets that others can read, as in a copy that a shell has written.
void TellOfOpenSecrets(const std::filesystem::path& settings);
