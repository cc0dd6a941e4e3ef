#include "program/runtime/connections.h"

#include "environment/windows/wait_cursor.h"
#include "foundation/errors/internal_error.h"
#include "foundation/text/fixed_text.h"
#include "program/runtime/instance.h"
#include "program/runtime/start_trace.h"
#include "siblings/login.h"
#include "zqkrnl/env.h"
#include "zqkrnl/prgstart.h"
#include "zqkrnl/tasks.h"
#include "zqkrnl/wutsupervisor.h"

namespace {

constexpr uint32_t kMaskOfData = 0, kMaskOfRepository = 2;

ResultCode OpenConnection(const char16_t* name, uint32_t mask, _DbConnectS*& connection) {
  ResultCode status = kSuccess;
  connection = DbConnOpenH(name, mask, &status);
  if (!connection) return status ? status : kAlreadyShown;
  return DbConnLogOnF(connection) == kSuccess ? kSuccess : kAlreadyShown;
}

void CloseBoth(_DbConnectS* repository, _DbConnectS* data) {
  CardCloseStdCursorsV();
  _PrgInstS* program = CurrentProgram();
  for (_DbConnectS* connection : {data == repository ? nullptr : data, repository}) {
    if (!connection) continue;
    if (DbDataConnH() == connection) DbSetDataConnV(nullptr);
    if (DbVltConnH() == connection) DbSetVltConnV(nullptr);
    if (program && program->unnamed_data == connection) program->unnamed_data = nullptr;
    DbConnCloseF(connection);
  }
  if (program) program->repository = nullptr;  // the next start asks for a login again
}

void Announce(_GodRequestE request, _EnvEntryE entry, char16_t* text) {
  text[TrimRight(text).size()] = 0;
  SendTextToSupervisor(request, text);
  Expect(EnvSetEntryValF(nullptr, entry, text), Place(Module::PRGINIT, 10));
}

ResultCode LogIn(uint32_t& language) {
  char16_t user[siblings::kLoginCodeSize], company[siblings::kLoginCodeSize];
  char16_t company_name[siblings::kLoginNameSize] = {};
  CopyCut(user, EnvGetLoginUsrCodePsz());
  CopyCut(company, EnvGetLoginCompanyCodePsz());
  const ResultCode answer = siblings::LoginDialog(MisGetFatherWndH(), user, company, company_name, language);
  ResultCode status = kAlreadyShown;
  if (answer == kSuccess || answer == kLoginError) status = answer;
  if (answer == kOperationCanceled) status = kUserCanceled;
  if (TraceStartStep(u"Login to Talvik", status) != kSuccess) return status;
  CurrentProgram()->has_logged_in = true;
  Announce(kRequestLoginUser, kEnvLoginUser, user);
  Announce(kRequestLoginCompanyCode, kEnvLoginCompanyCode, company);
  Announce(kRequestLoginCompanyName, kEnvLoginCompanyName, company_name);
  return kSuccess;
}

}  // namespace

ResultCode ProgramConnections::Open(const char16_t* repository_name, const char16_t* data_name) {
  const WaitCursor wait;
  is_used_ = true;
  ResultCode status =
      DbVltConnH() ? kSuccess : OpenConnection(repository_name, kMaskOfRepository, repository_);
  if (TraceStartStep(u"Opening Repository connection", status) != kSuccess) return status;
  if (repository_) DbSetVltConnV(repository_);
  CurrentProgram()->repository = DbVltConnH();
  return OpenData(data_name);
}

ResultCode ProgramConnections::OpenData(const char16_t* data_name) {
  is_used_ = true;
  _PrgInstS& program = *CurrentProgram();
  const bool has_name = !TextOrEmpty(data_name).empty();
  if (DbDataConnH() && !(has_name && DbDataConnH() == program.unnamed_data)) return kSuccess;
  ResultCode status = kSuccess;
  if (has_name)
    status = TraceStartStep(u"Opening data connection", OpenConnection(data_name, kMaskOfData, data_));
  if (status != kSuccess) return status;
  if (!has_name) program.unnamed_data = DbVltConnH();
  DbSetDataConnV(has_name ? data_ : DbVltConnH());
  return kSuccess;
}

ResultCode ProgramConnections::OpenAndLogIn(const char16_t* repository_name, const char16_t* data_name,
                                            uint32_t options, uint32_t language) {
  ResultCode status = options & kPrgNoConnections ? kSuccess : Open(repository_name, data_name);
  if (status != kSuccess || options & kPrgLoadOnly || AskSupervisorAboutLogin() > 1) return status;
  if (language == 0) language = EnvGetCurLangU();
  status = LogIn(language);
  EnvSetCurLangV(language);
  return status;
}

void ProgramConnections::Close() {
  if (!std::exchange(is_used_, false)) return;
  CloseBoth(repository_, data_);
  if (!login_) return;
  CurrentProgram()->repository = login_;  // another start may use this login
  DbSetDataConnV(former_data_);
}

void CloseCurrentConnections() { CloseBoth(DbVltConnH(), DbDataConnH()); }

uint64_t AskSupervisorAboutLogin() {
  const _MasterS* master = MisFindCurMasterP();
  if (!master || !master->supervisor_window) return 1;
  const uint64_t answer = WutCallGodUl(kRequestMainWindow, reinterpret_cast<uint64_t>(master->main_window));
  return Program().has_logged_in ? 1 : answer;
}

void SendTextToSupervisor(uint32_t request, const char16_t* text) {
  WutSendPacketToGodUl(request, 0, text,
                       static_cast<uint32_t>((platform::wcslen(text) + 1) * sizeof(char16_t)));
}

ResultCode PrgConnectToDbF(const char16_t* repository_name, uint64_t, uint32_t language) {
  if (!CurrentProgram()) return kBadHandle;
  if (!WutGetLocalCommHndH()) WutInitLocalCommF();  // the supervisor hears who has logged in
  ProgramConnections connections;
  const ResultCode status = connections.OpenAndLogIn(repository_name, nullptr, 0, language);
  if (status == kSuccess) connections.Keep();
  return status;
}
