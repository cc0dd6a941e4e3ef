// The bridge to the product's interactive debugger, an optional library among the product's modules. Without
// that library, and in batch mode, these functions do nothing.
#pragma once

#include "zqkrnl/base.h"

// Thread messages for which the program's message loop calls IdsOpenInfoDlgV and IdsInitializeV.
inline constexpr uint32_t kMessageOpenDebugger = 1324, kMessageLoadDebugger = 1325;

// Has the library loaded by the data instance's main thread. Any other thread waits for that one's message
// loop.
ZQ_API void IdsInitializeV();
ZQ_API void IdsLoadDebuggerV();  // the loading itself; it is tried once per data instance

// Opens the debugger's main dialog or, where the program has locked the debugger, one with technical
// information.
ZQ_API void IdsOpenInfoDlgV();
ZQ_API int64_t IdsProcessInfoDlgB(WindowHandle dialog, uint32_t message, uint64_t wparam, int64_t lparam);
// Returns whether the user has asked for the debugger with Ctrl+Break since the last call, and it is there.
ZQ_API bool IdsIsSysReqKeyPressedB();
ZQ_API ResultCode IdsSaveChangeF();  // what the debugger returns; 0 when it is locked or not there
ZQ_API void IdsCloseDebV();

// Describes a code address by module name, section and offset ("kernel#02 Ofs:0000A3F0"), or as "???".
ZQ_API void IdsDescribeCodeAddrV(const void* address, char16_t* buffer, uint32_t size);
