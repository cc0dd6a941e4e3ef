// Hash tables with double hashing, and what keeps their items in an order beside them.
//
//   slots    capacity x {item or null, 31 bits of its key's hash | probe mark, its key's length}
//
// An insertion marks every slot that it finds taken. So a search ends at the first slot without a mark: no
// key that starts its search there ever went further. A mark stays when its item goes, for those that went
// further. Since the hash stands in the slot, a search looks at no item but the right one.
#include <algorithm>
#include <cstring>

#include "foundation/errors/internal_error.h"
#include "foundation/memory/live_records.h"
#include "platform/text.h"
#include "zqkrnl/hash.h"
#include "zqkrnl/mem.h"
#include "zqkrnl/strlang.h"

namespace {

constexpr uint32_t kProbeMark = 0x80000000;
constexpr uint32_t kNoSlot = 0xFFFFFFFF;

struct Slot {
  void* item;
  uint32_t hash;
  uint32_t key_length;

  uint32_t key_hash() const { return hash & ~kProbeMark; }
  bool is_marked() const { return hash & kProbeMark; }
};

struct HashTable {
  uint32_t capacity;   // a prime
  uint32_t threshold;  // the table grows when it holds more items than this
  uint32_t count;
  int32_t key_offset;
  int32_t hash_offset;  // where items hold a copy of their hash; -1: they hold none
  Slot* slots;
  bool ignore_case;
  uint32_t removals;  // items removed since the slots were last filled anew
  uint32_t* index;    // the items' slots in the order of a HashArray; else null
};

constexpr uint32_t kPrimes[] = {
    11,      17,      23,      29,      37,      47,      59,      71,      89,      107,    131,    163,
    197,     239,     293,     353,     431,     521,     631,     761,     919,     1103,   1327,   1597,
    1931,    2333,    2801,    3371,    4049,    4861,    5839,    7013,    8419,    10103,  12143,  14591,
    17519,   21023,   25229,   30293,   36353,   43627,   52361,   62851,   75431,   90523,  108631, 130363,
    156437,  187751,  225307,  270371,  324449,  389357,  467237,  560689,  672827,  807403, 968897, 1162687,
    1395263, 1674319, 2009191, 2411033, 2893249, 3471899, 4166287, 4999559, 5999471, 7199369};

bool IsPrime(uint64_t odd) {
  for (uint64_t divisor = 3; divisor * divisor <= odd; divisor += 2) {
    if (odd % divisor == 0) return false;
  }
  return true;
}

uint64_t CapacityFor(uint64_t slots) {
  const uint32_t* listed = std::lower_bound(std::begin(kPrimes), std::end(kPrimes), slots);
  if (listed != std::end(kPrimes)) return *listed;
  uint64_t candidate = slots | 1;
  while (!IsPrime(candidate)) candidate += 2;
  return candidate;
}

const char16_t* KeyTextOf(const HashTable& table, const void* item) {
  auto bytes = static_cast<const char*>(item);
  if (table.key_offset >= 0) return reinterpret_cast<const char16_t*>(bytes + table.key_offset);
  const char16_t* text;
  memcpy(&text, bytes - table.key_offset, sizeof text);
  return text;
}

struct Key {
  const char16_t* text;
  uint32_t length;
  uint32_t hash;
};

Key MakeKey(const HashTable& table, const char16_t* text) {
  uint32_t hash = 5381;
  const char16_t* end = text;
  if (table.ignore_case) {
    for (; *end; ++end) hash = hash * 33 ^ platform::towlower(*end);
  } else {
    for (; *end; ++end) hash = hash * 33 ^ *end;
  }
  return {text, static_cast<uint32_t>(end - text), hash & ~kProbeMark};
}

bool HasKey(const HashTable& table, const Slot& slot, const Key& key) {
  if (slot.key_hash() != key.hash || !slot.item || slot.key_length != key.length) return false;
  // The key's text often follows the item: this fetches it from memory together with the item.
  for (int distance : {64, 128}) __builtin_prefetch(static_cast<const char*>(slot.item) + distance);
  const char16_t* text = KeyTextOf(table, slot.item);
  if (memcmp(text, key.text, size_t{key.length} * sizeof *text) == 0) return true;
  return table.ignore_case && platform::_wcsnicmp(text, key.text, key.length) == 0;
}

// The slots where a key may lie, in their order. Since the capacity is a prime, every slot has its turn.
class Probe {
 public:
  Probe(const HashTable& table, uint32_t hash)
      : slot_(hash % table.capacity),
        step_(((hash >> 5) + 1) % (table.capacity - 1) + 1),
        capacity_(table.capacity) {}
  uint32_t slot() const { return slot_; }
  void Next() {
    slot_ += step_;
    if (slot_ >= capacity_) slot_ -= capacity_;
  }

 private:
  uint32_t slot_, step_, capacity_;
};

uint32_t FindSlot(const HashTable& table, const Key& key) {
  Probe probe(table, key.hash);
  for (uint32_t tries = 0; tries < table.capacity; ++tries, probe.Next()) {
    const Slot& slot = table.slots[probe.slot()];
    if (HasKey(table, slot, key)) return probe.slot();
    if (!slot.is_marked()) return kNoSlot;
  }
  return kNoSlot;
}
uint32_t FindSlot(const HashTable& table, const char16_t* key) {
  return FindSlot(table, MakeKey(table, key));
}

void SetHash(const HashTable& table, Slot& slot, uint32_t hash) {
  slot.hash = hash;
  if (table.hash_offset >= 0) memcpy(static_cast<char*>(slot.item) + table.hash_offset, &hash, sizeof hash);
}

// Copies an item whose key is not in the table into the first free slot on its way, and returns the slot's
// number.
uint32_t FillSlot(HashTable& table, const Slot& entry) {
  Probe probe(table, entry.key_hash());
  for (; table.slots[probe.slot()].item; probe.Next()) {
    Slot& passed = table.slots[probe.slot()];
    if (!passed.is_marked()) SetHash(table, passed, passed.hash | kProbeMark);
  }
  Slot& slot = table.slots[probe.slot()];
  uint32_t mark = slot.hash & kProbeMark;
  slot = entry;
  SetHash(table, slot, entry.key_hash() | mark);
  ++table.count;
  return probe.slot();
}

// Gives the table new, empty slots. Without memory it returns false, and the table stays as it was.
bool AllocateSlots(HashTable& table, uint64_t capacity) {
  auto slots = static_cast<Slot*>(MemAllocP(capacity * sizeof(Slot)));
  if (!slots) return false;
  table.slots = slots;
  table.capacity = static_cast<uint32_t>(capacity);
  table.threshold = static_cast<uint32_t>(capacity * 7 / 10);
  table.count = table.removals = 0;
  return true;
}

bool CreateTable(HashTable& table, uint32_t initial_size, int32_t key_offset, int32_t hash_offset,
                 bool ignore_case) {
  table.key_offset = key_offset;
  table.hash_offset = hash_offset;
  table.ignore_case = ignore_case;
  return AllocateSlots(table, CapacityFor(uint64_t{initial_size} * 10 / 7));
}

bool Refill(HashTable& table, uint64_t capacity) {
  HashTable old = table;
  if (!AllocateSlots(table, capacity)) return false;
  if (table.index) {
    for (uint32_t i = 0; i < old.count; ++i) table.index[i] = FillSlot(table, old.slots[table.index[i]]);
  } else {
    for (const Slot* slot = old.slots; slot < old.slots + old.capacity; ++slot) {
      if (slot->item) FillSlot(table, *slot);
    }
  }
  Expect(MemFreeF(old.slots), Place(Module::HASHLIST, 1));
  return true;
}

// Makes room for one more item. Where items come and go, marks pile up and searches grow longer: the slots
// are filled anew before that is felt.
bool PrepareInsertion(HashTable& table) {
  if (table.count > table.threshold) return Refill(table, CapacityFor(uint64_t{table.capacity} * 2 + 1));
  if (table.removals > table.capacity / 4) Refill(table, table.capacity);
  return true;
}

ResultCode Insert(HashTable& table, void* item, uint32_t* slot = nullptr) {
  if (!PrepareInsertion(table)) return kOutOfMemory;
  Key key = MakeKey(table, KeyTextOf(table, item));
  if (FindSlot(table, key) != kNoSlot) return kAlreadyExists;
  uint32_t used = FillSlot(table, {item, key.hash, key.length});
  if (slot) *slot = used;
  return kSuccess;
}

void RemoveSlot(HashTable& table, uint32_t slot) {
  table.slots[slot] = {nullptr, table.slots[slot].hash & kProbeMark, 0};
  --table.count;
  ++table.removals;
}

void ClearSlots(HashTable& table) {
  std::fill_n(table.slots, table.capacity, Slot{});
  table.count = table.removals = 0;
}

}  // namespace

// ---- Hash lists

struct HashList {
  static constexpr uint16_t kTag = 12398;
  HashTable table;
  uint16_t tag;
  _ListHeaderS list;
};

namespace {

void CheckCounts(const HashList& list, uint16_t place) {
  if (list.table.count != list.list.count) ReportAndBreak(kUnknownError, Place(Module::HASHLIST, place));
}

// Puts an item into the table and, when its key is new, into the list.
template <class Link>
ResultCode InsertItem(HashList* handle, void* item, uint16_t place, Link link) {
  HashList* list = LiveOrNull<HashList>(handle);
  if (!list) return kBadHandle;
  if (ResultCode result = Insert(list->table, item)) return result;
  link(&list->list);
  CheckCounts(*list, place);
  return kSuccess;
}

}  // namespace

HashList* HashListCreateH(uint32_t initial_size, int32_t key_offset, int32_t hash_offset, uint32_t next_link,
                          uint32_t previous_link, ListOrderFunc order, bool ignore_case) {
  auto list = static_cast<HashList*>(MemAllocP(sizeof(HashList)));
  if (!list) return nullptr;
  if (!CreateTable(list->table, initial_size, key_offset, hash_offset, ignore_case)) {
    Expect(MemFreeF(list), Place(Module::HASHLIST, 2));
    return nullptr;
  }
  list->tag = HashList::kTag;
  ListInitHeaderV(&list->list, next_link, previous_link, order);
  return list;
}

bool HashListIsHndValidB(HashList* list) { return LiveOrNull<HashList>(list); }

ResultCode HashListDeleteF(HashList* handle) {
  HashList* list = LiveOrNull<HashList>(handle);
  if (!list) return kBadHandle;
  list->tag = 0;
  Expect(MemFreeF(list->table.slots), Place(Module::HASHLIST, 1));
  Expect(MemFreeF(list), Place(Module::HASHLIST, 2));
  return kSuccess;
}

ResultCode HashListEmptyListF(HashList* handle, ListItemFunc callback) {
  HashList* list = LiveOrNull<HashList>(handle);
  if (!list) return kBadHandle;
  ResultCode result = ListEmptyListF(&list->list, callback);
  ClearSlots(list->table);
  return result;
}

void* HashListFindItemP(HashList* handle, const char16_t* key) {
  HashList* list = LiveOrNull<HashList>(handle);
  if (!list) return nullptr;
  uint32_t slot = FindSlot(list->table, key);
  return slot == kNoSlot ? nullptr : list->table.slots[slot].item;
}

void* HashListGetFirstItemP(HashList* handle) {
  HashList* list = LiveOrNull<HashList>(handle);
  return list ? list->list.head : nullptr;
}

void* HashListGetLastItemP(HashList* handle) {
  HashList* list = LiveOrNull<HashList>(handle);
  return list ? list->list.tail : nullptr;
}

uint32_t HashListGetItemCountU(HashList* handle) {
  HashList* list = LiveOrNull<HashList>(handle);
  if (!list) return 0;
  CheckCounts(*list, 7);
  return list->table.count;
}

ResultCode HashListInsItemAtPosF(HashList* list, void* position, void* item) {
  return InsertItem(list, item, 8, [&](_ListHeaderS* links) { ListInsItemAtPosV(links, position, item); });
}
ResultCode HashListInsItemAfterPosF(HashList* list, void* position, void* item) {
  return InsertItem(list, item, 9, [&](_ListHeaderS* links) { ListInsItemAfterPosV(links, position, item); });
}
ResultCode HashListInsItemF(HashList* list, void* item) {
  return InsertItem(list, item, 0xA, [&](_ListHeaderS* links) { ListInsItemV(links, item); });
}
ResultCode HashListAppendItemF(HashList* list, void* item) {
  return InsertItem(list, item, 0xB, [&](_ListHeaderS* links) { ListAppendItemV(links, item); });
}

ResultCode HashListRemoveItemF(HashList* handle, void* item) {
  HashList* list = LiveOrNull<HashList>(handle);
  if (!list) return kBadHandle;
  uint32_t slot = FindSlot(list->table, KeyTextOf(list->table, item));
  if (slot == kNoSlot) return kNotFound;
  ListRemoveItemV(&list->list, list->table.slots[slot].item);
  RemoveSlot(list->table, slot);
  return kSuccess;
}

ResultCode HashListSwapItemF(HashList* handle, void* a, void* b) {
  HashList* list = LiveOrNull<HashList>(handle);
  return list ? ListSwapItemF(&list->list, a, b) : kBadHandle;
}
ResultCode HashListMoveItemAfterPosF(HashList* handle, void* position, void* item) {
  HashList* list = LiveOrNull<HashList>(handle);
  return list ? ListMoveItemAfterPosF(&list->list, position, item) : kBadHandle;
}
ResultCode HashListSortF(HashList* handle, ListCompareFunc compare, void*** array) {
  HashList* list = LiveOrNull<HashList>(handle);
  return list ? ListSortF(&list->list, compare, array) : kBadHandle;
}
ResultCode HashListIntoArrayF(HashList* handle, void*** array) {
  HashList* list = LiveOrNull<HashList>(handle);
  return list ? ListIntoArrayF(&list->list, array) : kBadHandle;
}

// ---- Hash arrays

struct HashArray {
  static constexpr uint16_t kTag = 12399;
  HashTable table;
  uint16_t tag;
  uint32_t index_capacity;
};

namespace {

void* ItemAt(const HashTable& table, uint32_t position) { return table.slots[table.index[position]].item; }

void RemovePosition(HashTable& table, uint32_t position) {
  uint32_t* entry = table.index + position;
  uint32_t slot = *entry;
  std::copy(entry + 1, table.index + table.count, entry);
  RemoveSlot(table, slot);
}

}  // namespace

HashArray* HashArrayCreateH(uint32_t initial_size, int32_t key_offset, bool ignore_case) {
  auto array = static_cast<HashArray*>(MemAllocP(sizeof(HashArray)));
  if (!array) return nullptr;
  array->index_capacity = std::max(initial_size, 1u);
  array->table.index = static_cast<uint32_t*>(MemAllocP(uint64_t{array->index_capacity} * sizeof(uint32_t)));
  if (!array->table.index || !CreateTable(array->table, initial_size, key_offset, -1, ignore_case)) {
    if (array->table.index) Expect(MemFreeF(array->table.index), Place(Module::HASHLIST, 3));
    Expect(MemFreeF(array), Place(Module::HASHLIST, 2));
    return nullptr;
  }
  array->tag = HashArray::kTag;
  return array;
}

bool HashArrayIsHndValidB(HashArray* array) { return LiveOrNull<HashArray>(array); }

ResultCode HashArrayDeleteF(HashArray* handle) {
  HashArray* array = LiveOrNull<HashArray>(handle);
  if (!array) return kBadHandle;
  array->tag = 0;
  Expect(MemFreeF(array->table.index), Place(Module::HASHLIST, 3));
  Expect(MemFreeF(array->table.slots), Place(Module::HASHLIST, 1));
  Expect(MemFreeF(array), Place(Module::HASHLIST, 2));
  return kSuccess;
}

ResultCode HashArrayEmptyArrayF(HashArray* handle, HashArrayItemFunc callback) {
  HashArray* array = LiveOrNull<HashArray>(handle);
  if (!array) return kBadHandle;
  ResultCode result = kSuccess;
  for (uint32_t i = 0; callback && i < array->table.count && result == kSuccess; ++i) {
    result = callback(ItemAt(array->table, i), array->table.index[i]);
  }
  ClearSlots(array->table);
  return result;
}

void* HashArrayFindItemP(HashArray* handle, const char16_t* key) {
  HashArray* array = LiveOrNull<HashArray>(handle);
  if (!array) return nullptr;
  uint32_t slot = FindSlot(array->table, key);
  return slot == kNoSlot ? nullptr : array->table.slots[slot].item;
}

void* HashArrayGetNItemP(HashArray* handle, uint32_t position) {
  HashArray* array = LiveOrNull<HashArray>(handle);
  return array && position < array->table.count ? ItemAt(array->table, position) : nullptr;
}

uint32_t HashArrayGetItemCountU(HashArray* handle) {
  HashArray* array = LiveOrNull<HashArray>(handle);
  return array ? array->table.count : 0;
}

ResultCode HashArrayAppendItemF(HashArray* handle, void* item) {
  HashArray* array = LiveOrNull<HashArray>(handle);
  if (!array) return kBadHandle;
  HashTable& table = array->table;
  if (table.count == array->index_capacity) {
    uint64_t capacity = uint64_t{array->index_capacity} * 2;
    void* index = MemReallocP(table.index, capacity * sizeof(uint32_t));
    if (!index) return kOutOfMemory;
    table.index = static_cast<uint32_t*>(index);
    array->index_capacity = static_cast<uint32_t>(capacity);
  }
  uint32_t slot;
  if (ResultCode result = Insert(table, item, &slot)) return result;
  table.index[table.count - 1] = slot;
  return kSuccess;
}

ResultCode HashArrayRemoveItemF(HashArray* handle, void* item) {
  HashArray* array = LiveOrNull<HashArray>(handle);
  if (!array) return kBadHandle;
  HashTable& table = array->table;
  uint32_t slot = FindSlot(table, KeyTextOf(table, item));
  if (slot == kNoSlot) return kNotFound;
  uint32_t* entry = std::find(table.index, table.index + table.count, slot);
  RemovePosition(table, static_cast<uint32_t>(entry - table.index));
  return kSuccess;
}

ResultCode HashArrayRemoveItemAtF(HashArray* handle, uint32_t position) {
  HashArray* array = LiveOrNull<HashArray>(handle);
  if (!array) return kBadHandle;
  if (position >= array->table.count) return kNotFound;
  RemovePosition(array->table, position);
  return kSuccess;
}

ResultCode HashArraySortArrayF(HashArray* handle, uint32_t sort_order) {
  HashArray* array = LiveOrNull<HashArray>(handle);
  if (!array) return kBadHandle;
  struct Context {
    const HashTable& table;
    uint32_t sort_order;
  } context{array->table, sort_order};
  auto compare = [](void* opaque, const void* a, const void* b) -> int {
    auto [table, order] = *static_cast<Context*>(opaque);
    auto key = [&](const void* entry) {
      return KeyTextOf(table, table.slots[*static_cast<const uint32_t*>(entry)].item);
    };
    return StrLangCmpStrUsingSortOrderI(key(a), kToTerminator, key(b), kToTerminator, order);
  };
  platform::qsort_s(array->table.index, array->table.count, sizeof(uint32_t), compare, &context);
  return kSuccess;
}
