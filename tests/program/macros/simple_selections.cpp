#include "fields/definitions/field.h"
#include "resources/macros.h"
#include "tests/program/macros/with_macros.h"
#include "tests/support/database_witness.h"
#include "zqkrnl/fldprop.h"
#include "zqkrnl/fldsql.h"
#include "zqkrnl/fldval.h"
#include "zqkrnl/mod.h"
#include "zqkrnl/sbox.h"

namespace {

using namespace platform::driver;
using testing::ElementsAre;
using testing::HasSubstr;

class SimpleSelections : public WithMacros {
 protected:
  void SetUp() override {
    WithMacros::SetUp();
    Begin(u"ORDERS");
    former_handler_ = PrgRegisterEventHandlerP(Listen);
  }

  static uint32_t On(const char16_t* field, const char16_t* group = u"ORDER") {
    EXPECT_EQ(MacroCreateSMacroFromFldF(FldGrpFindFldH(group, field)), kSuccess);
    return MacroFindNextMacroU(0);
  }

  // Searches by the dialog, and returns the condition that ran, or "open" when the dialog stayed.
  static std::string Search(uint32_t id, int32_t comparison, std::vector<std::u16string> values,
                            int32_t source = kSourceDatabase) {
    statement_.clear();
    int32_t edit = comparison == kCompareLike ? kValueLike : comparison - kCompareAtLeast + kValueAtLeast;
    std::vector<Step> steps = {step::Press(source)};  // a typed value chooses its comparison
    for (const std::u16string& value : values) steps.push_back(step::SetText(edit++, value));
    steps.push_back(step::Press(platform::IDOK));
    steps.push_back([](const ModalInfo& modal) {
      statement_ = "open";
      platform::SendMessageW(modal.window, WM_COMMAND, platform::IDCANCEL, 0);
    });
    QueueSteps(steps);
    PrgProcessActionL(id, 0);
    if (StepsLeft()) {  // the dialog has closed: another one takes the last step
      const std::string ran = statement_;
      MacroOpenDelMacroDlgV(0);
      statement_ = ran;
    }
    const size_t where = statement_.find(" WHERE ");
    return where == statement_.npos ? statement_
                                    : statement_.substr(where + 7, statement_.find(" ORDER BY") - where - 7);
  }

  static void Listen(uint32_t event, void* object, void* argument, uint64_t* answer) {
    if (former_handler_) former_handler_(event, object, argument, answer);
    if (event == kEventBeforeSelection) statement_ = platform::Utf8(static_cast<char16_t*>(object));
    if (event == kEventBeforeMacro && refuses_) *answer = kProgrammerRefused;
    if (event == kEventFldValid && smuggled_) {
      char16_t* value = nullptr;
      FldGetValF(static_cast<_FldEventInfoS*>(object)->field, &value);
      std::ranges::copy(std::u16string_view(smuggled_), value);
    }
  }
  static inline PrgEventHandler former_handler_;
  static inline std::string statement_;
  static inline bool refuses_;
  static inline const char16_t* smuggled_;
};

TEST_F(SimpleSelections, OneIsMadeForEachFieldOfTheTwoTables) {
  const auto offered = [](std::vector<std::u16string> rows) -> Step {
    return [=](const ModalInfo& modal) {
      EXPECT_EQ(platform::driver::Rows(platform::GetDlgItem(modal.window, kMacroDialogList)), rows);
    };
  };
  std::vector<std::u16string> rows = {u"Order",    u"Customer", u"Ordered on", u"Call at", u"Status",
                                      u"Shipping", u"Gift",     u"Days",       u"Order",   u"Line",
                                      u"Product",  u"Quantity", u"Price"};
  QueueSteps({offered(rows), step::Press(kNewSelectionCreate), step::DoubleClickRow(kMacroDialogList, 2)});
  PrgProcessActionL(501, 0);
  EXPECT_THAT(Names(), ElementsAre("$Ordered on"));
  EXPECT_TRUE(IsInMenu("Ordered on"));
  EXPECT_EQ(MacroGetNbOfUnsavedMacroU(), 1u);

  rows.erase(rows.begin() + 2);
  QueueSteps({offered(rows), step::Press(kNewSelectionCancel)});
  PrgProcessActionL(501, 0);
  EXPECT_EQ(Boxes(), Texts());

  for (const std::u16string& row : rows) Make((u"$" + row).c_str());
  PrgProcessActionL(501, 0);
  EXPECT_THAT(Boxes(), ElementsAre("There is no field to search by."));
}

TEST_F(SimpleSelections, AFieldIsNotOfferedAgainWhereAnotherUserHasTakenTheName) {
  for (const char* user : {"ANNA", "BEN"}) {
    BeginAgain(u"ORDERS", user);
    const std::u16string owner = platform::Utf16(user);
    EXPECT_EQ(MacroSaveAMacroInVltF(On(u"SHIPPING"), u"ORDERS", kMacroScopeUser, owner.c_str()), kSuccess);
  }
  BeginAgain(u"ORDERS", "BEN");
  EXPECT_THAT(Names(), ElementsAre("$Shipping 2"));
  std::vector<std::u16string> rows;
  QueueSteps({[&](const ModalInfo& modal) {
                rows = platform::driver::Rows(platform::GetDlgItem(modal.window, kMacroDialogList));
              },
              step::Press(kNewSelectionCancel)});
  PrgProcessActionL(kActCreateSimpleSearch, 0);
  EXPECT_THAT(rows, testing::Contains(u"Status"));
  EXPECT_THAT(rows, testing::Not(testing::Contains(u"Shipping")));
}

TEST_F(SimpleSelections, NothingIsLeftOfOneThatFails) {
  ChangeRepository("DELETE FROM SYSTQUEST WHERE QUNAME='STATUS'");
  EXPECT_EQ(MacroCreateSMacroFromFldF(FldGrpFindFldH(u"ORDER", u"STATUS")), kNotFound);
  EXPECT_EQ(Names(), Texts());
  EXPECT_EQ(Boxes().size(), 1u);

  MacroExecSMacroV(Make(u"Empty", kMacroSimpleSelection));
  EXPECT_THAT(Boxes(), ElementsAre(HasSubstr("'Empty' does not refer to any field")));
  const uint32_t id = Make(u"Left", kMacroSimpleSelection);
  MacroCreateMacroFldF(id, u"FROM_DATE", 10, u" ", u"From", u"", u"", 0, true);
  MacroExecSMacroV(id);
  EXPECT_THAT(Boxes(), ElementsAre(HasSubstr("'Left' does not refer to any field"))) << "it is in no form";
}

TEST_ON_BOTH(SimpleSelections, EveryComparisonAndKindOfValueFindsItsRows) {
  UseNumberLocale(u"$", u',', u'.');
  UseDateLocale(2, u'.', u':');
  const struct {
    const char16_t *group, *field;
    int32_t comparison;
    std::vector<std::u16string> values;
    const char* condition;
    uint32_t found;
  } cases[] = {
      {u"ORDER", u"ORDER_ID", kCompareAtLeast, {u"5002"}, "ORDERS.ORDER_ID >= 5002", 2},
      {u"ORDER",
       u"CUSTOMER_ID",
       kCompareBetween,
       {u"99", u"101"},
       "ORDERS.CUSTOMER_ID >= 99 AND ORDERS.CUSTOMER_ID <= 101",
       2},
      {u"ORDER",
       u"ORDERED",
       kCompareAtMost,
       {u"31.01.2024"},
       "ORDERS.ORDERED < TO_DATE('2024.02.01','YYYY/MM/DD')",
       1},
      {u"ORDER",
       u"CALL_AT",
       kCompareEqual,
       {u"17:30"},
       "ORDERS.CALL_AT = TO_DATE('1980/01/01 17:30:00','YYYY/MM/DD HH24:MI:SS')",
       1},
      {u"ORDER", u"STATUS", kCompareDifferent, {u"SENT"}, "ORDERS.STATUS <> 3", 2},
      {u"ORDER", u"SHIPPING", kCompareEqual, {u"POST"}, "ORDERS.SHIPPING = 'P'", 2},
      {u"ORDERLINE", u"PRICE", kCompareEqual, {u"11,25"}, " AND ORDER_LINES.PRICE = 11.25", 1},
      {u"ORDERLINE", u"ORDER_ID", kCompareEqual, {u"5002"}, " AND ORDER_LINES.ORDER_ID = 5002", 1},
      {u"ORDERLINE", u"PRODUCT_ID", kCompareEqual, {u"ca1001"}, " AND ORDER_LINES.PRODUCT_ID = 'CA1001'", 2},
  };
  for (const auto& one : cases) {
    const uint32_t id = On(one.field, one.group);
    EXPECT_THAT(Search(id, one.comparison, one.values), testing::EndsWith(one.condition));
    EXPECT_EQ(SboxGetNbOfCardIdUl(), one.found) << one.condition;
    EXPECT_EQ(MacroGetLastExecMacroU(), id);
  }
  EXPECT_EQ(Boxes(), Texts());
}

TEST_F(SimpleSelections, AYesIsFoundInNumbersAndInBooleansOnServer) {
  const uint32_t gift = On(u"IS_GIFT");
  for (const char16_t* type : {u"INTEGER", u"BOOLEAN USING IS_GIFT=1"}) {
    ASSERT_EQ(Run((std::u16string(u"ALTER TABLE ORDERS ALTER IS_GIFT TYPE ") + type).c_str(), DbDataConnH()),
              kSuccess);
    Search(gift, kCompareEqual, {u"YES"});
    EXPECT_EQ(SboxGetNbOfCardIdUl(), 1u) << statement_;
  }
  EXPECT_EQ(Boxes(), Texts());
}

TEST_ON_BOTH(SimpleSelections, ADayIsSoughtWithAllItsHoursAndAMomentWithItsWholeSecond) {
  ASSERT_EQ(Run(u"UPDATE ORDERS SET ORDERED='2024-01-31 23:59:59.25' WHERE ORDER_ID=5001", DbDataConnH()),
            kSuccess);
  ASSERT_EQ(DbConnCommitF(DbDataConnH()), kSuccess);
  struct Case {
    int32_t comparison;
    std::vector<std::u16string> values;
    uint32_t found;
  };
  std::vector<Case> cases = {{kCompareEqual, {u"2024/01/31"}, 1},
                             {kCompareEqual, {u"2024/02/05"}, 1},
                             {kCompareEqual, {u"2024/01/30"}, 0},
                             {kCompareDifferent, {u"2024/01/31"}, 2},
                             {kCompareAtMost, {u"2024/01/31"}, 1},
                             {kCompareAtMost, {u"2024/02/04"}, 1},
                             {kCompareAtMost, {u"2499/12/31"}, 3},
                             {kCompareAtLeast, {u"2024/02/01"}, 2},
                             {kCompareBetween, {u"2024/01/30", u"2024/01/31"}, 1}};
  for (const bool has_time : {false, true}) {
    if (has_time) {
      ChangeRepository("UPDATE SYSTQUEST SET QUTYPE=21,ANSMAXCHR=19 WHERE QUNAME='ORDERED';");
      BeginAgain(u"ORDERS");
      PrgRegisterEventHandlerP(Listen);
      cases.insert(cases.end(), {{kCompareEqual, {u"2024/01/31 23:59:59"}, 1},
                                 {kCompareDifferent, {u"2024/01/31 23:59:59"}, 2},
                                 {kCompareAtMost, {u"2024/01/31 23:59:59"}, 1},
                                 {kCompareBetween, {u"2024/01/31 23:59:59", u"2024/02/05 00:00:00"}, 2}});
    }
    const uint32_t ordered = On(u"ORDERED");
    for (const auto& one : cases) {
      const std::string condition = Search(ordered, one.comparison, one.values);
      EXPECT_EQ(SboxGetNbOfCardIdUl(), one.found) << condition;
    }
    EXPECT_EQ(Boxes(), Texts());
  }
}

TEST_F(SimpleSelections, ACodeStandsForWhatItDoesInTheFormWhateverItsListComesFrom) {
  const uint32_t shipping = On(u"SHIPPING");
  _FldS* field = FldGrpFindFldH(u"ORDER", u"SHIPPING");
  ASSERT_EQ(FldChgChoiceListF(field, u"P=QUICK"), kSuccess);
  SetAttributes(*field, field->attributes | kAttrChoicesOnce);
  ASSERT_EQ(FldSetChoiceListSqlCmdF(field, u"SELECT 'X','QUICK' INTO $VAL,$CODE"), kSuccess);
  EXPECT_EQ(Search(shipping, kCompareEqual, {u"QUICK"}), "ORDERS.SHIPPING = 'P'");
}

TEST_F(SimpleSelections, PatternsAreOfferedForFreeTextsAlone) {
  for (const auto& [group, field] : {std::pair{u"ORDER", u"ORDERED"},
                                     {u"ORDER", u"SHIPPING"},
                                     {u"ORDERLINE", u"QUANTITY"},
                                     {u"ORDERLINE", u"PRODUCT_ID"}}) {  // a field with a mask
    QueueSteps({[](const ModalInfo& modal) {
                  for (const int32_t id : {kCompareLike, kValueLike})
                    EXPECT_FALSE(platform::IsWindowEnabled(platform::GetDlgItem(modal.window, id)));
                },
                step::Press(platform::IDCANCEL)});
    PrgProcessActionL(On(field, group), 0);
  }
  BeginAgain(u"CUSTOMERS");
  PrgRegisterEventHandlerP(Listen);
  EXPECT_EQ(Search(On(u"CITY", u"CUSTOMER"), kCompareLike, {u"L%"}), "CUSTOMERS.CITY LIKE 'L%'");
  EXPECT_EQ(SboxGetNbOfCardIdUl(), 2u);
}

TEST_F(SimpleSelections, TheTabKeyLeadsFromAComparisonToItsValue) {
  const uint32_t id = On(u"ORDER_ID");
  const auto key = [](uint32_t code) { return step::Key(code); };
  QueueSteps({key(platform::VK_DOWN), key(platform::VK_DOWN), key(platform::VK_TAB), key(platform::VK_RETURN),
              // OK is pressed for the first time without a value.
              step::Type(u"5002"), key(platform::VK_RETURN)});
  PrgProcessActionL(id, 0);
  EXPECT_THAT(statement_, HasSubstr("ORDER_ID = 5002"));
}

TEST_F(SimpleSelections, OnlyConditionsThatRanAreNarrowedFurther) {
  const uint32_t customer = On(u"CUSTOMER_ID"), quantity = On(u"QUANTITY", u"ORDERLINE"),
                 status = On(u"STATUS");
  EXPECT_EQ(Search(customer, kCompareAtLeast, {u"101"}), "ORDERS.CUSTOMER_ID >= 101");
  EXPECT_EQ(Search(quantity, kCompareBetween, {u"1", u"x"}, kSourceSelectionBox), "open");
  EXPECT_EQ(Search(status, kCompareEqual, {}), "open");
  refuses_ = true;
  EXPECT_EQ(Search(status, kCompareEqual, {u"NEW"}), "");
  refuses_ = false;
  EXPECT_EQ(Search(status, kCompareAtMost, {u"SENT"}, kSourceSelectionBox),
            "ORDERS.CUSTOMER_ID >= 101 AND ORDERS.STATUS <= 3");
  EXPECT_EQ(SboxGetNbOfCardIdUl(), 2u);
  Search(quantity, kCompareEqual, {u"60"}, kSourceSelectionBox);
  EXPECT_THAT(Search(status, kCompareEqual, {u"NEW"}, kSourceSelectionBox),
              HasSubstr("ORDER_LINES.QUANTITY = 60 AND ORDERS.STATUS = 1"));
  EXPECT_EQ(SboxGetNbOfCardIdUl(), 1u);
  EXPECT_EQ(Search(status, kCompareEqual, {u"SENT"}), "ORDERS.STATUS = 3");
  EXPECT_EQ(Boxes(), Texts());
  for (const auto step : {siblings::DbOperation::kOpen, siblings::DbOperation::kExecute}) {
    siblings::DbTest().failures = {{step, 0, {kSqlExecuteError, 1, u"no answer"}}};
    Search(customer, kCompareEqual, {u"101"}, kSourceSelectionBox);
    EXPECT_NE(Boxes(), Texts());
    EXPECT_THAT(Search(status, kCompareAtMost, {u"SENT"}, kSourceSelectionBox),
                testing::Not(HasSubstr("CUSTOMER_ID")));
  }
}

TEST_ON_BOTH(SimpleSelections, NoTypedTextBecomesSql) {
  const uint32_t city = On(u"CITY"), sent = Make(u"Sent", kMacroSimpleSelection);
  Search(city, kCompareEqual, {u"x' OR 'a'='a"});
  EXPECT_THAT(statement_, HasSubstr("CITY = 'x'' OR ''a''=''a' ORDER BY"));
  Boxes();  // ORDERS has no such column

  ASSERT_EQ(
      FldCopyFldToGrpF(FldGrpFindFldH(u"DELIVERY", u"SENT"), ModFindPrivateModuleH(), u"ORDER", nullptr), 0u);
  ASSERT_EQ(MacroCreateMacroFldF(sent, u"SENT", 10, u"", u"", u"", u"SENT", 0, true), kSuccess);
  smuggled_ = u"2024/01/31 1')--";
  EXPECT_EQ(Search(sent, kCompareEqual, {u"2024/01/31 10:00:00"}), "open");
  smuggled_ = nullptr;

  const uint32_t status = On(u"STATUS");
  ASSERT_EQ(FldChgChoiceListF(FldGrpFindFldH(u"ORDER", u"STATUS"), u"1 OR 1=ALL"), kSuccess);
  EXPECT_EQ(Search(status, kCompareEqual, {u"ALL"}), "open");
}

TEST_F(SimpleSelections, ConditionsThatGrowTooLongAreRefused) {
  const uint32_t date = On(u"ORDERED");
  int rounds = 0;
  while (rounds < 20 && !Search(date, kCompareAtLeast, {u"2024/01/01"}, kSourceSelectionBox).empty())
    ++rounds;
  EXPECT_EQ(rounds, 8);
  EXPECT_THAT(Boxes(), ElementsAre(HasSubstr("too long")));
}

TEST_F(SimpleSelections, DatesAreWrittenAsTheDatabaseTakesThem) {
  _FldS *date = FldGrpFindFldH(u"INVOICE", u"PAID"), *time = FldGrpFindFldH(u"ORDER", u"CALL_AT"),
        *moment = FldGrpFindFldH(u"DELIVERY", u"SENT");
  FldChgRawValF(nullptr, date, u"2024/01/31", true, kReasonNone);
  FldChgRawValF(nullptr, time, u"08:30", true, kReasonNone);
  FldChgRawValF(nullptr, moment, u"2024/01/31 08:30:15", true, kReasonNone);
  const auto literals = [&](int32_t kind) {
    siblings::DbTest().connections[DbDataConnH()].kind = kind;
    char16_t text[3][56];
    MacroBuildDateLitV(date, text[0], 56);
    MacroBuildTimeLitV(time, text[1], 56);
    MacroBuildTimestampLitV(moment, text[2], 56);
    return Texts{platform::Utf8(text[0]), platform::Utf8(text[1]), platform::Utf8(text[2])};
  };
  EXPECT_THAT(literals(1001),
              ElementsAre("DATE('2024-01-31')", "TIME('08.30.00')", "TIMESTAMP('2024-01-31-08.30.15')"));
  EXPECT_THAT(literals(1014), ElementsAre("'2024/01/31'", "'1980/01/01 08:30:00'", "'2024/01/31 08:30:15'"));
  EXPECT_EQ(literals(1000)[2], "TO_DATE('2024/01/31 08:30:15','YYYY/MM/DD HH24:MI:SS')");
}

TEST_F(SimpleSelections, ARecordWithoutAKeyGetsAMessageAndNoDialog) {
  _FldS* key = FldGrpFindFldH(u"ORDER", u"ORDER_ID");
  ASSERT_EQ(FldSetFldAttrF(key, 0), kSuccess);
  MacroOpenSMacroCreationDlgV(kMacroSimpleSelection);
  EXPECT_THAT(Boxes(), testing::Contains(HasSubstr("no primary key")));
  EXPECT_THAT(DialogLog(), testing::Not(testing::Contains(testing::Field(&LoggedDialog::number, 324u))));
}

}  // namespace
