// The dialog in which the user chooses the printer, and what the print dialog shares with it.
#include "environment/windows/dialog_base.h"
#include "foundation/errors/internal_error.h"
#include "program/runtime/instance.h"
#include "resources/printing.h"
#include "ui/printing/control_messages.h"
#include "ui/printing/printers.h"
#include "zqkrnl/err.h"

using namespace platform;
using namespace printing;

namespace {

constexpr uint32_t kNotSelected = Place(Module::PRTDLG, 1), kNoProperties = Place(Module::PRTDLG, 2);
constexpr size_t kMostComment = 72;

void OpenProperties(WindowHandle dialog) {
  const ResultCode result = PrtSetupPrinterF(dialog, ChosenPrinter(dialog).c_str(), kPrtAskUser, 0);
  if (result == kOutOfMemory) {
    ErrDispOOMV();
  } else if (result == kNotFound) {
    ErrDispVAErrWithAtomV(kNoPrinterAtom, kIconExclamation);
  } else if (result != kSuccess) {
    ReportAndBreak(kNoProperties, u"Code=%i", {result});
  }
}

void Obey(WindowHandle dialog, int32_t id, uint32_t notice) {
  if (id == kPrinterNames && notice == CBN_SELCHANGE) ShowChosenPrinter(dialog);
  if (id == kPrinterProperties) OpenProperties(dialog);
  if (id == IDOK) Expect(PrtSelectPrinterF(ChosenPrinter(dialog).c_str(), nullptr), kNotSelected);
  if (id == IDOK || id == IDCANCEL) EndDialog(dialog, id);
}

}  // namespace

namespace printing {

bool FillPrinterNames(WindowHandle dialog) {
  const Handle names = GetDlgItem(dialog, kPrinterNames);
  Send(names, CB_RESETCONTENT);
  char16_t current[kPrinterNameSize] = {};
  PrtGetCurPrinterNameF(current);
  const InstalledPrinters installed;
  for (const _PrinterInfoS& printer : installed.All()) {
    const int64_t row = Send(names, CB_ADDSTRING, 0, printer.name);
    if (current[0] ? wcscmp(printer.name, current) == 0 : row == 0) Send(names, CB_SETCURSEL, row);
  }
  ShowChosenPrinter(dialog);
  return installed.result() == kSuccess;
}

std::u16string ChosenPrinter(WindowHandle dialog) {
  return SelectedComboRow(GetDlgItem(dialog, kPrinterNames));
}

void ShowChosenPrinter(WindowHandle dialog) {
  const InstalledPrinters installed;
  const _PrinterInfoS* printer = installed.Find(ChosenPrinter(dialog));
  if (!printer) return;
  std::u16string comment(TextOrEmpty(printer->comment));
  if (comment.size() > kMostComment) comment = comment.substr(0, kMostComment) + u"...";
  SetDlgItemTextW(dialog, kPrinterType, printer->driver);
  SetDlgItemTextW(dialog, kPrinterPort, printer->port);
  SetDlgItemTextW(dialog, kPrinterComment, comment.c_str());
}

}  // namespace printing

int64_t PrtSetupDlgBoxProcB(WindowHandle dialog, uint32_t message, uint64_t wparam, int64_t) {
  if (message == WM_INITDIALOG) {
    const bool has_printer = FillPrinterNames(dialog);
    for (const int32_t id : {int32_t{kPrinterProperties}, IDOK})
      EnableWindow(GetDlgItem(dialog, id), has_printer);
  }
  if (message == WM_COMMAND) Obey(dialog, static_cast<int32_t>(LowWord(wparam)), HighWord(wparam));
  return message == WM_INITDIALOG || message == WM_COMMAND;
}

void PrtOpenSetupDlgV() {
  const ResultCode result = InstalledPrinters().result();
  if (result == kSuccess) ShowDialog(kPrinterSetupDialog, ProgramMainWindow(), PrtSetupDlgBoxProcB);
  if (result == kNotFound) ErrDispVAErrWithAtomV(kNoPrinterAtom, kIconExclamation);
}
