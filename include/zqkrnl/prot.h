// Security users and their passwords.
#pragma once

#include "zqkrnl/base.h"

// 0 when the password is the user's, 12 when it is not, 30 for an unknown user, 254 on a database failure. A
// null connection is the current one.
ZQ_API ResultCode ProtExIsPwdValidF(void* connection, const char16_t* user, const char16_t* password);

// The number assigned to an entry of a system; 0 for an empty value. A null profile is the current one.
ZQ_API int32_t ProtGetAssignValNumL(void* profile, const char16_t* system, const char16_t* entry);

struct _SecurityS;
enum : uint32_t { kSecurityTrustFile = 1, kSecurityCheckStamp = 2 };
ZQ_API ResultCode ProtLoadSecurityF(void* (*allocate)(size_t), ResultCode (*release)(void*),
                                    _SecurityS** block, uint32_t mode);
