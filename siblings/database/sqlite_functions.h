// What texts of applications expect of every engine and SQLite lacks.
#pragma once

#include <sqlite3.h>

namespace siblings {

// Functions whose names the engine leaves free, and the collation ZQDEC. Answers SQLite's result.
// `has_long_days`: TO_DATE gives the long form of days and times.
int RegisterSqliteFunctions(sqlite3* database, bool has_long_days = false);

}  // namespace siblings
