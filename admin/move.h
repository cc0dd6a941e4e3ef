// Brings the tables and rows of a SQLite file to another database.
//
// On a server each value arrives as it is, or is refused and shown. What else doesn't come along is told:
// capitals of names, triggers, views, and indexes that the server refuses.
#pragma once

#include <string>

#include "database.h"

bool MoveFile(const std::string& path, Database& target);
