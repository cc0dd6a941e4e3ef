// Runs actions: finds the handler for an action's id, and runs chained programs and macro-commands, which
// have none.
#include "fields/values/unshown_values.h"
#include "foundation/memory/lack_of_memory.h"
#include "platform/desktop/desktop.h"
#include "program/actions/handlers.h"
#include "program/actions/standard_actions.h"
#include "program/macros/macro.h"
#include "program/runtime/chaining.h"
#include "program/runtime/transactions.h"
#include "zqkrnl/act.h"
#include "zqkrnl/fldmemo.h"
#include "zqkrnl/macro.h"
#include "zqkrnl/mbox.h"
#include "zqkrnl/menu.h"
#include "zqkrnl/prgstart.h"

namespace actions {
namespace {

void RunChainEntry(uint32_t id) {
  const _ActionS* action = ActFindActionByIdH(0, id);
  // The target is copied, because the entry is gone once another menu has taken the place of this one.
  const std::u16string target(platform::TextOrEmpty(action ? MenuGetChainPrgNamePsz(action) : nullptr));
  if (target.empty()) return;
  const uint32_t category = MenuGetChainPrgAccessCatU(action);
  const uint32_t flags = platform::GetKeyState(platform::VK_CONTROL) < 0 ? kChainBeside : 0;
  const ResultCode result = target[0] == u'~' ? ChainToMenu(target.c_str(), category)
                                              : PrgChainPrgF(target.c_str(), category, flags);
  if (result == kProtectionViolation) return ShowFailure(u"$PRT");
  if (result != kSuccess && result != kFileNotFound)
    ReportAndBreak(At(1), u"Menu=%u, Prog=%s", {id, target.c_str()});
}

// Ends the transaction of a macro-command that has changed records. Left pending, its work would lock others
// out until the next record is read, and be lost with a killed program.
void EndMacrosChange() {
  if (IsDataWorkPending()) EndDataTransaction();
  ShowPresentState();
}

void RunMacro(uint32_t id) {
  const uint32_t type = MacroGetMacroTypeU(id);
  if (type == kMacroNoType || macros::IsLeftOut(type)) return;
  // A macro-command that fails rolls back, which must not take the user's earlier work along.
  if (StartDataTransaction() != kSuccess) return;
  RaiseFocusCycle();
  switch (type) {
    case kMacroSimpleSelection:
      return MacroExecSMacroV(id);
    case kMacroSelection:
    case kMacroQuery:
      return MacroExecCMacroV(id, type);
    case kMacroUpdate:
    case kMacroDelete:
    case kMacroInsert:
      MacroExecCMacroV(id, type);
      return EndMacrosChange();
    default:
      return ReportAndBreak(At(2), u"Macro type=%u", {type});
  }
}

int64_t Dispatch(uint32_t id, int64_t argument) {
  const StandardAction* action = FindStandardAction(id);
  const bool is_standard = action && action->run;
  if ((!is_standard || action->Is(kClosesMemo)) && FldCloseMemoF() != kSuccess) return 1;
  if (is_standard && action->Is(kAnswers)) return PrgExecRecordActionL(id);
  if (IsRefused(id)) return 1;
  const bool is_chain_entry = !is_standard && id >= kActFirstChained && id < kActFirstMacro;
  if (is_chain_entry) {
    RunChainEntry(id);
  } else if (!is_standard) {
    RunMacro(id);
  } else {
    if (action->Is(kReadsRepository)) StartRepositoryTransaction();
    action->run(argument);
  }
  return 1;
}

// Raises an event whose object is the action with that id. The action is looked up each time, since it may
// have deleted itself.
uint64_t RaiseForAction(uint32_t event, uint32_t id) {
  return PrgTriggerEventUl(event, EventNumber(id), ActFindActionByIdH(0, id));
}

int64_t Process(uint32_t id, int64_t argument) {
  const CurrentAction current(id);
  const UnshownValues of_all_records;
  const auto chosen = static_cast<uint16_t>(RaiseForAction(kEventBeforeAction, id));
  if (chosen == 0) return 0;
  PrgSetCurActionIdV(chosen);
  const int64_t result = Dispatch(chosen, argument);
  if (CurrentProgram()) RaiseForAction(kEventAfterAction, chosen);
  return result;
}

}  // namespace

bool IsRefused(uint32_t id) {
  const bool knows_rights = Program().options & kPrgLoadSecurity;
  if (!knows_rights || !ActIsDeniedBySystemRightsB(id)) return false;
  TellThatRightIsMissing();
  return true;
}

void TellThatRightIsMissing() {
  constexpr TwoLanguages kText = {u"Vous n'avez pas le droit de faire ceci.",
                                  u"You don't have the right to do this."};
  MboxDispMBoxU(PrgGetFullNamePsz(), kText.Now(), kIconExclamation);
}

void RemoveMacros(uint32_t menu_kind) {
  if (StartRepositoryTransaction() != kSuccess) return;
  MacroOpenDelMacroDlgV(menu_kind);
  CommitRepositoryTransaction();
}

}  // namespace actions

int64_t PrgProcessActionL(uint32_t id, int64_t argument) {
  if (!CurrentProgram()) return 0;
  int64_t result = kOutOfMemory;
  OrTellLackOfMemory([&] { result = actions::Process(id, argument); });
  return result;
}

void PrgExecActionV(uint32_t id, int64_t argument) {
  if (WindowHandle window = ProgramMainWindow()) {
    platform::SendMessageW(window, WM_COMMAND, id, argument);
  } else {
    PrgProcessActionL(id, argument);
  }
}
