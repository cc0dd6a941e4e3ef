// Dialogs of the running program.
#pragma once

#include <cstdint>

inline constexpr uint32_t kProgressDialog = 298;
enum : int32_t { kProgressFrame = 121, kProgressText = 161, kProgressBar = 10000 };
inline constexpr uint32_t kFirstProgressText = 2002;
