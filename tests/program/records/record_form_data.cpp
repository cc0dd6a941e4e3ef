#include "program/records/found_records.h"
#include "tests/program/records/with_records.h"
#include "tests/support/database_witness.h"
#include "zqkrnl/fldcnv.h"
#include "zqkrnl/prgaction.h"
#include "zqkrnl/prgforms.h"
#include "zqkrnl/prgtables.h"

namespace {

using namespace siblings;
using testing::ElementsAre;

// The record is found by its row identifier, and by its key.
class RecordRow : public WithRecords, public testing::WithParamInterface<bool> {
 protected:
  // The parameter is set in the constructor, so it holds before any test calls StartAndFind.
  RecordRow() { uses_row_ids_ = GetParam(); }

  // Does what the insert action does once the row is written.
  static void AddToSelectionAndRead() {
    // The row for the list is built from the values now on the form and inserted as the current
    // line. Then the form is cleared before that line is selected, so whatever it shows afterwards
    // was read from the database and not left over from typing.
    std::u16string row(SboxGetLineSizeU(), u' ');
    ASSERT_EQ(CardVBuildSBufLineF(row.data(), true), kSuccess);
    ASSERT_EQ(SboxInsLineF(row.data()), kSuccess);
    FldGrpClearAllValF(u"V");
    ASSERT_EQ(SboxSelLineF(SboxGetCurPosUl()), kSuccess);
  }
};
INSTANTIATE_TEST_SUITE_P(FoundAgain, RecordRow, testing::Bool());

TEST_P(RecordRow, EachSelectedLineShowsItsRecordWithItsLines) {
  StartAndFind();
  // Makes sure that the two runs really take different ways to the record.
  EXPECT_EQ(CardIsRowIdModeB(), GetParam());
  const std::tuple<uint32_t, std::string, Texts> cases[] = {
      {3, "Tom 2.25", {"cup"}}, {1, "Nil 0.50", {"void"}}, {2, "Ada 1.50", {"pen", "ink", ""}}};
  for (const auto& [line, record, items] : cases) {
    ASSERT_EQ(SboxSelLineF(line), kSuccess);
    EXPECT_EQ(Value(u"V", u"NAME") + " " + Value(u"V", u"PRICE"), record);
    EXPECT_EQ(Items(), items);
    // Reading must not count as editing: no field is marked as changed, and the key is the one
    // that was read.
    EXPECT_FALSE(FldGrpIsAnyValChgB(u"V"));
    EXPECT_EQ(CardVChkKeyChgF(), kSuccess);
  }
}

TEST_P(RecordRow, TheRowsFoundAreReadAgainAndThoseThatAreGoneGo) {
  StartAndFind();
  AddJoin(u"LST", u"NAME");
  Run(u"INSERT INTO ITEMS VALUES('Eve','Mrs')");
  Run(u"UPDATE ORDERS SET NAME='Eve' WHERE NO=2 OR NO IS NULL");
  records::RefreshSelection();
  EXPECT_THAT(Found(), ElementsAre("Eve", "Ada", "Eve"));
  EXPECT_THAT(Found(u"LABEL"), ElementsAre("Mrs", "Miss", "Mrs"));
  EXPECT_EQ(SboxGetCurPosUl(), 2u);
  for (auto [gone, left, current] :
       {std::tuple{u"NO IS NULL", 2u, 1u}, {u"NO=1", 1u, 1u}, {u"NO=2", 0u, 0u}}) {
    Run((std::u16string(u"DELETE FROM ORDERS WHERE ") + gone).c_str());
    records::RefreshSelection();
    EXPECT_EQ(SboxGetNbOfCardIdUl(), left);
    EXPECT_EQ(SboxGetCurPosUl(), current);
  }
}

TEST_P(RecordRow, ALongListIsReadAgainWithFewRequests) {
  // The recursion adds orders 3 to 400, which is 398 rows, so the search finds 401 with the three
  // that were there.
  Run(u"WITH RECURSIVE N(I) AS (SELECT 3 UNION ALL SELECT I+1 FROM N WHERE I<400) "
      u"INSERT INTO ORDERS SELECT 'A',I,'N',1 FROM N");
  window_ = StartStandardForms();
  ASSERT_EQ(FindAllOrders(), 401);
  const auto count_requests = [] {
    // The log is cleared first and switched on for the refresh alone, so the count holds only the
    // statements that the refresh runs.
    siblings::DbTest().calls.clear();
    siblings::DbTest().logs_calls = true;
    records::RefreshSelection();
    siblings::DbTest().logs_calls = false;
    return std::ranges::count(siblings::DbTest().calls, DbOperation::kExecute, &DbLoggedCall::operation);
  };
  Run(u"UPDATE ORDERS SET NAME='M'||NO WHERE NO>2");
  // At most 10 statements for 401 rows means that a refresh cannot ask for each row by itself. The
  // same limit holds below, where 398 of the rows are gone.
  EXPECT_LE(count_requests(), 10);
  Texts expected = {"Nil", "Ada", "Tom"};
  for (int number = 3; number <= 400; ++number) expected.push_back("M" + std::to_string(number));
  EXPECT_EQ(Found(), expected);
  Run(u"DELETE FROM ORDERS WHERE NO>2");
  EXPECT_LE(count_requests(), 10);
  EXPECT_THAT(Found(), ElementsAre("Nil", "Ada", "Tom"));
}

TEST_P(RecordRow, ASearchWithinTheListReadsNoOthers) {
  StartAndFind();
  // Orders 1 and 2 joined with themselves give four new ones: 110, 120, 210 and 220. They fit the
  // search but are not in the list.
  Run(u"INSERT INTO ORDERS SELECT A.SHOP,A.NO*10+B.NO*100,'N',1 FROM ORDERS A,ORDERS B WHERE A.NO>0 AND "
      u"B.NO>0");
  siblings::DbTest().logs_calls = true;
  // The search stays within the list as long as this object lives, so it has to exist before
  // FindAllOrders is called.
  const records::SearchWithinList within;
  EXPECT_EQ(FindAllOrders(), 3);
  const auto reads_found = [](const DbLoggedCall& call) {
    return call.operation == DbOperation::kFetch && call.given.find(u":K0") != call.given.npos;
  };
  EXPECT_EQ(std::ranges::count_if(siblings::DbTest().calls, reads_found), 4);  // the last call finds the end
}

// The table holds 2, and the list shows 2.00.
TEST_P(RecordRow, ARecordIsFoundAgainHoweverItsKeyIsSpelled) {
  // PRICE becomes part of the key, and the lines refer to their record by its whole key, so LINES
  // needs the column too.
  FldSetPrimKeyAttrF(Field(u"V", u"PRICE"));
  Run(u"ALTER TABLE LINES ADD PRICE DECIMAL(8,2)");
  Run(u"UPDATE ORDERS SET PRICE=2 WHERE NO=2");
  StartAndFind();
  Run(u"UPDATE ORDERS SET NAME='Eve' WHERE NO=2");
  records::RefreshSelection();
  EXPECT_THAT(Found(), ElementsAre("Nil", "Ada", "Eve"));
  const records::SearchWithinList within;
  EXPECT_EQ(FindAllOrders(), 3);
}

TEST_P(RecordRow, TheRowOfARecordThatOthersHaveChangedFollowsWhatIsRead) {
  StartAndFind();
  Run(u"UPDATE ORDERS SET NAME='Eve' WHERE NO=2");
  ASSERT_EQ(SboxSelLineF(3), kSuccess);
  EXPECT_EQ(Value(u"V", u"NAME"), "Eve");
  EXPECT_THAT(Found(), ElementsAre("Nil", "Ada", "Eve"));
  EXPECT_EQ(SboxGetCurPosUl(), 3u);
}

TEST_P(RecordRow, AnUpdateWritesOnlyWhatWasChangedAlsoUnderACommaLocale) {
  UseNumberLocale(u"$", u',', u' ');
  StartAndFind();
  // Nothing has been changed, so there is nothing to write, and the answer is kNotFound.
  EXPECT_EQ(CardVUpdateRowInDbF(), kNotFound);
  // The form still shows Ada. Only PRICE is typed, so the update must leave the name Other in the
  // table, and 7,75 has to arrive as 7.75.
  Run(u"UPDATE ORDERS SET NAME='Other' WHERE NO=1");
  Type(u"V", u"PRICE", u"7,75");
  EXPECT_EQ(CardVUpdateRowInDbF(), kSuccess);
  EXPECT_THAT(Orders(), ElementsAre("-|Nil|0.5", "1|Other|7.75", "2|Tom|2.25"));
}

TEST_P(RecordRow, AChangedKeyIsNeitherUpdatedNorDeleted) {
  StartAndFind();
  const Texts before = Orders();
  // 2 is the number of Tom's order. If the typed key were used, the update or the deletion would
  // hit his record instead of the one shown.
  Type(u"V", u"NO", u"2");
  EXPECT_EQ(CardVUpdateRowInDbF(), kPrimaryKeyChanged);
  Type(u"V", u"NAME", u"Eve");
  EXPECT_EQ(CardVUpdateRowInDbF(), kPrimaryKeyChanged);
  EXPECT_EQ(CardVDelRowInDbF(), kPrimaryKeyChanged);
  EXPECT_EQ(Orders(), before);
}

TEST_P(RecordRow, ABlankedKeyStillMeansTheRecordShown) {
  StartAndFind();
  for (const char16_t* name : {u"Eve", u"Ida"}) {
    // A blank NO must not be taken for the NULL of Nil's order. It still means order 1, so Nil's
    // row stays as it is, both here and in the deletion below.
    Type(u"V", u"NO", u"");
    Type(u"V", u"NAME", name);
    EXPECT_EQ(CardVUpdateRowInDbF(), kSuccess);
    PrgResetStdVStateV();
  }
  EXPECT_THAT(Orders(), ElementsAre("-|Nil|0.5", "1|Ida|1.5", "2|Tom|2.25"));

  Type(u"V", u"NO", u"");
  // The lines go before their record. Lines that belong to other orders, "void" and "cup", have to
  // stay.
  EXPECT_EQ(CardHDelAllLineInDbF(), kSuccess);
  EXPECT_EQ(CardVDelRowInDbF(), kSuccess);
  EXPECT_THAT(Orders(), ElementsAre("-|Nil|0.5", "2|Tom|2.25"));
  EXPECT_THAT(Lines(), ElementsAre("-|1|void", "2|1|cup"));
}

// The field shows no more than "AB" of "ABC".
TEST_P(RecordRow, AKeyThatIsLongerThanItsFieldMeansItsOwnRecord) {
  for (const char* table : {"ORDERS", "LINES"}) {
    const std::u16string update = u"UPDATE " + platform::Utf16(table);
    // Tom's rows have to be changed first. Once order 1 has the number 2 as well, WHERE NO=2 would
    // hit both records.
    ASSERT_EQ(Run((update + u" SET SHOP='AB' WHERE NO=2").c_str()), kSuccess);
    ASSERT_EQ(Run((update + u" SET SHOP='ABC',NO=2 WHERE NO=1").c_str()), kSuccess);
  }
  StartAndFind();
  ASSERT_EQ(SboxSelLineF(3), kSuccess);
  EXPECT_EQ(Value(u"V", u"NAME"), "Ada");
  EXPECT_THAT(Items(), ElementsAre("pen", "ink", ""));
  Type(u"V", u"NAME", u"Eve");
  EXPECT_EQ(CardVUpdateRowInDbF(), kSuccess);
  EXPECT_THAT(Rows("SELECT SHOP,NAME FROM ORDERS WHERE NO=2 ORDER BY SHOP"),
              ElementsAre("AB|Tom", "ABC|Eve"));
  // A deletion that used the text of the field would take the lines and the order of AB, so Tom
  // and his cup have to be there afterwards.
  EXPECT_EQ(CardHDelAllLineInDbF(), kSuccess);
  EXPECT_EQ(CardVDelRowInDbF(), kSuccess);
  EXPECT_THAT(Orders(), ElementsAre("-|Nil|0.5", "2|Tom|2.25"));
  EXPECT_THAT(Lines(), ElementsAre("-|1|void", "2|1|cup"));
}

TEST_P(RecordRow, AKeyThatIsTooWideForItsMaskLeadsToItsRecord) {
  // The mask has room for one digit, and the key 12 needs two. The record and its lines have to be
  // found by the stored number, not by what the field shows.
  FldChgNumMaskF(Field(u"V", u"NO"), u"#", true);
  for (const char16_t* update : {u"UPDATE ORDERS SET NO=12 WHERE NO=1", u"UPDATE LINES SET NO=12 WHERE NO=1"})
    ASSERT_EQ(Run(update), kSuccess);
  StartAndFind();
  ASSERT_EQ(SboxSelLineF(3), kSuccess);
  EXPECT_EQ(Value(u"V", u"NAME"), "Ada");
  EXPECT_THAT(Items(), ElementsAre("pen", "ink", ""));
  Type(u"V", u"NAME", u"Eve");
  EXPECT_EQ(CardVUpdateRowInDbF(), kSuccess);
  EXPECT_THAT(Orders(), ElementsAre("-|Nil|0.5", "2|Tom|2.25", "12|Eve|1.5"));
  boxes_.Take();
}

TEST_P(RecordRow, AKeyThatItsMaskSpellsDifferentlyIsNoChangedKey) {
  // The table holds 1.5 and the mask shows 1.50. As PRICE is now part of the key, comparing the
  // texts would report a changed key and refuse the update.
  FldSetPrimKeyAttrF(Field(u"V", u"PRICE"));
  Run(u"ALTER TABLE LINES ADD PRICE DECIMAL(8,2)");
  StartAndFind();
  Type(u"V", u"NAME", u"Eve");
  EXPECT_EQ(CardVUpdateRowInDbF(), kSuccess);
  EXPECT_EQ(Orders()[1], "1|Eve|1.5");
}

TEST_P(RecordRow, ARecordThatSomebodyElseDeletedIsReportedAsMissing) {
  StartAndFind();
  Run(u"DELETE FROM ORDERS WHERE NO=1");
  Type(u"V", u"NAME", u"Eve");
  // An update that hits no row answers kBadRecord, whereas deleting and reading answer kNotFound.
  // Afterwards the list still has to lead to other records.
  EXPECT_EQ(CardVUpdateRowInDbF(), kBadRecord);
  EXPECT_EQ(CardVDelRowInDbF(), kNotFound);
  EXPECT_EQ(CardReadOnRecChgF(), kNotFound);
  EXPECT_EQ(SboxSelLineF(3), kSuccess);
  EXPECT_EQ(Value(u"V", u"NAME"), "Tom");
}

TEST_P(RecordRow, ARecordIsShownWithTheLinesOfTheSameMoment) {
  StartAndFind();
  AddJoin(u"V", u"NAME");
  const char* meanwhile = nullptr;
  on_event_ = [&](uint32_t event, void*, uint64_t&) {
    // The script runs while the record is being read, just before its join. The exchange clears
    // the pointer, so it runs once and not again for the next join.
    if (event == kEventFldBeforeJoin && meanwhile) DbRunScript(kPath, std::exchange(meanwhile, nullptr));
  };
  ASSERT_EQ(SboxSelLineF(3), kSuccess);
  meanwhile = "UPDATE ORDERS SET PRICE=9 WHERE NO=1; UPDATE LINES SET ITEM='new' WHERE NO=1";
  ASSERT_EQ(SboxSelLineF(2), kSuccess);
  EXPECT_EQ(Value(u"V", u"PRICE"), "9.00");
  EXPECT_THAT(Items(), ElementsAre("new", "new", "new"));
  ASSERT_EQ(SboxSelLineF(3), kSuccess);
  // This time the record goes away in the middle of the reading. The form must end up empty and
  // the program must know that the record is missing, rather than show half of it.
  meanwhile = "DELETE FROM LINES WHERE NO=1; DELETE FROM ORDERS WHERE NO=1";
  SboxSelLineF(2);
  EXPECT_EQ(Value(u"V", u"NAME"), "");
  EXPECT_TRUE(Program().record_is_missing);
}

TEST_P(RecordRow, ACopyIsFoundAgainWhateverTheDatabaseTellsOfItsRow) {
  StartAndFind();
  EXPECT_EQ(CardVInsertRowInDbF(), kAlreadyExists);
  // In the first case the database tells the row identifier of the new record; in the others it is
  // hidden, so the copy has to be found by its key. The last copy has no number, which makes that
  // search one for NULL.
  const std::tuple<const char16_t*, const char16_t*, bool> cases[] = {
      {u"B", u"7", false}, {u"C", u"8", true}, {u"D", u"", true}};
  for (const auto& [shop, number, hides_row_ids] : cases) {
    DbTest().connections[connection_].hides_row_ids = hides_row_ids;
    Type(u"V", u"SHOP", shop);
    Type(u"V", u"NO", number);
    ASSERT_EQ(CardVInsertRowInDbF(), kSuccess);
    ASSERT_EQ(CardHInsertAllLineInDbF(), kSuccess);
    AddToSelectionAndRead();
    EXPECT_EQ(Value(u"V", u"SHOP") + Value(u"V", u"NO"), platform::Utf8(std::u16string(shop) + number));
    EXPECT_THAT(Items(), ElementsAre("pen", "ink", ""));
  }
  // Each copy brings the three lines of order 1, while the five lines of shop A stay as they were.
  EXPECT_THAT(Rows("SELECT SHOP,COUNT(*) FROM LINES GROUP BY 1"), ElementsAre("A|5", "B|3", "C|3", "D|3"));
}

TEST_P(RecordRow, LinesReferToTheNumberThatTheDatabaseGivesTheirRecord) {
  ASSERT_EQ(DbRunScript(kPath, R"(
DROP TABLE ORDERS;
CREATE TABLE ORDERS(NO INTEGER PRIMARY KEY, SHOP VARCHAR(2), NAME VARCHAR(10), PRICE DECIMAL(8,2));
INSERT INTO ORDERS VALUES(1,'A','Ada',1.5),(2,'A','Tom',2.25),(3,'A','Nil',0.5))"),
            u"");
  // The database chooses the number here. Tom's order 2 is the one shown, and its copy gets 4, as
  // 1 to 3 are taken; the copied lines have to be written with that 4, not with the 2 on the form.
  FldSetFldAttrF(Field(u"V", u"NO"), kAttrKey | kAttrAutoIncrement);
  StartAndFind();
  ASSERT_EQ(FormInsLineF(List()), kSuccess);
  Type(u"H", u"POS", u"7");
  Type(u"H", u"ITEM", u"mug");
  ASSERT_EQ(CardHUpdateAllLineInDbF(), kSuccess);
  ASSERT_EQ(CardVInsertRowInDbF(), kSuccess);
  ASSERT_EQ(CardHInsertAllLineInDbF(), kSuccess);
  EXPECT_THAT(Rows("SELECT NO,POS,ITEM FROM LINES WHERE NO>1 ORDER BY NO,POS"),
              ElementsAre("2|1|cup", "2|7|mug", "4|1|cup", "4|7|mug"));

  // The work on this connection is committed before the script changes the database.
  ASSERT_EQ(DbConnCommitF(connection_), kSuccess);
  // RAISE(IGNORE) skips the insertion without an error, so success has to be judged by whether a
  // row was written.
  ASSERT_EQ(DbRunScript(kPath, "CREATE TRIGGER NONE BEFORE INSERT ON ORDERS BEGIN SELECT RAISE(IGNORE); END"),
            u"");
  EXPECT_EQ(CardVInsertRowInDbF(), kBadRecord);
}

TEST_P(RecordRow, ColumnsAreReadAndWrittenUnderTheNamesThatTheDatabaseHas) {
  ASSERT_EQ(
      DbRunScript(kPath, "ALTER TABLE ORDERS RENAME NAME TO CLIENT; ALTER TABLE LINES RENAME ITEM TO WARE"),
      u"");
  // The table information says which column stands behind each name that the fields use: NAME
  // leads to CLIENT and ITEM to WARE, while the rest keep their names.
  _TblInfoS *orders = PrgAddTblInfoP(u"SHOP", u"ORDERS"), *lines = PrgAddTblInfoP(u"SHOP", u"LINES");
  for (const char16_t* column : {u"SHOP", u"NO", u"PRICE", u"POS"}) {
    PrgTblInfoAddColF(orders, column, column);
    PrgTblInfoAddColF(lines, column, column);
  }
  PrgTblInfoAddColF(orders, u"NAME", u"CLIENT");
  PrgTblInfoAddColF(lines, u"ITEM", u"WARE");
  // The groups are made again once the names are known, and AddOrderGroups then gives them their
  // fields.
  for (auto [group, table] : {std::pair{u"V", u"ORDERS"}, {u"H", u"LINES"}, {u"LST", u"ORDERS"}}) {
    KXGrp::DelGrpF(KXGrp::FindGrpPo(group));
    KXGrp::AddGrpPo(ModuleNamed(), group, table, false);
  }
  AddOrderGroups();
  StartAndFind();
  EXPECT_EQ(Value(u"V", u"NAME"), "Ada");
  EXPECT_THAT(Items(), ElementsAre("pen", "ink", ""));
  Type(u"V", u"NAME", u"Eve");
  Type(u"H", u"ITEM", u"quill");
  EXPECT_EQ(CardVUpdateRowInDbF() | CardHUpdateAllLineInDbF(), kSuccess);
  EXPECT_THAT(Rows("SELECT CLIENT,WARE FROM ORDERS O JOIN LINES L ON O.NO=L.NO WHERE O.NO=1 AND POS=1"),
              ElementsAre("Eve|quill"));
}

TEST_P(RecordRow, ARecordThatCannotBeFetchedIsToldAndNotReplacedByTheFormerOne) {
  AddOrderCard();
  StartAndFind();
  DbTest().failures = {{DbOperation::kFetch, 0, {kSqlFetchError, 1, u"disk I/O error"}}};
  SboxSelLineF(3);
  EXPECT_EQ(Value(u"V", u"NAME"), "");
  EXPECT_EQ(TakeDbErrors(), 1u);
}

TEST_P(RecordRow, AMainCardReadsTheSelectedRecordAndItsCopy) {
  AddOrderCard();
  StartAndFind();
  EXPECT_EQ(Value(u"V", u"NAME"), "Ada");
  EXPECT_THAT(Items(), ElementsAre("pen", "ink", ""));
  Type(u"V", u"NO", u"7");
  EXPECT_EQ(CardVChkKeyChgF(), kPrimaryKeyChanged);
  // With a main card the plain insertion finds nothing to do; the copy is written by the card
  // itself, which takes its lines along.
  EXPECT_EQ(CardVInsertRowInDbF(), kNotFound);
  ASSERT_EQ(CardInstInsertCardToDbF(Program().main_card, true), kSuccess);
  AddToSelectionAndRead();
  EXPECT_EQ(Value(u"V", u"NO"), "7");
  EXPECT_EQ(CardVChkKeyChgF(), kSuccess);
}

TEST_P(RecordRow, TheActionsChangeCopyAndDeleteARecordWithItsLines) {
  CurrentProgram()->base.action_groups |= kPrgMayInsert | kPrgMayUpdate | kPrgMayDelete;
  CurrentProgram()->has_list_group = true;
  for (const char16_t* name : {u"$RIN", u"$RMO", u"$RDE"})
    AtomAddAtomF(ModuleNamed(), name, 0, u"Done", kAtomGlobalText, 2);
  on_event_ = [](uint32_t event, void*, uint64_t& answer) {
    if (event == kEventGlobalText) answer = kProgrammerRefused;  // the record is deleted without a question
  };
  StartAndFind();
  // A blank number still means order 1, and the update brings the 1 back to the form.
  Type(u"V", u"NO", u"");
  Type(u"H", u"ITEM", u"quill");
  EXPECT_EQ(PrgExecRecordActionL(kActUpdateRecord), 0);
  EXPECT_EQ(Value(u"V", u"NO"), "1");
  Type(u"V", u"NO", u"7");
  Type(u"V", u"NAME", u"Eve");
  EXPECT_EQ(PrgExecRecordActionL(kActInsertRecord), 0);
  EXPECT_THAT(Found(), ElementsAre("Nil", "Eve", "Ada", "Tom"));
  SboxSelLineF(3);
  EXPECT_EQ(PrgExecRecordActionL(kActDeleteRecord), 0);
  EXPECT_THAT(Orders(), ElementsAre("-|Nil|0.5", "2|Tom|2.25", "7|Eve|1.5"));
  // The lines of order 7 start with "quill", as the update came before the copy. Those of order 1
  // are gone together with their record.
  EXPECT_THAT(Lines(), ElementsAre("-|1|void", "2|1|cup", "7|1|quill", "7|2|ink", "7|3|-"));
}

TEST_P(RecordRow, CursorsStayOpenOnlyWhereTheDatabaseAllowsIt) {
  StartAndFind();
  EXPECT_EQ(DbCountLive().cursors, 2u);
  // The connection now lacks the capability to keep cursors open. After two more selections none
  // may be left, and the record still has to be read.
  DbTest().connections[connection_].capabilities = kDbRowIds | kDbIndicatorKeys;
  for (uint32_t line : {1, 3}) SboxSelLineF(line);
  EXPECT_EQ(DbCountLive().cursors, 0u);
  EXPECT_EQ(Value(u"V", u"NAME"), "Tom");
}

TEST_P(RecordRow, FailuresOfTheDatabaseAreShownOnceAndAnswered) {
  StartAndFind();
  Type(u"V", u"NAME", u"Eve");
  // Each operation in turn has its first statement fail. It has to pass on the database's own code
  // and tell the user once, not again on the way up.
  for (auto operation : {CardVUpdateRowInDbF, CardVDelRowInDbF, CardVInsertRowInDbF, CardHDelAllLineInDbF,
                         CardVReadRowFromDbF}) {
    DbTest().failures = {{DbOperation::kExecute, 0, {kSqlExecuteError, 1, u"no"}}};
    EXPECT_EQ(operation(), kSqlExecuteError);
    EXPECT_EQ(TakeDbErrors(), 1u);
  }
  // The failures have changed no row, so reading brings back Ada over the Eve that was typed.
  EXPECT_EQ(CardReadOnRecChgF(), kSuccess);
  EXPECT_EQ(Value(u"V", u"NAME"), "Ada");
}

TEST_P(RecordRow, AReportReadsItsOwnGroupWithItsJoinsAndTheFormFollows) {
  AddField({.group = u"P", .name = u"SHOP", .size = 2, .attributes = kAttrKey, .table = u"ORDERS"});
  AddField({.group = u"P",
            .name = u"NO",
            .type = kFldNumber,
            .size = 6,
            .attributes = kAttrKey,
            .table = u"ORDERS"});
  AddField({.group = u"P", .name = u"NAME", .table = u"ORDERS"});
  AddJoin(u"P", u"NAME");
  StartAndFind();
  for (auto [line, name] : {std::pair{3, "Tom"}, {1, "Nil"}, {2, "Ada"}}) {
    ASSERT_EQ(CardPReadRowFromDbF(line), kSuccess);
    EXPECT_EQ(Value(u"P", u"NAME"), name);
    // The record form follows the report to the same record, in whatever order the lines are read.
    EXPECT_EQ(Value(u"V", u"NAME"), name);
  }
  EXPECT_EQ(Value(u"P", u"LABEL"), "Miss");
  Run(u"DELETE FROM ORDERS WHERE NO=2");
  for (uint32_t line : {0, 3, 4}) EXPECT_EQ(CardPReadRowFromDbF(line), kNotFound);
}

}  // namespace
