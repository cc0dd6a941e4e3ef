#include "session.h"

#include <zqkrnl/envblock.h>

#include <cstring>
#include <utility>

std::optional<ProgramName> Session::TakeNextProgram() {
  ++programs_started_;
  return std::exchange(next_, std::nullopt);
}

uint64_t Session::SettingsPacket() const {
  _EnvBlockS block = {};
  if (EnvRetrieveEnvInfoF(0, &block, settings_path_.c_str()) != kSuccess) return 0;
  if (!user_.empty()) {
    EnvSetEntryValF(&block, kEnvLoginUser, user_.c_str());
    EnvSetEntryValF(&block, kEnvLoginCompanyCode, company_code_.c_str());
    EnvSetEntryValF(&block, kEnvLoginCompanyName, company_name_.c_str());
  }
  if (language_) block.language = language_;
  return CommPreparePacket({reinterpret_cast<const uint8_t*>(&block), sizeof block});
}

uint64_t Session::OnMessage(uint32_t code, uint64_t argument) {
  constexpr uint64_t kAskForLogin = 1, kLoggedIn = 2;
  switch (code) {
    case kRequestEnvironment:
      return SettingsPacket();
    case kRequestMainWindow:
      return programs_started_ > 1 ? kLoggedIn : kAskForLogin;
    case kRequestLanguage:
      language_ = static_cast<uint32_t>(argument);
      break;
    case kRequestChainFrom:  // a second program beside the first: this host runs one at a time
      next_.reset();
      break;
  }
  return 0;
}

uint64_t Session::OnPacket(uint32_t code, std::span<const uint8_t> data) {
  std::u16string text(data.size() / sizeof(char16_t), 0);
  std::memcpy(text.data(), data.data(), text.size() * sizeof(char16_t));
  text = text.c_str();
  if (code == kRequestLoginUser) user_ = text;
  if (code == kRequestLoginCompanyCode) company_code_ = text;
  if (code == kRequestLoginCompanyName) company_name_ = text;
  if (code == kRequestChainText1) {
    // "SYSTEM,PROGRAM"; a blank when the user has stayed after all.
    const size_t comma = text.find(u',');
    next_.reset();
    if (comma != text.npos) next_ = {text.substr(0, comma), text.substr(comma + 1)};
  }
  return 0;
}
