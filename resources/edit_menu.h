// The number of the context menu of edits.
#pragma once

#include <cstdint>

inline constexpr uint32_t kEditContextMenu = 306;
