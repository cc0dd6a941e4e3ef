// Digests and ciphers beside the same work done by the cryptography library alone.
#include "zqkrnl/strcrypt.h"

#include <benchmark/benchmark.h>
#include <openssl/evp.h>

#include <cstdlib>
#include <vector>

#include "tests/support/data_instance.h"

namespace {

constexpr uint32_t kSize = 1 << 20;
constexpr int kRecords = 10'000, kRecordSize = 1280;  // of a connection catalog

void Md5OfOneMegabyte(benchmark::State& state) {
  std::vector<uint8_t> bytes(kSize);
  for (auto _ : state) {
    uint8_t digest[16];
    // A new context for each pass; it must be initialised before the update, and the digest is
    // there only after the final call.
    _MD5CtxS context;
    StrMD5InitV(&context);
    StrMD5UpdateV(&context, bytes.data(), kSize);
    StrMD5FinalV(digest, &context);
    benchmark::DoNotOptimize(digest);
  }
  state.SetBytesProcessed(state.iterations() * int64_t{kSize});
}
BENCHMARK(Md5OfOneMegabyte);

void Md5YardstickLibrary(benchmark::State& state) {
  std::vector<uint8_t> bytes(kSize);
  for (auto _ : state) {
    uint8_t digest[16];
    EVP_Digest(bytes.data(), kSize, digest, nullptr, EVP_md5(), nullptr);
    benchmark::DoNotOptimize(digest);
  }
  state.SetBytesProcessed(state.iterations() * int64_t{kSize});
}
BENCHMARK(Md5YardstickLibrary);

void AesOfCatalogRecords(benchmark::State& state) {
  // Set before the instance is created. The last argument replaces a value that the environment
  // already has, so runs do not depend on it.
  setenv("ZQ_CATALOG_KEY", "00112233445566778899AABBCCDDEEFF00112233445566778899AABBCCDDEEFF", 1);
  DataInstance instance;
  std::vector<uint8_t> records(kRecords * kRecordSize);
  for (auto _ : state) {
    // Record i starts at byte i * 1280 of one block of 12.8 million bytes. Each record is a call
    // of its own, as in the yardstick.
    for (int i = 0; i < kRecords; ++i) StrExtScrambleF(&records[i * kRecordSize], kRecordSize, 1, 1);
  }
  state.SetBytesProcessed(state.iterations() * int64_t{kRecords} * kRecordSize);
}
BENCHMARK(AesOfCatalogRecords)->Unit(benchmark::kMillisecond);

void AesYardstickLibrary(benchmark::State& state) {
  std::vector<uint8_t> records(kRecords * kRecordSize);
  const uint8_t key[32] = {};
  EVP_CIPHER_CTX* cipher = EVP_CIPHER_CTX_new();
  for (auto _ : state) {
    for (int i = 0; i < kRecords; ++i) {
      uint8_t* record = &records[i * kRecordSize];
      int written;
      // Initialised anew for each record, so the yardstick also pays for setting up the key 10,000
      // times a pass.
      EVP_EncryptInit_ex(cipher, EVP_aes_256_ecb(), nullptr, key, nullptr);
      // Needed after each initialisation and before the update. 1280 bytes are exactly 80 blocks
      // of 16, so without padding the output is as long as the input, fits in place and needs no
      // final call.
      EVP_CIPHER_CTX_set_padding(cipher, 0);
      EVP_EncryptUpdate(cipher, record, &written, record, kRecordSize);
    }
  }
  EVP_CIPHER_CTX_free(cipher);
  state.SetBytesProcessed(state.iterations() * int64_t{kRecords} * kRecordSize);
}
BENCHMARK(AesYardstickLibrary)->Unit(benchmark::kMillisecond);

}  // namespace
