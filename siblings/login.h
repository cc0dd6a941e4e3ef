// Login module: who uses the program. The user's password is always checked; a text that holds one is wiped
// after use and written nowhere.
#pragma once

#include <functional>
#include <optional>
#include <vector>

#include "zqkrnl/base.h"

namespace siblings {

inline constexpr size_t kLoginCodeSize = 17, kLoginNameSize = 41, kLoginIdentitySize = 21;

// Asks for user, password, company and language. The codes are prefilled; `company_name` is filled. 0
// success, 22 cancelled (also when nobody can see a dialog), 71 refused, any other number is a failure.
ResultCode LoginDialog(WindowHandle owner, char16_t (&user)[kLoginCodeSize],
                       char16_t (&company)[kLoginCodeSize], char16_t (&company_name)[kLoginNameSize],
                       uint32_t& language, uint64_t login_parameter, uint32_t flags);

// ---- What the dialog does when the user presses OK

struct LoginEntry {
  char16_t user[kLoginCodeSize] = {};
  char16_t password[41] = {};
  char16_t company[kLoginCodeSize] = {};
  uint32_t language = 2;

  LoginEntry() = default;
  LoginEntry(const LoginEntry&) = delete;
  ~LoginEntry();  // wipes the password
};

class LoginCheck {
 public:
  enum class Next { kGoOn, kTryAgain, kEnd };
  // Tests the password and wipes it. An unknown user and a wrong password give the same message and another
  // try, the third one ends the login.
  Next Test(WindowHandle owner, LoginEntry& entry);
  ResultCode result() const { return result_; }  // of LoginDialog, after the end

 private:
  uint32_t failures_ = 0;
  ResultCode result_ = kLoginError;
};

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
  // Stands in for the user at the dialog: fills the prefilled entry for the next OK. False: Cancel.
  std::function<bool(LoginEntry& entry)> user;
  std::vector<LoginCall> calls;  // kept while there is a `user`
  std::optional<int16_t> client_number;
};
LoginTestAnswers& LoginAnswers();

}  // namespace siblings
