// The process, its names, and the system that it runs on.
#pragma once

#include "platform/base.h"

namespace platform {

// Gets the computer's name up to its first point, in upper case and cut to 15 characters: stored names are
// compared with it.
bool GetComputerNameW(char16_t* buffer, uint32_t size);
// Gets the path of a module, or of the executable for null. Returns its length, or 0 when it does not fit.
uint32_t GetModuleFileNameW(Handle module, char16_t* buffer, uint32_t size);
// Returns the command line as one text, with double quotes round arguments that hold blanks. It stays valid
// until the process ends.
const char16_t* GetCommandLineW();
uint32_t GetCurrentProcessId();
uint64_t RandomBits();
struct SystemVersion {
  uint32_t major, minor, build;
  uint16_t service_pack_major, service_pack_minor;
};
bool GetVersionExW(SystemVersion& version);
bool GetEnvironmentText(const char16_t* name, std::u16string& value);

// The flag WSF_VISIBLE is set when message boxes can be seen, which takes a viewer. It stays set when the
// display ends: MessageBoxW finds an answer then.
enum : uint32_t { WSF_VISIBLE = 1 };
uint32_t GetWindowStationFlags();

// Ends the process at once: no exit handlers, no destructors. The host shows the low 8 bits of the code.
[[noreturn]] void TerminateProcess(int32_t exit_code);
// Breaks into the debugger, as the user has asked for after an internal error. It traps only when a tracer is
// attached or ZQ_BREAK is set.
void DebugBreak();

// Returns a * b / c, rounded to the nearest, halves away from zero; -1 when c is 0 or the result has no room.
int32_t MulDiv(int32_t a, int32_t b, int32_t c);

// Gets the text of a system error code, without line end. Returns its length, 0 for an unknown code.
uint32_t FormatMessageW(uint32_t code, char16_t* buffer, uint32_t size);

}  // namespace platform
