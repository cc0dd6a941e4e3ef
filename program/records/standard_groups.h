// What the sources about the standard forms' data share: the fields of the groups, the words of their
// statements, their cursors, and the key of the record shown.
#pragma once

#include <string>
#include <vector>

#include "fields/definitions/group.h"
#include "foundation/errors/internal_error.h"
#include "program/runtime/instance.h"
#include "rowsets/sql/others_changes.h"
#include "zqkrnl/cardstd.h"
#include "zqkrnl/db.h"

namespace records {

using Text = std::u16string;

inline constexpr char16_t kRowIdField[] = u"$ROWID";
inline constexpr size_t kLinesPerRequest = 100;  // of the selection buffer, whose rows are read together

// ---- Lists of fields

// Handlers may delete fields: a walk passes over those that are gone.
class FieldList {
 public:
  FieldList() = default;
  explicit FieldList(const ListHnd* handles);

  void Add(_FldS& field) { fields_.emplace_back(&field); }
  bool empty() const { return fields_.empty(); }
  size_t size() const { return fields_.size(); }
  _FldS* At(size_t index) const { return fields_[index].Get(); }  // or null
  bool HasColumnOf(const _FldS& field) const;
  ListHnd* Handles();  // for hosts; good until the next call

  template <class Visit>
  void Each(Visit visit) const {
    for (size_t i = 0; i < size(); ++i) {
      if (_FldS* field = At(i)) visit(*field);
    }
  }
  template <class Predicate>
  FieldList Where(Predicate is_wanted) const {
    FieldList wanted;
    Each([&](_FldS& field) {
      if (is_wanted(field)) wanted.Add(field);
    });
    return wanted;
  }

 private:
  std::vector<FieldRef> fields_;
  std::vector<ListHnd> nodes_;
};

// A group as its statements see it.
struct GroupTable {
  GroupTable() = default;
  explicit GroupTable(const char16_t* group);
  // Of the two messages the one that tells what it lacks, or 0.
  uint32_t Defect(uint32_t no_column, uint32_t no_size) const;

  Text table;  // that of the first key field
  Text name;   // as statements write it
  FieldList keys;
  FieldList columns;  // the fields of that table
};

class SearchWithinList;
struct StandardGroups {
  GroupTable record, list;
  ResultCode last_reading = kSuccess;  // of a record into its form
  std::u16string number_added_last;    // of the record that was added last
  bool uses_row_ids = false;
  bool has_made_selection_group = false;
  uint32_t searches = 0;
  const SearchWithinList* search_within = nullptr;  // or null
};
ResultCode MakeStandardGroups(uint32_t instance);

// Without a data instance: a state of the calling thread in which nothing is built.
template <class State>
State& CurrentOrUnbuilt(const InstanceTable<State>& states) {
  if (State* state = states.Current()) return *state;
  thread_local const auto unbuilt = std::make_unique<State>();  // thread-local space itself is scarce
  return *unbuilt;
}
StandardGroups& Groups();
bool MainCardHasJoins();

// The field of a group with the same name, else with the same column, or null.
_FldS* FindNamesake(const char16_t* group, const _FldS& field);
// The fields of the selection group hold the selection buffer's current line afterwards.
void ActivateSelectionBuffer();
ResultCode CopySelectedKey(const FieldList& keys, const char16_t* group);  // as CardCopyLstKeyToGrpF

// ---- The words of statements

Text ColumnOf(const _FldS& field);    // which also names its input
Text PhysicalColumnOf(_FldS& field);  // as the database calls it
Text InputOf(const _FldS& field);
bool CanBeNull(_FldS& key);
Text KeyCondition(_FldS& field, const Text& column, const Text& input);
Text KeyConditionOf(_FldS& field);

// What `word` says of each field, with the separator between.
template <class Word>
Text Listed(const FieldList& fields, const char16_t* separator, Word word) {
  Text text;
  fields.Each([&](_FldS& field) {
    if (!text.empty()) text += separator;
    text += word(field);
  });
  return text;
}
inline Text ColumnList(const FieldList& fields) { return Listed(fields, u",", PhysicalColumnOf); }
inline Text KeyConditions(const FieldList& keys) { return Listed(keys, u" AND ", KeyConditionOf); }

FieldList InsertedOf(const FieldList& fields);                  // without those that the database fills
Text ReturningNumbers(const FieldList& fields);                 // these, where only the INSERT tells them
Text Assignments(const FieldList& fields, const Text& equals);  // of an UPDATE
// Where that word stands outside quotes and parentheses, between blanks; else Text::npos.
size_t FindKeyword(const Text& text, const char16_t* keyword);
Text TakeText(char16_t* block);  // frees the kernel block, which may be null
// The SELECT of a group with its joins and computed fields, without a condition on its key and without an
// order. Its columns are qualified, since searches add other tables. Empty after a failure, which is an
// internal error at `place`.
Text SelectionOf(const char16_t* group, uint32_t place);
// Raises kEventStandardSql and then `own_event` with the texts of a group.
template <class Texts>
void OfferTexts(const char16_t* group, uint32_t own_event, Texts& texts) {
  texts.tag = Texts::kTag;
  PrgTriggerEventUl(kEventStandardSql, group, &texts);
  PrgTriggerEventUl(own_event, group, &texts);
  texts.tag = kSpentSqlTextsTag;
}

// ---- Cursors. Binding goes on behind a failure, and answers the bits of all.

ResultCode BindValues(_FVSqlS* cursor, const FieldList& fields);  // their db forms
// One field's column, with its indicator where the text has one.
ResultCode BindKeyPart(_FVSqlS* cursor, const _FldS& field, const Slot& db_form);
// For an execution: whether the field is empty. Nothing where the text does not ask.
void BindIndicator(_FVSqlS* cursor, const _FldS& field);
ResultCode BindKey(_FVSqlS* cursor, const FieldList& fields);
ResultCode BindSelectedRowId(_FVSqlS* cursor);  // as :RID
ResultCode DefineOutputs(_FVSqlS* cursor, const FieldList& fields);
void MarkAsFetched(_FVSqlS* cursor, const FieldList& outputs);  // after a fetch

// Hands back the result, after an internal error with its number unless it is 0.
ResultCode Checked(ResultCode result, uint32_t place);

ResultCode OpenOnData(const Text& text, _FVSqlS*& cursor);  // kSqlParseError has been shown

// A statement that writes, open until the end of the scope.
class WritingStatement {
 public:
  explicit WritingStatement(uint32_t place_of_closing) : place_(place_of_closing) {}
  ~WritingStatement();
  WritingStatement(const WritingStatement&) = delete;

  ResultCode Open(const Text& text);  // unless it is open. kSqlParseError has been shown
  // Failures are shown, but for those that the application words itself.
  ResultCode Write();
  ResultCode Delete();
  operator _FVSqlS*() const { return cursor_; }

 private:
  _FVSqlS* cursor_ = nullptr;
  uint32_t place_;
};

// A SELECT that stays open between its uses where the database allows it. CardCloseStdCursorsV ends it.
class KeptCursor {
 public:
  explicit KeptCursor(uint32_t place_of_closing) : place_(place_of_closing) {}

  // `is_new`: its outputs have yet to be defined. kSqlParseError has been shown.
  ResultCode Open(const Text& text, bool& is_new);
  ResultCode Execute();             // a failure is shown
  void EndUse(ResultCode outcome);  // after a failure it is not kept: it may lack its outputs
  void Close();
  operator _FVSqlS*() const { return cursor_; }

 private:
  _FVSqlS* cursor_ = nullptr;
  uint32_t place_;
};

bool IsRowAsRead();  // that of the record form; others may have changed or deleted it

// Behind a save of the record: what handlers have written since its row was.
FieldList UnsentFields();

// ---- The key of the record shown (saved_key.cpp)

ResultCode MakeSavedKey(uint32_t instance);
ResultCode BindSavedKey(_FVSqlS* cursor);
// Key fields that the user has blanked get their saved values back, once CardVChkKeyChgF has passed: the key
// that is saved next, and the line of the selection buffer, must still name this record.
void RestoreBlankedKey();
// A join or a failed save leaves what was typed in a field's db form. This puts back what was last read or
// written, if the field is a column of the record shown.
void RestoreStoredDbForm(_FldS& field);
// Of these, with what was last read or written there.
std::vector<rowsets::TypedColumn> TypedColumnsOf(const FieldList& fields);
void TakeAsRead(const std::vector<rowsets::TypedColumn>& changes);
void NoteCutsTold(const std::vector<rowsets::TypedColumn>& texts);
std::shared_ptr<const SavedRecord> CopySavedRecord();
// What was written since that copy was taken back: fields that hold anything else have changed.
void ReturnToSavedRecord(const SavedRecord& record);
// The field shows what the record has there, or nothing in an empty form. No event is raised.
void RestoreStoredValue(_FldS& field);

// ---- Reports (print_group_data.cpp)

// Has a server find the rows of this line of the selection buffer and of the next ones together, for a
// CardPReadRowFromDbF each that follows while a RememberedJoins lives. Answers the last of these lines;
// UINT32_MAX where each is asked for alone. The list is on another line afterwards.
uint32_t AskForPrintedRows(uint32_t line);

// ---- The form (showing.cpp)

ResultCode ReadLines();  // of the record shown, into the list form; a failure has been shown
// Empties it. Saving and deleting are refused until a record is read or inserted: a blank key counts as
// unchanged, and would hit the record that was shown before.
void ShowNoRecord();
// What the table holds of the record shown, in the place of what has been typed.
void ShowStoredRecord();
// The next key begins a new answer in the field with the focus, also where both records have the same one.
void SelectForUser();
// As CardVFillSBufWithSqlHndL. Who finds nothing hears of "%" where he could have typed it.
int32_t ShowFoundRecords(_FVSqlS* cursor, bool takes_patterns);

}  // namespace records
