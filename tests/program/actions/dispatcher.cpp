#include "environment/windows/window_state.h"
#include "siblings/local_communication.h"
#include "tests/program/actions/with_actions.h"
#include "tests/support/database_witness.h"
#include "zqkrnl/act.h"
#include "zqkrnl/atom.h"
#include "zqkrnl/cardinst.h"
#include "zqkrnl/cardstd.h"
#include "zqkrnl/fldspt.h"
#include "zqkrnl/macro.h"
#include "zqkrnl/mod.h"
#include "zqkrnl/vs.h"
#include "zqkrnl/vsw.h"

namespace {

using namespace platform::driver;
using testing::ElementsAre, testing::HasSubstr, testing::IsEmpty;

class Dispatcher : public WithActions {
 protected:
  void OpenCustomers() {
    Open(u"CUSTOMERS");
    ASSERT_EQ(Find(u"CUSTOMER_NAME", u"%"), 4u);
  }
  static bool IsEnabled(uint32_t id) { return ActIsEnableB(ActFindActionByIdH(0, id)); }
  void OpenMenu(int32_t position) {
    PrgOnInitMenuPopupV(main_window_, platform::GetSubMenu(MenuGetBarMenuH(), position));
  }
  static Texts Cities() {
    return Rows("SELECT CITY FROM CUSTOMERS WHERE NAME LIKE '%Garnier' ORDER BY CUSTOMER_ID");
  }
};

TEST_F(Dispatcher, AHandlerCancelsOrReplacesAnAction) {
  OpenCustomers();
  std::vector<std::pair<uint64_t, uint32_t>> ended;
  on_event_ = [&](uint32_t event, void* object, void*, uint64_t& answer) {
    if (event == kEventBeforeAction && answer == kActNextRow) answer = 0x10000 + kActLastRow;
    if (event == kEventBeforeAction && answer == kActFirstRow) answer = 0;
    if (event == kEventAfterAction)
      ended.push_back({reinterpret_cast<uint64_t>(object), PrgGetCurActionIdU()});
  };
  EXPECT_EQ(Do(kActNextRow), 1);
  EXPECT_EQ(Do(kActFirstRow), 0);
  PrgExecActionV(674, 0);
  EXPECT_EQ(Value(u"CUSTOMER_ID"), "103");
  EXPECT_THAT(ended, ElementsAre(std::pair(kActLastRow, kActLastRow), std::pair(674, 674)));
  EXPECT_EQ(PrgGetCurActionIdU(), 0u);
}

// The action is also reached by the host's own button, and the program has redefined it with another tool
// tip.
TEST_F(Dispatcher, ARightHoldsHoweverItsActionIsReached) {
  ASSERT_EQ(siblings::DbRunScript(kRepository, R"(
      INSERT INTO APPACTION SELECT 'SHOP','CUSTOMERS',ACTNAME,ACTID,ACTCAT,ACTSTATE,ACTINACTIVE FROM APPACTION
        WHERE ACTNAME='$REC_DELETE';
      INSERT INTO APPACTIONTXT(APPSYSTNAME,MODNAME,ACTNAME,LANGUE,ACTTIP)
        VALUES('SHOP','CUSTOMERS','$REC_DELETE',2,'Delete the customer'))"),
            u"");
  Open(u"CUSTOMERS", "ANNA");
  const uint32_t found = Find(u"CUSTOMER_NAME", u"%");
  EXPECT_EQ(MenuProcessAccKeyF(0x8004, true), kSuccess);
  EXPECT_THAT(Boxes(), IsEmpty());
  EXPECT_FALSE(ActIsVisibleB(ActFindActionByIdH(0, kActDeleteRecord)));
  Do(kActDeleteRecord);
  PrgExecRecordActionL(kActDeleteRecordInTransaction);
  EXPECT_THAT(Boxes(),
              ElementsAre("You don't have the right to do this.", "You don't have the right to do this."));
  EXPECT_EQ(Find(u"CUSTOMER_NAME", u"%"), found);
}

TEST_F(Dispatcher, TheMenusHearTheKeysOfAHostsOwnControls) {
  OpenCustomers();
  const WindowHandle edit = ::CreateWindowExW(0, u"EDIT", u"", WS_CHILD | WS_VISIBLE, 0, 0, 90, 20,
                                              main_window_, 0, nullptr, nullptr);
  ::SetFocus(edit);
  TypeText(u"ab");
  PressKey(platform::VK_NEXT, {platform::VK_CONTROL});
  PressKey(platform::VK_F1 + 8, {platform::VK_MENU});  // F9 alone adds a record
  PrgMsgLoopB(false, false);
  char16_t typed[9] = {};
  platform::GetWindowTextW(edit, typed, 9);
  EXPECT_EQ(typed, std::u16string(u"ab"));
  EXPECT_EQ(Value(u"CUSTOMER_ID"), "101");
  EXPECT_THAT(Boxes(), IsEmpty());
}

TEST_F(Dispatcher, WhoMayNotSaveHearsItWhenHeBeginsAndCanSearch) {
  ASSERT_EQ(siblings::DbRunScript(kRepository, "DELETE FROM PROTROLEFUNC WHERE ROLEID='CLERK'"), u"");
  Open(u"CUSTOMERS", "ANNA");
  static uint32_t told;
  told = 0;
  CurrentProgram()->redirection.display_text = [](void*, const char16_t* text) {
    told += platform::TextOrEmpty(text).starts_with(u"You don't have the right to save this.");
  };
  ASSERT_GT(Find(u"CUSTOMER_NAME", u"%"), 1u);
  EXPECT_EQ(told, 0u);
  Type(Field(u"CUSTOMER_NAME"), u"Zed");
  Type(Field(u"CITY"), u"Rome");
  EXPECT_EQ(told, 1u);
  Do(kActNewRecord);
  Type(Field(u"CUSTOMER_NAME"), u"Zed");
  EXPECT_EQ(told, 1u);
  Type(Field(u"CITY"), u"Rome");
  EXPECT_EQ(told, 2u);
}

TEST_F(Dispatcher, WhoMayNotSaveHearsItWhenHeDeletesALine) {
  ASSERT_EQ(siblings::DbRunScript(kRepository, "DELETE FROM PROTROLEFUNC WHERE ROLEID='CLERK'"), u"");
  Open(u"ORDERS", "ANNA");
  ASSERT_GT(Find(u"ORDER_ID", u"5002"), 0u);
  static uint32_t told;
  told = 0;
  CurrentProgram()->redirection.display_text = [](void*, const char16_t* text) {
    told += platform::TextOrEmpty(text).starts_with(u"You don't have the right to save this.");
  };
  siblings::FormSetFocusF(Program().list_form);
  Do(kActDeleteLine);
  EXPECT_EQ(told, 1u);
}

TEST_F(Dispatcher, MovesThroughTheRecordsFound) {
  OpenCustomers();
  static std::u16string title;
  CurrentProgram()->redirection.status_bar = [](void*, const char16_t* text) { title = text; };
  const std::tuple<uint32_t, int64_t, const char*> steps[] = {
      {kActPreviousRow, 0, "100"}, {kActNextRow, 0, "101"},  {kActLastRow, 0, "103"},
      {kActNextRow, 0, "103"},     {kActFirstRow, 0, "100"}, {kActSelectRow, 3 << 16, "102"}};
  for (auto [id, argument, shown] : steps) {
    Do(id, argument);
    EXPECT_EQ(Value(u"CUSTOMER_ID"), shown) << id;
  }
  EXPECT_EQ(title, u"Record 3 of 4");
  Do(kActSelectRow, 5 << 16);
  EXPECT_THAT(Boxes(), ElementsAre(HasSubstr("doesn't exist")));
  Do(kActNewSearch);
  EXPECT_EQ(title, u"Record 0 of 0");
  EXPECT_FALSE(IsEnabled(kActDeleteRecord));
}

TEST_ON_BOTH(Dispatcher, AChangedRecordIsLeftAsTheUserSays) {
  OpenCustomers();
  int32_t dropping = kAnswerCancel;
  const auto leave = [&](int32_t answer) {
    Do(kActFirstRow);
    Type(Field(u"CITY"), u"Paris");
    boxes_->Answer({answer});
    Do(kActLastRow);
    EXPECT_EQ(Boxes().size(), 1u);
    const std::string shown = Value(u"CITY");
    boxes_->Answer({dropping});
    Do(kActNewRecord);
    Boxes();
    return shown;
  };
  AtomDelAtomF(u"$FCH2", 0, kAtomGlobalText);
  EXPECT_EQ(leave(kAnswerOk), "Paris");
  EXPECT_EQ(leave(kAnswerCancel), "Montréal");
  AtomAddAtomF(ModFindPrivateModuleH(), u"$FCH2", 0, u"Save?", kAtomGlobalText, 2);
  dropping = kAnswerNo;
  EXPECT_EQ(leave(kAnswerCancel), "Paris");
  EXPECT_EQ(leave(kAnswerNo), "Montréal");
  EXPECT_THAT(Cities(), ElementsAre("Lyon"));
  EXPECT_EQ(leave(kAnswerYes), "Montréal");
  EXPECT_THAT(Cities(), ElementsAre("Paris"));
}

// The host gives the keys here. Numbers that the database gives are tested in leaving.cpp.
TEST_ON_BOTH(Dispatcher, ARecordThatHasBeenGivenAnotherKeyIsSavedAsACopy) {
  Open(u"PRODUCTS");
  ASSERT_EQ(Find(u"PRODUCT_ID", u"IN3001"), 1u);
  Type(Field(u"PRODUCT_ID"), u"IN3002");
  on_event_ = [](uint32_t event, void*, void* saving, uint64_t& answer) {
    if (event == kEventLeaveChangedRecord) answer = reinterpret_cast<uint64_t>(saving);
  };
  EXPECT_EQ(PrgChkBeforeCardChgF(nullptr), kSuccess);
  EXPECT_THAT(Rows("SELECT PRODUCT_ID FROM PRODUCTS WHERE NAME LIKE 'Ink%' ORDER BY 1"),
              ElementsAre("IN3001", "IN3002"));
}

TEST_F(Dispatcher, ARecordThatIsNoLongerListedIsNotSavedAndTheUserHearsIt) {
  OpenCustomers();
  Do(kActNewSearch);
  Type(Field(u"CITY"), u"Paris");
  boxes_->Answer({kAnswerYes});
  EXPECT_EQ(PrgChkBeforeCardChgF(nullptr), kAlreadyShown);
  EXPECT_THAT(Boxes(), ElementsAre(HasSubstr("Save"), HasSubstr("not been updated")));
  EXPECT_THAT(Cities(), ElementsAre("Lyon"));
}

TEST_F(Dispatcher, UndoingAsksFirstAboutWhatWasTypedSince) {
  OpenCustomers();
  CurrentProgram()->commit_delay = -1;
  Do(kActFirstRow);
  for (auto [answer, shown, stored] : {std::tuple{kAnswerCancel, "Rome", "Paris"},
                                       {kAnswerNo, "Lyon", "Lyon"},
                                       {kAnswerYes, "Rome", "Rome"}}) {
    SCOPED_TRACE(answer);
    Type(Field(u"CITY"), u"Paris");
    Do(kActUpdateRecord);
    Type(Field(u"CITY"), u"Rome");
    boxes_->Answer({static_cast<int32_t>(answer)});
    Do(kActUndoRecord);
    EXPECT_EQ(Boxes().size(), 1u);
    EXPECT_EQ(Value(u"CITY"), shown);
    DbConnCommitF(DbDataConnH());
    EXPECT_THAT(Cities(), ElementsAre(stored));
    ASSERT_EQ(siblings::DbRunScript(kData, "UPDATE CUSTOMERS SET CITY='Lyon' WHERE NAME LIKE '%Garnier'"),
              u"");
    boxes_->Answer({kAnswerNo});
    Do(kActFirstRow);
    Boxes();
  }
}

// Other users wait for whatever is not committed.
TEST_F(Dispatcher, AnEarlierSaveIsCommittedWhileAQuestionIsRead) {
  OpenCustomers();
  CurrentProgram()->commit_delay = 5;
  MboxAddCallBackV(1, [](uint32_t, const char16_t*, const char16_t*, uint32_t, uint32_t*) {
    PrgOnTimerV(nullptr, 1);
    return 1;
  });
  for (uint32_t id : {kActDeleteRecord, kActInsertRecord}) {
    Type(Field(u"CITY"), id == kActDeleteRecord ? u"Paris" : u"Nice");
    Do(kActUpdateRecord);
    if (id == kActInsertRecord) Type(Field(u"STREET"), u"Elsewhere");
    EXPECT_TRUE(DbConnIsWorkB(DbDataConnH()));
    boxes_->Answer({kAnswerNo});
    Do(id);
    EXPECT_EQ(Boxes().size(), 1u);
    EXPECT_FALSE(DbConnIsWorkB(DbDataConnH()));
  }
  MboxRemoveCallBackF(1);
}

// The timer commits what Undo would have taken back.
TEST_ON_BOTH(Dispatcher, AQuestionOfUndoMayBeReadForLong) {
  OpenCustomers();
  CurrentProgram()->commit_delay = 5;
  Do(kActFirstRow);
  Type(Field(u"CITY"), u"Paris");
  Do(kActUpdateRecord);
  Type(Field(u"CITY"), u"Rome");
  on_event_ = [&](uint32_t event, void*, void*, uint64_t&) {
    if (event == kEventLeaveChangedRecord) ::SendMessageW(main_window_, WM_TIMER, 1, 0);
  };
  boxes_->Answer({kAnswerNo});
  Do(kActUndoRecord);
  EXPECT_THAT(Boxes(), ElementsAre(HasSubstr("Save"), "No transaction to cancel."));
  EXPECT_EQ(Value(u"CITY"), "Paris");
  EXPECT_THAT(Cities(), ElementsAre("Paris"));
}

TEST_ON_BOTH(Dispatcher, AChangeOfManyRecordsIsSeenAtOnceAndSoIsItsUndoing) {
  Open(u"CUSTOMERS");
  const auto run = [&](uint32_t type, const char16_t* text) {
    uint32_t id = 0;
    MacroCreateMacroF(text, text, type, kMacroUnsaved, u"", text, u"", 0, u"", kMacroNew, &id);
    boxes_->Answer({kAnswerYes});
    Do(id);
    EXPECT_THAT(Boxes(), ElementsAre("Run this macro-command?"));
  };
  run(kMacroInsert, u"(CUSTOMER_ID,NAME,CITY) VALUES(99,'Zed','Oslo')");
  ASSERT_EQ(Find(u"CUSTOMER_NAME", u"%"), 5u);
  CurrentProgram()->commit_delay = -1;
  Do(kActSelectRow, 2 << 16);
  const std::string city = Value(u"CITY");
  run(kMacroUpdate, u" CITY='Rome'");
  EXPECT_EQ(Value(u"CITY"), "Rome");
  Do(kActUndoRecord);
  EXPECT_EQ(Value(u"CITY"), city);

  std::string told;
  static std::string* heard;
  heard = &told;
  CurrentProgram()->redirection.display_text = [](void*, const char16_t* text) {
    *heard = platform::Utf8(platform::TextOrEmpty(text));
  };
  run(kMacroDelete, u" CUSTOMER_ID=99");
  EXPECT_EQ(told, "Records deleted: 1");
  EXPECT_EQ(SboxGetNbOfCardIdUl(), 4u);
  EXPECT_EQ(SboxGetCurPosUl(), 1u);
  EXPECT_EQ(Value(u"CITY"), city);
  Do(kActUndoRecord);
  EXPECT_EQ(SboxGetNbOfCardIdUl(), 5u);
  EXPECT_EQ(Value(u"CITY"), city);
  Do(kActFirstRow);
  EXPECT_EQ(Value(u"CUSTOMER_NAME"), "Zed");

  Type(Field(u"CUSTOMER_NAME"), u"Zoe");
  run(kMacroUpdate, u" CITY='Bonn'");
  EXPECT_EQ(told, "Records changed: 5");
  EXPECT_EQ(Value(u"CUSTOMER_NAME"), "Zoe");
  Do(kActUpdateRecord);
  EXPECT_EQ(Value(u"CUSTOMER_NAME") + Value(u"CITY"), "ZoeBonn");
}

TEST_F(Dispatcher, AProgramWithoutChangesBySqlRunsNoneThatWereSaved) {
  Open(u"CUSTOMERS");
  CurrentProgram()->base.action_groups = 0xFFFF;
  uint32_t id = 0;
  MacroCreateMacroF(u"All", u"All", kMacroUpdate, kMacroScopeSystem, u"", u" CITY='Rome'", u"", 0, u"",
                    kMacroStored, &id);
  EXPECT_EQ(ActFindActionByIdH(0, id), nullptr);
  Do(id);
  EXPECT_THAT(Boxes(), IsEmpty());
  EXPECT_THAT(Cities(), ElementsAre("Lyon"));
}

TEST_F(Dispatcher, ARecordIsListedAndMissedWhateverItsTableIsCalled) {
  ASSERT_EQ(siblings::DbRunScript(kRepository, R"(
      UPDATE SYSTTABLECOL SET TABLENAME='GROUP' WHERE TABLENAME='CUSTOMERS';
      UPDATE APPQUEST SET TABLENAME='GROUP' WHERE TABLENAME='CUSTOMERS';
      UPDATE MODGRP SET TABLENAME='GROUP',DMLCMD=NULL WHERE TABLENAME='CUSTOMERS')"),
            u"");
  ASSERT_EQ(siblings::DbRunScript(kData, "ALTER TABLE CUSTOMERS RENAME TO \"GROUP\""), u"");
  Open(u"CUSTOMERS");
  ASSERT_EQ(Find(u"CUSTOMER_ID", u"103"), 1u);
  EXPECT_FALSE(Field(u"CUSTOMER_ID", PrgGetStdLstGrpNamePsz())->Value().IsBlank());
  ASSERT_EQ(siblings::DbRunScript(kData, "DELETE FROM \"GROUP\" WHERE CUSTOMER_ID=103"), u"");
  Type(Field(u"CITY"), u"Rome");
  Do(kActUpdateRecord);
  EXPECT_THAT(Boxes(), ElementsAre("The record doesn't exist any more."));
}

TEST_F(Dispatcher, TheListOfTheRecordsFoundCannotBeEdited) {
  OpenCustomers();
  Do(kActToggleSelectionBuffer);
  Do(kActNextRow);
  std::u16string row(SboxGetLineSizeU(), u' '), later = row;
  SboxGetCurLineF(row.data());
  for (uint32_t id : {kActClearForm, kActRestoreForm, kActDefaultForm, kActDeleteLine, kActInsertLine}) {
    siblings::FormSetFocusF(SboxGetMainSBoxFormHndH());
    Do(id);
    EXPECT_EQ(SboxGetNbOfCardIdUl(), 4u);
    EXPECT_EQ(SboxGetCurPosUl(), 2u);
  }
  SboxGetCurLineF(later.data());
  EXPECT_EQ(later, row);
}

TEST_F(Dispatcher, ARecordThatWaitsForItsNumberIsInsertedWhenItIsLeft) {
  Open(u"ORDERS");
  ASSERT_EQ(Find(u"ORDER_ID", u"5001"), 1u);
  Do(kActNewRecord);
  const std::pair<_FldS*, const char16_t*> required[] = {
      {Field(u"CUSTOMER_ID"), u"102"},
      {Field(u"ORDERED"), u"2024-03-01 00:00:00"},
      {Field(u"STATUS"), u"1"},
      {Field(u"ISSUED", u"INVOICE"), u"2024-03-02 00:00:00"},
      {Field(u"TAX_RATE", u"INVOICE"), u"5"},
      {Field(u"AMOUNT", u"INVOICE"), u"7"}};
  for (const auto& [field, value] : required)
    EXPECT_EQ(FldSptSetPrgValueF(nullptr, field, 0, value, true, kReasonCaller, false), kSuccess);
  on_event_ = [](uint32_t event, void*, void* saving, uint64_t& answer) {
    if (event == kEventLeaveChangedRecord) answer = reinterpret_cast<uint64_t>(saving);
  };
  EXPECT_EQ(PrgChkBeforeCardChgF(nullptr), kSuccess);
  EXPECT_THAT(Rows("SELECT ORDER_ID FROM ORDERS"),
              testing::UnorderedElementsAre("5001", "5002", "5003", "5004"));
}

TEST_F(Dispatcher, AnInputFormLetsOnlyTheKeysOfFieldActionsPassAndEndsWithEscape) {
  OpenCustomers();
  std::vector<uint64_t> asked;
  on_event_ = [&](uint32_t event, void*, void*, uint64_t& answer) {
    if (event == kEventBeforeAction) asked.push_back(std::exchange(answer, 0));
  };
  ASSERT_EQ(ActGetIdU(MenuFindActionByAccKeyH(0x8004)), kActDeleteRecord);
  _VsScrnS* screen = VsCreateScrnH(80, 20, kVsWraps);
  QueueSteps({[](const ModalInfo&) {
    PressKey('D', {platform::VK_CONTROL});
    PressKey(platform::VK_F1);
    PressKey(platform::VK_ESCAPE);
  }});
  EXPECT_EQ(
      VswCreateVsFormF(main_window_, nullptr, 0, PrgGetStdLstGrpNamePsz(), kVswOkCancel, screen, u"Ask"),
      kAnswerCancel);
  EXPECT_THAT(asked, ElementsAre(kActFieldHelp));
  VsDelScrnF(screen);
}

TEST_ON_BOTH(Dispatcher, OrdersAreChangedCopiedAndDeletedWithTheirTrees) {
  Open(u"ORDERS");
  ASSERT_EQ(Find(u"ORDER_ID", u"5001"), 1u);
  Type(Field(u"QUANTITY", u"ORDERLINE"), u"61");
  ASSERT_EQ(Do(kActUpdateRecord), kSuccess);
  ASSERT_EQ(Do(kActInsertRecord), kSuccess);
  EXPECT_EQ(Value(u"ORDER_ID"), "5004");
  const char* totals =
      "SELECT ORDER_ID,SUM(QUANTITY) FROM ORDER_LINES JOIN INVOICES USING(ORDER_ID) GROUP BY 1";
  EXPECT_THAT(Rows(totals), ElementsAre("5001|62", "5004|62"));
  Type(Field(u"QUANTITY", u"ORDERLINE"), u"7");
  boxes_->Answer({kAnswerNo});
  EXPECT_EQ(Do(kActInsertRecord), kProgrammerRefused);
  EXPECT_THAT(Boxes(), ElementsAre(HasSubstr("adds a copy")));

  boxes_->Answer({kAnswerNo, kAnswerYes});
  EXPECT_EQ(Do(kActDeleteRecord), kProgrammerRefused);
  EXPECT_EQ(Do(kActDeleteRecord), kSuccess);
  constexpr char kQuestion[] = "Delete this record?\rLines deleted with it: 5";
  EXPECT_THAT(Boxes(), ElementsAre(kQuestion, kQuestion));
  EXPECT_THAT(Rows(totals), ElementsAre("5001|62"));
  EXPECT_THAT(Rows("SELECT ORDER_ID,COUNT(*) FROM DELIVERIES GROUP BY 1"), ElementsAre("5001|3"));
}

// Remarks are read when somebody looks at their line.
TEST_ON_BOTH(Dispatcher, AnOrderThatSomebodyHasDeletedIsCopiedWholeOrNotAtAll) {
  const char* remarks = "SELECT LINE_NO,REMARK FROM REMARKS";
  const auto delete_order = [] {
    Rows(
        "DELETE FROM REMARKS;DELETE FROM ORDER_LINES WHERE ORDER_ID>5002;"
        "DELETE FROM ORDERS WHERE ORDER_ID>5002");
  };
  Open(u"ORDERS");
  ASSERT_EQ(Find(u"ORDER_ID", u"5003"), 1u);
  ASSERT_EQ(CardInstReadDelayCardF(Program().main_card, nullptr, nullptr, false), kSuccess);
  delete_order();
  ASSERT_EQ(Do(kActInsertRecord), kSuccess);
  EXPECT_THAT(Rows(remarks), ElementsAre("2|Couvertures rouges si possible."));

  delete_order();
  for (int attempt = 0; attempt < 2; ++attempt) {
    boxes_->Answer({kAnswerYes});
    EXPECT_EQ(Do(kActInsertRecord), kNotFound);
    EXPECT_THAT(Boxes(), ElementsAre(HasSubstr("just been added"), "The record doesn't exist any more."));
    EXPECT_EQ(CardInstReadDelayCardF(Program().main_card, nullptr, nullptr, false), kSuccess);
  }
  EXPECT_THAT(Rows("SELECT ORDER_ID FROM ORDERS"), ElementsAre("5001", "5002"));
}

TEST_ON_BOTH(Dispatcher, ARecordThatOthersDependOnStays) {
  OpenCustomers();
  boxes_->Answer({kAnswerYes});
  EXPECT_EQ(Do(kActDeleteRecord), kReferentialIntegrity);
  EXPECT_THAT(Boxes(), ElementsAre(testing::_, HasSubstr("depend")));
  EXPECT_EQ(SboxGetNbOfCardIdUl(), 4u);
}

TEST_F(Dispatcher, FieldActionsAndTheEditMenuFollowTheFocus) {
  OpenCustomers();
  Enter(Field(u"CITY"));
  EXPECT_FALSE(IsEnabled(kActOpenChoices));
  OpenMenu(1);
  EXPECT_FALSE(IsEnabled(kActPaste));
  Do(kActCut);
  EXPECT_EQ(Value(u"CITY"), "");
  OpenMenu(1);
  EXPECT_TRUE(IsEnabled(kActPaste) && IsEnabled(kActClearField));
  Do(kActRestoreField);
  EXPECT_EQ(Value(u"CITY"), "Lyon");
  Type(Field(u"STREET"), u"");
  Do(kActPaste);
  EXPECT_EQ(Value(u"STREET"), "Lyon");
  Do(kActClearForm);
  EXPECT_EQ(Value(u"CUSTOMER_NAME"), "");
  Do(kActRestoreForm);
  EXPECT_EQ(Value(u"STREET"), "12 rue des Tanneurs");

  Enter(Field(u"LANGUAGE"));
  EXPECT_TRUE(IsEnabled(kActOpenChoices));
  Enter(Field(u"NOTE"));
  EXPECT_TRUE(IsEnabled(kActOpenMemo));
  Do(kActToggleSelectionBuffer);
  siblings::FormSetFocusF(SboxGetMainSBoxFormHndH());
  OpenMenu(1);
  EXPECT_FALSE(IsEnabled(kActPaste) || IsEnabled(kActClearField));
  EXPECT_TRUE(IsEnabled(kActCopy));

  std::ofstream(folder_ / "text.txt") << "abc";
  _VsEdtS* editor = nullptr;
  ASSERT_EQ(VswCreateVsFileEdtF(u"D:\\text.txt", nullptr, u"", 20, 5, 20, &editor), kSuccess);
  char16_t text[200] = {};
  VsSetSelectAreaF(VswGetVsEdtVsH(editor), kVsKeepHeight, 0, 1, 1, 0, 3, 1);
  Do(kActCut);
  EXPECT_EQ(VsGetLineTxtF(VswGetVsEdtVsH(editor), 1, text), kSuccess);
  EXPECT_STREQ(platform::Utf8(text).c_str(), "c");
  Do(kActPaste);
  EXPECT_EQ(VsGetLineTxtF(VswGetVsEdtVsH(editor), 1, text), kSuccess);
  EXPECT_STREQ(platform::Utf8(text).c_str(), "abc");
}

TEST_F(Dispatcher, KeysDoNothingToARecordBehindAnotherText) {
  OpenCustomers();
  std::vector<uint64_t> run;
  on_event_ = [&](uint32_t event, void* id, void*, uint64_t& answer) {
    if (event != kEventBeforeAction) return;
    run.push_back(reinterpret_cast<uint64_t>(id));
    answer = 0;
  };
  const auto press_all = [&] {
    run.clear();
    PressKey(platform::VK_F1 + 8);
    for (const uint32_t key : {'S', 'D', 'N', 'Q'}) PressKey(key, {platform::VK_CONTROL});
    PressKey(platform::VK_F1 + 1);
    Pump();
    return run;
  };
  const auto all = ElementsAre(kActInsertRecord, kActUpdateRecord, kActDeleteRecord, kActNewRecord, kActQuit,
                               kActOpenMemo);
  siblings::FormSetFocusF(SboxGetMainSBoxFormHndH());
  OpenMenu(1);  // the menu in which the memo is grey
  Enter(Field(u"NOTE"));
  EXPECT_THAT(press_all(), all);

  std::ofstream(folder_ / "text.txt") << "abc";
  for (const auto open : {VswCreateVsFileViewerF, VswCreateVsFileEdtF}) {
    _VsEdtS* editor = nullptr;
    ASSERT_EQ(open(u"D:\\text.txt", nullptr, u"", 20, 5, 20, &editor), kSuccess);
    Pump();
    EXPECT_FALSE(IsEnabled(kActInsertRecord) || IsEnabled(kActDeleteRecord));
    EXPECT_THAT(press_all(), ElementsAre(kActQuit));
    Enter(Field(u"NOTE"));
    Pump();
    EXPECT_TRUE(IsEnabled(kActInsertRecord) && IsEnabled(kActDeleteRecord));
    EXPECT_THAT(press_all(), all);
  }
}

TEST_F(Dispatcher, TheTimerCommitsAndEndsTheTimeForUndoing) {
  OpenCustomers();
  CurrentProgram()->commit_delay = 5;
  Type(Field(u"CITY"), u"Paris");
  ASSERT_EQ(Do(kActUpdateRecord), kSuccess);
  EXPECT_TRUE(IsEnabled(kActUndoRecord));
  EXPECT_THAT(Cities(), ElementsAre("Lyon"));
  ::SendMessageW(main_window_, WM_TIMER, 1, 0);
  EXPECT_THAT(Cities(), ElementsAre("Paris"));
  EXPECT_FALSE(IsEnabled(kActUndoRecord));
  EXPECT_FALSE(platform::KillTimer(main_window_, 1));
}

TEST_F(Dispatcher, TimersAndActivationReachTheHost) {
  OpenCustomers();
  std::vector<uint32_t> events;
  on_event_ = [&](uint32_t event, void*, void*, uint64_t& answer) {
    events.push_back(event);
    answer = event;
  };
  ASSERT_TRUE(::SetTimer(main_window_, 7, 10));
  while (events.empty()) PrgMsgLoopB(true, true);
  EXPECT_TRUE(::KillTimer(main_window_, 7));
  EXPECT_EQ(PrgOnActivateAppV(main_window_, false, 0), kEventActivateProgram);
  EXPECT_EQ(PrgOnActivateAppV(main_window_, true, 0), kEventFldEntered);
  EXPECT_THAT(events, ElementsAre(kEventTimer, kEventFldLeft, kEventActivateProgram, kEventActivateProgram,
                                  kEventFldEntered));
}

TEST_ON_BOTH(Dispatcher, AProgramWithoutWindowsRunsItsActions) {
  PrgSetBatchModeV(kBatchNoInterface);
  Open(u"CUSTOMERS");
  CurrentProgram()->commit_delay = 5;  // there is no window whose timer could commit later
  FldChgValF(nullptr, Field(u"CUSTOMER_NAME"), u"Luc Garnier", true);
  PrgExecActionV(kActInsertRecord, 0);
  ASSERT_EQ(CardReadOnRecChgF(), kSuccess);  // there is no grid that reads the record
  FldChgValF(nullptr, Field(u"CITY"), u"Nice", true);
  EXPECT_EQ(PrgProcessActionL(kActUpdateRecord, 0), kSuccess);
  EXPECT_THAT(Cities(), ElementsAre("Lyon", "Nice"));
}

TEST_F(Dispatcher, APacketOfTheSupervisorIsAnsweredOnceWhenItIsWhole) {
  Open(u"PRODUCTS");
  const uint64_t channel = siblings::CommChannelId(window_service_states.Current()->channel =
                                                       siblings::CommOpenChannel(main_window_));
  CommAnswer answer;
  for (size_t size : {10, 1312}) {
    const std::vector<uint8_t> packet(size, 7);
    ASSERT_TRUE(CommQueuePacket(channel, packet));
    EXPECT_EQ(PrgOnLocalCommMsgL(main_window_, kCommPacketWaits, static_cast<int64_t>(channel)), 0);
    EXPECT_EQ(CommTakeAnswer(channel, answer), size == 1312);
  }
  EXPECT_EQ(answer.data, std::vector<uint8_t>(1312, 7));
}

TEST_F(Dispatcher, TheChainMenuIsLoadedWhenItFirstOpens) {
  Open(u"PRODUCTS");
  EXPECT_EQ(MenuGetNextCMenuH(nullptr), nullptr);
  OpenMenu(6);
  const _ChainMenuItemS* first = MenuGetNextCMenuH(nullptr);
  ASSERT_NE(first, nullptr);
  siblings::DbTest().logs_calls = true;
  OpenMenu(6);
  EXPECT_THAT(siblings::DbTest().calls, IsEmpty());
}

TEST_F(Dispatcher, AnEntryThatLeadsToAnotherMenuOpensIt) {
  Open(u"PRODUCTS");
  OpenMenu(6);
  ASSERT_EQ(MenuAddChainItemF(u"More", u"~$SYSTEM,MENU", 0, u"", false, false, true), kSuccess);
  std::vector<uint64_t> actions;
  on_event_ = [&](uint32_t event, void* object, void*, uint64_t&) {
    if (event == kEventBeforeAction) actions.push_back(reinterpret_cast<uint64_t>(object));
  };
  Do(kActFirstChained + 3);
  actions.clear();
  Pump();
  EXPECT_THAT(actions, testing::ElementsAre(kActChainMenu));
}

TEST_F(Dispatcher, BarsAreSwitchedByTheHost) {
  Open(u"PRODUCTS");
  static std::vector<std::tuple<uint32_t, uint32_t, uint32_t>> toggles;
  ActAddActionF(ModFindPrivateModuleH(), 0, u"BAR", 0, kActToggleSecondToolbar, u"", u"", u"", u"", 0,
                nullptr);
  PrgSetStdTBarIdV(11, 12, [](_PrgBarToggleS* toggle) -> ResultCode {
    toggles.push_back({toggle->kind, toggle->toolbar_id, toggle->shown});
    return kSuccess;
  });
  Do(kActToggleSecondToolbar);
  Do(kActToggleSecondToolbar);
  EXPECT_THAT(toggles, ElementsAre(std::tuple(2, 12, 1), std::tuple(2, 12, 0)));
}

TEST_F(Dispatcher, AboutTellsWhatRuns) {
  Open(u"ORDERS");
  Texts shown;
  QueueSteps({[&](const ModalInfo& about) {
                for (int32_t id : {161, 162, 163, 165, 167, 169, 171}) {
                  char16_t text[80] = {};
                  platform::GetDlgItemTextW(about.window, id, text, std::size(text));
                  shown.push_back(platform::Utf8(text));
                }
              },
              step::Press(platform::IDOK)});
  Do(kActAbout);
  EXPECT_THAT(shown,
              ElementsAre("Orders", "SHOP,ORDERS", "The Shop", "2024/01/01", "BEN", "SHOP", "V08.00.02"));
}

}  // namespace
