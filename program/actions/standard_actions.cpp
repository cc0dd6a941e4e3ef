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

// The names of the rights, in the order of their bits.
constexpr const char16_t* kRightNames[] = {u"$INS_CARD", u"$UPD_CARD", u"$DEL_CARD", u"$CREAT_SIMPL_MAC",
                                           u"$CREAT_COMPL_MAC"};
// Bit n stands for name n of kRightNames: kDelete is 4, or 1 << 2, and is asked for as the third
// name, $DEL_CARD. A new right needs the next bit here and its name at the same position there,
// and the byte has room for eight.
enum Right : uint8_t { kInsert = 1, kUpdate = 2, kDelete = 4, kSimpleMacros = 8, kComplexMacros = 16 };

// Handles an action by calling the function with these arguments.
template <auto kFunction, auto... kArguments>
ResultCode Do(int64_t) {
  // The argument of the action is ignored, since what the function needs is fixed in the template.
  // An action that needs its argument, such as kActSelectRow, has its function in the table
  // directly. The test is made at compile time because the result of a void function could not be
  // returned.
  if constexpr (std::is_same_v<decltype(kFunction(kArguments...)), ResultCode>) {
    return kFunction(kArguments...);
  } else {
    // A result of another type than ResultCode is dropped here, and the action counts as
    // successful.
    kFunction(kArguments...);
    return kSuccess;
  }
}

// The groups of actions that a program may offer, beside those of _PrgActionGroupE. The last ones combine
// several, for the menus that serve them.
enum ActionGroup : uint32_t {
  // These bits are compared with what PrgGetActionGrpL returns, so a value changed here alone
  // would switch other actions on or off.
  kSystemHelp = 0x1,
  kProgramHelp = 0x2,
  kFieldHelp = 0x4,
  kProcedureHelp = 0x8,
  kSwitchesBars = 0x10,
  kSavesLayouts = 0x20,
  kDefaultAnswers = 0x40,
  kShowsFoundRecords = 0x100,
  kGoesThroughRecords = 0x200,
  kSavedSearches = 0x400,
  kDirectSearch = 0x800,
  kQueries = 0x1000,
  kPrints = 0x2000,
  kCustomPrint = 0x4000,
  kPrinterSetup = 0x8000,
  kChangesBySql = 0x80000,
  // One common bit is enough for a row, so a popup with a combined mask stays as long as the
  // program has one of the groups. With kFieldHelp alone, 0xF & 0x4 is not zero, and the help menu
  // is kept.
  kHelp = kSystemHelp | kProgramHelp | kFieldHelp | kProcedureHelp,
  kMacroCommands = kSavedSearches | kQueries | kChangesBySql,
  // A group that gets entries in the options menu belongs in this mask, too. Otherwise a program
  // that has only this group would lose the popup above them.
  kOptions = kMacroCommands | kSwitchesBars | kSavesLayouts | kDefaultAnswers | kShowsFoundRecords | kPrints |
             kCustomPrint
};

// A row gives the id, the groups, the rights, the way of running and the handler.
// FindStandardAction takes the first row with an id, so a second one for the same id would have no
// effect. Rows that end after the groups are popups, separators or entries that run nothing; they
// need no right. The order of the rows does not matter for the lookup.
constexpr StandardAction kActions[] = {
    {kActAbout, 0, 0, kAtOnce, Do<ShowAboutDialog>},

    {kActHelpMenu, kHelp},
    {kActSystemHelp, kSystemHelp, 0, kReadsRepository, Do<HlpOpenSysDlgV>},
    {kActProgramHelp, kProgramHelp, 0, kReadsRepository, Do<HlpDispPrgHlpF, nullptr, nullptr>},
    {kActFieldHelp, kFieldHelp, 0, kReadsRepository, Do<HlpOpenFldDlgV>},
    {kActProcedureHelp, kProcedureHelp, 0, kReadsRepository, Do<HlpOpenProcDlgV>},

    {kActInsertRecord, kPrgMayInsert, kInsert, kOnWholeRecord, Do<WriteRecord, kActInsertRecord>},
    {kActUpdateRecord, kPrgMayUpdate, kUpdate, kOnWholeRecord, Do<WriteRecord, kActUpdateRecord>},
    {kActDeleteRecord, kPrgMayDelete, kDelete, kOnWholeRecord, Do<WriteRecord, kActDeleteRecord>},
    {kActDeleteRecordInTransaction, kPrgMayDelete, kDelete, kOnWholeRecord,
     Do<WriteRecord, kActDeleteRecordInTransaction>},
    {kActNewSearch, kPrgManagesRecords, 0, kOnWholeRecord, Do<BeginNewSearch>},
    {kActPrintReport, kPrints, 0, kOnRecord, Do<PrintReport>},
    {kActPrintCustomReport, kCustomPrint, 0, kOnRecord, Do<PrintCustomReport>},
    {kActPrinterSetup, kPrinterSetup, 0, kOnRecord, Do<PrtOpenSetupDlgV>},
    {kActUndoRecord, kPrgManagesRecords, 0, kOnRecord, Do<UndoPendingChange>},
    {kActRecordMacroMenu, kChangesBySql},
    {kActCreateUpdateMacro, kChangesBySql, kComplexMacros, kOnRecord,
     Do<MacroOpenCMacroCreationDlgV, kMacroUpdate>},
    {kActCreateDeleteMacro, kChangesBySql, kComplexMacros, kOnRecord,
     Do<MacroOpenCMacroCreationDlgV, kMacroDelete>},
    {kActCreateInsertMacro, kChangesBySql, kComplexMacros, kOnRecord,
     Do<MacroOpenCMacroCreationDlgV, kMacroInsert>},
    {kActRemoveRecordMacro, kChangesBySql, kComplexMacros, kOnRecord, Do<RemoveMacros, kMacroMenuOfChanges>},
    {kActQuit, 0, 0, kOnRecord, Do<CloseMainWindow>},
    {kActRecordSeparator, kChangesBySql},
    {kActSecondRecordSeparator, kChangesBySql},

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
    {kActDeleteLine, 0, 0, kClosesMemo, Do<DeleteLine>},
    {kActInsertLine, 0, 0, kClosesMemo, Do<InsertLine>},
    {kActNewRecord, 0, 0, kAtOnce, Do<BeginNewRecord>},

    {kActSearchMenu, kSavedSearches | kDirectSearch},
    {kActCreateSimpleSearch, kSavedSearches, kSimpleMacros, kClosesMemo,
     Do<MacroOpenSMacroCreationDlgV, kMacroSimpleSelection>},
    {kActCreateComplexSearch, kSavedSearches, kComplexMacros, kClosesMemo,
     Do<MacroOpenCMacroCreationDlgV, kMacroSelection>},
    {kActDirectSearch, kDirectSearch, 0, kClosesMemo, Do<SearchByCurrentField>},
    {kActRemoveSearchMacro, kSavedSearches, kSimpleMacros | kComplexMacros, kClosesMemo,
     Do<RemoveMacros, kMacroMenuOfSelections>},
    {kActSearchSeparator, kSavedSearches},
    {kActSecondSearchSeparator, kSavedSearches},

    {kActSelectionMenu, kGoesThroughRecords},
    {kActFirstRow, kGoesThroughRecords, 0, kClosesMemo, Do<SelectFirstRow>},
    {kActLastRow, kGoesThroughRecords, 0, kClosesMemo, Do<SelectLastRow>},
    {kActGoToRow, kGoesThroughRecords, 0, kClosesMemo, Do<SboxGoToLineDlgV>},
    {kActGoToRow + 1, kGoesThroughRecords},  // an entry of the menu that runs nothing
    {kActPreviousRow, kGoesThroughRecords, 0, kClosesMemo, Do<SelectPreviousRow>},
    {kActNextRow, kGoesThroughRecords, 0, kClosesMemo, Do<SelectNextRow>},
    {kActSelectRow, kGoesThroughRecords, 0, kClosesMemo, SelectRowOfArgument},

    {kActQueryMenu, kQueries},
    {kActCreateQuery, kQueries, kComplexMacros, kAtOnce, Do<MacroOpenCMacroCreationDlgV, kMacroQuery>},
    {kActRemoveQuery, kQueries, kComplexMacros, kAtOnce, Do<RemoveMacros, kMacroMenuOfQueries>},
    {kActQuerySeparator, kQueries},
    {kActIgnored, kQueries, 0, kAtOnce, [](int64_t) { return ResultCode{kSuccess}; }},
    {kActSecondQuerySeparator, kQueries},

    {kActOptionsMenu, kOptions},
    {kActDefaultAnswers, kDefaultAnswers, 0, kAtOnce, Do<EditDefaultAnswers>},
    {kActToggleFirstToolbar, kSwitchesBars, 0, kAtOnce, Do<ToggleBar, kActToggleFirstToolbar>},
    {kActToggleSecondToolbar, kSwitchesBars, 0, kAtOnce, Do<ToggleBar, kActToggleSecondToolbar>},
    {kActToggleStatusBar, kSwitchesBars, 0, kAtOnce, Do<ToggleBar, kActToggleStatusBar>},
    {kActToggleSelectionBuffer, kShowsFoundRecords, 0, kAtOnce, Do<ToggleSelectionBuffer>},
    {kActMacrosMenu, kMacroCommands},
    {kActLoadMacros, kMacroCommands, 0, kAtOnce, Do<UseSettings, kActLoadMacros>},
    {kActSaveMacros, kMacroCommands, 0, kAtOnce, Do<SaveMacros>},
    {kActDefaultAnswersMenu, kDefaultAnswers},
    {kActLoadDefaultAnswers, kDefaultAnswers, 0, kAtOnce, Do<UseSettings, kActLoadDefaultAnswers>},
    {kActSaveDefaultAnswers, kDefaultAnswers, 0, kAtOnce, Do<UseSettings, kActSaveDefaultAnswers>},
    {kActDeleteDefaultAnswers, kDefaultAnswers, 0, kAtOnce, Do<UseSettings, kActDeleteDefaultAnswers>},
    {kActToolFormatsMenu, kSavesLayouts},
    {kActLoadToolFormats, kSavesLayouts, 0, kAtOnce, Do<UseSettings, kActLoadToolFormats>},
    {kActSaveToolFormats, kSavesLayouts, 0, kAtOnce, Do<UseSettings, kActSaveToolFormats>},
    {kActDeleteToolFormats, kSavesLayouts, 0, kAtOnce, Do<UseSettings, kActDeleteToolFormats>},
    {kActPrintSettingsMenu, kCustomPrint},
    {kActLoadPrintSettings, kCustomPrint, 0, kAtOnce, Do<UseSettings, kActLoadPrintSettings>},
    {kActSavePrintSettings, kCustomPrint, 0, kAtOnce, Do<UseSettings, kActSavePrintSettings>},
    {kActDeletePrintSettings, kCustomPrint, 0, kAtOnce, Do<UseSettings, kActDeletePrintSettings>},
};

// Tells which actions are denied. It asks for each right once: one that nobody has defined brings a message.
class Judge {
 public:
  // An action is denied when the program lacks its groups or the user its rights. An id without a
  // row passes both tests and is not denied.
  bool Denies(uint32_t id) {
    const StandardAction* action = FindStandardAction(id);
    // The search menu has the mask 0x400 | 0x800. A program with 0x800 alone keeps it, and one
    // with neither bit loses it. A mask of 0 is tested first, since it would match no program at
    // all.
    const bool is_left_out = action && action->groups && !(action->groups & PrgGetActionGrpL());
    // The rights of an action that is left out are not asked for, which also spares the user a
    // message about an undefined right.
    return is_left_out || LacksRightsFor(id);
  }
  // Looks at the rights alone, whatever groups the program has. One granted right is enough, even
  // if the row names several.
  bool LacksRightsFor(uint32_t id) {
    const StandardAction* action = FindStandardAction(id);
    if (!action || !action->rights) return false;
    for (size_t bit = 0; bit < std::size(kRightNames); ++bit) {
      // For kActRemoveSearchMacro the mask is 8 | 16, so bits 3 and 4 are tried. If the simple
      // macros are granted, the loop ends at bit 3, and the complex ones are not asked for.
      if (action->rights >> bit & 1 && IsGranted(bit)) return false;
    }
    return true;
  }

 private:
  // Asks the user's profile at the first call for a bit and answers from granted_ after that, a
  // refusal included.
  bool IsGranted(size_t bit) {
    if (!granted_[bit])
      granted_[bit] = ProtIsAssignValTrueB(PrgGetProfileHndH(), kKernelSystemName, kRightNames[bit]);
    return *granted_[bit];
  }

  // Empty means not asked yet, which differs from false, asked and refused. The answers live as
  // long as the judge, so one that was kept for longer would miss a later change of the rights.
  std::optional<bool> granted_[std::size(kRightNames)];
};

}  // namespace

// The pointer leads into the constant table, so it stays valid and nobody has to free it.
const StandardAction* FindStandardAction(uint32_t id) {
  const auto action = std::ranges::find(kActions, id, &StandardAction::id);
  return action != std::end(kActions) ? action : nullptr;
}

}  // namespace actions

// Each call has a judge of its own and thus asks for the rights anew, as is needed when an action
// is about to run.
bool ActIsDeniedB(uint32_t id) { return actions::Judge().Denies(id); }

// An action that only the program's groups leave out is not denied here.
bool ActIsDeniedBySystemRightsB(uint32_t id) { return actions::Judge().LacksRightsFor(id); }

// One judge serves the whole pass. With a new one for each action, an undefined right would bring
// its message again for each action that needs it.
void ActWithdrawDeniedActionsV() {
  actions::Judge judge;
  actions::ForEachEffective(
      0, [](const _ActionS& action) { return action.alive; },
      [&](_ActionS& action) {
        // A program may redefine an action that its groups leave out, but nobody's rights.
        const bool is_common = action.module->type == kModuleCommon;
        // If another module defines the query menu, the action stays even in a program without
        // kQueries. If it defines kActDeleteRecord, a user without $DEL_CARD still loses it.
        const bool is_denied = is_common ? judge.Denies(action.id) : judge.LacksRightsFor(action.id);
        // An action is withdrawn only while its handle is valid.
        if (is_denied && ActIsHndValidB(&action)) actions::Withdraw(action);
      });
}
