// An empty repository and three folders for local files, with a user at a console. A test fails when it
// leaves a message box unread or a data blob without an owner.
#pragma once

#include <fstream>

#include "platform/handles.h"
#include "platform/test_hooks.h"
#include "siblings/blobs.h"
#include "tests/support/database.h"
#include "tests/support/database_witness.h"
#include "tests/support/shown_boxes.h"
#include "zqkrnl/file.h"
#include "zqkrnl/pers.h"
#include "zqkrnl/vlt.h"
#include "zqkrnl/vltblob.h"

class WithStoredItems : public WithDatabase {
 protected:
  using Texts = std::vector<std::string>;
  static constexpr const char16_t* kSection = u"D:\\section";

  void SetUp() override {
    Start("CREATE TABLE UNUSED(A)");
    ASSERT_EQ(VltCreateTablesF(connection_), kSuccess);
    platform::CopyCut(CurrentSettings().micro_repository_paths, u"D:\\a;D:\\b;D:\\c");
    platform::CopyCut(CurrentSettings().station, u"DESK ");
    platform::CopyCut(CurrentSettings().login_company_code, u"ACME");
    LogIn(u"ANN  ");
  }
  void TearDown() override {
    Forget();
    EXPECT_EQ(platform::CountHandles("global memory"), 0u);
    EXPECT_EQ(boxes_.TakeTexts(), Texts());
  }

  static void LogIn(const char16_t* user) { platform::CopyCut(CurrentSettings().login_user, user); }
  // Forgets all items and blobs in memory, as if the program started again.
  static void Forget() {
    while (PersDelPersistenceF(PersFindNextPersistenceH(nullptr)) == kSuccess) continue;
    for (uint32_t bank : {0, 1}) VltBlobDelAllV(bank);
  }
  // Commits what the test's own connection has pending, and then runs the script on another one.
  void Change(std::string_view script) {
    ASSERT_EQ(DbConnCommitF(connection_), kSuccess);
    ASSERT_EQ(siblings::DbRunScript(kPath, script), u"");
  }

  // Drops the table and opens a new connection, since the old one has prepared statements on the table.
  void DropTable(const std::string& name) {
    Change("DROP TABLE " + name);
    connection_ = Connect(u"AGAIN");
    DbSetVltConnV(connection_);
  }

  static siblings::BlobHandle NewData(std::string_view bytes) {
    return siblings::BlobFromMemH(bytes.data(), bytes.size(), siblings::kBlobData, nullptr);
  }
  static std::string DataOf(_PersItemS* item) {
    const void* data = nullptr;
    uint32_t size = 0;
    return PersGetPersistenceF(item, &data, &size) ? "none"
                                                   : std::string(static_cast<const char*>(data), size);
  }
  // Returns the data of all items, sorted.
  static Texts AllData() {
    Texts all;
    for (_PersItemS* item = nullptr; (item = PersFindNextPersistenceH(item));) all.push_back(DataOf(item));
    std::ranges::sort(all);
    return all;
  }

  // Returns the bytes that `write` puts into a file.
  template <class Write>
  std::string WriteSection(Write write) {
    _BufFileS* file = FileOpenFileExH(kSection, kFileCreate | kFileCompressed, nullptr);
    EXPECT_EQ(write(file), kSuccess);
    EXPECT_EQ(FileCloseFileF(file), kSuccess);
    std::ifstream stream(folder_ / "section", std::ios::binary);
    return {std::istreambuf_iterator<char>(stream), {}};
  }
  template <class Read>
  ResultCode ReadSection(std::string_view bytes, Read read) {
    std::ofstream(folder_ / "section", std::ios::binary) << bytes;
    _BufFileS* file = FileOpenFileExH(kSection, kFileRead | kFileCompressed, nullptr);
    const ResultCode result = read(file);
    FileCloseFileF(file);
    return result;
  }
  // Reads the section cut at every place, which must fail, and with each byte changed, which the reader must
  // survive.
  template <class Read>
  void ExpectDamageIsSurvived(const std::string& section, Read read) {
    for (size_t at = 0; at < section.size(); ++at) {
      Forget();
      EXPECT_NE(ReadSection(section.substr(0, at), read), kSuccess) << at;
      Forget();
      std::string changed = section;
      changed[at] ^= '\xFF';
      ReadSection(changed, read);
    }
    boxes_.Take();
  }

  ShownBoxes boxes_;
};
