#include "platform/process.h"

#include <fcntl.h>
#include <sys/random.h>
#include <sys/utsname.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <deque>
#include <fstream>
#include <iterator>
#include <mutex>
#include <optional>
#include <vector>

#include "platform/code_page.h"
#include "platform/desktop/viewer.h"
#include "platform/modules.h"
#include "platform/paths.h"
#include "platform/test_hooks.h"
#include "platform/text.h"

namespace platform {
namespace {

// What tests have set in place of the host's answers.
struct Replaced {
  std::mutex mutex;
  std::u16string computer_name;
  std::vector<std::pair<Handle, std::u16string>> module_names;
  std::optional<std::optional<SystemVersion>> version;
};

Replaced& TheReplaced() {
  static auto* replaced = new Replaced;
  return *replaced;
}

std::atomic<const std::u16string*> replaced_command_line{nullptr};
std::atomic<TerminateHook> terminate_hook{nullptr};
std::atomic<uint32_t> debug_breaks{0};
std::atomic<uint32_t> window_station_flags{0};

// ---- The host's answers

std::u16string HostName() {
  char name[256] = {};
  gethostname(name, sizeof name - 1);
  return Utf16(std::string_view(name, strcspn(name, ".")));
}

std::u16string ExecutablePath() {
  // The host adds this to the path of a file that was replaced.
  constexpr std::string_view kDeletedMark = " (deleted)";
  char buffer[4096];
  ssize_t length = readlink("/proc/self/exe", buffer, sizeof buffer);
  if (length <= 0) return {};
  std::string path(buffer, static_cast<size_t>(length));
  if (path.ends_with(kDeletedMark) && access(path.c_str(), F_OK) != 0) {
    path.resize(path.size() - kDeletedMark.size());
  }
  return ToDrivePath(path);
}

std::u16string HostCommandLine() {
  std::ifstream file("/proc/self/cmdline", std::ios::binary);
  std::u16string line;
  for (std::string argument; std::getline(file, argument, '\0');) {
    bool is_program = line.empty();
    std::u16string text = is_program ? ExecutablePath() : Utf16(argument);
    bool needs_quotes = text.empty() || text.find_first_of(u" \t") != text.npos;
    if (!is_program) line += u' ';
    if (needs_quotes) line += u'"';
    line += text;
    if (needs_quotes) line += u'"';
  }
  return line;
}

bool IsTraced() {
  std::ifstream file("/proc/self/status");
  for (std::string line; std::getline(file, line);) {
    if (line.starts_with("TracerPid:")) return atoi(line.c_str() + strlen("TracerPid:")) != 0;
  }
  return false;
}

// ---- System messages

struct SystemMessage {
  uint32_t code;
  std::u16string_view text;
};

constexpr SystemMessage kSystemMessages[] = {
    {0, u"The operation was successful."},
    {2, u"The file was not found."},
    {3, u"The folder was not found."},
    {4, u"Too many files are open."},
    {5, u"Access was denied."},
    {6, u"The handle is not valid."},
    {8, u"There is not enough memory."},
    {14, u"There is not enough memory for this operation."},
    {31, u"A device or the system failed."},
    {32, u"The file is in use by another program."},
    {80, u"The file exists already."},
    {87, u"An argument is not valid."},
    {112, u"The disk is full."},
    {122, u"The buffer is too small."},
    {123, u"The name is not valid."},
    {126, u"The library was not found."},
    {127, u"The function was not found in the library."},
    {145, u"The folder is not empty."},
    {183, u"A file or folder of this name exists already."},
    {206, u"The name is too long."},
    {0x80004001, u"The function is not implemented."},
    {0x80004002, u"The object does not offer this interface."},
    {0x80004003, u"A pointer is not valid."},
    {0x80004004, u"The operation was aborted."},
    {0x80004005, u"The operation failed for an unknown reason."},
    {0x8000FFFF, u"Something failed that should not."},
    {0x80020003, u"The object has no member of this number."},
    {0x80020005, u"An argument has the wrong type."},
    {0x80020006, u"The object has no member of this name."},
    {0x80020009, u"The called object reported an error."},
    {0x8002000E, u"The number of arguments is wrong."},
    {0x80040154, u"The class is not registered."},
    {0x800401F0, u"COM has not been started on this thread."},
};

// COM results of this form carry a system error number in their lower half.
constexpr uint32_t kSystemErrorResult = 0x80070000;

}  // namespace

void ResetReplacedAnswers() {
  {
    std::lock_guard guard(TheReplaced().mutex);
    TheReplaced().computer_name.clear();
    TheReplaced().module_names.clear();
    TheReplaced().version.reset();
  }
  replaced_command_line = nullptr;
  terminate_hook = nullptr;
  debug_breaks = 0;
  window_station_flags = 0;
}

// ---- Names

bool GetComputerNameW(char16_t* buffer, uint32_t size) {
  constexpr size_t kLongestName = 15;
  std::u16string name;
  {
    std::lock_guard guard(TheReplaced().mutex);
    name = TheReplaced().computer_name;
  }
  if (name.empty()) name = UpperCase(HostName());
  return CopyWhole(buffer, size, std::u16string_view(name).substr(0, kLongestName)) > 0;
}

uint32_t GetModuleFileNameW(Handle module, char16_t* buffer, uint32_t size) {
  {
    std::lock_guard guard(TheReplaced().mutex);
    for (const auto& [replaced, path] : TheReplaced().module_names) {
      if (replaced == module) return CopyWhole(buffer, size, path);
    }
  }
  return module ? GetModuleFileNameExW(module, buffer, size) : CopyWhole(buffer, size, ExecutablePath());
}

const char16_t* GetCommandLineW() {
  if (const std::u16string* line = replaced_command_line) return line->c_str();
  static const auto* host_line = new std::u16string(HostCommandLine());
  return host_line->c_str();
}

uint32_t GetCurrentProcessId() { return static_cast<uint32_t>(getpid()); }

uint64_t RandomBits() {
  uint64_t bits = 0;
  while (getrandom(&bits, sizeof bits, 0) != sizeof bits) {
  }
  return bits;
}

bool GetVersionExW(SystemVersion& version) {
  {
    std::lock_guard guard(TheReplaced().mutex);
    if (const auto& replaced = TheReplaced().version) {
      if (!*replaced) return Fail(kErrorGeneralFailure);
      version = **replaced;
      return true;
    }
  }
  utsname system;
  version = {};
  if (uname(&system) != 0 ||
      sscanf(system.release, "%u.%u.%u", &version.major, &version.minor, &version.build) < 1) {
    return Fail(kErrorGeneralFailure);
  }
  return true;
}

bool GetEnvironmentText(const char16_t* name, std::u16string& value) {
  const char* found = getenv(Utf8(name).c_str());
  if (found) value = Utf16(found);
  return found != nullptr;
}

uint32_t GetWindowStationFlags() {
  return window_station_flags | (HasViewer() || IsViewerLost() ? WSF_VISIBLE : 0u);
}
void SetWindowStationFlags(uint32_t flags) { window_station_flags = flags; }

// ---- Ends and breaks

void TerminateProcess(int32_t exit_code) {
  if (TerminateHook hook = terminate_hook) hook(exit_code);
  _exit(exit_code);
}

void DebugBreak() {
  ++debug_breaks;
  if (getenv("ZQ_BREAK") || IsTraced()) raise(SIGTRAP);
}

// ---- Numbers and messages

int32_t MulDiv(int32_t a, int32_t b, int32_t c) {
  if (c == 0) return -1;
  int64_t product = int64_t{a} * b, divisor = c;
  int64_t half = std::abs(divisor) / 2;
  int64_t result = (product + (product < 0 ? -half : half)) / divisor;
  return result == static_cast<int32_t>(result) ? static_cast<int32_t>(result) : -1;
}

uint32_t FormatMessageW(uint32_t code, char16_t* buffer, uint32_t size) {
  if ((code & 0xFFFF0000) == kSystemErrorResult) code &= 0xFFFF;
  auto message = std::ranges::find(kSystemMessages, code, &SystemMessage::code);
  if (message == std::end(kSystemMessages)) return Fail(kErrorFileNotFound);
  return CopyWhole(buffer, size, message->text);
}

// ---- For tests

void SetTerminateHook(TerminateHook hook) { terminate_hook = hook; }
uint32_t DebugBreakCount() { return debug_breaks; }

void SetComputerName(std::u16string name) {
  std::lock_guard guard(TheReplaced().mutex);
  TheReplaced().computer_name = std::move(name);
}

void SetModuleFileName(Handle module, std::u16string path) {
  std::lock_guard guard(TheReplaced().mutex);
  auto& names = TheReplaced().module_names;
  std::erase_if(names, [=](const auto& name) { return name.first == module; });
  if (!path.empty()) names.emplace_back(module, std::move(path));
}

void SetCommandLine(std::u16string line) {
  // Earlier lines are kept: somebody may still hold them.
  static auto* lines = new std::deque<std::u16string>;
  std::lock_guard guard(TheReplaced().mutex);
  replaced_command_line = &lines->emplace_back(std::move(line));
}

void SetSystemVersion(const SystemVersion* version) {
  std::lock_guard guard(TheReplaced().mutex);
  TheReplaced().version = version ? std::optional(*version) : std::nullopt;
}

}  // namespace platform
