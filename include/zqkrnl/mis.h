// Data instances: the contexts in which a program uses the kernel. Up to 64 live side by side in one process,
// each bound to a thread; in single-thread mode, the default, there is one for all threads.
#pragma once

#include "zqkrnl/base.h"

struct _MasterS {
  WindowHandle main_window;
  WindowHandle frame_window;
  WindowHandle third_window;
  WindowHandle supervisor_window;  // null without a supervising process
  uint32_t versions_1[8];          // data resource 2000
  uint32_t versions_2[8];          // data resource 2001
  uint64_t reserved[2];
  uint32_t marker;  // 0x95200
};

struct _DataInstS {
  _MasterS* master;
  uint32_t owning_thread;  // 0: bound to no thread
  uint32_t in_use;
  _DataInstS* next;  // the next older active instance
  uint32_t number;
  void* context;
  uint32_t start_tick;
  uint32_t clean_up_started;
};

enum : uint32_t {
  kStartBlobs = 1,
  kStartClientServer = 2,
  kStartStatusBar = 4,
  kStartAutomation = 16,
};

enum : uint32_t {
  kOptionalVersionControl = 1,
  kOptionalDataDictionary = 2,
  kOptionalClientServer = 4,
  kOptionalMessageQueue = 8,
};

inline constexpr uint32_t kMostInstances = 64;  // numbered from 0
inline constexpr uint32_t kNoInstance = 0xFFFFFFFF;

// Starts a data instance for the calling thread and returns the kernel's module handle, or null when all
// instances are in use. A thread that has one keeps it. Any other failure ends the process. `context` is kept
// for the host.
ZQ_API ModuleHandle MisExInitTaskH(WindowHandle supervisor, const char16_t* settings_path, void* context,
                                   uint32_t start_flags);
ZQ_API ModuleHandle MisInitTaskH(WindowHandle supervisor, const char16_t* settings_path, void* context);
// Does the start itself, without window classes. Returns 0, kAlreadyExists when the thread has an instance,
// kNoFreeHandle without a free slot, else what the failed initialisers returned. `channel` gets the trace
// channel of the start, or null.
ZQ_API ResultCode MisDoInitTaskF(WindowHandle supervisor, const char16_t* settings_path, void* context,
                                 uint32_t start_flags, void** channel);
ZQ_API void MisInitMasterV(_DataInstS* instance, WindowHandle supervisor);
// Ends the calling thread's instance. The flag is 0 for an ordinary end, 1 when the process is dying.
ZQ_API void MisCleanUpTaskV(uint32_t flag);
// Takes the instance off the list of the active ones, as a step of its end. It is nobody's current one any
// more.
ZQ_API void MisUnlinkInstV(_DataInstS* instance);

ZQ_API _DataInstS* MisFindCurDataInstP();
ZQ_API uint32_t MisGetCurDataInstIdU();  // kNoInstance when the thread has none
ZQ_API _MasterS* MisFindCurMasterP();
ZQ_API WindowHandle MisGetFatherWndH();  // the frame window, else the main window
ZQ_API bool MisIsInstInitializedB();
ZQ_API uint32_t MisGetStartTickCountUL();
ZQ_API void* MisGetCurContextP();

ZQ_API bool MisIsThisInstInitializedB(uint32_t number);
ZQ_API uint32_t MisGetInstIdDw(uint32_t number);  // the owning thread
ZQ_API void MisSetInstIdV(uint32_t number, uint32_t thread);
ZQ_API bool MisCanAddNewInstB();

ZQ_API bool MisIsMultiThreadB();
ZQ_API void MisSetMultiThreadV();  // before a second thread starts an instance: else all share one
// The first gives the calling thread a second instance beside its own, which no thread owns from then on. The
// second goes back to that one.
ZQ_API ResultCode MisEnterMultiThreadF();
ZQ_API ResultCode MisLeaveMultiThreadF();

// This lock guards what instances share, such as the message-box callbacks. Its holder can take it again.
ZQ_API void MisLockOtherThreadV();
ZQ_API bool MisTryLockOtherThreadB();
ZQ_API void MisUnlockOtherThreadV();
ZQ_API void MisLockInstListV();
ZQ_API void MisUnlockInstListV();

// Returns whether one of these optional libraries (kOptionalVersionControl ...) is there. They are looked for
// once, by the first caller that has an instance; before that none is present.
ZQ_API bool MisIsOptDllPresentB(uint32_t bits);
ZQ_API void MisProbeOptDllV();
ZQ_API void MisInitAutoV();

// This is called when the library is loaded (reason 1) and unloaded (reason 0).
ZQ_API bool DllMain(ModuleHandle kernel, uint32_t reason, void* reserved);
ZQ_API void MisInitLocksV();  // does nothing: the locks are there from the start
