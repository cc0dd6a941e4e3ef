// What texts of applications expect of every engine and SQLite lacks.
#pragma once

#include <sqlite3.h>

namespace siblings {

// Adds functions whose names the engine leaves free, and the collation ZQDEC. Returns SQLite's result. With
// `has_long_days`, TO_DATE gives the long form of days and times.
int RegisterSqliteFunctions(sqlite3* database, bool has_long_days = false);

}  // namespace siblings
