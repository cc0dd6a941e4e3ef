/*
 * Times the kernel's hash list and linked list beside std::unordered_map, std::stable_sort and
 * push_back. The hash and sort benchmarks share the million Items of TheData, which are built at
 * the first call and kept until the program ends. Both kinds of list link Items through the Items'
 * own next and previous, so an Item can stand in only one list at a time. Each benchmark therefore
 * deletes its hash list or initialises its header again before the Items are reused.
 */
#include <benchmark/benchmark.h>

#include <algorithm>
#include <random>
#include <string>
#include <unordered_map>
#include <vector>

#include "platform/text.h"
#include "tests/support/data_instance.h"
#include "zqkrnl/hash.h"
#include "zqkrnl/list.h"
#include "zqkrnl/mem.h"

namespace {

constexpr uint32_t kMany = 1'000'000;

// A record as the kernel has many: a name, links, a number.
struct Item {
  // The longest name has 20 characters, which leaves room for the terminating zero.
  char16_t name[22];
  uint32_t number;
  Item* next;
  Item* previous;
};

// Takes pointers to the Items themselves. The kernel's list calls it for ordered insertion, and
// std::stable_sort can use it too because Item* converts to const void*.
bool StandsBefore(const void* a, const void* b) {
  return static_cast<const Item*>(a)->number < static_cast<const Item*>(b)->number;
}
// Takes pointers to pointers to Items, unlike StandsBefore. It compares rather than subtracts,
// since the difference of two unsigned numbers wraps around and could have the wrong sign.
int32_t CompareNumbers(const void* a, const void* b) {
  uint32_t first = (*static_cast<Item*const*>(a))->number, second = (*static_cast<Item*const*>(b))->number;
  return first < second ? -1 : first > second;
}

// Different names of 6 to 20 characters, in no order.
std::vector<std::u16string> Names(uint32_t count, char16_t first_letter) {
  std::vector<std::u16string> names(count);
  for (uint32_t i = 0; i < count; ++i) {
    names[i] = first_letter;
    // Writes i in base 26, lowest digit first, which keeps the names different. i = 27 gives BB,
    // then 5 + 7 = 12 characters of the ending: PBB_CUSTOMER_NA. i = 0 has no digits and gives
    // P_CUST, the shortest; five digits and the full ending make 20.
    for (uint32_t rest = i; rest > 0; rest /= 26) names[i] += static_cast<char16_t>(u'A' + rest % 26);
    names[i] += std::u16string(u"_CUSTOMER_NAME").substr(0, 5 + i % 10);
  }
  std::shuffle(names.begin(), names.end(), std::mt19937(1));
  return std::vector<std::u16string>(names);  // a copy lies in memory in the new order
}

struct Data {
  // The first letters P and M differ, so no missing name can equal a present one, with or without
  // regard to case.
  Data() : present(Names(kMany, u'P')), missing(Names(kMany, u'M')), items(kMany) {
    std::mt19937 random(2);
    for (uint32_t i = 0; i < kMany; ++i) {
      // copy adds no terminating zero; it is there because the vector starts its Items zeroed.
      present[i].copy(items[i].name, std::size(items[i].name) - 1);
      items[i].number = static_cast<uint32_t>(random());
    }
    // Searches go through the names in another order than they were inserted, so the look-ups do
    // not simply follow the Items through memory. The copy below puts the texts themselves in
    // search order.
    std::vector<std::u16string> shuffled = present;
    std::shuffle(shuffled.begin(), shuffled.end(), random);
    look_up_order = std::vector<std::u16string>(shuffled);
  }
  std::vector<std::u16string> present, missing, look_up_order;
  std::vector<Item> items;
};
Data& TheData() {
  static Data data;
  return data;
}

// The offsets tell the list where an Item keeps its name and links. The Items must stay where they
// are while the list lives; data.items is never resized.
HashList* NewHashList(bool ignore_case) {
  return HashListCreateH(512, offsetof(Item, name), -1, offsetof(Item, next), offsetof(Item, previous),
                         nullptr, ignore_case);
}

void InsertNames(benchmark::State& state) {
  DataInstance instance;
  Data& data = TheData();
  for (auto _ : state) {
    // Creating and deleting the list are timed, as are the building and destruction of the map in
    // the yardstick.
    HashList* list = NewHashList(state.range(0));
    for (Item& item : data.items) HashListAppendItemF(list, &item);
    HashListDeleteF(list);
  }
  state.SetItemsProcessed(state.iterations() * kMany);
}

// A map that is to ignore case gets its names in small letters.
using Map = std::unordered_map<std::u16string, void*>;
// Returns name itself or folded, so the result lasts only as long as both, and until the next call
// with the same folded. Reusing that string avoids an allocation for each name.
const std::u16string& MapKey(const std::u16string& name, bool ignore_case, std::u16string& folded) {
  if (!ignore_case) return name;
  folded = name;
  for (char16_t& c : folded) c = platform::towlower(c);
  return folded;
}
Map FilledMap(bool ignore_case) {
  Map map;
  std::u16string folded;
  // item.name becomes a temporary string, which MapKey may return by reference. It lives until the
  // end of this statement, and emplace has copied the key by then.
  for (Item& item : TheData().items) map.emplace(MapKey(item.name, ignore_case, folded), &item);
  return map;
}

void InsertNamesYardstickUnorderedMap(benchmark::State& state) {
  TheData();
  for (auto _ : state) {
    Map map = FilledMap(state.range(0));
    benchmark::DoNotOptimize(map);
  }
  state.SetItemsProcessed(state.iterations() * kMany);
}

void FindNames(benchmark::State& state) {
  DataInstance instance;
  Data& data = TheData();
  HashList* list = NewHashList(state.range(0));
  for (Item& item : data.items) HashListAppendItemF(list, &item);
  // The second argument chooses names that are all found (1) or names that are all absent (0).
  const auto& names = state.range(1) ? data.look_up_order : data.missing;
  for (auto _ : state) {
    for (const auto& name : names) benchmark::DoNotOptimize(HashListFindItemP(list, name.c_str()));
  }
  state.SetItemsProcessed(state.iterations() * kMany);
  HashListDeleteF(list);
}

void FindNamesYardstickUnorderedMap(benchmark::State& state) {
  Map map = FilledMap(state.range(0));
  std::u16string folded;
  const auto& names = state.range(1) ? TheData().look_up_order : TheData().missing;
  for (auto _ : state) {
    for (const auto& name : names) {
      // Folding the name is timed with the search, as the map has no other way to ignore case.
      benchmark::DoNotOptimize(map.find(MapKey(name, state.range(0), folded)));
    }
  }
  state.SetItemsProcessed(state.iterations() * kMany);
}

void BothCases(benchmark::internal::Benchmark* benchmark) {
  benchmark->ArgName("ignore_case")->Arg(0)->Arg(1)->Unit(benchmark::kMillisecond);
}
void BothCasesAndKinds(benchmark::internal::Benchmark* benchmark) {
  // Runs all four combinations; the first value arrives as range(0), the second as range(1).
  benchmark->ArgNames({"ignore_case", "present"})
      ->ArgsProduct({{0, 1}, {0, 1}})
      ->Unit(benchmark::kMillisecond);
}
BENCHMARK(InsertNames)->Apply(BothCases);
BENCHMARK(InsertNamesYardstickUnorderedMap)->Apply(BothCases);
BENCHMARK(FindNames)->Apply(BothCasesAndKinds);
BENCHMARK(FindNamesYardstickUnorderedMap)->Apply(BothCasesAndKinds);

// 1,000 items are in the list. Before the search, `changes` others came and went.
void FindMissingNamesAfterChanges(benchmark::State& state) {
  DataInstance instance;
  Data& data = TheData();
  HashList* list = NewHashList(true);
  constexpr uint32_t kLive = 1000;
  for (uint32_t i = 0; i < kLive; ++i) HashListAppendItemF(list, &data.items[i]);
  // Moves a window of 1,000 Items through the data: the first change removes Item 0 and appends
  // Item 1000. The indexes wrap at a million, so 10,000,000 changes go round ten times. Removing
  // comes first, and as the window is much smaller than the data, the appended Item is never still
  // in the list.
  for (uint32_t i = 0; i < state.range(0); ++i) {
    HashListRemoveItemF(list, &data.items[i % kMany]);
    HashListAppendItemF(list, &data.items[(i + kLive) % kMany]);
  }
  for (auto _ : state) {
    for (uint32_t i = 0; i < kLive; ++i) {
      benchmark::DoNotOptimize(HashListFindItemP(list, data.missing[i].c_str()));
    }
  }
  state.SetItemsProcessed(state.iterations() * kLive);
  HashListDeleteF(list);
}
BENCHMARK(FindMissingNamesAfterChanges)->ArgName("changes")->Arg(0)->Arg(1000)->Arg(10'000'000);

void SortList(benchmark::State& state) {
  DataInstance instance;
  Data& data = TheData();
  _ListHeaderS list;
  for (auto _ : state) {
    // Sorting relinks the Items, so the list is rebuilt in the original order, off the clock,
    // before each sort.
    state.PauseTiming();
    ListInitHeaderV(&list, offsetof(Item, next), offsetof(Item, previous), nullptr);
    for (Item& item : data.items) ListAppendItemV(&list, &item);
    state.ResumeTiming();
    ListSortF(&list, CompareNumbers, nullptr);
  }
}
void SortListYardstickStableSort(benchmark::State& state) {
  Data& data = TheData();
  // Sorts pointers, so that like the list it leaves the Items where they are.
  std::vector<Item*> pointers(kMany);
  for (auto _ : state) {
    state.PauseTiming();
    for (uint32_t i = 0; i < kMany; ++i) pointers[i] = &data.items[i];
    state.ResumeTiming();
    std::stable_sort(pointers.begin(), pointers.end(), StandsBefore);
  }
}
BENCHMARK(SortList)->Unit(benchmark::kMillisecond);
BENCHMARK(SortListYardstickStableSort)->Unit(benchmark::kMillisecond);

void InsertInOrder(benchmark::State& state) {
  std::vector<Item> items(100'000);
  // Rising numbers mean that each Item belongs at the end of the list built so far.
  for (uint32_t i = 0; i < items.size(); ++i) items[i].number = i;
  _ListHeaderS list;
  for (auto _ : state) {
    ListInitHeaderV(&list, offsetof(Item, next), offsetof(Item, previous), StandsBefore);
    for (Item& item : items) ListInsItemV(&list, &item);
  }
}
void InsertInOrderYardstickPushBack(benchmark::State& state) {
  std::vector<Item> items(100'000);
  for (auto _ : state) {
    // Starts empty without reserving, so the growth of the vector is part of the time.
    std::vector<Item*> pointers;
    for (Item& item : items) pointers.push_back(&item);
    benchmark::DoNotOptimize(pointers.data());
  }
}
BENCHMARK(InsertInOrder)->Unit(benchmark::kMicrosecond);
BENCHMARK(InsertInOrderYardstickPushBack)->Unit(benchmark::kMicrosecond);

}  // namespace
