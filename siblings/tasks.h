// Starts, ends and window classes of the sibling modules, as the kernel's start and clean-up chains call
// them. An initialiser gets the number of the data instance and returns 0 for success. An end must allow
// being called without a start, twice, and with flag 1 (the process is dying).
#pragma once

#include "zqkrnl/base.h"

namespace siblings {

ResultCode BlobInitTaskF(uint32_t instance);
ResultCode CtlrInitTaskF(uint32_t instance);
ResultCode DbInitTaskF(uint32_t instance);
ResultCode DsetInitTaskF(uint32_t instance);
ResultCode EdwInitTaskF(uint32_t instance);
ResultCode FormInitTaskF(uint32_t instance);
ResultCode SptMetaInitTaskF(uint32_t instance);
ResultCode VarMainInitTaskF(uint32_t instance);
ResultCode VltInitTaskF(uint32_t instance);

void BlobCleanUpTaskV(uint32_t flag);
void CtlrCleanUpTaskV(uint32_t flag);
void DbCleanUpTaskV(uint32_t flag);
void DsetCleanUpTaskV(uint32_t flag);
void EdwCleanUpTaskV(uint32_t flag);
void FormCleanUpTaskV(uint32_t flag);
void SptMetaCleanUpTaskV(uint32_t flag);
void VarMainCleanUpTaskV(uint32_t flag);
void VltCleanUpTaskV(uint32_t flag);

void BlobRegisterClassV(ModuleHandle module);
void CtlrRegisterClassesV(ModuleHandle module);
void EdwRegisterClassesV(ModuleHandle module);
void FormRegisterFrameClassV(ModuleHandle module);
void FormRegisterGridClassV(ModuleHandle module);

}  // namespace siblings
