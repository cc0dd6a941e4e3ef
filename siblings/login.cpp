#include "siblings/login.h"

#include <algorithm>
#include <cstring>
#include <iterator>

#include "platform/desktop/desktop.h"
#include "platform/testhooks.h"
#include "zqkrnl/env.h"
#include "zqkrnl/prot.h"

namespace siblings {
namespace {

constexpr uint32_t kMostFailures = 3;
constexpr uint32_t kFrench = 1;

const platform::ResetStep reset{[](std::vector<std::string>&) { LoginAnswers() = {}; }};

// A plain assignment to memory that nobody reads again would be left out by the compiler.
void WipePassword(LoginEntry& entry) { explicit_bzero(entry.password, sizeof entry.password); }

void ShowRefusal(WindowHandle owner, uint32_t language) {
  const bool in_french = language == kFrench;
  platform::MessageBoxW(
      owner,
      in_french ? u"Utilisateur inconnu ou mot de passe incorrect." : u"Unknown user or wrong password.",
      in_french ? u"Connexion" : u"Login", kButtonsOk | kIconExclamation);
}

// The settings name the companies; one without a name is called by its code.
void FindCompanyName(const char16_t* code, char16_t (&name)[kLoginNameSize]) {
  name[0] = 0;
  if (*code) IniReadPrivateProfileStrI(u"COMPANY", code, code, name, kLoginNameSize - 1);
}

template <size_t N>
void Copy(char16_t (&target)[N], const char16_t (&source)[N]) {
  std::copy(std::begin(source), std::end(source), target);
}

}  // namespace

LoginEntry::~LoginEntry() { WipePassword(*this); }

LoginCheck::Next LoginCheck::Test(WindowHandle owner, LoginEntry& entry) {
  ResultCode answer = ProtExIsPwdValidF(nullptr, entry.user, entry.password);
  WipePassword(entry);
  result_ = answer;
  if (answer == kSuccess) return Next::kGoOn;
  if (answer != kBadParameter && answer != kNotFound) return Next::kEnd;
  ShowRefusal(owner, entry.language);
  result_ = kOperationCanceled;
  return ++failures_ < kMostFailures ? Next::kTryAgain : Next::kEnd;
}

ResultCode LoginDialog(WindowHandle owner, char16_t (&user)[kLoginCodeSize],
                       char16_t (&company)[kLoginCodeSize], char16_t (&company_name)[kLoginNameSize],
                       uint32_t& language, uint64_t login_parameter, uint32_t flags) {
  LoginTestAnswers& answers = LoginAnswers();
  if (!answers.user) return kLoginError;  // nobody to ask
  answers.calls.push_back({login_parameter, flags});

  LoginEntry entry;
  Copy(entry.user, user);
  Copy(entry.company, company);
  entry.language = language;
  LoginCheck check;
  LoginCheck::Next next;
  do {
    if (!answers.user(entry)) return kLoginError;
    next = check.Test(owner, entry);
  } while (next == LoginCheck::Next::kTryAgain);
  if (next == LoginCheck::Next::kEnd) return check.result();

  Copy(user, entry.user);
  Copy(company, entry.company);
  FindCompanyName(company, company_name);
  language = entry.language;
  return kSuccess;
}

ResultCode LoginGetIdentity(char16_t (&identity)[kLoginIdentitySize],
                            char16_t (&second)[kLoginIdentitySize]) {
  identity[0] = second[0] = 0;
  return LoginAnswers().client_number ? kSuccess : kNotFound;
}

ResultCode LoginGetClientNumber(const char16_t*, int16_t& number, uint32_t& second, uint32_t& third,
                                uint32_t& fourth) {
  if (!LoginAnswers().client_number) return kNotFound;
  number = *LoginAnswers().client_number;
  second = third = fourth = 0;
  return kSuccess;
}

LoginTestAnswers& LoginAnswers() {
  static auto* answers = new LoginTestAnswers;
  return *answers;
}

}  // namespace siblings
