// Columns that a person types into while somebody else changes them, in all forms that a database gives them.
#include "tests/rowsets/with_trees.h"
#include "zqkrnl/kxerror.h"

namespace {

using testing::ElementsAre;

struct TypedColumn {
  const char16_t* name;
  uint32_t type;
  const char16_t *on_file, *on_server;  // SQL types
  const char16_t* typed[4];
  const char* others;
};
const TypedColumn kColumns[] = {
    {u"PLAIN", kFldAlphanumeric, u"VARCHAR(10)", u"VARCHAR(10)", {u"a", u"b", u"c", u"d"}, "'x'"},
    {u"PADDED", kFldAlphanumeric, u"CHAR(10)", u"CHAR(10)", {u"a", u"b", u"c", u"d"}, "'x'"},
    {u"INEXACT", kFldDecimal, u"REAL", u"REAL", {u"0.1", u"0.7", u"1.1", u"0.3"}, "5.5"},
    {u"EXACT", kFldDecimal, u"NUMERIC(8,2)", u"NUMERIC(8,4)", {u"0.1", u"12", u"1.5", u"3"}, "5.5"},
    {u"DAY",
     kFldDate,
     u"DATE",
     u"TIMESTAMP",
     {u"2024/05/07", u"2024/05/08", u"2024/05/09", u"2024/05/10"},
     "'2024-06-01'"},
    {u"TREE", kFldAlphanumeric, u"TEXT", u"JSONB", {u"{\"a\":1}", u"{\"a\":2}", u"[1,2]", u"[1,3]"}, "'[7]'"},
    {u"CODE", kFldAlphanumeric, u"TEXT", u"TEXT", {u"a", u"b", u"c", u"d"}, "'x'"},  // a trigger writes
                                                                                     // capitals
};

class OthersChanges : public WithTrees {
 protected:
  void SetUp() override {
    StartOrders();
    for (const TypedColumn& column : kColumns) {
      const std::u16string text = std::u16string(u"ALTER TABLE ORDERS ADD ") + column.name + u" " +
                                  (server::IsInUse() ? column.on_server : column.on_file);
      ASSERT_EQ(Run(text.c_str()), kSuccess);
      AddField({.group = u"ORD",
                .name = column.name,
                .type = column.type,
                .size = 12,
                .decimals = 2u,
                .table = u"ORDERS"});
    }
    const char16_t* const on_file[] = {
        u"CREATE TRIGGER CAPITALS AFTER UPDATE OF CODE ON ORDERS BEGIN "
        u"UPDATE ORDERS SET CODE=UPPER(CODE) WHERE ORDNO=NEW.ORDNO AND CODE<>UPPER(CODE); END"};
    const char16_t* const on_server[] = {
        u"CREATE FUNCTION CAPITALS() RETURNS TRIGGER LANGUAGE plpgsql AS "
        u"'BEGIN NEW.CODE=UPPER(NEW.CODE); RETURN NEW; END'",
        u"CREATE TRIGGER CAPITALS BEFORE UPDATE ON ORDERS FOR EACH ROW EXECUTE FUNCTION CAPITALS()"};
    for (const char16_t* text : server::IsInUse() ? std::span<const char16_t* const>(on_server) : on_file)
      ASSERT_EQ(Run(text), kSuccess);
    ASSERT_EQ(CardDefBuildSqlCmdF(card_, false), kSuccess);
    ASSERT_EQ(DbConnCommitF(connection_), kSuccess);
    order_ = ReadOrder(u"1");
  }
  void TypeAll(size_t which) {
    ASSERT_EQ(GinstSelGInstF(CardInstGetRootGInstH(order_)), kSuccess);
    for (const TypedColumn& column : kColumns) {
      Type(u"ORD", column.name, column.typed[which]);
      Field(u"ORD", column.name)->stored.Type();
    }
  }
  ResultCode Save() {
    const ResultCode result = CardInstUpdateCardToDbF(order_, false);
    (result ? DbConnRollbackF : DbConnCommitF)(connection_);
    return result;
  }

  _CardInstS* order_ = nullptr;
};

TEST_ON_BOTH(OthersChanges, AreToldOnceAndNobodyElseIsSuspected) {
  for (size_t which : {0, 1}) {
    TypeAll(which);
    EXPECT_EQ(Save(), kSuccess) << platform::Utf8(PrgGetErrorListH()->GetErrorH(0)->GetMsgStr());
  }
  ASSERT_EQ(ReadByKey(order_, u"1"), kSuccess);
  TypeAll(2);
  EXPECT_EQ(Save(), kSuccess);

  for (const TypedColumn& column : kColumns) {
    SCOPED_TRACE(platform::Utf8(column.name));
    const std::u16string change = std::u16string(u"UPDATE ORDERS SET ") + column.name + u"=" +
                                  platform::Utf16(column.others) + u" WHERE ORDNO=1";
    ASSERT_EQ(Run(change.c_str()) | DbConnCommitF(connection_), kSuccess);
    TypeAll(3);
    EXPECT_EQ(Save(), kProgrammerRefused);
    EXPECT_THAT(platform::Utf8(PrgGetErrorListH()->GetErrorH(0)->GetMsgStr()),
                testing::StartsWith("Somebody else has changed \"" + platform::Utf8(column.name) + "\" "));
    EXPECT_EQ(Save(), kSuccess);
    ASSERT_EQ(ReadByKey(order_, u"1"), kSuccess);
  }
}

TEST_ON_BOTH(OthersChanges, AreToldOfALineThatWasWrittenBeforeAnotherWasRefused) {
  _GrpInstS* lines = LinesOf(order_);
  for (const uint32_t line : {1u, 2u}) {
    Edit(lines, line, u"mine");
    Field(u"LINE", u"ITEM")->stored.Type();
  }
  on_event_ = [&](uint32_t event, void* instance, void*) {
    const bool is_second = instance == lines && GinstGetCurLineU(lines) == 2;
    return event == kEventBeforeRowUpdate && is_second ? kProgrammerRefused : kSuccess;
  };
  ASSERT_EQ(Save(), kProgrammerRefused);
  on_event_ = nullptr;
  ASSERT_EQ(Run(u"UPDATE LINES SET ITEM='theirs' WHERE ORDNO=1 AND POS=1") | DbConnCommitF(connection_),
            kSuccess);
  EXPECT_EQ(Save(), kProgrammerRefused);
  EXPECT_THAT(platform::Utf8(PrgGetErrorListH()->GetErrorH(0)->GetMsgStr()), testing::HasSubstr("theirs"));
  EXPECT_EQ(Save(), kSuccess);
}

TEST_ON_BOTH(OthersChanges, OfAChoiceAreToldAsTheScreenShowsThem) {
  ASSERT_EQ(Run(u"ALTER TABLE ORDERS ADD KIND VARCHAR(3)") | DbConnCommitF(connection_), kSuccess);
  AddField({.group = u"ORD",
            .name = u"KIND",
            .type = kFldAlphanumericChoice,
            .size = 3,
            .table = u"ORDERS",
            .choices = u"ap=A:Apple,b=B:Bear"});
  ASSERT_EQ(CardDefBuildSqlCmdF(card_, false), kSuccess);
  // The last one is new, and not in the list yet.
  for (const auto& [others, shown] : {std::pair(u"ap", "A"), {u"zz", "zz"}}) {
    order_ = ReadOrder(u"1");
    ASSERT_EQ(GinstSelGInstF(CardInstGetRootGInstH(order_)), kSuccess);
    Type(u"ORD", u"KIND", u"");
    Field(u"ORD", u"KIND")->stored.Type();
    const std::u16string change = std::u16string(u"UPDATE ORDERS SET KIND='") + others + u"' WHERE ORDNO=1";
    ASSERT_EQ(Run(change.c_str()) | DbConnCommitF(connection_), kSuccess);
    EXPECT_EQ(Save(), kProgrammerRefused);
    EXPECT_THAT(platform::Utf8(PrgGetErrorListH()->GetErrorH(0)->GetMsgStr()),
                testing::HasSubstr(std::string("Their value: ") + shown + ". "));
  }
  boxes_.Take();
}

// A server does not lock the rows of a view for the one who asks.
TEST_ON_BOTH(OthersChanges, OfAViewAreToldToo) {
  const std::u16string change = u"UPDATE ALL_ORDERS SET PLAIN=NEW.PLAIN WHERE ORDNO=OLD.ORDNO;";
  std::vector<std::u16string> texts = {u"ALTER TABLE ORDERS RENAME TO ALL_ORDERS",
                                       u"CREATE VIEW ORDERS AS SELECT DISTINCT * FROM ALL_ORDERS"};
  const std::u16string trigger = u"CREATE TRIGGER W INSTEAD OF UPDATE ON ORDERS FOR EACH ROW ";
  if (server::IsInUse()) {
    texts.push_back(u"CREATE FUNCTION W() RETURNS TRIGGER LANGUAGE plpgsql AS 'BEGIN " + change +
                    u" RETURN NEW; END'");
    texts.push_back(trigger + u"EXECUTE FUNCTION W()");
  } else {
    texts.push_back(trigger + u"BEGIN " + change + u" END");
  }
  for (const std::u16string& text : texts) ASSERT_EQ(Run(text.c_str()), kSuccess);
  ASSERT_EQ(DbConnCommitF(connection_), kSuccess);
  ASSERT_EQ(ReadByKey(order_, u"1"), kSuccess);
  const auto type = [](const char16_t* text) {
    Type(u"ORD", u"PLAIN", text);
    Field(u"ORD", u"PLAIN")->stored.Type();
  };
  type(u"a");
  EXPECT_EQ(Save(), kSuccess);
  ASSERT_EQ(Run(u"UPDATE ALL_ORDERS SET PLAIN='x'") | DbConnCommitF(connection_), kSuccess);
  type(u"b");
  EXPECT_EQ(Save(), kProgrammerRefused);
  EXPECT_EQ(Save(), kSuccess);
  EXPECT_THAT(Rows("SELECT PLAIN FROM ALL_ORDERS WHERE ORDNO=1"), ElementsAre("b"));
}

// A user who waits in vain must not save, since his values were compared with the row as it was before.
TEST_F(OthersChanges, ThatAreNotCommittedYetLetNobodySave) {
  _DbConnectS* other = Connect(u"OTHER", u"TIMEOUT=100", kPath);
  ASSERT_EQ(Run(u"UPDATE ORDERS SET PLAIN='x' WHERE ORDNO=1", other), kSuccess);
  Type(u"ORD", u"PLAIN", u"a");
  Field(u"ORD", u"PLAIN")->stored.Type();
  siblings::DbTest().logs_calls = true;
  EXPECT_EQ(Save(), kSqlExecuteError);
  EXPECT_THAT(TakeWrites(), testing::IsEmpty());
  ASSERT_EQ(DbConnCommitF(other), kSuccess);
  EXPECT_EQ(Save(), kProgrammerRefused);
  EXPECT_EQ(Save(), kSuccess);
}

}  // namespace
