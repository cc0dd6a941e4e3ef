// The actions of the edit menu, on the form that has the focus and on its current field.
#include "fields/definitions/group.h"
#include "fields/values/value.h"
#include "platform/desktop/desktop.h"
#include "program/actions/handlers.h"
#include "program/actions/record_checks.h"
#include "program/records/standard_groups.h"
#include "rowsets/instances/instance.h"
#include "siblings/blobs.h"
#include "siblings/forms.h"
#include "siblings/forms/typing.h"
#include "zqkrnl/ctl.h"
#include "zqkrnl/fldclassic.h"
#include "zqkrnl/fldcnv.h"
#include "zqkrnl/flddefault.h"
#include "zqkrnl/flddisp.h"
#include "zqkrnl/fldmemo.h"
#include "zqkrnl/fldprop.h"
#include "zqkrnl/fldsql.h"
#include "zqkrnl/fldval.h"
#include "zqkrnl/ginstline.h"
#include "zqkrnl/wutwindow.h"

namespace actions {
namespace {

using namespace siblings;

// What an action works on. A picture has no field, and takes the messages itself.
struct Target {
  Form* form = FormWithFocusH();
  bool is_picture = FormGetCurCtlKindU(form) == kCtlPicture;
  _FldS* field = is_picture ? nullptr : FormCurFldH(form);
  WindowHandle window = is_picture ? FormGetCurCtlWndH(form) : FormWindowH(form);
  _VsScrnS* screen = FormScreenH(form);
  std::u16string group{platform::TrimRight(platform::TextOrEmpty(FormGetGrpNamePsz(form)))};
};

// Returns whether the action works on a record that the table doesn't hold. The db forms may still be those
// of the record shown before.
bool IsNewRecord(const Target& target) {
  return target.form == Program().record_form && Program().record_is_missing;
}

void RestoreInLine(_FldS& field) {
  if (_GrpInstS* lines = field.ActiveInstance()) RestoreRowValue(*lines, field);
}

void Restore(const Target& target) {
  _FldS& field = *target.field;
  if (IsNewRecord(target)) {
    FldClearValF(&field);
    FldChgValToDefValF(target.screen, &field);
    return;
  }
  if (target.form == Program().list_form) return RestoreInLine(field);
  records::RestoreStoredDbForm(field);
  FldCnvDbValToValF(&field, true);
}

void RestoreAll(const Target& target) {
  const char16_t* group = target.group.c_str();
  if (IsNewRecord(target)) {
    FldGrpClearAllValF(group);
    FldGrpChgAllValToDefValF(group, target.screen);
    return;
  }
  const bool is_line = target.form == Program().list_form;
  KXGrp* fields = is_line ? KXGrp::FindGrpPo(group) : nullptr;
  if (fields) {
    WalkFields(*fields, kSkipOutOfLine, [](_FldS& field) {
      RestoreInLine(field);
      return kSuccess;
    });
  }
  const bool may_be_typed = is_line && FldGrpIsAnyValChgB(group);  // as in a new line
  if (target.form == Program().record_form)
    records::Groups().record.columns.Each(records::RestoreStoredDbForm);
  FldGrpCnvAllDbValToValF(group);
  if (may_be_typed) FldGrpSetAllValChgStateF(group, true);
}

// Selects the new value, so that the next key replaces it, as in a field that was reached with Tab.
void SelectNewValue(const Target& target) {
  if (FormWithFocusH() == target.form && FormCurFldH(target.form) == target.field)
    FormMakeFldCurF(target.form, target.field, 0, kFormSelectAll, 0);
}

void ChangeField(void (*change)(const Target&)) {
  const Target target;
  if (target.is_picture) platform::SendMessageW(target.window, kBlobControlSet, 0, 0);
  if (!target.field || (FormGetStyleU(target.form) & kFormReadOnlyGrid)) return;
  if (!FormCanChangeRowB(target.form)) return WutBeepV();
  FormNoteTypingV(target.form);
  change(target);
  FldShowNamesV(target.screen, target.field);
  if (FormCurFldH(target.form) == target.field) Expect(FormDispFldF(target.form, target.field), At(11));
  SelectNewValue(target);
}

// Returns whether an action may change the form. Rows of the records found are only read.
bool TakesChanges(const Target& target) {
  if (!target.form) return false;
  const bool shows_rows_found = FormGetStyleU(target.form) & kFormReadOnlyGrid;
  if (shows_rows_found) WutBeepV();
  return !shows_rows_found;
}

void ChangeForm(void (*change)(const Target&)) {
  const Target target;
  if (!TakesChanges(target) || target.group.empty()) return;
  change(target);
  FldGrpShowNamesV(target.group.c_str(), target.screen);
  Expect(FldGrpDispAllValF(target.group.c_str(), target.screen), At(13));
}

void MoveCaretHome(Form* form) {
  _FldS* field = FormCurFldH(form);
  if (field && FldIsClassicFldB(field)) FldProcessCFldChrV(form, kKeyHome);
}

}  // namespace

// ---- The current field

void ClearField() {
  ChangeField([](const Target& target) {
    const FieldRef living(target.field);
    Expect(FldClearValF(target.field), At(10));
    if (living) target.field->stored.Type();  // counts as typed: the user wants what was there to go
  });
}

void RestoreField() { ChangeField(Restore); }

void PutDefaultAnswer() {
  ChangeField([](const Target& target) { FldChgValToDefValF(target.screen, target.field); });
}

void OpenChoices() {
  const Target target;
  if (!target.field) return;
  FormNoteTypingV(target.form);
  FldOpenChoiceListDlgF(ProgramMainWindow(), target.screen, target.window, target.field);
  FldShowNamesV(target.screen, target.field);
  SelectNewValue(target);
}

void OpenMemo() {
  const Target target;
  FormNoteTypingV(target.form);
  if (target.field) FldOpenMemoEdtF(target.window, target.screen, target.field);
}

void UseClipboard(uint32_t id) {
  const Target target;
  if (!target.form) return;
  if (FormIsListB(target.form)) {
    FormClipboardF(target.form, id);
  } else if (target.field || target.is_picture || FormKindU(target.form) == kFormExtension) {
    const uint32_t message = id == kActCopy  ? platform::WM_COPY
                             : id == kActCut ? platform::WM_CUT
                                             : platform::WM_PASTE;
    platform::SendMessageW(target.window, message, 0, 0);
  }
}

// ---- The whole form

void ClearForm() {
  const Target target;
  if (!TakesChanges(target) || target.group.empty()) return;
  if (FormIsListB(target.form)) {
    FormDelAllLinesF(target.form, kDeleteLinesForDb);
  } else if ((FormKindU(target.form) & kFormKindBits) == kRecordForm) {
    const char16_t* group = target.group.c_str();
    FldGrpClearAllValF(group);
    Expect(FldGrpDispAllValF(group, target.screen), At(12));
    FldGrpSetAllValChgStateF(group, true);
    MoveCaretHome(target.form);
  }
}

void RestoreForm() { ChangeForm(RestoreAll); }

void PutDefaultAnswers() {
  ChangeForm([](const Target& target) { FldGrpChgAllValToDefValF(target.group.c_str(), target.screen); });
}

void DeleteLine() {
  const Target target;
  if (!TakesChanges(target) || !FormIsListB(target.form)) return;
  NoteTyping(target.field);
  FormDelCurLineF(target.form);
}

void InsertLine() {
  const Target target;
  if (!TakesChanges(target) || !FormIsListB(target.form)) return;
  const bool has_empty_line =
      FormGetListStateU(target.form) & kFormLinePending;  // which waits to be filled in
  if (has_empty_line) return;
  NoteTyping(target.field);
  if (FormInsLineF(target.form) != kSuccess) WutBeepV();
}

void BeginNewRecord() {
  if (PrgChkBeforeCardChgF(nullptr) != kSuccess) return;
  FormResetEditF(Program().record_form);
  if (FormIsListB(FormWithFocusH())) FormRecoverFocusF(Program().record_form);  // typing begins at the top
  records::ShowNoRecord();
  MoveCaretHome(Program().record_form);
}

}  // namespace actions
