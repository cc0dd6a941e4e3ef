// The end of a program (zqkrnl/prgstart.h). Each of these may refuse it:
//
//   a changed record > unsaved macro-commands > kEventBeforeClose > the debugger
#include "platform/desktop/viewer.h"
#include "program/runtime/connections.h"
#include "program/runtime/instance.h"
#include "program/runtime/transactions.h"
#include "zqkrnl/atom.h"
#include "zqkrnl/ids.h"
#include "zqkrnl/macro.h"
#include "zqkrnl/mbox.h"
#include "zqkrnl/prgaction.h"
#include "zqkrnl/prgstart.h"
#include "zqkrnl/tasks.h"
#include "zqkrnl/wut.h"

namespace {

// Returns whether a user is there to answer. Otherwise every question is answered with Yes, and no dialog can
// run.
bool SomebodyAnswers() {
  return HasUserInterface() && WutIsProcessInteractiveB() && !platform::IsViewerLost() &&
         Program().redirection.message_box != PrgMessageBoxI;
}

// Returns whether the user or the host answers questions. A host may do so in place of a user whom the
// process cannot reach.
bool QuestionsReachSomebody() {
  const PrgMessageBoxFunc box = Program().redirection.message_box;
  return ProgramMainWindow() && (box ? box != PrgMessageBoxI : SomebodyAnswers());
}

bool MacrosAreSettled() {
  if (MacroGetNbOfUnsavedMacroU() == 0) return true;
  const char16_t* text = nullptr;
  if (AtomGetGTxtF(u"$MANS", &text) != kSuccess || !text || !*text)
    return MboxAskWithAtomU(u"$MNN") != 0 || !QuestionsReachSomebody();

  const std::u16string question = text;
  while (MacroGetNbOfUnsavedMacroU() > 0) {
    const uint32_t answer =
        MboxDispMBoxU(PrgGetFullNamePsz(), question.c_str(), kButtonsYesNoCancel | kIconQuestion);
    if (answer == kAnswerCancel) return false;
    if (answer != kAnswerYes || !SomebodyAnswers()) break;
    PrgProcessActionL(kActSaveMacros, 0);
  }
  return true;
}

void CommitWhatIsPending() {
  if (IsDataWorkPending()) CommitOrReport(DbDataConnH());
  if (DbVltConnH() && DbConnIsWorkB(DbVltConnH())) CommitOrReport(DbVltConnH());
}

}  // namespace

bool PrgCloseB(WindowHandle, uint64_t argument) {
  const bool is_accepted = PrgChkBeforeCardChgF(nullptr) == kSuccess && MacrosAreSettled() &&
                           PrgTriggerEventUl(kEventBeforeClose, EventNumber(argument), nullptr) == 0 &&
                           IdsSaveChangeF() == kSuccess;
  if (is_accepted) {
    PrgTriggerEventUl(kEventProgramEnd, nullptr, nullptr);
    CommitWhatIsPending();  // at the end of a session nobody calls PrgCleanUpTaskV any more
  } else {
    // No program follows.
    SendTextToSupervisor(kRequestChainText1, u" ");
    SendTextToSupervisor(kRequestChainText2, u" ");
    if (platform::IsViewerLost()) CommitWhatIsPending();  // the process ends all the same
  }
  return is_accepted;
}

void PrgCleanUpTaskV() {
  _PrgInstS* program = CurrentProgram();
  if (!program) return;
  WutSelWaitCursV();
  CardCloseStdCursorsV();
  CommitWhatIsPending();
  CloseCurrentConnections();
  program->record_form = program->list_form = nullptr;
}
