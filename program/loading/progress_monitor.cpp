// The window that shows how far a program is loaded (zqkrnl/prgforms.h).
#include "environment/windows/dialog_base.h"
#include "foundation/errors/internal_error.h"
#include "foundation/text/format.h"
#include "platform/desktop/working.h"
#include "platform/modules.h"
#include "program/runtime/instance.h"
#include "resources/program.h"
#include "siblings/controls.h"
#include "siblings/window_utilities.h"
#include "zqkrnl/prgforms.h"
#include "zqkrnl/wutwindow.h"

using namespace platform;

namespace {

// The dialog holds a frame that just marks the place of the bar. Its rectangle comes in screen
// coordinates and is converted, because a child window is placed relative to its parent's client
// area.
void AddBar(WindowHandle dialog) {
  Rect place = {};
  GetWindowRect(GetDlgItem(dialog, kProgressFrame), place);
  MapWindowPoints(nullptr, dialog, place);
  ShowWindow(GetDlgItem(dialog, kProgressFrame), SW_HIDE);
  const Handle bar = CreateWindowExW(0, siblings::kCtlrProgressClass, u"", WS_CHILD | WS_VISIBLE | WS_BORDER,
                                     place.left, place.top, place.right - place.left,
                                     place.bottom - place.top, dialog, kProgressBar, nullptr, nullptr);
  SendMessageW(bar, WM_SETFONT, SendDlgItemMessageW(dialog, kProgressText, WM_GETFONT, 0, 0), 0);
}

void ShowStep(WindowHandle monitor, int32_t step, const char16_t* first, const char16_t* second) {
  if (step < 0 || step > kLastProgressStep) return ReportAndBreak(kBadParameter, Place(Module::PRGINFO, 20));
  constexpr uint32_t kLanguageStep = 10000;
  const uint32_t number = kFirstProgressText + step;
  char16_t text[64] = {}, formatted[127];
  // Language 1 has its texts at the plain numbers, and each further language lies 10000 higher.
  // Step 3 in language 3 is looked up at kFirstProgressText + 20003; if that is missing, the text
  // of language 2 at + 10003 is taken.
  if (!LoadStringW(nullptr, number + (EnvGetCurLangU() - 1) * kLanguageStep, text, std::size(text)))
    LoadStringW(nullptr, number + kLanguageStep, text, std::size(text));
  if (first) FormatInto(formatted, text, {first, second});
  // The formatted buffer is filled only if there is a first argument, so it must not be used
  // otherwise.
  SetDlgItemTextW(monitor, kProgressText, first ? formatted : text);
}

}  // namespace

int64_t PrgHandlePMonitorProcB(WindowHandle dialog, uint32_t message, uint64_t wparam, int64_t) {
  _PrgInstS* program = CurrentProgram();
  if (!program) return false;
  switch (message) {
    case WM_INITDIALOG:
      // The other functions take progress_window as the sign that there is a display. It is set
      // here, while the dialog is being created, and cleared in WM_DESTROY.
      program->progress_window = dialog;
      SetWindowTextW(dialog, PrgGetFullNamePsz());
      AddBar(dialog);
      WutCenterWndV(ProgramMainWindow(), dialog);
      return true;
    case WM_COMMAND:
      // Just notes the wish. The load ends when PrgUpdatePMonitorF returns kAlreadyShown at a
      // later step.
      if (static_cast<uint16_t>(wparam) == IDCANCEL) program->progress_cancelled = true;
      return true;
    case WM_DESTROY:
      program->progress_window = nullptr;
      return true;
    default:
      return false;
  }
}

// Returns null if the parent is not visible; the load then runs without a display, since updates
// succeed without a window.
WindowHandle PrgCreatePMonitorH(WindowHandle parent) {
  if (!CurrentProgram() || !IsWindowVisible(parent)) return nullptr;
  CurrentProgram()->progress_step = 0;
  const Handle monitor =
      CreateDialogParamW(nullptr, DialogNumber(kProgressDialog), parent, PrgHandlePMonitorProcB, 0);
  ShowWindow(monitor, SW_SHOW);
  // Paints at once, as the load goes on without returning to the main message loop.
  UpdateWindow(monitor);
  return monitor;
}

void PrgSetPMonitorRangeV(uint32_t steps) {
  if (WindowHandle monitor = Program().progress_window)
    SendDlgItemMessageW(monitor, kProgressBar, siblings::kCtlrSetSteps, 0, steps);
}

ResultCode PrgUpdatePMonitorF(int32_t step, const char16_t* first, const char16_t* second) {
  if (!Program().progress_window) return kSuccess;
  NoteWorkDone();
  // Lets waiting messages through, so that a click on Cancel reaches the dialog. The window may be
  // destroyed meanwhile, which is why it is fetched again below.
  PrgMsgLoopB(0, 1);
  if (WindowHandle monitor = Program().progress_window) {
    if (step != kProgressOnly) ShowStep(monitor, step, first, second);
    // The position counts the updates and does not follow the step number: the first update gives
    // 0, the next 1. kProgressOnly moves the bar too, but keeps the text.
    SendDlgItemMessageW(monitor, kProgressBar, siblings::kCtlrSetPosition, CurrentProgram()->progress_step++,
                        0);
  }
  return Program().progress_cancelled ? kAlreadyShown : kSuccess;
}
