// Security users and their passwords.
#pragma once

#include "zqkrnl/base.h"

// 0 when the password is the user's, 12 when it is not, 30 for an unknown user, 254 on a database failure. A
// null connection is the current one.
ZQ_API ResultCode ProtExIsPwdValidF(void* connection, const char16_t* user, const char16_t* password);
