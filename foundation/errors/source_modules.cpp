// Source modules, as reports of internal errors name them (zqkrnl/safe.h).
//
// Source modules have numbers and names. Those of the kernel are fixed (0 to 118). Libraries that use the
// kernel register theirs and get the next numbers from 120 on; they are forgotten when the last data instance
// ends.
#include "zqkrnl/safe.h"

#include <mutex>
#include <utility>

#include "foundation/errors/internal_error.h"
#include "foundation/errors/messages.h"
#include "foundation/text/fixed_text.h"
#include "foundation/text/format.h"
#include "foundation/text/text_block.h"
#include "platform/memory.h"
#include "platform/process.h"
#include "resources/messages.h"
#include "zqkrnl/err.h"
#include "zqkrnl/prg.h"
#include "zqkrnl/tasks.h"

namespace {

constexpr uint32_t kFirstRegisteredId = 120;
constexpr uint32_t kMostIds = 0x10000;
constexpr uint32_t kNoId = 0xFFFFFFFF;

constexpr const char16_t* kKernelNames[] = {
#define ZQ_MODULE_NAME(name) u"" #name,
    ZQ_SOURCE_MODULES(ZQ_MODULE_NAME)
#undef ZQ_MODULE_NAME
};

// The names of one library, in one block: this record, the pointers to the names, the names.
struct ModuleNames {
  ModuleNames* next;
  uint32_t first_id;
  uint32_t count;

  const char16_t** names() { return reinterpret_cast<const char16_t**>(this + 1); }
};

std::mutex registry_lock;
ModuleNames* registered = nullptr;  // the newest first
uint32_t next_id = kFirstRegisteredId;

uint32_t IndexOfName(const char16_t* const* names, uint32_t count, const char16_t* name) {
  for (uint32_t i = 0; i < count; ++i) {
    if (platform::EqualNoCase(names[i], name)) return i;
  }
  return kNoId;
}

// The first id of the library that holds a name, and the name's own id.
struct FoundName {
  uint32_t first_id, id;
};
FoundName FindName(const char16_t* name) {
  for (ModuleNames* library = registered; library; library = library->next) {
    uint32_t index = IndexOfName(library->names(), library->count, name);
    if (index != kNoId) return {library->first_id, library->first_id + index};
  }
  uint32_t index = IndexOfName(kKernelNames, std::size(kKernelNames), name);
  return {index == kNoId ? kNoId : 0, index};
}

ModuleNames* CopyNames(uint32_t count, const char16_t* const* names) {
  size_t characters = 0;
  for (uint32_t i = 0; i < count; ++i) characters += platform::wcslen(names[i]) + 1;
  size_t size = sizeof(ModuleNames) + count * sizeof(char16_t*) + characters * sizeof(char16_t);
  auto library = static_cast<ModuleNames*>(platform::PlainMalloc(size));
  if (!library) return nullptr;

  *library = {nullptr, 0, count};
  auto text = reinterpret_cast<char16_t*>(library->names() + count);
  for (uint32_t i = 0; i < count; ++i) {
    library->names()[i] = text;
    text += CopyCut(text, characters, names[i]) + 1;
  }
  return library;
}

}  // namespace

// ---- Reports

int32_t SafeDispVAIntErrV(const char16_t* detail_format, uint32_t place, ...) {
  va_list list;
  va_start(list, place);
  VariableArguments arguments(detail_format, list);
  va_end(list);
  return ReportInternalError(place, detail_format, arguments);
}

int32_t SafeDispIntErrV(ResultCode result, uint32_t place) {
  return ReportInternalError(place, u"%d", {result});
}

int32_t SafeAssertNotExitV(ResultCode result, uint32_t place) {
  return result == kSuccess || result == kAlreadyShown ? 0 : SafeDispIntErrV(result, place);
}

int32_t SafeAssertStrSizeV(const char16_t* text, uint32_t most, uint32_t place) {
  size_t length = text ? platform::wcslen(text) : 0;
  if (length <= most) return 0;
  bool wants_break = ReportInternalError(place, u"%d > %d", {length, most});
  ShowMessage(kMessageBlockTooSmall, {most, length, text});
  return wants_break;
}

int32_t SafeAssertBoundV(int32_t value, int32_t bound, uint32_t place) {
  if (value < bound) return 0;
  ReportInternalError(place, u"%d >= %d", {value, bound});
  EndProcess();
  return 0;
}

// ---- Names of source modules

ResultCode SafeInitTaskF(uint32_t) { return kSuccess; }

uint16_t SafeRegisterModuleUn(uint16_t count, const char16_t* const* names) {
  if (count == 0 || !names) return 0;
  {
    std::lock_guard lock(registry_lock);
    if (FoundName found = FindName(names[0]); found.id != kNoId) return static_cast<uint16_t>(found.first_id);
    if (next_id + count > kMostIds) return 0;
    if (ModuleNames* library = CopyNames(count, names)) {
      library->next = registered;
      library->first_id = next_id;
      registered = library;
      next_id += count;
      return static_cast<uint16_t>(library->first_id);
    }
  }
  ErrDispOOMV();
  return 0;
}

void SafeUnregisterModuleV() {}

const char16_t* SafeGetModNamePsz(uint16_t module) {
  if (module < std::size(kKernelNames)) return kKernelNames[module];
  std::lock_guard lock(registry_lock);
  for (ModuleNames* library = registered; library; library = library->next) {
    if (module >= library->first_id && module - library->first_id < library->count)
      return library->names()[module - library->first_id];
  }
  return u"UNKNOWN";
}

uint16_t SafeFindModIdUn(const char16_t* name) {
  if (!name) return 0;
  std::lock_guard lock(registry_lock);
  FoundName found = FindName(name);
  return found.id == kNoId ? 0 : static_cast<uint16_t>(found.id);
}

void SafeCleanUpV() {
  std::lock_guard lock(registry_lock);
  while (registered) platform::PlainFree(std::exchange(registered, registered->next));
  next_id = kFirstRegisteredId;
}

// ---- Emergency exit and checks

void SafeEmergencyExitV(uint32_t flag) {
  if (flag == kExitWithoutCleanUp) platform::TerminateProcess(PrgGetExitCodeI());
  EndProcess();
}

ResultCode SafeChkBufF(const void* buffer, uint32_t size) {
  return platform::IsBadWritePtr(buffer, size) ? kBadParameter : kSuccess;
}

ResultCode SafeChkStrF(const char16_t* text) {
  return platform::IsBadStringPtrW(text, 65535) ? kBadParameter : kSuccess;
}

char16_t* SafeGetCOMErrStrPsz(int32_t com_result, char16_t* buffer, uint32_t size) {
  char16_t text[512];
  uint32_t length = platform::FormatMessageW(static_cast<uint32_t>(com_result), text, 512);
  if (!buffer) return length == 0 ? nullptr : NewText({text, length});
  CopyCut(buffer, size, {text, length});
  return buffer;
}

void SafeIncMemCounterV() {}
