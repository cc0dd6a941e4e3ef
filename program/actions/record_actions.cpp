// Inserting, updating and deleting the record shown, and undoing that. Each goes the same way:
//
//   validate > begin the transaction > write > change the selection buffer > confirm > end the transaction
//
// A main card writes its whole tree and raises the events itself; without one, the record and its lines are
// written from here. Whatever fails, the commit included, is rolled back and leaves what the user has typed.
// A cancelled confirmation undoes everything and shows what the database holds.
#include <list>
#include <new>

#include "environment/windows/wait_cursor.h"
#include "foundation/errors/held_messages.h"
#include "platform/code_page.h"
#include "platform/desktop/desktop.h"
#include "platform/desktop/viewer.h"
#include "program/actions/handlers.h"
#include "program/actions/record_checks.h"
#include "program/actions/standard_actions.h"
#include "program/actions/unsaved.h"
#include "program/records/found_records.h"
#include "program/runtime/transactions.h"
#include "resources/actions.h"
#include "rowsets/cards/card.h"
#include "rowsets/instances/copying.h"
#include "rowsets/instances/instance.h"
#include "rowsets/lines/visiting.h"
#include "rowsets/sql/sql.h"
#include "rowsets/sql/statements.h"
#include "siblings/database.h"
#include "siblings/database/last_failure.h"
#include "siblings/forms.h"
#include "zqkrnl/act.h"
#include "zqkrnl/atom.h"
#include "zqkrnl/cardinst.h"
#include "zqkrnl/cardstd.h"
#include "zqkrnl/env.h"
#include "zqkrnl/fldcnv.h"
#include "zqkrnl/flddisp.h"
#include "zqkrnl/fldprop.h"
#include "zqkrnl/fldval.h"
#include "zqkrnl/fldvalid.h"
#include "zqkrnl/ginst.h"
#include "zqkrnl/ginstdb.h"
#include "zqkrnl/ginstline.h"
#include "zqkrnl/macro.h"
#include "zqkrnl/mbox.h"
#include "zqkrnl/prgforms.h"
#include "zqkrnl/prtdialog.h"
#include "zqkrnl/prtreport.h"
#include "zqkrnl/sbar.h"
#include "zqkrnl/sbox.h"

namespace actions {
namespace {

using namespace siblings;
using enum RecordOperation;

constexpr auto kUndone = static_cast<ResultCode>(kPrgActionUndone);

_CardInstS* MainCard() { return Program().main_card; }
Form* ListForm() { return Program().list_form; }
bool AsksForConfirmation() { return Program().confirm_level & 1; }

ResultCode Raise(uint32_t event) {
  return static_cast<ResultCode>(PrgTriggerEventUl(event, Program().record_form, nullptr));
}

ResultCode NotFoundIsFine(ResultCode result) { return result == kNotFound ? kSuccess : result; }

// Stands for a record action that is under way: until its end nothing else commits, and nobody is asked about
// the record that is left. It shows the hourglass.
class RecordWrite {
 public:
  RecordWrite() {
    if (_PrgInstS* program = CurrentProgram()) ++program->record_writes;
  }
  ~RecordWrite() {
    if (_PrgInstS* program = CurrentProgram()) program->record_writes = outer_;
  }
  RecordWrite(const RecordWrite&) = delete;

 private:
  const uint32_t outer_ = Program().record_writes;
  const WaitCursor wait_;
  const rowsets::OwnReportOfMissingRows own_report_;
};

void SetPendingChange(const RecordChange& change) {
  if (_PrgInstS* program = CurrentProgram()) program->pending_change = change;
}

ResultCode RollBack() {
  SetPendingChange({});
  const ResultCode result = RollBackDataWork();
  Expect(result, At(50));
  return result;
}

// ---- Messages

// Returns the atom whose text tells of a result, or null when there is nothing more to say.
const char16_t* MessageOf(RecordOperation operation, ResultCode result) {
  if (result == kSuccess || result == kUndone || result == kProgrammerRefused || result == kAlreadyShown)
    return nullptr;
  const bool card_has_told = MainCard();
  if (result == kInvalidValue) return card_has_told && operation != kDelete ? nullptr : u"$IAN";
  if (result == kReferentialIntegrity) return card_has_told ? nullptr : u"$REF";
  if (result == kAlreadyExists && operation != kDelete) return card_has_told ? nullptr : u"$RAD";
  if (operation == kInsert) return card_has_told && result == kNotFound ? u"$RNF" : u"$RNI";
  if (result == kPrimaryKeyChanged) return u"$PKC";
  if (operation == kUpdate && result == kBadRecord && IsRecordGone()) return u"$RNF";
  if (operation == kUpdate) return result == kNotFound ? u"$NTM" : u"$RNM";
  return result == kNotFound ? u"$RNF" : u"$RND";
}

ResultCode Tell(RecordOperation operation, ResultCode result) {
  constexpr TwoLanguages kLineIsGone = {
      u"Rien n'est enregistré : une des lignes est introuvable, quelqu'un l'a peut-être supprimée. "
      u"Relisez la fiche, et refaites vos modifications.",
      u"Nothing is saved: one of the lines is not found any more, somebody may have deleted it. "
      u"Read the record again, and make your changes anew."};
  const bool is_record_there = !Program().record_is_missing && !EmptyKeyPart() && !IsRecordGone();
  if (operation == kUpdate && result == kBadRecord && is_record_there) {
    ShowText(kLineIsGone.Now(), nullptr, kIconExclamation, {});
  } else if (const char16_t* atom = MessageOf(operation, result)) {
    ShowFailure(atom);
  }
  return result;
}

ResultCode RollBackAndTell(RecordOperation operation, ResultCode result) {
  const bool is_of_database =
      result == kSqlExecuteError || result == kSqlFetchError || result == kSqlParseError;
  const bool is_explained = is_of_database && LastDatabaseFailure().is_explained;
  RollBack();
  return is_explained ? result : Tell(operation, result);
}

// ---- The selection buffer

std::u16string BlankRow() { return std::u16string(SboxGetLineSizeU() + 1, u' '); }

// Returns what is needed to undo a change. Call it before the first statement.
RecordChange BeginChange(RecordOperation operation) {
  return {
      .operation = operation, .lost_works = CountLostWorks(), .former_record = records::CopySavedRecord()};
}

RecordChange BeginChangeOfRow(RecordOperation operation) {
  RecordChange change = BeginChange(operation);
  change.position = SboxGetCurPosUl();
  change.former_row = BlankRow();
  Expect(SboxGetCurLineF(change.former_row.data()), At(51));
  return change;
}

// Returns the row at the present size of a line: fields may have grown since it was packed.
const char16_t* Whole(std::u16string& row) {
  row.resize(std::max<size_t>(row.size(), SboxGetLineSizeU()), u' ');
  return row.c_str();
}

void MoveQuietlyTo(uint32_t position) {
  if (position != SboxGetCurPosUl()) records::SelectLineQuietly(position);
}

void InsertRowAt(uint32_t position, const char16_t* row) {
  if (position <= SboxGetNbOfCardIdUl()) {
    MoveQuietlyTo(position);
    Expect(SboxInsLineF(row), At(53));
    return;
  }
  Form* grid = SboxGetMainSBoxFormHndH();
  if (Expect(grid ? FormAppendLineF(grid) : GinstAppendEmptyLineF(SboxGetMainSBoxGinstHndH(), kLineUnchanged),
             At(54)))
    SboxChgCurLineF(row);
}

void ReadAgain(uint32_t position) {
  const ResultCode result = SboxSelLineF(position);
  if (result != kProgrammerRefused) Expect(result, At(55));
}

void NoteRowsRemoved() {
  if (SboxGetNbOfCardIdUl() == 0) ActCatDisableAllActionV(kActCategoryCardInDb);
  PrgUpdateSBoxTitleV();
}

// Reads the record at that position of the selection buffer, or the last one if there are fewer.
void ShowRecordAt(uint32_t position) {
  position = std::min(position, SboxGetNbOfCardIdUl());
  if (position == 0) records::ShowNoRecord();
  if (position > 0) ReadAgain(position);
  if (position > 0 && !SboxGetMainSBoxFormHndH()) CardReadOnRecChgF();  // only a grid reads by itself
  NoteRowsRemoved();
}

// ---- Undoing and ending

void ReturnRow(RecordChange& change) {
  const bool is_there = change.position >= 1 && change.position <= SboxGetNbOfCardIdUl();
  if (change.operation == kInsert && is_there) SboxDelLineF(change.position);
  if (change.operation == kDelete) InsertRowAt(change.position, Whole(change.former_row));
  if (change.operation == kUpdate && is_there) {
    MoveQuietlyTo(change.position);
    SboxChgCurLineF(Whole(change.former_row));
  }
}

ResultCode Undo(RecordChange change) {
  const RecordWrite write;
  if (ResultCode result = RollBack()) return result;
  ReturnRow(change);
  if (change.operation != kInsert) records::ReadComputedColumns();
  SbarCancelErrV();  // the status bar still tells of the success
  ShowRecordAt(change.position);
  return kSuccess;
}

// Puts back the rows that a macro-command had deleted, after its work was rolled back.
void ReturnDeletedRows(const RecordChange& change) {
  if (change.deleted_rows.empty()) return;
  const RecordWrite write;
  uint32_t shown = SboxGetCurPosUl();
  for (size_t left = change.deleted_rows.size(); left-- > 0;) {
    const auto& [position, packed] = change.deleted_rows[left];
    InsertRowAt(position, packed.c_str());
    shown += shown >= position;
  }
  if (shown > 0) return MoveQuietlyTo(shown);
  if (!PrgChkIfAnyChgF(nullptr, 0)) ShowRecordAt(1);
}

bool IsChangePending() { return IsDataWorkPending() && Program().pending_change.operation != kNone; }

// Ends a change that is written and stands in the selection buffer. Returns kUndone when the user cancels it;
// a failure has been told.
ResultCode Complete(const RecordChange& change, const char16_t* done, bool ask) {
  // When the display has ended, the box closes by itself, and nobody has cancelled what it calls saved.
  if (ask && MboxAskWithAtomU(done) != 0 && !platform::IsViewerLost()) {
    RaiseFocusCycle();
    const ResultCode result = Undo(change);
    return result ? result : kUndone;
  }
  const ResultCode result = EndDataTransaction();
  if (result == kSuccess) SbarDispMsgWithAtomV(done);
  return result;
}

void NoteSaved() {
  if (MainCard()) return CardVSaveKeyV();
  const records::FieldList unsent = records::UnsentFields();
  PrgResetStdVStateV();
  unsent.Each([](_FldS& field) { FldSetValChgStateF(&field, true); });
  Expect(FormLinesSavedF(ListForm()), At(56));
}

// ---- Returning to unsaved

_GrpInstS* RootOfLines() {
  return MainCard() ? CardInstGetRootGInstH(MainCard()) : ListForm() ? FormGetGInstH(ListForm()) : nullptr;
}

// Makes the record count as new: the next Add inserts it whole, whatever state its lines have.
void CountAsNew() {
  if (_PrgInstS* program = CurrentProgram()) program->record_is_missing = true;
  records::Groups().record.columns.Each([](_FldS& field) {
    if (field.Has(kAttrAutoIncrement)) {
      FldClearValF(&field);
      FormDispFldF(Program().record_form, &field);
    } else if (!FldIsValNullB(&field)) {
      FldSetValChgStateF(&field, true);
    }
  });
}

void CountAsChanged(const RecordChange& change) {
  if (change.former_record) records::ReturnToSavedRecord(*change.former_record);
  if (_GrpInstS* root = RootOfLines()) rowsets::ReturnToUnsaved(*root);
}

// Makes the lines below a new record new again where their database has taken them back. A record is read
// again after its insertion, and from then on its instances don't know that save any more.
void CountLinesAsNew(_GrpInstS& top, const LostWorks& before) {
  for (const InstanceRef& child : ChildrenOfAllLines(top)) {
    _GrpInstS& details = *child.Get();
    const std::pair<_DbConnectS*, uint64_t> present = {
        rowsets::ConnectionOf(details), siblings::CountLostWorks(rowsets::ConnectionOf(details))};
    if (std::ranges::find(before, present) == before.end()) rowsets::CountLinesAsNew(details);
    CountLinesAsNew(details, before);
  }
}

// Returns whether the card's save finds out that the record's row is gone. It does so by an UPDATE of that
// row, and so not when only lines have changed.
bool WillCardFindRow() {
  const _GrpInstS* root = CardInstGetRootGInstH(MainCard());
  return root && root->card_group && !(root->card_group->given_statements & kSqlCmdUpdate) &&
         rowsets::HoldsUnsentValues(*root);
}

// ---- Inserting

ResultCode WriteNewRecord(std::u16string& row) {
  if (MainCard()) {
    if (ResultCode result = CardInstInsertCardToDbF(MainCard(), true)) return result;
  } else {
    if (ResultCode result = Raise(kEventBeforeCardInsert)) return result;
    FldGrpStampAllStampableFldF(PrgGetStdVGrpNamePsz(), kStampForInsert);
    FldTriggerSqlCmdOfAllFldF(kSqlBeforeInsert);
    if (ResultCode result = ValidateRecordFields(kClassFilledOnInsert)) return result;
    if (ResultCode result = CardVInsertRowInDbF()) return result;
  }
  row = BlankRow();
  const ResultCode built = CardVBuildSBufLineF(row.data(), true);
  if (built || MainCard()) return built;
  if (ResultCode result = ListForm() ? CardHInsertAllLineInDbF() : kSuccess) return result;
  return Raise(kEventAfterCardInsert);
}

// Returns the number that the database has given to the record; empty before that.
std::u16string NumberOfRecord() {
  std::u16string number;
  records::Groups().record.columns.Each([&](_FldS& field) {
    if (field.Has(kAttrAutoIncrement)) number += field.Value().Text();
  });
  return number;
}

// Asks whether a copy of the record is to be added. Who has changed a record may have meant to save it, and
// who has just added it may have pressed twice.
bool IsCopyAgreed() {
  constexpr TwoLanguages kQuestionAfterAdding = {u"Cette fiche vient d'être ajoutée.\rEn ajouter une copie ?",
                                                 u"This record has just been added.\rAdd a copy of it?"};
  constexpr TwoLanguages kQuestion = {
      u"Ceci ajoute une copie avec vos modifications. La fiche elle-même reste comme avant.\rAjouter la "
      u"copie ?",
      u"This adds a copy with your changes. The record itself stays as it was.\rAdd the copy?"};
  const bool has_changed = PrgChkIfAnyChgF(nullptr, 0);
  if (!has_changed && NumberOfRecord() != records::Groups().number_added_last) return true;
  const uint32_t style = kButtonsYesNo | kIconQuestion | (has_changed ? 0 : uint32_t{kSecondButtonDefault});
  return MboxDispMBoxU(PrgGetFullNamePsz(), (has_changed ? kQuestion : kQuestionAfterAdding).Now(), style) ==
         kAnswerYes;
}

// Keeps the form as it is before an insertion, and returns to it when that fails. What the insertion itself
// puts in belongs to the new record alone: numbers that the database gives, stamps, and whatever handlers
// write.
class FormBeforeInsertion {
 public:
  FormBeforeInsertion() {
    if (!MainCard()) Keep(FormGetGInstH(Program().record_form));
    Keep(RootOfLines());
  }
  ResultCode failure() const {
    const auto failed = std::ranges::find_if(trees_, &rowsets::KeptTree::failure);
    return failed == trees_.end() ? kSuccess : failed->failure();
  }
  void Return() const {
    for (const rowsets::KeptTree& tree : trees_) Expect(tree.PutBack(), At(60));
  }

 private:
  void Keep(_GrpInstS* instance) {
    if (instance) trees_.emplace_back(*instance);
  }

  std::list<rowsets::KeptTree> trees_;
};

// Inserts what the form holds as a new record, with a row in the selection buffer. A failure is rolled back
// and told.
ResultCode SaveAsNew(RecordChange& change) {
  const HalfWrittenRecord unfinished;
  change = BeginChange(kInsert);
  const FormBeforeInsertion former;
  if (ResultCode result = former.failure()) return RollBackAndTell(kInsert, result);
  std::u16string row;
  if (ResultCode result = WriteNewRecord(row)) {
    former.Return();
    return RollBackAndTell(kInsert, result);
  }
  Expect(SboxInsLineF(Whole(row)), At(57));
  records::ReadComputedColumns();
  change.position = SboxGetCurPosUl();
  SetPendingChange(change);
  NoteSaved();
  return kSuccess;
}

ResultCode InsertRecord() {
  constexpr TwoLanguages kCopied = {u"Une copie de la fiche est ajoutée.",
                                    u"A copy of the record has been added."};
  const bool is_copy = WouldCopyRecord();
  if (is_copy && !IsCopyAgreed()) return kProgrammerRefused;
  const RecordWrite write;
  if (StartDataTransaction()) return kAlreadyShown;
  RecordChange change;
  if (ResultCode result = SaveAsNew(change)) return result;
  const ResultCode result = Complete(change, u"$RIN", AsksForConfirmation());
  if (!result) records::Groups().number_added_last = NumberOfRecord();
  // The record is read again to show what the database has put in, unless handlers have changed it since:
  // that is yet to be saved.
  if (result == kSuccess && SboxGetNbOfCardIdUl() > 0 && PrgChkIfAnyChgF(nullptr, 0) == 0)
    ReadAgain(SboxGetCurPosUl());
  if (result == kSuccess && is_copy) SbarDispTxtV(kCopied.Now());
  return result;
}

// ---- Updating

ResultCode WriteChanges(std::u16string& row) {
  if (MainCard()) {
    if (CardVChkKeyChgF() != kSuccess) return kPrimaryKeyChanged;  // the card would move the record
    if (!WillCardFindRow() && IsRecordGone()) return kBadRecord;
    if (ResultCode result = CardInstUpdateCardToDbF(MainCard(), true)) return result;
    records::ActivateSelectionBuffer();  // the card's SELECT reads the record of its current line
    if (_GrpInstS* root = RootOfLines()) rowsets::ReadGivenValues(*root);
  } else {
    if (ResultCode result = Raise(kEventBeforeCardUpdate)) return result;
    FldGrpStampAllStampableFldF(PrgGetStdVGrpNamePsz(), kStampForUpdate);
    const ResultCode result = CardVUpdateRowInDbF();
    if (result == kNotFound && IsRecordGone()) return kBadRecord;  // else only its lines would be written
    if (NotFoundIsFine(result)) return result;
  }
  row = BlankRow();
  const ResultCode built = CardVBuildSBufLineF(row.data(), false);
  if (built || MainCard()) return built;
  if (ResultCode result = ListForm() ? NotFoundIsFine(CardHUpdateAllLineInDbF()) : kSuccess) return result;
  return Raise(kEventAfterCardUpdate);
}

ResultCode SaveChanges(RecordChange& change) {
  const HalfWrittenRecord unfinished;
  change = BeginChangeOfRow(kUpdate);
  std::u16string row;
  if (ResultCode result = WriteChanges(row)) return RollBackAndTell(kUpdate, result);
  SetPendingChange(change);
  Expect(SboxChgCurLineF(Whole(row)), At(58));
  records::ReadComputedColumns();
  NoteSaved();
  if (!MainCard()) {
    FormRefreshLinesF(ListForm());
    FldGrpDispAllValF(PrgGetStdVGrpNamePsz(), FormScreenH(Program().record_form));
  }
  return kSuccess;
}

bool HasSomethingToSave() {
  const HalfWrittenRecord unfinished;
  return PrgChkIfAnyChgF(nullptr, 1) != 0;
}

bool HasGivenColumns(const records::GroupTable& table) {
  const auto is_given = [](_FldS& field) { return field.Has(kAttrNotUpdated) && !field.Has(kAttrKey); };
  return !table.columns.Where(is_given).empty();
}

// Returns whether the form may lack values that the database has put in. A main card has read them with the
// save. Without one the record is read again, but not while the save may still be lost: its lines would count
// as stored.
bool MayShowOldValues() {
  const records::StandardGroups& groups = records::Groups();
  const bool has_given_columns = HasGivenColumns(groups.record) || HasGivenColumns(groups.list);
  return has_given_columns && !MainCard() && !IsDataWorkPending() && PrgChkIfAnyChgF(nullptr, 0) == 0;
}

// Reads the record again. The user stays in his line.
void ShowRecordAgain() {
  const uint32_t line = FormGetCurLineU(ListForm());
  ShowRecordAt(SboxGetCurPosUl());
  if (line > 0) FormSelLineF(ListForm(), line, kFormWithEvents);
}

ResultCode UpdateRecord() {
  const RecordWrite write;
  if (!HasSomethingToSave()) return Tell(kUpdate, kNotFound);
  if (StartDataTransaction()) return kAlreadyShown;
  RecordChange change;
  if (ResultCode result = SaveChanges(change)) return result;
  ResultCode result = Complete(change, u"$RMO", AsksForConfirmation());
  // The save is committed first: lines that are read again could not return to unsaved.
  if (result == kSuccess && Program().record_is_stale) result = StartDataTransaction();
  if (result == kSuccess && (Program().record_is_stale || MayShowOldValues())) ShowRecordAgain();
  return result;
}

// ---- Deleting

ResultCode DeleteCard() {
  const HalfWrittenRecord unfinished;
  if (CardVChkKeyChgF() != kSuccess) return RollBackAndTell(kDelete, kPrimaryKeyChanged);
  if (IsRecordGone()) return RollBackAndTell(kDelete, kNotFound);
  ResultCode refusal = kSuccess;
  if (ResultCode result = CardInstDeleteCardFromDbF(MainCard(), &refusal, true))
    return RollBackAndTell(kDelete, result);
  return refusal ? RollBackAndTell(kDelete, refusal) : kSuccess;
}

ResultCode DeleteLinesAndRow() {
  const HalfWrittenRecord unfinished;
  ResultCode result = Raise(kEventBeforeCardDelete);
  if (!result && ListForm()) result = NotFoundIsFine(CardHDelAllLineInDbF());
  if (!result) result = ListForm() ? NotFoundIsFine(CardVDelRowInDbF()) : CardVDelRowInDbF();
  if (!result) result = Raise(kEventAfterCardDelete);
  return result ? RollBackAndTell(kDelete, result) : kSuccess;
}

ResultCode RemoveRow(const RecordChange& change, bool ask) {
  if (ResultCode result = SboxDelLineF(change.position)) return result;
  SetPendingChange(change);
  const ResultCode result = Complete(change, u"$RDE", ask);
  if (result == kUndone) return kSuccess;
  ShowRecordAt(result ? change.position : SboxGetCurPosUl());
  return result;
}

// Counts the lines that the database holds for an instance and all below it, as far as they have been read.
uint32_t CountStoredLines(_GrpInstS& instance) {
  uint32_t count = instance.line_count - instance.inserted_lines;
  if (instance.IsVertical()) count = 0;
  if (instance.HasDeletedList()) count += instance.deleted_lines;
  for (const InstanceRef& child : ChildrenOfAllLines(instance)) count += CountStoredLines(*child.Get());
  return count;
}

// Asks whether the record is to be deleted, and tells how many lines go with it: some lists show what seems
// only related to the record.
bool IsDeletionAgreed() {
  constexpr TwoLanguages kLines = {u"\rLignes supprimées avec elle : ", u"\rLines deleted with it: "};
  if (PrgTriggerEventUl(kEventGlobalText, u"$COD", nullptr) == kProgrammerRefused) return true;
  const char16_t* atom = u"???";
  Expect(AtomGetGTxtF(u"$COD", &atom), At(59));
  std::u16string question(atom);
  _GrpInstS* root = RootOfLines();
  if (const uint32_t lines = root ? CountStoredLines(*root) : 0)
    question += kLines.Now() + platform::Utf16(std::to_string(lines));
  return MboxAskYNU(question.c_str(), true) == 0;
}

// Deletes the record if the user agrees. While he reads the question, the timer may commit an earlier save,
// but nothing of a transaction that the caller has begun.
ResultCode DeleteRecord(bool own_transaction) {
  if (own_transaction && !IsDeletionAgreed()) return kProgrammerRefused;
  const RecordWrite write;
  if (!own_transaction && !IsDeletionAgreed()) return kProgrammerRefused;
  if (own_transaction && StartDataTransaction()) return kAlreadyShown;
  const RecordChange change = BeginChangeOfRow(kDelete);
  if (ResultCode result = MainCard() ? DeleteCard() : DeleteLinesAndRow()) return result;
  return RemoveRow(change, own_transaction && AsksForConfirmation());
}

// Returns whether the form holds a new record. It doesn't when the record that was to be shown is gone.
bool IsNewRecord() { return Program().record_is_missing && records::Groups().last_reading == kSuccess; }

ResultCode WriteValidRecord(uint32_t id) {
  if (id == kActInsertRecord) return InsertRecord();
  if (id == kActUpdateRecord && IsNewRecord()) return Tell(kUpdate, kNotFound);
  if (SboxGetNbOfCardIdUl() == 0) {  // the last search has found none, and may have left the former record
    if (id == kActUpdateRecord && PrgChkIfAnyChgF(nullptr, 1)) ShowFailure(u"$RNM");
    return kNotFound;
  }
  if (Program().record_is_missing && id == kActUpdateRecord && (EmptyKeyPart() || CardVChkKeyChgF()))
    return Tell(kUpdate, kPrimaryKeyChanged);
  if (Program().record_is_missing)
    return id == kActUpdateRecord ? Tell(kUpdate, kBadRecord) : Tell(kDelete, kNotFound);
  return id == kActUpdateRecord ? UpdateRecord() : DeleteRecord(id == kActDeleteRecord);
}

// Tells the user that there is nothing to undo. The box has the program's name as its title: that of the
// message's own class would blame the application.
void TellThatNothingIsPending() {
  char16_t text[kMostMessageLength + 1];
  FormatMessage(kNothingToUndoMessage, text, std::size(text), {});
  MboxDispMBoxU(PrgGetFullNamePsz(), text, kIconExclamation);
}

}  // namespace

// ---- The actions

ResultCode WriteRecord(uint32_t id) {
  if (HalfWrittenRecord::Exists()) return kProgrammerRefused;  // a handler asks for it during a save
  if (!(PrgGetBatchModeF() & kBatchKeepStatusErrors)) SbarCancelErrV();  // it may tell of an earlier success
  if (id != kActDeleteRecordInTransaction) {
    if (ResultCode result = ValidateRecord(id == kActInsertRecord ? kClassEntered : kClassAll)) return result;
  }
  const HeldMessages until_others_may_save;
  try {
    return WriteValidRecord(id);
  } catch (const std::bad_alloc&) {
    if (!IsDataWorkPending()) throw;  // nothing is written, or all is committed
    TakeBackDataWork(kOutOfMemory);
    return kOutOfMemory;
  } catch (...) {  // thrown by a host's handler
    if (IsDataWorkPending()) TakeBackDataWork(kUnknownError);
    throw;
  }
}

ResultCode UndoPendingChange() {
  // A handler can't undo a change that is not complete yet.
  if (Program().record_writes > 0) return kProgrammerRefused;
  if (IsChangePending()) {
    // What the user has typed since is dropped with the change, or is saved instead.
    const Outcome outcome = SettleChanges();
    if (outcome == Outcome::kStays) return kAlreadyShown;
    if (outcome == Outcome::kSaved) return kSuccess;
    if (IsChangePending()) return Undo(Program().pending_change);
    if (outcome == Outcome::kDropped) records::ShowStoredRecord();  // it was committed during the question
  }
  if (IsDataWorkPending()) {  // the pending work is that of a macro-command
    const RecordChange change = Program().pending_change;
    const ResultCode result = RollBack();
    if (!result) ReturnDeletedRows(change);
    SbarCancelErrV();  // the status bar still tells how many records were changed
    ShowPresentState();
    return result;
  }
  TellThatNothingIsPending();
  return kSuccess;
}

ResultCode BeginNewSearch() {
  if (ResultCode result = PrgChkBeforeCardChgF(nullptr)) return result;
  SboxEmptyV();
  FldGrpSetAllValChgStateF(PrgGetStdVGrpNamePsz(), false);
  NoteRowsRemoved();
  if (IniReadPrivateProfileIntU(nullptr, u"TriggerDbAfterReadCardAlways", 0)) Raise(kEventAfterCardRead);
  return kSuccess;
}

void PrintReport() {
  if (SboxGetNbOfCardIdUl() == 0) return;
  if (Program().has_print_group) return PrtStartStdReportWithImpV(PrgGetFullNamePsz());
  PrtStartStdReportWithQvV(PrgGetFullNamePsz());
}

void PrintCustomReport() {
  if (Program().has_print_group) PrtOpenCustomStdReportDlgV();
}

void CloseMainWindow() {
  if (HasUserInterface() && ProgramMainWindow()) platform::PostMessageW(ProgramMainWindow(), WM_CLOSE, 0, 0);
}

void ShowPresentState() {
  _PrgInstS* program = CurrentProgram();
  if (!program || !(PrgGetActionGrpL() & kPrgManagesRecords)) return;
  // What the user has typed stays: saving it writes only that, and shows the rest.
  program->record_is_stale = PrgChkIfAnyChgF(nullptr, 0);
  if (program->record_is_stale) return;
  const RecordWrite write;  // nothing commits meanwhile: the change can still be undone
  records::RefreshSelection();
  if (!Program().record_is_missing) ShowRecordAt(SboxGetCurPosUl());
}

void ReturnToUnsaved(RecordChange change) {
  SbarCancelErrV();  // the status bar still tells of the success
  if (change.operation == kNone) return ReturnDeletedRows(change);
  const RecordWrite write;
  const uint32_t shown = SboxGetCurPosUl();
  ReturnRow(change);
  if (change.operation == kInsert) CountAsNew();
  if (change.operation == kUpdate) CountAsChanged(change);
  if (change.operation == kDelete && shown > 0) MoveQuietlyTo(shown + (shown >= change.position));
  // The record was the only one, and nothing has been typed into the empty form since.
  if (change.operation == kDelete && shown == 0 && !PrgChkIfAnyChgF(nullptr, 0))
    ShowRecordAt(change.position);
  NoteRowsRemoved();
}

void ReturnLinesToUnsaved(const RecordChange& change) {
  SbarCancelErrV();
  const RecordWrite write;
  _GrpInstS* root = RootOfLines();
  if (root) rowsets::ReturnToUnsaved(*root);
  if (root && change.operation == kInsert) CountLinesAsNew(*root, change.lost_works);
}

}  // namespace actions

int64_t PrgExecRecordActionL(uint32_t id) {
  using namespace actions;
  // Saving a new record adds it, unless the form holds only a text that was typed to search by it.
  if (id == kActUpdateRecord && IsNewRecord() && PrgChkIfAnyChgF(nullptr, 1)) {
    const CurrentAction current(kActInsertRecord);
    return PrgExecRecordActionL(kActInsertRecord);
  }
  const StandardAction* action = FindStandardAction(id);
  if (!action || !action->Is(kAnswers)) return kSuccess;
  if (action->Is(kManagesRecords) && !(PrgGetActionGrpL() & kPrgManagesRecords)) return 1;
  if (IsRefused(id)) return kProtectionViolation;
  if (TellLostChange()) return kAlreadyShown;
  RaiseFocusCycle();
  return static_cast<int32_t>(action->run(0));
}

void PrgRemoveCardFromSelBufV(bool ask) {
  if (SboxGetCurPosUl() == 0) return;
  const actions::RecordWrite write;
  actions::RemoveRow(actions::BeginChangeOfRow(RecordOperation::kDelete), ask);
}
