// AES as the catalog uses it: blocks of 16 bytes, each on its own, without padding.
#pragma once

#include "zqkrnl/base.h"

enum AesKeySize : uint32_t { kAes128 = 0, kAes192 = 1, kAes256 = 2 };  // any other number means kAes256

// Both work in place. They return kBadParameter, and change nothing, when the length is no multiple of 16.
ResultCode EncryptAes(uint8_t* buffer, uint32_t length, const uint8_t* key, uint32_t key_size);
ResultCode DecryptAes(uint8_t* buffer, uint32_t length, const uint8_t* key, uint32_t key_size);
