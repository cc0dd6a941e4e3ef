// What texts of applications expect of every engine and SQLite lacks.
#pragma once

#include <sqlite3.h>

namespace siblings {

// Functions whose names the engine leaves free, and the collation ZQDEC. Answers SQLite's result.
int RegisterSqliteFunctions(sqlite3* database);

}  // namespace siblings
