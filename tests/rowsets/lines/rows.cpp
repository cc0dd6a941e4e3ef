// Which row a line is, as far as users would lose one by a wrong answer.
#include "siblings/test_hooks.h"
#include "tests/rowsets/with_trees.h"
#include "zqkrnl/ginstfile.h"
#include "zqkrnl/mem.h"

namespace {

using testing::ElementsAre;

class RowsOfLines : public WithTrees {
 protected:
  static ResultCode Save(_CardInstS* card) { return CardInstUpdateCardToDbF(card, false); }
  std::string Row(const char* query) {
    std::string all;
    for (const std::string& row : Rows(query)) all += (all.empty() ? "" : " ") + row;
    return all;
  }
  // As a draft, or to be saved in another place.
  static _CardInstS* SendAndRead(_CardInstS* card, bool only_modified, bool xml) {
    void* block = nullptr;
    uint32_t size = 0;
    _CardDefS* definition = CardInstGetCardDefH(card);
    EXPECT_EQ(CardInstSaveToBufF(card, &block, false, only_modified, false, xml, nullptr,
                                 kDocInstanceState | kDocLineStates | kDocValueStates, nullptr, nullptr,
                                 nullptr, &size),
              kSuccess);
    CardInstDelCardInstF(card);
    _CardInstS* read = CardInstCreateH(definition);
    EXPECT_EQ(
        CardInstReadFromBufF(read, block, size, false, false, xml,
                             kDocInstanceState | kDocLineStates | kDocValueStates, nullptr, nullptr, nullptr),
        kSuccess);
    MemFreeF(block);
    return read;
  }
  static void Retype(_GrpInstS* lines, const std::string& from, const char16_t* to) {
    const std::u16string group = lines->GroupName(), key = lines->group->GetFirstPrimKeyFldH()->name;
    GinstGetGInstStateU(lines);
    for (uint32_t line = 1; line <= GinstGetNbOfLineExU(lines); ++line) {
      Select(lines, line);
      if (GinstGetThisLineStateU(lines, line) != kLineDeleted && Value(group.c_str(), key.c_str()) == from)
        return Type(group.c_str(), key.c_str(), to);
    }
    FAIL() << from;
  }
};

// ---- Rows that are known by a number of their own, which another row may get when an insertion fails

class NumberedRows : public RowsOfLines {
 protected:
  void SetUp() override {
    Start(R"(
CREATE TABLE JOBS(JOB INTEGER PRIMARY KEY, NAME VARCHAR(10));
CREATE TABLE STEPS(STEP INTEGER PRIMARY KEY, JOB INTEGER NOT NULL REFERENCES JOBS, NAME VARCHAR(10));
CREATE TABLE TOOLS(TOOL INTEGER PRIMARY KEY, STEP INTEGER NOT NULL REFERENCES STEPS,
  NAME VARCHAR(10) CHECK(NAME<>'bad'));
INSERT INTO JOBS VALUES(1,'one'),(2,'two');
INSERT INTO STEPS VALUES(1,1,'cut'),(2,2,'glue');
INSERT INTO TOOLS VALUES(1,1,'saw'),(2,2,'brush');
)");
    _CardGrpS* master = nullptr;
    jobs_ = AddCard(u"Jobs");
    for (const auto& [group, table, key] :
         {std::tuple(u"JOB", u"JOBS", u"JOB"), {u"STEP", u"STEPS", u"STEP"}, {u"TOOL", u"TOOLS", u"TOOL"}}) {
      AddField({.group = group,
                .name = u"ID",
                .type = kFldNumber,
                .size = 5,
                .attributes = kAttrKey | kAttrAutoIncrement,
                .table = table,
                .column = key});
      AddField({.group = group, .name = u"NAME", .table = table});
      master = AddCardGroup(jobs_, master, {.group = group, .key_broken = group == std::u16string(u"STEP")});
    }
    ASSERT_EQ(CardDefBuildSqlCmdF(jobs_, false), kSuccess);
  }
  _CardInstS* ReadAll() {
    _CardInstS* card = CardInstCreateH(jobs_);
    EXPECT_EQ(CardInstReadCardFromDbF(card, false, false), kSuccess);
    return card;
  }
  static _GrpInstS* Below(_GrpInstS* list) { return GinstGetChildGInstH(list, 0, 0, false, false); }
  static void AddStep(_GrpInstS* jobs, const char16_t* step, const char16_t* tool) {
    Append(Below(jobs), u"", step);
    Append(Below(Below(jobs)), u"", tool);
  }

  _CardDefS* jobs_;
};

TEST_F(NumberedRows, OfAStepThatWasRefusedAreNotThoseOfTheNext) {
  _CardInstS* card = ReadAll();
  _GrpInstS* jobs = CardInstGetRootGInstH(card);
  Select(jobs, 1);
  AddStep(jobs, u"drill", u"bad");
  ASSERT_NE(Save(card), kSuccess);
  ASSERT_EQ(DbConnRollbackF(connection_), kSuccess);
  Select(jobs, 2);
  AddStep(jobs, u"paint", u"roller");  // gets the number that the refused one had
  Delete(jobs, 1);
  EXPECT_EQ(Save(card), kSuccess);
  EXPECT_EQ(Row("SELECT NAME FROM TOOLS ORDER BY TOOL"), "brush roller");
}

TEST_F(NumberedRows, OfOthersOutliveTheDeletionOfAStepThatWasNeverSaved) {
  for (uint32_t optimization : {kDeleteByStatement, kDeleteLineByLine}) {
    CardDefSetDeleteOptimizationF(jobs_, optimization);
    _CardInstS* card = ReadAll();
    _GrpInstS* jobs = CardInstGetRootGInstH(card);
    Select(jobs, 1);
    Append(Below(jobs), u"2", u"typo");  // the number of a step of job 2
    Append(Below(Below(jobs)), u"7", u"none");
    uint32_t answer = 0;
    EXPECT_EQ(GinstDeleteCardF(Below(jobs), &answer, false), kSuccess);
    EXPECT_EQ(Row("SELECT NAME FROM TOOLS"), "brush");
    EXPECT_EQ(Row("SELECT NAME FROM STEPS"), "glue");
    CardInstDelCardInstF(card);
  }
}

// A copy of a record gives its details other numbers, which they lose again with it.
class CopiedRows : public NumberedRows {
 protected:
  void SetUp() override {
    NumberedRows::SetUp();
    one_ = AddCard(u"Job");
    _CardGrpS* job = AddCardGroup(one_, nullptr, {u"JOB", kVerticalInstance});
    AddCardGroup(one_, AddCardGroup(one_, job, {.group = u"STEP", .key_broken = true}), {u"TOOL"});
    ASSERT_EQ(CardDefBuildSqlCmdF(one_, false), kSuccess);
  }
  void ReadJob() {
    for (const char16_t* text :
         {u"DELETE FROM TOOLS", u"DELETE FROM STEPS", u"DELETE FROM JOBS",
          u"INSERT INTO JOBS VALUES(1,'one'),(2,'two')", u"INSERT INTO STEPS VALUES(1,1,'cut'),(2,2,'glue')",
          u"INSERT INTO TOOLS VALUES(1,1,'saw'),(2,2,'brush')"})
      ASSERT_EQ(Run(text), kSuccess);
    ASSERT_EQ(DbConnCommitF(connection_), kSuccess);
    copy_ = CardInstCreateH(one_);
    ASSERT_EQ(ReadByKey(copy_, u"1"), kSuccess);
    steps_ = Below(CardInstGetRootGInstH(copy_));
  }
  // The host gives the record its own number back.
  ResultCode SaveOriginal() {
    EXPECT_EQ(GinstSelGInstF(CardInstGetRootGInstH(copy_)), kSuccess);
    Type(u"JOB", u"ID", u"1");
    return Save(copy_);
  }

  _CardDefS* one_ = nullptr;
  _CardInstS* copy_ = nullptr;
  _GrpInstS* steps_ = nullptr;
};

TEST_F(CopiedRows, AreTheFormerOnesAfterACopyThatWasRefusedOrTakenBack) {
  for (const bool is_refused : {true, false}) {
    SCOPED_TRACE(is_refused);
    ReadJob();
    Append(steps_, u"", u"drill");
    Append(Below(steps_), u"", is_refused ? u"bad" : u"bit");
    Select(steps_, 1);
    ASSERT_EQ(CardInstInsertCardToDbF(copy_, false) != kSuccess, is_refused);
    ASSERT_EQ(DbConnRollbackF(connection_), kSuccess);
    Delete(steps_, 2);
    EXPECT_EQ(Describe(steps_), "cut (saw)");
    Edit(steps_, 1, u"file");
    Edit(Below(steps_), 1, u"rasp");
    EXPECT_EQ(SaveOriginal(), kSuccess);
    EXPECT_EQ(Row("SELECT STEP,NAME FROM STEPS"), "1|file 2|glue");
    EXPECT_EQ(Row("SELECT TOOL,STEP,NAME FROM TOOLS"), "1|1|rasp 2|2|brush");
    CardInstDelCardInstF(copy_);
  }
}

// By then a colleague has a row with the number that the copy had.
TEST_F(CopiedRows, ThatAreEditedInACopyWhichIsTakenBackAreThoseOfTheOriginal) {
  constexpr struct {
    void (*edit)(_GrpInstS* steps);
    const char *steps, *tools;
  } kCases[] = {
      {[](_GrpInstS* steps) { Delete(steps, 1); }, "2|glue 3|theirs", "2|2|brush"},
      {[](_GrpInstS* steps) { Retype(steps, "3", u"9"); }, "2|glue 3|theirs 9|cut", "1|9|saw 2|2|brush"},
  };
  for (const uint32_t optimization : {kDeleteByStatement, kDeleteLineByLine}) {
    CardDefSetDeleteOptimizationF(one_, optimization);
    for (const auto& [edit, steps, tools] : kCases) {
      SCOPED_TRACE(std::string(steps) + (optimization == kDeleteByStatement ? ", by statement" : ""));
      ReadJob();
      ASSERT_EQ(CardInstInsertCardToDbF(copy_, false), kSuccess);
      edit(steps_);
      ASSERT_EQ(DbConnRollbackF(connection_), kSuccess);
      ASSERT_EQ(Run(u"INSERT INTO STEPS VALUES(3,2,'theirs')"), kSuccess);
      EXPECT_EQ(SaveOriginal(), kSuccess);
      EXPECT_EQ(Row("SELECT STEP,NAME FROM STEPS"), steps);
      EXPECT_EQ(Row("SELECT TOOL,STEP,NAME FROM TOOLS"), tools);
      CardInstDelCardInstF(copy_);
    }
  }
}

// ---- The card Order

// The host resets nothing, and saves twice.
TEST_F(RowsOfLines, AreNeitherInsertedNorDeletedAgainBeforeTheReset) {
  constexpr struct {
    const char* what;
    void (*edit)(_GrpInstS* lines);
    const char* rows;
  } kCases[] = {
      {"swapped numbers",
       [](_GrpInstS* lines) { Retype(lines, "1", u"9"), Retype(lines, "2", u"1"), Retype(lines, "9", u"2"); },
       "1|ink 2|pen"},
      {"the number of a deleted line",
       [](_GrpInstS* lines) { Delete(lines, 1), Append(lines, u"1", u"nib"); }, "1|nib 2|ink"},
      {"a new line", [](_GrpInstS* lines) { Append(lines, u"3", u"nib"); }, "1|pen 2|ink 3|nib"},
  };
  StartOrders();
  for (const auto& [what, edit, rows] : kCases) {
    for (const char* way : {"as it is", "as a document"}) {
      SCOPED_TRACE(std::string(what) + ", " + way);
      _CardInstS* order = ReadOrder(u"1");
      CardInstSetAutoResetF(order, false);
      edit(LinesOf(order));
      EXPECT_EQ(Save(order), kSuccess);
      if (way == std::string("as a document")) order = SendAndRead(order, false, false);
      EXPECT_EQ(Save(order), kSuccess);
      EXPECT_EQ(Look(kPath, "SELECT 1 FROM ORDERS WHERE ORDNO=1").size(), 1u);
      EXPECT_EQ(Row("SELECT POS,ITEM FROM LINES WHERE ORDNO=1 ORDER BY POS"), rows);
      CardInstDelCardInstF(order);
      for (const char16_t* text :
           {u"DELETE FROM SHIPMENTS", u"DELETE FROM NOTES", u"DELETE FROM LINES WHERE ORDNO=1",
            u"INSERT INTO LINES VALUES(1,1,'pen'),(1,2,'ink')"})
        ASSERT_EQ(Run(text), kSuccess);
    }
  }
}

// The host resets nothing, and a later rollback has nothing to do with what was committed before.
TEST_F(RowsOfLines, OfACommittedSaveOutliveALaterRollbackBeforeTheReset) {
  StartOrders();
  _CardInstS* order = ReadOrder(u"1");
  CardInstSetAutoResetF(order, false);
  Retype(LinesOf(order), "2", u"5");
  Append(LinesOf(order), u"3", u"nib");
  ASSERT_EQ(Save(order) | DbConnCommitF(connection_), kSuccess);
  for (const bool is_own_work : {false, true}) {
    SCOPED_TRACE(is_own_work);
    if (is_own_work) Edit(LinesOf(order), 1, u"quill");
    ASSERT_EQ(is_own_work ? Save(order) : Run(u"UPDATE ORDERS SET NAME=NAME"), kSuccess);
    ASSERT_EQ(DbConnRollbackF(connection_), kSuccess);
    EXPECT_EQ(Save(order), kSuccess);
    EXPECT_EQ(Row("SELECT POS,ITEM FROM LINES WHERE ORDNO=1 ORDER BY POS"),
              is_own_work ? "1|quill 3|nib 5|ink" : "1|pen 3|nib 5|ink");
  }
}

TEST_F(RowsOfLines, ThatAreSavedAloneAreThoseOfTheCurrentLineAlsoBeforeTheReset) {
  StartOrders();
  ASSERT_EQ(CardDefSetDeleteOptimizationF(card_, kDeleteLineByLine), kSuccess);
  _GrpInstS* lines = LinesOf(ReadOrder(u"1"));
  ResultCode status = 0;
  Edit(lines, 2, u"oil");
  ASSERT_EQ(GinstUpdateCardLineF(lines, &status, false), kSuccess);
  Delete(lines, 1);
  Edit(lines, 2, u"gum");
  ASSERT_EQ(GinstUpdateCardLineF(lines, &status, false), kSuccess);
  EXPECT_EQ(Row("SELECT POS,ITEM FROM LINES WHERE ORDNO=1 ORDER BY POS"), "1|pen 2|gum");
}

TEST_F(RowsOfLines, ThatAreSavedAloneAreDeletedWhenAHandlerDeletesTheLineMeanwhile) {
  StartOrders();
  ASSERT_EQ(CardDefSetDeleteOptimizationF(card_, kDeleteLineByLine), kSuccess);
  _GrpInstS* lines = LinesOf(ReadOrder(u"1"));
  Select(lines, 1);
  Append(Child(lines, ship_), u"7", u"9");
  on_event_ = [&](uint32_t event, void*, void*) {
    if (event == kEventAfterRowInsert) Delete(lines, 1);
    return 0;
  };
  ResultCode status = 1;
  EXPECT_EQ(GinstUpdateCardLineF(lines, &status, false), kSuccess);
  EXPECT_EQ(Row("SELECT POS,ITEM FROM LINES WHERE ORDNO=1"), "2|ink");
}

// ---- Lines that are saved one by one, where deleted ones stay in their places

class SingleRows : public RowsOfLines {
 protected:
  void SetUp() override {
    StartOrders();
    ASSERT_EQ(Run(u"INSERT INTO ORDERS VALUES(3,'Eve')") | DbConnCommitF(connection_), kSuccess);
    _CardDefS* card = AddCard(u"All");
    AddCardGroup(card, nullptr, {.group = u"ORD", .options = kBound | kGinstKeepsDeletedLines});
    ASSERT_EQ(CardDefBuildSqlCmdF(card, false), kSuccess);
    orders_ = CardInstCreateH(card);
    ASSERT_EQ(CardInstReadCardFromDbF(orders_, false, false), kSuccess);
    list_ = CardInstGetRootGInstH(orders_);
  }
  ResultCode SaveLine() { return CardInstUpdateCardLineToDbF(orders_, false); }

  _CardInstS* orders_ = nullptr;
  _GrpInstS* list_ = nullptr;
};

TEST_F(SingleRows, GetTheirNewKeyThoughARollbackHasTakenBackWhatWasSavedOfIt) {
  Select(list_, 3);
  Type(u"ORD", u"NO", u"7");
  ASSERT_EQ(Describe(list_), "Ada | Tom | +Eve | -Eve");
  Select(list_, 4);
  ASSERT_EQ(SaveLine(), kSuccess);
  Edit(list_, 1, u"Ida");
  ASSERT_EQ(SaveLine() | DbConnRollbackF(connection_), kSuccess);
  EXPECT_EQ(Save(orders_), kSuccess);
  EXPECT_EQ(Row("SELECT * FROM ORDERS ORDER BY ORDNO"), "1|Ida 2|Tom 7|Eve");
}

TEST_F(SingleRows, AreSavedAgainBehindARollbackWhicheverSaveHadReachedThemFirst) {
  for (const auto& [edited, name] : {std::pair{1, u"Ida"}, {2, u"Max"}}) {
    Edit(list_, edited, name);
    for (uint32_t line : {1, 2, 3}) {
      Select(list_, line);
      ASSERT_EQ(SaveLine(), kSuccess);
    }
  }
  ASSERT_EQ(DbConnRollbackF(connection_), kSuccess);
  EXPECT_EQ(Save(orders_), kSuccess);
  EXPECT_EQ(Row("SELECT NAME FROM ORDERS ORDER BY ORDNO"), "Ida Max Eve");
}

TEST_F(SingleRows, StayToBeDeletedWhateverAHandlerDoesBehindTheSaveOfALine) {
  Delete(list_, 3);
  for (const uint32_t line : {3, 1}) {  // he goes to a deleted one, and deletes the saved one
    Edit(list_, 1, u"Ida");
    on_event_ = [&](uint32_t event, void*, void*) {
      if (event == kEventAfterCardUpdate) line == 3 ? Select(list_, line) : Delete(list_, line);
      return 0;
    };
    ASSERT_EQ(SaveLine(), kSuccess);
    on_event_ = {};
    EXPECT_EQ(Describe(list_), line == 3 ? "Ida | Tom | -Eve" : "-Ida | Tom | -Eve");
  }
}

// The number that a line is saved with is that of another one, whose row makes room.
TEST_F(SingleRows, ThatMakeRoomKeepTheKeyThatAHandlerGivesThemMeanwhile) {
  ASSERT_EQ(Run(u"INSERT INTO ORDERS VALUES(4,'Kim')") | DbConnCommitF(connection_), kSuccess);
  ASSERT_EQ(CardInstReadCardFromDbF(orders_, false, false), kSuccess);
  Retype(list_, "4", u"7");
  Retype(list_, "3", u"4");
  on_event_ = [&](uint32_t event, void*, void*) -> uint64_t {
    if (event != kEventBeforeRowInsert) return 0;
    on_event_ = {};
    Retype(list_, "7", u"6");
    return 0;
  };
  Select(list_, 3);
  ASSERT_EQ(SaveLine(), kSuccess);
  EXPECT_EQ(Save(orders_), kSuccess);
  EXPECT_EQ(Row("SELECT * FROM ORDERS ORDER BY ORDNO"), "1|Ada 2|Tom 4|Eve 6|Kim");
}

// Their rows have moved for good when a later save is taken back.
TEST_F(SingleRows, HaveTheKeyThatAHandlerHasGivenThemInTheirSave) {
  Edit(list_, 3, u"Ida");
  on_event_ = [&](uint32_t event, void*, void*) -> uint64_t {
    if (event != kEventAfterRowUpdate) return 0;
    on_event_ = {};
    Type(u"ORD", u"NO", u"7");
    return 0;
  };
  ASSERT_EQ(SaveLine() | DbConnCommitF(connection_), kSuccess);
  Edit(list_, 2, u"Max");
  ASSERT_EQ(SaveLine() | DbConnRollbackF(connection_), kSuccess);
  EXPECT_EQ(Save(orders_), kSuccess);
  EXPECT_EQ(Row("SELECT * FROM ORDERS ORDER BY ORDNO"), "1|Ada 2|Max 7|Ida");
}

// ---- Below new lines

// A copied line is new, and so is all below it.
TEST_F(RowsOfLines, BelowANewLineAreInsertedWhateverBecomesOfItMeanwhile) {
  StartOrders();
  for (const char* way :
       {"a handler gives it another number", "its changes go elsewhere, as XML", "the same"}) {
    SCOPED_TRACE(way);
    _CardInstS* order = ReadOrder(u"1");
    _GrpInstS* lines = LinesOf(order);
    Select(lines, 2);
    ASSERT_EQ(GinstDuplicateLineF(lines, false), kSuccess);
    Type(u"LINE", u"POS", u"7");
    if (*way == 'a') {
      on_event_ = [&](uint32_t event, void* instance, void*) -> uint64_t {
        if (event == kEventBeforeRowInsert && instance != lines) {
          on_event_ = {};
          Type(u"LINE", u"POS", u"8");
        }
        return 0;
      };
    } else {
      order = SendAndRead(order, true, *way == 'i');
    }
    EXPECT_EQ(Save(order), kSuccess);
    EXPECT_FALSE(CardInstIsModifiedB(order));
    EXPECT_EQ(Row("SELECT QTY FROM SHIPMENTS WHERE POS>6 ORDER BY SEQ"), "6 7");
    EXPECT_EQ(Row("SELECT TEXT FROM NOTES WHERE POS>6 ORDER BY SEQ"), "black urgent");
    CardInstDelCardInstF(order);
    for (const char16_t* table : {u"SHIPMENTS", u"NOTES", u"LINES"})
      ASSERT_EQ(Run((std::u16string(u"DELETE FROM ") + table + u" WHERE POS>6").c_str()), kSuccess);
  }
}

TEST_F(RowsOfLines, AreTheFormerOnesBehindACopyOfTheRecordThatWasRefused) {
  StartOrders();
  ASSERT_EQ(Run(u"CREATE UNIQUE INDEX ONCE ON LINES(ITEM)") | DbConnCommitF(connection_), kSuccess);
  _CardInstS* order = ReadOrder(u"1");
  Type(u"ORD", u"NO", u"7");
  ASSERT_EQ(CardInstInsertCardToDbF(order, false), kAlreadyExists);
  ASSERT_EQ(DbConnRollbackF(connection_), kSuccess);
  ASSERT_EQ(GinstSelGInstF(CardInstGetRootGInstH(order)), kSuccess);
  Type(u"ORD", u"NO", u"1");
  EXPECT_EQ(Describe(LinesOf(order)), "pen (5) (blue) | ink (6 | 7) (black | urgent)");
  Edit(LinesOf(order), 2, u"oil");
  EXPECT_EQ(Save(order), kSuccess);
  EXPECT_EQ(Row("SELECT ORDNO,POS,ITEM FROM LINES ORDER BY 1,2"), "1|1|pen 1|2|oil 2|1|cup");
}

// Duplicating a line of a renumbered one does not make the latter a new one.
TEST_F(RowsOfLines, KeepWhatTheCardDoesNotKnowWhenTheirDetailsAreCopied) {
  StartOrders();
  ASSERT_EQ(Run(u"ALTER TABLE LINES ADD MADE_BY VARCHAR(5) DEFAULT 'new'") |
                Run(u"UPDATE LINES SET MADE_BY='joe'") | DbConnCommitF(connection_),
            kSuccess);
  AddGroup(u"PART", u"PARTS", u"NO", u"NO", u"TEXT");
  ASSERT_EQ(Run(u"CREATE TABLE PARTS(ORDNO INTEGER,POS INTEGER,SEQ INTEGER,NO INTEGER,TEXT VARCHAR(9))"),
            kSuccess);
  AddCardGroup(card_, ship_, {u"PART"});
  ASSERT_EQ(CardDefBuildSqlCmdF(card_, false), kSuccess);
  _CardInstS* order = ReadOrder(u"1");
  _GrpInstS* lines = LinesOf(order);
  Retype(lines, "2", u"7");
  ASSERT_TRUE(CardInstIsModifiedB(order));
  _GrpInstS* shipments = Child(lines, ship_);
  Select(shipments, 1);
  ASSERT_EQ(GinstDuplicateLineF(shipments, false), kSuccess);
  Type(u"SHIP", u"SEQ", u"9");
  EXPECT_EQ(Save(order), kSuccess);
  EXPECT_EQ(Row("SELECT POS,MADE_BY FROM LINES WHERE ORDNO=1 ORDER BY POS"), "1|joe 7|joe");
  EXPECT_EQ(Row("SELECT SEQ,QTY FROM SHIPMENTS WHERE POS=7 ORDER BY SEQ"), "1|6 2|7 9|6");
}

TEST_F(RowsOfLines, ThatADocumentSpeaksOfAreThoseThatThereAre) {
  StartOrders();
  ASSERT_EQ(Run(u"DELETE FROM BILLS WHERE ORDNO=1") | DbConnCommitF(connection_), kSuccess);
  for (const bool xml : {false, true}) {
    SCOPED_TRACE(xml);
    const char16_t* const key = xml ? u"4" : u"3";
    _CardInstS* order = ReadOrder(u"1");
    Append(LinesOf(order), key, u"nib");
    ASSERT_EQ(Save(order), kSuccess);
    siblings::DbTest().failures = {
        {siblings::DbOperation::kCommit, 0, {kFlushError, 13, u"disk full"}, true}};
    ASSERT_NE(DbConnCommitF(connection_), kSuccess);
    siblings::DbTest().failures.clear();
    order = SendAndRead(order, false, xml);
    EXPECT_TRUE(CardInstIsModifiedB(order)) << "the new line";
    ASSERT_EQ(GinstSelGInstF(Child(CardInstGetRootGInstH(order), bill_)), kSuccess);
    Type(u"BILL", u"AMOUNT", u"15");  // which has no row yet
    EXPECT_EQ(Save(order), kSuccess);
    EXPECT_EQ(Row("SELECT AMOUNT FROM BILLS WHERE ORDNO=1"), "15");
    EXPECT_EQ(Look(kPath, "SELECT 1 FROM LINES WHERE ITEM='nib'").size(), xml ? 2u : 1u);
    ASSERT_EQ(Run(u"DELETE FROM BILLS WHERE ORDNO=1") | DbConnCommitF(connection_), kSuccess);
    CardInstDelCardInstF(order);
  }
}

// Leaving a renumbered line gives it copies of its details, which take the fields.
TEST_F(RowsOfLines, AreFoundWhileAHandlerRenumbersAnotherMaster) {
  StartOrders();
  CardDefSetDeleteOptimizationF(card_, kDeleteLineByLine);
  AddGroup(u"PART", u"PARTS", u"NO", u"NO", u"TEXT");
  ASSERT_EQ(Run(u"CREATE TABLE PARTS(ORDNO INTEGER,POS INTEGER,SEQ INTEGER,NO INTEGER,TEXT VARCHAR(9))") |
                Run(u"INSERT INTO PARTS VALUES(1,1,1,1,'old'),(1,2,2,1,'old')") | DbConnCommitF(connection_),
            kSuccess);
  _CardGrpS* part = AddCardGroup(card_, ship_, {u"PART"});
  ASSERT_EQ(CardDefBuildSqlCmdF(card_, false), kSuccess);
  _CardInstS* order = ReadOrder(u"1");
  _GrpInstS* lines = LinesOf(order);
  Select(lines, 2);
  Select(Child(lines, ship_), 2);
  Edit(Child(Child(lines, ship_), part), 1, u"new");
  on_event_ = [&](uint32_t event, void* instance, void*) -> uint64_t {
    if (event != kEventBeforeRowUpdate || static_cast<_GrpInstS*>(instance)->card_group != part) return 0;
    Select(lines, 1);
    Type(u"LINE", u"POS", u"9");
    return 0;
  };
  ASSERT_EQ(Save(order), kSuccess);
  on_event_ = {};
  EXPECT_EQ(Save(order), kSuccess);
  EXPECT_EQ(Row("SELECT POS,TEXT FROM PARTS ORDER BY POS"), "2|new 9|old");
}

// What handlers hide from the user goes with its master all the same.
TEST_F(RowsOfLines, ThatAHandlerHidesAreDeletedWithTheirMaster) {
  StartOrders();
  CardDefSetDeleteOptimizationF(card_, kDeleteLineByLine);
  siblings::SptEnableEventV(kEventBeforeAddFetchedLine, true);
  on_event_ = [&](uint32_t event, void*, void*) -> uint64_t {
    return event == kEventBeforeAddFetchedLine && Value(u"SHIP", u"QTY") == "7" ? kUserRefused : kSuccess;
  };
  _CardInstS* order = ReadOrder(u"1");
  EXPECT_EQ(Describe(Child(LinesOf(order), ship_, 2)), "6");
  Delete(LinesOf(order), 2);
  EXPECT_EQ(Save(order), kSuccess);
  EXPECT_EQ(Row("SELECT QTY FROM SHIPMENTS WHERE ORDNO=1"), "5");
  uint32_t answer = 0;
  order = ReadOrder(u"2");
  EXPECT_EQ(CardInstDeleteCardFromDbF(order, &answer, false), kSuccess);
}

TEST_F(RowsOfLines, OfARecordStayItsOwnWhenAnotherOneIsCopiedIntoIt) {
  StartOrders();
  _CardInstS *ada = ReadOrder(u"1"), *tom = ReadOrder(u"2");
  ASSERT_EQ(GinstCopyLineF(CardInstGetRootGInstH(tom), CardInstGetRootGInstH(ada), 0, false, false),
            kSuccess);
  ASSERT_EQ(GinstSelGInstF(CardInstGetRootGInstH(ada)), kSuccess);
  Type(u"ORD", u"NO", u"1");
  EXPECT_EQ(Save(ada), kSuccess);
  EXPECT_EQ(Row("SELECT ORDNO,NAME FROM ORDERS ORDER BY 1"), "1|Tom 2|Tom");
}

// The former row of the second line is about to become the new one's when a handler makes that an old line.
TEST_F(RowsOfLines, AreNotKeptForLinesThatAHandlerCallsUnchanged) {
  StartOrders();
  _CardInstS* order = ReadOrder(u"1");
  _GrpInstS* lines = LinesOf(order);
  Retype(lines, "1", u"8");
  Retype(lines, "2", u"9");
  int deletions = 0;
  on_event_ = [&](uint32_t event, void*, void*) -> uint64_t {
    if (event != kEventBeforeRowDelete || ++deletions < 2) return 0;
    Select(lines, 2);
    EXPECT_EQ(GinstSetLineStateF(lines, kLineUnchanged), kSuccess);
    return 0;
  };
  EXPECT_EQ(Save(order), kSuccess);
  EXPECT_EQ(Row("SELECT POS,ITEM FROM LINES WHERE ORDNO=1"), "8|pen");
}

// By the time of the next save somebody else may have a row with the number of a line that never lasted.
TEST_F(RowsOfLines, OfOthersOutliveALineWhoseSaveWasTakenBackAndWhichIsDeleted) {
  StartOrders();
  _CardInstS* order = ReadOrder(u"1");
  Append(LinesOf(order), u"7", u"nib");
  ASSERT_EQ(Save(order), kSuccess);
  Delete(LinesOf(order), 3);
  ASSERT_EQ(DbConnRollbackF(connection_), kSuccess);
  ASSERT_EQ(Run(u"INSERT INTO LINES VALUES(1,7,'theirs')") | DbConnCommitF(connection_), kSuccess);
  EXPECT_EQ(Save(order), kSuccess);
  EXPECT_EQ(Row("SELECT POS,ITEM FROM LINES WHERE ORDNO=1 ORDER BY POS"), "1|pen 2|ink 7|theirs");
}

TEST_F(RowsOfLines, OfOthersOutliveALineThatAHandlerDeletesInASaveThatFails) {
  StartOrders();
  _CardInstS* order = ReadOrder(u"1");
  Append(LinesOf(order), u"7", u"nib");
  on_event_ = [&](uint32_t event, void*, void*) -> uint64_t {
    if (event != kEventAfterCardUpdate) return kSuccess;
    Delete(LinesOf(order), 3);
    return kProgrammerRefused;
  };
  ASSERT_EQ(Save(order), kProgrammerRefused);
  on_event_ = nullptr;
  ASSERT_EQ(DbConnRollbackF(connection_), kSuccess);
  ASSERT_EQ(Run(u"INSERT INTO LINES VALUES(1,7,'theirs')") | DbConnCommitF(connection_), kSuccess);
  EXPECT_EQ(Save(order), kSuccess);
  EXPECT_EQ(Row("SELECT POS,ITEM FROM LINES WHERE ORDNO=1 ORDER BY POS"), "1|pen 2|ink 7|theirs");
}

TEST_F(RowsOfLines, OfOthersOutliveANewLineThatAHandlerDeletesInASaveThatIsTakenBack) {
  StartOrders();
  for (const uint32_t optimization : {kDeleteByStatement, kDeleteLineByLine}) {
    SCOPED_TRACE(optimization);
    ASSERT_EQ(CardDefSetDeleteOptimizationF(card_, optimization), kSuccess);
    _CardInstS* order = ReadOrder(u"1");
    Append(LinesOf(order), u"7", u"nib");
    Append(LinesOf(order), u"8", u"pad");
    on_event_ = [&](uint32_t event, void*, void*) -> uint64_t {
      if (event == kEventAfterRowInsert && Value(u"LINE", u"POS") == "8") Delete(LinesOf(order), 3);
      return kSuccess;
    };
    ASSERT_EQ(Save(order) | DbConnRollbackF(connection_), kSuccess);
    on_event_ = nullptr;
    ASSERT_EQ(Run(u"INSERT INTO LINES VALUES(1,7,'theirs')") | DbConnCommitF(connection_), kSuccess);
    Edit(LinesOf(order), 1, u"quill");
    EXPECT_EQ(Save(order), kSuccess);
    EXPECT_EQ(Row("SELECT POS,ITEM FROM LINES WHERE ORDNO=1 ORDER BY POS"), "1|quill 2|ink 7|theirs 8|pad");
    ASSERT_EQ(Run(u"DELETE FROM LINES WHERE POS>6") | DbConnCommitF(connection_), kSuccess);
    CardInstDelCardInstF(order);
  }
}

// Two databases never commit at one moment.
TEST_F(RowsOfLines, BelowANewOneAreInsertedAgainWhenTheirDatabaseAloneHasTakenThemBack) {
  constexpr const char16_t* kOther = u"D:\\other.db";
  StartOrders();
  ASSERT_EQ(siblings::DbRunScript(kOther, R"(
CREATE TABLE BILLS(ORDNO INTEGER PRIMARY KEY, AMOUNT VARCHAR(10));
CREATE TABLE SHIPMENTS(ORDNO INTEGER, POS INTEGER, SEQ INTEGER, QTY VARCHAR(10), PRIMARY KEY(ORDNO,POS,SEQ));
INSERT INTO BILLS VALUES(1,'10');
INSERT INTO SHIPMENTS VALUES(1,2,1,'6'),(1,2,2,'7');)"),
            u"");
  ASSERT_EQ(Run(u"DELETE FROM SHIPMENTS") | DbConnCommitF(connection_), kSuccess);
  _DbConnectS* other = Connect(u"OTHER", {}, kOther);
  for (_CardGrpS* group : {bill_, ship_}) CardGrpSetDbConnectF(group, other);
  _CardInstS* order = ReadOrder(u"1");
  const auto save_in_two_steps = [&](ResultCode (*save)(_CardInstS*, bool)) {
    ASSERT_EQ(save(order, false), kSuccess);
    ASSERT_EQ(DbConnCommitF(connection_) | DbConnRollbackF(other), kSuccess);
    EXPECT_EQ(Save(order), kSuccess);
    EXPECT_EQ(DbConnCommitF(connection_) | DbConnCommitF(other), kSuccess);
    EXPECT_FALSE(CardInstIsModifiedB(order));
  };
  for (const char16_t* key : {u"7", u"2"}) {  // there and back
    Select(LinesOf(order), 2);
    Type(u"LINE", u"POS", key);
    Select(LinesOf(order), 1);
  }
  save_in_two_steps(CardInstUpdateCardToDbF);
  Select(LinesOf(order), 2);
  Type(u"LINE", u"POS", u"7");
  Select(Child(LinesOf(order), ship_), 1);
  Type(u"SHIP", u"SEQ", u"9");
  save_in_two_steps(CardInstUpdateCardToDbF);
  EXPECT_THAT(Look(kOther, "SELECT POS,SEQ,QTY FROM SHIPMENTS WHERE POS=7 ORDER BY SEQ"),
              ElementsAre("7|2|7", "7|9|6"));
  ASSERT_EQ(GinstSelGInstF(CardInstGetRootGInstH(order)), kSuccess);
  Type(u"ORD", u"NO", u"5");
  save_in_two_steps(CardInstInsertCardToDbF);
  EXPECT_THAT(Look(kOther, "SELECT ORDNO,AMOUNT FROM BILLS"), ElementsAre("1|10", "5|10"));
  EXPECT_THAT(Look(kOther, "SELECT QTY FROM SHIPMENTS WHERE ORDNO=5 ORDER BY SEQ"), ElementsAre("7", "6"));
}

TEST_F(RowsOfLines, OfARecordBelowAreInsertedAgainWhenARollbackHasTakenThemBack) {
  StartOrders();
  ASSERT_EQ(Run(u"DELETE FROM BILLS") | DbConnCommitF(connection_), kSuccess);
  _CardInstS* order = ReadOrder(u"1");
  ASSERT_EQ(GinstExSelGInstF(CardInstGetRootGInstH(order), true, false), kSuccess);
  Type(u"BILL", u"AMOUNT", u"11");
  ASSERT_EQ(Save(order) | DbConnRollbackF(connection_), kSuccess);
  EXPECT_EQ(Save(order), kSuccess);
  EXPECT_EQ(Row("SELECT AMOUNT FROM BILLS"), "11");
}

}  // namespace
