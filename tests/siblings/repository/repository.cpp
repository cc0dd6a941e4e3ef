// Repositories: their tables, and the sample application's.
#include "platform/code_page.h"
#include "tests/siblings/repository/repository_statements.h"
#include "tests/support/database_witness.h"
#include "tests/support/small_shop.h"

namespace siblings {
namespace {

// Returns the error if a text can't be prepared, or else an empty text.
std::string Complaint(_DbConnectS* connection, const char16_t* text) {
  DbCursor cursor;
  // Opening with kReportNever keeps the failure off the screen, so that it can be returned as text
  // together with the statement.
  if (cursor.Open(connection, text, kReportNever) == kSuccess) return "";
  char16_t error[256];
  DbConnErrTxtV(connection, error);
  return platform::Utf8(error) + " in " + platform::Utf8(text);
}

class Repository : public WithDatabase {};

TEST_F(Repository, IsMadeWholeOrNotAtAll) {
  // One leftover table with a repository's table name is enough to refuse creation, but not enough
  // to pass for a repository.
  Start("CREATE TABLE PROTROLE(OLD)");
  EXPECT_EQ(VltCreateTablesF(connection_), kAlreadyExists);
  EXPECT_FALSE(VltIsRepositoryB(connection_));
  EXPECT_EQ(Run(u"DROP TABLE PROTROLE"), kSuccess);
  // The DROP above is still uncommitted, and creation refuses to mix with open work until the
  // commit below.
  EXPECT_EQ(VltCreateTablesF(connection_), kTransactionInUse);
  EXPECT_EQ(DbConnCommitF(connection_), kSuccess);

  // An execute is planned to fail partway through creation. The look from outside goes by the
  // file's path and not through connection_, and it has to count 0 objects: the tables made before
  // the failure are gone too.
  DbTest().failures.push_back({DbOperation::kExecute, 30, {kSqlExecuteError, 0, u"disk full"}});
  EXPECT_EQ(VltCreateTablesF(connection_), kSqlExecuteError);
  EXPECT_EQ(DbLookFromOutside(kPath, "SELECT COUNT(*) FROM sqlite_schema"), std::vector<std::string>{"0"});

  EXPECT_EQ(VltCreateTablesF(connection_), kSuccess);
  EXPECT_TRUE(VltIsRepositoryB(connection_));
  // Creation ends its own transaction, so the caller has nothing left to commit.
  EXPECT_FALSE(DbConnIsWorkB(connection_));
  EXPECT_EQ(VltCreateTablesF(connection_), kAlreadyExists);

  EXPECT_EQ(VltCreateTablesF(nullptr), kBadHandle);
  EXPECT_FALSE(VltIsRepositoryB(nullptr));
}

TEST_ON_BOTH(Repository, TakesEveryStatementOfTheKernel) {
  Start("");
  ASSERT_EQ(VltCreateTablesF(connection_), kSuccess);
  // Passing data() on needs texts that end with a zero. The elements do, since
  // MayBeOfAnEarlierRelease takes them as plain character pointers.
  for (std::u16string_view statement : kRepositoryStatements) {
    EXPECT_EQ(Complaint(connection_, statement.data()), "");
  }
}

// ---- The sample application

class Sample : public WithSmallShop {
 protected:
  // Returns every row of a query with up to two columns, "a|b" each.
  static std::vector<std::string> All(_DbConnectS* connection, const char16_t* text) {
    std::vector<std::string> rows;
    DbCursor cursor;
    DbText<32767> first, second;
    EXPECT_EQ(cursor.Open(connection, text), kSuccess);
    cursor.Define(1, first);
    // The result isn't checked, because a query with a single column has no second one to define.
    cursor.Define(2, second);
    while (DbFetchF(cursor) == kSuccess) {
      rows.push_back(platform::Utf8(first.Trimmed()) + "|" + platform::Utf8(second.Trimmed()));
    }
    return rows;
  }
};

TEST_ON_BOTH(Sample, HasSqlCommandsThatRunWhereTheyAreUsed) {
  DbCursor commands;
  DbText<80> name;
  DbText<4000> text;
  ASSERT_EQ(commands.Open(nullptr, u"SELECT STRNAME,STRDESC FROM APPSTR WHERE STRTYPE=1"), kSuccess);
  ASSERT_EQ(commands.Define(1, name), kSuccess);
  ASSERT_EQ(commands.Define(2, text), kSuccess);
  int count = 0;
  for (; DbFetchF(commands) == kSuccess; ++count) {
    // Commands of the kernel are prepared on the repository's connection and those of fields on
    // the data connection, since each needs the tables found there.
    bool is_kernels = name.text[0] == u'$';  // the others belong to fields
    EXPECT_EQ(Complaint(is_kernels ? DbVltConnH() : DbDataConnH(), text.Cut()), "");
  }
  // Without the count, a query that found no commands would pass unnoticed.
  EXPECT_EQ(count, 27);
}

// The queries find what the kernel would complain about, or silently leave out.
TEST_F(Sample, IsCompleteInItself) {
  const std::vector<std::string> none;
  // A single question, FAX in group ORDER, is used without being described in SYSTQUEST. The other
  // queries also list violations, and have to come back empty.
  EXPECT_EQ(
      All(nullptr, u"SELECT GRPNAME,QUNAME FROM APPQUEST WHERE QUNAME NOT IN (SELECT QUNAME FROM SYSTQUEST)"),
      std::vector<std::string>{"ORDER|FAX"});
  EXPECT_EQ(All(nullptr,
                u"SELECT TABLENAME,COLNAME FROM APPQUEST JOIN SYSTQUEST USING(QUNAME) WHERE TABLENAME>'' "
                u"EXCEPT SELECT TABLENAME,COLNAME FROM SYSTTABLECOL"),
            none);
  // Pairs each question with languages 1 and 2 and takes away the texts that exist. A question
  // with a text in language 1 only would leave its name with a 2.
  EXPECT_EQ(All(nullptr,
                u"SELECT QUNAME,LANGUE FROM SYSTQUEST,(SELECT 1 AS LANGUE UNION SELECT 2) "
                u"EXCEPT SELECT QUNAME,LANGUE FROM SYSTQUESTTXT"),
            none);
  // Type 1 holds the SQL commands checked above. A string of another type has to occur exactly
  // twice under its name.
  EXPECT_EQ(
      All(nullptr, u"SELECT STRNAME,COUNT(*) FROM APPSTR WHERE STRTYPE<>1 GROUP BY 1 HAVING COUNT(*)<>2"),
      none);
  // Finds menu items with an unknown action or father. A null father passes, because NOT IN gives
  // no true result for null.
  EXPECT_EQ(
      All(nullptr,
          u"SELECT MITEMNAME,ACTNAME FROM APPMITEM WHERE ACTNAME NOT IN (SELECT ACTNAME FROM APPACTION) "
          u"OR MITEMFATHER NOT IN (SELECT MITEMNAME FROM APPMITEM)"),
      none);
  EXPECT_EQ(
      All(nullptr,
          u"SELECT ACTNAME,ACTID FROM APPACTION WHERE ACTNAME NOT IN (SELECT ACTNAME FROM APPACTIONTXT)"),
      none);
}

TEST_F(Sample, DescribesTheColumnsThatItsDataHas) {
  DbCursor columns;
  DbText<30> table, column;
  // NVL takes the physical name of a column if there is one, and otherwise its logical name.
  ASSERT_EQ(columns.Open(nullptr, u"SELECT TABLENAME,NVL(COLPHYSNAME,COLNAME) FROM SYSTTABLECOL"), kSuccess);
  ASSERT_EQ(columns.Define(1, table), kSuccess);
  ASSERT_EQ(columns.Define(2, column), kSuccess);
  int count = 0;
  for (; DbFetchF(columns) == kSuccess; ++count) {
    // Preparing a query for this one column is enough to find out whether both the table and the
    // column exist.
    std::u16string query =
        u"SELECT " + std::u16string(column.Trimmed()) + u" FROM " + std::u16string(table.Trimmed());
    EXPECT_EQ(Complaint(DbDataConnH(), query.c_str()), "");
  }
  EXPECT_GT(count, 40);
}

TEST_F(Sample, MayBeOfAnEarlierRelease) {
  MakeRepositoryOlder();
  EXPECT_EQ(All(nullptr, u"SELECT ENTRYID,ASSIGNVAL FROM PROTASSIGN WHERE USRID='MANAGERS'"),
            std::vector<std::string>{"$CREAT_COMPL_MAC|T"});
  size_t refused = 0;
  // A null connection is passed here, and each statement that can't be prepared adds one to the
  // count.
  for (const char16_t* statement : kRepositoryStatements) refused += !Complaint(nullptr, statement).empty();
  EXPECT_EQ(refused, 2u) << "users with attributes, assignments with their type";
  EXPECT_EQ(DbTest().shown.size(), 0u) << "who asks quietly is told quietly";
}

TEST_F(Sample, AnswersQuestionsAboutSelectLists) {
  // DISTINCT, the alias N and the INTO list don't count, which leaves NAME and CITY.
  EXPECT_EQ(DbSelCountU(u"SELECT DISTINCT NAME,CITY N INTO A,B FROM CUSTOMERS"), 2u);
  // The star stands for the two columns of COUNTRIES, and ORDER_ID makes three.
  EXPECT_EQ(DbSelCountU(u"SELECT C.*,O.ORDER_ID FROM COUNTRIES C,ORDERS O"), 3u)
      << "the data connection counts";
  EXPECT_EQ(DbSelCountU(u"SELECT * FROM MISSING"), 0u);
  EXPECT_EQ(DbSelCountU(u"DELETE FROM ORDERS"), 0u);
  EXPECT_EQ(DbSelCountU(nullptr), 0u);

  struct Case {
    const char16_t* text;
    uint32_t column;
    const char16_t* name;
  };
  constexpr Case kCases[] = {
      {u"SELECT C.NAME,CITY AS TOWN FROM CUSTOMERS C", 1, u"NAME"},
      {u"SELECT C.NAME,CITY AS TOWN FROM CUSTOMERS C", 2, u"TOWN"},
      {u"SELECT C.NAME,CITY AS TOWN FROM CUSTOMERS C", 3, u""},
      {u"SELECT COUNT(DISTINCT CUSTOMER_ID) FROM ORDERS", 1, u"COUNT(DISTI"},
      {u"SELECT ORDER_ID,C.* FROM COUNTRIES C,ORDERS", 3, u"CTRY_NM"},
  };
  for (const Case& test : kCases) {
    // Twelve marks and a zero fill the buffer, while DbSelNameF is told 11. The longest result,
    // COUNT(DISTI, has 11 characters and its zero at index 11, so the last element has to keep the
    // zero it starts with.
    char16_t name[13] = u"############";
    DbSelNameF(test.text, test.column, name, 11);
    EXPECT_EQ(platform::Utf8(name), platform::Utf8(test.name));
    EXPECT_EQ(name[12], 0);
  }
}

}  // namespace
}  // namespace siblings
