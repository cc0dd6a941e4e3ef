// Numbers of the texts, dialogs and controls that list the modules and give technical information.
#pragma once

#include <cstdint>

enum : uint32_t { kTextModules = 2200, kTextFirstModuleColumn = 2201, kTextSendReport = 2205 };
inline constexpr char16_t kSendReportInEnglish[] =
    u"The program has encountered a problem. Do you want to send more information via internet to help "
    u"diagnose the problem?";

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
