// The failure plan: tests say which calls of the layer fail, and the layer asks before it does the work.
// Without an entry the question costs one load.
#pragma once

#include <atomic>

#include "platform/base.h"

namespace platform {

enum class Operation {
  kOpen,
  kRead,
  kWrite,
  kClose,
  kRename,
  kDelete,
  kMakeFolder,
  kSetTimes,
  kHeap,
  kMalloc,
  kGlobalMemory,
  kLockGlobal,
  kLoadLibrary,
  kOpenTraceChannel,
  kHttpConnect,
  kHttpWrite,
  kDeviceContext,
  kBrush,
  kFont,
  kBitmap,
  kEnumPrinters,
  kDefaultPrinter,
  kOpenPrinter,
  kDeviceMode,
  kStartDocument,
  kStartPage,
  kEndPage,
  kEndDocument,
  kSpooler,       // writing the document; "disk full" is told apart
  kCreateWindow,  // named by its class
  kCreateDialog,  // named by its caption
  kAddToList,     // named by its text; list boxes, combo boxes, list views
  kCreateMenu,
  kInsertIntoMenu,
  kDeferMoves,
  kOpenClipboard,
  kSetClipboardData,
  kMonitorInfo,
  kFolder,  // "disk full" or "no rights" on a folder: fails every write and creation below it
};

struct PlannedFailure {
  Operation operation;
  std::u16string name_part = {};          // part of the path or name; empty fits all
  uint32_t pass = 0;                      // calls to let pass first
  uint32_t fail = ~0u;                    // calls to fail then
  uint32_t error = kErrorGeneralFailure;  // number left by a failed call
  int64_t short_count = -1;               // for reads and writes: move this many bytes instead of failing
};

void PlanFailure(PlannedFailure failure);
void ClearFailurePlan();

struct Verdict {
  bool fails = false;
  uint32_t error = 0;
  int64_t short_count = -1;
};

extern std::atomic<bool> failure_plan_active;
Verdict AskFailurePlan(Operation operation, std::u16string_view name);

// Tells an operation whether it is planned to fail. The error number is set then.
inline Verdict Planned(Operation operation, std::u16string_view name = {}) {
  if (!failure_plan_active.load(std::memory_order_relaxed)) [[likely]]
    return {};
  return AskFailurePlan(operation, name);
}

}  // namespace platform
