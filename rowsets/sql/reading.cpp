// Reading lines from the database. Each row of a list goes through these steps:
//
//   line 0 > fetch into the fields > kEventBeforeAddFetchedLine > append > joins > details
//     > kEventAfterAddFetchedLine > unchanged > save
#include "resources/messages.h"
#include "rowsets/sql/sql.h"
#include "rowsets/sql/statements.h"
#include "siblings/database/joins.h"
#include "siblings/forms.h"
#include "siblings/scripts.h"
#include "zqkrnl/err.h"
#include "zqkrnl/fldcnv.h"
#include "zqkrnl/fldprop.h"
#include "zqkrnl/fldsql.h"
#include "zqkrnl/fldval.h"
#include "zqkrnl/kxerror.h"

using namespace siblings;

namespace rowsets {

namespace {

constexpr uint32_t kFetchedLineNotSaved = Place(Module::ginstdb, 10),
                   kNotSelected = Place(Module::ginstdb, 11);

// Reads the details of the current line of an active instance.
ResultCode ReadChildren(_GrpInstS& instance) {
  const InstanceRef living(instance);
  for (uint32_t slot = 0; slot < instance.child_count && instance.HasCurrentLine(); ++slot) {
    _GrpInstS* child = GinstGetChildSlotH(instance, 0, slot);
    if (!child) continue;
    if (!child->card_group) return kBadParameter;
    ResultCode result =
        ReadLines(Statements(*child->card_group, kSqlCmdSelect), *child, nullptr, false, true);
    if (result == kNotFound && child->IsVertical()) result = GinstEmptyGInstF(child, true, false);
    if (!result) result = Reselect(living);
    if (result) return result;
  }
  return kSuccess;
}

ResultCode ReportFetch(_GrpInstS* instance, _FVSqlS* cursor, ResultCode code, bool show) {
  if (show || PrgIsTavrixModeB())
    ReportSqlError({DbStmtConnH(cursor), instance, nullptr, cursor}, code, show);
  return code;
}

ResultCode FetchRecord(_GrpInstS& record, _FVSqlS* cursor, Form* form, bool show) {
  const InstanceRef living(record);
  if (!cursor) {
    GinstClearGrpValV(record, false);
    if (living) ChangeLineState(record, kLineUnchanged);
    return living.Check();
  }
  ForgetFormerRows(record);
  ExpectRow(*record.group);
  const ResultCode fetched = DbFetchF(cursor);
  if (living) record.lacks_row = fetched == kNotFound && record.father;
  if (fetched) return fetched == kNotFound ? fetched : ReportFetch(living.Get(), cursor, fetched, show);
  if (living) TakeFetchedRow(*record.group);
  if (living) FldGrpCnvAllValToDbValF(record.GroupName());
  if (living)
    FldGrpExExecAllJoinV(DbStmtConnH(cursor), record.GroupName(), FormScreenH(form), form != nullptr,
                         nullptr);
  if (ResultCode result = Reselect(living)) return result;
  FldGrpSetAllStateToOldStateV(record.GroupName());
  ChangeLineState(record, kLineUnchanged);
  RememberKey(record);
  if (ResultCode result = Reselect(living)) return result;
  if (record.card_group) StoreCurrentLine(record);  // which KeepReadValues reads
  // Handlers may ask for details while the others are read.
  if (const _CardInstS* card = record.card_instance; card && card->root == &record && card->key_copy)
    VinstSaveGrpValF(card->key_copy->Storage(), card->key_copy->StoredLine(), {});
  GinstRedrawValV(record);
  return living ? ReadChildren(record) : kBadHandle;
}

// Reads a record with its details. All is read again when somebody has changed the row meanwhile, so that
// they belong together (FindsSameRow).
ResultCode ReadRecord(_GrpInstS& record, _FVSqlS* cursor, Form* form, bool show) {
  if (record.child_count == 0) return FetchRecord(record, cursor, form, show);
  const InstanceRef living(record);
  std::string row = RowToFetch(cursor);
  ResultCode result;
  int readings = 0;
  do {
    result = FetchRecord(record, cursor, form, show);
  } while (!result && living && ++readings < kMostReadings && !FindsSameRow(cursor, row));
  return result;
}

// Fetches the rows of one cursor into an active list.
class ListFetch {
 public:
  ListFetch(_GrpInstS& list, _FVSqlS* cursor, Form* form, bool show)
      : list_(list), living_(list), cursor_(cursor), form_(form), show_(show) {}

  // Fetches the rows as lines. Returns kNotFound when no line was added.
  ResultCode Run(bool append, bool all) {
    if (ResultCode result = append ? SaveCurrentLine() : DropLines()) return result;
    if (!cursor_) return kSuccess;
    const RememberedJoins joins;
    const HeldLine former(list_);
    events_ = ScriptEventMask();
    must_clear_ = events_ & (kRaiseFldAnswerChanged | kRaiseGrpBeforeValueToDb | kRaiseGrpAfterValueToDb) ||
                  !FetchFillsAllFields();
    ResultCode result;
    do {
      result = TakeRow();
    } while (!result && all && !has_ended_);

    ResultCode shown = Reselect(living_);
    if (!shown) shown = ShowLine(all ? std::max(former.Number(), 1u) : list_.line_count);
    if (living_) TellForm();
    if (result || shown) return result ? result : shown;
    return has_added_ ? kSuccess : kNotFound;
  }

 private:
  ResultCode SaveCurrentLine() {
    if (list_.current_line == 0) return kSuccess;
    const ResultCode result =
        GinstExSaveLineF(&list_, list_.current_line, ScriptsWantKeyEvents(), false, true);
    return result ? result : Reselect(living_);
  }

  ResultCode DropLines() {
    ForgetFormerRows(list_);
    list_.has_hidden_rows = false;
    ResultCode result = form_ ? FormDelAllLinesF(form_, kDropLines) : GinstDelAllLineF(&list_, kDropLines);
    if (!result) result = Reselect(living_);
    if (!result && list_.deleted_lines > 0) result = GinstEmptyDelLineListF(&list_);
    if (!result) result = Reselect(living_);
    return result || list_.line_count == 0 ? result : SaveCurrentLine();
  }

  bool FetchFillsAllFields() const {
    std::vector<_FldS*> filled(DbOutCountU(cursor_));
    for (uint32_t i = 0; i < filled.size(); ++i) DbOutNameF(cursor_, i, nullptr, nullptr, &filled[i]);
    for (_FldS& field : FieldsOf(list_.group, kSkipOutOfLine)) {
      if (std::ranges::find(filled, &field) == filled.end()) return false;
    }
    return true;
  }

  // Returns whether these are details that belong to no line, and are only read to be deleted. None may be
  // left out.
  bool IsReadToBeDeleted() const { return list_.card_group && list_.card_group->father && !list_.father; }

  const void* EventObject() { return form_ ? static_cast<void*>(form_) : &list_; }

  ResultCode FetchIntoFields() {
    SuppressedLineEvents no_line_changes(list_);
    if (must_clear_) {
      FldGrpExClearAllValF(list_.GroupName(), events_ & kRaiseFldAnswerChanged, false);
      if (living_) FldGrpExCnvAllValToDbValF(list_.GroupName(), events_, false);
      if (!living_) return kBadHandle;
    }
    ExpectRow(*list_.group);
    return DbFetchGrpF(cursor_, events_);
  }

  ResultCode TakeRow() {
    bool is_wanted = false;
    const ResultCode result = FetchRow(is_wanted);
    return is_wanted && !result ? AddLine() : result;
  }

  ResultCode FetchRow(bool& is_wanted) {
    LeaveLine(list_);
    const FieldsInUse row(list_);
    const ResultCode fetched = FetchIntoFields();
    if (!living_) return kBadHandle;
    if (fetched && fetched != kNotFound) return ReportFetch(&list_, cursor_, fetched, show_);
    // At the limit, this one more fetch tells whether rows are left.
    if (fetched || (list_.max_lines_to_read && list_.line_count >= list_.max_lines_to_read)) {
      list_.all_lines_read = fetched == kNotFound;
      has_ended_ = true;
      return kSuccess;
    }
    ResultCode answer = kSuccess;
    if (events_ & kRaiseBeforeAddFetchedLine && !IsReadToBeDeleted())
      answer = RaiseEvent(kEventBeforeAddFetchedLine, EventObject(), AsArgument(list_.line_count + 1));
    has_ended_ = answer == kStopFetching;
    is_wanted = !answer;
    list_.has_hidden_rows |= answer != kSuccess;
    return row.Resume();
  }

  ResultCode AddLine() {
    if (ResultCode result =
            GinstExAppendLineF(&list_, kLineUnchanged, kAppendWithChildren | kAppendAsUnchanged))
      return result;
    if (!living_) return kBadHandle;
    has_added_ = true;
    const HeldLine line(list_, list_.added_line);
    if (ResultCode result = line.Resume()) return result == kNotFound ? SaveCurrentLine() : result;
    TakeFetchedRow(*list_.group);
    const ResultCode completed = CompleteLine();
    const ResultCode saved = SaveAsUnchanged(line);
    if (saved != kBadHandle) Expect(saved, kFetchedLineNotSaved);
    if (completed || saved) return completed ? completed : saved;
    return Reselect(living_);
  }

  // Saves a new line. Whatever handlers have put into it counts as read.
  ResultCode SaveAsUnchanged(const HeldLine& line) {
    ResultCode result = line.Resume();
    if (result == kNotFound) return SaveCurrentLine();  // a handler has deleted it
    if (result) return result;
    const bool edited = FldGrpIsAnyValChgB(list_.GroupName());
    result = GinstExSetLineStateF(&list_, kLineUnchanged, events_ & kRaiseFldValueToDb, false);
    if (!result) result = line.Resume();
    return result ? result : StoreLoadedLine(list_, edited);
  }

  ResultCode CompleteLine() {
    FldGrpExExecAllJoinV(DbStmtConnH(cursor_), list_.GroupName(), nullptr, false, nullptr);
    if (ResultCode result = Reselect(living_)) return result;
    if (ResultCode result = ReadChildren(list_)) return result;
    if (!(events_ & kRaiseAfterAddFetchedLine)) return kSuccess;
    const ResultCode answer =
        RaiseEvent(kEventAfterAddFetchedLine, EventObject(), AsArgument(list_.current_line));
    if (answer) ReportSqlError({}, answer, show_);
    return answer;
  }

  // Makes a line the current one. All lines are saved by now.
  ResultCode ShowLine(uint32_t line) {
    const uint32_t last = list_.line_count;
    line = std::min(line, last);
    if (line != 0 && line == list_.current_line) return kSuccess;
    if (ResultCode result = ReturnToLine(list_, line)) return result;
    if (line != last) GinstRaiseLineEventV(list_, kEventLineSelected, last);
    return living_.Check();
  }

  void TellForm() {
    if (!form_) return;
    const bool is_empty = list_.line_count == 0;
    FormLinesLoadedV(form_);
    if (is_empty && !(FormGetStyleU(form_) & kFormNoEmptyNotice)) FormListEmptyV(form_);
  }

  _GrpInstS& list_;
  const InstanceRef living_;
  _FVSqlS* cursor_;
  Form* form_;
  const bool show_;
  uint32_t events_ = 0;
  bool must_clear_ = true;  // else the fetch replaces all values, and nobody listens
  bool has_ended_ = false, has_added_ = false;
};

// Reads with the line events held back, and then shows the instance with its details.
template <class Read>
ResultCode ReadAndSelect(_GrpInstS& instance, bool freeze, Read read) {
  const InstanceRef living(instance);
  ResultCode result;
  {
    FrozenLineEvents frozen(freeze ? &instance : nullptr, kFreezeBoth);
    result = read();
  }
  if (result || !living) return result ? result : kBadHandle;
  Expect(GinstExSelGInstF(&instance, true, true), kNotSelected);
  return kSuccess;
}

ResultCode ReadWithCardEvents(_GrpInstS& instance, bool append, bool show) {
  if (!instance.card_group) return kBadParameter;
  const InstanceRef living(instance);
  const cards::PathShown path(instance);
  if (path.result() || !living) return living ? path.result() : kBadHandle;
  if (RaiseEvent(kEventBeforeCardRead, EventObjectOf(instance)) || !living) return living.Check();
  if (ResultCode result =
          ReadLines(Statements(*instance.card_group, kSqlCmdSelect), instance, nullptr, append, true)) {
    return result;
  }
  const ResultCode answer = RaiseEvent(kEventAfterCardRead, EventObjectOf(instance));
  if (answer) ReportSqlError({}, answer, show);
  return answer;
}

}  // namespace

void ForgetFormerRows(_GrpInstS& instance) {
  instance.distrusts_row_marks = false;
  instance.sent.reset();
  instance.unsettled_saves.clear();
  instance.read_values.clear();
}

ResultCode ReadLines(const Statements& sql, _GrpInstS& instance, void* given_form, bool append, bool show) {
  VarSetErrCodeV(kSuccess);
  if (FieldsOf(instance.group, kSkipOutOfLine).empty()) {
    ErrAddPrgErrToErrorListV(nullptr, kMessageNoFields, true, kNotFound, kLevelError, u"ReadFromDb",
                             kObjectGroup, instance.group, instance.GroupName());
    return kBadParameter;
  }
  const InstanceRef living(instance);
  DbCursor cursor;
  if (ResultCode result = OpenStatement(cursor, sql, sql.select, instance, show)) return result;
  if (!living) return kBadHandle;
  if (ResultCode result =
          cursor ? DbAssocGrpF(cursor, instance.GroupName(), kSearchListedThenAll, show) : 0) {
    ReportSqlError({sql.connection, living.Get(), nullptr, cursor}, result, show);
    VarSetErrCodeV(result);
    return result == kNotFound ? kNameNotFound : result;  // kNotFound would pass for a missing row
  }
  if (ResultCode result = Reselect(living)) return result;

  Form* form = given_form ? static_cast<Form*>(given_form) : FormOfGInstH(&instance);
  const bool is_record = instance.IsVertical();
  const ResultCode result = is_record ? ReadRecord(instance, cursor, form, show)
                                      : ListFetch(instance, cursor, form, show).Run(append, true);
  // The code is set last, since the reading of details has left others there.
  VarSetErrCodeV(result == kNotFound && (is_record || append) ? kNotFound : kSuccess);
  if (!living) return kBadHandle;
  return result == kNotFound && !is_record ? kSuccess : result;
}

ResultCode ReadDelayedChild(_GrpInstS* child) {
  if (!IsInstance(child)) return kBadHandle;
  if (!child->card_group) return kBadParameter;
  const WaitCursor hourglass;
  return ReadAndSelect(*child, true, [&] {
    const ResultCode result =
        ReadLines(Statements(*child->card_group, kSqlCmdSelect), *child, nullptr, false, true);
    return result == kNotFound ? kSuccess : result;
  });
}

}  // namespace rowsets

using namespace rowsets;

ResultCode GinstReadCardF(_GrpInstS* instance, bool append, bool show_errors) {
  if (!IsInstance(instance)) return kBadHandle;
  const DatabaseCall call;
  return ReadAndSelect(*instance, true, [&] { return ReadWithCardEvents(*instance, append, show_errors); });
}

ResultCode GinstExReadLinesUsingSqlCmdF(_DbConnectS* connection, _GrpInstS* instance, void* form,
                                        const char16_t* select, uint32_t, uint32_t, bool append,
                                        bool show_errors, bool must_find) {
  if (!IsInstance(instance)) return kBadHandle;
  const DatabaseCall call;
  Statements sql(connection);
  sql.select = TextOrEmpty(select);
  return ReadAndSelect(*instance, true, [&] {
    const ResultCode result = ReadLines(sql, *instance, form, append, show_errors);
    return result == kNotFound && !must_find ? kSuccess : result;
  });
}

ResultCode GinstReadLinesUsingSqlCmdF(_DbConnectS* connection, _GrpInstS* instance, void* form,
                                      const char16_t* select, uint32_t option, uint32_t second_option) {
  return GinstExReadLinesUsingSqlCmdF(connection, instance, form, select, option, second_option, false, true,
                                      false);
}

ResultCode GinstFetchLinesF(_GrpInstS* instance, _FVSqlS* cursor, bool all, bool append) {
  if (!IsInstance(instance) || (cursor && DbStateU(cursor) == kBadHandle)) return kBadHandle;
  const DatabaseCall call;
  if (ResultCode result = Reselect(InstanceRef(instance))) return result;
  Form* form = FormOfGInstH(instance);
  return ReadAndSelect(*instance, all, [&] {
    return instance->IsVertical() ? FetchRecord(*instance, cursor, form, false)
                                  : ListFetch(*instance, cursor, form, false).Run(append, all);
  });
}

ResultCode GinstReadChildrenF(_GrpInstS* instance) {
  if (!IsInstance(instance)) return kBadHandle;
  const DatabaseCall call;
  const InstanceRef living(instance);
  const cards::PathShown path(*instance);
  if (path.result() || !living) return living ? path.result() : kBadHandle;
  const TemporarySelection selected(*instance);
  return selected.failure() ? selected.failure() : ReadChildren(*instance);
}
