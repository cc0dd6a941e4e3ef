/*
 * Checks the two hash tables, HashList and HashArray, that find the caller's items by a UTF-16
 * key. NewList and NewArray describe the layout of Item by field offsets, and the two Items
 * functions read a table back in its order while checking its count. One typed test drives both
 * kinds through the same small interface and compares them with a plain vector during random
 * changes; the tests on HashTables take one topic at a time.
 */
#include <gmock/gmock.h>

#include <algorithm>
#include <random>
#include <string>
#include <vector>

#include "tests/support/instance.h"
#include "zqkrnl/hash.h"
#include "zqkrnl/strlang.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// By default name points at the item's own text, so a copy would refer to the text of its source;
// hence copying is deleted. A std::vector<Item> can still be made with a fixed count, as that
// builds the items in place.
struct Item {
  uint32_t hash = 0;
  const char16_t* name = text;
  Item* next = nullptr;
  Item* previous = nullptr;
  char16_t text[16] = {};

  Item() = default;
  // Copies at most 15 units into the zeroed text, so the last unit stays zero and ends the key.
  Item(std::u16string_view key) { key.copy(text, 15); }
  Item(const Item&) = delete;
};

bool StandsBefore(const void* a, const void* b) {
  return std::u16string_view(static_cast<const Item*>(a)->name) < static_cast<const Item*>(b)->name;
}

HashList* NewList(uint32_t size, bool ignore_case, ListOrderFunc order = nullptr) {
  // The offset of name is negated because that field holds a pointer to the key, while NewArray
  // passes the plain offset of text, where the characters themselves lie.
  return HashListCreateH(size, -static_cast<int32_t>(offsetof(Item, name)), offsetof(Item, hash),
                         offsetof(Item, next), offsetof(Item, previous), order, ignore_case);
}
HashArray* NewArray(uint32_t size, bool ignore_case) {
  return HashArrayCreateH(size, offsetof(Item, text), ignore_case);
}

std::vector<Item*> Items(HashList* list) {
  std::vector<Item*> items;
  for (auto item = static_cast<Item*>(HashListGetFirstItemP(list)); item; item = item->next) {
    items.push_back(item);
  }
  EXPECT_EQ(HashListGetItemCountU(list), items.size());
  EXPECT_EQ(HashListGetLastItemP(list), items.empty() ? nullptr : items.back());
  return items;
}
std::vector<Item*> Items(HashArray* array) {
  std::vector<Item*> items;
  // The number of items read so far is also the next position to ask for; the first null ends the
  // walk.
  while (void* item = HashArrayGetNItemP(array, static_cast<uint32_t>(items.size()))) {
    items.push_back(static_cast<Item*>(item));
  }
  EXPECT_EQ(HashArrayGetItemCountU(array), items.size());
  return items;
}

struct ListFunctions {
  HashList* handle = NewList(0, false);
  ~ListFunctions() { HashListDeleteF(handle); }
  ResultCode Append(Item* item) { return HashListAppendItemF(handle, item); }
  ResultCode Remove(Item* item) { return HashListRemoveItemF(handle, item); }
  void* Find(const char16_t* key) { return HashListFindItemP(handle, key); }
};
struct ArrayFunctions {
  HashArray* handle = NewArray(0, false);
  ~ArrayFunctions() { HashArrayDeleteF(handle); }
  ResultCode Append(Item* item) { return HashArrayAppendItemF(handle, item); }
  ResultCode Remove(Item* item) { return HashArrayRemoveItemF(handle, item); }
  void* Find(const char16_t* key) { return HashArrayFindItemP(handle, key); }
};

template <class Functions>
class HashCollections : public WithInstance {};
using Kinds = testing::Types<ListFunctions, ArrayFunctions>;
TYPED_TEST_SUITE(HashCollections, Kinds);

// Items come and go in tables so small that most keys collide with others, and then in growing ones.
TYPED_TEST(HashCollections, HoldOneItemForEachKeyInTheOrderOfArrival) {
  std::mt19937 random(1);
  for (uint32_t keys : {6u, 11u, 300u, 3000u}) {
    TypeParam table;
    std::vector<Item> items(keys), twins(keys);
    for (uint32_t key = 0; key < keys; ++key) {
      for (Item* item : {&items[key], &twins[key]}) {
        // Key 7 becomes BBB and U+0107: 1 + 7 % 5 is 3 letters, and 7 / 5 % 60 is 1 step on from
        // A. The final unit keeps keys distinct, while an item and its twin share one text.
        std::u16string text(1 + key % 5, static_cast<char16_t>(u'A' + key / 5 % 60));
        (text + static_cast<char16_t>(0x100 + key)).copy(item->text, 15);
      }
    }
    std::vector<Item*> expected;
    auto place_of = [&](uint32_t key) {
      return std::find_if(expected.begin(), expected.end(),
                          [&](Item* item) { return item == &items[key] || item == &twins[key]; });
    };

    for (uint32_t step = 0; step < 20000; ++step) {
      uint32_t key = random() % keys;
      Item* item = random() % 2 ? &items[key] : &twins[key];
      auto place = place_of(key);
      ASSERT_EQ(table.Find(item->text), place == expected.end() ? nullptr : *place) << step;
      if (random() % 2) {
        ASSERT_EQ(table.Append(item), place == expected.end() ? kSuccess : kAlreadyExists) << step;
        if (place == expected.end()) expected.push_back(item);
      } else {
        // Removal goes by key: if the twin is in the table, it is the one that leaves, so the
        // model erases place rather than item.
        ASSERT_EQ(table.Remove(item), place == expected.end() ? kNotFound : kSuccess) << step;
        if (place != expected.end()) expected.erase(place);
      }
      if (step % 100 == 0) {
        ASSERT_EQ(Items(table.handle), expected) << step;
      }
    }
  }
}

class HashTables : public WithInstance {
 protected:
  Item anna_{u"Anna"}, emile_{u"émile"}, zoe_{u"Zoe"};
};

TEST_F(HashTables, IgnoreCaseOnlyWhenAsked) {
  for (bool ignore_case : {false, true}) {
    HashList* list = NewList(10, ignore_case);
    HashArray* array = NewArray(10, ignore_case);
    HashListAppendItemF(list, &emile_);
    HashArrayAppendItemF(array, &emile_);
    // When case counts, list takes this item in, so list has to be deleted before the loop body
    // ends and the item with it.
    Item capitals(u"ÉMILE");
    EXPECT_EQ(HashListFindItemP(list, u"émile"), &emile_);
    EXPECT_EQ(HashListFindItemP(list, capitals.text), ignore_case ? &emile_ : nullptr);
    EXPECT_EQ(HashArrayFindItemP(array, capitals.text), ignore_case ? &emile_ : nullptr);
    EXPECT_EQ(HashListAppendItemF(list, &capitals), ignore_case ? kAlreadyExists : kSuccess);
    HashListDeleteF(list);
    HashArrayDeleteF(array);
  }
}

TEST_F(HashTables, ShowTheHashOfTheKeyInTheItem) {
  HashList* list = NewList(10, true);
  HashListAppendItemF(list, &zoe_);
  // The key enters in lower case, as the list ignores case. Multiplication binds tighter than ^,
  // so each step is hash * 33, then ^ the unit: 5381 gives 177631 after z, 5861840 after o and
  // 193440693 after e. The mask clears the top bit, which is already zero here.
  uint32_t expected = ((5381 * 33 ^ u'z') * 33 ^ u'o') * 33 ^ u'e';
  EXPECT_EQ(zoe_.hash, expected & 0x7FFFFFFF);
  HashListDeleteF(list);
}

TEST_F(HashTables, PutNewItemsWhereTheCallerWantsThem) {
  HashList* list = NewList(10, true, StandsBefore);
  Item b(u"b"), c(u"c"), d(u"d"), e(u"e"), twin(u"C");
  EXPECT_EQ(HashListInsItemF(list, &c), kSuccess);
  EXPECT_EQ(HashListInsItemF(list, &b), kSuccess);
  // From here on the caller's position counts and not StandsBefore: b, c becomes b, e, c, and a
  // null position puts d in front. The twin C is refused because its key equals c without regard
  // to case.
  EXPECT_EQ(HashListInsItemAtPosF(list, &c, &e), kSuccess);
  EXPECT_EQ(HashListInsItemAfterPosF(list, nullptr, &d), kSuccess);
  EXPECT_EQ(HashListInsItemAtPosF(list, &b, &twin), kAlreadyExists);
  EXPECT_THAT(Items(list), ElementsAre(&d, &b, &e, &c));

  EXPECT_EQ(HashListSwapItemF(list, &d, &c), kSuccess);
  EXPECT_EQ(HashListMoveItemAfterPosF(list, &b, &d), kSuccess);
  EXPECT_THAT(Items(list), ElementsAre(&c, &b, &d, &e));
  EXPECT_EQ(HashListFindItemP(list, u"D"), &d);
  HashListDeleteF(list);
}

TEST_F(HashTables, AreEmptyAfterTheCallbackRefused) {
  HashList* list = NewList(10, true);
  HashArray* array = NewArray(1, true);
  for (Item* item : {&anna_, &zoe_}) {
    HashListAppendItemF(list, item);
    HashArrayAppendItemF(array, item);
  }
  // The callback refuses at once, yet the table must end up empty and pass the refusal on.
  EXPECT_EQ(HashListEmptyListF(list, [](void*) -> ResultCode { return kInUse; }), kInUse);
  EXPECT_EQ(HashArrayEmptyArrayF(array, [](void*, uint32_t) -> ResultCode { return kInUse; }), kInUse);
  EXPECT_THAT(Items(list), IsEmpty());
  EXPECT_THAT(Items(array), IsEmpty());
  EXPECT_EQ(HashListFindItemP(list, u"Anna"), nullptr);
  EXPECT_EQ(HashArrayFindItemP(array, u"Anna"), nullptr);
  EXPECT_EQ(HashListAppendItemF(list, &anna_), kSuccess);
  HashListDeleteF(list);
  HashArrayDeleteF(array);
}

TEST_F(HashTables, SortAndRemoveByPosition) {
  HashArray* array = NewArray(10, true);
  for (Item* item : {&zoe_, &anna_, &emile_}) HashArrayAppendItemF(array, item);
  EXPECT_EQ(HashArraySortArrayF(array, kSortByCode), kSuccess);
  // By code A is 0x41, Z is 0x5A and é is 0xE9, so é comes last, not next to e.
  EXPECT_THAT(Items(array), ElementsAre(&anna_, &zoe_, &emile_));
  EXPECT_EQ(HashArraySortArrayF(array, kSortByCode | kSortDescending), kSuccess);
  EXPECT_THAT(Items(array), ElementsAre(&emile_, &zoe_, &anna_));

  // Positions start at 0, so with three items 3 is one past the end.
  EXPECT_EQ(HashArrayRemoveItemAtF(array, 3), kNotFound);
  EXPECT_EQ(HashArrayRemoveItemAtF(array, 1), kSuccess);
  EXPECT_THAT(Items(array), ElementsAre(&emile_, &anna_));
  EXPECT_EQ(HashArrayFindItemP(array, u"Zoe"), nullptr);
  HashArrayDeleteF(array);
}

TEST_F(HashTables, RefuseWhatIsNoLiveTableOfTheirKind) {
  HashList* deleted = NewList(10, true);
  HashListDeleteF(deleted);
  HashArray* array = NewArray(10, true);
  // Stands for null, a deleted list, a live table of the other kind, a plain item and an arbitrary
  // address. Functions without a result code answer with null, false or 0.
  for (HashList* bad : {static_cast<HashList*>(nullptr), deleted, reinterpret_cast<HashList*>(array),
                        reinterpret_cast<HashList*>(&anna_), reinterpret_cast<HashList*>(0x1234567)}) {
    EXPECT_FALSE(HashListIsHndValidB(bad));
    EXPECT_EQ(HashListDeleteF(bad), kBadHandle);
    EXPECT_EQ(HashListAppendItemF(bad, &anna_), kBadHandle);
    EXPECT_EQ(HashListFindItemP(bad, u"Anna"), nullptr);
    EXPECT_EQ(HashListGetItemCountU(bad), 0u);
  }
  EXPECT_TRUE(HashArrayIsHndValidB(array));
  EXPECT_EQ(HashArrayDeleteF(array), kSuccess);
  EXPECT_EQ(HashArrayDeleteF(array), kBadHandle);
  EXPECT_EQ(NewList(0xFFFFFFFF, true), nullptr);
  EXPECT_EQ(NewArray(0xFFFFFFFF, true), nullptr);
}

}  // namespace
