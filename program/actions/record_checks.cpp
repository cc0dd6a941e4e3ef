// Questions about the record shown: is it valid, is it still there, has it changed, may it be left.
#include "program/actions/record_checks.h"

#include "fields/definitions/field.h"
#include "platform/desktop/desktop.h"
#include "program/actions/handlers.h"
#include "program/macros/search.h"
#include "program/records/standard_groups.h"
#include "program/runtime/transactions.h"
#include "rowsets/instances/instance.h"
#include "siblings/database.h"
#include "siblings/forms.h"
#include "zqkrnl/act.h"
#include "zqkrnl/atom.h"
#include "zqkrnl/cardinst.h"
#include "zqkrnl/cardstd.h"
#include "zqkrnl/env.h"
#include "zqkrnl/flddefault.h"
#include "zqkrnl/fldmemo.h"
#include "zqkrnl/fldprop.h"
#include "zqkrnl/fldsql.h"
#include "zqkrnl/fldval.h"
#include "zqkrnl/fldvalid.h"
#include "zqkrnl/ginst.h"
#include "zqkrnl/ginstline.h"
#include "zqkrnl/ginstmod.h"
#include "zqkrnl/mbox.h"
#include "zqkrnl/sbar.h"
#include "zqkrnl/sbox.h"

namespace actions {
namespace {

using namespace siblings;

// ---- Validation

ResultCode Refuse(_FldS* field, ResultCode code) {
  const FieldRef failed(FldValidHndH(field));
  FormResetEditF(Program().record_form);
  if (failed) FormMakeFldCurF(Program().record_form, failed.Get(), 0, kFormSelectAll, 0);
  return code == kAlreadyShown ? code : kInvalidValue;
}

ResultCode ValidateListForm() {
  Form* list = Program().list_form;
  if (FormGetLineCountU(list) == 0 || (FormGetListStateU(list) & kFormListReadOnly)) return kSuccess;
  return FormValidLinesF(list) == kSuccess ? kSuccess : kAlreadyShown;
}

ResultCode ValidateCardChildren() {
  if (!Program().main_card) return kSuccess;
  _GrpInstS* root = CardInstGetRootGInstH(Program().main_card);
  for (uint32_t id = 0; GinstValidHndH(root) && id < GinstGetChildCountU(root); ++id) {
    _GrpInstS* child = GinstGetChildGInstH(root, id, 0, false, false);
    if (!child || platform::EqualNoCase(NameOf(GinstGetGrpNamePsz(child)), NameOf(PrgGetStdHGrpNamePsz())))
      continue;
    _FldS* field = nullptr;
    ResultCode code = kSuccess;
    const ResultCode result = GinstValidActiveLineF(child, true, true, &field, &code);
    if (result || code) return Refuse(field, result ? result : code);
  }
  return kSuccess;
}

// ---- Leaving a changed record

// The answers to kEventLeaveChangedRecord.
enum Leaving : uint64_t { kAsk, kInsert, kUpdate, kDiscard, kStay };

bool HaveLinesChanged() {
  if (Program().main_card) return GinstIsChildModifiedB(CardInstGetRootGInstH(Program().main_card), true);
  return Program().list_form && GinstGetGInstStateU(FormGetGInstH(Program().list_form)) != 0;
}

// Returns whether the record has changes. With `is_to_be_saved` all that a save writes count, else only those
// that the user is asked about. Default answers and the results of joins are saved without a question.
bool HasRecordChanged(bool is_to_be_saved) {
  const char16_t* group = PrgGetStdVGrpNamePsz();
  if (is_to_be_saved) return FldGrpIsAnyValChgB(group);
  for (const _FldS& field : FieldsOf(KXGrp::FindGrpPo(group), kSkipOutOfLine))
    if (IsChangedByUser(field)) return true;
  return false;
}

// Returns whether a field is one of the record's form, of its list, or of another group of the card.
bool BelongsToRecord(_FldS* field) {
  const KXGrp* group = FldGetGrpH(field);
  _GrpInstS* instance = group ? group->GetActiveGInstH() : nullptr;
  while (instance && GinstGetFatherGInstH(instance)) instance = GinstGetFatherGInstH(instance);
  return instance &&
         (instance == FormGetGInstH(Program().record_form) || instance == FormGetGInstH(Program().list_form));
}

bool MaySave(Leaving saving) {
  return !ActIsDeniedB(saving == kInsert ? kActInsertRecord : kActUpdateRecord);
}

// Returns whether a save inserts or updates the record. One that waits for its number from the database is
// new, too.
Leaving WayToSave() {
  const bool is_new = Program().record_is_missing || CardVChkKeyChgF() == kPrimaryKeyChanged ||
                      (EmptyKeyPart() && FldIsAutoIncrementB(EmptyKeyPart()));
  return is_new ? kInsert : kUpdate;
}

Leaving AskUser(Leaving saving, bool is_search) {
  constexpr uint32_t kMostLength = 15;
  char16_t kind[kMostLength + 1];
  IniReadPrivateProfileStrI(nullptr, u"LOSECARDMSG", u"2", kind, kMostLength);
  const char16_t* question = nullptr;
  AtomGetGTxtF(u"$FCH2", &question);
  if (platform::TextOrEmpty(kind) == u"1" || !question || !*question)
    return MboxAskWithAtomU(u"$FCH") == 0 ? kStay : kDiscard;

  uint32_t style = kButtonsYesNoCancel | kIconQuestion;
  if (is_search) {  // what he looks for may be what he has typed over the record
    style |= kThirdButtonDefault;
    if (const char16_t* of_search = nullptr; AtomGetGTxtF(u"$FCH3", &of_search) == kSuccess && of_search)
      question = of_search;
  }
  const uint32_t answer = MboxDispMBoxU(PrgGetFullNamePsz(), question, style);
  if (answer == kAnswerYes) return saving;
  if (answer == kAnswerNo) return kDiscard;
  if (answer != kAnswerCancel) ReportAndBreak(At(40), u"Answer=%u", {answer});
  return kStay;
}

Leaving TellThatRightHasEnded() {
  constexpr TwoLanguages kText = {
      u"Vous n'avez plus le droit d'enregistrer cette fiche. La quitter et perdre ce que vous avez tapé ?",
      u"You no longer have the right to save this record. Leave it and lose what you have typed?"};
  const uint32_t answer = MboxDispMBoxU(PrgGetFullNamePsz(), kText.Now(),
                                        kButtonsYesNo | kSecondButtonDefault | kIconExclamation);
  return answer == kAnswerYes ? kDiscard : kStay;
}

// Notes, until the end of the scope, that the user is being asked. A handler may throw meanwhile, and may end
// the data instance.
class OpenQuestion {
 public:
  explicit OpenQuestion(_PrgInstS& program) { program.asks_about_changes = true; }
  ~OpenQuestion() {
    if (_PrgInstS* program = CurrentProgram()) program->asks_about_changes = false;
  }
  OpenQuestion(const OpenQuestion&) = delete;
};

// Lets a handler, or else the user, decide what becomes of the changes. A session that ends while the
// question is open gets kStay: the answer to that question decides.
Leaving Decide(Leaving saving, bool is_search) {
  _PrgInstS* program = CurrentProgram();
  if (!program || program->asks_about_changes) return kStay;
  const OpenQuestion question(*program);
  auto leaving = Leaving{PrgTriggerEventUl(kEventLeaveChangedRecord, nullptr, EventNumber(saving))};
  if (leaving == kAsk) leaving = MaySave(saving) ? AskUser(saving, is_search) : TellThatRightHasEnded();
  if (leaving > kStay) ReportAndBreak(At(41), u"Op=%u", {static_cast<uint32_t>(leaving)});
  return leaving;
}

bool Save(Leaving saving) {
  if (saving == kUpdate) return PrgExecRecordActionL(kActUpdateRecord) == kSuccess;
  const CurrentAction current(kActInsertRecord);
  return PrgExecRecordActionL(kActInsertRecord) == kSuccess;
}

// A text that has been typed to search by it is no part of the record: until the end of the scope its field
// holds what the record has there. One that may be a change, too, stays in the record, to be asked about.
class SoughtText {
 public:
  explicit SoughtText(_FldS* field, bool may_be_change = false) : field_(FldValidHndH(field)) {
    if (!field_) return;
    state_ = field->state;
    value_.assign(field->Value().Bytes().begin(), field->Value().Bytes().end());
    if (!may_be_change) TakeOutOfRecord(*field);
    is_owed_ = FldIsValChgB(field);
  }
  ~SoughtText() {
    _FldS* field = field_.Get();
    if (!field || field->Value().Bytes().size() != value_.size()) return;
    if (FldIsValChgB(field) && !is_owed_) return;  // the record's value was lost in the database
    // A sought text that equals the record's value is sought as the row holds it.
    const bool is_of_record = std::ranges::equal(value_, field->Value().Bytes());
    if (!is_of_record) std::ranges::copy(value_, static_cast<uint8_t*>(field->NewValue().data));
    field->state = state_;
    if (!is_of_record && !Program().record_is_missing) FldSetValChgStateF(field, true);
  }
  SoughtText(const SoughtText&) = delete;

 private:
  const FieldRef field_;
  uint32_t state_ = 0;
  std::vector<uint8_t> value_;
  bool is_owed_ = false;  // what the record has there is yet to be saved
};

_FldS* FirstKeyField() { return FldGrpGetNPrimKeyFldH(PrgGetStdVGrpNamePsz(), 1); }

// Gives the record back the number that the database has given it. If another one stands there, it has been
// typed to search by it.
void TakeOutSoughtNumber() {
  if (Program().record_is_missing || !CardIsDbmsAutoIncB()) return;
  for (_FldS* key = FirstKeyField(); key; key = FldGrpGetNextPrimKeyFldH(key)) {
    if (!FldIsAutoIncrementB(key) || !IsChangedByUser(*key) || FldIsValNullB(key)) continue;
    TakeOutOfRecord(*key);
    FormDispFldF(Program().record_form, key);
  }
}

std::u16string TextOf(ResultCode (*get)(_FldS*, const char16_t**), _FldS* field) {
  const char16_t* text = nullptr;
  get(field, &text);
  return std::u16string(platform::TrimRight(platform::TextOrEmpty(text)));
}

}  // namespace

ResultCode ValidateRecordFields(uint32_t field_class) {
  Form* form = Program().record_form;
  _FldS* field = nullptr;
  uint32_t made_visible = 0;
  ResultCode result = FldGrpExValidAllValF(PrgGetStdVGrpNamePsz(), field_class, true, true, FormScreenH(form),
                                           FormWindowH(form), &field, &made_visible);
  if (result) result = Refuse(field, result);
  if (made_visible && ProgramMainWindow())
    platform::SendMessageW(ProgramMainWindow(), FLDM_VISIBILITYCHANGED, 0, 0);
  return result;
}

ResultCode ValidateRecord(uint32_t field_class) {
  if (ResultCode result = ValidateRecordFields(field_class)) return result;
  if (ResultCode result = ValidateListForm()) return result;
  return ValidateCardChildren();
}

_FldS* EmptyKeyPart() {
  _FldS* key = FirstKeyField();
  while (key && !FldIsValNullB(key)) key = FldGrpGetNextPrimKeyFldH(key);
  return key;
}

bool WouldCopyRecord() {
  if (Program().record_is_missing || SboxGetCurPosUl() == 0 || !CardIsDbmsAutoIncB()) return false;
  _FldS* key = FirstKeyField();
  while (key && !FldIsAutoIncrementB(key)) key = FldGrpGetNextPrimKeyFldH(key);
  return key && CardVChkKeyChgF() == kSuccess;
}

bool IsRecordGone() {
  _FldS* first = FirstKeyField();
  if (!first || EmptyKeyPart()) return false;
  std::u16string text = u"SELECT 1 FROM " + search::TableOf(first);
  for (_FldS* key = first; key; key = FldGrpGetNextPrimKeyFldH(key)) {
    text += (key == first ? u" WHERE " : u" AND ") + search::ColumnOf(key);
    text += u"=:" + TextOf(FldGetGrpNameF, key) + u"." + TextOf(FldGetNameF, key);
  }
  _DbConnectS* own = FldGetGrpConnectionH(first);
  DbCursor row;
  DbText<1> one;
  // An application with statements of its own may have no such table. That says nothing of the record.
  if (row.Open(own ? own : DbDataConnH(), text.c_str(), kReportNever) || row.Define(1, one) || DbExecF(row))
    return false;
  return DbFetchF(row) == kNotFound;
}

Form* FormOf(const _FldS& field) {
  Form* list = Program().list_form;
  return list && field.ActiveInstance() == FormGetGInstH(list) ? list : Program().record_form;
}

void TakeOutOfRecord(_FldS& field) {
  if (FormOf(field) == Program().record_form) return records::RestoreStoredValue(field);
  if (_GrpInstS* lines = field.ActiveInstance()) RestoreField(*lines, field);
}

Outcome SettleChanges(bool is_search) {
  if (!(PrgGetBatchModeF() & kBatchKeepStatusErrors)) SbarCancelErrV();
  if (TellLostChange()) return Outcome::kStays;
  TakeOutSoughtNumber();
  if (PrgChkIfAnyChgF(nullptr, 0) == 0) return Outcome::kNothingChanged;
  const Leaving saving = WayToSave();
  // A user who may not save this was told so while he typed, and is not asked now.
  if (!MaySave(saving) && !Program().typing.could_be_saved) return Outcome::kNothingChanged;
  const Leaving leaving = Decide(saving, is_search);
  if (leaving == kInsert || leaving == kUpdate)
    return Save(leaving) && PrgChkIfAnyChgF(nullptr, 0) == 0 ? Outcome::kSaved : Outcome::kStays;
  return leaving == kStay ? Outcome::kStays : Outcome::kDropped;
}

void NoteTyping(_FldS* field) {
  _PrgInstS* program = CurrentProgram();
  const bool manages_records = PrgGetActionGrpL() & kPrgManagesRecords;
  if (!program || program->typing.is_told_in_vain || !manages_records || !BelongsToRecord(field)) return;
  const bool may_save_any = MaySave(kInsert) && MaySave(kUpdate);
  const Leaving saving = may_save_any ? kUpdate : WayToSave();
  if (MaySave(saving)) {
    program->typing.could_be_saved = true;
    return;
  }
  // The user may fill this one field only to search by it.
  if (saving == kInsert && PrgChkIfAnyChgF(field, 0) == 0) return;
  constexpr TwoLanguages kText = {
      u"Vous n'avez pas le droit d'enregistrer ceci. Ce que vous tapez ne sert qu'à chercher.",
      u"You don't have the right to save this. What you type serves only to search."};
  SbarDispErrV(kText.Now());
  program->typing.is_told_in_vain = true;
}

}  // namespace actions

uint32_t PrgChkIfAnyChgF(_FldS* except, uint64_t argument) {
  if (!(PrgGetActionGrpL() & (kPrgMayInsert | kPrgMayUpdate | kPrgMayDelete))) return 0;
  const actions::SoughtText sought(except);
  const uint32_t count =
      actions::HaveLinesChanged() + (actions::HasRecordChanged(argument) || IsPendingChangeLost());
  return static_cast<uint32_t>(
      PrgTriggerEventUl(kEventChangeCheck, EventNumber(count), EventNumber(argument)));
}

ResultCode actions::MayLeaveRecord(_FldS* except, bool is_search, bool may_be_change) {
  if (HalfWrittenRecord::Exists()) return kAlreadyShown;
  if (FldCloseMemoF() != kSuccess) return kAlreadyShown;  // what was typed there is a change, too
  const FieldRef field(FldValidHndH(except));
  auto outcome = Outcome::kNothingChanged;
  {
    const SoughtText sought(except, may_be_change);
    outcome = SettleChanges(is_search);
    // An earlier save is committed now: if that fails, only the record's form can bring it back.
    const bool is_within_action = Program().record_writes > 0;
    if (outcome != Outcome::kStays && !is_within_action && StartDataTransaction() != kSuccess)
      outcome = Outcome::kStays;
    if (outcome == Outcome::kDropped) {
      records::ShowStoredRecord();
      SbarCancelErrV();  // whoever leaves a record need not know that it is gone
    }
  }
  if (field && outcome != Outcome::kNothingChanged) FormDispFldF(FormOf(*field.Get()), field.Get());
  return outcome == Outcome::kStays ? kAlreadyShown : kSuccess;
}

ResultCode PrgChkBeforeCardChgF(_FldS* except) { return actions::MayLeaveRecord(except, false); }
