// The row that a report prints for a line of the selection buffer.
#include "foundation/errors/messages.h"
#include "program/records/standard_groups.h"
#include "resources/messages.h"
#include "rowsets/sql/statements.h"
#include "siblings/database/names.h"
#include "zqkrnl/fldsql.h"
#include "zqkrnl/fldval.h"
#include "zqkrnl/safe.h"
#include "zqkrnl/sbox.h"
#include "zqkrnl/tasks.h"

using namespace records;

namespace {

constexpr uint32_t kNotBound = Place(Module::CARDP, 1), kNotClosed = Place(Module::CARDP, 2);

struct PrintStatement {
  GroupTable table;
  Text select;
  KeptCursor cursor{kNotClosed};
};
InstanceTable<PrintStatement> states;
PrintStatement& Sql() { return CurrentOrUnbuilt(states); }

ResultCode BindSelectedRecord(PrintStatement& sql) {
  if (CardIsRowIdModeB()) return Checked(BindSelectedRowId(sql.cursor), kNotBound);
  if (ResultCode result = CopySelectedKey(sql.table.keys, PrgGetStdPGrpNamePsz())) return result;
  return Checked(BindKey(sql.cursor, sql.table.keys), kNotBound);
}

ResultCode FetchRow(PrintStatement& sql) {
  bool is_new;
  if (sql.cursor.Open(sql.select, is_new)) return kAlreadyShown;
  ResultCode result = BindSelectedRecord(sql);
  if (result) return result;
  result = is_new ? FldBindGrpFldToSqlColF(sql.cursor, sql.select.c_str(), PrgGetStdPGrpNamePsz(),
                                           kSearchListedGroups)
                  : sql.cursor.Execute();
  return result ? result : FldSqlFetchToFldF(sql.cursor, nullptr, true);
}

}  // namespace

ResultCode CardPInitTaskF(uint32_t instance) { return states.Make(instance); }

void CardPBuildSqlV() {
  PrintStatement& sql = Sql();
  sql.cursor.Close();
  sql.table = GroupTable(PrgGetStdPGrpNamePsz());
  const GroupTable& table = sql.table;
  if (uint32_t message = table.keys.empty() ? kMessageNoPrintKey
                                            : table.Defect(kMessageNoPrintColumn, kMessageNoPrintSize)) {
    ShowMessage(message, {});
    return SafeEmergencyExitV(0);
  }
  // Each is known to the group's fields by the other name.
  const auto column = [](_FldS& field) {
    const Text physical = PhysicalColumnOf(field), name = siblings::SqlName(field.column);
    return platform::EqualNoCase(physical, name) ? name : physical + u" AS " + name;
  };
  sql.select = u"SELECT " + Listed(table.columns, u",", column) + u" FROM " + table.name + u" WHERE " +
               (CardIsRowIdModeB() ? u" ROWID = :RID" : KeyConditions(table.keys));
}

ResultCode CardPReadRowFromDbF(uint32_t line) {
  if (line == 0 || line != SboxGetCurPosUl()) {
    if (ResultCode result = SboxSelLineF(line)) return result;
  }
  PrintStatement& sql = Sql();
  if (sql.select.empty()) CardPBuildSqlV();
  if (KXGrp* group = KXGrp::FindGrpPo(PrgGetStdPGrpNamePsz())) rowsets::ExpectRow(*group);
  const ResultCode result = FetchRow(sql);
  sql.cursor.EndUse(result);
  if (result) return result;
  if (KXGrp* group = KXGrp::FindGrpPo(PrgGetStdPGrpNamePsz())) rowsets::TakeFetchedRow(*group);
  // Only valid fields run their joins.
  sql.table.columns.Each([](_FldS& field) { FldSetValidFlagF(&field, true); });
  FldGrpExecAllJoinV(PrgGetStdPGrpNamePsz(), nullptr, false);
  return kSuccess;
}

void CardPCloseCursorV() { Sql().cursor.Close(); }
