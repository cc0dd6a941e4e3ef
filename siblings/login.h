// Login module: who uses the program. The user's password is always checked; a text that holds one is wiped
// after use and written nowhere.
#pragma once

#include "zqkrnl/base.h"

namespace siblings {

inline constexpr size_t kLoginCodeSize = 17, kLoginNameSize = 41;

// Asks for user, password, company and language. The codes are prefilled; `company_name` is filled. Where
// nobody can see a dialog, user and password come from ZQ_USER and ZQ_PASSWORD of the environment, for one
// try. Returns kLoginError when the user has cancelled or there is no ZQ_USER, kOperationCanceled when he was
// refused; any other code is a failure.
ResultCode LoginDialog(WindowHandle owner, char16_t (&user)[kLoginCodeSize],
                       char16_t (&company)[kLoginCodeSize], char16_t (&company_name)[kLoginNameSize],
                       uint32_t& language);

// The dialog's controls, beside IDOK and IDCANCEL.
enum : int32_t { kLoginUser = 101, kLoginPassword, kLoginCompany, kLoginLanguage };

}  // namespace siblings
