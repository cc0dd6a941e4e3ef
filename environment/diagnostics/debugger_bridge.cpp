// The bridge to the interactive debugger, a library that is loaded when a developer first asks for it.
//
// Only the data instance's main thread loads it. Another thread posts a message to that one and waits:
//
//   other thread:  reset the event, post, wait ........................ go on
//   main thread:                     message loop, load, set the event
//
// In batch mode a data instance has no `Debugger`.
#include <atomic>
#include <mutex>

#include "environment/files/paths.h"
#include "environment/windows/dialog_base.h"
#include "environment/windows/window_state.h"
#include "platform/files.h"
#include "platform/handles.h"
#include "platform/modules.h"
#include "platform/text.h"
#include "platform/threads.h"
#include "resources/environment.h"
#include "siblings/window_utilities.h"
#include "zqkrnl/db.h"
#include "zqkrnl/ids.h"
#include "zqkrnl/mem.h"
#include "zqkrnl/prg.h"
#include "zqkrnl/tasks.h"
#include "zqkrnl/wutwindow.h"

using namespace platform;

namespace {

// The functions of the library. Either all three are set, or none.
struct Entries {
  void (*open)(WindowHandle main_window) = nullptr;
  ResultCode (*save)() = nullptr;
  void (*close)() = nullptr;
};

struct Debugger {
  ~Debugger() {
    if (loaded_event) CloseHandle(loaded_event);
  }

  uint32_t dump_mode = 0;  // only shown in the dialog of technical information
  std::atomic<bool> is_tried = false;
  std::atomic<bool> is_settled = false;  // the try is over: any thread may read the next two
  Handle library = nullptr;
  Entries entries;
  uint32_t main_thread = GetCurrentThreadId();
  std::atomic<Handle> loaded_event = nullptr;  // made by the first thread that waits
};
InstanceTable<Debugger> debuggers;

// Lets one thread wait at a time: the event releases only one, and a second one would reset it under the
// first.
std::mutex one_waiter;

Entries BoundEntries() {
  Debugger* debugger = debuggers.Current();
  return debugger && debugger->is_settled ? debugger->entries : Entries{};
}

template <class Entry>
bool Bind(Handle library, const char* name, Entry& entry) {
  entry = reinterpret_cast<Entry>(GetProcAddress(library, name));
  return entry != nullptr;
}

void WaitForMainThread() {
  std::lock_guard guard(one_waiter);
  Debugger* debugger = debuggers.Current();
  if (!debugger) return;
  if (!debugger->loaded_event) debugger->loaded_event = CreateEventW();
  Handle event = debugger->loaded_event;
  ResetEvent(event);
  if (PostThreadMessageW(debugger->main_thread, kMessageLoadDebugger, 0, 0)) WaitForSingleObject(event);
}

void LoadUnlessTried() {
  Debugger* debugger = debuggers.Current();
  if (debugger && !debugger->is_settled) IdsInitializeV();
}

void FillTechnicalInformation(Handle dialog) {
  auto show = [dialog](int32_t id, const char16_t* format, auto... values) {
    char16_t text[24];
    FormatText(text, std::size(text), format, values...);
    SetDlgItemTextW(dialog, id, text);
  };
  uint32_t given = 0, sent = 0;
  DbConnErrPosV(DbDataConnH(), &given, &sent);
  show(kTechnicalErrorCode, u"%d", DbConnErrCodeI(DbDataConnH()));
  show(kTechnicalErrorPosition, u"%u/%u", given, sent);
  Debugger* debugger = debuggers.Current();
  show(kTechnicalDumpMode, u"%u", debugger ? debugger->dump_mode : 0);
  _MemHeapInfoS heap = MemGetHeapInfoP() ? *MemGetHeapInfoP() : _MemHeapInfoS{};
  show(kTechnicalBlocks, u"%u", heap.blocks);
  show(kTechnicalUserBytes, u"%u", heap.user_bytes);
  show(kTechnicalGrossBytes, u"%u", heap.gross_bytes);
  show(kTechnicalAllocations, u"%u", heap.allocation_calls);
  show(kTechnicalFrees, u"%u", heap.free_calls);
}

}  // namespace

ResultCode IdsInitTaskF(uint32_t instance) {
  if (GetAsyncKeyState(VK_CANCEL) != 0) WutEmptyKbBufV(nullptr);
  return debuggers.Make(instance);
}

void IdsCleanUpTaskV(uint32_t) {
  IdsCloseDebV();
  Debugger* debugger = debuggers.Current();
  if (!debugger) return;
  if (debugger->library) FreeLibrary(debugger->library);
  debuggers.Clear(MisGetCurDataInstIdU());
}

void IdsLoadDebuggerV() {
  Debugger* debugger = debuggers.Current();
  if (!debugger || debugger->is_tried.exchange(true)) return;
  char16_t path[kPathSize];
  EnvBuildDllFullPathNameV(u"ZQIDSX", path);
  Handle library = debugger->library = _waccess_s(path, 0) == 0 ? LoadLibraryW(path) : nullptr;
  Entries found;
  if (library && Bind(library, "IdsMasterDlgV", found.open) && Bind(library, "IdsSaveInfoF", found.save) &&
      Bind(library, "IdsForceCloseV", found.close)) {
    debugger->entries = found;
  }
  debugger->is_settled = true;
}

void IdsInitializeV() {
  Debugger* debugger = debuggers.Current();
  if (!debugger) return;
  if (debugger->main_thread != GetCurrentThreadId()) return WaitForMainThread();
  IdsLoadDebuggerV();
  if (Handle event = debugger->loaded_event) SetEvent(event);
}

void IdsOpenInfoDlgV() {
  if (!debuggers.Current()) return;
  if (PrgIsIdsLockedB()) {
    ShowDialog(kTechnicalDialog, MainWindow(), IdsProcessInfoDlgB);
    return;
  }
  if (PrgGetSysNamePsz()) LoadUnlessTried();
  if (auto open = BoundEntries().open) open(MainWindow());
}

int64_t IdsProcessInfoDlgB(WindowHandle dialog, uint32_t message, uint64_t wparam, int64_t) {
  if (message == WM_INITDIALOG) {
    FillTechnicalInformation(dialog);
    return 1;
  }
  auto id = static_cast<int32_t>(LowWord(wparam));
  return message == WM_COMMAND && (id == IDOK || id == IDCANCEL) && EndDialog(dialog, id);
}

bool IdsIsSysReqKeyPressedB() {
  if ((PrgGetBatchModeF() & kBatchNoInterface) || PrgIsIdsLockedB() || GetAsyncKeyState(VK_CANCEL) == 0)
    return false;
  LoadUnlessTried();
  if (GetAsyncKeyState(VK_CANCEL) < 0) WutEmptyKbBufV(nullptr);
  Debugger* debugger = debuggers.Current();
  return debugger && debugger->is_settled && debugger->library;
}

ResultCode IdsSaveChangeF() {
  auto save = BoundEntries().save;
  return save && !PrgIsIdsLockedB() ? save() : kSuccess;
}

void IdsCloseDebV() {
  if (auto close = BoundEntries().close) close();
}

// The allocator calls this, so it allocates nothing.
void IdsDescribeCodeAddrV(const void* address, char16_t* buffer, uint32_t size) {
  if (!buffer) return;
  siblings::CodePlace place;
  if (siblings::WndUtilDescribeAddress(address, place)) {
    FormatText(buffer, size, u"%s#%02X Ofs:%08X", place.module, place.section, place.offset);
  } else {
    CopyCut(buffer, size, u"???");
  }
}
