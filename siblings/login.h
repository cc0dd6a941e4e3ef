// Login module: who uses the program. The user's password is always checked; a text that holds one is wiped
// after use and written nowhere.
#pragma once

#include <optional>
#include <vector>

#include "zqkrnl/base.h"

namespace siblings {

inline constexpr size_t kLoginCodeSize = 17, kLoginNameSize = 41, kLoginIdentitySize = 21;

// Asks for user, password, company and language. The codes are prefilled; `company_name` is filled. Where
// nobody can see a dialog, user and password come from ZQ_USER and ZQ_PASSWORD of the environment, for one
// try. kLoginError: cancelled, or no ZQ_USER; kOperationCanceled: refused; any other code is a failure.
ResultCode LoginDialog(WindowHandle owner, char16_t (&user)[kLoginCodeSize],
                       char16_t (&company)[kLoginCodeSize], char16_t (&company_name)[kLoginNameSize],
                       uint32_t& language, uint64_t login_parameter, uint32_t flags);

// Its controls, beside IDOK and IDCANCEL.
enum : int32_t { kLoginUser = 101, kLoginPassword, kLoginCompany, kLoginLanguage };

// ---- Identification of the client for crash reports

ResultCode LoginGetIdentity(char16_t (&identity)[kLoginIdentitySize], char16_t (&second)[kLoginIdentitySize]);
ResultCode LoginGetClientNumber(const char16_t* identity, int16_t& number, uint32_t& second, uint32_t& third,
                                uint32_t& fourth);

// ---- For tests

struct LoginCall {
  uint64_t login_parameter;
  uint32_t flags;
  bool operator==(const LoginCall&) const = default;
};
struct LoginTestAnswers {
  std::optional<std::vector<LoginCall>> calls;  // kept once a test has put a list here
  std::optional<int16_t> client_number;
};
LoginTestAnswers& LoginAnswers();

}  // namespace siblings
