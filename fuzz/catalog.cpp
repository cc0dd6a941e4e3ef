// Fuzzes connection catalogs of every generation. The fuzzer sees them with plain records.
#include "fuzz/fixture.h"
#include "tests/environment/connections/catalog_fixture.h"
#include "tests/support/desktop_driver.h"

namespace {

class Catalogs : public ReaderOn<CatalogTest> {
  // Returns the size of the catalog's header, which is shorter in the generation "CAT2".
  static size_t HeaderOf(const std::string& bytes) { return bytes.starts_with("CAT2") ? 10 : 12; }
  // Returns whether the catalog has chained records. All others have enciphered ones.
  static bool IsChained(const std::string& bytes) { return bytes.starts_with('C'); }

  static std::string Unchained(std::string bytes) {
    for (size_t at = bytes.size(); at-- > 0;) bytes[at] ^= static_cast<char>((at ? bytes[at - 1] : 0) ^ 0x5A);
    return bytes;
  }
  static std::string Deciphered(const std::string& bytes) {
    const std::string key(32, 0x6B);
    std::string plain(bytes.size() + 16, '\0');
    EVP_CIPHER_CTX* cipher = EVP_CIPHER_CTX_new();
    EVP_DecryptInit_ex(cipher, EVP_aes_256_ecb(), nullptr, reinterpret_cast<const uint8_t*>(key.data()),
                       nullptr);
    EVP_CIPHER_CTX_set_padding(cipher, 0);
    int size = 0;
    EVP_DecryptUpdate(cipher, reinterpret_cast<uint8_t*>(plain.data()), &size,
                      reinterpret_cast<const uint8_t*>(bytes.data()), static_cast<int>(bytes.size()));
    EVP_CIPHER_CTX_free(cipher);
    return plain.substr(0, static_cast<size_t>(size));
  }

  std::vector<std::string> Seeds() override {
    Create(u"PLAIN");
    Create(u"GUARDED", u"sésame");
    std::vector<std::string> seeds = {Get(folder_ / kFile)};
    for (const char kind : {'D', 'C', 'O'}) seeds.push_back(Abc(kind));  // the kernel writes these no more
    for (std::string& seed : seeds) {
      const std::string records = seed.substr(HeaderOf(seed));
      seed = seed.substr(0, HeaderOf(seed)) + (IsChained(seed) ? Unchained(records) : Deciphered(records));
    }
    LeaveDisk();
    return seeds;
  }

  void Read(const std::string& bytes) override {
    const size_t header = std::min(HeaderOf(bytes), bytes.size());
    const std::string records = bytes.substr(header);
    Put(folder_ / kFile,
        bytes.substr(0, header) + (IsChained(bytes) ? Chained(records) : Enciphered(records)));
    std::vector<int32_t> answers(20, kAnswerOk);
    answers[0] = kAnswerYes;  // to the question whether to convert the catalog
    platform::AnswerNextBoxes(answers);
    _CatEntryS* entries = nullptr;
    uint32_t count;
    if (Open() == kSuccess) EnvReadAllCatInfoF(file_, &entries, &count);
    if (entries) MemFreeF(entries);
    Close();
    for (const char16_t* password : {u"sésame", u"wrong"}) Member(u"GUARDED", u"DATABASE", password);
    Create(u"NEW");
    EnvDeleteCatEntryF(nullptr, u"PLAIN");
    platform::MessageBoxLog().clear();
    Shown();
  }
};

}  // namespace

std::unique_ptr<Reader> MakeReader() { return std::make_unique<Catalogs>(); }
