// From a search to the record in its form:
//
//   the rows fill the selection buffer > its first line is selected > kEventRowChanged > the record is read
#include "environment/settings.h"
#include "environment/windows/wait_cursor.h"
#include "foundation/errors/messages.h"
#include "platform/desktop/desktop.h"
#include "program/records/found_records.h"
#include "program/runtime/focus_cycle.h"
#include "rowsets/sql/statements.h"
#include "siblings/database.h"
#include "siblings/forms.h"
#include "zqkrnl/act.h"
#include "zqkrnl/cardinst.h"
#include "zqkrnl/ctlinst.h"
#include "zqkrnl/err.h"
#include "zqkrnl/fldclassic.h"
#include "zqkrnl/fldcnv.h"
#include "zqkrnl/flddisp.h"
#include "zqkrnl/fldprop.h"
#include "zqkrnl/fldsql.h"
#include "zqkrnl/fldval.h"
#include "zqkrnl/ginstdb.h"
#include "zqkrnl/ginstline.h"
#include "zqkrnl/prgaction.h"
#include "zqkrnl/sbar.h"
#include "zqkrnl/sbox.h"

using namespace records;
using namespace siblings;

namespace {

constexpr uint32_t kNoCurrentLine = Place(Module::CARDMAIN, 30), kNotDrawn = Place(Module::CARDMAIN, 31),
                   kNotEmptied = Place(Module::CARDMAIN, 32),
                   kFirstLineNotSelected = Place(Module::CARDV, 30),
                   kSearchNotClosed = Place(Module::CARDV, 31), kListNotBound = Place(Module::CARDV, 32);

// CardVSaveKeyV runs only once the card has been read: it clears record_is_missing and replaces
// the key that later statements bind. After a failure ShowNoRecord sets that flag instead, so the
// former key is not taken for that of a half-read card.
ResultCode ReadMainCard(_CardInstS* card) {
  if (ResultCode result = CardInstReadCardFromDbF(card, false, true)) {
    ShowNoRecord();
    return result;
  }
  CardVSaveKeyV();
  PrgEndDataTransactionV(false);
  return kSuccess;
}

// A handler of kEventBeforeCardRead that answers anything but 0 takes the place of the whole
// reading: neither the row nor the lines are read here, and kEventAfterCardRead is not raised.
ResultCode ReadRowAndLines() {
  if (PrgTriggerEventUl(kEventBeforeCardRead, Program().record_form, nullptr)) {
    // The handler has filled the fields itself, and with that only their screen forms.
    Groups().record.keys.Each([](_FldS& key) { FldExCnvValToDbValF(&key, false, false); });
    // Must follow the conversion, since it saves the db forms of the key fields and not their
    // screen forms.
    CardVSaveKeyV();
    return kSuccess;
  }
  // The row is compared with the database once its lines have been read, so that both belong to
  // the same state of the record. If somebody has changed the row meanwhile, both are read again.
  // The limit ends this for a row that keeps changing: if kMostReadings were 3, the third reading
  // would be kept without a comparison.
  ResultCode result = kSuccess;
  int readings = 0;
  do {
    result = CardVReadRowFromDbF();
    if (!result) result = CardVDispRowF();
  } while (!result && ++readings < siblings::kMostReadings && !IsRowAsRead());
  if (result) {
    ShowNoRecord();  // rather than a part of the record
    return result;
  }
  PrgTriggerEventUl(kEventAfterCardRead, Program().record_form, nullptr);
  return kSuccess;
}

// ExpectRow comes before the conversion and TakeFetchedRow after it, with the group looked up
// afresh so that no pointer from before the conversion is used. The fields are displayed even if a
// conversion has failed, but then the lines are not read, and the failure is returned.
ResultCode ShowFetchedRow() {
  const char16_t* group = PrgGetStdVGrpNamePsz();
  if (KXGrp* fields = KXGrp::FindGrpPo(group)) rowsets::ExpectRow(*fields);
  const ResultCode result = FldGrpCnvAllDbValToValF(group);
  if (KXGrp* fields = KXGrp::FindGrpPo(group)) rowsets::TakeFetchedRow(*fields);
  FldGrpExecAllJoinV(group, FormScreenH(Program().record_form), false);
  FldGrpSetAllStateToOldStateV(group);
  if (_VsScrnS* screen = FormScreenH(Program().record_form))
    Expect(FldGrpDispAllValF(group, screen), kNotDrawn);
  return result ? result : ReadLines();
}

// An exception may leave the form half filled. It is emptied before the exception goes on, which
// also sets record_is_missing.
ResultCode ReadRecord() {
  try {
    return Program().main_card ? ReadMainCard(Program().main_card) : ReadRowAndLines();
  } catch (...) {  // thrown for lack of memory, or by a handler
    ShowNoRecord();
    throw;
  }
}

// Returns whether the selection buffer shows what has been read. Others may have changed the record since it
// was found.
bool IsListedAsRead() {
  // Blanks at either end do not count as a difference, since list and form may pad or justify the
  // same value differently.
  const auto bare = [](std::u16string_view text) { return TrimLeft(TrimRight(text)); };
  ActivateSelectionBuffer();
  for (_FldS& listed : FieldsOf(KXGrp::FindGrpPo(PrgGetStdLstGrpNamePsz()))) {
    // Fields of other tables, fields without a namesake in the record group and values that are
    // not text are passed over. They never make the line count as outdated.
    const _FldS* read = FldIsPartOfMainTblB(&listed) ? FindNamesake(PrgGetStdVGrpNamePsz(), listed) : nullptr;
    if (!read || read->Value().content != Content::kText || listed.Value().content != Content::kText)
      continue;
    // The list field may be shorter than that of the record, so only as much as fits is compared.
    // With a value_size of 4, "New York" is cut to "New " and trimmed to "New", which equals a
    // listed "New ".
    const std::u16string_view text = bare(read->Value().Text());
    if (bare(text.substr(0, listed.value_size)) != bare(listed.Value().Text())) return false;
  }
  return true;
}

ResultCode Fill(_FVSqlS* cursor, uint32_t& count) {
  // Leaves `count` as it is, so callers set it to 0 beforehand.
  if (!CardVGetSelectInSBufPsz()) return kBadHandle;
  SboxEmptyV();
  const ResultCode result = SboxFillFromCursorF(cursor, CurrentSettings().most_rows, &count);
  // After a failure nobody selects a line, and the current one would not be the record shown.
  if (result) SboxEmptyV();
  if (!result) ++Groups().searches;
  return result;
}

void TellThatNothingIsFound(bool takes_patterns) {
  constexpr TwoLanguages
      kText = {u"Aucune fiche n'a été trouvée. Majuscules et accents comptent.",
               u"No record has been found. Capital letters count."},
      kWithPattern = {
          u"Aucune fiche n'a été trouvée. Majuscules et accents comptent, et % remplace tout texte.",
          u"No record has been found. Capital letters count, and % stands for any text."};
  SbarDispErrV((takes_patterns ? kWithPattern : kText).Now());
}

void TellThatItIsGone() {
  const char16_t* text = nullptr;
  if (ErrGetTxtF(u"$RNF", &text) == kSuccess) SbarDispErrV(text);
}

}  // namespace

void records::SelectForUser() {
  Form* form = FormWithFocusH();
  // Does nothing while the user is in a list form or in a window of another form, because setting
  // the focus to a control would take him away from there.
  if (!form || FormIsListB(form) || FormOfWndH(platform::GetFocus()) != form) return;
  if (_CtlInstS* control = FormGetCurCtlInstH(form)) {
    CtlSetFocusToCtlF(control, true, 0);
  } else {
    FldSetSelRegionV(form);
  }
}

// Sets record_is_missing before anything is emptied. A main card is emptied by its own function,
// and the steps after that branch are for the standard forms alone.
void records::ShowNoRecord() {
  if (_PrgInstS* program = CurrentProgram()) {
    program->record_is_missing = true;
    program->typing = {};
  }
  Groups().last_reading = kSuccess;  // a new record may begin
  if (Program().main_card) {
    Expect(CardInstEmptyCardF(Program().main_card, true), kNotEmptied);
    return;
  }
  FormDelAllLinesF(Program().list_form, kDropLines);
  // Lines that the user has deleted, or whose key he has typed over, belong to the former record, too: a
  // refill forgets them.
  FormBeginFillF(Program().list_form);
  FormRefreshLinesF(Program().list_form);
  const char16_t* group = PrgGetStdVGrpNamePsz();
  FldGrpClearAllValF(group);
  if (_VsScrnS* screen = FormScreenH(Program().record_form))
    Expect(FldGrpDispAllValF(group, screen), kNotDrawn);
  // Comes after the clearing, so that the emptied fields do not count as changes by the user.
  FldGrpSetAllValChgStateF(group, false);
}

void records::ShowStoredRecord() {
  // CardReadOnRecChgF reports an internal error when no line is current, so that case is caught
  // here and ends in an empty form.
  if (Program().record_is_missing || SboxGetCurPosUl() == 0) return ShowNoRecord();
  CardReadOnRecChgF();
}

// Reads the record of the selection buffer's current line, then brings the actions, the list line
// and the title into accord with it. The selection group must hold that line first, since it names
// the record to read.
ResultCode CardReadOnRecChgF() {
  if (SboxGetCurPosUl() == 0) ReportAndBreak(kBadPosition, kNoCurrentLine);
  ActivateSelectionBuffer();
  // A line with nothing but default values names no record. It counts as a success, and neither
  // the form nor last_reading is touched.
  if (FldGrpHasOnlyDefValB(PrgGetStdLstGrpNamePsz())) return kSuccess;
  // What a record action has just written can still be undone while its record is shown.
  if (Program().record_writes == 0) PrgStartDataTransactionV();
  RaiseFocusCycle();
  const ResultCode result = ReadRecord();
  // Must follow ReadRecord: on a failure ShowNoRecord sets last_reading to kSuccess, and this puts
  // the real result back.
  Groups().last_reading = result;
  if (_PrgInstS* program = CurrentProgram()) program->record_is_stale = false;
  if (SboxGetNbOfCardIdUl() > 0) {
    ActCatEnableAllActionV(kActCategoryCardInDb);
  } else {
    ActCatDisableAllActionV(kActCategoryCardInDb);
  }
  if (result == kSuccess && !IsListedAsRead()) RefreshCurrentLine();
  SboxRefreshWndV();
  PrgUpdateSBoxTitleV();
  if (result == kNotFound) TellThatItIsGone();
  if (result == kSuccess) SelectForUser();
  return result;
}

ResultCode CardVDispRowF() {
  const WaitCursor hourglass;
  const ResultCode result = SboxGetNbOfCardIdUl() > 0 ? ShowFetchedRow() : kSuccess;
  Form* form = Program().record_form;
  // The focus moves only if the list form has no lines, so a user working in the lines of a record
  // is not pulled out of them.
  if (FormWithFocusH() != form && FormGetLineCountU(Program().list_form) == 0 && FormCanTakeFocusB(form))
    FormSetFocusF(form);
  return result;
}

uint32_t CardVFillSBufF(_FVSqlS* cursor) {
  uint32_t count = 0;
  Fill(cursor, count);
  return count;
}

int32_t CardVFillSBufWithSqlHndL(_FVSqlS* cursor) { return ShowFoundRecords(cursor, false); }

int32_t records::ShowFoundRecords(_FVSqlS* cursor, bool takes_patterns) {
  uint32_t count = 0;
  const ResultCode filled = Fill(cursor, count);
  // Selecting the line leads to kEventRowChanged and so to the reading of the first record. If the
  // selection fails, the caller gets 0, although the buffer holds rows.
  if (count > 0) return Checked(SboxSelLineF(1), kFirstLineNotSelected) ? 0 : static_cast<int32_t>(count);
  ShowNoRecord();
  ActCatDisableAllActionV(kActCategoryCardInDb);
  PrgUpdateSBoxTitleV();
  // After a failed fill an empty buffer does not prove that no record matches, so the message is
  // left out.
  if (filled == kSuccess) TellThatNothingIsFound(takes_patterns);
  // With this setting, handlers of kEventAfterCardRead are also called for the empty form. It is
  // off by default.
  if (IniReadPrivateProfileIntU(nullptr, u"TriggerDbAfterReadCardAlways", 0))
    PrgTriggerEventUl(kEventAfterCardRead, Program().record_form, nullptr);
  return 0;
}

// Returns the number of rows found, or 0 if there is no text or it cannot be opened; the form then
// stays as it was. The event comes first, even for a null text.
int32_t CardVFillSBufWithSqlCmdL(const char16_t* text) {
  PrgTriggerEventUl(kEventBeforeSelection, text, nullptr);
  _FVSqlS* cursor = nullptr;
  const SearchWithinList* list = Groups().search_within;
  if (!text || OpenOnData(list ? list->Narrowed(text) : text, cursor)) return 0;
  // If the keys of the list searched within cannot be bound, the cursor is not run, and buffer and
  // form keep their content. The cursor is closed in either case.
  const int32_t count =
      list && Checked(list->BindKeys(cursor), kListNotBound) ? 0 : CardVFillSBufWithSqlHndL(cursor);
  Checked(DbCloseF(cursor), kSearchNotClosed);
  return count;
}
