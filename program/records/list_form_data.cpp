// The lines of the list form: their statements, reading them, and writing them back one by one.
//
// A field of the list may stand on a column of the record's key. The record's value counts then, so that is
// always bound last: a new line leaves the field blank.
#include "program/records/standard_groups.h"
#include "rowsets/instances/instance.h"
#include "rowsets/lines/visiting.h"
#include "siblings/database/joins.h"
#include "siblings/forms.h"
#include "zqkrnl/fldcnv.h"
#include "zqkrnl/fldline.h"
#include "zqkrnl/fldsql.h"
#include "zqkrnl/fldval.h"
#include "zqkrnl/ginstdb.h"
#include "zqkrnl/mod.h"
#include "zqkrnl/sbox.h"
#include "zqkrnl/tasks.h"

using namespace records;
using namespace siblings;

namespace {

constexpr uint32_t At(uint16_t number) { return Place(Module::CARDH, number); }
constexpr uint32_t kReadNotBound = At(1), kReadNotDefined = At(2), kLinesNotRead = At(3),
                   kReadNotClosed = At(4), kWriteNotBound = At(5), kWriteNotClosed = At(6),
                   kDeletedLineLost = At(7), kLineNotSelected = At(8);

struct ListStatements {
  bool is_built = false;
  Text select, insert, update, remove_line, remove_all, join;
  FieldList inserted;  // the fields that the INSERT names beside the record's key
  KeptCursor cursor{kReadNotClosed};
};
InstanceTable<ListStatements> states;
ListStatements& Sql() { return CurrentOrUnbuilt(states); }

GroupTable& Table() { return Groups().list; }
GroupTable& Master() { return Groups().record; }

// ---- Texts

// In the table of the lines.
Text PhysicalMasterColumn(_FldS& key) {
  const Text column = ColumnOf(key);
  _TblInfoS* table = PrgFindTblInfoP(ModGetSysNamePsz(key.module), Table().name.c_str());
  return table ? PrgTblInfoColToPhysNamePsz(table, column.c_str()) : column;
}

Text JoinText(const Text& selection) {
  const size_t where = FindKeyword(selection, u"WHERE");
  Text text = selection.substr(0, where == Text::npos ? where : where - 1) + u"," + Table().name + u" WHERE ";
  if (where != Text::npos) {
    const Text own = selection.substr(where + std::size(u"WHERE"));
    text += (FindKeyword(own, u"OR") == Text::npos ? own : u"(" + own + u")") + u" AND ";
  }
  Master().keys.Each([&](_FldS& key) {
    text += Master().name + u"." + PhysicalColumnOf(key) + u"=";
    text += Table().name + u"." + PhysicalMasterColumn(key) + u" AND ";
  });
  return text;
}

void BuildStatements(ListStatements& sql) {
  GroupTable& table = Table();
  sql.inserted =
      InsertedOf(table.columns).Where([&](_FldS& field) { return !Master().keys.HasColumnOf(field); });
  const auto condition = [](_FldS& key) {
    return KeyCondition(key, PhysicalMasterColumn(key), InputOf(key));
  };
  const Text of_record = u" WHERE " + Listed(Master().keys, u" AND ", condition);
  const Text of_line = of_record + u" AND " + KeyConditions(table.keys);
  const Text select = u"SELECT " + ColumnList(table.columns) + u" FROM " + table.name + of_record +
                      u" ORDER BY " + ColumnList(table.keys);
  // The database numbers the record, never its lines' references.
  const Text comma = sql.inserted.empty() ? u"" : u",";
  const Text insert = u"INSERT INTO " + table.name + u" (" +
                      Listed(Master().keys, u",", PhysicalMasterColumn) + comma + ColumnList(sql.inserted) +
                      u") VALUES (" + Listed(Master().keys, u",", InputOf) + comma +
                      Listed(sql.inserted, u",", InputOf) + u")";
  const Text update = u"UPDATE " + table.name + u" SET " + Assignments(table.columns, u"=") + of_line;
  const Text remove_all = u"DELETE FROM " + table.name + of_record;
  const Text remove_line = u"DELETE FROM " + table.name + of_line;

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
}

void ConvertMasterKey() {
  Master().keys.Each([](_FldS& key) { FldCnvValToDbValF(&key); });
}

// The list form with its lines, which handlers may take away at any time.
class List {
 public:
  List() : form_(Program().list_form), lines_(FormGetGInstH(form_)) {}
  explicit operator bool() const { return Sql().is_built && lines_; }

 protected:
  _GrpInstS& lines() const { return *lines_.Get(); }  // right after Activate
  ResultCode Activate() const { return Reselect(lines_); }
  uint32_t Count() const { return GinstGetNbOfLineU(lines_.Get()); }
  ResultCode Raise(uint32_t event, const void* argument) const {
    return static_cast<ResultCode>(PrgTriggerEventUl(event, form_, argument));
  }
  // When the fields hold something else than a line.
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
  uint32_t Read() {
    KeptCursor& cursor = Sql().cursor;
    const RememberedJoins joins;
    const ResultCode opened = Execute(cursor);
    ResultCode result = FormDelAllLinesF(form_, kDropLines);
    if (!result) result = FormBeginFillF(form_);
    while (!result && !opened) result = TakeRow(cursor);
    if (result == kNotFound) result = kSuccess;
    ShowLines();
    Checked(result, kLinesNotRead);
    cursor.EndUse(opened | result);
    return result ? 0 : count_;
  }

 private:
  static ResultCode Execute(KeptCursor& cursor) {
    bool is_new;
    if (ResultCode result = cursor.Open(Sql().select, is_new)) return result;
    ConvertMasterKey();
    const bool shows_record = SboxGetCurPosUl() != 0;
    ResultCode result =
        Checked(shows_record ? BindSavedKey(cursor) : BindKey(cursor, Master().keys), kReadNotBound);
    if (!result && is_new) result = Checked(DefineOutputs(cursor, Table().columns), kReadNotDefined);
    return result ? result : cursor.Execute();
  }

  ResultCode FetchIntoFields(_FVSqlS* cursor) {
    const SuppressedLineEvents no_line_changes(lines());
    FldGrpClearAllValF(group_);  // or fields without a column would keep the line before
    FldGrpCnvAllValToDbValF(group_);
    if (ResultCode result = Activate()) return result;
    if (ResultCode result = DbFetchF(cursor)) return result;
    FldGrpSetAllDbValValidStateF(group_, true);
    MarkAsFetched(cursor, Table().columns);
    FldGrpCnvAllDbValToValF(group_);
    return kSuccess;
  }

  ResultCode FetchRow(_FVSqlS* cursor, ResultCode& answer) {
    if (ResultCode result = Activate()) return result;
    rowsets::LeaveLine(lines());
    const FieldsInUse row(lines());
    if (ResultCode result = FetchIntoFields(cursor)) return result;
    answer = Raise(kEventBeforeAddFetchedLine, EventNumber(count_ + 1));
    return row.Resume();
  }

  // kNotFound behind the last.
  ResultCode TakeRow(_FVSqlS* cursor) {
    ResultCode answer = kSuccess;
    if (ResultCode result = FetchRow(cursor, answer)) return result;
    if (answer) return answer == kStopFetching ? kNotFound : kSuccess;

    ResultCode result = GinstExAppendLineF(&lines(), kLineInserted, kAppendWithChildren | kAppendAsUnchanged);
    if (result) return result;
    ++count_;
    result = CompleteLine(HeldLine(lines()));
    return result == kNotFound ? kSuccess : result;  // a handler has deleted it
  }

  ResultCode CompleteLine(const HeldLine& line) {
    FldGrpExecAllJoinV(group_, nullptr, false);
    if (ResultCode result = line.Resume()) return result;
    if (ResultCode result = StoreCurrentLine(lines())) return result;
    Raise(kEventAfterAddFetchedLine, EventNumber(count_));
    ResultCode result = line.Resume();
    if (!result) result = GinstExSetLineStateF(&lines(), kLineUnchanged, false, false);
    if (!result) result = line.Resume();
    return result ? result : GinstExSaveLineF(&lines(), line.Number(), false, false, false);
  }

  void ShowLines() {
    DropFields(Count());
    FormEndFillF(form_);
    if (Count() > 0) Expect(FormSelLineF(form_, 1, kFormWithoutEvents), kLineNotSelected);
    FormLinesLoadedV(form_);
  }

  uint32_t count_ = 0;
};

class ListWriter : public List {
 public:
  ResultCode InsertAll() {
    return Write([&] { return Insert(true); });
  }
  // Deletions come before insertions, so that a key can be used again.
  ResultCode WriteChanges() {
    return Write([&] {
      ResultCode result = Update();
      if (!result) result = DeleteDeleted();
      return result ? result : Insert(false);
    });
  }

 private:
  template <class Work>
  ResultCode Write(Work work) {
    if (ResultCode result = Activate()) return result;
    const HeldLine current(lines());
    if (FormGetListStateU(form_) & kFormLinePending) {
      pending_ = current.bookmark();
    } else if (current.Number()) {
      if (ResultCode result = GinstSaveLineF(&lines(), current.Number())) return result;
    }
    const ResultCode result = work();
    if (current.Number()) Expect(FormSelLineF(form_, current.Number(), kFormWithoutEvents), kLineNotSelected);
    return result;
  }

  // Calls `write` with each line that is wanted, which is then the current one.
  template <class IsWanted, class WriteLine>
  ResultCode WalkLines(IsWanted is_wanted, WriteLine write) {
    for (uint32_t line = 1; line <= Count(); ++line) {
      if (!is_wanted(FormGetLineStateU(form_, line))) continue;
      if (pending_ && GinstGetLineBookmarkP(lines_.Get(), line) == pending_) continue;
      ResultCode result = Checked(FormSelLineF(form_, line, kFormWithoutEvents), kLineNotSelected);
      if (!result) result = Activate();
      if (!result) result = write(HeldLine(lines()));
      if (result) return result;
    }
    return kSuccess;
  }

  // The event before the write, then the db forms of that very line.
  ResultCode Announce(uint32_t event, const HeldLine& line) {
    if (ResultCode refusal = Raise(event, EventNumber(line.Number()))) return refusal;
    if (line.Resume()) return kProgrammerRefused;  // a handler has taken it away
    FldGrpCnvAllValToDbValF(group_);
    return line.Resume() ? kProgrammerRefused : kSuccess;
  }

  ResultCode Insert(bool for_new_record) {
    WritingStatement insert(kWriteNotClosed);
    const auto is_wanted = [&](uint32_t state) {
      return for_new_record ? state != kLineDeleted : state == kLineInserted;
    };
    return WalkLines(is_wanted, [&](const HeldLine& line) -> ResultCode {
      FldGrpStampAllStampableFldF(group_, kStampForInsert);
      ResultCode result = insert.Open(Sql().insert);
      if (!result) result = Announce(kEventBeforeRowInsert, line);
      if (!result) result = Checked(BindInserted(insert, for_new_record), kWriteNotBound);
      if (!result) result = insert.Write();
      if (result) return result;
      return Raise(kEventAfterRowInsert, EventNumber(line.Number())) ? kProgrammerRefused : kSuccess;
    });
  }

  static ResultCode BindInserted(_FVSqlS* insert, bool for_new_record) {
    if (for_new_record) ConvertMasterKey();
    return BindValues(insert, Sql().inserted) |
           (for_new_record ? BindValues(insert, Master().keys) : BindSavedKey(insert));
  }

  ResultCode Update() {
    WritingStatement update(kWriteNotClosed);
    const auto is_wanted = [](uint32_t state) { return state == kLineChanged; };
    return WalkLines(is_wanted, [&](const HeldLine& line) -> ResultCode {
      FldGrpStampAllStampableFldF(group_, kStampForUpdate);
      ResultCode result = update.Open(Sql().update);
      if (!result) result = Announce(kEventBeforeRowUpdate, line);
      // A stamp or a handler may have given it another key: it is deleted and inserted then.
      if (result || GinstGetLineStateU(lines_.Get()) != kLineChanged) return result;
      result = BindKey(update, Table().columns);
      result = Checked(result | BindSavedKey(update), kWriteNotBound);
      if (!result) result = update.Write();
      return result ? result : Raise(kEventAfterRowUpdate, EventNumber(line.Number()));
    });
  }

  ResultCode DeleteDeleted() {
    ResultCode result = Activate();
    if (!result && lines().current_line) result = GinstSaveActiveLineF(&lines());
    if (result || FormGetDelLineCountU(form_) == 0) return result;
    WritingStatement remove(kWriteNotClosed);
    result = remove.Open(Sql().remove_line);
    if (!result) result = Activate();
    if (result) return result;

    const HeldLine current(lines());
    {
      const SuppressedLineEvents no_line_changes(lines());
      for (uint32_t i = 1; !result && i <= FormGetDelLineCountU(form_); ++i) result = DeleteLine(remove, i);
    }
    DropFields(current.Number());
    return result;
  }

  ResultCode DeleteLine(WritingStatement& remove, uint32_t index) {
    if (ResultCode result = Activate()) return result;
    std::vector<char16_t> data(FldComputeAllGrpFldValSizeU(group_) / sizeof(char16_t) + 1);
    if (!Expect(GinstReadDelLineF(&lines(), index, data.data()), kDeletedLineLost)) return kAlreadyShown;
    ResultCode result = BindKey(remove, Table().keys);
    result = Checked(result | BindSavedKey(remove), kWriteNotBound);
    if (!result) result = Raise(kEventBeforeRowDelete, data.data());
    if (!result) result = remove.Delete();
    return result ? result : Raise(kEventAfterRowDelete, data.data());
  }

  uint64_t pending_ = 0;  // bookmark of the current line while that is new and empty
};

}  // namespace

ResultCode CardHInitTaskF(uint32_t instance) { return states.Make(instance); }

void CardHInitSqlV() {
  const char16_t* selection = CardVGetSelectInSBufPsz();
  if (!selection || Table().keys.empty()) return;
  ListStatements& sql = Sql();
  sql.cursor.Close();
  sql.join = JoinText(selection);
  if (!Program().main_card) BuildStatements(sql);
  sql.is_built = true;
}

const char16_t* CardHGetJoinSqlPsz() { return Sql().is_built ? Sql().join.c_str() : nullptr; }

uint32_t CardHReadAllLineFromDbF() {
  ListReader list;
  return list ? list.Read() : 0;
}

ResultCode CardHInsertAllLineInDbF() {
  ListWriter list;
  return list ? list.InsertAll() : kSuccess;
}

ResultCode CardHUpdateAllLineInDbF() {
  ListWriter list;
  return list ? list.WriteChanges() : kSuccess;
}

ResultCode CardHDelAllLineInDbF() {
  if (!Sql().is_built) return kSuccess;
  WritingStatement remove(kWriteNotClosed);
  ResultCode result = remove.Open(Sql().remove_all);
  if (!result) result = Checked(BindSavedKey(remove), kWriteNotBound);
  return result ? result : remove.Delete();
}

void CardHCloseCursorV() { Sql().cursor.Close(); }
