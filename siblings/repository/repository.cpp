// Access to a repository, and the making of its tables (zqkrnl/vlt.h).
#include <algorithm>
#include <string>

#include "siblings/database.h"
#include "siblings/repository/tables.h"
#include "siblings/tasks.h"
#include "zqkrnl/vlt.h"

namespace siblings {

// The module keeps nothing of its own.
ResultCode VltInitTaskF(uint32_t) { return kSuccess; }
void VltCleanUpTaskV(uint32_t) {}

namespace {

bool HasTable(_DbConnectS* connection, const char16_t* name) {
  DbCursor cursor;
  std::u16string query = u"SELECT 1 FROM ";
  return cursor.Open(connection, query.append(name).c_str(), kReportNever) == kSuccess;
}

ResultCode Run(_DbConnectS* connection, const char16_t* text) {
  if (!text) return kSuccess;
  DbCursor cursor;
  ResultCode code = cursor.Open(connection, text, kReportNever);
  return code == kSuccess ? DbExecF(cursor) : code;
}

ResultCode CreateAll(_DbConnectS* connection) {
  for (const RepositoryTable& table : kRepositoryTables) {
    ResultCode code = Run(connection, table.create);
    if (code == kSuccess) code = Run(connection, table.index);
    if (code != kSuccess) return code;
  }
  return DbConnCommitF(connection);
}

}  // namespace
}  // namespace siblings

ResultCode VltCreateTablesF(_DbConnectS* connection) {
  if (!DbConnIsValidB(connection)) return kBadHandle;
  if (DbConnIsWorkB(connection)) return kTransactionInUse;
  bool some_exist = std::ranges::any_of(
      siblings::kRepositoryTables,
      [&](const siblings::RepositoryTable& table) { return siblings::HasTable(connection, table.name); });
  if (some_exist) return kAlreadyExists;
  ResultCode code = siblings::CreateAll(connection);
  if (code != kSuccess) DbConnRollbackF(connection);
  return code;
}

bool VltIsRepositoryB(_DbConnectS* connection) {
  return DbConnIsValidB(connection) && siblings::HasTable(connection, u"SYSTSYST") &&
         siblings::HasTable(connection, u"SYSTAPP");
}
