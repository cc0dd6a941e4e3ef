// The kernel's formatter and the text form of handles.
//
//   %s  text               %d %i %l  signed number            %h  64-bit handle, "0x00000001:0x00000002"
//   %S  blank-padded text  %u        unsigned number          %m  code address, as module, section and offset
//   %A  ANSI text          %X %x     eight hexadecimal digits %o  OLE string
//   %c  character          %%        a percent sign           %{NAME}  the application's text of that name
//
// Numbers have 32 bits. A piece that does not fit is left out whole, only %s and %S are cut.
#pragma once

#include <cstdarg>

#include "zqkrnl/base.h"

// Formats into a buffer of that size. Returns 0, or kBadParameter for a missing argument.
ZQ_API ResultCode StrPSPrintF(const char16_t* format, char16_t* output, uint32_t size, va_list arguments);
// Does the same. With `join_line_ends` each run of line ends in the format is written as one CR LF.
ZQ_API ResultCode StrPSPrintExF(const char16_t* format, char16_t* output, uint32_t size,
                                uint32_t join_line_ends, va_list arguments);

// Writes the text form of a handle: 21 characters, into a buffer of 22.
ZQ_API void StrCnvHndToTxtV(uint64_t handle, char16_t* text);
// Reads that form. Returns kBadParameter for any other one.
ZQ_API ResultCode StrCnvTxtToHndF(const char16_t* text, uint64_t* handle);
