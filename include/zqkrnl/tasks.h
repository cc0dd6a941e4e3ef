// Task initialisers and clean-ups: every module of the kernel makes its block for a data instance when the
// instance starts, and ends it when the instance ends. Only the start and clean-up chains call these.
//
// An initialiser gets the instance number and returns 0, or kOutOfMemory without memory. A clean-up that
// takes a flag gets 0 at an ordinary end and 1 when the process is dying.
#pragma once

#include "zqkrnl/base.h"

// Declares the calls by which the start chain sets up the kernel's modules for one data instance
// and the clean-up chain ends them. On the way in, the instance number passes from call to call
// and each result tells the chain whether it can go on. On the way out nothing is returned, so a
// clean-up cannot report a failure to its caller. The registrations at the end work on a module
// handle instead of an instance.
ZQ_API ResultCode MemInitTaskF(uint32_t instance);
ZQ_API ResultCode MemInitTraceF(uint32_t instance);
ZQ_API ResultCode SafeInitTaskF(uint32_t instance);

// The one initialiser with a second argument. It does not fit a table of functions that take just
// the instance number, so a chain needs a separate call for it.
ZQ_API ResultCode EnvLoadEnvBlockF(uint32_t instance, const char16_t* settings_path);
ZQ_API ResultCode EnvInitTaskF(uint32_t instance);
ZQ_API ResultCode IdsInitTaskF(uint32_t instance);
ZQ_API ResultCode WutInitTaskF(uint32_t instance);
ZQ_API ResultCode ZipInitTaskF(uint32_t instance);

ZQ_API ResultCode CdnInitTaskF(uint32_t instance);
ZQ_API ResultCode ChoiceInitTaskF(uint32_t instance);
ZQ_API ResultCode FldInitTaskF(uint32_t instance);
ZQ_API ResultCode GrpInitTaskF(uint32_t instance);

ZQ_API ResultCode CardInitTaskF(uint32_t instance);
ZQ_API ResultCode GinstInitTaskF(uint32_t instance);
ZQ_API ResultCode VinstInitTaskF(uint32_t instance);

ZQ_API ResultCode ActInitTaskF(uint32_t instance);
ZQ_API ResultCode AtomInitTaskF(uint32_t instance);
ZQ_API ResultCode MenuDefInitTaskF(uint32_t instance);
ZQ_API ResultCode ModDefInitTaskF(uint32_t instance);
ZQ_API ResultCode ModHtmlInitTaskF(uint32_t instance);
ZQ_API ResultCode PersInitTaskF(uint32_t instance);
// No clean-up is declared here under this prefix, nor for Atom, Cdn, Pers or Zip: do not expect a
// matching pair for each initialiser.
ZQ_API ResultCode VltBlobInitTaskF(uint32_t instance);

// CardH, CardP and CardV each report a result of their own, apart from CardInitTaskF, so success
// of one says nothing about the others.
ZQ_API ResultCode CardHInitTaskF(uint32_t instance);
ZQ_API ResultCode CardPInitTaskF(uint32_t instance);
ZQ_API ResultCode CardVInitTaskF(uint32_t instance);
ZQ_API ResultCode MacComplInitTaskF(uint32_t instance);
ZQ_API ResultCode MacroDefInitTaskF(uint32_t instance);
ZQ_API ResultCode MacroDelInitTaskF(uint32_t instance);
ZQ_API ResultCode MacroIntInitTaskF(uint32_t instance);
ZQ_API ResultCode PrgCfgInitTaskF(uint32_t instance);
ZQ_API ResultCode PrgHFrmInitTaskF(uint32_t instance);
ZQ_API ResultCode PrgInitTaskF(uint32_t instance);
ZQ_API ResultCode PrgVFrmInitTaskF(uint32_t instance);
ZQ_API ResultCode ProtInitTaskF(uint32_t instance);
ZQ_API ResultCode SimpleMacroInitTaskF(uint32_t instance);

ZQ_API ResultCode CtlInitTaskF(uint32_t instance);
ZQ_API ResultCode HlpInitTaskF(uint32_t instance);
ZQ_API ResultCode HlpMain2InitTaskF(uint32_t instance);
ZQ_API ResultCode PrtDlgInitTaskF(uint32_t instance);
ZQ_API ResultCode PrtDlgfInitTaskF(uint32_t instance);
ZQ_API ResultCode PrtStdImInitTaskF(uint32_t instance);
ZQ_API ResultCode PrtVppInitTaskF(uint32_t instance);
ZQ_API ResultCode SbarInitTaskF(uint32_t instance);
ZQ_API ResultCode SboxInitTaskF(uint32_t instance);
ZQ_API ResultCode VsInitTaskF(uint32_t instance);
ZQ_API ResultCode VswEdtInitTaskF(uint32_t instance);
ZQ_API ResultCode VswFrmInitTaskF(uint32_t instance);
ZQ_API ResultCode VswViewInitTaskF(uint32_t instance);

ZQ_API void ActCleanUpTaskV();
ZQ_API void CardCleanUpTaskV();
ZQ_API void CardCloseStdCursorsV();
ZQ_API void ChoiceCleanUpTaskV();
ZQ_API void CtlCleanUpTaskV(uint32_t flag);
ZQ_API void FldCleanUpTaskV();
ZQ_API void GinstCleanUpTaskV(uint32_t flag);
ZQ_API void GrpCleanUpTaskV();
ZQ_API void IdsCleanUpTaskV(uint32_t flag);
// The argument is an instance number, not the flag. Both are uint32_t, so the compiler accepts a
// mix-up: a 1 passed here means instance 1, not a dying process.
ZQ_API void MemCleanUpTraceV(uint32_t instance);
ZQ_API void MemCleanUpV();
ZQ_API void MenuDefCleanUpTaskV(uint32_t flag);
ZQ_API void ModDefCleanUpTaskV();
ZQ_API void ModHtmlCleanUpTaskV();
ZQ_API void PrgMainCleanUpTaskV(uint32_t flag);
ZQ_API void ProtCleanUpTaskV();
ZQ_API void PrtVppCleanUpTaskV(uint32_t flag);
ZQ_API void SafeCleanUpV();
ZQ_API void SboxCleanUpTaskV(uint32_t flag);
ZQ_API void VsCleanUpTaskV(uint32_t flag);
ZQ_API void WutCleanUpTaskV(uint32_t flag);

// These registrations return nothing, so the caller cannot learn from the call whether a class was
// registered.
ZQ_API void CtlRegisterFmtCtlClassV(ModuleHandle module);
ZQ_API void VswRegisterVsFormClassesV(ModuleHandle module);
ZQ_API void VswRegisterVsEdtClassV(ModuleHandle module);
