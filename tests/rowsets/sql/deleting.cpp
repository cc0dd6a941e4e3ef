#include <random>

#include "rowsets/cards/card.h"
#include "rowsets/sql/conditions.h"
#include "siblings/scripts.h"
#include "tests/rowsets/with_trees.h"
#include "tests/support/database_witness.h"

namespace {

using testing::ElementsAre;

class DeletingRows : public WithTrees {
 protected:
  Lines Counts() {
    return Rows(
        "SELECT (SELECT COUNT(*) FROM ORDERS),(SELECT COUNT(*) FROM BILLS),(SELECT COUNT(*) FROM LINES),"
        "(SELECT COUNT(*) FROM SHIPMENTS),(SELECT COUNT(*) FROM NOTES)");
  }
};

TEST(KeyLevels, AreCutFromTheEndAndNeverTheFirstCondition) {
  const std::u16string_view text = u"DELETE FROM T where A=:A.X and B=:B.X AND C=:b.Y AND D=:D.X";
  const std::tuple<std::u16string_view, uint32_t, std::u16string_view> cases[] = {
      {text, 0, text},
      {text, 1, u"DELETE FROM T where A=:A.X and B=:B.X AND C=:b.Y"},
      {text, 2, u"DELETE FROM T where A=:A.X"},
      {text, 9, u"DELETE FROM T where A=:A.X"},
      {u"D WHERE A=:A.X AND B=:A.Y", 1, u"D WHERE A=:A.X"},
      {u"D WHERE A=:A AND B=:B AND C=:C", 1, u"D WHERE A=:A AND B=:B"},
      {u"D WHERE A=:A.X AND B=1", 1, u"D WHERE A=:A.X AND B=1"},
      {u"D WHERE A=:A.X AND (B=:B.X AND C=' AND :C.X')", 1, u"D WHERE A=:A.X"},
      {u"D WHERE A=:A.X OR Z=1 AND B=:B.X", 1, u"D WHERE A=:A.X OR Z=1 AND B=:B.X"}};
  for (const auto& [given, levels, cut] : cases)
    EXPECT_EQ(platform::Utf8(rowsets::WithoutKeyLevels(given, levels)), platform::Utf8(cut));
}

TEST_ON_BOTH(DeletingRows, ByStatementReadsNothingAndGoesDeepestFirst) {
  StartOrders();
  _CardInstS* order = ReadOrder(u"1");
  ReadOrder(u"2");  // the key of order 2 is in the fields now
  siblings::DbTest().logs_calls = true;
  uint32_t answer;
  ASSERT_EQ(CardInstDeleteCardFromDbF(order, &answer, false), kSuccess);
  Lines expected;
  for (const char* table : {"BILLS", "SHIPMENTS", "NOTES", "LINES", "ORDERS"})
    expected.push_back("DELETE FROM " + std::string(table) + " WHERE ORDNO=:ORD.NO");
  EXPECT_EQ(TakeWrites(), expected);
  EXPECT_THAT(Counts(), ElementsAre("1|1|1|1|1"));
  EXPECT_THAT(Rows("SELECT NAME FROM ORDERS"), ElementsAre("Tom"));
}

TEST_F(DeletingRows, LineByLineMissesNoRowThatWasNotRead) {
  CardDefSetDeleteOptimizationF(card_, kDeleteLineByLine);
  CardGrpSetMaxLinesToReadF(ship_, 1);
  StartOrders();
  _CardInstS* order = ReadOrder(u"1");
  on_event_ = [](uint32_t event, void*, void*) { return event == kEventBeforeDelayedRead; };
  ResultCode status;
  ASSERT_EQ(GinstDeleteCardF(CardInstGetRootGInstH(order), &status, false), kSuccess);
  EXPECT_EQ(status, kSuccess);
  EXPECT_THAT(Counts(), ElementsAre("1|1|1|1|1"));
}

TEST_F(DeletingRows, LineByLineLetsNewLinesPassWhoseKeyIsStillEmpty) {
  CardDefSetDeleteOptimizationF(card_, kDeleteLineByLine);
  StartOrders();
  _CardInstS* order = ReadOrder(u"1");
  ASSERT_EQ(GinstAppendEmptyLineF(LinesOf(order), kLineInserted), kSuccess);
  uint32_t answer;
  EXPECT_EQ(CardInstDeleteCardFromDbF(order, &answer, false), kSuccess);
  EXPECT_THAT(Counts(), ElementsAre("1|1|1|1|1"));
}

TEST_F(DeletingRows, AnOwnTextThatCannotBeCutGoesLineByLine) {
  StartOrders();
  for (const char16_t* text : {u"DELETE FROM NOTES WHERE SEQ>0 AND TEXT=:NOTE.TEXT",
                               u"DELETE FROM NOTES WHERE ORDNO=:ORD.NO AND TEXT=:NOTE.TEXT",
                               u"DELETE FROM NOTES WHERE TEXT=:NOTE.TEXT AND POS=:LINE.POS"}) {
    CardGrpSetSqlCmdF(note_, kSqlCmdDelete, nullptr, nullptr, nullptr, text);
    _CardInstS* order = ReadOrder(u"1");
    Delete(LinesOf(order), 1);
    ASSERT_EQ(CardInstUpdateCardToDbF(order, false), kSuccess);
    EXPECT_EQ(Ask(u"SELECT GROUP_CONCAT(TEXT) FROM NOTES"), u"black,urgent,fragile");
    EXPECT_EQ(Describe(LinesOf(order)), "ink (6 | 7) (?)");
    EXPECT_EQ(Value(u"LINE", u"ITEM"), "ink");
    DbConnRollbackF(connection_);
    CardInstDelCardInstF(order);
    EXPECT_EQ(KXGrp::FindGrpPo(u"NOTE")->GetGInstCountU(), 0u);
  }
}

TEST_F(DeletingRows, TheOnlyLineLeavesBlankFieldsAndItsValuesGoToTheHandler) {
  StartOrders();
  _CardInstS* order = ReadOrder(u"2");
  Delete(LinesOf(order), 1);
  std::u16string whole;
  on_event_ = [&](uint32_t event, void*, void* values) {
    if (event == kEventBeforeRowDelete) whole.assign(static_cast<char16_t*>(values), 15);
    return 0;
  };
  ASSERT_EQ(CardInstUpdateCardToDbF(order, false), kSuccess);
  EXPECT_THAT(platform::Utf8(whole), testing::HasSubstr("cup"));
  EXPECT_EQ(Value(u"LINE", u"ITEM"), "");
  EXPECT_THAT(Counts(), ElementsAre("2|2|2|3|3"));
}

// Their tables hold the key of the line, but not that of the order.
TEST_ON_BOTH(DeletingRows, NothingGoesWithALineThatSomebodyHasGivenAnotherMaster) {
  StartOrders();
  connection_ = Connect(u"IMPATIENT", u"TIMEOUT=100");
  DbSetDataConnV(connection_);
  DbSetVltConnV(connection_);
  _DbConnectS* other = Connect(u"OTHER");
  ASSERT_EQ(Run(u"CREATE TABLE SAMPLES(ID INTEGER PRIMARY KEY, ORDNO INTEGER REFERENCES ORDERS,"
                u" LABEL VARCHAR(10))") |
                Run(u"CREATE TABLE RESULTS(NO INTEGER PRIMARY KEY, ID INTEGER REFERENCES SAMPLES,"
                    u" VALUE VARCHAR(10))"),
            kSuccess);
  AddGroup(u"SAMPLE", u"SAMPLES", u"ID", u"ID", u"LABEL");
  AddGroup(u"RESULT", u"RESULTS", u"NO", u"NO", u"VALUE");
  const uint32_t in_place = kBound | kGinstKeepsDeletedLines;
  const struct {
    bool whole_order;
    uint32_t optimization;
    NewCardGroup sample, result;
    uint32_t most_samples = 0;  // that are read before the order is deleted
  } kWays[] = {
      {false, kDeleteLineByLine, {.group = u"SAMPLE", .options = in_place}, {u"RESULT"}},
      {false, kDeleteLeavesByStatement, {.group = u"SAMPLE", .options = in_place}, {u"RESULT"}},
      {false, kDeleteLineByLine, {u"SAMPLE"}, {u"RESULT"}},
      {true, kDeleteLineByLine, {u"SAMPLE"}, {u"RESULT"}},
      {true, kDeleteLeavesByStatement, {u"SAMPLE"}, {u"RESULT"}},
      {true, kDeleteLineByLine, {u"SAMPLE"}, {.group = u"RESULT", .delayed = true}},
      {true, kDeleteLineByLine, {u"SAMPLE", kVerticalInstance}, {u"RESULT"}},
      {true, kDeleteLineByLine, {u"SAMPLE"}, {u"RESULT"}, 1},
  };
  for (const auto& way : kWays) {
    const std::u16string name = Number(&way - kWays);
    SCOPED_TRACE(platform::Utf8(name));
    _CardDefS* card = AddCard(name.c_str(), way.optimization);
    _CardGrpS* root = AddCardGroup(card, nullptr, {u"ORD", kVerticalInstance});
    NewCardGroup sample = way.sample;
    sample.key_broken = true;
    _CardGrpS* samples = AddCardGroup(card, root, sample);
    CardGrpSetMaxLinesToReadF(samples, way.most_samples);
    AddCardGroup(card, samples, way.result);
    ASSERT_EQ(CardDefBuildSqlCmdF(card, false), kSuccess);
    ASSERT_EQ(Run(u"INSERT INTO ORDERS VALUES(3,'Max')") |
                  Run(u"INSERT INTO SAMPLES VALUES(1,3,'blood'),(2,3,'skin')") |
                  Run(u"INSERT INTO RESULTS VALUES(1,1,'good')") | DbConnCommitF(connection_),
              kSuccess);
    _CardInstS* order = CardInstCreateH(card);
    ASSERT_EQ(ReadByKey(order, u"3"), kSuccess);
    if (!way.whole_order) Delete(Child(CardInstGetRootGInstH(order), samples), 1);
    const auto save = [&] {
      uint32_t answer = 0;
      const ResultCode result = way.whole_order ? CardInstDeleteCardFromDbF(order, &answer, false)
                                                : CardInstUpdateCardToDbF(order, false);
      return result ? result : answer;
    };
    // Nothing is deleted as long as it isn't known whether the line stays.
    ASSERT_EQ(Run(u"UPDATE SAMPLES SET ORDNO=2", other), kSuccess);
    siblings::DbTest().logs_calls = true;
    EXPECT_EQ(save(), kSqlExecuteError);
    EXPECT_THAT(TakeWrites(), ElementsAre());
    siblings::DbTest().logs_calls = false;
    ASSERT_EQ(DbConnRollbackF(connection_) | DbConnCommitF(other), kSuccess);
    EXPECT_EQ(save(), kSuccess);
    EXPECT_THAT(Rows("SELECT ORDNO,VALUE FROM SAMPLES JOIN RESULTS USING(ID)"), ElementsAre("2|good"));
    ASSERT_EQ(Run(u"DELETE FROM RESULTS") | Run(u"DELETE FROM SAMPLES") |
                  Run(u"DELETE FROM ORDERS WHERE ORDNO=3") | DbConnCommitF(connection_),
              kSuccess);
    CardInstDelCardInstF(order);
  }
}

// The tree has four levels, each with a key of its own and no foreign keys.
TEST_ON_BOTH(DeletingRows, WhatOthersHaveAddedMeanwhileGoesWithItsMaster) {
  StartOrders();
  _DbConnectS* other = Connect(u"OTHER");
  ASSERT_EQ(Run(u"CREATE TABLE SAMPLES(ID INTEGER PRIMARY KEY, ORDNO INTEGER, LABEL VARCHAR(10))") |
                Run(u"CREATE TABLE RESULTS(NO INTEGER PRIMARY KEY, ID INTEGER, VALUE VARCHAR(10))") |
                Run(u"CREATE TABLE REMARKS(SEQ INTEGER PRIMARY KEY, NO INTEGER, WORDS VARCHAR(10))") |
                DbConnCommitF(connection_),
            kSuccess);
  AddGroup(u"SAMPLE", u"SAMPLES", u"ID", u"ID", u"LABEL");
  AddGroup(u"RESULT", u"RESULTS", u"NO", u"NO", u"VALUE");
  AddGroup(u"REMARK", u"REMARKS", u"SEQ", u"SEQ", u"WORDS");
  const struct {
    bool whole_order;
    uint32_t optimization;
    const char *samples, *results, *remarks;  // that are left
    int events;                               // before the deletion of a line
  } kWays[] = {{true, kDeleteLineByLine, "", "", "", 10},
               {true, kDeleteLeavesByStatement, "", "", "", 6},
               {false, kDeleteLineByLine, "2", "3", "4", 6},
               {false, kDeleteLeavesByStatement, "2", "3", "4", 3}};
  for (const auto& way : kWays) {
    const std::u16string name = Number(&way - kWays);
    SCOPED_TRACE(platform::Utf8(name));
    _CardDefS* card = AddCard(name.c_str(), way.optimization);
    _CardGrpS* root = AddCardGroup(card, nullptr, {u"ORD", kVerticalInstance});
    _CardGrpS* samples = AddCardGroup(card, root, {.group = u"SAMPLE", .key_broken = true});
    AddCardGroup(card, AddCardGroup(card, samples, {.group = u"RESULT", .key_broken = true}), {u"REMARK"});
    ASSERT_EQ(CardDefBuildSqlCmdF(card, false), kSuccess);
    ASSERT_EQ(Run(u"INSERT INTO ORDERS VALUES(3,'Max')") | Run(u"INSERT INTO SAMPLES VALUES(1,3,'blood')") |
                  Run(u"INSERT INTO RESULTS VALUES(1,1,'good')") |
                  Run(u"INSERT INTO REMARKS VALUES(1,1,'at last')") | DbConnCommitF(connection_),
              kSuccess);
    _CardInstS* order = CardInstCreateH(card);
    ASSERT_EQ(ReadByKey(order, u"3"), kSuccess);
    ASSERT_EQ(Run(u"INSERT INTO SAMPLES VALUES(2,3,'skin')", other) |
                  Run(u"INSERT INTO RESULTS VALUES(2,1,'bad'),(3,2,'bad')", other) |
                  Run(u"INSERT INTO REMARKS VALUES(2,1,'no'),(3,2,'no'),(4,3,'no')", other) |
                  DbConnCommitF(other),
              kSuccess);
    if (!way.whole_order) Delete(Child(CardInstGetRootGInstH(order), samples), 1);
    int events = 0;
    on_event_ = [&](uint32_t event, void*, void*) {
      events += event == kEventBeforeRowDelete;
      return 0;
    };
    uint32_t answer = 0;
    EXPECT_EQ(way.whole_order ? CardInstDeleteCardFromDbF(order, &answer, false)
                              : CardInstUpdateCardToDbF(order, false),
              kSuccess);
    on_event_ = nullptr;
    EXPECT_EQ(answer, 0u);
    EXPECT_EQ(events, way.events);
    const auto left = [&](const char* rows) { return Lines(*rows ? 1 : 0, rows); };
    EXPECT_EQ(Rows("SELECT ID FROM SAMPLES"), left(way.samples));
    EXPECT_EQ(Rows("SELECT NO FROM RESULTS"), left(way.results));
    EXPECT_EQ(Rows("SELECT SEQ FROM REMARKS"), left(way.remarks));
    ASSERT_EQ(Run(u"DELETE FROM REMARKS") | Run(u"DELETE FROM RESULTS") | Run(u"DELETE FROM SAMPLES") |
                  Run(u"DELETE FROM ORDERS WHERE ORDNO=3") | DbConnCommitF(connection_),
              kSuccess);
    CardInstDelCardInstF(order);
  }
}

TEST_ON_BOTH(DeletingRows, NoOtherLineLosesDetailsToAHandlerWhoLooksAtItMeanwhile) {
  StartOrders();
  siblings::SptEnableEventV(kEventFldValueToDb, true);
  _DbConnectS* other = Connect(u"OTHER");
  const uint32_t in_place = kBound | kGinstKeepsDeletedLines;
  const struct {
    uint32_t moment, optimization, options;
  } kWays[] = {{kEventBeforeRowDelete, kDeleteLineByLine, kBound},
               {kEventBeforeRowDelete, kDeleteLineByLine, in_place},
               {kEventFldValueToDb, kDeleteByStatement, kBound}};
  for (const auto& way : kWays) {
    SCOPED_TRACE(&way - kWays);
    CardDefSetDeleteOptimizationF(card_, way.optimization);
    line_->settings.options = way.options;
    _CardInstS* order = ReadOrder(u"1");
    _GrpInstS* lines = LinesOf(order);
    Delete(lines, 2);
    ASSERT_EQ(Run(u"INSERT INTO SHIPMENTS VALUES(1,1,3,'50'),(1,2,3,'60')", other) | DbConnCommitF(other),
              kSuccess);
    on_event_ = [&](uint32_t event, void*, void*) {
      if (event == way.moment) Select(lines, 1);
      return 0;
    };
    EXPECT_EQ(CardInstUpdateCardToDbF(order, false), kSuccess);
    on_event_ = nullptr;
    EXPECT_EQ(Ask(u"SELECT COUNT(*) FROM SHIPMENTS WHERE ORDNO=1 AND POS=1"), u"2");
    EXPECT_EQ(Ask(u"SELECT COUNT(*) FROM NOTES WHERE ORDNO=1 AND POS=1"), u"1");
    EXPECT_EQ(Ask(u"SELECT COUNT(*) FROM SHIPMENTS WHERE ORDNO=1 AND POS=2"), u"0");
    EXPECT_EQ(Ask(u"SELECT COUNT(*) FROM NOTES WHERE ORDNO=1 AND POS=2"), u"0");
    CardInstDelCardInstF(order);
    ASSERT_EQ(DbConnRollbackF(connection_) | Run(u"DELETE FROM SHIPMENTS WHERE SEQ=3", other) |
                  DbConnCommitF(other),
              kSuccess);
  }
}

TEST_F(DeletingRows, AHandlerMayDeleteTheLastLineTogetherWithAnother) {
  StartOrders();
  CardGrpSetSqlCmdF(note_, kSqlCmdDelete, nullptr, nullptr, nullptr,  // line by line, with events
                    u"DELETE FROM NOTES WHERE SEQ=:NOTE.SEQ AND ORDNO=:ORD.NO AND POS=:LINE.POS");
  for (const auto& [of_detail, all_at_once] : {std::pair{false, false}, {true, false}, {true, true}}) {
    _CardInstS* order = ReadOrder(u"1");
    _GrpInstS* lines = LinesOf(order);
    Delete(lines, 2);
    on_event_ = [&, of_detail, all_at_once](uint32_t event, void* object, void*) {
      const bool is_due = event == kEventBeforeRowDelete && (object != lines) == of_detail;
      if (!is_due || GinstGetNbOfLineU(lines) == 0) return 0;
      all_at_once ? void(GinstDelAllLineF(lines, kDeleteLinesForDb)) : Delete(lines, 1);
      return 0;
    };
    EXPECT_EQ(CardInstUpdateCardToDbF(order, false), kSuccess);
    on_event_ = nullptr;
    EXPECT_EQ(Ask(u"SELECT GROUP_CONCAT(ITEM) FROM LINES"), u"cup");
    EXPECT_EQ(Ask(u"SELECT GROUP_CONCAT(TEXT) FROM NOTES"), u"fragile");
    EXPECT_EQ(DbConnRollbackF(connection_), kSuccess);
    CardInstDelCardInstF(order);
  }
}

// Random trees in two sets of tables: T0, T1 ... for the card, and C0, C1 ... whose foreign keys cascade.
class RandomTrees : public WithTrees {
 protected:
  struct Node {
    int father;
    bool is_record, key_broken;
    std::vector<std::string> inherited, key;  // columns; the second includes the first
    _CardGrpS* card_group = nullptr;
  };

  static std::string Join(const std::vector<std::string>& words) {
    std::string all;
    for (const std::string& word : words) all += (all.empty() ? "" : ",") + word;
    return all;
  }
  std::string Name(const char* prefix, size_t node) const {
    return prefix + std::to_string(round_) + "_" + std::to_string(node);
  }
  bool Chance(uint32_t one_in) { return random_() % one_in == 0; }
  void Do(const std::string& sql) { ASSERT_EQ(Run(platform::Utf16(sql).c_str()), kSuccess) << sql; }

  // The own key of a list is unique in its table, so that it can stand for a broken one.
  void AddNode(_CardDefS* card) {
    const size_t n = nodes_.size();
    Node node = {n ? static_cast<int>(random_() % n) : -1, n > 0 && Chance(3), false, {}, {}};
    node.key_broken = n > 0 && !node.is_record && Chance(5);
    if (n > 0) {
      const Node& father = nodes_[node.father];
      node.inherited = father.key_broken ? Lines{father.key.back()} : father.key;
    }
    node.key = node.inherited;
    if (!node.is_record) node.key.push_back("K" + std::to_string(n));
    const std::u16string group = platform::Utf16(Name("G", n)), table = platform::Utf16(Name("T", n));
    const std::u16string column = platform::Utf16(node.key.back());
    AddGroup(group.c_str(), table.c_str(), node.is_record && Chance(2) ? nullptr : u"K", column.c_str(),
             u"V");
    node.card_group = AddCardGroup(card, n ? nodes_[node.father].card_group : nullptr,
                                   {group.c_str(), node.is_record ? kVerticalInstance : kHorizontalInstance,
                                    n > 0 && Chance(3), node.key_broken});
    nodes_.push_back(node);
    AddTables(n);
  }

  void AddTables(size_t n) {
    const Node& node = nodes_[n];
    const std::string from = Join(node.inherited);
    for (const char* set : {"T", "C"}) {
      std::string sql = "CREATE TABLE " + Name(set, n) + "(";
      for (const std::string& column : node.key) sql += column + " INTEGER,";
      sql += "V VARCHAR(10),UNIQUE(" + Join(node.key) + ")" +
             (node.is_record ? "" : ",UNIQUE(" + node.key.back() + ")");
      if (n > 0) {
        sql += ",FOREIGN KEY(" + from + ") REFERENCES " + Name(set, node.father) + "(" + from + ")" +
               (*set == 'C' ? " ON DELETE CASCADE" : "");
      }
      Do(sql + ")");
    }
    Do("INSERT INTO " + Name("T", n) + " SELECT " + (n ? from + "," : "") +
       (node.is_record ? "" : "ROW_NUMBER() OVER (),") + "'v' FROM " +
       (n ? Name("T", node.father) + "," : "") +
       (node.is_record ? "(SELECT 1)" : "(SELECT 1 UNION SELECT 2)"));
    Do("INSERT INTO " + Name("C", n) + " SELECT * FROM " + Name("T", n));
  }

  // Adds rows as others do while the tree is shown: another line for each master, and records for new
  // masters.
  void AddRows(size_t n) {
    const Node& node = nodes_[n];
    const std::string table = Name("T", n), from = Join(node.inherited);
    const std::string number =
        "(SELECT MAX(" + node.key.back() + ") FROM " + table + ")+ROW_NUMBER() OVER (),";
    Do("INSERT OR IGNORE INTO " + table + " SELECT " + from + "," + (node.is_record ? "" : number) +
       "'v' FROM " + Name("T", node.father));
    Do("INSERT OR IGNORE INTO " + Name("C", n) + " SELECT * FROM " + table);
  }

  // Deletes some line on a random way down.
  void DeleteSomewhere(_GrpInstS* instance) {
    const auto n = static_cast<size_t>(std::ranges::find(nodes_, instance->card_group, &Node::card_group) -
                                       nodes_.begin());
    if (instance->IsHorizontal()) {
      if (instance->line_count == 0) return;
      Select(instance, 1 + static_cast<uint32_t>(random_() % instance->line_count));
      if (GinstGetLineStateU(instance) == kLineDeleted) return;
      if (instance->child_count == 0 || Chance(3)) {
        Do("DELETE FROM " + Name("C", n) + " WHERE " + nodes_[n].key.back() + "=" +
           Value(instance->GroupName(), u"K"));
        ASSERT_EQ(GinstDelLineF(instance), kSuccess);
        return;
      }
    }
    if (instance->child_count > 0)
      DeleteSomewhere(GinstGetChildGInstH(instance, static_cast<uint32_t>(random_() % instance->child_count),
                                          0, true, true));
  }

  std::mt19937 random_{7};
  int round_ = 0;
  std::vector<Node> nodes_;
};

TEST_F(RandomTrees, LoseTheSameRowsAsCascadingForeignKeys) {
  Start("CREATE TABLE UNUSED(X)");
  for (; round_ < 150 && !HasFailure(); ++round_) {
    nodes_.clear();
    _CardDefS* card = AddCard(platform::Utf16(Name("CARD", 0)).c_str(), static_cast<uint32_t>(round_ % 3));
    for (size_t count = 2 + random_() % 5; count > 0; --count) AddNode(card);
    ASSERT_EQ(CardDefBuildSqlCmdF(card, Chance(2)), kSuccess);
    _CardInstS* tree = CardInstCreateH(card);
    ASSERT_EQ(CardInstReadCardFromDbF(tree, false, true), kSuccess);
    for (size_t n = 1; n < nodes_.size() && round_ % 2; ++n) AddRows(n);
    for (int deletions = 0; deletions < 3; ++deletions) DeleteSomewhere(CardInstGetRootGInstH(tree));
    ASSERT_EQ(CardInstUpdateCardToDbF(tree, true), kSuccess) << round_;
    for (size_t n = 0; n < nodes_.size(); ++n) {
      const auto rows = [&](const char* set) {
        return Ask(
            platform::Utf16("SELECT GROUP_CONCAT(ROWID) FROM " + Name(set, n) + " NOT INDEXED").c_str());
      };
      EXPECT_EQ(rows("T"), rows("C")) << Name("T", n);
    }
    CardInstDelCardInstF(tree);
    DbConnRollbackF(connection_);
  }
}

}  // namespace
