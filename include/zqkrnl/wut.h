// Window utilities: cursors, modal windows, texts of the resources, supervisor link, crash dumps.
#pragma once

#include "zqkrnl/base.h"
#include "zqkrnl/wutpath.h"
#include "zqkrnl/wutsupervisor.h"

ZQ_API void WutSelWaitCursV();   // waits nest: the first shows the hourglass,
ZQ_API void WutSelNormCursV();   // the last brings the normal cursor back
ZQ_API void WutResetCurCursV();  // shows the cursor that holds now

// Window slots to hand to WutEnableWndAfterModalV, or null.
ZQ_API void* WutDisableWndForModalPh(WindowHandle modal_window, uint32_t flags);
ZQ_API void WutEnableWndAfterModalV(void* windows);
ZQ_API void WutSetWndIconToTopLevelOneV(WindowHandle window);
ZQ_API void* WutGetSysColorBrushH(uint32_t index);
ZQ_API bool WutIsProcessInteractiveB();

// String id + (language - 1) x 10000 of a module's table (null: the kernel's), else id + 10000.
ZQ_API char16_t* WutAllocTxtFromInstResPsz(ModuleHandle module, uint32_t id);  // a new block, or null
ZQ_API ResultCode WutGetTxtFromInstResF(ModuleHandle module, uint32_t id, char16_t* buffer, uint32_t length);

ZQ_API void WutSetMiniDumpModeV(int32_t mode);  // -1: off
ZQ_API int32_t WutGetMiniDumpModeU();
ZQ_API ResultCode WutCreateMiniDumpF(int32_t type);
ZQ_API ResultCode WutProcessMiniDumpFilesF(uint32_t options, const char16_t* copy_folder,
                                           const char16_t* host, const char16_t* page, uint32_t port,
                                           bool over_tls, const char16_t* key);

// Module name, section and offset of a code address, or "???".
ZQ_API void IdsDescribeCodeAddrV(const void* address, char16_t* buffer, uint32_t size);
