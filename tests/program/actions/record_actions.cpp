// Tests of writing records, with and without a main card and row identifiers. A second connection looks at
// the result.
#include "program/runtime/transactions.h"
#include "tests/program/records/with_records.h"
#include "tests/support/database_witness.h"
#include "zqkrnl/atom.h"
#include "zqkrnl/fldcnv.h"
#include "zqkrnl/fldprop.h"
#include "zqkrnl/fldsql.h"
#include "zqkrnl/ginstdb.h"
#include "zqkrnl/prgaction.h"

namespace {

using namespace siblings;
using testing::Contains, testing::ElementsAre, testing::IsEmpty;

class RecordActions : public WithRecords, public testing::WithParamInterface<std::tuple<bool, bool>> {
 protected:
  static bool HasCard() { return std::get<0>(GetParam()); }

  void SetUp() override {
    for (const char16_t* name :
         {u"$IAN", u"$RAD", u"$REF", u"$PKC", u"$NTM", u"$RNF", u"$RNI", u"$RNM", u"$RND"})
      AtomAddAtomF(ModuleNamed(), name, 0, name, kAtomMessage, 2);
    for (const char16_t* name : {u"$RIN", u"$RMO", u"$RDE", u"$COD"})
      AtomAddAtomF(ModuleNamed(), name, 0, name, kAtomGlobalText, 2);
    uses_row_ids_ = std::get<1>(GetParam());
    CurrentProgram()->base.action_groups |= kPrgMayInsert | kPrgMayUpdate | kPrgMayDelete;
    if (HasCard()) AddOrderCard();
    StartAndFind();
    Refuse(0);
  }

  // Makes the program's handler return `code` to that event. It also refuses the question before a deletion,
  // so that nobody is asked.
  void Refuse(uint32_t refused, uint64_t code = kProgrammerRefused) {
    on_event_ = [=](uint32_t event, void*, uint64_t& answer) {
      if (event == kEventGlobalText) answer = kProgrammerRefused;
      if (event == refused) answer = code;
    };
  }
  static int64_t Do(uint32_t id) { return PrgProcessActionL(id, 0); }
  // Types by keys, in place of what the field holds.
  static void TypeAsUser(const char16_t* group, const char16_t* name, std::u16string_view text) {
    Form* form = group[0] == u'V' ? static_cast<Form*>(Program().record_form) : List();
    FormSetFocusF(form);
    FormMakeFldCurF(form, Field(group, name), 0, kFormSelectAll, 0);
    platform::driver::TypeText(text);
    platform::driver::Pump();
  }
  // Edits the record and one of its lines, as a user does before that action.
  static void Edit(uint32_t id) {
    if (id == kActDeleteRecord) return;
    if (id == kActInsertRecord) Type(u"V", u"NO", u"7");
    Type(u"V", u"NAME", u"Eve");
    Type(u"H", u"ITEM", u"mug");
  }
  // Returns the committed rows: reading them commits nothing.
  static Texts Stored() {
    return DbLookFromOutside(
        kPath,
        "SELECT IFNULL(NO,'-'),NAME,(SELECT IFNULL(GROUP_CONCAT(IFNULL(ITEM,'?')),'') FROM "
        "LINES WHERE NO IS ORDERS.NO) FROM ORDERS ORDER BY NO");
  }
  void ExpectUntouched() {
    EXPECT_FALSE(DbConnIsWorkB(connection_));
    EXPECT_EQ(Stored(), kAtFirst);
    EXPECT_THAT(Found(), ElementsAre("Nil", "Ada", "Tom"));
  }

  static constexpr uint32_t kWrites[] = {kActInsertRecord, kActUpdateRecord, kActDeleteRecord};
  const Texts kAtFirst = {"-|Nil|void", "1|Ada|pen,ink,?", "2|Tom|cup"};
};

TEST_P(RecordActions, ACopyIsTheRecordThatIsChangedAndDeletedNext) {
  Edit(kActInsertRecord);
  ASSERT_EQ(Do(kActInsertRecord), kSuccess);
  EXPECT_THAT(Found(), ElementsAre("Nil", "Eve", "Ada", "Tom"));
  EXPECT_EQ(Value(u"V", u"NO"), "7");

  Type(u"V", u"NAME", u"Zoe");
  FormSelLineF(List(), 2, kFormWithEvents);
  FormSetFocusF(List());
  Do(kActDeleteLine);
  ASSERT_EQ(Do(kActUpdateRecord), kSuccess);
  EXPECT_THAT(Stored(), ElementsAre(kAtFirst[0], kAtFirst[1], kAtFirst[2], "7|Zoe|mug,?"));
  EXPECT_THAT(Found(), ElementsAre("Nil", "Zoe", "Ada", "Tom"));
  EXPECT_EQ(PrgChkIfAnyChgF(nullptr, 0), 0u);

  ASSERT_EQ(Do(kActDeleteRecord), kSuccess);
  ExpectUntouched();
  EXPECT_EQ(Lines().size(), 5u);
}

class ComputedColumn : public RecordActions {
 protected:
  ComputedColumn() {
    AddField({.group = u"LST", .name = u"LABEL", .table = u"", .column = u""});
    KXGrp::FindGrpPo(u"LST")->ParseSQLSpicingXmlF(
        u"", u"<Sql><ComputedField DestField='LABEL'>'Dear '||NAME</ComputedField></Sql>", false, false);
  }
};

TEST_P(ComputedColumn, FollowsEachSaveAndUndo) {
  CurrentProgram()->commit_delay = -1;
  Type(u"V", u"NAME", u"Eve");
  ASSERT_EQ(Do(kActUpdateRecord), kSuccess);
  EXPECT_THAT(Found(u"LABEL"), ElementsAre("Dear Nil", "Dear Eve", "Dear Tom"));
  Do(kActUndoRecord);
  EXPECT_THAT(Found(u"LABEL"), ElementsAre("Dear Nil", "Dear Ada", "Dear Tom"));

  Edit(kActInsertRecord);
  ASSERT_EQ(Do(kActInsertRecord), kSuccess);
  EXPECT_THAT(Found(u"LABEL"), ElementsAre("Dear Nil", "Dear Eve", "Dear Ada", "Dear Tom"));
  ASSERT_EQ(Do(kActDeleteRecord), kSuccess);
  Do(kActUndoRecord);
  EXPECT_THAT(Found(u"LABEL"), ElementsAre("Dear Nil", "Dear Eve", "Dear Ada", "Dear Tom"));
}

class StampedRecord : public RecordActions {
 protected:
  StampedRecord() {
    EXPECT_EQ(Run(u"ALTER TABLE ORDERS ADD MADE DATE") | Run(u"UPDATE ORDERS SET MADE='2024-02-01'") |
                  DbConnCommitF(connection_),
              kSuccess);
    AddField({.group = u"V",
              .name = u"MADE",
              .type = kFldDate,
              .attributes = kAttrStampOnInsert,
              .table = u"ORDERS"});
  }
};

TEST_P(StampedRecord, KeepsItsMomentWhenACopyIsRefused) {
  Type(u"V", u"NAME", u"Eve");
  EXPECT_EQ(Do(kActInsertRecord), kAlreadyExists);
  EXPECT_THAT(boxes_.TakeTexts(), Contains("$RAD"));
  EXPECT_EQ(Do(kActUpdateRecord), kSuccess);
  EXPECT_THAT(Rows("SELECT NAME,MADE FROM ORDERS WHERE NO=1"), ElementsAre("Eve|2024-02-01"));
}

TEST_P(RecordActions, ARecordWithAnEmptyKeyPartIsWrittenOrRefused) {
  Do(kActFirstRow);
  if (HasCard() && !uses_row_ids_) {  // the card's SELECT doesn't find the row, either
    EXPECT_EQ(Value(u"V", u"NAME"), "");
    return;
  }
  Edit(kActUpdateRecord);
  if (HasCard()) {  // the card's statements cannot name the row
    EXPECT_EQ(Do(kActUpdateRecord), kBadRecord);
    EXPECT_EQ(Do(kActDeleteRecord), kBadRecord);
    EXPECT_THAT(boxes_.TakeTexts(), ElementsAre("$RNM", "$RND"));
    return ExpectUntouched();
  }
  ASSERT_EQ(Do(kActUpdateRecord), kSuccess);
  EXPECT_THAT(Stored(), ElementsAre("-|Eve|mug", kAtFirst[1], kAtFirst[2]));
  ASSERT_EQ(Do(kActDeleteRecordInTransaction), kSuccess);
  EXPECT_THAT(Stored(), ElementsAre(kAtFirst[1], kAtFirst[2]));
  EXPECT_EQ(Lines().size(), 4u);
}

TEST_P(RecordActions, ALineWithAnEmptyKeyPartIsWrittenOrRefused) {
  FldSetFldAttrF(Field(u"H", u"POS"), kAttrKey);
  CardHInitSqlV();
  ASSERT_EQ(DbRunScript(kPath, "UPDATE LINES SET POS=NULL WHERE ITEM='cup'"), u"");
  Do(kActLastRow);
  Type(u"H", u"ITEM", u"mug");
  EXPECT_EQ(Do(kActUpdateRecord), HasCard() ? kBadRecord : kSuccess);
  EXPECT_EQ(Stored().back(), HasCard() ? "2|Tom|cup" : "2|Tom|mug");
  FormDelCurLineF(List());
  EXPECT_EQ(Do(kActUpdateRecord), HasCard() ? kBadRecord : kSuccess);
  EXPECT_EQ(Stored().back(), HasCard() ? "2|Tom|cup" : "2|Tom|");
  EXPECT_THAT(boxes_.TakeTexts(),
              testing::AllOf(testing::SizeIs(HasCard() ? 2 : 0),
                             testing::Each(testing::HasSubstr("one of the lines is not found"))));
}

TEST_P(RecordActions, SavingANewRecordAddsItAndLeavesTheFormerOneAlone) {
  Do(kActNewRecord);
  Type(u"V", u"SHOP", u"A");
  Type(u"V", u"NO", u"7");
  Type(u"V", u"NAME", u"Eve");
  EXPECT_EQ(Do(kActDeleteRecord), kNotFound);
  EXPECT_THAT(boxes_.TakeTexts(), ElementsAre("$RNF"));
  ASSERT_EQ(Do(kActUpdateRecord), kSuccess);
  EXPECT_THAT(Stored(), ElementsAre(kAtFirst[0], kAtFirst[1], kAtFirst[2], "7|Eve|"));
}

TEST_P(RecordActions, AJoinReplacesWhatTheRowHoldsOnlyWhenItsFieldIsChanged) {
  FldSetFldAttrF(Field(u"V", u"NAME"), kAttrJoin);
  FldSetJoinSqlCmdF(Field(u"V", u"NAME"), u"SELECT 9 INTO :V.PRICE FROM ITEMS WHERE ITEM=:V.NAME");
  FldSetFldAttrF(Field(u"H", u"POS"), kAttrJoin);
  FldSetJoinSqlCmdF(Field(u"H", u"POS"), u"SELECT 'mug' INTO :H.ITEM");
  Do(kActNextRow);
  Do(kActPreviousRow);
  EXPECT_EQ(Value(u"V", u"NAME") + Value(u"V", u"PRICE"), "Ada1.50");
  EXPECT_THAT(Items(), ElementsAre("pen", "ink", ""));

  Type(u"V", u"NAME", u"pen");
  ASSERT_EQ(FldExecJoinF(nullptr, Field(u"V", u"NAME"), false), kSuccess);
  Type(u"H", u"POS", u"8");
  ASSERT_EQ(FldExecJoinF(nullptr, Field(u"H", u"POS"), false), kSuccess);
  EXPECT_EQ(Value(u"V", u"PRICE") + Value(u"H", u"ITEM"), "9.00mug");
}

TEST_P(RecordActions, AWrongValueInALineIsNoFaultOfTheApplication) {
  Type(u"H", u"ITEM", u"mug");
  FormSelLineF(List(), 2, kFormWithEvents);
  Type(u"H", u"POS", u"two");
  EXPECT_EQ(Do(kActUpdateRecord), kAlreadyShown);
  EXPECT_EQ(FormGetCurLineU(List()), 2u);
  EXPECT_EQ(Value(u"H", u"POS"), "two");
  ExpectUntouched();
}

TEST_P(RecordActions, RestoringGivesTheStoredValueAlsoAfterAFailedSave) {
  Type(u"V", u"NAME", u"Eve");
  FldCnvValToDbValF(Field(u"V", u"NAME"));
  FormSetFocusF(Program().record_form);
  FormMakeFldCurF(Program().record_form, Field(u"V", u"NAME"), 0, 0, 0);
  Do(kActRestoreField);
  EXPECT_EQ(Value(u"V", u"NAME"), "Ada");
}

TEST_P(RecordActions, AnEditedKeyNeverHitsAnotherRecord) {
  for (uint32_t id : {kActUpdateRecord, kActDeleteRecord, kActDeleteRecordInTransaction}) {
    Type(u"V", u"NO", u"2");
    Type(u"V", u"NAME", u"Eve");
    EXPECT_EQ(Do(id), kPrimaryKeyChanged) << id;
    EXPECT_THAT(boxes_.TakeTexts(), ElementsAre("$PKC"));
    ExpectUntouched();
  }
  EXPECT_EQ(Do(kActInsertRecord), kAlreadyExists);
  EXPECT_THAT(boxes_.TakeTexts(), ElementsAre("$RAD"));
  ExpectUntouched();

  Type(u"V", u"NO", u"");
  EXPECT_EQ(Do(kActUpdateRecord), kSuccess);
  EXPECT_THAT(Stored(), ElementsAre(kAtFirst[0], "1|Eve|pen,ink,?", kAtFirst[2]));
}

TEST_P(RecordActions, ARefusalBeforeOrAfterTheWritingLeavesNothingPending) {
  const std::pair<uint32_t, uint32_t> cases[] = {
      {kActInsertRecord, kEventBeforeCardInsert}, {kActInsertRecord, kEventAfterCardInsert},
      {kActUpdateRecord, kEventBeforeCardUpdate}, {kActUpdateRecord, kEventAfterCardUpdate},
      {kActDeleteRecord, kEventBeforeCardDelete}, {kActDeleteRecord, kEventAfterCardDelete}};
  for (auto [id, event] : cases) {
    SCOPED_TRACE(event);
    Refuse(event);
    SboxSelLineF(2);
    Edit(id);
    EXPECT_EQ(Do(id), kProgrammerRefused);
    ExpectUntouched();
    EXPECT_EQ(Value(u"V", u"NAME"), id == kActDeleteRecord ? "Ada" : "Eve");
    EXPECT_EQ(Items().size(), 3u);
  }
}

// What handlers have written for the copy is taken back with it, and what was typed stays.
TEST_P(RecordActions, ARefusedCopyLeavesTheRecordAsItWas) {
  for (const uint32_t moment :
       {kEventBeforeCardInsert, kEventBeforeRowInsert, kEventAfterRowInsert, kEventAfterCardInsert}) {
    SCOPED_TRACE(moment);
    SboxSelLineF(2);
    Type(u"V", u"NO", u"7");
    Type(u"V", u"NAME", u"Eve");
    FormSelLineF(List(), 2, kFormWithEvents);
    TypeAsUser(u"H", u"ITEM", u"mug");
    on_event_ = [=](uint32_t event, void*, uint64_t& answer) {
      if (event == kEventGlobalText || event == kEventAfterCardInsert) answer = kProgrammerRefused;
      if (event != moment) return;
      FldChgValF(nullptr, Field(u"V", u"PRICE"), u"9", true);
      FldChgValF(nullptr, Field(u"H", u"ITEM"), u"new", true);
    };
    EXPECT_EQ(Do(kActInsertRecord), kProgrammerRefused);
    Refuse(0);
    ExpectUntouched();
    EXPECT_EQ(Value(u"V", u"NAME") + Value(u"V", u"PRICE"), "Eve1.50");
    EXPECT_THAT(Items(), ElementsAre("pen", "mug", ""));
    EXPECT_EQ(FormGetCurLineU(List()), 2u);
    EXPECT_EQ(FormGetSelFldH(List()), Field(u"H", u"ITEM"));

    Type(u"V", u"NO", u"1");
    // Somebody else changes the line.
    ASSERT_EQ(DbRunScript(kPath, "UPDATE LINES SET ITEM='cap' WHERE ITEM='ink'"), u"");
    EXPECT_NE(Do(kActUpdateRecord), kSuccess);
    EXPECT_THAT(boxes_.TakeTexts(), Contains(testing::StartsWith("Somebody else has changed")));
    ASSERT_EQ(Do(kActUpdateRecord), kSuccess);
    EXPECT_THAT(Orders(), Contains("1|Eve|1.5"));
    EXPECT_THAT(Lines(), testing::IsSupersetOf({"1|1|pen", "1|2|mug", "1|3|-"}));
    ASSERT_EQ(DbRunScript(kPath,
                          "UPDATE ORDERS SET NAME='Ada' WHERE NO=1;"
                          "UPDATE LINES SET ITEM='ink' WHERE ITEM='mug'"),
              u"");
  }
}

// Handlers change a value that nobody has typed, such as a total, before the record is written and after it.
TEST_P(RecordActions, WhatHandlersOfASaveChangeIsWrittenOrStaysChanged) {
  for (uint32_t event : {kEventBeforeCardUpdate, kEventAfterCardUpdate}) {
    SCOPED_TRACE(event);
    on_event_ = [&](uint32_t raised, void*, uint64_t&) {
      if (raised == event) FldChgValF(nullptr, Field(u"V", u"PRICE"), u"9", false);
    };
    SboxSelLineF(2);
    Type(u"V", u"NAME", event == kEventBeforeCardUpdate ? u"Eve" : u"Ida");
    ASSERT_EQ(Do(kActUpdateRecord), kSuccess);
    on_event_ = nullptr;
    if (event == kEventAfterCardUpdate) {
      EXPECT_THAT(Orders(), Contains("1|Ida|1"));
      EXPECT_EQ(Do(kActUpdateRecord), kSuccess);
    }
    EXPECT_THAT(Orders(), Contains(event == kEventBeforeCardUpdate ? "1|Eve|9" : "1|Ida|9"));
    EXPECT_EQ(PrgChkIfAnyChgF(nullptr, 0), kSuccess);
    ASSERT_EQ(Run(u"UPDATE ORDERS SET PRICE=1 WHERE NO=1"), kSuccess);
    ASSERT_EQ(DbConnCommitF(connection_), kSuccess);
  }
  on_event_ = [&](uint32_t raised, void*, uint64_t&) {
    if (raised == kEventAfterCardInsert) FldChgValF(nullptr, Field(u"V", u"PRICE"), u"8", true);
  };
  SboxSelLineF(2);
  Type(u"V", u"NO", u"7");
  ASSERT_EQ(Do(kActInsertRecord), kSuccess);
  EXPECT_EQ(Do(kActUpdateRecord), kSuccess);
  EXPECT_THAT(Orders(), Contains("7|Ida|8"));
}

TEST_P(RecordActions, CancellingTheConfirmationUndoesAllAlthoughTheTimerFires) {
  CurrentProgram()->confirm_level = 1;
  MboxAddCallBackV(1, [](uint32_t, const char16_t*, const char16_t*, uint32_t, uint32_t*) {
    PrgOnTimerV(nullptr, 1);
    return 1;
  });
  for (uint32_t row = HasCard() ? 2 : 1; row <= 3; ++row) {
    for (uint32_t id : kWrites) {
      SCOPED_TRACE(testing::Message() << id << " on row " << row);
      SboxSelLineF(row);
      Edit(id);
      boxes_.Answer({kAnswerCancel});
      EXPECT_EQ(Do(id), id == kActDeleteRecord ? 0 : kPrgActionUndone);
      EXPECT_EQ(boxes_.Take().size(), 1u);
      ExpectUntouched();
      EXPECT_EQ(SboxGetCurPosUl(), row);
      EXPECT_EQ(Value(u"V", u"NAME"), Found()[row - 1]);
    }
  }
  MboxRemoveCallBackF(1);
}

TEST_P(RecordActions, UndoWorksOnceAndOnlyBeforeTheCommit) {
  const auto nothing_to_undo = ElementsAre("No transaction to cancel.");
  CurrentProgram()->commit_delay = -1;
  for (uint32_t id : {kActUpdateRecord, kActDeleteRecord}) {
    Edit(id);
    ASSERT_EQ(Do(id), kSuccess);
    FormSelLineF(SboxGetMainSBoxFormHndH(), 1, kFormWithoutEvents);
    Do(kActUndoRecord);
    ExpectUntouched();
    EXPECT_EQ(Value(u"V", u"NAME"), "Ada");
    Do(kActUndoRecord);
    EXPECT_THAT(boxes_.TakeTexts(), nothing_to_undo);
    ExpectUntouched();
  }
  Edit(kActUpdateRecord);
  Do(kActUpdateRecord);
  PrgOnTimerV(nullptr, 1);
  Do(kActUndoRecord);
  EXPECT_THAT(boxes_.TakeTexts(), nothing_to_undo);
  EXPECT_THAT(Stored(), Contains("1|Eve|mug,ink,?"));
  EXPECT_THAT(Found(), ElementsAre("Nil", "Eve", "Tom"));
}

// The commit comes at once, or later by the timer, while the user types on.
TEST_P(RecordActions, ASaveWhoseCommitFailsIsOwedWithAllThatTheFormHolds) {
  for (int32_t delay : {0, -1}) {
    for (bool loses : {false, true}) {
      SCOPED_TRACE(testing::Message() << "delay " << delay << ", loses the transaction: " << loses);
      CurrentProgram()->commit_delay = delay;
      const auto do_in_vain = [&](uint32_t id, const char* message) {
        const Texts found = Found(), stored = Stored();
        DbTest().failures = {{DbOperation::kCommit, 0, {kFlushError, 13, u"disk full"}, loses}};
        EXPECT_EQ(Do(id) == kSuccess, delay != 0);
        if (delay && id == kActUpdateRecord) Type(u"V", u"PRICE", u"7");
        PrgOnTimerV(nullptr, kCommitTimer);
        EXPECT_THAT(boxes_.TakeTexts(), ElementsAre(testing::StartsWith(message)));
        EXPECT_FALSE(DbConnIsWorkB(connection_));
        EXPECT_EQ(Found(), found);
        EXPECT_EQ(Stored(), stored);
      };
      const auto do_again = [&](uint32_t id) {
        EXPECT_EQ(Do(id), kSuccess);
        PrgOnTimerV(nullptr, kCommitTimer);
      };

      Type(u"V", u"NAME", u"Eve");
      FormSetFocusF(List());
      FormSelLineF(List(), 2, kFormWithEvents);
      Do(kActDeleteLine);
      FormSelLineF(List(), 1, kFormWithEvents);
      Type(u"H", u"ITEM", u"mug");
      ASSERT_EQ(FormAppendLineF(List()), kSuccess);
      Type(u"H", u"POS", u"9");
      Type(u"H", u"ITEM", u"new");
      do_in_vain(kActUpdateRecord, "The record is not saved.");
      do_again(kActUpdateRecord);
      EXPECT_EQ(Stored()[1], "1|Eve|mug,?,new");
      EXPECT_THAT(Orders(), Contains(delay ? "1|Eve|7" : "1|Eve|1.5"));

      Type(u"V", u"NO", u"7");
      do_in_vain(kActInsertRecord, "The record is not saved.");
      do_again(kActInsertRecord);
      EXPECT_EQ(Stored().back(), "7|Eve|mug,?,new");

      const uint32_t row = SboxGetCurPosUl();
      do_in_vain(kActDeleteRecord, "The record is not deleted.");
      SboxSelLineF(row);  // the next record was shown already
      do_again(kActDeleteRecord);

      ASSERT_EQ(DbRunScript(kPath,
                            "DELETE FROM LINES WHERE POS=9;"
                            "UPDATE ORDERS SET NAME='Ada',PRICE=1.5 WHERE NO=1;"
                            "UPDATE LINES SET ITEM='pen' WHERE NO=1 AND POS=1;"
                            "INSERT INTO LINES VALUES('A',1,2,'ink')"),
                u"");
      FindAllOrders();
      SboxSelLineF(2);
    }
  }
}

// What a macro-command has changed while the user typed is shown once he has saved.
TEST_P(RecordActions, ASaveThatShowsTheRecordAgainIsOwedWhenItsCommitFails) {
  CurrentProgram()->commit_delay = -1;
  CurrentProgram()->record_is_stale = true;
  Type(u"H", u"ITEM", u"mug");
  DbTest().failures = {{DbOperation::kCommit, 0, {kFlushError, 13, u"disk full"}, true}};
  Do(kActUpdateRecord);
  PrgOnTimerV(nullptr, kCommitTimer);
  EXPECT_THAT(boxes_.TakeTexts(), ElementsAre(testing::StartsWith("The record is not saved.")));
  ExpectUntouched();
  EXPECT_EQ(Do(kActUpdateRecord), kSuccess);
  EXPECT_EQ(Stored()[1], "1|Ada|mug,ink,?");
}

// With a card, the record shows what the database has put in even before the commit. When the commit fails,
// the next save writes all again.
TEST_P(RecordActions, ASaveShowsWhatTheDatabasePutsInAndTheUserStaysInHisLine) {
  CurrentProgram()->commit_delay = HasCard() ? -1 : 0;
  FldSetFldAttrF(Field(u"V", u"PRICE"), kAttrNotUpdated);
  ASSERT_EQ(DbRunScript(kPath,
                        "CREATE TRIGGER STAMP AFTER UPDATE OF ITEM ON LINES BEGIN"
                        " UPDATE ORDERS SET PRICE=length(new.ITEM) WHERE NO=new.NO; END"),
            u"");
  FormSetFocusF(List());
  FormSelLineF(List(), 2, kFormWithEvents);
  Type(u"H", u"ITEM", u"paper");
  ASSERT_EQ(DbRunScript(kPath, "UPDATE ORDERS SET NAME='Eve' WHERE NO=1"),
            u"");  // the record to which the price belongs
  ASSERT_EQ(Do(kActUpdateRecord), kSuccess);
  EXPECT_EQ(Value(u"V", u"PRICE"), "5.00");
  EXPECT_EQ(Value(u"V", u"NAME"), "Eve");
  EXPECT_EQ(PrgChkIfAnyChgF(nullptr, 0), 0u);
  EXPECT_EQ(FormGetCurLineU(List()), 2u);
  EXPECT_EQ(Value(u"H", u"ITEM"), "paper");
  if (!HasCard()) return;

  DbTest().failures = {{DbOperation::kCommit, 0, {kFlushError, 13, u"disk full"}, true}};
  PrgOnTimerV(nullptr, kCommitTimer);
  EXPECT_THAT(boxes_.TakeTexts(), ElementsAre(testing::StartsWith("The record is not saved.")));
  EXPECT_EQ(Stored()[1], "1|Eve|pen,ink,?");
  ASSERT_EQ(Do(kActUpdateRecord), kSuccess);
  EXPECT_THAT(Orders(), Contains("1|Eve|5"));
  EXPECT_EQ(Stored()[1], "1|Eve|pen,paper,?");
}

// Handlers turn the name round: it stands backwards in its table.
TEST_P(RecordActions, WhatHandlersConvertIsNeverSavedRaw) {
  if (!HasCard()) return;
  FldSetFldAttrF(Field(u"V", u"PRICE"), kAttrNotUpdated);  // so the save reads the price from the row
  static PrgEventHandler others;
  others = PrgRegisterEventHandlerP([](uint32_t event, void* object, void* argument, uint64_t* answer) {
    constexpr uint64_t kSaveIt = 2;
    if (event == kEventLeaveChangedRecord) *answer = kSaveIt;
    const bool is_read = event == kEventFldDbToValue;
    if (!is_read && event != kEventFldValueToDb) return others(event, object, argument, answer);
    _FldS* field = static_cast<const _FldEventInfoS*>(object)->field;
    if (field != Field(u"V", u"NAME")) return;
    const std::u16string text((is_read ? field->DbValue() : field->Value()).Text());
    (is_read ? field->SameValue() : field->DbValue()).Put(std::u16string(text.rbegin(), text.rend()));
  });
  for (const uint32_t event : {kEventFldDbToValue, kEventFldValueToDb}) SptEnableEventV(event, true);
  Do(kActNextRow);
  for (const char16_t* item : {u"mug", u"jug"}) {
    EXPECT_EQ(Value(u"V", u"NAME"), "moT");
    Type(u"H", u"ITEM", item);
    ASSERT_EQ(Do(kActUpdateRecord), kSuccess);
    EXPECT_EQ(Stored()[2], "2|Tom|" + platform::Utf8(item));
  }
  Type(u"H", u"ITEM", u"tub");
  TypeAsUser(u"V", u"NAME", u"adA");  // typed to search by it: the record is saved first, with its own name
  CurrentProgram()->typing.could_be_saved = true;
  Do(kActDirectSearch);
  EXPECT_EQ(Stored()[2], "2|Tom|tub");
  EXPECT_EQ(Value(u"V", u"NAME"), "adA");
}

TEST_P(RecordActions, ALineThatIsSavedAtTheSecondAttemptIsNoNewOne) {
  Do(kActNewRecord);
  Type(u"V", u"SHOP", u"A");
  Type(u"V", u"NO", u"7");
  FormSetFocusF(List());
  Do(kActInsertLine);
  Type(u"H", u"POS", u"1");
  Type(u"H", u"ITEM", u"mug");
  DbTest().failures = {{DbOperation::kCommit, 0, {kFlushError, 13, u"disk full"}, true}};
  EXPECT_NE(Do(kActInsertRecord), kSuccess);
  EXPECT_EQ(boxes_.TakeTexts().size(), 1u);
  EXPECT_EQ(Do(kActInsertRecord), kSuccess);
  EXPECT_EQ(PrgChkIfAnyChgF(nullptr, 0), 0u);
  Type(u"H", u"POS", u"2");
  EXPECT_EQ(Do(kActUpdateRecord), kSuccess);
  EXPECT_THAT(Stored(), Contains("7||mug"));
}

// Something else has failed before the timer fires, and the database has ended the transaction.
TEST_P(RecordActions, ASaveThatIsLostBeforeItsCommitCountsAsAChangeAndIsToldFirst) {
  CurrentProgram()->commit_delay = -1;
  _FldS* name = FldGrpFindFldH(u"V", u"NAME");
  FormSetFocusF(Program().record_form);
  FormMakeFldCurF(Program().record_form, name, 0, kFormSelectAll, 0);
  for (uint32_t next : {kActUpdateRecord, kActInsertRecord, kActUndoRecord, kActLastRow, kActDirectSearch}) {
    for (uint32_t id : {kActUpdateRecord, kActInsertRecord}) {
      SCOPED_TRACE(testing::Message() << id << ", then " << next);
      Edit(id);
      ASSERT_EQ(Do(id), kSuccess);
      DbTest().failures = {{DbOperation::kExecute, 0, {kSqlExecuteError, 13, u"disk full"}, true}};
      DbCursor other;
      EXPECT_NE(other.Open(connection_, u"SELECT 1 FROM ORDERS", kReportNever) || DbExecF(other), kSuccess);
      EXPECT_NE(PrgChkIfAnyChgF(nullptr, 0), 0u);
      Do(next);
      EXPECT_THAT(boxes_.TakeTexts(), ElementsAre(testing::StartsWith("The record is not saved.")));
      ExpectUntouched();
      EXPECT_EQ(Value(u"V", u"NAME"), "Eve");
      EXPECT_TRUE(FldIsValChgB(name));

      ASSERT_EQ(Do(id), kSuccess);
      EXPECT_TRUE(DbConnIsWorkB(connection_));
      Do(kActUndoRecord);
      ExpectUntouched();
    }
  }
}

// A handler runs out of memory at each of these moments.
TEST_P(RecordActions, ALackOfMemoryTakesTheSaveBackAndShowsNoPartOfARecord) {
  CurrentProgram()->commit_delay = -1;
  const auto lack_memory_at = [&](uint32_t moment) {
    on_event_ = [=](uint32_t event, void*, uint64_t& answer) {
      if (event == kEventGlobalText) answer = kProgrammerRefused;
      if (event == moment) throw std::bad_alloc();
    };
  };
  for (auto [id, moment] : {std::pair{kActInsertRecord, kEventAfterCardInsert},
                            {kActUpdateRecord, kEventAfterCardUpdate},
                            {kActDeleteRecord, kEventAfterCardDelete}}) {
    SCOPED_TRACE(id);
    Edit(id);
    lack_memory_at(moment);
    EXPECT_EQ(Do(id), kOutOfMemory);
    EXPECT_THAT(boxes_.TakeTexts(), ElementsAre(testing::StartsWith("The changes are not saved.")));
    ExpectUntouched();
    EXPECT_EQ(PrgChkIfAnyChgF(nullptr, 0) != 0, id != kActDeleteRecord);
    Refuse(0);
    EXPECT_EQ(Do(id), kSuccess);
    Do(kActUndoRecord);
    ExpectUntouched();
  }

  lack_memory_at(kEventAfterCardRead);
  Do(kActLastRow);
  EXPECT_THAT(boxes_.TakeTexts(), ElementsAre("Out of memory"));
  EXPECT_EQ(Value(u"V", u"NAME"), "");
  EXPECT_THAT(Items(), IsEmpty());
}

TEST_P(RecordActions, WhatAHandlerThrowsTakesTheSaveBack) {
  CurrentProgram()->commit_delay = -1;
  for (auto [id, moment] : {std::pair{kActInsertRecord, kEventAfterRowInsert},
                            {kActDeleteRecord, kEventAfterCardDelete},
                            {kActUpdateRecord, kEventAfterRowUpdate}}) {
    SCOPED_TRACE(id);
    SboxSelLineF(2);
    Edit(id);
    on_event_ = [moment = moment](uint32_t event, void*, uint64_t& answer) {
      if (event == kEventGlobalText) answer = kProgrammerRefused;
      if (event == moment) throw std::runtime_error("a mistake");
    };
    EXPECT_THROW(Do(id), std::runtime_error);
    EXPECT_THAT(boxes_.TakeTexts(), ElementsAre(testing::StartsWith("The changes are not saved.")));
    ExpectUntouched();
    Refuse(0);
    EXPECT_EQ(Do(id), kSuccess);
    if (id == kActUpdateRecord) break;
    Do(kActUndoRecord);
    ExpectUntouched();
  }
  EXPECT_EQ(DbConnCommitF(connection_), kSuccess);
  EXPECT_THAT(Stored(), Contains("1|Eve|mug,ink,?"));
}

TEST_P(RecordActions, AHandlerNeitherLeavesNorCommitsWhatIsHalfWritten) {
  constexpr uint32_t kDeeds[] = {kActNextRow,      kActNewSearch,    kActNewRecord, kActInsertRecord,
                                 kActUpdateRecord, kActDeleteRecord, kActUndoRecord};
  for (const uint32_t moment : {kEventBeforeCardUpdate, kEventAfterRowUpdate, kEventAfterCardUpdate}) {
    for (const uint32_t deed : kDeeds) {
      SCOPED_TRACE(testing::Message() << deed << " at " << moment);
      SboxSelLineF(2);
      Edit(kActUpdateRecord);
      on_event_ = [&, moved = false](uint32_t event, void*, uint64_t& answer) mutable {
        if (event == kEventGlobalText) answer = kProgrammerRefused;
        if (event != moment || std::exchange(moved, true)) return;
        Do(deed);
        EXPECT_EQ(StartDataTransaction(), kSuccess);
        EXPECT_EQ(Stored(), kAtFirst);
      };
      EXPECT_EQ(Do(kActUpdateRecord), kSuccess);
      Refuse(0);
      EXPECT_EQ(SboxGetCurPosUl(), 2u);
      EXPECT_EQ(Value(u"V", u"NAME"), "Eve");
      EXPECT_THAT(Stored(), ElementsAre("-|Nil|void", "1|Eve|mug,ink,?", "2|Tom|cup"));
      ASSERT_EQ(DbRunScript(kPath,
                            "UPDATE ORDERS SET NAME='Ada' WHERE NO=1;"
                            "UPDATE LINES SET ITEM='pen' WHERE ITEM='mug'"),
                u"");
    }
  }
  EXPECT_THAT(boxes_.TakeTexts(), IsEmpty());
}

TEST_P(RecordActions, ALineThatFailsTakesItsRecordBack) {
  ASSERT_EQ(DbRunScript(kPath, "INSERT INTO LINES VALUES('A',1,9,'new')"), u"");
  Type(u"V", u"NAME", u"Eve");
  Type(u"H", u"POS", u"9");
  EXPECT_EQ(Do(kActUpdateRecord), kAlreadyExists);
  EXPECT_THAT(boxes_.TakeTexts(), ElementsAre("$RAD"));
  EXPECT_THAT(Orders(), Contains("1|Ada|1.5"));
  EXPECT_EQ(Lines().size(), 6u);

  Type(u"H", u"POS", u"8");
  EXPECT_EQ(Do(kActUpdateRecord), kSuccess);
  EXPECT_THAT(Stored(), Contains("1|Eve|pen,ink,?,new"));
}

// Here the lines' group has a field for the key of their record, too.
TEST_P(RecordActions, ALineThatGetsAnotherKeyKeepsWhatOthersHaveMadeOfItMeanwhile) {
  if (HasCard()) return;
  AddField({.group = u"H",
            .name = u"OWNER",
            .type = kFldNumber,
            .size = 6,
            .attributes = kAttrKey,
            .table = u"LINES",
            .column = u"NO"});
  CardChkStdGrpF(false);
  CardHInitSqlV();
  Do(kActLastRow);
  Do(kActPreviousRow);
  ASSERT_EQ(DbRunScript(kPath, "UPDATE LINES SET ITEM='nib' WHERE NO=1 AND POS=1"), u"");
  Type(u"H", u"POS", u"9");
  ASSERT_EQ(Do(kActUpdateRecord), kSuccess);
  EXPECT_THAT(Lines(), Contains("1|9|nib"));
}

// A user may take his time to read why a line was refused.
TEST_P(RecordActions, NobodyIsLockedOutWhileAFailureIsRead) {
  static uint32_t messages, refused_writes;
  messages = refused_writes = 0;
  ASSERT_EQ(
      DbRunScript(kPath,
                  "CREATE TRIGGER REFUSE BEFORE UPDATE ON LINES BEGIN SELECT RAISE(ABORT,'not now'); END"),
      u"");
  MboxAddCallBackV(1, [](uint32_t, const char16_t*, const char16_t*, uint32_t, uint32_t*) {
    ++messages;
    refused_writes += !DbRunScript(kPath, "UPDATE ORDERS SET PRICE=3 WHERE NO=2").empty();
    return 1;
  });
  Edit(kActUpdateRecord);
  EXPECT_NE(Do(kActUpdateRecord), kSuccess);
  MboxRemoveCallBackF(1);
  EXPECT_GT(messages, 0u);
  EXPECT_EQ(refused_writes, 0u);
  boxes_.TakeTexts();
  TakeDbErrors();
}

TEST_P(RecordActions, SavingWhatAnotherProgramHasDeletedIsRefused) {
  ASSERT_EQ(DbRunScript(kPath, "DELETE FROM LINES WHERE NO=1; DELETE FROM ORDERS WHERE NO=1"), u"");
  for (auto [group, name] : {std::pair{u"H", u"POS"}, {u"V", u"NAME"}}) {
    Type(group, name, u"9");
    EXPECT_EQ(Do(kActUpdateRecord), kBadRecord);
    EXPECT_THAT(boxes_.TakeTexts(), ElementsAre("$RNF"));
    EXPECT_THAT(Lines(), ElementsAre("-|1|void", "2|1|cup"));
  }
}

TEST_P(RecordActions, ADeletionShowsTheNextRecord) {
  ASSERT_EQ(Do(kActDeleteRecord), kSuccess);
  EXPECT_EQ(Value(u"V", u"NAME"), "Tom");
  EXPECT_THAT(Items(), ElementsAre("cup"));
  Type(u"V", u"NAME", u"Eve");
  ASSERT_EQ(Do(kActUpdateRecord), kSuccess);
  EXPECT_THAT(Stored(), ElementsAre(kAtFirst[0], "2|Eve|cup"));
  ASSERT_EQ(Do(kActDeleteRecord), kSuccess);
  Do(kActFirstRow);
  EXPECT_THAT(Found(), ElementsAre("Nil"));
}

TEST_P(RecordActions, TheRecordShownAfterInsertingOrDeletingEndsNoTimeForUndoing) {
  CurrentProgram()->commit_delay = -1;
  for (auto [id, shown] : {std::pair{kActInsertRecord, "Eve"}, {kActDeleteRecord, "Tom"}}) {
    SCOPED_TRACE(id);
    Edit(id);
    Type(u"H", u"ITEM", u"mug");
    ASSERT_EQ(Do(id), kSuccess);
    EXPECT_EQ(Value(u"V", u"NAME"), shown);
    EXPECT_EQ(PrgChkIfAnyChgF(nullptr, 0), 0u);
    Do(kActUndoRecord);
    ExpectUntouched();
    EXPECT_EQ(Value(u"V", u"NAME"), "Ada");
  }
  ASSERT_EQ(Do(kActDeleteRecord), kSuccess);
  Type(u"V", u"NAME", u"Zoe");
  ASSERT_EQ(Do(kActUpdateRecord), kSuccess);
  Do(kActUndoRecord);
  EXPECT_EQ(Value(u"V", u"NAME"), "Tom");
  EXPECT_THAT(Stored(), ElementsAre(kAtFirst[0], kAtFirst[2]));
}

TEST_P(RecordActions, ARowWhoseRecordIsGoneShowsNoOther) {
  ASSERT_EQ(DbRunScript(kPath, "DELETE FROM LINES WHERE NO=2; DELETE FROM ORDERS WHERE NO=2"), u"");
  Do(kActLastRow);
  EXPECT_EQ(Value(u"V", u"NAME"), "");
  EXPECT_THAT(Items(), IsEmpty());
  EXPECT_EQ(PrgChkIfAnyChgF(nullptr, 0), 0u);
  EXPECT_NE(Do(kActDeleteRecordInTransaction), kSuccess);
  EXPECT_THAT(boxes_.TakeTexts(), ElementsAre("$RNF"));
  EXPECT_THAT(Stored(), ElementsAre(kAtFirst[0], kAtFirst[1]));

  Do(kActNewRecord);
  Type(u"V", u"SHOP", u"A");
  Type(u"V", u"NO", u"7");
  EXPECT_EQ(Do(kActUpdateRecord), kSuccess);
  EXPECT_THAT(Stored(), ElementsAre(kAtFirst[0], kAtFirst[1], "7||"));
}

TEST_P(RecordActions, NothingIsWrittenWithoutChangeValidValuesOrTheActionGroup) {
  EXPECT_EQ(Do(kActUpdateRecord), kNotFound);
  EXPECT_THAT(boxes_.TakeTexts(), ElementsAre("$NTM"));

  Type(u"H", u"POS", u"");
  EXPECT_EQ(Do(kActUpdateRecord), kAlreadyShown);
  Type(u"V", u"SHOP", u"");
  EXPECT_EQ(Do(kActInsertRecord), kInvalidValue);
  EXPECT_EQ(FormCurFldH(FormWithFocusH()), Field(u"V", u"SHOP"));
  boxes_.Take();

  CurrentProgram()->base.action_groups &= ~kPrgManagesRecords;
  EXPECT_EQ(Do(kActDeleteRecordInTransaction), 1);
  ExpectUntouched();
}

TEST_P(RecordActions, ANewRecordTakesNoLinesOfTheFormerOne) {
  FormSetFocusF(List());
  FormDelCurLineF(List());
  Do(kActNewRecord);
  EXPECT_EQ(FormWithFocusH(), CurrentProgram()->record_form);
  EXPECT_THAT(Items(), IsEmpty());
  EXPECT_EQ(PrgChkIfAnyChgF(nullptr, 0), 0u);
  Type(u"V", u"SHOP", u"A");
  Type(u"V", u"NO", u"7");
  Type(u"V", u"NAME", u"Eve");
  FormSetFocusF(List());
  Do(kActInsertLine);
  Do(kActInsertLine);  // the first one still waits to be filled in
  EXPECT_EQ(FormGetLineCountU(List()), 1u);
  Type(u"H", u"POS", u"1");
  Type(u"H", u"ITEM", u"mug");
  ASSERT_EQ(Do(kActInsertRecord), kSuccess);
  EXPECT_THAT(Stored(), ElementsAre(kAtFirst[0], kAtFirst[1], kAtFirst[2], "7|Eve|mug"));
}

TEST_P(RecordActions, ANewRecordNeedsItsRequiredFields) {
  _FldS* name = FldGrpFindFldH(u"V", u"NAME");
  FldSetFldAttrF(name, FldGetFldAttrUl(name) | kAttrRequired);
  Do(kActNewRecord);
  Type(u"V", u"SHOP", u"A");
  Type(u"V", u"NO", u"7");
  EXPECT_EQ(Do(kActInsertRecord), kInvalidValue);
  ExpectUntouched();
}

TEST_P(RecordActions, WhatOthersHaveChangedMeanwhileIsReplacedOnlyOnceItWasTold) {
  const struct {
    const char16_t *group, *name, *typed;
    const char *others, *told;  // null: no change of others is replaced
    const char* stored;
  } cases[] = {
      {u"V", u"NAME", u"Eve", "UPDATE ORDERS SET NAME='Zoe' WHERE NO=1",
       "\"NAME\" meanwhile. Their value: Zoe.", "1|Eve|1.5|pen"},
      {u"V", u"PRICE", u"3", "UPDATE ORDERS SET PRICE=NULL WHERE NO=1",
       "\"PRICE\" meanwhile. Their value: (empty).", "1|Ada|3|pen"},
      {u"H", u"ITEM", u"mug", "UPDATE LINES SET ITEM='cap' WHERE NO=1 AND POS=1",
       "\"ITEM\" meanwhile. Their value: cap.", "1|Ada|1.5|mug"},
      {u"V", u"NAME", u"Eve", "UPDATE ORDERS SET NAME='Eve',PRICE=7 WHERE NO=1", nullptr, "1|Eve|7|pen"},
      {u"H", u"ITEM", u"mug", "UPDATE LINES SET ITEM='cap' WHERE NO=1 AND POS=2", nullptr, "1|Ada|1.5|mug"},
  };
  constexpr const char* kRow =
      "SELECT NO,NAME,PRICE,(SELECT ITEM FROM LINES WHERE NO=1 AND POS=1) FROM ORDERS WHERE NO=1";
  for (const auto& test : cases) {
    SCOPED_TRACE(test.others);
    ASSERT_EQ(DbRunScript(kPath,
                          "UPDATE ORDERS SET NAME='Ada',PRICE=1.5 WHERE NO=1;"
                          "UPDATE LINES SET ITEM='pen' WHERE NO=1 AND POS=1"),
              u"");
    ASSERT_EQ(SboxSelLineF(2), kSuccess);
    TypeAsUser(test.group, test.name, test.typed);
    ASSERT_EQ(DbRunScript(kPath, test.others), u"");
    const Texts others = DbLookFromOutside(kPath, kRow);
    if (test.told) {
      EXPECT_EQ(Do(kActUpdateRecord), kProgrammerRefused);
      EXPECT_THAT(boxes_.TakeTexts(),
                  ElementsAre(std::string("Somebody else has changed ") + test.told +
                              " Nothing is saved. Save once more to replace it with yours."));
      EXPECT_EQ(DbLookFromOutside(kPath, kRow), others);
      EXPECT_EQ(Value(test.group, test.name),
                platform::Utf8(test.typed) + (test.typed[0] == '3' ? ".00" : ""));
    }
    EXPECT_EQ(Do(kActUpdateRecord), kSuccess);
    EXPECT_EQ(Rows(kRow), Texts{test.stored});
  }
}

TEST_P(RecordActions, WhatTheUserHasSavedHimselfIsNoChangeOfOthers) {
  const auto type_all = [](const char16_t* name, const char16_t* price, const char16_t* item) {
    TypeAsUser(u"V", u"NAME", name);
    TypeAsUser(u"V", u"PRICE", price);
    TypeAsUser(u"H", u"ITEM", item);
  };
  type_all(u"Eve", u"3", u"mug");
  EXPECT_EQ(Do(kActUpdateRecord), kSuccess);
  type_all(u"Eva", u"4", u"cap");
  EXPECT_EQ(Do(kActUpdateRecord), kSuccess);
  EXPECT_EQ(Stored()[1], "1|Eva|cap,ink,?");

  // A save that was taken back leaves no trace.
  CurrentProgram()->commit_delay = -1;
  type_all(u"Ann", u"5", u"hat");
  EXPECT_EQ(Do(kActUpdateRecord), kSuccess);
  type_all(u"Amy", u"6", u"bag");
  DbTest().failures = {{DbOperation::kCommit, 0, {kFlushError, 13, u"disk full"}, true}};
  PrgOnTimerV(nullptr, kCommitTimer);
  EXPECT_THAT(boxes_.TakeTexts(), ElementsAre(testing::StartsWith("The record is not saved.")));
  type_all(u"Ada", u"7", u"pen");
  EXPECT_EQ(Do(kActUpdateRecord), kSuccess);
  PrgOnTimerV(nullptr, kCommitTimer);
  EXPECT_THAT(Orders(), Contains("1|Ada|7"));
  EXPECT_EQ(Stored()[1], "1|Ada|pen,ink,?");

  CurrentProgram()->commit_delay = 0;
  ASSERT_EQ(DbRunScript(kPath, "UPDATE LINES SET ITEM='cup' WHERE NO=1 AND POS=1"), u"");
  type_all(u"Eve", u"8", u"mug");
  EXPECT_EQ(Do(kActUpdateRecord), kProgrammerRefused);
  EXPECT_THAT(boxes_.TakeTexts(), ElementsAre(testing::HasSubstr("Their value: cup.")));
  EXPECT_EQ(Do(kActUpdateRecord), kSuccess);
  EXPECT_EQ(Stored()[1], "1|Eve|mug,ink,?");

  ASSERT_EQ(DbRunScript(kPath, "UPDATE ORDERS SET NAME='Zoe' WHERE NO=1"), u"");
  TypeAsUser(u"V", u"NAME", u"Una");
  EXPECT_EQ(Do(kActUpdateRecord), kProgrammerRefused);
  EXPECT_THAT(boxes_.TakeTexts(), ElementsAre(testing::HasSubstr("Their value: Zoe.")));
  EXPECT_EQ(Do(kActUpdateRecord), kSuccess);
  EXPECT_EQ(Stored()[1], "1|Una|mug,ink,?");
}

// By then the refused save has put what was typed into the instance's line, so the value must come from the
// row.
TEST_P(RecordActions, RestoringAfterARefusedSaveGivesWhatTheRowHolds) {
  const std::string kLong = "a text longer than its field";
  const struct {
    uint32_t action;
    std::string before, meanwhile;
    const char *told, *restored;
  } cases[] = {
      {kActRestoreField, kLong, kLong, "Only the beginning of", "a text lon"},
      {kActRestoreForm, kLong, kLong, "Only the beginning of", "a text lon"},
      {kActRestoreField, "a cup", "a pen", "Somebody else has changed", "a pen"},
      {kActRestoreForm, "a cup", "a pen", "Somebody else has changed", "a pen"},
  };
  const auto write = [](const std::string& text) {
    ASSERT_EQ(DbRunScript(kPath, "UPDATE ORDERS SET NAME='" + text + "' WHERE NO=1;UPDATE LINES SET ITEM='" +
                                     text + "',POS=1 WHERE NO=1 AND POS IN(1,8)"),
              u"");
  };
  for (const auto& [group, name] : {std::pair{u"V", u"NAME"}, {u"H", u"ITEM"}}) {
    for (const auto& test : cases) {
      SCOPED_TRACE(platform::Utf8(name) + ": " + test.told + " " + std::to_string(test.action));
      write(test.before);
      ASSERT_EQ(SboxSelLineF(2), kSuccess);
      TypeAsUser(group, name, u"mug");
      write(test.meanwhile);
      EXPECT_EQ(Do(kActUpdateRecord), kProgrammerRefused);
      EXPECT_THAT(boxes_.TakeTexts(), ElementsAre(testing::StartsWith(test.told)));
      Do(test.action);
      EXPECT_EQ(Value(group, name), test.restored);
      EXPECT_EQ(PrgChkIfAnyChgF(nullptr, 0), 0u);

      // Nor does the next save write anything of what was refused.
      TypeAsUser(u"V", u"PRICE", u"3");
      TypeAsUser(u"H", u"POS", u"8");
      EXPECT_EQ(Do(kActUpdateRecord), kSuccess);
      EXPECT_EQ(Rows("SELECT NAME,ITEM FROM ORDERS O JOIN LINES L ON L.NO=O.NO WHERE O.NO=1 AND POS=8"),
                Texts{test.meanwhile + "|" + test.meanwhile});
    }
  }
}

INSTANTIATE_TEST_SUITE_P(CardAndRowIds, RecordActions, testing::Combine(testing::Bool(), testing::Bool()));
INSTANTIATE_TEST_SUITE_P(CardAndRowIds, ComputedColumn, testing::Combine(testing::Bool(), testing::Bool()));
INSTANTIATE_TEST_SUITE_P(CardAndRowIds, StampedRecord, testing::Combine(testing::Bool(), testing::Bool()));

}  // namespace
