// Lists whose items carry their own links, lists of handles, and growable arrays of pointers.
//
// No function here allocates or frees the items: they stay their owner's.
#pragma once

#include "zqkrnl/base.h"

// ---- Lists of records that carry their links

inline constexpr uint32_t kSinglyLinked = 65535;  // as offset of the previous link: items have none

// Returns whether the new item goes before the existing one.
using ListOrderFunc = bool (*)(const void* new_item, const void* existing_item);
// Returns a negative number, 0 or a positive one, as the first item comes before, with or after the second.
// Each argument is the address of a pointer to an item.
using ListCompareFunc = int32_t (*)(const void* a, const void* b);
// This is called for each item. Returning anything but 0 stops the walk. MemFreeF is such a function.
using ListItemFunc = ResultCode (*)(void* item);

// The head of a list. It lies inside the record that owns the list.
struct _ListHeaderS {
  void* head;
  void* tail;
  uint32_t count;
  uint32_t next_link;      // offset of the links inside an item
  uint32_t previous_link;  // or kSinglyLinked
  ListOrderFunc order;     // null: the list is in no order
};

ZQ_API ResultCode ListInitHeaderV(_ListHeaderS* list, uint32_t next_link, uint32_t previous_link,
                                  ListOrderFunc order);
ZQ_API void ListAppendItemV(_ListHeaderS* list, void* item);
// Inserts an item in order, after those that are equal, or at the head of a list without order.
ZQ_API void ListInsItemV(_ListHeaderS* list, void* item);
// These insert an item just before or just after `position`, or at the head when that is null.
ZQ_API void ListInsItemAtPosV(_ListHeaderS* list, void* position, void* item);
ZQ_API void ListInsItemAfterPosV(_ListHeaderS* list, void* position, void* item);

// These remove an item, whose links stay as they were. The first returns kNotFound when the item is not in
// the list; the second reports that as an internal error.
ZQ_API ResultCode ListRemoveItemF(_ListHeaderS* list, void* item);
ZQ_API void ListRemoveItemV(_ListHeaderS* list, void* item);
ZQ_API ResultCode ListSwapItemF(_ListHeaderS* list, void* a, void* b);
ZQ_API ResultCode ListMoveItemAfterPosF(_ListHeaderS* list, void* position, void* item);
// Calls `callback` (or null) for the items, which it may free, and returns what it returned last. The list is
// empty afterwards, also when the callback stopped the walk.
ZQ_API ResultCode ListEmptyListF(_ListHeaderS* list, ListItemFunc callback);

// Gives a new block with the items in list order, or null for an empty list. The caller frees it.
ZQ_API ResultCode ListIntoArrayF(const _ListHeaderS* list, void*** array);
// Sorts the list; equal items keep their order. `array` (or null) receives the sorted items like
// ListIntoArrayF.
ZQ_API ResultCode ListSortF(_ListHeaderS* list, ListCompareFunc compare, void*** array);
// Finds an item in such a sorted array. `key` is handed to `compare` as it is: usually the address of a
// pointer to an item that holds the wanted key.
ZQ_API ResultCode ListSearchArrayF(void* const* array, uint32_t count, const void* key,
                                   ListCompareFunc compare, void** item);
// Makes the list anew, from the items of the array that are not null.
ZQ_API void ListArrayToListV(_ListHeaderS* list, void* const* array, uint32_t count);

// ---- Lists of handles: a pointer to the first node, null when empty. The nodes are kernel blocks.

struct ListHnd {
  void* handle;
  ListHnd* next;
};

ZQ_API ResultCode ListHndAppendHndF(ListHnd** list, void* handle);
// Removes the first node that holds the handle. Returns kNotFound when none does.
ZQ_API ResultCode ListHndRemoveHndF(ListHnd** list, void* handle);
ZQ_API ResultCode ListHndDelListF(ListHnd** list);                  // kNotFound when it is empty already
ZQ_API void* ListHndFindHndH(const ListHnd* list, uint32_t index);  // null past the end
ZQ_API uint32_t ListHndGetCountU(const ListHnd* list);

// ---- Growable arrays of pointers. Functions return kBadParameter for a bad array or position, kOutOfMemory
// without memory.

// Only VarArrayCreateH and VarArrayCloneH make these.
struct VarArray {
  static constexpr uint16_t kTag = 0xDA7A;
  uint32_t count;
  void** items;
  uint32_t allocated;  // slots, at least 1
  uint16_t tag;
};

inline constexpr uint32_t kNoPosition = 0xFFFFFFFF;

// This is called for each item. Returning anything but 0 stops the walk.
using VarArrayItemFunc = ResultCode (*)(void* item, void* context);

ZQ_API VarArray* VarArrayCreateH(uint32_t slots);
// Empties the array as VarArrayEmptyF does, then frees it.
ZQ_API ResultCode VarArrayFreeF(VarArray* array, VarArrayItemFunc callback, void* context);
ZQ_API ResultCode VarArrayFreeWithMemFreeF(VarArray* array);
// Calls `callback` (or null) for each item that is not null, and returns what it returned last. The array is
// empty afterwards, also when the callback stopped the walk.
ZQ_API ResultCode VarArrayEmptyF(VarArray* array, VarArrayItemFunc callback, void* context);
ZQ_API ResultCode VarArrayEmptyWithMemFreeF(VarArray* array);

ZQ_API ResultCode VarArrayAddItemF(VarArray* array, uint32_t position, void* item);
ZQ_API ResultCode VarArrayAppendItemF(VarArray* array, void* item);
ZQ_API ResultCode VarArrayRemoveItemF(VarArray* array, uint32_t position);
ZQ_API ResultCode VarArraySwapItemF(VarArray* array, uint32_t a, uint32_t b);
ZQ_API ResultCode VarArrayMoveItemAtPosF(VarArray* array, uint32_t from, uint32_t to);

ZQ_API uint32_t VarArrayFindItemPosU(const VarArray* array, const void* item);  // or kNoPosition
ZQ_API void* VarArrayGetNItemP(const VarArray* array, uint32_t position);       // null past the end
ZQ_API uint32_t VarArrayGetCountU(const VarArray* array);
ZQ_API uint32_t VarArrayGetAllocSizeU(const VarArray* array);
ZQ_API void** VarArrayGetArrayP(const VarArray* array, uint32_t* count);  // the array's own slots

// Gives unused slots back.
ZQ_API ResultCode VarArrayShrinkF(VarArray* array);
// With `exact` the copy has no more slots than items. Otherwise it keeps its slots, or gets twice those of
// the source when they are too few.
ZQ_API ResultCode VarArrayCopyF(const VarArray* source, VarArray* destination, bool exact);
ZQ_API VarArray* VarArrayCloneH(const VarArray* source, bool exact);
