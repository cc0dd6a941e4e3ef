// Going on to another program, which the supervisor starts, and the right to do so (zqkrnl/prgstart.h).
#include "program/runtime/chaining.h"

#include "fields/loading/repository_query.h"
#include "foundation/errors/internal_error.h"
#include "foundation/text/fixed_text.h"
#include "foundation/text/format.h"
#include "platform/desktop/desktop.h"
#include "platform/process.h"
#include "program/runtime/connections.h"
#include "program/runtime/instance.h"
#include "zqkrnl/env.h"
#include "zqkrnl/menu.h"
#include "zqkrnl/prgstart.h"
#include "zqkrnl/wutsupervisor.h"

namespace {

constexpr uint32_t Here(uint16_t number) { return Place(Module::PRGMAIN, number); }

constexpr size_t kMostTarget = 128, kMostName = 16;
constexpr uint32_t kLastCategory = 999;  // more digits would not fit into the name of its right

// A system and a program, from "SYSTEM,PROGRAM". Both are empty without a comma.
struct Target {
  explicit Target(std::u16string_view text) {
    if (const size_t comma = text.find(u','); comma != text.npos) {
      system = text.substr(0, comma);
      name = text.substr(comma + 1);
    }
  }
  std::u16string system, name;
};

bool FitsOrReport(std::u16string_view target) {
  return Expect(target.size() <= kMostTarget ? kSuccess : kBadParameter, Here(30));
}

ResultCode Chain(const char16_t* target, const char16_t* command_line, uint32_t access_category,
                 uint32_t flags) {
  if (!CurrentProgram()) return kBadHandle;
  if (TextOrEmpty(target).empty()) return kFileNotFound;
  if (*target == u'~' || !FitsOrReport(target)) return kBadParameter;
  const Target next(target);
  if (PrgChkExecRightF(access_category, next.system.c_str(), next.name.c_str()) == 0)
    return kProtectionViolation;

  SendTextToSupervisor(kRequestChainText1, target);
  SendTextToSupervisor(kRequestChainText2, command_line);
  WutCallGodUl(kRequestChainTo, access_category);
  const bool host_closes = flags & kChainWithoutClose;
  if (host_closes ? flags & (kChainWithoutClose - 1) : flags) {
    WutCallGodUl(kRequestChainFrom, PrgGetPrgIdU());
    return kSuccess;
  }
  CurrentProgram()->access_category = access_category;
  if (!host_closes) platform::PostMessageW(ProgramMainWindow(), WM_CLOSE, 0, 0);
  return kSuccess;
}

std::u16string TargetOfCommandLine() {
  std::u16string line(TextOrEmpty(platform::GetCommandLineW()));
  platform::_wcsupr(line.data(), line.size() + 1);
  for (std::u16string_view option : {u"/PRG:", u"/DLL:"}) {
    const size_t at = line.find(option);
    if (at == line.npos) continue;
    const std::u16string rest = line.substr(at + option.size());
    return rest.substr(0, rest.find(kBlank));
  }
  return std::u16string(TextOrEmpty(PrgGetSysNamePsz())).append(u",").append(TextOrEmpty(PrgGetNamePsz()));
}

void OpenChainMenu() {
  constexpr int64_t kWithAltKey = 0x20000001;
  const std::u16string_view label = TextOrEmpty(MenuGetItemTxtPsz(kChainMenuName));
  const size_t mark = label.find(u'&');
  if (mark == label.npos || mark + 1 == label.size()) return;
  platform::PostMessageW(ProgramMainWindow(), platform::WM_SYSCHAR, label[mark + 1], kWithAltKey);
}

}  // namespace

ResultCode LoadUserProfile(const char16_t* system, const char16_t* program, _ProfileS** profile) {
  KeyText<kMostName> stored_system, stored_program;
  stored_system.Set(system);
  stored_program.Set(program);
  return ProtLoadProfileF(nullptr, nullptr, PrgGetSecurityH(), EnvGetLoginUsrCodePsz(), stored_system.text,
                          stored_program.text, 1, profile);
}

int32_t PrgChkExecRightF(uint32_t access_category, const char16_t* system, const char16_t* program) {
  if (!PrgGetSecurityH()) return -1;
  if (!TextOrEmpty(system).empty() && !TextOrEmpty(program).empty()) {
    _ProfileS* profile = nullptr;
    if (LoadUserProfile(system, program, &profile)) return 0;
    const bool allowed = ProtIsAssignValTrueB(profile, u"$SYSTEM", u"$EXEC_PROG");
    ProtFreeProfileF(profile);
    return allowed;
  }
  if (access_category == 0) return -1;
  if (access_category > kLastCategory) return 0;
  char16_t right[kMostName + 1];
  FormatInto(right, u"$EXEC_ACCESS_%u", {access_category});
  return ProtIsAssignValTrueB(nullptr, u"$SYSTEM", right);
}

ResultCode PrgChainPrgF(const char16_t* target, uint32_t access_category, uint32_t flags) {
  return Chain(target, u"", access_category, flags);
}

ResultCode PrgRestartPrgF() {
  return Chain(TargetOfCommandLine().c_str(), PrgGetCmdLinePsz(), Program().access_category, 0);
}

ResultCode ChainToMenu(const char16_t* target, uint32_t access_category) {
  if (!TextOrEmpty(target).starts_with(u'~') || !FitsOrReport(target)) return kBadParameter;
  const Target menu(target + 1);
  if (menu.name.empty() || menu.name.size() > kMostName || menu.system.size() > kMostName)
    return kBadParameter;
  if (PrgChkExecRightF(access_category, nullptr, nullptr) == 0) return kProtectionViolation;

  ResultCode result = MenuLoadChainMenuFromVltF(menu.system.c_str(), menu.name.c_str());
  if (result == kNotFound) result = MenuLoadChainMenuFromVltF(u"$SYSTEM", u"MENU");
  if (result != kNotFound) Expect(result, Here(31));
  uint32_t opens_menu = 0;
  EnvGetEntryValF(nullptr, kEnvChainMenus, &opens_menu);
  if (opens_menu) OpenChainMenu();
  return kSuccess;
}
