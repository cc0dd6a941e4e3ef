// A small shop of the tests' own, with the standard texts and menus, on drive D:.
// Its repository and its data are files of their own, open and current.
#pragma once

#include <fstream>
#include <iterator>

#include "tests/support/database.h"
#include "tests/support/database_witness.h"
#include "zqkrnl/vlt.h"

class WithSmallShop : public WithDatabase {
 protected:
  static constexpr const char16_t *kRepository = u"D:\\repository.db", *kData = u"D:\\shop.db";

  void SetUp() override {
    _DbConnectS* repository = Connect(u"REPOSITORY", u"CREATE=1", kRepository);
    ASSERT_EQ(VltCreateTablesF(repository), kSuccess);
    if (server::IsInUse()) MakeRepositoryFile();  // the scripts are written for files
    for (const char* script : {"sample/standard/texts.sql", "sample/standard/actions.sql",
                               "tests/support/shop/rights.sql", "tests/support/shop/shop.sql"}) {
      ASSERT_EQ(siblings::DbRunScript(kRepository, Script(script)), u"") << script;
    }
    ASSERT_EQ(siblings::DbRunScript(kData, Script("tests/support/shop/data.sql")), u"");
    // These plain tables are saved and restored.
    ASSERT_EQ(
        siblings::DbRunScript(kData,
                              "CREATE TABLE T(ID INTEGER UNIQUE,NAME VARCHAR(5),QTY NUMBER(8),DAY DATE);"
                              "CREATE TABLE T2(ID INTEGER UNIQUE,NAME VARCHAR(5),QTY NUMBER(8),DAY DATE)"),
        u"");
    if (server::IsInUse()) {
      server::CopyFile(kRepository);
      server::CopyFile(kData);
    }
    DbSetVltConnV(repository);
    connection_ = Connect(u"SHOP", {}, kData);
    DbSetDataConnV(connection_);
  }

  static void MakeRepositoryFile() {
    const _CatEntryS entry = siblings::DbMakeEntry(u"FILE", kRepository, u"CREATE=1");
    _DbConnectS* file = DbConnMakeH(&entry, nullptr);
    ASSERT_EQ(DbConnLogOnF(file), kSuccess);
    ASSERT_EQ(VltCreateTablesF(file), kSuccess);
    DbConnCloseF(file);
  }

  // Repositories of earlier releases know neither attributes of users nor roles.
  static void MakeRepositoryOlder() {
    ASSERT_EQ(siblings::DbRunScript(kRepository,
                                    "DELETE FROM PROTASSIGN WHERE ASSIGNENTRYTYPE=2;"
                                    "ALTER TABLE PROTASSIGN DROP COLUMN ASSIGNENTRYTYPE;"
                                    "ALTER TABLE PROTUSR DROP COLUMN ATTRSVAL"),
              u"");
  }

  static std::string Script(const char* name) {
    // __FILE__ may be relative to the folder in which the compiler ran. The program lies there.
    std::filesystem::path root = std::filesystem::canonical("/proc/self/exe").parent_path() / __FILE__;
    for (int level = 0; level < 3; ++level) root = root.parent_path();
    std::ifstream file(root / name);
    EXPECT_TRUE(file) << name;
    return {std::istreambuf_iterator<char>(file), {}};
  }
};
