// Which standard actions a program and its user may have. The rights hold for an action's id, whichever
// module defines it; they are asked again when it runs (program/actions/).
#include <optional>

#include "modules/actions/action.h"
#include "zqkrnl/prg.h"
#include "zqkrnl/prot.h"

namespace {

// In the order of their bits.
constexpr const char16_t* kRightNames[] = {u"$INS_CARD", u"$UPD_CARD", u"$DEL_CARD", u"$CREAT_SIMPL_MAC",
                                           u"$CREAT_COMPL_MAC"};
enum Right : uint32_t { kInsert = 1, kUpdate = 2, kDelete = 4, kSimpleMacros = 8, kComplexMacros = 16 };

// An action needs one of its groups, and one of its rights if it has any.
struct Demand {
  uint32_t first_id, last_id;
  uint32_t groups;
  uint32_t rights = 0;
};
constexpr Demand One(uint32_t id, uint32_t groups, uint32_t rights = 0) { return {id, id, groups, rights}; }

constexpr Demand kDemands[] = {
    One(kActHelpMenu, 0xF),
    One(kActSystemHelp, 0x1),
    One(kActProgramHelp, 0x2),
    One(kActFieldHelp, 0x4),
    One(kActProcedureHelp, 0x8),
    One(kActInsertRecord, 0x10000, kInsert),
    One(kActUpdateRecord, 0x20000, kUpdate),
    One(kActDeleteRecord, 0x40000, kDelete),
    One(kActNewSearch, 0x80),
    One(kActPrintReport, 0x2000),
    One(kActPrintCustomReport, 0x4000),
    One(kActPrinterSetup, 0x8000),
    One(kActUndoRecord, 0x80),
    One(kActRecordMacroMenu, 0x80000),
    {kActCreateUpdateMacro, kActCreateInsertMacro, 0x80000, kComplexMacros},
    One(kActRemoveRecordMacro, 0x80000, kComplexMacros),
    One(kActRecordSeparator, 0x80000),
    One(kActSecondRecordSeparator, 0x80000),
    One(kActSearchMenu, 0xC00),
    One(kActCreateSimpleSearch, 0x400, kSimpleMacros),
    One(kActCreateComplexSearch, 0x400, kComplexMacros),
    One(kActDirectSearch, 0x800),
    One(kActRemoveSearchMacro, 0x400, kSimpleMacros | kComplexMacros),
    One(kActSearchSeparator, 0x400),
    One(kActSecondSearchSeparator, 0x400),
    {kActSelectionMenu, kActNextRow, 0x200},
    One(kActSelectRow, 0x200),
    One(kActQueryMenu, 0x1000),
    One(kActCreateQuery, 0x1000, kComplexMacros),
    One(kActRemoveQuery, 0x1000, kComplexMacros),
    {kActQuerySeparator, kActIgnored, 0x1000},
    One(kActSecondQuerySeparator, 0x1000),
    One(kActOptionsMenu, 0x87570),
    One(kActDefaultAnswers, 0x40),
    {kActToggleFirstToolbar, kActToggleStatusBar, 0x10},
    One(kActToggleSelectionBuffer, 0x100),
    {kActMacrosMenu, kActSaveMacros, 0x81400},
    {kActDefaultAnswersMenu, kActDeleteDefaultAnswers, 0x40},
    {kActToolFormatsMenu, kActDeleteToolFormats, 0x20},
    {kActPrintSettingsMenu, kActDeletePrintSettings, 0x4000},
};

const Demand* DemandOf(uint32_t id) {
  for (const Demand& demand : kDemands) {
    if (id >= demand.first_id && id <= demand.last_id) return &demand;
  }
  return nullptr;
}

// Asks for each right once: one that nobody has defined brings a message.
class Judge {
 public:
  bool Denies(uint32_t id) {
    const Demand* demand = DemandOf(id);
    return demand && (!(demand->groups & PrgGetActionGrpL()) || LacksRightsFor(id));
  }
  bool LacksRightsFor(uint32_t id) {
    const Demand* demand = DemandOf(id);
    if (!demand || !demand->rights) return false;
    for (size_t bit = 0; bit < std::size(kRightNames); ++bit) {
      if (demand->rights >> bit & 1 && IsGranted(bit)) return false;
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

bool ActIsDeniedB(uint32_t id) { return Judge().Denies(id); }

bool ActIsDeniedBySystemRightsB(uint32_t id) { return Judge().LacksRightsFor(id); }

void ActWithdrawDeniedActionsV() {
  Judge judge;
  actions::ForEachEffective(
      0, [](const _ActionS& action) { return action.alive; },
      [&](_ActionS& action) {
        // A program may redefine an action that its groups leave out, but nobody's rights.
        const bool is_common = action.module->type == kModuleCommon;
        const bool is_denied = is_common ? judge.Denies(action.id) : judge.LacksRightsFor(action.id);
        if (is_denied && ActIsHndValidB(&action)) actions::Withdraw(action);
      });
}
