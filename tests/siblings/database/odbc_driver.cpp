// These tests are for what is special about a server. The other tests of this folder run on files and on the
// server.
#include <arpa/inet.h>
#include <gmock/gmock.h>
#include <poll.h>
#include <sys/socket.h>
#include <sys/un.h>

#include <atomic>
#include <climits>
#include <clocale>
#include <cstring>
#include <random>
#include <thread>

#include "tests/support/cluster.h"
#include "tests/support/database.h"
#include "tests/support/database_witness.h"

namespace siblings {
namespace {

using platform::Utf16;
using platform::Utf8;
using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

constexpr char kTables[] = R"(
CREATE TABLE T(ID INTEGER PRIMARY KEY, NAME VARCHAR(10) UNIQUE CHECK(NAME<>'secret'));
INSERT INTO T VALUES(1,'one'),(2,'two'))";

class OnServer : public WithDatabase {
 protected:
  void SetUp() override { Start(kTables); }

  static std::vector<std::string> Committed() { return Look(kPath, "SELECT ID,NAME FROM T ORDER BY ID"); }
  static std::string LastError(_DbConnectS* connection = DbDataConnH()) {
    char16_t text[256];
    DbConnErrTxtV(connection, text);
    return Utf8(text);
  }
  void CutConnection() {
    const std::string process = Utf8(Ask(u"SELECT pg_backend_pid()"));
    EXPECT_THAT(Look(kPath, ("SELECT pg_terminate_backend(" + process + ",20000)").c_str()),
                ElementsAre("t"));
  }
};

// ---- Logging on

TEST_F(OnServer, ARefusedLogOnSaysWhyOnceAndKeepsThePassword) {
  const struct {
    std::function<void(_CatEntryS&)> spoil;
    const char* reason;
  } kCases[] = {
      {[](_CatEntryS& entry) { entry.password[0] = u'x'; }, "password authentication failed"},
      {[](_CatEntryS& entry) { entry.password_type = kEntryPassword; }, "no password"},
      {[](_CatEntryS& entry) { DbParSetF(&entry, u"DRIVER", u"Nobody's"); }, "registered as Nobody's"},
      {[](_CatEntryS& entry) { DbParSetF(&entry, u"DRIVER", u"psqlodbcw.so"); }, "registered as"},
      {[](_CatEntryS& entry) { DbParSetF(&entry, u"DRIVER", u""); }, "neither a DSN nor a DRIVER"},
      {[](_CatEntryS& entry) { DbParSetF(&entry, u"DSN", u"Nowhere"); }, "Data source name not found"},
      {[](_CatEntryS& entry) { DbParSetF(&entry, u"PORT", u"1"); }, "connection to server"},
      {[](_CatEntryS& entry) { DbParSetF(&entry, u"DATABASE", u"x;UID=y"); },
       "DATABASE must hold no semicolon"},
  };
  const std::string& password = server::TheCluster().Password();
  for (const auto& known : kCases) {
    _CatEntryS entry = Entry(u"BAD", kPath);
    known.spoil(entry);
    const bool guards_entry = entry.password_type == kEntryPassword;
    _DbConnectS* connection = DbConnMakeH(&entry, guards_entry ? entry.password : nullptr);
    DbTest().shown.clear();
    EXPECT_EQ(DbConnLogOnF(connection), kSqlExecuteError) << known.reason;
    EXPECT_EQ(DbTest().shown.size(), 1u);
    EXPECT_THAT(LastError(connection), AllOf(HasSubstr(known.reason), Not(HasSubstr(password.substr(4)))));
    EXPECT_EQ(DbConnCloseF(connection), kSuccess);
  }
  EXPECT_EQ(DbConnKindI(connection_), 1006);
  EXPECT_EQ(DbConnCapsU(connection_), 0x1040Au);
}

TEST_F(OnServer, AnAdministratorsEntryBringsItsPassword) {
  const Cluster& cluster = server::TheCluster();
  const std::string parameters =
      "DRIVER=PostgreSQL Unicode;DATABASE=postgres;UID=zq;SERVER=" + cluster.Folder();
  ASSERT_EQ(EnvCreateConnectionUsingParamStrF(nullptr, true, u"SHOP", kDbmsOdbc, kDatabasePassword,
                                              Utf16(cluster.Password()).c_str(), u"", u"", 0, u"",
                                              kDataConnection, Utf16(parameters).c_str(), nullptr),
            kSuccess);
  _DbConnectS* shop = DbConnOpenH(u"SHOP", 0, nullptr);
  ASSERT_EQ(DbConnLogOnF(shop), kSuccess);
  EXPECT_EQ(Ask(u"SHOW lock_timeout", shop), u"5s");
}

TEST_F(OnServer, ADataSourceCannotMakeAFailureUndoEarlierWork) {
  const std::string sources = folder_ / "odbc.ini";
  std::ofstream(sources)
      << "[Shop]\nDriver=PostgreSQL Unicode\nProtocol=7.4-1\nUseDeclareFetch=1\nServername="
      << server::TheCluster().Folder() << "\n";
  setenv("ODBCINI", sources.c_str(), 1);
  _CatEntryS entry = Entry(u"SHOP", kPath, u"DSN=Shop");
  DbParSetF(&entry, u"SERVER", u"");
  _DbConnectS* shop = DbConnMakeH(&entry, nullptr);
  ASSERT_EQ(DbConnLogOnF(shop), kSuccess) << LastError(shop);
  EXPECT_EQ(Run(u"DELETE FROM T WHERE ID=2", shop), kSuccess);
  EXPECT_EQ(Run(u"INSERT INTO T VALUES(1,'again')", shop), kAlreadyExists);
  EXPECT_EQ(DbConnCommitF(shop), kSuccess);
  EXPECT_THAT(Committed(), ElementsAre("1|one"));
}

TEST_F(OnServer, MomentsAreShownAndTakenInLocalTime) {
  platform::SetTimeZone("Europe/Paris");
  _DbConnectS* paris = Connect(u"PARIS");
  EXPECT_EQ(Ask(u"SELECT CAST('2024-07-01 10:00:00Z' AS TIMESTAMP WITH TIME ZONE)", paris),
            u"2024-07-01 12:00:00");
  platform::SetTimeZone("Nowhere/Else");  // unknown to the server, which keeps its own
  EXPECT_NE(Ask(u"SHOW TIMEZONE", Connect(u"NOWHERE")), u"");
}

// ---- Texts

TEST_F(OnServer, WhatIsRefusedLeavesTheWorkBeforeItPending) {
  const std::pair<const char16_t*, ResultCode> kCases[] = {
      {u"SELECT NAMES FROM T", kSqlParseError},
      {u"SELEC 1", kSqlParseError},
      {u"DELETE FROM NOWHERE WHERE ID=:1", kSqlParseError},
      {u"", kSqlParseError},
      {u"UPDATE T SET NAME=NULL; DELETE FROM T", kSqlParseError},
      {u"SELECT $$'$$; DELETE FROM T --'", kSqlParseError},
      {u"SELECT E'\\''; DELETE FROM T --'", kSqlParseError},
      {u"SELECT 1 /* /* */ ' */; DELETE FROM T --'", kSqlParseError},
      {u"SELECT 1 --\r; DELETE FROM T", kSqlParseError},
      {u"SELECT 1; -- that is all\r\n", kSuccess},
      {u"SELECT 1/(ID-2) FROM T", kInvalidValue},
      {u"INSERT INTO T VALUES(1,'again')", kAlreadyExists},
      {u"INSERT INTO T VALUES(NULL,'none')", kInvalidValue},
      {u"UPDATE T SET NAME='secret' WHERE ID=1", kInvalidValue},
      {u"CREATE TABLE T(A INTEGER)", kSqlExecuteError},
      {u"UPDATE T SET NAME='x' WHERE ID=0", kSuccess},
  };
  size_t rows = 2;
  for (bool has_work : {false, true}) {
    for (const auto& [text, result] : kCases) {
      if (has_work) {
        ASSERT_EQ(Run(u"INSERT INTO T(NAME) VALUES(NULL)"), kSuccess);
        ++rows;
      }
      EXPECT_EQ(Run(text), result) << Utf8(text) << LastError();
      EXPECT_EQ(DbConnIsWorkB(connection_), has_work) << Utf8(text);
      EXPECT_EQ(DbConnCommitF(connection_), kSuccess);
      EXPECT_EQ(Committed().size(), rows) << Utf8(text);
    }
  }
}

TEST_F(OnServer, TextsWrittenForFilesMeanTheSame) {
  ASSERT_EQ(Run(u"CREATE TABLE U(D DATE, T TIME, S TIMESTAMP, B BLOB(10))"), kSuccess);
  ASSERT_EQ(Run(u"INSERT INTO U VALUES('2024-01-31','17:30','2024-01-31 17:30:05')"), kSuccess);
  for (const std::u16string condition :
       {u"D=TO_DATE('2024.01.31','YYYY/MM/DD')", u"T=TO_DATE('1980/01/01 17:30:00','YYYY/MM/DD HH24:MI:SS')",
        u"S=TO_DATE('2024/01/31 17:30:05','YYYY/MM/DD HH24:MI:SS')", u"'\\SALES\\X' LIKE '\\SALES'||'%'",
        u"'a%' LIKE 'a!%' ESCAPE '!'"}) {
    EXPECT_EQ(Ask((u"SELECT COUNT(*) FROM U WHERE " + condition).c_str()), u"1") << Utf8(condition);
  }
}

TEST_F(OnServer, PatternsFindAnyColumnAsItsTypeComparesThem) {
  for (const char16_t* text :
       {u"CREATE EXTENSION CITEXT", u"CREATE TABLE U(ID UUID, MAIL CITEXT, NAME VARCHAR(9), D DATE)",
        u"INSERT INTO U VALUES('C0FFEE00-0000-4000-8000-000000000000','Ada@X.org','Ada','2024-01-31')"})
    ASSERT_EQ(Run(text), kSuccess);
  EXPECT_EQ(Ask(u"SELECT COUNT(*) FROM U WHERE ID LIKE 'c0ffee%'"), u"1");
  EXPECT_EQ(Ask(u"SELECT COUNT(*) FROM U WHERE U.D NOT LIKE '2023%'"), u"1");
  EXPECT_EQ(Ask(u"SELECT COUNT(*) FROM U WHERE MAIL LIKE 'ada%'"), u"1");
  EXPECT_EQ(Ask(u"SELECT COUNT(*) FROM U WHERE NAME LIKE 'ada%'"), u"0");
  for (const char16_t* several : {u"ID LIKE 'c0ffee%' AND MAIL LIKE 'ada%' AND U.D LIKE '2024%'",
                                  u"MAIL LIKE 'ADA%' AND ID LIKE 'c0ffee%' AND NAME NOT LIKE 'ada%'"})
    EXPECT_EQ(Ask((u"SELECT COUNT(*) FROM U WHERE " + std::u16string(several)).c_str()), u"1")
        << Utf8(several);
}

TEST_F(OnServer, WritesThatTellOfNoRowAreWorkToo) {
  ASSERT_THAT(Look(kPath, R"(CREATE TABLE FRONT(ID INTEGER);
    CREATE FUNCTION PASS() RETURNS TRIGGER AS 'BEGIN INSERT INTO T VALUES(NEW.ID); RETURN NULL; END' LANGUAGE plpgsql;
    CREATE TRIGGER PASS BEFORE INSERT ON FRONT FOR EACH ROW EXECUTE FUNCTION PASS())"),
              IsEmpty());
  for (const char16_t* text :
       {u"INSERT INTO FRONT VALUES(3)", u"WITH GONE AS (DELETE FROM T RETURNING ID) SELECT 1 WHERE FALSE"}) {
    EXPECT_EQ(Run(text), kSuccess);
    EXPECT_TRUE(DbConnIsWorkB(connection_)) << Utf8(text);
    EXPECT_EQ(DbConnRollbackF(connection_), kSuccess);
    EXPECT_EQ(Committed().size(), 2u);
  }
}

TEST_F(OnServer, AFailureTakesBackNothingThatReadingHasDone) {
  ASSERT_THAT(Look(kPath,
                   "CREATE FUNCTION TAKE(INTEGER) RETURNS INTEGER AS"
                   " 'INSERT INTO T VALUES($1) RETURNING ID' LANGUAGE sql"),
              IsEmpty());
  _DbConnectS* second = Connect(u"SECOND", u"TIMEOUT=50");
  ASSERT_EQ(Run(u"INSERT INTO T VALUES(3)"), kSuccess);
  for (const char16_t* text : {u"SELECT TAKE(4)", u"SELECT ID FROM T WHERE ID=1 FOR UPDATE"}) {
    EXPECT_EQ(Run(text), kSuccess);
    EXPECT_EQ(Run(u"SELECT 1/(ID-2) FROM T"), kInvalidValue);
  }
  EXPECT_EQ(Run(u"DELETE FROM T WHERE ID=1", second), kSqlExecuteError) << "the row is locked";
  EXPECT_EQ(DbConnCommitF(connection_), kSuccess);
  EXPECT_THAT(Committed(), ElementsAre("1|one", "2|two", "3|", "4|"));
}

// ---- Values

TEST_F(OnServer, ValuesComeBackUnchangedInALocaleWithADecimalComma) {
  ASSERT_EQ(system(("localedef -i de_DE -f ISO-8859-1 " + (folder_ / "de_DE").string()).c_str()), 0);
  setenv("LOCPATH", folder_.c_str(), 1);
  ASSERT_TRUE(setlocale(LC_ALL, "de_DE"));
  _DbConnectS* german = Connect(u"GERMAN");
  const auto bytes_of = [](std::u16string_view text) {
    return std::string(reinterpret_cast<const char*>(text.data()), text.size() * 2);
  };
  const auto packet = [](_DatePacketS date) {
    return std::string(reinterpret_cast<char*>(&date), sizeof date);
  };
  const std::string zeros("\0a\0\\\xFF'\0", 7);
  const struct {
    std::u16string column;
    uint32_t type;
    std::string value, stored;
  } kCases[] = {
      {u"NUMERIC(30,4)", kFldDecimal, bytes_of(u"-12345678901234567890123456.7891"),
       "-12345678901234567890123456.7891"},
      {u"NUMERIC(10,2)", kFldDecimal, bytes_of(u"1.5"), "1.50"},
      {u"DOUBLE PRECISION", kFldDecimal, bytes_of(u"0.000025"), "2.5e-05"},
      {u"BIGINT", kFldNumber, bytes_of(u"-9223372036854775808"), "-9223372036854775808"},
      {u"BOOLEAN", kFldLogical, bytes_of(u"1"), "t"},
      {u"DATE", kFldDate, packet({1, 2, 28, 0, 0, 0}), "0001-02-28"},
      {u"TIME", kFldTime, packet({1980, 1, 1, 23, 59, 58}), "23:59:58"},
      {u"TIMESTAMP", kFldDateTime, packet({9999, 12, 31, 1, 2, 3}), "9999-12-31 01:02:03"},
      {u"BLOB(10)", kFldRaw, zeros, "\\x0061005cff2700"},
      {u"BLOB", kFldRaw, std::string(512, '\0'), "\\x" + std::string(1024, '0')},
      {u"VARCHAR(20)", kFldAlphanumeric, bytes_of(u"É€😀\\'\r\n\n?"), "É€😀\\'\r\n\n?"},
      {u"VARCHAR", kFldMemo, bytes_of(std::u16string(256, u'x')), std::string(256, 'x')},
      {u"TEXT", kFldMemo, bytes_of(std::u16string(32767, u'€')), Utf8(std::u16string(32767, u'€'))},
  };
  for (const auto& known : kCases) {
    SCOPED_TRACE(Utf8(known.column));
    const bool counts_bytes = known.type == kFldRaw || DbTypeStoreU(known.type) == 2;
    const auto size = static_cast<uint32_t>(known.value.size() / (counts_bytes ? 1 : 2));
    ASSERT_EQ(Run((u"CREATE TABLE V(A " + known.column + u")").c_str(), german), kSuccess);
    DbCursor cursor;
    ASSERT_EQ(cursor.Open(german, u"INSERT INTO V VALUES(:1),(:1)"), kSuccess);
    DbBindF(cursor, u":1", known.type, known.value.data(), size);
    ASSERT_EQ(DbExecF(cursor) | DbConnCommitF(german), kSuccess) << LastError(german);
    EXPECT_THAT(Look(kPath, "SELECT A FROM V"), ElementsAre(known.stored, known.stored));

    ASSERT_EQ(cursor.Open(german, u"SELECT A FROM V WHERE A=:1"), kSuccess);
    DbBindF(cursor, u":1", known.type, known.value.data(), size);
    for (int row = 0; row < 2; ++row) {
      std::string read(known.value.size(), '#');
      DbDefineF(cursor, 1, read.data(), size, nullptr, known.type, nullptr);
      EXPECT_EQ(DbFetchF(cursor), kSuccess) << LastError(german);
      EXPECT_EQ(read, known.value);
    }
    ASSERT_EQ(Run(u"DROP TABLE V", german), kSuccess);
  }
  EXPECT_STREQ(localeconv()->decimal_point, ",") << "the host keeps its locale";
}

TEST_F(OnServer, ColumnsAreDescribedWithTheirSizes) {
  DbCursor cursor;
  ASSERT_EQ(
      Run(u"CREATE TABLE U(A INTEGER,B BIGINT,C NUMERIC(10,2),D NUMERIC(8),E VARCHAR(30),F VARCHAR(2000),"
          u"G TEXT,H DATE,I TIME,J TIMESTAMP,K BLOB(9),L REAL)"),
      kSuccess);
  ASSERT_EQ(cursor.Open(nullptr, u"SELECT * FROM U"), kSuccess);
  std::string shapes;
  char16_t name[31];
  for (uint32_t column = 1, size, type; !DbDescribeF(cursor, column, name, 30, &size, &type); ++column)
    shapes += Utf8(name) + std::to_string(type) + "/" + std::to_string(size) + " ";
  const auto shape = [](const char* column, uint32_t type, uint32_t size) {
    return column + std::to_string(type) + "/" + std::to_string(size) + " ";
  };
  EXPECT_EQ(shapes, shape("A", kFldNumber, 12) + shape("B", kFldNumber, 20) + shape("C", kFldDecimal, 12) +
                        shape("D", kFldNumber, 9) + shape("E", kFldAlphanumeric, 30) +
                        shape("F", kFldMemo, 2000) + shape("G", kFldMemo, 32767) + shape("H", kFldDate, 12) +
                        shape("I", kFldTime, 12) + shape("J", kFldDateTime, 12) + shape("K", kFldRaw, 32767) +
                        shape("L", kFldDecimal, 24));
}

TEST_F(OnServer, ValuesThatDoNotSuitAreRefusedAndNeverQuoted) {
  const struct {
    const char16_t* id;
    std::u16string name;
    ResultCode result;
  } kCases[] = {{u"1.5", u"a", kInvalidValue},
                {u"secret", u"a", kInvalidValue},
                {u"3", u"secret", kInvalidValue},
                {u"3", u"secret and long", kInvalidValue},
                {u"3", {u"a\0secret", 8}, kInvalidValue},
                {u"3", u"one", kAlreadyExists}};
  DbCursor cursor;
  ASSERT_EQ(cursor.Open(nullptr, u"INSERT INTO T VALUES(:1,:2)"), kSuccess);
  for (const auto& known : kCases) {
    cursor.Bind(u":1", known.id, kFldDecimal);
    BindExactly(cursor, u":2", known.name.data(), static_cast<uint32_t>(known.name.size()));
    EXPECT_EQ(DbExecF(cursor), known.result) << Utf8(known.id) << Utf8(known.name);
    EXPECT_THAT(LastError(), Not(testing::ContainsRegex("secret|one|1\\.5")));
  }
  EXPECT_THAT(LastError(), HasSubstr("23505"));
}

// ---- Several users

TEST_F(OnServer, UsersWaitOnlyForTheSameRowAndKeepTheirEarlierWork) {
  _DbConnectS* second = Connect(u"SECOND", u"TIMEOUT=200");
  ASSERT_EQ(Run(u"UPDATE T SET NAME='first' WHERE ID=1"), kSuccess);
  ASSERT_EQ(Run(u"UPDATE T SET NAME='second' WHERE ID=2", second), kSuccess);
  const auto before = std::chrono::steady_clock::now();
  EXPECT_EQ(Run(u"UPDATE T SET NAME='late' WHERE ID=1", second), kSqlExecuteError);
  EXPECT_GE(std::chrono::steady_clock::now() - before, std::chrono::milliseconds(200));
  EXPECT_THAT(LastError(second), HasSubstr("lock timeout"));
  EXPECT_EQ(DbConnCommitF(second) | DbConnCommitF(connection_), kSuccess);
  EXPECT_THAT(Committed(), ElementsAre("1|first", "2|second"));

  DbCursor list;
  ASSERT_EQ(list.Open(connection_, u"SELECT ID FROM T") | DbFetchF(list), kSuccess);
  EXPECT_EQ(Run(u"DROP TABLE T", second), kSuccess) << "a reader holds no lock";
}

// ---- Failures that end the work

TEST_F(OnServer, ARefusedCommitTakesTheWorkBack) {
  ASSERT_EQ(Run(u"CREATE TABLE C(T INTEGER REFERENCES T DEFERRABLE INITIALLY DEFERRED)"), kSuccess);
  ASSERT_EQ(DbConnCommitF(connection_), kSuccess);
  ASSERT_EQ(Run(u"DELETE FROM T WHERE ID=2") | Run(u"INSERT INTO C VALUES(7)"), kSuccess);
  EXPECT_EQ(DbConnCommitF(connection_), kReferentialIntegrity);
  EXPECT_THAT(LastError(), HasSubstr("taken back"));
  EXPECT_FALSE(DbConnIsWorkB(connection_));
  EXPECT_EQ(Run(u"DELETE FROM T WHERE ID=1") | DbConnCommitF(connection_), kSuccess);
  EXPECT_THAT(Committed(), ElementsAre("2|two"));
}

TEST_F(OnServer, ALostConnectionEndsTheWorkAndNoCommitHidesIt) {
  const struct {
    std::function<ResultCode(_FVSqlS* list)> step;
    ResultCode result;
    const char* text;
  } kCases[] = {
      {[](_FVSqlS*) { return Run(u"DELETE FROM T"); }, kSqlExecuteError, "taken back"},
      {[](_FVSqlS*) { return Run(u"SELECT 'a new text'"); }, kSqlExecuteError, "taken back"},
      {[](_FVSqlS* list) { return DbFetchF(list); }, kSqlExecuteError, "taken back"},
      {[](_FVSqlS*) { return DbConnCommitF(nullptr); }, kSqlExecuteError, "outcome is unknown"},
      {[](_FVSqlS*) { return DbConnRollbackF(nullptr); }, kSuccess, ""},
  };
  for (const auto& known : kCases) {
    SCOPED_TRACE(&known - kCases);
    DbCursor list;
    ASSERT_EQ(list.Open(nullptr, u"SELECT ID FROM T") | Run(u"DELETE FROM T"), kSuccess);
    CutConnection();
    EXPECT_EQ(known.step(list), known.result);
    EXPECT_THAT(LastError(), HasSubstr(known.text));
    EXPECT_FALSE(DbConnIsWorkB(connection_));
    // Changes that would stand alone are refused until the unit of work has been ended.
    const bool is_ended = &known - kCases >= 3;
    EXPECT_EQ(DbExecF(list), kSuccess) << "the connection comes back";
    EXPECT_EQ(Run(u"INSERT INTO T VALUES(3,'alone')") == kSuccess, is_ended);
    EXPECT_EQ(is_ended ? DbConnRollbackF(connection_) : DbConnCommitF(connection_),
              is_ended ? kSuccess : kSqlExecuteError);
    EXPECT_EQ(Committed().size(), 2u);
  }
}

TEST_F(OnServer, AConnectionWithoutWorkComesBackUnnoticed) {
  DbCursor list;
  ASSERT_EQ(list.Open(nullptr, u"SELECT ID FROM T"), kSuccess);
  for (const auto& use : std::initializer_list<std::function<ResultCode()>>{
           [&] { return DbExecF(list); }, [] { return Run(u"SELECT 'a new text'"); },
           [] { return Run(u"SELECT 'a new text'"); },
           [&] { return Run(u"UPDATE T SET ID=ID") | DbConnCommitF(connection_); }}) {
    CutConnection();
    EXPECT_EQ(use(), kSuccess);
  }
}

// When a column's type has changed, the server refuses the plan that it made for the former type.
TEST_F(OnServer, ATextGoesOnWorkingWhenItsTableIsAltered) {
  constexpr char16_t kText[] = u"SELECT ID FROM T";
  DbCursor kept, closed;
  ASSERT_EQ(kept.Open(nullptr, kText) | DbExecF(kept), kSuccess);
  ASSERT_EQ(closed.Open(nullptr, kText) | DbExecF(closed) | Run(kText) | closed.Close(), kSuccess);
  Look(kPath, "ALTER TABLE T ALTER COLUMN ID TYPE BIGINT");
  EXPECT_EQ(Run(kText), kSuccess) << "two statements of the text were idle";
  EXPECT_EQ(DbExecF(kept), kSuccess);
}

// Carries what one client at a time and the server say to each other, until it is told to cut the line.
class Wire {
 public:
  // Clients find its socket in the folder, as they would find the server's.
  explicit Wire(const std::string& folder) : listener_(socket(AF_UNIX, SOCK_STREAM, 0)) {
    EXPECT_EQ(OnSocketIn(folder, bind, listener_) | listen(listener_, 1), 0);
    thread_ = std::jthread([this] {
      for (int client; (client = accept(listener_, nullptr, nullptr)) >= 0;) Carry(client);
    });
  }
  ~Wire() {
    shutdown(listener_, SHUT_RDWR);
    thread_.join();
    close(listener_);
  }

  // Plans to cut the line after that many messages, counted in both directions. The client then gets only the
  // farewell.
  void CutAfter(int messages, std::string farewell) {
    farewell_ = std::move(farewell);
    messages_left_ = messages;
  }
  // Forgets the planned cut, and returns whether it has happened.
  bool ForgetPlan() { return messages_left_.exchange(kNever) <= 0; }

 private:
  static int OnSocketIn(const std::string& folder, int (*call)(int, const sockaddr*, socklen_t), int end) {
    sockaddr_un address{AF_UNIX, ""};
    strcpy(address.sun_path, (folder + "/.s.PGSQL.5432").c_str());
    return call(end, reinterpret_cast<const sockaddr*>(&address), sizeof address);
  }

  void Carry(int client) {
    const int server = socket(AF_UNIX, SOCK_STREAM, 0);
    EXPECT_EQ(OnSocketIn(server::TheCluster().Folder(), connect, server), 0);
    pollfd ends[] = {{client, POLLIN, 0}, {server, POLLIN, 0}};
    std::string unsent[2];
    char data[4096];
    for (bool is_open = true; is_open && poll(ends, 2, -1) > 0;) {
      for (int from : {0, 1}) {
        if (!ends[from].revents || !is_open) continue;
        const ssize_t size = recv(ends[from].fd, data, sizeof data, 0);
        is_open = size > 0 && PassOn(unsent[from].append(data, size), ends[1 - from].fd, client);
      }
    }
    close(client);
    shutdown(server, SHUT_WR);
    while (recv(server, data, sizeof data, 0) > 0) continue;  // until the server has done what it was told
    close(server);
  }

  // Passes on the messages that are complete, and returns false when the line is cut. A message begins with a
  // letter, which only a client's first one lacks, and with its size, which counts its own four bytes but not
  // the letter.
  bool PassOn(std::string& unsent, int to, int client) {
    for (;;) {
      const size_t letter = !unsent.empty() && unsent[0] ? 1 : 0;
      uint32_t size;
      if (unsent.size() < letter + sizeof size) return true;
      memcpy(&size, unsent.data() + letter, sizeof size);
      size = ntohl(size) + letter;
      if (unsent.size() < size) return true;
      const bool is_last = --messages_left_ == 0;
      if (is_last) shutdown(client, SHUT_RD);  // so that the client's next message cannot slip through
      send(to, unsent.data(), size, MSG_NOSIGNAL);
      if (is_last) {
        usleep(1000);  // the client meets the closed line before it hears why
        send(client, farewell_.data(), farewell_.size(), MSG_NOSIGNAL);
        return false;
      }
      unsent.erase(0, size);
    }
  }

  static constexpr int kNever = INT_MAX;

  const int listener_;
  std::atomic<int> messages_left_ = kNever;
  std::string farewell_;
  std::jthread thread_;
};

TEST_F(OnServer, ASaveIsAnsweredTrulyWhereverItsConnectionIsCut) {
  const auto message = [](char letter, std::string fields) {
    std::ranges::replace(fields, '|', '\0');
    return std::string{letter, 0, 0, 0, static_cast<char>(fields.size() + 4)} + fields;
  };
  const std::string farewells[] = {"", message('N', "SWARNING|VWARNING|C57P02|Mcrash||"),
                                   message('E', "SFATAL|VFATAL|C57P01|Mshutdown||")};
  Wire wire(folder_);
  _CatEntryS entry = Entry(u"WIRE", kPath);
  DbParSetF(&entry, u"SERVER", Utf16(folder_.string()).c_str());
  std::vector<std::string> answered = Committed(), unclear;
  int number = 2;
  for (const std::string& farewell : farewells) {
    for (int messages = 1, was_cut = true; was_cut; ++messages) {
      SCOPED_TRACE(testing::Message() << "cut after message " << messages << ", farewell " << farewell);
      _DbConnectS* user = DbConnMakeH(&entry, nullptr);
      EXPECT_EQ(DbConnLogOnF(user), kSuccess);
      const std::string row = std::to_string(++number);
      wire.CutAfter(messages, farewell);
      ResultCode result = Run(Utf16("INSERT INTO T VALUES(" + row + ",'" + row + "')").c_str(), user);
      DbConnFreeCacheV(user);  // talks to the server, but returns no result
      if (result == kSuccess) result = DbConnCommitF(user);
      was_cut = wire.ForgetPlan();
      if (result == kSuccess) {
        answered.push_back(row + "|" + row);
      } else {
        if (LastError(user).find("outcome is unknown") != std::string::npos)
          unclear.push_back(row + "|" + row);
        EXPECT_FALSE(DbConnIsWorkB(user));
        EXPECT_EQ(DbConnCommitF(user), kSqlExecuteError) << LastError(user);
      }
      EXPECT_EQ(DbConnCloseF(user), kSuccess);
    }
  }
  std::vector<std::string> stored = Committed();
  const auto is_unclear = [&](const std::string& row) { return std::ranges::count(unclear, row) > 0; };
  EXPECT_EQ(std::erase_if(stored, is_unclear), 6u) << "two cuts lie between a commit and its answer";
  EXPECT_EQ(stored, answered);
}

// The ODBC driver sets a savepoint of its own, which would end those of a text.
TEST_F(OnServer, SavepointsAreRefusedAndLeaveTheWorkPending) {
  ASSERT_EQ(Run(u"INSERT INTO T VALUES(3,'three')"), kSuccess);
  for (const char16_t* text : {u"SAVEPOINT A", u"ROLLBACK TO A", u"RELEASE A"})
    EXPECT_EQ(Run(text), kSqlParseError);
  EXPECT_TRUE(DbConnIsWorkB(connection_));
  EXPECT_EQ(DbConnCommitF(connection_), kSuccess);
  EXPECT_THAT(Committed(), ElementsAre("1|one", "2|two", "3|three"));
}

// A handler may have read something before the rollback, and reading opens the connection again.
TEST_F(OnServer, ARollbackBehindALostConnectionLetsTheNextWorkBegin) {
  ASSERT_EQ(Run(u"INSERT INTO T VALUES(3,'three')"), kSuccess);
  CutConnection();
  EXPECT_NE(Run(u"INSERT INTO T VALUES(4,'four')"), kSuccess);
  EXPECT_EQ(Run(u"SELECT 1"), kSuccess);
  EXPECT_NE(Run(u"INSERT INTO T VALUES(5,'five')"), kSuccess);
  EXPECT_EQ(DbConnRollbackF(connection_), kSuccess);
  EXPECT_EQ(Run(u"INSERT INTO T VALUES(6,'six')"), kSuccess);
  EXPECT_EQ(DbConnCommitF(connection_), kSuccess);
  EXPECT_THAT(Committed(), ElementsAre("1|one", "2|two", "6|six"));
}

TEST_F(OnServer, BothEndsWatchForAnEndThatHasFallenSilent) {
  const char16_t* const count =
      u"SELECT COUNT(*) FROM pg_settings WHERE source='session' AND name IN "
      u"('tcp_keepalives_idle','tcp_user_timeout')";
  EXPECT_EQ(Utf8(Ask(count)), "2");
  EXPECT_EQ(Utf8(Ask(count, Connect(u"PATIENT", u"SILENCE=0"))), "0");
}

class CrashesOnServer : public WithDatabase {};

TEST_F(CrashesOnServer, LoseNoAnsweredSaveAndLeaveNoHalfOne) {
  server::UseOwnCluster();
  Start("CREATE TABLE PARTS(SAVE INTEGER, PART INTEGER)");
  std::mt19937 random(std::random_device{}());
  std::vector<std::string> answered;
  int number = 0;
  const auto save = [&](_DbConnectS* connection) {
    const std::string name = std::to_string(++number);
    for (const char* part : {"1", "2", "3"}) {
      if (Run(Utf16("INSERT INTO PARTS VALUES(" + name + "," + part + ")").c_str(), connection)) return false;
    }
    if (DbConnCommitF(connection)) return false;
    answered.push_back(name);
    return true;
  };
  for (int round = 0; round < 5; ++round) {
    _DbConnectS* connection = Connect(u"USER");
    ASSERT_TRUE(save(connection));
    std::jthread crash([wait = random() % 50'000] {
      std::this_thread::sleep_for(std::chrono::microseconds(wait));
      server::TheCluster().Kill();
    });
    while (save(connection)) continue;
    crash.join();
    char16_t reason[256];
    DbConnErrTxtV(connection, reason);
    EXPECT_FALSE(DbConnIsWorkB(connection)) << platform::Utf8(reason);
    EXPECT_NE(DbConnCommitF(connection), kSuccess);
    EXPECT_EQ(DbConnCloseF(connection), kSuccess);
    server::TheCluster().Resume();
  }
  EXPECT_THAT(Look(kPath, "SELECT SAVE FROM PARTS GROUP BY SAVE HAVING COUNT(*)<>3"), IsEmpty());
  const std::vector<std::string> stored = Look(kPath, "SELECT DISTINCT SAVE FROM PARTS ORDER BY SAVE");
  std::erase_if(answered, [&](const std::string& name) { return std::ranges::count(stored, name) > 0; });
  EXPECT_THAT(answered, IsEmpty()) << "lost, of " << number << " saves and " << stored.size() << " stored";
}

}  // namespace
}  // namespace siblings
