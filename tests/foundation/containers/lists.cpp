/*
 * Checks three containers against expected sequences: lists linked through fields of the caller's
 * items, ListHnd lists of handles, and VarArray, a growing array of pointers. The Lists tests run
 * once singly and once doubly linked; their fixture holds the header, and its Items method
 * verifies links, tail and count on the way to returning the order. Tests change a container,
 * repeat the change on a std::vector or write down the outcome, and compare. HandleLists and its
 * alias VarArrays use the addresses of values_ as contents.
 */
#include "zqkrnl/list.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <random>
#include <vector>

#include "tests/support/instance.h"
#include "zqkrnl/mem.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// The links lie apart from the start and from each other, so list code can reach them only through
// the offsets given to ListInitHeaderV.
struct Item {
  int key = 0;
  Item* next = nullptr;
  int arrival = 0;
  Item* previous = nullptr;
};

bool StandsBefore(const void* a, const void* b) {
  return static_cast<const Item*>(a)->key < static_cast<const Item*>(b)->key;
}
// Receives pointers to array slots, as with qsort, hence the double dereference; StandsBefore gets
// the items themselves. The subtraction relies on small keys, as large ones of opposite sign would
// overflow.
int32_t CompareKeys(const void* a, const void* b) {
  return (*static_cast<Item* const*>(a))->key - (*static_cast<Item* const*>(b))->key;
}

// Every test runs with and without previous links.
class Lists : public WithInstance, public testing::WithParamInterface<bool> {
 protected:
  Lists() { Reset(nullptr); }

  // Also used to start over: SortKeepingTheOrderOfEqualItems calls it for each count, because the
  // header still points to the items of the round before, which are gone.
  void Reset(ListOrderFunc order) {
    ListInitHeaderV(&list_, offsetof(Item, next), GetParam() ? offsetof(Item, previous) : kSinglyLinked,
                    order);
  }

  // Returns the items from head to tail, and checks every link.
  std::vector<Item*> Items() {
    std::vector<Item*> items;
    Item* previous = nullptr;
    for (auto item = static_cast<Item*>(list_.head); item; item = item->next) {
      // In a singly linked list the field has to stay null, which shows that the list doesn't
      // write to a link it wasn't given.
      EXPECT_EQ(item->previous, GetParam() ? previous : nullptr);
      items.push_back(previous = item);
    }
    // After the walk previous is the last item reached, or null for an empty list, and tail must
    // agree in both cases.
    EXPECT_EQ(list_.tail, previous);
    EXPECT_EQ(list_.count, items.size());
    return items;
  }

  _ListHeaderS list_;
  Item a_{1}, b_{2}, c_{3}, d_{4};
};

// Makes the test names end in Singly or Doubly instead of an index.
INSTANTIATE_TEST_SUITE_P(, Lists, testing::Bool(),
                         [](const auto& links) { return links.param ? "Doubly" : "Singly"; });

TEST_P(Lists, KeepTheirLinksThroughAnySequenceOfChanges) {
  // Eight items keep the list short, so the random steps often meet the head, the tail and the
  // empty list.
  std::vector<Item> pool(8);
  std::vector<Item*> expected;
  std::mt19937 random(1);
  auto place = [&](Item* item) { return std::find(expected.begin(), expected.end(), item); };

  for (int step = 0; step < 20000; ++step) {
    Item* item = &pool[random() % pool.size()];
    // Null when the list is empty, otherwise a listed item, possibly item itself.
    Item* other = expected.empty() ? nullptr : expected[random() % expected.size()];
    bool listed = place(item) != expected.end();
    uint32_t change = random() % 7;
    if (!listed) {
      // Clears what an earlier stay in the list may have left, so that the item comes in like a
      // new one.
      item->previous = nullptr;
      switch (change) {
        case 0:
          ListAppendItemV(&list_, item);
          expected.push_back(item);
          break;
        case 1:
          // Without an order function the item goes to the front; InsertInOrderBehindEqualItems
          // covers the other case.
          ListInsItemV(&list_, item);
          expected.insert(expected.begin(), item);
          break;
        case 2:
          ListInsItemAtPosV(&list_, other, item);
          // A null position means the front here and for ListInsItemAfterPosV, so both cases fall
          // back to begin().
          expected.insert(other ? place(other) : expected.begin(), item);
          break;
        case 3:
          ListInsItemAfterPosV(&list_, other, item);
          expected.insert(other ? place(other) + 1 : expected.begin(), item);
          break;
        default:
          EXPECT_EQ(ListRemoveItemF(&list_, item), kNotFound);
      }
    } else if (change < 3) {
      EXPECT_EQ(ListRemoveItemF(&list_, item), kSuccess);
      expected.erase(place(item));
    } else if (change < 5) {
      EXPECT_EQ(ListSwapItemF(&list_, item, other), kSuccess);
      std::iter_swap(place(item), place(other));
    } else {
      // One move in four gets a null position, which takes the item to the front.
      if (random() % 4 == 0) other = nullptr;
      EXPECT_EQ(ListMoveItemAfterPosF(&list_, other, item), kSuccess);
      // Moving an item behind itself succeeds and changes nothing. The model has to skip it, since
      // after the erase place(other) would no longer find the item.
      if (item != other) {
        // Erase first, then look up other, as positions shift: moving a behind c in a, b, c leaves
        // b, c, and the place after c is then the end.
        expected.erase(place(item));
        expected.insert(other ? place(other) + 1 : expected.begin(), item);
      }
    }
    ASSERT_EQ(Items(), expected) << "step " << step;
  }
}

TEST_P(Lists, RefuseItemsOfAnotherList) {
  // Copies the header while it is still empty, which gives the second list the same offsets and
  // kind of links.
  _ListHeaderS other = list_;
  Item first{5}, last{6};
  ListAppendItemV(&other, &first);
  ListAppendItemV(&other, &last);
  ListAppendItemV(&list_, &a_);
  ListAppendItemV(&list_, &b_);

  // The first has no predecessor and the last no successor, so by their own links they could pass
  // for the ends of list_. The list has to notice that its head or tail is another item.
  for (Item* stranger : {&first, &last}) {
    EXPECT_EQ(ListRemoveItemF(&list_, stranger), kNotFound);
    EXPECT_EQ(ListMoveItemAfterPosF(&list_, &a_, stranger), kNotFound);
    EXPECT_EQ(ListSwapItemF(&list_, &a_, stranger), kNotFound);
  }
  EXPECT_THAT(Items(), ElementsAre(&a_, &b_));
  EXPECT_EQ(other.head, &first);
  EXPECT_EQ(first.next, &last);
}

TEST_P(Lists, InsertInOrderBehindEqualItems) {
  Reset(StandsBefore);
  // Equal keys keep their order of arrival: the ones at 1 and 4 come first, then the twos at 3 and
  // 6, the threes at 0 and 2, and the nine.
  Item items[] = {{3}, {1}, {3}, {2}, {1}, {9}, {2}};
  for (Item& item : items) ListInsItemV(&list_, &item);
  EXPECT_THAT(Items(),
              ElementsAre(&items[1], &items[4], &items[3], &items[6], &items[0], &items[2], &items[5]));
}

TEST_P(Lists, SortKeepingTheOrderOfEqualItems) {
  std::mt19937 random(2);
  for (uint32_t count : {0u, 1u, 2u, 3u, 1000u}) {
    Reset(nullptr);
    std::vector<Item> items(count);
    std::vector<Item*> expected;
    for (Item& item : items) {
      item.key = static_cast<int>(random() % 100);
      ListAppendItemV(&list_, &item);
      expected.push_back(&item);
    }
    std::stable_sort(expected.begin(), expected.end(), StandsBefore);

    // Starts as some pointer that isn't null, so that the check for count 0 proves that ListSortF
    // sets it to null.
    void** array = &list_.head;
    ASSERT_EQ(ListSortF(&list_, CompareKeys, &array), kSuccess);
    EXPECT_EQ(Items(), expected);
    EXPECT_TRUE(std::equal(expected.begin(), expected.end(), array));
    EXPECT_EQ(array == nullptr, count == 0);
    // The array belongs to the caller and is separate from the list, which keeps its own links.
    if (array) MemFreeF(array);
  }
}

TEST_P(Lists, SurviveACompareFunctionThatContradictsItself) {
  std::vector<Item> items(1000);
  for (Item& item : items) ListAppendItemV(&list_, &item);
  // Answers -1, 0 or 1 at random. The generator is static because a lambda with captures can't
  // become a function pointer.
  auto guess = [](const void*, const void*) {
    static std::mt19937 random(3);
    return static_cast<int32_t>(random() % 3) - 1;
  };
  ASSERT_EQ(ListSortF(&list_, guess, nullptr), kSuccess);
  std::vector<Item*> sorted = Items();
  // No order can be expected, but no item may be lost or doubled. The items lie side by side in
  // the vector, so sorting by address must give back exactly their sequence.
  std::sort(sorted.begin(), sorted.end());
  for (size_t i = 0; i < items.size(); ++i) ASSERT_EQ(sorted[i], &items[i]);
}

TEST_P(Lists, FindItemsInASortedArray) {
  for (Item* item : {&d_, &b_, &a_}) ListAppendItemV(&list_, item);
  void** array;
  ASSERT_EQ(ListSortF(&list_, CompareKeys, &array), kSuccess);

  Item wanted{2};
  // The search hands the key to CompareKeys like an array slot, so it needs the address of a
  // pointer to the item.
  Item* key = &wanted;
  void* found;
  EXPECT_EQ(ListSearchArrayF(array, 3, &key, CompareKeys, &found), kSuccess);
  EXPECT_EQ(found, &b_);
  // Key 3 falls between 2 and 4 in the sorted 1, 2, 4; the failed search also has to reset found,
  // which still holds b_.
  wanted.key = 3;
  EXPECT_EQ(ListSearchArrayF(array, 3, &key, CompareKeys, &found), kNotFound);
  EXPECT_EQ(found, nullptr);
  EXPECT_EQ(ListSearchArrayF(array, 0, &key, CompareKeys, &found), kNotFound);
  EXPECT_EQ(ListSearchArrayF(nullptr, 3, &key, CompareKeys, &found), kBadParameter);
  EXPECT_EQ(ListSearchArrayF(array, 3, nullptr, CompareKeys, &found), kBadParameter);
  MemFreeF(array);
}

TEST_P(Lists, BecomeTheItemsOfAnArrayWithoutItsGaps) {
  ListAppendItemV(&list_, &d_);
  void* array[] = {nullptr, &c_, nullptr, &a_, &b_, nullptr};
  // The array replaces what the list held, so d_ drops out, and null slots are skipped. With a
  // length of 1 just the leading null is seen, which leaves the list empty.
  ListArrayToListV(&list_, array, 6);
  EXPECT_THAT(Items(), ElementsAre(&c_, &a_, &b_));
  ListArrayToListV(&list_, array, 1);
  EXPECT_THAT(Items(), IsEmpty());
}

TEST_P(Lists, EmptyThemselvesEvenWhenTheCallbackRefuses) {
  for (int i = 0; i < 3; ++i) ListAppendItemV(&list_, MemAllocP(sizeof(Item)));
  EXPECT_EQ(ListEmptyListF(&list_, MemFreeF), kSuccess);
  EXPECT_THAT(Items(), IsEmpty());

  for (Item* item : {&a_, &b_, &c_}) ListAppendItemV(&list_, item);
  auto refuse_second = [](void* item) -> ResultCode {
    // Marks the items that the callback has reached. It refuses b_, so c_ keeps 0: the calls end
    // there, although the list is emptied all the same.
    static_cast<Item*>(item)->arrival = 7;
    return static_cast<Item*>(item)->key == 2 ? kInUse : kSuccess;
  };
  EXPECT_EQ(ListEmptyListF(&list_, refuse_second), kInUse);
  EXPECT_THAT(Items(), IsEmpty());
  EXPECT_EQ(b_.arrival, 7);
  EXPECT_EQ(c_.arrival, 0);
}

class HandleLists : public WithInstance {
 protected:
  int values_[5] = {};
};

TEST_F(HandleLists, KeepHandlesInTheOrderOfTheirArrival) {
  ListHnd* list = nullptr;
  // A null pointer is an empty list: deleting it finds nothing, and the first append creates it
  // through the address.
  EXPECT_EQ(ListHndDelListF(&list), kNotFound);
  for (int i : {0, 1, 2, 1}) EXPECT_EQ(ListHndAppendHndF(&list, &values_[i]), kSuccess);
  EXPECT_EQ(ListHndGetCountU(list), 4u);

  // A handle may be in the list twice, and only its first entry goes: 0, 1, 2, 1 becomes 0, 2, 1.
  EXPECT_EQ(ListHndRemoveHndF(&list, &values_[1]), kSuccess);
  EXPECT_EQ(ListHndRemoveHndF(&list, &values_[4]), kNotFound);
  EXPECT_EQ(ListHndFindHndH(list, 0), &values_[0]);
  EXPECT_EQ(ListHndFindHndH(list, 1), &values_[2]);
  EXPECT_EQ(ListHndFindHndH(list, 2), &values_[1]);
  EXPECT_EQ(ListHndFindHndH(list, 3), nullptr);

  EXPECT_EQ(ListHndDelListF(&list), kSuccess);
  EXPECT_EQ(list, nullptr);
}

using VarArrays = HandleLists;

std::vector<void*> Contents(VarArray* array) {
  uint32_t count;
  void** items = VarArrayGetArrayP(array, &count);
  return std::vector<void*>(items, items + count);
}

TEST_F(VarArrays, DoubleTheirSlotsWhenFull) {
  VarArray* array = VarArrayCreateH(0);
  // Slots after each append, starting from none: the third append doubles 2 to 4, the fourth fills
  // them, and the fifth doubles to 8. Shrinking then cuts them to the 5 in use.
  for (uint32_t slots : {1, 2, 4, 4, 8}) {
    uint32_t count = VarArrayGetCountU(array);
    EXPECT_EQ(VarArrayAppendItemF(array, &values_[count]), kSuccess);
    EXPECT_EQ(VarArrayGetAllocSizeU(array), slots);
  }
  EXPECT_EQ(VarArrayShrinkF(array), kSuccess);
  EXPECT_EQ(VarArrayGetAllocSizeU(array), 5u);
  EXPECT_THAT(Contents(array), ElementsAre(&values_[0], &values_[1], &values_[2], &values_[3], &values_[4]));
  EXPECT_EQ(VarArrayFreeF(array, nullptr, nullptr), kSuccess);
}

TEST_F(VarArrays, InsertMoveSwapAndRemoveAtAPosition) {
  VarArray* array = VarArrayCreateH(2);
  int *a = &values_[0], *b = &values_[1], *c = &values_[2], *d = &values_[3];
  // An item may go to any position up to the count, where it is appended; in an empty array
  // position 1 already lies beyond that.
  EXPECT_EQ(VarArrayAddItemF(array, 1, a), kBadParameter);
  EXPECT_EQ(VarArrayAddItemF(array, 0, b), kSuccess);
  EXPECT_EQ(VarArrayAddItemF(array, 0, a), kSuccess);
  EXPECT_EQ(VarArrayAddItemF(array, 2, d), kSuccess);
  EXPECT_EQ(VarArrayAddItemF(array, 2, c), kSuccess);
  EXPECT_THAT(Contents(array), ElementsAre(a, b, c, d));

  // The second number is where the item ends up after it was taken out: a leaves b, c, d and goes
  // in at 2, giving b, c, a, d. So the count itself, 4, is no valid target.
  EXPECT_EQ(VarArrayMoveItemAtPosF(array, 0, 2), kSuccess);
  EXPECT_THAT(Contents(array), ElementsAre(b, c, a, d));
  EXPECT_EQ(VarArrayMoveItemAtPosF(array, 3, 1), kSuccess);
  EXPECT_THAT(Contents(array), ElementsAre(b, d, c, a));
  EXPECT_EQ(VarArrayMoveItemAtPosF(array, 0, 4), kBadParameter);
  EXPECT_EQ(VarArraySwapItemF(array, 0, 3), kSuccess);
  EXPECT_EQ(VarArraySwapItemF(array, 4, 0), kBadParameter);
  EXPECT_THAT(Contents(array), ElementsAre(a, d, c, b));

  EXPECT_EQ(VarArrayRemoveItemF(array, 1), kSuccess);
  EXPECT_EQ(VarArrayRemoveItemF(array, 3), kBadParameter);
  EXPECT_THAT(Contents(array), ElementsAre(a, c, b));
  // Removal closes the gap and clears the slot that became free.
  EXPECT_EQ(array->items[3], nullptr);
  EXPECT_EQ(VarArrayFindItemPosU(array, b), 2u);
  EXPECT_EQ(VarArrayFindItemPosU(array, d), kNoPosition);
  EXPECT_EQ(VarArrayGetNItemP(array, 2), b);
  EXPECT_EQ(VarArrayGetNItemP(array, 3), nullptr);
  VarArrayFreeF(array, nullptr, nullptr);
}

TEST_F(VarArrays, CopyWithOrWithoutSpareSlots) {
  VarArray* source = VarArrayCreateH(4);
  for (int i = 0; i < 3; ++i) VarArrayAppendItemF(source, &values_[i]);
  struct {
    uint32_t slots;
    bool exact;
    uint32_t expected;
  } cases[] = {{10, false, 10}, {10, true, 3}, {2, false, 8}, {1, true, 3}};
  for (auto [slots, exact, expected] : cases) {
    VarArray* copy = VarArrayCreateH(slots);
    EXPECT_EQ(VarArrayCopyF(source, copy, exact), kSuccess);
    EXPECT_EQ(VarArrayGetAllocSizeU(copy), expected);
    EXPECT_EQ(Contents(copy), Contents(source));
    VarArrayFreeF(copy, nullptr, nullptr);
  }
  for (bool exact : {false, true}) {
    VarArray* clone = VarArrayCloneH(source, exact);
    EXPECT_EQ(VarArrayGetAllocSizeU(clone), exact ? 3u : 4u);
    EXPECT_EQ(Contents(clone), Contents(source));
    VarArrayFreeF(clone, nullptr, nullptr);
  }
  VarArrayFreeF(source, nullptr, nullptr);
}

TEST_F(VarArrays, EmptyThemselvesEvenWhenTheCallbackRefuses) {
  VarArray* array = VarArrayCreateH(4);
  for (void* item : {static_cast<void*>(&values_[0]), static_cast<void*>(nullptr),
                     static_cast<void*>(&values_[1]), static_cast<void*>(&values_[2])}) {
    VarArrayAppendItemF(array, item);
  }
  int calls = 0;
  // The count travels through the context pointer, since the callback is a plain function without
  // captures.
  auto refuse_second = [](void*, void* context) -> ResultCode {
    return ++*static_cast<int*>(context) == 2 ? kInUse : kSuccess;
  };
  EXPECT_EQ(VarArrayEmptyF(array, refuse_second, &calls), kInUse);
  EXPECT_EQ(calls, 2);
  EXPECT_EQ(VarArrayGetCountU(array), 0u);

  // The array stays usable after the refusal. Its new item comes from MemAllocP, so it can be
  // freed together with the array.
  VarArrayAppendItemF(array, MemAllocP(10));
  EXPECT_EQ(VarArrayFreeWithMemFreeF(array), kSuccess);
}

TEST_F(VarArrays, RefuseWhatIsNoLiveArrayAndImpossibleSizes) {
  EXPECT_EQ(VarArrayCreateH(0xFFFFFFFF), nullptr);
  VarArray* good = VarArrayCreateH(1);
  void* other = MemAllocP(100u);
  VarArray* freed = VarArrayCreateH(1);
  VarArrayFreeF(freed, nullptr, nullptr);
  // The alignment makes text + 4, eight bytes in, look like a proper address, so what lies there
  // has to give it away.
  alignas(VarArray) char16_t text[] = u"The middle of a text is no array at all";

  for (void* wild : {static_cast<void*>(nullptr), static_cast<void*>(freed), other,
                     static_cast<void*>(text + 4), reinterpret_cast<void*>(0x1234)}) {
    auto* bad = static_cast<VarArray*>(wild);
    EXPECT_EQ(VarArrayAppendItemF(bad, values_), kBadParameter);
    EXPECT_EQ(VarArrayRemoveItemF(bad, 0), kBadParameter);
    EXPECT_EQ(VarArraySwapItemF(bad, 0, 1), kBadParameter);
    EXPECT_EQ(VarArrayMoveItemAtPosF(bad, 0, 1), kBadParameter);
    EXPECT_EQ(VarArrayFindItemPosU(bad, values_), kNoPosition);
    EXPECT_EQ(VarArrayGetCountU(bad), 0u);
    EXPECT_EQ(VarArrayGetAllocSizeU(bad), 0u);
    EXPECT_EQ(VarArrayGetNItemP(bad, 0), nullptr);
    EXPECT_EQ(VarArrayGetArrayP(bad, nullptr), nullptr);
    EXPECT_EQ(VarArrayShrinkF(bad), kBadParameter);
    EXPECT_EQ(VarArrayCopyF(bad, good, true), kBadParameter);
    EXPECT_EQ(VarArrayCopyF(good, bad, true), kBadParameter);
    EXPECT_EQ(VarArrayCloneH(bad, true), nullptr);
    EXPECT_EQ(VarArrayEmptyWithMemFreeF(bad), kBadParameter);
    EXPECT_EQ(VarArrayFreeF(bad, nullptr, nullptr), kBadParameter);
  }
  // Still a live block: none of the refused calls may have freed it.
  MemFreeF(other);
  VarArrayFreeF(good, nullptr, nullptr);
}

}  // namespace
