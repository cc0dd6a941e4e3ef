#include "foundation/ciphers/aes.h"

#include <openssl/evp.h>

#include <algorithm>
#include <memory>
#include <new>

namespace {

constexpr uint32_t kBlockSize = 16;

const EVP_CIPHER* CipherOf(uint32_t key_size) {
  if (key_size == kAes128) return EVP_aes_128_ecb();
  return key_size == kAes192 ? EVP_aes_192_ecb() : EVP_aes_256_ecb();
}

ResultCode Run(uint8_t* buffer, uint32_t length, const uint8_t* key, uint32_t key_size, bool encrypt) {
  if (length % kBlockSize != 0) return kBadParameter;
  std::unique_ptr<EVP_CIPHER_CTX, decltype(&EVP_CIPHER_CTX_free)> cipher(EVP_CIPHER_CTX_new(),
                                                                         EVP_CIPHER_CTX_free);
  if (!cipher || !EVP_CipherInit_ex(cipher.get(), CipherOf(key_size), nullptr, key, nullptr, encrypt)) {
    throw std::bad_alloc();
  }
  EVP_CIPHER_CTX_set_padding(cipher.get(), 0);
  while (length > 0) {
    constexpr uint32_t kMostAtOnce = 1 << 30;
    uint32_t part = std::min(length, kMostAtOnce);
    int written;
    EVP_CipherUpdate(cipher.get(), buffer, &written, buffer, static_cast<int>(part));
    buffer += part;
    length -= part;
  }
  return kSuccess;
}

}  // namespace

ResultCode EncryptAes(uint8_t* buffer, uint32_t length, const uint8_t* key, uint32_t key_size) {
  return Run(buffer, length, key, key_size, true);
}

ResultCode DecryptAes(uint8_t* buffer, uint32_t length, const uint8_t* key, uint32_t key_size) {
  return Run(buffer, length, key, key_size, false);
}
