// The row that a report prints for a line of the selection buffer.
#include "foundation/errors/messages.h"
#include "program/macros/search.h"
#include "program/records/standard_groups.h"
#include "resources/messages.h"
#include "rowsets/sql/statements.h"
#include "siblings/database/joins.h"
#include "zqkrnl/fldsql.h"
#include "zqkrnl/fldval.h"
#include "zqkrnl/ginstline.h"
#include "zqkrnl/safe.h"
#include "zqkrnl/sbox.h"
#include "zqkrnl/tasks.h"

using namespace records;

namespace {

// Reads the row that a report prints for a line of the selection buffer into the fields of the
// print group. The SELECT is built at its first use and its cursor is kept from line to line; each
// read binds the row identifier or key of the selected line, executes, fetches and then runs the
// joins. AskForPrintedRows can request the rows of several lines ahead over the same cursor, and
// the later reads pick them up.
constexpr uint32_t kNotBound = Place(Module::CARDP, 1), kNotClosed = Place(Module::CARDP, 2),
                   kNoText = Place(Module::CARDP, 3);

struct PrintStatement {
  GroupTable table;
  Text select;  // its INTO names the fields
  KeptCursor cursor{kNotClosed};
};
InstanceTable<PrintStatement> states;
PrintStatement& Sql() { return CurrentOrUnbuilt(states); }

ResultCode Open(PrintStatement& sql) {
  // An empty text means that nothing has been built yet. A failure to open is returned as
  // kAlreadyShown, whatever its code was.
  if (sql.select.empty()) CardPBuildSqlV();
  bool is_new;
  return sql.cursor.Open(sql.select, is_new) ? kAlreadyShown : kSuccess;
}

ResultCode BindSelectedRecord(PrintStatement& sql) {
  if (CardIsRowIdModeB()) return Checked(BindSelectedRowId(sql.cursor), kNotBound);
  // The key travels through the print group: it is copied from the selection into the group's key
  // fields and bound from there.
  if (ResultCode result = CopySelectedKey(sql.table.keys, PrgGetStdPGrpNamePsz())) return result;
  return Checked(BindKey(sql.cursor, sql.table.keys), kNotBound);
}

ResultCode FetchRow(PrintStatement& sql) {
  if (ResultCode result = Open(sql)) return result;
  if (ResultCode result = BindSelectedRecord(sql)) return result;
  ResultCode result = siblings::ExecuteJoin(sql.cursor);  // takes the row if it was asked for ahead
  if (!result) result = DbFetchFldF(sql.cursor, true);
  // A missing row is not reported here; the caller learns of it from kNotFound.
  if (result && result != kNotFound) DbReportV(sql.cursor, result, kReportAlways);
  return result;
}

}  // namespace

ResultCode CardPInitTaskF(uint32_t instance) { return states.Make(instance); }

void CardPBuildSqlV() {
  PrintStatement& sql = Sql();
  sql.cursor.Close();
  sql.table = GroupTable(PrgGetStdPGrpNamePsz());
  const GroupTable& table = sql.table;
  // The keys are tested first, since the condition below cannot be made without them. The other
  // defects are looked for only if there are keys.
  if (uint32_t message = table.keys.empty() ? kMessageNoPrintKey
                                            : table.Defect(kMessageNoPrintColumn, kMessageNoPrintSize)) {
    ShowMessage(message, {});
    return SafeEmergencyExitV(0);
  }
  const auto qualified = [&](_FldS& key) {
    return KeyCondition(key, table.name + u"." + PhysicalColumnOf(key), InputOf(key));
  };
  // Columns carry the table's name because the SELECT may join tables that have columns of the
  // same name.
  const Text condition =
      CardIsRowIdModeB() ? table.name + u".ROWID=:RID" : Listed(table.keys, u" AND ", qualified);
  sql.select = search::WithCondition(SelectionOf(PrgGetStdPGrpNamePsz(), kNoText), condition);
}

ResultCode CardPReadRowFromDbF(uint32_t line) {
  if (line == 0 || line != SboxGetCurPosUl()) {
    if (ResultCode result = SboxSelLineF(line)) return result;
  }
  PrintStatement& sql = Sql();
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

uint32_t records::AskForPrintedRows(uint32_t line) {
  PrintStatement& sql = Sql();
  _GrpInstS* list = SboxGetMainSBoxGinstHndH();
  const uint32_t asked =
      Open(sql) ? 0 : siblings::AskAhead(sql.cursor, kLinesPerRequest, [&, next = line]() mutable {
        // The first line that can't be read or bound ends the requests.
        return GinstReadLineF(list, next++) == kSuccess && BindSelectedRecord(sql) == kSuccess;
      });
  return asked ? line + asked - 1 : UINT32_MAX;
}

void CardPCloseCursorV() { Sql().cursor.Close(); }
