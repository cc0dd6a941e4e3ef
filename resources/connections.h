// Numbers of the messages, dialogs and controls with which a user gets to a connection.
#pragma once

#include <cstdint>

enum : uint32_t {
  kMessageNoCatalog = 132,
  kMessageNoConnection = 133,
  kMessageNoRepositoryConnection = 180,
  kMessageUnknownConnection = 197,
  kMessageNoSettingsFile = 217,
};

inline constexpr uint32_t kConnectionsDialog = 291;
enum : int32_t { kConnectionsList = 91 };

inline constexpr uint32_t kPasswordDialog = 292;
enum : int32_t { kPasswordFrame = 121, kPasswordEdit = 161 };
