// Tests of every way out of a changed record, and of what counts as a change.
#include "platform/clock.h"
#include "platform/test_hooks.h"
#include "tests/program/actions/with_actions.h"
#include "zqkrnl/flddefault.h"
#include "zqkrnl/fldmemo.h"
#include "zqkrnl/prgaction.h"

namespace {

using namespace platform::driver;
using testing::ElementsAre, testing::HasSubstr, testing::IsEmpty;

class Leaving : public WithActions {
 protected:
  void TypeIntoLine(const char16_t* name, const char16_t* text) { Type(Field(name, u"ORDERLINE"), text); }
  static Texts Customer() { return Rows("SELECT CUSTOMER_ID,NAME,CITY FROM CUSTOMERS WHERE CITY='Rome'"); }
};

TEST_ON_BOTH(Leaving, WhatIsTypedToSearchIsNeverSaved) {
  Open(u"CUSTOMERS");
  for (auto [field, sought] : {std::pair(u"CUSTOMER_NAME", u"Marie%"), {u"CUSTOMER_ID", u"103"}}) {
    ASSERT_EQ(Find(u"CUSTOMER_ID", u"101"), 1u);
    Type(Field(u"CITY"), u"Rome");
    Type(Field(field), sought);
    boxes_->Answer({kAnswerYes});
    Do(kActDirectSearch);
    EXPECT_THAT(Boxes(), ElementsAre(HasSubstr("Save")));
    EXPECT_THAT(Customer(), ElementsAre("101|Thomas Whitfield|Rome"));
    EXPECT_EQ(Value(u"CUSTOMER_ID"), "103");

    // The text alone is nothing to ask about, and a search that cannot be made leaves the record as it is.
    Type(Field(u"SINCE"), u"2023/02/29");
    Do(kActDirectSearch);
    EXPECT_EQ(Value(u"SINCE"), "2024/02/29");
  }
}

TEST_ON_BOTH(Leaving, WhatIsTypedToSearchByALineIsNeverSaved) {
  Open(u"ORDERS");
  for (auto [field, sought] : {std::pair(u"QUANTITY", u"60"), {u"LINE_NO", u"3"}}) {
    SCOPED_TRACE(platform::Utf8(field));
    for (const char16_t* day : {u"", u"2024/03/01"}) {
      ASSERT_EQ(Find(u"ORDER_ID", u"5002"), 1u);
      if (*day) Type(Field(u"ORDERED"), day);
      TypeIntoLine(field, sought);
      boxes_->Answer({kAnswerYes});
      Do(kActDirectSearch);
      EXPECT_EQ(Boxes().size(), *day ? 1u : 0u);
      EXPECT_EQ(Value(u"ORDER_ID"), "5003");
    }
    EXPECT_THAT(Rows("SELECT LINE_NO,QUANTITY FROM ORDER_LINES WHERE ORDER_ID=5002"), ElementsAre("1|1"));
    EXPECT_THAT(Rows("SELECT COUNT(*) FROM ORDERS WHERE ORDERED='2024-03-01'"), ElementsAre("1"));
  }
}

TEST_F(Leaving, WhoStaysAfterAllKeepsWhatHeHasTypedIntoALine) {
  Open(u"ORDERS");
  for (const bool renumbers : {false, true}) {
    ASSERT_EQ(Find(u"ORDER_ID", u"5002"), 1u);
    Type(Field(u"ORDERED"), renumbers ? u"2024/03/02" : u"2024/03/01");
    TypeIntoLine(u"QUANTITY", renumbers ? u"8" : u"9");
    if (renumbers) TypeIntoLine(u"LINE_NO", u"3");
    boxes_->Answer({kAnswerCancel});
    Do(kActDirectSearch);
    EXPECT_EQ(Boxes().size(), 1u);
    Do(kActUpdateRecord);
    EXPECT_THAT(Boxes(), IsEmpty());
    EXPECT_THAT(Rows("SELECT LINE_NO,QUANTITY FROM ORDER_LINES WHERE ORDER_ID=5002"),
                ElementsAre(renumbers ? "3|8" : "1|9"));
  }
}

// A user who types another number over that of a record and goes elsewhere has changed nothing, and gets no
// copy of the record.
TEST_F(Leaving, ANumberThatTheDatabaseGivesIsTypedOnlyToSearch) {
  Open(u"CUSTOMERS");
  ASSERT_EQ(Find(u"CUSTOMER_NAME", u"%"), 4u);
  for (const char16_t* city : {u"", u"Rome"}) {
    const std::string shown = Value(u"CUSTOMER_ID");
    if (*city) Type(Field(u"CITY"), city);
    Type(Field(u"CUSTOMER_ID"), u"999");
    boxes_->Answer({kAnswerYes});
    Do(kActNextRow);
    EXPECT_EQ(Boxes().size(), *city ? 1u : 0u);
    EXPECT_THAT(Rows("SELECT COUNT(*) FROM CUSTOMERS"), ElementsAre("4"));
    EXPECT_THAT(Rows(("SELECT CITY='Rome' FROM CUSTOMERS WHERE CUSTOMER_ID=" + shown).c_str()),
                ElementsAre(*city ? "1" : "0"));
  }
}

TEST_F(Leaving, ASearchThatFindsNothingLeavesAnEmptyFormAndNoChange) {
  Open(u"CUSTOMERS");
  ASSERT_EQ(Find(u"CUSTOMER_ID", u"101"), 1u);
  Type(Field(u"CUSTOMER_NAME"), u"Zz%");
  Do(kActDirectSearch);
  EXPECT_EQ(SboxGetNbOfCardIdUl(), 0u);
  EXPECT_EQ(Value(u"CUSTOMER_NAME"), "Zz%") << "to be corrected";
  EXPECT_EQ(Value(u"CUSTOMER_ID"), "");
  Do(kActUpdateRecord);
  EXPECT_THAT(Boxes(), ElementsAre("Nothing has been changed."));
  EXPECT_THAT(Rows("SELECT COUNT(*) FROM CUSTOMERS"), ElementsAre("4"));
  Type(Field(u"CITY"), u"Lyon");
  Do(kActDirectSearch);
  EXPECT_EQ(Value(u"CUSTOMER_ID"), "100");
}

TEST_F(Leaving, ATextThatNoLineHoldsStaysInTheListToBeCorrected) {
  Open(u"ORDERS");
  for (const char16_t* order : {u"", u"5002"}) {
    if (*order) Find(u"ORDER_ID", order);
    ASSERT_EQ(siblings::FormAppendLineF(Program().list_form), kSuccess);
    TypeIntoLine(u"QUANTITY", u"999");
    Do(kActDirectSearch);
    EXPECT_EQ(SboxGetNbOfCardIdUl(), 0u);
    EXPECT_EQ(platform::Utf8(Field(u"QUANTITY", u"ORDERLINE")->Value().Text()), "999");
    EXPECT_EQ(PrgChkIfAnyChgF(nullptr, 0), 0u);
    PressKey(platform::VK_BACK);
    TypeText(u"60");
    Pump();
    Do(kActDirectSearch);
    EXPECT_EQ(Value(u"ORDER_ID"), "5003");
  }
}

TEST_F(Leaving, AKeyThatNoLineHasIsNoChangeOfAProgramWithoutCard) {
  ASSERT_EQ(siblings::DbRunScript(kRepository, "DELETE FROM MODCARD; DELETE FROM MODCARDGRP"), u"");
  Open(u"ORDERS");
  ASSERT_EQ(Program().main_card, nullptr);
  ASSERT_EQ(Find(u"ORDER_ID", u"5002"), 1u);
  TypeIntoLine(u"LINE_NO", u"99");
  Do(kActDirectSearch);
  EXPECT_EQ(SboxGetNbOfCardIdUl(), 0u);
  EXPECT_EQ(PrgChkIfAnyChgF(nullptr, 0), 0u);
}

TEST_F(Leaving, DefaultAnswersAreNoChanges) {
  Open(u"CUSTOMERS");
  FldSetDefValF(Field(u"CITY"), u"Lyon");
  for (const char16_t* way : {u"", u"Leeds"}) {
    Do(kActNewRecord);
    Enter(Field(u"CITY"));
    PressKey(platform::VK_TAB);
    Pump();
    EXPECT_EQ(Value(u"CITY"), "Lyon");
    if (*way) Type(Field(u"CITY"), way);
    boxes_->Answer({kAnswerNo});
    Do(kActNewRecord);
    EXPECT_EQ(Boxes().size(), *way ? 1u : 0u);
  }
}

// The clerk's right to save ends at noon.
TEST_F(Leaving, WhoseRightEndsWhileHeTypesIsAskedBeforeHisWorkIsLost) {
  ASSERT_EQ(siblings::DbRunScript(
                kRepository, "UPDATE PROTASSIGN SET TIMEEND='1980-01-01 12:00:00' WHERE ENTRYID='CLERK'"),
            u"");
  const auto set_clock = [](int64_t hour) {
    platform::SetClock(platform::ToFileTime({.seconds = 20'000 * 86'400 + hour * 3'600}), 0);
  };
  set_clock(10);
  Open(u"CUSTOMERS", "ANNA");
  ASSERT_EQ(Find(u"CUSTOMER_NAME", u"%"), 4u);
  Type(Field(u"CITY"), u"Rome");
  set_clock(13);
  Type(Field(u"STREET"), u"Elsewhere");
  for (int32_t answer : {kAnswerNo, kAnswerYes}) {
    boxes_->Answer({answer});
    Do(kActNextRow);
    EXPECT_THAT(Boxes(), ElementsAre(HasSubstr("no longer have the right")));
    EXPECT_EQ(Value(u"CITY") == "Rome", answer == kAnswerNo);
  }
  Type(Field(u"CITY"), u"Rome");
  Do(kActPreviousRow);
  EXPECT_THAT(Boxes(), IsEmpty()) << "he was told when he began";
  EXPECT_THAT(Customer(), IsEmpty());
}

TEST_F(Leaving, EachWayOutAsksOnceAndShowsTheStoredRecordAfterNo) {
  Open(u"CUSTOMERS");
  const std::pair<const char*, std::function<void()>> ways[] = {
      {"another record", [&] { Do(kActNextRow); }},
      {"a search", [&] { Type(Field(u"CUSTOMER_ID"), u"102"), Do(kActDirectSearch); }},
      {"a new record", [&] { Do(kActNewRecord); }},
      {"a new search", [&] { Do(kActNewSearch); }},
      {"closing the window", [&] { ::SendMessageW(main_window_, WM_CLOSE, 0, 0); }},
      {"the end of the session", [&] { LogOff(); }}};
  for (const auto& [name, leave] : ways) {
    SCOPED_TRACE(name);
    for (int32_t answer : {kAnswerCancel, kAnswerNo}) {
      ASSERT_EQ(Find(u"CUSTOMER_NAME", u"%"), 4u);
      Type(Field(u"CITY"), u"Rome");
      boxes_->Answer({answer});
      leave();
      EXPECT_THAT(Boxes(), ElementsAre(HasSubstr("Save")));
      EXPECT_EQ(Value(u"CITY") == "Rome", answer == kAnswerCancel);
      boxes_->Answer({kAnswerNo});
      Do(kActNewRecord);
      Boxes();
    }
  }
  EXPECT_THAT(Customer(), IsEmpty());

  ASSERT_EQ(Find(u"CUSTOMER_NAME", u"%"), 4u);
  Type(Field(u"CITY"), u"Rome");
  Do(kActToggleSelectionBuffer);
  Do(kActToggleSelectionBuffer);
  EXPECT_EQ(Value(u"CITY"), "Rome") << "nobody leaves it";
  boxes_->Answer({kAnswerNo});
  Do(kActNewRecord);
  Boxes();
}

// The user may go elsewhere while a memo is open in an editor window, since that is not modal.
TEST_F(Leaving, AMemoInAnEditorWindowIsKeptForItsOwnRecord) {
  Open(u"CUSTOMERS");
  const std::pair<const char16_t*, std::function<void()>> ways[] = {
      {u"another", [] { SboxSelLineF(3); }},
      {u"closed", [&] { ::SendMessageW(main_window_, WM_CLOSE, 0, 0); }}};
  for (const auto& [text, leave] : ways) {
    ASSERT_EQ(Find(u"CUSTOMER_NAME", u"%"), 4u);
    ASSERT_EQ(SboxSelLineF(1), kSuccess);
    const Texts others = Rows("SELECT NOTE FROM CUSTOMERS WHERE CUSTOMER_ID>100");
    ASSERT_EQ(FldOpenMemoInVsF(nullptr, nullptr, Field(u"NOTE"), 40, 5, nullptr), kSuccess);
    platform::driver::TypeText(text);
    platform::driver::Pump();
    boxes_->Answer({kAnswerYes});
    leave();
    EXPECT_THAT(Boxes(), ElementsAre(HasSubstr("Save")));
    EXPECT_THAT(Rows("SELECT NOTE FROM CUSTOMERS WHERE CUSTOMER_ID=100"),
                ElementsAre(testing::StartsWith(platform::Utf8(text))));
    EXPECT_EQ(Rows("SELECT NOTE FROM CUSTOMERS WHERE CUSTOMER_ID>100"), others);
  }
}

TEST_F(Leaving, ATextInAnEditorWindowIsKeptForItsOwnLine) {
  Open(u"ORDERS");
  const std::pair<std::function<void()>, Texts> ways[] = {
      {[] { FormSelLineF(Program().list_form, 2, siblings::kFormWithEvents); }, {"71", "1", "1"}},
      {[] { FormNewRowF(Program().list_form); }, {"71", "1", "1"}},
      {[&] { Do(kActInsertLine); }, {"71", "1", "1"}},
      {[&] { Do(kActDeleteLine); }, {"1", "1"}}};
  for (const auto& [leave, quantities] : ways) {
    Rows("UPDATE ORDER_LINES SET QUANTITY=1 WHERE ORDER_ID=5003");
    ASSERT_EQ(Find(u"ORDER_ID", u"5003"), 1u);
    ASSERT_EQ(FldOpenMemoInVsF(nullptr, nullptr, Field(u"QUANTITY", u"ORDERLINE"), 20, 3, nullptr), kSuccess);
    platform::driver::TypeText(u"7");
    platform::driver::Pump();
    siblings::FormSetFocusF(Program().list_form);
    leave();
    EXPECT_EQ(FldCloseMemoF(), kSuccess);
    Do(kActUpdateRecord);
    EXPECT_EQ(Rows("SELECT QUANTITY FROM ORDER_LINES WHERE ORDER_ID=5003 ORDER BY LINE_NO"), quantities);
  }
}

}  // namespace
