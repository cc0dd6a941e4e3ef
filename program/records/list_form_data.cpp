// The lines of the list form: their statements, and reading them. They are written as those of a card are.
//
// A field of the list may stand on a column of the record's key. The record's value counts then, so that is
// always bound last: a new line leaves the field blank.
#include "platform/code_page.h"
#include "program/records/standard_groups.h"
#include "rowsets/instances/instance.h"
#include "rowsets/lines/visiting.h"
#include "rowsets/sql/statements.h"
#include "siblings/database/joins.h"
#include "siblings/database/names.h"
#include "siblings/forms.h"
#include "zqkrnl/fldcnv.h"
#include "zqkrnl/fldline.h"
#include "zqkrnl/fldprop.h"
#include "zqkrnl/fldsql.h"
#include "zqkrnl/fldval.h"
#include "zqkrnl/ginstdb.h"
#include "zqkrnl/mod.h"
#include "zqkrnl/sbox.h"
#include "zqkrnl/tasks.h"

using namespace records;
using namespace siblings;

namespace {

// Makes the SQL for the lines that belong to a record, reads them into the list form and writes
// them back. CardHInitSqlV has to run first, and after the record form's texts are built, since
// the join text starts from their selection; until then the reading and writing functions do
// nothing and report no error. Reading goes through ListReader, which replaces the lines of the
// form row by row and lets handlers step in around each. Writing hands the texts and a LinesTable
// to the rowsets functions. Both find the lines by the record's key, taken from the saved key or,
// for a new record, from its fields.
constexpr uint32_t At(uint16_t number) { return Place(Module::CARDH, number); }
constexpr uint32_t kReadNotBound = At(1), kReadNotDefined = At(2), kLinesNotRead = At(3),
                   kReadNotClosed = At(4), kWriteNotBound = At(5), kWriteNotClosed = At(6),
                   kDeletedLineLost = At(7), kLineNotSelected = At(8);

// The texts and the read cursor of one instance. With a main card is_built becomes true as well,
// although only join is made then.
struct ListStatements {
  bool is_built = false;
  Text select, insert, update, remove_line, remove_all, join;
  uint32_t given = 0;  // kSqlCmdInsert ...: those that a handler has changed, which run as they are
  KeptCursor cursor{kReadNotClosed};
};
InstanceTable<ListStatements> states;
ListStatements& Sql() { return CurrentOrUnbuilt(states); }

GroupTable& Table() { return Groups().list; }
GroupTable& Master() { return Groups().record; }

// ---- Texts

// Returns the column in the table of the lines that refers to this key field of the record.
Text PhysicalMasterColumn(_FldS& key) {
  // The reference is found by name: the table of the lines is searched for a column that is called
  // like the record's key column, and its physical name is returned.
  const Text column = ColumnOf(key);
  _TblInfoS* table = PrgFindTblInfoP(ModGetSysNamePsz(key.module), Table().name.c_str());
  return siblings::SqlName(PrgTblInfoColToPhysNamePsz(table, column.c_str()));
}

// Adds the table of the lines to the selection. "SELECT A.X FROM A WHERE A.X=1 OR A.Y=2" with the
// key ID becomes "SELECT A.X FROM A,B WHERE (A.X=1 OR A.Y=2) AND A.ID=B.ID AND ". The text ends
// with AND on purpose of its use: whoever takes it has to append a condition.
Text JoinText(const Text& selection) {
  const size_t where = FindKeyword(selection, u"WHERE");
  // Cuts off the blank before WHERE too. Without a WHERE the whole selection is kept.
  Text text = selection.substr(0, where == Text::npos ? where : where - 1) + u"," + Table().name + u" WHERE ";
  if (where != Text::npos) {
    // The size of the literal counts its terminator, so 6 characters are skipped: the word and the
    // blank after it.
    const Text own = selection.substr(where + std::size(u"WHERE"));
    // AND binds more tightly than OR, so without parentheses the join would hold for the last
    // alternative alone.
    text += (FindKeyword(own, u"OR") == Text::npos ? own : u"(" + own + u")") + u" AND ";
  }
  Master().keys.Each([&](_FldS& key) {
    text += Master().name + u"." + PhysicalColumnOf(key) + u"=";
    text += Table().name + u"." + PhysicalMasterColumn(key) + u" AND ";
  });
  return text;
}

// The columns are those of the lines, but the inputs belong to the record's key fields. Binding
// the record's key is therefore enough to reach its lines.
Text ConditionOfRecord() {
  const auto condition = [](_FldS& key) {
    return KeyCondition(key, PhysicalMasterColumn(key), InputOf(key));
  };
  return u" WHERE " + Listed(Master().keys, u" AND ", condition);
}
Text ConditionOfLine() { return ConditionOfRecord() + u" AND " + KeyConditions(Table().keys); }

void BuildStatements(ListStatements& sql) {
  GroupTable& table = Table();
  // The INSERT names the record's key columns itself. A list field on one of them is left out
  // here, or the column would appear twice.
  const FieldList inserted =
      InsertedOf(table.columns).Where([&](_FldS& field) { return !Master().keys.HasColumnOf(field); });
  const Text of_record = ConditionOfRecord(), of_line = ConditionOfLine();
  const Text select = u"SELECT " + ColumnList(table.columns) + u" FROM " + table.name + of_record +
                      u" ORDER BY " + ColumnList(table.keys);
  // The database numbers the record, never its lines' references.
  const Text comma = inserted.empty() ? u"" : u",";
  // Columns and inputs are listed from the same two lists in the same order, which is what pairs
  // them. For the key ID and the fields POS and QTY the columns read (ID,POS,QTY); with no other
  // fields just (ID), without a comma.
  const Text insert = u"INSERT INTO " + table.name + u" (" +
                      Listed(Master().keys, u",", PhysicalMasterColumn) + comma + ColumnList(inserted) +
                      u") VALUES (" + Listed(Master().keys, u",", InputOf) + comma +
                      Listed(inserted, u",", InputOf) + u")" + ReturningNumbers(table.columns);
  const Text update = u"UPDATE " + table.name + u" SET " + Assignments(table.columns, u"=") + of_line;
  const Text remove_all = u"DELETE FROM " + table.name + of_record;
  const Text remove_line = u"DELETE FROM " + table.name + of_line;

  // The structure points into the local texts above, so these have to live until the results are
  // copied into sql.
  _CardHSqlS texts = {.tag = 0,
                      .select = select.c_str(),
                      .insert = insert.c_str(),
                      .remove_all = remove_all.c_str(),
                      .remove_line = remove_line.c_str(),
                      .update = update.c_str(),
                      .fields = table.columns.Handles(),
                      .keys = table.keys.Handles(),
                      .master_keys = Master().keys.Handles()};
  OfferTexts(PrgGetStdHGrpNamePsz(), kEventListFormSql, texts);
  sql.select = TextOrEmpty(texts.select);
  sql.insert = TextOrEmpty(texts.insert);
  sql.remove_all = TextOrEmpty(texts.remove_all);
  sql.remove_line = TextOrEmpty(texts.remove_line);
  sql.update = TextOrEmpty(texts.update);
  // A text that comes back different from the one offered sets its flag. If a handler rewrites the
  // UPDATE alone, given is kSqlCmdUpdate. The SELECT and the DELETE for all lines need no flag,
  // because they run from their texts anyway.
  sql.given = (sql.insert == insert ? 0u : kSqlCmdInsert) | (sql.update == update ? 0u : kSqlCmdUpdate) |
              (sql.remove_line == remove_line ? 0u : kSqlCmdDelete);
}

// Binding uses the database forms, so these must follow the current values of the key fields
// first.
void ConvertMasterKey() {
  Master().keys.Each([](_FldS& key) { FldCnvValToDbValF(&key); });
}

// The list form with its lines, which handlers may take away at any time.
class List {
 public:
  List() : form_(Program().list_form), lines_(FormGetGInstH(form_)) {}
  // A list that is not ready is no error: ReadLines then returns kSuccess and
  // CardHReadAllLineFromDbF returns 0.
  explicit operator bool() const { return Sql().is_built && lines_; }

 protected:
  _GrpInstS& lines() const { return *lines_.Get(); }  // right after Activate
  // To be repeated after anything that can run a handler, since that may have removed the lines or
  // selected another instance.
  ResultCode Activate() const { return Reselect(lines_); }
  uint32_t Count() const { return GinstGetNbOfLineU(lines_.Get()); }
  ResultCode Raise(uint32_t event, const void* argument) const {
    return static_cast<ResultCode>(PrgTriggerEventUl(event, form_, argument));
  }
  // Gives the fields that line again, after they have held something else.
  void DropFields(uint32_t line) const {
    if (Activate()) return;
    if (line == 0) return GinstClearGrpValV(lines(), false);
    Expect(FormReloadLineF(form_, line), kLineNotSelected);
  }

  Form* const form_;
  const InstanceRef lines_;
  const char16_t* const group_ = PrgGetStdHGrpNamePsz();
};

class ListReader : public List {
 public:
  ResultCode Read() {
    KeptCursor& cursor = Sql().cursor;
    const RememberedJoins joins;
    // A failure does not end the method here. The former lines are still deleted and the form is
    // shown empty, so that they are not taken for lines of the new record; the error is returned
    // at the end.
    const ResultCode opened = Execute(cursor);
    if (Activate() == kSuccess) rowsets::ForgetFormerRows(lines());
    ResultCode result = FormDelAllLinesF(form_, kDropLines);
    if (!result) result = FormBeginFillF(form_);
    while (!result && !opened) result = TakeRow(cursor);
    // This is the normal end of the loop, after the last row or when a handler has stopped the
    // reading.
    if (result == kNotFound) result = kSuccess;
    // Runs after failures too, because it ends the filling that FormBeginFillF has begun.
    ShowLines();
    Checked(result, kLinesNotRead);
    // The combined value is zero only if both steps went well.
    cursor.EndUse(opened | result);
    return opened ? opened : result;
  }
  uint32_t count() const { return count_; }

 private:
  static ResultCode Execute(KeptCursor& cursor) {
    bool is_new;
    // The cursor stays open from record to record. is_new says whether the statement was opened
    // just now; a reused one still has its outputs, so they are defined below for a new one alone,
    // while the key is bound every time.
    if (ResultCode result = cursor.Open(Sql().select, is_new)) return result;
    ConvertMasterKey();
    // With a current line in the selection buffer the record has been read and its saved key
    // counts, whatever the key fields hold now. At position 0 the fields are the source.
    const bool shows_record = SboxGetCurPosUl() != 0;
    ResultCode result =
        Checked(shows_record ? BindSavedKey(cursor) : BindKey(cursor, Master().keys), kReadNotBound);
    if (!result && is_new) result = Checked(DefineOutputs(cursor, Table().columns), kReadNotDefined);
    return result ? result : cursor.Execute();
  }

  ResultCode FetchIntoFields(_FVSqlS* cursor) {
    const SuppressedLineEvents no_line_changes(lines());
    FldGrpClearAllValF(group_);  // or fields without a column would keep the line before
    // Carries the blanks over to the database forms, which the conversion after the fetch turns
    // into values again.
    FldGrpCnvAllValToDbValF(group_);
    if (ResultCode result = Activate()) return result;
    rowsets::ExpectRow(*lines().group);
    if (ResultCode result = DbFetchF(cursor)) return result;
    // The fetch fills the database forms. They are declared valid and recorded as fetched before
    // the values are made from them.
    FldGrpSetAllDbValValidStateF(group_, true);
    MarkAsFetched(cursor, Table().columns);
    FldGrpCnvAllDbValToValF(group_);
    return kSuccess;
  }

  // Keeps two outcomes apart: the return value is a failure or the end of the rows, while answer
  // is what the handler decided about this row.
  ResultCode FetchRow(_FVSqlS* cursor, ResultCode& answer) {
    if (ResultCode result = Activate()) return result;
    rowsets::LeaveLine(lines());
    const FieldsInUse row(lines());
    if (ResultCode result = FetchIntoFields(cursor)) return result;
    // The number is the one that the line would get. After two lines the handler sees 3, and if it
    // refuses the row, the next one is offered as 3 again.
    answer = Raise(kEventBeforeAddFetchedLine, EventNumber(count_ + 1));
    // The handler may have moved to another line or deleted the lines, so the fields have to be
    // this row's again before a line is made of them.
    return row.Resume();
  }

  // Makes a line of the next row. Returns kNotFound after the last one.
  ResultCode TakeRow(_FVSqlS* cursor) {
    ResultCode answer = kSuccess;
    if (ResultCode result = FetchRow(cursor, answer)) return result;
    // kStopFetching ends the loop as the last row does. Any other answer but zero skips this row,
    // and the loop goes on with the next.
    if (answer) return answer == kStopFetching ? kNotFound : kSuccess;

    // The line comes from the database, so it is appended as unchanged; otherwise a later save
    // would take it for one to write.
    ResultCode result = GinstExAppendLineF(&lines(), kLineInserted, kAppendWithChildren | kAppendAsUnchanged);
    if (result) return result;
    rowsets::TakeFetchedRow(*lines().group);
    ++count_;
    result = CompleteLine(HeldLine(lines()));
    return result == kNotFound ? kSuccess : result;  // a handler has deleted it
  }

  // Joins and the event can run handlers, so the line is resumed after each before its fields are
  // used. It is stored before the event and saved again afterwards, to keep what the handler has
  // set.
  ResultCode CompleteLine(const HeldLine& line) {
    FldGrpExecAllJoinV(group_, nullptr, false);
    if (ResultCode result = line.Resume()) return result;
    if (ResultCode result = StoreCurrentLine(lines())) return result;
    Raise(kEventAfterAddFetchedLine, EventNumber(count_));
    ResultCode result = line.Resume();
    // Filling in joined values or a handler's work must not make the line look edited by the user.
    if (!result) result = GinstExSetLineStateF(&lines(), kLineUnchanged, false, false);
    if (!result) result = line.Resume();
    return result ? result : GinstExSaveLineF(&lines(), line.Number(), false, false, false);
  }

  void ShowLines() {
    // Leaves the fields with the last line, or blank when there is none, before the filling ends.
    DropFields(Count());
    FormEndFillF(form_);
    if (Count() > 0) Expect(FormSelLineF(form_, 1, kFormWithoutEvents), kLineNotSelected);
    FormLinesLoadedV(form_);
  }

  uint32_t count_ = 0;
};

// ---- Writing

// The statements that the kernel builds itself for each line that it writes.
class LinesTable : public rowsets::LineTable {
 public:
  // A new record has no saved key yet. Bind then takes the key fields themselves, whose database
  // forms must be current.
  explicit LinesTable(bool record_is_new) : record_is_new_(record_is_new) {
    if (record_is_new) ConvertMasterKey();
  }

  Text UpdateOf(const rowsets::FieldSet& fields) const override {
    // Leaves key columns alone, both the line's and the record's. If nothing else has changed, the
    // result is an empty text.
    const FieldList set = Table().columns.Where([&](_FldS& field) {
      return !field.Has(kAttrKey) && !Master().keys.HasColumnOf(field) &&
             std::ranges::find(fields, &field) != fields.end();
    });
    const auto assignment = [](_FldS& field) {
      return PhysicalColumnOf(field) + u"=:" + field.GroupName() + u"." + field.name;
    };
    if (set.empty()) return {};
    return u"UPDATE " + Table().name + u" SET " + Listed(set, u",", assignment) + ConditionOfLine();
  }

  // Returns the UPDATE of the line's own part of the key: the condition on the record stands for the rest.
  // Empty where "=" could miss a row.
  Text KeyUpdate() const override {
    const FieldList own = Table().keys.Where([](_FldS& key) { return !Master().keys.HasColumnOf(key); });
    // A key field that may be NULL rules the statement out, because in SQL a comparison of NULL by
    // "=" is never true.
    if (own.empty() || !own.Where([](_FldS& key) { return !FldIsValRequiredB(&key); }).empty()) return {};
    const auto equations = [&](const char16_t* separator, const char16_t* prefix) {
      return Listed(own, separator, [&](_FldS& key) {
        // The number counts the record's key fields in the group too, so it may start above 0.
        // With the keys ID, of the record, and POS, the result sets POS=:N1 where POS=:O1.
        size_t number = 0;  // among all key fields
        for (const _FldS& field : FieldsOf(key.group, kOnlyKeys)) {
          if (&field == &key) break;
          ++number;
        }
        return PhysicalColumnOf(key) + u"=" + prefix + platform::Utf16(std::to_string(number));
      });
    };
    return u"UPDATE " + Table().name + u" SET " + equations(u",", u":N") + ConditionOfRecord() + u" AND " +
           equations(u" AND ", u":O");
  }

  ResultCode Bind(_FVSqlS* cursor) const override {
    Table().keys.Each([&](_FldS& key) { BindIndicator(cursor, key); });
    // Comes after the line's indicators, so that the record's value wins where both stand on one
    // column.
    return Checked(record_is_new_ ? BindKey(cursor, Master().keys) : BindSavedKey(cursor), kWriteNotBound);
  }

 private:
  const bool record_is_new_;
};

ResultCode WriteLines(bool record_is_new) {
  const InstanceRef lines(FormGetGInstH(Program().list_form));
  // A form without a usable list must not make the save of the record fail.
  if (!Sql().is_built || !lines) return kSuccess;
  const rowsets::DatabaseCall call;
  const LinesTable table(record_is_new);
  rowsets::Statements sql(DbDataConnH());
  sql.bind_masters = true;
  // Only the address is kept, so table has to outlive the call below.
  sql.table = &table;
  sql.given = Sql().given;
  sql.insert = Sql().insert;
  sql.update = Sql().update;
  sql.remove = Sql().remove_line;
  // A new record has none of these lines in the database yet, so they are all inserted; otherwise
  // the changes are written.
  return (record_is_new ? rowsets::InsertAll : rowsets::WriteChanges)(*lines.Get(), sql, true).status;
}

}  // namespace

ResultCode CardHInitTaskF(uint32_t instance) { return states.Make(instance); }

void CardHInitSqlV() {
  const char16_t* selection = CardVGetSelectInSBufPsz();
  if (!selection || Table().keys.empty()) return;
  ListStatements& sql = Sql();
  // The open cursor belongs to the former SELECT, which is about to be replaced.
  sql.cursor.Close();
  sql.join = JoinText(selection);
  if (!Program().main_card) BuildStatements(sql);
  sql.is_built = true;
}

const char16_t* CardHGetJoinSqlPsz() { return Sql().is_built ? Sql().join.c_str() : nullptr; }

ResultCode records::ReadLines() {
  ListReader list;
  return list ? list.Read() : kSuccess;
}

// The result 0 stands for a failure as well as for a record without lines.
uint32_t CardHReadAllLineFromDbF() {
  ListReader list;
  return list && list.Read() == kSuccess ? list.count() : 0;
}

ResultCode CardHInsertAllLineInDbF() { return WriteLines(true); }
ResultCode CardHUpdateAllLineInDbF() { return WriteLines(false); }

ResultCode CardHDelAllLineInDbF() {
  if (!Sql().is_built) return kSuccess;
  WritingStatement remove(kWriteNotClosed);
  ResultCode result = remove.Open(Sql().remove_all);
  // The saved key is bound rather than the fields, which may have been edited since the record was
  // read.
  if (!result) result = Checked(BindSavedKey(remove), kWriteNotBound);
  return result ? result : remove.Delete();
}

void CardHCloseCursorV() { Sql().cursor.Close(); }
