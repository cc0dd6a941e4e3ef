// A fixture for tests of connection catalogs. It makes files of every kind without the kernel's help.
#pragma once

#include <openssl/evp.h>

#include "tests/environment/files/file_fixture.h"
#include "tests/support/desktop_driver.h"
#include "zqkrnl/connection.h"
#include "zqkrnl/db.h"

class CatalogTest : public FileFormatTest {
 protected:
  static constexpr const char16_t* kPath = u"D:\\QRVLREG.DAU";
  static constexpr const char* kFile = "QRVLREG.DAU";
  static constexpr uint32_t kSqlite = 21;
  using Names = std::vector<std::string>;

  struct Stored {
    std::string name;
    std::string password = "s\xE9same";  // ANSI
    std::string block = Block("DATABASE", "D:\\shop.db");
    std::string old_driver = "VJODB";
  };

  void SetUp() override {
    FileFormatTest::SetUp();
    std::string key;
    for (int i = 0; i < 32; ++i) key += "6b";
    setenv("ZQ_CATALOG_KEY", key.c_str(), 1);
    setenv("ZQ_SCRAMBLER_TABLE", "5A", 1);
    EnvSetEntryValF(nullptr, kEnvCatalogPath, kPath);
  }
  void TearDown() override {
    Close();
    unsetenv("ZQ_CATALOG_KEY");
    unsetenv("ZQ_SCRAMBLER_TABLE");
    FileFormatTest::TearDown();
  }

  // ---- Through the kernel

  ResultCode Open(uint32_t mode = kCatalogConvert) {
    Close();
    return EnvOpenCatExF(nullptr, &header_, mode, &file_);
  }
  void Close() { EnvCloseCatalogV(std::exchange(file_, -1)); }

  // Creates an entry, which the password guards if there is one.
  static ResultCode Create(const char16_t* name, const char16_t* password = nullptr,
                           uint32_t type = kDataConnection, bool in_memory = false, uint32_t dbms = kSqlite) {
    return EnvCreateConnectionUsingParamStrF(nullptr, in_memory, name, dbms,
                                             password ? kEntryPassword : kNoPassword, password, u"ANNE",
                                             u"C1", 2, u"VLT", type, u"DATABASE=D:\\shop.db", nullptr);
  }
  // Returns the value of an entry's member, or "error" and the result code.
  static std::string Member(const char16_t* name, const char16_t* member, const char16_t* password = nullptr,
                            bool in_memory = false) {
    char16_t value[300];
    const ResultCode result = EnvGetConnectionInfoF(nullptr, in_memory, name, password, member, value, 300);
    return result ? "error " + std::to_string(result) : platform::Utf8(value);
  }
  Names NamesInFile() {
    _CatEntryS* entries;
    uint32_t count;
    EXPECT_EQ(EnvReadAllCatInfoF(file_, &entries, &count), 0u);
    Names names;
    for (uint32_t i = 0; i < count; ++i) names.push_back(platform::Utf8(entries[i].connection_name));
    if (entries) MemFreeF(entries);
    return names;
  }
  static std::vector<std::string> PlainBoxes() {
    std::vector<std::string> boxes;
    for (const platform::LoggedBox& box : std::exchange(platform::MessageBoxLog(), {}))
      boxes.push_back(platform::Utf8(box.title + u": " + box.text));
    return boxes;
  }

  // ---- By hand

  static std::string Block(const std::string& name, const std::string& value) {
    const std::string pair = name + '\0' + value + '\0';
    return "DBP1" + BytesOf(static_cast<uint16_t>(pair.size())) + pair;
  }
  static std::string Wide(const std::string& ansi) {
    std::string bytes;
    for (char c : ansi) bytes += {c, '\0'};
    return bytes;
  }
  static std::string Layout(size_t size, std::initializer_list<std::pair<size_t, std::string>> fields) {
    std::string bytes(size, '\0');
    for (const auto& [offset, field] : fields) bytes.replace(offset, field.size(), field);
    return bytes;
  }
  static std::string Chained(std::string bytes) {
    char previous = 0;
    for (char& byte : bytes) previous = byte = static_cast<char>(previous ^ byte ^ 0x5A);
    return bytes;
  }
  static std::string Enciphered(std::string bytes) {
    const std::string key(32, 0x6B);
    auto* data = reinterpret_cast<uint8_t*>(bytes.data());
    EVP_CIPHER_CTX* cipher = EVP_CIPHER_CTX_new();
    EVP_EncryptInit_ex(cipher, EVP_aes_256_ecb(), nullptr, reinterpret_cast<const uint8_t*>(key.data()),
                       nullptr);
    int size;
    EVP_EncryptUpdate(cipher, data, &size, data, static_cast<int>(bytes.size()));
    EVP_CIPHER_CTX_free(cipher);
    return bytes;
  }

  // Returns a record as it stands in the file. The kind is the first letter of the file; 'O' stands for the
  // older generation "CAT2".
  static std::string Record(char kind, const Stored& s) {
    // clang-format off
    if (kind == 'O')
      return Chained(Layout(424, {{0, "~"}, {2, Wide(s.name)}, {36, Wide(s.password)}, {70, Wide("Watcom")},
          {104, Wide(s.old_driver)}, {122, "\2"}, {124, Wide("ANNE")}, {158, s.block}, {420, "*"}}));
    if (kind == 'U')
      return Enciphered(Layout(1280, {{0, "~"}, {2, Wide(s.name)}, {36, Wide(s.password)}, {118, Wide("SQLite 3")},
          {152, Wide("ZQLIT")}, {172, "\2"}, {176, Wide("ANNE")}, {210, "\1"}, {211, "\2"}, {212, Wide("VLT")},
          {724, Wide("C1")}, {758, s.block}, {1276, "*"}}));
    const std::string plain = Layout(kind == 'C' ? 648 : 656, {{0, "~"}, {1, s.name}, {18, s.password},
        {59, "SQLite 3"}, {76, "ZQLIT"}, {88, "\2"}, {92, "ANNE"}, {109, "\1"}, {110, "\2"}, {111, "VLT"},
        {367, "C1"}, {384, s.block}, {644, "*"}});
    // clang-format on
    return kind == 'C' ? Chained(plain) : Enciphered(plain);
  }
  static std::string Catalog(char kind, const std::vector<Stored>& connections) {
    std::string bytes = kind == 'O' ? "CAT20000" + BytesOf(static_cast<uint16_t>(connections.size()))
                                    : kind + ("AT30000" + BytesOf(static_cast<uint32_t>(connections.size())));
    for (const Stored& connection : connections) bytes += Record(kind, connection);
    return bytes;
  }
  static std::string Abc(char kind) { return Catalog(kind, {{"A"}, {"B"}, {"C"}}); }

  Names FilesInFolder() {
    Names names;
    for (const auto& file : std::filesystem::directory_iterator(folder_))
      names.push_back(file.path().filename());
    std::ranges::sort(names);
    return names;
  }

  int32_t file_ = -1;
  _CatHeaderS header_{};
};
