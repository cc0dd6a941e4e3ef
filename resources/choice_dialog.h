// Numbers of the dialogs in which the user picks entries of a choice list.
#pragma once

#include <cstdint>

inline constexpr uint32_t kSingleChoiceDialog = 278, kMultipleChoiceDialog = 279;
inline constexpr int32_t kChoiceRows = 91;
