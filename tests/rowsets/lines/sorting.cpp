#include "tests/rowsets/with_trees.h"
#include "zqkrnl/strlang.h"

namespace {

class SortingLists : public WithTrees {
 protected:
  ResultCode Sort(_GrpInstS* list, uint32_t first = 0, uint32_t last = kToLastLine) {
    return GinstSortGinstF(list, 1, &item_, &order_, first, last);
  }

  _FldS* item_ = Field(u"LINE", u"ITEM");
  uint32_t order_ = kSortByCode;
};

TEST_F(SortingLists, TheCurrentLineStaysCurrentWithWhatWasTyped) {
  _GrpInstS* list = NewList({u"d", u"c", u"b", u"a"}, kBound | kGinstKeepsDeletedLines);
  ASSERT_EQ(Sort(list, 2, 3), kSuccess);
  EXPECT_EQ(Describe(list), "d | b | c | a");
  Edit(list, 2, u"z");
  Type(u"LINE", u"POS", u"9");  // a new key adds a line
  ASSERT_EQ(Sort(list), kSuccess);
  EXPECT_EQ(Describe(list), "a | c | d | +z | -z");
  EXPECT_EQ(GinstGetCurLineU(list), 4u);
  EXPECT_EQ(Sort(list, 3, 2), kBadParameter);
  EXPECT_EQ(Sort(list, 1, 6), kBadParameter);
}

TEST_F(SortingLists, OnlyAnEmptyLastLineKeepsItsPlace) {
  _GrpInstS *ends_empty = NewList({u"b", u"a"}), *has_gap = NewList({u"b", u"a"});
  GinstAppendEmptyLineF(ends_empty, kLineInserted);
  GinstInsEmptyLineF(has_gap, kLineInserted);
  ASSERT_EQ(Sort(ends_empty), kSuccess);
  ASSERT_EQ(Sort(has_gap), kSuccess);
  EXPECT_EQ(Describe(ends_empty), "a | b | +");
  EXPECT_EQ(Describe(has_gap), "+ | a | b");
}

TEST_F(SortingLists, MergedLinesBringTheirStatesAndDetailsOfTheirOwn) {
  StartOrders();
  _FldS* key = Field(u"LINE", u"POS");
  const std::tuple<uint32_t, bool, const char*> cases[] = {
      {kMergeAll, true, "cup (*0) (?) | *quill (5) (blue) | ink (*66 -1) (black | urgent) | +nib (+9) ()"},
      {kMergeMissing, false, "cup (*0) (?) | ink () () | +nib () ()"},
      {kMergeReplacing, true, "*quill (5) (blue) | ink (*66 -1) (black | urgent) | +nib (+9) ()"}};
  _CardInstS* order = ReadOrder(u"1");
  EditEverywhere(order);
  for (const auto& [mode, with_children, lines] : cases) {
    _CardInstS* other = ReadOrder(u"2");
    Edit(Child(LinesOf(other), ship_), 1, u"0");
    ASSERT_EQ(GinstMergeGinstExF(LinesOf(other), LinesOf(order), 1, &key, &order_, mode, with_children),
              kSuccess);
    const std::string merged = Describe(LinesOf(other));
    EXPECT_EQ(merged, lines);
    EXPECT_EQ(CardInstGetRootGInstH(other)->modified_descendants,
              std::ranges::count_if(merged, [](char c) { return c == '*' || c == '+' || c == '-'; }));
    EXPECT_TRUE(GinstIsChildCurrentB(LinesOf(other)));
    CardInstDelCardInstF(other);
    EXPECT_EQ(Describe(LinesOf(order)), std::get<2>(cases[2]));
  }
  EXPECT_EQ(GinstMergeGinstF(LinesOf(order), LinesOf(order), 1, &key, &order_, kMergeAll), kBadParameter);
}

TEST_F(SortingLists, AnEmptyTargetGetsACurrentLine) {
  _GrpInstS *source = NewList({u"b", u"a"}), *target = NewList({});
  EXPECT_EQ(GinstMergeGinstF(target, source, 1, &item_, &order_, 3), kBadParameter);
  ASSERT_EQ(GinstMergeGinstF(target, source, 1, &item_, &order_, kMergeAll), kSuccess);
  EXPECT_EQ(Describe(target) + Value(u"LINE", u"ITEM"), "a | ba");
}

}  // namespace
