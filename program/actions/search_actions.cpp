// Searching by the field that has the focus, and going through the records found.
#include "environment/windows/wait_cursor.h"
#include "fields/definitions/field.h"
#include "program/actions/handlers.h"
#include "program/actions/record_checks.h"
#include "program/macros/search.h"
#include "siblings/forms.h"
#include "zqkrnl/fldprop.h"
#include "zqkrnl/fldval.h"
#include "zqkrnl/ginstline.h"
#include "zqkrnl/macro.h"
#include "zqkrnl/prgaction.h"
#include "zqkrnl/sbox.h"

namespace actions {
namespace {

// Takes the sought text out of the record, whatever the search has found, since it is no change of the
// record. In an empty form it stays, to be corrected.
void SettleSoughtText(_FldS& field, const std::u16string& sought) {
  const FieldRef living(&field);
  siblings::Form* form = FormOf(field);
  if (FldIsValChgB(&field)) TakeOutOfRecord(field);  // the search has refused it
  if (Program().record_is_missing) {
    _GrpInstS* lines = form == Program().record_form ? nullptr : siblings::FormGetGInstH(form);
    if (lines && siblings::FormAppendLineF(form) != kSuccess) return;
    if (living) FldChgRawValF(nullptr, &field, sought.c_str(), false, kReasonNone);
    if (lines) GinstSetLineEmptyF(lines, true);  // it is no new line of a record
    if (living) siblings::FormMakeFldCurF(form, &field, 0, siblings::kFormSelectAll, 0);
  }
  if (living) siblings::FormDispFldF(form, &field);
}

void SelectRow(uint32_t row) {
  const WaitCursor wait;
  const ResultCode result = SboxSelLineF(row);
  if (result == kSuccess || result == kProgrammerRefused || result == ~ResultCode{0}) return;
  ShowFailure(result == kNotFound ? u"$RNF" : u"$ENF");
}

}  // namespace

void SearchByCurrentField() {
  siblings::Form* form = siblings::FormWithFocusH();
  const FieldRef field(siblings::FormCurFldH(form));
  if (!field) return ShowFailure(u"$SNE");
  // By some fields, such as long notes, nobody can search. What was typed there stays in the record, and the
  // user is only told why there is no search.
  if (!search::IsOffered(field.Get())) return MacroExecDirectSearchV(field.Get());
  // Who changes a field, goes into the list and presses a button of the record's form is asked about that
  // change, too, unless it is all that stands in an empty form.
  const bool is_change = siblings::FormIsFieldLeftB(form) &&
                         (!Program().record_is_missing || PrgChkIfAnyChgF(field.Get(), 0) != 0);
  if (MayLeaveRecord(field.Get(), true, is_change) != kSuccess || !field) return;
  const std::u16string sought(field.Get()->type == kFldRaw ? u"" : field.Get()->Value().Text());
  MacroExecDirectSearchV(field.Get());
  if (field) SettleSoughtText(*field.Get(), sought);
}

void SelectFirstRow() {
  if (SboxGetNbOfCardIdUl() > 0) SelectRow(1);
}

void SelectLastRow() {
  if (const uint32_t count = SboxGetNbOfCardIdUl()) SelectRow(count);
}

void SelectPreviousRow() {
  if (const uint32_t current = SboxGetCurPosUl(); current > 1) SelectRow(current - 1);
}

void SelectNextRow() {
  if (const uint32_t current = SboxGetCurPosUl(); current < SboxGetNbOfCardIdUl()) SelectRow(current + 1);
}

ResultCode SelectRowOfArgument(int64_t argument) {
  SelectRow(static_cast<uint16_t>(argument >> 16));
  return kSuccess;
}

}  // namespace actions
