// The row of the record form: its statements, and its line in the selection buffer.
#include "environment/windows/wait_cursor.h"
#include "fields/values/value.h"
#include "program/records/standard_groups.h"
#include "siblings/database.h"
#include "zqkrnl/cardinst.h"
#include "zqkrnl/cardsql.h"
#include "zqkrnl/fldcnv.h"
#include "zqkrnl/fldprop.h"
#include "zqkrnl/fldval.h"
#include "zqkrnl/kxerror.h"
#include "zqkrnl/mbox.h"
#include "zqkrnl/mem.h"
#include "zqkrnl/sbox.h"
#include "zqkrnl/strsql.h"
#include "zqkrnl/tasks.h"

using namespace records;

namespace {

// Builds the statements for the row of the record form, runs them, and turns the row into a line
// of the selection buffer. CardVInitTaskF makes the state and CardVBuildSqlV the texts before
// anything else works. A read finds the row by the selection's current line and then saves its
// key; updates and deletions find the row by that saved key, so that edited key fields cannot lead
// them to another record. With a main card the SELECT of the card is tied to the selection
// instead, and no row statements are made here.
constexpr uint32_t At(uint16_t number) { return Place(Module::CARDV, number); }
constexpr uint32_t kNoSelectionText = At(1), kNoCardTexts = At(2), kNoCardCondition = At(3),
                   kNoCurrentLine = At(4), kReadNotBound = At(5), kReadNotDefined = At(6),
                   kRowNotFetched = At(7), kReadNotClosed = At(8), kKeyNotBound = At(9),
                   kInsertNotBound = At(10), kDeleteNotOpened = At(11), kWriteNotClosed = At(12),
                   kRowIdNotRead = At(13), kRowIdNotClosed = At(14), kNoRowId = At(15), kNoNamesake = At(16);
constexpr uint32_t kMostRowIdLength = 32;

// What one instance keeps between calls. row_id is the output buffer of row_id_cursor, so it has
// to live as long as that cursor is open.
struct RecordStatements {
  bool is_built = false;
  Text selection, order_by, select_row, insert, remove;
  KeptCursor row_cursor{kReadNotClosed}, row_id_cursor{kRowIdNotClosed};
  std::string row;  // the row that was read, to compare it later
  siblings::DbText<kMostRowIdLength> row_id;
};
InstanceTable<RecordStatements> states;
RecordStatements& Sql() { return CurrentOrUnbuilt(states); }

GroupTable& Table() { return Groups().record; }

// ---- Texts

Text WhereKey() { return u" WHERE " + KeyConditions(Table().keys); }

// Made anew for a save, with just the fields that it sets, so columns that nobody has touched stay
// out of the statement.
Text UpdateText(const FieldList& fields) {
  return u"UPDATE " + Table().name + u" SET " + Assignments(fields, u" = ") + WhereKey();
}

// Returns the SELECT for the row identifier of the record. It uses the names that the database has: a main
// card may have brought others.
Text RowIdText() {
  const auto condition = [](_FldS& key) {
    const Text column = PhysicalColumnOf(key), input = InputOf(key);
    // A required or automatically numbered key has a value in each stored row, so a plain
    // comparison will do. Other keys leave the form of the condition to KeyCondition.
    if (FldIsValRequiredB(&key) || key.Has(kAttrAutoIncrement)) return column + u" = " + input;
    return KeyCondition(key, column, input);
  };
  const Text& table = Table().name;
  return u"SELECT " + table + u".ROWID FROM " + table + u" WHERE " +
         Listed(Table().keys, u" AND ", condition);
}

ResultCode ConditionOfSelectedRoot(_CardGrpS* root, Text& condition) {
  const char16_t* selection = PrgGetStdLstGrpNamePsz();
  if (CardIsRowIdModeB()) {
    const Text qualifier = Table().name.empty() ? u"" : Table().name + u".";
    // The input is the row identifier field of the selection group, so the card follows the
    // current line without a new text. The qualifier is needed when the card joins tables.
    condition = u" WHERE " + qualifier + u"ROWID = :" + selection + u"." + kRowIdField;
    return kSuccess;
  }
  const KXGrp* group = CardGrpGetGrpH(root);
  if (!group) return kBadHandle;
  char16_t* block = nullptr;
  const ResultCode result =
      CardBuildWhereClauseF(root, group->GetNamePsz(), selection, MainCardHasJoins(), false, false, &block);
  condition = TakeText(block);
  return result;
}

// Makes the card read the record of the selection buffer's current line from now on.
void TieCardToSelection(_CardInstS* card) {
  _CardDefS* definition = CardInstGetCardDefH(card);
  // The number of errors before the build is also the index of the first one that the build adds:
  // with 3 former errors it is looked up at 3.
  const uint32_t former_errors = PrgGetErrorListH()->CountU();
  if (ResultCode result = CardDefBuildSqlCmdF(definition, false)) {
    // The builder has noted which name of the repository it cannot find.
    const KXError* reason = PrgGetErrorListH()->GetErrorH(former_errors);
    reason ? MboxDispTxtV(reason->GetMsgStr().c_str()) : ReportAndBreak(result, kNoCardTexts);
  }
  _CardGrpS* root = CardDefGetRootCardGrpH(definition);
  const char16_t* select = nullptr;
  CardGrpGetSqlCmdF(root, nullptr, nullptr, &select, nullptr, nullptr, nullptr);
  // Without a SELECT there is nothing that could read a wrong record.
  if (!select) return;

  Text condition;
  const ResultCode result = ConditionOfSelectedRoot(root, condition);
  // Stays empty if either the condition or the combined text could not be made. The two are told
  // apart below: without an error code from the condition, kOutOfMemory is reported.
  const Text tied = result ? Text() : TakeText(StrSetWhereClausePsz(select, condition.c_str()));
  // No SELECT is better than one that reads any record.
  Expect(CardGrpSetSqlCmdF(root, kSqlCmdSelect, tied.empty() ? nullptr : tied.c_str(), nullptr, nullptr,
                           nullptr),
         kNoCardCondition);
  if (tied.empty()) ReportAndBreak(result ? result : kOutOfMemory, kNoCardCondition);
}

// ---- Reading

ResultCode BindSelectedRecord(_FVSqlS* cursor) {
  if (CardIsRowIdModeB()) return BindSelectedRowId(cursor);
  // The key is copied from the selected line into the record's own key fields, and bound from
  // these.
  if (ResultCode result = CopySelectedKey(Table().keys, PrgGetStdVGrpNamePsz())) return result;
  return BindKey(cursor, Table().keys);
}

void ReportFetch(ResultCode result) {
  // The identifier helps to find the row that failed. Without row identifiers the report shows an
  // empty text for it.
  const _FldS* row_id = CardIsRowIdModeB() ? FldGrpFindFldH(PrgGetStdLstGrpNamePsz(), kRowIdField) : nullptr;
  const Text row(row_id ? row_id->DbValue().Text() : u"");
  ReportAndBreak(result, kRowNotFetched, u"Code=%i, Row=%s", {result, row.c_str()});
}

ResultCode FetchRow(RecordStatements& sql) {
  bool is_new;
  if (ResultCode result = sql.row_cursor.Open(sql.select_row, is_new)) return result;
  // The fields must be cleared before the binding, which puts the selected key into them. Clearing
  // them later would wipe out that key.
  FldGrpClearAllValF(PrgGetStdVGrpNamePsz());
  FldGrpCnvAllValToDbValF(PrgGetStdVGrpNamePsz());
  ResultCode result = Checked(BindSelectedRecord(sql.row_cursor), kReadNotBound);
  // A kept cursor still has its outputs, so they are defined once after opening, while the key is
  // bound for each read.
  if (!result && is_new) result = Checked(DefineOutputs(sql.row_cursor, Table().columns), kReadNotDefined);
  if (!result) result = sql.row_cursor.Execute();
  if (result) return result;
  // Taken between execution and fetch, while the row is still to come. IsRowAsRead compares with
  // it later.
  sql.row = siblings::RowToFetch(sql.row_cursor);
  result = DbFetchF(sql.row_cursor);
  if (!result) MarkAsFetched(sql.row_cursor, Table().columns);
  // A row that is gone is an expected answer and left to the caller; other failures are reported
  // with the row.
  if (result && result != kNotFound) ReportFetch(result);
  return result;
}

ResultCode FetchRowId(RecordStatements& sql) {
  KeptCursor& cursor = sql.row_id_cursor;
  bool is_new;
  // The text is made again at each call, and is_new tells whether the cursor was opened for it
  // just now and needs its output defined.
  ResultCode result = cursor.Open(RowIdText(), is_new);
  if (!result && is_new) {
    result = DbDefineF(cursor, 1, sql.row_id.text, kMostRowIdLength, &sql.row_id.length, kFldAlphanumeric,
                       nullptr);
  }
  // Uses the key as it stands in the fields, not the saved one: the row of an INSERT has no saved
  // key yet.
  if (!result) result = BindKey(cursor, Table().keys);
  if (!result) result = DbExecF(cursor);
  if (!result) result = DbFetchF(cursor);
  cursor.EndUse(result);
  // The buffer may still hold the identifier of another record. Callers copy it even after a
  // failure, so it has to read as empty then.
  if (result) sql.row_id.length = 0;
  return Checked(result, kRowIdNotRead);
}

// ---- The line of the selection buffer

// Writes the identifier of the row that was just inserted. The connection tells that of its last INSERT, but
// with a main card this may have been one of a line, so the row is looked for by its key.
ResultCode PutNewRowId(const Slot& part) {
  // A positive answer means that the identifier has already been written into the line, and the
  // search by key is spared.
  if (!Program().main_card &&
      DbConnLastRowIdU(DbDataConnH(), Table().name.c_str(), part.Characters(), part.width) > 0)
    return kSuccess;
  const ResultCode result = FetchRowId(Sql());
  // Also done after a failure, which leaves this part of the line without an old identifier.
  part.Put(Sql().row_id.Trimmed());
  return result;
}

// The record form and the selection may show the same column in different formats. If both fields
// are masked numbers, the value is put into the format of the selection's field; otherwise, or if
// that fails, the characters are copied as they are.
void PutValueOfRecord(const _FldS& selected, const Slot& part) {
  const _FldS* source = FindNamesake(PrgGetStdVGrpNamePsz(), selected);
  if (!source) return ReportAndBreak(kNotFound, kNoNamesake);
  const bool are_numbers = source->Type().Is(kKindMasked) && selected.Type().Is(kKindMasked);
  WorkText number(are_numbers ? part.width : 0);
  if (are_numbers && PutNumberOf(*source, source->Value().Text(), selected, number.AsSlot())) {
    part.Put(number.Text());
  } else {
    // The size is given in units of the line, not in bytes: 20 bytes in a line with units of two
    // bytes are 10.
    part.Put(source->value, source->Value().ByteSize() / part.UnitSize());
  }
}

// Returns the fields that have one of the marks, and that an UPDATE may set. A new value ends the mark,
// whether it comes from the user, a script or a join.
template <class... Marks>
FieldList UpdatableWith(Marks... marks) {
  // Fields match if they have any of the given marks. An update asks for kNone and kSent, so a
  // repeated save sends again what was already sent, while UnsentFields asks for kNone alone.
  return Table().columns.Where([&](_FldS& field) {
    return ((field.stored.mark() == marks) || ...) && FldIsValUpdatableInDbB(&field) && !field.Has(kAttrKey);
  });
}

void MarkAsSent(const FieldList& fields) {
  fields.Each([](_FldS& field) { field.stored.Send(); });
}

rowsets::ErrorSource RecordGroup() {
  return {.connection = DbDataConnH(), .group = KXGrp::FindGrpPo(PrgGetStdVGrpNamePsz())};
}

// Refuses a save that would store only the beginning of a longer text, as rowsets::MayCutTexts does for
// lines.
ResultCode RefuseToCutTexts(const FieldList& fields) {
  std::vector<rowsets::TypedColumn> texts = TypedColumnsOf(fields);
  // Narrows the list to the texts that would lose their end. If none is left, the save may go on.
  rowsets::KeepCutTexts(texts);
  if (texts.empty()) return kSuccess;
  NoteCutsTold(texts);
  return rowsets::TellCutTexts(RecordGroup(), texts, true);
}

// Refuses a save that would replace what others have changed meanwhile, as rowsets::MayReplace does for
// lines.
ResultCode RefuseOthersChanges(const FieldList& fields,
                               std::optional<siblings::ReadBeforeWrite>& until_written) {
  const std::vector<rowsets::TypedColumn> typed = TypedColumnsOf(fields);
  if (typed.empty()) return kSuccess;
  // The caller owns this object and keeps it until its UPDATE has run. As a local variable here it
  // would end between the comparison and the writing.
  until_written.emplace(DbDataConnH());
  const auto open = [](siblings::DbCursor& row, const char16_t* select) {
    const ResultCode result = row.Open(DbDataConnH(), select, kReportNever);
    // Searches with the saved key, as the UPDATE does, so that the comparison looks at the very
    // row that would be replaced.
    return result ? result : BindSavedKey(row);
  };
  siblings::DbCursor row;
  std::vector<rowsets::TypedColumn> changes;
  if (ResultCode result = rowsets::FindOthersChanges(row, *until_written, typed,
                                                     u" FROM " + Table().name + WhereKey(), open, changes)) {
    // The cursor was opened without reports of its own, so a failure is shown here, once.
    DbReportV(row, result, kReportAlways);
    return result;
  }
  if (changes.empty()) return kSuccess;
  TakeAsRead(changes);
  return rowsets::TellOthersChanges(RecordGroup(), changes, true);
}

// Returns whether a field has a value that can't be converted, which would be stored as NULL. The user has
// been told.
bool HasInvalidValue(const FieldList& fields) {
  return !fields.Where([](_FldS& field) { return FldExCnvValToDbValF(&field, false, false) != kSuccess; })
              .empty();
}

}  // namespace

ResultCode CardVInitTaskF(uint32_t instance) {
  // Stops at the first part that can't be made and returns its code; the later parts are not tried
  // then.
  ResultCode result = MakeStandardGroups(instance);
  if (!result) result = MakeSavedKey(instance);
  return result ? result : states.Make(instance);
}

void CardVBuildSqlV() {
  GroupTable& table = Table();
  // Without a key no record could be found again. Nothing is built then, and an earlier state
  // stays as it was.
  if (table.keys.empty()) return;
  CardVCloseCursorsV();
  const Text selection = SelectionOf(PrgGetStdLstGrpNamePsz(), kNoSelectionText);
  // The selection may join other tables, so the columns of the order need the table's name.
  const auto qualified = [&](_FldS& key) { return table.name + u"." + PhysicalColumnOf(key); };
  const Text order_by = u" ORDER BY " + Listed(table.keys, u",", qualified);
  Text select_row, update, insert, remove;
  // With a main card the four row texts are offered empty. Unless a handler fills in the insert
  // text, CardVInsertRowInDbF returns kNotFound.
  if (_CardInstS* card = Program().main_card) {
    TieCardToSelection(card);
  } else {
    select_row = u"SELECT " + ColumnList(table.columns) + u" FROM " + table.name +
                 (CardIsRowIdModeB() ? u" WHERE ROWID = :RID" : WhereKey());
    update = UpdateText(table.columns.Where([](_FldS& field) { return FldIsValUpdatableInDbB(&field); }));
    // The same list gives the columns and their inputs, which keeps both in one order.
    const FieldList inserted = InsertedOf(table.columns);
    insert = u"INSERT INTO " + table.name + u" (" + ColumnList(inserted) + u") VALUES (" +
             Listed(inserted, u",", InputOf) + u")" + ReturningNumbers(table.columns);
    remove = u"DELETE FROM " + table.name + WhereKey();
  }

  // The members point into the local texts, which must live until the final ones are copied into
  // the state below.
  _CardVSqlS texts = {.tag = 0,
                      .select_row = select_row.c_str(),
                      .selection = selection.c_str(),
                      .update = update.c_str(),
                      .insert = insert.c_str(),
                      .remove = remove.c_str(),
                      .unused = nullptr,
                      .order_by = order_by.c_str(),
                      .fields = table.columns.Handles(),
                      .keys = table.keys.Handles()};
  OfferTexts(PrgGetStdVGrpNamePsz(), kEventRecordFormSql, texts);
  RecordStatements& sql = Sql();
  sql.select_row = TextOrEmpty(texts.select_row);
  sql.selection = TextOrEmpty(texts.selection);
  sql.insert = TextOrEmpty(texts.insert);
  sql.remove = TextOrEmpty(texts.remove);
  sql.order_by = TextOrEmpty(texts.order_by);
  sql.is_built = true;
}

// Null until the texts are built. CardHInitSqlV relies on this and builds nothing for the list in
// that case.
const char16_t* CardVGetSelectInSBufPsz() { return Sql().is_built ? Sql().selection.c_str() : nullptr; }
const char16_t* CardVGetOrderByPsz() { return Sql().is_built ? Sql().order_by.c_str() : nullptr; }

ResultCode CardVReadRowFromDbF() {
  RecordStatements& sql = Sql();
  if (!sql.is_built) return kSqlParseError;
  const WaitCursor hourglass;
  // The SELECT takes its key from the current line, so there has to be one.
  if (SboxGetCurPosUl() == 0) ReportAndBreak(kBadPosition, kNoCurrentLine);
  const ResultCode result = FetchRow(sql);
  FldGrpSetAllDbValValidStateF(PrgGetStdVGrpNamePsz(), true);
  // Comes after the fetch, when the fields hold the key as the database has it. Later writes use
  // this copy, even if the key fields are edited meanwhile. The use of the cursor ends after that.
  CardVSaveKeyV();
  sql.row_cursor.EndUse(result);
  return result;
}

bool records::IsRowAsRead() { return siblings::FindsSameRow(Sql().row_cursor, Sql().row); }

ResultCode CardVInsertRowInDbF() {
  if (Sql().insert.empty()) return kNotFound;
  // The stamps are set before the conversion below, or the database forms would still hold the
  // former values.
  FldGrpStampAllStampableFldF(PrgGetStdVGrpNamePsz(), kStampForInsert);
  WritingStatement insert(kWriteNotClosed);
  if (ResultCode result = insert.Open(Sql().insert)) return result;
  FldGrpCnvAllValToDbValF(PrgGetStdVGrpNamePsz());
  if (HasInvalidValue(InsertedOf(Table().columns))) return kAlreadyShown;
  // A record that was read before may hold texts that were cut on reading, and inserting it as a
  // copy would store the cut form. A record that was missing has no such texts.
  const bool is_copy = !Program().record_is_missing;
  if (ResultCode result = is_copy ? RefuseToCutTexts(InsertedOf(Table().columns)) : kSuccess) return result;
  if (ResultCode result = Checked(BindValues(insert, InsertedOf(Table().columns)), kInsertNotBound))
    return result;
  if (ResultCode result = insert.Write()) return result;
  MarkAsSent(Table().columns);
  // If the database does not number the keys, they are complete already.
  if (!CardIsDbmsAutoIncB()) return kSuccess;
  // The record's lines refer to it by its number, and without row identifiers only that finds it again.
  ResultCode result = kSuccess;
  Table().keys.Each([&](_FldS& key) {
    if (!key.Has(kAttrAutoIncrement)) return;
    // Fetches the number that the database has given into the key field. If the field is still
    // NULL after that, the insert counts as failed with kBadRecord, although the row was written.
    DbConnAutoIncV(DbDataConnH(), &key, false, nullptr);
    if (FldIsValNullB(&key)) result = kBadRecord;
  });
  return result;
}

ResultCode CardVUpdateRowInDbF() {
  FldGrpStampAllStampableFldF(PrgGetStdVGrpNamePsz(), kStampForUpdate);
  if (!Sql().is_built || SboxGetCurPosUl() == 0) return kNotFound;
  FldGrpCnvAllValToDbValF(PrgGetStdVGrpNamePsz());
  // Chosen after the stamping, so a field that was stamped for this update can be among them.
  const FieldList changed = UpdatableWith(RowMark::kNone, RowMark::kSent);
  if (HasInvalidValue(changed)) return kAlreadyShown;
  if (ResultCode result = RefuseToCutTexts(changed)) return result;

  WritingStatement update(kWriteNotClosed);
  // Without changed fields no statement is opened, but the method goes on to the check of the key,
  // which must be able to refuse the save in that case too.
  if (!changed.empty()) {
    if (ResultCode result = update.Open(UpdateText(changed))) return result;
    if (ResultCode result = BindValues(update, changed)) {
      DbReportV(update, result, kReportAlways);
      return result;
    }
  }
  if (ResultCode result = CardVChkKeyChgF()) return result;
  // Has to follow the check, which looks at the key fields as the user has left them.
  RestoreBlankedKey();
  // Tells the caller that there was nothing to write, not that the record is gone.
  if (changed.empty()) return kNotFound;
  if (ResultCode result = Checked(BindSavedKey(update), kKeyNotBound)) return result;
  // Declared here and not inside RefuseOthersChanges, so that it lasts from the comparison until
  // after the write.
  std::optional<siblings::ReadBeforeWrite> until_written;
  if (ResultCode result = RefuseOthersChanges(changed, until_written)) return result;
  if (ResultCode result = update.Write()) return result;
  if (DbRowsU(update) > 1) return kAlreadyExists;  // the table has no such key
  MarkAsSent(changed);
  // No row had the saved key any more, so the record has vanished or its key was changed
  // elsewhere.
  return DbRowsU(update) > 0 ? kSuccess : kBadRecord;
}

FieldList records::UnsentFields() { return UpdatableWith(RowMark::kNone); }

ResultCode CardVDelRowInDbF() {
  if (!Sql().is_built || SboxGetCurPosUl() == 0) return kNotFound;
  FldGrpCnvAllValToDbValF(PrgGetStdVGrpNamePsz());
  // A changed key is refused before anything is opened; the deletion itself goes by the saved key.
  if (ResultCode result = CardVChkKeyChgF()) return result;
  WritingStatement remove(kWriteNotClosed);
  if (ResultCode result = Checked(remove.Open(Sql().remove), kDeleteNotOpened)) return result;
  if (ResultCode result = Checked(BindSavedKey(remove), kKeyNotBound)) return result;
  if (ResultCode result = remove.Delete()) return result;
  if (DbRowsU(remove) > 1) return kAlreadyExists;
  // Here a record that is already gone gives kNotFound, whereas an update returns kBadRecord for
  // it.
  return DbRowsU(remove) > 0 ? kSuccess : kNotFound;
}

ResultCode CardVReadRowIdF(char16_t* destination) {
  if (!destination) return kBadParameter;
  const ResultCode result = Sql().is_built ? FetchRowId(Sql()) : kNotFound;
  // The destination needs room for a whole line of the selection buffer and a terminator. After a
  // failed search an empty text is copied.
  CopyCut(destination, size_t{SboxGetLineSizeU()} + 1, Sql().row_id.Trimmed());
  return result;
}

// Writes the record's values over the parts of a line, whose fields lie one after another without
// gaps. The buffer has to hold the sizes of all fields of the selection group together. Without
// such a group it is left as it is, and that is a success.
ResultCode CardVBuildSBufLineF(char16_t* row, bool after_insert) {
  if (!row) return kBadParameter;
  KXGrp* selection = KXGrp::FindGrpPo(PrgGetStdLstGrpNamePsz());
  if (!selection) return kSuccess;
  ActivateSelectionBuffer();
  const _FldS* row_id = CardIsRowIdModeB() ? selection->FindFldH(kRowIdField) : nullptr;
  return WalkFields(*selection, 0, [&](_FldS& field) -> ResultCode {
    // The pointer moves on whatever becomes of the field, so skipped fields keep their place.
    // Sizes of 8, 4 and 10 give the starts 0, 8 and 12.
    const Slot part = {std::exchange(row, row + field.value_size), field.value_size, field.Value().content};
    if (&field != row_id) {
      // Fields from joined tables are not touched, because the record form has no value for them.
      if (FldIsPartOfMainTblB(&field)) PutValueOfRecord(field, part);
    } else if (after_insert) {
      return PutNewRowId(part);
    } else if (Expect(SboxGetCurPosUl() ? kSuccess : kBadPosition, kNoRowId)) {
      part.Put(field.value, field.value_size);
    }
    return kSuccess;
  });
}

void CardVCloseCursorsV() {
  Sql().row_cursor.Close();
  Sql().row_id_cursor.Close();
}
