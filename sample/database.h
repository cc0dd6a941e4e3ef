// The sample's databases: opened here, and made from the SQL scripts beside this file.
#pragma once

#include <zqkrnl/zqkrnl.h>

#include <filesystem>
#include <string>
#include <string_view>

// By the name of its connection. Null when it can't be opened; the user has been told.
_DbConnectS* OpenDatabase(const char16_t* name);

// Enters the two databases of the folder into a catalog beside them, and that into the settings.
bool MakeCatalog(const std::filesystem::path& folder);

// Runs the scripts on a new database, which is made whole or not at all. A repository gets its tables first.
bool MakeDatabase(const std::string& path, bool is_repository, int count, char** scripts);

std::string Utf8(std::u16string_view text);
