// The standard forms of a program, and the window that shows how far it is loaded.
//
// The record form lies above the list form in the client window. Their shares of its height count on
// kPrgWholeHeight.
#pragma once

#include "zqkrnl/fldtypes.h"

inline constexpr int32_t kPrgWholeHeight = 32767, kPrgKeptShare = -1;

// These return null while there is no such form.
ZQ_API void* PrgGetStdVFormHndH();
ZQ_API void* PrgGetStdHFormHndH();
ZQ_API _VsScrnS* PrgGetStdVVsHndH();
ZQ_API WindowHandle PrgGetStdVWndHndH();

ZQ_API int32_t PrgGetStdVFormSizeI();
ZQ_API void PrgSetStdVFormSizeV(int32_t share);  // holds from the next resizing on
ZQ_API void PrgResizeAllFormsV(int32_t record_share);
ZQ_API void PrgComputeStdFormSizeV(int32_t pixels_down);  // the user has moved the split
// This is called after a record was written. It remembers the key, and the values count as unchanged and
// valid.
ZQ_API void PrgResetStdVStateV();

// ---- The progress monitor

// These steps have a text of their own; those of modules take the names of system and module.
enum _PrgProgressStepE : int32_t {
  kProgressOnly = -1,
  kProgressMetaScripts = 8,
  kProgressScripts = 9,
  kProgressProgramData = 10,
  kProgressProgramFile = 11,
  kProgressCompiledScripts = 12,
  kLastProgressStep = 15,
};

// Makes the monitor, which the caller destroys. Returns null over a hidden parent.
ZQ_API WindowHandle PrgCreatePMonitorH(WindowHandle parent);
ZQ_API void PrgSetPMonitorRangeV(uint32_t steps);
// Shows a step, and handles a waiting message. Returns kAlreadyShown once the user has cancelled; without a
// monitor always 0.
ZQ_API ResultCode PrgUpdatePMonitorF(int32_t step, const char16_t* first, const char16_t* second);
ZQ_API int64_t PrgHandlePMonitorProcB(WindowHandle dialog, uint32_t message, uint64_t wparam, int64_t lparam);
