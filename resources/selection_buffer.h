// Numbers of the selection buffer's dialog and its controls.
#pragma once

#include <cstdint>

inline constexpr uint32_t kGoToLineDialog = 309;

enum GoToLineControl : int32_t {
  kGoToLabel = 120,  // its text is a format for the number of lines
  kGoToNumber,
  kGoToApply,
  kGoToArrows,  // made at run time
};
