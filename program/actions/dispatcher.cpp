// From an action's id to its handler, and the handlers that only pass it on.
#include "environment/windows/wait_cursor.h"
#include "fields/definitions/field.h"
#include "platform/desktop/desktop.h"
#include "program/actions/handlers.h"
#include "program/actions/record_checks.h"
#include "program/runtime/chaining.h"
#include "program/runtime/transactions.h"
#include "siblings/forms.h"
#include "zqkrnl/act.h"
#include "zqkrnl/fldmemo.h"
#include "zqkrnl/fldprop.h"
#include "zqkrnl/fldval.h"
#include "zqkrnl/ginstline.h"
#include "zqkrnl/hlp.h"
#include "zqkrnl/macro.h"
#include "zqkrnl/mbox.h"
#include "zqkrnl/menu.h"
#include "zqkrnl/prgstart.h"
#include "zqkrnl/sbox.h"

namespace actions {
namespace {

void RunHelpAction(uint32_t id) {
  StartRepositoryTransaction();
  if (id == kActSystemHelp) HlpOpenSysDlgV();
  if (id == kActProgramHelp) HlpDispPrgHlpF(nullptr, nullptr);
  if (id == kActFieldHelp) HlpOpenFldDlgV();
  if (id == kActProcedureHelp) HlpOpenProcDlgV();
}

// What was sought is no change of the record, whatever came of it. In an empty form it stays to be corrected.
void SettleSoughtText(_FldS& field, const std::u16string& sought) {
  const FieldRef living(&field);
  siblings::Form* form = FormOf(field);
  if (FldIsValChgB(&field)) TakeOutOfRecord(field);  // it could not be searched by
  if (Program().record_is_missing) {
    _GrpInstS* lines = form == Program().record_form ? nullptr : siblings::FormGetGInstH(form);
    if (lines && siblings::FormAppendLineF(form) != kSuccess) return;
    if (living) FldChgRawValF(nullptr, &field, sought.c_str(), false, kReasonNone);
    if (lines) GinstSetLineEmptyF(lines, true);  // it is no new line of a record
    if (living) siblings::FormMakeFldCurF(form, &field, 0, siblings::kFormSelectAll, 0);
  }
  if (living) siblings::FormDispFldF(form, &field);
}

void SearchByCurrentField() {
  const FieldRef field(siblings::FormCurFldH(siblings::FormWithFocusH()));
  if (!field) return ShowFailure(u"$SNE");
  if (PrgChkBeforeCardChgF(field.Get()) != kSuccess || !field) return;
  const std::u16string sought(field.Get()->type == kFldRaw ? u"" : field.Get()->Value().Text());
  MacroExecDirectSearchV(field.Get());
  if (field) SettleSoughtText(*field.Get(), sought);
}

void RunSearchAction(uint32_t id) {
  if (id == kActCreateSimpleSearch) MacroOpenSMacroCreationDlgV(kMacroSimpleSelection);
  if (id == kActCreateComplexSearch) MacroOpenCMacroCreationDlgV(kMacroSelection);
  if (id == kActDirectSearch) SearchByCurrentField();
  if (id == kActRemoveSearchMacro) RemoveMacros(kMacroMenuOfSelections);
}

void SelectRow(uint32_t row) {
  const WaitCursor wait;
  const ResultCode result = SboxSelLineF(row);
  if (result == kSuccess || result == kProgrammerRefused || result == ~ResultCode{0}) return;
  ShowFailure(result == kNotFound ? u"$RNF" : u"$ENF");
}

void RunSelectionAction(uint32_t id, int64_t argument) {
  const uint32_t count = SboxGetNbOfCardIdUl();
  const uint32_t current = SboxGetCurPosUl();
  if (id == kActGoToRow) SboxGoToLineDlgV();
  if (id == kActFirstRow && count > 0) SelectRow(1);
  if (id == kActLastRow && count > 0) SelectRow(count);
  if (id == kActPreviousRow && current > 1) SelectRow(current - 1);
  if (id == kActNextRow && current < count) SelectRow(current + 1);
  if (id == kActSelectRow) SelectRow(static_cast<uint16_t>(argument >> 16));
}

void RunChainEntry(uint32_t id) {
  const _ActionS* action = ActFindActionByIdH(0, id);
  // A copy: another menu takes the entry away.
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

// Left pending, it would lock others out until the next record is read, and go with a killed program.
void EndMacrosChange() {
  if (IsDataWorkPending()) EndDataTransaction();
  ShowPresentState();
}

void RunMacro(uint32_t id) {
  const uint32_t type = MacroGetMacroTypeU(id);
  if (type == kMacroNoType) return;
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

enum class Handler {
  kNone,
  kAbout,
  kHelp,
  kRecord,
  kField,
  kSearch,
  kSelection,
  kQuery,
  kSettings,
  kChain,
  kMacro
};

Handler HandlerOf(uint32_t id) {
  using enum Handler;
  static constexpr struct {
    uint32_t first, last;
    Handler handler;
  } kRoutes[] = {
      {kActAbout, kActAbout, kAbout},
      {kActSystemHelp, kActProcedureHelp, kHelp},
      {kActInsertRecord, kActUndoRecord, kRecord},
      {kActCreateUpdateMacro, kActCreateInsertMacro, kRecord},
      {kActRemoveRecordMacro, kActRemoveRecordMacro, kRecord},
      {kActQuit, kActQuit, kRecord},
      {kActClearField, kActOpenMemo, kField},
      {kActCopy, kActPaste, kField},
      {kActClearForm, kActDefaultForm, kField},
      {kActDeleteLine, kActInsertLine, kField},
      {kActNewRecord, kActNewRecord, kField},
      {kActCreateSimpleSearch, kActDirectSearch, kSearch},
      {kActRemoveSearchMacro, kActRemoveSearchMacro, kSearch},
      {kActFirstRow, kActGoToRow, kSelection},
      {kActPreviousRow, kActNextRow, kSelection},
      {kActSelectRow, kActSelectRow, kSelection},
      {kActCreateQuery, kActCreateQuery, kQuery},
      {kActRemoveQuery, kActRemoveQuery, kQuery},
      {kActIgnored, kActIgnored, kNone},
      {kActDefaultAnswers, kActToggleSelectionBuffer, kSettings},
      {kActLoadMacros, kActSaveMacros, kSettings},
      {kActLoadDefaultAnswers, kActDeleteDefaultAnswers, kSettings},
      {kActLoadToolFormats, kActDeleteToolFormats, kSettings},
      {kActLoadPrintSettings, kActDeletePrintSettings, kSettings},
      {kActFirstChained, kActFirstMacro - 1, kChain},
  };
  for (const auto& route : kRoutes) {
    if (id >= route.first && id <= route.last) return route.handler;
  }
  return kMacro;
}

int64_t Dispatch(uint32_t id, int64_t argument) {
  using enum Handler;
  const Handler handler = HandlerOf(id);
  // What the memo editor holds belongs to the record, which these save or leave.
  const bool needs_memo = handler == kRecord || handler == kSearch || handler == kSelection ||
                          handler == kChain || handler == kMacro;
  if (needs_memo && FldCloseMemoF() != kSuccess) return 1;

  if (handler == kRecord) return PrgExecRecordActionL(id);
  if (IsRefused(id)) return 1;
  if (handler == kAbout) ShowAboutDialog();
  if (handler == kHelp) RunHelpAction(id);
  if (handler == kField) RunFieldAction(id);
  if (handler == kSearch) RunSearchAction(id);
  if (handler == kSelection) RunSelectionAction(id, argument);
  if (handler == kQuery && id == kActCreateQuery) MacroOpenCMacroCreationDlgV(kMacroQuery);
  if (handler == kQuery && id == kActRemoveQuery) RemoveMacros(kMacroMenuOfQueries);
  if (handler == kSettings) RunSettingsAction(id);
  if (handler == kChain) RunChainEntry(id);
  if (handler == kMacro) RunMacro(id);
  return 1;
}

// The action is looked up each time: it may have deleted itself.
uint64_t RaiseForAction(uint32_t event, uint32_t id) {
  return PrgTriggerEventUl(event, EventNumber(id), ActFindActionByIdH(0, id));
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
  const actions::CurrentAction current(id);
  const auto chosen = static_cast<uint16_t>(actions::RaiseForAction(kEventBeforeAction, id));
  if (chosen == 0) return 0;
  PrgSetCurActionIdV(chosen);
  const int64_t result = actions::Dispatch(chosen, argument);
  if (CurrentProgram()) actions::RaiseForAction(kEventAfterAction, chosen);
  return result;
}

void PrgExecActionV(uint32_t id, int64_t argument) {
  if (WindowHandle window = ProgramMainWindow()) {
    platform::SendMessageW(window, platform::WM_COMMAND, id, argument);
  } else {
    PrgProcessActionL(id, argument);
  }
}
