// Bytes as text: hexadecimal, base32 and base64; and the hash of a text.
#pragma once

#include "zqkrnl/base.h"

// ---- Hexadecimal, written with capitals

// Reads "0A FF,10" or "0aff10": blanks and commas may stand between bytes. A null `*bytes` receives a new
// block of the size that was read, which the caller frees; else `*size` tells the room. `*size` gets the
// number of bytes. Returns -1 for bad text or too little room, kOutOfMemory without memory.
ZQ_API int32_t StrCnvHexCompressedF(const char16_t* text, uint8_t** bytes, uint32_t* size);
// Writes "0A FF 10". A null `*text` receives a new block, which the caller frees; else there must be room for
// 3 characters for each byte, and 1 at least. Returns -1 without that room, kOutOfMemory without memory.
ZQ_API int32_t StrCnvHexExpandedF(const uint8_t* bytes, uint32_t count, char16_t** text, uint32_t size);
// Reads pairs of digits with capitals only. Returns kBadParameter for an odd length or another character; the
// bytes before it are written.
ZQ_API ResultCode StrCnvXmlHexToBinF(const char16_t* text, uint32_t length, uint8_t* bytes);
// Writes 2 characters for each byte, and a terminator.
ZQ_API void StrCnvBinToXmlHexV(const uint8_t* bytes, uint32_t count, char16_t* text);

// ---- Base32, an alphabet of the kernel's own without 0, 1, I and O. Each character carries 5 bits.

ZQ_API void StrCnvToBase32V(const uint8_t* bytes, char16_t* text, uint32_t characters);
// Reads a base32 text, in capitals or not. Returns -1 for another character.
ZQ_API int32_t StrCnvFromBase32F(const char16_t* text, uint8_t* bytes, uint32_t characters);

// ---- Base64, padded. Without a buffer both only return the size of the result.

inline constexpr uint32_t kNotBase64 = 0xFFFFFFFF;

// Returns the length, after which a terminator is written, or 0 when a u32 cannot hold it.
ZQ_API uint32_t StrCnvToBase64U(const uint8_t* bytes, uint32_t count, char16_t* text);
// Returns the number of bytes, or kNotBase64. White space is allowed.
ZQ_API uint32_t StrCnvFromBase64U(const char16_t* text, uint8_t* bytes);

// ---- Hash

ZQ_API uint32_t StrComputeStrHashU(const char16_t* text, uint32_t ignore_case);
