// A data instance with a database of its own on drive D:, open as the data and the repository connection. In
// a test on the server (server.h) the server holds the database.
#pragma once

#include <gtest/gtest.h>

#include <filesystem>
#include <string>

#include "platform/paths.h"
#include "platform/test_hooks.h"
#include "siblings/database.h"
#include "tests/support/database_witness.h"
#include "tests/support/instance.h"
#include "tests/support/reset_all.h"
#include "tests/support/server.h"
#include "zqkrnl/connection.h"

class WithDatabase : public virtual WithInstance {
 protected:
  static constexpr const char16_t* kPath = u"D:\\test.db";

  WithDatabase() {
    char name[] = "/tmp/zq-database-XXXXXX";
    folder_ = std::filesystem::canonical(mkdtemp(name));
    platform::SetDrive(u'D', folder_.string());
    siblings::DbTest();
  }
  ~WithDatabase() override {
    EXPECT_EQ(siblings::DbCountLive().cursors, 0u) << "a cursor was left open";
    siblings::DbForgetTest();
    server::DropDatabases();
    platform::ResetAll();
    std::filesystem::remove_all(folder_);
  }

  // Makes the database with the script and connects to it.
  void Start(std::string_view script, std::u16string_view parameters = {}) {
    ASSERT_EQ(siblings::DbRunScript(kPath, script), u"");
    if (server::IsInUse()) server::CopyFile(kPath);
    connection_ = Connect(u"TEST", parameters);
    ASSERT_TRUE(DbConnIsValidB(connection_));
    DbSetDataConnV(connection_);
    DbSetVltConnV(connection_);
  }
  static _CatEntryS Entry(const char16_t* name, const char16_t* path, std::u16string_view parameters = {}) {
    _CatEntryS entry = siblings::DbMakeEntry(name, path, parameters);
    if (server::IsInUse()) server::PointAt(path, entry);
    return entry;
  }
  // Opens a connection, which is known by its name from then on, in the place of an earlier one.
  static _DbConnectS* Connect(const char16_t* name, std::u16string_view parameters = {},
                              const char16_t* path = kPath) {
    _CatEntryS entry = Entry(name, path, parameters);
    EnvDeleteMemCatEntryF(name);
    EXPECT_EQ(EnvCreateMemCatEntryF(&entry), kSuccess);
    _DbConnectS* connection = DbConnOpenH(name, 0, nullptr);
    DbConnLogOnF(connection);
    return connection;
  }

  // Runs an SQL text that needs no inputs.
  static ResultCode Run(const char16_t* text, _DbConnectS* connection = nullptr) {
    siblings::DbCursor cursor;
    ResultCode result = cursor.Open(connection, text, kReportNever);
    return result ? result : DbExecF(cursor);
  }
  // Returns the first column of the first row, without trailing blanks.
  static std::u16string Ask(const char16_t* text, _DbConnectS* connection = nullptr) {
    siblings::DbCursor cursor;
    siblings::DbText<200> value;
    ResultCode result = cursor.Open(connection, text, kReportNever);
    if (!result) result = cursor.Define(1, value);
    if (!result) result = DbFetchF(cursor);
    return result ? u"result " + std::u16string(1, static_cast<char16_t>(u'0' + result / 10)) +
                        static_cast<char16_t>(u'0' + result % 10)
                  : std::u16string(value.Trimmed());
  }

  // Returns what another program sees: "a|b" for each row.
  static std::vector<std::string> Look(const char16_t* path, const char* query) {
    return server::IsInUse() ? server::Look(path, query) : siblings::DbLookFromOutside(path, query);
  }

  std::filesystem::path folder_;
  _DbConnectS* connection_ = nullptr;
};
