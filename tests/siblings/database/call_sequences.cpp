// The ways in which the kernel's layers use cursors, call by call.
#include <array>

#include "platform/code_page.h"
#include "tests/support/database.h"
#include "tests/support/database_witness.h"
#include "zqkrnl/fld.h"

namespace siblings {
namespace {

class CallSequences : public WithDatabase {
 protected:
  CallSequences() {
    Start(R"(
CREATE TABLE T(ID INTEGER PRIMARY KEY, NAME VARCHAR(5), QTY NUMERIC(8,2), DAY DATE);
CREATE TABLE TWIN(ID INTEGER PRIMARY KEY, NAME VARCHAR(5), QTY NUMERIC(8,2), DAY DATE);
CREATE TABLE BLOBS(NAME VARCHAR(10) NOT NULL, SEQNO INTEGER NOT NULL, DATA BLOB, PRIMARY KEY(NAME,SEQNO));
INSERT INTO T VALUES(1,'one',1.5,'2024-01-31'),(2,NULL,NULL,NULL),(3,'three',-3,'1999-12-31');
)");
  }
};

// Some cursors are kept: they are opened and defined once, and then run for each record, also after commits.
TEST_F(CallSequences, AKeptCursorReadsRecordAfterRecordOverCommits) {
  DbCursor read, update;
  DbText<12> quantity;
  char16_t id[] = u"1";
  ASSERT_EQ(read.Open(DbDataConnH(), u"SELECT QTY FROM T WHERE ID=:ID"), 0u);
  ASSERT_EQ(read.Define(1, quantity, kFldDecimal), 0u);
  ASSERT_EQ(update.Open(DbDataConnH(), u"UPDATE T SET QTY=:QTY WHERE ID=:ID"), 0u);
  for (auto [key, before, after] :
       {std::array{u"1", u"1.5", u"10"}, std::array{u"3", u"-3", u"0.25"}, std::array{u"1", u"10", u"11"}}) {
    id[0] = key[0];
    ASSERT_EQ(read.Bind(u":ID", id, kFldNumber), 0u);
    ASSERT_EQ(DbExecF(read), 0u);
    ASSERT_EQ(DbFetchF(read), 0u);
    EXPECT_EQ(quantity.Trimmed(), before);
    ASSERT_EQ(update.Bind(u":ID", id, kFldNumber), 0u);
    ASSERT_EQ(update.Bind(u":QTY", after, kFldDecimal), 0u);
    ASSERT_EQ(DbExecF(update), 0u);
    EXPECT_EQ(DbRowsU(update), 1u);
    ASSERT_EQ(DbConnCommitF(DbDataConnH()), 0u);
  }
  EXPECT_EQ(DbLookFromOutside(kPath, "SELECT QTY FROM T WHERE ID<>2 ORDER BY ID"),
            (std::vector<std::string>{"11", "0.25"}));
}

// This is how tables are saved and restored: columns come from a description, every value travels through its
// buffer, and a value without a length is NULL again.
TEST_F(CallSequences, ACopiedTableIsEqualToItsOriginal) {
  struct Column {
    uint32_t type, size, length = 0;
    std::vector<char16_t> buffer;
  };
  std::vector<Column> columns;
  DbCursor description;
  ASSERT_EQ(description.Open(nullptr, u"SELECT * FROM T", kReportAlways, 132), 0u);
  char16_t name[31];
  for (Column column; DbDescribeF(description, static_cast<uint32_t>(columns.size()) + 1, name, 30,
                                  &column.size, &column.type) == 0;) {
    column.buffer.assign(column.size + 1, 0);
    columns.push_back(column);
  }
  ASSERT_EQ(columns.size(), 4u);

  DbCursor save, restore;
  ASSERT_EQ(save.Open(nullptr, u"SELECT * FROM T"), 0u);
  ASSERT_EQ(restore.Open(nullptr, u"INSERT INTO TWIN VALUES(:1,:2,:3,:4)"), 0u);
  for (uint32_t i = 0; i < columns.size(); ++i) {
    Column& column = columns[i];
    ASSERT_EQ(DbDefineF(save, i + 1, column.buffer.data(), column.size, &column.length, column.type, nullptr),
              0u);
    std::u16string input = u":" + platform::Utf16(std::to_string(i + 1));
    ASSERT_EQ(DbBindF(restore, input.c_str(), column.type, column.buffer.data(), 0), 0u);
  }
  int rows = 0;
  for (; DbFetchF(save) == 0; ++rows) {
    ASSERT_EQ(DbExecF(restore), 0u);
    ASSERT_EQ(DbConnCommitF(nullptr), 0u);
  }
  EXPECT_EQ(DbNextArrayErrF(restore), 0u);
  EXPECT_EQ(DbEndArrayF(restore), 0u);
  EXPECT_EQ(rows, 3);
  EXPECT_EQ(DbLookFromOutside(kPath, "SELECT * FROM T EXCEPT SELECT * FROM TWIN"),
            std::vector<std::string>());
  EXPECT_EQ(DbLookFromOutside(kPath, "SELECT COUNT(*) FROM TWIN"), std::vector<std::string>{"3"});
}

// Blobs are stored in chunks. The writer binds the chunk and its number once and runs for each chunk; the
// reader gets a cursor with bound inputs and joins the chunks, with a buffer or without one.
TEST_F(CallSequences, ABlobComesBackFromItsChunks) {
  std::string blob;
  for (int i = 0; i < 10000; ++i) blob += static_cast<char>(i * 7);
  constexpr uint32_t kChunk = 4096;

  DbCursor insert;
  ASSERT_EQ(insert.Open(nullptr, u"INSERT INTO BLOBS VALUES(:1,:11,:10)"), 0u);
  ASSERT_EQ(insert.Bind(u":1", u"PHOTO"), 0u);
  char16_t number[] = u"0";
  ASSERT_EQ(insert.Bind(u"11", number, kFldNumber), 0u);
  for (uint32_t at = 0; at < blob.size(); at += kChunk, ++number[0]) {
    uint32_t size = std::min(kChunk, static_cast<uint32_t>(blob.size()) - at);
    ASSERT_EQ(DbBindF(insert, u"10", kFldRaw, blob.data() + at, size), 0u);
    ASSERT_EQ(DbExecF(insert), 0u);
  }

  for (bool with_buffer : {true, false}) {
    DbCursor select;
    ASSERT_EQ(select.Open(nullptr, u"SELECT DATA,SEQNO FROM BLOBS WHERE NAME=:1 ORDER BY SEQNO"), 0u);
    ASSERT_EQ(select.Bind(u":1", u"PHOTO     "), 0u);
    std::array<char, kChunk> chunk;
    uint32_t size = 0;
    if (with_buffer) {
      ASSERT_EQ(DbDefineF(select, 1, chunk.data(), kChunk, &size, kFldRaw, nullptr), 0u);
    }
    DbText<12> place;
    ASSERT_EQ(select.Define(2, place, kFldNumber), 0u);
    ASSERT_EQ(DbExecF(select), 0u);
    std::string joined;
    while (DbFetchF(select) == 0) {
      const void* bytes = with_buffer ? chunk.data() : DbColBytesP(select, 1, &size);
      joined.append(static_cast<const char*>(bytes), size);
    }
    EXPECT_EQ(place.Trimmed(), u"2");
    EXPECT_TRUE(joined == blob) << with_buffer;
  }
}

// A long list that is half read keeps its former rows when its reader writes, and still tells of the error at
// its end.
TEST_F(CallSequences, ALongListSurvivesTheWritesOfItsReader) {
  ASSERT_EQ(Run(u"WITH RECURSIVE N(I) AS (SELECT 10 UNION ALL SELECT I+1 FROM N WHERE I<5000)"
                u" INSERT INTO T SELECT I,'n'||I%1000,I*0.5,NULL FROM N"),
            0u);
  DbCursor list;
  DbText<12> id, quantity;
  // The last row cannot be computed.
  ASSERT_EQ(list.Open(nullptr,
                      u"SELECT ID,QTY,CASE WHEN ID=5000 THEN ABS(-9223372036854775808) END"
                      u" FROM T WHERE ID>=10 ORDER BY ID"),
            0u);
  ASSERT_EQ(list.Define(1, id, kFldNumber), 0u);
  ASSERT_EQ(list.Define(2, quantity, kFldDecimal), 0u);
  ResultCode result;
  int rows = 0;
  for (; (result = DbFetchF(list)) == 0; ++rows) {
    if (rows == 100) {
      ASSERT_EQ(Run(u"UPDATE T SET QTY=0"), 0u);
    }
    ASSERT_EQ(id.Trimmed(), platform::Utf16(std::to_string(rows + 10)));
    ASSERT_NE(quantity.Trimmed(), u"0");
  }
  EXPECT_EQ(rows, 4990);
  EXPECT_EQ(result, 27u);
  EXPECT_EQ(DbFetchF(list), 30u);
  EXPECT_TRUE(DbConnIsWorkB(nullptr));
}

}  // namespace
}  // namespace siblings
