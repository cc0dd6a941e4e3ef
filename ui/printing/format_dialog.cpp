// The dialog in which the user arranges the print group. Its fields stand at the positions 10, 20, 30 ...;
// the user counts them 1, 2, 3, and the list from 0.
#include "environment/windows/dialog_base.h"
#include "fields/definitions/field.h"
#include "foundation/errors/internal_error.h"
#include "program/runtime/instance.h"
#include "resources/printing.h"
#include "ui/printing/control_messages.h"
#include "ui/printing/rows.h"
#include "zqkrnl/fldprop.h"
#include "zqkrnl/prtdialog.h"
#include "zqkrnl/tasks.h"

using namespace platform;
using namespace printing;

namespace {

constexpr uint32_t kNoFields = Place(Module::PRTDLGF, 1), kNotRenumbered = Place(Module::PRTDLGF, 2),
                   kNotMoved = Place(Module::PRTDLGF, 3), kNotSized = Place(Module::PRTDLGF, 4),
                   kNotHidden = Place(Module::PRTDLGF, 5);
constexpr uint32_t kPositionStep = 10, kMostTitle = 80;

InstanceTable<FieldRef> edited_fields;

uint32_t NumberOf(const _FldS& field) { return field.position / kPositionStep; }

void ShowNumber(WindowHandle dialog, int32_t id, uint32_t number) {
  SetDlgItemTextW(dialog, id, Decimal(number).c_str());
}

void FillList(WindowHandle dialog) {
  const char16_t* group = PrgGetStdPGrpNamePsz();
  Expect(FldGrpRenumAllFldLogPosF(group), kNotRenumbered);
  const Handle list = GetDlgItem(dialog, kReportFields);
  Send(list, LB_RESETCONTENT);
  for (const _FldS* field = FldGrpFindNFldH(group, 1); field; field = field->NextInGroup())
    Send(list, LB_ADDSTRING, 0, std::u16string(field->Text(kPromptText)).c_str());
}

void Show(WindowHandle dialog, _FldS* field) {
  *edited_fields.Current() = FieldRef(field);
  if (!field) return;
  Send(GetDlgItem(dialog, kReportFields), LB_SETCURSEL, int64_t{NumberOf(*field)} - 1);
  std::u16string title;
  for (const char16_t character : TrimRight(field->Text(kPromptText).substr(0, kMostTitle)))
    title.append(character == u'&' ? 2 : 1, character);  // a single "&" would mark a key
  SetDlgItemTextW(dialog, kReportFieldTitle, title.c_str());
  ShowNumber(dialog, kReportPosition, NumberOf(*field));
  ShowNumber(dialog, kReportPresentPosition, NumberOf(*field));
  ShowNumber(dialog, kReportLength, FldGetValDispSizeU(field));
  ShowNumber(dialog, kReportMostLength, FldGetMaxValSizeU(field));
  ShowNumber(dialog, kReportLineLength, LayOut(PrgGetStdPGrpNamePsz()).columns);
  CheckDlgButton(dialog, kReportIncluded, FldIsVisibleB(field));
}

void ApplyShownValues(WindowHandle dialog) {
  _FldS* field = edited_fields.Current()->Get();
  if (!field) return;
  Expect(FldSetValDispSizeF(field, GetDlgItemInt(dialog, kReportLength, nullptr, false)), kNotSized);
  Expect(FldChgUserVisibleFlagF(field, IsDlgButtonChecked(dialog, kReportIncluded)), kNotHidden);

  bool is_number = false;
  const uint32_t typed = GetDlgItemInt(dialog, kReportPosition, &is_number, false);
  const uint32_t number = std::clamp(typed, 1u, FldGrpGetNbOfFldU(field->GroupName()) + 1);
  if (!is_number || number == NumberOf(*field)) return;
  Expect(FldChgFldLogPosF(field, number * kPositionStep - 1),
         kNotMoved);  // just before the field that stands there now
  FillList(dialog);
}

void ShowSelectedField(WindowHandle dialog) {
  const int64_t row = Send(GetDlgItem(dialog, kReportFields), LB_GETCURSEL);
  if (row < 0) return;
  const FieldRef chosen(FldGrpFindNFldH(PrgGetStdPGrpNamePsz(), static_cast<uint32_t>(row) + 1));
  ApplyShownValues(dialog);
  Show(dialog, chosen.Get());
}

void Close(WindowHandle dialog, int32_t answer) {
  if (answer == IDOK) ApplyShownValues(dialog);
  *edited_fields.Current() = {};  // the list still tells that it loses the focus
  EndDialog(dialog, answer);
}

// Keeps the print group as the dialog has found it, for Cancel: the dialog changes each field as soon as the
// user goes on to another.
class FormerFormat {
 public:
  FormerFormat() {
    for (_FldS* field = FldGrpFindNFldH(PrgGetStdPGrpNamePsz(), 1); field; field = field->NextInGroup())
      columns_.push_back({FieldRef(field), FldGetValDispSizeU(field), FldIsVisibleB(field)});
  }
  void Restore() const {
    uint32_t position = FldGrpGetNbOfFldU(PrgGetStdPGrpNamePsz()) * kPositionStep;
    for (const Column& column : columns_) {
      if (!column.field) continue;
      Expect(FldSetValDispSizeF(column.field.Get(), column.length), kNotSized);
      Expect(FldChgUserVisibleFlagF(column.field.Get(), column.is_included), kNotHidden);
      Expect(FldChgFldLogPosF(column.field.Get(), position += kPositionStep),
             kNotMoved);  // after all others
    }
    Expect(FldGrpRenumAllFldLogPosF(PrgGetStdPGrpNamePsz()), kNotRenumbered);
  }

 private:
  struct Column {
    FieldRef field;
    uint32_t length;
    bool is_included;
  };
  std::vector<Column> columns_;
};

}  // namespace

ResultCode PrtDlgfInitTaskF(uint32_t instance) { return edited_fields.Make(instance); }

int64_t PrtProcessSelectColDlgMsgB(WindowHandle dialog, uint32_t message, uint64_t wparam, int64_t) {
  if (!edited_fields.Current()) return false;
  if (message == WM_INITDIALOG) {
    FillList(dialog);
    Show(dialog, FldGrpFindNFldH(PrgGetStdPGrpNamePsz(), 1));
    return true;
  }
  if (message != WM_COMMAND) return false;
  const auto id = static_cast<int32_t>(LowWord(wparam));
  if (id == IDOK || id == IDCANCEL) Close(dialog, id);
  if (id == kReportIncluded) ToggleCheckBox(dialog, id);
  if (id == kReportFields && *edited_fields.Current()) ShowSelectedField(dialog);
  return true;
}

void PrtOpenCustomStdReportDlgV() {
  if (!FldGrpFindNFldH(PrgGetStdPGrpNamePsz(), 1)) return ReportAndBreak(kNotFound, kNoFields);
  const FormerFormat former;
  if (ShowDialog(kReportFormatDialog, ProgramMainWindow(), PrtProcessSelectColDlgMsgB) != IDOK)
    former.Restore();
}
