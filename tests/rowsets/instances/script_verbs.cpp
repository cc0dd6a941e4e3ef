/*
 * Runs the script calls for lines and instances and checks both their answers and the lines they
 * leave. On a list that is not active, each call starts from the current line the call before it
 * left, so the order of the calls matters, and the active list must keep its typed text. On a
 * record the calls for lines are refused, while emptying it also reaches its details.
 */
#include "tests/rowsets/with_trees.h"
#include "zqkrnl/ginstspt.h"

namespace {

using ScriptVerbs = WithTrees;

TEST_F(ScriptVerbs, WorkOnAListThatIsNotActiveAndLeaveTheActiveOneAlone) {
  _GrpInstS *list = NewList({u"a", u"b", u"c"}, kBound | kGinstKeepsDeletedLines), *active = NewList({u"x"});
  Type(u"LINE", u"ITEM", u"typed");
  ResultCode answer;
  // The list stands on c, its last line, so there is no next one, and going back leads to b, which
  // is then deleted.
  EXPECT_EQ(GinstSptNextLineF(list, true, true, &answer), kNotFound);
  EXPECT_EQ(GinstSptPrevLineF(list, true, true, &answer), kSuccess);
  EXPECT_EQ(GinstSptDelLineF(list), kSuccess);
  EXPECT_EQ(GinstSptDelLineF(list), kBadMode);
  // With b deleted only a and c are left, so there is no third to find. Number 4 below exceeds
  // even the three lines that are there.
  EXPECT_EQ(GinstSptSelectUndelLineF(list, 3, false, false, &answer), kNotFound);
  EXPECT_EQ(GinstSptSelectLineF(list, 4, false, false, &answer), kBadParameter);
  // The second line that is not deleted is c, at place 3.
  EXPECT_EQ(GinstSptSelectUndelLineF(list, 2, false, false, &answer), kSuccess);
  EXPECT_EQ(GinstSptSetLineStateF(list, kLineDeleted), kBadParameter);
  EXPECT_EQ(GinstSptSetLineStateF(list, kLineChanged), kSuccess);
  EXPECT_EQ(GinstSptDuplicateLineF(list), kSuccess);
  EXPECT_EQ(GinstSptAddBlankLineF(list, false, false, &answer), kSuccess);
  EXPECT_EQ(Describe(list), "a | -b | + | +c | *c");
  int32_t is_empty;
  uint32_t state;
  GinstSptGetLineEmptyStateF(list, &is_empty);
  GinstSptGetLineStateF(list, &state);
  EXPECT_EQ(std::pair(is_empty, state), (std::pair<int32_t, uint32_t>(kScriptTrue, kLineInserted)));
  EXPECT_EQ(GinstSptResetAllLineStateF(list), kSuccess);
  // The reset removes the deleted b and clears the states, but the blank line is still listed with
  // its plus.
  EXPECT_EQ(Describe(list), "a | + | c | c");
  EXPECT_EQ(GinstSptEmptyGInstF(list, kDropLines), kSuccess);
  GinstSptGetLineEmptyStateF(list, &is_empty);
  EXPECT_EQ(is_empty, kScriptNoLine);
  EXPECT_EQ(GinstSptDelGInstF(list, 0), kSuccess);
  EXPECT_EQ(GinstSptDelLineF(list), kBadHandle);
  EXPECT_TRUE(GinstIsCurrentB(active));
  EXPECT_EQ(Describe(active), "*typed");
}

TEST_F(ScriptVerbs, ARecordIsEmptiedWithItsDetailsAndHasNoLinesToWorkOn) {
  StartOrders();
  _GrpInstS* root = CardInstGetRootGInstH(ReadOrder(u"1"));
  for (ResultCode code :
       {GinstSptDelLineF(root), GinstSptAddBlankLineF(root, true, false, nullptr),
        GinstSptSelectLineF(root, 1, false, false, nullptr), GinstSptNextLineF(root, false, false, nullptr),
        GinstSptGetLineEmptyStateF(root, nullptr)}) {
    EXPECT_EQ(code, kBadMode);
  }
  // The root cannot be deleted by itself, and 4 is not accepted as a way of emptying it.
  EXPECT_EQ(GinstSptDelGInstF(root, 0), kBadParameter);
  EXPECT_EQ(GinstSptEmptyGInstF(root, 4), kBadParameter);
  EXPECT_EQ(GinstSptEmptyGInstF(root, 0), kSuccess);
  EXPECT_EQ(Describe(root), " () ()");
}

}  // namespace
