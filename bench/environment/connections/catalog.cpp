// A catalog of 1,000 connections, beside one read of the file and one pass of AES over it.
#include <benchmark/benchmark.h>
#include <fcntl.h>
#include <openssl/evp.h>

#include <vector>

#include "tests/support/data_instance.h"
#include "zqkrnl/zqkrnl.h"

namespace {

constexpr int kConnections = 1000;

ResultCode Create(const char16_t* path, const std::u16string& name) {
  return EnvCreateConnectionUsingParamStrF(path, false, name.c_str(), 21, kDatabasePassword, u"secret",
                                           u"ANNE", u"", 0, u"", kDataConnection, u"DATABASE=shop.db",
                                           nullptr);
}

struct FullCatalog {
  FullCatalog() {
    UseSetting(u"SECRETS", u"CatalogKey", std::u16string(64, u'7').c_str());
    EnvBuildTmpFileNameV(u"cat", path, std::size(path));
    for (int i = 1; i <= kConnections; ++i) Create(path, platform::Utf16("CONNECTION" + std::to_string(i)));
  }
  ~FullCatalog() { DelFileF(path); }

  DataInstance instance;
  char16_t path[kPathSize];
};

void Yardstick(benchmark::State& state) {
  FullCatalog catalog;
  const std::string path = platform::ToHostPath(catalog.path, platform::PathUse::kExisting).path;
  std::vector<uint8_t> bytes(sizeof(_CatHeaderS) + kConnections * sizeof(_CatEntryS));
  const uint8_t key[32] = {};
  for (auto _ : state) {
    const int file = open(path.c_str(), O_RDONLY);
    if (read(file, bytes.data(), bytes.size()) != std::ssize(bytes)) state.SkipWithError("not read");
    close(file);
    EVP_CIPHER_CTX* cipher = EVP_CIPHER_CTX_new();
    EVP_DecryptInit_ex(cipher, EVP_aes_256_ecb(), nullptr, key, nullptr);
    EVP_CIPHER_CTX_set_padding(cipher, 0);
    uint8_t* records = bytes.data() + sizeof(_CatHeaderS);
    int size;
    EVP_DecryptUpdate(cipher, records, &size, records, kConnections * sizeof(_CatEntryS));
    EVP_CIPHER_CTX_free(cipher);
  }
}
BENCHMARK(Yardstick)->Name("Catalog/read_and_decipher")->Unit(benchmark::kMicrosecond);

void FindLast(benchmark::State& state) {
  FullCatalog catalog;
  char16_t user[17];
  for (auto _ : state) {
    if (EnvGetConnectionInfoF(catalog.path, false, u"connection1000", nullptr, u"$UserCode", user, 17))
      state.SkipWithError("not found");
  }
}
BENCHMARK(FindLast)->Name("Catalog/find_last")->Unit(benchmark::kMicrosecond);

void CreateAndDelete(benchmark::State& state) {
  FullCatalog catalog;
  for (auto _ : state) {
    if (Create(catalog.path, u"NEW") || EnvDeleteCatEntryF(catalog.path, u"NEW"))
      state.SkipWithError("failed");
  }
}
BENCHMARK(CreateAndDelete)->Name("Catalog/create_one_and_delete_it")->Unit(benchmark::kMicrosecond);

}  // namespace
