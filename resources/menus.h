// The pictures beside the entries of the chain menu.
#pragma once

#include <cstdint>

inline constexpr uint32_t kChainMenuPicture = 104, kChainProgramPicture = 105;
