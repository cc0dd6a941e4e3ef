// Names, process and system.
#pragma once

#include "platform/base.h"

namespace platform {

bool GetComputerNameW(char16_t* buffer, uint32_t size);  // at most 15 characters, upper case
// Null: the executable. Answers the length, 0 when it does not fit.
uint32_t GetModuleFileNameW(Handle module, char16_t* buffer, uint32_t size);
const char16_t* GetCommandLineW();
uint32_t GetCurrentProcessId();
struct SystemVersion {
  uint32_t major, minor, build;
  uint16_t service_pack_major, service_pack_minor;
};
bool GetVersionExW(SystemVersion& version);
bool GetEnvironmentText(const char16_t* name, std::u16string& value);

// Whether message boxes can be seen (bit WSF_VISIBLE of the window station). The desktop layer sets it.
enum : uint32_t { WSF_VISIBLE = 1 };
uint32_t GetWindowStationFlags();
void SetWindowStationFlags(uint32_t flags);

// Ends the process at once: no exit handlers, no destructors. The host shows the low 8 bits of the code.
[[noreturn]] void TerminateProcess(int32_t exit_code);
// The user asked for a debugger after an internal error. Traps only when a tracer is attached or ZQ_BREAK is
// set.
void DebugBreak();

int32_t MulDiv(int32_t a, int32_t b, int32_t c);  // -1 when c is 0

// Text of a system error code, without line end; 0 for an unknown code.
uint32_t FormatMessageFromSystem(uint32_t code, char16_t* buffer, uint32_t size);
// "%1" is the first argument, "%%" a percent sign; anything else fails (87), a text too long fails (122).
uint32_t FormatMessageFromText(const char16_t* format, std::initializer_list<const char16_t*> arguments,
                               char16_t* buffer, uint32_t size);

// For tests.
using TerminateHook = void (*)(int32_t exit_code);  // leaves its caller by an exception or a jump
void SetTerminateHook(TerminateHook hook);
uint32_t DebugBreakCount();
void SetComputerName(std::u16string name);
void SetModuleFileName(Handle module, std::u16string path);
void SetCommandLine(std::u16string line);
void SetSystemVersion(const SystemVersion* version);  // null: GetVersionExW fails

}  // namespace platform
