// Numbers of the dialogs and controls with which a user gets to a connection.
#pragma once

#include <cstdint>

inline constexpr uint32_t kConnectionsDialog = 291;
enum : int32_t { kConnectionsList = 91 };

inline constexpr uint32_t kPasswordDialog = 292;
enum : int32_t { kPasswordFrame = 121, kPasswordEdit = 161 };
