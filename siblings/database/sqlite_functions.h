// What texts of applications expect of every engine and SQLite lacks.
#pragma once

#include <sqlite3.h>

namespace siblings {

// Functions ZQ_LOCATE, NVL, TO_DATE, DATE, TIME, TIMESTAMP, UPPER, LOWER and the collation ZQDEC.
// Answers SQLite's result.
int RegisterSqliteFunctions(sqlite3* database);

}  // namespace siblings
