#include "program/macros/search.h"
#include "tests/program/actions/with_actions.h"
#include "tests/support/database_witness.h"
#include "zqkrnl/fldprop.h"
#include "zqkrnl/macro.h"

namespace {

using testing::AllOf, testing::ElementsAre, testing::HasSubstr;

using DirectSearch = WithActions;

TEST_F(DirectSearch, FindsWhatAQueryByHandFinds) {
  ASSERT_EQ(
      siblings::DbRunScript(kData, "UPDATE CUSTOMERS SET SINCE='2024-02-29 13:30:00' WHERE CUSTOMER_ID=103"),
      u"");
  Open(u"CUSTOMERS");
  const struct {
    const char16_t *field, *typed;
    const char* condition;
  } cases[] = {
      {u"CUSTOMER_ID", u"102", "CUSTOMER_ID=102"},
      {u"CITY", u"L%", "CITY IN ('Lyon','Leeds')"},
      {u"CITY", u"L_on", "CITY='Lyon'"},
      {u"CITY", u"Montréal", "CITY='Montréal'"},
      {u"CITY", u"", "1"},
      {u"CITY", u"x' OR 'a'='a", "0"},
      {u"SINCE", u"2024/02/29", "CUSTOMER_ID=103"},
      {u"DISCOUNT", u"12.5", "DISCOUNT=12.5"},
      {u"LANGUAGE", u"French", "LANGUAGE=1"},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.condition);
    const Texts expected =
        Rows((std::string("SELECT CUSTOMER_ID FROM CUSTOMERS WHERE ") + c.condition).c_str());
    Texts found;
    for (uint32_t count = Find(c.field, c.typed); found.size() < count; Do(kActNextRow))
      found.push_back(Value(u"CUSTOMER_ID"));
    EXPECT_EQ(found, expected);
  }
}

TEST_F(DirectSearch, ADayStandsForAllItsHoursAndAMomentForItsWholeSecond) {
  ASSERT_EQ(siblings::DbRunScript(
                kData, "UPDATE CUSTOMERS SET SINCE='2024-02-29 13:30:00.25' WHERE CUSTOMER_ID=103"),
            u"");
  ASSERT_EQ(siblings::DbRunScript(kRepository,
                                  "UPDATE SYSTQUEST SET QUTYPE=21,ANSMAXCHR=19 WHERE QUNAME='SINCE';"
                                  "UPDATE APPQUEST SET ANSMAXDISPCHR=19 WHERE QUNAME='SINCE'"),
            u"");
  Open(u"CUSTOMERS");
  EXPECT_EQ(Find(u"SINCE", u"2024/2/29"), 1u);
  EXPECT_EQ(Find(u"SINCE", u"2021/9/1"), 1u);
  EXPECT_EQ(Find(u"SINCE", u"2024/02/29 13:30"), 1u);
  EXPECT_EQ(Find(u"SINCE", u"2024/02/29 13:31"), 0u);
}

TEST_F(DirectSearch, ABlankFieldFindsAllAlsoWhereAnAnswerIsRequired) {
  Open(u"CUSTOMERS");
  for (const char16_t* name : {u"SINCE", u"LANGUAGE", u"CITY"}) {
    FldSetFldAttrF(Field(name), kAttrRequired);
    EXPECT_EQ(Find(name, u""), Rows("SELECT 1 FROM CUSTOMERS").size()) << platform::Utf8(name);
  }
}

TEST_F(DirectSearch, FindsByWhatARowHoldsThoughNobodyCouldTypeIt) {
  ASSERT_EQ(siblings::DbRunScript(kData,
                                  "UPDATE CUSTOMERS SET SINCE='9999-12-31 08:00:00',DISCOUNT=12.3456 "
                                  "WHERE CUSTOMER_ID IN (102,103)"),
            u"");
  Open(u"CUSTOMERS");
  for (const char16_t* name : {u"SINCE", u"DISCOUNT"}) {
    ASSERT_EQ(Find(u"CUSTOMER_ID", u"103"), 1u);
    Enter(Field(name));
    Do(kActDirectSearch);
    EXPECT_EQ(SboxGetNbOfCardIdUl(), 2u) << platform::Utf8(name);
  }
}

TEST_F(DirectSearch, FindsRecordsByTheirLinesInTheOrderOfTheHandler) {
  Open(u"ORDERS");
  std::u16string statement;
  on_event_ = [&](uint32_t event, void* object, void*, uint64_t& answer) {
    if (event == kEventBeforeSelection) statement = static_cast<char16_t*>(object);
    if (event == kEventDirectSearch) answer = reinterpret_cast<uint64_t>(u" ORDER BY ORDERS.ORDER_ID DESC");
  };
  siblings::FormAppendLineF(Program().list_form);
  Type(Field(u"PRODUCT_ID", u"ORDERLINE"), u"CA1001");
  Do(kActDirectSearch);
  EXPECT_THAT(platform::Utf8(statement), HasSubstr("ORDER_LINES.PRODUCT_ID = :1"));
  EXPECT_EQ(SboxGetNbOfCardIdUl(), 2u);
  EXPECT_EQ(Value(u"ORDER_ID"), "5003");
}

TEST_F(DirectSearch, RefusesWhatCannotBeSearched) {
  Open(u"CUSTOMERS");
  ASSERT_EQ(Find(u"CITY", u"L%"), 2u);
  for (const auto& [name, reason] :
       {std::pair{u"NOTE", "long texts"}, {u"COUNTRY_NAME", "not in the table"}}) {
    MacroExecDirectSearchV(Field(name));
    EXPECT_THAT(Boxes(), ElementsAre(AllOf(HasSubstr("The search can't be made.\r"), HasSubstr(reason))));
  }
  for (auto [field, text] : {std::pair{u"SINCE", u"2023/02/29"}, {u"CUSTOMER_ID", u"Ada%"}})
    EXPECT_EQ(Find(field, text), 2u) << "the status bar tells";
}

TEST(SearchCondition, JoinsTheSelectionWithoutChangingItsMeaning) {
  const std::tuple<const char16_t*, const char16_t*, const char16_t*> cases[] = {
      {u"SELECT A FROM T", u"B=1 OR C=1", u"SELECT A FROM T WHERE B=1 OR C=1"},
      {u"SELECT ' WHERE ',(SELECT 1 WHERE 1) FROM T -- WHERE", u"B=1",
       u"SELECT ' WHERE ',(SELECT 1 WHERE 1) FROM T WHERE B=1"},
      {u"SELECT A FROM T where(A=1 OR A=2)", u"B=1", u"SELECT A FROM T where (A=1 OR A=2) AND B=1"},
      {u"SELECT A FROM T WHERE A=1 or A=2 -- x", u"B=1 OR C=1",
       u"SELECT A FROM T WHERE (A=1 or A=2) AND (B=1 OR C=1)"},
  };
  for (auto [selection, condition, whole] : cases)
    EXPECT_EQ(search::WithCondition(selection, condition), whole);
}

}  // namespace
