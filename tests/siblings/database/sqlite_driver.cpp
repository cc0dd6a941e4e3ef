// What SQL texts find in the SQLite engine beyond its own language.
#include <gmock/gmock.h>

#include "platform/clock.h"
#include "platform/code_page.h"
#include "platform/test_hooks.h"
#include "siblings/database/driver.h"
#include "tests/support/database.h"

namespace siblings {
namespace {

class SqliteEngine : public WithDatabase {
 protected:
  SqliteEngine() { Start("CREATE TABLE T(ID INTEGER PRIMARY KEY, A TEXT COLLATE ZQDEC)"); }
  std::string Value(const std::string& expression) {
    return platform::Utf8(Ask(platform::Utf16("SELECT " + expression).c_str()));
  }
};

// Other programs may rely on the journal that the file has, so reading alone doesn't change it.
TEST_F(SqliteEngine, ChangesTheJournalWithTheFirstWriteAndWritesCommitsThroughWithEither) {
  const auto journal = [](_DbConnectS* connection) {
    return Look(kPath, "PRAGMA journal_mode")[0] + platform::Utf8(Ask(u"PRAGMA synchronous", connection));
  };
  EXPECT_EQ(journal(connection_), "delete3");
  EXPECT_EQ(Run(u"INSERT INTO T(A) VALUES(1)") | DbConnCommitF(connection_), kSuccess);
  EXPECT_EQ(journal(connection_), "wal2");
  DbConnCloseF(connection_);
  _DbConnectS* plain = Connect(u"PLAIN", u"JOURNAL=DELETE");
  EXPECT_EQ(journal(plain), "wal2");
  EXPECT_EQ(Run(u"INSERT INTO T(A) VALUES(2)", plain) | DbConnCommitF(plain), kSuccess);
  EXPECT_EQ(journal(plain), "delete3");
}

// The engine by itself would go on writing into the file that is gone, and leave a log that damages the new
// one.
TEST_F(SqliteEngine, SavesNothingIntoAFileThatWasReplacedOrDeleted) {
  namespace fs = std::filesystem;
  const fs::path file = folder_ / "test.db", aside = folder_ / "aside.db";
  ASSERT_EQ(Run(u"INSERT INTO T VALUES(1,'1')") | DbConnCommitF(connection_), kSuccess);
  fs::copy_file(file, folder_ / "copy.db");
  for (bool is_replaced : {true, false}) {
    ASSERT_EQ(Run(u"INSERT INTO T VALUES(2,'2')"), kSuccess);
    fs::rename(file, aside);
    if (is_replaced) fs::copy_file(folder_ / "copy.db", file);
    EXPECT_EQ(DbConnCommitF(connection_), kSqlExecuteError);
    EXPECT_FALSE(DbConnIsWorkB(connection_));
    EXPECT_EQ(Run(u"INSERT INTO T VALUES(3,'3')"), kSqlExecuteError);
    fs::rename(aside, file);  // the file is back
  }
  EXPECT_EQ(Run(u"INSERT INTO T VALUES(4,'4')") | DbConnCommitF(connection_), kSuccess);
  EXPECT_EQ(Look(kPath, "SELECT ID FROM T"), (std::vector<std::string>{"1", "4"}));
}

// Forms must write and seek days and times as other programs and the engine's own functions do.
TEST_F(SqliteEngine, StoresDaysAndTimesInTheEnginesFormOrInTheLongOne) {
  const std::pair<const char16_t*, const char*> forms[] = {
      {u"", "2024-05-07|08:00:00|2024-05-07 08:00:00"},
      {u"DAYS=LONG", "2024-05-07 00:00:00|1980-01-01 08:00:00|2024-05-07 08:00:00"}};
  for (const auto& [parameters, stored] : forms) {
    SCOPED_TRACE(stored);
    _DbConnectS* connection = Connect(u"DAYS", parameters);
    ASSERT_EQ(Run(u"CREATE TABLE D(DAY DATE,AT TIME,SEEN TIMESTAMP)", connection), kSuccess);
    const _DatePacketS moment{2024, 5, 7, 8, 0, 0};
    const auto run = [&](const char16_t* text) {
      DbCursor cursor;
      EXPECT_EQ(cursor.Open(connection, text), kSuccess);
      for (const auto& [name, type] : {std::pair(u":1", kFldDate), {u":2", kFldTime}, {u":3", kFldDateTime}})
        EXPECT_EQ(DbBindF(cursor, name, type, &moment, 0), kSuccess);
      return DbCanFetchB(cursor) ? DbFetchF(cursor) : DbExecF(cursor);
    };
    EXPECT_EQ(run(u"INSERT INTO D VALUES(:1,:2,:3)"), kSuccess);
    EXPECT_EQ(DbConnCommitF(connection), kSuccess);
    EXPECT_THAT(Look(kPath, "SELECT * FROM D"), testing::ElementsAre(stored));
    EXPECT_EQ(run(u"SELECT 1 FROM D WHERE DAY IN(:1) AND AT=:2 AND SEEN BETWEEN :1 AND :3"), kSuccess);
    EXPECT_EQ(run(u"SELECT 1 FROM D WHERE :1=TO_DATE('2024/05/07','YYYY/MM/DD') AND :3=SEEN"
                  u" AND :2=TO_DATE('1980/01/01 08:00:00','YYYY/MM/DD HH24:MI:SS')"),
              kSuccess);
    EXPECT_EQ(Ask(u"SELECT DATE(SEEN) BETWEEN '2024-05-07' AND DATE(DAY) AND TIME(SEEN)='08:00:00' FROM D",
                  connection),
              u"1");
    EXPECT_EQ(Run(u"DROP TABLE D", connection) | DbConnCommitF(connection), kSuccess);
    DbConnCloseF(connection);
  }
}

TEST_F(SqliteEngine, ComputesWhatTextsExpect) {
  struct {
    const char *expression, *value;
  } cases[] = {
      {"ZQ_LOCATE('\\SALES\\ORDERS','ORDERS')", "8"},
      {"ZQ_LOCATE('éé€𝄞x','x')", "6"},
      {"ZQ_LOCATE('abc','B')", "0"},
      {"ZQ_LOCATE('abc','')", "1"},
      {"ZQ_LOCATE(NULL,NULL)", "1"},
      {"ZQ_LOCATE(NULL,'a')", "0"},
      {"NVL(NULL,5)+1", "6"},
      {"NVL('a','b')", "a"},
      {"TO_DATE('2024/01/31','YYYY/MM/DD')", "2024-01-31"},
      {"TO_DATE('2024.1.31 10h','YYYY/MM/DD HH24')", "2024-01-31 10:00:00"},
      {"TO_DATE('1980-01-01 10:20:30  ','YYYY/MM/DD HH24:MI:SS')", "10:20:30"},
      {"TO_DATE('2024/01/31','DD/MM/YYYY')", "result 26"},
      {"TO_DATE('2024/02/30','YYYY/MM/DD')", "result 26"},
      {"TO_DATE('','YYYY/MM/DD')", "result 26"},
      {"TIMESTAMP('2024-01-31-10.20.30')", "2024-01-31 10:20:30"},
      {"TIMESTAMP('now')", "2024-02-29 12:34:56"},
      {"TIMESTAMP(NULL) IS NULL", "1"},
      {"UPPER('éa€ß')||LOWER('ÉA')", "ÉA€ßéa"},
      {"'abc' LIKE 'ABC'", "0"},
      {"'a\\%' LIKE 'a\\%'", "1"},
      {"'ab' LIKE 'a\\%'", "0"},
  };
  platform::SetTimeZone("+00:00");
  platform::FileTime time;
  ASSERT_TRUE(platform::SystemTimeToFileTime({2024, 2, 4, 29, 12, 34, 56, 0}, time));
  platform::SetClock(time, 0);
  for (const auto& known : cases) EXPECT_EQ(Value(known.expression), known.value) << known.expression;
}

// Otherwise each search by the first letters of a name would read the whole table.
TEST_F(SqliteEngine, FindsBeginningsThroughAnIndex) {
  ASSERT_EQ(Run(u"CREATE TABLE C(NAME TEXT, CITY TEXT)") | Run(u"CREATE INDEX I ON C(NAME)"), kSuccess);
  for (const char16_t* text : {u"EXPLAIN QUERY PLAN SELECT * FROM C WHERE NAME LIKE 'Ad%'",
                               u"EXPLAIN QUERY PLAN SELECT * FROM C WHERE NAME LIKE :1"}) {
    DbCursor plan;
    DbText<200> detail;
    ASSERT_EQ(plan.Open(nullptr, text) | plan.Define(4, detail), kSuccess);
    plan.Bind(u":1", u"Ad%");
    ASSERT_EQ(DbFetchF(plan), kSuccess);
    EXPECT_EQ(platform::Utf8(detail.Trimmed()), "SEARCH C USING INDEX I (NAME>? AND NAME<?)");
  }
}

TEST_F(SqliteEngine, OrdersDecimalTextsByTheirValue) {
  ASSERT_EQ(Run(u"INSERT INTO T(A) VALUES('10'),('9.50'),('-3'),('-20'),('x'),('0.5'),"
                u"('123456789012345678901'),('123456789012345678900.9'),('')"),
            0u);
  EXPECT_EQ(Value("(SELECT GROUP_CONCAT(A,' ') FROM (SELECT A FROM T ORDER BY A))"),
            "-20 -3 0.5 9.50 10 123456789012345678900.9 123456789012345678901  x");
  EXPECT_EQ(Value("COUNT(*) FROM T WHERE A='9.5' OR A='-0020.0' OR A='+10'"), "2");
}

// The engine turns a bound real number into a text of its own, with an exponent when it is small.
TEST_F(SqliteEngine, OrdersSmallBoundAmountsByTheirValue) {
  DbCursor insert;
  ASSERT_EQ(insert.Open(nullptr, u"INSERT INTO T(A) VALUES(:1)"), 0u);
  for (const char16_t* amount : {u"1", u"0.00005", u"-0.00005", u"0"}) {
    ASSERT_EQ(insert.Bind(u":1", amount, kFldDecimal), 0u);
    ASSERT_EQ(DbExecF(insert), 0u);
  }
  EXPECT_EQ(Value("GROUP_CONCAT(ID) FROM (SELECT ID FROM T ORDER BY A)"), "3,4,2,1");
  EXPECT_EQ(Value("ID FROM T WHERE A='0.00005'"), "2");
}

TEST_F(SqliteEngine, CountsSequences) {
  std::unique_ptr<Driver> driver = MakeDriver(u"zqlit");
  auto parameters = [](const char16_t* name) {
    return std::u16string(std::u16string_view(name) == u"DATABASE" ? kPath : u"");
  };
  ASSERT_EQ(driver->Open(parameters, nullptr), 0u);
  auto next = [&](const char16_t* name) {
    int64_t value = -1;
    EXPECT_EQ(driver->NextSequenceValue(name, u"T", u"ID", value), 0u);
    return value;
  };
  EXPECT_EQ(next(u"INVOICE"), 1);
  EXPECT_EQ(next(u"Invoice"), 2);
  EXPECT_EQ(next(u""), 1);
  ASSERT_EQ(Run(u"INSERT INTO T(ID) VALUES(50)"), 0u);
  ASSERT_EQ(DbConnCommitF(nullptr), 0u);
  EXPECT_EQ(next(nullptr), 51);
  EXPECT_EQ(next(nullptr), 52);
  EXPECT_EQ(next(u"INVOICE"), 3);
}

}  // namespace
}  // namespace siblings
