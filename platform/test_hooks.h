// What tests see of this layer and change in it, until ResetAll (tests/support/reset_all.h). Nobody else
// does.
//
// Calls that fail: failure_plan.h. The desktop: desktop/test_hooks.h.
#pragma once

#include <atomic>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "platform/clock.h"
#include "platform/crash.h"
#include "platform/debug_help.h"
#include "platform/http.h"
#include "platform/locale.h"
#include "platform/modules.h"
#include "platform/process.h"

namespace platform {

// ---- Time

// `SetClock` stops the clock at a moment. It then stands still until `MoveClock` moves it, and Sleep moves it
// instead of waiting. `RunClock` gives the host's back.
void SetClock(FileTime utc, uint32_t tick);
void MoveClock(uint32_t milliseconds);
void RunClock();
bool IsClockStopped();
uint64_t SleptMilliseconds();  // the time asked of Sleep since the last reset
// Takes "+02:00", or what the host takes in TZ: "CET-1CEST,M3.5.0,M10.5.0/3" needs no zone files,
// "Europe/Paris" does. An empty text gives the host's zone back.
void SetTimeZone(std::string_view zone);

// Sets the time after which a wait for an event returns false and is counted, so that the test fails instead
// of hanging. 0: no limit.
void SetWaitLimit(uint32_t milliseconds);
uint32_t GivenUpWaits();

// ---- Locale

void SetThreadLocale(uint32_t identifier);  // 0: the user's
// A locale whose items all fail until they are filled; null takes an item away again.
inline constexpr uint32_t kFreeLocale = 0x0C00;
void SetFreeLocaleItem(LocaleItem item, const char16_t* value);

// ---- Files

void SetDrive(char16_t letter, std::string_view host_folder);            // empty: removes the drive
void SetShare(std::u16string_view share, std::string_view host_folder);  // "\\server\share"
void SetTemporaryFolder(std::string_view host_folder);                   // empty: the default
void SetRawPrinterDevice(std::string host_path);                         // empty: that of the settings

// True lets files behave as on a simple file system. That has no byte-range locks, so sharing holds within
// this process only, and no extended attributes (files.cpp).
inline std::atomic<bool> pretend_simple_file_system{false};

struct OpenFile {
  int descriptor;
  std::u16string path;
  uint32_t access, lets_others;
  uint64_t device, inode;
};
std::vector<OpenFile> OpenFiles();  // of this process

// ---- Process

using TerminateHook = void (*)(int32_t exit_code);  // leaves its caller by an exception or a jump
void SetTerminateHook(TerminateHook hook);
uint32_t DebugBreakCount();
// An empty text gives the host's own answer back.
void SetComputerName(std::u16string name);
void SetModuleFileName(Handle module, std::u16string path);
void SetCommandLine(std::u16string line);
void SetSystemVersion(const SystemVersion* version);  // null: GetVersionExW fails
void SetWindowStationFlags(uint32_t flags);

// ---- Libraries

// The handle lives until the library is unregistered, whoever loads and frees it meanwhile. A library of the
// same path is replaced.
Handle RegisterLibrary(RegisteredLibrary library);
void UnregisterLibrary(const char16_t* path);
void RegisterVersion(const char16_t* path, std::vector<std::pair<std::u16string, std::u16string>> values);
// Replaces the modules that EnumProcessModules gives. An empty list makes it fail; no list brings the host's
// modules back.
void SetProcessModules(std::optional<std::vector<Handle>> modules);

// ---- Faults

ExceptionFilter InstalledExceptionFilter();
void SetFilterTimeLimit(uint32_t milliseconds);
void SetDebugHelp(DebugHelp* help);  // null: the host's
uint32_t DumpsWritten();
uint32_t SymbolStarts();  // calls of SymInitialize

// ---- Web servers

// What stands in for the user's surroundings.
struct HttpTestSettings {
  std::optional<HttpProxyConfig> config;
  bool config_fails = false;
  std::optional<HttpProxy> proxy_for_url;
  std::string certificate_authority;  // a host's file; empty: those of the system
  uint32_t time_limit = 30;           // seconds for connecting, and without progress
};
HttpTestSettings& HttpSettings();

// ---- Handles

size_t CountHandles(const char* kind);  // live ones; null: of every kind
// Closes the handles of that kind that are still live, and adds a name for each to `left_open`.
void CloseLeftOpen(const char* kind, std::vector<std::string>& left_open);

// ---- Steps of ResetAll that need what a file keeps to itself

void ResetModules();
void ResetPlaces();
void ResetReplacedAnswers();

}  // namespace platform
