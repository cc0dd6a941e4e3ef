// The table of the standard actions, and what the program's groups and the user's rights leave of them. The
// rights hold for an action's id, whichever module defines it; they are asked again when it runs.
#include "program/actions/standard_actions.h"

#include <algorithm>
#include <optional>

#include "modules/actions/action.h"
#include "program/actions/handlers.h"
#include "zqkrnl/hlp.h"
#include "zqkrnl/macro.h"
#include "zqkrnl/prg.h"
#include "zqkrnl/prot.h"
#include "zqkrnl/prtdialog.h"
#include "zqkrnl/sbox.h"

namespace actions {
namespace {

// In the order of their bits.
constexpr const char16_t* kRightNames[] = {u"$INS_CARD", u"$UPD_CARD", u"$DEL_CARD", u"$CREAT_SIMPL_MAC",
                                           u"$CREAT_COMPL_MAC"};
enum Right : uint8_t { kInsert = 1, kUpdate = 2, kDelete = 4, kSimpleMacros = 8, kComplexMacros = 16 };

// A handler that calls the function with these arguments.
template <auto kFunction, auto... kArguments>
ResultCode Do(int64_t) {
  if constexpr (std::is_same_v<decltype(kFunction(kArguments...)), ResultCode>) {
    return kFunction(kArguments...);
  } else {
    kFunction(kArguments...);
    return kSuccess;
  }
}

constexpr StandardAction kActions[] = {
    {kActAbout, 0, 0, kAtOnce, Do<ShowAboutDialog>},

    {kActHelpMenu, 0xF},
    {kActSystemHelp, 0x1, 0, kReadsRepository, Do<HlpOpenSysDlgV>},
    {kActProgramHelp, 0x2, 0, kReadsRepository, Do<HlpDispPrgHlpF, nullptr, nullptr>},
    {kActFieldHelp, 0x4, 0, kReadsRepository, Do<HlpOpenFldDlgV>},
    {kActProcedureHelp, 0x8, 0, kReadsRepository, Do<HlpOpenProcDlgV>},

    {kActInsertRecord, kPrgMayInsert, kInsert, kOnWholeRecord, Do<WriteRecord, kActInsertRecord>},
    {kActUpdateRecord, kPrgMayUpdate, kUpdate, kOnWholeRecord, Do<WriteRecord, kActUpdateRecord>},
    {kActDeleteRecord, kPrgMayDelete, kDelete, kOnWholeRecord, Do<WriteRecord, kActDeleteRecord>},
    {kActDeleteRecordInTransaction, kPrgMayDelete, kDelete, kOnWholeRecord,
     Do<WriteRecord, kActDeleteRecordInTransaction>},
    {kActNewSearch, kPrgManagesRecords, 0, kOnWholeRecord, Do<BeginNewSearch>},
    {kActPrintReport, 0x2000, 0, kOnRecord, Do<PrintReport>},
    {kActPrintCustomReport, 0x4000, 0, kOnRecord, Do<PrintCustomReport>},
    {kActPrinterSetup, 0x8000, 0, kOnRecord, Do<PrtOpenSetupDlgV>},
    {kActUndoRecord, kPrgManagesRecords, 0, kOnRecord, Do<UndoPendingChange>},
    {kActRecordMacroMenu, 0x80000},
    {kActCreateUpdateMacro, 0x80000, kComplexMacros, kOnRecord,
     Do<MacroOpenCMacroCreationDlgV, kMacroUpdate>},
    {kActCreateDeleteMacro, 0x80000, kComplexMacros, kOnRecord,
     Do<MacroOpenCMacroCreationDlgV, kMacroDelete>},
    {kActCreateInsertMacro, 0x80000, kComplexMacros, kOnRecord,
     Do<MacroOpenCMacroCreationDlgV, kMacroInsert>},
    {kActRemoveRecordMacro, 0x80000, kComplexMacros, kOnRecord, Do<RemoveMacros, kMacroMenuOfChanges>},
    {kActQuit, 0, 0, kOnRecord, Do<CloseMainWindow>},
    {kActRecordSeparator, 0x80000},
    {kActSecondRecordSeparator, 0x80000},

    {kActClearField, 0, 0, kAtOnce, Do<ClearField>},
    {kActRestoreField, 0, 0, kAtOnce, Do<RestoreField>},
    {kActDefaultField, 0, 0, kAtOnce, Do<PutDefaultAnswer>},
    {kActOpenChoices, 0, 0, kAtOnce, Do<OpenChoices>},
    {kActOpenMemo, 0, 0, kAtOnce, Do<OpenMemo>},
    {kActCopy, 0, 0, kAtOnce, Do<UseClipboard, kActCopy>},
    {kActCut, 0, 0, kAtOnce, Do<UseClipboard, kActCut>},
    {kActPaste, 0, 0, kAtOnce, Do<UseClipboard, kActPaste>},
    {kActClearForm, 0, 0, kAtOnce, Do<ClearForm>},
    {kActRestoreForm, 0, 0, kAtOnce, Do<RestoreForm>},
    {kActDefaultForm, 0, 0, kAtOnce, Do<PutDefaultAnswers>},
    {kActDeleteLine, 0, 0, kAtOnce, Do<DeleteLine>},
    {kActInsertLine, 0, 0, kAtOnce, Do<InsertLine>},
    {kActNewRecord, 0, 0, kAtOnce, Do<BeginNewRecord>},

    {kActSearchMenu, 0xC00},
    {kActCreateSimpleSearch, 0x400, kSimpleMacros, kClosesMemo,
     Do<MacroOpenSMacroCreationDlgV, kMacroSimpleSelection>},
    {kActCreateComplexSearch, 0x400, kComplexMacros, kClosesMemo,
     Do<MacroOpenCMacroCreationDlgV, kMacroSelection>},
    {kActDirectSearch, 0x800, 0, kClosesMemo, Do<SearchByCurrentField>},
    {kActRemoveSearchMacro, 0x400, kSimpleMacros | kComplexMacros, kClosesMemo,
     Do<RemoveMacros, kMacroMenuOfSelections>},
    {kActSearchSeparator, 0x400},
    {kActSecondSearchSeparator, 0x400},

    {kActSelectionMenu, 0x200},
    {kActFirstRow, 0x200, 0, kClosesMemo, Do<SelectFirstRow>},
    {kActLastRow, 0x200, 0, kClosesMemo, Do<SelectLastRow>},
    {kActGoToRow, 0x200, 0, kClosesMemo, Do<SboxGoToLineDlgV>},
    {kActGoToRow + 1, 0x200},  // an entry of the menu that runs nothing
    {kActPreviousRow, 0x200, 0, kClosesMemo, Do<SelectPreviousRow>},
    {kActNextRow, 0x200, 0, kClosesMemo, Do<SelectNextRow>},
    {kActSelectRow, 0x200, 0, kClosesMemo, SelectRowOfArgument},

    {kActQueryMenu, 0x1000},
    {kActCreateQuery, 0x1000, kComplexMacros, kAtOnce, Do<MacroOpenCMacroCreationDlgV, kMacroQuery>},
    {kActRemoveQuery, 0x1000, kComplexMacros, kAtOnce, Do<RemoveMacros, kMacroMenuOfQueries>},
    {kActQuerySeparator, 0x1000},
    {kActIgnored, 0x1000, 0, kAtOnce, [](int64_t) { return ResultCode{kSuccess}; }},
    {kActSecondQuerySeparator, 0x1000},

    {kActOptionsMenu, 0x87570},
    {kActDefaultAnswers, 0x40, 0, kAtOnce, Do<EditDefaultAnswers>},
    {kActToggleFirstToolbar, 0x10, 0, kAtOnce, Do<ToggleBar, kActToggleFirstToolbar>},
    {kActToggleSecondToolbar, 0x10, 0, kAtOnce, Do<ToggleBar, kActToggleSecondToolbar>},
    {kActToggleStatusBar, 0x10, 0, kAtOnce, Do<ToggleBar, kActToggleStatusBar>},
    {kActToggleSelectionBuffer, 0x100, 0, kAtOnce, Do<ToggleSelectionBuffer>},
    {kActMacrosMenu, 0x81400},
    {kActLoadMacros, 0x81400, 0, kAtOnce, Do<UseSettings, kActLoadMacros>},
    {kActSaveMacros, 0x81400, 0, kAtOnce, Do<SaveMacros>},
    {kActDefaultAnswersMenu, 0x40},
    {kActLoadDefaultAnswers, 0x40, 0, kAtOnce, Do<UseSettings, kActLoadDefaultAnswers>},
    {kActSaveDefaultAnswers, 0x40, 0, kAtOnce, Do<UseSettings, kActSaveDefaultAnswers>},
    {kActDeleteDefaultAnswers, 0x40, 0, kAtOnce, Do<UseSettings, kActDeleteDefaultAnswers>},
    {kActToolFormatsMenu, 0x20},
    {kActLoadToolFormats, 0x20, 0, kAtOnce, Do<UseSettings, kActLoadToolFormats>},
    {kActSaveToolFormats, 0x20, 0, kAtOnce, Do<UseSettings, kActSaveToolFormats>},
    {kActDeleteToolFormats, 0x20, 0, kAtOnce, Do<UseSettings, kActDeleteToolFormats>},
    {kActPrintSettingsMenu, 0x4000},
    {kActLoadPrintSettings, 0x4000, 0, kAtOnce, Do<UseSettings, kActLoadPrintSettings>},
    {kActSavePrintSettings, 0x4000, 0, kAtOnce, Do<UseSettings, kActSavePrintSettings>},
    {kActDeletePrintSettings, 0x4000, 0, kAtOnce, Do<UseSettings, kActDeletePrintSettings>},
};

// Asks for each right once: one that nobody has defined brings a message.
class Judge {
 public:
  bool Denies(uint32_t id) {
    const StandardAction* action = FindStandardAction(id);
    const bool is_left_out = action && action->groups && !(action->groups & PrgGetActionGrpL());
    return is_left_out || LacksRightsFor(id);
  }
  bool LacksRightsFor(uint32_t id) {
    const StandardAction* action = FindStandardAction(id);
    if (!action || !action->rights) return false;
    for (size_t bit = 0; bit < std::size(kRightNames); ++bit) {
      if (action->rights >> bit & 1 && IsGranted(bit)) return false;
    }
    return true;
  }

 private:
  bool IsGranted(size_t bit) {
    if (!granted_[bit])
      granted_[bit] = ProtIsAssignValTrueB(PrgGetProfileHndH(), kKernelSystemName, kRightNames[bit]);
    return *granted_[bit];
  }

  std::optional<bool> granted_[std::size(kRightNames)];
};

}  // namespace

const StandardAction* FindStandardAction(uint32_t id) {
  const auto action = std::ranges::find(kActions, id, &StandardAction::id);
  return action != std::end(kActions) ? action : nullptr;
}

}  // namespace actions

bool ActIsDeniedB(uint32_t id) { return actions::Judge().Denies(id); }

bool ActIsDeniedBySystemRightsB(uint32_t id) { return actions::Judge().LacksRightsFor(id); }

void ActWithdrawDeniedActionsV() {
  actions::Judge judge;
  actions::ForEachEffective(
      0, [](const _ActionS& action) { return action.alive; },
      [&](_ActionS& action) {
        // A program may redefine an action that its groups leave out, but nobody's rights.
        const bool is_common = action.module->type == kModuleCommon;
        const bool is_denied = is_common ? judge.Denies(action.id) : judge.LacksRightsFor(action.id);
        if (is_denied && ActIsHndValidB(&action)) actions::Withdraw(action);
      });
}
