// The start of a program (zqkrnl/prgstart.h):
//
//   connections > login > its date > rights > loading > actions and menu bar > kEventVariablesInit
//     > standard forms > commit mode > kEventProgramInit > kEventProgramStarting
#include "environment/windows/wait_cursor.h"
#include "fields/loading/whole_load.h"
#include "foundation/errors/internal_error.h"
#include "foundation/errors/messages.h"
#include "foundation/text/fixed_text.h"
#include "foundation/text/format.h"
#include "platform/desktop/desktop.h"
#include "program/runtime/chaining.h"
#include "program/runtime/connections.h"
#include "program/runtime/instance.h"
#include "program/runtime/standard_forms.h"
#include "program/runtime/start_trace.h"
#include "program/security/security_block.h"
#include "resources/messages.h"
#include "siblings/controls.h"
#include "siblings/forms.h"
#include "siblings/scripts.h"
#include "zqkrnl/act.h"
#include "zqkrnl/cardstd.h"
#include "zqkrnl/desktoptypes.h"
#include "zqkrnl/env.h"
#include "zqkrnl/err.h"
#include "zqkrnl/fldsql.h"
#include "zqkrnl/fldval.h"
#include "zqkrnl/kxgrp.h"
#include "zqkrnl/menu.h"
#include "zqkrnl/prgaction.h"
#include "zqkrnl/prgforms.h"
#include "zqkrnl/prgload.h"
#include "zqkrnl/prgstart.h"
#include "zqkrnl/prot.h"
#include "zqkrnl/safe.h"
#include "zqkrnl/sbox.h"
#include "zqkrnl/wutsupervisor.h"

namespace {

constexpr uint32_t Here(uint16_t number) { return Place(Module::PRGINIT, number); }

uint32_t Setting(_EnvEntryE entry) {
  uint32_t value = 0;
  Expect(EnvGetEntryValF(nullptr, entry, &value), Here(1));
  return value;
}

bool HasRight(const char16_t* entry) { return ProtIsAssignValTrueB(nullptr, u"$SYSTEM", entry); }

bool HasFields(const char16_t* group_name) {
  const KXGrp* group = KXGrp::FindGrpPo(group_name);
  return group && group->GetNbOfFldU() > 0;
}

void DisableAction(_ActionS* action) {
  if (action) ActDisableActionF(action, false);
}

void IntroduceToSupervisor(const _PrgInstS& program) {
  const ResultCode status = WutGetLocalCommHndH() ? kSuccess : WutInitLocalCommF();
  Expect(status, Here(2));
  TraceStartStep(u"Local communication initialized", status);
  char16_t identity[47];
  FormatInto(identity, u"%u,%S,%s", {program.id, program.system, program.name});
  SendTextToSupervisor(kRequestProgramInformation, identity);
  TraceStartStep(u"Program Information send to ZQRUN if present");
}

void RedirectOutput(uint32_t options) {
  if (!(options & (kPrgNoOutput | kPrgOutputToLog))) return;
  PrgRedirectOutToLogV(!(options & kPrgNoOutput));
  TraceStartStep(options & kPrgNoOutput ? u"Output disabled" : u"Output redirected to log file");
}

// Loads the user's profile. `refusal` becomes the message that tells which right is missing, or 0.
ResultCode LoadProfile(_PrgInstS& program, bool begins_session, uint32_t& refusal) {
  refusal = 0;
  const ResultCode status = LoadUserProfile(program.system, program.name, &program.profile);
  if (status != kSuccess || !begins_session) return status;
  if (!HasRight(u"$LOGIN")) {
    refusal = kMessageNoLoginRight;
  } else if (!HasRight(u"$EXEC_PROG")) {
    refusal = kMessageNoRunRight;
  }
  return status;
}

ResultCode CheckRights(_PrgInstS& program, uint64_t supervisor_answer) {
  ResultCode status = TraceStartStep(u"Security block loaded", PrgLoadSecurityF(supervisor_answer));
  if (status != kSuccess) return status;
  const bool begins_session = supervisor_answer <= 1;
  uint32_t refusal;
  status = LoadProfile(program, begins_session, refusal);
  if ((status || refusal) && security::ReadInsteadOfCopy(program.security))
    status = LoadProfile(program, begins_session, refusal);
  if (TraceStartStep(u"Security Profile loaded", status) != kSuccess) return status;
  if (refusal) {
    ShowMessage(refusal, {});
    return TraceStartStep(refusal == kMessageNoLoginRight ? u"Login disabled for this context"
                                                          : u"Program execution disabled for this context",
                          kAlreadyShown);
  }
  WutComputeResizeRatiosV();
  return kSuccess;
}

void PrepareActions(_PrgInstS& program) {
  if (!(program.options & kPrgNoConnections)) {
    DbConnFreeCacheV(DbVltConnH());
    TraceStartStep(u"Database Cache cleaned-up");
  }
  ActWithdrawDeniedActionsV();
  ActCatDisableAllActionV(kActCategoryCardInDb);
  TraceStartStep(u"Action realized");
  if (program.options & kPrgUserInterface) {
    const ResultCode status = MenuCreateBarMenuF(u"$BAR_MENU");
    Expect(status, Here(3));
    TraceStartStep(u"Menu Bar created", status);
  }
  if (!HasRight(u"$ACCESS_IDS")) {
    program.base.debugger_locked = 1;
    TraceStartStep(u"ZEZA access locked for this context");
  }
}

void CreateForms(const _PrgInstS& program) {
  ResultCode status = CreateRecordForm(program.has_list_group ? kPrgWholeHeight / 2 + 1 : kPrgWholeHeight);
  Expect(status, Here(4));
  TraceStartStep(u"Main Vertical Form initialized", status);
  if (!program.has_list_group) return;
  status = CreateListForm(kPrgWholeHeight - PrgGetStdVFormSizeI(), PrgGetStdVWndHndH());
  Expect(status, Here(5));
  TraceStartStep(u"Main Horizontal Form initialized", status);
}

void BuildInterface(const _PrgInstS& program) {
  siblings::CtlrEnableTooltipsV();
  TraceStartStep(u"Tooltip initialized");
  if (HasUserInterface()) CreateForms(program);
  if (!program.main_card) {
    CardInitStdFormsV();
    TraceStartStep(u"No main card found. Main group initialized");
  }
  if (!(PrgGetActionGrpL() & kPrgManagesRecords)) return;
  if (HasUserInterface()) {
    const ResultCode status =
        SboxCreateWndF(PrgIsStdWindowUseDockingB() ? PrgGetStdVWndHndH() : PrgGetClientWndH());
    // The selection buffer needs a main group.
    if (!program.tavrix_mode || status != kNotFound) Expect(status, Here(6));
    TraceStartStep(u"Selection Buffer initialized", status);
  }
  ActCatDisableAllActionV(kActCategoryCommit);
}

void ExpectFoundOrNot(ResultCode result, uint32_t place) {
  if (result != kNotFound) Expect(result, place);
}

void SetUpStandardGroups(_PrgInstS& program) {
  const bool has_record_group = HasFields(PrgGetStdVGrpNamePsz());
  program.has_list_group = HasFields(PrgGetStdHGrpNamePsz());
  program.has_print_group = HasFields(PrgGetStdPGrpNamePsz());
  if (program.main_card) {
    CardInitStdFormsV();
    TraceStartStep(u"Main card found and initialized");
  }
  if (program.options & kPrgUserInterface) BuildInterface(program);

  const bool commits_at_once =
      !(program.options & kPrgNoConnections) && (DbConnCapsU(DbDataConnH()) & kDbCommitAtOnce);
  program.commit_delay = commits_at_once ? 0 : static_cast<int32_t>(Setting(kEnvCommitDelay));
  program.confirm_level = Setting(kEnvConfirmation);
  if (program.options & kPrgUserInterface) {
    if (has_record_group) ExpectFoundOrNot(siblings::FormFirstDisplayF(program.record_form), Here(7));
    siblings::FormResetEditF(program.record_form);
  }
  if (has_record_group) ExpectFoundOrNot(FldGrpSetAllValChgStateF(PrgGetStdVGrpNamePsz(), false), Here(8));
  if (program.has_list_group)
    ExpectFoundOrNot(FldGrpSetAllValChgStateF(PrgGetStdHGrpNamePsz(), false), Here(9));
  if (!program.has_print_group) {
    for (uint32_t id :
         {kActPrintCustomReport, kActLoadPrintSettings, kActSavePrintSettings, kActDeletePrintSettings})
      DisableAction(ActFindActionByIdH(0, id));
  }
  PrgSetAsyncModeV(Setting(kEnvAsynchronous));
  TraceStartLine(
      u"[%d] - Commit mode set to %d. Confirm level set to %d. Async=%d. Status=%d\n",
      {MisGetCurDataInstIdU(), program.commit_delay, program.confirm_level, PrgGetAsyncModeU(), kSuccess});
}

// Tells the user which scripts don't work. The program runs without them, and lacks what they would have
// checked or computed.
void TellOfUncompiledScripts() {
  constexpr TwoLanguages kTitle = {u"Scripts qui ne fonctionnent pas", u"Scripts That Don't Work"};
  constexpr TwoLanguages kWarning = {
      u"Le programme fonctionne sans ces scripts : des totaux et des contrôles peuvent manquer.\r\n",
      u"The program works without these scripts: totals and checks may be missing.\r\n"};
  const std::vector<siblings::UncompiledScript> uncompiled = siblings::SptTakeUncompiled();
  if (uncompiled.empty()) return;
  std::u16string message = kWarning.Now(), scripts;
  for (const siblings::UncompiledScript& script : uncompiled) {
    message += script.name + u": " + script.reason + u"\r\n";
    scripts += script.name + u"\r\n" + script.text + u"\r\n\r\n";
  }
  ErrOpenSptErrDlgV(nullptr, kTitle.Now(), scripts.c_str(), message.c_str(), -1, -1);
}

// Checks the rights, loads the program, and prepares its actions and forms. With a null date, a program file
// of any date will do.
ResultCode InitializeProgram(_PrgInstS& program, const _DatePacketS* date) {
  const uint32_t options = program.options;
  const uint64_t supervisor_answer = AskSupervisorAboutLogin();
  RedirectOutput(options);
  ResultCode status = options & kPrgLoadSecurity ? CheckRights(program, supervisor_answer) : kSuccess;
  if (status != kSuccess) return status;

  status = TraceStartStep(u"Program loading",
                          PrgLoadProgramF(program.system, program.name, kPrgAllSections, date, options));
  TellOfUncompiledScripts();
  if (status == kSuccess) PrepareActions(program);
  if (WutGetResizeXRatioD() != 1.0) DisableAction(ActFindActionH(0, u"$CFG_PRG_SAVE"));
  if (status != kSuccess) return status;

  PrgSetExitCodeV(0);
  if (options & kPrgLoadOnly) return kSuccess;
  TraceStartStep(u"Triggering VARINIT event");
  PrgTriggerEventUl(kEventVariablesInit, EventNumber(supervisor_answer <= 1), nullptr);
  TraceStartStep(u"VARINIT has been triggered");
  if (options & kPrgClassicMode) {
    FldBuildAllInitialChoiceListV();
    TraceStartStep(u"Field choice list has been checked");
  }
  SetUpStandardGroups(program);

  if (HasUserInterface()) {
    platform::SendMessageW(ProgramMainWindow(), PRGM_INFOCHANGED, 0, 0);
  } else {
    PrgOnInfoChgMsgL();
  }
  // There is no table of running programs here, since no other program could look into it.
  if (options & kPrgRegisterRunning) TraceStartStep(u"Program registred in the ROT");
  return kSuccess;
}

// Raises kEventProgramInit. Returns `refusal` when the program does not want to run.
ResultCode RaiseProgramInit(ResultCode refusal) {
  if (PrgTriggerEventUl(kEventProgramInit, nullptr, nullptr) == 0) return TraceStartStep(u"PROGINIT succeed");
  TraceStartStep(u"PROGINIT failed", refusal);
  if (HasUserInterface()) platform::PostMessageW(ProgramMainWindow(), PRGM_STARTREFUSED, 0, 0);
  return refusal;
}

ResultCode RaiseStartingEvents(_PrgInstS& program) {
  program.started = true;
  if (program.options & kPrgLoadOnly) return kSuccess;
  TraceStartStep(u"Triggering PROGINIT");
  if (ResultCode refusal = RaiseProgramInit(kPrgStartRefused)) {
    program.started = false;
    return refusal;
  }
  TraceStartLine(u"[%d] - Triggering PROGSTARTING event.\n", {MisGetCurDataInstIdU()});
  PrgTriggerEventUl(kEventProgramStarting, nullptr, nullptr);
  TraceStartLine(u"[%d] - PROGSTARTING has been triggered.\n", {MisGetCurDataInstIdU()});
  if (!(program.options & kPrgClassicMode)) FldBuildAllInitialChoiceListV();
  return kSuccess;
}

ResultCode LoadAndRun(_PrgInstS& program, bool raise_init) {
  const WaitCursor wait;
  const WholeLoad load;  // the rights and the program are loaded as a whole
  const bool checks_date = !(program.options & kPrgNoConnections) && !Setting(kEnvSkipDateCheck);
  program.access_category = static_cast<uint32_t>(WutCallGodUl(kRequestStartValue, 0));
  _DatePacketS& date = program.date_at_start = {};
  ResultCode status = kSuccess;
  if (checks_date) {
    status = PrgReadPrgLastModifDateF(program.system, program.name, !(program.options & kPrgQuietDateCheck),
                                      &date);
    TraceStartLine(u"[%d] - Reading Program Last modif date. Date=%d-%d-%d %d:%d:%d Status=%d\n",
                   {MisGetCurDataInstIdU(), date.year, date.month, date.day, date.hour, date.minute,
                    date.second, status});
  }
  if (status == kSuccess) status = InitializeProgram(program, checks_date ? &date : nullptr);
  return status == kSuccess && raise_init ? RaiseStartingEvents(program) : status;
}

// The data instance of a load that is only meant to write the program's files, in a language (0: the user's).
// It stands in for the caller's: nobody logs in, and the host can't install its scripts' functions.
class TemporaryInstance {
 public:
  TemporaryInstance(bool wanted, uint32_t language) {
    if (!wanted) return;
    constexpr _EnvEntryE kLogin[] = {kEnvLoginUser, kEnvLoginCompanyCode, kEnvLoginCompanyName};
    const std::u16string login[] = {EnvGetLoginUsrCodePsz(), EnvGetLoginCompanyCodePsz(),
                                    EnvGetLoginCompanyNamePsz()};
    if (language == 0) language = EnvGetCurLangU();
    siblings::InstalledScripting scripting = siblings::SptGetInstalled();
    is_entered_ = Expect(status_ = MisEnterMultiThreadF(), Here(11));
    if (!is_entered_) return;
    for (size_t i = 0; i < std::size(login); ++i)
      Expect(EnvSetEntryValF(nullptr, kLogin[i], login[i].c_str()), Here(13));
    Expect(EnvSetEntryValF(nullptr, kEnvLanguage, &language), Here(14));
    siblings::SptInstallV(std::move(scripting));
  }
  ~TemporaryInstance() {
    if (!is_entered_) return;
    Expect(MisLeaveMultiThreadF(), Here(12));
    // The main window still has the other program's title.
    if (PrgIsStartedB()) PrgSetPrgNameV(PrgGetFullNamePsz());
  }
  TemporaryInstance(const TemporaryInstance&) = delete;
  ResultCode status() const { return status_; }

 private:
  ResultCode status_ = kSuccess;
  bool is_entered_ = false;
};

}  // namespace

ResultCode PrgExStartPrgF(uint32_t program_id, const char16_t* system, const char16_t* name,
                          const char16_t* command_line, const char16_t* repository_name, uint32_t options,
                          uint64_t, bool raise_init, uint32_t language, const char16_t* data_name) {
  if (!CurrentProgram()) return kBadHandle;
  if (!system || !name) return kBadParameter;
  const TemporaryInstance temporary(options & kPrgLoadOnly, language);
  if (temporary.status() != kSuccess) return temporary.status();

  _PrgInstS& program = *CurrentProgram();
  if (program.is_taken) return kBadMode;
  TraceStartStep(u"Initializing Program Instance");
  program.options = options | kPrgAlwaysSet;
  program.tavrix_mode = !(options & kPrgClassicMode);
  if (options & kPrgTavrixDesign) program.tavrix_design_mode = true;
  if (options & kPrgLoadOnly) siblings::SptDisableAllEventsV();
  if (HasUserInterface() && !ProgramMainWindow())
    return TraceStartStep(u"Error - GlobWnd cannot be NULL if not in batch", kBadParameter);

  program.id = program_id;
  program.system = system;
  program.name = name;
  program.command_line = command_line;
  IntroduceToSupervisor(program);
  if (options & kPrgUserInterface) EnvProcessMiniDumpFilesV();

  ProgramConnections connections;
  if (!program.repository) {
    if (ResultCode status = connections.OpenAndLogIn(repository_name, data_name, options, language))
      return status;
  } else if (!(options & kPrgNoConnections)) {
    if (ResultCode status = connections.OpenData(data_name)) return status;
  }
  program.is_taken = !(options & kPrgConnectOnly);
  const ResultCode status = program.is_taken ? LoadAndRun(program, raise_init) : kSuccess;
  if (status == kSuccess) {
    connections.Keep();
    return kSuccess;
  }
  program.is_taken = false;
  if (options & kPrgExitOnFailure) {
    connections.Close();
    SafeEmergencyExitV(0);
  }
  return status;
}

ResultCode PrgStartPrgF(uint32_t program_id, const char16_t* system, const char16_t* program,
                        const char16_t* command_line, const char16_t* repository_name) {
  return PrgExStartPrgF(program_id, system, program, command_line, repository_name, kPrgStandardOptions, 0,
                        false, 0, nullptr);
}

ResultCode PrgSendProgInitEventF() {
  TraceStartStep(u"Late Triggering PROGINIT");
  const ResultCode status = RaiseProgramInit(kProgrammerRefused);
  if (status != kSuccess && Program().repository) CloseCurrentConnections();
  return status;
}

int32_t PrgChkVersionF(const char16_t* version) {
  return TextOrEmpty(version) == u"021000" || TextOrEmpty(version) == u"020000" ? 0 : -1;
}
