// Cursors as the kernel's layers and host programs use them.
#include <functional>
#include <random>

#include "platform/code_page.h"
#include "siblings/database/joins.h"
#include "tests/support/database.h"
#include "tests/support/database_witness.h"
#include "tests/support/server.h"
#include "tests/support/used_up_heap.h"
#include "zqkrnl/fld.h"

namespace siblings {
namespace {

constexpr char kShop[] = R"(
CREATE TABLE CUSTOMERS(ID INTEGER PRIMARY KEY, NAME VARCHAR(30) NOT NULL, CITY VARCHAR(20),
                       LIMITS NUMERIC(10,2) CHECK(LIMITS >= 0), SINCE DATE, PHOTO BLOB);
CREATE UNIQUE INDEX CUSTOMERS1 ON CUSTOMERS(NAME);
CREATE TABLE ORDERS(ID INTEGER PRIMARY KEY, CUSTOMER INTEGER NOT NULL REFERENCES CUSTOMERS(ID) ON DELETE RESTRICT,
                    AMOUNT NUMERIC(10,2));
CREATE TABLE NOTES(ID INTEGER PRIMARY KEY, TITLE VARCHAR(9), NOTE VARCHAR(9) NOT NULL, PLACE VARCHAR(9) NOT NULL);
INSERT INTO CUSTOMERS(ID,NAME,CITY,LIMITS,SINCE) VALUES
  (1,'Anna','Paris',100.5,'2020-01-31'),(2,'Bert',NULL,0,NULL),(3,'Carl','Lyon',7,NULL);
INSERT INTO ORDERS VALUES(10,1,5),(11,1,6),(12,3,7);
)";

class Cursors : public WithDatabase {
 protected:
  Cursors() { Start(kShop); }

  static DbCursor Open(const char16_t* text) {
    DbCursor cursor;
    EXPECT_EQ(cursor.Open(nullptr, text), 0u);
    return cursor;
  }
  // Opens a cursor whose first column goes into the buffer.
  template <uint32_t N>
  static DbCursor Open(const char16_t* text, DbText<N>& first_column) {
    DbCursor cursor = Open(text);
    EXPECT_EQ(cursor.Define(1, first_column), 0u);
    return cursor;
  }
};

// ---- Reading

TEST_ON_BOTH(Cursors, ReadsRowsIntoBuffersUntilTheEnd) {
  DbCursor cursor = Open(u"SELECT ID,CITY,SINCE FROM CUSTOMERS ORDER BY ID");
  DbText<5> id, city;
  _DatePacketS since;
  uint32_t since_length, indicator;
  ASSERT_EQ(cursor.Define(1, id, kFldNumber), 0u);
  ASSERT_EQ(DbDefineF(cursor, 2, city.text, 5, &city.length, kFldAlphanumeric, &indicator), 0u);
  ASSERT_EQ(DbDefineF(cursor, 3, &since, 12, &since_length, kFldDate, nullptr), 0u);
  ASSERT_EQ(DbExecF(cursor), 0u);

  ASSERT_EQ(DbFetchF(cursor), 0u);
  EXPECT_EQ(id.Trimmed(), u"1");
  EXPECT_EQ(std::u16string(city.text), u"Paris");
  EXPECT_EQ(indicator, 0u);
  EXPECT_EQ(since.month, 1);
  EXPECT_EQ(since_length, 12u);

  ASSERT_EQ(DbFetchF(cursor), 0u);
  EXPECT_EQ(std::u16string(city.text), u"     ");
  EXPECT_EQ(city.length, 0u);
  EXPECT_EQ(indicator, 2u);
  EXPECT_EQ(since.year, 0x2020);
  EXPECT_EQ(since_length, 0u);

  ASSERT_EQ(DbFetchF(cursor), 0u);
  EXPECT_EQ(DbFetchF(cursor), 30u);
  EXPECT_EQ(DbFetchF(cursor), 30u);
  EXPECT_EQ(DbRowsU(cursor), 3u);
  EXPECT_EQ(DbStateU(cursor), 0u);
}

TEST_ON_BOTH(Cursors, TellWhetherTheirRowWasAnotherOneBeforeTheLastReading) {
  _DbConnectS* elsewhere = Connect(u"ELSEWHERE");
  const auto run = [](_DbConnectS* connection, const char16_t* text) {
    DbCursor cursor;
    EXPECT_EQ(cursor.Open(connection, text) | DbExecF(cursor), 0u);
  };
  constexpr const char16_t *kChange = u"UPDATE CUSTOMERS SET CITY='Nice' WHERE ID=3",
                           *kRead = u"SELECT COUNT(*) FROM ORDERS";
  const auto read = [&] { run(connection_, kRead); };
  const auto change = [&] { run(connection_, kChange); };
  const auto change_elsewhere = [&](const char16_t* text) {
    run(elsewhere, text);
    EXPECT_EQ(DbConnCommitF(elsewhere), 0u);
    run(elsewhere, kRead);
  };
  const struct {
    std::function<void()> before, meanwhile;
    bool is_same;
  } cases[] = {
      {read, read, true},
      {change, read, true},
      {read, change, false},
      {change, [&] { DbConnRollbackF(connection_); }, false},
      {read, [&] { change_elsewhere(u"DELETE FROM ORDERS WHERE ID=10"); }, true},
      {read, [&] { change_elsewhere(kChange); }, false},
      {read, [&] { change_elsewhere(u"UPDATE CUSTOMERS SET CITY='Metz'"), read(); }, false},
      // SELECT 1 doesn't look at the file, but the change must be noticed all the same.
      {read, [&] { change_elsewhere(u"UPDATE CUSTOMERS SET CITY='Pau'"), run(connection_, u"SELECT 1"); },
       false},
  };
  int number = 0;
  for (const auto& [before, meanwhile, is_same] : cases) {
    ++number;
    before();
    DbCursor record = Open(u"SELECT CITY FROM CUSTOMERS WHERE ID=3");
    ASSERT_EQ(DbExecF(record), 0u);
    std::string row = RowToFetch(record);
    ASSERT_EQ(DbFetchF(record), 0u);
    meanwhile();
    EXPECT_EQ(FindsSameRow(record, row), is_same) << "case " << number;
    record.Close();
    DbConnRollbackF(connection_);
  }
}

TEST_ON_BOTH(Cursors, AServerFindsTheRowsOfManyInputsAtOnce) {
  DbText<10> name;
  DbCursor cursor = Open(u"SELECT NAME FROM CUSTOMERS WHERE ID=:ID AND (CITY=:CITY OR :CITY='any')", name);
  const std::pair<const char16_t*, const char16_t*> kSets[] = {
      {u"3", u"Lyon"}, {u"9", u"any"}, {u"1", u"Lyon"}, {u"2", u"any"}, {u"3", u"Lyon"}};
  size_t next = 0;
  const auto place_next = [&] {
    if (next == std::size(kSets)) return false;
    const auto [id, city] = kSets[next++];
    return cursor.Bind(u":ID", id, kFldNumber) == 0 && cursor.Bind(u":CITY", city) == 0;
  };
  const auto names = [&] {
    std::u16string found;
    for (next = 0; place_next();) {
      EXPECT_EQ(ExecuteJoin(cursor), kSuccess);
      found += DbFetchF(cursor) ? u"-" : name.Trimmed();
    }
    return platform::Utf8(found);
  };
  const RememberedJoins memory;
  EXPECT_EQ(AskAhead(cursor, 4, place_next), server::IsInUse() ? 4 : 0);
  Look(kPath, "UPDATE CUSTOMERS SET NAME=UPPER(NAME) RETURNING ID");
  EXPECT_EQ(names(), server::IsInUse() ? "Carl--BertCarl" : "CARL--BERTCARL");
  EXPECT_EQ(Run(u"UPDATE CUSTOMERS SET CITY='Lyon' WHERE ID=1"), kSuccess);
  EXPECT_EQ(names(), "CARL-ANNABERTCARL") << "whoever writes sees the present state";
}

TEST_ON_BOTH(Cursors, ReadTheirInputsWhenTheyRun) {
  DbText<30> name;
  char16_t city[] = u"Paris  ";
  DbCursor cursor = Open(u"SELECT NAME FROM CUSTOMERS WHERE CITY=:TOWN OR :town='Lyon' AND ID=3", name);
  ASSERT_EQ(cursor.Bind(u":Town", city), 0u);
  ASSERT_EQ(DbFetchF(cursor), 0u);  // the first fetch runs the statement
  EXPECT_EQ(name.Trimmed(), u"Anna");
  std::u16string(u"Lyon").copy(city, 5);
  city[4] = u' ';
  ASSERT_EQ(DbExecF(cursor), 0u);
  ASSERT_EQ(DbFetchF(cursor), 0u);
  EXPECT_EQ(name.Trimmed(), u"Carl");
  EXPECT_EQ(DbFetchF(cursor), 30u);
}

TEST_ON_BOTH(Cursors, RefuseToRunWithAnInputThatNobodyBound) {
  DbCursor cursor = Open(u"SELECT 1 FROM CUSTOMERS WHERE ID=:1 OR ID=:2");
  EXPECT_EQ(cursor.Bind(u":3", u"1"), 12u);
  ASSERT_EQ(cursor.Bind(u":1", u"1"), 0u);
  EXPECT_EQ(DbExecF(cursor), 25u);
  EXPECT_EQ(DbFetchF(cursor), 25u);
  ASSERT_EQ(cursor.Bind(u"2", u"1"), 0u);
  EXPECT_EQ(DbExecF(cursor), 0u);
}

// On a server each refused row uses up a number, so the numbers tell whether later rows were refused once
// more.
TEST_ON_BOTH(Cursors, RememberWhichBlankTextsMayNotBeNull) {
  for (int row = 0; row < 3; ++row) {
    DbCursor insert = Open(u"INSERT INTO NOTES(TITLE,NOTE,PLACE) VALUES(:1,:2,:3)");
    for (const char16_t* name : {u":1", u":2", u":3"}) ASSERT_EQ(insert.Bind(name, u""), 0u);
    ASSERT_EQ(DbExecF(insert), 0u);
  }
  DbText<5> span;
  DbCursor rows =
      Open(u"SELECT MAX(ID)-MIN(ID) FROM NOTES WHERE TITLE IS NULL AND NOTE='' AND PLACE=''", span);
  ASSERT_EQ(DbFetchF(rows), 0u);
  EXPECT_EQ(span.Trimmed(), u"2");
}

// Readers of a repository run one cursor for each row of another one, which is still open.
TEST_ON_BOTH(Cursors, RunInsideEachOther) {
  std::u16string read;
  DbText<10> id;
  DbCursor customers = Open(u"SELECT ID FROM CUSTOMERS ORDER BY ID", id);
  DbText<10> order;
  DbCursor orders = Open(u"SELECT ID FROM ORDERS WHERE CUSTOMER=:1 ORDER BY ID", order);
  ASSERT_EQ(orders.Bind(u":1", id.text, kFldNumber), 0u);
  while (DbFetchF(customers) == 0) {
    read += std::u16string(id.Trimmed()) + u":";
    ASSERT_EQ(DbExecF(orders), 0u);
    while (DbFetchF(orders) == 0) read += std::u16string(order.Trimmed()) + u" ";
  }
  EXPECT_EQ(read, u"1:10 11 2:3:12 ");
}

TEST_ON_BOTH(Cursors, DontMeetWhatIsWrittenWhileTheyRead) {
  DbText<10> id;
  DbCursor list = Open(u"SELECT ID FROM ORDERS WHERE ID>0 ORDER BY ID", id);
  DbCursor move = Open(u"UPDATE ORDERS SET ID=ID+100 WHERE ID=:1");
  ASSERT_EQ(move.Bind(u":1", id.text, kFldNumber), 0u);
  int rows = 0;
  for (; rows < 10 && DbFetchF(list) == 0; ++rows) {
    ASSERT_EQ(DbExecF(move), 0u);
    EXPECT_EQ(DbRowsU(move), 1u);
    ASSERT_EQ(rows % 2 ? DbConnCommitF(nullptr) : 0u, 0u);
  }
  EXPECT_EQ(rows, 3);
  EXPECT_EQ(DbRowsU(list), 3u);
  DbConnCommitF(nullptr);
  EXPECT_EQ(Look(kPath, "SELECT ID FROM ORDERS ORDER BY ID"),
            (std::vector<std::string>{"110", "111", "112"}));
}

TEST_F(Cursors, ReleaseTheDatabaseWithTheirLastRow) {
  DbConnCloseF(connection_);
  DbSetVltConnV(Connect(u"TEST", u"JOURNAL=DELETE"));
  DbCursor cursor = Open(u"SELECT NAME FROM CUSTOMERS WHERE ID=1");
  ASSERT_EQ(DbFetchF(cursor), 0u);
  // Another program can commit only when this cursor has let go of the file.
  EXPECT_EQ(DbRunScript(kPath, "DELETE FROM ORDERS"), u"");
}

TEST_ON_BOTH(Cursors, GoOnWithTheirValuesWhenNewOnesAreBound) {
  DbText<30> name;
  std::u16string first = u"A name that is longer than most";
  DbCursor cursor = Open(u"SELECT NAME FROM CUSTOMERS WHERE NAME>:1 ORDER BY ID", name);
  ASSERT_EQ(cursor.Bind(u":1", first.c_str()), 0u);
  ASSERT_EQ(DbFetchF(cursor), 0u);
  first.assign(first.size(), u'Z');
  ASSERT_EQ(cursor.Bind(u":1", u"Another name, longer than the first one was"), 0u);
  ASSERT_EQ(DbFetchF(cursor), 0u);
  EXPECT_EQ(name.Trimmed(), u"Bert");
  ASSERT_EQ(DbExecF(cursor), 0u);
  ASSERT_EQ(DbFetchF(cursor), 0u);
  EXPECT_EQ(name.Trimmed(), u"Bert");
}

TEST_ON_BOTH(Cursors, GiveTheBytesOfColumnsThatHaveNoBuffer) {
  std::string photo("a\0b\xFF", 4);
  DbCursor insert = Open(u"UPDATE CUSTOMERS SET PHOTO=:1 WHERE ID=1");
  ASSERT_EQ(DbBindF(insert, u":1", kFldRaw, photo.data(), 4), 0u);
  ASSERT_EQ(DbExecF(insert), 0u);

  DbCursor select = Open(u"SELECT ID,PHOTO FROM CUSTOMERS WHERE ID<3 ORDER BY ID");
  EXPECT_EQ(DbColBytesP(select, 2, nullptr), nullptr);
  ASSERT_EQ(DbFetchF(select), 0u);
  uint32_t size = 0;
  auto bytes = static_cast<const char*>(DbColBytesP(select, 2, &size));
  EXPECT_EQ(std::string(bytes, size), photo);
  ASSERT_EQ(DbFetchF(select), 0u);
  DbColBytesP(select, 2, &size);
  EXPECT_EQ(size, 0u);
}

TEST_F(Cursors, DescribeTheirColumnsWithoutRunning) {
  DbCursor cursor;
  ASSERT_EQ(cursor.Open(nullptr, u"SELECT C.ROWID R,C.*,COUNT(*) N FROM CUSTOMERS C WHERE ID=:1",
                        kReportAlways, 132),
            0u);
  struct {
    std::u16string name;
    uint32_t type, size;
  } expected[] = {{u"R", 9, 18},      {u"ID", 1, 12},    {u"NAME", 9, 30},      {u"CITY", 9, 20},
                  {u"LIMITS", 2, 12}, {u"SINCE", 6, 12}, {u"PHOTO", 16, 32767}, {u"N", 2, 20}};
  uint32_t column = 1;
  for (const auto& shape : expected) {
    char16_t name[31];
    uint32_t size, type;
    ASSERT_EQ(DbDescribeF(cursor, column++, name, 30, &size, &type), 0u);
    EXPECT_EQ(name, shape.name);
    EXPECT_EQ(type, shape.type) << column;
    EXPECT_EQ(size, shape.size) << column;
  }
  EXPECT_EQ(DbDescribeF(cursor, 9, nullptr, 0, nullptr, nullptr), 12u);
  EXPECT_EQ(DbExecF(cursor), 12u);
}

// ---- Writing

TEST_F(Cursors, TellWhyTheDatabaseRefuses) {
  struct {
    const char16_t* text;
    ResultCode result;
  } cases[] = {
      {u"INSERT INTO CUSTOMERS(ID,NAME) VALUES(1,'X')", 31},
      {u"INSERT INTO CUSTOMERS(NAME) VALUES('Anna')", 31},
      {u"INSERT INTO ORDERS VALUES(1,99,0)", 56},
      {u"DELETE FROM CUSTOMERS WHERE ID=1", 56},
      {u"INSERT INTO CUSTOMERS(CITY) VALUES('X')", 14},
      {u"UPDATE CUSTOMERS SET LIMITS=-1", 14},
      {u"INSERT INTO CUSTOMERS(ID,NAME) VALUES('X','X')", 14},
      {u"SELECT ABS(-9223372036854775808)", 26},
      {u"SELECT NAMES FROM CUSTOMERS", 23},
      {u"SELECT \"NAMES\" FROM CUSTOMERS", 23},
      {u"SELECT 1; SELECT 2", 23},
      {u"SELECT 1;;", 23},
      {u"SELECT 1; PRAGMA foreign_keys=OFF", 23},
      {u"INSERT INTO ORDERS VALUES(2,99,0)", 56},  // the refused PRAGMA has had no effect
      {u"SELECT 1; -- that is all", 0},
      {u"", 23},
      {u"ATTACH 'other.db' AS OTHER", 23},
      {u"ATTACH '' AS OTHER", 23},
      {u"SELECT load_extension('other')", 26},
      // The engine would call these bytes as a function's address.
      {u"SELECT fts3_tokenizer('t',x'4141414141414141')", 26},
      {u"VACUUM INTO 'other.db'", 26},
  };
  for (const auto& known : cases) {
    EXPECT_EQ(Run(known.text), known.result) << platform::Utf8(known.text);
    EXPECT_FALSE(DbConnIsWorkB(nullptr));
  }
}

TEST_ON_BOTH(Cursors, CountTheRowsThatTheyChange) {
  struct {
    const char16_t* text;
    uint32_t rows;
  } cases[] = {
      {u"UPDATE CUSTOMERS SET CITY=CITY", 3},
      {u"UPDATE CUSTOMERS SET CITY='X' WHERE ID=99", 0},
      {u"DELETE FROM ORDERS", 3},
      {u"CREATE TABLE T(A INTEGER)", 0},
  };
  for (const auto& known : cases) {
    DbCursor cursor;
    ASSERT_EQ(cursor.Open(nullptr, known.text), 0u);
    ASSERT_EQ(DbExecF(cursor), 0u);
    EXPECT_EQ(DbRowsU(cursor), known.rows) << platform::Utf8(known.text);
    EXPECT_EQ(DbFetchF(cursor), 30u);
  }
}

TEST_ON_BOTH(Cursors, CountNoRowsForARunThatNeverBegan) {
  DbCursor cursor = Open(u"UPDATE CUSTOMERS SET SINCE=:1");
  _DatePacketS day{2024, 1, 31, 0, 0, 0};
  ASSERT_EQ(DbBindF(cursor, u":1", kFldDate, &day, 12), 0u);
  ASSERT_EQ(DbExecF(cursor), 0u);
  day.month = 2;
  EXPECT_EQ(DbExecF(cursor), 14u);
  EXPECT_EQ(DbRowsU(cursor), 0u);
}

TEST_F(Cursors, TellWhenAListHasNoRoomToBeReadAhead) {
  SKIP_UNDER_SANITIZERS();
  const auto write_beside_a_list = [] {
    DbCursor list, write;
    DbText<20> number;
    list.Open(nullptr, u"WITH RECURSIVE N(I) AS (SELECT 1 UNION ALL SELECT I+1 FROM N) SELECT I FROM N");
    list.Define(1, number);
    DbExecF(list);
    write.Open(nullptr, u"DELETE FROM ORDERS");
    StopHeapGrowth();
    if (DbExecF(write) != kOutOfMemory) _exit(1);
    ResultCode end = DbFetchF(list);
    if (end != kSuccess || number.Trimmed() != u"1") _exit(2);
    while (end == kSuccess) end = DbFetchF(list);
    _exit(end == kOutOfMemory ? 0 : 3);
  };
  EXPECT_EXIT(write_beside_a_list(), testing::ExitedWithCode(0), "");
}

TEST_F(Cursors, AreClosedWithoutMemory) {
  SKIP_UNDER_SANITIZERS();
  const auto close = [] {
    DbCursor cursor;
    cursor.Open(nullptr, u"SELECT 1");
    DbForgetTest();  // its notes of calls need memory
    UseUpHeap();
    _exit(static_cast<int>(cursor.Close()));
  };
  EXPECT_EXIT(close(), testing::ExitedWithCode(0), "");
}

TEST_ON_BOTH(Cursors, StayOpenOverCommitsAndNewTables) {
  DbText<10> count;
  DbCursor cursor = Open(u"SELECT COUNT(*) FROM ORDERS", count);
  for (const char16_t* expected : {u"3", u"2", u"1"}) {
    ASSERT_EQ(DbExecF(cursor), 0u);
    ASSERT_EQ(DbFetchF(cursor), 0u);
    EXPECT_EQ(count.Trimmed(), expected);
    ASSERT_EQ(Run(u"DELETE FROM ORDERS WHERE ID=(SELECT MAX(ID) FROM ORDERS)"), 0u);
    ASSERT_EQ(Run((std::u16string(u"CREATE TABLE T") + expected + u"(A INTEGER)").c_str()), 0u);
    ASSERT_EQ(DbConnCommitF(nullptr), 0u);
  }
}

TEST_ON_BOTH(Cursors, RefuseAKnownTextWhoseTableIsGone) {
  EXPECT_EQ(Run(u"SELECT * FROM ORDERS"), 0u);
  EXPECT_EQ(Run(u"DROP TABLE ORDERS"), 0u);
  DbCursor cursor;
  EXPECT_EQ(cursor.Open(nullptr, u"SELECT * FROM ORDERS", kReportNever), 23u);
}

TEST_F(Cursors, RefuseDateBuffersThatAreTooShort) {
  DbCursor cursor = Open(u"SELECT SINCE FROM CUSTOMERS");
  char16_t buffer[11];
  EXPECT_EQ(DbDefineF(cursor, 1, buffer, 11, nullptr, kFldDate, nullptr), 12u);
  EXPECT_EQ(DbDefineF(cursor, 1, buffer, 11, nullptr, kFldAlphanumeric, nullptr), 0u);
}

TEST_ON_BOTH(Cursors, ListTheColumnsThatATableHasNow) {
  EXPECT_EQ(Run(u"SELECT * FROM ORDERS"), 0u);
  ASSERT_EQ(Run(u"ALTER TABLE ORDERS ADD REMARK VARCHAR(10)"), 0u);
  DbCursor cursor = Open(u"SELECT * FROM ORDERS");
  char16_t name[31];
  ASSERT_EQ(DbDescribeF(cursor, 4, name, 30, nullptr, nullptr), 0u);
  EXPECT_EQ(std::u16string(name), u"REMARK");
}

TEST_ON_BOTH(Cursors, GiveNoRowsOfAStatementThatFailed) {
  DbCursor cursor;
  ASSERT_EQ(cursor.Open(nullptr, u"INSERT INTO ORDERS SELECT ID+1,1,0 FROM ORDERS RETURNING ID"), 0u);
  EXPECT_EQ(DbExecF(cursor), 31u);
  EXPECT_EQ(DbFetchF(cursor), 31u);
  EXPECT_EQ(DbFetchF(cursor), 30u);
  ASSERT_EQ(cursor.Open(nullptr, u"INSERT INTO ORDERS SELECT ID+10,1,0 FROM ORDERS RETURNING ID"), 0u);
  EXPECT_EQ(DbExecF(cursor), 0u);
  EXPECT_EQ(DbRowsU(cursor), 3u);
  for (ResultCode result : {0, 0, 0, 30}) EXPECT_EQ(DbFetchF(cursor), result);
}

TEST_ON_BOTH(Cursors, KeepTheirInputsWhenTheirTextChanges) {
  DbText<30> name;
  DbCursor cursor = Open(u"SELECT ID FROM CUSTOMERS WHERE ID=:ID");
  ASSERT_EQ(cursor.Bind(u":ID", u"2"), 0u);
  EXPECT_EQ(DbSetTextF(cursor, u"SELECT NO FROM CUSTOMERS"), 23u);
  ASSERT_EQ(DbSetTextF(cursor, u"SELECT NAME FROM CUSTOMERS WHERE 1=1 AND ID=:id"), 0u);
  ASSERT_EQ(cursor.Define(1, name), 0u);
  ASSERT_EQ(DbFetchF(cursor), 0u);
  EXPECT_EQ(name.Trimmed(), u"Bert");
}

TEST_ON_BOTH(Cursors, FindNoMoreRowsThanTheyAreToldTo) {
  DbText<30> name;
  DbCursor cursor = Open(u"SELECT NAME FROM CUSTOMERS WHERE ID>:ID ORDER BY ID", name);
  ASSERT_EQ(cursor.Bind(u":ID", u"1"), 0u);
  const auto count = [](_FVSqlS* rows) {
    EXPECT_EQ(DbExecF(rows), 0u);
    while (DbFetchF(rows) == 0u) continue;
    return DbRowsU(rows);
  };
  for (const auto& [most, found] : {std::pair{1u, 1u}, {2u, 2u}, {3u, 2u}, {1u, 1u}, {0u, 2u}}) {
    EXPECT_TRUE(LimitRows(cursor, most));
    EXPECT_EQ(count(cursor), found) << most;
    EXPECT_EQ(name.Trimmed(), found == 1 ? u"Bert" : u"Carl");
  }
  // The limit is no part of the text: another cursor takes over what this one has prepared.
  EXPECT_TRUE(LimitRows(cursor, 1));
  ASSERT_EQ(cursor.Close(), 0u);
  cursor = Open(u"SELECT NAME FROM CUSTOMERS WHERE ID>:ID ORDER BY ID", name);
  ASSERT_EQ(cursor.Bind(u":ID", u"0"), 0u);
  EXPECT_EQ(count(cursor), 3u);

  cursor = Open(u"SELECT NAME FROM CUSTOMERS LIMIT 2", name);
  EXPECT_FALSE(LimitRows(cursor, 1));
  EXPECT_EQ(count(cursor), 2u);

  cursor = Open(u"SELECT * FROM ORDERS");
  EXPECT_EQ(DbExecF(Open(u"ALTER TABLE ORDERS ADD PLACE VARCHAR(9)")), 0u);
  EXPECT_TRUE(LimitRows(cursor, 1));
  EXPECT_EQ(DbOutCountU(cursor), 4u);
  EXPECT_EQ(count(cursor), 1u);
}

// ---- Handles and buffers that go

TEST_F(Cursors, RefuseWhatIsNoOpenCursor) {
  _FVSqlS* closed;
  ASSERT_EQ(DbOpenF(nullptr, u"SELECT 1", 0, 0, kReportAlways, &closed), 0u);
  ASSERT_EQ(DbCloseF(closed), 0u);
  for (_FVSqlS* cursor : {closed, static_cast<_FVSqlS*>(nullptr), reinterpret_cast<_FVSqlS*>(8)}) {
    EXPECT_EQ(DbBindF(cursor, u":1", 1, u"1", 0), 44u);
    EXPECT_EQ(DbExecF(cursor), 44u);
    EXPECT_EQ(DbFetchF(cursor), 44u);
    EXPECT_EQ(DbStateU(cursor), 44u);
    EXPECT_EQ(DbCloseF(cursor), 44u);
    EXPECT_EQ(DbRowsU(cursor), 0u);
    EXPECT_EQ(DbStmtConnH(cursor), nullptr);
  }
}

TEST_ON_BOTH(Cursors, DieWithTheirConnectionAndCanStillBeClosed) {
  _FVSqlS* reading;
  ASSERT_EQ(DbOpenF(nullptr, u"SELECT ID FROM CUSTOMERS", 0, 0, kReportAlways, &reading), 0u);
  ASSERT_EQ(DbFetchF(reading), 0u);
  ASSERT_EQ(DbConnCloseF(connection_), 0u);
  EXPECT_EQ(DbFetchF(reading), 44u);
  EXPECT_EQ(DbCountLive(), (DbLiveCounts{0, 0}));
  EXPECT_EQ(DbCloseF(reading), 0u);
  EXPECT_EQ(DbCloseF(reading), 44u);
  EXPECT_EQ(DbConnCloseF(connection_), 44u);
}

TEST_ON_BOTH(Cursors, NeverTouchABufferThatWasWithdrawn) {
  DbText<10> id;
  char16_t least[] = u"1";
  DbCursor cursor = Open(u"SELECT ID FROM CUSTOMERS WHERE ID>=:1 ORDER BY ID", id);
  ASSERT_EQ(cursor.Bind(u":1", least), 0u);
  ASSERT_EQ(DbFetchF(cursor), 0u);
  DbForgetBufV(&id, sizeof id);
  ASSERT_EQ(DbFetchF(cursor), 0u);
  EXPECT_EQ(id.Trimmed(), u"1");
  DbForgetBufV(least, sizeof least);
  EXPECT_EQ(DbExecF(cursor), 25u);
}

// ---- Errors

TEST_F(Cursors, ShowARefusedTextWithItsPlace) {
  DbCursor cursor;
  std::u16string text = u"SELECT ID INTO A.B FROM CUSTOMERS WHERE ID=:LONG.NAME AND NAMES='x'";
  EXPECT_EQ(cursor.Open(nullptr, text.c_str(), 5), 23u);
  EXPECT_EQ(cursor, nullptr);
  ASSERT_EQ(DbTest().shown.size(), 1u);
  const DbShownError& shown = DbTest().shown[0];
  EXPECT_EQ(shown.report, 5);
  EXPECT_EQ(shown.text, u"no such column: NAMES");
  EXPECT_EQ(shown.given, text);
  EXPECT_EQ(shown.position, text.find(u"NAMES") + 1);

  uint32_t given, sent;
  DbConnErrPosV(connection_, &given, &sent);
  EXPECT_EQ(given, shown.position);
  EXPECT_EQ(shown.sent.substr(sent - 1, 5), u"NAMES");
  char16_t message[256];
  DbConnErrTxtV(connection_, message);
  EXPECT_EQ(message, shown.text);
  EXPECT_NE(DbConnErrCodeI(connection_), 0);

  // An error is reported once more on request. Errors of texts that are opened quietly are reported only
  // then.
  DbReportV(nullptr, 23, kReportAlways);
  EXPECT_EQ(DbTest().shown.size(), 2u);
  EXPECT_EQ(cursor.Open(nullptr, u"SELECT", kReportNever), 23u);
  EXPECT_EQ(DbTest().shown.size(), 2u);
}

TEST_F(Cursors, ReportACodeThatHasNoText) {
  for (ResultCode code : {13, 37}) DbReportV(nullptr, code, kReportAlways);
  ASSERT_EQ(DbTest().shown.size(), 2u);
  EXPECT_EQ(DbTest().shown[0].text, u"Invalid date");
  EXPECT_EQ(DbTest().shown[1].text, u"") << "not what stood there before";
}

TEST_ON_BOTH(Cursors, KeepBoundValuesOutOfErrors) {
  DbCursor cursor = Open(u"INSERT INTO CUSTOMERS(ID,NAME) VALUES(:1,:2)");
  ASSERT_EQ(cursor.Bind(u":1", u"secret"), 0u);
  ASSERT_EQ(cursor.Bind(u":2", u"secret"), 0u);
  EXPECT_EQ(DbExecF(cursor), 14u);
  DbReportV(cursor, 14, kReportAlways);
  const DbShownError& shown = DbTest().shown.back();
  EXPECT_EQ((shown.text + shown.given + shown.sent).find(u"secret"), std::u16string::npos);
}

TEST_ON_BOTH(Cursors, AreLeftInOrderByPlannedFailures) {
  DbTest().failures = {{DbOperation::kExecute, 1, {31, 2067, u"planned"}},
                       {DbOperation::kFetch, 0, {27, 10, u"disk"}}};
  EXPECT_EQ(Run(u"DELETE FROM ORDERS WHERE ID=10"), 0u);
  EXPECT_EQ(Run(u"DELETE FROM ORDERS WHERE ID=11"), 31u);
  EXPECT_EQ(Run(u"DELETE FROM ORDERS WHERE ID=11"), 0u);
  EXPECT_EQ(Ask(u"SELECT COUNT(*) FROM ORDERS"), u"result 27");
  EXPECT_EQ(Ask(u"SELECT COUNT(*) FROM ORDERS"), u"1");
}

TEST_F(Cursors, LogRefusedTextsToo) {
  DbTest().logs_calls = true;
  DbTest().failures = {{DbOperation::kOpen, 1, {23, 1, u"planned", 8}}};
  DbCursor cursor;
  EXPECT_EQ(cursor.Open(nullptr, u"SELECT :A FROM NOWHERE"), 23u);
  EXPECT_EQ(cursor.Open(nullptr, u"SELECT 1"), 23u);
  ASSERT_EQ(DbTest().calls.size(), 2u);
  EXPECT_EQ(DbTest().calls[0].given, u"SELECT :A FROM NOWHERE");
  EXPECT_EQ(DbTest().calls[0].sent, u"SELECT ?1 FROM NOWHERE");
  EXPECT_EQ(DbTest().calls[1].result, 23u);
  EXPECT_EQ(DbTest().shown.back().given, u"SELECT 1");
  EXPECT_EQ(DbTest().shown.back().position, 8u);
}

// ---- Lists of values

TEST_ON_BOTH(Cursors, RunWithAListOfValues) {
  _DbArgS* list = DbArgAddH(nullptr, false, u":ID", u"10", kFldAlphanumeric);
  list = DbArgAddH(list, false, u":UNUSED", u"10", kFldAlphanumeric);
  struct {
    const char16_t* text;
    uint32_t rows;
    ResultCode code;
  } cases[] = {
      {u"DELETE FROM ORDERS WHERE ID=:ID", 1, 0},
      {u"DELETE FROM ORDERS WHERE ID=:ID", 0, 0},
      {u"SELECT ID FROM ORDERS WHERE ID>:ID", 2, 0},
      {u"DELETE FROM ORDERS WHERE ID=:OTHER", 0, 25},
      {u"DELETE FROM NOWHERE", 0, 23},
  };
  for (const auto& known : cases) {
    ResultCode code = 99;
    EXPECT_EQ(DbArgRunL(nullptr, known.text, list, &code), known.rows) << platform::Utf8(known.text);
    EXPECT_EQ(code, known.code) << platform::Utf8(known.text);
  }
  EXPECT_EQ(DbTest().shown.size(), 2u);

  DbText<30> name;
  for (auto [text, code] : {std::pair(u"SELECT NAME FROM CUSTOMERS WHERE ID=:ID-9", 0u),
                            std::pair(u"SELECT NAME FROM CUSTOMERS WHERE ID=:ID", 30u)}) {
    _FVSqlS* cursor = DbQueryRowH(nullptr, text, name.text, 30, kFldAlphanumeric, &name.length, list);
    EXPECT_EQ(DbQueryCodeF(cursor), code);
    EXPECT_EQ(name.Trimmed(), u"Anna");
    EXPECT_EQ(DbCloseF(cursor), 0u);
  }
  EXPECT_EQ(DbQueryRowH(nullptr, u"SELECT,", name.text, 30, 9, nullptr, list), nullptr);
  DbArgFreeV(list);
}

// The texts are made of pieces of SQL, noise and names. The engine or this layer may refuse them, but nothing
// may break.
TEST_ON_BOTH(Cursors, SurviveAnyText) {
  const std::u16string pieces[] = {u"SELECT ",
                                   u"*",
                                   u" FROM ",
                                   u"CUSTOMERS",
                                   u" WHERE ",
                                   u"ID",
                                   u"=",
                                   u":1",
                                   u":A.B!",
                                   u":",
                                   u"'",
                                   u"\"",
                                   u"--",
                                   u"/*",
                                   u"*/",
                                   u";",
                                   u"(",
                                   u")",
                                   u",",
                                   u" INTO ",
                                   u"INSERT INTO ORDERS VALUES",
                                   u"DEFAULT",
                                   u"1",
                                   u"é",
                                   u"\xD800",
                                   u"FOR UPDATE",
                                   u" ORDER BY ",
                                   u"UPDATE ORDERS SET AMOUNT",
                                   u"\n",
                                   u"NULL"};
  std::mt19937 random(7);
  char16_t output[16];
  for (int i = 0; i < 20000; ++i) {
    std::u16string text;
    for (size_t left = random() % 12; left > 0; --left) text += pieces[random() % std::size(pieces)];
    DbCursor cursor;
    if (cursor.Open(nullptr, text.c_str(), kReportNever)) continue;
    cursor.Bind(u":1", u"1");
    cursor.Bind(u":A.B!", u"2");
    DbDefineF(cursor, 1, output, 3, nullptr, 1 + random() % 15, nullptr);
    if (DbExecF(cursor) == 0) DbFetchF(cursor);
  }
  EXPECT_EQ(DbCountLive(), (DbLiveCounts{0, 1}));
}

}  // namespace
}  // namespace siblings
