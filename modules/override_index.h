// The index of a kind of object that several modules may define under one name: atoms, actions, blobs and
// menu items. It holds the effective record of each name, that of the module which stands last. The others
// hang below it, the later modules first:
//
//   index:  A(module 3) -> B(module 1) -> C(module 2)
//           | shadowed                    | shadowed
//           A(module 2)                   C(module 0)
//           A(module 0)
//
// A record is a standard-layout struct with these members; the index owns the links and never the record:
//
//   name                        an array or a pointer, not the first member; found without regard to case
//   _ModuleS* module
//   Record *next, *previous     among the effective ones: walk with First and Next
//   Record* shadowed
#pragma once

#include <string_view>
#include <type_traits>

#include "modules/loading/module.h"
#include "zqkrnl/hash.h"

// These two keep lists in the order of the names' code units: the first is a ListOrderFunc, the second a
// ListCompareFunc.
template <class Record>
bool NameComesFirst(const void* record, const void* other) {
  return std::u16string_view(static_cast<const Record*>(record)->name) <
         static_cast<const Record*>(other)->name;
}
template <class Record>
int32_t CompareByName(const void* a, const void* b) {
  const char16_t* left = (*static_cast<Record* const*>(a))->name;
  const char16_t* right = (*static_cast<Record* const*>(b))->name;
  for (; *left && *left == *right; ++left) ++right;
  return *left - *right;
}

enum class IndexOrder {
  kByName,      // sorted when somebody walks it, so that loading in any order stays linear
  kNewestFirst  // whatever becomes effective goes to the head
};

template <class Record, IndexOrder kOrder>
class OverrideIndex {
 public:
  // Returns the effective record of a name, or null.
  Record* Find(const char16_t* name) const {
    return name && table_ ? static_cast<Record*>(HashListFindItemP(table_, name)) : nullptr;
  }
  // Returns the record that a module has under a name, effective or not.
  Record* Find(const char16_t* name, const _ModuleS* module) const {
    Record* record = Find(name);
    while (record && record->module != module) record = record->shadowed;
    return record;
  }
  bool IsEffective(const Record* record) const { return Find(record->name) == record; }

  uint32_t Count() const { return table_ ? HashListGetItemCountU(table_) : 0; }
  Record* First() {
    Sort();
    return table_ ? static_cast<Record*>(HashListGetFirstItemP(table_)) : nullptr;
  }
  // Returns the next effective record; null after the last one, and for a record that is not effective.
  Record* Next(const Record* record) {
    Sort();
    return record->next;
  }

  struct Linked {
    ResultCode result;  // kOutOfMemory without memory: nothing has changed
    bool is_effective;  // its `shadowed` is then what was effective before
  };
  // Adds a record. Among those of one module the older one stays in front.
  Linked Link(Record* record) {
    record->next = record->previous = record->shadowed = nullptr;
    Record* effective = Find(record->name);
    if (!effective) {
      const ResultCode result = Add(record);
      return {result, result == kSuccess};
    }
    if (record->module->place > effective->module->place) {
      const ResultCode result = Replace(effective, record);
      if (result == kSuccess) record->shadowed = effective;
      return {result, result == kSuccess};
    }
    Record* before = effective;
    while (before->shadowed && before->shadowed->module->place >= record->module->place)
      before = before->shadowed;
    record->shadowed = std::exchange(before->shadowed, record);
    return {kSuccess, false};
  }

  struct Unlinked {
    ResultCode result;  // kNotFound for a record that was not linked
    bool was_effective;
    Record* promoted;  // what has taken its place, or null
  };
  Unlinked Unlink(Record* record) {
    Record* before = Find(record->name);
    if (before == record) {
      Record* promoted = std::exchange(record->shadowed, nullptr);
      return {promoted ? Replace(record, promoted) : Remove(record), true, promoted};
    }
    while (before && before->shadowed != record) before = before->shadowed;
    if (!before) return {kNotFound, false, nullptr};
    before->shadowed = std::exchange(record->shadowed, nullptr);
    return {kSuccess, false, nullptr};
  }

 private:
  static constexpr uint32_t kInitialSize = 512;

  ResultCode Add(Record* record) {
    constexpr auto kName = static_cast<int32_t>(offsetof(Record, name));
    static_assert(kName > 0);
    if (!table_)
      table_ = HashListCreateH(kInitialSize, std::is_array_v<decltype(Record::name)> ? kName : -kName, -1,
                               offsetof(Record, next), offsetof(Record, previous), nullptr, true);
    if (!table_) return kOutOfMemory;
    if constexpr (kOrder == IndexOrder::kNewestFirst) return HashListInsItemF(table_, record);
    const ResultCode result = HashListAppendItemF(table_, record);
    if (!unsorted_ && record->previous) unsorted_ = NameComesFirst<Record>(record, record->previous);
    return result;
  }
  ResultCode Remove(Record* record) {
    const ResultCode result = HashListRemoveItemF(table_, record);
    record->next = record->previous = nullptr;
    return result;
  }
  // Puts a record in the place of another one. This needs no memory: the table has room for the new record
  // since it had for the old one.
  ResultCode Replace(Record* old, Record* record) {
    Record* before = kOrder == IndexOrder::kByName ? old->previous : nullptr;
    Remove(old);
    return HashListInsItemAfterPosF(table_, before, record);
  }
  void Sort() {
    if (unsorted_) unsorted_ = HashListSortF(table_, CompareByName<Record>, nullptr) != kSuccess;
  }

  HashList* table_ = nullptr;  // a kernel block, which is freed with the data instance
  bool unsorted_ = false;
};
