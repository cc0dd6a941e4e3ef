// Digests and ciphers for stored passwords and catalog records (zqkrnl/strcrypt.h).
#include "zqkrnl/strcrypt.h"

// MD5_Init and its like are deprecated. But they are not slower, and work without starting their library.
#define OPENSSL_SUPPRESS_DEPRECATED
#include <openssl/md5.h>

#include <cstddef>
#include <cstring>

#include "foundation/ciphers/aes.h"
#include "foundation/ciphers/secrets.h"

namespace {

// MD5_CTX begins like the callers' context, after which it has the number of bytes in the block.
static_assert(offsetof(MD5_CTX, Nl) == offsetof(_MD5CtxS, bit_count));
static_assert(offsetof(MD5_CTX, data) == offsetof(_MD5CtxS, block));
static_assert(offsetof(MD5_CTX, num) == sizeof(_MD5CtxS));

class LibraryContext {
 public:
  explicit LibraryContext(_MD5CtxS* context) : context_(context) {
    std::memcpy(&library_, context, sizeof *context);
    library_.num = context->bit_count[0] / 8 % 64;
  }
  ~LibraryContext() { std::memcpy(context_, &library_, sizeof *context_); }
  operator MD5_CTX*() { return &library_; }

 private:
  _MD5CtxS* context_;
  MD5_CTX library_;
};

constexpr uint32_t kTableSize = 8;

// Scrambles or restores bytes: each scrambled byte changes the next one.
void ChainBytes(uint8_t* buffer, uint32_t length, const uint8_t* table, bool scramble) {
  uint8_t chain = 0;
  for (uint32_t i = 0; i < length; ++i) {
    uint8_t in = buffer[i];
    uint8_t out = table[i % kTableSize] ^ in ^ chain;
    chain = scramble ? out : in;
    buffer[i] = out;
  }
}

}  // namespace

void StrMD5InitV(_MD5CtxS* context) { *context = {{0x67452301, 0xEFCDAB89, 0x98BADCFE, 0x10325476}, {}, {}}; }

void StrMD5UpdateV(_MD5CtxS* context, const uint8_t* bytes, uint32_t length) {
  MD5_Update(LibraryContext(context), bytes, length);
}

void StrMD5FinalV(uint8_t* digest, _MD5CtxS* context) {
  MD5_Final(digest, LibraryContext(context));
  *context = {};
}

void StrScrambleV(uint8_t* buffer, uint32_t length, uint32_t direction) {
  SecretBytes<kTableSize> table;
  if (ReadSecretOrTell(Secret::kScramblerTable, table.bytes)) {
    ChainBytes(buffer, length, table.bytes, direction != 0);
  } else if (direction != 0) {
    std::memset(buffer, 0, length);
  }
}

ResultCode StrExtScrambleF(uint8_t* buffer, uint32_t length, uint32_t mode, uint32_t direction) {
  if (mode == 0) {
    SecretBytes<kTableSize> table;
    if (!ReadSecretOrTell(Secret::kScramblerTable, table.bytes)) return kBadParameter;
    ChainBytes(buffer, length, table.bytes, direction != 0);
    return kSuccess;
  }
  SecretBytes<32> key;
  if (!ReadSecretOrTell(Secret::kCatalogKey, key.bytes)) return kBadParameter;
  return direction != 0 ? EncryptAes(buffer, length, key.bytes, kAes256)
                        : DecryptAes(buffer, length, key.bytes, kAes256);
}
