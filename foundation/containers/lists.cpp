// Lists of records that carry their own links, and lists of handles.
//
// A list header says where in an item the links lie. The two ends of a list are treated as links of a null
// item: SetNext of null is the head, SetPrevious of null the tail. So there is one way to link an item and
// one to unlink it, wherever it stands and whether the list has previous links or not.
#include <cstring>
#include <utility>

#include "foundation/errors/internal_error.h"
#include "platform/text.h"
#include "zqkrnl/list.h"
#include "zqkrnl/mem.h"

namespace {

void* ReadLink(const void* item, uint32_t offset) {
  void* target;
  memcpy(&target, static_cast<const char*>(item) + offset, sizeof target);
  return target;
}
void WriteLink(void* item, uint32_t offset, void* target) {
  memcpy(static_cast<char*>(item) + offset, &target, sizeof target);
}

void* Next(const _ListHeaderS* list, const void* item) {
  return item ? ReadLink(item, list->next_link) : list->head;
}
void SetNext(_ListHeaderS* list, void* item, void* next) {
  if (item) {
    WriteLink(item, list->next_link, next);
  } else {
    list->head = next;
  }
}
void SetPrevious(_ListHeaderS* list, void* item, void* previous) {
  if (!item) {
    list->tail = previous;
  } else if (list->previous_link != kSinglyLinked) {
    WriteLink(item, list->previous_link, previous);
  }
}

void LinkAfter(_ListHeaderS* list, void* previous, void* item) {
  void* next = Next(list, previous);
  SetNext(list, previous, item);
  SetNext(list, item, next);
  SetPrevious(list, item, previous);
  SetPrevious(list, next, item);
  ++list->count;
}

void Unlink(_ListHeaderS* list, void* previous, void* item) {
  void* next = Next(list, item);
  SetNext(list, previous, next);
  SetPrevious(list, next, previous);
  --list->count;
}

// Finds the item before another one: null when that is the first. Returns false when the item is not in the
// list. Where items have previous links, only its two neighbours are asked, and both must know it.
bool FindPrevious(const _ListHeaderS* list, const void* item, void*& previous) {
  if (!item) return false;
  if (list->previous_link != kSinglyLinked) {
    previous = ReadLink(item, list->previous_link);
    const void* next = Next(list, item);
    return Next(list, previous) == item && (next ? ReadLink(next, list->previous_link) : list->tail) == item;
  }
  previous = nullptr;
  for (void* other = list->head; other; other = Next(list, other)) {
    if (other == item) return true;
    previous = other;
  }
  return false;
}

}  // namespace

ResultCode ListInitHeaderV(_ListHeaderS* list, uint32_t next_link, uint32_t previous_link,
                           ListOrderFunc order) {
  *list = {nullptr, nullptr, 0, next_link, previous_link, order};
  return kSuccess;
}

void ListAppendItemV(_ListHeaderS* list, void* item) { LinkAfter(list, list->tail, item); }

void ListInsItemV(_ListHeaderS* list, void* item) {
  if (!list->order) return LinkAfter(list, nullptr, item);
  // Most items arrive in order.
  if (list->tail && !list->order(item, list->tail)) return LinkAfter(list, list->tail, item);

  void* previous = nullptr;
  void* next = list->head;
  while (next && !list->order(item, next)) {
    previous = next;
    next = Next(list, next);
  }
  LinkAfter(list, previous, item);
}

void ListInsItemAtPosV(_ListHeaderS* list, void* position, void* item) {
  void* previous = nullptr;
  if (position && !FindPrevious(list, position, previous)) previous = list->tail;
  LinkAfter(list, previous, item);
}

void ListInsItemAfterPosV(_ListHeaderS* list, void* position, void* item) { LinkAfter(list, position, item); }

ResultCode ListRemoveItemF(_ListHeaderS* list, void* item) {
  void* previous;
  if (!FindPrevious(list, item, previous)) return kNotFound;
  Unlink(list, previous, item);
  return kSuccess;
}

void ListRemoveItemV(_ListHeaderS* list, void* item) {
  Expect(ListRemoveItemF(list, item), Place(Module::LSTUTIL, 0));
}

ResultCode ListSwapItemF(_ListHeaderS* list, void* a, void* b) {
  if (a == b || (a == list->head && !b)) return kSuccess;
  void* before_a;
  void* before_b;
  if (!FindPrevious(list, a, before_a) || !FindPrevious(list, b, before_b)) return kNotFound;
  if (before_a == b) {
    std::swap(a, b);
    std::swap(before_a, before_b);
  }

  bool neighbours = before_b == a;
  Unlink(list, before_b, b);
  Unlink(list, before_a, a);
  LinkAfter(list, before_a, b);
  LinkAfter(list, neighbours ? b : before_b, a);
  return kSuccess;
}

ResultCode ListMoveItemAfterPosF(_ListHeaderS* list, void* position, void* item) {
  if (position == item) return kSuccess;
  if (ResultCode result = ListRemoveItemF(list, item)) return result;
  LinkAfter(list, position, item);
  return kSuccess;
}

ResultCode ListEmptyListF(_ListHeaderS* list, ListItemFunc callback) {
  ResultCode result = kSuccess;
  for (void* item = callback ? list->head : nullptr; item && result == kSuccess;) {
    void* next = Next(list, item);
    result = callback(item);
    item = next;
  }
  list->head = list->tail = nullptr;
  list->count = 0;
  return result;
}

ResultCode ListIntoArrayF(const _ListHeaderS* list, void*** array) {
  if (!list || !array) return kBadParameter;
  *array = nullptr;
  if (list->count == 0) return kSuccess;
  auto items = static_cast<void**>(MemAllocP(uint64_t{list->count} * sizeof(void*)));
  if (!items) {
    ReportAndBreak(kOutOfMemory, Place(Module::LSTUTIL, 1));
    return kOutOfMemory;
  }
  void* item = list->head;
  for (uint32_t i = 0; i < list->count && item; ++i) {
    items[i] = item;
    item = Next(list, item);
  }
  *array = items;
  return kSuccess;
}

ResultCode ListSortF(_ListHeaderS* list, ListCompareFunc compare, void*** array) {
  if (!list || !compare) return kBadParameter;
  void** items;
  if (ResultCode result = ListIntoArrayF(list, &items)) return result;
  if (list->count > 1) {
    platform::qsort(items, list->count, sizeof(void*), compare);
    ListArrayToListV(list, items, list->count);
  }
  if (array) {
    *array = items;
  } else if (items) {
    Expect(MemFreeF(items), Place(Module::LSTUTIL, 2));
  }
  return kSuccess;
}

ResultCode ListSearchArrayF(void* const* array, uint32_t count, const void* key, ListCompareFunc compare,
                            void** item) {
  *item = nullptr;
  if (!array || !key) return kBadParameter;
  auto slot = static_cast<void* const*>(platform::bsearch(key, array, count, sizeof(void*), compare));
  if (!slot) return kNotFound;
  *item = *slot;
  return kSuccess;
}

void ListArrayToListV(_ListHeaderS* list, void* const* array, uint32_t count) {
  ListEmptyListF(list, nullptr);
  for (uint32_t i = 0; i < count; ++i) {
    if (array[i]) ListAppendItemV(list, array[i]);
  }
}

// ---- Lists of handles

ResultCode ListHndAppendHndF(ListHnd** list, void* handle) {
  auto node = static_cast<ListHnd*>(MemAllocP(sizeof(ListHnd)));
  if (!node) return kOutOfMemory;
  node->handle = handle;
  while (*list) list = &(*list)->next;
  *list = node;
  return kSuccess;
}

ResultCode ListHndRemoveHndF(ListHnd** list, void* handle) {
  while (*list && (*list)->handle != handle) list = &(*list)->next;
  ListHnd* node = *list;
  if (!node) return kNotFound;
  *list = node->next;
  Expect(MemFreeF(node), Place(Module::LSTHND, 0));
  return kSuccess;
}

ResultCode ListHndDelListF(ListHnd** list) {
  if (!*list) return kNotFound;
  while (ListHnd* node = *list) {
    *list = node->next;
    Expect(MemFreeF(node), Place(Module::LSTHND, 0));
  }
  return kSuccess;
}

void* ListHndFindHndH(const ListHnd* list, uint32_t index) {
  while (list && index-- > 0) list = list->next;
  return list ? list->handle : nullptr;
}

uint32_t ListHndGetCountU(const ListHnd* list) {
  uint32_t count = 0;
  for (; list; list = list->next) ++count;
  return count;
}
