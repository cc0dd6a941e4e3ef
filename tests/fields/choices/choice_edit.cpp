/*
 * Checks the functions that edit choice lists, texts of entries written as value=code:description
 * and separated by commas or line breaks. Adding and merging hand back a new heap block, which
 * Take copies and frees; appending, removing and sorting change the caller's buffer in place, so
 * Sorted works on a copy. The last test makes heap calls fail and checks that no block is left
 * behind.
 */
#include <gmock/gmock.h>

#include <string>

#include "platform/failure_plan.h"
#include "tests/support/instance.h"
#include "tests/support/settings.h"
#include "tests/support/shown_boxes.h"
#include "zqkrnl/choice.h"
#include "zqkrnl/mem.h"
#include "zqkrnl/prg.h"

namespace {

using std::u16string;
using ChoiceEditing = WithInstance;

u16string Take(char16_t* block) {
  u16string text = block ? block : u"(null)";
  MemFreeF(block);
  return text;
}

u16string Sorted(u16string list, bool by_description, uint32_t order, ResultCode expected = kSuccess) {
  EXPECT_EQ(ChoiceSortChoiceListF(list.data(), by_description, order), expected);
  return list.c_str();
}

u16string Merged(const char16_t* first, const char16_t* second, uint32_t type) {
  char16_t* merged = nullptr;
  EXPECT_EQ(ChoiceMergeChoiceListF(first, second, &merged, type), kSuccess);
  return Take(merged);
}

TEST_F(ChoiceEditing, WritesEntriesThatReadBackTheSame) {
  // The description runs to the end of the entry, so its colons need no quotes, while a colon in
  // the code does. A quote is doubled inside quotes, and an empty code is written as one blank
  // that reads back as empty.
  const struct {
    const char16_t *value, *code, *description, *written;
  } cases[] = {
      {u"", u"a:b", u"c:d=e", uR"("a:b":c:d=e)"},
      {u"5\"", u"a=b", u"x,y", uR"("5"""="a=b":"x,y")"},
      {u"", u"a\rb", u"two\r\nlines", u"\"a\rb\":\"two\r\nlines\""},
      {u"1", u"", u"None", u"1= :None"},
  };
  for (auto& c : cases) {
    u16string list = Take(ChoiceAddChoicePsz(nullptr, 0, c.value, c.code, c.description));
    EXPECT_EQ(list, c.written);
    char16_t value[20], code[20], description[20];
    const char16_t* cursor = list.c_str();
    ChoiceGetNextChoiceF(&cursor, value, 19, code, 19, description, 19);
    // Appending the cursor makes unread text show up as a difference.
    EXPECT_EQ(u16string(value) + u"|" + code + u"|" + description + cursor,
              u16string(c.value) + u"|" + c.code + u"|" + c.description);
  }
  UseCompatibility(8);
  EXPECT_EQ(Take(ChoiceAddChoicePsz(u"", 0, u"  ", u16string(100, u'x').c_str(), u" ")), u16string(80, u'x'));
}

TEST_F(ChoiceEditing, Inserts) {
  // An index past the end appends. A line break or a closing quote already separates entries, so
  // no comma follows A and its line break, and B counts as entry 1 after the quoted A.
  const struct {
    const char16_t* list;
    uint32_t index;
    const char16_t* after;
  } cases[] = {
      {u"A,B", 0, u"X,A,B"}, {u"A,B", 1, u"A,X,B"}, {u"A,B", 2, u"A,B,X"},    {u"A,B", ~0u, u"A,B,X"},
      {u"", 5, u"X"},        {u"  ", 0, u"X"},      {u"A\r\n", 9, u"A\r\nX"}, {u"\"A\"B", 1, u"\"A\",X,B"}};
  for (auto& c : cases) EXPECT_EQ(Take(ChoiceAddChoicePsz(c.list, c.index, nullptr, u"X", nullptr)), c.after);
}

TEST_F(ChoiceEditing, AppendsOnlyWhatIsNewAndFits) {
  char16_t list[8] = u"";
  EXPECT_EQ(ChoiceAppendChoiceF(list, 7, 11, u"1", u"A", nullptr), kSuccess);
  // The code decides what exists: a matches A without regard to case or the trailing blank, though
  // the values differ.
  EXPECT_EQ(ChoiceAppendChoiceF(list, 7, 11, u"constant", u"a ", nullptr), kAlreadyExists);
  EXPECT_EQ(ChoiceAppendChoiceF(list, 7, 11, nullptr, nullptr, u"x"), kBadParameter);
  EXPECT_EQ(ChoiceAppendChoiceF(nullptr, 7, 11, nullptr, u"B", nullptr), kBadParameter);
  // 1=A,B:xy would take eight characters where seven are allowed. The shorter 1=A,B:x below takes
  // exactly seven, and the terminator fills the array's eighth place.
  EXPECT_EQ(ChoiceAppendChoiceF(list, 7, 11, nullptr, u"B", u"xy"), kDestinationFull);
  EXPECT_EQ(u16string(list), u"1=A");
  EXPECT_EQ(ChoiceAppendChoiceF(list, 7, 11, nullptr, u"B", u"x"), kSuccess);
  EXPECT_EQ(u16string(list), u"1=A,B:x");
}

TEST_F(ChoiceEditing, Removes) {
  const struct {
    u16string list;
    uint32_t index;
    const char16_t* after;
  } cases[] = {{u"A,B,C", 0, u"B,C"},    {u"A,B,C", 1, u"A,C"},     {u"A,B,C", 2, u"A,B"},
               {u"A,B,C", 3, nullptr},   {u"A,B", ~0u, nullptr},    {u"A", 0, u""},
               {u"A\r\nB\r\n", 1, u"A"}, {u"a=b=c,d", 1, u"a=b,d"}, {u"", 0, nullptr}};
  for (auto& c : cases) {
    u16string list = c.list;
    EXPECT_EQ(ChoiceRemoveChoiceByIndexF(list.data(), c.index), c.after ? kSuccess : kNotFound);
    EXPECT_EQ(u16string(list.c_str()), c.after ? c.after : c.list);
  }
  char16_t list[] = u"A,B,9=C";
  EXPECT_EQ(ChoiceRemoveChoiceFromListF(list, 8, nullptr, nullptr), kBadParameter);
  EXPECT_EQ(ChoiceRemoveChoiceFromListF(list, 8, u"9", u"X"), kNotFound);
  EXPECT_EQ(ChoiceRemoveChoiceFromListF(nullptr, 8, u"9", u"X"), kNotFound);
  // B has no value of its own, so 2 finds it by position. A given code outranks the value: 9
  // together with a removes A, not the entry 9=C.
  EXPECT_EQ(ChoiceRemoveChoiceFromListF(list, 8, u"2", nullptr), kSuccess);
  EXPECT_EQ(ChoiceRemoveChoiceFromListF(list, 8, u"9", u"a"), kSuccess);
  EXPECT_EQ(u16string(list), u"9=C");
}

TEST_F(ChoiceEditing, Sorts) {
  EXPECT_EQ(Sorted(u"C:Gamma\r\n 1=A=:2:Beta,B:Alpha", false, 0), u"1=A:Beta,B:Alpha,C:Gamma");
  // c has no description and sorts by its code instead; equal descriptions are ordered by code,
  // hence Y before Z.
  EXPECT_EQ(Sorted(u"Z:b,c,Y:b,X:d", true, 0), u"Y:b,Z:b,c,X:d");
  EXPECT_EQ(Sorted(u"Z:b,c,Y:b,X:d", true, kSortDescending), u"X:d,c,Z:b,Y:b");
  // Entries that are equal without case keep their order.
  EXPECT_EQ(Sorted(u"b,a:2,B,A,a:1", false, kSortIgnoreCase), u"a:2,A,a:1,b,B");
  PrgSetDefLangOrderF(2);
  EXPECT_EQ(Sorted(u"z,é,F", false, kSortByCode), u"F,z,é");
  EXPECT_EQ(Sorted(u"z,é,F", false, kSortByLanguage), u"é,F,z");
  EXPECT_EQ(Sorted(u"", false, 0), u"");

  ShownBoxes boxes;
  // Written with quotes, as in the merge test, this list takes seven characters against four here.
  // The sort refuses it, shows one box and leaves the text alone.
  EXPECT_EQ(Sorted(u"B,5\"", false, 0, kAlreadyShown), u"B,5\"");
  EXPECT_EQ(boxes.Take().size(), 1u);
}

TEST_F(ChoiceEditing, Merges) {
  // Entries match by code and the first list's copy is kept, so 2=B gives way to 1=B:x. Repeats
  // within the second list both stay, as D does. Ascending wins when both sort flags are set.
  const std::pair<uint32_t, const char16_t*> cases[] = {
      {kMergeUnion, u"C,1=B:x,A,D,a,D"},
      {kMergeUnion | kMergeIgnoreCase, u"C,1=B:x,A,D,D"},
      {kMergeUnion | kMergeSortDescending, u"a,D,D,C,1=B:x,A"},
      {kMergeDifference, u"C,A"},
      {kMergeDifference | kMergeSortAscending | kMergeSortDescending, u"A,C"},
      {kMergeIntersection, u"1=B:x"},
      {3 | kMergeIgnoreCase, u"1=B:x,A"},
  };
  for (auto [type, result] : cases) EXPECT_EQ(Merged(u"C,1=B:x,A", u"D,2=B,a,D", type), result) << type;
  EXPECT_EQ(Merged(nullptr, u"B,5\"", kMergeSortAscending), uR"("5""",B)");
  EXPECT_EQ(Merged(u"A", nullptr, kMergeIntersection), u"");
  EXPECT_EQ(ChoiceMergeChoiceListF(u"A", u"B", nullptr, 0), kBadParameter);
}

TEST_F(ChoiceEditing, LeavesNothingBehindWithoutMemory) {
  const uint32_t blocks = MemGetHeapInfoP()->blocks;
  for (uint32_t pass = 0; pass < 4; ++pass) {
    platform::PlanFailure({.operation = platform::Operation::kHeap, .pass = pass});
    // Starts off non-null so that the test sees the function clear it on failure.
    char16_t unset = 0, *merged = &unset;
    EXPECT_EQ(ChoiceMergeChoiceListF(u"A", u"B", &merged, kMergeUnion), kOutOfMemory);
    EXPECT_EQ(merged, nullptr);
    EXPECT_EQ(Sorted(u"B,A", false, 0, kOutOfMemory), u"B,A");
    EXPECT_EQ(ChoiceAddChoicePsz(u"A", 0, nullptr, u"B", nullptr), nullptr);
    platform::ClearFailurePlan();
  }
  EXPECT_EQ(MemGetHeapInfoP()->blocks, blocks);
}

}  // namespace
