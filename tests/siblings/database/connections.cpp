// Connections and transactions.
#include <signal.h>
#include <sqlite3.h>
#include <sys/wait.h>
#include <unistd.h>

#include <fstream>
#include <thread>

#include "platform/code_page.h"
#include "platform/desktop/desktop.h"
#include "siblings/tasks.h"
#include "tests/support/database.h"
#include "tests/support/database_witness.h"
#include "tests/support/window.h"
#include "zqkrnl/catalog.h"

namespace siblings {
namespace {

class Connections : public WithDatabase {
 protected:
  Connections() {
    Start("CREATE TABLE T(ID INTEGER PRIMARY KEY, NAME VARCHAR(10) UNIQUE); INSERT INTO T VALUES(1,'one')");
  }
  std::vector<std::string> Committed() { return Look(kPath, "SELECT ID FROM T ORDER BY ID"); }
  using Ids = std::vector<std::string>;
};

// ---- Opening

TEST_F(Connections, OpenByTheirNameInTheCatalog) {
  ResultCode status = 0;
  EXPECT_EQ(DbConnOpenH(u"shop", 0, &status), nullptr);
  EXPECT_EQ(status, 254u);
  const _CatEntryS entry = DbMakeEntry(u"Shop", kPath);
  ASSERT_EQ(EnvCreateMemCatEntryF(&entry), 0u);
  _DbConnectS* shop = DbConnOpenH(u"shop", 0, &status);
  ASSERT_NE(shop, nullptr);
  EXPECT_EQ(status, 0u);
  EXPECT_STREQ(platform::Utf8(DbConnNamePsz(shop)).c_str(), "SHOP");
  EXPECT_EQ(DbConnMVltPathPsz(shop), nullptr);
  EXPECT_FALSE(DbConnIsValidB(shop));
  EXPECT_EQ(DbConnLogOnF(shop), 0u);
  EXPECT_TRUE(DbConnIsValidB(shop));
  EXPECT_EQ(DbConnNextH(nullptr), connection_);
  EXPECT_EQ(DbConnNextH(connection_), shop);
  EXPECT_EQ(DbConnNextH(shop), nullptr);
}

TEST_F(Connections, ShowWhyTheyCannotLogOn) {
  ASSERT_EQ(DbRunScript(u"D:\\rubbish.db", "CREATE TABLE T(A)"), u"");
  std::ofstream(folder_ / "rubbish.db") << std::string(5000, 'x');
  for (const char16_t* path : {u"D:\\missing.db", u"Q:\\test.db", u"D:\\rubbish.db", u""}) {
    DbTest().shown.clear();
    _DbConnectS* connection = Connect(u"BAD", {}, path);
    EXPECT_FALSE(DbConnIsValidB(connection));
    EXPECT_EQ(DbTest().shown.size(), 1u) << platform::Utf8(path);
    EXPECT_EQ(Run(u"SELECT 1", connection), 44u);
    EXPECT_EQ(DbConnCloseF(connection), 0u);
  }
  EXPECT_FALSE(std::filesystem::exists(folder_ / "missing.db"));

  _CatEntryS entry = DbMakeEntry(u"OTHER", kPath);
  DbParSetF(&entry, u"$DrvId", u"ZQORA8");
  EXPECT_EQ(DbConnMakeH(&entry, nullptr), nullptr);
  EXPECT_NE(DbTest().shown.back().text.find(u"ZQORA8"), std::u16string::npos);
}

TEST_F(Connections, MakeAMissingFileOnlyOnRequest) {
  _DbConnectS* connection = Connect(u"NEW", u"CREATE=1", u"D:\\new.db");
  EXPECT_TRUE(DbConnIsValidB(connection));
  EXPECT_EQ(Run(u"CREATE TABLE A(B)", connection), 0u);
  EXPECT_TRUE(std::filesystem::exists(folder_ / "new.db"));
}

TEST_F(Connections, AreNoLongerCurrentOnceClosed) {
  EXPECT_EQ(DbConnCloseF(connection_), 0u);
  EXPECT_EQ(DbDataConnH(), nullptr);
  EXPECT_EQ(DbVltConnH(), nullptr);
  EXPECT_EQ(DbConnCloseF(connection_), 44u);
  EXPECT_EQ(DbConnCapsU(connection_), 0u);
  EXPECT_EQ(DbConnKindI(connection_), -1);
  EXPECT_EQ(DbConnCommitF(nullptr), 44u);
}

TEST_F(Connections, AnswerForAnotherKindOfDatabaseWhenTold) {
  _DbConnectS* connection = Connect(u"OTHER", u"CAPS=5;KIND=1007");
  EXPECT_EQ(DbConnCapsU(connection), 5u);
  EXPECT_EQ(DbConnKindI(connection), 1007);
  EXPECT_EQ(DbConnCapsU(connection_), 0x1000Bu);
  EXPECT_EQ(Ask(u"SELECT '2024/01/31'", connection), u"2024-01-31");
  EXPECT_EQ(Ask(u"SELECT '2024/01/31'"), u"2024/01/31");
}

// ---- Transactions

TEST_ON_BOTH(Connections, HaveWorkFromTheFirstChangeToItsEnd) {
  struct {
    const char16_t* text;
    ResultCode result;
    bool work;
  } steps[] = {
      {u"SELECT * FROM T", 0, false},
      {u"UPDATE T SET ID=5 WHERE ID=99", 0, false},
      {u"INSERT INTO T VALUES(1,'again')", 31, false},
      {u"INSERT INTO T VALUES(2,'two')", 0, true},
      {u"INSERT INTO T SELECT ID+2,'x' FROM T", 31, true},  // the refused statement undoes only itself
      {u"SELECT * FROM T", 0, true},
      {u"COMMIT", 0, false},
      {u"CREATE TABLE U(A INTEGER)", 0, true},
      {u"ROLLBACK", 0, false},
  };
  for (const auto& step : steps) {
    EXPECT_EQ(Run(step.text), step.result) << platform::Utf8(step.text);
    EXPECT_EQ(DbConnIsWorkB(connection_), step.work) << platform::Utf8(step.text);
  }
  EXPECT_EQ(Committed(), (Ids{"1", "2"}));
  EXPECT_EQ(DbConnCommitF(nullptr), 0u);
}

TEST_F(Connections, HaveNoWorkFromTheTriggersOfAStatementThatFailed) {
  ASSERT_EQ(DbRunScript(kPath,
                        "CREATE TABLE LOG(ID);"
                        "CREATE TRIGGER LOGGED BEFORE INSERT ON T BEGIN INSERT INTO LOG VALUES(NEW.ID); END"),
            u"");
  EXPECT_EQ(Run(u"INSERT INTO T VALUES(1,'again')"), 31u);
  EXPECT_FALSE(DbConnIsWorkB(nullptr));
  EXPECT_EQ(DbRunScript(kPath, "DELETE FROM T"), u"") << "the right to write is free again";
}

TEST_ON_BOTH(Connections, CommitAndTakeBack) {
  ASSERT_EQ(Run(u"INSERT INTO T VALUES(2,'two')"), 0u);
  EXPECT_EQ(Committed(), Ids{"1"});
  EXPECT_EQ(DbConnRollbackF(nullptr), 0u);
  EXPECT_FALSE(DbConnIsWorkB(nullptr));
  ASSERT_EQ(Run(u"INSERT INTO T VALUES(3,'three')"), 0u);
  EXPECT_EQ(DbConnCommitF(connection_), 0u);
  ASSERT_EQ(Run(u"INSERT INTO T VALUES(4,'four')"), 0u);
  EXPECT_EQ(DbConnCloseF(connection_), 0u);
  EXPECT_EQ(Committed(), (Ids{"1", "3"}));
}

TEST_F(Connections, KeepTheirWorkWhenACommitFails) {
  ASSERT_EQ(Run(u"CREATE TABLE C(T INTEGER REFERENCES T(ID) DEFERRABLE INITIALLY DEFERRED)"), 0u);
  ASSERT_EQ(Run(u"INSERT INTO C VALUES(7)"), 0u);
  EXPECT_EQ(DbConnCommitF(nullptr), 56u);
  EXPECT_TRUE(DbConnIsWorkB(nullptr));
  ASSERT_EQ(Run(u"INSERT INTO T VALUES(7,'seven')"), 0u);
  EXPECT_EQ(DbConnCommitF(nullptr), 0u);
  EXPECT_EQ(Committed(), (Ids{"1", "7"}));
}

// The engine runs out of memory in the rest of a SELECT and gives the transaction up. What was to follow the
// lost changes must not stand alone.
TEST_F(Connections, TellWhenTheirWorkIsLostWhileReading) {
  const std::function<ResultCode(_FVSqlS*)> next_steps[] = {
      [](_FVSqlS*) { return Run(u"INSERT INTO T VALUES(9,'nine')"); },
      [](_FVSqlS*) { return DbConnCommitF(nullptr); },
      [](_FVSqlS* list) { return DbFetchF(list); },
  };
  for (const auto& next_step : next_steps) {
    ASSERT_EQ(Run(u"INSERT INTO T VALUES(2,'two')"), 0u);
    DbCursor list;
    ASSERT_EQ(list.Open(nullptr, u"SELECT HEX(ZEROBLOB((ID-1)*50000000)) FROM T ORDER BY ID"), 0u);
    ASSERT_EQ(DbExecF(list), 0u);
    sqlite3_hard_heap_limit64(20'000'000);
    ResultCode result = next_step(list);
    sqlite3_hard_heap_limit64(0);
    sqlite3_soft_heap_limit64(0);
    EXPECT_EQ(result, 1u);
    char16_t text[256];
    DbConnErrTxtV(connection_, text);
    EXPECT_NE(std::u16string(text).find(u"taken back"), std::u16string::npos) << platform::Utf8(text);
    EXPECT_FALSE(DbConnIsWorkB(nullptr));
    EXPECT_EQ(Ask(u"SELECT COUNT(*) FROM T"), u"1");
    DbConnRollbackF(nullptr);
  }
}

TEST_ON_BOTH(Connections, LoseTheirWorkInAPlannedCommitOnlyWhenTold) {
  ASSERT_EQ(Run(u"INSERT INTO T VALUES(2,'two')"), 0u);
  for (bool loses : {false, true}) {
    DbTest().failures = {{DbOperation::kCommit, 0, {26, 13, u"disk full"}, loses}};
    EXPECT_EQ(DbConnCommitF(nullptr), 26u);
    EXPECT_EQ(DbConnIsWorkB(nullptr), !loses);
  }
  EXPECT_EQ(Committed(), Ids{"1"});
}

TEST_ON_BOTH(Connections, NeverCommitWhatTheyCouldNotTakeBack) {
  ASSERT_EQ(Run(u"INSERT INTO T VALUES(2,'two')"), 0u);
  DbTest().failures = {{DbOperation::kRollback, 0, {kOutOfMemory, 7, u"out of memory"}, false}};
  EXPECT_EQ(DbConnRollbackF(nullptr), kOutOfMemory);
  EXPECT_NE(Run(u"INSERT INTO T VALUES(3,'three')"), 0u);
  for (int time = 0; time < 2; ++time) EXPECT_NE(DbConnCommitF(nullptr), 0u);
  EXPECT_EQ(DbConnRollbackF(nullptr), 0u);
  ASSERT_EQ(Run(u"INSERT INTO T VALUES(4,'four')"), 0u);
  EXPECT_EQ(DbConnCommitF(nullptr), 0u);
  EXPECT_EQ(Committed(), (Ids{"1", "4"}));
}

TEST_F(Connections, TellTheHostWhenTheirWorkIsOver) {
  std::vector<bool> told;
  WindowHandle window =
      CreateTestWindow({}, [&](void* receiver, uint32_t message, uint64_t wparam, int64_t lparam) {
        if (message != DBM_COMMITSTATE) return platform::DefWindowProcW(receiver, message, wparam, lparam);
        told.push_back(DbConnIsWorkB(nullptr));
        return int64_t{0};
      });
  MisFindCurMasterP()->main_window = window;
  Run(u"INSERT INTO T VALUES(2,'two')");
  EXPECT_EQ(told.size(), 0u);
  DbConnCommitF(nullptr);
  EXPECT_EQ(told.size(), 1u);
  DbConnCommitF(nullptr);  // nothing to commit
  EXPECT_EQ(told.size(), 1u);

  // The engine gives the whole transaction up.
  Run(u"INSERT INTO T VALUES(3,'three')");
  EXPECT_EQ(Run(u"INSERT OR ROLLBACK INTO T VALUES(3,'again')"), 31u);
  EXPECT_EQ(told.size(), 2u);
  EXPECT_FALSE(DbConnIsWorkB(nullptr));
  char16_t text[256];
  DbConnErrTxtV(connection_, text);
  EXPECT_TRUE(std::u16string(text).starts_with(u"All uncommitted changes were taken back.\n"));
  // What the caller adds now is refused, since it would stand alone.
  EXPECT_EQ(Run(u"INSERT INTO T VALUES(4,'four')"), kSqlExecuteError);
  EXPECT_EQ(DbConnCommitF(nullptr), kSqlExecuteError);
  EXPECT_EQ(Committed(), (Ids{"1", "2"}));

  // The host is told only about its data connection.
  _DbConnectS* other = Connect(u"OTHER");
  Run(u"INSERT INTO T VALUES(4,'four')", other);
  DbConnRollbackF(other);
  EXPECT_EQ(told.size(), 2u);

  Run(u"INSERT INTO T VALUES(5,'five')");
  DbConnCloseF(connection_);
  EXPECT_EQ(told, (std::vector<bool>{false, false, false}));
  MisFindCurMasterP()->main_window = nullptr;
  platform::DestroyWindow(window);
}

TEST_F(Connections, NameTheOneThatHoldsTheDatabase) {
  _DbConnectS* other = Connect(u"Second", u"TIMEOUT=60000");
  ASSERT_EQ(Run(u"INSERT INTO T VALUES(2,'two')"), 0u);
  EXPECT_EQ(Run(u"INSERT INTO T VALUES(3,'three')", other), 26u);  // refused at once
  char16_t text[256];
  DbConnErrTxtV(other, text);
  EXPECT_NE(std::u16string(text).find(u"TEST"), std::u16string::npos);
  DbConnCommitF(nullptr);
  EXPECT_EQ(Run(u"INSERT INTO T VALUES(3,'three')", other), 0u);
}

TEST_ON_BOTH(Connections, ReadWhatIsCommittedWhileAnotherOneWrites) {
  _DbConnectS* other = Connect(u"OTHER");
  ASSERT_EQ(Run(u"INSERT INTO T VALUES(2,'two')"), 0u);
  EXPECT_EQ(Ask(u"SELECT COUNT(*) FROM T"), u"2");
  EXPECT_EQ(Ask(u"SELECT COUNT(*) FROM T", other), u"1");
}

TEST_F(Connections, WaitForOtherProgramsOnlyAsLongAsTold) {
  _DbConnectS* hasty = Connect(u"HASTY", u"TIMEOUT=50");
  sqlite3* program;
  ASSERT_EQ(sqlite3_open((folder_ / "test.db").c_str(), &program), SQLITE_OK);
  sqlite3_exec(program, "BEGIN IMMEDIATE", nullptr, nullptr, nullptr);
  EXPECT_EQ(Run(u"INSERT INTO T VALUES(2,'two')", hasty), 26u);
  EXPECT_EQ(DbConnErrCodeI(hasty), SQLITE_BUSY);
  std::thread end([=] {
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
    sqlite3_exec(program, "COMMIT", nullptr, nullptr, nullptr);
  });
  EXPECT_EQ(Run(u"INSERT INTO T VALUES(2,'two')"), 0u);
  end.join();
  sqlite3_close(program);
}

// ---- Row identifiers

// Each user holds the lock for as long as he may undo his save. The time-out counts for one holder, so the
// last user may wait for several.
TEST_F(Connections, WaitForOneHolderOfTheLockAfterTheOther) {
  ASSERT_EQ(Run(u"UPDATE T SET ID=ID") | DbConnCommitF(connection_), kSuccess);
  sqlite3* others = nullptr;
  ASSERT_EQ(sqlite3_open((folder_ / "test.db").c_str(), &others), SQLITE_OK);
  const auto take_lock = [&] {
    return sqlite3_exec(others, "BEGIN IMMEDIATE;UPDATE T SET ID=ID", nullptr, nullptr, nullptr);
  };
  ASSERT_EQ(take_lock(), SQLITE_OK);
  std::jthread users([&] {
    for (int user = 0; user < 4; ++user) {
      std::this_thread::sleep_for(std::chrono::milliseconds(300));
      sqlite3_exec(others, "COMMIT", nullptr, nullptr, nullptr);
      if (user < 3) take_lock();
    }
  });
  _DbConnectS* last = Connect(u"LAST", u"TIMEOUT=600");
  EXPECT_EQ(Run(u"UPDATE T SET ID=ID", last) | DbConnCommitF(last), kSuccess);
  users.join();
  sqlite3_close(others);
}

TEST_F(Connections, KnowTheRowInsertedLastIntoATable) {
  auto last_row = [&](const char16_t* table, uint32_t size) {
    char16_t buffer[19] = u"??????????????????";
    uint32_t length = DbConnLastRowIdU(connection_, table, buffer, size);
    EXPECT_EQ(buffer[size], size == 18 ? u'\0' : u'?');
    std::u16string text(buffer, size);
    EXPECT_EQ(text.find_last_not_of(u' ') + 1, length);
    return text.substr(0, length);
  };
  EXPECT_EQ(DbConnRowIdSizeU(connection_), 18u);
  EXPECT_EQ(last_row(u"T", 18), u"");
  ASSERT_EQ(Run(u"CREATE TABLE CHILD(A)"), 0u);
  ASSERT_EQ(Run(u"INSERT INTO T VALUES(1234567,'two')"), 0u);
  ASSERT_EQ(Run(u"INSERT INTO CHILD VALUES(5)"), 0u);
  for (const char16_t* name : {u"t", u"main.T", u"main.\"T\""}) EXPECT_EQ(last_row(name, 18), u"1234567");
  EXPECT_EQ(last_row(nullptr, 18), u"1");

  // A trigger makes a counter-booking.
  ASSERT_EQ(Run(u"CREATE TABLE BOOKINGS(ID INTEGER PRIMARY KEY, A)") |
                Run(u"CREATE TRIGGER COUNTER AFTER INSERT ON BOOKINGS WHEN NEW.A>0 BEGIN "
                    u"INSERT INTO BOOKINGS(A) VALUES(-NEW.A); END") |
                Run(u"INSERT INTO BOOKINGS(A) VALUES(5)"),
            0u);
  EXPECT_EQ(last_row(u"BOOKINGS", 18), u"1");
  // Another one puts a row of its own in the place of the new one.
  ASSERT_EQ(Run(u"CREATE TRIGGER OTHER BEFORE INSERT ON BOOKINGS WHEN NEW.A=0 BEGIN "
                u"INSERT INTO BOOKINGS(A) VALUES(-1); SELECT RAISE(IGNORE); END") |
                Run(u"INSERT INTO BOOKINGS(A) VALUES(0)"),
            0u);
  EXPECT_EQ(last_row(u"BOOKINGS", 18), u"3");
  // None has come, or nobody knows which one stands in its place.
  ASSERT_EQ(Run(u"CREATE TRIGGER FIRM BEFORE INSERT ON BOOKINGS WHEN NEW.A>=100 BEGIN "
                u"INSERT INTO BOOKINGS(A) SELECT 1 WHERE NEW.A>100; SELECT RAISE(IGNORE); END"),
            0u);
  for (const char16_t* insertion :
       {u"INSERT INTO BOOKINGS(A) VALUES(100)", u"INSERT INTO BOOKINGS(A) VALUES(101)"}) {
    ASSERT_EQ(Run(u"INSERT INTO BOOKINGS(A) VALUES(-1)") | Run(insertion), 0u);
    EXPECT_EQ(last_row(u"BOOKINGS", 18), u"");
  }
  EXPECT_EQ(last_row(u"T", 6), u"");  // the buffer is too short
  DbTest().connections[connection_].hides_row_ids = true;
  EXPECT_EQ(last_row(u"T", 18), u"");

  // A new connection sets up the index while it prepares the first INSERT.
  ASSERT_EQ(Run(u"CREATE VIRTUAL TABLE PLACES USING RTREE(ID,A,B)") |
                Run(u"CREATE TRIGGER PLACE AFTER INSERT ON BOOKINGS BEGIN "
                    u"INSERT INTO PLACES VALUES(NEW.ID,1,2); END") |
                DbConnCommitF(connection_),
            0u);
  connection_ = Connect(u"OTHER");
  ASSERT_EQ(Run(u"INSERT INTO BOOKINGS(ID,A) VALUES(50,5)", connection_), 0u);
  EXPECT_EQ(last_row(u"BOOKINGS", 18), u"50");
}

// ---- The end of a data instance, and of the process

TEST_ON_BOTH(Connections, EndWithTheirDataInstance) {
  ASSERT_EQ(Run(u"INSERT INTO T VALUES(2,'two')"), 0u);
  _FVSqlS* cursor;
  ASSERT_EQ(DbOpenF(nullptr, u"SELECT * FROM T", 0, 0, kReportAlways, &cursor), 0u);
  ASSERT_EQ(DbFetchF(cursor), 0u);
  DbCleanUpTaskV(0);
  EXPECT_EQ(DbCountLive(), (DbLiveCounts{0, 0}));
  EXPECT_EQ(Committed(), Ids{"1"});
  EXPECT_EQ(DbExecF(cursor), 44u);
  EXPECT_EQ(DbCloseF(cursor), 0u);  // fields and cards go later and still close theirs
  DbCleanUpTaskV(1);
}

// A child process commits row after row, tells the number of each, and is killed at some moment.
TEST_F(Connections, LoseNoCommittedRowWhenTheProcessIsKilled) {
  ASSERT_EQ(DbConnCloseF(connection_), 0u);
  int committed = 1;
  for (int round = 0; round < 6; ++round) {
    int pipe_ends[2];
    ASSERT_EQ(pipe(pipe_ends), 0);
    pid_t child = fork();
    if (child == 0) {
      _DbConnectS* connection = Connect(u"CHILD", round % 2 ? u"JOURNAL=DELETE" : u"");
      for (int id = committed + 1;; ++id) {
        std::string number = std::to_string(id);
        std::u16string text = u"INSERT INTO T VALUES(" + platform::Utf16(number) + u",NULL)";
        if (Run(text.c_str(), connection) || DbConnCommitF(connection)) _exit(1);
        if (write(pipe_ends[1], &id, sizeof id) != sizeof id) _exit(2);
        Run(u"UPDATE T SET NAME=NULL", connection);  // so that the process is killed with uncommitted work
      }
    }
    close(pipe_ends[1]);
    int told = 0;
    while (told < committed + 3 * (round + 1) && read(pipe_ends[0], &told, sizeof told) == sizeof told)
      continue;
    std::this_thread::sleep_for(std::chrono::microseconds(700 * round));
    kill(child, SIGKILL);
    int status;
    waitpid(child, &status, 0);
    ASSERT_TRUE(WIFSIGNALED(status));
    while (read(pipe_ends[0], &told, sizeof told) == sizeof told) continue;
    close(pipe_ends[0]);

    _DbConnectS* connection = Connect(u"AFTER");
    ASSERT_TRUE(DbConnIsValidB(connection));
    EXPECT_EQ(Ask(u"PRAGMA integrity_check", connection), u"ok");
    int rows = std::stoi(platform::Utf8(Ask(u"SELECT COUNT(*) FROM T", connection)));
    EXPECT_GE(rows, told);
    EXPECT_LE(rows, told + 1);  // committed, but killed before it could tell
    EXPECT_EQ(Ask(u"SELECT MAX(ID) FROM T", connection), platform::Utf16(std::to_string(rows)));
    EXPECT_EQ(Run(u"UPDATE T SET NAME=NULL", connection), 0u);
    committed = rows;
    DbConnCloseF(connection);
  }
}

}  // namespace
}  // namespace siblings
