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
// The number of lines of the selection buffer whose rows are read together.
inline constexpr size_t kLinesPerRequest = 100;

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
  // Returns the one of the two messages that tells what the table lacks, or 0.
  uint32_t Defect(uint32_t no_column, uint32_t no_size) const;

  Text table;  // the table of the first key field
  Text name;   // as statements write it
  FieldList keys;
  FieldList columns;  // the fields of that table
};

class SearchWithinList;
struct StandardGroups {
  GroupTable record, list;
  ResultCode last_reading = kSuccess;  // the result of reading a record into its form
  std::u16string number_added_last;    // the number of the record that was added last
  bool uses_row_ids = false;
  bool has_made_selection_group = false;
  uint32_t searches = 0;
  const SearchWithinList* search_within = nullptr;  // or null
};
ResultCode MakeStandardGroups(uint32_t instance);

// Returns the data instance's state or, without one, a state of the calling thread in which nothing is built.
template <class State>
State& CurrentOrUnbuilt(const InstanceTable<State>& states) {
  if (State* state = states.Current()) return *state;
  thread_local const auto unbuilt = std::make_unique<State>();  // thread-local space itself is scarce
  return *unbuilt;
}
StandardGroups& Groups();
bool MainCardHasJoins();

// Returns the group's field with the same name, else the one with the same column, or null.
_FldS* FindNamesake(const char16_t* group, const _FldS& field);
// Makes the fields of the selection group hold the selection buffer's current line.
void ActivateSelectionBuffer();
// Gives the key fields the values of their namesakes in the selection group, as CardCopyLstKeyToGrpF does.
ResultCode CopySelectedKey(const FieldList& keys, const char16_t* group);

// ---- The words of statements

Text ColumnOf(const _FldS& field);    // the name serves for its input, too
Text PhysicalColumnOf(_FldS& field);  // as the database calls it
Text InputOf(const _FldS& field);
bool CanBeNull(_FldS& key);
Text KeyCondition(_FldS& field, const Text& column, const Text& input);
Text KeyConditionOf(_FldS& field);

// Returns what `word` says of each field, with the separator between.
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

FieldList InsertedOf(const FieldList& fields);  // without those that the database fills
// Returns the clause that asks for the numbers of a new row, where only the INSERT tells them.
Text ReturningNumbers(const FieldList& fields);
Text Assignments(const FieldList& fields, const Text& equals);  // the SET part of an UPDATE
// Returns where that word stands outside quotes and parentheses, between blanks, or Text::npos.
size_t FindKeyword(const Text& text, const char16_t* keyword);
Text TakeText(char16_t* block);  // frees the kernel block, which may be null
// Returns the SELECT of a group with its joins and computed fields, without a condition on its key and
// without an order. Its columns are qualified, since searches add other tables. Empty after a failure, which
// is an internal error at `place`.
Text SelectionOf(const char16_t* group, uint32_t place);
// Raises kEventStandardSql and then `own_event` with the texts of a group.
template <class Texts>
void OfferTexts(const char16_t* group, uint32_t own_event, Texts& texts) {
  texts.tag = Texts::kTag;
  PrgTriggerEventUl(kEventStandardSql, group, &texts);
  PrgTriggerEventUl(own_event, group, &texts);
  texts.tag = kSpentSqlTextsTag;
}

// ---- Cursors. Binding goes on after a failure, and returns all result codes joined by OR.

ResultCode BindValues(_FVSqlS* cursor, const FieldList& fields);  // their db forms
// Binds one field's column, with its indicator where the text has one.
ResultCode BindKeyPart(_FVSqlS* cursor, const _FldS& field, const Slot& db_form);
// Binds the indicator that tells the next execution whether the field is empty. Does nothing where the text
// has none.
void BindIndicator(_FVSqlS* cursor, const _FldS& field);
ResultCode BindKey(_FVSqlS* cursor, const FieldList& fields);
ResultCode BindSelectedRowId(_FVSqlS* cursor);  // binds it as :RID
ResultCode DefineOutputs(_FVSqlS* cursor, const FieldList& fields);
void MarkAsFetched(_FVSqlS* cursor, const FieldList& outputs);  // after a fetch

// Returns the result, and reports it as an internal error unless it is 0.
ResultCode Checked(ResultCode result, uint32_t place);

ResultCode OpenOnData(const Text& text, _FVSqlS*& cursor);  // kSqlParseError has been shown

// A statement that writes, open until the end of the scope.
class WritingStatement {
 public:
  explicit WritingStatement(uint32_t place_of_closing) : place_(place_of_closing) {}
  ~WritingStatement();
  WritingStatement(const WritingStatement&) = delete;

  ResultCode Open(const Text& text);  // unless it is open. kSqlParseError has been shown
  // Both run the statement, and show failures, but for those that the application words itself.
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

  // Opens the SELECT, unless it is still open. `is_new` tells that its outputs have yet to be defined.
  // kSqlParseError has been shown.
  ResultCode Open(const Text& text, bool& is_new);
  ResultCode Execute();             // a failure is shown
  void EndUse(ResultCode outcome);  // after a failure it is not kept: it may lack its outputs
  void Close();
  operator _FVSqlS*() const { return cursor_; }

 private:
  _FVSqlS* cursor_ = nullptr;
  uint32_t place_;
};

// Returns whether the record form's row is still what was read; others may have changed or deleted it.
bool IsRowAsRead();

// Returns, after a save of the record, the fields that handlers have changed since its row was written.
FieldList UnsentFields();

// ---- The key of the record shown (saved_key.cpp)

ResultCode MakeSavedKey(uint32_t instance);
ResultCode BindSavedKey(_FVSqlS* cursor);
// Gives key fields that the user has blanked their saved values back. Call it after CardVChkKeyChgF has
// passed: the key that is saved next, and the line of the selection buffer, must still name this record.
void RestoreBlankedKey();
// Puts back the db form that was last read or written, if the field is a column of the record shown. A join
// or a failed save leaves there what was typed.
void RestoreStoredDbForm(_FldS& field);
// Returns the fields that the user has typed into, with what was last read or written there.
std::vector<rowsets::TypedColumn> TypedColumnsOf(const FieldList& fields);
void TakeAsRead(const std::vector<rowsets::TypedColumn>& changes);
void NoteCutsTold(const std::vector<rowsets::TypedColumn>& texts);
std::shared_ptr<const SavedRecord> CopySavedRecord();
// Goes back to a saved record that CopySavedRecord has copied, once what was written since has been rolled
// back. Fields that hold anything else count as changed.
void ReturnToSavedRecord(const SavedRecord& record);
// Gives the field what the record has there, or nothing in an empty form. No event tells of a change.
void RestoreStoredValue(_FldS& field);

// ---- Reports (print_group_data.cpp)

// Lets a server find the rows of this line of the selection buffer and of the next ones together. The calls
// of CardPReadRowFromDbF that follow get them, as long as a RememberedJoins lives. Returns the last of these
// lines, or UINT32_MAX where each row is asked for alone. The list is on another line afterwards.
uint32_t AskForPrintedRows(uint32_t line);

// ---- The form (showing.cpp)

ResultCode ReadLines();  // reads the lines of the record shown into the list form; a failure has been shown
// Empties the form. Saving and deleting are refused until a record is read or inserted: a blank key counts as
// unchanged, and would hit the record that was shown before.
void ShowNoRecord();
// Reads the record shown again, in place of what has been typed.
void ShowStoredRecord();
// Selects the value in the field with the focus, so that the next key replaces it, even when the former
// record had the same value there.
void SelectForUser();
// Fills the selection buffer from the cursor and shows the first record, as CardVFillSBufWithSqlHndL does.
// With `takes_patterns`, a user who finds nothing is told that he can type "%".
int32_t ShowFoundRecords(_FVSqlS* cursor, bool takes_patterns);

}  // namespace records
