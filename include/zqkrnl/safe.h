// Internal errors: reports of what should not happen, names of source modules, checks of what callers hand
// in.
//
// The place of an error is (source module << 16) | number. A report that returns non-zero asks its caller to
// break into the debugger.
#pragma once

#include "zqkrnl/base.h"

// Shows source module, number and the formatted detail (null: none). The user may end the process.
ZQ_API int32_t SafeDispVAIntErrV(const char16_t* detail_format, uint32_t place, ...);
ZQ_API int32_t SafeDispIntErrV(ResultCode result, uint32_t place);
ZQ_API int32_t SafeDispCOMIntErrV(int32_t com_result, uint32_t place);
// Reports a result other than 0 and kAlreadyShown (the user has seen that error).
ZQ_API int32_t SafeAssertNotExitV(ResultCode result, uint32_t place);
// Reports a text of more than `most` characters.
ZQ_API int32_t SafeAssertStrSizeV(const char16_t* text, uint32_t most, uint32_t place);
// Reports a value that is not below the bound, and ends the process.
ZQ_API int32_t SafeAssertBoundV(int32_t value, int32_t bound, uint32_t place);
// Shows the box that all reports use.
ZQ_API int32_t SafeShowIntErrBoxI(const char16_t* text);

// Names the source modules of a library that uses the kernel, and returns the id of the first. A library
// whose first name is known already gets the ids that it has. Returns 0 without memory.
ZQ_API uint16_t SafeRegisterModuleUn(uint16_t count, const char16_t* const* names);
ZQ_API void SafeUnregisterModuleV();                        // does nothing
ZQ_API const char16_t* SafeGetModNamePsz(uint16_t module);  // "UNKNOWN" for an id without name
ZQ_API uint16_t SafeFindModIdUn(const char16_t* name);      // 0 when absent

inline constexpr uint32_t kExitWithoutCleanUp = 64;
// Ends the process with the program's exit code. The data instance is ended first, unless the flag is
// kExitWithoutCleanUp.
ZQ_API void SafeEmergencyExitV(uint32_t flag);

ZQ_API ResultCode SafeChkBufF(const void* buffer, uint32_t size);  // kBadParameter when it can't be written
ZQ_API ResultCode SafeChkStrF(const char16_t* text);               // kBadParameter when it can't be read

// Writes the system's text for a COM result, at most size - 1 characters of it, and returns the buffer.
// Without a buffer the text is a new block that the caller frees, or null when the system has none.
ZQ_API char16_t* SafeGetCOMErrStrPsz(int32_t com_result, char16_t* buffer, uint32_t size);

ZQ_API void SafeIncMemCounterV();  // does nothing
