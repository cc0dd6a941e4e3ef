// The actions of the options menu: bars and windows that are switched, and settings that are loaded, saved or
// deleted at a level that the user chooses.
#include <algorithm>

#include "environment/levels.h"
#include "fields/loading/repository_query.h"
#include "modules/persistence/item.h"
#include "program/actions/handlers.h"
#include "program/macros/macro.h"
#include "program/runtime/transactions.h"
#include "siblings/forms.h"
#include "zqkrnl/act.h"
#include "zqkrnl/atom.h"
#include "zqkrnl/env.h"
#include "zqkrnl/flddefault.h"
#include "zqkrnl/mbox.h"
#include "zqkrnl/pers.h"
#include "zqkrnl/prgcfg.h"
#include "zqkrnl/prgload.h"
#include "zqkrnl/sbox.h"
#include "zqkrnl/wutwindow.h"

namespace actions {
namespace {

using platform::TextOrEmpty, platform::TrimRight;

// ---- The operations, for the running program

ResultCode LoadMacros(const char16_t* program, int32_t, const char16_t* name) {
  // Those that have been loaded before are loaded anew.
  for (uint32_t id : macros::MenuIds()) {
    const _MacroS* macro = macros::Find(id);
    if (macro && macro->scope == kMacroScopeOption && macro->scope_id == name) MacroDelMacroF(id);
  }
  return MacroReadScopeMacrosFromVltF(PrgGetSysNamePsz(), program, kMacroScopeOption, name);
}

ResultCode LoadToolFormats(const char16_t* program, int32_t level, const char16_t* name) {
  PersDelAllPersistenceV(kPersToolFormats);
  const ResultCode result = PersLoadToolFormatFromVltF(PrgGetSysNamePsz(), program, EnvGetCurLangU(),
                                                       kPersToolFormats, level, name);
  return result ? result : PersApplyToolFormatF(kPersToolFormats, level, name);
}

ResultCode DeleteToolFormats(const char16_t* program, int32_t level, const char16_t* name) {
  const ResultCode result =
      PersDelToolFormatFromVltF(PrgGetSysNamePsz(), program, EnvGetCurLangU(), kPersToolFormats, level, name);
  return result ? result : PrgCfgDelScrFormatFromVltF(program, level, name);
}

ResultCode SaveToolFormats(const char16_t* program, int32_t level, const char16_t* name) {
  // All layouts of the level are written anew, those of closed tools included. These are read first, since
  // loading another level may have taken them from memory.
  ResultCode result =
      persistence::LoadToolFormats(PrgGetSysNamePsz(), program, EnvGetCurLangU(), kPersToolFormats, level,
                                   name, persistence::Existing::kKept);
  if (!result) result = PersCollectToolFormatF(kPersToolFormats, level, name);
  if (result) return result;
  // A local file is replaced in one step. Deleted first, it would be lost when the saving fails.
  const bool replaces_file =
      (level == kPersWorkstation || level == kPersUser) && PersHasAccessLevelItemB(level);
  result = replaces_file ? PrgCfgDelScrFormatFromVltF(program, level, name)
                         : DeleteToolFormats(program, level, name);
  if (result) return result;
  return PersSaveToolFormatToVltF(PrgGetSysNamePsz(), PrgGetSectFullPathPsz(), program, EnvGetCurLangU(),
                                  kPersToolFormats, level, name);
}

ResultCode SavePrintSettings(const char16_t* program, int32_t level, const char16_t* name) {
  return PrgCfgSavePrtDefF(program, level, name, PrgGetStdPGrpNamePsz());
}

// ---- What each action asks, does and says

// What the dialog needs to know of a kind of settings.
struct Kind {
  const char16_t* names;  // the SQL command that lists the options
  const char16_t* exists;
  const char16_t *right, *allowed_levels;
  bool has_local_levels;  // those of workstation and user lie in files
};
constexpr Kind kMacros = {u"$SELOPTMACRO", nullptr, nullptr, nullptr, false};
constexpr Kind kAnswers = {
    u"$SELRITABLE",
    u"SELECT RIRELNAME FROM APPIMPANS WHERE APPSYSTNAME=:APPSYSTNAME AND APPNAME=:APPNAME AND LANGUE=:LANGUE "
    u"AND RIACCESS=:ACCESS AND RIRELNAME=:RELNAME",
    u"$SAVE_VAL_DEF", nullptr, false};
constexpr Kind kTools = {
    u"$SELTOOLFORMAT",
    u"SELECT TOOLRELNAME FROM APPTOOLFORMAT WHERE APPSYSTNAME=:APPSYSTNAME AND APPNAME=:APPNAME AND "
    u"LANGUE=:LANGUE AND TOOLACCESS=:ACCESS AND TOOLRELNAME=:RELNAME",
    u"$SAVE_TOOL_FMT", u"$SAVE_TOOL_FMT_2", true};
constexpr Kind kPrinting = {
    u"$SELPRTTABLE",
    u"SELECT PRTRELNAME FROM APPPRTDEF WHERE APPSYSTNAME=:APPSYSTNAME AND APPNAME=:APPNAME AND "
    u"PRTACCESS=:ACCESS AND PRTRELNAME=:RELNAME",
    u"$SAVE_PRT_DEF", nullptr, false};

enum Verb { kLoad, kSave, kDelete };

struct Setting {
  uint32_t id;
  const Kind* kind;
  Verb verb;
  uint32_t prompt;
  const char16_t *title, *failure, *success;
  ResultCode (*run)(const char16_t* program, int32_t level, const char16_t* name);
};
constexpr Setting kSettings[] = {
    {kActLoadMacros, &kMacros, kLoad, kCfgNoPrompt, u"$RMA", u"$MNL", u"$MAL", LoadMacros},
    {kActLoadDefaultAnswers, &kAnswers, kLoad, kCfgPromptLoadDefaults, u"$RRI", u"$RNR", u"$RIR",
     PrgCfgLoadValDefFromVltF},
    {kActSaveDefaultAnswers, &kAnswers, kSave, kCfgPromptSaveDefaults, u"$SRI", u"$RNS", u"$RIS",
     PrgCfgSaveValDefF},
    {kActDeleteDefaultAnswers, &kAnswers, kDelete, kCfgPromptDeleteDefaults, u"$DRI", u"$IND", u"$RID",
     PrgCfgDeleteValDefF},
    {kActLoadToolFormats, &kTools, kLoad, kCfgPromptLoadScreenFormat, u"$RSF", u"$SNR", u"$SFR",
     LoadToolFormats},
    {kActSaveToolFormats, &kTools, kSave, kCfgPromptSaveScreenFormat, u"$SSF", u"$SNS", u"$SFS",
     SaveToolFormats},
    {kActDeleteToolFormats, &kTools, kDelete, kCfgPromptDeleteScreenFormat, u"$DSF", u"$SND", u"$SFD",
     DeleteToolFormats},
    {kActLoadPrintSettings, &kPrinting, kLoad, kCfgPromptLoadReportFormat, u"$RPR", u"$PNR", u"$PRR",
     PrgCfgLoadPrtDefFromVltF},
    {kActSavePrintSettings, &kPrinting, kSave, kCfgPromptSaveReportFormat, u"$SPR", u"$PNS", u"$PRS",
     SavePrintSettings},
    {kActDeletePrintSettings, &kPrinting, kDelete, kCfgPromptDeleteReportFormat, u"$DPR", u"$PND", u"$PRD",
     PrgCfgDeletePrtDefF},
};

constexpr uint32_t kMostName = 32;

// Returns the level that the user chooses, or a negative number when he cancels.
int32_t AskForLevel(const Setting& setting, char16_t* name) {
  const char16_t* title = u"";
  Expect(AtomGetGTxtF(setting.title, &title), At(20));
  const Kind& kind = *setting.kind;
  if (&kind == &kMacros) return PrgCfgOpenMacroDlgI(title, name, kMostName, kind.names);
  const bool reads = setting.verb != kSave, writes = setting.verb != kLoad;
  return PrgCfgOpenCfgDlgI(title, name, kMostName, reads ? kind.names : nullptr,
                           reads ? kind.exists : nullptr, writes ? kind.right : nullptr,
                           writes ? kind.allowed_levels : nullptr,
                           reads ? kCfgLoadOrDeleteDialog : kCfgSaveDialog, setting.prompt);
}

void RunSetting(const Setting& setting) {
  if (StartRepositoryTransaction() != kSuccess) return;
  char16_t typed[kMostName + 1] = {};
  const int32_t level = AskForLevel(setting, typed);
  if (level < 0) return;

  KeyText<kMostModuleName> program;  // the same for every spelling
  program.Set(PrgGetNamePsz());
  const std::u16string name(
      TrimRight(TextOrEmpty(level == kCfgOption ? typed : NameAtLevel(level, program.text))));
  ResultCode result = setting.run(PrgGetNamePsz(), level, name.c_str());
  // A statement has run even at a local level, and its lock must go.
  if (setting.verb != kLoad) {
    const bool is_local = setting.kind->has_local_levels && (level == kCfgWorkstation || level == kCfgUser);
    if (!result && !is_local)
      result = PrgChgPrgLastModifDateF(nullptr, PrgGetSysNamePsz(), PrgGetNamePsz(), nullptr);
    if (!result) result = CommitRepositoryTransaction();
    if (result) Expect(DbConnRollbackF(DbVltConnH()), At(21));
  }
  if (result) return ShowFailure(setting.failure);
  MboxDispTxtWithAtomV(setting.success);
}

}  // namespace

// Loads, saves or deletes settings. Each action with this handler has a row in kSettings.
void UseSettings(uint32_t id) { RunSetting(*std::ranges::find(kSettings, id, &Setting::id)); }

// ---- Switches

void ToggleBar(uint32_t id) {
  _ActionS* action = ActFindActionByIdH(0, id);
  const bool shown = !ActIsCheckMarkB(action);
  Expect(shown ? ActCheckMarkActionF(action) : ActUncheckMarkActionF(action), At(22));

  const _PrgInstS& program = Program();
  if (!program.toolbar_ids[0] || !program.toolbar_ids[1] || !program.toggle_bar) ReportMissing(At(23));
  _PrgBarToggleS toggle = {_PrgBarToggleS::kStatusBar, 0, shown};
  if (id != kActToggleStatusBar)
    toggle = {_PrgBarToggleS::kToolbar, program.toolbar_ids[id - kActToggleFirstToolbar], shown};
  if (program.toggle_bar) Expect(program.toggle_bar(&toggle), At(24));
}

void EditDefaultAnswers() {
  siblings::Form* form = siblings::FormWithFocusH();
  const std::u16string group(TrimRight(TextOrEmpty(siblings::FormGetGrpNamePsz(form))));
  if (group.empty()) return WutBeepV();
  FldOpenDefValFldListDlgV(group.c_str(), siblings::FormWindowH(form));
}

void ToggleSelectionBuffer() { SboxShowWndF(!SboxIsWndVisibleB()); }

void SaveMacros() {
  if (StartRepositoryTransaction() == kSuccess) PrgCfgSaveMacroDlgV(PrgGetNamePsz());
}

}  // namespace actions

void PrgSetStdTBarIdV(uint32_t first_id, uint32_t second_id, PrgBarToggleFunc toggle) {
  _PrgInstS* program = CurrentProgram();
  if (!program) return;
  program->toolbar_ids[0] = first_id;
  program->toolbar_ids[1] = second_id;
  program->toggle_bar = toggle;
}
