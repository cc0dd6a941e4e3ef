// Conversions between UTF-16, UTF-8 and ANSI (Windows-1252) texts.
//
// A length counts UTF-16 units or bytes; kToTerminator means through the terminator, which is then converted
// and counted like any other character. The functions that end in Psz return a new kernel block, which the
// caller frees with MemFreeF, or null without memory. Those that end in U return the size of the result and
// write it when there is a buffer, which must hold it: call them without one first.
//
// Nothing in a text makes a conversion fail. A bad UTF-8 sequence and an unpaired surrogate become U+FFFD, a
// character that ANSI lacks becomes "?" (two of them for one that takes two UTF-16 units).
#pragma once

#include "zqkrnl/base.h"

// Returned in the place of a size for a result of more than 2 GB.
inline constexpr uint32_t kNotConverted = 0xFFFFFFFF;

// Returns the number of bytes that begin a character.
ZQ_API uint32_t StrGetUTF8CharCountU(const char* utf8, uint32_t length);
ZQ_API uint32_t StrGetUTF16ToUTF8SizeU(const char16_t* text, uint32_t length);
// Returns whether all bytes are ASCII, so that the text is the same in UTF-8 and ANSI.
ZQ_API bool StrIsUTF8StrAnsiB(const char* text);

// `count` and `size` may be null. Length 0 gives null.
ZQ_API char16_t* StrCnvUTF8ToUTF16Psz(const char* utf8, uint32_t length, uint32_t* count);
ZQ_API char* StrCnvUTF16ToUTF8Psz(const char16_t* text, uint32_t length, uint32_t* size);
ZQ_API uint32_t StrCnvUTF8ToUTF16U(const char* utf8, uint32_t length, char16_t* buffer);
ZQ_API uint32_t StrCnvUTF16ToUTF8U(const char16_t* text, uint32_t length, char* buffer);

// The buffer holds as many characters as the text, the terminator included for kToTerminator.
ZQ_API ResultCode StrCnvUnicodeToAnsiF(const char16_t* text, uint32_t length, char* buffer);
ZQ_API uint32_t StrCnvAnsiToUnicodeV(const char* ansi, uint32_t length, char16_t* buffer);  // units written

// The block holds a zero byte after the text, which `size` counts; length 0 gives that byte alone.
// Here kToTerminator converts an ANSI text up to its terminator, and a UTF-8 text through it.
ZQ_API char* StrCnvAnsiToUTF8Psz(const char* ansi, uint32_t length, uint32_t* size);
ZQ_API char* StrCnvUTF8ToAnsiPsz(const char* utf8, uint32_t length, uint32_t* size);
// The buffer may be the text's own.
ZQ_API uint32_t StrCnvAnsiToUTF8U(const char* ansi, uint32_t length, char* buffer);
ZQ_API uint32_t StrCnvUTF8ToAnsiU(const char* utf8, uint32_t length, char* buffer);
