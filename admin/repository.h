// Makes repositories, replaces the definitions of those that are in use, and sets the users' passwords.
#pragma once

#include <string>

#include "scripts.h"

// Replaces the definitions of a repository, in a file or on a server, or makes the first ones there. What
// users have saved stays, such as searches and passwords.
bool ReplaceRepository(const std::string& database, bool may_replace, const Scripts& scripts);

bool SetPassword(const std::u16string& repository_name, const std::string& user);

// These belong to the making of a new one: before its scripts, and behind them.
bool MakeRepositoryTables(Database& repository);
bool FinishRepository(Database& repository);
