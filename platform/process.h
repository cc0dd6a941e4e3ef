// Names, process and system.
#pragma once

#include "platform/base.h"

namespace platform {

// The host's name up to its first point in upper case, cut to 15 characters: stored names are compared with
// it.
bool GetComputerNameW(char16_t* buffer, uint32_t size);
// Null: the executable. Answers the length, 0 when it does not fit.
uint32_t GetModuleFileNameW(Handle module, char16_t* buffer, uint32_t size);
// One text, arguments with blanks in double quotes. It stays valid until the process ends.
const char16_t* GetCommandLineW();
uint32_t GetCurrentProcessId();
struct SystemVersion {
  uint32_t major, minor, build;
  uint16_t service_pack_major, service_pack_minor;
};
bool GetVersionExW(SystemVersion& version);
bool GetEnvironmentText(const char16_t* name, std::u16string& value);

// Whether message boxes can be seen (bit WSF_VISIBLE of the window station). So it is with a viewer, and it
// stays so when the display ends: MessageBoxW answers then.
enum : uint32_t { WSF_VISIBLE = 1 };
uint32_t GetWindowStationFlags();

// Ends the process at once: no exit handlers, no destructors. The host shows the low 8 bits of the code.
[[noreturn]] void TerminateProcess(int32_t exit_code);
// The user asked for a debugger after an internal error. Traps only when a tracer is attached or ZQ_BREAK is
// set.
void DebugBreak();

// a * b / c, rounded to the nearest, halves away from zero; -1 when c is 0 or the result has no room.
int32_t MulDiv(int32_t a, int32_t b, int32_t c);

// Text of a system error code, without line end; 0 for an unknown code.
uint32_t FormatMessageW(uint32_t code, char16_t* buffer, uint32_t size);

}  // namespace platform
