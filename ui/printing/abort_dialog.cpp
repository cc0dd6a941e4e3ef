// Stopping a print job: the modeless dialog, and the procedure that keeps the windows alive meanwhile.
#include "environment/windows/dialog_base.h"
#include "foundation/errors/internal_error.h"
#include "platform/desktop/working.h"
#include "program/runtime/instance.h"
#include "resources/printing.h"
#include "ui/printing/printers.h"
#include "zqkrnl/wutwindow.h"

using namespace platform;
using namespace printing;

namespace {

// Keeps the program answering while a job prints, and lets the user cancel it in a modeless dialog
// that disables the main window. The state lies in the block from Printers(): PrtOpenAbortDlgV
// sets it to printing, a cancel marks it, and PrtAbortProcB turns that mark or an error into a
// stopped job. Printing code polls PrtIsAbortedB, which handles messages at intervals while the
// dialog is open.
constexpr uint32_t kNoAbortDialog = Place(Module::PRTDLGP, 1);
// The time between two looks for waiting messages: handling them and painting take longer than printing a
// line.
constexpr uint32_t kTicksBetweenLooks = 50;

void HandleWaitingMessages(const _PrtDlgS& block) {
  NoteWorkDone();
  for (Message message; PeekMessageW(message, nullptr, 0, 0, PM_REMOVE);) {
    if (message.message == WM_QUIT) {
      PrtUserAbortV();
      // The quit message has been taken from the queue, so it is posted again for the loop that
      // has to end.
      return PostQuitMessage(static_cast<int32_t>(message.wparam));
    }
    // The handle is read anew for each message, since the one before may have closed the dialog.
    if (block.abort_dialog && IsDialogMessageW(block.abort_dialog, message)) continue;
    TranslateMessage(message);
    DispatchMessageW(message);
  }
}

}  // namespace

void printing::StopJob() {
  Printers()->abort_state = kPrtStopped;
  PrtCloseAbortDlgV();
}

void PrtOpenAbortDlgV(void* context) {
  _PrtDlgS* block = Printers();
  if (!block) return;
  PrtCloseAbortDlgV();
  block->abort_state = kPrtPrinting;
  block->abort_dialog = CreateDialogParamW(nullptr, DialogNumber(kAbortPrintingDialog), ProgramMainWindow(),
                                           PrtAbortDlgBoxProcB, 0);
  if (!block->abort_dialog) return ReportAndBreak(kOutOfMemory, kNoAbortDialog);
  // Disabled after the dialog exists, so a failed creation leaves the main window usable.
  EnableWindow(ProgramMainWindow(), false);
  if (context) SetAbortProc(context, PrtAbortProcB);
}

void PrtCloseAbortDlgV() {
  _PrtDlgS* block = Printers();
  if (!block || !block->abort_dialog) return;
  EnableWindow(ProgramMainWindow(), true);  // enabled first, so that it gets the focus back
  // The handle is cleared before the window goes, so a nested call during its destruction returns
  // early.
  DestroyWindow(std::exchange(block->abort_dialog, nullptr));
}

void PrtUserAbortV() {
  _PrtDlgS* block = Printers();
  // A job that has already stopped keeps that state.
  if (block && block->abort_state == kPrtPrinting) block->abort_state = kPrtCancelled;
  PrtCloseAbortDlgV();
}

int64_t PrtAbortDlgBoxProcB(WindowHandle dialog, uint32_t message, uint64_t wparam, int64_t) {
  if (message == WM_INITDIALOG) WutCenterWndV(nullptr, dialog);
  if (message == WM_COMMAND && LowWord(wparam) == IDCANCEL && IsWindowEnabled(dialog)) PrtUserAbortV();
  return message == WM_INITDIALOG || message == WM_COMMAND;
}

bool PrtAbortProcB(void*, int32_t error) {
  _PrtDlgS* block = Printers();
  if (!block) return false;
  block->disk_is_full |= error == SP_OUTOFDISK;
  if (error != 0 || block->abort_state == kPrtCancelled) StopJob();
  HandleWaitingMessages(*block);
  // Read after the messages, because one of them may have cancelled the job.
  return block->abort_state == kPrtPrinting;
}

uint32_t PrtIsAbortedB() {
  _PrtDlgS* block = Printers();
  if (!block) return kPrtPrinting;
  if (block->abort_dialog && block->until_next_look.IsOver()) {
    block->until_next_look.Start(kTicksBetweenLooks);
    PrtAbortProcB(nullptr, 0);
  }
  return block->abort_state;
}
