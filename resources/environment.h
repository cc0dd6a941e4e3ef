// Numbers of the texts, dialogs and controls that list the modules and give technical information.
#pragma once

#include <cstdint>

enum : uint32_t { kTextModules = 2200, kTextFirstModuleColumn = 2201 };

inline constexpr uint32_t kModulesDialog = 314;
enum : int32_t { kModulesList = 91, kModulesCopy = 181 };

inline constexpr uint32_t kTechnicalDialog = 282;
enum : int32_t {
  kTechnicalErrorCode = 100,
  kTechnicalErrorPosition,
  kTechnicalDumpMode,
  kTechnicalBlocks,
  kTechnicalUserBytes,
  kTechnicalGrossBytes,
  kTechnicalAllocations,
  kTechnicalFrees,
};
