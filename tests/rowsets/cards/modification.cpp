// What counts as modified in a tree, what is allowed, and the resets.
#include "tests/rowsets/with_cards.h"
#include "zqkrnl/ginstview.h"

namespace {

using testing::ElementsAre;

// Two lines with a shipment each, all unchanged. Deleted lines are kept in either way.
class Modifications : public WithCards, public testing::WithParamInterface<uint32_t> {
 protected:
  void SetUp() override {
    CardDefSetDeleteOptimizationF(card_, GetParam());
    order_ = CardInstCreateH(card_);
    root_ = CardInstGetRootGInstH(order_);
    lines_ = Child(root_, line_);
    ASSERT_NE(lines_, nullptr);
    for (const char16_t* position : {u"1", u"2"}) {
      Append(lines_, position, u"pen");
      Append(Child(lines_, ship_), u"1", position);
    }
    ASSERT_EQ(CardInstResetStateOfAllLineF(order_), kSuccess);
    ASSERT_EQ(GinstExSelGInstF(root_, true, false), kSuccess);
    ASSERT_FALSE(CardInstIsModifiedB(order_));
  }

  _CardInstS* order_;
  _GrpInstS *root_, *lines_;
};
INSTANTIATE_TEST_SUITE_P(, Modifications, testing::Values(kDeleteLineByLine, kDeleteByStatement));

TEST_P(Modifications, AnEditBelowAnotherLineIsSeenWhileItIsStillInTheFields) {
  _GrpInstS* shipments = Child(lines_, ship_, 1);
  GinstSelGInstF(shipments);
  Type(u"SHIP", u"QTY", u"9");
  EXPECT_TRUE(CardInstIsModifiedB(order_));
  EXPECT_EQ(GinstGetGInstStateU(lines_), 0u);
  EXPECT_EQ(GinstGetGInstStateU(shipments), kHasChangedLines);
  EXPECT_TRUE(GinstIsLineOrChildModifiedB(lines_, 1));
  EXPECT_FALSE(GinstIsModifiedB(lines_));
  EXPECT_FALSE(GinstIsLineOrChildModifiedB(lines_, 3));
  EXPECT_TRUE(GinstIsGInstChgSinceResetB(shipments));

  EXPECT_EQ(CardInstResetStateOfAllLineF(order_), kSuccess);
  EXPECT_FALSE(CardInstIsModifiedB(order_));
  EXPECT_FALSE(GinstIsGInstChgSinceResetB(shipments));
  EXPECT_TRUE(GinstIsCurrentB(shipments));
  EXPECT_THAT(Texts(shipments), ElementsAre("9"));
}

TEST_P(Modifications, ARecordIsAskedItselfWhicheverIsActive) {
  Type(u"ORD", u"NAME", u"Ada");
  _CardInstS* other = CardInstCreateH(card_);
  EXPECT_TRUE(CardInstIsModifiedB(order_));
  EXPECT_TRUE(GinstIsModifiedB(root_));
  CardInstResetStateOfAllLineF(order_);
  GinstSelGInstF(CardInstGetRootGInstH(other));
  Type(u"ORD", u"NAME", u"Tom");
  EXPECT_FALSE(CardInstIsModifiedB(order_));
  EXPECT_TRUE(CardInstIsModifiedB(other));
}

TEST_P(Modifications, AnEmptyNewLineHasRulesOfItsOwnAndSurvivesTheReset) {
  _GrpInstS* shipments = Child(lines_, ship_);
  Type(u"SHIP", u"QTY", u"9");
  ASSERT_EQ(GinstAppendEmptyLineF(shipments, kLineInserted), kSuccess);
  EXPECT_EQ(GinstGetGInstStateU(shipments), kHasChangedLines);
  EXPECT_EQ(CardInstResetStateOfAllLineF(order_), kSuccess);
  EXPECT_TRUE(GinstIsLineEmptyB(shipments));
  EXPECT_FALSE(GinstIsGInstOrChildModifiedB(shipments));
  EXPECT_TRUE(GinstIsLineChildModifiedB(lines_, 0));
  EXPECT_TRUE(GinstIsChildModifiedB(root_, false));
  EXPECT_FALSE(GinstIsChildModifiedB(root_, true));
}

TEST_P(Modifications, DeletingTheOnlyLineIsAModification) {
  _GrpInstS* shipments = Child(lines_, ship_);
  ASSERT_EQ(GinstDelLineF(shipments), kSuccess);
  EXPECT_TRUE(GinstIsGInstOrChildModifiedB(shipments));
  CardDefSetAllowDeleteLineF(card_, false);
  EXPECT_EQ(CardInstCheckRestrictionF(order_), kProtectionViolation);
  EXPECT_EQ(CardInstResetStateOfAllLineF(order_), kSuccess);
  EXPECT_FALSE(CardInstIsModifiedB(order_));
  EXPECT_EQ(GinstGetNbOfLineU(shipments), 0u);
  EXPECT_EQ(Value(u"SHIP", u"QTY"), "");
}

TEST_P(Modifications, TheNearestAllowanceDecidesButNotBelowNewLines) {
  const uint32_t yes = 1, no = 0;
  CardGrpSetAllowInsertLineF(ship_, &no);
  Append(lines_, u"3", u"cup");
  Append(Child(lines_, ship_), u"1", u"3");
  EXPECT_EQ(CardInstCheckRestrictionF(order_), kSuccess);
  Append(Child(lines_, ship_, 1), u"2", u"4");
  EXPECT_EQ(CardInstCheckRestrictionF(order_), kProtectionViolation);
  GinstSetAllowInsertLineF(Child(lines_, ship_, 1), &yes);
  EXPECT_EQ(CardInstCheckRestrictionF(order_), kSuccess);

  CardDefSetAllowChangeLineF(card_, false);
  Type(u"ORD", u"NAME", u"Ada");
  EXPECT_EQ(CardInstCheckRestrictionF(order_), kProtectionViolation);
}

TEST_P(Modifications, TheResetForgetsAllKindsAndKeepsTheCurrentLine) {
  Append(lines_, u"3", u"cup");
  Append(lines_, u"4", u"mug");
  GinstExSelLineF(lines_, 1, kSelectChildren, 0);
  Type(u"SHIP", u"QTY", u"9");
  ASSERT_EQ(GinstDelLineF(lines_), kSuccess);
  GinstSelLineF(lines_, GinstGetNbOfLineU(lines_) - 1);
  Type(u"LINE", u"ITEM", u"jug");
  EXPECT_EQ(GinstGetGInstStateU(lines_), kHasInsertedLines | kHasDeletedLines);

  EXPECT_EQ(CardInstResetStateOfAllLineF(order_), kSuccess);
  EXPECT_FALSE(CardInstIsModifiedB(order_));
  EXPECT_EQ(Value(u"LINE", u"ITEM"), "jug");
  EXPECT_THAT(Texts(lines_), ElementsAre("pen", "jug", "mug"));
  for (uint32_t line : {1, 2, 3}) GinstSelLineF(lines_, line);
  EXPECT_FALSE(CardInstIsModifiedB(order_)) << "the new keys are the old keys now";
}

TEST_P(Modifications, OneLineIsResetWithOrWithoutItsChildren) {
  Type(u"LINE", u"ITEM", u"jug");
  Type(u"SHIP", u"QTY", u"9");
  EXPECT_EQ(GinstResetStateOfALineF(lines_, false), kSuccess);
  EXPECT_EQ(GinstGetGInstStateU(lines_), 0u);
  EXPECT_TRUE(GinstIsModifiedB(lines_));
  EXPECT_EQ(GinstResetStateOfALineF(lines_, true), kSuccess);
  EXPECT_FALSE(CardInstIsModifiedB(order_));
  if (GetParam() == kDeleteByStatement) return;

  GinstDelLineF(lines_);
  GinstSelLineF(lines_, 2);
  EXPECT_EQ(GinstResetStateOfALineF(lines_, true), kSuccess);
  EXPECT_EQ(GinstGetNbOfLineU(lines_), 1u);
  EXPECT_FALSE(CardInstIsModifiedB(order_));
}

}  // namespace
