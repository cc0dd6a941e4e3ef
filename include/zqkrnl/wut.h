// Utilities: paths, windows, the list of modules and the supervisor link in headers of their own; crash
// dumps.
#pragma once

#include "zqkrnl/base.h"
#include "zqkrnl/wutmodule.h"
#include "zqkrnl/wutpath.h"
#include "zqkrnl/wutsupervisor.h"
#include "zqkrnl/wutwindow.h"

ZQ_API void WutSetMiniDumpModeV(int32_t mode);  // -1: off
ZQ_API int32_t WutGetMiniDumpModeU();
ZQ_API ResultCode WutCreateMiniDumpF(int32_t type);
ZQ_API ResultCode WutProcessMiniDumpFilesF(uint32_t options, const char16_t* copy_folder,
                                           const char16_t* host, const char16_t* page, uint32_t port,
                                           bool over_tls, const char16_t* key);
