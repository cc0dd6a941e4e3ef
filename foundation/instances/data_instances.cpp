// Data instances: their start, their end, and which one is the caller's.
//
// There are 64 slots, an instance record and a master record each. The slots in use form a list, newest
// first. An instance is bound to one thread or to none:
//
//   free -> claimed, linked, bound -> initialisers -> at work -> clean-ups -> unlinked, free
//
// Nearly every exported call asks for the number of the current instance. In single-thread mode one word
// answers for all threads. In multi-thread mode each thread keeps its answer together with the generation of
// the bindings it was read from, and asks the list again only when a binding has changed since.
#include <atomic>

#include "foundation/errors/internal_error.h"
#include "foundation/errors/messages.h"
#include "foundation/instances/instance_table.h"
#include "foundation/memory/lack_of_memory.h"
#include "platform/clock.h"
#include "platform/crash.h"
#include "platform/desktop/desktop.h"
#include "platform/files.h"
#include "platform/modules.h"
#include "platform/reserve.h"
#include "platform/threads.h"
#include "siblings/optional.h"
#include "siblings/tasks.h"
#include "siblings/trace.h"
#include "zqkrnl/env.h"
#include "zqkrnl/kxgrp.h"
#include "zqkrnl/mis.h"
#include "zqkrnl/prg.h"
#include "zqkrnl/safe.h"
#include "zqkrnl/tasks.h"
#include "zqkrnl/wrp.h"
#include "zqkrnl/wut.h"

using siblings::TraceChannel;

namespace {

constexpr uint32_t kMasterMarker = 0x95200;
constexpr uint32_t kAskTheThread = kNoInstance - 1;
constexpr uint32_t kNotProbed = ~0u;
constexpr uint32_t kWrapperEventDying = 10;
constexpr char16_t kStartUpChannel[] = u"General\\StartUp";

_DataInstS instances[kMostInstances];
_MasterS masters[kMostInstances];
_DataInstS* newest = nullptr;
std::atomic<bool> multi_thread{false};
std::atomic<uint32_t> optional_libraries{kNotProbed};

// The current instance of every thread, or kAskTheThread in multi-thread mode.
std::atomic<uint32_t> current_of_all{kNoInstance};

std::atomic<uint32_t> binding_generation{1};
struct ThreadBinding {
  uint32_t generation = 0;
  uint32_t number = kNoInstance;
};
[[gnu::tls_model("initial-exec")]] thread_local ThreadBinding thread_binding;

// ---- Locks

constinit platform::CriticalSection instance_list_lock, other_thread_lock;

// Holds the instance-list lock while multi-thread mode is on. The mode may change before the guard ends.
class InstanceListGuard {
 public:
  InstanceListGuard() : taken_(multi_thread) {
    if (taken_) instance_list_lock.Enter();
  }
  ~InstanceListGuard() {
    if (taken_) instance_list_lock.Leave();
  }
  InstanceListGuard(const InstanceListGuard&) = delete;

 private:
  bool taken_;
};

// How often the calling thread took the list lock through the exported functions: the mode may have changed
// between a lock and its unlock.
thread_local uint32_t list_locks_held = 0;

// ---- Bindings

// Makes all threads look up their instance again. Every change of the list, of a binding or of the mode ends
// with this.
void AnnounceBindings() {
  if (multi_thread) {
    current_of_all = kAskTheThread;
  } else {
    current_of_all = newest ? newest->number : kNoInstance;
  }
  binding_generation.fetch_add(1, std::memory_order_release);
}

_DataInstS* InstanceOfThread(uint32_t thread) {
  for (_DataInstS* instance = newest; instance; instance = instance->next) {
    if (instance->owning_thread == thread) return instance;
  }
  return nullptr;
}

uint32_t AskTheList() {
  uint32_t generation = binding_generation.load(std::memory_order_acquire);
  InstanceListGuard guard;
  _DataInstS* instance = InstanceOfThread(platform::GetCurrentThreadId());
  thread_binding = {generation, instance ? instance->number : kNoInstance};
  return thread_binding.number;
}

// ---- Slots

// Claims the lowest free slot, links it and binds it to the thread. Returns kAlreadyExists when the thread
// has an instance, and kNoFreeHandle when no slot is free.
ResultCode ClaimSlot(_DataInstS*& claimed) {
  InstanceListGuard guard;
  if (!newest) {
    for (_DataInstS& slot : instances) slot.in_use = 0;
  }
  if (MisIsInstInitializedB()) return kAlreadyExists;
  for (uint32_t number = 0; number < kMostInstances; ++number) {
    if (instances[number].in_use) continue;
    claimed = &instances[number];
    *claimed = {.master = &masters[number],
                .owning_thread = platform::GetCurrentThreadId(),
                .in_use = 1,
                .next = newest,
                .number = number,
                .context = nullptr,
                .start_tick = 0,
                .clean_up_started = 0};
    newest = claimed;
    AnnounceBindings();
    return kSuccess;
  }
  return kNoFreeHandle;
}

// Frees a slot. The last one takes the names of source modules with it, still under the lock: an instance
// that starts meanwhile would lose its own.
void ReleaseSlot(_DataInstS* instance) {
  InstanceListGuard guard;
  MisUnlinkInstV(instance);
  instance->in_use = 0;
  instance->owning_thread = 0;
  if (!newest) SafeCleanUpV();
}

void CopyVersions(const char16_t* resource, uint32_t (&versions)[8]) {
  std::span<const uint8_t> bytes = platform::LoadDataResource(nullptr, resource);
  for (size_t i = 0; i < 8 && 2 * i + 1 < bytes.size(); ++i)
    versions[i] = bytes[2 * i] | bytes[2 * i + 1] << 8;
}

// ---- The chains

enum class When {
  kAlways,
  kWithBlobs,
  kWithClientServer,
  kWithDataDictionary,
  kWithInterface,
  kWithStatusBar,
  kWithAutomation,
  kWithMessageQueue,
};

bool Applies(When when, uint32_t start_flags) {
  switch (when) {
    case When::kAlways:
      return true;
    case When::kWithBlobs:
      return start_flags & kStartBlobs;
    case When::kWithClientServer:
      return (start_flags & kStartClientServer) && MisIsOptDllPresentB(kOptionalClientServer);
    case When::kWithDataDictionary:
      return MisIsOptDllPresentB(kOptionalDataDictionary);
    case When::kWithInterface:
      return !(PrgGetBatchModeF() & kBatchNoInterface);
    case When::kWithStatusBar:
      return start_flags & kStartStatusBar;
    case When::kWithAutomation:
      return start_flags & kStartAutomation;
    case When::kWithMessageQueue:
      return MisIsOptDllPresentB(kOptionalMessageQueue);
  }
  return false;
}

struct StartRow {
  ResultCode (*run)(uint32_t instance);
  const char16_t* name;  // null: no trace line
  When when = When::kAlways;
  bool counted = true;
};

template <void (*start)()>
ResultCode NeverFailing(uint32_t) {
  start();
  return kSuccess;
}

// What starts with a data instance, in this order: a module uses what those above it have made.
constexpr StartRow kStartRows[] = {
    {MemInitTraceF, nullptr},
    {PersInitTaskF, u"Persistence"},
    {PrgInitTaskF, u"Program"},
    {ActInitTaskF, u"Action"},
    {AtomInitTaskF, u"Atom"},
    {siblings::BlobInitTaskF, u"Blob", When::kWithBlobs},
    {CardHInitTaskF, u"CardH"},
    {CardInitTaskF, u"Card"},
    {CardPInitTaskF, u"CardP"},
    {CardVInitTaskF, u"CardV"},
    {siblings::CsInitTaskF, u"ZQCS", When::kWithClientServer},
    {CdnInitTaskF, u"CDN"},
    {ChoiceInitTaskF, u"Choice"},
    {CtlInitTaskF, u"CtlDef"},
    {siblings::CtlrInitTaskF, u"Ctlr"},
    {siblings::DbInitTaskF, u"DbIntf"},
    {[](uint32_t) { return siblings::DddInitF(); }, u"DbDD", When::kWithDataDictionary, false},
    {siblings::DsetInitTaskF, u"DSET"},
    {siblings::EdwInitTaskF, u"Editor", When::kWithInterface},
    {EnvInitTaskF, u"EnvMain"},
    {GrpInitTaskF, u"GrpDef"},
    {FldInitTaskF, u"FldDef"},
    {GinstInitTaskF, u"Ginst"},
    {HlpInitTaskF, nullptr},
    {HlpMain2InitTaskF, u"HlpMain"},
    {MacComplInitTaskF, u"MacCompl"},
    {MacroDefInitTaskF, u"MacroDef"},
    {MacroDelInitTaskF, u"MacroDel"},
    {MacroIntInitTaskF, u"MacroInt"},
    {SimpleMacroInitTaskF, u"SimpleMacro"},
    {MenuDefInitTaskF, u"MenuDef"},
    {ModDefInitTaskF, u"ModDef"},
    {ModHtmlInitTaskF, u"ModHtml"},
    {[](uint32_t) -> ResultCode { return kSuccess; }, u"OLE"},  // only its trace line is expected
    {PrgCfgInitTaskF, u"PrgCfg"},
    {PrgHFrmInitTaskF, u"PrgHFrm"},
    {PrgVFrmInitTaskF, u"PrgVFrm"},
    {ProtInitTaskF, u"Prot"},
    {PrtDlgfInitTaskF, u"PrtDlgf"},
    {PrtDlgInitTaskF, u"PrgDlgp"},
    {PrtStdImInitTaskF, u"PrtStd"},
    {PrtVppInitTaskF, u"PrtVPP"},
    {VltBlobInitTaskF, u"VltBlob", When::kWithBlobs},
    {siblings::VltInitTaskF, u"Vlt"},
    {SbarInitTaskF, u"SBARDef", When::kWithStatusBar},
    {SboxInitTaskF, u"SBOX"},
    {siblings::SptMetaInitTaskF, u"SptMeta"},
    {siblings::VarMainInitTaskF, u"VarMain"},
    {VinstInitTaskF, u"VInst"},
    {VsInitTaskF, u"VSMain"},
    {VswEdtInitTaskF, u"VswEdt"},
    {VswFrmInitTaskF, u"VswFrm"},
    {VswViewInitTaskF, u"VswView"},
    {ZipInitTaskF, u"Zip"},
    {siblings::FormInitTaskF, u"Form"},
    {NeverFailing<KXGrp::InitTaskV>, u"KXGrp", When::kAlways, false},
    {NeverFailing<MisInitAutoV>, u"ZQAUTO", When::kWithAutomation, false},
    {siblings::MsmqInitTaskF, u"MQA", When::kWithMessageQueue},
};

void TellSupervisorTheEnd(uint32_t flag) {
  if (flag == 0) {
    WutSelNormCursV();
    MisFindCurMasterP()->main_window = nullptr;
  }
  WutCallGodUl(kRequestExitCode, static_cast<uint64_t>(int64_t{PrgGetExitCodeI()}));
  WutCallGodUl(kRequestProgramId, PrgGetPrgIdU());
}

struct EndRow {
  void (*run)(uint32_t flag);
  const char16_t* line;  // null: no trace line
  When when = When::kAlways;
};

template <void (*CleanUp)()>
void Plain(uint32_t) {
  CleanUp();
}

constexpr EndRow kEndRows[] = {
    {Plain<siblings::MsmqCleanUpV>, u"MQA module cleared.", When::kWithMessageQueue},
    {Plain<ModHtmlCleanUpTaskV>, u"ModHTML module cleared."},
    {[](uint32_t) { WrpFireFldCtlEventV(kWrapperEventDying, 0); }, u"CEV_TAVRIX_DYING has been triggered."},
    {siblings::SptMetaCleanUpTaskV, u"SptMeta module cleared."},
    {siblings::VarMainCleanUpTaskV, u"VarMain module cleared."},
    {Plain<ChoiceCleanUpTaskV>, u"Choice module cleared."},
    {CtlCleanUpTaskV, u"CtlDef module cleared."},
    {siblings::CtlrCleanUpTaskV, u"Ctrl module cleared."},
    {[](uint32_t) {}, u"OLE module cleared."},
    {siblings::BlobCleanUpTaskV, u"Blob module cleared."},
    {siblings::CsCleanUpTaskV, u"ZQCS module cleared.", When::kWithClientServer},
    {siblings::EdwCleanUpTaskV, u"Editor module cleared.", When::kWithInterface},
    {IdsCleanUpTaskV, u"IDS interface module cleared.", When::kWithInterface},
    {siblings::FormCleanUpTaskV, u"Form module cleared."},
    {PrtVppCleanUpTaskV, u"PrtVPP module cleared."},
    {Plain<CardCloseStdCursorsV>, u"Card module cleared."},
    {siblings::DbCleanUpTaskV, u"DbIntf module cleared."},
    {siblings::VltCleanUpTaskV, u"Vlt module cleared."},
    {SboxCleanUpTaskV, u"SBOX module cleared."},
    {GinstCleanUpTaskV, u"Ginst module cleared."},
    {VsCleanUpTaskV, u"VSMain module cleared."},
    {PrgMainCleanUpTaskV, u"Program module cleared."},
    {MenuDefCleanUpTaskV, u"MenuDef module cleared."},
    {[](uint32_t) {}, u"OLE module cleared."},
    {TellSupervisorTheEnd, nullptr},
    {siblings::DsetCleanUpTaskV, u"DSET module cleared."},
    {Plain<ProtCleanUpTaskV>, u"Prot module cleared."},
    {WutCleanUpTaskV, u"WUT module cleared."},
    {Plain<GrpCleanUpTaskV>, u"Group module cleared."},
    {Plain<CardCleanUpTaskV>, u"Card Main module cleared."},
    {Plain<ActCleanUpTaskV>, u"Action module cleared."},
    {Plain<FldCleanUpTaskV>, u"FldDef module cleared."},
    {Plain<ModDefCleanUpTaskV>, u"ModDef module cleared."},
    {[](uint32_t) {}, u"Trace shutting down."},
    {[](uint32_t) { MemCleanUpTraceV(MisGetCurDataInstIdU()); }, nullptr},
    {siblings::TraceCleanUpTaskV, nullptr},
    {Plain<PrgCloseLogFileV>, nullptr},
    {[](uint32_t) { InstanceTableBase::ClearAll(MisGetCurDataInstIdU()); }, nullptr},
    {Plain<MemCleanUpV>, nullptr},
};

TraceChannel* OpenStartUpChannel() {
  TraceChannel* channel = nullptr;
  siblings::TraceOpenChannelF(kStartUpChannel, 1, 0, 1, &channel);
  return channel;
}

void TraceStart(const TraceChannel* channel, const char16_t* name, uint32_t instance, ResultCode status) {
  siblings::TraceWriteV(channel, 1, u"[%d] - %s module initialized. Status=%d\n", {instance, name, status});
}

// Starts the services that must run before a line can be traced.
ResultCode StartBaseServices(uint32_t instance) {
  ResultCode status = SafeInitTaskF(instance);
  if (Applies(When::kWithInterface, 0)) status |= IdsInitTaskF(instance);
  status |= WutInitTaskF(instance);
  return status | siblings::TraceInitTaskF(instance);
}

ResultCode StartModules(uint32_t instance, uint32_t start_flags, TraceChannel*& channel) {
  ResultCode status = StartBaseServices(instance);
  channel = OpenStartUpChannel();
  TraceStart(channel, u"Trace", instance, status);
  for (const StartRow& row : kStartRows) {
    if (!Applies(row.when, start_flags)) continue;
    ResultCode result = row.run(instance);
    if (row.counted) status |= result;
    if (row.name) TraceStart(channel, row.name, instance, status);
  }
  return status;
}

void RegisterWindowClasses(uint32_t start_flags) {
  ModuleHandle kernel = platform::KernelModule();
  if (start_flags & kStartBlobs) siblings::BlobRegisterClassV(kernel);
  siblings::CtlrRegisterClassesV(kernel);
  CtlRegisterFmtCtlClassV(kernel);
  siblings::EdwRegisterClassesV(kernel);
  siblings::FormRegisterFrameClassV(kernel);
  siblings::FormRegisterGridClassV(kernel);
  VswRegisterVsFormClassesV(kernel);
  VswRegisterVsEdtClassV(kernel);
}

// Starts a data instance. Returns false when all 64 are taken, since the others can go on; any other failure
// ends the process.
bool StartOrExit(WindowHandle supervisor, const char16_t* settings_path, void* context,
                 uint32_t start_flags) {
  void* channel = nullptr;
  ResultCode status = MisDoInitTaskF(supervisor, settings_path, context, start_flags, &channel);
  if (status == kNoFreeHandle) {
    platform::MessageBoxW(nullptr, u"No more than 64 users can work in this process.", u"", 0);
    return false;
  }
  if (status != kSuccess && status != kAlreadyExists) SafeEmergencyExitV(kExitWithoutCleanUp);
  RegisterWindowClasses(start_flags);
  siblings::TraceWriteV(static_cast<TraceChannel*>(channel), 1, u"Session instance initialized.\n", {});
  return true;
}

}  // namespace

// ---- Start and end

ModuleHandle MisExInitTaskH(WindowHandle supervisor, const char16_t* settings_path, void* context,
                            uint32_t start_flags) {
  return StartOrExit(supervisor, settings_path, context, start_flags) ? platform::KernelModule() : nullptr;
}

ModuleHandle MisInitTaskH(WindowHandle supervisor, const char16_t* settings_path, void* context) {
  return MisExInitTaskH(supervisor, settings_path, context, 31);
}

ResultCode MisDoInitTaskF(WindowHandle supervisor, const char16_t* settings_path, void* context,
                          uint32_t start_flags, void** channel) {
  *channel = nullptr;
  platform::PrepareFaultStack();
  platform::KeepMemoryReserve();
  _DataInstS* instance = nullptr;
  if (ResultCode result = ClaimSlot(instance)) return result;
  WutSetMiniDumpModeV(0);  // until the settings are read
  instance->context = context;
  MisInitMasterV(instance, supervisor);

  ResultCode status = EnvLoadEnvBlockF(instance->number, settings_path);
  status |= MemInitTaskF(instance->number);
  if (status == kSuccess) {
    TraceChannel* start_up = nullptr;
    status = StartModules(instance->number, start_flags, start_up);
    *channel = start_up;
  }
  if (status != kSuccess) ReleaseSlot(instance);
  return status;
}

void MisInitMasterV(_DataInstS* instance, WindowHandle supervisor) {
  instance->start_tick = platform::GetTickCount();
  *instance->master = {};
  instance->master->supervisor_window = supervisor;
  instance->master->marker = kMasterMarker;
  CopyVersions(u"#2000", instance->master->versions_1);
  CopyVersions(u"#2001", instance->master->versions_2);
}

void MisCleanUpTaskV(uint32_t flag) {
  _DataInstS* instance = MisFindCurDataInstP();
  if (!instance || instance->clean_up_started) return;
  instance->clean_up_started = 1;
  TraceChannel* channel = nullptr;
  AsFarAsMemoryGoes([&] { channel = OpenStartUpChannel(); });
  if (flag == 0) WutSelWaitCursV();
  for (const EndRow& row : kEndRows) {
    AsFarAsMemoryGoes([&] {
      // Clean-ups of optional modules run whatever the start flags were.
      if (!Applies(row.when, kStartClientServer)) return;
      row.run(flag);
      if (row.line) siblings::TraceWriteV(channel, 1, u"[%d] - %s\n", {instance->number, row.line});
    });
  }
  ReleaseSlot(instance);
}

void MisUnlinkInstV(_DataInstS* instance) {
  InstanceListGuard guard;
  _DataInstS** link = &newest;
  while (*link && *link != instance) link = &(*link)->next;
  if (*link) *link = instance->next;
  AnnounceBindings();
}

// ---- The current instance

uint32_t MisGetCurDataInstIdU() {
  uint32_t number = current_of_all.load(std::memory_order_relaxed);
  if (number != kAskTheThread) return number;
  ThreadBinding binding = thread_binding;
  if (binding.generation == binding_generation.load(std::memory_order_acquire)) return binding.number;
  return AskTheList();
}

_DataInstS* MisFindCurDataInstP() {
  uint32_t number = MisGetCurDataInstIdU();
  return number < kMostInstances ? &instances[number] : nullptr;
}

_MasterS* MisFindCurMasterP() {
  _DataInstS* instance = MisFindCurDataInstP();
  return instance ? instance->master : nullptr;
}

WindowHandle MisGetFatherWndH() {
  _MasterS* master = MisFindCurMasterP();
  if (!master) return nullptr;
  return master->frame_window ? master->frame_window : master->main_window;
}

bool MisIsInstInitializedB() { return MisGetCurDataInstIdU() != kNoInstance; }

uint32_t MisGetStartTickCountUL() {
  _DataInstS* instance = MisFindCurDataInstP();
  return instance ? instance->start_tick : 0;
}

void* MisGetCurContextP() {
  _DataInstS* instance = MisFindCurDataInstP();
  return instance ? instance->context : nullptr;
}

// ---- Instances by number

bool MisIsThisInstInitializedB(uint32_t number) {
  InstanceListGuard guard;
  return number < kMostInstances && instances[number].in_use;
}

uint32_t MisGetInstIdDw(uint32_t number) {
  InstanceListGuard guard;
  return number < kMostInstances ? instances[number].owning_thread : 0;
}

void MisSetInstIdV(uint32_t number, uint32_t thread) {
  if (number >= kMostInstances) return ReportMissing(Place(Module::MISMAIN, 1));
  InstanceListGuard guard;
  if (instances[number].owning_thread == thread) return;
  for (_DataInstS& other : instances) {
    if (thread != 0 && other.owning_thread == thread) other.owning_thread = 0;
  }
  instances[number].owning_thread = thread;
  AnnounceBindings();
}

bool MisCanAddNewInstB() {
  InstanceListGuard guard;
  for (const _DataInstS& slot : instances) {
    if (!slot.in_use) return true;
  }
  return false;
}

// ---- Modes and locks

bool MisIsMultiThreadB() { return multi_thread; }

void MisSetMultiThreadV() {
  multi_thread = true;
  AnnounceBindings();
}

ResultCode MisEnterMultiThreadF() {
  if (multi_thread) return kAlreadyExists;
  _DataInstS* old = MisFindCurDataInstP();
  if (!old) return kNotFound;
  char16_t settings_path[kPathSize] = {};
  Expect(EnvGetQrvlIniFullPathNameF(settings_path), Place(Module::MISMAIN, 2));
  MisSetMultiThreadV();
  MisSetInstIdV(old->number, 0);
  StartOrExit(old->master->supervisor_window, settings_path, old->context, kStartBlobs);
  _MasterS* master = MisFindCurMasterP();
  master->main_window = old->master->main_window;
  master->frame_window = old->master->frame_window;
  return kSuccess;
}

ResultCode MisLeaveMultiThreadF() {
  if (!multi_thread) return kNotFound;
  MisCleanUpTaskV(0);
  InstanceListGuard guard;
  // Only an instance that nobody owns comes back to the caller, and the mode stays while another thread is at
  // work.
  if (_DataInstS* unbound = InstanceOfThread(0)) unbound->owning_thread = platform::GetCurrentThreadId();
  bool others_at_work = false;
  for (_DataInstS* instance = newest; instance; instance = instance->next) {
    if (instance->owning_thread != platform::GetCurrentThreadId()) others_at_work = true;
  }
  if (!others_at_work) multi_thread = false;
  AnnounceBindings();
  return kSuccess;
}

void MisLockOtherThreadV() { other_thread_lock.Enter(); }
bool MisTryLockOtherThreadB() { return other_thread_lock.TryEnter(); }
void MisUnlockOtherThreadV() { other_thread_lock.Leave(); }

void MisLockInstListV() {
  if (!multi_thread) return;
  instance_list_lock.Enter();
  ++list_locks_held;
}

void MisUnlockInstListV() {
  if (list_locks_held == 0) return;
  --list_locks_held;
  instance_list_lock.Leave();
}

// ---- Optional libraries

bool MisIsOptDllPresentB(uint32_t bits) {
  MisProbeOptDllV();
  uint32_t present = optional_libraries;
  return present != kNotProbed && (present & bits);
}

// Looks once which optional libraries are there. This needs an instance, whose settings tell their folder.
void MisProbeOptDllV() {
  if (optional_libraries != kNotProbed || !MisIsInstInitializedB()) return;
  constexpr struct {
    const char16_t* base_name;
    uint32_t bit;
  } kLibraries[] = {
      {u"ZQVCSUT", kOptionalVersionControl},
      {u"ZQDBDD", kOptionalDataDictionary},
      {u"ZQCS", kOptionalClientServer},
      {u"ZQMSMQ", kOptionalMessageQueue},
  };
  MisLockOtherThreadV();
  if (optional_libraries == kNotProbed) {
    uint32_t present = 0;
    for (const auto& library : kLibraries) {
      char16_t path[kPathSize];
      EnvBuildDllFullPathNameV(library.base_name, path);
      if (platform::_waccess_s(path, 0) != 0) continue;
      present |= library.bit;
      platform::LoadLibraryW(path);
    }
    optional_libraries = present;
  }
  MisUnlockOtherThreadV();
}

void MisInitAutoV() {
  char16_t path[kPathSize];
  EnvBuildDllFullPathNameV(u"zqauto", path);
  platform::Handle library = platform::LoadLibraryW(path);
  if (!library) return;
  auto start = reinterpret_cast<ResultCode (*)(uint32_t)>(platform::GetProcAddress(library, "AutoInitTaskF"));
  if (start) start(MisGetCurDataInstIdU());
}

// ---- Load and unload of the library

void MisInitLocksV() {}

bool DllMain(ModuleHandle, uint32_t reason, void*) {
  if (reason != 1) return true;
  siblings::TraceSetFormatters(FormatTraceText, FormatMessage);
  return true;
}

namespace {

[[gnu::constructor]] void Attach() { DllMain(platform::KernelModule(), 1, nullptr); }
[[gnu::destructor]] void Detach() { DllMain(platform::KernelModule(), 0, nullptr); }

}  // namespace
