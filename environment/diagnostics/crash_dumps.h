// What dumps, their upload and the texts of call stacks share.
#pragma once

#include "platform/base.h"

inline constexpr size_t kDumpTimeLength = 16;  // hexadecimal digits in a dump's name
inline constexpr size_t kCrashReportWordSize = 8 * sizeof(char16_t);

// Loads dbghelp.dll, which may lie beside the executable, or else the system's. Returns null when there is
// none.
platform::Handle WutLoadDbgHelpH();
