#include "tests/rowsets/with_trees.h"
#include "zqkrnl/fldsql.h"
#include "zqkrnl/fldvalid.h"

namespace {

using testing::ElementsAre;

// An order's customer has a class, and that has a discount, which the order keeps. A line's product has a
// price.
class JoinedValues : public WithTrees {
 protected:
  void SetUp() override {
    StartOrders();
    for (const char16_t* sql : {
             u"CREATE TABLE CUSTOMERS(ID INTEGER PRIMARY KEY, NAME VARCHAR(10), CLASS INTEGER)",
             u"CREATE TABLE CLASSES(ID INTEGER PRIMARY KEY, TITLE VARCHAR(10), DISCOUNT INTEGER)",
             u"CREATE TABLE PRODUCTS(ID INTEGER PRIMARY KEY, PRICE INTEGER)",
             u"INSERT INTO CLASSES VALUES(5,'gold',10),(6,'silver',20)",
             u"INSERT INTO CUSTOMERS VALUES(7,'Smith',5),(8,'Jones',6),(9,'Brown',NULL)",
             u"INSERT INTO PRODUCTS VALUES(1,40),(2,50)",
             u"ALTER TABLE ORDERS ADD CUSTOMER INTEGER",
             u"ALTER TABLE ORDERS ADD DISCOUNT INTEGER",
             u"ALTER TABLE LINES ADD PRODUCT INTEGER",
             u"ALTER TABLE LINES ADD PRICE INTEGER",
             u"UPDATE ORDERS SET CUSTOMER=7,DISCOUNT=3 WHERE ORDNO=1",
         })
      ASSERT_EQ(Run(sql), kSuccess);
    ASSERT_EQ(DbConnCommitF(connection_), kSuccess);

    constexpr uint32_t kShown = kAttrNotInMainTable;
    AddNumber(u"ORD", u"CUSTOMER", kAttrJoin);
    AddField({.group = u"ORD", .name = u"CUSTOMERNAME", .attributes = kShown});
    AddNumber(u"ORD", u"CLASS", kAttrJoin | kShown);
    AddField({.group = u"ORD", .name = u"TITLE", .attributes = kShown});
    AddNumber(u"ORD", u"DISCOUNT");
    AddNumber(u"LINE", u"PRODUCT", kAttrJoin, u"1");
    AddNumber(u"LINE", u"PRICE");
    SetJoin(u"ORD", u"CUSTOMER",
            u"SELECT NAME,CLASS INTO :ORD.CUSTOMERNAME,:ORD.CLASS FROM CUSTOMERS WHERE ID=:ORD.CUSTOMER");
    SetJoin(u"ORD", u"CLASS",
            u"SELECT TITLE,DISCOUNT INTO :ORD.TITLE,:ORD.DISCOUNT FROM CLASSES WHERE ID=:ORD.CLASS");
    SetJoin(u"LINE", u"PRODUCT", u"SELECT PRICE INTO :LINE.PRICE FROM PRODUCTS WHERE ID=:LINE.PRODUCT");
    ASSERT_EQ(CardDefBuildSqlCmdF(card_, false), kSuccess);
    order_ = ReadOrder(u"1");
  }
  static void AddNumber(const char16_t* group, const char16_t* name, uint32_t attributes = 0,
                        const char16_t* default_text = nullptr) {
    const char16_t* table = KXGrp::FindGrpPo(group)->GetPrimTablePsz();
    AddField({.group = group,
              .name = name,
              .type = kFldNumber,
              .size = 5,
              .attributes = attributes,
              .table = table,
              .default_text = default_text});
  }
  static void SetJoin(const char16_t* group, const char16_t* field, const char16_t* sql) {
    ASSERT_EQ(FldSetJoinSqlCmdF(Field(group, field), sql), kSuccess);
  }

  // Enters a value as a user does, who then leaves the field.
  static void Enter(const char16_t* group, const char16_t* field, const char16_t* text) {
    Type(group, field, text);
    FldValidValF(nullptr, nullptr, Field(group, field));
  }
  static std::string Shown() {
    std::string all = Value(u"ORD", u"CUSTOMER");
    for (const char16_t* name : {u"CUSTOMERNAME", u"CLASS", u"TITLE", u"DISCOUNT"})
      all += "|" + Value(u"ORD", name);
    return all;
  }
  void Save() { ASSERT_EQ(CardInstUpdateCardToDbF(order_, false), kSuccess); }
  std::vector<std::string> Order() { return Rows("SELECT NAME,CUSTOMER,DISCOUNT FROM ORDERS WHERE ORDNO=1"); }

  _CardInstS* order_ = nullptr;
};

TEST_ON_BOTH(JoinedValues, StandBesideTheirNumbersAndLeaveWhatTheRowHolds) {
  EXPECT_EQ(Shown(), "7|Smith|5|gold|3");
  Type(u"ORD", u"NAME", u"Eve");
  FldGrpExecAllJoinV(u"ORD", nullptr, false);
  EXPECT_EQ(Shown(), "7|Smith|5|gold|3");
  Save();
  EXPECT_THAT(Order(), ElementsAre("Eve|7|3"));

  Enter(u"ORD", u"CUSTOMER", u"8");
  EXPECT_EQ(Shown(), "8|Jones|6|silver|20") << "another customer has another discount";
  Enter(u"ORD", u"CUSTOMER", u"9");
  EXPECT_EQ(Shown(), "9|Brown|||20");
  Save();
  EXPECT_THAT(Order(), ElementsAre("Eve|9|20"));

  for (const char16_t* nobody : {u"", u"77"}) {
    Enter(u"ORD", u"CUSTOMER", u"7");
    Enter(u"ORD", u"CUSTOMER", nobody);
    EXPECT_EQ(Shown(), platform::Utf8(nobody) + "||||10");
  }

  ASSERT_EQ(ReadByKey(order_, u"1"), kSuccess);
  Enter(u"ORD", u"CUSTOMER", u"7");
  ASSERT_EQ(ReadByKey(order_, u"2"), kSuccess);
  EXPECT_EQ(Shown(), "||||") << "nothing of the former record";
}

// Nothing is left of what belonged to the former number.
TEST_ON_BOTH(JoinedValues, AreBlankBesideANumberThatIsUnknownOrCannotBeAskedFor) {
  Field(u"ORD", u"CUSTOMER")->attributes |= kAttrJoinRequired;
  const auto change = [&](const char16_t* sql) {
    ASSERT_EQ(Run(sql) | DbConnCommitF(connection_), kSuccess);
  };
  const auto shown = [&](const char16_t* order) {
    EXPECT_EQ(ReadByKey(order_, order), kSuccess);
    return Shown();
  };
  change(u"UPDATE ORDERS SET CUSTOMER=77 WHERE ORDNO=2");
  EXPECT_EQ(shown(u"2"), "77||||");
  EXPECT_EQ(shown(u"1"), "7|Smith|5|gold|3");
  Enter(u"ORD", u"CUSTOMER", u"66");
  EXPECT_EQ(Shown(), "66||||3");

  EXPECT_EQ(shown(u"1"), "7|Smith|5|gold|3");
  change(u"UPDATE ORDERS SET CUSTOMER=8 WHERE ORDNO=2");
  change(u"ALTER TABLE CUSTOMERS RENAME TO AWAY");
  EXPECT_EQ(shown(u"2"), "8||||");
  EXPECT_EQ(boxes_.Take().size(), 1u);
}

TEST_F(JoinedValues, GiveWayToWhatIsTyped) {
  Enter(u"ORD", u"DISCOUNT", u"4");
  FldGrpExecAllJoinV(u"ORD", nullptr, false);
  Save();
  EXPECT_THAT(Order(), ElementsAre("Ada|7|4"));

  // Another customer of the same class changes nothing that follows from the class, neither at once nor when
  // the form is left.
  Enter(u"ORD", u"CLASS", u"6");
  Enter(u"ORD", u"DISCOUNT", u"4");
  Enter(u"ORD", u"CUSTOMER", u"8");
  ASSERT_EQ(FldGrpValidAllValF(u"ORD", true, true, nullptr, nullptr, nullptr, nullptr), kSuccess);
  EXPECT_EQ(Shown(), "8|Jones|6|silver|4");

  // The product of a new line is only proposed.
  _GrpInstS* lines = LinesOf(order_);
  ASSERT_EQ(GinstSelGInstF(lines), kSuccess);
  ASSERT_EQ(GinstAppendEmptyLineF(lines, kLineInserted), kSuccess);
  ASSERT_EQ(Value(u"LINE", u"PRODUCT"), "1");
  Enter(u"LINE", u"POS", u"3");
  Enter(u"LINE", u"PRICE", u"45");
  const auto leave = [] {
    ASSERT_EQ(FldGrpValidAllValF(u"LINE", true, true, nullptr, nullptr, nullptr, nullptr), kSuccess);
    FldGrpExecAllJoinV(u"LINE", nullptr, false);
  };
  leave();
  EXPECT_EQ(Value(u"LINE", u"PRICE"), "45");
  Enter(u"LINE", u"PRODUCT", u"2");
  EXPECT_EQ(Value(u"LINE", u"PRICE"), "50") << "a product that was typed after it brings its price";
  Enter(u"LINE", u"PRICE", u"46");
  leave();
  Save();
  EXPECT_THAT(Rows("SELECT PRODUCT,PRICE FROM LINES WHERE ORDNO=1 AND POS=3"), ElementsAre("2|46"));
}

// The list offers a line after the last one. A user who only passes through it has entered nothing.
TEST_F(JoinedValues, ALineOfDefaultAnswersIsNoEntry) {
  _GrpInstS* lines = LinesOf(order_);
  Edit(lines, 1, u"44");
  Save();
  Select(lines, 1);
  ASSERT_EQ(GinstAppendEmptyLineF(lines, kLineInserted), kSuccess);
  EXPECT_EQ(Value(u"LINE", u"PRODUCT"), "1");
  EXPECT_TRUE(GinstIsLineEmptyB(lines));
}

// The price waits until the product has been checked: who has chosen it may take it back.
TEST_F(JoinedValues, OutsideTheTableStandBesideWhatIsChosenOrProposedAtOnce) {
  Type(u"ORD", u"CUSTOMER", u"8");
  FldShowNamesV(nullptr, Field(u"ORD", u"CUSTOMER"));
  EXPECT_EQ(Shown(), "8|Jones|5|gold|3");
  EXPECT_EQ(FldValidValF(nullptr, nullptr, Field(u"ORD", u"CUSTOMER")), kSuccess);
  EXPECT_EQ(Shown(), "8|Jones|6|silver|20");
  ASSERT_EQ(FldChgRawValF(nullptr, Field(u"ORD", u"CUSTOMER"), u"Jon", true, kReasonCaller), kSuccess);
  FldShowNamesV(nullptr, Field(u"ORD", u"CUSTOMER"));
  EXPECT_EQ(Shown(), "Jon||6|silver|20");
  EXPECT_THAT(boxes_.TakeTexts(), testing::IsEmpty()) << "the user may still look for the number";

  AddField({.group = u"LINE", .name = u"LABEL", .attributes = kAttrNotInMainTable});
  SetJoin(u"LINE", u"PRODUCT",
          u"SELECT PRICE,'pen' INTO :LINE.PRICE,:LINE.LABEL FROM PRODUCTS WHERE ID=:LINE.PRODUCT");
  _GrpInstS* lines = LinesOf(order_);
  ASSERT_EQ(GinstSelGInstF(lines), kSuccess);
  ASSERT_EQ(GinstAppendEmptyLineF(lines, kLineInserted), kSuccess);
  FldGrpShowNamesV(u"LINE", nullptr);
  EXPECT_EQ(Value(u"LINE", u"LABEL") + "|" + Value(u"LINE", u"PRICE"), "pen|");
  EXPECT_TRUE(GinstIsLineEmptyB(lines));
}

// A server refuses to compare the text with its column; a file finds nothing.
TEST_ON_BOTH(JoinedValues, AreBlankBesideWhatTheColumnCannotHold) {
  AddField({.group = u"ORD", .name = u"CODE", .attributes = kAttrJoin | kAttrNotInMainTable});
  SetJoin(u"ORD", u"CODE", u"SELECT NAME INTO :ORD.CUSTOMERNAME FROM CUSTOMERS WHERE ID=:ORD.CODE");
  for (const auto& [code, name] : {std::pair(u"8", "Jones"), {u"x8", ""}}) {
    Enter(u"ORD", u"CODE", code);
    EXPECT_EQ(Value(u"ORD", u"CUSTOMERNAME"), name);
  }
}

}  // namespace
