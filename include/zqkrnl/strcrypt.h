// Digests and ciphers, for stored passwords and the records of the connection catalog.
#pragma once

#include "zqkrnl/base.h"

// ---- MD5

// This record is the caller's. Its layout is fixed.
struct _MD5CtxS {
  uint32_t state[4];
  uint32_t bit_count[2];  // low word first
  uint8_t block[64];      // bytes that do not fill a block yet
};
static_assert(sizeof(_MD5CtxS) == 88);

ZQ_API void StrMD5InitV(_MD5CtxS* context);
ZQ_API void StrMD5UpdateV(_MD5CtxS* context, const uint8_t* bytes, uint32_t length);
ZQ_API void StrMD5FinalV(uint8_t* digest, _MD5CtxS* context);  // 16 bytes; clears the context

// ---- Scramblers. They work in place, with secrets of the installation.

// Chains the bytes with the scrambler table. Direction 0 gives the plain bytes back. Without the table
// nothing is unscrambled, and a buffer to scramble is cleared, so that nobody stores it as it is.
ZQ_API void StrScrambleV(uint8_t* buffer, uint32_t length, uint32_t direction);
// Does the same in mode 0; any other mode is AES-256 with the catalog key, in which each 16 bytes stand
// alone. For another length, or when the secret is missing, it returns kBadParameter and leaves the buffer as
// it was. The user is told once.
ZQ_API ResultCode StrExtScrambleF(uint8_t* buffer, uint32_t length, uint32_t mode, uint32_t direction);
