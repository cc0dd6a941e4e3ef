// A user's way from program to program (zqkrnl/supervisor.h).
#include <cstring>
#include <utility>

#include "foundation/errors/messages.h"
#include "zqkrnl/env.h"
#include "zqkrnl/envblock.h"
#include "zqkrnl/sbar.h"
#include "zqkrnl/supervisor.h"
#include "zqkrnl/wutsupervisor.h"

ProgramSession::ProgramSession(std::u16string settings, std::u16string system, std::u16string program)
    : settings_(std::move(settings)), next_(std::move(system) + u"," + program) {}

bool ProgramSession::TakeNext(bool has_started) {
  const std::u16string former = std::exchange(former_, {});
  if (!has_started) {
    next_ = former;
  } else if (programs_started_ > 0) {
    former_ = system_ + u',' + program_;
  }
  // The next program is a blank when the user has stayed after all.
  const std::u16string next = std::exchange(next_, {});
  if (next.find_first_not_of(u' ') == next.npos) return false;
  const size_t comma = next.find(u',');
  if (comma != next.npos) system_ = next.substr(0, comma);
  program_ = comma == next.npos ? next : next.substr(comma + 1);
  ++programs_started_;
  return true;
}

uint64_t ProgramSession::SettingsPacket() const {
  _EnvBlockS block = {};
  if (EnvRetrieveEnvInfoF(0, &block, settings_.c_str()) != kSuccess) return 0;
  if (!user_.empty()) {
    EnvSetEntryValF(&block, kEnvLoginUser, user_.c_str());
    EnvSetEntryValF(&block, kEnvLoginCompanyCode, company_code_.c_str());
    EnvSetEntryValF(&block, kEnvLoginCompanyName, company_name_.c_str());
  }
  if (language_) block.language = language_;
  return CommPreparePacket({reinterpret_cast<const uint8_t*>(&block), sizeof block});
}

uint64_t ProgramSession::OnMessage(uint32_t code, uint64_t argument) {
  constexpr uint64_t kAskForLogin = 1, kLoggedIn = 2;
  switch (code) {
    case kRequestEnvironment:
      return SettingsPacket();
    case kRequestMainWindow:
      return user_.empty() ? kAskForLogin : kLoggedIn;
    case kRequestLanguage:
      language_ = static_cast<uint32_t>(argument);
      break;
    case kRequestChainFrom: {  // the user asks for a second program beside the first
      constexpr TwoLanguages kText = {u"Un seul programme est ouvert à la fois : choisissez-le sans Ctrl.",
                                      u"Only one program is open at a time: choose it without Ctrl."};
      next_.clear();
      SbarDispErrV(kText.Now());
      break;
    }
  }
  return 0;
}

uint64_t ProgramSession::OnPacket(uint32_t code, std::span<const uint8_t> data) {
  std::u16string text(data.size() / sizeof(char16_t), 0);
  std::memcpy(text.data(), data.data(), text.size() * sizeof(char16_t));
  text = text.c_str();
  if (code == kRequestLoginUser) user_ = text;
  if (code == kRequestLoginCompanyCode) company_code_ = text;
  if (code == kRequestLoginCompanyName) company_name_ = text;
  if (code == kRequestChainText1) next_ = text;
  return 0;
}
